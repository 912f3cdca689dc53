// The four kinds of books: pages, scroll, album and letter.
#include "qv/item/itcli.h"
#include "qv/item/itclibook.h"
#include "qv/item/itcliinv.h"
#include "qv/ui/game/book/bkbook.h"
#include "qv/ui/game/view/gmviewint.h"
#include "qv/ui/game/view/gmwindows.h"
#include "testlib/player/gameharness.h"
#include <bit>

static u32 FindBook(BookType type) {
    for (const u32 item : ItemCliInventoryListItems(ItemCliInventoryGetPlayer(), 200))
        if (ItemCliGetBook(item) != ITEM_BOOKS && ItemBookDefGet(ItemCliGetBook(item)).type == type)
            return item;
    return 0;
}
static u32 CountPages() { return static_cast<u32>(std::popcount(BkGetBook().foundPageMask)); }

namespace {

struct BookHarness : GameHarness {
    BookHarness() : GameHarness({TOPIC_ITCLI, TOPIC_ITCLIINV, TOPIC_ITCLIBOOK}) { SendCommand("books"); }
    FrameId Open(BookType type) {
        const FrameId window = FrameCreate(FRAME_ROOT, FRAME_STYLE_POPUP, 1, BookProc);
        FrameSetRect(window, {200, 150}, {0, 0});
        GmBookShow(window, FindBook(type), 0);
        Advance(1500);
        return window;
    }
    void RequestAndWait(BkRequest::Kind kind, u32 page) {  // for the answer
        BkSendRequest(kind, page);
        Advance(1500);
        AnswerRequests();
        Advance(1500);
    }
};

}  // namespace

TEST(Books, PagesCanBeInsertedAndTakenOut) {
    BookHarness harness;
    const FrameId book = harness.Open(BOOK_TWO_PAGES);
    harness.TakeScreenshot("book contents");
    harness.ClickText("The ferry");
    harness.Advance(1500);
    EXPECT_TRUE(harness.Find("She is called Patience"));
    harness.TakeScreenshot("book page");
    BkSendRequest(BkRequest::GO_TO, 3);
    harness.Advance(100);
    harness.TakeScreenshot("book turning");
    harness.Advance(1500);
    EXPECT_TRUE(harness.Find("This page is missing"));
    const u32 previousCount = CountPages();
    harness.RequestAndWait(BkRequest::INSERT, 3);
    EXPECT_EQ(CountPages(), previousCount + 1);
    EXPECT_TRUE(harness.Find("Twice a day the sea"));
    harness.RequestAndWait(BkRequest::TAKE_OUT, 3);
    EXPECT_EQ(CountPages(), previousCount);
    GmBookShow(book, FindBook(BOOK_TWO_PAGES), 0);  // opening an open book closes it
    harness.WaitUntilStill();
    EXPECT_FALSE(FrameIsValid(book));
    EXPECT_EQ(BkGetBook().bookId, u32{ITEM_BOOKS});
}

TEST(Books, ScrollIsDisabledUntilServerAnswers) {
    BookHarness harness;
    harness.Open(BOOK_SCROLL);
    EXPECT_TRUE(harness.Find("Drag a leaf with half a verse here"));
    harness.RequestAndWait(BkRequest::INSERT, 2);
    EXPECT_TRUE(harness.Find("it is asleep behind the hill"));
    harness.TakeScreenshot("scroll");
    harness.RequestAndWait(BkRequest::TAKE_OUT, 2);
    EXPECT_TRUE(harness.Find("Drag a leaf with half a verse here"));
    BkSendRequest(BkRequest::INSERT, 1);
    harness.DiscardRequests();  // the server never receives the request
    harness.Advance(6000);
    EXPECT_FALSE(FrameIsEnabledInTree(harness.Find("Drag a leaf with half a verse here")))
        << "the request is still pending";
}

TEST(Books, AlbumPageReturnsAfterInvalidDrop) {
    BookHarness harness;
    harness.Open(BOOK_ALBUM);
    harness.TakeScreenshot("album");
    EXPECT_FALSE(BkGetPage(3).isFound);
    harness.RequestAndWait(BkRequest::INSERT, 3);
    EXPECT_TRUE(BkGetPage(3).isFound);
    const FrameId tile = FrameGetChild(FrameGetChild(BkGetBook().view, 0), 3);
    harness.MoveMouse(FrameMapPoint(tile, {32, 32}, FRAME_ROOT));
    harness.PressMouse();
    harness.MoveMouse(FrameMapPoint(tile, {50, 50}, FRAME_ROOT));
    harness.TakeScreenshot("album drag");
    harness.ReleaseMouse();  // the page cannot be dropped there
    harness.MoveMouse({0, 0});
    EXPECT_TRUE(BkGetPage(3).isFound);
    const FrameId letter = harness.Open(BOOK_LETTER);
    harness.TakeScreenshot("letter");
    EXPECT_EQ(FrameGetGeometry(BkGetBook().view).size.x, 400);
    FrameSend(letter, BookClosed{});
    harness.WaitUntilStill();
    EXPECT_FALSE(FrameIsValid(letter));
}
