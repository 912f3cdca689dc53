// Network diagnostics with a working server, invalid keys, and no server.
#include "net/diaglib/diagnosis.h"
#include "base/os/system/exetime.h"
#include "host/system/clock.h"
#include "net/diaglib/netdiag.h"
#include "net/services/netconfig.h"
#include "sandbox/peer/server/peer.h"
#include "testlib/path.h"
#include "testlib/screen.h"
#include "testlib/slowline.h"
#include "testlib/test.h"

class DiagnosisTest : public testing::Test {
protected:
    DiagnosisTest() {
        m_peer.Run([&] {
            for (u32 id = 100; id < 150; ++id)
                m_peer.Files().Put(id, std::vector<u8>(30000, static_cast<u8>(id)));
        });
        Trust(m_peer.GetConfig());
    }
    ~DiagnosisTest() override { NetConfigSetPath(u""); }

    void Trust(const std::string & config) {
        TestWriteFile(m_folder.File("Qv.ini"), config.data(), config.size());
        NetConfigSetPath(ToProgramPath(m_folder.File("Qv.ini")).c_str());
    }
    static std::u16string Address(u32 port) {
        const std::string text = "127.0.0.1:" + std::to_string(port);
        return {text.begin(), text.end()};
    }
    // Results of all steps except the first, which depends on the machine.
    static std::string States(Diagnosis & diagnosis) {
        EXPECT_TRUE(TestUntil([&] { return diagnosis.IsDone(); }));
        std::string states;
        for (u32 step = DIAG_NAME_LOOKUP; step < DIAG_STEPS; ++step)
            states += diagnosis.GetResult(static_cast<DiagStep>(step)).state == DiagState::PASSED ? '+' : '-';
        return states;
    }

    TestFolder m_folder;
    Peer m_peer{{.keyFolder = "build/check"}};
};

TEST_F(DiagnosisTest, EachStepDetectsItsFault) {
    static constexpr ExeTimeSource STOPPED_CLOCK = {[] { return 0u; }, HostClockUtc, HostCounter,
                                                    // A stopped clock, so that no step times out.
                                                    HOST_COUNTER_FREQUENCY};
    ExeTimeSetSource(&STOPPED_CLOCK);
    const std::u16string server = Address(m_peer.GetPort());
    {
        Diagnosis working(server.c_str());
        EXPECT_EQ(States(working), "+++++") << working.GetReport();
        EXPECT_NE(working.GetReport().find("the server is on this machine"), std::string::npos)
            << "whoever plays alone needs no network";
    }
    m_peer.Run([&] { m_peer.Files().CorruptIndex(true); });
    {
        Diagnosis forged(server.c_str());
        EXPECT_EQ(States(forged), "+-+--") << forged.GetReport();
    }
    m_peer.Run([&] { m_peer.Files().CorruptIndex(false); });
    const std::string config = m_peer.GetConfig();
    const usize server_ = config.find("ServerKey = ") + 12, release = config.find("ReleaseKey = ") + 13;
    std::string exchanged = config;
    exchanged.replace(server_, 512, config, release, 512);
    Trust(exchanged);
    {
        Diagnosis wrongKeys(server.c_str());
        EXPECT_EQ(States(wrongKeys), "++-++") << wrongKeys.GetReport();
    }
    Diagnosis noServer(Address(TestFreePort()).c_str());
    EXPECT_EQ(States(noServer), "+----") << noServer.GetReport();
    ExeTimeSetSource(nullptr);
}

// The server sends the list of files very slowly.
TEST_F(DiagnosisTest, SlowConnectionIsNoFailure) {
    constexpr u32 PIECE = 3, PIECE_MS = 16, TIMEOUT_MS = 10000;
    static std::atomic<u32> s_ms;
    static constexpr ExeTimeSource CLOCK = {[] { return s_ms.load(); }, HostClockUtc, HostCounter,
                                            HOST_COUNTER_FREQUENCY};
    ExeTimeSetSource(&CLOCK);
    {
        SlowLine line(m_peer.GetPort());
        Diagnosis slow(Address(ntohs(line.Address().port)).c_str());
        EXPECT_TRUE(TestUntil([&] {
            line.Allow(PIECE);
            s_ms += PIECE_MS;
            return slow.GetResult(DIAG_FILE_SERVER).state > DiagState::RUNNING;
        }));
        EXPECT_EQ(slow.GetResult(DIAG_FILE_SERVER).state, DiagState::PASSED) << slow.GetReport();
        EXPECT_GT(s_ms, TIMEOUT_MS);
    }
    ExeTimeSetSource(nullptr);
}

TEST_F(DiagnosisTest, CanBeStoppedAtAnyTime) {
    for (u32 ms = 0; ms < 40; ms += 3) {
        Diagnosis diagnosis(Address(m_peer.GetPort()).c_str());
        HostSleep(ms);
    }
    Diagnosis unknown(u"");  // host names that do not exist
}

TEST_F(DiagnosisTest, WindowShowsResultsAndReportIsWritten) {
    const TestScreen screen;
    ASSERT_TRUE(screen.IsRunning());
    const std::string log = m_folder.File("report");
    std::thread player([&] {
        screen.WaitForActiveWindow("Network Diagnostics");
        EXPECT_TRUE(TestUntil([&] {  // the last step downloads files
            u32 sent = 0;
            m_peer.Run([&] { sent = m_peer.Files().sentFileCount; });
            return sent != 0;
        }));
        HostSleep(500);  // only for the screenshot
        TestWriteImage("network_diagnostics", screen.Capture({0, 0, 1280, 800}).data(), 1280, 800);
        screen.RunXdotool("key Escape");
    });
    NetDiagRun(ToProgramPath(log).c_str(), Address(m_peer.GetPort()).c_str());
    player.join();
    const std::vector<u8> bytes = TestReadFile(log);
    const std::string report(bytes.begin(), bytes.end());
    EXPECT_NE(report.find("Login server: passed"), std::string::npos) << report;
}
