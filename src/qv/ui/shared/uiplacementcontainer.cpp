#include "qv/ui/shared/uiplacementcontainer.h"
#include "engine/controls/ctlinstance.h"
#include "qv/ui/uiapi.h"

namespace {

class Container final : public CtlInstance {
public:
    void OnMessage(const FrameMsg & msg);

    FrameId Add(const UiPlacementItem & item) const {
        return FrameCreate(Id(), item.styles | FRAME_STYLE_SIZED, item.childCode, item.proc, item.param);
    }
    void Remove(u32 childCode) const {
        if (VERIFY(Find(childCode))) FrameDestroy(Find(childCode));
    }
    FrameId Find(u32 childCode) const { return FrameGetChild(Id(), childCode); }

private:
    void OnMoved(const FrameMsgMoved & moved);
    void PlaceItems(const Coord2f & containerSize) const;

    FrameAnchors m_anchors = FRAME_ANCHOR_NONE;
};

}  // namespace

void Container::OnMoved(const FrameMsgMoved & moved) {
    const FrameAnchors anchors = UiCalcPlacementAnchor(moved.position, moved.size, moved.parentSize);
    if (CtlSetIfChanged(&m_anchors, anchors)) FrameInvalidateLayout(Id());
}

static f32 CalcPosition(f32 containerSize, f32 itemSize, bool isAtStart, bool isAtEnd) {
    return isAtStart ? 0 : isAtEnd ? containerSize - itemSize : (containerSize - itemSize) / 2;
}

void Container::PlaceItems(const Coord2f & containerSize) const {
    for (const FrameId item : FrameGetChildren(Id())) {
        const Coord2f itemSize = FrameCalcSize(item, containerSize);
        FrameSetRect(item,
                     {CalcPosition(containerSize.x, itemSize.x, m_anchors & FRAME_ANCHOR_LEFT,
                                   m_anchors & FRAME_ANCHOR_RIGHT),
                      CalcPosition(containerSize.y, itemSize.y, m_anchors & FRAME_ANCHOR_BOTTOM,
                                   m_anchors & FRAME_ANCHOR_TOP)},
                     itemSize);
    }
}

void Container::OnMessage(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgCreate::ID: FrameIgnoreMouse(Id()); break;
    case FrameMsgMoved::ID: OnMoved(msg.Data<FrameMsgMoved>()); break;
    case FrameMsgSize::ID: PlaceItems(msg.Data<FrameMsgSize>().size); break;
    case FrameMsgMeasure::ID: msg.Data<FrameMsgMeasure>().size = msg.Data<FrameMsgMeasure>().limit; break;
    }
    FrameCallBaseProc(msg);
}

void UiPlacementContainerProc(const FrameMsg & msg) { CtlInstanceProc<Container>(msg); }

FrameId UiPlacementContainerAddItem(FrameId container, const UiPlacementItem & item) {
    return CtlCall(container, &Container::Add, item);
}
void UiPlacementContainerRemoveItem(FrameId container, u32 childCode) {
    CtlCall(container, &Container::Remove, childCode);
}
FrameId UiPlacementContainerGetItem(FrameId container, u32 childCode) {
    return CtlCall(container, &Container::Find, childCode);
}
