// Somebody wants so many pieces of a thing, and gives one of his own for them.
#include "engine/controls/ctltext.h"
#include "engine/controls/view/ctltextml.h"
#include "qv/const/consttext.h"
#include "qv/item/itcli.h"
#include "qv/item/itcliinv.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/game/controls/gmitemimage.h"
#include "qv/ui/game/merchant/vnart.h"
#include "qv/ui/game/merchant/vngoods.h"
#include <algorithm>

namespace {

constexpr VnItemKind ITEM = {u"VnItem", u"VnItem-Detail", 0};
constexpr VnGoodsNames NAMES = {.form = nullptr,
                                .help = {nullptr},
                                .gold = {nullptr},
                                .goldLabel = {nullptr},
                                .list = u"ListItems",
                                .inventory = nullptr,
                                .pane = u"Detail",
                                .deal = {u"BtnCollect", TextId{970}},
                                .kind = &ITEM};

constexpr Coord2u FORM_SIZE = {380, 456};
constexpr char16_t FORM_NAME[] = u"VnCollect";
constexpr FrameFormBits TOP = FRAME_FORM_LEFT | FRAME_FORM_TOP, WIDE = TOP | FRAME_FORM_RIGHT;
constexpr FrameFormBits LOW = FRAME_FORM_BOTTOM | FRAME_FORM_RIGHT, LOW_WIDE = LOW | FRAME_FORM_LEFT;

class CCollect final : public VnGoodsTab {
public:
    CCollect() : VnGoodsTab(SERVICE_COLLECT, VN_SOUND_MAKE, NAMES) {}

private:
    enum : u32 {
        CHILD_TROPHY = CHILD_EX,
        CHILD_COUNT,
        CHILD_MISSING,
        CHILD_TEXT,
    };

    void OnCreate(FrameParam param) override;
    void ShowMissing();
    void OnRefresh() override { ShowMissing(); }

    bool IsWanted(u32 item) const;
    std::vector<u32> Stacks() const;  // the smallest first
    u32 Missing() const;

    VnGoods Describe(u32 item, u32) override { return {.item = item}; }
    const CodedChar * GetRefusalText(u32, u32) override {
        return Missing() ? TextEncode(VnGoodsTab::TEXT_MISSING) : nullptr;
    }
    void Deal(u32 item, u32) override;

    u32 m_trophy = 0;
    u32 m_wanted = 0;
};

void CCollect::OnCreate(FrameParam param) {
    constexpr TextId TEXT_TAKE{971};
    static constexpr FrameFormControl FORM[] = {
        {CHILD_TROPHY, 4, 4, 52, 64, TOP},        {CHILD_COUNT, 4, 68, 52, 28, TOP},
        {CHILD_TEXT, 64, 4, 312, 86, WIDE},       {CHILD_SOURCE, 2, 98, 376, 190, WIDE | FRAME_FORM_BOTTOM},
        {CHILD_PANE, 2, 294, 376, 104, LOW_WIDE}, {CHILD_MISSING, 4, 400, 372, 20, LOW_WIDE},
        {CHILD_DEAL, 190, 426, 100, 26, LOW},     {CHILD_EXIT, 296, 426, 80, 26, LOW}};
    if (!VERIFY(param.Is<ServiceOffer>())) return;
    const auto & offer = *param.As<ServiceOffer>();
    m_trophy = offer.trophyItem;
    m_wanted = m_trophy ? ItemCliGetQuantity(m_trophy) : 0;
    VnGoodsTab::OnCreate(param);
    if (IsDestroyed()) return;
    FrameCreate(Id(), 0, CHILD_TEXT, CtlTextMlProc, offer.text);
    if (m_trophy) {
        const GmItemImage image = {.flags = GM_ITEM_IMAGE_NO_BACKGROUND, .item = m_trophy};
        FrameCreate(Id(), 0, CHILD_TROPHY, GmItemImageProc, &image);
        FrameCreate(Id(), CTLTEXT_STYLE_RIGHT | CTLTEXT_STYLE_MIDDLE, CHILD_COUNT, CtlTextProc,
                    TextEncode(TEXT_NUMBER, {{TEXT_NUM1, m_wanted}}));
        FrameSetTextStyle(Child(CHILD_COUNT), CONST_STYLE_BANNER_SUB);
        FrameSetTextStyle(
            FrameCreate(Id(), CTLTEXT_STYLE_RIGHT | CTLTEXT_STYLE_BOTTOM, CHILD_MISSING, CtlTextProc),
            CONST_STYLE_DEEMPHASIS);
    } else {
        CtlBtnSetCodedText(Child(CHILD_DEAL), TextEncode(TEXT_TAKE));
    }
    FrameSetFormFromTable(Id(), FORM_NAME, FORM_SIZE, ArrayLength(FORM), FORM);
    AddGoods(offer.count, offer.items);
    ShowMissing();
}

bool CCollect::IsWanted(u32 item) const {
    if (item == m_trophy || !ItemCliIsInBag(item)) return false;
    const bool isLoot = ItemCliGetData(m_trophy).flags & ITEM_IS_LOOT;
    const u32 wanted = isLoot ? ItemCliGetLootDef(m_trophy) : ItemCliGetItemDef(m_trophy);
    return wanted && wanted == (isLoot ? ItemCliGetLootDef(item) : ItemCliGetItemDef(item));
}

std::vector<u32> CCollect::Stacks() const {
    constexpr u32 ALL = 1000;
    std::vector<u32> items = ItemCliInventoryListItems(ItemCliInventoryGetPlayer(), ALL);
    std::erase_if(items, [&](u32 item) { return !IsWanted(item); });
    std::ranges::stable_sort(items, {}, ItemCliGetQuantity);
    return items;
}

u32 CCollect::Missing() const {
    u32 missing = m_wanted;
    if (missing)
        for (const u32 stack : Stacks()) missing -= std::min(missing, ItemCliGetQuantity(stack));
    return missing;
}

// The missing count takes space only while it is shown.
void CCollect::ShowMissing() {
    constexpr TextId TEXT_MISSING{969};  // %num1% of %str1%
    static constexpr FrameFormControl NONE_MISSING[] = {
        {CHILD_SOURCE, 2, 98, 376, 214, WIDE | FRAME_FORM_BOTTOM}, {CHILD_PANE, 2, 318, 376, 104, LOW_WIDE}};
    const u32 missing = Missing();
    if (missing)
        FrameSetForm(Id(), FORM_NAME);
    else
        FrameSetFormFromTable(Id(), u"VnCollect-NoneMissing", FORM_SIZE, ArrayLength(NONE_MISSING),
                              NONE_MISSING);
    if (!Child(CHILD_MISSING)) return;
    FrameShow(Child(CHILD_MISSING), missing != 0);
    CtlTextSetCodedText(
        Child(CHILD_MISSING),
        TextEncode(TEXT_MISSING, {{TEXT_NUM1, missing}, {TEXT_CODED1, ItemCliGetName(m_trophy)}}));
}

void CCollect::Deal(u32 item, u32) {
    constexpr TextId TEXT_TOO_MANY_STACKS{976};
    TransactSide give, want;
    u32 missing = m_wanted;
    want.Add(item);
    for (const u32 stack : missing ? Stacks() : std::vector<u32>()) {
        if (!missing) break;
        if (give.count == TRANSACT_ITEMS) return ShowError(TextEncode(TEXT_TOO_MANY_STACKS));
        const u32 taken = std::min(missing, ItemCliGetQuantity(stack));
        give.Add(stack, taken);
        missing -= taken;
    }
    if (!missing) Ask(CharCliTransact(SERVICE_COLLECT, give, want));
}

}  // namespace

void VnCollectProc(const FrameMsg & msg) { UiCtlInstanceProc<CCollect>(msg); }
