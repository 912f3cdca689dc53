// gameguild.h - what others ask of the sandbox's guilds.
#pragma once
#include "qv/guild/gldcli.h"

struct GamePlayer;

bool GameSharesGuild(GamePlayer & a, GamePlayer & b);  // or they are the same

u32 GameGuildFindHall(const NetKey & key);  // its map, or MISSIONS

// False: he may not.
bool GameGuildFound(GamePlayer & player, const char16_t * name, const char16_t * tag);
bool GameGuildSetTabard(GamePlayer & player, const GuildTabard & tabard);
void GameGuildGainFaction(GamePlayer & player);  // he has spent points for its alliance
