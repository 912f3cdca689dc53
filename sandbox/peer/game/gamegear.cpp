// What things make of who wears them.
#include "qv/const/constchar.h"
#include "qv/const/constskill.h"
#include "qv/state/msg/chcli.h"
#include "sandbox/peer/game/gameitems.h"
#include "sandbox/peer/game/gameskills.h"
#include <algorithm>

static constexpr struct {
    ItemType type;
    u32 intervalMs;
    f32 range;    // 0: as far as an arm reaches
    u32 missile;  // GameEffect
} WEAPONS[] = {
    {ITEM_TYPE_BOW, 2000, 900, GAME_EFFECT_ARROW},
    {ITEM_TYPE_WAND, 1750, 800, GAME_EFFECT_FIREBALL},
    {ITEM_TYPE_STAFF, 1750, 800, GAME_EFFECT_FIREBALL},
    {ITEM_TYPE_SPEAR, 1500, 700, GAME_EFFECT_ARROW},
    {ITEM_TYPE_HAMMER, 1750, 0, 0},
    {ITEM_TYPE_SCYTHE, 1500, 0, 0},
};

static GameArms ArmsOf(u32 type) {
    GameArms arms = {.weapon = ConstSkillWeaponOfItem(type)};
    for (const auto & weapon : WEAPONS)
        if (weapon.type == type) {
            arms.intervalMs = weapon.intervalMs;
            arms.missile = weapon.missile;
            if (weapon.range > 0) arms.range = weapon.range;
        }
    return arms;
}

GameOutfit GameFirstGear(u32 profession) {
    GameOutfit gear;
    for (u32 type = 0; profession && type < STARTERS; ++type) {
        u32 color = 0;
        const u32 def =
            GameThingOf(ConstItemGetStarter(1, profession, static_cast<ConstStarterType>(type), &color));
        const u32 slot = ItemCliTypeGetEquipSlot(GameThingType(def));
        if (def && slot < ITEM_EQUIP_SLOTS) gear.push_back({.def = def, .color = color, .worn = slot});
    }
    return gear;
}

void GameArm(GameInstance & instance, GameAgent & agent, const GameOutfit & outfit) {
    constexpr u32 ENERGY = 25, PERCENT = 100;
    const auto held = std::ranges::find(outfit, u32{EQUIP_MAIN_HAND}, &GameThing::worn);
    const u32 main = held == outfit.end() ? u32{GAME_ITEM_NONE} : held->def;
    GameArms arms = ArmsOf(GameThingType(main));
    u32 health = GameHealthAt(agent.level), energy = ENERGY, armour = 0, more = 0;
    for (const GameThing & thing : outfit)
        for (const u32 part : {thing.def, thing.upgrade})
            for (const ItemModifier & modifier : GameThingModifiers(part)) switch (modifier.kind) {
                case GAME_MODIFIER_ARMOUR: armour += modifier.value; break;
                case GAME_MODIFIER_DAMAGE:
                    arms.low = modifier.value & 0xFF, arms.high = modifier.value >> 8;
                    break;
                case GAME_MODIFIER_HEALTH: health += modifier.value; break;
                case GAME_MODIFIER_ENERGY: energy += modifier.value; break;
                case GAME_MODIFIER_MORE_DAMAGE: more += modifier.value; break;
                default: break;
                }
    arms.low += arms.low * more / PERCENT, arms.high += arms.high * more / PERCENT;
    if (arms.intervalMs != agent.arms.intervalMs)
        instance.SendInside(
            CharTellAttackInterval{.agent = agent.id, .seconds = 0.001f * static_cast<f32>(arms.intervalMs)});
    agent.arms = arms;
    agent.armour = armour;
    const u32 morale = GameMoraleOf(instance, agent.id);
    health = std::max(health * morale / PERCENT, 1u), energy = energy * morale / PERCENT;
    GameSetMost(instance, agent, health, energy - std::min(agent.strain, energy - 1));
}
