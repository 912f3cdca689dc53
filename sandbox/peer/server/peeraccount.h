// peeraccount.h - who may log in, and his characters; all of it in one file, which is replaced as a whole. Should the disk
// damage it, there is a spare copy, ".before", which is an hour older at most.
//
// Passwords are kept salted and hashed: people try the account wizard with real ones. The accounts that are there from
// the beginning (peerpreset.cpp) have the password "sandbox"; each shows one thing that can happen at a login.
#pragma once
#include "sandbox/peer/game/peergame.h"
#include <chrono>
#include <future>

struct PeerCharacter : GameCharacter {
    u32 deletion = 0;     // seconds until it is gone; 0: it stays
    u32 restriction = 0;  // NetResult of a try to play it
    bool isPvp = false;   // while it is being made
    std::vector<u8> summary;

    template <class Stored>
    void Keep(Stored & it) {
        GameCharacter::Keep(it);
        it(deletion, restriction, summary);
    }
};

enum PeerRole : u32 {
    PEER_ROLE_PLAYER,
    PEER_ROLE_MASTER,    // of the game
    PEER_ROLE_OBSERVER,  // watches others
};

struct PeerAccount {
    std::string name;  // the e-mail address, in lower case
    std::vector<u8> salt;
    std::vector<u8> hash;  // empty: nobody logs in with it directly
    NetKey key = {};
    u32 type = 4;
    u32 territory = 2;
    u64 access = 0;  // as the client reads it: GcGetCampaigns
    u64 access2 = 0;
    u32 eulaVersion = 0;  // accepted
    u32 role = PEER_ROLE_PLAYER;
    std::map<u32, u32> features;
    std::vector<u8> prefs;
    std::list<PeerCharacter> characters;
    GameSaveData saveData;   // of what all its characters share
    PeerCharacter newcomer;  // who is being made; not kept
    u32 purchases = 0;       // not kept, either

    SystemInfoRecord machine = {};  // that its player sits at, by his last login; not kept

    // What its login meets.
    u32 mailStatus = 0;  // NetMailStatus
    u32 suspendedMinutes = 0;
    bool hasMatrixCard = false;
    std::u16string securityCode;
    std::vector<std::string> games;  // other accounts, one of which it goes on with

    void SetPassword(const std::string & password);
    bool HasPassword(const std::string & password) const;
    u64 AccessMask() const;  // these two as its client is told
    std::map<u32, u32> Features() const;
    bool HasChapter(u32 chapter) const;                      // 0: what all lands share
    PeerCharacter * Find(const std::u16string & character);  // null: there is none
    // colors: of the clothes, by their slots; null: those of the profession.
    PeerCharacter & AddCharacter(const std::u16string & name, u32 appearance, const u32 * colors = nullptr,
                                 u32 chapter = 1, bool isPvp = false);

    template <class Stored>
    void Keep(Stored & it) {
        it(name, salt, hash, key, type, territory, access, access2, eulaVersion, role, features, prefs);
        it(characters, mailStatus, suspendedMinutes, hasMatrixCard, securityCode, games, saveData);
    }
};

class PeerAccounts {
public:
    explicit PeerAccounts(const std::string & path);  // empty: nothing is kept
    ~PeerAccounts() { Save(); }
    PeerAccounts(const PeerAccounts &) = delete;

    PeerAccount * Find(const std::string & name);  // in any case; null: there is none
    PeerAccount & Add(const std::string & name, const std::string & password);
    PeerAccount * FindOwner(const std::u16string & character);  // in any case
    std::list<PeerAccount> & All() { return m_accounts; }

    void Changed() { m_isChanged = true; }
    bool NeedsSave() const {  // and the disk has what they were before
        return m_isChanged && (!m_keeping.valid() ||
                               m_keeping.wait_for(std::chrono::seconds(0)) == std::future_status::ready);
    }
    bool
    Save();  // when something has changed; false: it could not be written, or the previous time not be kept

    GameSaveData saveData;  // of what belongs to no account: the guilds

private:
    bool Load();
    bool Read(const std::string & data);

    std::string m_path;
    std::list<PeerAccount> m_accounts;
    std::string m_written;  // last
    std::future<bool> m_keeping;
    bool m_isChanged = false;
    bool m_isFirst = true;  // that is written since the start
};

void PeerAddPresets(PeerAccounts * accounts);
