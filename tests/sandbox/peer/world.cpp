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
#include "qv/state/msg/chclimove.h"
#include "qv/state/msg/chcliprogress.h"
#include "qv/state/msg/chcliskill.h"
#include "qv/state/msg/gdcli.h"
#include "qv/state/msg/itcli.h"
#include "qv/state/msg/itcliinv.h"
#include "qv/state/msg/itcliset.h"
#include "qv/state/msg/msclicreate.h"
#include "qv/state/msg/mscliteam.h"
#include "qv/state/msg/trdcli.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/peer/game/gamefollow.h"
#include "sandbox/peer/game/gamegrowth.h"
#include "sandbox/peer/game/gameguild.h"
#include "sandbox/peer/game/gamehero.h"
#include "sandbox/peer/game/gameitems.h"
#include "sandbox/peer/game/gamemap.h"
#include "sandbox/peer/game/gameparty.h"
#include "sandbox/peer/game/gameskills.h"
#include "testlib/logcapture.h"
#include "tests/sandbox/peer/testpartymember.h"
#include "tests/sandbox/peer/testplayer.h"

// Replaces the map by a plain, where agents can walk everywhere.
bool MapIsOnPath(const MapPos &) { return true; }
void MapQueryPathDir(const MapPos & from, const Coord2f & delta, bool, u32, u32 * count, MapPos * points) {
    *count = 1;
    points[0] = {from.x + delta.x, from.y + delta.y, from.plane};
}
f32 MapQueryPathObstacle(const MapPos &, const Coord2f &, f32, const Rect2f &, Coord2f *, f32 *) {
    return INFINITY;
}

// Townspeople must differ in clothes, colours and hats, which players recognise from a distance.
TEST(ServerWorld, TownspeopleLookDifferent) {
    std::map<u32, std::string> heads;  // by appearance, in all towns
    for (const MapToFile & place : MAP_TO_FILE) {
        if (std::ranges::count(MAPS_WITHOUT_TRAVEL, place.map) || !GameIsPublicOutpost(place.map)) continue;
        PeerGame game;
        TestPlayer first(game, u"Maren Tal", place.map);
        std::map<u32, u32> appearances;
        for (const CharClassMsg & msg :
             CollectMessages<CharClassMsg>(game, first, [&] { GameSendClasses(first.player); }))
            appearances[msg.classId] = msg.appearance;
        std::map<std::array<u32, 5>, std::string> dressed;
        for (const auto & [id, agent] : GameGetWorld(*first.player.instance).agents) {
            if (agent.type != GAME_AGENT_CHARACTER || agent.name.empty() || agent.canWander) continue;
            const u32 sex = CharCliAppearanceGetSlot(CHAR_APPEARANCE_SEX, appearances[agent.ownerData]);
            std::array<u32, 5> seen = {0, 0, 0, 0, sex};
            for (const ItemMsg & item : CollectMessages<ItemMsg>(
                     game, first, [&, &who = agent] { GameSendNpcOutfit(first.player, who); })) {
                const u32 slot = ConstCompositeGet(item.file).slot;
                if (slot == CPS_SLOT_TORSO) seen[0] = item.file;
                if (slot == CPS_SLOT_LEGS) seen[1] = item.file, seen[2] = item.color;
                if (slot == CPS_SLOT_HEAD) seen[3] = item.file;
            }
            if (!seen[0]) continue;  // henchmen wear the armour of their profession
            const auto isNew = [&](auto & all, const auto & look) {
                const std::string name(agent.name.begin(), agent.name.end());
                const auto [other, isFirst] = all.try_emplace(look, name);
                EXPECT_TRUE(isFirst) << place.map << ": " << name << " and " << other->second;
            };
            isNew(dressed, seen);
            u32 head = 0;
            for (const CharAppearance slot : {CHAR_APPEARANCE_SEX, CHAR_APPEARANCE_FACE,
                                              CHAR_APPEARANCE_HAIR_STYLE, CHAR_APPEARANCE_HAIR_COLOR})
                head = head * 16 + CharCliAppearanceGetSlot(slot, appearances[agent.ownerData]);
            isNew(heads, head);
        }
        EXPECT_FALSE(dressed.empty()) << place.map;
    }
}

TEST(ServerWorld, ClientAndServerPositionsAgree) {
    LogCapture lines;
    PeerGame game;
    TestPlayer first(game, u"Maren Tal", 5), other(game, u"Oda Fen", 5);
    TestRandom random;
    for (u32 i = 0; i < 400; ++i) {
        const auto some = [&] { return static_cast<f32>(random.Below(1600)) - 800; };
        TestPlayer & who = random.OneIn(2) ? first : other;
        const u32 kind = random.Below(8);
        if (kind == 0) who.Send(CharMoveTo{.position = {some(), some()}});
        if (kind == 1)
            who.Send(CharMoveDirection{.position = who.GetClientPosition(who.player.agentId),
                                       .direction = {some(), some()},
                                       .moveCode = 1 + random.Below(8)});
        if (kind == 2) who.Send(CharCancelAction{});
        if (kind == 3) who.Send(CharMoveTo{.position = {NAN, some()}});
        if (kind == 4) who.Send(CharFollow{.agent = 1 + random.Below(12)});
        PassTime(game, 50 * random.Below(60));
        ASSERT_EQ(first.seenAgentIds, other.seenAgentIds);
        for (auto & [id, agent] : GameGetWorld(*first.player.instance).agents) {
            const Coord2f real = GameGetPosition(*first.player.instance, agent);
            for (TestPlayer * client : {&first, &other}) {
                const Coord2f seen = client->GetClientPosition(id);
                ASSERT_LT(std::hypot(real.x - seen.x, real.y - seen.y), 1) << id << " in step " << i;
            }
        }
    }
    EXPECT_EQ(lines.Take(), "");                // positions were correct
    EXPECT_GT(first.seenAgentIds.size(), 10u);  // townspeople and a bot
}

TEST(ServerWorld, NewPlayerIsWelcomed) {
    PeerGame game;
    GameCharacter kept = {.name = u"Maren Tal"};
    for (const bool isNew : {true, false}) {
        const auto client = EnterMap(game, kept, 5);
        EXPECT_EQ(client->HasSeenNotice(u"Find Bram Oddly"), isNew);
        kept = client->Leave();
    }
}

TEST(ServerWorld, PartiesReuniteAfterTravel) {
    constexpr u32 TOWN = 5, WILDS = 6;
    PeerGame game;
    auto leader = std::make_unique<TestPlayer>(game, u"Maren Tal", TOWN),
         member = std::make_unique<TestPlayer>(game, u"Oda Fen", TOWN);
    GamePartyMerge(*GameGetParty(member->player), *GameGetParty(leader->player));
    const auto comes = [&](std::unique_ptr<TestPlayer> & who, u32 map, u32 from) {
        game.Leave(&who->player);
        const GameCharacter kept = who->character;
        who = std::make_unique<TestPlayer>(game, kept.name.c_str(), map, kept, from);
    };
    const auto are = [&](usize count) {
        const GameParty & party = *GameGetParty(leader->player);
        EXPECT_EQ(party.players[0], &leader->player);
        EXPECT_EQ(party.players.size(), count);
    };
    TravelWithParty(game, *GameGetParty(leader->player), WILDS);
    comes(member, WILDS, TOWN);
    const u32 parties = member->ownPartyMessageCount;
    comes(leader, WILDS, TOWN);
    are(2);
    EXPECT_EQ(member->partyPlayerIds, (std::vector<u32>{leader->player.id, member->player.id}));
    EXPECT_EQ(member->ownPartyMessageCount, parties) << "unchanged party";
    comes(leader, WILDS, WILDS);
    are(2);
    comes(member, TOWN, WILDS);
    EXPECT_EQ(GameGetParty(member->player)->players.size(), 1u) << "has left alone";
    are(1);
    TravelWithParty(game, *GameGetParty(leader->player), TOWN);
    EXPECT_EQ(GameFindDepartedGroup(game, leader->character)->instanceKey.map, TOWN);
    EXPECT_FALSE(GameFindDepartedGroup(game, member->character));
}

TEST(ServerWorld, MissingFloorMovesPlayerToStart) {
    constexpr Coord2f BEHIND_THE_END = {14900, 0};
    GameSetMapFolder("build/release/topics/prepared");
    const Coord2f start = GameGetSpawn(6, 0).point;
    for (const Coord2f & last : {BEHIND_THE_END, Coord2f{start.x, start.y + 300}}) {
        PeerGame game;
        GameCharacter kept;
        {
            TestPlayer client(game, u"Maren Tal", 6);
            GameTeleport(*client.player.instance, client.GetAgent(), {last.x, last.y});
            game.Leave(&client.player);
            kept = client.character;
        }
        TestPlayer client(game, u"Maren Tal", 6, kept, 6);
        const Coord2f here = GameGetPosition(*client.player.instance, client.GetAgent());
        const Coord2f & wanted = last == BEHIND_THE_END ? start : last;
        EXPECT_LT(std::hypot(here.x - wanted.x, here.y - wanted.y), 150);
    }
    GameSetMapFolder("");
}

TEST(ServerWorld, TalkOrderApproachesNpc) {
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", 5);
    u32 talks = 0;
    GameAgent & keeper =
        GameAddAgent(*client.player.instance, GameMakeNpc(CLASS_MERCHANT, u"Dorrin Vail", {600, 0}));
    keeper.onTalk = [&](GamePlayer & player, GameAgent & self) {
        ++talks;
        GameRemoveAgent(*player.instance, self.id);
    };
    client.Send(CharTalk{.agent = keeper.id});
    PassTime(game, 1000);
    EXPECT_EQ(talks, 0u);
    PassTime(game, 5000);
    EXPECT_EQ(talks, 1u);
    EXPECT_GT(client.GetClientPosition(client.player.agentId).x, 400);
}

TEST(ServerWorld, StandingNpcFacesSpeaker) {
    for (const bool sits : {false, true}) {
        PeerGame game;
        TestPlayer client(game, u"Maren Tal", 5);
        GameInstance & instance = *client.player.instance;
        GameAgent person = GameMakeNpc(CLASS_MERCHANT, u"Dorrin Vail", {600, 0});
        if (sits) person.status |= CHAR_STATUS_SITTING;
        person.onTalk = [](GamePlayer &, GameAgent &) {};
        GameAgent & keeper = GameAddAgent(instance, std::move(person));
        GameTurnToward(instance, keeper, {900, 0});
        client.Send(CharTalk{.agent = keeper.id});
        PassTime(game, 8000);
        const PropContextScope scope(GameGetWorld(instance).context);
        AgentAddMsg now;
        ASSERT_TRUE(AgentGetState(keeper.id, &now));
        EXPECT_EQ(now.direction.x < 0, !sits);
    }
}

TEST(ServerWorld, TownCinematicDoesNotStopOthers) {
    PeerGame game;
    TestPlayer teller(game, u"Maren Tal", 5);
    teller.Say(u"/scene");
    TestPlayer client(game, u"Oda Fen", 5);
    u32 talks = 0;
    GameAgent & keeper =
        GameAddAgent(*client.player.instance, GameMakeNpc(CLASS_MERCHANT, u"Dorrin Vail", {300, 0}));
    keeper.onTalk = [&](GamePlayer &, GameAgent &) { ++talks; };
    client.Send(CharTalk{.agent = keeper.id});
    PassTime(game, 5000);
    EXPECT_EQ(talks, 1u);
}

// Overlapping players would look like one.
TEST(ServerWorld, PlayersWithSameTargetStandApart) {
    enum Deed : u32 {
        TALKS,
        FIGHTS,
        FOLLOWS,
        DEEDS,
    };
    for (u32 deed = 0; deed < DEEDS; ++deed) {
        PeerGame game;
        game.areMonstersPassive = true;
        TestPlayer first(game, u"Maren Tal", 6), other(game, u"Oda Fen", 6), leader(game, u"Ilmar", 6);
        GameInstance & instance = *first.player.instance;
        const Coord2f start = GameGetPosition(instance, first.GetAgent());
        GameTeleport(instance, other.GetAgent(), {start.x, start.y});
        u32 talks = 0;
        GameAgent & keeper =
            GameAddAgent(instance, GameMakeNpc(CLASS_MERCHANT, u"Dorrin Vail", {start.x + 600, start.y}));
        keeper.onTalk = [&](GamePlayer &, GameAgent &) { ++talks; };
        GameAgent & wolf = AddWolf(first, -600);
        wolf.maxHealth = 1000000;
        GameTeleport(instance, leader.GetAgent(), {start.x, start.y + 600});
        for (TestPlayer * who : {&first, &other}) {
            if (deed == TALKS) who->Send(CharTalk{.agent = keeper.id});
            if (deed == FIGHTS) who->Send(CharAttack{.agent = wolf.id});
            if (deed == FOLLOWS) who->Send(CharFollow{.agent = leader.player.agentId});
        }
        PassTime(game, 6000);
        EXPECT_GT(GameGetDistance(instance, first.GetAgent(), other.GetAgent()), 40) << deed;
        EXPECT_FALSE(GameIsWalking(instance, first.GetAgent()) || GameIsWalking(instance, other.GetAgent()))
            << deed;
        EXPECT_EQ(talks, deed == TALKS ? 2u : 0u);
        EXPECT_EQ(wolf.health < 1, deed == FIGHTS);
    }
}

TEST(ServerWorld, ReturningPlayerKeepsDirection) {
    PeerGame game;
    GameCharacter kept;
    {
        TestPlayer client(game, u"Maren Tal", 6);
        const Coord2f position = GameGetPosition(*client.player.instance, client.GetAgent());
        client.Send(CharMoveTo{.position = {position.x - 300, position.y}});
        PassTime(game, 3000);
        game.Leave(&client.player);
        kept = client.character;
    }
    TestPlayer client(game, u"Maren Tal", 6, kept, 6);
    const PropContextScope scope(GameGetWorld(*client.player.instance).context);
    AgentAddMsg now;
    ASSERT_TRUE(AgentGetState(client.player.agentId, &now));
    EXPECT_LT(now.direction.x, -0.9f);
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
    constexpr u32 COMPANIONS = 3, FAR = 600;
    PeerGame game;
    game.areMonstersPassive = true;
    TestPlayer client(game, u"Maren Tal", 6);
    GameInstance & instance = *client.player.instance;
    for (u32 i = 0; i < COMPANIONS; ++i) AddCompanion(client);
    PassTime(game, 2000);
    const Coord2f start = GameGetPosition(instance, client.GetAgent());
    const GameAgent & keeper =
        GameAddAgent(instance, GameMakeNpc(CLASS_MERCHANT, u"Dorrin Vail", {start.x + FAR, start.y}));
    client.Send(CharTalk{.agent = keeper.id});
    f32 aside = 0;
    for (u32 ms = 0; ms < 5000; ms += 50) {
        game.Tick(50);
        aside = std::max(aside, std::fabs(GameGetPosition(instance, client.GetAgent()).y - start.y));
    }
    EXPECT_LT(aside, 5) << "walks on";
    EXPECT_LT(GameGetDistance(instance, client.GetAgent(), keeper), 200);
}

// At the leader's new position, and at positions that were free before.
TEST(ServerWorld, CompanionsStandApart) {
    constexpr u32 COMPANIONS = 4;
    constexpr f32 FAR = 1000, WIDE = 40;
    PeerGame game;
    game.areMonstersPassive = true;
    TestPlayer client(game, u"Maren Tal", 6);
    GameInstance & instance = *client.player.instance;
    std::vector<const GameAgent *> all = {&client.GetAgent()};
    for (u32 i = 0; i < COMPANIONS; ++i) all.push_back(&AddCompanion(client));
    Coord2f to = GameGetPosition(instance, client.GetAgent());
    to.x -= FAR;
    for (u32 stop = 0; stop < 2; ++stop) {
        client.Send(CharMoveTo{.position = to});
        PassTime(game, 10000);
        for (const GameAgent * agent : all)
            for (const GameAgent * other : all)
                if (agent->id < other->id)
                    EXPECT_GT(GameGetDistance(instance, *agent, *other), WIDE)
                        << stop << agent->id << other->id;
        to = GameGetPosition(instance, *all.back());
    }
}

// Companions move steadily behind a running leader, and stop at free positions.
TEST(ServerWorld, CompanionsKeepPaceWithLeader) {
    constexpr u32 FAR = 3000;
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
    client.Send(CharMoveTo{.position = {start.x - FAR, start.y}});
    PassTime(game, 2000);
    u32 rests = 0;
    for (u32 ms = 0; ms < 8000; ms += 50) {
        game.Tick(50);
        rests += !GameIsWalking(instance, *pet);
    }
    EXPECT_EQ(rests, 0u);
    PassTime(game, 6000);
    EXPECT_GT(GameGetDistance(instance, *pet, teammate.GetAgent()), 30);
}

TEST(ServerWorld, ReturningPlayerStaysOnBridge) {
    PeerGame game;
    GameCharacter kept;
    {
        TestPlayer client(game, u"Maren Tal", 6);
        GameTeleport(*client.player.instance, client.GetAgent(), {0, -2000, 1});
        game.Leave(&client.player);
        kept = client.character;
    }
    TestPlayer client(game, u"Maren Tal", 6, kept, 6);
    const MapPos position = GameGetMapPos(*client.player.instance, client.GetAgent());
    EXPECT_EQ(position.y, -2000);
    EXPECT_EQ(position.plane, 1u);
}

TEST(ServerWorld, EmotesAreVisibleToAll) {
    PeerGame game;
    TestPlayer first(game, u"Maren Tal", 5), other(game, u"Oda Fen", 5);
    GameInstance & instance = *first.player.instance;
    const auto hears = [](TestPlayer & who, u32 kind) {
        return std::ranges::count(std::exchange(who.updateKinds, {}), kind) != 0;
    };
    const Coord2f position = GameGetPosition(instance, other.GetAgent());
    GameTeleport(instance, first.GetAgent(), {position.x + 60, position.y});
    first.Send(CharFollow{.agent = other.player.agentId});
    PassTime(game, 1000);
    first.Say(u"/wave");
    EXPECT_TRUE(hears(other, CHAR_UPDATE_EMOTE)) << "also visible to the other player";
    first.Send(CharTurn{.angle = 1.5f, .rate = 1});
    PassTime(game, 2000);
    AgentAddMsg now;
    {
        const PropContextScope scope(GameGetWorld(instance).context);
        AgentGetState(first.player.agentId, &now);
    }
    EXPECT_NEAR(std::atan2(now.direction.y, now.direction.x), 1.5f, 0.1f) << "turning is allowed";

    first.Say(u"/dance");
    EXPECT_TRUE(hears(other, CHAR_UPDATE_EMOTE_LOOPED));
    PassTime(game, 10000);
    first.Send(MapPartyFlag{.point = position});  // sets a flag for others
    TestPlayer late(game, u"Tilda Roe", 5);
    EXPECT_TRUE(hears(late, CHAR_UPDATE_EMOTE_LOOPED)) << "still dancing";
    PassTime(game, 1000);
    first.Send(CharMoveTo{.position = {position.x + 200, position.y}});
    PassTime(game, 2000);
    TestPlayer later(game, u"Hob Marrin", 5);
    EXPECT_FALSE(hears(later, CHAR_UPDATE_EMOTE_LOOPED));
}

TEST(ServerWorld, DuskIsSentToLaterPlayers) {
    PeerGame game;
    TestPlayer first(game, u"Maren Tal", 5), late(game, u"Tilda Roe", 5);
    const auto comesBack = [&] {
        return CollectMessages<MapWeatherMsg>(game, late, [&] {
            game.Leave(&late.player);
            game.Enter(&late.player, {.map = 5});
            game.SendWorld(&late.player);
        });
    };
    EXPECT_TRUE(comesBack().empty());
    first.Say(u"/dusk");
    EXPECT_FALSE(comesBack().empty());
}

TEST(ServerWorld, DroppedGoldCanBePickedUp) {
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", 5), finder(game, u"Oda Fen", 5);
    GameInventory & inventory = GameGetInventory(client.player);
    const u32 had = inventory.gold, others = GameGetInventory(finder.player).gold;
    const auto before = client.seenAgentIds;
    for (const u32 gold : {0u, had + 1, ~0u}) client.Send(ItemDropGold{.gold = gold});
    EXPECT_EQ(inventory.gold, had);
    EXPECT_EQ(client.seenAgentIds, before);
    client.Send(ItemDropGold{.gold = had});
    EXPECT_EQ(inventory.gold, 0u);
    ASSERT_EQ(client.seenAgentIds.size(), before.size() + 1);
    u32 coins = 0;
    for (const u32 id : client.seenAgentIds)
        if (!before.contains(id)) coins = id;
    for (TestPlayer * who : {&finder, &client}) who->Send(CharPickUp{.agent = coins});
    PassTime(game, 10000);
    EXPECT_FALSE(client.seenAgentIds.contains(coins));
    EXPECT_EQ(inventory.gold + GameGetInventory(finder.player).gold, had + others);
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
    const u32 beast = GameAddAgent(instance, GameMakeMonster(CLASS_WOLF, {position.x, position.y + 20})).id;
    const auto drop = [&](u32 itemId) {
        client.Send(ItemDropOnAgent{.agent = catapult->id, .value = itemId});
    };
    drop(pot.id);
    EXPECT_EQ(pot.quantity, POTS) << "from far away";
    GameTeleport(instance, client.GetAgent(), {position.x + 90, position.y});
    drop(inventory.items.front().id);
    drop(4711);
    EXPECT_EQ(GameFindAgent(instance, beast)->health, 1);
    const auto shots = CollectMessages<GadgetProjectileMsg>(game, client, [&] { drop(pot.id); });
    EXPECT_EQ(pot.quantity, POTS - 1);
    EXPECT_EQ(GameFindAgent(instance, beast)->health, 1) << "projectile is still in the air";
    PassTime(game, 2100);
    EXPECT_LT(GameFindAgent(instance, beast)->health, 1);
    ASSERT_EQ(shots.size(), 1u);
    EXPECT_EQ(shots[0].effect, GAME_EFFECT_FIREBALL) << "a stone was fired instead";
}

TEST(ServerWorld, ArrivalPositionDependsOnPortal) {
    for (const MapToFile & to : MAP_TO_FILE)
        for (const MapToFile & from : MAP_TO_FILE) {
            const Coord2f position = GameGetSpawn(to.map, from.map).point;
            EXPECT_LT(std::hypot(position.x, position.y), 12000) << from.map << " to " << to.map;
            for (const GamePortal & portal :
                 GameGetMap(to.map).portals)  // arriving must not trigger the portal
                EXPECT_GT(std::hypot(position.x - portal.point.x, position.y - portal.point.y), portal.radius)
                    << from.map << " to " << to.map;
        }
    // The portal is wide enough for players who don't follow the road exactly.
    const GamePortal & road = GameGetMap(5).portals.at(0);
    constexpr Coord2f GATEWAY = {0, 1320};
    for (const f32 angle : {-0.2f, 0.2f}) {
        const f32 x = road.point.x - GATEWAY.x, y = road.point.y - GATEWAY.y;
        EXPECT_LT(std::fabs(x * std::cos(angle) - y * std::sin(angle)), road.radius);
    }
}

// Also items of heroes and in the storage.
TEST(ServerWorld, ItemsKeepPropertiesWhenMoved) {
    constexpr u32 HERO = 1;
    constexpr u8 MARK = 9;
    constexpr u16 UNLOCK = 7;
    PeerGame game;
    GameCharacter kept;
    const auto isHis = [](const GameItem & item) {
        return item.def == GAME_ITEM_SWORD && item.upgradeDef == GAME_ITEM_POMMEL &&
               item.customerMark == MARK && item.unlocks[2] == UNLOCK;
    };
    const auto heroOf = [](TestPlayer & client) { return GameGetParty(client.player)->heroes.at(0).agent; };
    {
        TestPlayer client(game, u"Maren Tal", 5);
        const GameInventory & inventory = GameGetInventory(client.player);
        const auto give = [&] {
            return GameGiveItem(client.player, {.def = GAME_ITEM_SWORD,
                                                .upgradeDef = GAME_ITEM_POMMEL,
                                                .customerMark = MARK,
                                                .unlocks = {0, 0, UNLOCK}})
                ->id;
        };
        client.Send(HeroAdd{.hero = HERO});
        client.Send(CharHeroEquip{.agent = heroOf(client), .item = give()});
        client.Send(ItemMoveTo{.item = give(), .bag = inventory.bags[BAG_STORAGE].id, .slot = ITEM_ANY_SLOT});
        game.Leave(&client.player);
        kept = client.character;
    }
    TestPlayer client(game, u"Maren Tal", 5, kept);
    const GameInventory & inventory = GameGetInventory(client.player);
    EXPECT_EQ(std::ranges::count_if(inventory.storage->items, isHis), 1);
    EXPECT_EQ(std::ranges::count_if(inventory.items, GameIsCarried),
              std::ranges::count(inventory.items, 0u, &GameItem::heroId));
    client.Send(CharHeroUnequip{.agent = heroOf(client),
                                .equipSlot = EQUIP_MAIN_HAND,
                                .bag = inventory.bags[0].id,
                                .slot = ITEM_ANY_SLOT});
    EXPECT_EQ(
        std::ranges::count_if(inventory.items,
                              [&](const GameItem & thing) { return GameIsCarried(thing) && isHis(thing); }),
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
    const u32 mercenary = ConstCharMercenaryHero(0);
    const struct {
        u32 def, color, slot;
    } FORMER[] = {{GAME_ITEM_HAMMER, 0, EQUIP_MAIN_HAND}, {GAME_ITEM_PLATE, 0, EQUIP_CHEST}};
    GameSavedItem given = GameToSavedItem({.def = GAME_ITEM_SWORD, .upgradeDef = GAME_ITEM_POMMEL});
    given.slot = EQUIP_MAIN_HAND;
    GameCharacter kept;
    const auto keep = [&](const std::string & savedData, const auto & things) {
        kept.saveData[savedData].assign(reinterpret_cast<const char *>(&things), sizeof(things));
    };
    keep("hero" + std::to_string(HERO), FORMER);
    keep("hero things " + std::to_string(mercenary), given);
    kept.saveData["mercenaries"] = "a";
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", 5, kept);
    GameInventory & inventory = GameGetInventory(client.player);
    for (const auto & piece : FORMER) {
        const GameItem * const worn = inventory.FindEquipped(piece.slot, HERO);
        ASSERT_TRUE(worn) << piece.slot;
        EXPECT_EQ(worn->def, piece.def);
    }
    const GameItem * const held = inventory.FindEquipped(EQUIP_MAIN_HAND, mercenary);
    ASSERT_TRUE(held);
    EXPECT_EQ(held->upgradeDef, u32{GAME_ITEM_POMMEL});
}

TEST(ServerWorld, LeavingCancelsTrade) {
    constexpr u32 GOLD = 100;
    PeerGame game;
    TestPlayer stays(game, u"Maren Tal", 5);
    auto leaves = std::make_unique<TestPlayer>(game, u"Oda Fen", 5);
    const u32 had = GameGetInventory(stays.player).gold;
    stays.Send(TradeRequest{.agent = leaves->player.agentId});
    for (TestPlayer * side : {&stays, leaves.get()}) side->Send(TradeSubmit{.gold = GOLD});
    PassTime(game, 5000);
    for (TestPlayer * side : {&stays, leaves.get()}) side->Send(TradeAccept{});
    leaves.reset();
    PassTime(game, 1000);
    EXPECT_EQ(GameGetInventory(stays.player).gold, had);
}

TEST(ServerWorld, DroppedItemsGetNewIds) {
    constexpr u32 MORE = 20;
    PeerGame game;
    const TestPlayer stays(game, u"Oda Fen", 5);
    GameCharacter kept;
    {
        TestPlayer client(game, u"Maren Tal", 5);
        const GameItem & bow = *GameGiveItem(client.player, {.def = GAME_ITEM_BOW});
        client.Send(ItemDrop{.item = bow.id, .quantity = 1});
        game.Leave(&client.player);
        kept = client.character;
    }
    TestPlayer client(game, u"Maren Tal", 5, kept);
    for (u32 i = 0; i < MORE; ++i) GameGiveItem(client.player, {.def = GAME_ITEM_HOOD});
    for (const auto & [id, agent] : GameGetWorld(*client.player.instance).agents)
        if (agent.type == GAME_AGENT_ITEM)
            EXPECT_FALSE(GameGetInventory(client.player).Find(agent.ownerData));
}

TEST(ServerWorld, WeaponSetsSurviveTravel) {
    constexpr u32 SET = 3;
    PeerGame game;
    GameCharacter kept;
    const auto held = [](TestPlayer & client) {
        std::vector<u32> defs;
        for (const u32 slot : {EQUIP_MAIN_HAND, EQUIP_OFF_HAND}) {
            const GameItem * const item = GameGetInventory(client.player).FindEquipped(slot);
            defs.push_back(item ? item->def : 0);
        }
        return defs;
    };
    const std::vector<u32> armed = {GAME_ITEM_SWORD, GAME_ITEM_SHIELD};
    {
        TestPlayer client(game, u"Maren Tal", 5);
        client.Send(WeaponSetTake{.set = SET});
        for (const u32 def : armed) GameEquip(client.player, GameGiveItem(client.player, {.def = def})->id);
        PassTime(game, 100);
        client.Send(WeaponSetTake{.set = 1});
        EXPECT_NE(held(client), armed);
        game.Leave(&client.player);
        kept = client.character;
    }
    TestPlayer client(game, u"Maren Tal", 6, kept);
    EXPECT_NE(held(client), armed);
    client.Send(WeaponSetTake{.set = SET});
    EXPECT_EQ(held(client), armed);
}

// A character as any server has saved it.
static GameItem & GiveItem(TestPlayer & client, const GameItem & item) {
    return *GameGiveItem(client.player, item);
}
static u32 CountItems(TestPlayer & client, u32 def) {  // in bags, equipped and stored
    u32 count = 0;
    GameInventory & inventory = GameGetInventory(client.player);
    for (const auto * things : {&inventory.items, &inventory.storage->items})
        for (const GameItem & item : *things) count += item.def == def ? item.quantity : 0;
    return count;
}

// Changes of a submitted item cancel its acceptance.
TEST(ServerWorld, ChangedOfferNeedsNewAcceptance) {
    PeerGame game;
    TestPlayer seller(game, u"Maren Tal", 5), buyer(game, u"Oda Fen", 5);
    const u32 sword = GiveItem(seller, {.def = GAME_ITEM_SWORD, .upgradeDef = GAME_ITEM_POMMEL}).id;
    const auto accept = [&](TestPlayer & who) { who.Send(TradeAccept{}), PassTime(game, 1500); };
    const auto hasSword = [&] { return GameGetInventory(seller.player).Find(sword) != nullptr; };
    const auto change = [&](u32 upgrade) {
        GameItem & item = *GameFindItem(seller.player, sword);
        item.upgradeDef = upgrade;
        GameOnItemChanged(seller.player, item);
    };
    seller.Send(TradeRequest{.agent = buyer.player.agentId});
    seller.Send(TradeAddItem{.item = sword, .quantity = 1});
    seller.Send(TradeSubmit{});
    buyer.Send(TradeSubmit{.gold = 100});
    PassTime(game, 1500);
    accept(buyer);
    change(GAME_ITEM_NONE);
    accept(seller);
    EXPECT_TRUE(hasSword()) << "the buyer accepted another item";
    buyer.Send(TradeAccept{});
    change(GAME_ITEM_POMMEL);  // after the second acceptance, before the exchange
    PassTime(game, 1500);
    EXPECT_TRUE(hasSword()) << "trade is cancelled";
}

TEST(ServerWorld, AcceptedOfferCannotChange) {
    constexpr u32 OFFERS_MS = 2500, BEFORE_HE_CHANGES_MS = 700, LONG_MS = 1600;
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", 5);
    PassTime(game, 100);
    client.Say(u"/trade");
    PassTime(game, OFFERS_MS);
    const auto changes = CollectMessages<TradeOfferWithdrawnMsg>(game, client, [&] {
        client.Send(TradeSubmit{});
        PassTime(game, BEFORE_HE_CHANGES_MS);
        client.Send(TradeAccept{});
        PassTime(game, LONG_MS);
    });
    EXPECT_TRUE(changes.empty());
    EXPECT_GT(GameGetInventory(client.player).gold, 1250u) << "already completed";
}

TEST(ServerWorld, TradeCountsFreedSlots) {
    PeerGame game;
    TestPlayer first(game, u"Maren Tal", 5), other(game, u"Oda Fen", 5);
    for (TestPlayer * who : {&first, &other})
        while (GameGiveItem(who->player, {.def = GAME_ITEM_BOW})) {
        }
    const u32 swords = CountItems(first, GAME_ITEM_HAMMER);
    first.Send(TradeRequest{.agent = other.player.agentId});
    for (TestPlayer * who : {&first, &other}) {
        const auto & things = GameGetInventory(who->player).items;
        const u32 def = who == &first ? GAME_ITEM_BOW : GAME_ITEM_HAMMER;
        const auto item = std::ranges::find_if(
            things, [=](const GameItem & item) { return item.def == def && item.bag < BAG_MATERIALS; });
        who->Send(TradeAddItem{.item = item->id, .quantity = 1});
        who->Send(TradeSubmit{});
    }
    PassTime(game, 1500);
    for (TestPlayer * who : {&first, &other}) who->Send(TradeAccept{});
    PassTime(game, 1500);
    EXPECT_EQ(CountItems(first, GAME_ITEM_HAMMER), swords + 1);

    // The bags are full, but the items fit onto stacks.
    const auto bread = [](TestPlayer & who) {
        const auto & things = GameGetInventory(who.player).items;
        return std::ranges::find(things, u32{GAME_ITEM_BREAD}, &GameItem::def)->id;
    };
    const u32 loaves = CountItems(other, GAME_ITEM_BREAD);
    first.Send(TradeRequest{.agent = other.player.agentId});
    first.Send(TradeAddItem{.item = bread(first), .quantity = 1});
    for (TestPlayer * who : {&first, &other}) who->Send(TradeSubmit{});
    PassTime(game, 1500);
    for (TestPlayer * who : {&first, &other}) who->Send(TradeAccept{});
    PassTime(game, 1500);
    EXPECT_EQ(CountItems(other, GAME_ITEM_BREAD), loaves + 1);
}

// Requests that name a hero must not affect the player.
TEST(ServerWorld, HeroRequestsAffectTheHero) {
    constexpr u32 HERO = 1, FIRE_BOLT = 7;
    PeerGame game;
    GameCharacter kept;
    kept.appearance = CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, PROFESSION_STORMCALLER);
    {
        TestPlayer client(game, u"Maren Tal", 5, kept);
        client.Send(HeroAdd{.hero = HERO});
        const u32 heroId = GameGetParty(client.player)->heroes.at(0).agent;
        const u32 attribute = ConstSkillGet(FIRE_BOLT).attribute;
        client.Send(AttribIncrease{.agent = client.player.agentId, .attribute = attribute});
        client.Send(AttribSetAll{.agent = heroId});  // as from a template
        client.Send(AttribDecrease{.agent = heroId, .attribute = attribute});
        EXPECT_EQ(GameFindAttributes(client.GetAgent())->GetRank(attribute), 1u);

        const u32 hood = GiveItem(client, {.def = GAME_ITEM_HOOD}).id,
                  sword = GiveItem(client, {.def = GAME_ITEM_BOW}).id;
        for (const u32 itemId : {hood, sword}) client.Send(CharHeroEquip{.agent = heroId, .item = itemId});
        EXPECT_EQ(GameFindItem(client.player, hood)->heroId, 0u) << "could not be removed again";
        EXPECT_EQ(GameFindItem(client.player, sword)->heroId, HERO);
        client.Send(HeroSetMode{.agent = heroId, .mode = GAME_FOLLOW_AVOID});
        for (const u32 slot : {2u, 3u}) client.Send(HeroToggleSkill{.agent = heroId, .slot = slot});
        client.Send(SkillSetSlot{.agent = heroId, .slot = 3});  // a different skill
        game.Leave(&client.player);
        kept = client.character;
    }
    TestPlayer client(game, u"Maren Tal", 6, kept);
    const u32 heroId = GameGetParty(client.player)->heroes.at(0).agent;
    EXPECT_EQ(GameFindFollower(*client.player.instance, heroId)->mode, GAME_FOLLOW_AVOID);
    EXPECT_EQ(GameFindAgent(*client.player.instance, heroId)->skillBar->disabledSlots, 1u << 2);
    EXPECT_EQ(GameFindAgent(*client.player.instance, heroId)->level, GameGetLevel(client.player));
}

TEST(ServerWorld, PetStrengthFollowsAttribute) {
    constexpr u32 COMPANIONSHIP = 8;
    PeerGame game;
    GameCharacter kept;
    kept.appearance = CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, PROFESSION_THORNWALKER);
    TestPlayer client(game, u"Maren Tal", 6, kept);
    const GameAgent * const pet = FindPet(client);
    ASSERT_TRUE(pet);
    const u32 health = pet->maxHealth;
    const f32 strength = pet->damageFactor;
    for (u32 i = 0; i < 3; ++i)
        client.Send(AttribIncrease{.agent = client.player.agentId, .attribute = COMPANIONSHIP});
    EXPECT_GT(pet->maxHealth, health);
    EXPECT_GT(pet->damageFactor, strength);
}

TEST(ServerWorld, PetFollowsProfession) {
    PeerGame game;
    GameCharacter kept;
    kept.appearance = CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, PROFESSION_LAMPBEARER);
    TestPlayer client(game, u"Maren Tal", 5, kept);
    const auto pets = [&] {
        return std::ranges::count_if(GameGetWorld(*client.player.instance).agents, [&](const auto & entry) {
            return entry.second.controller == &client.player && !entry.second.player;
        });
    };
    for (const auto & [profession, count] :
         {std::pair{PROFESSION_THORNWALKER, 1}, {PROFESSION_THORNWALKER, 1}, {PROFESSION_STORMCALLER, 0}}) {
        client.Send(LearnSetSecondary{.agent = client.player.agentId, .profession = profession});
        EXPECT_EQ(pets(), count) << profession;
    }
}

TEST(ServerWorld, PetNamesDiffer) {
    PeerGame game;
    GameCharacter kept;
    kept.appearance = CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, PROFESSION_THORNWALKER);
    TestPlayer client(game, u"Maren Tal", 6, kept), other(game, u"Una Fell", 6, kept);
    ASSERT_TRUE(FindPet(client) && FindPet(other));
    EXPECT_NE(FindPet(client)->name, FindPet(other)->name);
}

TEST(ServerWorld, LockedPetAttacksOnlyItsTarget) {
    PeerGame game;
    game.areMonstersPassive = true;
    GameCharacter kept;
    kept.appearance = CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, PROFESSION_THORNWALKER);
    TestPlayer client(game, u"Maren Tal", 6, kept);
    GameInstance & instance = *client.player.instance;
    const GameAgent * const pet = FindPet(client);
    ASSERT_TRUE(pet);
    GameAgent & wolf = AddWolf(client, 400);
    wolf.maxHealth = 100000;
    client.Send(HeroLockTarget{.agent = pet->id, .target = wolf.id});
    client.Send(HeroSetMode{.agent = pet->id, .mode = GAME_FOLLOW_FIGHT});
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
    u32 find = 0;
    const auto lay = [&] {
        game.Run([&] {
            find = GameDropItem(instance, GAME_ITEM_PLANK, GameGetPosition(instance, other.GetAgent()),
                                hunter.player.agentId, hunter.player.agentId);
        });
    };
    lay();
    const auto pickUp = [&] {
        return CollectMessages<ChatNoticeMsg>(game, other, [&] {
            const auto proc = GameFindAgent(instance, find)->onPickUp;
            proc(other.player, *GameFindAgent(instance, find));
        });
    };
    PassTime(game, 30000);
    EXPECT_EQ(pickUp().size(), 1u) << "reason is shown";
    ASSERT_TRUE(GameFindAgent(instance, find));
    PassTime(game, 30200);
    EXPECT_TRUE(pickUp().empty());
    EXPECT_FALSE(GameFindAgent(instance, find));

    lay();
    game.Leave(&hunter.player);
    EXPECT_TRUE(pickUp().empty()) << "returning players are other agents";
    EXPECT_FALSE(GameFindAgent(instance, find));
}

TEST(ServerWorld, MonstersLiveOnBothRiverBanks) {
    constexpr f32 RIVER = -1300;   // its northernmost point
    constexpr f32 TOGETHER = 600;  // monsters this close to each other fight together
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", 6);
    GameInstance & instance = *client.player.instance;
    std::map<f32, u32> near;  // levels by distance
    std::vector<Coord2f> homes;
    u32 behind = 0;
    for (const auto & [id, agent] : GameGetWorld(instance).agents) {
        if (agent.team != GAME_TEAM_MONSTERS || !agent.name.empty()) continue;
        near[GameGetDistance(instance, client.GetAgent(), agent)] = agent.level;
        for (const Coord2f & other : homes)
            EXPECT_GE(std::hypot(other.x - agent.spawnPoint.x, other.y - agent.spawnPoint.y), TOGETHER)
                << agent.level;
        homes.push_back(agent.spawnPoint);
        behind += agent.initialPosition.y > RIVER;
        if (agent.initialPosition.y > RIVER) EXPECT_GT(agent.level, 8u);
    }
    EXPECT_GE(behind, 5u);
    EXPECT_EQ(near.begin()->second, 1u);
}

// The client can tell from the item's data that it cannot be salvaged.
TEST(ServerWorld, HeroArmourCannotBeSalvaged) {
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", 5);
    u32 worn = 0;
    for (const ItemMsg & received :
         CollectMessages<ItemMsg>(game, client, [&] { client.Send(HeroAdd{.hero = 1}); })) {
        const bool isWeapon = ItemCliTypeGetEquipSlot(received.type) <= EQUIP_OFF_HAND;
        EXPECT_EQ(received.formula == ITEM_NO_FORMULA, !isWeapon) << u32{received.type};
        worn += !isWeapon;
    }
    EXPECT_GT(worn, 0u);
}

// The weapon's type determines the animation.
TEST(ServerWorld, NewCharacterHoldsWeaponOfCorrectType) {
    PeerGame game;
    TestPlayer client(game, u"", GAME_CREATION_MAP);
    for (const auto & [profession, weapon] :
         {std::pair{PROFESSION_SHIELDSWORN, ITEM_TYPE_SWORD}, {PROFESSION_KITHSINGER, ITEM_TYPE_STAFF}}) {
        const CreateSetProfession request = {.campaign = 2, .profession = static_cast<u8>(profession)};
        u32 held = ITEM_TYPES;
        for (const ItemMsg & received : CollectMessages<ItemMsg>(game, client, [&] { client.Send(request); }))
            if (ItemCliTypeGetEquipSlot(received.type) == EQUIP_MAIN_HAND) held = received.type;
        EXPECT_EQ(held, weapon);
    }
}

TEST(ServerWorld, QuestDetailsNameTheGiversTown) {
    constexpr u32 TOWN = 5, WILDS = 6, WOLVES = 1, FIRST = 101;
    PeerGame game;
    GameCharacter kept;
    for (const u32 map : {TOWN, WILDS}) {
        TestPlayer client(game, u"Maren Tal", map, kept);
        if (map == TOWN) client.Say(u"/quest 1");
        const auto received = CollectMessages<QuestDetailMsg>(
            game, client, [&] { client.Send(QuestDetailRequest{.quest = FIRST + WOLVES}); });
        ASSERT_EQ(received.size(), 1u);
        EXPECT_EQ(received[0].map, TOWN) << map;
        game.Leave(&client.player);
        kept = client.character;
    }
}

TEST(ServerWorld, CompletedQuestsAreOfferedAgainLater) {
    constexpr u32 TOWN = 5, ASKS = 0;
    PeerGame game;
    GameCharacter kept = {.saveData = {{"quests", ",1,1,3"}}};  // the wolves are already defeated
    for (const bool isBack : {false, true}) {
        TestPlayer client(game, u"Maren Tal", TOWN, kept);
        auto & agents = GameGetWorld(*client.player.instance).agents;
        GameAgent & holt = std::ranges::find_if(agents, [](const auto & entry) {
                               return entry.second.name == u"Warden Holt";
                           })->second;
        u32 marker = ~0u;
        const auto deal = [&] {  // with any NPC
            isBack ? client.Say(u"/quest 2") : game.Run([&] { holt.onTalk(client.player, holt); });
        };
        for (const CharUpdateMsg & received : CollectMessages<CharUpdateMsg>(game, client, deal))
            if (received.kind == CHAR_UPDATE_MARKER && received.agent == holt.id) marker = received.value;
        EXPECT_EQ(marker == ASKS, isBack);
        game.Leave(&client.player);
        kept = client.character;
    }
}

TEST(ServerWorld, PvpCharacterStartsWithoutQuest) {
    constexpr u32 STRANGER = 101;
    PeerGame game;
    TestPlayer first(game, u"Maren Tal", 5), other(game, u"Oda Fen", 5, {.saveData = {{"matches", "1"}}});
    EXPECT_EQ(first.activeQuestId, STRANGER);
    EXPECT_EQ(other.activeQuestId, 0u);
}

TEST(ServerWorld, KillsClearTheArea) {
    constexpr u32 WILDS = 6, SISTERS = 28, MANY = 40;
    PeerGame game;
    game.areMonstersPassive = true;
    TestPlayer client(game, u"Maren Tal", WILDS);
    GameInstance & instance = *client.player.instance;
    const auto shows = [&](ProgressSet set, u32 map, const auto & act) {
        bool isShown = false;
        for (const auto & received : CollectMessages<ProgressSetMsg>(game, client, act))
            if (received.set == set) isShown = received.words.items[map / 32] >> map % 32 & 1;
        return isShown;
    };
    const auto pass = [&] { PassTime(game, 100); };
    EXPECT_FALSE(shows(PROGRESS_PRIMARY, SISTERS, pass));
    GameTeleport(instance, client.GetAgent(), {5376, 2900});
    EXPECT_TRUE(shows(PROGRESS_PRIMARY, SISTERS, pass)) << "standing in front of them";
    const auto fell = [&] { GameDamageOrHeal(instance, AddWolf(client, 100), 1, client.player.agentId); };
    for (u32 i = 1; i <= MANY; ++i) EXPECT_EQ(shows(PROGRESS_CLEARED, WILDS, fell), i == MANY) << i;
}

TEST(ServerWorld, QuestStaysActiveAfterMission) {
    constexpr u32 TOWN = 5, WOLVES = 102;
    PeerGame game;
    GameCharacter kept;
    for (const u32 map : {TOWN, u32{MAP_BREAKWATER}, TOWN}) {
        TestPlayer client(game, u"Maren Tal", map, kept);
        client.Say(u"/quest 1");
        EXPECT_EQ(client.activeQuestId, WOLVES) << map;
        if (map == MAP_BREAKWATER) client.Send(QuestClearActive{});  // selects the mission's objectives
        game.Leave(&client.player);
        kept = client.character;
    }
}

TEST(ServerWorld, CalledValuesMatchTheBars) {
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", 6);
    const auto calls = [&](f32 points) {
        GameAgent & playerAgent = client.GetAgent();
        playerAgent.health = points / static_cast<f32>(playerAgent.maxHealth);
        const auto received = CollectMessages<ChatAgentMsg>(game, client, [&] {
            client.Send(CallTarget{.kind = CHAR_CALL_HEALTH, .agent = playerAgent.id});
        });
        return received.size() == 1 ? std::u16string(received[0].text) : u"";
    };
    EXPECT_EQ(calls(62.6f), calls(62));
    EXPECT_NE(calls(62.6f), calls(63));
    EXPECT_EQ(calls(0.2f), calls(1)) << "alive";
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
    const auto fallen = CollectMessages<ChatAgentMsg>(game, client, [&] {
        client.Send(CallTarget{.kind = CHAR_CALL_DEAD, .agent = client.player.agentId});
    });
    ASSERT_EQ(fallen.size(), 1u);
    EXPECT_EQ(std::u16string_view(fallen[0].text).find(u"Maren"), std::u16string_view::npos)
        << "message begins with the hero's name";
}

TEST(ServerWorld, WeaponCallNamesBothItems) {
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", 6);
    const GameItem spear = *GameGiveItem(client.player, {.def = GAME_ITEM_SPEAR});
    const GameItem shield = *GameGiveItem(client.player, {.def = GAME_ITEM_SHIELD});
    const auto calls = [&](u32 mainHand, u32 offHand) {
        const auto received = CollectMessages<ChatAgentMsg>(
            game, client, [&] { client.Send(CallWeaponSet{.mainHand = mainHand, .offHand = offHand}); });
        return received.empty() ? u"" : std::u16string(received[0].text);
    };
    const auto names = [](const std::u16string & line, const GameItem & item) {
        return line.find(reinterpret_cast<const char16_t *>(GameGetItemName(item))) != line.npos;
    };
    const std::u16string both = calls(spear.id, shield.id);
    EXPECT_TRUE(names(both, spear) && names(both, shield));
    EXPECT_TRUE(names(calls(spear.id, 0), spear));
    EXPECT_EQ(calls(1, 0), u"") << "item is not owned";
}

TEST(ServerWorld, UpkeepCallNamesTheSkill) {
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", 5);
    GameAgent * giver = nullptr;
    for (auto & [id, agent] : GameGetWorld(*client.player.instance).agents)
        if (agent.name == u"Old Temmy Fenn") giver = &agent;
    ASSERT_TRUE(giver);
    const auto says = [&](const auto & act) {
        const auto received = CollectMessages<DialogMsg>(game, client, act);
        return received.empty() ? u"" : std::u16string(received.back().text);
    };
    const std::u16string task = says([&] { giver->onTalk(client.player, *giver); });
    EXPECT_NE(task.find(u"Bram Oddly"), task.npos) << "contact of the first quest";
    const std::u16string usual = says([&] { client.Send(DialogAnswer{.answer = 1}); });
    EXPECT_NE(usual.find(u"This water"), usual.npos) << "after selecting another subject";
}

TEST(ServerWorld, LoneSpeakerIsInformed) {
    constexpr u32 MOOR = 6;
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", MOOR);
    const auto notices = [&] {
        return CollectMessages<ChatNoticeMsg>(game, client, [&] { client.Say(u"!Are you coming?"); }).size();
    };
    EXPECT_EQ(notices(), 1u);
    const TestPlayer friendly(game, u"Oda Fen", MOOR);
    EXPECT_EQ(notices(), 0u);
}

TEST(ServerWorld, ConversationEnds) {
    constexpr u32 LONG_MS = 600000;
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", 5);
    const auto lines = CollectMessages<ChatPlayerMsg>(game, client, [&] { PassTime(game, LONG_MS); });
    ASSERT_FALSE(lines.empty());
    EXPECT_LE(lines.size(), 3u);
}

// Pages of books are only found in chests.
TEST(ServerWorld, ChestItemsComeInTurn) {
    constexpr u32 CHEST = 1, FINDS = 6;
    PeerGame game;
    GameCharacter kept;
    std::set<u32> found;
    for (u32 i = 0; i < FINDS; ++i) {
        TestPlayer client(game, u"Maren Tal", 6, kept);
        auto & agents = GameGetWorld(*client.player.instance).agents;
        const auto chest = std::ranges::find_if(agents, [](const auto & entry) {
            return entry.second.type == GAME_AGENT_GADGET && entry.second.ownerData == CHEST;
        });
        ASSERT_NE(chest, agents.end());
        const auto open = [&] { chest->second.onUse(client.player, chest->second); };
        EXPECT_TRUE(CollectMessages<ChatNoticeMsg>(game, client, open).empty());
        for (const auto & [id, agent] : agents)
            if (agent.type == GAME_AGENT_ITEM) found.insert(agent.ownerData);
        EXPECT_EQ(CollectMessages<ChatNoticeMsg>(game, client, open).size(), 1u)
            << "message about the empty chest";
        game.Leave(&client.player);
        kept = client.character;
    }
    EXPECT_EQ(found.size(), FINDS);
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
    constexpr u32 LONG_MS = 3000, BETWEEN_MS = 300, ARRIVES_MS = 8000;
    GameAgent * lever = nullptr;
    for (auto & [id, agent] : GameGetWorld(*client.player.instance).agents)
        if (agent.name == u"Catapult Lever") lever = &agent;
    ASSERT_TRUE(lever);
    const auto pull = [&] { client.Send(CharUseGadget{.agent = lever->id}); };
    game.areMonstersPassive = true;
    pull();
    PassTime(game, ARRIVES_MS);
    const auto shots = CollectMessages<GadgetProjectileMsg>(game, client, [&] {
        for (u32 ms = 0; ms < LONG_MS; ms += BETWEEN_MS) pull(), PassTime(game, BETWEEN_MS);
    });
    EXPECT_EQ(shots.size(), 2u);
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
        std::vector<u32> acts;
        const auto use = [&] { gadget->onUse(client.player, *gadget); };
        const auto received = CollectMessages<GadgetActionMsg>(game, client, [&] {
            use();
            PassTime(game, 1000);
            use();
            PassTime(game, 20000);
        });
        for (const GadgetActionMsg & act : received)
            if (act.agent == gadget->id) acts.push_back(act.action);
        EXPECT_EQ(acts, (std::vector<u32>{GADGET_ACTIVATE, GADGET_IDLE})) << kind;
    }
}

TEST(ServerWorld, GuildHallShowsItsBanners) {
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", 5);
    const GuildTabard wanted = game.states.Get<GameGuilds>().Find(GAME_FIRST_GUILD_ID)->tabard;
    u32 team = 0;
    const auto arrive = [&](u32 map, u32 district) {
        game.Leave(&client.player);
        game.Enter(&client.player, {.map = map, .district = district});
        game.SendWorld(&client.player);
    };
    for (const auto & msg :
         CollectMessages<TeamPartyMsg>(game, client, [&] { arrive(GAME_HALL_MAP, GAME_FIRST_GUILD_ID); })) {
        EXPECT_TRUE(msg.hasTabard);
        EXPECT_EQ(std::memcmp(&msg.tabard, &wanted, sizeof(wanted)), 0);
        team = msg.team;
    }
    ASSERT_TRUE(team);
    std::set<u32> banners;
    for (const auto & msg :
         CollectMessages<MapPropMsg>(game, client, [&] { arrive(GAME_HALL_MAP, GAME_FIRST_GUILD_ID); }))
        if (msg.action == MAP_PROP_TEAM_COLOR && msg.value == team) banners.insert(msg.prop);
    EXPECT_EQ(banners.size(), ISLE_BANNERS);
    EXPECT_TRUE(CollectMessages<TeamPartyMsg>(game, client, [&] { arrive(5, 1); }).empty());
}
