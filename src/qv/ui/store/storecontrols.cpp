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
    constexpr GrColorAdjustment GREY = {.saturation = 0.3f, .value = 0.8f};
    constexpr u32 FLAT = GR_TEXTURE_NO_DETAIL_REDUCTION | GR_TEXTURE_NO_MIPS;
    const HandleOwner<HGrTexture> texture =
        GrTextureCreateFromFile(FilePath(file), FLAT | (isGrey ? GR_TEXTURE_ENABLE_MODIFICATION : 0));
    if (isGrey) GrTextureAdjustColor(texture, GREY);
    return FrameMaterialCreate(texture, GR_TEXOP_BLEND_ALPHA, FRAME_TEXFLAGS_FADES);
}

FrameId StoreImageCreate(FrameId parent, u32 childCode, u32 file, const Coord2f & size,
                         const FrameUvRect & texels, u32 styles) {
    const HandleOwner<HGrMaterial> material = file ? StoreMaterialFromFile(file) : nullptr;
    const CtlImage image = {material, size, texels};
    const FrameId made = FrameCreate(parent, styles, childCode, CtlImgProc, &image);
    FrameIgnoreMouse(made);
    return made;
}

FrameId StoreImageCreate(FrameId parent, u32 childCode, const SkinArt & art) {
    return StoreImageCreate(parent, childCode, art.file,
                            {static_cast<f32>(art.dims.x), static_cast<f32>(art.dims.y)});
}

FrameId StoreCroppedImageCreate(FrameId parent, u32 childCode, const SkinArt & art, const Coord2u & part) {
    const Coord2f size = {static_cast<f32>(part.x), static_cast<f32>(part.y)};
    const FrameUvRect texels = {
        .size = {size.x / static_cast<f32>(art.dims.x), size.y / static_cast<f32>(art.dims.y)}};
    return StoreImageCreate(parent, childCode, art.file, size, texels, CTLIMG_STYLE_CONTAIN);
}

// --- classes on top of others -----------------------------------------------------------------------------

void StoreEditFilterProc(const FrameMsg & msg) {
    if (msg.id == FrameMsgChar::ID) {
        const char16_t typed = msg.Data<FrameMsgChar>().character;
        if (typed == u'<' || typed == u'>') return;
    }
    FrameCallBaseProc(msg);
}

void StorePanelProc(const FrameMsg & msg) {
    constexpr f32 INSET = 16;
    constexpr u32 LAYERS = FrameLayerBit(FRAME_LAYER_BACKGROUND) | FrameLayerBit(FRAME_LAYER_BACKGROUND_2);
    if (msg.id == FrameMsgInsets::ID) {
        msg.Data<FrameMsgInsets>().insets = {INSET, INSET, INSET, INSET};
        return;
    }
    if (msg.id == FrameMsgDraw::ID && (msg.Data<FrameMsgDraw>().layers & LAYERS) == LAYERS) {
        constexpr SkinOverhang OVER = STORE_PANEL_OVERHANG;
        const bool isRaised = msg.classFlags & STORE_PANEL_RAISED;
        UiArtDraw(
            msg.frame,
            MathRectAdd(msg.Data<FrameMsgDraw>().outer, {-OVER.left, -OVER.bottom, OVER.right, OVER.top}),
            isRaised ? STORE_ART_PANEL_RAISED : STORE_ART_PANEL, FRAME_LAYER_BACKGROUND);
    }
    FrameCallBaseProc(msg);
}

void StoreHoverFrameProc(const FrameMsg & msg) {
    constexpr f32 AROUND = 4;
    if (msg.id == FrameMsgMouseFocus::ID) FrameContentClear(msg.frame);
    FrameCallBaseProc(msg);
    if (msg.id == FrameMsgDraw::ID && msg.Data<FrameMsgDraw>().Has(FRAME_LAYER_OVERLAY) &&
        FrameHasMouseFocus(msg.frame))
        UiArtDraw(msg.frame, MathRectAdd(msg.Data<FrameMsgDraw>().outer, {-AROUND, -AROUND, AROUND, AROUND}),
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

// --- captions with a sign -----------------------------------------------------------------------------------

namespace {

class CTabBtn final : public UiCtlInstance {
public:
    ~CTabBtn() noexcept override {}
    static void OnClassInit() {
        for (UiArtList & signs : s_signs) signs.Open();
    }
    static void OnClassShutdown() {
        for (UiArtList & signs : s_signs) signs.Close();
    }
    void Click();
    void SetGlow(bool isGlowing);
    void SetChecked(bool isChecked) {
        if (std::exchange(m_isChecked, isChecked) != isChecked) FrameContentClear(Id());
    }

private:
    static constexpr u32 CHILD_TEXT = 0;
    static constexpr f32 SIDE = 32, GAP = 4;

    void OnCreate(FrameParam text) override;
    void OnSize(const FrameMsgSize & size) override;
    void OnMeasure(FrameMsgMeasure & measure) override;
    void OnDraw(const FrameMsgDraw & draw) override;
    void OnEnable(const FrameMsgEnable &) override { ShowState(); }
    void OnMouseFocus(const FrameMsgMouseFocus &) override { ShowState(); }
    void OnMouseDown(const FrameMsgMouseDown & mouse) override {
        if (mouse.button == FRAME_BUTTON_LEFT) Click();
    }
    void OnBeforeRender(const FrameMsgBeforeRender & render) override;

    void ShowState();
    bool IsTab() const { return FrameTestStyles(Id(), STORE_TAB_CATEGORY_0 | STORE_TAB_CATEGORY_1) != 0; }
    bool IsSignLeft() const { return m_sign == 0 || m_sign == STORE_ICONS - 1; }

    static UiArtList s_signs[STORE_ICONS];

    MathSpring m_spring = {0.5f, 0, 1, 0};
    HandleOwner<HGrModel> m_glow;
    u32 m_sign = 0;
    bool m_isGlowing = false;
    bool m_isChecked = false;
};

UiArtList CTabBtn::s_signs[STORE_ICONS] = {
    UiArtList(STORE_ART_ICONS[0], UI_ART_COLORED), UiArtList(STORE_ART_ICONS[1], UI_ART_COLORED),
    UiArtList(STORE_ART_ICONS[2], UI_ART_COLORED), UiArtList(STORE_ART_ICONS[3], UI_ART_COLORED),
    UiArtList(STORE_ART_ICONS[4], UI_ART_COLORED),
};

}  // namespace

void CTabBtn::OnCreate(FrameParam text) {
    for (u32 sign = 0; sign < STORE_ICONS; ++sign)
        if (FrameTestStyles(Id(), STORE_TAB_CATEGORY_0 << sign)) m_sign = sign;
    const u32 styles = FRAME_STYLE_SIZED | CTLTEXT_STYLE_MIDDLE | (IsSignLeft() ? 0 : CTLTEXT_STYLE_RIGHT);
    const FrameId caption = FrameCreate(Id(), styles, CHILD_TEXT, CtlTextProc, text);
    CtlTextSetTextFlags(caption, GR_FONT_SHADOW);
    if (IsTab()) FrameSetTextStyle(caption, CONST_STYLE_HEADER_1);
    ShowState();
}

void CTabBtn::OnMeasure(FrameMsgMeasure & measure) {
    const Coord2f text = FrameCalcSize(Child(CHILD_TEXT), {0, 0});
    measure.size = {text.x + GAP + SIDE, std::max(SIDE, text.y)};
    SkipBase();
}

void CTabBtn::OnSize(const FrameMsgSize & size) {
    const f32 side = std::min(size.size.x, size.size.y) + GAP;
    FrameSetRect(Child(CHILD_TEXT), {IsSignLeft() ? side : 0, 0}, {size.size.x - side, size.size.y});
}

void CTabBtn::OnDraw(const FrameMsgDraw & draw) {
    constexpr u32 PALE = 0x8F8F8F8F;
    const f32 side = std::min(draw.size.x, draw.size.y), left = IsSignLeft() ? 0 : draw.size.x - side;
    const Rect2f rect = {left, draw.size.y - side, left + side, draw.size.y};
    const bool isEnabled = FrameIsEnabled(Id());
    if (draw.Has(FRAME_LAYER_BACKGROUND)) {
        HandleOwner<HGrModel> model;
        const StoreIcon sign = isEnabled && FrameHasMouseFocus(Id()) ? STORE_ICON_HOVERED
                               : isEnabled && m_isChecked && IsTab() ? STORE_ICON_CHOSEN
                                                                     : STORE_ICON_NORMAL;
        s_signs[m_sign].Draw(Id(), rect, sign, FRAME_LAYER_BACKGROUND, model.Out());
        if (!isEnabled && model) GrModelSetColor(model, PALE);
    }
    if (m_isGlowing && draw.Has(FRAME_LAYER_BACKGROUND_2)) {
        s_signs[m_sign].Draw(Id(), rect, STORE_ICON_GLOW, FRAME_LAYER_BACKGROUND_2, m_glow.Out());
        if (m_glow) GrModelSetAlpha(m_glow, 0);
    }
}

void CTabBtn::ShowState() {
    constexpr u32 DISABLED = 0xFF808080, NORMAL = 0xFFDCDCDC, HOT = 0xFFFFFFFF;
    CtlTextSetColor(Child(CHILD_TEXT), !FrameIsEnabled(Id())      ? DISABLED
                                       : FrameHasMouseFocus(Id()) ? HOT
                                                                  : NORMAL);
    FrameContentClear(Id());
}

void CTabBtn::Click() {
    m_isChecked = true;
    FrameContentClear(Id());
    StorePlayClick();
    Notify(BtnClicked{});
}

void CTabBtn::SetGlow(bool isGlowing) {
    if (std::exchange(m_isGlowing, isGlowing) == isGlowing) return;
    m_spring.value = m_spring.velocity = 0;
    m_spring.target = 1;
    if (m_isGlowing) {
        FrameSubscribe<FrameMsgBeforeRender>(Id());
    } else {
        FrameUnsubscribe<FrameMsgBeforeRender>(Id());
        m_glow.Close();
    }
    FrameContentClear(Id());
}

void CTabBtn::OnBeforeRender(const FrameMsgBeforeRender & render) {
    constexpr f32 HIGH = 0.9f, LOW = 0.1f;
    MathSmoothDamp(&m_spring, render.seconds);
    if (m_spring.target > 0 ? m_spring.value > HIGH : m_spring.value < LOW)
        m_spring.target = 1 - m_spring.target;
    if (m_glow) GrModelSetAlpha(m_glow, static_cast<u8>(std::clamp(m_spring.value, 0.0f, 1.0f) * 255));
}

void StoreTabBtnProc(const FrameMsg & msg) { UiCtlInstanceProc<CTabBtn>(msg); }
void StoreTabBtnClick(FrameId btn) { CtlCall(btn, &CTabBtn::Click); }
void StoreTabBtnSetGlow(FrameId btn, bool isGlowing) { CtlCall(btn, &CTabBtn::SetGlow, isGlowing); }
void StoreTabBtnSetChecked(FrameId btn, bool isChecked) { CtlCall(btn, &CTabBtn::SetChecked, isChecked); }

// --- a badge ------------------------------------------------------------------------------------------------

namespace {
class CBadge final : public UiCtlInstance {
private:
    static constexpr f32 SIDE = 128;

    void OnCreate(FrameParam isOther) override {
        constexpr TextId TEXT_NEW{88096}, TEXT_REDUCED{80522};
        const FrameId text = FrameCreate(Id(), CTLTEXT_STYLE_CENTRE | CTLTEXT_STYLE_MIDDLE, 0, CtlTextProc,
                                         TextEncode(isOther ? TEXT_REDUCED : TEXT_NEW));
        CtlTextSetTextFlags(text, GR_FONT_OUTLINE);
    }
    void OnMeasure(FrameMsgMeasure & measure) override {
        measure.size = {SIDE, SIDE};
        SkipBase();
    }
    void OnSize(const FrameMsgSize & size) override {
        constexpr f32 MARGIN = 5;
        FrameSetRect(Child(0), {MARGIN, MARGIN}, {size.size.x - 2 * MARGIN, size.size.y - 2 * MARGIN});
    }
    void OnDraw(const FrameMsgDraw & draw) override {
        if (draw.Has(FRAME_LAYER_BACKGROUND))
            UiArtDraw(Id(), draw.client, STORE_ART_BADGE, FRAME_LAYER_BACKGROUND);
    }
};
}  // namespace

void StoreCaptionBadgeProc(const FrameMsg & msg) { UiCtlInstanceProc<CBadge>(msg); }

// --- a picture on its way into the cart ------------------------------------------------------------------------

namespace {
class CFlyingPicture final : public UiCtlInstance {
private:
    void OnCreate(FrameParam flight) override;
    void OnDraw(const FrameMsgDraw & draw) override;
    void OnBeforeRender(const FrameMsgBeforeRender & render) override;
    void Place();

    StoreFlight m_flight = {};
    MathSpring m_way = {0.25f, 0, 1, 0};
};
}  // namespace

void CFlyingPicture::OnCreate(FrameParam flight) {
    if (!VERIFY(flight.Is<StoreFlight>())) return;
    m_flight = *flight.As<StoreFlight>();
    FrameIgnoreMouse(Id());
    FrameSubscribe<FrameMsgBeforeRender>(Id());
    Place();
}

void CFlyingPicture::OnDraw(const FrameMsgDraw & draw) {
    constexpr Coord2u DIMS = {256, 256};
    if (m_flight.file && draw.Has(FRAME_LAYER_IMAGE))
        UiArtDraw(Id(), draw.client, SkinWhole(m_flight.file, DIMS), FRAME_LAYER_IMAGE);
}

// In a loop, ever smaller.
void CFlyingPicture::Place() {
    const f32 share = m_way.value, turn = 2 * std::numbers::pi_v<f32> * share;
    const auto between = [=](f32 start, f32 end) { return start + (end - start) * share; };
    const f32 aside = std::sin(turn) / 2;
    FrameSetRect(Id(),
                 {between(m_flight.start.x, m_flight.end.x) - aside * m_flight.startSize.x,
                  between(m_flight.start.y, m_flight.end.y) + aside * m_flight.startSize.y},
                 {std::max(1.0f, between(m_flight.startSize.x, m_flight.endSize.x)),
                  std::max(1.0f, between(m_flight.startSize.y, m_flight.endSize.y))});
}

void CFlyingPicture::OnBeforeRender(const FrameMsgBeforeRender & render) {
    constexpr f32 THERE = 0.98f, FADE = 0.25f;
    MathSmoothDamp(&m_way, render.seconds);
    Place();
    if (m_way.value < THERE) return;
    FrameUnsubscribe<FrameMsgBeforeRender>(Id());
    FrameFadeOpacity(Id(), 1, 0, FADE);
}

void StoreFlyingPictureProc(const FrameMsg & msg) { UiCtlInstanceProc<CFlyingPicture>(msg); }

// --- what a purchase costs ---------------------------------------------------------------------------------------

namespace {
class CTotals final : public UiCtlLayoutPanel {
public:
    void Set(const GcShopTotals & totals);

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
    static constexpr u32 LABELS = ArrayLength(ROWS);  // child codes: amounts first

    void OnCreate(FrameParam) override;
};
}  // namespace

void CTotals::OnCreate(FrameParam) {
    const f32 gap = FrameGetFontHeight(Id()) / 2;
    m_layout.BeginColumn().SetMargins({gap, gap, gap, gap});
    for (u32 row = 0; row < LABELS; ++row) {
        const u32 hidden = ROWS[row].isAlwaysShown ? 0 : FRAME_STYLE_HIDDEN;
        FrameCreate(Id(), hidden | FRAME_STYLE_SIZED | CTLTEXT_STYLE_RIGHT, row, CtlTextProc);
        FrameCreate(Id(), hidden | FRAME_STYLE_SIZED, LABELS + row, CtlTextProc, TextEncode(ROWS[row].label));
        m_layout.BeginRow(CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_TOP);
        m_layout.AddFrame(row, CTLLAYOUT_RIGHT, CTLLAYOUT_TOP).SetMargins({gap, gap, 0, 0});
        m_layout.AddFrame(LABELS + row, CTLLAYOUT_LEFT, CTLLAYOUT_TOP);
        m_layout.End();
    }
    m_layout.End();
}

void CTotals::Set(const GcShopTotals & totals) {
    for (u32 row = 0; row < LABELS; ++row) {
        const f32 amount = totals.*ROWS[row].amount;
        const bool isShown = ROWS[row].isAlwaysShown || amount > 0;
        CtlTextSetCodedText(Child(row), StorePriceFormat(totals.currency, amount));
        FrameShow(Child(row), isShown);
        FrameShow(Child(LABELS + row), isShown);
    }
}

void StoreTotalsProc(const FrameMsg & msg) { UiCtlInstanceProc<CTotals>(msg); }
void StoreTotalsSet(FrameId totals, const GcShopTotals & amounts) { CtlCall(totals, &CTotals::Set, amounts); }

// --- a line that says whether something is right ------------------------------------------------------------------

namespace {
class CErrorLine final : public UiCtlInstance {
public:
    void Set(bool isWrong) {
        CtlImageListSetIndex(Child(CHILD_MARK), isWrong ? SKIN_MARK_CROSS : SKIN_MARK_TICK);
    }
    static void OnClassInit() { s_marks.Open(); }
    static void OnClassShutdown() { s_marks.Close(); }

private:
    enum : u32 {
        CHILD_MARK,
        CHILD_TEXT,
    };
    static constexpr f32 SIDE = 32;

    void OnCreate(FrameParam text) override {
        const CtlListImage mark = {s_marks.Get(), SKIN_MARK_TICK};
        FrameCreate(Id(), 0, CHILD_MARK, CtlImageListProc, &mark);
        FrameCreate(Id(), FRAME_STYLE_SIZE_PARENT | CTLTEXT_STYLE_MIDDLE, CHILD_TEXT, CtlTextProc, text);
    }
    f32 TextStart() const { return SIDE + FrameGetFontHeight(Id()) / 2; }
    void OnMeasure(FrameMsgMeasure & measure) override {
        const f32 room = measure.limit.x ? std::max(1.0f, measure.limit.x - TextStart()) : 0;
        const Coord2f text = FrameCalcSize(Child(CHILD_TEXT), {room, 0});
        measure.size = {TextStart() + text.x, std::max(SIDE, text.y)};
        SkipBase();
    }
    void OnSize(const FrameMsgSize & size) override {
        FrameSetRect(Child(CHILD_MARK), {0, size.size.y - SIDE}, {SIDE, SIDE});
        FrameSetRect(Child(CHILD_TEXT), {TextStart(), 0},
                     {std::max(1.0f, size.size.x - TextStart()), size.size.y});
    }

    static UiArtList s_marks;
};
UiArtList CErrorLine::s_marks(SKIN_MARK);
}  // namespace

void StoreErrorLineProc(const FrameMsg & msg) { UiCtlInstanceProc<CErrorLine>(msg); }
void StoreErrorLineSet(FrameId line, bool isWrong) { CtlCall(line, &CErrorLine::Set, isWrong); }
