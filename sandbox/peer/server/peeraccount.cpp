#include "sandbox/peer/server/peeraccount.h"
#include "qv/char/chsummary.h"
#include "qv/const/constchar.h"
#include "qv/const/constcomposite.h"
#include "qv/const/constitem.h"
#include "qv/const/conststore.h"
#include "sandbox/peer/stored.h"
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <iterator>
#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <sys/stat.h>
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

// Everybody has the skills of these packs from the beginning: the shop shall not sell them to him.
std::map<u32, u32> PeerAccount::Features() const {
    std::map<u32, u32> all = features;
    for (const u32 skills : {17, 18, 28, 30, 31, 32}) all.try_emplace(skills, 1);
    return all;
}

bool PeerAccount::HasChapter(u32 chapter) const {
    switch (chapter) {
    case 0: return true;
    case 4: return access2 & STORE_EXPANSION;
    case 5: return access2 & STORE_TALES;
    default: return access >> (chapter - 1) & 1;
    }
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
    for (const ConstStarterType type : STARTER_CLOTHES) {
        u32 color;
        const u32 composite = ConstItemGetStarter(chapter, profession, type, &color);
        if (composite && colors) color = colors[ConstCompositeGet(composite).slot];
        if (composite) summary.items[summary.itemCount++] = {composite, color, CPS_MATERIAL_DEFAULT};
    }
    u8 bytes[CHARACTER_SUMMARY_BYTES];
    return {bytes, bytes + CharSummaryWrite(summary, bytes)};
}

PeerCharacter & PeerAccount::AddCharacter(const std::u16string & character, u32 appearance,
                                          const u32 * colors, u32 chapter, bool isPvp) {
    PeerCharacter & added = characters.emplace_back();
    added.name = character;
    added.key = NewKey();
    added.appearance = appearance;
    added.summary = FirstSummary(appearance, colors, chapter, isPvp);
    if (isPvp) added.saveData["matches"] = "1";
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
    added.access2 = STORE_EXPANSION | STORE_TALES;
    if (!password.empty()) added.SetPassword(password);
    m_isChanged = true;
    return added;
}

PeerAccount * PeerAccounts::FindOwner(const std::u16string & character) {
    for (PeerAccount & account : m_accounts)
        if (account.Find(character)) return &account;
    return nullptr;
}

// --- the file

static constexpr char ANY_FORMAT[] = "accounts of the sandbox, version ";
static constexpr char FORMAT[] = "accounts of the sandbox, version 4\n";
static constexpr char FORMAT_3[] = "accounts of the sandbox, version 3\n";  // has another mask of campaigns

// Bit n was the n-th campaign, but those that the shop sold were written in the present way, too.
static void MoveCampaigns(PeerAccount & account) {
    constexpr u64 FOURTH = 0x10, FIFTH = 0x20;
    const u64 previous = account.access;
    account.access = (previous | previous >> 1) & 0x7;
    account.access2 |= (previous & FOURTH ? STORE_EXPANSION : 0) | (previous & FIFTH ? STORE_TALES : 0);
}

static std::string ReadWhole(const std::string & path) {  // empty: there is none
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator(file), {}};
}

// What was bought stood there under the shop's numbers. What an account had by them without having paid for it, it keeps.
static void MoveFeatures(std::list<PeerAccount> & accounts) {
    PeerAccounts first("");  // as they were in the beginning
    for (PeerAccount & account : accounts) {
        const PeerAccount * const same = first.Find(account.name);
        for (const auto & [feature, count] : std::map(account.features)) {
            const auto given = same ? same->features.find(feature) : account.features.end();
            const u32 bought =
                count - (same && given != same->features.end() ? std::min(given->second, count) : 0);
            for (const StoreAccountFeature & gain : StoreGetAccountFeatures(feature))
                if (gain.count && bought && gain.feature != feature)
                    account.features[gain.feature] += gain.count * bought;
        }
    }
}

PeerAccounts::PeerAccounts(const std::string & path) : m_path(path) {
    if (path.empty() || !Load()) PeerAddPresets(this);
}

static std::string SumOf(const std::string & data) {
    const std::vector<u8> sum = PeerHash({data.begin(), data.end()});
    return {sum.begin(), sum.end()};
}

// Takes it off the end. Files of previous servers have none.
static bool TakeSum(std::string * data) {
    const std::string none = SumOf("");
    if (data->size() < none.size()) return false;
    const std::string rest = data->substr(0, data->size() - none.size());
    if (SumOf(rest) != data->substr(rest.size())) return false;
    *data = rest;
    return true;
}

bool PeerAccounts::Read(const std::string & file) {
    const bool isFormer = file.starts_with(FORMAT_3);
    if (!isFormer && !file.starts_with(FORMAT)) return false;
    std::string data = file.substr(sizeof(FORMAT) - 1);
    const bool hasSum = TakeSum(&data);
    Stored stored(std::move(data));
    stored(m_accounts);
    if (isFormer) std::ranges::for_each(m_accounts, MoveCampaigns);
    if (stored.IsAtEnd())
        MoveFeatures(m_accounts);
    else
        stored(saveData);
    const bool isWhole = !stored.HasFailed() && (hasSum || stored.IsAtEnd());
    if (!isWhole) m_accounts.clear(), saveData.clear();
    return isWhole;
}

// Under its version, if it says one; nothing that lies there is lost.
static std::string SetAside(const std::string & path, const std::string & data) {
    u32 version = 0;
    sscanf(data.c_str(), "accounts of the sandbox, version %u", &version);
    const std::string first = path + "." + (version ? std::to_string(version) : "old");
    std::string aside = first;
    for (u32 more = 2; !access(aside.c_str(), F_OK); ++more) aside = first + "." + std::to_string(more);
    if (link(path.c_str(), aside.c_str()))  // it stays until another one takes its place
        rename(path.c_str(), aside.c_str());
    return aside;
}

static bool IsWhole(const std::string & path) {  // each byte is as these servers have written it
    const std::string file = ReadWhole(path);
    std::string data = file.starts_with(FORMAT) ? file.substr(sizeof(FORMAT) - 1) : "";
    return TakeSum(&data);
}

// What servers had written when somebody killed them, but not put in its place yet.
static void PutInPlace(const std::string & path) {
    const std::string next = path + ".new";
    if (IsWhole(next)) rename(next.c_str(), path.c_str());
}

// Where servers of another version have run in the meantime, the accounts are those that they have set aside. Where the disk
// has damaged them, they are those of the spare copy.
bool PeerAccounts::Load() {
    PutInPlace(m_path);
    if (access(m_path.c_str(), F_OK)) return false;
    const std::string present = ReadWhole(m_path), before = ReadWhole(m_path + ".before");
    // What does not even say its version is damaged, too.
    const bool isOther = !present.starts_with(FORMAT) && (present.starts_with(ANY_FORMAT) || before.empty());
    for (const char * aside : {".4", ".old"}) {
        const std::string previous = ReadWhole(m_path + aside);
        if (!isOther || !previous.starts_with(FORMAT) || !Read(previous)) continue;
        SetAside(m_path, present);
        rename((m_path + aside).c_str(), m_path.c_str());
        return true;
    }
    if (Read(present)) return true;
    const std::string aside = SetAside(m_path, present);
    m_isChanged = !isOther && Read(before);
    fprintf(stderr, "%s is %s, and kept as %s\n", m_path.c_str(),
            m_isChanged ? "damaged: up to an hour of play is lost"
                        : "damaged or of another version: begun anew",
            aside.c_str());
    return m_isChanged;
}

static i64 WrittenAt(const std::string & path) {  // in seconds; 0: there is none
    struct stat file;
    return stat(path.c_str(), &file) ? 0 : file.st_mtime;
}

// The present file becomes the spare copy when another one is about to take its place: so the two never share what the disk
// damages. Until then the previous copy stays, whoever is killed here.
static void KeepSpare(const std::string & path, bool isFirst) {
    constexpr i64 HOUR = 3600;
    const std::string spare = path + ".before", next = spare + ".new";
    const bool isOld = std::abs(WrittenAt(path) - WrittenAt(spare)) >= HOUR;
    if ((!isFirst && !isOld) || !IsWhole(path)) return;
    unlink(next.c_str());  // of servers that were killed here
    if (!link(path.c_str(), next.c_str())) rename(next.c_str(), spare.c_str());
}

// Only when the disk has them do they take the place of the previous ones.
static bool Keep(FILE * file, const std::string & path, bool isFirst) {
    const bool isWritten = !fsync(fileno(file));
    if (isWritten) KeepSpare(path, isFirst);
    const bool isKept = isWritten && !rename((path + ".new").c_str(), path.c_str());
    if (!isKept) perror(path.c_str());
    fclose(file);
    return isKept;
}

// Whoever kills these servers then loses nothing, and nobody's game waits for the disk: another thread does.
bool PeerAccounts::Save() {
    if (!std::exchange(m_isChanged, false) || m_path.empty()) return true;
    const bool wasKept = !m_keeping.valid() || m_keeping.get();
    if (!wasKept) m_written.clear();
    Stored stored;
    stored(m_accounts, saveData);
    if (stored.Data() == m_written) return true;
    const std::string sum = SumOf(stored.Data());
    FILE * file = fopen((m_path + ".new").c_str(), "wb");
    const bool isWritten =
        file && fputs(FORMAT, file) >= 0 &&
        fwrite(stored.Data().data(), 1, stored.Data().size(), file) == stored.Data().size() &&
        fwrite(sum.data(), 1, sum.size(), file) == sum.size() && !fflush(file);
    if (!isWritten) {
        perror(m_path.c_str());
        if (file) fclose(file);
        return false;
    }
    m_written = stored.Data();
    m_keeping = std::async(std::launch::async, Keep, file, m_path, std::exchange(m_isFirst, false));
    return wasKept;
}
