// Requests to guilds and alliances.
#include "base/rtl/time.h"
#include "qv/guild/gldcli.h"
#include "qv/state/msg/gldcli.h"
#include "sandbox/peer/game/guild/gameguildint.h"
#include "sandbox/peer/game/item/gameitems.h"
#include "sandbox/peer/server/peer.h"
#include <algorithm>
#include <cstring>

static void SendResult(GamePlayer & player, u32 transaction, u32 result) {
    player.Send(GuildResultMsg{.transaction = transaction,
                               .result = player.simulatedError ? player.simulatedError : result});
}

// tryChange: u32 (GameGuildMember & member), returns a GuildResult. To remove the member, it sets the rank to 0.
template <class TryChange>
static void ChangeMember(GamePlayer & player, u32 transaction, const char16_t * name, u32 minRank,
                         TryChange tryChange) {
    GameGuild * const guild = GameFindGuild(player);
    const u32 ownRank = GameGetGuildRank(player);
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
        GameRemoveGuildMember(*guild, member->id);  // so that the player is notified
        if (oldRank >= GUILD_MEMBER)
            GameAddGuildHistory(*guild, removedMember + u" was removed from the guild.");
    } else if (!result) {
        GameSetGuildRank(*guild, *member, member->rank);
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
            GameForEachPlayerOfAccount(member.account, [&](GamePlayer & expelledPlayer) {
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
                     GameGuild & guild = *GameFindGuild(player);
                     if (member.rank < GUILD_MEMBER) return GUILD_RESULT_TARGET_RANK_TOO_HIGH;
                     GameSetGuildRank(guild, *guild.FindLeader(), GUILD_OFFICER);
                     member.rank = GUILD_LEADER;
                     GameAddGuildHistory(guild, member.displayName + u" is the new guild leader.");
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
    return {player->isBot ? "" : GameGetAccountName(*player), player->character->name};
}
static u32 InvitePlayer(GamePlayer & player, GameGuild & guild, const char16_t * name, u32 rank) {
    const Invitee invited = FindInvitee(player, name);
    if (invited.name.empty()) return GUILD_RESULT_UNKNOWN_PLAYER;
    if (invited.account.empty()) return GUILD_RESULT_REFUSES_INVITES;
    const GameGuild * const currentGuild = GameGetGuildRegistry().FindByMember(invited.account);
    if (currentGuild == &guild) return GUILD_RESULT_ALREADY_MEMBER;
    if (currentGuild && rank != GUILD_GUEST) return GUILD_RESULT_IN_OTHER_GUILD;
    if (rank == GUILD_GUEST && guild.status < GUILD_STATUS_HALL) return GUILD_RESULT_TOO_SMALL;
    if (const GameGuildMember * const oldInvitation = guild.FindMember(invited.account)) {
        if (!oldInvitation->isAutomaticInvite && oldInvitation->rank >= rank)
            return GUILD_RESULT_ALREADY_INVITED;
        GameRemoveGuildMember(guild, oldInvitation->id);
    }
    const GameGuildMember member =
        GameAddGuildMember(guild, invited.account, invited.name, rank, player.character->name);
    GameBroadcastGuildMember(guild, member);
    GameForEachPlayerOfAccount(invited.account, [&](GamePlayer & invitedPlayer) {
        GameSendGuildInvitation(invitedPlayer, guild, member);
    });
    return GUILD_RESULT_DONE;
}

static bool HasAllies(const GameGuild & guild) {
    return std::ranges::any_of(GameGetGuildRegistry().guilds, [&](const GameGuild & other) {
        return other.allianceLeaderId == guild.id && other.id != guild.id;
    });
}
static u32 InviteGuild(GamePlayer & player, GameGuild & ownGuild, const char16_t * name) {
    GameGuild * const other = GameGetGuildRegistry().Find(name);
    if (!other) return GUILD_RESULT_UNKNOWN_GUILD;
    if (other->allianceLeaderId == ownGuild.allianceLeaderId) return GUILD_RESULT_ALLIED;
    if (GameGetGuildRank(player) != GUILD_LEADER || ownGuild.allianceLeaderId != ownGuild.id)
        return GUILD_RESULT_RANK_TOO_LOW;
    if (other->FindAllianceInvitation(ownGuild.id)) return GUILD_RESULT_IN_OTHER_GUILD;
    if (other->allianceLeaderId != other->id || HasAllies(*other)) return GUILD_RESULT_IN_OTHER_ALLIANCE;
    if (other->status < GUILD_STATUS_TABARD) return GUILD_RESULT_TOO_SMALL;
    const GameGuildMember * const leader = other->FindLeader();
    if (!leader || leader->account.empty()) return GUILD_RESULT_NO_LEADER;
    other->allianceInvitations.push_back(
        {++GameGetGuildRegistry().lastEntryId, ownGuild.id, player.character->name, TimeGetRealTime()});
    GameForEachOnlineMember(*other, [&](GamePlayer & member) {
        GameSendGuildInvitation(member, other->allianceInvitations.back());
    });
    GameBroadcastAlliances();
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
    GameGuild * const guild = GameFindGuild(player);
    if (GameGetGuildRank(player) < GUILD_OFFICER || player.simulatedError || request.kind > GUEST)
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
        GameForEachOnlineMember(
            guild, [=](GamePlayer & member) { member.Send(GuildInvitationRemovedMsg{.index = id}); });
}

// A guild that leads an alliance brings its allies along.
static void JoinAlliance(GameGuild & guild, u32 leaderId, const std::u16string & inviter) {
    const u64 now = TimeGetRealTime();
    for (GameGuild & other : GameGetGuildRegistry().guilds) {
        if (other.id == leaderId && !other.allianceTime) other.allianceTime = now;
        if (other.id != guild.id && other.allianceLeaderId != guild.id) continue;
        other.allianceLeaderId = leaderId;
        other.allianceTime = now;
    }
    const std::u16string newsText = guild.name + u" joined the alliance.";
    for (GameGuild & other : GameGetGuildRegistry().guilds)
        if (other.allianceLeaderId == leaderId)
            other.id == leaderId ? GameAnnounceToGuildAndInviter(other, inviter, newsText)
                                 : GameAddGuildHistory(other, newsText);
}

static u32 ReplyToGuildInvitation(GamePlayer & player, u32 invitationId, bool isAccepted) {
    const std::string account = GameGetAccountName(player);
    for (GameGuild & guild : GameGetGuildRegistry().guilds) {
        const GameGuildMember * const invited = guild.FindMember(account);
        if (!invited || invited->id != invitationId || invited->rank != GUILD_INVITED) continue;
        const std::u16string inviter = invited->inviter;
        if (isAccepted && GameFindGuild(player)) return GUILD_RESULT_IN_OTHER_GUILD;
        if (!isAccepted && invited->isAutomaticInvite && player.account)
            player.account->saveData[SAVE_KEY_DECLINED_INVITE] = "1";
        isAccepted ? GameJoinGuild(player, guild, GUILD_MEMBER, inviter)
                   : GameDeclineGuildInvitation(guild, *invited, u" declined the guild's invitation.");
        return GUILD_RESULT_DONE;
    }
    return GUILD_RESULT_NO_INVITATION;
}
static u32 ReplyToAllianceInvitation(GamePlayer & player, GameGuild & ownGuild,
                                     const GameAllianceInvitation & invitation, bool isAccepted) {
    GameGuild * const invitingGuild = GameGetGuildRegistry().Find(invitation.guildId);
    if (GameGetGuildRank(player) != GUILD_LEADER) return GUILD_RESULT_RANK_TOO_LOW;
    RemoveAllianceInvitation(ownGuild, invitation.id);
    // The inviting guild may have joined another alliance since.
    if (isAccepted && (!invitingGuild || invitingGuild->allianceLeaderId != invitingGuild->id))
        return GUILD_RESULT_UNKNOWN_GUILD;
    if (isAccepted) JoinAlliance(ownGuild, invitingGuild->id, invitation.inviter);
    if (!isAccepted && invitingGuild)
        GameAnnounceToGuildAndInviter(*invitingGuild, invitation.inviter,
                                      ownGuild.name + u" declined the alliance.");
    GameBroadcastAlliances();
    return GUILD_RESULT_DONE;
}
enum InvitationReply {
    DECLINE,
    ACCEPT
};
static void ReplyToInvitation(GamePlayer & player, u32 transaction, u32 invitationId, InvitationReply reply) {
    GameGuild * const ownGuild = GameFindGuild(player);
    if (player.simulatedError) return SendResult(player, transaction, GUILD_RESULT_NO_INVITATION);
    for (const GameAllianceInvitation & invitation :
         ownGuild ? std::vector(ownGuild->allianceInvitations) : std::vector<GameAllianceInvitation>())
        if (invitation.id == invitationId)
            return SendResult(player, transaction,
                              ReplyToAllianceInvitation(player, *ownGuild, invitation, reply == ACCEPT));
    SendResult(player, transaction, ReplyToGuildInvitation(player, invitationId, reply == ACCEPT));
}
static void OnAccept(GamePlayer & player, const GuildAcceptRequest & request) {
    ReplyToInvitation(player, request.transaction, request.index, ACCEPT);
}
static void OnDecline(GamePlayer & player, const GuildDeclineRequest & request) {
    ReplyToInvitation(player, request.transaction, request.index, DECLINE);
}

// --- leaving

static void LeaveAlliance(GameGuild & guild, const char16_t * newsText = u" left the alliance.") {
    for (GameGuild & other : GameGetGuildRegistry().guilds)
        if (guild.allianceLeaderId != guild.id && other.allianceLeaderId == guild.allianceLeaderId)
            GameAddGuildHistory(other, guild.name + newsText);
    guild.allianceLeaderId = guild.id;
    guild.allianceTime = 0;
    GameBroadcastAlliances();
}
static void DisbandGuild(GameGuild & guild) {
    const u32 id = guild.id;
    for (const GameGuildMember & invited : std::vector(guild.members))
        GameRemoveGuildMember(guild, invited.id);
    for (GameGuild & other : GameGetGuildRegistry().guilds)
        if (const GameAllianceInvitation * const invitation = other.FindAllianceInvitation(id))
            RemoveAllianceInvitation(other, invitation->id);
    guild.allianceInvitations.clear();
    LeaveAlliance(guild);  // while clients still know the guild
    GameGetGuildRegistry().guilds.remove_if([=](const GameGuild & candidate) { return candidate.id == id; });
    GameGetGuildRegistry().hiredServices.erase(id);
    GameBroadcastAlliances();
}
static void OnRemoveGuild(GamePlayer & player, const GuildRemoveGuildRequest & request) {
    GameGuild * const ownGuild = GameFindGuild(player);
    GameGuild * const other = GameGetGuildRegistry().Find(request.guild);
    if (GameGetGuildRank(player) != GUILD_LEADER || ownGuild->allianceLeaderId != ownGuild->id ||
        player.simulatedError)
        return SendResult(player, request.transaction, GUILD_RESULT_RANK_TOO_LOW);
    const bool isAlly = other && other != ownGuild && other->allianceLeaderId == ownGuild->id;
    if (isAlly) {
        LeaveAlliance(*other, u" was removed from the alliance.");
        GameForEachOnlineMember(*other, [&](GamePlayer & member) {
            GameSendSystemText(member, ownGuild->name + u" removed your guild from the alliance.");
        });
    }
    SendResult(player, request.transaction, isAlly ? GUILD_RESULT_DONE : GUILD_RESULT_ALLIED);
}
static void OnLeaveAlliance(GamePlayer & player, const GuildLeaveAllianceRequest & request) {
    GameGuild * const ownGuild = GameFindGuild(player);
    if (GameGetGuildRank(player) != GUILD_LEADER || ownGuild->allianceLeaderId == ownGuild->id ||
        player.simulatedError)
        return SendResult(player, request.transaction, GUILD_RESULT_IS_LEADER);
    LeaveAlliance(*ownGuild);
    SendResult(player, request.transaction, GUILD_RESULT_DONE);
}
static void OnCancelInvite(GamePlayer & player, const GuildCancelInviteRequest & request) {
    // Invited players are members without a rank. Kind 0 is a guild.
    if (request.kind) return ExpelMember(player, request.transaction, request.name);
    GameGuild * const ownGuild = GameFindGuild(player);
    GameGuild * const other = GameGetGuildRegistry().Find(request.name);
    if (GameGetGuildRank(player) < GUILD_OFFICER || player.simulatedError)
        return SendResult(player, request.transaction, GUILD_RESULT_RANK_TOO_LOW);
    const GameAllianceInvitation * const invitation =
        other ? other->FindAllianceInvitation(ownGuild->allianceLeaderId) : nullptr;
    if (!invitation) return SendResult(player, request.transaction, GUILD_RESULT_NO_INVITATION);
    RemoveAllianceInvitation(*other, invitation->id);
    GameBroadcastAlliances();
    SendResult(player, request.transaction, GUILD_RESULT_DONE);
}

// The guild is disbanded with its last member.
static void OnLeaveGuild(GamePlayer & player, const GuildLeaveRequest & request) {
    GameGuild * const guild = GameFindGuild(player);
    if (!guild || player.simulatedError)
        return SendResult(player, request.transaction, GUILD_RESULT_NOT_A_MEMBER);
    const auto isFullMember = [](const GameGuildMember & member) { return member.rank >= GUILD_MEMBER; };
    const bool isLast = std::ranges::count_if(guild->members, isFullMember) == 1;
    if (isLast && HasAllies(*guild)) return SendResult(player, request.transaction, GUILD_RESULT_HAS_ALLIES);
    if (!isLast && GameGetGuildRank(player) == GUILD_LEADER)
        return SendResult(player, request.transaction, GUILD_RESULT_IS_LEADER);
    SendResult(player, request.transaction, GUILD_RESULT_DONE);
    GameRemoveGuildMember(*guild, guild->FindMember(GameGetAccountName(player))->id);
    if (isLast) return DisbandGuild(*guild);
    const std::u16string text = player.character->name + u" left the guild.";
    GameAddGuildHistory(*guild, text);
    if (const GameGuildMember * const leader = guild->FindLeader())
        GameForEachPlayerOfAccount(leader->account,
                                   [&](GamePlayer & recipient) { GameSendSystemText(recipient, text); });
}

static void OnSetMotd(GamePlayer & player, const GuildSetMotdRequest & request) {
    if (GameGetGuildRank(player) < GUILD_OFFICER || player.simulatedError)
        return SendResult(player, request.transaction, GUILD_RESULT_RANK_TOO_LOW);
    GameGuild & guild = *GameFindGuild(player);
    guild.motd = request.text;
    guild.motdAuthor = player.character->name;
    GameSendMessageOfTheDay(player, guild);
    GameForEachOnlineMember(guild, [&](GamePlayer & member) {
        if (&member != &player) GameSendMessageOfTheDay(member, guild);
    });
}

void GameRunRankCommand(GamePlayer & player, const std::string & arguments) {
    const u32 rank = static_cast<u32>(std::strtoul(arguments.c_str(), nullptr, 10));
    GameGuild * const firstGuild = GameFindFirstGuild();
    if (arguments.empty())
        return GameSendSystemText(player, "To join the Lamplighters, type /rank 3 (member), 4 (officer) or 5 "
                                          "(leader). To leave them, type /rank 0");
    if (GameGetGuildRank(player) == GUILD_LEADER && GameFindGuild(player) != firstGuild)
        return GameSendSystemText(
            player, "You lead a guild of your own. Make another member the leader or disband it first.");
    GameGuildMember * const leader = firstGuild ? firstGuild->FindLeader() : nullptr;
    const bool isLedByOther =
        leader && !leader->account.empty() && leader->account != GameGetAccountName(player);
    if (!firstGuild || rank >= GUILD_RANKS || (rank == GUILD_LEADER && isLedByOther)) return;
    if (rank == GUILD_LEADER && leader) GameSetGuildRank(*firstGuild, *leader, GUILD_OFFICER);
    if (GameGuild * const guild = GameFindGuild(player);
        guild && (guild != firstGuild || rank < GUILD_MEMBER)) {
        GameRemoveGuildMember(*guild, guild->FindMember(GameGetAccountName(player))->id);
        const auto isFullMember = [](const GameGuildMember & member) { return member.rank >= GUILD_MEMBER; };
        if (guild != firstGuild && std::ranges::none_of(guild->members, isFullMember)) DisbandGuild(*guild);
    }
    if (rank >= GUILD_MEMBER) {
        const bool isNewMember = !GameFindGuild(player);
        if (isNewMember) GameJoinGuild(player, *firstGuild, GUILD_MEMBER);
        if (!isNewMember || rank != GUILD_MEMBER)
            GameSetGuildRank(*firstGuild, *firstGuild->FindMember(GameGetAccountName(player)), rank);
    }
    // A bot leads again when the player has resigned.
    if (GameGuildMember * const successor = firstGuild->FindHighestMember();
        successor && successor->rank != GUILD_LEADER)
        GameSetGuildRank(*firstGuild, *successor, GUILD_LEADER);
}

static const GameHandler HANDLERS[] = {
    GameHandles<OnDemote>(),        GameHandles<OnSetLeader>(), GameHandles<OnInvite>(),
    GameHandles<OnAccept>(),        GameHandles<OnDecline>(),   GameHandles<OnCancelMemberInvite>(),
    GameHandles<OnRemoveGuild>(),   GameHandles<OnKick>(),      GameHandles<OnLeaveGuild>(),
    GameHandles<OnLeaveAlliance>(), GameHandles<OnPromote>(),   GameHandles<OnSetMotd>(),
    GameHandles<OnCancelInvite>()};
const PeerTopic PEER_GUILDREQUESTS = {.handlers = HANDLERS};
