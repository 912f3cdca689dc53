// What the sandbox's items are.
#include "qv/state/msg/itcli.h"
#include "qv/char/chclivendor.h"
#include "qv/const/constchar.h"
#include "qv/const/constcolor.h"
#include "qv/const/constitem.h"
#include "qv/const/constskill.h"
#include "qv/const/constupgrade.h"
#include "sandbox/content/books/files.h"
#include "sandbox/content/items/files.h"
#include "sandbox/peer/game/gameitems.h"
#include "sandbox/peer/game/gameparty.h"
#include "sandbox/peer/game/gamerefusal.h"
#include <cstdio>
#include <cstdlib>
#include <set>

namespace {

struct Def {
    TextId name;
    u32 file;
    ItemType type;
    u32 flags = 0;
    u32 value = 0;
    u32 element = ITEM_ELEMENTS;
    u32 usage = ITEM_USAGES;
    u32 target = ITEM_TYPES;
    std::array<ItemModifier, 2> modifiers = {};
    u32 book = ITEM_BOOKS;
    u32 page = 0;                      // that it is in books
    u8 profession = CHAR_PROFESSIONS;  // that can use it; none: all
    u32 formula = ITEM_NO_FORMULA;     // of its own; none: that of its type
};
constexpr Def Book(u32 name, u32 file, u32 book) {
    return {.name = TextId{name}, .file = file, .type = ITEM_TYPE_USABLE, .flags = ITEM_USABLE, .book = book};
}
constexpr Def Leaf(u32 name, u32 file, u32 page) {
    return {.name = TextId{name}, .file = file, .type = ITEM_TYPE_COIN, .value = 1, .page = page};
}
constexpr Def Rune(u32 name, ItemModifier modifier, u8 profession = CHAR_PROFESSIONS) {
    return {.name = TextId{name},
            .file = ITEM_ICON_RUNE,
            .type = ITEM_TYPE_UPGRADE,
            .flags = ITEM_USABLE,
            .value = 60,
            .target = UPGRADE_TARGET_ARMOUR,
            .modifiers = {modifier},
            .profession = profession};
}
constexpr Def Material(u32 element, u32 file, u32 value) {  // it is called as its element is
    return {.name = TEXT_NONE,
            .file = file,
            .type = ITEM_TYPE_MATERIAL,
            .flags = ITEM_STACKABLE,
            .value = value,
            .element = element};
}
constexpr Def Scroll(u32 name, u16 heals, u32 value) {
    return {.name = TextId{name},
            .file = ITEM_ICON_SCROLL,
            .type = ITEM_TYPE_SCROLL,
            .flags = ITEM_STACKABLE | ITEM_USABLE,
            .value = value,
            .modifiers = {{{GAME_MODIFIER_HEALS, heals}}}};
}
constexpr Def Curiosity(u32 name, u32 file, u32 value) {  // good for nothing but to be traded
    return {
        .name = TextId{name}, .file = file, .type = static_cast<ItemType>(TRADER_KIND_14), .value = value};
}
constexpr u32 WORN = ITEM_COMPOSITE | ITEM_DYEABLE, STACK = ITEM_STACKABLE, USE = ITEM_USABLE;

constexpr ItemModifier Armor(u16 value) { return {GAME_MODIFIER_ARMOUR, value}; }
constexpr ItemModifier Damage(u16 low, u16 high) {
    return {GAME_MODIFIER_DAMAGE, static_cast<u16>(low | high << 8)};
}
constexpr ItemModifier Health(u16 value) { return {GAME_MODIFIER_HEALTH, value}; }
constexpr ItemModifier Energy(u16 value) { return {GAME_MODIFIER_ENERGY, value}; }
constexpr ItemModifier Room(u16 value) { return {GAME_MODIFIER_BAG_SIZE, value}; }

enum Costume : u32 {  // composites; the next one is for the head
    ROBE = 200,
    LEATHER = 202,
    PLATE = 204,
};
constexpr Def Clothes(u32 name, bool isForHead = false, Costume kind = ROBE) {  // of the shop
    return {.name = TextId{name},
            .file = kind + u32{isForHead},
            .type = isForHead ? ITEM_TYPE_COSTUME_HEAD : ITEM_TYPE_COSTUME,
            .flags = WORN};
}
constexpr Def Own(u32 name, u32 file, ItemType type, u16 armour) {  // of a profession
    return {.name = TextId{name},
            .file = file,
            .type = type,
            .flags = WORN,
            .value = 20,
            .modifiers = {Armor(armour)}};
}
constexpr Def DEFS[GAME_ITEM_DEFS] = {
    {},
    {TextId{26230},
     ITEM_ICON_BACKPACK,
     ITEM_TYPE_BAG,
     0,
     0,
     ITEM_ELEMENTS,
     ITEM_USAGES,
     ITEM_TYPES,
     {Room(20)}},
    {TextId{26231},
     ITEM_ICON_BELT_POUCH,
     ITEM_TYPE_BAG,
     0,
     0,
     ITEM_ELEMENTS,
     ITEM_USAGES,
     ITEM_TYPES,
     {Room(5)}},
    {TextId{26232}, ITEM_ICON_BAG, ITEM_TYPE_BAG, 0, 50, ITEM_ELEMENTS, ITEM_USAGES, ITEM_TYPES, {Room(10)}},
    {TextId{26233}, 127, ITEM_TYPE_SWORD, WORN, 40, ITEM_ELEMENTS, ITEM_USAGES, ITEM_TYPES, {Damage(8, 14)}},
    {TextId{26234}, 124, ITEM_TYPE_SHIELD, WORN, 30, ITEM_ELEMENTS, ITEM_USAGES, ITEM_TYPES, {Armor(8)}},
    {TextId{26235},
     105,
     ITEM_TYPE_BOW,
     WORN | ITEM_TWO_HANDED,
     60,
     ITEM_ELEMENTS,
     ITEM_USAGES,
     ITEM_TYPES,
     {Damage(10, 18)}},
    {TextId{26236},
     115,
     ITEM_TYPE_HAMMER,
     WORN | ITEM_TWO_HANDED,
     55,
     ITEM_ELEMENTS,
     ITEM_USAGES,
     ITEM_TYPES,
     {Damage(14, 24)}},
    {TextId{26237}, 1, ITEM_TYPE_CHEST, WORN, 20, ITEM_ELEMENTS, ITEM_USAGES, ITEM_TYPES, {Armor(15)}},
    {TextId{26238}, 2, ITEM_TYPE_LEGS, WORN, 15, ITEM_ELEMENTS, ITEM_USAGES, ITEM_TYPES, {Armor(12)}},
    {TextId{26239}, 3, ITEM_TYPE_BOOTS, WORN, 8, ITEM_ELEMENTS, ITEM_USAGES, ITEM_TYPES, {Armor(6)}},
    {TextId{26240}, 4, ITEM_TYPE_GLOVES, WORN, 8, ITEM_ELEMENTS, ITEM_USAGES, ITEM_TYPES, {Armor(6)}},
    {TextId{26241}, 5, ITEM_TYPE_HELM, WORN, 8, ITEM_ELEMENTS, ITEM_USAGES, ITEM_TYPES, {Armor(6)}},
    {TextId{26242}, 6, ITEM_TYPE_CHEST, WORN, 90, ITEM_ELEMENTS, ITEM_USAGES, ITEM_TYPES, {Armor(30)}},
    {TextId{26243}, 10, ITEM_TYPE_HELM, WORN, 45, ITEM_ELEMENTS, ITEM_USAGES, ITEM_TYPES, {Armor(12)}},
    {TextId{26244},
     ITEM_ICON_POTION,
     ITEM_TYPE_USABLE,
     STACK | USE,
     12,
     ITEM_ELEMENTS,
     ITEM_USAGES,
     ITEM_TYPES,
     {{{GAME_MODIFIER_HEALS, 120}}}},
    {TextId{26245},
     ITEM_ICON_BREAD,
     ITEM_TYPE_USABLE,
     STACK | USE,
     2,
     ITEM_ELEMENTS,
     ITEM_USAGES,
     ITEM_TYPES,
     {{{GAME_MODIFIER_HEALS, 30}}}},
    {TextId{26246}, ITEM_ICON_DYE, ITEM_TYPE_DYE, STACK | USE | ITEM_DYEABLE, 25},
    Material(0, ITEM_ICON_IRON, 3),
    Material(1, ITEM_ICON_CLOTH, 3),
    Material(2, ITEM_ICON_WOOD, 2),
    {TextId{26250},
     ITEM_ICON_SALVAGE_KIT,
     ITEM_TYPE_TOOL,
     USE,
     100,
     ITEM_ELEMENTS,
     ITEM_USAGE_SALVAGE,
     ITEM_TYPES,
     {{{GAME_MODIFIER_USES, 25}}}},
    {TextId{26251},
     ITEM_ICON_HILT,
     ITEM_TYPE_UPGRADE,
     USE,
     150,
     ITEM_ELEMENTS,
     ITEM_USAGES,
     ITEM_TYPE_SWORD,
     {{{GAME_MODIFIER_MORE_DAMAGE, 15}}}},
    {TextId{26252}, ITEM_ICON_KEY, ITEM_TYPE_KEY, STACK, 5},
    {TextId{26253}, 200, ITEM_TYPE_COSTUME, WORN, 0},
    {TextId{26254}, 201, ITEM_TYPE_COSTUME_HEAD, WORN, 0},
    {TextId{26255}, 7, ITEM_TYPE_LEGS, WORN, 60, ITEM_ELEMENTS, ITEM_USAGES, ITEM_TYPES, {Armor(26)}},
    {TextId{26256}, 8, ITEM_TYPE_BOOTS, WORN, 18, ITEM_ELEMENTS, ITEM_USAGES, ITEM_TYPES, {Armor(14)}},
    {TextId{26257}, 9, ITEM_TYPE_GLOVES, WORN, 18, ITEM_ELEMENTS, ITEM_USAGES, ITEM_TYPES, {Armor(14)}},
    {TextId{26258}, 11, ITEM_TYPE_CHEST, WORN, 20, ITEM_ELEMENTS, ITEM_USAGES, ITEM_TYPES, {Armor(10)}},
    {TextId{26259}, 12, ITEM_TYPE_LEGS, WORN, 15, ITEM_ELEMENTS, ITEM_USAGES, ITEM_TYPES, {Armor(8)}},
    {TextId{26260}, 13, ITEM_TYPE_BOOTS, WORN, 8, ITEM_ELEMENTS, ITEM_USAGES, ITEM_TYPES, {Armor(4)}},
    {TextId{26261}, 14, ITEM_TYPE_GLOVES, WORN, 8, ITEM_ELEMENTS, ITEM_USAGES, ITEM_TYPES, {Armor(4)}},
    {TextId{26262}, 122, ITEM_TYPE_WAND, WORN, 30, ITEM_ELEMENTS, ITEM_USAGES, ITEM_TYPES, {Damage(7, 11)}},
    {TextId{26263},
     126,
     ITEM_TYPE_STAFF,
     WORN | ITEM_TWO_HANDED,
     45,
     ITEM_ELEMENTS,
     ITEM_USAGES,
     ITEM_TYPES,
     {Damage(8, 14)}},
    {TextId{26264},
     132,
     ITEM_TYPE_DAGGERS,
     WORN | ITEM_TWO_HANDED,
     50,
     ITEM_ELEMENTS,
     ITEM_USAGES,
     ITEM_TYPES,
     {Damage(6, 12)}},
    {TextId{26265},
     135,
     ITEM_TYPE_SCYTHE,
     WORN | ITEM_TWO_HANDED,
     60,
     ITEM_ELEMENTS,
     ITEM_USAGES,
     ITEM_TYPES,
     {Damage(9, 26)}},
    {TextId{26266}, 136, ITEM_TYPE_SPEAR, WORN, 45, ITEM_ELEMENTS, ITEM_USAGES, ITEM_TYPES, {Damage(10, 18)}},
    {TextId{27151}, ITEM_ICON_TOME, ITEM_TYPE_USABLE, USE, 200},
    Book(27440, BOOK_ITEM_BOOK, 0),
    Book(27441, BOOK_ITEM_SCROLL, 1),
    Book(27442, BOOK_ITEM_ALBUM, 2),
    Book(27443, BOOK_ITEM_LETTER, 3),
    Leaf(27444, BOOK_ITEM_LEAF, 1001),
    Leaf(27445, BOOK_ITEM_LEAF, 1002),
    Leaf(27446, BOOK_ITEM_LEAF, 1003),
    Leaf(27447, BOOK_ITEM_LEAF, 1010),
    Leaf(27448, BOOK_ITEM_FERN, 1020),
    Leaf(27449, BOOK_ITEM_SHELL, 1021),
    Leaf(27450, BOOK_ITEM_FEATHER, 1022),
    {TextId{26267}, ITEM_ICON_LINING, ITEM_TYPE_UPGRADE, USE, 80, ITEM_ELEMENTS, ITEM_USAGES, 0, {Armor(12)}},
    {TextId{26268}, ITEM_ICON_FIRE_POT, ITEM_TYPE_TARGET, STACK | USE, 15},
    Rune(25447, Health(20)),
    Rune(25448, Energy(3), PROFESSION_LAMPBEARER),
    Rune(25449, Armor(10), PROFESSION_SHIELDSWORN),
    Rune(25450, Energy(3), PROFESSION_ASHREADER),
    {TextId{26269}, 15, ITEM_TYPE_HELM, WORN, 8, ITEM_ELEMENTS, ITEM_USAGES, ITEM_TYPES, {Armor(4)}},
    Clothes(26719),
    Clothes(26721, true),
    Clothes(26724, false, LEATHER),
    Clothes(26725, true, LEATHER),
    Clothes(26727, false, PLATE),
    Clothes(26728, true, PLATE),
    Clothes(26730),
    Clothes(26731, true),
    Clothes(26733),
    Clothes(26734),
    Clothes(26735),
    Clothes(26746, false, LEATHER),
    Clothes(26747, true, LEATHER),
    Clothes(26749, false, LEATHER),
    Clothes(26750, true, LEATHER),
    Clothes(26752),
    Clothes(26753, true),
    Material(4, ITEM_ICON_STEEL, 6),
    Material(20, ITEM_ICON_GLASS, 4),
    Material(24, ITEM_ICON_CANDLE, 4),
    Material(26, ITEM_ICON_AMBER, 45),
    {.name = TextId{26270},
     .file = 127,
     .type = ITEM_TYPE_SWORD,
     .flags = WORN,
     .value = 60,
     .modifiers = {Damage(9, 15)},
     .formula = 0},
    {.name = TextId{26271},
     .file = 126,
     .type = ITEM_TYPE_STAFF,
     .flags = WORN | ITEM_TWO_HANDED | ITEM_CRAFTED_SINGLY | ITEM_IS_PROTECTED,
     .value = 120,
     .modifiers = {Damage(9, 16), Energy(5)},
     .formula = 1},
    Scroll(26272, 60, 6),
    Scroll(26273, 300, 25),
    Curiosity(26274, ITEM_ICON_BOTTLED_SHIP, 35),
    Curiosity(26275, ITEM_ICON_WHALE_TOOTH, 20),
    Curiosity(26276, ITEM_ICON_MUSIC_BOX, 50),
    Own(26277, 20, ITEM_TYPE_CHEST, 10),
    Own(26278, 21, ITEM_TYPE_HELM, 8),
    Own(26279, 25, ITEM_TYPE_CHEST, 10),
    Own(26280, 26, ITEM_TYPE_LEGS, 8),
    Own(26281, 27, ITEM_TYPE_HELM, 8),
    Own(26282, 30, ITEM_TYPE_CHEST, 10),
    Own(26283, 31, ITEM_TYPE_HELM, 8),
    Own(26284, 35, ITEM_TYPE_CHEST, 10),
    Own(26285, 36, ITEM_TYPE_HELM, 8),
    Own(26286, 40, ITEM_TYPE_CHEST, 15),
    Own(26287, 41, ITEM_TYPE_HELM, 12),
    Own(26288, 45, ITEM_TYPE_CHEST, 30),
    Own(26289, 60, ITEM_TYPE_CHEST, 15),
    Own(26291, 61, ITEM_TYPE_HELM, 12),
    Own(26292, 65, ITEM_TYPE_CHEST, 10),
    Own(26293, 66, ITEM_TYPE_LEGS, 8),
    Own(26294, 67, ITEM_TYPE_HELM, 8),
    Own(26295, 37, ITEM_TYPE_LEGS, 8),
    Own(26296, 46, ITEM_TYPE_HELM, 12),
};

}  // namespace

u32 GameItemType(u32 def) { return def < GAME_ITEM_DEFS ? DEFS[def].type : ITEM_TYPES; }
u32 GameFindItemDef(u32 composite) {
    for (u32 def = 1; def < GAME_ITEM_DEFS; ++def)
        if (DEFS[def].file == composite && DEFS[def].flags & ITEM_COMPOSITE) return def;
    return GAME_ITEM_NONE;
}
static u32 FlagsOf(const Def & def) {
    constexpr u32 HAND_WRAPS = 14;
    // Of weapons only spears have something that takes a colour; and wraps show the hands.
    const bool staysPlain =
        def.file == HAND_WRAPS || (ConstSkillWeaponFromItemType(def.type) && def.type != ITEM_TYPE_SPEAR);
    const bool isCommon =
        def.element < ITEM_ELEMENTS && !(ConstItemGetElement(def.element).flags & ELEMENT_IS_RARE);
    return def.flags | (def.flags & ITEM_DYEABLE && !staysPlain ? 0 : ITEM_NO_DYE) |
           (ConstSkillWeaponFromItemType(def.type) ? ITEM_IS_WEAPON : 0) |
           (isCommon ? ITEM_IS_COMMON_MATERIAL : 0);
}
u32 GameItemFlags(u32 def) { return def < GAME_ITEM_DEFS ? FlagsOf(DEFS[def]) : 0; }
u32 GameItemValue(u32 def) { return def < GAME_ITEM_DEFS ? DEFS[def].value : 0; }
u32 GameItemValue(const GameItem & thing) {
    return (thing.isPvp ? 0 : GameItemValue(thing.def)) + GameItemValue(thing.upgrade);
}
u32 GameItemComposite(u32 def) {
    return def < GAME_ITEM_DEFS && DEFS[def].flags & ITEM_COMPOSITE ? DEFS[def].file : 0;
}
std::span<const ItemModifier> GameItemModifiers(u32 def) {
    return DEFS[def < GAME_ITEM_DEFS ? def : u32{GAME_ITEM_NONE}].modifiers;
}
u32 GameItemBook(u32 def) { return def < GAME_ITEM_DEFS ? DEFS[def].book : u32{ITEM_BOOKS}; }
u32 GameItemPage(u32 def) { return def < GAME_ITEM_DEFS ? DEFS[def].page : 0; }
u32 GameItemElement(u32 def) { return def < GAME_ITEM_DEFS ? DEFS[def].element : ITEM_ELEMENTS; }

// Of weapons and of armour; what can be made can be taken apart.
u32 GameItemFormula(u32 def) {
    constexpr u32 WEAPON = 2, ARMOUR = 3;
    if (def < GAME_ITEM_DEFS && DEFS[def].formula != ITEM_NO_FORMULA) return DEFS[def].formula;
    const u32 slot = ItemCliTypeGetEquipSlot(GameItemType(def));
    return slot <= EQUIP_OFF_HAND ? WEAPON : slot < EQUIP_COSTUME ? ARMOUR : ITEM_NO_FORMULA;
}
u32 GameItemFormula(const GameItem & thing) {
    return GameIsHerosOwn(thing) || thing.isPvp ? ITEM_NO_FORMULA : GameItemFormula(thing.def);
}

const CodedChar * GameItemName(const GameItem & thing) {
    constexpr TextId TEXT_DYE_OF{26850};
    const Def & def = DEFS[thing.def < GAME_ITEM_DEFS ? thing.def : 0];
    if (def.element < ITEM_ELEMENTS) return TextEncode(ConstItemGetElement(def.element).nameText);
    if (def.type != ITEM_TYPE_DYE || !thing.color) return TextEncode(def.name);
    return TextEncode(TEXT_DYE_OF, {{TEXT_CODED1, TextEncode(ConstItemColorGet(thing.color).nameText)}});
}
u32 GameItemUsage(u32 def) { return def < GAME_ITEM_DEFS ? DEFS[def].usage : u32{ITEM_USAGES}; }
u32 GameItemUpgradeTarget(u32 def) { return def < GAME_ITEM_DEFS ? DEFS[def].target : u32{ITEM_TYPES}; }

bool GameIsBound(const GameItem & thing) {
    return thing.isPvp || (thing.def >= GAME_ITEM_SHOP_CLOTHES && thing.def < GAME_ITEM_SHOP_CLOTHES_TERM);
}

// What a thing and its upgrade both do is said once.
static void AddModifier(ItemMsg * tell, const ItemModifier & modifier) {
    const std::span told(tell->modifiers.items, tell->modifiers.count);
    const auto same = std::ranges::find(told, modifier.kind, &ItemModifier::kind);
    if (same != told.end())
        same->value += modifier.value;
    else if (modifier.kind)
        tell->modifiers.items[tell->modifiers.count++] = modifier;
}

void GameSendItem(GamePlayer & player, const GameItem & thing) {
    const Def & def = DEFS[thing.def < GAME_ITEM_DEFS ? thing.def : 0];
    constexpr u16 UNLOCK_COST = 614;
    constexpr ItemModifier OWNED = {43, 20};  // percent that it serves him better
    constexpr u16 PVP_UNLOCK = 44;
    ItemMsg tell = {.item = thing.id,
                    .file = def.file,
                    .type = def.type,
                    .color = def.book == ITEM_BOOKS ? thing.color : 0,
                    .value = GameItemValue(thing),
                    .flags = FlagsOf(def),
                    .quantity = thing.quantity,
                    .profession = def.profession,
                    .def = def.page ? def.page : thing.def,
                    .formula = GameItemFormula(thing),
                    .element = def.element,
                    .usage = def.usage,
                    .target = def.target};
    GameCopyText(tell.name, GameItemName(thing));
    if (thing.isPvp) tell.flags |= ITEM_IS_PVP;
    if (GameIsBound(thing)) tell.flags |= ITEM_IS_BOUND;
    if (thing.upgrade) tell.flags |= PVP_SUFFIX | (ITEM_IS_VALUABLE & ~ITEM_IS_RARE);
    for (const u32 part : {thing.def, thing.upgrade})
        for (const ItemModifier & modifier : DEFS[part < GAME_ITEM_DEFS ? part : 0].modifiers)
            AddModifier(&tell, modifier);
    if (tell.flags & ITEM_IS_WEAPON)
        AddModifier(&tell, {GAME_MODIFIER_ATTACKS, static_cast<u16>(GameAttacksPerMinute(def.type))});
    if (thing.unlockCost)
        tell.modifiers.items[tell.modifiers.count++] = {UNLOCK_COST, static_cast<u16>(thing.unlockCost)};
    for (const u16 unlock : thing.unlocks)
        if (unlock) tell.modifiers.items[tell.modifiers.count++] = {PVP_UNLOCK, unlock};
    if (GameIsCustomizedFor(player, thing)) tell.modifiers.items[tell.modifiers.count++] = OWNED;
    if (def.book != ITEM_BOOKS)
        for (const ItemModifier & modifier : {ItemModifier{647, static_cast<u16>(def.book)},
                                              {648, static_cast<u16>(thing.color)},
                                              {649, static_cast<u16>(thing.color >> 16)}})
            tell.modifiers.items[tell.modifiers.count++] = modifier;
    player.Send(tell);
}

// --- on the ground: it lies there until somebody takes it

struct Find {  // how it came there
    u32 maker = 0;
    u32 owner = 0;  // who alone may take it, for a while
    u32 time = 0;
};
static u32 OwnerOf(GameInstance & instance, const Find & find) {
    constexpr u32 RESERVED_MS = 60000;
    const bool isReserved = GameGetWorld(instance).nowMs - find.time < RESERVED_MS;
    // Who has gone comes back as another agent, and could not have it either.
    return isReserved && GameFindAgent(instance, find.owner) ? find.owner : 0;
}

// Beside what lies there already: one name does not hide the next.
static void PutDown(GameInstance & instance, GameAgent & lying, const Coord2f & at) {
    const MapPos room = GameFindFreePosition(instance, {at.x, at.y}, lying);
    lying.initialPosition = lying.spawnPoint = {room.x, room.y};
}

static u32 Lay(GameInstance & instance, const GameItem & thing, const Coord2f & at, Find find = {}) {
    constexpr u32 FREE_MS = 60100, GONE_MS = 600000, LEFT_MS = 3600000;
    GameAgent lying;
    find.time = GameGetWorld(instance).nowMs;
    lying.type = GAME_AGENT_ITEM;
    lying.ownerData = thing.id;
    PutDown(instance, lying, at);
    lying.onSeen = [=](GamePlayer & seer, GameAgent & self) {
        const bool isNew = GameGetWorld(*seer.instance).nowMs == find.time;
        GameSendItem(seer, thing);
        seer.Send(ItemOnGroundMsg{
            .agent = self.id, .maker = isNew ? find.maker : 0, .owner = OwnerOf(*seer.instance, find)});
    };
    lying.onPickUp = [=](GamePlayer & finder, GameAgent & self) {
        const u32 owner = OwnerOf(*finder.instance, find);
        GameItem found = thing;
        found.bag = ITEM_BAGS;
        if (owner && owner != finder.agent) return GameSendRefusal(finder, REFUSED_RESERVED);
        if (!GameGiveItem(finder, found)) return GameSendRefusal(finder, REFUSED_NO_ROOM);
        finder.instance->Broadcast(ItemPickedUpMsg{.agent = self.id, .taker = finder.agent});
        GameRemoveAgent(*finder.instance, self.id);
    };
    const u32 id = GameAddAgent(instance, lying).id;
    const auto later = [&](u32 ms, auto proc) {
        GameRunAfter(instance, ms, [here = &instance, id, item = thing.id, proc] {
            const GameAgent * agent = GameFindAgent(*here, id);
            if (agent && agent->type == GAME_AGENT_ITEM && agent->ownerData == item) proc(*here, id);
        });
    };
    if (find.owner)
        later(FREE_MS, [](GameInstance & here, u32 it) { here.Broadcast(ItemOnGroundMsg{.agent = it}); });
    later(find.maker ? GONE_MS : LEFT_MS, GameRemoveAgent);  // nobody wants it
    return id;
}

struct GameLoot {  // of an instance
    static constexpr Topic TOPIC = TOPIC_ITCLI;

    u32 turn = 0;
};

u32 GameDropItem(GameInstance & instance, u32 def, const Coord2f & at, u32 maker, u32 owner) {
    constexpr u32 FIRST = 2;  // no merchant has the grey before it
    const u32 color = def == GAME_ITEM_DYE ? FIRST + GameRandomBelow(instance, ITEM_COLORS - FIRST) : 0;
    return Lay(instance, {.id = GameNewItemId(), .def = def, .color = color}, at,
               {.maker = maker, .owner = owner});
}

// Each of those who took part, and can bend down, has the first right in his turn. Whoever is so far away that he does not
// even see it would only keep it from the others.
static u32 FindHunter(GameInstance & instance, const GameAgent & fallen) {
    constexpr f32 NEAR = 1000;  // nobody strikes from farther away
    std::vector<GamePlayer *> hunters = GameGetRewardedPlayers(instance, fallen);
    std::erase_if(hunters, [](GamePlayer * player) { return GameFindPlayerAgent(*player)->IsDead(); });
    const auto isFar = [&](GamePlayer * player) {
        return GameGetDistance(instance, *GameFindPlayerAgent(*player), fallen) > NEAR;
    };
    if (!std::ranges::all_of(hunters, isFar)) std::erase_if(hunters, isFar);
    u32 & turn = instance.states.Get<GameLoot>().turn;
    return hunters.empty() ? 0 : hunters[turn++ % hunters.size()]->agent;
}

// Beside who falls: he lies the way that he faced, and would hide it.
static Coord2f FindBeside(GameInstance & instance, const GameAgent & fallen) {
    constexpr f32 ASIDE = 34;
    AgentAddMsg now;
    const Coord2f at = GameGetPosition(instance, fallen);
    const PropContextScope scope(GameGetWorld(instance).context);
    if (!AgentGetState(fallen.id, &now)) return at;
    return {at.x + ASIDE * now.direction.y, at.y - ASIDE * now.direction.x};
}

static void OnDeath(GameInstance & instance, GameAgent & agent) {
    constexpr u32 LOOT[] = {GAME_ITEM_BREAD,   GAME_ITEM_IRON, GAME_ITEM_CLOTH, GAME_ITEM_PLANK,
                            GAME_ITEM_DRAUGHT, GAME_ITEM_DYE,  GAME_ITEM_KEY};
    if (agent.team != GAME_TEAM_MONSTERS || agent.player) return;
    GameDropItem(instance, LOOT[GameRandomBelow(instance, ArrayLength(LOOT))], FindBeside(instance, agent),
                 agent.id, FindHunter(instance, agent));
}

// A town ends with the last one who leaves it, and all that lies there with it.
static void TellLaid(GamePlayer & player) {
    GameSendSystemText(
        player, GameIsOutpost(player.instance->place.map)
                    ? "The item stays here for an hour, or until everyone has left this location."
                    : "The item stays here for an hour. If your party leaves earlier, you get it back.");
}

static void OnDrop(GamePlayer & player, const ItemDrop & ask) {
    const GameItem * const thing = GameFindItem(player, ask.item);
    const GameAgent * const self = GameFindPlayerAgent(player);
    if (!self || !thing || GameIsBound(*thing) || GameIsStored(thing->bag) || !ask.quantity ||
        ask.quantity > thing->quantity || GameIsCrowded(player) || !GameLetGo(player, *thing))
        return;
    GameItem dropped = *thing;
    dropped.id = GameNewItemId();
    dropped.quantity = ask.quantity;
    dropped.hero = 0;
    GameTakeItem(player, ask.item, ask.quantity);
    GameAgent & lying = *GameFindAgent(
        *player.instance, Lay(*player.instance, dropped, GameGetPosition(*player.instance, *self)));
    lying.droppedBy = player.character->name;
    lying.returnToOwner = [=](GameCharacter & him) { GameKeepFor(him, dropped); };
    TellLaid(player);
}

// It lies there as one thing, whatever it is worth.
static void OnDropGold(GamePlayer & player, const ItemDropGold & ask) {
    constexpr TextId TEXT_GOLD{26220};
    const u32 had = GameGetInventory(player).gold, gold = ask.gold;
    const GameAgent * const self = GameFindPlayerAgent(player);
    if (!self || !gold || gold > had || GameIsCrowded(player)) return;
    GameSetGold(player, had - gold);
    GameAgent lying;
    lying.type = GAME_AGENT_ITEM;
    lying.ownerData = GameNewItemId();
    PutDown(*player.instance, lying, GameGetPosition(*player.instance, *self));
    lying.droppedBy = player.character->name;
    lying.returnToOwner = [=](GameCharacter & him) { GameKeepGoldFor(him, gold); };
    lying.onSeen = [=](GamePlayer & seer, GameAgent & coins) {
        ItemMsg tell = {.item = coins.ownerData,
                        .file = ITEM_ICON_BELT_POUCH,
                        .type = ITEM_TYPE_COIN,
                        .value = gold,
                        .quantity = 1,
                        .profession = 11,
                        .formula = ITEM_NO_FORMULA,
                        .element = ITEM_ELEMENTS,
                        .usage = ITEM_USAGES,
                        .target = ITEM_TYPES};
        GameCopyText(tell.name, TextEncode(TEXT_GOLD, {{TEXT_NUM1, gold}}));
        seer.Send(tell);
        seer.Send(ItemOnGroundMsg{.agent = coins.id});
    };
    lying.onPickUp = [=](GamePlayer & finder, GameAgent & coins) {
        GameSetGold(finder, GameGetInventory(finder).gold + gold);
        finder.instance->Broadcast(ItemPickedUpMsg{.agent = coins.id, .taker = finder.agent});
        GameRemoveAgent(*finder.instance, coins.id);
    };
    GameAddAgent(*player.instance, lying);
    TellLaid(player);
}

// A friend's step into a gate takes all along, and the land may end behind them. In towns one leaves it to others.
void GameReturnDroppedItems(GameInstance & instance) {
    if (GameIsOutpost(instance.place.map)) return;
    std::vector<const GameAgent *> laid;
    for (const auto & [id, agent] : GameGetWorld(instance).agents)
        if (!agent.droppedBy.empty() && !GameIsPartyHere(instance, agent.droppedBy)) laid.push_back(&agent);
    PeerGame & game = *GetPeerGame();
    std::set<GamePlayer *> owners;  // who play elsewhere
    for (const GameAgent * lying : laid) {
        GamePlayer * const player = game.Find(lying->droppedBy);
        GameCharacter * const him = player                      ? player->character
                                    : game.findOfflineCharacter ? game.findOfflineCharacter(lying->droppedBy)
                                                                : nullptr;
        if (!him) continue;
        lying->returnToOwner(*him);
        if (player && player->hasLoadedMap && !player->isObserver) owners.insert(player);
        GameRemoveAgent(instance, lying->id);
    }
    for (GamePlayer * player : owners) {
        GameSendSystemText(
            *player,
            "Your party has left the location, so you get back the items that you had dropped there.");
        GameGiveKept(*player);
    }
}
void GameRenameDropOwner(PeerGame & game, const std::u16string & previous, const std::u16string & name) {
    for (GameInstance & instance : game.Instances())
        for (auto & [id, agent] : GameGetWorld(instance).agents)
            if (agent.droppedBy == previous) agent.droppedBy = name;
}

static const GameHandler HANDLERS[] = {GameHandles<OnDrop>(), GameHandles<OnDropGold>()};

static void DoItem(GamePlayer & player, const std::string & arguments) {
    u32 def = GAME_ITEM_NONE, quantity = 1;
    std::sscanf(arguments.c_str(), "%u %u", &def, &quantity);
    const u32 most = GameItemFlags(def) & STACK ? 250 : 1;
    if (def && def < GAME_ITEM_DEFS)
        GameGiveItem(player, {.def = def, .quantity = std::clamp(quantity, 1u, most)});
}
static void DoGold(GamePlayer & player, const std::string & amount) {
    const std::string present = std::to_string(GameGetInventory(player).gold);
    if (amount.empty()) return GameSendSystemText(player, "You have " + present + " gold.");
    GameSetGold(player, static_cast<u32>(std::clamp(std::atoi(amount.c_str()), 0, 100000)));
}
static const GameCommand COMMANDS[] = {
    {"item", "KIND QUANTITY: gives you this item, 1 to 103", DoItem},
    {"gold", "AMOUNT: sets your gold", DoGold},
};
const PeerTopic PEER_ITCLI = {.handlers = HANDLERS, .commands = COMMANDS, .onDeath = OnDeath};
