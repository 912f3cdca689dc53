// bkturner.h - how the pages of a book turn: under the player's hand, or by themselves to a page far away.
//
// The book lies open 512 wide. The moving edge of the sheet that turns is somewhere between its right end, 512, and its
// left one, 0, and follows its target by a spring. While several pages turn, one settles before the next begins.
#pragma once
#include "base/rtl/rtlmath.h"

enum class BkSound : u8 {
    NONE,
    TURN,     // one page
    RIFFLE,   // many
    SETTLES,  // it falls back, or is laid down slowly
};

class BkTurner {
public:
    enum Way : u8 {
        BACK,
        FORWARD,
        NOWHERE,
    };
    static constexpr Coord2f BOOK = {512, 450};
    static constexpr u32 NO_PAGE = ~0u;

    void Open(u32 pageCount);  // at its contents
    void SetPageCount(u32 pageCount);

    BkSound GoTo(u32 page);  // from far away, the last three pages turn
    BkSound Tick(f32 seconds);

    bool Press(const Coord2f & point, u32 ms);  // false: it takes no page there
    void Drag(f32 x);
    BkSound Release(const Coord2f & point, u32 ms);

    u32 CurrentPage() const { return m_front; }  // the page that lies open,
    u32 TurningPage() const {
        return m_turning;
    }  // and the one that comes with the sheet that turns; or none
    f32 Edge() const { return m_edge.value; }
    Way GetDirection() const { return m_way; }

private:
    enum Part : u8 {  // of the open book: its corners, its pages
        LEFT_BOTTOM,
        RIGHT_BOTTOM,
        LEFT_TOP,
        RIGHT_TOP,
        LEFT,
        RIGHT,
        PARTS,  // outside
    };
    static Part PartAt(const Coord2f & point);
    static bool IsCorner(Part part) { return part < LEFT; }
    static bool IsRight(Part part) { return part & 1; }

    void Settle(u32 page);
    void Begin(Way way);
    bool IsAtRest() const { return m_edge.value == m_edge.target; }

    MathSpring m_edge = {0.15f, 0, 0, 0};
    Way m_way = NOWHERE;
    Part m_pressed = PARTS;  // where the player holds the page
    u32 m_pressMs = 0;
    u32 m_pageCount = 0;
    u32 m_front = 0;
    u32 m_target = 0;
    u32 m_turning = NO_PAGE;
    bool m_isHeard = false;  // each page by itself
};
