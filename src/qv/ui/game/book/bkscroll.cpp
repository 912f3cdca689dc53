// A scroll holds one page. The player drops an item on it, and chooses which page to make of it. Taking the page out
// empties the scroll. On each change the scroll is rolled up until the server has confirmed.
#include "base/archive/filepath.h"
#include "base/os/system/exetime.h"
#include "engine/controls/ctlbtn.h"
#include "engine/controls/ctltext.h"
#include "engine/controls/list/ctlframelist.h"
#include "engine/controls/view/ctl3dmodel.h"
#include "engine/controls/view/ctltextml.h"
#include "engine/controls/view/ctlview.h"
#include "engine/model/model.h"
#include "qv/item/itcli.h"
#include "qv/item/itcliinv.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlpanel.h"
#include "qv/ui/game/book/bkpages.h"
#include "qv/ui/game/book/bkparts.h"
#include "qv/ui/game/book/bookart.h"
#include "qv/ui/game/controls/gmdrag.h"
#include "qv/ui/game/controls/gmitemimage.h"
#include "qv/ui/shared/uidrag.h"
#include "qv/ui/uiart.h"
#include <algorithm>
#include <bit>

namespace {

constexpr u32 RELAYOUT = FRAME_STYLE_RELAYOUT_PARENT;

// Declared ahead because the slot calls it when a drag ends, while its body needs the complete
// CScrollBook, which comes last.
void ClearOfferedItem();

// --- page

class CScrollPage final : public BkPaperPage {
public:
    CScrollPage() : BkPaperPage(BkPaper::SCROLL) {}

private:
    enum ChildCode : u32 {
        CHILD_TAKE_OUT,
        CHILD_SEPARATOR,
        CHILD_TEXT,
        CHILD_TITLE,
    };

    void OnCreate(FrameParam) override {
        constexpr TextId TEXT_TAKE_OUT{69950};
        // Passed by address as the create parameter, so it is static and outlives this call.
        static const CtlViewPage PAGE = {.styles = FRAME_STYLE_NONE, .proc = BkTextProc};
        FrameCreate(Id(), RELAYOUT | CTLBTN_STYLE_PLAIN, CHILD_TAKE_OUT, UiCtlBtnProc,
                    TextEncode(TEXT_TAKE_OUT));
        FrameCreate(Id(), RELAYOUT, CHILD_SEPARATOR, UiCtlSeparatorProc);
        FrameCreate(Id(), CTLVIEW_STYLE_SCROLL_RIGHT, CHILD_TEXT, BkPaperViewProc, &PAGE);
        FrameCreate(Id(), RELAYOUT, CHILD_TITLE, BkTitleProc);
        Handle<BkSetPage>(&CScrollPage::OnSetPage);
        HandleChild(CHILD_TAKE_OUT, &CScrollPage::OnTakeOutClicked);
    }
    // m_page is kept for the later TAKE_OUT request. A page without title or body gives null,
    // which hides that child, and Refresh then lets the others close up.
    void OnSetPage(const BkSetPage & msg) {
        const BkPage page = BkGetPage(msg.page);
        const CodedChar *const title = BkGetTitle(page), *const body = BkGetBody(page);
        m_page = msg.page;
        FrameShow(Child(CHILD_TITLE), title != nullptr);
        CtlTextSetCodedText(Child(CHILD_TITLE), title);
        FrameShow(Child(CHILD_TEXT), body != nullptr);
        CtlTextMlSetCodedText(CtlViewGetPage(Child(CHILD_TEXT)), body);
        Refresh();
    }
    void OnTakeOutClicked() { BkSendRequest(BkRequest::TAKE_OUT, m_page); }
    // The order decides who gets the room: title and separator from the top, the button from the
    // bottom, and the text last, since it fills what is left.
    void OnLayout(GmDockLayout & layout) override {
        layout.Add(Child(CHILD_TITLE), GM_DOCK_TOP_ROW);
        layout.Add(Child(CHILD_SEPARATOR), GM_DOCK_TOP_ROW);
        layout.AddSpace(FrameGetFontHeight(Id()), FRAME_MARGIN_TOP);
        layout.Add(Child(CHILD_TAKE_OUT), GM_DOCK_BOTTOM);
        layout.Add(Child(CHILD_TEXT), GM_DOCK_FILL);
    }

    u32 m_page = BK_CONTENTS;
};

// --- slot for the dropped item, which can be dragged out again

class COfferedItem final : public UiCtlInstance {
public:
    // Only stores the item. The picture follows with the next BkSetPage, whose handler reads
    // m_item, so this has to be called first.
    void SetItem(u32 item) { m_item = item; }

private:
    static constexpr u32 CHILD_PICTURE = 0;
    static constexpr Coord2f SIZE = {64, 64};

    void OnCreate(FrameParam) override {
        const FrameId picture = FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_PICTURE, BkPictureProc);
        // 6 on the left, 52 for the picture and 6 on the right make up the 64 of the slot.
        constexpr Coord2f PICTURE_POSITION = {6, 0}, PICTURE_SIZE = {52, 64};
        FrameSetRect(picture, PICTURE_POSITION, PICTURE_SIZE);
        FrameSetDepth(picture, FRAME_DEPTH_BELOW);
        Handle<BkSetPage>(&COfferedItem::OnSetPage);
        Handle<FrameMsgDragMove>(&COfferedItem::OnDragMove);
        Handle<FrameMsgDragEnd>(&COfferedItem::OnDragEnd);
    }
    void OnMeasure(FrameMsgMeasure & msg) override { msg.size = SIZE; }
    void OnDraw(const FrameMsgDraw & draw) override {
        if (draw.Has(FRAME_LAYER_BACKGROUND_2))
            UiArtDraw(Id(), draw.outerRect, BOOK_ART_SLOT, FRAME_LAYER_BACKGROUND_2);
    }
    void OnSetPage(const BkSetPage & msg) {
        constexpr f32 DIMMED_OPACITY = 0.5f;
        const BkPage page = BkGetPage(msg.page);
        // Grey and half transparent only if the page has not been found and no item lies in the
        // slot. An offered item is thus shown in full colour although its page is still missing.
        const bool isGrey = !page.isFound && !m_item;
        BkPictureSet(Child(CHILD_PICTURE), page, BK_PICTURE_SMALL, isGrey);
        FrameSetOpacity(Child(CHILD_PICTURE), isGrey ? DIMMED_OPACITY : 1);
    }
    void OnMouseDown(const FrameMsgMouseDown & mouse) override {
        if (mouse.button == FRAME_BUTTON_LEFT && m_item) m_drag.Press(mouse);
    }
    void OnMouseUp(const FrameMsgMouseUp &) override { m_drag.Release(); }
    void OnMouseMove(const FrameMsgMouseMove & mouse) override {
        constexpr Coord2f DRAG_IMAGE_SIZE = {39, 48};
        // m_item is tested again because the item can vanish between press and move:
        // CScrollBook::OnItemRemoved then sets it to 0.
        if (!m_drag.TryBeginDrag(mouse) || !m_item) return;
        const GmItemImage image = {.flags = GM_ITEM_IMAGE_FADED | GM_ITEM_IMAGE_NO_BACKGROUND,
                                   .item = m_item};
        // The item number itself travels in the pointer-sized data field. CScrollBook::CanAccept
        // and OnDrop cast it back to u32.
        GmDragStart(Id(), {.type = GM_DRAG_ITEM, .data = reinterpret_cast<void *>(uptr{m_item})},
                    DRAG_IMAGE_SIZE, GmItemImageProc, &image);
    }
    void OnDragMove(const FrameMsgDragMove & drag) { UiDragSetDropCursor(Id(), drag.result); }
    void OnDragEnd(const FrameMsgDragEnd & drag) {
        GmDragEnd(Id());
        // A result of 0 leaves the item in the slot. Any other result ends the offer, which only
        // changes what the scroll shows and sends no request.
        if (drag.result) ClearOfferedItem();
    }

    GmDragSource m_drag;
    u32 m_item = 0;
};

// Shown while the scroll holds no page. Each offered item rebuilds the list with one row per page
// that it can become; a row's request ends up in CScrollBook::OnRequest, which starts the change.
class CPageChoice final : public BkPaperPage {
public:
    CPageChoice() : BkPaperPage(BkPaper::SCROLL) {}

    void SetOfferedItem(u32 item);  // the item that the player has dropped on the scroll; 0: none

private:
    enum ChildCode : u32 {
        CHILD_HINT,
        CHILD_SEPARATOR,
        CHILD_OFFERED_ITEM,
        CHILD_ROWS,
        CHILD_NAME,
        CHILD_QUESTION,
    };

    void OnCreate(FrameParam) override {
        constexpr TextId TEXT_QUESTION{77603};
        static const CtlViewPage PAGE = {.styles = FRAME_STYLE_NONE, .proc = CtlFrameListProc};
        FrameCreate(Id(), RELAYOUT, CHILD_HINT, BkTextProc);
        FrameCreate(Id(), RELAYOUT, CHILD_SEPARATOR, UiCtlSeparatorProc);
        FrameCreate(Id(), RELAYOUT, CHILD_OFFERED_ITEM, UiCtlInstanceProc<COfferedItem>);
        FrameCreate(Id(), CTLVIEW_STYLE_SCROLL_RIGHT, CHILD_ROWS, BkPaperViewProc, &PAGE);
        FrameCreate(Id(), RELAYOUT, CHILD_NAME, BkHeadingProc);
        FrameCreate(Id(), RELAYOUT, CHILD_QUESTION, BkTextProc, TextEncode(TEXT_QUESTION));
        // The bare paper, the view and its list take no mouse input, but the slot and the rows are
        // not in this list. Drops are handled by CScrollBook, which sets FRAME_MOUSE_DROP.
        for (const FrameId frame : {Id(), Child(CHILD_ROWS), CtlViewGetPage(Child(CHILD_ROWS))})
            FrameIgnoreMouse(frame);
    }
    // Spaces apply to what is added after them. Name, separator and slot therefore have the full
    // width, while hint, question and rows are set in by 20 on the left and 10 on the right and
    // stay above the footer.
    void OnLayout(GmDockLayout & layout) override {
        constexpr f32 PADDING_LEFT = 20, PADDING_RIGHT = 10, FOOTER_HEIGHT = 32;
        const f32 halfLine = FrameGetFontHeight(Id()) / 2;
        layout.Add(Child(CHILD_NAME), GM_DOCK_TOP_ROW);
        layout.Add(Child(CHILD_SEPARATOR), GM_DOCK_TOP_ROW);
        layout.AddSpace(halfLine, FRAME_MARGIN_TOP);
        layout.Add(Child(CHILD_OFFERED_ITEM), GM_DOCK_TOP);
        layout.AddSpace(halfLine, FRAME_MARGIN_TOP);
        layout.AddSpace(FOOTER_HEIGHT, FRAME_MARGIN_BOTTOM);
        layout.AddSpace(PADDING_LEFT, FRAME_MARGIN_LEFT);
        layout.AddSpace(PADDING_RIGHT, FRAME_MARGIN_RIGHT);
        layout.Add(Child(CHILD_HINT), GM_DOCK_TOP_ROW);
        layout.AddSpace(halfLine, FRAME_MARGIN_TOP);
        layout.Add(Child(CHILD_QUESTION), GM_DOCK_TOP_ROW);
        layout.AddSpace(halfLine, FRAME_MARGIN_TOP);
        layout.Add(Child(CHILD_ROWS), GM_DOCK_FILL);
    }
};

// If the item can be several pages, the hint is that of the last one.
void CPageChoice::SetOfferedItem(u32 item) {
    constexpr TextId TEXT_HINT{72194};
    // Stays 0 without an item, and this one value then skips the search, selects the general hint
    // and hides the question.
    const u32 itemDef = item ? ItemCliGetItemDef(item) : 0;
    // The page whose picture the slot shows if nothing matches: the first one after the contents,
    // or 0 if the book has nothing but its contents.
    u32 lastPage = std::min(1u, BkGetBook().pageCount - 1);
    CtlFrameListClear(Child(CHILD_ROWS));
    // Starts at 1 because page 0 is the contents. If pages 2 and 5 are made from this item, two
    // rows appear and lastPage ends as 5, which supplies both picture and note.
    for (u32 page = 1; itemDef && page < BkGetBook().pageCount; ++page) {
        const ConstBookPage * const definition = BkGetPage(page).definition;
        if (!definition || definition->itemDef != itemDef) continue;
        // The page number doubles as the code of the row, and BkSetPage then tells the new row
        // what to show.
        FrameSend(CtlFrameListAddItem(Child(CHILD_ROWS), FRAME_STYLE_NONE, page, BkContentsRowProc),
                  BkSetPage{page});
        lastPage = page;
    }
    const CodedChar * const note = itemDef ? BkGetNote(BkGetPage(lastPage)) : TextEncode(TEXT_HINT);
    // Item before page, because COfferedItem::OnSetPage decides from the item whether the picture
    // is grey.
    CtlCall(Child(CHILD_OFFERED_ITEM), &COfferedItem::SetItem, item);
    FrameSend(Child(CHILD_OFFERED_ITEM), BkSetPage{lastPage});
    FrameShow(Child(CHILD_HINT), note != nullptr);
    CtlTextMlSetCodedText(Child(CHILD_HINT), note);
    FrameShow(Child(CHILD_QUESTION), itemDef != 0);
    CtlTextSetCodedText(Child(CHILD_NAME), BkGetName());
    Refresh();
}

// --- scroll

void StripProc(const FrameMsg & msg) {
    if (msg.id == FrameMsgDraw::ID && msg.Data<FrameMsgDraw>().Has(FRAME_LAYER_BACKGROUND)) {
        constexpr f32 MAX_WIDTH = 128;
        const Rect2f rect = msg.Data<FrameMsgDraw>().clientRect;
        // Takes only as much of the art as the strip is wide, so the strip is uncovered and not
        // stretched: at a width of 64, the left 64 of 128 are drawn. The lower limit of 1 keeps
        // the used size from becoming 0.
        const u32 visibleWidth = static_cast<u32>(std::clamp(rect.x1 - rect.x0, 1.0f, MAX_WIDTH));
        BkDrawArt(msg.frame, rect, BOOK_ART_STRIP, {visibleWidth, BOOK_PAGE_DIMS.y});
    }
    FrameCallBaseProc(msg);
}

// Runs each change as a cycle: OnRequest starts to roll up and passes the request on, OnTime waits
// until the scroll is closed and the book agrees with m_targetPage, then StartUnrolling shows the
// result. m_isOpen is false from the start of rolling up until unrolling begins.
class CScrollBook final : public BkView {
public:
    // Every change of the offered item goes through here, so that m_offeredItem and the slot, hint
    // and rows of the choice stay in step. 0 empties the slot.
    void SetOfferedItem(u32 item) {
        m_offeredItem = item;
        CtlCall(FrameGetChild(Child(CHILD_PAGE_CHOICE), 0), &CPageChoice::SetOfferedItem, item);
    }

private:
    enum ChildCode : u32 {
        CHILD_CLOSE,
        CHILD_ROLLER,
        CHILD_PAGE_CHOICE,
        CHILD_PAGE,
        CHILD_STRIP,
    };
    // The parts overlap: the roller covers x from 0 to 256, the strip begins at 128, and a
    // rolled-up page at 127.5. Without fixed depths their order would be open.
    enum Depth : i32 {  // of the children; the others have 0
        DEPTH_STRIP = 1,
        DEPTH_CLOSE,
        DEPTH_ROLLER,
    };
    static constexpr Coord2f SIZE = {512, 490};
    // Roller side, strip and page add up to the full width: 128 + 128 + 256 = 512.
    static constexpr f32 PAGE_WIDTH = 256, STRIP_WIDTH = 128, PADDING = 20;

    void OnCreate(FrameParam param) override;
    void OnMeasure(FrameMsgMeasure & msg) override { msg.size = SIZE; }
    void OnSize(const FrameMsgSize &) override { LayOutParts(); }
    void OnTime(const FrameMsgTime & time) override;
    void OnBookChanged(BkChange change) override;
    void OnRequest(const BkRequest & request) override;
    void OnCloseBtn() { BkSendRequest(BkRequest::CLOSE); }

    void OnDragOver(FrameMsgDragOver & drag) {
        drag.result = CanAccept(drag) ? GM_DROP_PLACE : GM_DROP_REFUSED;
    }
    void OnDrop(const FrameMsgDrop & drag) {
        // Asks again, since the book may have changed after the last OnDragOver. A drop only
        // offers the item; nothing is requested until the player picks a row.
        if (CanAccept(drag)) SetOfferedItem(static_cast<u32>(drag.data));
    }
    bool CanAccept(const FrameDrag & drag) const;
    void OnItemRemoved(const ItemRemoved & removed) {
        if (m_offeredItem && removed.item == m_offeredItem) SetOfferedItem(0);
    }

    // Bit 0 stands for page 1, so a mask of 4 gives page 3. With several bits set the highest
    // would win; an empty mask gives the contents, which callers test as 0.
    u32 GetInsertedPage() const {
        return BkGetBook().foundPageMask ? static_cast<u32>(std::bit_width(BkGetBook().foundPageMask))
                                         : BK_CONTENTS;
    }
    void StartRollingUp(u32 targetPage);
    void StartUnrolling();
    void ShowChoiceOrPage();
    void LayOutParts();

    u32 m_offeredItem = 0;
    u32 m_targetPage = BK_CONTENTS;  // the page after the pending change
    bool m_isOpen = true;
    MathSpring m_openFraction = {.smoothTime = 1, .value = 1, .target = 1};  // 0: rolled up, 1: open
};

void CScrollBook::OnCreate(FrameParam param) {
    constexpr Coord3f CAMERA_POSITION = {0, 39.5f, 0};
    constexpr f32 FADE_IN_SECONDS = 0.5f;
    BkView::OnCreate(param);
    FrameSetDepth(FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_CLOSE, BkCloseBtnProc), DEPTH_CLOSE);
    const FrameId roller = FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_ROLLER, Ctl3dModelProc);
    FrameSetDepth(roller, DEPTH_ROLLER);
    // The roller overlaps the strip and part of the page and would otherwise catch their mouse
    // input.
    FrameIgnoreMouse(roller);
    Ctl3dModelSetModel(roller, FilePath(BOOK_FILE_ROLLER));
    Ctl3dModelSetEye(roller, CAMERA_POSITION);
    Ctl3dModelSetLight(roller, {.direction = {1, -1, -1}, .intensity = 0.75f, .ambientIntensity = 0.1f});
    for (const u32 holder : {CHILD_PAGE_CHOICE, CHILD_PAGE})
        FrameCreate(Id(), FRAME_STYLE_NONE, holder, BkHolderProc);
    BkHolderSetPage(Child(CHILD_PAGE_CHOICE), UiCtlInstanceProc<CPageChoice>);
    BkHolderSetPage(Child(CHILD_PAGE), UiCtlInstanceProc<CScrollPage>);
    FrameSetDepth(FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_STRIP, StripProc), DEPTH_STRIP);
    FrameIgnoreMouse(Child(CHILD_STRIP));
    HandleChild(CHILD_CLOSE, &CScrollBook::OnCloseBtn);
    Handle<FrameMsgDragOver>(&CScrollBook::OnDragOver);
    Handle<FrameMsgDrop>(&CScrollBook::OnDrop);
    Listen<ItemRemoved>(&CScrollBook::OnItemRemoved);
    FrameSubscribe<FrameMsgTime>(Id());
    FrameSetMouseFlags(Id(), FRAME_MOUSE_DROP);
    FrameFadeOpacity(Id(), 0, 1, FADE_IN_SECONDS, FRAME_FADE_FROM_SOURCE);
}

bool CScrollBook::CanAccept(const FrameDrag & drag) const {
    const u32 item = static_cast<u32>(drag.data);
    // The type is tested first because data is an item number only for GM_DRAG_ITEM. A scroll that
    // holds a page takes nothing, and the item already offered is refused, so dragging it from the
    // slot back onto the scroll is no drop.
    return drag.type == GM_DRAG_ITEM && !BkGetBook().foundPageMask && item != m_offeredItem &&
           BkFindPageForItem(item) != BK_NO_PAGE;
}

void CScrollBook::OnBookChanged(BkChange change) {
    // A newly opened scroll stands open at once, without unrolling, and forgets the item and any
    // pending change of the last time.
    if (change == BkChange::OPENED) {
        m_offeredItem = 0;
        m_targetPage = GetInsertedPage();
        m_isOpen = true;
        m_openFraction = {.smoothTime = 1, .value = 1, .target = 1};
        ShowChoiceOrPage();
    } else if (m_isOpen && m_targetPage != GetInsertedPage()) {  // changed without a request from this client
        // Reached only while open. During rolling up the swap is left to StartUnrolling, so that
        // the page does not change before the player's eyes.
        m_targetPage = GetInsertedPage();
        ShowChoiceOrPage();
    }
    // Also needed if the item is the same, because rows, note and picture depend on the state of
    // the book.
    SetOfferedItem(m_offeredItem);
    if (GetInsertedPage())
        FrameSend(FrameGetChild(Child(CHILD_PAGE), BK_HOLDER_PAGE), BkSetPage{GetInsertedPage()});
}

void CScrollBook::ShowChoiceOrPage() {
    FrameShow(Child(CHILD_PAGE_CHOICE), !GetInsertedPage());
    FrameShow(Child(CHILD_PAGE), GetInsertedPage() != 0);
    LayOutParts();
}

// Entries of the choice send INSERT from their icon and GO_TO from their title; both insert the page.
void CScrollBook::OnRequest(const BkRequest & request) {
    const bool isInsert = request.kind == BkRequest::INSERT || request.kind == BkRequest::GO_TO;
    if (!isInsert && request.kind != BkRequest::TAKE_OUT) return Notify(request);
    // Drops further clicks until the scroll unrolls, so one change is under way at a time.
    if (!m_isOpen) return;  // a request is pending
    StartRollingUp(isInsert ? request.page : u32{BK_CONTENTS});
    if (!isInsert) SetOfferedItem(0);
    // Comes last: should the change arrive during this call, OnBookChanged already finds m_isOpen
    // false and leaves the visible page alone.
    Notify(BkRequest{isInsert ? BkRequest::INSERT : BkRequest::TAKE_OUT, request.page});
}

// --- rolling

void CScrollBook::StartRollingUp(u32 targetPage) {
    m_targetPage = targetPage;
    m_isOpen = false;
    m_openFraction.target = 0;
    Ctl3dModelPlay(Child(CHILD_ROLLER), BOOK_ROLLER_ROLLS, MODEL_PLAY_ONCE);
    // Both holders are disabled, whichever is visible, and StartUnrolling enables both again.
    for (const u32 holder : {CHILD_PAGE_CHOICE, CHILD_PAGE}) FrameEnable(Child(holder), false);
}

void CScrollBook::StartUnrolling() {
    constexpr f32 START_FRACTION = 0.1f;
    // Takes what the book really holds now, which may differ from the page asked for.
    m_targetPage = GetInsertedPage();
    m_isOpen = true;
    // While waiting, the spring may have run on towards 0. Starting at 0.1 gives the same width at
    // which rolling up counts as finished.
    m_openFraction.value = START_FRACTION;
    m_openFraction.target = 1;
    for (const u32 holder : {CHILD_PAGE_CHOICE, CHILD_PAGE}) FrameEnable(Child(holder), true);
    ShowChoiceOrPage();
}

void CScrollBook::OnTime(const FrameMsgTime & time) {
    constexpr f32 ROLLED_UP_FRACTION = 0.1f;
    const f32 previous = m_openFraction.value;
    // The test below compares only whether there is a page, not which one. After INSERT of page 3
    // the target is 3 and an empty book keeps the scroll closed; after TAKE_OUT the target is 0
    // and the book must be empty.
    MathSmoothDamp(&m_openFraction, time.seconds);
    // The scroll stays rolled up until the server has inserted or removed the page.
    if (!m_isOpen && m_openFraction.value < ROLLED_UP_FRACTION && !m_targetPage == !GetInsertedPage())
        StartUnrolling();
    if (m_openFraction.value != previous) LayOutParts();
}

// The page appears first, then the strip beside it.
void CScrollBook::LayOutParts() {
    constexpr f32 PAGE_OPEN_FRACTION = 0.75f, STRIP_SPEED = 1 / (1 - PAGE_OPEN_FRACTION), MIN_STRIP = 0.1f,
                  CLOSE_X = 11, CLOSE_Y = 400;
    const f32 openFraction = std::clamp(m_openFraction.value, 0.0f, 1.0f);
    // The first 0.75 of the way opens the page, the rest the strip, four times as fast. At 0.5 the
    // page is at 0.67 and the strip at 0; at 0.9 the page is complete and the strip at 0.6.
    const f32 pageFraction = std::min(openFraction / PAGE_OPEN_FRACTION, 1.0f),
              stripFraction = std::max(0.0f, (openFraction - PAGE_OPEN_FRACTION) * STRIP_SPEED);
    const f32 height = SIZE.y - 2 * PADDING, x = STRIP_WIDTH + STRIP_WIDTH * stripFraction - 0.5f;
    FrameSetRect(Child(CHILD_ROLLER), {0, 0}, {2 * STRIP_WIDTH, SIZE.y});
    FrameShow(Child(CHILD_STRIP), stripFraction >= MIN_STRIP);
    if (stripFraction >= MIN_STRIP)
        FrameSetRect(Child(CHILD_STRIP), {STRIP_WIDTH, PADDING}, {STRIP_WIDTH * stripFraction, height});
    for (const u32 holder : {CHILD_PAGE_CHOICE, CHILD_PAGE}) {
        // The holder never gets narrower than 1. The scroll offset is the missing width: half
        // open, the holder is 128 wide and the page is moved by -128; fully open, it is 256 and 0.
        FrameSetRect(Child(holder), {x, PADDING}, {std::max(PAGE_WIDTH * pageFraction, 1.0f), height});
        FrameSetScrollOffset(Child(holder), {-(1 - pageFraction) * PAGE_WIDTH, 0});
    }
    // The button follows the right edge of the page, 11 inside it: fully open at 255.5 + 256 - 11
    // = 500.5.
    FrameSetRect(Child(CHILD_CLOSE), {x + PAGE_WIDTH * pageFraction - CLOSE_X, CLOSE_Y},
                 FrameCalcSize(Child(CHILD_CLOSE)));
}

// The view of the current book has to be a CScrollBook here. The only caller is the slot, which is
// part of one.
void ClearOfferedItem() { CtlCall(BkGetBook().view, &CScrollBook::SetOfferedItem, 0); }

}  // namespace

void BkScrollProc(const FrameMsg & msg) { UiCtlInstanceProc<CScrollBook>(msg); }
