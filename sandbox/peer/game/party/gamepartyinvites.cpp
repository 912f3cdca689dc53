// Invitations to parties. In each town, two bots invite lone players, and leave them again after a minute. Another bot
// accepts every invitation.
#include "net/gamelib/gmterritory.h"
#include "qv/friend/friend.h"
#include "qv/state/msg/pycli.h"
#include "sandbox/peer/game/party/gamepartyint.h"
#include "sandbox/peer/game/people/gamepeople.h"
#include <algorithm>
#include <list>

constexpr GameLocalCharacter STRANGERS[] = {
#include <table/stranger.inc>
};
static_assert(GameHasCountPerTown(STRANGERS, STRANGER_COUNT));

static constexpr char SAVE_KEY_DECLINES_STRANGERS[] = "declines strangers";

static void SendInvite(const GameParty & party, u32 otherId, PartyInvite invite) {
    GameSendToParty(party, PartyInviteMsg{.party = otherId, .direction = invite});
}
void GameRemovePartyInvite(GameInstance & instance, u32 fromId, u32 toId) {
    if (!GameGetPartyRegistry(instance).invites.erase({fromId, toId})) return;
    const bool isInvitedBack = GameGetPartyRegistry(instance).invites.contains({toId, fromId});
    const auto notify = [&](u32 partyId, u32 otherId, PartyInvite invite) {
        const GameParty * const party = GameFindParty(instance, partyId);
        if (!party) return;
        GameSendToParty(*party, PartyInviteMsg{.party = otherId, .direction = invite, .isRemoved = true});
        if (!isInvitedBack) GameSendToParty(*party, PartyRemovedMsg{.party = otherId});
    };
    notify(fromId, toId, PARTY_INVITE_OUT);
    notify(toId, fromId, PARTY_INVITE_IN);
}
void GameRemoveStrangersInvite(const GameParty & party) {
    if (const GameParty * const strangersParty =
            GameGetParty(GameGetPartyRegistry(*party.instance).strangers[0].player))
        GameRemovePartyInvite(*party.instance, strangersParty->id, party.id);
}

static bool IsStranger(const GamePlayer & player) {
    return std::ranges::any_of(GameGetPartyRegistry(*player.instance).strangers,
                               [&](const GameBot & bot) { return &bot.player == &player; });
}
static constexpr char16_t STRANGERS_FAREWELL[] = u"We're expected elsewhere. Farewell, and mind the wolves!";
// Bots stay in town. The first stranger speaks for both.
void GameSayFarewell(const GameParty & party) {
    const auto firstStranger =
        std::ranges::find_if(party.players, [](const GamePlayer * player) { return IsStranger(*player); });
    if (firstStranger != party.players.end()) GameSayToTeam(**firstStranger, STRANGERS_FAREWELL);
    for (GamePlayer * player : party.players)
        if (player->isBot && !IsStranger(*player))
            GameSayToTeam(*player, u"Go without me. I have something to do here.");
}

static void SendDeclined(const GameParty & party, const GamePlayer & guest) {
    GameSendSystemText(*party.players[0], guest.character->name + u" has declined.");
}
static void SendPartyFull(const GameParty & party, const GamePlayer & guest) {
    GameSendSystemText(*party.players[0],
                       guest.character->name + u" wanted to join you, but your party is full.");
}
static void ReplyAsBot(GamePlayer & guest, u32 fromId, bool isAccepted) {
    constexpr u32 REPLY_DELAY_MS = 1000;
    GameRunAfter(*guest.instance, REPLY_DELAY_MS, [&guest, fromId, isAccepted] {
        GameParty * const party = GameGetParty(guest);
        GameParty * const invitingParty = GameFindParty(*guest.instance, fromId);
        if (!party || !invitingParty ||
            !GameGetPartyRegistry(*guest.instance).invites.contains({fromId, party->id}))
            return;
        GameRemovePartyInvite(*guest.instance, fromId, party->id);
        if (!isAccepted) return SendDeclined(*invitingParty, guest);
        if (GamePartyIsFull(*invitingParty, *guest.instance, party->CountPlayersAndHeroes()))
            return SendPartyFull(*invitingParty, guest);
        GamePartyMerge(*party, *invitingParty);
    });
}
static void InvitePlayer(GamePlayer & leader, GamePlayer & guest) {
    GameInstance & instance = *leader.instance;
    GameParty * const party = GameGetParty(leader);
    GameParty * const guestParty = GameGetParty(guest);
    if (!party || !guestParty || party == guestParty) return;
    if (!GameIsOutpost(instance.key.map))  // only clients in towns can accept invitations
        return GameShowPartyError(leader, u"You can only form a party in towns.");
    if (GamePartyIsFull(*party, instance, guestParty->CountPlayersAndHeroes()))
        return GameShowPartyError(leader, u"Not enough room in your party.");
    // Again, because the client may have ignored the first invitation.
    if (!GameGetPartyRegistry(instance).invites.insert({party->id, guestParty->id}).second)
        return SendInvite(*guestParty, party->id, PARTY_INVITE_IN);
    for (GamePlayer * player : party->players)
        if (GameGetPartyMember(*player).isSubscribed) GameSendPartyMembers(*player, *guestParty);
    for (GamePlayer * player : guestParty->players)
        if (GameGetPartyMember(*player).isSubscribed) GameSendPartyMembers(*player, *party);
    SendInvite(*party, guestParty->id, PARTY_INVITE_OUT);
    SendInvite(*guestParty, party->id, PARTY_INVITE_IN);
    GamePlayer & guestLeader = *guestParty->players[0];
    if (GameIsIgnored(guestLeader, leader)) return;  // the client ignores the invitation
    GameSendSystemText(guestLeader, leader.character->name + u" invites you to join their party.");
    if (!leader.isBot) GameRemoveStrangersInvite(*guestParty);
    if (guestLeader.isBot) ReplyAsBot(guestLeader, party->id, !IsStranger(guestLeader));
}

static void OnInvitePlayer(GamePlayer & player, const PartyInvitePlayer & request) {
    if (!GameFindLedParty(player)) return;
    for (GamePlayer * other : player.instance->players)
        if (other->id == request.player) return InvitePlayer(player, *other);
}
// Describes the district as the client's list of districts does.
static std::u16string DescribeDistrict(const GameInstanceKey & ownKey, const GameInstanceKey & otherKey) {
    const std::string number = std::to_string(otherKey.district);
    if (otherKey.territory == ownKey.territory && otherKey.language == ownKey.language)
        return u"District " + std::u16string(number.begin(), number.end());
    return otherKey.territory == TERRITORY_INTERNATIONAL ? u"the international district"
                                                         : u"a district of another language";
}
static void OnInviteByName(GamePlayer & player, const PartyInviteByName & request) {
    if (!GameFindLedParty(player)) return;
    // Search this instance first, because bots exist in several instances.
    for (GamePlayer * other : player.instance->players)
        if (GameIsSameName(request.name, other->character->name)) return InvitePlayer(player, *other);
    if (GameTryInviteHenchman(player, request.name)) return;
    const GamePlayer * const otherPlayer = GetPeerGame()->FindPlayer(request.name);
    const GameInstanceKey & ownKey = player.instance->key;
    if (otherPlayer && !otherPlayer->isBot && GameIsPublicOutpost(ownKey.map) &&
        otherPlayer->instance->key.map == ownKey.map && GameGetFriendStatus(*otherPlayer) != FRIEND_OFFLINE)
        return GameSendSystemText(player, otherPlayer->character->name + u" is in " +
                                              DescribeDistrict(ownKey, otherPlayer->instance->key) +
                                              u". Use the district list above your party to go there.");
    GameShowPartyError(player, (u"Nobody here is called " + std::u16string(request.name) + u".").c_str());
}
// The two strangers leave the player's party together.
static void RemoveStrangersFromParty(GameInstance & instance) {
    GamePlayer &firstStranger = GameGetPartyRegistry(instance).strangers[0].player,
               &secondStranger = GameGetPartyRegistry(instance).strangers[1].player;
    const GameParty * const party = GameGetParty(firstStranger);
    if (!party || party->players.size() <= STRANGER_COUNT) return;
    GameSayToTeam(firstStranger, STRANGERS_FAREWELL);
    GameMoveToParty(firstStranger, GameCreateParty(instance));
    if (GameGetParty(secondStranger) == party) GameMoveToParty(secondStranger, *GameGetParty(firstStranger));
}
static void OnAcceptInvite(GamePlayer & player, const PartyAcceptInvite & request) {
    GameParty * const ownParty = GameFindLedParty(player);
    GameParty * const otherParty = GameFindParty(*player.instance, request.party);
    if (!ownParty || !otherParty ||
        !GameGetPartyRegistry(*player.instance).invites.contains({request.party, ownParty->id}))
        return;
    GameRemovePartyInvite(*player.instance, request.party, ownParty->id);
    if (GamePartyIsFull(*otherParty, *player.instance, ownParty->CountPlayersAndHeroes())) {
        SendPartyFull(*otherParty, player);
        return GameShowPartyError(player, u"Not enough room in that party.");
    }
    constexpr u32 STRANGERS_STAY_MS = 60000;
    GameInstance & instance = *player.instance;
    GamePartyMerge(*ownParty, *otherParty);
    GamePlayer & firstStranger = GameGetPartyRegistry(instance).strangers[0].player;
    if (GameGetParty(firstStranger) != otherParty) return;
    GameSayToTeam(firstStranger, u"Good to meet you! We only have a minute, then we're expected elsewhere.");
    GameRunAfter(instance, STRANGERS_STAY_MS, [&instance] { RemoveStrangersFromParty(instance); });
}
static void DeclineInvite(GamePlayer & guest, u32 fromId) {
    const GameParty * const ownParty = GameGetParty(guest);
    const GameParty * const otherParty = GameFindParty(*guest.instance, fromId);
    if (!GameGetPartyRegistry(*guest.instance).invites.contains({fromId, ownParty->id})) return;
    GameRemovePartyInvite(*guest.instance, fromId, ownParty->id);
    if (otherParty) SendDeclined(*otherParty, guest);
}
static void OnDeclineInvite(GamePlayer & player, const PartyDeclineInvite & request) {
    if (!GameFindLedParty(player)) return;
    const GamePlayer & stranger = GameGetPartyRegistry(*player.instance).strangers[0].player;
    if (stranger.instance && GameGetParty(stranger)->id == request.party)
        player.character->saveData[SAVE_KEY_DECLINES_STRANGERS] = "1";
    DeclineInvite(player, request.party);
}
static void OnCancelInvite(GamePlayer & player, const PartyCancelInvite & request) {
    if (const GameParty * ownParty = GameFindLedParty(player))
        GameRemovePartyInvite(*player.instance, ownParty->id, request.party);
}

// --- strangers

std::u16string GameFindStrangerName(const std::u16string & name) {
    for (const GameLocalCharacter & stranger : STRANGERS)
        if (GameIsSameName(name, stranger.name)) return stranger.name;
    return u"";
}

void GameInviteLonePlayers(GameInstance & instance) {
    constexpr u32 HOLLOW_QUAY_DELAY_MS = 20000,
                  DEFAULT_DELAY_MS = 240000;  // travellers are left alone for a while
    const u32 delayMs = instance.key.map == HOLLOW_QUAY ? HOLLOW_QUAY_DELAY_MS : DEFAULT_DELAY_MS;
    GamePartyRegistry & registry = GameGetPartyRegistry(instance);
    auto & invitedCharacters = GameGetPartyGroups(*GetPeerGame()).charactersInvitedByStrangers;
    if (!GameIsPublicOutpost(instance.key.map)) return;
    if (!registry.strangers[0].player.instance) {
        GameBot * bot = registry.strangers;
        for (const u32 row : GameFindLocalCharacters(instance, STRANGERS))
            GameAddBot(instance, *bot++, STRANGERS[row].name, STRANGERS[row].MakeAppearance());
        GameMoveToParty(registry.strangers[1].player, *GameGetParty(registry.strangers[0].player));
        return;
    }
    for (GamePlayer * player : std::list<GamePlayer *>(instance.players)) {
        const GameParty * const party = GameGetParty(*player);
        const bool isInvited = party && std::ranges::any_of(registry.invites, [&](const auto & fromAndToId) {
                                   return fromAndToId.second == party->id;
                               });
        const bool isAlone = party && party->Size() == 1 && !player->isBot &&
                             GameGetPartyMember(*player).isSubscribed && !isInvited;
        if (!isAlone || invitedCharacters.contains(player->character->name) ||
            player->character->saveData.contains(SAVE_KEY_DECLINES_STRANGERS) ||
            GameGetWorld(instance).nowMs - GameGetPartyMember(*player).enteredMs < delayMs)
            continue;
        invitedCharacters.insert(player->character->name);
        InvitePlayer(registry.strangers[0].player, *player);
    }
}

void GameRunInviteCommand(GamePlayer & player, const std::string & name) {
    PartyInviteByName request = {};
    GameCopyText(request.name, std::u16string(name.begin(), name.end()).c_str());
    if (!name.empty()) return OnInviteByName(player, request);
    GameBot & stranger = GameGetPartyRegistry(*player.instance).strangers[0];
    if (stranger.player.instance) InvitePlayer(stranger.player, player);
}

static const GameHandler HANDLERS[] = {GameHandles<OnInvitePlayer>(), GameHandles<OnInviteByName>(),
                                       GameHandles<OnAcceptInvite>(), GameHandles<OnDeclineInvite>(),
                                       GameHandles<OnCancelInvite>()};
const PeerTopic PEER_PARTYINVITES = {.handlers = HANDLERS};
