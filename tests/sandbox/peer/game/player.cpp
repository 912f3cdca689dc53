// Player characters: arrival, movement, emotes. The clients only record messages.
#include "qv/const/constchar.h"
#include "qv/state/msg/chclimap.h"
#include "qv/state/msg/chclimove.h"
#include "qv/state/msg/itcli.h"
#include "qv/state/msg/msclicreate.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/peer/game/gamemap.h"
#include "sandbox/peer/game/guild/gameguild.h"
#include "sandbox/peer/game/item/gameitems.h"
#include "testlib/logcapture.h"
#include "tests/sandbox/peer/testpartymember.h"
#include "tests/sandbox/peer/testplayer.h"

TEST(ServerPlayers, ClientAndServerPositionsAgree) {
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

TEST(ServerPlayers, NewPlayerIsWelcomed) {
    PeerGame game;
    GameCharacter savedCharacter = {.name = u"Maren Tal"};
    for (const bool isNew : {true, false}) {
        const auto client = EnterMap(game, savedCharacter, 5);
        EXPECT_EQ(client->HasSeenNotice(u"Find Bram Oddly"), isNew);
        savedCharacter = client->Leave();
    }
}

TEST(ServerPlayers, MissingFloorMovesPlayerToStart) {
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

// Overlapping players would look like one.
TEST(ServerPlayers, PlayersWithSameTargetStandApart) {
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

TEST(ServerPlayers, ReturningPlayerKeepsDirection) {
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

TEST(ServerPlayers, ReturningPlayerStaysOnBridge) {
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

TEST(ServerPlayers, EmotesAreVisibleToAll) {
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

TEST(ServerPlayers, ArrivalPositionDependsOnPortal) {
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

TEST(ServerPlayers, PlayersNeverReturnIntoPortal) {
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

// The weapon's type determines the animation.
TEST(ServerPlayers, NewCharacterHoldsWeaponOfCorrectType) {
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
