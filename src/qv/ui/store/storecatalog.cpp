#include "qv/ui/store/storecatalog.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/store/storecontrols.h"
#include "qv/ui/store/storedetails.h"
#include <algorithm>
#include <cmath>

namespace {

class CCatalogPage final : public UiCtlInstance {
public:
    void CloseCategory();

private:
    enum ChildCode : u32 {
        CHILD_PRODUCTS,
        CHILD_PANE,  // two panes with product details: one slides in while the other slides out
        CHILD_PANE_2,
        CHILD_FLYING_IMAGE,
    };
    static constexpr u32 PANE_COUNT = 2;

    void OnCreate(FrameParam) override;
    void OnSize(const FrameMsgSize & msg) override { LayOut(msg.size); }
    void OnEnable(const FrameMsgEnable & msg) override {
        if (!msg.isEnabled) StoreDetailsHideSkills(Child(CHILD_PANE + m_activePane));
    }
    void OnBeforeRender(const FrameMsgBeforeRender & render) override;

    void OnCategoryOpened(const StoreCategoryOpened & opened);
    void ShowProduct(const StoreProductSelected & selected);
    void AnimateIntoCart(u32 pane, const StoreImageFlight & incompleteFlight);
    void LayOut(const Coord2f & size);

    // 0: hidden, 1: visible
    MathSpring m_listVisibility = {0.125f, 0, 0, 0};
    MathSpring m_paneVisibility[PANE_COUNT] = {{0.25f, 0, 0, 0}, {0.25f, 0, 0, 0}};
    u32 m_activePane = 1;
    u32 m_category = ~0u;  // ~0: not initialised
    u32 m_shownProduct = STORE_PRODUCT_NONE;
};

}  // namespace

// An opened category shows the first of these products that is for sale. "+ n": the variant for another region.
static constexpr u32 FIRST_CATEGORY[] = {PRODUCT_EXPANSION,
                                         PRODUCT_THIRD_AND_EXPANSION,
                                         PRODUCT_THIRD_CHAPTER,
                                         PRODUCT_SECOND_AND_EXPANSION,
                                         PRODUCT_SECOND_CHAPTER,
                                         PRODUCT_SECOND_CHAPTER + 1,
                                         PRODUCT_SECOND_CHAPTER + 2,
                                         PRODUCT_SECOND_CHAPTER + 3,
                                         PRODUCT_SECOND_CHAPTER + 4,
                                         PRODUCT_SECOND_CHAPTER + 5,
                                         PRODUCT_FIRST_AND_EXPANSION,
                                         PRODUCT_TRAVELLER_EDITION,
                                         PRODUCT_TRAVELLER_EDITION + 1,
                                         PRODUCT_TRAVELLER_EDITION + 2,
                                         PRODUCT_TRAVELLER_EDITION + 3,
                                         PRODUCT_TRAVELLER_EDITION + 4,
                                         PRODUCT_TRAVELLER_EDITION + 5,
                                         PRODUCT_FIRST_CHAPTER,
                                         PRODUCT_FIRST_CHAPTER + 1,
                                         PRODUCT_FIRST_CHAPTER + 2,
                                         PRODUCT_FIRST_CHAPTER + 3,
                                         PRODUCT_FIRST_CHAPTER + 4,
                                         PRODUCT_FIRST_CHAPTER + 5,
                                         PRODUCT_ALL_AND_EXPANSION,
                                         PRODUCT_ALL_CHAPTERS};
static constexpr u32 SECOND_CATEGORY[] = {PRODUCT_FALCONER,
                                          PRODUCT_FALCONER_HOOD,
                                          PRODUCT_FALCONER_PACK,
                                          PRODUCT_STORAGE_PANE,
                                          PRODUCT_THREE_STORAGE_PANES,
                                          PRODUCT_ALL_STORAGE_PANES,
                                          PRODUCT_CLOAK_PACK,
                                          PRODUCT_CROWN_PACK,
                                          PRODUCT_CROWN,
                                          PRODUCT_LANTERN_CLOAK,
                                          PRODUCT_CROWN_HAT,
                                          PRODUCT_EMBER_CLOAK,
                                          PRODUCT_FROST_CLOAK,
                                          PRODUCT_DIVER_PACK,
                                          PRODUCT_DIVER,
                                          PRODUCT_DIVER_HELMET,
                                          PRODUCT_HARVEST_PACK,
                                          PRODUCT_HARVEST,
                                          PRODUCT_HARVEST_WREATH,
                                          PRODUCT_TOLLKEEPER_PACK,
                                          PRODUCT_TOLLKEEPER,
                                          PRODUCT_TOLLKEEPER_HAT,
                                          PRODUCT_MILLER_PACK,
                                          PRODUCT_MILLER,
                                          PRODUCT_MILLER_MASK,
                                          PRODUCT_MERCENARY,
                                          PRODUCT_NAME_CHANGE,
                                          PRODUCT_MAKEOVER,
                                          PRODUCT_NAME_CHANGE_AND_MAKEOVER,
                                          PRODUCT_FULL_MAKEOVER,
                                          PRODUCT_TALES,
                                          PRODUCT_SHARED_SKILLS,
                                          PRODUCT_ALL_SKILLS,
                                          PRODUCT_ALL_UPGRADES,
                                          PRODUCT_TRAVELLER_GOODS,
                                          PRODUCT_TRAVELLER_GOODS + 1,
                                          PRODUCT_TRAVELLER_GOODS + 2,
                                          PRODUCT_TRAVELLER_GOODS + 3,
                                          PRODUCT_TRAVELLER_GOODS + 4,
                                          PRODUCT_TRAVELLER_GOODS + 5,
                                          PRODUCT_CHARACTER_SLOT};
static constexpr ConstSpan STARTING_PRODUCTS[STORE_CATEGORIES] = {
    {FIRST_CATEGORY, ArrayLength(FIRST_CATEGORY)}, {SECOND_CATEGORY, ArrayLength(SECOND_CATEGORY)}};

void CCatalogPage::OnCreate(FrameParam) {
    static constexpr CtlViewPage DETAILS = {.styles = FRAME_STYLE_NONE, .proc = StoreDetailsProc};
    FrameSubclass(FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_PRODUCTS, StoreProductListProc), StorePanelProc);
    for (u32 i = 0; i < PANE_COUNT; ++i) {
        const FrameId pane =
            FrameCreate(Id(), CTLVIEW_STYLE_SCROLL_RIGHT, CHILD_PANE + i, UiCtlViewProc, &DETAILS);
        FrameSubclass(pane, StorePanelProc);
        FrameFadeOpacity(pane, 0, 0, 0, FRAME_FADE_FROM_SOURCE);  // hidden until ShowProduct
        HandleChild(CHILD_PANE + i, &CCatalogPage::AnimateIntoCart);
    }
    Listen<StoreCategoryOpened>(&CCatalogPage::OnCategoryOpened);
    Listen<StoreProductSelected>(&CCatalogPage::ShowProduct);
    FrameSubscribe<FrameMsgBeforeRender>(Id());
    OnCategoryOpened({FrameQueryAll<StoreCategoryQuery>().category});
}

void CCatalogPage::OnCategoryOpened(const StoreCategoryOpened & opened) {
    if (std::exchange(m_category, opened.category) == opened.category) return;
    m_listVisibility.target = 0;
    if (opened.category >= STORE_CATEGORIES) return;
    const ConstSpan products = STARTING_PRODUCTS[opened.category];
    const auto * const product = std::find_if(products.begin(), products.end(), [](u32 candidate) {
        return StoreIsSoldInPlayerRegion(candidate) && StoreIsOffered(candidate);
    });
    if (product == products.end()) return;
    m_listVisibility.target = 1;
    ShowProduct({*product});
}

void CCatalogPage::ShowProduct(const StoreProductSelected & selected) {
    constexpr f32 FADE_SECONDS = 0.25f;
    if (std::exchange(m_shownProduct, selected.product) == selected.product) return;
    // Two panes take turns, so that one fades out while the other fades in.
    const u32 previousPane = std::exchange(m_activePane, 1 - m_activePane);
    StoreDetailsHideSkills(Child(CHILD_PANE + previousPane));
    m_paneVisibility[previousPane].target = 0;
    m_paneVisibility[m_activePane].target = 1;
    FrameFadeOpacity(Child(CHILD_PANE + previousPane), 1, 0, FADE_SECONDS);
    FrameFadeOpacity(Child(CHILD_PANE + m_activePane), 0, 1, FADE_SECONDS);
    if (selected.product >= STORE_ENTRIES) return;
    StoreDetailsShowProduct(Child(CHILD_PANE + m_activePane), selected.product);
    // For the other pages. This one ignores the event, because it already shows the product.
    FrameBroadcast(StoreProductSelected{selected.product});
}

void CCatalogPage::CloseCategory() {
    if (m_category < STORE_CATEGORIES) {
        m_listVisibility.target = 0;
        m_category = STORE_CATEGORY_NONE;
    }
    FrameBroadcast(StoreCatalogClosed{});
}

// --- layout and animation -------------------------------------------------------------------------------------

void CCatalogPage::OnBeforeRender(const FrameMsgBeforeRender & render) {
    constexpr f32 MIN_DISTANCE = 0.0005f;
    bool isMoving = false;
    for (MathSpring * spring : {&m_listVisibility, &m_paneVisibility[0], &m_paneVisibility[1]}) {
        if (spring->value == spring->target) continue;
        isMoving = true;
        MathSmoothDamp(spring, render.seconds);
        if (std::abs(spring->value - spring->target) < MIN_DISTANCE)
            spring->value = spring->target, spring->velocity = 0;
    }
    if (isMoving) LayOut(FrameGetGeometry(Id()).size);
}

void CCatalogPage::LayOut(const Coord2f & size) {
    constexpr f32 LIST_WIDTH = 290, LIST_BOTTOM = 66, LIST_SLIDE_DISTANCE = 330, LIST_HIDDEN_X = -340;
    constexpr f32 PANE_LEFT = 315, PANE_WIDTH_MARGIN = 340, PANE_TOP = 25,
                  PANE_HEIGHT_MARGIN = LIST_BOTTOM + PANE_TOP;
    FrameSetRect(Child(CHILD_PRODUCTS),
                 {m_listVisibility.value * LIST_SLIDE_DISTANCE + LIST_HIDDEN_X, LIST_BOTTOM},
                 {LIST_WIDTH, std::max(1.0f, size.y - LIST_BOTTOM)});
    const Coord2f maxSize = {std::max(1.0f, size.x - PANE_WIDTH_MARGIN),
                             std::max(1.0f, size.y - PANE_HEIGHT_MARGIN)};
    for (u32 i = 0; i < PANE_COUNT; ++i) {
        const FrameId pane = Child(CHILD_PANE + i);
        const Coord2f contentSize = FrameCalcSize(pane, maxSize);
        const f32 height = std::clamp(contentSize.y, 1.0f, maxSize.y);
        FrameShow(pane, m_paneVisibility[i].value > 0 || m_paneVisibility[i].target > 0);
        FrameSetRect(pane, {(1 - m_paneVisibility[i].value) * size.x + PANE_LEFT, size.y - height - PANE_TOP},
                     {maxSize.x, height});
    }
}

// --- adding to the cart -------------------------------------------------------------------------------------------

void CCatalogPage::AnimateIntoCart(u32 pane, const StoreImageFlight & incompleteFlight) {
    constexpr i32 DEPTH = 3;
    StoreImageFlight flight = incompleteFlight;
    StoreCartRectQuery cartQuery;
    Notify(cartQuery);
    if (IsDestroyed()) return;
    const Rect2f & cartButton = cartQuery.rect;
    const f32 buttonHeight = cartButton.y1 - cartButton.y0;
    flight.start = FrameMapPoint(CtlViewGetPage(Child(pane)), flight.start, Id());
    flight.end = {(cartButton.x0 + cartButton.x1) / 2, cartButton.y0};
    flight.endSize = {buttonHeight, buttonHeight};
    DestroyChild(CHILD_FLYING_IMAGE);
    FrameSetDepth(FrameCreate(Id(), FRAME_STYLE_POPUP, CHILD_FLYING_IMAGE, StoreFlyingPictureProc, &flight),
                  DEPTH);
}

void StoreCatalogProc(const FrameMsg & msg) { UiCtlInstanceProc<CCatalogPage>(msg); }
void StoreCatalogCloseCategory(FrameId page) { CtlCall(page, &CCatalogPage::CloseCategory); }
