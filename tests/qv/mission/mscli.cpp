// The way from one game server to the next, with a server's client that does as it is told.
#include "qv/mission/mscli.h"
#include "base/archive/file.h"
#include "base/os/system/appinfo.h"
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
#include <sys/stat.h>

// --- in the place of the servers' client and of the download client

static struct {
    u32 travels, enters, leaves;
    GcTravelTarget target;
    bool hasGame;
    u32 sent;  // the last message's number
    bool canLoad = true;
    DnManifestProc manifest;
    u32 campaigns = 0x6, matchCampaigns = 0xE;
} s_net;
static EventContext * s_context;

template <class Record>
static void Post(u32 event, const Record & record) {
    EventPost(s_context, false, event, &record, sizeof(record));
}
void GcTravel(const GcTravelTarget & target) {
    s_net.target = target;
    ++s_net.travels;
}
bool TopicSendRaw(u32, const void * record) {
    s_net.sent = *static_cast<const u32 *>(record);
    return s_net.hasGame;
}
void GcDisconnect() {
    ++s_net.leaves;
    if (std::exchange(s_net.hasGame, false)) Post(GC_EVENT_GAME_ENDED, GcGameConnection{});
}
void GcEnterGame(const NetAddr &, u32, u32) {
    if (s_net.hasGame) Post(GC_EVENT_GAME_ENDED, GcGameConnection{});
    s_net.hasGame = true;
    ++s_net.enters;
}
bool GcCancel(u32) {
    Post(GC_EVENT_TRAVEL, GcTravelReply{.result = NET_CANCELLED});
    return true;
}
u32 GcGetCampaigns() { return s_net.campaigns; }
u32 GcGetMatchCampaigns() { return s_net.matchCampaigns; }
u32 GcGetAccountFeatureCount(u32 feature) { return feature == 5 ? 3 : 0; }
void DnRequestManifest(u32, const u32 *, DnManifestProc proc, void *, u32) { s_net.manifest = proc; }
void DnCancelManifest(DnManifestProc, void *) { s_net.manifest = nullptr; }

class Archive {  // the default one
public:
    Archive() {
        const PropContextScope scope(nullptr);
        m_archive =
            FileOpenArchive(ToProgramPath(m_folder.File("Qv.dat")).c_str(), FILE_OPEN_READ | FILE_OPEN_WRITE);
        FileSetDefaultArchive(m_archive);
        OsSetDataFolder(ToProgramPath(m_folder.Path()).c_str());
    }
    std::string File(const char * name) const { return m_folder.File(name); }
    ~Archive() {
        const PropContextScope scope(nullptr);
        HandleClose(m_archive);
    }

private:
    TestFolder m_folder;
    HArchive m_archive;
};

class Mission : public testing::Test {
protected:
    Mission() {
        s_context = EventContextGetActive();
        MissionCliStart();
        const FrameId view = FrameCreate(FRAME_ROOT, FRAME_STYLE_HIDDEN, 1, [](const FrameMsg & msg) {
            if (!msg.Is<MapLoad>()) return FrameCallBaseProc(msg);
            msg.Data<MapLoad>().isLoaded = s_net.canLoad;
        });
        FrameSubscribe<MapLoad>(view);
    }
    ~Mission() override { MissionCliStop(); }

    void Reply(u32 result, u32 token = 1) {
        GcTravelReply reply = {.result = result, .map = 6, .tokenA = token};
        AddrFromString(&reply.server, u"127.0.0.1:7", 0);
        Post(GC_EVENT_TRAVEL, reply);
        harness.Step();
    }
    void Lose(u32 result) {
        s_net.hasGame = false;
        GcGameConnection ended = {.result = result};
        AddrFromString(&ended.server, u"127.0.0.1:8", 0);
        Post(GC_EVENT_GAME_ENDED, ended);
        harness.Step();
    }
    void Instance() {
        harness.Receive(MissionInstanceMsg{
            .map = 6, .ownMap = 6, .kind = 1, .language = 2, .player = PlayerId{3}, .mapFile = 99});
        harness.Receive(MissionFilesMsg{.files = {2, {99, 100}}, .isLast = 1});
        ASSERT_TRUE(s_net.manifest);
    }
    void Arrive() {
        Reply(0);
        Instance();
        s_net.manifest(nullptr, true);
    }

    Archive archive;
    TopicHarness harness;
    EventSpy<TravelBegan> began;
    EventSpy<TravelFailed> failed;
    EventSpy<GameLeft> left;
    EventSpy<MapLoad> load;
};

TEST_F(Mission, GoesFromGameToGame) {
    MissionCliTravel(
        {.gameType = MISSION_GAME_PVM, .map = 6, .territory = TERRITORY_UNCHANGED, .data = 2, .value = 5});
    MissionCliTravel({});  // one at a time
    EXPECT_EQ(s_net.travels, 1u);
    EXPECT_EQ(s_net.target.district, 2u);
    EXPECT_FALSE(MissionCliIsConnecting());
    began.onEvent = [&](const TravelBegan &) { MissionCliOnLeave(); };  // as the old view does when it goes
    Arrive();
    EXPECT_EQ(began.TakeCount() * 10 + load.TakeCount(), 11u);
    EXPECT_TRUE(MissionCliIsConnecting());
    EXPECT_EQ(MissionCliGetMapId(), 6u);
    EXPECT_EQ(MissionCliGetPlayerId(), 3u);
    EXPECT_EQ(MissionCliGetMap(), MISSION_MAP_GAME);

    s_net.manifest = nullptr;
    harness.Receive(MissionFilesMsg{.isLast = 1});
    EXPECT_FALSE(s_net.manifest) << "the map comes once";

    // A portal: the old game's end comes first, and is no way back to the first screens.
    harness.Receive(MissionTravelMsg{.map = 5});
    left.onEvent = [&](const GameLeft &) {
        EXPECT_TRUE(MissionCliIsConnecting());
        EXPECT_EQ(MissionCliGetMapId(), 6u);  // still readable
    };
    harness.Step();
    EXPECT_EQ(left.TakeCount(), 1u);
    EXPECT_EQ(MissionCliGetMapId(), MISSION_NO_MAP);
    EXPECT_EQ(s_net.leaves, 0u);
    Instance();
    s_net.manifest(nullptr, true);

    left.onEvent = [&](const GameLeft &) { EXPECT_FALSE(MissionCliIsConnecting()); };
    MissionCliOnLeave();
    EXPECT_EQ(left.TakeCount(), 0u);  // never inside a call
    harness.Step();
    EXPECT_EQ(left.TakeCount(), 1u);
    EXPECT_EQ(left.last.code, 0u);
    MissionCliOnLeave();
    EXPECT_EQ(s_net.leaves, 1u);
}

TEST_F(Mission, EveryFailureHasAnEnd) {
    MissionCliTravel({.gameType = MISSION_GAME_PVM, .map = 6, .territory = TERRITORY_UNCHANGED, .data = 2});
    Reply(19);
    EXPECT_EQ(failed.TakeCount(), 1u);
    EXPECT_EQ(failed.last.code, 19u);
    EXPECT_EQ(AddrGetPort(failed.last.server), 7u);
    EXPECT_TRUE(failed.last.wasDistrictChosen) << "another one may have room";
    MissionCliTravel({});
    MissionCliCancelTravel();
    harness.Step();
    EXPECT_EQ(failed.last.code, u32{NET_CANCELLED});

    for (const bool isDownloaded : {false, true}) {  // the files, and then the map
        s_net.canLoad = false;
        Reply(0);
        Instance();
        s_net.manifest(nullptr, isDownloaded);
        harness.Step();
        EXPECT_EQ(left.TakeCount(), 1u);
        EXPECT_EQ(left.last.code, u32{NET_NO_CONNECTION});
        EXPECT_FALSE(MissionCliIsConnecting());
    }
    Reply(0);
    Lose(NET_NO_CONNECTION);  // the new server is not there
    EXPECT_EQ(left.TakeCount(), 1u);
    Reply(0);
    Instance();
    Lose(NET_CONNECTION_LOST);  // while it downloads: nobody waits for that any more
    EXPECT_FALSE(s_net.manifest);
    EXPECT_EQ(AddrGetPort(left.last.server), 8u);
}

TEST_F(Mission, WhoIsCutOffComesBack) {
    const NetKey me = {{1}}, other = {{2}};
    MissionCliSetAccountKey(me);
    EXPECT_FALSE(MissionCliHasReconnect(me));
    Arrive();
    Lose(NET_CONNECTION_LOST);
    EXPECT_FALSE(MissionCliHasReconnect(other));
    ASSERT_TRUE(MissionCliHasReconnect(me));
    struct stat file;
    ASSERT_EQ(stat(archive.File("reconnect.dat").c_str(), &file), 0);
    EXPECT_EQ(file.st_mode & 077, 0u) << "whoever reads it comes into his game";
    const u32 enters = s_net.enters;
    EXPECT_TRUE(MissionCliReconnect());
    EXPECT_EQ(s_net.enters, enters + 1);
    Instance();
    s_net.manifest(nullptr, true);
    MissionCliOnLeave();  // by his own wish, with which the program may end
    EXPECT_FALSE(MissionCliHasReconnect(me));
    harness.Step();
    EXPECT_FALSE(MissionCliHasReconnect(me));
    EXPECT_FALSE(MissionCliReconnect());

    Arrive();
    Lose(NET_CONNECTION_LOST);
    ASSERT_TRUE(MissionCliReconnect());
    Lose(NET_NO_CONNECTION);  // the line is not up again
    ASSERT_TRUE(MissionCliReconnect());
    Lose(NET_CONNECTION_LOST);
    EXPECT_FALSE(MissionCliHasReconnect(me)) << "that game wants him no more, and he is asked once";

    Arrive();
    Lose(NET_CONNECTION_LOST);
    for (u32 i = 0; i < 700; ++i) harness.Step(1000);
    EXPECT_FALSE(MissionCliHasReconnect(me));
}

// A loading screen lasts as long as files are coming, and programs crash there. The way back leads to whoever has him.
TEST_F(Mission, WhoIsCutOffWhileLoadingComesBackThere) {
    const NetKey me = {{1}};
    const auto backTo = [&] {
        constexpr usize TOKEN = 60;  // in the record
        if (!MissionCliHasReconnect(me)) return 0u;
        return MemLoad<u32>(TestReadFile(archive.File("reconnect.dat")).data() + TOKEN);
    };
    MissionCliSetAccountKey(me);
    Arrive();
    EXPECT_EQ(backTo(), 1u);
    Reply(0, 2);
    harness.Step();  // the previous one ends
    EXPECT_EQ(backTo(), 1u) << "the next game has not taken him yet";
    Instance();
    EXPECT_EQ(backTo(), 2u);
    Lose(NET_CONNECTION_LOST);
    EXPECT_EQ(backTo(), 2u);

    Reply(0, 3);
    Instance();
    MissionCliStop();  // he closes the program: nobody has cut him off
    EXPECT_EQ(backTo(), 0u);
    EXPECT_EQ(s_net.sent, MissionLeave::ID) << "his friends would wait for him";
    MissionCliStart();
    Lose(NET_CONNECTION_LOST);

    Arrive();
    harness.Receive(MissionTravelMsg{.result = NET_LOGGED_IN_ELSEWHERE});
    Lose(NET_CONNECTION_LOST);
    EXPECT_EQ(left.last.code, u32{NET_LOGGED_IN_ELSEWHERE});
    EXPECT_EQ(failed.TakeCount(), 0u);
    EXPECT_EQ(backTo(), 0u) << "he would throw out whoever plays now";

    Reply(0);
    const TestVerifyScope none;
    harness.Receive(MissionInstanceMsg{.map = 878});
    harness.Step();
    EXPECT_EQ(left.last.code, u32{NET_CLIENT_OUTDATED}) << "a map of a newer program";
}

TEST_F(Mission, KnowsWhatIsOpenToTheAccount) {
    EXPECT_EQ(MissionCliGetPvmChapters(), 0x7u);
    EXPECT_EQ(MissionCliGetPvpChapters(), 0xFu);
    s_net.campaigns = s_net.matchCampaigns = 0;
    EXPECT_EQ(MissionCliGetChapterMask(), 0xFu);
    MissionCliResetChapterMasks();
    EXPECT_EQ(MissionCliGetChapterMask(), 0u);

    EventSpy<AccountFeatureChanged> changed;
    harness.Receive(AccountUsageMsg{.used = {1, {{5, 1}}}});
    EXPECT_EQ(changed.TakeCount(), 1u);
    EXPECT_EQ(AcctCliFeatureGetAvailable(5), 2u);
    harness.Receive(AccountUsageMsg{.used = {1, {{5, 9}}}});
    EXPECT_EQ(AcctCliFeatureGetAvailable(5), 0u);
    Post(GC_EVENT_FEATURE, GcFeature{.feature = 7, .count = 1});
    harness.Step();
    EXPECT_EQ(changed.last.feature, 7u);
}

TEST_F(Mission, RefusesWhatIsNotSound) {
    const TestVerifyScope none;
    EventSpy<PlayerFlagsChanged> flags;
    harness.Receive(MissionInstanceMsg{.map = 878});
    harness.Receive(MissionInstanceMsg{.map = 5, .language = 11});
    harness.Receive(MissionInstanceMsg{.map = 5, .facing = NAN});
    EXPECT_EQ(MissionCliGetMapId(), MISSION_NO_MAP);
    harness.Receive(MissionFilesMsg{.isLast = 1});
    EXPECT_FALSE(s_net.manifest);
    harness.Receive(MissionFlagsMsg{.flags = MISSION_IS_GAME_MASTER});
    EXPECT_TRUE(MissionCliIsGameMaster());
    EXPECT_EQ(flags.TakeCount(), 1u);
}
