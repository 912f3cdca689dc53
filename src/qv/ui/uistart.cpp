#include "engine/event/event.h"
#include "engine/gr/core/grdev.h"
#include "qv/param/param.h"
#include "qv/pref/prapi.h"
#include "qv/ui/uiapi.h"
#include <algorithm>

// The settings cap what is asked for. A display that paces the frames itself needs no second clock, but for one that
// shows nothing.
void UiSetFrameRateLimit(u32 framesPerSecond) {
    constexpr u32 BEST = 400, LEAST = 15, USUAL_REFRESH = 60;
    enum {
        LIMIT_30 = 1,
        LIMIT_60,
        LIMIT_REFRESH
    };
    const bool hasDevice = GrDeviceIsCreated();
    const u32  reported = hasDevice ? GrDeviceGetMetric(nullptr, GR_METRIC_REFRESH_RATE) : 0;
    const u32  refresh = reported ? reported : USUAL_REFRESH;
    u32        rate = framesPerSecond ? framesPerSecond : BEST;
    if (const u32 cap = ParamGetValue(PARAM_VALUE_FPS))
        rate = std::min(rate, cap);
    else if (const i32 limit = PrefGetEnum(PREF_ENUM_FPS_LIMIT))
        rate = std::min(rate, limit == LIMIT_30 ? 30 : limit == LIMIT_60 ? 60 : refresh);
    rate = std::clamp(rate, LEAST, BEST);
    const bool isPaced = hasDevice && GrDeviceGetMetric(nullptr, GR_METRIC_VERTICAL_SYNC) &&
                         rate >= refresh && !HostWindowIsMinimized(GrDeviceGetWindow(nullptr));
    EventSetFrameRateLimit(isPaced ? 0 : rate);
}
