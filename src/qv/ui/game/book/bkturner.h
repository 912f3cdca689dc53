// bkturner.h - the movement of turning pages: dragged by the player, or automatically to a distant page.
//
// An open book is 512 wide. The moving edge of the turning sheet is between the right end (512) and the left end (0),
// and follows its target like a spring. When several pages turn, each comes to rest before the next one starts.
#pragma once
#include "base/rtl/rtlmath.h"

enum class BkSound : u8 {
    NONE,
    TURN,    // one page
    RIFFLE,  // many pages
    FALL,    // a page falls back, or is laid down slowly
};

class BkTurner {
public:
    enum Direction : u8 {
        BACK,
        FORWARD,
        NO_DIRECTION,
    };
    static constexpr Coord2f BOOK_SIZE = {512, 450};
    static constexpr u32 NO_PAGE = ~0u;

    void Open(u32 pageCount);  // at the contents
    void SetPageCount(u32 pageCount);

    BkSound GoToPage(u32 page);  // Turns at most the last three pages.
    BkSound Tick(f32 seconds);

    bool Press(const Coord2f & point, u32 ms);  // false: there is no page to turn at this point
    void DragPageEdge(f32 x);
    BkSound Release(const Coord2f & point, u32 ms);

    u32 CurrentPage() const { return m_currentPage; }
    u32 TurningPage() const { return m_turningPage; }  // the page that becomes visible; NO_PAGE: none
    f32 EdgeX() const { return m_pageEdge.value; }
    Direction GetDirection() const { return m_direction; }

private:
    enum Area : u8 {  // corners and pages of the open book
        LEFT_BOTTOM,
        RIGHT_BOTTOM,
        LEFT_TOP,
        RIGHT_TOP,
        LEFT,
        RIGHT,
        OUTSIDE,
    };
    static Area GetAreaAt(const Coord2f & point);
    static bool IsCorner(Area area) { return area < LEFT; }
    static bool IsRight(Area area) { return area & 1; }

    void StopAt(u32 page);
    void StartTurning(Direction direction);
    bool IsAtRest() const { return m_pageEdge.value == m_pageEdge.target; }

    MathSpring m_pageEdge = {.smoothTime = 0.15f};
    Direction m_direction = NO_DIRECTION;
    Area m_pressedArea = OUTSIDE;  // where the player holds the page
    u32 m_pressMs = 0;
    u32 m_pageCount = 0;
    u32 m_currentPage = 0;
    u32 m_targetPage = 0;
    u32 m_turningPage = NO_PAGE;
    bool m_playsTurnSounds = false;  // plays a sound for each page
};
