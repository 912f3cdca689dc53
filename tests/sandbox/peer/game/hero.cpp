// Heroes, pets and other companions: how they follow, fight and heal.
#include "qv/char/chclicall.h"
#include "qv/const/constchar.h"
#include "qv/const/constskill.h"
#include "qv/state/msg/chcliattrib.h"
#include "qv/state/msg/chclicall.h"
#include "qv/state/msg/chclihero.h"
#include "qv/state/msg/chclilearn.h"
#include "qv/state/msg/chclimove.h"
#include "qv/state/msg/chcliskill.h"
#include "qv/state/msg/itcliinv.h"
#include "sandbox/peer/game/combat/gameskills.h"
#include "sandbox/peer/game/gamemap.h"
#include "sandbox/peer/game/growth/gamegrowth.h"
#include "sandbox/peer/game/hero/gamefollow.h"
#include "sandbox/peer/game/hero/gamehero.h"
#include "sandbox/peer/game/item/gameitems.h"
#include "sandbox/peer/game/party/gameparty.h"
#include "testlib/logcapture.h"
#include "tests/sandbox/peer/game/testcombat.h"
#include "tests/sandbox/peer/testpartymember.h"
#include "tests/sandbox/peer/testplayer.h"

static GameAgent & AddCompanion(TestPlayer & client) {
    return GameAddFollower(client.player, GameMakeNpc(CLASS_GUARD, u"Alden Frew", {}));
}

static const GameAgent * FindPet(TestPlayer & client) {
    for (const auto & [id, agent] : GameGetWorld(*client.player.instance).agents)
        if (agent.controller == &client.player && !agent.player) return &agent;
    return nullptr;
}

TEST(ServerHeroes, CompanionsStepAsideForLeader) {
    constexpr u32 COMPANIONS = 3, DISTANCE = 600;
    PeerGame game;
    game.areMonstersPassive = true;
    TestPlayer client(game, u"Maren Tal", 6);
    GameInstance & instance = *client.player.instance;
    for (u32 i = 0; i < COMPANIONS; ++i) AddCompanion(client);
    PassTime(game, 2000);
    const Coord2f start = GameGetPosition(instance, client.GetAgent());
    const GameAgent & keeper =
        GameAddAgent(instance, GameMakeNpc(CLASS_MERCHANT, u"Dorrin Vail", {start.x + DISTANCE, start.y}));
    client.Send(CharTalk{.agent = keeper.id});
    f32 maxDeviation = 0;
    for (u32 ms = 0; ms < 5000; ms += 50) {
        game.Tick(50);
        maxDeviation =
            std::max(maxDeviation, std::fabs(GameGetPosition(instance, client.GetAgent()).y - start.y));
    }
    EXPECT_LT(maxDeviation, 5) << "walks on";
    EXPECT_LT(GameGetDistance(instance, client.GetAgent(), keeper), 200);
}

TEST(ServerHeroes, CompanionsDoNotHideLeader) {
    constexpr f32 DISTANCE = 100;
    PeerGame game;
    game.areMonstersPassive = true;
    TestPlayer client(game, u"Maren Tal", 6);
    GameInstance & instance = *client.player.instance;
    GameAgent & companion = AddCompanion(client);
    PassTime(game, 2000);
    const MapPos position = GameGetMapPos(instance, client.GetAgent());
    const auto isHidden = [&] {
        return !GameCanCompanionStandAt(instance, client.GetAgent(), GameGetMapPos(instance, companion));
    };
    u32 hidingPositions = 0;
    for (const Coord2f & direction : {Coord2f{1, 0}, {0, 1}, {-1, 0}, {0, -1}}) {
        GameTeleport(
            instance, companion,
            {position.x + direction.x * DISTANCE, position.y + direction.y * DISTANCE, position.plane});
        hidingPositions += isHidden();
        PassTime(game, 3000);
        EXPECT_FALSE(isHidden()) << direction.x << ' ' << direction.y;
    }
    EXPECT_GT(hidingPositions, 0u);
}

// Also in a crowd, where they are in each other's way.
TEST(ServerHeroes, CompanionsComeToRest) {
    constexpr u32 COMPANIONS = 7, STOPS = 25, MAX_EXCEPTIONS = 2;
    constexpr f32 MAX_SHIFT = 150, MAX_LEADER_DISTANCE = 400, MAX_STEP = 20;
    PeerGame game;
    game.areMonstersPassive = true;
    TestPlayer client(game, u"Maren Tal", 5);
    GameInstance & instance = *client.player.instance;
    std::vector<Coord2f> places;
    for (const auto & [id, agent] : GameGetWorld(instance).agents)
        if (agent.type == GAME_AGENT_CHARACTER) places.push_back(GameGetPosition(instance, agent));
    std::vector<const GameAgent *> companions;
    for (u32 i = 0; i < COMPANIONS; ++i) companions.push_back(&AddCompanion(client));
    TestRandom random;
    u32 exceptions = 0;
    for (u32 stop = 0; stop < STOPS; ++stop) {
        const Coord2f & place = places[random.Next() % places.size()];
        const f32 angle = static_cast<f32>(random.Next() % 628) / 100;
        client.Send(CharMoveTo{
            .position = {place.x + MAX_SHIFT * std::cos(angle), place.y + MAX_SHIFT * std::sin(angle)}});
        PassTime(game, 20000);
        std::vector<Coord2f> positions;
        for (const GameAgent * companion : companions)
            positions.push_back(GameGetPosition(instance, *companion));
        PassTime(game, 150);
        for (u32 i = 0; i < COMPANIONS; ++i) {
            const Coord2f position = GameGetPosition(instance, *companions[i]);
            exceptions += std::hypot(position.x - positions[i].x, position.y - positions[i].y) > MAX_STEP ||
                          GameGetDistance(instance, client.GetAgent(), *companions[i]) > MAX_LEADER_DISTANCE;
        }
    }
    EXPECT_LE(exceptions, MAX_EXCEPTIONS);
}

// At the leader's new position, and at positions that were free before.
TEST(ServerHeroes, CompanionsStandApart) {
    constexpr u32 COMPANIONS = 4;
    constexpr f32 DISTANCE = 1000, MIN_DISTANCE = 40;
    PeerGame game;
    game.areMonstersPassive = true;
    TestPlayer client(game, u"Maren Tal", 6);
    GameInstance & instance = *client.player.instance;
    std::vector<const GameAgent *> agents = {&client.GetAgent()};
    for (u32 i = 0; i < COMPANIONS; ++i) agents.push_back(&AddCompanion(client));
    Coord2f destination = GameGetPosition(instance, client.GetAgent());
    destination.x -= DISTANCE;
    for (u32 stop = 0; stop < 2; ++stop) {
        client.Send(CharMoveTo{.position = destination});
        PassTime(game, 10000);
        for (const GameAgent * agent : agents)
            for (const GameAgent * other : agents)
                if (agent->id < other->id)
                    EXPECT_GT(GameGetDistance(instance, *agent, *other), MIN_DISTANCE)
                        << stop << agent->id << other->id;
        destination = GameGetPosition(instance, *agents.back());
    }
}

// Companions move steadily behind a running leader, and stop at free positions.
TEST(ServerHeroes, CompanionsKeepPaceWithLeader) {
    constexpr u32 DISTANCE = 3000;
    PeerGame game;
    game.areMonstersPassive = true;
    GameCharacter archer = {.name = u"Maren Tal"};
    archer.appearance = CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, PROFESSION_THORNWALKER);
    TestPlayer client(game, u"Maren Tal", 6, archer), teammate(game, u"Oda Fen", 6);
    GameInstance & instance = *client.player.instance;
    const GameAgent * const pet = FindPet(client);
    ASSERT_TRUE(pet);
    const Coord2f start = GameGetPosition(instance, client.GetAgent());
    teammate.Send(CharFollow{.agent = client.player.agentId});
    client.Send(CharMoveTo{.position = {start.x - DISTANCE, start.y}});
    PassTime(game, 2000);
    u32 restCount = 0;
    for (u32 ms = 0; ms < 8000; ms += 50) {
        game.Tick(50);
        restCount += !GameIsWalking(instance, *pet);
    }
    EXPECT_EQ(restCount, 0u);
    PassTime(game, 6000);
    EXPECT_GT(GameGetDistance(instance, *pet, teammate.GetAgent()), 30);
}

// Older versions used other keys, and had no registration ids of mercenaries.
TEST(ServerHeroes, OldHeroEquipmentIsImported) {
    constexpr u32 HERO = 1;
    const u32 mercenaryId = ConstCharMercenaryHero(0);
    const struct {
        u32 def, color, slot;
    } OLD_ITEMS[] = {{GAME_ITEM_HAMMER, 0, EQUIP_MAIN_HAND}, {GAME_ITEM_PLATE, 0, EQUIP_CHEST}};
    GameSavedItem oldMercenaryItem =
        GameToSavedItem({.def = GAME_ITEM_SWORD, .upgradeDef = GAME_ITEM_POMMEL});
    oldMercenaryItem.slot = EQUIP_MAIN_HAND;
    GameCharacter savedCharacter;
    const auto saveValue = [&](const std::string & saveKey, const auto & value) {
        savedCharacter.saveData[saveKey].assign(reinterpret_cast<const char *>(&value), sizeof(value));
    };
    saveValue("hero" + std::to_string(HERO), OLD_ITEMS);
    saveValue("hero things " + std::to_string(mercenaryId), oldMercenaryItem);
    savedCharacter.saveData["mercenaries"] = "a";
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", 5, savedCharacter);
    GameInventory & inventory = GameGetInventory(client.player);
    for (const auto & oldItem : OLD_ITEMS) {
        const GameItem * const heroItem = inventory.FindEquipped(oldItem.slot, HERO);
        ASSERT_TRUE(heroItem) << oldItem.slot;
        EXPECT_EQ(heroItem->def, oldItem.def);
    }
    const GameItem * const mercenaryItem = inventory.FindEquipped(EQUIP_MAIN_HAND, mercenaryId);
    ASSERT_TRUE(mercenaryItem);
    EXPECT_EQ(mercenaryItem->upgradeDef, u32{GAME_ITEM_POMMEL});
}

// Requests that name a hero must not affect the player.
TEST(ServerHeroes, HeroRequestsAffectTheHero) {
    constexpr u32 HERO = 1, FIRE_BOLT = 7;
    PeerGame game;
    GameCharacter savedCharacter;
    savedCharacter.appearance = CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, PROFESSION_STORMCALLER);
    {
        TestPlayer client(game, u"Maren Tal", 5, savedCharacter);
        client.Send(HeroAdd{.hero = HERO});
        const u32 heroId = GameGetParty(client.player)->heroes.at(0).agent;
        const u32 attribute = ConstSkillGet(FIRE_BOLT).attribute;
        client.Send(AttribIncrease{.agent = client.player.agentId, .attribute = attribute});
        client.Send(AttribSetAll{.agent = heroId});  // as from a template
        client.Send(AttribDecrease{.agent = heroId, .attribute = attribute});
        EXPECT_EQ(GameFindAttributes(client.GetAgent())->GetRank(attribute), 1u);

        const u32 hoodId = GameGiveItem(client.player, {.def = GAME_ITEM_HOOD})->id,
                  bowId = GameGiveItem(client.player, {.def = GAME_ITEM_BOW})->id;
        for (const u32 itemId : {hoodId, bowId}) client.Send(CharHeroEquip{.agent = heroId, .item = itemId});
        EXPECT_EQ(GameFindItem(client.player, hoodId)->heroId, 0u) << "could not be removed again";
        EXPECT_EQ(GameFindItem(client.player, bowId)->heroId, HERO);
        client.Send(HeroSetMode{.agent = heroId, .aiMode = GAME_FOLLOW_AVOID});
        for (const u32 slot : {2u, 3u}) client.Send(HeroToggleSkill{.agent = heroId, .slot = slot});
        client.Send(SkillSetSlot{.agent = heroId, .slot = 3});  // a different skill
        game.Leave(&client.player);
        savedCharacter = client.character;
    }
    TestPlayer client(game, u"Maren Tal", 6, savedCharacter);
    const u32 heroId = GameGetParty(client.player)->heroes.at(0).agent;
    EXPECT_EQ(GameFindFollower(*client.player.instance, heroId)->mode, GAME_FOLLOW_AVOID);
    EXPECT_EQ(GameFindAgent(*client.player.instance, heroId)->skillBar->disabledSlots, 1u << 2);
    EXPECT_EQ(GameFindAgent(*client.player.instance, heroId)->level, GameGetLevel(client.player));
}

TEST(ServerHeroes, PetStrengthFollowsAttribute) {
    constexpr u32 COMPANIONSHIP = 8;
    PeerGame game;
    GameCharacter character;
    character.appearance = CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, PROFESSION_THORNWALKER);
    TestPlayer client(game, u"Maren Tal", 6, character);
    const GameAgent * const pet = FindPet(client);
    ASSERT_TRUE(pet);
    const u32 previousMaxHealth = pet->maxHealth;
    const f32 previousDamageFactor = pet->damageFactor;
    for (u32 i = 0; i < 3; ++i)
        client.Send(AttribIncrease{.agent = client.player.agentId, .attribute = COMPANIONSHIP});
    EXPECT_GT(pet->maxHealth, previousMaxHealth);
    EXPECT_GT(pet->damageFactor, previousDamageFactor);
}

TEST(ServerHeroes, PetFollowsProfession) {
    PeerGame game;
    GameCharacter character;
    character.appearance = CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, PROFESSION_LAMPBEARER);
    TestPlayer client(game, u"Maren Tal", 5, character);
    const auto countPets = [&] {
        return std::ranges::count_if(GameGetWorld(*client.player.instance).agents, [&](const auto & entry) {
            return entry.second.controller == &client.player && !entry.second.player;
        });
    };
    for (const auto & [profession, count] :
         {std::pair{PROFESSION_THORNWALKER, 1}, {PROFESSION_THORNWALKER, 1}, {PROFESSION_STORMCALLER, 0}}) {
        client.Send(LearnSetSecondary{.agent = client.player.agentId, .profession = profession});
        EXPECT_EQ(countPets(), count) << profession;
    }
}

TEST(ServerHeroes, PetNamesDiffer) {
    PeerGame game;
    GameCharacter character;
    character.appearance = CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, PROFESSION_THORNWALKER);
    TestPlayer client(game, u"Maren Tal", 6, character), other(game, u"Una Fell", 6, character);
    ASSERT_TRUE(FindPet(client) && FindPet(other));
    EXPECT_NE(FindPet(client)->name, FindPet(other)->name);
}

TEST(ServerHeroes, LockedPetAttacksOnlyItsTarget) {
    PeerGame game;
    game.areMonstersPassive = true;
    GameCharacter character;
    character.appearance = CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, PROFESSION_THORNWALKER);
    TestPlayer client(game, u"Maren Tal", 6, character);
    GameInstance & instance = *client.player.instance;
    const GameAgent * const pet = FindPet(client);
    ASSERT_TRUE(pet);
    GameAgent & wolf = AddWolf(client, 400);
    wolf.maxHealth = 100000;
    client.Send(HeroLockTarget{.agent = pet->id, .target = wolf.id});
    client.Send(HeroSetMode{.agent = pet->id, .aiMode = GAME_FOLLOW_FIGHT});
    PassTime(game, 1000);
    EXPECT_EQ(pet->order.targetId, wolf.id);
    game.Run([&] { GameKill(instance, wolf); });
    const u32 other = AddWolf(client, 400).id;
    PassTime(game, 2000);
    EXPECT_NE(pet->order.targetId, other);
}

// Otherwise allies would heal the player instead of the hero.
TEST(ServerHeroes, CompanionsAnnounceTheirHealth) {
    constexpr u32 HERO = 1;
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", 6, {.saveData = {{"heroes", {'A' + HERO}}}});
    const u32 heroId = GameGetHeroAgentId(client.player, HERO);
    ASSERT_TRUE(heroId);
    const auto received = CollectMessages<ChatAgentMsg>(
        game, client, [&] { client.Send(CallTarget{.kind = CHAR_CALL_HEALTH, .agent = heroId}); });
    ASSERT_EQ(received.size(), 1u);
    EXPECT_EQ(received[0].agent, heroId);
    EXPECT_TRUE(TextIsSame(reinterpret_cast<const CodedChar *>(received[0].sender),
                           TextEncode(ConstHeroGet(HERO).nameText)));
    const auto deathCalls = CollectMessages<ChatAgentMsg>(game, client, [&] {
        client.Send(CallTarget{.kind = CHAR_CALL_DEAD, .agent = client.player.agentId});
    });
    ASSERT_EQ(deathCalls.size(), 1u);
    EXPECT_EQ(std::u16string_view(deathCalls[0].text).find(u"Maren"), std::u16string_view::npos)
        << "message begins with the hero's name";
}

// Companions attack the foe that attacks their leader, from positions of their own, and use their skills.
TEST(ServerHeroes, CompanionsAttackTheLeadersTarget) {
    constexpr u32 COMPANIONS = 3;
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", 6);
    GameInstance & instance = *client.player.instance;
    std::vector<u32> memberIds;
    for (u32 i = 0; i < COMPANIONS; ++i) {
        GameAgent companion = GameMakeNpc(CLASS_GUARD, u"Alden Frew", {});
        companion.skillBar = GameMakeStartingSkillBar(PROFESSION_SHIELDSWORN);
        memberIds.push_back(GameAddFollower(client.player, companion).id);
    }
    GameAgent & wolf = AddToughWolf(client, 300);
    client.updateKinds.clear();
    TakeStep(client);
    PassTime(game, 12000);
    EXPECT_GT(std::ranges::count(client.updateKinds, u32{CHAR_UPDATE_ATTACK_SKILL_BEGIN}), 0);
    memberIds.push_back(client.player.agentId);
    for (const u32 memberId : memberIds)
        for (const u32 otherId : memberIds) {
            const GameAgent &a = *GameFindAgent(instance, memberId), &b = *GameFindAgent(instance, otherId);
            if (memberId < otherId)
                EXPECT_GT(GameGetDistance(instance, a, b), 25) << memberId << ' ' << otherId;
        }
    for (u32 i = 0; i < COMPANIONS; ++i)
        EXPECT_EQ(GameFindAgent(instance, memberIds[i])->order.targetId, wolf.id);
}

TEST(ServerHeroes, CompanionsHelpOnlyTheirParty) {
    PeerGame game;
    game.areMonstersPassive = true;
    TestPlayer leader(game, u"Maren Tal", 6), other(game, u"Oda Fen", 6);
    GameInstance & instance = *leader.player.instance;
    const u32 companionId = AddFollower(leader, PROFESSION_SHIELDSWORN).id;
    GameAgent & wolf = AddToughWolf(other, 100);
    wolf.order = {GameOrder::ATTACK, other.player.agentId};
    PassTime(game, 1000);
    ASSERT_EQ(wolf.order.targetId, other.player.agentId);
    EXPECT_NE(GameFindAgent(instance, companionId)->order.kind, GameOrder::ATTACK);
    GamePartyMerge(*GameGetParty(other.player), *GameGetParty(leader.player));
    PassTime(game, 1000);
    EXPECT_EQ(GameFindAgent(instance, companionId)->order.targetId, wolf.id);
}

TEST_F(ServerCombatTest, CompanionStopsNextToPlayerNotBehind) {
    constexpr f32 MAX_ANGLE_BEHIND = 0.4f;  // half the angle that counts as behind, in radians
    const GameAgent & pet = AddFollower(client, PROFESSION_THORNWALKER);
    for (const f32 distance : {400.0f, 430.0f, 460.0f, 490.0f, 520.0f}) {
        const Coord2f startPosition = GameGetPosition(instance, playerAgent);
        client.Send(CharMoveTo{.position = {startPosition.x, startPosition.y + distance}});
        PassTime(game, 6000);
        const Coord2f position = GameGetPosition(instance, playerAgent),
                      petPosition = GameGetPosition(instance, pet);
        EXPECT_LT(std::hypot(position.x - petPosition.x, position.y - petPosition.y), 250);
        EXPECT_GT(std::abs(std::atan2(petPosition.x - position.x, position.y - petPosition.y)),
                  MAX_ANGLE_BEHIND)
            << distance;
    }
}

// Companions resurrect a player even during a fight. Without such a companion, the player respawns after a shorter
// time.
TEST(ServerHeroes, CompanionsResurrectDeadPlayer) {
    constexpr struct {
        u32 profession, minMs, maxMs;  // expected time of the resurrection
        bool isResurrected;            // false: respawns at the start of the map
    } CASES[] = {{PROFESSION_SHIELDSWORN, 9000, 11000, false},
                 {PROFESSION_THORNWALKER, 2000, 5000, true},
                 {PROFESSION_LAMPBEARER, 3000, 26000, true}};
    for (const auto & testCase : CASES) {
        PeerGame game;
        game.areMonstersPassive = true;
        TestPlayer client(game, u"Maren Tal", 6);
        client.player.arrivalPortalMap = 5;
        GameInstance & instance = *client.player.instance;
        GameTeleport(instance, client.GetAgent(), {0, -7000});
        PassTime(game, 100);
        AddFollower(client, testCase.profession);
        GameAgent & wolf = AddToughWolf(client, 200);
        client.Send(CharAttack{.agent = wolf.id});
        PassTime(game, 8000);  // meanwhile the companion has used its skill
        const Coord2f position = GameGetPosition(instance, client.GetAgent());
        GameKill(instance, client.GetAgent());
        u32 ms = 0;
        for (; client.GetAgent().IsDead() && ms < 60000; ms += 50) game.Tick(50);
        EXPECT_GE(ms, testCase.minMs) << testCase.profession;
        EXPECT_LE(ms, testCase.maxMs) << testCase.profession;
        const Coord2f newPosition = GameGetPosition(instance, client.GetAgent());
        EXPECT_EQ(std::hypot(newPosition.y - position.y, 0) < 100, testCase.isResurrected)
            << testCase.profession;
        for (const GamePortal & portal : GameGetMap(6).portals)
            EXPECT_GT(std::hypot(newPosition.x - portal.point.x, newPosition.y - portal.point.y) -
                          portal.radius,
                      235)
                << "must not respawn beside a portal";
    }
}

// Also from a distance, and from a flag.
TEST(ServerHeroes, CompanionsApproachDeadPlayer) {
    for (const bool hasFlag : {false, true}) {
        PeerGame game;
        game.areMonstersPassive = true;
        TestPlayer client(game, u"Maren Tal", 6);
        GameInstance & instance = *client.player.instance;
        const Coord2f position = GameGetPosition(instance, client.GetAgent());
        GameAgent & archer = AddFollower(client, PROFESSION_THORNWALKER);
        archer.weapon.range = 900;
        GameTeleport(instance, archer, {position.x - 600, position.y});
        if (hasFlag)
            GameFindFollower(instance, archer.id)->partyFlagPosition = Coord2f{position.x - 600, position.y};
        GameAgent & wolf = AddToughWolf(client, 100);
        archer.order = {GameOrder::ATTACK, wolf.id};
        GameKill(instance, client.GetAgent());
        PassTime(game, 8000);
        EXPECT_FALSE(client.GetAgent().IsDead()) << hasFlag;
    }
}

TEST_F(ServerCombatTest, HeroesUseSkillsOnCommand) {
    constexpr u32 LAMPLIGHT = 4, BEAM = 34;
    GameAgent & hero = AddFollower(client, PROFESSION_LAMPBEARER);
    GameAgent & wolf = AddToughWolf(client, 300);
    hero.order = {GameOrder::ATTACK, wolf.id};
    for (const auto & [skill, target] : {std::pair{LAMPLIGHT, wolf.id}, {BEAM, 0u}}) {
        const u32 slot = hero.skillBar->FindSlot(skill);
        ASSERT_LT(slot, u32{SKILL_SLOTS});
        hero.cast = {};
        hero.energy = 1;
        EXPECT_EQ(GameUseSkillOnCommand(instance, hero, slot, target), NOT_REFUSED) << skill;
        EXPECT_EQ(hero.cast.targetId, skill == LAMPLIGHT ? hero.id : wolf.id);
        hero.order = {GameOrder::ATTACK, wolf.id};
    }
    hero.controller = &client.player;
    hero.cast = {};
    hero.energy = 1;
    playerAgent.health = 0.7f;
    const u32 slot = hero.skillBar->FindSlot(LAMPLIGHT);
    hero.skillBar->slots[slot].readyMs = 0;
    EXPECT_EQ(GameUseSkillOnCommand(instance, hero, slot, wolf.id), NOT_REFUSED);
    EXPECT_EQ(hero.cast.targetId, playerAgent.id) << "targets the player";
}

// Maintained skills use up all regeneration, so the AI only uses them on command.
TEST_F(ServerCombatTest, HealerKeepsEnergyForLongFight) {
    constexpr u32 LAMPLIGHT = 4, EVERBURNING_WICK = 31;
    GameAgent & hero = AddFollower(client, PROFESSION_LAMPBEARER);
    hero.controller = &client.player;
    hero.skillBar = std::make_shared<GameSkillBar>();
    hero.skillBar->SetSlot(0, LAMPLIGHT);
    hero.skillBar->SetSlot(1, EVERBURNING_WICK);
    GameAgent & wolf = AddWolf(client, 80);
    wolf.maxHealth = playerAgent.maxHealth = 1000000;
    playerAgent.health = 0.5f;
    wolf.order = {GameOrder::ATTACK, playerAgent.id};
    PassTime(game, 50000);
    client.updateKinds.clear();
    PassTime(game, 10000);
    EXPECT_GT(std::ranges::count(client.updateKinds, u32{CHAR_UPDATE_HEALING}), 0);
}

// However long the fight has lasted.
TEST_F(ServerCombatTest, HealerReservesEnergyForHealing) {
    GameAgent & hero = AddFollower(client, PROFESSION_LAMPBEARER);
    GameAgent & wolf = AddWolf(client, 200);
    wolf.maxHealth = playerAgent.maxHealth = 1000000;
    client.Send(CharAttack{.agent = wolf.id});
    for (const u32 ms : {20000u, 11000u, 12000u, 13000u}) {
        playerAgent.health = 1;
        PassTime(game, ms);
        EXPECT_LT(hero.energy, 1);
        playerAgent.health = 0.5f;
        client.updateKinds.clear();
        PassTime(game, 4000);
        EXPECT_GT(std::ranges::count(client.updateKinds, u32{CHAR_UPDATE_HEALING}), 0) << ms;
    }
}

// The healer does not follow a running ally forever.
TEST(ServerHeroes, HealerFollowsFleeingAlly) {
    constexpr u32 LAMPLIGHT = 4, WARM_HANDS = 27, STEP_MS = 500;
    for (const bool isTouchFirst : {false, true}) {
        PeerGame game;
        game.areMonstersPassive = true;
        TestPlayer client(game, u"Maren Tal", 6);
        GameTeleport(*client.player.instance, client.GetAgent(), {0, -7000});
        GameAgent & hero = AddFollower(client, PROFESSION_LAMPBEARER);
        hero.skillBar = std::make_shared<GameSkillBar>();
        hero.skillBar->SetSlot(isTouchFirst, LAMPLIGHT);
        hero.skillBar->SetSlot(!isTouchFirst, WARM_HANDS);
        client.updateKinds.clear();
        client.Send(CharMoveTo{.position = {4000, -7000}});
        for (u32 ms = 0; ms < 15000; ms += STEP_MS) {
            client.GetAgent().health = 0.5f;
            PassTime(game, STEP_MS);
        }
        EXPECT_GE(std::ranges::count(client.updateKinds, u32{CHAR_UPDATE_HEALING}), 3) << isTouchFirst;
    }
}

// Companions neither heal nor protect players of other parties.
TEST(ServerHeroes, HealersHelpOnlyTheirParty) {
    constexpr u32 LAMPLIGHT = 4, VEIL_OF_MOTHS = 30;
    PeerGame game;
    game.areMonstersPassive = true;
    TestPlayer client(game, u"Maren Tal", 6), stranger(game, u"Oda Fen", 6);
    GameInstance & instance = *client.player.instance;
    GameAgent & healer = AddFollower(client, PROFESSION_LAMPBEARER);
    GameAgent & other = AddFollower(client, PROFESSION_SHIELDSWORN);
    other.skillBar = std::make_shared<GameSkillBar>();
    const Coord2f position = GameGetPosition(instance, healer);
    GameTeleport(instance, other, {position.x + 30, position.y});
    GameTeleport(instance, stranger.GetAgent(), {position.x - 30, position.y});
    GameTeleport(instance, client.GetAgent(), {position.x, position.y + 200});
    GameAgent & wolf = AddWolf(client, 90);
    wolf.maxHealth = client.GetAgent().maxHealth = 1000000;
    wolf.order = {GameOrder::ATTACK, client.player.agentId};
    for (const u32 skill : {LAMPLIGHT, VEIL_OF_MOTHS}) {
        stranger.GetAgent().health = 0.1f;
        client.GetAgent().health = 0.2f;
        other.health = 0.5f;
        healer.skillBar = std::make_shared<GameSkillBar>();
        healer.skillBar->SetSlot(0, skill);
        healer.cast = {};
        healer.nextAiSkillMs = 0;
        PassTime(game, 200);
        EXPECT_EQ(healer.cast.skill, skill);
        EXPECT_EQ(healer.cast.targetId, client.player.agentId) << skill;
    }
}

// Another agent stands in the healer's way.
TEST(ServerHeroes, HealerPassesThroughOthers) {
    constexpr u32 WARM_HANDS = 27;
    for (const bool isFoe : {false, true}) {
        PeerGame game;
        game.areMonstersPassive = true;
        TestPlayer client(game, u"Maren Tal", 6);
        GameInstance & instance = *client.player.instance;
        const Coord2f position = GameGetPosition(instance, client.GetAgent());
        GameAgent & healer = AddFollower(client, PROFESSION_LAMPBEARER);
        healer.skillBar = std::make_shared<GameSkillBar>();
        healer.skillBar->SetSlot(0, WARM_HANDS);
        GameTeleport(instance, healer, {position.x + 400, position.y});
        isFoe ? (void)AddWolf(client, 80)
              : (void)GameAddAgent(instance,
                                   GameMakeNpc(CLASS_TOWNSMAN, u"Bram Oddly", {position.x + 80, position.y}));
        client.GetAgent().maxHealth = 1000000;
        client.GetAgent().health = 0.3f;
        client.updateKinds.clear();
        PassTime(game, 5000);
        EXPECT_GT(std::ranges::count(client.updateKinds, u32{CHAR_UPDATE_HEALING}), 0) << isFoe;
    }
}

TEST_F(ServerCombatTest, AvoidModePreventsAttacks) {
    GameAgent & hero = AddFollower(client, PROFESSION_STORMCALLER);
    hero.maxHealth = 100000;
    GameFindFollower(instance, hero.id)->mode = GAME_FOLLOW_AVOID;
    GameAgent & wolf = AddWolf(client, 200);
    wolf.order = {GameOrder::ATTACK, hero.id};
    PassTime(game, 10000);
    EXPECT_LT(hero.health, 1);
    EXPECT_EQ(wolf.health, 1);
}

TEST_F(ServerCombatTest, CompanionsStopAtFlag) {
    const Coord2f position = GameGetPosition(instance, playerAgent), flag = {position.x + 400, position.y};
    for (u32 i = 0; i < 3; ++i)
        GameFindFollower(instance, AddFollower(client, PROFESSION_SHIELDSWORN).id)->partyFlagPosition = flag;
    PassTime(game, 500);
    for (auto & [id, agent] : GameGetWorld(instance).agents)
        if (GameFindFollower(instance, id)) GameHalt(instance, agent);  // as if something had blocked them
    PassTime(game, 10000);
    for (const auto & [id, agent] : GameGetWorld(instance).agents)
        if (GameFindFollower(instance, id)) {
            EXPECT_TRUE(agent.waypoints.empty()) << id;
            EXPECT_LT(std::hypot(GameGetPosition(instance, agent).x - flag.x,
                                 GameGetPosition(instance, agent).y - flag.y),
                      100);
        }
    GameTeleport(instance, playerAgent, {flag.x, flag.y});  // the player joins them
    PassTime(game, 5000);
    for (const auto & [id, agent] : GameGetWorld(instance).agents)
        if (GameFindFollower(instance, id)) {
            EXPECT_TRUE(agent.waypoints.empty()) << id;
            EXPECT_GT(GameGetDistance(instance, agent, playerAgent), 25) << id;
            EXPECT_LT(GameGetDistance(instance, agent, playerAgent), 150) << id;
        }
}

TEST(ServerHeroes, CompanionsAtFlagOnlyDefendIt) {
    constexpr u32 WARM_HANDS = 27;
    for (const bool isNear : {false, true}) {
        PeerGame game;
        game.areMonstersPassive = true;
        TestPlayer client(game, u"Maren Tal", 6);
        GameInstance & instance = *client.player.instance;
        const Coord2f position = GameGetPosition(instance, client.GetAgent()),
                      flag = {position.x - 400, position.y};
        const GameAgent & hero = AddFollower(client, PROFESSION_SHIELDSWORN);
        GameAgent & healer = AddFollower(client, PROFESSION_LAMPBEARER);
        healer.skillBar = std::make_shared<GameSkillBar>();
        healer.skillBar->SetSlot(0, WARM_HANDS);
        client.GetAgent().health = 0.1f;
        for (const u32 agentId : {hero.id, healer.id})
            GameFindFollower(instance, agentId)->partyFlagPosition = flag;
        GameAgent & wolf = AddToughWolf(client, isNear ? -500 : 600);
        client.Send(CharAttack{.agent = wolf.id});
        PassTime(game, 5000);
        EXPECT_EQ(hero.order.targetId == wolf.id, isNear);
        for (const u32 agentId : {hero.id, healer.id}) {
            const Coord2f companionPosition = GameGetPosition(instance, *GameFindAgent(instance, agentId));
            if (!isNear)
                EXPECT_LT(std::hypot(companionPosition.x - flag.x, companionPosition.y - flag.y), 100)
                    << agentId;
        }
    }
}

TEST_F(ServerCombatTest, RetreatingPlayerIsDefendedAndFollowed) {
    const Coord2f position = GameGetPosition(instance, playerAgent);
    GameAgent & hero = AddFollower(client, PROFESSION_SHIELDSWORN);
    // Slower than the companions.
    GameAgent & brute = GameAddAgent(instance, GameMakeMonster(CLASS_BRUTE, {position.x, position.y + 90}));
    GameAgent & wolf = GameAddAgent(instance, GameMakeMonster(CLASS_WOLF, {position.x + 90, position.y}));
    GameTeleport(instance, hero, {brute.spawnPoint.x, brute.spawnPoint.y + 90});
    for (GameAgent * const monster : {&brute, &wolf}) {
        monster->maxHealth = 1000000;
        monster->order = {GameOrder::ATTACK, playerAgent.id};
    }
    client.Send(CharMoveTo{.position = {position.x, position.y - 1200}});
    u32 heroAttacks = 0, wolfAttacks = 0, previousHeroAttackMs = hero.nextAttackMs,
        previousWolfAttackMs = wolf.nextAttackMs;
    for (u32 ms = 0; ms < 5000; ms += 50) {
        PassTime(game, 50);
        heroAttacks += std::exchange(previousHeroAttackMs, hero.nextAttackMs) != hero.nextAttackMs;
        wolfAttacks += std::exchange(previousWolfAttackMs, wolf.nextAttackMs) != wolf.nextAttackMs;
    }
    EXPECT_GE(heroAttacks, 3u);
    EXPECT_GE(wolfAttacks, 2u);
}

TEST_F(ServerCombatTest, CompanionsLeaveFightWithLeader) {
    const GameAgent & hero = AddFollower(client, PROFESSION_SHIELDSWORN);
    GameAgent & wolf = AddToughWolf(client, 200);
    client.Send(CharAttack{.agent = wolf.id});
    PassTime(game, 2000);
    ASSERT_EQ(hero.order.targetId, wolf.id);
    client.Send(CharCancelAction{});
    GameTeleport(instance, playerAgent, {wolf.spawnPoint.x, wolf.spawnPoint.y + 1800});
    PassTime(game, 500);
    EXPECT_EQ(hero.order.targetId, playerAgent.id);

    // Calls the companions back.
    GameTeleport(instance, playerAgent, {wolf.spawnPoint.x - 500, wolf.spawnPoint.y});
    PassTime(game, 2000);
    wolf.order = {GameOrder::ATTACK, hero.id};
    PassTime(game, 1000);
    ASSERT_EQ(hero.order.targetId, wolf.id);
    const Coord2f position = GameGetPosition(instance, hero),
                  flag = {wolf.spawnPoint.x - 700, wolf.spawnPoint.y};
    for (const f32 x : {-90.0f, 90.0f})
        for (const f32 y : {-90.0f, 0.0f, 90.0f}) {  // foes on all sides
            GameAgent other = GameMakeMonster(CLASS_WOLF, {position.x + x, position.y + y});
            other.order = {GameOrder::ATTACK, hero.id};
            GameAddAgent(instance, other).maxHealth = 1000000;
        }
    PassTime(game, 1000);
    GameFindFollower(instance, hero.id)->partyFlagPosition = flag;
    PassTime(game, 4000);
    EXPECT_LT(
        std::hypot(GameGetPosition(instance, hero).x - flag.x, GameGetPosition(instance, hero).y - flag.y),
        200);
}
