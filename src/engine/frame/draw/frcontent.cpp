// The layers of frames. Who changes something says which layers are stale; once a picture their frames release the old
// models and are asked for new ones. A frame that only moves keeps its models: they are placed by a transform.
#include "engine/frame/draw/frcontent.h"
#include "base/rtl/log.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/view/grtrans.h"
#include <utility>

// Frames that have each other painted for ever go on with the next picture.
static constexpr u32 MOST_ROUNDS = 10;

// Layers that reach over the client area.
static constexpr u32 OUTER_LAYERS = FrameLayerBit(FRAME_LAYER_BACKGROUND) |
                                    FrameLayerBit(FRAME_LAYER_BACKGROUND_2) |
                                    FrameLayerBit(FRAME_LAYER_BACKGROUND_3) |
                                    FrameLayerBit(FRAME_LAYER_TITLE) | FrameLayerBit(FRAME_LAYER_TOP);

using PaintList = TList<FrameContentPart, &FrameContentPart::paintLink>;
static PaintList s_stale;
static PaintList s_staleNext;  // with the next picture
static TList<FrameContentPart, &FrameContentPart::placeLink> s_moved;

static struct {
    Frame * frame = nullptr;
    u32 layers = 0;
} s_painting;

// --- what is stale

void FrameContentInvalidate(Frame * frame, u32 layers) {
    if (!VERIFY(layers)) return;
    FrameContentPart & content = frame->content;
    content.stale |= layers;
    content.paintLink.Unlink();
    (s_painting.frame == frame ? s_staleNext : s_stale).LinkTail(&content);
}

void FrameContentClear(FrameId id) {
    if (Frame * frame = FrameFromId(id)) FrameContentInvalidate(frame, FRAME_LAYERS_ALL);
}

void FrameContentClearLayers(FrameId id, u32 layers) {
    if (Frame * frame = FrameFromId(id)) FrameContentInvalidate(frame, layers & FRAME_LAYERS_ALL);
}

static void InvalidateSubtree(Frame * frame) {
    FrameContentInvalidate(frame, FRAME_LAYERS_ALL);
    for (Frame * child : frame->children) InvalidateSubtree(child);
}

void FrameContentOnLayout(Frame * frame, FrameLayoutChange change) {
    if (change & FRAME_LAYOUT_RESIZED) FrameContentInvalidate(frame, FRAME_LAYERS_ALL);
    frame->content.placeLink.Unlink();
    s_moved.LinkTail(&frame->content);
}

// --- models

static void ReleaseLayers(FrameContentPart * content, u32 layers) {
    // Who keeps a model and adds it again finds it opaque, however much the frame has faded.
    const bool isFaded =
        FrameAlpha(content->effective) != 0xFF && !content->frame->Is(FRAME_STATE_OWN_OPACITY);
    u32 kept = 0, begin = 0;
    for (u32 layer = 0; layer < FRAME_CONTENT_LAYERS; ++layer) {
        const u32 end = std::exchange(content->ends[layer], kept);
        const u32 count = end - begin;
        HGrModel * models = content->models.Data() + begin;
        begin = end;
        if (!count) continue;
        if (layers >> layer & 1) {
            FrameCacheInvalidateCommands();  // which must not hold a model that goes
            for (u32 i = 0; i < count; ++i) {
                if (isFaded) GrModelSetAlpha(models[i], 0xFF);
                HandleClose(models[i]);
            }
        } else {
            MemMove(content->models.Data() + kept, models, count * sizeof(*models));
            kept += count;
        }
        content->ends[layer] = kept;
    }
    content->models.SetCount(kept);
}

void FrameLayerAdd(Frame * frame, FrameLayer layer, HGrModel model) {
    if (!VERIFY(model)) return;
    if (!VERIFY(layer < FRAME_CONTENT_LAYERS) ||
        !VERIFY(frame == s_painting.frame && (s_painting.layers & FrameLayerBit(layer))))
        return HandleClose(model);
    FrameContentPart & content = frame->content;
    const u8 alpha = FrameAlpha(content.effective);
    if (alpha != 0xFF && !frame->Is(FRAME_STATE_OWN_OPACITY)) GrModelSetAlpha(model, alpha);
    if (layer == FRAME_LAYER_CARET && !FrameShowsCaret(frame)) GrModelSetVisible(model, false);
    content.models.Insert(content.ends[layer], model);
    for (u32 i = layer; i < FRAME_CONTENT_LAYERS; ++i) ++content.ends[i];
    FrameCacheInvalidateCommands();
}

// --- placing

// Layers are placed by the transforms of their clip rectangle, in runs that lie side by side.
static void PlaceLayers(Frame * frame, FrameClip clip, u32 layers) {
    FrameContentPart & content = frame->content;
    const Rect2f rect = FrameGetClip(frame, clip);
    if (rect != content.clips[clip]) FrameCacheInvalidateCommands();
    content.clips[clip] = rect;
    bool isPushed = false;
    for (u32 layer = 0; layer < FRAME_CONTENT_LAYERS; ++layer) {
        const u32 begin = content.Begin(layer), count = content.ends[layer] - begin;
        if (!count || !(layers >> layer & 1)) continue;
        if (!isPushed) FramePushTransforms(frame, clip);
        isPushed = true;
        GrModelsCaptureTransform(count, content.models.Data() + begin);
    }
    if (isPushed) FramePopTransforms();
}

static void Place(Frame * frame, u32 layers) {
    PlaceLayers(frame, FRAME_CLIP_OUTER, layers & OUTER_LAYERS);
    PlaceLayers(frame, FRAME_CLIP_CLIENT, layers & ~OUTER_LAYERS);
    if (layers & FrameLayerBit(FRAME_LAYER_BACKGROUND)) FrameShadePlace(frame);
}

// --- painting

static void AskForContent(Frame * frame, u32 layers) {
    const Rect2f & client = frame->client;
    const Rect2f outer = MathRectAdd(frame->outer, {-client.x0, -client.y0, -client.x0, -client.y0});
    if (layers & FrameLayerBit(FRAME_LAYER_BACKGROUND)) {
        FrameSend<FrameMsgContentRequest>(frame, {0, 0, outer, FRAME_LAYER_BACKGROUND, nullptr});
        if (frame->IsDead()) return;
    }
    const Coord2f size = {client.x1 - client.x0, client.y1 - client.y0};
    const FrameElements elements = FrameGetElements(frame);
    FrameSend<FrameMsgDraw>(
        frame, {layers, size, {0, 0, size.x, size.y}, outer, elements.pressed, elements.hovered});
}

static void Paint(Frame * frame) {
    FrameContentPart & content = frame->content;
    if (!FrameIsVisible(frame) || MathRectIsEmpty(frame->outer))
        return ReleaseLayers(&content, FRAME_LAYERS_ALL);  // it is painted when it is seen again
    const u32 layers = std::exchange(content.stale, 0);
    ReleaseLayers(&content, layers);
    s_painting = {frame, layers};
    AskForContent(frame, layers);
    s_painting = {};
    if (frame->IsDead()) return;
    Place(frame, layers);
    if (content.stale)
        LogMsgAt(LOG_NOTICE, __FILE__, __LINE__, "Frame: Cyclical model invalidation detected (layers:%u)",
                 content.stale);
}

void FrameContentUpdate(f32 seconds) {
    s_stale.Splice(s_staleNext);
    for (u32 round = 0; round < MOST_ROUNDS && !s_stale.IsEmpty(); ++round) {
        PaintList due;
        due.Splice(s_stale);
        while (FrameContentPart * content = due.PopHead()) Paint(content->frame);
    }
    while (FrameContentPart * content = s_moved.PopHead()) Place(content->frame, FRAME_LAYERS_ALL);
    FrameOpacityUpdate(seconds);
    FrameCaretUpdate(seconds);
    FrameShadesUpdate(seconds);
}

// --- a frame's life

void FrameContentOnCreate(Frame * frame) {
    frame->content.frame = frame;
    s_stale.LinkTail(&frame->content);
}

void FrameContentOnClassStack(Frame * frame) {
    if (frame->parent && !frame->IsOnTop())
        frame->content.effective = frame->content.opacity * frame->parent->content.effective;
    if (frame->Has(FRAME_STYLE_MODAL)) FrameShadeCreate(frame);
}

void FrameContentOnState(Frame * frame, u32 changed) {
    if (changed & FRAME_STATE_FOCUS) FrameCaretOnFocus(frame);
    if (FrameChangedVisibility(frame, changed)) InvalidateSubtree(frame);
}

void FrameContentOnDestroy(Frame * frame) {
    FrameContentPart & content = frame->content;
    ReleaseLayers(&content, FRAME_LAYERS_ALL);
    for (TLink * link : {&content.paintLink, &content.placeLink, &content.fadeLink}) link->Unlink();
    FrameCaretForget(frame);
    FrameShadeDestroy(frame);
}
