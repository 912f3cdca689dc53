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

    void SetImage(const CtlImage & image);
    void SetTransforms(u32 count, const CtlImgTransform * transforms) {
        m_transforms.Clear();
        m_transforms.AddArray(transforms, count);
        FrameContentClear(Id());  // causes a redraw
    }
    Coord2f ImageToFramePoint(const Coord2f & uv) const {
        return {m_imageRect.x0 + uv.x * (m_imageRect.x1 - m_imageRect.x0),
                m_imageRect.y0 + (1 - uv.y) * (m_imageRect.y1 - m_imageRect.y0)};
    }
    Coord2f FrameToImagePoint(const Coord2f & point) const {
        if (MathRectIsEmpty(m_imageRect)) return {0, 0};
        return {(point.x - m_imageRect.x0) / (m_imageRect.x1 - m_imageRect.x0),
                1 - (point.y - m_imageRect.y0) / (m_imageRect.y1 - m_imageRect.y0)};
    }

private:
    void Draw(const Coord2f & size);
    Coord2f Measure(const Coord2f & limit) const;

    CtlImage m_image;
    Rect2f m_imageRect = {};  // rectangle of the complete image when it was last drawn
    TArray<CtlImgTransform> m_transforms;
};

}  // namespace

void CtlImg::SetImage(const CtlImage & image) {
    const HGrMaterial material = image.material ? HandleDuplicate(image.material) : nullptr;
    HandleCloseSafe(m_image.material);
    m_image = image;
    m_image.material = material;
    FrameContentClear(Id());  // causes a redraw
    FrameRecalcSize(Id());
}

// --- scaling ------------------------------------------------------------------------------------------

namespace {

struct ImageFit {
    Rect2f drawnRect;
    Rect2f imageRect;  // including the parts that are cut off
    FrameUvRect uvRect;
};

}  // namespace

// Keeps the aspect ratio: one side fits the frame, the other is shorter or longer.
static ImageFit CalcFit(const CtlImage & image, const Coord2f & size, u32 styles) {
    constexpr u32 FIT_STYLES = CTLIMG_STYLE_COVER | CTLIMG_STYLE_COVER_ORIGIN | CTLIMG_STYLE_CONTAIN;
    const Rect2f frameRect = {0, 0, size.x, size.y};
    ImageFit fit = {frameRect, frameRect, image.uvRect};
    if (!(styles & FIT_STYLES) || !(image.size.x > 0 && image.size.y > 0 && size.x > 0 && size.y > 0))
        return fit;
    const bool isContained = !(styles & (CTLIMG_STYLE_COVER | CTLIMG_STYLE_COVER_ORIGIN));
    const f32 scaleX = size.x / image.size.x, scaleY = size.y / image.size.y;
    const f32 scale = isContained ? std::min(scaleX, scaleY) : std::max(scaleX, scaleY);
    const Coord2f scaledSize = {image.size.x * scale, image.size.y * scale};
    // Fraction of the excess that is cut off before the image.
    const f32 alignment = isContained || (styles & CTLIMG_STYLE_COVER) ? 0.5f : 0;
    const Coord2f start = {(size.x - scaledSize.x) * alignment, (size.y - scaledSize.y) * (1 - alignment)};
    fit.imageRect = MathRectFromPosSize(start, scaledSize);
    if (isContained) {
        fit.drawnRect = fit.imageRect;
        return fit;
    }
    const Coord2f visibleFraction = {size.x / scaledSize.x, size.y / scaledSize.y};
    fit.uvRect.position.x += fit.uvRect.size.x * (1 - visibleFraction.x) * alignment;
    fit.uvRect.position.y += fit.uvRect.size.y * (1 - visibleFraction.y) * alignment;
    fit.uvRect.size = {fit.uvRect.size.x * visibleFraction.x, fit.uvRect.size.y * visibleFraction.y};
    return fit;
}

void CtlImg::Draw(const Coord2f & size) {
    if (!m_image.material) return;
    const ImageFit fit = CalcFit(m_image, size, FrameTestStyles(Id(), FRAME_ALL_STYLES));
    HGrModel model = nullptr;
    m_imageRect = fit.imageRect;
    FrameContentAddMaterial(Id(), fit.drawnRect, m_image.material, fit.uvRect, FRAME_LAYER_IMAGE, &model);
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
        if (const auto * image = msg.Data<FrameMsgCreate>().param.As<CtlImage>()) SetImage(*image);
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

void CtlImgSetImage(FrameId img, const CtlImage & image) { CtlCall(img, &CtlImg::SetImage, image); }
void CtlImgSetTexTransforms(FrameId img, u32 count, const CtlImgTransform * transforms) {
    if (VERIFY(!count || transforms)) CtlCall(img, &CtlImg::SetTransforms, count, transforms);
}
Coord2f CtlImgMapToFrame(FrameId img, const Coord2f & uv) {
    return CtlCall(img, &CtlImg::ImageToFramePoint, uv);
}
Coord2f CtlImgMapToImage(FrameId img, const Coord2f & point) {
    return CtlCall(img, &CtlImg::FrameToImagePoint, point);
}
