#include "sandbox/peer/server/peeraccount.h"
#include "qv/char/chsummary.h"
#include "qv/const/constchar.h"
#include "qv/const/constcomposite.h"
#include "qv/const/constitem.h"
#include "qv/const/conststore.h"
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <unistd.h>

// --- passwords

static std::vector<u8> HashPassword(const std::string & password, const std::vector<u8> & salt) {
    constexpr int ROUNDS = 100000;
    std::vector<u8> hash(32);
    PKCS5_PBKDF2_HMAC(password.data(), static_cast<int>(password.size()), salt.data(),
                      static_cast<int>(salt.size()), ROUNDS, EVP_sha256(), static_cast<int>(hash.size()),
                      hash.data());
    return hash;
}

void PeerAccount::SetPassword(const std::string & password) {
    salt = PeerRandom(16);
    hash = HashPassword(password, salt);
}

bool PeerAccount::HasPassword(const std::string & password) const {
    return !hash.empty() && !CRYPTO_memcmp(HashPassword(password, salt).data(), hash.data(), hash.size());
}

// --- names

template <class Text>
static bool IsSame(const Text & a, const Text & b) {
    const auto lower = [](auto c) { return c >= 'A' && c <= 'Z' ? c | 32 : +c; };
    return std::equal(a.begin(), a.end(), b.begin(), b.end(),
                      [=](auto x, auto y) { return lower(x) == lower(y); });
}

static NetKey NewKey() {
    NetKey key;
    std::copy_n(PeerRandom(sizeof(key.bytes)).data(), sizeof(key.bytes), key.bytes);
    return key;
}

// Whoever has a chapter may fight others with its skills: the shop sells them to nobody else.
u64 PeerAccount::AccessMask() const {
    constexpr u32 FIGHTS = 3;
    return access | access << FIGHTS;
}

PeerCharacter * PeerAccount::Find(const std::u16string & character) {
    for (PeerCharacter & one : characters)
        if (IsSame(one.name, character)) return &one;
    return nullptr;
}

// How he looks in the clothes that he was given. Once he has played, the client sends a summary of its own.
static std::vector<u8> FirstSummary(u32 appearance, const u32 * colors, u32 chapter, bool isPvp) {
    constexpr u32 LEVEL = 1, HIGHEST = 20;
    CharSummary summary = {
        .appearance = appearance, .chapter = chapter, .level = isPvp ? HIGHEST : LEVEL, .isPvp = isPvp};
    const u32 profession = CharCliAppearanceGetSlot(CHAR_APPEARANCE_PROFESSION, appearance);
    for (const ConstStarterType type : {STARTER_TORSO, STARTER_LEGS, STARTER_FEET, STARTER_HANDS}) {
        u32 color;
        const u32 composite = ConstItemGetStarter(chapter, profession, type, &color);
        if (composite && colors) color = colors[ConstCompositeGet(composite).slot];
        if (composite) summary.items[summary.itemCount++] = {composite, color, CPS_MATERIAL_DEFAULT};
    }
    u8 bytes[SUMMARY_BYTES];
    return {bytes, bytes + CharSummaryWrite(summary, bytes)};
}

PeerCharacter & PeerAccount::AddCharacter(const std::u16string & character, u32 appearance,
                                          const u32 * colors, u32 chapter, bool isPvp) {
    PeerCharacter & added = characters.emplace_back();
    added.name = character;
    added.key = NewKey();
    added.appearance = appearance;
    added.summary = FirstSummary(appearance, colors, chapter, isPvp);
    if (isPvp) added.blocks["matches"] = "1";
    return added;
}

PeerAccount * PeerAccounts::Find(const std::string & name) {
    for (PeerAccount & account : m_accounts)
        if (IsSame(account.name, name)) return &account;
    return nullptr;
}

PeerAccount & PeerAccounts::Add(const std::string & name, const std::string & password) {
    PeerAccount & added = m_accounts.emplace_back();
    added.name = name;
    added.key = NewKey();
    added.access = 0x7;  // all campaigns
    added.access2 = STORE_ADDITION | STORE_TALES;
    if (!password.empty()) added.SetPassword(password);
    m_isChanged = true;
    return added;
}

PeerAccount * PeerAccounts::FindOwner(const std::u16string & character) {
    for (PeerAccount & account : m_accounts)
        if (account.Find(character)) return &account;
    return nullptr;
}

// --- the file: reading and writing are the same lines

class Stored {
public:
    Stored() = default;
    explicit Stored(std::string data) : m_data(std::move(data)), m_isReading(true) {}

    bool HasFailed() const { return m_hasFailed; }
    const std::string & Data() const { return m_data; }

    template <class T>
    void operator()(T & value) {
        if constexpr (std::is_trivially_copyable_v<T>)
            Bytes(&value, sizeof(value));
        else
            List(value);
    }
    template <class Key, class Value>
    void operator()(std::map<Key, Value> & map) {
        std::vector<std::pair<Key, Value>> pairs(map.begin(), map.end());
        u32 count = Count(pairs.size());
        pairs.resize(count);
        for (auto & [key, value] : pairs) (*this)(key), (*this)(value);
        map = {pairs.begin(), pairs.end()};
    }
    void operator()(GameCharacter & it) {
        (*this)(it.name), (*this)(it.key), (*this)(it.appearance), (*this)(it.place), (*this)(it.blocks);
    }
    void operator()(PeerCharacter & it) {
        (*this)(static_cast<GameCharacter &>(it));
        (*this)(it.deletion), (*this)(it.restriction), (*this)(it.summary);
    }
    void operator()(PeerAccount & it) {
        (*this)(it.name), (*this)(it.salt), (*this)(it.hash), (*this)(it.key), (*this)(it.type);
        (*this)(it.territory), (*this)(it.access), (*this)(it.access2), (*this)(it.eulaVersion);
        (*this)(it.role), (*this)(it.features), (*this)(it.prefs), (*this)(it.characters);
        (*this)(it.mailStatus), (*this)(it.suspendedMinutes), (*this)(it.hasMatrixCard);
        (*this)(it.securityCode), (*this)(it.games), (*this)(it.blocks);
    }

private:
    void Bytes(void * value, usize bytes) {
        if (!m_isReading) {
            m_data.append(static_cast<const char *>(value), bytes);
        } else if (m_hasFailed || bytes > m_data.size() - m_at) {
            m_hasFailed = true;
        } else {
            std::memcpy(value, m_data.data() + m_at, bytes);
            m_at += bytes;
        }
    }
    u32 Count(usize present) {
        u32 count = static_cast<u32>(present);
        Bytes(&count, sizeof(count));
        if (m_isReading && count > m_data.size() - m_at)
            m_hasFailed = true;  // nothing takes less than a byte
        return m_hasFailed ? 0 : count;
    }
    template <class Many>
    void List(Many & list) {
        list.resize(Count(list.size()));
        for (auto & item : list) (*this)(item);
    }

    std::string m_data;
    usize m_at = 0;
    bool m_isReading = false;
    bool m_hasFailed = false;
};

static constexpr char FORMAT[] = "accounts of the sandbox, version 4\n";
static constexpr char FORMAT_3[] = "accounts of the sandbox, version 3\n";  // has another mask of campaigns

// Bit n was the n-th campaign, but those that the shop sold were written in the present way, too.
static void MoveCampaigns(PeerAccount & account) {
    constexpr u64 FOURTH = 0x10, FIFTH = 0x20;
    const u64 former = account.access;
    account.access = (former | former >> 1) & 0x7;
    account.access2 |= (former & FOURTH ? STORE_ADDITION : 0) | (former & FIFTH ? STORE_TALES : 0);
}

static bool ReadWhole(const std::string & path, std::string * data) {
    FILE * file = fopen(path.c_str(), "rb");
    if (!file) return false;
    char block[65536];
    for (usize bytes; (bytes = fread(block, 1, sizeof(block), file));) data->append(block, bytes);
    fclose(file);
    return true;
}

PeerAccounts::PeerAccounts(const std::string & path) : m_path(path) {
    if (path.empty() || !Load()) PeerAddPresets(this);
}

// A file of another version is set aside: its owner may want something out of it.
bool PeerAccounts::Load() {
    std::string data;
    if (!ReadWhole(m_path, &data)) return false;
    const bool isFormer = data.starts_with(FORMAT_3);
    if (isFormer || data.starts_with(FORMAT)) {
        Stored stored(data.substr(sizeof(FORMAT) - 1));
        stored(m_accounts);
        if (isFormer) std::for_each(m_accounts.begin(), m_accounts.end(), MoveCampaigns);
        if (!stored.HasFailed()) return true;
    }
    m_accounts.clear();
    rename(m_path.c_str(), (m_path + ".old").c_str());
    fprintf(stderr, "%s is of another version: begun anew, and kept as %s.old\n", m_path.c_str(),
            m_path.c_str());
    return false;
}

void PeerAccounts::Save() {
    if (!std::exchange(m_isChanged, false) || m_path.empty()) return;
    Stored stored;
    stored(m_accounts);
    if (stored.Data() == m_written) return;
    const std::string next = m_path + ".new";
    FILE * file = fopen(next.c_str(), "wb");
    const bool isWritten =
        file && fputs(FORMAT, file) >= 0 &&
        fwrite(stored.Data().data(), 1, stored.Data().size(), file) == stored.Data().size() &&
        !fflush(file) && !fsync(fileno(file));
    if (file) fclose(file);
    if (!isWritten || rename(next.c_str(), m_path.c_str())) return perror(m_path.c_str());
    m_written = stored.Data();
}
