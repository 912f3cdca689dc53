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

// --- progress of the player's own skill, if it takes long

class CActivationBar final : public UiCtlInstance {
    void OnCreate(FrameParam) override {
        FrameIgnoreMouse(Id());
        Listen<SkillActivating>(&CActivationBar::OnActivating);
        Listen<SkillExecuted>(&CActivationBar::OnExecuted);
        Listen<SkillInterrupted>(&CActivationBar::OnInterrupted);
        Listen<SkillCanceled>(&CActivationBar::OnCanceled);
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        constexpr f32 HEIGHT_PER_WIDTH = 0.08f, MIN_HEIGHT = 20;
        const f32 height = msg.limit.x * HEIGHT_PER_WIDTH;
        msg.size = {msg.limit.x,
                    std::max(msg.limit.y > 0 ? std::min(height, msg.limit.y) : height, MIN_HEIGHT)};
    }

    void OnActivating(const SkillActivating & event) {
        constexpr f32 MIN_ACTIVATION_SECONDS = 1.5f, FADE_SECONDS = 1;
        if (event.agent != CharCliAgentGetControlled() || event.impactSeconds < MIN_ACTIVATION_SECONDS)
            return;
        const FrameId row = FrameCreate(Id(), FRAME_STYLE_FILL_PARENT | GM_SKILL_PROGRESS_NO_ICON,
                                        ++m_newestRowCode, GmSkillProgressProc, &event.skill);
        GmSkillProgressStart(row, event.impactSeconds);
        FrameSetDepth(row, static_cast<i32>(m_newestRowCode));
        FrameFadeOpacity(row, 0, 1, FADE_SECONDS, FRAME_FADE_FROM_SOURCE);
    }
    void OnExecuted(const SkillExecuted & event) { FinishSkill(event.agent, GmSkillProgressShowExecuted, 1); }
    void OnInterrupted(const SkillInterrupted & event) {
        FinishSkill(event.agent, GmSkillProgressShowInterrupted, 2);
    }
    void OnCanceled(const SkillCanceled & event) {
        FinishSkill(event.agent, GmSkillProgressShowInterrupted, 1);
    }
    void FinishSkill(u32 agent, void (*showResult)(FrameId), f32 fadeSeconds) {
        const FrameId row = Child(m_newestRowCode);
        if (!row || agent != CharCliAgentGetControlled()) return;
        ++m_newestRowCode;  // later events must not find this row
        showResult(row);
        FrameFadeOpacity(row, 1, 0, fadeSeconds, FADE_OUT);
    }
    // The server may not report how the skill ended.
    void OnNotify(const FrameNotifyMsg & notify) override {
        if (notify.Is<ProgressDone>()) FrameFadeOpacity(notify.frame, 1, 0, 1, FRAME_FADE_DESTROY);
    }

    u32 m_newestRowCode = 0;  // child code of the current skill
};

// --- the skills of one agent

class CAgentSkills final : public UiCtlInstance {
    static constexpr u32 INSTANT_FLAG =
        0x80000000;  // flag in the child codes of skills without activation time

    void OnCreate(FrameParam agent) override {
        if (!VERIFY(agent.Is<u32>())) return;
        m_agent = *agent.As<u32>();
        FrameIgnoreMouse(Id());
        Listen<SkillActivating>(&CAgentSkills::OnActivating);
        Listen<SkillUsed>(&CAgentSkills::OnUsed);
        Listen<SkillExecuted>(&CAgentSkills::OnExecuted);
        Listen<SkillInterrupted>(&CAgentSkills::OnInterrupted);
        Listen<SkillCanceled>(&CAgentSkills::OnCanceled);
    }
    void OnActivating(const SkillActivating & event) {
        ShowSkill(event.agent, event.skill, event.impactSeconds);
    }
    void OnUsed(const SkillUsed & event) { ShowSkill(event.agent, event.skill, 0); }
    void ShowSkill(u32 agent, u32 skill, f32 seconds) {
        if (agent != m_agent || !skill) return;
        AddRow(skill, seconds);
        NotifyHelpGuide(agent, skill);
    }
    void NotifyHelpGuide(u32 agent, u32 skill) {
        if (agent == m_agent && agent == AvSelectGetTarget()) HelpGuideNoteSkill(skill);
    }
    void OnCanceled(const SkillCanceled & event) { FinishSkill(event.agent, GmSkillProgressShowInterrupted); }
    void OnExecuted(const SkillExecuted & event) {
        FinishSkill(event.agent, GmSkillProgressShowExecuted);
        NotifyHelpGuide(event.agent, event.skill);
    }
    void OnInterrupted(const SkillInterrupted & event) {
        FinishSkill(event.agent, GmSkillProgressShowInterrupted);
        NotifyHelpGuide(event.agent, event.skill);
    }
    void FinishSkill(u32 agent, void (*showResult)(FrameId)) {
        if (agent != m_agent || !m_runningRowCode) return;
        if (const FrameId row = Child(std::exchange(m_runningRowCode, 0))) showResult(row);
    }

    void RemoveOldestRow() {
        constexpr u32 MAX_ROWS = 64;
        for (const u32 flag : {0u, INSTANT_FLAG}) {
            const u32 code = (m_newestRowCode - MAX_ROWS) | flag;
            const FrameId row = Child(code);
            if (!row) continue;
            FrameKillTimer(Id(), code);
            FrameDestroy(row);
        }
    }
    void AddRow(u32 skill, f32 activationSeconds) {
        constexpr f32 HOLD_SECONDS = 5, FADE_SECONDS = 0.1f, MAX_SECONDS = 1000;
        const f32 seconds =
            std::isfinite(activationSeconds) ? std::clamp(activationSeconds, 0.0f, MAX_SECONDS) : MAX_SECONDS;
        RemoveOldestRow();
        const u32 code = ++m_newestRowCode | (seconds > 0 ? 0 : INSTANT_FLAG);
        const FrameId row = FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT, code, GmSkillProgressProc, &skill);
        FrameSetUserData(row, skill);
        if (seconds > 0) {
            m_runningRowCode = code;
            GmSkillProgressStart(row, seconds);
        } else {
            GmSkillProgressShowInstant(row);
        }
        FrameSetDepth(row, static_cast<i32>(m_newestRowCode));
        FrameFadeOpacity(row, 0, 1, FADE_SECONDS, FRAME_FADE_FROM_SOURCE);
        FrameSetTimer(Id(), code, seconds + HOLD_SECONDS);
    }
    void OnTimer(const FrameMsgTimer & timer) override {
        if (const FrameId row = Child(timer.code)) FrameFadeOpacity(row, 1, 0, 1, FADE_OUT);
    }
    // Instant skills are offset from the others.
    void OnSize(const FrameMsgSize & msg) override {
        const f32 instantOffset = std::min(msg.size.x, msg.size.y) / 2;
        for (const FrameId row : FrameGetChildren(Id())) {
            const bool isInstant = FrameGetChildId(row) & INSTANT_FLAG;
            FrameSetRect(row, isInstant ? Coord2f{instantOffset, -instantOffset} : Coord2f{0, 0}, msg.size);
        }
    }
    void OnNotify(const FrameNotifyMsg & notify) override {
        if (const auto * pressed = notify.As<MousePressed>(); pressed && GmChatIsCallClick(pressed->mouse))
            CharCliCallSkill(m_agent, static_cast<u32>(FrameGetUserData(notify.frame)));
    }

    u32 m_agent = 0;
    u32 m_newestRowCode = 0;   // child code of the newest skill
    u32 m_runningRowCode = 0;  // child code of the skill in progress; 0: none
};

class CSkillMonitor final : public UiCtlInstance {
    void OnCreate(FrameParam) override {
        FrameIgnoreMouse(Id());
        m_target = AvSelectGetManualTarget();
        Listen<SkillActivating>(&CSkillMonitor::OnActivating);
        Listen<SkillUsed>(&CSkillMonitor::OnUsed);
        Listen<TargetChanged>(&CSkillMonitor::OnTargetChanged);
        Listen<AgentViewDestroyed>(&CSkillMonitor::OnViewDestroyed);
    }
    void OnActivating(const SkillActivating & event) { CreateAgentFrame(event); }
    void OnUsed(const SkillUsed & event) { CreateAgentFrame(event); }
    // Creates the agent's frame for its first skill. An existing frame receives the events itself.
    template <class SkillEvent>
    void CreateAgentFrame(const SkillEvent & event) {
        if (!event.skill || !AvValidate(event.agent) || Child(event.agent)) return;
        const FrameId frame = FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, event.agent,
                                          UiCtlInstanceProc<CAgentSkills>, &event.agent);
        FrameSend(frame, event);
        if (event.agent == m_target)
            FrameSetDepth(frame, ++m_topDepth);
        else
            FrameSetOpacity(frame, 0);
    }
    void OnTargetChanged(const TargetChanged & event) {
        constexpr f32 FADE_SECONDS = 0.1f;
        const u32 previousTarget = std::exchange(m_target, event.manualTarget);
        if (previousTarget == m_target) return;
        if (const FrameId frame = Child(previousTarget); previousTarget && frame)
            FrameFadeOpacity(frame, 1, 0, FADE_SECONDS);
        if (const FrameId frame = Child(m_target); m_target && frame) {
            FrameFadeOpacity(frame, 0, 1, FADE_SECONDS);
            FrameSetDepth(frame, ++m_topDepth);
        }
    }
    void OnViewDestroyed(const AgentViewDestroyed & event) { DestroyChild(event.agent); }

    u32 m_target = 0;
    i32 m_topDepth = 0;
};

}  // namespace

void GmSkillWarmupProc(const FrameMsg & msg) { UiCtlInstanceProc<CActivationBar>(msg); }
void GmSkillMonitorProc(const FrameMsg & msg) { UiCtlInstanceProc<CSkillMonitor>(msg); }
