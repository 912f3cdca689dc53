// Two friends go together where it matters who belongs to whom: into a mission, though one has a slow line, into a match,
// which one may also watch, and in a guild that one leaves to the other.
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
#include "sandbox/peer/game/gameguild.h"
#include "sandbox/peer/game/gameworld.h"
#include "testlib/player/town.h"

static constexpr u32 OUTPOST = 22, ARENA = 24, MATCH = 7;

static void Say(Player & player, const char16_t * line) {
    EXPECT_TRUE(CommSendChat(line, 0));
    player.Wait(300);
}
static void AwaitMap(Player & player, u32 map) {
    player.Until([=] { return MissionCliGetMapId() == map; });
    Arrive(player);
}
static bool IsAt(u32 index, const char16_t * name) {  // of the party
    const PartyPlayer * const one = PartyCliGetPlayer(0, index);
    const char16_t * const known = one ? CharCliPlayerGetCharName(one->player) : nullptr;
    return known && std::u16string_view(known) == name;
}

// He who is in that map, and whose client has this name; null: nobody yet. To be asked on the servers' thread.
static PeerClient * FindClient(Peer & servers, const char16_t * name, u32 map) {
    for (PeerClient & client : servers.Listener().Clients()) {
        const bool isPlaying = client.wire.IsEnciphered() && client.wire.Protocol() == MSG_PROTOCOL_GAME;
        const auto * const one = isPlaying ? static_cast<GamePlayer *>(client.session.get()) : nullptr;
        if (one && one->instance && one->instance->place.map == map && one->character->name == name)
            return &client;
    }
    return nullptr;
}

static void Follow(Player & player, u32 map, const std::string & picture) {
    EnterTown(player, "friend");
    player.Click("Party/Sorrel Vane");
    player.Wait(600);
    player.Click("Accept");
    player.Until([] { return IsAt(0, u"Sorrel Vane") && IsAt(1, u"Ilsa Wend"); });
    Say(player, u"/dance");
    AwaitMap(player, map);
    player.Until([] { return IsAt(0, u"Sorrel Vane") && IsAt(1, u"Ilsa Wend"); });
    player.Wait(1000);
    player.Picture(picture);
}
static void Gather(Player & player) {
    EnterTown(player);
    player.Until([] { return CharCliPlayerFindByName(u"Ilsa Wend") != 0; });
    player.Wait(1000);
    player.Type("Party/EdtInvite", "ilsa wend");
    player.Click("Party/BtnInvite");
    player.Until([] { return PartyCliGetPlayerCount() == 2; });
}

TEST(Journey, AFriendWithASlowLineComesAlong) {
    Guest guest([](Player & other) {
        Follow(other, MAP_BREAKWATER, "together_mission_guest");
        AwaitMap(other, TOWN);
        other.Until([] { return PartyCliGetPlayerCount() == 2; });
    });
    Player player({.guest = &guest});
    Gather(player);
    player.Wait(1500);
    player.Picture("together_greeting");

    Peer & servers = player.Servers();
    servers.Run([&] {
        constexpr u64 MS = 8000;
        FindClient(servers, u"Ilsa Wend", TOWN)->heldUntilMs = servers.Listener().GetTimeMs() + MS;
    });
    GoTo(player, OUTPOST);
    servers.Run([&] { servers.Fail({.message = MissionReady::ID, .kind = PeerFault::SILENT}); });
    player.Until([] { return PartyCliGetPlayerCount() == 2; });
    player.Wait(500);
    player.Picture("together_outpost");
    player.Click("Enter mission");
    player.Until([&] { return player.Sees("Still on the way: Ilsa Wend"); });
    player.Picture("together_asked");
    player.Click("Yes");
    AwaitMap(player, MAP_BREAKWATER);
    player.Until([] { return PartyCliGetPlayerCount() == 2; });
    player.Wait(1000);
    player.Picture("together_mission");
    GoTo(player, TOWN);  // his leader takes him along, as by a gate
    player.Until([] { return PartyCliGetPlayerCount() == 2; });
    guest.Await(player);
}

static void ComeLater(Player & player) {
    EnterTown(player, "friend");
    player.Click("Party/Sorrel Vane");
    player.Wait(600);
    player.Click("Accept");
    player.Until([] { return PartyCliGetPlayerCount() == 2; });
    player.Await("Yes");  // back to where he was, which the others have left
    player.Click("Yes");
    AwaitMap(player, OUTPOST);
    player.Until([] { return PartyCliGetPlayerCount() == 2; });
}

TEST(Journey, WhoseLineWasSilentAsTheyLeftComesAfterThem) {
    Guest guest(ComeLater);
    Player player({.guest = &guest});
    Gather(player);
    Peer & servers = player.Servers();
    servers.Run([&] { FindClient(servers, u"Ilsa Wend", TOWN)->silentUntilMs = ~u64{0}; });
    GoTo(player, OUTPOST);
    servers.Run([&] { FindClient(servers, u"Ilsa Wend", TOWN)->Reset(); });  // what was on its way is lost
    player.Until([] { return PartyCliGetPlayerCount() == 2; });
    guest.Await(player);
}

TEST(Journey, FriendsMeetAsManyAsTheyAre) {
    Guest guest([](Player & other) { Follow(other, MATCH, "together_match_guest"); });
    Player player({.guest = &guest});
    Gather(player);
    GoTo(player, ARENA);
    player.Until([] { return PartyCliGetPlayerCount() == 2; });
    player.Click("Enter");
    player.Click("Yes");
    AwaitMap(player, MATCH);
    player.Until([] { return PartyCliGetPlayerCount() == 2; });
    player.Wait(1000);
    player.Picture("together_match");
    u32 opponents = 0;
    player.Servers().Run([&] {
        for (const GameInstance & instance : player.Servers().Game().Instances())
            if (instance.place.map == MATCH)
                opponents = static_cast<u32>(
                    std::ranges::count(instance.players, GAME_TEAM_MONSTERS, &GamePlayer::team));
    });
    EXPECT_EQ(opponents, 2u);
    guest.Await(player);
}

static void Watch(Player & player) {
    EnterTown(player, "friend");
    player.Key(GmGetActionKey(CONST_KEY_OPEN_OBSERVE));
    player.Click("Lamplighters vs. Wardens of the Reed");
    player.Wait(500);
    player.Picture("together_watch_list");
    player.Click("ObserveSelect/BtnWatch");
    player.Until([] { return MissionCliGetMapId() == MATCH && GameView() && PartyCliIsObservedParty(); });
    EXPECT_TRUE(MissionCliIsObserver());
    player.Until(
        [] { return AvGetFocusAgent() == CharCliPlayerGetAgent(CharCliPlayerFindByName(u"Sorrel Vane")); });
    const usize samples = CharCliScoreGetHistory(1, 0).size();
    EXPECT_GT(samples, 0u) << "what was played before he came";
    player.Until([=] { return CharCliScoreGetHistory(1, 0).size() > samples; });
    player.Wait(1000);
    player.Picture("together_watch_match");
    player.Until([] { return MissionCliGetMapId() == TOWN; });  // it is over
}

TEST(Journey, AFriendWatchesTheMatch) {
    Guest guest(Watch);
    Player player({.guest = &guest});
    EnterTown(player);
    player.Until([] { return CharCliPlayerFindByName(u"Ilsa Wend") != 0; });
    GoTo(player, ARENA);
    player.Click("Enter");
    AwaitMap(player, MATCH);
    player.Until([] { return MissionCliGetMapId() == ARENA; });
    Arrive(player);
    guest.Await(player);
}

static u32 RankOf(const char16_t * name) {  // 0: he is not in the guild
    u32 cursor = 0;
    while (const GuildMember * member = GuildCliNextMember(&cursor))
        if (std::u16string_view(member->accountName) == name) return member->rank;
    return 0;
}
static void AwaitRanks(Player & player, u32 ilsa, u32 tove, const std::string & picture) {
    player.Until([=] { return RankOf(u"Ilsa Wend") == ilsa && RankOf(u"Tove Brannock") == tove; });
    player.Wait(500);
    player.Picture(picture);
}

static void TakeOver(Player & player) {
    EnterTown(player, "arena");
    player.Key(GmGetActionKey(CONST_KEY_OPEN_GUILD));
    player.Click("Quay Cats (CATS)");  // others have invited him, too
    player.Click("Accept");
    AwaitRanks(player, GUILD_LEADER, GUILD_MEMBER, "together_guild_joined");
    AwaitRanks(player, GUILD_OFFICER, GUILD_LEADER, "together_guild_leads");
    EXPECT_EQ(GuildCliGetPlayerRank(), u32{GUILD_LEADER});
    GuildRequestStart(GUILD_DEMOTE, u"Ilsa Wend");
    AwaitRanks(player, GUILD_MEMBER, GUILD_LEADER, "together_guild_demoted");
}

static void FoundGuild(Player & player) {
    EnterTown(player, "friend");
    player.Servers().Run([&] {
        PeerGame & game = player.Servers().Game();
        game.Run([&] {
            GamePlayer & founder = *game.Find(u"Ilsa Wend");
            EXPECT_EQ(GameGuildCreate(founder, u"Quay Cats", u"CATS"), 0u);
            EXPECT_EQ(GameGuildSetTabard(founder, {.emblem = 7}), 0u);
        });
    });
    player.Until([] { return GuildCliGetPlayerRank() == GUILD_LEADER; });
}

TEST(Journey, AGuildIsHandedOver) {
    Guest guest(TakeOver);
    Player player({.guest = &guest});
    FoundGuild(player);
    player.Key(GmGetActionKey(CONST_KEY_OPEN_GUILD));
    EXPECT_TRUE(GuildCliSendRequest(GUILD_INVITE_AS_MEMBER, 1, u"tove brannock"));
    AwaitRanks(player, GUILD_LEADER, GUILD_MEMBER, "together_guild_host");
    GuildRequestStart(GUILD_SET_LEADER, u"Tove Brannock");
    AwaitRanks(player, GUILD_OFFICER, GUILD_LEADER, "together_guild_host_officer");
    AwaitRanks(player, GUILD_MEMBER, GUILD_LEADER, "together_guild_host_member");
    guest.Await(player);
}

static void Visit(Player & player, const TravelToGuildHall & hall) {
    FrameBroadcast(hall);
    AwaitMap(player, GAME_HALL_MAP);
    player.Wait(1000);
}
static void ExpectToPlayOnInTown(Player & player) {
    FrameBroadcast(LeaveRequested{true});
    player.Until([] { return UiGetState() == UI_STATE_CHAR_SELECT; });
    player.Click("Play");
    player.Until([] { return MissionCliGetMapId() == TOWN; });
    Arrive(player);
}

// The list of characters remembers where he was: not the hall of others, nor one that nobody has any more.
TEST(Journey, WhoEndsHisGuildInItsHallPlaysOn) {
    Player player;
    FoundGuild(player);
    TravelToGuildHall own = {}, others = {};
    player.Until([&] { return GuildCliGetHallKey(&own.key); });
    player.Servers().Run([&] {
        const GameGuild * const guild = player.Servers().Game().states.Get<GameGuilds>().Find(GAME_BOT_GUILD);
        std::ranges::copy(guild->hall.bytes, others.key);
    });
    Visit(player, others);
    player.Picture("together_guest");
    ExpectToPlayOnInTown(player);
    Visit(player, own);
    GuildRequestStart(GUILD_LEAVE, u"");
    player.Until([] { return !GuildCliGetPlayerRank(); });
    ExpectToPlayOnInTown(player);
}

static void ExpectToLeadAmongAllies(Player & player, const std::string & picture) {
    player.Until([] { return GuildCliGetPlayerRank() == GUILD_LEADER && GuildCliGetAllianceLeader(); });
    EXPECT_EQ(std::u16string_view(GuildCliGetName(GuildCliGetPlayerGuildId())), u"Quay Cats");
    EXPECT_EQ(std::u16string_view(GuildCliGetAllianceLeader()->name), GAME_BOT_GUILD);
    player.Wait(500);
    player.Picture(picture);
}

TEST(Journey, AGuildIsAsItWasTheNextEvening) {
    const TestFolder home;
    RunPlayerProcess(home, [](Player & player) {
        FoundGuild(player);
        player.Key(GmGetActionKey(CONST_KEY_OPEN_GUILD));
        player.Click("Guild/Alliance");
        player.Click("Ash and Cinder (ASH)");  // they have asked
        player.Click("Accept");
        ExpectToLeadAmongAllies(player, "together_allied");
    });
    RunPlayerProcess(home, [](Player & player) {
        EnterTown(player, "friend");
        player.Click("Guild/Alliance");  // the window is open, as it was
        ExpectToLeadAmongAllies(player, "together_still_allied");
    });
}
