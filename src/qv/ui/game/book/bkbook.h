// bkbook.h - the open book, and the state of its pages.
//
// Page 0 is the contents; the book's own pages start at 1. All frames of the book read this state and keep no copy.
// Player requests go through BkSendRequest: the book's view (BkView) handles them first, then the window, which sends
// them to the server.
#pragma once
#include "qv/item/itclibook.h"
#include "qv/ui/controls/uictlinstance.h"

constexpr u32 BK_CONTENTS = 0;
constexpr u32 BK_NO_PAGE = ~0u;
constexpr u32 BK_NO_BOOK = ITEM_BOOKS;

struct BkBook {
    FrameId view = FRAME_NONE;  // the frame that shows the book
    u32 item = 0;
    u32 bookId = BK_NO_BOOK;
    BookType type = BOOK_TYPES;
    u32 pageCount = 0;      // including the contents
    u32 foundPageMask = 0;  // bit flags: the book contains page 1, 2, ...
};
const BkBook & BkGetBook();
void BkSetOpenItem(u32 item);  // 0: no book
void BkSetView(FrameId view);

struct BkPage {
    u32 index;
    bool isFound;
    u32 insertableItem;                // an item of the player that can be inserted as this page; 0: none
    const ConstBookPage * definition;  // null: the contents
};
BkPage BkGetPage(u32 page);
const CodedChar * BkGetTitle(const BkPage & page);  // may be null
const CodedChar * BkGetBody(const BkPage & page);
const CodedChar * BkGetNote(const BkPage & page);
const CodedChar * BkGetName();    // the book's name
u32 BkFindPageForItem(u32 item);  // the first page that the item can be; BK_NO_PAGE: none

struct BkRequest {
    enum Kind : u32 {
        CLOSE,
        PERFORM_ACTION,
        INSERT,
        TAKE_OUT,
        GO_TO,  // handled by the view
    };
    Kind kind;
    u32 page = BK_CONTENTS;
};
void BkSendRequest(BkRequest::Kind kind, u32 page = BK_CONTENTS);

enum class BkChange : u8 {
    OPENED,
    PAGES,      // the book's pages have changed
    INVENTORY,  // the player's items have changed
};

// Notifies its window of each BkRequest that it does not handle itself.
class BkView : public UiCtlInstance {
public:
    virtual void OnBookChanged(BkChange change) = 0;
    virtual void OnRequest(const BkRequest & request) { Notify(request); }

protected:
    void OnCreate(FrameParam) override { BkSetView(Id()); }
};

void BookProc(const FrameMsg & msg);  // the book window

// The views, one for each BookType
void BkTurningProc(const FrameMsg & msg);
void BkScrollProc(const FrameMsg & msg);
void BkAlbumProc(const FrameMsg & msg);
void BkLetterProc(const FrameMsg & msg);
