// gameguild.h - the sandbox's guilds: records of their own, kept beside the accounts.
//
// The first one of all, the Lamplighters, has members whom nobody plays, and allies; whoever has no guild is invited into
// it. Each guild leads an alliance of its own until it joins another one. Who asks for something gets a GuildResult, 0 when
// it was done.
#pragma once
#include "net/const/loginmsg.h"
#include "qv/friend/friend.h"
#include "qv/guild/gldcli.h"
#include "sandbox/peer/game/peergame.h"
#include <set>

class PeerAccounts;
struct GameParty;

constexpr u64 GAME_SECOND = 10000000, GAME_MINUTE = 60 * GAME_SECOND, GAME_DAY = 1440 * GAME_MINUTE;

struct GameGuildMember {             // times are TimeGetRealTime's
    u32 id = 0;                      // nobody else in any guild has it
    std::string account;             // whose he is; empty: nobody plays him
    std::u16string name, character;  // of the account, and of the one whom it played last
    std::u16string inviter, note;
    u32 rank = 0;                 // a GuildRank; below GUILD_MEMBER he is only invited
    u32 status = FRIEND_OFFLINE;  // of whom nobody plays
    u64 since = 0;                // he joined, or was invited
    u64 seen = 0;                 // in the game, last
    bool isGreeting = false;      // the game itself has invited him: the guild does not hear of it

    template <class Stored>
    void Keep(Stored & it) {
        it(id, account, name, character, inviter, note, rank, status, since, seen, isGreeting);
    }
};
struct GameGuildOffer {  // of an alliance
    u32 id = 0;          // as a member's
    u32 guild = 0;       // that leads it
    std::u16string inviter;
    u64 since = 0;

    template <class Stored>
    void Keep(Stored & it) {
        it(id, guild, inviter, since);
    }
};
struct GameGuildNews {
    u64 time = 0;
    std::u16string text;

    template <class Stored>
    void Keep(Stored & it) {
        it(time, text);
    }
};
struct GameGuild {
    u32 id = 0;
    NetKey hall = {};  // whoever knows it may visit
    std::u16string name, tag;
    u32 status = 0;
    GuildTabard tabard = {};
    u32 wins = 0, rating = 0, place = 0;
    u32 faction = GUILD_NO_FACTION, points = 0;  // that it has given
    std::u16string motd, author;
    u32 leader = 0;  // the guild that leads its alliance; itself: it is alone, or leads
    u64 allied = 0;  // since
    std::vector<GameGuildMember> members;
    std::vector<GameGuildOffer> offers;
    std::vector<GameGuildNews> news;

    GameGuildMember * Find(const std::string & account);  // of a player; null: he is not even invited
    GameGuildMember * Leader();                           // null: nobody leads it
    const GameGuildOffer * FindOffer(u32 guild) const;    // from that one; null: there is none

    template <class Stored>
    void Keep(Stored & it) {
        it(id, hall, name, tag, status, tabard, wins, rating, place, faction, points, motd, author);
        it(leader, allied, members, offers, news);
    }
};
struct GameGuilds {  // of the whole game
    static constexpr Topic TOPIC = TOPIC_GLDCLI;

    GameGuilds();  // those that are there from the beginning
    GameGuild * Find(u32 id);
    GameGuild * Find(const std::u16string & name);    // in any case
    GameGuild * FindOf(const std::string & account);  // whose member he is
    GameGuild & Found(const std::u16string & name, const std::u16string & tag);

    std::list<GameGuild> all;  // the Lamplighters first
    u32 lastGuild = 0, lastId = 0;
    std::map<u32, u32> hired;       // who works in its hall, by the guild: a bit for each service
    std::set<std::string> greeted;  // accounts that the game itself has invited since these servers began

    template <class Stored>
    void Keep(Stored & it) {
        it(all, lastGuild, lastId);
    }
};
constexpr u32 GAME_FIRST_GUILD_ID = 1;  // the Lamplighters
constexpr u32 GAME_HALL_MAP = 29;       // each guild has its own district there
// A character's, in a match or a mission that was begun in a guild's hall: that guild. There he comes back to.
constexpr char SAVE_KEY_GUILD_HALL[] = "hall";

// Who would ally with everybody, and have guests.
constexpr const char16_t *GAME_BOT_GUILD = u"Ash and Cinder", *GAME_BOT_GUILD_LEADER = u"Esk Hanlow";

// With the accounts' file. Where there are no records yet, they are made of what each account says of its guild.
void GameLoadGuilds(PeerGame & game, PeerAccounts & accounts);
void GameSaveGuilds(PeerGame & game, PeerAccounts & accounts);

bool GameIsSameName(const std::u16string & a, const std::u16string & b);  // whatever their capitals

// --- what others ask

// Or they are the same; so with the next one.
bool GameHasGuild(const GamePlayer & player);
bool GameSharesGuild(const GamePlayer & a, const GamePlayer & b);
bool GameSharesAlliance(const GamePlayer & a, const GamePlayer & b);
void GameGuildRenameMember(GamePlayer & player);             // his account has another name
void GameGuildSendPresence(const std::string & account);     // he has come, gone, or hides
u32 GameGuildFindHall(PeerGame & game, const NetKey & key);  // its guild; 0: there is none
GameGuild * GameGuildOf(const GameParty & party);            // of who leads it; null: he has none
void GameSendTowns(GamePlayer & player);  // gldclitown.cpp: who holds which, and what these have

// These give a VendorError, 0 when it was done.
u32 GameGuildCreate(GamePlayer & player, const char16_t * name, const char16_t * tag);
u32 GameGuildSetTabard(GamePlayer & player, const GuildTabard & tabard);
bool GameGuildCanChooseFaction(GamePlayer & player);  // he leads an alliance that stands by nobody
void GameGuildChooseFaction(GamePlayer & player, u32 faction);
void GameGuildAddFactionPoints(GamePlayer & player, u32 points);
bool GameGuildIsMember(GamePlayer & player);  // of any
u32 * GameGuildHired(GamePlayer & player);    // GameGuilds::hired of his; null: it has no hall
