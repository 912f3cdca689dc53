/*
 * Shows the dialog that describes one location of the world map and lets the player ask for travel
 * there. OnCreate chooses the controls by the type of the mission, connects their events and ends
 * in SetTargetMap. From then on m_target is the central state: choosing a port or a district
 * changes it, and Refresh carries it to the title, picture, description, tabard and district
 * selector. A change of town control or party leader runs Refresh with the same target. The dialog
 * starts no travel itself: the travel button sends m_target to the parent, which resolves the map,
 * travels and destroys the dialog.
 */
#include "qv/ui/game/worldmap/mapinfo.h"
#include "engine/controls/list/ctlframelist.h"
#include "engine/controls/view/ctltextml.h"
#include "qv/const/constchar.h"
#include "qv/const/consttext.h"
#include "qv/guild/gldclitown.h"
#include "qv/mission/mscli.h"
#include "qv/party/pycli.h"
#include "qv/ui/controls/menu/uictldistrict.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictldlg.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictlpanel.h"
#include "qv/ui/controls/uictltext.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/game/controls/gmtext.h"
#include "qv/ui/game/map/gmmap.h"
#include "qv/ui/game/map/mapcallout.h"
#include "qv/ui/shared/uimapthumb.h"
#include "qv/ui/shared/uitabard.h"
#include "qv/ui/uiapi.h"

constexpr TextId TEXT_TRAVEL{687}, TEXT_PORTS{697}, TEXT_UNKNOWN_FACTION{3}, TEXT_GUILD{510},
    TEXT_CONTROLLED_BY{692}, TEXT_CONTROLLED_BY_NOBODY{693}, TEXT_FACTION_POINTS{694};

namespace {

enum Child : u32 {
    CHILD_THUMB_BORDER,
    CHILD_CANCEL,
    CHILD_TRAVEL,
    CHILD_DISTRICT,
    CHILD_PORTS_GAP,
    CHILD_PORTS,
    CHILD_THUMB,
    CHILD_TABARD,
    CHILD_DESCRIPTION,
    CHILD_PORTS_TITLE,
    CHILD_TITLE,
};

class CMapInfo final : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) {
        query.baseProc = UiCtlDlgProc;
        query.baseFlags = UI_DLG_THIN_BORDER;
    }

private:
    void OnCreate(FrameParam param) override;
    void OnDraw(const FrameMsgDraw & draw) override { GmMapDrawCallout(Id(), draw, m_anchor); }
    bool CreateControls(u32 map);
    bool CreatePortList(u32 world);
    void SetTargetMap(u32 map);
    void Refresh();

    // The target is copied into the notification, because the world map destroys this dialog once
    // it has handled the request.
    void OnTravelClicked() { Notify(TravelRequested{m_target}); }
    void OnCancelClicked() { FrameDestroy(Id()); }
    void OnPortSelected(const ListSelected & port) { SetTargetMap(port.item); }
    void OnPortActivated(const ListActivated & port) {
        if (port.isDoubleClick) CtlBtnClick(Child(CHILD_TRAVEL));
    }
    // Refresh hands the selector a district whose map has passed through GmMapGetTravelTarget, so
    // the map in its answer can differ from the one described here. The rest of the choice is
    // taken over, but the map is kept. Otherwise choosing a district could switch the title,
    // picture and description to another location.
    void OnDistrictChosen(const DistrictChosen & chosen) {
        const u32 previousMap = m_target.map;
        m_target = chosen.district;
        m_target.map = previousMap;
        Refresh();  // also resets the selector, if the player has browsed districts without choosing one
    }

    // What the travel button sends. Its map is the location or port being described, not yet the
    // map where travel ends: Refresh resolves that for the selector alone, and CWorldMap::TravelTo
    // resolves it again.
    UiDistrict m_target;
    // Set once, in the parent's coordinates. The world map does not update it, but destroys the
    // dialog when it is resized, panned or zoomed in.
    Coord2f m_anchor = GM_MAP_NOWHERE;
};

}  // namespace

// --- Children ---------------------------------------------------------------------------------------

// Lists only the ports of other worlds. Ports of the same world can be reached on the map.
bool CMapInfo::CreatePortList(u32 world) {
    constexpr u32 LIST_STYLES = CTLFRAMELIST_STYLE_KEEP_SELECTION | CTLFRAMELIST_STYLE_AUTO_SELECT;
    static constexpr CtlViewPage LIST_PAGE = {LIST_STYLES, CtlFrameListSelProc};
    const UiChild PORT_CONTROLS[] = {{CHILD_PORTS_GAP, u"GapPorts", UiCtlSeparatorProc},
                                     {CHILD_PORTS_TITLE, u"TxtPorts", CtlTextProc, TEXT_PORTS},
                                     {.code = CHILD_PORTS,
                                      .name = u"ListPorts",
                                      .proc = UiCtlViewProc,
                                      .styles = CTLVIEW_STYLE_SCROLL_RIGHT,
                                      .param = &LIST_PAGE}};
    if (!CreateChildren(PORT_CONTROLS)) return false;
    FrameSubclass(Child(CHILD_PORTS), UiCtlPanelSkinProc);
    FrameSetTextStyle(Child(CHILD_PORTS_TITLE), CONST_STYLE_HEADER_2);
    for (const u32 port : GmMapGetPortList(world)) {
        const ConstMission & mission = ConstMissionGet(port);
        if (mission.world != world)
            CtlFrameListAddItem(Child(CHILD_PORTS), FRAME_STYLE_NONE, port, UiCtlTextSelectableProc,
                                TextEncode(mission.nameText));
    }
    return true;
}

bool CMapInfo::CreateControls(u32 map) {
    static constexpr CtlViewPage DESCRIPTION_PAGE = {FRAME_STYLE_NONE, CtlTextMlProc};
    const ConstMission & mission = ConstMissionGet(map);
    const bool isGuildHall = mission.type == MISSION_TYPE_GUILD_HALL;
    // Reads as (flags & MISSION_USES_PORTS) && !isGuildHall, since & binds more tightly than &&. A
    // guild hall gets neither ports nor a district selector; other missions get the selector, and
    // with the flag the ports as well.
    const bool hasPorts = mission.flags & MISSION_USES_PORTS && !isGuildHall;
    const UiChild COMMON_CONTROLS[] = {
        // child, name in the form, proc, text, styles
        {CHILD_CANCEL, u"BtnCancel", UiCtlBtnProc, TEXT_CANCEL, CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_CANCEL},
        {CHILD_TRAVEL, u"BtnTravel", UiCtlBtnProc, TEXT_TRAVEL, CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_DEFAULT},
        {.code = CHILD_THUMB, .name = u"ImgThumb", .proc = UiCtlMapThumbProc, .param = &map},
        {.code = CHILD_DESCRIPTION,
         .name = u"TxtDesc",
         .proc = UiCtlViewProc,
         .styles = CTLVIEW_STYLE_SCROLL_RIGHT,
         .param = &DESCRIPTION_PAGE},
        {CHILD_TITLE, u"TxtTitle", CtlTextProc, mission.nameText,
         CTLTEXT_STYLE_SINGLE_LINE | CTLTEXT_STYLE_CENTRE | CTLTEXT_STYLE_MIDDLE},
        {CHILD_TABARD, u"TabardAlliance", UiCtlTabardProc}};
    const UiChild DISTRICT_SELECTOR[] = {
        // child, name in the form, proc, text, styles
        {CHILD_DISTRICT, u"District", UiCtlDistrictProc, TEXT_EMPTY, UI_DISTRICT_FULL_WIDTH}};
    // On failure the children made so far stay, and OnCreate stops before it connects handlers or
    // sets a target.
    if (!CreateChildren(COMMON_CONTROLS) || (!isGuildHall && !CreateChildren(DISTRICT_SELECTOR)) ||
        (hasPorts && !CreatePortList(mission.world)))
        return false;
    FrameSetTextStyle(Child(CHILD_TITLE), CONST_STYLE_HEADER_2);
    FrameSubclass(Child(CHILD_TABARD), UiCtlPanelSkinProc, UI_PANEL_RIM);
    FrameSetDepth(Child(CHILD_TABARD), FRAME_DEPTH_ABOVE);
    // Must follow the same two conditions as the creation above, so that the layout matches the
    // children that exist.
    FrameSetForm(Id(), isGuildHall ? u"GmMapInfo-GuildHall"
                       : hasPorts  ? u"GmMapInfo-UsingPortList"
                                   : u"GmMapInfo");
    return true;
}

void CMapInfo::OnCreate(FrameParam param) {
    if (!VERIFY(param.Is<MapInfoParam>())) return;
    const MapInfoParam & params = *param.As<MapInfoParam>();
    m_anchor = params.anchor;
    if (!CreateControls(params.map)) return;
    HandleChild(CHILD_CANCEL, &CMapInfo::OnCancelClicked);
    HandleChild(CHILD_TRAVEL, &CMapInfo::OnTravelClicked);
    HandleChild(CHILD_DISTRICT, &CMapInfo::OnDistrictChosen);
    HandleChild(CHILD_PORTS, &CMapInfo::OnPortSelected);
    HandleChild(CHILD_PORTS, &CMapInfo::OnPortActivated);
    // Refresh reads the owner and the party travel state anew, so both events can lead to it
    // without passing on their contents.
    Listen<TownControlChanged>(&CMapInfo::Refresh);
    Listen<PartyLeaderChanged>(&CMapInfo::Refresh);
    u32 selectedPort = NO_MAP;
    const FrameId portList = Child(CHILD_PORTS);
    // Without a port list the target is the location itself. With one, the list was filled before
    // the handlers above were connected, so its selection is asked for here instead of being
    // awaited as an event. If nothing is selected, travel is disabled and the dialog describes
    // params.map.
    const bool hasTarget =
        !portList || CtlFrameListGetSelection(portList, &selectedPort);  // ships need a destination
    FrameEnable(Child(CHILD_TRAVEL), hasTarget);
    SetTargetMap(portList && hasTarget ? selectedPort : params.map);
}

// --- Content ----------------------------------------------------------------------------------------

static const CodedChar * FormatDescription(u32 map, const TownOwner * owner) {
    const ConstMission & mission = ConstMissionGet(map);
    const CodedChar * description = TextEncode(mission.descriptionText);
    // A threshold of 0 means that factions cannot control the location, so even the line saying
    // that nobody controls it is left out.
    if (!mission.factionThreshold) return description;
    if (!owner)
        return TextConcat(TextAppend(TextEncode(TEXT_CONTROLLED_BY_NOBODY), TEXT_PARAGRAPH), description);
    const u32 faction = GmMapGetMissionFaction(map);
    // The name and tag are escaped, because the description is shown by a markup control, which
    // could take characters in them for markup. The text grows from the inside out: the guild, the
    // line that contains it, the faction points, and at last the mission's own description.
    const CodedChar * guild = TextEncode(
        TEXT_GUILD, {{TEXT_CODED1, GmEscapeMarkup(owner->name)}, {TEXT_CODED2, GmEscapeMarkup(owner->tag)}});
    const CodedChar * factionName =
        TextEncode(faction < GM_MAP_FACTIONS ? ConstCharGetFactionName(faction) : TEXT_UNKNOWN_FACTION);
    const CodedChar * fullDescription =
        TextAppend(TextEncode(TEXT_CONTROLLED_BY, {{TEXT_CODED1, guild}}), TEXT_LINE_BREAK);
    fullDescription = TextAppend(fullDescription, TEXT_FACTION_POINTS,
                                 {{TEXT_CODED1, factionName}, {TEXT_NUM1, owner->factionPoints}});
    return TextConcat(TextAppend(fullDescription, TEXT_PARAGRAPH), description);
}

void CMapInfo::SetTargetMap(u32 map) {
    // An ID outside the table leaves the previous target and the display as they are.
    if (map >= MAP_COUNT) return;
    m_target = UiGetPreferredDistrict(map);
    // Of the preferred district just the number is dropped, so a newly selected location is not
    // tied to one district until the player chooses it.
    m_target.number = UI_DISTRICT_ANY;
    Refresh();
}

void CMapInfo::Refresh() {
    const ConstMission & mission = ConstMissionGet(m_target.map);
    // Null if the location cannot be controlled, and also if GuildCliGetMapOwner returns no owner.
    // FormatDescription tells the two cases apart by the threshold; the tabard is hidden in both.
    const TownOwner * townOwner = mission.factionThreshold ? GuildCliGetMapOwner(m_target.map) : nullptr;
    UiDistrict district = m_target;
    district.map = GmMapGetTravelTarget(m_target.map);
    if (const FrameId selector = Child(CHILD_DISTRICT)) UiCtlDistrictSet(selector, district);
    UiCtlMapThumbSetMap(Child(CHILD_THUMB), m_target.map);
    CtlTextSetCodedText(Child(CHILD_TITLE), TextEncode(mission.nameText));
    UiCtlViewSetText(
        Child(CHILD_DESCRIPTION),
        UiPrependLossWarning(FormatDescription(m_target.map, townOwner), !MissionCliIsPartyTravel()));
    if (townOwner) UiCtlTabardSet(Child(CHILD_TABARD), {.tabard = &townOwner->tabard});
    FrameShow(Child(CHILD_TABARD), townOwner != nullptr);
}

void MapInfoProc(const FrameMsg & msg) { UiCtlInstanceProc<CMapInfo>(msg); }
