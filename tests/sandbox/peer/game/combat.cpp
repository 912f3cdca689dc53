// Combat on the game server: damage, skills, death and resurrection, monsters.
#include "qv/const/constchar.h"
#include "qv/const/constskill.h"
#include "qv/state/msg/chcliattrib.h"
#include "qv/state/msg/chclimap.h"
#include "qv/state/msg/chclimove.h"
#include "qv/state/msg/chcliskill.h"
#include "qv/state/msg/chclistat.h"
#include "qv/state/msg/itcli.h"
#include "sandbox/peer/game/combat/gameskills.h"
#include "sandbox/peer/game/gamemap.h"
#include "sandbox/peer/game/growth/gamegrowth.h"
#include "sandbox/peer/game/hero/gamefollow.h"
#include "sandbox/peer/game/hero/gamehero.h"
#include "sandbox/peer/game/item/gameitems.h"
#include "sandbox/peer/game/party/gameparty.h"
#include "tests/sandbox/peer/game/testcombat.h"
#include "tests/sandbox/peer/testplayer.h"

TEST_F(ServerCombatTest, MonsterFightsDiesAndRespawns) {
    auto & agents = GameGetWorld(instance).agents;
    for (auto & [id, agent] : agents) agent.canWander = false;
    u32 wolfId = 0;
    for (auto & [id, agent] : agents)
        if (agent.team == GAME_TEAM_MONSTERS && !wolfId) wolfId = id;
    const usize agentCount = agents.size();
    const Coord2f spawnPoint = agents.at(wolfId).spawnPoint;
    client.Send(CharAttack{.agent = playerAgent.id});  // ignored: the player's own agent
    EXPECT_EQ(playerAgent.order.kind, GameOrder::NONE);
    client.Send(CharAttack{.agent = wolfId});
    for (u32 i = 0; i < 1000 && !agents.at(wolfId).IsDead(); ++i) game.Tick(50);
    EXPECT_TRUE(agents.at(wolfId).IsDead());
    EXPECT_EQ(client.statuses.at(wolfId), u32{CHAR_STATUS_DEAD});
    EXPECT_GT(client.damage, 0);  // the monster has attacked, too
    u32 loot = 0;
    for (auto & [id, agent] : agents)
        if (agent.type == GAME_AGENT_ITEM) loot = id;
    const auto countCarriedItems = [&] {
        u32 total = 0;
        for (const GameItem & item : GameGetInventory(client.player).items) total += item.quantity;
        return total;
    };
    const u32 previousCount = countCarriedItems();
    client.Send(CharPickUp{.agent = loot});
    PassTime(game, 10000);
    EXPECT_EQ(agents.size(), agentCount - 1);  // the dead monster and its loot
    EXPECT_EQ(countCarriedItems(), previousCount + 1);
    GameTeleport(instance, playerAgent, {spawnPoint.x, spawnPoint.y - 2000});
    PassTime(game, 21000);
    EXPECT_EQ(agents.size(), agentCount);

    client.Say(u"/damage 200");
    EXPECT_TRUE(playerAgent.IsDead());
    client.Send(CharMoveTo{.position = {500, 500}});
    EXPECT_FALSE(GameIsWalking(instance, playerAgent));
    PassTime(game, 10000);
    EXPECT_FALSE(playerAgent.IsDead());

    GameKill(instance, playerAgent);
    GameResurrect(instance, playerAgent);  // as if by an ally: the fight continues
    const auto isMonster = [](const auto & entry) { return entry.second.team == GAME_TEAM_MONSTERS; };
    client.Send(CharAttack{.agent = std::ranges::find_if(agents, isMonster)->first});
    PassTime(game, 100);
    EXPECT_TRUE(GameIsWalking(instance, playerAgent));
}

TEST(ServerCombat, MonstersAttackAndGiveUpDistantTargets) {
    constexpr f32 SIGHT_DISTANCE = 300, FAR_DISTANCE = 6000;
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", 6);
    GameInstance & instance = *client.player.instance;
    PassTime(game, 3000);
    EXPECT_EQ(client.damage, 0) << "no monsters near the arrival point";
    const u32 wolfId = AddWolf(client, SIGHT_DISTANCE).id;
    TakeStep(client);
    PassTime(game, 5000);
    EXPECT_GT(client.damage, 0);
    EXPECT_LT(client.GetAgent().health, 1);
    const Coord2f spawnPoint = GameFindAgent(instance, wolfId)->spawnPoint;
    GameTeleport(instance, client.GetAgent(), {spawnPoint.x, spawnPoint.y - FAR_DISTANCE});
    PassTime(game, 30000);
    const GameAgent & returnedWolf = *GameFindAgent(instance, wolfId);
    EXPECT_EQ(returnedWolf.order.kind, GameOrder::NONE);
    EXPECT_LT(std::hypot(GameGetPosition(instance, returnedWolf).x - spawnPoint.x,
                         GameGetPosition(instance, returnedWolf).y - spawnPoint.y),
              100);
    EXPECT_EQ(client.GetAgent().health, 1) << "health regenerates out of combat";
}

TEST_F(ServerCombatTest, EquipmentAndAttributesChangeDamage) {
    constexpr u32 FIRE_BOLT = 7, RANK = 6;
    const auto equip = [&](GameItem item) {
        GameEquip(client.player, GameGiveItem(client.player, item)->id);
    };
    const u32 previousMaxHealth = playerAgent.maxHealth;
    equip({.def = GAME_ITEM_HOOD, .upgradeDef = GAME_ITEM_RUNE_HEARTH});
    EXPECT_EQ(playerAgent.maxHealth, previousMaxHealth + 20);
    EXPECT_EQ(playerAgent.health, 1);

    GameAgent & wolf = AddToughWolf(client, 700);
    const Coord2f previousPosition = GameGetPosition(instance, playerAgent);
    equip({.def = GAME_ITEM_BOW});
    client.Send(CharAttack{.agent = wolf.id});
    PassTime(game, 1800);
    EXPECT_LT(wolf.health, 1) << "in bow range";
    EXPECT_EQ(GameGetPosition(instance, playerAgent).x, previousPosition.x);

    client.character.appearance =
        CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, PROFESSION_STORMCALLER);
    const u32 attribute = ConstSkillGet(FIRE_BOLT).attribute;
    GameSetSkillSlot(client.player, 0, FIRE_BOLT);
    for (u32 i = 0; i < RANK; ++i)
        client.Send(AttribIncrease{.agent = playerAgent.id, .attribute = attribute});
    client.Send(CharCancelAction{});
    wolf.health = 1;
    client.Send(SkillUse{.agent = playerAgent.id, .skill = FIRE_BOLT, .target = wolf.id});
    PassTime(game, 1000);
    EXPECT_EQ(wolf.health, 1) << "projectile is still in the air";
    PassTime(game, 700);
    const SkillValueRange & damageRange = ConstSkillGet(FIRE_BOLT).valueRanges[0];
    const u32 rank = GameFindAttributes(playerAgent)->GetRank(attribute);
    EXPECT_GT(rank, 0u);
    EXPECT_NEAR((1 - wolf.health) * HIGH_HEALTH, SkillScaleValue(rank, damageRange.low, damageRange.high), 1);
}

// The target keeps moving until the impact, and either agent may be gone by then.
TEST(ServerCombat, ProjectileDamagesOnImpact) {
    constexpr struct {
        const char * name;
        void (*event)(GameInstance & instance, TestPlayer & shooter, GameAgent & wolf);
        bool dies;
    } CASES[] = {
        {"nothing", [](GameInstance &, TestPlayer &, GameAgent &) {}, true},
        {"he falls",
         [](GameInstance & instance, TestPlayer & client, GameAgent &) {
             GameKill(instance, client.GetAgent());
         },
         true},
        {"he goes",
         [](GameInstance & instance, TestPlayer & client, GameAgent &) {
             GameRemoveAgent(instance, client.player.agentId);
         },
         false},
        {"it gives up",
         [](GameInstance &, TestPlayer &, GameAgent & wolf) { wolf.isReturningToSpawn = true; }, false},
        {"it has gone",
         [](GameInstance & instance, TestPlayer &, GameAgent & wolf) { GameRemoveAgent(instance, wolf.id); },
         false},
        {"it is healed", [](GameInstance &, TestPlayer &, GameAgent & wolf) { wolf.health = 1; }, false},
    };
    for (const auto & testCase : CASES) {
        PeerGame game;
        game.areMonstersPassive = true;
        TestPlayer shooter(game, u"Maren Tal", 6), other(game, u"Oda Fen", 6);
        GameInstance & instance = *shooter.player.instance;
        GameEquip(shooter.player, GameGiveItem(shooter.player, {.def = GAME_ITEM_STAFF})->id);
        const u32 wolfId = AddWolf(shooter, 700).id;
        GameFindAgent(instance, wolfId)->health = 0.01f;
        GameFindAgent(instance, wolfId)->order = {GameOrder::ATTACK, other.player.agentId};
        PassTime(game, 200);
        const auto projectiles = CollectMessages<CharProjectileMsg>(game, shooter, [&] {
            shooter.Send(CharAttack{.agent = wolfId});
            PassTime(game, 950);
        });
        EXPECT_TRUE(GameIsWalking(instance, *GameFindAgent(instance, wolfId))) << testCase.name;
        game.Run([&] { testCase.event(instance, shooter, *GameFindAgent(instance, wolfId)); });
        PassTime(game, 650);
        const GameAgent * const wolf = GameFindAgent(instance, wolfId);
        EXPECT_EQ(wolf && wolf->IsDead(), testCase.dies) << testCase.name;
        EXPECT_EQ(other.statuses[wolfId] & CHAR_STATUS_DEAD, testCase.dies ? u32{CHAR_STATUS_DEAD} : 0)
            << testCase.name;
        if (!testCase.dies) continue;
        ASSERT_EQ(projectiles.size(), 1u);
        const Coord2f position = GameGetPosition(instance, *wolf), aim = projectiles[0].target;
        EXPECT_LT(std::hypot(position.x - aim.x, position.y - aim.y), 60) << "impact at the dead wolf";
    }
}

// The wolf begins to run while the attacker still swings the staff.
TEST_F(ServerCombatTest, ProjectileIsAimedWhenReleased) {
    constexpr u32 RELEASE_MS = 950;
    game.areMonstersPassive = true;
    GameEquip(client.player, GameGiveItem(client.player, {.def = GAME_ITEM_STAFF})->id);
    GameAgent & wolf = AddToughWolf(client, 700);
    const auto projectiles = CollectMessages<CharProjectileMsg>(game, client, [&] {
        client.Send(CharAttack{.agent = wolf.id});
        PassTime(game, 200);
        wolf.order = {GameOrder::ATTACK, playerAgent.id};
        PassTime(game, RELEASE_MS - 200);
    });
    ASSERT_EQ(projectiles.size(), 1u);
    PassTime(game, static_cast<u32>(1000 * projectiles[0].flightSeconds));
    const Coord2f position = GameGetPosition(instance, wolf), aim = projectiles[0].target;
    EXPECT_LT(std::hypot(position.x - aim.x, position.y - aim.y), 60);
}

// The arrow keeps the properties of the weapon that has shot it.
TEST_F(ServerCombatTest, SkillWaitsForReleasedArrow) {
    constexpr u32 ICEBREAKER = 73, HIGH_DAMAGE = 50000;
    GameAgent & wolf = AddToughWolf(client, 600);
    GameEquip(client.player, GameGiveItem(client.player, {.def = GAME_ITEM_BOW})->id);
    playerAgent.skillBar->SetSlot(0, ICEBREAKER);
    client.Send(CharAttack{.agent = wolf.id});
    PassTime(game, 200);
    client.Send(SkillUse{.agent = playerAgent.id, .skill = ICEBREAKER, .target = wolf.id});
    const auto countAttackSkills = [&] {
        return std::ranges::count(client.updateKinds, u32{CHAR_UPDATE_ATTACK_SKILL_BEGIN});
    };
    PassTime(game, 600);
    EXPECT_EQ(countAttackSkills(), 0);
    playerAgent.weapon.minDamage = playerAgent.weapon.maxDamage = HIGH_DAMAGE;  // another weapon
    PassTime(game, 400);
    EXPECT_EQ(countAttackSkills(), 1);
    PassTime(game, 400);
    EXPECT_LT(wolf.health, 1);
    EXPECT_GT(wolf.health, 0.9f);
}

// Each skill only adds its own damage, and takes its time.
TEST(ServerCombat, AttackSkillsAddDamageAndEffects) {
    constexpr u32 TWO_GEESE = 79, HIGH_HEALTH = 100000;
    u32 durationMs[2] = {};
    for (const bool isSlowed : {false, true}) {
        PeerGame game;
        game.areMonstersPassive = true;
        TestPlayer client(game, u"Maren Tal", 6);
        GameAgent & playerAgent = client.GetAgent();
        GameAgent & wolf = AddWolf(client, 600);
        wolf.maxHealth = HIGH_HEALTH;
        GameEquip(client.player, GameGiveItem(client.player, {.def = GAME_ITEM_BOW})->id);
        playerAgent.weapon.minDamage = playerAgent.weapon.maxDamage = 1;
        playerAgent.skillBar->SetSlot(0, TWO_GEESE);
        playerAgent.buffs[BUFF_SLOW_ACTIONS] = isSlowed;
        client.Send(SkillUse{.agent = playerAgent.id, .skill = TWO_GEESE, .target = wolf.id});
        while (!std::ranges::count(client.updateKinds, u32{CHAR_UPDATE_ATTACK_SKILL_IMPACT}) &&
               durationMs[isSlowed] < 10000)
            PassTime(game, 50), durationMs[isSlowed] += 50;
        std::vector<f32> damages;
        for (const CharUpdateFloatMsg & update :
             CollectMessages<CharUpdateFloatMsg>(game, client, [&] { PassTime(game, 700); }))
            if (update.agent == wolf.id) damages.push_back(-update.value * HIGH_HEALTH);
        ASSERT_EQ(damages.size(), 2u);
        EXPECT_GT(damages[0], ConstSkillGet(TWO_GEESE).valueRanges[0].low);
        EXPECT_LT(damages[1], 2) << "bonus applies to one attack only";
    }
    EXPECT_NEAR(durationMs[true], 2 * durationMs[false], 100) << "attacks are slowed";
}

// Players who only pass by get no reward.
TEST(ServerCombat, OnlyAttackingPartiesAreRewarded) {
    constexpr u32 WOLVES = 4;
    PeerGame game;
    game.areMonstersPassive = true;
    TestPlayer hunter(game, u"Maren Tal", 6), other(game, u"Oda Fen", 6);
    GameInstance & instance = *hunter.player.instance;
    const auto killWolves = [&] {
        std::set<u32> owners;  // of the dropped items
        for (u32 i = 0; i < WOLVES; ++i) {
            GameAgent & wolf = AddWolf(hunter, 100);
            for (const ItemOnGroundMsg & drop : CollectMessages<ItemOnGroundMsg>(
                     game, hunter, [&] { GameDamageOrHeal(instance, wolf, 1, hunter.player.agentId); })) {
                owners.insert(drop.owner);
                EXPECT_GT(GameGetDistance(instance, wolf, *GameFindAgent(instance, drop.agent)), 30)
                    << "the corpse would hide the item";
            }
        }
        return owners;
    };
    const auto getExperience = [&] { return GameGetSavedNumber(other.character.saveData, "experience"); };
    const u32 oldExperience = getExperience();
    EXPECT_EQ(killWolves(), std::set<u32>{hunter.player.agentId});
    EXPECT_EQ(getExperience(), oldExperience);
    GamePartyMerge(*GameGetParty(other.player), *GameGetParty(hunter.player));
    EXPECT_EQ(killWolves(), (std::set<u32>{hunter.player.agentId, other.player.agentId}));
    EXPECT_GT(getExperience(), oldExperience);

    const Coord2f position = GameGetPosition(instance, hunter.GetAgent());
    GameTeleport(instance, other.GetAgent(), {position.x, position.y + 2000});
    const u32 experienceTogether = getExperience();
    EXPECT_EQ(killWolves(), std::set<u32>{hunter.player.agentId}) << "too far away to see the item";
    EXPECT_GT(getExperience(), experienceTogether);
}

// Clients open a window at level 2, which would hide the next attacker.
TEST_F(ServerCombatTest, LevelRisesAfterCombat) {
    const auto getStats = [&](const auto & action) {  // the last value of each changed CharStat
        std::map<u32, u32> values;
        for (const StatMsg & msg : CollectMessages<StatMsg>(game, client, action))
            values[msg.stat] = msg.value;
        return values;
    };
    const u32 oldSkillPoints = GameGetAvailablePoints(client.player, CHAR_STAT_SKILL_POINTS);
    const u32 victimId = AddWolf(client, 100).id, attackerId = AddToughWolf(client, -300).id;
    TakeStep(client);
    GameFindAgent(instance, attackerId)->order = {GameOrder::ATTACK, playerAgent.id};
    game.Run([&] { GameGainExperience(client.player, CharLevelGetExperience(2) - 1); });
    const auto statsAfterKill =
        getStats([&] { GameDamageOrHeal(instance, *GameFindAgent(instance, victimId), 1, playerAgent.id); });
    EXPECT_EQ(statsAfterKill.at(CHAR_STAT_EXPERIENCE), CharLevelGetExperience(2) - 1) << "the bar stays full";
    playerAgent.maxHealth = HIGH_HEALTH;
    EXPECT_FALSE(getStats([&] { PassTime(game, 8000); }).contains(CHAR_STAT_LEVEL)) << "under attack";
    EXPECT_EQ(GameGetLevel(client.player), 1u);
    EXPECT_LT(playerAgent.health, 1);

    // Leaving the fight loses nothing: the level rises after the arrival, when the client shows the map.
    TestPlayer traveller(game, u"Maren Tal", 5, client.character);
    PassTime(game, 3000);
    EXPECT_EQ(GameGetLevel(traveller.player), 1u) << "may still see the loading screen";
    TakeStep(traveller);
    PassTime(game, 1000);
    EXPECT_EQ(GameGetLevel(traveller.player), 2u);

    game.Run([&] { GameKill(instance, *GameFindAgent(instance, attackerId)); });
    const auto statsAfterCombat = getStats([&] { PassTime(game, 6000); });
    EXPECT_EQ(statsAfterCombat.at(CHAR_STAT_LEVEL), 2u);
    EXPECT_GE(statsAfterCombat.at(CHAR_STAT_EXPERIENCE), CharLevelGetExperience(2));
    EXPECT_EQ(statsAfterCombat.at(CHAR_STAT_SKILL_POINTS), oldSkillPoints + 1);
    EXPECT_EQ(playerAgent.level, 2u);
}

// Otherwise the player would return among the monsters.
TEST(ServerCombat, DeadPlayerReturnsAtMapStart) {
    constexpr f32 FAR_DISTANCE = 2000;
    const Coord2f start = GameGetSpawn(6, 0).point;
    for (const bool dies : {false, true}) {
        PeerGame game;
        game.areMonstersPassive = true;
        GameCharacter savedCharacter;
        {
            TestPlayer client(game, u"Maren Tal", 6);
            GameTeleport(*client.player.instance, client.GetAgent(), {start.x, start.y + FAR_DISTANCE});
            if (dies) game.Run([&] { GameKill(*client.player.instance, client.GetAgent()); });
            game.Leave(&client.player);
            savedCharacter = client.character;
        }
        TestPlayer client(game, u"Maren Tal", 6, savedCharacter, 6);
        const Coord2f position = GameGetPosition(*client.player.instance, client.GetAgent());
        EXPECT_NEAR(std::hypot(position.x - start.x, position.y - start.y), dies ? 0 : FAR_DISTANCE, 100)
            << dies;
        TestPlayer teammate(game, u"Oda Fen", 6, savedCharacter, 6);
        if (dies)
            EXPECT_GT(GameGetDistance(*client.player.instance, client.GetAgent(), teammate.GetAgent()), 25);
    }
}

// Overlapping agents would look like one.
TEST(ServerCombat, ResurrectionUsesFreePosition) {
    PeerGame game;
    game.areMonstersPassive = true;
    TestPlayer first(game, u"Maren Tal", 6), other(game, u"Oda Fen", 6);
    GameInstance & instance = *first.player.instance;
    for (TestPlayer * client : {&first, &other}) {
        game.Run([&] { GameKill(instance, client->GetAgent()); });
        PassTime(game, 40000);
        ASSERT_FALSE(client->GetAgent().IsDead());
    }
    EXPECT_GT(GameGetDistance(instance, first.GetAgent(), other.GetAgent()), 25);
}

TEST_F(ServerCombatTest, ChangingArmourDoesNotHeal) {
    const u32 hoodId =
        GameGiveItem(client.player, {.def = GAME_ITEM_HOOD, .upgradeDef = GAME_ITEM_RUNE_HEARTH})->id;
    ASSERT_TRUE(GameEquip(client.player, hoodId));
    game.Run([&] { GameDamageOrHeal(instance, playerAgent, 0.9f, AddWolf(client, 300).id); });
    const f32 previousHealth = playerAgent.health;
    EXPECT_FALSE(GameUnequip(client.player, EQUIP_HEAD));
    EXPECT_EQ(playerAgent.health, previousHealth);
    PassTime(game, 20000);
    EXPECT_TRUE(GameUnequip(client.player, EQUIP_HEAD));
}

// A lower maximum also removes health that the player does not have.
TEST(ServerCombat, ChangingWeaponsDoesNotHeal) {
    constexpr u32 NORMAL_MAX = 100, INCREASED_MAX = 130, CURRENT_POINTS = 5;
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", 6);
    GameInstance & instance = *client.player.instance;
    GameAgent & playerAgent = client.GetAgent();
    GameSetMaxHealthAndEnergy(instance, playerAgent, INCREASED_MAX, INCREASED_MAX);
    EXPECT_EQ(playerAgent.health, 1);
    playerAgent.health = playerAgent.energy = CURRENT_POINTS / static_cast<f32>(INCREASED_MAX);
    for (u32 i = 0; i < 6; ++i) {
        const u32 maxPoints = i % 2 ? INCREASED_MAX : NORMAL_MAX;
        GameSetMaxHealthAndEnergy(instance, playerAgent, maxPoints, maxPoints);
        for (const f32 fraction : {playerAgent.health, playerAgent.energy}) {
            EXPECT_GT(fraction, 0);
            EXPECT_LE(fraction * static_cast<f32>(maxPoints), CURRENT_POINTS + 0.01f) << i;
        }
        EXPECT_EQ(client.health, playerAgent.health);
        EXPECT_EQ(client.energy, playerAgent.energy);
    }
}

TEST_F(ServerCombatTest, UnarmedPlayerCannotAttack) {
    constexpr u32 ARROW_SKILL = 73, FIRE_BOLT = 7;
    const u32 wolfId = AddWolf(client, 300).id;
    playerAgent.skillBar->SetSlot(0, ARROW_SKILL);
    const auto useSkill = [&] {
        GameRefusal refusal = NOT_REFUSED;
        game.Run([&] { refusal = GameUseSkill(instance, playerAgent, 0, wolfId); });
        return refusal;
    };
    GameEquip(client.player, GameGiveItem(client.player, {.def = GAME_ITEM_SWORD})->id);
    EXPECT_EQ(useSkill(), REFUSED_WRONG_WEAPON);
    GameUnequip(client.player, EQUIP_MAIN_HAND);
    EXPECT_EQ(useSkill(), REFUSED_NO_WEAPON);
    playerAgent.skillBar->SetSlot(1, FIRE_BOLT);
    EXPECT_EQ(GameUseSkill(instance, playerAgent, 1, wolfId), NOT_REFUSED);
    PassTime(game, 2000);
    EXPECT_EQ(playerAgent.order.kind, GameOrder::NONE) << "she would hit with bare hands";
    GameEquip(client.player, GameGiveItem(client.player, {.def = GAME_ITEM_BOW})->id);
    EXPECT_EQ(useSkill(), NOT_REFUSED);
}

TEST(ServerCombat, SecondKnockDownExtendsTheFirst) {
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", 6);
    for (u32 i = 0; i < 2; ++i) {
        GameKnockDown(*client.player.instance, client.GetAgent());
        PassTime(game, 1500);
        EXPECT_TRUE(client.isLocked) << i;
    }
    PassTime(game, 1000);
    EXPECT_FALSE(client.isLocked);
}

TEST(ServerCombat, AreaSkillShowsGroundEffectsWithoutFoes) {
    constexpr u32 FROZEN_GROUND = 47;
    constexpr f32 AREA = 350;
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", 6);
    GameSetSkillSlot(client.player, 0, FROZEN_GROUND);
    client.Send(SkillUse{.agent = client.player.agentId, .skill = FROZEN_GROUND});
    const auto effects = CollectMessages<CharMapEffectMsg>(game, client, [&] { PassTime(game, 3000); });
    const Coord2f caster = client.GetClientPosition(client.player.agentId);
    EXPECT_GE(effects.size(), 3u);
    for (const CharMapEffectMsg & effect : effects)
        EXPECT_LT(std::hypot(effect.position.x - caster.x, effect.position.y - caster.y), AREA);
}

// The spikes of the skill would hide that the wolf lies on the ground.
TEST_F(ServerCombatTest, KnockedDownFoeStaysVisible) {
    constexpr u32 FROZEN_GROUND = 47;
    constexpr f32 MIN_DISTANCE = 90;
    GameAgent & wolf = AddToughWolf(client, 140);
    GameSetSkillSlot(client.player, 0, FROZEN_GROUND);
    client.Send(SkillUse{.agent = playerAgent.id, .skill = FROZEN_GROUND});
    client.updateKinds.clear();
    const auto effects = CollectMessages<CharMapEffectMsg>(game, client, [&] { PassTime(game, 2200); });
    EXPECT_TRUE(wolf.IsKnockedDown(GameGetWorld(instance).nowMs));
    EXPECT_EQ(std::ranges::count(client.updateKinds, u32{CHAR_UPDATE_EFFECT}), 0);
    EXPECT_FALSE(effects.empty());
    const Coord2f position = GameGetPosition(instance, wolf);
    for (const CharMapEffectMsg & effect : effects)
        EXPECT_GT(std::hypot(effect.position.x - position.x, effect.position.y - position.y), MIN_DISTANCE);
}

TEST(ServerCombat, ClientsSeeEnergyCostAndRegeneration) {
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", 6);
    u32 skill = 1;
    while (skill < SKILLS &&
           (ConstSkillGet(skill).target != SKILL_TARGET_NONE || ConstSkillGet(skill).adrenaline ||
            !ConstSkillGetEnergyCost(ConstSkillGet(skill).energy)))
        ++skill;
    ASSERT_LT(skill, u32{SKILLS});
    GameSetSkillSlot(client.player, 0, skill);
    EXPECT_FLOAT_EQ(client.energy, 1);
    client.Send(SkillUse{.agent = client.player.agentId, .skill = skill});
    EXPECT_LT(client.energy, 1);
    EXPECT_FLOAT_EQ(client.energy, client.GetAgent().energy);
    PassTime(game, 1000);
    EXPECT_GT(client.energyRate, 0);
    EXPECT_NEAR(client.energy + client.energyRate, client.GetAgent().energy, 0.001f);

    client.energyRate = 0;  // as after death
    client.Say(u"/damage 200");
    ASSERT_TRUE(client.GetAgent().IsDead());
    PassTime(game, 10000);
    EXPECT_GT(client.energyRate, 0);

    constexpr u32 FURNACE_BREATH = 43;  // costs energy, and lowers its maximum
    GameInstance & instance = *client.player.instance;
    client.GetAgent().energy = 0.8f;
    GameSendEnergyRate(instance, client.GetAgent());
    client.GetAgent().skillBar->SetSlot(0, FURNACE_BREATH);
    EXPECT_EQ(GameUseSkill(instance, client.GetAgent(), 0, AddWolf(client, 300).id), NOT_REFUSED);
    EXPECT_FLOAT_EQ(client.energy, client.GetAgent().energy);
}

static std::vector<u32> GetAllBuffs(GameInstance & instance) {
    std::vector<u32> allBuffs;
    for (const auto & [id, agent] : GameGetWorld(instance).agents)
        allBuffs.insert(allBuffs.end(), std::begin(agent.buffs), std::end(agent.buffs));
    return allBuffs;
}

// Each skill that players can learn has a visible effect.
TEST(ServerCombat, EverySkillHasAnEffect) {
    constexpr u32 LONG_MS = 100000, EFFECT_UPDATES[] = {CHAR_UPDATE_DAMAGE,     CHAR_UPDATE_CRITICAL_DAMAGE,
                                                        CHAR_UPDATE_HEALING,    CHAR_UPDATE_ENERGY_GAIN,
                                                        CHAR_UPDATE_KNOCK_DOWN, CHAR_UPDATE_SKILL_STOP};
    for (u32 skill = 1; skill < SKILLS; ++skill) {
        const ConstSkill & skillData = ConstSkillGet(skill);
        const bool hasNoEffect = skillData.type == SKILL_TYPE_ERRAND;  // without an effect in the game
        if (!skillData.isUnlockable && !hasNoEffect) continue;
        PeerGame game;
        game.areMonstersPassive = true;
        TestPlayer client(game, u"Maren Tal", 6);
        GameInstance & instance = *client.player.instance;
        const u32 nowMs = GameGetWorld(instance).nowMs, playerAgentId = client.player.agentId;
        u32 wolves[2], allies[2];
        for (u32 i = 0; i < 2; ++i) {  // dead allies, and a foe
            allies[i] = AddFollower(client, PROFESSION_SHIELDSWORN).id;
            GameFindAgent(instance, allies[i])->health = 0.5f;
            GameAgent & wolf = AddWolf(client, 80.0f + 60 * static_cast<f32>(i));
            wolves[i] = wolf.id;
            wolf.maxHealth = HIGH_HEALTH;
            wolf.downUntilMs = nowMs + LONG_MS;
            wolf.order = {GameOrder::ATTACK, allies[0]};
            wolf.skillBar = GameMakeStartingSkillBar(PROFESSION_STORMCALLER);
            wolf.cast = {.skill = 7, .endMs = nowMs + LONG_MS};
            wolf.status |= CHAR_STATUS_BANE;
            wolf.comboStep = skillData.requiredConditions & SKILL_NEEDS_COMBO_1 ? 1 : 2;
        }
        GameKill(instance, *GameFindAgent(instance, allies[1]));
        client.GetAgent().health = client.GetAgent().energy = 0.7f;
        client.GetAgent().weapon.type = SKILL_WEAPONS_ANY;
        client.GetAgent().skillBar->SetSlot(0, skill);
        client.GetAgent().skillBar->slots[0].adrenaline = skillData.adrenaline;
        client.GetAgent().skillBar->SetSlot(1, 13);  // needs adrenaline
        const auto previousBuffs = GetAllBuffs(instance);
        client.updateKinds.clear();
        const u32 target = skillData.target == SKILL_TARGET_FOE          ? wolves[0]
                           : skillData.target == SKILL_TARGET_DEAD_ALLY  ? allies[1]
                           : skillData.target == SKILL_TARGET_OTHER_ALLY ? allies[0]
                                                                         : playerAgentId;
        ASSERT_EQ(GameUseSkill(instance, client.GetAgent(), 0, target), NOT_REFUSED) << skill;
        PassTime(game, static_cast<u32>(1000 * skillData.activation) + 800);
        bool hasEffect = GetAllBuffs(instance) != previousBuffs ||
                         !GameFindAgent(instance, allies[1])->IsDead() ||
                         client.GetAgent().skillBar->slots[1].adrenaline;
        for (const u32 kind : EFFECT_UPDATES) hasEffect |= std::ranges::count(client.updateKinds, kind) != 0;
        for (const u32 wolf : wolves)
            hasEffect |= GameFindAgent(instance, wolf)->order.targetId == playerAgentId;
        EXPECT_EQ(hasEffect, !hasNoEffect) << skill;
    }
}

// Combos of attacks, and spells that require a bane.
TEST(ServerCombat, SkillsOpenTheWayForOthers) {
    const std::vector<u32> SEQUENCES[] = {{112, 116, 118}, {55, 56, 57}, {64, 94}, {93, 101}, {99, 58}};
    for (const std::vector<u32> & skills : SEQUENCES) {
        PeerGame game;
        game.areMonstersPassive = true;
        TestPlayer client(game, u"Maren Tal", 6);
        GameInstance & instance = *client.player.instance;
        GameAgent & playerAgent = client.GetAgent();
        playerAgent.weapon.type = SKILL_WEAPON_DAGGERS;
        playerAgent.maxEnergy = HIGH_HEALTH;
        const u32 wolfId = AddToughWolf(client, 80).id;
        for (u32 slot = 0; slot < skills.size(); ++slot) playerAgent.skillBar->SetSlot(slot, skills[slot]);
        for (u32 slot = 0; slot < skills.size(); ++slot) {
            for (u32 later = slot + 1; later < skills.size(); ++later)
                EXPECT_GT(GameUseSkill(instance, playerAgent, later, wolfId), REFUSED_SILENTLY)
                    << skills[later];
            EXPECT_EQ(GameUseSkill(instance, playerAgent, slot, wolfId), NOT_REFUSED) << skills[slot];
            PassTime(game, static_cast<u32>(1000 * ConstSkillGet(skills[slot]).activation) + 1500);
        }
    }
}

// Players press the keys of a combo quickly, also from a distance. It ends with the first attack that misses.
TEST(ServerCombat, QuickKeysPerformWholeCombo) {
    constexpr u32 COMBO[] = {55, 56, 57}, COMBO_MS = 4000;
    for (const f32 distance : {80.0f, 400.0f})
        for (const bool isBlocked : {false, true}) {
            PeerGame game;
            game.areMonstersPassive = true;
            TestPlayer client(game, u"Maren Tal", 6);
            client.GetAgent().weapon.type = SKILL_WEAPON_DAGGERS;
            GameAgent & wolf = AddToughWolf(client, distance);
            wolf.buffs[BUFF_BLOCK] = isBlocked ? 100 : 0;
            for (u32 slot = 0; slot < ArrayLength(COMBO); ++slot)
                client.GetAgent().skillBar->SetSlot(slot, COMBO[slot]);
            const auto errors = CollectMessages<ChatNoticeMsg>(game, client, [&] {
                for (u32 i = 0; i < 2; ++i) {  // each key twice
                    for (const u32 skill : COMBO)
                        client.Send(
                            SkillUse{.agent = client.player.agentId, .skill = skill, .target = wolf.id});
                    PassTime(game, 200);
                }
                PassTime(game, COMBO_MS);
            });
            EXPECT_EQ(wolf.comboStep, isBlocked ? 0u : 3u) << distance;
            EXPECT_EQ(errors.size(), isBlocked ? 1u : 0u) << distance;
            EXPECT_FALSE(client.GetAgent().skillBar->pendingSlots);
        }
}

// A Duskhand, an ally who needs healing, and two foes that neither move nor fight. Distances are from the player.
struct ComboFight {
    static constexpr u32 COMBO[] = {55, 56, 57}, FIRE_BOLT = 7, LAMPLIGHT = 4, HALF_A_STEP = 114, MAP = 6;

    explicit ComboFight(f32 foeDistance) {
        constexpr u32 SKILLS_ON_BAR[] = {COMBO[0], COMBO[1], COMBO[2], FIRE_BOLT, LAMPLIGHT, HALF_A_STEP};
        game.areMonstersPassive = true;
        GameAgent & playerAgent = client.GetAgent();
        playerAgent.weapon.type = SKILL_WEAPON_DAGGERS;
        playerAgent.maxEnergy = HIGH_HEALTH;
        for (u32 slot = 0; slot < SKILL_SLOTS; ++slot)
            playerAgent.skillBar->SetSlot(slot, slot < ArrayLength(SKILLS_ON_BAR) ? SKILLS_ON_BAR[slot] : 0);
        foeId = AddFoe(foeDistance);
        otherFoeId = AddFoe(-foeDistance);
        GameAgent & ally = AddFollower(client, PROFESSION_LAMPBEARER);
        ally.skillBar = std::make_shared<GameSkillBar>();
        ally.health = 0.1f;
        allyId = ally.id;
        client.player.sendBytes = [this, sendBytes = client.player.sendBytes](const std::vector<u8> & wire) {
            static const PeerMessageTable TABLE = MakeTable<CharUpdateMsg, ChatNoticeMsg>();
            sendBytes(wire);
            PeerMessage message;
            if (PeerDecode(TABLE, wire, &message) <= 0) return;
            refusalCount += message.As<ChatNoticeMsg>() != nullptr;
            const auto * const update = message.As<CharUpdateMsg>();
            if (!update || update->agent != client.player.agentId) return;
            if (update->kind == CHAR_UPDATE_ATTACK_SKILL_BEGIN) usedAttacks.push_back(update->value);
            if (update->kind == CHAR_UPDATE_SKILL_BEGIN || update->kind == CHAR_UPDATE_INSTANT_SKILL)
                otherSkills.push_back(update->value);
        };
    }
    u32 AddFoe(f32 distance) {
        constexpr u32 LONG_MS = 1000000;
        GameAgent & wolf = AddToughWolf(client, distance);
        wolf.downUntilMs = GameGetWorld(*client.player.instance).nowMs + LONG_MS;
        return wolf.id;
    }
    void Use(u32 skill, u32 targetId) {
        client.Send(SkillUse{.agent = client.player.agentId, .skill = skill, .target = targetId});
    }
    void UseCombo() {
        for (const u32 skill : COMBO) Use(skill, foeId);
    }
    GameAgent & Foe() { return *GameFindAgent(*client.player.instance, foeId); }

    PeerGame game;
    u32 foeId = 0, otherFoeId = 0, allyId = 0;
    std::vector<u32> usedAttacks, otherSkills;  // in the order of their use
    u32 refusalCount = 0;
    TestPlayer client{game, u"Maren Tal",
                      MAP};  // last, because it still receives messages when it is destroyed
};

constexpr struct {
    const char * name;
    void (*act)(ComboFight & fight);
    u32 usedSkill;  // 0: none
} ACTIONS_DURING_COMBO[] = {

    {"instant skill", [](ComboFight & fight) { fight.Use(fight.HALF_A_STEP, 0); }, ComboFight::HALF_A_STEP},
    {"first key again", [](ComboFight & fight) { fight.Use(fight.COMBO[0], fight.foeId); }, 0},
    {"second key again", [](ComboFight & fight) { fight.Use(fight.COMBO[1], fight.foeId); }, 0},
    {"all keys again", [](ComboFight & fight) { fight.UseCombo(); }, 0},
    {"attack on the same foe",
     [](ComboFight & fight) { fight.client.Send(CharAttack{.agent = fight.foeId}); }, 0},
    {"healing oneself", [](ComboFight & fight) { fight.Use(fight.LAMPLIGHT, fight.client.player.agentId); },
     ComboFight::LAMPLIGHT},
    {"healing an ally", [](ComboFight & fight) { fight.Use(fight.LAMPLIGHT, fight.allyId); },
     ComboFight::LAMPLIGHT},
    {"spell on the same foe", [](ComboFight & fight) { fight.Use(fight.FIRE_BOLT, fight.foeId); },
     ComboFight::FIRE_BOLT},
    {"spell on another foe", [](ComboFight & fight) { fight.Use(fight.FIRE_BOLT, fight.otherFoeId); },
     ComboFight::FIRE_BOLT},
};

// On the way to the foe, and during the first attack.
TEST(ServerCombat, OtherKeysDoNotInterruptCombo) {
    constexpr u32 FIGHT_MS = 8000;
    for (const auto & action : ACTIONS_DURING_COMBO)
        for (const f32 distance : {80.0f, 400.0f}) {
            ComboFight fight(distance);
            fight.UseCombo();
            PassTime(fight.game, 200);
            action.act(fight);
            PassTime(fight.game, FIGHT_MS);
            EXPECT_EQ(fight.usedAttacks, std::vector(std::begin(fight.COMBO), std::end(fight.COMBO)))
                << action.name << ' ' << distance;
            EXPECT_EQ(fight.otherSkills, std::vector<u32>(action.usedSkill != 0, action.usedSkill))
                << action.name << ' ' << distance;
            EXPECT_EQ(fight.refusalCount, 0u) << action.name << ' ' << distance;
            EXPECT_EQ(fight.client.GetAgent().order.kind, GameOrder::ATTACK) << action.name;
            EXPECT_EQ(fight.client.GetAgent().order.targetId, fight.foeId) << action.name;
        }
}

TEST(ServerCombat, RefusedSkillBeginsAttackInFight) {
    constexpr u32 LAST_SKILL = ComboFight::COMBO[2], CAST_MS = 1200;
    constexpr struct {
        const char * name;
        f32 distance;
        void (*act)(ComboFight & fight);
        bool attacks;
    } CASES[] = {
        {"stands", 80, [](ComboFight &) {}, true},
        {"heals", 80, [](ComboFight & fight) { fight.Use(fight.LAMPLIGHT, fight.client.player.agentId); },
         true},
        {"is far away", 400, [](ComboFight &) {}, false},
        {"runs away", 80, [](ComboFight & fight) { fight.client.Send(CharMoveTo{}); }, false},
        {"has no weapon", 80, [](ComboFight & fight) { fight.client.GetAgent().weapon = {}; }, false},
        {"is unnoticed", 80, [](ComboFight & fight) { fight.Foe().order = {}; }, false},
    };
    for (const auto & testCase : CASES) {
        ComboFight fight(testCase.distance);
        fight.Foe().order = {GameOrder::ATTACK, fight.client.player.agentId};
        testCase.act(fight);
        fight.Use(LAST_SKILL, fight.foeId);
        PassTime(fight.game, CAST_MS);
        EXPECT_EQ(fight.refusalCount, 1u) << testCase.name;
        EXPECT_EQ(fight.client.GetAgent().order.kind, testCase.attacks ? GameOrder::ATTACK : GameOrder::NONE)
            << testCase.name;
    }
    ComboFight fight(80);
    TestPlayer opponent(fight.game, u"Oda Fen", fight.MAP);
    opponent.GetAgent().team = GAME_TEAM_MONSTERS;
    fight.Use(LAST_SKILL, opponent.player.agentId);
    EXPECT_EQ(fight.client.GetAgent().order.kind, GameOrder::ATTACK) << "players need no order to fight";
}

// While the player runs to a foe to cast a spell on it.
TEST(ServerCombat, LastRequestReplacesDistantSpell) {
    constexpr u32 FIRE_BOLT = ComboFight::FIRE_BOLT, LAMPLIGHT = ComboFight::LAMPLIGHT, SCORCHED_NAME = 33,
                  EVERBURNING_WICK = 31, RUN_MS = 500, FIGHT_MS = 15000;
    constexpr f32 DISTANCE = 1400;
    const struct {
        const char * name;
        void (*act)(ComboFight & fight, u32 nearFoeId);
        std::vector<u32> usedSkills;
        bool attacksNearFoe;
    } CASES[] = {
        {"nothing", [](ComboFight &, u32) {}, {FIRE_BOLT}, false},
        {"spell on a near foe",
         [](ComboFight & fight, u32 nearFoeId) { fight.Use(SCORCHED_NAME, nearFoeId); },
         {SCORCHED_NAME},
         true},
        {"healing after a spell on a near foe",
         [](ComboFight & fight, u32 nearFoeId) {
             fight.Use(SCORCHED_NAME, nearFoeId);
             fight.Use(LAMPLIGHT, fight.client.player.agentId);
         },
         {SCORCHED_NAME, LAMPLIGHT},
         true},
        {"two spells on oneself",
         [](ComboFight & fight, u32) {
             fight.Use(LAMPLIGHT, fight.client.player.agentId);
             fight.Use(EVERBURNING_WICK, fight.client.player.agentId);
         },
         {LAMPLIGHT, EVERBURNING_WICK, FIRE_BOLT},
         false},
        {"another spell on the same foe",
         [](ComboFight & fight, u32) { fight.Use(SCORCHED_NAME, fight.foeId); },
         {FIRE_BOLT, SCORCHED_NAME},
         false},
        {"spell on another distant foe",
         [](ComboFight & fight, u32) { fight.Use(SCORCHED_NAME, fight.otherFoeId); },
         {SCORCHED_NAME},
         false},
    };
    for (const auto & testCase : CASES) {
        ComboFight fight(DISTANCE);
        fight.client.GetAgent().skillBar->SetSlot(6, SCORCHED_NAME);
        fight.client.GetAgent().skillBar->SetSlot(7, EVERBURNING_WICK);
        fight.Use(FIRE_BOLT, fight.foeId);
        PassTime(fight.game, RUN_MS);
        const u32 nearFoeId = fight.AddFoe(200);
        testCase.act(fight, nearFoeId);
        PassTime(fight.game, FIGHT_MS);
        EXPECT_EQ(fight.otherSkills, testCase.usedSkills) << testCase.name;
        EXPECT_EQ(fight.client.GetAgent().order.kind, GameOrder::ATTACK) << testCase.name;
        EXPECT_EQ(fight.client.GetAgent().order.targetId == nearFoeId, testCase.attacksNearFoe)
            << testCase.name;
    }
}

// Whenever the keys are pressed during the first skill, or shortly after it.
TEST(ServerCombat, WaitingSkillsKeepTheirOrder) {
    constexpr u32 LAMPLIGHT = ComboFight::LAMPLIGHT, FROZEN_GROUND = 47, SCORCHED_NAME = 33,
                  SALT_IN_THE_WOUND = 58, NO_TARGET = 0, MAX_DELAY_MS = 1500, TICK_MS = 50, FIGHT_MS = 8000;
    for (u32 delayMs = 0; delayMs < MAX_DELAY_MS; delayMs += TICK_MS) {
        ComboFight fight(400);
        fight.client.GetAgent().skillBar->SetSlot(5, FROZEN_GROUND);
        fight.client.GetAgent().skillBar->SetSlot(6, SCORCHED_NAME);
        fight.client.GetAgent().skillBar->SetSlot(7, SALT_IN_THE_WOUND);
        fight.Use(LAMPLIGHT, fight.client.player.agentId);
        fight.Use(FROZEN_GROUND, NO_TARGET);
        fight.Use(SCORCHED_NAME, fight.foeId);
        PassTime(fight.game, delayMs);
        fight.Use(SALT_IN_THE_WOUND, fight.foeId);  // needs a bane
        fight.Use(FROZEN_GROUND, NO_TARGET);
        PassTime(fight.game, FIGHT_MS);
        EXPECT_EQ(fight.otherSkills,
                  (std::vector{LAMPLIGHT, FROZEN_GROUND, SCORCHED_NAME, SALT_IN_THE_WOUND}))
            << delayMs;
        EXPECT_EQ(fight.refusalCount, 0u) << delayMs;
    }
}

TEST(ServerCombat, ComboSurvivesRandomKeys) {
    constexpr u32 FIGHTS = 300, MAX_ACTIONS = 4, MAX_PAUSE_TICKS = 8, TICK_MS = 50, FIGHT_MS = 15000;
    TestRandom random;
    for (u32 i = 0; i < FIGHTS; ++i) {
        ComboFight fight(80 + 400 * random.Unit());
        std::set<u32> expectedSkills;
        std::string keys;
        for (const u32 skill : fight.COMBO) {
            fight.Use(skill, fight.foeId);
            for (u32 actions = random.Below(MAX_ACTIONS + 1); actions; --actions) {
                const auto & action = ACTIONS_DURING_COMBO[random.Below(ArrayLength(ACTIONS_DURING_COMBO))];
                keys += std::string(action.name) + ", ";
                PassTime(fight.game, TICK_MS * random.Below(MAX_PAUSE_TICKS));
                action.act(fight);
                if (action.usedSkill) expectedSkills.insert(action.usedSkill);
            }
            keys += "next key; ";
        }
        PassTime(fight.game, FIGHT_MS);
        EXPECT_EQ(fight.Foe().comboStep, ArrayLength(fight.COMBO)) << keys;
        EXPECT_EQ(std::set(fight.otherSkills.begin(), fight.otherSkills.end()), expectedSkills) << keys;
    }
}

TEST(ServerCombat, ComboEndsWithItsReason) {
    constexpr u32 FIRST_ATTACK_MS = 300, FIGHT_MS = 5000;
    constexpr struct {
        const char * name;
        void (*act)(ComboFight & fight);  // during the first attack
        u32 attackCount, refusalCount;
        bool fightsOtherFoe;
    } CASES[] = {
        {"attack on another foe",
         [](ComboFight & fight) { fight.client.Send(CharAttack{.agent = fight.otherFoeId}); }, 1, 0, true},
        {"foe dies",
         [](ComboFight & fight) {
             fight.game.Run([&] { GameKill(*fight.client.player.instance, fight.Foe()); });
         },
         1, 0, false},
        {"energy for two attacks",
         [](ComboFight & fight) {
             fight.client.GetAgent().maxEnergy = 20;
             fight.client.GetAgent().energy = 0.3f;
         },
         2, 1, false},
        {"walks away", [](ComboFight & fight) { TakeStep(fight.client); }, 1, 0, false},
    };
    for (const auto & testCase : CASES) {
        ComboFight fight(80);
        fight.UseCombo();
        PassTime(fight.game, FIRST_ATTACK_MS);
        testCase.act(fight);
        PassTime(fight.game, FIGHT_MS);
        EXPECT_EQ(fight.usedAttacks.size(), testCase.attackCount) << testCase.name;
        EXPECT_EQ(fight.refusalCount, testCase.refusalCount) << testCase.name;
        EXPECT_EQ(fight.client.GetAgent().order.targetId == fight.otherFoeId, testCase.fightsOtherFoe)
            << testCase.name;
        EXPECT_FALSE(fight.client.GetAgent().skillBar->pendingSlots) << testCase.name;
    }
}

// Players are told what is missing, and keep their energy.
TEST_F(ServerCombatTest, RefusedSkillsReportReason) {
    constexpr u32 TWIST = 56, CURTAIN_CALL = 57, SALT_IN_THE_WOUND = 58, QUENCH = 51, LAMPLIGHT = 4,
                  REKINDLE = 29, WAKE_THE_CAMP = 63, NO_TARGET = 0;
    const u32 wolfId = AddWolf(client, 80).id, allyId = AddFollower(client, PROFESSION_SHIELDSWORN).id,
              deadAllyId = AddFollower(client, PROFESSION_SHIELDSWORN).id;
    const auto useSkill = [&](u32 skill, u32 targetId) {
        playerAgent.skillBar->SetSlot(0, skill);
        const GameRefusal refusal = GameUseSkill(instance, playerAgent, 0, targetId);
        PassTime(game, 50);
        return refusal;
    };
    playerAgent.weapon.type = SKILL_WEAPON_DAGGERS;
    EXPECT_EQ(useSkill(WAKE_THE_CAMP, NO_TARGET), REFUSED_NO_DEAD_ALLY_NEARBY);
    GameKill(instance, *GameFindAgent(instance, deadAllyId));
    const struct {
        u32 skill, targetId;
        GameRefusal refusal;
    } CASES[] = {
        {TWIST, wolfId, REFUSED_NEEDS_OPENING_ATTACK},
        {CURTAIN_CALL, wolfId, REFUSED_NEEDS_FOLLOW_UP_ATTACK},
        {SALT_IN_THE_WOUND, wolfId, REFUSED_NEEDS_BANE},
        {SALT_IN_THE_WOUND, allyId, REFUSED_NEEDS_FOE},
        {QUENCH, playerAgent.id, REFUSED_NEEDS_OTHER_ALLY},
        {LAMPLIGHT, wolfId, REFUSED_NEEDS_ALLY},
        {LAMPLIGHT, deadAllyId, REFUSED_TARGET_DEAD},
        {REKINDLE, allyId, REFUSED_NEEDS_DEAD_ALLY},
        {REKINDLE, NO_TARGET, REFUSED_NEEDS_DEAD_ALLY},
    };
    for (const auto & [skill, targetId, refusal] : CASES)
        EXPECT_EQ(useSkill(skill, targetId), refusal) << skill << ' ' << targetId;
    EXPECT_EQ(playerAgent.energy, 1);
    EXPECT_EQ(useSkill(WAKE_THE_CAMP, NO_TARGET), NOT_REFUSED);
    EXPECT_FALSE(GameFindAgent(instance, deadAllyId)->IsDead());
}

TEST_F(ServerCombatTest, StolenHealthAddsUpOverAllFoes) {
    constexpr u32 PASSING_THE_HAT = 90, MAX_HEALTH = 1000;
    const u32 wolfIds[] = {AddToughWolf(client, 200).id, AddToughWolf(client, 300).id};
    playerAgent.maxHealth = MAX_HEALTH;
    playerAgent.health = 0.5f;
    GameApplySkill(instance, playerAgent, PASSING_THE_HAT, wolfIds[0]);
    f32 lostPoints = 0;
    for (const u32 wolfId : wolfIds)
        lostPoints += (1 - GameFindAgent(instance, wolfId)->health) * HIGH_HEALTH;
    EXPECT_GT(lostPoints, 0);
    EXPECT_NEAR((playerAgent.health - 0.5f) * MAX_HEALTH, lostPoints, 0.5f);
}

// The first three skills attack, and no skill needs what a new character lacks.
TEST(ServerCombat, StartingBarsAreFullAndUsable) {
    constexpr u32 ATTACK_SLOTS = 3, COMBO_CONDITIONS[] = {0, SKILL_NEEDS_COMBO_1, SKILL_NEEDS_COMBO_2, 0};
    for (u32 profession = 1; profession < CHAR_PROFESSIONS; ++profession) {
        const GameOutfit outfit = GameGetStarterEquipment(profession);
        const auto mainHandItem = std::ranges::find(outfit, u32{EQUIP_MAIN_HAND}, &GameItem::equipSlot);
        const u32 weapon = ConstSkillWeaponFromItemType(GameItemType(mainHandItem->def));
        const auto bar = GameMakeStartingSkillBar(profession);
        u32 requiredConditions = 0, causedConditions = 0;
        for (u32 i = 0; i < SKILL_SLOTS; ++i) {
            const ConstSkill & skillData = ConstSkillGet(bar->slots[i].skill);
            EXPECT_EQ(skillData.profession, profession) << i;
            EXPECT_FALSE(skillData.flags & SKILL_ELITE) << profession << ' ' << i;
            EXPECT_TRUE(!skillData.weapons || skillData.weapons & weapon) << profession << ' ' << i;
            if (i < ATTACK_SLOTS) EXPECT_EQ(skillData.target, SKILL_TARGET_FOE) << profession << ' ' << i;
            requiredConditions |= skillData.requiredConditions;
            causedConditions |= COMBO_CONDITIONS[skillData.comboStep] |
                                (skillData.type == SKILL_TYPE_BANE ? SKILL_NEEDS_TARGET_BANE : 0);
        }
        EXPECT_EQ(requiredConditions & ~causedConditions, 0u) << profession;
    }
}

struct NewPlayer {  // with the equipment that characters begin with
    PeerGame game;
    TestPlayer client;

    NewPlayer(u32 profession, u32 town, u32 wilds)
        : client(game, u"Maren Tal", wilds, Create(profession), town) {
        for (const GameItem & item : GameGetStarterEquipment(profession))
            GameEquip(client.player, GameGiveItem(client.player, item)->id);
    }
    static GameCharacter Create(u32 profession) {
        GameCharacter character;
        character.appearance = CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, profession);
        return character;
    }
};

// In a fight against a spider that casts, with a dead ally.
TEST(ServerCombat, StartingSkillsHaveVisibleEffects) {
    constexpr u32 MAX_MS = 15000, STEP_MS = 50, EYES_ON_ME = 20, CUPPED_EMBER = 64, RANK = 0;
    for (u32 profession = 1; profession < CHAR_PROFESSIONS; ++profession) {
        NewPlayer newPlayer(profession, 6, 6);
        auto & [game, client] = newPlayer;
        GameInstance & instance = *client.player.instance;
        GameAgent & playerAgent = client.GetAgent();
        playerAgent.maxHealth = HIGH_HEALTH;
        const Coord2f position = GameGetPosition(instance, playerAgent);
        GameAgent & spider =
            GameAddAgent(instance, GameMakeMonster(CLASS_SPIDER, {position.x + 150, position.y}));
        spider.maxHealth = HIGH_HEALTH;
        const u32 allyId = AddFollower(client, PROFESSION_SHIELDSWORN).id;
        TakeStep(client);
        for (u32 i = 0; i < SKILL_SLOTS; ++i) {
            GameSkillBar::Slot & slot = playerAgent.skillBar->slots[i];
            const ConstSkill & skillData = ConstSkillGet(slot.skill);
            GameAgent & ally = *GameFindAgent(instance, allyId);
            const bool resurrects = GameGetSkillPurpose(slot.skill) == SKILL_PURPOSE_RESURRECT;
            if (resurrects) GameKill(instance, ally);
            for (u32 ms = 0; ms < MAX_MS && (!spider.cast.skill || playerAgent.cast.skill); ms += STEP_MS) {
                spider.energy = 1;
                PassTime(game, STEP_MS);
            }
            playerAgent.health = playerAgent.energy = 0.7f;
            slot.adrenaline = skillData.adrenaline;
            if (skillData.requiredConditions & SKILL_NEEDS_TARGET_BANE)
                GameAddBuff(instance, spider, CUPPED_EMBER, RANK, playerAgent);
            const u32 targetId = skillData.target == SKILL_TARGET_FOE         ? spider.id
                                 : skillData.target == SKILL_TARGET_DEAD_ALLY ? allyId
                                                                              : playerAgent.id;
            bool hasEffect = slot.skill == EYES_ON_ME;  // the spider attacks the player already
            const auto updates = CollectMessages<CharUpdateMsg>(game, client, [&] {
                EXPECT_EQ(GameUseSkill(instance, playerAgent, i, targetId), NOT_REFUSED)
                    << profession << ' ' << i;
                for (u32 ms = 0; ms < 1000 * skillData.activation + 3000; ms += STEP_MS) {
                    PassTime(game, STEP_MS);
                    hasEffect |= GameHasBuff(instance, spider, slot.skill) ||
                                 GameHasBuff(instance, playerAgent, slot.skill) ||
                                 (resurrects && !ally.IsDead()) ||
                                 (GameGetSkillPurpose(slot.skill) == SKILL_PURPOSE_GIVE_ENERGY &&
                                  playerAgent.energy > 0.8f);
                }
            });
            for (const CharUpdateMsg & update : updates)
                hasEffect |= (update.kind == CHAR_UPDATE_DAMAGE_SOURCE_SKILL && update.value == slot.skill) ||
                             (update.kind == CHAR_UPDATE_SKILL_STOP && update.agent == spider.id);
            EXPECT_TRUE(hasEffect) << profession << ' ' << i;
        }
    }
}

// Presses the keys of the first skills, as new players do, until one of the two is dead. Returns the used skills.
static std::set<u32> FightWithFirstSkills(PeerGame & game, TestPlayer & client, u32 foeId) {
    constexpr u32 USED_SLOTS = 3, MAX_MS = 60000, INTERVAL_MS = 500;
    const GameAgent & foe = *GameFindAgent(*client.player.instance, foeId);
    std::set<u32> usedSkills;
    for (u32 ms = 0; ms < MAX_MS && !foe.IsDead() && !client.GetAgent().IsDead(); ms += INTERVAL_MS) {
        for (u32 i = 0; i < USED_SLOTS; ++i) {
            const GameSkillBar::Slot & slot = client.GetAgent().skillBar->slots[i];
            client.Send(SkillUse{.agent = client.player.agentId,
                                 .skill = slot.skill,
                                 .copyIndex = slot.copyIndex,
                                 .target = foeId});
            if (client.GetAgent().cast.skill) usedSkills.insert(client.GetAgent().cast.skill);
        }
        PassTime(game, INTERVAL_MS);
    }
    return usedSkills;
}

// On the way out of both first towns, with short rests. In the first fights, all keys can be used.
TEST(ServerCombat, NewPlayerSurvivesFirstFights) {
    constexpr u32 FIGHTS = 6, FIGHTS_WITH_ENERGY = 3, USED_SLOTS = 3, MAX_REST_MS = 10000, REST_STEP_MS = 500;
    constexpr f32 MIN_HEALTH = 0.5f, NEAR_DISTANCE = 300;
    for (const auto & [town, wilds] : {std::pair{5u, 6u}, {40u, 49u}})
        for (u32 profession = 1; profession < CHAR_PROFESSIONS; ++profession) {
            NewPlayer newPlayer(profession, town, wilds);
            auto & [game, client] = newPlayer;
            GameInstance & instance = *client.player.instance;
            const GameAgent & playerAgent = client.GetAgent();
            const auto findNearestFoe = [&]() -> const GameAgent & {
                return *GameFindNearestAgent(instance, playerAgent, INFINITY, [&](const GameAgent & other) {
                    return GameIsFoe(playerAgent, other);
                });
            };
            std::set<u32> usedSkills;
            for (u32 fight = 0; fight < FIGHTS && !playerAgent.IsDead(); ++fight) {
                const u32 foeId = findNearestFoe().id;
                for (u32 i = 0; i < USED_SLOTS && fight < FIGHTS_WITH_ENERGY; ++i)
                    EXPECT_GE(
                        playerAgent.energy * static_cast<f32>(playerAgent.maxEnergy),
                        ConstSkillGetEnergyCost(ConstSkillGet(playerAgent.skillBar->slots[i].skill).energy))
                        << wilds << ' ' << profession << ' ' << fight;
                usedSkills.merge(FightWithFirstSkills(game, client, foeId));
                EXPECT_TRUE(GameFindAgent(instance, foeId)->IsDead()) << wilds << ' ' << profession;
                EXPECT_GT(playerAgent.health, MIN_HEALTH) << wilds << ' ' << profession << ' ' << fight;
                for (u32 ms = 0; ms < MAX_REST_MS && playerAgent.health < 1 &&
                                 GameGetDistance(instance, playerAgent, findNearestFoe()) > NEAR_DISTANCE;
                     ms += REST_STEP_MS)
                    PassTime(game, REST_STEP_MS);
            }
            // The first monsters can die before the last step of a combo.
            if (usedSkills.size() < USED_SLOTS)
                usedSkills.merge(FightWithFirstSkills(game, client, AddToughWolf(client, 100).id));
            EXPECT_EQ(usedSkills.size(), USED_SLOTS) << wilds << ' ' << profession;
        }
}

// After the first, solitary monsters, in all areas where characters begin.
TEST(ServerCombat, NewPlayerDefeatsFirstGroup) {
    constexpr u32 LEVEL = 2, LEVEL_EXPERIENCE = 100;
    constexpr f32 GROUP_RADIUS = 400;
    for (const auto & [town, wilds] : {std::pair{5u, 6u}, {40u, 49u}, {51u, 52u}})
        for (u32 profession = 1; profession < CHAR_PROFESSIONS; ++profession) {
            NewPlayer newPlayer(profession, town, wilds);
            auto & [game, client] = newPlayer;
            GameInstance & instance = *client.player.instance;
            const GameAgent & playerAgent = client.GetAgent();
            while (GameGetLevel(client.player) < LEVEL)
                game.Run([&] { GameGainExperience(client.player, LEVEL_EXPERIENCE); });
            const auto getGroup = [&](const GameAgent & monster) {
                std::vector<u32> ids;
                for (const auto & [id, other] : GameGetWorld(instance).agents)
                    if (GameIsMonster(other) &&
                        std::hypot(other.spawnPoint.x - monster.spawnPoint.x,
                                   other.spawnPoint.y - monster.spawnPoint.y) < GROUP_RADIUS)
                        ids.push_back(id);
                return ids;
            };
            const GameAgent * const first =
                GameFindNearestAgent(instance, playerAgent, INFINITY, [&](const GameAgent & other) {
                    return GameIsMonster(other) && getGroup(other).size() > 1;
                });
            ASSERT_TRUE(first);
            GameTeleport(instance, client.GetAgent(), {first->spawnPoint.x, first->spawnPoint.y - 700});
            for (const u32 foeId : getGroup(*first)) FightWithFirstSkills(game, client, foeId);
            EXPECT_FALSE(playerAgent.IsDead()) << wilds << ' ' << profession;
        }
}

TEST_F(ServerCombatTest, MissedSkillsHaveNoEffect) {
    constexpr u32 DAZZLE = 35, SCORCHED_NAME = 33, CRY = 17, MOTHS = 30, DROWNED_STEPS = 66, RANK = 8;
    const auto useSkill = [&](u32 skill, u32 target) {
        playerAgent.energy = 1;
        playerAgent.skillBar->SetSlot(0, skill);
        const GameRefusal refusal = GameUseSkill(instance, playerAgent, 0, target);
        PassTime(game, 1500);
        return refusal;
    };
    GameAgent & wolf = AddToughWolf(client, 400);
    EXPECT_EQ(useSkill(SCORCHED_NAME, wolf.id), NOT_REFUSED);
    EXPECT_EQ(wolf.order.targetId, playerAgent.id) << "damage over time provokes";
    PassTime(game, 3000);
    client.damage = 0;
    EXPECT_EQ(useSkill(DAZZLE, wolf.id), NOT_REFUSED);
    EXPECT_EQ(client.damage, 0) << "blind attacker misses";

    client.Send(CharMoveTo{.position = {wolf.spawnPoint.x, wolf.spawnPoint.y - 3000}});
    const u32 breadId = GameDropItem(instance, GAME_ITEM_BREAD, GameGetPosition(instance, wolf), 0, 0);
    client.Send(CharPickUp{.agent = breadId});
    EXPECT_EQ(useSkill(CRY, playerAgent.id), NOT_REFUSED);
    PassTime(game, 5000);
    EXPECT_FALSE(GameFindAgent(instance, breadId)) << "instant skill keeps the order";

    for (const u32 skill : {MOTHS, DROWNED_STEPS})
        GameAddBuff(instance, playerAgent, skill, RANK, playerAgent);
    EXPECT_GT(playerAgent.buffs[BUFF_BLOCK], 75u);
    EXPECT_LT(playerAgent.buffs[BUFF_BLOCK], 100u) << "all attacks are blocked";
}

TEST_F(ServerCombatTest, HarmlessAttackReportsReason) {
    constexpr u32 LULL = 40, FIRE_BOLT = 7;
    GameAgent & wolf = AddToughWolf(client, 100);
    const auto getDefenceResults = [&](const auto & action) {
        std::vector<u32> results;
        for (const CharUpdateMsg & update : CollectMessages<CharUpdateMsg>(game, client, action))
            if (update.kind == CHAR_UPDATE_DEFENCE_RESULT) results.push_back(update.value);
        return results;
    };
    const auto attack = [&] { GameResolveAttack(instance, playerAgent, wolf, playerAgent.weapon); };
    const auto useLull = [&] { GameApplySkill(instance, playerAgent, LULL, wolf.id); };
    using DefenceResults = std::vector<u32>;
    EXPECT_EQ(getDefenceResults(attack), DefenceResults{});
    EXPECT_EQ(getDefenceResults(useLull), DefenceResults{CHAR_DEFENCE_NO_EFFECT}) << "target was not casting";
    wolf.skillBar = std::make_shared<GameSkillBar>();
    wolf.cast.skill = FIRE_BOLT;
    EXPECT_EQ(getDefenceResults(useLull), DefenceResults{});
    EXPECT_FALSE(wolf.cast.skill);
    wolf.buffs[BUFF_BLOCK] = 100;
    EXPECT_EQ(getDefenceResults(attack), DefenceResults{CHAR_DEFENCE_BLOCKED});
    playerAgent.buffs[BUFF_BLIND] = 1;
    EXPECT_EQ(getDefenceResults(attack), DefenceResults{CHAR_DEFENCE_MISSED});
    wolf.isReturningToSpawn = true;
    EXPECT_EQ(getDefenceResults(attack), DefenceResults{CHAR_DEFENCE_NO_EFFECT});
}

TEST_F(ServerCombatTest, DeathMessageNamesKillerAndHelp) {
    const u32 wolfId = AddWolf(client, 300).id,
              sentryId = GameAddAgent(instance, GameMakeMonster(CLASS_SKELETON, {300, 0})).id;
    const auto getDeathText = [&](const auto & action) {
        std::u16string allText;
        for (const ChatNoticeMsg & line : CollectMessages<ChatNoticeMsg>(game, client, action))
            allText += line.text;
        PassTime(game, 50);
        GameResurrect(instance, playerAgent);
        return allText;
    };
    const auto contains = [](const std::u16string & text, const char16_t * part) {
        return text.find(part) != text.npos;
    };
    for (u32 deathCount = 1; deathCount <= 4; ++deathCount) {
        const std::u16string text = getDeathText([&] { GameDamageOrHeal(instance, playerAgent, 1, wolfId); });
        EXPECT_TRUE(contains(text, u"A Marsh Wolf (level 1) killed you."));
        EXPECT_EQ(contains(text, u"Henchmen"), deathCount < 4) << deathCount;
    }
    const std::u16string text = getDeathText([&] {
        GameDamageOrHeal(instance, playerAgent, 0.5f, wolfId);
        GameProvoke(instance, playerAgent, *GameFindAgent(instance, sentryId));  // its buff causes the damage
        GameKill(instance, playerAgent);
    });
    EXPECT_TRUE(contains(text, u"Bone Sentry"));
    constexpr u32 HERO = 1;
    TestPlayer other(game, u"Oda Fen", 6, {.saveData = {{"heroes", {'A' + HERO}}}});
    GameAgent & hero = *GameFindAgent(instance, GameGetHeroAgentId(other.player, HERO));
    hero.team = GAME_TEAM_MONSTERS;  // as in a match
    EXPECT_TRUE(contains(getDeathText([&] { GameDamageOrHeal(instance, playerAgent, 1, hero.id); }),
                         u"A companion of Oda Fen (level"));
    EXPECT_TRUE(contains(getDeathText([&] { GameDamageOrHeal(instance, playerAgent, 1, playerAgent.id); }),
                         u"You died."));
}

TEST_F(ServerCombatTest, BuffsSetStatusBits) {
    constexpr u32 DAZZLE = 35, RANK = 0;
    GameAgent & wolf = AddWolf(client, 400);
    GameAddBuff(instance, wolf, DAZZLE, RANK, playerAgent);
    PassTime(game, 1000);
    EXPECT_TRUE(client.statuses[wolf.id] & CHAR_STATUS_AILMENT);
    PassTime(game, 1000 * GameGetSkillBuff(DAZZLE, RANK).seconds);
    EXPECT_FALSE(client.statuses[wolf.id] & CHAR_STATUS_AILMENT);
}

// Without an effect on the target, there is no visual effect.
TEST_F(ServerCombatTest, SupportSkillsShowEffectOnTarget) {
    constexpr u32 DAWN_OVER_ALL = 28, WAKE_THE_CAMP = 63;
    const u32 deadAllyId = AddFollower(client, PROFESSION_SHIELDSWORN).id;
    GameKill(instance, *GameFindAgent(instance, deadAllyId));
    const auto getAgentsWithEffect = [&](u32 skill) {
        std::set<u32> agentIds;
        for (const CharUpdateMsg & update : CollectMessages<CharUpdateMsg>(
                 game, client, [&] { GameApplySkill(instance, playerAgent, skill, playerAgent.id); }))
            if (update.kind == CHAR_UPDATE_EFFECT) agentIds.insert(update.agent);
        return agentIds;
    };
    EXPECT_EQ(getAgentsWithEffect(DAWN_OVER_ALL), std::set<u32>{playerAgent.id});
    EXPECT_EQ(getAgentsWithEffect(WAKE_THE_CAMP), std::set<u32>{deadAllyId});
    EXPECT_EQ(getAgentsWithEffect(WAKE_THE_CAMP), std::set<u32>{}) << "all are alive";
}

TEST_F(ServerCombatTest, InstantSkillDoesNotBlockNextSkill) {
    constexpr u32 BRACED_FEET = 17, HOLD_THE_LINE = 19;
    playerAgent.skillBar->SetSlot(0, BRACED_FEET);
    playerAgent.skillBar->SetSlot(1, HOLD_THE_LINE);
    for (const u32 slot : {0u, 1u})
        EXPECT_EQ(GameUseSkill(instance, playerAgent, slot, playerAgent.id), NOT_REFUSED);
    PassTime(game, 100);
    for (const u32 skill : {BRACED_FEET, HOLD_THE_LINE})
        EXPECT_TRUE(GameHasBuff(instance, playerAgent, skill)) << skill;
}

// Energy is saved as a fraction, so rounding must not make a point unavailable.
TEST(ServerCombat, ExactEnergyIsEnoughForSkill) {
    constexpr u32 EVERBURNING_WICK = 31, LAMPLIGHT = 4;
    for (u32 maxEnergy = 23; maxEnergy < 56; ++maxEnergy) {
        PeerGame game;
        game.areMonstersPassive = true;
        TestPlayer client(game, u"Maren Tal", 6);
        GameInstance & instance = *client.player.instance;
        GameAgent & playerAgent = client.GetAgent();
        GameSetMaxHealthAndEnergy(instance, playerAgent, playerAgent.maxHealth, maxEnergy);
        playerAgent.skillBar->SetSlot(0, EVERBURNING_WICK);
        playerAgent.skillBar->SetSlot(1, LAMPLIGHT);
        playerAgent.energy = 1;
        ASSERT_EQ(GameUseSkill(instance, playerAgent, 0, playerAgent.id), NOT_REFUSED);
        PassTime(game, 2100);
        const f32 remainingPoints = std::round(playerAgent.energy * static_cast<f32>(playerAgent.maxEnergy));
        for (f32 points = remainingPoints; points >= 5; points -= 5) {
            playerAgent.skillBar->slots[1].readyMs = 0;
            EXPECT_EQ(GameUseSkill(instance, playerAgent, 1, playerAgent.id), NOT_REFUSED)
                << points << " of " << maxEnergy;
            PassTime(game, 1100);
        }
        EXPECT_GE(playerAgent.energy, 0);
    }
}

// Also while a projectile is in the air: clients attribute all later updates to it.
TEST_F(ServerCombatTest, EnergyCostFollowsSkillMessage) {
    constexpr u32 FIRE_BOLT = 7;
    playerAgent.skillBar->SetSlot(0, FIRE_BOLT);
    client.updateKinds.clear();
    EXPECT_EQ(GameUseSkill(instance, playerAgent, 0, AddWolf(client, 400).id), NOT_REFUSED);
    const auto beginUpdate = std::ranges::find(client.updateKinds, u32{CHAR_UPDATE_SKILL_BEGIN});
    EXPECT_TRUE(std::count(beginUpdate, client.updateKinds.end(), u32{CHAR_UPDATE_ENERGY_SPENT}));
}

TEST(ServerCombat, FollowOrderContinuesAfterHealing) {
    constexpr u32 LAMPLIGHT = 4;
    PeerGame game;
    game.areMonstersPassive = true;
    TestPlayer healer(game, u"Maren Tal", 6), other(game, u"Oda Fen", 6);
    GameInstance & instance = *healer.player.instance;
    healer.GetAgent().skillBar->SetSlot(0, LAMPLIGHT);
    healer.Send(CharFollow{.agent = other.player.agentId});
    PassTime(game, 500);
    healer.Send(SkillUse{.agent = healer.player.agentId, .skill = LAMPLIGHT, .target = other.player.agentId});
    PassTime(game, 1500);
    const Coord2f position = GameGetPosition(instance, other.GetAgent());
    other.Send(CharMoveTo{.position = {position.x, position.y + 600}});
    PassTime(game, 5000);
    EXPECT_LT(GameGetDistance(instance, healer.GetAgent(), other.GetAgent()), 200);
}

TEST(ServerCombat, FollowOrderEndsWhenTargetRespawns) {
    PeerGame game;
    game.areMonstersPassive = true;
    TestPlayer follower(game, u"Maren Tal", 6), other(game, u"Oda Fen", 6);
    GameInstance & instance = *follower.player.instance;
    const Coord2f start = GameGetSpawn(6, 0).point, farPosition = {start.x, start.y + 3000};
    for (TestPlayer * const client : {&follower, &other})
        GameTeleport(instance, client->GetAgent(), {farPosition.x, farPosition.y});
    follower.Send(CharFollow{.agent = other.player.agentId});
    PassTime(game, 1000);
    game.Run([&] { GameKill(instance, other.GetAgent()); });
    PassTime(game, 45000);
    ASSERT_FALSE(other.GetAgent().IsDead());
    const Coord2f position = GameGetPosition(instance, follower.GetAgent());
    EXPECT_LT(std::hypot(position.x - farPosition.x, position.y - farPosition.y), 300);
}

TEST(ServerCombat, HealingPrecedesFollowOrder) {
    constexpr u32 WARM_HANDS = 27;
    PeerGame game;
    game.areMonstersPassive = true;
    TestPlayer healer(game, u"Maren Tal", 6), other(game, u"Oda Fen", 6);
    GameInstance & instance = *healer.player.instance;
    const Coord2f position = GameGetPosition(instance, healer.GetAgent());
    GameTeleport(instance, other.GetAgent(), {position.x + 600, position.y});
    healer.GetAgent().skillBar->SetSlot(0, WARM_HANDS);
    healer.Send(
        SkillUse{.agent = healer.player.agentId, .skill = WARM_HANDS, .target = other.player.agentId});
    PassTime(game, 200);
    healer.Send(CharFollow{.agent = other.player.agentId});
    PassTime(game, 5000);
    EXPECT_EQ(std::ranges::count(healer.updateKinds, u32{CHAR_UPDATE_SKILL_IMPACT}), 1);
    EXPECT_EQ(healer.GetAgent().order.kind, GameOrder::FOLLOW);
}

TEST(ServerCombat, PlayersApproachDistantTargets) {
    constexpr u32 LAMPLIGHT = 4;
    PeerGame game;
    game.areMonstersPassive = true;
    TestPlayer healer(game, u"Maren Tal", 6), other(game, u"Oda Fen", 6);
    GameInstance & instance = *healer.player.instance;
    GameAgent & wolf = AddWolf(healer, 0);
    for (GameAgent * agent : {&other.GetAgent(), &wolf}) GameTeleport(instance, *agent, {4000, -7000});
    healer.GetAgent().skillBar->SetSlot(0, LAMPLIGHT);
    const auto startsWalking = [&](const auto & request) {
        GameTeleport(instance, healer.GetAgent(), {0, -7000});
        healer.Send(request);
        PassTime(game, 200);
        return GameIsWalking(instance, healer.GetAgent());
    };
    EXPECT_TRUE(startsWalking(
        SkillUse{.agent = healer.player.agentId, .skill = LAMPLIGHT, .target = other.player.agentId}));
    EXPECT_TRUE(startsWalking(CharAttack{.agent = wolf.id}));
}

TEST_F(ServerCombatTest, SelfHealDoesNotInterruptMovement) {
    constexpr u32 LAMPLIGHT = 4;
    const Coord2f position = GameGetPosition(instance, playerAgent);
    const u32 breadId = GameDropItem(instance, GAME_ITEM_BREAD, {position.x + 600, position.y}, 0, 0);
    playerAgent.skillBar->SetSlot(0, LAMPLIGHT);
    client.Send(CharPickUp{.agent = breadId});
    PassTime(game, 500);
    client.Send(SkillUse{.agent = playerAgent.id, .skill = LAMPLIGHT, .target = playerAgent.id});
    PassTime(game, 6000);
    EXPECT_EQ(std::ranges::count(client.updateKinds, u32{CHAR_UPDATE_SKILL_IMPACT}), 1);
    EXPECT_FALSE(GameFindAgent(instance, breadId));
}

TEST(ServerCombat, RenewedBuffUsesNewRank) {
    constexpr u32 EVERBURNING_WICK = 31;
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", 6);
    GameAgent & playerAgent = client.GetAgent();
    GameAddBuff(*client.player.instance, playerAgent, EVERBURNING_WICK, 1, playerAgent);
    const u32 previousAmount = playerAgent.buffs[BUFF_HEAL_OVER_TIME];
    GameAddBuff(*client.player.instance, playerAgent, EVERBURNING_WICK, 12, playerAgent);
    EXPECT_GT(playerAgent.buffs[BUFF_HEAL_OVER_TIME], previousAmount);
}

TEST_F(ServerCombatTest, TitleRankStrengthensItsSkill) {
    constexpr u32 THANKS = 59;
    playerAgent.maxHealth = HIGH_HEALTH;
    const auto getHealedPoints = [&] {
        playerAgent.health = 0.5f;
        GameApplySkill(instance, playerAgent, THANKS, playerAgent.id);
        return (playerAgent.health - 0.5f) * HIGH_HEALTH;
    };
    const SkillValueRange & healthRange = ConstSkillGet(THANKS).valueRanges[0];
    EXPECT_NEAR(getHealedPoints(), healthRange.low, 1);
    game.Run([&] { GameGainTitlePoints(client.player, TITLE_PATHFINDER, 600); });
    EXPECT_NEAR(getHealedPoints(), healthRange.high, 1);
}

TEST(ServerCombat, MoraleCommandIsClamped) {
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", 6);
    const u32 health = client.GetAgent().maxHealth;
    for (const char16_t * command : {u"/morale 0", u"/morale 10"}) {
        client.Say(command);
        game.Run([&] { GameKill(*client.player.instance, client.GetAgent()); });
        EXPECT_LE(client.GetAgent().maxHealth, health);
        EXPECT_GT(client.GetAgent().maxEnergy, 0u);
        GameResurrect(*client.player.instance, client.GetAgent());
    }
}

// Players often press a key twice.
TEST_F(ServerCombatTest, RepeatedSkillRequestKeepsTheFirst) {
    constexpr u32 FIRE_BOLT = 7, SURE_CUT = 1, LAMPLIGHT = 4;
    GameAgent & wolf = AddToughWolf(client, 600);
    playerAgent.skillBar->SetSlot(0, FIRE_BOLT);
    playerAgent.skillBar->SetSlot(1, LAMPLIGHT);
    playerAgent.skillBar->SetSlot(2, SURE_CUT);
    const auto countNoticesOnUse = [&](u32 skill) {
        const auto received = CollectMessages<ChatNoticeMsg>(game, client, [&] {
            client.Send(SkillUse{.agent = playerAgent.id, .skill = skill, .target = wolf.id});
        });
        return received.size();
    };
    EXPECT_EQ(countNoticesOnUse(SURE_CUT), 0u);
    PassTime(game, 200);
    client.Send(CharAttack{.agent = wolf.id});  // once with the skill, then without
    PassTime(game, 5000);
    EXPECT_EQ(std::ranges::count(client.updateKinds, u32{CHAR_UPDATE_ATTACK_SKILL_BEGIN}), 1);
    EXPECT_EQ(playerAgent.order.targetId, wolf.id);

    EXPECT_EQ(countNoticesOnUse(FIRE_BOLT), 0u);
    PassTime(game, 200);
    EXPECT_EQ(countNoticesOnUse(FIRE_BOLT), 0u) << "already casting";
    EXPECT_EQ(playerAgent.cast.skill, FIRE_BOLT);
    EXPECT_EQ(countNoticesOnUse(LAMPLIGHT), 1u);
}

TEST(ServerCombat, AttackingAnotherFoeChangesTarget) {
    constexpr u32 FIRE_BOLT = 7, SURE_CUT = 1;
    for (const u32 skill : {FIRE_BOLT, SURE_CUT}) {
        PeerGame game;
        game.areMonstersPassive = true;
        TestPlayer client(game, u"Maren Tal", 6);
        GameAgent &playerAgent = client.GetAgent(), &first = AddWolf(client, 80),
                  &second = AddWolf(client, 200);
        first.maxHealth = second.maxHealth = 100000;
        playerAgent.skillBar->SetSlot(0, skill);
        client.Send(CharAttack{.agent = first.id});
        PassTime(game, 2000);
        client.Send(SkillUse{.agent = playerAgent.id, .skill = skill, .target = second.id});
        PassTime(game, 5000);
        EXPECT_EQ(playerAgent.order.targetId, skill == SURE_CUT ? second.id : first.id) << "cast has ended";
    }
}

TEST(ServerCombat, MovementCancelsCast) {
    constexpr u32 FIRE_BOLT = 7, SURE_CUT = 1;
    for (const u32 skill : {FIRE_BOLT, SURE_CUT}) {
        PeerGame game;
        game.areMonstersPassive = true;
        TestPlayer client(game, u"Maren Tal", 6);
        GameInstance & instance = *client.player.instance;
        const bool isAttackSkill = skill == SURE_CUT;
        const GameAgent & wolf = AddWolf(client, isAttackSkill ? 80 : 500);
        client.GetAgent().skillBar->SetSlot(0, skill);
        EXPECT_EQ(GameUseSkill(instance, client.GetAgent(), 0, wolf.id), NOT_REFUSED);
        client.Send(CharMoveTo{.position = {wolf.spawnPoint.x - 900, wolf.spawnPoint.y}});
        PassTime(game, 100);
        const auto wasSent = [&](u32 kind) { return std::ranges::count(client.updateKinds, kind) != 0; };
        EXPECT_EQ(wasSent(CHAR_UPDATE_SKILL_STOP), !isAttackSkill);
        EXPECT_EQ(wasSent(CHAR_UPDATE_ATTACK_SKILL_STOP), isAttackSkill);
        EXPECT_EQ(wasSent(CHAR_UPDATE_ACTION_STOP), isAttackSkill) << "attack animation must stop";
    }
}

TEST_F(ServerCombatTest, WeaponChangeEndsBowAttack) {
    constexpr u32 AIMED_SHOT = 11;
    const auto equip = [&](u32 def) {
        GameEquip(client.player, GameGiveItem(client.player, {.def = def})->id);
    };
    const GameAgent & wolf = AddWolf(client, 800);
    playerAgent.skillBar->SetSlot(0, AIMED_SHOT);
    equip(GAME_ITEM_BOW);
    EXPECT_EQ(GameUseSkill(instance, playerAgent, 0, wolf.id), NOT_REFUSED);
    PassTime(game, 200);
    equip(GAME_ITEM_SWORD);
    EXPECT_EQ(std::ranges::count(client.updateKinds, u32{CHAR_UPDATE_ACTION_STOP}), 1)
        << "released arrow still flies";
    PassTime(game, 2000);
    EXPECT_EQ(wolf.health, 1);
}

// Neither for an attack nor for a skill.
TEST(ServerCombat, SkillOrderEndsWhenFoeIsRemoved) {
    constexpr u32 SURE_CUT = 1;
    for (const bool isPlayer : {false, true})
        for (const bool dies : {false, true}) {
            PeerGame game;
            game.areMonstersPassive = true;
            TestPlayer client(game, u"Maren Tal", 6);
            GameInstance & instance = *client.player.instance;
            GameAgent & wolf = AddWolf(client, 700);
            GameAgent & agent = isPlayer ? client.GetAgent() : AddFollower(client, PROFESSION_SHIELDSWORN);
            agent.order = {GameOrder::ATTACK, wolf.id};
            for (u32 slot = 0; slot < SKILL_SLOTS; ++slot) agent.skillBar->SetSlot(slot, slot ? 0 : SURE_CUT);
            if (isPlayer) EXPECT_EQ(GameUseSkill(instance, agent, 0, wolf.id), NOT_REFUSED);
            PassTime(game, 500);
            EXPECT_TRUE(GameIsWalking(instance, agent));
            if (dies) {
                GameKill(instance, wolf);
            } else {
                wolf.isReturningToSpawn = true;
                GameWalkTo(instance, wolf, {wolf.spawnPoint.x + 900, wolf.spawnPoint.y});
            }
            const auto received = CollectMessages<ChatNoticeMsg>(game, client, [&] { PassTime(game, 200); });
            EXPECT_NE(agent.order.targetId, wolf.id) << isPlayer << dies;
            EXPECT_EQ(received.size(), isPlayer && !dies ? 1u : 0u) << "no message about a dead target";
        }
}

TEST(ServerCombat, SkillOrderEndsWhenAllyCannotBeHelped) {
    constexpr u32 WARM_HANDS = 27, REKINDLE = 29;
    for (const u32 skill : {WARM_HANDS, REKINDLE}) {
        PeerGame game;
        game.areMonstersPassive = true;
        TestPlayer healer(game, u"Maren Tal", 6), other(game, u"Oda Fen", 6);
        GameInstance & instance = *healer.player.instance;
        GameTeleport(instance, healer.GetAgent(), {0, -7000});
        GameTeleport(instance, other.GetAgent(), {1350, -7000});
        other.GetAgent().health = 0.5f;
        if (skill == REKINDLE) GameKill(instance, other.GetAgent());
        healer.GetAgent().skillBar->SetSlot(0, skill);
        EXPECT_EQ(GameUseSkill(instance, healer.GetAgent(), 0, other.player.agentId), NOT_REFUSED);
        PassTime(game, 500);
        EXPECT_TRUE(GameIsWalking(instance, healer.GetAgent()));
        skill == REKINDLE ? GameResurrect(instance, other.GetAgent()) : GameKill(instance, other.GetAgent());
        PassTime(game, 200);
        EXPECT_FALSE(GameIsWalking(instance, healer.GetAgent())) << skill;
    }
}

TEST_F(ServerCombatTest, ReplacingSkillIsNotRecharging) {
    constexpr u32 FIRE_BOLT = 7, LAMPLIGHT = 4;
    const GameSkillBar::Slot & slot = playerAgent.skillBar->slots[0];
    playerAgent.skillBar->SetSlot(0, FIRE_BOLT);
    EXPECT_EQ(GameUseSkill(instance, playerAgent, 0, AddWolf(client, 400).id), NOT_REFUSED);
    PassTime(game, 100);
    GameSetSkillSlot(client.player, 0, LAMPLIGHT);
    PassTime(game, 3000);
    EXPECT_EQ(slot.skill, LAMPLIGHT);
    EXPECT_EQ(slot.readyMs, 0u) << "only the old skill is recharging";
}

TEST(ServerCombat, AttributesAndCustomisedWeaponAddDamage) {
    constexpr u32 DEEP_WELLS = 21, SWORDCRAFT = 1;
    PeerGame game;
    for (const u32 profession : {PROFESSION_STORMCALLER, PROFESSION_SHIELDSWORN}) {
        GameCharacter savedCharacter;
        savedCharacter.appearance = CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, profession);
        TestPlayer client(game, u"Maren Tal", 5, savedCharacter);
        const u32 previousMaxEnergy = client.GetAgent().maxEnergy,
                  attribute = profession == PROFESSION_STORMCALLER ? DEEP_WELLS : SWORDCRAFT;
        GameItem & sword = *GameGiveItem(client.player, {.def = GAME_ITEM_SWORD});
        GameEquip(client.player, sword.id);
        const f32 untrainedFactor = client.GetAgent().weapon.damageFactor;
        client.Send(AttribIncrease{.agent = client.player.agentId, .attribute = attribute});
        GameOnItemChanged(client.player, sword);
        EXPECT_EQ(client.GetAgent().maxEnergy, previousMaxEnergy + (attribute == DEEP_WELLS));
        const f32 trainedFactor = client.GetAgent().weapon.damageFactor;
        EXPECT_EQ(trainedFactor > untrainedFactor, attribute == SWORDCRAFT);
        sword.customerMark = GameGetCustomerMark(client.player);
        GameOnItemChanged(client.player, sword);
        EXPECT_GT(client.GetAgent().weapon.damageFactor, trainedFactor);
        client.Send(ItemDrop{.item = sword.id, .quantity = 1});
    }
}

// After the whole party has died, its companions respawn with the player, not before.
TEST(ServerCombat, LonePlayerRespawnsAtMapStart) {
    constexpr u32 REKINDLE = 29;
    for (const bool isAllyPlayer : {false, true}) {
        PeerGame game;
        game.areMonstersPassive = true;
        TestPlayer client(game, u"Maren Tal", 6), teammate(game, u"Oda Fen", 6);
        GameInstance & instance = *client.player.instance;
        const Coord2f start = GameGetPosition(instance, client.GetAgent()),
                      farPosition = {start.x, start.y + 1000};
        if (isAllyPlayer) GamePartyMerge(*GameGetParty(teammate.player), *GameGetParty(client.player));
        GameAgent & other = isAllyPlayer ? teammate.GetAgent() : AddFollower(client, PROFESSION_THORNWALKER);
        if (isAllyPlayer) other.skillBar->SetSlot(0, REKINDLE);
        GameTeleport(instance, client.GetAgent(), {farPosition.x, farPosition.y});
        GameTeleport(instance, other, {farPosition.x + 50, farPosition.y});
        game.Run([&] { GameKill(instance, other); });
        PassTime(game, 2000);
        game.Run([&] { GameKill(instance, client.GetAgent()); });
        PassTime(game, 9000);
        EXPECT_TRUE(client.GetAgent().IsDead()) << isAllyPlayer;
        PassTime(game, 2500);
        EXPECT_FALSE(client.GetAgent().IsDead()) << isAllyPlayer;
        EXPECT_LT(GameGetPosition(instance, client.GetAgent()).y, start.y + 500) << isAllyPlayer;
        EXPECT_FALSE(other.IsDead()) << isAllyPlayer;
        EXPECT_LT(GameGetDistance(instance, other, client.GetAgent()), 500) << isAllyPlayer;
    }
}

// Deaths lower the maximum energy, which can then be below a skill's cost.
TEST_F(ServerCombatTest, SkillAboveMaxEnergyUsesAllEnergy) {
    constexpr u32 REKINDLE = 29;
    GameAgent & deadAlly = AddFollower(client, PROFESSION_SHIELDSWORN);
    client.Say(u"/morale 40");
    GameKill(instance, deadAlly);
    playerAgent.skillBar->SetSlot(0, REKINDLE);
    playerAgent.energy = 0.9f;
    EXPECT_EQ(GameUseSkill(instance, playerAgent, 0, deadAlly.id), REFUSED_NO_ENERGY);
    playerAgent.energy = 1;
    EXPECT_EQ(GameUseSkill(instance, playerAgent, 0, deadAlly.id), NOT_REFUSED);
    EXPECT_EQ(playerAgent.energy, 0);
}

TEST_F(ServerCombatTest, RespawnWaitsForResurrectionCast) {
    constexpr u32 REKINDLE = 29;
    GameAgent & deadAlly = AddFollower(client, PROFESSION_SHIELDSWORN);
    client.Say(u"/morale 85");
    GameKill(instance, deadAlly);
    EXPECT_EQ(GameGetMorale(instance, playerAgent.id), 85u) << "death of an ally raises no morale";
    PassTime(game, 6000);
    playerAgent.skillBar->SetSlot(0, REKINDLE);
    EXPECT_EQ(GameUseSkill(instance, playerAgent, 0, deadAlly.id), NOT_REFUSED);
    PassTime(game, 5500);
    EXPECT_TRUE(deadAlly.IsDead());
    PassTime(game, 1000);
    EXPECT_FALSE(deadAlly.IsDead());
}

TEST_F(ServerCombatTest, ResurrectionStopsWhenTargetIsAlive) {
    constexpr u32 REKINDLE = 29;
    GameAgent & healer = AddFollower(client, PROFESSION_LAMPBEARER);
    GameKill(instance, playerAgent);
    PassTime(game, 4000);
    EXPECT_EQ(healer.cast.skill, REKINDLE);
    GameResurrect(instance, playerAgent);
    PassTime(game, 100);
    EXPECT_EQ(healer.cast.skill, 0u);

    playerAgent.skillBar->SetSlot(0, REKINDLE);
    GameKill(instance, healer);
    EXPECT_EQ(GameUseSkill(instance, playerAgent, 0, healer.id), NOT_REFUSED);
    PassTime(game, 1000);
    EXPECT_EQ(playerAgent.cast.skill, REKINDLE);
    GameResurrect(instance, healer);
    PassTime(game, 100);
    EXPECT_EQ(playerAgent.cast.skill, 0u) << "pointless cast must stop";
}

// The client selects the next target a moment after the death.
TEST_F(ServerCombatTest, NoTargetErrorAfterFoeDied) {
    constexpr u32 FIRE_BOLT = 7;
    GameAgent & wolf = AddWolf(client, 200);
    playerAgent.skillBar->SetSlot(0, FIRE_BOLT);
    GameKill(instance, wolf);
    for (const u32 target : {wolf.id, 0u}) {
        const auto received = CollectMessages<ChatNoticeMsg>(game, client, [&] {
            client.Send(SkillUse{.agent = playerAgent.id, .skill = FIRE_BOLT, .target = target});
        });
        EXPECT_EQ(received.empty(), target != 0);
    }
}

TEST_F(ServerCombatTest, InterruptNeedsACastAndDelaysTheNext) {
    constexpr u32 LULL = 40, FIRE_BOLT = 7;
    GameAgent & hero = AddFollower(client, PROFESSION_LAMPBEARER);
    hero.skillBar = std::make_shared<GameSkillBar>();
    hero.skillBar->SetSlot(0, LULL);
    GameAgent & wolf = AddToughWolf(client, 200);
    client.Send(CharAttack{.agent = wolf.id});
    PassTime(game, 5000);
    ASSERT_EQ(hero.order.targetId, wolf.id);
    EXPECT_EQ(hero.energy, 1);
    wolf.skillBar = std::make_shared<GameSkillBar>();
    wolf.skillBar->SetSlot(0, FIRE_BOLT);
    wolf.cast = {.skill = FIRE_BOLT, .endMs = GameGetWorld(instance).nowMs + 100000};
    PassTime(game, 200);
    EXPECT_LT(hero.energy, 1);
    PassTime(game, 400);
    EXPECT_FALSE(wolf.cast.skill);
    EXPECT_GT(wolf.skillBar->slots[0].readyMs, GameGetWorld(instance).nowMs);
}

TEST_F(ServerCombatTest, DeadAgentsDoNotCollide) {
    GameAgent &nearWolf = AddWolf(client, 400), &farWolf = AddWolf(client, 470);
    GameAgent & hero = AddFollower(client, PROFESSION_SHIELDSWORN);
    hero.skillBar = std::make_shared<GameSkillBar>();
    GameTeleport(instance, hero, {nearWolf.spawnPoint.x - 92, nearWolf.spawnPoint.y});
    GameFindFollower(instance, hero.id)->lockedTargetId = farWolf.id;
    farWolf.maxHealth = 100000;
    GameKill(instance, nearWolf);
    PassTime(game, 3000);
    EXPECT_LT(farWolf.health, 1);
}

TEST_F(ServerCombatTest, MonsterAttacksAllAttackersInTurn) {
    constexpr f32 BOW_DISTANCE = 700;
    GameEquip(client.player, GameGiveItem(client.player, {.def = GAME_ITEM_BOW})->id);
    GameAgent & wolf = AddToughWolf(client, BOW_DISTANCE);
    GameAgent & hero = AddFollower(client, PROFESSION_SHIELDSWORN);
    GameTeleport(instance, hero, {wolf.spawnPoint.x - 90, wolf.spawnPoint.y});
    wolf.order = {GameOrder::ATTACK, hero.id};
    client.Send(CharAttack{.agent = wolf.id});
    PassTime(game, 3000);
    GameKill(instance, hero);
    PassTime(game, 200);
    EXPECT_LT(wolf.health, 1) << "still attacked from a distance";
    EXPECT_EQ(wolf.order.targetId, playerAgent.id);

    constexpr u32 FIRE_BOLT = 7;
    GameAgent & other = AddFollower(client, PROFESSION_SHIELDSWORN);
    GameTeleport(instance, other, {wolf.spawnPoint.x - 90, wolf.spawnPoint.y});
    wolf.order = {GameOrder::ATTACK, other.id};
    client.Send(CharCancelAction{});
    playerAgent.skillBar->SetSlot(0, FIRE_BOLT);
    client.Send(SkillUse{.agent = playerAgent.id, .skill = FIRE_BOLT, .target = wolf.id});
    PassTime(game, 2000);
    client.Send(CharCancelAction{});  // instead of arrows after the spell
    PassTime(game, 2000);
    ASSERT_LT(wolf.health, 1) << "attacked by a caster";
    GameKill(instance, other);
    PassTime(game, 200);
    EXPECT_EQ(wolf.order.targetId, playerAgent.id);
    GameAgent & third = AddFollower(client, PROFESSION_SHIELDSWORN);
    third.maxHealth = HIGH_HEALTH;
    GameTeleport(instance, third, {wolf.spawnPoint.x - 90, wolf.spawnPoint.y});
    wolf.order = {GameOrder::ATTACK, third.id};
    PassTime(game, 15000);
    for (GameAgent * const teammate : {&hero, &other, &third})  // some have been resurrected
        if (!teammate->IsDead()) GameKill(instance, *teammate);
    PassTime(game, 200);
    EXPECT_TRUE(wolf.isReturningToSpawn) << "no longer attacks this player";
    wolf.isReturningToSpawn = false;
    wolf.order = {GameOrder::ATTACK, playerAgent.id};

    GameTeleport(instance, playerAgent, {wolf.spawnPoint.x, wolf.spawnPoint.y + 3000});
    GameTeleport(instance, wolf, {wolf.spawnPoint.x, wolf.spawnPoint.y + 1600});
    GameAddBuff(instance, wolf, 33, 12, playerAgent);  // damage over time
    client.Send(CharAttack{.agent = wolf.id});
    PassTime(game, 100);
    EXPECT_TRUE(wolf.isReturningToSpawn);
    EXPECT_EQ(wolf.buffs[BUFF_DAMAGE_OVER_TIME], 0u);
    EXPECT_EQ(playerAgent.order.kind, GameOrder::NONE) << "monster has given up";
}

TEST(ServerCombat, MonstersDoNotRespawnNearPlayers) {
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", 6);
    GameInstance & instance = *client.player.instance;
    const auto countMonsters = [&] {
        return std::ranges::count_if(GameGetWorld(instance).agents, [](const auto & entry) {
            return entry.second.team == GAME_TEAM_MONSTERS;
        });
    };
    TakeStep(client);
    GameAgent & wolf = AddWolf(client, 300);
    const Coord2f spawnPoint = wolf.spawnPoint;
    const auto monsterCount = countMonsters();
    GameKill(instance, wolf);
    PassTime(game, 60000);
    EXPECT_EQ(client.damage, 0);
    EXPECT_LT(countMonsters(), monsterCount);
    for (const f32 distance : {1400.0f, 1600.0f}) {  // at bow range, and beyond
        GameTeleport(instance, client.GetAgent(), {spawnPoint.x, spawnPoint.y + distance});
        PassTime(game, 21000);
        EXPECT_EQ(countMonsters() == monsterCount, distance > 1500) << distance;
    }
}

// The player may still see the loading screen.
TEST(ServerCombat, ArrivingPlayersAreProtected) {
    constexpr f32 SIGHT_DISTANCE = 300;
    constexpr u32 IDLE_MS = 60000;
    for (const bool givesCommand : {false, true}) {
        PeerGame game;
        TestPlayer client(game, u"Maren Tal", 6);
        GameAgent & hero = AddFollower(client, PROFESSION_SHIELDSWORN);
        AddToughWolf(client, SIGHT_DISTANCE);
        PassTime(game, IDLE_MS);
        EXPECT_EQ(client.damage, 0);
        EXPECT_EQ(hero.health, 1) << "companions are protected, too";
        givesCommand ? client.Send(MapPartyFlag{.point = hero.initialPosition}) : TakeStep(client);
        PassTime(game, 5000);
        EXPECT_LT(client.GetAgent().health + hero.health, 2) << givesCommand;
    }
}

TEST_F(ServerCombatTest, ChasingMonsterStopsNextToTarget) {
    GameEquip(client.player, GameGiveItem(client.player, {.def = GAME_ITEM_BOW})->id);
    const Coord2f position = GameGetPosition(instance, playerAgent);
    std::vector<u32> wolfIds;
    for (const f32 offsetY : {150.0f, 190.0f, 230.0f}) {
        GameAgent & wolf =
            GameAddAgent(instance, GameMakeMonster(CLASS_WOLF, {position.x, position.y + offsetY}));
        wolf.maxHealth = 1000000;
        wolf.order = {GameOrder::ATTACK, playerAgent.id};
        wolfIds.push_back(wolf.id);
    }
    client.Send(CharMoveTo{.position = {position.x, position.y - 600}});
    PassTime(game, 1000);
    const auto projectiles = CollectMessages<CharProjectileMsg>(game, client, [&] {
        client.Send(CharAttack{.agent = wolfIds[0]});
        PassTime(game, 4500);
    });
    for (const u32 wolf : wolfIds)
        EXPECT_GT(GameGetDistance(instance, *GameFindAgent(instance, wolf), playerAgent), 60);
    ASSERT_FALSE(projectiles.empty());
    const Coord2f playerPosition = GameGetPosition(instance, playerAgent), aim = projectiles[0].target;
    EXPECT_GT(std::hypot(aim.x - playerPosition.x, aim.y - playerPosition.y), 60)
        << "projectile needs a distance";
}

// A foe that overlaps its target or another foe would look like one body with it.
TEST(ServerCombat, FoesStandBesideTargetAndEachOther) {
    constexpr f32 START_DISTANCE = 250;
    constexpr u32 FIGHT_MS = 6000;
    const struct {
        const char * name;
        std::vector<GameClass> foes;
        f32 minTargetDistance, minFoeDistance;
    } CASES[] = {
        {"boars", {CLASS_BOAR, CLASS_BOAR}, 50, 44},
        {"brutes", {CLASS_BRUTE, CLASS_BRUTE}, 60, 60},
        {"wolves", {CLASS_DARK_WOLF, CLASS_WOLF, CLASS_WOLF, CLASS_RED_WOLF}, 50, 44},
        {"small spiders", {CLASS_PALE_SPIDER, CLASS_PALE_SPIDER}, 50, 60},
        {"large spiders", {CLASS_BLUE_SPIDER, CLASS_BLUE_SPIDER, CLASS_SPIDER}, 65, 75},
        {"skeletons", {CLASS_SKELETON, CLASS_SKELETON, CLASS_SKELETON}, 50, 44},
        {"spider and brute", {CLASS_SPIDER, CLASS_BRUTE}, 60, 65},
    };
    for (const auto & testCase : CASES) {
        PeerGame game;
        game.areMonstersPassive = true;
        TestPlayer client(game, u"Maren Tal", 6);
        GameInstance & instance = *client.player.instance;
        GameAgent & playerAgent = client.GetAgent();
        playerAgent.maxHealth = HIGH_HEALTH;
        const Coord2f start = GameGetPosition(instance, playerAgent);
        std::vector<GameAgent *> foes;
        for (const GameClass foeClass : testCase.foes) {
            const f32 offset = 20 * static_cast<f32>(foes.size());
            foes.push_back(&GameAddAgent(
                instance, GameMakeMonster(foeClass, {start.x + START_DISTANCE, start.y + offset})));
            foes.back()->order = {GameOrder::ATTACK, playerAgent.id};
        }
        for (usize step = 0; step <= foes.size(); ++step) {  // the player walks into each of them
            if (step) client.Send(CharMoveTo{.position = GameGetPosition(instance, *foes[step - 1])});
            PassTime(game, FIGHT_MS / 2);
            std::vector<u32> attackTimes;
            for (const GameAgent * foe : foes) attackTimes.push_back(foe->nextAttackMs);
            PassTime(game, FIGHT_MS / 2);
            for (usize i = 0; i < foes.size(); ++i) {
                EXPECT_GT(foes[i]->nextAttackMs, attackTimes[i]) << testCase.name << ' ' << step;
                EXPECT_GT(GameGetDistance(instance, *foes[i], playerAgent), testCase.minTargetDistance)
                    << testCase.name << ' ' << step;
                for (usize j = 0; j < i; ++j)
                    EXPECT_GT(GameGetDistance(instance, *foes[i], *foes[j]), testCase.minFoeDistance)
                        << testCase.name << ' ' << step;
            }
        }
    }
}

// A companion that overlaps the player would look like one body with them.
TEST(ServerCombat, CompanionsFightBesidePlayer) {
    constexpr u32 SURE_CUT = 1, SURE_CUT_SLOT = 0;
    constexpr f32 MIN_DISTANCE = 40, FOLLOW_DISTANCE = 130;
    const struct {
        const char * name;
        bool usesSkill, isArcher;
    } CASES[] = {{"attack", false, false}, {"skill", true, false}, {"archer", false, true}};
    for (const auto & [name, usesSkill, isArcher] : CASES)
        for (const f32 foeDistance : {350.0f, 450.0f, 550.0f}) {
            PeerGame game;
            game.areMonstersPassive = true;
            TestPlayer client(game, u"Maren Tal", 6);
            GameInstance & instance = *client.player.instance;
            GameAgent & playerAgent = client.GetAgent();
            GameAgent & companion = AddFollower(client, PROFESSION_SHIELDSWORN);
            playerAgent.skillBar->SetSlot(SURE_CUT_SLOT, SURE_CUT);
            if (isArcher) companion.weapon.range = 600, companion.weapon.projectile = GAME_EFFECT_ARROW;
            const MapPos start = GameGetMapPos(instance, playerAgent);
            GameTeleport(instance, companion, {start.x - FOLLOW_DISTANCE, start.y, start.plane});
            const GameAgent & wolf = AddToughWolf(client, foeDistance);
            if (usesSkill)
                client.Send(SkillUse{.agent = playerAgent.id, .skill = SURE_CUT, .target = wolf.id});
            else
                client.Send(CharAttack{.agent = wolf.id});
            f32 minDistance = INFINITY;
            for (u32 ms = 0; ms < 5000; ms += 50) {
                game.Tick(50);
                minDistance = std::min(minDistance, GameGetDistance(instance, playerAgent, companion));
            }
            EXPECT_GT(minDistance, MIN_DISTANCE) << name << ' ' << foeDistance;
            EXPECT_GT(companion.nextAttackMs, GameGetWorld(instance).nowMs - 3000)
                << name << ' ' << foeDistance;
            if (!isArcher) continue;
            client.Send(CharMoveTo{.position = GameGetPosition(instance, companion)});
            PassTime(game, 5000);
            EXPECT_GT(GameGetDistance(instance, playerAgent, companion), MIN_DISTANCE) << "steps aside";
        }
}

// Some foes first meet others who fight between them and the player.
TEST(ServerCombat, FoesFindAnOpponentInCrowds) {
    constexpr u32 FIGHTS = 15, COMPANIONS = 6, WOLVES = 4, APPROACH_MS = 8000, FIGHT_MS = 3000;
    TestRandom random;
    for (u32 fight = 0; fight < FIGHTS; ++fight) {
        PeerGame game;
        game.areMonstersPassive = true;
        TestPlayer client(game, u"Maren Tal", 6);
        GameInstance & instance = *client.player.instance;
        client.GetAgent().maxHealth = HIGH_HEALTH;
        for (u32 i = 0; i < COMPANIONS; ++i) {
            GameAgent & companion = AddFollower(client, PROFESSION_SHIELDSWORN);
            companion.skillBar = std::make_shared<GameSkillBar>();
            companion.maxHealth = HIGH_HEALTH;
        }
        std::vector<const GameAgent *> wolves;
        for (u32 i = 0; i < WOLVES; ++i) {
            GameAgent & wolf = AddToughWolf(client, 0);
            const f32 angle = 6.28f * random.Unit(), distance = 150 + 150 * random.Unit();
            GameTeleport(instance, wolf,
                         {wolf.spawnPoint.x + distance * std::cos(angle),
                          wolf.spawnPoint.y + distance * std::sin(angle)});
            wolf.order = {GameOrder::ATTACK, client.player.agentId};
            wolves.push_back(&wolf);
        }
        PassTime(game, APPROACH_MS);
        const u32 startMs = GameGetWorld(instance).nowMs;
        PassTime(game, FIGHT_MS);
        for (const GameAgent * wolf : wolves)
            EXPECT_GT(wolf->nextAttackMs, startMs + wolf->weapon.intervalMs) << fight << ' ' << wolf->id;
    }
}
