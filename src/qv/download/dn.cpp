// Content requests, their progress, and program updates. The file client (net/filecli) downloads on its own thread.
#include "qv/download/dn.h"
#include "base/archive/file.h"
#include "base/os/dialog/osdialog.h"
#include "base/os/install/infolder.h"
#include "base/os/install/install.h"
#include "base/os/install/patch.h"
#include "base/os/system/exetime.h"
#include "base/os/system/path.h"
#include "base/rtl/array.h"
#include "base/rtl/log.h"
#include "base/rtl/product.h"
#include "base/rtl/str.h"
#include "base/services/dnsname.h"
#include "host/system/file.h"
#include "host/system/relaunch.h"
#include "host/window/window.h"
#include "net/filecli/fileclient.h"
#include "net/services/netconfig.h"
#include "qv/alert/alert.h"
#include "qv/download/dnint.h"
#include "qv/net/cli/gc.h"
#include <algorithm>
#include <cstdlib>
#include <memory>
#include <utility>
#include <vector>

static std::unique_ptr<FileClient> s_client;  // null: downloads are disabled
static std::unique_ptr<DnWindow> s_splash;
static bool s_isEnabled = true;

struct ContentRefresh {
    void (*onDone)() = nullptr;
    u32 sinceMs = 0;
};
static ContentRefresh s_refresh;

u16 FcGetClientPort() { return NetConfigGetClientPort(); }
void DnSetEnabled(bool enable) { s_isEnabled = enable; }

// --- start ------------------------------------------------------------------------------------------

// First start: asks the player for a folder, and installs the program there. The installed copy continues.
static void InstallToChosenFolder(bool downloadsAll) {
    char16_t folder[MAX_PATH], executablePath[MAX_PATH], targetPath[MAX_PATH];
    TArray<u8> executable;
    // The game stores content and program updates in its own folder, so the player needs write access there.
    const char * const user = std::getenv("USER");
    const bool isRoot = user && !StrCmpA(user, "root");
    if (isRoot && (std::getenv("SUDO_UID") || std::getenv("PKEXEC_UID")))
        return AlertStartupError(
            "Please start the installer without sudo. A game installed by root can only be played by root.");
    PathGetModuleFile(executablePath, ArrayLength(executablePath));
    InFolderGetDefault(ArrayLength(folder), folder);
    if (!InFolderDialog(ArrayLength(folder), folder) || !OsPatchRead(executablePath, &executable)) return;
    PathCombine(targetPath, folder, ProductGetShortName(), ArrayLength(targetPath));
    StrAppend(targetPath, u".exe", ArrayLength(targetPath));
    if (!InInstall(executable.Data(), executable.Count(), targetPath, downloadsAll))
        AlertStartupError("The game could not be installed in that folder.");
}

static bool BeginDownloads(bool verifiesAll, bool downloadsAll, bool usesFqdn) {
    FileClientParam param = {
        .verifiesAll = verifiesAll, .downloadsAll = downloadsAll, .startFileId = DN_FILE_OF_FORMS};
    constexpr u32 SERVER_NUMBER = 1, SUB_NUMBER = 1;
    char16_t host[256];
    if (!NetConfigGetReleaseKey(&param.releaseKey)) {
        LogMsg(LOG_ERROR, "Downloads are disabled: no release key is set");
        return false;
    }
    if (!GcGetAuthServer(&param.addr)) {
        DnsNameBuild(PRODUCT_DOMAIN_SERVICE, u"File", SERVER_NUMBER, SUB_NUMBER, ArrayLength(host), host,
                     usesFqdn ? DNS_NAME_ABSOLUTE : 0);
        param.host = host;
        param.addr.family = NET_ADDR_IPV4;
        AddrSetPort(FcGetClientPort(), &param.addr);
    }
    s_client = std::make_unique<FileClient>(param);
    FileSetAbsentProc([](u32 fileId, FileAbsence absence) {
        absence == FILE_DAMAGED ? s_client->ReplaceDamaged(fileId)
                                : s_client->Request(1, &fileId, FILE_PRIORITY_DEFAULT);
    });
    return true;
}

static bool InstallAndStartUpdate(bool downloadsAll) {
    static bool s_wasTried;  // a program that cannot run on this machine is not tried again
    bool isPending;
    const auto executable = s_client->GetProgram(&isPending);
    if (!executable || std::exchange(s_wasTried, true)) return false;
    const u32 bytes = static_cast<u32>(executable->size());
    if (!OsPatchCanRun(executable->data(), bytes) ||
        !OsPatchAndRelaunch(executable->data(), bytes, nullptr, downloadsAll))
        return false;
    FileSetAbsentProc(nullptr);
    s_client.reset();  // the new program is installed and started from its own file
    return true;
}

// Installs a program that was downloaded after the start: the next start runs it.
static void InstallUpdate() {
    char16_t path[MAX_PATH];
    bool isPending;
    const auto executable = s_client ? s_client->GetProgram(&isPending) : nullptr;
    const u32 bytes = executable ? static_cast<u32>(executable->size()) : 0;
    if (!executable || !OsPatchCanRun(executable->data(), bytes)) return;
    PathGetModuleFile(path, ArrayLength(path));
    if (!OsPatchWrite(path, executable->data(), bytes))
        LogMsg(LOG_ERROR, "Cannot install the program update [%u]", HostError());
}

bool DnStart(bool needsInstall, bool downloadsAll, bool repair, bool usesFqdn) {
    // If nothing is missing, the game starts without showing a window.
    constexpr u32 POLL_INTERVAL_MS = 2, WINDOW_POLL_INTERVAL_MS = 50;
    if (!s_isEnabled) return true;
    NetAddr customServer;  // a custom server means that this is no installation
    if (needsInstall && DnArchiveWasEmpty() && !GcGetAuthServer(&customServer) && HostScreenExists()) {
        InstallToChosenFolder(downloadsAll);
        DnArchiveDiscard();  // otherwise this copy would count as an installed game
        return false;
    }
    if (!BeginDownloads(repair, downloadsAll, usesFqdn)) return true;
    s_splash = std::make_unique<DnWindow>("Downloading required files...", DnWindow::CLOSABLE);
    const u32 initialEndCount = OsDialogGetEndAllCount();
    u64 maxBytesLeft = 1;
    while (OsDialogGetEndAllCount() == initialEndCount) {
        // Read this before InstallAndStartUpdate: the program may become ready in between.
        const FileReadiness readiness = s_client->GetReadiness();
        if (InstallAndStartUpdate(downloadsAll)) return false;
        switch (readiness) {
        case FileReadiness::READY:
        case FileReadiness::READY_OFFLINE: s_client->OnGameStarted(); return true;
        case FileReadiness::FAILED:
            AlertStartupError(DnHasDiskSpace()
                                  ? "Some of the game's files are missing, and cannot be downloaded.\n"
                                    "Please check your connection to the internet, and start the game again."
                                  : "The disk is full: the game's content cannot be stored.\n"
                                    "Please free some disk space, and start the game again.");
            return false;
        case FileReadiness::PENDING: break;
        }
        const u64 bytesLeft = s_client->GetProgress().bytesLeft;
        maxBytesLeft = std::max(maxBytesLeft, bytesLeft);
        const f32 progress = bytesLeft ? 1 - static_cast<f32>(bytesLeft) / static_cast<f32>(maxBytesLeft) : 0;
        if (!s_splash->ShowProgress(progress)) return false;
        HostSleep(s_splash->IsShown() ? WINDOW_POLL_INTERVAL_MS : POLL_INTERVAL_MS);
    }
    return false;  // the process was asked to end, so do not wait for the remaining files
}

void DnCloseSplash() { s_splash.reset(); }

void DnShutdown() {
    s_refresh = {};
    s_splash.reset();
    FileSetAbsentProc(nullptr);
    if (s_client) s_client->Stop();
    InstallUpdate();
    s_client.reset();
    DnArchiveClose();
}

// After "Install again", InstallToChosenFolder asks for the folder, where the player can still cancel.
static DnInstallAnswer ConfirmUseInstalled(const char16_t * installPath) {
    if (!HostScreenExists() || !PathIsFile(installPath)) return DN_INSTALL_CONTINUE;
    const bool startsInstalled = OsConfirmBox(
        InStrGet(IN_TEXT_PRODUCT),
        PRODUCT_NAME
        " is already installed on this computer. Start the installed game, or replace it by this version?",
        "Start game", "Install again");
    return startsInstalled ? DN_INSTALL_USE_INSTALLED : DN_INSTALL_CONTINUE;
}

DnInstallAnswer DnInstallDialog(const char16_t * installPath, bool isUninstalling, bool) {
    if (!isUninstalling) return ConfirmUseInstalled(installPath);
    const bool isSure =
        OsConfirmBox(InStrGet(IN_TEXT_PRODUCT), "Remove " PRODUCT_NAME " and its data from this computer?",
                     InStrGet(IN_TEXT_OK), InStrGet(IN_TEXT_CANCEL));
    return isSure ? DN_INSTALL_UNINSTALL : DN_INSTALL_QUIT;
}

// --- requests ---------------------------------------------------------------------------------------

void DnRequestFiles(u32 count, const u32 * fileIds, u32 flags) {
    if (s_client)
        s_client->Request(count, fileIds,
                          flags & DN_REQUEST_HIGH_PRIORITY ? FILE_PRIORITY_URGENT : FILE_PRIORITY_DEFAULT);
}
void DnRequestBaseFiles() {
    if (s_client) s_client->RequestSet(FILE_SET_BASE, FILE_PRIORITY_BACKGROUND);
}
void DnCancelAll() {
    if (s_client) s_client->Cancel();
}
// Outside of map loading, background downloads fetch the base files at full speed.
void DnSetMode(u32 mode) {
    if (s_client) s_client->SetBackgroundFast(mode != DN_MODE_MAP_LOAD);
    if (mode != DN_MODE_MAP_LOAD) DnRequestBaseFiles();
}

struct Manifest {
    DnManifestProc proc;
    void * userData;
    std::vector<u32> files;  // not known to be present yet
    usize requiredCount;     // number of files at the front of the list that are required
    u32 sinceMs;
    bool hasRefreshedIndex = false;  // the index was refreshed for a file that it did not contain
};
static std::vector<Manifest> s_manifests;

struct Tracking {
    bool isActive = false;
    u64 startBytes = 0;   // FileClientProgress::bytesReceived at DnTrackBegin
    u64 sampleBytes = 0;  // bytesReceived at the last sample
    u32 sampleMs = 0;
    u32 bytesPerSecond = 0;
    bool hasRequestedManifest = false;  // a manifest was requested
};
static Tracking s_tracking;

void DnRequestManifest(u32 count, const u32 * fileIds, DnManifestProc proc, void * userData,
                       u32 optionalCount) {
    s_tracking.hasRequestedManifest = true;
    if (s_client) s_client->Request(count, fileIds, FILE_PRIORITY_URGENT);
    s_manifests.push_back({.proc = proc,
                           .userData = userData,
                           .files = {fileIds, fileIds + count},
                           .requiredCount = count - optionalCount,
                           .sinceMs = ExeTimeGetMs()});
}
void DnCancelManifest(DnManifestProc proc, void * userData) {
    std::erase_if(s_manifests, [=](const Manifest & manifest) {
        return manifest.proc == proc && manifest.userData == userData;
    });
}

static FileStatus GetFileStatus(u32 file) {
    if (s_client) return s_client->GetStatus(file);
    return !file || FileExists(nullptr, file) ? FileStatus::PRESENT : FileStatus::UNAVAILABLE;
}

static FileStatus UpdateManifest(Manifest * manifest) {
    for (; !manifest->files.empty(); manifest->files.pop_back()) {
        FileStatus status = GetFileStatus(manifest->files.back());
        if (status == FileStatus::PENDING) {
            // The file may have been present when it was requested, and outdated by a new index since.
            s_client->Request(1, &manifest->files.back(), FILE_PRIORITY_URGENT);
            if (!s_client->IsStalled(manifest->sinceMs)) return status;
            status = FileStatus::UNAVAILABLE;
            manifest->hasRefreshedIndex = true;  // the index contains the file, so refreshing it is pointless
        }
        if (status != FileStatus::UNAVAILABLE || manifest->files.size() > manifest->requiredCount) continue;
        if (!s_client || std::exchange(manifest->hasRefreshedIndex, true)) return status;
        s_client->RefreshIndex();  // the file may have been published after this index
        return FileStatus::PENDING;
    }
    return FileStatus::PRESENT;
}

void DnRefreshContent(void (*proc)()) {
    s_refresh = {proc, ExeTimeGetMs()};
    if (s_client) s_client->RefreshIndex();
}
static void FinishRefreshIfDone() {
    const bool isDone = !s_client || (s_client->HasIndex() && s_client->HasSet(FILE_SET_START)) ||
                        s_client->IsStalled(s_refresh.sinceMs);
    if (isDone) std::exchange(s_refresh, {}).onDone();
}

void DnUpdate() {
    if (s_refresh.onDone) FinishRefreshIfDone();
    for (usize i = 0; i < s_manifests.size();) {
        const FileStatus status = UpdateManifest(&s_manifests[i]);
        if (status == FileStatus::PENDING) {
            ++i;
            continue;
        }
        const Manifest completed = std::move(s_manifests[i]);
        s_manifests.erase(s_manifests.begin() + static_cast<i64>(i));
        completed.proc(completed.userData, status == FileStatus::PRESENT);
        i = 0;  // from the front, because the procedure may have added or cancelled manifests
    }
}

// --- progress ---------------------------------------------------------------------------------------

static FileClientProgress GetClientProgress(FilePriority minPriority = FILE_PRIORITY_BACKGROUND) {
    return s_client ? s_client->GetProgress(minPriority) : FileClientProgress{};
}

bool DnIsBusy() { return GetClientProgress().filesLeft != 0; }
bool DnHasDiskSpace() { return !s_client || !FileIsWriteBlocked(nullptr); }
bool DnCanDownload() { return s_client && s_client->MayDownloadMore(); }
u32 DnGetBytesLeft() { return static_cast<u32>(std::min<u64>(GetClientProgress().bytesLeft, ~0u)); }

void DnTrackBegin() {
    const u64 bytesReceived = GetClientProgress().bytesReceived;
    s_tracking = {.isActive = true,
                  .startBytes = bytesReceived,
                  .sampleBytes = bytesReceived,
                  .sampleMs = ExeTimeGetMs()};
}
void DnTrackEnd() { s_tracking.isActive = false; }

void DnGetProgress(DnProgress * out) {
    constexpr i32 SAMPLE_MS = 1000;
    // Only urgent requests: other downloads follow later, and may take an hour.
    const FileClientProgress progress = GetClientProgress(FILE_PRIORITY_URGENT);
    const u64 trackedBytes = progress.bytesReceived - (s_tracking.isActive ? s_tracking.startBytes : 0);
    const u64 totalBytes = trackedBytes + progress.bytesLeft;
    const i32 elapsedMs = ExeTimeDiff(ExeTimeGetMs(), s_tracking.sampleMs);
    if (elapsedMs >= SAMPLE_MS) {
        s_tracking.bytesPerSecond = static_cast<u32>((progress.bytesReceived - s_tracking.sampleBytes) *
                                                     1000 / static_cast<u64>(elapsedMs));
        s_tracking.sampleBytes = progress.bytesReceived;
        s_tracking.sampleMs = ExeTimeGetMs();
    }
    *out = {.changeHash = 0,
            .percent = progress.filesLeft
                           ? static_cast<u32>(trackedBytes * 100 / std::max<u64>(totalBytes, 1))
                           : 100,
            .state = progress.filesLeft ? DN_STATE_FETCHING : DN_STATE_DONE,
            .bytesReceived = static_cast<u32>(trackedBytes),
            .bytesPerSecond = s_tracking.bytesPerSecond,
            .filesLeft = static_cast<i32>(progress.filesLeft)};
    if (!s_tracking.hasRequestedManifest) out->percent = 0, out->state = DN_STATE_IDLE, out->filesLeft = -1;
    // Any change of the progress changes the hash.
    out->changeHash = out->percent + 101 * out->state + 1009 * out->bytesReceived + 7 * out->bytesPerSecond +
                      31 * progress.filesLeft + 1;
}
