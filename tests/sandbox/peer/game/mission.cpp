// Quests, missions, and gadgets such as chests and catapults.
#include "qv/comm/comm.h"
#include "qv/state/msg/chclidialog.h"
#include "qv/state/msg/chclimap.h"
#include "qv/state/msg/chclimove.h"
#include "qv/state/msg/chcliprogress.h"
#include "qv/state/msg/gdcli.h"
#include "qv/state/msg/itcli.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/peer/game/combat/gameskills.h"
#include "sandbox/peer/game/gamemap.h"
#include "sandbox/peer/game/growth/gamegrowth.h"
#include "sandbox/peer/game/item/gameitems.h"
#include "sandbox/peer/game/mission/gamemission.h"
#include "sandbox/peer/game/party/gameparty.h"
#include "sandbox/peer/game/people/gametalk.h"
#include "testlib/logcapture.h"
#include "tests/sandbox/peer/game/testcombat.h"
#include "tests/sandbox/peer/testpartymember.h"
#include "tests/sandbox/peer/testplayer.h"

TEST(ServerMissions, TownCinematicDoesNotStopOthers) {
    PeerGame game;
    TestPlayer storyteller(game, u"Maren Tal", 5);
    storyteller.Say(u"/scene");
    TestPlayer client(game, u"Oda Fen", 5);
    u32 talkCount = 0;
    GameAgent & keeper =
        GameAddAgent(*client.player.instance, GameMakeNpc(CLASS_MERCHANT, u"Dorrin Vail", {300, 0}));
    keeper.onTalk = [&](GamePlayer &, GameAgent &) { ++talkCount; };
    client.Send(CharTalk{.agent = keeper.id});
    PassTime(game, 5000);
    EXPECT_EQ(talkCount, 1u);
}

TEST(ServerMissions, DuskIsSentToLaterPlayers) {
    PeerGame game;
    TestPlayer first(game, u"Maren Tal", 5), late(game, u"Tilda Roe", 5);
    const auto returnToMap = [&] {
        return CollectMessages<MapWeatherMsg>(game, late, [&] {
            game.Leave(&late.player);
            game.Enter(&late.player, {.map = 5});
            game.SendWorld(&late.player);
        });
    };
    EXPECT_TRUE(returnToMap().empty());
    first.Say(u"/dusk");
    EXPECT_FALSE(returnToMap().empty());
}

TEST(ServerMissions, FirePotFiresCatapult) {
    constexpr u32 CATAPULT = 4, POTS = 2;
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", 6);
    GameInstance & instance = *client.player.instance;
    GameInventory & inventory = GameGetInventory(client.player);
    const std::string command = "/item " + std::to_string(GAME_ITEM_FIRE_POT) + " " + std::to_string(POTS);
    client.Say(std::u16string(command.begin(), command.end()).c_str());
    const GameItem & pot = inventory.items.back();
    ASSERT_EQ(pot.quantity, POTS);
    const GameAgent * catapult = nullptr;
    for (const auto & [id, agent] : GameGetWorld(instance).agents)
        if (agent.type == GAME_AGENT_GADGET && agent.ownerData == CATAPULT) catapult = &agent;
    ASSERT_TRUE(catapult);
    const Coord2f position = catapult->spawnPoint;
    const u32 wolfId = GameAddAgent(instance, GameMakeMonster(CLASS_WOLF, {position.x, position.y + 20})).id;
    const auto dropOnCatapult = [&](u32 itemId) {
        client.Send(ItemDropOnAgent{.agent = catapult->id, .itemId = itemId});
    };
    dropOnCatapult(pot.id);
    EXPECT_EQ(pot.quantity, POTS) << "from far away";
    GameTeleport(instance, client.GetAgent(), {position.x + 90, position.y});
    dropOnCatapult(inventory.items.front().id);
    dropOnCatapult(4711);
    EXPECT_EQ(GameFindAgent(instance, wolfId)->health, 1);
    const auto projectiles =
        CollectMessages<GadgetProjectileMsg>(game, client, [&] { dropOnCatapult(pot.id); });
    EXPECT_EQ(pot.quantity, POTS - 1);
    EXPECT_EQ(GameFindAgent(instance, wolfId)->health, 1) << "projectile is still in the air";
    PassTime(game, 2100);
    EXPECT_LT(GameFindAgent(instance, wolfId)->health, 1);
    ASSERT_EQ(projectiles.size(), 1u);
    EXPECT_EQ(projectiles[0].effect, GAME_EFFECT_FIREBALL) << "a stone was fired instead";
}

TEST(ServerMissions, CompassShowsQuestTarget) {
    constexpr u32 TOWN = 5, WILDS = 6;
    const auto getDistance = [](const Coord2f & a, const Coord2f & b) {
        return std::hypot(a.x - b.x, a.y - b.y);
    };
    PeerGame game;
    {  // the way leads through the gate, whose marker would cover the star
        TestPlayer client(game, u"Maren Tal", TOWN), other(game, u"Rill Vane", TOWN);
        const auto targets = CollectMessages<QuestActiveMsg>(game, other, [&] { other.Say(u"/quest 1"); });
        ASSERT_EQ(targets.size(), 1u);
        EXPECT_EQ(getDistance(targets[0].position.point, GameGetMap(TOWN).portals[0].point), 0);
        const auto hiddenMarkers =
            CollectMessages<MapMarkerRemovedMsg>(game, client, [&] { client.Say(u"/quest 1"); });
        ASSERT_EQ(hiddenMarkers.size(), 1u);
        const auto shownMarkers =
            CollectMessages<MapMarkerMsg>(game, client, [&] { client.Send(QuestSetActive{.quest = 101}); });
        ASSERT_EQ(shownMarkers.size(), 1u);
        EXPECT_EQ(shownMarkers[0].marker, hiddenMarkers[0].marker);
        EXPECT_EQ(getDistance(shownMarkers[0].point, targets[0].position.point), 0);
    }
    TestPlayer client(game, u"Oda Fen", WILDS);
    const auto targets = CollectMessages<QuestActiveMsg>(game, client, [&] { client.Say(u"/quest 1"); });
    ASSERT_EQ(targets.size(), 1u);
    GameAgent * nearestWolf = nullptr;
    for (auto & [id, agent] : GameGetWorld(*client.player.instance).agents)
        if (getDistance(GameGetPosition(*client.player.instance, agent), targets[0].position.point) < 1)
            nearestWolf = &agent;
    ASSERT_TRUE(nearestWolf && GameIsMonster(*nearestWolf));
    const auto nextTargets = CollectMessages<QuestMsg>(game, client, [&] {
        GameDamageOrHeal(*client.player.instance, *nearestWolf, 1, client.player.agentId);
    });
    ASSERT_EQ(nextTargets.size(), 1u);
    EXPECT_GT(getDistance(nextTargets[0].position.point, targets[0].position.point), 100);
}

TEST(ServerMissions, QuestDetailsNameTheGiversTown) {
    constexpr u32 FIRST_QUEST_ID = 101;
    constexpr struct {
        u32 town, wilds, firstQuest;
    } STARTS[] = {{5, 6, 0}, {40, 49, 4}, {51, 52, 6}};
    for (const auto & start : STARTS) {
        PeerGame game;
        GameCharacter savedCharacter;
        for (const u32 map : {start.town, start.wilds}) {
            TestPlayer client(game, u"Maren Tal", map, savedCharacter);
            EXPECT_EQ(client.activeQuestId, FIRST_QUEST_ID + start.firstQuest);
            const auto received = CollectMessages<QuestDetailMsg>(game, client, [&] {
                client.Send(QuestDetailRequest{.quest = FIRST_QUEST_ID + start.firstQuest});
            });
            ASSERT_EQ(received.size(), 1u);
            EXPECT_EQ(received[0].giverMap, start.town) << map;
            game.Leave(&client.player);
            savedCharacter = client.character;
        }
    }
}

// Also after a change of map and a new login, which both load the saved character.
TEST(ServerMissions, CompletedQuestIsNotOfferedAgain) {
    constexpr u32 MARKER_OFFER = 0;
    constexpr struct {
        u32 town;
        const char16_t * giverName;
        const char * savedQuests;  // the wolves are already defeated
    } CASES[] = {{5, u"Warden Holt", ",1,1,3"},
                 {40, u"Warden Rasco", ",5,5,3"},
                 {51, u"Warden Tamsin Rook", ",7,7,3"}};
    for (const auto & quest : CASES) {
        PeerGame game;
        GameCharacter savedCharacter = {.saveData = {{"quests", quest.savedQuests}}};
        std::string experience;
        for (const bool hasReturned : {false, true}) {
            TestPlayer client(game, u"Maren Tal", quest.town, savedCharacter);
            auto & agents = GameGetWorld(*client.player.instance).agents;
            GameAgent & giver = std::ranges::find_if(agents, [&](const auto & entry) {
                                    return entry.second.name == quest.giverName;
                                })->second;
            for (const CharUpdateMsg & received : CollectMessages<CharUpdateMsg>(game, client, [&] {
                     game.Run([&] { GameBeginConversation(client.player, giver); });
                     client.Send(DialogAnswer{.answer = 1});  // would accept the quest
                     client.Say(u"/quest 2");                 // sends all markers
                 }))
                EXPECT_FALSE(received.kind == CHAR_UPDATE_MARKER && received.agent == giver.id &&
                             received.value == MARKER_OFFER)
                    << quest.town;
            const std::string & earned = client.character.saveData["experience"];
            EXPECT_EQ(earned == experience, hasReturned) << quest.town << ": rewarded once";
            experience = earned;
            game.Leave(&client.player);
            savedCharacter = client.character;
        }
    }
}

// Clients open the skills window at level 2. In towns, players can use it.
TEST(ServerMissions, FirstQuestRaisesLevelInTown) {
    constexpr struct {
        u32 town;
        const char16_t *contactName, *giverName;
    } CASES[] = {{HOLLOW_QUAY, u"Bram Oddly", u"Old Temmy Fenn"},
                 {AMBER_STAIR, u"Netmaker Alba", u"Grandmother Issa"},
                 {CURLEW_SOUND, u"Singer Maelis", u"Old Ossin"}};
    for (const auto & quest : CASES)
        for (const char * const experience : {"0", "480"}) {
            PeerGame game;
            TestPlayer client(game, u"Maren Tal", quest.town, {.saveData = {{"experience", experience}}});
            for (const char16_t * const name : {quest.contactName, quest.giverName}) {
                EXPECT_EQ(GameGetLevel(client.player), 1u) << quest.town;
                for (auto & [id, agent] : GameGetWorld(*client.player.instance).agents)
                    if (agent.name == name) game.Run([&] { GameBeginConversation(client.player, agent); });
            }
            EXPECT_EQ(GameGetLevel(client.player), 2u) << quest.town;
        }
}

TEST(ServerMissions, CharactersWithoutQuestHaveNoActiveOne) {
    constexpr u32 FIRST_QUEST_ID = 101;
    const std::pair<GameSaveData, u32> CASES[] = {
        {{}, FIRST_QUEST_ID},
        {{{"matches", "1"}}, 0},  // for PvP
        {{{"quests", ",4"}}, 0},  // an empty log, saved when there were four quests
        {{{"quests", ",4,1,2"}}, FIRST_QUEST_ID + 1}};
    PeerGame game;
    for (const auto & [saveData, activeQuestId] : CASES)
        EXPECT_EQ(TestPlayer(game, u"Maren Tal", 5, {.saveData = saveData}).activeQuestId, activeQuestId);
}

TEST(ServerMissions, KillsClearTheArea) {
    constexpr u32 WILDS = 6, LANDMARK = 28, KILLS_TO_CLEAR = 40;
    PeerGame game;
    game.areMonstersPassive = true;
    TestPlayer client(game, u"Maren Tal", WILDS);
    GameInstance & instance = *client.player.instance;
    const auto isShownAfter = [&](ProgressSet set, u32 map, const auto & action) {
        bool isShown = false;
        for (const auto & received : CollectMessages<ProgressSetMsg>(game, client, action))
            if (received.set == set) isShown = received.words.items[map / 32] >> map % 32 & 1;
        return isShown;
    };
    const auto waitBriefly = [&] { PassTime(game, 100); };
    EXPECT_FALSE(isShownAfter(PROGRESS_PRIMARY, LANDMARK, waitBriefly));
    GameTeleport(instance, client.GetAgent(), {5376, 2900});
    EXPECT_TRUE(isShownAfter(PROGRESS_PRIMARY, LANDMARK, waitBriefly)) << "standing in front of them";
    const auto killWolf = [&] { GameDamageOrHeal(instance, AddWolf(client, 100), 1, client.player.agentId); };
    for (u32 i = 1; i <= KILLS_TO_CLEAR; ++i)
        EXPECT_EQ(isShownAfter(PROGRESS_CLEARED, WILDS, killWolf), i == KILLS_TO_CLEAR) << i;
}

TEST(ServerMissions, QuestStaysActiveAfterMission) {
    constexpr u32 TOWN = 5, WOLF_QUEST_ID = 102;
    PeerGame game;
    GameCharacter savedCharacter;
    for (const u32 map : {TOWN, u32{MAP_BREAKWATER}, TOWN}) {
        TestPlayer client(game, u"Maren Tal", map, savedCharacter);
        client.Say(u"/quest 1");
        EXPECT_EQ(client.activeQuestId, WOLF_QUEST_ID) << map;
        if (map == MAP_BREAKWATER) client.Send(QuestClearActive{});  // selects the mission's objectives
        game.Leave(&client.player);
        savedCharacter = client.character;
    }
}

TEST(ServerMissions, SelectedMissionHidesQuestTarget) {
    constexpr u32 WILDS = 6, WOLF_QUEST_ID = 102, SPIDER_QUEST_ID = 103;
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", WILDS);
    for (const char16_t * command : {u"/quest 1", u"/quest 2"}) client.Say(command);
    const auto isTargetSent = [&](const auto & action) {
        const auto received = CollectMessages<QuestMsg>(game, client, action);
        EXPECT_EQ(received.size(), 1u);
        return !received.empty() && std::isfinite(received[0].position.point.x);
    };
    const auto killWolf = [&] {
        GameDamageOrHeal(*client.player.instance, AddWolf(client, 100), 1, client.player.agentId);
    };
    EXPECT_TRUE(isTargetSent(killWolf));
    client.Send(QuestClearActive{});
    EXPECT_FALSE(isTargetSent(killWolf));
    for (const u32 questId : {WOLF_QUEST_ID, SPIDER_QUEST_ID})
        EXPECT_TRUE(isTargetSent([&] { client.Send(QuestSetActive{.quest = questId}); })) << questId;
}

TEST(ServerMissions, QuestGiverRepeatsTheTask) {
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", 5);
    GameAgent * giver = nullptr;
    for (auto & [id, agent] : GameGetWorld(*client.player.instance).agents)
        if (agent.name == u"Old Temmy Fenn") giver = &agent;
    ASSERT_TRUE(giver);
    const auto getDialogText = [&](const auto & action) {
        const auto received = CollectMessages<DialogMsg>(game, client, action);
        return received.empty() ? u"" : std::u16string(received.back().text);
    };
    const std::u16string taskText = getDialogText([&] { GameBeginConversation(client.player, *giver); });
    EXPECT_NE(taskText.find(u"Bram Oddly"), taskText.npos) << "contact of the first quest";
    const std::u16string normalText = getDialogText([&] { client.Send(DialogAnswer{.answer = 1}); });
    EXPECT_NE(normalText.find(u"This water"), normalText.npos) << "after selecting another subject";
}

// Pages of books are only found in chests.
TEST(ServerMissions, ChestItemsComeInTurn) {
    constexpr u32 CHEST = 1, CHEST_ITEMS = 6;
    PeerGame game;
    GameCharacter savedCharacter;
    std::set<u32> foundItemIds;
    for (u32 i = 0; i < CHEST_ITEMS; ++i) {
        TestPlayer client(game, u"Maren Tal", 6, savedCharacter);
        auto & agents = GameGetWorld(*client.player.instance).agents;
        const auto chest = std::ranges::find_if(agents, [](const auto & entry) {
            return entry.second.type == GAME_AGENT_GADGET && entry.second.ownerData == CHEST;
        });
        ASSERT_NE(chest, agents.end());
        const auto openChest = [&] { chest->second.onUse(client.player, chest->second); };
        const u32 lastAgentId = agents.rbegin()->first;
        EXPECT_TRUE(CollectMessages<ChatNoticeMsg>(game, client, openChest).empty());
        for (const auto & [id, agent] : agents)
            if (id > lastAgentId) foundItemIds.insert(agent.ownerData);
        EXPECT_EQ(CollectMessages<ChatNoticeMsg>(game, client, openChest).size(), 1u)
            << "message about the empty chest";
        game.Leave(&client.player);
        savedCharacter = client.character;
    }
    EXPECT_EQ(foundItemIds.size(), CHEST_ITEMS);
}

TEST(ServerMissions, LeverFiresCatapult) {
    constexpr u32 CATAPULT = 4;
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", 6);
    GameAgent * catapult = nullptr;
    for (auto & [id, agent] : GameGetWorld(*client.player.instance).agents)
        if (agent.type == GAME_AGENT_GADGET && agent.ownerData == CATAPULT) catapult = &agent;
    ASSERT_TRUE(catapult && catapult->onUse);
    const auto received =
        CollectMessages<ChatNoticeMsg>(game, client, [&] { catapult->onUse(client.player, *catapult); });
    ASSERT_EQ(received.size(), 1u) << "explains the lever";
    EXPECT_EQ(received[0].channel, CHAT_ERROR) << "in view";

    // The catapult fires whenever it has reloaded, however often the lever is used.
    constexpr u32 LONG_MS = 3000, INTERVAL_MS = 300, WALK_MS = 8000;
    GameAgent * lever = nullptr;
    for (auto & [id, agent] : GameGetWorld(*client.player.instance).agents)
        if (agent.name == u"Catapult Lever") lever = &agent;
    ASSERT_TRUE(lever);
    const auto pullLever = [&] { client.Send(CharUseGadget{.agent = lever->id}); };
    game.areMonstersPassive = true;
    pullLever();
    PassTime(game, WALK_MS);
    const auto projectiles = CollectMessages<GadgetProjectileMsg>(game, client, [&] {
        for (u32 ms = 0; ms < LONG_MS; ms += INTERVAL_MS) pullLever(), PassTime(game, INTERVAL_MS);
    });
    EXPECT_EQ(projectiles.size(), 2u);
    EXPECT_EQ(client.player.character->saveData["experience"], "") << "must only hit attacking monsters";
}

TEST(ServerMissions, OpenChestIsNotOpenedAgain) {
    constexpr u32 CHEST = 1, LEVER = 3;
    PeerGame game;
    game.areMonstersPassive = true;
    TestPlayer client(game, u"Maren Tal", 6);
    for (const u32 kind : {CHEST, LEVER}) {
        GameAgent * gadget = nullptr;
        for (auto & [id, agent] : GameGetWorld(*client.player.instance).agents)
            if (agent.type == GAME_AGENT_GADGET && agent.ownerData == kind) gadget = &agent;
        ASSERT_TRUE(gadget);
        std::vector<u32> actions;
        const auto useGadget = [&] { gadget->onUse(client.player, *gadget); };
        const auto received = CollectMessages<GadgetActionMsg>(game, client, [&] {
            useGadget();
            PassTime(game, 1000);
            useGadget();
            PassTime(game, 20000);
        });
        for (const GadgetActionMsg & action : received)
            if (action.agent == gadget->id) actions.push_back(action.action);
        EXPECT_EQ(actions, (std::vector<u32>{GADGET_ACTIVATE, GADGET_IDLE})) << kind;
    }
}

static GameAgent & FindLever(GameInstance & instance) {
    constexpr u32 LEVER = 3;
    auto & agents = GameGetWorld(instance).agents;
    return std::ranges::find_if(agents,
                                [](const auto & entry) {
                                    return entry.second.type == GAME_AGENT_GADGET &&
                                           entry.second.ownerData == LEVER;
                                })
        ->second;
}

static void PullLever(TestPlayer & client, f32 distance = 0) {
    const GameAgent & lever = FindLever(*client.player.instance);
    GameTeleport(*client.player.instance, client.GetAgent(),
                 {lever.spawnPoint.x, lever.spawnPoint.y - distance});
    client.Send(CharUseGadget{.agent = lever.id});
}

static std::vector<u32> FindMonstersOutside(GameInstance & instance) {
    std::vector<u32> monsterIds;
    for (const auto & [id, agent] : GameGetWorld(instance).agents)
        if (agent.team == GAME_TEAM_MONSTERS && GameGetPosition(instance, agent).y > TOWN_WALL_Y)
            monsterIds.push_back(id);
    return monsterIds;
}

constexpr u32 BREAKWATER = 64;

// Monsters keep coming while the gate is open.
TEST(ServerMissions, MissionIsCompleteAfterGateAndMonsters) {
    constexpr u32 NEXT_WAVE_MS = 26000;
    using Objectives = std::set<u32>;
    PeerGame game;
    game.areMonstersPassive = true;
    TestPlayer client(game, u"Maren Tal", BREAKWATER);
    GameInstance & instance = *client.player.instance;
    const auto killMonsters = [&] {
        std::vector<u32> monsterIds;
        for (const auto & [id, agent] : GameGetWorld(instance).agents)
            if (agent.team == GAME_TEAM_MONSTERS && !agent.IsDead()) monsterIds.push_back(id);
        for (const u32 monsterId : monsterIds)
            GameDamageOrHeal(instance, *GameFindAgent(instance, monsterId), 1, client.player.agentId);
        PassTime(game, 1000);
        return monsterIds.size();
    };
    PassTime(game, 100);
    EXPECT_EQ(FindMonstersOutside(instance).size(), 4u);
    PassTime(game, 6000);
    EXPECT_TRUE(FindMonstersOutside(instance).empty()) << "monsters are inside";
    const Coord2f start = GameGetSpawn(BREAKWATER, 22).point;
    for (const auto & [id, agent] : GameGetWorld(instance).agents)  // they walk around, and see far
        if (agent.team == GAME_TEAM_MONSTERS)
            EXPECT_GT(std::hypot(agent.spawnPoint.x - start.x, agent.spawnPoint.y - start.y), 820)
                << "no monsters at the respawn point";
    EXPECT_EQ(killMonsters(), 4u);
    EXPECT_EQ(client.reachedObjectives, Objectives{});
    PassTime(game, NEXT_WAVE_MS);
    PullLever(client);
    PassTime(game, 2000);
    EXPECT_EQ(client.reachedObjectives, Objectives{1});
    GameGetParty(client.player)->state |= PARTY_IS_HARD_MODE;
    for (u32 i = 0; i < 20; ++i) GameDropItem(instance, GAME_ITEM_IRON, start, client.player.agentId, 0);
    EXPECT_EQ(killMonsters(), 2u);
    for (const bool hasOldSaveData : {false, true}) {  // older versions only saved the selected difficulty
        constexpr u32 BYTES = PROGRESS_WORDS * sizeof(u32);
        if (hasOldSaveData)
            for (const u32 set : {PROGRESS_PRIMARY, PROGRESS_SECONDARY, PROGRESS_MEDALS})
                client.character.saveData["progress"].replace(set * BYTES, BYTES, BYTES, '\0');
        const auto received = CollectMessages<ProgressSetMsg>(
            game, client, [&] { PEER_CHCLIPROGRESS.onMapLoaded(client.player); });
        const auto isMissionComplete = [](const ProgressSetMsg & msg, u32 progressSet) {
            return msg.set == progressSet && msg.words.items[0] >> GAME_BREAKWATER_OUTPOST & 1;
        };
        // The map shows the difficulty that the player can select.
        for (const u32 progressSet : {PROGRESS_PRIMARY, PROGRESS_HARD_PRIMARY})
            EXPECT_TRUE(std::ranges::any_of(
                received, [&](const auto & message) { return isMissionComplete(message, progressSet); }))
                << progressSet << hasOldSaveData;
        EXPECT_TRUE(std::ranges::none_of(received, [&](const auto & message) {
            return isMissionComplete(message, PROGRESS_SECONDARY);
        })) << "there is no bonus objective";
    }
    EXPECT_EQ(client.reachedObjectives, (Objectives{1, 2}));
    PassTime(game, NEXT_WAVE_MS);
    EXPECT_EQ(killMonsters(), 0u);
    PassTime(game, 20000);
    EXPECT_TRUE(GameFindDepartedGroup(game, client.character)) << "however many items are on the ground";
}

TEST(ServerMissions, ClosingGateMovesAgentsOutOfIt) {
    constexpr f32 GATE_DEPTH = 25;
    PeerGame game;
    TestPlayer inside(game, u"Maren Tal", BREAKWATER), outside(game, u"Oda Fen", BREAKWATER);
    GameInstance & instance = *inside.player.instance;
    GameTeleport(instance, inside.GetAgent(), {10, TOWN_WALL_Y - 5});
    GameTeleport(instance, outside.GetAgent(), {-10, TOWN_WALL_Y + 5});
    game.Run([&] { GameMoveGate(instance, true); });
    EXPECT_LT(GameGetPosition(instance, inside.GetAgent()).y, TOWN_WALL_Y - GATE_DEPTH);
    EXPECT_GT(GameGetPosition(instance, outside.GetAgent()).y, TOWN_WALL_Y + GATE_DEPTH);
}

TEST(ServerMissions, GateStaysOpenForPlayersOutside) {
    constexpr f32 DISTANCE_OUTSIDE = -500;  // relative to the outer side of the wall
    PeerGame game;
    game.areMonstersPassive = true;
    TestPlayer client(game, u"Maren Tal", 5);
    PullLever(client, DISTANCE_OUTSIDE);
    PassTime(game, 5000);
    EXPECT_FALSE(GameIsGateClosed(*client.player.instance));
    PullLever(client);
    PassTime(game, 1000);
    EXPECT_TRUE(GameIsGateClosed(*client.player.instance));
}

TEST(ServerMissions, HardModeNeedsHighestLevel) {
    constexpr u32 MAX_EXPERIENCE = 10000000, LAST_LEVEL = 20;
    for (const bool hasMaxLevel : {false, true}) {
        PeerGame game;
        GameCharacter savedCharacter;
        {
            TestPlayer client(game, u"Maren Tal", 22);
            if (hasMaxLevel) game.Run([&] { GameGainExperience(client.player, MAX_EXPERIENCE); });
            client.Send(PartySetMode{.isOn = 1});
            TravelWithParty(game, *GameGetParty(client.player), BREAKWATER);
            game.Leave(&client.player);
            savedCharacter = client.character;
        }
        TestPlayer client(game, u"Maren Tal", BREAKWATER, savedCharacter);
        PassTime(game, 100);
        const std::vector<u32> monsterIds = FindMonstersOutside(*client.player.instance);
        ASSERT_FALSE(monsterIds.empty());
        for (const u32 monsterId : monsterIds)
            EXPECT_EQ(GameFindAgent(*client.player.instance, monsterId)->level >= LAST_LEVEL, hasMaxLevel);
    }
}

TEST(ServerMissions, HardModeSurvivesTravelInAnyOrder) {
    constexpr u32 MAX_EXPERIENCE = 10000000, LAST_LEVEL = 20;
    PeerGame game;
    GameCharacter savedCharacters[2];
    {
        TestPlayer leader(game, u"Maren Tal", 22), newcomer(game, u"Oda Fen", 22);
        game.Run([&] { GameGainExperience(leader.player, MAX_EXPERIENCE); });
        GamePartyMerge(*GameGetParty(newcomer.player), *GameGetParty(leader.player));
        leader.Send(PartySetMode{.isOn = 1});
        TravelWithParty(game, *GameGetParty(leader.player), BREAKWATER);
        for (TestPlayer * client : {&leader, &newcomer}) game.Leave(&client->player);
        savedCharacters[0] = leader.character, savedCharacters[1] = newcomer.character;
    }
    TestPlayer newcomer(game, u"Oda Fen", BREAKWATER, savedCharacters[1], 22),
        leader(game, u"Maren Tal", BREAKWATER, savedCharacters[0], 22);
    PassTime(game, 100);
    const std::vector<u32> monsterIds = FindMonstersOutside(*leader.player.instance);
    ASSERT_FALSE(monsterIds.empty());
    for (const u32 monsterId : monsterIds)
        EXPECT_GE(GameFindAgent(*leader.player.instance, monsterId)->level, LAST_LEVEL);
}

TEST(ServerMissions, TwoPlayersAtTheLeverCloseTheGateOnce) {
    constexpr u32 CINEMATIC_MS = 13000;
    PeerGame game;
    game.areMonstersPassive = true;
    TestPlayer nearPlayer(game, u"Maren Tal", BREAKWATER), farPlayer(game, u"Oda Fen", BREAKWATER);
    GameInstance & instance = *nearPlayer.player.instance;
    PassTime(game, 100);
    const std::vector<u32> monstersOutside = FindMonstersOutside(instance);
    PassTime(game, CINEMATIC_MS);
    PullLever(nearPlayer), PullLever(farPlayer, 500);
    PassTime(game, 200);
    EXPECT_TRUE(GameIsGateClosed(instance));
    for (const u32 monsterId : monstersOutside)
        GameTeleport(instance, *GameFindAgent(instance, monsterId), {0, TOWN_WALL_Y + 400});
    PassTime(game, 100);
    EXPECT_EQ(nearPlayer.reachedObjectives, (std::set<u32>{1, 2})) << "monsters outside don't count";
    PassTime(game, 4000);
    EXPECT_TRUE(GameIsGateClosed(instance)) << "both players wanted to close the gate";
    PullLever(farPlayer);
    PassTime(game, 200);
    EXPECT_FALSE(GameIsGateClosed(instance)) << "the player has seen the closed gate";
}

// Cinematics stop all players.
TEST(ServerMissions, CinematicStopsMonsters) {
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", 6);
    AddWolf(client, 200);
    TakeStep(client);
    PassTime(game, 3000);
    const f32 previousDamage = client.damage;
    EXPECT_GT(previousDamage, 0);
    const Coord2f position = GameGetPosition(*client.player.instance, client.GetAgent());
    client.Send(CharMoveTo{.position = {position.x, position.y - 1200}});
    GamePlayCinematic(*client.player.instance, client.GetAgent(), {u"", u"", {u"", u""}});
    PassTime(game, 11000);
    EXPECT_EQ(client.damage, previousDamage);
    const Coord2f endPosition = GameGetPosition(*client.player.instance, client.GetAgent());
    EXPECT_LT(std::hypot(endPosition.x - position.x, endPosition.y - position.y), 50)
        << "the hero of the cinematic";
    PassTime(game, 4000);
    EXPECT_GT(client.damage, previousDamage);
}
