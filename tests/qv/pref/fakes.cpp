#include "fakes.h"
#include "base/os/system/exetime.h"
#include "base/os/system/sysinfo.h"
#include "engine/event/event.h"
#include "engine/gr/core/grdev.h"
#include "qv/pref/prconst.h"

PrefFakes g_fakes;

void FrameBroadcastRaw(u32, void * data, const void * type) {
    ++g_fakes.messageCount;
    g_fakes.lastMessage = type;
    if (type == &FRAME_MSG_TYPE<PrefMsgWindow>)
        g_fakes.lastPlacement = *static_cast<const PrefMsgWindow *>(data)->placement;
    else
        g_fakes.lastValue = static_cast<const PrefMsgFlag *>(data)->value;  // all others have the same layout
}
void FrameSetKeyRemap(u32 count, const u32 *) { ASSERT(count == OS_KEYS); }

void UiPrefGetValueMap(PrefValue pref, const PrefMapping ** table, u32 * count) {
    static constexpr PrefMapping MAPPING[] = {{1, 20}, {2, 30}, {3, 3}};
    ASSERT(pref == PREF_VALUE_AUTO_TOURN_PARTY_SORT ||
           (pref >= PREF_VALUE_SKILL_LIST_FILTER_RARITY && pref <= PREF_VALUE_SKILL_LIST_VIEW_MODE));
    *table = MAPPING;
    *count = ArrayLength(MAPPING);
}

static bool SaveAccount(u32 bytes, const void * record) {
    EXPECT_LE(bytes, 2048u);
    if (!g_fakes.isLoggedIn) return false;
    g_fakes.accountRecord.assign(static_cast<const u8 *>(record), static_cast<const u8 *>(record) + bytes);
    return true;
}
static bool SaveCharacter(u32 bytes, const void * record) {
    EXPECT_LE(bytes, 256u);
    if (!g_fakes.isInWorld) return false;
    g_fakes.characterRecord.assign(static_cast<const u8 *>(record), static_cast<const u8 *>(record) + bytes);
    return true;
}
const PrefCallbacks PREF_CALLBACKS = {SaveAccount, SaveCharacter, [] { return g_fakes.territory; }};

const u32 * ConstKeyGetDefaultMap() {
    static u32 s_map[OS_KEYS] = {0, 11, 12, 13};
    return s_map;
}
bool LangIsTextLanguage(u32 language) { return language != 7; }
bool LangIsAudioLanguage(u32 language) { return language <= 5 || language == 7; }
u32 LangDefaultAudioLanguage(u32 language) { return LangIsAudioLanguage(language) ? language : 0; }
u32 OsGetUserLanguage() { return g_fakes.userLanguage; }

u32 GrDeviceGetMetric(HGrDevice, GrMetric metric) {
    switch (metric) {
    case GR_METRIC_CAPS: return g_fakes.device.caps;
    case GR_METRIC_CLASS_VERTEX: return g_fakes.device.vertexClass;
    case GR_METRIC_CLASS_PIXEL: return g_fakes.device.pixelClass;
    case GR_METRIC_VIDEO_MEMORY: return g_fakes.device.videoBytes;
    default: return 0;
    }
}
bool GrDeviceGetAdapter(GrInterface, u32, u32, char16_t *, u32 * caps, u32 * videoMemory) {
    *caps = GR_CAP_HARDWARE_TRANSFORM | GR_CAP_PIXEL_SHADER_1_1 | GR_CAP_VERTEX_SHADER_1_1;
    *videoMemory = 256 << 20;
    return true;
}

// --- Time

struct Timer {
    u32 dueMs;
    EventHandlerProc handler;
    void * param;
};
static std::vector<Timer> s_timers;
static u32 s_nowMs;

bool EventIsPlayback() { return g_fakes.isPlayback; }
void EventSetTimer(f32 seconds, EventHandlerProc handler, void * param) {
    s_timers.push_back({s_nowMs + static_cast<u32>(seconds * 1000 + 0.5f), handler, param});
}
void EventKillTimer(EventHandlerProc handler, void * param) {
    std::erase_if(s_timers,
                  [&](const Timer & timer) { return timer.handler == handler && timer.param == param; });
}

void FakeClockStart(u32 ms) {
    static constexpr ExeTimeSource SOURCE = {[] { return s_nowMs; }, [] { return u64{0}; },
                                             [] { return u64{s_nowMs}; }, 1000};
    ExeTimeSetSource(&SOURCE);
    s_nowMs = ms;
    s_timers.clear();
}

void FakeClockAdvance(u32 ms) {
    for (; ms; --ms) {
        ++s_nowMs;
        for (usize i = 0; i < s_timers.size();) {
            const Timer timer = s_timers[i];
            if (timer.dueMs != s_nowMs) {
                ++i;
                continue;
            }
            s_timers.erase(s_timers.begin() + static_cast<iptr>(i));
            const EventTimerData data = {timer.param, 0};
            timer.handler(nullptr, &data);
        }
    }
}
