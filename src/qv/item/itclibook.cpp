#include "qv/item/itclibook.h"
#include "qv/item/itcli.h"
#include "qv/item/itcliinv.h"
#include "qv/state/msg/itcli.h"
#include "qv/state/msg/itclibook.h"
#include "qv/state/msg/itcliinv.h"
#include "qv/state/topic.h"

static void OnOpened(const BookOpenedMsg & message) {
    if (TOPIC_CHECK(ItemCliGetBook(message.item) != ITEM_BOOKS))
        FrameBroadcast(BookOpened{message.item, message.soundFile});
}
static void OnClosed(const BookClosedMsg & message) { FrameBroadcast(BookClosed{message.soundFile}); }

static constexpr MsgDef SENT[] = {MsgSent<BookAction>(), MsgSent<BookInsertPage>()};
static constexpr MsgDef RECEIVED[] = {MsgReceived<OnOpened>(), MsgReceived<OnClosed>()};
const TopicMessages ITCLIBOOK_MESSAGES = {SENT, RECEIVED};

u32 ItemCliGetBook(u32 item) {
    const u32 book = ItemCliGetModifier(item, ITEM_MODIFIER_BOOK, ITEM_BOOKS);
    return book < ITEM_BOOKS && ItemBookDefGet(book).type < BOOK_TYPES ? book : ITEM_BOOKS;
}
u32 ItemCliGetBookPages(u32 item) {
    constexpr u32 NO_PAGES = 0, PAGES_PER_MODIFIER = 16, ALL_PAGES_MASK = (1u << ITEM_BOOK_PAGES) - 1;
    // Two modifiers have a bit per page that is filled in.
    return (ItemCliGetModifier(item, ITEM_MODIFIER_PAGES, NO_PAGES) |
            ItemCliGetModifier(item, ITEM_MODIFIER_MORE_PAGES, NO_PAGES) << PAGES_PER_MODIFIER) &
           ALL_PAGES_MASK;
}

bool ItemCliBookAction(u32 book) { return ItemCliValidate(book) && TopicSend(BookAction{.item = book}); }
bool ItemCliBookInsertPage(u32 book, u32 pageItem, u32 page) {
    return ItemCliValidate(book) && ItemCliValidate(pageItem) && page < ITEM_BOOK_PAGES &&
           TopicSend(BookInsertPage{.item = book, .pageItem = pageItem, .page = page});
}
bool ItemCliBookRemovePage(u32 book, u32 page) {
    return ItemCliValidate(book) && page < ITEM_BOOK_PAGES &&
           TopicSend(ItemMovePage{.item = book, .page = page, .slot = ITEM_ANY_SLOT});
}
