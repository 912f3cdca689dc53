// A book that lies open, and whose pages the player turns.
//
// Two sheets lie over each other, each with the two halves of a page: the one that is open, and the one that comes while a
// page turns. Where the paper folds, both halves of the upper one are cut, and strips of shadow lie along the fold.
#include "base/archive/filepath.h"
#include "base/os/system/exetime.h"
#include "engine/controls/ctlbtn.h"
#include "qv/ui/game/book/bkpages.h"
#include "qv/ui/game/book/bkparts.h"
#include "qv/ui/game/book/bkturner.h"
#include "qv/ui/game/book/bookart.h"
#include "qv/ui/uiapi.h"
#include "qv/ui/uiart.h"
#include <algorithm>
#include <cmath>

namespace {

constexpr Coord2f PAGE = {BkTurner::BOOK.x / 2, BkTurner::BOOK.y};

class CStrip final : public UiCtlInstance {  // along the fold. createParam: const SkinArt *
public:
    void SetMirrored(bool isMirrored) {
        m_isMirrored = isMirrored;
        FrameContentClear(Id());
    }

private:
    void OnCreate(FrameParam art) override { m_art = art.As<SkinArt>(); }
    void OnDraw(const FrameMsgDraw & draw) override {
        Rect2f rect = draw.client;
        if (m_isMirrored) std::swap(rect.x0, rect.x1);
        if (draw.Has(FRAME_LAYER_BACKGROUND)) BkDrawArt(Id(), rect, *m_art, m_art->dims);
    }

    const SkinArt * m_art = nullptr;
    bool m_isMirrored = false;
};

// --- a sheet

struct Fold {
    f32 edge;
    bool isFront;
    BkTurner::Way way;
};

class CSheet final : public UiCtlInstance {
public:
    void SetFold(const Fold & fold);

private:
    enum ChildCode : u32 {
        CHILD_LEFT,
        CHILD_RIGHT,
        CHILD_FOLD,
        CHILD_BENEATH,
    };

    void OnCreate(FrameParam) override;
    void OnPage(const BkSetPage & msg);
    void PlaceStrips(const Fold & fold, f32 at, f32 width);

    u32 m_page = BK_NO_PAGE;
};

void CSheet::OnCreate(FrameParam) {
    FrameIgnoreMouse(Id());
    FrameCreate(Id(), 0, CHILD_LEFT, BkHolderProc);
    FrameCreate(Id(), 0, CHILD_RIGHT, BkHolderProc);
    FrameCreate(Id(), FRAME_STYLE_HIDDEN, CHILD_FOLD, UiCtlInstanceProc<CStrip>, &BOOK_ART_FOLD);
    FrameCreate(Id(), FRAME_STYLE_HIDDEN, CHILD_BENEATH, UiCtlInstanceProc<CStrip>, &BOOK_ART_BENEATH);
    for (const u32 strip : {CHILD_FOLD, CHILD_BENEATH}) {
        FrameIgnoreMouse(Child(strip));
        FrameSetDepth(Child(strip), 1);
    }
    Handle<BkSetPage>(&CSheet::OnPage);
}

void CSheet::OnPage(const BkSetPage & msg) {
    constexpr u32 MIDDLE = 10;  // the first one that is listed on the right
    m_page = msg.page;
    if (m_page == BK_NO_PAGE) {
        for (const u32 code : {CHILD_LEFT, CHILD_RIGHT}) BkHolderSetPage(Child(code), nullptr);
        return;
    }
    const bool isContents = m_page == BK_CONTENTS;
    const FrameId left = BkHolderSetPage(Child(CHILD_LEFT), isContents ? BkContentsProc : BkLeftPageProc),
                  right = BkHolderSetPage(Child(CHILD_RIGHT), isContents ? BkContentsProc : BkRightPageProc);
    const u32 count = BkGetBook().pageCount;
    if (isContents) {
        BkContentsSetRange(left, std::min(1u, count), std::min(MIDDLE, count), false);
        BkContentsSetRange(right, std::min(MIDDLE, count), count, true);
    } else {
        FrameSend(left, msg);
        FrameSend(right, msg);
    }
}

void CSheet::SetFold(const Fold & fold) {
    constexpr f32 LEAST = 8;
    const f32 edge = fold.edge;
    const bool isForward = fold.way == BkTurner::FORWARD;
    // How much is seen of each half, where they begin, and what the right one is moved by.
    const f32 width = fold.isFront ? PAGE.x : (isForward ? BkTurner::BOOK.x - edge : edge) / 2;
    const f32 left = fold.isFront || !isForward ? 0 : edge, right = left + width;
    const bool isSeen =
        fold.isFront || (fold.way != BkTurner::NOWHERE && m_page != BK_NO_PAGE && width > LEAST);
    for (const u32 code : {CHILD_LEFT, CHILD_RIGHT}) FrameShow(Child(code), isSeen);
    for (const u32 code : {CHILD_FOLD, CHILD_BENEATH}) FrameShow(Child(code), isSeen && !fold.isFront);
    if (!isSeen) return;
    FrameSetRect(Child(CHILD_LEFT), {std::round(left) + 0.5f, 0}, {std::round(width), PAGE.y});
    FrameSetRect(Child(CHILD_RIGHT), {std::round(right), 0}, {std::round(width), PAGE.y});
    FrameSetScrollOffset(Child(CHILD_RIGHT), {width - PAGE.x, 0});
    if (!fold.isFront) PlaceStrips(fold, right, width);
}

// They fade away where the sheet comes to lie flat.
void CSheet::PlaceStrips(const Fold & fold, f32 at, f32 width) {
    constexpr f32 WIDEST = 128, FLAT = 20, FADES = 64;
    const bool isForward = fold.way == BkTurner::FORWARD;
    const FrameId before = Child(isForward ? CHILD_FOLD : CHILD_BENEATH),
                  behind = Child(isForward ? CHILD_BENEATH : CHILD_FOLD);
    const f32 strip = std::min(width, WIDEST);
    const f32 fromEnd = std::min(fold.edge, BkTurner::BOOK.x - fold.edge) - FLAT;
    FrameSetRect(before, {at - strip + 0.5f, 0}, {strip, PAGE.y});
    FrameSetRect(behind, {at - 0.5f, 0}, {strip, PAGE.y});
    for (const FrameId each : {before, behind}) {
        CtlCall(each, &CStrip::SetMirrored, isForward);
        FrameSetOpacity(each, std::clamp(fromEnd / FADES, 0.0f, 1.0f));
    }
}

// --- the book

class CTurningBook final : public BkView {
    enum ChildCode : u32 {
        CHILD_SHEET,
        CHILD_OTHER_SHEET,
        CHILD_CLOSE,
        CHILD_CONTENTS,
    };
    static constexpr u32 SHEETS = 2;

    void OnCreate(FrameParam param) override;
    void OnMeasure(FrameMsgMeasure & msg) override { msg.size = BkTurner::BOOK; }
    void OnSize(const FrameMsgSize & msg) override;
    void OnChanged(BkChange change) override;
    void OnRequest(const BkRequest & request) override {
        if (request.kind == BkRequest::GO_TO) return Play(m_turner.GoTo(request.page));
        Notify(request);
    }
    void OnTime(const FrameMsgTime & time) override;
    void OnMouseDown(const FrameMsgMouseDown & mouse) override {
        if (mouse.button == FRAME_BUTTON_LEFT && m_turner.Press(mouse.point, ExeTimeGetMs())) Assign();
    }
    void OnMouseMove(const FrameMsgMouseMove & mouse) override {
        if (mouse.buttons & 1u << FRAME_BUTTON_LEFT) m_turner.Drag(mouse.point.x);
    }
    void OnMouseUp(const FrameMsgMouseUp & mouse) override {
        if (mouse.button == FRAME_BUTTON_LEFT) Play(m_turner.Release(mouse.point, ExeTimeGetMs()));
    }
    void OnCloseBtn() { BkSendRequest(BkRequest::CLOSE); }
    void OnContentsBtn() { BkSendRequest(BkRequest::GO_TO, BK_CONTENTS); }

    void Play(BkSound sound);
    void Assign();  // the pages to the sheets, which keep those that they have
    void ShowPages();

    BkTurner m_turner;
    u32 m_pages[SHEETS] = {BK_NO_PAGE, BK_NO_PAGE};
};

void CTurningBook::OnCreate(FrameParam param) {
    BkView::OnCreate(param);
    FrameCreate(Id(), 0, CHILD_SHEET, UiCtlInstanceProc<CSheet>);
    FrameCreate(Id(), 0, CHILD_OTHER_SHEET, UiCtlInstanceProc<CSheet>);
    FrameSetDepth(FrameCreate(Id(), 0, CHILD_CLOSE, BkCloseBtnProc), 1);
    FrameSetDepth(FrameCreate(Id(), 0, CHILD_CONTENTS, BkContentsBtnProc), 1);
    HandleChild(CHILD_CLOSE, &CTurningBook::OnCloseBtn);
    HandleChild(CHILD_CONTENTS, &CTurningBook::OnContentsBtn);
    FrameSetMouseFlags(Id(), FRAME_MOUSE_LEFT, FRAME_MOUSE_NONE);
    FrameSetCursorFile(
        Id(), FilePath(SKIN_CURSOR_GRAB.art.file),
        {static_cast<i32>(SKIN_CURSOR_GRAB.hotSpot.x), static_cast<i32>(SKIN_CURSOR_GRAB.hotSpot.y)});
    FrameSubscribe<FrameMsgTime>(Id());
}

void CTurningBook::OnSize(const FrameMsgSize &) {
    constexpr Coord2f CLOSE = {506, 380}, CONTENTS = {-58, 380};
    for (const u32 sheet : {CHILD_SHEET, CHILD_OTHER_SHEET})
        FrameSetRect(Child(sheet), {0, 0}, BkTurner::BOOK);
    FrameSetRect(Child(CHILD_CLOSE), CLOSE, FrameCalcSize(Child(CHILD_CLOSE), {0, 0}));
    FrameSetRect(Child(CHILD_CONTENTS), CONTENTS, FrameCalcSize(Child(CHILD_CONTENTS), {0, 0}));
}

void CTurningBook::OnChanged(BkChange change) {
    if (change == BkChange::OPENED) m_turner.Open(BkGetBook().pageCount);
    if (change == BkChange::PAGES) m_turner.SetPageCount(BkGetBook().pageCount);
    Assign();
    ShowPages();
}

void CTurningBook::ShowPages() {
    for (u32 sheet = 0; sheet < SHEETS; ++sheet) FrameSend(Child(sheet), BkSetPage{m_pages[sheet]});
}

void CTurningBook::OnTime(const FrameMsgTime & time) {
    if (BkGetBook().book == ITEM_BOOKS) return;
    const f32 edge = m_turner.Edge();
    const u32 front = m_turner.CurrentPage();
    Play(m_turner.Tick(time.seconds));
    if (edge != m_turner.Edge() || front != m_turner.CurrentPage()) Assign();
}

void CTurningBook::Assign() {
    const u32 front = m_turner.CurrentPage(), turning = m_turner.TurningPage();
    u32 sheet = m_pages[1] == front || (m_pages[0] == turning && m_pages[0] != front);  // of the front
    const u32 wanted[SHEETS] = {sheet ? turning : front, sheet ? front : turning};
    for (u32 i = 0; i < SHEETS; ++i) {
        if (std::exchange(m_pages[i], wanted[i]) != wanted[i]) FrameSend(Child(i), BkSetPage{wanted[i]});
        FrameSetDepth(Child(i), i == sheet ? -1 : 0);
        CtlCall(Child(i), &CSheet::SetFold, Fold{m_turner.Edge(), i == sheet, m_turner.GetDirection()});
    }
}

void CTurningBook::Play(BkSound sound) {
    constexpr u32 FILES[] = {0, 332789, 332791, 332785};
    if (sound != BkSound::NONE) UiPlaySound(FILES[static_cast<u32>(sound)]);
}

}  // namespace

void BkTurningProc(const FrameMsg & msg) { UiCtlInstanceProc<CTurningBook>(msg); }
