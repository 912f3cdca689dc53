// A scroll holds one page. The player drops something onto it, and chooses which of its pages that becomes; when he takes
// the page out, the scroll is empty again. Each change rolls it up until the server has agreed.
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

constexpr u32 PART = FRAME_STYLE_RELAYOUT_PARENT;

void TakeOfferAway();  // the player has dragged it off the scroll again

// --- its page

class CScrollPage final : public BkPaperPage {
public:
    CScrollPage() : BkPaperPage(BkPaper::SCROLL) {}

private:
    enum ChildCode : u32 {
        CHILD_TAKE_OUT,
        CHILD_LINE,
        CHILD_TEXT,
        CHILD_TITLE,
    };

    void OnCreate(FrameParam) override {
        constexpr TextId TEXT_TAKE_OUT{69950};
        static const CtlViewPage PAGE = {0, BkTextProc};
        FrameCreate(Id(), PART | CTLBTN_STYLE_PLAIN, CHILD_TAKE_OUT, UiCtlBtnProc, TextEncode(TEXT_TAKE_OUT));
        FrameCreate(Id(), PART, CHILD_LINE, UiCtlSeparatorProc);
        FrameCreate(Id(), CTLVIEW_STYLE_SCROLL_RIGHT, CHILD_TEXT, BkPaperViewProc, &PAGE);
        FrameCreate(Id(), PART, CHILD_TITLE, BkTitleProc);
        Handle<BkSetPage>(&CScrollPage::OnPage);
        HandleChild(CHILD_TAKE_OUT, &CScrollPage::OnTakeOut);
    }
    void OnPage(const BkSetPage & msg) {
        const BkPage page = BkGetPage(msg.page);
        const CodedChar *const title = BkGetTitle(page), *const body = BkGetBody(page);
        m_page = msg.page;
        FrameShow(Child(CHILD_TITLE), title != nullptr);
        CtlTextSetCodedText(Child(CHILD_TITLE), title);
        FrameShow(Child(CHILD_TEXT), body != nullptr);
        CtlTextMlSetCodedText(CtlViewGetPage(Child(CHILD_TEXT)), body);
        Refresh();
    }
    void OnTakeOut() { BkSendRequest(BkRequest::TAKE_OUT, m_page); }
    void Place(GmDockLayout & place) override {
        place.Add(Child(CHILD_TITLE), GM_DOCK_TOP_ROW);
        place.Add(Child(CHILD_LINE), GM_DOCK_TOP_ROW);
        place.AddSpace(FrameGetFontHeight(Id()), FRAME_MARGIN_TOP);
        place.Add(Child(CHILD_TAKE_OUT), GM_DOCK_BOTTOM);
        place.Add(Child(CHILD_TEXT), GM_DOCK_FILL);
    }

    u32 m_page = BK_CONTENTS;
};

// --- what it could hold: a place for the thing, out of which the player can take it again

class COffer final : public UiCtlInstance {
public:
    void SetItem(u32 item) { m_item = item; }

private:
    static constexpr u32 CHILD_PICTURE = 0;
    static constexpr Coord2f SIZE = {64, 64};

    void OnCreate(FrameParam) override {
        const FrameId picture = FrameCreate(Id(), 0, CHILD_PICTURE, BkPictureProc);
        FrameSetRect(picture, {6, 0}, {52, 64});
        FrameSetDepth(picture, -1);
        Handle<BkSetPage>(&COffer::OnPage);
        Handle<FrameMsgDragMove>(&COffer::OnDragMove);
        Handle<FrameMsgDragEnd>(&COffer::OnDragEnd);
    }
    void OnMeasure(FrameMsgMeasure & msg) override { msg.size = SIZE; }
    void OnDraw(const FrameMsgDraw & draw) override {
        if (draw.Has(FRAME_LAYER_BACKGROUND_2))
            UiArtDraw(Id(), draw.outer, BOOK_ART_SLOT, FRAME_LAYER_BACKGROUND_2);
    }
    void OnPage(const BkSetPage & msg) {
        constexpr f32 PALE = 0.5f;
        const BkPage page = BkGetPage(msg.page);
        const bool isGrey = !page.isFound && !m_item;
        BkPictureSet(Child(CHILD_PICTURE), page, BK_PICTURE_SMALL, isGrey);
        FrameSetOpacity(Child(CHILD_PICTURE), isGrey ? PALE : 1);
    }
    void OnMouseDown(const FrameMsgMouseDown & mouse) override {
        if (mouse.button == FRAME_BUTTON_LEFT && m_item) m_drag.Press(mouse);
    }
    void OnMouseUp(const FrameMsgMouseUp &) override { m_drag.Release(); }
    void OnMouseMove(const FrameMsgMouseMove & mouse) override {
        constexpr Coord2f IMAGE = {39, 48};
        if (!m_drag.Begins(mouse) || !m_item) return;
        const GmItemImage image = {.flags = GM_ITEM_IMAGE_FADED | GM_ITEM_IMAGE_NO_BACKGROUND,
                                   .item = m_item};
        GmDragStart(Id(), {.type = GM_DRAG_ITEM, .data = reinterpret_cast<void *>(uptr{m_item})}, IMAGE,
                    GmItemImageProc, &image);
    }
    void OnDragMove(const FrameMsgDragMove & drag) { UiDragSetDropCursor(Id(), drag.result); }
    void OnDragEnd(const FrameMsgDragEnd & drag) {
        GmDragEnd(Id());
        if (drag.result) TakeOfferAway();
    }

    GmDragSource m_drag;
    u32 m_item = 0;
};

class CChoice final : public BkPaperPage {
public:
    CChoice() : BkPaperPage(BkPaper::SCROLL) {}

    void SetOffer(u32 item);  // what the player has dropped onto the scroll; 0: nothing

private:
    enum ChildCode : u32 {
        CHILD_HINT,
        CHILD_LINE,
        CHILD_OFFER,
        CHILD_ROWS,
        CHILD_NAME,
        CHILD_QUESTION,
    };

    void OnCreate(FrameParam) override {
        constexpr TextId TEXT_QUESTION{77603};
        static const CtlViewPage PAGE = {0, CtlFrameListProc};
        FrameCreate(Id(), PART, CHILD_HINT, BkTextProc);
        FrameCreate(Id(), PART, CHILD_LINE, UiCtlSeparatorProc);
        FrameCreate(Id(), PART, CHILD_OFFER, UiCtlInstanceProc<COffer>);
        FrameCreate(Id(), CTLVIEW_STYLE_SCROLL_RIGHT, CHILD_ROWS, BkPaperViewProc, &PAGE);
        FrameCreate(Id(), PART, CHILD_NAME, BkHeadingProc);
        FrameCreate(Id(), PART, CHILD_QUESTION, BkTextProc, TextEncode(TEXT_QUESTION));
        for (const FrameId deaf : {Id(), Child(CHILD_ROWS), CtlViewGetPage(Child(CHILD_ROWS))})
            FrameIgnoreMouse(deaf);
    }
    void Place(GmDockLayout & place) override {
        constexpr f32 LEFT = 20, RIGHT = 10, FOOT = 32;
        const f32 half = FrameGetFontHeight(Id()) / 2;
        place.Add(Child(CHILD_NAME), GM_DOCK_TOP_ROW);
        place.Add(Child(CHILD_LINE), GM_DOCK_TOP_ROW);
        place.AddSpace(half, FRAME_MARGIN_TOP);
        place.Add(Child(CHILD_OFFER), GM_DOCK_TOP);
        place.AddSpace(half, FRAME_MARGIN_TOP);
        place.AddSpace(FOOT, FRAME_MARGIN_BOTTOM);
        place.AddSpace(LEFT, FRAME_MARGIN_LEFT);
        place.AddSpace(RIGHT, FRAME_MARGIN_RIGHT);
        place.Add(Child(CHILD_HINT), GM_DOCK_TOP_ROW);
        place.AddSpace(half, FRAME_MARGIN_TOP);
        place.Add(Child(CHILD_QUESTION), GM_DOCK_TOP_ROW);
        place.AddSpace(half, FRAME_MARGIN_TOP);
        place.Add(Child(CHILD_ROWS), GM_DOCK_FILL);
    }
};

// Of several pages that the thing can be, the last one tells of it.
void CChoice::SetOffer(u32 item) {
    constexpr TextId TEXT_HINT{72194};
    const u32 def = item ? ItemCliGetItemDef(item) : 0;
    u32 last = std::min(1u, BkGetBook().pageCount - 1);
    CtlFrameListClear(Child(CHILD_ROWS));
    for (u32 page = 1; def && page < BkGetBook().pageCount; ++page) {
        const ConstBookPage * const row = BkGetPage(page).def;
        if (!row || row->itemDef != def) continue;
        FrameSend(CtlFrameListAddItem(Child(CHILD_ROWS), 0, page, BkContentsRowProc), BkSetPage{page});
        last = page;
    }
    const CodedChar * const note = def ? BkGetNote(BkGetPage(last)) : TextEncode(TEXT_HINT);
    CtlCall(Child(CHILD_OFFER), &COffer::SetItem, item);
    FrameSend(Child(CHILD_OFFER), BkSetPage{last});
    FrameShow(Child(CHILD_HINT), note != nullptr);
    CtlTextMlSetCodedText(Child(CHILD_HINT), note);
    FrameShow(Child(CHILD_QUESTION), def != 0);
    CtlTextSetCodedText(Child(CHILD_NAME), BkGetName());
    Refresh();
}

// --- the scroll

void StripProc(const FrameMsg & msg) {
    if (msg.id == FrameMsgDraw::ID && msg.Data<FrameMsgDraw>().Has(FRAME_LAYER_BACKGROUND)) {
        const Rect2f rect = msg.Data<FrameMsgDraw>().client;
        const u32 seen = static_cast<u32>(std::clamp(rect.x1 - rect.x0, 1.0f, 128.0f));
        BkDrawArt(msg.frame, rect, BOOK_ART_STRIP, {seen, BOOK_PAGE.y});
    }
    FrameCallBaseProc(msg);
}

class CScrollBook final : public BkView {
public:
    void Offer(u32 item) {
        m_offer = item;
        CtlCall(FrameGetChild(Child(CHILD_CHOICE), 0), &CChoice::SetOffer, item);
    }

private:
    enum ChildCode : u32 {
        CHILD_CLOSE,
        CHILD_ROLLER,
        CHILD_CHOICE,
        CHILD_PAGE,
        CHILD_STRIP,
    };
    static constexpr Coord2f SIZE = {512, 490};
    static constexpr f32 PAGE_WIDTH = 256, STRIP_WIDTH = 128, RIM = 20;

    void OnCreate(FrameParam param) override;
    void OnMeasure(FrameMsgMeasure & msg) override { msg.size = SIZE; }
    void OnSize(const FrameMsgSize &) override { Place(); }
    void OnTime(const FrameMsgTime & time) override;
    void OnChanged(BkChange change) override;
    void OnRequest(const BkRequest & request) override;
    void OnCloseBtn() { BkSendRequest(BkRequest::CLOSE); }

    void OnDragOver(FrameMsgDragOver & drag) { drag.result = Takes(drag) ? GM_DROP_PLACE : GM_DROP_REFUSED; }
    void OnDrop(const FrameMsgDrop & drag) {
        if (Takes(drag)) Offer(static_cast<u32>(drag.data));
    }
    bool Takes(const FrameDrag & drag) const;
    void OnItemGone(const ItemRemoved & removed) {
        if (m_offer && removed.item == m_offer) Offer(0);
    }

    u32 Held() const {
        return BkGetBook().pages ? static_cast<u32>(std::bit_width(BkGetBook().pages)) : BK_CONTENTS;
    }
    void RollUp(u32 page);
    void Unroll();
    void ShowWhatIsThere();
    void Place();

    u32 m_offer = 0;
    u32 m_page = BK_CONTENTS;  // that it shall hold
    bool m_isOpen = true;
    MathSpring m_roll = {1, 1, 1, 0};  // 0: all of it is on the roller
};

void CScrollBook::OnCreate(FrameParam param) {
    constexpr Coord3f EYE = {0, 39.5f, 0};
    constexpr f32 COMES = 0.5f;
    BkView::OnCreate(param);
    FrameSetDepth(FrameCreate(Id(), 0, CHILD_CLOSE, BkCloseBtnProc), 2);
    const FrameId roller = FrameCreate(Id(), 0, CHILD_ROLLER, Ctl3dModelProc);
    FrameSetDepth(roller, 3);
    FrameIgnoreMouse(roller);
    Ctl3dModelSetModel(roller, FilePath(BOOK_FILE_ROLLER));
    Ctl3dModelSetEye(roller, EYE);
    Ctl3dModelSetLight(roller, {.direction = {1, -1, -1}, .intensity = 0.75f, .ambientIntensity = 0.1f});
    for (const u32 holder : {CHILD_CHOICE, CHILD_PAGE}) FrameCreate(Id(), 0, holder, BkHolderProc);
    BkHolderSetPage(Child(CHILD_CHOICE), UiCtlInstanceProc<CChoice>);
    BkHolderSetPage(Child(CHILD_PAGE), UiCtlInstanceProc<CScrollPage>);
    FrameSetDepth(FrameCreate(Id(), 0, CHILD_STRIP, StripProc), 1);
    FrameIgnoreMouse(Child(CHILD_STRIP));
    HandleChild(CHILD_CLOSE, &CScrollBook::OnCloseBtn);
    Handle<FrameMsgDragOver>(&CScrollBook::OnDragOver);
    Handle<FrameMsgDrop>(&CScrollBook::OnDrop);
    Listen<ItemRemoved>(&CScrollBook::OnItemGone);
    FrameSubscribe<FrameMsgTime>(Id());
    FrameSetMouseFlags(Id(), FRAME_MOUSE_DROP, FRAME_MOUSE_NONE);
    FrameFadeOpacity(Id(), 0, 1, COMES, FRAME_FADE_FROM_SOURCE);
}

bool CScrollBook::Takes(const FrameDrag & drag) const {
    const u32 item = static_cast<u32>(drag.data);
    return drag.type == GM_DRAG_ITEM && !BkGetBook().pages && item != m_offer &&
           BkFindPage(item) != BK_NO_PAGE;
}

void CScrollBook::OnChanged(BkChange change) {
    if (change == BkChange::OPENED) {
        m_offer = 0;
        m_page = Held();
        m_isOpen = true;
        m_roll = {1, 1, 1, 0};
        ShowWhatIsThere();
    } else if (m_isOpen && m_page != Held()) {  // it has changed without being asked
        m_page = Held();
        ShowWhatIsThere();
    }
    Offer(m_offer);
    if (Held()) FrameSend(FrameGetChild(Child(CHILD_PAGE), 0), BkSetPage{Held()});
}

void CScrollBook::ShowWhatIsThere() {
    FrameShow(Child(CHILD_CHOICE), !Held());
    FrameShow(Child(CHILD_PAGE), Held() != 0);
    Place();
}

// A line of the choice asks for its page in either way.
void CScrollBook::OnRequest(const BkRequest & request) {
    const bool isInsert = request.kind == BkRequest::INSERT || request.kind == BkRequest::GO_TO;
    if (!isInsert && request.kind != BkRequest::TAKE_OUT) return Notify(request);
    if (!m_isOpen) return;  // it is under way
    RollUp(isInsert ? request.page : u32{BK_CONTENTS});
    if (!isInsert) Offer(0);
    Notify(BkRequest{isInsert ? BkRequest::INSERT : BkRequest::TAKE_OUT, request.page});
}

// --- rolling

void CScrollBook::RollUp(u32 page) {
    m_page = page;
    m_isOpen = false;
    m_roll.target = 0;
    Ctl3dModelPlay(Child(CHILD_ROLLER), BOOK_ROLLER_ROLLS, MODEL_PLAY_ONCE);
    for (const u32 holder : {CHILD_CHOICE, CHILD_PAGE}) FrameEnable(Child(holder), false);
}

void CScrollBook::Unroll() {
    constexpr f32 BEGINS = 0.1f;
    m_page = Held();
    m_isOpen = true;
    m_roll.value = BEGINS;
    m_roll.target = 1;
    for (const u32 holder : {CHILD_CHOICE, CHILD_PAGE}) FrameEnable(Child(holder), true);
    ShowWhatIsThere();
}

void CScrollBook::OnTime(const FrameMsgTime & time) {
    constexpr f32 ROLLED = 0.1f;
    const f32 before = m_roll.value;
    MathSmoothDamp(&m_roll, time.seconds);
    if (!m_isOpen && m_roll.value < ROLLED && !m_page == !Held()) Unroll();
    if (m_roll.value != before) Place();
}

// First the page comes out of the roller, then the strip beside it.
void CScrollBook::Place() {
    constexpr f32 PAGE_OPEN = 0.75f, LEAST = 0.1f, CLOSE_X = 11, CLOSE_Y = 400;
    const f32 roll = std::clamp(m_roll.value, 0.0f, 1.0f);
    const f32 page = std::min(roll / PAGE_OPEN, 1.0f), strip = std::max(0.0f, (roll - PAGE_OPEN) * 4);
    const f32 height = SIZE.y - 2 * RIM, x = STRIP_WIDTH + STRIP_WIDTH * strip - 0.5f;
    FrameSetRect(Child(CHILD_ROLLER), {0, 0}, {2 * STRIP_WIDTH, SIZE.y});
    FrameShow(Child(CHILD_STRIP), strip >= LEAST);
    if (strip >= LEAST) FrameSetRect(Child(CHILD_STRIP), {STRIP_WIDTH, RIM}, {STRIP_WIDTH * strip, height});
    for (const u32 holder : {CHILD_CHOICE, CHILD_PAGE}) {
        FrameSetRect(Child(holder), {x, RIM}, {std::max(PAGE_WIDTH * page, 1.0f), height});
        FrameSetScrollOffset(Child(holder), {-(1 - page) * PAGE_WIDTH, 0});
    }
    FrameSetRect(Child(CHILD_CLOSE), {x + PAGE_WIDTH * page - CLOSE_X, CLOSE_Y},
                 FrameCalcSize(Child(CHILD_CLOSE), {0, 0}));
}

void TakeOfferAway() { CtlCall(BkGetBook().view, &CScrollBook::Offer, 0); }

}  // namespace

void BkScrollProc(const FrameMsg & msg) { UiCtlInstanceProc<CScrollBook>(msg); }
