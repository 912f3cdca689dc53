// A product's own page: what it is, what it costs, and the way into the cart or why there is none.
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

class CDetails final : public UiCtlInstance {
public:
    void Show(u32 product);
    void HideSkills() {
        FrameShow(Child(CHILD_SKILLS), false);
        CtlBtnSetChecked(Child(CHILD_SHOW_SKILLS), false);
    }

private:
    enum ChildCode : u32 {
        CHILD_ADD,
        CHILD_PHONE,
        CHILD_PICTURE,
        CHILD_REASON,
        CHILD_PRICE,
        CHILD_BADGE,
        CHILD_BADGE_2,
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
    void OnSize(const FrameMsgSize & size) override;
    void OnMeasure(FrameMsgMeasure & measure) override;
    void OnTime(const FrameMsgTime &) override;
    void Lay(u32 layout);
    void LayControls(CtlLayoutX side, std::initializer_list<u32> controls);

    void ShowAgain() { Show(m_product); }
    void ShowText();
    void ShowPicture();
    void ShowControls();
    void Follow(const StoreCartVariant & variant);
    void Rematch();

    void Add();
    void PayByPhone();
    void FollowLink(const LinkClicked & link);
    void ToggleSkills();
    void CloseSkills(ChildClosing & close);

    const ConstStore & Row() const { return ConstStoreGet(m_product); }
    bool HasProduct() const { return m_product != STORE_PRODUCT_NONE; }

    CtlLayout m_layout;
    StoreSkillCounts m_skills = {0, 0};
    u32 m_product = STORE_PRODUCT_NONE;
    u32 m_files = 0;  // that are there, a bit each
};

}  // namespace

// --- its parts --------------------------------------------------------------------------------------------------

void CDetails::OnCreate(FrameParam) {
    constexpr TextId TEXT_ADD{32948}, TEXT_PHONE{71948}, TEXT_NOT_AVAILABLE{54242}, TEXT_SKILLS{54218};
    const StoreCart * cart = StoreGetCart();
    StorePrice price;
    price.currency = cart ? cart->GetCurrency() : 0;
    const u32 other = 1;

    constexpr u32 HIDDEN = FRAME_STYLE_SIZED | FRAME_STYLE_HIDDEN;
    FrameCreate(Id(), FRAME_STYLE_SIZED | CTLBTN_STYLE_PLAIN | FRAME_STYLE_DISABLED, CHILD_ADD, UiCtlBtnProc,
                TextEncode(TEXT_ADD));
    FrameCreate(Id(), HIDDEN | CTLBTN_STYLE_PLAIN | FRAME_STYLE_DISABLED, CHILD_PHONE, UiCtlBtnProc,
                TextEncode(TEXT_PHONE));
    FrameCreate(Id(), HIDDEN, CHILD_PICTURE, CtlImgProc);
    const FrameId reason =
        FrameCreate(Id(), HIDDEN, CHILD_REASON, CtlTextProc, TextEncode(TEXT_NOT_AVAILABLE));
    FrameSetTextStyle(reason, CONST_STYLE_HEADER_1);
    CtlTextSetColor(reason, UI_RED);
    FrameSetTextStyle(FrameCreate(Id(), HIDDEN, CHILD_PRICE, StorePriceTextProc, &price),
                      CONST_STYLE_HEADER_1);
    FrameCreate(Id(), HIDDEN, CHILD_BADGE, StoreCaptionBadgeProc);
    FrameCreate(Id(), HIDDEN, CHILD_BADGE_2, StoreCaptionBadgeProc, &other);
    FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_TEXT, CtlTextMlProc);
    FrameCreate(Id(), HIDDEN | CTLBTN_STYLE_TOGGLE | CTLBTN_STYLE_PLAIN, CHILD_SHOW_SKILLS, UiCtlBtnProc,
                TextEncode(TEXT_SKILLS));
    const FrameId skills =
        FrameCreate(Id(), FRAME_STYLE_HIDDEN | FRAME_STYLE_POPUP, CHILD_SKILLS, StoreSkillListProc);
    FrameSubclass(skills, UiCtlDlgProc, UI_DLG_CLOSE);
    FrameSetDepth(skills, 1);
    Lay(LAYOUT_PLAIN);

    HandleChild(CHILD_ADD, &CDetails::Add);
    HandleChild(CHILD_PHONE, &CDetails::PayByPhone);
    HandleChild(CHILD_TEXT, &CDetails::FollowLink);
    HandleChild(CHILD_SHOW_SKILLS, &CDetails::ToggleSkills);
    HandleChild(CHILD_SKILLS, &CDetails::CloseSkills);
    Listen<StoreCartAdded>(&CDetails::ShowAgain);
    Listen<StoreCartRemoved>(&CDetails::ShowAgain);
    Listen<StoreCartChanged>(&CDetails::ShowAgain);
    Listen<StoreCartVariant>(&CDetails::Follow);
    Listen<StoreCartVariantsApplied>(&CDetails::Rematch);
}

// --- where they lie: the text on top, and below it what can be done --------------------------------------------------

void CDetails::LayControls(CtlLayoutX side, std::initializer_list<u32> controls) {
    const f32 gap = FrameGetFontHeight(Id()) / 2;
    m_layout.BeginColumn(side, CTLLAYOUT_BOTTOM);
    for (const u32 control : controls)
        m_layout.AddFrame(control, side, CTLLAYOUT_BOTTOM).SetMargins({0, 0, 0, gap});
    m_layout.End();
}

void CDetails::Lay(u32 layout) {
    constexpr f32 FROM_RIGHT = 30, PICTURE = 128;
    const f32 gap = FrameGetFontHeight(Id()) / 2;
    m_layout.Clear();
    m_layout.BeginColumn().SetMargins({gap, gap, gap, gap});
    m_layout.AddFrame(CHILD_TEXT, CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_TOP)
        .SetMargins({0, gap, std::max(0.0f, FROM_RIGHT - gap), 0});
    if (layout == LAYOUT_SKILLS) {
        m_layout.BeginRow(CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_BOTTOM);
        m_layout.BeginColumn(CTLLAYOUT_LEFT, CTLLAYOUT_BOTTOM);
        m_layout.AddFrame(CHILD_SHOW_SKILLS, CTLLAYOUT_LEFT, CTLLAYOUT_BOTTOM).SetMargins({0, 0, 0, gap});
        m_layout.AddFrame(CHILD_PICTURE, CTLLAYOUT_LEFT, CTLLAYOUT_BOTTOM).SetExactSize({PICTURE, PICTURE});
        m_layout.End();
        LayControls(CTLLAYOUT_RIGHT, {CHILD_ADD, CHILD_PHONE, CHILD_PRICE, CHILD_BADGE, CHILD_BADGE_2});
        m_layout.AddFrame(CHILD_REASON, CTLLAYOUT_CENTRE, CTLLAYOUT_BOTTOM);
        m_layout.End();
    } else {
        LayControls(layout == LAYOUT_BANNER ? CTLLAYOUT_LEFT : CTLLAYOUT_RIGHT,
                    {CHILD_ADD, CHILD_PHONE, CHILD_REASON, CHILD_PRICE, CHILD_BADGE, CHILD_BADGE_2});
    }
    m_layout.End();
}

void CDetails::OnMeasure(FrameMsgMeasure & measure) {
    m_layout.Measure(Id(), &measure);
    // What can be done stands at the right edge, also beside a large picture.
    measure.size.x = measure.limit.x;
}

void CDetails::OnSize(const FrameMsgSize & size) {
    constexpr f32 FROM = 0.1f, SHARE = 0.8f;
    m_layout.Apply(Id(), size.size);
    const f32 toggle = FrameCalcSize(Child(CHILD_SHOW_SKILLS), {0, 0}).y + 2 * FrameGetFontHeight(Id());
    const f32 bottom = std::max(size.size.y * FROM, toggle);  // what closes the list stays free
    FrameSetRect(
        Child(CHILD_SKILLS), {size.size.x * FROM, bottom},
        {std::max(1.0f, size.size.x * SHARE), std::max(1.0f, size.size.y * (FROM + SHARE) - bottom)});
}

// --- what it shows ----------------------------------------------------------------------------------------------------

void CDetails::Show(u32 product) {
    if (product >= STORE_ENTRIES) return;
    const bool isNew = std::exchange(m_product, product) != product;
    ShowControls();
    if (const StoreCart * cart = StoreGetCart())
        StorePriceTextSet(Child(CHILD_PRICE), cart->GetDetailsPrice(m_product));
    if (!isNew) return HideSkills();
    m_files = 0;
    for (u32 i = 0; i < ArrayLength(Row().files); ++i) m_files |= u32{StoreFileRequest(Row().files[i])} << i;
    const bool hasSkills = Row().layout == LAYOUT_SKILLS;
    if (hasSkills) m_skills = StoreSkillListShow(Child(CHILD_SKILLS), m_product);
    FrameShow(Child(CHILD_SHOW_SKILLS), hasSkills);
    FrameShow(Child(CHILD_PICTURE), hasSkills);
    HideSkills();
    ShowText();
    ShowPicture();
    Lay(Row().layout);
    FrameContentClear(Id());
    FrameRelayout(Id());
    FrameSubscribe<FrameMsgTime>(Id());
}

void CDetails::ShowText() {
    const u32(&files)[4] = Row().files;
    const CodedChar * name = TextEncode(Row().shortNameText);
    const CodedChar * text = nullptr;
    if (Row().layout == LAYOUT_SKILLS)
        text = TextEncode(Row().descriptionText, {{TEXT_NUM1, files[0]},
                                                  {TEXT_NUM2, files[1]},
                                                  {TEXT_NUM3, m_skills.core + m_skills.chapter},
                                                  {TEXT_NUM4, m_skills.core},
                                                  {TEXT_NUM5, m_skills.chapter},
                                                  {TEXT_NUM6, files[2]},
                                                  {TEXT_CODED1, name}});
    else if (Row().layout <= LAYOUT_BANNER)
        text = TextEncode(
            Row().descriptionText,
            {{TEXT_NUM1, files[0]}, {TEXT_NUM2, files[1]}, {TEXT_NUM3, files[2]}, {TEXT_CODED1, name}});
    CtlTextMlSetCodedText(Child(CHILD_TEXT), text);
}

void CDetails::ShowPicture() {
    constexpr u32 BANNER = 3;
    if (Row().layout != LAYOUT_SKILLS || !(m_files & 1u << BANNER)) return;
    const HandleOwner<HGrMaterial> material = StoreMaterialFromFile(Row().files[BANNER]);
    CtlImgSetImage(Child(CHILD_PICTURE), {.material = material, .size = {128, 128}});
}

// Pictures that were missing appear as they come.
void CDetails::OnTime(const FrameMsgTime &) {
    if (!HasProduct()) return;
    u32 files = 0, wanted = 0;
    for (u32 i = 0; i < ArrayLength(Row().files); ++i) {
        wanted |= u32{Row().files[i] != 0} << i;
        files |= u32{StoreFileRequest(Row().files[i])} << i;
    }
    if (files == wanted) FrameUnsubscribe<FrameMsgTime>(Id());
    if (std::exchange(m_files, files) == files) return;
    ShowText();
    ShowPicture();
}

static const CodedChar * GetRefusalText(StoreRefusal refusal, u32 product) {
    constexpr TextId TEXT_NOT_AVAILABLE{54242}, TEXT_ANY_CHAPTER{78980}, TEXT_FIRST_CHAPTER{57695},
        TEXT_ITS_CHAPTER{78935};
    const TextId chapter = product == PRODUCT_SECOND_SKILLS      ? TextId{32950}
                           : product == PRODUCT_THIRD_SKILLS     ? TextId{51655}
                           : product == PRODUCT_EXPANSION_SKILLS ? TextId{71951}
                                                                 : TextId{82763};
    switch (refusal) {
    case STORE_NEEDS_ANY_CHAPTER: return TextEncode(TEXT_ANY_CHAPTER);
    case STORE_NEEDS_FIRST_CHAPTER: return TextEncode(TEXT_FIRST_CHAPTER);
    case STORE_NEEDS_ITS_CHAPTER: return TextEncode(TEXT_ITS_CHAPTER, {{TEXT_CODED1, TextEncode(chapter)}});
    default: return TextEncode(TEXT_NOT_AVAILABLE);
    }
}

void CDetails::ShowControls() {
    const StoreCart * cart = StoreGetCart();
    if (!cart || !HasProduct()) return;
    const StoreRefusal refusal = cart->IsInCatalog(m_product) ? cart->CanAdd(m_product) : STORE_NOT_AVAILABLE;
    const bool isAllowed = refusal == STORE_MAY_ADD;
    FrameEnable(Child(CHILD_ADD), isAllowed);
    FrameEnable(Child(CHILD_PHONE), isAllowed);
    FrameShow(Child(CHILD_PHONE), StoreIsOffered(m_product));
    FrameShow(Child(CHILD_PRICE), isAllowed);
    FrameShow(Child(CHILD_REASON), !isAllowed && !cart->Has(m_product));
    CtlTextSetCodedText(Child(CHILD_REASON), GetRefusalText(refusal, m_product));
}

// --- another region sells other variants ---------------------------------------------------------------------------------

void CDetails::Follow(const StoreCartVariant & variant) {
    if (variant.before == m_product) Show(variant.now);
}

void CDetails::Rematch() {
    if (!HasProduct() || !Row().region || Row().region == StoreGetRegion()) return;
    const u32 variant = StoreFindVariant(m_product);
    if (variant != STORE_PRODUCT_NONE) return Show(variant);
    const ConstSpan category = StoreGetCategory(Row().category);
    const u32 region = Row().region;
    const auto * const first = std::find_if(category.begin(), category.end(), [=](u32 product) {
        return !ConstStoreGet(product).region || ConstStoreGet(product).region == region;
    });
    if (first != category.end()) Show(*first);
}

// --- what the player does ---------------------------------------------------------------------------------------------------

void CDetails::Add() {
    StoreCart * cart = StoreGetCart();
    if (!cart || !HasProduct() || !cart->IsInCatalog(m_product) || cart->CanAdd(m_product) != STORE_MAY_ADD)
        return;
    StorePlayClick();
    const FrameGeometry text = FrameGetGeometry(Child(CHILD_TEXT));
    const f32 side = std::min(text.size.x, text.size.y);
    const Coord2f start = {text.position.x, text.position.y + text.size.y - side};
    Notify(StoreFlight{Row().files[0], start, {side, side}, {}, {}});
    cart->Add(m_product);
}

void CDetails::PayByPhone() {
    StorePlayClick();
    if (StoreCart * cart = StoreGetCart()) cart->SelectPhoneProduct(m_product);
}

void CDetails::FollowLink(const LinkClicked & link) {
    constexpr u32 URL_STORE = 48, URL_STORE_EUROPE = 49;
    constexpr i32 TERRITORY_EUROPE = 2;
    static constexpr struct {
        u32 first;
        u32 last;
        u32 urls[2];  // of the links 2 and 3
    } LINKS[] = {
        {58, 58, {41, 46}}, {59, 59, {42, 46}}, {60, 60, {43, 45}}, {61, 61, {40, 0}},
        {62, 62, {44, 47}}, {68, 86, {50, 0}},  {87, 89, {51, 0}},  {90, 99, {50, 0}},
    };
    if (link.link == 1)
        return UiOpenUrlId(GcGetTerritory() == TERRITORY_EUROPE ? URL_STORE_EUROPE : URL_STORE);
    if (link.link != 2 && link.link != 3) return;
    for (const auto & row : LINKS)
        if (row.first <= m_product && m_product <= row.last && row.urls[link.link - 2])
            return UiOpenUrlId(row.urls[link.link - 2]);
}

void CDetails::ToggleSkills() {
    StorePlayClick();
    FrameShow(Child(CHILD_SKILLS), !FrameIsShown(Child(CHILD_SKILLS)));
    CtlBtnSetChecked(Child(CHILD_SHOW_SKILLS), FrameIsShown(Child(CHILD_SKILLS)));
    FrameInvalidateLayout(Id());
}

void CDetails::CloseSkills(ChildClosing & close) {
    close.isRefused = true;  // it is only hidden
    HideSkills();
}

void StoreDetailsProc(const FrameMsg & msg) { UiCtlInstanceProc<CDetails>(msg); }
void StoreDetailsShow(FrameId details, u32 product) { CtlCall(details, &CDetails::Show, product); }
void StoreDetailsLeave(FrameId details) { CtlCall(details, &CDetails::HideSkills); }
