#include "host/system/folder.h"
#include "host/system/file.h"
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <pwd.h>
#include <string>
#include <unistd.h>

static std::string Home() {
    const char * home = std::getenv("HOME");
    if (home && *home == '/') return home;
    char buffer[4096];
    passwd entry;
    passwd * found = nullptr;
    getpwuid_r(getuid(), &entry, buffer, sizeof(buffer), &found);
    return found ? found->pw_dir : "/";
}

// A variable's folder, the first of a list; only full paths count.
static std::string Variable(const char * name, const std::string & otherwise) {
    const char * value = std::getenv(name);
    if (!value || *value != '/') return otherwise;
    return std::string(value, std::strcspn(value, ":"));
}

static std::string SettingsFolder() { return Variable("XDG_CONFIG_HOME", Home() + "/.config"); }
static std::string DataFolder() { return Variable("XDG_DATA_HOME", Home() + "/.local/share"); }

// The user's own choice: a line NAME="$HOME/folder" or NAME="/folder" of user-dirs.dirs.
static std::string ChosenFolder(const char * name, const char * usual) {
    static constexpr char HOME_MARK[] = "$HOME";
    std::string folder = Home() + usual;
    FILE * file = std::fopen((SettingsFolder() + "/user-dirs.dirs").c_str(), "re");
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
        if (!text.compare(0, sizeof(HOME_MARK) - 1, HOME_MARK))
            folder = Home() + text.substr(sizeof(HOME_MARK) - 1);
    }
    std::fclose(file);
    return folder;
}

static std::string FolderOf(HostKnownFolder folder) {
    switch (folder) {
    case HOST_FOLDER_HOME: return Home();
    case HOST_FOLDER_DOCUMENTS: return ChosenFolder("XDG_DOCUMENTS_DIR", "/Documents");
    case HOST_FOLDER_DESKTOP: return ChosenFolder("XDG_DESKTOP_DIR", "/Desktop");
    case HOST_FOLDER_MENU: return DataFolder() + "/applications";
    case HOST_FOLDER_DATA: return DataFolder();
    case HOST_FOLDER_SETTINGS: return SettingsFolder();
    case HOST_FOLDER_COMMON_MENU: return Variable("XDG_DATA_DIRS", "/usr/local/share") + "/applications";
    case HOST_FOLDER_COMMON_DATA: return Variable("XDG_DATA_DIRS", "/usr/local/share");
    case HOST_FOLDER_COMMON_SETTINGS: return Variable("XDG_CONFIG_DIRS", "/etc/xdg");
    case HOST_FOLDER_RUNTIME:
        return Variable("XDG_RUNTIME_DIR", Variable("XDG_CACHE_HOME", Home() + "/.cache"));
    case HOST_FOLDER_TEMP: return Variable("TMPDIR", "/tmp");
    }
    return {};
}

u32 HostFolderGetKnown(HostKnownFolder folder, char16_t * dest, u32 chars) {
    std::string path = FolderOf(folder);
    while (path.size() > 1 && path.back() == '/') path.pop_back();
    return HostPathFromSystem(dest, chars, path.c_str());
}
