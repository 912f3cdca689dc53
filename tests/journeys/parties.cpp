// Two players in one party or guild: in a mission, with a slow or lost connection, in a match, as observer, and when a guild gets
// another leader.
#include "qv/agentview/avapi.h"
#include "qv/char/chcli.h"
#include "qv/comm/comm.h"
#include "qv/const/constkey.h"
#include "qv/guild/gldcli.h"
#include "qv/mission/mscli.h"
#include "qv/mission/mscliscore.h"
#include "qv/party/pycli.h"
#include "qv/state/msg/mscli.h"
#include "qv/ui/game/controls/gmhud.h"
#include "qv/ui/game/guild/guildrequests.h"
#include "qv/ui/uiapi.h"
#include "qv/ui/uievents.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/peer/game/gameworld.h"
#include "sandbox/peer/game/guild/gameguild.h"
#include "sandbox/peer/game/match/gamematch.h"
#include "testlib/player/town.h"

static constexpr u32 OUTPOST = 22, ARENA = 24, MATCH = 7;

static void SendChat(Player & player, const char16_t * line) {
    EXPECT_TRUE(CommSendChat(line, 0));
    player.Wait(300);
}
static void WaitForMap(Player & player, u32 map) {
    player.WaitUntil([=] { return MissionCliGetMapId() == map; });
    WaitForArrival(player);
}
static bool IsPartyPlayer(u32 index, const char16_t * name) {
    const PartyPlayer * const partyPlayer = PartyCliGetPlayer(0, index);
    const char16_t * const characterName =
        partyPlayer ? CharCliPlayerGetCharName(partyPlayer->player) : nullptr;
    return characterName && std::u16string_view(characterName) == name;
}

// Returns the client of a character in this map, or null. Runs on the servers' thread.
static PeerClient * FindClient(Peer & servers, const char16_t * name, u32 map) {
    for (PeerClient & client : servers.Listener().Clients()) {
        const bool isPlaying = client.wire.IsEncrypted() && client.wire.Protocol() == MSG_PROTOCOL_GAME;
        const auto * const gamePlayer = isPlaying ? static_cast<GamePlayer *>(client.session.get()) : nullptr;
        if (gamePlayer && gamePlayer->instance && gamePlayer->instance->key.map == map &&
            gamePlayer->character->name == name)
            return &client;
    }
    return nullptr;
}

static void JoinAndFollow(Player & player, u32 map, const std::string & screenshot) {
    EnterTown(player, "friend");
    player.Click("Party/Sorrel Vane");
    player.Wait(600);
    player.Click("Accept");
    player.WaitUntil([] { return IsPartyPlayer(0, u"Sorrel Vane") && IsPartyPlayer(1, u"Ilsa Wend"); });
    SendChat(player, u"/dance");
    WaitForMap(player, map);
    player.WaitUntil([] { return IsPartyPlayer(0, u"Sorrel Vane") && IsPartyPlayer(1, u"Ilsa Wend"); });
    player.Wait(1000);
    player.TakeScreenshot(screenshot);
}
static void InvitePlayer(Player & player) {
    EnterTown(player);
    player.WaitUntil([] { return CharCliPlayerFindByName(u"Ilsa Wend") != 0; });
    player.Wait(1000);
    player.Type("Party/EdtInvite", "ilsa wend");
    player.Click("Party/BtnInvite");
    player.WaitUntil([] { return PartyCliGetPlayerCount() == 2; });
}

TEST(Party, EntersMissionWithSlowMember) {
    SecondPlayer second([](Player & other) {
        JoinAndFollow(other, MAP_BREAKWATER, "party_mission_second");
        WaitForMap(other, TOWN);
        other.WaitUntil([] { return PartyCliGetPlayerCount() == 2; });
    });
    Player player({.secondPlayer = &second});
    InvitePlayer(player);
    player.Wait(1500);
    player.TakeScreenshot("party_greeting");

    Peer & servers = player.Servers();
    servers.Run([&] {
        constexpr u64 DELAY_MS = 8000;
        FindClient(servers, u"Ilsa Wend", TOWN)->sendNotBeforeMs = servers.Listener().GetTimeMs() + DELAY_MS;
    });
    TravelTo(player, OUTPOST);
    servers.Run([&] { servers.Fail({.messageId = MissionReady::ID, .kind = PeerFault::IGNORE}); });
    player.WaitUntil([] { return PartyCliGetPlayerCount() == 2; });
    player.Wait(500);
    player.TakeScreenshot("party_outpost");
    player.Click("Enter mission");
    player.WaitUntil([&] { return player.CanSee("Still on the way: Ilsa Wend"); });
    player.TakeScreenshot("party_confirm");
    player.Click("Yes");
    WaitForMap(player, MAP_BREAKWATER);
    player.WaitUntil([] { return PartyCliGetPlayerCount() == 2; });
    player.Wait(1000);
    player.TakeScreenshot("party_mission");
    TravelTo(player, TOWN);  // takes the whole party along
    player.WaitUntil([] { return PartyCliGetPlayerCount() == 2; });
    second.WaitForExit(player);
}

static void RejoinParty(Player & player) {
    EnterTown(player, "friend");
    player.Click("Party/Sorrel Vane");
    player.Wait(600);
    player.Click("Accept");
    player.WaitUntil([] { return PartyCliGetPlayerCount() == 2; });
    // Reconnects to the town, which the party has left. Two attempts fail.
    for (u32 attempt = 0; attempt < 3; ++attempt) player.Click("Yes");
    WaitForMap(player, MAP_BREAKWATER);
    player.WaitUntil([] { return PartyCliGetPlayerCount() == 2; });
}

TEST(Party, MemberFollowsToMissionWhenNetworkIsBack) {
    SecondPlayer second(RejoinParty);
    Player player({.secondPlayer = &second});
    InvitePlayer(player);
    Peer & servers = player.Servers();
    servers.Run([&] { FindClient(servers, u"Ilsa Wend", TOWN)->blockedUntilMs = ~u64{0}; });
    TravelTo(player, MAP_BREAKWATER);
    servers.Run([&] {
        FindClient(servers, u"Ilsa Wend", TOWN)->Reset();  // messages on their way are lost
        // The second attempt fails when the mission has let the player in.
        for (const PeerFault::Kind kind :
             {PeerFault::DISCONNECT, PeerFault::DELAY, PeerFault::DISCONNECT_AFTER})
            servers.Fail({.messageId = GameEnterRequest::ID, .kind = kind});
    });
    player.WaitUntil([] { return PartyCliGetPlayerCount() == 2; });
    second.WaitForExit(player);
}

// The second player loses the connection during the match, and comes back after the other one has returned. On a slow
// computer, the other one may still be in the match, where the result is the same.
static void MissEndOfMatch(Player & player) {
    JoinAndFollow(player, MATCH, "party_match_second");
    player.WaitForFrame("Yes");
    player.Wait(20000);
    player.Click("Yes");
    player.WaitUntil([&] { return player.CanSee("Your team has won, 3 to 1."); });
    WaitForMap(player, ARENA);
    player.Wait(500);
    player.TakeScreenshot("party_match_missed");
}

TEST(Party, MatchHasEqualTeamsAndRewardsAbsentMember) {
    SecondPlayer second(MissEndOfMatch);
    Player player({.secondPlayer = &second});
    InvitePlayer(player);
    TravelTo(player, ARENA);
    player.WaitUntil([] { return PartyCliGetPlayerCount() == 2; });
    player.Click("Enter mission");
    player.Click("Yes");
    WaitForMap(player, MATCH);
    player.WaitUntil([] { return PartyCliGetPlayerCount() == 2; });
    player.Wait(1000);
    player.TakeScreenshot("party_match");
    u32 opponents = 0;
    player.Servers().Run([&] {
        for (const GameInstance & instance : player.Servers().Game().Instances())
            if (instance.key.map == MATCH)
                opponents = static_cast<u32>(
                    std::ranges::count(instance.players, GAME_TEAM_MONSTERS, &GamePlayer::team));
    });
    EXPECT_EQ(opponents, 2u);
    player.Servers().Run([&] {
        FindClient(player.Servers(), u"Ilsa Wend", MATCH)->Reset();
        for (GameInstance & instance : player.Servers().Game().Instances())
            if (GameMatch & match = instance.states.Get<GameMatch>(); match.isRunning) {
                match.scores[GAME_TEAM_PLAYERS] = 3, match.scores[GAME_TEAM_MONSTERS] = 1;
                match.endMs = 1;
            }
    });
    WaitForMap(player, ARENA);
    second.WaitForExit(player);
}

static void ObserveMatch(Player & player) {
    EnterTown(player, "friend");
    player.PressKey(GmGetActionKey(CONST_KEY_OPEN_OBSERVE));
    player.Click("Lamplighters vs. Wardens of the Reed");
    player.Wait(500);
    player.TakeScreenshot("party_watch_list");
    player.Click("ObserveSelect/BtnWatch");
    player.WaitUntil([] { return MissionCliGetMapId() == MATCH && GameView() && PartyCliIsObservedParty(); });
    EXPECT_TRUE(MissionCliIsObserver());
    player.WaitUntil(
        [] { return AvGetFocusAgent() == CharCliPlayerGetAgent(CharCliPlayerFindByName(u"Sorrel Vane")); });
    const usize samples = CharCliScoreGetHistory(1, 0).size();
    EXPECT_GT(samples, 0u) << "scores from before the observer arrived";
    player.WaitUntil([=] { return CharCliScoreGetHistory(1, 0).size() > samples; });
    player.Wait(1000);
    player.TakeScreenshot("party_watch_match");
    player.WaitUntil([] { return MissionCliGetMapId() == TOWN; });  // the match has ended
}

TEST(Observer, SeesMatchAndItsScores) {
    SecondPlayer second(ObserveMatch);
    Player player({.secondPlayer = &second});
    EnterTown(player);
    player.WaitUntil([] { return CharCliPlayerFindByName(u"Ilsa Wend") != 0; });
    TravelTo(player, ARENA);
    player.Click("Enter mission");
    WaitForMap(player, MATCH);
    player.WaitUntil([] { return MissionCliGetMapId() == ARENA; });
    WaitForArrival(player);
    second.WaitForExit(player);
}

static u32 GetGuildRank(const char16_t * name) {  // 0: not in the guild
    u32 cursor = 0;
    while (const GuildMember * member = GuildCliNextMember(&cursor))
        if (std::u16string_view(member->accountName) == name) return member->rank;
    return 0;
}
static void WaitForRanks(Player & player, u32 rankOfIlsa, u32 rankOfTove, const std::string & screenshot) {
    player.WaitUntil([=] {
        return GetGuildRank(u"Ilsa Wend") == rankOfIlsa && GetGuildRank(u"Tove Brannock") == rankOfTove;
    });
    player.Wait(500);
    player.TakeScreenshot(screenshot);
}

static void TakeOverGuild(Player & player) {
    EnterTown(player, "arena");
    player.PressKey(GmGetActionKey(CONST_KEY_OPEN_GUILD));
    player.Click("Quay Cats (CATS)");  // there are other invitations, too
    player.Click("Accept");
    WaitForRanks(player, GUILD_LEADER, GUILD_MEMBER, "party_guild_joined");
    WaitForRanks(player, GUILD_OFFICER, GUILD_LEADER, "party_guild_leads");
    EXPECT_EQ(GuildCliGetPlayerRank(), u32{GUILD_LEADER});
    GuildRequestStart(GUILD_DEMOTE, u"Ilsa Wend");
    WaitForRanks(player, GUILD_MEMBER, GUILD_LEADER, "party_guild_demoted");
}

static void FoundGuild(Player & player) {
    EnterTown(player, "friend");
    player.Servers().Run([&] {
        PeerGame & game = player.Servers().Game();
        game.Run([&] {
            GamePlayer & founder = *game.FindPlayer(u"Ilsa Wend");
            EXPECT_EQ(GameGuildCreate(founder, u"Quay Cats", u"CATS"), 0u);
            EXPECT_EQ(GameGuildSetTabard(founder, {.emblem = 7}), 0u);
        });
    });
    player.WaitUntil([] { return GuildCliGetPlayerRank() == GUILD_LEADER; });
}

TEST(Guild, LeadershipCanBeTransferred) {
    SecondPlayer second(TakeOverGuild);
    Player player({.secondPlayer = &second});
    FoundGuild(player);
    player.PressKey(GmGetActionKey(CONST_KEY_OPEN_GUILD));
    EXPECT_TRUE(GuildCliSendRequest(GUILD_INVITE_AS_MEMBER, 1, u"tove brannock"));
    WaitForRanks(player, GUILD_LEADER, GUILD_MEMBER, "party_guild_host");
    GuildRequestStart(GUILD_SET_LEADER, u"Tove Brannock");
    WaitForRanks(player, GUILD_OFFICER, GUILD_LEADER, "party_guild_host_officer");
    WaitForRanks(player, GUILD_MEMBER, GUILD_LEADER, "party_guild_host_member");
    second.WaitForExit(player);
}

static void VisitHall(Player & player, const TravelToGuildHall & hall) {
    FrameBroadcast(hall);
    WaitForMap(player, GAME_GUILD_HALL_MAP);
    player.Wait(1000);
}
static void ExpectRelogEntersTown(Player & player) {
    FrameBroadcast(LeaveRequested{true});
    player.WaitUntil([] { return UiGetState() == UI_STATE_CHAR_SELECT; });
    player.Click("Play");
    player.WaitUntil([] { return MissionCliGetMapId() == TOWN; });
    WaitForArrival(player);
}

// A character who logs out in another guild's hall, or in a hall whose guild has been disbanded, next enters the town.
TEST(Guild, LogoutInLostHallLeadsToTown) {
    Player player;
    FoundGuild(player);
    TravelToGuildHall ownHall = {}, otherHall = {};
    player.WaitUntil([&] { return GuildCliGetHallKey(&ownHall.key); });
    player.Servers().Run([&] {
        const GameGuild * const guild =
            player.Servers().Game().states.Get<GameGuildRegistry>().Find(GAME_BOT_GUILD);
        std::ranges::copy(guild->hallKey.bytes, otherHall.key);
    });
    VisitHall(player, otherHall);
    player.TakeScreenshot("party_other_hall");
    ExpectRelogEntersTown(player);
    VisitHall(player, ownHall);
    GuildRequestStart(GUILD_LEAVE, u"");
    player.WaitUntil([] { return !GuildCliGetPlayerRank(); });
    ExpectRelogEntersTown(player);
}

static void ExpectLeaderInAlliance(Player & player, const std::string & screenshot) {
    player.WaitUntil([] { return GuildCliGetPlayerRank() == GUILD_LEADER && GuildCliGetAllianceLeader(); });
    EXPECT_EQ(std::u16string_view(GuildCliGetName(GuildCliGetPlayerGuildId())), u"Quay Cats");
    EXPECT_EQ(std::u16string_view(GuildCliGetAllianceLeader()->name), GAME_BOT_GUILD);
    player.Wait(500);
    player.TakeScreenshot(screenshot);
}

TEST(Guild, NextSessionRestoresAlliance) {
    const TestFolder home;
    RunPlayerProcess(home, [](Player & player) {
        FoundGuild(player);
        player.PressKey(GmGetActionKey(CONST_KEY_OPEN_GUILD));
        player.Click("Guild/Alliance");
        player.Click("Ash and Cinder (ASH)");  // this guild has requested an alliance
        player.Click("Accept");
        ExpectLeaderInAlliance(player, "party_allied");
    });
    RunPlayerProcess(home, [](Player & player) {
        EnterTown(player, "friend");
        player.Click("Guild/Alliance");  // the window is still open from the previous session
        ExpectLeaderInAlliance(player, "party_still_allied");
    });
}
