// Books: inserting and removing pages. A bookseller gives books away.
#include "qv/item/itclibook.h"
#include "qv/state/msg/itclibook.h"
#include "qv/state/msg/itcliinv.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/peer/game/gamerefusal.h"
#include "sandbox/peer/game/item/gameitems.h"
#include "sandbox/peer/game/people/gamepeople.h"
#include "sandbox/peer/game/people/gametalk.h"
#include "sandbox/peer/game/people/gametownspeople.h"
#include <algorithm>

static GameItem * FindBook(GamePlayer & player, u32 itemId, u32 pageIndex, const ConstBookPage ** pageDef) {
    GameItem * const item = GameFindItem(player, itemId);
    if (!item || GameItemBook(item->def) == GAME_NO_BOOK) return nullptr;
    *pageDef = ItemBookPageGet(GameItemBook(item->def), pageIndex);
    return *pageDef ? item : nullptr;
}

static void OnInsert(GamePlayer & player, const BookInsertPage & request) {
    const ConstBookPage * pageDef = nullptr;
    GameItem * const book = FindBook(player, request.item, request.page, &pageDef);
    const GameItem * const page = GameFindItem(player, request.pageItem);
    const bool isScroll = book && ItemBookDefGet(GameItemBook(book->def)).type == BOOK_SCROLL;
    if (!book || !page || GameItemBookPageId(page->def) != pageDef->itemDef ||
        book->color >> request.page & 1)
        return;
    if (isScroll && book->color) return;  // a scroll has only one page
    book->color |= 1u << request.page;    // one bit per page
    GameRemoveItem(player, page->id, 1);
    GameOnItemChanged(player, *book);
}

static void OnMovePage(GamePlayer & player, const ItemMovePage & request) {
    const ConstBookPage * pageDef = nullptr;
    GameItem * const book = FindBook(player, request.item, request.page, &pageDef);
    // The book's color has one bit per inserted page.
    if (!book || !(pageDef->flags & BOOK_PAGE_IS_REMOVABLE) || !(book->color >> request.page & 1)) return;
    u32 candidateDef = GameCountItemDefs();
    while (--candidateDef && GameItemBookPageId(candidateDef) != pageDef->itemDef) {
    }
    if (!candidateDef) return;
    const GameItem * const page = GameGiveItem(player, {.def = candidateDef});
    if (!page) return GameSendRefusal(player, REFUSED_BAGS_FULL);
    book->color &= ~(1u << request.page);
    GameOnItemChanged(player, *book);
    GameMoveItem(player, page->id, request.bag, request.slot);
}

static void OnBookAction(GamePlayer & player, const BookAction & request) {
    const GameItem * const book = GameFindItem(player, request.item);
    if (!book || GameItemBook(book->def) == GAME_NO_BOOK) return;
    constexpr f32 HEARING_DISTANCE = 400;
    const GameAgent * const playerAgent = GameFindPlayerAgent(player);
    for (const auto & [id, agent] : GameGetWorld(*player.instance).agents)
        if (agent.name == GAME_STORYTELLER && playerAgent &&
            GameGetDistance(*player.instance, *playerAgent, agent) < HEARING_DISTANCE)
            return GameSendSpeech(player, agent, "A fine book. It's nearly as good as the way I tell it.");
    GameSendSystemText(player,
                       "The storyteller cannot hear you. Bram Oddly is on the market square of Hollow Quay.");
}

static const GameHandler HANDLERS[] = {GameHandles<OnInsert>(), GameHandles<OnMovePage>(),
                                       GameHandles<OnBookAction>()};

// --- the bookseller

struct Gift {
    u32 def;
    u32 pageBits;  // pages that are already in the book
};
static constexpr Gift GIFTS[] = {
    {GAME_ITEM_ALMANAC, 0x13}, {GAME_ITEM_LEAF_TIDE, 0},  {GAME_ITEM_ALBUM, 0x7B}, {GAME_ITEM_SHELL, 0},
    {GAME_ITEM_VERSES, 0},     {GAME_ITEM_LEAF_VERSE, 0}, {GAME_ITEM_LETTER, 1}};

static bool HoldsPage(const GameItem & book, u32 bookPageId) {
    if (GameItemBook(book.def) == GAME_NO_BOOK) return false;
    // The book's color has one bit per inserted page.
    for (u32 page = 0; const ConstBookPage * const bookPage = ItemBookPageGet(GameItemBook(book.def), page);
         ++page)
        if (bookPage->itemDef == bookPageId && book.color >> page & 1) return true;
    return false;
}
static bool HasGift(GamePlayer & player, const Gift & gift) {  // also in the storage, and as a page of a book
    const auto isGift = [&](const GameItem & item) {
        return item.def == gift.def || HoldsPage(item, GameItemBookPageId(gift.def));
    };
    const GameInventory & inventory = GameGetInventory(player);
    return std::ranges::any_of(inventory.items, isGift) ||
           (inventory.storage && std::ranges::any_of(inventory.storage->items, isGift));
}
static bool GiveIfMissing(GamePlayer & player, const Gift & gift) {
    return !HasGift(player, gift) && GameGiveItem(player, {.def = gift.def, .color = gift.pageBits});
}

static void RunBooksCommand(GamePlayer & player, const std::string &) {
    for (const Gift & gift : GIFTS) GiveIfMissing(player, gift);
}

static void GiveNextBook(GamePlayer & player, GameAgent & bookseller) {
    const auto gift =
        std::ranges::find_if(GIFTS, [&](const Gift & candidate) { return !HasGift(player, candidate); });
    if (gift == std::end(GIFTS))
        return GameShowDialog(player, bookseller,
                              "You have everything from my shelf now. Which book did you like best?");
    if (!GiveIfMissing(player, *gift)) return GameSendRefusal(player, REFUSED_BAGS_FULL);
    GameShowDialog(player, bookseller,
                   GameItemBookPageId(gift->def)
                       ? "Here is a page that was missing from your book. Open the book to insert it."
                       : "Here, this is for you. I've put it in your bag. Have a look when you have time.");
}
const GameNpcService NPC_GIVES_BOOKS = {DIALOG_ASK, "Do you have a book for me?", GiveNextBook};

static const GameCommand COMMANDS[] = {{"books", "gives you all books", RunBooksCommand}};
const PeerTopic PEER_ITCLIBOOK = {.handlers = HANDLERS, .commands = COMMANDS};
