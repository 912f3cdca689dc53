// files.h - images of books, their pages and collectibles.
#pragma once
#include "host/types.h"

enum BookFileId : u32 {
    BOOK_IMAGE_COVER = 2203900,  // full-page illustrations
    BOOK_IMAGE_LAMP_HOUSE,
    BOOK_IMAGE_FERRY,
    BOOK_IMAGE_TIDE,
    BOOK_IMAGE_MARSH,
    BOOK_IMAGE_ROAD,
    BOOK_IMAGE_VERSE = 2203920,  // small images, in albums
    BOOK_IMAGE_PEBBLE,
    BOOK_IMAGE_FERN,
    BOOK_IMAGE_SHELL,
    BOOK_IMAGE_FEATHER,
    BOOK_IMAGE_GLASS,
    BOOK_IMAGE_BUTTON,
    BOOK_IMAGE_TOOTH,
    BOOK_IMAGE_TERM,

    // Item icons.
    BOOK_ITEM_BOOK = 2203940,
    BOOK_ITEM_SCROLL,
    BOOK_ITEM_ALBUM,
    BOOK_ITEM_LETTER,
    BOOK_ITEM_LEAF,
    BOOK_ITEM_FERN,
    BOOK_ITEM_SHELL,
    BOOK_ITEM_FEATHER,
    BOOK_ITEM_TERM,
};
