// Paying by phone, for one product, in one of two countries. The player chooses where he lives; then that country's page
// slides in with the server's terms, and takes his number.
#include "base/rtl/owner.h"
#include "base/rtl/product.h"
#include "base/rtl/str.h"
#include "engine/controls/ctlimg.h"
#include "engine/controls/view/ctltextml.h"
#include "qv/const/consttext.h"
#include "qv/ui/controls/edit/uictledit.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictldlg.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictltext.h"
#include "qv/ui/store/checkout/checkout.h"
#include "qv/ui/store/checkout/paywait.h"
#include "qv/ui/store/storecontrols.h"
#include "qv/ui/uiapi.h"
#include <algorithm>
#include <string>

namespace {

constexpr u32 COUNTRIES_SOLD = 2, NO_COUNTRY = COUNTRIES_SOLD;
constexpr u32 COUNTRY_FIRST = 0, COUNTRY_SECOND = 1;

// --- a country to choose --------------------------------------------------------------------------------------

class CTile final : public UiCtlInstance {
public:
    void SetPrice(const StorePrice & price) { StorePriceTextSet(Child(CHILD_PRICE), price); }

private:
    enum ChildCode : u32 {
        CHILD_PICTURE,
        CHILD_NAME,
        CHILD_PRICE,
    };
    void OnCreate(FrameParam country) override {
        constexpr u32 PICTURES[COUNTRIES_SOLD] = {329731, 329733};
        constexpr TextId NAMES[COUNTRIES_SOLD] = {TextId{71949}, TextId{71950}};
        if (!VERIFY(country.Is<u32>())) return;
        const u32 index = *country.As<u32>();
        StoreImageCreate(Id(), CHILD_PICTURE, PICTURES[index], {128, 128});
        FrameCreate(Id(), CTLTEXT_STYLE_CENTRE, CHILD_NAME, CtlTextProc, TextEncode(NAMES[index]));
        FrameCreate(Id(), 0, CHILD_PRICE, StorePriceTextProc);
    }
    void OnSize(const FrameMsgSize & size) override {
        constexpr f32 PICTURE = 128, LINE = 22;
        FrameSetRect(Child(CHILD_PICTURE), {(size.size.x - PICTURE) / 2, size.size.y - PICTURE},
                     {PICTURE, PICTURE});
        FrameSetRect(Child(CHILD_NAME), {0, size.size.y - PICTURE - LINE}, {size.size.x, LINE});
        const Coord2f price = FrameCalcSize(Child(CHILD_PRICE), {0, 0});
        FrameSetRect(Child(CHILD_PRICE),
                     {(size.size.x - price.x) / 2, size.size.y - PICTURE - LINE - price.y}, price);
    }
    void OnMouseDown(const FrameMsgMouseDown & mouse) override {
        if (mouse.button != FRAME_BUTTON_LEFT) return;
        StorePlayClick();
        Notify(BtnClicked{});
    }
};

// --- how it is done, in six steps -----------------------------------------------------------------------------

class CSteps final : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = UiCtlDlgProc; }

private:
    static constexpr u32 STEPS = 6, TEXTS = 7, CHILD_CLOSE = 14;  // child codes: pictures from 0 on

    void OnCreate(FrameParam what) override {
        constexpr TextId NAMES[STEPS] = {TextId{63377}, TextId{63426}, TextId{63427},
                                         TextId{63433}, TextId{63434}, TextId{63435}};
        constexpr u32 STRIP = 327195;
        constexpr f32 WIDTH = 83.0f / 512, HEIGHT = 60.0f / 64;
        constexpr TextId TEXT_CLOSE{40};
        for (u32 i = 0; i < STEPS; ++i) {
            StoreImageCreate(Id(), i, STRIP, {83, 60}, {{WIDTH * static_cast<f32>(i), 0}, {WIDTH, HEIGHT}});
            FrameCreate(Id(), 0, TEXTS + i, CtlTextMlProc,
                        TextEncode(NAMES[i], {{TEXT_STR1, what.As<char16_t>()}}));
        }
        FrameCreate(Id(), CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_CANCEL | CTLBTN_STYLE_DEFAULT, CHILD_CLOSE,
                    UiCtlBtnProc, TextEncode(TEXT_CLOSE), u"BtnClose");
        HandleChild(CHILD_CLOSE, &CSteps::End);
    }
    void End() {
        constexpr f32 FADE = 0.25f;
        StorePlayClick();
        FrameFadeOpacity(Id(), 1, 0, FADE, FRAME_FADE_DESTROY);
    }
    static constexpr f32 COLUMN = 150, ROW = 142, PICTURE = 60, BOTTOM = 40, GAP = 8;
    void OnMeasure(FrameMsgMeasure & measure) override {
        measure.size = {3 * COLUMN + 4 * GAP, 2 * ROW + BOTTOM};
        SkipBase();
    }
    void OnSize(const FrameMsgSize & size) override {
        constexpr f32 PICTURE_WIDTH = 83, BTN = 100, BTN_HEIGHT = 28;
        for (u32 i = 0; i < STEPS; ++i) {
            const f32 x = GAP + static_cast<f32>(i % 3) * (COLUMN + GAP);
            const f32 top = size.size.y - static_cast<f32>(i / 3) * ROW - GAP;
            FrameSetRect(Child(i), {x + (COLUMN - PICTURE_WIDTH) / 2, top - PICTURE},
                         {PICTURE_WIDTH, PICTURE});
            FrameSetRect(Child(TEXTS + i), {x, top - ROW + GAP}, {COLUMN, ROW - PICTURE - 2 * GAP});
        }
        FrameSetRect(Child(CHILD_CLOSE), {(size.size.x - BTN) / 2, GAP}, {BTN, BTN_HEIGHT});
    }
};

// --- a country's page -----------------------------------------------------------------------------------------

struct PhoneTyped {
    const char16_t * phone;
};

class CEntry final : public UiCtlInstance {
public:
    static constexpr Coord2f SIZE = {575, 406};
    void Show(const GcShopPhoneQuote & quote);
    void SetPrice(const StorePrice & price);

private:
    enum ChildCode : u32 {
        CHILD_PAY,
        CHILD_PICTURE = 3,
        CHILD_SIGN,
        CHILD_SIGN_2,
        CHILD_PHONE,
        CHILD_PRICE,
        CHILD_NAME,
        CHILD_TERMS,
        CHILD_HOW,
        CHILD_LINES,  // two
        CHILD_LINKS = CHILD_LINES + 2,
        CHILD_STEPS = 17,
    };
    static constexpr u32 LINES = 2, LINKS = 3;

    void OnCreate(FrameParam country) override;
    void OnSize(const FrameMsgSize & size) override;
    void OnNotify(const FrameNotifyMsg & notify) override;
    void Reset();
    void Pay();
    void Explain();
    void Open(u32 link);
    void FollowPhone() { FrameEnable(Child(CHILD_PAY), CtlEditGetTextLength(Child(CHILD_PHONE)) != 0); }

    u32 m_country = COUNTRY_FIRST;
    u32 m_quoted = COUNTRY_FIRST;  // the one that the server speaks of
    std::u16string m_instruction;  // quoted
};

}  // namespace

void CEntry::OnCreate(FrameParam country) {
    constexpr TextId TEXT_PAY{31}, TEXT_HOW{63256},
        TEXT_LINES[LINES] = {TextId{78153}, TextId{63046}},
        TEXT_LINKS[LINKS] = {TextId{63437}, TextId{68152}, TextId{63436}};
    if (!VERIFY(country.Is<u32>())) return;
    m_country = *country.As<u32>();
    StoreImageCreate(Id(), CHILD_PICTURE, 329739, {128, 128});
    StoreImageCreate(Id(), CHILD_SIGN, 329737, {222, 27}, {{0, 0}, {0.8671875f, 0.84375f}});
    StoreImageCreate(Id(), CHILD_SIGN_2, 329735, {128, 44}, {{0, 0}, {1, 0.6875f}});
    FrameCreate(Id(), CTL_EDIT_STYLE_NUMERIC, CHILD_PHONE, UiCtlEditProc, nullptr, u"Phone");
    CtlEditSetMaxChars(Child(CHILD_PHONE), SHOP_PHONE_CHARS);
    FrameCreate(Id(), CTLBTN_STYLE_PLAIN, CHILD_PAY, UiCtlBtnProc, TextEncode(TEXT_PAY), u"BtnPay");
    FrameCreate(Id(), 0, CHILD_PRICE, StorePriceTextProc);
    for (const u32 text : {CHILD_NAME, CHILD_TERMS}) FrameCreate(Id(), 0, text, CtlTextMlProc);
    FrameCreate(Id(), 0, CHILD_HOW, CtlTextMlProc, TextEncode(TEXT_HOW));
    for (u32 i = 0; i < LINES; ++i)
        FrameCreate(Id(), 0, CHILD_LINES + i, CtlTextMlProc, TextEncode(TEXT_LINES[i]));
    for (u32 i = 0; i < LINKS; ++i)
        FrameCreate(Id(), 0, CHILD_LINKS + i, CtlTextMlProc, TextEncode(TEXT_LINKS[i]));
    for (const u32 text : {CHILD_PRICE, CHILD_NAME, CHILD_TERMS})
        FrameSetTextStyle(Child(text), CONST_STYLE_HEADER_1);
    HandleChild(CHILD_PAY, &CEntry::Pay);
    HandleChild<EditChanged>(CHILD_PHONE, &CEntry::FollowPhone);
    HandleChild<LinkClicked>(CHILD_HOW, &CEntry::Explain);
    Listen<StorePurchaseDone>(&CEntry::Reset);
    Reset();
}

void CEntry::OnSize(const FrameMsgSize & size) {
    constexpr f32 MARGIN = 14, PICTURE = 128, LINE = 24, TERMS = 54, BTN = 110, WIDE = 222, SIGN = 27;
    const f32 left = 2 * MARGIN + PICTURE, width = size.size.x - left - MARGIN;
    f32 top = size.size.y - MARGIN;
    const auto put = [&](u32 child, f32 height) {
        top -= height;
        FrameSetRect(Child(child), {left, top}, {width, height});
        top -= MARGIN / 2;
    };
    FrameSetRect(Child(CHILD_PICTURE), {MARGIN, top - PICTURE}, {PICTURE, PICTURE});
    FrameSetRect(Child(CHILD_SIGN_2), {MARGIN, top - PICTURE - MARGIN - 44}, {PICTURE, 44});
    put(CHILD_NAME, LINE);
    put(CHILD_PRICE, LINE);
    put(CHILD_TERMS, TERMS);
    put(CHILD_HOW, LINE);
    put(CHILD_LINES, 2 * LINE);
    top -= LINE;
    FrameSetRect(Child(CHILD_PHONE), {left, top}, {width - BTN - MARGIN, LINE});
    FrameSetRect(Child(CHILD_PAY), {left + width - BTN, top}, {BTN, LINE + 2});
    top -= MARGIN;
    put(CHILD_LINES + 1, 2 * LINE);
    const f32 each = (size.size.x - 2 * MARGIN) / LINKS;
    for (u32 i = 0; i < LINKS; ++i)
        FrameSetRect(Child(CHILD_LINKS + i), {MARGIN + each * static_cast<f32>(i), MARGIN}, {each, LINE});
    FrameSetRect(Child(CHILD_SIGN), {size.size.x - MARGIN - WIDE, MARGIN + LINE + 2}, {WIDE, SIGN});
}

void CEntry::Reset() {
    FrameEnable(Child(CHILD_PHONE), true);
    CtlEditSetText(Child(CHILD_PHONE), u"");
    FollowPhone();
}

// What the server writes is shown as it is, and never acts as marks.
void CEntry::Show(const GcShopPhoneQuote & quote) {
    constexpr TextId TEXT_TERMS[COUNTRIES_SOLD] = {TextId{63045}, TextId{77599}};
    if (!StrCmp(quote.country, u"GB")) m_quoted = COUNTRY_FIRST;
    if (!StrCmp(quote.country, u"DE")) m_quoted = COUNTRY_SECOND;
    const char16_t * text = m_country == COUNTRY_SECOND ? quote.number : quote.keyword;
    char16_t mark[24];
    StrPrintf(mark, ArrayLength(mark), u"<quote=%u>", StrLen(text));
    m_instruction = std::u16string(mark) + text;
    CtlTextMlSetCodedText(Child(CHILD_TERMS),
                          TextEncode(TEXT_TERMS[m_country], {{TEXT_STR1, m_instruction.c_str()}}));
    FrameShow(Child(CHILD_HOW), m_country == COUNTRY_FIRST);
    FrameShow(Child(CHILD_SIGN), m_country == COUNTRY_FIRST && m_quoted == COUNTRY_FIRST);
    Reset();
}

void CEntry::SetPrice(const StorePrice & price) {
    StorePriceTextSet(Child(CHILD_PRICE), price);
    if (const StoreCart * cart = StoreGetCart())
        CtlTextMlSetCodedText(Child(CHILD_NAME), TextEncode(ConstStoreGet(cart->GetPhoneProduct()).nameText));
}

void CEntry::Pay() {
    char16_t phone[SHOP_PHONE_CHARS];
    CtlEditGetText(Child(CHILD_PHONE), phone, ArrayLength(phone));
    StorePlayClick();
    FrameEnable(Child(CHILD_PAY), false);
    FrameEnable(Child(CHILD_PHONE), false);
    FrameBroadcast(StorePhoneSubmitted{});
    Notify(PhoneTyped{phone});
    MemWipe(phone, sizeof phone);
}

void CEntry::Explain() {
    constexpr f32 FADE = 0.25f;
    if (Child(CHILD_STEPS)) return;
    StorePlayClick();
    FrameFadeOpacity(FrameCreate(Id(), FRAME_STYLE_MODAL | FRAME_STYLE_POPUP, CHILD_STEPS,
                                 UiCtlInstanceProc<CSteps>, m_instruction.c_str()),
                     0, 1, FADE, FRAME_FADE_FROM_SOURCE);
}

void CEntry::OnNotify(const FrameNotifyMsg & notify) {
    const u32 link = notify.childCode - CHILD_LINKS;
    if (link < LINKS && notify.Is<LinkClicked>()) Open(link);
}

// Whoever collects the money has a page for each product and country.
void CEntry::Open(u32 link) {
    constexpr const char * SUBJECTS[LINKS] = {"terms", "prices", "help"};
    constexpr StoreProduct PRODUCTS[] = {
        PRODUCT_TRAVELLER_GOODS, PRODUCT_CHARACTER_SLOT, PRODUCT_ALL_UPGRADES, PRODUCT_SHARED_SKILLS,
        PRODUCT_FIRST_SKILLS,    PRODUCT_SECOND_SKILLS,  PRODUCT_THIRD_SKILLS, PRODUCT_EXPANSION_SKILLS};
    constexpr u32 OTHER = ArrayLength(PRODUCTS);
    constexpr u32 PANEL_COUNTRY = 8, QUOTED_COUNTRY = 16;
    const StoreCart * cart = StoreGetCart();
    if (!cart) return;
    const u32 kind = StoreGetBaseProduct(cart->GetPhoneProduct());
    const u32 row = static_cast<u32>(std::find(PRODUCTS, PRODUCTS + OTHER, kind) - PRODUCTS);
    const u32 page = row + (m_quoted == COUNTRY_SECOND    ? QUOTED_COUNTRY
                            : m_country == COUNTRY_SECOND ? PANEL_COUNTRY
                                                          : 0);
    char url[128];
    StrPrintfA(url, sizeof url, "%s/%s/%u", ProductGetSite(PRODUCT_SITE_PHONE_PAYMENT), SUBJECTS[link], page);
    StorePlayClick();
    UiOpenUrl(url);
}

// --- the page ---------------------------------------------------------------------------------------------------

namespace {

class CPhone final : public UiCtlInstance {
private:
    enum ChildCode : u32 {
        CHILD_TILES,                                   // one a country
        CHILD_ENTRIES = CHILD_TILES + COUNTRIES_SOLD,  // the same
        CHILD_WAIT = CHILD_ENTRIES + COUNTRIES_SOLD,
        MOVING = CHILD_WAIT,
    };
    static constexpr Coord2f TILE = {150, 200};

    void OnCreate(FrameParam) override;
    void OnSize(const FrameMsgSize & size) override;
    void OnNotify(const FrameNotifyMsg & notify) override;
    void OnAppEvent(const FrameMsgAppEvent & msg) override;
    void OnBeforeRender(const FrameMsgBeforeRender & render) override;

    void Load();
    void Choose(u32 country);
    void TakeQuote(const GcShopPhoneQuote & quote);
    void Aim(bool isAtOnce);
    void Place();

    MathSpring2 m_springs[MOVING];
    Coord2f m_size = {1, 1};
    u32 m_code = SHOP_ITEMS;  // of the product
    u32 m_country = NO_COUNTRY;
    bool m_isQuoted = false;
    bool m_hasChoice = false;
};

}  // namespace

void CPhone::OnCreate(FrameParam) {
    constexpr const char16_t * NAMES[] = {u"Country0", u"Country1", u"Entry0", u"Entry1"};
    for (u32 country = 0; country < COUNTRIES_SOLD; ++country) {
        const FrameId tile =
            FrameCreate(Id(), 0, CHILD_TILES + country, UiCtlInstanceProc<CTile>, &country, NAMES[country]);
        FrameSubclass(tile, StorePanelProc);
        FrameSubclass(tile, StoreHoverFrameProc);
        FrameSubclass(FrameCreate(Id(), 0, CHILD_ENTRIES + country, UiCtlInstanceProc<CEntry>, &country,
                                  NAMES[COUNTRIES_SOLD + country]),
                      StorePanelProc);
    }
    FrameIgnoreMouse(Id());
    FrameSubscribe<FrameMsgAppEvent>(Id());
    FrameSubscribe<FrameMsgBeforeRender>(Id());
    Listen<StorePhoneCheckout>(&CPhone::Load);
    Load();
}

// Where the shop offers a product by itself, the player chooses his country; else there is one.
void CPhone::Load() {
    const StoreCart * cart = StoreGetCart();
    if (!cart) return;
    StorePrice second = {.currency = cart->GetCurrency()}, third = second;
    cart->GetPhonePrices(second.prices, third.prices);
    m_code = StoreProductCode(cart->GetPhoneProduct());
    m_hasChoice = StoreIsOffered(cart->GetPhoneProduct());
    m_country = NO_COUNTRY;
    m_isQuoted = false;
    for (u32 country = 0; country < COUNTRIES_SOLD; ++country) {
        const StorePrice & price = country == COUNTRY_FIRST ? second : third;
        CtlCall(Child(CHILD_TILES + country), &CTile::SetPrice, price);
        CtlCall(Child(CHILD_ENTRIES + country), &CEntry::SetPrice, price);
        FrameShow(Child(CHILD_TILES + country), m_hasChoice);
    }
    Aim(true);
    if (!m_hasChoice) Choose(COUNTRY_SECOND);
}

void CPhone::OnNotify(const FrameNotifyMsg & notify) {
    if (notify.Is<BtnClicked>()) return Choose(notify.childCode - CHILD_TILES);
    const auto * typed = notify.As<PhoneTyped>();
    if (typed && VERIFY(m_code < SHOP_ITEMS))
        GcShopPhonePurchase(m_code, notify.childCode - CHILD_ENTRIES == COUNTRY_FIRST, typed->phone);
}

void CPhone::Choose(u32 country) {
    if (std::exchange(m_country, country) == country) return;
    GcShopGetPhoneQuote(m_code, country == COUNTRY_FIRST);
    FrameEnable(Id(), false);
    PayWaitCreate(Id(), CHILD_WAIT);
}

void CPhone::OnAppEvent(const FrameMsgAppEvent & msg) {
    if (msg.code == GC_EVENT_PHONE_QUOTE) TakeQuote(*static_cast<const GcShopPhoneQuote *>(msg.data));
}

void CPhone::TakeQuote(const GcShopPhoneQuote & quote) {
    constexpr f32 BELOW = -1500;
    if (m_country == NO_COUNTRY) return;
    DestroyChild(CHILD_WAIT);
    FrameEnable(Id(), true);
    if (quote.result) {
        m_country = NO_COUNTRY;
        return Notify(quote);
    }
    m_isQuoted = true;
    CtlCall(Child(CHILD_ENTRIES + m_country), &CEntry::Show, quote);
    m_springs[CHILD_ENTRIES + m_country].value.y = BELOW;
    Aim(false);
}

// --- what slides where

void CPhone::Aim(bool isAtOnce) {
    constexpr f32 SMOOTH = 0.25f, ASIDE = 10, GAP = 4;
    const f32 beside = m_hasChoice ? ASIDE + TILE.x + ASIDE : 0;  // in the middle, if the tiles leave room
    // In a low window they stand closer to its edges, but not on each other.
    const f32 apart = std::max(m_size.y, (COUNTRIES_SOLD + 1) * (TILE.y + GAP));
    for (u32 country = 0; country < COUNTRIES_SOLD; ++country) {
        const f32 third = static_cast<f32>(country + 1) / (COUNTRIES_SOLD + 1);
        m_springs[CHILD_TILES + country].target =
            m_isQuoted ? Coord2f{ASIDE, (m_size.y - TILE.y) / 2 + apart * (third - 0.5f)}
                       : Coord2f{m_size.x * third - TILE.x / 2, (m_size.y - TILE.y) / 2};
        const bool isIn = m_isQuoted && m_country == country;
        m_springs[CHILD_ENTRIES + country].target = {std::max((m_size.x - CEntry::SIZE.x) / 2, beside),
                                                     isIn ? (m_size.y - CEntry::SIZE.y) / 2
                                                          : -CEntry::SIZE.y * 1.5f};
    }
    for (MathSpring2 & spring : m_springs) {
        spring.smoothTime = SMOOTH;
        if (!isAtOnce) continue;
        spring.value = spring.target;
        spring.velocity = {0, 0};
    }
    Place();
}

void CPhone::Place() {
    for (u32 child = 0; child < MOVING; ++child)
        FrameSetRect(Child(child), m_springs[child].value, child < CHILD_ENTRIES ? TILE : CEntry::SIZE);
}

void CPhone::OnSize(const FrameMsgSize & size) {
    m_size = size.size;
    Aim(true);
}

void CPhone::OnBeforeRender(const FrameMsgBeforeRender & render) {
    constexpr f32 STILL = 0.1f;
    bool isMoving = false;
    for (MathSpring2 & spring : m_springs) {
        const Coord2f way = {spring.target.x - spring.value.x, spring.target.y - spring.value.y};
        if (way.x == 0 && way.y == 0) continue;
        isMoving = true;
        MathSmoothDamp2(&spring, render.seconds);
        if (way.x * way.x + way.y * way.y < STILL * STILL) spring.value = spring.target;
    }
    if (isMoving) Place();
}

void PayPhoneProc(const FrameMsg & msg) { UiCtlInstanceProc<CPhone>(msg); }
