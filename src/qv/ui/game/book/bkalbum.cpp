// Two books without pages to turn: an album with a small picture for each page, and a letter.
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

constexpr f32 TILE = 64;

// --- a page of the album: what is there can be dragged out of it

class CDragImage final : public UiCtlInstance {  // createParam: its page, a u32 *
    void OnCreate(FrameParam param) override {
        const FrameId picture = FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, 0, BkPictureProc);
        if (!VERIFY(param.Is<u32>())) return;
        BkPictureSet(picture, BkGetPage(*param.As<u32>()), BK_PICTURE_SMALL);
    }
};

class CTile final : public UiCtlInstance {
    static constexpr u32 CHILD_PICTURE = 0;

    void OnCreate(FrameParam) override {
        FrameSetDepth(FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, CHILD_PICTURE, BkPictureProc), 1);
        FrameSetMouseFlags(Id(), FRAME_MOUSE_LEFT | FRAME_MOUSE_HOVER, FRAME_MOUSE_NONE);
        Handle<BkSetPage>(&CTile::OnPage);
        Handle<FrameMsgDragMove>(&CTile::OnDragMove);
        Handle<FrameMsgDragEnd>(&CTile::OnDragEnd);
    }
    void OnMeasure(FrameMsgMeasure & msg) override { msg.size = {TILE, TILE}; }
    void OnDraw(const FrameMsgDraw & draw) override {
        if (draw.Has(FRAME_LAYER_BACKGROUND))
            UiArtDraw(Id(), draw.client, BOOK_ART_TILE, FRAME_LAYER_BACKGROUND);
    }
    void OnPage(const BkSetPage & msg);
    void ShowTip(const BkPage & page) const;

    bool CanTakeOut() const {
        const BkPage page = BkGetPage(m_page);
        return page.isFound && page.def && page.def->flags & BOOK_PAGE_IS_REMOVABLE;
    }
    void OnMouseFocus(const FrameMsgMouseFocus & msg) override {
        UiDragSetHoverCursor(Id(), msg.hasFocus && CanTakeOut());
    }
    void OnMouseDown(const FrameMsgMouseDown & mouse) override {
        if (mouse.button == FRAME_BUTTON_LEFT && CanTakeOut()) m_drag.Press(mouse);
    }
    void OnMouseUp(const FrameMsgMouseUp &) override { m_drag.Release(); }
    void OnMouseMove(const FrameMsgMouseMove & mouse) override {
        if (!m_drag.Begins(mouse) || !CanTakeOut()) return;
        m_dragged = {BkGetBook().item, m_page - 1};
        GmDragStart(Id(), {.type = GM_DRAG_PAGE, .data = &m_dragged}, {TILE, TILE},
                    UiCtlInstanceProc<CDragImage>, &m_page);
    }
    void OnDragMove(const FrameMsgDragMove & drag) { UiDragSetDropCursor(Id(), drag.result); }
    void OnDragEnd(const FrameMsgDragEnd &) { GmDragEnd(Id()); }

    u32 m_page = BK_CONTENTS;
    GmDragSource m_drag;
    GmDragPage m_dragged = {};
};

void CTile::OnPage(const BkSetPage & msg) {
    constexpr f32 PALE = 0.5f;
    m_page = msg.page;
    const BkPage page = BkGetPage(m_page);
    BkPictureSet(Child(CHILD_PICTURE), page, BK_PICTURE_SMALL, !page.isFound);
    FrameSetOpacity(Child(CHILD_PICTURE), page.isFound ? 1 : PALE);
    ShowTip(page);
}

void CTile::ShowTip(const BkPage & page) const {
    const CodedChar * const title = page.isFound ? BkGetTitle(page) : ItemCliGetName(page.held);
    const GmTipItem held = {page.held};
    if (!title && page.held) return FrameSetTip(Id(), 0, GmTipItemProc, &held, sizeof held);
    UiTipSet(Id(), title);
}

// --- the album

constexpr u32 COLUMNS = 3;

void PlaceTiles(u32 count, const FrameId * tiles, const FrameMsgSize & size) {
    for (u32 i = 0; i < count; ++i)
        FrameSetRect(
            tiles[i],
            {TILE * static_cast<f32>(i % COLUMNS), size.size.y - TILE * static_cast<f32>(i / COLUMNS + 1)},
            {TILE, TILE});
}
void MeasureTiles(u32 count, const FrameId *, FrameMsgMeasure * measure) {
    const u32 rows = (count + COLUMNS - 1) / COLUMNS;
    measure->size = {TILE * COLUMNS, TILE * static_cast<f32>(rows)};
}

class CAlbum final : public BkView {
public:
    static void OnClass(FrameMsgClassQuery & query) {
        query.baseProc = UiCtlDlgProc;
        query.baseFlags = UI_DLG_CLOSE | UI_DLG_TITLE;
    }

private:
    static constexpr u32 CHILD_TILES = 0;
    static constexpr f32 SIDE = 256;

    void OnCreate(FrameParam param) override {
        BkView::OnCreate(param);
        const FrameId tiles = FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT, CHILD_TILES, CtlFrameListProc);
        CtlFrameListSetLayoutHandler(tiles, PlaceTiles);
        CtlFrameListSetMeasureHandler(tiles, MeasureTiles);
        FrameSetMouseFlags(Id(), FRAME_MOUSE_DROP, FRAME_MOUSE_NONE);
        Handle<FrameMsgDragOver>(&CAlbum::OnDragOver);
        Handle<FrameMsgDrop>(&CAlbum::OnDrop);
    }
    void OnClose(FrameMsgClose & msg) override {  // who has opened it closes it
        msg.isRefused = true;
        BkSendRequest(BkRequest::CLOSE);
    }
    void OnChanged(BkChange) override {
        FrameSetTitle(Id(), BkGetName());
        CtlFrameListClear(Child(CHILD_TILES));
        for (u32 page = 1; page < BkGetBook().pageCount; ++page)
            FrameSend(CtlFrameListAddItem(Child(CHILD_TILES), 0, page, UiCtlInstanceProc<CTile>),
                      BkSetPage{page});
    }
    void OnMeasure(FrameMsgMeasure & msg) override { msg.size = {SIDE, SIDE}; }
    void OnSize(const FrameMsgSize & msg) override {
        GmDockLayout place(msg);
        place.Add(Child(CHILD_TILES), FRAME_MARGIN_CENTRE);
    }
    void OnDraw(const FrameMsgDraw & draw) override {
        if (draw.Has(FRAME_LAYER_BACKGROUND_3))
            BkDrawArt(Id(), draw.client, BOOK_ART_ALBUM, {256, 256}, FRAME_LAYER_BACKGROUND_3);
    }

    // Things of the player's become pages that it has not yet.
    static u32 PageOf(const FrameDrag & drag) {
        const u32 page =
            drag.type == GM_DRAG_ITEM ? BkFindPage(static_cast<u32>(drag.data)) : u32{BK_NO_PAGE};
        return page != BK_NO_PAGE && !BkGetPage(page).isFound ? page : u32{BK_NO_PAGE};
    }
    void OnDragOver(FrameMsgDragOver & drag) {
        drag.result = PageOf(drag) != BK_NO_PAGE ? GM_DROP_PLACE : GM_DROP_REFUSED;
    }
    void OnDrop(const FrameMsgDrop & drag) {
        if (PageOf(drag) != BK_NO_PAGE) BkSendRequest(BkRequest::INSERT, PageOf(drag));
    }
};

// --- a letter: one page

constexpr Coord2u LETTER_SIZE = {400, 500};

void LetterPaperProc(const FrameMsg & msg) {
    if (msg.id == FrameMsgCreate::ID) FrameIgnoreMouse(msg.frame);
    if (msg.id == FrameMsgDraw::ID && msg.Data<FrameMsgDraw>().Has(FRAME_LAYER_BACKGROUND))
        UiArtDrawPart(msg.frame, msg.Data<FrameMsgDraw>().client, BOOK_ART_LETTER, {{0, 0}, LETTER_SIZE},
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
        static const CtlViewPage PAGE = {0, BkTextProc};
        BkView::OnCreate(param);
        FrameCreate(Id(), 0, CHILD_CLOSE, BkCloseBtnProc);  // its left end is behind the paper
        FrameSetDepth(FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, CHILD_PAPER, LetterPaperProc), 1);
        FrameSetDepth(FrameCreate(Id(), CTLVIEW_STYLE_SCROLL_RIGHT, CHILD_TEXT, BkPaperViewProc, &PAGE), 2);
        HandleChild(CHILD_CLOSE, &CLetter::OnCloseBtn);
    }
    void OnCloseBtn() { BkSendRequest(BkRequest::CLOSE); }
    void OnChanged(BkChange) override {
        const CodedChar * const body = BkGetBook().pageCount > 1 ? BkGetBody(BkGetPage(1)) : nullptr;
        CtlTextMlSetCodedText(CtlViewGetPage(Child(CHILD_TEXT)), body);
    }
    void OnMeasure(FrameMsgMeasure & msg) override { msg.size = {LETTER_SIZE.x, LETTER_SIZE.y}; }
    void OnSize(const FrameMsgSize & msg) override {
        constexpr Coord2f CLOSE = {391, 450};
        constexpr f32 ENDS = 80, SIDES = 30;
        FrameSetRect(Child(CHILD_CLOSE), CLOSE, FrameCalcSize(Child(CHILD_CLOSE), {0, 0}));
        FrameSetRect(Child(CHILD_TEXT), {SIDES, ENDS}, {msg.size.x - 2 * SIDES, msg.size.y - 2 * ENDS});
    }
};

}  // namespace

void BkAlbumProc(const FrameMsg & msg) { UiCtlInstanceProc<CAlbum>(msg); }
void BkLetterProc(const FrameMsg & msg) { UiCtlInstanceProc<CLetter>(msg); }
