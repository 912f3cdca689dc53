// gmplace.h - lays a window's children out, and finds the window's own size, by one description.
//
//     class CGoldLine final : public GmDockPanel {
//         void Place(GmDockLayout & place) override {
//             place.Add(Child(CHILD_ICON), GM_DOCK_LEFT);
//             place.AddSpace(4, FRAME_MARGIN_LEFT);
//             place.Add(Child(CHILD_AMOUNT), GM_DOCK_FILL);
//         }
//     };
//
// Each child takes its part of the free space, from one of its edges. Children that are hidden or not there take none.
// Where a window never changes, a CtlLayout (engine/controls/ctllayout.h) says the same by a table.
#pragma once
#include "qv/ui/controls/uictlinstance.h"

constexpr FrameMargins GM_DOCK_FILL = FRAME_MARGIN_FILL_WIDTH | FRAME_MARGIN_FILL_HEIGHT;
// In a row, from either end; its height is its own.
constexpr FrameMargins GM_DOCK_LEFT = FRAME_MARGIN_USE_WIDTH | FRAME_MARGIN_LEFT | FRAME_MARGIN_CENTRE;
constexpr FrameMargins GM_DOCK_RIGHT = FRAME_MARGIN_USE_WIDTH | FRAME_MARGIN_RIGHT | FRAME_MARGIN_CENTRE;
constexpr FrameMargins GM_DOCK_LEFT_TOP = FRAME_MARGIN_USE_WIDTH | FRAME_MARGIN_LEFT | FRAME_MARGIN_TOP;
constexpr FrameMargins GM_DOCK_RIGHT_TOP = FRAME_MARGIN_USE_WIDTH | FRAME_MARGIN_RIGHT | FRAME_MARGIN_TOP;
constexpr FrameMargins GM_DOCK_RIGHT_BOTTOM =
    FRAME_MARGIN_USE_WIDTH | FRAME_MARGIN_RIGHT | FRAME_MARGIN_BOTTOM;
// In a column. A ROW is as wide as the free space.
constexpr FrameMargins GM_DOCK_TOP_ROW = FRAME_MARGIN_USE_HEIGHT | FRAME_MARGIN_TOP | FRAME_MARGIN_FILL_WIDTH;
constexpr FrameMargins GM_DOCK_BOTTOM_ROW =
    FRAME_MARGIN_USE_HEIGHT | FRAME_MARGIN_BOTTOM | FRAME_MARGIN_FILL_WIDTH;
constexpr FrameMargins GM_DOCK_TOP = FRAME_MARGIN_USE_HEIGHT | FRAME_MARGIN_TOP | FRAME_MARGIN_CENTRE;
constexpr FrameMargins GM_DOCK_TOP_LEFT = FRAME_MARGIN_USE_HEIGHT | FRAME_MARGIN_TOP | FRAME_MARGIN_LEFT;
constexpr FrameMargins GM_DOCK_BOTTOM = FRAME_MARGIN_USE_HEIGHT | FRAME_MARGIN_BOTTOM | FRAME_MARGIN_CENTRE;

class GmDockLayout {
public:
    explicit GmDockLayout(const FrameMsgSize & msg) : m_free{0, 0, msg.size.x, msg.size.y} {}
    explicit GmDockLayout(FrameMsgMeasure * msg) : m_measure(msg) {}  // the answer grows with each child
    GmDockLayout(const GmDockLayout &) = delete;
    GmDockLayout & operator=(const GmDockLayout &) = delete;

    using Params = FrameMarginsParams;
    static constexpr Params Width(f32 width) { return {.inputMask = Params::WIDTH_IS, .given = {width, 0}}; }
    static constexpr Params MinWidth(f32 width) {
        return {.inputMask = Params::WIDTH_AT_LEAST, .given = {width, 0}};
    }
    static constexpr Params Height(f32 height) {
        return {.inputMask = Params::HEIGHT_IS, .given = {0, height}};
    }
    static constexpr Params MaxHeight(f32 height) {
        return {.inputMask = Params::HEIGHT_AT_MOST, .given = {0, height}};
    }
    void Add(FrameId child, FrameMargins flags, const Params & params = {});
    void Add(FrameId child, FrameMargins flags, const Coord2f & size) {
        Add(child, flags, {.inputMask = Params::WIDTH_IS | Params::HEIGHT_IS, .given = size});
    }
    void AddSpace(f32 distance, FrameMargins edges);

    bool IsMeasuring() const { return m_measure != nullptr; }
    const Rect2f & Free() const { return m_free; }  // while it places

private:
    void Measure(FrameId child, FrameMargins flags, const Params & params);
    void Grow(const Coord2f & size);
    Coord2f Limit() const;

    Rect2f m_free = {0, 0, 0, 0};
    FrameMsgMeasure * m_measure = nullptr;
    Coord2f m_used = {0, 0};  // of the edges, by those that came before
};

// A window that is laid out so. Who wants more than its children need goes on from what these two do.
template <class Base>  // a UiCtlInstance
class GmDockPanelOn : public Base {
protected:
    using Base::Base;

    virtual void Place(GmDockLayout & place) = 0;
    void OnSize(const FrameMsgSize & msg) override {
        GmDockLayout place(msg);
        Place(place);
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        GmDockLayout place(&msg);
        Place(place);
    }
};
using GmDockPanel = GmDockPanelOn<UiCtlInstance>;
