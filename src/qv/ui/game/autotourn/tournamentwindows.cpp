// The tournament window: shows either the list of tournaments or the parties in one, and remembers the last viewed
// instance of each tournament.
#include "qv/agentview/avapi.h"
#include "qv/char/chcli.h"
#include "qv/mission/msclitourn.h"
#include "qv/party/pyclisearch.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/autotourn/atnint.h"
#include "qv/ui/game/view/gmwindows.h"
#include "qv/ui/uievents.h"
#include <unordered_map>

namespace {

// Lives outside the window, so the choice survives closing and reopening it until
// TournamentsClearLastViewed is called.
std::unordered_map<u32, u32> s_lastViewedInstances;  // by tournament

class CTournaments final : public UiCtlInstance {
public:
    // Hiding the back button makes the parties page close the window, not return to the list, if
    // the tournament is removed. An unknown tournament leaves the window unchanged.
    void ShowSingleTournament(u32 tournament) {
        if (!MissionCliGetTournament(tournament)) return;
        ShowTournament(tournament);
        AtnPartiesHideBackButton(Child(CHILD_PARTIES));
    }

private:
    enum ChildCode : u32 {
        CHILD_PARTIES,
        CHILD_LIST,
    };

    void OnCreate(FrameParam param) override;
    void OnDestroy() override { FrameBroadcast(TournamentWindowChanged{.isOpen = false}); }
    void OnTimer(const FrameMsgTimer &) override { RequestParties(); }

    void OnViewRequested(const AtnViewRequested & view) { ShowTournament(view.tournament, view.instance); }
    void RefreshVisiblePage() { FrameSend(Child(m_tournament ? CHILD_PARTIES : CHILD_LIST), AtnRefresh{}); }
    // Answers for an instance that the player has since left are ignored.
    void OnPartiesReady(const TournamentPartiesReady & ready) {
        if (ready.tournament == m_tournament && ready.instance == m_instance) RefreshVisiblePage();
    }
    // Only an existing window listens, so without one the query keeps the value set by its sender.
    void OnIsOpenQuery(TournamentOpenQuery & query) { query.isOpen = true; }

    void ShowTournament(u32 tournament, u32 instance = 0);
    void RequestParties();

    u32 m_tournament = 0, m_instance = 0;  // 0: the list is visible
};

void CTournaments::OnCreate(FrameParam param) {
    constexpr TextId TEXT_TITLE{63120};
    const auto * opened = param.As<TournamentOpened>();
    const CodedChar * npcName = opened ? CharCliAgentGetName(opened->agent) : nullptr;
    FrameSetTitle(Id(), npcName ? npcName : TextEncode(TEXT_TITLE));
    FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, CHILD_PARTIES, AtnPartiesProc);
    FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, CHILD_LIST, AtnListProc);
    for (const u32 child : {CHILD_LIST, CHILD_PARTIES}) {
        HandleChild<AtnCloseRequested>(child, &CTournaments::Close);
        HandleChild(child, &CTournaments::OnViewRequested);
    }
    Listen<BattlesChanged>(&CTournaments::RefreshVisiblePage);
    Listen<TournamentChanged>(&CTournaments::RefreshVisiblePage);
    Listen<TournamentPartiesReady>(&CTournaments::OnPartiesReady);
    Listen<TournamentOpenQuery>(&CTournaments::OnIsOpenQuery);
    FrameBroadcast(TournamentWindowChanged{.isOpen = true});
    // Comes last because it shows and messages both child pages. Without a parameter, tournament 0
    // leads to the list.
    ShowTournament(opened ? opened->tournament : 0);
}

// The single place where the window switches between its pages. An unknown tournament clears
// m_tournament and shows the list.
void CTournaments::ShowTournament(u32 tournament, u32 instance) {
    const Tournament * const tournamentInfo = MissionCliGetTournament(tournament);
    m_tournament = tournamentInfo ? tournament : 0;
    FrameShow(Child(CHILD_PARTIES), tournamentInfo != nullptr);
    FrameShow(Child(CHILD_LIST), !tournamentInfo);
    if (!tournamentInfo) return FrameSend(Child(CHILD_LIST), AtnRefresh{});
    // instance 0: the last viewed one, else the one that the player's party is in, else the first.
    if (!instance) instance = s_lastViewedInstances[tournament];
    // A remembered instance may no longer exist: if it was 4 and there are now 3, the player's own
    // is used, or 1 if there is none.
    if (!instance || instance > tournamentInfo->instanceCount)
        instance = MissionCliTournamentGetOwnInstance(tournament);
    m_instance = instance ? instance : 1;
    s_lastViewedInstances[tournament] = m_instance;
    // Needs both members set above. The page first shows what the client already has and is
    // refreshed when the answer arrives.
    RequestParties();
    FrameSend(Child(CHILD_PARTIES), AtnSetTournament{m_tournament, m_instance});
}

// Sets the timer again on each call, and OnTimer calls it in turn, so the visible instance is
// requested about every 5 seconds. While the list is shown the timer goes on, but nothing is
// requested.
void CTournaments::RequestParties() {
    constexpr f32 REQUEST_INTERVAL_SECONDS = 5;
    constexpr u32 TIMER_REQUEST = 0;
    FrameSetTimer(Id(), TIMER_REQUEST, REQUEST_INTERVAL_SECONDS);
    if (m_tournament) MissionCliRequestTournamentInstance(m_tournament, m_instance);
}

}  // namespace

void TournamentsProc(const FrameMsg & msg) { UiCtlInstanceProc<CTournaments>(msg); }
void GmTournamentShow(FrameId window, u32 tournament) {
    CtlCall(window, &CTournaments::ShowSingleTournament, tournament);
}
void TournamentsClearLastViewed() { s_lastViewedInstances.clear(); }
