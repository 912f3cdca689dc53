// Two players meet in the town: they talk, trade, go out together, and one joins the other's guild. The next evening they
// have all that they had.
#include "qv/agentview/avapi.h"
#include "qv/char/chcli.h"
#include "qv/char/chclimove.h"
#include "qv/const/constkey.h"
#include "qv/friend/friend.h"
#include "qv/guild/gldcli.h"
#include "qv/item/itcliinv.h"
#include "qv/mission/mscli.h"
#include "qv/party/pycli.h"
#include "qv/ui/game/agent/gmagentaction.h"
#include "qv/ui/game/controls/gmhud.h"
#include "qv/ui/uievents.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/peer/game/gameguild.h"
#include "sandbox/peer/game/gameitems.h"
#include "sandbox/peer/game/gamematch.h"
#include "testlib/player/town.h"
#include <cmath>
#include <fstream>
#include <set>

static void Say(Player & player, const std::string & line) {
    player.Key(OS_KEY_ENTER);
    player.Type(line);
    player.Key(OS_KEY_ENTER);
}
static void Hear(Player & player, const std::string & line) {
    player.Until([&] { return player.Sees(line); });
}
static void Meet(Player & player, const char16_t * name) {  // he hears what is said from now on
    player.Until([=] {
        const PlayerId other = CharCliPlayerFindByName(name);
        return other && AvValidate(CharCliPlayerGetAgent(other));
    });
}

static f32 HowFar(const char16_t * name) {
    const Coord3f own = AvGetPosition(CharCliPlayerGetAgent(MissionCliGetPlayerId()));
    const Coord3f other = AvGetPosition(CharCliPlayerGetAgent(CharCliPlayerFindByName(name)));
    return std::hypot(other.x - own.x, other.y - own.y);
}

static u32 RankOf(const std::u16string & name) {  // in the guild, while he is there; 0: he is not
    u32 cursor = 0;
    while (const GuildMember * member = GuildCliNextMember(&cursor))
        if (member->characterName == name && member->status == FRIEND_ONLINE) return member->rank;
    return 0;
}

static void Deal(Player & player) {
    player.Click("Submit");
    player.Until([&] { return FrameIsEnabled(player.Find("Accept")); });  // he has looked at what he gets
    player.Click("Accept");
    player.Until([&] { return !player.Find("CartPlayer"); });
}

static void Follow(Player & player, u32 map) {
    player.Until([=] { return MissionCliGetMapId() == map; });
    Arrive(player);
    player.Until([] { return PartyCliGetPlayerCount() == 2; });
}

// The one who comes to the other's town.
static void Join(Player & player) {
    EnterTown(player, "friend");
    Meet(player, u"Sorrel Vane");
    Hear(player, "Who comes from the hills?");
    Say(player, "I do.");
    player.Click("Trade");
    const u32 gold = ItemCliGetGold();
    Deal(player);
    player.Until([=] { return ItemCliGetGold() == gold + 7; });

    player.Click("Party/Sorrel Vane");  // strangers invite her, too
    player.Wait(600);
    player.Click("Accept");
    player.Until([] { return PartyCliGetPlayerCount() == 2; });
}
static void Visit(Player & player) {
    Join(player);
    player.Until([] { return MissionCliGetMapId() == WILDS; });
    Arrive(player);
    Meet(player, u"Sorrel Vane");
    player.Until([] { return PartyCliGetPlayerCount() == 2; });
    Hold(player, 'W', 4000);
    Say(player, "#It is quiet here.");
    Hear(player, "Too quiet. Let us go home.");
    GoTo(player, TOWN);

    player.Key(GmGetActionKey(CONST_KEY_OPEN_GUILD));
    player.Until([&] { return player.Sees("Sorrel Vane"); });  // who invites him
    player.Click("Accept");
    player.Until([] { return GuildCliGetPlayerGuildId() != 0; });
    player.Key(GmGetActionKey(CONST_KEY_OPEN_GUILD));
    Meet(player, u"Sorrel Vane");
    Say(player, "@Good evening, lamplighters.");
    player.Picture("two_guild");
    Hear(player, "Come in, there is soup.");
}

static void Gather(Player & player) {
    EnterTown(player);
    Meet(player, u"Ilsa Wend");
    Say(player, "Who comes from the hills?");
    Hear(player, "I do.");

    AvSelectSetTarget(CharCliPlayerGetAgent(CharCliPlayerFindByName(u"Ilsa Wend")));
    GmAgentAct(GM_ACTION_TRADE, AvSelectGetTarget());
    player.Await("GoldEditPlayer");
    player.Type("GoldEditPlayer", "7");
    Deal(player);

    player.Type("Party/EdtInvite", "ilsa wend");
    player.Click("Party/BtnInvite");
    player.Until([] { return PartyCliGetPlayerCount() == 2; });
}

TEST(Journey, TwoPlayersMeet) {
    Guest guest(Visit);
    Player player({.guest = &guest});
    Gather(player);
    CharCliGoToPoint({60, 2000});  // through the gate, all together
    player.Until([] { return MissionCliGetMapId() == WILDS; });
    Arrive(player);
    Hear(player, "It is quiet here.");
    player.Until([] { return PartyCliGetPlayerCount() == 2; });
    player.Key(GmGetActionKey(CONST_KEY_OPEN_INVENTORY));  // it is open since the deal
    player.Until([] { return HowFar(u"Ilsa Wend") > 500; });
    player.Wait(500);
    player.Picture("two_wilds");  // she has a bar, and a dot on the map
    Say(player, "#Too quiet. Let us go home.");
    GoTo(player, TOWN);
    Meet(player, u"Ilsa Wend");
    EXPECT_TRUE(GuildCliSendRequest(GUILD_INVITE_AS_MEMBER, 1, u"ilsa wend"));
    player.Until([] { return RankOf(u"Ilsa Wend") == GUILD_INVITED; });  // as she is called, and there
    Hear(player, "Good evening, lamplighters.");
    EXPECT_EQ(RankOf(u"Ilsa Wend"), u32{GUILD_MEMBER});
    Say(player, "@Come in, there is soup.");
    guest.Await(player);
}

// --- the next evening

static constexpr u32 OUTPOST = 22, ARENA = 24, MATCH = 7;

// Of both, as the servers have it: where they are, and what is theirs.
static std::string Have(Player & player) {
    std::string all;
    player.Servers().Run([&] {
        PeerGame & game = player.Servers().Game();
        game.Run([&] {
            for (const char16_t * name : {u"Sorrel Vane", u"Ilsa Wend"}) {
                GamePlayer & one = *game.Find(name);
                const GameInventory & has = GameGetInventory(one);
                all += Narrow(name) + " in " + std::to_string(one.instance->place.map) + ", gold " +
                       std::to_string(has.gold) + ", experience " + one.character->saveData["experience"] +
                       ":";
                std::set<std::string> things;
                for (const GameItem & thing : has.things)
                    things.insert(' ' + std::to_string(thing.bag) + '/' + std::to_string(thing.place) + ' ' +
                                  std::to_string(thing.def) + 'x' + std::to_string(thing.quantity));
                for (const std::string & thing : things) all += thing;
                all += '\n';
            }
        });
    });
    return all;
}

static void ComeAlong(Player & player) {
    Join(player);
    for (const u32 map : {OUTPOST, MAP_BREAKWATER, ARENA, MATCH, ARENA, GAME_HALL_MAP, TOWN})
        Follow(player, map);
    Hear(player, "Good night!");
}

static void PlayAllEvening(Player & player) {
    Gather(player);
    const auto go = [&](u32 map) {
        GoTo(player, map);
        player.Until([] { return PartyCliGetPlayerCount() == 2; });
    };
    go(OUTPOST);
    const auto enter = [&](const char * button, u32 map) {
        player.Click(button);
        player.Click("Yes");  // she has not said that she is ready
        Follow(player, map);
        player.Wait(2000);
    };
    enter("Enter mission", MAP_BREAKWATER);
    player.Picture("two_breakwater");
    go(ARENA);
    enter("Enter", MATCH);
    player.Servers().Run([&] {
        for (GameInstance & instance : player.Servers().Game().Instances())
            if (GameMatch & match = instance.states.Get<GameMatch>(); match.isOn) match.endMs = 1;
    });
    Follow(player, ARENA);
    TravelToGuildHall hall = {};
    EXPECT_TRUE(GuildCliGetHallKey(&hall.key));
    FrameBroadcast(hall);
    Follow(player, GAME_HALL_MAP);
    player.Wait(1000);
    player.Picture("two_hall");
    go(TOWN);
}

TEST(Journey, TwoHaveTheNextEveningAllThatTheyHad) {
    const TestFolder home;
    const std::string kept = home.Path() + "/kept";
    RunPlayerProcess(
        home,
        [&](Player & player) {
            PlayAllEvening(player);
            std::ofstream(kept) << Have(player);
            Say(player, "Good night!");
        },
        {}, ComeAlong);
    RunPlayerProcess(
        home,
        [&](Player & player) {
            EnterTown(player);
            Hear(player, "Where were we?");
            const std::vector<u8> before = TestReadFile(kept);
            EXPECT_EQ(Have(player), std::string(before.begin(), before.end()));
            Say(player, "Here.");
        },
        {},
        [](Player & other) {
            EnterTown(other, "friend");
            Meet(other, u"Sorrel Vane");
            Say(other, "Where were we?");
            Hear(other, "Here.");
        });
}
