// What happens in an instance, told to a client that only counts and remembers.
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

// A plain: one can walk everywhere.
bool MapIsOnPath(const MapPos &) { return true; }
void MapQueryPathDir(const MapPos & from, const Coord2f & way, bool, u32, u32 * count, MapPos * points) {
    *count = 1;
    points[0] = {from.x + way.x, from.y + way.y, from.plane};
}
f32 MapQueryPathObstacle(const MapPos &, const Coord2f &, f32, const Rect2f &, Coord2f *, f32 *) {
    return INFINITY;
}

// Whoever has a name and a place. From some steps away one sees the cut, the colour of the legs, and the hat.
TEST(PeerWorld, NoTwoAreDressedAlikeOrHaveTheSameHead) {
    std::map<u32, std::string> heads;  // whose they are, wherever he lives
    for (const MapToFile & place : MAP_TO_FILE) {
        if (std::ranges::count(MAPS_WITHOUT_TRAVEL, place.map) || !GameIsPublicOutpost(place.map)) continue;
        PeerGame game;
        TestPlayer one(game, u"Maren Tal", place.map);
        std::map<u32, u32> appearances;
        for (const CharClassMsg & tell : Hear<CharClassMsg>(game, one, [&] { GameSendClasses(one.player); }))
            appearances[tell.classId] = tell.appearance;
        std::map<std::array<u32, 5>, std::string> dressed;
        for (const auto & [id, agent] : GameGetWorld(*one.player.instance).agents) {
            if (agent.type != GAME_AGENT_CHARACTER || agent.name.empty() || agent.canWander) continue;
            const u32 sex = CharCliAppearanceGetSlot(CHAR_APPEARANCE_SEX, appearances[agent.ownerData]);
            std::array<u32, 5> seen = {0, 0, 0, 0, sex};
            for (const ItemMsg & item :
                 Hear<ItemMsg>(game, one, [&, &who = agent] { GameSendNpcOutfit(one.player, who); })) {
                const u32 slot = ConstCompositeGet(item.file).slot;
                if (slot == CPS_SLOT_TORSO) seen[0] = item.file;
                if (slot == CPS_SLOT_LEGS) seen[1] = item.file, seen[2] = item.color;
                if (slot == CPS_SLOT_HEAD) seen[3] = item.file;
            }
            if (!seen[0]) continue;  // he would go along, and wears what his profession does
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

TEST(PeerWorld, ClientsKnowWhereEverybodyIs) {
    LogCapture lines;
    PeerGame game;
    TestPlayer one(game, u"Maren Tal", 5), other(game, u"Oda Fen", 5);
    TestRandom random;
    for (u32 i = 0; i < 400; ++i) {
        const auto some = [&] { return static_cast<f32>(random.Below(1600)) - 800; };
        TestPlayer & who = random.OneIn(2) ? one : other;
        const u32 kind = random.Below(8);
        if (kind == 0) who.Send(CharMoveTo{.position = {some(), some()}});
        if (kind == 1)
            who.Send(CharMoveDirection{.position = who.Where(who.player.agent),
                                       .direction = {some(), some()},
                                       .moveCode = 1 + random.Below(8)});
        if (kind == 2) who.Send(CharCancelAction{});
        if (kind == 3) who.Send(CharMoveTo{.position = {NAN, some()}});
        if (kind == 4) who.Send(CharFollow{.agent = 1 + random.Below(12)});
        Pass(game, 50 * random.Below(60));
        ASSERT_EQ(one.seen, other.seen);
        for (auto & [id, agent] : GameGetWorld(*one.player.instance).agents) {
            const Coord2f real = GameGetPosition(*one.player.instance, agent);
            for (TestPlayer * visitor : {&one, &other}) {
                const Coord2f seen = visitor->Where(id);
                ASSERT_LT(std::hypot(real.x - seen.x, real.y - seen.y), 1) << id << " in step " << i;
            }
        }
    }
    EXPECT_EQ(lines.Take(), "");      // no agent was out of his place
    EXPECT_GT(one.seen.size(), 10u);  // townsfolk, and somebody whom nobody plays
}

TEST(PeerWorld, WelcomesWhoIsNew) {
    PeerGame game;
    GameCharacter kept = {.name = u"Maren Tal"};
    for (const bool isNew : {true, false}) {
        const auto visitor = Come(game, kept, 5);
        EXPECT_EQ(visitor->Reads(u"Find Bram Oddly"), isNew);
        kept = visitor->Leave();
    }
}

TEST(PeerWorld, PartiesFindEachOtherAgain) {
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
    Travel(game, *GameGetParty(leader->player), WILDS);
    comes(member, WILDS, TOWN);
    const u32 parties = member->parties;
    comes(leader, WILDS, TOWN);
    are(2);
    EXPECT_EQ(member->mates, (std::vector<u32>{leader->player.number, member->player.number}));
    EXPECT_EQ(member->parties, parties) << "the same party: his window stays as it is";
    comes(leader, WILDS, WILDS);
    are(2);
    comes(member, TOWN, WILDS);
    EXPECT_EQ(GameGetParty(member->player)->players.size(), 1u) << "she has gone home alone";
    are(1);
    Travel(game, *GameGetParty(leader->player), TOWN);
    EXPECT_EQ(GameFindDepartedGroup(game, leader->character)->place.map, TOWN);
    EXPECT_FALSE(GameFindDepartedGroup(game, member->character));
}

TEST(PeerWorld, NobodyComesBackToWhereNoFloorIsAnyMore) {
    constexpr Coord2f BEHIND_THE_END = {14900, 0};
    GameSetMapFolder("build/release/topics/prepared");
    const Coord2f start = GameGetSpawn(6, 0).point;
    for (const Coord2f & last : {BEHIND_THE_END, Coord2f{start.x, start.y + 300}}) {
        PeerGame game;
        GameCharacter kept;
        {
            TestPlayer visitor(game, u"Maren Tal", 6);
            GameTeleport(*visitor.player.instance, visitor.Own(), {last.x, last.y});
            game.Leave(&visitor.player);
            kept = visitor.character;
        }
        TestPlayer visitor(game, u"Maren Tal", 6, kept, 6);
        const Coord2f here = GameGetPosition(*visitor.player.instance, visitor.Own());
        const Coord2f & wanted = last == BEHIND_THE_END ? start : last;
        EXPECT_LT(std::hypot(here.x - wanted.x, here.y - wanted.y), 150);
    }
    GameSetMapFolder("");
}

TEST(PeerWorld, WhoTalksWalksThereFirst) {
    PeerGame game;
    TestPlayer visitor(game, u"Maren Tal", 5);
    u32 talks = 0;
    GameAgent & keeper =
        GameAddAgent(*visitor.player.instance, GameMakeNpc(CLASS_MERCHANT, u"Dorrin Vail", {600, 0}));
    keeper.onTalk = [&](GamePlayer & player, GameAgent & self) {
        ++talks;
        GameRemoveAgent(*player.instance, self.id);
    };
    visitor.Send(CharTalk{.agent = keeper.id});
    Pass(game, 1000);
    EXPECT_EQ(talks, 0u);
    Pass(game, 5000);
    EXPECT_EQ(talks, 1u);
    EXPECT_GT(visitor.Where(visitor.player.agent).x, 400);
}

TEST(PeerWorld, WhoIsSpokenToLooksAtHimUnlessHeSits) {
    for (const bool sits : {false, true}) {
        PeerGame game;
        TestPlayer visitor(game, u"Maren Tal", 5);
        GameInstance & here = *visitor.player.instance;
        GameAgent person = GameMakeNpc(CLASS_MERCHANT, u"Dorrin Vail", {600, 0});
        if (sits) person.status |= CHAR_STATUS_SITTING;
        person.onTalk = [](GamePlayer &, GameAgent &) {};
        GameAgent & keeper = GameAddAgent(here, std::move(person));
        GameTurnToward(here, keeper, {900, 0});
        visitor.Send(CharTalk{.agent = keeper.id});
        Pass(game, 8000);
        const PropContextScope scope(GameGetWorld(here).context);
        AgentAddMsg now;
        ASSERT_TRUE(AgentGetState(keeper.id, &now));
        EXPECT_EQ(now.direction.x < 0, !sits);
    }
}

TEST(PeerWorld, ASceneInATownHoldsUpNobody) {
    PeerGame game;
    TestPlayer teller(game, u"Maren Tal", 5);
    teller.Say(u"/scene");
    TestPlayer visitor(game, u"Oda Fen", 5);
    u32 talks = 0;
    GameAgent & keeper =
        GameAddAgent(*visitor.player.instance, GameMakeNpc(CLASS_MERCHANT, u"Dorrin Vail", {300, 0}));
    keeper.onTalk = [&](GamePlayer &, GameAgent &) { ++talks; };
    visitor.Send(CharTalk{.agent = keeper.id});
    Pass(game, 5000);
    EXPECT_EQ(talks, 1u);
}

// They would look like one.
TEST(PeerWorld, FriendsWhoDoTheSameStandSideBySide) {
    enum Deed : u32 {
        TALKS,
        FIGHTS,
        FOLLOWS,
        DEEDS,
    };
    for (u32 deed = 0; deed < DEEDS; ++deed) {
        PeerGame game;
        game.areMonstersPassive = true;
        TestPlayer one(game, u"Maren Tal", 6), other(game, u"Oda Fen", 6), leader(game, u"Ilmar", 6);
        GameInstance & here = *one.player.instance;
        const Coord2f start = GameGetPosition(here, one.Own());
        GameTeleport(here, other.Own(), {start.x, start.y});
        u32 talks = 0;
        GameAgent & keeper =
            GameAddAgent(here, GameMakeNpc(CLASS_MERCHANT, u"Dorrin Vail", {start.x + 600, start.y}));
        keeper.onTalk = [&](GamePlayer &, GameAgent &) { ++talks; };
        GameAgent & wolf = AddWolf(one, -600);
        wolf.maxHealth = 1000000;
        GameTeleport(here, leader.Own(), {start.x, start.y + 600});
        for (TestPlayer * who : {&one, &other}) {
            if (deed == TALKS) who->Send(CharTalk{.agent = keeper.id});
            if (deed == FIGHTS) who->Send(CharAttack{.agent = wolf.id});
            if (deed == FOLLOWS) who->Send(CharFollow{.agent = leader.player.agent});
        }
        Pass(game, 6000);
        EXPECT_GT(GameGetDistance(here, one.Own(), other.Own()), 40) << deed;
        EXPECT_FALSE(GameIsWalking(here, one.Own()) || GameIsWalking(here, other.Own())) << deed;
        EXPECT_EQ(talks, deed == TALKS ? 2u : 0u);
        EXPECT_EQ(wolf.health < 1, deed == FIGHTS);
    }
}

TEST(PeerWorld, WhoComesBackLooksWhereHeLooked) {
    PeerGame game;
    GameCharacter kept;
    {
        TestPlayer visitor(game, u"Maren Tal", 6);
        const Coord2f at = GameGetPosition(*visitor.player.instance, visitor.Own());
        visitor.Send(CharMoveTo{.position = {at.x - 300, at.y}});
        Pass(game, 3000);
        game.Leave(&visitor.player);
        kept = visitor.character;
    }
    TestPlayer visitor(game, u"Maren Tal", 6, kept, 6);
    const PropContextScope scope(GameGetWorld(*visitor.player.instance).context);
    AgentAddMsg now;
    ASSERT_TRUE(AgentGetState(visitor.player.agent, &now));
    EXPECT_LT(now.direction.x, -0.9f);
}

static GameAgent & AddCompanion(TestPlayer & visitor) {
    return GameAddFollower(visitor.player, GameMakeNpc(CLASS_GUARD, u"Alden Frew", {}));
}
static const GameAgent * FindPet(TestPlayer & visitor) {
    for (const auto & [id, agent] : GameGetWorld(*visitor.player.instance).agents)
        if (agent.controller == &visitor.player && !agent.player) return &agent;
    return nullptr;
}

TEST(PeerWorld, CompanionsMakeRoomForWhomTheyFollow) {
    constexpr u32 COMPANIONS = 3, FAR = 600;
    PeerGame game;
    game.areMonstersPassive = true;
    TestPlayer visitor(game, u"Maren Tal", 6);
    GameInstance & here = *visitor.player.instance;
    for (u32 i = 0; i < COMPANIONS; ++i) AddCompanion(visitor);
    Pass(game, 2000);
    const Coord2f start = GameGetPosition(here, visitor.Own());
    const GameAgent & keeper =
        GameAddAgent(here, GameMakeNpc(CLASS_MERCHANT, u"Dorrin Vail", {start.x + FAR, start.y}));
    visitor.Send(CharTalk{.agent = keeper.id});
    f32 aside = 0;
    for (u32 ms = 0; ms < 5000; ms += 50) {
        game.Tick(50);
        aside = std::max(aside, std::fabs(GameGetPosition(here, visitor.Own()).y - start.y));
    }
    EXPECT_LT(aside, 5) << "he goes straight on";
    EXPECT_LT(GameGetDistance(here, visitor.Own(), keeper), 200);
}

// Where he stops, and also where one of them has stood.
TEST(PeerWorld, CompanionsStandBesideEachOther) {
    constexpr u32 COMPANIONS = 4;
    constexpr f32 FAR = 1000, WIDE = 40;
    PeerGame game;
    game.areMonstersPassive = true;
    TestPlayer visitor(game, u"Maren Tal", 6);
    GameInstance & here = *visitor.player.instance;
    std::vector<const GameAgent *> all = {&visitor.Own()};
    for (u32 i = 0; i < COMPANIONS; ++i) all.push_back(&AddCompanion(visitor));
    Coord2f to = GameGetPosition(here, visitor.Own());
    to.x -= FAR;
    for (u32 stop = 0; stop < 2; ++stop) {
        visitor.Send(CharMoveTo{.position = to});
        Pass(game, 10000);
        for (const GameAgent * one : all)
            for (const GameAgent * other : all)
                if (one->id < other->id)
                    EXPECT_GT(GameGetDistance(here, *one, *other), WIDE) << stop << one->id << other->id;
        to = GameGetPosition(here, *all.back());
    }
}

// While one runs they do not stop and set out again; where one stops, nobody is hidden in anybody.
TEST(PeerWorld, CompanionsKeepPaceAndStandApart) {
    constexpr u32 FAR = 3000;
    PeerGame game;
    game.areMonstersPassive = true;
    GameCharacter archer = {.name = u"Maren Tal"};
    archer.appearance = CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, PROFESSION_THORNWALKER);
    TestPlayer visitor(game, u"Maren Tal", 6, archer), mate(game, u"Oda Fen", 6);
    GameInstance & here = *visitor.player.instance;
    const GameAgent * const pet = FindPet(visitor);
    ASSERT_TRUE(pet);
    const Coord2f start = GameGetPosition(here, visitor.Own());
    mate.Send(CharFollow{.agent = visitor.player.agent});
    visitor.Send(CharMoveTo{.position = {start.x - FAR, start.y}});
    Pass(game, 2000);
    u32 rests = 0;
    for (u32 ms = 0; ms < 8000; ms += 50) {
        game.Tick(50);
        rests += !GameIsWalking(here, *pet);
    }
    EXPECT_EQ(rests, 0u);
    Pass(game, 6000);
    EXPECT_GT(GameGetDistance(here, *pet, mate.Own()), 30);
}

TEST(PeerWorld, WhoWasOnABridgeComesBackOntoIt) {
    PeerGame game;
    GameCharacter kept;
    {
        TestPlayer visitor(game, u"Maren Tal", 6);
        GameTeleport(*visitor.player.instance, visitor.Own(), {0, -2000, 1});
        game.Leave(&visitor.player);
        kept = visitor.character;
    }
    TestPlayer visitor(game, u"Maren Tal", 6, kept, 6);
    const MapPos at = GameGetMapPos(*visitor.player.instance, visitor.Own());
    EXPECT_EQ(at.y, -2000);
    EXPECT_EQ(at.plane, 1u);
}

TEST(PeerWorld, GesturesAreSeenByWhoeverIsThere) {
    PeerGame game;
    TestPlayer one(game, u"Maren Tal", 5), other(game, u"Oda Fen", 5);
    GameInstance & here = *one.player.instance;
    const auto hears = [](TestPlayer & who, u32 kind) {
        return std::ranges::count(std::exchange(who.updates, {}), kind) != 0;
    };
    const Coord2f at = GameGetPosition(here, other.Own());
    GameTeleport(here, one.Own(), {at.x + 60, at.y});
    one.Send(CharFollow{.agent = other.player.agent});
    Pass(game, 1000);
    one.Say(u"/wave");
    EXPECT_TRUE(hears(other, CHAR_UPDATE_EMOTE)) << "also by whom he has gone to";
    one.Send(CharTurn{.angle = 1.5f, .rate = 1});
    Pass(game, 2000);
    AgentAddMsg now;
    {
        const PropContextScope scope(GameGetWorld(here).context);
        AgentGetState(one.player.agent, &now);
    }
    EXPECT_NEAR(std::atan2(now.direction.y, now.direction.x), 1.5f, 0.1f) << "he may look away from him";

    one.Say(u"/dance");
    EXPECT_TRUE(hears(other, CHAR_UPDATE_EMOTE_LOOPED));
    Pass(game, 10000);
    one.Send(MapPartyFlag{.point = at});  // where others are to wait
    TestPlayer late(game, u"Tilda Roe", 5);
    EXPECT_TRUE(hears(late, CHAR_UPDATE_EMOTE_LOOPED)) << "he dances still";
    Pass(game, 1000);
    one.Send(CharMoveTo{.position = {at.x + 200, at.y}});
    Pass(game, 2000);
    TestPlayer later(game, u"Hob Marrin", 5);
    EXPECT_FALSE(hears(later, CHAR_UPDATE_EMOTE_LOOPED));
}

TEST(PeerWorld, WhoComesLaterFindsTheNight) {
    PeerGame game;
    TestPlayer one(game, u"Maren Tal", 5), late(game, u"Tilda Roe", 5);
    const auto comesBack = [&] {
        return Hear<MapWeatherMsg>(game, late, [&] {
            game.Leave(&late.player);
            game.Enter(&late.player, {.map = 5});
            game.Show(&late.player);
        });
    };
    EXPECT_TRUE(comesBack().empty());
    one.Say(u"/dusk");
    EXPECT_FALSE(comesBack().empty());
}

TEST(PeerWorld, GoldLiesWhereItIsDropped) {
    PeerGame game;
    TestPlayer visitor(game, u"Maren Tal", 5), finder(game, u"Oda Fen", 5);
    GameInventory & has = GameGetInventory(visitor.player);
    const u32 had = has.gold, others = GameGetInventory(finder.player).gold;
    const auto before = visitor.seen;
    for (const u32 gold : {0u, had + 1, ~0u}) visitor.Send(ItemDropGold{.gold = gold});
    EXPECT_EQ(has.gold, had);
    EXPECT_EQ(visitor.seen, before);
    visitor.Send(ItemDropGold{.gold = had});
    EXPECT_EQ(has.gold, 0u);
    ASSERT_EQ(visitor.seen.size(), before.size() + 1);
    u32 coins = 0;
    for (const u32 id : visitor.seen)
        if (!before.contains(id)) coins = id;
    for (TestPlayer * who : {&finder, &visitor}) who->Send(CharPickUp{.agent = coins});
    Pass(game, 10000);
    EXPECT_FALSE(visitor.seen.contains(coins));
    EXPECT_EQ(has.gold + GameGetInventory(finder.player).gold, had + others);
}

TEST(PeerWorld, APotOfFireGoesIntoTheCatapult) {
    constexpr u32 CATAPULT = 4, POTS = 2;
    PeerGame game;
    TestPlayer visitor(game, u"Maren Tal", 6);
    GameInstance & here = *visitor.player.instance;
    GameInventory & has = GameGetInventory(visitor.player);
    const std::string command = "/item " + std::to_string(GAME_ITEM_FIRE_POT) + " " + std::to_string(POTS);
    visitor.Say(std::u16string(command.begin(), command.end()).c_str());
    const GameItem & pot = has.things.back();
    ASSERT_EQ(pot.quantity, POTS);
    const GameAgent * catapult = nullptr;
    for (const auto & [id, agent] : GameGetWorld(here).agents)
        if (agent.type == GAME_AGENT_GADGET && agent.ownerData == CATAPULT) catapult = &agent;
    ASSERT_TRUE(catapult);
    const Coord2f at = catapult->spawnPoint;
    const u32 beast = GameAddAgent(here, GameMakeMonster(CLASS_WOLF, {at.x, at.y + 20})).id;
    const auto drop = [&](u32 item) { visitor.Send(ItemDropOnAgent{.agent = catapult->id, .value = item}); };
    drop(pot.id);
    EXPECT_EQ(pot.quantity, POTS) << "from far away";
    GameTeleport(here, visitor.Own(), {at.x + 90, at.y});
    drop(has.things.front().id);
    drop(4711);
    EXPECT_EQ(GameFindAgent(here, beast)->health, 1);
    const auto shots = Hear<GadgetProjectileMsg>(game, visitor, [&] { drop(pot.id); });
    EXPECT_EQ(pot.quantity, POTS - 1);
    EXPECT_EQ(GameFindAgent(here, beast)->health, 1) << "it still flies";
    Pass(game, 2100);
    EXPECT_LT(GameFindAgent(here, beast)->health, 1);
    ASSERT_EQ(shots.size(), 1u);
    EXPECT_EQ(shots[0].effect, GAME_EFFECT_FIREBALL) << "a stone flew in its place";
}

TEST(PeerWorld, IsWhereverOneComesFrom) {
    for (const MapToFile & to : MAP_TO_FILE)
        for (const MapToFile & from : MAP_TO_FILE) {
            const Coord2f at = GameGetSpawn(to.map, from.map).point;
            EXPECT_LT(std::hypot(at.x, at.y), 12000) << from.map << " to " << to.map;
            for (const GamePortal & portal : GameGetMap(to.map).portals)  // he does not go back at once
                EXPECT_GT(std::hypot(at.x - portal.point.x, at.y - portal.point.y), portal.radius)
                    << from.map << " to " << to.map;
        }
    // Who runs out of the town's gate only roughly along the road comes to its end all the same.
    const GamePortal & road = GameGetMap(5).portals.at(0);
    constexpr Coord2f GATEWAY = {0, 1320};
    for (const f32 turn : {-0.2f, 0.2f}) {
        const f32 x = road.point.x - GATEWAY.x, y = road.point.y - GATEWAY.y;
        EXPECT_LT(std::fabs(x * std::cos(turn) - y * std::sin(turn)), road.radius);
    }
}

// A hero's, and what lies in the storage: they keep it from map to map.
TEST(PeerWorld, ThingsStayAsTheyAreWhoeverHasThem) {
    constexpr u32 HERO = 1;
    constexpr u8 MARK = 9;
    constexpr u16 UNLOCK = 7;
    PeerGame game;
    GameCharacter kept;
    const auto isHis = [](const GameItem & thing) {
        return thing.def == GAME_ITEM_SWORD && thing.upgrade == GAME_ITEM_POMMEL && thing.owner == MARK &&
               thing.unlocks[2] == UNLOCK;
    };
    const auto heroOf = [](TestPlayer & visitor) { return GameGetParty(visitor.player)->heroes.at(0).agent; };
    {
        TestPlayer visitor(game, u"Maren Tal", 5);
        const GameInventory & has = GameGetInventory(visitor.player);
        const auto give = [&] {
            return GameGiveItem(visitor.player, {.def = GAME_ITEM_SWORD,
                                                 .upgrade = GAME_ITEM_POMMEL,
                                                 .owner = MARK,
                                                 .unlocks = {0, 0, UNLOCK}})
                ->id;
        };
        visitor.Send(HeroAdd{.hero = HERO});
        visitor.Send(CharHeroEquip{.agent = heroOf(visitor), .item = give()});
        visitor.Send(ItemMoveTo{.item = give(), .bag = has.bags[BAG_STORAGE].id, .slot = ITEM_ANY_SLOT});
        game.Leave(&visitor.player);
        kept = visitor.character;
    }
    TestPlayer visitor(game, u"Maren Tal", 5, kept);
    const GameInventory & has = GameGetInventory(visitor.player);
    EXPECT_EQ(std::ranges::count_if(has.storage->things, isHis), 1);
    EXPECT_EQ(std::ranges::count_if(has.things, GameIsCarried),
              std::ranges::count(has.things, 0u, &GameItem::hero));
    visitor.Send(CharHeroUnequip{.agent = heroOf(visitor),
                                 .equipSlot = EQUIP_MAIN_HAND,
                                 .bag = has.bags[0].id,
                                 .slot = ITEM_ANY_SLOT});
    EXPECT_EQ(std::ranges::count_if(
                  has.things, [&](const GameItem & thing) { return GameIsCarried(thing) && isHis(thing); }),
              1);

    for (const GameItem & thing : has.things)  // what is bought or found comes into his bags
        if (thing.def == GAME_ITEM_IRON && thing.bag == BAG_BACKPACK) {
            GameTakeItem(visitor.player, thing.id, thing.quantity);
            break;
        }
    EXPECT_EQ(GameGiveItem(visitor.player, {.def = GAME_ITEM_IRON})->bag, u32{BAG_BACKPACK});
}

// Older servers kept them under other names, and mercenaries without the number of their registration.
TEST(PeerWorld, HeroesOfFormerCharactersHaveTheirThings) {
    constexpr u32 HERO = 1;
    const u32 mercenary = ConstCharMercenaryHero(0);
    const struct {
        u32 def, color, slot;
    } FORMER[] = {{GAME_ITEM_HAMMER, 0, EQUIP_MAIN_HAND}, {GAME_ITEM_PLATE, 0, EQUIP_CHEST}};
    GameSavedItem given = GameToSavedItem({.def = GAME_ITEM_SWORD, .upgrade = GAME_ITEM_POMMEL});
    given.place = EQUIP_MAIN_HAND;
    GameCharacter kept;
    const auto keep = [&](const std::string & block, const auto & things) {
        kept.saveData[block].assign(reinterpret_cast<const char *>(&things), sizeof(things));
    };
    keep("hero" + std::to_string(HERO), FORMER);
    keep("hero things " + std::to_string(mercenary), given);
    kept.saveData["mercenaries"] = "a";
    PeerGame game;
    TestPlayer visitor(game, u"Maren Tal", 5, kept);
    GameInventory & has = GameGetInventory(visitor.player);
    for (const auto & piece : FORMER) {
        const GameItem * const worn = has.Worn(piece.slot, HERO);
        ASSERT_TRUE(worn) << piece.slot;
        EXPECT_EQ(worn->def, piece.def);
    }
    const GameItem * const held = has.Worn(EQUIP_MAIN_HAND, mercenary);
    ASSERT_TRUE(held);
    EXPECT_EQ(held->upgrade, u32{GAME_ITEM_POMMEL});
}

TEST(PeerWorld, WhoLeavesInTheMiddleOfATradeHasGivenNothing) {
    constexpr u32 GOLD = 100;
    PeerGame game;
    TestPlayer stays(game, u"Maren Tal", 5);
    auto leaves = std::make_unique<TestPlayer>(game, u"Oda Fen", 5);
    const u32 had = GameGetInventory(stays.player).gold;
    stays.Send(TradeRequest{.agent = leaves->player.agent});
    for (TestPlayer * side : {&stays, leaves.get()}) side->Send(TradeSubmit{.gold = GOLD});
    Pass(game, 5000);
    for (TestPlayer * side : {&stays, leaves.get()}) side->Send(TradeAccept{});
    leaves.reset();
    Pass(game, 1000);
    EXPECT_EQ(GameGetInventory(stays.player).gold, had);
}

TEST(PeerWorld, WhatIsDroppedIsNotTakenForAnythingElse) {
    constexpr u32 MORE = 20;
    PeerGame game;
    const TestPlayer stays(game, u"Oda Fen", 5);
    GameCharacter kept;
    {
        TestPlayer visitor(game, u"Maren Tal", 5);
        const GameItem & bow = *GameGiveItem(visitor.player, {.def = GAME_ITEM_BOW});
        visitor.Send(ItemDrop{.item = bow.id, .quantity = 1});
        game.Leave(&visitor.player);
        kept = visitor.character;
    }
    TestPlayer visitor(game, u"Maren Tal", 5, kept);
    for (u32 i = 0; i < MORE; ++i) GameGiveItem(visitor.player, {.def = GAME_ITEM_HOOD});
    for (const auto & [id, agent] : GameGetWorld(*visitor.player.instance).agents)
        if (agent.type == GAME_AGENT_ITEM)
            EXPECT_FALSE(GameGetInventory(visitor.player).Find(agent.ownerData));
}

TEST(PeerWorld, WeaponSetsTravelAsTheyAre) {
    constexpr u32 SET = 3;
    PeerGame game;
    GameCharacter kept;
    const auto held = [](TestPlayer & visitor) {
        std::vector<u32> defs;
        for (const u32 slot : {EQUIP_MAIN_HAND, EQUIP_OFF_HAND}) {
            const GameItem * const thing = GameGetInventory(visitor.player).Worn(slot);
            defs.push_back(thing ? thing->def : 0);
        }
        return defs;
    };
    const std::vector<u32> armed = {GAME_ITEM_SWORD, GAME_ITEM_SHIELD};
    {
        TestPlayer visitor(game, u"Maren Tal", 5);
        visitor.Send(WeaponSetTake{.set = SET});
        for (const u32 def : armed) GameEquip(visitor.player, GameGiveItem(visitor.player, {.def = def})->id);
        Pass(game, 100);
        visitor.Send(WeaponSetTake{.set = 1});
        EXPECT_NE(held(visitor), armed);
        game.Leave(&visitor.player);
        kept = visitor.character;
    }
    TestPlayer visitor(game, u"Maren Tal", 6, kept);
    EXPECT_NE(held(visitor), armed);
    visitor.Send(WeaponSetTake{.set = SET});
    EXPECT_EQ(held(visitor), armed);
}

// A character of an account, on any servers.
static GameItem & Take(TestPlayer & visitor, const GameItem & thing) {
    return *GameGiveItem(visitor.player, thing);
}
static u32 CountOf(TestPlayer & visitor, u32 def) {  // carried, worn and stored
    u32 count = 0;
    GameInventory & has = GameGetInventory(visitor.player);
    for (const auto * things : {&has.things, &has.storage->things})
        for (const GameItem & thing : *things) count += thing.def == def ? thing.quantity : 0;
    return count;
}

// What is submitted is what is handed over, whatever its owner does to it meanwhile.
TEST(PeerWorld, NobodyPaysForWhatHeHasNotSeen) {
    PeerGame game;
    TestPlayer seller(game, u"Maren Tal", 5), buyer(game, u"Oda Fen", 5);
    const u32 sword = Take(seller, {.def = GAME_ITEM_SWORD, .upgrade = GAME_ITEM_POMMEL}).id;
    const auto accept = [&](TestPlayer & who) { who.Send(TradeAccept{}), Pass(game, 1500); };
    const auto hasSword = [&] { return GameGetInventory(seller.player).Find(sword) != nullptr; };
    const auto change = [&](u32 upgrade) {
        GameItem & thing = *GameFindItem(seller.player, sword);
        thing.upgrade = upgrade;
        GameOnItemChanged(seller.player, thing);
    };
    seller.Send(TradeRequest{.agent = buyer.player.agent});
    seller.Send(TradeAddItem{.item = sword, .quantity = 1});
    seller.Send(TradeSubmit{});
    buyer.Send(TradeSubmit{.gold = 100});
    Pass(game, 1500);
    accept(buyer);
    change(GAME_ITEM_NONE);
    accept(seller);
    EXPECT_TRUE(hasSword()) << "the buyer has accepted another one";
    buyer.Send(TradeAccept{});
    change(GAME_ITEM_POMMEL);  // between the second one's word and the exchange
    Pass(game, 1500);
    EXPECT_TRUE(hasSword()) << "the trade is called off";
}

TEST(PeerWorld, WhoHasAcceptedChangesNothingAnyMore) {
    constexpr u32 OFFERS_MS = 2500, BEFORE_HE_CHANGES_MS = 700, LONG_MS = 1600;
    PeerGame game;
    TestPlayer visitor(game, u"Maren Tal", 5);
    Pass(game, 100);
    visitor.Say(u"/trade");
    Pass(game, OFFERS_MS);
    const auto changes = Hear<TradeOfferWithdrawnMsg>(game, visitor, [&] {
        visitor.Send(TradeSubmit{});
        Pass(game, BEFORE_HE_CHANGES_MS);
        visitor.Send(TradeAccept{});
        Pass(game, LONG_MS);
    });
    EXPECT_TRUE(changes.empty());
    EXPECT_GT(GameGetInventory(visitor.player).gold, 1250u) << "it was done";
}

TEST(PeerWorld, ATradeNeedsNoMoreRoomThanItTakes) {
    PeerGame game;
    TestPlayer one(game, u"Maren Tal", 5), other(game, u"Oda Fen", 5);
    for (TestPlayer * who : {&one, &other})
        while (GameGiveItem(who->player, {.def = GAME_ITEM_BOW})) {
        }
    const u32 swords = CountOf(one, GAME_ITEM_HAMMER);
    one.Send(TradeRequest{.agent = other.player.agent});
    for (TestPlayer * who : {&one, &other}) {
        const auto & things = GameGetInventory(who->player).things;
        const u32 def = who == &one ? GAME_ITEM_BOW : GAME_ITEM_HAMMER;
        const auto thing = std::ranges::find_if(
            things, [=](const GameItem & each) { return each.def == def && each.bag < BAG_MATERIALS; });
        who->Send(TradeAddItem{.item = thing->id, .quantity = 1});
        who->Send(TradeSubmit{});
    }
    Pass(game, 1500);
    for (TestPlayer * who : {&one, &other}) who->Send(TradeAccept{});
    Pass(game, 1500);
    EXPECT_EQ(CountOf(one, GAME_ITEM_HAMMER), swords + 1);

    // Their bags are full: what he has some of already lies with it.
    const auto bread = [](TestPlayer & who) {
        const auto & things = GameGetInventory(who.player).things;
        return std::ranges::find(things, u32{GAME_ITEM_BREAD}, &GameItem::def)->id;
    };
    const u32 loaves = CountOf(other, GAME_ITEM_BREAD);
    one.Send(TradeRequest{.agent = other.player.agent});
    one.Send(TradeAddItem{.item = bread(one), .quantity = 1});
    for (TestPlayer * who : {&one, &other}) who->Send(TradeSubmit{});
    Pass(game, 1500);
    for (TestPlayer * who : {&one, &other}) who->Send(TradeAccept{});
    Pass(game, 1500);
    EXPECT_EQ(CountOf(other, GAME_ITEM_BREAD), loaves + 1);
}

// What a request names is his hero: his own things and attributes are not meant.
TEST(PeerWorld, HeroesAreMeantWhereTheyAreNamed) {
    constexpr u32 HERO = 1, FIRE_BOLT = 7;
    PeerGame game;
    GameCharacter kept;
    kept.appearance = CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, PROFESSION_STORMCALLER);
    {
        TestPlayer visitor(game, u"Maren Tal", 5, kept);
        visitor.Send(HeroAdd{.hero = HERO});
        const u32 hero = GameGetParty(visitor.player)->heroes.at(0).agent;
        const u32 attribute = ConstSkillGet(FIRE_BOLT).attribute;
        visitor.Send(AttribIncrease{.agent = visitor.player.agent, .attribute = attribute});
        visitor.Send(AttribSetAll{.agent = hero});  // as a template saved from one has it
        visitor.Send(AttribDecrease{.agent = hero, .attribute = attribute});
        EXPECT_EQ(GameFindAttributes(visitor.Own())->GetRank(attribute), 1u);

        const u32 hood = Take(visitor, {.def = GAME_ITEM_HOOD}).id,
                  sword = Take(visitor, {.def = GAME_ITEM_BOW}).id;
        for (const u32 item : {hood, sword}) visitor.Send(CharHeroEquip{.agent = hero, .item = item});
        EXPECT_EQ(GameFindItem(visitor.player, hood)->hero, 0u) << "nobody could take it off him again";
        EXPECT_EQ(GameFindItem(visitor.player, sword)->hero, HERO);
        visitor.Send(HeroSetMode{.agent = hero, .mode = GAME_FOLLOW_AVOID});
        for (const u32 slot : {2u, 3u}) visitor.Send(HeroToggleSkill{.agent = hero, .slot = slot});
        visitor.Send(SkillSetSlot{.agent = hero, .slot = 3});  // the next one there is another one
        game.Leave(&visitor.player);
        kept = visitor.character;
    }
    TestPlayer visitor(game, u"Maren Tal", 6, kept);
    const u32 hero = GameGetParty(visitor.player)->heroes.at(0).agent;
    EXPECT_EQ(GameFindFollower(*visitor.player.instance, hero)->mode, GAME_FOLLOW_AVOID);
    EXPECT_EQ(GameFindAgent(*visitor.player.instance, hero)->skillBar->disabledSlots, 1u << 2);
    EXPECT_EQ(GameFindAgent(*visitor.player.instance, hero)->level, GameGetLevel(visitor.player));
}

TEST(PeerWorld, APetIsAsStrongAsItsOwnerHasLearned) {
    constexpr u32 COMPANIONSHIP = 8;
    PeerGame game;
    GameCharacter kept;
    kept.appearance = CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, PROFESSION_THORNWALKER);
    TestPlayer visitor(game, u"Maren Tal", 6, kept);
    const GameAgent * const pet = FindPet(visitor);
    ASSERT_TRUE(pet);
    const u32 health = pet->maxHealth;
    const f32 strength = pet->damageFactor;
    for (u32 i = 0; i < 3; ++i)
        visitor.Send(AttribIncrease{.agent = visitor.player.agent, .attribute = COMPANIONSHIP});
    EXPECT_GT(pet->maxHealth, health);
    EXPECT_GT(pet->damageFactor, strength);
}

TEST(PeerWorld, APetComesAndGoesWithWhatHeHasLearned) {
    PeerGame game;
    GameCharacter kept;
    kept.appearance = CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, PROFESSION_LAMPBEARER);
    TestPlayer visitor(game, u"Maren Tal", 5, kept);
    const auto pets = [&] {
        return std::ranges::count_if(GameGetWorld(*visitor.player.instance).agents, [&](const auto & one) {
            return one.second.controller == &visitor.player && !one.second.player;
        });
    };
    for (const auto & [profession, count] :
         {std::pair{PROFESSION_THORNWALKER, 1}, {PROFESSION_THORNWALKER, 1}, {PROFESSION_STORMCALLER, 0}}) {
        visitor.Send(LearnSetSecondary{.agent = visitor.player.agent, .profession = profession});
        EXPECT_EQ(pets(), count) << profession;
    }
}

TEST(PeerWorld, FriendsPetsHaveNamesOfTheirOwn) {
    PeerGame game;
    GameCharacter kept;
    kept.appearance = CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, PROFESSION_THORNWALKER);
    TestPlayer visitor(game, u"Maren Tal", 6, kept), other(game, u"Una Fell", 6, kept);
    ASSERT_TRUE(FindPet(visitor) && FindPet(other));
    EXPECT_NE(FindPet(visitor)->name, FindPet(other)->name);
}

TEST(PeerWorld, APetThatIsSentAtOneFoeAttacksNobodyElse) {
    PeerGame game;
    game.areMonstersPassive = true;
    GameCharacter kept;
    kept.appearance = CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, PROFESSION_THORNWALKER);
    TestPlayer visitor(game, u"Maren Tal", 6, kept);
    GameInstance & here = *visitor.player.instance;
    const GameAgent * const pet = FindPet(visitor);
    ASSERT_TRUE(pet);
    GameAgent & wolf = AddWolf(visitor, 400);
    wolf.maxHealth = 100000;
    visitor.Send(HeroLockTarget{.agent = pet->id, .target = wolf.id});
    visitor.Send(HeroSetMode{.agent = pet->id, .mode = GAME_FOLLOW_FIGHT});
    Pass(game, 1000);
    EXPECT_EQ(pet->order.targetId, wolf.id);
    game.Run([&] { GameKill(here, wolf); });
    const u32 other = AddWolf(visitor, 400).id;
    Pass(game, 2000);
    EXPECT_NE(pet->order.targetId, other);
}

TEST(PeerWorld, AFindIsKeptForWhoHasEarnedIt) {
    PeerGame game;
    TestPlayer hunter(game, u"Maren Tal", 6), other(game, u"Oda Fen", 6);
    GameInstance & here = *hunter.player.instance;
    u32 find = 0;
    const auto lay = [&] {
        game.Run([&] {
            find = GameDropItem(here, GAME_ITEM_PLANK, GameGetPosition(here, other.Own()),
                                hunter.player.agent, hunter.player.agent);
        });
    };
    lay();
    const auto pickUp = [&] {
        return Hear<ChatNoticeMsg>(game, other, [&] {
            const auto proc = GameFindAgent(here, find)->onPickUp;
            proc(other.player, *GameFindAgent(here, find));
        });
    };
    Pass(game, 30000);
    EXPECT_EQ(pickUp().size(), 1u) << "he is told why it stays there";
    ASSERT_TRUE(GameFindAgent(here, find));
    Pass(game, 30200);
    EXPECT_TRUE(pickUp().empty());
    EXPECT_FALSE(GameFindAgent(here, find));

    lay();
    game.Leave(&hunter.player);
    EXPECT_TRUE(pickUp().empty()) << "she could not have it either: she comes back as another agent";
    EXPECT_FALSE(GameFindAgent(here, find));
}

TEST(PeerWorld, BeastsLiveOnBothSidesOfTheRiver) {
    constexpr f32 RIVER = -1300;   // its northernmost bend
    constexpr f32 TOGETHER = 600;  // who attacks one of two has both before him
    PeerGame game;
    TestPlayer visitor(game, u"Maren Tal", 6);
    GameInstance & here = *visitor.player.instance;
    std::map<f32, u32> near;  // their levels
    std::vector<Coord2f> homes;
    u32 behind = 0;
    for (const auto & [id, agent] : GameGetWorld(here).agents) {
        if (agent.team != GAME_TEAM_MONSTERS || !agent.name.empty()) continue;
        near[GameGetDistance(here, visitor.Own(), agent)] = agent.level;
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

// As the client can tell: there is nothing to be had by taking it apart.
TEST(PeerWorld, AHerosArmourIsNotToBeSalvaged) {
    PeerGame game;
    TestPlayer visitor(game, u"Maren Tal", 5);
    u32 worn = 0;
    for (const ItemMsg & told : Hear<ItemMsg>(game, visitor, [&] { visitor.Send(HeroAdd{.hero = 1}); })) {
        const bool isWeapon = ItemCliTypeGetEquipSlot(told.type) <= EQUIP_OFF_HAND;
        EXPECT_EQ(told.formula == ITEM_NO_FORMULA, !isWeapon) << u32{told.type};
        worn += !isWeapon;
    }
    EXPECT_GT(worn, 0u);
}

// By its type he takes up his stance.
TEST(PeerWorld, WhoIsMadeHoldsHisWeaponAsWhatItIs) {
    PeerGame game;
    TestPlayer visitor(game, u"", GAME_CREATION_MAP);
    for (const auto & [profession, weapon] :
         {std::pair{PROFESSION_SHIELDSWORN, ITEM_TYPE_SWORD}, {PROFESSION_KITHSINGER, ITEM_TYPE_STAFF}}) {
        const CreateSetProfession ask = {.campaign = 2, .profession = static_cast<u8>(profession)};
        u32 held = ITEM_TYPES;
        for (const ItemMsg & told : Hear<ItemMsg>(game, visitor, [&] { visitor.Send(ask); }))
            if (ItemCliTypeGetEquipSlot(told.type) == EQUIP_MAIN_HAND) held = told.type;
        EXPECT_EQ(held, weapon);
    }
}

TEST(PeerWorld, AQuestIsFromWhereItsGiverLives) {
    constexpr u32 TOWN = 5, WILDS = 6, WOLVES = 1, FIRST = 101;
    PeerGame game;
    GameCharacter kept;
    for (const u32 map : {TOWN, WILDS}) {
        TestPlayer visitor(game, u"Maren Tal", map, kept);
        if (map == TOWN) visitor.Say(u"/quest 1");
        const auto told = Hear<QuestDetailMsg>(
            game, visitor, [&] { visitor.Send(QuestDetailRequest{.quest = FIRST + WOLVES}); });
        ASSERT_EQ(told.size(), 1u);
        EXPECT_EQ(told[0].map, TOWN) << map;
        game.Leave(&visitor.player);
        kept = visitor.character;
    }
}

TEST(PeerWorld, WhoWasPaidIsAskedAgainWhenHeComesBack) {
    constexpr u32 TOWN = 5, ASKS = 0;
    PeerGame game;
    GameCharacter kept = {.saveData = {{"quests", ",1,1,3"}}};  // three wolves have fallen
    for (const bool isBack : {false, true}) {
        TestPlayer visitor(game, u"Maren Tal", TOWN, kept);
        auto & agents = GameGetWorld(*visitor.player.instance).agents;
        GameAgent & holt = std::ranges::find_if(agents, [](const auto & each) {
                               return each.second.name == u"Warden Holt";
                           })->second;
        u32 marker = ~0u;
        const auto deal = [&] {  // with him, or with somebody else
            isBack ? visitor.Say(u"/quest 2") : game.Run([&] { holt.onTalk(visitor.player, holt); });
        };
        for (const CharUpdateMsg & told : Hear<CharUpdateMsg>(game, visitor, deal))
            if (told.kind == CHAR_UPDATE_MARKER && told.agent == holt.id) marker = told.value;
        EXPECT_EQ(marker == ASKS, isBack);
        game.Leave(&visitor.player);
        kept = visitor.character;
    }
}

TEST(PeerWorld, WhoIsMadeForMatchesFollowsNoStoryteller) {
    constexpr u32 STRANGER = 101;
    PeerGame game;
    TestPlayer one(game, u"Maren Tal", 5), other(game, u"Oda Fen", 5, {.saveData = {{"matches", "1"}}});
    EXPECT_EQ(one.quest, STRANGER);
    EXPECT_EQ(other.quest, 0u);
}

TEST(PeerWorld, HisMapShowsWhatHeHasDoneOutside) {
    constexpr u32 WILDS = 6, SISTERS = 28, MANY = 40;
    PeerGame game;
    game.areMonstersPassive = true;
    TestPlayer visitor(game, u"Maren Tal", WILDS);
    GameInstance & here = *visitor.player.instance;
    const auto shows = [&](ProgressSet set, u32 map, const auto & act) {
        bool isShown = false;
        for (const auto & told : Hear<ProgressSetMsg>(game, visitor, act))
            if (told.set == set) isShown = told.words.items[map / 32] >> map % 32 & 1;
        return isShown;
    };
    const auto pass = [&] { Pass(game, 100); };
    EXPECT_FALSE(shows(PROGRESS_PRIMARY, SISTERS, pass));
    GameTeleport(here, visitor.Own(), {5376, 2900});
    EXPECT_TRUE(shows(PROGRESS_PRIMARY, SISTERS, pass)) << "he stands before them";
    const auto fell = [&] { GameDamageOrHeal(here, AddWolf(visitor, 100), 1, visitor.player.agent); };
    for (u32 i = 1; i <= MANY; ++i) EXPECT_EQ(shows(PROGRESS_CLEARED, WILDS, fell), i == MANY) << i;
}

TEST(PeerWorld, AfterAMissionTheSameQuestShowsTheWay) {
    constexpr u32 TOWN = 5, WOLVES = 102;
    PeerGame game;
    GameCharacter kept;
    for (const u32 map : {TOWN, u32{MAP_BREAKWATER}, TOWN}) {
        TestPlayer visitor(game, u"Maren Tal", map, kept);
        visitor.Say(u"/quest 1");
        EXPECT_EQ(visitor.quest, WOLVES) << map;
        if (map == MAP_BREAKWATER) visitor.Send(QuestClearActive{});  // he looks at its tasks
        game.Leave(&visitor.player);
        kept = visitor.character;
    }
}

TEST(PeerWorld, WhatHeCallsIsWhatHisBarSays) {
    PeerGame game;
    TestPlayer visitor(game, u"Maren Tal", 6);
    const auto calls = [&](f32 points) {
        GameAgent & own = visitor.Own();
        own.health = points / static_cast<f32>(own.maxHealth);
        const auto told = Hear<ChatAgentMsg>(
            game, visitor, [&] { visitor.Send(CallTarget{.kind = CHAR_CALL_HEALTH, .agent = own.id}); });
        return told.size() == 1 ? std::u16string(told[0].text) : u"";
    };
    EXPECT_EQ(calls(62.6f), calls(62));
    EXPECT_NE(calls(62.6f), calls(63));
    EXPECT_EQ(calls(0.2f), calls(1)) << "he is alive";
}

// Else his friends would heal him in place of her.
TEST(PeerWorld, CompanionsCallTheirOwnHealth) {
    constexpr u32 HERO = 1;
    PeerGame game;
    TestPlayer visitor(game, u"Maren Tal", 6, {.saveData = {{"heroes", {'A' + HERO}}}});
    const u32 hero = GameGetHeroAgentId(visitor.player, HERO);
    ASSERT_TRUE(hero);
    const auto told = Hear<ChatAgentMsg>(
        game, visitor, [&] { visitor.Send(CallTarget{.kind = CHAR_CALL_HEALTH, .agent = hero}); });
    ASSERT_EQ(told.size(), 1u);
    EXPECT_EQ(told[0].agent, hero);
    EXPECT_TRUE(TextIsSame(reinterpret_cast<const CodedChar *>(told[0].sender),
                           TextEncode(ConstHeroGet(HERO).nameText)));
    const auto fallen = Hear<ChatAgentMsg>(game, visitor, [&] {
        visitor.Send(CallTarget{.kind = CHAR_CALL_DEAD, .agent = visitor.player.agent});
    });
    ASSERT_EQ(fallen.size(), 1u);
    EXPECT_EQ(std::u16string_view(fallen[0].text).find(u"Maren"), std::u16string_view::npos)
        << "his name stands before it";
}

TEST(PeerWorld, HisFriendsReadWithWhatHeFights) {
    PeerGame game;
    TestPlayer visitor(game, u"Maren Tal", 6);
    const GameItem spear = *GameGiveItem(visitor.player, {.def = GAME_ITEM_SPEAR});
    const GameItem shield = *GameGiveItem(visitor.player, {.def = GAME_ITEM_SHIELD});
    const auto calls = [&](u32 mainHand, u32 offHand) {
        const auto told = Hear<ChatAgentMsg>(
            game, visitor, [&] { visitor.Send(CallWeaponSet{.mainHand = mainHand, .offHand = offHand}); });
        return told.empty() ? u"" : std::u16string(told[0].text);
    };
    const auto names = [](const std::u16string & line, const GameItem & thing) {
        return line.find(reinterpret_cast<const char16_t *>(GameItemName(thing))) != line.npos;
    };
    const std::u16string both = calls(spear.id, shield.id);
    EXPECT_TRUE(names(both, spear) && names(both, shield));
    EXPECT_TRUE(names(calls(spear.id, 0), spear));
    EXPECT_EQ(calls(1, 0), u"") << "he has no such thing";
}

TEST(PeerWorld, WhoWaitsForSomethingSaysForWhat) {
    PeerGame game;
    TestPlayer visitor(game, u"Maren Tal", 5);
    GameAgent * giver = nullptr;
    for (auto & [id, agent] : GameGetWorld(*visitor.player.instance).agents)
        if (agent.name == u"Old Temmy Fenn") giver = &agent;
    ASSERT_TRUE(giver);
    const auto says = [&](const auto & act) {
        const auto told = Hear<DialogMsg>(game, visitor, act);
        return told.empty() ? u"" : std::u16string(told.back().text);
    };
    const std::u16string task = says([&] { giver->onTalk(visitor.player, *giver); });
    EXPECT_NE(task.find(u"Bram Oddly"), task.npos) << "whom a newcomer is to find";
    const std::u16string usual = says([&] { visitor.Send(DialogAnswer{.answer = 1}); });
    EXPECT_NE(usual.find(u"This water"), usual.npos) << "when he asks for something else";
}

TEST(PeerWorld, WhoIsAloneReadsThatNobodyHearsHim) {
    constexpr u32 MOOR = 6;
    PeerGame game;
    TestPlayer visitor(game, u"Maren Tal", MOOR);
    const auto notices = [&] {
        return Hear<ChatNoticeMsg>(game, visitor, [&] { visitor.Say(u"!Are you coming?"); }).size();
    };
    EXPECT_EQ(notices(), 1u);
    const TestPlayer friendly(game, u"Oda Fen", MOOR);
    EXPECT_EQ(notices(), 0u);
}

TEST(PeerWorld, NobodyTalksForEver) {
    constexpr u32 LONG_MS = 600000;
    PeerGame game;
    TestPlayer visitor(game, u"Maren Tal", 5);
    const auto lines = Hear<ChatPlayerMsg>(game, visitor, [&] { Pass(game, LONG_MS); });
    ASSERT_FALSE(lines.empty());
    EXPECT_LE(lines.size(), 3u);
}

// Pages of a book lie in chests alone.
TEST(PeerWorld, AllFindsComeInTheirTurn) {
    constexpr u32 CHEST = 1, FINDS = 6;
    PeerGame game;
    GameCharacter kept;
    std::set<u32> found;
    for (u32 i = 0; i < FINDS; ++i) {
        TestPlayer visitor(game, u"Maren Tal", 6, kept);
        auto & agents = GameGetWorld(*visitor.player.instance).agents;
        const auto chest = std::ranges::find_if(agents, [](const auto & one) {
            return one.second.type == GAME_AGENT_GADGET && one.second.ownerData == CHEST;
        });
        ASSERT_NE(chest, agents.end());
        const auto open = [&] { chest->second.onUse(visitor.player, chest->second); };
        EXPECT_TRUE(Hear<ChatNoticeMsg>(game, visitor, open).empty());
        for (const auto & [id, agent] : agents)
            if (agent.type == GAME_AGENT_ITEM) found.insert(agent.ownerData);
        EXPECT_EQ(Hear<ChatNoticeMsg>(game, visitor, open).size(), 1u) << "he reads that it is empty";
        game.Leave(&visitor.player);
        kept = visitor.character;
    }
    EXPECT_EQ(found.size(), FINDS);
}

TEST(PeerWorld, ACatapultIsFiredByItsLever) {
    constexpr u32 CATAPULT = 4;
    PeerGame game;
    TestPlayer visitor(game, u"Maren Tal", 6);
    GameAgent * catapult = nullptr;
    for (auto & [id, agent] : GameGetWorld(*visitor.player.instance).agents)
        if (agent.type == GAME_AGENT_GADGET && agent.ownerData == CATAPULT) catapult = &agent;
    ASSERT_TRUE(catapult && catapult->onUse);
    const auto told = Hear<ChatNoticeMsg>(game, visitor, [&] { catapult->onUse(visitor.player, *catapult); });
    ASSERT_EQ(told.size(), 1u) << "who tries to use it hears how";
    EXPECT_EQ(told[0].channel, CHAT_ERROR) << "where he looks";

    // However often he pulls, it fires as soon as it is wound.
    constexpr u32 LONG_MS = 3000, BETWEEN_MS = 300, ARRIVES_MS = 8000;
    GameAgent * lever = nullptr;
    for (auto & [id, agent] : GameGetWorld(*visitor.player.instance).agents)
        if (agent.name == u"Catapult Lever") lever = &agent;
    ASSERT_TRUE(lever);
    const auto pull = [&] { visitor.Send(CharUseGadget{.agent = lever->id}); };
    game.areMonstersPassive = true;
    pull();
    Pass(game, ARRIVES_MS);
    const auto shots = Hear<GadgetProjectileMsg>(game, visitor, [&] {
        for (u32 ms = 0; ms < LONG_MS; ms += BETWEEN_MS) pull(), Pass(game, BETWEEN_MS);
    });
    EXPECT_EQ(shots.size(), 2u);
    EXPECT_EQ(visitor.player.character->saveData["experience"], "") << "it fells whom nobody fights";
}

TEST(PeerWorld, AChestThatStandsOpenIsNotOpenedAgain) {
    constexpr u32 CHEST = 1, LEVER = 3;
    PeerGame game;
    game.areMonstersPassive = true;
    TestPlayer visitor(game, u"Maren Tal", 6);
    for (const u32 kind : {CHEST, LEVER}) {
        GameAgent * gadget = nullptr;
        for (auto & [id, agent] : GameGetWorld(*visitor.player.instance).agents)
            if (agent.type == GAME_AGENT_GADGET && agent.ownerData == kind) gadget = &agent;
        ASSERT_TRUE(gadget);
        std::vector<u32> acts;
        const auto use = [&] { gadget->onUse(visitor.player, *gadget); };
        const auto told = Hear<GadgetActionMsg>(game, visitor, [&] {
            use();
            Pass(game, 1000);
            use();
            Pass(game, 20000);
        });
        for (const GadgetActionMsg & act : told)
            if (act.agent == gadget->id) acts.push_back(act.action);
        EXPECT_EQ(acts, (std::vector<u32>{GADGET_ACTIVATE, GADGET_IDLE})) << kind;
    }
}

TEST(PeerWorld, AnIsleFliesItsOwnersBanners) {
    PeerGame game;
    TestPlayer visitor(game, u"Maren Tal", 5);
    const GuildTabard wanted = game.states.Get<GameGuilds>().Find(GAME_FIRST_GUILD_ID)->tabard;
    u32 team = 0;
    const auto arrive = [&](u32 map, u32 district) {
        game.Leave(&visitor.player);
        game.Enter(&visitor.player, {.map = map, .district = district});
        game.Show(&visitor.player);
    };
    for (const auto & tell :
         Hear<TeamPartyMsg>(game, visitor, [&] { arrive(GAME_HALL_MAP, GAME_FIRST_GUILD_ID); })) {
        EXPECT_TRUE(tell.hasTabard);
        EXPECT_EQ(std::memcmp(&tell.tabard, &wanted, sizeof(wanted)), 0);
        team = tell.team;
    }
    ASSERT_TRUE(team);
    std::set<u32> banners;
    for (const auto & tell :
         Hear<MapPropMsg>(game, visitor, [&] { arrive(GAME_HALL_MAP, GAME_FIRST_GUILD_ID); }))
        if (tell.action == MAP_PROP_TEAM_COLOR && tell.value == team) banners.insert(tell.prop);
    EXPECT_EQ(banners.size(), ISLE_BANNERS);
    EXPECT_TRUE(Hear<TeamPartyMsg>(game, visitor, [&] { arrive(5, 1); }).empty());
}
