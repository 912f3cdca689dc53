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
    TextId name;
    u32 file;
    ItemType type;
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
constexpr ItemDef MakeBook(u32 name, u32 file, u32 book) {
    return {.name = TextId{name}, .file = file, .type = ITEM_TYPE_USABLE, .flags = ITEM_USABLE, .book = book};
}
constexpr ItemDef MakePage(u32 name, u32 file, u32 page) {
    return {.name = TextId{name}, .file = file, .type = ITEM_TYPE_COIN, .value = 1, .bookPage = page};
}
constexpr ItemDef MakeRune(u32 nameText, ItemModifier modifier, u8 profession = CHAR_PROFESSIONS) {
    return {.name = TextId{nameText},
            .file = ITEM_ICON_RUNE,
            .type = ITEM_TYPE_UPGRADE,
            .flags = ITEM_USABLE,
            .value = 60,
            .upgradeTarget = UPGRADE_TARGET_ARMOUR,
            .modifiers = {modifier},
            .profession = profession};
}
constexpr ItemDef MakeMaterial(u32 element, u32 file, u32 value) {  // named after its element
    return {.name = TEXT_NONE,
            .file = file,
            .type = ITEM_TYPE_MATERIAL,
            .flags = ITEM_STACKABLE,
            .value = value,
            .element = element};
}
constexpr ItemDef MakeScroll(u32 nameText, u16 heals, u32 value) {
    return {.name = TextId{nameText},
            .file = ITEM_ICON_SCROLL,
            .type = ITEM_TYPE_SCROLL,
            .flags = ITEM_STACKABLE | ITEM_USABLE,
            .value = value,
            .modifiers = {{{GAME_MODIFIER_HEALS, heals}}}};
}
constexpr ItemDef MakeCuriosity(u32 nameText, u32 file, u32 value) {  // can only be traded
    return {.name = TextId{nameText},
            .file = file,
            .type = static_cast<ItemType>(TRADER_COLLECTIBLES),
            .value = value};
}
constexpr u32 WEARABLE = ITEM_COMPOSITE | ITEM_DYEABLE, STACKABLE = ITEM_STACKABLE, USABLE = ITEM_USABLE;

constexpr ItemModifier ArmourModifier(u16 value) { return {GAME_MODIFIER_ARMOUR, value}; }
constexpr ItemModifier DamageModifier(u16 low, u16 high) {
    return {GAME_MODIFIER_DAMAGE, static_cast<u16>(low | high << 8)};
}
constexpr ItemModifier HealthModifier(u16 value) { return {GAME_MODIFIER_HEALTH, value}; }
constexpr ItemModifier EnergyModifier(u16 value) { return {GAME_MODIFIER_ENERGY, value}; }
constexpr ItemModifier BagSizeModifier(u16 value) { return {GAME_MODIFIER_BAG_SIZE, value}; }

enum Costume : u32 {  // composites; each is followed by that of the headgear
    ROBE = 200,
    LEATHER = 202,
    PLATE = 204,
};
// Sold in the store.
constexpr ItemDef MakeShopClothes(u32 nameText, bool isForHead = false, Costume costume = ROBE) {
    return {.name = TextId{nameText},
            .file = costume + u32{isForHead},  // the headgear follows its costume
            .type = isForHead ? ITEM_TYPE_COSTUME_HEAD : ITEM_TYPE_COSTUME,
            .flags = WEARABLE};
}
constexpr ItemDef MakeArmour(u32 nameText, u32 file, ItemType type, u16 armour) {  // for one profession
    return {.name = TextId{nameText},
            .file = file,
            .type = type,
            .flags = WEARABLE,
            .value = 20,
            .modifiers = {ArmourModifier(armour)}};
}
constexpr ItemDef ITEM_DEFS[GAME_ITEM_DEFS] = {
    {},
    {TextId{26230},
     ITEM_ICON_BACKPACK,
     ITEM_TYPE_BAG,
     0,
     0,
     ITEM_ELEMENTS,
     ITEM_USAGE_NONE,
     ITEM_TYPES,
     {BagSizeModifier(20)}},
    {TextId{26231},
     ITEM_ICON_BELT_POUCH,
     ITEM_TYPE_BAG,
     0,
     0,
     ITEM_ELEMENTS,
     ITEM_USAGE_NONE,
     ITEM_TYPES,
     {BagSizeModifier(5)}},
    {TextId{26232},
     ITEM_ICON_BAG,
     ITEM_TYPE_BAG,
     0,
     50,
     ITEM_ELEMENTS,
     ITEM_USAGE_NONE,
     ITEM_TYPES,
     {BagSizeModifier(10)}},
    {TextId{26233},
     127,
     ITEM_TYPE_SWORD,
     WEARABLE,
     40,
     ITEM_ELEMENTS,
     ITEM_USAGE_NONE,
     ITEM_TYPES,
     {DamageModifier(8, 14)}},
    {TextId{26234},
     124,
     ITEM_TYPE_SHIELD,
     WEARABLE,
     30,
     ITEM_ELEMENTS,
     ITEM_USAGE_NONE,
     ITEM_TYPES,
     {ArmourModifier(8)}},
    {TextId{26235},
     105,
     ITEM_TYPE_BOW,
     WEARABLE | ITEM_TWO_HANDED,
     60,
     ITEM_ELEMENTS,
     ITEM_USAGE_NONE,
     ITEM_TYPES,
     {DamageModifier(10, 18)}},
    {TextId{26236},
     115,
     ITEM_TYPE_HAMMER,
     WEARABLE | ITEM_TWO_HANDED,
     55,
     ITEM_ELEMENTS,
     ITEM_USAGE_NONE,
     ITEM_TYPES,
     {DamageModifier(14, 24)}},
    {TextId{26237},
     1,
     ITEM_TYPE_CHEST,
     WEARABLE,
     20,
     ITEM_ELEMENTS,
     ITEM_USAGE_NONE,
     ITEM_TYPES,
     {ArmourModifier(15)}},
    {TextId{26238},
     2,
     ITEM_TYPE_LEGS,
     WEARABLE,
     15,
     ITEM_ELEMENTS,
     ITEM_USAGE_NONE,
     ITEM_TYPES,
     {ArmourModifier(12)}},
    {TextId{26239},
     3,
     ITEM_TYPE_BOOTS,
     WEARABLE,
     8,
     ITEM_ELEMENTS,
     ITEM_USAGE_NONE,
     ITEM_TYPES,
     {ArmourModifier(6)}},
    {TextId{26240},
     4,
     ITEM_TYPE_GLOVES,
     WEARABLE,
     8,
     ITEM_ELEMENTS,
     ITEM_USAGE_NONE,
     ITEM_TYPES,
     {ArmourModifier(6)}},
    {TextId{26241},
     5,
     ITEM_TYPE_HELM,
     WEARABLE,
     8,
     ITEM_ELEMENTS,
     ITEM_USAGE_NONE,
     ITEM_TYPES,
     {ArmourModifier(6)}},
    {TextId{26242},
     6,
     ITEM_TYPE_CHEST,
     WEARABLE,
     90,
     ITEM_ELEMENTS,
     ITEM_USAGE_NONE,
     ITEM_TYPES,
     {ArmourModifier(30)}},
    {TextId{26243},
     10,
     ITEM_TYPE_HELM,
     WEARABLE,
     45,
     ITEM_ELEMENTS,
     ITEM_USAGE_NONE,
     ITEM_TYPES,
     {ArmourModifier(12)}},
    {TextId{26244},
     ITEM_ICON_POTION,
     ITEM_TYPE_USABLE,
     STACKABLE | USABLE,
     12,
     ITEM_ELEMENTS,
     ITEM_USAGE_NONE,
     ITEM_TYPES,
     {{{GAME_MODIFIER_HEALS, 120}}}},
    {TextId{26245},
     ITEM_ICON_BREAD,
     ITEM_TYPE_USABLE,
     STACKABLE | USABLE,
     2,
     ITEM_ELEMENTS,
     ITEM_USAGE_NONE,
     ITEM_TYPES,
     {{{GAME_MODIFIER_HEALS, 30}}}},
    {TextId{26246}, ITEM_ICON_DYE, ITEM_TYPE_DYE, STACKABLE | USABLE | ITEM_DYEABLE, 25},
    MakeMaterial(0, ITEM_ICON_IRON, 3),
    MakeMaterial(1, ITEM_ICON_CLOTH, 3),
    MakeMaterial(2, ITEM_ICON_WOOD, 2),
    {TextId{26250}, ITEM_ICON_SALVAGE_KIT, ITEM_TYPE_TOOL, USABLE, 100, ITEM_ELEMENTS, ITEM_USAGE_SALVAGE},
    {TextId{26251},
     ITEM_ICON_HILT,
     ITEM_TYPE_UPGRADE,
     USABLE,
     150,
     ITEM_ELEMENTS,
     ITEM_USAGE_NONE,
     ITEM_TYPE_SWORD,
     {{{GAME_MODIFIER_MORE_DAMAGE, 15}}}},
    {TextId{26252}, ITEM_ICON_KEY, ITEM_TYPE_KEY, STACKABLE, 5},
    {TextId{26253}, 200, ITEM_TYPE_COSTUME, WEARABLE, 0},
    {TextId{26254}, 201, ITEM_TYPE_COSTUME_HEAD, WEARABLE, 0},
    {TextId{26255},
     7,
     ITEM_TYPE_LEGS,
     WEARABLE,
     60,
     ITEM_ELEMENTS,
     ITEM_USAGE_NONE,
     ITEM_TYPES,
     {ArmourModifier(26)}},
    {TextId{26256},
     8,
     ITEM_TYPE_BOOTS,
     WEARABLE,
     18,
     ITEM_ELEMENTS,
     ITEM_USAGE_NONE,
     ITEM_TYPES,
     {ArmourModifier(14)}},
    {TextId{26257},
     9,
     ITEM_TYPE_GLOVES,
     WEARABLE,
     18,
     ITEM_ELEMENTS,
     ITEM_USAGE_NONE,
     ITEM_TYPES,
     {ArmourModifier(14)}},
    {TextId{26258},
     11,
     ITEM_TYPE_CHEST,
     WEARABLE,
     20,
     ITEM_ELEMENTS,
     ITEM_USAGE_NONE,
     ITEM_TYPES,
     {ArmourModifier(10)}},
    {TextId{26259},
     12,
     ITEM_TYPE_LEGS,
     WEARABLE,
     15,
     ITEM_ELEMENTS,
     ITEM_USAGE_NONE,
     ITEM_TYPES,
     {ArmourModifier(8)}},
    {TextId{26260},
     13,
     ITEM_TYPE_BOOTS,
     WEARABLE,
     8,
     ITEM_ELEMENTS,
     ITEM_USAGE_NONE,
     ITEM_TYPES,
     {ArmourModifier(4)}},
    {TextId{26261},
     14,
     ITEM_TYPE_GLOVES,
     WEARABLE,
     8,
     ITEM_ELEMENTS,
     ITEM_USAGE_NONE,
     ITEM_TYPES,
     {ArmourModifier(4)}},
    {TextId{26262},
     122,
     ITEM_TYPE_WAND,
     WEARABLE,
     30,
     ITEM_ELEMENTS,
     ITEM_USAGE_NONE,
     ITEM_TYPES,
     {DamageModifier(7, 11)}},
    {TextId{26263},
     126,
     ITEM_TYPE_STAFF,
     WEARABLE | ITEM_TWO_HANDED,
     45,
     ITEM_ELEMENTS,
     ITEM_USAGE_NONE,
     ITEM_TYPES,
     {DamageModifier(8, 14)}},
    {TextId{26264},
     132,
     ITEM_TYPE_DAGGERS,
     WEARABLE | ITEM_TWO_HANDED,
     50,
     ITEM_ELEMENTS,
     ITEM_USAGE_NONE,
     ITEM_TYPES,
     {DamageModifier(6, 12)}},
    {TextId{26265},
     135,
     ITEM_TYPE_SCYTHE,
     WEARABLE | ITEM_TWO_HANDED,
     60,
     ITEM_ELEMENTS,
     ITEM_USAGE_NONE,
     ITEM_TYPES,
     {DamageModifier(9, 26)}},
    {TextId{26266},
     136,
     ITEM_TYPE_SPEAR,
     WEARABLE,
     45,
     ITEM_ELEMENTS,
     ITEM_USAGE_NONE,
     ITEM_TYPES,
     {DamageModifier(10, 18)}},
    {TextId{27151}, ITEM_ICON_TOME, ITEM_TYPE_USABLE, USABLE, 200},
    MakeBook(27440, BOOK_ITEM_BOOK, 0),
    MakeBook(27441, BOOK_ITEM_SCROLL, 1),
    MakeBook(27442, BOOK_ITEM_ALBUM, 2),
    MakeBook(27443, BOOK_ITEM_LETTER, 3),
    MakePage(27444, BOOK_ITEM_LEAF, 1001),
    MakePage(27445, BOOK_ITEM_LEAF, 1002),
    MakePage(27446, BOOK_ITEM_LEAF, 1003),
    MakePage(27447, BOOK_ITEM_LEAF, 1010),
    MakePage(27448, BOOK_ITEM_FERN, 1020),
    MakePage(27449, BOOK_ITEM_SHELL, 1021),
    MakePage(27450, BOOK_ITEM_FEATHER, 1022),
    {TextId{26267},
     ITEM_ICON_LINING,
     ITEM_TYPE_UPGRADE,
     USABLE,
     80,
     ITEM_ELEMENTS,
     ITEM_USAGE_NONE,
     0,
     {ArmourModifier(12)}},
    {TextId{26268}, ITEM_ICON_FIRE_POT, ITEM_TYPE_TARGET, STACKABLE | USABLE, 15},
    MakeRune(25447, HealthModifier(20)),
    MakeRune(25448, EnergyModifier(3), PROFESSION_LAMPBEARER),
    MakeRune(25449, ArmourModifier(10), PROFESSION_SHIELDSWORN),
    MakeRune(25450, EnergyModifier(3), PROFESSION_ASHREADER),
    {TextId{26269},
     15,
     ITEM_TYPE_HELM,
     WEARABLE,
     8,
     ITEM_ELEMENTS,
     ITEM_USAGE_NONE,
     ITEM_TYPES,
     {ArmourModifier(4)}},
    MakeShopClothes(26719),
    MakeShopClothes(26721, true),
    MakeShopClothes(26724, false, LEATHER),
    MakeShopClothes(26725, true, LEATHER),
    MakeShopClothes(26727, false, PLATE),
    MakeShopClothes(26728, true, PLATE),
    MakeShopClothes(26730),
    MakeShopClothes(26731, true),
    MakeShopClothes(26733),
    MakeShopClothes(26734),
    MakeShopClothes(26735),
    MakeShopClothes(26746, false, LEATHER),
    MakeShopClothes(26747, true, LEATHER),
    MakeShopClothes(26749, false, LEATHER),
    MakeShopClothes(26750, true, LEATHER),
    MakeShopClothes(26752),
    MakeShopClothes(26753, true),
    MakeMaterial(4, ITEM_ICON_STEEL, 6),
    MakeMaterial(20, ITEM_ICON_GLASS, 4),
    MakeMaterial(24, ITEM_ICON_CANDLE, 4),
    MakeMaterial(26, ITEM_ICON_AMBER, 45),
    {.name = TextId{26270},
     .file = 127,
     .type = ITEM_TYPE_SWORD,
     .flags = WEARABLE,
     .value = 60,
     .modifiers = {DamageModifier(9, 15)},
     .formula = 0},
    {.name = TextId{26271},
     .file = 126,
     .type = ITEM_TYPE_STAFF,
     .flags = WEARABLE | ITEM_TWO_HANDED | ITEM_CRAFTED_SINGLY | ITEM_IS_PROTECTED,
     .value = 120,
     .modifiers = {DamageModifier(9, 16), EnergyModifier(5)},
     .formula = 1},
    MakeScroll(26272, 60, 6),
    MakeScroll(26273, 300, 25),
    MakeCuriosity(26274, ITEM_ICON_BOTTLED_SHIP, 35),
    MakeCuriosity(26275, ITEM_ICON_WHALE_TOOTH, 20),
    MakeCuriosity(26276, ITEM_ICON_MUSIC_BOX, 50),
    MakeArmour(26277, 20, ITEM_TYPE_CHEST, 10),
    MakeArmour(26278, 21, ITEM_TYPE_HELM, 8),
    MakeArmour(26279, 25, ITEM_TYPE_CHEST, 10),
    MakeArmour(26280, 26, ITEM_TYPE_LEGS, 8),
    MakeArmour(26281, 27, ITEM_TYPE_HELM, 8),
    MakeArmour(26282, 30, ITEM_TYPE_CHEST, 10),
    MakeArmour(26283, 31, ITEM_TYPE_HELM, 8),
    MakeArmour(26284, 35, ITEM_TYPE_CHEST, 10),
    MakeArmour(26285, 36, ITEM_TYPE_HELM, 8),
    MakeArmour(26286, 40, ITEM_TYPE_CHEST, 15),
    MakeArmour(26287, 41, ITEM_TYPE_HELM, 12),
    MakeArmour(26288, 45, ITEM_TYPE_CHEST, 30),
    MakeArmour(26289, 60, ITEM_TYPE_CHEST, 15),
    MakeArmour(26291, 61, ITEM_TYPE_HELM, 12),
    MakeArmour(26292, 65, ITEM_TYPE_CHEST, 10),
    MakeArmour(26293, 66, ITEM_TYPE_LEGS, 8),
    MakeArmour(26294, 67, ITEM_TYPE_HELM, 8),
    MakeArmour(26295, 37, ITEM_TYPE_LEGS, 8),
    MakeArmour(26296, 46, ITEM_TYPE_HELM, 12),
};

}  // namespace

u32 GameItemType(u32 def) { return def < GAME_ITEM_DEFS ? ITEM_DEFS[def].type : ITEM_TYPES; }
u32 GameFindItemDef(u32 composite) {
    for (u32 def = 1; def < GAME_ITEM_DEFS; ++def)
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
u32 GameItemFlags(u32 def) { return def < GAME_ITEM_DEFS ? GetItemDefFlags(ITEM_DEFS[def]) : 0; }
u32 GameItemValue(u32 def) { return def < GAME_ITEM_DEFS ? ITEM_DEFS[def].value : 0; }
u32 GameItemValue(const GameItem & item) {
    return (item.isPvp ? 0 : GameItemValue(item.def)) + GameItemValue(item.upgradeDef);
}
u32 GameItemComposite(u32 def) {
    return def < GAME_ITEM_DEFS && ITEM_DEFS[def].flags & ITEM_COMPOSITE ? ITEM_DEFS[def].file : 0;
}
std::span<const ItemModifier> GameItemModifiers(u32 def) {
    return ITEM_DEFS[def < GAME_ITEM_DEFS ? def : u32{GAME_ITEM_NONE}].modifiers;
}
u32 GameItemBook(u32 def) { return def < GAME_ITEM_DEFS ? ITEM_DEFS[def].book : u32{GAME_NO_BOOK}; }
u32 GameItemBookPageId(u32 def) { return def < GAME_ITEM_DEFS ? ITEM_DEFS[def].bookPage : 0; }
u32 GameItemElement(u32 def) { return def < GAME_ITEM_DEFS ? ITEM_DEFS[def].element : ITEM_ELEMENTS; }

// The same formula is used for crafting and salvaging.
u32 GameItemFormula(u32 def) {
    constexpr u32 FORMULA_WEAPON = 2, FORMULA_ARMOUR = 3;
    if (def < GAME_ITEM_DEFS && ITEM_DEFS[def].formula != ITEM_NO_FORMULA) return ITEM_DEFS[def].formula;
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
    const ItemDef & def = ITEM_DEFS[item.def < GAME_ITEM_DEFS ? item.def : 0];
    if (def.element < ITEM_ELEMENTS) return TextEncode(ConstItemGetElement(def.element).nameText);
    if (def.type != ITEM_TYPE_DYE || !item.color) return TextEncode(def.name);
    return TextEncode(TEXT_DYE_OF, {{TEXT_CODED1, TextEncode(ConstItemColorGet(item.color).nameText)}});
}
u32 GameItemUsage(u32 def) { return def < GAME_ITEM_DEFS ? ITEM_DEFS[def].usage : u32{ITEM_USAGE_NONE}; }
u32 GameItemUpgradeTarget(u32 def) {
    return def < GAME_ITEM_DEFS ? ITEM_DEFS[def].upgradeTarget : u32{ITEM_TYPES};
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
    const ItemDef & def = ITEM_DEFS[item.def < GAME_ITEM_DEFS ? item.def : 0];
    constexpr u16 MODIFIER_UNLOCK_COST = 614;
    constexpr ItemModifier MODIFIER_CUSTOMIZED = {43, 20};  // extra damage in percent
    constexpr u16 MODIFIER_PVP_UNLOCK = 44, MODIFIER_UPGRADE_NAME = 45;
    constexpr u16 MODIFIER_BOOK = 647, MODIFIER_PAGES = 648, MODIFIER_MORE_PAGES = 649;  // one bit per page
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
        for (const ItemModifier & modifier : ITEM_DEFS[partDef < GAME_ITEM_DEFS ? partDef : 0].modifiers)
            AddModifier(&msg, modifier);
    if (item.upgradeDef && item.upgradeDef < GAME_ITEM_DEFS)
        AddModifier(&msg, {MODIFIER_UPGRADE_NAME, static_cast<u16>(ITEM_DEFS[item.upgradeDef].name)});
    if (msg.flags & ITEM_IS_WEAPON)
        AddModifier(&msg, {GAME_MODIFIER_ATTACKS, static_cast<u16>(GameAttacksPerMinute(def.type))});
    if (item.unlockCost)
        msg.modifiers.items[msg.modifiers.count++] = {MODIFIER_UNLOCK_COST,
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
            if (unlock) msg.modifiers.items[msg.modifiers.count++] = {MODIFIER_PVP_UNLOCK, unlock};
    if (GameIsCustomizedFor(player, item)) msg.modifiers.items[msg.modifiers.count++] = MODIFIER_CUSTOMIZED;
    if (def.book != GAME_NO_BOOK)
        for (const ItemModifier & modifier : {ItemModifier{MODIFIER_BOOK, static_cast<u16>(def.book)},
                                              {MODIFIER_PAGES, static_cast<u16>(item.color)},
                                              {MODIFIER_MORE_PAGES, static_cast<u16>(item.color >> 16)}})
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
    const u32 maxQuantity = GameItemFlags(def) & STACKABLE ? MAX_ITEM_STACK : 1;
    if (def && def < GAME_ITEM_DEFS)
        GameGiveItem(player, {.def = def, .quantity = std::clamp(quantity, 1u, maxQuantity)});
}
static void RunGoldCommand(GamePlayer & player, const std::string & amount) {
    const std::string currentGold = std::to_string(GameGetInventory(player).gold);
    if (amount.empty()) return GameSendSystemText(player, "You have " + currentGold + " gold.");
    GameSetGold(player, static_cast<u32>(std::clamp(std::atoi(amount.c_str()), 0, 100000)));
}
static const GameCommand COMMANDS[] = {
    {"item", "KIND QUANTITY: gives you this item, 1 to 103", RunItemCommand},
    {"gold", "AMOUNT: sets your gold", RunGoldCommand},
};
const PeerTopic PEER_ITCLI = {.handlers = HANDLERS, .commands = COMMANDS, .onDeath = OnDeath};
