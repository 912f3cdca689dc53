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

constexpr u32 PART = FRAME_STYLE_RELAYOUT_PARENT;
constexpr f32 FOOT = 32;  // of a page: its number stands there

void Show(FrameId child, const CodedChar * text) {
    FrameShow(child, text != nullptr);
    CtlTextSetCodedText(child, text);
}
const CodedChar * Number(u32 page) { return TextEncode(TEXT_NUMBER, {{TEXT_NUM1, page}}); }

// --- a line of the contents

class CRow final : public GmDockPanel {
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
    void OnPage(const BkSetPage & msg);
    void OnInsets(FrameMsgInsets & msg) override { msg.insets = {0, 4, 0, 4}; }
    void Place(GmDockLayout & place) override;
    void OnIcon() { BkSendRequest(BkRequest::INSERT, m_page); }
    void OnTitle() { BkSendRequest(BkRequest::GO_TO, m_page); }
    f32 TitleHeight() const { return 2 * FrameGetFontHeight(Child(CHILD_TITLE)); }  // at most

    u32 m_page = BK_NO_PAGE;
};

void CRow::OnCreate(FrameParam) {
    constexpr u32 COLOR = 0xFF054B50, COLOR_HOT = 0xFF09828B;
    FrameIgnoreMouse(Id());
    FrameCreate(Id(), PART, CHILD_ICON, BkIconBtnProc);
    const FrameId title = FrameCreate(Id(), PART, CHILD_TITLE, CtlTextBtnProc);
    CtlTextBtnSetColor(title, COLOR);
    CtlTextBtnSetHoverColor(title, COLOR_HOT);
    const CodedChar * const dots = TextEncode(
        TEXT_PLAIN, {{TEXT_STR1, u" . . . . . . . . . . . . . . . . . . . . . . . . . . . . . . . ."}});
    FrameCreate(Id(), CTLTEXT_STYLE_SINGLE_LINE, CHILD_DOTS, BkWordsProc, dots);
    FrameCreate(Id(), PART, CHILD_NUMBER, BkWordsProc);
    Handle<BkSetPage>(&CRow::OnPage);
    HandleChild(CHILD_ICON, &CRow::OnIcon);
    HandleChild(CHILD_TITLE, &CRow::OnTitle);
}

void CRow::OnPage(const BkSetPage & msg) {
    const BkPage page = BkGetPage(msg.page);
    const bool isScroll = BkGetBook().type == BOOK_SCROLL, canPut = !page.isFound && page.held;
    const u32 put = isScroll ? BOOK_ICON_INSERT_SCROLL : BOOK_ICON_INSERT;
    const FrameId icon = Child(CHILD_ICON);
    m_page = msg.page;
    BkIconBtnSetIcon(icon,
                     page.isFound ? u32{BOOK_ICON_FOUND}
                     : canPut     ? put
                                  : u32{BOOK_ICONS},
                     page.isFound);
    FrameEnable(icon, canPut);
    FrameSetMouseFlags(icon, canPut ? FRAME_MOUSE_LEFT | FRAME_MOUSE_HOVER : FRAME_MOUSE_NONE,
                       FRAME_MOUSE_ALL);
    FrameShow(Child(CHILD_NUMBER), !isScroll);
    CtlTextSetCodedText(Child(CHILD_NUMBER), Number(m_page));
    const CodedChar * const title = BkGetTitle(page);
    FrameShow(Child(CHILD_TITLE), title != nullptr);
    CtlTextBtnSetCodedText(Child(CHILD_TITLE), title);
}

// The icon, the title, dots as far as there is room, and the number at the right edge.
void CRow::Place(GmDockLayout & place) {
    constexpr f32 GAP = 2, SPACE = 4;
    const f32 font = FrameGetFontHeight(Id());
    const FrameId number = Child(CHILD_NUMBER), dots = Child(CHILD_DOTS);
    place.Add(Child(CHILD_ICON), GM_DOCK_LEFT);
    place.AddSpace(GAP, FRAME_MARGIN_LEFT);
    if (FrameIsShown(number)) {
        const Coord2f size = FrameCalcSize(number, {0, 0});
        place.Add(number, GM_DOCK_RIGHT, Coord2f{size.x + SPACE, size.y});
        place.AddSpace(font / 2, FRAME_MARGIN_RIGHT);
    }
    place.Add(Child(CHILD_TITLE), GM_DOCK_LEFT, GmDockLayout::MaxHeight(TitleHeight()));
    if (place.IsMeasuring()) return;
    FrameShow(dots, FrameIsShown(number) && 2 * font < place.Free().x1 - place.Free().x0);
    place.AddSpace(font / 2, FRAME_MARGIN_LEFT);
    place.Add(dots, FRAME_MARGIN_FILL_WIDTH | FRAME_MARGIN_CENTRE);
}

// --- the contents: some pages; or, on a side that has none, the cover and what the book is about

class CContents final : public BkPaperPage {
public:
    CContents() : BkPaperPage(BkPaper::NONE) {}

    void SetRange(u32 first, u32 term, bool isRight);

private:
    enum ChildCode : u32 {
        CHILD_LINE,
        CHILD_COVER,
        CHILD_ROWS,
        CHILD_ABOUT,
        CHILD_NAME,
    };

    void OnCreate(FrameParam) override {
        static const CtlViewPage PAGE = {0, CtlFrameListProc};
        FrameCreate(Id(), PART, CHILD_LINE, UiCtlSeparatorProc);
        FrameCreate(Id(), PART, CHILD_COVER, BkPictureProc);
        FrameCreate(Id(), CTLVIEW_STYLE_SCROLL_RIGHT, CHILD_ROWS, BkPaperViewProc, &PAGE);
        FrameCreate(Id(), CTLTEXT_STYLE_CENTRE | CTLTEXT_STYLE_MIDDLE, CHILD_ABOUT, BkTitleProc);
        FrameCreate(Id(), PART, CHILD_NAME, BkHeadingProc);
        for (const FrameId deaf : {Id(), Child(CHILD_ROWS), CtlViewGetPage(Child(CHILD_ROWS))})
            FrameIgnoreMouse(deaf);
    }
    bool HasCorner() const override { return m_isRight; }
    void Place(GmDockLayout & place) override {
        const f32 font = FrameGetFontHeight(Id());
        place.Add(Child(CHILD_NAME), GM_DOCK_TOP_ROW);
        place.Add(Child(CHILD_LINE), GM_DOCK_TOP_ROW);
        place.AddSpace(font / 2, FRAME_MARGIN_TOP);
        if (FrameIsShown(Child(CHILD_ROWS))) {
            place.AddSpace(FOOT, FRAME_MARGIN_BOTTOM);
            place.Add(Child(CHILD_ROWS), GM_DOCK_FILL);
        }
        place.Add(Child(CHILD_COVER), GM_DOCK_TOP);
        place.AddSpace(font / 2, FRAME_MARGIN_TOP);
        place.Add(Child(CHILD_ABOUT), GM_DOCK_FILL);
    }

    bool m_isRight = false;
};

void CContents::SetRange(u32 first, u32 term, bool isRight) {
    const ConstBook & def = ItemBookDefGet(BkGetBook().book);
    const bool isEmpty = first >= term;
    m_isRight = isRight;
    SetPaper(m_isRight ? BkPaper::RIGHT : BkPaper::LEFT);
    CtlFrameListClear(Child(CHILD_ROWS));
    for (u32 page = first; page < term; ++page)
        FrameSend(CtlFrameListAddItem(Child(CHILD_ROWS), 0, page, BkContentsRowProc), BkSetPage{page});
    FrameShow(Child(CHILD_ROWS), !isEmpty);
    FrameShow(Child(CHILD_COVER), isEmpty && def.coverFile);
    if (isEmpty && def.coverFile) BkPictureSetFile(Child(CHILD_COVER), def.coverFile, BK_PICTURE_LARGE);
    Show(Child(CHILD_ABOUT),
         isEmpty && def.contentsText != TEXT_NONE ? TextEncode(def.contentsText) : nullptr);
    CtlTextSetCodedText(Child(CHILD_NAME), BkGetName());
    Refresh();
}

// --- the left half of a page: its picture, and what can be done

class CLeftPage final : public BkPaperPage {
public:
    CLeftPage() : BkPaperPage(BkPaper::LEFT) {}

private:
    enum ChildCode : u32 {
        CHILD_TAKE_OUT,
        CHILD_ACT,
        CHILD_LINE,
        CHILD_PICTURE,
        CHILD_NAME,
    };

    void OnCreate(FrameParam) override {
        constexpr TextId TEXT_TAKE_OUT{69950}, TEXT_ACT{31437};
        FrameCreate(Id(), PART | CTLBTN_STYLE_PLAIN, CHILD_TAKE_OUT, UiCtlBtnProc, TextEncode(TEXT_TAKE_OUT));
        FrameCreate(Id(), PART | CTLBTN_STYLE_PLAIN, CHILD_ACT, UiCtlBtnProc, TextEncode(TEXT_ACT));
        FrameCreate(Id(), PART, CHILD_LINE, UiCtlSeparatorProc);
        FrameCreate(Id(), PART, CHILD_PICTURE, BkPictureProc);
        FrameCreate(Id(), PART, CHILD_NAME, BkTitleProc);
        FrameIgnoreMouse(Id());
        Handle<BkSetPage>(&CLeftPage::OnPage);
        HandleChild(CHILD_TAKE_OUT, &CLeftPage::OnTakeOut);
        HandleChild(CHILD_ACT, &CLeftPage::OnAct);
    }
    void OnPage(const BkSetPage & msg);
    void OnTakeOut() { BkSendRequest(BkRequest::TAKE_OUT, m_page); }
    void OnAct() { BkSendRequest(BkRequest::ACT); }
    bool HasCorner() const override { return true; }
    void Place(GmDockLayout & place) override {
        constexpr GmDockLayout::Params BUTTON = GmDockLayout::MinWidth(100);
        place.Add(Child(CHILD_NAME), GM_DOCK_TOP_ROW);
        place.Add(Child(CHILD_LINE), GM_DOCK_TOP_ROW);
        place.Add(Child(CHILD_ACT), GM_DOCK_BOTTOM, BUTTON);
        place.Add(Child(CHILD_TAKE_OUT), GM_DOCK_BOTTOM, BUTTON);
        place.Add(Child(CHILD_PICTURE), FRAME_MARGIN_CENTRE);
    }

    u32 m_page = BK_NO_PAGE;
};

void CLeftPage::OnPage(const BkSetPage & msg) {
    m_page = msg.page;
    const BkPage page = BkGetPage(m_page);
    const bool hasPicture = page.isFound && page.def && page.def->file;
    CtlTextSetCodedText(Child(CHILD_NAME), BkGetName());
    FrameShow(Child(CHILD_PICTURE), hasPicture);
    if (hasPicture)
        BkPictureSet(Child(CHILD_PICTURE), page,
                     page.def->flags & BOOK_PAGE_IS_SMALL ? BK_PICTURE_SMALL : BK_PICTURE_LARGE);
    SetPaper(hasPicture ? BkPaper::LEFT_PICTURE : BkPaper::LEFT);
    FrameShow(Child(CHILD_TAKE_OUT), page.isFound && page.def && page.def->flags & BOOK_PAGE_IS_REMOVABLE);
    FrameShow(Child(CHILD_ACT), (ItemBookDefGet(BkGetBook().book).flags & BOOK_HAS_ACTION) != 0);
    FrameEnable(Child(CHILD_ACT), MissionCliGetMap() == MISSION_MAP_OUTPOST);
    Refresh();
}

// --- the right half: its text; or that it is missing

void PortraitProc(const FrameMsg & msg) {  // an empty frame
    constexpr Coord2u SIZE = {101, 103};   // of the picture's own part
    if (msg.id == FrameMsgMeasure::ID) msg.Data<FrameMsgMeasure>().size = {128, 128};
    if (msg.id == FrameMsgDraw::ID && msg.Data<FrameMsgDraw>().Has(FRAME_LAYER_BACKGROUND))
        UiArtDrawPart(msg.frame, msg.Data<FrameMsgDraw>().outer, BOOK_ART_PORTRAIT, {{0, 0}, SIZE},
                      FRAME_LAYER_BACKGROUND);
    FrameCallBaseProc(msg);
}

class CRightPage final : public BkPaperPage {
public:
    CRightPage() : BkPaperPage(BkPaper::RIGHT) {}

private:
    enum ChildCode : u32 {
        CHILD_INSERT,
        CHILD_LINE,
        CHILD_PORTRAIT,
        CHILD_TEXT,
        CHILD_INSERT_HINT,
        CHILD_TITLE,
        CHILD_MISSING,
        CHILD_NUMBER,
    };

    void OnCreate(FrameParam) override;
    void OnPage(const BkSetPage & msg);
    void OnInsert() { BkSendRequest(BkRequest::INSERT, m_page); }
    bool HasCorner() const override { return m_page + 1 != BkGetBook().pageCount; }
    void Place(GmDockLayout & place) override;
    void PlaceMissing(GmDockLayout & place);

    u32 m_page = BK_NO_PAGE;
};

void CRightPage::OnCreate(FrameParam) {
    constexpr TextId TEXT_INSERT{69948}, TEXT_MISSING{69949};
    static const CtlViewPage PAGE = {0, BkTextProc};
    FrameCreate(Id(), PART, CHILD_INSERT, BkIconBtnProc);
    BkIconBtnSetIcon(Child(CHILD_INSERT), BOOK_ICON_INSERT);
    FrameCreate(Id(), PART, CHILD_LINE, UiCtlSeparatorProc);
    FrameCreate(Id(), PART, CHILD_PORTRAIT, PortraitProc);
    FrameCreate(Id(), CTLVIEW_STYLE_SCROLL_RIGHT, CHILD_TEXT, BkPaperViewProc, &PAGE);
    FrameCreate(Id(), PART, CHILD_INSERT_HINT, BkTitleProc, TextEncode(TEXT_INSERT));
    FrameCreate(Id(), PART, CHILD_TITLE, BkTitleProc);
    FrameCreate(Id(), PART, CHILD_MISSING, BkTitleProc, TextEncode(TEXT_MISSING));
    FrameCreate(Id(), PART, CHILD_NUMBER, BkHeadingProc);
    for (const FrameId deaf : {Id(), Child(CHILD_TEXT)}) FrameIgnoreMouse(deaf);
    Handle<BkSetPage>(&CRightPage::OnPage);
    HandleChild(CHILD_INSERT, &CRightPage::OnInsert);
}

void CRightPage::OnPage(const BkSetPage & msg) {
    const bool isOther = std::exchange(m_page, msg.page) != msg.page;
    const BkPage page = BkGetPage(m_page);
    const CodedChar * const body = page.isFound ? BkGetBody(page) : nullptr;
    CtlTextMlSetCodedText(CtlViewGetPage(Child(CHILD_TEXT)), body);
    if (isOther) CtlViewSetScrollPosV(Child(CHILD_TEXT), 0);
    FrameShow(Child(CHILD_TEXT), body != nullptr);
    Show(Child(CHILD_TITLE), page.isFound ? BkGetTitle(page) : nullptr);
    CtlTextSetCodedText(Child(CHILD_NUMBER), Number(m_page));
    FrameShow(Child(CHILD_LINE), page.isFound);
    for (const u32 code : {CHILD_PORTRAIT, CHILD_MISSING}) FrameShow(Child(code), !page.isFound);
    for (const u32 code : {CHILD_INSERT, CHILD_INSERT_HINT})
        FrameShow(Child(code), !page.isFound && page.held);
    Refresh();
}

void CRightPage::Place(GmDockLayout & place) {
    if (FrameIsShown(Child(CHILD_MISSING))) return PlaceMissing(place);
    place.Add(Child(CHILD_TITLE), GM_DOCK_TOP_ROW);
    place.Add(Child(CHILD_LINE), GM_DOCK_TOP_ROW);
    place.AddSpace(FrameGetFontHeight(Id()) / 2, FRAME_MARGIN_TOP);
    place.Add(Child(CHILD_NUMBER), FRAME_MARGIN_BOTTOM | FRAME_MARGIN_CENTRE);
    place.AddSpace(FOOT, FRAME_MARGIN_BOTTOM);
    place.Add(Child(CHILD_TEXT), GM_DOCK_FILL);
}

void CRightPage::PlaceMissing(GmDockLayout & place) {
    constexpr f32 ABOVE = 100, BETWEEN = 20, BESIDE = 10;
    place.Add(Child(CHILD_NUMBER), FRAME_MARGIN_BOTTOM | FRAME_MARGIN_CENTRE);
    place.AddSpace(ABOVE, FRAME_MARGIN_TOP);
    place.Add(Child(CHILD_PORTRAIT), GM_DOCK_TOP);
    place.AddSpace(BETWEEN, FRAME_MARGIN_TOP);
    place.Add(Child(CHILD_MISSING), GM_DOCK_TOP);
    place.AddSpace(BETWEEN, FRAME_MARGIN_TOP);
    const Coord2f button = FrameCalcSize(Child(CHILD_INSERT), {0, 0}),
                  hint = FrameCalcSize(Child(CHILD_INSERT_HINT), {0, 0});
    const f32 room = place.Free().x1 - place.Free().x0 - button.x - hint.x - BESIDE;
    place.AddSpace(std::max(room / 2, 0.0f), FRAME_MARGIN_LEFT);
    place.Add(Child(CHILD_INSERT), GM_DOCK_LEFT_TOP);
    place.AddSpace(BESIDE, FRAME_MARGIN_LEFT);
    place.AddSpace(std::max((button.y - hint.y) / 2, 0.0f), FRAME_MARGIN_TOP);
    place.Add(Child(CHILD_INSERT_HINT), FRAME_MARGIN_LEFT | FRAME_MARGIN_TOP);
}

}  // namespace

void BkContentsRowProc(const FrameMsg & msg) { UiCtlInstanceProc<CRow>(msg); }
void BkContentsProc(const FrameMsg & msg) { UiCtlInstanceProc<CContents>(msg); }
void BkContentsSetRange(FrameId contents, u32 first, u32 term, bool isRight) {
    CtlCall(contents, &CContents::SetRange, first, term, isRight);
}
void BkLeftPageProc(const FrameMsg & msg) { UiCtlInstanceProc<CLeftPage>(msg); }
void BkRightPageProc(const FrameMsg & msg) { UiCtlInstanceProc<CRightPage>(msg); }
