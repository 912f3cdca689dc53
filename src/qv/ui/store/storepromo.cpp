#include "qv/ui/store/storepromo.h"
#include "base/archive/filepath.h"
#include "base/rtl/owner.h"
#include "engine/controls/ctlimg.h"
#include "engine/controls/ctltext.h"
#include "engine/frame/draw/frmodel.h"
#include "engine/gr/fnt/grfont.h"
#include "qv/const/consttext.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/store/storeart.h"
#include "qv/ui/store/storecontrols.h"
#include "qv/ui/uiart.h"
#include <algorithm>

namespace {

class CPromo final : public UiCtlInstance {
private:
    enum ChildCode : u32 {
        CHILD_PICTURE,
        CHILD_BULLETS,  // four of them
        CHILD_ENTER = 5,
        CHILD_HEADLINE,
        CHILD_PRICE,
        CHILD_LINES,  // from here on beside the picture
    };
    void OnCreate(FrameParam) override;
    void OnSize(const FrameMsgSize & size) override;
    void OnDraw(const FrameMsgDraw & draw) override;
    void OnMouseDown(const FrameMsgMouseDown & mouse) override;
    void PlaceLines(const Rect2f & room, f32 unit);
};

struct Line {
    TextId texts[SHOP_CURRENCIES];
    u32 styles = 0;
    u32 textStyle = CONST_STYLE_BODY;
    bool isMarked = false;  // by a light behind it
};
constexpr TextId Text(u32 id) { return TextId{id}; }
constexpr Line One(u32 id, u32 textStyle = CONST_STYLE_BODY, u32 styles = 0, bool isMarked = false) {
    return {{Text(id), Text(id), Text(id), Text(id)}, styles, textStyle, isMarked};
}

}  // namespace

static constexpr u32 FIRST_LINE = 5;  // its child code
static constexpr Line LINES[] = {
    One(63737, CONST_STYLE_HEADER_2, CTLTEXT_STYLE_CENTRE | CTLTEXT_STYLE_MIDDLE),
    One(75236, CONST_STYLE_BANNER_SUB, CTLTEXT_STYLE_CENTRE),
    {{Text(75240), Text(75240), Text(75241), Text(75242)}, CTLTEXT_STYLE_CENTRE, CONST_STYLE_HEADER_1},
    One(63494),
    One(63611),
    One(63728),
    One(63729),
    One(63438, CONST_STYLE_HEADER_1),
    {{Text(63731), Text(63731), Text(63732), Text(63733)}},
    One(63730, CONST_STYLE_HEADER_1, 0, true),
    One(63736),
    One(63735, CONST_STYLE_HEADER_1, 0, true),
};

static void MarkProc(const FrameMsg & msg) {
    constexpr FrameUvRect MIRRORED = {{1, 3.0f / 64}, {-1, 58.0f / 64}};
    if (msg.id == FrameMsgDraw::ID && msg.Data<FrameMsgDraw>().Has(FRAME_LAYER_BACKGROUND)) {
        const f32 around = FrameGetFontHeight(msg.frame) / 4;
        const FilePath file(STORE_ART_HIGHLIGHT.file);
        const HandleOwner<HGrMaterial> material = FrameArtMaterial({file, STORE_ART_HIGHLIGHT.dims});
        if (material)
            FrameContentAddMaterial(msg.frame,
                                    MathRectAdd(msg.Data<FrameMsgDraw>().outer, {0, -around, 0, around}),
                                    material, MIRRORED, FRAME_LAYER_BACKGROUND);
    }
    FrameCallBaseProc(msg);
}

void CPromo::OnCreate(FrameParam) {
    constexpr u32 WHITE = 0xFFFFFFFF, BULLETS = 4;
    StoreImageCreate(Id(), CHILD_PICTURE, STORE_ART_PROMO_IMAGE);
    for (u32 i = 0; i < BULLETS; ++i) StoreImageCreate(Id(), CHILD_BULLETS + i, STORE_ART_PROMO_BULLET);
    const StoreCart * cart = StoreGetCart();
    const u32 currency = cart ? cart->GetCurrency() : 0;
    for (u32 i = 0; i < ArrayLength(LINES); ++i) {
        const FrameId text = FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT | LINES[i].styles, FIRST_LINE + i,
                                         CtlTextProc, TextEncode(LINES[i].texts[currency]));
        FrameSetTextStyle(text, LINES[i].textStyle);
        CtlTextSetColor(text, WHITE);
        CtlTextSetTextFlags(text, GR_FONT_SHADOW);
        if (LINES[i].isMarked) FrameSubclass(text, MarkProc);
    }
    FrameSubclass(Child(CHILD_ENTER), StoreHoverFrameProc);
    FrameSetMouseFlags(Child(CHILD_ENTER), FRAME_MOUSE_HOVER,
                       static_cast<FrameMouseBits>(~FRAME_MOUSE_HOVER));
    FrameSubclass(Id(), StorePanelProc);
}

// --- where everything lies: in parts of the page's width, so that it stays on its artwork -----------------------------

static constexpr f32 UNITS = 1024, STRIP = 256, BAND = 24;

void CPromo::OnSize(const FrameMsgSize & size) {
    constexpr f32 PICTURE = 256, LEFT = 28;
    const f32 unit = size.size.x / UNITS, top = size.size.y, bottom = (STRIP + BAND) * unit;
    const auto place = [&](u32 child, f32 x, f32 y, f32 width, f32 height) {
        FrameSetRect(Child(child), {x * unit, y * unit}, {width * unit, height * unit});
    };
    place(CHILD_ENTER, 720, 179, 220, 34);
    const f32 headline = FrameCalcSize(Child(CHILD_HEADLINE), {364 * unit, 0}).y / unit;
    place(CHILD_HEADLINE, LEFT, 150, 364, headline);
    const f32 price = FrameCalcSize(Child(CHILD_PRICE), {319 * unit, 0}).y / unit;
    place(CHILD_PRICE, 675, 40, 319, price);
    const f32 side = std::max(1.0f, std::min(PICTURE * unit, top - bottom - 2 * LEFT * unit));
    FrameSetRect(Child(CHILD_PICTURE), {LEFT * unit, (top + bottom - side) / 2}, {side, side});
    PlaceLines({(2 * LEFT * unit) + side, bottom, size.size.x - LEFT * unit, top}, unit);
}

void CPromo::PlaceLines(const Rect2f & room, f32 unit) {
    constexpr f32 BULLET = 32, INDENT = 44, LEAST = 16;
    static constexpr struct {
        u32 child;
        bool hasBullet;
    } ORDER[] = {{12, false}, {8, true},   {9, true},   {10, true}, {11, true},
                 {14, false}, {13, false}, {16, false}, {15, false}};
    const f32 row = std::max(1.0f, (room.y1 - room.y0) / (static_cast<f32>(ArrayLength(ORDER)) + 1));
    const f32 bullet = std::clamp(row * 0.8f, LEAST, BULLET);
    f32 middle = room.y1 - row;
    u32 bullets = CHILD_BULLETS;
    for (const auto & line : ORDER) {
        const f32 left = room.x0 + (line.hasBullet ? INDENT * unit : 0),
                  width = std::max(1.0f, room.x1 - left);
        const f32 height = FrameCalcSize(Child(line.child), {width, 0}).y;
        FrameSetRect(Child(line.child), {left, middle - height / 2}, {width, height});
        if (line.hasBullet) FrameSetRect(Child(bullets++), {room.x0, middle - bullet / 2}, {bullet, bullet});
        middle -= row;
    }
}

void CPromo::OnDraw(const FrameMsgDraw & draw) {
    constexpr FrameArtRegion PART = {{0, 0}, {32, 24}};
    if (!draw.Has(FRAME_LAYER_BACKGROUND_3)) return;
    const f32 width = draw.size.x, unit = width / UNITS, strip = STRIP * unit, band = strip + BAND * unit;
    UiArtDraw(Id(), {0, 0, width, strip}, STORE_ART_PROMO_STRIP, FRAME_LAYER_BACKGROUND_3);
    UiArtDrawPart(Id(), {0, strip, width, band}, STORE_ART_BAND, PART, FRAME_LAYER_BACKGROUND_3);
    if (draw.size.y > band)
        UiArtDraw(Id(), {0, band, width, draw.size.y}, STORE_ART_PROMO_BACKGROUND, FRAME_LAYER_BACKGROUND_3);
}

void CPromo::OnMouseDown(const FrameMsgMouseDown & mouse) {
    if (mouse.button != FRAME_BUTTON_LEFT) return;
    StorePlayClick();
    const FrameGeometry enter = FrameGetGeometry(Child(CHILD_ENTER));
    const Coord2f at = {mouse.point.x - enter.position.x, mouse.point.y - enter.position.y};
    if (at.x >= 0 && at.y >= 0 && at.x < enter.size.x && at.y < enter.size.y) Notify(BtnClicked{});
}

void StorePromoProc(const FrameMsg & msg) { UiCtlInstanceProc<CPromo>(msg); }
