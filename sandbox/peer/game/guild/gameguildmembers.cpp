// Members of guilds, and what clients see of guilds and alliances. The data is in gameguild.h, requests are handled in
// gameguildrequests.cpp.
#include "base/rtl/time.h"
#include "net/gamelib/gmname.h"
#include "net/gamelib/gmterritory.h"
#include "qv/const/constguild.h"
#include "qv/guild/gldcli.h"
#include "qv/state/msg/chcli.h"
#include "qv/state/msg/gdcli.h"
#include "qv/state/msg/gldcli.h"
#include "qv/state/msg/mscliteam.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/peer/game/guild/gameguildint.h"
#include "sandbox/peer/game/item/gameitems.h"
#include "sandbox/peer/game/match/gamematch.h"
#include "sandbox/peer/game/merchant/gamevendor.h"
#include "sandbox/peer/game/party/gameparty.h"
#include "sandbox/peer/server/peer.h"
#include <algorithm>
#include <cstring>

static constexpr u64 GUEST_DURATION = 480 * GAME_MINUTE;

GameGuildRegistry & GameGetGuildRegistry() { return GetPeerGame()->states.Get<GameGuildRegistry>(); }
GameGuild * GameFindFirstGuild() { return GameGetGuildRegistry().Find(GAME_FIRST_GUILD_ID); }

// Tests have players without an account: the character's name replaces it.
std::string GameGetAccountName(const GamePlayer & player) {
    const std::u16string & name = player.character->name;
    return player.account ? player.account->email : std::string(name.begin(), name.end());
}

GameGuild * GameFindGuild(const GamePlayer & player) {
    return player.isBot ? nullptr : GameGetGuildRegistry().FindByMember(GameGetAccountName(player));
}

u32 GameGetGuildRank(const GamePlayer & player) {
    GameGuild * const guild = GameFindGuild(player);
    return guild ? guild->FindMember(GameGetAccountName(player))->rank : 0;
}

bool GameHasGuild(const GamePlayer & player) { return GameFindGuild(player); }
bool GameSharesGuild(const GamePlayer & player, const GamePlayer & other) {
    return &player == &other || (GameFindGuild(player) && GameFindGuild(player) == GameFindGuild(other));
}
bool GameSharesAlliance(const GamePlayer & player, const GamePlayer & other) {
    const GameGuild * const guild = GameFindGuild(player);
    const GameGuild * const otherGuild = GameFindGuild(other);
    return &player == &other ||
           (guild && otherGuild && guild->allianceLeaderId == otherGuild->allianceLeaderId);
}

GameGuild * GameGetPartyGuild(const GameParty & party) { return GameFindGuild(*party.players[0]); }

// --- messages

// From the player's point of view.
static u32 GetAllianceRole(const GamePlayer & player, const GameGuild & guild) {
    const GameGuild * const ownGuild = GameFindGuild(player);
    if (!ownGuild) return GUILD_NOT_ALLIED;
    if (guild.allianceLeaderId == ownGuild->allianceLeaderId)
        return guild.id == guild.allianceLeaderId ? GUILD_ALLY_LEADER : GUILD_ALLY;
    return guild.FindAllianceInvitation(ownGuild->allianceLeaderId) ? GUILD_ALLY_INVITED : GUILD_NOT_ALLIED;
}
static void SendGuild(GamePlayer & player, const GameGuild & guild) {
    const u32 role = GetAllianceRole(player, guild);
    GuildMsg msg = {.guild = guild.id,
                    .status = guild.status,
                    .factionPoints = guild.factionPoints,
                    .role = role,
                    .allianceTime =
                        role == GUILD_ALLY_INVITED
                            ? guild.FindAllianceInvitation(GameFindGuild(player)->allianceLeaderId)->time
                            : guild.allianceTime,
                    .hallKey = role >= GUILD_ALLY ? guild.hallKey : NetKey{},
                    .tabard = guild.tabard};
    GameCopyText(msg.name, guild.name.c_str());
    GameCopyText(msg.tag, guild.tag.c_str());
    player.Send(msg);
}
static void SendOwnGuild(GamePlayer & player) {
    OwnGuildMsg msg = {
        .territory = TERRITORY_EUROPE, .faction = GUILD_NO_FACTION, .hallMap = GAME_GUILD_HALL_MAP};
    if (const GameGuild * const guild = GameFindGuild(player)) {
        msg.guild = guild->id;
        msg.rank = GameGetGuildRank(player);
        msg.wins = guild->wins;
        msg.rating = GameGetRating(guild);
        msg.ladderRank = guild->ladderRank;
        for (const GameGuild & ally : GameGetGuildRegistry().guilds) {
            if (ally.allianceLeaderId != guild->allianceLeaderId) continue;
            msg.factionPoints += ally.factionPoints;
            if (ally.id == ally.allianceLeaderId) msg.faction = ally.faction;
        }
    }
    player.Send(msg);
}

static u64 GetAge(u64 time) {  // 0 for times in the future, after a change of the clock
    const u64 now = TimeGetRealTime();
    return now > time ? now - time : 0;
}

struct Presence {  // also while the player is loading
    static constexpr Topic TOPIC = TOPIC_GLDCLI;

    bool isPresent = false;
};
static u32 GetMemberStatus(const GameGuildMember & member) {
    if (member.account.empty()) return member.status;
    u32 status = FRIEND_OFFLINE;
    for (GameInstance & instance : GetPeerGame()->Instances())
        for (GamePlayer * player : instance.players) {
            if (player->states.Get<Presence>().isPresent && GameGetAccountName(*player) == member.account)
                status = GameGetFriendStatus(*player);
        }
    return status;
}
static void SendGuildMember(GamePlayer & player, const GameGuildMember & member) {
    GuildMemberMsg msg = {.member = member.id,
                          .rank = member.rank,
                          .status = GetMemberStatus(member),
                          .joinTime = member.joinTime};
    if (msg.status == FRIEND_OFFLINE)
        msg.minutesSinceLogin = static_cast<u32>(GetAge(member.lastSeenTime) / GAME_MINUTE);
    GameCopyText(msg.accountName, member.displayName.c_str());
    GameCopyText(msg.characterName, member.characterName.c_str());
    GameCopyText(msg.inviter, member.inviter.c_str());
    GameCopyText(msg.note, member.note.c_str());
    player.Send(msg);
}
void GameBroadcastGuildMember(const GameGuild & guild, const GameGuildMember & member) {
    if (!member.isAutomaticInvite)
        GameForEachOnlineMember(guild, [&](GamePlayer & player) { SendGuildMember(player, member); });
}
void GameSendMessageOfTheDay(GamePlayer & player, const GameGuild & guild) {
    GuildMotdMsg msg = {};
    GameCopyText(msg.text, guild.motd.c_str());
    GameCopyText(msg.author, guild.motdAuthor.c_str());
    player.Send(msg);
}
static void SendHistoryEntry(GamePlayer & player, const GameGuildHistoryEntry & entry) {
    GuildHistoryMsg msg = {.time = entry.time};
    GameCopyText(msg.text, TextEncode(TEXT_PLAIN, {{TEXT_STR1, entry.text.c_str()}}));
    player.Send(msg);
}
void GameAddGuildHistory(GameGuild & guild, const std::u16string & text) {
    constexpr usize MAX_HISTORY_ENTRIES = 100;
    if (guild.history.size() == MAX_HISTORY_ENTRIES) guild.history.erase(guild.history.begin());
    guild.history.push_back({TimeGetRealTime(), text});
    GameForEachOnlineMember(guild,
                            [&](GamePlayer & player) { SendHistoryEntry(player, guild.history.back()); });
}
void GameBroadcastAlliances() {
    GameForEachPlayer([](GamePlayer & player) {
        GameSendTownOwners(player);
        if (!GameFindGuild(player)) return;
        for (const GameGuild & guild : GameGetGuildRegistry().guilds) SendGuild(player, guild);
        SendOwnGuild(player);
    });
}

static void SendInvitation(GamePlayer & player, const GameGuild & invitingGuild, u32 invitationId, u32 kind,
                           const std::u16string & inviter, u64 sentTime) {
    const bool isGuestInvite = kind == GUILD_INVITE_GUEST;
    const PeerAccount * const account = player.peer ? player.peer->Accounts().FindOwner(inviter) : nullptr;
    if (GameIsIgnored(player, inviter, account)) return;
    GuildInvitationMsg msg = {.index = invitationId,
                              .kind = kind,
                              .hallKey = isGuestInvite ? invitingGuild.hallKey : NetKey{},
                              .isForGuest = isGuestInvite,
                              .sentTime = sentTime,
                              .ageMinutes = static_cast<u32>(GetAge(sentTime) / GAME_MINUTE)};
    GameCopyText(msg.guildName, invitingGuild.name.c_str());
    GameCopyText(msg.guildTag, invitingGuild.tag.c_str());
    GameCopyText(msg.inviter, inviter.c_str());
    player.Send(msg);
}
void GameSendGuildInvitation(GamePlayer & player, const GameGuild & invitingGuild,
                             const GameGuildMember & invited) {
    SendInvitation(player, invitingGuild, invited.id,
                   invited.rank == GUILD_GUEST ? GUILD_INVITE_GUEST : GUILD_INVITE_MEMBER, invited.inviter,
                   invited.joinTime);
}
void GameSendGuildInvitation(GamePlayer & player, const GameAllianceInvitation & invitation) {
    if (const GameGuild * const invitingGuild = GameGetGuildRegistry().Find(invitation.guildId))
        SendInvitation(player, *invitingGuild, invitation.id, GUILD_INVITE_ALLIANCE, invitation.inviter,
                       invitation.time);
}

static void SendGuildState(GamePlayer & player) {
    const GameGuild * const guild = GameFindGuild(player);
    if (!guild) return SendOwnGuild(player);
    for (const GameGuild & knownGuild : GameGetGuildRegistry().guilds) SendGuild(player, knownGuild);
    SendOwnGuild(player);
    for (const GameGuildMember & member : guild->members)
        if (!member.isAutomaticInvite) SendGuildMember(player, member);
    GameSendMessageOfTheDay(player, *guild);
    for (const GameGuildHistoryEntry & entry : guild->history) SendHistoryEntry(player, entry);
    for (const GameAllianceInvitation & invitation : guild->allianceInvitations)
        GameSendGuildInvitation(player, invitation);
}

// Sends the tabard of an agent to one viewer.
static void SendPlayerTabard(GamePlayer & viewer, const GameAgent & agent) {
    if (!agent.player || agent.player->isBot) return;
    const GameGuild * const guild = GameFindGuild(*agent.player);
    if (guild && GameFindGuild(viewer) != guild) SendGuild(viewer, *guild);
    viewer.Send(CharUpdateMsg{.kind = CHAR_UPDATE_GUILD, .agent = agent.id, .value = guild ? guild->id : 0});
}
static void BroadcastPlayerTabard(GamePlayer & player) {
    const GameAgent * const agent = GameFindPlayerAgent(player);
    for (GamePlayer * viewer : player.instance->players)
        if (agent && viewer->hasLoadedMap) SendPlayerTabard(*viewer, *agent);
}

// --- joining and leaving

void GameRemoveGuildMember(GameGuild & guild, u32 memberId) {
    const auto found = std::ranges::find(guild.members, memberId, &GameGuildMember::id);
    if (found == guild.members.end()) return;
    const GameGuildMember removedMember = *found;
    guild.members.erase(found);
    if (removedMember.rank >= GUILD_MEMBER && &guild != GameFindFirstGuild())
        GameGetGuildRegistry().autoInvitedAccounts.erase(removedMember.account);
    if (!removedMember.isAutomaticInvite)
        GameForEachOnlineMember(
            guild, [=](GamePlayer & player) { player.Send(GuildMemberRemovedMsg{.member = memberId}); });
    GameForEachPlayerOfAccount(removedMember.account, [&](GamePlayer & player) {
        if (removedMember.rank < GUILD_MEMBER)
            return player.Send(GuildInvitationRemovedMsg{.index = memberId});
        for (const GameAllianceInvitation & invitation : guild.allianceInvitations)
            player.Send(GuildInvitationRemovedMsg{.index = invitation.id});
        SendOwnGuild(player);
        BroadcastPlayerTabard(player);
    });
}

// An invitation costs gold: informs the inviter about the reply, also on another character of the account.
void GameAnnounceToGuildAndInviter(GameGuild & guild, const std::u16string & inviter,
                                   const std::u16string & text) {
    GameAddGuildHistory(guild, text);
    GameForEachPlayer([&](GamePlayer & player) {
        if (player.character->name == inviter || (player.account && player.account->FindCharacter(inviter)))
            GameSendSystemText(player, text);
    });
}
void GameDeclineGuildInvitation(GameGuild & guild, const GameGuildMember & invited, const char16_t * text) {
    const GameGuildMember removedMember = invited;
    GameRemoveGuildMember(guild, removedMember.id);
    if (!removedMember.isAutomaticInvite)
        GameAnnounceToGuildAndInviter(guild, removedMember.inviter, removedMember.displayName + text);
}

static const char * GetRankText(u32 rank) {
    return rank == GUILD_LEADER    ? "You are now the guild leader."
           : rank == GUILD_OFFICER ? "You are now an officer of the guild."
           : rank == GUILD_MEMBER  ? "You are now a member of the guild."
                                   : "You are no longer in a guild.";
}
void GameSetGuildRank(const GameGuild & guild, GameGuildMember & member, u32 rank) {
    member.rank = rank;
    GameBroadcastGuildMember(guild, member);
    GameForEachPlayerOfAccount(member.account, [=](GamePlayer & player) {
        SendOwnGuild(player);
        GameSendSystemText(player, GetRankText(rank));
    });
}

GameGuildMember & GameAddGuildMember(GameGuild & guild, const std::string & account,
                                     const std::u16string & name, u32 rank, const std::u16string & inviter) {
    const u64 now = TimeGetRealTime();
    return guild.members.emplace_back(GameGuildMember{.id = ++GameGetGuildRegistry().lastEntryId,
                                                      .account = account,
                                                      .displayName = name,
                                                      .characterName = name,
                                                      .inviter = inviter,
                                                      .rank = rank,
                                                      .joinTime = now,
                                                      .lastSeenTime = now});
}

// Removes the player's other memberships and invitations.
void GameJoinGuild(GamePlayer & player, GameGuild & guild, u32 rank, const std::u16string & inviter) {
    const std::string account = GameGetAccountName(player);
    for (GameGuild & other : GameGetGuildRegistry().guilds) {
        const GameGuildMember * const oldMember = other.FindMember(account);
        if (oldMember && &other == &guild)
            GameRemoveGuildMember(other, oldMember->id);
        else if (oldMember && oldMember->rank != GUILD_GUEST)
            GameDeclineGuildInvitation(other, *oldMember, u" joined another guild.");
    }
    const GameGuildMember newMember =
        GameAddGuildMember(guild, account, player.character->name, rank, inviter);
    SendGuildState(player);
    BroadcastPlayerTabard(player);
    GameForEachOnlineMember(guild, [&](GamePlayer & other) {
        if (&other == &player) return;
        if (GameGetAccountName(other) == account) {
            SendGuildState(other);
            BroadcastPlayerTabard(other);
        } else
            SendGuildMember(other, newMember);
    });
    GameAnnounceToGuildAndInviter(
        guild, inviter,
        newMember.displayName + (rank == GUILD_LEADER ? u" founded the guild." : u" joined the guild."));
}

// Automatic invitations wait until the player's second map, because new players have enough to read.
static bool HasPlayedBefore(const GamePlayer & player) {
    return player.character->saveData.contains(SAVE_KEY_HAS_PLAYED);
}

static void InviteAutomatically(GamePlayer & player, GameGuild & guild, u32 rank, const char16_t * inviter) {
    const std::string account = GameGetAccountName(player);
    if (!guild.FindMember(account))
        GameAddGuildMember(guild, account, player.character->name, rank, inviter).isAutomaticInvite = true;
}
static void InviteToFirstGuild(GamePlayer & player) {
    GameGuild * const firstGuild = GameFindFirstGuild();
    const bool hasDeclined = player.account && player.account->saveData.contains(SAVE_KEY_DECLINED_INVITE);
    if (!GameGetGuildRegistry().autoInvitedAccounts.insert(GameGetAccountName(player)).second) return;
    if (firstGuild && !GameFindGuild(player) && !hasDeclined)
        InviteAutomatically(player, *firstGuild, GUILD_INVITED, u"Halle Wick");
}
static void EndExpiredVisits() {
    for (GameGuild & guild : GameGetGuildRegistry().guilds)
        for (const GameGuildMember & member : std::vector(guild.members))
            if (member.rank == GUILD_GUEST && !member.account.empty() &&
                GetAge(member.joinTime) >= GUEST_DURATION)
                GameRemoveGuildMember(guild, member.id);
}
// Only the leader can reply to alliance proposals, and bots never do.
static void EndProposalsToBots() {
    for (GameGuild & guild : GameGetGuildRegistry().guilds)
        if (const GameGuildMember * const leader = guild.FindLeader(); leader && leader->account.empty())
            guild.allianceInvitations.clear();
}

// The display name is that of the character whom the player has selected for this, or of the current one.
static void UpdateMemberName(GameGuildMember & member, GamePlayer & player) {
    const std::string savedName = player.account ? player.account->saveData["name"] : "";
    const std::u16string selectedName(savedName.begin(), savedName.end());
    const bool isSelected = player.account && player.account->FindCharacter(selectedName);
    member.characterName = player.character->name;
    member.displayName = isSelected ? selectedName : member.characterName;
}

// Save data of an account: the rank that the player knows, to report changes in the meantime.
static constexpr char SAVE_KEY_KNOWN_RANK[] = "guild rank known";
static u32 GetMemberRank(const GamePlayer & player) {  // 0 if the player is no member
    const u32 rank = GameGetGuildRank(player);
    return rank < GUILD_MEMBER ? 0 : rank;
}
static void SendTextIfRankChanged(GamePlayer & player) {
    const u32 rank = GetMemberRank(player);
    if (player.account && player.account->saveData.contains(SAVE_KEY_KNOWN_RANK) &&
        GameGetSavedNumber(player.account->saveData, SAVE_KEY_KNOWN_RANK) != rank)
        GameSendSystemText(player, GetRankText(rank));
}

// In a guild hall, all banners show the guild's emblem, as if they belonged to a team.
static void SendBanners(GamePlayer & player) {
    const GameInstanceKey & instanceKey = player.instance->key;
    const GameGuild * const guild =
        instanceKey.map == GAME_GUILD_HALL_MAP ? GameGetGuildRegistry().Find(instanceKey.district) : nullptr;
    if (!guild) return;
    TeamPartyMsg msg = {
        .team = GAME_TEAM_NEUTRAL, .party = guild->id, .hasTabard = true, .tabard = guild->tabard};
    GameCopyText(msg.name, guild->name.c_str());
    player.Send(msg);
    for (u32 banner = 1; banner <= ISLE_BANNERS; ++banner)
        player.Send(MapPropMsg{.prop = banner, .action = MAP_PROP_TEAM_COLOR, .value = msg.team});
}

static void OnMapLoaded(GamePlayer & player) {
    if (player.isBot) return;
    EndExpiredVisits();
    EndProposalsToBots();
    if (HasPlayedBefore(player)) InviteToFirstGuild(player);
    SendGuildState(player);
    SendTextIfRankChanged(player);
    SendBanners(player);
    for (GameGuild & guild : GameGetGuildRegistry().guilds)
        if (GameGuildMember * const member = guild.FindMember(GameGetAccountName(player))) {
            UpdateMemberName(*member, player);
            if (member->rank < GUILD_MEMBER && (!member->isAutomaticInvite || HasPlayedBefore(player)))
                GameSendGuildInvitation(player, guild, *member);
        }
}
// Notifies the guild, and those that have invited the player.
void GameGuildSendMemberStatus(const std::string & account) {
    for (GameGuild & guild : GameGetGuildRegistry().guilds)
        if (const GameGuildMember * const member = guild.FindMember(account))
            GameBroadcastGuildMember(guild, *member);
}
static void OnEnter(GamePlayer & player) {
    if (player.isBot) return;
    player.states.Get<Presence>().isPresent = true;
    GameGuildRenameMember(player);  // the player may have switched to another character of the account
}
// OnMapLoaded may have added the player to a guild.
static void OnWorldSent(GamePlayer & player) {
    if (!player.isBot) GameGuildSendMemberStatus(GameGetAccountName(player));
}
static void OnSave(GamePlayer & player) {
    GameGuild * const guild = GameFindGuild(player);
    GameGuildMember * const member = guild ? guild->FindMember(GameGetAccountName(player)) : nullptr;
    if (player.account && !player.isBot && player.hasLoadedMap)
        player.account->saveData[SAVE_KEY_KNOWN_RANK] = std::to_string(GetMemberRank(player));
    if (member && player.hasLoadedMap && GetMemberStatus(*member) != FRIEND_OFFLINE)
        member->lastSeenTime = TimeGetRealTime();
}
static void OnLeave(GamePlayer & player) {
    player.hasLoadedMap = player.states.Get<Presence>().isPresent = false;
    OnWorldSent(player);
}

// --- services of merchants

void GameGuildRenameMember(GamePlayer & player) {
    for (GameGuild & guild : GameGetGuildRegistry().guilds)
        if (GameGuildMember * const member = guild.FindMember(GameGetAccountName(player))) {
            UpdateMemberName(*member, player);
            GameBroadcastGuildMember(guild, *member);
        }
}

static bool IsValidName(GmNameKind kind, const char16_t * name) {  // in any script
    char16_t cleanName[GUILD_NAME_CHARS];
    u32 badPosition, mode = 0;
    while (mode < NAME_MODES && GmNameCheck(kind, mode, name, cleanName, GUILD_NAME_CHARS, &badPosition))
        ++mode;
    return mode < NAME_MODES;
}
u32 GameGuildCreate(GamePlayer & player, const char16_t * name, const char16_t * tag) {
    const auto hasSameTag = [=](const GameGuild & guild) { return GameIsSameName(guild.tag, tag); };
    if (GameFindGuild(player)) return VENDOR_NOT_FOR_SALE;
    if (GameGetGuildRegistry().Find(name)) return VENDOR_NAME_TAKEN;
    if (std::ranges::any_of(GameGetGuildRegistry().guilds, hasSameTag)) return VENDOR_TAG_TAKEN;
    if (!IsValidName(NAME_KIND_GUILD, name) || !IsValidName(NAME_KIND_TAG, tag)) return VENDOR_BAD_NAME;
    GameJoinGuild(player, GameGetGuildRegistry().Create(name, tag), GUILD_LEADER);
    return VENDOR_SUCCESS;
}

// A guild of bots offers an alliance, if it has not done so yet.
static void ProposeAlliance(GameGuild & guild) {
    const GameGuild * const botGuild = GameGetGuildRegistry().Find(GAME_BOT_GUILD);
    if (!botGuild || botGuild->allianceLeaderId == guild.allianceLeaderId ||
        guild.FindAllianceInvitation(botGuild->id))
        return;
    guild.allianceInvitations.push_back(
        {++GameGetGuildRegistry().lastEntryId, botGuild->id, GAME_BOT_GUILD_LEADER, TimeGetRealTime()});
    GameForEachOnlineMember(guild, [&](GamePlayer & member) {
        GameSendGuildInvitation(member, guild.allianceInvitations.back());
    });
}

// The guild hall comes with the first tabard. Then a guild of bots also offers an alliance.
u32 GameGuildSetTabard(GamePlayer & player, const GuildTabard & tabard) {
    GameGuild * const guild = GameFindGuild(player);
    if (GameGetGuildRank(player) != GUILD_LEADER) return VENDOR_RANK_TOO_LOW;
    if (!ConstGuildIsDesignValid(tabard.pattern, tabard.variant, tabard.emblem)) return VENDOR_NOT_FOR_SALE;
    guild->tabard = tabard;
    if (guild->status < GUILD_STATUS_HALL) {
        guild->status = GUILD_STATUS_HALL;
        ProposeAlliance(*guild);
    }
    GameForEachPlayer([&](GamePlayer & viewer) {
        SendGuild(viewer, *guild);
        GameSendTownOwners(viewer);
        SendBanners(viewer);
    });
    GameForEachOnlineMember(*guild, [&](GamePlayer & member) {
        GameSendUpdate(*member.instance, CHAR_UPDATE_GUILD_TABARD, member.agentId, GAME_NO_OTHER, guild->id);
    });
    GameShowCape(player);  // the buyer may have hidden an earlier design
    return VENDOR_SUCCESS;
}

bool GameGuildCanChooseFaction(GamePlayer & player) {
    const GameGuild * const guild = GameFindGuild(player);
    return GameGetGuildRank(player) == GUILD_LEADER && guild->allianceLeaderId == guild->id &&
           guild->faction == GUILD_NO_FACTION;
}
void GameGuildChooseFaction(GamePlayer & player, u32 faction) {
    if (!GameGuildCanChooseFaction(player)) return;
    GameFindGuild(player)->faction = faction;
    GameBroadcastAlliances();
}
void GameGuildAddFactionPoints(GamePlayer & player, u32 points) {
    GameGuild * const guild = GameFindGuild(player);
    if (!guild) return;
    guild->factionPoints += points;
    GameBroadcastAlliances();
}

u32 * GameGetHiredServices(GamePlayer & player) {
    const GameGuild * const guild = GameFindGuild(player);
    return guild && guild->status >= GUILD_STATUS_HALL ? &GameGetGuildRegistry().hiredServices[guild->id]
                                                       : nullptr;
}

// --- commands

static void RunInvitationsCommand(GamePlayer & player, const std::string &) {
    const auto invite = [&](GameGuild * guild, u32 rank, const char16_t * inviter) {
        if (!guild) return;
        InviteAutomatically(player, *guild, rank, inviter);
        GameSendGuildInvitation(player, *guild, *guild->FindMember(GameGetAccountName(player)));
    };
    invite(GameGetGuildRegistry().Find(GAME_BOT_GUILD), GUILD_GUEST, GAME_BOT_GUILD_LEADER);
    if (GameGuild * const ownGuild = GameFindGuild(player))
        ProposeAlliance(*ownGuild);
    else
        invite(GameFindFirstGuild(), GUILD_INVITED, u"Halle Wick");
}
static void RunHallCommand(GamePlayer & player, const std::string & argument) {
    GameGuild * const guild = GameFindGuild(player);
    if (!guild) return;
    guild->status = argument == "0" ? GUILD_STATUS_TABARD : GUILD_STATUS_HALL;
    SendGuild(player, *guild);
}
static void RunComradeCommand(GamePlayer & player, const std::string &) {
    GameGuild * const firstGuild = GameFindFirstGuild();
    if (!firstGuild || GameFindGuild(player) != firstGuild) return;
    const auto member = std::ranges::find(firstGuild->members, u"Oswin Tarr", &GameGuildMember::displayName);
    if (member == firstGuild->members.end()) return;
    member->status = member->status == FRIEND_OFFLINE ? FRIEND_ONLINE : FRIEND_OFFLINE;
    member->lastSeenTime = TimeGetRealTime();
    SendGuildMember(player, *member);
}
static const GameCommand COMMANDS[] = {
    {"rank",
     "RANK: moves you to the Lamplighters, as a member (3), an officer (4) or their leader (5); 0: leaves "
     "them",
     GameRunRankCommand},
    {"invitations", "invites you to visit a guild, and your own guild to an alliance", RunInvitationsCommand},
    {"hall", "gives your guild a hall; 0: removes it", RunHallCommand},
    {"comrade", "logs a member of the Lamplighters in or out", RunComradeCommand}};
const PeerTopic PEER_GLDCLI = {.commands = COMMANDS,
                               .onEnter = OnEnter,
                               .onMapLoaded = OnMapLoaded,
                               .onWorldSent = OnWorldSent,
                               .onAgentSent = SendPlayerTabard,
                               .onSave = OnSave,
                               .onLeave = OnLeave};
