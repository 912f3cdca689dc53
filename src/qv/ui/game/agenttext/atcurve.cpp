/*
 * Evaluates keyframe curves, defines the motions built from them and draws text at a given scale.
 * AtCurveEvaluate turns a time in seconds into one value; each AtMotion joins a curve for scale,
 * alpha and rise with a duration. Keys must be sorted by time, because they are found by binary
 * search.
 */
#include "qv/ui/game/agenttext/atcurve.h"
#include "base/rtl/array.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/view/grtrans.h"
#include <algorithm>

// isSmooth: a spline through all keys. The first and last key count twice.
f32 AtCurveEvaluate(const AtCurve & curve, f32 seconds) {
    const std::span<const AtKeyframe> keys = curve.keys;
    if (keys.empty()) return 0;
    const auto nextKey = std::ranges::lower_bound(keys, seconds, {}, &AtKeyframe::seconds);
    // Before the first key and after the last one, the value is held. A curve with a single key,
    // such as CONSTANT_ONE, is therefore constant.
    if (nextKey == keys.begin()) return keys.front().value;
    if (nextKey == keys.end()) return keys.back().value;
    const usize nextIndex = static_cast<usize>(nextKey - keys.begin());
    // The previous key lies strictly before seconds and the next one does not, so the divisor is
    // above 0 even if two keys share a time.
    const f32 fraction =
        (seconds - keys[nextIndex - 1].seconds) / (keys[nextIndex].seconds - keys[nextIndex - 1].seconds);
    const f32 p1 = keys[nextIndex - 1].value, p2 = keys[nextIndex].value;
    // RISE at 0.625 seconds is halfway: 42.1021 + 0.5 * 107.8979, about 96.05.
    if (!curve.isSmooth) return p1 + fraction * (p2 - p1);
    // Catmull-Rom spline between p1 and p2
    const f32 p0 = keys[nextIndex > 1 ? nextIndex - 2 : 0].value,
              p3 = keys[std::min(nextIndex + 1, keys.size() - 1)].value;
    // Gives exactly p1 at fraction 0 and reaches p2 at 1. With only two keys it starts and ends
    // gently: a quarter of the time covers about 0.2 of the way. Between keys it can leave their
    // range: LATE_ALPHA, read smoothly, rises to about 1.07 between its two keys of 1.
    return p1 + fraction * ((p2 - p0) / 2 + fraction * (p0 + 2 * p2 - (p3 + 5 * p1) / 2 +
                                                        fraction * (p3 + 3 * p1 - p0 - 3 * p2) / 2));
}

static constexpr AtKeyframe GAIN_SCALE[] = {{0, 0.757401f}},
                            GAIN_ALPHA[] = {{0, 0.001f},    {0.200865f, 0.37137f}, {0.424039f, 1},
                                            {0.837391f, 1}, {1.08088f, 0.37137f},  {1.25f, 0}};
static constexpr AtKeyframe RISE[] = {{0, 42.1021f}, {1.25f, 150}};
static constexpr AtKeyframe LOSS_SCALE[] = {{0, 0.757401f}, {0.07879f, 1.2301f}, {0.248886f, 0.88414f}};
// Stays opaque until 1.12 seconds and fades within the last 0.13.
static constexpr AtKeyframe LATE_ALPHA[] = {{0, 1}, {1.12f, 1}, {1.25f, 0}};
static constexpr AtKeyframe SKILL_NAME_SCALE[] = {{0, 0.432134f}, {0.218691f, 0.757401f}},
                            SKILL_NAME_RISE[] = {{0, 22.1021f}};

// In each motion the duration equals the time of the last alpha key, where alpha is 0, so a text
// is invisible when its motion ends.
const AtMotion AT_MOTION_GAIN = {
    .scale = {GAIN_SCALE}, .alpha = {.keys = GAIN_ALPHA, .isSmooth = true}, .rise = {RISE}, .seconds = 1.25f};
const AtMotion AT_MOTION_LOSS = {.scale = {.keys = LOSS_SCALE, .isSmooth = true},
                                 .alpha = {.keys = LATE_ALPHA, .isSmooth = true},
                                 .rise = {.keys = RISE, .isSmooth = true},
                                 .seconds = 1.25f};
const AtMotion AT_MOTION_SKILL_NAME = {
    .scale = {SKILL_NAME_SCALE}, .alpha = {LATE_ALPHA}, .rise = {SKILL_NAME_RISE}, .seconds = 1.25f};

static constexpr AtKeyframe CONSTANT_ONE[] = {{0, 1}};
static constexpr AtKeyframe SLOW_ALPHA[] = {{0, 0}, {0.5f, 1}, {1.5f, 1}, {2, 0}},
                            SLOW_RISE[] = {{0, -15}, {2, 35}};
// Covers the same 50 units as SLOW_RISE, but at 40 per second where that one has 25.
static constexpr AtKeyframe QUICK_ALPHA[] = {{0, 0}, {0.0625f, 1}, {0.625f, 1}, {1.25f, 0}},
                            QUICK_RISE[] = {{0, -15}, {1.25f, 35}};

const AtMotion AT_MOTION_SLOW = {
    .scale = {CONSTANT_ONE}, .alpha = {SLOW_ALPHA}, .rise = {SLOW_RISE}, .seconds = 2, .isScaled = false};
const AtMotion AT_MOTION_QUICK = {.scale = {CONSTANT_ONE},
                                  .alpha = {QUICK_ALPHA},
                                  .rise = {QUICK_RISE},
                                  .seconds = 1.25f,
                                  .isScaled = false};

void AtDrawScaledText(FrameId frame, const FrameText & text, f32 scale) {
    TArray<HGrModel> models;
    FrameContentAddText(frame, text, FRAME_LAYER_TEXT, &models);
    const GrTransformScope<GR_TRANSFORM_MODEL> scope;
    // The scale must be current before the loop, since each model stores the transform that is set
    // at that moment.
    GrTransformScale(GR_TRANSFORM_MODEL, {scale, scale, 1});
    for (const HGrModel model : models) {
        GrModelSetTransform(model);  // stores the current transform in the model
        // The handles received from FrameContentAddText are closed here, once their transform is
        // set.
        HandleClose(model);
    }
}
