// gameguildint.h - what gameguildmembers.cpp and gameguildrequests.cpp share.
#pragma once
#include "sandbox/peer/game/guild/gameguild.h"

GameGuildRegistry & GameGetGuildRegistry();
GameGuild * GameFindFirstGuild();  // null if all members have left it
std::string GameGetAccountName(const GamePlayer & player);
GameGuild * GameFindGuild(const GamePlayer & player);  // null if the player has none
u32 GameGetGuildRank(const GamePlayer & player);       // 0 if the player has none

template <class Visitor>  // void (GamePlayer & player)
void GameForEachPlayer(Visitor visit) {
    for (GameInstance & instance : GetPeerGame()->Instances())
        for (GamePlayer * player : instance.players)
            if (!player->isBot && player->hasLoadedMap) visit(*player);
}
template <class Visitor>
void GameForEachOnlineMember(const GameGuild & guild, Visitor visit) {
    GameForEachPlayer([&](GamePlayer & player) {
        if (GameFindGuild(player) == &guild) visit(player);
    });
}
template <class Visitor>
void GameForEachPlayerOfAccount(const std::string & account, Visitor visit) {  // usually one player
    GameForEachPlayer([&](GamePlayer & player) {
        if (GameGetAccountName(player) == account) visit(player);
    });
}

// --- messages

void GameBroadcastGuildMember(const GameGuild & guild, const GameGuildMember & member);
void GameSendMessageOfTheDay(GamePlayer & player, const GameGuild & guild);
void GameAddGuildHistory(GameGuild & guild, const std::u16string & text);
void GameBroadcastAlliances();  // call it after any change of an alliance
void GameSendGuildInvitation(GamePlayer & player, const GameGuild & invitingGuild,
                             const GameGuildMember & invited);
void GameSendGuildInvitation(GamePlayer & player, const GameAllianceInvitation & invitation);

// --- joining and leaving

GameGuildMember & GameAddGuildMember(GameGuild & guild, const std::string & account,
                                     const std::u16string & name, u32 rank,
                                     const std::u16string & inviter = {});
void GameJoinGuild(GamePlayer & player, GameGuild & guild, u32 rank, const std::u16string & inviter = {});
void GameRemoveGuildMember(GameGuild & guild, u32 memberId);  // or a player who was only invited
void GameSetGuildRank(const GameGuild & guild, GameGuildMember & member, u32 rank);
void GameDeclineGuildInvitation(GameGuild & guild, const GameGuildMember & invited, const char16_t * text);
void GameAnnounceToGuildAndInviter(GameGuild & guild, const std::u16string & inviter,
                                   const std::u16string & text);
// Save data of an account: sends no further invitations.
constexpr char SAVE_KEY_DECLINED_INVITE[] = "declines guilds";

void GameRunRankCommand(GamePlayer & player, const std::string & arguments);
