// gmdocklayout.h - lays out a window's children and measures the window, both with one function.
//
//     class CGoldLine final : public GmDockPanel {
//         void OnLayout(GmDockLayout & layout) override {
//             layout.Add(Child(CHILD_ICON), GM_DOCK_LEFT);
//             layout.AddSpace(4, FRAME_MARGIN_LEFT);
//             layout.Add(Child(CHILD_AMOUNT), GM_DOCK_FILL);
//         }
//     };
//
// Each child takes a part of the free space at one of its edges. Hidden and missing children take none. For fixed
// layouts, CtlLayout (engine/controls/ctllayout.h) does the same with a table.
#pragma once
#include "qv/ui/controls/uictlinstance.h"

constexpr FrameMargins GM_DOCK_FILL = FRAME_MARGIN_FILL_WIDTH | FRAME_MARGIN_FILL_HEIGHT;
// Columns from the left or right. Children keep their own height and are centred vertically.
constexpr FrameMargins GM_DOCK_LEFT = FRAME_MARGIN_CONSUME_WIDTH | FRAME_MARGIN_LEFT | FRAME_MARGIN_CENTRE;
constexpr FrameMargins GM_DOCK_RIGHT = FRAME_MARGIN_CONSUME_WIDTH | FRAME_MARGIN_RIGHT | FRAME_MARGIN_CENTRE;
constexpr FrameMargins GM_DOCK_LEFT_TOP = FRAME_MARGIN_CONSUME_WIDTH | FRAME_MARGIN_LEFT | FRAME_MARGIN_TOP;
constexpr FrameMargins GM_DOCK_RIGHT_TOP = FRAME_MARGIN_CONSUME_WIDTH | FRAME_MARGIN_RIGHT | FRAME_MARGIN_TOP;
constexpr FrameMargins GM_DOCK_RIGHT_BOTTOM =
    FRAME_MARGIN_CONSUME_WIDTH | FRAME_MARGIN_RIGHT | FRAME_MARGIN_BOTTOM;
// Rows from the top or bottom. "ROW" stretches the child to the free width; otherwise it keeps its own.
constexpr FrameMargins GM_DOCK_TOP_ROW =
    FRAME_MARGIN_CONSUME_HEIGHT | FRAME_MARGIN_TOP | FRAME_MARGIN_FILL_WIDTH;
constexpr FrameMargins GM_DOCK_BOTTOM_ROW =
    FRAME_MARGIN_CONSUME_HEIGHT | FRAME_MARGIN_BOTTOM | FRAME_MARGIN_FILL_WIDTH;
constexpr FrameMargins GM_DOCK_TOP = FRAME_MARGIN_CONSUME_HEIGHT | FRAME_MARGIN_TOP | FRAME_MARGIN_CENTRE;
constexpr FrameMargins GM_DOCK_TOP_LEFT = FRAME_MARGIN_CONSUME_HEIGHT | FRAME_MARGIN_TOP | FRAME_MARGIN_LEFT;
constexpr FrameMargins GM_DOCK_BOTTOM =
    FRAME_MARGIN_CONSUME_HEIGHT | FRAME_MARGIN_BOTTOM | FRAME_MARGIN_CENTRE;

class GmDockLayout {
public:
    explicit GmDockLayout(const FrameMsgSize & msg) : m_freeArea{0, 0, msg.size.x, msg.size.y} {}
    explicit GmDockLayout(FrameMsgMeasure * msg) : m_measureMsg(msg) {}  // enlarges msg->size with each child
    GmDockLayout(const GmDockLayout &) = delete;
    GmDockLayout & operator=(const GmDockLayout &) = delete;

    using Params = FrameMarginsParams;
    static constexpr Params Width(f32 width) {
        return {.inputMask = Params::WIDTH_IS, .childSize = {width, 0}};
    }
    static constexpr Params MinWidth(f32 width) {
        return {.inputMask = Params::WIDTH_AT_LEAST, .childSize = {width, 0}};
    }
    static constexpr Params Height(f32 height) {
        return {.inputMask = Params::HEIGHT_IS, .childSize = {0, height}};
    }
    static constexpr Params MaxHeight(f32 height) {
        return {.inputMask = Params::HEIGHT_AT_MOST, .childSize = {0, height}};
    }
    void Add(FrameId child, FrameMargins flags, const Params & params = {});
    void Add(FrameId child, FrameMargins flags, const Coord2f & size) {
        Add(child, flags, {.inputMask = Params::WIDTH_IS | Params::HEIGHT_IS, .childSize = size});
    }
    void AddSpace(f32 space, FrameMargins edges);

    bool IsMeasuring() const { return m_measureMsg != nullptr; }
    const Rect2f & FreeArea() const { return m_freeArea; }  // remaining space; only while laying out

private:
    void MeasureChild(FrameId child, FrameMargins flags, const Params & params);
    void GrowToFit(const Coord2f & size);
    Coord2f GetRemainingLimit() const;

    Rect2f m_freeArea = {0, 0, 0, 0};
    FrameMsgMeasure * m_measureMsg = nullptr;
    Coord2f m_usedSize = {0, 0};  // size of the edges that previous children take
};

// A window with such a layout. Override OnMeasure to add to the size of its children.
template <class Base>  // derived from UiCtlInstance
class GmDockPanelOn : public Base {
protected:
    using Base::Base;

    virtual void OnLayout(GmDockLayout & layout) = 0;
    void OnSize(const FrameMsgSize & msg) override {
        GmDockLayout layout(msg);
        OnLayout(layout);
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        GmDockLayout layout(&msg);
        OnLayout(layout);
    }
};
using GmDockPanel = GmDockPanelOn<UiCtlInstance>;
