// Commands for everything that missions can show on the screen. The playable missions are in gamemission.h.
#include "qv/state/msg/msclistatus.h"
#include "sandbox/peer/game/mission/gamemission.h"
#include <algorithm>
#include <cstdio>
#include <cstdlib>

constexpr int SLOT_COUNT = 8;  // of the skill bar

static const CodedChar * EncodePlain(const char16_t * text) {
    return TextEncode(TEXT_PLAIN, {{TEXT_STR1, text}});
}

StatusClockMsg GameMakeStatusClock(const char16_t * text, u32 ms) {
    StatusClockMsg msg = {.flags = STATUS_CLOCK_FRAMED | STATUS_CLOCK_COUNTDOWN, .ms = ms};
    GameCopyText(msg.text, EncodePlain(text));
    return msg;
}
static void RunClockCommand(GamePlayer & player, const std::string & seconds) {
    constexpr u32 MAX_SECONDS = 360000, MS_PER_SECOND = 1000;
    const u32 secondsLeft = static_cast<u32>(std::clamp<long>(std::atol(seconds.c_str()), 0, MAX_SECONDS));
    secondsLeft ? player.Send(GameMakeStatusClock(u"The tide returns", secondsLeft * MS_PER_SECOND))
                : player.Send(StatusClockRemovedMsg{});
}

static void RunProgressCommand(GamePlayer & player, const std::string &) {
    StatusProgressMsg bridgeMsg = {.entry = 1,
                                   .arrowCount = 2,
                                   .fraction = 0.25f,
                                   .rate = 0.02f,
                                   .borderColor = 0xFFD9BE7C,
                                   .fillColor = 0xFF4F9A45};
    GameCopyText(bridgeMsg.caption, EncodePlain(u"Mending the reed bridge"));
    GameCopyText(bridgeMsg.tip, EncodePlain(u"The ferrymen work faster while no monsters are nearby."));
    player.Send(bridgeMsg);
    StatusProgressMsg waterMsg = {.entry = 2,
                                  .arrowCount = static_cast<u8>(-1),  // one to the left
                                  .fraction = 0.8f,
                                  .rate = -0.01f,
                                  .borderColor = 0xFFB5C4DD,
                                  .fillColor = 0xFF3E72B8};
    GameCopyText(waterMsg.caption, EncodePlain(u"High water"));
    player.Send(waterMsg);
}
static void RunProgressEndCommand(GamePlayer & player, const std::string &) {
    player.Send(StatusProgressRemovedMsg{.entry = 1});
    player.Send(StatusProgressRemovedMsg{.entry = 2});
}

static void RunHintCommand(GamePlayer & player, const std::string & slot) {
    constexpr u32 FIRST_SKILL_HINT = 6;
    const u32 slotNumber = static_cast<u32>(std::clamp(std::atoi(slot.c_str()), 0, SLOT_COUNT));
    StatusHintMsg msg = {
        .hint = 1 + slotNumber, .seconds = 6, .kind = slotNumber ? FIRST_SKILL_HINT + slotNumber - 1 : 0};
    GameCopyText(msg.text,
                 slotNumber ? EncodePlain(u"This skill is ready. Press its key, or click its icon.")
                            : EncodePlain(u"Hold the right mouse button and move the mouse to look around."));
    player.Send(msg);
}

static void RunHintEndCommand(GamePlayer & player, const std::string & slot) {
    player.Send(StatusHintRemovedMsg{
        .hint = 1 + static_cast<u32>(std::clamp(std::atoi(slot.c_str()), 0, SLOT_COUNT))});
}
static void RunPopupCommand(GamePlayer & player, const std::string & position) {
    constexpr int MAX_POSITION = STATUS_POPUPS - 1;
    StatusPopupMsg msg = {.position =
                              static_cast<u32>(std::clamp(std::atoi(position.c_str()), 0, MAX_POSITION)),
                          .displayMs = 6000};
    GameCopyText(msg.text, EncodePlain(u"The ferry leaves when the lamp on the pier is lit."));
    player.Send(msg);
}

static void RunScreenCommand(GamePlayer & player, const std::string & arguments) {
    StatusPostEffectMsg msg = {};
    std::sscanf(arguments.c_str(), "%u %f", &msg.effect, &msg.amount);
    player.Send(msg);
}

static void RunTitleCommand(GamePlayer & player, const std::string &) {
    StatusTitleMsg msg = {.isSubtitleLarge = 1, .seconds = 4, .color = 0xFFFFEAB8};
    GameCopyText(msg.title, EncodePlain(u"The Lantern Fair"));
    GameCopyText(msg.subtitle, EncodePlain(u"until the candles burn down"));
    player.Send(msg);
}

static void RunShakeCommand(GamePlayer & player, const std::string &) {
    player.Send(StatusShakeMsg{.kind = STATUS_SHAKE, .magnitude = 12, .seconds = 1.5f});
}

static void RunWaitCommand(GamePlayer & player, const std::string & seconds) {
    constexpr int MAX_SECONDS = 36000;
    constexpr u32 ALL_BUTTONS = 7;
    StatusWaitMsg msg = {.flags = ALL_BUTTONS,
                         .tournament = 1,
                         .seconds = static_cast<u32>(std::clamp(std::atoi(seconds.c_str()), 0, MAX_SECONDS))};
    if (msg.seconds) GameCopyText(msg.text, EncodePlain(u"Your party's next match begins soon."));
    player.Send(msg);
}

static const GameCommand COMMANDS[] = {
    {"clock", "SECONDS: starts a countdown; 0: removes it", RunClockCommand},
    {"progress", "shows two progress bars", RunProgressCommand},
    {"progressend", "removes the progress bars", RunProgressEndCommand},
    {"hint", "SLOT: shows a hint about this skill; without a slot, another hint", RunHintCommand},
    {"hintend", "SLOT: removes this hint", RunHintEndCommand},
    {"popup", "PLACE: shows a hint; 0 in the middle, 1 and 2 in the corner", RunPopupCommand},
    {"screen", "EFFECT AMOUNT: applies a screen effect, 0 to 8; amount 0: removes it", RunScreenCommand},
    {"title", "shows a large title", RunTitleCommand},
    {"shake", "shakes the camera", RunShakeCommand},
    {"wait", "SECONDS: shows a countdown to a match; 0: removes it", RunWaitCommand}};
const PeerTopic PEER_MSCLISTATUS = {.commands = COMMANDS,
                                    .onWorldSent = GameSendMission,
                                    .onDeath = GameOnMissionDeath,
                                    .onTick = GameMissionTick};
