// Books without turning pages: an album with a small picture for each page, and a letter.
#include "engine/controls/ctltext.h"
#include "engine/controls/list/ctlframelist.h"
#include "engine/controls/view/ctltextml.h"
#include "engine/controls/view/ctlview.h"
#include "qv/item/itcli.h"
#include "qv/ui/controls/uictldlg.h"
#include "qv/ui/game/book/bkparts.h"
#include "qv/ui/game/book/bookart.h"
#include "qv/ui/game/controls/gmdrag.h"
#include "qv/ui/game/panels/gmtipitem.h"
#include "qv/ui/shared/uidrag.h"
#include "qv/ui/uiart.h"
#include "qv/ui/uitip.h"
#include <algorithm>

namespace {

constexpr f32 TILE_SIZE = 64;

// --- a page of the album; removable pages can be dragged out

class CDragImage final : public UiCtlInstance {  // createParam: const u32 *, the page
    void OnCreate(FrameParam param) override {
        constexpr u32 CHILD_PICTURE = 0;
        const FrameId picture = FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, CHILD_PICTURE, BkPictureProc);
        if (!VERIFY(param.Is<u32>())) return;
        BkPictureSet(picture, BkGetPage(*param.As<u32>()), BK_PICTURE_SMALL);
    }
};

class CTile final : public UiCtlInstance {
    static constexpr u32 CHILD_PICTURE = 0;

    void OnCreate(FrameParam) override {
        FrameSetDepth(FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, CHILD_PICTURE, BkPictureProc),
                      FRAME_DEPTH_ABOVE);
        FrameSetMouseFlags(Id(), FRAME_MOUSE_LEFT | FRAME_MOUSE_HOVER);
        Handle<BkSetPage>(&CTile::OnSetPage);
        Handle<FrameMsgDragMove>(&CTile::OnDragMove);
        Handle<FrameMsgDragEnd>(&CTile::OnDragEnd);
    }
    void OnMeasure(FrameMsgMeasure & msg) override { msg.size = {TILE_SIZE, TILE_SIZE}; }
    void OnDraw(const FrameMsgDraw & draw) override {
        if (draw.Has(FRAME_LAYER_BACKGROUND))
            UiArtDraw(Id(), draw.clientRect, BOOK_ART_TILE, FRAME_LAYER_BACKGROUND);
    }
    void OnSetPage(const BkSetPage & msg);
    void RefreshTip(const BkPage & page) const;

    bool CanTakeOutPage() const {
        const BkPage page = BkGetPage(m_page);
        return page.isFound && page.definition && page.definition->flags & BOOK_PAGE_IS_REMOVABLE;
    }
    void OnMouseFocus(const FrameMsgMouseFocus & msg) override {
        UiDragSetHoverCursor(Id(), msg.hasFocus && CanTakeOutPage());
    }
    void OnMouseDown(const FrameMsgMouseDown & mouse) override {
        if (mouse.button == FRAME_BUTTON_LEFT && CanTakeOutPage()) m_drag.Press(mouse);
    }
    void OnMouseUp(const FrameMsgMouseUp &) override { m_drag.Release(); }
    void OnMouseMove(const FrameMsgMouseMove & mouse) override {
        if (!m_drag.TryBeginDrag(mouse) || !CanTakeOutPage()) return;
        m_draggedPage = {.item = BkGetBook().item, .page = m_page - 1};
        GmDragStart(Id(), {.type = GM_DRAG_PAGE, .data = &m_draggedPage}, {TILE_SIZE, TILE_SIZE},
                    UiCtlInstanceProc<CDragImage>, &m_page);
    }
    void OnDragMove(const FrameMsgDragMove & drag) { UiDragSetDropCursor(Id(), drag.result); }
    void OnDragEnd(const FrameMsgDragEnd &) { GmDragEnd(Id()); }

    u32 m_page = BK_CONTENTS;
    GmDragSource m_drag;
    GmDragPage m_draggedPage = {};
};

void CTile::OnSetPage(const BkSetPage & msg) {
    constexpr f32 DIMMED_OPACITY = 0.5f;
    m_page = msg.page;
    const BkPage page = BkGetPage(m_page);
    BkPictureSet(Child(CHILD_PICTURE), page, BK_PICTURE_SMALL, !page.isFound);  // grey if not found
    FrameSetOpacity(Child(CHILD_PICTURE), page.isFound ? 1 : DIMMED_OPACITY);
    RefreshTip(page);
}

void CTile::RefreshTip(const BkPage & page) const {
    const CodedChar * const title = page.isFound ? BkGetTitle(page) : ItemCliGetName(page.insertableItem);
    const GmTipItem tipItem = {page.insertableItem};
    if (!title && page.insertableItem)
        return FrameSetTip(Id(), FRAME_STYLE_NONE, GmTipItemProc, &tipItem, sizeof tipItem);
    UiTipSet(Id(), title);
}

// --- album

constexpr u32 COLUMNS = 3;

void LayOutTiles(u32 count, const FrameId * tiles, const FrameMsgSize & msg) {
    for (u32 i = 0; i < count; ++i)
        FrameSetRect(tiles[i],
                     {TILE_SIZE * static_cast<f32>(i % COLUMNS),
                      msg.size.y - TILE_SIZE * static_cast<f32>(i / COLUMNS + 1)},
                     {TILE_SIZE, TILE_SIZE});
}
void MeasureTiles(u32 count, const FrameId *, FrameMsgMeasure * measure) {
    const u32 rows = (count + COLUMNS - 1) / COLUMNS;
    measure->size = {TILE_SIZE * COLUMNS, TILE_SIZE * static_cast<f32>(rows)};
}

class CAlbum final : public BkView {
public:
    static void OnClass(FrameMsgClassQuery & query) {
        query.baseProc = UiCtlDlgProc;
        query.baseFlags = UI_DLG_CLOSE | UI_DLG_TITLE;
    }

private:
    static constexpr u32 CHILD_TILES = 0;
    static constexpr f32 ALBUM_SIZE = 256;

    void OnCreate(FrameParam param) override {
        BkView::OnCreate(param);
        const FrameId tiles = FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT, CHILD_TILES, CtlFrameListProc);
        CtlFrameListSetLayoutHandler(tiles, LayOutTiles);
        CtlFrameListSetMeasureHandler(tiles, MeasureTiles);
        FrameSetMouseFlags(Id(), FRAME_MOUSE_DROP);
        Handle<FrameMsgDragOver>(&CAlbum::OnDragOver);
        Handle<FrameMsgDrop>(&CAlbum::OnDrop);
    }
    // Asks the book window to close instead, because it owns this view.
    void OnClose(FrameMsgClose & msg) override {
        msg.isRefused = true;
        BkSendRequest(BkRequest::CLOSE);
    }
    void OnBookChanged(BkChange) override {
        FrameSetTitle(Id(), BkGetName());
        CtlFrameListClear(Child(CHILD_TILES));
        for (u32 page = 1; page < BkGetBook().pageCount; ++page)
            FrameSend(
                CtlFrameListAddItem(Child(CHILD_TILES), FRAME_STYLE_NONE, page, UiCtlInstanceProc<CTile>),
                BkSetPage{page});
    }
    void OnMeasure(FrameMsgMeasure & msg) override { msg.size = {ALBUM_SIZE, ALBUM_SIZE}; }
    void OnSize(const FrameMsgSize & msg) override {
        GmDockLayout layout(msg);
        layout.Add(Child(CHILD_TILES), FRAME_MARGIN_CENTRE);
    }
    void OnDraw(const FrameMsgDraw & draw) override {
        if (draw.Has(FRAME_LAYER_BACKGROUND_3))
            BkDrawArt(Id(), draw.clientRect, BOOK_ART_ALBUM, {256, 256}, FRAME_LAYER_BACKGROUND_3);
    }

    // Returns the missing page that the dragged item can be; BK_NO_PAGE: none.
    static u32 FindMissingPage(const FrameDrag & drag) {
        const u32 page =
            drag.type == GM_DRAG_ITEM ? BkFindPageForItem(static_cast<u32>(drag.data)) : u32{BK_NO_PAGE};
        return page != BK_NO_PAGE && !BkGetPage(page).isFound ? page : u32{BK_NO_PAGE};
    }
    void OnDragOver(FrameMsgDragOver & drag) {
        drag.result = FindMissingPage(drag) != BK_NO_PAGE ? GM_DROP_PLACE : GM_DROP_REFUSED;
    }
    void OnDrop(const FrameMsgDrop & drag) {
        if (FindMissingPage(drag) != BK_NO_PAGE) BkSendRequest(BkRequest::INSERT, FindMissingPage(drag));
    }
};

// --- letter

constexpr Coord2u LETTER_SIZE = {400, 500};

void LetterPaperProc(const FrameMsg & msg) {
    if (msg.id == FrameMsgCreate::ID) FrameIgnoreMouse(msg.frame);
    if (msg.id == FrameMsgDraw::ID && msg.Data<FrameMsgDraw>().Has(FRAME_LAYER_BACKGROUND))
        UiArtDrawPart(msg.frame, msg.Data<FrameMsgDraw>().clientRect, BOOK_ART_LETTER, {{0, 0}, LETTER_SIZE},
                      FRAME_LAYER_BACKGROUND);
    FrameCallBaseProc(msg);
}

class CLetter final : public BkView {
    enum ChildCode : u32 {
        CHILD_CLOSE,
        CHILD_TEXT,
        CHILD_PAPER,
    };

    void OnCreate(FrameParam param) override {
        static const CtlViewPage PAGE = {.styles = FRAME_STYLE_NONE, .proc = BkTextProc};
        constexpr i32 DEPTH_PAPER = 1, DEPTH_TEXT = 2;
        BkView::OnCreate(param);
        // its left end is covered by the paper
        FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_CLOSE, BkCloseBtnProc);
        FrameSetDepth(FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, CHILD_PAPER, LetterPaperProc), DEPTH_PAPER);
        FrameSetDepth(FrameCreate(Id(), CTLVIEW_STYLE_SCROLL_RIGHT, CHILD_TEXT, BkPaperViewProc, &PAGE),
                      DEPTH_TEXT);
        HandleChild(CHILD_CLOSE, &CLetter::OnCloseBtn);
    }
    void OnCloseBtn() { BkSendRequest(BkRequest::CLOSE); }
    void OnBookChanged(BkChange) override {
        const CodedChar * const body = BkGetBook().pageCount > 1 ? BkGetBody(BkGetPage(1)) : nullptr;
        CtlTextMlSetCodedText(CtlViewGetPage(Child(CHILD_TEXT)), body);
    }
    void OnMeasure(FrameMsgMeasure & msg) override { msg.size = {LETTER_SIZE.x, LETTER_SIZE.y}; }
    void OnSize(const FrameMsgSize & msg) override {
        constexpr Coord2f CLOSE_POSITION = {391, 450};
        constexpr f32 PADDING_Y = 80, PADDING_X = 30;
        FrameSetRect(Child(CHILD_CLOSE), CLOSE_POSITION, FrameCalcSize(Child(CHILD_CLOSE)));
        FrameSetRect(Child(CHILD_TEXT), {PADDING_X, PADDING_Y},
                     {msg.size.x - 2 * PADDING_X, msg.size.y - 2 * PADDING_Y});
    }
};

}  // namespace

void BkAlbumProc(const FrameMsg & msg) { UiCtlInstanceProc<CAlbum>(msg); }
void BkLetterProc(const FrameMsg & msg) { UiCtlInstanceProc<CLetter>(msg); }
