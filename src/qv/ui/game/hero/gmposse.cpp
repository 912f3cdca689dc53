#include "qv/ui/game/hero/gmposse.h"
#include "qv/char/chcli.h"
#include "qv/mission/mscli.h"
#include "qv/party/pycli.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/hero/gmagentdoll.h"
#include "qv/ui/game/hero/gmdress.h"
#include "qv/ui/uievents.h"
#include <algorithm>

namespace {

// Whom all rows have chosen, as long as there is one.
u32 s_chosen, s_rows;

class CPosse final : public UiCtlInstance {
public:
    u32 Agent() const { return m_agent; }
    void Choose(u32 agent) {
        if (agent == m_agent) return;
        ShowChosen(m_agent, false);
        m_agent = agent;
        ShowChosen(m_agent, true);
        Notify(AgentChosen{agent});
        if (IsDestroyed() || s_chosen == agent) return;
        s_chosen = agent;
        FrameBroadcast(AgentChoiceChanged{});
    }

private:
    static constexpr u32 PLACES = 8, FIRST_DOLL = 0x1000000;  // child codes: empty places, agents

    void OnCreate(FrameParam) override {
        if (!s_rows++) s_chosen = CharCliAgentGetControlled();
        m_agent = s_chosen;
        Listen<OwnPartyChanged>(&CPosse::Rebuild);
        Listen<PartyHeroAdded>(&CPosse::Rebuild);
        Listen<PartyHeroRemoved>(&CPosse::OnHeroGone);
        Listen<AgentChoiceChanged>(&CPosse::OnChosenElsewhere);
        Rebuild();
    }
    void OnDestroy() override {
        if (VERIFY(s_rows) && !--s_rows) s_chosen = 0;
    }

    FrameId Doll(u32 agent) const { return agent ? Child(FIRST_DOLL + agent) : FRAME_NONE; }
    void AddDoll(u32 agent) {
        if (!agent || Doll(agent)) return;
        const FrameId doll = MakeDoll(FIRST_DOLL + agent, GM_AGENT_DOLL_NAME_TIP);
        GmAgentDollSetAgent(doll, agent);
        ShowChosen(agent, agent == m_agent);
    }
    FrameId MakeDoll(u32 code, u32 styles = 0) {
        constexpr u32 ALL = FRAME_STYLE_RELAYOUT_PARENT | GM_AGENT_DOLL_BACKGROUND | GM_AGENT_DOLL_BUTTON;
        const FrameId doll = FrameCreate(Id(), ALL | styles, code, GmAgentDollProc);
        GmAgentDollSetView(doll, DOLL_VIEW_BODY);
        GmAgentDollSetCamera(doll, DOLL_VIEW_FITTED, true);
        return doll;
    }
    void ShowChosen(u32 agent, bool isChosen) {
        if (!Doll(agent)) return;
        GmAgentDollSetBackground(Doll(agent), isChosen ? DRESS_COLOR_CHOSEN : DRESS_COLOR);
        GmAgentDollSetChosen(Doll(agent), isChosen);
    }

    // The player, his heroes, and empty places behind them.
    void Rebuild() {
        std::vector<u32> agents = {CharCliAgentGetControlled()};
        for (u32 i = 0; const PartyHero * const hero = PartyCliGetHero(0, i); ++i)
            if (hero->owner == MissionCliGetPlayerId()) agents.push_back(hero->agent);
        std::vector<FrameId> gone;
        for (const FrameId doll : FrameGetChildren(Id())) {
            const u32 code = FrameGetChildId(doll);
            if (code < FIRST_DOLL || std::ranges::find(agents, code - FIRST_DOLL) == agents.end())
                gone.push_back(doll);
        }
        for (const FrameId doll : gone) FrameDestroy(doll);
        for (const u32 agent : agents) AddDoll(agent);
        for (u32 place = static_cast<u32>(agents.size()); place < PLACES; ++place)
            GmAgentDollSetBackground(MakeDoll(place), DRESS_COLOR_EMPTY);
        FrameRecalcSize(Id());
        if (m_agent && !Doll(m_agent)) Choose(CharCliAgentGetControlled());
    }
    void OnHeroGone(const PartyHeroRemoved & gone) {
        if (gone.party || gone.owner != MissionCliGetPlayerId()) return;
        if (gone.agent == m_agent) Choose(CharCliAgentGetControlled());
        if (!IsDestroyed()) Rebuild();
    }

    void OnChosenElsewhere() { Choose(s_chosen); }
    void OnNotify(const FrameNotifyMsg & notify) override {
        if (notify.childCode < FIRST_DOLL) return;
        if (const auto * hover = notify.As<HoverChanged>())
            GmAgentDollSetHovered(notify.frame, hover->isOver);
        if (const auto * press = notify.As<MousePressed>(); press && press->mouse.button == FRAME_BUTTON_LEFT)
            Choose(notify.childCode - FIRST_DOLL);
    }

    // Higher than wide, side by side.
    usize Count() const { return FrameGetChildren(Id()).size(); }
    Coord2f DollSize(f32 width) const {
        constexpr f32 WIDEST = 45, HEIGHT = 1.5f;
        const f32 each =
            width > 0 ? std::min(width / static_cast<f32>(std::max(Count(), usize{1})), WIDEST) : WIDEST;
        return {each, HEIGHT * each};
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        const Coord2f doll = DollSize(msg.limit.x);
        msg.size = {doll.x * static_cast<f32>(Count()), doll.y};
    }
    void OnSize(const FrameMsgSize & msg) override {
        const Coord2f size = DollSize(msg.size.x);
        f32 x = 0;
        for (const FrameId doll : FrameGetChildren(Id())) {
            FrameSetRect(doll, {x, msg.size.y - size.y}, size);
            x += size.x;
        }
    }

    u32 m_agent = 0;
};

}  // namespace

void GmPosseProc(const FrameMsg & msg) { UiCtlInstanceProc<CPosse>(msg); }
void GmPosseSetAgent(FrameId posse, u32 agent) { CtlCall(posse, &CPosse::Choose, agent); }
u32 GmPosseGetAgent(FrameId posse) { return CtlCall(posse, &CPosse::Agent); }
