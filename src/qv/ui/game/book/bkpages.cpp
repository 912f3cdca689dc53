#include "qv/ui/game/book/bkpages.h"
#include "engine/controls/ctlbtn.h"
#include "engine/controls/ctltext.h"
#include "engine/controls/list/ctlframelist.h"
#include "engine/controls/view/ctltextml.h"
#include "engine/controls/view/ctlview.h"
#include "qv/mission/mscli.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlpanel.h"
#include "qv/ui/game/book/bkparts.h"
#include "qv/ui/game/book/bookart.h"
#include "qv/ui/uiart.h"
#include <algorithm>

namespace {

constexpr u32 RELAYOUT = FRAME_STYLE_RELAYOUT_PARENT;
constexpr f32 FOOTER_HEIGHT = 32;  // space for the page number

void SetTextOrHide(FrameId child, const CodedChar * text) {
    FrameShow(child, text != nullptr);
    CtlTextSetCodedText(child, text);
}
const CodedChar * FormatPageNumber(u32 page) { return TextEncode(TEXT_NUMBER, {{TEXT_NUM1, page}}); }

// --- entry of the contents

class CContentsEntry final : public GmDockPanel {
public:
    static void OnClass(FrameMsgClassQuery & query) { *query.styles |= FRAME_STYLE_SIZED; }

private:
    enum ChildCode : u32 {
        CHILD_ICON,
        CHILD_TITLE,
        CHILD_DOTS,
        CHILD_NUMBER,
    };

    void OnCreate(FrameParam) override;
    void OnSetPage(const BkSetPage & msg);
    void OnInsets(FrameMsgInsets & msg) override { msg.insets = {0, 4, 0, 4}; }
    void OnLayout(GmDockLayout & layout) override;
    void OnIconClicked() { BkSendRequest(BkRequest::INSERT, m_page); }
    void OnTitleClicked() { BkSendRequest(BkRequest::GO_TO, m_page); }
    f32 GetMaxTitleHeight() const { return 2 * FrameGetFontHeight(Child(CHILD_TITLE)); }  // two lines

    u32 m_page = BK_NO_PAGE;
};

void CContentsEntry::OnCreate(FrameParam) {
    constexpr u32 COLOR = 0xFF054B50, HOVER_COLOR = 0xFF09828B;
    FrameIgnoreMouse(Id());
    FrameCreate(Id(), RELAYOUT, CHILD_ICON, BkIconBtnProc);
    const FrameId title = FrameCreate(Id(), RELAYOUT, CHILD_TITLE, CtlTextBtnProc);
    CtlTextBtnSetColor(title, COLOR);
    CtlTextBtnSetHoverColor(title, HOVER_COLOR);
    const CodedChar * const dots = TextEncode(
        TEXT_PLAIN, {{TEXT_STR1, u" . . . . . . . . . . . . . . . . . . . . . . . . . . . . . . . ."}});
    FrameCreate(Id(), CTLTEXT_STYLE_SINGLE_LINE, CHILD_DOTS, BkLabelProc, dots);
    FrameCreate(Id(), RELAYOUT, CHILD_NUMBER, BkLabelProc);
    Handle<BkSetPage>(&CContentsEntry::OnSetPage);
    HandleChild(CHILD_ICON, &CContentsEntry::OnIconClicked);
    HandleChild(CHILD_TITLE, &CContentsEntry::OnTitleClicked);
}

void CContentsEntry::OnSetPage(const BkSetPage & msg) {
    const BkPage page = BkGetPage(msg.page);
    const bool isScroll = BkGetBook().type == BOOK_SCROLL, canInsert = !page.isFound && page.insertableItem;
    const u32 insertIcon = isScroll ? BOOK_ICON_INSERT_SCROLL : BOOK_ICON_INSERT;
    const FrameId icon = Child(CHILD_ICON);
    m_page = msg.page;
    BkIconBtnSetIcon(icon,
                     page.isFound ? u32{BOOK_ICON_FOUND}
                     : canInsert  ? insertIcon
                                  : u32{BOOK_ICON_NONE},
                     page.isFound);
    FrameEnable(icon, canInsert);
    FrameSetMouseFlags(icon, canInsert ? FRAME_MOUSE_LEFT | FRAME_MOUSE_HOVER : FRAME_MOUSE_NONE,
                       FRAME_MOUSE_ALL);
    FrameShow(Child(CHILD_NUMBER), !isScroll);
    CtlTextSetCodedText(Child(CHILD_NUMBER), FormatPageNumber(m_page));
    const CodedChar * const title = BkGetTitle(page);
    FrameShow(Child(CHILD_TITLE), title != nullptr);
    CtlTextBtnSetCodedText(Child(CHILD_TITLE), title);
}

// Layout: icon, title, dots, page number at the right edge. The dots are hidden if there is no space.
void CContentsEntry::OnLayout(GmDockLayout & layout) {
    constexpr f32 ICON_SPACING = 2, NUMBER_PADDING = 4;
    const f32 lineHeight = FrameGetFontHeight(Id());
    const FrameId number = Child(CHILD_NUMBER), dots = Child(CHILD_DOTS);
    layout.Add(Child(CHILD_ICON), GM_DOCK_LEFT);
    layout.AddSpace(ICON_SPACING, FRAME_MARGIN_LEFT);
    if (FrameIsShown(number)) {
        const Coord2f size = FrameCalcSize(number);
        layout.Add(number, GM_DOCK_RIGHT, Coord2f{size.x + NUMBER_PADDING, size.y});
        layout.AddSpace(lineHeight / 2, FRAME_MARGIN_RIGHT);
    }
    layout.Add(Child(CHILD_TITLE), GM_DOCK_LEFT, GmDockLayout::MaxHeight(GetMaxTitleHeight()));
    if (layout.IsMeasuring()) return;
    FrameShow(dots, FrameIsShown(number) && 2 * lineHeight < layout.FreeArea().x1 - layout.FreeArea().x0);
    layout.AddSpace(lineHeight / 2, FRAME_MARGIN_LEFT);
    layout.Add(dots, FRAME_MARGIN_FILL_WIDTH | FRAME_MARGIN_CENTRE);
}

// --- contents; a side without entries shows the cover and the book's description

class CContents final : public BkPaperPage {
public:
    CContents() : BkPaperPage(BkPaper::NONE) {}

    void SetRange(u32 firstPage, u32 endPage, BkPageSide side);

private:
    enum ChildCode : u32 {
        CHILD_SEPARATOR,
        CHILD_COVER,
        CHILD_ROWS,
        CHILD_DESCRIPTION,
        CHILD_NAME,
    };

    void OnCreate(FrameParam) override {
        static const CtlViewPage PAGE = {.styles = FRAME_STYLE_NONE, .proc = CtlFrameListProc};
        FrameCreate(Id(), RELAYOUT, CHILD_SEPARATOR, UiCtlSeparatorProc);
        FrameCreate(Id(), RELAYOUT, CHILD_COVER, BkPictureProc);
        FrameCreate(Id(), CTLVIEW_STYLE_SCROLL_RIGHT, CHILD_ROWS, BkPaperViewProc, &PAGE);
        FrameCreate(Id(), CTLTEXT_STYLE_CENTRE | CTLTEXT_STYLE_MIDDLE, CHILD_DESCRIPTION, BkTitleProc);
        FrameCreate(Id(), RELAYOUT, CHILD_NAME, BkHeadingProc);
        for (const FrameId frame : {Id(), Child(CHILD_ROWS), CtlViewGetPage(Child(CHILD_ROWS))})
            FrameIgnoreMouse(frame);
    }
    bool HasTurnableCorner() const override { return m_isRight; }
    void OnLayout(GmDockLayout & layout) override {
        const f32 lineHeight = FrameGetFontHeight(Id());
        layout.Add(Child(CHILD_NAME), GM_DOCK_TOP_ROW);
        layout.Add(Child(CHILD_SEPARATOR), GM_DOCK_TOP_ROW);
        layout.AddSpace(lineHeight / 2, FRAME_MARGIN_TOP);
        if (FrameIsShown(Child(CHILD_ROWS))) {
            layout.AddSpace(FOOTER_HEIGHT, FRAME_MARGIN_BOTTOM);
            layout.Add(Child(CHILD_ROWS), GM_DOCK_FILL);
        }
        layout.Add(Child(CHILD_COVER), GM_DOCK_TOP);
        layout.AddSpace(lineHeight / 2, FRAME_MARGIN_TOP);
        layout.Add(Child(CHILD_DESCRIPTION), GM_DOCK_FILL);
    }

    bool m_isRight = false;
};

void CContents::SetRange(u32 firstPage, u32 endPage, BkPageSide side) {
    const ConstBook & definition = ItemBookDefGet(BkGetBook().bookId);
    const bool isEmpty = firstPage >= endPage;
    m_isRight = side == BK_RIGHT_PAGE;
    SetPaper(m_isRight ? BkPaper::RIGHT : BkPaper::LEFT_PICTURE);
    CtlFrameListClear(Child(CHILD_ROWS));
    for (u32 page = firstPage; page < endPage; ++page)
        FrameSend(CtlFrameListAddItem(Child(CHILD_ROWS), FRAME_STYLE_NONE, page, BkContentsRowProc),
                  BkSetPage{page});
    FrameShow(Child(CHILD_ROWS), !isEmpty);
    FrameShow(Child(CHILD_COVER), isEmpty && definition.coverFile);
    if (isEmpty && definition.coverFile)
        BkPictureSetFile(Child(CHILD_COVER), definition.coverFile, BK_PICTURE_LARGE);
    SetTextOrHide(Child(CHILD_DESCRIPTION), isEmpty && definition.contentsText != TEXT_NONE
                                                ? TextEncode(definition.contentsText)
                                                : nullptr);
    CtlTextSetCodedText(Child(CHILD_NAME), BkGetName());
    Refresh();
}

// --- left half of a page: its picture and buttons

class CLeftPage final : public BkPaperPage {
public:
    CLeftPage() : BkPaperPage(BkPaper::LEFT) {}

private:
    enum ChildCode : u32 {
        CHILD_TAKE_OUT,
        CHILD_ACTION,
        CHILD_SEPARATOR,
        CHILD_PICTURE,
        CHILD_NAME,
    };

    void OnCreate(FrameParam) override {
        constexpr TextId TEXT_TAKE_OUT{69950}, TEXT_ACTION{31437};
        FrameCreate(Id(), RELAYOUT | CTLBTN_STYLE_PLAIN, CHILD_TAKE_OUT, UiCtlBtnProc,
                    TextEncode(TEXT_TAKE_OUT));
        FrameCreate(Id(), RELAYOUT | CTLBTN_STYLE_PLAIN, CHILD_ACTION, UiCtlBtnProc, TextEncode(TEXT_ACTION));
        FrameCreate(Id(), RELAYOUT, CHILD_SEPARATOR, UiCtlSeparatorProc);
        FrameCreate(Id(), RELAYOUT, CHILD_PICTURE, BkPictureProc);
        FrameCreate(Id(), RELAYOUT, CHILD_NAME, BkTitleProc);
        FrameIgnoreMouse(Id());
        Handle<BkSetPage>(&CLeftPage::OnSetPage);
        HandleChild(CHILD_TAKE_OUT, &CLeftPage::OnTakeOutClicked);
        HandleChild(CHILD_ACTION, &CLeftPage::OnActionClicked);
    }
    void OnSetPage(const BkSetPage & msg);
    void OnTakeOutClicked() { BkSendRequest(BkRequest::TAKE_OUT, m_page); }
    void OnActionClicked() { BkSendRequest(BkRequest::PERFORM_ACTION); }
    bool HasTurnableCorner() const override { return true; }
    void OnLayout(GmDockLayout & layout) override {
        constexpr GmDockLayout::Params BUTTON_SIZE = GmDockLayout::MinWidth(100);
        layout.Add(Child(CHILD_NAME), GM_DOCK_TOP_ROW);
        layout.Add(Child(CHILD_SEPARATOR), GM_DOCK_TOP_ROW);
        layout.Add(Child(CHILD_ACTION), GM_DOCK_BOTTOM, BUTTON_SIZE);
        layout.Add(Child(CHILD_TAKE_OUT), GM_DOCK_BOTTOM, BUTTON_SIZE);
        layout.Add(Child(CHILD_PICTURE), FRAME_MARGIN_CENTRE);
    }

    u32 m_page = BK_NO_PAGE;
};

void CLeftPage::OnSetPage(const BkSetPage & msg) {
    m_page = msg.page;
    const BkPage page = BkGetPage(m_page);
    const bool hasPicture = page.isFound && page.definition && page.definition->file;
    CtlTextSetCodedText(Child(CHILD_NAME), BkGetName());
    FrameShow(Child(CHILD_PICTURE), hasPicture);
    if (hasPicture)
        BkPictureSet(Child(CHILD_PICTURE), page,
                     page.definition->flags & BOOK_PAGE_IS_SMALL ? BK_PICTURE_SMALL : BK_PICTURE_LARGE);
    SetPaper(hasPicture ? BkPaper::LEFT_PICTURE : BkPaper::LEFT);
    FrameShow(Child(CHILD_TAKE_OUT),
              page.isFound && page.definition && page.definition->flags & BOOK_PAGE_IS_REMOVABLE);
    FrameShow(Child(CHILD_ACTION), (ItemBookDefGet(BkGetBook().bookId).flags & BOOK_HAS_ACTION) != 0);
    FrameEnable(Child(CHILD_ACTION), MissionCliGetMap() == MISSION_MAP_OUTPOST);
    Refresh();
}

// --- right half: its text, or a notice that the page is missing

void PortraitProc(const FrameMsg & msg) {  // an empty picture frame
    constexpr Coord2f FRAME_SIZE = {128, 128};
    constexpr Coord2u USED_SIZE = {101, 103};  // the used part of the art
    if (msg.id == FrameMsgMeasure::ID) msg.Data<FrameMsgMeasure>().size = FRAME_SIZE;
    if (msg.id == FrameMsgDraw::ID && msg.Data<FrameMsgDraw>().Has(FRAME_LAYER_BACKGROUND))
        UiArtDrawPart(msg.frame, msg.Data<FrameMsgDraw>().outerRect, BOOK_ART_PORTRAIT, {{0, 0}, USED_SIZE},
                      FRAME_LAYER_BACKGROUND);
    FrameCallBaseProc(msg);
}

class CRightPage final : public BkPaperPage {
public:
    CRightPage() : BkPaperPage(BkPaper::RIGHT) {}

private:
    enum ChildCode : u32 {
        CHILD_INSERT,
        CHILD_SEPARATOR,
        CHILD_PORTRAIT,
        CHILD_TEXT,
        CHILD_INSERT_HINT,
        CHILD_TITLE,
        CHILD_MISSING,
        CHILD_NUMBER,
    };

    void OnCreate(FrameParam) override;
    void OnSetPage(const BkSetPage & msg);
    void OnInsertClicked() { BkSendRequest(BkRequest::INSERT, m_page); }
    bool HasTurnableCorner() const override { return m_page + 1 != BkGetBook().pageCount; }
    void OnLayout(GmDockLayout & layout) override;
    void LayOutMissingPage(GmDockLayout & layout);

    u32 m_page = BK_NO_PAGE;
};

void CRightPage::OnCreate(FrameParam) {
    constexpr TextId TEXT_INSERT{69948}, TEXT_MISSING{69949};
    static const CtlViewPage PAGE = {.styles = FRAME_STYLE_NONE, .proc = BkTextProc};
    FrameCreate(Id(), RELAYOUT, CHILD_INSERT, BkIconBtnProc);
    BkIconBtnSetIcon(Child(CHILD_INSERT), BOOK_ICON_INSERT);
    FrameCreate(Id(), RELAYOUT, CHILD_SEPARATOR, UiCtlSeparatorProc);
    FrameCreate(Id(), RELAYOUT, CHILD_PORTRAIT, PortraitProc);
    FrameCreate(Id(), CTLVIEW_STYLE_SCROLL_RIGHT, CHILD_TEXT, BkPaperViewProc, &PAGE);
    FrameCreate(Id(), RELAYOUT, CHILD_INSERT_HINT, BkTitleProc, TextEncode(TEXT_INSERT));
    FrameCreate(Id(), RELAYOUT, CHILD_TITLE, BkTitleProc);
    FrameCreate(Id(), RELAYOUT, CHILD_MISSING, BkTitleProc, TextEncode(TEXT_MISSING));
    FrameCreate(Id(), RELAYOUT, CHILD_NUMBER, BkHeadingProc);
    for (const FrameId frame : {Id(), Child(CHILD_TEXT)}) FrameIgnoreMouse(frame);
    Handle<BkSetPage>(&CRightPage::OnSetPage);
    HandleChild(CHILD_INSERT, &CRightPage::OnInsertClicked);
}

void CRightPage::OnSetPage(const BkSetPage & msg) {
    const bool hasChanged = std::exchange(m_page, msg.page) != msg.page;
    const BkPage page = BkGetPage(m_page);
    const CodedChar * const body = page.isFound ? BkGetBody(page) : nullptr;
    CtlTextMlSetCodedText(CtlViewGetPage(Child(CHILD_TEXT)), body);
    if (hasChanged) CtlViewSetScrollPosV(Child(CHILD_TEXT), 0);
    FrameShow(Child(CHILD_TEXT), body != nullptr);
    SetTextOrHide(Child(CHILD_TITLE), page.isFound ? BkGetTitle(page) : nullptr);
    CtlTextSetCodedText(Child(CHILD_NUMBER), FormatPageNumber(m_page));
    FrameShow(Child(CHILD_SEPARATOR), page.isFound);
    for (const u32 code : {CHILD_PORTRAIT, CHILD_MISSING}) FrameShow(Child(code), !page.isFound);
    for (const u32 code : {CHILD_INSERT, CHILD_INSERT_HINT})
        FrameShow(Child(code), !page.isFound && page.insertableItem);
    Refresh();
}

void CRightPage::OnLayout(GmDockLayout & layout) {
    if (FrameIsShown(Child(CHILD_MISSING))) return LayOutMissingPage(layout);
    layout.Add(Child(CHILD_TITLE), GM_DOCK_TOP_ROW);
    layout.Add(Child(CHILD_SEPARATOR), GM_DOCK_TOP_ROW);
    layout.AddSpace(FrameGetFontHeight(Id()) / 2, FRAME_MARGIN_TOP);
    layout.Add(Child(CHILD_NUMBER), FRAME_MARGIN_BOTTOM | FRAME_MARGIN_CENTRE);
    layout.AddSpace(FOOTER_HEIGHT, FRAME_MARGIN_BOTTOM);
    layout.Add(Child(CHILD_TEXT), GM_DOCK_FILL);
}

void CRightPage::LayOutMissingPage(GmDockLayout & layout) {
    constexpr f32 TOP_PADDING = 100, LINE_SPACING = 20, HINT_SPACING = 10;
    layout.Add(Child(CHILD_NUMBER), FRAME_MARGIN_BOTTOM | FRAME_MARGIN_CENTRE);
    layout.AddSpace(TOP_PADDING, FRAME_MARGIN_TOP);
    layout.Add(Child(CHILD_PORTRAIT), GM_DOCK_TOP);
    layout.AddSpace(LINE_SPACING, FRAME_MARGIN_TOP);
    layout.Add(Child(CHILD_MISSING), GM_DOCK_TOP);
    layout.AddSpace(LINE_SPACING, FRAME_MARGIN_TOP);
    const Coord2f buttonSize = FrameCalcSize(Child(CHILD_INSERT)),
                  hintSize = FrameCalcSize(Child(CHILD_INSERT_HINT));
    const f32 freeWidth =
        layout.FreeArea().x1 - layout.FreeArea().x0 - buttonSize.x - hintSize.x - HINT_SPACING;
    layout.AddSpace(std::max(freeWidth / 2, 0.0f), FRAME_MARGIN_LEFT);
    layout.Add(Child(CHILD_INSERT), GM_DOCK_LEFT_TOP);
    layout.AddSpace(HINT_SPACING, FRAME_MARGIN_LEFT);
    layout.AddSpace(std::max((buttonSize.y - hintSize.y) / 2, 0.0f), FRAME_MARGIN_TOP);
    layout.Add(Child(CHILD_INSERT_HINT), FRAME_MARGIN_LEFT | FRAME_MARGIN_TOP);
}

}  // namespace

void BkContentsRowProc(const FrameMsg & msg) { UiCtlInstanceProc<CContentsEntry>(msg); }
void BkContentsProc(const FrameMsg & msg) { UiCtlInstanceProc<CContents>(msg); }
void BkContentsSetRange(FrameId contents, u32 firstPage, u32 endPage, BkPageSide side) {
    CtlCall(contents, &CContents::SetRange, firstPage, endPage, side);
}
void BkLeftPageProc(const FrameMsg & msg) { UiCtlInstanceProc<CLeftPage>(msg); }
void BkRightPageProc(const FrameMsg & msg) { UiCtlInstanceProc<CRightPage>(msg); }
