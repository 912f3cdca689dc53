// bkparts.h - what the pages of all books are put together from.
#pragma once
#include "engine/controls/ctltextbtn.h"
#include "qv/const/constskin.h"
#include "qv/ui/game/book/bkbook.h"
#include "qv/ui/game/controls/gmplace.h"

// Papers are higher than wide, which UiArtDraw doesn't take. part: from the top left corner.
void BkDrawArt(FrameId frame, const Rect2f & rect, const SkinArt & art, const Coord2u & part,
               FrameLayer layer = FRAME_LAYER_BACKGROUND);

void BkCloseBtnProc(const FrameMsg & msg);     // these three notify as buttons do
void BkContentsBtnProc(const FrameMsg & msg);  //
void BkIconBtnProc(const FrameMsg & msg);
void BkIconBtnSetIcon(FrameId btn, u32 icon, bool isFixed = false);  // BookIcon

// A view in the colours of paper, for lists of frames (ctlview.h). With BkTextProc it holds a long text.
void BkPaperViewProc(const FrameMsg & msg);
void BkTextProc(const FrameMsg & msg);  // with marks; lets the mouse through

// Words on paper, one line or several. createParam: coded text.
void BkTitleProc(const FrameMsg & msg);
void BkHeadingProc(const FrameMsg & msg);
void BkWordsProc(const FrameMsg & msg);

enum BkPictureSize : u32 {
    BK_PICTURE_SMALL,  // 64 by 64
    BK_PICTURE_LARGE,  // 240 by 330
};
void BkPictureProc(const FrameMsg & msg);
// Grey: of a page that is not there.
void BkPictureSet(FrameId picture, const BkPage & page, BkPictureSize size, bool isGrey = false);
void BkPictureSetFile(FrameId picture, u32 file, BkPictureSize size);

enum class BkPaper : u8 {
    NONE,
    LEFT,
    LEFT_PICTURE,
    RIGHT,
    SCROLL,
};

class BkPaperPage : public GmDockPanel {  // 256 by 450
protected:
    explicit BkPaperPage(BkPaper paper) : m_paper(paper) {}

    void OnInsets(FrameMsgInsets & msg) override;
    void OnDraw(const FrameMsgDraw & draw) override;
    void OnMeasure(FrameMsgMeasure & msg) override;
    virtual bool HasCorner() const { return false; }  // by which the page is turned

    void SetPaper(BkPaper paper);
    void Refresh() {  // other children are shown
        FrameInvalidateLayout(Id());
        FrameContentClear(Id());
    }

private:
    BkPaper m_paper;
};

// Shows as much of a page as it is wide, from the left edge; FrameSetScrollOffset moves the page in it.
void BkHolderProc(const FrameMsg & msg);
FrameId BkHolderSetPage(FrameId holder, FrameProc proc);  // or none. One of the same kind stays

struct BkSetPage {  // to a page
    static constexpr u32 ID = 72;
    u32 page;
};
