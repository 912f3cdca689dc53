// The time until the login screen appears, and from there to the town, for an installation that has run before. "started" and
// "entered" are CPU time of the event thread, "seen" is real time.
#include "bench.h"
#include "benchgame.h"
#include "qv/char/chcli.h"
#include "qv/ui/uiapi.h"

BENCH(Start) {
    constexpr f64 TARGET_LOGIN_SECONDS = 1, TARGET_TOWN_SECONDS = 2;
    const TestFolder home;
    f64 start = 0, startWallSeconds = 0;
    UseNoDrawDevice();
    RunPlayerProcess(home, [](Player & player) { EnterTown(player); });
    Player player({.home = home.Path(),
                   .onServersReady = [&] { start = ThreadSeconds(), startWallSeconds = WallSeconds(); }});
    player.WaitUntil([&] { return player.Find("EditPassword") != FRAME_NONE; });
    player.StepFrame();
    BenchReport("logins_started_per_s", 1 / (ThreadSeconds() - start), 1 / TARGET_LOGIN_SECONDS, 1);
    BenchReport("logins_seen_per_s", 1 / (WallSeconds() - startWallSeconds), 1 / TARGET_LOGIN_SECONDS, 0.5);

    player.Type("EditAccount", "player@sandbox.invalid");
    player.Type("EditPassword", "sandbox");
    player.PressKey(OS_KEY_ENTER);
    player.WaitUntil([] { return UiGetState() == UI_STATE_CHAR_SELECT; });
    player.Wait(600);
    start = ThreadSeconds(), startWallSeconds = WallSeconds();
    player.PressKey(OS_KEY_ENTER);
    player.WaitUntil([] { return GameView() && CharCliAgentGetControlled(); });
    player.StepFrame();
    BenchReport("towns_entered_per_s", 1 / (ThreadSeconds() - start), 1 / TARGET_TOWN_SECONDS, 1);
    BenchReport("towns_seen_per_s", 1 / (WallSeconds() - startWallSeconds), 1 / TARGET_TOWN_SECONDS, 0.5);
}
