// bkparts.h - controls that the pages of all books share.
#pragma once
#include "engine/controls/ctltextbtn.h"
#include "qv/const/constskin.h"
#include "qv/ui/game/book/bkbook.h"
#include "qv/ui/game/controls/gmdocklayout.h"

// For paper art, which is higher than wide and not supported by UiArtDraw. usedSize: the size that is used, from the
// top left.
void BkDrawArt(FrameId frame, const Rect2f & rect, const SkinArt & art, const Coord2u & usedSize,
               FrameLayer layer = FRAME_LAYER_BACKGROUND);

// Buttons
void BkCloseBtnProc(const FrameMsg & msg);
void BkContentsBtnProc(const FrameMsg & msg);
void BkIconBtnProc(const FrameMsg & msg);
void BkIconBtnSetIcon(FrameId btn, u32 icon, bool hasFixedState = false);  // BookIcon

// A scroll view in the colours of paper, for lists of frames (ctlview.h) or long texts (BkTextProc).
void BkPaperViewProc(const FrameMsg & msg);
void BkTextProc(const FrameMsg & msg);  // with markup; ignores the mouse

// Text on paper, single or multi-line. createParam: coded text.
void BkTitleProc(const FrameMsg & msg);
void BkHeadingProc(const FrameMsg & msg);
void BkLabelProc(const FrameMsg & msg);

enum BkPictureSize : u32 {
    BK_PICTURE_SMALL,  // 64 x 64
    BK_PICTURE_LARGE,  // 240 x 330
};
void BkPictureProc(const FrameMsg & msg);
// isGrey: for a missing page.
void BkPictureSet(FrameId picture, const BkPage & page, BkPictureSize size, bool isGrey = false);
void BkPictureSetFile(FrameId picture, u32 file, BkPictureSize size);

enum class BkPaper : u8 {
    NONE,
    LEFT,
    LEFT_PICTURE,
    RIGHT,
    SCROLL,
};

class BkPaperPage : public GmDockPanel {  // 256 x 450
protected:
    explicit BkPaperPage(BkPaper paper) : m_paper(paper) {}

    void OnInsets(FrameMsgInsets & msg) override;
    void OnDraw(const FrameMsgDraw & draw) override;
    void OnMeasure(FrameMsgMeasure & msg) override;
    virtual bool HasTurnableCorner() const { return false; }  // the corner that turns the page

    void SetPaper(BkPaper paper);
    void Refresh() {  // after children have been shown or hidden
        FrameInvalidateLayout(Id());
        FrameContentClear(Id());
    }

private:
    BkPaper m_paper;
};

// Clips a page at its right edge if the holder is narrower. FrameSetScrollOffset moves the page.
void BkHolderProc(const FrameMsg & msg);
constexpr u32 BK_HOLDER_PAGE = 0;  // child code
// null: no page. An existing page of the same class is reused.
FrameId BkHolderSetPage(FrameId holder, FrameProc proc);

struct BkSetPage {  // sent to a page frame
    static constexpr u32 ID = 72;
    u32 page;
};
