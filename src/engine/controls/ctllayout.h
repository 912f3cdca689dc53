// ctllayout.h - arranges the children of a frame in nested rows and columns.
//
// A window describes its layout once, applies it to each new size, and measures its own size with it:
//
//     m_layout.BeginColumn();
//     m_layout.AddFrame(CHILD_TEXT, CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_TOP);
//     m_layout.BeginRow(CTLLAYOUT_RIGHT, CTLLAYOUT_TOP).SetMargins({.top = 8});
//     m_layout.AddFrame(CHILD_OK, CTLLAYOUT_LEFT, CTLLAYOUT_MIDDLE).SetMinSize({.x = 80});
//     m_layout.AddFrame(CHILD_CANCEL, CTLLAYOUT_LEFT, CTLLAYOUT_MIDDLE).SetMinSize({.x = 80});
//     m_layout.End();
//     m_layout.End();
//     ...
//     void OnSize(const FrameMsgSize & msg) { m_layout.Apply(Id(), msg.size); }
//     void OnMeasure(FrameMsgMeasure & msg) { m_layout.Measure(Id(), &msg); }
//
// Each element is aligned with an edge of the remaining space, centred in it, or fills it. In a row, it takes its
// width from the following elements, in a column its height. Children that are hidden or do not exist take no space.
#pragma once
#include "engine/frame/frame.h"
#include <initializer_list>
#include <vector>

enum CtlLayoutX : u8 {
    CTLLAYOUT_LEFT,
    CTLLAYOUT_CENTRE,  // takes no space from others, like MIDDLE
    CTLLAYOUT_RIGHT,
    CTLLAYOUT_FILL_WIDTH,
};
enum CtlLayoutY : u8 {
    CTLLAYOUT_TOP,
    CTLLAYOUT_MIDDLE,
    CTLLAYOUT_BOTTOM,
    CTLLAYOUT_FILL_HEIGHT,
};

class CtlLayout {
public:
    class Node {  // an element; a width or height of 0 sets no limit
    public:
        Node & SetMaxSize(const Coord2f & size) { return SetSize(size, MAX); }
        Node & SetMinSize(const Coord2f & size) { return SetSize(size, MIN); }
        Node & SetExactSize(const Coord2f & size) { return SetSize(size, EXACT); }
        Node & SetMargins(const FrameInsets & margins) {
            m_margins = margins;
            return *this;
        }

    private:
        friend class CtlLayout;
        enum Type : u8 {
            COLUMN,
            FRAME,
            SPACE,
            ROW,
            END,  // end of the innermost open row or column
        };
        enum Limit : u8 {
            NONE,
            MAX,
            MIN,
            EXACT,
        };
        Node & SetSize(const Coord2f & size, Limit limit) {
            m_size = size;
            m_limit = limit;
            return *this;
        }

        Type m_type = END;
        Limit m_limit = NONE;
        u32 m_childCode = 0;
        f32 m_space = 0;
        u32 m_flags = 0;  // FrameMargins
        Coord2f m_size = {};
        FrameInsets m_margins = {};
    };

    // The returned references are valid until the next call. usesSpace: takes space from the following elements.
    Node & BeginColumn(CtlLayoutX alignX = CTLLAYOUT_FILL_WIDTH, CtlLayoutY alignY = CTLLAYOUT_FILL_HEIGHT,
                       bool usesSpace = true) {
        return AddNode(Node::COLUMN, alignX, alignY, usesSpace);
    }
    Node & BeginRow(CtlLayoutX alignX = CTLLAYOUT_FILL_WIDTH, CtlLayoutY alignY = CTLLAYOUT_FILL_HEIGHT,
                    bool usesSpace = true) {
        return AddNode(Node::ROW, alignX, alignY, usesSpace);
    }
    Node & AddFrame(u32 childCode, CtlLayoutX alignX, CtlLayoutY alignY, bool usesSpace = true);
    // Adds a row of buttons with this minimum width.
    void AddButtons(std::initializer_list<u32> childCodes, f32 width, f32 spacing, CtlLayoutX alignX,
                    CtlLayoutY alignY);
    void AddSpace(f32 space);  // before the next element: to its left in a row, above it in a column
    void AddSpace(f32 space, CtlLayoutX alignX, CtlLayoutY alignY);
    void End();
    void Clear() { m_nodes.clear(); }

    void Apply(FrameId frame, const Coord2f & size) const;
    Coord2f Measure(FrameId frame, const Coord2f & limit) const;  // limit 0: unlimited
    // Keeps the message's size if the layout is empty.
    void Measure(FrameId frame, FrameMsgMeasure * msg) const;

private:
    class Walker;

    Node & AddNode(Node::Type type, CtlLayoutX alignX, CtlLayoutY alignY, bool usesSpace = true);
    bool IsComplete() const;

    std::vector<Node> m_nodes;
};
