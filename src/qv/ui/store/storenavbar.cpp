// Navigation of all pages: category tabs, and the bar whose cart button opens the list of products in the cart.
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/store/storeart.h"
#include "qv/ui/store/storecontrols.h"
#include "qv/ui/store/storestart.h"
#include "qv/ui/uiart.h"
#include <algorithm>
#include <cmath>

// --- categories ---------------------------------------------------------------------------------------------

namespace {
class CCategoryTabs final : public UiCtlInstance {
private:
    enum ChildCode : u32 {  // from right to left
        CHILD_EXTRAS,
        CHILD_CHAPTERS,
        TAB_COUNT,
    };

    void OnCreate(FrameParam) override;
    void OnSize(const FrameMsgSize & msg) override;
    void OnMeasure(FrameMsgMeasure & measure) override;
    void OnDraw(const FrameMsgDraw & draw) override;
    void OpenCategory(u32 category);
    void OpenChapters() { OpenCategory(STORE_CATEGORY_CHAPTERS); }
    void OpenExtras() { OpenCategory(STORE_CATEGORY_EXTRAS); }
    void SelectTab(const StoreCategoryOpened & opened);
};
}  // namespace

void CCategoryTabs::OnCreate(FrameParam) {
    constexpr TextId TEXT_CHAPTERS{32943}, TEXT_EXTRAS{32944};
    FrameCreate(Id(), FRAME_STYLE_SIZED | STORE_TAB_EXTRAS, CHILD_EXTRAS, StoreTabBtnProc,
                TextEncode(TEXT_EXTRAS));
    FrameCreate(Id(), FRAME_STYLE_SIZED | STORE_TAB_CHAPTERS, CHILD_CHAPTERS, StoreTabBtnProc,
                TextEncode(TEXT_CHAPTERS));
    HandleChild(CHILD_EXTRAS, &CCategoryTabs::OpenExtras);
    HandleChild(CHILD_CHAPTERS, &CCategoryTabs::OpenChapters);
    Listen<StoreCategoryOpened>(&CCategoryTabs::SelectTab);
}

void CCategoryTabs::OpenCategory(u32 category) {
    SelectTab({category});
    FrameBroadcast(StoreOpenCategory{category});
}

void CCategoryTabs::SelectTab(const StoreCategoryOpened & opened) {
    // The two tabs have the reverse order of the categories.
    for (u32 tab = 0; tab < TAB_COUNT; ++tab) StoreTabBtnSetChecked(Child(tab), opened.category != tab);
}

static constexpr f32 TAB_GAP = 50;

void CCategoryTabs::OnMeasure(FrameMsgMeasure & measure) {
    measure.size = {0, 0};
    for (u32 tab = 0; tab < TAB_COUNT; ++tab) {
        const Coord2f size = FrameCalcSize(Child(tab), {});
        measure.size = {measure.size.x + size.x + TAB_GAP, std::max(measure.size.y, size.y)};
    }
    SkipBaseProc();
}

void CCategoryTabs::OnSize(const FrameMsgSize & msg) {
    f32 right = msg.size.x;
    for (u32 tab = 0; tab < TAB_COUNT; ++tab) {
        const Coord2f tabSize = FrameCalcSize(Child(tab), {});
        right -= TAB_GAP + tabSize.x;
        FrameSetRect(Child(tab), {right, (msg.size.y - tabSize.y) / 2}, tabSize);
    }
}

void CCategoryTabs::OnDraw(const FrameMsgDraw & draw) {
    constexpr FrameArtRegion USED_REGION = {{0, 3}, {256, 58}};
    if (draw.Has(FRAME_LAYER_BACKGROUND))
        UiArtDrawPart(Id(), draw.clientRect, STORE_ART_HIGHLIGHT, USED_REGION, FRAME_LAYER_BACKGROUND);
}

void StoreCategoriesProc(const FrameMsg & msg) { UiCtlInstanceProc<CCategoryTabs>(msg); }

// --- bar ----------------------------------------------------------------------------------------------------

namespace {
class CNavBar final : public UiCtlInstance {
public:
    Rect2f GetCartButtonRect() const;
    void ClickClose() { StoreTabBtnClick(Child(CHILD_CLOSE)); }
    void SetCartGlow(bool isGlowing) { StoreTabBtnSetGlow(Child(CHILD_CART), isGlowing); }

private:
    enum ChildCode : u32 {
        CHILD_CART,
        CHILD_CHECKOUT,
        CHILD_CLOSE,
        CHILD_CART_LIST,
    };
    static constexpr f32 BAR_HEIGHT = 32;

    void OnCreate(FrameParam) override;
    void OnSize(const FrameMsgSize & msg) override;
    void OnMeasure(FrameMsgMeasure & measure) override;
    void OnBeforeRender(const FrameMsgBeforeRender & render) override;

    void ToggleCartList() { m_cartListVisibility.target = m_cartListVisibility.target > 0 ? 0.0f : 1.0f; }
    void Checkout() { Notify(StoreCheckout{}); }
    void Leave() { Notify(StoreLeave{}); }
    void OnCartStatus(const StoreCartStatus & status);
    void CloseCartList() { m_cartListVisibility.target = 0; }
    void HideCartInfo() {
        CloseCartList();
        SetCartGlow(false);
    }
    void LayOutCartList(const Coord2f & size);

    // 0: hidden, 1: visible
    MathSpring m_cartListVisibility = {0.25f, 0, 0, 0};
    bool m_isCartListVisible = false;
};
}  // namespace

void CNavBar::OnCreate(FrameParam) {
    constexpr TextId TEXT_CART{32947}, TEXT_CHECKOUT{38536}, TEXT_CLOSE{38551};
    FrameCreate(Id(), FRAME_STYLE_SIZED | STORE_TAB_CART, CHILD_CART, StoreTabBtnProc, TextEncode(TEXT_CART));
    FrameCreate(Id(), FRAME_STYLE_SIZED | STORE_TAB_CHECKOUT | FRAME_STYLE_DISABLED, CHILD_CHECKOUT,
                StoreTabBtnProc, TextEncode(TEXT_CHECKOUT));
    FrameCreate(Id(), FRAME_STYLE_SIZED | STORE_TAB_CLOSE, CHILD_CLOSE, StoreTabBtnProc,
                TextEncode(TEXT_CLOSE));
    const FrameId list = FrameCreate(Id(), FRAME_STYLE_HIDDEN, CHILD_CART_LIST, StoreCartListProc);
    constexpr i32 LIST_DEPTH = 2;
    FrameSetOpacity(list, 0);
    FrameSetDepth(list, LIST_DEPTH);
    FrameIgnoreMouse(Id());
    HandleChild(CHILD_CART, &CNavBar::ToggleCartList);
    HandleChild(CHILD_CHECKOUT, &CNavBar::Checkout);
    HandleChild(CHILD_CLOSE, &CNavBar::Leave);
    HandleChild(CHILD_CART_LIST, &CNavBar::OnCartStatus);
    HandleChild<StoreCheckout>(CHILD_CART_LIST, &CNavBar::Checkout);
    HandleChild<StoreContinueShopping>(CHILD_CART_LIST, &CNavBar::CloseCartList);
    Listen<StoreCatalogClosed>(&CNavBar::HideCartInfo);
    FrameSubscribe<FrameMsgBeforeRender>(Id());
}

void CNavBar::OnCartStatus(const StoreCartStatus & status) {
    SetCartGlow(status.hasEntries);
    FrameEnable(Child(CHILD_CHECKOUT), status.hasEntries);
    m_cartListVisibility.target = status.hasEntries ? 1.0f : 0.0f;
}

Rect2f CNavBar::GetCartButtonRect() const {
    const FrameGeometry button = FrameGetGeometry(Child(CHILD_CART));
    return {button.position.x, button.position.y, button.position.x + button.size.x,
            button.position.y + button.size.y};
}

void CNavBar::OnMeasure(FrameMsgMeasure & measure) {
    f32 width = FrameGetFontHeight(Id());
    for (u32 child = CHILD_CART; child <= CHILD_CLOSE; ++child)
        width += FrameCalcSize(Child(child), {.y = BAR_HEIGHT}).x;
    measure.size = {width, BAR_HEIGHT};
    SkipBaseProc();
}

void CNavBar::OnSize(const FrameMsgSize & msg) {
    f32 right = msg.size.x;
    for (const u32 child : {CHILD_CLOSE, CHILD_CART, CHILD_CHECKOUT}) {
        const f32 width = FrameCalcSize(Child(child), {.y = BAR_HEIGHT}).x;
        right -= width;
        FrameSetRect(Child(child), {right, msg.size.y - BAR_HEIGHT}, {width, BAR_HEIGHT});
        right -= FrameGetFontHeight(Id()) / 2;
    }
    LayOutCartList(msg.size);
}

void CNavBar::LayOutCartList(const Coord2f & size) {
    constexpr Coord2f LIST_SIZE = {375, 370};
    constexpr f32 LIST_RIGHT_OFFSET = 385, LIST_TOP_OFFSET = 61;
    const f32 height = LIST_SIZE.y * m_cartListVisibility.value;
    FrameShow(Child(CHILD_CART_LIST), height >= 1);
    if (height >= 1)
        FrameSetRect(Child(CHILD_CART_LIST), {size.x - LIST_RIGHT_OFFSET, -LIST_TOP_OFFSET - height},
                     {LIST_SIZE.x, height});
}

void CNavBar::OnBeforeRender(const FrameMsgBeforeRender & render) {
    constexpr f32 FADE_THRESHOLD = 0.15f, FADE_SECONDS = 0.125f, MIN_DISTANCE = 0.001f;
    if (m_cartListVisibility.value == m_cartListVisibility.target) return;
    MathSmoothDamp(&m_cartListVisibility, render.seconds);
    if (std::abs(m_cartListVisibility.value - m_cartListVisibility.target) < MIN_DISTANCE)
        m_cartListVisibility.value = m_cartListVisibility.target, m_cartListVisibility.velocity = 0;
    LayOutCartList(FrameGetGeometry(Id()).size);
    // Fades while the list is nearly closed.
    const bool isVisible = m_cartListVisibility.target > 0
                               ? m_isCartListVisible || m_cartListVisibility.value > FADE_THRESHOLD
                               : m_isCartListVisible && m_cartListVisibility.value >= FADE_THRESHOLD;
    if (std::exchange(m_isCartListVisible, isVisible) != isVisible)
        FrameFadeOpacity(Child(CHILD_CART_LIST), isVisible ? 0.0f : 1.0f, isVisible ? 1.0f : 0.0f,
                         FADE_SECONDS);
}

void StoreNavBarProc(const FrameMsg & msg) { UiCtlInstanceProc<CNavBar>(msg); }
Rect2f StoreNavBarGetCartRect(FrameId bar) { return CtlCall(bar, &CNavBar::GetCartButtonRect); }
void StoreNavBarClickClose(FrameId bar) { CtlCall(bar, &CNavBar::ClickClose); }
void StoreNavBarSetCartGlow(FrameId bar, bool isGlowing) { CtlCall(bar, &CNavBar::SetCartGlow, isGlowing); }
