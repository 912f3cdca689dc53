#include "qv/ui/game/hero/gmposse.h"
#include "qv/char/chcli.h"
#include "qv/mission/mscli.h"
#include "qv/party/pycli.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/hero/gmagentdoll.h"
#include "qv/ui/game/hero/gmoutfit.h"
#include "qv/ui/uievents.h"
#include <algorithm>

namespace {

// All rows share one selection, which is reset when the last row is destroyed.
u32 s_sharedSelectedAgent, s_posseCount;

class CPosseRow final : public UiCtlInstance {
public:
    u32 GetAgent() const { return m_selectedAgent; }
    void SelectAgent(u32 agent) {
        if (agent == m_selectedAgent) return;
        SetDollSelected(m_selectedAgent, false);
        m_selectedAgent = agent;
        SetDollSelected(m_selectedAgent, true);
        Notify(AgentChosen{agent});
        if (IsDestroyed() || s_sharedSelectedAgent == agent) return;
        s_sharedSelectedAgent = agent;
        FrameBroadcast(AgentSelectionChanged{});
    }

private:
    // Child codes: slot for empty dolls, CHILD_FIRST_AGENT + agent for all others.
    static constexpr u32 MAX_DOLLS = 8, CHILD_FIRST_AGENT = 0x1000000;

    void OnCreate(FrameParam) override {
        if (!s_posseCount++) s_sharedSelectedAgent = CharCliAgentGetControlled();
        m_selectedAgent = s_sharedSelectedAgent;
        Listen<OwnPartyChanged>(&CPosseRow::UpdateDolls);
        Listen<PartyHeroAdded>(&CPosseRow::UpdateDolls);
        Listen<PartyHeroRemoved>(&CPosseRow::OnHeroRemoved);
        Listen<AgentSelectionChanged>(&CPosseRow::OnSelectionChanged);
        UpdateDolls();
    }
    void OnDestroy() override {
        if (VERIFY(s_posseCount) && !--s_posseCount) s_sharedSelectedAgent = 0;
    }

    FrameId FindDoll(u32 agent) const { return agent ? Child(CHILD_FIRST_AGENT + agent) : FRAME_NONE; }
    void AddDoll(u32 agent) {
        if (!agent || FindDoll(agent)) return;
        const FrameId doll = CreateDoll(CHILD_FIRST_AGENT + agent, GM_AGENT_DOLL_NAME_TIP);
        GmAgentDollSetAgent(doll, agent);
        SetDollSelected(agent, agent == m_selectedAgent);
    }
    FrameId CreateDoll(u32 code, u32 styles = 0) {
        constexpr u32 COMMON_STYLES =
            FRAME_STYLE_RELAYOUT_PARENT | GM_AGENT_DOLL_BACKGROUND | GM_AGENT_DOLL_BUTTON;
        const FrameId doll = FrameCreate(Id(), COMMON_STYLES | styles, code, GmAgentDollProc);
        GmAgentDollSetZoomView(doll, DOLL_VIEW_BODY);
        GmAgentDollSetPortraitView(doll, DOLL_VIEW_FITTED);
        return doll;
    }
    void SetDollSelected(u32 agent, bool isSelected) {
        if (!FindDoll(agent)) return;
        GmAgentDollSetBackgroundColor(FindDoll(agent), isSelected ? PORTRAIT_COLOR_SELECTED : PORTRAIT_COLOR);
        GmAgentDollSetSelected(FindDoll(agent), isSelected);
    }

    // The player's character, their heroes, then empty dolls.
    void UpdateDolls() {
        std::vector<u32> agents = {CharCliAgentGetControlled()};
        for (u32 i = 0; const PartyHero * const hero = PartyCliGetHero(OWN_PARTY, i); ++i)
            if (hero->owner == MissionCliGetPlayerId()) agents.push_back(hero->agent);
        std::vector<FrameId> removedDolls;
        for (const FrameId doll : FrameGetChildren(Id())) {
            const u32 code = FrameGetChildId(doll);
            if (code < CHILD_FIRST_AGENT ||
                std::ranges::find(agents, code - CHILD_FIRST_AGENT) == agents.end())
                removedDolls.push_back(doll);
        }
        for (const FrameId doll : removedDolls) FrameDestroy(doll);
        for (const u32 agent : agents) AddDoll(agent);
        constexpr u32 BLACK = 0xFF000000;
        // empty dolls in the remaining slots
        for (u32 slot = static_cast<u32>(agents.size()); slot < MAX_DOLLS; ++slot)
            GmAgentDollSetBackgroundColor(CreateDoll(slot), BLACK);
        FrameRecalcSize(Id());
        if (m_selectedAgent && !FindDoll(m_selectedAgent)) SelectAgent(CharCliAgentGetControlled());
    }
    void OnHeroRemoved(const PartyHeroRemoved & removed) {
        if (removed.party != OWN_PARTY || removed.owner != MissionCliGetPlayerId()) return;
        if (removed.agent == m_selectedAgent) SelectAgent(CharCliAgentGetControlled());
        if (!IsDestroyed()) UpdateDolls();
    }

    void OnSelectionChanged() { SelectAgent(s_sharedSelectedAgent); }
    void OnNotify(const FrameNotifyMsg & notify) override {
        if (notify.childCode < CHILD_FIRST_AGENT) return;
        if (const auto * hover = notify.As<HoverChanged>())
            GmAgentDollSetHovered(notify.frame, hover->isHovered);
        if (const auto * press = notify.As<MousePressed>(); press && press->mouse.button == FRAME_BUTTON_LEFT)
            SelectAgent(notify.childCode - CHILD_FIRST_AGENT);
    }

    usize CountDolls() const { return FrameGetChildren(Id()).size(); }
    Coord2f GetDollSize(f32 width) const {
        constexpr f32 MAX_WIDTH = 45, ASPECT_RATIO = 1.5f;
        const f32 dollWidth =
            width > 0 ? std::min(width / static_cast<f32>(std::max(CountDolls(), usize{1})), MAX_WIDTH)
                      : MAX_WIDTH;
        return {dollWidth, ASPECT_RATIO * dollWidth};
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        const Coord2f dollSize = GetDollSize(msg.limit.x);
        msg.size = {dollSize.x * static_cast<f32>(CountDolls()), dollSize.y};
    }
    void OnSize(const FrameMsgSize & msg) override {
        const Coord2f size = GetDollSize(msg.size.x);
        f32 x = 0;
        for (const FrameId doll : FrameGetChildren(Id())) {
            FrameSetRect(doll, {x, msg.size.y - size.y}, size);
            x += size.x;
        }
    }

    u32 m_selectedAgent = 0;
};

}  // namespace

void GmPosseProc(const FrameMsg & msg) { UiCtlInstanceProc<CPosseRow>(msg); }
void GmPosseSetAgent(FrameId posse, u32 agent) { CtlCall(posse, &CPosseRow::SelectAgent, agent); }
u32 GmPosseGetAgent(FrameId posse) { return CtlCall(posse, &CPosseRow::GetAgent); }
