// Item types, and items on the ground.
#include "sandbox/peer/game/item/gameitems.h"
#include "qv/char/chclivendor.h"
#include "qv/const/constchar.h"
#include "qv/const/constcolor.h"
#include "qv/const/constitem.h"
#include "qv/const/constskill.h"
#include "qv/const/constupgrade.h"
#include "qv/state/msg/itcli.h"
#include "sandbox/content/books/files.h"
#include "sandbox/content/items/files.h"
#include "sandbox/peer/game/combat/gamefight.h"
#include "sandbox/peer/game/gamerefusal.h"
#include "sandbox/peer/game/party/gameparty.h"
#include <cstdio>
#include <cstdlib>
#include <set>

namespace {

struct ItemDef {
    TextId nameText = TEXT_NONE;
    u32 file = 0;  // the icon, or for wearable items their row in src/qv/const/composite
    ItemType type = {};
    u32 flags = 0;
    u32 value = 0;
    u32 element = ITEM_ELEMENTS;
    u32 usage = ITEM_USAGE_NONE;
    u32 upgradeTarget = ITEM_TYPES;
    std::array<ItemModifier, 2> modifiers = {};
    u32 book = GAME_NO_BOOK;
    u32 bookPage = 0;                  // as a page of a book
    u8 profession = CHAR_PROFESSIONS;  // CHAR_PROFESSIONS: for all
    u32 formula = ITEM_NO_FORMULA;     // ITEM_NO_FORMULA: that of its type
};
// Names for itemkind/*.csv.
constexpr u32 WEARABLE = ITEM_COMPOSITE | ITEM_DYEABLE;
constexpr ItemType ITEM_TYPE_COLLECTIBLE = static_cast<ItemType>(TRADER_COLLECTIBLES);  // can only be traded
constexpr ItemModifier ArmourModifier(u16 value) { return {ITEM_MODIFIER_ARMOUR, value}; }
constexpr ItemModifier DamageModifier(u16 low, u16 high) {
    return {ITEM_MODIFIER_DAMAGE, static_cast<u16>(low | high << 8)};
}
constexpr ItemModifier HealthModifier(u16 value) { return {ITEM_MODIFIER_HEALTH, value}; }
constexpr ItemModifier EnergyModifier(u16 value) { return {ITEM_MODIFIER_ENERGY, value}; }
constexpr ItemModifier MoreDamageModifier(u16 percent) { return {ITEM_MODIFIER_MORE_DAMAGE, percent}; }
constexpr ItemModifier HealingModifier(u16 points) { return {ITEM_MODIFIER_HEALS, points}; }
constexpr ItemModifier BagSizeModifier(u16 value) { return {ITEM_MODIFIER_BAG_SIZE, value}; }

constexpr ItemDef ITEM_DEFS[] = {
#include <table/itemkind.inc>
};
constexpr u32 ITEM_DEF_COUNT = ArrayLength(ITEM_DEFS);

}  // namespace

u32 GameCountItemDefs() { return ITEM_DEF_COUNT; }
u32 GameItemType(u32 def) { return def < ITEM_DEF_COUNT ? ITEM_DEFS[def].type : ITEM_TYPES; }
u32 GameFindItemDef(u32 composite) {
    for (u32 def = 1; def < ITEM_DEF_COUNT; ++def)
        if (ITEM_DEFS[def].file == composite && ITEM_DEFS[def].flags & ITEM_COMPOSITE) return def;
    return GAME_ITEM_NONE;
}
static u32 GetItemDefFlags(const ItemDef & def) {
    constexpr u32 HAND_WRAPS = 14;
    // The only weapons with a dyeable part are spears. Wraps show the hands.
    const bool isUndyeable =
        def.file == HAND_WRAPS || (ConstSkillWeaponFromItemType(def.type) && def.type != ITEM_TYPE_SPEAR);
    const bool isCommonMaterial =
        def.element < ITEM_ELEMENTS && !(ConstItemGetElement(def.element).flags & ELEMENT_IS_RARE);
    return def.flags | (def.flags & ITEM_DYEABLE && !isUndyeable ? 0 : ITEM_NO_DYE) |
           (ConstSkillWeaponFromItemType(def.type) ? ITEM_IS_WEAPON : 0) |
           (isCommonMaterial ? ITEM_IS_COMMON_MATERIAL : 0);
}
u32 GameItemFlags(u32 def) { return def < ITEM_DEF_COUNT ? GetItemDefFlags(ITEM_DEFS[def]) : 0; }
u32 GameItemValue(u32 def) { return def < ITEM_DEF_COUNT ? ITEM_DEFS[def].value : 0; }
u32 GameItemValue(const GameItem & item) {
    return (item.isPvp ? 0 : GameItemValue(item.def)) + GameItemValue(item.upgradeDef);
}
u32 GameItemComposite(u32 def) {
    return def < ITEM_DEF_COUNT && ITEM_DEFS[def].flags & ITEM_COMPOSITE ? ITEM_DEFS[def].file : 0;
}
std::span<const ItemModifier> GameItemModifiers(u32 def) {
    return ITEM_DEFS[def < ITEM_DEF_COUNT ? def : u32{GAME_ITEM_NONE}].modifiers;
}
u32 GameItemBook(u32 def) { return def < ITEM_DEF_COUNT ? ITEM_DEFS[def].book : u32{GAME_NO_BOOK}; }
u32 GameItemBookPageId(u32 def) { return def < ITEM_DEF_COUNT ? ITEM_DEFS[def].bookPage : 0; }
u32 GameItemElement(u32 def) { return def < ITEM_DEF_COUNT ? ITEM_DEFS[def].element : ITEM_ELEMENTS; }

// The same formula is used for crafting and salvaging.
u32 GameItemFormula(u32 def) {
    constexpr u32 FORMULA_WEAPON = 2, FORMULA_ARMOUR = 3;
    if (def < ITEM_DEF_COUNT && ITEM_DEFS[def].formula != ITEM_NO_FORMULA) return ITEM_DEFS[def].formula;
    const u32 slot = ItemCliTypeGetEquipSlot(GameItemType(def));
    return slot <= EQUIP_OFF_HAND ? FORMULA_WEAPON : slot < EQUIP_COSTUME ? FORMULA_ARMOUR : ITEM_NO_FORMULA;
}
u32 GameItemFormula(const GameItem & item) {
    return GameIsHeroArmour(item) || item.isPvp ? ITEM_NO_FORMULA : GameItemFormula(item.def);
}

static const ConstPvpUnlock * FindSampledUpgrade(const GameItem & item) {  // null if the item is no sample
    return item.def || !item.unlocks[0] ? nullptr : &ConstItemPvpGetUnlock(item.unlocks[0]);
}

const CodedChar * GameGetItemName(const GameItem & item) {
    constexpr TextId TEXT_DYE_OF{26850};
    if (const ConstPvpUnlock * upgrade = FindSampledUpgrade(item)) return TextEncode(upgrade->nameText);
    const ItemDef & def = ITEM_DEFS[item.def < ITEM_DEF_COUNT ? item.def : 0];
    if (def.element < ITEM_ELEMENTS) return TextEncode(ConstItemGetElement(def.element).nameText);
    if (def.type != ITEM_TYPE_DYE || !item.color) return TextEncode(def.nameText);
    return TextEncode(TEXT_DYE_OF, {{TEXT_CODED1, TextEncode(ConstItemColorGet(item.color).nameText)}});
}
u32 GameItemUsage(u32 def) { return def < ITEM_DEF_COUNT ? ITEM_DEFS[def].usage : u32{ITEM_USAGE_NONE}; }
u32 GameItemUpgradeTarget(u32 def) {
    return def < ITEM_DEF_COUNT ? ITEM_DEFS[def].upgradeTarget : u32{ITEM_TYPES};
}

bool GameIsBound(const GameItem & item) {
    return item.isPvp || (item.def >= GAME_ITEM_SHOP_CLOTHES && item.def < GAME_ITEM_SHOP_CLOTHES_TERM);
}

// Adds the value to an existing modifier of the same kind.
static void AddModifier(ItemMsg * msg, const ItemModifier & modifier) {
    const std::span modifiers(msg->modifiers.items, msg->modifiers.count);
    const auto existing = std::ranges::find(modifiers, modifier.kind, &ItemModifier::kind);
    if (existing != modifiers.end())
        existing->value += modifier.value;
    else if (modifier.kind)
        msg->modifiers.items[msg->modifiers.count++] = modifier;
}

ItemMsg GameMakeItemMsg(u32 itemId, u32 file, ItemType type, u32 flags) {
    return {.item = itemId,
            .file = file,
            .type = type,
            .flags = flags,
            .quantity = 1,
            .profession = CHAR_PROFESSIONS,
            .formula = ITEM_NO_FORMULA,
            .element = ITEM_ELEMENTS,
            .usage = ITEM_USAGE_NONE,
            .targetType = ITEM_TYPES};
}
void GameSendItem(GamePlayer & player, const GameItem & item) {
    const ItemDef & def = ITEM_DEFS[item.def < ITEM_DEF_COUNT ? item.def : 0];
    constexpr u16 CUSTOMIZED_DAMAGE_PERCENT = 20;
    ItemMsg msg = {.item = item.id,
                   .file = def.file,
                   .type = def.type,
                   .color = def.book == GAME_NO_BOOK ? item.color : 0,
                   .value = GameItemValue(item),
                   .flags = GetItemDefFlags(def),
                   .quantity = item.quantity,
                   .profession = def.profession,
                   .def = def.bookPage ? def.bookPage : item.def,
                   .formula = GameItemFormula(item),
                   .element = def.element,
                   .usage = def.usage,
                   .targetType = def.upgradeTarget};
    GameCopyText(msg.name, GameGetItemName(item));
    if (item.isPvp) msg.flags |= ITEM_IS_PVP;
    if (GameIsBound(item)) msg.flags |= ITEM_IS_BOUND;
    if (item.upgradeDef) msg.flags |= PVP_SUFFIX | (ITEM_IS_VALUABLE & ~ITEM_IS_RARE);
    for (const u32 partDef : {item.def, item.upgradeDef})
        for (const ItemModifier & modifier : ITEM_DEFS[partDef < ITEM_DEF_COUNT ? partDef : 0].modifiers)
            AddModifier(&msg, modifier);
    if (item.upgradeDef && item.upgradeDef < ITEM_DEF_COUNT)
        AddModifier(&msg,
                    {ITEM_MODIFIER_UPGRADE_NAME, static_cast<u16>(ITEM_DEFS[item.upgradeDef].nameText)});
    if (msg.flags & ITEM_IS_WEAPON)
        AddModifier(&msg, {ITEM_MODIFIER_ATTACKS, static_cast<u16>(GameAttacksPerMinute(def.type))});
    if (item.unlockCost)
        msg.modifiers.items[msg.modifiers.count++] = {ITEM_MODIFIER_UNLOCK_COST,
                                                      static_cast<u16>(item.unlockCost)};
    if (const ConstPvpUnlock * upgrade = FindSampledUpgrade(item)) {
        msg.file = upgrade->file;
        msg.type = ITEM_TYPE_UPGRADE;
        msg.flags = upgrade->flags;
        msg.profession = static_cast<u8>(upgrade->profession);
        msg.targetType = static_cast<u8>(upgrade->itemType);
        AddModifier(&msg, GameGetPvpUpgradeEffect(item.unlocks[0]));
    } else
        for (const u16 unlock : item.unlocks)
            if (unlock) msg.modifiers.items[msg.modifiers.count++] = {ITEM_MODIFIER_PVP_UNLOCK, unlock};
    if (GameIsCustomizedFor(player, item))
        msg.modifiers.items[msg.modifiers.count++] = {ITEM_MODIFIER_CUSTOMIZED, CUSTOMIZED_DAMAGE_PERCENT};
    if (def.book != GAME_NO_BOOK)
        for (const ItemModifier & modifier : {ItemModifier{ITEM_MODIFIER_BOOK, static_cast<u16>(def.book)},
                                              {ITEM_MODIFIER_PAGES, static_cast<u16>(item.color)},
                                              {ITEM_MODIFIER_MORE_PAGES, static_cast<u16>(item.color >> 16)}})
            msg.modifiers.items[msg.modifiers.count++] = modifier;
    player.Send(msg);
}

// --- items on the ground

struct Drop {  // 0: dropped by a player
    u32 sourceAgentId = 0;
    u32 reservedForId = 0;  // 0: free for all
    u32 dropMs = 0;
};
static u32 GetReservedForId(GameInstance & instance, const Drop & drop) {
    constexpr u32 RESERVED_MS = 60000;
    const bool isReserved = GameGetWorld(instance).nowMs - drop.dropMs < RESERVED_MS;
    // An agent that has left cannot take the item any more, even if the player returns.
    return isReserved && GameFindAgent(instance, drop.reservedForId) ? drop.reservedForId : 0;
}

// Finds a free position, so that the names of items don't overlap.
static void SetFreePosition(GameInstance & instance, GameAgent & itemAgent, const Coord2f & position) {
    const MapPos freePosition = GameFindFreePosition(instance, {position.x, position.y}, itemAgent);
    itemAgent.initialPosition = itemAgent.spawnPoint = {freePosition.x, freePosition.y};
}

static u32 PlaceOnGround(GameInstance & instance, const GameItem & item, const Coord2f & position,
                         Drop drop = {}) {
    constexpr u32 UNRESERVED_MS = 60100, LOOT_DURATION_MS = 600000, DROP_DURATION_MS = 3600000;
    GameAgent itemAgent;
    drop.dropMs = GameGetWorld(instance).nowMs;
    itemAgent.type = GAME_AGENT_ITEM;
    itemAgent.ownerData = item.id;
    SetFreePosition(instance, itemAgent, position);
    itemAgent.onBeforeSend = [=](GamePlayer & viewer, GameAgent & self) {
        const bool isNew = GameGetWorld(*viewer.instance).nowMs == drop.dropMs;
        GameSendItem(viewer, item);
        viewer.Send(ItemOnGroundMsg{.agent = self.id,
                                    .sourceAgent = isNew ? drop.sourceAgentId : 0,
                                    .owner = GetReservedForId(*viewer.instance, drop)});
    };
    itemAgent.onPickUp = [=](GamePlayer & finder, GameAgent & self) {
        const u32 reservedForId = GetReservedForId(*finder.instance, drop);
        GameItem foundItem = item;
        foundItem.bag = GAME_NO_BAG;
        if (reservedForId && reservedForId != finder.agentId)
            return GameSendRefusal(finder, REFUSED_RESERVED);
        if (!GameGiveItem(finder, foundItem)) return GameSendRefusal(finder, REFUSED_BAGS_FULL);
        finder.instance->Broadcast(ItemPickedUpMsg{.agent = self.id, .pickerAgent = finder.agentId});
        GameRemoveAgent(*finder.instance, self.id);
    };
    const u32 id = GameAddAgent(instance, itemAgent).id;
    const auto runIfStillOnGround = [&](u32 delayMs, auto action) {
        GameRunAfter(instance, delayMs, [instancePointer = &instance, id, itemId = item.id, action] {
            const GameAgent * agent = GameFindAgent(*instancePointer, id);
            if (agent && agent->type == GAME_AGENT_ITEM && agent->ownerData == itemId)
                action(*instancePointer, id);
        });
    };
    if (drop.reservedForId)
        runIfStillOnGround(UNRESERVED_MS, [](GameInstance & currentInstance, u32 agentId) {
            currentInstance.Broadcast(ItemOnGroundMsg{.agent = agentId});
        });
    runIfStillOnGround(drop.sourceAgentId ? LOOT_DURATION_MS : DROP_DURATION_MS, GameRemoveAgent);
    return id;
}

struct LootState {  // of an instance
    static constexpr Topic TOPIC = TOPIC_ITCLI;

    u32 nextLooter = 0;
};

u32 GameDropItem(GameInstance & instance, u32 def, const Coord2f & position, u32 sourceAgentId,
                 u32 reservedForId) {
    constexpr u32 FIRST_COLOR = 2;  // merchants don't sell the colour before it
    const u32 color =
        def == GAME_ITEM_DYE ? FIRST_COLOR + GameRandomBelow(instance, ITEM_COLORS - FIRST_COLOR) : 0;
    return PlaceOnGround(instance, {.id = GameNewItemId(), .def = def, .color = color}, position,
                         {.sourceAgentId = sourceAgentId, .reservedForId = reservedForId});
}

// Items are reserved for the participants of the fight in turn. Excludes dead players, and those who are too far away
// to see the item.
static u32 ChooseLooter(GameInstance & instance, const GameAgent & deadMonster) {
    constexpr f32 MAX_DISTANCE = 1000;  // beyond the range of all weapons
    std::vector<GamePlayer *> looters = GameGetRewardedPlayers(instance, deadMonster);
    std::erase_if(looters, [](GamePlayer * player) { return GameFindPlayerAgent(*player)->IsDead(); });
    const auto isFar = [&](GamePlayer * player) {
        return GameGetDistance(instance, *GameFindPlayerAgent(*player), deadMonster) > MAX_DISTANCE;
    };
    if (!std::ranges::all_of(looters, isFar)) std::erase_if(looters, isFar);
    u32 & nextLooter = instance.states.Get<LootState>().nextLooter;
    return looters.empty() ? 0 : looters[nextLooter++ % looters.size()]->agentId;
}

// Beside the dead monster, which would cover an item in front of it.
static Coord2f FindLootPosition(GameInstance & instance, const GameAgent & deadMonster) {
    constexpr f32 OFFSET = 34;
    AgentAddMsg agentState;
    const Coord2f position = GameGetPosition(instance, deadMonster);
    const PropContextScope scope(GameGetWorld(instance).context);
    if (!AgentGetState(deadMonster.id, &agentState)) return position;
    return {position.x + OFFSET * agentState.direction.y, position.y - OFFSET * agentState.direction.x};
}

static void OnDeath(GameInstance & instance, GameAgent & agent) {
    constexpr u32 LOOT[] = {GAME_ITEM_BREAD,   GAME_ITEM_IRON, GAME_ITEM_CLOTH, GAME_ITEM_PLANK,
                            GAME_ITEM_DRAUGHT, GAME_ITEM_DYE,  GAME_ITEM_KEY};
    if (!GameIsMonster(agent)) return;
    GameDropItem(instance, LOOT[GameRandomBelow(instance, ArrayLength(LOOT))],
                 FindLootPosition(instance, agent), agent.id, ChooseLooter(instance, agent));
}

// Towns exist only while they have players.
static void SendDropHint(GamePlayer & player) {
    GameSendSystemText(
        player, GameIsOutpost(player.instance->key.map)
                    ? "The item stays here for an hour, or until everyone has left this location."
                    : "The item stays here for an hour. If your party leaves earlier, you get it back.");
}

static void OnDrop(GamePlayer & player, const ItemDrop & request) {
    const GameItem * const item = GameFindItem(player, request.item);
    const GameAgent * const playerAgent = GameFindPlayerAgent(player);
    if (!playerAgent || !item || GameIsBound(*item) || GameIsStorageBag(item->bag) || !request.quantity ||
        request.quantity > item->quantity || GameRefuseIfCrowded(player) ||
        !GamePrepareItemRemoval(player, *item))
        return;
    GameItem droppedItem = *item;
    droppedItem.id = GameNewItemId();
    droppedItem.quantity = request.quantity;
    droppedItem.heroId = 0;
    GameRemoveItem(player, request.item, request.quantity);
    GameAgent & itemAgent =
        *GameFindAgent(*player.instance, PlaceOnGround(*player.instance, droppedItem,
                                                       GameGetPosition(*player.instance, *playerAgent)));
    itemAgent.droppedBy = player.character->name;
    itemAgent.returnToOwner = [=](GameCharacter & owner) { GameAddPendingItem(owner, droppedItem); };
    SendDropHint(player);
}

// Gold is one item, whatever its value.
static void OnDropGold(GamePlayer & player, const ItemDropGold & request) {
    constexpr TextId TEXT_GOLD{26220};
    const u32 oldGold = GameGetInventory(player).gold, gold = request.gold;
    const GameAgent * const playerAgent = GameFindPlayerAgent(player);
    if (!playerAgent || !gold || gold > oldGold || GameRefuseIfCrowded(player)) return;
    GameSetGold(player, oldGold - gold);
    GameAgent itemAgent;
    itemAgent.type = GAME_AGENT_ITEM;
    itemAgent.ownerData = GameNewItemId();
    SetFreePosition(*player.instance, itemAgent, GameGetPosition(*player.instance, *playerAgent));
    itemAgent.droppedBy = player.character->name;
    itemAgent.returnToOwner = [=](GameCharacter & owner) { GameAddPendingGold(owner, gold); };
    itemAgent.onBeforeSend = [=](GamePlayer & viewer, GameAgent & self) {
        ItemMsg msg = GameMakeItemMsg(self.ownerData, ITEM_ICON_BELT_POUCH, ITEM_TYPE_COIN);
        msg.value = gold;
        GameCopyText(msg.name, TextEncode(TEXT_GOLD, {{TEXT_NUM1, gold}}));
        viewer.Send(msg);
        viewer.Send(ItemOnGroundMsg{.agent = self.id});
    };
    itemAgent.onPickUp = [=](GamePlayer & finder, GameAgent & self) {
        GameSetGold(finder, GameGetInventory(finder).gold + gold);
        finder.instance->Broadcast(ItemPickedUpMsg{.agent = self.id, .pickerAgent = finder.agentId});
        GameRemoveAgent(*finder.instance, self.id);
    };
    GameAddAgent(*player.instance, itemAgent);
    SendDropHint(player);
}

// One party member in a portal takes all others along, and the instance may end. Towns are excluded: there players
// drop items for others.
void GameReturnDroppedItems(GameInstance & instance) {
    if (GameIsOutpost(instance.key.map)) return;
    std::vector<const GameAgent *> droppedItems;
    for (const auto & [id, agent] : GameGetWorld(instance).agents)
        if (!agent.droppedBy.empty() && !GameHasPartyWithMember(instance, agent.droppedBy))
            droppedItems.push_back(&agent);
    PeerGame & game = *GetPeerGame();
    std::set<GamePlayer *> owners;  // who are online
    for (const GameAgent * itemAgent : droppedItems) {
        GamePlayer * const player = game.FindPlayer(itemAgent->droppedBy);
        GameCharacter * const owner = player ? player->character
                                      : game.findOfflineCharacter
                                          ? game.findOfflineCharacter(itemAgent->droppedBy)
                                          : nullptr;
        if (!owner) continue;
        itemAgent->returnToOwner(*owner);
        if (player && player->hasLoadedMap && !player->isObserver) owners.insert(player);
        GameRemoveAgent(instance, itemAgent->id);
    }
    for (GamePlayer * player : owners) {
        GameSendSystemText(
            *player,
            "Your party has left the location, so the items that you dropped there were returned to you.");
        GameGivePendingItems(*player);
    }
}
void GameRenameDropOwner(PeerGame & game, const std::u16string & oldName, const std::u16string & newName) {
    for (GameInstance & instance : game.Instances())
        for (auto & [id, agent] : GameGetWorld(instance).agents)
            if (agent.droppedBy == oldName) agent.droppedBy = newName;
}

static const GameHandler HANDLERS[] = {GameHandles<OnDrop>(), GameHandles<OnDropGold>()};

static void RunItemCommand(GamePlayer & player, const std::string & arguments) {
    u32 def = GAME_ITEM_NONE, quantity = 1;
    std::sscanf(arguments.c_str(), "%u %u", &def, &quantity);
    const u32 maxQuantity = GameItemFlags(def) & ITEM_STACKABLE ? MAX_ITEM_STACK : 1;
    if (def && def < ITEM_DEF_COUNT)
        GameGiveItem(player, {.def = def, .quantity = std::clamp(quantity, 1u, maxQuantity)});
}
static void RunGoldCommand(GamePlayer & player, const std::string & amount) {
    const std::string currentGold = std::to_string(GameGetInventory(player).gold);
    if (amount.empty()) return GameSendSystemText(player, "You have " + currentGold + " gold.");
    GameSetGold(player, static_cast<u32>(std::clamp(std::atoi(amount.c_str()), 0, 100000)));
}
static const GameCommand COMMANDS[] = {
    {"item", "KIND QUANTITY: gives you this item, 1 to %u", RunItemCommand, ITEM_DEF_COUNT - 1},
    {"gold", "AMOUNT: sets your gold", RunGoldCommand},
};
const PeerTopic PEER_ITCLI = {.handlers = HANDLERS, .commands = COMMANDS, .onDeath = OnDeath};
