// itclibook.h - books that can be opened, and pages that can be added to them. A removed page is an item.
//
// Pages are numbered from 0 (ItemBookPageGet). Requests return whether they were sent.
#pragma once
#include "qv/const/constitem.h"
#include "qv/state/topictypes.h"

enum BookType : u32 {
    BOOK_TWO_PAGES,  // displayed side by side
    BOOK_SCROLL,     // displays one page at a time
    BOOK_ALBUM,
    BOOK_LETTER,
    BOOK_TYPES,
};

u32 ItemCliGetBook(u32 item);       // ITEM_BOOKS: not a book
u32 ItemCliGetBookPages(u32 item);  // one bit per page that the book contains

bool ItemCliBookAction(u32 book);
bool ItemCliBookInsertPage(u32 book, u32 pageItem, u32 page);
bool ItemCliBookRemovePage(u32 book, u32 page);  // moves the page into any free slot

// --- events ---

struct BookClosed {  // sound: a file id, or 0
    u32 soundFile;
};
struct BookOpened {
    u32 item, soundFile;
};
