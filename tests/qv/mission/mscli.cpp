// Travel between game servers. The test replaces the network client and the download client.
#include "qv/mission/mscli.h"
#include "base/archive/file.h"
#include "base/os/system/appinfo.h"
#include "base/rtl/crc.h"
#include "base/rtl/prop.h"
#include "engine/event/event.h"
#include "net/gamelib/gmterritory.h"
#include "qv/account/acctcli.h"
#include "qv/download/dn.h"
#include "qv/net/cli/gc.h"
#include "qv/state/msg/acctcli.h"
#include "qv/state/msg/mscli.h"
#include "testlib/path.h"
#include "testlib/topicharness.h"
#include <cmath>
#include <sys/stat.h>

// --- replacements for the network and download clients ---

static struct {
    u32 travels, enters, leaves;
    GcTravelTarget target;
    bool hasGame;
    u32 unansweredPingMs;
    u32 lastMessageId;
    bool isMapLoadable = true;
    DnManifestProc manifest;
    u32 campaigns = 0x6, matchCampaigns = 0xE;
} s_fake;
static EventContext * s_context;

template <class Record>
static void Post(u32 event, const Record & record) {
    EventPost(s_context, EVENT_IS_RECORDED, event, &record, sizeof(record));
}
void GcTravel(const GcTravelTarget & target) {
    s_fake.target = target;
    ++s_fake.travels;
}
bool TopicSendRaw(u32, const void * record) {
    s_fake.lastMessageId = *static_cast<const u32 *>(record);
    return s_fake.hasGame;
}
void GcDisconnect() {
    ++s_fake.leaves;
    if (std::exchange(s_fake.hasGame, false)) Post(GC_EVENT_GAME_ENDED, GcGameConnection{});
}
void GcEnterGame(const NetAddr &, u32, u32) {
    if (s_fake.hasGame) Post(GC_EVENT_GAME_ENDED, GcGameConnection{});
    s_fake.hasGame = true;
    ++s_fake.enters;
}
bool GcCancel(u32) {
    Post(GC_EVENT_TRAVEL, GcTravelReply{.result = NET_CANCELLED});
    return true;
}
u32 GcGetUnansweredPingMs() { return s_fake.unansweredPingMs; }
u32 GcGetCampaignMask() { return s_fake.campaigns; }
u32 GcGetMatchCampaignMask() { return s_fake.matchCampaigns; }
u32 GcGetAccountFeatureCount(u32 feature) { return feature == 5 ? 3 : 0; }
void DnRequestManifest(u32, const u32 *, DnManifestProc proc, void *, u32) { s_fake.manifest = proc; }
void DnCancelManifest(DnManifestProc, void *) { s_fake.manifest = nullptr; }

class DefaultArchive {
public:
    DefaultArchive() {
        const PropContextScope scope(nullptr);
        m_archive =
            FileOpenArchive(ToProgramPath(m_folder.File("Qv.dat")).c_str(), FILE_OPEN_READ | FILE_OPEN_WRITE);
        FileSetDefaultArchive(m_archive);
        OsSetDataFolder(ToProgramPath(m_folder.Path()).c_str());
    }
    std::string File(const char * name) const { return m_folder.File(name); }
    ~DefaultArchive() {
        const PropContextScope scope(nullptr);
        HandleClose(m_archive);
    }

private:
    TestFolder m_folder;
    HArchive m_archive;
};

class MissionTest : public testing::Test {
protected:
    MissionTest() {
        s_context = EventContextGetActive();
        MissionCliStart();
        const FrameId view = FrameCreate(FRAME_ROOT, FRAME_STYLE_HIDDEN, 1, [](const FrameMsg & msg) {
            if (!msg.Is<MapLoad>()) return FrameCallBaseProc(msg);
            msg.Data<MapLoad>().isLoaded = s_fake.isMapLoadable;
        });
        FrameSubscribe<MapLoad>(view);
    }
    ~MissionTest() override { MissionCliStop(); }

    void Reply(u32 result, u32 token = 1) {
        GcTravelReply reply = {.result = result, .map = 6, .tokenA = token};
        AddrFromString(&reply.server, u"127.0.0.1:7", 0);
        Post(GC_EVENT_TRAVEL, reply);
        harness.Step();
    }
    void LoseConnection(u32 result) {
        s_fake.hasGame = false;
        GcGameConnection ended = {.result = result};
        AddrFromString(&ended.server, u"127.0.0.1:8", 0);
        Post(GC_EVENT_GAME_ENDED, ended);
        harness.Step();
    }
    void ReceiveInstance() {
        harness.Receive(MissionInstanceMsg{
            .map = 6, .ownMap = 6, .kind = 1, .language = 2, .player = PlayerId{3}, .mapFile = 99});
        harness.Receive(MissionFilesMsg{.files = {2, {99, 100}}, .isLast = 1});
        ASSERT_TRUE(s_fake.manifest);
    }
    void Arrive() {
        Reply(0);
        ReceiveInstance();
        s_fake.manifest(nullptr, true);
    }

    DefaultArchive m_archive;
    TopicHarness harness;
    EventSpy<TravelBegan> travelBegan;
    EventSpy<TravelFailed> travelFailed;
    EventSpy<GameLeft> gameLeft;
    EventSpy<MapLoad> mapLoad;
};

TEST_F(MissionTest, TravelLeadsFromGameToGame) {
    MissionCliTravel(
        {.gameType = MISSION_GAME_PVM, .map = 6, .territory = TERRITORY_UNCHANGED, .data = 2, .language = 5});
    MissionCliTravel({});  // ignored: another request is pending
    EXPECT_EQ(s_fake.travels, 1u);
    EXPECT_EQ(s_fake.target.district, 2u);
    EXPECT_FALSE(MissionCliIsConnecting());
    travelBegan.onEvent = [&](const TravelBegan &) { MissionCliOnLeave(); };  // the old view is destroyed
    Arrive();
    EXPECT_EQ(travelBegan.TakeCount() * 10 + mapLoad.TakeCount(), 11u);
    EXPECT_TRUE(MissionCliIsConnecting());
    EXPECT_EQ(MissionCliGetMapId(), 6u);
    EXPECT_EQ(MissionCliGetPlayerId(), 3u);
    EXPECT_EQ(MissionCliGetMap(), MISSION_MAP_GAME);

    s_fake.manifest = nullptr;
    harness.Receive(MissionFilesMsg{.isLast = 1});
    EXPECT_FALSE(s_fake.manifest) << "the map is loaded only once";

    // Travel by a portal: the old game ends first, but the client does not return to the character selection.
    harness.Receive(MissionTravelMsg{.map = 5});
    gameLeft.onEvent = [&](const GameLeft &) {
        EXPECT_TRUE(MissionCliIsConnecting());
        EXPECT_EQ(MissionCliGetMapId(), 6u);  // still readable
    };
    harness.Step();
    EXPECT_EQ(gameLeft.TakeCount(), 1u);
    EXPECT_EQ(MissionCliGetMapId(), NO_MAP);
    EXPECT_EQ(s_fake.leaves, 0u);
    ReceiveInstance();
    s_fake.manifest(nullptr, true);

    gameLeft.onEvent = [&](const GameLeft &) { EXPECT_FALSE(MissionCliIsConnecting()); };
    MissionCliOnLeave();
    EXPECT_EQ(gameLeft.TakeCount(), 0u);  // events are never sent inside a call
    harness.Step();
    EXPECT_EQ(gameLeft.TakeCount(), 1u);
    EXPECT_EQ(gameLeft.last.code, 0u);
    MissionCliOnLeave();
    EXPECT_EQ(s_fake.leaves, 1u);
}

TEST_F(MissionTest, EachFailureIsReportedOnce) {
    MissionCliTravel({.gameType = MISSION_GAME_PVM, .map = 6, .territory = TERRITORY_UNCHANGED, .data = 2});
    Reply(19);
    EXPECT_EQ(travelFailed.TakeCount(), 1u);
    EXPECT_EQ(travelFailed.last.code, 19u);
    EXPECT_EQ(AddrGetPort(travelFailed.last.server), 7u);
    EXPECT_TRUE(travelFailed.last.wasDistrictChosen) << "another district may be available";
    MissionCliTravel({});
    MissionCliCancelTravel();
    harness.Step();
    EXPECT_EQ(travelFailed.last.code, u32{NET_CANCELLED});

    for (const bool isDownloaded : {false, true}) {  // failed download; failed loading
        s_fake.isMapLoadable = false;
        Reply(0);
        ReceiveInstance();
        s_fake.manifest(nullptr, isDownloaded);
        harness.Step();
        EXPECT_EQ(gameLeft.TakeCount(), 1u);
        EXPECT_EQ(gameLeft.last.code, u32{NET_NO_CONNECTION});
        EXPECT_FALSE(MissionCliIsConnecting());
    }
    Reply(0);
    LoseConnection(NET_NO_CONNECTION);  // the new server does not answer
    EXPECT_EQ(gameLeft.TakeCount(), 1u);
    Reply(0);
    ReceiveInstance();
    LoseConnection(NET_CONNECTION_LOST);  // during the download, which must be cancelled
    EXPECT_FALSE(s_fake.manifest);
    EXPECT_EQ(AddrGetPort(gameLeft.last.server), 8u);
}

static constexpr char RECONNECT_FILE[] = "reconnect42d3dac4.dat";  // of account {{1}}

TEST_F(MissionTest, LostConnectionAllowsReturn) {
    const NetKey account = {{1}}, otherAccount = {{2}};
    MissionCliSetAccountKey(account);
    EXPECT_FALSE(MissionCliHasReconnect(account));
    Arrive();
    LoseConnection(NET_CONNECTION_LOST);
    EXPECT_FALSE(MissionCliHasReconnect(otherAccount));
    ASSERT_TRUE(MissionCliHasReconnect(account));
    struct stat file;
    ASSERT_EQ(stat(m_archive.File(RECONNECT_FILE).c_str(), &file), 0);
    EXPECT_EQ(file.st_mode & 077, 0u) << "the file allows access to the account's game";
    MissionCliSetAccountKey(otherAccount);  // as in a second client on the same computer
    Arrive();
    MissionCliOnLeave();
    harness.Step();
    MissionCliSetAccountKey(account);
    const u32 enters = s_fake.enters;
    EXPECT_TRUE(MissionCliReconnect());
    EXPECT_EQ(s_fake.enters, enters + 1);
    ReceiveInstance();
    s_fake.manifest(nullptr, true);
    MissionCliOnLeave();  // deliberately, possibly because the program exits
    EXPECT_FALSE(MissionCliHasReconnect(account));
    harness.Step();
    EXPECT_FALSE(MissionCliHasReconnect(account));
    EXPECT_FALSE(MissionCliReconnect());

    Arrive();
    LoseConnection(NET_CONNECTION_LOST);
    ASSERT_TRUE(MissionCliReconnect());
    LoseConnection(NET_NO_CONNECTION);  // the network is still down
    ASSERT_TRUE(MissionCliReconnect());
    LoseConnection(NET_CONNECTION_LOST);  // before the server's answer
    ASSERT_TRUE(MissionCliReconnect());
    ReceiveInstance();
    s_fake.manifest(nullptr, false);  // the download has failed
    harness.Step();
    ASSERT_TRUE(MissionCliReconnect());
    s_fake.lastMessageId = 0;
    MissionCliStop();  // the player closes the program, which is waiting for the server
    MissionCliStart();
    EXPECT_TRUE(MissionCliHasReconnect(account));
    EXPECT_EQ(s_fake.lastMessageId, 0u) << "the server would give up the player's place";
    harness.Receive(MissionTravelMsg{.result = NET_RECONNECT_EXPIRED});
    EXPECT_FALSE(MissionCliHasReconnect(account)) << "the game has refused the player";
    harness.Step();

    s_fake.unansweredPingMs = 3500;  // the connection is lost, but the client has not given it up yet
    Reply(0);
    ReceiveInstance();
    s_fake.lastMessageId = 0;
    MissionCliStop();  // the player closes the program, which is loading
    MissionCliStart();
    EXPECT_TRUE(MissionCliHasReconnect(account));
    s_fake.manifest(nullptr, true);
    s_fake.lastMessageId = 0;
    MissionCliOnLeave();
    EXPECT_TRUE(MissionCliHasReconnect(account)) << "the program may be closing";
    EXPECT_EQ(s_fake.lastMessageId, 0u);
    harness.Step();
    EXPECT_FALSE(MissionCliHasReconnect(account)) << "the player has logged out";
    s_fake.unansweredPingMs = 0;

    Arrive();
    LoseConnection(NET_CONNECTION_LOST);
    for (u32 i = 0; i < 700; ++i) harness.Step(1000);
    EXPECT_FALSE(MissionCliHasReconnect(account));
}

// Loading takes as long as the download, and programs can crash meanwhile. The player returns to the last game that
// has accepted the connection.
TEST_F(MissionTest, LostConnectionWhileLoadingReturnsToTheNewGame) {
    const NetKey account = {{1}};
    constexpr usize TOKEN = 60, CRC = 69;  // offsets in the record
    const auto getReconnectToken = [&] {
        if (!MissionCliHasReconnect(account)) return 0u;
        return MemLoad<u32>(TestReadFile(m_archive.File(RECONNECT_FILE)).data() + TOKEN);
    };
    MissionCliSetAccountKey(account);
    Arrive();
    EXPECT_EQ(getReconnectToken(), 1u);
    Reply(0, 2);
    harness.Step();  // the end of the previous game
    EXPECT_EQ(getReconnectToken(), 1u) << "the next game has not accepted the player yet";
    ReceiveInstance();
    EXPECT_EQ(getReconnectToken(), 2u);
    LoseConnection(NET_CONNECTION_LOST);
    EXPECT_EQ(getReconnectToken(), 2u);

    Reply(0, 3);
    ReceiveInstance();
    MissionCliStop();  // the player closes the program
    EXPECT_EQ(getReconnectToken(), 0u);
    EXPECT_EQ(s_fake.lastMessageId, MissionLeave::ID) << "party members would wait for the player";
    MissionCliStart();
    LoseConnection(NET_CONNECTION_LOST);

    for (const bool isOtherClientOnThisComputer : {false, true}) {
        constexpr u32 OTHER_TOKEN = 9;
        Arrive();
        if (isOtherClientOnThisComputer) {
            std::vector<u8> record = TestReadFile(m_archive.File(RECONNECT_FILE));
            MemStore(record.data() + TOKEN, OTHER_TOKEN);
            MemStore(record.data() + CRC, Crc32(0, record.data(), CRC));
            TestWriteFile(m_archive.File(RECONNECT_FILE), record.data(), record.size());
        }
        harness.Receive(MissionTravelMsg{.result = NET_LOGGED_IN_ELSEWHERE});
        LoseConnection(NET_CONNECTION_LOST);
        EXPECT_EQ(gameLeft.last.code, u32{NET_LOGGED_IN_ELSEWHERE});
        EXPECT_EQ(travelFailed.TakeCount(), 0u);
        EXPECT_EQ(getReconnectToken(), isOtherClientOnThisComputer ? OTHER_TOKEN : 0)
            << "returning would disconnect the other client, which can still return itself";
    }

    Reply(0);
    const TestVerifyScope expectedFailures;
    harness.Receive(MissionInstanceMsg{.map = 878});
    harness.Step();
    EXPECT_EQ(gameLeft.last.code, u32{NET_CLIENT_OUTDATED}) << "a map of a newer program version";
}

TEST_F(MissionTest, ChaptersAndFeaturesFollowTheAccount) {
    EXPECT_EQ(MissionCliGetPvmChapters(), 0x7u);
    EXPECT_EQ(MissionCliGetPvpChapters(), 0xFu);
    s_fake.campaigns = s_fake.matchCampaigns = 0;
    EXPECT_EQ(MissionCliGetChapterMask(), 0xFu);
    MissionCliResetChapterMasks();
    EXPECT_EQ(MissionCliGetChapterMask(), 0u);

    EventSpy<AccountFeatureChanged> changed;
    harness.Receive(AccountUsageMsg{.usedFeatures = {1, {{5, 1}}}});
    EXPECT_EQ(changed.TakeCount(), 1u);
    EXPECT_EQ(AcctCliFeatureGetAvailable(5), 2u);
    harness.Receive(AccountUsageMsg{.usedFeatures = {1, {{5, 9}}}});
    EXPECT_EQ(AcctCliFeatureGetAvailable(5), 0u);
    Post(GC_EVENT_FEATURE, GcFeature{.feature = 7, .count = 1});
    harness.Step();
    EXPECT_EQ(changed.last.feature, 7u);
}

TEST_F(MissionTest, InvalidInstancesAreIgnored) {
    const TestVerifyScope expectedFailures;
    EventSpy<PlayerFlagsChanged> flags;
    harness.Receive(MissionInstanceMsg{.map = 878});
    harness.Receive(MissionInstanceMsg{.map = 5, .language = 11});
    harness.Receive(MissionInstanceMsg{.map = 5, .facing = NAN});
    EXPECT_EQ(MissionCliGetMapId(), NO_MAP);
    harness.Receive(MissionFilesMsg{.isLast = 1});
    EXPECT_FALSE(s_fake.manifest);
    harness.Receive(MissionFlagsMsg{.flags = MISSION_IS_GAME_MASTER});
    EXPECT_TRUE(MissionCliIsGameMaster());
    EXPECT_EQ(flags.TakeCount(), 1u);
}
