#include "base/os/install/install.h"
#include "base/os/dialog/osdialog.h"
#include "base/os/install/installstep.h"
#include "base/os/install/patch.h"
#include "base/os/system/ansi.h"
#include "base/os/system/appinfo.h"
#include "base/os/system/path.h"
#include "base/rtl/log.h"
#include "base/rtl/product.h"
#include "base/rtl/str.h"
#include "host/system/file.h"
#include "host/system/folder.h"
#include "host/system/relaunch.h"

static const char * s_texts[IN_TEXTS];
static char16_t s_productName[MAX_PATH];
static char16_t s_key[MAX_PATH];  // the registry key of the installation, in either root

static constexpr char16_t DEVELOPER_KEY[] = u"Software\\" PRODUCT_DEVELOPER "\\";
static constexpr char16_t UNINSTALL_KEY[] = u"Software\\Microsoft\\Windows\\CurrentVersion\\Uninstall\\";

// --- texts ---

void InInitialize(const char * const (&texts)[IN_TEXTS]) {
    ASSERT(!s_key[0]);
    std::copy(std::begin(texts), std::end(texts), s_texts);
    InStrGetW(IN_TEXT_PRODUCT, MAX_PATH, s_productName);
    StrPrintf(s_key, MAX_PATH, u"%s%s", DEVELOPER_KEY, ProductGetName());
}

const char * InStrGet(u32 index) {
    ASSERT(index < IN_TEXTS);
    return s_texts[index];
}

char16_t * InStrGetW(u32 index, u32 chars, char16_t * dest) {
    StrAnsiToWide(dest, InStrGet(index), chars);
    return dest;
}

const char16_t * IInStrGetLocalizedGameName() { return s_productName; }

// --- registry ---

struct ScopeRoot {
    InScope scope;
    HRegKey root;
};
static const ScopeRoot ROOTS[] = {
    // The user's settings take precedence.
    {IN_SCOPE_CURRENT_USER, REG_CURRENT_USER},
    {IN_SCOPE_ALL_USERS, REG_LOCAL_MACHINE},
};

InScope InRegReadString(u32 chars, char16_t * dest, const char16_t * keyName, const char16_t * valueName) {
    *dest = 0;
    for (const ScopeRoot & entry : ROOTS) {
        HRegKey key = OsRegOpenKey(entry.root, keyName, REG_READ);
        OsRegGetString(key, valueName, chars, dest);
        OsRegCloseKey(key);
        if (*dest) return entry.scope;
    }
    return IN_SCOPE_NONE;
}

static InScope ReadString(const char16_t * value, u32 chars, char16_t * dest) {
    ASSERT(s_key[0]);
    return InRegReadString(chars, dest, s_key, value);
}

bool InGetInstallPath(u32 chars, char16_t * dest) {
    ReadString(u"Path", chars, dest);
    return PathFromString(dest, dest, chars);
}

void InGetCdPath(char16_t * dest, u32 chars) { ReadString(u"CD", chars, dest); }

i32 InGetTerritory() {
    ASSERT(s_key[0]);
    for (const ScopeRoot & entry : ROOTS) {
        u32 territory;
        HRegKey key = OsRegOpenKey(entry.root, s_key, REG_READ);
        const bool isFound = OsRegGetDword(key, u"Territory", &territory);
        OsRegCloseKey(key);
        if (isFound) return static_cast<i32>(territory);
    }
    return -1;
}

// Opens the key of the existing installation for writing; null: there is none, or it is not writable.
static HRegKey OpenInstallationKey() {
    char16_t path[MAX_PATH];
    const InScope scope = ReadString(u"Path", MAX_PATH, path);
    for (const ScopeRoot & entry : ROOTS)
        if (entry.scope == scope) return OsRegOpenKey(entry.root, s_key, REG_WRITE);
    return nullptr;
}

void InSetTerritory(u32 territory) {
    HRegKey key = OpenInstallationKey();
    OsRegSetDword(key, u"Territory", territory);
    OsRegCloseKey(key);
}

void InSetChapterInstalled(u32 chapter) {
    char16_t valueName[32];
    StrPrintf(valueName, ArrayLength(valueName), u"Chapter %u", chapter);
    HRegKey key = OpenInstallationKey();
    OsRegSetString(key, valueName, u"1");
    OsRegCloseKey(key);
}

void InGetUserDataPath(char16_t * dest, u32 chars) {
    char16_t documents[MAX_PATH];
    *dest = 0;
    if (PathGetPersonalDir(documents, MAX_PATH)) PathCombine(dest, documents, s_productName, chars);
}

// --- menu entries ---

// There is no system-wide list of programs to uninstall here, so the menu entry offers it.
static constexpr char UNINSTALL_ACTION[] = "Actions=uninstall;\n"
                                           "\n"
                                           "[Desktop Action uninstall]\n"
                                           "Name=Uninstall\n"
                                           "Name[de]=Deinstallieren\n"
                                           "Name[es]=Desinstalar\n"
                                           "Name[fr]=D\u00e9sinstaller\n"
                                           "Name[it]=Disinstalla\n"
                                           "Name[ja]=\u30a2\u30f3\u30a4\u30f3\u30b9\u30c8\u30fc\u30eb\n"
                                           "Name[ko]=\uc81c\uac70\n"
                                           "Name[pl]=Odinstaluj\n"
                                           "Name[ru]=\u0423\u0434\u0430\u043b\u0438\u0442\u044c\n"
                                           "Name[zh_CN]=\u5378\u8f7d\n"
                                           "Name[zh_TW]=\u89e3\u9664\u5b89\u88dd\n";

// In a quoted argument of Exec, some characters are escaped with a backslash, and '%' is doubled. Each backslash must
// then be doubled again for the file format.
static std::string QuoteForEntry(const char * argument) {
    std::string quoted = "\"";
    for (const char * cursor = argument; *cursor; ++cursor) {
        if (StrChrA("\"`$\\", *cursor)) quoted += "\\\\";
        if (*cursor == '\\') quoted += '\\';
        if (*cursor == '%') quoted += '%';
        quoted += *cursor;
    }
    return quoted + "\"";
}

static std::string FormatEntryStart(const char * name) {
    return std::string("[Desktop Entry]\nType=Application\nCategories=Game;\nName=") + name + "\n";
}

static std::string FormatProgramEntry(const char * name, const char16_t * program) {
    char path[MAX_PATH * 4];
    if (!HostPathToSystem(path, sizeof(path), program)) return {};
    const std::string exec = "Exec=" + QuoteForEntry(path);
    return FormatEntryStart(name) + "StartupWMClass=" PRODUCT_NAME "\n" + exec + "\n" + UNINSTALL_ACTION +
           exec + " -uninstall\n";
}

// Entries of type Link are missing from most desktop menus, so this starts xdg-open.
static std::string FormatPageEntry(const char * name, const char * address) {
    return FormatEntryStart(name) + "Exec=xdg-open " + QuoteForEntry(address) + "\n";
}

struct Menu {
    HostKnownFolder folder;
    InScope scope;
    bool isDesktop;  // the entry is placed directly on the desktop, without web pages
};
static constexpr Menu MENUS[] = {
    {HOST_FOLDER_COMMON_MENU, IN_SCOPE_ALL_USERS, false},
    {HOST_FOLDER_MENU, IN_SCOPE_CURRENT_USER, false},
    {HOST_FOLDER_DESKTOP, IN_SCOPE_CURRENT_USER, true},
};

static void AddEntry(InSteps * steps, const char16_t * folder, InText name, std::string text, InScope scope) {
    char16_t file[MAX_PATH];
    char16_t path[MAX_PATH];
    InStrGetW(name, MAX_PATH, file);
    StrAppend(file, u".desktop", MAX_PATH);
    PathCombine(path, folder, file, MAX_PATH);
    steps->push_back(std::make_unique<CInFile>(path, std::move(text), scope, IN_OPTIONAL));
}

// Removes all existing entries from the product's folder, because their names may differ from the new ones, for
// instance in another language.
static void AddLeftoverEntries(InSteps * steps, const char16_t * folder, InScope scope) {
    char16_t pattern[MAX_PATH];
    TArray<PathFindResult> leftovers;
    PathCombine(pattern, folder, u"*.desktop", MAX_PATH);
    PathFindFiles(&leftovers, pattern, PATH_FIND_FILES);
    for (const PathFindResult & entry : leftovers)
        steps->push_back(std::make_unique<CInLeftoverFile>(entry.path, scope));
}

static void AddMenu(InSteps * steps, const Menu & menu, const char16_t * program) {
    char16_t folder[MAX_PATH];
    if (!HostFolderGetKnown(menu.folder, folder, MAX_PATH)) return;
    // Without a highest folder, this one is never removed: other programs use it, too.
    steps->push_back(std::make_unique<CInFolder>(folder, u"", menu.scope, IN_OPTIONAL));
    if (!menu.isDesktop) {
        PathCombine(folder, folder, s_productName, MAX_PATH);
        steps->push_back(std::make_unique<CInFolder>(folder, folder, menu.scope, IN_OPTIONAL));
        AddLeftoverEntries(steps, folder, menu.scope);
    }
    AddEntry(steps, folder, IN_TEXT_PRODUCT, FormatProgramEntry(InStrGet(IN_TEXT_PRODUCT), program),
             menu.scope);
    if (menu.isDesktop) return;
    struct Page {
        InText name;
        InText address;
    };
    for (const Page & page :
         {Page{IN_TEXT_WEB_NAME, IN_TEXT_WEB_ADDRESS}, Page{IN_TEXT_SUPPORT_NAME, IN_TEXT_SUPPORT_ADDRESS}})
        AddEntry(steps, folder, page.name, FormatPageEntry(InStrGet(page.name), InStrGet(page.address)),
                 menu.scope);
}

// --- installation steps ---

static void AddRegistrySteps(InSteps * steps, const std::u16string & key,
                             const std::u16string & valueName = {}, const std::u16string & valueText = {}) {
    for (const InScope scope : {IN_SCOPE_ALL_USERS, IN_SCOPE_CURRENT_USER})
        steps->push_back(std::make_unique<CInRegistry>(scope, key, valueName, valueText));
}

// Returns the highest folder that the installation creates. Uninstalling deletes empty folders up to this one, since
// those above existed before.
static std::u16string FindHighestNewFolder(const char16_t * folder) {
    HostFileInfo info;
    std::u16string highestNewFolder, ancestor = folder;
    for (; !ancestor.empty() && !HostPathGetInfo(ancestor.c_str(), &info);
         ancestor = InGetParentFolder(ancestor))
        highestNewFolder = ancestor;
    if (!highestNewFolder.empty()) return highestNewFolder;

    char16_t storedFolder[MAX_PATH];  // already installed: use the folder that was stored then
    ReadString(u"Folder", MAX_PATH, storedFolder);
    const u32 length = StrLen(storedFolder);
    const bool isAbove = length && !StrCmpI(folder, storedFolder, length) && folder[length] == '\\';
    return isAbove ? storedFolder : folder;
}

static void AddLeftoverFile(InSteps * steps, const char16_t * folder, const char16_t * name) {
    char16_t path[MAX_PATH];
    PathCombine(path, folder, name, MAX_PATH);
    steps->push_back(std::make_unique<CInLeftoverFile>(path));
}

// Adds files that the program writes next to the executable. Those in the player's documents are kept, and only an
// empty folder is deleted there.
static void AddLeftoverFiles(InSteps * steps, const char16_t * program) {
    char16_t folder[MAX_PATH], dataFolder[MAX_PATH], name[MAX_PATH];
    PathGetDir(folder, program, MAX_PATH);
    OsGetDataFolder(dataFolder, MAX_PATH);
    steps->push_back(std::make_unique<CInFolder>(dataFolder, dataFolder));
    for (const char16_t * ext : {u".dat", u".ini", u".tmp", u".new", u".try"}) {
        PathSetExt(name, PathGetFileName(program), ext, MAX_PATH);
        AddLeftoverFile(steps, folder, name);
    }
    for (const char16_t * report :
         {u"" PRODUCT_DEVELOPER ".log", u"NetworkDiag.log", u"MemErr.log", u"Crash.dmp"})
        AddLeftoverFile(steps, folder, report);
}

// Copies the configuration file next to the installer, which may contain the publisher's keys
// (net/services/netconfig.h). If the keys are built in, the file is ignored: it might be from someone else, for
// instance in a downloads folder.
static void AddConfig(InSteps * steps, const char16_t * program) {
    char16_t path[MAX_PATH];
    TArray<u8> config;
    PathGetProgramDir(path, MAX_PATH);
    StrAppend(path, ProductGetShortName(), MAX_PATH);
    StrAppend(path, u".ini", MAX_PATH);
    if (ProductGetServerKey()[0] || !PathIsFile(path) || !OsPatchRead(path, &config)) return;
    PathSetExt(path, program, u".ini", MAX_PATH);
    steps->push_back(std::make_unique<CInFile>(path, std::string(config.begin(), config.end()), IN_SCOPE_NONE,
                                               IN_REQUIRED));
}

InSteps InBuildSteps(const char16_t * program, const char16_t * writePath, const void * executable,
                     u32 bytes) {
    InSteps steps;
    char16_t path[MAX_PATH];
    PathGetDir(path, program, MAX_PATH);
    const std::u16string highestNewFolder = FindHighestNewFolder(path);
    steps.push_back(std::make_unique<CInFolder>(path, highestNewFolder));
    steps.push_back(std::make_unique<CInFile>(writePath, executable, bytes));
    if (executable) AddConfig(&steps, program);
    AddRegistrySteps(&steps, DEVELOPER_KEY);
    AddRegistrySteps(&steps, s_key, u"Path", program);
    AddRegistrySteps(&steps, s_key, u"Folder", highestNewFolder);
    PathGetModuleFile(path, MAX_PATH);
    AddRegistrySteps(&steps, s_key, u"Src", path);
    for (const Menu & menu : MENUS) AddMenu(&steps, menu, program);

    const std::u16string uninstallKey = std::u16string(UNINSTALL_KEY) + ProductGetName();
    AddRegistrySteps(&steps, uninstallKey);
    AddRegistrySteps(&steps, uninstallKey, u"DisplayName", s_productName);
    AddRegistrySteps(&steps, uninstallKey, u"UninstallString",
                     std::u16string(u"\"") + program + u"\" -uninstall");
    if (executable) return steps;
    AddLeftoverFiles(&steps, program);
    return steps;
}

bool InInstall(const void * executable, u32 bytes, const char16_t * target, bool passImageArg) {
    if (!HostIsExecutable(executable, bytes)) {
        LogMsg(LOG_ERROR, "Install: the image is not an executable for this system");
        return false;
    }
    char16_t runningProgram[MAX_PATH];
    char16_t writePath[MAX_PATH];
    PathGetModuleFile(runningProgram, MAX_PATH);
    StrCopy(writePath, target, MAX_PATH);
    if (!StrCmpI(runningProgram, target)) PathSetExt(writePath, target, u".tmp", MAX_PATH);
    if (!InApplySteps(InBuildSteps(target, writePath, executable, bytes))) return false;
    return OsPatchAndRelaunch(executable, bytes, writePath, passImageArg);
}

void InUninstall() {
    char16_t program[MAX_PATH];
    const InScope scope = ReadString(u"Path", MAX_PATH, program);
    if (!PathFromString(program, program, MAX_PATH)) return;
    HRegKey key = OpenInstallationKey();
    const bool canUninstall = key;  // an installation for all users can only be removed by an administrator
    OsRegCloseKey(key);
    if (canUninstall) {
        InRemoveSteps(InBuildSteps(program, program), scope);
        for (const ScopeRoot & entry : ROOTS) OsRegDeleteKey(entry.root, s_key);
    }
    char16_t accessDenied[256];
    char text[ArrayLength(accessDenied) * 3];
    OsGetErrorText(HOST_ERROR_ACCESS_DENIED, ArrayLength(accessDenied), accessDenied);
    StrWideToAnsi(text, accessDenied, sizeof(text));
    const bool isRemoved = canUninstall && !PathIsFile(program);
    OsMessageBox(InStrGet(IN_TEXT_PRODUCT), isRemoved ? InStrGet(IN_TEXT_UNINSTALLED) : text);
}
