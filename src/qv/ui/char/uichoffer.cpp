#include "qv/ui/char/uichoffer.h"
#include "engine/controls/ctlbtn.h"
#include "engine/controls/ctltext.h"
#include "engine/gr/fnt/grfont.h"
#include "engine/text/text.h"
#include "qv/const/constpregame.h"
#include "qv/const/conststore.h"
#include "qv/const/consttext.h"
#include "qv/net/cli/gc.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictllayoutpanel.h"
#include "qv/ui/uiart.h"
#include <algorithm>

// --- what the account lacks ---------------------------------------------------------------------------

namespace {

enum Feature : u32 {
    FEATURE_SLOTS = 1,
    FEATURE_ANY_CAMPAIGN = 27,
};

struct Limit {  // not for who has so many of a feature
    u32 feature = 0;
    u32 count = 1;
};
struct Rule {  // of the masks, any bit is enough
    u32 offer;
    u64 owned = 0;
    u64 owned2 = 0;
    u64 missing = 0;
    u64 missing2 = 0;
    u32 feature = 0;  // that he must have
    Limit limits[4] = {};
};

constexpr u64 ANY = 0x7;  // of the first campaigns
constexpr Rule RULES[] = {
    {.offer = 31, .missing = 0x1, .missing2 = STORE_TRAVELLER_GOODS},
    {.offer = 14, .missing = 0x4},
    {.offer = 7, .missing = 0x2},
    {.offer = 17, .owned = ANY, .missing2 = STORE_EXPANSION},
    {.offer = 87, .owned = ANY, .limits = {{91, 2}}},
    {.offer = 61, .owned = ANY, .limits = {{90, 2}}},
    {.offer = 62, .owned = ANY, .limits = {{93}}},
    {.offer = 19, .owned = ANY, .limits = {{FEATURE_SLOTS, 5}}},
    {.offer = 56, .owned = ANY, .missing2 = STORE_TALES},
    {.offer = 49, .owned = ANY, .limits = {{28}, {15}, {17}, {18}}},
    {.offer = 50, .owned = 0x1, .limits = {{29}, {15}}},
    {.offer = 50, .feature = FEATURE_ANY_CAMPAIGN, .limits = {{29}, {15}}},
    {.offer = 51, .owned = 0x2, .limits = {{30}, {17}}},
    {.offer = 51, .feature = FEATURE_ANY_CAMPAIGN, .limits = {{30}, {17}}},
    {.offer = 52, .owned = 0x4, .limits = {{31}, {18}}},
    {.offer = 52, .feature = FEATURE_ANY_CAMPAIGN, .limits = {{31}, {18}}},
    {.offer = 53, .owned2 = STORE_EXPANSION, .limits = {{32}}},
    {.offer = 53, .feature = FEATURE_ANY_CAMPAIGN, .limits = {{32}}},
};
constexpr u32 OFFER_NONE = 100, OFFER_HERO_SLOT = 87;

bool Fits(const Rule & rule) {
    const u64 has = GcGetAccessMask(), has2 = GcGetAccessMask2();
    const auto any = [](u64 wanted, u64 there) { return !wanted || wanted & there; };
    return ConstStoreGet(rule.offer).isForSale && any(rule.owned, has) && any(rule.owned2, has2) &&
           any(rule.missing, ~has) && any(rule.missing2, ~has2) &&
           (!rule.feature || GcGetAccountFeatureCount(rule.feature)) &&
           std::none_of(std::begin(rule.limits), std::end(rule.limits), [](const Limit & limit) {
               return limit.feature &&
                      StoreCountOwned(limit.feature, GcGetAccountFeatureCount) >= limit.count;
           });
}

u32 ChooseOffer() {
    const Rule * rule = std::find_if(std::begin(RULES), std::end(RULES), Fits);
    return rule == std::end(RULES) ? OFFER_NONE : rule->offer;
}

// --- how it is shown ----------------------------------------------------------------------------------

constexpr FrameArtRegion NARROW = {{48, 0}, {160, 256}}, USUAL = {{20, 0}, {216, 256}},
                         WIDE = {{6, 0}, {244, 256}}, GRAND = {{249, 0}, {263, 392}};

struct Look {
    u32 file;
    FrameArtRegion shown;
    u32 headline;
    u32 line = 0;
    f32 raised = 0;  // its button, above the usual place
};
constexpr u32 SKILLS = 344380;  // their picture
struct OwnLook : Look {
    u32 offer;
};
constexpr OwnLook OWN[] = {
    {{344374, NARROW, 81805}, 7},         {{344376, NARROW, 81805}, 14},
    {{344378, NARROW, 82399}, 17},        {{344382, NARROW, 82394, 82397}, 19},
    {{344372, NARROW, 82398}, 31},        {{SKILLS, NARROW, 82393, 82396}, 49},
    {{SKILLS, NARROW, 82393, 82396}, 50}, {{SKILLS, NARROW, 82393, 82396}, 51},
    {{SKILLS, NARROW, 82393, 82396}, 52}, {{SKILLS, NARROW, 82393, 82396}, 53},
    {{344370, NARROW, 82392, 82395}, 56}, {{350610, NARROW, 87712, 82396}, 61},
    {{350612, NARROW, 87711, 82396}, 62}, {{369091, WIDE, 82397, 94065}, 87},
    {{344384, USUAL, 33141}, OFFER_NONE},
};

struct ServerLook : Look {
    u32 flags;  // any of them
};
constexpr u32 FLAG_EXPANSION = 0x100;
constexpr ServerLook FROM_SERVER[] = {
    // the first one holds
    {{PREGAME_OFFER_LARGE, GRAND, 78771, 78769, 110}, 0x4},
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
constexpr u32 EXPANSION_FIRST = 5;  // that row only for who does not own it

const Look * FindServerLook(u32 flags) {
    for (u32 i = 0; i < ArrayLength(FROM_SERVER); ++i)
        if (flags & FROM_SERVER[i].flags && !(i == EXPANSION_FIRST && GcGetAccessMask2() & STORE_EXPANSION))
            return &FROM_SERVER[i];
    return nullptr;
}

// --- the panel ----------------------------------------------------------------------------------------

class COffer final : public UiCtlLayoutPanel {
public:
    void SetFlags(u32 flags);

private:
    enum ChildCode : u32 {
        CHILD_BUY,
        CHILD_HEADLINE,
        CHILD_LINE,
    };

    void OnCreate(FrameParam) override;
    void OnDraw(const FrameMsgDraw & draw) override {
        if (m_look && draw.Has(FRAME_LAYER_FACE))
            UiArtDrawPart(Id(), draw.client, PregameOfferArt(m_look->file), m_look->shown, FRAME_LAYER_FACE);
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        const Coord2u size = m_look ? m_look->shown.size : Coord2u{};
        msg.size = {static_cast<f32>(size.x), static_cast<f32>(size.y)};
    }
    void OnMouseDown(const FrameMsgMouseDown & mouse) override {
        if (mouse.button == FRAME_BUTTON_LEFT) Open();
    }
    void Open() { Notify(BtnClicked{}); }
    void Describe();

    u32 m_offer = ChooseOffer();
    const Look * m_look = nullptr;
};

void COffer::OnCreate(FrameParam) {
    constexpr u32 TEXT = FRAME_STYLE_RELAYOUT_PARENT | CTLTEXT_STYLE_CENTRE;
    static constexpr UiChild CHILDREN[] = {
        {CHILD_HEADLINE, u"Headline", CtlTextProc, TEXT_EMPTY, TEXT},
        {CHILD_LINE, u"Line", CtlTextProc, TEXT_EMPTY, TEXT},
        {CHILD_BUY, u"BtnBuy", UiCtlBtnProc, TextId{60}, CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_WIDER},
    };
    CreateChildren(CHILDREN);
    CtlTextSetColor(Child(CHILD_HEADLINE), 0xFFFFFFFF);
    CtlTextSetTextFlags(Child(CHILD_HEADLINE), GR_FONT_OUTLINE);
    FrameShow(Child(CHILD_BUY), false);
    HandleChild(CHILD_BUY, &COffer::Open);
}

void COffer::Describe() {
    constexpr f32 AIR = 16, BESIDE = 7, GAP = 6;
    const CtlLayoutY edge = PregameOfferHasTextOnTop(m_look->file) ? CTLLAYOUT_TOP : CTLLAYOUT_BOTTOM;
    const bool isHeadlineFirst = m_look->file == PREGAME_OFFER_LARGE || m_look->file == SKILLS;
    m_layout.Clear();
    m_layout.BeginColumn().SetMargins({BESIDE, AIR + m_look->raised, BESIDE, AIR});
    m_layout.AddFrame(CHILD_BUY, CTLLAYOUT_CENTRE, CTLLAYOUT_BOTTOM).SetMargins({0, 0, 0, GAP});
    for (const bool isHeadline : {isHeadlineFirst, !isHeadlineFirst})  // from the edge
        m_layout.AddFrame(isHeadline ? CHILD_HEADLINE : CHILD_LINE, CTLLAYOUT_FILL_WIDTH, edge)
            .SetMargins({0, GAP, 0, 0});
    m_layout.End();
}

void COffer::SetFlags(u32 flags) {
    const OwnLook * own = std::find_if(std::begin(OWN), std::end(OWN),
                                       [&](const OwnLook & look) { return look.offer == m_offer; });
    m_look = FindServerLook(flags);
    if (!m_look) m_look = own == std::end(OWN) ? &OWN[ArrayLength(OWN) - 1] : own;
    const bool namesEntry = m_look->headline == 81805;
    const auto text = [](u32 id, TextArgs args = {}) { return id ? TextEncode(TextId{id}, args) : nullptr; };
    CtlTextSetCodedText(
        Child(CHILD_HEADLINE),
        namesEntry ? text(m_look->headline, {{TEXT_CODED1, TextEncode(ConstStoreGet(m_offer).nameText)}})
                   : text(m_look->headline));
    CtlTextSetCodedText(Child(CHILD_LINE), text(m_look->line));
    const bool isLineLarger = m_offer == OFFER_HERO_SLOT;
    CtlTextSetColor(Child(CHILD_LINE), isLineLarger ? 0 : 0xFFFFFFFF);
    CtlTextSetTextFlags(Child(CHILD_LINE), isLineLarger ? 0 : GR_FONT_OUTLINE);
    FrameSetTextStyle(Child(CHILD_HEADLINE), isLineLarger ? CONST_STYLE_HEADER_1 : CONST_STYLE_BANNER_SUB);
    FrameSetTextStyle(Child(CHILD_LINE), isLineLarger ? CONST_STYLE_BANNER_SUB : CONST_STYLE_HEADER_1);
    FrameShow(Child(CHILD_BUY), true);
    Describe();
    FrameContentClear(Id());
    FrameRelayout(Id());
}

}  // namespace

void UiCharOfferProc(const FrameMsg & msg) { UiCtlInstanceProc<COffer>(msg); }
void UiCharOfferSetFlags(FrameId offer, u32 flags) { CtlCall(offer, &COffer::SetFlags, flags); }
