// All four kinds of book, as the storyteller gives them away.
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
static u32 Count() { return static_cast<u32>(std::popcount(BkGetBook().pages)); }

namespace {

struct Reader : GameHarness {
    Reader() : GameHarness({TOPIC_ITCLI, TOPIC_ITCLIINV, TOPIC_ITCLIBOOK}) { SendCommand("books"); }
    FrameId Open(BookType type) {
        const FrameId window = FrameCreate(FRAME_ROOT, FRAME_STYLE_POPUP, 1, BookProc);
        FrameSetRect(window, {200, 150}, {0, 0});
        GmBookShow(window, FindBook(type), 0);
        Advance(1500);
        return window;
    }
    void Ask(BkRequest::Kind kind, u32 page) {  // and see what becomes of it
        BkSendRequest(kind, page);
        Advance(1500);
        AnswerRequests();
        Advance(1500);
    }
};

}  // namespace

TEST(Books, TurnTheirPages) {
    Reader reader;
    const FrameId book = reader.Open(BOOK_TWO_PAGES);
    reader.TakeScreenshot("book contents");
    reader.ClickText("The ferry");
    reader.Advance(1500);
    EXPECT_TRUE(reader.Find("She is called Patience"));
    reader.TakeScreenshot("book page");
    BkSendRequest(BkRequest::GO_TO, 3);
    reader.Advance(100);
    reader.TakeScreenshot("book turning");
    reader.Advance(1500);
    EXPECT_TRUE(reader.Find("This page is missing"));
    const u32 before = Count();
    reader.Ask(BkRequest::INSERT, 3);
    EXPECT_EQ(Count(), before + 1);
    EXPECT_TRUE(reader.Find("Twice a day the sea"));
    reader.Ask(BkRequest::TAKE_OUT, 3);
    EXPECT_EQ(Count(), before);
    GmBookShow(book, FindBook(BOOK_TWO_PAGES), 0);  // whoever opens it again closes it
    reader.WaitUntilStill();
    EXPECT_FALSE(FrameIsValid(book));
    EXPECT_EQ(BkGetBook().book, u32{ITEM_BOOKS});
}

TEST(Books, ScrollRollsUpWhileTheServerThinks) {
    Reader reader;
    reader.Open(BOOK_SCROLL);
    EXPECT_TRUE(reader.Find("Drag a leaf with half a verse here"));
    reader.Ask(BkRequest::INSERT, 2);
    EXPECT_TRUE(reader.Find("it is asleep behind the hill"));
    reader.TakeScreenshot("scroll");
    reader.Ask(BkRequest::TAKE_OUT, 2);
    EXPECT_TRUE(reader.Find("Drag a leaf with half a verse here"));
    BkSendRequest(BkRequest::INSERT, 1);
    reader.DiscardRequests();  // it never hears of that
    reader.Advance(6000);
    EXPECT_FALSE(FrameIsEnabledInTree(reader.Find("Drag a leaf with half a verse here")))
        << "it is under way";
}

TEST(Books, AlbumAndLetterHaveTheirOwnSize) {
    Reader reader;
    reader.Open(BOOK_ALBUM);
    reader.TakeScreenshot("album");
    EXPECT_FALSE(BkGetPage(3).isFound);
    reader.Ask(BkRequest::INSERT, 3);
    EXPECT_TRUE(BkGetPage(3).isFound);
    const FrameId tile = FrameGetChild(FrameGetChild(BkGetBook().view, 0), 3);
    reader.MoveMouse(FrameMapPoint(tile, {32, 32}, FRAME_ROOT));
    reader.PressMouse();
    reader.MoveMouse(FrameMapPoint(tile, {50, 50}, FRAME_ROOT));
    reader.TakeScreenshot("album drag");
    reader.ReleaseMouse();  // nobody takes it there
    reader.MoveMouse({0, 0});
    EXPECT_TRUE(BkGetPage(3).isFound);
    const FrameId letter = reader.Open(BOOK_LETTER);
    reader.TakeScreenshot("letter");
    EXPECT_EQ(FrameGetGeometry(BkGetBook().view).size.x, 400);
    FrameSend(letter, BookClosed{});
    reader.WaitUntilStill();
    EXPECT_FALSE(FrameIsValid(letter));
}
