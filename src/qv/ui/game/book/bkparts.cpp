#include "qv/ui/game/book/bkparts.h"
#include "base/archive/filepath.h"
#include "base/rtl/owner.h"
#include "engine/controls/ctlbtn.h"
#include "engine/controls/ctlimg.h"
#include "engine/controls/ctltext.h"
#include "engine/controls/view/ctltextml.h"
#include "engine/controls/view/ctlview.h"
#include "engine/frame/draw/frmodel.h"
#include "engine/gr/mat/grmat.h"
#include "engine/gr/tex/grtex2d.h"
#include "qv/composite/cps.h"
#include "qv/const/consttext.h"
#include "qv/ui/controls/uictlscroll.h"
#include "qv/ui/game/book/bookart.h"
#include "qv/ui/uiart.h"

void BkDrawArt(FrameId frame, const Rect2f & rect, const SkinArt & art, const Coord2u & usedSize,
               FrameLayer layer) {
    const Coord2f artSize = {static_cast<f32>(art.dims.x), static_cast<f32>(art.dims.y)};
    // Half a texel smaller on each side, so that filtering does not blend in texels beyond.
    const FrameUvRect uvRect = {
        {0.5f / artSize.x, 0.5f / artSize.y},
        {(static_cast<f32>(usedSize.x) - 1) / artSize.x, (static_cast<f32>(usedSize.y) - 1) / artSize.y}};
    const HandleOwner<HGrMaterial> material(FrameArtMaterial({FilePath(art.file), art.dims}));
    if (material) FrameContentAddMaterial(frame, rect, material, uvRect, layer);
}

// --- buttons

static BookButtonState GetButtonState(FrameId btn) {
    return !FrameIsEnabled(btn) || CtlBtnIsPushed(btn) ? BOOK_BUTTON_PRESSED
           : FrameHasMouseFocus(btn)                   ? BOOK_BUTTON_HOVERED
                                                       : BOOK_BUTTON_PLAIN;
}

static void HandleButtonMsg(const FrameMsg & msg, UiArtList * art) {
    constexpr Coord2f SIZE = {64, 36};
    switch (msg.id) {
    case FrameMsgClassQuery::ID: msg.Data<FrameMsgClassQuery>().baseProc = CtlBtnProc; return;
    case FrameMsgClassInit::ID: art->Open(); return;
    case FrameMsgClassShutdown::ID: art->Close(); return;
    case FrameMsgMeasure::ID: msg.Data<FrameMsgMeasure>().size = SIZE; return;
    case FrameMsgContentRequest::ID: {
        const auto & request = msg.Data<FrameMsgContentRequest>();
        if (request.part == CTLBTN_PART_FACE)
            art->Draw(msg.frame, request.rect, GetButtonState(msg.frame), request.layer, request.model);
        return;
    }
    case FrameMsgEnable::ID:
    case FrameMsgMouseFocus::ID: FrameContentClear(msg.frame); break;
    }
    FrameCallBaseProc(msg);
}

static UiArtList s_closeArt(BOOK_ART_CLOSE), s_contentsArt(BOOK_ART_CONTENTS);
void BkCloseBtnProc(const FrameMsg & msg) { HandleButtonMsg(msg, &s_closeArt); }
void BkContentsBtnProc(const FrameMsg & msg) { HandleButtonMsg(msg, &s_contentsArt); }

namespace {

class CIconBtn final : public UiCtlInstance {  // The icon extends beyond the button.
public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = CtlBtnProc; }
    static void OnClassInit() { s_icons.Open(); }
    static void OnClassShutdown() { s_icons.Close(); }

    void SetIcon(u32 icon, bool hasFixedState) {
        m_icon = icon;
        m_hasFixedState = hasFixedState;
        FrameContentClear(Id());
    }

private:
    static inline UiArtList s_icons{BOOK_ART_ICONS};

    void OnMeasure(FrameMsgMeasure & msg) override {
        msg.size = {22, 22};
        SkipBaseProc();
    }
    void OnContentRequest(const FrameMsgContentRequest & request) override {
        SkipBaseProc();
        if (request.part != CTLBTN_PART_FACE || m_icon >= BOOK_ICON_NONE) return;
        const u32 state = m_hasFixedState ? BOOK_BUTTON_PLAIN : GetButtonState(Id());
        constexpr Rect2f OUTER_MARGINS = {-5, -5, 6, 6};
        s_icons.Draw(Id(), MathRectAdd(request.rect, OUTER_MARGINS), m_icon * BOOK_BUTTON_STATES + state,
                     request.layer, request.model);
    }
    void OnEnable(const FrameMsgEnable &) override { FrameContentClear(Id()); }
    void OnMouseFocus(const FrameMsgMouseFocus &) override { FrameContentClear(Id()); }

    u32 m_icon = BOOK_ICON_NONE;
    bool m_hasFixedState = false;  // ignores hovering and pressing
};

}  // namespace

void BkIconBtnProc(const FrameMsg & msg) { UiCtlInstanceProc<CIconBtn>(msg); }
void BkIconBtnSetIcon(FrameId btn, u32 icon, bool hasFixedState) {
    CtlCall(btn, &CIconBtn::SetIcon, icon, hasFixedState);
}

// --- scroll views

static UiArtList s_arrowArt(BOOK_ART_ARROWS);

static void ScrollBarProc(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgClassQuery::ID: msg.Data<FrameMsgClassQuery>().baseProc = UiCtlScrollProc; return;
    case FrameMsgClassInit::ID: s_arrowArt.Open(); return;
    case FrameMsgClassShutdown::ID: s_arrowArt.Close(); return;
    case FrameMsgContentRequest::ID:
        if (UiCtlScrollDraw(msg, {s_arrowArt, BOOK_ART_TRACK, BOOK_ART_THUMB})) return;
        break;
    }
    FrameCallBaseProc(msg);
}

void BkPaperViewProc(const FrameMsg & msg) {
    if (msg.id == FrameMsgClassQuery::ID)
        msg.Data<FrameMsgClassQuery>().baseProc = CtlViewProc;
    else if (msg.Is<CtlViewMsgScrollClass>())
        msg.Data<CtlViewMsgScrollClass>().proc = ScrollBarProc;
    else
        FrameCallBaseProc(msg);
}

// --- text

enum MouseUse {
    IGNORES_MOUSE,
    USES_MOUSE
};

static void HandleTextMsg(const FrameMsg & msg, FrameProc baseProc, u32 textStyle, MouseUse mouseUse) {
    if (msg.id == FrameMsgClassQuery::ID) {
        msg.Data<FrameMsgClassQuery>().baseProc = baseProc;
        return;
    }
    if (msg.id == FrameMsgCreate::ID) {
        FrameSetTextStyle(msg.frame, textStyle);
        if (mouseUse == IGNORES_MOUSE) FrameIgnoreMouse(msg.frame);
    }
    FrameCallBaseProc(msg);
}
void BkTextProc(const FrameMsg & msg) { HandleTextMsg(msg, CtlTextMlProc, CONST_STYLE_PAGE, IGNORES_MOUSE); }
void BkTitleProc(const FrameMsg & msg) {
    HandleTextMsg(msg, CtlTextProc, CONST_STYLE_PAGE_HEADER_1, USES_MOUSE);
}
void BkHeadingProc(const FrameMsg & msg) {
    HandleTextMsg(msg, CtlTextProc, CONST_STYLE_PAGE_HEADER_2, USES_MOUSE);
}
void BkLabelProc(const FrameMsg & msg) { HandleTextMsg(msg, CtlTextProc, CONST_STYLE_PAGE, USES_MOUSE); }

// --- pictures

void BkPictureProc(const FrameMsg & msg) {
    if (msg.id == FrameMsgClassQuery::ID) {
        msg.Data<FrameMsgClassQuery>().baseProc = CtlImgProc;
        return;
    }
    FrameCallBaseProc(msg);
    if (msg.id == FrameMsgCreate::ID) FrameIgnoreMouse(msg.frame);
}

static void SetPictureTexture(FrameId picture, HGrTexture texture, BkPictureSize size) {
    constexpr CtlImage SMALL = {nullptr, {64, 64}},
                       LARGE = {nullptr, {240, 330}, {{0, 0}, {240.0f / 256, 330.0f / 512}}};
    CtlImage image = size == BK_PICTURE_LARGE ? LARGE : SMALL;
    if (!texture) return CtlImgSetImage(picture, image);
    const HandleOwner<HGrMaterial> material(
        FrameMaterialCreate(texture, GR_TEXOP_BLEND_ALPHA, FRAME_TEXFLAGS_TINTED));
    image.material = material;
    CtlImgSetImage(picture, image);
}

void BkPictureSetFile(FrameId picture, u32 file, BkPictureSize size) {
    const HandleOwner<HGrTexture> texture(file ? GrTextureCreateFromFile(FilePath(file)) : nullptr);
    SetPictureTexture(picture, texture, size);
}

void BkPictureSet(FrameId picture, const BkPage & page, BkPictureSize size, bool isGrey) {
    constexpr GrColorAdjustment GREY = {.saturation = 0.3f, .value = 0.8f};
    if (!page.definition || !page.definition->file) return SetPictureTexture(picture, nullptr, size);
    const bool isComposite = page.definition->flags & BOOK_PAGE_IS_COMPOSITE;
    const HandleOwner<HGrTexture> texture(
        isComposite ? CpsLoadUiTexture(page.definition->file)
                    : GrTextureCreateFromFile(FilePath(page.definition->file),
                                              isGrey ? GR_TEXTURE_ENABLE_MODIFICATION : 0));
    if (texture && isGrey) GrTextureAdjustColor(texture, GREY);
    SetPictureTexture(picture, texture, size);
}

// --- paper

void BkPaperPage::SetPaper(BkPaper paper) {
    if (std::exchange(m_paper, paper) != paper) FrameContentClear(Id());
}

void BkPaperPage::OnMeasure(FrameMsgMeasure & msg) {
    msg.size = {static_cast<f32>(BOOK_PAGE_DIMS.x), static_cast<f32>(BOOK_PAGE_DIMS.y)};
}

void BkPaperPage::OnInsets(FrameMsgInsets & msg) {
    // left, bottom, right, top
    msg.insets = m_paper == BkPaper::SCROLL  ? FrameInsets{8, 12, 16, 24}
                 : m_paper == BkPaper::RIGHT ? FrameInsets{8, 20, 20, 24}
                                             : FrameInsets{20, 12, 8, 24};
}

void BkPaperPage::OnDraw(const FrameMsgDraw & draw) {
    constexpr f32 CORNER_SIZE = 64, CORNER_OFFSET_Y = 2;
    if (!draw.Has(FRAME_LAYER_BACKGROUND) || m_paper == BkPaper::NONE) return;
    const SkinArt & art = m_paper == BkPaper::LEFT           ? BOOK_ART_LEFT
                          : m_paper == BkPaper::LEFT_PICTURE ? BOOK_ART_LEFT_PICTURE
                          : m_paper == BkPaper::RIGHT        ? BOOK_ART_RIGHT
                                                             : BOOK_ART_SCROLL;
    BkDrawArt(Id(), draw.outerRect, art, BOOK_PAGE_DIMS);
    if (!HasTurnableCorner()) return;
    const f32 y = draw.outerRect.y0 + CORNER_OFFSET_Y;
    const Rect2f right = {draw.outerRect.x1 - CORNER_SIZE, y, draw.outerRect.x1, y + CORNER_SIZE};
    const Rect2f left = {draw.outerRect.x0 + CORNER_SIZE, y, draw.outerRect.x0, y + CORNER_SIZE};  // mirrored
    UiArtDrawPart(Id(), m_paper == BkPaper::RIGHT ? right : left, BOOK_ART_CORNER,
                  {{0, 0}, BOOK_ART_CORNER.dims}, FRAME_LAYER_BACKGROUND_2);
}

// --- page holders

static constexpr Coord2f PAGE_SIZE = {static_cast<f32>(BOOK_PAGE_DIMS.x), static_cast<f32>(BOOK_PAGE_DIMS.y)};

void BkHolderProc(const FrameMsg & msg) {
    if (msg.id == FrameMsgCreate::ID) {
        FrameSetScrollOffset(msg.frame, {0, 0});  // enables clipping
        FrameIgnoreMouse(msg.frame);
    }
    FrameCallBaseProc(msg);
}

FrameId BkHolderSetPage(FrameId holder, FrameProc proc) {
    FrameId page = FrameGetChild(holder, BK_HOLDER_PAGE);
    if (page && proc && FrameHasClass(page, proc)) return page;
    if (page) FrameDestroy(page);
    if (!proc) return FRAME_NONE;
    page = FrameCreate(holder, FRAME_STYLE_NONE, BK_HOLDER_PAGE, proc);
    FrameSetRect(page, {0, 0}, PAGE_SIZE);
    return page;
}
