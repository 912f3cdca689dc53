// files.h - images of books, their pages and collectibles.
#pragma once
#include "host/types.h"

enum BookPicture : u32 {
    BOOK_PICTURE_COVER = 2203900,  // full-page illustrations
    BOOK_PICTURE_LAMP_HOUSE,
    BOOK_PICTURE_FERRY,
    BOOK_PICTURE_TIDE,
    BOOK_PICTURE_MARSH,
    BOOK_PICTURE_ROAD,
    BOOK_PICTURE_VERSE = 2203920,  // small images, in albums
    BOOK_PICTURE_PEBBLE,
    BOOK_PICTURE_FERN,
    BOOK_PICTURE_SHELL,
    BOOK_PICTURE_FEATHER,
    BOOK_PICTURE_GLASS,
    BOOK_PICTURE_BUTTON,
    BOOK_PICTURE_TOOTH,
    BOOK_PICTURE_TERM,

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
