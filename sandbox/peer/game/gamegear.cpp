// What things make of who wears them.
#include "qv/const/constchar.h"
#include "qv/const/constskill.h"
#include "qv/state/msg/chcli.h"
#include "sandbox/peer/game/gamehero.h"
#include "sandbox/peer/game/gameitems.h"
#include "sandbox/peer/game/gameskills.h"
#include <algorithm>

static constexpr struct {
    ItemType type;
    u32 intervalMs;
    f32 range;      // 0: as far as an arm reaches
    u32 missile;    // GameEffect
    u32 attribute;  // that strengthens its blows; ATTRIBUTES: none does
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

// What each rank of an attribute adds to a player or a hero who has learned it.
static constexpr struct {
    u32 attribute;
    ItemModifier aRank;
} GROWTH[] = {
    {0, {GAME_MODIFIER_ARMOUR, 2}},  {5, {GAME_MODIFIER_HEALTH, 4}},  {9, {GAME_MODIFIER_ENERGY, 1}},
    {13, {GAME_MODIFIER_HEALTH, 4}}, {21, {GAME_MODIFIER_ENERGY, 1}}, {26, {GAME_MODIFIER_ARMOUR, 2}},
    {30, {GAME_MODIFIER_ENERGY, 1}}, {34, {GAME_MODIFIER_HEALTH, 4}}, {38, {GAME_MODIFIER_ENERGY, 1}},
};

// What upgrades of things for matches do, by their rows (ConstItemPvpGetUnlock).
static constexpr ItemModifier OF_MATCHES[] = {
    {},
    {GAME_MODIFIER_MORE_DAMAGE, 8},
    {GAME_MODIFIER_MORE_DAMAGE, 5},
    {GAME_MODIFIER_HEALTH, 10},
    {GAME_MODIFIER_ENERGY, 3},
    {GAME_MODIFIER_HEALTH, 20},
    {GAME_MODIFIER_MORE_DAMAGE, 10},
    {GAME_MODIFIER_MORE_DAMAGE, 10},
    {GAME_MODIFIER_ARMOUR, 5},
    {GAME_MODIFIER_ARMOUR, 8},
    {GAME_MODIFIER_ARMOUR, 5},
    {GAME_MODIFIER_ENERGY, 2},
};

static GameWeapon ArmsOf(u32 type, u32 * attribute) {
    GameWeapon arms = {.type = ConstSkillWeaponFromItemType(type)};
    *attribute = ATTRIBUTES;
    for (const auto & weapon : WEAPONS)
        if (weapon.type == type) {
            *attribute = weapon.attribute;
            arms.intervalMs = weapon.intervalMs;
            arms.projectile = weapon.missile;
            if (weapon.range > 0) arms.range = weapon.range;
        }
    return arms;
}

u32 GameAttacksPerMinute(u32 weapon) {
    constexpr u32 MINUTE_MS = 60000;
    u32 attribute;
    return MINUTE_MS / ArmsOf(weapon, &attribute).intervalMs;
}

GameOutfit GameGetStartingGear(u32 profession) {
    GameOutfit gear;
    for (u32 type = 0; profession && type < STARTERS; ++type) {
        u32 color = 0;
        const u32 def =
            GameFindItemDef(ConstItemGetStarter(1, profession, static_cast<ConstStarterType>(type), &color));
        const u32 slot = ItemCliTypeGetEquipSlot(GameItemType(def));
        if (def && slot < ITEM_EQUIP_SLOTS) gear.push_back({.def = def, .color = color, .worn = slot});
    }
    return gear;
}

void GameArm(GameInstance & instance, GameAgent & agent, const GameOutfit & outfit) {
    constexpr u32 ENERGY = 25, PERCENT = 100, A_RANK = 3, MADE_FOR_HIM = 20;
    const auto held = std::ranges::find(outfit, u32{EQUIP_MAIN_HAND}, &GameItem::worn);
    const u32 main = held == outfit.end() ? u32{GAME_ITEM_NONE} : held->def;
    u32 attribute;
    GameWeapon arms = ArmsOf(GameItemType(main), &attribute);
    u32 health = GameMaxHealthAtLevel(agent.level), energy = ENERGY, armour = 0, more = 0;
    const auto add = [&](const ItemModifier & modifier, u32 times = 1) {
        const u32 value = modifier.value * times;
        switch (modifier.kind) {
        case GAME_MODIFIER_ARMOUR: armour += value; break;
        case GAME_MODIFIER_DAMAGE: arms.minDamage = value & 0xFF, arms.maxDamage = value >> 8; break;
        case GAME_MODIFIER_HEALTH: health += value; break;
        case GAME_MODIFIER_ENERGY: energy += value; break;
        case GAME_MODIFIER_MORE_DAMAGE: more += value; break;
        default: break;
        }
    };
    for (const GameItem & thing : outfit) {
        for (const u32 part : {thing.def, thing.upgrade})
            for (const ItemModifier & modifier : GameItemModifiers(part)) add(modifier);
        for (const u16 unlock : thing.unlocks)
            if (unlock < ArrayLength(OF_MATCHES)) add(OF_MATCHES[unlock]);
        if (thing.worn == EQUIP_MAIN_HAND && agent.player && GameIsCustomizedFor(*agent.player, thing))
            more += MADE_FOR_HIM;
    }
    if (GameFindAttributes(agent)) {
        for (const auto & [which, aRank] : GROWTH) add(aRank, GameGetAttributeRank(agent, which));
        more += A_RANK * GameGetAttributeRank(agent, attribute);
    }
    arms.damageFactor += static_cast<f32>(more) / PERCENT;
    if (arms.intervalMs != agent.weapon.intervalMs)
        instance.Broadcast(
            CharAttackIntervalMsg{.agent = agent.id, .seconds = 0.001f * static_cast<f32>(arms.intervalMs)});
    if (arms.type != agent.weapon.type && ConstSkillGet(agent.cast.skill).type == SKILL_TYPE_ATTACK)
        GameStopCast(instance, agent);  // it was begun with the other one
    agent.weapon = arms;
    agent.armour = armour;
    const u32 morale = GameGetMorale(instance, agent.id);
    health = std::max(health * morale / PERCENT, 1u), energy = energy * morale / PERCENT;
    GameSetMaxHealthAndEnergy(instance, agent, health, energy - std::min(agent.maxEnergyPenalty, energy - 1));
}
