#include "qv/item/itcli.h"
#include "engine/agent/agent.h"
#include "engine/text/text.h"
#include "qv/agentview/avobject.h"
#include "qv/char/chcli.h"
#include "qv/const/constitem.h"
#include "qv/const/constupgrade.h"
#include "qv/item/itcliinv.h"
#include "qv/state/msg/itcli.h"
#include "qv/state/topic.h"
#include <algorithm>
#include <unordered_map>
#include <unordered_set>

namespace {

struct ItemRecord {
    ItemMsg data;
    TextBuffer name;
};
struct Items {
    static constexpr Topic TOPIC = TOPIC_ITCLI;
    static constexpr usize MAX_ITEMS = 20000;
    std::unordered_map<u32, ItemRecord> items;
    std::unordered_map<u32, u32> groundItems;  // by agent
    std::unordered_map<u32, u32> itemOwners;   // by agent, also before the agent exists
    std::unordered_set<u32> unusedItems;       // neither in an inventory nor visible
};

const ItemMsg UNKNOWN_ITEM = {.profession = 11,
                              .formula = ITEM_NO_FORMULA,
                              .element = ITEM_ELEMENTS,
                              .usage = ITEM_USAGE_NONE,
                              .targetType = ITEM_TYPES};

const ItemRecord * FindItem(u32 item) {
    const auto & items = TopicState<Items>().items;
    const auto found = items.find(item);
    return found == items.end() ? nullptr : &found->second;
}
const ItemMsg & GetItemData(u32 item) {
    const ItemRecord * record = FindItem(item);
    return record ? record->data : UNKNOWN_ITEM;
}

}  // namespace

// --- items on the ground ---

static void CreateItemView(u32 agent, u32 item) {
    const auto & itemOwners = TopicState<Items>().itemOwners;
    AvCreateItem(agent, item);
    if (const auto owner = itemOwners.find(agent); owner != itemOwners.end())
        AvItemSetOwner(agent, owner->second);
}

static void OnAgentNotice(const AgentNotifyMsg & msg) {
    auto & groundItems = TopicState<Items>().groundItems;
    const auto found = groundItems.find(msg.targetAgent);
    if (found == groundItems.end()) return;
    if (msg.code == NOTIFY_CREATE && FindItem(found->second)) CreateItemView(msg.targetAgent, found->second);
    if (msg.code != NOTIFY_DESTROY) return;
    AvItemRemove(msg.targetAgent);
    ItemCliMarkUnused(found->second);
    groundItems.erase(msg.targetAgent);
    TopicState<Items>().itemOwners.erase(msg.targetAgent);
}

void ItemCliStart() {
    AgentSetClassFactory(AGENT_DEF_ITEM, [](u32 agent, u32 item, AgentClient * client) {
        TopicState<Items>().groundItems[agent] = item;
        TopicState<Items>().unusedItems.erase(item);
        client->notify = OnAgentNotice;
    });
}

static bool IsAgentId(u32 agent) { return agent < AGENT_IDS; }

static void OnItemOnGround(const ItemOnGroundMsg & message) {
    Items & state = TopicState<Items>();
    if (!TOPIC_CHECK(message.agent && IsAgentId(message.agent) && IsAgentId(message.sourceAgent) &&
                     IsAgentId(message.owner)))
        return;
    state.itemOwners[message.agent] = message.owner;
    if (state.groundItems.contains(message.agent))
        AvItemSetOwner(message.agent, message.owner);
    else if (message.sourceAgent)
        AvItemBind(message.agent, message.sourceAgent);
}
static void OnPickedUp(const ItemPickedUpMsg & message) {
    AvItemBindPicker(message.agent, message.pickerAgent);
}

// --- messages ---

void ItemCliMarkUnused(u32 item) {
    if (FindItem(item) && !ItemCliGetInventoryId(item)) TopicState<Items>().unusedItems.insert(item);
}

// The server does not report when other players' items or items on the ground are no longer visible, so they are kept
// until space is needed.
static void EvictUnusedItems(u32 newItem) {
    auto & [items, groundItems, itemOwners, unusedItems] = TopicState<Items>();
    while (!unusedItems.empty() && !TopicHasSpace(items, newItem, Items::MAX_ITEMS)) {
        const u32 candidate = *unusedItems.begin();
        unusedItems.erase(unusedItems.begin());
        if (!ItemCliGetInventoryId(candidate) && !CharCliIsItemEquipped(candidate)) items.erase(candidate);
    }
}

static void OnItem(const ItemMsg & message) {
    auto & items = TopicState<Items>().items;
    EvictUnusedItems(message.item);
    if (!TOPIC_CHECK(message.item && message.type < ITEM_TYPES && message.quantity &&
                     message.quantity <= MAX_ITEM_STACK && message.formula <= ITEM_NO_FORMULA &&
                     message.element <= ITEM_ELEMENTS && message.usage <= ITEM_USAGE_NONE &&
                     message.targetType <= ITEM_TYPES && TopicIsValidText(message.name) &&
                     TopicHasSpace(items, message.item, Items::MAX_ITEMS)))
        return;
    const bool isNew = !items.contains(message.item);
    ItemRecord & item = items[message.item];
    const bool hasSameAppearance = item.data.file == message.file && item.data.color == message.color;
    item.data = message;
    TextBufferSet(&item.name, TopicCodedText(message.name));
    if (!isNew) {
        if (!hasSameAppearance) FrameBroadcast(ItemAppearanceChanged{message.item});
        FrameBroadcast(ItemChanged{message.item});
    }
    // Items can arrive after their agents.
    for (const auto & [agent, groundItem] : TopicState<Items>().groundItems)
        if (groundItem == message.item && isNew) {
            CreateItemView(agent, groundItem);
        } else if (groundItem == message.item) {
            if (!hasSameAppearance) AvItemReload(agent);
            AvUpdateName(agent);
        }
}

static void OnQuantity(const ItemQuantityMsg & message) {
    auto & items = TopicState<Items>().items;
    const auto found = items.find(message.item);
    if (!TOPIC_CHECK(found != items.end() && message.quantity && message.quantity <= MAX_ITEM_STACK)) return;
    found->second.data.quantity = message.quantity;
    FrameBroadcast(ItemChanged{message.item});
}

static void OnItemRemoved(const ItemRemovedMsg & message) {
    if (!TOPIC_CHECK(FindItem(message.item))) return;
    ItemCliRemoveFromSlot(message.item);
    // The event comes first, so that listeners can still read the item.
    FrameBroadcast(ItemDestroyed{message.item});
    TopicState<Items>().items.erase(message.item);
    TopicState<Items>().unusedItems.erase(message.item);
}

static constexpr MsgDef SENT[] = {MsgSent<ItemDrop>(), MsgSent<ItemDropGold>(), MsgSent<ItemDropOnAgent>()};
static constexpr MsgDef RECEIVED[] = {MsgReceived<OnItem>(), MsgReceived<OnQuantity>(),
                                      MsgReceived<OnItemRemoved>(), MsgReceived<OnItemOnGround>(),
                                      MsgReceived<OnPickedUp>()};
const TopicMessages ITCLI_MESSAGES = {SENT, RECEIVED};

// --- properties ---

bool ItemCliValidate(u32 item) { return FindItem(item) != nullptr; }
ItemData ItemCliGetData(u32 item) {
    const ItemMsg & data = GetItemData(item);
    return {.file = data.file,
            .type = static_cast<u8>(data.type),
            .material = static_cast<u8>(data.material),
            .color = static_cast<u16>(data.color),
            .value = data.value,
            .flags = data.flags};
}
u32 ItemCliGetQuantity(u32 item) { return GetItemData(item).quantity; }
u32 ItemCliGetProfession(u32 item) { return GetItemData(item).profession; }
u32 ItemCliGetFormula(u32 item) { return GetItemData(item).formula; }
u32 ItemCliGetElement(u32 item) { return GetItemData(item).element; }
u32 ItemCliGetUsageKind(u32 item) { return GetItemData(item).usage; }
bool ItemCliIsUsedImmediately(u32 item) {
    // The last types have no names.
    constexpr u32 IMMEDIATE_TYPES[] = {ITEM_TYPE_USABLE, ITEM_TYPE_SCROLL, 33, 34, 43};
    const u32 type = ItemCliGetData(item).type;
    return std::ranges::count(IMMEDIATE_TYPES, type) ||
           (type == ITEM_TYPE_TOOL && ItemCliGetUsageKind(item) == ITEM_USAGE_IMMEDIATE);
}
u32 ItemCliGetItemDef(u32 item) { return GetItemData(item).flags & ITEM_IS_LOOT ? 0 : GetItemData(item).def; }
u32 ItemCliGetLootDef(u32 item) { return GetItemData(item).flags & ITEM_IS_LOOT ? GetItemData(item).def : 0; }
bool ItemCliGetMarkFlag(u32 item) { return GetItemData(item).flags & ITEM_MARKED; }

u32 ItemCliGetDyeColor(u32 item, u32 * colors) {
    constexpr u32 COLOR_MASK = 0xF;
    const u32 colorMix = GetItemData(item).type == ITEM_TYPE_DYE ? GetItemData(item).color : 0;
    if (colors) *colors = colorMix;
    return colorMix ? colorMix & COLOR_MASK : ITEM_NO_DYE_COLOR;  // the first colour of the mix
}

// --- use ---

u32 ItemCliGetEquipMask(u32 item) {
    const u32 slot = FindItem(item) ? ItemCliTypeGetEquipSlot(GetItemData(item).type) : ITEM_EQUIP_SLOTS;
    return slot < ITEM_EQUIP_SLOTS ? 1u << slot : 0;
}
bool ItemCliIsEquippable(u32 item) { return ItemCliGetEquipMask(item) != 0; }
u32 ItemCliComponentGetTargetType(u32 item) {
    return GetItemData(item).type == ITEM_TYPE_UPGRADE ? GetItemData(item).targetType : u32{ITEM_TYPES};
}
bool ItemCliComponentFits(u32 item, u32 component) {
    return FindItem(item) &&
           ConstUpgradeFits(ItemCliComponentGetTargetType(component), GetItemData(item).type);
}

// --- texts. Each modifier adds a line with its value, or with both halves of it ---

namespace {

constexpr struct {
    ItemModifierKind kind;
    TextId text;
    bool hasTwoValues = false;
} MODIFIER_TEXTS[] = {
    {ITEM_MODIFIER_ARMOUR, TextId{26210}},      {ITEM_MODIFIER_DAMAGE, TextId{26211}, true},
    {ITEM_MODIFIER_HEALTH, TextId{26212}},      {ITEM_MODIFIER_ENERGY, TextId{26213}},
    {ITEM_MODIFIER_MORE_DAMAGE, TextId{26214}}, {ITEM_MODIFIER_BAG_SIZE, TextId{26215}},
    {ITEM_MODIFIER_HEALS, TextId{26216}},       {ITEM_MODIFIER_ATTACKS, TextId{26224}},
    {ITEM_MODIFIER_CUSTOMIZED, TextId{26290}},
};

const CodedChar * FormatModifier(const ItemModifier & modifier) {
    constexpr u32 VALUE_BITS = 8, VALUE_MASK = 0xFF;
    constexpr TextId TEXT_UPGRADE{27496}, TEXT_UPGRADE_NAME{54505};
    if (modifier.kind == ITEM_MODIFIER_PVP_UNLOCK && modifier.value < ITEM_PVP_UNLOCKS) {
        const ConstPvpUnlock & row = ConstItemPvpGetUnlock(modifier.value);
        return TextEncode(TEXT_UPGRADE, {{TEXT_CODED1, TextEncode(row.nameText)},
                                         {TEXT_CODED2, TextEncode(row.descriptionText)}});
    }
    if (modifier.kind == ITEM_MODIFIER_UPGRADE_NAME)
        return TextEncode(TEXT_UPGRADE_NAME, {{TEXT_CODED1, TextEncode(TextId{modifier.value})}});
    for (const auto & modifierText : MODIFIER_TEXTS) {
        if (modifierText.kind != modifier.kind) continue;
        const u32 value = modifier.value;
        return modifierText.hasTwoValues ? TextEncode(modifierText.text, {{TEXT_NUM1, value & VALUE_MASK},
                                                                          {TEXT_NUM2, value >> VALUE_BITS}})
                                         : TextEncode(modifierText.text, {{TEXT_NUM1, value}});
    }
    return nullptr;
}

}  // namespace

u32 ItemCliGetModifier(u32 item, u32 kind, u32 defaultValue) {
    for (const ItemModifier & modifier : GetItemData(item).modifiers)
        if (modifier.kind == kind) return modifier.value;
    return defaultValue;
}
u32 ItemCliGetGrip(u32 item) { return ItemCliGetModifier(item, ITEM_MODIFIER_GRIP, 0); }
u32 ItemCliGetDamageKind(u32 item) { return ItemCliGetModifier(item, ITEM_MODIFIER_DAMAGE_KIND, 14); }

u32 ItemCliGetUnlockCost(u32 item) { return ItemCliGetModifier(item, ITEM_MODIFIER_UNLOCK_COST, 0); }
u32 ItemCliGetFormulaScale(u32 item) {
    return ItemCliGetFormula(item) == ITEM_NO_FORMULA
               ? 0
               : ItemCliGetModifier(item, ITEM_MODIFIER_FORMULA_SCALE, 1);
}
bool ItemCliIsCustomized(u32 item) { return ItemCliGetModifier(item, ITEM_MODIFIER_CUSTOMIZED, 0); }
bool ItemCliIsPlainSingle(u32 item) {
    return ItemCliGetQuantity(item) <= 1 && !ItemCliGetMarkFlag(item) && !ItemCliIsCustomized(item);
}

const CodedChar * ItemCliFormatQuantity(const CodedChar * name, u32 quantity) {
    constexpr TextId TEXT_QUANTITY{26218};
    return quantity > 1 ? TextEncode(TEXT_QUANTITY, {{TEXT_NUM1, quantity}, {TEXT_CODED1, name}}) : name;
}
const CodedChar * ItemCliGetName(u32 item) {
    const ItemRecord * record = FindItem(item);
    return record ? record->name.Data() : nullptr;
}

static TextId GetUseText(const ItemMsg & tool) {
    constexpr TextId TEXT_ANY_TARGET{27372}, TEXT_ARMOUR{27374}, TEXT_SWORD{27375};
    if (tool.type != ITEM_TYPE_UPGRADE) return TEXT_ANY_TARGET;
    return tool.targetType == UPGRADE_TARGET_ARMOUR ? TEXT_ARMOUR
           : tool.targetType == ITEM_TYPE_SWORD     ? TEXT_SWORD
                                                    : TEXT_ANY_TARGET;
}

bool ItemCliGetDescription(u32 item, const CodedChar ** title, const CodedChar ** text, u32 value) {
    constexpr TextId TEXT_VALUE{26219}, TEXT_VALUE_PER_ITEM{26226}, TEXT_USE_IMMEDIATELY{26223},
        TEXT_FIRE_AT_TARGET{27373}, TEXT_SPLIT{27371}, TEXT_TWO_HANDED{26225};
    const ItemRecord * record = FindItem(item);
    if (!record) return false;
    *title = ItemCliGetName(item);
    if (!text) return true;
    const CodedChar * description = nullptr;
    const auto addLine = [&](const CodedChar * line) {
        if (line)
            description = description ? TextConcat(TextAppend(description, TEXT_LINE_BREAK), line) : line;
    };
    for (const ItemModifier & modifier : record->data.modifiers) addLine(FormatModifier(modifier));
    if (record->data.flags & ITEM_TWO_HANDED) addLine(TextEncode(TEXT_TWO_HANDED));
    if (record->data.flags & ITEM_USABLE)
        addLine(TextEncode(ItemCliIsUsedImmediately(item)          ? TEXT_USE_IMMEDIATELY
                           : record->data.type == ITEM_TYPE_TARGET ? TEXT_FIRE_AT_TARGET
                                                                   : GetUseText(record->data)));
    if (record->data.quantity > 1) addLine(TextEncode(TEXT_SPLIT));
    const TextId valueText = !value && record->data.quantity > 1 ? TEXT_VALUE_PER_ITEM : TEXT_VALUE;
    if (!value) value = record->data.value;
    if (value) addLine(TextEncode(valueText, {{TEXT_CODED1, ItemCliFormatGold(value)}}));
    *text = description;
    return true;
}

const CodedChar * ItemCliGetElementName(u32 element) {
    return element < ITEM_ELEMENTS ? TextEncode(ConstItemGetElement(element).nameText) : nullptr;
}

const CodedChar * ItemCliFormatGold(u32 gold, u32) {
    constexpr u32 GOLD_PER_PLATINUM = 1000;
    constexpr TextId TEXT_GOLD{26220}, TEXT_PLATINUM{26221}, TEXT_BOTH{26222};
    const u32 remainingGold = gold % GOLD_PER_PLATINUM, platinum = gold / GOLD_PER_PLATINUM;
    if (!platinum) return TextEncode(TEXT_GOLD, {{TEXT_NUM1, remainingGold}});
    return remainingGold ? TextEncode(TEXT_BOTH, {{TEXT_NUM1, platinum}, {TEXT_NUM2, remainingGold}})
                         : TextEncode(TEXT_PLATINUM, {{TEXT_NUM1, platinum}});
}

bool CharCliDropGold(u32 gold) {
    return gold && gold <= ItemCliGetGold() && TopicSend(ItemDropGold{.gold = gold});
}
bool CharCliDropItem(u32 item, u32 quantity) {
    return quantity && quantity <= ItemCliGetQuantity(item) &&
           TopicSend(ItemDrop{.item = item, .quantity = quantity});
}
bool CharCliDropOnAgent(u32 agent, u32 value) {
    return agent && TopicSend(ItemDropOnAgent{.agent = agent, .itemId = value});
}
