// Details of a product: description, price, and buttons to add it to the cart, or why that is not possible.
#include "base/rtl/owner.h"
#include "engine/controls/ctlimg.h"
#include "engine/controls/ctllayout.h"
#include "engine/controls/ctltext.h"
#include "engine/controls/view/ctltextml.h"
#include "qv/const/consttext.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictldlg.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/store/storecontrols.h"
#include "qv/ui/store/storedetails.h"
#include "qv/ui/store/storefile.h"
#include "qv/ui/uiapi.h"
#include <algorithm>

namespace {

class CProductDetails final : public UiCtlInstance {
public:
    void ShowProduct(u32 product);
    void HideSkills() {
        FrameShow(Child(CHILD_SKILLS), false);
        CtlBtnSetChecked(Child(CHILD_SHOW_SKILLS), false);
    }

private:
    enum ChildCode : u32 {
        CHILD_ADD_TO_CART,
        CHILD_PAY_BY_PHONE,
        CHILD_IMAGE,
        CHILD_REFUSAL,
        CHILD_PRICE,
        CHILD_NEW_BADGE,
        CHILD_SALE_BADGE,
        CHILD_TEXT,
        CHILD_SHOW_SKILLS,
        CHILD_SKILLS,
    };
    enum Layout : u32 {
        LAYOUT_PLAIN,
        LAYOUT_BANNER,
        LAYOUT_SKILLS = 3,
    };

    void OnCreate(FrameParam) override;
    void OnSize(const FrameMsgSize & msg) override;
    void OnMeasure(FrameMsgMeasure & measure) override;
    void OnTime(const FrameMsgTime &) override;
    void BuildLayout(u32 layout);
    void AddControlColumn(CtlLayoutX side, std::initializer_list<u32> controls);

    void Refresh() { ShowProduct(m_product); }
    void ShowText();
    void ShowImage();
    void UpdateControls();
    void OnProductReplaced(const StoreCartProductReplaced & replaced);
    void SwitchToRegionalVariant();

    void AddToCart();
    void PayByPhone();
    void OpenLink(const LinkClicked & link);
    void ToggleSkills();
    void OnSkillsClosing(ChildClosing & closing);

    const ConstStore & GetProductRow() const { return ConstStoreGet(m_product); }
    bool HasProduct() const { return m_product != STORE_PRODUCT_NONE; }

    CtlLayout m_layout;
    StoreSkillCounts m_skillCounts = {0, 0};
    u32 m_product = STORE_PRODUCT_NONE;
    u32 m_availableFileBits = 0;  // bit n: ConstStore::files[n] is downloaded
};

}  // namespace

// --- children ---------------------------------------------------------------------------------------------------

void CProductDetails::OnCreate(FrameParam) {
    constexpr TextId TEXT_ADD{32948}, TEXT_PHONE{71948}, TEXT_NOT_AVAILABLE{54242}, TEXT_SKILLS{54218};
    const StoreCart * cart = StoreGetCart();
    StorePrice price;
    price.currency = cart ? cart->GetCurrency() : 0;
    const u32 isDiscounted = 1;

    constexpr u32 HIDDEN = FRAME_STYLE_SIZED | FRAME_STYLE_HIDDEN;
    FrameCreate(Id(), FRAME_STYLE_SIZED | CTLBTN_STYLE_PLAIN | FRAME_STYLE_DISABLED, CHILD_ADD_TO_CART,
                UiCtlBtnProc, TextEncode(TEXT_ADD));
    FrameCreate(Id(), HIDDEN | CTLBTN_STYLE_PLAIN | FRAME_STYLE_DISABLED, CHILD_PAY_BY_PHONE, UiCtlBtnProc,
                TextEncode(TEXT_PHONE));
    FrameCreate(Id(), HIDDEN, CHILD_IMAGE, CtlImgProc);
    const FrameId refusal =
        FrameCreate(Id(), HIDDEN, CHILD_REFUSAL, CtlTextProc, TextEncode(TEXT_NOT_AVAILABLE));
    FrameSetTextStyle(refusal, CONST_STYLE_HEADER_1);
    CtlTextSetColor(refusal, UI_RED);
    FrameSetTextStyle(FrameCreate(Id(), HIDDEN, CHILD_PRICE, StorePriceTextProc, &price),
                      CONST_STYLE_HEADER_1);
    FrameCreate(Id(), HIDDEN, CHILD_NEW_BADGE, StoreCaptionBadgeProc);
    FrameCreate(Id(), HIDDEN, CHILD_SALE_BADGE, StoreCaptionBadgeProc, &isDiscounted);
    FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_TEXT, CtlTextMlProc);
    FrameCreate(Id(), HIDDEN | CTLBTN_STYLE_TOGGLE | CTLBTN_STYLE_PLAIN, CHILD_SHOW_SKILLS, UiCtlBtnProc,
                TextEncode(TEXT_SKILLS));
    const FrameId skills =
        FrameCreate(Id(), FRAME_STYLE_HIDDEN | FRAME_STYLE_POPUP, CHILD_SKILLS, StoreSkillListProc);
    FrameSubclass(skills, UiCtlDlgProc, UI_DLG_CLOSE);
    FrameSetDepth(skills, FRAME_DEPTH_ABOVE);
    BuildLayout(LAYOUT_PLAIN);

    HandleChild(CHILD_ADD_TO_CART, &CProductDetails::AddToCart);
    HandleChild(CHILD_PAY_BY_PHONE, &CProductDetails::PayByPhone);
    HandleChild(CHILD_TEXT, &CProductDetails::OpenLink);
    HandleChild(CHILD_SHOW_SKILLS, &CProductDetails::ToggleSkills);
    HandleChild(CHILD_SKILLS, &CProductDetails::OnSkillsClosing);
    Listen<StoreCartAdded>(&CProductDetails::Refresh);
    Listen<StoreCartRemoved>(&CProductDetails::Refresh);
    Listen<StoreCartChanged>(&CProductDetails::Refresh);
    Listen<StoreCartProductReplaced>(&CProductDetails::OnProductReplaced);
    Listen<StoreCartVariantsApplied>(&CProductDetails::SwitchToRegionalVariant);
}

// --- layout: the text at the top, controls below ------------------------------------------------------------------------

void CProductDetails::AddControlColumn(CtlLayoutX side, std::initializer_list<u32> controls) {
    const f32 gap = FrameGetFontHeight(Id()) / 2;
    m_layout.BeginColumn(side, CTLLAYOUT_BOTTOM);
    for (const u32 control : controls)
        m_layout.AddFrame(control, side, CTLLAYOUT_BOTTOM).SetMargins({.top = gap});
    m_layout.End();
}

void CProductDetails::BuildLayout(u32 layout) {
    constexpr f32 RIGHT_MARGIN = 30, IMAGE_SIZE = 128;
    const f32 gap = FrameGetFontHeight(Id()) / 2;
    m_layout.Clear();
    m_layout.BeginColumn().SetMargins({gap, gap, gap, gap});
    m_layout.AddFrame(CHILD_TEXT, CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_TOP)
        .SetMargins({.bottom = gap, .right = std::max(0.0f, RIGHT_MARGIN - gap)});
    if (layout == LAYOUT_SKILLS) {
        m_layout.BeginRow(CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_BOTTOM);
        m_layout.BeginColumn(CTLLAYOUT_LEFT, CTLLAYOUT_BOTTOM);
        m_layout.AddFrame(CHILD_SHOW_SKILLS, CTLLAYOUT_LEFT, CTLLAYOUT_BOTTOM).SetMargins({.top = gap});
        m_layout.AddFrame(CHILD_IMAGE, CTLLAYOUT_LEFT, CTLLAYOUT_BOTTOM)
            .SetExactSize({IMAGE_SIZE, IMAGE_SIZE});
        m_layout.End();
        AddControlColumn(CTLLAYOUT_RIGHT, {CHILD_ADD_TO_CART, CHILD_PAY_BY_PHONE, CHILD_PRICE,
                                           CHILD_NEW_BADGE, CHILD_SALE_BADGE});
        m_layout.AddFrame(CHILD_REFUSAL, CTLLAYOUT_CENTRE, CTLLAYOUT_BOTTOM);
        m_layout.End();
    } else {
        AddControlColumn(layout == LAYOUT_BANNER ? CTLLAYOUT_LEFT : CTLLAYOUT_RIGHT,
                         {CHILD_ADD_TO_CART, CHILD_PAY_BY_PHONE, CHILD_REFUSAL, CHILD_PRICE, CHILD_NEW_BADGE,
                          CHILD_SALE_BADGE});
    }
    m_layout.End();
}

void CProductDetails::OnMeasure(FrameMsgMeasure & measure) {
    m_layout.Measure(Id(), &measure);
    // Full width, so that the controls are at the right edge.
    measure.size.x = measure.limit.x;
}

void CProductDetails::OnSize(const FrameMsgSize & msg) {
    constexpr f32 MARGIN_FRACTION = 0.1f, SIZE_FRACTION = 0.8f;
    m_layout.Apply(Id(), msg.size);
    const f32 toggleHeight = FrameCalcSize(Child(CHILD_SHOW_SKILLS), {}).y + 2 * FrameGetFontHeight(Id());
    const f32 bottom = std::max(msg.size.y * MARGIN_FRACTION, toggleHeight);  // above the toggle button
    FrameSetRect(Child(CHILD_SKILLS), {msg.size.x * MARGIN_FRACTION, bottom},
                 {std::max(1.0f, msg.size.x * SIZE_FRACTION),
                  std::max(1.0f, msg.size.y * (MARGIN_FRACTION + SIZE_FRACTION) - bottom)});
}

// --- content ----------------------------------------------------------------------------------------------------------

void CProductDetails::ShowProduct(u32 product) {
    if (product >= STORE_ENTRIES) return;
    const bool isOtherProduct = std::exchange(m_product, product) != product;
    UpdateControls();
    if (const StoreCart * cart = StoreGetCart())
        StorePriceTextSet(Child(CHILD_PRICE), cart->GetDetailsPrice(m_product));
    if (!isOtherProduct) return HideSkills();
    m_availableFileBits = 0;
    for (u32 i = 0; i < ArrayLength(GetProductRow().files); ++i)
        m_availableFileBits |= u32{StoreFileRequest(GetProductRow().files[i])} << i;
    const bool hasSkills = GetProductRow().layout == LAYOUT_SKILLS;
    if (hasSkills) m_skillCounts = StoreSkillListShowPack(Child(CHILD_SKILLS), m_product);
    FrameShow(Child(CHILD_SHOW_SKILLS), hasSkills);
    FrameShow(Child(CHILD_IMAGE), hasSkills);
    HideSkills();
    ShowText();
    ShowImage();
    BuildLayout(GetProductRow().layout);
    FrameContentClear(Id());
    FrameRelayout(Id());
    FrameSubscribe<FrameMsgTime>(Id());
}

void CProductDetails::ShowText() {
    // The descriptions embed these images by their file numbers. Until an image is downloaded, its number is 0.
    u32 imageFiles[4] = {};
    for (u32 i = 0; i < ArrayLength(imageFiles); ++i)
        if (m_availableFileBits & 1u << i) imageFiles[i] = GetProductRow().files[i];
    const CodedChar * name = TextEncode(GetProductRow().shortNameText);
    const CodedChar * text = nullptr;
    if (GetProductRow().layout == LAYOUT_SKILLS)
        text = TextEncode(GetProductRow().descriptionText,
                          {{TEXT_NUM1, imageFiles[0]},
                           {TEXT_NUM2, imageFiles[1]},
                           {TEXT_NUM3, m_skillCounts.core + m_skillCounts.chapter},
                           {TEXT_NUM4, m_skillCounts.core},
                           {TEXT_NUM5, m_skillCounts.chapter},
                           {TEXT_NUM6, imageFiles[2]},
                           {TEXT_CODED1, name}});
    else if (GetProductRow().layout <= LAYOUT_BANNER)
        text = TextEncode(GetProductRow().descriptionText, {{TEXT_NUM1, imageFiles[0]},
                                                            {TEXT_NUM2, imageFiles[1]},
                                                            {TEXT_NUM3, imageFiles[2]},
                                                            {TEXT_CODED1, name}});
    CtlTextMlSetCodedText(Child(CHILD_TEXT), text);
}

void CProductDetails::ShowImage() {
    constexpr u32 IMAGE_FILE_INDEX = 3;
    if (GetProductRow().layout != LAYOUT_SKILLS || !(m_availableFileBits & 1u << IMAGE_FILE_INDEX)) return;
    const HandleOwner<HGrMaterial> material = StoreMaterialFromFile(GetProductRow().files[IMAGE_FILE_INDEX]);
    CtlImgSetImage(Child(CHILD_IMAGE), {.material = material, .size = {128, 128}});
}

// Polls downloads until all files are available.
void CProductDetails::OnTime(const FrameMsgTime &) {
    if (!HasProduct()) return;
    u32 availableFileBits = 0, requiredFileBits = 0;
    for (u32 i = 0; i < ArrayLength(GetProductRow().files); ++i) {
        requiredFileBits |= u32{GetProductRow().files[i] != 0} << i;
        availableFileBits |= u32{StoreFileRequest(GetProductRow().files[i])} << i;
    }
    if (availableFileBits == requiredFileBits) FrameUnsubscribe<FrameMsgTime>(Id());
    if (std::exchange(m_availableFileBits, availableFileBits) == availableFileBits) return;
    ShowText();
    ShowImage();
}

static const CodedChar * GetRefusalText(StoreRefusal refusal, u32 product) {
    constexpr TextId TEXT_NOT_AVAILABLE{54242}, TEXT_ANY_CHAPTER{78980}, TEXT_FIRST_CHAPTER{57695},
        TEXT_ITS_CHAPTER{78935};
    const TextId chapterName = product == PRODUCT_SECOND_SKILLS      ? TextId{32950}
                               : product == PRODUCT_THIRD_SKILLS     ? TextId{51655}
                               : product == PRODUCT_EXPANSION_SKILLS ? TextId{71951}
                                                                     : TextId{82763};
    switch (refusal) {
    case STORE_NEEDS_ANY_CHAPTER: return TextEncode(TEXT_ANY_CHAPTER);
    case STORE_NEEDS_FIRST_CHAPTER: return TextEncode(TEXT_FIRST_CHAPTER);
    case STORE_NEEDS_ITS_CHAPTER:
        return TextEncode(TEXT_ITS_CHAPTER, {{TEXT_CODED1, TextEncode(chapterName)}});
    default: return TextEncode(TEXT_NOT_AVAILABLE);
    }
}

void CProductDetails::UpdateControls() {
    const StoreCart * cart = StoreGetCart();
    if (!cart || !HasProduct()) return;
    const StoreRefusal refusal =
        cart->IsInCatalog(m_product) ? cart->GetAddRefusal(m_product) : STORE_NOT_AVAILABLE;
    const bool canAdd = refusal == STORE_MAY_ADD;
    FrameEnable(Child(CHILD_ADD_TO_CART), canAdd);
    FrameEnable(Child(CHILD_PAY_BY_PHONE), canAdd);
    FrameShow(Child(CHILD_PAY_BY_PHONE), StoreIsOffered(m_product));
    FrameShow(Child(CHILD_PRICE), canAdd);
    FrameShow(Child(CHILD_REFUSAL), !canAdd && !cart->Has(m_product));
    CtlTextSetCodedText(Child(CHILD_REFUSAL), GetRefusalText(refusal, m_product));
}

// --- regional variants -----------------------------------------------------------------------------------------------------

void CProductDetails::OnProductReplaced(const StoreCartProductReplaced & replaced) {
    if (replaced.oldProduct == m_product) ShowProduct(replaced.newProduct);
}

void CProductDetails::SwitchToRegionalVariant() {
    if (!HasProduct() || !GetProductRow().region || GetProductRow().region == StoreGetRegion()) return;
    const u32 variant = StoreFindRegionalVariant(m_product);
    if (variant != STORE_PRODUCT_NONE) return ShowProduct(variant);
    const ConstSpan category = StoreGetCategory(GetProductRow().category);
    const u32 region = GetProductRow().region;
    const auto * const substitute = std::find_if(category.begin(), category.end(), [=](u32 product) {
        return !ConstStoreGet(product).region || ConstStoreGet(product).region == region;
    });
    if (substitute != category.end()) ShowProduct(*substitute);
}

// --- input ------------------------------------------------------------------------------------------------------------------

void CProductDetails::AddToCart() {
    StoreCart * cart = StoreGetCart();
    if (!cart || !HasProduct() || !cart->IsInCatalog(m_product) ||
        cart->GetAddRefusal(m_product) != STORE_MAY_ADD)
        return;
    StorePlayClick();
    const FrameGeometry textGeometry = FrameGetGeometry(Child(CHILD_TEXT));
    const f32 imageSize = std::min(textGeometry.size.x, textGeometry.size.y);
    const Coord2f imagePosition = {textGeometry.position.x,
                                   textGeometry.position.y + textGeometry.size.y - imageSize};
    // The catalogue page adds the position of the cart.
    Notify(StoreImageFlight{.file = GetProductRow().files[0],
                            .start = imagePosition,
                            .startSize = {imageSize, imageSize},
                            .end = {},
                            .endSize = {}});
    cart->Add(m_product);
}

void CProductDetails::PayByPhone() {
    StorePlayClick();
    if (StoreCart * cart = StoreGetCart()) cart->SelectPhoneProduct(m_product);
}

void CProductDetails::OpenLink(const LinkClicked & link) {
    constexpr u32 URL_STORE = 48, URL_STORE_EUROPE = 49;
    constexpr u32 LINK_STORE = 1, LINK_PRODUCT = 2, LINK_PRODUCT_2 = 3;  // numbers of links in the text
    constexpr i32 TERRITORY_EUROPE = 2;
    static constexpr struct {
        u32 firstProduct;
        u32 lastProduct;
        u32 urlIds[2];  // for LINK_PRODUCT and LINK_PRODUCT_2
    } LINKS[] = {
        {PRODUCT_NAME_CHANGE, PRODUCT_NAME_CHANGE, {41, 46}},
        {PRODUCT_MAKEOVER, PRODUCT_MAKEOVER, {42, 46}},
        {PRODUCT_NAME_CHANGE_AND_MAKEOVER, PRODUCT_NAME_CHANGE_AND_MAKEOVER, {43, 45}},
        {PRODUCT_MERCENARY, PRODUCT_MERCENARY, {40, 0}},
        {PRODUCT_FULL_MAKEOVER, PRODUCT_FULL_MAKEOVER, {44, 47}},
        {PRODUCT_MILLER, PRODUCT_CROWN_PACK, {50, 0}},
        {PRODUCT_STORAGE_PANE, PRODUCT_ALL_STORAGE_PANES, {51, 0}},
        {PRODUCT_FALCONER, PRODUCT_FESTIVE_PACKS, {50, 0}},
    };
    if (link.linkId == LINK_STORE)
        return UiOpenUrlId(GcGetTerritory() == TERRITORY_EUROPE ? URL_STORE_EUROPE : URL_STORE);
    if (link.linkId != LINK_PRODUCT && link.linkId != LINK_PRODUCT_2) return;
    for (const auto & linkRow : LINKS)
        if (linkRow.firstProduct <= m_product && m_product <= linkRow.lastProduct &&
            linkRow.urlIds[link.linkId - LINK_PRODUCT])
            return UiOpenUrlId(linkRow.urlIds[link.linkId - LINK_PRODUCT]);
}

void CProductDetails::ToggleSkills() {
    StorePlayClick();
    FrameShow(Child(CHILD_SKILLS), !FrameIsShown(Child(CHILD_SKILLS)));
    CtlBtnSetChecked(Child(CHILD_SHOW_SKILLS), FrameIsShown(Child(CHILD_SKILLS)));
    FrameInvalidateLayout(Id());
}

void CProductDetails::OnSkillsClosing(ChildClosing & closing) {
    closing.isRefused = true;  // hides the list instead
    HideSkills();
}

void StoreDetailsProc(const FrameMsg & msg) { UiCtlInstanceProc<CProductDetails>(msg); }
void StoreDetailsShowProduct(FrameId details, u32 product) {
    CtlCall(details, &CProductDetails::ShowProduct, product);
}
void StoreDetailsHideSkills(FrameId details) { CtlCall(details, &CProductDetails::HideSkills); }
