#include "qv/ui/store/storecatalog.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/store/storecontrols.h"
#include "qv/ui/store/storedetails.h"
#include <algorithm>
#include <cmath>

namespace {

class CCatalog final : public UiCtlInstance {
public:
    void GoToStart();

private:
    enum ChildCode : u32 {
        CHILD_PRODUCTS,
        CHILD_PANE,  // two of them take turns: one comes while the other goes
        CHILD_PANE_2,
        CHILD_FLYING,
    };
    static constexpr u32 PANES = 2;

    void OnCreate(FrameParam) override;
    void OnSize(const FrameMsgSize & size) override { Place(size.size); }
    void OnEnable(const FrameMsgEnable & msg) override {
        if (!msg.isEnabled) StoreDetailsLeave(Child(CHILD_PANE + m_front));
    }
    void OnBeforeRender(const FrameMsgBeforeRender & render) override;

    void Open(const StoreCategoryOpened & opened);
    void Show(const StoreProductShown & shown);
    void LetFly(u32 pane, const StoreFlight & added);
    void Place(const Coord2f & size);

    MathSpring m_list = {0.125f, 0, 0, 0};
    MathSpring m_panes[PANES] = {{0.25f, 0, 0, 0}, {0.25f, 0, 0, 0}};
    u32 m_front = 1;
    u32 m_category = ~0u;  // nothing was opened yet; STORE_CATEGORIES: none is open
    u32 m_shown = STORE_PRODUCT_NONE;
};

}  // namespace

// What is looked for in a category when it opens, in this order.
static constexpr u32 FIRST_CATEGORY[] = {17, 66, 14, 65, 7, 8, 9, 10, 11, 12, 64, 31, 32,
                                         33, 34, 35, 36, 0, 1, 2, 3,  4,  5,  67, 63};
static constexpr u32 SECOND_CATEGORY[] = {90, 91, 92, 87, 88, 89, 83, 86, 84, 80, 85, 81, 82, 76,
                                          74, 75, 79, 77, 78, 73, 71, 72, 70, 68, 69, 61, 58, 59,
                                          60, 62, 56, 49, 54, 55, 37, 38, 39, 40, 41, 42, 19};
static constexpr ConstSpan CATEGORIES[STORE_CATEGORIES] = {{FIRST_CATEGORY, ArrayLength(FIRST_CATEGORY)},
                                                           {SECOND_CATEGORY, ArrayLength(SECOND_CATEGORY)}};

void CCatalog::OnCreate(FrameParam) {
    static constexpr CtlViewPage DETAILS = {0, StoreDetailsProc};
    FrameSubclass(FrameCreate(Id(), 0, CHILD_PRODUCTS, StoreProductListProc), StorePanelProc);
    for (u32 i = 0; i < PANES; ++i) {
        const FrameId pane =
            FrameCreate(Id(), CTLVIEW_STYLE_SCROLL_RIGHT, CHILD_PANE + i, UiCtlViewProc, &DETAILS);
        FrameSubclass(pane, StorePanelProc);
        FrameFadeOpacity(pane, 0, 0, 0, FRAME_FADE_FROM_SOURCE);
        HandleChild(CHILD_PANE + i, &CCatalog::LetFly);
    }
    Listen<StoreCategoryOpened>(&CCatalog::Open);
    Listen<StoreProductShown>(&CCatalog::Show);
    FrameSubscribe<FrameMsgBeforeRender>(Id());
    Open({FrameQueryAll<StoreCategoryQuery>().category});
}

void CCatalog::Open(const StoreCategoryOpened & opened) {
    if (std::exchange(m_category, opened.category) == opened.category) return;
    m_list.target = 0;
    if (opened.category >= STORE_CATEGORIES) return;
    const ConstSpan products = CATEGORIES[opened.category];
    const auto * const first = std::find_if(products.begin(), products.end(), [](u32 product) {
        return StoreIsSoldHere(product) && StoreIsOffered(product);
    });
    if (first == products.end()) return;
    m_list.target = 1;
    Show({*first});
}

void CCatalog::Show(const StoreProductShown & shown) {
    constexpr f32 FADE = 0.25f;
    if (std::exchange(m_shown, shown.product) == shown.product) return;
    const u32 before = std::exchange(m_front, 1 - m_front);
    StoreDetailsLeave(Child(CHILD_PANE + before));
    m_panes[before].target = 0;
    m_panes[m_front].target = 1;
    FrameFadeOpacity(Child(CHILD_PANE + before), 1, 0, FADE);
    FrameFadeOpacity(Child(CHILD_PANE + m_front), 0, 1, FADE);
    if (shown.product >= STORE_ENTRIES) return;
    StoreDetailsShow(Child(CHILD_PANE + m_front), shown.product);
    FrameBroadcast(StoreProductShown{shown.product});
}

void CCatalog::GoToStart() {
    if (m_category < STORE_CATEGORIES) {
        m_list.target = 0;
        m_category = STORE_CATEGORIES;
    }
    FrameBroadcast(StoreCatalogClosed{});
}

// --- where everything lies ------------------------------------------------------------------------------------

void CCatalog::OnBeforeRender(const FrameMsgBeforeRender & render) {
    constexpr f32 STILL = 0.0005f;
    bool isMoving = false;
    for (MathSpring * spring : {&m_list, &m_panes[0], &m_panes[1]}) {
        if (spring->value == spring->target) continue;
        isMoving = true;
        MathSmoothDamp(spring, render.seconds);
        if (std::abs(spring->value - spring->target) < STILL)
            spring->value = spring->target, spring->velocity = 0;
    }
    if (isMoving) Place(FrameGetGeometry(Id()).size);
}

void CCatalog::Place(const Coord2f & size) {
    constexpr f32 LIST_WIDTH = 306, LIST_BOTTOM = 66, LIST_WAY = 330, LIST_OUT = -340;
    constexpr f32 PANE_LEFT = 315, PANE_ASIDE = 340, PANE_TOP = 25, PANE_BELOW = LIST_BOTTOM + PANE_TOP;
    FrameSetRect(Child(CHILD_PRODUCTS), {m_list.value * LIST_WAY + LIST_OUT, LIST_BOTTOM},
                 {LIST_WIDTH, std::max(1.0f, size.y - LIST_BOTTOM)});
    const Coord2f room = {std::max(1.0f, size.x - PANE_ASIDE), std::max(1.0f, size.y - PANE_BELOW)};
    for (u32 i = 0; i < PANES; ++i) {
        const FrameId pane = Child(CHILD_PANE + i);
        const Coord2f wanted = FrameCalcSize(pane, room);
        const f32 height = std::clamp(wanted.y, 1.0f, room.y);
        FrameShow(pane, m_panes[i].value > 0 || m_panes[i].target > 0);
        FrameSetRect(pane, {(1 - m_panes[i].value) * size.x + PANE_LEFT, size.y - height - PANE_TOP},
                     {room.x, height});
    }
}

// --- into the cart ------------------------------------------------------------------------------------------------

void CCatalog::LetFly(u32 pane, const StoreFlight & added) {
    constexpr i32 ABOVE = 3;
    StoreFlight flight = added;
    StoreCartRectQuery place;
    Notify(place);
    if (IsDestroyed()) return;
    const Rect2f & cart = place.rect;
    const f32 side = cart.y1 - cart.y0;
    flight.start = FrameMapPoint(CtlViewGetPage(Child(pane)), flight.start, Id());
    flight.end = {(cart.x0 + cart.x1) / 2, cart.y0};
    flight.endSize = {side, side};
    DestroyChild(CHILD_FLYING);
    FrameSetDepth(FrameCreate(Id(), FRAME_STYLE_POPUP, CHILD_FLYING, StoreFlyingPictureProc, &flight), ABOVE);
}

void StoreCatalogProc(const FrameMsg & msg) { UiCtlInstanceProc<CCatalog>(msg); }
void StoreCatalogReset(FrameId page) { CtlCall(page, &CCatalog::GoToStart); }
