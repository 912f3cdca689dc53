#include "qv/ui/controls/uictlplace.h"
#include "engine/frame/input/frunused.h"
#include "engine/gr/fnt/grfont.h"
#include "qv/pref/prapi.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/uiapi.h"
#include <optional>

static bool IsIn(const Rect2f & rect, const Coord2f & point) {
    return point.x >= rect.x0 && point.x < rect.x1 && point.y >= rect.y0 && point.y < rect.y1;
}

// --- grips, one for each element by which a frame is sized

static constexpr FrameElement FIRST_GRIP = FRAME_ELEMENT_TOP_LEFT, LAST_GRIP = FRAME_ELEMENT_LEFT;

static constexpr struct {  // as shares of the handle's size, from its lower left corner
    f32 x;
    f32 y;
} GRIPS[] = {{0, 1}, {1, 1}, {1, 0}, {0, 0}, {0.5f, 1}, {1, 0.5f}, {0.5f, 0}, {0, 0.5f}};

static Rect2f GripRect(u32 grip, const Coord2f & size) {
    constexpr f32 REACH = 4;
    const f32 x = GRIPS[grip - FIRST_GRIP].x * size.x, y = GRIPS[grip - FIRST_GRIP].y * size.y;
    return {x - REACH, y - REACH, x + REACH, y + REACH};
}

static bool IsLeftGrip(FrameElement element) {
    return element == FRAME_ELEMENT_TOP_LEFT || element == FRAME_ELEMENT_BOTTOM_LEFT ||
           element == FRAME_ELEMENT_LEFT;
}
static bool IsTopGrip(FrameElement element) {
    return element == FRAME_ELEMENT_TOP_LEFT || element == FRAME_ELEMENT_TOP_RIGHT ||
           element == FRAME_ELEMENT_TOP;
}

namespace {

class CPlace final : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { *query.styles |= FRAME_STYLE_POPUP; }

private:
    void OnCreate(FrameParam param) override;
    void OnMoved(const FrameMsgMoved & moved) override;
    void OnKeyDown(const FrameMsgKeyDown & down) override;
    void OnTime(const FrameMsgTime &) override { Follow(); }
    void OnDraw(const FrameMsgDraw & draw) override;

    void OnHit(FrameMsgHitTest & hit);
    void OnElement(const FrameMsgElementState & element);
    void OnFocus() { FrameContentClear(Id()); }
    void OnPlaced();  // the player let go
    void OnPref(const PrefMsgWindow & change);
    void OnShowHandles(const UiPlacementShowHandles & show) { FrameShow(Id(), show.isShown); }
    void OnEnd() { FrameDestroy(Id()); }

    FrameId Window() const { return FrameGetChild(FrameGetParent(Id()), m_param.window); }
    void Follow();
    void Wait(bool waits);
    void Place(FrameId frame, const Coord2f & position, const Coord2f & size, const Coord2f & parentSize);
    void Save();

    UiPlacementParam m_param = {};
    PrefPlacement m_previous = {};  // what a double click takes back
    FrameElement m_pressed = FRAME_ELEMENT_NONE;
    bool m_isWaiting = false;  // for the window to have its place

    std::optional<Coord2f> m_nudged;  // where keys have put it since it was last laid out
};

}  // namespace

void UiCtlPlaceProc(const FrameMsg & msg) { UiCtlInstanceProc<CPlace>(msg); }

void CPlace::OnCreate(FrameParam param) {
    if (!VERIFY(param.Is<UiPlacementParam>())) return;
    m_param = *param.As<UiPlacementParam>();
    PrefGetWindow(m_param.pref, &m_previous);
    Handle<FrameMsgHitTest>(&CPlace::OnHit);
    Handle<FrameMsgElementState>(&CPlace::OnElement);
    Handle<FrameMsgFocus>(&CPlace::OnFocus);
    Handle<FrameMsgMoveEnd>(&CPlace::OnPlaced);
    Handle<FrameMsgResizeEnd>(&CPlace::OnPlaced);
    Follow();
    Listen<PrefMsgWindow>(&CPlace::OnPref);
    Listen<UiPlacementEnd>(&CPlace::OnEnd);
    Listen<UiPlacementShowHandles>(&CPlace::OnShowHandles);
}

// --- where the window is

void CPlace::Wait(bool waits) {
    if (waits == m_isWaiting) return;
    m_isWaiting = waits;
    if (waits)
        FrameSubscribe<FrameMsgTime>(Id());
    else
        FrameUnsubscribe<FrameMsgTime>(Id());
}

void CPlace::Follow() {
    const FrameId window = Window();
    const FrameGeometry there = window ? FrameGetGeometry(window) : FrameGeometry{};
    const bool hasSize = there.size.x != 0 || there.size.y != 0;
    if (hasSize) Place(Id(), there.position, there.size, there.parentSize);
    Wait(!hasSize);
}

void CPlace::Place(FrameId frame, const Coord2f & position, const Coord2f & size,
                   const Coord2f & parentSize) {
    const bool neverCentred = FrameTestStyles(Window(), UI_PLACEMENT_NEVER_CENTRED);
    FrameSetRectAnchored(frame, position, size,
                         UiCalcPlacementAnchor(position, size, parentSize, neverCentred));
}

void CPlace::OnPref(const PrefMsgWindow & change) {
    if (change.pref == m_param.pref) Wait(true);
}

// --- where the player wants it

// The window takes the size that it can have, and keeps the edge that the player does not hold.
void CPlace::OnMoved(const FrameMsgMoved & moved) {
    m_nudged.reset();
    const FrameId window = Window();
    if (m_isWaiting || !window) return;
    const FrameGeometry there = FrameGetGeometry(window);
    if (there.position == moved.position && there.size == moved.size)  // it follows the window
        return FrameContentClearLayers(Id(), FrameLayerBit(FRAME_LAYER_BACKGROUND));
    if (!m_pressed) return Wait(true);  // a new layout is not the player's hand
    Coord2f size = FrameCalcSize(window, moved.size);
    if (size.x == 0) size.x = moved.size.x;
    if (size.y == 0) size.y = moved.size.y;
    const Coord2f at = {moved.position.x + (IsLeftGrip(m_pressed) ? moved.size.x - size.x : 0),
                        moved.position.y + (IsTopGrip(m_pressed) ? 0 : moved.size.y - size.y)};
    Place(window, at, size, moved.parentSize);
    FrameContentClearLayers(Id(), FrameLayerBit(FRAME_LAYER_BACKGROUND));
}

void CPlace::OnPlaced() {
    Follow();
    Save();
}

void CPlace::Save() {
    const FrameId window = Window();
    PrefPlacement record = m_previous;
    if (!window) return;
    PrefWindowFromPlacement(m_param.pref, FrameGetPosition(window), &record);
    PrefSetWindow(m_param.pref, record);
}

void CPlace::OnKeyDown(const FrameMsgKeyDown & down) {
    const FrameId window = Window();
    const f32 pixel = FrameGetPixelSize();
    Coord2f by = {0, 0};
    switch (down.key.key) {
    case OS_KEY_DOWN: by.y = -pixel; break;
    case OS_KEY_LEFT: by.x = -pixel; break;
    case OS_KEY_RIGHT: by.x = pixel; break;
    case OS_KEY_UP: by.y = pixel; break;
    default: return FrameForwardKey(Id(), down.key);
    }
    if (!window) return;
    const FrameGeometry there = FrameGetGeometry(window);
    const Coord2f from = m_nudged.value_or(there.position);
    const Coord2f at = {from.x + by.x, from.y + by.y};
    m_nudged = at;
    Place(window, at, there.size, there.parentSize);
    Place(Id(), at, there.size, there.parentSize);
    Save();
}

void CPlace::OnHit(FrameMsgHitTest & hit) {
    for (u32 grip = FIRST_GRIP; grip <= LAST_GRIP; ++grip)
        if (IsIn(GripRect(grip, hit.size), hit.point)) {
            hit.element = static_cast<FrameElement>(grip);
            return;
        }
    if (IsIn({0, 0, hit.size.x, hit.size.y}, hit.point)) hit.element = FRAME_ELEMENT_CAPTION;
}

void CPlace::OnElement(const FrameMsgElementState & element) {
    if (!Window()) return;
    if (element.pressedElement) FrameSetFocus(Id());
    if (element.pressedElement == FRAME_ELEMENT_CAPTION && element.isDouble) {
        const bool isShown = PrefGetWindowVisible(m_param.pref);
        PrefSetWindow(m_param.pref, m_previous);
        PrefSetWindowVisible(m_param.pref, isShown);
    }
    m_pressed = element.pressedElement;
    FrameContentClearLayers(Id(), FrameLayerBit(FRAME_LAYER_BACKGROUND));
}

// --- what he sees

void CPlace::OnDraw(const FrameMsgDraw & draw) {
    constexpr u32 FOCUSED = 0xFFFFFF00, TRACKED = 0xFFFFFFFF, PLAIN = 0xFFC8C8C8;
    constexpr u32 SOLID = 0xFFFFFFFF, DASHED = 0x0F0F0F0F;
    constexpr f32 NOTICED = 8;  // a difference of size
    const FrameId window = Window();
    if (!window) return;
    const bool hasFocus = FrameHasFocus(Id());
    if (draw.Has(FRAME_LAYER_BACKGROUND)) {
        const u32 color = hasFocus ? FOCUSED : draw.hoveredElement ? TRACKED : PLAIN;
        const FrameGeometry there = FrameGetGeometry(window);
        const Coord2f at = FrameMapPoint(FrameGetParent(window), there.position, Id());
        const f32 dx = there.size.x - draw.size.x, dy = there.size.y - draw.size.y;
        FrameContentAddOutline(Id(), MathRectFromPosSize(at, there.size), color, SOLID,
                               FRAME_LAYER_BACKGROUND);
        if (dx * dx + dy * dy > NOTICED * NOTICED)
            FrameContentAddOutline(Id(), draw.outer, color, DASHED, FRAME_LAYER_BACKGROUND);
        for (u32 grip = FIRST_GRIP; hasFocus && grip <= LAST_GRIP; ++grip)
            FrameContentAddOutline(Id(), GripRect(grip, draw.size), color, SOLID, FRAME_LAYER_BACKGROUND);
    }
    if (const char16_t * title = FrameGetTitle(window); draw.Has(FRAME_LAYER_TITLE) && *title)
        FrameContentAddText(Id(),
                            {.text = title,
                             .rect = MathRectAdd(draw.client, {1, 1, 1, 1}),
                             .fontFlags = GR_FONT_GLOW,
                             .color = FOCUSED},
                            FRAME_LAYER_TITLE);
}
