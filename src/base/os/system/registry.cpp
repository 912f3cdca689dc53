/*
 * Keeps settings in a tree of named keys, one text file per root. A handle holds only a folder and
 * a path, so reading calls load and parse the whole file again and see what other processes have
 * saved since. Changes go through ChangeRegistryFile, which takes the lock, loads the file,
 * applies a callback and saves, in that order. Only keys that were created or given a value are
 * stored; their parents exist implicitly, as prefixes of stored paths.
 */
#include "base/os/system/registry.h"
#include "base/os/system/path.h"
#include "base/os/system/regfile.h"
#include "base/rtl/log.h"
#include "base/rtl/product.h"
#include "base/rtl/str.h"
#include "host/system/file.h"
#include "host/system/folder.h"
#include "host/system/thread.h"
#include <algorithm>

// The object behind a handle. It keeps neither a lock nor content, so it stays usable when another
// process changes the file or deletes the key.
struct RegKey {
    HostKnownFolder folder;  // contains the root's file
    std::u16string path;     // empty: the root
};

// The roots are static objects, so OsRegCloseKey must not delete them.
static RegKey s_machine{HOST_FOLDER_COMMON_SETTINGS, {}};
static RegKey s_user{HOST_FOLDER_SETTINGS, {}};

// A const at namespace scope is local to its source file by default; the extern declarations in
// the header make these two visible elsewhere.
const HRegKey REG_LOCAL_MACHINE = &s_machine;
const HRegKey REG_CURRENT_USER = &s_user;

// --- files ---

static constexpr u64 MAX_FILE_BYTES = 16 << 20;

// Builds the path of a file in the program's own subfolder of the settings folder. `path` must
// have room for MAX_PATH characters, and is not written if the result is false.
static bool GetFilePath(HostKnownFolder folder, const char16_t * name, char16_t * path) {
    char16_t settingsFolder[MAX_PATH];
    if (!HostFolderGetKnown(folder, settingsFolder, MAX_PATH)) return false;
    PathCombine(settingsFolder, settingsFolder, ProductGetShortName(), MAX_PATH);
    PathCombine(path, settingsFolder, name, MAX_PATH);
    return true;
}

// False: the file exists, but cannot be read.
static bool LoadRegistryFile(HostKnownFolder folder, RegFile * content) {
    char16_t path[MAX_PATH];
    *content = {};
    if (!GetFilePath(folder, u"registry.txt", path)) return false;
    HostFile * file = HostFileOpen(path, HOST_FILE_READ | HOST_FILE_SHARE_READ | HOST_FILE_SHARE_WRITE);
    // A missing file or folder is a root without keys, which counts as success with empty content.
    // Any other error must be reported, or the next change would replace a file that does exist.
    if (!file) return HostError() == HOST_ERROR_FILE_NOT_FOUND || HostError() == HOST_ERROR_PATH_NOT_FOUND;
    u64 bytes = 0;
    std::string text;
    // The size is checked before the buffer is allocated. A file above the limit counts as
    // unreadable, so it is not overwritten either.
    bool isRead = HostFileGetSize(file, &bytes) && bytes <= MAX_FILE_BYTES;
    if (isRead) {
        text.resize(bytes);
        // A partial read is a failure: parsing it would drop the keys at the end, and the next
        // save would make that loss permanent.
        isRead = HostFileRead(file, HOST_FILE_START, text.data(), bytes) == bytes;
    }
    HostFileClose(file);
    if (isRead) *content = RegFileParse(text.data(), text.size());
    return isRead;
}

// For callers that only read: an unreadable file looks like an empty root to them.
static RegFile LoadRegistryFile(HostKnownFolder folder) {
    RegFile content;
    LoadRegistryFile(folder, &content);
    return content;
}

// Locks a root while its file is read, changed and replaced, so that no process overwrites another one's changes. If
// the root has no file, the lock file is deleted again.
class CWriteLock {
public:
    // Tries to get the lock for at least five seconds (5000 tries with a sleep of 1 ms between
    // them), and gives up at once on errors that waiting does not cure. The caller has to test the
    // object, since a failure shows only there.
    explicit CWriteLock(HostKnownFolder folder) : m_folder(folder) {
        constexpr u32 MAX_TRIES = 5000;  // about a millisecond each
        if (!GetFilePath(folder, u"registry.lock", m_path)) return;
        for (u32 i = 0; i < MAX_TRIES && !m_file; ++i) {
            if (i) HostSleep(1);
            // This is repeated in each try, because the destructor in another process may have
            // removed the folder in the meantime.
            if (PathCreateDirectory(m_path, PATH_CREATE_ALL | PATH_NAMES_FILE) != PATH_CREATED) return;
            // The file is opened without sharing, so the open handle itself is the lock.
            m_file = HostFileOpen(m_path, HOST_FILE_WRITE | HOST_FILE_CREATE);
            // A sharing violation means that somebody else holds the lock. A missing path means
            // that the folder was removed between its creation above and the opening.
            const bool shouldRetry =
                HostError() == HOST_ERROR_SHARING_VIOLATION || HostError() == HOST_ERROR_PATH_NOT_FOUND;
            if (!m_file && !shouldRetry) return;
        }
    }
    ~CWriteLock() {
        if (!m_file) return;
        char16_t content[MAX_PATH];
        // This is checked while the lock is still held, so no other process that uses the lock can
        // be creating the content at the same time.
        const bool isEmpty = GetFilePath(m_folder, u"registry.txt", content) && !PathIsFile(content);
        // The lock file is deleted before its handle is closed. In the other order, another
        // process could take the lock in between and have its file deleted. The folders can only
        // go after the handle is closed.
        if (isEmpty) PathDeleteFile(m_path);
        HostFileClose(m_file);
        if (isEmpty) PathRemoveDirectories(m_path, PATH_NAMES_FILE);
    }
    // A copy would close the same handle a second time.
    CWriteLock(const CWriteLock &) = delete;
    CWriteLock & operator=(const CWriteLock &) = delete;

    explicit operator bool() const { return m_file; }

private:
    HostKnownFolder m_folder;
    char16_t m_path[MAX_PATH];
    HostFile * m_file = nullptr;
};

// The caller must hold the root's CWriteLock. A root without keys is stored as no file at all,
// which is what lets the lock's destructor tidy up.
static bool SaveRegistryFile(HostKnownFolder folder, const RegFile & content) {
    char16_t path[MAX_PATH];
    GetFilePath(folder, u"registry.txt", path);
    if (content.keys.empty()) {
        char16_t leftoverPath[MAX_PATH];
        GetFilePath(folder, u"registry.txt.new", leftoverPath);
        HostPathDelete(leftoverPath);  // left behind by a process that was killed
        return HostPathDelete(path);
    }
    const std::string text = RegFileFormat(content);
    return HostFileReplace(path, text.data(), text.size());
}

// Applies `change` to the root's content and saves it. False: `change` returned false, or saving failed.
template <class Change>
static bool ChangeRegistryFile(HostKnownFolder folder, Change change) {
    // The lock comes before loading and lasts until the function returns, after saving. A change
    // based on content loaded earlier could undo that of another process.
    const CWriteLock lock(folder);
    if (!lock) return false;
    RegFile file;
    // If it cannot be read, saving would lose its content.
    const bool isRead = LoadRegistryFile(folder, &file);
    // A callback that returns false leaves the file as it is, and this is not logged as an error.
    if (isRead && !change(&file)) return false;
    if (isRead && SaveRegistryFile(folder, file)) return true;
    LogMsg(LOG_ERROR, "Registry: writing failed %#x", HostError());
    return false;
}

// --- keys ---

static bool EqualsIgnoreCase(const std::u16string & a, const std::u16string & b) {
    return a.size() == b.size() && !StrCmpI(a.c_str(), b.c_str());
}

// True at any depth, but not for the parent itself. The separator is checked so that
// "Software\MakerX" is not taken for a subkey of "Software\Maker". The length comparison must come
// first, as it makes the index valid.
static bool IsSubkey(const std::u16string & path, const std::u16string & parent) {
    return path.size() > parent.size() && path[parent.size()] == '\\' &&
           !StrCmpI(path.c_str(), parent.c_str(), static_cast<u32>(parent.size()));
}

// The result points into `file->keys`, so adding or erasing keys invalidates it.
static RegFileKey * FindKey(RegFile * file, const std::u16string & path) {
    const auto key = std::find_if(file->keys.begin(), file->keys.end(), [&](const RegFileKey & candidate) {
        return EqualsIgnoreCase(candidate.path, path);
    });
    return key == file->keys.end() ? nullptr : &*key;
}

// Accepts a null key, so that the result of FindKey can be passed on unchecked.
static RegFileValue * FindValue(RegFileKey * key, const char16_t * name) {
    if (!key) return nullptr;
    const auto value =
        std::find_if(key->values.begin(), key->values.end(),
                     [&](const RegFileValue & candidate) { return EqualsIgnoreCase(candidate.name, name); });
    return value == key->values.end() ? nullptr : &*value;
}

// Under "Software", the name "Maker\" gives "Software\Maker". An empty name gives the key's own
// path, and under a root the name alone is the path. Trailing backslashes are dropped, so that
// equal keys have equal paths.
static std::u16string JoinKeyPath(HRegKey key, const char16_t * name) {
    std::u16string path = key->path;
    if (!path.empty() && *name) path += '\\';
    path += name;
    while (!path.empty() && path.back() == '\\') path.pop_back();
    return path;
}

// Control characters cannot be represented in the file.
static bool IsStorablePath(const std::u16string & path) {
    // The empty path is the root, which cannot be created and holds no values.
    return !path.empty() &&
           std::none_of(path.begin(), path.end(), [](char16_t character) { return character < ' '; });
}

HRegKey OsRegOpenKey(HRegKey key, const char16_t * name, RegAccess access) {
    ASSERT(key);
    ASSERT(name);
    const std::u16string path = JoinKeyPath(key, name);
    RegFile file = LoadRegistryFile(key->folder);
    // With only "Software\Maker\Program" stored, "Software\Maker" can be opened too.
    const auto isKeyOrSubkey = [&](const RegFileKey & candidate) {
        return EqualsIgnoreCase(candidate.path, path) || IsSubkey(candidate.path, path);
    };
    if (std::none_of(file.keys.begin(), file.keys.end(), isKeyOrSubkey)) return nullptr;
    // The temporary lock only tests whether the root can be written, and is released at once. The
    // access is not kept in the handle; later changes take the lock themselves.
    if (access == REG_WRITE && !CWriteLock(key->folder)) return nullptr;
    return new RegKey{key->folder, path};
}

HRegKey OsRegCreateKey(HRegKey key, const char16_t * name) {
    ASSERT(key);
    ASSERT(name);
    const std::u16string path = JoinKeyPath(key, name);
    if (!IsStorablePath(path)) return nullptr;
    if (HRegKey existingKey = OsRegOpenKey(key, name, REG_WRITE)) return existingKey;
    // The key is searched for again under the lock, since another process may have created it
    // after the attempt to open it.
    const bool isCreated = ChangeRegistryFile(key->folder, [&](RegFile * file) {
        if (!FindKey(file, path)) file->keys.push_back({path, {}});
        return true;
    });
    return isCreated ? new RegKey{key->folder, path} : nullptr;
}

void OsRegCloseKey(HRegKey key) {
    // Deleting null does nothing, so a failed open needs no check before closing.
    if (key != REG_LOCAL_MACHINE && key != REG_CURRENT_USER) delete key;
}

std::vector<std::u16string> OsRegEnumKeys(HRegKey key) {
    std::vector<std::u16string> names;
    if (!key) return names;
    // The reference to the member keeps the whole temporary RegFile alive during the loop.
    for (const RegFileKey & candidate : LoadRegistryFile(key->folder).keys) {
        if (!key->path.empty() && !IsSubkey(candidate.path, key->path)) continue;
        // Cuts out the path component after the key. For the key "Software", start is 9, and in
        // "Software\Maker\Program" the next backslash is at 14, which gives "Maker". Without
        // another backslash, find returns npos, and the count is large enough to take the rest.
        // Several stored paths can give the same name, hence the check for known ones.
        const usize start = key->path.empty() ? 0 : key->path.size() + 1;
        const std::u16string name = candidate.path.substr(start, candidate.path.find(u'\\', start) - start);
        if (std::ranges::none_of(names,
                                 [&](const std::u16string & known) { return EqualsIgnoreCase(known, name); }))
            names.push_back(name);
    }
    return names;
}

bool OsRegDeleteKey(HRegKey key, const char16_t * name) {
    ASSERT(name);
    if (!key) return false;
    const std::u16string path = JoinKeyPath(key, name);
    return ChangeRegistryFile(key->folder, [&](RegFile * file) {
        const RegFileKey * storedKey = FindKey(file, path);
        const auto isSubkey = [&](const RegFileKey & candidate) { return IsSubkey(candidate.path, path); };
        // Both conditions are tested under the lock, so no subkey can appear before the key is
        // erased. A key that exists only through its subkeys is refused as well.
        if (!storedKey || std::any_of(file->keys.begin(), file->keys.end(), isSubkey)) return false;
        // Turns the pointer into an index. Parents that existed only through this key disappear
        // with it.
        file->keys.erase(file->keys.begin() + (storedKey - file->keys.data()));
        return true;
    });
}

// --- values ---

void OsRegDeleteValue(HRegKey key, const char16_t * valueName) {
    ASSERT(valueName);
    if (!key) return;
    ChangeRegistryFile(key->folder, [&](RegFile * file) {
        RegFileKey * storedKey = FindKey(file, key->path);
        const RegFileValue * storedValue = FindValue(storedKey, valueName);
        // Nothing to delete: returning false avoids rewriting the file.
        if (!storedValue) return false;
        storedKey->values.erase(storedKey->values.begin() + (storedValue - storedKey->values.data()));
        return true;
    });
}

void OsRegGetString(HRegKey key, const char16_t * valueName, u32 chars, char16_t * dest) {
    ASSERT(valueName);
    ASSERT(chars);
    ASSERT(dest);
    *dest = 0;
    if (!key) return;
    RegFile file = LoadRegistryFile(key->folder);
    const RegFileValue * storedValue = FindValue(FindKey(&file, key->path), valueName);
    // The text must leave room for the terminating zero: 10 characters need `chars` to be at least
    // 11. A longer text is not cut off, but leaves the result empty.
    if (storedValue && !storedValue->isNumber && storedValue->text.size() < chars)
        StrCopy(dest, storedValue->text.c_str(), chars);
}

bool OsRegGetDword(HRegKey key, const char16_t * valueName, u32 * result) {
    ASSERT(valueName);
    ASSERT(result);
    *result = 0;
    if (!key) return false;
    RegFile file = LoadRegistryFile(key->folder);
    const RegFileValue * storedValue = FindValue(FindKey(&file, key->path), valueName);
    // The return value tells a stored 0 from a missing value or a string.
    if (!storedValue || !storedValue->isNumber) return false;
    *result = storedValue->number;
    return true;
}

// Creates or replaces a value. The whole entry is replaced, so a number can become a string, and
// the name takes on the new spelling. If the key was deleted after the handle was opened, this
// stores it again.
static bool SetValue(HRegKey key, const RegFileValue & value) {
    if (!key || !IsStorablePath(key->path)) return false;
    return ChangeRegistryFile(key->folder, [&](RegFile * file) {
        RegFileKey * storedKey = FindKey(file, key->path);
        // The key exists only implicitly, through its subkeys.
        if (!storedKey) storedKey = &file->keys.emplace_back(RegFileKey{key->path, {}});
        if (RegFileValue * storedValue = FindValue(storedKey, value.name.c_str()))
            *storedValue = value;
        else
            storedKey->values.push_back(value);
        return true;
    });
}

bool OsRegSetString(HRegKey key, const char16_t * valueName, const char16_t * text) {
    ASSERT(valueName);
    ASSERT(text);
    return SetValue(key, {.name = valueName, .text = text, .number = 0, .isNumber = false});
}

bool OsRegSetDword(HRegKey key, const char16_t * valueName, u32 number) {
    ASSERT(valueName);
    return SetValue(key, {valueName, {}, number, true});
}

void OsRegGetProgramString(const char16_t * program, const char16_t * valueName, char16_t * dest, u32 chars) {
    ASSERT(program);
    ASSERT(valueName);
    ASSERT(dest);
    ASSERT(chars);
    *dest = 0;
    const std::u16string path = std::u16string(u"Software\\") + program;
    HRegKey key = OsRegOpenKey(REG_LOCAL_MACHINE, path.c_str(), REG_READ);
    // The choice is made per key, not per value: if the computer's key exists but lacks the value,
    // the user's key is not consulted.
    if (!key) key = OsRegOpenKey(REG_CURRENT_USER, path.c_str(), REG_READ);
    if (!key) return;
    OsRegGetString(key, valueName, chars, dest);
    OsRegCloseKey(key);
}
