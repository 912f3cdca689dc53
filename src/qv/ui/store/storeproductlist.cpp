// The products of the open category, in a list that slides up when another category is opened.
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

// --- the line above the list -------------------------------------------------------------------------------------

namespace {

class CListHeader final : public UiCtlInstance {
public:
    void Show(u32 category) {  // STORE_CATEGORIES: it goes
        constexpr f32 FADE = 0.125f;
        constexpr TextId TEXT_NAMES[STORE_CATEGORIES] = {TextId{32943}, TextId{32944}};
        const FrameId name = Child(CHILD_NAME);
        if (category >= STORE_CATEGORIES) return FrameFadeOpacity(name, 1, 0, FADE);
        CtlTextSetCodedText(name, TextEncode(TEXT_NAMES[category]));
        FrameFadeOpacity(name, 0, 1, FADE);
    }

private:
    enum ChildCode : u32 {
        CHILD_NAME,
        CHILD_DIVIDER,
    };
    static constexpr f32 DIVIDER = 4;

    void OnCreate(FrameParam) override {
        const FrameId name = FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_NAME, CtlTextProc);
        FrameSetTextStyle(name, CONST_STYLE_HEADER_2);
        FrameSetOpacity(name, 0);
        StoreImageCreate(Id(), CHILD_DIVIDER, STORE_ART_DIVIDER);
    }
    void OnMeasure(FrameMsgMeasure & measure) override {
        measure.size = {measure.limit.x, FrameTextStyleGetFontHeight(CONST_STYLE_HEADER_2) + 2 * DIVIDER};
        SkipBase();
    }
    void OnSize(const FrameMsgSize & size) override {
        const f32 gap = FrameGetFontHeight(Id()) / 2, width = std::max(1.0f, size.size.x - gap);
        FrameSetRect(Child(CHILD_NAME), {gap, 2 * DIVIDER}, {width, size.size.y - 2 * DIVIDER});
        FrameSetRect(Child(CHILD_DIVIDER), {0, 0}, {width, DIVIDER});
    }
};

// --- the list --------------------------------------------------------------------------------------------------------

class CProductList final : public UiCtlInstance {
private:
    void OnCreate(FrameParam) override;
    void OnSize(const FrameMsgSize & size) override {
        m_size = size.size;
        Place();
    }
    void OnBeforeRender(const FrameMsgBeforeRender & render) override;

    void Open(const StoreCategoryOpened & opened);
    void Select(const StoreProductShown & shown) {
        m_shown = shown.product;
        FrameSetTimer(Id(), 0, 0);
    }
    void OnTimer(const FrameMsgTimer &) override;
    void Fill();
    void Place();

    MathSpring m_rise = {0.125f, 0, 0, 0};
    Coord2f m_size = {1, 1};
    u32 m_category = STORE_CATEGORIES;
    u32 m_shown = STORE_PRODUCT_NONE;
};

}  // namespace

void CProductList::OnCreate(FrameParam) {
    static constexpr CtlViewPage PRODUCTS = {0, CtlFrameListProc};
    const FrameId view = FrameCreate(Id(), CTLVIEW_STYLE_SCROLL_RIGHT, 0, UiCtlViewProc, &PRODUCTS);
    constexpr i32 LINE = 64;  // half an entry
    CtlViewSetLineStep(view, LINE);
    CtlViewSetHeader(view, 0, UiCtlInstanceProc<CListHeader>);
    CtlFrameListSetSortHandler(CtlViewGetPage(view), [](FrameId a, FrameId b) {
        const u32 first = FrameGetChildId(a), second = FrameGetChildId(b);
        return first < STORE_ENTRIES && second < STORE_ENTRIES &&
               ConstStoreGet(first).sortIndex > ConstStoreGet(second).sortIndex;
    });
    Listen<AccountChanged>(&CProductList::Fill);
    Listen<StoreCartAdded>(&CProductList::Fill);
    Listen<StoreCartRemoved>(&CProductList::Fill);
    Listen<StoreCartChanged>(&CProductList::Fill);
    Listen<StoreCartVariantsApplied>(&CProductList::Fill);
    Listen<StoreCategoryOpened>(&CProductList::Open);
    Listen<StoreProductShown>(&CProductList::Select);
    FrameSubscribe<FrameMsgBeforeRender>(Id());
    Open({FrameQueryAll<StoreCategoryQuery>().category});
}

void CProductList::Open(const StoreCategoryOpened & opened) {
    if (std::exchange(m_category, opened.category) == opened.category) return;
    m_rise.target = 0;
    CtlCall(CtlViewGetHeader(Child(0)), &CListHeader::Show, STORE_CATEGORIES);
}

void CProductList::Fill() {
    if (m_category >= STORE_CATEGORIES) return;
    const FrameId view = Child(0);
    const i32 scrolled = CtlViewGetScrollDataV(view).pos;
    CtlFrameListClear(view);
    for (const u32 product : StoreGetCategory(m_category))
        if (StoreIsSoldHere(product) && StoreIsOffered(product))
            StoreTileSetShown(CtlFrameListAddItem(view, 0, product, StoreTileProc, &product), m_shown);
    CtlViewSetScrollPosV(view, scrolled);
}

void CProductList::OnTimer(const FrameMsgTimer &) {  // the entries have their places
    const FrameId item = CtlFrameListGetItemFrameId(CtlViewGetPage(Child(0)), m_shown);
    if (!item) return;
    const FrameGeometry at = FrameGetGeometry(item);
    CtlViewMakeVisible(Child(0), MathRectFromPosSize(at.position, at.size));
}

void CProductList::OnBeforeRender(const FrameMsgBeforeRender & render) {
    constexpr f32 GONE = 0.01f;
    if (m_rise.target == 0 && m_rise.value < GONE && m_category < STORE_CATEGORIES) {
        m_rise.target = 1;
        Fill();
        CtlViewSetScrollPosV(Child(0), 0);
        FrameSetTimer(Id(), 0, 0);
        CtlCall(CtlViewGetHeader(Child(0)), &CListHeader::Show, m_category);
    }
    if (m_rise.value == m_rise.target) return;
    MathSmoothDamp(&m_rise, render.seconds);
    if (m_rise.target == 1 && m_rise.value > 1 - GONE / 10) m_rise.value = 1;
    Place();
}

void CProductList::Place() {
    constexpr f32 LEFT = 10;
    const f32 screen = FrameGetGeometry(FRAME_ROOT).size.y;
    FrameSetRect(Child(0), {LEFT, (m_rise.value - 1) * std::max(screen, m_size.y)},
                 {std::max(1.0f, m_size.x - LEFT), std::max(1.0f, m_size.y)});
}

void StoreProductListProc(const FrameMsg & msg) { UiCtlInstanceProc<CProductList>(msg); }
