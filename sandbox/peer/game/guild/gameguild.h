// gameguild.h - guilds and alliances. They are saved in the accounts' file.
//
// The first guild, the Lamplighters, has bots as leader, members and allies, and invites all players without a guild.
// Each guild leads its own alliance until it joins another one. Requests return a GuildResult, 0 on success.
#pragma once
#include "net/const/loginmsg.h"
#include "qv/friend/friend.h"
#include "qv/guild/gldcli.h"
#include "sandbox/peer/game/peergame.h"
#include <set>

class PeerAccounts;
struct GameParty;

constexpr u64 GAME_SECOND = 10000000, GAME_MINUTE = 60 * GAME_SECOND, GAME_DAY = 1440 * GAME_MINUTE;

struct GameGuildMember {  // times are in units of TimeGetRealTime
    u32 id = 0;           // unique among all guilds
    std::string account;  // empty for bots
    std::u16string displayName,
        characterName;  // display name of the account, and the character that was played last
    std::u16string inviter, note;
    u32 rank = 0;                    // GuildRank; below GUILD_MEMBER, the player is only invited
    u32 status = FRIEND_OFFLINE;     // FriendStatus; only used for bots
    u64 joinTime = 0;                // or time of the invitation
    u64 lastSeenTime = 0;            // in the game
    bool isAutomaticInvite = false;  // sent by the servers: other members don't see it

    template <class Serializer>
    void Serialize(Serializer & serializer) {
        serializer(id, account, displayName, characterName, inviter, note, rank, status, joinTime,
                   lastSeenTime, isAutomaticInvite);
    }
};
struct GameAllianceInvitation {  // an invitation to an alliance
    u32 id = 0;                  // unique, also among the ids of members
    u32 guildId = 0;             // the guild that leads the alliance
    std::u16string inviter;
    u64 time = 0;

    template <class Serializer>
    void Serialize(Serializer & serializer) {
        serializer(id, guildId, inviter, time);
    }
};
struct GameGuildHistoryEntry {
    u64 time = 0;
    std::u16string text;

    template <class Serializer>
    void Serialize(Serializer & serializer) {
        serializer(time, text);
    }
};
struct GameGuild {
    u32 id = 0;
    NetKey hallKey = {};  // lets anyone who knows it visit the guild hall
    std::u16string name, tag;
    u32 status = 0;
    GuildTabard tabard = {};
    u32 wins = 0, rating = 0, ladderRank = 0;           // for a rating of 0 see GameGetRating
    u32 faction = GUILD_NO_FACTION, factionPoints = 0;  // of the guild, not of the alliance
    std::u16string motd, motdAuthor;
    u32 allianceLeaderId = 0;  // the guild itself if it leads, or is alone
    u64 allianceTime = 0;      // when it joined the alliance; 0: has no allies
    std::vector<GameGuildMember> members;
    std::vector<GameAllianceInvitation> allianceInvitations;
    std::vector<GameGuildHistoryEntry> history;

    // A player who is a member or invited, or null.
    GameGuildMember * FindMember(const std::string & account);
    GameGuildMember * FindLeader();  // null if there is none
    // The leader; if there is none, the first member with the highest rank. Null if players are only invited.
    GameGuildMember * FindHighestMember();
    const GameAllianceInvitation *
    FindAllianceInvitation(u32 guildId) const;  // the invitation from this guild, or null

    template <class Serializer>
    void Serialize(Serializer & serializer) {
        serializer(id, hallKey, name, tag, status, tabard, wins, rating, ladderRank, faction, factionPoints,
                   motd, motdAuthor);
        serializer(allianceLeaderId, allianceTime, members, allianceInvitations, history);
    }
};
struct GameGuildRegistry {  // of the complete game
    static constexpr Topic TOPIC = TOPIC_GLDCLI;

    GameGuildRegistry();  // creates the default guilds
    GameGuild * Find(u32 id);
    GameGuild * Find(const std::u16string & name);          // case-insensitive
    GameGuild * FindByMember(const std::string & account);  // the account's guild
    GameGuild & Create(const std::u16string & name, const std::u16string & tag);

    std::list<GameGuild> guilds;  // the Lamplighters are the first
    u32 lastGuildId = 0, lastEntryId = 0;
    std::map<u32, u32> hiredServices;           // by guild: one bit per service in its guild hall
    std::set<std::string> autoInvitedAccounts;  // since the servers have started

    template <class Serializer>
    void Serialize(Serializer & serializer) {
        serializer(guilds, lastGuildId, lastEntryId);
    }
};
constexpr u32 GAME_FIRST_GUILD_ID = 1;  // the Lamplighters
constexpr u32 GAME_FIRST_PLAYER_GUILD_ID = 11;
constexpr u32 GAME_GUILD_HALL_MAP = 29;  // each guild has its own district there
// Save data of a character who entered a match or mission from a guild hall: the id of that guild, to return there.
constexpr char SAVE_KEY_GUILD_HALL[] = "hall";

// A guild of bots, which invites players as guests, and their guilds to its alliance.
constexpr const char16_t *GAME_BOT_GUILD = u"Ash and Cinder", *GAME_BOT_GUILD_LEADER = u"Esk Hanlow";

// Part of the accounts' save data. If it has no guilds yet, they are created from older data of the accounts.
void GameLoadGuilds(PeerGame & game, PeerAccounts & accounts);
void GameSaveGuilds(PeerGame & game, PeerAccounts & accounts);

// --- queries

bool GameHasGuild(const GamePlayer & player);
u32 GameGetRating(const GameGuild * guild);  // the rating to start with for new guilds, and for null
// Also true if both are the same player.
bool GameSharesGuild(const GamePlayer & player, const GamePlayer & other);
bool GameSharesAlliance(const GamePlayer & player, const GamePlayer & other);
void GameGuildRenameMember(GamePlayer & player);  // call it when the account has another display name
// Call it when the player has arrived, left, or changed the status.
void GameGuildSendMemberStatus(const std::string & account);
u32 GameGuildFindByHallKey(PeerGame & game, const NetKey & key);  // returns the guild's id, or 0
GameGuild * GameGetPartyGuild(const GameParty & party);           // the leader's guild, or null
void GameSendTownOwners(GamePlayer & player);                     // gametownowners.cpp

// --- services of merchants; they return a VendorError, 0 on success
u32 GameGuildCreate(GamePlayer & player, const char16_t * name, const char16_t * tag);
u32 GameGuildSetTabard(GamePlayer & player, const GuildTabard & tabard);
bool GameGuildCanChooseFaction(GamePlayer & player);  // the player leads an alliance that supports no faction
void GameGuildChooseFaction(GamePlayer & player, u32 faction);
void GameGuildAddFactionPoints(GamePlayer & player, u32 points);
u32 * GameGetHiredServices(
    GamePlayer & player);  // GameGuildRegistry::hiredServices; null if the guild has no hall
