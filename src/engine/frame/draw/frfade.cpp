// What changes in a frame's look without being painted anew: how opaque it is, the caret that blinks, and the shade
// behind a modal frame.
#include "engine/frame/draw/frcontent.h"
#include "engine/frame/draw/frmodel.h"
#include "engine/gr/mat/grmat.h"
#include "engine/gr/model/grbuild.h"
#include "engine/gr/model/grmodel.h"
#include <cmath>

// --- opacity ------------------------------------------------------------------------------------------

using FadeList = TList<FrameContentPart, &FrameContentPart::fadeLink>;
static FadeList s_fading;
static FadeList s_faded;  // to be destroyed

u8 FrameAlpha(f32 opacity) { return static_cast<u8>(std::lround(std::clamp(opacity, 0.0f, 1.0f) * 255)); }

// `opacity`: with all that the frame lies in.
static void ApplyOpacity(Frame * frame, f32 opacity) {
    const u8 alpha = FrameAlpha(opacity);
    frame->content.effective = opacity;
    FrameChangeState(frame, alpha ? 0 : u32{FRAME_STATE_TRANSPARENT}, FRAME_STATE_TRANSPARENT);
    if (frame->IsDead()) return;
    if (frame->Is(FRAME_STATE_OWN_OPACITY)) {
        FrameSend<FrameMsgOpacity>(frame, {opacity});
        if (frame->IsDead()) return;
    } else {
        for (const HGrModel model : frame->content.models) GrModelSetAlpha(model, alpha);
    }
    for (Frame * child : FrameGetChildren(frame)) {
        if (!child->IsDead() && !child->IsOnTop()) ApplyOpacity(child, child->content.opacity * opacity);
    }
}

static void ApplyOwnOpacity(Frame * frame, f32 opacity) {
    frame->content.opacity = opacity;
    const bool isInside = frame->parent && !frame->IsOnTop();
    ApplyOpacity(frame, isInside ? opacity * frame->parent->content.effective : opacity);
}

// How far a fade is when the opacity is this.
static f32 ElapsedAt(const FrameFadeState & fade, f32 opacity) {
    if (!(fade.seconds > 0) || fade.target == fade.source) return fade.seconds;
    return fade.seconds * (opacity - fade.source) / (fade.target - fade.source);
}

static bool IsOpacity(f32 value) { return value >= 0 && value <= 1; }

f32 FrameGetOpacity(FrameId id) {
    const Frame * frame = FrameFromId(id);
    return frame ? frame->content.opacity : 0;
}

void FrameSetOpacity(FrameId id, f32 opacity) {
    Frame * frame = FrameFromId(id);
    if (!frame || !VERIFY(IsOpacity(opacity)) || frame->content.opacity == opacity) return;
    if (frame->content.fade) frame->content.fade->elapsed = ElapsedAt(*frame->content.fade, opacity);
    ApplyOwnOpacity(frame, opacity);
}

void FrameFadeOpacity(FrameId id, f32 source, f32 target, f32 seconds, FrameFade flags) {
    Frame * frame = FrameFromId(id);
    if (!frame || !VERIFY(IsOpacity(source) && IsOpacity(target)) ||
        !VERIFY(seconds >= 0 && std::isfinite(seconds)))
        return;
    if (flags & FRAME_FADE_FROM_SOURCE) FrameSetOpacity(id, source);
    if (frame->IsDead()) return;
    FrameContentPart & content = frame->content;
    FrameFadeState fade = {source, target, seconds, 0, flags};
    fade.elapsed = ElapsedAt(fade, content.opacity);
    content.fade = std::make_unique<FrameFadeState>(fade);
    content.fadeLink.Unlink();
    s_fading.LinkTail(&content);
}

static void EndFade(Frame * frame) {
    const FrameFade flags = frame->content.fade->flags;
    frame->content.fade.reset();
    if (flags & FRAME_FADE_DESTROY) s_faded.LinkTail(&frame->content);
    if (flags & FRAME_FADE_FOCUS) FrameSetFocus(frame->id);
}

static void AdvanceFade(Frame * frame, f32 seconds) {
    FrameFadeState * fade = frame->content.fade.get();
    fade->elapsed += seconds;
    const bool isOver = fade->elapsed >= fade->seconds;
    const f32 part = isOver ? 1 : std::max(0.0f, fade->elapsed / fade->seconds);
    s_fading.LinkTail(&frame->content);
    ApplyOwnOpacity(frame, isOver ? fade->target : fade->source + (fade->target - fade->source) * part);
    if (!isOver || frame->IsDead() || frame->content.fade.get() != fade) return;  // or it began another one
    frame->content.fadeLink.Unlink();
    EndFade(frame);
}

void FrameOpacityUpdate(f32 seconds) {
    while (FrameContentPart * content = s_faded.PopHead()) FrameDestroy(content->frame->id);
    FadeList due;
    due.Splice(s_fading);
    while (FrameContentPart * content = due.PopHead()) AdvanceFade(content->frame, seconds);
}

// --- the caret ----------------------------------------------------------------------------------------

static struct {
    const Frame * frame = nullptr;  // that has the keyboard
    bool isOn = false;
    f32 seconds = 0;  // since it changed
} s_caret;

bool FrameShowsCaret(const Frame * frame) { return s_caret.frame == frame && s_caret.isOn; }

static void ShowCaret(const Frame * frame, bool isOn) {
    const FrameContentPart & content = frame->content;
    for (u32 i = content.Begin(FRAME_LAYER_CARET); i < content.ends[FRAME_LAYER_CARET]; ++i)
        GrModelSetVisible(content.models[i], isOn);
}

void FrameCaretOnFocus(Frame * frame) {
    const bool hasFocus = frame->Is(FRAME_STATE_FOCUS);
    if (hasFocus)
        s_caret = {frame, true, 0};
    else
        FrameCaretForget(frame);
    ShowCaret(frame, hasFocus);
}

void FrameShowCaret(FrameId id) {
    const Frame * frame = FrameFromId(id);
    if (!frame || s_caret.frame != frame) return;
    s_caret = {frame, true, 0};
    ShowCaret(frame, true);
}

void FrameCaretForget(const Frame * frame) {
    if (s_caret.frame == frame) s_caret = {};
}

void FrameCaretUpdate(f32 seconds) {
    constexpr f32 PERIOD = 0.5f;
    if (!s_caret.frame) return;
    s_caret.seconds += seconds;
    if (s_caret.seconds <= PERIOD) return;
    s_caret = {s_caret.frame, !s_caret.isOn, 0};
    ShowCaret(s_caret.frame, s_caret.isOn);
}

// --- shades -------------------------------------------------------------------------------------------

static TList<FrameContentPart, &FrameContentPart::shadeLink> s_darkening;

static constexpr f32 DARKENING_SECONDS = 0.25f;

static u8 ShadeAlpha(f32 seconds) {
    constexpr f32 DARKEST = 0.2f;
    const f32 left = std::max(0.0f, 1 - seconds / DARKENING_SECONDS);
    return FrameAlpha(DARKEST - DARKEST * left * left);
}

static HGrModel CreateShadeModel() {
    constexpr f32 FAR = 1e5f;  // beyond every screen, wherever the frame lies
    constexpr u32 BLACK = 0xFF000000, SORT_BELOW = 10;
    const HGrTexture texture = GrTextureCreateSolid(BLACK);
    const HGrMaterial material =
        FrameMaterialCreate(texture, GR_TEXOP_BLEND_ALPHA, FRAME_TEXFLAGS_FADES, SORT_BELOW);
    const HGrModel model = FrameModelQuad({-FAR, -FAR, FAR, FAR}, {}, material);
    HandleClose(material);
    HandleClose(texture);
    return model;
}

void FrameShadeCreate(Frame * frame) {
    frame->content.shade = std::make_unique<FrameShade>(FrameShade{CreateShadeModel(), 0});
    GrModelSetAlpha(frame->content.shade->model, ShadeAlpha(0));
    s_darkening.LinkTail(&frame->content);
}

void FrameShadeDestroy(Frame * frame) {
    if (!frame->content.shade) return;
    FrameCacheInvalidateCommands();
    HandleClose(frame->content.shade->model);
    frame->content.shade.reset();
    frame->content.shadeLink.Unlink();
}

void FrameShadePlace(Frame * frame) {
    if (!frame->content.shade) return;
    FramePushTransforms(frame, FRAME_CLIP_OUTER);
    GrModelCaptureTransform(frame->content.shade->model);
    FramePopTransforms();
}

void FrameShadesUpdate(f32 seconds) {
    for (FrameContentPart * content : s_darkening) {
        FrameShade & shade = *content->shade;
        shade.seconds += seconds;
        GrModelSetAlpha(shade.model, ShadeAlpha(shade.seconds));
        if (shade.seconds >= DARKENING_SECONDS) content->shadeLink.Unlink();
    }
}
