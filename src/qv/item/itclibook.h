// itclibook.h - books that can be opened, with pages that can be added. A page outside of its book is an item.
//
// Pages count from 0 here (ItemBookPageGet). Requests say whether they were sent.
#pragma once
#include "qv/const/constitem.h"
#include "qv/state/topictypes.h"

enum BookType : u32 {
    BOOK_TWO_PAGES,  // two pages side by side
    BOOK_SCROLL,     // holds one at a time
    BOOK_ALBUM,
    BOOK_LETTER,
    BOOK_TYPES,
};

u32 ItemCliGetBook(u32 item);       // ITEM_BOOKS: it is none
u32 ItemCliGetBookPages(u32 item);  // a bit for each that is in it

bool ItemCliBookAction(u32 book);
bool ItemCliBookInsertPage(u32 book, u32 pageItem, u32 page);
bool ItemCliBookRemovePage(u32 book, u32 page);  // to wherever there is a place

// --- Events

struct BookClosed {  // a file, or 0
    u32 sound;
};
struct BookOpened {
    u32 item, sound;
};
