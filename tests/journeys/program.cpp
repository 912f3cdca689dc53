// Runs the client's program on a virtual screen, and operates it from outside, by keyboard.
#include "host/system/clock.h"
#include "host/system/thread.h"
#include "qv/const/constkey.h"
#include "sandbox/peer/game/gameworld.h"
#include "testlib/player/player.h"
#include "testlib/process.h"
#include "testlib/screen.h"
#include <cmath>
#include <filesystem>

static constexpr char16_t CHARACTER[] = u"Sorrel Vane";

// Returns false while the character is not in the world.
static bool GetWorldPosition(Peer & peer, Coord2f * position) {
    bool isInWorld = false;
    peer.Run([&] {
        GamePlayer * const player = peer.Game().FindPlayer(CHARACTER);
        const GameAgent * const agent =
            player && player->hasLoadedMap ? GameFindPlayerAgent(*player) : nullptr;
        isInWorld = agent != nullptr;
        if (agent) *position = GameGetPosition(*player->instance, *agent);
    });
    return isInWorld;
}

// The state of the client's login, as seen by the login server.
struct LoginStatus {
    bool hasSentPassword = false, isLoggedIn = false;

    explicit LoginStatus(Peer & peer) {
        peer.Run([&] {
            for (const PeerClient & client : peer.Listener().Clients()) {
                if (!client.session || client.wire.Protocol() != MSG_PROTOCOL_LOGIN) continue;
                const auto & session = *static_cast<const LoginSession *>(client.session.get());
                hasSentPassword |= session.pendingRequest.credentials.count != 0;
                isLoggedIn |= session.account != nullptr;
            }
        });
    }
};

TEST(Program, LogsInWalksAndExits) {
    namespace fs = std::filesystem;
    const TestScreen screen;
    const TestFolder home;
    const fs::path buildFolder = fs::read_symlink("/proc/self/exe").parent_path().parent_path();
    fs::copy_file(buildFolder / "Qv.exe", home.File("Qv.exe"));

    Peer peer({.keyFolder = "build/check",
               .contentFolder = "build/release/topics/sandbox",
               .contentList = (buildFolder / "sandbox.list").string(),
               .mapFolder = "build/release/topics/prepared"});
    peer.WriteConfig(home.File("Qv.ini"));
    MakeContent(home.File("Qv.dat"), peer);
    std::vector<std::string> variables = {"SDL_AUDIODRIVER=dummy", "XDG_RUNTIME_DIR"};
    for (const char * name : {"HOME", "XDG_CONFIG_HOME", "XDG_DATA_HOME", "XDG_STATE_HOME", "XDG_CACHE_HOME"})
        variables.push_back(name + ("=" + home.Path()));
    TestProcess client(
        "exec '" + home.File("Qv.exe") +
            "' -email player@sandbox.invalid -authsrv 127.0.0.1:" + std::to_string(peer.GetPort()),
        variables);

    // The test cannot see which screen is open, so it types the password and Return until the server reports success. All screens
    // before the world accept these keys. On a busy machine a key may also cancel the login, which then needs the password again.
    const auto typePasswordUntil = [&](const std::function<bool()> & isAccepted) {
        constexpr u32 RETRY_MS = 4000;
        EXPECT_TRUE(TestUntil([&] {
            for (const char * keys : {"key ctrl+a", "type sandbox", "key Return"}) screen.RunXdotool(keys);
            for (const u32 startMs = HostClockMs(); !isAccepted() && HostClockMs() - startMs < RETRY_MS;)
                HostSleep(20);
            return isAccepted() || client.HasEnded();
        })) << client.Output();
    };
    ASSERT_NE(screen.WaitForActiveWindow("Thalvenar"), "") << client.Output();
    Coord2f position = {}, start = {};
    typePasswordUntil([&] { return LoginStatus(peer).hasSentPassword; });
    ASSERT_TRUE(TestUntil([&] { return LoginStatus(peer).isLoggedIn || client.HasEnded(); }))
        << "the password is right";
    typePasswordUntil([&] {
        bool isEntering = false;
        peer.Run([&] { isEntering = peer.Game().FindPlayer(CHARACTER) != nullptr; });
        return isEntering;
    });
    EXPECT_TRUE(TestUntil([&] { return GetWorldPosition(peer, &start) || client.HasEnded(); }))
        << client.Output();

    // A key pressed before the world is ready has no effect, so the test repeats it until the character runs.
    screen.RunXdotool("key Escape");
    EXPECT_TRUE(TestUntil([&] {
        constexpr u32 RETRY_MS = 2000;
        const auto hasRun = [&] {
            return GetWorldPosition(peer, &position) &&
                   std::hypot(position.x - start.x, position.y - start.y) > 50;
        };
        screen.RunXdotool("keydown w");
        for (const u32 startMs = HostClockMs(); !hasRun() && HostClockMs() - startMs < RETRY_MS;)
            HostSleep(20);
        screen.RunXdotool("keyup w");
        return hasRun() || client.HasEnded();
    })) << client.Output();
    TestWriteImage("journey_program", screen.Capture({0, 0, 1280, 800}).data(), 1280, 800);
    screen.RunXdotool("key alt+F4");
    EXPECT_EQ(client.Wait(), 0) << client.Output();
    EXPECT_FALSE(fs::exists(home.File("Documents/Thalvenar/Crash.dmp")));
}
