// The effects of equipment on health, energy, armour and damage.
#include "qv/const/constchar.h"
#include "qv/const/constskill.h"
#include "qv/state/msg/chcli.h"
#include "sandbox/peer/game/combat/gameskills.h"
#include "sandbox/peer/game/growth/gamegrowth.h"
#include "sandbox/peer/game/item/gameitems.h"
#include <algorithm>

static constexpr struct {
    ItemType itemType;
    u32 intervalMs;
    f32 range;       // 0: melee
    u32 projectile;  // GameEffect
    u32 attribute;   // increases the damage; ATTRIBUTES: none
} WEAPONS[] = {
    {ITEM_TYPE_BOW, 2000, 900, GAME_EFFECT_ARROW, 6},
    {ITEM_TYPE_WAND, 1750, 800, GAME_EFFECT_FIREBALL, ATTRIBUTES},
    {ITEM_TYPE_STAFF, 1750, 800, GAME_EFFECT_FIREBALL, ATTRIBUTES},
    {ITEM_TYPE_SPEAR, 1500, 700, GAME_EFFECT_GLEAM, 35},
    {ITEM_TYPE_HAMMER, 1750, 0, 0, 2},
    {ITEM_TYPE_SCYTHE, 1500, 0, 0, 39},
    {ITEM_TYPE_SWORD, 1330, 0, 0, 1},
    {ITEM_TYPE_AXE, 1330, 0, 0, 1},
    {ITEM_TYPE_DAGGERS, 1330, 0, 0, 27},
};

// Bonuses per attribute rank, for players and heroes.
static constexpr struct {
    u32 attribute;
    ItemModifier perRank;
} ATTRIBUTE_BONUSES[] = {
    {0, {ITEM_MODIFIER_ARMOUR, 2}},  {5, {ITEM_MODIFIER_HEALTH, 4}},  {9, {ITEM_MODIFIER_ENERGY, 1}},
    {13, {ITEM_MODIFIER_HEALTH, 4}}, {21, {ITEM_MODIFIER_ENERGY, 1}}, {26, {ITEM_MODIFIER_ARMOUR, 2}},
    {30, {ITEM_MODIFIER_ENERGY, 1}}, {34, {ITEM_MODIFIER_HEALTH, 4}}, {38, {ITEM_MODIFIER_ENERGY, 1}},
};

// Effects of PvP upgrades, by row of ConstItemPvpGetUnlock.
static constexpr ItemModifier PVP_UPGRADES[] = {
    {},
    {ITEM_MODIFIER_MORE_DAMAGE, 8},
    {ITEM_MODIFIER_MORE_DAMAGE, 5},
    {ITEM_MODIFIER_HEALTH, 10},
    {ITEM_MODIFIER_ENERGY, 3},
    {ITEM_MODIFIER_HEALTH, 20},
    {ITEM_MODIFIER_MORE_DAMAGE, 10},
    {ITEM_MODIFIER_MORE_DAMAGE, 10},
    {ITEM_MODIFIER_ARMOUR, 5},
    {ITEM_MODIFIER_ARMOUR, 8},
    {ITEM_MODIFIER_ARMOUR, 5},
    {ITEM_MODIFIER_ENERGY, 2},
};
ItemModifier GameGetPvpUpgradeEffect(u32 unlockId) {
    return unlockId < ArrayLength(PVP_UPGRADES) ? PVP_UPGRADES[unlockId] : ItemModifier{};
}

static GameWeapon MakeWeapon(u32 itemType, u32 * attribute) {
    GameWeapon weapon = {.type = ConstSkillWeaponFromItemType(itemType)};
    *attribute = ATTRIBUTES;  // none
    for (const auto & weaponData : WEAPONS)
        if (weaponData.itemType == itemType) {
            *attribute = weaponData.attribute;
            weapon.intervalMs = weaponData.intervalMs;
            weapon.projectile = weaponData.projectile;
            if (weaponData.range > 0) weapon.range = weaponData.range;
        }
    return weapon;
}

u32 GameAttacksPerMinute(u32 itemType) {
    constexpr u32 MINUTE_MS = 60000;
    u32 unusedAttribute;
    return MINUTE_MS / MakeWeapon(itemType, &unusedAttribute).intervalMs;
}

GameOutfit GameGetStarterEquipment(u32 profession) {
    constexpr u32 CHAPTER = 1;
    GameOutfit outfit;
    for (u32 type = 0; profession && type < STARTERS; ++type) {
        u32 color = 0;
        const u32 def = GameFindItemDef(
            ConstItemGetStarter(CHAPTER, profession, static_cast<ConstStarterType>(type), &color));
        const u32 slot = ItemCliTypeGetEquipSlot(GameItemType(def));
        if (def && slot < ITEM_EQUIP_SLOTS) outfit.push_back({.def = def, .color = color, .equipSlot = slot});
    }
    return outfit;
}

void GameApplyEquipment(GameInstance & instance, GameAgent & agent, const GameOutfit & outfit) {
    constexpr u32 BASE_ENERGY = 25, PERCENT = 100, DAMAGE_PERCENT_PER_RANK = 3,
                  CUSTOMIZED_DAMAGE_PERCENT = 20;
    const auto mainHandItem = std::ranges::find(outfit, u32{EQUIP_MAIN_HAND}, &GameItem::equipSlot);
    const u32 mainHandDef = mainHandItem == outfit.end() ? u32{GAME_ITEM_NONE} : mainHandItem->def;
    u32 attribute;
    GameWeapon weapon = MakeWeapon(GameItemType(mainHandDef), &attribute);
    u32 maxHealth = GameMaxHealthAtLevel(agent.level), maxEnergy = BASE_ENERGY, armour = 0,
        bonusDamagePercent = 0;
    const auto addModifier = [&](const ItemModifier & modifier, u32 times = 1) {
        const u32 value = modifier.value * times;
        switch (modifier.kind) {
        case ITEM_MODIFIER_ARMOUR: armour += value; break;
        case ITEM_MODIFIER_DAMAGE:
            weapon.minDamage = value & 0xFF;
            weapon.maxDamage = value >> 8;
            break;
        case ITEM_MODIFIER_HEALTH: maxHealth += value; break;
        case ITEM_MODIFIER_ENERGY: maxEnergy += value; break;
        case ITEM_MODIFIER_MORE_DAMAGE: bonusDamagePercent += value; break;
        default: break;
        }
    };
    for (const GameItem & item : outfit) {
        for (const u32 def : {item.def, item.upgradeDef})
            for (const ItemModifier & modifier : GameItemModifiers(def)) addModifier(modifier);
        for (const u16 unlock : item.unlocks) addModifier(GameGetPvpUpgradeEffect(unlock));
        if (item.equipSlot == EQUIP_MAIN_HAND && agent.player && GameIsCustomizedFor(*agent.player, item))
            bonusDamagePercent += CUSTOMIZED_DAMAGE_PERCENT;
    }
    if (GameFindAttributes(agent)) {
        for (const auto & [bonusAttribute, modifierPerRank] : ATTRIBUTE_BONUSES)
            addModifier(modifierPerRank, GameGetAttributeRank(agent, bonusAttribute));
        bonusDamagePercent += DAMAGE_PERCENT_PER_RANK * GameGetAttributeRank(agent, attribute);
    }
    weapon.damageFactor += static_cast<f32>(bonusDamagePercent) / PERCENT;
    if (weapon.intervalMs != agent.weapon.intervalMs)
        instance.Broadcast(CharAttackIntervalMsg{
            .agent = agent.id, .intervalSeconds = 0.001f * static_cast<f32>(weapon.intervalMs)});
    if (weapon.type != agent.weapon.type && ConstSkillGet(agent.cast.skill).type == SKILL_TYPE_ATTACK)
        GameStopCast(instance, agent);  // the skill needs the previous weapon
    agent.weapon = weapon;
    agent.armour = armour;
    const u32 morale = GameGetMorale(instance, agent.id);
    maxHealth = std::max(maxHealth * morale / PERCENT, 1u);
    maxEnergy = maxEnergy * morale / PERCENT;
    GameSetMaxHealthAndEnergy(instance, agent, maxHealth,
                              maxEnergy - std::min(agent.maxEnergyPenalty, maxEnergy - 1));
}
