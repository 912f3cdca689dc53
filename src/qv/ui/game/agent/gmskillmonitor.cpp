#include "qv/agentview/avapi.h"
#include "qv/agentview/avchar.h"
#include "qv/char/chclicall.h"
#include "qv/char/chcliskill.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/agent/gmagentwindows.h"
#include "qv/ui/game/agent/gmskillprogress.h"
#include "qv/ui/game/chat/gmchat.h"
#include "qv/ui/game/panels/gmpanels.h"
#include <algorithm>
#include <cmath>

namespace {

constexpr FrameFade FADE_OUT = FRAME_FADE_FROM_SOURCE | FRAME_FADE_DESTROY;

// --- the player's own skill, when it takes long --------------------------------------------------------------

class CWarmup final : public UiCtlInstance {
    void OnCreate(FrameParam) override {
        FrameIgnoreMouse(Id());
        Listen<SkillActivating>(&CWarmup::OnActivating);
        Listen<SkillExecuted>(&CWarmup::OnExecuted);
        Listen<SkillInterrupted>(&CWarmup::OnInterrupted);
        Listen<SkillCanceled>(&CWarmup::OnCanceled);
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        constexpr f32 SHAPE = 0.08f, LEAST = 20;
        const f32 height = msg.limit.x * SHAPE;
        msg.size = {msg.limit.x, std::max(msg.limit.y > 0 ? std::min(height, msg.limit.y) : height, LEAST)};
    }

    void OnActivating(const SkillActivating & event) {
        constexpr f32 LONG = 1.5f, FADES = 1;
        if (event.agent != CharCliAgentGetControlled() || event.impactSeconds < LONG) return;
        const FrameId row = FrameCreate(Id(), FRAME_STYLE_FILL_PARENT | GM_SKILL_PROGRESS_NO_ICON, ++m_last,
                                        GmSkillProgressProc, &event.skill);
        GmSkillProgressRun(row, event.impactSeconds);
        FrameSetDepth(row, static_cast<i32>(m_last));
        FrameFadeOpacity(row, 0, 1, FADES, FRAME_FADE_FROM_SOURCE);
    }
    void OnExecuted(const SkillExecuted & event) { End(event.agent, GmSkillProgressExecuted, 1); }
    void OnInterrupted(const SkillInterrupted & event) { End(event.agent, GmSkillProgressInterrupted, 2); }
    void OnCanceled(const SkillCanceled & event) { End(event.agent, GmSkillProgressInterrupted, 1); }
    void End(u32 agent, void (*how)(FrameId), f32 seconds) {
        const FrameId row = Child(m_last);
        if (!row || agent != CharCliAgentGetControlled()) return;
        ++m_last;
        how(row);
        FrameFadeOpacity(row, 1, 0, seconds, FADE_OUT);
    }
    void OnNotify(const FrameNotifyMsg & notify) override {  // maybe nobody says how it ended
        if (notify.Is<ProgressDone>()) FrameFadeOpacity(notify.frame, 1, 0, 1, FRAME_FADE_DESTROY);
    }

    u32 m_last = 0;  // its child code
};

// --- the skills of one agent -----------------------------------------------------------------------------------

class CMonitorAgent final : public UiCtlInstance {
    static constexpr u32 AT_ONCE = 0x80000000;  // a bit of child codes

    void OnCreate(FrameParam agent) override {
        if (!VERIFY(agent.Is<u32>())) return;
        m_agent = *agent.As<u32>();
        FrameIgnoreMouse(Id());
        Listen<SkillActivating>(&CMonitorAgent::OnActivating);
        Listen<SkillUsed>(&CMonitorAgent::OnUsed);
        Listen<SkillExecuted>(&CMonitorAgent::OnExecuted);
        Listen<SkillInterrupted>(&CMonitorAgent::OnInterrupted);
        Listen<SkillCanceled>(&CMonitorAgent::OnCanceled);
    }
    void OnActivating(const SkillActivating & event) { Begin(event.agent, event.skill, event.impactSeconds); }
    void OnUsed(const SkillUsed & event) { Begin(event.agent, event.skill, 0); }
    void Begin(u32 agent, u32 skill, f32 seconds) {
        if (agent != m_agent || !skill) return;
        Add(skill, seconds);
        NotifyHelpGuide(agent, skill);
    }
    void NotifyHelpGuide(u32 agent, u32 skill) {
        if (agent == m_agent && agent == AvSelectGetTarget()) HelpGuideNoteSkill(skill);
    }
    void OnCanceled(const SkillCanceled & event) { End(event.agent, GmSkillProgressInterrupted); }
    void OnExecuted(const SkillExecuted & event) {
        End(event.agent, GmSkillProgressExecuted);
        NotifyHelpGuide(event.agent, event.skill);
    }
    void OnInterrupted(const SkillInterrupted & event) {
        End(event.agent, GmSkillProgressInterrupted);
        NotifyHelpGuide(event.agent, event.skill);
    }
    void End(u32 agent, void (*how)(FrameId)) {
        if (agent != m_agent || !m_running) return;
        if (const FrameId row = Child(std::exchange(m_running, 0))) how(row);
    }

    void DropOldest() {  // nobody reads more than so many
        constexpr u32 MOST = 64;
        for (const u32 how : {0u, AT_ONCE}) {
            const u32 code = (m_last - MOST) | how;
            const FrameId row = Child(code);
            if (!row) continue;
            FrameKillTimer(Id(), code);
            FrameDestroy(row);
        }
    }
    void Add(u32 skill, f32 told) {
        constexpr f32 STAYS = 5, FADES = 0.1f, LONGEST = 1000;
        const f32 seconds = std::isfinite(told) ? std::clamp(told, 0.0f, LONGEST) : LONGEST;
        DropOldest();
        const u32 code = ++m_last | (seconds > 0 ? 0 : AT_ONCE);
        const FrameId row = FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT, code, GmSkillProgressProc, &skill);
        FrameSetUserData(row, skill);
        if (seconds > 0) {
            m_running = code;
            GmSkillProgressRun(row, seconds);
        } else {
            GmSkillProgressAtOnce(row);
        }
        FrameSetDepth(row, static_cast<i32>(m_last));
        FrameFadeOpacity(row, 0, 1, FADES, FRAME_FADE_FROM_SOURCE);
        FrameSetTimer(Id(), code, seconds + STAYS);
    }
    void OnTimer(const FrameMsgTimer & timer) override {
        if (const FrameId row = Child(timer.code)) FrameFadeOpacity(row, 1, 0, 1, FADE_OUT);
    }
    void OnSize(const FrameMsgSize & msg) override {  // what needed no time lies beside what did
        const f32 step = std::min(msg.size.x, msg.size.y) / 2;
        for (const FrameId row : FrameGetChildren(Id())) {
            const bool isBeside = FrameGetChildId(row) & AT_ONCE;
            FrameSetRect(row, isBeside ? Coord2f{step, -step} : Coord2f{0, 0}, msg.size);
        }
    }
    void OnNotify(const FrameNotifyMsg & notify) override {
        if (const auto * pressed = notify.As<MousePressed>(); pressed && GmChatIsCallClick(pressed->mouse))
            CharCliCallSkill(m_agent, static_cast<u32>(FrameGetUserData(notify.frame)));
    }

    u32 m_agent = 0;
    u32 m_last = 0;  // these two: child codes
    u32 m_running = 0;
};

class CMonitor final : public UiCtlInstance {
    void OnCreate(FrameParam) override {
        FrameIgnoreMouse(Id());
        m_target = AvSelectGetManualTarget();
        Listen<SkillActivating>(&CMonitor::OnActivating);
        Listen<SkillUsed>(&CMonitor::OnUsed);
        Listen<TargetChanged>(&CMonitor::OnTarget);
        Listen<AgentViewDestroyed>(&CMonitor::OnWent);
    }
    void OnActivating(const SkillActivating & event) { Follow(event); }
    void OnUsed(const SkillUsed & event) { Follow(event); }
    template <class M>
    void Follow(const M & event) {  // one that is there hears of it by itself
        if (!event.skill || !AvValidate(event.agent) || Child(event.agent)) return;
        const FrameId frame = FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, event.agent,
                                          UiCtlInstanceProc<CMonitorAgent>, &event.agent);
        FrameSend(frame, event);
        if (event.agent == m_target)
            FrameSetDepth(frame, ++m_depth);
        else
            FrameSetOpacity(frame, 0);
    }
    void OnTarget(const TargetChanged & event) {
        constexpr f32 FADES = 0.1f;
        const u32 before = std::exchange(m_target, event.manual);
        if (before == m_target) return;
        if (const FrameId frame = Child(before); before && frame) FrameFadeOpacity(frame, 1, 0, FADES);
        if (const FrameId frame = Child(m_target); m_target && frame) {
            FrameFadeOpacity(frame, 0, 1, FADES);
            FrameSetDepth(frame, ++m_depth);
        }
    }
    void OnWent(const AgentViewDestroyed & event) { DestroyChild(event.agent); }

    u32 m_target = 0;
    i32 m_depth = 0;
};

}  // namespace

void GmSkillWarmupProc(const FrameMsg & msg) { UiCtlInstanceProc<CWarmup>(msg); }
void GmSkillMonitorProc(const FrameMsg & msg) { UiCtlInstanceProc<CMonitor>(msg); }
