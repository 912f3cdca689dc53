// Books: pages go in and come out again as things. A storyteller gives them away.
#include "qv/state/msg/itclibook.h"
#include "qv/item/itclibook.h"
#include "qv/state/msg/itcliinv.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/peer/game/gameitems.h"
#include "sandbox/peer/game/gamepeople.h"
#include "sandbox/peer/game/gamerefusal.h"
#include "sandbox/peer/game/gametalk.h"
#include <algorithm>

static GameItem * FindBook(GamePlayer & player, u32 item, u32 page, const ConstBookPage ** def) {
    GameItem * const thing = GameFindItem(player, item);
    if (!thing || GameItemBook(thing->def) == ITEM_BOOKS) return nullptr;
    *def = ItemBookPageGet(GameItemBook(thing->def), page);
    return *def ? thing : nullptr;
}

static void OnInsert(GamePlayer & player, const BookInsertPage & ask) {
    const ConstBookPage * def = nullptr;
    GameItem * const book = FindBook(player, ask.item, ask.page, &def);
    const GameItem * const leaf = GameFindItem(player, ask.pageItem);
    const bool isScroll = book && ItemBookDefGet(GameItemBook(book->def)).type == BOOK_SCROLL;
    if (!book || !leaf || GameItemPage(leaf->def) != def->itemDef || book->color >> ask.page & 1) return;
    if (isScroll && book->color) return;  // it holds one
    book->color |= 1u << ask.page;
    GameTakeItem(player, leaf->id, 1);
    GameOnItemChanged(player, *book);
}

static void OnMovePage(GamePlayer & player, const ItemMovePage & ask) {
    const ConstBookPage * def = nullptr;
    GameItem * const book = FindBook(player, ask.item, ask.page, &def);
    if (!book || !(def->flags & BOOK_PAGE_IS_REMOVABLE) || !(book->color >> ask.page & 1)) return;
    u32 leaf = GAME_ITEM_DEFS;
    while (--leaf && GameItemPage(leaf) != def->itemDef) {
    }
    if (!leaf) return;
    const GameItem * const page = GameGiveItem(player, {.def = leaf});
    if (!page) return GameSendRefusal(player, REFUSED_NO_ROOM);
    book->color &= ~(1u << ask.page);
    GameOnItemChanged(player, *book);
    GameMoveItem(player, page->id, ask.bag, ask.slot);
}

static void OnAct(GamePlayer & player, const BookAction & ask) {
    const GameItem * const book = GameFindItem(player, ask.item);
    if (book && GameItemBook(book->def) != ITEM_BOOKS)
        GameSendSystemText(player, "Bram Oddly: A fine book. It is nearly as good as the way I tell it.");
}

static const GameHandler HANDLERS[] = {GameHandles<OnInsert>(), GameHandles<OnMovePage>(),
                                       GameHandles<OnAct>()};

// --- where they come from

struct Gift {
    u32 def;
    u32 pages;  // that are in it
};
static constexpr Gift GIFTS[] = {
    {GAME_ITEM_ALMANAC, 0x13}, {GAME_ITEM_LEAF_TIDE, 0},  {GAME_ITEM_ALBUM, 0x7B}, {GAME_ITEM_SHELL, 0},
    {GAME_ITEM_VERSES, 0},     {GAME_ITEM_LEAF_VERSE, 0}, {GAME_ITEM_LETTER, 1}};

static bool Holds(const GameItem & book, u32 leaf) {
    if (GameItemBook(book.def) == ITEM_BOOKS) return false;
    for (u32 page = 0; const ConstBookPage * const def = ItemBookPageGet(GameItemBook(book.def), page);
         ++page)
        if (def->itemDef == leaf && book.color >> page & 1) return true;
    return false;
}
static bool Has(GamePlayer & player, const Gift & gift) {  // also in his storage, or as a page of a book
    const auto isIt = [&](const GameItem & thing) {
        return thing.def == gift.def || Holds(thing, GameItemPage(gift.def));
    };
    const GameInventory & has = GameGetInventory(player);
    return std::ranges::any_of(has.things, isIt) ||
           (has.storage && std::ranges::any_of(has.storage->things, isIt));
}
static bool Give(GamePlayer & player, const Gift & gift) {  // what he has not got yet
    return !Has(player, gift) && GameGiveItem(player, {.def = gift.def, .color = gift.pages});
}

static void DoBooks(GamePlayer & player, const std::string &) {
    for (const Gift & gift : GIFTS) Give(player, gift);
}

static void OnInstance(GameInstance & instance) {
    if (!GameIsTown(instance.place.map)) return;
    GameAgent & seller = GameAddNpc(instance, PLACE_INN, CLASS_TOWNSMAN, u"Pell Quarto", u"Books");
    seller.onTalk = [](GamePlayer & player, GameAgent & self) {
        const auto gift = std::ranges::find_if(GIFTS, [&](const Gift & one) { return !Has(player, one); });
        if (gift == std::end(GIFTS))
            return GameSay(player, self,
                           "You have everything that was on my shelf. Which one did you like best?");
        if (!Give(player, *gift)) return GameSendRefusal(player, REFUSED_NO_ROOM);
        GameSay(player, self,
                GameItemPage(gift->def)
                    ? "Here is a page that was missing from your book. Open the book to insert it."
                    : "Here, this is for you. Look into it when you have time: it is in your bag.");
    };
}

static const GameCommand COMMANDS[] = {{"books", "gives you all books", DoBooks}};
const PeerTopic PEER_ITCLIBOOK = {.handlers = HANDLERS, .commands = COMMANDS, .onInstance = OnInstance};
