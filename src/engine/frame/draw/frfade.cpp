// Changes of the appearance that need no rebuilding: opacity, the blinking caret, and the dark backdrop of modal
// frames.
#include "engine/frame/draw/frcontent.h"
#include "engine/frame/draw/frmodel.h"
#include "engine/gr/mat/grmat.h"
#include "engine/gr/model/grbuild.h"
#include "engine/gr/model/grmodel.h"
#include <cmath>

// --- opacity ------------------------------------------------------------------------------------------

using FadeList = TList<FrameContentPart, &FrameContentPart::fadeLink>;
static FadeList s_fadingContents;
// Shares fadeLink with s_fadingContents, so a frame is in at most one of the two lists. Starting a
// new fade moves the frame back and so calls off its destruction.
static FadeList s_contentsToDestroy;  // frames that will be destroyed in the next tick

// Rounds to the nearest step: 0.2 gives 51, and anything below 1/510 gives 0.
u8 FrameOpacityToAlpha(f32 opacity) {
    return static_cast<u8>(std::lround(std::clamp(opacity, 0.0f, 1.0f) * 255));
}

// opacity: already includes the parents' opacity.
static void ApplyEffectiveOpacity(Frame * frame, f32 opacity) {
    const u8 alpha = FrameOpacityToAlpha(opacity);
    frame->content.effectiveOpacity = opacity;
    // The state follows the rounded alpha, not the opacity, so 0.001 already counts as
    // transparent.
    FrameChangeState(frame, alpha ? 0 : u32{FRAME_STATE_TRANSPARENT}, FRAME_STATE_TRANSPARENT);
    // The state change may end with the frame destroyed; its models and children must not be used
    // then.
    if (frame->IsDestroyed()) return;
    // These frames get the new opacity as a message, and the alpha of their models is not touched
    // here.
    if (frame->Is(FRAME_STATE_OWN_OPACITY)) {
        FrameSend<FrameMsgOpacity>(frame, {opacity});
        if (frame->IsDestroyed()) return;
    } else {
        for (const HGrModel model : frame->content.models) GrModelSetAlpha(model, alpha);
    }
    // Popups and overlays do not inherit, as in SetOpacity. A child with 0.5 below an effective
    // opacity of 0.5 gets 0.25, which is alpha 64.
    for (Frame * child : FrameGetChildren(frame)) {
        if (!child->IsDestroyed() && !child->IsPopupOrOverlay())
            ApplyEffectiveOpacity(child, child->content.opacity * opacity);
    }
}

// The parent's effective opacity already contains that of its ancestors, so one multiplication is
// enough.
static void SetOpacity(Frame * frame, f32 opacity) {
    frame->content.opacity = opacity;
    const bool inheritsOpacity = frame->parent && !frame->IsPopupOrOverlay();
    ApplyEffectiveOpacity(frame,
                          inheritsOpacity ? opacity * frame->parent->content.effectiveOpacity : opacity);
}

// Returns the elapsed time at which the fade reaches this opacity.
static f32 GetFadeTimeAtOpacity(const FrameFadeState & fade, f32 opacity) {
    // Keeps the division below away from 0. Such a fade counts as finished.
    if (!(fade.durationSeconds > 0) || fade.target == fade.source) return fade.durationSeconds;
    // Inverse of the interpolation in AdvanceFade: a fade from 1 to 0 in 2 seconds reaches 0.75
    // after 0.5 seconds. The result is negative if the opacity lies before the source.
    return fade.durationSeconds * (opacity - fade.source) / (fade.target - fade.source);
}

// NaN fails both comparisons and is rejected too.
static bool IsValidOpacity(f32 value) { return value >= 0 && value <= 1; }

f32 FrameGetOpacity(FrameId id) {
    const Frame * frame = FrameFromId(id);
    return frame ? frame->content.opacity : 0;
}

// A running fade is not stopped: it continues from the time at which it has this opacity.
void FrameSetOpacity(FrameId id, f32 opacity) {
    Frame * frame = FrameFromId(id);
    if (!frame || !VERIFY(IsValidOpacity(opacity)) || frame->content.opacity == opacity) return;
    if (frame->content.fade)
        frame->content.fade->elapsedSeconds = GetFadeTimeAtOpacity(*frame->content.fade, opacity);
    SetOpacity(frame, opacity);
}

// Without FRAME_FADE_FROM_SOURCE the fade starts at the current opacity and takes the remaining
// time: for 0 to 1 in 1 second, a frame at 0.4 needs 0.6 seconds. A duration of 0 ends in the next
// FrameOpacityUpdate.
void FrameFadeOpacity(FrameId id, f32 source, f32 target, f32 seconds, FrameFade flags) {
    Frame * frame = FrameFromId(id);
    if (!frame || !VERIFY(IsValidOpacity(source) && IsValidOpacity(target)) ||
        !VERIFY(seconds >= 0 && std::isfinite(seconds)))
        return;
    if (flags & FRAME_FADE_FROM_SOURCE) FrameSetOpacity(id, source);
    if (frame->IsDestroyed()) return;
    FrameContentPart & content = frame->content;
    FrameFadeState fade = {
        .source = source, .target = target, .durationSeconds = seconds, .elapsedSeconds = 0, .flags = flags};
    fade.elapsedSeconds = GetFadeTimeAtOpacity(fade, content.opacity);
    // Replaces a running fade along with its flags, so the old one no longer destroys or focuses
    // the frame at its end.
    content.fade = std::make_unique<FrameFadeState>(fade);
    content.fadeLink.Unlink();
    s_fadingContents.LinkTail(&content);
}

// The frame must be out of s_fadingContents already, because its link is reused here. Destruction
// waits for the next FrameOpacityUpdate, so the frame can still take the focus.
static void EndFade(Frame * frame) {
    const FrameFade flags = frame->content.fade->flags;
    frame->content.fade.reset();
    if (flags & FRAME_FADE_DESTROY) s_contentsToDestroy.LinkTail(&frame->content);
    if (flags & FRAME_FADE_FOCUS) FrameSetFocus(frame->id);
}

static void AdvanceFade(Frame * frame, f32 seconds) {
    FrameFadeState * fade = frame->content.fade.get();
    fade->elapsedSeconds += seconds;
    const bool hasEnded = fade->elapsedSeconds >= fade->durationSeconds;
    // A negative elapsed time holds the fade at its source. A duration of 0 has ended by now and
    // is not divided by.
    const f32 fraction = hasEnded ? 1 : std::max(0.0f, fade->elapsedSeconds / fade->durationSeconds);
    // Must precede SetOpacity, whose handlers may destroy the frame or link it again for another
    // fade.
    s_fadingContents.LinkTail(&frame->content);
    SetOpacity(frame, hasEnded ? fade->target : fade->source + (fade->target - fade->source) * fraction);
    // A handler may have started another fade.
    if (!hasEnded || frame->IsDestroyed() || frame->content.fade.get() != fade) return;
    frame->content.fadeLink.Unlink();
    EndFade(frame);
}

void FrameOpacityUpdate(f32 seconds) {
    while (FrameContentPart * content = s_contentsToDestroy.PopHead()) FrameDestroy(content->frame->id);
    // AdvanceFade puts running fades back into s_fadingContents. Taking them from a separate list
    // advances each one once per tick.
    FadeList contents;
    contents.Splice(s_fadingContents);
    while (FrameContentPart * content = contents.PopHead()) AdvanceFade(content->frame, seconds);
}

// --- the caret ----------------------------------------------------------------------------------------

static struct {
    // Not owned. FrameCaretRelease must be called before the frame is freed, or FrameCaretUpdate
    // would use a dangling pointer.
    const Frame * frame = nullptr;  // the frame with the keyboard focus
    bool isVisible = false;
    f32 seconds = 0;  // time since the caret was last shown or hidden
} s_caret;

bool FrameIsCaretVisible(const Frame * frame) { return s_caret.frame == frame && s_caret.isVisible; }

static void SetCaretVisible(const Frame * frame, bool isVisible) {
    const FrameContentPart & content = frame->content;
    // If the layer before ends at 5 and this one at 7, models 5 and 6 are the caret. Without a
    // caret the range is empty.
    for (u32 i = content.LayerBegin(FRAME_LAYER_CARET); i < content.layerEnds[FRAME_LAYER_CARET]; ++i)
        GrModelSetVisible(content.models[i], isVisible);
}

// Handles both gain and loss. If another frame has taken the caret before this one reports its
// loss, FrameCaretRelease leaves the new owner alone.
void FrameCaretOnFocus(Frame * frame) {
    const bool hasFocus = frame->Is(FRAME_STATE_FOCUS);
    if (hasFocus)
        s_caret = {.frame = frame, .isVisible = true, .seconds = 0};
    else
        FrameCaretRelease(frame);
    SetCaretVisible(frame, hasFocus);
}

// Restarts the blinking, so the caret stays visible for a full interval. Frames without the caret
// are ignored.
void FrameShowCaret(FrameId id) {
    const Frame * frame = FrameFromId(id);
    if (!frame || s_caret.frame != frame) return;
    s_caret = {.frame = frame, .isVisible = true, .seconds = 0};
    SetCaretVisible(frame, true);
}

void FrameCaretRelease(const Frame * frame) {
    if (s_caret.frame == frame) s_caret = {};
}

void FrameCaretUpdate(f32 seconds) {
    constexpr f32 BLINK_SECONDS = 0.5f;
    if (!s_caret.frame) return;
    s_caret.seconds += seconds;
    if (s_caret.seconds <= BLINK_SECONDS) return;
    // Toggles once per call and drops the excess time, however long the tick was.
    s_caret = {.frame = s_caret.frame, .isVisible = !s_caret.isVisible, .seconds = 0};
    SetCaretVisible(s_caret.frame, s_caret.isVisible);
}

// --- backdrops ----------------------------------------------------------------------------------------

static TList<FrameContentPart, &FrameContentPart::backdropLink> s_fadingBackdrops;

static constexpr f32 BACKDROP_FADE_SECONDS = 0.25f;

static u8 GetBackdropAlpha(f32 elapsedSeconds) {
    constexpr f32 BACKDROP_OPACITY = 0.2f;
    // The darkening slows down towards its end: alpha is 0 at the start, 38 after 0.125 seconds
    // and 51 from 0.25 seconds on. Without the limit at 0, the square would grow again and lighten
    // the backdrop.
    const f32 remainingFraction = std::max(0.0f, 1 - elapsedSeconds / BACKDROP_FADE_SECONDS);
    return FrameOpacityToAlpha(BACKDROP_OPACITY - BACKDROP_OPACITY * remainingFraction * remainingFraction);
}

static HGrModel CreateBackdropModel() {
    constexpr f32 MAX_COORD = 1e5f;  // units; larger than any screen, for any position of the frame
    constexpr u32 SORT_BELOW_CONTENT = 10;
    const HGrTexture texture = GrTextureCreateSolid(GR_BLACK);
    const HGrMaterial material =
        FrameMaterialCreate(texture, GR_TEXOP_BLEND_ALPHA, FRAME_TEXFLAGS_FADES, SORT_BELOW_CONTENT);
    const HGrModel model = FrameModelCreateQuad({-MAX_COORD, -MAX_COORD, MAX_COORD, MAX_COORD}, {}, material);
    // The model goes on using both after these handles are closed. The model's own handle passes
    // to the caller.
    HandleClose(material);
    HandleClose(texture);
    return model;
}

void FrameBackdropCreate(Frame * frame) {
    frame->content.backdrop = std::make_unique<FrameBackdrop>(FrameBackdrop{CreateBackdropModel(), 0});
    // Alpha 0; otherwise the model would keep its initial alpha until the first
    // FrameBackdropsUpdate.
    GrModelSetAlpha(frame->content.backdrop->model, GetBackdropAlpha(0));  // the fade begins
    s_fadingBackdrops.LinkTail(&frame->content);
}

void FrameBackdropDestroy(Frame * frame) {
    if (!frame->content.backdrop) return;
    // The command list is built from models and must not be replayed with this one closed.
    FrameCacheInvalidateCommands();
    HandleClose(frame->content.backdrop->model);
    frame->content.backdrop.reset();
    frame->content.backdropLink.Unlink();
}

void FrameBackdropUpdateTransform(Frame * frame) {
    if (!frame->content.backdrop) return;
    FramePushTransforms(frame, FRAME_CLIP_OUTER);
    GrModelCaptureTransform(frame->content.backdrop->model);
    FramePopTransforms();
}

void FrameBackdropsUpdate(f32 seconds) {
    for (FrameContentPart * content : s_fadingBackdrops) {
        FrameBackdrop & backdrop = *content->backdrop;
        backdrop.seconds += seconds;
        GrModelSetAlpha(backdrop.model, GetBackdropAlpha(backdrop.seconds));
        // The alpha has just reached its final value. The model itself stays until
        // FrameBackdropDestroy.
        if (backdrop.seconds >= BACKDROP_FADE_SECONDS) content->backdropLink.Unlink();
    }
}
