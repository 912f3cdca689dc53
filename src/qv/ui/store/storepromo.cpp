/*
 * Shows a page with a picture, lines of text and an enter button, and sends a notification when
 * that button is pressed. One table holds the texts, and its order fixes their child codes, which
 * creation, layout and press handling rely on. Creation picks the wording for the cart's currency.
 * Sizing and drawing then both work in units of the page's width, so the children stay on the
 * artwork. Y grows upward, so the button lies in the lower strip and the picture above it.
 */
#include "qv/ui/store/storepromo.h"
#include "base/archive/filepath.h"
#include "base/rtl/owner.h"
#include "engine/controls/ctlimg.h"
#include "engine/controls/ctltext.h"
#include "engine/frame/draw/frmodel.h"
#include "engine/gr/fnt/grfont.h"
#include "qv/const/consttext.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/store/storeart.h"
#include "qv/ui/store/storecontrols.h"
#include "qv/ui/uiart.h"
#include <algorithm>

namespace {

class CPromoPage final : public UiCtlInstance {
private:
    enum ChildCode : u32 {
        CHILD_IMAGE,
        CHILD_BULLETS,  // four
        CHILD_ENTER = 5,
        CHILD_HEADLINE,
        CHILD_PRICE,
        CHILD_LINES,  // this and the following ones are beside the image
    };
    void OnCreate(FrameParam) override;
    void OnSize(const FrameMsgSize & msg) override;
    void OnDraw(const FrameMsgDraw & draw) override;
    void OnMouseDown(const FrameMsgMouseDown & mouse) override;
    void LayOutLines(const Rect2f & area, f32 unit);
};

struct Line {
    TextId texts[SHOP_CURRENCIES];  // unknown currency, dollars, euros, pounds
    u32 styles = 0;
    u32 textStyle = CONST_STYLE_BODY;
    bool isHighlighted = false;
};
constexpr TextId MakeTextId(u32 id) { return TextId{id}; }
// The style arguments come in the opposite order to the fields of Line, where styles stands before
// textStyle. Rows of LINES written out in braces follow the fields.
constexpr Line LineForAllCurrencies(u32 textId, u32 textStyle = CONST_STYLE_BODY, u32 styles = 0) {
    return {
        {MakeTextId(textId), MakeTextId(textId), MakeTextId(textId), MakeTextId(textId)}, styles, textStyle};
}
constexpr Line HighlightedHeading(u32 textId) {
    Line line = LineForAllCurrencies(textId, CONST_STYLE_HEADER_1);
    line.isHighlighted = true;
    return line;
}

}  // namespace

// A text's child code is its index plus 5, so LINES and ChildCode must keep the same order: index
// 0 is CHILD_ENTER, 1 CHILD_HEADLINE, 2 CHILD_PRICE, and index 3 gives 8, CHILD_LINES.
static constexpr u32 CHILD_FIRST_TEXT = 5;  // the child code of LINES[0]
static constexpr Line LINES[] = {
    LineForAllCurrencies(63737, CONST_STYLE_HEADER_2, CTLTEXT_STYLE_CENTRE | CTLTEXT_STYLE_MIDDLE),
    LineForAllCurrencies(75236, CONST_STYLE_BANNER_SUB, CTLTEXT_STYLE_CENTRE),
    {{MakeTextId(75240), MakeTextId(75240), MakeTextId(75241), MakeTextId(75242)},
     CTLTEXT_STYLE_CENTRE,
     CONST_STYLE_HEADER_1},
    LineForAllCurrencies(63494),
    LineForAllCurrencies(63611),
    LineForAllCurrencies(63728),
    LineForAllCurrencies(63729),
    LineForAllCurrencies(63438, CONST_STYLE_HEADER_1),
    {{MakeTextId(63731), MakeTextId(63731), MakeTextId(63732), MakeTextId(63733)}},
    HighlightedHeading(63730),
    LineForAllCurrencies(63736),
    HighlightedHeading(63735),
};

// Adds the highlight in the background layer, then passes the message on. The base procedure must
// get every message, or the text itself would stop working.
static void HighlightProc(const FrameMsg & msg) {
    // Without the image's transparent edges: 3 rows above, 3 below.
    constexpr FrameUvRect MIRRORED = {{1, 3.0f / 64}, {-1, 58.0f / 64}};
    if (msg.id == FrameMsgDraw::ID && msg.Data<FrameMsgDraw>().Has(FRAME_LAYER_BACKGROUND)) {
        // A quarter of the font height is added below and above: a font height of 20 makes the
        // highlight 10 higher than the text's rectangle.
        const f32 margin = FrameGetFontHeight(msg.frame) / 4;
        const FilePath file(STORE_ART_HIGHLIGHT.file);
        const HandleOwner<HGrMaterial> material = FrameArtMaterial({file, STORE_ART_HIGHLIGHT.dims});
        if (material)
            FrameContentAddMaterial(msg.frame,
                                    MathRectAdd(msg.Data<FrameMsgDraw>().outerRect, {0, -margin, 0, margin}),
                                    material, MIRRORED, FRAME_LAYER_BACKGROUND);
    }
    FrameCallBaseProc(msg);
}

void CPromoPage::OnCreate(FrameParam) {
    constexpr u32 BULLET_COUNT = 4;
    StoreImageCreate(Id(), CHILD_IMAGE, STORE_ART_PROMO_IMAGE);
    for (u32 i = 0; i < BULLET_COUNT; ++i) StoreImageCreate(Id(), CHILD_BULLETS + i, STORE_ART_PROMO_BULLET);
    const StoreCart * cart = StoreGetCart();
    // Without a cart the index is 0, for which LINES repeats the dollar texts. It is used
    // directly, so a currency must be below SHOP_CURRENCIES.
    const u32 currency = cart ? cart->GetCurrency() : 0;
    for (u32 i = 0; i < ArrayLength(LINES); ++i) {
        const FrameId text =
            FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT | LINES[i].styles, CHILD_FIRST_TEXT + i,
                        CtlTextProc, TextEncode(LINES[i].texts[currency]));
        FrameSetTextStyle(text, LINES[i].textStyle);
        CtlTextSetColor(text, UI_WHITE);
        CtlTextSetTextFlags(text, GR_FONT_SHADOW);
        if (LINES[i].isHighlighted) FrameSubclass(text, HighlightProc);
    }
    FrameSubclass(Child(CHILD_ENTER), StoreHoverFrameProc);
    // The button reacts to hovering alone; the page handles presses in OnMouseDown.
    FrameSetMouseFlags(Child(CHILD_ENTER), FRAME_MOUSE_HOVER,
                       static_cast<FrameMouseBits>(~FRAME_MOUSE_HOVER));
    FrameSubclass(Id(), StorePanelProc);
}

// --- layout: in units of 1/1024 of the page's width, so that the children fit the artwork -------------------------------

static constexpr f32 PAGE_WIDTH_UNITS = 1024, STRIP_UNITS = 256, BAND_UNITS = 24;

void CPromoPage::OnSize(const FrameMsgSize & msg) {
    constexpr f32 IMAGE_UNITS = 256, MARGIN = 28;
    constexpr f32 HEADLINE_WIDTH = 364, PRICE_WIDTH = 319;
    const f32 unit = msg.size.x / PAGE_WIDTH_UNITS, top = msg.size.y,
              bottom = (STRIP_UNITS + BAND_UNITS) * unit;
    const auto setRect = [&](u32 child, f32 x, f32 y, f32 width, f32 height) {
        FrameSetRect(Child(child), {x * unit, y * unit}, {width * unit, height * unit});
    };
    // x, y, width and height in units
    setRect(CHILD_ENTER, 720, 179, 220, 34);
    // The height depends on how the text wraps at this width. It is divided by unit because
    // setRect multiplies it again.
    const f32 headlineHeight = FrameCalcSize(Child(CHILD_HEADLINE), {.x = HEADLINE_WIDTH * unit}).y / unit;
    setRect(CHILD_HEADLINE, MARGIN, 150, HEADLINE_WIDTH, headlineHeight);
    const f32 priceHeight = FrameCalcSize(Child(CHILD_PRICE), {.x = PRICE_WIDTH * unit}).y / unit;
    setRect(CHILD_PRICE, 675, 40, PRICE_WIDTH, priceHeight);
    // The image is square and shrinks on low pages. At width 1024, a height of 600 leaves 600 -
    // 280 - 56 = 264, so it keeps 256; a height of 500 leaves 164. The limit of 1 keeps the size
    // positive when no room is left.
    const f32 imageSize = std::max(1.0f, std::min(IMAGE_UNITS * unit, top - bottom - 2 * MARGIN * unit));
    FrameSetRect(Child(CHILD_IMAGE), {MARGIN * unit, (top + bottom - imageSize) / 2}, {imageSize, imageSize});
    LayOutLines({(2 * MARGIN * unit) + imageSize, bottom, msg.size.x - MARGIN * unit, top}, unit);
}

void CPromoPage::LayOutLines(const Rect2f & area, f32 unit) {
    constexpr f32 MAX_BULLET_SIZE = 32, INDENT = 44, MIN_BULLET_SIZE = 16, BULLET_HEIGHT_FRACTION = 0.8f;
    // The offsets follow LINES, while this table alone decides the order on the page. Each true
    // entry takes the next bullet code, so there may be four at most: a fifth would reach code 5
    // and move the enter button.
    static constexpr struct {
        u32 child;
        bool hasBullet;
    } LINE_ORDER[] = {// from top to bottom
                      {CHILD_LINES + 4, false}, {CHILD_LINES, true},      {CHILD_LINES + 1, true},
                      {CHILD_LINES + 2, true},  {CHILD_LINES + 3, true},  {CHILD_LINES + 6, false},
                      {CHILD_LINES + 5, false}, {CHILD_LINES + 8, false}, {CHILD_LINES + 7, false}};
    // Nine rows divide the height by ten, which leaves a full row height outside the first and
    // last middle. An area 320 high gives rows of 32 and bullets of 25.6.
    const f32 rowHeight =
        std::max(1.0f, (area.y1 - area.y0) / (static_cast<f32>(ArrayLength(LINE_ORDER)) + 1));
    const f32 bulletSize = std::clamp(rowHeight * BULLET_HEIGHT_FRACTION, MIN_BULLET_SIZE, MAX_BULLET_SIZE);
    f32 middleY = area.y1 - rowHeight;
    u32 nextBullet = CHILD_BULLETS;
    for (const auto & line : LINE_ORDER) {
        const f32 left = area.x0 + (line.hasBullet ? INDENT * unit : 0),
                  width = std::max(1.0f, area.x1 - left);
        const f32 height = FrameCalcSize(Child(line.child), {.x = width}).y;
        FrameSetRect(Child(line.child), {left, middleY - height / 2}, {width, height});
        if (line.hasBullet)
            FrameSetRect(Child(nextBullet++), {area.x0, middleY - bulletSize / 2}, {bulletSize, bulletSize});
        middleY -= rowHeight;
    }
}

void CPromoPage::OnDraw(const FrameMsgDraw & draw) {
    constexpr FrameArtRegion USED_REGION = {{0, 0}, {32, 24}};
    if (!draw.Has(FRAME_LAYER_BACKGROUND_3)) return;
    const f32 width = draw.size.x, unit = width / PAGE_WIDTH_UNITS, stripTop = STRIP_UNITS * unit,
              bandTop = stripTop + BAND_UNITS * unit;
    UiArtDraw(Id(), {0, 0, width, stripTop}, STORE_ART_PROMO_STRIP, FRAME_LAYER_BACKGROUND_3);
    UiArtDrawPart(Id(), {0, stripTop, width, bandTop}, STORE_ART_BAND, USED_REGION, FRAME_LAYER_BACKGROUND_3);
    // On a page no higher than strip and band together, the background's rectangle would be empty
    // or upside down.
    if (draw.size.y > bandTop)
        UiArtDraw(Id(), {0, bandTop, width, draw.size.y}, STORE_ART_PROMO_BACKGROUND,
                  FRAME_LAYER_BACKGROUND_3);
}

// A left press anywhere on the page makes the click sound, but only one inside the button
// notifies.
void CPromoPage::OnMouseDown(const FrameMsgMouseDown & mouse) {
    if (mouse.button != FRAME_BUTTON_LEFT) return;
    StorePlayClick();
    const FrameGeometry enterButton = FrameGetGeometry(Child(CHILD_ENTER));
    // Relative to the button, the point is inside from 0 up to but not including the size: with a
    // unit of 1, x = 720 counts and x = 940 does not.
    const Coord2f pointInButton = {mouse.point.x - enterButton.position.x,
                                   mouse.point.y - enterButton.position.y};
    if (pointInButton.x >= 0 && pointInButton.y >= 0 && pointInButton.x < enterButton.size.x &&
        pointInButton.y < enterButton.size.y)
        Notify(BtnClicked{});
}

void StorePromoProc(const FrameMsg & msg) { UiCtlInstanceProc<CPromoPage>(msg); }
