// The client's real network code with the sandbox's servers: login and travel, in spite of all faults.
#include "base/archive/file.h"
#include "qv/cinematic/cicli.h"
#include "qv/comm/comm.h"
#include "qv/download/dn.h"
#include "qv/mission/mscli.h"
#include "qv/net/cli/gc.h"
#include "testlib/topicharness.h"
#include "tests/sandbox/peer/testclient.h"

class NetworkClient {  // needs a process of its own
public:
    explicit NetworkClient(const Peer & peer) {
        TestWriteFile(m_folder.File("Qv.ini"), peer.GetConfig().data(), peer.GetConfig().size());
        NetConfigSetPath(ToProgramPath(m_folder.File("Qv.ini")).c_str());
        {
            const PropContextScope scope(nullptr);
            m_archive = FileOpenArchive(ToProgramPath(m_folder.File("Qv.dat")).c_str(),
                                        FILE_OPEN_READ | FILE_OPEN_WRITE);
            FileSetDefaultArchive(m_archive);
        }
        GcSetAuthServer((u"127.0.0.1:" + ToText(peer.GetPort())).c_str());
        GcInitialize(0);
        MissionCliStart();
        EventSetHandler(EVENT_APP, [](const EventHdr *, const void * data) {
            const auto * event = static_cast<const EventApp *>(data);
            if (event->code == GC_EVENT_LOGIN || event->code == GC_EVENT_PLAY)
                s_results[event->code] = MemLoad<u32>(event + 1);
        });
    }
    ~NetworkClient() {
        MissionCliStop();
        GcShutdown();
        const PropContextScope scope(nullptr);
        HandleClose(m_archive);
    }

    bool StepUntil(const std::function<bool()> & condition) {
        return TestUntil([&] {
            harness.Step();
            DnUpdate();
            GcMsgQueueFlush(0);
            return condition();
        });
    }
    void Login(const char16_t * name, const char16_t * character) {
        const auto waitForSuccess = [&](u32 event) {
            return StepUntil([&] { return s_results.contains(event); }) && !s_results[event];
        };
        GcLoginPortal(name, u"sandbox", nullptr, nullptr);
        ASSERT_TRUE(waitForSuccess(GC_EVENT_LOGIN));
        GcPlayCharacter(character);
        ASSERT_TRUE(waitForSuccess(GC_EVENT_PLAY));
    }

private:
    static std::u16string ToText(u32 number) {
        const std::string text = std::to_string(number);
        return {text.begin(), text.end()};
    }

    static inline std::map<u32, u32> s_results;
    TestFolder m_folder;
    HArchive m_archive;

public:
    TopicHarness harness;
};

TEST(ServerTravel, EveryTravelRequestEnds) {
    Peer peer({.keyFolder = TestPeerKeyFolder()});
    NetworkClient player(peer);
    player.Login(u"player@sandbox.invalid", u"Sorrel Vane");
    EventSpy<TravelBegan> travelBegan;
    EventSpy<TravelFailed> travelFailed;
    EventSpy<GameLeft> gameLeft;
    EventSpy<SummaryRequested> arrived;  // the last event of an arrival
    TestRandom random;
    u32 totalBegun = 0, totalEnded = 0, totalArrivals = 0;
    const auto resetConnections = [&] {
        peer.Run([&] {
            for (PeerClient & client : peer.Listener().Clients())
                if (client.wire.Protocol() == MSG_PROTOCOL_GAME) client.Reset();
        });
    };
    EventSpy<CinematicBegan> cinematicBegan;
    EventSpy<CinematicEnded> cinematicEnded;
    for (u32 i = 0; i < 200; ++i) {
        const u32 map = 5 + random.Below(2);
        if (random.OneIn(10))
            peer.Run([&] { peer.Fail({.messageId = GameEnterRequest::ID, .kind = PeerFault::DISCONNECT}); });
        if (random.OneIn(10))
            peer.Run(
                [&] { peer.Fail({.messageId = TravelRequest::ID, .kind = PeerFault::REFUSE, .value = 19}); });
        MissionCliTravel(
            {.gameType = MISSION_GAME_PVM, .map = map, .territory = TERRITORY_UNCHANGED, .language = ~0u});
        bool hasEnded = false;
        ASSERT_TRUE(player.StepUntil([&] {
            totalBegun += travelBegan.TakeCount();
            const u32 leftCount = gameLeft.TakeCount(), arrivalCount = arrived.TakeCount();
            totalEnded += leftCount;
            totalArrivals += arrivalCount;
            hasEnded = leftCount && !MissionCliIsConnecting();
            return arrivalCount || hasEnded || travelFailed.TakeCount();
        })) << i;
        if (MissionCliGetMapId() != NO_MAP && !hasEnded && random.OneIn(4)) {
            const bool isInCinematic = random.OneIn(2) && CommSendChat(u"/scene", 0);
            if (isInCinematic)
                ASSERT_TRUE(player.StepUntil([&] { return cinematicBegan.TakeCount() != 0; })) << i;
            resetConnections();
            ASSERT_TRUE(player.StepUntil([&] { return gameLeft.TakeCount() && ++totalEnded; })) << i;
            EXPECT_EQ(gameLeft.last.code, u32{NET_CONNECTION_LOST});
            EXPECT_EQ(cinematicEnded.TakeCount(), u32{isInCinematic}) << i;
        }
    }
    // Started by the game server, as by a portal.
    peer.Run([&] { peer.ClearFaults(); });
    MissionCliTravel(
        {.gameType = MISSION_GAME_PVM, .map = 5, .territory = TERRITORY_UNCHANGED, .language = ~0u});
    ASSERT_TRUE(player.StepUntil([&] { return arrived.TakeCount() != 0; }));
    EXPECT_TRUE(CommSendChat(u"/travel 6", 0));
    ASSERT_TRUE(player.StepUntil([&] { return arrived.TakeCount() != 0; }));
    EXPECT_EQ(MissionCliGetMapId(), 6u);

    // The party travels on while this player is still loading the map.
    EXPECT_TRUE(CommSendChat(u"/travel 5", 0));
    ASSERT_TRUE(player.StepUntil([&] {
        bool isSent = false;
        peer.Run([&] {
            for (GameInstance & instance : peer.Game().Instances())
                for (GamePlayer * gamePlayer : instance.players)
                    if (instance.key.map == 5 && !gamePlayer->hasLoadedMap && !isSent)
                        peer.Game().Run([&] { GameTravel(*gamePlayer, GameMakeTravelRequest(22)); }),
                            isSent = true;
        });
        return isSent;
    }));
    ASSERT_TRUE(player.StepUntil([&] { return arrived.TakeCount() && MissionCliGetMapId() == 22; }));

    MissionCliOnLeave();
    player.StepUntil([&] {
        return totalEnded += gameLeft.TakeCount(), totalBegun += travelBegan.TakeCount(),
               !MissionCliIsConnecting();
    });
    EXPECT_EQ(totalBegun, totalEnded);
    EXPECT_GT(totalArrivals, 100u);
}
