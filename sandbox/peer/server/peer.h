// peer.h - the servers of the sandbox: login, game and files, behind one port of this machine.
//
//     Peer peer({.folder = "build/peer", .content = ..., .list = ...});
//     peer.WriteConfig("Qv.ini");                     // whom the client may trust
//     ... start it with "-authsrv 127.0.0.1:PORT"
//
// It is a partner to play and to test with, and no game server: it has the rules that show what the client can do, and no
// others. All that it knows lives on the listener's thread; a test that wants something of it asks by Run:
//
//     peer.Run([&] { gold = peer.Accounts().Find("player@sandbox.invalid")->... });
//     peer.Fail({.message = TravelRequest::ID, .kind = PeerFault::REFUSE, .value = NET_NAME_REFUSED});
//     peer.Advance(50);                               // from now on its time goes by only so
#pragma once
#include "net/const/gamemsg.h"
#include "net/const/netresult.h"
#include "sandbox/peer/server/peeraccount.h"
#include "sandbox/peer/server/peerfiles.h"
#include "sandbox/peer/server/peerlogin.h"
#include <optional>

struct PeerOptions {
    std::string folder;   // where keys and accounts are kept; empty: keys of its own, and nothing is kept
    std::string keys;     // a folder for the keys alone, which many tests share
    std::string content;  // a file for each id
    std::string list;     // of the content
    std::string index,
        releaseKey;       // as the maker has signed it, and his public key; empty: it is the maker itself
    std::string program;  // the newest client, which the index names
    std::string maps;     // a folder with the prepared ones
    u16 port = 0;
};

struct PeerFault {  // of the next message with this number
    enum Kind : u32 {
        REFUSE,     // value: the NetResult; who answers in the game asks GamePlayer::refusal
        LATE,       // value: milliseconds
        SILENT,     // it is not even handled
        CUT,        // the connection ends in the place of an answer
        CUT_AFTER,  // it is handled, and the connection ends before the answer leaves
    };
    u32 message = 0;  // 0: whatever comes next
    Kind kind = SILENT;
    u32 value = 0;
};

struct PeerTicket {  // a place in the game that waits for its player
    u32 tokenA, tokenB;
    PeerAccount * account;
    GameCharacter * character;
    GameInstanceKey place;
    u64 untilMs;
    u32 gate = 0;          // GamePlayer::gate
    u32 lastTravelId = 0;  // GameGetLastTravelId, when it was made: he does not know of later ones
    bool wasUsed = false;  // he has been there
};

class Peer : public PeerService {
public:
    explicit Peer(const PeerOptions & options);

    u16 GetPort() const { return m_listener.GetPort(); }
    NetAddr GetAddress() const;
    std::string GetConfig() const;  // Qv.ini: the public keys
    // In the place of what lies there. Other servers' keys become PATH.others.
    void WriteConfig(const std::string & path) const;
    void Run(const std::function<void()> & order) { m_listener.Run(order); }
    void Advance(u32 ms) { m_listener.Advance(ms); }

    // All that follows belongs to the listener's thread.
    const PeerKey & ServerKey() const { return m_serverKey; }
    PeerAccounts & Accounts() { return m_accounts; }
    PeerGame & Game() { return m_game; }
    PeerFiles & Files() { return m_files; }
    PeerListener & Listener() { return m_listener; }
    void Fail(const PeerFault & fault) { m_faults.push_back(fault); }
    void ClearFaults() { m_faults.clear(); }  // that have not happened
    void SetGameDelay(u32 ms, u32 jitterMs);  // on the way to the clients, from now on; so the next one
    void SetLoginDelay(u32 ms);
    void BlockGameTraffic(u32 ms);  // the players' lines: nothing comes or goes

    // Sessions of the login server: their tokens outlive a lost connection, and a restart.
    NetKey AddSession(PeerAccount & account);
    PeerAccount * FindSession(const NetKey & token);
    void EndSession(const NetKey & token);
    void ForEachLogin(const PeerAccount & account, const std::function<void(LoginSession &)> & visit);

    // Where a travel leads: a NetResult. Then a place is kept there, for ten minutes after he has last been seen.
    u32 FindPlace(const PeerAccount & account, const GameCharacter & character, const TravelRequest & target,
                  GameInstanceKey * place);
    u32 FreeDistrict(u32 map);  // where nobody is, and nobody will come back to
    const PeerTicket & AddTicket(PeerAccount & account, GameCharacter & character,
                                 const GameInstanceKey & place, u32 gate = 0);
    void EndTickets(GameCharacter & character);
    const GamePlayer * FindActivePlayer(const GameCharacter & character);  // null: nobody does
    bool IsPlaying(const GameCharacter & character) { return FindActivePlayer(character) != nullptr; }
    void SendNewCharacter(const PeerAccount & account, const PeerCharacter & character);

protected:
    void OnMessage(PeerClient & client, const PeerMessage & message) override;

private:
    std::string FindReleaseKey(const PeerOptions & options);  // the public one
    void KeepTickets();
    void WatchNews(u32 ms);
    void Save(u32 ms);
    void EndSilentLines(u32 ms);
    void OnReady(PeerClient & client) override;
    bool OnBytes(PeerClient & client, const u8 * data, usize bytes) override;
    void OnWritable(PeerClient & client) override { m_files.OnWritable(client); }
    void OnEnd(PeerClient & client) override;
    void OnTime(u32 ms) override;

    bool TakeFault(const PeerMessage & message, PeerFault * fault);
    void Handle(PeerClient & client, const PeerMessage & message, u32 refusal);
    void OnLoginMessage(LoginSession & session, const PeerMessage & message);
    void OnGameMessage(PeerClient & client, const PeerMessage & message, u32 refusal);
    void OnEnter(PeerClient & client, const GameEnterRequest & enter);
    void Leave(const GameCharacter & character);  // whoever plays it now

    PeerKey m_serverKey;
    std::optional<PeerKey> m_releaseKey;  // of a peer that is the maker, too
    const std::string m_releaseText;
    PeerAccounts m_accounts;
    PeerFiles m_files;
    PeerGame m_game;
    PeerMessageTable m_loginTable, m_gameTable;
    std::vector<PeerFault> m_faults;
    std::list<PeerTicket> m_tickets;
    u32 m_delayMs = 0, m_jitterMs = 0, m_loginDelayMs = 0;
    u32 m_tickMs = 0;  // since the game's last one
    u32 m_newsMs = 0;
    u32 m_savedMs = 0;        // ago
    std::vector<u8> m_news;   // their hash
    PeerListener m_listener;  // the last one: its thread ends first
};
