// The party window. Its content depends on the map: in an outpost, the leader forms the party; in a mission, it shows
// the members; in observer mode, it shows the parties of all teams.
#include "qv/const/constcolor.h"
#include "qv/const/constkey.h"
#include "qv/mission/mscli.h"
#include "qv/mission/mscliteam.h"
#include "qv/party/pycli.h"
#include "qv/ui/controls/uictldlg.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/game/party/ptformation.h"
#include "qv/ui/game/party/ptobserve.h"
#include "qv/ui/game/party/ptroster.h"
#include "qv/ui/game/party/ptwindows.h"
#include <algorithm>
#include <cmath>
#include <utility>

namespace {

// A window that fits its height to the list of members. The player can reduce the height.
class CPartyWindow : public UiCtlInstance {
protected:
    enum ChildCode : u32 {
        CHILD_ROSTER,
        CHILD_FORMATION,
        CHILD_OBSERVE,
    };
    static constexpr u32 FILL_STYLES = FRAME_STYLE_FILL_PARENT | FRAME_STYLE_SIZED;

    void CreateRoster(u32 rosterStyles) {
        const CtlViewPage page = {rosterStyles, PtRosterProc, &OWN_PARTY};
        FrameCreate(Id(), FILL_STYLES | CTLVIEW_STYLE_SCROLL_RIGHT, CHILD_ROSTER, UiCtlViewProc, &page);
        HandleChild<ViewChanged>(CHILD_ROSTER, &CPartyWindow::OnRosterSizeChanged);
    }
    template <class... Events>
    void ListenToParty(UiEvents<Events...>) {
        (Listen<Events>(&CPartyWindow::OnPartyEvent<Events>), ...);
    }
    template <class Event>
    void OnPartyEvent(const Event & event) {
        if (!event.party) OnPartyChanged();
    }
    virtual void OnPartyChanged() { FitSizeToContent(); }
    virtual f32 GetMinWidth() const { return 200; }

    void OnRosterSizeChanged() {
        if (PtRosterUpdateHeight(Child(CHILD_ROSTER))) FitSizeToContent();
    }
    void FitSizeToContent();
    void OnMeasure(FrameMsgMeasure & msg) override {
        for (const u32 child : {CHILD_ROSTER, CHILD_FORMATION, CHILD_OBSERVE})
            if (Child(child)) msg.size = FrameCalcSize(Child(child), msg.limit);
    }
};

void CPartyWindow::FitSizeToContent() {
    constexpr f32 MIN_LIST_HEIGHT = 100, MIN_HEIGHT = 50;
    const f32 minWidth = GetMinWidth();
    f32 minHeight = MIN_HEIGHT;
    for (const u32 child : {CHILD_FORMATION, CHILD_OBSERVE}) {
        if (!Child(child)) continue;
        minHeight =
            FrameCalcSize(Id()).y - FrameQuery<PtListHeightQuery>(Child(child)).height + MIN_LIST_HEIGHT;
    }
    minHeight = std::ceil(minHeight);  // with a fraction of a pixel less, the list would scroll
    FrameSetMinSize(Id(), {minWidth, minHeight});
    const f32 width = std::max(FrameGetGeometry(Id()).size.x, minWidth);
    if (FrameGetGeometry(Id()).size.x <= 0) return;
    FrameSetSize(Id(), {width, std::max(std::ceil(FrameCalcSize(Id(), {width, 0}).y), minHeight)});
}

// --- party ----------------------------------------------------------------------------------------------

class CMainPartyWindow final : public CPartyWindow {
public:
    static void OnClass(FrameMsgClassQuery & query) {
        query.baseProc = UiCtlDlgProc;
        query.baseFlags = MissionCliGetMap() != MISSION_MAP_OUTPOST
                              ? UI_DLG_TITLE | UI_DLG_RESIZE | UI_DLG_CLOSE | UI_DLG_NO_ESCAPE
                          : PtMapAllowsParty() ? UI_DLG_TITLE | UI_DLG_RESIZE
                                               : UI_DLG_TITLE;
    }
    void StartMission(const GmMissionChosen & mission) {
        if (Child(CHILD_FORMATION)) PtFormationStart(Child(CHILD_FORMATION), mission);
    }
    void SetMissionChoiceOpen(bool isOpen) {
        if (Child(CHILD_FORMATION)) PtFormationSetMissionChoiceOpen(Child(CHILD_FORMATION), isOpen);
    }
    void ShowObservedParty(u32 party) {
        if (Child(CHILD_OBSERVE)) PtObserveShow(Child(CHILD_OBSERVE), party);
    }

private:
    void OnCreate(FrameParam) override;
    void OnPartyChanged() override {
        ShowTitle();
        FitSizeToContent();
    }
    // The rows must update their layout first.
    void FitSizeAfterLayout() { FrameSubscribe<FrameMsgAfterRender>(Id()); }
    void OnMoved(const FrameMsgMoved &) override {
        const f32 pixelSize = FrameGetPixelSize();
        if (std::exchange(m_pixelSize, pixelSize) != pixelSize)
            FitSizeAfterLayout();  // the font has another size
    }
    void OnAfterRender() {
        FrameUnsubscribe<FrameMsgAfterRender>(Id());
        FitSizeToContent();
    }
    f32 GetMinWidth() const override {  // wide enough for the name of an observed team
        return std::max(CPartyWindow::GetMinWidth(), m_observedParty ? UiDlgGetTitleWidth(Id()) : 0);
    }
    void OnKeyRemap() override {  // in an outpost, the window cannot be closed
        if (MissionCliGetMap() == MISSION_MAP_GAME) UiDlgShowActionKey(Id(), CONST_KEY_OPEN_PARTY);
    }
    void ShowTitle();
    void SetTeamColor(u32 party);

    void OnMissionChoice(const MissionChoice & choice) { Notify(choice); }
    void OnPartyShown(const PtPartyShown & shown) {
        m_observedParty = shown.party;
        SetTeamColor(m_observedParty);
        ShowTitle();
    }
    void OnWindowRequested(const GmPartyWindowRequest & window) { Notify(window); }

    u32 m_observedParty = 0;
    f32 m_pixelSize = FrameGetPixelSize();
};

void CMainPartyWindow::OnCreate(FrameParam) {
    constexpr f32 MIN_WIDTH = 150, MIN_HEIGHT = 50;
    const bool isOutpost = MissionCliGetMap() == MISSION_MAP_OUTPOST;
    if (MissionCliIsObserver()) {
        HandleChild(CHILD_OBSERVE, &CMainPartyWindow::OnPartyShown);
        HandleChild(CHILD_OBSERVE, &CMainPartyWindow::OnWindowRequested);
        HandleChild<PtSizeChanged>(CHILD_OBSERVE, &CMainPartyWindow::FitSizeToContent);
        FrameCreate(Id(), FILL_STYLES, CHILD_OBSERVE, PtObserveProc);
    } else if (isOutpost) {
        HandleChild(CHILD_FORMATION, &CMainPartyWindow::OnMissionChoice);
        HandleChild<PtSizeChanged>(CHILD_FORMATION, &CMainPartyWindow::FitSizeToContent);
        FrameCreate(Id(), FILL_STYLES, CHILD_FORMATION, PtFormationProc);
    } else {
        CreateRoster(FRAME_STYLE_NONE);
        SetTeamColor(PartyCliGetPartyId());
    }
    ShowTitle();
    OnKeyRemap();
    FrameSubscribe<FrameMsgKeyRemap>(Id());
    ListenToParty(PT_SIZE_EVENTS);
    Listen<FrameMsgScreenSize>(&CMainPartyWindow::FitSizeAfterLayout);
    Handle<FrameMsgAfterRender>(&CMainPartyWindow::OnAfterRender);
    if (!isOutpost || PtMapAllowsParty()) return;
    FrameSetMinSize(Id(), {MIN_WIDTH, MIN_HEIGHT});
    FrameSetSize(Id(), {MIN_WIDTH, FrameCalcSize(Id(), {MIN_WIDTH, 0}).y});
}

void CMainPartyWindow::SetTeamColor(u32 party) {
    constexpr u32 ALPHA = 0xBE000000, RGB_MASK = 0xFFFFFF;
    const u32 color = MissionCliGetPartyTeamColor(party);
    UiCtlSetTint(Id(), color ? (ConstColorGetTeamColor(color) & RGB_MASK) | ALPHA : 0);
}

void CMainPartyWindow::ShowTitle() {
    constexpr TextId TEXT_PARTY{1207}, TEXT_SIZE{52068};
    const CodedChar * const observed = m_observedParty ? PtGetTeamPartyName(m_observedParty) : nullptr;
    if (observed)
        FrameSetTitle(Id(), observed);
    else if (Child(CHILD_FORMATION) && PtMapAllowsParty())
        FrameSetTitle(
            Id(), TextEncode(TEXT_SIZE, {{TEXT_NUM1, PtGetMemberCount()}, {TEXT_NUM2, PtGetMaxPartySize()}}));
    else
        FrameSetTitle(Id(), TextEncode(TEXT_PARTY));
}

// --- minions --------------------------------------------------------------------------------------------

class CMinions final : public CPartyWindow {
    void OnCreate(FrameParam) override {
        CreateRoster(PT_ROSTER_MINIONS);
        ListenToParty(PT_SIZE_EVENTS);
    }
};

}  // namespace

void PtFrameProc(const FrameMsg & msg) { UiCtlInstanceProc<CMainPartyWindow>(msg); }
void PtMinionsProc(const FrameMsg & msg) { UiCtlInstanceProc<CMinions>(msg); }
void GmPartyStartMission(FrameId window, const GmMissionChosen & mission) {
    CtlCall(window, &CMainPartyWindow::StartMission, mission);
}
void GmPartyShowObservedParty(FrameId window, u32 party) {
    CtlCall(window, &CMainPartyWindow::ShowObservedParty, party);
}
void GmPartySetMissionsOpen(FrameId window, bool isOpen) {
    CtlCall(window, &CMainPartyWindow::SetMissionChoiceOpen, isOpen);
}
