#include "sandbox/peer/game/gameguild.h"
#include "base/rtl/time.h"
#include "qv/char/chclistat.h"
#include "qv/const/constcolor.h"
#include "sandbox/peer/server/peeraccount.h"
#include "sandbox/peer/stored.h"
#include <algorithm>

bool GameIsSameName(const std::u16string & a, const std::u16string & b) {
    const auto lower = [](char16_t c) { return c >= 'A' && c <= 'Z' ? c | 32 : c; };
    return std::ranges::equal(a, b, {}, lower, lower);
}

template <class Many, class Proc>
static auto * FindIn(Many & many, Proc isIt) {  // null: there is none
    const auto found = std::ranges::find_if(many, isIt);
    return found == many.end() ? nullptr : &*found;
}

GameGuildMember * GameGuild::Find(const std::string & account) {
    return FindIn(members, [&](const auto & one) { return !account.empty() && one.account == account; });
}
GameGuildMember * GameGuild::Leader() {
    return FindIn(members, [](const auto & one) { return one.rank == GUILD_LEADER; });
}

const GameGuildOffer * GameGuild::FindOffer(u32 guild) const {
    return FindIn(offers, [=](const GameGuildOffer & one) { return one.guild == guild; });
}

GameGuild * GameGuilds::Find(u32 id) {
    return FindIn(all, [=](const GameGuild & one) { return one.id == id; });
}
GameGuild * GameGuilds::Find(const std::u16string & name) {
    return FindIn(all, [&](const GameGuild & one) { return GameIsSameName(one.name, name); });
}
GameGuild * GameGuilds::FindOf(const std::string & account) {
    return FindIn(all, [&](GameGuild & one) {
        const GameGuildMember * const member = one.Find(account);
        return member && member->rank >= GUILD_MEMBER;
    });
}

static NetKey NewHall() {
    NetKey key;
    std::copy_n(PeerRandom(sizeof(key.bytes)).data(), sizeof(key.bytes), key.bytes);
    return key;
}
GameGuild & GameGuilds::Found(const std::u16string & name, const std::u16string & tag) {
    const u32 id = ++lastGuild;
    return all.emplace_back(GameGuild{.id = id, .hall = NewHall(), .name = name, .tag = tag, .leader = id});
}

// --- those that are there from the beginning

static constexpr u32 Color(u32 color, u32 brightness) { return ConstColorGuildPack({color, brightness}); }

static void Populate(GameGuild & guild, u32 * lastId) {
    static constexpr struct {
        const char16_t *name, *character;
        u32 rank, status, minutes, days;  // away; since he came
        const char16_t * note;
    } PEOPLE[] = {
        {u"Halle Wick", u"Halle Wick", GUILD_OFFICER, FRIEND_ONLINE, 0, 420, u""},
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
    for (const auto & person : PEOPLE)
        guild.members.push_back({.id = ++*lastId,
                                 .name = person.name,
                                 .character = person.character,
                                 .inviter = u"Halle Wick",
                                 .note = person.note,
                                 .rank = person.rank,
                                 .status = person.status,
                                 .since = now - person.days * GAME_DAY,
                                 .seen = now - person.minutes * GAME_MINUTE});
    guild.motd = u"Lanterns at dusk, boats at dawn. Bring rope.", guild.author = u"Halle Wick";
    guild.wins = 57, guild.rating = 1043, guild.place = 212;
    guild.news = {{now - 233 * GAME_DAY, u"The Long Tide joined the alliance."},
                  {now - 92 * GAME_DAY, u"Linna Sedge joined the guild."},
                  {now - 12 * GAME_DAY, u"The guild won a battle against Ash and Cinder."}};
}

GameGuilds::GameGuilds() {
    static constexpr struct {
        const char16_t *name, *tag;
        u32 status, points, leader, days;  // of its alliance
        GuildTabard tabard;
    } GUILDS[] = {
        {u"Lamplighters",
         u"LAMP",
         GUILD_STATUS_HALL,
         17460,
         1,
         510,
         {Color(6, 4), Color(6, 3), Color(2, 8), 2, 3, 12, 0}},
        {u"The Long Tide",
         u"TIDE",
         GUILD_STATUS_HALL,
         940,
         1,
         233,
         {Color(4, 9), Color(9, 10), Color(1, 12), 4, 1, 31, 0}},
        {u"Weir Wardens", u"WEIR", 10, 0, 3, 0, {}},
        {u"Ash and Cinder",
         u"ASH",
         GUILD_STATUS_HALL,
         2600,
         4,
         0,
         {Color(1, 8), Color(2, 12), Color(9, 12), 1, 7, 60, 0}},
    };
    constexpr u32 FIRST_FOUNDED = 11;
    const u64 now = TimeGetRealTime();
    for (const auto & row : GUILDS) {
        GameGuild & guild = Found(row.name, row.tag);
        guild.status = row.status, guild.points = row.points, guild.tabard = row.tabard;
        guild.faction = 0, guild.leader = row.leader;
        guild.allied = row.days ? now - row.days * GAME_DAY : 0;
    }
    lastGuild = FIRST_FOUNDED - 1, lastId = 1;
    Populate(all.front(), &lastId);
    Find(u"Weir Wardens")->offers.push_back({++lastId, all.front().id, u"Halle Wick", now - 3 * GAME_DAY});
    all.front().offers.push_back({++lastId, all.back().id, GAME_BOT_GUILD_LEADER, now - GAME_DAY});
}

u32 GameGuildFindHall(PeerGame & game, const NetKey & key) {
    const GameGuild * const guild = FindIn(game.states.Get<GameGuilds>().all, [&](const GameGuild & one) {
        return one.status >= GUILD_STATUS_HALL && one.hall == key;
    });
    return guild ? guild->id : 0;
}

// --- where they are kept

static constexpr char BLOCK[] = "guilds", HIRED[] = "guild halls";

// Before there were records, each account said which guild it is in, and who had bought the cape kept it; still
// earlier its characters did.
static void Adopt(GameGuilds & guilds, PeerAccount & account) {
    constexpr char RANK[] = "guild", FOUNDED[] = "guild founded", CAPE[] = "guild cape",
                   PLAYED[] = "guild as";
    const GameSaveData * kept = &account.saveData;
    for (const PeerCharacter & character : account.characters)
        if (!kept->contains(RANK) && character.saveData.contains(RANK)) kept = &character.saveData;
    const auto text = [&](const char * block) {
        const auto found = kept->find(block);
        return found == kept->end() ? std::u16string()
                                    : std::u16string(found->second.begin(), found->second.end());
    };
    const bool leadsAtFirst = account.name == "player@sandbox.invalid";
    u32 rank = kept->contains(RANK) ? GameGetSavedNumber(*kept, RANK) : leadsAtFirst ? u32{GUILD_LEADER} : 0;
    if (rank < GUILD_MEMBER || rank >= GUILD_RANKS) return;
    const std::u16string founded = text(FOUNDED);  // its name, a line break, its tag
    const std::u16string name = founded.substr(0, founded.find(u'\n'));
    GameGuild * guild = name.empty() ? &guilds.all.front() : guilds.Find(name);
    if (!guild) guild = &guilds.Found(name, founded.substr(name.size() + 1));
    if (rank == GUILD_LEADER && guild->Leader()) rank = GUILD_OFFICER;
    if (const auto cape = kept->find(CAPE); cape != kept->end() && cape->second.size() == sizeof(GuildTabard))
        std::memcpy(&guild->tabard, cape->second.data(), sizeof(GuildTabard)),
            guild->status = GUILD_STATUS_HALL;
    const u64 now = TimeGetRealTime();
    const std::u16string as = text(PLAYED);
    guild->members.push_back({.id = ++guilds.lastId,
                              .account = account.name,
                              .name = as,
                              .character = as,
                              .rank = rank,
                              .since = now,
                              .seen = now});
    for (const PeerCharacter & character : account.characters)
        guild->points +=
            GameGetSavedNumber(character.saveData, "spent" + std::to_string(CHAR_STAT_FACTION_A));
}

// Whoever named a leader whom nobody plays leads it again.
static void FindLeader(GameGuild & guild) {
    GameGuildMember * first = nullptr;
    for (GameGuildMember & member : guild.members)
        if (!member.account.empty() && (!first || member.rank > first->rank)) first = &member;
    if (first && !guild.Leader()) first->rank = GUILD_LEADER;
}

void GameLoadGuilds(PeerGame & game, PeerAccounts & accounts) {
    GameGuilds & guilds = game.states.Get<GameGuilds>();
    Stored stored(accounts.saveData[BLOCK]);
    GameGuilds kept;
    stored(kept);
    Stored halls(accounts.saveData[HIRED]);
    halls(kept.hired);
    if (halls.HasFailed()) kept.hired.clear();  // kept before anybody could be hired
    if (!stored.HasFailed()) {
        const u64 now = TimeGetRealTime();
        for (GameGuild & guild : kept.all)
            for (GameGuildMember & member : guild.members)
                if (member.account.empty())  // they live on while the servers rest
                    member.seen = std::max(member.seen, now - member.id % 24 * 60 * GAME_MINUTE);
        return void(guilds = std::move(kept));
    }
    for (PeerAccount & account : accounts.All()) Adopt(guilds, account);
    for (GameGuild & guild : guilds.all) FindLeader(guild);
}
void GameSaveGuilds(PeerGame & game, PeerAccounts & accounts) {
    Stored stored;
    stored(game.states.Get<GameGuilds>());
    accounts.saveData[BLOCK] = stored.Data();
    Stored halls;
    halls(game.states.Get<GameGuilds>().hired);
    accounts.saveData[HIRED] = halls.Data();
}
