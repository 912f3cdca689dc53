#include "qv/ui/game/compass/compassflags.h"
#include "base/archive/filepath.h"
#include "engine/text/text.h"
#include "qv/char/chcli.h"
#include "qv/char/chclihero.h"
#include "qv/char/chclimap.h"
#include "qv/mission/mscli.h"
#include "qv/party/pycli.h"
#include "qv/ui/game/compass/compassart.h"
#include "qv/ui/game/compass/compassmarkers.h"
#include "qv/ui/uiart.h"
#include "qv/ui/uitip.h"

constexpr TextId TEXT_MOVE{51741}, TEXT_CLEAR{24}, TEXT_PARTY{50495}, TEXT_PARTY_LEADER{51766},
    TEXT_HERO{50496};

// --- Whom they belong to ----------------------------------------------------------------------------

static const ActiveHero * HeroOf(u32 flag) {  // 1 to 7
    u32 cursor = 0;
    for (const ActiveHero * hero; (hero = CharCliHeroEnum(&cursor));)
        if (!--flag) return hero;
    return nullptr;
}
static bool LeadsOthers() {
    return PartyCliIsLeader() && (PartyCliGetHenchmanCount() || PartyCliGetHeroCount());
}

bool CompassMayCommand() {
    return MissionCliGetMap() == MISSION_MAP_GAME && (LeadsOthers() || CharCliHeroGetCount());
}
bool CompassFlagIsAvailable(u32 flag) {
    if (MissionCliGetMap() != MISSION_MAP_GAME || flag >= COMPASS_FLAGS) return false;
    return flag ? HeroOf(flag) != nullptr : HeroOf(1) || LeadsOthers();
}

MapPoint CompassFlagGetPoint(u32 flag) {
    constexpr MapPoint NOWHERE = {INFINITY, INFINITY, 0};
    if (!flag) return CharCliPartyFlagGet();
    const ActiveHero * hero = flag < COMPASS_FLAGS ? HeroOf(flag) : nullptr;
    return hero ? CharCliHeroFlagGet(hero->agent) : NOWHERE;
}
bool CompassFlagIsPlaced(u32 flag) {
    const MapPoint point = CompassFlagGetPoint(flag);
    return std::isfinite(point.x) && std::isfinite(point.y);
}
bool CompassFlagAnyPlaced() {
    for (u32 flag = 0; flag < COMPASS_FLAGS; ++flag)
        if (CompassFlagIsPlaced(flag)) return true;
    return false;
}

void CompassFlagPlace(u32 flag, const MapPoint & point) {
    if (flag >= COMPASS_FLAGS) return;
    const ActiveHero * hero = flag ? HeroOf(flag) : nullptr;
    if (!flag)
        CharCliPartyFlagSet(point);
    else if (hero)
        CharCliHeroFlagSet(hero->agent, point);
}
void CompassFlagRemove(u32 flag) {
    for (u32 each = 0; each < COMPASS_FLAGS; ++each)
        if ((each == flag || flag == COMPASS_FLAGS) && CompassFlagIsPlaced(each))
            CompassFlagPlace(each, {INFINITY, INFINITY, 0});
}

// --- Buttons ----------------------------------------------------------------------------------------

CompassFlags::CompassFlags()
    : m_buttons(FrameImageListCreateFromArt({GR_FORMAT_ARGB8888}, COMPASS_ART_BUTTONS.part,
                                            COMPASS_ART_BUTTONS.dims, FilePath(COMPASS_ART_BUTTONS.file),
                                            COMPASS_ART_BUTTONS.cells)),
      m_flags(COMPASS_ART_FLAGS) {}

static u32 CellOf(u32 flag, bool isHovered, bool isActive) {
    const bool isPlaced = CompassFlagIsPlaced(flag);
    if (!CompassFlagIsAvailable(flag)) return COMPASS_BUTTON_DISABLED + flag;
    if (isHovered)
        return flag + (isPlaced || isActive ? COMPASS_BUTTON_PLACED_HOVERED : COMPASS_BUTTON_HOVERED);
    return flag + (isActive   ? COMPASS_BUTTON_PLACING
                   : isPlaced ? COMPASS_BUTTON_PLACED
                              : COMPASS_BUTTON_PLAIN);
}

void CompassFlags::AddContent(FrameId frame, f32 size, u32 active) const {
    const f32 scale = size / COMPASS_ART_SIZE, cell = 64 * scale;
    UiArtDraw(frame, {0, 0, size, size}, COMPASS_ART_BUTTON_RING, FRAME_LAYER_FACE);
    const auto add = [&](u32 image, f32 x, f32 y) {
        const f32 left = x * scale, bottom = y * scale;
        FrameContentAddImage(frame, {left, bottom, left + cell, bottom + cell}, m_buttons, image,
                             FRAME_LAYER_IMAGE);
    };
    for (u32 button = 0; button < COMPASS_BUTTONS; ++button)
        add(CellOf(button, m_hovered.button == button, active == button), 53 + 32 * static_cast<f32>(button),
            -1);
    add(!CompassFlagAnyPlaced() ? COMPASS_BUTTON_CLEAR_DISABLED
        : m_hovered.isClear     ? COMPASS_BUTTON_CLEAR_HOVERED
                                : COMPASS_BUTTON_CLEAR,
        165, 14);
}

// They lie on the lower half of a ring, each between two angles.
CompassHit CompassFlags::Find(const Coord2f & point, f32 size) const {
    constexpr f32 INNER_SQ = 0.129150390625f, OUTER_SQ = 0.234619140625f;
    constexpr f32 EDGES[] = {-0.520667f, -0.251113f, 0.0528229f, 0.337979f, 0.619561f, 0.887481f};
    const f32 u = point.x / size - 0.5f, v = point.y / size - 0.5f, far = u * u + v * v;
    CompassHit hit;
    if (!(far > INNER_SQ && far < OUTER_SQ && v < 0)) return hit;
    hit.isRing = true;
    const f32 turn = u / std::sqrt(far);
    for (u32 i = 0; i <= COMPASS_BUTTONS; ++i) {
        if (!(turn > EDGES[i] && turn < EDGES[i + 1])) continue;
        if (i < COMPASS_BUTTONS)
            hit.button = i;
        else
            hit.isClear = CompassFlagAnyPlaced();
    }
    return hit;
}

bool CompassFlags::SetHovered(const CompassHit & hit) {
    CompassHit now = hit;
    now.isRing = false;
    if (now.button < COMPASS_FLAGS && !CompassFlagIsAvailable(now.button)) now.button = COMPASS_FLAGS;
    return std::exchange(m_hovered, now) != now;
}

void CompassFlags::ShowTip(FrameId frame, f32 size) {
    enum : u32 {
        TIP_CLEAR,
        TIP_MOVE,
        TIP_PARTY,
        TIP_PARTY_LEADER,
        TIP_HEROES,  // one each
        TIP_NONE = ~0u,
    };
    const u32 button = m_hovered.button;
    const u32 tip = m_hovered.isClear && CompassFlagAnyPlaced() ? TIP_CLEAR
                    : button >= COMPASS_BUTTONS                 ? TIP_NONE
                    : CompassFlagIsPlaced(button)               ? TIP_MOVE
                    : button                                    ? TIP_HEROES + button
                    : PartyCliIsLeader()                        ? TIP_PARTY_LEADER
                                                                : TIP_PARTY;
    if (tip == std::exchange(m_tip, tip) && (tip == TIP_NONE || FrameHasTip(frame))) return;
    if (tip == TIP_NONE) return FrameClearTip(frame);
    const ActiveHero * hero = tip > TIP_HEROES ? HeroOf(button) : nullptr;
    const CodedChar * text = hero ? TextEncode(TEXT_HERO, {{TEXT_CODED1, CharCliAgentGetName(hero->agent)}})
                                  : TextEncode(tip == TIP_CLEAR   ? TEXT_CLEAR
                                               : tip == TIP_MOVE  ? TEXT_MOVE
                                               : tip == TIP_PARTY ? TEXT_PARTY
                                                                  : TEXT_PARTY_LEADER);
    const bool isRight = FrameMapPoint(frame, {0, 0}, FRAME_ROOT).x > FrameGetGeometry(FRAME_ROOT).size.x / 4;
    UiTipSet(frame, text);
    FrameSetTipPlacement(frame,
                         isRight ? FRAME_TIP_BOTTOM | FRAME_TIP_LEFT : FRAME_TIP_BOTTOM | FRAME_TIP_RIGHT,
                         isRight ? FRAME_TIP_TOP | FRAME_TIP_RIGHT : FRAME_TIP_TOP | FRAME_TIP_LEFT,
                         {isRight ? size / 4 : -size / 4, size * 0.1f});
}

// --- Flags on the map -------------------------------------------------------------------------------

void CompassFlags::AddFlags(FrameId frame) const {
    const HGrModel flags = m_flags.Model();
    FrameContentAddModels(frame, 1, &flags, FRAME_LAYER_OVERLAY);
}

void CompassFlags::Update(const CompassView & view, const CompassMarkers & markers) {
    constexpr f32 HALF = 16, CELL = 0.25f;
    constexpr u32 PICTURES = 4, HERO = 1;  // later heroes share the first one's
    for (u32 flag = 0; flag < COMPASS_FLAGS; ++flag) {
        if (!CompassFlagIsPlaced(flag)) continue;
        const MapPoint point = CompassFlagGetPoint(flag);
        const Coord2f place = {point.x, point.y};
        const f32 u = CELL * static_cast<f32>(flag < PICTURES ? flag : HERO);
        const f32 v = markers.FindNear(place) ? 0.5f : 0;  // with a ring, which lies around the marker
        const f32 texel = v ? 0 : view.Pixels(1);
        const Coord2f at = view.Point(CompassPullIn(view.Offset(place), COMPASS_RADIUS));
        m_flags.Add({at.x - texel * COMPASS_FLAG_ANCHOR.x, at.y - texel * COMPASS_FLAG_ANCHOR.y},
                    view.Pixels(HALF), 0xFFFFFFFF, {u, v, u + CELL, v + 0.5f});
    }
    m_flags.Show();
}
