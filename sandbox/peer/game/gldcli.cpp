// A guild for every character who wants one: members who come and go, allies, invitations. Each character has a copy of his
// own; whoever is asked for something says yes when the rules of ranks allow it.
#include "qv/guild/gldcli.h"
#include "base/rtl/time.h"
#include "qv/char/chclistat.h"
#include "qv/const/constcolor.h"
#include "qv/const/constguild.h"
#include "qv/const/constmission.h"
#include "qv/friend/friend.h"
#include "qv/state/msg/gldcli.h"
#include "sandbox/peer/game/gamegrowth.h"
#include "sandbox/peer/game/gameguild.h"
#include "sandbox/peer/game/gameworld.h"
#include "sandbox/peer/server/peeraccount.h"
#include <algorithm>
#include <cstring>

static const char BLOCK[] = "guild", FOUNDED[] = "guild founded", CAPE[] = "guild cape";

namespace {

enum Result : u32 {  // as the window explains them
    DONE = 0,
    HAS_MEMBERS = 10,
    NO_SUCH_PLAYER = 12,
    IS_MEMBER = 14,
    NOT_INVITED = 17,
    NO_SUCH_MEMBER = 19,
    LEADS_ALLIANCE = 20,
    NO_SUCH_GUILD = 3,
    TOO_LOW = 25,
    NOT_SO_HIGH = 26,
    IS_HIGHEST = 29,
};

constexpr u32 OWN = 1, SELF = 1, HALL_MAP = 29;
constexpr u64 SECOND = 10000000, DAY = 86400 * SECOND;

struct Person {
    u32 id;
    std::u16string account, character;
    u32 rank, status, minutes;  // away
    u32 days;                   // since he came
};
struct Ally {
    u32 id;
    const char16_t *name, *tag;
    u32 status, faction, role, days;
    GuildTabard tabard;
};

const Person PEOPLE[] = {
    {2, u"Halle Wick", u"Halle Wick", GUILD_OFFICER, FRIEND_ONLINE, 0, 420},
    {3, u"Corvin Dace", u"Corvin Dace", GUILD_OFFICER, FRIEND_OFFLINE, 34, 388},
    {4, u"Tova Brask", u"Tova the Younger", GUILD_MEMBER, FRIEND_AWAY, 0, 201},
    {5, u"Oswin Tarr", u"Oswin Tarr", GUILD_MEMBER, FRIEND_OFFLINE, 200, 150},
    {6, u"Linna Sedge", u"Linna Sedge", GUILD_MEMBER, FRIEND_OFFLINE, 4400, 92},
    {7, u"Rill Anders", u"Rill Anders", GUILD_MEMBER, FRIEND_BUSY, 0, 61},
    {8, u"Garret Pell", u"Garret Pell", GUILD_INVITED, FRIEND_OFFLINE, 0, 2},
    {9, u"Petra Moss", u"Petra Moss", GUILD_GUEST, FRIEND_ONLINE, 0, 0},
};

constexpr u32 Color(u32 color, u32 brightness) { return ConstColorGuildPack({color, brightness}); }
constexpr Ally GUILDS[] = {
    {OWN,
     u"Lamplighters",
     u"LAMP",
     40,
     1820,
     GUILD_ALLY_LEADER,
     510,
     {Color(6, 8), Color(9, 12), Color(2, 12), 2, 3, 12, 0}},
    {2,
     u"The Long Tide",
     u"TIDE",
     40,
     940,
     GUILD_ALLY,
     233,
     {Color(4, 9), Color(9, 10), Color(1, 12), 4, 1, 31, 0}},
    {3, u"Weir Wardens", u"WEIR", 10, 0, GUILD_ALLY_INVITED, 3, {}},
    {4,
     u"Ash and Cinder",
     u"ASH",
     40,
     2600,
     GUILD_NOT_ALLIED,
     0,
     {Color(1, 8), Color(2, 12), Color(9, 12), 1, 7, 60, 0}},
};

struct Guild {  // as one character knows it
    static constexpr Topic TOPIC = TOPIC_GLDCLI;

    u32 rank = GUILD_LEADER;  // his own; 0: he has none
    std::vector<Person> people;
    std::vector<Ally> allies;
    std::u16string motd, author;
    std::map<u32, u32> invitations;  // kinds
    std::u16string name, tag;        // of one that he has founded
};

template <u32 N>
void Put(char16_t (&to)[N], const std::u16string & text) {
    GamePut(to, text.c_str());
}

bool IsSame(const std::u16string & a, const char16_t * b) {
    const auto lower = [](char16_t c) { return c >= 'A' && c <= 'Z' ? c | 32 : c; };
    const std::u16string_view other = b;
    return std::ranges::equal(a, other, {}, lower, lower);
}

NetKey HallOf(u32 guild) {
    NetKey key = {};
    std::memcpy(key.bytes, "guild hall", 10);
    key.bytes[15] = static_cast<u8>(guild);
    return key;
}

}  // namespace

u32 GameGuildFindHall(const NetKey & key) {
    for (const Ally & guild : GUILDS)
        if (guild.status >= GUILD_HAS_HALL && key == HallOf(guild.id)) return HALL_MAP;
    return MISSIONS;
}

// --- What he hears ----------------------------------------------------------------------------------

static void TellOwn(GamePlayer & player) {
    constexpr u32 GIVEN = 18400;
    const Guild & guild = player.states.Get<Guild>();
    player.Send(GuildTellOwn{.guild = guild.rank ? OWN : 0,
                             .rank = guild.rank,
                             .wins = 57,
                             .rating = 1043,
                             .place = 212,
                             .territory = 2,
                             .faction = 0,
                             .factionAmount = GIVEN + GamePointsSpent(player, CHAR_STAT_FACTION_A),
                             .hallMap = HALL_MAP});
}
static void TellGuild(GamePlayer & player, const Ally & ally) {
    GuildTellGuild tell = {.guild = ally.id,
                           .status = ally.status,
                           .faction = ally.faction,
                           .role = player.states.Get<Guild>().rank ? ally.role : u32{GUILD_NOT_ALLIED},
                           .joined = ally.days ? TimeGetRealTime() - ally.days * DAY : 0,
                           .key = HallOf(ally.id),
                           .tabard = ally.tabard};
    GamePut(tell.name, ally.name), GamePut(tell.tag, ally.tag);
    player.Send(tell);
}
static void TellPerson(GamePlayer & player, const Person & person) {
    GuildTellMember tell = {.member = person.id,
                            .rank = person.rank,
                            .status = person.status,
                            .since = TimeGetRealTime() - person.days * DAY,
                            .minutes = person.minutes};
    Put(tell.accountName, person.account), Put(tell.characterName, person.character);
    Put(tell.inviter, u"Halle Wick");
    if (person.id == 5) Put(tell.note, u"Has the key to the <b>boathouse</b>.");
    player.Send(tell);
}
static void TellMotd(GamePlayer & player) {
    const Guild & guild = player.states.Get<Guild>();
    GuildTellMotd tell = {};
    Put(tell.text, guild.motd), Put(tell.author, guild.author);
    player.Send(tell);
}
static void TellHistory(GamePlayer & player, u32 days, const char16_t * text) {
    GuildTellHistory tell = {.time = TimeGetRealTime() - days * DAY};
    GamePut(tell.text, TextEncode(TEXT_PLAIN, {{TEXT_STR1, text}}));
    player.Send(tell);
}
static void TellInvitation(GamePlayer & player, u32 index, u32 kind) {
    const Ally & from = GUILDS[kind == GUILD_INVITE_MEMBER ? 0 : 3];
    GuildTellInvitation tell = {.index = index,
                                .kind = kind,
                                .key = HallOf(from.id),
                                .isVisit = kind == GUILD_INVITE_GUEST,
                                .sent = TimeGetRealTime() - DAY / 4,
                                .minutes = 360};
    GamePut(tell.guildName, from.name), GamePut(tell.guildTag, from.tag);
    GamePut(tell.inviter, u"Esk Hanlow");
    player.states.Get<Guild>().invitations[index] = kind;
    player.Send(tell);
}

static void TellAll(GamePlayer & player) {
    Guild & guild = player.states.Get<Guild>();
    for (const Ally & ally : guild.allies) TellGuild(player, ally);
    TellOwn(player);
    if (!guild.rank) return;
    for (const Person & person : guild.people) TellPerson(player, person);
    TellMotd(player);
    TellHistory(player, 233, u"The Long Tide joined the alliance.");
    TellHistory(player, 92, u"Linna Sedge joined the guild.");
    TellHistory(player, 12, u"The guild won a battle against Ash and Cinder.");
}

// Nobody else belongs to a new guild, and it has no allies.
static void BeginFounded(GamePlayer & player) {
    Guild & guild = player.states.Get<Guild>();
    const std::string & founded = player.character->blocks[FOUNDED];  // its name, a line break, its tag
    const usize end = founded.find('\n');
    if (end == std::string::npos) return;
    guild.name.assign(founded.begin(), founded.begin() + static_cast<std::ptrdiff_t>(end));
    guild.tag.assign(founded.begin() + static_cast<std::ptrdiff_t>(end) + 1, founded.end());
    guild.allies = {{OWN, guild.name.c_str(), guild.tag.c_str(), 0, 0, GUILD_NOT_ALLIED, 0, {}}};
    std::erase_if(guild.people, [](const Person & person) { return person.id != SELF; });
    guild.motd = guild.author = u"";
}

static void Begin(GamePlayer & player, u32 rank) {
    const std::u16string & name = player.character->name;
    Guild & guild = player.states.Get<Guild>();
    guild = {.rank = rank,
             .people = {std::begin(PEOPLE), std::end(PEOPLE)},
             .allies = {std::begin(GUILDS), std::end(GUILDS)}};
    guild.people.push_back({SELF, name, name, rank, FRIEND_ONLINE, 0, 512});
    guild.motd = u"Lanterns at dusk, boats at dawn. Bring rope.", guild.author = u"Halle Wick";
    player.character->blocks[BLOCK] = std::to_string(rank);
    if (!rank) player.character->blocks.erase(FOUNDED), player.character->blocks.erase(CAPE);
    BeginFounded(player);
    const std::string & cape = player.character->blocks[CAPE];
    if (cape.size() != sizeof(GuildTabard)) return;
    std::memcpy(&guild.allies[0].tabard, cape.data(), cape.size());
    guild.allies[0].status = std::max(guild.allies[0].status, GUILD_HAS_TABARD);
}

static void OnView(GamePlayer & player) {
    const std::string & saved = player.character->blocks[BLOCK];
    const bool isLonely = player.account && player.account->name == "friend@sandbox.invalid";
    Begin(player, saved.empty() ? (isLonely ? 0 : u32{GUILD_LEADER}) : static_cast<u32>(std::stoul(saved)));
    TellAll(player);
    TellInvitation(player, 1, GUILD_INVITE_GUEST);
    TellInvitation(player, 2, player.states.Get<Guild>().rank ? GUILD_INVITE_ALLIANCE : GUILD_INVITE_MEMBER);
}

// --- What merchants do for him ------------------------------------------------------------------------

bool GameGuildFound(GamePlayer & player, const char16_t * name, const char16_t * tag) {
    if (player.states.Get<Guild>().rank || !*name || !*tag) return false;
    std::string & founded = player.character->blocks[FOUNDED];
    founded.clear();
    for (const char16_t * c = name; *c; ++c) founded += static_cast<char>(*c);  // they have plain letters
    founded += '\n';
    for (const char16_t * c = tag; *c; ++c) founded += static_cast<char>(*c);
    Begin(player, GUILD_LEADER);
    TellAll(player);
    return true;
}

bool GameGuildSetTabard(GamePlayer & player, const GuildTabard & tabard) {
    Guild & guild = player.states.Get<Guild>();
    if (guild.rank != GUILD_LEADER || !ConstGuildHasDesign(tabard.pattern, tabard.variant, tabard.emblem))
        return false;
    player.character->blocks[CAPE].assign(reinterpret_cast<const char *>(&tabard), sizeof(tabard));
    guild.allies[0].tabard = tabard;
    guild.allies[0].status = std::max(guild.allies[0].status, GUILD_HAS_TABARD);
    TellGuild(player, guild.allies[0]);
    return true;
}

void GameGuildGainFaction(GamePlayer & player) { TellOwn(player); }

// --- What he asks for -------------------------------------------------------------------------------

static void Answer(GamePlayer & player, u32 transaction, u32 result) {
    player.Send(
        GuildTellAnswer{.transaction = transaction, .result = player.refusal ? player.refusal : result});
}

template <class Change>
static void ChangePerson(GamePlayer & player, u32 transaction, const char16_t * name, Change change) {
    Guild & guild = player.states.Get<Guild>();
    const auto found =
        std::ranges::find_if(guild.people, [=](const Person & each) { return IsSame(each.account, name); });
    const bool isThere = found != guild.people.end();
    const u32 result = player.refusal                                   ? player.refusal
                       : !isThere                                       ? u32{NO_SUCH_MEMBER}
                       : found->rank >= guild.rank && found->id != SELF ? u32{NOT_SO_HIGH}
                                                                        : change(*found);
    if (!result && found->rank) TellPerson(player, *found);
    if (!result && !found->rank) {
        player.Send(GuildTellMemberGone{.member = found->id});
        guild.people.erase(found);
    }
    Answer(player, transaction, result);
}

static void OnDemote(GamePlayer & player, const GuildAskDemote & ask) {
    ChangePerson(player, ask.transaction, ask.name, [](Person & person) -> u32 {
        if (person.rank != GUILD_OFFICER) return IS_HIGHEST;
        person.rank = GUILD_MEMBER;
        return DONE;
    });
}
static void OnPromote(GamePlayer & player, const GuildAskPromote & ask) {
    ChangePerson(player, ask.transaction, ask.name, [](Person & person) -> u32 {
        if (person.rank != GUILD_MEMBER) return IS_HIGHEST;
        person.rank = GUILD_OFFICER;
        return DONE;
    });
}
static void Remove(GamePlayer & player, u32 transaction, const char16_t * name) {
    ChangePerson(player, transaction, name, [](Person & person) -> u32 { return person.rank = 0, DONE; });
}
static void OnKick(GamePlayer & player, const GuildAskKick & ask) {
    Remove(player, ask.transaction, ask.name);
}
static void OnCancelInvite(GamePlayer & player, const GuildAskCancelInvite & ask) {
    Remove(player, ask.transaction, ask.name);
}
static void OnSetLeader(GamePlayer & player, const GuildAskSetLeader & ask) {
    Guild & guild = player.states.Get<Guild>();
    ChangePerson(player, ask.transaction, ask.name, [&](Person & person) -> u32 {
        person.rank = GUILD_LEADER, guild.rank = GUILD_OFFICER;
        return DONE;
    });
    for (Person & person : guild.people)
        if (person.id == SELF && person.rank != guild.rank)
            person.rank = guild.rank, TellPerson(player, person);
    TellOwn(player);
}

static void OnInvite(GamePlayer & player, const GuildAskInvite & ask) {
    Guild & guild = player.states.Get<Guild>();
    if (!ask.kind) {
        const auto known =
            std::ranges::find_if(GUILDS, [&](const Ally & each) { return IsSame(each.name, ask.name); });
        if (known == std::end(GUILDS)) return Answer(player, ask.transaction, NO_SUCH_GUILD);
        for (Ally & ally : guild.allies)
            if (ally.id == known->id && !ally.role && !player.refusal)
                ally.role = GUILD_ALLY_INVITED, ally.days = 1, TellGuild(player, ally);
        return Answer(player, ask.transaction, DONE);
    }
    const auto isHim = [&](const Person & each) { return IsSame(each.account, ask.name); };
    if (std::ranges::any_of(guild.people, isHim)) return Answer(player, ask.transaction, IS_MEMBER);
    if (IsSame(u"nobody", ask.name)) return Answer(player, ask.transaction, NO_SUCH_PLAYER);
    if (!player.refusal) {
        const u32 id = 100 + static_cast<u32>(guild.people.size());
        guild.people.push_back({id, ask.name, ask.name, ask.kind == 1 ? u32{GUILD_INVITED} : u32{GUILD_GUEST},
                                FRIEND_OFFLINE, 0, 0});
        TellPerson(player, guild.people.back());
    }
    Answer(player, ask.transaction, DONE);
}

static void EndInvitation(GamePlayer & player, u32 index) {
    player.states.Get<Guild>().invitations.erase(index);
    player.Send(GuildTellInvitationGone{.index = index});
}
static void OnAccept(GamePlayer & player, const GuildAskAccept & ask) {
    Guild & guild = player.states.Get<Guild>();
    const auto found = guild.invitations.find(ask.index);
    if (found == guild.invitations.end() || player.refusal)
        return Answer(player, ask.transaction, NOT_INVITED);
    const bool isMembership = found->second == GUILD_INVITE_MEMBER;
    EndInvitation(player, ask.index);
    Answer(player, ask.transaction, DONE);
    if (!isMembership) return;
    Begin(player, GUILD_MEMBER);
    TellAll(player);
}
static void OnDecline(GamePlayer & player, const GuildAskDecline & ask) {
    if (player.refusal) return Answer(player, ask.transaction, NOT_INVITED);
    EndInvitation(player, ask.index);
    Answer(player, ask.transaction, DONE);
}

static void OnRemoveGuild(GamePlayer & player, const GuildAskRemoveGuild & ask) {
    for (Ally & ally : player.states.Get<Guild>().allies)
        if (ally.id == ask.guild && ally.id != OWN && !player.refusal)
            ally.role = GUILD_NOT_ALLIED, TellGuild(player, ally);
    Answer(player, ask.transaction, DONE);
}
static void OnCancel(GamePlayer & player, const GuildAskCancel & ask) {
    if (ask.kind) return Remove(player, ask.transaction, ask.name);
    for (Ally & ally : player.states.Get<Guild>().allies)
        if (IsSame(ally.name, ask.name) && !player.refusal)
            ally.role = GUILD_NOT_ALLIED, TellGuild(player, ally);
    Answer(player, ask.transaction, DONE);
}
static void OnLeaveAlliance(GamePlayer & player, const GuildAskLeaveAlliance & ask) {
    Answer(player, ask.transaction, LEADS_ALLIANCE);
}
static void OnLeaveGuild(GamePlayer & player, const GuildAskLeave & ask) {
    Guild & guild = player.states.Get<Guild>();
    if (guild.rank == GUILD_LEADER || player.refusal) return Answer(player, ask.transaction, HAS_MEMBERS);
    Answer(player, ask.transaction, DONE);
    Begin(player, 0);
    TellOwn(player);
}

static void OnSetMotd(GamePlayer & player, const GuildAskSetMotd & ask) {
    Guild & guild = player.states.Get<Guild>();
    if (guild.rank < GUILD_OFFICER || player.refusal) return Answer(player, ask.transaction, TOO_LOW);
    guild.motd = ask.text, guild.author = player.character->name;
    TellMotd(player);
}

// --- Commands ---------------------------------------------------------------------------------------

static void DoRank(GamePlayer & player, const std::string & arguments) {
    const u32 rank = static_cast<u32>(std::strtoul(arguments.c_str(), nullptr, 10));
    if (rank >= GUILD_RANKS) return;
    Begin(player, rank);
    TellAll(player);
}
static void DoHall(GamePlayer & player, const std::string & has) {
    Guild & guild = player.states.Get<Guild>();
    if (guild.allies.empty()) return;
    guild.allies[0].status = has == "0" ? GUILD_HAS_TABARD : GUILD_HAS_HALL;
    TellGuild(player, guild.allies[0]);
}
static void DoVisit(GamePlayer & player, const std::string &) {  // somebody comes online, or goes
    for (Person & person : player.states.Get<Guild>().people)
        if (person.id == 5) {
            person.status = person.status == FRIEND_OFFLINE ? FRIEND_ONLINE : FRIEND_OFFLINE;
            person.minutes = 1;
            TellPerson(player, person);
        }
}

static const GameHandler HANDLERS[] = {
    GameHandles<OnDemote>(),        GameHandles<OnSetLeader>(), GameHandles<OnInvite>(),
    GameHandles<OnAccept>(),        GameHandles<OnDecline>(),   GameHandles<OnCancelInvite>(),
    GameHandles<OnRemoveGuild>(),   GameHandles<OnKick>(),      GameHandles<OnLeaveGuild>(),
    GameHandles<OnLeaveAlliance>(), GameHandles<OnPromote>(),   GameHandles<OnSetMotd>(),
    GameHandles<OnCancel>()};
static const GameCommand COMMANDS[] = {{"rank", "0 TO 5: your rank in the guild; 0 is none", DoRank},
                                       {"hall", "your guild has one; 0: no more", DoHall},
                                       {"comrade", "a member of the guild comes or goes", DoVisit}};
const PeerTopic PEER_GLDCLI = {.handlers = HANDLERS, .commands = COMMANDS, .onView = OnView};
