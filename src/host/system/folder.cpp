#include "host/system/folder.h"
#include "host/system/file.h"
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <pwd.h>
#include <string>
#include <unistd.h>

static std::string GetHomeFolder() {
    const char * home = std::getenv("HOME");
    if (home && *home == '/') return home;
    char buffer[4096];
    passwd entryBuffer;
    passwd * passwordEntry = nullptr;
    getpwuid_r(getuid(), &entryBuffer, buffer, sizeof(buffer), &passwordEntry);
    return passwordEntry ? passwordEntry->pw_dir : "/";
}

// The folder in an environment variable, or the first of a list. Relative paths are ignored.
static std::string GetFolderVariable(const char * name, const std::string & defaultFolder) {
    const char * value = std::getenv(name);
    if (!value || *value != '/') return defaultFolder;
    return std::string(value, std::strcspn(value, ":"));  // the first folder of a list
}

static std::string GetSettingsFolder() {
    return GetFolderVariable("XDG_CONFIG_HOME", GetHomeFolder() + "/.config");
}
static std::string GetDataFolder() {
    return GetFolderVariable("XDG_DATA_HOME", GetHomeFolder() + "/.local/share");
}

// Returns the folder that the user has chosen in user-dirs.dirs, by a line such as XDG_DESKTOP_DIR="$HOME/Desktop".
static std::string GetUserFolder(const char * name, const char * defaultFolder) {
    static constexpr char HOME_PREFIX[] = "$HOME";
    std::string folder = GetHomeFolder() + defaultFolder;
    FILE * file = std::fopen((GetSettingsFolder() + "/user-dirs.dirs").c_str(), "re");
    if (!file) return folder;
    char line[4096];
    const usize nameLength = std::strlen(name);
    while (std::fgets(line, sizeof(line), file)) {
        if (std::strncmp(line, name, nameLength) != 0 || std::strncmp(line + nameLength, "=\"", 2) != 0)
            continue;
        const char * value = line + nameLength + 2;
        const usize length = std::strcspn(value, "\"\n");
        if (value[length] != '"') continue;
        const std::string text(value, length);
        if (text[0] == '/') folder = text;
        if (!text.compare(0, sizeof(HOME_PREFIX) - 1, HOME_PREFIX))
            folder = GetHomeFolder() + text.substr(sizeof(HOME_PREFIX) - 1);
    }
    std::fclose(file);
    return folder;
}

static std::string GetFolderPath(HostKnownFolder folder) {
    switch (folder) {
    case HOST_FOLDER_HOME: return GetHomeFolder();
    case HOST_FOLDER_DOCUMENTS: return GetUserFolder("XDG_DOCUMENTS_DIR", "/Documents");
    case HOST_FOLDER_DESKTOP: return GetUserFolder("XDG_DESKTOP_DIR", "/Desktop");
    case HOST_FOLDER_MENU: return GetDataFolder() + "/applications";
    case HOST_FOLDER_DATA: return GetDataFolder();
    case HOST_FOLDER_SETTINGS: return GetSettingsFolder();
    case HOST_FOLDER_COMMON_MENU:
        return GetFolderVariable("XDG_DATA_DIRS", "/usr/local/share") + "/applications";
    case HOST_FOLDER_COMMON_DATA: return GetFolderVariable("XDG_DATA_DIRS", "/usr/local/share");
    case HOST_FOLDER_COMMON_SETTINGS: return GetFolderVariable("XDG_CONFIG_DIRS", "/etc/xdg");
    case HOST_FOLDER_RUNTIME:
        return GetFolderVariable("XDG_RUNTIME_DIR",
                                 GetFolderVariable("XDG_CACHE_HOME", GetHomeFolder() + "/.cache"));
    case HOST_FOLDER_TEMP: return GetFolderVariable("TMPDIR", "/tmp");
    }
    return {};
}

u32 HostFolderGetKnown(HostKnownFolder folder, char16_t * dest, u32 chars) {
    std::string path = GetFolderPath(folder);
    while (path.size() > 1 && path.back() == '/') path.pop_back();
    return HostPathFromSystem(dest, chars, path.c_str());
}
