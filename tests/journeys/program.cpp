// The program itself on a screen, played with the keys of that screen: nothing of it runs in the test.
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

static bool IsInTheWorld(Peer & peer, Coord2f * place) {
    bool isThere = false;
    peer.Run([&] {
        GamePlayer * const player = peer.Game().Find(CHARACTER);
        const GameAgent * const agent =
            player && player->hasLoadedMap ? GameFindPlayerAgent(*player) : nullptr;
        isThere = agent != nullptr;
        if (agent) *place = GameGetPosition(*player->instance, *agent);
    });
    return isThere;
}

// What the login server has heard of him.
struct Login {
    bool hasAsked = false, isIn = false;

    explicit Login(Peer & peer) {
        peer.Run([&] {
            for (const PeerClient & client : peer.Listener().Clients()) {
                if (!client.session || client.wire.Protocol() != MSG_PROTOCOL_LOGIN) continue;
                const auto & session = *static_cast<const LoginSession *>(client.session.get());
                hasAsked |= session.pendingRequest.credentials.count != 0;
                isIn |= session.account != nullptr;
            }
        });
    }
};

TEST(Journey, TheProgramItself) {
    namespace fs = std::filesystem;
    const TestScreen screen;
    const TestFolder home;
    const fs::path built = fs::read_symlink("/proc/self/exe").parent_path().parent_path();
    fs::copy_file(built / "Qv.exe", home.File("Qv.exe"));

    Peer peer({.keys = "build/check",
               .content = "build/release/topics/sandbox",
               .list = (built / "sandbox.list").string(),
               .maps = "build/release/topics/prepared"});
    peer.WriteConfig(home.File("Qv.ini"));
    MakeContent(home.File("Qv.dat"), peer);
    std::vector<std::string> variables = {"SDL_AUDIODRIVER=dummy", "XDG_RUNTIME_DIR"};
    for (const char * name : {"HOME", "XDG_CONFIG_HOME", "XDG_DATA_HOME", "XDG_STATE_HOME", "XDG_CACHE_HOME"})
        variables.push_back(name + ("=" + home.Path()));
    TestProcess client(
        "exec '" + home.File("Qv.exe") +
            "' -email player@sandbox.invalid -authsrv 127.0.0.1:" + std::to_string(peer.GetPort()),
        variables);

    // Nobody outside can see which screen there is. Each knows what to do with his password, or with Return alone; a busy
    // machine may also take a key for the wish to give up, and ask for the password again.
    const auto typeUntil = [&](const std::function<bool()> & isHeard) {
        constexpr u32 PATIENCE_MS = 4000;
        EXPECT_TRUE(TestUntil([&] {
            for (const char * keys : {"key ctrl+a", "type sandbox", "key Return"}) screen.Command(keys);
            for (const u32 since = HostClockMs(); !isHeard() && HostClockMs() - since < PATIENCE_MS;)
                HostSleep(20);
            return isHeard() || client.HasEnded();
        })) << client.Output();
    };
    ASSERT_NE(screen.AwaitActive("Thalvenar"), "") << client.Output();
    Coord2f place = {}, start = {};
    typeUntil([&] { return Login(peer).hasAsked; });
    ASSERT_TRUE(TestUntil([&] { return Login(peer).isIn || client.HasEnded(); })) << "the password is right";
    typeUntil([&] {
        bool isOnHisWay = false;
        peer.Run([&] { isOnHisWay = peer.Game().Find(CHARACTER) != nullptr; });
        return isOnHisWay;
    });
    EXPECT_TRUE(TestUntil([&] { return IsInTheWorld(peer, &start) || client.HasEnded(); }))
        << client.Output();

    // A key that goes down before the world is there leads nobody: he presses it until he runs.
    screen.Command("key Escape");
    EXPECT_TRUE(TestUntil([&] {
        constexpr u32 PATIENCE_MS = 2000;
        const auto hasRun = [&] {
            return IsInTheWorld(peer, &place) && std::hypot(place.x - start.x, place.y - start.y) > 50;
        };
        screen.Command("keydown w");
        for (const u32 since = HostClockMs(); !hasRun() && HostClockMs() - since < PATIENCE_MS;)
            HostSleep(20);
        screen.Command("keyup w");
        return hasRun() || client.HasEnded();
    })) << client.Output();
    TestWriteImage("journey_program", screen.Read({0, 0, 1280, 800}).data(), 1280, 800);
    screen.Command("key alt+F4");
    EXPECT_EQ(client.Wait(), 0) << client.Output();
    EXPECT_FALSE(fs::exists(home.File("Documents/Thalvenar/Crash.dmp")));
}
