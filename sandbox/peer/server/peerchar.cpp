// Characters on the login server, and the way into the game.
#include "base/rtl/str.h"
#include "net/gamelib/gmname.h"
#include "net/gamelib/gmterritory.h"
#include "qv/mission/mscli.h"
#include "sandbox/peer/game/gameitems.h"
#include "sandbox/peer/game/gamepeople.h"
#include "sandbox/peer/server/peer.h"
#include "sandbox/peer/server/peerlogin.h"

void PeerSendCharacter(LoginSession & session, const PeerCharacter & character) {
    CharacterMsg tell = {
        .key = character.key, .deletion = character.deletion, .restriction = character.restriction};
    GameCopyText(tell.name, character.name.c_str());
    tell.summary.count = static_cast<u32>(character.summary.size());
    std::copy(character.summary.begin(), character.summary.end(), tell.summary.items);
    session.Send(tell);
}

static void OnDelete(LoginSession & session, const DeleteCharacterRequest & ask) {
    constexpr u32 SECONDS = 3600;
    session.Done(ask, [&] {
        PeerCharacter * character = session.account->Find(ask.name);
        if (!character) return NET_NAME_REFUSED;
        character->deletion = SECONDS;
        session.peer.Accounts().Changed();
        return NET_SUCCESS;
    });
}

static void OnPlay(LoginSession & session, const PlayCharacterRequest & ask) {
    session.Done(ask, [&]() -> u32 {
        PeerCharacter * character = session.account->Find(ask.name);
        if (!character || character->deletion) return NET_NAME_REFUSED;
        if (!character->restriction) session.character = character;
        return character->restriction;
    });
}

u32 PeerCheckName(Peer & peer, char16_t * name) {
    static constexpr const char16_t * RESERVED[] = {u"Game Master", u"Server Message"};
    char16_t vetted[CHARACTER_NAME_CHARS];
    u32 left, modes;
    if (const u32 fault = GmNameNormalize(name)) return fault;
    const u8 * mode = GmNameGetModes(NAME_KIND_CHARACTER, TERRITORY_EUROPE, &modes);
    if (GmNameCheck(NAME_KIND_CHARACTER, *mode, name, vetted, ArrayLength(vetted), &left))
        return NET_NAME_REFUSED;
    for (const char16_t * reserved : RESERVED)
        if (!StrCmpI(name, reserved)) return NET_NAME_RESERVED;
    if (PeerAccount * const owner = peer.Accounts().FindOwner(name))
        PeerRemoveDeletedCharacters(peer, *owner);
    bool isTaken = peer.Accounts().FindOwner(name) != nullptr;
    peer.Game().Run([&] { isTaken |= !GameFindBotName(name, true).empty(); });
    return isTaken ? NET_NAME_TAKEN : NET_SUCCESS;
}

static void OnRename(LoginSession & session, const RenameCharacterRequest & ask) {
    constexpr u32 PAID_RENAMES = 89;  // a feature of the account
    session.Done(ask, [&]() -> u32 {
        char16_t name[CHARACTER_NAME_CHARS];
        PeerCharacter * character = session.account->Find(ask.oldName);
        u32 & paid = session.account->features[PAID_RENAMES];
        StrCopy(name, ask.newName, ArrayLength(name));
        if (!character || character->deletion || (ask.isPaid ? !paid : !character->restriction))
            return NET_NAME_REFUSED;
        if (const u32 fault = PeerCheckName(session.peer, name)) return fault;
        PeerReplaceReusedName(session.peer, *session.account, name);
        paid -= ask.isPaid;
        session.peer.Game().Run([&] { GameRenameDropOwner(session.peer.Game(), character->name, name); });
        character->name = name;
        character->restriction = 0;
        session.peer.Accounts().Changed();
        return NET_SUCCESS;
    });
}

static void OnSummary(LoginSession & session, const SaveSummaryRequest & ask) {
    session.Done(ask, [&] {
        PeerCharacter * character = session.account->Find(ask.name);
        if (!character) return NET_NAME_REFUSED;
        character->summary.assign(ask.summary.begin(), ask.summary.end());
        session.peer.Accounts().Changed();
        return NET_SUCCESS;
    });
}

static void OnDistrictCounts(LoginSession & session, const GetDistrictCountsRequest & ask) {
    DistrictCountsMsg tell = {.transactionId = ask.transactionId, .map = ask.map, .key = ask.key};
    tell.players.count = DISTRICT_LANGUAGES;
    tell.result = session.Try([&] {
        for (const GameInstance & instance : session.peer.Game().Instances()) {
            const GameInstanceKey & place = instance.place;  // clients offer as many districts
            if (place.map != ask.map || place.language >= DISTRICT_LANGUAGES) continue;
            u32 & count = tell.players.items[place.language];
            count = std::max(count, place.district);
        }
        return NET_SUCCESS;
    });
    session.Send(tell);
}

static void OnTravel(LoginSession & session, const TravelRequest & ask) {
    TravelMsg tell = {.transactionId = ask.transactionId, .map = ask.map};
    tell.result = session.Try([&]() -> u32 {
        GameInstanceKey place;
        if (ask.gameType == MISSION_GAME_CREATION) {
            PeerAccount & account = *session.account;
            account.newcomer = {};
            account.newcomer.isPvp = ask.data != 0;
            place = {.map = GAME_CREATION_MAP,
                     .district = account.key.bytes[0] + 256u * account.key.bytes[1]};
            const PeerTicket & ticket = session.peer.AddTicket(account, account.newcomer, place);
            tell.server = session.peer.GetAddress();
            tell.tokenA = ticket.tokenA;
            tell.tokenB = ticket.tokenB;
            tell.map = place.map;
            return NET_SUCCESS;
        }
        if (!session.character || session.character->deletion) return NET_NAME_REFUSED;
        if (const u32 fault = session.peer.FindPlace(*session.account, *session.character, ask, &place))
            return fault;
        const PeerTicket & ticket = session.peer.AddTicket(*session.account, *session.character, place);
        tell.server = session.peer.GetAddress();
        tell.tokenA = ticket.tokenA;
        tell.tokenB = ticket.tokenB;
        tell.map = place.map;
        return NET_SUCCESS;
    });
    session.Send(tell);
}

static const LoginHandler HANDLERS[] = {
    PeerHandles<OnDelete>(),  PeerHandles<OnPlay>(),           PeerHandles<OnRename>(),
    PeerHandles<OnSummary>(), PeerHandles<OnDistrictCounts>(), PeerHandles<OnTravel>(),
};
const std::span<const LoginHandler> LOGIN_CHARACTERS = HANDLERS;
