#include "qv/ui/shared/uistartmenuicon.h"
#include "base/rtl/owner.h"
#include "engine/controls/ctlinstance.h"
#include "engine/controls/view/ctldragmodel.h"
#include "engine/frame/draw/frmodel.h"
#include "engine/frame/input/frdrag.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/view/grtrans.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/shared/uidrag.h"
#include "qv/ui/uiart.h"
#include "qv/ui/uitip.h"

namespace {

constexpr u32 CELLS_PER_ICON = 4;  // normal, hovered, pressed, both
constexpr u32 PRESSED_CELL = 2;

class Icon final : public CtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) {
        query.baseProc = UiCtlBtnProc;
        query.baseParam = nullptr;  // no caption
        *query.styles |= CTLBTN_STYLE_PLAIN;
    }
    void OnMessage(const FrameMsg & msg);

    HGrModel CreateModel(const Coord2f & size, const Coord2f & offset) const;
    void SetOpen(bool isOpen) {
        m_isOpen = isOpen;
        FrameContentClear(Id());  // causes a redraw
    }

private:
    void OnCreate(FrameParam item);
    void OnHoverChanged(bool isHovered);
    void OnMouseMove(const FrameMouse & mouse);
    void OnDragEnd(const FrameDrag & drag);
    void UpdateTipPlacement(const FrameMsgMoved & moved) const;
    void Draw(const Coord2f & size) const;

    StartMenuItem m_item = START_MENU_ITEMS;
    bool m_isOpen = false;
    Coord2f m_pressPoint = {};
    bool m_isDragged = false;
};

UiArtList s_icons(SKIN_START_MENU);

}  // namespace

static u32 GetFirstCell(StartMenuItem item) {
    // Indexed by menu item.
    static constexpr u8 ICON_INDICES[START_MENU_ITEMS] = {2,  0,  3,  9,  8,  7,  17, 1, 6,
                                                          12, 14, 15, 11, 13, 13, 5,  10};
    return ICON_INDICES[item] * CELLS_PER_ICON;
}

void Icon::OnCreate(FrameParam param) {
    if (!VERIFY(param.Is<StartMenuItem>())) return;
    m_item = *param.As<StartMenuItem>();
    FrameSetMouseFlags(Id(), FRAME_MOUSE_DROP);
    if (!FrameTestStyles(Id(), START_MENU_ICON_NO_TIP)) UiTipSet(Id(), StartMenuItemGetText(m_item));
}

void Icon::Draw(const Coord2f & size) const {
    constexpr f32 CELL_SIZE = 24, ICON_SIZE = 21, OFFSET_Y = 3;
    if (m_item >= START_MENU_ITEMS) return;
    const bool isHovered = FrameHasMouseFocus(Id()) || FrameHasFocus(Id()) || m_isOpen;
    s_icons.Draw(Id(), {0, -OFFSET_Y, size.x * CELL_SIZE / ICON_SIZE, size.y},
                 GetFirstCell(m_item) + (CtlBtnIsPushed(Id()) ? PRESSED_CELL : 0) + isHovered,
                 FRAME_LAYER_IMAGE);
}

// --- dragging -----------------------------------------------------------------------------------------

// Leaves out the edge of the cell, which is a shadow.
HGrModel Icon::CreateModel(const Coord2f & size, const Coord2f & offset) const {
    constexpr f32 ICON_FRACTION = 0.875f;
    FrameUvRect uvRect;
    if (m_item >= START_MENU_ITEMS) return nullptr;
    const HandleOwner<HGrMaterial> material =
        FrameImageListGetTexture(s_icons.Get(), GetFirstCell(m_item), &uvRect);
    if (!material) return nullptr;
    uvRect.size = {uvRect.size.x * ICON_FRACTION, uvRect.size.y * ICON_FRACTION};
    return FrameModelCreateQuad({-offset.x, -offset.y, size.x - offset.x, size.y - offset.y}, uvRect,
                                material);
}

void Icon::OnMouseMove(const FrameMouse & mouse) {
    constexpr f32 MIN_DRAG_DISTANCE = 8, SIDE = 24;
    constexpr Coord2f SIZE = {SIDE, SIDE}, CENTRE = {SIDE / 2, SIDE / 2};
    const f32 deltaX = mouse.point.x - m_pressPoint.x, deltaY = mouse.point.y - m_pressPoint.y;
    if (m_isDragged || !(mouse.buttons & 1u << FRAME_BUTTON_LEFT) ||
        deltaX * deltaX + deltaY * deltaY < MIN_DRAG_DISTANCE * MIN_DRAG_DISTANCE)
        return;
    const HandleOwner<HGrModel> model = CreateModel(SIZE, {0, 0});
    m_isDragged = true;
    FrameDragImageCreate(FRAME_STYLE_NONE, CtlDragModelProc, model.Get(), SIZE, CENTRE);
    FrameDragStart(Id(),
                   {.type = START_MENU_DRAG_ICON, .data = reinterpret_cast<const void *>(uptr{m_item})});
    FrameDragIgnoreWindows();
}

void Icon::OnDragEnd(const FrameDrag & drag) {
    constexpr f32 HALF_SIZE = 12;
    FrameClearCursor(Id());
    const Coord2f corner =
        FrameMapPoint(Id(), {drag.point.x - HALF_SIZE, drag.point.y - HALF_SIZE}, FRAME_ROOT);
    if (drag.result == START_MENU_DRAG_ICON) Notify(StartMenuIconMoved{corner});
    if (drag.result == START_MENU_DRAG_LINE) Notify(StartMenuIconRemoved{});
}

void Icon::OnHoverChanged(bool isHovered) {
    FrameContentClear(Id());  // causes a redraw
    if (FrameTestStyles(Id(), START_MENU_ICON_MOVABLE)) UiDragSetHoverCursor(Id(), isHovered);
    Notify(HoverChanged{isHovered});
}

// Opens the tip towards the centre of the parent.
void Icon::UpdateTipPlacement(const FrameMsgMoved & moved) const {
    const bool isInLeftHalf = moved.position.x <= moved.parentSize.x / 2;
    const bool isInLowerHalf = moved.position.y <= moved.parentSize.y / 2;
    const auto side = isInLeftHalf ? FRAME_TIP_LEFT : FRAME_TIP_RIGHT;
    FrameSetTipPlacement(Id(), side | (isInLowerHalf ? FRAME_TIP_TOP : FRAME_TIP_BOTTOM),
                         side | (isInLowerHalf ? FRAME_TIP_BOTTOM : FRAME_TIP_TOP));
}

// --- messages -----------------------------------------------------------------------------------------

void Icon::OnMessage(const FrameMsg & msg) {
    constexpr f32 ICON_SIZE = 24;
    switch (msg.id) {
    case FrameMsgCreate::ID: OnCreate(msg.Data<FrameMsgCreate>().param); break;
    case FrameMsgContentRequest::ID: return;  // no button background
    case FrameMsgInsets::ID: return;
    case FrameMsgDraw::ID:
        if (msg.Data<FrameMsgDraw>().Has(FRAME_LAYER_IMAGE)) Draw(msg.Data<FrameMsgDraw>().size);
        break;
    case FrameMsgMeasure::ID: msg.Data<FrameMsgMeasure>().size = {ICON_SIZE, ICON_SIZE}; return;
    case FrameMsgMoved::ID: UpdateTipPlacement(msg.Data<FrameMsgMoved>()); break;
    case FrameMsgMouseFocus::ID: OnHoverChanged(msg.Data<FrameMsgMouseFocus>().hasFocus); break;
    case FrameMsgMouseDown::ID:
        m_pressPoint = msg.Data<FrameMsgMouseDown>().point;
        m_isDragged = false;
        break;
    case FrameMsgMouseMove::ID: OnMouseMove(msg.Data<FrameMsgMouseMove>()); break;
    case FrameMsgDragMove::ID: UiDragSetDropCursor(Id(), msg.Data<FrameMsgDragMove>().result); break;
    case FrameMsgDragEnd::ID: OnDragEnd(msg.Data<FrameMsgDragEnd>()); break;
    case FrameMsgDragOver::ID:
        if (msg.Data<FrameMsgDragOver>().type == START_MENU_DRAG_ICON)
            msg.Data<FrameMsgDragOver>().result = START_MENU_DRAG_ICON;
        break;
    }
    if (!IsDestroyed()) FrameCallBaseProc(msg);
}

void StartMenuIconProc(const FrameMsg & msg) {
    if (msg.id == FrameMsgClassInit::ID) return s_icons.Open();
    if (msg.id == FrameMsgClassShutdown::ID) return s_icons.Close();
    CtlInstanceProc<Icon>(msg);
}

void StartMenuIconSetOpen(FrameId icon, bool isOpen) { CtlCall(icon, &Icon::SetOpen, isOpen); }
HGrModel StartMenuIconGetModel(FrameId icon, const Coord2f & size, const Coord2f & offset) {
    return CtlCall(icon, &Icon::CreateModel, size, offset);
}
