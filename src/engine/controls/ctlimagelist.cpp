#include "engine/controls/ctlimagelist.h"
#include "engine/controls/ctlinstance.h"

namespace {

class CtlImageList : public CtlInstance {
public:
    ~CtlImageList() { HandleCloseSafe(m_image.list); }
    void OnMessage(const FrameMsg & msg);

    void SetImage(const CtlListImage & image);
    void SetIndex(u32 index);
    CtlListImage Image() const { return m_image; }

private:
    bool HasImage() const { return m_image.list && m_image.imageIndex != CtlListImage().imageIndex; }

    CtlListImage m_image;
};

}  // namespace

void CtlImageList::SetImage(const CtlListImage & image) {
    const HFrameImageList list = image.list ? HandleDuplicate(image.list) : nullptr;
    HandleCloseSafe(m_image.list);
    m_image = {list, image.imageIndex};
    FrameContentClearLayers(Id(), FrameLayerBit(FRAME_LAYER_IMAGE));  // causes a redraw
}

void CtlImageList::SetIndex(u32 index) {
    if (!VERIFY(m_image.list)) return;
    m_image.imageIndex = index;
    FrameContentClearLayers(Id(), FrameLayerBit(FRAME_LAYER_IMAGE));  // causes a redraw
}

void CtlImageList::OnMessage(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgCreate::ID:
        FrameIgnoreMouse(Id());
        if (const auto * image = msg.Data<FrameMsgCreate>().param.As<CtlListImage>()) SetImage(*image);
        break;
    case FrameMsgDraw::ID: {
        const auto & draw = msg.Data<FrameMsgDraw>();
        if (draw.Has(FRAME_LAYER_IMAGE) && HasImage())
            FrameContentAddImage(Id(), draw.clientRect, m_image.list, m_image.imageIndex, FRAME_LAYER_IMAGE);
        break;
    }
    case FrameMsgMeasure::ID: {
        const Coord2u dims = HasImage() ? FrameImageListGetDims(m_image.list) : Coord2u{0, 0};
        msg.Data<FrameMsgMeasure>().size = {static_cast<f32>(dims.x), static_cast<f32>(dims.y)};
        break;
    }
    case FrameMsgMouseFocus::ID:
    case FrameMsgMouseDown::ID:
    case FrameMsgDragEnd::ID: CtlImgNotifyMouse(msg); break;
    }
    FrameCallBaseProc(msg);
}

void CtlImageListProc(const FrameMsg & msg) { CtlInstanceProc<CtlImageList>(msg); }

void CtlImageListSetImage(FrameId control, HFrameImageList list, u32 image) {
    CtlCall(control, &CtlImageList::SetImage, CtlListImage{list, image});
}
void CtlImageListSetIndex(FrameId control, u32 image) { CtlCall(control, &CtlImageList::SetIndex, image); }
u32 CtlImageListGetIndex(FrameId control) { return CtlCall(control, &CtlImageList::Image).imageIndex; }
CtlListImage CtlImageListGetImage(FrameId control) {
    CtlListImage image = CtlCall(control, &CtlImageList::Image);
    if (image.list) image.list = HandleDuplicate(image.list);
    return image;
}
