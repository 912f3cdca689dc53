/*
 * Shows a location on the world map as a name with a stack of icons above it, and keeps both
 * current while quests, missions, the party mode and town owners change. A CLocationTag has up to
 * two children, a text frame and a CLocationIcons frame, and passes the zoom on to them. The icons
 * frame asks LocationGetImages for its images and skips the update if they equal the last ones.
 * Pulsing images are drawn by a further child, which reads the same vector. The loaded image lists
 * are shared by all tags and live from OnClassInit to OnClassShutdown.
 */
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

// Image lists by LocationIconList. Each is loaded with its first icon, and freed with the last location tag.
std::vector<std::optional<UiArtList>> s_imageLists;

HFrameImageList GetImageList(u32 list) {
    // The slots exist only between OnClassInit and OnClassShutdown. At other times, or for a bad
    // number, the result is null, and DrawImage leaves out the icon.
    if (!VERIFY(list < s_imageLists.size())) return nullptr;
    if (!s_imageLists[list]) s_imageLists[list].emplace(LOCATION_ICONS[list].Art()).Open();
    return s_imageLists[list]->Get();
}

struct Shape {  // as in LocationShape; visibleDims: without the transparent border
    Coord2f dims, anchor, visibleDims;
};
// The insets reduce only visibleDims. The mission icon, list 7 with shape 0, has 128 x 128 pixels
// and insets of 40 and 27 on each side, so it is drawn in full but counts as 48 x 74 in the
// layout. The emblem and the UNKNOWN square belong to no list and have fixed sizes.
Shape GetShape(const LocationImage & image) {
    constexpr Shape EMBLEM = {{24, 24}, {12, 12}, {24, 24}}, UNKNOWN = {{64, 64}, {32, 32}, {64, 64}};
    if (image.kind == LocationImage::EMBLEM) return EMBLEM;
    if (image.kind == LocationImage::UNKNOWN) return UNKNOWN;
    const u32 list = image.kind == LocationImage::ICON ? image.iconList : u32{LOCATION_FACTION_BACKGROUND};
    const LocationShape & iconShape = LOCATION_ICONS[list].Shape();
    const auto & insets = iconShape.insets;
    const auto toFloats = [](u32 x, u32 y) { return Coord2f{static_cast<f32>(x), static_cast<f32>(y)}; };
    return {toFloats(iconShape.dims.x, iconShape.dims.y), toFloats(iconShape.anchor.x, iconShape.anchor.y),
            toFloats(iconShape.dims.x - insets.left - insets.right,
                     iconShape.dims.y - insets.top - insets.bottom)};
}

constexpr u32 CHILD_PULSING_ICONS = 0;
enum Timer : u32 {
    TIMER_FADE_IN,
    TIMER_FADE_OUT
};

// All icons of a location. Pulsing icons are in a child frame, whose opacity changes.
class CLocationIcons final : public UiCtlInstance {
public:
    static void OnClassInit() { s_imageLists.resize(LOCATION_ICON_LISTS); }
    static void OnClassShutdown() {
        // Slots whose list was never asked for are empty and have nothing to close.
        for (auto & list : s_imageLists)
            if (list) list->Close();
        s_imageLists.clear();
    }
    void SetZoomedOut(bool isZoomedOut) { m_isZoomedOut = isZoomedOut, Refresh(); }

private:
    void OnCreate(FrameParam param) override;
    void OnMeasure(FrameMsgMeasure & measure) override;
    void OnSize(const FrameMsgSize & msg) override {
        // The child covers the whole frame, so both have the same centre and a glow lines up with
        // its icon.
        if (const FrameId pulsingIcons = Child(CHILD_PULSING_ICONS))
            FrameSetRect(pulsingIcons, {0, 0}, msg.size);
    }
    void OnDraw(const FrameMsgDraw & draw) override;
    // Hovering changes the index of many images, so they are chosen again when the focus comes or
    // goes.
    void OnMouseFocus(const FrameMsgMouseFocus &) override { Refresh(); }
    void OnMouseDown(const FrameMsgMouseDown & mouse) override {
        if (mouse.button == FRAME_BUTTON_LEFT) Notify(BtnClicked{mouse.isDoubleClick});
    }
    void OnTimer(const FrameMsgTimer & timer) override;
    void OnHitTest(FrameMsgHitTestClient & hit);
    void OnTownControlChanged() {
        // The images do not say who the owner is, so Refresh could find them equal and keep the
        // old emblem. Clearing the content instead makes OnDraw look up the owner and the colour
        // again.
        if (ConstMissionGet(m_map).factionThreshold) FrameContentClear(Id());
    }
    void Refresh();
    void UpdatePulsingIcons();

    u32 m_map = 0;
    bool m_isZoomedOut = false;
    std::vector<LocationImage> m_images;
};

}  // namespace

// --- Drawing ----------------------------------------------------------------------------------------

static HGrMaterial CreateFactionBackground(u32 map, u32 imageIndex, FrameUvRect * texels) {
    // The colour is changed in a copy, because the image list is shared by all tags. The copy can
    // hold the image in a part of the texture, which texels returns for drawing.
    const HandleOwner<HGrTexture> texture =
        FrameImageListCopyToTexture(GetImageList(LOCATION_FACTION_BACKGROUND), imageIndex, texels);
    GrTextureAdjustColor(texture,
                         ConstColorGetTeamShift(GmMapGetFactionTeamColor(GmMapGetMissionFaction(map))));
    return FrameMaterialCreate(texture, GR_TEXOP_BLEND_ALPHA, FRAME_TEXFLAGS_FADES);
}

static HGrMaterial CreateEmblem(u32 map, bool isHovered) {
    constexpr f32 HOVERED_BRIGHTNESS = 0.9f, DEFAULT_BRIGHTNESS = 0.7f;
    const TownOwner * owner = GuildCliGetMapOwner(map);
    // A map without an owner has no emblem, and DrawImage tests for the null that is returned
    // here.
    if (!owner) return nullptr;
    const MapTexture emblem =
        GrTextureCreateFromFile(FilePath(ConstGuildGetEmblem(owner->tabard.emblem)),
                                GR_TEXTURE_NO_DETAIL_REDUCTION | GR_TEXTURE_ENABLE_MODIFICATION);
    GrTextureAdjustColor(emblem, {.value = isHovered ? HOVERED_BRIGHTNESS : DEFAULT_BRIGHTNESS});
    return FrameMaterialCreate(emblem, GR_TEXOP_BLEND_ALPHA, FRAME_TEXFLAGS_FADES);
}

// Content in the same layer is drawn in any order, so each image has its own layer. Six are enough: background and
// emblem of the faction, three medals, and the icon.
static FrameLayer GetImageLayer(usize imageIndex) {
    // From bottom to top. An index of 6 or more gets the last layer too, so a seventh image would
    // no longer have a fixed order.
    constexpr FrameLayer LAYERS[] = {FRAME_LAYER_BACKGROUND, FRAME_LAYER_BACKGROUND_2, FRAME_LAYER_FACE,
                                     FRAME_LAYER_IMAGE,      FRAME_LAYER_TEXT,         FRAME_LAYER_OVERLAY};
    return LAYERS[std::min(imageIndex, std::size(LAYERS) - 1)];
}

static void DrawImage(FrameId frame, u32 map, const LocationImage & image, const Coord2f & center,
                      FrameLayer layer) {
    constexpr u32 UNKNOWN_COLOR = 0xFFB000B0, UNKNOWN_COLOR_HOVERED = 0xFFFF00FF;
    const Shape shape = GetShape(image);
    // The anchor is counted from the bottom left and y grows upwards. A seal of 32 x 32 with the
    // anchor {16, 2} and the centre {50, 50} covers x from 34 to 66 and y from 48 to 80, so it
    // stands on the location.
    const f32 left = center.x - shape.anchor.x, bottom = center.y - shape.anchor.y;
    const Rect2f rect = {left, bottom, left + shape.dims.x, bottom + shape.dims.y};
    FrameUvRect texels;
    switch (image.kind) {
    case LocationImage::ICON:
        if (const HFrameImageList list = GetImageList(image.iconList))
            FrameContentAddImage(frame, rect, list, image.imageIndex, layer);
        return;
    case LocationImage::FACTION_BACKGROUND: {
        const MapMaterial background = CreateFactionBackground(map, image.imageIndex, &texels);
        return FrameContentAddMaterial(frame, rect, background, texels, layer);
    }
    case LocationImage::EMBLEM: {
        const MapMaterial emblem = CreateEmblem(map, image.IsHovered());
        if (emblem) FrameContentAddMaterial(frame, rect, emblem, texels, layer);
        return;
    }
    case LocationImage::UNKNOWN:
        return FrameContentAddColor(frame, rect, image.IsHovered() ? UNKNOWN_COLOR_HOVERED : UNKNOWN_COLOR,
                                    layer);
    }
}

// Draws the pulsing images of its parent. The frame's user data points to the parent's images.
static void PulsingIconsProc(const FrameMsg & msg) {
    constexpr u32 UNUSED_MAP = 0;  // only needed for the image of a faction
    // The mouse has to reach the icons frame, which handles hovering and clicks.
    if (msg.Is<FrameMsgCreate>()) FrameIgnoreMouse(msg.frame);
    if (msg.Is<FrameMsgDraw>() && msg.Data<FrameMsgDraw>().Has(FRAME_LAYER_IMAGE)) {
        const Coord2f size = msg.Data<FrameMsgDraw>().size;
        const auto * images =
            reinterpret_cast<const std::vector<LocationImage> *>(FrameGetUserData(msg.frame));
        // The user data is set only after FrameCreate has returned, so until then the pointer can
        // be null. One layer is enough, as LocationGetImages gives a location at most one pulsing
        // image.
        for (usize i = 0; images && i < images->size(); ++i)
            if ((*images)[i].isPulsing)
                DrawImage(msg.frame, UNUSED_MAP, (*images)[i], {size.x / 2, size.y / 2}, FRAME_LAYER_IMAGE);
    }
    FrameCallBaseProc(msg);
}

void CLocationIcons::OnDraw(const FrameMsgDraw & draw) {
    // The layer follows from the index in the whole list, and a pulsing image leaves its layer
    // unused. An unfinished faction mission in hard mode has background 0, emblem 1, glow 2 and
    // icon 3, so the icon goes to FRAME_LAYER_IMAGE.
    for (usize i = 0; i < m_images.size(); ++i)
        if (!m_images[i].isPulsing && draw.Has(GetImageLayer(i)))
            DrawImage(Id(), m_map, m_images[i], {draw.size.x / 2, draw.size.y / 2}, GetImageLayer(i));
}

// --- Choice of the icons ----------------------------------------------------------------------------

void CLocationIcons::OnCreate(FrameParam param) {
    if (!VERIFY(param.Is<u32>())) return;
    m_map = *param.As<u32>();
    if (GmMapGetTravelFlags(m_map) & GM_MAP_TRAVEL_FLAG_TRAVEL) FrameSetCursor(Id(), FRAME_CURSOR_HAND);
    Handle<FrameMsgHitTestClient>(&CLocationIcons::OnHitTest);
    Listen<TownControlChanged>(&CLocationIcons::OnTownControlChanged);
    // Refresh reads the mode and the progress itself and needs nothing from these events. One that
    // does not concern this map ends at the comparison of the images.
    Listen<PartyModeChanged>(&CLocationIcons::Refresh);
    Listen<QuestRemoved>(&CLocationIcons::Refresh);
    Listen<MissionMedal>(&CLocationIcons::Refresh);
    Listen<MissionDone>(&CLocationIcons::Refresh);
    Refresh();
}

void CLocationIcons::Refresh() {
    const bool isHovered = FrameHasMouseFocus(Id());
    auto images = LocationGetImages(
        m_map, {.isZoomedOut = m_isZoomedOut, .isHovered = isHovered, .isHardMode = PartyCliGetModeFlag()});
    if (images == m_images) return;
    // Must come before UpdatePulsingIcons, which reads m_images. The child keeps the address of
    // the vector itself, which stays the same when new contents are moved in.
    m_images = std::move(images);
    UpdatePulsingIcons();
    FrameContentClear(Id());
    FrameRecalcSize(Id());
}

static constexpr f32 MIN_OPACITY = 0.2f;  // of the pulsing icons

void CLocationIcons::UpdatePulsingIcons() {
    constexpr f32 MAX_DELAY_SECONDS = 1.3f;  // depends on the map, so that neighbours do not pulse in step
    const bool isPulsing = std::ranges::any_of(m_images, &LocationImage::isPulsing);
    FrameId pulsingIcons = Child(CHILD_PULSING_ICONS);
    if (!isPulsing) {
        // The timers end together with the frame whose opacity they change.
        FrameKillTimer(Id(), TIMER_FADE_IN), FrameKillTimer(Id(), TIMER_FADE_OUT);
        if (pulsingIcons) FrameDestroy(pulsingIcons);
    } else if (pulsingIcons) {
        // The child and its timers are kept, so new images, for example after hovering, do not
        // interrupt the rhythm.
        FrameContentClear(pulsingIcons);
    } else {
        pulsingIcons = FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_PULSING_ICONS, PulsingIconsProc);
        // The child reads this member whenever it draws, so it must not outlive the object.
        FrameSetUserData(pulsingIcons, reinterpret_cast<uptr>(&m_images));
        FrameSetRect(pulsingIcons, {0, 0}, FrameGetGeometry(Id()).size);
        FrameSetOpacity(pulsingIcons, MIN_OPACITY);
        constexpr u32 HASH_FACTOR = 2654435761u;
        // The product wraps at 32 bits, and bits 16 to 23 give a number from 0 to 255. Map 1 gives
        // 0x9E3779B1, so 0x37 = 55 and a delay of 1.3 * 55 / 255 = 0.28 seconds; map 2 gives 110
        // and 0.56 seconds.
        const u32 mapHash = m_map * HASH_FACTOR >> 16 & 0xFF;
        FrameSetTimer(Id(), TIMER_FADE_IN, MAX_DELAY_SECONDS * static_cast<f32>(mapHash) / 0xFF);
    }
}

void CLocationIcons::OnTimer(const FrameMsgTimer & timer) {
    // One cycle takes 0.2 + 1.1 = 1.3 seconds, the same as MAX_DELAY_SECONDS, so the first delays
    // are spread over a whole cycle. Change them together.
    constexpr f32 MAX_OPACITY = 0.5f, FADE_IN_SECONDS = 0.2f, FADE_OUT_SECONDS = 1.1f;
    const FrameId pulsingIcons = Child(CHILD_PULSING_ICONS);
    const bool isFadingIn = timer.code == TIMER_FADE_IN;
    if (!pulsingIcons) return;
    FrameFadeOpacity(pulsingIcons, isFadingIn ? MIN_OPACITY : MAX_OPACITY,
                     isFadingIn ? MAX_OPACITY : MIN_OPACITY, isFadingIn ? FADE_IN_SECONDS : FADE_OUT_SECONDS);
    // Each timer starts the other one, with the length of the fade that has just begun, so the
    // next fade begins when this one ends.
    FrameSetTimer(Id(), isFadingIn ? TIMER_FADE_OUT : TIMER_FADE_IN,
                  isFadingIn ? FADE_IN_SECONDS : FADE_OUT_SECONDS);
}

void CLocationIcons::OnMeasure(FrameMsgMeasure & measure) {
    // The images lie on top of each other around one centre, so the largest width and height
    // count, not the sums. Transparent borders may reach beyond the frame.
    for (const LocationImage & image : m_images) {
        const Coord2f visibleDims = GetShape(image).visibleDims;
        measure.size = {std::max(measure.size.x, visibleDims.x), std::max(measure.size.y, visibleDims.y)};
    }
}

void CLocationIcons::OnHitTest(FrameMsgHitTestClient & hit) {
    const ConstMission & mission = ConstMissionGet(m_map);
    // Gates, passes and ports keep their own icons in the view of the complete world and still
    // react to the mouse. Seals do not, and neither do explorable maps in any view.
    const bool isSeal = m_isZoomedOut && !(mission.flags & (MISSION_HAS_SUCCESSOR | MISSION_USES_PORTS));
    if (isSeal || mission.type == MISSION_TYPE_EXPLORABLE) hit.element = FRAME_ELEMENT_NONE;
}

// --- Icons and name ---------------------------------------------------------------------------------

namespace {

enum Child : u32 {
    CHILD_ICONS,
    CHILD_NAME
};

class CLocationTag final : public UiCtlInstance {
public:
    void SetZoomedOut(bool isZoomedOut) {
        // OnMeasure counts a hidden name as having no size, so the tag then needs room only for
        // the icons.
        if (const FrameId name = Child(CHILD_NAME)) FrameShow(name, !isZoomedOut);
        if (const FrameId icons = Child(CHILD_ICONS))
            CtlCall(icons, &CLocationIcons::SetZoomedOut, isZoomedOut);
    }

private:
    void OnCreate(FrameParam param) override;
    void OnSize(const FrameMsgSize & msg) override {
        // The order matters: the name takes the bottom edge, and the icons are docked above it.
        GmDockLayout layout(msg);
        layout.Add(Child(CHILD_NAME), GM_DOCK_BOTTOM);
        layout.Add(Child(CHILD_ICONS), GM_DOCK_BOTTOM);
    }
    void OnMeasure(FrameMsgMeasure & measure) override;
    void OnNotify(const FrameNotifyMsg & notify) override {
        // The tag itself ignores the mouse, so this is how a click on the icons gets to the parent
        // of the tag.
        if (notify.childCode == CHILD_ICONS) Forward(notify);
    }
    void UpdateNameColor();
    void UpdateIcons();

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
        FrameSetDepth(name, FRAME_DEPTH_ABOVE);
    }
    // Both methods are also called by the listeners below, so they work out the whole state each
    // time and accept that a child is absent.
    UpdateIcons();
    UpdateNameColor();
    Listen<PartyModeChanged>(&CLocationTag::UpdateIcons);
    Listen<QuestActivated>(&CLocationTag::UpdateNameColor);
    Listen<ActiveQuestCleared>(&CLocationTag::UpdateNameColor);
    Listen<QuestDone>(&CLocationTag::UpdateNameColor);
    Listen<QuestMarkerChanged>(&CLocationTag::UpdateNameColor);
}

void CLocationTag::UpdateIcons() {
    const ConstMission & mission = ConstMissionGet(m_map);
    const u32 flags = GmMapGetTravelFlags(m_map);
    // Such a map has an icon only in hard mode, which shows whether it is cleared. This is why the
    // icons frame is created and destroyed when the party mode changes.
    const bool canBeCleared = mission.type == MISSION_TYPE_EXPLORABLE &&
                              mission.flags & MISSION_SHOWS_FACTION && PartyCliGetModeFlag();
    const bool needsIcons = flags & GM_MAP_TRAVEL_FLAG_IMAGE || canBeCleared;
    const FrameId icons = Child(CHILD_ICONS);
    // Goes on only if the frame is needed but absent, or present but no longer needed; an existing
    // frame is not created twice.
    if (needsIcons == (icons != FRAME_NONE)) return;
    if (!needsIcons) return FrameDestroy(icons);
    const FrameId newIcons =
        FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_ICONS, UiCtlInstanceProc<CLocationIcons>, &m_map);
    // The tip stands in for a name that is not shown as text. An icon that is there only because
    // of hard mode gets no tip.
    if ((flags & GM_MAP_TRAVEL_FLAG_NAME) || !(flags & GM_MAP_TRAVEL_FLAG_IMAGE)) return;
    UiTipSet(newIcons, TextEncode(mission.nameText));
}

void CLocationTag::UpdateNameColor() {
    constexpr u32 GREEN = 0xFF00FF00;
    constexpr u32 EARLY_TOWN = 17, LATE_TOWN = 837;  // two versions of a town, which share this tag
    // Read again at each event, so it does not matter which quest event came or in what order.
    const u32 questMap = GmMapGetActiveQuestMap();
    if (const FrameId name = Child(CHILD_NAME))
        CtlTextSetColor(name,
                        questMap == m_map || (m_map == EARLY_TOWN && questMap == LATE_TOWN) ? GREEN : 0);
}

// The parent centres the tag on the location. To keep the icons there, the tag has as much space above them as the
// name takes below.
void CLocationTag::OnMeasure(FrameMsgMeasure & measure) {
    const FrameId name = Child(CHILD_NAME), icons = Child(CHILD_ICONS);
    // With a name of 100 x 14 and icons of 48 x 74, the tag is 100 x (2 * 14 + 74) = 100 x 102.
    // The icons lie above the name, from 14 to 88, and their middle, 51, is the middle of the tag.
    // Without icons the name itself is centred, so nothing is added.
    const Coord2f nameSize = name && FrameIsShown(name) ? FrameCalcSize(name) : Coord2f{0, 0};
    const Coord2f iconsSize = icons ? FrameCalcSize(icons) : Coord2f{0, 0};
    measure.size =
        icons ? Coord2f{std::max(nameSize.x, iconsSize.x), 2 * nameSize.y + iconsSize.y} : nameSize;
}

// The frame has to be created with the map number as a u32, or CLocationTag::OnCreate stops before
// it makes the name and the icons.
void LocationTagProc(const FrameMsg & msg) { UiCtlInstanceProc<CLocationTag>(msg); }
// The frame must have been created with LocationTagProc, since the call goes to its CLocationTag.
void LocationTagSetZoomedOut(FrameId tag, bool isZoomedOut) {
    CtlCall(tag, &CLocationTag::SetZoomedOut, isZoomedOut);
}
