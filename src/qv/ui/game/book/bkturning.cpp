// A book with pages that the player turns.
//
// There are two sheets, each with the left and right half of a page: the open page, and the page that appears while a
// sheet turns. Both halves of the upper sheet are clipped at the fold, and shadows are drawn along it.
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

constexpr Coord2f PAGE_SIZE = {BkTurner::BOOK_SIZE.x / 2, BkTurner::BOOK_SIZE.y};

class CShadow final : public UiCtlInstance {  // a shadow along the fold. createParam: const SkinArt *
public:
    void SetMirrored(bool isMirrored) {
        m_isMirrored = isMirrored;
        FrameContentClear(Id());
    }

private:
    void OnCreate(FrameParam art) override { m_art = art.As<SkinArt>(); }
    void OnDraw(const FrameMsgDraw & draw) override {
        Rect2f rect = draw.clientRect;
        if (m_isMirrored) std::swap(rect.x0, rect.x1);
        if (draw.Has(FRAME_LAYER_BACKGROUND)) BkDrawArt(Id(), rect, *m_art, m_art->dims);
    }

    const SkinArt * m_art = nullptr;
    bool m_isMirrored = false;
};

// --- sheet

struct Fold {
    f32 edgeX;
    bool isFlat;  // the lower sheet, which is not folded
    BkTurner::Direction direction;
};

class CSheet final : public UiCtlInstance {
public:
    void SetFold(const Fold & fold);

private:
    enum ChildCode : u32 {
        CHILD_LEFT,
        CHILD_RIGHT,
        CHILD_FOLD_SHADOW,
        CHILD_BENEATH_SHADOW,
    };

    void OnCreate(FrameParam) override;
    void OnSetPage(const BkSetPage & msg);
    void LayOutShadows(const Fold & fold, f32 foldX, f32 width);

    u32 m_page = BK_NO_PAGE;
};

void CSheet::OnCreate(FrameParam) {
    FrameIgnoreMouse(Id());
    FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_LEFT, BkHolderProc);
    FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_RIGHT, BkHolderProc);
    FrameCreate(Id(), FRAME_STYLE_HIDDEN, CHILD_FOLD_SHADOW, UiCtlInstanceProc<CShadow>, &BOOK_ART_FOLD);
    FrameCreate(Id(), FRAME_STYLE_HIDDEN, CHILD_BENEATH_SHADOW, UiCtlInstanceProc<CShadow>,
                &BOOK_ART_BENEATH);
    for (const u32 shadow : {CHILD_FOLD_SHADOW, CHILD_BENEATH_SHADOW}) {
        FrameIgnoreMouse(Child(shadow));
        FrameSetDepth(Child(shadow), FRAME_DEPTH_ABOVE);
    }
    Handle<BkSetPage>(&CSheet::OnSetPage);
}

void CSheet::OnSetPage(const BkSetPage & msg) {
    constexpr u32 FIRST_PAGE_LISTED_RIGHT = 10;  // first page that is listed on the right side
    m_page = msg.page;
    if (m_page == BK_NO_PAGE) {
        for (const u32 code : {CHILD_LEFT, CHILD_RIGHT}) BkHolderSetPage(Child(code), nullptr);
        return;
    }
    const bool isContents = m_page == BK_CONTENTS;
    const FrameId left = BkHolderSetPage(Child(CHILD_LEFT), isContents ? BkContentsProc : BkLeftPageProc),
                  right = BkHolderSetPage(Child(CHILD_RIGHT), isContents ? BkContentsProc : BkRightPageProc);
    const u32 pageCount = BkGetBook().pageCount;
    if (isContents) {
        BkContentsSetRange(left, std::min(1u, pageCount), std::min(FIRST_PAGE_LISTED_RIGHT, pageCount),
                           BK_LEFT_PAGE);
        BkContentsSetRange(right, std::min(FIRST_PAGE_LISTED_RIGHT, pageCount), pageCount, BK_RIGHT_PAGE);
    } else {
        FrameSend(left, msg);
        FrameSend(right, msg);
    }
}

void CSheet::SetFold(const Fold & fold) {
    constexpr f32 MIN_WIDTH = 8;
    const f32 edgeX = fold.edgeX;
    const bool isForward = fold.direction == BkTurner::FORWARD;
    // The visible width of each half, and their left edges.
    const f32 width = fold.isFlat ? PAGE_SIZE.x : (isForward ? BkTurner::BOOK_SIZE.x - edgeX : edgeX) / 2;
    const f32 left = fold.isFlat || !isForward ? 0 : edgeX, right = left + width;
    const bool isVisible = fold.isFlat || (fold.direction != BkTurner::NO_DIRECTION && m_page != BK_NO_PAGE &&
                                           width > MIN_WIDTH);
    for (const u32 code : {CHILD_LEFT, CHILD_RIGHT}) FrameShow(Child(code), isVisible);
    for (const u32 code : {CHILD_FOLD_SHADOW, CHILD_BENEATH_SHADOW})
        FrameShow(Child(code), isVisible && !fold.isFlat);
    if (!isVisible) return;
    FrameSetRect(Child(CHILD_LEFT), {std::round(left) + 0.5f, 0}, {std::round(width), PAGE_SIZE.y});
    FrameSetRect(Child(CHILD_RIGHT), {std::round(right), 0}, {std::round(width), PAGE_SIZE.y});
    FrameSetScrollOffset(Child(CHILD_RIGHT), {width - PAGE_SIZE.x, 0});
    if (!fold.isFlat) LayOutShadows(fold, right, width);
}

// The shadows fade out as the sheet becomes flat.
void CSheet::LayOutShadows(const Fold & fold, f32 foldX, f32 width) {
    constexpr f32 MAX_SHADOW_WIDTH = 128, FLAT_DISTANCE = 20, FADE_DISTANCE = 64;
    const bool isForward = fold.direction == BkTurner::FORWARD;
    const FrameId leftShadow = Child(isForward ? CHILD_FOLD_SHADOW : CHILD_BENEATH_SHADOW),
                  rightShadow = Child(isForward ? CHILD_BENEATH_SHADOW : CHILD_FOLD_SHADOW);
    const f32 shadowWidth = std::min(width, MAX_SHADOW_WIDTH);
    const f32 distanceFromEnd = std::min(fold.edgeX, BkTurner::BOOK_SIZE.x - fold.edgeX) - FLAT_DISTANCE;
    FrameSetRect(leftShadow, {foldX - shadowWidth + 0.5f, 0}, {shadowWidth, PAGE_SIZE.y});
    FrameSetRect(rightShadow, {foldX - 0.5f, 0}, {shadowWidth, PAGE_SIZE.y});
    for (const FrameId shadow : {leftShadow, rightShadow}) {
        CtlCall(shadow, &CShadow::SetMirrored, isForward);
        FrameSetOpacity(shadow, std::clamp(distanceFromEnd / FADE_DISTANCE, 0.0f, 1.0f));
    }
}

// --- book

class CTurningBook final : public BkView {
    enum ChildCode : u32 {
        CHILD_FIRST_SHEET,
        CHILD_SECOND_SHEET,
        CHILD_CLOSE,
        CHILD_CONTENTS,
    };
    static constexpr u32 SHEETS = 2;

    void OnCreate(FrameParam param) override;
    void OnMeasure(FrameMsgMeasure & msg) override { msg.size = BkTurner::BOOK_SIZE; }
    void OnSize(const FrameMsgSize & msg) override;
    void OnBookChanged(BkChange change) override;
    void OnRequest(const BkRequest & request) override {
        if (request.kind == BkRequest::GO_TO) return PlaySound(m_turner.GoToPage(request.page));
        Notify(request);
    }
    void OnTime(const FrameMsgTime & time) override;
    void OnMouseDown(const FrameMsgMouseDown & mouse) override {
        if (mouse.button == FRAME_BUTTON_LEFT && m_turner.Press(mouse.point, ExeTimeGetMs())) AssignPages();
    }
    void OnMouseMove(const FrameMsgMouseMove & mouse) override {
        if (mouse.buttons & 1u << FRAME_BUTTON_LEFT) m_turner.DragPageEdge(mouse.point.x);
    }
    void OnMouseUp(const FrameMsgMouseUp & mouse) override {
        if (mouse.button == FRAME_BUTTON_LEFT) PlaySound(m_turner.Release(mouse.point, ExeTimeGetMs()));
    }
    void OnCloseBtn() { BkSendRequest(BkRequest::CLOSE); }
    void OnContentsBtn() { BkSendRequest(BkRequest::GO_TO, BK_CONTENTS); }

    void PlaySound(BkSound sound);
    void AssignPages();  // assigns the pages to the sheets; pages that are already shown stay on their sheet
    void RefreshSheets();

    BkTurner m_turner;
    u32 m_pageBySheet[SHEETS] = {BK_NO_PAGE, BK_NO_PAGE};
};

void CTurningBook::OnCreate(FrameParam param) {
    BkView::OnCreate(param);
    FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_FIRST_SHEET, UiCtlInstanceProc<CSheet>);
    FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_SECOND_SHEET, UiCtlInstanceProc<CSheet>);
    FrameSetDepth(FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_CLOSE, BkCloseBtnProc), FRAME_DEPTH_ABOVE);
    FrameSetDepth(FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_CONTENTS, BkContentsBtnProc), FRAME_DEPTH_ABOVE);
    HandleChild(CHILD_CLOSE, &CTurningBook::OnCloseBtn);
    HandleChild(CHILD_CONTENTS, &CTurningBook::OnContentsBtn);
    FrameSetMouseFlags(Id(), FRAME_MOUSE_LEFT);
    FrameSetCursorFile(
        Id(), FilePath(SKIN_CURSOR_GRAB.art.file),
        {static_cast<i32>(SKIN_CURSOR_GRAB.hotSpot.x), static_cast<i32>(SKIN_CURSOR_GRAB.hotSpot.y)});
    FrameSubscribe<FrameMsgTime>(Id());
}

void CTurningBook::OnSize(const FrameMsgSize &) {
    constexpr Coord2f CLOSE_POSITION = {506, 380}, CONTENTS_POSITION = {-58, 380};
    for (const u32 sheet : {CHILD_FIRST_SHEET, CHILD_SECOND_SHEET})
        FrameSetRect(Child(sheet), {0, 0}, BkTurner::BOOK_SIZE);
    FrameSetRect(Child(CHILD_CLOSE), CLOSE_POSITION, FrameCalcSize(Child(CHILD_CLOSE)));
    FrameSetRect(Child(CHILD_CONTENTS), CONTENTS_POSITION, FrameCalcSize(Child(CHILD_CONTENTS)));
}

void CTurningBook::OnBookChanged(BkChange change) {
    if (change == BkChange::OPENED) m_turner.Open(BkGetBook().pageCount);
    if (change == BkChange::PAGES) m_turner.SetPageCount(BkGetBook().pageCount);
    AssignPages();
    RefreshSheets();
}

void CTurningBook::RefreshSheets() {
    for (u32 sheet = 0; sheet < SHEETS; ++sheet) FrameSend(Child(sheet), BkSetPage{m_pageBySheet[sheet]});
}

void CTurningBook::OnTime(const FrameMsgTime & time) {
    if (BkGetBook().bookId == BK_NO_BOOK) return;
    const f32 previousEdgeX = m_turner.EdgeX();
    const u32 previousPage = m_turner.CurrentPage();
    PlaySound(m_turner.Tick(time.seconds));
    if (previousEdgeX != m_turner.EdgeX() || previousPage != m_turner.CurrentPage()) AssignPages();
}

void CTurningBook::AssignPages() {
    const u32 currentPage = m_turner.CurrentPage(), turningPage = m_turner.TurningPage();
    // The flat sheet shows the current page. The other one turns above it.
    u32 flatSheet = m_pageBySheet[1] == currentPage ||
                    (m_pageBySheet[0] == turningPage && m_pageBySheet[0] != currentPage);
    const u32 sheetPages[SHEETS] = {flatSheet ? turningPage : currentPage,
                                    flatSheet ? currentPage : turningPage};
    for (u32 i = 0; i < SHEETS; ++i) {
        if (std::exchange(m_pageBySheet[i], sheetPages[i]) != sheetPages[i])
            FrameSend(Child(i), BkSetPage{sheetPages[i]});
        FrameSetDepth(Child(i), i == flatSheet ? -1 : 0);
        CtlCall(
            Child(i), &CSheet::SetFold,
            Fold{.edgeX = m_turner.EdgeX(), .isFlat = i == flatSheet, .direction = m_turner.GetDirection()});
    }
}

void CTurningBook::PlaySound(BkSound sound) {
    constexpr u32 SOUND_FILES[] = {0, 332789, 332791, 332785};
    if (sound != BkSound::NONE) UiPlaySound(SOUND_FILES[static_cast<u32>(sound)]);
}

}  // namespace

void BkTurningProc(const FrameMsg & msg) { UiCtlInstanceProc<CTurningBook>(msg); }
