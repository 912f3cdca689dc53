/*
 * Translates flag numbers into the party or a hero, and reads and sets the flag positions through
 * the character client, so no copy of them is kept here. CompassFlags shows that state as buttons,
 * a tip and flags on the map. HitTest finds the button under a point and SetHovered stores it;
 * AddButtons and RefreshTip read the stored hit, so SetHovered has to come before them.
 */
#include "qv/ui/game/compass/compassflags.h"
#include "base/archive/filepath.h"
#include "engine/text/text.h"
#include "qv/char/chcli.h"
#include "qv/char/chclihero.h"
#include "qv/char/chclimap.h"
#include "qv/mission/mscli.h"
#include "qv/party/pycli.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/game/compass/compassart.h"
#include "qv/ui/game/compass/compassmarkers.h"
#include "qv/ui/uiart.h"
#include "qv/ui/uitip.h"

constexpr TextId TEXT_MOVE_FLAG{51741}, TEXT_REMOVE_FLAGS{24}, TEXT_PARTY_FLAG{50495},
    TEXT_PARTY_FLAG_AS_LEADER{51766}, TEXT_HERO_FLAG{50496};

// Infinity marks a flag that is not placed: CompassFlagIsPlaced tests for finite coordinates, and
// CompassFlagRemove places the flag here.
static constexpr MapPoint NO_POINT = {INFINITY, INFINITY, 0};

// --- owners

static const ActiveHero * FindHeroOfFlag(u32 flag) {  // flag: 1 to 7
    // Counts the flag down while it walks through the heroes, so flag 3 finds the third. The
    // number is a position in that order, not an identity: if the order changes, the same flag
    // means another hero.
    u32 cursor = 0;
    for (const ActiveHero * hero; (hero = CharCliHeroEnum(&cursor));)
        if (!--flag) return hero;
    return nullptr;
}
static bool LeadsHenchmenOrHeroes() {
    return PartyCliIsLeader() && (PartyCliGetHenchmanCount() || PartyCliGetHeroCount());
}

bool CompassCanCommand() {
    return MissionCliGetMap() == MISSION_MAP_GAME && (LeadsHenchmenOrHeroes() || CharCliHeroGetCount());
}
bool CompassFlagIsAvailable(u32 flag) {
    if (MissionCliGetMap() != MISSION_MAP_GAME || flag >= COMPASS_FLAG_COUNT) return false;
    // The party flag needs a first hero, or a leader with henchmen or heroes in the party; any
    // other flag needs its own hero.
    return flag ? FindHeroOfFlag(flag) != nullptr : FindHeroOfFlag(1) || LeadsHenchmenOrHeroes();
}

MapPoint CompassFlagGetPoint(u32 flag) {
    if (flag == COMPASS_PARTY_FLAG) return CharCliPartyFlagGet();
    const ActiveHero * hero = flag < COMPASS_FLAG_COUNT ? FindHeroOfFlag(flag) : nullptr;
    // A number out of range, or one without a hero, counts as not placed.
    return hero ? CharCliHeroFlagGet(hero->agent) : NO_POINT;
}
bool CompassFlagIsPlaced(u32 flag) {
    const MapPoint point = CompassFlagGetPoint(flag);
    return std::isfinite(point.x) && std::isfinite(point.y);
}
bool CompassFlagIsAnyPlaced() {
    for (u32 flag = 0; flag < COMPASS_FLAG_COUNT; ++flag)
        if (CompassFlagIsPlaced(flag)) return true;
    return false;
}

void CompassFlagPlace(u32 flag, const MapPoint & point) {
    if (flag >= COMPASS_FLAG_COUNT) return;
    const ActiveHero * hero = flag != COMPASS_PARTY_FLAG ? FindHeroOfFlag(flag) : nullptr;
    if (flag == COMPASS_PARTY_FLAG)
        CharCliPartyFlagSet(point);
    else if (hero)
        CharCliHeroFlagSet(hero->agent, point);
}
void CompassFlagRemove(u32 flag) {
    // Flags that are not placed are skipped, so nothing is set for them.
    for (u32 i = 0; i < COMPASS_FLAG_COUNT; ++i)
        if ((i == flag || flag == COMPASS_ALL_FLAGS) && CompassFlagIsPlaced(i)) CompassFlagPlace(i, NO_POINT);
}

// --- buttons

CompassFlags::CompassFlags()
    : m_buttons(FrameImageListCreateFromArt({GR_FORMAT_ARGB8888}, COMPASS_ART_BUTTONS.CellDims(),
                                            COMPASS_ART_BUTTONS.dims, FilePath(COMPASS_ART_BUTTONS.file),
                                            COMPASS_ART_BUTTONS.cells)),
      m_flags(COMPASS_ART_FLAGS) {}

static u32 GetButtonCell(u32 flag, bool isHovered, bool isActive) {
    const bool isPlaced = CompassFlagIsPlaced(flag);
    // Cells are grouped by state, with one cell per flag in each group, so the result is the start
    // of a group plus the flag. Being unavailable overrides hovering and placing.
    if (!CompassFlagIsAvailable(flag)) return COMPASS_BUTTON_DISABLED + flag;
    if (isHovered)
        return flag + (isPlaced || isActive ? COMPASS_BUTTON_PLACED_HOVERED : COMPASS_BUTTON_HOVERED);
    return flag + (isActive   ? COMPASS_BUTTON_PLACING
                   : isPlaced ? COMPASS_BUTTON_PLACED
                              : COMPASS_BUTTON_PLAIN);
}

void CompassFlags::AddButtons(FrameId frame, f32 discSize, u32 activeFlag) const {
    constexpr f32 CELL_SIZE = 64, BUTTON_DISTANCE = 32;
    constexpr Coord2f FIRST_BUTTON_POSITION = {53, -1}, CLEAR_BUTTON_POSITION = {165, 14};
    // Positions are in pixels of the art and scale with the disc: button 2 starts at 53 + 2 * 32 =
    // 117. Cells are twice as wide as the button distance, so neighbouring images overlap.
    const f32 scale = discSize / COMPASS_ART_SIZE, cellSize = CELL_SIZE * scale;
    UiArtDraw(frame, {0, 0, discSize, discSize}, COMPASS_ART_BUTTON_RING, FRAME_LAYER_FACE);
    const auto addButton = [&](u32 cell, f32 x, f32 y) {
        const f32 left = x * scale, bottom = y * scale;
        FrameContentAddImage(frame, {left, bottom, left + cellSize, bottom + cellSize}, m_buttons, cell,
                             FRAME_LAYER_IMAGE);
    };
    for (u32 button = 0; button < COMPASS_BUTTON_COUNT; ++button)
        addButton(GetButtonCell(button, m_hoveredHit.buttonFlag == button, activeFlag == button),
                  FIRST_BUTTON_POSITION.x + BUTTON_DISTANCE * static_cast<f32>(button),
                  FIRST_BUTTON_POSITION.y);
    addButton(!CompassFlagIsAnyPlaced()    ? COMPASS_BUTTON_CLEAR_DISABLED
              : m_hoveredHit.isClearButton ? COMPASS_BUTTON_CLEAR_HOVERED
                                           : COMPASS_BUTTON_CLEAR,
              CLEAR_BUTTON_POSITION.x, CLEAR_BUTTON_POSITION.y);
}

CompassHit CompassFlags::HitTest(const Coord2f & point, f32 size) const {
    // Squares of 0.359375 and 0.484375, the ring's radii as fractions of the size, so that they
    // compare with distanceSq.
    constexpr f32 INNER_RADIUS_SQ = 0.129150390625f, OUTER_RADIUS_SQ = 0.234619140625f;
    constexpr f32 BUTTON_EDGE_SINES[] = {-0.520667f, -0.251113f, 0.0528229f, 0.337979f, 0.619561f, 0.887481f};
    const f32 u = point.x / size - 0.5f, v = point.y / size - 0.5f, distanceSq = u * u + v * v;
    CompassHit hit;
    // The buttons are on the lower half of a ring, each between two angles.
    if (!(distanceSq > INNER_RADIUS_SQ && distanceSq < OUTER_RADIUS_SQ && v < 0)) return hit;
    hit.isOnRing = true;
    // Sine of the angle from straight down, negative to the left. It increases steadily along the
    // lower half, so it can be compared with the edges directly. Straight below the centre it is
    // 0, between -0.251 and 0.053, which is button 1.
    const f32 sine = u / std::sqrt(distanceSq);
    for (u32 i = 0; i <= COMPASS_BUTTON_COUNT; ++i) {
        // Six edges bound five sectors, the last for the clear button. A point on the ring outside
        // them keeps isOnRing but hits no button.
        if (!(sine > BUTTON_EDGE_SINES[i] && sine < BUTTON_EDGE_SINES[i + 1])) continue;
        if (i < COMPASS_BUTTON_COUNT)
            hit.buttonFlag = i;
        else
            hit.isClearButton = CompassFlagIsAnyPlaced();
    }
    return hit;
}

bool CompassFlags::SetHovered(const CompassHit & hit) {
    CompassHit newHovered = hit;
    newHovered.isOnRing = false;  // only the button matters
    // A button without a follower counts as no button, so it neither lights up nor gets a tip.
    if (newHovered.buttonFlag < COMPASS_FLAG_COUNT && !CompassFlagIsAvailable(newHovered.buttonFlag))
        newHovered.buttonFlag = COMPASS_NO_FLAG;
    return std::exchange(m_hoveredHit, newHovered) != newHovered;
}

void CompassFlags::RefreshTip(FrameId frame, f32 size) {
    enum : u32 {
        TIP_CLEAR,
        TIP_MOVE,
        TIP_PARTY,
        TIP_PARTY_LEADER,
        TIP_HEROES,  // one for each hero
        TIP_NONE = ~0u,
    };
    const u32 button = m_hoveredHit.buttonFlag;
    // The first match decides: a placed flag offers to be moved, whether it belongs to a hero or
    // the party.
    const u32 tip = m_hoveredHit.isClearButton && CompassFlagIsAnyPlaced() ? TIP_CLEAR
                    : button >= COMPASS_BUTTON_COUNT                       ? TIP_NONE
                    : CompassFlagIsPlaced(button)                          ? TIP_MOVE
                    : button                                               ? TIP_HEROES + button
                    : PartyCliIsLeader()                                   ? TIP_PARTY_LEADER
                                                                           : TIP_PARTY;
    // An unchanged tip is left alone while the frame still has it; if the frame has lost it, it is
    // set again.
    if (tip == std::exchange(m_tip, tip) && (tip == TIP_NONE || FrameHasTip(frame))) return;
    if (tip == TIP_NONE) return FrameClearTip(frame);
    // Hero tips have button 1 or higher added, so they are greater than TIP_HEROES: button 2 gives
    // 6.
    const ActiveHero * hero = tip > TIP_HEROES ? FindHeroOfFlag(button) : nullptr;
    const CodedChar * text =
        hero ? TextEncode(TEXT_HERO_FLAG, {{TEXT_CODED1, CharCliAgentGetName(hero->agent)}})
             : TextEncode(tip == TIP_CLEAR   ? TEXT_REMOVE_FLAGS
                          : tip == TIP_MOVE  ? TEXT_MOVE_FLAG
                          : tip == TIP_PARTY ? TEXT_PARTY_FLAG
                                             : TEXT_PARTY_FLAG_AS_LEADER);
    // Once the frame starts beyond the first quarter of the screen's width, the tip is placed for
    // the right side instead of the left.
    const bool isRight = FrameMapPoint(frame, {0, 0}, FRAME_ROOT).x > FrameGetGeometry(FRAME_ROOT).size.x / 4;
    UiTipSet(frame, text);
    FrameSetTipPlacement(frame,
                         isRight ? FRAME_TIP_BOTTOM | FRAME_TIP_LEFT : FRAME_TIP_BOTTOM | FRAME_TIP_RIGHT,
                         isRight ? FRAME_TIP_TOP | FRAME_TIP_RIGHT : FRAME_TIP_TOP | FRAME_TIP_LEFT,
                         {isRight ? size / 4 : -size / 4, size * 0.1f});
}

// --- flags on the map

void CompassFlags::AddFlags(FrameId frame) const {
    const HGrModel flags = m_flags.Model();
    FrameContentAddModels(frame, 1, &flags, FRAME_LAYER_OVERLAY);
}

void CompassFlags::Update(const CompassView & view, const CompassMarkers & markers) {
    constexpr f32 HALF_SIZE = 16, CELL_WIDTH = 0.25f;
    constexpr u32 IMAGE_COUNT = 4,
                  FIRST_HERO = 1;  // later heroes share the first hero's image
    for (u32 flag = 0; flag < COMPASS_FLAG_COUNT; ++flag) {
        if (!CompassFlagIsPlaced(flag)) continue;
        const MapPoint point = CompassFlagGetPoint(flag);
        const Coord2f position = {point.x, point.y};
        // Flags 0 to 3 have their own columns; flag 5 uses column 1, so u is 0.25.
        const f32 u = CELL_WIDTH * static_cast<f32>(flag < IMAGE_COUNT ? flag : FIRST_HERO);
        const f32 v = markers.FindAtPosition(position) ? 0.5f : 0;  // with a ring, if the flag is at a marker
        // With a ring, the image is centred. Without, the foot of the pole is at the position.
        const f32 pixelSize = v ? 0 : view.ToFrameSize(1);
        // A flag outside the visible area is held at the rim, so it still shows the direction.
        const Coord2f framePoint =
            view.OffsetToFrame(CompassClampOffset(view.WorldToOffset(position), COMPASS_RADIUS));
        m_flags.Add({framePoint.x - pixelSize * COMPASS_FLAG_ANCHOR.x,
                     framePoint.y - pixelSize * COMPASS_FLAG_ANCHOR.y},
                    view.ToFrameSize(HALF_SIZE), UI_WHITE, {u, v, u + CELL_WIDTH, v + 0.5f});
    }
    m_flags.UpdateModel();
}
