#include "qv/ui/game/party/ptobserve.h"
#include "base/archive/filepath.h"
#include "base/rtl/owner.h"
#include "engine/controls/ctlbtn.h"
#include "engine/frame/draw/frmodel.h"
#include "engine/gr/model/grbuild.h"
#include "engine/gr/tex/grtex2d.h"
#include "qv/agentview/avapi.h"
#include "qv/const/constcolor.h"
#include "qv/const/constguild.h"
#include "qv/guild/gldcli.h"
#include "qv/mission/mscliobserve.h"
#include "qv/mission/mscliteam.h"
#include "qv/party/pycli.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictlpanel.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/game/controls/gmdocklayout.h"
#include "qv/ui/game/controls/gmhud.h"
#include "qv/ui/game/controls/gmiconbtn.h"
#include "qv/ui/game/party/ptart.h"
#include "qv/ui/game/party/ptformation.h"
#include "qv/ui/game/party/ptroster.h"
#include "qv/ui/game/party/ptwindows.h"
#include "qv/ui/shared/uitabard.h"
#include "qv/ui/uitip.h"
#include <algorithm>
#include <cmath>
#include <vector>

namespace {

// --- team buttons

// The emblem of the party's guild, if it has one, on the colour of the team.
HGrMaterial CreateTeamMaterial(u32 party) {
    constexpr u32 NO_TEAM_COLOR = 7, RED = 0xFFFF0000;
    constexpr f32 BACKGROUND_BRIGHTNESS = -0.3f, EMBLEM_BRIGHTNESS = 0.6f;
    constexpr u32 FLAGS = GR_TEXTURE_NO_DETAIL_REDUCTION | GR_TEXTURE_ENABLE_MODIFICATION;
    const u32 teamColor = MissionCliGetPartyTeamColor(party);
    const auto adjustColor = [&](HGrTexture texture, f32 brightness) {
        GrColorAdjustment adjustment = ConstColorGetTeamShift(teamColor ? teamColor : NO_TEAM_COLOR);
        adjustment.brightness += brightness;
        GrTextureAdjustColor(texture, adjustment);
    };
    const HandleOwner<HGrTexture> background = GrTextureCreateSolidEx(RED, FLAGS);
    adjustColor(background, BACKGROUND_BRIGHTNESS);
    HandleOwner<HGrTexture> emblem;
    if (const GuildTabard * const tabard = MissionCliGetPartyTabard(party)) {
        emblem = GrTextureCreateFromFile(FilePath(ConstGuildGetEmblem(tabard->emblem)), FLAGS);
        adjustColor(emblem, EMBLEM_BRIGHTNESS);
    }
    const HGrTexture textures[] = {background, emblem};
    constexpr GrTexOp OPS[] = {GR_TEXOP_BLEND_ALPHA, GR_TEXOP_BLEND_ALPHA};
    constexpr u32 TEX_FLAGS[] = {FRAME_TEXFLAGS_FADES, FRAME_TEXFLAGS_FADES | GR_TEXFLAG_TRANSFORM};
    return GrMaterialCreate(emblem ? 2 : 1, textures, OPS, TEX_FLAGS, GR_SAME_TEX_COORDS,
                            GR_SAME_TEX_TRANSFORM, FRAME_MATERIAL_FLAGS, GR_SORT_DEFAULT);
}

class CTeamBtn final : public GmBareBtn {  // createParam: const u32 *, its party; 0: opens another window
public:
    static void OnClassInit() { s_teamIcons.Open(); }
    static void OnClassShutdown() { s_teamIcons.Close(); }

private:
    void OnCreate(FrameParam param) override {
        constexpr TextId TEXT_NEW_WINDOW{1234};
        m_party = VERIFY(param.Is<u32>()) ? *param.As<u32>() : 0;
        UiTipSet(Id(), m_party ? PtGetTeamPartyName(m_party) : TextEncode(TEXT_NEW_WINDOW));
        FrameSetTipPlacement(Id(), FRAME_TIP_TOP, FRAME_TIP_BOTTOM);
        if (m_party) m_material = CreateTeamMaterial(m_party);
    }
    void OnInsets(FrameMsgInsets & msg) override {
        SkipBaseProc();
        const bool isPressed = CtlBtnIsPushed(Id()) || CtlBtnIsChecked(Id());
        msg.insets = !m_party    ? FrameInsets{0, 0, 0, 0}
                     : isPressed ? FrameInsets{2, 1, 2, 3}
                                 : FrameInsets{2, 2, 2, 2};
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        SkipBaseProc();
        msg.size = {24, 24};
    }
    void OnDraw(const FrameMsgDraw & draw) override {
        constexpr f32 SELECTED_MARGIN = 4;
        const bool isPushed = CtlBtnIsPushed(Id()), isHovered = FrameHasMouseFocus(Id());
        const bool isSelected = m_party && CtlBtnIsChecked(Id());
        const f32 margin = isSelected ? SELECTED_MARGIN : 0;
        const Rect2f outer = MathRectAdd(draw.outerRect, {-margin, -margin, margin, margin}),
                     borderRect = MathRectAdd(draw.clientRect, {-margin, -margin, margin, margin});
        const u32 cell = !m_party     ? (isPushed ? PT_TEAM_MORE_PRESSED : PT_TEAM_MORE)
                         : isSelected ? PT_TEAM_SELECTED
                         : isHovered  ? PT_TEAM_HOVERED
                                      : PT_TEAM;
        if (draw.Has(FRAME_LAYER_BACKGROUND) && m_material)
            UiTabardDrawUpright(Id(), outer, m_material, FRAME_LAYER_BACKGROUND);
        if (draw.Has(FRAME_LAYER_BACKGROUND_2))
            s_teamIcons.Draw(Id(), borderRect, cell, FRAME_LAYER_BACKGROUND_2);
        if (draw.Has(FRAME_LAYER_BACKGROUND_3) && isHovered)
            GmIconDrawHovered(Id(), outer, FRAME_LAYER_BACKGROUND_3);
    }

    static inline UiArtList s_teamIcons{PT_ART_TEAMS};

    u32 m_party = 0;
    HandleOwner<HGrMaterial> m_material;
};

// --- row of team buttons, and a button that opens another window

class CTeamSelect final : public UiCtlInstance {
public:
    void SelectParty(u32 party);

private:
    enum ChildCode : u32 {
        CHILD_NEW_WINDOW,
        CHILD_TEAMS,  // child code of a button: CHILD_TEAMS + party
    };
    static constexpr f32 BTN_SIZE = 24, GAP = 1, NEW_WINDOW_GAP = 8;

    void OnCreate(FrameParam) override {
        u32 teamCount = 0;
        const u32 * const teams = MissionCliGetTeams(&teamCount);
        const std::vector<u32> teamList(teams, teams + teamCount);
        HandleChild(CHILD_NEW_WINDOW, &CTeamSelect::RequestNewWindow);
        for (const u32 team : teamList)
            if (const u32 party = MissionCliGetTeamPartyId(team))
                FrameCreate(Id(), CTLBTN_STYLE_RADIO | CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_ON_PRESS,
                            CHILD_TEAMS + party, UiCtlInstanceProc<CTeamBtn>, &party);
        constexpr u32 NO_PARTY = 0;
        FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_NEW_WINDOW, UiCtlInstanceProc<CTeamBtn>, &NO_PARTY);
        const u32 firstParty = teamList.empty() ? 0 : MissionCliGetTeamPartyId(teamList[0]);
        if (firstParty) SelectParty(firstParty);
    }
    void OnNotify(const FrameNotifyMsg & notify) override {
        const auto * button = notify.As<BtnChecked>();
        if (button && button->isChecked && notify.childCode > CHILD_TEAMS)
            SelectParty(notify.childCode - CHILD_TEAMS);
    }
    void RequestNewWindow() {
        const FrameGeometry btnRect = FrameGetGeometry(Child(CHILD_NEW_WINDOW));
        Notify(GmPartyWindowRequest{.beside = {btnRect.position.x, btnRect.position.y,
                                               btnRect.position.x + BTN_SIZE, btnRect.position.y + BTN_SIZE},
                                    .party = m_party});
    }

    // Calls proc(button, position) for a layout with line breaks. Returns the total size.
    template <class Proc>
    Coord2f ForEachButton(f32 width, Proc proc) const {
        Coord2f position = {0, 0}, size = {0, BTN_SIZE};
        for (const FrameId btn : FrameGetChildren(Id())) {
            if (position.x > 0) position.x += FrameGetChildId(btn) == CHILD_NEW_WINDOW ? NEW_WINDOW_GAP : GAP;
            if (width > 0 && position.x > width - BTN_SIZE) position = {0, position.y + BTN_SIZE + GAP};
            proc(btn, position);
            position.x += BTN_SIZE;
            size = {std::max(size.x, position.x), position.y + BTN_SIZE};
        }
        return size;
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        msg.size = ForEachButton(msg.limit.x, [](FrameId, const Coord2f &) {});
    }
    void OnSize(const FrameMsgSize & msg) override {
        ForEachButton(msg.size.x, [&](FrameId btn, const Coord2f & position) {
            FrameSetRect(btn, {position.x, msg.size.y - BTN_SIZE - position.y}, {BTN_SIZE, BTN_SIZE});
        });
    }

    u32 m_party = 0;
};

void CTeamSelect::SelectParty(u32 party) {
    if (party == m_party || !Child(CHILD_TEAMS + party)) return;
    if (const FrameId previous = m_party ? Child(CHILD_TEAMS + m_party) : FRAME_NONE) {
        CtlBtnSetChecked(previous, false);
        FrameSetDepth(previous, 0);
    }
    m_party = party;
    CtlBtnSetChecked(Child(CHILD_TEAMS + party), true);
    FrameSetDepth(Child(CHILD_TEAMS + party), FRAME_DEPTH_ABOVE);
    Notify(PtPartyShown{party});
}

// --- window content

class CObserve final : public GmDockPanel {
public:
    void ShowParty(u32 party) { CtlCall(Child(CHILD_TEAMS), &CTeamSelect::SelectParty, party); }

private:
    enum ChildCode : u32 {
        CHILD_TEAMS,
        CHILD_ROSTER,
    };

    void OnCreate(FrameParam) override {
        Handle<PtListHeightQuery>(&CObserve::OnListHeightQuery);
        HandleChild(CHILD_TEAMS, &CObserve::OnPartyShown);
        HandleChild(CHILD_TEAMS, &CObserve::OnWindowRequested);
        HandleChild<ViewChanged>(CHILD_ROSTER, &CObserve::OnRosterSizeChanged);
        Listen<TeamPartyChanged>(&CObserve::CreateTeamSelect);
        CreateTeamSelect();
    }
    void CreateTeamSelect() {  // after a reconnection, a team has a new party id
        const u32 team = m_team;
        DestroyChild(CHILD_TEAMS);
        FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_TEAMS, UiCtlInstanceProc<CTeamSelect>);
        ShowParty(MissionCliGetTeamPartyId(team));
    }
    void OnPartyShown(const PtPartyShown & shown) {
        u32 teamCount = 0;
        const u32 * const teams = MissionCliGetTeams(&teamCount);
        const u32 * const team = std::find_if(teams, teams + teamCount, [&](u32 candidate) {
            return MissionCliGetTeamPartyId(candidate) == shown.party;
        });
        m_team = team < teams + teamCount ? *team : 0;
        const CtlViewPage page = {FRAME_STYLE_NONE, PtRosterProc, &shown.party};
        DestroyChild(CHILD_ROSTER);
        FrameCreate(Id(), FRAME_STYLE_SIZED | CTLVIEW_STYLE_SCROLL_RIGHT, CHILD_ROSTER, UiCtlViewProc, &page);
        Notify(shown);
    }
    void OnWindowRequested(const GmPartyWindowRequest & request) {
        GmPartyWindowRequest movedRequest = request;
        const Coord2f offset = FrameGetGeometry(Child(CHILD_TEAMS)).position;
        movedRequest.beside = MathRectAdd(movedRequest.beside, {offset.x, offset.y, offset.x, offset.y});
        Notify(movedRequest);
    }
    void OnRosterSizeChanged() {
        if (PtRosterUpdateHeight(Child(CHILD_ROSTER))) Notify(PtSizeChanged{});
    }
    void OnListHeightQuery(PtListHeightQuery & query) {
        query.height = Child(CHILD_ROSTER) ? FrameCalcSize(Child(CHILD_ROSTER)).y : 0;
    }
    void OnLayout(GmDockLayout & layout) override {
        constexpr f32 GAP = 8;
        layout.Add(Child(CHILD_TEAMS), GM_DOCK_TOP_LEFT);
        layout.AddSpace(GAP, FRAME_MARGIN_TOP);
        layout.Add(Child(CHILD_ROSTER), layout.IsMeasuring() ? GM_DOCK_TOP_ROW : GM_DOCK_FILL);
    }

    u32 m_team = 0;
};

// --- strip of parties close to the observed agent

class CPartyStrip final : public UiCtlInstance {
    static constexpr f32 GAP = 4;

    void OnCreate(FrameParam) override {
        Handle<FrameMsgMouseFocusMoved>(&CPartyStrip::OnMouseFocusMoved);
        FrameSubscribe<FrameMsgMouseFocusMoved>(Id());
        Listen<ObserveTeamsChanged>(&CPartyStrip::OnTeamsChanged);
        Listen<FocusChanged>(&CPartyStrip::RequestTeams);
        Listen<TeamPartyChanged>(&CPartyStrip::RequestTeams);
        RequestTeams();
    }
    void RequestTeams() { CharCliObserverUpdateTeams(); }
    void OnMouseFocusMoved(const FrameMsgMouseFocusMoved & msg) {
        m_isHovered = msg.newFrame && FrameIsDescendant(Id(), msg.newFrame);
    }
    void OnTeamsChanged(const ObserveTeamsChanged & changed) {
        if (m_isHovered) return;  // keep the rows in place while the player wants to click
        std::vector<u32> parties;
        for (u32 i = 0; i < changed.count; ++i)
            if (const u32 party = MissionCliGetTeamPartyId(changed.teams[i])) parties.push_back(party);
        FrameShow(Id(), !parties.empty());
        if (parties == m_parties) return;
        m_parties = std::move(parties);
        FrameRelayout(Id());
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        constexpr f32 DEFAULT_WIDTH = 280;
        const f32 width = DEFAULT_WIDTH * static_cast<f32>(m_parties.size());
        msg.size = {msg.limit.x > 0 ? std::min(width, msg.limit.x) : width, 0};
        for (const u32 party : m_parties)
            if (Child(party))
                msg.size.y = std::max(msg.size.y, FrameCalcSize(Child(party), {DEFAULT_WIDTH, 0}).y);
    }
    // Rosters of other parties are hidden, not destroyed, because the camera may return. Those that were already shown
    // keep their order. A new one follows the first hidden one, which may have been hidden for long.
    void OnSize(const FrameMsgSize & msg) override {
        constexpr u32 STYLES = PT_ROSTER_FEWER_AGENTS | PT_ROSTER_OWN_COLORS | PT_ROSTER_OTHER_BARS |
                               PT_ROSTER_NAME | FRAME_STYLE_SIZE_PARENT | FRAME_STYLE_HIDDEN;
        constexpr f32 MIN_WIDTH = 220;
        std::vector<u32> parties = m_parties;
        parties.resize(std::min(parties.size(), static_cast<usize>(std::ceil(msg.size.x / MIN_WIDTH))));
        const std::vector<FrameId> rosters = FrameGetChildren(Id());
        const auto isShown = [&](FrameId roster) {
            return std::ranges::count(parties, FrameGetChildId(roster)) != 0;
        };
        auto freePlace = rosters.begin();
        for (const u32 party : parties) {
            if (Child(party) && FrameIsShown(Child(party))) continue;
            if (!Child(party)) FrameCreate(Id(), STYLES, party, PtRosterProc, &party);
            freePlace = std::find_if_not(freePlace, rosters.end(), isShown);
            const FrameId hidden = freePlace == rosters.end() ? FRAME_NONE : *freePlace++;
            FrameSetSiblingOrder(Child(party), hidden ? FRAME_ORDER_AFTER : FRAME_ORDER_BEFORE, hidden);
        }
        bool hasChanged = false;
        f32 x = 0;
        for (const FrameId roster : FrameGetChildren(Id())) {
            hasChanged |= FrameIsShown(roster) != isShown(roster);
            FrameShow(roster, isShown(roster));
            if (!isShown(roster)) continue;
            const f32 width = msg.size.x / static_cast<f32>(parties.size()),
                      height = FrameCalcSize(roster, {width - GAP, 0}).y;
            FrameSetRect(roster, {x, msg.size.y - height}, {width - GAP, height});
            x += width;
        }
        if (hasChanged) FrameRecalcSize(Id());
    }

    std::vector<u32> m_parties;  // closest first
    bool m_isHovered = false;
};

// Aligns the strip with the closest corner of the screen.
class CObservedParties final : public UiCtlInstance {
    enum ChildCode : u32 {
        CHILD_STRIP
    };

    void OnCreate(FrameParam) override {
        FrameIgnoreMouse(Id());
        Listen<ObservedPartiesReady>(&CObservedParties::CreateStrip);
    }
    void CreateStrip() {
        if (Child(CHILD_STRIP)) return;
        const FrameId strip = FrameCreate(Id(), FRAME_STYLE_SIZED | FRAME_STYLE_HIDDEN, CHILD_STRIP,
                                          UiCtlInstanceProc<CPartyStrip>);
        FrameSubclass(strip, UiCtlPanelSkinProc, UI_PANEL_INPUT | UI_PANEL_TRANSPARENT);
    }
    void OnMoved(const FrameMsgMoved &) override { FrameInvalidateLayout(Id()); }
    void OnSize(const FrameMsgSize & msg) override {
        if (!Child(CHILD_STRIP)) return;
        const GmScreenQuadrant quadrant = GmGetScreenQuadrant(Id());
        const Coord2f size = FrameCalcSize(Child(CHILD_STRIP), {msg.size.x, 0});
        FrameSetRect(Child(CHILD_STRIP),
                     {quadrant.isRight ? msg.size.x - size.x : 0, quadrant.isUpper ? msg.size.y - size.y : 0},
                     size);
    }
};

}  // namespace

void PtObserveProc(const FrameMsg & msg) { UiCtlInstanceProc<CObserve>(msg); }
void PtObserveShow(FrameId observe, u32 party) { CtlCall(observe, &CObserve::ShowParty, party); }
void PtObservedPartiesProc(const FrameMsg & msg) { UiCtlInstanceProc<CObservedParties>(msg); }
