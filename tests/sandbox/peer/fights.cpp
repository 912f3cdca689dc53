// Who fights whom, with what, and until when; who falls, and who raises him.
#include "qv/const/constchar.h"
#include "qv/const/constskill.h"
#include "qv/state/msg/chcliattrib.h"
#include "qv/state/msg/chclihero.h"
#include "qv/state/msg/chclimap.h"
#include "qv/state/msg/chclimove.h"
#include "qv/state/msg/chcliprogress.h"
#include "qv/state/msg/chcliskill.h"
#include "qv/state/msg/itcli.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/peer/game/gamefollow.h"
#include "sandbox/peer/game/gamegrowth.h"
#include "sandbox/peer/game/gamehero.h"
#include "sandbox/peer/game/gameitems.h"
#include "sandbox/peer/game/gamemap.h"
#include "sandbox/peer/game/gamemission.h"
#include "sandbox/peer/game/gameparty.h"
#include "sandbox/peer/game/gameskills.h"
#include "tests/sandbox/peer/testplayer.h"

constexpr u32 STAYS = 100000;  // so much health: nobody falls in the time of a test
static GameAgent & AddToughWolf(TestPlayer & visitor, f32 beside) {
    GameAgent & wolf = AddWolf(visitor, beside);
    wolf.maxHealth = STAYS;
    return wolf;
}

// He is alone on the moor, and no beast attacks before somebody attacks it.
class PeerMoor : public testing::Test {
protected:
    PeerMoor() { game.areMonstersPassive = true; }

    PeerGame game;
    TestPlayer visitor{game, u"Maren Tal", 6};
    GameInstance & here = *visitor.player.instance;
    GameAgent & own = visitor.Own();
};

TEST_F(PeerMoor, BeastsFightDieAndReturn) {
    auto & agents = GameGetWorld(here).agents;
    for (auto & [id, agent] : agents) agent.canWander = false;
    u32 wolf = 0;
    for (auto & [id, agent] : agents)
        if (agent.team == GAME_TEAM_MONSTERS && !wolf) wolf = id;
    const usize count = agents.size();
    const Coord2f home = agents.at(wolf).spawnPoint;
    visitor.Send(CharAttack{.agent = own.id});  // nobody attacks himself
    EXPECT_EQ(own.order.kind, GameOrder::NONE);
    visitor.Send(CharAttack{.agent = wolf});
    for (u32 i = 0; i < 1000 && !agents.at(wolf).IsDead(); ++i) game.Tick(50);
    EXPECT_TRUE(agents.at(wolf).IsDead());
    EXPECT_EQ(visitor.statuses.at(wolf), u32{CHAR_STATUS_DEAD});
    EXPECT_GT(visitor.damage, 0);  // it struck back
    u32 loot = 0;
    for (auto & [id, agent] : agents)
        if (agent.type == GAME_AGENT_ITEM) loot = id;
    const auto carried = [&] {
        u32 sum = 0;
        for (const GameItem & thing : GameGetInventory(visitor.player).things) sum += thing.quantity;
        return sum;
    };
    const u32 before = carried();
    visitor.Send(CharPickUp{.agent = loot});
    Pass(game, 10000);
    EXPECT_EQ(agents.size(), count - 1);  // both are gone
    EXPECT_EQ(carried(), before + 1);
    GameTeleport(here, own, {home.x, home.y - 2000});
    Pass(game, 21000);
    EXPECT_EQ(agents.size(), count);

    visitor.Say(u"/damage 200");
    EXPECT_TRUE(own.IsDead());
    visitor.Send(CharMoveTo{.position = {500, 500}});
    EXPECT_FALSE(GameIsWalking(here, own));
    Pass(game, 10000);
    EXPECT_FALSE(own.IsDead());

    GameKill(here, own);
    GameResurrect(here, own);  // a friend did it: he fights on at once
    const auto isBeast = [](const auto & one) { return one.second.team == GAME_TEAM_MONSTERS; };
    visitor.Send(CharAttack{.agent = std::ranges::find_if(agents, isBeast)->first});
    Pass(game, 100);
    EXPECT_TRUE(GameIsWalking(here, own));
}

TEST(PeerFights, BeastsBeginAndGiveUpWhoFleesFar) {
    constexpr f32 SEEN = 300, FAR = 6000;
    PeerGame game;
    TestPlayer visitor(game, u"Maren Tal", 6);
    GameInstance & here = *visitor.player.instance;
    Pass(game, 3000);
    EXPECT_EQ(visitor.damage, 0) << "nobody lurks where players come in";
    const u32 wolf = AddWolf(visitor, SEEN).id;
    Step(visitor);
    Pass(game, 5000);
    EXPECT_GT(visitor.damage, 0);
    EXPECT_LT(visitor.Own().health, 1);
    const Coord2f home = GameFindAgent(here, wolf)->spawnPoint;
    GameTeleport(here, visitor.Own(), {home.x, home.y - FAR});
    Pass(game, 30000);
    const GameAgent & back = *GameFindAgent(here, wolf);
    EXPECT_EQ(back.order.kind, GameOrder::NONE);
    EXPECT_LT(std::hypot(GameGetPosition(here, back).x - home.x, GameGetPosition(here, back).y - home.y),
              100);
    EXPECT_EQ(visitor.Own().health, 1) << "wounds close when nobody fights";
}

TEST_F(PeerMoor, WhatOneWearsAndHasLearnedCounts) {
    constexpr u32 FIRE_BOLT = 7, RANK = 6;
    const auto wear = [&](GameItem thing) {
        GameEquip(visitor.player, GameGiveItem(visitor.player, thing)->id);
    };
    const u32 health = own.maxHealth;
    wear({.def = GAME_ITEM_HOOD, .upgrade = GAME_ITEM_RUNE_HEARTH});
    EXPECT_EQ(own.maxHealth, health + 20);
    EXPECT_EQ(own.health, 1);

    GameAgent & wolf = AddToughWolf(visitor, 700);
    const Coord2f before = GameGetPosition(here, own);
    wear({.def = GAME_ITEM_BOW});
    visitor.Send(CharAttack{.agent = wolf.id});
    Pass(game, 1800);
    EXPECT_LT(wolf.health, 1) << "a bow reaches him from here";
    EXPECT_EQ(GameGetPosition(here, own).x, before.x);

    visitor.character.appearance =
        CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, PROFESSION_STORMCALLER);
    const u32 attribute = ConstSkillGet(FIRE_BOLT).attribute;
    GameSetSkill(visitor.player, 0, FIRE_BOLT);
    for (u32 i = 0; i < RANK; ++i) visitor.Send(AttribIncrease{.agent = own.id, .attribute = attribute});
    visitor.Send(CharCancelAction{});
    wolf.health = 1;
    visitor.Send(SkillUse{.agent = own.id, .skill = FIRE_BOLT, .target = wolf.id});
    Pass(game, 1000);
    EXPECT_EQ(wolf.health, 1) << "it still flies";
    Pass(game, 700);
    const SkillValueRange & harm = ConstSkillGet(FIRE_BOLT).valueRanges[0];
    const u32 rank = GameFindAttributes(own)->GetRank(attribute);
    EXPECT_GT(rank, 0u);
    EXPECT_NEAR((1 - wolf.health) * STAYS, SkillScaleValue(rank, harm.low, harm.high), 1);
}

// Who is shot runs on until then, and it matters what has become of both meanwhile.
TEST(PeerFights, AShotHurtsWhenItLands) {
    constexpr struct {
        const char * name;
        void (*happens)(GameInstance & here, TestPlayer & shooter, GameAgent & wolf);
        bool falls;
    } CASES[] = {
        {"nothing", [](GameInstance &, TestPlayer &, GameAgent &) {}, true},
        {"he falls", [](GameInstance & here, TestPlayer & one, GameAgent &) { GameKill(here, one.Own()); },
         true},
        {"he goes",
         [](GameInstance & here, TestPlayer & one, GameAgent &) { GameRemoveAgent(here, one.player.agent); },
         false},
        {"it gives up",
         [](GameInstance &, TestPlayer &, GameAgent & wolf) { wolf.isReturningToSpawn = true; }, false},
        {"it has gone",
         [](GameInstance & here, TestPlayer &, GameAgent & wolf) { GameRemoveAgent(here, wolf.id); }, false},
        {"it is healed", [](GameInstance &, TestPlayer &, GameAgent & wolf) { wolf.health = 1; }, false},
    };
    for (const auto & row : CASES) {
        PeerGame game;
        game.areMonstersPassive = true;
        TestPlayer shooter(game, u"Maren Tal", 6), other(game, u"Oda Fen", 6);
        GameInstance & here = *shooter.player.instance;
        GameEquip(shooter.player, GameGiveItem(shooter.player, {.def = GAME_ITEM_STAFF})->id);
        const u32 id = AddWolf(shooter, 700).id;
        GameFindAgent(here, id)->health = 0.01f;
        GameFindAgent(here, id)->order = {GameOrder::ATTACK, other.player.agent};
        Pass(game, 200);
        const auto shots = Hear<CharProjectileMsg>(game, shooter, [&] {
            shooter.Send(CharAttack{.agent = id});
            Pass(game, 500);
        });
        EXPECT_TRUE(GameIsWalking(here, *GameFindAgent(here, id))) << row.name;
        game.Run([&] { row.happens(here, shooter, *GameFindAgent(here, id)); });
        Pass(game, 1100);
        const GameAgent * const wolf = GameFindAgent(here, id);
        EXPECT_EQ(wolf && wolf->IsDead(), row.falls) << row.name;
        EXPECT_EQ(other.statuses[id] & CHAR_STATUS_DEAD, row.falls ? u32{CHAR_STATUS_DEAD} : 0) << row.name;
        if (!row.falls) continue;
        ASSERT_EQ(shots.size(), 1u);
        const Coord2f at = GameGetPosition(here, *wolf), aim = shots[0].target;
        EXPECT_LT(std::hypot(at.x - aim.x, at.y - aim.y), 60) << "it bursts where the wolf falls";
    }
}

// And does what it was shot with.
TEST_F(PeerMoor, WhoDrawsHisBowLetsThatArrowGoFirst) {
    constexpr u32 ICEBREAKER = 73, STRONG = 50000;
    GameAgent & wolf = AddToughWolf(visitor, 600);
    GameEquip(visitor.player, GameGiveItem(visitor.player, {.def = GAME_ITEM_BOW})->id);
    own.skillBar->SetSlot(0, ICEBREAKER, 0);
    visitor.Send(CharAttack{.agent = wolf.id});
    Pass(game, 200);
    visitor.Send(SkillUse{.agent = own.id, .skill = ICEBREAKER, .target = wolf.id});
    const auto shots = [&] {
        return std::ranges::count(visitor.updates, u32{CHAR_UPDATE_ATTACK_SKILL_BEGIN});
    };
    Pass(game, 600);
    EXPECT_EQ(shots(), 0);
    own.weapon.minDamage = own.weapon.maxDamage = STRONG;  // he takes up something else
    Pass(game, 400);
    EXPECT_EQ(shots(), 1);
    Pass(game, 500);
    EXPECT_LT(wolf.health, 1);
    EXPECT_GT(wolf.health, 0.9f);
}

// Each blow does its own harm alone, and takes its time.
TEST(PeerFights, AttackSkillsDoWhatTheySay) {
    constexpr u32 TWO_GEESE = 79, STAYS = 100000;
    u32 tookMs[2] = {};
    for (const bool isDull : {false, true}) {
        PeerGame game;
        game.areMonstersPassive = true;
        TestPlayer visitor(game, u"Maren Tal", 6);
        GameAgent & own = visitor.Own();
        GameAgent & wolf = AddWolf(visitor, 600);
        wolf.maxHealth = STAYS;
        GameEquip(visitor.player, GameGiveItem(visitor.player, {.def = GAME_ITEM_BOW})->id);
        own.weapon.minDamage = own.weapon.maxDamage = 1;
        own.skillBar->SetSlot(0, TWO_GEESE, 0);
        own.buffs[BUFF_SLOW_ACTIONS] = isDull;
        visitor.Send(SkillUse{.agent = own.id, .skill = TWO_GEESE, .target = wolf.id});
        while (!std::ranges::count(visitor.updates, u32{CHAR_UPDATE_ATTACK_SKILL_IMPACT}) &&
               tookMs[isDull] < 10000)
            Pass(game, 50), tookMs[isDull] += 50;
        std::vector<f32> harm;
        for (const CharUpdateFloatMsg & told :
             Hear<CharUpdateFloatMsg>(game, visitor, [&] { Pass(game, 700); }))
            if (told.agent == wolf.id) harm.push_back(-told.value * STAYS);
        ASSERT_EQ(harm.size(), 2u);
        EXPECT_GT(harm[0], ConstSkillGet(TWO_GEESE).valueRanges[0].low);
        EXPECT_LT(harm[1], 2) << "the second arrow has nothing of what the first one does more";
    }
    EXPECT_NEAR(tookMs[true], 2 * tookMs[false], 100) << "his thoughts are slow";
}

// Whoever only passes by has no part in it.
TEST(PeerFights, WhatOneFellsIsHisPartys) {
    constexpr u32 WOLVES = 4;
    PeerGame game;
    game.areMonstersPassive = true;
    TestPlayer hunter(game, u"Maren Tal", 6), other(game, u"Oda Fen", 6);
    GameInstance & here = *hunter.player.instance;
    const auto fell = [&] {
        std::set<u32> owners;  // of what is found there
        for (u32 i = 0; i < WOLVES; ++i) {
            GameAgent & wolf = AddWolf(hunter, 100);
            for (const ItemOnGroundMsg & find : Hear<ItemOnGroundMsg>(
                     game, hunter, [&] { GameDamageOrHeal(here, wolf, 1, hunter.player.agent); })) {
                owners.insert(find.owner);
                EXPECT_GT(GameGetDistance(here, wolf, *GameFindAgent(here, find.agent)), 30)
                    << "he lies on it";
            }
        }
        return owners;
    };
    const auto experience = [&] { return GameGetSavedNumber(other.character.saveData, "experience"); };
    const u32 before = experience();
    EXPECT_EQ(fell(), std::set<u32>{hunter.player.agent});
    EXPECT_EQ(experience(), before);
    GamePartyMerge(*GameGetParty(other.player), *GameGetParty(hunter.player));
    EXPECT_EQ(fell(), (std::set<u32>{hunter.player.agent, other.player.agent}));
    EXPECT_GT(experience(), before);

    const Coord2f at = GameGetPosition(here, hunter.Own());
    GameTeleport(here, other.Own(), {at.x, at.y + 2000});
    const u32 then = experience();
    EXPECT_EQ(fell(), std::set<u32>{hunter.player.agent}) << "the other one would not see it";
    EXPECT_GT(experience(), then);
}

// He would stand up amid those who have felled him.
TEST(PeerFights, WhoLeavesWhileHeLiesThereBeginsWhereTheMapDoes) {
    constexpr f32 FAR = 2000;
    const Coord2f start = GameGetSpawn(6, 0).point;
    for (const bool falls : {false, true}) {
        PeerGame game;
        game.areMonstersPassive = true;
        GameCharacter kept;
        {
            TestPlayer visitor(game, u"Maren Tal", 6);
            GameTeleport(*visitor.player.instance, visitor.Own(), {start.x, start.y + FAR});
            if (falls) game.Run([&] { GameKill(*visitor.player.instance, visitor.Own()); });
            game.Leave(&visitor.player);
            kept = visitor.character;
        }
        TestPlayer visitor(game, u"Maren Tal", 6, kept, 6);
        const Coord2f at = GameGetPosition(*visitor.player.instance, visitor.Own());
        EXPECT_NEAR(std::hypot(at.x - start.x, at.y - start.y), falls ? 0 : FAR, 100) << falls;
        TestPlayer mate(game, u"Oda Fen", 6, kept, 6);
        if (falls) EXPECT_GT(GameGetDistance(*visitor.player.instance, visitor.Own(), mate.Own()), 25);
    }
}

// They would look like one.
TEST(PeerFights, NobodyGetsUpInsideAnother) {
    PeerGame game;
    game.areMonstersPassive = true;
    TestPlayer one(game, u"Maren Tal", 6), other(game, u"Oda Fen", 6);
    GameInstance & here = *one.player.instance;
    for (TestPlayer * visitor : {&one, &other}) {
        game.Run([&] { GameKill(here, visitor->Own()); });
        Pass(game, 40000);
        ASSERT_FALSE(visitor->Own().IsDead());
    }
    EXPECT_GT(GameGetDistance(here, one.Own(), other.Own()), 25);
}

TEST_F(PeerMoor, NobodyMendsHimselfByDressing) {
    const u32 hood =
        GameGiveItem(visitor.player, {.def = GAME_ITEM_HOOD, .upgrade = GAME_ITEM_RUNE_HEARTH})->id;
    ASSERT_TRUE(GameEquip(visitor.player, hood));
    game.Run([&] { GameDamageOrHeal(here, own, 0.9f, AddWolf(visitor, 300).id); });
    const f32 health = own.health;
    EXPECT_FALSE(GameUnequip(visitor.player, EQUIP_HEAD));
    EXPECT_EQ(own.health, health);
    Pass(game, 20000);
    EXPECT_TRUE(GameUnequip(visitor.player, EQUIP_HEAD));
}

// What a weapon adds, another set takes away again: also from who has less than that.
TEST(PeerFights, NobodyMendsHimselfByChangingWeapons) {
    constexpr u32 USUAL = 100, MORE = 130, FEW = 5;
    PeerGame game;
    TestPlayer visitor(game, u"Maren Tal", 6);
    GameInstance & here = *visitor.player.instance;
    GameAgent & own = visitor.Own();
    GameSetMaxHealthAndEnergy(here, own, MORE, MORE);
    EXPECT_EQ(own.health, 1);
    own.health = own.energy = FEW / static_cast<f32>(MORE);
    for (u32 i = 0; i < 6; ++i) {
        const u32 most = i % 2 ? MORE : USUAL;
        GameSetMaxHealthAndEnergy(here, own, most, most);
        for (const f32 part : {own.health, own.energy}) {
            EXPECT_GT(part, 0);
            EXPECT_LE(part * static_cast<f32>(most), FEW + 0.01f) << i;
        }
        EXPECT_EQ(visitor.health, own.health);
        EXPECT_EQ(visitor.energy, own.energy);
    }
}

TEST_F(PeerMoor, EmptyHandsStrikeNobody) {
    constexpr u32 ARROW = 73;
    const u32 wolf = AddWolf(visitor, 300).id;
    own.skillBar->SetSlot(0, ARROW, 0);
    const auto use = [&] {
        GameRefusal refusal = NOT_REFUSED;
        game.Run([&] { refusal = GameUseSkill(here, own, 0, wolf); });
        return refusal;
    };
    GameEquip(visitor.player, GameGiveItem(visitor.player, {.def = GAME_ITEM_SWORD})->id);
    EXPECT_EQ(use(), REFUSED_WRONG_WEAPON);
    GameUnequip(visitor.player, EQUIP_MAIN_HAND);
    EXPECT_EQ(use(), REFUSED_NO_WEAPON);
    GameEquip(visitor.player, GameGiveItem(visitor.player, {.def = GAME_ITEM_BOW})->id);
    EXPECT_EQ(use(), NOT_REFUSED);
}

TEST(PeerFights, WhoFallsAgainLiesLonger) {
    PeerGame game;
    TestPlayer visitor(game, u"Maren Tal", 6);
    for (u32 fall = 0; fall < 2; ++fall) {
        GameKnockDown(*visitor.player.instance, visitor.Own());
        Pass(game, 1500);
        EXPECT_TRUE(visitor.isLocked) << fall;
    }
    Pass(game, 1000);
    EXPECT_FALSE(visitor.isLocked);
}

// Whoever goes along strikes at who attacks his leader, from a place of his own, and uses his skills.
TEST(PeerFights, FriendsHelp) {
    constexpr u32 HELPERS = 3;
    PeerGame game;
    TestPlayer visitor(game, u"Maren Tal", 6);
    GameInstance & here = *visitor.player.instance;
    std::vector<u32> helpers;
    for (u32 i = 0; i < HELPERS; ++i) {
        GameAgent helper = GameMakeNpc(CLASS_GUARD, u"Alden Frew", {});
        helper.skillBar = GameMakeStartingSkillBar(PROFESSION_SHIELDSWORN);
        helpers.push_back(GameAddFollower(visitor.player, helper).id);
    }
    GameAgent & wolf = AddToughWolf(visitor, 300);
    visitor.updates.clear();
    Step(visitor);
    Pass(game, 12000);
    EXPECT_GT(std::ranges::count(visitor.updates, u32{CHAR_UPDATE_ATTACK_SKILL_BEGIN}), 0);
    helpers.push_back(visitor.player.agent);
    for (const u32 one : helpers)
        for (const u32 other : helpers) {
            const GameAgent &a = *GameFindAgent(here, one), &b = *GameFindAgent(here, other);
            if (one < other) EXPECT_GT(GameGetDistance(here, a, b), 25) << one << ' ' << other;
        }
    for (u32 i = 0; i < HELPERS; ++i) EXPECT_EQ(GameFindAgent(here, helpers[i])->order.targetId, wolf.id);
}

TEST(PeerFights, AreaSkillShowsOnTheGroundWithoutFoes) {
    constexpr u32 FROZEN_GROUND = 47;
    constexpr f32 AREA = 350;
    PeerGame game;
    TestPlayer visitor(game, u"Maren Tal", 6);
    GameSetSkill(visitor.player, 0, FROZEN_GROUND);
    visitor.Send(SkillUse{.agent = visitor.player.agent, .skill = FROZEN_GROUND});
    const auto effects = Hear<CharMapEffectMsg>(game, visitor, [&] { Pass(game, 3000); });
    const Coord2f caster = visitor.Where(visitor.player.agent);
    EXPECT_GE(effects.size(), 3u);
    for (const CharMapEffectMsg & effect : effects)
        EXPECT_LT(std::hypot(effect.position.x - caster.x, effect.position.y - caster.y), AREA);
}

TEST(PeerFights, EnergyIsSeenToFallAndReturn) {
    PeerGame game;
    TestPlayer visitor(game, u"Maren Tal", 6);
    u32 skill = 1;
    while (skill < SKILLS &&
           (ConstSkillGet(skill).target != SKILL_TARGET_NONE || ConstSkillGet(skill).adrenaline ||
            !ConstSkillGetEnergyCost(ConstSkillGet(skill).energy)))
        ++skill;
    ASSERT_LT(skill, u32{SKILLS});
    GameSetSkill(visitor.player, 0, skill);
    EXPECT_FLOAT_EQ(visitor.energy, 1);
    visitor.Send(SkillUse{.agent = visitor.player.agent, .skill = skill});
    EXPECT_LT(visitor.energy, 1);
    EXPECT_FLOAT_EQ(visitor.energy, visitor.Own().energy);
    Pass(game, 1000);
    EXPECT_GT(visitor.energyRate, 0);
    EXPECT_NEAR(visitor.energy + visitor.energyRate, visitor.Own().energy, 0.001f);

    visitor.energyRate = 0;  // as death leaves it
    visitor.Say(u"/damage 200");
    ASSERT_TRUE(visitor.Own().IsDead());
    Pass(game, 10000);
    EXPECT_GT(visitor.energyRate, 0);

    constexpr u32 FURNACE_BREATH = 43;  // takes energy, and some of what he can have
    GameInstance & here = *visitor.player.instance;
    visitor.Own().energy = 0.8f;
    GameSendEnergyRate(here, visitor.Own());
    visitor.Own().skillBar->SetSlot(0, FURNACE_BREATH, 0);
    EXPECT_EQ(GameUseSkill(here, visitor.Own(), 0, AddWolf(visitor, 300).id), NOT_REFUSED);
    EXPECT_FLOAT_EQ(visitor.energy, visitor.Own().energy);
}

static GameAgent & LeverIn(GameInstance & here) {
    constexpr u32 LEVER = 3;
    auto & agents = GameGetWorld(here).agents;
    return std::ranges::find_if(agents,
                                [](const auto & each) {
                                    return each.second.type == GAME_AGENT_GADGET &&
                                           each.second.ownerData == LEVER;
                                })
        ->second;
}
static void PullLever(TestPlayer & visitor, f32 from = 0) {
    const GameAgent & lever = LeverIn(*visitor.player.instance);
    GameTeleport(*visitor.player.instance, visitor.Own(), {lever.spawnPoint.x, lever.spawnPoint.y - from});
    visitor.Send(CharUseGadget{.agent = lever.id});
}
static std::vector<u32> BeastsBehindTheWall(GameInstance & here) {
    std::vector<u32> beasts;
    for (const auto & [id, agent] : GameGetWorld(here).agents)
        if (agent.team == GAME_TEAM_MONSTERS && GameGetPosition(here, agent).y > TOWN_WALL_Y)
            beasts.push_back(id);
    return beasts;
}
constexpr u32 BREAKWATER = 64;

// Beasts come in as long as the gate is open.
TEST(PeerFights, BreakwaterIsSafeBehindAShutGate) {
    constexpr u32 MORE_MS = 26000;
    using Aims = std::set<u32>;
    PeerGame game;
    game.areMonstersPassive = true;
    TestPlayer visitor(game, u"Maren Tal", BREAKWATER);
    GameInstance & here = *visitor.player.instance;
    const auto driveOut = [&] {
        std::vector<u32> beasts;
        for (const auto & [id, agent] : GameGetWorld(here).agents)
            if (agent.team == GAME_TEAM_MONSTERS && !agent.IsDead()) beasts.push_back(id);
        for (const u32 beast : beasts)
            GameDamageOrHeal(here, *GameFindAgent(here, beast), 1, visitor.player.agent);
        Pass(game, 1000);
        return beasts.size();
    };
    Pass(game, 100);
    EXPECT_EQ(BeastsBehindTheWall(here).size(), 4u);
    Pass(game, 6000);
    EXPECT_TRUE(BeastsBehindTheWall(here).empty()) << "they have come in";
    const Coord2f start = GameGetSpawn(BREAKWATER, 22).point;
    for (const auto & [id, agent] : GameGetWorld(here).agents)  // they stroll, and see far
        if (agent.team == GAME_TEAM_MONSTERS)
            EXPECT_GT(std::hypot(agent.spawnPoint.x - start.x, agent.spawnPoint.y - start.y), 820)
                << "nobody lurks there";
    EXPECT_EQ(driveOut(), 4u);
    EXPECT_EQ(visitor.aims, Aims{});
    Pass(game, MORE_MS);
    PullLever(visitor);
    Pass(game, 2000);
    EXPECT_EQ(visitor.aims, Aims{1});
    GameGetParty(visitor.player)->state |= PARTY_IS_HARD_MODE;
    EXPECT_EQ(driveOut(), 2u);
    for (const bool isOfFormerServers : {false, true}) {  // they kept only the way that he went
        constexpr u32 BYTES = PROGRESS_WORDS * sizeof(u32);
        if (isOfFormerServers)
            for (const u32 set : {PROGRESS_PRIMARY, PROGRESS_SECONDARY, PROGRESS_MEDALS})
                visitor.character.saveData["progress"].replace(set * BYTES, BYTES, BYTES, '\0');
        const auto told =
            Hear<ProgressSetMsg>(game, visitor, [&] { PEER_CHCLIPROGRESS.onView(visitor.player); });
        const auto counts = [](const ProgressSetMsg & tell, u32 way) {
            return tell.set == way && tell.words.items[0] >> GAME_BREAKWATER_OUTPOST & 1;
        };
        for (const u32 way : {PROGRESS_PRIMARY, PROGRESS_HARD_PRIMARY})  // his map shows the one he may go
            EXPECT_TRUE(std::ranges::any_of(told, [&](const auto & tell) { return counts(tell, way); }))
                << way << isOfFormerServers;
    }
    EXPECT_EQ(visitor.aims, (Aims{1, 2}));
    Pass(game, MORE_MS);
    EXPECT_EQ(driveOut(), 0u);
}

TEST(PeerFights, NobodyIsShutIntoTheGateway) {
    constexpr f32 WOOD = 25;
    PeerGame game;
    TestPlayer inside(game, u"Maren Tal", BREAKWATER), outside(game, u"Oda Fen", BREAKWATER);
    GameInstance & here = *inside.player.instance;
    GameTeleport(here, inside.Own(), {10, TOWN_WALL_Y - 5});
    GameTeleport(here, outside.Own(), {-10, TOWN_WALL_Y + 5});
    game.Run([&] { GameMoveGate(here, true); });
    EXPECT_LT(GameGetPosition(here, inside.Own()).y, TOWN_WALL_Y - WOOD);
    EXPECT_GT(GameGetPosition(here, outside.Own()).y, TOWN_WALL_Y + WOOD);
}

TEST(PeerFights, NobodyShutsTheGateBehindHimself) {
    constexpr f32 HOMEWARD = -500;  // from beyond the wall
    PeerGame game;
    game.areMonstersPassive = true;
    TestPlayer visitor(game, u"Maren Tal", 5);
    PullLever(visitor, HOMEWARD);
    Pass(game, 5000);
    EXPECT_FALSE(GameIsGateShut(*visitor.player.instance));
    PullLever(visitor);
    Pass(game, 1000);
    EXPECT_TRUE(GameIsGateShut(*visitor.player.instance));
}

TEST(PeerFights, WhoHasLearnedAllCanGoTheHarderWay) {
    constexpr u32 MOST = 10000000, LAST_LEVEL = 20;
    for (const bool isGrown : {false, true}) {
        PeerGame game;
        GameCharacter kept;
        {
            TestPlayer visitor(game, u"Maren Tal", 22);
            if (isGrown) game.Run([&] { GameGainExperience(visitor.player, MOST); });
            visitor.Send(PartySetMode{.isOn = 1});
            Travel(game, *GameGetParty(visitor.player), BREAKWATER);
            game.Leave(&visitor.player);
            kept = visitor.character;
        }
        TestPlayer visitor(game, u"Maren Tal", BREAKWATER, kept);
        Pass(game, 100);
        const std::vector<u32> beasts = BeastsBehindTheWall(*visitor.player.instance);
        ASSERT_FALSE(beasts.empty());
        for (const u32 beast : beasts)
            EXPECT_EQ(GameFindAgent(*visitor.player.instance, beast)->level >= LAST_LEVEL, isGrown);
    }
}

TEST(PeerFights, TheHarderWayStaysChosenWhoeverArrivesFirst) {
    constexpr u32 MOST = 10000000, LAST_LEVEL = 20;
    PeerGame game;
    GameCharacter kept[2];
    {
        TestPlayer leader(game, u"Maren Tal", 22), newcomer(game, u"Oda Fen", 22);
        game.Run([&] { GameGainExperience(leader.player, MOST); });
        GamePartyMerge(*GameGetParty(newcomer.player), *GameGetParty(leader.player));
        leader.Send(PartySetMode{.isOn = 1});
        Travel(game, *GameGetParty(leader.player), BREAKWATER);
        for (TestPlayer * one : {&leader, &newcomer}) game.Leave(&one->player);
        kept[0] = leader.character, kept[1] = newcomer.character;
    }
    TestPlayer newcomer(game, u"Oda Fen", BREAKWATER, kept[1], 22),
        leader(game, u"Maren Tal", BREAKWATER, kept[0], 22);
    Pass(game, 100);
    const std::vector<u32> beasts = BeastsBehindTheWall(*leader.player.instance);
    ASSERT_FALSE(beasts.empty());
    for (const u32 beast : beasts)
        EXPECT_GE(GameFindAgent(*leader.player.instance, beast)->level, LAST_LEVEL);
}

TEST(PeerFights, TwoWhoShutTheGateShutItOnce) {
    constexpr u32 FILM_MS = 13000;
    PeerGame game;
    game.areMonstersPassive = true;
    TestPlayer near(game, u"Maren Tal", BREAKWATER), far(game, u"Oda Fen", BREAKWATER);
    GameInstance & here = *near.player.instance;
    Pass(game, 100);
    const std::vector<u32> outside = BeastsBehindTheWall(here);
    Pass(game, FILM_MS);
    PullLever(near), PullLever(far, 500);
    Pass(game, 200);
    EXPECT_TRUE(GameIsGateShut(here));
    for (const u32 beast : outside) GameTeleport(here, *GameFindAgent(here, beast), {0, TOWN_WALL_Y + 400});
    Pass(game, 100);
    EXPECT_EQ(near.aims, (std::set<u32>{1, 2})) << "whom it keeps out is driven out";
    Pass(game, 4000);
    EXPECT_TRUE(GameIsGateShut(here)) << "both wanted the same";
    PullLever(far);
    Pass(game, 200);
    EXPECT_FALSE(GameIsGateShut(here)) << "now he has seen it shut";
}

// --- skills

static GameAgent & AddFriend(TestPlayer & visitor, u32 profession) {
    GameAgent one = GameMakeNpc(CLASS_GUARD, u"Alden Frew", {});
    one.skillBar = GameMakeStartingSkillBar(profession);
    return GameAddFollower(visitor.player, one);
}

TEST(PeerFights, FriendsHelpTheirOwn) {
    PeerGame game;
    game.areMonstersPassive = true;
    TestPlayer leader(game, u"Maren Tal", 6), other(game, u"Oda Fen", 6);
    GameInstance & here = *leader.player.instance;
    const u32 helper = AddFriend(leader, PROFESSION_SHIELDSWORN).id;
    GameAgent & wolf = AddToughWolf(other, 100);
    wolf.order = {GameOrder::ATTACK, other.player.agent};
    Pass(game, 1000);
    ASSERT_EQ(wolf.order.targetId, other.player.agent);
    EXPECT_NE(GameFindAgent(here, helper)->order.kind, GameOrder::ATTACK);
    GamePartyMerge(*GameGetParty(other.player), *GameGetParty(leader.player));
    Pass(game, 1000);
    EXPECT_EQ(GameFindAgent(here, helper)->order.targetId, wolf.id);
}

static std::vector<u32> Lasting(GameInstance & here) {
    std::vector<u32> all;
    for (const auto & [id, agent] : GameGetWorld(here).agents)
        all.insert(all.end(), std::begin(agent.buffs), std::end(agent.buffs));
    return all;
}

// Whatever somebody can learn, something comes of it that he can see.
TEST(PeerFights, EverySkillDoesSomething) {
    constexpr u32 LONG_MS = 100000,
                  KINDS[] = {CHAR_UPDATE_DAMAGE,      CHAR_UPDATE_CRITICAL_DAMAGE, CHAR_UPDATE_HEALING,
                             CHAR_UPDATE_ENERGY_GAIN, CHAR_UPDATE_KNOCK_DOWN,      CHAR_UPDATE_SKILL_STOP};
    for (u32 skill = 1; skill < SKILLS; ++skill) {
        const ConstSkill & row = ConstSkillGet(skill);
        const bool isErrand = row.type == SKILL_TYPE_ERRAND;  // which does nothing
        if (!row.isUnlockable && !isErrand) continue;
        PeerGame game;
        game.areMonstersPassive = true;
        TestPlayer visitor(game, u"Maren Tal", 6);
        GameInstance & here = *visitor.player.instance;
        const u32 now = GameGetWorld(here).nowMs, own = visitor.player.agent;
        u32 wolves[2], friends[2];
        for (u32 i = 0; i < 2; ++i) {  // they lie there, and have somebody to attack
            friends[i] = AddFriend(visitor, PROFESSION_SHIELDSWORN).id;
            GameFindAgent(here, friends[i])->health = 0.5f;
            GameAgent & wolf = AddWolf(visitor, 80.0f + 60 * static_cast<f32>(i));
            wolves[i] = wolf.id;
            wolf.maxHealth = STAYS;
            wolf.downUntilMs = now + LONG_MS;
            wolf.order = {GameOrder::ATTACK, friends[0]};
            wolf.skillBar = GameMakeStartingSkillBar(PROFESSION_STORMCALLER);
            wolf.cast = {.skill = 7, .endMs = now + LONG_MS};
            wolf.status |= CHAR_STATUS_BANE;
            wolf.comboStep = row.requiredConditions & SKILL_NEEDS_COMBO_1 ? 1 : 2;
        }
        GameKill(here, *GameFindAgent(here, friends[1]));
        visitor.Own().health = visitor.Own().energy = 0.7f;
        visitor.Own().weapon.type = SKILL_WEAPONS_ANY;
        visitor.Own().skillBar->SetSlot(0, skill, 0);
        visitor.Own().skillBar->slots[0].adrenaline = row.adrenaline;
        visitor.Own().skillBar->SetSlot(1, 13, 0);  // wants adrenaline
        const auto lasting = Lasting(here);
        visitor.updates.clear();
        const u32 target = row.target == SKILL_TARGET_FOE          ? wolves[0]
                           : row.target == SKILL_TARGET_DEAD_ALLY  ? friends[1]
                           : row.target == SKILL_TARGET_OTHER_ALLY ? friends[0]
                                                                   : own;
        ASSERT_EQ(GameUseSkill(here, visitor.Own(), 0, target), NOT_REFUSED) << skill;
        Pass(game, static_cast<u32>(1000 * row.activation) + 800);
        bool isSeen = Lasting(here) != lasting || !GameFindAgent(here, friends[1])->IsDead() ||
                      visitor.Own().skillBar->slots[1].adrenaline;
        for (const u32 kind : KINDS) isSeen |= std::ranges::count(visitor.updates, kind) != 0;
        for (const u32 wolf : wolves) isSeen |= GameFindAgent(here, wolf)->order.targetId == own;
        EXPECT_EQ(isSeen, !isErrand) << skill;
    }
}

// A newcomer has something to fight with, and what it asks for he has on the same bar.
TEST(PeerFights, EveryProfessionBeginsWithAFight) {
    for (u32 profession = 1; profession < CHAR_PROFESSIONS; ++profession) {
        const auto bar = GameMakeStartingSkillBar(profession);
        u32 against = 0, asks = 0, gives = 0;
        for (const GameSkillBar::Slot & slot : bar->slots) {
            const ConstSkill & row = ConstSkillGet(slot.skill);
            against += row.target == SKILL_TARGET_FOE;
            asks |= row.requiredConditions & SKILL_NEEDS_TARGET_BANE;
            gives |= row.type == SKILL_TYPE_BANE ? SKILL_NEEDS_TARGET_BANE : 0;
        }
        EXPECT_GT(against, 0u) << profession;
        EXPECT_EQ(asks & ~gives, 0u) << profession;
    }
}

// He presses whatever is ready, on his foe or on himself.
TEST(PeerFights, ANewcomerWinsHisFirstFight) {
    for (u32 profession = 1; profession < CHAR_PROFESSIONS; ++profession) {
        PeerGame game;
        game.areMonstersPassive = true;
        GameCharacter kept;
        kept.appearance = CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, profession);
        TestPlayer visitor(game, u"Maren Tal", 6, kept);
        GameInstance & here = *visitor.player.instance;
        for (const GameItem & thing : GameGetStartingGear(profession))
            GameEquip(visitor.player, GameGiveItem(visitor.player, thing)->id);
        const u32 wolf = AddWolf(visitor, 300).id;
        std::set<u32> used;
        u32 ms = 0;
        visitor.Send(CharAttack{.agent = wolf});
        for (; ms < 60000 && !GameFindAgent(here, wolf)->IsDead() && !visitor.Own().IsDead(); ms += 500) {
            for (const GameSkillBar::Slot & slot : visitor.Own().skillBar->slots) {
                const bool isForFoes = ConstSkillGet(slot.skill).target == SKILL_TARGET_FOE;
                if (!isForFoes && GameGetSkillPurpose(slot.skill) < SKILL_PURPOSE_FIGHT &&
                    visitor.Own().health > 0.6f)
                    continue;
                visitor.Send(SkillUse{.agent = visitor.player.agent,
                                      .skill = slot.skill,
                                      .copy = slot.copyIndex,
                                      .target = isForFoes ? wolf : visitor.player.agent});
                if (visitor.Own().cast.skill) used.insert(visitor.Own().cast.skill);
            }
            Pass(game, 500);
        }
        EXPECT_TRUE(GameFindAgent(here, wolf)->IsDead()) << profession;
        EXPECT_FALSE(visitor.Own().IsDead()) << profession;
        EXPECT_FALSE(used.empty()) << profession;
    }
}

TEST_F(PeerMoor, SkillsLeaveAloneWhomTheyMiss) {
    constexpr u32 DAZZLE = 35, SCORCHED_NAME = 33, CRY = 17, MOTHS = 30, DROWNED_STEPS = 66, RANK = 8;
    const auto use = [&](u32 skill, u32 target) {
        own.energy = 1;
        own.skillBar->SetSlot(0, skill, 0);
        const GameRefusal refusal = GameUseSkill(here, own, 0, target);
        Pass(game, 1500);
        return refusal;
    };
    GameAgent & wolf = AddToughWolf(visitor, 400);
    EXPECT_EQ(use(SCORCHED_NAME, wolf.id), NOT_REFUSED);
    EXPECT_EQ(wolf.order.targetId, own.id) << "what burns it comes from somebody";
    Pass(game, 3000);
    visitor.damage = 0;
    EXPECT_EQ(use(DAZZLE, wolf.id), NOT_REFUSED);
    EXPECT_EQ(visitor.damage, 0) << "it strikes, and sees nobody";

    visitor.Send(CharMoveTo{.position = {wolf.spawnPoint.x, wolf.spawnPoint.y - 3000}});
    const u32 bread = GameDropItem(here, GAME_ITEM_BREAD, GameGetPosition(here, wolf), 0, 0);
    visitor.Send(CharPickUp{.agent = bread});
    EXPECT_EQ(use(CRY, own.id), NOT_REFUSED);
    Pass(game, 5000);
    EXPECT_FALSE(GameFindAgent(here, bread)) << "a cry on the way keeps nobody from what he was about to do";

    for (const u32 skill : {MOTHS, DROWNED_STEPS}) GameAddBuff(here, own, skill, RANK, own);
    EXPECT_GT(own.buffs[BUFF_BLOCK], 75u);
    EXPECT_LT(own.buffs[BUFF_BLOCK], 100u) << "nobody can hit him";
}

TEST_F(PeerMoor, WhoDoesNoHarmSeesWhy) {
    constexpr u32 LULL = 40, FIRE_BOLT = 7;
    GameAgent & wolf = AddToughWolf(visitor, 100);
    const auto words = [&](const auto & act) {
        std::vector<u32> defences;
        for (const CharUpdateMsg & update : Hear<CharUpdateMsg>(game, visitor, act))
            if (update.kind == CHAR_UPDATE_DEFENCE_RESULT) defences.push_back(update.value);
        return defences;
    };
    const auto strike = [&] { GameResolveAttack(here, own, wolf, own.weapon); };
    const auto lull = [&] { GameApplySkill(here, own, LULL, wolf.id); };
    using Words = std::vector<u32>;
    EXPECT_EQ(words(strike), Words{});
    EXPECT_EQ(words(lull), Words{CHAR_DEFENCE_NO_EFFECT}) << "there was nothing to end";
    wolf.cast.skill = FIRE_BOLT;
    EXPECT_EQ(words(lull), Words{});
    EXPECT_FALSE(wolf.cast.skill);
    wolf.buffs[BUFF_BLOCK] = 100;
    EXPECT_EQ(words(strike), Words{CHAR_DEFENCE_BLOCKED});
    own.buffs[BUFF_BLIND] = 1;
    EXPECT_EQ(words(strike), Words{CHAR_DEFENCE_MISSED});
    wolf.isReturningToSpawn = true;
    EXPECT_EQ(words(strike), Words{CHAR_DEFENCE_NO_EFFECT});
}

TEST_F(PeerMoor, WhoFallsReadsByWhomAndWhatHelps) {
    const u32 wolf = AddWolf(visitor, 300).id,
              sentry = GameAddAgent(here, GameMakeMonster(CLASS_SKELETON, {300, 0})).id;
    const auto reads = [&](const auto & act) {
        std::u16string all;
        for (const ChatNoticeMsg & line : Hear<ChatNoticeMsg>(game, visitor, act)) all += line.text;
        Pass(game, 50);
        GameResurrect(here, own);
        return all;
    };
    const auto has = [](const std::u16string & text, const char16_t * words) {
        return text.find(words) != text.npos;
    };
    for (u32 fall = 1; fall <= 4; ++fall) {
        const std::u16string text = reads([&] { GameDamageOrHeal(here, own, 1, wolf); });
        EXPECT_TRUE(has(text, u"A Marsh Wolf, level 1, killed you."));
        EXPECT_EQ(has(text, u"Henchmen"), fall < 4) << fall;
    }
    const std::u16string text = reads([&] {
        GameDamageOrHeal(here, own, 0.5f, wolf);
        GameProvoke(here, own, *GameFindAgent(here, sentry));  // what burns him is its doing
        GameKill(here, own);
    });
    EXPECT_TRUE(has(text, u"Bone Sentry"));
    constexpr u32 HERO = 1;
    TestPlayer other(game, u"Oda Fen", 6, {.saveData = {{"heroes", {'A' + HERO}}}});
    GameAgent & hero = *GameFindAgent(here, GameGetHeroAgentId(other.player, HERO));
    hero.team = GAME_TEAM_MONSTERS;  // as in a match
    EXPECT_TRUE(
        has(reads([&] { GameDamageOrHeal(here, own, 1, hero.id); }), u"A companion of Oda Fen, level"));
    EXPECT_TRUE(has(reads([&] { GameDamageOrHeal(here, own, 1, own.id); }), u"You died."));
}

TEST_F(PeerMoor, WhatLastsStandsAtHisName) {
    constexpr u32 DAZZLE = 35, RANK = 0;
    GameAgent & wolf = AddWolf(visitor, 400);
    GameAddBuff(here, wolf, DAZZLE, RANK, own);
    Pass(game, 1000);
    EXPECT_TRUE(visitor.statuses[wolf.id] & CHAR_STATUS_AILMENT);
    Pass(game, 1000 * GameGetSkillBuff(DAZZLE, RANK).seconds);
    EXPECT_FALSE(visitor.statuses[wolf.id] & CHAR_STATUS_AILMENT);
}

// Nothing shines on somebody for whom nothing has been done.
TEST_F(PeerMoor, SkillsShineWhereTheyHelp) {
    constexpr u32 DAWN_OVER_ALL = 28, WAKE_THE_CAMP = 63;
    const u32 fallen = AddFriend(visitor, PROFESSION_SHIELDSWORN).id;
    GameKill(here, *GameFindAgent(here, fallen));
    const auto shinesOn = [&](u32 skill) {
        std::set<u32> who;
        for (const CharUpdateMsg & update :
             Hear<CharUpdateMsg>(game, visitor, [&] { GameApplySkill(here, own, skill, own.id); }))
            if (update.kind == CHAR_UPDATE_EFFECT) who.insert(update.agent);
        return who;
    };
    EXPECT_EQ(shinesOn(DAWN_OVER_ALL), std::set<u32>{own.id});
    EXPECT_EQ(shinesOn(WAKE_THE_CAMP), std::set<u32>{fallen});
    EXPECT_EQ(shinesOn(WAKE_THE_CAMP), std::set<u32>{}) << "all stand";
}

TEST_F(PeerMoor, WhatTakesNoTimeKeepsNobodyFromTheNext) {
    constexpr u32 BRACED_FEET = 17, HOLD_THE_LINE = 19;
    own.skillBar->SetSlot(0, BRACED_FEET, 0);
    own.skillBar->SetSlot(1, HOLD_THE_LINE, 0);
    for (const u32 slot : {0u, 1u}) EXPECT_EQ(GameUseSkill(here, own, slot, own.id), NOT_REFUSED);
    Pass(game, 100);
    for (const u32 skill : {BRACED_FEET, HOLD_THE_LINE}) EXPECT_TRUE(GameHasBuff(here, own, skill)) << skill;
}

// Energy is a part of the whole, and points are counted: what is lost by rounding is not missing.
TEST(PeerFights, TheLastPointsAreEnoughForASkill) {
    constexpr u32 EVERBURNING_WICK = 31, LAMPLIGHT = 4;
    for (u32 most = 23; most < 56; ++most) {
        PeerGame game;
        game.areMonstersPassive = true;
        TestPlayer visitor(game, u"Maren Tal", 6);
        GameInstance & here = *visitor.player.instance;
        GameAgent & own = visitor.Own();
        GameSetMaxHealthAndEnergy(here, own, own.maxHealth, most);
        own.skillBar->SetSlot(0, EVERBURNING_WICK, 0);
        own.skillBar->SetSlot(1, LAMPLIGHT, 0);
        own.energy = 1;
        ASSERT_EQ(GameUseSkill(here, own, 0, own.id), NOT_REFUSED);
        Pass(game, 2100);
        const f32 left = std::round(own.energy * static_cast<f32>(own.maxEnergy));
        for (f32 points = left; points >= 5; points -= 5) {
            own.skillBar->slots[1].readyMs = 0;
            EXPECT_EQ(GameUseSkill(here, own, 1, own.id), NOT_REFUSED) << points << " of " << most;
            Pass(game, 1100);
        }
        EXPECT_GE(own.energy, 0);
    }
}

// Also while his shot is in the air: what is told behind that belongs to it.
TEST_F(PeerMoor, WhatASkillCostsIsToldWithTheSkill) {
    constexpr u32 FIRE_BOLT = 7;
    own.skillBar->SetSlot(0, FIRE_BOLT, 0);
    visitor.updates.clear();
    EXPECT_EQ(GameUseSkill(here, own, 0, AddWolf(visitor, 400).id), NOT_REFUSED);
    const auto begins = std::ranges::find(visitor.updates, u32{CHAR_UPDATE_SKILL_BEGIN});
    EXPECT_TRUE(std::count(begins, visitor.updates.end(), u32{CHAR_UPDATE_ENERGY_SPENT}));
}

TEST(PeerFights, WhoFollowsAFriendGoesOnWhenHeHasHealedHim) {
    constexpr u32 LAMPLIGHT = 4;
    PeerGame game;
    game.areMonstersPassive = true;
    TestPlayer healer(game, u"Maren Tal", 6), other(game, u"Oda Fen", 6);
    GameInstance & here = *healer.player.instance;
    healer.Own().skillBar->SetSlot(0, LAMPLIGHT, 0);
    healer.Send(CharFollow{.agent = other.player.agent});
    Pass(game, 500);
    healer.Send(SkillUse{.agent = healer.player.agent, .skill = LAMPLIGHT, .target = other.player.agent});
    Pass(game, 1500);
    const Coord2f at = GameGetPosition(here, other.Own());
    other.Send(CharMoveTo{.position = {at.x, at.y + 600}});
    Pass(game, 5000);
    EXPECT_LT(GameGetDistance(here, healer.Own(), other.Own()), 200);
}

TEST(PeerFights, NobodyRunsAfterWhoHasRisenElsewhere) {
    PeerGame game;
    game.areMonstersPassive = true;
    TestPlayer follower(game, u"Maren Tal", 6), other(game, u"Oda Fen", 6);
    GameInstance & here = *follower.player.instance;
    const Coord2f start = GameGetSpawn(6, 0).point, far = {start.x, start.y + 3000};
    for (TestPlayer * const one : {&follower, &other}) GameTeleport(here, one->Own(), {far.x, far.y});
    follower.Send(CharFollow{.agent = other.player.agent});
    Pass(game, 1000);
    game.Run([&] { GameKill(here, other.Own()); });
    Pass(game, 45000);
    ASSERT_FALSE(other.Own().IsDead());
    const Coord2f at = GameGetPosition(here, follower.Own());
    EXPECT_LT(std::hypot(at.x - far.x, at.y - far.y), 300);
}

TEST(PeerFights, WhoGoesToAFriendHealsHimFirst) {
    constexpr u32 WARM_HANDS = 27;
    PeerGame game;
    game.areMonstersPassive = true;
    TestPlayer healer(game, u"Maren Tal", 6), other(game, u"Oda Fen", 6);
    GameInstance & here = *healer.player.instance;
    const Coord2f at = GameGetPosition(here, healer.Own());
    GameTeleport(here, other.Own(), {at.x + 600, at.y});
    healer.Own().skillBar->SetSlot(0, WARM_HANDS, 0);
    healer.Send(SkillUse{.agent = healer.player.agent, .skill = WARM_HANDS, .target = other.player.agent});
    Pass(game, 200);
    healer.Send(CharFollow{.agent = other.player.agent});
    Pass(game, 5000);
    EXPECT_EQ(std::ranges::count(healer.updates, u32{CHAR_UPDATE_SKILL_IMPACT}), 1);
    EXPECT_EQ(healer.Own().order.kind, GameOrder::FOLLOW);
}

TEST_F(PeerMoor, WhoComesAlongRestsBesideHisPlayerAndNotBehindHim) {
    constexpr f32 BEHIND = 0.4f;  // of a turn to either side, in radians
    const GameAgent & pet = AddFriend(visitor, PROFESSION_THORNWALKER);
    for (const f32 way : {400.0f, 430.0f, 460.0f, 490.0f, 520.0f}) {
        const Coord2f from = GameGetPosition(here, own);
        visitor.Send(CharMoveTo{.position = {from.x, from.y + way}});
        Pass(game, 6000);
        const Coord2f at = GameGetPosition(here, own), rests = GameGetPosition(here, pet);
        EXPECT_LT(std::hypot(at.x - rests.x, at.y - rests.y), 250);
        EXPECT_GT(std::abs(std::atan2(rests.x - at.x, at.y - rests.y)), BEHIND) << way;
    }
}

TEST(PeerFights, PlayersGoToWhomTheyHaveChosenHoweverFar) {
    constexpr u32 LAMPLIGHT = 4;
    PeerGame game;
    game.areMonstersPassive = true;
    TestPlayer healer(game, u"Maren Tal", 6), other(game, u"Oda Fen", 6);
    GameInstance & here = *healer.player.instance;
    GameAgent & wolf = AddWolf(healer, 0);
    for (GameAgent * one : {&other.Own(), &wolf}) GameTeleport(here, *one, {4000, -7000});
    healer.Own().skillBar->SetSlot(0, LAMPLIGHT, 0);
    const auto goes = [&](const auto & ask) {
        GameTeleport(here, healer.Own(), {0, -7000});
        healer.Send(ask);
        Pass(game, 200);
        return GameIsWalking(here, healer.Own());
    };
    EXPECT_TRUE(
        goes(SkillUse{.agent = healer.player.agent, .skill = LAMPLIGHT, .target = other.player.agent}));
    EXPECT_TRUE(goes(CharAttack{.agent = wolf.id}));
}

TEST_F(PeerMoor, WhoHealsHimselfOnHisWayGoesOn) {
    constexpr u32 LAMPLIGHT = 4;
    const Coord2f at = GameGetPosition(here, own);
    const u32 bread = GameDropItem(here, GAME_ITEM_BREAD, {at.x + 600, at.y}, 0, 0);
    own.skillBar->SetSlot(0, LAMPLIGHT, 0);
    visitor.Send(CharPickUp{.agent = bread});
    Pass(game, 500);
    visitor.Send(SkillUse{.agent = own.id, .skill = LAMPLIGHT, .target = own.id});
    Pass(game, 6000);
    EXPECT_EQ(std::ranges::count(visitor.updates, u32{CHAR_UPDATE_SKILL_IMPACT}), 1);
    EXPECT_FALSE(GameFindAgent(here, bread));
}

TEST(PeerFights, WhatIsRenewedAtAHigherRankWorksSo) {
    constexpr u32 EVERBURNING_WICK = 31;
    PeerGame game;
    TestPlayer visitor(game, u"Maren Tal", 6);
    GameAgent & own = visitor.Own();
    GameAddBuff(*visitor.player.instance, own, EVERBURNING_WICK, 1, own);
    const u32 before = own.buffs[BUFF_HEAL_OVER_TIME];
    GameAddBuff(*visitor.player.instance, own, EVERBURNING_WICK, 12, own);
    EXPECT_GT(own.buffs[BUFF_HEAL_OVER_TIME], before);
}

TEST_F(PeerMoor, ATitlesSkillGrowsWithTheTitle) {
    constexpr u32 THANKS = 59;
    own.maxHealth = STAYS;
    const auto heals = [&] {
        own.health = 0.5f;
        GameApplySkill(here, own, THANKS, own.id);
        return (own.health - 0.5f) * STAYS;
    };
    const SkillValueRange & health = ConstSkillGet(THANKS).valueRanges[0];
    EXPECT_NEAR(heals(), health.low, 1);
    game.Run([&] { GameGainTitlePoints(visitor.player, TITLE_PATHFINDER, 600); });
    EXPECT_NEAR(heals(), health.high, 1);
}

TEST(PeerFights, NoCommandTakesMoraleOutOfItsBounds) {
    PeerGame game;
    TestPlayer visitor(game, u"Maren Tal", 6);
    const u32 health = visitor.Own().maxHealth;
    for (const char16_t * command : {u"/morale 0", u"/morale 10"}) {
        visitor.Say(command);
        game.Run([&] { GameKill(*visitor.player.instance, visitor.Own()); });
        EXPECT_LE(visitor.Own().maxHealth, health);
        EXPECT_GT(visitor.Own().maxEnergy, 0u);
        GameResurrect(*visitor.player.instance, visitor.Own());
    }
}

// Whoever wants something badly presses twice.
TEST_F(PeerMoor, ASecondPressTakesNothingBack) {
    constexpr u32 FIRE_BOLT = 7, SURE_CUT = 1, LAMPLIGHT = 4;
    GameAgent & wolf = AddToughWolf(visitor, 600);
    own.skillBar->SetSlot(0, FIRE_BOLT, 0);
    own.skillBar->SetSlot(1, LAMPLIGHT, 0);
    own.skillBar->SetSlot(2, SURE_CUT, 0);
    const auto use = [&](u32 skill) {
        const auto told = Hear<ChatNoticeMsg>(game, visitor, [&] {
            visitor.Send(SkillUse{.agent = own.id, .skill = skill, .target = wolf.id});
        });
        return told.size();
    };
    EXPECT_EQ(use(SURE_CUT), 0u);
    Pass(game, 200);
    visitor.Send(CharAttack{.agent = wolf.id});  // with it, and then without
    Pass(game, 5000);
    EXPECT_EQ(std::ranges::count(visitor.updates, u32{CHAR_UPDATE_ATTACK_SKILL_BEGIN}), 1);
    EXPECT_EQ(own.order.targetId, wolf.id);

    EXPECT_EQ(use(FIRE_BOLT), 0u);
    Pass(game, 200);
    EXPECT_EQ(use(FIRE_BOLT), 0u) << "he is at it";
    EXPECT_EQ(own.cast.skill, FIRE_BOLT);
    EXPECT_EQ(use(LAMPLIGHT), 1u);
}

TEST(PeerFights, ABlowAtAnotherFoeTurnsToHim) {
    constexpr u32 FIRE_BOLT = 7, SURE_CUT = 1;
    for (const u32 skill : {FIRE_BOLT, SURE_CUT}) {
        PeerGame game;
        game.areMonstersPassive = true;
        TestPlayer visitor(game, u"Maren Tal", 6);
        GameAgent &own = visitor.Own(), &first = AddWolf(visitor, 80), &second = AddWolf(visitor, 200);
        first.maxHealth = second.maxHealth = 100000;
        own.skillBar->SetSlot(0, skill, 0);
        visitor.Send(CharAttack{.agent = first.id});
        Pass(game, 2000);
        visitor.Send(SkillUse{.agent = own.id, .skill = skill, .target = second.id});
        Pass(game, 5000);
        EXPECT_EQ(own.order.targetId, skill == SURE_CUT ? second.id : first.id) << "a spell is soon over";
    }
}

TEST(PeerFights, WhoWalksOffEndsHisSkill) {
    constexpr u32 FIRE_BOLT = 7, SURE_CUT = 1;
    for (const u32 skill : {FIRE_BOLT, SURE_CUT}) {
        PeerGame game;
        game.areMonstersPassive = true;
        TestPlayer visitor(game, u"Maren Tal", 6);
        GameInstance & here = *visitor.player.instance;
        const bool isBlow = skill == SURE_CUT;
        const GameAgent & wolf = AddWolf(visitor, isBlow ? 80 : 500);
        visitor.Own().skillBar->SetSlot(0, skill, 0);
        EXPECT_EQ(GameUseSkill(here, visitor.Own(), 0, wolf.id), NOT_REFUSED);
        visitor.Send(CharMoveTo{.position = {wolf.spawnPoint.x - 900, wolf.spawnPoint.y}});
        Pass(game, 100);
        const auto isTold = [&](u32 kind) { return std::ranges::count(visitor.updates, kind) != 0; };
        EXPECT_EQ(isTold(CHAR_UPDATE_SKILL_STOP), !isBlow);
        EXPECT_EQ(isTold(CHAR_UPDATE_ATTACK_SKILL_STOP), isBlow);
        EXPECT_EQ(isTold(CHAR_UPDATE_ACTION_STOP), isBlow) << "he runs with his arm raised";
    }
}

TEST_F(PeerMoor, WhoTakesUpASwordShootsNoMore) {
    constexpr u32 AIMED_SHOT = 11;
    const auto wear = [&](u32 def) {
        GameEquip(visitor.player, GameGiveItem(visitor.player, {.def = def})->id);
    };
    const GameAgent & wolf = AddWolf(visitor, 800);
    own.skillBar->SetSlot(0, AIMED_SHOT, 0);
    wear(GAME_ITEM_BOW);
    EXPECT_EQ(GameUseSkill(here, own, 0, wolf.id), NOT_REFUSED);
    Pass(game, 200);
    wear(GAME_ITEM_SWORD);
    EXPECT_EQ(std::ranges::count(visitor.updates, u32{CHAR_UPDATE_ACTION_STOP}), 1) << "he lets the arrow go";
    Pass(game, 2000);
    EXPECT_EQ(wolf.health, 1);
}

// The film holds whoever sees it.
TEST(PeerFights, NobodyIsBittenInAScene) {
    PeerGame game;
    TestPlayer visitor(game, u"Maren Tal", 6);
    AddWolf(visitor, 200);
    Step(visitor);
    Pass(game, 3000);
    const f32 before = visitor.damage;
    EXPECT_GT(before, 0);
    const Coord2f at = GameGetPosition(*visitor.player.instance, visitor.Own());
    visitor.Send(CharMoveTo{.position = {at.x, at.y - 1200}});
    GamePlayCinematic(*visitor.player.instance, visitor.Own(), {u"", u"", {u"", u""}});
    Pass(game, 11000);
    EXPECT_EQ(visitor.damage, before);
    const Coord2f stands = GameGetPosition(*visitor.player.instance, visitor.Own());
    EXPECT_LT(std::hypot(stands.x - at.x, stands.y - at.y), 50) << "it is about him";
    Pass(game, 4000);
    EXPECT_GT(visitor.damage, before);
}

// Neither by his order to attack nor by a skill's.
TEST(PeerFights, NobodyRunsAfterWhoHasFallenOrGivenUp) {
    constexpr u32 SURE_CUT = 1;
    for (const bool isPlayer : {false, true})
        for (const bool falls : {false, true}) {
            PeerGame game;
            game.areMonstersPassive = true;
            TestPlayer visitor(game, u"Maren Tal", 6);
            GameInstance & here = *visitor.player.instance;
            GameAgent & wolf = AddWolf(visitor, 700);
            GameAgent & one = isPlayer ? visitor.Own() : AddFriend(visitor, PROFESSION_SHIELDSWORN);
            one.order = {GameOrder::ATTACK, wolf.id};
            for (u32 slot = 0; slot < SKILL_SLOTS; ++slot)
                one.skillBar->SetSlot(slot, slot ? 0 : SURE_CUT, 0);
            if (isPlayer) EXPECT_EQ(GameUseSkill(here, one, 0, wolf.id), NOT_REFUSED);
            Pass(game, 500);
            EXPECT_TRUE(GameIsWalking(here, one));
            if (falls) {
                GameKill(here, wolf);
            } else {
                wolf.isReturningToSpawn = true;
                GameWalkTo(here, wolf, {wolf.spawnPoint.x + 900, wolf.spawnPoint.y});
            }
            const auto told = Hear<ChatNoticeMsg>(game, visitor, [&] { Pass(game, 200); });
            EXPECT_NE(one.order.targetId, wolf.id) << isPlayer << falls;
            EXPECT_EQ(told.size(), isPlayer && !falls ? 1u : 0u) << "that one has fallen he sees himself";
        }
}

TEST(PeerFights, NobodyRunsToWhomHeCannotHelpAnyMore) {
    constexpr u32 WARM_HANDS = 27, REKINDLE = 29;
    for (const u32 skill : {WARM_HANDS, REKINDLE}) {
        PeerGame game;
        game.areMonstersPassive = true;
        TestPlayer healer(game, u"Maren Tal", 6), other(game, u"Oda Fen", 6);
        GameInstance & here = *healer.player.instance;
        GameTeleport(here, healer.Own(), {0, -7000});
        GameTeleport(here, other.Own(), {1350, -7000});
        other.Own().health = 0.5f;
        if (skill == REKINDLE) GameKill(here, other.Own());
        healer.Own().skillBar->SetSlot(0, skill, 0);
        EXPECT_EQ(GameUseSkill(here, healer.Own(), 0, other.player.agent), NOT_REFUSED);
        Pass(game, 500);
        EXPECT_TRUE(GameIsWalking(here, healer.Own()));
        skill == REKINDLE ? GameResurrect(here, other.Own()) : GameKill(here, other.Own());
        Pass(game, 200);
        EXPECT_FALSE(GameIsWalking(here, healer.Own())) << skill;
    }
}

TEST_F(PeerMoor, ASkillThatTakesAnothersPlaceIsReady) {
    constexpr u32 FIRE_BOLT = 7, LAMPLIGHT = 4;
    const GameSkillBar::Slot & slot = own.skillBar->slots[0];
    own.skillBar->SetSlot(0, FIRE_BOLT, 0);
    EXPECT_EQ(GameUseSkill(here, own, 0, AddWolf(visitor, 400).id), NOT_REFUSED);
    Pass(game, 100);
    GameSetSkill(visitor.player, 0, LAMPLIGHT);
    Pass(game, 3000);
    EXPECT_EQ(slot.skill, LAMPLIGHT);
    EXPECT_EQ(slot.readyMs, 0u) << "the previous one was used";
}

TEST(PeerFights, AttributesAndWhatIsMadeForOneServeHim) {
    constexpr u32 DEEP_WELLS = 21, SWORDCRAFT = 1;
    PeerGame game;
    for (const u32 profession : {PROFESSION_STORMCALLER, PROFESSION_SHIELDSWORN}) {
        GameCharacter kept;
        kept.appearance = CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, profession);
        TestPlayer visitor(game, u"Maren Tal", 5, kept);
        const u32 energy = visitor.Own().maxEnergy,
                  attribute = profession == PROFESSION_STORMCALLER ? DEEP_WELLS : SWORDCRAFT;
        GameItem & sword = *GameGiveItem(visitor.player, {.def = GAME_ITEM_SWORD});
        GameEquip(visitor.player, sword.id);
        const f32 before = visitor.Own().weapon.damageFactor;
        visitor.Send(AttribIncrease{.agent = visitor.player.agent, .attribute = attribute});
        GameOnItemChanged(visitor.player, sword);
        EXPECT_EQ(visitor.Own().maxEnergy, energy + (attribute == DEEP_WELLS));
        const f32 trained = visitor.Own().weapon.damageFactor;
        EXPECT_EQ(trained > before, attribute == SWORDCRAFT);
        sword.owner = GameGetOwnerMark(visitor.player);
        GameOnItemChanged(visitor.player, sword);
        EXPECT_GT(visitor.Own().weapon.damageFactor, trained);
        visitor.Send(ItemDrop{.item = sword.id, .quantity = 1});
    }
}

// --- friends

// Whoever knows how raises a player, also in the middle of a fight; where nobody does, he need not wait for them.
TEST(PeerFights, FriendsRaiseWhoeverHasFallen) {
    constexpr struct {
        u32 profession, fromMs, toMs;  // when he stands again
        bool isRaised;                 // or alone, where he came in
    } CASES[] = {{PROFESSION_SHIELDSWORN, 9000, 11000, false},
                 {PROFESSION_THORNWALKER, 2000, 5000, true},
                 {PROFESSION_LAMPBEARER, 3000, 26000, true}};
    for (const auto & row : CASES) {
        PeerGame game;
        game.areMonstersPassive = true;
        TestPlayer visitor(game, u"Maren Tal", 6);
        visitor.player.gate = 5;
        GameInstance & here = *visitor.player.instance;
        GameTeleport(here, visitor.Own(), {0, -7000});
        Pass(game, 100);
        AddFriend(visitor, row.profession);
        GameAgent & wolf = AddToughWolf(visitor, 200);
        visitor.Send(CharAttack{.agent = wolf.id});
        Pass(game, 8000);  // until then his friend has used what he has
        const Coord2f at = GameGetPosition(here, visitor.Own());
        GameKill(here, visitor.Own());
        u32 ms = 0;
        for (; visitor.Own().IsDead() && ms < 60000; ms += 50) game.Tick(50);
        EXPECT_GE(ms, row.fromMs) << row.profession;
        EXPECT_LE(ms, row.toMs) << row.profession;
        const Coord2f risen = GameGetPosition(here, visitor.Own());
        EXPECT_EQ(std::hypot(risen.y - at.y, 0) < 100, row.isRaised) << row.profession;
        for (const GamePortal & road : GameGetMap(6).portals)
            EXPECT_GT(std::hypot(risen.x - road.point.x, risen.y - road.point.y) - road.radius, 235)
                << "his next step leads out, and all his friends";
    }
}

// From afar, and from his post.
TEST(PeerFights, FriendsComeToRaiseWhoeverHasFallen) {
    for (const bool isPosted : {false, true}) {
        PeerGame game;
        game.areMonstersPassive = true;
        TestPlayer visitor(game, u"Maren Tal", 6);
        GameInstance & here = *visitor.player.instance;
        const Coord2f at = GameGetPosition(here, visitor.Own());
        GameAgent & archer = AddFriend(visitor, PROFESSION_THORNWALKER);
        archer.weapon.range = 900;
        GameTeleport(here, archer, {at.x - 600, at.y});
        if (isPosted) GameFindFollower(here, archer.id)->partyFlagPosition = Coord2f{at.x - 600, at.y};
        GameAgent & wolf = AddToughWolf(visitor, 100);
        archer.order = {GameOrder::ATTACK, wolf.id};
        GameKill(here, visitor.Own());
        Pass(game, 8000);
        EXPECT_FALSE(visitor.Own().IsDead()) << isPosted;
    }
}

// Where the pack has felled all of them, nobody is raised by a friend who has got up again by himself.
TEST(PeerFights, WhoHadNobodyToRaiseHimGetsUpWhereHeCameIn) {
    constexpr u32 REKINDLE = 29;
    for (const bool isFriendPlayed : {false, true}) {
        PeerGame game;
        game.areMonstersPassive = true;
        TestPlayer visitor(game, u"Maren Tal", 6), mate(game, u"Oda Fen", 6);
        GameInstance & here = *visitor.player.instance;
        const Coord2f start = GameGetPosition(here, visitor.Own()), far = {start.x, start.y + 1000};
        if (isFriendPlayed) GamePartyMerge(*GameGetParty(mate.player), *GameGetParty(visitor.player));
        GameAgent & other = isFriendPlayed ? mate.Own() : AddFriend(visitor, PROFESSION_THORNWALKER);
        if (isFriendPlayed) other.skillBar->SetSlot(0, REKINDLE, 0);
        GameTeleport(here, visitor.Own(), {far.x, far.y});
        GameTeleport(here, other, {far.x + 50, far.y});
        game.Run([&] { GameKill(here, other); });
        Pass(game, 2000);
        game.Run([&] { GameKill(here, visitor.Own()); });
        Pass(game, 9000);
        EXPECT_TRUE(visitor.Own().IsDead()) << isFriendPlayed;
        Pass(game, 2500);
        EXPECT_FALSE(visitor.Own().IsDead()) << isFriendPlayed;
        EXPECT_LT(GameGetPosition(here, visitor.Own()).y, start.y + 500) << isFriendPlayed;
        EXPECT_FALSE(other.IsDead()) << isFriendPlayed;
        EXPECT_LT(GameGetDistance(here, other, visitor.Own()), 500) << isFriendPlayed;
    }
}

// After some falls he has less energy than the skill costs.
TEST_F(PeerMoor, WhatIsDearerThanAllTakesAll) {
    constexpr u32 REKINDLE = 29;
    GameAgent & fallen = AddFriend(visitor, PROFESSION_SHIELDSWORN);
    visitor.Say(u"/morale 40");
    GameKill(here, fallen);
    own.skillBar->SetSlot(0, REKINDLE, 0);
    own.energy = 0.9f;
    EXPECT_EQ(GameUseSkill(here, own, 0, fallen.id), REFUSED_NO_ENERGY);
    own.energy = 1;
    EXPECT_EQ(GameUseSkill(here, own, 0, fallen.id), NOT_REFUSED);
    EXPECT_EQ(own.energy, 0);
}

TEST_F(PeerMoor, NobodyGetsUpUnderAHealersHands) {
    constexpr u32 REKINDLE = 29;
    GameAgent & fallen = AddFriend(visitor, PROFESSION_SHIELDSWORN);
    visitor.Say(u"/morale 85");
    GameKill(here, fallen);
    EXPECT_EQ(GameGetMorale(here, own.id), 85u) << "nobody takes heart when a friend falls";
    Pass(game, 6000);
    own.skillBar->SetSlot(0, REKINDLE, 0);
    EXPECT_EQ(GameUseSkill(here, own, 0, fallen.id), NOT_REFUSED);
    Pass(game, 5500);
    EXPECT_TRUE(fallen.IsDead());
    Pass(game, 1000);
    EXPECT_FALSE(fallen.IsDead());
}

TEST_F(PeerMoor, NobodyRaisesWhoStands) {
    constexpr u32 REKINDLE = 29;
    GameAgent & healer = AddFriend(visitor, PROFESSION_LAMPBEARER);
    GameKill(here, own);
    Pass(game, 4000);
    EXPECT_EQ(healer.cast.skill, REKINDLE);
    GameResurrect(here, own);
    Pass(game, 100);
    EXPECT_EQ(healer.cast.skill, 0u);

    own.skillBar->SetSlot(0, REKINDLE, 0);
    GameKill(here, healer);
    EXPECT_EQ(GameUseSkill(here, own, 0, healer.id), NOT_REFUSED);
    Pass(game, 1000);
    EXPECT_EQ(own.cast.skill, REKINDLE);
    GameResurrect(here, healer);
    Pass(game, 100);
    EXPECT_EQ(own.cast.skill, 0u) << "no key would do anything until the end of his prayer";
}

// His client hears of the death a moment later, and chooses the next one.
TEST_F(PeerMoor, WhoseFoeHasJustFallenIsNotToldToChooseOne) {
    constexpr u32 FIRE_BOLT = 7;
    GameAgent & wolf = AddWolf(visitor, 200);
    own.skillBar->SetSlot(0, FIRE_BOLT, 0);
    GameKill(here, wolf);
    for (const u32 target : {wolf.id, 0u}) {
        const auto told = Hear<ChatNoticeMsg>(game, visitor, [&] {
            visitor.Send(SkillUse{.agent = own.id, .skill = FIRE_BOLT, .target = target});
        });
        EXPECT_EQ(told.empty(), target != 0);
    }
}

TEST_F(PeerMoor, HeroesUseWhatTheyAreTold) {
    constexpr u32 LAMPLIGHT = 4, BEAM = 34;
    GameAgent & hero = AddFriend(visitor, PROFESSION_LAMPBEARER);
    GameAgent & wolf = AddToughWolf(visitor, 300);
    hero.order = {GameOrder::ATTACK, wolf.id};
    for (const auto & [skill, target] : {std::pair{LAMPLIGHT, wolf.id}, {BEAM, 0u}}) {
        const u32 slot = hero.skillBar->Find(skill, 0);
        ASSERT_LT(slot, u32{SKILL_SLOTS});
        hero.cast = {};
        hero.energy = 1;
        EXPECT_EQ(GameUseSkillOnCommand(here, hero, slot, target), NOT_REFUSED) << skill;
        EXPECT_EQ(hero.cast.targetId, skill == LAMPLIGHT ? hero.id : wolf.id);
        hero.order = {GameOrder::ATTACK, wolf.id};
    }
    hero.controller = &visitor.player;
    hero.cast = {};
    hero.energy = 1;
    own.health = 0.7f;
    const u32 slot = hero.skillBar->Find(LAMPLIGHT, 0);
    hero.skillBar->slots[slot].readyMs = 0;
    EXPECT_EQ(GameUseSkillOnCommand(here, hero, slot, wolf.id), NOT_REFUSED);
    EXPECT_EQ(hero.cast.targetId, own.id) << "he wants it for himself";
}

// What he keeps up takes all the energy that returns: he does so only when he is told to.
TEST_F(PeerMoor, AHealerHealsForAsLongAsTheFightLasts) {
    constexpr u32 LAMPLIGHT = 4, EVERBURNING_WICK = 31;
    GameAgent & hero = AddFriend(visitor, PROFESSION_LAMPBEARER);
    hero.controller = &visitor.player;
    hero.skillBar = std::make_shared<GameSkillBar>();
    hero.skillBar->SetSlot(0, LAMPLIGHT, 0);
    hero.skillBar->SetSlot(1, EVERBURNING_WICK, 0);
    GameAgent & wolf = AddWolf(visitor, 80);
    wolf.maxHealth = own.maxHealth = 1000000;
    own.health = 0.5f;
    wolf.order = {GameOrder::ATTACK, own.id};
    Pass(game, 50000);
    visitor.updates.clear();
    Pass(game, 10000);
    EXPECT_GT(std::ranges::count(visitor.updates, u32{CHAR_UPDATE_HEALING}), 0);
}

// However long she has fought before.
TEST_F(PeerMoor, AHealerHasSomethingLeftForEachWound) {
    GameAgent & hero = AddFriend(visitor, PROFESSION_LAMPBEARER);
    GameAgent & wolf = AddWolf(visitor, 200);
    wolf.maxHealth = own.maxHealth = 1000000;
    visitor.Send(CharAttack{.agent = wolf.id});
    for (const u32 ms : {20000u, 11000u, 12000u, 13000u}) {
        own.health = 1;
        Pass(game, ms);
        EXPECT_LT(hero.energy, 1);
        own.health = 0.5f;
        visitor.updates.clear();
        Pass(game, 4000);
        EXPECT_GT(std::ranges::count(visitor.updates, u32{CHAR_UPDATE_HEALING}), 0) << ms;
    }
}

// Whoever runs is not to be touched, and she does not run after him for ever.
TEST(PeerFights, AHealerHealsWhoRunsAway) {
    constexpr u32 LAMPLIGHT = 4, WARM_HANDS = 27, HALF = 500;
    for (const bool isTouchFirst : {false, true}) {
        PeerGame game;
        game.areMonstersPassive = true;
        TestPlayer visitor(game, u"Maren Tal", 6);
        GameTeleport(*visitor.player.instance, visitor.Own(), {0, -7000});
        GameAgent & hero = AddFriend(visitor, PROFESSION_LAMPBEARER);
        hero.skillBar = std::make_shared<GameSkillBar>();
        hero.skillBar->SetSlot(isTouchFirst, LAMPLIGHT, 0);
        hero.skillBar->SetSlot(!isTouchFirst, WARM_HANDS, 0);
        visitor.updates.clear();
        visitor.Send(CharMoveTo{.position = {4000, -7000}});
        for (u32 ms = 0; ms < 15000; ms += HALF) {
            visitor.Own().health = 0.5f;
            Pass(game, HALF);
        }
        EXPECT_GE(std::ranges::count(visitor.updates, u32{CHAR_UPDATE_HEALING}), 3) << isTouchFirst;
    }
}

// And whom they protect: not strangers, and not whoever happens to stand nearest.
TEST(PeerFights, HealersServeTheirOwn) {
    constexpr u32 LAMPLIGHT = 4, VEIL_OF_MOTHS = 30;
    PeerGame game;
    game.areMonstersPassive = true;
    TestPlayer visitor(game, u"Maren Tal", 6), stranger(game, u"Oda Fen", 6);
    GameInstance & here = *visitor.player.instance;
    GameAgent & healer = AddFriend(visitor, PROFESSION_LAMPBEARER);
    GameAgent & other = AddFriend(visitor, PROFESSION_SHIELDSWORN);
    other.skillBar = std::make_shared<GameSkillBar>();
    const Coord2f at = GameGetPosition(here, healer);
    GameTeleport(here, other, {at.x + 30, at.y});
    GameTeleport(here, stranger.Own(), {at.x - 30, at.y});
    GameTeleport(here, visitor.Own(), {at.x, at.y + 200});
    GameAgent & wolf = AddWolf(visitor, 90);
    wolf.maxHealth = visitor.Own().maxHealth = 1000000;
    wolf.order = {GameOrder::ATTACK, visitor.player.agent};
    for (const u32 skill : {LAMPLIGHT, VEIL_OF_MOTHS}) {
        stranger.Own().health = 0.1f;
        visitor.Own().health = 0.2f;
        other.health = 0.5f;
        healer.skillBar = std::make_shared<GameSkillBar>();
        healer.skillBar->SetSlot(0, skill, 0);
        healer.cast = {};
        healer.nextAiSkillMs = 0;
        Pass(game, 200);
        EXPECT_EQ(healer.cast.skill, skill);
        EXPECT_EQ(healer.cast.targetId, visitor.player.agent) << skill;
    }
}

// He stands beside whom she heals, right in her way.
TEST(PeerFights, NobodyKeepsAHealerFromWhomSheHeals) {
    constexpr u32 WARM_HANDS = 27;
    for (const bool isFoe : {false, true}) {
        PeerGame game;
        game.areMonstersPassive = true;
        TestPlayer visitor(game, u"Maren Tal", 6);
        GameInstance & here = *visitor.player.instance;
        const Coord2f at = GameGetPosition(here, visitor.Own());
        GameAgent & healer = AddFriend(visitor, PROFESSION_LAMPBEARER);
        healer.skillBar = std::make_shared<GameSkillBar>();
        healer.skillBar->SetSlot(0, WARM_HANDS, 0);
        GameTeleport(here, healer, {at.x + 400, at.y});
        isFoe ? (void)AddWolf(visitor, 80)
              : (void)GameAddAgent(here, GameMakeNpc(CLASS_TOWNSMAN, u"Bram Oddly", {at.x + 80, at.y}));
        visitor.Own().maxHealth = 1000000;
        visitor.Own().health = 0.3f;
        visitor.updates.clear();
        Pass(game, 5000);
        EXPECT_GT(std::ranges::count(visitor.updates, u32{CHAR_UPDATE_HEALING}), 0) << isFoe;
    }
}

TEST_F(PeerMoor, NobodyStopsASpellThatIsNone) {
    constexpr u32 LULL = 40;
    GameAgent & hero = AddFriend(visitor, PROFESSION_LAMPBEARER);
    hero.skillBar = std::make_shared<GameSkillBar>();
    hero.skillBar->SetSlot(0, LULL, 0);
    GameAgent & wolf = AddToughWolf(visitor, 200);
    visitor.Send(CharAttack{.agent = wolf.id});
    Pass(game, 5000);
    ASSERT_EQ(hero.order.targetId, wolf.id);
    EXPECT_EQ(hero.energy, 1);
    wolf.cast = {.skill = 7, .endMs = GameGetWorld(here).nowMs + 100000};
    Pass(game, 200);
    EXPECT_LT(hero.energy, 1);
}

TEST_F(PeerMoor, TheDeadAreInNobodysWay) {
    GameAgent &near = AddWolf(visitor, 400), &far = AddWolf(visitor, 470);
    GameAgent & hero = AddFriend(visitor, PROFESSION_SHIELDSWORN);
    hero.skillBar = std::make_shared<GameSkillBar>();
    GameTeleport(here, hero, {near.spawnPoint.x - 92, near.spawnPoint.y});
    GameFindFollower(here, hero.id)->target = far.id;
    far.maxHealth = 100000;
    GameKill(here, near);
    Pass(game, 3000);
    EXPECT_LT(far.health, 1);
}

TEST_F(PeerMoor, WhoShallAvoidDoesNotFight) {
    GameAgent & hero = AddFriend(visitor, PROFESSION_STORMCALLER);
    hero.maxHealth = 100000;
    GameFindFollower(here, hero.id)->mode = GAME_FOLLOW_AVOID;
    GameAgent & wolf = AddWolf(visitor, 200);
    wolf.order = {GameOrder::ATTACK, hero.id};
    Pass(game, 10000);
    EXPECT_LT(hero.health, 1);
    EXPECT_EQ(wolf.health, 1);
}

// --- beasts

TEST_F(PeerMoor, ABeastFightsUntilNobodyFightsIt) {
    constexpr f32 FAR = 700;
    GameEquip(visitor.player, GameGiveItem(visitor.player, {.def = GAME_ITEM_BOW})->id);
    GameAgent & wolf = AddToughWolf(visitor, FAR);
    GameAgent & hero = AddFriend(visitor, PROFESSION_SHIELDSWORN);
    GameTeleport(here, hero, {wolf.spawnPoint.x - 90, wolf.spawnPoint.y});
    wolf.order = {GameOrder::ATTACK, hero.id};
    visitor.Send(CharAttack{.agent = wolf.id});
    Pass(game, 3000);
    GameKill(here, hero);
    Pass(game, 200);
    EXPECT_LT(wolf.health, 1) << "it is not over while somebody shoots";
    EXPECT_EQ(wolf.order.targetId, own.id);

    constexpr u32 FIRE_BOLT = 7;
    GameAgent & other = AddFriend(visitor, PROFESSION_SHIELDSWORN);
    GameTeleport(here, other, {wolf.spawnPoint.x - 90, wolf.spawnPoint.y});
    wolf.order = {GameOrder::ATTACK, other.id};
    visitor.Send(CharCancelAction{});
    own.skillBar->SetSlot(0, FIRE_BOLT, 0);
    visitor.Send(SkillUse{.agent = own.id, .skill = FIRE_BOLT, .target = wolf.id});
    Pass(game, 4000);
    ASSERT_FALSE(own.order.kind) << "he rests between two spells";
    GameKill(here, other);
    Pass(game, 200);
    EXPECT_EQ(wolf.order.targetId, own.id);
    GameAgent & third = AddFriend(visitor, PROFESSION_SHIELDSWORN);
    third.maxHealth = STAYS;
    GameTeleport(here, third, {wolf.spawnPoint.x - 90, wolf.spawnPoint.y});
    wolf.order = {GameOrder::ATTACK, third.id};
    Pass(game, 15000);
    for (GameAgent * const mate : {&hero, &other, &third})  // some have risen
        if (!mate->IsDead()) GameKill(here, *mate);
    Pass(game, 200);
    EXPECT_TRUE(wolf.isReturningToSpawn) << "it has forgotten him";
    wolf.isReturningToSpawn = false;
    wolf.order = {GameOrder::ATTACK, own.id};

    GameTeleport(here, own, {wolf.spawnPoint.x, wolf.spawnPoint.y + 3000});
    GameTeleport(here, wolf, {wolf.spawnPoint.x, wolf.spawnPoint.y + 1600});
    GameAddBuff(here, wolf, 33, 12, own);  // it burns
    visitor.Send(CharAttack{.agent = wolf.id});
    Pass(game, 100);
    EXPECT_TRUE(wolf.isReturningToSpawn);
    EXPECT_EQ(wolf.buffs[BUFF_DAMAGE_OVER_TIME], 0u);
    EXPECT_EQ(own.order.kind, GameOrder::NONE) << "nobody runs after who has given up";
}

TEST(PeerFights, WhoRestsWhereHeHasWonIsLeftInPeace) {
    PeerGame game;
    TestPlayer visitor(game, u"Maren Tal", 6);
    GameInstance & here = *visitor.player.instance;
    const auto count = [&] {
        return std::ranges::count_if(GameGetWorld(here).agents,
                                     [](const auto & one) { return one.second.team == GAME_TEAM_MONSTERS; });
    };
    Step(visitor);
    GameAgent & wolf = AddWolf(visitor, 300);
    const Coord2f home = wolf.spawnPoint;
    const auto all = count();
    GameKill(here, wolf);
    Pass(game, 60000);
    EXPECT_EQ(visitor.damage, 0);
    EXPECT_LT(count(), all);
    for (const f32 away : {1400.0f, 1600.0f}) {  // from where one shoots at it, and farther
        GameTeleport(here, visitor.Own(), {home.x, home.y + away});
        Pass(game, 21000);
        EXPECT_EQ(count() == all, away > 1500) << away;
    }
}

// He may have left beside somebody's home, and fetches his tea while the picture of his way is there.
TEST(PeerFights, NobodyAttacksWhoHasJustArrived) {
    constexpr f32 SEEN = 300;
    constexpr u32 AWAY_MS = 60000;
    for (const bool isCommanding : {false, true}) {
        PeerGame game;
        TestPlayer visitor(game, u"Maren Tal", 6);
        GameAgent & hero = AddFriend(visitor, PROFESSION_SHIELDSWORN);
        AddToughWolf(visitor, SEEN);
        Pass(game, AWAY_MS);
        EXPECT_EQ(visitor.damage, 0);
        EXPECT_EQ(hero.health, 1) << "nor who goes along with him";
        isCommanding ? visitor.Send(MapPartyFlag{.point = hero.initialPosition}) : Step(visitor);
        Pass(game, 5000);
        EXPECT_LT(visitor.Own().health + hero.health, 2) << isCommanding;
    }
}

TEST_F(PeerMoor, FriendsAtAFlagComeToRest) {
    const Coord2f at = GameGetPosition(here, own), flag = {at.x + 400, at.y};
    for (u32 i = 0; i < 3; ++i)
        GameFindFollower(here, AddFriend(visitor, PROFESSION_SHIELDSWORN).id)->partyFlagPosition = flag;
    Pass(game, 500);
    for (auto & [id, agent] : GameGetWorld(here).agents)
        if (GameFindFollower(here, id)) GameHalt(here, agent);  // something stops them on the way
    Pass(game, 10000);
    for (const auto & [id, agent] : GameGetWorld(here).agents)
        if (GameFindFollower(here, id)) {
            EXPECT_TRUE(agent.waypoints.empty()) << id;
            EXPECT_LT(
                std::hypot(GameGetPosition(here, agent).x - flag.x, GameGetPosition(here, agent).y - flag.y),
                100);
        }
    GameTeleport(here, own, {flag.x, flag.y});  // he comes there, too
    Pass(game, 5000);
    for (const auto & [id, agent] : GameGetWorld(here).agents)
        if (GameFindFollower(here, id)) {
            EXPECT_TRUE(agent.waypoints.empty()) << id;
            EXPECT_GT(GameGetDistance(here, agent, own), 25) << id;
            EXPECT_LT(GameGetDistance(here, agent, own), 150) << id;
        }
}

TEST(PeerFights, FriendsAtAFlagFightThereAlone) {
    constexpr u32 WARM_HANDS = 27;
    for (const bool isNear : {false, true}) {
        PeerGame game;
        game.areMonstersPassive = true;
        TestPlayer visitor(game, u"Maren Tal", 6);
        GameInstance & here = *visitor.player.instance;
        const Coord2f at = GameGetPosition(here, visitor.Own()), flag = {at.x - 400, at.y};
        const GameAgent & hero = AddFriend(visitor, PROFESSION_SHIELDSWORN);
        GameAgent & healer = AddFriend(visitor, PROFESSION_LAMPBEARER);
        healer.skillBar = std::make_shared<GameSkillBar>();
        healer.skillBar->SetSlot(0, WARM_HANDS, 0);
        visitor.Own().health = 0.1f;
        for (const u32 one : {hero.id, healer.id}) GameFindFollower(here, one)->partyFlagPosition = flag;
        GameAgent & wolf = AddToughWolf(visitor, isNear ? -500 : 600);
        visitor.Send(CharAttack{.agent = wolf.id});
        Pass(game, 5000);
        EXPECT_EQ(hero.order.targetId == wolf.id, isNear);
        for (const u32 one : {hero.id, healer.id}) {
            const Coord2f where = GameGetPosition(here, *GameFindAgent(here, one));
            if (!isNear) EXPECT_LT(std::hypot(where.x - flag.x, where.y - flag.y), 100) << one;
        }
    }
}

TEST_F(PeerMoor, WhoStepsBackIsHelpedAndFollowed) {
    const Coord2f at = GameGetPosition(here, own);
    GameAgent & hero = AddFriend(visitor, PROFESSION_SHIELDSWORN);
    GameAgent & brute =
        GameAddAgent(here, GameMakeMonster(CLASS_BRUTE, {at.x, at.y + 90}));  // slower than they are
    GameAgent & wolf = GameAddAgent(here, GameMakeMonster(CLASS_WOLF, {at.x + 90, at.y}));
    GameTeleport(here, hero, {brute.spawnPoint.x, brute.spawnPoint.y + 90});
    for (GameAgent * const beast : {&brute, &wolf}) {
        beast->maxHealth = 1000000;
        beast->order = {GameOrder::ATTACK, own.id};
    }
    visitor.Send(CharMoveTo{.position = {at.x, at.y - 1200}});
    u32 blows = 0, bites = 0, lastAttackMs = hero.nextAttackMs, lastBite = wolf.nextAttackMs;
    for (u32 ms = 0; ms < 5000; ms += 50) {
        Pass(game, 50);
        blows += std::exchange(lastAttackMs, hero.nextAttackMs) != hero.nextAttackMs;
        bites += std::exchange(lastBite, wolf.nextAttackMs) != wolf.nextAttackMs;
    }
    EXPECT_GE(blows, 3u);
    EXPECT_GE(bites, 2u);
}

TEST_F(PeerMoor, NobodyStandsInWhoHasRunFromHim) {
    GameEquip(visitor.player, GameGiveItem(visitor.player, {.def = GAME_ITEM_BOW})->id);
    const Coord2f at = GameGetPosition(here, own);
    std::vector<u32> wolves;
    for (const f32 behind : {150.0f, 190.0f, 230.0f}) {
        GameAgent & wolf = GameAddAgent(here, GameMakeMonster(CLASS_WOLF, {at.x, at.y + behind}));
        wolf.maxHealth = 1000000;
        wolf.order = {GameOrder::ATTACK, own.id};
        wolves.push_back(wolf.id);
    }
    visitor.Send(CharMoveTo{.position = {at.x, at.y - 600}});
    Pass(game, 1000);
    const auto shots = Hear<CharProjectileMsg>(game, visitor, [&] {
        visitor.Send(CharAttack{.agent = wolves[0]});
        Pass(game, 4500);
    });
    for (const u32 wolf : wolves) EXPECT_GT(GameGetDistance(here, *GameFindAgent(here, wolf), own), 60);
    ASSERT_FALSE(shots.empty());
    const Coord2f feet = GameGetPosition(here, own), aim = shots[0].target;
    EXPECT_GT(std::hypot(aim.x - feet.x, aim.y - feet.y), 60) << "he does not shoot at his own feet";
}

TEST_F(PeerMoor, FriendsLeaveAFightThatTheirLeaderHasLeft) {
    const GameAgent & hero = AddFriend(visitor, PROFESSION_SHIELDSWORN);
    GameAgent & wolf = AddToughWolf(visitor, 200);
    visitor.Send(CharAttack{.agent = wolf.id});
    Pass(game, 2000);
    ASSERT_EQ(hero.order.targetId, wolf.id);
    visitor.Send(CharCancelAction{});
    GameTeleport(here, own, {wolf.spawnPoint.x, wolf.spawnPoint.y + 1800});
    Pass(game, 500);
    EXPECT_EQ(hero.order.targetId, own.id);

    GameTeleport(here, own, {wolf.spawnPoint.x - 500, wolf.spawnPoint.y});  // he calls them back by a flag
    Pass(game, 2000);
    wolf.order = {GameOrder::ATTACK, hero.id};
    Pass(game, 1000);
    ASSERT_EQ(hero.order.targetId, wolf.id);
    const Coord2f at = GameGetPosition(here, hero), flag = {wolf.spawnPoint.x - 700, wolf.spawnPoint.y};
    for (const f32 x : {-90.0f, 90.0f})
        for (const f32 y : {-90.0f, 0.0f, 90.0f}) {  // they stand all around him
            GameAgent other = GameMakeMonster(CLASS_WOLF, {at.x + x, at.y + y});
            other.order = {GameOrder::ATTACK, hero.id};
            GameAddAgent(here, other).maxHealth = 1000000;
        }
    Pass(game, 1000);
    GameFindFollower(here, hero.id)->partyFlagPosition = flag;
    Pass(game, 4000);
    EXPECT_LT(std::hypot(GameGetPosition(here, hero).x - flag.x, GameGetPosition(here, hero).y - flag.y),
              200);
}
