// bkbook.h - the book that is open, and its pages as the player has them.
//
// Here page 0 is the contents, and the book's own pages follow from 1 on. Every frame of the book reads this anew, and
// keeps nothing of it. What the player wants of the book, any frame of it asks for by BkSendRequest: the book's view hears of it
// first (BkView), then the window, which asks the server.
#pragma once
#include "qv/item/itclibook.h"
#include "qv/ui/controls/uictlinstance.h"

constexpr u32 BK_CONTENTS = 0;
constexpr u32 BK_NO_PAGE = ~0u;

struct BkBook {
    FrameId view = FRAME_NONE;  // that shows it
    u32 item = 0;
    u32 book = ITEM_BOOKS;
    BookType type = BOOK_TYPES;
    u32 pageCount = 0;  // with the contents
    u32 pages = 0;      // a bit for each that is in it, from page 1 on
};
const BkBook & BkGetBook();
void BkOpen(u32 item);  // 0: none any more
void BkSetView(FrameId view);

struct BkPage {
    u32 page;
    bool isFound;
    u32 held;                   // an item of the player's that is this page; 0: none
    const ConstBookPage * def;  // null: the contents
};
BkPage BkGetPage(u32 page);
const CodedChar * BkGetTitle(const BkPage & page);  // null: it has none
const CodedChar * BkGetBody(const BkPage & page);
const CodedChar * BkGetNote(const BkPage & page);
const CodedChar * BkGetName();  // the book's
u32 BkFindPage(u32 item);       // that the item would be; or none

struct BkRequest {
    enum Kind : u32 {
        CLOSE,
        ACT,
        INSERT,
        TAKE_OUT,
        GO_TO,  // the view's own affair
    };
    Kind kind;
    u32 page = BK_CONTENTS;
};
void BkSendRequest(BkRequest::Kind kind, u32 page = BK_CONTENTS);

enum class BkChange : u8 {
    OPENED,
    PAGES,       // others are in it now
    BELONGINGS,  // the player has other items
};

class BkView : public UiCtlInstance {  // tells its window of each BkRequest that it does not answer itself
public:
    virtual void OnChanged(BkChange change) = 0;
    virtual void OnRequest(const BkRequest & request) { Notify(request); }

protected:
    void OnCreate(FrameParam) override { BkSetView(Id()); }
};

void BookProc(const FrameMsg & msg);  // the window

// The views, one for each BookType
void BkTurningProc(const FrameMsg & msg);
void BkScrollProc(const FrameMsg & msg);
void BkAlbumProc(const FrameMsg & msg);
void BkLetterProc(const FrameMsg & msg);
