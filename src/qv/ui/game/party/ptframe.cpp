// The party's window. What is in it depends on where one is: in a town the party is put together, elsewhere it is seen,
// and who watches a match sees the parties of all teams.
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

constexpr u32 OWN = 0;

// A list that grows with the party. Its window follows it, and can be made lower by hand.
class CPartyWindow : public UiCtlInstance {
protected:
    enum ChildCode : u32 {
        CHILD_ROSTER,
        CHILD_FORMATION,
        CHILD_OBSERVE,
    };
    static constexpr u32 FILLS = FRAME_STYLE_FILL_PARENT | FRAME_STYLE_SIZED;

    void MakeRoster(u32 rosterStyles) {
        const CtlViewPage page = {rosterStyles, PtRosterProc, &OWN};
        FrameCreate(Id(), FILLS | CTLVIEW_STYLE_SCROLL_RIGHT, CHILD_ROSTER, UiCtlViewProc, &page);
        HandleChild<ViewChanged>(CHILD_ROSTER, &CPartyWindow::OnRosterSize);
    }
    template <class... Events>
    void ListenToParty(UiEvents<Events...>) {
        (Listen<Events>(&CPartyWindow::OnPartyOf<Events>), ...);
    }
    template <class Event>
    void OnPartyOf(const Event & event) {
        if (!event.party) OnParty();
    }
    virtual void OnParty() { FitSize(); }
    virtual f32 MinWidth() const { return 200; }

    void OnRosterSize() {
        if (PtRosterTakeChanged(Child(CHILD_ROSTER))) FitSize();
    }
    void FitSize();
    void OnMeasure(FrameMsgMeasure & msg) override {
        for (const u32 child : {CHILD_ROSTER, CHILD_FORMATION, CHILD_OBSERVE})
            if (Child(child)) msg.size = FrameCalcSize(Child(child), msg.limit);
    }
};

void CPartyWindow::FitSize() {
    constexpr f32 LEAST_LIST = 66, LEAST_HEIGHT = 50;
    const f32 leastWidth = MinWidth();
    f32 least = LEAST_HEIGHT;
    for (const u32 child : {CHILD_FORMATION, CHILD_OBSERVE}) {
        if (!Child(child)) continue;
        least = FrameCalcSize(Id(), {0, 0}).y - FrameQuery<PtGetListHeight>(Child(child)).height + LEAST_LIST;
    }
    least = std::ceil(least);  // rounded down, the list would scroll
    FrameSetMinSize(Id(), {leastWidth, least});
    const f32 width = std::max(FrameGetGeometry(Id()).size.x, leastWidth);
    if (FrameGetGeometry(Id()).size.x <= 0) return;
    FrameSetSize(Id(), {width, std::max(std::ceil(FrameCalcSize(Id(), {width, 0}).y), least)});
}

// --- the party ------------------------------------------------------------------------------------------

class CFrame final : public CPartyWindow {
public:
    static void OnClass(FrameMsgClassQuery & query) {
        query.baseProc = UiCtlDlgProc;
        query.baseFlags = MissionCliGetMap() != MISSION_MAP_OUTPOST
                              ? UI_DLG_TITLE | UI_DLG_RESIZE | UI_DLG_CLOSE | UI_DLG_NO_ESCAPE
                          : PtMapAllowsParty() ? UI_DLG_TITLE | UI_DLG_RESIZE
                                               : UI_DLG_TITLE;
    }
    void Start(const GmMissionChosen & mission) {
        if (Child(CHILD_FORMATION)) PtFormationStart(Child(CHILD_FORMATION), mission);
    }
    void MissionsOpen(bool isOpen) {
        if (Child(CHILD_FORMATION)) PtFormationMissionsOpen(Child(CHILD_FORMATION), isOpen);
    }
    void Observe(u32 party) {
        if (Child(CHILD_OBSERVE)) PtObserveShow(Child(CHILD_OBSERVE), party);
    }

private:
    void OnCreate(FrameParam) override;
    void OnParty() override {
        ShowTitle();
        FitSize();
    }
    // Its rows are first laid out anew.
    void OnScreenSize() { FrameSubscribe<FrameMsgAfterRender>(Id()); }
    void OnMoved(const FrameMsgMoved &) override {
        const f32 pixel = FrameGetPixelSize();
        if (std::exchange(m_pixel, pixel) != pixel) OnScreenSize();  // letters have another size
    }
    void OnLaidOut() {
        FrameUnsubscribe<FrameMsgAfterRender>(Id());
        FitSize();
    }
    f32 MinWidth() const override {  // names of teams are long
        return std::max(CPartyWindow::MinWidth(), m_observed ? UiDlgGetTitleWidth(Id()) : 0);
    }
    void OnKeyRemap() override {  // in a town it cannot be closed
        if (MissionCliGetMap() == MISSION_MAP_GAME) UiDlgShowActionKey(Id(), CONST_KEY_OPEN_PARTY);
    }
    void ShowTitle();
    void SetColorOf(u32 party);

    void OnMissions(const MissionChoice & choice) { Notify(choice); }
    void OnObserved(const PtPartyShown & shown) {
        m_observed = shown.party;
        SetColorOf(m_observed);
        ShowTitle();
    }
    void OnAnother(const GmPartyWindowRequest & window) { Notify(window); }

    u32 m_observed = 0;
    f32 m_pixel = FrameGetPixelSize();
};

void CFrame::OnCreate(FrameParam) {
    constexpr f32 LEAST_WIDTH = 150, LEAST_HEIGHT = 50;
    const bool isOutpost = MissionCliGetMap() == MISSION_MAP_OUTPOST;
    if (MissionCliIsObserver()) {
        HandleChild(CHILD_OBSERVE, &CFrame::OnObserved);
        HandleChild(CHILD_OBSERVE, &CFrame::OnAnother);
        HandleChild<PtSizeChanged>(CHILD_OBSERVE, &CFrame::FitSize);
        FrameCreate(Id(), FILLS, CHILD_OBSERVE, PtObserveProc);
    } else if (isOutpost) {
        HandleChild(CHILD_FORMATION, &CFrame::OnMissions);
        HandleChild<PtSizeChanged>(CHILD_FORMATION, &CFrame::FitSize);
        FrameCreate(Id(), FILLS, CHILD_FORMATION, PtFormationProc);
    } else {
        MakeRoster(0);
        SetColorOf(PartyCliGetPartyId());
    }
    ShowTitle();
    OnKeyRemap();
    FrameSubscribe<FrameMsgKeyRemap>(Id());
    ListenToParty(PT_SIZE_EVENTS);
    Listen<FrameMsgScreenSize>(&CFrame::OnScreenSize);
    Handle<FrameMsgAfterRender>(&CFrame::OnLaidOut);
    if (!isOutpost || PtMapAllowsParty()) return;
    FrameSetMinSize(Id(), {LEAST_WIDTH, LEAST_HEIGHT});
    FrameSetSize(Id(), {LEAST_WIDTH, FrameCalcSize(Id(), {LEAST_WIDTH, 0}).y});
}

void CFrame::SetColorOf(u32 party) {
    constexpr u32 ALPHA = 0xBE000000, RGB = 0xFFFFFF;
    const u32 color = MissionCliGetPartyTeamColor(party);
    UiCtlSetTint(Id(), color ? (ConstColorGetTeamColor(color) & RGB) | ALPHA : 0);
}

void CFrame::ShowTitle() {
    constexpr TextId TEXT_PARTY{1207}, TEXT_SIZE{52068};
    const CodedChar * const observed = m_observed ? PtGetTeamPartyName(m_observed) : nullptr;
    if (observed)
        FrameSetTitle(Id(), observed);
    else if (Child(CHILD_FORMATION) && PtMapAllowsParty())
        FrameSetTitle(Id(), TextEncode(TEXT_SIZE,
                                       {{TEXT_NUM1, PtGetMemberCount(0)}, {TEXT_NUM2, PtGetMaxPartySize()}}));
    else
        FrameSetTitle(Id(), TextEncode(TEXT_PARTY));
}

// --- minions --------------------------------------------------------------------------------------------

class CMinions final : public CPartyWindow {
    void OnCreate(FrameParam) override {
        MakeRoster(PT_ROSTER_MINIONS);
        ListenToParty(PT_SIZE_EVENTS);
    }
};

}  // namespace

void PtFrameProc(const FrameMsg & msg) { UiCtlInstanceProc<CFrame>(msg); }
void PtMinionsProc(const FrameMsg & msg) { UiCtlInstanceProc<CMinions>(msg); }
void GmPartyStart(FrameId window, const GmMissionChosen & mission) {
    CtlCall(window, &CFrame::Start, mission);
}
void GmPartyObserve(FrameId window, u32 party) { CtlCall(window, &CFrame::Observe, party); }
void GmPartyMissionsOpen(FrameId window, bool isOpen) { CtlCall(window, &CFrame::MissionsOpen, isOpen); }
