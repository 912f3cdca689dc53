// Two players meet in the town: they chat, trade, travel as a party, and one joins the other's guild. The next session restores
// everything.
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
#include "sandbox/peer/game/guild/gameguild.h"
#include "sandbox/peer/game/item/gameitems.h"
#include "sandbox/peer/game/match/gamematch.h"
#include "testlib/player/town.h"
#include <cmath>
#include <fstream>
#include <set>

static void Say(Player & player, const std::string & line) {
    player.PressKey(OS_KEY_ENTER);
    player.Type(line);
    player.PressKey(OS_KEY_ENTER);
}
static void WaitForText(Player & player, const std::string & line) {
    player.WaitUntil([&] { return player.CanSee(line); });
}
static void WaitForPlayer(Player & player,
                          const char16_t * name) {  // from then on, they can see each other's chat
    player.WaitUntil([=] {
        const PlayerId other = CharCliPlayerFindByName(name);
        return other && AvValidate(CharCliPlayerGetAgent(other));
    });
}

static f32 GetDistance(const char16_t * name) {
    const Coord3f ownPosition = AvGetPosition(CharCliPlayerGetAgent(MissionCliGetPlayerId()));
    const Coord3f otherPosition = AvGetPosition(CharCliPlayerGetAgent(CharCliPlayerFindByName(name)));
    return std::hypot(otherPosition.x - ownPosition.x, otherPosition.y - ownPosition.y);
}

static u32 GetGuildRank(const std::u16string & name) {  // 0: offline, or not in the guild
    u32 cursor = 0;
    while (const GuildMember * member = GuildCliNextMember(&cursor))
        if (member->characterName == name && member->status == FRIEND_ONLINE) return member->rank;
    return 0;
}

static void CompleteTrade(Player & player) {
    player.Click("Submit");
    player.WaitUntil(
        [&] { return FrameIsEnabled(player.Find("Accept")); });  // when the other player has submitted, too
    player.Click("Accept");
    player.WaitUntil([&] { return !player.Find("CartPlayer"); });
}

static void FollowToMap(Player & player, u32 map) {
    player.WaitUntil([=] { return MissionCliGetMapId() == map; });
    WaitForArrival(player);
    player.WaitUntil([] { return PartyCliGetPlayerCount() == 2; });
}

// The second player's part of InvitePlayer.
static void JoinParty(Player & player) {
    EnterTown(player, "friend");
    WaitForPlayer(player, u"Sorrel Vane");
    WaitForText(player, "Who comes from the hills?");
    Say(player, "I do.");
    player.Click("Trade");
    const u32 gold = ItemCliGetGold();
    CompleteTrade(player);
    player.WaitUntil([=] { return ItemCliGetGold() == gold + 7; });

    player.Click("Party/Sorrel Vane");  // there are other invitations, too
    player.Wait(600);
    player.Click("Accept");
    player.WaitUntil([] { return PartyCliGetPlayerCount() == 2; });
}
static void PlaySecondPlayer(Player & player) {
    JoinParty(player);
    player.WaitUntil([] { return MissionCliGetMapId() == WILDS; });
    WaitForArrival(player);
    WaitForPlayer(player, u"Sorrel Vane");
    player.WaitUntil([] { return PartyCliGetPlayerCount() == 2; });
    HoldKey(player, 'W', 4000);
    Say(player, "#It is quiet here.");
    WaitForText(player, "Too quiet. Let us go home.");
    TravelTo(player, TOWN);

    WaitForText(player, "Sorrel Vane invites you to join the guild");  // replaces an NPC's invitation
    player.PressKey(GmGetActionKey(CONST_KEY_OPEN_GUILD));
    player.Click("Accept");
    player.WaitUntil([] { return GuildCliGetPlayerGuildId() != 0; });
    player.PressKey(GmGetActionKey(CONST_KEY_OPEN_GUILD));
    WaitForPlayer(player, u"Sorrel Vane");
    Say(player, "@Good evening, lamplighters.");
    player.TakeScreenshot("two_guild");
    WaitForText(player, "Come in, there is soup.");
}

static void InvitePlayer(Player & player) {
    EnterTown(player);
    WaitForPlayer(player, u"Ilsa Wend");
    Say(player, "Who comes from the hills?");
    WaitForText(player, "I do.");

    AvSelectSetTarget(CharCliPlayerGetAgent(CharCliPlayerFindByName(u"Ilsa Wend")));
    GmAgentPerformAction(GM_ACTION_TRADE, AvSelectGetTarget());
    player.WaitForFrame("GoldEditPlayer");
    player.Type("GoldEditPlayer", "7");
    CompleteTrade(player);

    player.Type("Party/EdtInvite", "ilsa wend");
    player.Click("Party/BtnInvite");
    player.WaitUntil([] { return PartyCliGetPlayerCount() == 2; });
}

TEST(TwoPlayers, ChatTradeTravelAndJoinGuild) {
    SecondPlayer second(PlaySecondPlayer);
    Player player({.secondPlayer = &second});
    InvitePlayer(player);
    CharCliGoToPoint({60, 2000});  // the portal takes the whole party to the wilds
    player.WaitUntil([] { return MissionCliGetMapId() == WILDS; });
    WaitForArrival(player);
    WaitForText(player, "It is quiet here.");
    player.WaitUntil([] { return PartyCliGetPlayerCount() == 2; });
    player.PressKey(GmGetActionKey(CONST_KEY_OPEN_INVENTORY));  // closes it: the trade has opened it
    player.WaitUntil([] { return GetDistance(u"Ilsa Wend") > 500; });
    player.Wait(500);
    player.TakeScreenshot("two_wilds");  // shows the other player's health bar and compass dot
    Say(player, "#Too quiet. Let us go home.");
    TravelTo(player, TOWN);
    WaitForPlayer(player, u"Ilsa Wend");
    Say(player, "/rank 4");
    player.WaitUntil([] { return GuildCliGetPlayerRank() == GUILD_OFFICER; });
    EXPECT_TRUE(GuildCliSendRequest(GUILD_INVITE_AS_MEMBER, 1, u"ilsa wend"));
    // The server corrects the name's capital letters.
    player.WaitUntil([] { return GetGuildRank(u"Ilsa Wend") != 0; });
    WaitForText(player, "Good evening, lamplighters.");
    EXPECT_EQ(GetGuildRank(u"Ilsa Wend"), u32{GUILD_MEMBER});
    Say(player, "@Come in, there is soup.");
    second.WaitForExit(player);
}

// --- next session

static constexpr u32 OUTPOST = 22, ARENA = 24, MATCH = 7;

// Both players' maps and possessions, as stored on the server.
static std::string DescribeProgress(Player & player) {
    std::string text;
    player.Servers().Run([&] {
        PeerGame & game = player.Servers().Game();
        game.Run([&] {
            for (const char16_t * name : {u"Sorrel Vane", u"Ilsa Wend"}) {
                GamePlayer & gamePlayer = *game.FindPlayer(name);
                const GameInventory & inventory = GameGetInventory(gamePlayer);
                text += ToUtf8(name) + " in " + std::to_string(gamePlayer.instance->key.map) + ", gold " +
                        std::to_string(inventory.gold) + ", experience " +
                        gamePlayer.character->saveData["experience"] + ":";
                std::set<std::string> items;
                for (const GameItem & item : inventory.items)
                    items.insert(' ' + std::to_string(item.bag) + '/' + std::to_string(item.slot) + ' ' +
                                 std::to_string(item.def) + 'x' + std::to_string(item.quantity));
                for (const std::string & item : items) text += item;
                text += '\n';
            }
        });
    });
    return text;
}

static void FollowParty(Player & player) {
    JoinParty(player);
    for (const u32 map : {OUTPOST, MAP_BREAKWATER, ARENA, MATCH, ARENA, GAME_GUILD_HALL_MAP, TOWN})
        FollowToMap(player, map);
    WaitForText(player, "Good night!");
}

static void VisitAllMaps(Player & player) {
    InvitePlayer(player);
    const auto travel = [&](u32 map) {
        TravelTo(player, map);
        player.WaitUntil([] { return PartyCliGetPlayerCount() == 2; });
    };
    travel(OUTPOST);
    const auto enterMission = [&](u32 map) {
        player.Click("Enter mission");
        player.Click("Yes");  // enters although the other player is not marked as ready
        FollowToMap(player, map);
        player.Wait(2000);
    };
    enterMission(MAP_BREAKWATER);
    player.TakeScreenshot("two_breakwater");
    travel(ARENA);
    enterMission(MATCH);
    player.Servers().Run([&] {
        for (GameInstance & instance : player.Servers().Game().Instances())
            if (GameMatch & match = instance.states.Get<GameMatch>(); match.isRunning) match.endMs = 1;
    });
    FollowToMap(player, ARENA);
    TravelToGuildHall hall = {};
    EXPECT_TRUE(GuildCliGetHallKey(&hall.key));
    FrameBroadcast(hall);
    FollowToMap(player, GAME_GUILD_HALL_MAP);
    player.Wait(1000);
    player.TakeScreenshot("two_hall");
    travel(TOWN);
}

TEST(TwoPlayers, NextSessionRestoresProgress) {
    const TestFolder home;
    const std::string progressPath = home.Path() + "/kept";
    RunPlayerProcess(
        home,
        [&](Player & player) {
            VisitAllMaps(player);
            std::ofstream(progressPath) << DescribeProgress(player);
            Say(player, "Good night!");
        },
        {}, FollowParty);
    RunPlayerProcess(
        home,
        [&](Player & player) {
            EnterTown(player);
            WaitForText(player, "Where were we?");
            const std::vector<u8> previous = TestReadFile(progressPath);
            EXPECT_EQ(DescribeProgress(player), std::string(previous.begin(), previous.end()));
            Say(player, "Here.");
        },
        {},
        [](Player & other) {
            EnterTown(other, "friend");
            WaitForPlayer(other, u"Sorrel Vane");
            Say(other, "Where were we?");
            WaitForText(other, "Here.");
        });
}
