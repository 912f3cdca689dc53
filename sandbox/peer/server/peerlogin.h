// peerlogin.h - the login server: its sessions, and the helpers of its message handlers.
//
// Each subject has a file of handlers. Topics of the game, such as friends, register theirs in
// PeerTopic::loginHandlers.
//
//     static void OnPlay(LoginSession & session, const PlayCharacterRequest & request) {
//         session.Reply(request, [&] {
//             return session.account->FindCharacter(request.name) ? NET_SUCCESS : NET_NAME_REFUSED;
//         });
//     static const LoginHandler HANDLERS[] = {PeerHandles<OnPlay>()};
#pragma once
#include "net/const/netresult.h"
#include "sandbox/peer/peerlistener.h"
#include "sandbox/peer/server/peeraccount.h"

class Peer;

// Save data of an account: the key of the character that was played last.
constexpr char SAVE_KEY_LAST_PLAYED[] = "played";

struct LoginSession {
    Peer & peer;
    PeerClient & client;
    PeerAccount * account = nullptr;      // null: not logged in
    PeerCharacter * character = nullptr;  // selected for play
    NetKey token = {};
    u32 language = 0;
    bool hasShopPrices = false;
    u32 simulatedError = 0;  // result that a test requests for the next reply

    // The account and request of a login that waits for a selection or a code.
    PeerAccount * pendingAccount = nullptr;
    LoginRequest pendingRequest = {};

    template <class Record>
    void Send(const Record & record) {
        client.Send(record);
    }
    // Returns the result that a test has requested, an error if the client is not logged in, or the result of `act`.
    template <class Act>
    u32 Try(Act act) {
        if (const u32 result = std::exchange(simulatedError, 0)) return result;
        return account ? static_cast<u32>(act()) : u32{NET_SESSION_EXPIRED};
    }
    template <class Request, class Act>
    void Reply(const Request & request, Act act) {  // sends a reply that has only a result
        Send(ResultMsg<Request::ID>{.transactionId = request.transactionId, .result = Try(act)});
    }
};

void PeerSendCharacter(LoginSession & session, const PeerCharacter & character);
// Removes characters that are marked as deleted, unless they are in the game. Called at the next login, when the
// player creates a character, and when somebody requests the name.
void PeerRemoveDeletedCharacters(Peer & peer, PeerAccount & account);
// Returns a NetResult. Corrects the capitals of the name.
u32 PeerNormalizeAndCheckName(Peer & peer, char16_t * name);
// Friend lists and guilds may still have this name for its previous owner: replaces it by that of another character.
void PeerReplaceReusedName(Peer & peer, const PeerAccount & newOwner, const char16_t * name);

extern const std::span<const LoginHandler> LOGIN_ACCOUNT;     // peerlogin.cpp
extern const std::span<const LoginHandler> LOGIN_CHARACTERS;  // peerchar.cpp
extern const std::span<const LoginHandler> LOGIN_SHOP;        // peershop.cpp
