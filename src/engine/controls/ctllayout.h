// ctllayout.h - places the children of a frame in rows and columns, one within the other.
//
// A window describes its layout once, then hands it each new size, and asks it for its own:
//
//     m_layout.BeginColumn();
//     m_layout.AddFrame(CHILD_TEXT, CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_TOP);
//     m_layout.BeginRow(CTLLAYOUT_RIGHT, CTLLAYOUT_TOP).SetMargins({0, 0, 0, 8});
//     m_layout.AddFrame(CHILD_OK, CTLLAYOUT_LEFT, CTLLAYOUT_MIDDLE).SetMinSize({80, 0});
//     m_layout.AddFrame(CHILD_CANCEL, CTLLAYOUT_LEFT, CTLLAYOUT_MIDDLE).SetMinSize({80, 0});
//     m_layout.End();
//     m_layout.End();
//     ...
//     void OnSize(const FrameMsgSize & msg) { m_layout.Apply(Id(), msg.size); }
//     void OnMeasure(FrameMsgMeasure & msg) { m_layout.Measure(Id(), &msg); }
//
// Each one attaches to an edge of the free space around it, or lies in the middle, or fills it. In a row it takes its
// width from those that follow, in a column its height. A child that is hidden, or not there, takes no room.
#pragma once
#include "engine/frame/frame.h"
#include <initializer_list>
#include <vector>

enum CtlLayoutX : u8 {
    CTLLAYOUT_LEFT,
    CTLLAYOUT_CENTRE,  // takes no room from others, as MIDDLE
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
    class Node {  // a side of 0 sets nothing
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
            END,  // of the row or column that was begun last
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

    // What these give is good until the next one is added. takesRoom: from those that follow.
    Node & BeginColumn(CtlLayoutX x = CTLLAYOUT_FILL_WIDTH, CtlLayoutY y = CTLLAYOUT_FILL_HEIGHT,
                       bool takesRoom = true) {
        return Add(Node::COLUMN, x, y, takesRoom);
    }
    Node & BeginRow(CtlLayoutX x = CTLLAYOUT_FILL_WIDTH, CtlLayoutY y = CTLLAYOUT_FILL_HEIGHT,
                    bool takesRoom = true) {
        return Add(Node::ROW, x, y, takesRoom);
    }
    Node & AddFrame(u32 childCode, CtlLayoutX x, CtlLayoutY y, bool takesRoom = true);
    // Side by side in a row of their own, each at least so wide.
    void AddButtons(std::initializer_list<u32> childCodes, f32 width, f32 apart, CtlLayoutX x, CtlLayoutY y);
    void AddSpace(f32 space);  // before the next one: in a row to its left, in a column above it
    void AddSpace(f32 space, CtlLayoutX x, CtlLayoutY y);
    void End();
    void Clear() { m_nodes.clear(); }

    void Apply(FrameId frame, const Coord2f & size) const;
    Coord2f Measure(FrameId frame, const Coord2f & limit) const;  // a limit of 0: none
    void Measure(FrameId frame, FrameMsgMeasure * msg) const;     // leaves the answer alone when it has none

private:
    class Walk;

    Node & Add(Node::Type type, CtlLayoutX x, CtlLayoutY y, bool takesRoom);
    bool IsWhole() const;

    std::vector<Node> m_nodes;
};
