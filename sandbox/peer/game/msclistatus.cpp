// What a mission shows on the screen: commands cause each thing. One mission can be played (gamemission.h).
#include "qv/state/msg/msclistatus.h"
#include "sandbox/peer/game/gamemission.h"
#include <algorithm>
#include <cstdio>
#include <cstdlib>

static const CodedChar * Words(const char16_t * text) { return TextEncode(TEXT_PLAIN, {{TEXT_STR1, text}}); }

StatusClockMsg GameClock(const char16_t * text, u32 ms) {
    StatusClockMsg clock = {.flags = STATUS_CLOCK_FRAMED | STATUS_CLOCK_COUNTDOWN, .ms = ms};
    GameCopyText(clock.text, Words(text));
    return clock;
}
static void DoClock(GamePlayer & player, const std::string & seconds) {
    constexpr u32 LONGEST = 360000, MS = 1000;
    const u32 left = static_cast<u32>(std::clamp<long>(std::atol(seconds.c_str()), 0, LONGEST));
    left ? player.Send(GameClock(u"The tide returns", left * MS)) : player.Send(StatusClockRemovedMsg{});
}

static void DoProgress(GamePlayer & player, const std::string &) {
    StatusProgressMsg bridge = {.entry = 1,
                                .kind = 2,
                                .fraction = 0.25f,
                                .rate = 0.02f,
                                .borderColor = 0xFFD9BE7C,
                                .fillColor = 0xFF4F9A45};
    GameCopyText(bridge.caption, Words(u"Mending the reed bridge"));
    GameCopyText(bridge.tip, Words(u"The ferrymen work faster while no monsters are nearby."));
    player.Send(bridge);
    StatusProgressMsg water = {.entry = 2,
                               .kind = 0xFF,
                               .fraction = 0.8f,
                               .rate = -0.01f,
                               .borderColor = 0xFFB5C4DD,
                               .fillColor = 0xFF3E72B8};
    GameCopyText(water.caption, Words(u"High water"));
    player.Send(water);
}
static void DoProgressEnd(GamePlayer & player, const std::string &) {
    player.Send(StatusProgressRemovedMsg{.entry = 1});
    player.Send(StatusProgressRemovedMsg{.entry = 2});
}

static void DoHint(GamePlayer & player, const std::string & slot) {
    constexpr u32 FIRST_SKILL = 6;
    const u32 number = static_cast<u32>(std::clamp(std::atoi(slot.c_str()), 0, 8));
    StatusHintMsg tell = {.hint = 1 + number, .seconds = 6, .kind = number ? FIRST_SKILL + number - 1 : 0};
    GameCopyText(tell.text, number
                                ? Words(u"This skill is ready. Press its key, or click its icon.")
                                : Words(u"Hold the right mouse button and move the mouse to look around."));
    player.Send(tell);
}

static void DoHintEnd(GamePlayer & player, const std::string & slot) {
    player.Send(
        StatusHintRemovedMsg{.hint = 1 + static_cast<u32>(std::clamp(std::atoi(slot.c_str()), 0, 8))});
}
static void DoPopup(GamePlayer & player, const std::string & place) {
    constexpr int LAST = STATUS_POPUPS - 1;
    StatusPopupMsg tell = {.position = static_cast<u32>(std::clamp(std::atoi(place.c_str()), 0, LAST)),
                           .ms = 6000};
    GameCopyText(tell.text, Words(u"The ferry leaves when the lamp on the pier is lit."));
    player.Send(tell);
}

static void DoScreen(GamePlayer & player, const std::string & arguments) {
    StatusPostEffectMsg tell = {};
    std::sscanf(arguments.c_str(), "%u %f", &tell.effect, &tell.amount);
    player.Send(tell);
}

static void DoTitle(GamePlayer & player, const std::string &) {
    StatusTitleMsg tell = {.isSubtitleLarge = 1, .seconds = 4, .color = 0xFFFFEAB8};
    GameCopyText(tell.title, Words(u"The Lantern Fair"));
    GameCopyText(tell.subtitle, Words(u"until the candles burn down"));
    player.Send(tell);
}

static void DoShake(GamePlayer & player, const std::string &) {
    player.Send(StatusShakeMsg{.kind = STATUS_SHAKE, .magnitude = 12, .seconds = 1.5f});
}

static void DoWait(GamePlayer & player, const std::string & seconds) {
    constexpr int LONGEST = 36000;
    StatusWaitMsg tell = {.flags = 7,
                          .tournament = 1,
                          .seconds = static_cast<u32>(std::clamp(std::atoi(seconds.c_str()), 0, LONGEST))};
    if (tell.seconds) GameCopyText(tell.text, Words(u"Your party's next match begins soon."));
    player.Send(tell);
}

static const GameCommand COMMANDS[] = {
    {"clock", "SECONDS: starts a countdown; 0: removes it", DoClock},
    {"progress", "shows two progress bars", DoProgress},
    {"progressend", "removes the progress bars", DoProgressEnd},
    {"hint", "SLOT: shows a hint about this skill; without a slot, another hint", DoHint},
    {"hintend", "SLOT: removes this hint", DoHintEnd},
    {"popup", "PLACE: shows a hint; 0 in the middle, 1 and 2 in the corner", DoPopup},
    {"screen", "EFFECT PART: applies a screen effect, 0 to 8; part 0: removes it", DoScreen},
    {"title", "shows a large title", DoTitle},
    {"shake", "shakes the camera", DoShake},
    {"wait", "SECONDS: shows a countdown to a match; 0: removes it", DoWait}};
const PeerTopic PEER_MSCLISTATUS = {
    .commands = COMMANDS, .onWindows = GameMissionView, .onTick = GameMissionTick};
