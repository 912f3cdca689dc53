// gamefriends.h - the friends list: the player's status, ignored players, and bots that appear as friends.
#pragma once
#include "sandbox/peer/game/peergame.h"

u32 GameGetFriendStatus(const GamePlayer & player);  // FriendStatus, as the player has selected it
// Returns whether `player` ignores `other`.
bool GameIsIgnored(const GamePlayer & player, const GamePlayer & other);
bool GameIsIgnored(const GamePlayer & player, const std::u16string & name, const PeerAccount * account);

// Finds bots by the names of friends, guild members, strangers and party leaders. Returns the correct spelling, or an
// empty string.
enum GameBotSearch : u32 {
    GAME_ONLINE_BOTS,
    GAME_ALL_BOTS
};
std::u16string GameFindBotName(const std::u16string & name, GameBotSearch search = GAME_ONLINE_BOTS);
