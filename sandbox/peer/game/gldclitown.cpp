// Two factions pull at a rope; towns change hands where it stands.
#include "qv/guild/gldclitown.h"
#include "qv/state/msg/gldclitown.h"
#include "sandbox/peer/game/gameguild.h"
#include <cstdlib>

static constexpr i32 BALANCE = 300;  // three towns on each side

static void TellOwner(GamePlayer & player, u32 map, const char16_t * name) {
    GameGuilds & guilds = GetPeerGame()->states.Get<GameGuilds>();
    const GameGuild * const guild = guilds.Find(name);
    if (!guild) return;
    TownOwnerMsg tell = {.map = map, .tabard = guild->tabard};
    for (const GameGuild & ally : guilds.all)
        if (ally.leader == guild->leader) tell.faction += ally.points;
    GameCopyText(tell.name, guild->name.c_str()), GameCopyText(tell.tag, guild->tag.c_str());
    player.Send(tell);
}
void GameSendTowns(GamePlayer & player) {
    constexpr u32 HIGH_TARN = 44;
    TellOwner(player, HIGH_TARN, u"Lamplighters");
}
static void OnView(GamePlayer & player) {
    player.Send(TownBalanceMsg{.balance = BALANCE});
    GameSendTowns(player);
}
static void DoBalance(GamePlayer & player, const std::string & arguments) {
    player.Send(TownBalanceMsg{.balance = static_cast<u32>(std::strtol(arguments.c_str(), nullptr, 10))});
}

static const GameCommand COMMANDS[] = {
    {"balance", "NUMBER: moves the frontier; it starts at 300", DoBalance}};
const PeerTopic PEER_GLDCLITOWN = {.commands = COMMANDS, .onView = OnView};
