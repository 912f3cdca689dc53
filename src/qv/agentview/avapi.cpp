#include "qv/agentview/avapi.h"
#include "base/os/system/ansi.h"
#include "base/rtl/log.h"
#include "engine/agent/agent.h"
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
    Coord2f direction = {0, 1};  // ahead, on the ground
    AvMapKind mapKind = AV_MAP_NONE;
    f64 restMs = 0;   // of the last step: frames do not last whole milliseconds
    f32 waiting = 0;  // seconds that were too short for a step
    u32 savedShadows = 0;
} s_av;

// --- Life ---------------------------------------------------------------------------------------------

void AvInit() {
    static bool s_isReady = false;  // the models' own table stays for good
    if (!std::exchange(s_isReady, true)) AvSeqInit();
    ManagerInit();
    AgentSetWorldBounds(MapGetRect());
    s_av.mapKind = static_cast<AvMapKind>(MissionCliGetMap());
    s_av.restMs = 0;
    s_av.waiting = 0;
    AvFootprintInit();
    AvShadowInit();
    AvCharStartup();
    AvSelectInit();
    AvSoundInit();
    AvMusicInit();
    AvTriggerResetClock();
}

void AvShutdown() {
    AvThingShutdown();
    AgentRemoveAll();
    ManagerShutdown();  // some views stay behind their agents; they use all that follows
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
    s_av.mapKind = AV_MAP_NONE;
}

void AvSimulate(f32 seconds) {
    constexpr f64 LONGEST_MS = 10000;  // a machine that slept
    constexpr f64 LEAST_MS = 2;        // whoever has not moved at all is taken for one who stands
    if (!(seconds > 0)) return;
    seconds += std::exchange(s_av.waiting, 0.0f);
    const f64 ms = std::min(f64{seconds} * 1000 + s_av.restMs, LONGEST_MS);
    if (ms < LEAST_MS) {
        s_av.waiting = seconds;
        return;
    }
    s_av.restMs = ms - std::floor(ms);
    AgentUpdate(static_cast<u32>(ms));
    AvCharPollGhosts();
    AvMusicUpdate(seconds);
    AvTriggerUpdate(seconds);
    ManagerUpdate(seconds);
    AvSelectUpdate(seconds);
    AvShadowUpdate();
}

void AvAnimate(f32 seconds, TArray<HGrModel> * renderables, u32 * viewStart, u32 * viewCount) {
    const CAvView * const focus = ManagerFindAgent(AvGetFocusAgent());
    const u32 start = renderables->Count();
    CpsUpdate(seconds);
    AvShadowUpdateProximity(focus ? focus->Position() : ManagerGetFocusPoint());
    AvFootprintGather(s_av.eye, renderables);
    AvGhostAnimateAll(seconds, renderables);
    *viewStart = renderables->Count();
    ManagerAnimate(seconds, renderables);
    *viewCount = renderables->Count() - *viewStart;
    AvProjAnimateAll(seconds, renderables);
    AvStreakAnimateAll(seconds, renderables);
    GrModelsCaptureTransform(renderables->Count() - start, renderables->Data() + start);
}

void AvSetCamera(const Coord3f & eye, const Coord3f & target) {
    const Coord2f ahead = {target.x - eye.x, target.y - eye.y};
    const f32 length = std::hypot(ahead.x, ahead.y);
    s_av.eye = eye;
    if (length == 0) return;
    s_av.forward = MathNormalizeCopy(target - eye);
    s_av.direction = {ahead.x / length, ahead.y / length};
}
const Coord3f & AvGetCameraEye() { return s_av.eye; }
const Coord3f & AvGetCameraForward() { return s_av.forward; }
const Coord2f & AvGetCameraDir2d() { return s_av.direction; }
f32 AvCameraDistance(const Coord3f & point) {
    const Coord3f way = point - s_av.eye;
    return std::sqrt(MathDot3(way, way));
}

void AvCinematicBegin() {
    ManagerSetForceOpaque(true);
    AvHide();
    s_av.savedShadows = AvShadowGetDetail();
    AvShadowSetDetail(1);
}
void AvCinematicEnd() {
    ManagerSetForceOpaque(false);
    AvShow();
    TArray<u32> agents;
    ManagerEnumChars(&agents);
    for (const u32 agent : agents) {
        AvCharEndSpecial(agent);
        AvCharFadeTo(agent, 1, 0);  // who was to appear later, when the scene was cut short
        AvCharRefreshCostume(agent, false);
    }
    AvShadowSetDetail(s_av.savedShadows);
}

// What is chosen during a scene holds behind it.
u32 AvPrefGet(AvPref) { return ManagerIsForceOpaque() ? s_av.savedShadows : AvShadowGetDetail(); }
void AvPrefSet(AvPref, u32 value) {
    if (ManagerIsForceOpaque())
        s_av.savedShadows = value;
    else
        AvShadowSetDetail(value);
}

// --- Making views -------------------------------------------------------------------------------------

void AvCreateCharPlayer(u32 agent, u32 charClass, PlayerId player) {
    if (!VERIFY(agent) || s_av.mapKind == AV_MAP_NONE) return;
    ManagerAddView(new CAvChar(agent, charClass, CharCliAgentGetAllegiance(agent), player));
    AvSelectOnViewCreated(agent);
    FrameBroadcast(AgentViewCreated{agent});
}
void AvCreateChar(u32 agent, u32 charClass) { AvCreateCharPlayer(agent, charClass, {}); }
void AvDestroyChar(u32 agent) {
    if (CAvChar * view = ManagerFind<CAvChar>(agent)) ManagerDestroyView(view);
    AvItemRefreshLabels();  // what lies there for him is anybody's now
    FrameBroadcast(AgentViewDestroyed{agent});
}

// --- Who is there -------------------------------------------------------------------------------------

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
    f32 penalty;
    CAvView * const view = ManagerFindAgent(agent);
    return view && view->Filter(mask, &penalty);
}
void AvNameChanged(u32 agent) {
    if (CAvView * view = ManagerFindAgent(agent)) view->RefreshNamePlate();
    FrameBroadcast(AgentNameChanged{agent});
}
void AvSetBaseAlpha(u32 agent, u32 alpha) {
    if (CAvView * view = ManagerFindAgent(agent)) view->SetBaseAlpha(alpha);
}

// --- The focus ----------------------------------------------------------------------------------------

void AvSetFocus(u32 agent) {
    ManagerSetFocus(agent, 0, agent != CharCliPlayerGetAgent(MissionCliGetPlayerId()));
    FrameBroadcast(FocusChanged{agent});
}
void AvSetFocusMarker(u32 marker) {
    MapMarker record;
    if (!CharCliMarkerGet(marker, &record)) return;
    ManagerSetFocus(0, marker, true);
    ManagerSetFocusPoint(AvMapPoint({record.point.x, record.point.y, record.point.plane}));
    FrameBroadcast(MarkerFocused{marker, record.point, record.color});
}

// --- The map ------------------------------------------------------------------------------------------

AvMapKind AvGetMapKind() { return s_av.mapKind; }
u32 AvGetMapFlags() { return s_av.mapKind == AV_MAP_NONE ? 0 : MissionCliGetMapFlags(); }
u32 AvGetMapType() { return s_av.mapKind == AV_MAP_NONE ? 0 : MissionCliGetMapType(); }
Coord3f AvMapPoint(const MapPos & point) { return {point.x, point.y, MapGetAltitude(point, 1)}; }

void AvWriteLog(const char16_t *) { LogMsg(LOG_ERROR, "AgentView log saved to disk"); }
void AvLogCoded(const CodedChar * name, const char * text) {
    constexpr TextId LINE{1864};
    char16_t wide[LOG_CHARS];
    StrAnsiToWide(wide, text, ArrayLength(wide));
    TextDecode(
        TextEncode(LINE, {{TEXT_CODED1, name}, {TEXT_STR2, wide}}),
        [](void *, const char16_t * line) { LogMsgW(LOG_NOTICE, u"%s", line); }, nullptr);
}
