// All four kinds of book, as the storyteller gives them away.
#include "qv/comm/comm.h"
#include "qv/item/itcli.h"
#include "qv/item/itclibook.h"
#include "qv/item/itcliinv.h"
#include "qv/ui/game/book/bkbook.h"
#include "testlib/player/town.h"
#include <bit>

static u32 FindBook(BookType type) {
    for (const u32 item : ItemCliInventoryListItems(ItemCliInventoryGetPlayer(), 200))
        if (ItemCliGetBook(item) != ITEM_BOOKS && ItemBookDefGet(ItemCliGetBook(item)).type == type)
            return item;
    return 0;
}

static void Open(Player & player, BookType type) {
    ASSERT_TRUE(ItemCliUseItem(FindBook(type)));
    player.Until([=] { return BkGet().item == FindBook(type); });
    player.Wait(1500);
}

static u32 Count() { return static_cast<u32>(std::popcount(BkGet().pages)); }

TEST(Books, AreReadAndFilled) {
    Player player;
    EnterTown(player);
    ASSERT_TRUE(CommSendChat(u"/books", 0));
    player.Until([] { return FindBook(BOOK_LETTER) != 0; });

    // Pages that turn: its contents, a page that is there, and one that he puts in.
    Open(player, BOOK_TURNING);
    player.Picture("book contents");
    player.Click("The ferry");
    player.Until([&] { return player.Sees("She is called Patience"); });
    player.Wait(1500);
    player.Picture("book page");
    BkAsk(BkRequest::GO_TO, 3);
    player.Until([&] { return player.Sees("This page is missing"); });
    player.Wait(300);
    player.Picture("book turning");
    player.Wait(1500);
    player.Picture("book missing");
    const u32 before = Count();
    BkAsk(BkRequest::INSERT, 3);
    player.Until([=] { return Count() == before + 1; });
    player.Wait(300);
    EXPECT_TRUE(player.Sees("Twice a day the sea"));
    player.Click("Take it out");
    player.Until([=] { return Count() == before; });
    ASSERT_TRUE(ItemCliUseItem(FindBook(BOOK_TURNING)));  // whoever opens it again closes it
    player.Until([] { return BkGet().book == ITEM_BOOKS; });

    // A scroll, which rolls up while the server thinks about it.
    Open(player, BOOK_SCROLL);
    player.Picture("scroll empty");
    BkAsk(BkRequest::INSERT, 2);
    player.Until([&] { return player.Sees("it is asleep behind the hill"); });
    player.Wait(3000);
    player.Picture("scroll");
    player.Click("Take it out");
    player.Until([&] { return !Count() && player.Sees("Drop a loose leaf here"); });
    BkAsk(BkRequest::INSERT, 1);
    BkAsk(BkRequest::INSERT, 2);  // while it is on its way
    player.Until([&] { return player.Sees("who has carried the moon away"); });

    Open(player, BOOK_ALBUM);
    player.Picture("album");
    BkAsk(BkRequest::INSERT, 3);
    player.Until([] { return BkGetPage(3).isFound; });
    Open(player, BOOK_LETTER);
    player.Picture("letter");
    player.Key(OS_KEY_ESCAPE);
    player.Until([] { return BkGet().book == ITEM_BOOKS; });
}
