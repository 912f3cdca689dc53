#include "sandbox/peer/server/peeraccount.h"
#include "qv/char/chclistat.h"
#include "qv/char/chsummary.h"
#include "qv/const/constchar.h"
#include "qv/const/constcomposite.h"
#include "qv/const/constitem.h"
#include "qv/const/conststore.h"
#include "sandbox/peer/serializer.h"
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
    constexpr usize HASH_BYTES = 32;
    std::vector<u8> hash(HASH_BYTES);
    PKCS5_PBKDF2_HMAC(password.data(), static_cast<int>(password.size()), salt.data(),
                      static_cast<int>(salt.size()), ROUNDS, EVP_sha256(), static_cast<int>(hash.size()),
                      hash.data());
    return hash;
}

void PeerAccount::SetPassword(const std::string & password) {
    constexpr usize SALT_BYTES = 16;
    passwordSalt = PeerRandomBytes(SALT_BYTES);
    passwordHash = HashPassword(password, passwordSalt);
}

bool PeerAccount::HasPassword(const std::string & password) const {
    return !passwordHash.empty() && !CRYPTO_memcmp(HashPassword(password, passwordSalt).data(),
                                                   passwordHash.data(), passwordHash.size());
}

// --- names

template <class Text>
static bool EqualsIgnoringCase(const Text & a, const Text & b) {
    const auto lower = [](auto c) { return c >= 'A' && c <= 'Z' ? c | 32 : +c; };
    return std::equal(a.begin(), a.end(), b.begin(), b.end(),
                      [=](auto x, auto y) { return lower(x) == lower(y); });
}

static NetKey CreateRandomKey() {
    NetKey key;
    std::copy_n(PeerRandomBytes(sizeof(key.bytes)).data(), sizeof(key.bytes), key.bytes);
    return key;
}

// Each owned chapter includes its skills for PvP, which the store therefore does not sell.
u64 PeerAccount::GetAccessMask() const {
    constexpr u32 PVP_SHIFT = 3;
    return ownedChapters | ownedChapters << PVP_SHIFT;
}

// All accounts own the skill pack of the expansion, which has no elite skills, so that the store does not offer it.
std::map<u32, u32> PeerAccount::GetFeatures() const {
    constexpr u32 EXPANSION_SKILL_PACK = 32;
    std::map<u32, u32> result = features;
    result.try_emplace(EXPANSION_SKILL_PACK, 1);
    return result;
}

bool PeerAccount::HasChapter(u32 chapter) const {
    switch (chapter) {
    case 0: return true;
    case 4: return ownedExtras & STORE_EXPANSION;
    case 5: return ownedExtras & STORE_TALES;
    default: return ownedChapters >> (chapter - 1) & 1;
    }
}

PeerCharacter * PeerAccount::FindCharacter(const std::u16string & characterName) {
    for (PeerCharacter & candidate : characters)
        if (EqualsIgnoringCase(candidate.name, characterName)) return &candidate;
    return nullptr;
}

// Describes the starting equipment. After the first session, the client sends its own summary.
static std::vector<u8> MakeStarterSummary(u32 appearance, const u32 * colors, u32 chapter, bool isPvp) {
    constexpr u32 START_LEVEL = 1, MAX_LEVEL = 20;
    CharSummary summary = {.appearance = appearance,
                           .chapter = chapter,
                           .level = isPvp ? MAX_LEVEL : START_LEVEL,
                           .isPvp = isPvp};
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

PeerCharacter & PeerAccount::AddCharacter(const std::u16string & characterName, u32 appearance,
                                          const u32 * colors, u32 chapter, bool isPvp) {
    PeerCharacter & character = characters.emplace_back();
    character.name = characterName;
    character.key = CreateRandomKey();
    character.appearance = appearance;
    character.summary = MakeStarterSummary(appearance, colors, chapter, isPvp);
    if (isPvp) character.saveData[SAVE_KEY_IS_PVP] = "1";
    return character;
}

PeerAccount * PeerAccounts::Find(const std::string & email) {
    for (PeerAccount & account : m_accounts)
        if (EqualsIgnoringCase(account.email, email)) return &account;
    return nullptr;
}

PeerAccount & PeerAccounts::Add(const std::string & email, const std::string & password) {
    PeerAccount & account = m_accounts.emplace_back();
    account.email = email;
    account.key = CreateRandomKey();
    account.ownedChapters = 0x7;  // all campaigns
    account.ownedExtras = STORE_EXPANSION | STORE_TALES;
    if (!password.empty()) account.SetPassword(password);
    m_isChanged = true;
    return account;
}

PeerAccount * PeerAccounts::FindOwner(const std::u16string & characterName) {
    for (PeerAccount & account : m_accounts)
        if (account.FindCharacter(characterName)) return &account;
    return nullptr;
}

// --- the file

static constexpr char FORMAT_PREFIX[] = "accounts of the sandbox, version ";
static constexpr char FORMAT[] = "accounts of the sandbox, version 4\n";
static constexpr char FORMAT_3[] = "accounts of the sandbox, version 3\n";  // with other access bits

static void ConvertVersion3Chapters(PeerAccount & account) {
    constexpr u64 FOURTH_CHAPTER = 0x10, FIFTH_CHAPTER = 0x20;
    // Version 3 used bit n for the n-th campaign, but purchases from the store already used the current bits.
    const u64 savedChapters = account.ownedChapters;
    account.ownedChapters = (savedChapters | savedChapters >> 1) & 0x7;
    account.ownedExtras |= (savedChapters & FOURTH_CHAPTER ? STORE_EXPANSION : 0) |
                           (savedChapters & FIFTH_CHAPTER ? STORE_TALES : 0);
}

// Older versions gave these points to all characters without saving them.
static constexpr char SAVE_KEY_HAS_INITIAL_POINTS[] = "initial points";
static void SaveInitialPoints(PeerAccount & account) {
    constexpr u32 REWARD_POINTS = 8000, FACTION_POINTS = 7500;
    const auto addPoints = [](GameSaveData & saveData, u32 stat, u32 points) {
        const std::string key = "earned" + std::to_string(stat);
        saveData[key] = std::to_string(GameGetSavedNumber(saveData, key) + points);
    };
    // Characters who earned or spent reward points may have been deleted.
    const std::string rewardPointsId = std::to_string(CHAR_STAT_REWARD_POINTS);
    bool hasPlayed = account.saveData.contains("earned" + rewardPointsId) ||
                     account.saveData.contains("spent" + rewardPointsId);
    for (PeerCharacter & character : account.characters) {
        if (!character.lastInstanceKey.map) continue;
        hasPlayed = true;
        addPoints(character.saveData, CHAR_STAT_FACTION_A, FACTION_POINTS);
    }
    if (hasPlayed) addPoints(account.saveData, CHAR_STAT_REWARD_POINTS, REWARD_POINTS);
}

static std::string ReadFile(const std::string & path) {  // empty if the file does not exist
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator(file), {}};
}

// Older versions saved products from the store instead of the features that they contain. Presets had some without a
// purchase: those add nothing.
static void ConvertProductsToFeatures(std::list<PeerAccount> & accounts) {
    PeerAccounts presets("");  // as they were at the start
    for (PeerAccount & account : accounts) {
        const PeerAccount * const preset = presets.Find(account.email);
        for (const auto & [feature, count] : std::map(account.features)) {
            const auto presetFeature = preset ? preset->features.find(feature) : account.features.end();
            const u32 boughtCount = count - (preset && presetFeature != preset->features.end()
                                                 ? std::min(presetFeature->second, count)
                                                 : 0);
            for (const StoreAccountFeature & containedFeature : StoreGetAccountFeatures(feature))
                if (containedFeature.count && boughtCount && containedFeature.feature != feature)
                    account.features[containedFeature.feature] += containedFeature.count * boughtCount;
        }
    }
}

PeerAccounts::PeerAccounts(const std::string & path) : m_path(path) {
    if (path.empty() || !Load())
        PeerAddPresets(this);
    else if (!saveData.contains(SAVE_KEY_HAS_INITIAL_POINTS))
        std::ranges::for_each(m_accounts, SaveInitialPoints);
    saveData[SAVE_KEY_HAS_INITIAL_POINTS] = "1";
}

static std::string ComputeChecksum(const std::string & data) {
    const std::vector<u8> checksum = PeerSha256({data.begin(), data.end()});
    return {checksum.begin(), checksum.end()};
}

// Removes the checksum from the end of the data. Returns false if there is none, as in older files.
static bool RemoveChecksum(std::string * data) {
    const std::string emptyChecksum = ComputeChecksum("");
    if (data->size() < emptyChecksum.size()) return false;
    const std::string content = data->substr(0, data->size() - emptyChecksum.size());
    if (ComputeChecksum(content) != data->substr(content.size())) return false;
    *data = content;
    return true;
}

bool PeerAccounts::ParseFile(const std::string & content) {
    const bool isVersion3 = content.starts_with(FORMAT_3);
    if (!isVersion3 && !content.starts_with(FORMAT)) return false;
    std::string data = content.substr(sizeof(FORMAT) - 1);
    const bool hasChecksum = RemoveChecksum(&data);
    Serializer serializer(std::move(data));
    serializer(m_accounts);
    if (isVersion3) std::ranges::for_each(m_accounts, ConvertVersion3Chapters);
    if (serializer.IsAtEnd())
        ConvertProductsToFeatures(m_accounts);
    else
        serializer(saveData);
    const bool isComplete = !serializer.HasFailed() && (hasChecksum || serializer.IsAtEnd());
    if (!isComplete) {
        m_accounts.clear();
        saveData.clear();
    }
    return isComplete;
}

// Renames the file after its version, if it has one. Never overwrites other files.
static std::string MoveToBackup(const std::string & path, const std::string & data) {
    u32 version = 0;
    sscanf(data.c_str(), "accounts of the sandbox, version %u", &version);
    const std::string firstPath = path + "." + (version ? std::to_string(version) : "old");
    std::string backupPath = firstPath;
    for (u32 number = 2; !access(backupPath.c_str(), F_OK); ++number)
        backupPath = firstPath + "." + std::to_string(number);
    // The current file stays until another one replaces it.
    if (link(path.c_str(), backupPath.c_str())) rename(path.c_str(), backupPath.c_str());
    return backupPath;
}

static bool IsFileIntact(const std::string & path) {  // compares the checksum
    const std::string content = ReadFile(path);
    std::string data = content.starts_with(FORMAT) ? content.substr(sizeof(FORMAT) - 1) : "";
    return RemoveChecksum(&data);
}

// The servers may have been killed after they wrote the new file, but before they renamed it.
static void CompleteInterruptedSave(const std::string & path) {
    const std::string newPath = path + ".new";
    if (IsFileIntact(newPath)) rename(newPath.c_str(), path.c_str());
}

// If servers of another version have run in the meantime, this version's accounts are in a renamed file. If the file
// is damaged, the spare copy is used.
bool PeerAccounts::Load() {
    CompleteInterruptedSave(m_path);
    if (access(m_path.c_str(), F_OK)) return false;
    const std::string current = ReadFile(m_path), spareCopy = ReadFile(m_path + ".before");
    // A file without a version is damaged, too.
    const bool isOtherVersion =
        !current.starts_with(FORMAT) && (current.starts_with(FORMAT_PREFIX) || spareCopy.empty());
    for (const char * backupSuffix : {".4", ".old"}) {
        const std::string previous = ReadFile(m_path + backupSuffix);
        if (!isOtherVersion || !previous.starts_with(FORMAT) || !ParseFile(previous)) continue;
        MoveToBackup(m_path, current);
        rename((m_path + backupSuffix).c_str(), m_path.c_str());
        return true;
    }
    if (ParseFile(current)) return true;
    const std::string backupPath = MoveToBackup(m_path, current);
    m_isChanged = !isOtherVersion && ParseFile(spareCopy);
    fprintf(stderr, "%s is damaged%s The old file was kept as %s\n", m_path.c_str(),
            m_isChanged ? ": up to an hour of play is lost."
                        : " or has another version: all accounts start anew.",
            backupPath.c_str());
    return m_isChanged;
}

static i64 GetFileTimeSeconds(const std::string & path) {  // 0 if the file does not exist
    struct stat file;
    return stat(path.c_str(), &file) ? 0 : file.st_mtime;
}

// The current file becomes the spare copy just before it is replaced, so one damaged file never affects both. The old
// copy stays until then, even if the servers are killed here.
static void UpdateSpareCopy(const std::string & path, bool isFirstSave) {
    constexpr i64 MIN_AGE_SECONDS = 3600;
    const std::string sparePath = path + ".before", newSparePath = sparePath + ".new";
    const bool isOld = std::abs(GetFileTimeSeconds(path) - GetFileTimeSeconds(sparePath)) >= MIN_AGE_SECONDS;
    if ((!isFirstSave && !isOld) || !IsFileIntact(path)) return;
    unlink(newSparePath.c_str());  // left by servers that were killed here
    if (!link(path.c_str(), newSparePath.c_str())) rename(newSparePath.c_str(), sparePath.c_str());
}

// Replaces the current file only after the new one has reached the disk.
static bool FinishSave(FILE * file, const std::string & path, bool isFirstSave) {
    const bool isWritten = !fsync(fileno(file));
    if (isWritten) UpdateSpareCopy(path, isFirstSave);
    const bool isSaved = isWritten && !rename((path + ".new").c_str(), path.c_str());
    if (!isSaved) perror(path.c_str());
    fclose(file);
    return isSaved;
}

// Another thread waits for the disk, so the game does not stop. If the servers are killed, a complete file remains.
bool PeerAccounts::Save() {
    if (!std::exchange(m_isChanged, false) || m_path.empty()) return true;
    const bool wasLastSaveDone = !m_saveResult.valid() || m_saveResult.get();
    if (!wasLastSaveDone) m_lastSavedData.clear();
    Serializer serializer;
    serializer(m_accounts, saveData);
    if (serializer.Data() == m_lastSavedData) return true;
    const std::string checksum = ComputeChecksum(serializer.Data());
    FILE * file = fopen((m_path + ".new").c_str(), "wb");
    const bool isWritten =
        file && fputs(FORMAT, file) >= 0 &&
        fwrite(serializer.Data().data(), 1, serializer.Data().size(), file) == serializer.Data().size() &&
        fwrite(checksum.data(), 1, checksum.size(), file) == checksum.size() && !fflush(file);
    if (!isWritten) {
        perror(m_path.c_str());
        if (file) fclose(file);
        return false;
    }
    m_lastSavedData = serializer.Data();
    m_saveResult =
        std::async(std::launch::async, FinishSave, file, m_path, std::exchange(m_isFirstSave, false));
    return wasLastSaveDone;
}
