#include "engine/controls/view/ctlview.h"
#include "engine/controls/ctlinstance.h"
#include "engine/controls/ctlscroll.h"
#include <cmath>

namespace {

class CtlView;
using GetHeader = CtlMsg<CtlView, 0x7FFFFFFF, FrameId>;
using GetState = CtlMsg<CtlView, 0x7FFFFFFE, CtlViewState>;
using GetPage = CtlMsg<CtlView, 0x7FFFFFFC, FrameId>;
using ShowBars = CtlMsg<CtlView, 0x7FFFFFFA, bool>;
using MakeVisible = CtlMsg<CtlView, 0x7FFFFFF9, Rect2f>;
using SetHeader = CtlMsg<CtlView, 0x7FFFFFF8, CtlViewPage>;
using SetScrollPosH = CtlMsg<CtlView, 0x7FFFFFF7, i32>;
using SetLineStep = CtlMsg<CtlView, 0x7FFFFFF6, i32>;
using SetPage = CtlMsg<CtlView, 0x7FFFFFF5, CtlViewPage>;
using SetScrollPosV = CtlMsg<CtlView, 0x7FFFFFF4, i32>;
using ShowHeader = CtlMsg<CtlView, 0x7FFFFFF3, bool>;

enum Child : u32 {
    CHILD_CLIP,  // cuts the page, which is its only child
    CHILD_HEADER,
    CHILD_BAR_H,
    CHILD_BAR_V,
};
constexpr u32 CHILD_PAGE = 0;

constexpr u32 STYLE_SCROLL_H = CTLVIEW_STYLE_SCROLL_BOTTOM | CTLVIEW_STYLE_SCROLL_TOP;
constexpr u32 STYLE_SCROLL_V = CTLVIEW_STYLE_SCROLL_LEFT | CTLVIEW_STYLE_SCROLL_RIGHT;

class CtlView : public CtlInstance {
public:
    void OnMessage(const FrameMsg & msg);

private:
    void OnCreate(const CtlViewPage * page);
    bool OnControlMessage(const FrameMsg & msg);  // false: it is not the view's
    void OnChildNotify(const FrameNotifyMsg & notify);
    void OnBar(const FrameNotifyMsg & notify);

    FrameId Child(u32 code) const { return FrameGetChild(Id(), code); }
    FrameId Page() const;
    bool Has(u32 styles) const { return FrameTestStyles(Id(), styles) != 0; }
    bool HasHeader() const { return Child(CHILD_HEADER) && FrameIsShown(Child(CHILD_HEADER)); }

    CtlViewState State() const;
    Coord2f MeasurePage(const Coord2f & room, bool isLevelFree, bool isUprightFree) const;
    Coord2f RoomBelowHeader(const Coord2f & size) const;
    void Lay(const Coord2f & size);
    void PlaceBar(u32 code, bool isNeeded, Rect2f * room);
    void PlacePage(const Rect2f & room, const Coord2f & page);
    void SetScrollPos(u32 code, i32 pos);
    void MoveClip();
    void ShowRect(const Rect2f & rect);

    i32 m_lineStep = 32;
    bool m_areBarsShown = true;
};

}  // namespace

// --- its parts ----------------------------------------------------------------------------------------

// What the page tells comes from the view.
static void ClipProc(const FrameMsg & msg) {
    if (const auto * child = msg.As<FrameMsgChildNotify>()) FramePassOn(msg.frame, child->notify);
}

void CtlView::OnCreate(const CtlViewPage * page) {
    VERIFY(!Has(CTLVIEW_STYLE_SCROLL_LEFT) || !Has(CTLVIEW_STYLE_SCROLL_RIGHT));
    VERIFY(!Has(CTLVIEW_STYLE_SCROLL_BOTTOM) || !Has(CTLVIEW_STYLE_SCROLL_TOP));
    const FrameId clip = FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_CLIP, ClipProc);
    FrameIgnoreMouse(clip);
    FrameSetScrollOffset(clip, {0, 0});
    if (page) FrameCreate(clip, page->styles | FRAME_STYLE_SIZED, CHILD_PAGE, page->proc, page->param);
}

FrameId CtlView::Page() const {
    const FrameId clip = Child(CHILD_CLIP);
    return clip ? FrameGetChild(clip, CHILD_PAGE) : FRAME_NONE;
}

static CtlViewScroll ScrollOf(FrameId bar) {
    if (!bar) return {};
    return {CtlScrollGetPage(bar), CtlScrollGetRange(bar), CtlScrollGetPos(bar)};
}

CtlViewState CtlView::State() const {
    return {Page() ? FrameGetGeometry(Page()).size : Coord2f{0, 0}, ScrollOf(Child(CHILD_BAR_H)),
            ScrollOf(Child(CHILD_BAR_V))};
}

// --- layout -------------------------------------------------------------------------------------------

static constexpr FrameMargins HEADER_PLACE =
    FRAME_MARGIN_TOP | FRAME_MARGIN_FILL_WIDTH | FRAME_MARGIN_USE_HEIGHT;

Coord2f CtlView::RoomBelowHeader(const Coord2f & size) const {
    if (!HasHeader()) return size;
    Rect2f room = {0, 0, size.x, size.y};
    Coord2f occupied = {};
    FrameMarginsMeasure(Child(CHILD_HEADER), HEADER_PLACE, &room, &occupied);
    return {size.x, std::max(0.0f, size.y - occupied.y)};
}

// Free: the page is as large as it likes.
Coord2f CtlView::MeasurePage(const Coord2f & room, bool isLevelFree, bool isUprightFree) const {
    return FrameCalcSize(Page(), {isLevelFree ? 0 : room.x, isUprightFree ? 0 : room.y});
}

// At its edge of the free space, with a gap between it and the page.
void CtlView::PlaceBar(u32 code, bool isNeeded, Rect2f * room) {
    constexpr f32 GAP = 4;
    const bool isUpright = code == CHILD_BAR_V;
    FrameId bar = Child(code);
    if (!isNeeded) {
        if (bar) FrameDestroy(bar);
        return;
    }
    if (!bar) {
        bar = FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT | (isUpright ? 0 : CTLSCROLL_STYLE_HORIZONTAL),
                          code, CtlScrollProc);
        const auto skin = FrameAsk<CtlViewMsgScrollClass>(Id());
        if (skin.proc) FrameSubclass(bar, skin.proc);
    }
    FrameShow(bar, m_areBarsShown);
    const FrameMargins edge = isUpright
                                  ? Has(CTLVIEW_STYLE_SCROLL_LEFT) ? FRAME_MARGIN_LEFT : FRAME_MARGIN_RIGHT
                              : Has(CTLVIEW_STYLE_SCROLL_TOP) ? FRAME_MARGIN_TOP
                                                              : FRAME_MARGIN_BOTTOM;
    FrameMarginsPlace(bar,
                      edge | (isUpright ? FRAME_MARGIN_FILL_HEIGHT | FRAME_MARGIN_USE_WIDTH
                                        : FRAME_MARGIN_FILL_WIDTH | FRAME_MARGIN_USE_HEIGHT),
                      room);
    FrameMarginsInset(GAP, edge, room);
}

static void SetBar(FrameId bar, f32 seen, f32 whole) {
    if (!bar) return;
    CtlScrollSetPage(bar, MathRoundToUnsigned(seen));
    CtlScrollSetRange(bar, {0, std::max(0, MathCeilToInt(whole) - 1)});
}

void CtlView::Lay(const Coord2f & size) {
    constexpr f32 ROUNDING = 0.1f;
    if (!Page()) return;
    const CtlViewState before = State();
    const bool isLevel = Has(STYLE_SCROLL_H), isUpright = Has(STYLE_SCROLL_V);
    const bool isAlways = Has(CTLVIEW_STYLE_BARS_ALWAYS);
    const Coord2f whole = RoomBelowHeader(size);
    Coord2f page = MeasurePage(whole, isLevel, isUpright);

    Rect2f room = {0, 0, size.x, size.y};
    PlaceBar(CHILD_BAR_V, isUpright && (isAlways || page.y > whole.y + ROUNDING), &room);
    if (IsGone()) return;
    PlaceBar(CHILD_BAR_H, isLevel && (isAlways || page.x > whole.x + ROUNDING), &room);
    if (IsGone()) return;
    if (HasHeader()) FrameMarginsPlace(Child(CHILD_HEADER), HEADER_PLACE, &room);
    const Coord2f seen = {std::max(0.0f, room.x1 - room.x0), std::max(0.0f, room.y1 - room.y0)};
    if (seen.x != whole.x || seen.y != whole.y) page = MeasurePage(seen, isLevel, isUpright);
    if (IsGone() || !Page()) return;

    SetBar(Child(CHILD_BAR_V), seen.y, page.y);
    SetBar(Child(CHILD_BAR_H), seen.x, page.x);
    PlacePage(room, page);
    const bool scrolls = m_areBarsShown && (Child(CHILD_BAR_H) || Child(CHILD_BAR_V));
    FrameSetMouseFlags(Id(), scrolls ? FRAME_MOUSE_WHEEL : FRAME_MOUSE_NONE,
                       scrolls ? FRAME_MOUSE_NONE : FRAME_MOUSE_WHEEL);
    CtlViewChange change = {before, State()};
    change.now.pageSize = page;
    if (page.x != before.pageSize.x || page.y != before.pageSize.y) Notify(change);
}

void CtlView::PlacePage(const Rect2f & room, const Coord2f & page) {
    const Coord2f seen = {std::max(0.0f, room.x1 - room.x0), std::max(0.0f, room.y1 - room.y0)};
    FrameSetRect(Child(CHILD_CLIP), {room.x0, room.y0}, seen);
    const bool isRight = Has(CTLVIEW_STYLE_ALIGN_RIGHT) && page.x < seen.x;
    const bool isBottom = Has(CTLVIEW_STYLE_ALIGN_BOTTOM) && page.y < seen.y;
    FrameSetRect(Page(), {isRight ? seen.x - page.x : 0, isBottom ? 0 : seen.y - page.y}, page);
    MoveClip();
}

// --- scrolling ----------------------------------------------------------------------------------------

void CtlView::MoveClip() {
    const CtlViewState state = State();
    FrameSetScrollOffset(Child(CHILD_CLIP),
                         {-static_cast<f32>(state.horizontal.pos), static_cast<f32>(state.vertical.pos)});
}

void CtlView::SetScrollPos(u32 code, i32 pos) {
    const FrameId bar = Child(code);
    if (!bar || CtlScrollGetPos(bar) == pos) return;
    CtlScrollSetPos(bar, pos);
    MoveClip();
}

void CtlView::ShowRect(const Rect2f & rect) {
    if (!VERIFY(MathRectIsValid(rect))) return;
    if (const FrameId bar = Child(CHILD_BAR_H))
        CtlScrollEnsureVisible(bar, MathFloorToInt(rect.x0), MathCeilToInt(rect.x1));
    if (const FrameId bar = IsGone() ? FRAME_NONE : Child(CHILD_BAR_V)) {
        const i32 end = CtlScrollGetRange(bar).max + 1;  // it counts from the top
        CtlScrollEnsureVisible(bar, end - MathCeilToInt(rect.y1), end - MathFloorToInt(rect.y0));
    }
}

// A page is less than what is seen: the last line of one is the first of the next.
void CtlView::OnBar(const FrameNotifyMsg & notify) {
    if (const auto * moved = notify.As<ScrollMoved>()) return SetScrollPos(notify.childCode, moved->pos);
    const auto * step = notify.As<ScrollStepped>();
    if (!step) return;
    const i32 page = static_cast<i32>(CtlScrollGetPage(notify.frame)) - m_lineStep;
    CtlScrollAnimate(notify.frame, step->lines * m_lineStep + step->pages * page);
}

// --- messages -----------------------------------------------------------------------------------------

void CtlView::OnChildNotify(const FrameNotifyMsg & notify) {
    if (notify.childCode == CHILD_CLIP) PassOn(notify);
    if (notify.childCode == CHILD_BAR_H || notify.childCode == CHILD_BAR_V) OnBar(notify);
}

bool CtlView::OnControlMessage(const FrameMsg & msg) {
    const auto create = [](FrameId parent, u32 code, const CtlViewPage & page) {
        return FrameCreate(parent, page.styles | FRAME_STYLE_SIZED, code, page.proc, page.param);
    };
    if (msg.Is<GetHeader>()) {
        msg.Data<GetHeader>().value = Child(CHILD_HEADER);
    } else if (msg.Is<GetState>()) {
        msg.Data<GetState>().value = State();
    } else if (msg.Is<CtlViewMsgScrollClass>()) {
        // only a skin has one
    } else if (msg.Is<GetPage>()) {
        msg.Data<GetPage>().value = Page();
    } else if (msg.Is<ShowBars>()) {
        m_areBarsShown = msg.Data<ShowBars>().value;
        FrameInvalidateLayout(Id());
    } else if (msg.Is<MakeVisible>()) {
        ShowRect(msg.Data<MakeVisible>().value);
    } else if (msg.Is<SetHeader>()) {
        if (const FrameId header = Child(CHILD_HEADER)) FrameDestroy(header);
        if (!IsGone()) create(Id(), CHILD_HEADER, msg.Data<SetHeader>().value);
    } else if (msg.Is<SetScrollPosH>()) {
        SetScrollPos(CHILD_BAR_H, msg.Data<SetScrollPosH>().value);
    } else if (msg.Is<SetLineStep>()) {
        m_lineStep = msg.Data<SetLineStep>().value;
    } else if (msg.Is<SetPage>()) {
        FrameDestroyChildren(Child(CHILD_CLIP));
        if (!IsGone()) create(Child(CHILD_CLIP), CHILD_PAGE, msg.Data<SetPage>().value);
    } else if (msg.Is<SetScrollPosV>()) {
        SetScrollPos(CHILD_BAR_V, msg.Data<SetScrollPosV>().value);
    } else if (msg.Is<ShowHeader>()) {
        if (VERIFY(Child(CHILD_HEADER))) FrameShow(Child(CHILD_HEADER), msg.Data<ShowHeader>().value);
        FrameInvalidateLayout(Id());
    } else {
        return false;
    }
    return true;
}

void CtlView::OnMessage(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgCreate::ID: OnCreate(msg.Data<FrameMsgCreate>().param.As<CtlViewPage>()); break;
    case FrameMsgFocus::ID:
        if (Page()) FrameForward(Page(), msg);
        break;
    case FrameMsgMouseWheel::ID: {
        const FrameId bar = Child(CHILD_BAR_V) ? Child(CHILD_BAR_V) : Child(CHILD_BAR_H);
        if (bar) CtlScrollAnimate(bar, msg.Data<FrameMsgMouseWheel>().wheel > 0 ? -m_lineStep : m_lineStep);
        break;
    }
    case FrameMsgChildNotify::ID: OnChildNotify(msg.Data<FrameMsgChildNotify>().notify); break;
    case FrameMsgSize::ID: Lay(msg.Data<FrameMsgSize>().size); break;
    case FrameMsgMeasure::ID: {
        auto & measure = msg.Data<FrameMsgMeasure>();
        if (!Page()) break;
        const Coord2f size = FrameCalcSize(Page(), measure.limit);
        measure.size = {std::min(size.x, measure.limit.x), std::min(size.y, measure.limit.y)};
        break;
    }
    default:
        if (msg.id < FRAME_MSG_EX) break;
        if (!OnControlMessage(msg) && msg.id < FRAME_EVENT && Page()) FrameForward(Page(), msg);
        return;
    }
    FrameCallBaseProc(msg);
}

void CtlViewProc(const FrameMsg & msg) { CtlInstanceProc<CtlView>(msg); }

FrameId CtlViewSetPage(FrameId view, u32 styles, FrameProc proc, FrameParam param) {
    FrameSend(view, SetPage{{styles, proc, param}});
    return FrameIsValid(view) ? CtlViewGetPage(view) : FRAME_NONE;
}
FrameId CtlViewGetPage(FrameId view) { return FrameAsk<GetPage>(view).value; }
FrameId CtlViewSetHeader(FrameId view, u32 styles, FrameProc proc, FrameParam param) {
    FrameSend(view, SetHeader{{styles, proc, param}});
    return FrameIsValid(view) ? CtlViewGetHeader(view) : FRAME_NONE;
}
FrameId CtlViewGetHeader(FrameId view) { return FrameAsk<GetHeader>(view).value; }
void CtlViewShowHeader(FrameId view, bool isShown) { FrameSend(view, ShowHeader{isShown}); }
void CtlViewShowBars(FrameId view, bool areShown) { FrameSend(view, ShowBars{areShown}); }

CtlViewScroll CtlViewGetScrollDataH(FrameId view) { return FrameAsk<GetState>(view).value.horizontal; }
CtlViewScroll CtlViewGetScrollDataV(FrameId view) { return FrameAsk<GetState>(view).value.vertical; }
void CtlViewSetScrollPosH(FrameId view, i32 pos) { FrameSend(view, SetScrollPosH{pos}); }
void CtlViewSetScrollPosV(FrameId view, i32 pos) { FrameSend(view, SetScrollPosV{pos}); }
void CtlViewSetLineStep(FrameId view, i32 units) { FrameSend(view, SetLineStep{units}); }
void CtlViewMakeVisible(FrameId view, const Rect2f & rect) { FrameSend(view, MakeVisible{rect}); }
