// Events in an instance, seen by a client that only records messages.
#include "qv/char/chclicall.h"
#include "qv/comm/comm.h"
#include "qv/const/constchar.h"
#include "qv/const/constcomposite.h"
#include "qv/const/constskill.h"
#include "qv/state/msg/chcliattrib.h"
#include "qv/state/msg/chclicall.h"
#include "qv/state/msg/chclidialog.h"
#include "qv/state/msg/chclihero.h"
#include "qv/state/msg/chclilearn.h"
#include "qv/state/msg/chclimap.h"
#include "qv/state/msg/chclimove.h"
#include "qv/state/msg/chcliprogress.h"
#include "qv/state/msg/chcliservice.h"
#include "qv/state/msg/chcliskill.h"
#include "qv/state/msg/chclivendor.h"
#include "qv/state/msg/gdcli.h"
#include "qv/state/msg/itcli.h"
#include "qv/state/msg/itclibook.h"
#include "qv/state/msg/itcliinv.h"
#include "qv/state/msg/itcliset.h"
#include "qv/state/msg/msclicreate.h"
#include "qv/state/msg/mscliteam.h"
#include "qv/state/msg/trdcli.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/peer/game/combat/gameskills.h"
#include "sandbox/peer/game/gamemap.h"
#include "sandbox/peer/game/growth/gamegrowth.h"
#include "sandbox/peer/game/guild/gameguild.h"
#include "sandbox/peer/game/hero/gamefollow.h"
#include "sandbox/peer/game/hero/gamehero.h"
#include "sandbox/peer/game/item/gameitems.h"
#include "sandbox/peer/game/party/gameparty.h"
#include "sandbox/peer/game/people/gametalk.h"
#include "sandbox/peer/game/people/gametownspeople.h"
#include "testlib/logcapture.h"
#include "tests/sandbox/peer/testpartymember.h"
#include "tests/sandbox/peer/testplayer.h"

// Replaces the map by a plain, where agents can walk everywhere.
bool MapIsOnPath(const MapPos &) { return true; }
void MapQueryPathDir(const MapPos & from, const Coord2f & delta, MapWallMode, u32, u32 * count,
                     MapPos * points) {
    *count = 1;
    points[0] = {from.x + delta.x, from.y + delta.y, from.plane};
}
f32 MapQueryPathObstacle(const MapPos &, const Coord2f &, f32, const Rect2f &, Coord2f *, f32 *) {
    return INFINITY;
}

// Townspeople must differ in clothes, colours and hats, which players recognise from a distance.
TEST(ServerWorld, TownspeopleLookDifferent) {
    std::map<u32, std::string> namesByHead;  // by appearance, in all towns
    for (const MapToFile & mapEntry : MAP_TO_FILE) {
        if (std::ranges::count(MAPS_WITHOUT_TRAVEL, mapEntry.map) || !GameIsPublicOutpost(mapEntry.map))
            continue;
        PeerGame game;
        TestPlayer first(game, u"Maren Tal", mapEntry.map);
        std::map<u32, u32> appearances;
        for (const CharClassMsg & msg :
             CollectMessages<CharClassMsg>(game, first, [&] { GameSendClasses(first.player); }))
            appearances[msg.classId] = msg.appearance;
        std::map<std::array<u32, 5>, std::string> namesByClothes;
        for (const auto & [id, agent] : GameGetWorld(*first.player.instance).agents) {
            if (agent.type != GAME_AGENT_CHARACTER || agent.name.empty() || agent.canWander) continue;
            const u32 sex = CharCliAppearanceGetSlot(CHAR_APPEARANCE_SEX, appearances[agent.ownerData]);
            std::array<u32, 5> clothes = {0, 0, 0, 0, sex};
            for (const ItemMsg & item : CollectMessages<ItemMsg>(
                     game, first, [&, &npc = agent] { GameSendNpcOutfit(first.player, npc); })) {
                const u32 slot = ConstCompositeGet(item.file).slot;
                if (slot == CPS_SLOT_TORSO) clothes[0] = item.file;
                if (slot == CPS_SLOT_LEGS) clothes[1] = item.file, clothes[2] = item.color;
                if (slot == CPS_SLOT_HEAD) clothes[3] = item.file;
            }
            if (!clothes[0]) continue;  // henchmen wear the armour of their profession
            const auto expectUnique = [&](auto & names, const auto & appearance) {
                const std::string name(agent.name.begin(), agent.name.end());
                const auto [other, isFirst] = names.try_emplace(appearance, name);
                EXPECT_TRUE(isFirst) << mapEntry.map << ": " << name << " and " << other->second;
            };
            expectUnique(namesByClothes, clothes);
            u32 head = 0;
            for (const CharAppearance slot : {CHAR_APPEARANCE_SEX, CHAR_APPEARANCE_FACE,
                                              CHAR_APPEARANCE_HAIR_STYLE, CHAR_APPEARANCE_HAIR_COLOR})
                head = head * 16 + CharCliAppearanceGetSlot(slot, appearances[agent.ownerData]);
            expectUnique(namesByHead, head);
        }
        EXPECT_FALSE(namesByClothes.empty()) << mapEntry.map;
    }
}

TEST(ServerWorld, ClientAndServerPositionsAgree) {
    LogCapture log;
    PeerGame game;
    TestPlayer first(game, u"Maren Tal", 5), other(game, u"Oda Fen", 5);
    TestRandom random;
    for (u32 i = 0; i < 400; ++i) {
        const auto getRandomCoordinate = [&] { return static_cast<f32>(random.Below(1600)) - 800; };
        TestPlayer & mover = random.OneIn(2) ? first : other;
        const u32 action = random.Below(8);
        if (action == 0) mover.Send(CharMoveTo{.position = {getRandomCoordinate(), getRandomCoordinate()}});
        if (action == 1)
            mover.Send(CharMoveDirection{.position = mover.GetClientPosition(mover.player.agentId),
                                         .direction = {getRandomCoordinate(), getRandomCoordinate()},
                                         .moveCode = 1 + random.Below(8)});
        if (action == 2) mover.Send(CharCancelAction{});
        if (action == 3) mover.Send(CharMoveTo{.position = {NAN, getRandomCoordinate()}});
        if (action == 4) mover.Send(CharFollow{.agent = 1 + random.Below(12)});
        PassTime(game, 50 * random.Below(60));
        ASSERT_EQ(first.seenAgentIds, other.seenAgentIds);
        for (auto & [id, agent] : GameGetWorld(*first.player.instance).agents) {
            const Coord2f serverPosition = GameGetPosition(*first.player.instance, agent);
            for (TestPlayer * client : {&first, &other}) {
                const Coord2f clientPosition = client->GetClientPosition(id);
                ASSERT_LT(
                    std::hypot(serverPosition.x - clientPosition.x, serverPosition.y - clientPosition.y), 1)
                    << id << " in step " << i;
            }
        }
    }
    EXPECT_EQ(log.Take(), "");                  // positions were correct
    EXPECT_GT(first.seenAgentIds.size(), 10u);  // townspeople and a bot
}

TEST(ServerWorld, NewPlayerIsWelcomed) {
    PeerGame game;
    GameCharacter savedCharacter = {.name = u"Maren Tal"};
    for (const bool isNew : {true, false}) {
        const auto client = EnterMap(game, savedCharacter, 5);
        EXPECT_EQ(client->HasSeenNotice(u"Find Bram Oddly"), isNew);
        savedCharacter = client->Leave();
    }
}

TEST(ServerWorld, PartiesReuniteAfterTravel) {
    constexpr u32 TOWN = 5, WILDS = 6;
    PeerGame game;
    auto leader = std::make_unique<TestPlayer>(game, u"Maren Tal", TOWN),
         member = std::make_unique<TestPlayer>(game, u"Oda Fen", TOWN);
    GamePartyMerge(*GameGetParty(member->player), *GameGetParty(leader->player));
    const auto enterMap = [&](std::unique_ptr<TestPlayer> & partyMember, u32 map, u32 previousMap) {
        game.Leave(&partyMember->player);
        const GameCharacter savedCharacter = partyMember->character;
        partyMember =
            std::make_unique<TestPlayer>(game, savedCharacter.name.c_str(), map, savedCharacter, previousMap);
    };
    const auto expectPartySize = [&](usize count) {
        const GameParty & party = *GameGetParty(leader->player);
        EXPECT_EQ(party.players[0], &leader->player);
        EXPECT_EQ(party.players.size(), count);
    };
    TravelWithParty(game, *GameGetParty(leader->player), WILDS);
    enterMap(member, WILDS, TOWN);
    const u32 partyMessageCount = member->ownPartyMessageCount;
    enterMap(leader, WILDS, TOWN);
    expectPartySize(2);
    EXPECT_EQ(member->partyPlayerIds, (std::vector<u32>{leader->player.id, member->player.id}));
    EXPECT_EQ(member->ownPartyMessageCount, partyMessageCount) << "unchanged party";
    enterMap(leader, WILDS, WILDS);
    expectPartySize(2);
    enterMap(member, TOWN, WILDS);
    EXPECT_EQ(GameGetParty(member->player)->players.size(), 1u) << "has left alone";
    expectPartySize(1);
    TravelWithParty(game, *GameGetParty(leader->player), TOWN);
    EXPECT_EQ(GameFindDepartedGroup(game, leader->character)->instanceKey.map, TOWN);
    EXPECT_FALSE(GameFindDepartedGroup(game, member->character));
}

TEST(ServerWorld, MissingFloorMovesPlayerToStart) {
    constexpr Coord2f OUTSIDE_MAP = {14900, 0};
    GameSetMapFolder("build/release/topics/prepared");
    const Coord2f start = GameGetSpawn(6, 0).point;
    for (const Coord2f & lastPosition : {OUTSIDE_MAP, Coord2f{start.x, start.y + 300}}) {
        PeerGame game;
        GameCharacter savedCharacter;
        {
            TestPlayer client(game, u"Maren Tal", 6);
            GameTeleport(*client.player.instance, client.GetAgent(), {lastPosition.x, lastPosition.y});
            game.Leave(&client.player);
            savedCharacter = client.character;
        }
        TestPlayer client(game, u"Maren Tal", 6, savedCharacter, 6);
        const Coord2f position = GameGetPosition(*client.player.instance, client.GetAgent());
        const Coord2f & expectedPosition = lastPosition == OUTSIDE_MAP ? start : lastPosition;
        EXPECT_LT(std::hypot(position.x - expectedPosition.x, position.y - expectedPosition.y), 150);
    }
    GameSetMapFolder("");
}

TEST(ServerWorld, TalkOrderApproachesNpc) {
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", 5);
    u32 talkCount = 0;
    GameAgent & keeper =
        GameAddAgent(*client.player.instance, GameMakeNpc(CLASS_MERCHANT, u"Dorrin Vail", {600, 0}));
    keeper.onTalk = [&](GamePlayer & player, GameAgent & self) {
        ++talkCount;
        GameRemoveAgent(*player.instance, self.id);
    };
    client.Send(CharTalk{.agent = keeper.id});
    PassTime(game, 1000);
    EXPECT_EQ(talkCount, 0u);
    PassTime(game, 5000);
    EXPECT_EQ(talkCount, 1u);
    EXPECT_GT(client.GetClientPosition(client.player.agentId).x, 400);
}

TEST(ServerWorld, StandingNpcFacesSpeaker) {
    for (const bool sits : {false, true}) {
        PeerGame game;
        TestPlayer client(game, u"Maren Tal", 5);
        GameInstance & instance = *client.player.instance;
        GameAgent npc = GameMakeNpc(CLASS_MERCHANT, u"Dorrin Vail", {600, 0});
        if (sits) npc.status |= CHAR_STATUS_SITTING;
        npc.onTalk = [](GamePlayer &, GameAgent &) {};
        GameAgent & keeper = GameAddAgent(instance, std::move(npc));
        GameTurnToward(instance, keeper, {900, 0});
        client.Send(CharTalk{.agent = keeper.id});
        PassTime(game, 8000);
        const PropContextScope scope(GameGetWorld(instance).context);
        AgentAddMsg npcState;
        ASSERT_TRUE(AgentGetState(keeper.id, &npcState));
        EXPECT_EQ(npcState.direction.x < 0, !sits);
    }
}

TEST(ServerWorld, TownCinematicDoesNotStopOthers) {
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

// Overlapping players would look like one.
TEST(ServerWorld, PlayersWithSameTargetStandApart) {
    enum Action : u32 {
        TALK,
        FIGHT,
        FOLLOW,
        ACTIONS,
    };
    for (u32 action = 0; action < ACTIONS; ++action) {
        PeerGame game;
        game.areMonstersPassive = true;
        TestPlayer first(game, u"Maren Tal", 6), other(game, u"Oda Fen", 6), leader(game, u"Ilmar", 6);
        GameInstance & instance = *first.player.instance;
        const Coord2f start = GameGetPosition(instance, first.GetAgent());
        GameTeleport(instance, other.GetAgent(), {start.x, start.y});
        u32 talkCount = 0;
        GameAgent & keeper =
            GameAddAgent(instance, GameMakeNpc(CLASS_MERCHANT, u"Dorrin Vail", {start.x + 600, start.y}));
        keeper.onTalk = [&](GamePlayer &, GameAgent &) { ++talkCount; };
        GameAgent & wolf = AddWolf(first, -600);
        wolf.maxHealth = 1000000;
        GameTeleport(instance, leader.GetAgent(), {start.x, start.y + 600});
        for (TestPlayer * client : {&first, &other}) {
            if (action == TALK) client->Send(CharTalk{.agent = keeper.id});
            if (action == FIGHT) client->Send(CharAttack{.agent = wolf.id});
            if (action == FOLLOW) client->Send(CharFollow{.agent = leader.player.agentId});
        }
        PassTime(game, 6000);
        EXPECT_GT(GameGetDistance(instance, first.GetAgent(), other.GetAgent()), 40) << action;
        EXPECT_FALSE(GameIsWalking(instance, first.GetAgent()) || GameIsWalking(instance, other.GetAgent()))
            << action;
        EXPECT_EQ(talkCount, action == TALK ? 2u : 0u);
        EXPECT_EQ(wolf.health < 1, action == FIGHT);
    }
}

TEST(ServerWorld, ReturningPlayerKeepsDirection) {
    PeerGame game;
    GameCharacter savedCharacter;
    {
        TestPlayer client(game, u"Maren Tal", 6);
        const Coord2f position = GameGetPosition(*client.player.instance, client.GetAgent());
        client.Send(CharMoveTo{.position = {position.x - 300, position.y}});
        PassTime(game, 3000);
        game.Leave(&client.player);
        savedCharacter = client.character;
    }
    TestPlayer client(game, u"Maren Tal", 6, savedCharacter, 6);
    const PropContextScope scope(GameGetWorld(*client.player.instance).context);
    AgentAddMsg agentState;
    ASSERT_TRUE(AgentGetState(client.player.agentId, &agentState));
    EXPECT_LT(agentState.direction.x, -0.9f);
}

static GameAgent & AddCompanion(TestPlayer & client) {
    return GameAddFollower(client.player, GameMakeNpc(CLASS_GUARD, u"Alden Frew", {}));
}
static const GameAgent * FindPet(TestPlayer & client) {
    for (const auto & [id, agent] : GameGetWorld(*client.player.instance).agents)
        if (agent.controller == &client.player && !agent.player) return &agent;
    return nullptr;
}

TEST(ServerWorld, CompanionsStepAsideForLeader) {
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

// At the leader's new position, and at positions that were free before.
TEST(ServerWorld, CompanionsStandApart) {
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
TEST(ServerWorld, CompanionsKeepPaceWithLeader) {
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

TEST(ServerWorld, ReturningPlayerStaysOnBridge) {
    PeerGame game;
    GameCharacter savedCharacter;
    {
        TestPlayer client(game, u"Maren Tal", 6);
        GameTeleport(*client.player.instance, client.GetAgent(), {0, -2000, 1});
        game.Leave(&client.player);
        savedCharacter = client.character;
    }
    TestPlayer client(game, u"Maren Tal", 6, savedCharacter, 6);
    const MapPos position = GameGetMapPos(*client.player.instance, client.GetAgent());
    EXPECT_EQ(position.y, -2000);
    EXPECT_EQ(position.plane, 1u);
}

TEST(ServerWorld, EmotesAreVisibleToAll) {
    PeerGame game;
    TestPlayer first(game, u"Maren Tal", 5), other(game, u"Oda Fen", 5);
    GameInstance & instance = *first.player.instance;
    const auto hasReceivedUpdate = [](TestPlayer & client, u32 kind) {
        return std::ranges::count(std::exchange(client.updateKinds, {}), kind) != 0;
    };
    const Coord2f position = GameGetPosition(instance, other.GetAgent());
    GameTeleport(instance, first.GetAgent(), {position.x + 60, position.y});
    first.Send(CharFollow{.agent = other.player.agentId});
    PassTime(game, 1000);
    first.Say(u"/wave");
    EXPECT_TRUE(hasReceivedUpdate(other, CHAR_UPDATE_EMOTE)) << "also visible to the other player";
    first.Send(CharTurn{.angle = 1.5f, .rate = 1});
    PassTime(game, 2000);
    AgentAddMsg agentState;
    {
        const PropContextScope scope(GameGetWorld(instance).context);
        AgentGetState(first.player.agentId, &agentState);
    }
    EXPECT_NEAR(std::atan2(agentState.direction.y, agentState.direction.x), 1.5f, 0.1f)
        << "turning is allowed";

    first.Say(u"/dance");
    EXPECT_TRUE(hasReceivedUpdate(other, CHAR_UPDATE_EMOTE_LOOPED));
    PassTime(game, 10000);
    first.Send(MapPartyFlag{.point = position});  // sets a flag for others
    TestPlayer laterPlayer(game, u"Tilda Roe", 5);
    EXPECT_TRUE(hasReceivedUpdate(laterPlayer, CHAR_UPDATE_EMOTE_LOOPED)) << "still dancing";
    PassTime(game, 1000);
    first.Send(CharMoveTo{.position = {position.x + 200, position.y}});
    PassTime(game, 2000);
    TestPlayer lastPlayer(game, u"Hob Marrin", 5);
    EXPECT_FALSE(hasReceivedUpdate(lastPlayer, CHAR_UPDATE_EMOTE_LOOPED));
}

TEST(ServerWorld, DuskIsSentToLaterPlayers) {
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

TEST(ServerWorld, DroppedGoldCanBePickedUp) {
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", 5), finder(game, u"Oda Fen", 5);
    GameInventory & inventory = GameGetInventory(client.player);
    const u32 initialGold = inventory.gold, otherGold = GameGetInventory(finder.player).gold;
    const auto previousAgentIds = client.seenAgentIds;
    for (const u32 gold : {0u, initialGold + 1, ~0u}) client.Send(ItemDropGold{.gold = gold});
    EXPECT_EQ(inventory.gold, initialGold);
    EXPECT_EQ(client.seenAgentIds, previousAgentIds);
    client.Send(ItemDropGold{.gold = initialGold});
    EXPECT_EQ(inventory.gold, 0u);
    ASSERT_EQ(client.seenAgentIds.size(), previousAgentIds.size() + 1);
    u32 coinsId = 0;
    for (const u32 id : client.seenAgentIds)
        if (!previousAgentIds.contains(id)) coinsId = id;
    for (TestPlayer * picker : {&finder, &client}) picker->Send(CharPickUp{.agent = coinsId});
    PassTime(game, 10000);
    EXPECT_FALSE(client.seenAgentIds.contains(coinsId));
    EXPECT_EQ(inventory.gold + GameGetInventory(finder.player).gold, initialGold + otherGold);
}

TEST(ServerWorld, BundleReplacesWeapons) {
    PeerGame game;
    game.areMonstersPassive = true;
    TestPlayer client(game, u"Maren Tal", 6);
    GameInstance & instance = *client.player.instance;
    GameEquip(client.player, GameGiveItem(client.player, {.def = GAME_ITEM_SWORD})->id);
    const auto findBundle = [&]() -> const GameAgent * {  // on the ground
        for (const auto & [id, agent] : GameGetWorld(instance).agents)
            if (agent.type == GAME_AGENT_ITEM) return &agent;
        return nullptr;
    };
    const auto countBundlesOfOthers = [&] {  // as a new client sees them
        TestPlayer viewer(game, u"Oda Fen", 6);
        const auto refreshOutfit = [&] { game.Run([&] { GameRefreshOutfit(client.player); }); };
        return CollectMessages<CharBundleMsg>(game, viewer, refreshOutfit).size();
    };
    ASSERT_TRUE(findBundle());
    for (const bool diesWithBundle : {false, true}) {
        const Coord2f position = findBundle()->spawnPoint;
        GameTeleport(instance, client.GetAgent(), {position.x + 20, position.y});
        client.Send(CharPickUp{.agent = findBundle()->id});
        PassTime(game, 3000);
        ASSERT_FALSE(findBundle());
        EXPECT_FALSE(client.GetAgent().weapon.type) << "sword in the same hands";
        EXPECT_EQ(countBundlesOfOthers(), 1u);
        diesWithBundle ? game.Run([&] { GameKill(instance, client.GetAgent()); })
                       : client.Send(CharDropBundle{});
        EXPECT_TRUE(findBundle()) << "anyone can take it again";
        EXPECT_TRUE(client.GetAgent().weapon.type);
        EXPECT_EQ(countBundlesOfOthers(), 0u);
    }
}

TEST(ServerWorld, StorytellerMustHearTheQuestion) {
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", 5);
    GameInstance & instance = *client.player.instance;
    const u32 bookId = GameGiveItem(client.player, {.def = GAME_ITEM_ALMANAC})->id;
    const GameAgent * storyteller = nullptr;
    for (const auto & [id, agent] : GameGetWorld(instance).agents)
        if (agent.name == GAME_STORYTELLER) storyteller = &agent;
    ASSERT_TRUE(storyteller);
    for (const f32 distance : {100.0f, 900.0f}) {
        GameTeleport(instance, client.GetAgent(),
                     {storyteller->spawnPoint.x + distance, storyteller->spawnPoint.y});
        const auto answers =
            CollectMessages<DialogSpeechMsg>(game, client, [&] { client.Send(BookAction{.item = bookId}); });
        EXPECT_EQ(answers.size(), distance < 500 ? 1u : 0u);
    }
}

TEST(ServerWorld, FirePotFiresCatapult) {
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

TEST(ServerWorld, ArrivalPositionDependsOnPortal) {
    for (const MapToFile & toMap : MAP_TO_FILE)
        for (const MapToFile & fromMap : MAP_TO_FILE) {
            const auto [position, facing] = GameGetSpawn(toMap.map, fromMap.map);
            EXPECT_LT(std::hypot(position.x, position.y), 12000) << fromMap.map << " to " << toMap.map;
            // Arriving must not trigger the portal, even if the player keeps running.
            for (const GamePortal & portal : GameGetMap(toMap.map).portals)
                for (const f32 seconds : {0.0f, 0.5f, 1.0f, 2.0f}) {
                    const f32 distance = seconds * GameAgent().maxSpeed;
                    EXPECT_FALSE(GameIsInPortal(portal, {position.x + distance * std::cos(facing),
                                                         position.y + distance * std::sin(facing)}))
                        << fromMap.map << " to " << toMap.map << " after " << seconds;
                }
        }
    // The portal is wide enough for players who don't follow the road exactly.
    const GamePortal & portalToWilds = GameGetMap(5).portals.at(0);
    constexpr Coord2f GATEWAY = {0, 1320};
    for (const f32 angle : {-1.0f, 0.0f, 1.0f}) {  // from north, radians
        const f32 y = portalToWilds.point.y - GATEWAY.y;
        EXPECT_TRUE(GameIsInPortal(portalToWilds, {GATEWAY.x + y * std::tan(angle), GATEWAY.y + y})) << angle;
    }
}

TEST(ServerWorld, PlayersNeverReturnIntoPortal) {
    const GamePortal & portal = GameGetMap(AMBER_STAIR).portals.at(0);
    PeerGame game;
    GameCharacter savedCharacter;
    {
        TestPlayer client(game, u"Maren Tal", AMBER_STAIR);
        GameTeleport(*client.player.instance, client.GetAgent(), {portal.point.x, portal.point.y});
        game.Leave(&client.player);
        savedCharacter = client.character;
    }
    // The connection was lost before the player reached the next map.
    TestPlayer client(game, u"Maren Tal", AMBER_STAIR, savedCharacter, AMBER_STAIR);
    EXPECT_FALSE(GameIsInPortal(portal, GameGetPosition(*client.player.instance, client.GetAgent())));
}

// Also items of heroes and in the storage.
TEST(ServerWorld, ItemsKeepPropertiesWhenMoved) {
    constexpr u32 HERO = 1;
    constexpr u8 CUSTOMER_MARK = 9;
    constexpr u16 UNLOCK = 7;
    PeerGame game;
    GameCharacter savedCharacter;
    const auto isMarkedSword = [](const GameItem & item) {
        return item.def == GAME_ITEM_SWORD && item.upgradeDef == GAME_ITEM_POMMEL &&
               item.customerMark == CUSTOMER_MARK && item.unlocks[2] == UNLOCK;
    };
    const auto getHeroAgentId = [](TestPlayer & client) {
        return GameGetParty(client.player)->heroes.at(0).agent;
    };
    {
        TestPlayer client(game, u"Maren Tal", 5);
        const GameInventory & inventory = GameGetInventory(client.player);
        const auto giveSword = [&] {
            return GameGiveItem(client.player, {.def = GAME_ITEM_SWORD,
                                                .upgradeDef = GAME_ITEM_POMMEL,
                                                .customerMark = CUSTOMER_MARK,
                                                .unlocks = {0, 0, UNLOCK}})
                ->id;
        };
        client.Send(HeroAdd{.hero = HERO});
        client.Send(CharHeroEquip{.agent = getHeroAgentId(client), .item = giveSword()});
        client.Send(
            ItemMoveTo{.item = giveSword(), .bag = inventory.bags[BAG_STORAGE].id, .slot = ITEM_ANY_SLOT});
        game.Leave(&client.player);
        savedCharacter = client.character;
    }
    TestPlayer client(game, u"Maren Tal", 5, savedCharacter);
    const GameInventory & inventory = GameGetInventory(client.player);
    EXPECT_EQ(std::ranges::count_if(inventory.storage->items, isMarkedSword), 1);
    EXPECT_EQ(std::ranges::count_if(inventory.items, GameIsCarried),
              std::ranges::count(inventory.items, 0u, &GameItem::heroId));
    client.Send(CharHeroUnequip{.agent = getHeroAgentId(client),
                                .equipSlot = EQUIP_MAIN_HAND,
                                .bag = inventory.bags[0].id,
                                .slot = ITEM_ANY_SLOT});
    EXPECT_EQ(std::ranges::count_if(
                  inventory.items,
                  [&](const GameItem & item) { return GameIsCarried(item) && isMarkedSword(item); }),
              1);

    for (const GameItem & item : inventory.items)  // new items go into the bags
        if (item.def == GAME_ITEM_IRON && item.bag == BAG_BACKPACK) {
            GameRemoveItem(client.player, item.id, item.quantity);
            break;
        }
    EXPECT_EQ(GameGiveItem(client.player, {.def = GAME_ITEM_IRON})->bag, u32{BAG_BACKPACK});
}

// Older versions used other keys, and had no registration ids of mercenaries.
TEST(ServerWorld, OldHeroEquipmentIsImported) {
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

TEST(ServerWorld, LeavingCancelsTrade) {
    constexpr u32 GOLD = 100;
    PeerGame game;
    TestPlayer stayingPlayer(game, u"Maren Tal", 5);
    auto leavingPlayer = std::make_unique<TestPlayer>(game, u"Oda Fen", 5);
    const u32 initialGold = GameGetInventory(stayingPlayer.player).gold;
    stayingPlayer.Send(TradeRequest{.agent = leavingPlayer->player.agentId});
    for (TestPlayer * trader : {&stayingPlayer, leavingPlayer.get()}) trader->Send(TradeSubmit{.gold = GOLD});
    PassTime(game, 5000);
    for (TestPlayer * trader : {&stayingPlayer, leavingPlayer.get()}) trader->Send(TradeAccept{});
    leavingPlayer.reset();
    PassTime(game, 1000);
    EXPECT_EQ(GameGetInventory(stayingPlayer.player).gold, initialGold);
}

TEST(ServerWorld, DroppedItemsGetNewIds) {
    constexpr u32 NEW_ITEMS = 20;
    PeerGame game;
    const TestPlayer otherPlayer(game, u"Oda Fen", 5);
    GameCharacter savedCharacter;
    {
        TestPlayer client(game, u"Maren Tal", 5);
        const GameItem & bow = *GameGiveItem(client.player, {.def = GAME_ITEM_BOW});
        client.Send(ItemDrop{.item = bow.id, .quantity = 1});
        game.Leave(&client.player);
        savedCharacter = client.character;
    }
    TestPlayer client(game, u"Maren Tal", 5, savedCharacter);
    for (u32 i = 0; i < NEW_ITEMS; ++i) GameGiveItem(client.player, {.def = GAME_ITEM_HOOD});
    for (const auto & [id, agent] : GameGetWorld(*client.player.instance).agents)
        if (agent.type == GAME_AGENT_ITEM)
            EXPECT_FALSE(GameGetInventory(client.player).Find(agent.ownerData));
}

TEST(ServerWorld, WeaponSetsSurviveTravel) {
    constexpr u32 SET = 3;
    PeerGame game;
    GameCharacter savedCharacter;
    const auto getEquippedWeapons = [](TestPlayer & client) {
        std::vector<u32> defs;
        for (const u32 slot : {EQUIP_MAIN_HAND, EQUIP_OFF_HAND}) {
            const GameItem * const item = GameGetInventory(client.player).FindEquipped(slot);
            defs.push_back(item ? item->def : 0);
        }
        return defs;
    };
    const std::vector<u32> swordAndShield = {GAME_ITEM_SWORD, GAME_ITEM_SHIELD};
    {
        TestPlayer client(game, u"Maren Tal", 5);
        client.Send(WeaponSetActivate{.set = SET});
        for (const u32 def : swordAndShield)
            GameEquip(client.player, GameGiveItem(client.player, {.def = def})->id);
        PassTime(game, 100);
        client.Send(WeaponSetActivate{.set = 1});
        EXPECT_NE(getEquippedWeapons(client), swordAndShield);
        game.Leave(&client.player);
        savedCharacter = client.character;
    }
    TestPlayer client(game, u"Maren Tal", 6, savedCharacter);
    EXPECT_NE(getEquippedWeapons(client), swordAndShield);
    client.Send(WeaponSetActivate{.set = SET});
    EXPECT_EQ(getEquippedWeapons(client), swordAndShield);
}

static GameItem & GiveItem(TestPlayer & client, const GameItem & item) {
    return *GameGiveItem(client.player, item);
}
static u32 CountItems(TestPlayer & client, u32 def) {  // in bags, equipped and stored
    u32 count = 0;
    GameInventory & inventory = GameGetInventory(client.player);
    for (const auto * items : {&inventory.items, &inventory.storage->items})
        for (const GameItem & item : *items) count += item.def == def ? item.quantity : 0;
    return count;
}

// Changes of a submitted item cancel its acceptance.
TEST(ServerWorld, ChangedOfferNeedsNewAcceptance) {
    PeerGame game;
    TestPlayer seller(game, u"Maren Tal", 5), buyer(game, u"Oda Fen", 5);
    const u32 swordId = GiveItem(seller, {.def = GAME_ITEM_SWORD, .upgradeDef = GAME_ITEM_POMMEL}).id;
    const auto accept = [&](TestPlayer & client) { client.Send(TradeAccept{}), PassTime(game, 1500); };
    const auto hasSword = [&] { return GameGetInventory(seller.player).Find(swordId) != nullptr; };
    const auto changeUpgrade = [&](u32 upgrade) {
        GameItem & item = *GameFindItem(seller.player, swordId);
        item.upgradeDef = upgrade;
        GameOnItemChanged(seller.player, item);
    };
    seller.Send(TradeRequest{.agent = buyer.player.agentId});
    seller.Send(TradeAddItem{.item = swordId, .quantity = 1});
    seller.Send(TradeSubmit{});
    buyer.Send(TradeSubmit{.gold = 100});
    PassTime(game, 1500);
    accept(buyer);
    changeUpgrade(GAME_ITEM_NONE);
    accept(seller);
    EXPECT_TRUE(hasSword()) << "the buyer accepted another item";
    buyer.Send(TradeAccept{});
    changeUpgrade(GAME_ITEM_POMMEL);  // after the second acceptance, before the exchange
    PassTime(game, 1500);
    EXPECT_TRUE(hasSword()) << "trade is cancelled";
}

TEST(ServerWorld, AcceptedOfferCannotChange) {
    constexpr u32 OFFER_DELAY_MS = 2500, BEFORE_CHANGE_MS = 700, LONG_MS = 1600;
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", 5);
    PassTime(game, 100);
    client.Say(u"/trade");
    PassTime(game, OFFER_DELAY_MS);
    const auto withdrawals = CollectMessages<TradeOfferWithdrawnMsg>(game, client, [&] {
        client.Send(TradeSubmit{});
        PassTime(game, BEFORE_CHANGE_MS);
        client.Send(TradeAccept{});
        PassTime(game, LONG_MS);
    });
    EXPECT_TRUE(withdrawals.empty());
    EXPECT_GT(GameGetInventory(client.player).gold, 1250u) << "already completed";
}

TEST(ServerWorld, TradeCountsFreedSlots) {
    PeerGame game;
    TestPlayer first(game, u"Maren Tal", 5), other(game, u"Oda Fen", 5);
    for (TestPlayer * client : {&first, &other})
        while (GameGiveItem(client->player, {.def = GAME_ITEM_BOW})) {
        }
    const u32 hammerCount = CountItems(first, GAME_ITEM_HAMMER);
    first.Send(TradeRequest{.agent = other.player.agentId});
    for (TestPlayer * client : {&first, &other}) {
        const auto & items = GameGetInventory(client->player).items;
        const u32 def = client == &first ? GAME_ITEM_BOW : GAME_ITEM_HAMMER;
        const auto item = std::ranges::find_if(
            items, [=](const GameItem & item) { return item.def == def && item.bag < BAG_MATERIALS; });
        client->Send(TradeAddItem{.item = item->id, .quantity = 1});
        client->Send(TradeSubmit{});
    }
    PassTime(game, 1500);
    for (TestPlayer * client : {&first, &other}) client->Send(TradeAccept{});
    PassTime(game, 1500);
    EXPECT_EQ(CountItems(first, GAME_ITEM_HAMMER), hammerCount + 1);

    // The bags are full, but the items fit onto stacks.
    const auto getBreadId = [](TestPlayer & client) {
        const auto & items = GameGetInventory(client.player).items;
        return std::ranges::find(items, u32{GAME_ITEM_BREAD}, &GameItem::def)->id;
    };
    const u32 breadCount = CountItems(other, GAME_ITEM_BREAD);
    first.Send(TradeRequest{.agent = other.player.agentId});
    first.Send(TradeAddItem{.item = getBreadId(first), .quantity = 1});
    for (TestPlayer * client : {&first, &other}) client->Send(TradeSubmit{});
    PassTime(game, 1500);
    for (TestPlayer * client : {&first, &other}) client->Send(TradeAccept{});
    PassTime(game, 1500);
    EXPECT_EQ(CountItems(other, GAME_ITEM_BREAD), breadCount + 1);
}

// Requests that name a hero must not affect the player.
TEST(ServerWorld, HeroRequestsAffectTheHero) {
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

        const u32 hoodId = GiveItem(client, {.def = GAME_ITEM_HOOD}).id,
                  bowId = GiveItem(client, {.def = GAME_ITEM_BOW}).id;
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

TEST(ServerWorld, PetStrengthFollowsAttribute) {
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

TEST(ServerWorld, PetFollowsProfession) {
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

TEST(ServerWorld, PetNamesDiffer) {
    PeerGame game;
    GameCharacter character;
    character.appearance = CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, PROFESSION_THORNWALKER);
    TestPlayer client(game, u"Maren Tal", 6, character), other(game, u"Una Fell", 6, character);
    ASSERT_TRUE(FindPet(client) && FindPet(other));
    EXPECT_NE(FindPet(client)->name, FindPet(other)->name);
}

TEST(ServerWorld, LockedPetAttacksOnlyItsTarget) {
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

TEST(ServerWorld, LootIsReservedForItsOwner) {
    PeerGame game;
    TestPlayer hunter(game, u"Maren Tal", 6), other(game, u"Oda Fen", 6);
    GameInstance & instance = *hunter.player.instance;
    u32 droppedId = 0;
    const auto dropItem = [&] {
        game.Run([&] {
            droppedId = GameDropItem(instance, GAME_ITEM_PLANK, GameGetPosition(instance, other.GetAgent()),
                                     hunter.player.agentId, hunter.player.agentId);
        });
    };
    dropItem();
    const auto pickUp = [&] {
        return CollectMessages<ChatNoticeMsg>(game, other, [&] {
            const auto proc = GameFindAgent(instance, droppedId)->onPickUp;
            proc(other.player, *GameFindAgent(instance, droppedId));
        });
    };
    PassTime(game, 30000);
    EXPECT_EQ(pickUp().size(), 1u) << "reason is shown";
    ASSERT_TRUE(GameFindAgent(instance, droppedId));
    PassTime(game, 30200);
    EXPECT_TRUE(pickUp().empty());
    EXPECT_FALSE(GameFindAgent(instance, droppedId));

    dropItem();
    game.Leave(&hunter.player);
    EXPECT_TRUE(pickUp().empty()) << "returning players are other agents";
    EXPECT_FALSE(GameFindAgent(instance, droppedId));
}

TEST(ServerWorld, MonstersLiveOnBothRiverBanks) {
    constexpr f32 RIVER_Y = -1300;        // its northernmost point
    constexpr f32 GROUP_DISTANCE = 600;   // monsters this close to each other fight together
    constexpr f32 SOLITARY_RANGE = 2500;  // from the arrival point
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", 6);
    GameInstance & instance = *client.player.instance;
    std::map<f32, u32> levelsByDistance;
    std::vector<std::pair<Coord2f, bool>> spawnPoints;  // and whether the monster must be alone
    u32 northernCount = 0;
    for (const auto & [id, agent] : GameGetWorld(instance).agents) {
        if (agent.team != GAME_TEAM_MONSTERS || !agent.name.empty()) continue;
        const f32 distance = GameGetDistance(instance, client.GetAgent(), agent);
        levelsByDistance[distance] = agent.level;
        const bool isSolitary = distance < SOLITARY_RANGE;
        for (const auto & [other, isOtherSolitary] : spawnPoints)
            if (isSolitary || isOtherSolitary)
                EXPECT_GE(std::hypot(other.x - agent.spawnPoint.x, other.y - agent.spawnPoint.y),
                          GROUP_DISTANCE)
                    << agent.level;
        spawnPoints.emplace_back(agent.spawnPoint, isSolitary);
        northernCount += agent.initialPosition.y > RIVER_Y;
        if (agent.initialPosition.y > RIVER_Y) EXPECT_GT(agent.level, 8u);
    }
    EXPECT_GE(northernCount, 5u);
    EXPECT_EQ(levelsByDistance.begin()->second, 1u);
}

// The client can tell from the item's data that it cannot be salvaged.
TEST(ServerWorld, HeroArmourCannotBeSalvaged) {
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", 5);
    u32 armourCount = 0;
    for (const ItemMsg & received :
         CollectMessages<ItemMsg>(game, client, [&] { client.Send(HeroAdd{.hero = 1}); })) {
        const bool isWeapon = ItemCliTypeGetEquipSlot(received.type) <= EQUIP_OFF_HAND;
        EXPECT_EQ(received.formula == ITEM_NO_FORMULA, !isWeapon) << u32{received.type};
        armourCount += !isWeapon;
    }
    EXPECT_GT(armourCount, 0u);
}

// The weapon's type determines the animation.
TEST(ServerWorld, NewCharacterHoldsWeaponOfCorrectType) {
    PeerGame game;
    TestPlayer client(game, u"", GAME_CREATION_MAP);
    for (const auto & [profession, weapon] :
         {std::pair{PROFESSION_SHIELDSWORN, ITEM_TYPE_SWORD}, {PROFESSION_KITHSINGER, ITEM_TYPE_STAFF}}) {
        const CreateSetProfession request = {.chapter = 2, .profession = static_cast<u8>(profession)};
        u32 heldType = ITEM_TYPES;
        for (const ItemMsg & received : CollectMessages<ItemMsg>(game, client, [&] { client.Send(request); }))
            if (ItemCliTypeGetEquipSlot(received.type) == EQUIP_MAIN_HAND) heldType = received.type;
        EXPECT_EQ(heldType, weapon);
    }
}

TEST(ServerWorld, CompassShowsQuestTarget) {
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

TEST(ServerWorld, QuestDetailsNameTheGiversTown) {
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
TEST(ServerWorld, CompletedQuestIsNotOfferedAgain) {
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
TEST(ServerWorld, FirstQuestRaisesLevelInTown) {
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

TEST(ServerWorld, CharactersWithoutQuestHaveNoActiveOne) {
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

TEST(ServerWorld, KillsClearTheArea) {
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

TEST(ServerWorld, QuestStaysActiveAfterMission) {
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

TEST(ServerWorld, SelectedMissionHidesQuestTarget) {
    constexpr u32 WILDS = 6, WOLF_QUEST_ID = 102;
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", WILDS);
    client.Say(u"/quest 1");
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
    EXPECT_TRUE(isTargetSent([&] { client.Send(QuestSetActive{.quest = WOLF_QUEST_ID}); }));
}

TEST(ServerWorld, CalledValuesMatchTheBars) {
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", 6);
    const auto getCalledText = [&](f32 points) {
        GameAgent & playerAgent = client.GetAgent();
        playerAgent.health = points / static_cast<f32>(playerAgent.maxHealth);
        const auto received = CollectMessages<ChatAgentMsg>(game, client, [&] {
            client.Send(CallTarget{.kind = CHAR_CALL_HEALTH, .agent = playerAgent.id});
        });
        return received.size() == 1 ? std::u16string(received[0].text) : u"";
    };
    EXPECT_EQ(getCalledText(62.6f), getCalledText(62));
    EXPECT_NE(getCalledText(62.6f), getCalledText(63));
    EXPECT_EQ(getCalledText(0.2f), getCalledText(1)) << "alive";
}

// Otherwise allies would heal the player instead of the hero.
TEST(ServerWorld, CompanionsAnnounceTheirHealth) {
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

TEST(ServerWorld, WeaponCallNamesBothItems) {
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", 6);
    const GameItem spear = *GameGiveItem(client.player, {.def = GAME_ITEM_SPEAR});
    const GameItem shield = *GameGiveItem(client.player, {.def = GAME_ITEM_SHIELD});
    const auto getCalledText = [&](u32 mainHand, u32 offHand) {
        const auto received = CollectMessages<ChatAgentMsg>(
            game, client, [&] { client.Send(CallWeaponSet{.mainHand = mainHand, .offHand = offHand}); });
        return received.empty() ? u"" : std::u16string(received[0].text);
    };
    const auto containsName = [](const std::u16string & line, const GameItem & item) {
        return line.find(reinterpret_cast<const char16_t *>(GameGetItemName(item))) != line.npos;
    };
    const std::u16string bothText = getCalledText(spear.id, shield.id);
    EXPECT_TRUE(containsName(bothText, spear) && containsName(bothText, shield));
    EXPECT_TRUE(containsName(getCalledText(spear.id, 0), spear));
    EXPECT_EQ(getCalledText(1, 0), u"") << "item is not owned";
}

TEST(ServerWorld, QuestGiverRepeatsTheTask) {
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

TEST(ServerWorld, LoneSpeakerIsInformed) {
    constexpr u32 MOOR = 6;
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", MOOR);
    const auto countNotices = [&] {
        return CollectMessages<ChatNoticeMsg>(game, client, [&] { client.Say(u"!Are you coming?"); }).size();
    };
    EXPECT_EQ(countNotices(), 1u);
    const TestPlayer otherPlayer(game, u"Oda Fen", MOOR);
    EXPECT_EQ(countNotices(), 0u);
}

TEST(ServerWorld, TownBotStopsTalking) {
    constexpr u32 LONG_MS = 600000;
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", 5);
    const auto lines = CollectMessages<ChatPlayerMsg>(game, client, [&] { PassTime(game, LONG_MS); });
    ASSERT_FALSE(lines.empty());
    EXPECT_LE(lines.size(), 3u);
}

TEST(ServerWorld, TownBotsBeginWithDifferentLines) {
    constexpr u32 FIRST_LINE_MS = 60000;
    PeerGame game;
    std::set<std::u16string> firstLines;
    for (const u32 town : {HOLLOW_QUAY, AMBER_STAIR, CURLEW_SOUND}) {
        TestPlayer client(game, u"Maren Tal", town);
        const auto lines =
            CollectMessages<ChatPlayerMsg>(game, client, [&] { PassTime(game, FIRST_LINE_MS); });
        ASSERT_EQ(lines.size(), 1u);
        EXPECT_TRUE(firstLines.insert(lines[0].text).second) << town;
    }
}

TEST(ServerWorld, ClerkOffersCapeToNewGuild) {
    PeerGame game;
    TestPlayer founder(game, u"Maren Tal", HOLLOW_QUAY);
    GuildRegister request = {.gold = 100};
    GameCopyText(request.name, u"Quay Cats");
    GameCopyText(request.tag, u"CATS");
    founder.Say(u"/service 2");
    EXPECT_EQ(CollectMessages<DialogMsg>(game, founder, [&] { founder.Send(request); }).size(), 1u);
    const auto offers =
        CollectMessages<ServiceOfferMsg>(game, founder, [&] { founder.Send(DialogAnswer{.answer = 1}); });
    ASSERT_EQ(offers.size(), 1u);
    EXPECT_EQ(offers[0].service, u32{SERVICE_GUILD_TABARD});
}

// Pages of books are only found in chests.
TEST(ServerWorld, ChestItemsComeInTurn) {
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

TEST(ServerWorld, LeverFiresCatapult) {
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

TEST(ServerWorld, OpenChestIsNotOpenedAgain) {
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

TEST(ServerWorld, GuildHallShowsItsBanners) {
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", 5);
    const GuildTabard expectedTabard = game.states.Get<GameGuildRegistry>().Find(GAME_FIRST_GUILD_ID)->tabard;
    u32 team = 0;
    const auto arrive = [&](u32 map, u32 district) {
        game.Leave(&client.player);
        game.Enter(&client.player, {.map = map, .district = district});
        game.SendWorld(&client.player);
    };
    for (const auto & msg : CollectMessages<TeamPartyMsg>(
             game, client, [&] { arrive(GAME_GUILD_HALL_MAP, GAME_FIRST_GUILD_ID); })) {
        EXPECT_TRUE(msg.hasTabard);
        EXPECT_EQ(std::memcmp(&msg.tabard, &expectedTabard, sizeof(expectedTabard)), 0);
        team = msg.team;
    }
    ASSERT_TRUE(team);
    std::set<u32> banners;
    for (const auto & msg :
         CollectMessages<MapPropMsg>(game, client, [&] { arrive(GAME_GUILD_HALL_MAP, GAME_FIRST_GUILD_ID); }))
        if (msg.action == MAP_PROP_TEAM_COLOR && msg.value == team) banners.insert(msg.prop);
    EXPECT_EQ(banners.size(), ISLE_BANNERS);
    EXPECT_TRUE(CollectMessages<TeamPartyMsg>(game, client, [&] { arrive(5, 1); }).empty());
}
