/*
 * Connects the agent windows to the game interface: six slots get their window procedures, and two
 * hooks get the functions that choose an agent's action and act on it.
 */
#include "qv/ui/game/agent/gmagentaction.h"
#include "qv/ui/game/agent/gmagentstatus.h"
#include "qv/ui/game/agent/gmagentwindows.h"
#include "qv/ui/game/agent/gmeffects.h"

void AgentBindWindows() {
    GmBind(GM_SLOT_STATUS_BAR, GmAgentStatusProc);
    GmBind(GM_SLOT_EFFECTS, GmEffectsProc);
    GmBind(GM_SLOT_TARGET, GmTargetProc);
    GmBind(GM_SLOT_DAMAGE_MONITOR, GmDamageMonitorProc);
    GmBind(GM_SLOT_SKILL_MONITOR, GmSkillMonitorProc);
    GmBind(GM_SLOT_SKILL_WARMUP, GmSkillWarmupProc);
    GmHooksGet().getAction = GmAgentGetAction;
    GmHooksGet().act = GmAgentAct;
}
