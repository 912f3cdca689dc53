#include "qv/agentview/avapi.h"
#include "base/os/system/ansi.h"
#include "base/rtl/log.h"
#include "engine/agent/agent.h"
#include "engine/agent/agrecord.h"
#include "engine/frame/frame.h"
#include "engine/gr/math/grvec.h"
#include "engine/gr/model/grmodel.h"
#include "engine/text/text.h"
#include "qv/agentview/char/avcharview.h"
#include "qv/agentview/fx/avfootprint.h"
#include "qv/agentview/fx/avmusic.h"
#include "qv/agentview/fx/avproj.h"
#include "qv/agentview/fx/avstreak.h"
#include "qv/char/chclimap.h"
#include "qv/mission/mscli.h"
#include <algorithm>
#include <cmath>

static struct {
    Coord3f eye = {};
    Coord3f forward = {0, 1, 0};
    Coord2f direction2d = {0, 1};  // the horizontal part of forward, of length 1
    AvMapKind mapKind = AV_MAP_NONE;
    f64 fractionMs = 0;      // carried over: steps are whole milliseconds
    f32 pendingSeconds = 0;  // carried over: too short for a step
    u32 savedShadowDetail = 0;
    bool isPlayerResolutionFull = false;
} s_state;

// --- Start, frames and shutdown -----------------------------------------------------------------------

void AvInit() {
    static bool s_hasSequenceTable = false;  // kept across maps
    if (!std::exchange(s_hasSequenceTable, true)) AvSeqInit();
    ManagerInit();
    AgentSetWorldBounds(MapGetRect());
    s_state.mapKind = static_cast<AvMapKind>(MissionCliGetMap());
    s_state.fractionMs = 0;
    s_state.pendingSeconds = 0;
    AvFootprintInit();
    AvShadowInit();
    AvCharStartup();
    AvSelectInit();
    AvSoundInit();
    AvMusicInit();
    AvTriggerResetClock();
}

void AvShutdown() {
    AvItemShutdown();
    AgentRemoveAll();
    ManagerShutdown();  // views can outlive their agents, and use all modules below
    AvSelectShutdown();
    AvCharShutdown();
    AvFlagShutdown();
    AvGhostShutdown();
    AvStreakShutdown();
    AvProjShutdown();
    AvMusicShutdown();
    AvTriggerShutdown();
    AvShadowShutdown();
    AvFootprintShutdown();
    s_state.mapKind = AV_MAP_NONE;
}

void AvSimulate(f32 seconds) {
    constexpr f64 MAX_STEP_MS = 10000;  // after the computer has slept
    constexpr f64 MIN_STEP_MS = 2;      // shorter steps move nobody: walking agents would seem to stand
    if (!(seconds > 0)) return;
    seconds += std::exchange(s_state.pendingSeconds, 0.0f);
    const f64 ms = std::min(f64{seconds} * 1000 + s_state.fractionMs, MAX_STEP_MS);
    if (ms < MIN_STEP_MS) {
        s_state.pendingSeconds = seconds;
        return;
    }
    s_state.fractionMs = ms - std::floor(ms);
    AgentUpdate(static_cast<u32>(ms));
    AvCharCreateLoadedGhosts();
    AvMusicUpdate(seconds);
    AvTriggerUpdate(seconds);
    ManagerUpdate(seconds);
    AvSelectUpdate(seconds);
    AvShadowUpdate();
}

void AvAnimate(f32 seconds, TArray<HGrModel> * renderables, u32 * viewStart, u32 * viewCount) {
    const CAvView * const focus = ManagerFindAgent(AvGetFocusAgent());
    const u32 firstRenderable = renderables->Count();
    CpsUpdate(seconds);
    AvShadowUpdateProximity(focus ? focus->Position() : ManagerGetFocusPoint());
    AvFootprintGather(s_state.eye, renderables);
    AvGhostAnimateAll(seconds, renderables);
    *viewStart = renderables->Count();
    ManagerAnimate(seconds, renderables);
    *viewCount = renderables->Count() - *viewStart;
    AvProjAnimateAll(seconds, renderables);
    AvStreakAnimateAll(seconds, renderables);
    GrModelsCaptureTransform(renderables->Count() - firstRenderable, renderables->Data() + firstRenderable);
}

void AvSetCamera(const Coord3f & eye, const Coord3f & target) {
    const Coord2f groundOffset = {target.x - eye.x, target.y - eye.y};
    const f32 length = std::hypot(groundOffset.x, groundOffset.y);
    s_state.eye = eye;
    if (length == 0) return;
    s_state.forward = MathNormalizeCopy(target - eye);
    s_state.direction2d = {groundOffset.x / length, groundOffset.y / length};
}
const Coord3f & AvGetCameraEye() { return s_state.eye; }
const Coord3f & AvGetCameraForward() { return s_state.forward; }
const Coord2f & AvGetCameraDir2d() { return s_state.direction2d; }
f32 AvCameraDistance(const Coord3f & point) {
    const Coord3f offset = point - s_state.eye;
    return std::sqrt(MathDot3(offset, offset));
}

void AvCinematicBegin() {
    ManagerSetForceOpaque(true);
    AvHide();
    s_state.savedShadowDetail = AvShadowGetDetail();
    AvShadowSetDetail(1);  // round shadows only
}
void AvCinematicEnd() {
    ManagerSetForceOpaque(false);
    AvShow();
    constexpr f32 OPAQUE = 1;
    constexpr u32 FADE_MS = 0;
    TArray<u32> agents;
    ManagerEnumChars(&agents);
    for (const u32 agent : agents) {
        AvCharEndSpecial(agent);
        AvCharFadeTo(agent, OPAQUE, FADE_MS);  // a skipped cinematic may leave characters invisible
        AvCharRefreshCostume(agent);
    }
    AvShadowSetDetail(s_state.savedShadowDetail);
}

// Cinematics lower the detail of shadows. A setting changed meanwhile takes effect afterwards.
u32 AvGetShadowPref() { return ManagerIsForceOpaque() ? s_state.savedShadowDetail : AvShadowGetDetail(); }
void AvSetShadowPref(u32 detail) {
    if (ManagerIsForceOpaque())
        s_state.savedShadowDetail = detail;
    else
        AvShadowSetDetail(detail);
}
bool AvGetPlayerResolutionPref() { return s_state.isPlayerResolutionFull; }
void AvSetPlayerResolutionPref(bool isFull) { s_state.isPlayerResolutionFull = isFull; }

// --- Creating views -----------------------------------------------------------------------------------

void AvCreateCharPlayer(u32 agent, u32 charClass, PlayerId player) {
    if (!VERIFY(agent) || s_state.mapKind == AV_MAP_NONE) return;
    ManagerAddView(new CAvChar(agent, charClass, CharCliAgentGetAllegiance(agent), player));
    AvSelectOnViewCreated(agent);
    FrameBroadcast(AgentViewCreated{agent});
}
void AvCreateChar(u32 agent, u32 charClass) { AvCreateCharPlayer(agent, charClass, {}); }
void AvDestroyChar(u32 agent) {
    if (CAvChar * view = ManagerFind<CAvChar>(agent)) ManagerDestroyView(view);
    AvItemRefreshLabels();  // items reserved for this character are free now
    FrameBroadcast(AgentViewDestroyed{agent});
}

// --- Queries ------------------------------------------------------------------------------------------

bool AvValidate(u32 agent) { return ManagerFindAgent(agent) && AgentValidate(agent); }
AvType AvGetType(u32 agent) {
    const CAvView * const view = ManagerFindAgent(agent);
    return view ? view->Type() : AV_TYPE_NONE;
}
Coord3f AvGetPosition(u32 agent) {
    const CAvView * const view = ManagerFindAgent(agent);
    return view ? view->Position() : Coord3f{};
}
Coord2f AvGetFacing(u32 agent) {
    const CAvView * const view = ManagerFindAgent(agent);
    return view ? view->Facing() : Coord2f{1, 0};
}
Coord3f AvGetVelocity(u32 agent) {
    CAvView * const view = ManagerFindAgent(agent);
    return view ? view->GetVelocity() : Coord3f{};
}
f32 AvGetHeight(u32 agent) {
    const CAvView * const view = ManagerFindAgent(agent);
    return view ? view->Height() : 0;
}
bool AvFilter(u32 agent, AvMask mask) {
    f32 unusedPenalty;
    CAvView * const view = ManagerFindAgent(agent);
    return view && view->Filter(mask, &unusedPenalty);
}
void AvUpdateName(u32 agent) {
    if (CAvView * view = ManagerFindAgent(agent)) view->RefreshNamePlate();
    FrameBroadcast(AgentNameChanged{agent});
}
void AvSetBaseAlpha(u32 agent, u32 alpha) {
    if (CAvView * view = ManagerFindAgent(agent)) view->SetBaseAlpha(alpha);
}

// --- Focus --------------------------------------------------------------------------------------------

void AvSetFocus(u32 agent) {
    const bool isObservingOther = agent != CharCliPlayerGetAgent(MissionCliGetPlayerId());
    ManagerSetFocus({.agent = agent, .isObservingOther = isObservingOther});
    FrameBroadcast(FocusChanged{agent});
}
void AvSetFocusMarker(u32 marker) {
    MapMarker mapMarker;
    if (!CharCliMarkerGet(marker, &mapMarker)) return;
    ManagerSetFocus({.marker = marker, .isObservingOther = true});
    ManagerSetFocusPoint(AvMapPoint({mapMarker.point.x, mapMarker.point.y, mapMarker.point.plane}));
    FrameBroadcast(MarkerFocused{marker, mapMarker.point, mapMarker.color});
}

// --- Map ----------------------------------------------------------------------------------------------

AvMapKind AvGetMapKind() { return s_state.mapKind; }
u32 AvGetMapFlags() { return s_state.mapKind == AV_MAP_NONE ? 0 : MissionCliGetMapFlags(); }
u32 AvGetMapType() { return s_state.mapKind == AV_MAP_NONE ? 0 : MissionCliGetMapType(); }
Coord3f AvMapPoint(const MapPos & point) { return {point.x, point.y, MapGetAltitude(point, 1)}; }

void AvWriteLog(const char16_t *) { LogMsg(LOG_ERROR, "AgentView log saved to disk"); }
void AvLogCoded(u32 severity, const CodedChar * name, const char * text) {
    constexpr TextId TEXT_LOG_LINE{1864};
    char16_t wideText[LOG_CHARS];
    StrAnsiToWide(wideText, text, ArrayLength(wideText));
    TextDecode(
        TextEncode(TEXT_LOG_LINE, {{TEXT_CODED1, name}, {TEXT_STR2, wideText}}),
        [](void * param, const char16_t * line) {
            LogMsgW(static_cast<u32>(reinterpret_cast<usize>(param)), u"%s", line);
        },
        reinterpret_cast<void *>(usize{severity}));
}
