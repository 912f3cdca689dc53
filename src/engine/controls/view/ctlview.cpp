/*
 * Shows a page through a clipping frame, and creates or destroys scroll bars as the page outgrows
 * the space or fits again. A layout measures the page, settles the bars, places the header,
 * measures again if space was lost, and then updates bars, page and scroll offset. The scroll bars
 * hold the scroll positions; the clip frame's scroll offset is derived from them. Frame
 * coordinates grow upwards, but vertical scroll positions count from the top, so vertical values
 * are converted. Other frames' code may destroy the view during an operation, so several methods
 * test IsDestroyed before they go on.
 */
#include "engine/controls/view/ctlview.h"
#include "engine/controls/ctlinstance.h"
#include "engine/controls/ctlscroll.h"
#include <algorithm>
#include <cmath>

namespace {

// The scroll bar codes also index m_pendingPos, whose size comes from CHILD_SCROLL_BAR_V, so that
// must stay the highest bar code.
enum Child : u32 {
    CHILD_CLIP,  // clips the page, its only child
    CHILD_HEADER,
    CHILD_SCROLL_BAR_H,
    CHILD_SCROLL_BAR_V,
};
// A child of the clip frame, not of the view, so having the same value as CHILD_CLIP causes no
// collision.
constexpr u32 CHILD_PAGE = 0;

constexpr u32 STYLE_SCROLL_H = CTLVIEW_STYLE_SCROLL_BOTTOM | CTLVIEW_STYLE_SCROLL_TOP;
constexpr u32 STYLE_SCROLL_V = CTLVIEW_STYLE_SCROLL_LEFT | CTLVIEW_STYLE_SCROLL_RIGHT;

class CtlView : public CtlInstance {
public:
    void OnMessage(const FrameMsg & msg);

    FrameId Page() const;
    void SetPage(const CtlViewPage & page);
    FrameId Header() const { return Child(CHILD_HEADER); }
    void SetHeader(const CtlViewPage & header);
    // A hidden header stays alive but takes no space, because HasHeader tests whether it is shown.
    void ShowHeader(bool isShown) {
        if (VERIFY(Header())) FrameShow(Header(), isShown);
        FrameInvalidateLayout(Id());
    }
    // Only hides the bars: they still exist and keep the scroll position, but LayOut turns off the
    // view's mouse wheel while they are hidden.
    void ShowBars(bool areShown) {
        m_areScrollBarsShown = areShown;
        FrameInvalidateLayout(Id());
    }
    CtlViewState State() const;
    void SetScrollPos(u32 barCode, i32 pos);  // barCode: CHILD_SCROLL_BAR_H or CHILD_SCROLL_BAR_V
    void SetLineStep(i32 units) { m_lineStep = units; }
    void ScrollIntoView(const Rect2f & rect);

private:
    void OnCreate(const CtlViewPage * page);
    void OnChildNotify(const FrameNotifyMsg & notify);
    void OnScrollBarNotify(const FrameNotifyMsg & notify);

    FrameId Child(u32 code) const { return FrameGetChild(Id(), code); }
    bool Has(u32 styles) const { return FrameTestStyles(Id(), styles) != 0; }
    bool HasHeader() const { return Child(CHILD_HEADER) && FrameIsShown(Child(CHILD_HEADER)); }

    Coord2f MeasurePage(const Coord2f & available, bool isWidthFree, bool isHeightFree) const;
    Coord2f SizeBelowHeader(const Coord2f & size) const;
    void LayOut(const Coord2f & size);
    void LayOutScrollBar(u32 barCode, bool isNeeded, Rect2f * available);
    void UpdateScrollBar(u32 barCode, f32 visibleLength, f32 fullLength);
    void LayOutPage(const Rect2f & available, const Coord2f & pageSize);
    void UpdateScrollOffset();

    // Also the part that stays visible when scrolling by a page.
    i32 m_lineStep = 32;
    // Indexed by child code, so the first two elements are unused. 0 means that nothing is
    // pending.
    i32 m_pendingPos[CHILD_SCROLL_BAR_V + 1] = {};  // positions for scroll bars that do not exist yet
    bool m_areScrollBarsShown = true;
};

}  // namespace

// --- children -----------------------------------------------------------------------------------------

// Passes the page's notifications on to the view.
static void ForwardingClipProc(const FrameMsg & msg) {
    if (const auto * child = msg.As<FrameMsgChildNotify>()) FrameForwardNotify(msg.frame, child->notify);
}

static void CreateChild(FrameId parent, u32 code, const CtlViewPage & page) {
    FrameCreate(parent, page.styles | FRAME_STYLE_SIZED, code, page.proc, page.param);
}

void CtlView::OnCreate(const CtlViewPage * page) {
    // At most one bar for each direction. If both edges are set, LayOutScrollBar takes the left or
    // the top one.
    VERIFY(!Has(CTLVIEW_STYLE_SCROLL_LEFT) || !Has(CTLVIEW_STYLE_SCROLL_RIGHT));
    VERIFY(!Has(CTLVIEW_STYLE_SCROLL_BOTTOM) || !Has(CTLVIEW_STYLE_SCROLL_TOP));
    const FrameId clip = FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_CLIP, ForwardingClipProc);
    FrameIgnoreMouse(clip);
    FrameSetScrollOffset(clip, {0, 0});
    // Without a page, the view has just the empty clip frame, and LayOut returns at once until
    // SetPage adds one.
    if (page) CreateChild(clip, CHILD_PAGE, *page);
}

// Resets both positions, so a position for the new page must be set after this call. Destroying
// the old page can run code that destroys the view, hence the test before the new page is created.
void CtlView::SetPage(const CtlViewPage & page) {
    for (const u32 bar : {CHILD_SCROLL_BAR_H, CHILD_SCROLL_BAR_V})
        SetScrollPos(bar, 0);  // shows the start of the new page
    FrameDestroyChildren(Child(CHILD_CLIP));
    if (!IsDestroyed()) CreateChild(Child(CHILD_CLIP), CHILD_PAGE, page);
}

void CtlView::SetHeader(const CtlViewPage & header) {
    if (Header()) FrameDestroy(Header());
    if (!IsDestroyed()) CreateChild(Id(), CHILD_HEADER, header);
}

FrameId CtlView::Page() const {
    const FrameId clip = Child(CHILD_CLIP);
    return clip ? FrameGetChild(clip, CHILD_PAGE) : FRAME_NONE;
}

static CtlViewScroll GetScroll(FrameId bar) {
    if (!bar) return {};
    return {CtlScrollGetPage(bar), CtlScrollGetRange(bar), CtlScrollGetPos(bar)};
}

// Reads everything from the frames instead of keeping a copy. Without a page, its size is 0; a
// missing bar gives zeros.
CtlViewState CtlView::State() const {
    return {Page() ? FrameGetGeometry(Page()).size : Coord2f{0, 0}, GetScroll(Child(CHILD_SCROLL_BAR_H)),
            GetScroll(Child(CHILD_SCROLL_BAR_V))};
}

// --- layout -------------------------------------------------------------------------------------------

static constexpr FrameMargins HEADER_MARGINS =
    FRAME_MARGIN_TOP | FRAME_MARGIN_FILL_WIDTH | FRAME_MARGIN_CONSUME_HEIGHT;

// Only measures; LayOut places the header later. In a view 300 high, a header of 40 leaves 260 for
// the page. The height does not fall below 0 if the header is taller than the view.
Coord2f CtlView::SizeBelowHeader(const Coord2f & size) const {
    if (!HasHeader()) return size;
    Rect2f available = {0, 0, size.x, size.y};
    Coord2f occupied = {};
    FrameMarginsMeasure(Child(CHILD_HEADER), HEADER_MARGINS, &available, &occupied);
    return {size.x, std::max(0.0f, size.y - occupied.y)};
}

// isWidthFree, isHeightFree: the page has its preferred size in this direction.
Coord2f CtlView::MeasurePage(const Coord2f & available, bool isWidthFree, bool isHeightFree) const {
    return FrameCalcSize(Page(), {isWidthFree ? 0 : available.x, isHeightFree ? 0 : available.y});
}

// Lays out a scroll bar at its edge, and removes its size and a gap from the available rectangle.
void CtlView::LayOutScrollBar(u32 barCode, bool isNeeded, Rect2f * available) {
    constexpr f32 GAP = 4;
    const bool isVertical = barCode == CHILD_SCROLL_BAR_V;
    FrameId bar = Child(barCode);
    // A bar that is no longer needed takes its position with it: nothing is saved to m_pendingPos,
    // and State then reports 0, which puts the page back at its start.
    if (!isNeeded) {
        if (bar) FrameDestroy(bar);
        return;
    }
    if (!bar) {
        bar = FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT | (isVertical ? 0 : CTLSCROLL_STYLE_HORIZONTAL),
                          barCode, CtlScrollProc);
        // The skin is asked each time a bar is created, so a bar that disappears and returns is
        // skinned again.
        const auto skin = FrameQuery<CtlViewMsgScrollClass>(Id());
        if (skin.proc) FrameSubclass(bar, skin.proc);
    }
    FrameShow(bar, m_areScrollBarsShown);
    const FrameMargins edge = isVertical
                                  ? Has(CTLVIEW_STYLE_SCROLL_LEFT) ? FRAME_MARGIN_LEFT : FRAME_MARGIN_RIGHT
                              : Has(CTLVIEW_STYLE_SCROLL_TOP) ? FRAME_MARGIN_TOP
                                                              : FRAME_MARGIN_BOTTOM;
    // Consuming the bar's thickness shrinks the rectangle for whatever is placed next. The gap is
    // then taken from the same edge.
    FrameMarginsPlace(bar,
                      edge | (isVertical ? FRAME_MARGIN_FILL_HEIGHT | FRAME_MARGIN_CONSUME_WIDTH
                                         : FRAME_MARGIN_FILL_WIDTH | FRAME_MARGIN_CONSUME_HEIGHT),
                      available);
    FrameMarginsInset(GAP, edge, available);
}

// The pending position is cleared even if there is no bar, so a position set for a page that needs
// no bar does not affect a bar that appears later.
void CtlView::UpdateScrollBar(u32 barCode, f32 visibleLength, f32 fullLength) {
    const i32 pendingPos = std::exchange(m_pendingPos[barCode], 0);
    const FrameId bar = Child(barCode);
    if (!bar) return;
    CtlScrollSetPage(bar, MathRoundToUnsigned(visibleLength));
    // The range includes both ends: 1000.3 units round up to 1001, which gives 0 to 1000. An empty
    // page gives 0 to 0.
    CtlScrollSetRange(bar, {0, std::max(0, MathCeilToInt(fullLength) - 1)});
    // Set last, when the bar already has its new page and range.
    if (pendingPos) CtlScrollSetPos(bar, pendingPos);
}

void CtlView::LayOut(const Coord2f & size) {
    constexpr f32 TOLERANCE = 0.1f;
    if (!Page()) return;
    // Taken before any frame changes, to compare with the state after the layout.
    const CtlViewState previousState = State();
    const bool scrollsHorizontally = Has(STYLE_SCROLL_H), scrollsVertically = Has(STYLE_SCROLL_V);
    const bool isAlwaysShown = Has(CTLVIEW_STYLE_BARS_ALWAYS);
    const Coord2f fullSize = SizeBelowHeader(size);
    // This first measurement assumes that there are no bars. Both bars are decided from it.
    Coord2f page = MeasurePage(fullSize, scrollsHorizontally, scrollsVertically);

    Rect2f available = {0, 0, size.x, size.y};
    // The vertical bar comes first and gets the full height; the horizontal bar fills the width
    // that is left. The tolerance keeps tiny differences from creating a bar: a page of 300.05 in
    // a space of 300 gets none.
    LayOutScrollBar(CHILD_SCROLL_BAR_V,
                    scrollsVertically && (isAlwaysShown || page.y > fullSize.y + TOLERANCE), &available);
    if (IsDestroyed()) return;
    LayOutScrollBar(CHILD_SCROLL_BAR_H,
                    scrollsHorizontally && (isAlwaysShown || page.x > fullSize.x + TOLERANCE), &available);
    if (IsDestroyed()) return;
    // Placed after the bars, so that the header lies beside the vertical bar, and below a
    // horizontal bar at the top.
    if (HasHeader()) FrameMarginsPlace(Child(CHILD_HEADER), HEADER_MARGINS, &available);
    const Coord2f visibleSize = {std::max(0.0f, available.x1 - available.x0),
                                 std::max(0.0f, available.y1 - available.y0)};
    // Bars and their gaps have taken space. A page that does not scroll horizontally must now fit
    // a narrower width and may become taller: if a bar and its gap take 20 of 400, it is measured
    // at 380.
    if (visibleSize.x != fullSize.x || visibleSize.y != fullSize.y)
        page = MeasurePage(visibleSize, scrollsHorizontally, scrollsVertically);
    // The calls above can run code of other frames, which may have removed the page or the view.
    if (IsDestroyed() || !Page()) return;

    // The bars come before the page, because LayOutPage derives the scroll offset from the
    // positions set here.
    UpdateScrollBar(CHILD_SCROLL_BAR_V, visibleSize.y, page.y);
    UpdateScrollBar(CHILD_SCROLL_BAR_H, visibleSize.x, page.x);
    LayOutPage(available, page);
    // The view takes the wheel only while it has a bar that is shown.
    const bool scrolls = m_areScrollBarsShown && (Child(CHILD_SCROLL_BAR_H) || Child(CHILD_SCROLL_BAR_V));
    FrameSetMouseFlags(Id(), scrolls ? FRAME_MOUSE_WHEEL : FRAME_MOUSE_NONE,
                       scrolls ? FRAME_MOUSE_NONE : FRAME_MOUSE_WHEEL);
    ViewChanged change = {previousState, State()};
    change.now.pageSize = page;
    // The bar's page is the visible length, and 0 without a bar, so a vertical bar that appears or
    // disappears can count as a change even if the page keeps its size.
    const bool isSameHeight = change.now.vertical.page == previousState.vertical.page;
    if (!isSameHeight || page.x != previousState.pageSize.x || page.y != previousState.pageSize.y)
        Notify(change);
}

void CtlView::LayOutPage(const Rect2f & available, const Coord2f & pageSize) {
    const Coord2f visibleSize = {std::max(0.0f, available.x1 - available.x0),
                                 std::max(0.0f, available.y1 - available.y0)};
    FrameSetRect(Child(CHILD_CLIP), {available.x0, available.y0}, visibleSize);
    // Alignment matters only for a page smaller than the view. A larger one is placed so that
    // scroll position 0 shows its left and top edges.
    const bool isRight = Has(CTLVIEW_STYLE_ALIGN_RIGHT) && pageSize.x < visibleSize.x;
    const bool isBottom = Has(CTLVIEW_STYLE_ALIGN_BOTTOM) && pageSize.y < visibleSize.y;
    // y counts from the bottom. A page 1000 high in a clip frame 300 high is placed at -700, which
    // puts its top at the top of the clip frame.
    FrameSetRect(Page(),
                 {isRight ? visibleSize.x - pageSize.x : 0, isBottom ? 0 : visibleSize.y - pageSize.y},
                 pageSize);
    UpdateScrollOffset();
}

// --- scrolling ----------------------------------------------------------------------------------------

void CtlView::UpdateScrollOffset() {
    const CtlViewState state = State();
    // Moving right through the page shifts it left, so x is negative; moving down shifts it up, so
    // y is positive. A vertical position of 100 raises the page by 100.
    FrameSetScrollOffset(Child(CHILD_CLIP),
                         {-static_cast<f32>(state.horizontal.pos), static_cast<f32>(state.vertical.pos)});
}

void CtlView::SetScrollPos(u32 barCode, i32 pos) {
    const FrameId bar = Child(barCode);
    // Bars are created only by LayOut. Until then the position waits for the next layout that has
    // a page.
    if (!bar) m_pendingPos[barCode] = pos;
    if (!bar || CtlScrollGetPos(bar) == pos) return;
    CtlScrollSetPos(bar, pos);
    UpdateScrollOffset();
}

void CtlView::ScrollIntoView(const Rect2f & rect) {
    if (!VERIFY(MathRectIsValid(rect))) return;
    // Rounding outwards keeps fractional edges of the rectangle visible.
    if (const FrameId bar = Child(CHILD_SCROLL_BAR_H))
        CtlScrollEnsureVisible(bar, MathFloorToInt(rect.x0), MathCeilToInt(rect.x1));
    // Moving the horizontal bar can run code that destroys the view.
    if (const FrameId bar = IsDestroyed() ? FRAME_NONE : Child(CHILD_SCROLL_BAR_V)) {
        // Converting from bottom to top swaps the two ends: in a page 1000 high, a rectangle from
        // 700 to 750 becomes 250 to 300.
        const i32 end = CtlScrollGetRange(bar).max + 1;  // the scroll bar counts from the top
        CtlScrollEnsureVisible(bar, end - MathCeilToInt(rect.y1), end - MathFloorToInt(rect.y0));
    }
}

// Scrolling by a page keeps one line visible.
void CtlView::OnScrollBarNotify(const FrameNotifyMsg & notify) {
    if (const auto * moved = notify.As<ScrollMoved>()) return SetScrollPos(notify.childCode, moved->pos);
    const auto * step = notify.As<ScrollStepped>();
    if (!step) return;
    // With a visible length of 300 and a line step of 32, a page step is 268.
    const i32 pageStep = static_cast<i32>(CtlScrollGetPage(notify.frame)) - m_lineStep;
    CtlScrollAnimate(notify.frame, step->lines * m_lineStep + step->pages * pageStep);
}

// --- messages -----------------------------------------------------------------------------------------

void CtlView::OnChildNotify(const FrameNotifyMsg & notify) {
    // What arrives from the clip frame comes from the page, passed on by ForwardingClipProc.
    // Notifications of the header are not handled here.
    if (notify.childCode == CHILD_CLIP) Forward(notify);
    if (notify.childCode == CHILD_SCROLL_BAR_H || notify.childCode == CHILD_SCROLL_BAR_V)
        OnScrollBarNotify(notify);
}

void CtlView::OnMessage(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgCreate::ID: OnCreate(msg.Data<FrameMsgCreate>().param.As<CtlViewPage>()); break;
    case FrameMsgFocus::ID:
        if (Page()) FrameForward(Page(), msg);
        break;
    case FrameMsgMouseWheel::ID: {
        // The wheel moves the horizontal bar only if there is no vertical one.
        const FrameId bar = Child(CHILD_SCROLL_BAR_V) ? Child(CHILD_SCROLL_BAR_V) : Child(CHILD_SCROLL_BAR_H);
        // Only the sign of the wheel value counts: each message scrolls by one line step, towards
        // the start if it is positive.
        if (bar) CtlScrollAnimate(bar, msg.Data<FrameMsgMouseWheel>().wheel > 0 ? -m_lineStep : m_lineStep);
        break;
    }
    case FrameMsgChildNotify::ID: OnChildNotify(msg.Data<FrameMsgChildNotify>().notify); break;
    case FrameMsgSize::ID: LayOut(msg.Data<FrameMsgSize>().size); break;
    case FrameMsgMeasure::ID: {
        auto & measure = msg.Data<FrameMsgMeasure>();
        // Without a page, the size is left to the base class.
        if (!Page()) break;
        const Coord2f size = FrameCalcSize(Page(), measure.limit);
        measure.size = {std::min(size.x, measure.limit.x), std::min(size.y, measure.limit.y)};
        break;
    }
    default:
        // Frame messages go on to the base class below. Messages of controls do not: they go to
        // the page, or end here.
        if (msg.id < FRAME_MSG_EX) break;
        // Tested before forwarding, so that the page is not asked about the view's scroll bars.
        if (msg.Is<CtlViewMsgScrollClass>()) return;  // without a skin, there is no class
        if (msg.id < FRAME_MSG_EVENT && Page()) FrameForward(Page(), msg);  // the page may know the message
        return;
    }
    FrameCallBaseProc(msg);
}

void CtlViewProc(const FrameMsg & msg) { CtlInstanceProc<CtlView>(msg); }

FrameId CtlViewSetPage(FrameId view, u32 styles, FrameProc proc, FrameParam param) {
    CtlCall(view, &CtlView::SetPage, CtlViewPage{styles, proc, param});
    // Replacing the page may have destroyed the view, so it is tested before the page is read.
    return FrameIsValid(view) ? CtlViewGetPage(view) : FRAME_NONE;
}
FrameId CtlViewGetPage(FrameId view) { return CtlCall(view, &CtlView::Page); }
FrameId CtlViewSetHeader(FrameId view, u32 styles, FrameProc proc, FrameParam param) {
    CtlCall(view, &CtlView::SetHeader, CtlViewPage{styles, proc, param});
    return FrameIsValid(view) ? CtlViewGetHeader(view) : FRAME_NONE;
}
FrameId CtlViewGetHeader(FrameId view) { return CtlCall(view, &CtlView::Header); }
void CtlViewShowHeader(FrameId view, bool isShown) { CtlCall(view, &CtlView::ShowHeader, isShown); }
void CtlViewShowBars(FrameId view, bool areShown) { CtlCall(view, &CtlView::ShowBars, areShown); }

// Gives zeros until a layout has created the bar, even if a position is pending.
CtlViewScroll CtlViewGetScrollDataH(FrameId view) { return CtlCall(view, &CtlView::State).horizontal; }
CtlViewScroll CtlViewGetScrollDataV(FrameId view) { return CtlCall(view, &CtlView::State).vertical; }
void CtlViewSetScrollPosH(FrameId view, i32 pos) {
    CtlCall(view, &CtlView::SetScrollPos, CHILD_SCROLL_BAR_H, pos);
}
void CtlViewSetScrollPosV(FrameId view, i32 pos) {
    CtlCall(view, &CtlView::SetScrollPos, CHILD_SCROLL_BAR_V, pos);
}
void CtlViewSetLineStep(FrameId view, i32 units) { CtlCall(view, &CtlView::SetLineStep, units); }
void CtlViewMakeVisible(FrameId view, const Rect2f & rect) { CtlCall(view, &CtlView::ScrollIntoView, rect); }
