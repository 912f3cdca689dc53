// Faults during play: late replies, lost connections, aborted downloads, a reset of the GPU, a full disk. The client always
// reports the fault, the player can continue, and nothing is lost.
#include "engine/agent/agent.h"
#include "engine/agent/agmsg.h"
#include "engine/gr/core/grdev.h"
#include "playsession.h"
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
#include "sandbox/peer/game/gameworld.h"
#include "sandbox/peer/game/item/gameitems.h"
#include "testlib/driverreset.h"
#include "testlib/player/skipdraws.h"
#include <algorithm>
#include <arpa/inet.h>
#include <csignal>
#include <cstdlib>
#include <sys/resource.h>
#include <sys/socket.h>
#include <unistd.h>

class FaultTest : public testing::Test {
protected:
    explicit FaultTest(const PlayerOptions & options = {}) : player(options), session(player) {}

    void DisconnectAt(std::initializer_list<u32> messages, PeerFault::Kind kind = PeerFault::DISCONNECT) {
        player.Servers().Run([&] {
            player.Servers().ClearFaults();
            for (const u32 message : messages) player.Servers().Fail({.messageId = message, .kind = kind});
        });
    }
    void RefuseTravel() {
        constexpr u32 MAP_IS_FULL = 19;
        player.Servers().Run([&] {
            player.Servers().Fail(
                {.messageId = TravelRequest::ID, .kind = PeerFault::REFUSE, .value = MAP_IS_FULL});
        });
    }
    void DisconnectNow(u32 protocol) {
        player.Servers().Run([&] {
            for (PeerClient & client : player.Servers().Listener().Clients())
                if (client.wire.IsEncrypted() && client.wire.Protocol() == protocol) client.Reset();
        });
    }
    void LogIn() {
        player.Type("EditAccount", "player@sandbox.invalid");
        player.Type("EditPassword", "sandbox");
        player.PressKey(OS_KEY_ENTER);
    }
    void CloseNotice(const char * text) {
        player.WaitForFrame("OK");
        EXPECT_TRUE(player.CanSee(text)) << player.DumpFrames();
        player.Click("OK");
    }
    void Reconnect() {
        player.WaitForFrame("Yes");
        EXPECT_TRUE(player.CanSee("Reconnect and continue where you left off?")) << player.DumpFrames();
        player.Click("Yes");
        WaitForArrival(player);
        player.WaitUntil([] { return ItemCliInventoryGetPlayer() != 0; });
    }
    void ExpectSameGoldOnServer() {
        u32 gold = 0;
        player.Servers().Run(
            [&] { gold = GameGetInventory(*player.Servers().Game().FindPlayer(u"Sorrel Vane")).gold; });
        EXPECT_EQ(ItemCliGetGold(), gold);
    }

    Player player;
    PlaySession session;
};

// --- in the game

class TownFaultTest : public FaultTest {
protected:
    TownFaultTest() {
        player.Servers().Run([&] { player.Servers().SetGameDelay(120, 80); });
        EnterTown(player);
    }
    void OfferInTrade(u32 item) {
        player.PressKey(OS_KEY_ENTER);
        player.Type("/trade");  // the server simulates another player's request
        player.PressKey(OS_KEY_ENTER);
        player.Click("Trade");
        player.WaitUntil([] { return TradeCliHasPartnerOffer(); });
        EXPECT_TRUE(TradeCliAddItem(item, 1));
        player.WaitUntil([=] { return TradeCliIsOffered(item); });
    }
};

TEST_F(TownFaultTest, ReconnectRestoresProgress) {
    session.RunSteps({&PlaySession::AcceptQuest, &PlaySession::BuyItem, &PlaySession::SaveSkillTemplate,
                      &PlaySession::ChangeOptions});
    SavedProgress progress = SavedProgress::Capture();
    // Journeys that were requested during the interruption: one fails, one could begin later.
    constexpr u32 REPLY_DELAY_MS = 8000;
    player.Servers().Run([&] {
        player.Servers().Fail(
            {.messageId = TravelRequest::ID, .kind = PeerFault::DELAY, .value = REPLY_DELAY_MS});
    });
    FrameBroadcast(TravelToDistrict{WILDS, 0, 0, 0});
    player.Wait(500);
    DisconnectNow(MSG_PROTOCOL_GAME);
    player.WaitForFrame("Yes");
    FrameBroadcast(TravelFailed{NET_DESTINATION_UNAVAILABLE});
    player.TakeScreenshot("fault_reconnect");
    player.Wait(REPLY_DELAY_MS);
    Reconnect();
    EXPECT_EQ(MissionCliGetMapId(), TOWN);
    EXPECT_EQ(SavedProgress::Capture(), progress);

    // The server completes the purchase, but the connection is lost before its reply.
    DisconnectAt({ServiceTransact::ID, ServiceTransactStacks::ID}, PeerFault::DISCONNECT_AFTER);
    const u32 gold = ItemCliGetGold();
    session.RequestPurchase();
    Reconnect();
    DisconnectAt({});
    EXPECT_LT(ItemCliGetGold(), gold);
    ExpectSameGoldOnServer();

    OfferInTrade(FindItem(ITEM_TYPE_USABLE));
    progress = SavedProgress::Capture();
    DisconnectAt({TradeSubmit::ID}, PeerFault::DISCONNECT_AFTER);
    player.Click("Submit");
    Reconnect();
    EXPECT_EQ(SavedProgress::Capture(), progress);

    session.LeaveTown();
    progress = SavedProgress::Capture();
    player.PressKey('H', FRAME_MODIFIER_CTRL | FRAME_MODIFIER_SHIFT);  // hides the interface
    EXPECT_FALSE(FrameIsUiShown());
    DisconnectNow(MSG_PROTOCOL_GAME);
    player.WaitForFrame("Yes");
    EXPECT_TRUE(FrameIsUiShown()) << "the question would be invisible";
    Reconnect();
    EXPECT_EQ(MissionCliGetMapId(), WILDS);
    EXPECT_EQ(SavedProgress::Capture(), progress);
    session.ReturnToTown();

    player.Servers().Run([&] {  // as if ten minutes had passed
        Peer & servers = player.Servers();
        servers.RemoveTickets(*servers.Game().FindPlayer(u"Sorrel Vane")->character);
    });
    DisconnectNow(MSG_PROTOCOL_GAME);
    player.Click("Yes");
    CloseNotice("You can no longer reconnect: the location that you were in has closed.");
    EXPECT_EQ(UiGetState(), UI_STATE_CHAR_SELECT);
}

// The player stands in a portal whose destination is full: one notice appears, and the portal works again afterwards.
TEST_F(TownFaultTest, PortalToFullMapCanBeRetried) {
    constexpr u32 MAP_IS_FULL = 19, TICK_MS = 50;
    player.Servers().Run([&] {
        GamePlayer & gamePlayer = *player.Servers().Game().FindPlayer(u"Sorrel Vane");
        const Coord2f portal = GameGetMap(TOWN).portals[0].point;
        gamePlayer.simulatedError = MAP_IS_FULL;
        GameTeleport(*gamePlayer.instance, *GameFindPlayerAgent(gamePlayer), {portal.x, portal.y});
        player.Servers().Game().Tick(TICK_MS);
        gamePlayer.simulatedError = 0;
    });
    CloseNotice("This location is full.");
    player.Wait(2000);
    EXPECT_FALSE(player.CanSee("This location is full.")) << "a second notice in the same portal";
    CharCliGoToPoint({60, 1500});
    player.Wait(3000);
    session.LeaveTown();
}

// --- graphics

class GraphicsFaultTest : public FaultTest {
protected:
    std::vector<u32> CaptureFrame() {
        std::vector<u32> pixels(1024 * 768);
        TestSkipDraws(false);
        player.StepFrame();
        GrDeviceCaptureFrame(nullptr, GR_FORMAT_ARGB8888, {1024, 768}, pixels.data());
        TestSkipDraws(true);
        return pixels;
    }
    // Compares the mean colour difference of tiles (0 to 255). Ignores the 10 tiles that differ most, because people and water
    // move.
    static void ExpectSimilarFrames(const std::vector<u32> & previousFrame,
                                    const std::vector<u32> & currentFrame, f64 maxDifference) {
        constexpr usize WIDTH = 1024, TILE_SIZE = 64, TILES_PER_ROW = WIDTH / TILE_SIZE, CHANGING_TILES = 10;
        std::vector<f64> tiles(previousFrame.size() / (TILE_SIZE * TILE_SIZE));
        for (usize i = 0; i < previousFrame.size(); ++i)
            for (const u32 shift : {0, 8, 16})
                tiles[i / WIDTH / TILE_SIZE * TILES_PER_ROW + i % WIDTH / TILE_SIZE] +=
                    std::abs(static_cast<i32>(previousFrame[i] >> shift & 0xFF) -
                             static_cast<i32>(currentFrame[i] >> shift & 0xFF));
        std::ranges::nth_element(tiles, tiles.begin() + CHANGING_TILES, std::greater());
        EXPECT_LT(tiles[CHANGING_TILES] / (3 * TILE_SIZE * TILE_SIZE), maxDifference);
    }
    // One frame is lost, and the next is complete again.
    void ResetDriver() {
        const u32 resetCount = GrDeviceGetResetCount(nullptr);
        TestSimulateDriverReset();
        player.StepFrame();
        player.StepFrame();
        EXPECT_EQ(GrDeviceGetResetCount(nullptr), resetCount + 1);
    }
};

TEST_F(GraphicsFaultTest, DriverResetRestoresFrame) {
    constexpr f64 MAX_DIFFERENCE = 3, MAX_DIFFERENCE_LATER = 12;
    player.TakeScreenshot("fault_login");
    std::vector<u32> previousFrame = CaptureFrame();
    ResetDriver();
    ExpectSimilarFrames(previousFrame, CaptureFrame(), MAX_DIFFERENCE);

    LogIn();
    player.WaitUntil([] { return UiGetState() == UI_STATE_CHAR_SELECT; });
    player.Wait(600);
    player.Click("Play");
    player.WaitUntil([] { return UiGetState() == UI_STATE_LOADING; });
    ResetDriver();
    WaitForArrival(player);
    player.PressKey('I');
    player.TakeScreenshot("fault_town");
    previousFrame = CaptureFrame();
    ResetDriver();
    ResetDriver();
    ExpectSimilarFrames(previousFrame, CaptureFrame(), MAX_DIFFERENCE);

    // Another program uses all video memory when the window is resized. Nothing can be drawn until it ends.
    TestFillVideoMemory(true);
    player.Resize({800, 600});
    player.Wait(500);
    EXPECT_EQ(static_cast<usize>(std::ranges::count(CaptureFrame(), 0u)), previousFrame.size())
        << "something was drawn";
    TestFillVideoMemory(false);
    player.Wait(100);
    player.Resize({1024, 768});
    player.TakeScreenshot("fault_display_restored");
    ExpectSimilarFrames(previousFrame, CaptureFrame(), MAX_DIFFERENCE_LATER);
}

// --- login and travel

TEST_F(FaultTest, LostConnectionDuringLoginOrTravelCanBeRetried) {
    DisconnectAt({LoginRequest::ID});
    LogIn();
    CloseNotice("The connection to the server was lost.");
    LogIn();
    player.WaitUntil([] { return UiGetState() == UI_STATE_CHAR_SELECT; });
    DisconnectNow(MSG_PROTOCOL_LOGIN);  // the character list needs no connection, so nothing is reported
    player.Wait(600);

    DisconnectAt({TravelRequest::ID,
                  TravelRequest::ID});  // the client reports only the second lost connection in a row
    player.Click("Play");
    CloseNotice("The connection to the server was lost.");
    EXPECT_EQ(UiGetState(), UI_STATE_CHAR_SELECT) << "the client has left the character list";
    AgentApply(AgentAddMsg{.agent = 1,  // arrives before a map is loaded
                           .def = AGENT_DEF_CHAR,
                           .direction = {1, 0},
                           .maxSpeed = 235,
                           .moveSpeed = 1,
                           .boundingRadius = 14});
    EXPECT_FALSE(AgentValidate(1));
    DisconnectAt({GameEnterRequest::ID});
    player.Click("Play");
    CloseNotice("The connection to the server was lost.");
    DisconnectAt({MissionReady::ID});
    RefuseTravel();  // to the map stored with the character: the server then chooses another one
    player.Click("Play");
    Reconnect();
    EXPECT_EQ(MissionCliGetMapId(), TOWN);

    // A connection lost between two maps leads back to the previous one.
    const SavedProgress progress = SavedProgress::Capture();
    DisconnectAt({GameEnterRequest::ID});
    FrameBroadcast(TravelToDistrict{WILDS, 0, 0, 0});
    Reconnect();
    EXPECT_EQ(MissionCliGetMapId(), TOWN);
    EXPECT_EQ(SavedProgress::Capture(), progress);

    RefuseTravel();  // to the map that the player has chosen
    FrameBroadcast(TravelToDistrict{WILDS, 0, 0, 0});
    CloseNotice("This location is full.");
}

// --- downloads

class DownloadFaultTest : public FaultTest {
protected:
    DownloadFaultTest() : FaultTest({.isNewInstallation = true}) {}
};

TEST_F(DownloadFaultTest, DownloadContinuesAfterLostConnections) {
    constexpr u32 DISCONNECTS = 10;
    player.Servers().Run([&] {
        PeerFiles & files = player.Servers().Files();
        for (const u32 map : {MAP_TOWN, MAP_WILDS}) files.Corrupt(map, PEER_FILE_TRUNCATED);
    });
    LogIn();
    player.WaitUntil([] { return UiGetState() == UI_STATE_CHAR_SELECT; });
    player.Wait(600);
    player.Click("Play");
    for (u32 i = 0; i < DISCONNECTS; ++i) {
        player.Wait(300);
        player.Servers().Run([&] {
            for (PeerClient & client : player.Servers().Listener().Clients())
                if (!client.wire.IsEncrypted()) client.Reset();
        });
    }
    WaitForArrival(player);
    player.WaitUntil([] { return !DnIsBusy(); });
    player.TakeScreenshot("fault_downloaded");
    EXPECT_EQ(MissionCliGetMapId(), TOWN);
}

class FullDiskTest : public FaultTest {
protected:
    static constexpr rlim_t FILE_SIZE_LIMIT =
        20 << 20;  // bytes: enough for the initial content, not for the town

    FullDiskTest()
        : FaultTest(
              {.isNewInstallation = true, .onServersReady = [] { SetFileSizeLimit(FILE_SIZE_LIMIT); }}) {}
    static void SetFileSizeLimit(rlim_t bytes) {  // simulates a full disk
        rlimit limit;
        signal(SIGXFSZ, SIG_IGN);
        getrlimit(RLIMIT_FSIZE, &limit);
        limit.rlim_cur = std::min(bytes, limit.rlim_max);
        setrlimit(RLIMIT_FSIZE, &limit);
    }
};

TEST_F(FullDiskTest, DownloadContinuesWhenSpaceIsFree) {
    LogIn();
    player.WaitUntil([] { return UiGetState() == UI_STATE_CHAR_SELECT; });
    player.Wait(600);
    player.Click("Play");
    CloseNotice("Your disk is full,");
    EXPECT_EQ(UiGetState(), UI_STATE_CHAR_SELECT);
    SetFileSizeLimit(RLIM_INFINITY);
    player.Click("Play");
    WaitForArrival(player);
    player.WaitUntil([] { return !DnIsBusy(); });
    player.TakeScreenshot("fault_disk_freed");
}

// --- crash of client and servers

// Otherwise the next servers, or those of another test, could get the port of the crashed ones.
static void ReservePort(u16 port) {
    const int socketId = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0), yes = 1;
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    setsockopt(socketId, SOL_SOCKET, SO_REUSEADDR, &yes, sizeof(yes));
    EXPECT_EQ(bind(socketId, reinterpret_cast<sockaddr *>(&address), sizeof(address)), 0);
}

// After the crash the servers run on another port, so the client cannot reconnect to the old map. It offers another attempt
// each time, and the player can continue without.
TEST(FaultRecovery, ProgressSurvivesCrash) {
    // Longer than the first session, because the clock of each process starts again.
    constexpr u32 FIRST_SESSION_MS = 60000;
    const TestFolder home;
    RunPlayerProcess(home, [&](Player & player) {
        EnterTown(player);
        PlaySession(player).RunSteps({&PlaySession::BuyItem, &PlaySession::SaveSkillTemplate});
        player.Wait(5000);  // the client sends changed settings automatically
        SavedProgress::Capture().Write(home);
        Peer & servers = player.Servers();
        servers.Run([&] {
            for (PeerClient & client : servers.Listener().Clients()) client.Reset();
        });
        servers.Advance(1000);  // the servers save the character
        const u16 port = servers.GetPort();
        TestWriteFile(home.File("port"), &port, sizeof(port));
        fflush(stdout);
        _exit(HasFailure());
    });
    if (HasFailure()) return;
    ReservePort(MemLoad<u16>(TestReadFile(home.File("port")).data()));
    RunPlayerProcess(home, [&](Player & player) {
        player.Wait(FIRST_SESSION_MS);
        player.Type("EditAccount", "player@sandbox.invalid");
        player.Type("EditPassword", "sandbox");
        player.PressKey(OS_KEY_ENTER);
        player.WaitForFrame("Yes");
        EXPECT_TRUE(player.CanSee("You left the game unexpectedly."));
        for (u32 attempt = 0; attempt < 2; ++attempt) {
            player.Click("Yes");
            player.WaitForFrame("Yes");
            EXPECT_TRUE(player.CanSee("The server did not respond, and may be busy."));
        }
        player.TakeScreenshot("fault_no_answer");
        player.Click("No");
        PlaySession(player).RunSteps({&PlaySession::PlayCharacter});
        SavedProgress::Capture().ExpectWritten(home);
    });
}
