// The window of tournaments: the list of all, or the parties of one. It remembers which instance of each was seen last.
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

std::unordered_map<u32, u32> s_instances;  // by tournament

class CTournaments final : public UiCtlInstance {
public:
    void ShowOne(u32 tournament) {
        if (!MissionCliGetTournament(tournament)) return;
        Show(tournament);
        AtnPartiesHideBack(Child(CHILD_PARTIES));
    }

private:
    enum ChildCode : u32 {
        CHILD_PARTIES,
        CHILD_LIST,
    };

    void OnCreate(FrameParam param) override;
    void OnDestroy() override { FrameBroadcast(TournamentWindowChanged{false}); }
    void OnTimer(const FrameMsgTimer &) override { Ask(); }

    void OnView(const AtnView & view) { Show(view.tournament, view.instance); }
    void OnChanged() { FrameSend(Child(m_tournament ? CHILD_PARTIES : CHILD_LIST), AtnRefresh{}); }
    void OnParties(const TournamentPartiesReady & ready) {
        if (ready.tournament == m_tournament && ready.instance == m_instance) OnChanged();
    }
    void OnIsOpen(IsTournamentOpen & ask) { ask.answer = true; }

    void Show(u32 tournament, u32 instance = 0);
    void Ask();

    u32 m_tournament = 0, m_instance = 0;  // that are shown; 0: the list is
};

void CTournaments::OnCreate(FrameParam param) {
    constexpr TextId TEXT_TITLE{63120};
    const auto * opened = param.As<TournamentOpened>();
    const CodedChar * name = opened ? CharCliAgentGetName(opened->agent) : nullptr;
    FrameSetTitle(Id(), name ? name : TextEncode(TEXT_TITLE));
    FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, CHILD_PARTIES, AtnPartiesProc);
    FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, CHILD_LIST, AtnListProc);
    for (const u32 child : {CHILD_LIST, CHILD_PARTIES}) {
        HandleChild<AtnClose>(child, &CTournaments::Close);
        HandleChild(child, &CTournaments::OnView);
    }
    Listen<BattlesChanged>(&CTournaments::OnChanged);
    Listen<TournamentChanged>(&CTournaments::OnChanged);
    Listen<TournamentPartiesReady>(&CTournaments::OnParties);
    Listen<IsTournamentOpen>(&CTournaments::OnIsOpen);
    FrameBroadcast(TournamentWindowChanged{true});
    Show(opened ? opened->tournament : 0);
}

// Without an instance: the one that was seen last, the player's own, or the first.
void CTournaments::Show(u32 tournament, u32 instance) {
    const Tournament * const it = MissionCliGetTournament(tournament);
    m_tournament = it ? tournament : 0;
    FrameShow(Child(CHILD_PARTIES), it != nullptr);
    FrameShow(Child(CHILD_LIST), !it);
    if (!it) return FrameSend(Child(CHILD_LIST), AtnRefresh{});
    if (!instance) instance = s_instances[tournament];
    if (!instance || instance > it->instanceCount) instance = MissionCliTournamentGetOwnInstance(tournament);
    m_instance = instance ? instance : 1;
    s_instances[tournament] = m_instance;
    Ask();
    FrameSend(Child(CHILD_PARTIES), AtnSet{m_tournament, m_instance});
}

void CTournaments::Ask() {
    constexpr f32 AGAIN = 5;
    FrameSetTimer(Id(), 0, AGAIN);
    if (m_tournament) MissionCliRequestTournamentInstance(m_tournament, m_instance);
}

}  // namespace

void TournamentsProc(const FrameMsg & msg) { UiCtlInstanceProc<CTournaments>(msg); }
void GmTournamentShow(FrameId window, u32 tournament) { CtlCall(window, &CTournaments::ShowOne, tournament); }
void TournamentsClearLastViewed() { s_instances.clear(); }
