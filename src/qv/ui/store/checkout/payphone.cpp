// Payment by phone, for a single product, in one of two countries. The player selects a country; then its page slides
// in with instructions from the server and a field for the phone number.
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
#include "qv/ui/store/storeart.h"
#include "qv/ui/store/storecontrols.h"
#include "qv/ui/uiapi.h"
#include <algorithm>
#include <string>

namespace {

constexpr u32 COUNTRY_COUNT = 2, NO_COUNTRY = COUNTRY_COUNT;
constexpr u32 COUNTRY_BRITAIN = 0, COUNTRY_GERMANY = 1;

// --- country tile ---------------------------------------------------------------------------------------------

class CCountryTile final : public UiCtlInstance {
public:
    void SetPrice(const StorePrice & price) { StorePriceTextSet(Child(CHILD_PRICE), price); }

private:
    enum ChildCode : u32 {
        CHILD_IMAGE,
        CHILD_NAME,
        CHILD_PRICE,
    };
    void OnCreate(FrameParam country) override {
        constexpr u32 IMAGE_FILES[COUNTRY_COUNT] = {329731, 329733};
        constexpr TextId TEXT_NAMES[COUNTRY_COUNT] = {TextId{71949}, TextId{71950}};
        if (!VERIFY(country.Is<u32>())) return;
        const u32 countryIndex = *country.As<u32>();
        StoreImageCreate(Id(), CHILD_IMAGE, IMAGE_FILES[countryIndex], {128, 128});
        FrameCreate(Id(), CTLTEXT_STYLE_CENTRE, CHILD_NAME, CtlTextProc,
                    TextEncode(TEXT_NAMES[countryIndex]));
        FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_PRICE, StorePriceTextProc);
    }
    void OnSize(const FrameMsgSize & msg) override {
        constexpr f32 IMAGE_SIZE = 128, LINE_HEIGHT = 22;
        FrameSetRect(Child(CHILD_IMAGE), {(msg.size.x - IMAGE_SIZE) / 2, msg.size.y - IMAGE_SIZE},
                     {IMAGE_SIZE, IMAGE_SIZE});
        FrameSetRect(Child(CHILD_NAME), {0, msg.size.y - IMAGE_SIZE - LINE_HEIGHT},
                     {msg.size.x, LINE_HEIGHT});
        const Coord2f priceSize = FrameCalcSize(Child(CHILD_PRICE), {});
        FrameSetRect(Child(CHILD_PRICE),
                     {(msg.size.x - priceSize.x) / 2, msg.size.y - IMAGE_SIZE - LINE_HEIGHT - priceSize.y},
                     priceSize);
    }
    void OnMouseDown(const FrameMsgMouseDown & mouse) override {
        if (mouse.button != FRAME_BUTTON_LEFT) return;
        StorePlayClick();
        Notify(BtnClicked{});
    }
};

// --- explanation in six steps ---------------------------------------------------------------------------------

class CPhoneExplanation final : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = UiCtlDlgProc; }

private:
    static constexpr u32 STEP_COUNT = 6, COLUMN_COUNT = 3, CHILD_IMAGES = 0, CHILD_TEXTS = 7,
                         CHILD_CLOSE = 14;

    void OnCreate(FrameParam instruction) override {
        constexpr TextId TEXT_STEPS[STEP_COUNT] = {TextId{63377}, TextId{63426}, TextId{63427},
                                                   TextId{63433}, TextId{63434}, TextId{63435}};
        constexpr u32 IMAGES_FILE = 327195;
        constexpr f32 WIDTH_FRACTION = 83.0f / 512, HEIGHT_FRACTION = 60.0f / 64;  // of the texture
        constexpr TextId TEXT_CLOSE{40};
        for (u32 i = 0; i < STEP_COUNT; ++i) {
            StoreImageCreate(Id(), CHILD_IMAGES + i, IMAGES_FILE, {83, 60},
                             {{WIDTH_FRACTION * static_cast<f32>(i), 0}, {WIDTH_FRACTION, HEIGHT_FRACTION}});
            FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_TEXTS + i, CtlTextMlProc,
                        TextEncode(TEXT_STEPS[i], {{TEXT_STR1, instruction.As<char16_t>()}}));
        }
        FrameCreate(Id(), CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_CANCEL | CTLBTN_STYLE_DEFAULT, CHILD_CLOSE,
                    UiCtlBtnProc, TextEncode(TEXT_CLOSE), u"BtnClose");
        HandleChild(CHILD_CLOSE, &CPhoneExplanation::FadeOut);
    }
    void FadeOut() {
        constexpr f32 FADE_SECONDS = 0.25f;
        StorePlayClick();
        FrameFadeOpacity(Id(), 1, 0, FADE_SECONDS, FRAME_FADE_DESTROY);
    }
    static constexpr f32 COLUMN_WIDTH = 150, ROW_HEIGHT = 142, IMAGE_HEIGHT = 60, BOTTOM_HEIGHT = 40, GAP = 8;
    void OnMeasure(FrameMsgMeasure & measure) override {
        measure.size = {3 * COLUMN_WIDTH + 4 * GAP, 2 * ROW_HEIGHT + BOTTOM_HEIGHT};
        SkipBaseProc();
    }
    void OnSize(const FrameMsgSize & msg) override {
        constexpr f32 IMAGE_WIDTH = 83, BTN_WIDTH = 100, BTN_HEIGHT = 28;
        for (u32 i = 0; i < STEP_COUNT; ++i) {
            const f32 left = GAP + static_cast<f32>(i % COLUMN_COUNT) * (COLUMN_WIDTH + GAP);
            const f32 top = msg.size.y - static_cast<f32>(i / COLUMN_COUNT) * ROW_HEIGHT - GAP;
            FrameSetRect(Child(CHILD_IMAGES + i),
                         {left + (COLUMN_WIDTH - IMAGE_WIDTH) / 2, top - IMAGE_HEIGHT},
                         {IMAGE_WIDTH, IMAGE_HEIGHT});
            FrameSetRect(Child(CHILD_TEXTS + i), {left, top - ROW_HEIGHT + GAP},
                         {COLUMN_WIDTH, ROW_HEIGHT - IMAGE_HEIGHT - 2 * GAP});
        }
        FrameSetRect(Child(CHILD_CLOSE), {(msg.size.x - BTN_WIDTH) / 2, GAP}, {BTN_WIDTH, BTN_HEIGHT});
    }
};

// --- country page ---------------------------------------------------------------------------------------------

struct PhoneSubmitted {
    const char16_t * phone;
};

class CCountryPage final : public UiCtlInstance {
public:
    static constexpr Coord2f SIZE = {575, 406};
    void ShowQuote(const GcShopPhoneQuote & quote);
    void SetPrice(const StorePrice & price);

private:
    enum ChildCode : u32 {
        CHILD_PAY,
        CHILD_DIVIDERS,  // two dividers
        CHILD_IMAGE = 3,
        CHILD_LOGO,
        CHILD_LOGO_2,
        CHILD_PHONE,
        CHILD_PRICE,
        CHILD_NAME,
        CHILD_INSTRUCTION,
        CHILD_EXPLANATION_LINK,
        CHILD_NOTES,  // two notes
        CHILD_LINKS = CHILD_NOTES + 2,
        CHILD_EXPLANATION_DIALOG = 17,
    };
    static constexpr u32 DIVIDER_COUNT = 2, NOTE_COUNT = 2, LINK_COUNT = 3;

    void OnCreate(FrameParam country) override;
    void OnSize(const FrameMsgSize & msg) override;
    void OnNotify(const FrameNotifyMsg & notify) override;
    void ResetPhoneField();
    void SubmitPhone();
    void ShowExplanation();
    void OpenLink(u32 link);
    void EnablePayButton() { FrameEnable(Child(CHILD_PAY), CtlEditGetTextLength(Child(CHILD_PHONE)) != 0); }

    u32 m_country = COUNTRY_BRITAIN;
    u32 m_quotedCountry = COUNTRY_BRITAIN;  // the country in the server's quote
    std::u16string m_instruction;           // escaped for marked-up texts
};

}  // namespace

void CCountryPage::OnCreate(FrameParam country) {
    constexpr TextId TEXT_PAY{31}, TEXT_EXPLANATION_LINK{63256},
        TEXT_NOTES[NOTE_COUNT] = {TextId{78153}, TextId{63046}},
        TEXT_LINKS[LINK_COUNT] = {TextId{63437}, TextId{68152}, TextId{63436}};
    constexpr u32 IMAGE_FILE = 329739, LOGO_FILE = 329737, LOGO_2_FILE = 329735;
    if (!VERIFY(country.Is<u32>())) return;
    m_country = *country.As<u32>();
    for (u32 i = 0; i < DIVIDER_COUNT; ++i) StoreImageCreate(Id(), CHILD_DIVIDERS + i, STORE_ART_DIVIDER);
    StoreImageCreate(Id(), CHILD_IMAGE, IMAGE_FILE, {128, 128});
    StoreImageCreate(Id(), CHILD_LOGO, LOGO_FILE, {222, 27},
                     {.position = {0, 0}, .size = {0.8671875f, 0.84375f}});
    StoreImageCreate(Id(), CHILD_LOGO_2, LOGO_2_FILE, {128, 44}, {.position = {0, 0}, .size = {1, 0.6875f}});
    FrameCreate(Id(), CTL_EDIT_STYLE_NUMERIC, CHILD_PHONE, UiCtlEditProc, nullptr, u"Phone");
    CtlEditSetMaxChars(Child(CHILD_PHONE), SHOP_PHONE_CHARS);
    FrameCreate(Id(), CTLBTN_STYLE_PLAIN, CHILD_PAY, UiCtlBtnProc, TextEncode(TEXT_PAY), u"BtnPay");
    FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_PRICE, StorePriceTextProc);
    for (const u32 text : {CHILD_NAME, CHILD_INSTRUCTION})
        FrameCreate(Id(), FRAME_STYLE_NONE, text, CtlTextMlProc);
    FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_EXPLANATION_LINK, CtlTextMlProc,
                TextEncode(TEXT_EXPLANATION_LINK));
    for (u32 i = 0; i < NOTE_COUNT; ++i)
        FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_NOTES + i, CtlTextMlProc, TextEncode(TEXT_NOTES[i]));
    for (u32 i = 0; i < LINK_COUNT; ++i)
        FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_LINKS + i, CtlTextMlProc, TextEncode(TEXT_LINKS[i]));
    for (const u32 text : {CHILD_PRICE, CHILD_NAME, CHILD_INSTRUCTION})
        FrameSetTextStyle(Child(text), CONST_STYLE_HEADER_1);
    HandleChild(CHILD_PAY, &CCountryPage::SubmitPhone);
    HandleChild<EditChanged>(CHILD_PHONE, &CCountryPage::EnablePayButton);
    HandleChild<LinkClicked>(CHILD_EXPLANATION_LINK, &CCountryPage::ShowExplanation);
    Listen<StorePurchaseDone>(&CCountryPage::ResetPhoneField);
    ResetPhoneField();
}

void CCountryPage::OnSize(const FrameMsgSize & msg) {
    constexpr f32 MARGIN = 14, IMAGE_SIZE = 128, LINE_HEIGHT = 24, DIVIDER_HEIGHT = 4,
                  INSTRUCTION_HEIGHT = 54, BTN_WIDTH = 110, LOGO_WIDTH = 222, LOGO_HEIGHT = 27,
                  LOGO_2_HEIGHT = 44;
    const f32 left = 2 * MARGIN + IMAGE_SIZE, width = msg.size.x - left - MARGIN;
    f32 top = msg.size.y - MARGIN;
    const auto addRow = [&](u32 child, f32 height) {
        top -= height;
        FrameSetRect(Child(child), {left, top}, {width, height});
        top -= MARGIN / 2;
    };
    FrameSetRect(Child(CHILD_IMAGE), {MARGIN, top - IMAGE_SIZE}, {IMAGE_SIZE, IMAGE_SIZE});
    FrameSetRect(Child(CHILD_LOGO_2), {MARGIN, top - IMAGE_SIZE - MARGIN - LOGO_2_HEIGHT},
                 {IMAGE_SIZE, LOGO_2_HEIGHT});
    addRow(CHILD_NAME, LINE_HEIGHT);
    addRow(CHILD_PRICE, LINE_HEIGHT);
    addRow(CHILD_DIVIDERS, DIVIDER_HEIGHT);
    addRow(CHILD_INSTRUCTION, INSTRUCTION_HEIGHT);
    addRow(CHILD_EXPLANATION_LINK, LINE_HEIGHT);
    addRow(CHILD_NOTES, 2 * LINE_HEIGHT);
    top -= LINE_HEIGHT;
    FrameSetRect(Child(CHILD_PHONE), {left, top}, {width - BTN_WIDTH - MARGIN, LINE_HEIGHT});
    FrameSetRect(Child(CHILD_PAY), {left + width - BTN_WIDTH, top}, {BTN_WIDTH, LINE_HEIGHT + 2});
    top -= MARGIN;
    addRow(CHILD_DIVIDERS + 1, DIVIDER_HEIGHT);
    addRow(CHILD_NOTES + 1, 2 * LINE_HEIGHT);
    const f32 linkWidth = (msg.size.x - 2 * MARGIN) / LINK_COUNT;
    for (u32 i = 0; i < LINK_COUNT; ++i)
        FrameSetRect(Child(CHILD_LINKS + i), {MARGIN + linkWidth * static_cast<f32>(i), MARGIN},
                     {linkWidth, LINE_HEIGHT});
    FrameSetRect(Child(CHILD_LOGO), {msg.size.x - MARGIN - LOGO_WIDTH, MARGIN + LINE_HEIGHT + 2},
                 {LOGO_WIDTH, LOGO_HEIGHT});
}

void CCountryPage::ResetPhoneField() {
    FrameEnable(Child(CHILD_PHONE), true);
    CtlEditSetText(Child(CHILD_PHONE), u"");
    EnablePayButton();
}

// The text from the server is escaped, so that markup in it has no effect.
void CCountryPage::ShowQuote(const GcShopPhoneQuote & quote) {
    constexpr TextId TEXT_INSTRUCTIONS[COUNTRY_COUNT] = {TextId{63045}, TextId{77599}};
    if (!StrCmp(quote.country, u"GB")) m_quotedCountry = COUNTRY_BRITAIN;
    if (!StrCmp(quote.country, u"DE")) m_quotedCountry = COUNTRY_GERMANY;
    const char16_t * text = m_country == COUNTRY_GERMANY ? quote.number : quote.keyword;
    char16_t prefix[24];
    StrPrintf(prefix, ArrayLength(prefix), u"<quote=%u>", StrLen(text));
    m_instruction = std::u16string(prefix) + text;
    CtlTextMlSetCodedText(Child(CHILD_INSTRUCTION),
                          TextEncode(TEXT_INSTRUCTIONS[m_country], {{TEXT_STR1, m_instruction.c_str()}}));
    FrameShow(Child(CHILD_EXPLANATION_LINK), m_country == COUNTRY_BRITAIN);
    FrameShow(Child(CHILD_LOGO), m_country == COUNTRY_BRITAIN && m_quotedCountry == COUNTRY_BRITAIN);
    ResetPhoneField();
}

void CCountryPage::SetPrice(const StorePrice & price) {
    StorePriceTextSet(Child(CHILD_PRICE), price);
    if (const StoreCart * cart = StoreGetCart())
        CtlTextMlSetCodedText(Child(CHILD_NAME), TextEncode(ConstStoreGet(cart->GetPhoneProduct()).nameText));
}

void CCountryPage::SubmitPhone() {
    char16_t phone[SHOP_PHONE_CHARS];
    CtlEditGetText(Child(CHILD_PHONE), phone, ArrayLength(phone));
    StorePlayClick();
    FrameEnable(Child(CHILD_PAY), false);
    FrameEnable(Child(CHILD_PHONE), false);
    FrameBroadcast(StorePhoneSubmitted{});
    Notify(PhoneSubmitted{phone});
    MemWipe(phone, sizeof phone);
}

void CCountryPage::ShowExplanation() {
    constexpr f32 FADE_SECONDS = 0.25f;
    if (Child(CHILD_EXPLANATION_DIALOG)) return;
    StorePlayClick();
    FrameFadeOpacity(FrameCreate(Id(), FRAME_STYLE_MODAL | FRAME_STYLE_POPUP, CHILD_EXPLANATION_DIALOG,
                                 UiCtlInstanceProc<CPhoneExplanation>, m_instruction.c_str()),
                     0, 1, FADE_SECONDS, FRAME_FADE_FROM_SOURCE);
}

void CCountryPage::OnNotify(const FrameNotifyMsg & notify) {
    const u32 link = notify.childCode - CHILD_LINKS;
    if (link < LINK_COUNT && notify.Is<LinkClicked>()) OpenLink(link);
}

// The payment provider has a web page for each product and country.
void CCountryPage::OpenLink(u32 link) {
    constexpr const char * SUBJECTS[LINK_COUNT] = {"terms", "prices", "help"};
    constexpr StoreProduct PRODUCTS[] = {
        PRODUCT_TRAVELLER_GOODS, PRODUCT_CHARACTER_SLOT, PRODUCT_ALL_UPGRADES, PRODUCT_SHARED_SKILLS,
        PRODUCT_FIRST_SKILLS,    PRODUCT_SECOND_SKILLS,  PRODUCT_THIRD_SKILLS, PRODUCT_EXPANSION_SKILLS};
    constexpr u32 PRODUCT_COUNT = ArrayLength(PRODUCTS);
    constexpr u32 FIRST_GERMAN_PAGE = 8, FIRST_GERMAN_QUOTE_PAGE = 16;
    const StoreCart * cart = StoreGetCart();
    if (!cart) return;
    const u32 baseProduct = StoreGetBaseProduct(cart->GetPhoneProduct());
    const u32 productPage =
        static_cast<u32>(std::find(PRODUCTS, PRODUCTS + PRODUCT_COUNT, baseProduct) - PRODUCTS);
    const u32 page = productPage + (m_quotedCountry == COUNTRY_GERMANY ? FIRST_GERMAN_QUOTE_PAGE
                                    : m_country == COUNTRY_GERMANY     ? FIRST_GERMAN_PAGE
                                                                       : 0);
    char url[128];
    StrPrintfA(url, sizeof url, "%s/%s/%u", ProductGetSite(PRODUCT_SITE_PHONE_PAYMENT), SUBJECTS[link], page);
    StorePlayClick();
    UiOpenUrl(url);
}

// --- page ---------------------------------------------------------------------------------------------------------

namespace {

class CPhonePage final : public UiCtlInstance {
private:
    enum ChildCode : u32 {
        CHILD_TILES,  // one per country
        CHILD_PAGES = CHILD_TILES + COUNTRY_COUNT,
        CHILD_WAIT = CHILD_PAGES + COUNTRY_COUNT,
        MOVING_CHILDREN = CHILD_WAIT,
    };
    static constexpr Coord2f TILE_SIZE = {150, 200};

    void OnCreate(FrameParam) override;
    void OnSize(const FrameMsgSize & msg) override;
    void OnNotify(const FrameNotifyMsg & notify) override;
    void OnAppEvent(const FrameMsgAppEvent & msg) override;
    void OnBeforeRender(const FrameMsgBeforeRender & render) override;

    void LoadProduct();
    void SelectCountry(u32 country);
    void OnQuote(const GcShopPhoneQuote & quote);
    enum Transition {
        IMMEDIATE,
        ANIMATED
    };
    void SetTargetPositions(Transition transition);
    void UpdatePositions();

    MathSpring2 m_positions[MOVING_CHILDREN];
    Coord2f m_size = {1, 1};
    u32 m_productCode = SHOP_ITEMS;
    u32 m_country = NO_COUNTRY;
    bool m_hasQuote = false;
    bool m_canSelectCountry = false;
};

}  // namespace

void CPhonePage::OnCreate(FrameParam) {
    constexpr const char16_t * NAMES[] = {u"Country0", u"Country1", u"Entry0", u"Entry1"};
    for (u32 country = 0; country < COUNTRY_COUNT; ++country) {
        const FrameId tile = FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_TILES + country,
                                         UiCtlInstanceProc<CCountryTile>, &country, NAMES[country]);
        FrameSubclass(tile, StorePanelProc);
        FrameSubclass(tile, StoreHoverFrameProc);
        FrameSubclass(FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_PAGES + country,
                                  UiCtlInstanceProc<CCountryPage>, &country, NAMES[COUNTRY_COUNT + country]),
                      StorePanelProc);
    }
    FrameIgnoreMouse(Id());
    FrameSubscribe<FrameMsgAppEvent>(Id());
    FrameSubscribe<FrameMsgBeforeRender>(Id());
    Listen<StorePhoneCheckout>(&CPhonePage::LoadProduct);
    LoadProduct();
}

// Products that are not in the store's lists are available in one country only.
void CPhonePage::LoadProduct() {
    const StoreCart * cart = StoreGetCart();
    if (!cart) return;
    StorePrice britishPrice = {.currency = cart->GetCurrency()}, germanPrice = britishPrice;
    cart->GetPhonePrices(britishPrice.amounts, germanPrice.amounts);
    m_productCode = StoreProductCode(cart->GetPhoneProduct());
    m_canSelectCountry = StoreIsOffered(cart->GetPhoneProduct());
    m_country = NO_COUNTRY;
    m_hasQuote = false;
    for (u32 country = 0; country < COUNTRY_COUNT; ++country) {
        const StorePrice & price = country == COUNTRY_BRITAIN ? britishPrice : germanPrice;
        CtlCall(Child(CHILD_TILES + country), &CCountryTile::SetPrice, price);
        CtlCall(Child(CHILD_PAGES + country), &CCountryPage::SetPrice, price);
        FrameShow(Child(CHILD_TILES + country), m_canSelectCountry);
    }
    SetTargetPositions(IMMEDIATE);
    if (!m_canSelectCountry) SelectCountry(COUNTRY_GERMANY);
}

void CPhonePage::OnNotify(const FrameNotifyMsg & notify) {
    if (notify.Is<BtnClicked>()) return SelectCountry(notify.childCode - CHILD_TILES);
    const auto * submitted = notify.As<PhoneSubmitted>();
    if (submitted && VERIFY(m_productCode < SHOP_ITEMS))
        GcShopPhonePurchase(m_productCode, notify.childCode - CHILD_PAGES == COUNTRY_BRITAIN,
                            submitted->phone);
}

void CPhonePage::SelectCountry(u32 country) {
    if (std::exchange(m_country, country) == country) return;
    GcShopGetPhoneQuote(m_productCode, country == COUNTRY_BRITAIN);
    FrameEnable(Id(), false);
    PayWaitDialogCreate(Id(), CHILD_WAIT);
}

void CPhonePage::OnAppEvent(const FrameMsgAppEvent & msg) {
    if (msg.code == GC_EVENT_PHONE_QUOTE) OnQuote(*static_cast<const GcShopPhoneQuote *>(msg.data));
}

void CPhonePage::OnQuote(const GcShopPhoneQuote & quote) {
    constexpr f32 START_Y = -1500;
    if (m_country == NO_COUNTRY) return;
    DestroyChild(CHILD_WAIT);
    FrameEnable(Id(), true);
    if (quote.result) {
        m_country = NO_COUNTRY;
        return Notify(quote);
    }
    m_hasQuote = true;
    CtlCall(Child(CHILD_PAGES + m_country), &CCountryPage::ShowQuote, quote);
    m_positions[CHILD_PAGES + m_country].value.y = START_Y;
    SetTargetPositions(ANIMATED);
}

// --- animation

void CPhonePage::SetTargetPositions(Transition transition) {
    constexpr f32 SMOOTH_SECONDS = 0.25f, MARGIN = 10, GAP = 4;
    const f32 minPageLeft = m_canSelectCountry ? MARGIN + TILE_SIZE.x + MARGIN : 0;  // right of the tiles
    // The tiles must not overlap in a low window.
    const f32 spreadHeight = std::max(m_size.y, (COUNTRY_COUNT + 1) * (TILE_SIZE.y + GAP));
    for (u32 country = 0; country < COUNTRY_COUNT; ++country) {
        const f32 spreadFraction = static_cast<f32>(country + 1) / (COUNTRY_COUNT + 1);
        m_positions[CHILD_TILES + country].target =
            m_hasQuote
                ? Coord2f{MARGIN, (m_size.y - TILE_SIZE.y) / 2 + spreadHeight * (spreadFraction - 0.5f)}
                : Coord2f{m_size.x * spreadFraction - TILE_SIZE.x / 2, (m_size.y - TILE_SIZE.y) / 2};
        const bool isPageShown = m_hasQuote && m_country == country;
        m_positions[CHILD_PAGES + country].target = {
            std::max((m_size.x - CCountryPage::SIZE.x) / 2, minPageLeft),
            isPageShown ? (m_size.y - CCountryPage::SIZE.y) / 2 : -CCountryPage::SIZE.y * 1.5f};
    }
    for (MathSpring2 & spring : m_positions) {
        spring.smoothTime = SMOOTH_SECONDS;
        if (transition == ANIMATED) continue;
        spring.value = spring.target;
        spring.velocity = {0, 0};
    }
    UpdatePositions();
}

void CPhonePage::UpdatePositions() {
    for (u32 child = 0; child < MOVING_CHILDREN; ++child)
        FrameSetRect(Child(child), m_positions[child].value,
                     child < CHILD_PAGES ? TILE_SIZE : CCountryPage::SIZE);
}

void CPhonePage::OnSize(const FrameMsgSize & msg) {
    m_size = msg.size;
    SetTargetPositions(IMMEDIATE);
}

void CPhonePage::OnBeforeRender(const FrameMsgBeforeRender & render) {
    constexpr f32 MIN_DISTANCE = 0.1f;
    bool isMoving = false;
    for (MathSpring2 & spring : m_positions) {
        const Coord2f distance = {spring.target.x - spring.value.x, spring.target.y - spring.value.y};
        if (distance.x == 0 && distance.y == 0) continue;
        isMoving = true;
        MathSmoothDamp2(&spring, render.seconds);
        if (distance.x * distance.x + distance.y * distance.y < MIN_DISTANCE * MIN_DISTANCE)
            spring.value = spring.target;
    }
    if (isMoving) UpdatePositions();
}

void PayPhoneProc(const FrameMsg & msg) { UiCtlInstanceProc<CPhonePage>(msg); }
