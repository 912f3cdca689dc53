// Functions that add content to the layers of a frame: images, colours, text and models.
#include "engine/frame/draw/frcontent.h"
#include "engine/frame/draw/frmodel.h"
#include <cmath>

// Neither infinite nor NaN coordinates can be aligned to pixels or turned into vertices.
static bool IsFinite(const Rect2f & rect) {
    return std::isfinite(rect.x0) && std::isfinite(rect.y0) && std::isfinite(rect.x1) &&
           std::isfinite(rect.y1);
}

// Calls `createModel` with the rectangle aligned to pixels, and adds the model that it returns.
template <class CreateModel>
static void AddModel(FrameId id, const Rect2f & rect, FrameLayer layer, HGrModel * result,
                     const CreateModel & createModel) {
    // Cleared first, so that the caller finds null after each early return.
    if (result) *result = nullptr;
    Frame * frame = FrameFromId(id);
    if (!frame || !IsFinite(rect)) return;
    const HGrModel model = createModel(FrameRoundToPixel(rect));
    if (!VERIFY(model)) return;
    // The layer takes over `model`, so the caller gets a handle of its own, which it must close.
    // It is duplicated before the original is given away.
    if (result) *result = HandleDuplicate(model);
    FrameLayerAddModel(frame, layer, model);
}

// Art needs a filename and dimensions that are powers of two, and must not be taller than wide:
// 256 x 64 passes, 64 x 256 and 100 x 64 do not.
static bool IsValidArt(const FrameArt & art) {
    return VERIFY(art.filename) && VERIFY(MathIsPow2(art.dims.x) && MathIsPow2(art.dims.y)) &&
           VERIFY(art.dims.x >= art.dims.y);
}

void FrameContentAddArt(FrameId frame, const Rect2f & rect, const FrameArt & art,
                        const FrameArtRegion & region, FrameLayer layer, HGrModel * model) {
    // AddModel clears this too, but the checks below can return before it is called.
    if (model) *model = nullptr;
    if (!IsValidArt(art) || MathRectIsEmpty(rect)) return;
    AddModel(frame, rect, layer, model,
             [&](const Rect2f & alignedRect) { return FrameModelCreateArt(alignedRect, art, region); });
}

void FrameContentAddArtSliced(FrameId frame, const Rect2f & rect, const FrameArt & art,
                              const FrameInsets & borders, FrameLayer layer, HGrModel * model) {
    if (model) *model = nullptr;
    // Unlike in FrameContentAddArt, an empty rectangle is not turned away here, as
    // FrameModelCreateArtSliced has its own rules for small and flipped ones.
    if (!IsValidArt(art)) return;
    AddModel(frame, rect, layer, model, [&](const Rect2f & alignedRect) {
        return FrameModelCreateArtSliced(alignedRect, art, borders);
    });
}

void FrameContentAddArtSlicedThirds(FrameId frame, const Rect2f & rect, const FrameArt & art,
                                    FrameLayer layer, HGrModel * model) {
    // Borders are in texture pixels and keep that size on the screen. Art of 64 x 64 gets borders
    // of about 21.3, and a rectangle narrower than 42.7 makes opposite borders share the space.
    const f32 x = static_cast<f32>(art.dims.x) / 3, y = static_cast<f32>(art.dims.y) / 3;
    FrameContentAddArtSliced(frame, rect, art, {x, y, x, y}, layer, model);
}

void FrameContentAddMaterial(FrameId frame, const Rect2f & rect, HGrMaterial material,
                             const FrameUvRect & uvRect, FrameLayer layer, HGrModel * model) {
    if (model) *model = nullptr;
    // The material stays with the caller, who can close it as soon as this function returns.
    if (!VERIFY(material)) return;
    AddModel(frame, rect, layer, model,
             [&](const Rect2f & alignedRect) { return FrameModelCreateQuad(alignedRect, uvRect, material); });
}

void FrameContentAddImage(FrameId frame, const Rect2f & rect, HFrameImageList list, u32 image,
                          FrameLayer layer, HGrModel * model) {
    if (model) *model = nullptr;
    FrameUvRect uvRect;
    const HGrMaterial material = FrameImageListGetTexture(list, image, &uvRect);
    // An image without a material is skipped quietly, before the VERIFY in FrameContentAddMaterial
    // can report it.
    if (!material) return;
    FrameContentAddMaterial(frame, rect, material, uvRect, layer, model);
    HandleClose(material);
}

void FrameContentAddColor(FrameId frame, const Rect2f & rect, u32 color, FrameLayer layer, HGrModel * model) {
    AddModel(frame, rect, layer, model,
             [&](const Rect2f & alignedRect) { return FrameModelCreateColor(alignedRect, color); });
}

void FrameContentAddOutline(FrameId frame, const Rect2f & rect, u32 color, u32 dashes, FrameLayer layer) {
    // The outline is one pixel thick. No handle is given out, so the caller cannot change the
    // model later.
    AddModel(frame, rect, layer, nullptr, [&](const Rect2f & alignedRect) {
        return FrameModelCreateOutline(alignedRect, FrameGetPixelSize(), color, dashes);
    });
}

void FrameContentAddModels(FrameId id, u32 count, const HGrModel * models, FrameLayer layer) {
    Frame * frame = FrameFromId(id);
    // A null array is allowed if `count` is 0. The layer gets duplicates, so the caller still owns
    // the handles in `models`.
    if (!frame || !VERIFY(!count || models)) return;
    for (u32 i = 0; i < count; ++i) FrameLayerAddModel(frame, layer, HandleDuplicate(models[i]));
}

void FrameContentAddText(FrameId id, const FrameText & text, FrameLayer layer, TArray<HGrModel> * models) {
    Frame * frame = FrameFromId(id);
    // The rectangle is not rounded here, because the layout aligns each line to pixels itself.
    if (!frame || !VERIFY(text.text) || !IsFinite(text.rect)) return;
    TArray<HGrModel> lineModels;
    FrameTextLayout(id, text, nullptr, &lineModels);
    // With `models`, the frame gets handles of its own, and the caller keeps the first ones.
    if (models) FrameContentAddModels(id, lineModels.Count(), lineModels.Data(), layer);
    // Each handle must go to exactly one owner here, as `lineModels` does not close them. `models`
    // is appended to, not cleared.
    for (const HGrModel model : lineModels) {
        if (models)
            models->Add(model);
        else
            FrameLayerAddModel(frame, layer, model);
    }
}

// --- requested parts ----------------------------------------------------------------------------------

void FrameContentRequest(FrameId id, u32 part, uptr value, const Rect2f & rect, FrameLayer layer,
                         HGrModel * model) {
    // Stays null if the frame does not exist or the receiver of the message adds nothing.
    if (model) *model = nullptr;
    if (Frame * frame = FrameFromId(id))
        FrameSend<FrameMsgContentRequest>(frame, {part, value, rect, layer, model});
}

// Fallback for content that no other handler has drawn: a plain rectangle whose colour depends
// just on the layer. `part` and `value` are ignored. The last two colours are black with an alpha
// of 0x20, so what lies below shows through.
void FrameDefProc(const FrameMsg & msg) {
    static constexpr u32 COLORS[FRAME_CONTENT_LAYERS] = {0xFF000000, 0xFF202020, 0xFF808080, 0xFFFFFFFF,
                                                         0xFF808080, 0xFF808080, 0xFFFFFFFF, 0xFFFFFFFF,
                                                         0x20000000, 0x20000000};
    if (msg.id != FrameMsgContentRequest::ID) return FrameCallBaseProc(msg);
    const auto & request = msg.Data<FrameMsgContentRequest>();
    // The layer is an index into COLORS, so it must be checked first.
    if (VERIFY(request.layer < FRAME_CONTENT_LAYERS))
        FrameContentAddColor(msg.frame, request.rect, COLORS[request.layer], request.layer, request.model);
}

// Nothing may be drawn afterwards: new art or colours would fill the caches again, with no further
// flush to free them.
void FrameDrawShutdown() {
    FrameFontFlush();
    FrameArtFlush();
}
