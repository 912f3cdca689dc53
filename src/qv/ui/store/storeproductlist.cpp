// The products of the open category. The list slides out and in again when another category is opened.
#include "engine/controls/ctltext.h"
#include "engine/controls/list/ctlframelist.h"
#include "qv/account/acctcli.h"
#include "qv/const/consttext.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/store/storeart.h"
#include "qv/ui/store/storecontrols.h"
#include "qv/ui/store/storedetails.h"
#include "qv/ui/store/storestart.h"
#include <algorithm>

// --- header ------------------------------------------------------------------------------------------------------

namespace {

class CListHeader final : public UiCtlInstance {
public:
    void ShowCategory(u32 category) {  // STORE_CATEGORY_NONE: fades out
        constexpr f32 FADE_SECONDS = 0.125f;
        constexpr TextId TEXT_NAMES[STORE_CATEGORIES] = {TextId{32943}, TextId{32944}};
        const FrameId name = Child(CHILD_NAME);
        if (category >= STORE_CATEGORIES) return FrameFadeOpacity(name, 1, 0, FADE_SECONDS);
        CtlTextSetCodedText(name, TextEncode(TEXT_NAMES[category]));
        FrameFadeOpacity(name, 0, 1, FADE_SECONDS);
    }

private:
    enum ChildCode : u32 {
        CHILD_NAME,
        CHILD_DIVIDER,
    };
    static constexpr f32 DIVIDER_HEIGHT = 4;

    void OnCreate(FrameParam) override {
        const FrameId name = FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_NAME, CtlTextProc);
        FrameSetTextStyle(name, CONST_STYLE_HEADER_2);
        FrameSetOpacity(name, 0);
        StoreImageCreate(Id(), CHILD_DIVIDER, STORE_ART_DIVIDER);
    }
    void OnMeasure(FrameMsgMeasure & measure) override {
        measure.size = {measure.limit.x,
                        FrameTextStyleGetFontHeight(CONST_STYLE_HEADER_2) + 2 * DIVIDER_HEIGHT};
        SkipBaseProc();
    }
    void OnSize(const FrameMsgSize & msg) override {
        const f32 gap = FrameGetFontHeight(Id()) / 2, width = std::max(1.0f, msg.size.x - gap);
        FrameSetRect(Child(CHILD_NAME), {gap, 2 * DIVIDER_HEIGHT}, {width, msg.size.y - 2 * DIVIDER_HEIGHT});
        FrameSetRect(Child(CHILD_DIVIDER), {0, 0}, {width, DIVIDER_HEIGHT});
    }
};

// --- list ------------------------------------------------------------------------------------------------------------

class CProductList final : public UiCtlInstance {
private:
    static constexpr u32 CHILD_VIEW = 0;
    static constexpr u32 TIMER_SCROLL = 0;  // scrolls to the shown product

    void OnCreate(FrameParam) override;
    void OnSize(const FrameMsgSize & msg) override {
        m_size = msg.size;
        UpdatePosition();
    }
    void OnBeforeRender(const FrameMsgBeforeRender & render) override;

    void OnCategoryOpened(const StoreCategoryOpened & opened);
    void OnProductSelected(const StoreProductSelected & selected) {
        m_shownProduct = selected.product;
        FrameSetTimer(Id(), TIMER_SCROLL, FRAME_NEXT_TICK);
    }
    void OnTimer(const FrameMsgTimer &) override;
    void FillList();
    void UpdatePosition();

    // 0: above the page, 1: visible
    MathSpring m_visibility = {0.125f, 0, 0, 0};
    Coord2f m_size = {1, 1};
    u32 m_category = STORE_CATEGORY_NONE;
    u32 m_shownProduct = STORE_PRODUCT_NONE;
};

}  // namespace

void CProductList::OnCreate(FrameParam) {
    static constexpr CtlViewPage PRODUCTS = {.styles = FRAME_STYLE_NONE, .proc = CtlFrameListProc};
    const FrameId view = FrameCreate(Id(), CTLVIEW_STYLE_SCROLL_RIGHT, CHILD_VIEW, UiCtlViewProc, &PRODUCTS);
    constexpr i32 SCROLL_STEP = 64;  // half the height of an entry
    CtlViewSetLineStep(view, SCROLL_STEP);
    CtlViewSetHeader(view, FRAME_STYLE_NONE, UiCtlInstanceProc<CListHeader>);
    CtlFrameListSetSortHandler(CtlViewGetPage(view), [](FrameId a, FrameId b) {
        const u32 firstProduct = FrameGetChildId(a), secondProduct = FrameGetChildId(b);
        return firstProduct < STORE_ENTRIES && secondProduct < STORE_ENTRIES &&
               ConstStoreGet(firstProduct).sortIndex > ConstStoreGet(secondProduct).sortIndex;
    });
    Listen<AccountChanged>(&CProductList::FillList);
    Listen<StoreCartAdded>(&CProductList::FillList);
    Listen<StoreCartRemoved>(&CProductList::FillList);
    Listen<StoreCartChanged>(&CProductList::FillList);
    Listen<StoreCartVariantsApplied>(&CProductList::FillList);
    Listen<StoreCategoryOpened>(&CProductList::OnCategoryOpened);
    Listen<StoreProductSelected>(&CProductList::OnProductSelected);
    FrameSubscribe<FrameMsgBeforeRender>(Id());
    OnCategoryOpened({FrameQueryAll<StoreCategoryQuery>().category});
}

void CProductList::OnCategoryOpened(const StoreCategoryOpened & opened) {
    if (std::exchange(m_category, opened.category) == opened.category) return;
    m_visibility.target = 0;  // OnBeforeRender shows the new products when the old ones have disappeared
    CtlCall(CtlViewGetHeader(Child(CHILD_VIEW)), &CListHeader::ShowCategory, STORE_CATEGORY_NONE);
}

void CProductList::FillList() {
    if (m_category >= STORE_CATEGORIES) return;
    const FrameId view = Child(CHILD_VIEW);
    const i32 scrollPos = CtlViewGetScrollDataV(view).pos;
    CtlFrameListClear(view);
    for (const u32 product : StoreGetCategory(m_category))
        if (StoreIsSoldInPlayerRegion(product) && StoreIsOffered(product))
            StoreTileSetSelectedProduct(
                CtlFrameListAddItem(view, FRAME_STYLE_NONE, product, StoreTileProc, &product),
                m_shownProduct);
    CtlViewSetScrollPosV(view, scrollPos);
}

void CProductList::OnTimer(const FrameMsgTimer &) {  // after the layout of the new entries
    const FrameId tile = CtlFrameListGetItemFrameId(CtlViewGetPage(Child(CHILD_VIEW)), m_shownProduct);
    if (!tile) return;
    const FrameGeometry tileGeometry = FrameGetGeometry(tile);
    CtlViewMakeVisible(Child(CHILD_VIEW), MathRectFromPosSize(tileGeometry.position, tileGeometry.size));
}

void CProductList::OnBeforeRender(const FrameMsgBeforeRender & render) {
    constexpr f32 MIN_DISTANCE = 0.01f;
    // When the previous products have disappeared, shows those of the new category.
    if (m_visibility.target == 0 && m_visibility.value < MIN_DISTANCE && m_category < STORE_CATEGORIES) {
        m_visibility.target = 1;
        FillList();
        CtlViewSetScrollPosV(Child(CHILD_VIEW), 0);
        FrameSetTimer(Id(), TIMER_SCROLL, FRAME_NEXT_TICK);
        CtlCall(CtlViewGetHeader(Child(CHILD_VIEW)), &CListHeader::ShowCategory, m_category);
    }
    if (m_visibility.value == m_visibility.target) return;
    MathSmoothDamp(&m_visibility, render.seconds);
    if (m_visibility.target == 1 && m_visibility.value > 1 - MIN_DISTANCE / 10) m_visibility.value = 1;
    UpdatePosition();
}

void CProductList::UpdatePosition() {
    constexpr f32 LEFT_MARGIN = 10;
    const f32 screenHeight = FrameGetGeometry(FRAME_ROOT).size.y;
    FrameSetRect(Child(CHILD_VIEW),
                 {LEFT_MARGIN, (m_visibility.value - 1) * std::max(screenHeight, m_size.y)},
                 {std::max(1.0f, m_size.x - LEFT_MARGIN), std::max(1.0f, m_size.y)});
}

void StoreProductListProc(const FrameMsg & msg) { UiCtlInstanceProc<CProductList>(msg); }
