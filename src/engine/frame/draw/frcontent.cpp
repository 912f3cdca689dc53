// The content layers of frames. Code that changes something invalidates layers. Once per tick, their models are
// released, and the frame is asked for new ones. If a frame only moves, it keeps its models, and their transforms are
// updated.
#include "engine/frame/draw/frcontent.h"
#include "base/rtl/log.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/view/grtrans.h"
#include <utility>

// Limits the passes per tick, because frames can keep invalidating each other. The rest follows in the next tick.
static constexpr u32 MAX_PASSES = 10;

// Layers that cover the whole frame, not only the client area.
static constexpr u32 OUTER_LAYERS = FrameLayerBit(FRAME_LAYER_BACKGROUND) |
                                    FrameLayerBit(FRAME_LAYER_BACKGROUND_2) |
                                    FrameLayerBit(FRAME_LAYER_BACKGROUND_3) |
                                    FrameLayerBit(FRAME_LAYER_TITLE) | FrameLayerBit(FRAME_LAYER_TOP);

using InvalidList = TList<FrameContentPart, &FrameContentPart::invalidLink>;
static InvalidList s_invalidContents;
static InvalidList s_invalidNextTick;  // frames that invalidated themselves during their rebuild
static TList<FrameContentPart, &FrameContentPart::movedLink> s_movedContents;

// The frame that is being rebuilt, and its invalid layers. Only these accept models.
static struct {
    Frame * frame = nullptr;
    u32 layerMask = 0;
} s_rebuild;

// --- invalidation

void FrameContentInvalidate(Frame * frame, u32 layerMask) {
    if (!VERIFY(layerMask)) return;
    FrameContentPart & content = frame->content;
    content.invalidLayers |= layerMask;
    content.invalidLink.Unlink();
    (s_rebuild.frame == frame ? s_invalidNextTick : s_invalidContents).LinkTail(&content);
}

void FrameContentClear(FrameId id) {
    if (Frame * frame = FrameFromId(id)) FrameContentInvalidate(frame, FRAME_LAYERS_ALL);
}

void FrameContentClearLayers(FrameId id, u32 layerMask) {
    if (Frame * frame = FrameFromId(id)) FrameContentInvalidate(frame, layerMask & FRAME_LAYERS_ALL);
}

static void InvalidateSubtree(Frame * frame) {
    FrameContentInvalidate(frame, FRAME_LAYERS_ALL);
    for (Frame * child : frame->children) InvalidateSubtree(child);
}

void FrameContentOnLayout(Frame * frame, FrameLayoutChange change) {
    if (change & FRAME_LAYOUT_RESIZED) FrameContentInvalidate(frame, FRAME_LAYERS_ALL);
    frame->content.movedLink.Unlink();
    s_movedContents.LinkTail(&frame->content);
}

// --- models

static void ReleaseModels(FrameContentPart * content, u32 layerMask) {
    // The owner may keep a model and use it again, so the alpha value of the fade must not remain in it.
    const bool isFaded = FrameOpacityToAlpha(content->effectiveOpacity) != 0xFF &&
                         !content->frame->Is(FRAME_STATE_OWN_OPACITY);
    u32 keptModelCount = 0, begin = 0;
    for (u32 layer = 0; layer < FRAME_CONTENT_LAYERS; ++layer) {
        const u32 end = std::exchange(content->layerEnds[layer], keptModelCount);
        const u32 count = end - begin;
        HGrModel * models = content->models.Data() + begin;
        begin = end;
        if (!count) continue;
        if (layerMask >> layer & 1) {
            FrameCacheInvalidateCommands();  // it must not contain released models
            for (u32 i = 0; i < count; ++i) {
                if (isFaded) GrModelSetAlpha(models[i], 0xFF);
                HandleClose(models[i]);
            }
        } else {
            MemMove(content->models.Data() + keptModelCount, models, count * sizeof(*models));
            keptModelCount += count;
        }
        content->layerEnds[layer] = keptModelCount;
    }
    content->models.SetCount(keptModelCount);
}

void FrameLayerAddModel(Frame * frame, FrameLayer layer, HGrModel model) {
    if (!VERIFY(model)) return;
    if (!VERIFY(layer < FRAME_CONTENT_LAYERS) ||
        !VERIFY(frame == s_rebuild.frame && (s_rebuild.layerMask & FrameLayerBit(layer))))
        return HandleClose(model);
    FrameContentPart & content = frame->content;
    const u8 alpha = FrameOpacityToAlpha(content.effectiveOpacity);
    if (alpha != 0xFF && !frame->Is(FRAME_STATE_OWN_OPACITY)) GrModelSetAlpha(model, alpha);
    if (layer == FRAME_LAYER_CARET && !FrameIsCaretVisible(frame)) GrModelSetVisible(model, false);
    content.models.Insert(content.layerEnds[layer], model);
    for (u32 i = layer; i < FRAME_CONTENT_LAYERS; ++i) ++content.layerEnds[i];
    FrameCacheInvalidateCommands();
}

// --- transforms

// Stores the current transforms of the frame in the models of these layers.
static void UpdateLayerTransforms(Frame * frame, FrameClip clip, u32 layerMask) {
    FrameContentPart & content = frame->content;
    const Rect2f rect = FrameGetClip(frame, clip);
    if (rect != content.clips[clip]) FrameCacheInvalidateCommands();
    content.clips[clip] = rect;
    bool isPushed = false;
    for (u32 layer = 0; layer < FRAME_CONTENT_LAYERS; ++layer) {
        const u32 begin = content.LayerBegin(layer), count = content.layerEnds[layer] - begin;
        if (!count || !(layerMask >> layer & 1)) continue;
        if (!isPushed) FramePushTransforms(frame, clip);
        isPushed = true;
        GrModelsCaptureTransform(count, content.models.Data() + begin);
    }
    if (isPushed) FramePopTransforms();
}

static void UpdateTransforms(Frame * frame, u32 layerMask) {
    UpdateLayerTransforms(frame, FRAME_CLIP_OUTER, layerMask & OUTER_LAYERS);
    UpdateLayerTransforms(frame, FRAME_CLIP_CLIENT, layerMask & ~OUTER_LAYERS);
    if (layerMask & FrameLayerBit(FRAME_LAYER_BACKGROUND)) FrameBackdropUpdateTransform(frame);
}

// --- rebuilding

static void RequestContent(Frame * frame, u32 layerMask) {
    constexpr u32 BACKGROUND_PART = 0;
    const Rect2f & client = frame->client;
    const Rect2f outer = MathRectAdd(frame->outer, {-client.x0, -client.y0, -client.x0, -client.y0});
    if (layerMask & FrameLayerBit(FRAME_LAYER_BACKGROUND)) {
        FrameSend<FrameMsgContentRequest>(frame, {.part = BACKGROUND_PART,
                                                  .value = 0,
                                                  .rect = outer,
                                                  .layer = FRAME_LAYER_BACKGROUND,
                                                  .model = nullptr});
        if (frame->IsDestroyed()) return;
    }
    const Coord2f size = {client.x1 - client.x0, client.y1 - client.y0};
    const FrameElements elements = FrameGetElements(frame);
    FrameSend<FrameMsgDraw>(frame, {.layers = layerMask,
                                    .size = size,
                                    .clientRect = {0, 0, size.x, size.y},
                                    .outerRect = outer,
                                    .pressedElement = elements.pressed,
                                    .hoveredElement = elements.hovered});
}

static void RebuildLayers(Frame * frame) {
    FrameContentPart & content = frame->content;
    if (!FrameIsVisible(frame) || MathRectIsEmpty(frame->outer))
        return ReleaseModels(&content, FRAME_LAYERS_ALL);  // rebuilt when the frame becomes visible again
    const u32 layerMask = std::exchange(content.invalidLayers, 0);
    ReleaseModels(&content, layerMask);
    s_rebuild = {frame, layerMask};
    RequestContent(frame, layerMask);
    s_rebuild = {};
    if (frame->IsDestroyed()) return;
    UpdateTransforms(frame, layerMask);
    if (content.invalidLayers)
        LogMsgAt(LOG_NOTICE, __FILE__, __LINE__, "Frame: Cyclical model invalidation detected (layers:%u)",
                 content.invalidLayers);
}

void FrameContentUpdate(f32 seconds) {
    s_invalidContents.Splice(s_invalidNextTick);
    for (u32 pass = 0; pass < MAX_PASSES && !s_invalidContents.IsEmpty(); ++pass) {
        InvalidList contents;
        contents.Splice(s_invalidContents);
        while (FrameContentPart * content = contents.PopHead()) RebuildLayers(content->frame);
    }
    while (FrameContentPart * content = s_movedContents.PopHead())
        UpdateTransforms(content->frame, FRAME_LAYERS_ALL);
    FrameOpacityUpdate(seconds);
    FrameCaretUpdate(seconds);
    FrameBackdropsUpdate(seconds);
}

// --- creation, state changes and destruction

void FrameContentOnCreate(Frame * frame) {
    frame->content.frame = frame;
    s_invalidContents.LinkTail(&frame->content);
}

void FrameContentOnClassStackBuilt(Frame * frame) {
    if (frame->parent && !frame->IsPopupOrOverlay())
        frame->content.effectiveOpacity = frame->content.opacity * frame->parent->content.effectiveOpacity;
    if (frame->Has(FRAME_STYLE_MODAL)) FrameBackdropCreate(frame);
}

void FrameContentOnStateChange(Frame * frame, u32 changedStates) {
    if (changedStates & FRAME_STATE_FOCUS) FrameCaretOnFocus(frame);
    if (FrameChangedVisibility(frame, changedStates)) InvalidateSubtree(frame);
}

void FrameContentOnDestroy(Frame * frame) {
    FrameContentPart & content = frame->content;
    ReleaseModels(&content, FRAME_LAYERS_ALL);
    for (TLink * link : {&content.invalidLink, &content.movedLink, &content.fadeLink}) link->Unlink();
    FrameCaretRelease(frame);
    FrameBackdropDestroy(frame);
}
