#include "qv/ui/char/uichoffer.h"
#include "engine/controls/ctlbtn.h"
#include "engine/controls/ctltext.h"
#include "engine/gr/fnt/grfont.h"
#include "engine/text/text.h"
#include "qv/const/constpregame.h"
#include "qv/const/conststore.h"
#include "qv/const/consttext.h"
#include "qv/net/cli/gc.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictllayoutpanel.h"
#include "qv/ui/uiart.h"
#include <algorithm>

// --- choice of the product ----------------------------------------------------------------------------

namespace {

constexpr u32 FEATURE_ANY_CAMPAIGN = 27;  // in the account's numbering

struct FeatureLimit {  // excludes accounts that have this many of a feature
    u32 feature = 0;
    u32 count = 1;
};
struct OfferRule {  // the account must own, or not own, any of the bits of each mask
    u32 product;
    u64 requiredAccess = 0;
    u64 requiredAccess2 = 0;
    u64 missingAccess = 0;
    u64 missingAccess2 = 0;
    u32 requiredFeature = 0;
    FeatureLimit limits[4] = {};
};

// bits of the account's first mask
constexpr u64 FIRST_CHAPTER = 0x1, SECOND_CHAPTER = 0x2, THIRD_CHAPTER = 0x4,
              ANY_CAMPAIGN = FIRST_CHAPTER | SECOND_CHAPTER | THIRD_CHAPTER;
constexpr OfferRule OFFER_RULES[] = {
    {.product = PRODUCT_TRAVELLER_EDITION,
     .missingAccess = FIRST_CHAPTER,
     .missingAccess2 = STORE_TRAVELLER_GOODS},
    {.product = PRODUCT_THIRD_CHAPTER, .missingAccess = THIRD_CHAPTER},
    {.product = PRODUCT_SECOND_CHAPTER, .missingAccess = SECOND_CHAPTER},
    {.product = PRODUCT_EXPANSION, .requiredAccess = ANY_CAMPAIGN, .missingAccess2 = STORE_EXPANSION},
    {.product = PRODUCT_STORAGE_PANE,
     .requiredAccess = ANY_CAMPAIGN,
     .limits = {{STORE_FEATURE_NAME_CHANGE, 2}}},
    {.product = PRODUCT_MERCENARY, .requiredAccess = ANY_CAMPAIGN, .limits = {{STORE_FEATURE_MERCENARY, 2}}},
    {.product = PRODUCT_FULL_MAKEOVER,
     .requiredAccess = ANY_CAMPAIGN,
     .limits = {{STORE_FEATURE_FULL_MAKEOVER}}},
    {.product = PRODUCT_CHARACTER_SLOT, .requiredAccess = ANY_CAMPAIGN, .limits = {{STORE_FEATURE_SLOTS, 5}}},
    {.product = PRODUCT_TALES, .requiredAccess = ANY_CAMPAIGN, .missingAccess2 = STORE_TALES},
    {.product = PRODUCT_SHARED_SKILLS,
     .requiredAccess = ANY_CAMPAIGN,
     .limits = {{STORE_FEATURE_SHARED_SKILLS},
                {STORE_FEATURE_FIRST_SKILLS_OLD},
                {STORE_FEATURE_SECOND_SKILLS_OLD},
                {STORE_FEATURE_THIRD_SKILLS_OLD}}},
    {.product = PRODUCT_FIRST_SKILLS,
     .requiredAccess = FIRST_CHAPTER,
     .limits = {{STORE_FEATURE_FIRST_SKILLS}, {STORE_FEATURE_FIRST_SKILLS_OLD}}},
    {.product = PRODUCT_FIRST_SKILLS,
     .requiredFeature = FEATURE_ANY_CAMPAIGN,
     .limits = {{STORE_FEATURE_FIRST_SKILLS}, {STORE_FEATURE_FIRST_SKILLS_OLD}}},
    {.product = PRODUCT_SECOND_SKILLS,
     .requiredAccess = SECOND_CHAPTER,
     .limits = {{STORE_FEATURE_SECOND_SKILLS}, {STORE_FEATURE_SECOND_SKILLS_OLD}}},
    {.product = PRODUCT_SECOND_SKILLS,
     .requiredFeature = FEATURE_ANY_CAMPAIGN,
     .limits = {{STORE_FEATURE_SECOND_SKILLS}, {STORE_FEATURE_SECOND_SKILLS_OLD}}},
    {.product = PRODUCT_THIRD_SKILLS,
     .requiredAccess = THIRD_CHAPTER,
     .limits = {{STORE_FEATURE_THIRD_SKILLS}, {STORE_FEATURE_THIRD_SKILLS_OLD}}},
    {.product = PRODUCT_THIRD_SKILLS,
     .requiredFeature = FEATURE_ANY_CAMPAIGN,
     .limits = {{STORE_FEATURE_THIRD_SKILLS}, {STORE_FEATURE_THIRD_SKILLS_OLD}}},
    {.product = PRODUCT_EXPANSION_SKILLS,
     .requiredAccess2 = STORE_EXPANSION,
     .limits = {{STORE_FEATURE_EXPANSION_SKILLS}}},
    {.product = PRODUCT_EXPANSION_SKILLS,
     .requiredFeature = FEATURE_ANY_CAMPAIGN,
     .limits = {{STORE_FEATURE_EXPANSION_SKILLS}}},
};
constexpr u32 NO_PRODUCT = STORE_ENTRIES;

bool IsRuleFulfilled(const OfferRule & rule) {
    const u64 access = GcGetAccessMask(), access2 = GcGetAccessMask2();
    const auto isUnsetOrOverlaps = [](u64 bits, u64 mask) { return !bits || bits & mask; };
    return isUnsetOrOverlaps(rule.requiredAccess, access) &&
           isUnsetOrOverlaps(rule.requiredAccess2, access2) &&
           isUnsetOrOverlaps(rule.missingAccess, ~access) &&
           isUnsetOrOverlaps(rule.missingAccess2, ~access2) &&
           (!rule.requiredFeature || GcGetAccountFeatureCount(rule.requiredFeature)) &&
           std::none_of(std::begin(rule.limits), std::end(rule.limits), [](const FeatureLimit & limit) {
               return limit.feature &&
                      StoreCountOwned(limit.feature, GcGetAccountFeatureCount) >= limit.count;
           });
}

u32 ChooseProduct() {
    const OfferRule * rule = std::find_if(std::begin(OFFER_RULES), std::end(OFFER_RULES), IsRuleFulfilled);
    return rule == std::end(OFFER_RULES) ? NO_PRODUCT : rule->product;
}

// --- appearance ---------------------------------------------------------------------------------------

// Visible parts of the image files
constexpr FrameArtRegion NARROW = {{48, 0}, {160, 256}}, MEDIUM = {{20, 0}, {216, 256}},
                         WIDE = {{6, 0}, {244, 256}}, LARGE = {{249, 0}, {263, 392}};

struct Promotion {
    u32 file;
    FrameArtRegion region;
    u32 headlineText;
    u32 secondLineText = 0;
    f32 btnOffsetY = 0;  // from the button's default position
};
constexpr u32 SKILLS_FILE = 344380;
struct ProductPromotion : Promotion {
    u32 product;
};
constexpr ProductPromotion PRODUCT_PROMOTIONS[] = {
    {{344374, NARROW, 81805}, PRODUCT_SECOND_CHAPTER},
    {{344376, NARROW, 81805}, PRODUCT_THIRD_CHAPTER},
    {{344378, NARROW, 82399}, PRODUCT_EXPANSION},
    {{344382, NARROW, 82394, 82397}, PRODUCT_CHARACTER_SLOT},
    {{344372, NARROW, 82398}, PRODUCT_TRAVELLER_EDITION},
    {{SKILLS_FILE, NARROW, 82393, 82396}, PRODUCT_SHARED_SKILLS},
    {{SKILLS_FILE, NARROW, 82393, 82396}, PRODUCT_FIRST_SKILLS},
    {{SKILLS_FILE, NARROW, 82393, 82396}, PRODUCT_SECOND_SKILLS},
    {{SKILLS_FILE, NARROW, 82393, 82396}, PRODUCT_THIRD_SKILLS},
    {{SKILLS_FILE, NARROW, 82393, 82396}, PRODUCT_EXPANSION_SKILLS},
    {{344370, NARROW, 82392, 82395}, PRODUCT_TALES},
    {{350610, NARROW, 87712, 82396}, PRODUCT_MERCENARY},
    {{350612, NARROW, 87711, 82396}, PRODUCT_FULL_MAKEOVER},
    {{369091, WIDE, 82397, 94065}, PRODUCT_STORAGE_PANE},
    {{344384, MEDIUM, 33141}, NO_PRODUCT},
};

struct ServerPromotion : Promotion {
    u32 flags;  // selected by any of these flags
};
constexpr u32 FLAG_EXPANSION = 0x100;
constexpr ServerPromotion SERVER_PROMOTIONS[] = {
    // in order of preference
    {{PREGAME_OFFER_LARGE, LARGE, 78771, 78769, 110}, 0x4},
    {{357496, WIDE, 90032}, 0x20},
    {{350610, WIDE, 88095}, 0x8},
    {{361131, WIDE, 92292}, 0x40},
    {{373559, WIDE, 97696}, 0x40000},
    {{353692, WIDE, 92305, 0, 15}, FLAG_EXPANSION},
    {{368342, WIDE, 92301}, 0x80},
    {{375814, WIDE, 97847}, 0x80000},
    {{353692, WIDE, 92305, 0, 15}, FLAG_EXPANSION},
    {{365006, WIDE, 93070}, 0x200},
    {{369091, WIDE, 94065, 88094}, 0x800},
    {{354845, WIDE, 0, 88094}, 0x1000},
    {{350610, NARROW, 88093, 88094}, 0x2000},
    {{369579, WIDE, 94707, 94706}, 0x4000},
    {{369577, WIDE, 94707, 94706}, 0x8000},
    {{369573, WIDE, 94707, 94706}, 0x10000},
    {{371690, WIDE, 96311}, 0x20000},
};
constexpr u32 EXPANSION_PROMOTION_INDEX = 5;  // only for accounts that do not own the expansion

const Promotion * FindServerPromotion(u32 flags) {
    for (u32 i = 0; i < ArrayLength(SERVER_PROMOTIONS); ++i)
        // Those who own the expansion do not see its promotion.
        if (flags & SERVER_PROMOTIONS[i].flags &&
            !(i == EXPANSION_PROMOTION_INDEX && GcGetAccessMask2() & STORE_EXPANSION))
            return &SERVER_PROMOTIONS[i];
    return nullptr;
}

// --- panel --------------------------------------------------------------------------------------------

class CStoreOffer final : public UiCtlLayoutPanel {
public:
    void ShowPromotion(u32 promotionFlags);

private:
    enum ChildCode : u32 {
        CHILD_BUY,
        CHILD_HEADLINE,
        CHILD_SECOND_LINE,
    };

    void OnCreate(FrameParam) override;
    void OnDraw(const FrameMsgDraw & draw) override {
        if (m_promotion && draw.Has(FRAME_LAYER_FACE))
            UiArtDrawPart(Id(), draw.clientRect, PregameOfferArt(m_promotion->file), m_promotion->region,
                          FRAME_LAYER_FACE);
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        const Coord2u size = m_promotion ? m_promotion->region.size : Coord2u{};
        msg.size = {static_cast<f32>(size.x), static_cast<f32>(size.y)};
    }
    void OnMouseDown(const FrameMsgMouseDown & mouse) override {
        if (mouse.button == FRAME_BUTTON_LEFT) OpenStore();
    }
    void OpenStore() { Notify(BtnClicked{}); }
    void BuildLayout();

    u32 m_product = ChooseProduct();
    const Promotion * m_promotion = nullptr;
};

void CStoreOffer::OnCreate(FrameParam) {
    constexpr u32 TEXT_STYLES = FRAME_STYLE_RELAYOUT_PARENT | CTLTEXT_STYLE_CENTRE;
    static constexpr UiChild CHILDREN[] = {
        {CHILD_HEADLINE, u"Headline", CtlTextProc, TEXT_EMPTY, TEXT_STYLES},
        {CHILD_SECOND_LINE, u"Line", CtlTextProc, TEXT_EMPTY, TEXT_STYLES},
        {CHILD_BUY, u"BtnBuy", UiCtlBtnProc, TextId{60}, CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_WIDER},
    };
    CreateChildren(CHILDREN);
    CtlTextSetColor(Child(CHILD_HEADLINE), UI_WHITE);
    CtlTextSetTextFlags(Child(CHILD_HEADLINE), GR_FONT_OUTLINE);
    FrameShow(Child(CHILD_BUY), false);
    HandleChild(CHILD_BUY, &CStoreOffer::OpenStore);
}

void CStoreOffer::BuildLayout() {
    constexpr f32 PADDING_Y = 16, PADDING_X = 7, GAP = 6;
    const CtlLayoutY textEdge =
        PregameOfferHasTextOnTop(m_promotion->file) ? CTLLAYOUT_TOP : CTLLAYOUT_BOTTOM;
    const bool isHeadlineFirst = m_promotion->file == PREGAME_OFFER_LARGE || m_promotion->file == SKILLS_FILE;
    m_layout.Clear();
    m_layout.BeginColumn().SetMargins({.left = PADDING_X,
                                       .bottom = PADDING_Y + m_promotion->btnOffsetY,
                                       .right = PADDING_X,
                                       .top = PADDING_Y});
    m_layout.AddFrame(CHILD_BUY, CTLLAYOUT_CENTRE, CTLLAYOUT_BOTTOM).SetMargins({.top = GAP});
    for (const bool isHeadline : {isHeadlineFirst, !isHeadlineFirst})  // starting at the edge
        m_layout.AddFrame(isHeadline ? CHILD_HEADLINE : CHILD_SECOND_LINE, CTLLAYOUT_FILL_WIDTH, textEdge)
            .SetMargins({.bottom = GAP});
    m_layout.End();
}

void CStoreOffer::ShowPromotion(u32 promotionFlags) {
    constexpr u32 HEADLINE_WITH_PRODUCT = 81805, DEFAULT_COLOR = 0;
    const ProductPromotion * productPromotion =
        std::find_if(std::begin(PRODUCT_PROMOTIONS), std::end(PRODUCT_PROMOTIONS),
                     [&](const ProductPromotion & promotion) { return promotion.product == m_product; });
    m_promotion = FindServerPromotion(promotionFlags);
    // The last promotion is for all products that have none of their own.
    if (!m_promotion)
        m_promotion = productPromotion == std::end(PRODUCT_PROMOTIONS)
                          ? &PRODUCT_PROMOTIONS[ArrayLength(PRODUCT_PROMOTIONS) - 1]
                          : productPromotion;
    const u32 headlineId = m_promotion->headlineText;
    const auto encode = [](u32 id, TextArgs args = {}) {
        return id ? TextEncode(TextId{id}, args) : nullptr;
    };
    CtlTextSetCodedText(
        Child(CHILD_HEADLINE),
        headlineId == HEADLINE_WITH_PRODUCT
            ? encode(headlineId, {{TEXT_CODED1, TextEncode(ConstStoreGet(m_product).nameText)}})
            : encode(headlineId));
    CtlTextSetCodedText(Child(CHILD_SECOND_LINE), encode(m_promotion->secondLineText));
    const bool isSecondLineLarger = m_product == PRODUCT_STORAGE_PANE;
    CtlTextSetColor(Child(CHILD_SECOND_LINE), isSecondLineLarger ? DEFAULT_COLOR : UI_WHITE);
    CtlTextSetTextFlags(Child(CHILD_SECOND_LINE), isSecondLineLarger ? 0 : GR_FONT_OUTLINE);
    FrameSetTextStyle(Child(CHILD_HEADLINE),
                      isSecondLineLarger ? CONST_STYLE_HEADER_1 : CONST_STYLE_BANNER_SUB);
    FrameSetTextStyle(Child(CHILD_SECOND_LINE),
                      isSecondLineLarger ? CONST_STYLE_BANNER_SUB : CONST_STYLE_HEADER_1);
    FrameShow(Child(CHILD_BUY), true);
    BuildLayout();
    FrameContentClear(Id());
    FrameRelayout(Id());
}

}  // namespace

void UiCharOfferProc(const FrameMsg & msg) { UiCtlInstanceProc<CStoreOffer>(msg); }
void UiCharOfferShowPromotion(FrameId offer, u32 flags) {
    CtlCall(offer, &CStoreOffer::ShowPromotion, flags);
}
