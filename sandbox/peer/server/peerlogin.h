// peerlogin.h - the login server: who is connected to it, and what he is answered.
//
// A file of handlers serves each subject. The store and the friends have files of their own, with handlers of the same
// shape; a topic of the game gives them as its PeerTopic's `login`.
//
//     static void OnPlay(LoginSession & session, const PlayCharacterRequest & ask) {
//         session.Done(ask, [&] { return session.account->Find(ask.name) ? NET_SUCCESS : NET_NAME_REFUSED; });
//     }
//     static const LoginHandler HANDLERS[] = {PeerHandles<OnPlay>()};
#pragma once
#include "net/const/netresult.h"
#include "sandbox/peer/peerlistener.h"
#include "sandbox/peer/server/peeraccount.h"

class Peer;

// A block of the account: the key of the character that was played last.
constexpr char SAVE_KEY_LAST_PLAYED[] = "played";

struct LoginSession {
    Peer & peer;
    PeerClient & client;
    PeerAccount * account = nullptr;      // null: not logged in
    PeerCharacter * character = nullptr;  // the one that he has chosen to play
    NetKey token = {};
    u32 language = 0;
    bool hasShopPrices = false;
    u32 refusal = 0;  // a NetResult that a test wants to see; taken by the next answer

    // A login that waits for a choice or a code.
    PeerAccount * pending = nullptr;
    LoginRequest pendingRequest = {};

    template <class Record>
    void Send(const Record & record) {
        client.Send(record);
    }
    // What comes out of it: the test's refusal, that nobody is logged in, or what `act` gives.
    template <class Act>
    u32 Try(Act act) {
        if (const u32 refused = std::exchange(refusal, 0)) return refused;
        return account ? static_cast<u32>(act()) : u32{NET_SESSION_EXPIRED};
    }
    template <class Ask, class Act>
    void Done(const Ask & ask, Act act) {  // answers with that alone
        Send(ResultMsg<Ask::ID>{.transactionId = ask.transactionId, .result = Try(act)});
    }
};

void PeerSendCharacter(LoginSession & session, const PeerCharacter & character);
// Deleted characters are gone with the next login, and when their player makes another one or somebody wants their name; not
// while they are played.
void PeerRemoveDeletedCharacters(Peer & peer, PeerAccount & account);
// Whether a character may be called so: a NetResult. The name gets its capitals.
u32 PeerCheckName(Peer & peer, char16_t * name);
// For whoever takes a name: in lists and guilds others still have it who gave it up, and get that of one of their characters.
void PeerReplaceReusedName(Peer & peer, const PeerAccount & taker, const char16_t * name);

extern const std::span<const LoginHandler> LOGIN_ACCOUNT;     // peerlogin.cpp
extern const std::span<const LoginHandler> LOGIN_CHARACTERS;  // peerchar.cpp
extern const std::span<const LoginHandler> LOGIN_SHOP;        // peershop.cpp
