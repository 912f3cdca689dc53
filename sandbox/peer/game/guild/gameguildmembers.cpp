// Guild messages and requests. The data is in gameguild.h.
#include "base/rtl/time.h"
#include "net/gamelib/gmname.h"
#include "net/gamelib/gmterritory.h"
#include "qv/const/constguild.h"
#include "qv/const/constmission.h"
#include "qv/guild/gldcli.h"
#include "qv/state/msg/chcli.h"
#include "qv/state/msg/gdcli.h"
#include "qv/state/msg/gldcli.h"
#include "qv/state/msg/mscliteam.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/peer/game/guild/gameguild.h"
#include "sandbox/peer/game/item/gameitems.h"
#include "sandbox/peer/game/match/gamematch.h"
#include "sandbox/peer/game/merchant/gamevendor.h"
#include "sandbox/peer/game/party/gameparty.h"
#include "sandbox/peer/server/peer.h"
#include <algorithm>
#include <cstring>

static constexpr u64 GUEST_DURATION = 480 * GAME_MINUTE;

static GameGuildRegistry & GetGuildRegistry() { return GetPeerGame()->states.Get<GameGuildRegistry>(); }
// Returns null if all members have left it.
static GameGuild * FindFirstGuild() { return GetGuildRegistry().Find(GAME_FIRST_GUILD_ID); }

// Tests have players without an account: the character's name replaces it.
static std::string GetAccountName(const GamePlayer & player) {
    const std::u16string & name = player.character->name;
    return player.account ? player.account->email : std::string(name.begin(), name.end());
}
static GameGuild * FindGuild(const GamePlayer & player) {  // null if the player has none
    return player.isBot ? nullptr : GetGuildRegistry().FindByMember(GetAccountName(player));
}
static u32 GetRank(const GamePlayer & player) {  // 0 if the player has none
    GameGuild * const guild = FindGuild(player);
    return guild ? guild->FindMember(GetAccountName(player))->rank : 0;
}

bool GameHasGuild(const GamePlayer & player) { return FindGuild(player); }
bool GameSharesGuild(const GamePlayer & player, const GamePlayer & other) {
    return &player == &other || (FindGuild(player) && FindGuild(player) == FindGuild(other));
}
bool GameSharesAlliance(const GamePlayer & player, const GamePlayer & other) {
    const GameGuild * const guild = FindGuild(player);
    const GameGuild * const otherGuild = FindGuild(other);
    return &player == &other ||
           (guild && otherGuild && guild->allianceLeaderId == otherGuild->allianceLeaderId);
}

template <class Visitor>  // void (GamePlayer & player)
static void ForEachPlayer(Visitor visit) {
    for (GameInstance & instance : GetPeerGame()->Instances())
        for (GamePlayer * player : instance.players)
            if (!player->isBot && player->hasLoadedMap) visit(*player);
}
template <class Visitor>
static void ForEachOnlineMember(const GameGuild & guild, Visitor visit) {
    ForEachPlayer([&](GamePlayer & player) {
        if (FindGuild(player) == &guild) visit(player);
    });
}
template <class Visitor>
static void ForEachPlayerOfAccount(const std::string & account, Visitor visit) {  // usually one player
    ForEachPlayer([&](GamePlayer & player) {
        if (GetAccountName(player) == account) visit(player);
    });
}

// --- messages

// From the player's point of view.
static u32 GetAllianceRole(const GamePlayer & player, const GameGuild & guild) {
    const GameGuild * const ownGuild = FindGuild(player);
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
                            ? guild.FindAllianceInvitation(FindGuild(player)->allianceLeaderId)->time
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
    if (const GameGuild * const guild = FindGuild(player)) {
        msg.guild = guild->id;
        msg.rank = GetRank(player);
        msg.wins = guild->wins;
        msg.rating = GameGetRating(guild);
        msg.ladderRank = guild->ladderRank;
        for (const GameGuild & ally : GetGuildRegistry().guilds) {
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
            if (player->states.Get<Presence>().isPresent && GetAccountName(*player) == member.account)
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
static void BroadcastMember(const GameGuild & guild, const GameGuildMember & member) {
    if (!member.isAutomaticInvite)
        ForEachOnlineMember(guild, [&](GamePlayer & player) { SendGuildMember(player, member); });
}
static void SendMessageOfTheDay(GamePlayer & player, const GameGuild & guild) {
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
static void AddHistoryEntry(GameGuild & guild, const std::u16string & text) {
    constexpr usize MAX_HISTORY_ENTRIES = 100;
    if (guild.history.size() == MAX_HISTORY_ENTRIES) guild.history.erase(guild.history.begin());
    guild.history.push_back({TimeGetRealTime(), text});
    ForEachOnlineMember(guild, [&](GamePlayer & player) { SendHistoryEntry(player, guild.history.back()); });
}

// Call it after any change of an alliance.
static void BroadcastAlliances() {
    ForEachPlayer([](GamePlayer & player) {
        GameSendTownOwners(player);
        if (!FindGuild(player)) return;
        for (const GameGuild & guild : GetGuildRegistry().guilds) SendGuild(player, guild);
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
static void SendInvitation(GamePlayer & player, const GameGuild & invitingGuild,
                           const GameGuildMember & invited) {
    SendInvitation(player, invitingGuild, invited.id,
                   invited.rank == GUILD_GUEST ? GUILD_INVITE_GUEST : GUILD_INVITE_MEMBER, invited.inviter,
                   invited.joinTime);
}
static void SendInvitation(GamePlayer & player, const GameAllianceInvitation & invitation) {
    if (const GameGuild * const invitingGuild = GetGuildRegistry().Find(invitation.guildId))
        SendInvitation(player, *invitingGuild, invitation.id, GUILD_INVITE_ALLIANCE, invitation.inviter,
                       invitation.time);
}

static void SendGuildState(GamePlayer & player) {
    const GameGuild * const guild = FindGuild(player);
    if (!guild) return SendOwnGuild(player);
    for (const GameGuild & knownGuild : GetGuildRegistry().guilds) SendGuild(player, knownGuild);
    SendOwnGuild(player);
    for (const GameGuildMember & member : guild->members)
        if (!member.isAutomaticInvite) SendGuildMember(player, member);
    SendMessageOfTheDay(player, *guild);
    for (const GameGuildHistoryEntry & entry : guild->history) SendHistoryEntry(player, entry);
    for (const GameAllianceInvitation & invitation : guild->allianceInvitations)
        SendInvitation(player, invitation);
}

// Sends the tabard of an agent to one viewer.
static void SendPlayerTabard(GamePlayer & viewer, const GameAgent & agent) {
    if (!agent.player || agent.player->isBot) return;
    const GameGuild * const guild = FindGuild(*agent.player);
    if (guild && FindGuild(viewer) != guild) SendGuild(viewer, *guild);
    viewer.Send(CharUpdateMsg{.kind = CHAR_UPDATE_GUILD, .agent = agent.id, .value = guild ? guild->id : 0});
}
static void BroadcastPlayerTabard(GamePlayer & player) {
    const GameAgent * const agent = GameFindPlayerAgent(player);
    for (GamePlayer * viewer : player.instance->players)
        if (agent && viewer->hasLoadedMap) SendPlayerTabard(*viewer, *agent);
}

// --- joining and leaving

// Also removes players who were only invited.
static void RemoveMember(GameGuild & guild, u32 memberId) {
    const auto found = std::ranges::find(guild.members, memberId, &GameGuildMember::id);
    if (found == guild.members.end()) return;
    const GameGuildMember removedMember = *found;
    guild.members.erase(found);
    if (removedMember.rank >= GUILD_MEMBER && &guild != FindFirstGuild())
        GetGuildRegistry().autoInvitedAccounts.erase(removedMember.account);
    if (!removedMember.isAutomaticInvite)
        ForEachOnlineMember(
            guild, [=](GamePlayer & player) { player.Send(GuildMemberRemovedMsg{.member = memberId}); });
    ForEachPlayerOfAccount(removedMember.account, [&](GamePlayer & player) {
        if (removedMember.rank < GUILD_MEMBER)
            return player.Send(GuildInvitationRemovedMsg{.index = memberId});
        for (const GameAllianceInvitation & invitation : guild.allianceInvitations)
            player.Send(GuildInvitationRemovedMsg{.index = invitation.id});
        SendOwnGuild(player);
        BroadcastPlayerTabard(player);
    });
}

// An invitation costs gold: informs the inviter about the reply, also on another character of the account.
static void AnnounceToGuildAndInviter(GameGuild & guild, const std::u16string & inviter,
                                      const std::u16string & text) {
    AddHistoryEntry(guild, text);
    ForEachPlayer([&](GamePlayer & player) {
        if (player.character->name == inviter || (player.account && player.account->FindCharacter(inviter)))
            GameSendSystemText(player, text);
    });
}
static void DeclineInvitation(GameGuild & guild, const GameGuildMember & invited, const char16_t * text) {
    const GameGuildMember removedMember = invited;
    RemoveMember(guild, removedMember.id);
    if (!removedMember.isAutomaticInvite)
        AnnounceToGuildAndInviter(guild, removedMember.inviter, removedMember.displayName + text);
}

static const char * GetRankText(u32 rank) {
    return rank == GUILD_LEADER    ? "You are now the guild leader."
           : rank == GUILD_OFFICER ? "You are now an officer of the guild."
           : rank == GUILD_MEMBER  ? "You are now a member of the guild."
                                   : "You are no longer in a guild.";
}
static void SetRank(const GameGuild & guild, GameGuildMember & member, u32 rank) {
    member.rank = rank;
    BroadcastMember(guild, member);
    ForEachPlayerOfAccount(member.account, [=](GamePlayer & player) {
        SendOwnGuild(player);
        GameSendSystemText(player, GetRankText(rank));
    });
}

static GameGuildMember & AddMember(GameGuild & guild, const std::string & account,
                                   const std::u16string & name, u32 rank,
                                   const std::u16string & inviter = {}) {
    const u64 now = TimeGetRealTime();
    return guild.members.emplace_back(GameGuildMember{.id = ++GetGuildRegistry().lastEntryId,
                                                      .account = account,
                                                      .displayName = name,
                                                      .characterName = name,
                                                      .inviter = inviter,
                                                      .rank = rank,
                                                      .joinTime = now,
                                                      .lastSeenTime = now});
}

// Removes the player's other memberships and invitations.
static void JoinGuild(GamePlayer & player, GameGuild & guild, u32 rank, const std::u16string & inviter = {}) {
    const std::string account = GetAccountName(player);
    for (GameGuild & other : GetGuildRegistry().guilds) {
        const GameGuildMember * const oldMember = other.FindMember(account);
        if (oldMember && &other == &guild)
            RemoveMember(other, oldMember->id);
        else if (oldMember && oldMember->rank != GUILD_GUEST)
            DeclineInvitation(other, *oldMember, u" joined another guild.");
    }
    const GameGuildMember newMember = AddMember(guild, account, player.character->name, rank, inviter);
    SendGuildState(player);
    BroadcastPlayerTabard(player);
    ForEachOnlineMember(guild, [&](GamePlayer & other) {
        if (&other == &player) return;
        if (GetAccountName(other) == account) {
            SendGuildState(other);
            BroadcastPlayerTabard(other);
        } else
            SendGuildMember(other, newMember);
    });
    AnnounceToGuildAndInviter(guild, inviter,
                              newMember.displayName +
                                  (rank == GUILD_LEADER ? u" founded the guild." : u" joined the guild."));
}

// Save data of an account: sends no further invitations.
static constexpr char SAVE_KEY_DECLINED_INVITE[] = "declines guilds";

// Automatic invitations wait until the player's second map, because new players have enough to read.
static bool HasPlayedBefore(const GamePlayer & player) {
    return player.character->saveData.contains(SAVE_KEY_HAS_PLAYED);
}

static void InviteAutomatically(GamePlayer & player, GameGuild & guild, u32 rank, const char16_t * inviter) {
    const std::string account = GetAccountName(player);
    if (!guild.FindMember(account))
        AddMember(guild, account, player.character->name, rank, inviter).isAutomaticInvite = true;
}
static void InviteToFirstGuild(GamePlayer & player) {
    GameGuild * const firstGuild = FindFirstGuild();
    const bool hasDeclined = player.account && player.account->saveData.contains(SAVE_KEY_DECLINED_INVITE);
    if (!GetGuildRegistry().autoInvitedAccounts.insert(GetAccountName(player)).second) return;
    if (firstGuild && !FindGuild(player) && !hasDeclined)
        InviteAutomatically(player, *firstGuild, GUILD_INVITED, u"Halle Wick");
}
static void EndExpiredVisits() {
    for (GameGuild & guild : GetGuildRegistry().guilds)
        for (const GameGuildMember & member : std::vector(guild.members))
            if (member.rank == GUILD_GUEST && !member.account.empty() &&
                GetAge(member.joinTime) >= GUEST_DURATION)
                RemoveMember(guild, member.id);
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
    const u32 rank = GetRank(player);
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
        instanceKey.map == GAME_GUILD_HALL_MAP ? GetGuildRegistry().Find(instanceKey.district) : nullptr;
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
    if (HasPlayedBefore(player)) InviteToFirstGuild(player);
    SendGuildState(player);
    SendTextIfRankChanged(player);
    SendBanners(player);
    for (GameGuild & guild : GetGuildRegistry().guilds)
        if (GameGuildMember * const member = guild.FindMember(GetAccountName(player))) {
            UpdateMemberName(*member, player);
            if (member->rank < GUILD_MEMBER && (!member->isAutomaticInvite || HasPlayedBefore(player)))
                SendInvitation(player, guild, *member);
        }
}
// Notifies the guild, and those that have invited the player.
void GameGuildSendMemberStatus(const std::string & account) {
    for (GameGuild & guild : GetGuildRegistry().guilds)
        if (const GameGuildMember * const member = guild.FindMember(account)) BroadcastMember(guild, *member);
}
static void OnEnter(GamePlayer & player) {
    if (player.isBot) return;
    player.states.Get<Presence>().isPresent = true;
    GameGuildRenameMember(player);  // the player may have switched to another character of the account
}
// OnMapLoaded may have added the player to a guild.
static void OnWorldSent(GamePlayer & player) {
    if (!player.isBot) GameGuildSendMemberStatus(GetAccountName(player));
}
static void OnSave(GamePlayer & player) {
    GameGuild * const guild = FindGuild(player);
    GameGuildMember * const member = guild ? guild->FindMember(GetAccountName(player)) : nullptr;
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
    for (GameGuild & guild : GetGuildRegistry().guilds)
        if (GameGuildMember * const member = guild.FindMember(GetAccountName(player))) {
            UpdateMemberName(*member, player);
            BroadcastMember(guild, *member);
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
    if (FindGuild(player)) return VENDOR_NOT_FOR_SALE;
    if (GetGuildRegistry().Find(name)) return VENDOR_NAME_TAKEN;
    if (std::ranges::any_of(GetGuildRegistry().guilds, hasSameTag)) return VENDOR_TAG_TAKEN;
    if (!IsValidName(NAME_KIND_GUILD, name) || !IsValidName(NAME_KIND_TAG, tag)) return VENDOR_BAD_NAME;
    JoinGuild(player, GetGuildRegistry().Create(name, tag), GUILD_LEADER);
    return VENDOR_SUCCESS;
}

// A guild of bots offers an alliance, if it has not done so yet.
static void ProposeAlliance(GameGuild & guild) {
    const GameGuild * const botGuild = GetGuildRegistry().Find(GAME_BOT_GUILD);
    if (!botGuild || botGuild->allianceLeaderId == guild.allianceLeaderId ||
        guild.FindAllianceInvitation(botGuild->id))
        return;
    guild.allianceInvitations.push_back(
        {++GetGuildRegistry().lastEntryId, botGuild->id, GAME_BOT_GUILD_LEADER, TimeGetRealTime()});
    ForEachOnlineMember(
        guild, [&](GamePlayer & member) { SendInvitation(member, guild.allianceInvitations.back()); });
}

// The guild hall comes with the first tabard. Then a guild of bots also offers an alliance.
u32 GameGuildSetTabard(GamePlayer & player, const GuildTabard & tabard) {
    GameGuild * const guild = FindGuild(player);
    if (GetRank(player) != GUILD_LEADER) return VENDOR_RANK_TOO_LOW;
    if (!ConstGuildIsDesignValid(tabard.pattern, tabard.variant, tabard.emblem)) return VENDOR_NOT_FOR_SALE;
    guild->tabard = tabard;
    if (guild->status < GUILD_STATUS_HALL) {
        guild->status = GUILD_STATUS_HALL;
        ProposeAlliance(*guild);
    }
    ForEachPlayer([&](GamePlayer & viewer) {
        SendGuild(viewer, *guild);
        GameSendTownOwners(viewer);
        SendBanners(viewer);
    });
    ForEachOnlineMember(*guild, [&](GamePlayer & member) {
        GameSendUpdate(*member.instance, CHAR_UPDATE_GUILD_TABARD, member.agentId, GAME_NO_OTHER, guild->id);
    });
    GameShowCape(player);  // the buyer may have hidden an earlier design
    return VENDOR_SUCCESS;
}

bool GameGuildCanChooseFaction(GamePlayer & player) {
    const GameGuild * const guild = FindGuild(player);
    return GetRank(player) == GUILD_LEADER && guild->allianceLeaderId == guild->id &&
           guild->faction == GUILD_NO_FACTION;
}
void GameGuildChooseFaction(GamePlayer & player, u32 faction) {
    if (!GameGuildCanChooseFaction(player)) return;
    FindGuild(player)->faction = faction;
    BroadcastAlliances();
}
void GameGuildAddFactionPoints(GamePlayer & player, u32 points) {
    GameGuild * const guild = FindGuild(player);
    if (!guild) return;
    guild->factionPoints += points;
    BroadcastAlliances();
}

u32 * GameGetHiredServices(GamePlayer & player) {
    const GameGuild * const guild = FindGuild(player);
    return guild && guild->status >= GUILD_STATUS_HALL ? &GetGuildRegistry().hiredServices[guild->id]
                                                       : nullptr;
}

// --- requests

static void SendResult(GamePlayer & player, u32 transaction, u32 result) {
    player.Send(GuildResultMsg{.transaction = transaction,
                               .result = player.simulatedError ? player.simulatedError : result});
}

// tryChange: u32 (GameGuildMember & member), returns a GuildResult. To remove the member, it sets the rank to 0.
template <class TryChange>
static void ChangeMember(GamePlayer & player, u32 transaction, const char16_t * name, u32 minRank,
                         TryChange tryChange) {
    GameGuild * const guild = FindGuild(player);
    const u32 ownRank = GetRank(player);
    if (ownRank < minRank || player.simulatedError)
        return SendResult(player, transaction, GUILD_RESULT_RANK_TOO_LOW);
    const auto member = std::ranges::find_if(guild->members, [=](const GameGuildMember & candidate) {
        return !candidate.isAutomaticInvite && GameIsSameName(candidate.displayName, name);
    });
    if (member == guild->members.end()) return SendResult(player, transaction, GUILD_RESULT_NOT_A_MEMBER);
    const u32 oldRank = member->rank;
    const u32 result = oldRank >= ownRank ? u32{GUILD_RESULT_TARGET_RANK_TOO_HIGH} : tryChange(*member);
    if (!result && !member->rank) {
        const std::u16string removedMember = member->displayName;
        member->rank = oldRank;
        RemoveMember(*guild, member->id);  // so that the player is notified
        if (oldRank >= GUILD_MEMBER) AddHistoryEntry(*guild, removedMember + u" was removed from the guild.");
    } else if (!result) {
        SetRank(*guild, *member, member->rank);
    }
    SendResult(player, transaction, result);
}

static void OnDemote(GamePlayer & player, const GuildDemoteRequest & request) {
    ChangeMember(player, request.transaction, request.name, GUILD_LEADER,
                 [](GameGuildMember & member) -> u32 {
                     if (member.rank != GUILD_OFFICER) return GUILD_RESULT_RANK_LIMIT;
                     member.rank = GUILD_MEMBER;
                     return GUILD_RESULT_DONE;
                 });
}
static void OnPromote(GamePlayer & player, const GuildPromoteRequest & request) {
    ChangeMember(player, request.transaction, request.name, GUILD_OFFICER,
                 [](GameGuildMember & member) -> u32 {
                     if (member.rank != GUILD_MEMBER) return GUILD_RESULT_RANK_LIMIT;
                     member.rank = GUILD_OFFICER;
                     return GUILD_RESULT_DONE;
                 });
}
static void ExpelMember(GamePlayer & player, u32 transaction, const char16_t * name) {
    ChangeMember(player, transaction, name, GUILD_OFFICER, [&](GameGuildMember & member) -> u32 {
        const std::u16string text = player.character->name + u" has removed you from the guild.";
        if (member.rank >= GUILD_MEMBER)
            ForEachPlayerOfAccount(member.account, [&](GamePlayer & expelledPlayer) {
                GameSendSystemText(expelledPlayer, text);
            });
        return member.rank = 0;  // ChangeMember then removes the member
    });
}
static void OnKick(GamePlayer & player, const GuildKickRequest & request) {
    ExpelMember(player, request.transaction, request.name);
}
static void OnCancelMemberInvite(GamePlayer & player, const GuildCancelMemberInviteRequest & request) {
    ExpelMember(player, request.transaction, request.name);
}
static void OnSetLeader(GamePlayer & player, const GuildSetLeaderRequest & request) {
    ChangeMember(player, request.transaction, request.name, GUILD_LEADER,
                 [&](GameGuildMember & member) -> u32 {
                     GameGuild & guild = *FindGuild(player);
                     if (member.rank < GUILD_MEMBER) return GUILD_RESULT_TARGET_RANK_TOO_HIGH;
                     SetRank(guild, *guild.FindLeader(), GUILD_OFFICER);
                     member.rank = GUILD_LEADER;
                     AddHistoryEntry(guild, member.displayName + u" is the new guild leader.");
                     return GUILD_RESULT_DONE;
                 });
}

// --- invitations

struct Invitee {
    std::string account;  // empty for bots
    std::u16string name;
};
static Invitee FindInvitee(const GamePlayer & inviter, const char16_t * name) {
    if (PeerAccount * const account = inviter.peer ? inviter.peer->Accounts().FindOwner(name) : nullptr)
        return {account->email, account->FindCharacter(name)->name};
    const GamePlayer * const player = GetPeerGame()->FindPlayer(name);
    if (!player) return {};
    return {player->isBot ? "" : GetAccountName(*player), player->character->name};
}

GameGuild * GameGetPartyGuild(const GameParty & party) { return FindGuild(*party.players[0]); }
static u32 InvitePlayer(GamePlayer & player, GameGuild & guild, const char16_t * name, u32 rank) {
    const Invitee invited = FindInvitee(player, name);
    if (invited.name.empty()) return GUILD_RESULT_UNKNOWN_PLAYER;
    if (invited.account.empty()) return GUILD_RESULT_REFUSES_INVITES;
    const GameGuild * const currentGuild = GetGuildRegistry().FindByMember(invited.account);
    if (currentGuild == &guild) return GUILD_RESULT_ALREADY_MEMBER;
    if (currentGuild && rank != GUILD_GUEST) return GUILD_RESULT_IN_OTHER_GUILD;
    if (rank == GUILD_GUEST && guild.status < GUILD_STATUS_HALL) return GUILD_RESULT_TOO_SMALL;
    if (const GameGuildMember * const oldInvitation = guild.FindMember(invited.account)) {
        if (!oldInvitation->isAutomaticInvite && oldInvitation->rank >= rank)
            return GUILD_RESULT_ALREADY_INVITED;
        RemoveMember(guild, oldInvitation->id);
    }
    const GameGuildMember member =
        AddMember(guild, invited.account, invited.name, rank, player.character->name);
    BroadcastMember(guild, member);
    ForEachPlayerOfAccount(invited.account,
                           [&](GamePlayer & invitedPlayer) { SendInvitation(invitedPlayer, guild, member); });
    return GUILD_RESULT_DONE;
}

static bool HasAllies(const GameGuild & guild) {
    return std::ranges::any_of(GetGuildRegistry().guilds, [&](const GameGuild & other) {
        return other.allianceLeaderId == guild.id && other.id != guild.id;
    });
}
static u32 InviteGuild(GamePlayer & player, GameGuild & ownGuild, const char16_t * name) {
    GameGuild * const other = GetGuildRegistry().Find(name);
    if (!other) return GUILD_RESULT_UNKNOWN_GUILD;
    if (other->allianceLeaderId == ownGuild.allianceLeaderId) return GUILD_RESULT_ALLIED;
    if (GetRank(player) != GUILD_LEADER || ownGuild.allianceLeaderId != ownGuild.id)
        return GUILD_RESULT_RANK_TOO_LOW;
    if (other->FindAllianceInvitation(ownGuild.id)) return GUILD_RESULT_IN_OTHER_GUILD;
    if (other->allianceLeaderId != other->id || HasAllies(*other)) return GUILD_RESULT_IN_OTHER_ALLIANCE;
    if (other->status < GUILD_STATUS_TABARD) return GUILD_RESULT_TOO_SMALL;
    const GameGuildMember * const leader = other->FindLeader();
    if (!leader || leader->account.empty()) return GUILD_RESULT_NO_LEADER;
    other->allianceInvitations.push_back(
        {++GetGuildRegistry().lastEntryId, ownGuild.id, player.character->name, TimeGetRealTime()});
    ForEachOnlineMember(
        *other, [&](GamePlayer & member) { SendInvitation(member, other->allianceInvitations.back()); });
    BroadcastAlliances();
    return GUILD_RESULT_DONE;
}

static void OnInvite(GamePlayer & player, const GuildInviteRequest & request) {
    enum Kind : u32 {
        GUILD,
        MEMBER,
        GUEST
    };
    constexpr u32 GUILD_INVITE_PRICE = 1000, PLAYER_INVITE_PRICE = 100;
    const u32 gold = GameGetInventory(player).gold,
              price = request.kind == GUILD ? GUILD_INVITE_PRICE : PLAYER_INVITE_PRICE;
    GameGuild * const guild = FindGuild(player);
    if (GetRank(player) < GUILD_OFFICER || player.simulatedError || request.kind > GUEST)
        return SendResult(player, request.transaction, GUILD_RESULT_RANK_TOO_LOW);
    if (gold < price) return SendResult(player, request.transaction, GUILD_RESULT_NOT_ENOUGH_GOLD);
    const u32 result =
        request.kind == GUILD
            ? InviteGuild(player, *guild, request.name)
            : InvitePlayer(player, *guild, request.name, request.kind == GUEST ? GUILD_GUEST : GUILD_INVITED);
    if (!result) GameSetGold(player, gold - price);
    SendResult(player, request.transaction, result);
}

// --- replies

static void RemoveAllianceInvitation(GameGuild & guild, u32 id) {
    if (std::erase_if(guild.allianceInvitations,
                      [=](const GameAllianceInvitation & invitation) { return invitation.id == id; }))
        ForEachOnlineMember(
            guild, [=](GamePlayer & member) { member.Send(GuildInvitationRemovedMsg{.index = id}); });
}

// A guild that leads an alliance brings its allies along.
static void JoinAlliance(GameGuild & guild, u32 leaderId, const std::u16string & inviter) {
    const u64 now = TimeGetRealTime();
    for (GameGuild & other : GetGuildRegistry().guilds) {
        if (other.id == leaderId && !other.allianceTime) other.allianceTime = now;
        if (other.id != guild.id && other.allianceLeaderId != guild.id) continue;
        other.allianceLeaderId = leaderId;
        other.allianceTime = now;
    }
    const std::u16string newsText = guild.name + u" joined the alliance.";
    for (GameGuild & other : GetGuildRegistry().guilds)
        if (other.allianceLeaderId == leaderId)
            other.id == leaderId ? AnnounceToGuildAndInviter(other, inviter, newsText)
                                 : AddHistoryEntry(other, newsText);
}

static u32 ReplyToGuildInvitation(GamePlayer & player, u32 invitationId, bool isAccepted) {
    const std::string account = GetAccountName(player);
    for (GameGuild & guild : GetGuildRegistry().guilds) {
        const GameGuildMember * const invited = guild.FindMember(account);
        if (!invited || invited->id != invitationId || invited->rank != GUILD_INVITED) continue;
        const std::u16string inviter = invited->inviter;
        if (isAccepted && FindGuild(player)) return GUILD_RESULT_IN_OTHER_GUILD;
        if (!isAccepted && invited->isAutomaticInvite && player.account)
            player.account->saveData[SAVE_KEY_DECLINED_INVITE] = "1";
        isAccepted ? JoinGuild(player, guild, GUILD_MEMBER, inviter)
                   : DeclineInvitation(guild, *invited, u" declined the guild's invitation.");
        return GUILD_RESULT_DONE;
    }
    return GUILD_RESULT_NO_INVITATION;
}
static u32 ReplyToAllianceInvitation(GamePlayer & player, GameGuild & ownGuild,
                                     const GameAllianceInvitation & invitation, bool isAccepted) {
    GameGuild * const invitingGuild = GetGuildRegistry().Find(invitation.guildId);
    if (GetRank(player) != GUILD_LEADER) return GUILD_RESULT_RANK_TOO_LOW;
    RemoveAllianceInvitation(ownGuild, invitation.id);
    // The inviting guild may have joined another alliance since.
    if (isAccepted && (!invitingGuild || invitingGuild->allianceLeaderId != invitingGuild->id))
        return GUILD_RESULT_UNKNOWN_GUILD;
    if (isAccepted) JoinAlliance(ownGuild, invitingGuild->id, invitation.inviter);
    if (!isAccepted && invitingGuild)
        AnnounceToGuildAndInviter(*invitingGuild, invitation.inviter,
                                  ownGuild.name + u" declined the alliance.");
    BroadcastAlliances();
    return GUILD_RESULT_DONE;
}
enum InvitationReply {
    DECLINE,
    ACCEPT
};
static void ReplyToInvitation(GamePlayer & player, u32 transaction, u32 invitationId, InvitationReply reply) {
    const bool isAccepted = reply == ACCEPT;
    GameGuild * const ownGuild = FindGuild(player);
    if (player.simulatedError) return SendResult(player, transaction, GUILD_RESULT_NO_INVITATION);
    for (const GameAllianceInvitation & invitation :
         ownGuild ? std::vector(ownGuild->allianceInvitations) : std::vector<GameAllianceInvitation>())
        if (invitation.id == invitationId)
            return SendResult(player, transaction,
                              ReplyToAllianceInvitation(player, *ownGuild, invitation, isAccepted));
    SendResult(player, transaction, ReplyToGuildInvitation(player, invitationId, isAccepted));
}
static void OnAccept(GamePlayer & player, const GuildAcceptRequest & request) {
    ReplyToInvitation(player, request.transaction, request.index, ACCEPT);
}
static void OnDecline(GamePlayer & player, const GuildDeclineRequest & request) {
    ReplyToInvitation(player, request.transaction, request.index, DECLINE);
}

// --- leaving

static void LeaveAlliance(GameGuild & guild, const char16_t * newsText = u" left the alliance.") {
    for (GameGuild & other : GetGuildRegistry().guilds)
        if (guild.allianceLeaderId != guild.id && other.allianceLeaderId == guild.allianceLeaderId)
            AddHistoryEntry(other, guild.name + newsText);
    guild.allianceLeaderId = guild.id;
    guild.allianceTime = 0;
    BroadcastAlliances();
}
static void DisbandGuild(GameGuild & guild) {
    const u32 id = guild.id;
    for (const GameGuildMember & invited : std::vector(guild.members)) RemoveMember(guild, invited.id);
    for (GameGuild & other : GetGuildRegistry().guilds)
        if (const GameAllianceInvitation * const invitation = other.FindAllianceInvitation(id))
            RemoveAllianceInvitation(other, invitation->id);
    guild.allianceInvitations.clear();
    LeaveAlliance(guild);  // while clients still know the guild
    GetGuildRegistry().guilds.remove_if([=](const GameGuild & candidate) { return candidate.id == id; });
    GetGuildRegistry().hiredServices.erase(id);
    BroadcastAlliances();
}
static void OnRemoveGuild(GamePlayer & player, const GuildRemoveGuildRequest & request) {
    GameGuild * const ownGuild = FindGuild(player);
    GameGuild * const other = GetGuildRegistry().Find(request.guild);
    if (GetRank(player) != GUILD_LEADER || ownGuild->allianceLeaderId != ownGuild->id ||
        player.simulatedError)
        return SendResult(player, request.transaction, GUILD_RESULT_RANK_TOO_LOW);
    const bool isAlly = other && other != ownGuild && other->allianceLeaderId == ownGuild->id;
    if (isAlly) {
        LeaveAlliance(*other, u" was removed from the alliance.");
        ForEachOnlineMember(*other, [&](GamePlayer & member) {
            GameSendSystemText(member, ownGuild->name + u" removed your guild from the alliance.");
        });
    }
    SendResult(player, request.transaction, isAlly ? GUILD_RESULT_DONE : GUILD_RESULT_ALLIED);
}
static void OnLeaveAlliance(GamePlayer & player, const GuildLeaveAllianceRequest & request) {
    GameGuild * const ownGuild = FindGuild(player);
    if (GetRank(player) != GUILD_LEADER || ownGuild->allianceLeaderId == ownGuild->id ||
        player.simulatedError)
        return SendResult(player, request.transaction, GUILD_RESULT_IS_LEADER);
    LeaveAlliance(*ownGuild);
    SendResult(player, request.transaction, GUILD_RESULT_DONE);
}
static void OnCancelInvite(GamePlayer & player, const GuildCancelInviteRequest & request) {
    // Invited players are members without a rank. Kind 0 is a guild.
    if (request.kind) return ExpelMember(player, request.transaction, request.name);
    GameGuild * const ownGuild = FindGuild(player);
    GameGuild * const other = GetGuildRegistry().Find(request.name);
    if (GetRank(player) < GUILD_OFFICER || player.simulatedError)
        return SendResult(player, request.transaction, GUILD_RESULT_RANK_TOO_LOW);
    const GameAllianceInvitation * const invitation =
        other ? other->FindAllianceInvitation(ownGuild->allianceLeaderId) : nullptr;
    if (!invitation) return SendResult(player, request.transaction, GUILD_RESULT_NO_INVITATION);
    RemoveAllianceInvitation(*other, invitation->id);
    BroadcastAlliances();
    SendResult(player, request.transaction, GUILD_RESULT_DONE);
}

// The guild is disbanded with its last member.
static void OnLeaveGuild(GamePlayer & player, const GuildLeaveRequest & request) {
    GameGuild * const guild = FindGuild(player);
    if (!guild || player.simulatedError)
        return SendResult(player, request.transaction, GUILD_RESULT_NOT_A_MEMBER);
    const auto isFullMember = [](const GameGuildMember & member) { return member.rank >= GUILD_MEMBER; };
    const bool isLast = std::ranges::count_if(guild->members, isFullMember) == 1;
    if (isLast && HasAllies(*guild)) return SendResult(player, request.transaction, GUILD_RESULT_HAS_ALLIES);
    if (!isLast && GetRank(player) == GUILD_LEADER)
        return SendResult(player, request.transaction, GUILD_RESULT_IS_LEADER);
    const std::u16string name = player.character->name;
    SendResult(player, request.transaction, GUILD_RESULT_DONE);
    RemoveMember(*guild, guild->FindMember(GetAccountName(player))->id);
    isLast ? DisbandGuild(*guild) : AddHistoryEntry(*guild, name + u" left the guild.");
}

static void OnSetMotd(GamePlayer & player, const GuildSetMotdRequest & request) {
    if (GetRank(player) < GUILD_OFFICER || player.simulatedError)
        return SendResult(player, request.transaction, GUILD_RESULT_RANK_TOO_LOW);
    GameGuild & guild = *FindGuild(player);
    guild.motd = request.text;
    guild.motdAuthor = player.character->name;
    SendMessageOfTheDay(player, guild);
    ForEachOnlineMember(guild, [&](GamePlayer & member) {
        if (&member != &player) SendMessageOfTheDay(member, guild);
    });
}

// --- commands

static void RunRankCommand(GamePlayer & player, const std::string & arguments) {
    const u32 rank = static_cast<u32>(std::strtoul(arguments.c_str(), nullptr, 10));
    GameGuild * const firstGuild = FindFirstGuild();
    if (arguments.empty())
        return GameSendSystemText(player, "To join the Lamplighters, type /rank 3 (member), 4 (officer) or 5 "
                                          "(leader). To leave them, type /rank 0");
    if (GetRank(player) == GUILD_LEADER && FindGuild(player) != firstGuild)
        return GameSendSystemText(
            player, "You lead a guild of your own. Make another member the leader or disband it first.");
    GameGuildMember * const leader = firstGuild ? firstGuild->FindLeader() : nullptr;
    const bool isLedByOther = leader && !leader->account.empty() && leader->account != GetAccountName(player);
    if (!firstGuild || rank >= GUILD_RANKS || (rank == GUILD_LEADER && isLedByOther)) return;
    if (rank == GUILD_LEADER && leader) SetRank(*firstGuild, *leader, GUILD_OFFICER);
    if (GameGuild * const guild = FindGuild(player); guild && (guild != firstGuild || rank < GUILD_MEMBER)) {
        RemoveMember(*guild, guild->FindMember(GetAccountName(player))->id);
        const auto isFullMember = [](const GameGuildMember & member) { return member.rank >= GUILD_MEMBER; };
        if (guild != firstGuild && std::ranges::none_of(guild->members, isFullMember)) DisbandGuild(*guild);
    }
    if (rank >= GUILD_MEMBER) {
        const bool isNewMember = !FindGuild(player);
        if (isNewMember) JoinGuild(player, *firstGuild, GUILD_MEMBER);
        if (!isNewMember || rank != GUILD_MEMBER)
            SetRank(*firstGuild, *firstGuild->FindMember(GetAccountName(player)), rank);
    }
    // A bot leads again when the player has resigned.
    if (GameGuildMember * const successor = firstGuild->FindHighestMember();
        successor && successor->rank != GUILD_LEADER)
        SetRank(*firstGuild, *successor, GUILD_LEADER);
}
static void RunInvitationsCommand(GamePlayer & player, const std::string &) {
    const auto invite = [&](GameGuild * guild, u32 rank, const char16_t * inviter) {
        if (!guild) return;
        InviteAutomatically(player, *guild, rank, inviter);
        SendInvitation(player, *guild, *guild->FindMember(GetAccountName(player)));
    };
    invite(GetGuildRegistry().Find(GAME_BOT_GUILD), GUILD_GUEST, GAME_BOT_GUILD_LEADER);
    if (GameGuild * const ownGuild = FindGuild(player))
        ProposeAlliance(*ownGuild);
    else
        invite(FindFirstGuild(), GUILD_INVITED, u"Halle Wick");
}
static void RunHallCommand(GamePlayer & player, const std::string & argument) {
    GameGuild * const guild = FindGuild(player);
    if (!guild) return;
    guild->status = argument == "0" ? GUILD_STATUS_TABARD : GUILD_STATUS_HALL;
    SendGuild(player, *guild);
}
static void RunComradeCommand(GamePlayer & player, const std::string &) {
    GameGuild * const firstGuild = FindFirstGuild();
    if (!firstGuild || FindGuild(player) != firstGuild) return;
    const auto member = std::ranges::find(firstGuild->members, u"Oswin Tarr", &GameGuildMember::displayName);
    if (member == firstGuild->members.end()) return;
    member->status = member->status == FRIEND_OFFLINE ? FRIEND_ONLINE : FRIEND_OFFLINE;
    member->lastSeenTime = TimeGetRealTime();
    SendGuildMember(player, *member);
}

static const GameHandler HANDLERS[] = {
    GameHandles<OnDemote>(),        GameHandles<OnSetLeader>(), GameHandles<OnInvite>(),
    GameHandles<OnAccept>(),        GameHandles<OnDecline>(),   GameHandles<OnCancelMemberInvite>(),
    GameHandles<OnRemoveGuild>(),   GameHandles<OnKick>(),      GameHandles<OnLeaveGuild>(),
    GameHandles<OnLeaveAlliance>(), GameHandles<OnPromote>(),   GameHandles<OnSetMotd>(),
    GameHandles<OnCancelInvite>()};
static const GameCommand COMMANDS[] = {
    {"rank",
     "RANK: moves you to the Lamplighters, as a member (3), an officer (4) or their leader (5); 0: leaves "
     "them",
     RunRankCommand},
    {"invitations", "invites you to visit a guild, and your own guild to an alliance", RunInvitationsCommand},
    {"hall", "gives your guild a hall; 0: removes it", RunHallCommand},
    {"comrade", "logs a member of the Lamplighters in or out", RunComradeCommand}};
const PeerTopic PEER_GLDCLI = {.handlers = HANDLERS,
                               .commands = COMMANDS,
                               .onEnter = OnEnter,
                               .onMapLoaded = OnMapLoaded,
                               .onWorldSent = OnWorldSent,
                               .onAgentSent = SendPlayerTabard,
                               .onSave = OnSave,
                               .onLeave = OnLeave};
