// Turning the pages of a book by dragging, clicking and jumping.
#include "qv/ui/game/book/bkturner.h"
#include "testlib/test.h"

// Runs until no sheet moves, and returns the number of pages that were turned.
static u32 Settle(BkTurner * turner) {
    u32 turnedPages = 0, previousPage = turner->CurrentPage();
    for (u32 step = 0; step < 600; ++step) {
        turner->Tick(0.016f);
        turnedPages += previousPage != turner->CurrentPage();
        previousPage = turner->CurrentPage();
    }
    return turnedPages;
}

// Returns the page that is visible when no sheet moves.
static u32 GetVisiblePage(const BkTurner & turner) {
    const f32 turnedEdge = turner.GetDirection() == BkTurner::FORWARD ? 0 : BkTurner::BOOK_SIZE.x;
    return turner.TurningPage() != BkTurner::NO_PAGE && turner.EdgeX() == turnedEdge ? turner.TurningPage()
                                                                                     : turner.CurrentPage();
}

TEST(BookTurner, SettlesOnTargetPageAfterRandomInput) {
    constexpr u32 PAGES = 19;
    TestRandom random;
    BkTurner turner;
    turner.Open(PAGES);
    u32 ms = 0;
    for (u32 step = 0; step < 3000; ++step, ms += random.Below(600)) {
        const Coord2f point = {static_cast<f32>(random.Below(620)) - 50,
                               static_cast<f32>(random.Below(520)) - 30};
        switch (random.Below(6)) {
        case 0: turner.GoToPage(random.Below(PAGES + 3)); break;
        case 1: turner.Press(point, ms); break;
        case 2: turner.DragPageEdge(point.x); break;
        case 3: turner.Release(point, ms); break;
        default: turner.Tick(0.001f * static_cast<f32>(random.Below(200)));
        }
        ASSERT_LT(turner.CurrentPage(), PAGES);
        ASSERT_TRUE(turner.TurningPage() < PAGES || turner.TurningPage() == BkTurner::NO_PAGE) << step;
        ASSERT_TRUE(turner.EdgeX() >= -1 && turner.EdgeX() <= BkTurner::BOOK_SIZE.x + 1) << turner.EdgeX();
    }
    turner.Release({0, 0}, ms);
    Settle(&turner);
    for (const u32 page : {9u, 0u, 18u, 17u, 2u}) {
        turner.GoToPage(page);
        Settle(&turner);
        EXPECT_EQ(turner.CurrentPage(), page);
    }
}

TEST(BookTurner, ClicksAndDragsTurnOnePage) {
    const auto getPageAfterDrag = [](Coord2f pressPoint, Coord2f releasePoint, u32 startPage, u32 ms = 200) {
        BkTurner turner;
        turner.Open(6);
        turner.GoToPage(startPage);
        Settle(&turner);
        turner.Press(pressPoint, 0);
        turner.DragPageEdge(releasePoint.x);
        turner.Release(releasePoint, ms);
        Settle(&turner);
        return turner.CurrentPage();
    };
    constexpr Coord2f RIGHT_CORNER = {500, 10}, RIGHT = {400, 200}, LEFT = {100, 200};
    EXPECT_EQ(getPageAfterDrag(RIGHT_CORNER, RIGHT_CORNER, 2), 3u) << "a click on a corner";
    EXPECT_EQ(getPageAfterDrag(RIGHT, RIGHT, 2), 2u) << "a click on the page";
    EXPECT_EQ(getPageAfterDrag(RIGHT, LEFT, 2), 3u);
    EXPECT_EQ(getPageAfterDrag(LEFT, RIGHT, 2), 1u);
    EXPECT_EQ(getPageAfterDrag(LEFT, RIGHT, 0), 0u) << "there is no page before the table of contents";
    EXPECT_EQ(getPageAfterDrag(RIGHT, LEFT, 5), 5u) << "there is no page after the last one";

    BkTurner turner;
    turner.Open(19);
    EXPECT_EQ(turner.GoToPage(9), BkSound::RIFFLE);
    EXPECT_EQ(Settle(&turner), 3u) << "a long jump only shows its last pages";
    EXPECT_EQ(turner.GoToPage(11), BkSound::TURN);
    EXPECT_EQ(Settle(&turner), 2u);

    for (const u32 firstTarget : {10u, 12u}) {  // a new target while a sheet is moving
        turner.GoToPage(firstTarget);
        turner.Tick(0.05f);
        turner.GoToPage(11);
        Settle(&turner);
        EXPECT_EQ(GetVisiblePage(turner), 11u);
    }
}
