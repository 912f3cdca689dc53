// Two factions pull at a rope; towns change hands where it stands.
#include "qv/guild/gldclitown.h"
#include "qv/const/constcolor.h"
#include "qv/state/msg/gldclitown.h"
#include "sandbox/peer/game/peergame.h"

static constexpr i32 BALANCE = 300;  // three towns on each side

static void TellOwner(GamePlayer & player, u32 map, const char16_t * name, const char16_t * tag, u32 emblem) {
    TownTellOwner tell = {.map = map, .faction = 12000 + 500 * emblem};
    tell.tabard = {.background = ConstColorGuildPack({6, 8}), .emblem = emblem};
    GamePut(tell.name, name), GamePut(tell.tag, tag);
    player.Send(tell);
}
static void OnView(GamePlayer & player) {
    constexpr u32 MILLRACE = 43, HIGH_TARN = 44;
    player.Send(TownTellBalance{.balance = BALANCE});
    TellOwner(player, MILLRACE, u"Lamplighters", u"LAMP", 12);
    TellOwner(player, HIGH_TARN, u"Ash and Cinder", u"ASH", 60);
}
static void DoBalance(GamePlayer & player, const std::string & arguments) {
    player.Send(TownTellBalance{.balance = static_cast<u32>(std::strtol(arguments.c_str(), nullptr, 10))});
}

static const GameCommand COMMANDS[] = {
    {"balance", "NUMBER: shifts the frontier; it stands at 300", DoBalance}};
const PeerTopic PEER_GLDCLITOWN = {.commands = COMMANDS, .onView = OnView};
