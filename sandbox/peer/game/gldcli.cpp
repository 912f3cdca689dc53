// Guilds. Players who belong to one of the same name share it: its members, its cape, its message. The first one of all, the
// Lamplighters, has members whom nobody plays, and allies; whoever has no guild is invited into it.
//
// What an account has in a guild is kept with it: its rank, the guild's name, and, of who bought one, the cape.
#include "qv/guild/gldcli.h"
#include "base/rtl/time.h"
#include "qv/char/chclistat.h"
#include "qv/const/constcolor.h"
#include "qv/const/constguild.h"
#include "qv/const/constmission.h"
#include "qv/friend/friend.h"
#include "qv/state/msg/chcli.h"
#include "qv/state/msg/gldcli.h"
#include "sandbox/peer/game/gamegrowth.h"
#include "sandbox/peer/game/gameguild.h"
#include "sandbox/peer/game/gameitems.h"
#include "sandbox/peer/server/peer.h"
#include <algorithm>
#include <cstring>
#include <set>
#include <utility>

static const char RANK[] = "guild", FOUNDED[] = "guild founded", CAPE[] = "guild cape", PLAYED[] = "guild as";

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
constexpr u32 FIRST_PLAYED = 100, FIRST_INVITED = 800, FIRST_FOUNDED = 10;  // members' and guilds' numbers
constexpr u64 SECOND = 10000000, DAY = 86400 * SECOND;

struct Person {  // whom nobody plays, or who is only invited
    u32 id;
    std::u16string account, character;
    u32 rank, status, minutes;            // away
    u32 days;                             // since he came
    const PeerAccount * guest = nullptr;  // who is invited; null: nobody plays him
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

constexpr const Ally & STRANGERS = GUILDS[3];  // who invite everybody

struct Guild {  // as all its members share it
    u32 id = OWN;
    std::u16string name, tag;
    std::vector<Person> people;
    std::vector<Ally> allies;  // others
    std::u16string motd, author;
    u32 status = 0;
    u32 faction = 0;
    u32 days = 0;  // that its alliance is old; 0: it has none
    GuildTabard tabard = {};
};
struct Invitation {
    u32 index;
    u32 kind;
    Guild * guild;  // null: one that nobody sees, of another alliance
    std::u16string inviter;
    const PeerAccount * to;
};
struct Guilds {  // of the whole game
    static constexpr Topic TOPIC = TOPIC_GLDCLI;

    std::list<Guild> all;
    std::list<Invitation> invitations;
    std::set<const PeerAccount *> greeted;  // whom the game itself has invited, once
    u32 lastInvitation = 0;
};

template <u32 N>
void Put(char16_t (&to)[N], const std::u16string & text) {
    GamePut(to, text.c_str());
}

bool IsSame(const std::u16string & a, const std::u16string & b) {
    const auto lower = [](char16_t c) { return c >= 'A' && c <= 'Z' ? c | 32 : c; };
    return std::ranges::equal(a, b, {}, lower, lower);
}

NetKey HallOf(u32 guild) {
    NetKey key = {};
    std::memcpy(key.bytes, "guild hall", 10);
    key.bytes[15] = static_cast<u8>(guild);
    return key;
}

using Blocks = std::map<std::string, std::string>;
Blocks & KeptOf(GamePlayer & player) {
    return player.account ? player.account->blocks : player.character->blocks;
}

u32 RankOf(const Blocks & kept) {
    const auto rank = kept.find(RANK);
    return rank == kept.end() ? 0 : static_cast<u32>(std::atoi(rank->second.c_str()));
}
std::u16string NameOf(const Blocks & kept) {  // of the guild
    const auto founded = kept.find(FOUNDED);  // its name, a line break, its tag
    if (founded == kept.end()) return GUILDS[0].name;
    return {founded->second.begin(), std::ranges::find(founded->second, '\n')};
}

}  // namespace

static Guilds & All() { return GetPeerGame()->states.Get<Guilds>(); }

static Guild & FindGuild(const std::u16string & name, const std::u16string & tag) {
    std::list<Guild> & all = All().all;
    const auto found = std::ranges::find(all, name, &Guild::name);
    if (found != all.end()) return *found;
    Guild & guild = all.emplace_back(Guild{.name = name, .tag = tag});
    const Ally & first = GUILDS[0];
    if (name != first.name) {
        guild.id = FIRST_FOUNDED + static_cast<u32>(all.size());
        return guild;
    }
    guild.people = {std::begin(PEOPLE), std::end(PEOPLE)};
    guild.allies = {std::begin(GUILDS) + 1, std::end(GUILDS)};
    guild.tag = first.tag;
    guild.motd = u"Lanterns at dusk, boats at dawn. Bring rope.", guild.author = u"Halle Wick";
    guild.status = first.status, guild.faction = first.faction, guild.days = first.days;
    guild.tabard = first.tabard;
    return guild;
}
// The cape is kept with whoever has bought it.
static Guild * GuildOf(const Blocks & kept) {  // null: none
    if (!RankOf(kept)) return nullptr;
    const auto founded = kept.find(FOUNDED);
    const std::u16string name = NameOf(kept);
    Guild & guild =
        FindGuild(name, founded == kept.end()
                            ? u""
                            : std::u16string(founded->second.begin() + static_cast<iptr>(name.size()) + 1,
                                             founded->second.end()));
    const auto cape = kept.find(CAPE);
    if (cape == kept.end() || cape->second.size() != sizeof(GuildTabard)) return &guild;
    std::memcpy(&guild.tabard, cape->second.data(), cape->second.size());
    guild.status = std::max(guild.status, GUILD_HAS_TABARD);
    return &guild;
}
static Guild * GuildOf(GamePlayer & player) { return player.isScripted ? nullptr : GuildOf(KeptOf(player)); }

bool GameSharesGuild(GamePlayer & a, GamePlayer & b) {
    constexpr u32 LEAST = GUILD_MEMBER;
    const Guild * const guild = GuildOf(a);
    return &a == &b ||
           (guild && guild == GuildOf(b) && RankOf(KeptOf(a)) >= LEAST && RankOf(KeptOf(b)) >= LEAST);
}

u32 GameGuildFindHall(const NetKey & key) {
    for (const Ally & guild : GUILDS)
        if (guild.status >= GUILD_HAS_HALL && key == HallOf(guild.id)) return HALL_MAP;
    return MISSIONS;
}

// --- Who is in the game -----------------------------------------------------------------------------

static GamePlayer * FindPlayer(const Blocks & kept) {  // null: nobody plays with that account now
    for (GameInstance & instance : GetPeerGame()->Instances())
        for (GamePlayer * player : instance.players)
            if (!player->isScripted && player->isInside && &KeptOf(*player) == &kept) return player;
    return nullptr;
}
template <class Proc>
static void ForEachOnline(const Guild & guild, Proc proc) {
    for (GameInstance & instance : GetPeerGame()->Instances())
        for (GamePlayer * player : instance.players)
            if (!player->isScripted && player->isInside && GuildOf(*player) == &guild) proc(*player);
}

// --- What he hears ----------------------------------------------------------------------------------

static void TellOwn(GamePlayer & player) {
    constexpr u32 GIVEN = 18400;
    const Guild * const guild = GuildOf(player);
    player.Send(GuildTellOwn{.guild = guild ? guild->id : 0,
                             .rank = RankOf(KeptOf(player)),
                             .wins = 57,
                             .rating = 1043,
                             .place = 212,
                             .territory = 2,
                             .faction = 0,
                             .factionAmount = GIVEN + GamePointsSpent(player, CHAR_STAT_FACTION_A),
                             .hallMap = HALL_MAP});
}
static void TellAlly(GamePlayer & player, const Ally & ally) {
    GuildTellGuild tell = {.guild = ally.id,
                           .status = ally.status,
                           .faction = ally.faction,
                           .role = ally.role,
                           .joined = ally.days ? TimeGetRealTime() - ally.days * DAY : 0,
                           .key = HallOf(ally.id),
                           .tabard = ally.tabard};
    GamePut(tell.name, ally.name), GamePut(tell.tag, ally.tag);
    player.Send(tell);
}
static void TellGuild(GamePlayer & player, const Guild & guild) {
    const bool isOwn = GuildOf(player) == &guild;
    GuildTellGuild tell = {.guild = guild.id,
                           .status = guild.status,
                           .faction = guild.faction,
                           .role = isOwn && guild.days ? u32{GUILD_ALLY_LEADER} : u32{GUILD_NOT_ALLIED},
                           .joined = guild.days ? TimeGetRealTime() - guild.days * DAY : 0,
                           .key = HallOf(guild.id),
                           .tabard = guild.tabard};
    Put(tell.name, guild.name), Put(tell.tag, guild.tag);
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
static void TellMotd(GamePlayer & player, const Guild & guild) {
    GuildTellMotd tell = {};
    Put(tell.text, guild.motd), Put(tell.author, guild.author);
    player.Send(tell);
}
static void TellHistory(GamePlayer & player, u32 days, const char16_t * text) {
    GuildTellHistory tell = {.time = TimeGetRealTime() - days * DAY};
    GamePut(tell.text, TextEncode(TEXT_PLAIN, {{TEXT_STR1, text}}));
    player.Send(tell);
}
static void TellInvitation(GamePlayer & player, const Invitation & invitation) {
    const Ally & other = STRANGERS;
    const Guild * const guild = invitation.guild;
    GuildTellInvitation tell = {.index = invitation.index,
                                .kind = invitation.kind,
                                .key = HallOf(guild ? guild->id : other.id),
                                .isVisit = invitation.kind == GUILD_INVITE_GUEST,
                                .sent = TimeGetRealTime() - DAY / 4,
                                .minutes = 360};
    Put(tell.guildName, guild ? guild->name : other.name), Put(tell.guildTag, guild ? guild->tag : other.tag);
    Put(tell.inviter, invitation.inviter);
    player.Send(tell);
}

// --- Those who are played

// As the others know him; his account's last character.
static Person Describe(const Blocks & kept, u32 id) {
    const auto who = kept.find(PLAYED);
    const std::string name = who == kept.end() ? "" : who->second;
    const bool isThere = FindPlayer(kept) != nullptr;
    return {id,
            {name.begin(), name.end()},
            {name.begin(), name.end()},
            RankOf(kept),
            isThere ? FRIEND_ONLINE : FRIEND_OFFLINE,
            1,
            1};
}

template <class Proc>  // void (Blocks & kept, u32 member)
static void ForEachPlayed(GamePlayer & asker, const Guild & guild, Proc proc) {
    if (!asker.peer) return proc(KeptOf(asker), SELF);
    u32 member = FIRST_PLAYED;
    for (PeerAccount & account : asker.peer->Accounts().All()) {
        if (GuildOf(account.blocks) == &guild) proc(account.blocks, member);
        ++member;
    }
}
// To all who are in it: he has come or gone, or has another rank.
static void TellOthers(GamePlayer & about, const Guild & guild, const Blocks & kept) {
    ForEachPlayed(about, guild, [&](const Blocks & each, u32 member) {
        if (&each == &kept)
            ForEachOnline(guild, [&](GamePlayer & player) { TellPerson(player, Describe(kept, member)); });
    });
}

static void TellAll(GamePlayer & player) {
    const Guild * const guild = GuildOf(player);
    if (!guild) return TellOwn(player);
    TellGuild(player, *guild);
    for (const Ally & ally : guild->allies) TellAlly(player, ally);
    TellOwn(player);
    for (const Person & person : guild->people) TellPerson(player, person);
    ForEachPlayed(player, *guild,
                  [&](const Blocks & kept, u32 member) { TellPerson(player, Describe(kept, member)); });
    TellMotd(player, *guild);
    if (guild->days) {
        TellHistory(player, 233, u"The Long Tide joined the alliance.");
        TellHistory(player, 92, u"Linna Sedge joined the guild.");
        TellHistory(player, 12, u"The guild won a battle against Ash and Cinder.");
    }
}

// The cape on a back, for one who sees it.
static void TellCape(GamePlayer & seer, const GameAgent & agent) {
    const Guild * const guild = agent.player ? GuildOf(*agent.player) : nullptr;
    const bool isWorn = guild && RankOf(KeptOf(*agent.player)) >= GUILD_MEMBER;
    if (isWorn && GuildOf(seer) != guild) TellGuild(seer, *guild);
    if (agent.player && !agent.player->isScripted)
        seer.Send(CharUpdate{.kind = CHAR_UPDATE_GUILD, .agent = agent.id, .value = isWorn ? guild->id : 0});
}
static void ShowCape(GamePlayer & player) {
    const GameAgent * const agent = GameAgentOf(player);
    for (GamePlayer * seer : player.instance->players)
        if (agent && seer->isInside) TellCape(*seer, *agent);
}

// --- Joining and leaving ----------------------------------------------------------------------------

static void SetRank(Blocks & kept, u32 rank) {
    kept[RANK] = std::to_string(rank);
    if (!rank) kept.erase(FOUNDED), kept.erase(CAPE);
}
// He is in it from now on, or in none.
static void Join(GamePlayer & player, const Guild * guild, u32 rank) {
    Blocks & kept = KeptOf(player);
    SetRank(kept, guild ? rank : 0);
    if (guild && guild->id != OWN) {
        const std::u16string both = guild->name + u'\n' + guild->tag;
        kept[FOUNDED] = {both.begin(), both.end()};  // they have plain letters
    }
    TellAll(player);
    ShowCape(player);
    if (guild) TellOthers(player, *guild, kept);
}
// The others forget him; he must be told himself.
static void Forget(GamePlayer & asker, const Guild & guild, const Blocks & kept) {
    ForEachPlayed(asker, guild, [&](const Blocks & each, u32 member) {
        if (&each == &kept)
            ForEachOnline(guild, [&](GamePlayer & player) {
                if (&KeptOf(player) != &kept) player.Send(GuildTellMemberGone{.member = member});
            });
    });
}

static void Invite(const Guild * guild, u32 kind, const std::u16string & inviter, const PeerAccount * to) {
    All().invitations.push_back({++All().lastInvitation, kind, const_cast<Guild *>(guild), inviter, to});
}

// What is there from the beginning: one account leads the Lamplighters, and all others may join them.
static void Begin(GamePlayer & player) {
    Blocks & kept = KeptOf(player);
    const Blocks & former = player.character->blocks;  // where older servers kept it
    for (const char * block : {RANK, FOUNDED, CAPE})
        if (!kept.contains(RANK) && former.contains(block)) kept[block] = former.at(block);
    const std::u16string & name = player.character->name;
    kept[PLAYED] = {name.begin(), name.end()};
    if (!kept.contains(RANK))
        SetRank(kept, !player.account || player.account->name == "player@sandbox.invalid" ? GUILD_LEADER : 0);
    if (!All().greeted.insert(player.account).second) return;
    const Guild & first = FindGuild(GUILDS[0].name, u"");
    Invite(nullptr, GUILD_INVITE_GUEST, u"Esk Hanlow", player.account);
    if (RankOf(kept))
        Invite(nullptr, GUILD_INVITE_ALLIANCE, u"Esk Hanlow", player.account);
    else
        Invite(&first, GUILD_INVITE_MEMBER, u"Halle Wick", player.account);
}

static void OnView(GamePlayer & player) {
    if (player.isScripted) return;
    Begin(player);
    TellAll(player);
    for (const Invitation & invitation : All().invitations)
        if (invitation.to == player.account) TellInvitation(player, invitation);
}
// He has come or gone: his guild hears of it, and those that have invited him.
static void OnWindows(GamePlayer & player) {
    if (const Guild * guild = GuildOf(player)) TellOthers(player, *guild, KeptOf(player));
    for (Guild & guild : All().all)
        for (Person & person : guild.people) {
            if (!person.guest || person.guest != player.account) continue;
            person.status = player.isInside ? FRIEND_ONLINE : FRIEND_OFFLINE;
            ForEachOnline(guild, [&](GamePlayer & member) { TellPerson(member, person); });
        }
}
static void OnLeave(GamePlayer & player) {
    player.isInside = false;
    OnWindows(player);
}

// --- What merchants do for him ------------------------------------------------------------------------

bool GameGuildFound(GamePlayer & player, const char16_t * name, const char16_t * tag) {
    const auto isTaken = [=](const Guild & guild) { return IsSame(guild.name, name); };
    if (GuildOf(player) || !*name || !*tag || std::ranges::any_of(All().all, isTaken)) return false;
    Join(player, &FindGuild(name, tag), GUILD_LEADER);
    return true;
}

bool GameGuildSetTabard(GamePlayer & player, const GuildTabard & tabard) {
    Guild * const guild = GuildOf(player);
    if (!guild || RankOf(KeptOf(player)) != GUILD_LEADER ||
        !ConstGuildHasDesign(tabard.pattern, tabard.variant, tabard.emblem))
        return false;
    KeptOf(player)[CAPE].assign(reinterpret_cast<const char *>(&tabard), sizeof(tabard));
    GuildOf(player);
    for (GameInstance & instance : GetPeerGame()->Instances())
        for (GamePlayer * seer : instance.players)
            if (seer->isInside || seer == &player) TellGuild(*seer, *guild);
    return true;
}

void GameGuildGainFaction(GamePlayer & player) { TellOwn(player); }

// --- What he asks for -------------------------------------------------------------------------------

static void Answer(GamePlayer & player, u32 transaction, u32 result) {
    player.Send(
        GuildTellAnswer{.transaction = transaction, .result = player.refusal ? player.refusal : result});
}

// change: u32 (u32 & rank), a Result. Rank 0: he has to go.
template <class Change>
static void ChangePerson(GamePlayer & player, u32 transaction, const char16_t * name, Change change) {
    Guild * const guild = GuildOf(player);
    const u32 own = RankOf(KeptOf(player));
    if (!guild || player.refusal) return Answer(player, transaction, NO_SUCH_MEMBER);
    const auto found =
        std::ranges::find_if(guild->people, [=](const Person & each) { return IsSame(each.account, name); });
    if (found != guild->people.end()) {
        const u32 result = found->rank >= own ? u32{NOT_SO_HIGH} : change(found->rank);
        if (!result && found->rank)
            ForEachOnline(*guild, [&](GamePlayer & member) { TellPerson(member, *found); });
        if (!result && !found->rank) {
            ForEachOnline(
                *guild, [&](GamePlayer & member) { member.Send(GuildTellMemberGone{.member = found->id}); });
            guild->people.erase(found);
        }
        return Answer(player, transaction, result);
    }
    Blocks * his = nullptr;
    ForEachPlayed(player, *guild, [&](Blocks & kept, u32 member) {
        if (IsSame(Describe(kept, member).account, name)) his = &kept;
    });
    if (!his) return Answer(player, transaction, NO_SUCH_MEMBER);
    u32 rank = RankOf(*his);
    const u32 result = rank >= own && his != &KeptOf(player) ? u32{NOT_SO_HIGH} : change(rank);
    GamePlayer * const member = FindPlayer(*his);
    if (!result && !rank) Forget(player, *guild, *his);
    if (!result) SetRank(*his, rank);
    if (!result && rank) TellOthers(player, *guild, *his);
    if (!result && member) TellOwn(*member), ShowCape(*member);
    Answer(player, transaction, result);
}

static void OnDemote(GamePlayer & player, const GuildAskDemote & ask) {
    ChangePerson(player, ask.transaction, ask.name, [](u32 & rank) -> u32 {
        if (rank != GUILD_OFFICER) return IS_HIGHEST;
        rank = GUILD_MEMBER;
        return DONE;
    });
}
static void OnPromote(GamePlayer & player, const GuildAskPromote & ask) {
    ChangePerson(player, ask.transaction, ask.name, [](u32 & rank) -> u32 {
        if (rank != GUILD_MEMBER) return IS_HIGHEST;
        rank = GUILD_OFFICER;
        return DONE;
    });
}
static void Remove(GamePlayer & player, u32 transaction, const char16_t * name) {
    const Guild * const guild = GuildOf(player);
    const PeerAccount * guest = nullptr;
    if (guild)
        for (const Person & each : guild->people)
            if (IsSame(each.account, name)) guest = each.guest;
    std::erase_if(All().invitations, [&](const Invitation & one) {
        if (!guest || one.to != guest || one.guild != guild) return false;
        if (GamePlayer * there = FindPlayer(guest->blocks))
            there->Send(GuildTellInvitationGone{.index = one.index});
        return true;
    });
    ChangePerson(player, transaction, name, [](u32 & rank) -> u32 { return rank = 0, DONE; });
}
static void OnKick(GamePlayer & player, const GuildAskKick & ask) {
    Remove(player, ask.transaction, ask.name);
}
static void OnCancelInvite(GamePlayer & player, const GuildAskCancelInvite & ask) {
    Remove(player, ask.transaction, ask.name);
}
static void OnSetLeader(GamePlayer & player, const GuildAskSetLeader & ask) {
    const Guild * const guild = GuildOf(player);
    bool isAnother = false;
    if (RankOf(KeptOf(player)) != GUILD_LEADER) return Answer(player, ask.transaction, TOO_LOW);
    ChangePerson(player, ask.transaction, ask.name, [&](u32 & rank) -> u32 {
        isAnother = std::exchange(rank, GUILD_LEADER) != GUILD_LEADER;
        return DONE;
    });
    if (!isAnother) return;
    SetRank(KeptOf(player), GUILD_OFFICER);
    TellOthers(player, *guild, KeptOf(player));
    TellOwn(player);
}

static void InviteGuild(GamePlayer & player, const GuildAskInvite & ask) {
    Guild & guild = *GuildOf(player);
    const auto known =
        std::ranges::find_if(GUILDS, [&](const Ally & each) { return IsSame(each.name, ask.name); });
    if (known == std::end(GUILDS)) return Answer(player, ask.transaction, NO_SUCH_GUILD);
    for (Ally & ally : guild.allies)
        if (ally.id == known->id && !ally.role && !player.refusal)
            ally.role = GUILD_ALLY_INVITED, ally.days = 1, TellAlly(player, ally);
    Answer(player, ask.transaction, DONE);
}

// Whom the game knows: those who are played, also by others on other days, and those whom nobody plays.
static void OnInvite(GamePlayer & player, const GuildAskInvite & ask) {
    constexpr u32 PRICES[] = {1000, 100, 100};
    Guild * const guild = GuildOf(player);
    const u32 gold = GameGetBelongings(player).gold, price = PRICES[std::min(ask.kind, 2u)];
    if (!guild || player.refusal) return Answer(player, ask.transaction, TOO_LOW);
    if (!ask.kind) return InviteGuild(player, ask);
    PeerAccount * const account = player.peer ? player.peer->Accounts().FindOwner(ask.name) : nullptr;
    GamePlayer * const guest = account ? FindPlayer(account->blocks) : GetPeerGame()->Find(ask.name);
    const auto isHim = [&](const Person & each) {
        return account ? each.guest == account : IsSame(each.account, ask.name);
    };
    if (std::ranges::any_of(guild->people, isHim) || (account && GuildOf(account->blocks) == guild))
        return Answer(player, ask.transaction, IS_MEMBER);
    if (!account && !guest) return Answer(player, ask.transaction, NO_SUCH_PLAYER);
    GameSetGold(player, gold - std::min(price, gold));
    const bool isGuest = ask.kind == 2;
    const std::u16string & name = (account ? account->Find(ask.name) : guest->character)->name;
    guild->people.push_back({FIRST_INVITED + ++All().lastInvitation, name, name,
                             isGuest ? u32{GUILD_GUEST} : u32{GUILD_INVITED},
                             guest ? FRIEND_ONLINE : FRIEND_OFFLINE, 0, 0, account});
    ForEachOnline(*guild, [&](GamePlayer & member) { TellPerson(member, guild->people.back()); });
    if (account) {
        Invite(guild, isGuest ? GUILD_INVITE_GUEST : GUILD_INVITE_MEMBER, player.character->name, account);
        if (guest) TellInvitation(*guest, All().invitations.back());
    }
    Answer(player, ask.transaction, DONE);
}

static std::list<Invitation>::iterator FindInvitation(const GamePlayer & player, u32 index) {
    return std::ranges::find_if(All().invitations, [&](const Invitation & one) {
        return one.index == index && one.to == player.account;
    });
}
static void EndInvitation(GamePlayer & player, std::list<Invitation>::iterator invitation) {
    player.Send(GuildTellInvitationGone{.index = invitation->index});
    if (Guild * guild = invitation->guild)  // he stands among its people as one who is invited
        std::erase_if(guild->people, [&](const Person & person) {
            if (!person.guest || person.guest != player.account) return false;
            ForEachOnline(
                *guild, [&](GamePlayer & member) { member.Send(GuildTellMemberGone{.member = person.id}); });
            return true;
        });
    All().invitations.erase(invitation);
}
static void OnAccept(GamePlayer & player, const GuildAskAccept & ask) {
    const auto found = FindInvitation(player, ask.index);
    if (found == All().invitations.end() || player.refusal)
        return Answer(player, ask.transaction, NOT_INVITED);
    const Guild * const joined = found->kind == GUILD_INVITE_MEMBER ? found->guild : nullptr;
    Guild * const allied = found->kind == GUILD_INVITE_ALLIANCE ? GuildOf(player) : nullptr;
    EndInvitation(player, found);
    Answer(player, ask.transaction, DONE);
    if (allied)
        for (Ally & ally : allied->allies) {
            if (ally.id != STRANGERS.id) continue;
            ally.role = GUILD_ALLY, ally.days = 1;
            ForEachOnline(*allied, [&](GamePlayer & member) { TellAlly(member, ally); });
        }
    if (!joined || GuildOf(player)) return;
    const auto isHis = [&](const Invitation & one) { return one.to == player.account && one.guild; };
    std::list<Invitation> & all = All().invitations;
    for (auto other = all.begin(); (other = std::ranges::find_if(all, isHis)) != all.end();)
        EndInvitation(player, other);  // nobody is in two
    Join(player, joined, GUILD_MEMBER);
}
static void OnDecline(GamePlayer & player, const GuildAskDecline & ask) {
    const auto found = FindInvitation(player, ask.index);
    if (found == All().invitations.end() || player.refusal)
        return Answer(player, ask.transaction, NOT_INVITED);
    EndInvitation(player, found);
    Answer(player, ask.transaction, DONE);
}

static void OnRemoveGuild(GamePlayer & player, const GuildAskRemoveGuild & ask) {
    if (Guild * guild = GuildOf(player))
        for (Ally & ally : guild->allies)
            if (ally.id == ask.guild && !player.refusal) ally.role = GUILD_NOT_ALLIED, TellAlly(player, ally);
    Answer(player, ask.transaction, DONE);
}
static void OnCancel(GamePlayer & player, const GuildAskCancel & ask) {
    if (ask.kind) return Remove(player, ask.transaction, ask.name);
    if (Guild * guild = GuildOf(player))
        for (Ally & ally : guild->allies)
            if (IsSame(ally.name, ask.name) && !player.refusal)
                ally.role = GUILD_NOT_ALLIED, TellAlly(player, ally);
    Answer(player, ask.transaction, DONE);
}
static void OnLeaveAlliance(GamePlayer & player, const GuildAskLeaveAlliance & ask) {
    Answer(player, ask.transaction, LEADS_ALLIANCE);
}
static void OnLeaveGuild(GamePlayer & player, const GuildAskLeave & ask) {
    const Guild * const guild = GuildOf(player);
    if (!guild || RankOf(KeptOf(player)) == GUILD_LEADER || player.refusal)
        return Answer(player, ask.transaction, HAS_MEMBERS);
    Answer(player, ask.transaction, DONE);
    Forget(player, *guild, KeptOf(player));
    Join(player, nullptr, 0);
}

static void OnSetMotd(GamePlayer & player, const GuildAskSetMotd & ask) {
    Guild * const guild = GuildOf(player);
    if (!guild || RankOf(KeptOf(player)) < GUILD_OFFICER || player.refusal)
        return Answer(player, ask.transaction, TOO_LOW);
    guild->motd = ask.text, guild->author = player.character->name;
    TellMotd(player, *guild);
    ForEachOnline(*guild, [&](GamePlayer & member) {
        if (&member != &player) TellMotd(member, *guild);
    });
}

// --- Commands ---------------------------------------------------------------------------------------

static void DoRank(GamePlayer & player, const std::string & arguments) {
    const u32 rank = static_cast<u32>(std::strtoul(arguments.c_str(), nullptr, 10));
    if (rank < GUILD_RANKS) Join(player, rank ? &FindGuild(GUILDS[0].name, u"") : nullptr, rank);
}
static void DoHall(GamePlayer & player, const std::string & has) {
    Guild * const guild = GuildOf(player);
    if (!guild) return;
    guild->status = has == "0" ? GUILD_HAS_TABARD : GUILD_HAS_HALL;
    TellGuild(player, *guild);
}
static void DoVisit(GamePlayer & player, const std::string &) {  // somebody comes online, or goes
    constexpr u32 WHO = 5;
    Guild * const guild = GuildOf(player);
    if (!guild) return;
    const auto person = std::ranges::find(guild->people, WHO, &Person::id);
    if (person == guild->people.end()) return;
    person->status = person->status == FRIEND_OFFLINE ? FRIEND_ONLINE : FRIEND_OFFLINE;
    person->minutes = 1;
    TellPerson(player, *person);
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
const PeerTopic PEER_GLDCLI = {.handlers = HANDLERS,
                               .commands = COMMANDS,
                               .onView = OnView,
                               .onWindows = OnWindows,
                               .onAgent = TellCape,
                               .onLeave = OnLeave};
