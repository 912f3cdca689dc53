#include "sandbox/peer/game/guild/gameguild.h"
#include "base/rtl/time.h"
#include "qv/char/chclistat.h"
#include "qv/const/constcolor.h"
#include "sandbox/peer/serializer.h"
#include "sandbox/peer/server/peeraccount.h"
#include <algorithm>

template <class List, class Predicate>
static auto * FindIn(List & list, Predicate isMatch) {  // returns null if there is none
    const auto found = std::ranges::find_if(list, isMatch);
    return found == list.end() ? nullptr : &*found;
}

GameGuildMember * GameGuild::FindMember(const std::string & account) {
    return FindIn(members,
                  [&](const auto & candidate) { return !account.empty() && candidate.account == account; });
}
GameGuildMember * GameGuild::FindLeader() {
    return FindIn(members, [](const auto & candidate) { return candidate.rank == GUILD_LEADER; });
}
GameGuildMember * GameGuild::FindHighestMember() {
    const auto highest = std::ranges::max_element(members, {}, &GameGuildMember::rank);
    return highest == members.end() || highest->rank < GUILD_MEMBER ? nullptr : &*highest;
}

const GameAllianceInvitation * GameGuild::FindAllianceInvitation(u32 guildId) const {
    return FindIn(allianceInvitations,
                  [=](const GameAllianceInvitation & candidate) { return candidate.guildId == guildId; });
}

GameGuild * GameGuildRegistry::Find(u32 id) {
    return FindIn(guilds, [=](const GameGuild & candidate) { return candidate.id == id; });
}
GameGuild * GameGuildRegistry::Find(const std::u16string & name) {
    return FindIn(guilds, [&](const GameGuild & candidate) { return GameIsSameName(candidate.name, name); });
}
GameGuild * GameGuildRegistry::FindByMember(const std::string & account) {
    return FindIn(guilds, [&](GameGuild & guild) {
        const GameGuildMember * const member = guild.FindMember(account);
        return member && member->rank >= GUILD_MEMBER;  // lower ranks are not members yet
    });
}

static NetKey CreateHallKey() {
    NetKey key;
    std::copy_n(PeerRandomBytes(sizeof(key.bytes)).data(), sizeof(key.bytes), key.bytes);
    return key;
}
GameGuild & GameGuildRegistry::Create(const std::u16string & name, const std::u16string & tag) {
    const u32 id = ++lastGuildId;
    return guilds.emplace_back(
        GameGuild{.id = id, .hallKey = CreateHallKey(), .name = name, .tag = tag, .allianceLeaderId = id});
}

u32 GameGetRating(const GameGuild * guild) {
    constexpr u32 START_RATING = 1000;
    return guild && guild->rating ? guild->rating : START_RATING;
}

// --- default guilds

static constexpr u32 TabardColor(u32 color, u32 brightness) {
    return ConstColorGuildPack({color, brightness});
}

static void AddBotMembers(GameGuild & guild, u32 * lastEntryId) {
    static constexpr std::u16string_view FOUNDER = u"Halle Wick";
    static constexpr struct {
        const char16_t *name, *character;
        u32 rank, status, minutesOffline, daysInGuild;
        const char16_t * note;
    } BOTS[] = {
        {u"Halle Wick", u"Halle Wick", GUILD_LEADER, FRIEND_ONLINE, 0, 420, u""},
        {u"Corvin Dace", u"Corvin Dace", GUILD_OFFICER, FRIEND_OFFLINE, 34, 388, u""},
        {u"Tova Brask", u"Tova the Younger", GUILD_MEMBER, FRIEND_AWAY, 0, 201, u""},
        {u"Oswin Tarr", u"Oswin Tarr", GUILD_MEMBER, FRIEND_OFFLINE, 200, 150,
         u"Has the key to the boathouse."},
        {u"Linna Sedge", u"Linna Sedge", GUILD_MEMBER, FRIEND_OFFLINE, 4400, 92, u""},
        {u"Rill Anders", u"Rill Anders", GUILD_MEMBER, FRIEND_BUSY, 0, 61, u""},
        {u"Garret Pell", u"Garret Pell", GUILD_INVITED, FRIEND_OFFLINE, 0, 2, u""},
        {u"Petra Moss", u"Petra Moss", GUILD_GUEST, FRIEND_ONLINE, 0, 0, u""},
    };
    const u64 now = TimeGetRealTime();
    for (const auto & bot : BOTS)
        guild.members.push_back({.id = ++*lastEntryId,
                                 .displayName = bot.name,
                                 .characterName = bot.character,
                                 .inviter = std::u16string(bot.name == FOUNDER ? u"" : FOUNDER),
                                 .note = bot.note,
                                 .rank = bot.rank,
                                 .status = bot.status,
                                 .joinTime = now - bot.daysInGuild * GAME_DAY,
                                 .lastSeenTime = now - bot.minutesOffline * GAME_MINUTE});
    guild.motd = u"Lanterns at dusk, boats at dawn. Bring rope.";
    guild.motdAuthor = FOUNDER;
    guild.wins = 57;
    guild.rating = 1043;
    guild.ladderRank = 212;
    guild.history = {{now - 233 * GAME_DAY, u"The Long Tide joined the alliance."},
                     {now - 92 * GAME_DAY, u"Linna Sedge joined the guild."},
                     {now - 12 * GAME_DAY, u"The guild won a battle against Ash and Cinder."}};
}

GameGuildRegistry::GameGuildRegistry() {
    static constexpr struct {
        const char16_t *name, *tag;
        u32 status, factionPoints, allianceLeaderId, daysInAlliance;
        GuildTabard tabard;
    } GUILDS[] = {
        {u"Lamplighters",
         u"LAMP",
         GUILD_STATUS_HALL,
         17460,
         1,
         510,
         {TabardColor(6, 4), TabardColor(6, 3), TabardColor(2, 8), 2, 3, 12, 0}},
        {u"The Long Tide",
         u"TIDE",
         GUILD_STATUS_HALL,
         940,
         1,
         233,
         {TabardColor(4, 9), TabardColor(9, 10), TabardColor(1, 12), 4, 1, 31, 0}},
        {u"Weir Wardens", u"WEIR", 10, 0, 3, 0, {}},
        {u"Ash and Cinder",
         u"ASH",
         GUILD_STATUS_HALL,
         2600,
         4,
         0,
         {TabardColor(1, 8), TabardColor(2, 12), TabardColor(9, 12), 1, 7, 60, 0}},
    };
    const u64 now = TimeGetRealTime();
    for (const auto & guildData : GUILDS) {
        GameGuild & guild = Create(guildData.name, guildData.tag);
        guild.status = guildData.status;
        guild.factionPoints = guildData.factionPoints;
        guild.tabard = guildData.tabard;
        guild.faction = 0;
        guild.allianceLeaderId = guildData.allianceLeaderId;
        guild.allianceTime = guildData.daysInAlliance ? now - guildData.daysInAlliance * GAME_DAY : 0;
    }
    lastGuildId = GAME_FIRST_PLAYER_GUILD_ID - 1;
    lastEntryId = 1;
    AddBotMembers(guilds.front(), &lastEntryId);
    Find(u"Weir Wardens")
        ->allianceInvitations.push_back(
            {++lastEntryId, guilds.front().id, u"Halle Wick", now - 3 * GAME_DAY});
}

u32 GameGuildFindByHallKey(PeerGame & game, const NetKey & key) {
    const GameGuild * const guild =
        FindIn(game.states.Get<GameGuildRegistry>().guilds, [&](const GameGuild & candidate) {
            return candidate.status >= GUILD_STATUS_HALL && candidate.hallKey == key;
        });
    return guild ? guild->id : 0;
}

// --- save data

static constexpr char SAVE_KEY_GUILDS[] = "guilds", SAVE_KEY_HALLS[] = "guild halls";

// Older versions saved the guild with the account, or even with its characters. Creates the member from that data.
static void ImportOldMembership(GameGuildRegistry & registry, PeerAccount & account) {
    constexpr char KEY_RANK[] = "guild", KEY_FOUNDED_GUILD[] = "guild founded", KEY_TABARD[] = "guild cape",
                   KEY_CHARACTER_NAME[] = "guild as";
    const GameSaveData * saveData = &account.saveData;
    for (const PeerCharacter & character : account.characters)
        if (!saveData->contains(KEY_RANK) && character.saveData.contains(KEY_RANK))
            saveData = &character.saveData;
    const auto getText = [&](const char * key) {
        const auto found = saveData->find(key);
        return found == saveData->end() ? std::u16string()
                                        : std::u16string(found->second.begin(), found->second.end());
    };
    const bool isDefaultMember = account.email == "player@sandbox.invalid";
    u32 rank = saveData->contains(KEY_RANK) ? GameGetSavedNumber(*saveData, KEY_RANK)
               : isDefaultMember            ? u32{GUILD_MEMBER}
                                            : 0;
    if (rank < GUILD_MEMBER || rank >= GUILD_RANKS) return;
    const std::u16string foundedText = getText(KEY_FOUNDED_GUILD);  // name, line break, tag
    const std::u16string name = foundedText.substr(0, foundedText.find(u'\n'));
    GameGuild * guild = name.empty() ? &registry.guilds.front() : registry.Find(name);
    if (!guild) guild = &registry.Create(name, foundedText.substr(name.size() + 1));
    if (GameGuildMember * const leader = guild->FindLeader(); leader && rank == GUILD_LEADER)
        (leader->account.empty() ? leader->rank : rank) = GUILD_OFFICER;  // players replace bots
    if (const auto savedTabard = saveData->find(KEY_TABARD);
        savedTabard != saveData->end() && savedTabard->second.size() == sizeof(GuildTabard)) {
        std::memcpy(&guild->tabard, savedTabard->second.data(), sizeof(GuildTabard));
        guild->status = GUILD_STATUS_HALL;
    }
    const u64 now = TimeGetRealTime();
    const std::u16string characterName = getText(KEY_CHARACTER_NAME);
    guild->members.push_back({.id = ++registry.lastEntryId,
                              .account = account.email,
                              .displayName = characterName,
                              .characterName = characterName,
                              .rank = rank,
                              .joinTime = now,
                              .lastSeenTime = now});
    for (const PeerCharacter & character : account.characters)
        guild->factionPoints +=
            GameGetSavedNumber(character.saveData, "spent" + std::to_string(CHAR_STAT_FACTION_A));
}

void GameLoadGuilds(PeerGame & game, PeerAccounts & accounts) {
    GameGuildRegistry & registry = game.states.Get<GameGuildRegistry>();
    Serializer guildSerializer(accounts.saveData[SAVE_KEY_GUILDS]);
    GameGuildRegistry loadedRegistry;
    guildSerializer(loadedRegistry);
    Serializer hallSerializer(accounts.saveData[SAVE_KEY_HALLS]);
    hallSerializer(loadedRegistry.hiredServices);
    if (hallSerializer.HasFailed()) loadedRegistry.hiredServices.clear();  // not saved by older versions
    if (guildSerializer.HasFailed()) {
        for (PeerAccount & account : accounts.All()) ImportOldMembership(registry, account);
    } else {
        const u64 now = TimeGetRealTime();
        // Bots have been online in the meantime, each a different number of hours ago.
        for (GameGuild & guild : loadedRegistry.guilds)
            for (GameGuildMember & member : guild.members)
                if (member.account.empty())
                    member.lastSeenTime =
                        std::max(member.lastSeenTime, now - member.id % 24 * 60 * GAME_MINUTE);
        registry = std::move(loadedRegistry);
    }
    // Older versions also saved guilds without a leader.
    for (GameGuild & guild : registry.guilds)
        if (GameGuildMember * const leader = guild.FindHighestMember()) leader->rank = GUILD_LEADER;
}
void GameSaveGuilds(PeerGame & game, PeerAccounts & accounts) {
    Serializer guildSerializer;
    guildSerializer(game.states.Get<GameGuildRegistry>());
    accounts.saveData[SAVE_KEY_GUILDS] = guildSerializer.Data();
    Serializer hallSerializer;
    hallSerializer(game.states.Get<GameGuildRegistry>().hiredServices);
    accounts.saveData[SAVE_KEY_HALLS] = hallSerializer.Data();
}
