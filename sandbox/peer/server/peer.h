// peer.h - the sandbox's servers: login, game and files, behind one port of this machine.
//
//     Peer peer({.dataFolder = "build/peer", .contentFolder = ..., .contentList = ...});
//     peer.WriteConfig("Qv.ini");                     // the public keys that the client trusts
//     ... start the client with "-authsrv 127.0.0.1:PORT"
//
// A small server to play and to test with: it has only the rules that show what the client can do. Its state belongs
// to the listener's thread. Tests access it through Run:
//
//     peer.Run([&] { gold = peer.Accounts().Find("player@sandbox.invalid")->... });
//     peer.Fail({.messageId = TravelRequest::ID, .kind = PeerFault::REFUSE, .value = NET_NAME_REFUSED});
//     peer.Advance(50);                               // from now on, only this call moves the servers' clock
#pragma once
#include "net/const/gamemsg.h"
#include "net/const/netresult.h"
#include "sandbox/peer/server/peeraccount.h"
#include "sandbox/peer/server/peerfiles.h"
#include "sandbox/peer/server/peerlogin.h"
#include <optional>

struct PeerOptions {
    std::string dataFolder;  // keys and accounts; empty: nothing is saved
    // Only for the keys, so that many tests can share them.
    std::string keyFolder;
    std::string contentFolder;  // one file per id
    std::string contentList;
    // The index that the publisher has signed, and the publisher's public key. Empty: these servers sign their own.
    std::string signedIndex, releaseKey;
    std::string programPath;  // the newest client, which the index names
    std::string mapFolder;    // prepared for the game server, by the number of their file
    u16 port = 0;
};

struct PeerFault {  // simulated failure of a request
    enum Kind : u32 {
        // value: NetResult. Handlers of the game find it in GamePlayer::simulatedError.
        REFUSE,
        DELAY,             // value: milliseconds until the reply
        IGNORE,            // the message is lost
        DISCONNECT,        // ends the connection instead of a reply
        DISCONNECT_AFTER,  // handles the message, then ends the connection before the reply
    };
    u32 messageId = 0;  // 0: the next message of any kind
    Kind kind = IGNORE;
    u32 value = 0;
};

struct PeerTicket {  // allows a client to enter an instance, also after it has lost the connection
    u32 tokenA, tokenB;
    PeerAccount * account;
    GameCharacter * character;
    GameInstanceKey instanceKey;
    u64 expiryMs;
    u32 arrivalPortalMap = 0;  // GamePlayer::arrivalPortalMap
    // GameGetLastTravelId when the ticket was created: its player has not heard of later journeys.
    u32 lastTravelId = 0;
    bool wasUsed = false;  // the player has entered with it
};

class Peer : public PeerService {
public:
    explicit Peer(const PeerOptions & options);

    u16 GetPort() const { return m_listener.GetPort(); }
    NetAddr GetAddress() const;
    std::string GetConfig() const;  // Qv.ini: the public keys
    // Replaces the file. A file with the keys of other servers is renamed to PATH.others.
    void WriteConfig(const std::string & path) const;
    void Run(const std::function<void()> & call) { m_listener.Run(call); }
    void Advance(u32 ms) { m_listener.Advance(ms); }

    // --- only on the listener's thread
    const PeerKey & ServerKey() const { return m_serverKey; }
    PeerAccounts & Accounts() { return m_accounts; }
    PeerGame & Game() { return m_game; }
    PeerFiles & Files() { return m_files; }
    PeerListener & Listener() { return m_listener; }
    void Fail(const PeerFault & fault) { m_faults.push_back(fault); }
    void ClearFaults() { m_faults.clear(); }  // that have not occurred yet
    void SetGameDelay(u32 ms, u32 jitterMs);  // for all current and later connections
    void SetLoginDelay(u32 ms);
    void BlockGameTraffic(u32 ms);  // simulates an interruption of all players' connections

    // Sessions of the login server. They survive lost connections and restarts.
    NetKey AddSession(PeerAccount & account);
    PeerAccount * FindSession(const NetKey & token);
    void EndSession(const NetKey & token);
    void ForEachLoginSession(const PeerAccount & account, const std::function<void(LoginSession &)> & visit);

    // Finds the instance for a travel request. Returns a NetResult.
    u32 FindDestination(const PeerAccount & account, const GameCharacter & character,
                        const TravelRequest & target, GameInstanceKey * instanceKey);
    u32 FindFreeDistrict(u32 map);  // without players, tickets, and party members who may still come
    const PeerTicket & AddTicket(PeerAccount & account, GameCharacter & character,
                                 const GameInstanceKey & instanceKey, u32 arrivalPortalMap = 0);
    void RemoveTickets(GameCharacter & character);
    // Null if the character is not in the game.
    const GamePlayer * FindActivePlayer(const GameCharacter & character);
    bool IsPlaying(const GameCharacter & character) { return FindActivePlayer(character) != nullptr; }
    void SendNewCharacter(const PeerAccount & account, const PeerCharacter & character);

protected:
    void OnMessage(PeerClient & client, const PeerMessage & message) override;

private:
    std::string LoadReleaseKey(const PeerOptions & options);  // returns the public key
    void LoadTickets();
    void CheckForNews(u32 elapsedMs);
    void SaveIfNeeded(u32 elapsedMs);
    void DisconnectSilentPlayers(u32 elapsedMs);
    void OnHandshakeDone(PeerClient & client) override;
    bool OnRawBytes(PeerClient & client, const u8 * data, usize bytes) override;
    void OnAllSent(PeerClient & client) override { m_files.OnAllSent(client); }
    void OnDisconnected(PeerClient & client) override;
    void OnTimeElapsed(u32 elapsedMs) override;

    bool TakeSimulatedFault(const PeerMessage & message, PeerFault * result);
    void HandleMessage(PeerClient & client, const PeerMessage & message, u32 simulatedError);
    void OnLoginMessage(LoginSession & session, const PeerMessage & message);
    void OnGameMessage(PeerClient & client, const PeerMessage & message, u32 simulatedError);
    void OnEnterRequest(PeerClient & client, const GameEnterRequest & request);
    void RemoveFromGame(const GameCharacter & character);  // disconnects the client that plays it now

    PeerKey m_serverKey;
    std::optional<PeerKey> m_releaseKey;  // only if these servers sign the index themselves
    const std::string m_releaseKeyText;
    PeerAccounts m_accounts;
    PeerFiles m_files;
    PeerGame m_game;
    PeerMessageTable m_loginTable, m_gameTable;
    std::vector<PeerFault> m_faults;
    std::list<PeerTicket> m_tickets;
    u32 m_delayMs = 0, m_jitterMs = 0, m_loginDelayMs = 0;
    u32 m_sinceTickMs = 0;
    u32 m_sinceNewsCheckMs = 0;
    u32 m_sinceSaveMs = 0;
    std::vector<u8> m_newsHash;
    PeerListener m_listener;  // the last member, so that its thread ends first
};
