// Everything goes wrong: answers are late, connections end, downloads break off, the display is taken away. The player
// always learns what has happened and can go on, and has afterwards what he had before.
#include "engine/agent/agent.h"
#include "engine/agent/agmsg.h"
#include "engine/gr/core/grdev.h"
#include "evening.h"
#include "qv/char/chclimove.h"
#include "qv/download/dn.h"
#include "qv/item/itcliinv.h"
#include "qv/mission/mscli.h"
#include "qv/state/msg/chclivendor.h"
#include "qv/state/msg/mscli.h"
#include "qv/state/msg/trdcli.h"
#include "qv/trade/trdcli.h"
#include "qv/ui/uiapi.h"
#include "qv/ui/uievents.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/peer/game/gameitems.h"
#include "sandbox/peer/game/gameworld.h"
#include "testlib/driverreset.h"
#include "testlib/player/undrawn.h"
#include <algorithm>
#include <arpa/inet.h>
#include <csignal>
#include <cstdlib>
#include <sys/resource.h>
#include <sys/socket.h>
#include <unistd.h>

class BadDay : public testing::Test {
protected:
    explicit BadDay(const PlayerOptions & options = {}) : player(options), evening(player) {}

    void CutAt(std::initializer_list<u32> messages, PeerFault::Kind kind = PeerFault::CUT) {
        player.Servers().Run([&] {
            player.Servers().ClearFaults();
            for (const u32 message : messages) player.Servers().Fail({.message = message, .kind = kind});
        });
    }
    void RefuseTravel() {
        constexpr u32 FULL = 19;
        player.Servers().Run([&] {
            player.Servers().Fail({.message = TravelRequest::ID, .kind = PeerFault::REFUSE, .value = FULL});
        });
    }
    void CutNow(u32 protocol) {
        player.Servers().Run([&] {
            for (PeerClient & client : player.Servers().Listener().Clients())
                if (client.wire.IsEnciphered() && client.wire.Protocol() == protocol) client.Reset();
        });
    }
    void LogIn() {
        player.Type("EditAccount", "player@sandbox.invalid");
        player.Type("EditPassword", "sandbox");
        player.Key(OS_KEY_ENTER);
    }
    void ReadNotice(const char * says) {
        player.Await("OK");
        EXPECT_TRUE(player.Sees(says)) << player.Tree();
        player.Click("OK");
    }
    void GoBack() {
        player.Await("Yes");
        EXPECT_TRUE(player.Sees("Reconnect and continue where you were?")) << player.Tree();
        player.Click("Yes");
        Arrive(player);
        player.Until([] { return ItemCliInventoryGetPlayer() != 0; });
    }
    void ExpectServersAgree() {
        u32 gold = 0;
        player.Servers().Run(
            [&] { gold = GameGetInventory(*player.Servers().Game().Find(u"Sorrel Vane")).gold; });
        EXPECT_EQ(ItemCliGetGold(), gold);
    }

    Player player;
    Evening evening;
};

// --- in the game

class BadDayInTown : public BadDay {
protected:
    BadDayInTown() {
        player.Servers().Run([&] { player.Servers().SetGameDelay(120, 80); });
        EnterTown(player);
    }
    void OfferInTrade(u32 item) {
        player.Key(OS_KEY_ENTER);
        player.Type("/trade");  // somebody else asks for it
        player.Key(OS_KEY_ENTER);
        player.Click("Trade");
        player.Until([] { return TradeCliHasPartnerOffer(); });
        EXPECT_TRUE(TradeCliAddItem(item, 1));
        player.Until([=] { return TradeCliIsOffered(item); });
    }
};

TEST_F(BadDayInTown, EndsWell) {
    evening.Do({&Evening::TakeQuest, &Evening::Buy, &Evening::SaveTemplate, &Evening::ChangeOptions});
    Keepsakes has = Keepsakes::Look();
    CutNow(MSG_PROTOCOL_GAME);
    player.Await("Yes");
    player.Picture("badday_cut");
    GoBack();
    EXPECT_EQ(Keepsakes::Look(), has);

    // The deal is done, but nobody hears of it.
    CutAt({ServiceTransact::ID, ServiceTransactStacks::ID}, PeerFault::CUT_AFTER);
    const u32 gold = ItemCliGetGold();
    evening.StartToBuy();
    GoBack();
    CutAt({});
    EXPECT_LT(ItemCliGetGold(), gold);
    ExpectServersAgree();

    OfferInTrade(FindItem(ITEM_TYPE_USABLE));
    has = Keepsakes::Look();
    CutAt({TradeSubmit::ID}, PeerFault::CUT_AFTER);
    player.Click("Submit");
    GoBack();
    EXPECT_EQ(Keepsakes::Look(), has);

    evening.LeaveTown();
    has = Keepsakes::Look();
    player.Key('H', FRAME_MODIFIER_CTRL | FRAME_MODIFIER_SHIFT);  // he looks around
    EXPECT_FALSE(FrameIsUiShown());
    CutNow(MSG_PROTOCOL_GAME);
    player.Await("Yes");
    EXPECT_TRUE(FrameIsUiShown()) << "he would sit before a picture that stands still";
    GoBack();
    EXPECT_EQ(MissionCliGetMapId(), WILDS);
    EXPECT_EQ(Keepsakes::Look(), has);
    evening.Return();

    player.Servers().Run([&] {  // as after ten minutes
        Peer & servers = player.Servers();
        servers.EndTickets(*servers.Game().Find(u"Sorrel Vane")->character);
    });
    CutNow(MSG_PROTOCOL_GAME);
    player.Click("Yes");
    ReadNotice("You were logged out because you were inactive");
    EXPECT_EQ(UiGetState(), UI_STATE_CHAR_SELECT);
}

// A gate whose other side was full: he is told once, and may try again.
TEST_F(BadDayInTown, LeadsThroughTheGateAllTheSame) {
    constexpr u32 FULL = 19, TICK_MS = 50;
    player.Servers().Run([&] {
        GamePlayer & who = *player.Servers().Game().Find(u"Sorrel Vane");
        const Coord2f gate = GameGetMap(TOWN).portals[0].point;
        who.refusal = FULL;
        GameTeleport(*who.instance, *GameFindPlayerAgent(who), {gate.x, gate.y});
        player.Servers().Game().Tick(TICK_MS);
        who.refusal = 0;
    });
    ReadNotice("This location is full.");
    player.Wait(2000);
    EXPECT_FALSE(player.Sees("This location is full.")) << "he still stands there";
    CharCliGoToPoint({60, 1500});
    player.Wait(3000);
    evening.LeaveTown();
}

// --- with the graphics

class BadGraphics : public BadDay {
protected:
    std::vector<u32> Look() {
        std::vector<u32> pixels(1024 * 768);
        TestSkipDraws(false);
        player.StepFrame();
        GrDeviceCaptureFrame(nullptr, GR_FORMAT_ARGB8888, {1024, 768}, pixels.data());
        TestSkipDraws(true);
        return pixels;
    }
    // In levels of a color's 256, where they differ most but for some places: people and water move.
    static void ExpectAlike(const std::vector<u32> & before, const std::vector<u32> & after, f64 moved) {
        constexpr usize WIDTH = 1024, SIDE = 64, ACROSS = WIDTH / SIDE, MOVING = 10;
        std::vector<f64> tiles(before.size() / (SIDE * SIDE));
        for (usize i = 0; i < before.size(); ++i)
            for (const u32 shift : {0, 8, 16})
                tiles[i / WIDTH / SIDE * ACROSS + i % WIDTH / SIDE] += std::abs(
                    static_cast<i32>(before[i] >> shift & 0xFF) - static_cast<i32>(after[i] >> shift & 0xFF));
        std::ranges::nth_element(tiles, tiles.begin() + MOVING, std::greater());
        EXPECT_LT(tiles[MOVING] / (3 * SIDE * SIDE), moved);
    }
    // One picture is lost, and the next one is there again.
    void ResetDriver() {
        const u32 resets = GrDeviceGetResetCount(nullptr);
        TestResetDriver();
        player.StepFrame();
        player.StepFrame();
        EXPECT_EQ(GrDeviceGetResetCount(nullptr), resets + 1);
    }
};

TEST_F(BadGraphics, ComeBackWithTheSamePicture) {
    constexpr f64 SOON = 3, LATER = 12;
    player.Picture("badday_login");
    std::vector<u32> before = Look();
    ResetDriver();
    ExpectAlike(before, Look(), SOON);

    LogIn();
    player.Until([] { return UiGetState() == UI_STATE_CHAR_SELECT; });
    player.Wait(600);
    player.Click("Play");
    player.Until([] { return UiGetState() == UI_STATE_LOADING; });
    ResetDriver();
    Arrive(player);
    player.Key('I');
    player.Picture("badday_town");
    before = Look();
    ResetDriver();
    ResetDriver();
    ExpectAlike(before, Look(), SOON);

    // Another program has taken all of the graphics' memory when the display changes: nothing can be drawn until it
    // goes.
    TestFillVideoMemory(true);
    player.Resize({800, 600});
    player.Wait(500);
    EXPECT_EQ(static_cast<usize>(std::ranges::count(Look(), 0u)), before.size()) << "there is a picture";
    TestFillVideoMemory(false);
    player.Wait(100);
    player.Resize({1024, 768});
    player.Picture("badday_display_again");
    ExpectAlike(before, Look(), LATER);
}

// --- on the way there

TEST_F(BadDay, BeginsAtTheLogin) {
    CutAt({LoginRequest::ID});
    LogIn();
    ReadNotice("The connection to the server was lost.");
    LogIn();
    player.Until([] { return UiGetState() == UI_STATE_CHAR_SELECT; });
    CutNow(MSG_PROTOCOL_LOGIN);  // he looks at his characters, and need not know
    player.Wait(600);

    CutAt({TravelRequest::ID, TravelRequest::ID});  // one lost line is made anew without a word
    player.Click("Play");
    ReadNotice("The connection to the server was lost.");
    EXPECT_EQ(UiGetState(), UI_STATE_CHAR_SELECT) << "he stays where he is";
    AgentApply(AgentAddMsg{.agent = 1,  // told before there is a map that he could stand in
                           .def = AGENT_DEF_CHAR,
                           .direction = {1, 0},
                           .maxSpeed = 235,
                           .moveSpeed = 1,
                           .boundingRadius = 14});
    EXPECT_FALSE(AgentValidate(1));
    CutAt({GameEnterRequest::ID});
    player.Click("Play");
    ReadNotice("The connection to the server was lost.");
    CutAt({MissionReady::ID});
    RefuseTravel();  // to the place that the list of characters remembers: the server knows another one
    player.Click("Play");
    GoBack();
    EXPECT_EQ(MissionCliGetMapId(), TOWN);

    // Between two maps he goes back to the one that he has left.
    const Keepsakes has = Keepsakes::Look();
    CutAt({GameEnterRequest::ID});
    FrameBroadcast(TravelToDistrict{WILDS, 0, 0, 0});
    GoBack();
    EXPECT_EQ(MissionCliGetMapId(), TOWN);
    EXPECT_EQ(Keepsakes::Look(), has);

    RefuseTravel();  // to where he wants to go himself
    FrameBroadcast(TravelToDistrict{WILDS, 0, 0, 0});
    ReadNotice("This location is full.");
}

// --- with next to nothing of the content

class BadDownload : public BadDay {
protected:
    BadDownload() : BadDay({.isNew = true}) {}
};

TEST_F(BadDownload, GoesOn) {
    constexpr u32 CUTS = 10;
    player.Servers().Run([&] {
        PeerFiles & files = player.Servers().Files();
        for (const u32 map : {MAP_TOWN, MAP_WILDS}) files.Corrupt(map, PEER_FILE_TRUNCATED);
    });
    LogIn();
    player.Until([] { return UiGetState() == UI_STATE_CHAR_SELECT; });
    player.Wait(600);
    player.Click("Play");
    for (u32 cut = 0; cut < CUTS; ++cut) {
        player.Wait(300);
        player.Servers().Run([&] {
            for (PeerClient & client : player.Servers().Listener().Clients())
                if (!client.wire.IsEnciphered()) client.Reset();
        });
    }
    Arrive(player);
    player.Until([] { return !DnIsBusy(); });
    player.Picture("badday_downloaded");
    EXPECT_EQ(MissionCliGetMapId(), TOWN);
}

class BadDisk : public BadDay {
protected:
    static constexpr rlim_t ROOM = 20 << 20;  // more than he begins with, and less than a town

    BadDisk() : BadDay({.isNew = true, .onStart = [] { SetRoom(ROOM); }}) {}
    static void SetRoom(rlim_t bytes) {  // a limit on files stands for that of the disk
        rlimit limit;
        signal(SIGXFSZ, SIG_IGN);
        getrlimit(RLIMIT_FSIZE, &limit);
        limit.rlim_cur = std::min(bytes, limit.rlim_max);
        setrlimit(RLIMIT_FSIZE, &limit);
    }
};

TEST_F(BadDisk, IsFullUntilHeMakesRoom) {
    LogIn();
    player.Until([] { return UiGetState() == UI_STATE_CHAR_SELECT; });
    player.Wait(600);
    player.Click("Play");
    ReadNotice("The disk is full,");
    EXPECT_EQ(UiGetState(), UI_STATE_CHAR_SELECT);
    SetRoom(RLIM_INFINITY);
    player.Click("Play");
    Arrive(player);
    player.Until([] { return !DnIsBusy(); });
    player.Picture("badday_room_again");
}

// --- with the plug pulled

// Else the next servers, or those of another test, might be where the previous ones were.
static void KeepSilent(u16 port) {
    const int socketId = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0), yes = 1;
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    setsockopt(socketId, SOL_SOCKET, SO_REUSEADDR, &yes, sizeof(yes));
    EXPECT_EQ(bind(socketId, reinterpret_cast<sockaddr *>(&address), sizeof(address)), 0);
}

// Servers that have moved meanwhile know nothing of the place that he was in. He hears so, and plays on.
TEST(BadEnd, IsNoneForGood) {
    constexpr u32 FIRST_LIFE_MS = 60000;  // each life's clock begins anew
    const TestFolder home;
    RunPlayerProcess(home, [&](Player & player) {
        EnterTown(player);
        Evening(player).Do({&Evening::Buy, &Evening::SaveTemplate});
        player.Wait(5000);  // what he has chosen goes to the servers by itself
        Keepsakes::Look().Write(home);
        Peer & servers = player.Servers();
        servers.Run([&] {
            for (PeerClient & client : servers.Listener().Clients()) client.Reset();
        });
        servers.Advance(1000);  // they keep what he had
        const u16 port = servers.GetPort();
        TestWriteFile(home.File("port"), &port, sizeof(port));
        fflush(stdout);
        _exit(HasFailure());
    });
    if (HasFailure()) return;
    KeepSilent(MemLoad<u16>(TestReadFile(home.File("port")).data()));
    RunPlayerProcess(home, [&](Player & player) {
        player.Wait(FIRST_LIFE_MS);
        player.Type("EditAccount", "player@sandbox.invalid");
        player.Type("EditPassword", "sandbox");
        player.Key(OS_KEY_ENTER);
        player.Await("Yes");
        EXPECT_TRUE(player.Sees("You left the game unexpectedly."));
        player.Click("Yes");
        player.Await("OK");
        EXPECT_TRUE(player.Sees("The server is not responding."));
        player.Click("OK");
        Evening(player).Do({&Evening::Play});
        Keepsakes::Look().ExpectWritten(home);
    });
}
