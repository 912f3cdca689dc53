#include "qv/ui/store/storecontrols.h"
#include "base/archive/filepath.h"
#include "base/rtl/owner.h"
#include "engine/controls/ctlimagelist.h"
#include "engine/controls/ctltext.h"
#include "engine/controls/view/ctltextml.h"
#include "engine/frame/draw/frmodel.h"
#include "engine/gr/fnt/grfont.h"
#include "engine/gr/mat/grmat.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/tex/grtex2d.h"
#include "qv/const/consttext.h"
#include "qv/ui/controls/uictllayoutpanel.h"
#include "qv/ui/store/storeart.h"
#include "qv/ui/uiapi.h"
#include "qv/ui/uiart.h"
#include <algorithm>
#include <cmath>
#include <numbers>

void StorePlayClick() { UiPlaySound(STORE_SOUND_CLICK); }

HGrMaterial StoreMaterialFromFile(u32 file, bool isGrey) {
    constexpr GrColorAdjustment GREY_ADJUSTMENT = {.saturation = 0.3f, .value = 0.8f};
    constexpr u32 FLAGS = GR_TEXTURE_NO_DETAIL_REDUCTION | GR_TEXTURE_NO_MIPS;
    const HandleOwner<HGrTexture> texture =
        GrTextureCreateFromFile(FilePath(file), FLAGS | (isGrey ? GR_TEXTURE_ENABLE_MODIFICATION : 0));
    if (isGrey) GrTextureAdjustColor(texture, GREY_ADJUSTMENT);
    return FrameMaterialCreate(texture, GR_TEXOP_BLEND_ALPHA, FRAME_TEXFLAGS_FADES);
}

FrameId StoreImageCreate(FrameId parent, u32 childCode, u32 file, const Coord2f & size,
                         const FrameUvRect & uvRect, u32 styles) {
    const HandleOwner<HGrMaterial> material = file ? StoreMaterialFromFile(file) : nullptr;
    const CtlImage image = {material, size, uvRect};
    const FrameId frame = FrameCreate(parent, styles, childCode, CtlImgProc, &image);
    FrameIgnoreMouse(frame);
    return frame;
}

FrameId StoreImageCreate(FrameId parent, u32 childCode, const SkinArt & art) {
    return StoreImageCreate(parent, childCode, art.file,
                            {static_cast<f32>(art.dims.x), static_cast<f32>(art.dims.y)});
}

FrameId StoreCroppedImageCreate(FrameId parent, u32 childCode, const SkinArt & art,
                                const Coord2u & visibleDims) {
    const Coord2f size = {static_cast<f32>(visibleDims.x), static_cast<f32>(visibleDims.y)};
    const FrameUvRect uvRect = {
        .size = {size.x / static_cast<f32>(art.dims.x), size.y / static_cast<f32>(art.dims.y)}};
    return StoreImageCreate(parent, childCode, art.file, size, uvRect, CTLIMG_STYLE_CONTAIN);
}

// --- additional classes for frames ------------------------------------------------------------------------

void StoreEditFilterProc(const FrameMsg & msg) {
    if (msg.id == FrameMsgChar::ID) {
        const char16_t typed = msg.Data<FrameMsgChar>().character;
        if (typed == u'<' || typed == u'>') return;
    }
    FrameCallBaseProc(msg);
}

void StorePanelProc(const FrameMsg & msg) {
    constexpr f32 INSET = 16;
    constexpr u32 PANEL_LAYERS =
        FrameLayerBit(FRAME_LAYER_BACKGROUND) | FrameLayerBit(FRAME_LAYER_BACKGROUND_2);
    if (msg.id == FrameMsgInsets::ID) {
        msg.Data<FrameMsgInsets>().insets = {INSET, INSET, INSET, INSET};
        return;
    }
    if (msg.id == FrameMsgDraw::ID && (msg.Data<FrameMsgDraw>().layers & PANEL_LAYERS) == PANEL_LAYERS) {
        constexpr SkinOverhang OVERHANG = STORE_PANEL_OVERHANG;
        const bool isRaised = msg.classFlags & STORE_PANEL_RAISED;
        UiArtDraw(msg.frame,
                  MathRectAdd(msg.Data<FrameMsgDraw>().outerRect,
                              {-OVERHANG.left, -OVERHANG.bottom, OVERHANG.right, OVERHANG.top}),
                  isRaised ? STORE_ART_PANEL_RAISED : STORE_ART_PANEL, FRAME_LAYER_BACKGROUND);
    }
    FrameCallBaseProc(msg);
}

void StoreHoverFrameProc(const FrameMsg & msg) {
    constexpr f32 MARGIN = 4;
    if (msg.id == FrameMsgMouseFocus::ID) FrameContentClear(msg.frame);  // causes a redraw
    FrameCallBaseProc(msg);
    if (msg.id == FrameMsgDraw::ID && msg.Data<FrameMsgDraw>().Has(FRAME_LAYER_OVERLAY) &&
        FrameHasMouseFocus(msg.frame))
        UiArtDraw(msg.frame,
                  MathRectAdd(msg.Data<FrameMsgDraw>().outerRect, {-MARGIN, -MARGIN, MARGIN, MARGIN}),
                  STORE_ART_HOVER, FRAME_LAYER_TOP);
}

// --- prices -----------------------------------------------------------------------------------------------

void StorePriceTextProc(const FrameMsg & msg) {
    if (msg.id == FrameMsgClassQuery::ID) {
        auto & query = msg.Data<FrameMsgClassQuery>();
        const auto * const price = query.createParam.As<StorePrice>();
        query.baseProc = CtlTextMlProc;
        query.baseParam = price ? StorePriceText(*price) : nullptr;
        return;
    }
    FrameCallBaseProc(msg);
}
void StorePriceTextSet(FrameId text, const StorePrice & price) {
    CtlTextMlSetCodedText(text, StorePriceText(price));
}

// --- buttons with icon and text -----------------------------------------------------------------------------

namespace {

class CTabBtn final : public UiCtlInstance {
public:
    ~CTabBtn() noexcept override {}
    static void OnClassInit() {
        for (UiArtList & icons : s_icons) icons.Open();
    }
    static void OnClassShutdown() {
        for (UiArtList & icons : s_icons) icons.Close();
    }
    void Click();
    void SetGlow(bool isGlowing);
    void SetChecked(bool isChecked) {
        if (std::exchange(m_isChecked, isChecked) != isChecked) FrameContentClear(Id());
    }

private:
    static constexpr u32 CHILD_TEXT = 0;
    static constexpr f32 ICON_SIZE = 32, GAP = 4;

    static constexpr u32 FIRST_ICON_STYLE = STORE_TAB_CHAPTERS;

    void OnCreate(FrameParam text) override;
    void OnSize(const FrameMsgSize & msg) override;
    void OnMeasure(FrameMsgMeasure & measure) override;
    void OnDraw(const FrameMsgDraw & draw) override;
    void OnEnable(const FrameMsgEnable &) override { UpdateAppearance(); }
    void OnMouseFocus(const FrameMsgMouseFocus &) override { UpdateAppearance(); }
    void OnMouseDown(const FrameMsgMouseDown & mouse) override {
        if (mouse.button == FRAME_BUTTON_LEFT) Click();
    }
    void OnBeforeRender(const FrameMsgBeforeRender & render) override;

    void UpdateAppearance();
    bool IsTab() const { return FrameTestStyles(Id(), STORE_TAB_CHAPTERS | STORE_TAB_EXTRAS) != 0; }
    bool IsIconLeft() const { return m_iconIndex == 0 || m_iconIndex == STORE_ICONS - 1; }

    static UiArtList s_icons[STORE_ICONS];

    MathSpring m_glowSpring = {0.5f, 0, 1, 0};
    HandleOwner<HGrModel> m_glowModel;
    u32 m_iconIndex = 0;
    bool m_isGlowing = false;
    bool m_isChecked = false;
};

UiArtList CTabBtn::s_icons[STORE_ICONS] = {
    UiArtList(STORE_ART_ICONS[0], UI_ART_COLORED), UiArtList(STORE_ART_ICONS[1], UI_ART_COLORED),
    UiArtList(STORE_ART_ICONS[2], UI_ART_COLORED), UiArtList(STORE_ART_ICONS[3], UI_ART_COLORED),
    UiArtList(STORE_ART_ICONS[4], UI_ART_COLORED),
};

}  // namespace

void CTabBtn::OnCreate(FrameParam text) {
    for (u32 icon = 0; icon < STORE_ICONS; ++icon)  // Each icon has its own style bit.
        if (FrameTestStyles(Id(), FIRST_ICON_STYLE << icon)) m_iconIndex = icon;
    const u32 styles = FRAME_STYLE_SIZED | CTLTEXT_STYLE_MIDDLE | (IsIconLeft() ? 0 : CTLTEXT_STYLE_RIGHT);
    const FrameId caption = FrameCreate(Id(), styles, CHILD_TEXT, CtlTextProc, text);
    CtlTextSetTextFlags(caption, GR_FONT_SHADOW);
    if (IsTab()) FrameSetTextStyle(caption, CONST_STYLE_HEADER_1);
    UpdateAppearance();
}

void CTabBtn::OnMeasure(FrameMsgMeasure & measure) {
    const Coord2f textSize = FrameCalcSize(Child(CHILD_TEXT), {});
    measure.size = {textSize.x + GAP + ICON_SIZE, std::max(ICON_SIZE, textSize.y)};
    SkipBaseProc();
}

void CTabBtn::OnSize(const FrameMsgSize & msg) {
    const f32 textOffset = std::min(msg.size.x, msg.size.y) + GAP;
    FrameSetRect(Child(CHILD_TEXT), {IsIconLeft() ? textOffset : 0, 0},
                 {msg.size.x - textOffset, msg.size.y});
}

void CTabBtn::OnDraw(const FrameMsgDraw & draw) {
    constexpr u32 DIMMED_COLOR = 0x8F8F8F8F;
    const f32 iconSize = std::min(draw.size.x, draw.size.y),
              iconLeft = IsIconLeft() ? 0 : draw.size.x - iconSize;
    const Rect2f iconRect = {iconLeft, draw.size.y - iconSize, iconLeft + iconSize, draw.size.y};
    const bool isEnabled = FrameIsEnabled(Id());
    if (draw.Has(FRAME_LAYER_BACKGROUND)) {
        HandleOwner<HGrModel> iconModel;
        const StoreIcon iconState = isEnabled && FrameHasMouseFocus(Id()) ? STORE_ICON_HOVERED
                                    : isEnabled && m_isChecked && IsTab() ? STORE_ICON_SELECTED
                                                                          : STORE_ICON_NORMAL;
        s_icons[m_iconIndex].Draw(Id(), iconRect, iconState, FRAME_LAYER_BACKGROUND, iconModel.Out());
        if (!isEnabled && iconModel) GrModelSetColor(iconModel, DIMMED_COLOR);
    }
    if (m_isGlowing && draw.Has(FRAME_LAYER_BACKGROUND_2)) {
        s_icons[m_iconIndex].Draw(Id(), iconRect, STORE_ICON_GLOW, FRAME_LAYER_BACKGROUND_2,
                                  m_glowModel.Out());
        if (m_glowModel) GrModelSetAlpha(m_glowModel, 0);
    }
}

void CTabBtn::UpdateAppearance() {
    constexpr u32 DISABLED_COLOR = 0xFF808080, NORMAL_COLOR = 0xFFDCDCDC, HOVERED_COLOR = 0xFFFFFFFF;
    CtlTextSetColor(Child(CHILD_TEXT), !FrameIsEnabled(Id())      ? DISABLED_COLOR
                                       : FrameHasMouseFocus(Id()) ? HOVERED_COLOR
                                                                  : NORMAL_COLOR);
    FrameContentClear(Id());  // causes a redraw
}

void CTabBtn::Click() {
    m_isChecked = true;
    FrameContentClear(Id());  // causes a redraw
    StorePlayClick();
    Notify(BtnClicked{});
}

void CTabBtn::SetGlow(bool isGlowing) {
    if (std::exchange(m_isGlowing, isGlowing) == isGlowing) return;
    m_glowSpring.value = m_glowSpring.velocity = 0;
    m_glowSpring.target = 1;
    if (m_isGlowing) {
        FrameSubscribe<FrameMsgBeforeRender>(Id());
    } else {
        FrameUnsubscribe<FrameMsgBeforeRender>(Id());
        m_glowModel.Close();
    }
    FrameContentClear(Id());  // causes a redraw
}

void CTabBtn::OnBeforeRender(const FrameMsgBeforeRender & render) {
    constexpr f32 MAX_GLOW = 0.9f, MIN_GLOW = 0.1f;
    MathSmoothDamp(&m_glowSpring, render.seconds);
    if (m_glowSpring.target > 0 ? m_glowSpring.value > MAX_GLOW : m_glowSpring.value < MIN_GLOW)
        m_glowSpring.target = 1 - m_glowSpring.target;
    if (m_glowModel)
        GrModelSetAlpha(m_glowModel, static_cast<u8>(std::clamp(m_glowSpring.value, 0.0f, 1.0f) * 255));
}

void StoreTabBtnProc(const FrameMsg & msg) { UiCtlInstanceProc<CTabBtn>(msg); }
void StoreTabBtnClick(FrameId btn) { CtlCall(btn, &CTabBtn::Click); }
void StoreTabBtnSetGlow(FrameId btn, bool isGlowing) { CtlCall(btn, &CTabBtn::SetGlow, isGlowing); }
void StoreTabBtnSetChecked(FrameId btn, bool isChecked) { CtlCall(btn, &CTabBtn::SetChecked, isChecked); }

// --- badge --------------------------------------------------------------------------------------------------

namespace {
class CBadge final : public UiCtlInstance {
private:
    static constexpr u32 CHILD_CAPTION = 0;
    static constexpr f32 SIZE = 128;

    void OnCreate(FrameParam isDiscounted) override {
        constexpr TextId TEXT_NEW{88096}, TEXT_ON_SALE{80522};
        const FrameId text = FrameCreate(Id(), CTLTEXT_STYLE_CENTRE | CTLTEXT_STYLE_MIDDLE, CHILD_CAPTION,
                                         CtlTextProc, TextEncode(isDiscounted ? TEXT_ON_SALE : TEXT_NEW));
        CtlTextSetTextFlags(text, GR_FONT_OUTLINE);
    }
    void OnMeasure(FrameMsgMeasure & measure) override {
        measure.size = {SIZE, SIZE};
        SkipBaseProc();
    }
    void OnSize(const FrameMsgSize & msg) override {
        constexpr f32 MARGIN = 5;
        FrameSetRect(Child(CHILD_CAPTION), {MARGIN, MARGIN},
                     {msg.size.x - 2 * MARGIN, msg.size.y - 2 * MARGIN});
    }
    void OnDraw(const FrameMsgDraw & draw) override {
        if (draw.Has(FRAME_LAYER_BACKGROUND))
            UiArtDraw(Id(), draw.clientRect, STORE_ART_BADGE, FRAME_LAYER_BACKGROUND);
    }
};
}  // namespace

void StoreCaptionBadgeProc(const FrameMsg & msg) { UiCtlInstanceProc<CBadge>(msg); }

// --- product flying into the cart ------------------------------------------------------------------------------

namespace {
class CFlyingImage final : public UiCtlInstance {
private:
    void OnCreate(FrameParam flight) override;
    void OnDraw(const FrameMsgDraw & draw) override;
    void OnBeforeRender(const FrameMsgBeforeRender & render) override;
    void UpdatePosition();

    StoreImageFlight m_flight = {};
    MathSpring m_progress = {0.25f, 0, 1, 0};
};
}  // namespace

void CFlyingImage::OnCreate(FrameParam flight) {
    if (!VERIFY(flight.Is<StoreImageFlight>())) return;
    m_flight = *flight.As<StoreImageFlight>();
    FrameIgnoreMouse(Id());
    FrameSubscribe<FrameMsgBeforeRender>(Id());
    UpdatePosition();
}

void CFlyingImage::OnDraw(const FrameMsgDraw & draw) {
    constexpr Coord2u DIMS = {256, 256};
    if (m_flight.file && draw.Has(FRAME_LAYER_IMAGE))
        UiArtDraw(Id(), draw.clientRect, SkinStretched(m_flight.file, DIMS), FRAME_LAYER_IMAGE);
}

// The image shrinks and flies one loop.
void CFlyingImage::UpdatePosition() {
    const f32 progress = m_progress.value, angle = 2 * std::numbers::pi_v<f32> * progress;
    const auto interpolate = [=](f32 start, f32 end) { return start + (end - start) * progress; };
    const f32 loopOffset = std::sin(angle) / 2;
    FrameSetRect(Id(),
                 {interpolate(m_flight.start.x, m_flight.end.x) - loopOffset * m_flight.startSize.x,
                  interpolate(m_flight.start.y, m_flight.end.y) + loopOffset * m_flight.startSize.y},
                 {std::max(1.0f, interpolate(m_flight.startSize.x, m_flight.endSize.x)),
                  std::max(1.0f, interpolate(m_flight.startSize.y, m_flight.endSize.y))});
}

void CFlyingImage::OnBeforeRender(const FrameMsgBeforeRender & render) {
    constexpr f32 END_PROGRESS = 0.98f, FADE_SECONDS = 0.25f;
    MathSmoothDamp(&m_progress, render.seconds);
    UpdatePosition();
    if (m_progress.value < END_PROGRESS) return;
    FrameUnsubscribe<FrameMsgBeforeRender>(Id());
    FrameFadeOpacity(Id(), 1, 0, FADE_SECONDS);
}

void StoreFlyingPictureProc(const FrameMsg & msg) { UiCtlInstanceProc<CFlyingImage>(msg); }

// --- totals of a purchase ----------------------------------------------------------------------------------------

namespace {
class CPriceTotals final : public UiCtlLayoutPanel {
public:
    void ShowTotals(const GcShopTotals & totals);

private:
    static constexpr struct {
        TextId label;
        f32 GcShopTotals::* amount;
        bool isAlwaysShown;
    } ROWS[] = {
        {TextId{34880}, &GcShopTotals::subtotal, true},   {TextId{34885}, &GcShopTotals::discount, false},
        {TextId{34893}, &GcShopTotals::promotion, false}, {TextId{34883}, &GcShopTotals::tax, false},
        {TextId{34881}, &GcShopTotals::total, true},
    };
    static constexpr u32 ROW_COUNT = ArrayLength(ROWS), CHILD_AMOUNTS = 0, CHILD_LABELS = ROW_COUNT;

    void OnCreate(FrameParam) override;
};
}  // namespace

void CPriceTotals::OnCreate(FrameParam) {
    const f32 gap = FrameGetFontHeight(Id()) / 2;
    m_layout.BeginColumn().SetMargins({gap, gap, gap, gap});
    for (u32 row = 0; row < ROW_COUNT; ++row) {
        const u32 hiddenStyle = ROWS[row].isAlwaysShown ? 0 : FRAME_STYLE_HIDDEN;
        FrameCreate(Id(), hiddenStyle | FRAME_STYLE_SIZED | CTLTEXT_STYLE_RIGHT, CHILD_AMOUNTS + row,
                    CtlTextProc);
        FrameCreate(Id(), hiddenStyle | FRAME_STYLE_SIZED, CHILD_LABELS + row, CtlTextProc,
                    TextEncode(ROWS[row].label));
        m_layout.BeginRow(CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_TOP);
        m_layout.AddFrame(CHILD_AMOUNTS + row, CTLLAYOUT_RIGHT, CTLLAYOUT_TOP)
            .SetMargins({.left = gap, .bottom = gap});
        m_layout.AddFrame(CHILD_LABELS + row, CTLLAYOUT_LEFT, CTLLAYOUT_TOP);
        m_layout.End();
    }
    m_layout.End();
}

void CPriceTotals::ShowTotals(const GcShopTotals & totals) {
    for (u32 row = 0; row < ROW_COUNT; ++row) {
        const f32 amount = totals.*ROWS[row].amount;
        const bool isShown = ROWS[row].isAlwaysShown || amount > 0;
        CtlTextSetCodedText(Child(CHILD_AMOUNTS + row), StorePriceFormat(totals.currency, amount));
        FrameShow(Child(CHILD_AMOUNTS + row), isShown);
        FrameShow(Child(CHILD_LABELS + row), isShown);
    }
}

void StoreTotalsProc(const FrameMsg & msg) { UiCtlInstanceProc<CPriceTotals>(msg); }
void StoreTotalsSet(FrameId totals, const GcShopTotals & amounts) {
    CtlCall(totals, &CPriceTotals::ShowTotals, amounts);
}

// --- rule with a tick or a cross ----------------------------------------------------------------------------------

namespace {
class CErrorLine final : public UiCtlInstance {
public:
    void SetError(bool hasError) {
        CtlImageListSetIndex(Child(CHILD_ICON), hasError ? SKIN_MARK_CROSS : SKIN_MARK_TICK);
    }
    static void OnClassInit() { s_icons.Open(); }
    static void OnClassShutdown() { s_icons.Close(); }

private:
    enum : u32 {
        CHILD_ICON,
        CHILD_TEXT,
    };
    static constexpr f32 ICON_SIZE = 32;

    void OnCreate(FrameParam text) override {
        const CtlListImage icon = {s_icons.Get(), SKIN_MARK_TICK};
        FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_ICON, CtlImageListProc, &icon);
        FrameCreate(Id(), FRAME_STYLE_SIZE_PARENT | CTLTEXT_STYLE_MIDDLE, CHILD_TEXT, CtlTextProc, text);
    }
    f32 GetTextLeft() const { return ICON_SIZE + FrameGetFontHeight(Id()) / 2; }
    void OnMeasure(FrameMsgMeasure & measure) override {
        const f32 textWidth = measure.limit.x ? std::max(1.0f, measure.limit.x - GetTextLeft()) : 0;
        const Coord2f textSize = FrameCalcSize(Child(CHILD_TEXT), {.x = textWidth});
        measure.size = {GetTextLeft() + textSize.x, std::max(ICON_SIZE, textSize.y)};
        SkipBaseProc();
    }
    void OnSize(const FrameMsgSize & msg) override {
        FrameSetRect(Child(CHILD_ICON), {0, msg.size.y - ICON_SIZE}, {ICON_SIZE, ICON_SIZE});
        FrameSetRect(Child(CHILD_TEXT), {GetTextLeft(), 0},
                     {std::max(1.0f, msg.size.x - GetTextLeft()), msg.size.y});
    }

    static UiArtList s_icons;
};
UiArtList CErrorLine::s_icons(SKIN_MARK);
}  // namespace

void StoreErrorLineProc(const FrameMsg & msg) { UiCtlInstanceProc<CErrorLine>(msg); }
void StoreErrorLineSetError(FrameId line, bool hasError) { CtlCall(line, &CErrorLine::SetError, hasError); }
