/*
 * A handle that lies over a window and lets the player move and resize it by mouse or arrow keys,
 * saving the result as a preference. Positions flow both ways: AlignWithWindow copies the window's
 * rectangle to the handle, and OnMoved copies the handle's to the window. m_isAwaitingLayout and
 * m_pressedElement keep the two apart, so that only a drag by the player changes the window
 * through OnMoved. After a change of the preference the handle waits for a time message before it
 * follows. The window is looked up at each use, since it may be absent.
 */
#include "qv/ui/controls/uictlplace.h"
#include "engine/frame/input/frunused.h"
#include "engine/gr/fnt/grfont.h"
#include "qv/pref/prapi.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/uiapi.h"
#include <optional>

// The right and upper edges do not belong to the rectangle, so two that touch share no point.
static bool IsPointInRect(const Rect2f & rect, const Coord2f & point) {
    return point.x >= rect.x0 && point.x < rect.x1 && point.y >= rect.y0 && point.y < rect.y1;
}

// --- grips: one for each element by which a frame is resized

static constexpr FrameElement FIRST_GRIP = FRAME_ELEMENT_TOP_LEFT, LAST_GRIP = FRAME_ELEMENT_LEFT;

// Indexed by element minus FIRST_GRIP, so the rows must keep the order of the frame elements:
// first the four corners, from the top left, then the four sides, ending with the left.
static constexpr struct {  // fractions of the handle's size, from its lower left corner
    f32 x;
    f32 y;
} GRIP_POSITIONS[] = {{0, 1}, {1, 1}, {1, 0}, {0, 0}, {0.5f, 1}, {1, 0.5f}, {0.5f, 0}, {0, 0.5f}};

// The grip is centred on its point, so part of it lies outside the handle. With a size of 200 by
// 100, the position {1, 1} gives {196, 96, 204, 104}.
static Rect2f GetGripRect(u32 grip, const Coord2f & size) {
    constexpr f32 HALF_GRIP_SIZE = 4;
    const f32 x = GRIP_POSITIONS[grip - FIRST_GRIP].x * size.x,
              y = GRIP_POSITIONS[grip - FIRST_GRIP].y * size.y;
    return {x - HALF_GRIP_SIZE, y - HALF_GRIP_SIZE, x + HALF_GRIP_SIZE, y + HALF_GRIP_SIZE};
}

// Tells OnMoved that the left edge is being dragged and the right one has to stay.
static bool IsLeftGrip(FrameElement element) {
    return element == FRAME_ELEMENT_TOP_LEFT || element == FRAME_ELEMENT_BOTTOM_LEFT ||
           element == FRAME_ELEMENT_LEFT;
}
static bool IsTopGrip(FrameElement element) {
    return element == FRAME_ELEMENT_TOP_LEFT || element == FRAME_ELEMENT_TOP_RIGHT ||
           element == FRAME_ELEMENT_TOP;
}

namespace {

class CPlacementHandle final : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { *query.styles |= FRAME_STYLE_POPUP; }

private:
    void OnCreate(FrameParam param) override;
    void OnMoved(const FrameMsgMoved & moved) override;
    void OnKeyDown(const FrameMsgKeyDown & down) override;
    void OnTime(const FrameMsgTime &) override { AlignWithWindow(); }
    void OnDraw(const FrameMsgDraw & draw) override;

    void OnHitTest(FrameMsgHitTest & hit);
    void OnElementState(const FrameMsgElementState & state);
    // The colour and the grips in OnDraw depend on the focus.
    void OnFocus() { FrameContentClear(Id()); }
    void OnDragEnd();
    void OnPlacementPrefChanged(const PrefMsgWindow & change);
    void OnShowHandles(const UiPlacementShowHandles & show) { FrameShow(Id(), show.isShown); }
    void OnPlacementEnd() { FrameDestroy(Id()); }

    // The window is a sibling, found by its child id under the common parent. Null if there is
    // none, which callers check for.
    FrameId GetWindow() const { return FrameGetChild(FrameGetParent(Id()), m_param.window); }
    void AlignWithWindow();
    void SetAwaitingLayout(bool isAwaitingLayout);
    void SetAnchoredRect(FrameId frame, const Coord2f & position, const Coord2f & size,
                         const Coord2f & parentSize);
    void SavePlacement();

    UiPlacementParam m_param = {};
    PrefPlacement m_initialPlacement = {};  // restored by a double click
    // FRAME_ELEMENT_NONE while nothing is pressed; OnMoved then takes a move as one by the layout.
    FrameElement m_pressedElement = FRAME_ELEMENT_NONE;
    bool m_isAwaitingLayout = false;  // until the window has its new position

    std::optional<Coord2f> m_keyboardPosition;  // since the last layout, which may round the position
};

}  // namespace

void UiCtlPlaceProc(const FrameMsg & msg) { UiCtlInstanceProc<CPlacementHandle>(msg); }

void CPlacementHandle::OnCreate(FrameParam param) {
    if (!VERIFY(param.Is<UiPlacementParam>())) return;
    m_param = *param.As<UiPlacementParam>();
    // Read before the handle can save anything, since this is the state to which a double click
    // returns. SavePlacement also starts from it.
    PrefGetWindow(m_param.pref, &m_initialPlacement);
    Handle<FrameMsgHitTest>(&CPlacementHandle::OnHitTest);
    Handle<FrameMsgElementState>(&CPlacementHandle::OnElementState);
    Handle<FrameMsgFocus>(&CPlacementHandle::OnFocus);
    Handle<FrameMsgMoveEnd>(&CPlacementHandle::OnDragEnd);
    Handle<FrameMsgResizeEnd>(&CPlacementHandle::OnDragEnd);
    AlignWithWindow();
    Listen<PrefMsgWindow>(&CPlacementHandle::OnPlacementPrefChanged);
    Listen<UiPlacementEnd>(&CPlacementHandle::OnPlacementEnd);
    Listen<UiPlacementShowHandles>(&CPlacementHandle::OnShowHandles);
}

// --- following the window

void CPlacementHandle::SetAwaitingLayout(bool isAwaitingLayout) {
    // Does nothing if the state is unchanged, so each subscription is matched by one
    // unsubscription.
    if (isAwaitingLayout == m_isAwaitingLayout) return;
    m_isAwaitingLayout = isAwaitingLayout;
    if (isAwaitingLayout)
        FrameSubscribe<FrameMsgTime>(Id());
    else
        FrameUnsubscribe<FrameMsgTime>(Id());
}

void CPlacementHandle::AlignWithWindow() {
    const FrameId window = GetWindow();
    const FrameGeometry geometry = window ? FrameGetGeometry(window) : FrameGeometry{};
    // A window that is missing or still has no size counts as not laid out. The handle then stays
    // subscribed to the time message and tries again with the next one.
    const bool hasSize = geometry.size.x != 0 || geometry.size.y != 0;
    // If this move is reported to OnMoved, either the wait is still on or both rectangles are
    // equal, so the window is not moved in turn.
    if (hasSize) SetAnchoredRect(Id(), geometry.position, geometry.size, geometry.parentSize);
    SetAwaitingLayout(!hasSize);
}

void CPlacementHandle::SetAnchoredRect(FrameId frame, const Coord2f & position, const Coord2f & size,
                                       const Coord2f & parentSize) {
    // The style is read from the window even when the handle is the frame to be placed, so that
    // both get the same anchor for the same rectangle.
    const bool neverCentred = FrameTestStyles(GetWindow(), UI_PLACEMENT_NEVER_CENTRED);
    FrameSetRectAnchored(frame, position, size,
                         UiCalcPlacementAnchor(position, size, parentSize, neverCentred));
}

void CPlacementHandle::OnPlacementPrefChanged(const PrefMsgWindow & change) {
    // The window takes its new place only with its next layout, so the handle follows later, from
    // OnTime.
    if (change.pref == m_param.pref) SetAwaitingLayout(true);
}

// --- moving and resizing the window

// The window may allow only certain sizes. Then the edge that the player does not drag stays where it is.
void CPlacementHandle::OnMoved(const FrameMsgMoved & moved) {
    // From here the laid out position counts again as the start of the next key step.
    m_keyboardPosition.reset();
    const FrameId window = GetWindow();
    // While the handle waits for the window, the window's position leads and must not be
    // overwritten with the handle's old one.
    if (m_isAwaitingLayout || !window) return;
    const FrameGeometry geometry = FrameGetGeometry(window);
    if (geometry.position == moved.position && geometry.size == moved.size)  // moved by AlignWithWindow
        return FrameContentClearLayers(Id(), FrameLayerBit(FRAME_LAYER_BACKGROUND));
    if (!m_pressedElement) return SetAwaitingLayout(true);  // moved by the layout, not by the player
    // Asks the window which size it accepts for the dragged one. A 0 means it gives none in that
    // direction, and the dragged size is used.
    Coord2f size = FrameCalcSize(window, moved.size);
    if (size.x == 0) size.x = moved.size.x;
    if (size.y == 0) size.y = moved.size.y;
    // Position is the lower left corner. Say the left grip is dragged to x 100 and width 205, but
    // the window allows 200: x becomes 105 and the right edge stays at 305. Likewise y moves up by
    // the excess height, unless a top grip is dragged, when the lower edge stays.
    const Coord2f position = {moved.position.x + (IsLeftGrip(m_pressedElement) ? moved.size.x - size.x : 0),
                              moved.position.y + (IsTopGrip(m_pressedElement) ? 0 : moved.size.y - size.y)};
    SetAnchoredRect(window, position, size, moved.parentSize);
    FrameContentClearLayers(Id(), FrameLayerBit(FRAME_LAYER_BACKGROUND));
}

void CPlacementHandle::OnDragEnd() {
    // Brings the handle back to the size the window really took, which may differ from the dragged
    // one.
    AlignWithWindow();
    SavePlacement();
}

void CPlacementHandle::SavePlacement() {
    const FrameId window = GetWindow();
    // Starts from the initial placement, so that whatever PrefWindowFromPlacement does not set
    // keeps a defined value.
    PrefPlacement placement = m_initialPlacement;
    if (!window) return;
    PrefWindowFromPlacement(m_param.pref, FrameGetPosition(window), &placement);
    PrefSetWindow(m_param.pref, placement);
}

void CPlacementHandle::OnKeyDown(const FrameMsgKeyDown & down) {
    const FrameId window = GetWindow();
    const f32 pixel = FrameGetPixelSize();
    Coord2f delta = {0, 0};
    switch (down.key.key) {
    case OS_KEY_DOWN: delta.y = -pixel; break;
    case OS_KEY_LEFT: delta.x = -pixel; break;
    case OS_KEY_RIGHT: delta.x = pixel; break;
    case OS_KEY_UP: delta.y = pixel; break;
    default: return FrameForwardKey(Id(), down.key);
    }
    if (!window) return;
    const FrameGeometry geometry = FrameGetGeometry(window);
    // Several keys may come before the next layout. From 100 with a pixel of 1, three presses give
    // 101, 102 and 103; counted from the geometry, each could give 101 again.
    const Coord2f previous = m_keyboardPosition.value_or(geometry.position);
    const Coord2f position = {previous.x + delta.x, previous.y + delta.y};
    m_keyboardPosition = position;
    SetAnchoredRect(window, position, geometry.size, geometry.parentSize);
    // The handle is moved along at once, because OnMoved does not carry key steps over to the
    // window.
    SetAnchoredRect(Id(), position, geometry.size, geometry.parentSize);
    SavePlacement();
}

void CPlacementHandle::OnHitTest(FrameMsgHitTest & hit) {
    // Grips come before the caption, because they overlap the handle's area. Where grips overlap
    // each other on a small handle, the lower element wins, so corners come before sides. A point
    // outside of all leaves hit.element as it was.
    for (u32 grip = FIRST_GRIP; grip <= LAST_GRIP; ++grip)
        if (IsPointInRect(GetGripRect(grip, hit.size), hit.point)) {
            hit.element = static_cast<FrameElement>(grip);
            return;
        }
    if (IsPointInRect({0, 0, hit.size.x, hit.size.y}, hit.point)) hit.element = FRAME_ELEMENT_CAPTION;
}

void CPlacementHandle::OnElementState(const FrameMsgElementState & state) {
    if (!GetWindow()) return;
    // The arrow keys reach OnKeyDown only with the focus.
    if (state.pressedElement) FrameSetFocus(Id());
    if (state.pressedElement == FRAME_ELEMENT_CAPTION && state.isDoubleClick) {
        // Restores the initial placement, but not whether the window is visible.
        const bool isShown = PrefGetWindowVisible(m_param.pref);
        PrefSetWindow(m_param.pref, m_initialPlacement);
        // Has to follow PrefSetWindow, whose placement carries the initial visibility with it.
        PrefSetWindowVisible(m_param.pref, isShown);
    }
    // On release this becomes FRAME_ELEMENT_NONE again, which ends the drag for OnMoved.
    m_pressedElement = state.pressedElement;
    FrameContentClearLayers(Id(), FrameLayerBit(FRAME_LAYER_BACKGROUND));  // causes a redraw
}

// --- drawing

void CPlacementHandle::OnDraw(const FrameMsgDraw & draw) {
    constexpr u32 COLOR_FOCUSED = 0xFFFFFF00, COLOR_HOVERED = 0xFFFFFFFF, COLOR_NORMAL = 0xFFC8C8C8;
    constexpr u32 SOLID = 0xFFFFFFFF, DASHED = 0x0F0F0F0F;  // line patterns
    constexpr f32 MIN_VISIBLE_DIFFERENCE = 8;               // between the sizes of the window and the handle
    const FrameId window = GetWindow();
    if (!window) return;
    const bool hasFocus = FrameHasFocus(Id());
    if (draw.Has(FRAME_LAYER_BACKGROUND)) {
        const u32 color = hasFocus ? COLOR_FOCUSED : draw.hoveredElement ? COLOR_HOVERED : COLOR_NORMAL;
        const FrameGeometry geometry = FrameGetGeometry(window);
        // The window's position is relative to its parent, but the outline is drawn in the
        // handle's coordinates.
        const Coord2f position = FrameMapPoint(FrameGetParent(window), geometry.position, Id());
        const f32 dx = geometry.size.x - draw.size.x, dy = geometry.size.y - draw.size.y;
        FrameContentAddOutline(Id(), MathRectFromPosSize(position, geometry.size), color, SOLID,
                               FRAME_LAYER_BACKGROUND);
        // Compares squares to avoid a root. A difference of 6 and 6 gives 72, more than 64, and
        // shows the dashed outline of the handle; 8 and 0 gives just 64 and does not.
        if (dx * dx + dy * dy > MIN_VISIBLE_DIFFERENCE * MIN_VISIBLE_DIFFERENCE)
            FrameContentAddOutline(Id(), draw.outerRect, color, DASHED, FRAME_LAYER_BACKGROUND);
        // The grips are drawn only with the focus, though OnHitTest finds them without it too.
        for (u32 grip = FIRST_GRIP; hasFocus && grip <= LAST_GRIP; ++grip)
            FrameContentAddOutline(Id(), GetGripRect(grip, draw.size), color, SOLID, FRAME_LAYER_BACKGROUND);
    }
    if (const char16_t * title = FrameGetTitle(window); draw.Has(FRAME_LAYER_TITLE) && *title)
        FrameContentAddText(Id(),
                            {.text = title,
                             .rect = MathRectAdd(draw.clientRect, {1, 1, 1, 1}),
                             .fontFlags = GR_FONT_GLOW,
                             .color = COLOR_FOCUSED},
                            FRAME_LAYER_TITLE);
}
