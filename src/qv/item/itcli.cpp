#include "qv/item/itcli.h"
#include "engine/agent/agent.h"
#include "engine/text/text.h"
#include "qv/agentview/avthing.h"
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

struct Item {
    ItemMsg tell;
    TextBuffer name;
};
struct Items {
    static constexpr Topic TOPIC = TOPIC_ITCLI;
    static constexpr usize MOST = 20000;
    std::unordered_map<u32, Item> all;
    std::unordered_map<u32, u32> agents;  // what lies on the ground
    std::unordered_map<u32, u32> owners;  // of those agents, also before they come
    std::unordered_set<u32> leftOver;     // nobody whom the player sees wears them, nor do they lie there
};

const ItemMsg NOTHING = {.profession = 11,
                         .formula = ITEM_NO_FORMULA,
                         .element = ITEM_ELEMENTS,
                         .usage = ITEM_USAGES,
                         .target = ITEM_TYPES};

const Item * Find(u32 item) {
    const auto & all = TopicState<Items>().all;
    const auto at = all.find(item);
    return at == all.end() ? nullptr : &at->second;
}
const ItemMsg & Get(u32 item) {
    const Item * known = Find(item);
    return known ? known->tell : NOTHING;
}

}  // namespace

// --- on the ground

static void Show(u32 agent, u32 item) {
    const auto & owners = TopicState<Items>().owners;
    AvCreateItem(agent, item);
    if (const auto owner = owners.find(agent); owner != owners.end()) AvItemSetOwner(agent, owner->second);
}

static void OnAgent(const AgentNotifyMsg & msg) {
    auto & agents = TopicState<Items>().agents;
    const auto found = agents.find(msg.targetAgent);
    if (found == agents.end()) return;
    if (msg.code == NOTIFY_CREATE && Find(found->second)) Show(msg.targetAgent, found->second);
    if (msg.code != NOTIFY_DESTROY) return;
    AvItemRemove(msg.targetAgent);
    ItemCliMarkUnused(found->second);
    agents.erase(msg.targetAgent);
    TopicState<Items>().owners.erase(msg.targetAgent);
}

void ItemCliStart() {
    AgentSetClassFactory(AGENT_DEF_ITEM, [](u32 agent, u32 item, AgentClient * client) {
        TopicState<Items>().agents[agent] = item;
        TopicState<Items>().leftOver.erase(item);
        client->notify = OnAgent;
    });
}

static bool IsAgent(u32 agent) { return agent < AGENT_IDS; }

static void OnLying(const ItemOnGroundMsg & message) {
    Items & state = TopicState<Items>();
    if (!TOPIC_CHECK(message.agent && IsAgent(message.agent) && IsAgent(message.maker) &&
                     IsAgent(message.owner)))
        return;
    state.owners[message.agent] = message.owner;
    if (state.agents.contains(message.agent))
        AvItemSetOwner(message.agent, message.owner);
    else if (message.maker)
        AvItemBind(message.agent, message.maker);
}
static void OnTaken(const ItemPickedUpMsg & message) { AvItemBindPicker(message.agent, message.taker); }

// --- messages

void ItemCliMarkUnused(u32 item) {
    if (Find(item) && !ItemCliGetInventoryId(item)) TopicState<Items>().leftOver.insert(item);
}

// No server has to say when things of passers-by, or on the ground, are not seen any more. They may come back.
static void MakePlace(u32 item) {
    auto & [all, agents, owners, leftOver] = TopicState<Items>();
    while (!leftOver.empty() && !TopicHasSpace(all, item, Items::MOST)) {
        const u32 left = *leftOver.begin();
        leftOver.erase(leftOver.begin());
        if (!ItemCliGetInventoryId(left) && !CharCliIsItemEquipped(left)) all.erase(left);
    }
}

static void OnTell(const ItemMsg & message) {
    auto & all = TopicState<Items>().all;
    MakePlace(message.item);
    if (!TOPIC_CHECK(message.item && message.type < ITEM_TYPES && message.quantity &&
                     message.quantity <= MAX_ITEM_STACK && message.formula <= ITEM_NO_FORMULA &&
                     message.element <= ITEM_ELEMENTS && message.usage <= ITEM_USAGES &&
                     message.target <= ITEM_TYPES && TopicIsValidText(message.name) &&
                     TopicHasSpace(all, message.item, Items::MOST)))
        return;
    const bool isNew = !all.contains(message.item);
    Item & item = all[message.item];
    const bool looksSame = item.tell.file == message.file && item.tell.color == message.color;
    item.tell = message;
    TextBufferSet(&item.name, TopicCodedText(message.name));
    if (!isNew) {
        if (!looksSame) FrameBroadcast(ItemAppearanceChanged{message.item});
        FrameBroadcast(ItemChanged{message.item});
    }
    for (const auto & [agent, lying] : TopicState<Items>().agents)
        if (lying == message.item && isNew) {
            Show(agent, lying);
        } else if (lying == message.item) {
            if (!looksSame) AvItemReload(agent);
            AvNameChanged(agent);
        }
}

static void OnQuantity(const ItemQuantityMsg & message) {
    auto & all = TopicState<Items>().all;
    const auto at = all.find(message.item);
    if (!TOPIC_CHECK(at != all.end() && message.quantity && message.quantity <= MAX_ITEM_STACK)) return;
    at->second.tell.quantity = message.quantity;
    FrameBroadcast(ItemChanged{message.item});
}

// Its place hears of it first, while it can still be read.
static void OnGone(const ItemRemovedMsg & message) {
    if (!TOPIC_CHECK(Find(message.item))) return;
    ItemCliForgetPlace(message.item);
    FrameBroadcast(ItemDestroyed{message.item});
    TopicState<Items>().all.erase(message.item);
    TopicState<Items>().leftOver.erase(message.item);
}

static constexpr MsgDef SENT[] = {MsgSent<ItemDrop>(), MsgSent<ItemDropGold>(), MsgSent<ItemDropOnAgent>()};
static constexpr MsgDef RECEIVED[] = {MsgReceived<OnTell>(), MsgReceived<OnQuantity>(), MsgReceived<OnGone>(),
                                      MsgReceived<OnLying>(), MsgReceived<OnTaken>()};
const TopicMessages ITCLI_MESSAGES = {SENT, RECEIVED};

// --- what it is

bool ItemCliValidate(u32 item) { return Find(item) != nullptr; }
ItemData ItemCliGetData(u32 item) {
    const ItemMsg & known = Get(item);
    return {known.file,
            static_cast<u8>(known.type),
            static_cast<u8>(known.material),
            static_cast<u16>(known.color),
            known.value,
            known.flags};
}
u32 ItemCliGetQuantity(u32 item) { return Get(item).quantity; }
u32 ItemCliGetProfession(u32 item) { return Get(item).profession; }
u32 ItemCliGetFormula(u32 item) { return Get(item).formula; }
u32 ItemCliGetElement(u32 item) { return Get(item).element; }
u32 ItemCliGetUsageKind(u32 item) { return Get(item).usage; }
bool ItemCliIsUsedImmediately(u32 item) {
    constexpr u32 AT_ONCE[] = {ITEM_TYPE_USABLE, ITEM_TYPE_SCROLL, 33, 34, 43};
    const u32 type = ItemCliGetData(item).type;
    return std::ranges::count(AT_ONCE, type) ||
           (type == ITEM_TYPE_TOOL && ItemCliGetUsageKind(item) == ITEM_USAGE_IMMEDIATE);
}
u32 ItemCliGetItemDef(u32 item) { return Get(item).flags & ITEM_IS_LOOT ? 0 : Get(item).def; }
u32 ItemCliGetLootDef(u32 item) { return Get(item).flags & ITEM_IS_LOOT ? Get(item).def : 0; }
bool ItemCliGetMarkFlag(u32 item) { return Get(item).flags & ITEM_MARKED; }

u32 ItemCliGetDyeColor(u32 item, u32 * colors) {
    constexpr u32 ONE = 0xF;
    const u32 mix = Get(item).type == ITEM_TYPE_DYE ? Get(item).color : 0;
    if (colors) *colors = mix;
    return mix ? mix & ONE : ITEM_NO_DYE_COLOR;
}

// --- what it is for

u32 ItemCliGetEquipMask(u32 item) {
    const u32 slot = Find(item) ? ItemCliTypeGetEquipSlot(Get(item).type) : ITEM_EQUIP_SLOTS;
    return slot < ITEM_EQUIP_SLOTS ? 1u << slot : 0;
}
bool ItemCliIsEquippable(u32 item) { return ItemCliGetEquipMask(item) != 0; }
u32 ItemCliComponentGetTargetType(u32 item) {
    return Get(item).type == ITEM_TYPE_UPGRADE ? Get(item).target : u32{ITEM_TYPES};
}
bool ItemCliComponentFits(u32 item, u32 component) {
    return Find(item) && ConstUpgradeFits(ItemCliComponentGetTargetType(component), Get(item).type);
}

// --- texts. A modifier is a line, with its value or both of its halves

namespace {

enum ItemModifierKind : u32 {
    MODIFIER_FORMULA_SCALE = 42,
    MODIFIER_OWNED,
    MODIFIER_PVP_UNLOCK,         // a row of them: an upgrade that matches know
    MODIFIER_DAMAGE_KIND = 587,  // these two are for the views alone
    MODIFIER_GRIP = 598,
    MODIFIER_UNLOCK_COST = 614,
};
constexpr struct {
    u32 kind;
    TextId text;
    bool hasTwo;
} LINES[] = {{1, TextId{26210}, false}, {2, TextId{26211}, true},
             {3, TextId{26212}, false}, {4, TextId{26213}, false},
             {5, TextId{26214}, false}, {6, TextId{26215}, false},
             {7, TextId{26216}, false}, {8, TextId{26217}, false},
             {9, TextId{26224}, false}, {MODIFIER_OWNED, TextId{26290}, false}};

const CodedChar * LineOf(const ItemModifier & modifier) {
    constexpr u32 HALF = 8, LOW = 0xFF;
    constexpr TextId TEXT_UPGRADE{27496};
    if (modifier.kind == MODIFIER_PVP_UNLOCK && modifier.value < ITEM_PVP_UNLOCKS) {
        const ConstPvpUnlock & row = ConstItemPvpGetUnlock(modifier.value);
        return TextEncode(TEXT_UPGRADE, {{TEXT_CODED1, TextEncode(row.nameText)},
                                         {TEXT_CODED2, TextEncode(row.descriptionText)}});
    }
    for (const auto & line : LINES) {
        if (line.kind != modifier.kind) continue;
        const u32 value = modifier.value;
        return line.hasTwo ? TextEncode(line.text, {{TEXT_NUM1, value & LOW}, {TEXT_NUM2, value >> HALF}})
                           : TextEncode(line.text, {{TEXT_NUM1, value}});
    }
    return nullptr;
}

}  // namespace

u32 ItemCliGetModifier(u32 item, u32 kind, u32 none) {
    for (const ItemModifier & modifier : Get(item).modifiers)
        if (modifier.kind == kind) return modifier.value;
    return none;
}
u32 ItemCliGetGrip(u32 item) { return ItemCliGetModifier(item, MODIFIER_GRIP, 0); }
u32 ItemCliGetDamageKind(u32 item) { return ItemCliGetModifier(item, MODIFIER_DAMAGE_KIND, 14); }

u32 ItemCliGetUnlockCost(u32 item) { return ItemCliGetModifier(item, MODIFIER_UNLOCK_COST, 0); }
u32 ItemCliGetFormulaScale(u32 item) {
    return ItemCliGetFormula(item) == ITEM_NO_FORMULA ? 0
                                                      : ItemCliGetModifier(item, MODIFIER_FORMULA_SCALE, 1);
}
bool ItemCliHasDetailText(u32 item) { return ItemCliGetModifier(item, MODIFIER_OWNED, 0); }
bool ItemCliIsPlainSingle(u32 item) {
    return ItemCliGetQuantity(item) <= 1 && !ItemCliGetMarkFlag(item) && !ItemCliHasDetailText(item);
}

const CodedChar * ItemCliFormatQuantity(const CodedChar * name, u32 quantity) {
    constexpr TextId TEXT_SOME{26218};
    return quantity > 1 ? TextEncode(TEXT_SOME, {{TEXT_NUM1, quantity}, {TEXT_CODED1, name}}) : name;
}
const CodedChar * ItemCliGetName(u32 item) {
    const Item * known = Find(item);
    return known ? known->name.Data() : nullptr;
}

static TextId HowItGoesOn(const ItemMsg & tool) {
    constexpr TextId ANYTHING{27372}, ARMOUR{27374}, SWORD{27375};
    if (tool.type != ITEM_TYPE_UPGRADE) return ANYTHING;
    return tool.target == UPGRADE_TARGET_ARMOUR ? ARMOUR : tool.target == ITEM_TYPE_SWORD ? SWORD : ANYTHING;
}

bool ItemCliGetDescription(u32 item, const CodedChar ** title, const CodedChar ** text, u32 value) {
    constexpr TextId TEXT_VALUE{26219}, TEXT_VALUE_OF_ONE{26226}, TEXT_USE{26223}, TEXT_FIRE{27373},
        TEXT_PART{27371}, TEXT_TWO_HANDS{26225};
    const Item * known = Find(item);
    if (!known) return false;
    *title = ItemCliGetName(item);
    if (!text) return true;
    const CodedChar * all = nullptr;
    const auto Add = [&](const CodedChar * line) {
        if (line) all = all ? TextConcat(TextAppend(all, TEXT_LINE_BREAK), line) : line;
    };
    for (const ItemModifier & modifier : known->tell.modifiers) Add(LineOf(modifier));
    if (known->tell.flags & ITEM_TWO_HANDED) Add(TextEncode(TEXT_TWO_HANDS));
    if (known->tell.flags & ITEM_USABLE)
        Add(TextEncode(ItemCliIsUsedImmediately(item)         ? TEXT_USE
                       : known->tell.type == ITEM_TYPE_TARGET ? TEXT_FIRE
                                                              : HowItGoesOn(known->tell)));
    if (known->tell.quantity > 1) Add(TextEncode(TEXT_PART));
    const TextId worth = !value && known->tell.quantity > 1 ? TEXT_VALUE_OF_ONE : TEXT_VALUE;
    if (!value) value = known->tell.value;
    if (value) Add(TextEncode(worth, {{TEXT_CODED1, ItemCliFormatGold(value)}}));
    *text = all;
    return true;
}

const CodedChar * ItemCliGetElementName(u32 element) {
    return element < ITEM_ELEMENTS ? TextEncode(ConstItemGetElement(element).nameText) : nullptr;
}

const CodedChar * ItemCliFormatGold(u32 gold, u32) {
    constexpr u32 PLATINUM = 1000;
    constexpr TextId TEXT_GOLD{26220}, TEXT_PLATINUM{26221}, TEXT_BOTH{26222};
    const u32 rest = gold % PLATINUM, platinum = gold / PLATINUM;
    if (!platinum) return TextEncode(TEXT_GOLD, {{TEXT_NUM1, rest}});
    return rest ? TextEncode(TEXT_BOTH, {{TEXT_NUM1, platinum}, {TEXT_NUM2, rest}})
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
    return agent && TopicSend(ItemDropOnAgent{.agent = agent, .value = value});
}
