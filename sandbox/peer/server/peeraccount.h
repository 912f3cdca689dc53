// peeraccount.h - accounts and their characters. They are saved in one file, which is always replaced as a whole. A
// spare copy, ".before", is at most one hour older.
//
// Passwords are salted and hashed, because people may enter real ones in the account wizard. The preset accounts
// (peerpreset.cpp) have the password "sandbox". Each of them shows one case that can occur at a login.
#pragma once
#include "sandbox/peer/game/peergame.h"
#include <chrono>
#include <future>

struct PeerCharacter : GameCharacter {
    u32 deletionSeconds = 0;  // seconds until it is deleted; 0: not deleted
    u32 restriction = 0;      // NetResult of attempts to play it
    bool isPvp = false;       // only used during character creation
    std::vector<u8> summary;

    template <class Serializer>
    void Serialize(Serializer & serializer) {
        GameCharacter::Serialize(serializer);
        serializer(deletionSeconds, restriction, summary);
    }
};

enum PeerRole : u32 {
    PEER_ROLE_PLAYER,
    PEER_ROLE_GAME_MASTER,
    PEER_ROLE_OBSERVER,  // can only observe others
};

struct PeerAccount {
    std::string email;  // the e-mail address, in lower case
    std::vector<u8> passwordSalt;
    std::vector<u8> passwordHash;  // empty: no direct login
    NetKey key = {};
    u32 type = 4;
    u32 territory = 2;
    u64 ownedChapters = 0;  // one bit per campaign, see GcGetCampaignMask
    u64 ownedExtras = 0;
    u32 eulaVersion = 0;  // the accepted version
    u32 role = PEER_ROLE_PLAYER;
    std::map<u32, u32> features;
    std::vector<u8> prefs;
    std::list<PeerCharacter> characters;
    GameSaveData saveData;              // shared by all characters
    PeerCharacter characterInCreation;  // not saved
    u32 purchases = 0;                  // not saved

    SystemInfoRecord systemInfo = {};  // from the last login; not saved

    // Simulated states of the account that affect its login.
    u32 mailStatus = 0;  // NetMailStatus
    u32 suspendedMinutes = 0;
    bool hasMatrixCard = false;
    std::u16string securityCode;
    std::vector<std::string> gameAccounts;  // the player must select one of these accounts

    void SetPassword(const std::string & password);
    bool HasPassword(const std::string & password) const;
    u64 GetAccessMask() const;  // as clients receive it
    std::map<u32, u32> GetFeatures() const;
    bool HasChapter(u32 chapter) const;  // 0: always owned
    // Case-insensitive; null if there is none.
    PeerCharacter * FindCharacter(const std::u16string & characterName);
    // colors: of the clothes, by equipment slot; null: the defaults of the profession.
    PeerCharacter & AddCharacter(const std::u16string & characterName, u32 appearance,
                                 const u32 * colors = nullptr, u32 chapter = 1, bool isPvp = false);

    template <class Serializer>
    void Serialize(Serializer & serializer) {
        serializer(email, passwordSalt, passwordHash, key, type, territory, ownedChapters, ownedExtras,
                   eulaVersion, role, features, prefs);
        serializer(characters, mailStatus, suspendedMinutes, hasMatrixCard, securityCode, gameAccounts,
                   saveData);
    }
};

class PeerAccounts {
public:
    explicit PeerAccounts(const std::string & path);  // empty path: accounts are not saved
    ~PeerAccounts() { Save(); }
    PeerAccounts(const PeerAccounts &) = delete;

    PeerAccount * Find(const std::string & email);  // case-insensitive; null if there is none
    PeerAccount & Add(const std::string & email, const std::string & password);
    PeerAccount * FindOwner(const std::u16string & characterName);  // case-insensitive
    std::list<PeerAccount> & All() { return m_accounts; }

    void MarkChanged() { m_isChanged = true; }
    // False while the previous version is still being written.
    bool NeedsSave() const {
        return m_isChanged && (!m_saveResult.valid() ||
                               m_saveResult.wait_for(std::chrono::seconds(0)) == std::future_status::ready);
    }
    // Saves if something has changed. Returns false if this or the previous save has failed.
    bool Save();

    GameSaveData saveData;  // that belongs to no account: the guilds

private:
    bool Load();
    bool ParseFile(const std::string & content);

    std::string m_path;
    std::list<PeerAccount> m_accounts;
    std::string m_lastSavedData;
    std::future<bool> m_saveResult;
    bool m_isChanged = false;
    bool m_isFirstSave = true;  // since the start
};

void PeerAddPresets(PeerAccounts * accounts);
