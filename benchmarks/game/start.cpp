// How long a player waits who has played before: for the login screen, and for the town. "started" and "entered" count
// what the event thread has to do, "seen" also what it waits for.
#include "bench.h"
#include "benchgame.h"
#include "qv/char/chcli.h"
#include "qv/ui/uiapi.h"

BENCH(Start) {
    constexpr f64 WANTED_LOGIN = 1, WANTED_TOWN = 2;
    const TestFolder home;
    f64 start = 0, began = 0;
    DrawNothing();
    RunPlayerProcess(home, [](Player & player) { EnterTown(player); });
    Player player(
        {.home = home.Path(), .onServersReady = [&] { start = ThreadSeconds(), began = WallSeconds(); }});
    player.WaitUntil([&] { return player.Find("EditPassword") != FRAME_NONE; });
    player.StepFrame();
    BenchReport("logins_started_per_s", 1 / (ThreadSeconds() - start), 1 / WANTED_LOGIN, 1);
    BenchReport("logins_seen_per_s", 1 / (WallSeconds() - began), 1 / WANTED_LOGIN, 0.5);

    player.Type("EditAccount", "player@sandbox.invalid");
    player.Type("EditPassword", "sandbox");
    player.PressKey(OS_KEY_ENTER);
    player.WaitUntil([] { return UiGetState() == UI_STATE_CHAR_SELECT; });
    player.Wait(600);
    start = ThreadSeconds(), began = WallSeconds();
    player.PressKey(OS_KEY_ENTER);
    player.WaitUntil([] { return GameView() && CharCliAgentGetControlled(); });
    player.StepFrame();
    BenchReport("towns_entered_per_s", 1 / (ThreadSeconds() - start), 1 / WANTED_TOWN, 1);
    BenchReport("towns_seen_per_s", 1 / (WallSeconds() - began), 1 / WANTED_TOWN, 0.5);
}
