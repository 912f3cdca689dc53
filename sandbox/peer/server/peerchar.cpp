// The login server's requests about characters, and travel into the game.
#include "base/rtl/str.h"
#include "net/gamelib/gmname.h"
#include "net/gamelib/gmterritory.h"
#include "qv/mission/mscli.h"
#include "sandbox/peer/game/chat/gamefriends.h"
#include "sandbox/peer/game/item/gameitems.h"
#include "sandbox/peer/server/peer.h"
#include "sandbox/peer/server/peerlogin.h"

void PeerSendCharacter(LoginSession & session, const PeerCharacter & character) {
    CharacterMsg msg = {
        .key = character.key, .deletion = character.deletionSeconds, .restriction = character.restriction};
    GameCopyText(msg.name, character.name.c_str());
    msg.summary.count = static_cast<u32>(character.summary.size());
    std::copy(character.summary.begin(), character.summary.end(), msg.summary.items);
    session.Send(msg);
}

static void OnDelete(LoginSession & session, const DeleteCharacterRequest & request) {
    constexpr u32 DELETION_DELAY_SECONDS = 3600;
    session.Reply(request, [&] {
        PeerCharacter * character = session.account->FindCharacter(request.name);
        if (!character) return NET_NAME_REFUSED;
        character->deletionSeconds = DELETION_DELAY_SECONDS;
        session.peer.Accounts().MarkChanged();
        return NET_SUCCESS;
    });
}

static void OnPlay(LoginSession & session, const PlayCharacterRequest & request) {
    session.Reply(request, [&]() -> u32 {
        PeerCharacter * character = session.account->FindCharacter(request.name);
        if (!character || character->deletionSeconds) return NET_NAME_REFUSED;
        if (!character->restriction) session.character = character;
        return character->restriction;
    });
}

u32 PeerNormalizeAndCheckName(Peer & peer, char16_t * name) {
    static constexpr const char16_t * RESERVED_NAMES[] = {u"Game Master", u"Server Message"};
    char16_t cleanName[CHARACTER_NAME_CHARS];
    u32 badPosition, modeCount;
    if (const u32 error = GmNameNormalize(name)) return error;
    const u8 * mode = GmNameGetModes(NAME_KIND_CHARACTER, TERRITORY_EUROPE, &modeCount);
    if (GmNameCheck(NAME_KIND_CHARACTER, *mode, name, cleanName, ArrayLength(cleanName), &badPosition))
        return NET_NAME_REFUSED;
    for (const char16_t * reserved : RESERVED_NAMES)
        if (!StrCmpI(name, reserved)) return NET_NAME_RESERVED;
    if (PeerAccount * const owner = peer.Accounts().FindOwner(name))
        PeerRemoveDeletedCharacters(peer, *owner);
    bool isTaken = peer.Accounts().FindOwner(name) != nullptr;
    peer.Game().Run([&] { isTaken |= !GameFindBotName(name, GAME_ALL_BOTS).empty(); });
    return isTaken ? NET_NAME_TAKEN : NET_SUCCESS;
}

static void OnRename(LoginSession & session, const RenameCharacterRequest & request) {
    constexpr u32 FEATURE_PAID_RENAMES = 89;  // a feature of the account
    session.Reply(request, [&]() -> u32 {
        char16_t name[CHARACTER_NAME_CHARS];
        PeerCharacter * character = session.account->FindCharacter(request.oldName);
        u32 & paidRenames = session.account->features[FEATURE_PAID_RENAMES];
        StrCopy(name, request.newName, ArrayLength(name));
        if (!character || character->deletionSeconds ||
            (request.isPaid ? !paidRenames : !character->restriction))
            return NET_NAME_REFUSED;
        if (const u32 error = PeerNormalizeAndCheckName(session.peer, name)) return error;
        PeerReplaceReusedName(session.peer, *session.account, name);
        paidRenames -= request.isPaid;
        session.peer.Game().Run([&] { GameRenameDropOwner(session.peer.Game(), character->name, name); });
        character->name = name;
        character->restriction = 0;
        session.peer.Accounts().MarkChanged();
        return NET_SUCCESS;
    });
}

static void OnSaveSummary(LoginSession & session, const SaveSummaryRequest & request) {
    session.Reply(request, [&] {
        PeerCharacter * character = session.account->FindCharacter(request.name);
        if (!character) return NET_NAME_REFUSED;
        character->summary.assign(request.summary.begin(), request.summary.end());
        session.peer.Accounts().MarkChanged();
        return NET_SUCCESS;
    });
}

static void OnGetDistrictCounts(LoginSession & session, const GetDistrictCountsRequest & request) {
    DistrictCountsMsg msg = {.transactionId = request.transactionId, .map = request.map, .key = request.key};
    msg.counts.count = DISTRICT_LANGUAGES;
    msg.result = session.Try([&] {
        for (const GameInstance & instance : session.peer.Game().Instances()) {
            // The client offers the districts from 1 to this count, for each language.
            const GameInstanceKey & instanceKey = instance.key;
            if (instanceKey.map != request.map || instanceKey.language >= DISTRICT_LANGUAGES) continue;
            u32 & count = msg.counts.items[instanceKey.language];
            count = std::max(count, instanceKey.district);
        }
        return NET_SUCCESS;
    });
    session.Send(msg);
}

static void OnTravel(LoginSession & session, const TravelRequest & request) {
    TravelMsg msg = {.transactionId = request.transactionId, .map = request.map};
    msg.result = session.Try([&]() -> u32 {
        GameInstanceKey instanceKey;
        if (request.gameType == MISSION_GAME_CREATION) {
            PeerAccount & account = *session.account;
            account.characterInCreation = {};
            account.characterInCreation.isPvp = request.data != 0;
            // Each account creates its characters in its own district.
            instanceKey = {.map = GAME_CREATION_MAP,
                           .district = account.key.bytes[0] + 256u * account.key.bytes[1]};
            const PeerTicket & ticket =
                session.peer.AddTicket(account, account.characterInCreation, instanceKey);
            msg.server = session.peer.GetAddress();
            msg.tokenA = ticket.tokenA;
            msg.tokenB = ticket.tokenB;
            msg.map = instanceKey.map;
            return NET_SUCCESS;
        }
        if (!session.character || session.character->deletionSeconds) return NET_NAME_REFUSED;
        if (const u32 error =
                session.peer.FindDestination(*session.account, *session.character, request, &instanceKey))
            return error;
        const PeerTicket & ticket = session.peer.AddTicket(*session.account, *session.character, instanceKey);
        msg.server = session.peer.GetAddress();
        msg.tokenA = ticket.tokenA;
        msg.tokenB = ticket.tokenB;
        msg.map = instanceKey.map;
        return NET_SUCCESS;
    });
    session.Send(msg);
}

static const LoginHandler HANDLERS[] = {
    PeerHandles<OnDelete>(),
    PeerHandles<OnPlay>(),
    PeerHandles<OnRename>(),
    PeerHandles<OnSaveSummary>(),
    PeerHandles<OnGetDistrictCounts>(),
    PeerHandles<OnTravel>(),
};
const std::span<const LoginHandler> LOGIN_CHARACTERS = HANDLERS;
