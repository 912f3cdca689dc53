// Turning the pages of a book by dragging, clicking and jumping.
#include "qv/ui/game/book/bkturner.h"
#include "testlib/test.h"

// Runs until no sheet moves, and returns the number of pages that were turned.
static u32 Settle(BkTurner * turner) {
    u32 turnedPages = 0, front = turner->CurrentPage();
    for (u32 i = 0; i < 600; ++i) {
        turner->Tick(0.016f);
        turnedPages += front != turner->CurrentPage();
        front = turner->CurrentPage();
    }
    return turnedPages;
}

// Returns the page that is visible when no sheet moves.
static u32 GetVisiblePage(const BkTurner & turner) {
    const f32 end = turner.GetDirection() == BkTurner::FORWARD ? 0 : BkTurner::BOOK.x;
    return turner.TurningPage() != BkTurner::NO_PAGE && turner.Edge() == end ? turner.TurningPage()
                                                                             : turner.CurrentPage();
}

TEST(BookTurner, SettlesOnTargetPageAfterRandomInput) {
    constexpr u32 PAGES = 19;
    TestRandom random;
    BkTurner turner;
    turner.Open(PAGES);
    u32 ms = 0;
    for (u32 i = 0; i < 3000; ++i, ms += random.Below(600)) {
        const Coord2f at = {static_cast<f32>(random.Below(620)) - 50,
                            static_cast<f32>(random.Below(520)) - 30};
        switch (random.Below(6)) {
        case 0: turner.GoToPage(random.Below(PAGES + 3)); break;
        case 1: turner.Press(at, ms); break;
        case 2: turner.Drag(at.x); break;
        case 3: turner.Release(at, ms); break;
        default: turner.Tick(0.001f * static_cast<f32>(random.Below(200)));
        }
        ASSERT_LT(turner.CurrentPage(), PAGES);
        ASSERT_TRUE(turner.TurningPage() < PAGES || turner.TurningPage() == BkTurner::NO_PAGE) << i;
        ASSERT_TRUE(turner.Edge() >= -1 && turner.Edge() <= BkTurner::BOOK.x + 1) << turner.Edge();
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
    const auto getPageAfterDrag = [](Coord2f pressed, Coord2f released, u32 from, u32 ms = 200) {
        BkTurner turner;
        turner.Open(6);
        turner.GoToPage(from);
        Settle(&turner);
        turner.Press(pressed, 0);
        turner.Drag(released.x);
        turner.Release(released, ms);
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

    for (const u32 other : {10u, 12u}) {  // a new target while a sheet is moving
        turner.GoToPage(other);
        turner.Tick(0.05f);
        turner.GoToPage(11);
        Settle(&turner);
        EXPECT_EQ(GetVisiblePage(turner), 11u);
    }
}
