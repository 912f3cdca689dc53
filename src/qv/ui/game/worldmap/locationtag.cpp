#include "qv/ui/game/worldmap/locationtag.h"
#include "base/archive/filepath.h"
#include "base/rtl/rtlmath.h"
#include "engine/controls/ctltext.h"
#include "engine/frame/draw/frmodel.h"
#include "engine/gr/mat/grmat.h"
#include "engine/gr/tex/grtex2d.h"
#include "qv/char/chcliprogress.h"
#include "qv/char/chcliquest.h"
#include "qv/char/chclireward.h"
#include "qv/const/constcolor.h"
#include "qv/const/constguild.h"
#include "qv/const/consttext.h"
#include "qv/guild/gldclitown.h"
#include "qv/mission/mscli.h"
#include "qv/party/pycli.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/controls/gmdocklayout.h"
#include "qv/ui/game/map/mapdraw.h"
#include "qv/ui/game/worldmap/locationimages.h"
#include "qv/ui/uiart.h"
#include "qv/ui/uitip.h"
#include <algorithm>
#include <optional>

namespace {

// Each list is read when the first sign of it is shown, and kept while there are any.
std::vector<std::optional<UiArtList>> s_lists;

HFrameImageList ListOf(u32 index) {
    if (!VERIFY(index < s_lists.size())) return nullptr;
    if (!s_lists[index]) s_lists[index].emplace(LOCATION_ICONS[index].Art()).Open();
    return s_lists[index]->Get();
}

struct Shape {  // of one sign
    Coord2f dims, anchor, seen;
};
Shape ShapeOf(const LocationImage & image) {
    constexpr Shape EMBLEM = {{24, 24}, {12, 12}, {24, 24}}, UNKNOWN = {{64, 64}, {32, 32}, {64, 64}};
    if (image.kind == LocationImage::EMBLEM) return EMBLEM;
    if (image.kind == LocationImage::UNKNOWN) return UNKNOWN;
    const u32 list = image.kind == LocationImage::SIGN ? image.list : u32{LOCATION_FACTION_GROUND};
    const LocationShape & row = LOCATION_ICONS[list].Shape();
    const auto & insets = row.insets;
    const auto point = [](u32 x, u32 y) { return Coord2f{static_cast<f32>(x), static_cast<f32>(y)}; };
    return {point(row.dims.x, row.dims.y), point(row.anchor.x, row.anchor.y),
            point(row.dims.x - insets.left - insets.right, row.dims.y - insets.top - insets.bottom)};
}

constexpr u32 CHILD_PULSE = 0;

// All signs of a place. Those that pulse lie in a frame of their own, which fades.
class CSigns final : public UiCtlInstance {
public:
    static void OnClassInit() { s_lists.resize(LOCATION_ICON_LISTS); }
    static void OnClassShutdown() {
        for (auto & list : s_lists)
            if (list) list->Close();
        s_lists.clear();
    }
    void SetFar(bool isFar) { m_isFar = isFar, Refresh(); }

private:
    void OnCreate(FrameParam param) override;
    void OnMeasure(FrameMsgMeasure & measure) override;
    void OnSize(const FrameMsgSize & size) override {
        if (const FrameId pulse = Child(CHILD_PULSE)) FrameSetRect(pulse, {0, 0}, size.size);
    }
    void OnDraw(const FrameMsgDraw & draw) override;
    void OnMouseFocus(const FrameMsgMouseFocus &) override { Refresh(); }
    void OnMouseDown(const FrameMsgMouseDown & mouse) override {
        if (mouse.button == FRAME_BUTTON_LEFT) Notify(BtnClicked{mouse.isDouble});
    }
    void OnTimer(const FrameMsgTimer & timer) override;
    void OnHit(FrameMsgHitTestClient & hit);
    void OnTowns() {
        if (ConstMissionGet(m_map).factionThreshold) FrameContentClear(Id());
    }
    void Refresh();
    void ShowPulse();

    u32 m_map = 0;
    bool m_isFar = false;
    std::vector<LocationImage> m_images;
};

}  // namespace

// --- Painting ---------------------------------------------------------------------------------------

// The ground in the colour of the faction.
static HGrMaterial TintGround(u32 map, u32 image, FrameUvRect * texels) {
    const HandleOwner<HGrTexture> copy =
        FrameImageListCopyToTexture(ListOf(LOCATION_FACTION_GROUND), image, texels);
    GrTextureAdjustColor(copy, ConstColorGetTeamShift(GmMapFactionTeamColor(GmMapGetMissionFaction(map))));
    return FrameMaterialCreate(copy, GR_TEXOP_BLEND_ALPHA, FRAME_TEXFLAGS_FADES);
}

static HGrMaterial CreateEmblem(u32 map, bool isHovered) {
    constexpr f32 HOT = 0.9f, USUAL = 0.7f;
    const TownOwner * owner = GuildCliGetMapOwner(map);
    if (!owner) return nullptr;
    const MapTexture emblem =
        GrTextureCreateFromFile(FilePath(ConstGuildGetEmblem(owner->tabard.emblem)),
                                GR_TEXTURE_NO_DETAIL_REDUCTION | GR_TEXTURE_ENABLE_MODIFICATION);
    GrTextureAdjustColor(emblem, {.value = isHovered ? HOT : USUAL});
    return FrameMaterialCreate(emblem, GR_TEXOP_BLEND_ALPHA, FRAME_TEXFLAGS_FADES);
}

// What lies in one layer is painted in any order, so each picture has its own: a town's ground and emblem, three medals,
// and the sign.
static FrameLayer LayerOf(usize image) {
    constexpr FrameLayer LAYERS[] = {FRAME_LAYER_BACKGROUND, FRAME_LAYER_BACKGROUND_2, FRAME_LAYER_FACE,
                                     FRAME_LAYER_IMAGE,      FRAME_LAYER_TEXT,         FRAME_LAYER_OVERLAY};
    return LAYERS[std::min(image, std::size(LAYERS) - 1)];
}

static void DrawSign(FrameId frame, u32 map, const LocationImage & image, const Coord2f & middle,
                     FrameLayer layer) {
    constexpr u32 NO_SIGN = 0xFFB000B0, NO_SIGN_HOVERED = 0xFFFF00FF;
    const Shape shape = ShapeOf(image);
    const f32 left = middle.x - shape.anchor.x, bottom = middle.y - shape.anchor.y;
    const Rect2f rect = {left, bottom, left + shape.dims.x, bottom + shape.dims.y};
    FrameUvRect texels;
    switch (image.kind) {
    case LocationImage::SIGN:
        if (const HFrameImageList list = ListOf(image.list))
            FrameContentAddImage(frame, rect, list, image.image, layer);
        return;
    case LocationImage::FACTION_GROUND: {
        const MapMaterial ground = TintGround(map, image.image, &texels);
        return FrameContentAddMaterial(frame, rect, ground, texels, layer);
    }
    case LocationImage::EMBLEM: {
        const MapMaterial emblem = CreateEmblem(map, image.image);
        if (emblem) FrameContentAddMaterial(frame, rect, emblem, texels, layer);
        return;
    }
    case LocationImage::UNKNOWN:
        return FrameContentAddColor(frame, rect, image.image ? NO_SIGN_HOVERED : NO_SIGN, layer);
    }
}

// It draws what its parent hands it: the signs are read where they are kept.
static void PulseProc(const FrameMsg & msg) {
    if (msg.Is<FrameMsgCreate>()) FrameIgnoreMouse(msg.frame);
    if (msg.Is<FrameMsgDraw>() && msg.Data<FrameMsgDraw>().Has(FRAME_LAYER_IMAGE)) {
        const Coord2f size = msg.Data<FrameMsgDraw>().size;
        const auto * images =
            reinterpret_cast<const std::vector<LocationImage> *>(FrameGetUserData(msg.frame));
        for (usize i = 0; images && i < images->size(); ++i)
            if ((*images)[i].isPulsing)
                DrawSign(msg.frame, 0, (*images)[i], {size.x / 2, size.y / 2}, FRAME_LAYER_IMAGE);
    }
    FrameCallBaseProc(msg);
}

void CSigns::OnDraw(const FrameMsgDraw & draw) {
    for (usize i = 0; i < m_images.size(); ++i)
        if (!m_images[i].isPulsing && draw.Has(LayerOf(i)))
            DrawSign(Id(), m_map, m_images[i], {draw.size.x / 2, draw.size.y / 2}, LayerOf(i));
}

// --- What it shows ----------------------------------------------------------------------------------

void CSigns::OnCreate(FrameParam param) {
    if (!VERIFY(param.Is<u32>())) return;
    m_map = *param.As<u32>();
    if (GmMapGetTravelFlags(m_map) & GM_MAP_TRAVEL_FLAG_TRAVEL) FrameSetCursor(Id(), FRAME_CURSOR_HAND);
    Handle<FrameMsgHitTestClient>(&CSigns::OnHit);
    Listen<TownControlChanged>(&CSigns::OnTowns);
    Listen<PartyModeChanged>(&CSigns::Refresh);
    Listen<QuestRemoved>(&CSigns::Refresh);
    Listen<MissionMedal>(&CSigns::Refresh);
    Listen<MissionDone>(&CSigns::Refresh);
    Refresh();
}

void CSigns::Refresh() {
    const bool isHovered = FrameHasMouseFocus(Id());
    auto images = LocationGetImages(m_map, {m_isFar, isHovered, PartyCliGetModeFlag()});
    if (images == m_images) return;
    m_images = std::move(images);
    ShowPulse();
    FrameContentClear(Id());
    FrameRecalcSize(Id());
}

void CSigns::ShowPulse() {
    constexpr f32 LATEST = 1.3f;  // so that neighbours differ
    const bool pulses = std::ranges::any_of(m_images, &LocationImage::isPulsing);
    FrameId pulse = Child(CHILD_PULSE);
    if (!pulses) {
        FrameKillTimer(Id(), 0), FrameKillTimer(Id(), 1);
        if (pulse) FrameDestroy(pulse);
    } else if (pulse) {
        FrameContentClear(pulse);
    } else {
        pulse = FrameCreate(Id(), 0, CHILD_PULSE, PulseProc);
        FrameSetUserData(pulse, reinterpret_cast<uptr>(&m_images));
        FrameSetRect(pulse, {0, 0}, FrameGetGeometry(Id()).size);
        FrameSetOpacity(pulse, 0.2f);
        FrameSetTimer(Id(), 0, LATEST * static_cast<f32>(m_map * 2654435761u >> 16 & 0xFF) / 0xFF);
    }
}

void CSigns::OnTimer(const FrameMsgTimer & timer) {
    constexpr f32 DARK = 0.2f, LIGHT = 0.5f, UP = 0.2f, DOWN = 1.1f;
    const FrameId pulse = Child(CHILD_PULSE);
    const bool isUp = timer.code == 0;
    if (!pulse) return;
    FrameFadeOpacity(pulse, isUp ? DARK : LIGHT, isUp ? LIGHT : DARK, isUp ? UP : DOWN);
    FrameSetTimer(Id(), isUp, isUp ? UP : DOWN);
}

void CSigns::OnMeasure(FrameMsgMeasure & measure) {
    for (const LocationImage & image : m_images) {
        const Coord2f seen = ShapeOf(image).seen;
        measure.size = {std::max(measure.size.x, seen.x), std::max(measure.size.y, seen.y)};
    }
}

void CSigns::OnHit(FrameMsgHitTestClient & hit) {
    const ConstMission & row = ConstMissionGet(m_map);
    const bool isSeal = m_isFar && !(row.flags & (MISSION_HAS_SUCCESSOR | MISSION_USES_PORTS));
    if (isSeal || row.type == MISSION_TYPE_EXPLORABLE) hit.element = FRAME_ELEMENT_NONE;
}

// --- With its name ----------------------------------------------------------------------------------

namespace {

enum Child : u32 {
    CHILD_SIGNS,
    CHILD_NAME
};

class CLocationTag final : public UiCtlInstance {
public:
    void SetFar(bool isFar) {
        if (const FrameId name = Child(CHILD_NAME)) FrameShow(name, !isFar);
        if (const FrameId signs = Child(CHILD_SIGNS)) CtlCall(signs, &CSigns::SetFar, isFar);
    }

private:
    void OnCreate(FrameParam param) override;
    void OnSize(const FrameMsgSize & size) override {
        GmDockLayout place(size);
        place.Add(Child(CHILD_NAME), GM_DOCK_BOTTOM);
        place.Add(Child(CHILD_SIGNS), GM_DOCK_BOTTOM);
    }
    void OnMeasure(FrameMsgMeasure & measure) override;
    void OnNotify(const FrameNotifyMsg & notify) override {
        if (notify.childCode == CHILD_SIGNS) Forward(notify);
    }
    void ColorName();
    void MakeSigns();

    u32 m_map = 0;
};

}  // namespace

void CLocationTag::OnCreate(FrameParam param) {
    if (!VERIFY(param.Is<u32>())) return;
    m_map = *param.As<u32>();
    const u32 flags = GmMapGetTravelFlags(m_map);
    FrameIgnoreMouse(Id());
    if (flags & GM_MAP_TRAVEL_FLAG_NAME) {
        const FrameId name = FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_NAME, CtlTextProc,
                                         TextEncode(ConstMissionGet(m_map).nameText));
        FrameSetTextStyle(name,
                          flags & GM_MAP_TRAVEL_FLAG_IMAGE ? CONST_STYLE_HEADER_2 : CONST_STYLE_HEADER_1);
        FrameSetDepth(name, 1);
        if (!(flags & GM_MAP_TRAVEL_FLAG_IMAGE)) {  // nobody travels there by the map
            constexpr TextId TEXT_ON_FOOT{27370};
            FrameSetMouseFlags(name, FRAME_MOUSE_HOVER, FRAME_MOUSE_NONE);
            UiTipSet(name, TextEncode(TEXT_ON_FOOT));
        }
    }
    MakeSigns();
    ColorName();
    Listen<PartyModeChanged>(&CLocationTag::MakeSigns);
    Listen<QuestActivated>(&CLocationTag::ColorName);
    Listen<ActiveQuestCleared>(&CLocationTag::ColorName);
    Listen<QuestDone>(&CLocationTag::ColorName);
    Listen<QuestMarkerChanged>(&CLocationTag::ColorName);
}

void CLocationTag::MakeSigns() {
    const ConstMission & row = ConstMissionGet(m_map);
    const u32 flags = GmMapGetTravelFlags(m_map);
    const bool isCleared =
        row.type == MISSION_TYPE_EXPLORABLE && row.flags & MISSION_SHOWS_FACTION && PartyCliGetModeFlag();
    const bool isWanted = flags & GM_MAP_TRAVEL_FLAG_IMAGE || isCleared;
    const FrameId signs = Child(CHILD_SIGNS);
    if (isWanted == (signs != FRAME_NONE)) return;
    if (!isWanted) return FrameDestroy(signs);
    const FrameId made = FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_SIGNS, UiCtlInstanceProc<CSigns>, &m_map);
    if ((flags & GM_MAP_TRAVEL_FLAG_NAME) || !(flags & GM_MAP_TRAVEL_FLAG_IMAGE)) return;
    UiTipSet(made, TextEncode(row.nameText));
}

void CLocationTag::ColorName() {
    constexpr u32 GREEN = 0xFF00FF00;
    constexpr u32 TOWN = 17, TOWN_LATER = 837;  // one place, with one sign
    const u32 quest = GmMapGetActiveQuestMap();
    if (const FrameId name = Child(CHILD_NAME))
        CtlTextSetColor(name, quest == m_map || (m_map == TOWN && quest == TOWN_LATER) ? GREEN : 0);
}

// The signs lie around the place itself, so there is as much room above them as the name takes below.
void CLocationTag::OnMeasure(FrameMsgMeasure & measure) {
    const FrameId name = Child(CHILD_NAME), signs = Child(CHILD_SIGNS);
    const Coord2f text = name && FrameIsShown(name) ? FrameCalcSize(name, {0, 0}) : Coord2f{0, 0};
    const Coord2f image = signs ? FrameCalcSize(signs, {0, 0}) : Coord2f{0, 0};
    measure.size = signs ? Coord2f{std::max(text.x, image.x), 2 * text.y + image.y} : text;
}

void LocationTagProc(const FrameMsg & msg) { UiCtlInstanceProc<CLocationTag>(msg); }
void LocationTagSetFar(FrameId tag, bool isFar) { CtlCall(tag, &CLocationTag::SetFar, isFar); }
