// A collector: exchanges a number of trophies for one item. Without trophies, the items are free.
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
constexpr VnGoodsLayout LAYOUT = {.form = nullptr,
                                  .help = {nullptr},
                                  .gold = {nullptr},
                                  .goldLabel = {nullptr},
                                  .listName = u"ListItems",
                                  .inventoryName = nullptr,
                                  .paneName = u"Detail",
                                  .transactButton = {u"BtnCollect", TextId{970}},
                                  .itemKind = &ITEM};

constexpr Coord2u FORM_SIZE = {380, 456};
constexpr char16_t FORM_NAME[] = u"VnCollect";
constexpr FrameFormBits TOP_LEFT = FRAME_FORM_LEFT | FRAME_FORM_TOP,
                        TOP_FULL_WIDTH = TOP_LEFT | FRAME_FORM_RIGHT;
constexpr FrameFormBits BOTTOM_RIGHT = FRAME_FORM_BOTTOM | FRAME_FORM_RIGHT,
                        BOTTOM_FULL_WIDTH = BOTTOM_RIGHT | FRAME_FORM_LEFT;

class CCollect final : public VnGoodsTab {
public:
    CCollect() : VnGoodsTab(SERVICE_COLLECT, VN_SOUND_MAKE, LAYOUT) {}

private:
    enum : u32 {
        CHILD_TROPHY = CHILD_EX,
        CHILD_COUNT,
        CHILD_MISSING_COUNT,
        CHILD_TEXT,
    };

    void OnCreate(FrameParam param) override;
    void ShowMissingTrophies();
    void OnRefresh() override { ShowMissingTrophies(); }

    bool IsRequiredTrophy(u32 item) const;
    std::vector<u32> ListTrophyStacks() const;  // smallest first
    u32 CountMissingTrophies() const;

    VnGoods GetGoods(u32 item, u32) override { return {.item = item}; }
    const CodedChar * GetRefusalText(u32, u32) override {
        return CountMissingTrophies() ? TextEncode(VnGoodsTab::TEXT_MISSING) : nullptr;
    }
    void RequestTransaction(u32 item, u32) override;

    u32 m_requiredTrophy = 0;
    u32 m_requiredCount = 0;
};

void CCollect::OnCreate(FrameParam param) {
    constexpr TextId TEXT_TAKE{971};
    static constexpr FrameFormControl FORM[] = {
        // child, x, y, width, height, anchored edges
        {CHILD_TROPHY, 4, 4, 52, 64, TOP_LEFT},
        {CHILD_COUNT, 4, 68, 52, 28, TOP_LEFT},
        {CHILD_TEXT, 64, 4, 312, 86, TOP_FULL_WIDTH},
        {CHILD_ITEMS, 2, 98, 376, 190, TOP_FULL_WIDTH | FRAME_FORM_BOTTOM},
        {CHILD_DETAILS_PANE, 2, 294, 376, 104, BOTTOM_FULL_WIDTH},
        {CHILD_MISSING_COUNT, 4, 400, 372, 20, BOTTOM_FULL_WIDTH},
        {CHILD_TRANSACT, 190, 426, 100, 26, BOTTOM_RIGHT},
        {CHILD_EXIT, 296, 426, 80, 26, BOTTOM_RIGHT}};
    if (!VERIFY(param.Is<ServiceOffer>())) return;
    const auto & offer = *param.As<ServiceOffer>();
    m_requiredTrophy = offer.trophyItem;
    m_requiredCount = m_requiredTrophy ? ItemCliGetQuantity(m_requiredTrophy) : 0;
    VnGoodsTab::OnCreate(param);
    if (IsDestroyed()) return;
    FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_TEXT, CtlTextMlProc, offer.text);
    if (m_requiredTrophy) {
        const GmItemImage image = {.flags = GM_ITEM_IMAGE_NO_BACKGROUND, .item = m_requiredTrophy};
        FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_TROPHY, GmItemImageProc, &image);
        FrameCreate(Id(), CTLTEXT_STYLE_RIGHT | CTLTEXT_STYLE_MIDDLE, CHILD_COUNT, CtlTextProc,
                    TextEncode(TEXT_NUMBER, {{TEXT_NUM1, m_requiredCount}}));
        FrameSetTextStyle(Child(CHILD_COUNT), CONST_STYLE_BANNER_SUB);
        FrameSetTextStyle(
            FrameCreate(Id(), CTLTEXT_STYLE_RIGHT | CTLTEXT_STYLE_BOTTOM, CHILD_MISSING_COUNT, CtlTextProc),
            CONST_STYLE_DEEMPHASIS);
    } else {
        CtlBtnSetCodedText(Child(CHILD_TRANSACT), TextEncode(TEXT_TAKE));
    }
    FrameSetFormFromTable(Id(), FORM_NAME, FORM_SIZE, ArrayLength(FORM), FORM);
    AddGoods(offer.count, offer.items);
    ShowMissingTrophies();
}

bool CCollect::IsRequiredTrophy(u32 item) const {
    if (item == m_requiredTrophy || !ItemCliIsInBag(item)) return false;
    const bool isLoot = ItemCliGetData(m_requiredTrophy).flags & ITEM_IS_LOOT;
    const u32 trophyDef = isLoot ? ItemCliGetLootDef(m_requiredTrophy) : ItemCliGetItemDef(m_requiredTrophy);
    return trophyDef && trophyDef == (isLoot ? ItemCliGetLootDef(item) : ItemCliGetItemDef(item));
}

std::vector<u32> CCollect::ListTrophyStacks() const {
    constexpr u32 MAX_ITEMS = 1000;
    std::vector<u32> items = ItemCliInventoryListItems(ItemCliInventoryGetPlayer(), MAX_ITEMS);
    std::erase_if(items, [&](u32 item) { return !IsRequiredTrophy(item); });
    std::ranges::stable_sort(items, {}, ItemCliGetQuantity);
    return items;
}

u32 CCollect::CountMissingTrophies() const {
    u32 missingCount = m_requiredCount;
    if (missingCount)
        for (const u32 stack : ListTrophyStacks())
            missingCount -= std::min(missingCount, ItemCliGetQuantity(stack));
    return missingCount;
}

// The missing count takes space only while it is shown.
void CCollect::ShowMissingTrophies() {
    constexpr TextId TEXT_MISSING{969};  // %num1% of %str1%
    static constexpr FrameFormControl LAYOUT_WITHOUT_MISSING[] = {
        // child, x, y, width, height, anchored edges
        {CHILD_ITEMS, 2, 98, 376, 214, TOP_FULL_WIDTH | FRAME_FORM_BOTTOM},
        {CHILD_DETAILS_PANE, 2, 318, 376, 104, BOTTOM_FULL_WIDTH}};
    const u32 missingCount = CountMissingTrophies();
    if (missingCount)
        FrameSetForm(Id(), FORM_NAME);
    else
        FrameSetFormFromTable(Id(), u"VnCollect-NoneMissing", FORM_SIZE, ArrayLength(LAYOUT_WITHOUT_MISSING),
                              LAYOUT_WITHOUT_MISSING);
    if (!Child(CHILD_MISSING_COUNT)) return;
    FrameShow(Child(CHILD_MISSING_COUNT), missingCount != 0);
    CtlTextSetCodedText(Child(CHILD_MISSING_COUNT),
                        TextEncode(TEXT_MISSING, {{TEXT_NUM1, missingCount},
                                                  {TEXT_CODED1, ItemCliGetName(m_requiredTrophy)}}));
}

void CCollect::RequestTransaction(u32 item, u32) {
    constexpr TextId TEXT_TOO_MANY_STACKS{976};
    TransactSide give, receive;
    u32 missingCount = m_requiredCount;
    receive.Add(item);
    for (const u32 stack : missingCount ? ListTrophyStacks() : std::vector<u32>()) {
        if (!missingCount) break;
        if (give.count == TRANSACT_ITEMS) return ShowError(TextEncode(TEXT_TOO_MANY_STACKS));
        const u32 count = std::min(missingCount, ItemCliGetQuantity(stack));
        give.Add(stack, count);
        missingCount -= count;
    }
    if (!missingCount) TrackRequestIfSent(CharCliTransact(SERVICE_COLLECT, give, receive));
}

}  // namespace

void VnCollectProc(const FrameMsg & msg) { UiCtlInstanceProc<CCollect>(msg); }
