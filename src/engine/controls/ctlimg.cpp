#include "engine/controls/ctlimg.h"
#include "base/rtl/array.h"
#include "engine/controls/ctlinstance.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/view/grtrans.h"
#include <algorithm>

namespace {

class CtlImg : public CtlInstance {
public:
    ~CtlImg() { HandleCloseSafe(m_image.material); }
    void OnMessage(const FrameMsg & msg);

    void Set(const CtlImage & image);
    void SetTransforms(u32 count, const CtlImgTransform * transforms) {
        m_transforms.Clear();
        m_transforms.AddArray(transforms, count);
        FrameContentClear(Id());
    }
    Coord2f ToFrame(const Coord2f & texel) const {
        return {m_place.x0 + texel.x * (m_place.x1 - m_place.x0),
                m_place.y0 + (1 - texel.y) * (m_place.y1 - m_place.y0)};
    }
    Coord2f ToImage(const Coord2f & point) const {
        if (MathRectIsEmpty(m_place)) return {0, 0};
        return {(point.x - m_place.x0) / (m_place.x1 - m_place.x0),
                1 - (point.y - m_place.y0) / (m_place.y1 - m_place.y0)};
    }

private:
    void Draw(const Coord2f & size);
    Coord2f Measure(const Coord2f & limit) const;

    CtlImage m_image;
    Rect2f m_place = {};  // of the whole image, as it was last drawn
    TArray<CtlImgTransform> m_transforms;
};

}  // namespace

void CtlImg::Set(const CtlImage & image) {
    const HGrMaterial material = image.material ? HandleDuplicate(image.material) : nullptr;
    HandleCloseSafe(m_image.material);
    m_image = image;
    m_image.material = material;
    FrameContentClear(Id());
    FrameRecalcSize(Id());
}

// --- fitting ------------------------------------------------------------------------------------------

namespace {

struct Fit {
    Rect2f drawn;
    Rect2f whole;  // where the image would lie if nothing of it were cut
    FrameUvRect texels;
};

}  // namespace

// The image keeps its sides' ratio: one side fits the frame, the other is shorter or longer.
static Fit CalcFit(const CtlImage & image, const Coord2f & size, u32 styles) {
    constexpr u32 FITS = CTLIMG_STYLE_COVER | CTLIMG_STYLE_COVER_ORIGIN | CTLIMG_STYLE_CONTAIN;
    const Rect2f frame = {0, 0, size.x, size.y};
    Fit fit = {frame, frame, image.texels};
    if (!(styles & FITS) || !(image.size.x > 0 && image.size.y > 0 && size.x > 0 && size.y > 0)) return fit;
    const bool isContained = !(styles & (CTLIMG_STYLE_COVER | CTLIMG_STYLE_COVER_ORIGIN));
    const f32 x = size.x / image.size.x, y = size.y / image.size.y;
    const f32 scale = isContained ? std::min(x, y) : std::max(x, y);
    const Coord2f whole = {image.size.x * scale, image.size.y * scale};
    const f32 share = isContained || (styles & CTLIMG_STYLE_COVER) ? 0.5f : 0;  // of what is over, before it
    const Coord2f start = {(size.x - whole.x) * share, (size.y - whole.y) * (1 - share)};
    fit.whole = MathRectFromPosSize(start, whole);
    if (isContained) {
        fit.drawn = fit.whole;
        return fit;
    }
    const Coord2f part = {size.x / whole.x, size.y / whole.y};
    fit.texels.position.x += fit.texels.size.x * (1 - part.x) * share;
    fit.texels.position.y += fit.texels.size.y * (1 - part.y) * share;
    fit.texels.size = {fit.texels.size.x * part.x, fit.texels.size.y * part.y};
    return fit;
}

void CtlImg::Draw(const Coord2f & size) {
    if (!m_image.material) return;
    const Fit fit = CalcFit(m_image, size, FrameTestStyles(Id(), ~0u));
    HGrModel model = nullptr;
    m_place = fit.whole;
    FrameContentAddMaterial(Id(), fit.drawn, m_image.material, fit.texels, FRAME_LAYER_IMAGE, &model);
    if (!model) return;
    for (const CtlImgTransform & transform : m_transforms) {
        const GrTransformScope<GR_TRANSFORM_TEXTURE> scope;
        GrTransformMultiply(GR_TRANSFORM_TEXTURE, transform.rows);
        GrModelSetTexTransform(model, transform.layer);
    }
    HandleClose(model);
}

Coord2f CtlImg::Measure(const Coord2f & limit) const {
    Coord2f size = m_image.size;
    if (size.x > limit.x) size = {limit.x, size.y * limit.x / size.x};
    if (size.y > limit.y) size = {size.x * limit.y / size.y, limit.y};
    return size;
}

// --- messages -----------------------------------------------------------------------------------------

void CtlImg::OnMessage(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgCreate::ID:
        FrameIgnoreMouse(Id());
        if (const auto * image = msg.Data<FrameMsgCreate>().param.As<CtlImage>()) Set(*image);
        return;
    case FrameMsgDraw::ID:
        if (msg.Data<FrameMsgDraw>().Has(FRAME_LAYER_IMAGE)) Draw(msg.Data<FrameMsgDraw>().size);
        return;
    case FrameMsgMeasure::ID:
        msg.Data<FrameMsgMeasure>().size = Measure(msg.Data<FrameMsgMeasure>().limit);
        return;
    case FrameMsgMouseFocus::ID:
    case FrameMsgMouseDown::ID:
    case FrameMsgDragEnd::ID: return CtlImgNotifyMouse(msg);
    }
}

void CtlImgNotifyMouse(const FrameMsg & msg) {
    if (const auto * focus = msg.As<FrameMsgMouseFocus>())
        FrameNotify(msg.frame, HoverChanged{focus->hasFocus});
    if (const auto * mouse = msg.As<FrameMsgMouseDown>()) FrameNotify(msg.frame, MousePressed{*mouse});
    if (const auto * drag = msg.As<FrameMsgDragEnd>()) FrameNotify(msg.frame, DragEnded{*drag});
}

void CtlImgProc(const FrameMsg & msg) { CtlInstanceProc<CtlImg>(msg); }

void CtlImgSetImage(FrameId img, const CtlImage & image) { CtlCall(img, &CtlImg::Set, image); }
void CtlImgSetTexTransforms(FrameId img, u32 count, const CtlImgTransform * transforms) {
    if (VERIFY(!count || transforms)) CtlCall(img, &CtlImg::SetTransforms, count, transforms);
}
Coord2f CtlImgMapToFrame(FrameId img, const Coord2f & texel) { return CtlCall(img, &CtlImg::ToFrame, texel); }
Coord2f CtlImgMapToImage(FrameId img, const Coord2f & point) { return CtlCall(img, &CtlImg::ToImage, point); }
