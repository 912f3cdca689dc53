// Guilds as players hear of them, and what they ask of theirs. The records stand in gameguild.h.
#include "qv/guild/gldcli.h"
#include "base/rtl/time.h"
#include "net/gamelib/gmname.h"
#include "qv/const/constguild.h"
#include "qv/const/constmission.h"
#include "qv/state/msg/chcli.h"
#include "qv/state/msg/gdcli.h"
#include "qv/state/msg/gldcli.h"
#include "qv/state/msg/mscliteam.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/peer/game/gameguild.h"
#include "sandbox/peer/game/gameitems.h"
#include "sandbox/peer/game/gamematch.h"
#include "sandbox/peer/game/gameparty.h"
#include "sandbox/peer/game/gamepeople.h"
#include "sandbox/peer/game/gamevendor.h"
#include "sandbox/peer/server/peer.h"
#include <algorithm>
#include <cstring>

static constexpr u64 GUESTS_STAY = 480 * GAME_MINUTE;

static GameGuilds & All() { return GetPeerGame()->states.Get<GameGuilds>(); }
static GameGuild * First() { return All().Find(GAME_FIRST_GUILD_ID); }  // null: its members have left it

// Without an account, as in tests, his character is one.
static std::string AccountOf(const GamePlayer & player) {
    const std::u16string & name = player.character->name;
    return player.account ? player.account->name : std::string(name.begin(), name.end());
}
static GameGuild * GuildOf(const GamePlayer & player) {  // null: none
    return player.isBot ? nullptr : All().FindOf(AccountOf(player));
}
static u32 RankOf(const GamePlayer & player) {  // 0: he is in none
    GameGuild * const guild = GuildOf(player);
    return guild ? guild->Find(AccountOf(player))->rank : 0;
}

bool GameHasGuild(const GamePlayer & player) { return GuildOf(player); }
bool GameSharesGuild(const GamePlayer & a, const GamePlayer & b) {
    return &a == &b || (GuildOf(a) && GuildOf(a) == GuildOf(b));
}
bool GameSharesAlliance(const GamePlayer & a, const GamePlayer & b) {
    const GameGuild *const his = GuildOf(a), *const others = GuildOf(b);
    return &a == &b || (his && others && his->leader == others->leader);
}

template <class Proc>  // void (GamePlayer & player)
static void ForEachPlayer(Proc proc) {
    for (GameInstance & instance : GetPeerGame()->Instances())
        for (GamePlayer * player : instance.players)
            if (!player->isBot && player->hasLoadedMap) proc(*player);
}
template <class Proc>
static void ForEachOnline(const GameGuild & guild, Proc proc) {
    ForEachPlayer([&](GamePlayer & player) {
        if (GuildOf(player) == &guild) proc(player);
    });
}
template <class Proc>
static void ForEachOf(const std::string & account, Proc proc) {  // all who play with it now
    ForEachPlayer([&](GamePlayer & player) {
        if (AccountOf(player) == account) proc(player);
    });
}

// --- What they hear ---------------------------------------------------------------------------------

static u32 RoleOf(const GamePlayer & player, const GameGuild & guild) {  // among his own
    const GameGuild * const own = GuildOf(player);
    if (!own) return GUILD_NOT_ALLIED;
    if (guild.leader == own->leader) return guild.id == guild.leader ? GUILD_ALLY_LEADER : GUILD_ALLY;
    return guild.FindOffer(own->leader) ? GUILD_ALLY_INVITED : GUILD_NOT_ALLIED;
}
static void TellGuild(GamePlayer & player, const GameGuild & guild) {
    const u32 role = RoleOf(player, guild);
    GuildMsg tell = {.guild = guild.id,
                     .status = guild.status,
                     .faction = guild.points,
                     .role = role,
                     .joined = role == GUILD_ALLY_INVITED ? guild.FindOffer(GuildOf(player)->leader)->since
                                                          : guild.allied,
                     .key = role >= GUILD_ALLY ? guild.hall : NetKey{},
                     .tabard = guild.tabard};
    GameCopyText(tell.name, guild.name.c_str()), GameCopyText(tell.tag, guild.tag.c_str());
    player.Send(tell);
}
static void TellOwn(GamePlayer & player) {
    OwnGuildMsg tell = {.territory = 2, .faction = GUILD_NO_FACTION, .hallMap = GAME_HALL_MAP};
    if (const GameGuild * const guild = GuildOf(player)) {
        tell.guild = guild->id, tell.rank = RankOf(player);
        tell.wins = guild->wins, tell.rating = guild->rating, tell.ladderRank = guild->place;
        for (const GameGuild & ally : All().all) {
            if (ally.leader != guild->leader) continue;
            tell.factionAmount += ally.points;
            if (ally.id == ally.leader) tell.faction = ally.faction;
        }
    }
    player.Send(tell);
}

static u64 AgeOf(u64 time) {  // none, where the clock was ahead then
    const u64 now = TimeGetRealTime();
    return now > time ? now - time : 0;
}

struct Presence {  // a player's, also while he loads
    static constexpr Topic TOPIC = TOPIC_GLDCLI;

    bool isHere = false;
};
static u32 StatusOf(const GameGuildMember & member) {
    if (member.account.empty()) return member.status;
    u32 status = FRIEND_OFFLINE;
    for (GameInstance & instance : GetPeerGame()->Instances())
        for (GamePlayer * player : instance.players) {
            if (player->states.Get<Presence>().isHere && AccountOf(*player) == member.account)
                status = GameStatusOf(*player);
        }
    return status;
}
static void TellMember(GamePlayer & player, const GameGuildMember & member) {
    GuildMemberMsg tell = {
        .member = member.id, .rank = member.rank, .status = StatusOf(member), .since = member.since};
    if (tell.status == FRIEND_OFFLINE) tell.minutes = static_cast<u32>(AgeOf(member.seen) / GAME_MINUTE);
    GameCopyText(tell.accountName, member.name.c_str()),
        GameCopyText(tell.characterName, member.character.c_str());
    GameCopyText(tell.inviter, member.inviter.c_str()), GameCopyText(tell.note, member.note.c_str());
    player.Send(tell);
}
static void TellMembers(const GameGuild & guild, const GameGuildMember & member) {  // of him
    if (!member.isGreeting) ForEachOnline(guild, [&](GamePlayer & player) { TellMember(player, member); });
}
static void TellMotd(GamePlayer & player, const GameGuild & guild) {
    GuildMotdMsg tell = {};
    GameCopyText(tell.text, guild.motd.c_str()), GameCopyText(tell.author, guild.author.c_str());
    player.Send(tell);
}
static void NewsMsg(GamePlayer & player, const GameGuildNews & news) {
    GuildHistoryMsg tell = {.time = news.time};
    GameCopyText(tell.text, TextEncode(TEXT_PLAIN, {{TEXT_STR1, news.text.c_str()}}));
    player.Send(tell);
}
static void Note(GameGuild & guild, const std::u16string & text) {  // what has happened
    constexpr usize MOST = 100;
    if (guild.news.size() == MOST) guild.news.erase(guild.news.begin());
    guild.news.push_back({TimeGetRealTime(), text});
    ForEachOnline(guild, [&](GamePlayer & player) { NewsMsg(player, guild.news.back()); });
}

// Some have joined an alliance, or left one, or have given it something.
static void TellAlliances() {
    ForEachPlayer([](GamePlayer & player) {
        GameSendTowns(player);
        if (!GuildOf(player)) return;
        for (const GameGuild & each : All().all) TellGuild(player, each);
        TellOwn(player);
    });
}

static void TellInvitation(GamePlayer & player, const GameGuild & from, u32 index, u32 kind,
                           const std::u16string & inviter, u64 sent) {
    const bool isVisit = kind == GUILD_INVITE_GUEST;
    const PeerAccount * const account = player.peer ? player.peer->Accounts().FindOwner(inviter) : nullptr;
    if (GameIsIgnored(player, inviter, account)) return;
    GuildInvitationMsg tell = {.index = index,
                               .kind = kind,
                               .key = isVisit ? from.hall : NetKey{},
                               .isVisit = isVisit,
                               .sent = sent,
                               .minutes = static_cast<u32>(AgeOf(sent) / GAME_MINUTE)};
    GameCopyText(tell.guildName, from.name.c_str()), GameCopyText(tell.guildTag, from.tag.c_str());
    GameCopyText(tell.inviter, inviter.c_str());
    player.Send(tell);
}
static void TellInvitation(GamePlayer & player, const GameGuild & from, const GameGuildMember & invited) {
    TellInvitation(player, from, invited.id,
                   invited.rank == GUILD_GUEST ? GUILD_INVITE_GUEST : GUILD_INVITE_MEMBER, invited.inviter,
                   invited.since);
}
static void TellInvitation(GamePlayer & player, const GameGuildOffer & offer) {
    if (const GameGuild * const from = All().Find(offer.guild))
        TellInvitation(player, *from, offer.id, GUILD_INVITE_ALLIANCE, offer.inviter, offer.since);
}

// Whoever has just come into the world has enough to read: what the game itself asks him waits for his next map.
static bool KnowsTheWorld(const GamePlayer & player) {
    return player.character->saveData.contains(SAVE_KEY_HAS_PLAYED);
}

static void TellAll(GamePlayer & player) {
    const GameGuild * const guild = GuildOf(player);
    if (!guild) return TellOwn(player);
    for (const GameGuild & each : All().all) TellGuild(player, each);
    TellOwn(player);
    for (const GameGuildMember & member : guild->members)
        if (!member.isGreeting) TellMember(player, member);
    TellMotd(player, *guild);
    for (const GameGuildNews & news : guild->news) NewsMsg(player, news);
    for (const GameGuildOffer & offer : guild->offers)
        if (offer.inviter != GAME_BOT_GUILD_LEADER || KnowsTheWorld(player)) TellInvitation(player, offer);
}

// The cape on a back, for one who sees it.
static void TellCape(GamePlayer & seer, const GameAgent & agent) {
    if (!agent.player || agent.player->isBot) return;
    const GameGuild * const guild = GuildOf(*agent.player);
    if (guild && GuildOf(seer) != guild) TellGuild(seer, *guild);
    seer.Send(CharUpdateMsg{.kind = CHAR_UPDATE_GUILD, .agent = agent.id, .value = guild ? guild->id : 0});
}
static void ShowCape(GamePlayer & player) {
    const GameAgent * const agent = GameFindPlayerAgent(player);
    for (GamePlayer * seer : player.instance->players)
        if (agent && seer->hasLoadedMap) TellCape(*seer, *agent);
}

// --- Coming and going -------------------------------------------------------------------------------

// A member, or somebody who was only invited.
static void Remove(GameGuild & guild, u32 id) {
    const auto found = std::ranges::find(guild.members, id, &GameGuildMember::id);
    if (found == guild.members.end()) return;
    const GameGuildMember gone = *found;
    guild.members.erase(found);
    if (gone.rank >= GUILD_MEMBER && &guild != First()) All().greeted.erase(gone.account);
    if (!gone.isGreeting)
        ForEachOnline(guild, [=](GamePlayer & player) { player.Send(GuildMemberRemovedMsg{.member = id}); });
    ForEachOf(gone.account, [&](GamePlayer & player) {
        if (gone.rank < GUILD_MEMBER) return player.Send(GuildInvitationRemovedMsg{.index = id});
        for (const GameGuildOffer & offer : guild.offers)
            player.Send(GuildInvitationRemovedMsg{.index = offer.id});
        TellOwn(player), ShowCape(player);
    });
}

// Who is asked costs gold: whoever has paid it hears what became of it, whichever of his characters he plays by then.
static void TellAnswer(GameGuild & guild, const std::u16string & inviter, const std::u16string & text) {
    Note(guild, text);
    ForEachPlayer([&](GamePlayer & player) {
        if (player.character->name == inviter || (player.account && player.account->Find(inviter)))
            GameSendSystemText(player, text);
    });
}
static void Refuse(GameGuild & guild, const GameGuildMember & invited, const char16_t * what) {
    const GameGuildMember gone = invited;
    Remove(guild, gone.id);
    if (!gone.isGreeting) TellAnswer(guild, gone.inviter, gone.name + what);
}

static const char * RankText(u32 rank) {
    return rank == GUILD_LEADER    ? "You are now the guild leader."
           : rank == GUILD_OFFICER ? "You are now an officer of the guild."
           : rank == GUILD_MEMBER  ? "You are now a member of the guild."
                                   : "You are no longer in a guild.";
}
static void SetRank(const GameGuild & guild, GameGuildMember & member, u32 rank) {
    member.rank = rank;
    TellMembers(guild, member);
    ForEachOf(member.account,
              [=](GamePlayer & player) { TellOwn(player), GameSendSystemText(player, RankText(rank)); });
}

static GameGuildMember & Add(GameGuild & guild, const std::string & account, const std::u16string & name,
                             u32 rank, const std::u16string & inviter = {}) {
    const u64 now = TimeGetRealTime();
    return guild.members.emplace_back(GameGuildMember{.id = ++All().lastId,
                                                      .account = account,
                                                      .name = name,
                                                      .character = name,
                                                      .inviter = inviter,
                                                      .rank = rank,
                                                      .since = now,
                                                      .seen = now});
}

// Nobody is in two guilds, nor asked by others from then on.
static void Join(GamePlayer & player, GameGuild & guild, u32 rank, const std::u16string & inviter = {}) {
    const std::string account = AccountOf(player);
    for (GameGuild & other : All().all) {
        const GameGuildMember * const member = other.Find(account);
        if (member && &other == &guild)
            Remove(other, member->id);
        else if (member && member->rank != GUILD_GUEST)
            Refuse(other, *member, u" joined another guild.");
    }
    const GameGuildMember member = Add(guild, account, player.character->name, rank, inviter);
    TellAll(player), ShowCape(player);
    ForEachOnline(guild, [&](GamePlayer & other) {
        if (&other == &player) return;
        AccountOf(other) == account ? TellAll(other), ShowCape(other) : TellMember(other, member);
    });
    TellAnswer(guild, inviter,
               member.name + (rank == GUILD_LEADER ? u" founded the guild." : u" joined the guild."));
}

// The game itself asks whoever has no guild to join one, and everybody to visit another.
static constexpr char DECLINES[] = "declines guilds";  // an account's: the game does not ask it again
static void Greet(GamePlayer & player) {
    const std::string account = AccountOf(player);
    const bool declines = player.account && player.account->saveData.contains(DECLINES);
    const auto invite = [&](GameGuild & guild, u32 rank, const char16_t * inviter) {
        if (!guild.Find(account))
            Add(guild, account, player.character->name, rank, inviter).isGreeting = true;
    };
    if (!All().greeted.insert(account).second) return;
    if (GameGuild * const first = First(); first && !GuildOf(player) && !declines)
        invite(*first, GUILD_INVITED, u"Halle Wick");
    if (GameGuild * const strangers = All().Find(GAME_BOT_GUILD))
        invite(*strangers, GUILD_GUEST, GAME_BOT_GUILD_LEADER);
}
static void EndVisits() {
    for (GameGuild & guild : All().all)
        for (const GameGuildMember & member : std::vector(guild.members))
            if (member.rank == GUILD_GUEST && !member.account.empty() && AgeOf(member.since) >= GUESTS_STAY)
                Remove(guild, member.id);
}

// The account's name is that of any of its characters, whichever he plays: his own choice, or the first to come here.
static void Name(GameGuildMember & member, GamePlayer & player) {
    const std::string chosen = player.account ? player.account->saveData["name"] : "";
    member.character = player.character->name;
    const std::u16string name(chosen.begin(), chosen.end());
    if (player.account && player.account->Find(name)) member.name = name;  // he may have another name by now
    if (!player.account || !player.account->Find(member.name)) member.name = member.character;
}

// What became of him while he was away: the account keeps the rank that he knows.
static constexpr char KNOWN_RANK[] = "guild rank known";
static u32 MemberRankOf(const GamePlayer & player) {  // 0: he is no member
    const u32 rank = RankOf(player);
    return rank < GUILD_MEMBER ? 0 : rank;
}
static void TellOfChange(GamePlayer & player) {
    const u32 rank = MemberRankOf(player);
    if (player.account && player.account->saveData.contains(KNOWN_RANK) &&
        GameGetSavedNumber(player.account->saveData, KNOWN_RANK) != rank)
        GameSendSystemText(player, RankText(rank));
}

// On its own isle all banners have its emblem: they are painted as a team's.
static void TellBanners(GamePlayer & player) {
    const GameInstanceKey & place = player.instance->place;
    const GameGuild * const guild = place.map == GAME_HALL_MAP ? All().Find(place.district) : nullptr;
    if (!guild) return;
    TeamPartyMsg tell = {
        .team = GAME_TEAM_NEUTRAL, .party = guild->id, .hasTabard = true, .tabard = guild->tabard};
    GameCopyText(tell.name, guild->name.c_str());
    player.Send(tell);
    for (u32 banner = 1; banner <= ISLE_BANNERS; ++banner)
        player.Send(MapPropMsg{.prop = banner, .action = MAP_PROP_TEAM_COLOR, .value = tell.team});
}

static void OnView(GamePlayer & player) {
    if (player.isBot) return;
    GameGuild * const first = First();
    EndVisits();
    if (!player.account && first && !first->Leader())
        Add(*first, AccountOf(player), player.character->name, GUILD_LEADER);
    if (KnowsTheWorld(player)) Greet(player);
    TellAll(player);
    TellOfChange(player);
    TellBanners(player);
    for (GameGuild & guild : All().all)
        if (GameGuildMember * const member = guild.Find(AccountOf(player))) {
            Name(*member, player);
            if (member->rank < GUILD_MEMBER && (!member->isGreeting || KnowsTheWorld(player)))
                TellInvitation(player, guild, *member);
        }
}
// His guild hears of it, and those that have invited him.
void GameGuildSendPresence(const std::string & account) {
    for (GameGuild & guild : All().all)
        if (const GameGuildMember * const member = guild.Find(account)) TellMembers(guild, *member);
}
static void OnEnter(GamePlayer & player) {
    if (player.isBot) return;
    player.states.Get<Presence>().isHere = true;
    GameGuildSendPresence(AccountOf(player));
}
static void OnWindows(GamePlayer & player) {  // he may be another one of his account
    if (!player.isBot) GameGuildSendPresence(AccountOf(player));
}
static void OnSave(GamePlayer & player) {
    GameGuild * const guild = GuildOf(player);
    GameGuildMember * const member = guild ? guild->Find(AccountOf(player)) : nullptr;
    if (player.account && !player.isBot && player.hasLoadedMap)
        player.account->saveData[KNOWN_RANK] = std::to_string(MemberRankOf(player));
    if (member && player.hasLoadedMap && StatusOf(*member) != FRIEND_OFFLINE)
        member->seen = TimeGetRealTime();
}
static void OnLeave(GamePlayer & player) {
    player.hasLoadedMap = player.states.Get<Presence>().isHere = false;
    OnWindows(player);
}

// --- What merchants do for him ----------------------------------------------------------------------

void GameGuildRenameMember(GamePlayer & player) {
    for (GameGuild & guild : All().all)
        if (GameGuildMember * const member = guild.Find(AccountOf(player)))
            Name(*member, player), TellMembers(guild, *member);
}

static bool IsNameOf(GmNameKind kind, const char16_t * name) {  // in any script
    char16_t vetted[GUILD_NAME_CHARS];
    u32 left, mode = 0;
    while (mode < NAME_MODES && GmNameCheck(kind, mode, name, vetted, GUILD_NAME_CHARS, &left)) ++mode;
    return mode < NAME_MODES;
}
u32 GameGuildCreate(GamePlayer & player, const char16_t * name, const char16_t * tag) {
    const auto hasTag = [=](const GameGuild & one) { return GameIsSameName(one.tag, tag); };
    if (GuildOf(player)) return VENDOR_NOT_FOR_SALE;
    if (All().Find(name)) return VENDOR_NAME_TAKEN;
    if (std::ranges::any_of(All().all, hasTag)) return VENDOR_TAG_TAKEN;
    if (!IsNameOf(NAME_KIND_GUILD, name) || !IsNameOf(NAME_KIND_TAG, tag)) return VENDOR_BAD_NAME;
    Join(player, All().Found(name, tag), GUILD_LEADER);
    return 0;
}

// The hall comes with the first cape; then others take notice of the guild.
u32 GameGuildSetTabard(GamePlayer & player, const GuildTabard & tabard) {
    GameGuild * const guild = GuildOf(player);
    if (RankOf(player) != GUILD_LEADER) return VENDOR_RANK_TOO_LOW;
    if (!ConstGuildIsDesignValid(tabard.pattern, tabard.variant, tabard.emblem)) return VENDOR_NOT_FOR_SALE;
    guild->tabard = tabard;
    if (guild->status < GUILD_STATUS_HALL) {
        guild->status = GUILD_STATUS_HALL;
        if (const GameGuild * const strangers = All().Find(GAME_BOT_GUILD)) {
            guild->offers.push_back(
                {++All().lastId, strangers->id, GAME_BOT_GUILD_LEADER, TimeGetRealTime()});
            ForEachOnline(*guild, [&](GamePlayer & member) { TellInvitation(member, guild->offers.back()); });
        }
    }
    ForEachPlayer(
        [&](GamePlayer & seer) { TellGuild(seer, *guild), GameSendTowns(seer), TellBanners(seer); });
    ForEachOnline(*guild, [&](GamePlayer & member) {
        GameSendUpdate(*member.instance, CHAR_UPDATE_GUILD_TABARD, member.agent, 0, guild->id);
    });
    return 0;
}

bool GameGuildCanChooseFaction(GamePlayer & player) {
    const GameGuild * const guild = GuildOf(player);
    return RankOf(player) == GUILD_LEADER && guild->leader == guild->id && guild->faction == GUILD_NO_FACTION;
}
void GameGuildChooseFaction(GamePlayer & player, u32 faction) {
    if (!GameGuildCanChooseFaction(player)) return;
    GuildOf(player)->faction = faction;
    TellAlliances();
}
void GameGuildAddFactionPoints(GamePlayer & player, u32 points) {
    GameGuild * const guild = GuildOf(player);
    if (!guild) return;
    guild->points += points;
    TellAlliances();
}

bool GameGuildIsMember(GamePlayer & player) { return GuildOf(player) != nullptr; }
u32 * GameGuildHired(GamePlayer & player) {
    const GameGuild * const guild = GuildOf(player);
    return guild && guild->status >= GUILD_STATUS_HALL ? &All().hired[guild->id] : nullptr;
}

// --- What he asks for -------------------------------------------------------------------------------

static void Answer(GamePlayer & player, u32 transaction, u32 result) {
    player.Send(
        GuildResultMsg{.transaction = transaction, .result = player.refusal ? player.refusal : result});
}

// change: u32 (GameGuildMember & member), a GuildResult. Rank 0: he has to go.
template <class Change>
static void ChangeMember(GamePlayer & player, u32 transaction, const char16_t * name, u32 needed,
                         Change change) {
    GameGuild * const guild = GuildOf(player);
    const u32 own = RankOf(player);
    if (own < needed || player.refusal) return Answer(player, transaction, GUILD_RESULT_RANK_TOO_LOW);
    const auto found = std::ranges::find_if(guild->members, [=](const GameGuildMember & each) {
        return !each.isGreeting && GameIsSameName(each.name, name);
    });
    if (found == guild->members.end()) return Answer(player, transaction, GUILD_RESULT_NOT_A_MEMBER);
    const u32 previous = found->rank;
    const u32 result = previous >= own ? u32{GUILD_RESULT_TARGET_RANK_TOO_HIGH} : change(*found);
    if (!result && !found->rank) {
        const std::u16string gone = found->name;
        found->rank = previous, Remove(*guild, found->id);  // who was a member hears that he is none
        if (previous >= GUILD_MEMBER) Note(*guild, gone + u" was removed from the guild.");
    } else if (!result) {
        SetRank(*guild, *found, found->rank);
    }
    Answer(player, transaction, result);
}

static void OnDemote(GamePlayer & player, const GuildDemoteRequest & ask) {
    ChangeMember(player, ask.transaction, ask.name, GUILD_LEADER, [](GameGuildMember & member) -> u32 {
        if (member.rank != GUILD_OFFICER) return GUILD_RESULT_RANK_LIMIT;
        member.rank = GUILD_MEMBER;
        return 0;
    });
}
static void OnPromote(GamePlayer & player, const GuildPromoteRequest & ask) {
    ChangeMember(player, ask.transaction, ask.name, GUILD_OFFICER, [](GameGuildMember & member) -> u32 {
        if (member.rank != GUILD_MEMBER) return GUILD_RESULT_RANK_LIMIT;
        member.rank = GUILD_OFFICER;
        return 0;
    });
}
static void Expel(GamePlayer & player, u32 transaction, const char16_t * name) {
    ChangeMember(player, transaction, name, GUILD_OFFICER, [&](GameGuildMember & member) -> u32 {
        const std::u16string text = player.character->name + u" has removed you from the guild.";
        if (member.rank >= GUILD_MEMBER)
            ForEachOf(member.account, [&](GamePlayer & gone) { GameSendSystemText(gone, text); });
        return member.rank = 0;
    });
}
static void OnKick(GamePlayer & player, const GuildKickRequest & ask) {
    Expel(player, ask.transaction, ask.name);
}
static void OnCancelInvite(GamePlayer & player, const GuildCancelMemberInviteRequest & ask) {
    Expel(player, ask.transaction, ask.name);
}
// Somebody whom nobody plays could never hand it back.
static void OnSetLeader(GamePlayer & player, const GuildSetLeaderRequest & ask) {
    ChangeMember(player, ask.transaction, ask.name, GUILD_LEADER, [&](GameGuildMember & member) -> u32 {
        GameGuild & guild = *GuildOf(player);
        if (member.account.empty() && guild.id == GAME_FIRST_GUILD_ID)
            GameSendSystemText(
                player,
                "Nobody can replace you as leader of the Lamplighters. To leave them anyway, type /rank 0");
        if (member.rank < GUILD_MEMBER || member.account.empty()) return GUILD_RESULT_TARGET_RANK_TOO_HIGH;
        SetRank(guild, *guild.Leader(), GUILD_OFFICER);
        member.rank = GUILD_LEADER;
        Note(guild, member.name + u" is the new guild leader.");
        return 0;
    });
}

// --- inviting

struct Invited {
    std::string account;  // empty: nobody plays him
    std::u16string name;
};
static Invited FindPerson(const GamePlayer & asker, const char16_t * name) {
    if (PeerAccount * const account = asker.peer ? asker.peer->Accounts().FindOwner(name) : nullptr)
        return {account->name, account->Find(name)->name};
    const GamePlayer * const player = GetPeerGame()->Find(name);
    if (!player) return {};
    return {player->isBot ? "" : AccountOf(*player), player->character->name};
}

GameGuild * GameGuildOf(const GameParty & party) { return GuildOf(*party.players[0]); }
static u32 InvitePerson(GamePlayer & player, GameGuild & guild, const char16_t * name, u32 rank) {
    const Invited invited = FindPerson(player, name);
    if (invited.name.empty()) return GUILD_RESULT_UNKNOWN_PLAYER;
    if (invited.account.empty()) return GUILD_RESULT_REFUSES_INVITES;
    const GameGuild * const his = All().FindOf(invited.account);
    if (his == &guild) return GUILD_RESULT_ALREADY_MEMBER;
    if (his && rank != GUILD_GUEST) return GUILD_RESULT_IN_OTHER_GUILD;
    if (rank == GUILD_GUEST && guild.status < GUILD_STATUS_HALL) return GUILD_RESULT_TOO_SMALL;
    if (const GameGuildMember * const known = guild.Find(invited.account)) {
        if (!known->isGreeting && known->rank >= rank) return GUILD_RESULT_ALREADY_INVITED;
        Remove(guild, known->id);
    }
    const GameGuildMember member = Add(guild, invited.account, invited.name, rank, player.character->name);
    TellMembers(guild, member);
    ForEachOf(invited.account, [&](GamePlayer & guest) { TellInvitation(guest, guild, member); });
    return 0;
}

static bool LeadsOthers(const GameGuild & guild) {
    return std::ranges::any_of(
        All().all, [&](const GameGuild & other) { return other.leader == guild.id && other.id != guild.id; });
}
static u32 InviteGuild(GamePlayer & player, GameGuild & own, const char16_t * name) {
    GameGuild * const other = All().Find(name);
    if (!other) return GUILD_RESULT_UNKNOWN_GUILD;
    if (other->leader == own.leader) return GUILD_RESULT_ALLIED;
    if (RankOf(player) != GUILD_LEADER || own.leader != own.id) return GUILD_RESULT_RANK_TOO_LOW;
    if (other->FindOffer(own.id)) return GUILD_RESULT_IN_OTHER_GUILD;
    if (other->leader != other->id || LeadsOthers(*other)) return GUILD_RESULT_IN_OTHER_ALLIANCE;
    if (other->status < GUILD_STATUS_TABARD) return GUILD_RESULT_TOO_SMALL;
    const GameGuildMember * const leader = other->Leader();
    if (!leader || leader->account.empty()) return GUILD_RESULT_NO_LEADER;
    other->offers.push_back({++All().lastId, own.id, player.character->name, TimeGetRealTime()});
    ForEachOnline(*other, [&](GamePlayer & member) { TellInvitation(member, other->offers.back()); });
    TellAlliances();
    return 0;
}

static void OnInvite(GamePlayer & player, const GuildInviteRequest & ask) {
    enum Kind : u32 {
        GUILD,
        MEMBER,
        GUEST
    };
    const u32 gold = GameGetInventory(player).gold, price = ask.kind == GUILD ? 1000 : 100;
    GameGuild * const guild = GuildOf(player);
    if (RankOf(player) < GUILD_OFFICER || player.refusal || ask.kind > GUEST)
        return Answer(player, ask.transaction, GUILD_RESULT_RANK_TOO_LOW);
    if (gold < price) return Answer(player, ask.transaction, GUILD_RESULT_NOT_ENOUGH_GOLD);
    const u32 result = ask.kind == GUILD ? InviteGuild(player, *guild, ask.name)
                                         : InvitePerson(player, *guild, ask.name,
                                                        ask.kind == GUEST ? GUILD_GUEST : GUILD_INVITED);
    if (!result) GameSetGold(player, gold - price);
    Answer(player, ask.transaction, result);
}

// --- answering

static void EndOffer(GameGuild & guild, u32 id) {
    if (std::erase_if(guild.offers, [=](const GameGuildOffer & offer) { return offer.id == id; }))
        ForEachOnline(guild,
                      [=](GamePlayer & member) { member.Send(GuildInvitationRemovedMsg{.index = id}); });
}

// Whoever leads an alliance brings his allies along.
static void Ally(GameGuild & guild, u32 leader, const std::u16string & inviter) {
    const u64 now = TimeGetRealTime();
    for (GameGuild & other : All().all) {
        if (other.id == leader && !other.allied) other.allied = now;
        if (other.id != guild.id && other.leader != guild.id) continue;
        other.leader = leader, other.allied = now;
    }
    const std::u16string news = guild.name + u" joined the alliance.";
    for (GameGuild & other : All().all)
        if (other.leader == leader) other.id == leader ? TellAnswer(other, inviter, news) : Note(other, news);
}

static u32 ReplyToGuild(GamePlayer & player, u32 index, bool accepts) {
    const std::string account = AccountOf(player);
    for (GameGuild & guild : All().all) {
        const GameGuildMember * const invited = guild.Find(account);
        if (!invited || invited->id != index || invited->rank != GUILD_INVITED) continue;
        const std::u16string inviter = invited->inviter;
        if (accepts && GuildOf(player)) return GUILD_RESULT_IN_OTHER_GUILD;
        if (!accepts && invited->isGreeting && player.account) player.account->saveData[DECLINES] = "1";
        accepts ? Join(player, guild, GUILD_MEMBER, inviter)
                : Refuse(guild, *invited, u" declined the guild's invitation.");
        return 0;
    }
    return GUILD_RESULT_NO_INVITATION;
}
static u32 ReplyToAlliance(GamePlayer & player, GameGuild & own, const GameGuildOffer & offer, bool accepts) {
    GameGuild * const from = All().Find(offer.guild);
    if (RankOf(player) != GUILD_LEADER) return GUILD_RESULT_RANK_TOO_LOW;
    EndOffer(own, offer.id);
    // Only who leads an alliance may invite into it, and he may have joined another one since.
    if (accepts && (!from || from->leader != from->id)) return GUILD_RESULT_UNKNOWN_GUILD;
    if (accepts) Ally(own, from->id, offer.inviter);
    if (!accepts && from) TellAnswer(*from, offer.inviter, own.name + u" declined the alliance.");
    TellAlliances();
    return 0;
}
static void Reply(GamePlayer & player, u32 transaction, u32 index, bool accepts) {
    GameGuild * const own = GuildOf(player);
    if (player.refusal) return Answer(player, transaction, GUILD_RESULT_NO_INVITATION);
    for (const GameGuildOffer & offer : own ? std::vector(own->offers) : std::vector<GameGuildOffer>())
        if (offer.id == index)
            return Answer(player, transaction, ReplyToAlliance(player, *own, offer, accepts));
    Answer(player, transaction, ReplyToGuild(player, index, accepts));
}
static void OnAccept(GamePlayer & player, const GuildAcceptRequest & ask) {
    Reply(player, ask.transaction, ask.index, true);
}
static void OnDecline(GamePlayer & player, const GuildDeclineRequest & ask) {
    Reply(player, ask.transaction, ask.index, false);
}

// --- leaving

static void Part(GameGuild & guild, const char16_t * how = u" left the alliance.") {
    for (GameGuild & other : All().all)
        if (guild.leader != guild.id && other.leader == guild.leader) Note(other, guild.name + how);
    guild.leader = guild.id, guild.allied = 0;
    TellAlliances();
}
static void Disband(GameGuild & guild) {
    const u32 id = guild.id;
    for (const GameGuildMember & invited : std::vector(guild.members)) Remove(guild, invited.id);
    for (GameGuild & other : All().all)
        if (const GameGuildOffer * const offer = other.FindOffer(id)) EndOffer(other, offer->id);
    guild.offers.clear();
    Part(guild);  // of a guild that is no more nobody could hear that it is no ally
    All().all.remove_if([=](const GameGuild & each) { return each.id == id; });
    All().hired.erase(id);
    TellAlliances();
}
static void OnRemoveGuild(GamePlayer & player, const GuildRemoveGuildRequest & ask) {
    GameGuild *const own = GuildOf(player), *const other = All().Find(ask.guild);
    if (RankOf(player) != GUILD_LEADER || own->leader != own->id || player.refusal)
        return Answer(player, ask.transaction, GUILD_RESULT_RANK_TOO_LOW);
    const bool isAlly = other && other != own && other->leader == own->id;
    if (isAlly) {
        Part(*other, u" was removed from the alliance.");
        ForEachOnline(*other, [&](GamePlayer & member) {
            GameSendSystemText(member, own->name + u" removed your guild from the alliance.");
        });
    }
    Answer(player, ask.transaction, isAlly ? 0 : u32{GUILD_RESULT_ALLIED});
}
static void OnLeaveAlliance(GamePlayer & player, const GuildLeaveAllianceRequest & ask) {
    GameGuild * const own = GuildOf(player);
    if (RankOf(player) != GUILD_LEADER || own->leader == own->id || player.refusal)
        return Answer(player, ask.transaction, GUILD_RESULT_IS_LEADER);
    Part(*own);
    Answer(player, ask.transaction, 0);
}
static void OnCancel(GamePlayer & player, const GuildCancelInviteRequest & ask) {
    if (ask.kind) return Expel(player, ask.transaction, ask.name);
    GameGuild *const own = GuildOf(player), *const other = All().Find(ask.name);
    if (RankOf(player) < GUILD_OFFICER || player.refusal)
        return Answer(player, ask.transaction, GUILD_RESULT_RANK_TOO_LOW);
    const GameGuildOffer * const offer = other ? other->FindOffer(own->leader) : nullptr;
    if (!offer) return Answer(player, ask.transaction, GUILD_RESULT_NO_INVITATION);
    EndOffer(*other, offer->id);
    TellAlliances();
    Answer(player, ask.transaction, 0);
}

// The last one takes the guild with him.
static void OnLeaveGuild(GamePlayer & player, const GuildLeaveRequest & ask) {
    GameGuild * const guild = GuildOf(player);
    if (!guild || player.refusal) return Answer(player, ask.transaction, GUILD_RESULT_NOT_A_MEMBER);
    const auto isFull = [](const GameGuildMember & one) { return one.rank >= GUILD_MEMBER; };
    const bool isLast = std::ranges::count_if(guild->members, isFull) == 1;
    if (isLast && LeadsOthers(*guild)) return Answer(player, ask.transaction, GUILD_RESULT_HAS_ALLIES);
    if (!isLast && RankOf(player) == GUILD_LEADER)
        return Answer(player, ask.transaction, GUILD_RESULT_IS_LEADER);
    const std::u16string name = player.character->name;
    Answer(player, ask.transaction, 0);
    Remove(*guild, guild->Find(AccountOf(player))->id);
    isLast ? Disband(*guild) : Note(*guild, name + u" left the guild.");
}

static void OnSetMotd(GamePlayer & player, const GuildSetMotdRequest & ask) {
    if (RankOf(player) < GUILD_OFFICER || player.refusal)
        return Answer(player, ask.transaction, GUILD_RESULT_RANK_TOO_LOW);
    GameGuild & guild = *GuildOf(player);
    guild.motd = ask.text, guild.author = player.character->name;
    TellMotd(player, guild);
    ForEachOnline(guild, [&](GamePlayer & member) {
        if (&member != &player) TellMotd(member, guild);
    });
}

// --- Commands ---------------------------------------------------------------------------------------

static void DoRank(GamePlayer & player, const std::string & arguments) {
    const u32 rank = static_cast<u32>(std::strtoul(arguments.c_str(), nullptr, 10));
    GameGuild * const first = First();
    if (arguments.empty())
        return GameSendSystemText(player,
                                  "Enter your rank among the Lamplighters: 3 to 5, or 0 to leave them.");
    if (RankOf(player) == GUILD_LEADER && GuildOf(player) != first)
        return GameSendSystemText(
            player, "You lead a guild of your own. Make another member the leader or disband it first.");
    GameGuildMember * const leader = first ? first->Leader() : nullptr;
    const bool isLedByOther = leader && !leader->account.empty() && leader->account != AccountOf(player);
    if (!first || rank >= GUILD_RANKS || (rank == GUILD_LEADER && isLedByOther)) return;
    if (rank == GUILD_LEADER && leader) SetRank(*first, *leader, GUILD_OFFICER);
    if (GameGuild * const guild = GuildOf(player); guild && (guild != first || rank < GUILD_MEMBER)) {
        Remove(*guild, guild->Find(AccountOf(player))->id);
        const auto isFull = [](const GameGuildMember & one) { return one.rank >= GUILD_MEMBER; };
        if (guild != first && std::ranges::none_of(guild->members, isFull)) Disband(*guild);
    }
    if (rank < GUILD_MEMBER) return;
    if (!GuildOf(player)) return Join(player, *first, rank);
    SetRank(*first, *first->Find(AccountOf(player)), rank);
}
static void DoHall(GamePlayer & player, const std::string & has) {
    GameGuild * const guild = GuildOf(player);
    if (!guild) return;
    guild->status = has == "0" ? GUILD_STATUS_TABARD : GUILD_STATUS_HALL;
    TellGuild(player, *guild);
}
static void DoComrade(GamePlayer & player, const std::string &) {
    GameGuild * const first = First();
    if (!first || GuildOf(player) != first) return;
    const auto who = std::ranges::find(first->members, u"Oswin Tarr", &GameGuildMember::name);
    if (who == first->members.end()) return;
    who->status = who->status == FRIEND_OFFLINE ? FRIEND_ONLINE : FRIEND_OFFLINE;
    who->seen = TimeGetRealTime();
    TellMember(player, *who);
}

static const GameHandler HANDLERS[] = {
    GameHandles<OnDemote>(),        GameHandles<OnSetLeader>(), GameHandles<OnInvite>(),
    GameHandles<OnAccept>(),        GameHandles<OnDecline>(),   GameHandles<OnCancelInvite>(),
    GameHandles<OnRemoveGuild>(),   GameHandles<OnKick>(),      GameHandles<OnLeaveGuild>(),
    GameHandles<OnLeaveAlliance>(), GameHandles<OnPromote>(),   GameHandles<OnSetMotd>(),
    GameHandles<OnCancel>()};
static const GameCommand COMMANDS[] = {
    {"rank",
     "RANK: your rank among the Lamplighters, 3 to 5, for whom you leave any other guild; 0: leaves them",
     DoRank},
    {"hall", "gives your guild a hall; 0: removes it", DoHall},
    {"comrade", "adds or removes a member of the Lamplighters", DoComrade}};
const PeerTopic PEER_GLDCLI = {.handlers = HANDLERS,
                               .commands = COMMANDS,
                               .onEnter = OnEnter,
                               .onView = OnView,
                               .onWindows = OnWindows,
                               .onAgent = TellCape,
                               .onSave = OnSave,
                               .onLeave = OnLeave};
