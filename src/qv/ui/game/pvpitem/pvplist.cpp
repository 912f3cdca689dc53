/*
 * Lists the PvP items for an equipment page, or the upgrades that fit an item type, and lets the
 * player select one. A list gets its kind at creation and its filter later; a changed filter makes
 * it clear its entries and go through the whole table of items or unlocks again. Each entry reads
 * its texts and state once, when it is created, so events that change them refill the list instead
 * of updating entries. Entry 0 is not in the tables: it stands for the equipped item, or for no
 * upgrade. Callers use the PvpList functions, which forward to the list behind a frame.
 */
#include "qv/ui/game/pvpitem/pvplist.h"
#include "engine/controls/ctltext.h"
#include "engine/controls/ctltextselectable.h"
#include "engine/controls/list/ctlframelist.h"
#include "qv/account/acctcliunlock.h"
#include "qv/char/chcli.h"
#include "qv/char/chcliattrib.h"
#include "qv/const/constchar.h"
#include "qv/const/constmission.h"
#include "qv/const/consttext.h"
#include "qv/const/constupgrade.h"
#include "qv/item/itcliinv.h"
#include "qv/item/itclipvp.h"
#include "qv/mission/mscli.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictlpanel.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/game/controls/gmdocklayout.h"
#include "qv/ui/game/controls/gmitemimage.h"
#include "qv/ui/game/controls/gmselection.h"
#include "qv/ui/game/inventory/invmove.h"
#include "qv/ui/game/view/gmcontext.h"
#include "qv/ui/uiapi.h"
#include "qv/ui/uitip.h"
#include <algorithm>

// --- pages ------------------------------------------------------------------------------------------------

static constexpr struct {
    // One row per page. The first two pages share the main hand, because one row has room for five
    // types only.
    u32 slot;
    // Unused places are 0.
    u8 types[5];
} PAGE_FILTERS[PVP_PAGES] = {
    {EQUIP_MAIN_HAND,
     {ITEM_TYPE_BOW, ITEM_TYPE_HAMMER, ITEM_TYPE_STAFF, ITEM_TYPE_DAGGERS, ITEM_TYPE_SCYTHE}},
    {EQUIP_MAIN_HAND, {ITEM_TYPE_AXE, ITEM_TYPE_WAND, ITEM_TYPE_SWORD, 28, ITEM_TYPE_SPEAR}},
    {EQUIP_OFF_HAND, {ITEM_TYPE_FOCUS, ITEM_TYPE_SHIELD, 39}},
    {EQUIP_HEAD, {ITEM_TYPE_HELM}},
    {EQUIP_CHEST, {ITEM_TYPE_CHEST}},
    {EQUIP_HANDS, {ITEM_TYPE_GLOVES}},
    {EQUIP_LEGS, {ITEM_TYPE_LEGS}},
    {EQUIP_FEET, {ITEM_TYPE_BOOTS}},
};
// An invalid page gives ITEM_EQUIP_SLOTS, which is no real slot.
u32 PvpPageGetSlot(u32 page) {
    return VERIFY(page < PVP_PAGES) ? PAGE_FILTERS[page].slot : u32{ITEM_EQUIP_SLOTS};
}
// Type 0 must be refused first, since it would match the unused places: the row of page 2 ends
// with two zeros.
bool PvpPageHasType(u32 page, u32 itemType) {
    return page < PVP_PAGES && itemType && std::ranges::count(PAGE_FILTERS[page].types, itemType);
}

namespace {

struct EntryData {  // common data of ConstPvpItem and ConstPvpUnlock
    TextId name, description;
    u32 chapter;
    // Position within the group of the sort key: the index of an item, or the sort key of an
    // unlock.
    u32 order;
    bool isDimmed;  // available, but the agent does not meet its requirement
    bool isLocked;  // not unlocked by the account
};

// --- entry ------------------------------------------------------------------------------------------------------

struct EntryParam {
    u32 entryId;       // in the table of items or unlocks; 0: the first entry
    u32 equippedItem;  // equipped item shown by the first entry
    // Its attributes decide whether an item is dimmed.
    u32 agent;
    bool listsItems;
};
// The group is compared before the order, so {1, 900} comes before {2, 5}. The order of the two
// fields matters for the generated comparison.
struct SortKey {  // lower ones come first
    u32 group = 0, order = 0;
    auto operator<=>(const SortKey &) const = default;
};

class CEntry final : public GmRow {
public:
    // Items the agent can use come before the others. If the requirement of item 40 is met and
    // that of item 12 is not, their keys are {1, 40} and {2, 12}, so 40 comes first. An item
    // without any requirement is sorted into the last group, too. Among upgrades, the locked ones
    // come last. Entry 0 has the key {0, 0} and stays on top.
    SortKey GetSortKey() const {
        constexpr u32 GROUP_FIRST_ENTRY = 0, GROUP_USABLE = 1, GROUP_UNUSABLE = 2;
        u32 attribute = 0, rank = 0;
        const bool isUsable = m_params.listsItems && m_params.entryId &&
                              ItemCliPvpGetRequirement(m_params.entryId, &attribute, &rank) &&
                              !m_data.isDimmed;
        return {!m_params.entryId     ? GROUP_FIRST_ENTRY
                : m_params.listsItems ? (isUsable ? GROUP_USABLE : GROUP_UNUSABLE)
                : m_data.isLocked     ? GROUP_UNUSABLE
                                      : GROUP_USABLE,
                m_data.order};
    }

private:
    enum : u32 {
        CHILD_IMAGE,
        CHILD_NAME,
        CHILD_TEXT,
    };

    void OnCreate(FrameParam param) override {
        GmRow::OnCreate(param);
        if (!VERIFY(param.Is<EntryParam>())) return;
        m_params = *param.As<EntryParam>();
        // Has to happen before the image and the texts, which both depend on it.
        m_data = ReadEntryData();
        // The number means different things: an item of the inventory for entry 0, otherwise an
        // index into one of the two tables. The type must match it.
        const GmItemImage image = {
            .flags = GM_ITEM_IMAGE_NO_BACKGROUND |
                     (m_data.isLocked && !m_params.listsItems ? GM_ITEM_IMAGE_GENERIC : GM_ITEM_IMAGE_PLAIN),
            .item = m_params.entryId ? m_params.entryId : m_params.equippedItem,
            .type = !m_params.entryId     ? GM_ITEM_IMAGE_ITEM
                    : m_params.listsItems ? GM_ITEM_IMAGE_PVP_ITEM
                                          : GM_ITEM_IMAGE_PVP_UNLOCK};
        FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_IMAGE, GmItemImageProc, &image);
        FrameCreate(Id(), CTLTEXT_STYLE_SINGLE_LINE, CHILD_NAME, CtlTextProc);
        FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_TEXT, CtlTextProc);
        // Lets clicks on the picture or the texts reach the row, which handles the selection.
        for (const u32 child : {CHILD_IMAGE, CHILD_NAME, CHILD_TEXT}) FrameIgnoreMouse(Child(child));
        ShowTexts();
    }
    void OnMouseDown(const FrameMsgMouseDown & mouse) override {
        constexpr u32 CLICK_SOUND = 175330;
        if (mouse.button == FRAME_BUTTON_LEFT) UiPlaySound(CLICK_SOUND);
        GmRow::OnMouseDown(mouse);
    }
    EntryData ReadEntryData() const {
        // Entry 0 has no row in the tables. Its empty data means no chapter, not locked and not
        // dimmed.
        if (!m_params.entryId) return {};
        if (!m_params.listsItems) {
            const ConstPvpUnlock & unlock = ConstItemPvpGetUnlock(m_params.entryId);
            const bool isLocked = !AcctCliIsPvpUnlocked(m_params.entryId);
            return {.name = unlock.nameText,
                    .description = unlock.descriptionText,
                    .chapter = unlock.chapter,
                    .order = unlock.sortKey,
                    .isDimmed = false,
                    .isLocked = isLocked};
        }
        const ConstPvpItem & item = ConstItemPvpGetItem(m_params.entryId);
        u32 attribute = 0, rank = 0;
        const bool hasRequirement = ItemCliPvpGetRequirement(m_params.entryId, &attribute, &rank);
        const AttribRecord * record = hasRequirement ? CharCliAttribGet(m_params.agent, attribute) : nullptr;
        // An attribute the agent does not have counts as not met. For a required rank of 9, level
        // 8 dims the entry and level 9 does not. Without a requirement it is not dimmed.
        const bool isDimmed = hasRequirement && (!record || record->level < static_cast<i32>(rank));
        return {.name = item.nameText,
                .description = item.descriptionText,
                .chapter = item.chapter,
                .order = m_params.entryId,
                .isDimmed = isDimmed,
                .isLocked = false};
    }
    void ShowTexts() {
        constexpr TextId TEXT_NOTHING{410}, TEXT_NEEDS_CHAPTER{373};
        constexpr u32 COLOR_DIMMED_TEXT = 0xFFACACAC, COLOR_DISABLED_NAME = 0xFFB4B4B4;
        const CodedChar *name = TextEncode(m_params.entryId ? m_data.name : TEXT_NOTHING), *text = nullptr;
        if (m_params.entryId) text = TextEncode(m_data.description);
        // Replaces the text for nothing with the name and description of the equipped item. On
        // lists of upgrades there is no such item, so entry 0 keeps that text and has no
        // description.
        if (!m_params.entryId && m_params.equippedItem)
            ItemCliGetDescription(m_params.equippedItem, &name, &text);
        // One bit per chapter; chapter 0 needs none. With the bits 0b0110, chapter 2 is available
        // and chapter 3 is not.
        const bool needsChapter = m_data.chapter && !(MissionCliGetPvpChapters() >> m_data.chapter & 1);
        // A dimmed entry is not disabled: the player may choose an item before raising the
        // attribute.
        const bool isDisabled = m_data.isLocked || needsChapter;
        CtlTextSetCodedText(Child(CHILD_NAME), name);
        CtlTextSetCodedText(Child(CHILD_TEXT), text);
        CtlTextSetColor(Child(CHILD_NAME), isDisabled ? COLOR_DISABLED_NAME : UI_CREAM);
        CtlTextSetColor(Child(CHILD_TEXT), isDisabled        ? UI_GREY
                                           : m_data.isDimmed ? COLOR_DIMMED_TEXT
                                                             : UI_OFF_WHITE);
        FrameEnable(Id(), !isDisabled);
        if (!needsChapter) return;
        UiTipSet(Id(), TextEncode(TEXT_NEEDS_CHAPTER,
                                  {{TEXT_CODED1, TextEncode(ConstChapterGetName(m_data.chapter))}}));
    }
    f32 GetIconSize() const { return m_params.listsItems ? 52.0f : 26.0f; }
    void OnMeasure(FrameMsgMeasure & msg) override {
        // The same width as in OnSize, so that the texts wrap into the same number of lines there.
        // A limit of 300 leaves 300 - 52 - 12 = 236 beside the picture of an item.
        const f32 width = std::max(msg.limit.x - GetIconSize() - 2 * GAP, 1.0f);
        const f32 textHeight =
            FrameCalcSize(Child(CHILD_NAME), {width, 0}).y + FrameCalcSize(Child(CHILD_TEXT), {width, 0}).y;
        // The picture sets the minimum: an item with short texts is 52 + 6 = 58 high.
        msg.size = {msg.limit.x, std::max(GetIconSize(), textHeight) + GAP};
    }
    void OnSize(const FrameMsgSize & msg) override {
        const f32 iconSize = GetIconSize(), x = iconSize + GAP, width = std::max(msg.size.x - x - GAP, 1.0f);
        // Goes down from the upper edge, as y grows upwards. In a row 58 high, top is 55 and the
        // picture covers 3 to 55.
        f32 top = msg.size.y - GAP / 2;
        FrameSetRect(Child(CHILD_IMAGE), {GAP / 2, top - iconSize}, {iconSize, iconSize});
        for (const u32 child : {CHILD_NAME, CHILD_TEXT}) {
            const f32 height = FrameCalcSize(Child(child), {width, 0}).y;
            FrameSetRect(Child(child), {x, top - height}, {width, height});
            top -= height;
        }
    }

    static constexpr f32 GAP = 6;

    EntryParam m_params = {};
    EntryData m_data = {};
};

// Must be a strict comparison: entries with equal keys are not after each other.
bool IsSortedAfter(FrameId a, FrameId b) {
    return CtlCall(a, &CEntry::GetSortKey) > CtlCall(b, &CEntry::GetSortKey);
}

// --- list -------------------------------------------------------------------------------------------------------

class CList final : public UiCtlInstance {
public:
    void SetFilter(const PvpListFilter & filter) {
        // With the same filter the entries and the selection stay, which ShowUpgrades in
        // pvpcreate.cpp relies on to keep the chosen upgrades.
        if (!CtlSetIfChanged(&m_filter, filter)) return;
        CtlFrameListClear(GetEntryList());  // also clears the selection, which FillList would restore
        FillList();
    }
    void SelectEntry(u32 entryId);
    // 0 means either that entry 0 is selected or that nothing is.
    u32 GetSelectedEntry() const {
        u32 entryId = 0;
        return CtlFrameListGetSelection(GetEntryList(), &entryId) ? entryId : 0;
    }
    bool IsEmpty() const { return CtlFrameListIsEmpty(GetEntryList()); }
    // In a list of items, entry 0 exists only if GetFixedItem found an item. Lists of upgrades
    // have an entry 0 for another reason, so they are excluded.
    bool HasFixedItem() const { return m_kind.listsItems && CtlFrameListGetItemFrameId(GetEntryList(), 0); }

private:
    enum : u32 {
        CHILD_ENTRIES,
        CHILD_TITLE,
    };

    void OnCreate(FrameParam param) override {
        static const CtlViewPage ENTRIES = {FRAME_STYLE_NONE, CtlFrameListSelProc};
        if (VERIFY(param.Is<PvpListKind>())) m_kind = *param.As<PvpListKind>();
        FrameSetTextStyle(FrameCreate(Id(), CTLTEXT_STYLE_SINGLE_LINE, CHILD_TITLE, CtlTextProc),
                          CONST_STYLE_HEADER_2);
        const FrameId entries =
            FrameCreate(Id(), CTLVIEW_STYLE_SCROLL_RIGHT, CHILD_ENTRIES, UiCtlViewProc, &ENTRIES);
        FrameSubclass(entries, UiCtlPanelSkinProc);
        CtlFrameListSetSortHandler(entries, IsSortedAfter);
        HandleChild<ListSelected>(CHILD_ENTRIES, &CList::OnEntrySelected);
        Listen<AttribChanged>(&CList::OnAttributeChanged);
        Listen<ItemUnlocked>(&CList::OnItemUnlocked);
        // The entries of upgrades do not depend on what is equipped, so the events below concern
        // lists of items only.
        if (!m_kind.listsItems) return;
        Listen<ItemEquipped>(&CList::OnEquipmentChanged<ItemEquipped>);
        Listen<ItemUnequipped>(&CList::OnEquipmentChanged<ItemUnequipped>);
    }
    void OnSize(const FrameMsgSize & msg) override {
        GmDockLayout layout(msg);
        layout.Add(Child(CHILD_TITLE), GM_DOCK_TOP_ROW);
        layout.AddSpace(FrameGetFontHeight(Id()), FRAME_MARGIN_TOP);
        layout.Add(Child(CHILD_ENTRIES), GM_DOCK_FILL);
    }

    FrameId GetEntryList() const { return Child(CHILD_ENTRIES); }
    void OnBeforeRender(const FrameMsgBeforeRender &) override {  // after the layout of new entries
        // Runs once after SelectEntry, because new entries have no size before their layout and
        // could not be scrolled to. While the size is 0 the subscription stays and the next frame
        // tries again.
        const FrameId selected = CtlFrameListGetItemFrameId(GetEntryList(), GetSelectedEntry());
        const FrameGeometry geometry = selected ? FrameGetGeometry(selected) : FrameGeometry{};
        if (selected && geometry.size.y <= 0) return;  // the list is hidden: wait for its layout
        FrameUnsubscribe<FrameMsgBeforeRender>(Id());
        if (selected)
            CtlViewMakeVisible(GetEntryList(), MathRectFromPosSize(geometry.position, geometry.size));
    }
    void OnEntrySelected() { Notify(ListSelected{GetSelectedEntry()}); }
    void OnItemUnlocked(const ItemUnlocked & event) {
        // The entry has read its locked state at creation. Refilling creates it again, enabled and
        // sorted among the unlocked ones. Unlocks that are not listed change nothing.
        if (!m_kind.listsItems && CtlFrameListGetItemFrameId(GetEntryList(), event.unlock)) FillList();
    }
    void OnAttributeChanged(const AttribChanged & event) {
        // A new attribute level can change which items are dimmed, and with it their order.
        if (event.agent == m_filter.agent && m_kind.listsItems) FillList();
    }
    template <class Event>
    void OnEquipmentChanged(const Event & event) {
        // The equipped item decides whether there is an entry 0 and what it shows. Other
        // inventories and slots have no influence.
        if (event.inventory == GmItemAgentGetInventory(m_filter.agent) &&
            event.slot == PvpPageGetSlot(m_filter.page))
            FillList();
    }
    void FillList();
    // The table index is also the code of the list item, so selections can be passed on as indices
    // without translation.
    void AddEntry(u32 entryId, u32 equippedItem = 0) {
        const EntryParam params = {entryId, equippedItem, m_filter.agent, m_kind.listsItems};
        CtlFrameListAddItem(GetEntryList(), FRAME_STYLE_NONE, entryId, UiCtlInstanceProc<CEntry>, &params);
    }
    bool IsAvailable(u32 entryId) const;
    u32 GetFixedItem() const;
    bool IsHeroArmour() const {  // which cannot be replaced
        constexpr u32 FIRST_ARMOUR = 3;
        return m_filter.page >= FIRST_ARMOUR && m_filter.agent != CharCliAgentGetControlled();
    }

    PvpListKind m_kind = {};
    PvpListFilter m_filter;
};

}  // namespace

void PvpListProc(const FrameMsg & msg) { UiCtlInstanceProc<CList>(msg); }
void PvpListSetFilter(FrameId list, const PvpListFilter & filter) {
    CtlCall(list, &CList::SetFilter, filter);
}
void PvpListSelect(FrameId list, u32 entryId) { CtlCall(list, &CList::SelectEntry, entryId); }
u32 PvpListGetSelected(FrameId list) { return CtlCall(list, &CList::GetSelectedEntry); }
bool PvpListIsEmpty(FrameId list) { return CtlCallOr(true, list, &CList::IsEmpty); }
bool PvpListHasFixedItem(FrameId list) { return CtlCall(list, &CList::HasFixedItem); }

void CList::SelectEntry(u32 entryId) {
    // Falls back to the first shown entry, which is entry 0 where it exists. An empty list is left
    // without a selection.
    const bool isListed = CtlFrameListGetItemFrameId(GetEntryList(), entryId);
    const u32 firstEntry = CtlFrameListGetShownItem(GetEntryList(), CTLFRAMELIST_FIRST).code;
    if (!CtlFrameListIsEmpty(GetEntryList()))
        CtlFrameListSetSelection(GetEntryList(), isListed ? entryId : firstEntry);
    // Scrolling has to wait for the layout; OnBeforeRender does it and ends the subscription.
    FrameSubscribe<FrameMsgBeforeRender>(Id());
}

// Applies the filter to one row of a table. A profession from CHAR_PROFESSIONS upwards means that
// all professions can use it. Upgrades that are not unlocked still pass, and their entries are
// shown as disabled; only hidden ones are left out.
bool CList::IsAvailable(u32 entryId) const {
    const u32 profession = CharCliAgentGetProfessionPrimary(m_filter.agent);
    const auto isForAgent = [=](const auto & entry) {
        return entry.isUsed && (MissionCliGetPvpChapters() >> entry.chapter & 1) &&
               (entry.profession >= CHAR_PROFESSIONS || entry.profession == profession);
    };
    if (!m_kind.listsItems) {
        const ConstPvpUnlock & unlock = ConstItemPvpGetUnlock(entryId);
        return isForAgent(unlock) && !unlock.isHidden && (unlock.kind & m_kind.upgradeKinds) &&
               ConstUpgradeFitsPvp(unlock.itemType, m_filter.itemType);
    }
    const ConstPvpItem & item = ConstItemPvpGetItem(entryId);
    return isForAgent(item) && PvpPageHasType(m_filter.page, item.itemType);
}

// The equipped item, if only its upgrades can be changed; or 0.
u32 CList::GetFixedItem() const {
    constexpr u32 FIXED_FLAGS = ITEM_IS_PVP | ITEM_IS_PROTECTED;
    bool isActive = false;
    const u32 equippedItem = ItemCliInventoryGetEquipped(GmItemAgentGetInventory(m_filter.agent),
                                                         PvpPageGetSlot(m_filter.page), &isActive);
    // Both flags are needed. An item with just one of them can be replaced and is not fixed.
    const bool isFixed = equippedItem && (ItemCliGetData(equippedItem).flags & FIXED_FLAGS) == FIXED_FLAGS;
    // Armour of a hero counts as fixed whatever its flags are. If the hero wears none in this
    // slot, the result is 0 and the list stays empty.
    return isFixed || IsHeroArmour() ? equippedItem : 0;
}

void CList::FillList() {
    constexpr TextId TEXT_PIECES{394}, TEXT_UPGRADES{54505};
    constexpr u32 NO_CHANGE = 0;  // the entry that keeps the equipped item, or adds no upgrade
    // Read before the list is cleared, as that drops the selection. SelectEntry restores it at the
    // end, or takes the first entry if it is no longer listed.
    const u32 selectedEntry = GetSelectedEntry();
    if (m_filter.page >= PVP_PAGES) return;
    CtlFrameListClear(GetEntryList());
    if (m_kind.listsItems) {
        if (const u32 equippedItem = GetFixedItem()) AddEntry(NO_CHANGE, equippedItem);
        if (!IsHeroArmour())
            for (u32 entryId = 1; entryId < ITEM_PVP_ITEMS; ++entryId)
                if (IsAvailable(entryId)) AddEntry(entryId);
        CtlTextSetCodedText(Child(CHILD_TITLE), TextEncode(TEXT_PIECES));
    } else {
        // Starts at 1 because 0 is reserved for NO_CHANGE.
        for (u32 entryId = 1; entryId < ITEM_PVP_UNLOCKS; ++entryId)
            if (IsAvailable(entryId)) AddEntry(entryId);
        // Added only beside real upgrades. Otherwise the list would not count as empty, and the
        // page would show it with nothing to choose.
        if (!CtlFrameListIsEmpty(GetEntryList())) AddEntry(NO_CHANGE);
        const TextId kindName = GmItemTypeGetText(m_filter.itemType, m_kind.upgradeKinds);
        CtlTextSetCodedText(Child(CHILD_TITLE),
                            kindName == TEXT_NONE
                                ? nullptr
                                : TextEncode(TEXT_UPGRADES, {{TEXT_CODED1, TextEncode(kindName)}}));
    }
    SelectEntry(selectedEntry);
}
