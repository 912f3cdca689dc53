// The start page: a banner, and a row of products per category.
#include "qv/ui/store/storestart.h"
#include "engine/controls/list/ctlframelist.h"
#include "engine/controls/view/ctltextml.h"
#include "engine/gr/fnt/grfont.h"
#include "qv/const/consttext.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictllayoutpanel.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/store/storeart.h"
#include "qv/ui/store/storebanner.h"
#include "qv/ui/store/storecontrols.h"
#include "qv/ui/uiart.h"
#include <algorithm>
#include <array>
#include <span>

// Builds the start page according to the offers active in the cart. CStartPage picks a banner
// through FindBannerOrProduct and adds a CCategoryRow per category to a scrolling list. Such a row
// holds a CCategoryHeader and a list of product tiles, which WrapTiles breaks into lines; it is
// filled on creation and again on StoreCartVariantsApplied. Clicks on a header or the banner
// change nothing on the page itself but are broadcast as StoreOpenCategory, followed by
// StoreProductSelected for the banner.
static constexpr u32 TEXT_STYLE_COLOR = 0;

// TEXT_STYLE_COLOR skips the colour call and so leaves the colour to the text style. Without a
// colour argument the text is white.
static FrameId AddText(FrameId parent, u32 childCode, TextId text, u32 style, u32 color = UI_WHITE) {
    const FrameId frame = FrameCreate(parent, FRAME_STYLE_SIZED, childCode, CtlTextMlProc, TextEncode(text));
    FrameSetTextStyle(frame, style);
    CtlTextMlSetTextFlags(frame, GR_FONT_GLOW);
    if (color != TEXT_STYLE_COLOR) CtlTextMlSetColor(frame, color);
    return frame;
}

static void DrawBand(FrameId frame, const FrameMsgDraw & draw) {
    // The part of the art to take; it is drawn over the whole client area of the frame.
    constexpr FrameArtRegion USED_REGION = {{0, 0}, {32, 24}};
    if (draw.Has(FRAME_LAYER_BACKGROUND))
        UiArtDrawPart(frame, draw.clientRect, STORE_ART_BAND, USED_REGION, FRAME_LAYER_BACKGROUND);
}

// --- header of a category -----------------------------------------------------------------------------------------

namespace {
class CCategoryHeader final : public UiCtlInstance {
private:
    enum ChildCode : u32 {
        CHILD_SHOW_ALL,
        CHILD_NAME,
    };

    void OnCreate(FrameParam category) override;
    void OnSize(const FrameMsgSize & msg) override;
    void OnMeasure(FrameMsgMeasure & measure) override;
    void OnDraw(const FrameMsgDraw & draw) override { DrawBand(Id(), draw); }
    // A left click on the band does the same as the link, which is bound to OpenCategory in
    // OnCreate.
    void OnMouseDown(const FrameMsgMouseDown & mouse) override {
        if (mouse.button == FRAME_BUTTON_LEFT) OpenCategory();
    }
    void OpenCategory() {
        StorePlayClick();
        FrameBroadcast(StoreOpenCategory{m_category});
    }

    u32 m_category = 0;
};
}  // namespace

void CCategoryHeader::OnCreate(FrameParam category) {
    constexpr TextId TEXT_SHOW_ALL{73492}, TEXT_NAMES[STORE_CATEGORIES] = {TextId{73494}, TextId{73495}};
    if (!VERIFY(category.Is<u32>())) return;
    // The range is not tested here: CCategoryRow checks the index against STORE_CATEGORIES before
    // it creates this header, and the lookup in TEXT_NAMES relies on that.
    m_category = *category.As<u32>();
    const FrameId name = AddText(Id(), CHILD_NAME, TEXT_NAMES[m_category], CONST_STYLE_HEADER_2);
    // The name lies on top of the band; ignoring the mouse lets a click on it count as a click on
    // the header.
    FrameIgnoreMouse(name);
    AddText(Id(), CHILD_SHOW_ALL, TEXT_SHOW_ALL, CONST_STYLE_EMPHASIS, TEXT_STYLE_COLOR);
    HandleChild<LinkClicked>(CHILD_SHOW_ALL, &CCategoryHeader::OpenCategory);
}

void CCategoryHeader::OnMeasure(FrameMsgMeasure & measure) {
    // Half a font height goes above the name and half below it. With a font height of 16 and a
    // name 20 high, the header is 36 high and OnSize puts the name at 8 to 28.
    const f32 height = FrameCalcSize(Child(CHILD_NAME), {}).y + FrameGetFontHeight(Id());
    measure.size = {measure.limit.x, height};
    SkipBaseProc();
}

void CCategoryHeader::OnSize(const FrameMsgSize & msg) {
    constexpr f32 SPACING = 50;
    const Coord2f nameSize = FrameCalcSize(Child(CHILD_NAME), {}),
                  showAllSize = FrameCalcSize(Child(CHILD_SHOW_ALL), {});
    // Only the name is centred; the link follows to its right and does not shift it. In a header
    // 600 wide, a name 100 wide starts at 250 and the link at 250 + 100 + 50 = 400.
    const f32 nameLeft = (msg.size.x - nameSize.x) / 2;
    FrameSetRect(Child(CHILD_NAME), {nameLeft, msg.size.y - FrameGetFontHeight(Id()) / 2 - nameSize.y},
                 nameSize);
    FrameSetRect(Child(CHILD_SHOW_ALL), {nameLeft + nameSize.x + SPACING, (msg.size.y - showAllSize.y) / 2},
                 showAllSize);
}

// --- category: header and a row of products -----------------------------------------------------------------------------

static constexpr StoreProduct NO_PRODUCT = STORE_ENTRIES;
// Tiles appear in this order; FillProductList drops those that are not offered.
static constexpr StoreProduct CHAPTER_PRODUCTS[] = {  // shown as their regional variants
    PRODUCT_ALL_AND_EXPANSION, PRODUCT_ALL_CHAPTERS,        PRODUCT_FIRST_AND_EXPANSION,
    PRODUCT_FIRST_CHAPTER,     PRODUCT_TRAVELLER_EDITION,   PRODUCT_SECOND_AND_EXPANSION,
    PRODUCT_SECOND_CHAPTER,    PRODUCT_THIRD_AND_EXPANSION, PRODUCT_THIRD_CHAPTER,
    PRODUCT_WORKSHOP,          PRODUCT_EXPANSION,           PRODUCT_FIRST_WITH_EXPANSION};
// Searched from the top: with 0x800 and 0x2000 both active, the products of 0x800 are shown. The
// entry with flag 0 must stay last. It matches under all conditions, so it would hide entries
// after it, and without it the search in FillProductList could end with nothing to dereference.
static constexpr struct {
    u32 offerFlag;  // StoreOffer; the first active one counts. 0: default
    // Sets with fewer than six products are filled up with NO_PRODUCT, which gets no tile.
    std::array<StoreProduct, 6> products;
} EXTRA_PRODUCTS[] = {
    {0x800,
     {PRODUCT_STORAGE_PANE, PRODUCT_SHARED_SKILLS, PRODUCT_FIRST_SKILLS, PRODUCT_SECOND_SKILLS,
      PRODUCT_THIRD_SKILLS, PRODUCT_EXPANSION_SKILLS}},
    {0x1000,
     {PRODUCT_MILLER_PACK, PRODUCT_HARVEST_PACK, PRODUCT_MOTH_PACK, NO_PRODUCT, NO_PRODUCT, NO_PRODUCT}},
    {0x2000,
     {PRODUCT_CHARACTER_SLOT, PRODUCT_MERCENARY, PRODUCT_STORAGE_PANE, PRODUCT_ALL_STORAGE_PANES,
      PRODUCT_NAME_CHANGE, PRODUCT_SHARED_SKILLS}},
    {0x4000,
     {PRODUCT_MAKEOVER, PRODUCT_NAME_CHANGE, PRODUCT_STORAGE_PANE, PRODUCT_ALL_STORAGE_PANES,
      PRODUCT_MERCENARY, PRODUCT_CHARACTER_SLOT}},
    {0x10000,
     {PRODUCT_CHARACTER_SLOT, PRODUCT_STORAGE_PANE, PRODUCT_THREE_STORAGE_PANES, PRODUCT_ALL_STORAGE_PANES,
      PRODUCT_MERCENARY, PRODUCT_NAME_CHANGE}},
    {0,
     {PRODUCT_MERCENARY, PRODUCT_NAME_CHANGE, PRODUCT_SHARED_SKILLS, PRODUCT_STORAGE_PANE,
      PRODUCT_ALL_STORAGE_PANES, PRODUCT_CHARACTER_SLOT}},
};

// Arranges tiles from left to right, with line breaks. `placeTile` receives each tile, its position (y down) and
// size.
template <class T>
static Coord2f WrapTiles(u32 count, const FrameId * tiles, f32 width, T placeTile) {
    // The size starts at 1 by 1, which is also the result without tiles. For three tiles of 100 by
    // 80 and a width of 250, the third would end at 300, so it moves to {0, 80} and the result is
    // {200, 160}.
    Coord2f position = {0, 0}, size = {1, 1};
    f32 rowHeight = 0;
    for (u32 i = 0; i < count; ++i) {
        const Coord2f tileSize = FrameCalcSize(tiles[i], {});
        // The first tile of a line never wraps, so one that is wider than the line is placed
        // anyway, without an empty line before it. The new y needs the height of the finished
        // line, hence rowHeight is reset afterwards.
        if (position.x > 0 && position.x + tileSize.x > width)
            position = {0, position.y + rowHeight}, rowHeight = 0;
        placeTile(tiles[i], position, tileSize);
        position.x += tileSize.x;
        rowHeight = std::max(rowHeight, tileSize.y);
        size = {std::max(size.x, position.x), std::max(size.y, position.y + rowHeight)};
    }
    return size;
}

static void LayOutRow(u32 count, const FrameId * tiles, const FrameMsgSize & row) {
    // The row may come out a fraction narrower than MeasureRow asked for. Without this margin the
    // last tile of a line could then wrap into a line that was not measured.
    constexpr f32 ROUNDING_TOLERANCE = 1;
    WrapTiles(count, tiles, row.size.x + ROUNDING_TOLERANCE,
              [&](FrameId tile, const Coord2f & position, const Coord2f & size) {
                  FrameSetRect(tile, {position.x, row.size.y - position.y - size.y}, size);
              });
}

// Runs the same wrapping as LayOutRow but places nothing, as only the total size is needed.
static void MeasureRow(u32 count, const FrameId * tiles, FrameMsgMeasure * measure) {
    constexpr f32 UNLIMITED_WIDTH = 100000;
    // A limit of 0 means no limit; passed on as a width, it would put each tile on its own line.
    measure->size = WrapTiles(count, tiles, measure->limit.x ? measure->limit.x : UNLIMITED_WIDTH,
                              [](FrameId, const Coord2f &, const Coord2f &) {});
}

namespace {
class CCategoryRow final : public UiCtlLayoutPanel {
private:
    enum ChildCode : u32 {
        CHILD_HEADER,
        CHILD_PRODUCT_LIST,
    };
    void OnCreate(FrameParam category) override;
    void FillProductList();

    u32 m_category = 0;
};
}  // namespace

void CCategoryRow::OnCreate(FrameParam category) {
    // The type is tested before the value is read. If either test fails, the row stays without
    // children.
    if (!VERIFY(category.Is<u32>() && *category.As<u32>() < STORE_CATEGORIES)) return;
    m_category = *category.As<u32>();
    FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_HEADER, UiCtlInstanceProc<CCategoryHeader>, category);
    const FrameId productList = FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_PRODUCT_LIST, CtlFrameListProc);
    // Both handlers go through WrapTiles, so the measured height fits the line breaks of the
    // layout. A change to the wrapping of one must be made in the other.
    CtlFrameListSetLayoutHandler(productList, LayOutRow);
    CtlFrameListSetMeasureHandler(productList, MeasureRow);
    m_layout.BeginColumn();
    m_layout.AddFrame(CHILD_HEADER, CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_TOP);
    m_layout.AddFrame(CHILD_PRODUCT_LIST, CTLLAYOUT_CENTRE, CTLLAYOUT_TOP);
    m_layout.End();
    // Later refills come through this message; the call below does the first one.
    Listen<StoreCartVariantsApplied>(&CCategoryRow::FillProductList);
    FillProductList();
}

// Replaces all tiles. It also works without a cart: no offer can be tested then, so the extras
// fall back to the entry with flag 0.
void CCategoryRow::FillProductList() {
    const FrameId productList = Child(CHILD_PRODUCT_LIST);
    const StoreCart * cart = StoreGetCart();
    std::span<const StoreProduct> products = CHAPTER_PRODUCTS;
    u32 style = STORE_TILE_COMPACT | STORE_TILE_TALL;
    if (m_category == STORE_CATEGORY_EXTRAS) {
        const auto & activeRow =
            *std::find_if(std::begin(EXTRA_PRODUCTS), std::end(EXTRA_PRODUCTS), [&](const auto & candidate) {
                return !candidate.offerFlag || (cart && cart->TestOffers(candidate.offerFlag));
            });
        products = activeRow.products;
        style = STORE_TILE_COMPACT;
    }
    CtlFrameListClear(productList);
    for (const StoreProduct baseProduct : products) {
        // NO_PRODUCT bypasses the variant lookup and is dropped by the test below.
        const u32 product =
            baseProduct == NO_PRODUCT ? u32{NO_PRODUCT} : StoreFindRegionalVariant(baseProduct);
        // The product serves both as the item code in the list and as the creation parameter of
        // the tile.
        if (product != NO_PRODUCT && StoreIsOffered(product))
            CtlFrameListAddItem(productList, style, product, StoreTileProc, &product);
    }
}

// --- page ----------------------------------------------------------------------------------------------------------------

struct Offer {
    u32 offerFlag;  // StoreOffer
    u32 bannerOrProduct;
    // If set, the offer is passed over for accounts whose access mask already contains
    // STORE_EXPANSION.
    bool isForExpansion = false;
};
// The first match counts. 0x100 is listed twice: accounts without the expansion meet it before
// 0x80, the others only after 0x80 and 0x80000. With 0x100 and 0x80 active, the former get banner
// 10 and the latter banner 9.
static constexpr Offer OFFER_BANNERS[] = {
    {0x4, 1},          {0x8, 4},     {0x20, 7},     {0x40, 8},     {0x40000, 20},
    {0x100, 10, true}, {0x80, 9},    {0x80000, 21}, {0x100, 10},   {0x200, 11},
    {0x400, 12},       {0x4000, 16}, {0x8000, 17},  {0x10000, 18}, {0x20000, 19},
};
// What a click on the banner selects. 0x100 has a single entry here, so an account with the
// expansion and no other listed offer gets no product.
static constexpr Offer OFFER_PRODUCTS[] = {
    {0x20, 73}, {0x8, 61},     {0x40, 76},  {0x40000, 95}, {0x100, 17, true},
    {0x80, 79}, {0x80000, 98}, {0x200, 83}, {0x400, 87},   {0x20000, 92},
};

template <usize N>
static u32 FindBannerOrProduct(const Offer (&offers)[N], u32 defaultValue) {
    // Without a cart no offer counts as active, and the caller gets its default value.
    const StoreCart * cart = StoreGetCart();
    const bool hasExpansion = GcGetAccessMask2() & STORE_EXPANSION;
    for (const Offer & offer : offers)
        if (cart && cart->TestOffers(offer.offerFlag) && !(offer.isForExpansion && hasExpansion))
            return offer.bannerOrProduct;
    return defaultValue;
}

namespace {
class CCaptionBar final : public UiCtlInstance {
    void OnCreate(FrameParam) override {
        constexpr TextId TEXT_CAPTION{73493};
        FrameShow(AddText(Id(), 0, TEXT_CAPTION, CONST_STYLE_BANNER_SUB), false);
    }
    void OnDraw(const FrameMsgDraw & draw) override { DrawBand(Id(), draw); }
};

class CStartPage final : public UiCtlInstance {
private:
    enum ChildCode : u32 {
        CHILD_BANNER,
        CHILD_CAPTION_BAR,
        CHILD_CATEGORY_ROWS,
        CHILD_HEADING = 4,
    };
    void OnCreate(FrameParam) override;
    void OnSize(const FrameMsgSize & msg) override { m_layout.Apply(Id(), msg.size); }
    void OnBannerClicked();

    CtlLayout m_layout;
};
}  // namespace

void CStartPage::OnCreate(FrameParam) {
    constexpr TextId TEXT_HEADING{73491};
    constexpr u32 DEFAULT_BANNER = 12;
    // Equal to the height of the region that DrawBand takes from the art.
    constexpr f32 BAR_HEIGHT = 24;
    static constexpr CtlViewPage CATEGORY_LIST_PAGE = {.styles = FRAME_STYLE_NONE, .proc = CtlFrameListProc};
    // Looked up once, when the page is created. It is banner 12 if there is no cart or no listed
    // offer applies.
    const u32 bannerIndex = FindBannerOrProduct(OFFER_BANNERS, DEFAULT_BANNER);
    AddText(Id(), CHILD_HEADING, TEXT_HEADING, CONST_STYLE_BANNER_SUB);
    FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_CAPTION_BAR, UiCtlInstanceProc<CCaptionBar>);
    FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_BANNER, StoreBannerProc, &bannerIndex);
    const FrameId categoryRows = FrameCreate(Id(), CTLVIEW_STYLE_SCROLL_RIGHT, CHILD_CATEGORY_ROWS,
                                             UiCtlViewProc, &CATEGORY_LIST_PAGE);
    // The category number is the item code and also the parameter that CCategoryRow::OnCreate
    // reads as a u32.
    for (u32 category = 0; category < STORE_CATEGORIES; ++category)
        CtlFrameListAddItem(categoryRows, FRAME_STYLE_NONE, category, UiCtlInstanceProc<CCategoryRow>,
                            &category);
    const f32 gap = FrameGetFontHeight(Id()) / 2;
    // The frames are stacked from the top in the order of these calls. The category rows come last
    // and take the height that the heading, the bar and the banner leave.
    m_layout.BeginColumn();
    m_layout.AddFrame(CHILD_HEADING, CTLLAYOUT_LEFT, CTLLAYOUT_TOP)
        .SetMargins({.left = gap, .bottom = gap, .top = gap});
    m_layout.AddFrame(CHILD_CAPTION_BAR, CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_TOP).SetExactSize({.y = BAR_HEIGHT});
    m_layout.AddFrame(CHILD_BANNER, CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_TOP)
        .SetExactSize({.y = static_cast<f32>(STORE_BANNER_DIMS.y)});
    m_layout.AddFrame(CHILD_CATEGORY_ROWS, CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_FILL_HEIGHT);
    m_layout.End();
    HandleChild(CHILD_BANNER, &CStartPage::OnBannerClicked);
}

// Looks the offers up at the time of the click. If no product belongs to them, the click has no
// effect.
void CStartPage::OnBannerClicked() {
    const u32 product = FindBannerOrProduct(OFFER_PRODUCTS, STORE_PRODUCT_NONE);
    if (product == STORE_PRODUCT_NONE) return;
    // The category is read from the product's own data, which is why STORE_PRODUCT_NONE has to
    // return first. It is broadcast before the product, so the request to open the category
    // precedes the selection within it.
    FrameBroadcast(StoreOpenCategory{ConstStoreGet(product).category});
    FrameBroadcast(StoreProductSelected{product});
}

void StoreStartPageProc(const FrameMsg & msg) { UiCtlInstanceProc<CStartPage>(msg); }
