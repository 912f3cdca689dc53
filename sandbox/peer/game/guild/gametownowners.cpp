// The balance between two factions, which decides who owns the towns.
#include "qv/guild/gldclitown.h"
#include "qv/state/msg/gldclitown.h"
#include "sandbox/peer/game/guild/gameguild.h"
#include <cstdlib>

static constexpr i32 INITIAL_BALANCE = 300;  // three towns for each faction

static void SendTownOwner(GamePlayer & player, u32 map, const char16_t * guildName) {
    GameGuildRegistry & registry = GetPeerGame()->states.Get<GameGuildRegistry>();
    const GameGuild * const guild = registry.Find(guildName);
    if (!guild) return;
    TownOwnerMsg msg = {.map = map, .tabard = guild->tabard};
    for (const GameGuild & ally : registry.guilds)
        if (ally.allianceLeaderId == guild->allianceLeaderId) msg.factionPoints += ally.factionPoints;
    GameCopyText(msg.name, guild->name.c_str());
    GameCopyText(msg.tag, guild->tag.c_str());
    player.Send(msg);
}
void GameSendTownOwners(GamePlayer & player) {
    constexpr u32 MAP_HIGH_TARN = 44;
    SendTownOwner(player, MAP_HIGH_TARN, u"Lamplighters");
}
static void OnMapLoaded(GamePlayer & player) {
    player.Send(TownBalanceMsg{.balance = INITIAL_BALANCE});
    GameSendTownOwners(player);
}
static void RunBalanceCommand(GamePlayer & player, const std::string & arguments) {
    player.Send(TownBalanceMsg{.balance = static_cast<u32>(std::strtol(arguments.c_str(), nullptr, 10))});
}

static const GameCommand COMMANDS[] = {
    {"balance", "NUMBER: moves the frontier between the factions, which starts at 300", RunBalanceCommand}};
const PeerTopic PEER_GLDCLITOWN = {.commands = COMMANDS, .onMapLoaded = OnMapLoaded};
