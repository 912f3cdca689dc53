// Who wants what, and how far it is. The work is done by the file client's own thread.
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

static std::unique_ptr<FileClient> s_client;  // none: nothing is downloaded
static std::unique_ptr<DnWindow> s_splash;
static bool s_isEnabled = true;

struct Renewal {
    void (*proc)() = nullptr;
    u32 sinceMs = 0;
};
static Renewal s_renewal;

u16 FcGetClientPort() { return NetConfigGetClientPort(); }
void DnSetEnabled(bool enable) { s_isEnabled = enable; }

// --- start ------------------------------------------------------------------------------------------

// Where the program has never been, the player says where it shall live. It goes on from there.
static void InstallElsewhere(bool imageFlag) {
    char16_t folder[MAX_PATH], program[MAX_PATH], target[MAX_PATH];
    TArray<u8> image;
    // The game keeps its content, and newer programs, beside itself.
    const char * const user = std::getenv("USER");
    const bool isRoot = user && !StrCmpA(user, "root");
    if (isRoot && (std::getenv("SUDO_UID") || std::getenv("PKEXEC_UID")))
        return AlertStartupError(
            "Please start the installer without sudo: what root installs, only root can play.");
    PathGetModuleFile(program, ArrayLength(program));
    InFolderGetDefault(ArrayLength(folder), folder);
    if (!InFolderDialog(ArrayLength(folder), folder) || !OsPatchRead(program, &image)) return;
    PathCombine(target, folder, ProductGetShortName(), ArrayLength(target));
    StrAppend(target, u".exe", ArrayLength(target));
    if (!InInstall(image.Data(), image.Count(), target, imageFlag))
        AlertStartupError("The game could not be installed in that folder.");
}

static bool BeginDownloads(bool checksAll, bool downloadsAll, bool fqdn) {
    FileClientParam param = {
        .verifiesAll = checksAll, .downloadsAll = downloadsAll, .startFileId = DN_FILE_OF_FORMS};
    char16_t host[256];
    if (!NetConfigGetReleaseKey(&param.releaseKey)) {
        LogMsg(LOG_ERROR, "Nothing is downloaded: no release key is set");
        return false;
    }
    if (!GcGetAuthServer(&param.addr)) {
        DnsNameBuild(PRODUCT_DOMAIN_SERVICE, u"File", 1, 1, ArrayLength(host), host,
                     fqdn ? DNS_NAME_ABSOLUTE : 0);
        param.host = host;
        param.addr.family = NET_ADDR_IPV4;
        AddrSetPort(FcGetClientPort(), &param.addr);
    }
    s_client = std::make_unique<FileClient>(param);
    FileSetAbsentProc([](u32 fileId, bool isDamaged) {
        isDamaged ? s_client->ReplaceDamaged(fileId) : s_client->Request(1, &fileId, FILE_PRIORITY_DEFAULT);
    });
    return true;
}

static bool StartNewProgram(bool imageFlag) {
    static bool s_isTried;  // one that is none for this machine stays so
    bool isComing;
    const auto program = s_client->GetProgram(&isComing);
    if (!program || std::exchange(s_isTried, true)) return false;
    const u32 bytes = static_cast<u32>(program->size());
    if (!OsPatchCanRun(program->data(), bytes) ||
        !OsPatchAndRelaunch(program->data(), bytes, nullptr, imageFlag))
        return false;
    FileSetAbsentProc(nullptr);
    s_client.reset();  // and with it the program, which is on its way to its place
    return true;
}

// One that came too late for this start runs at the next.
static void KeepNewProgram() {
    char16_t path[MAX_PATH];
    bool isComing;
    const auto program = s_client ? s_client->GetProgram(&isComing) : nullptr;
    const u32 bytes = program ? static_cast<u32>(program->size()) : 0;
    if (!program || !OsPatchCanRun(program->data(), bytes)) return;
    PathGetModuleFile(path, ArrayLength(path));
    if (!OsPatchWrite(path, program->data(), bytes))
        LogMsg(LOG_ERROR, "The newer program cannot be put in place [%u]", HostError());
}

bool DnStart(bool needsInstall, bool imageFlag, bool repair, bool fqdn) {
    constexpr u32 STEP_MS = 2, SHOWN_STEP_MS = 50;  // who has all of it sees no window, and starts at once
    if (!s_isEnabled) return true;
    NetAddr servers;  // who names his own has not come to install
    if (needsInstall && DnArchiveWasEmpty() && !GcGetAuthServer(&servers) && HostScreenExists()) {
        InstallElsewhere(imageFlag);
        DnArchiveDiscard();  // beside this copy it would pass for a game that is installed here
        return false;
    }
    if (!BeginDownloads(repair, imageFlag, fqdn)) return true;
    s_splash = std::make_unique<DnWindow>("Downloading the game's first files ...", true);
    const u32 endsBefore = OsDialogGetEndAllCount();
    u64 most = 1;
    while (OsDialogGetEndAllCount() == endsBefore) {
        // Before the program is taken: it may come now.
        const FileReadiness readiness = s_client->GetReadiness();
        if (StartNewProgram(imageFlag)) return false;
        switch (readiness) {
        case FileReadiness::READY:
        case FileReadiness::READY_OFFLINE: s_client->OnGameStarted(); return true;
        case FileReadiness::FAILED:
            AlertStartupError(DnHasDiskSpace()
                                  ? "The game's content is not complete, and the rest of it does not come.\n"
                                    "Please check your connection to the internet, and start the game again."
                                  : "The disk is full: the game's content cannot be stored.\n"
                                    "Please make room, and start the game again.");
            return false;
        case FileReadiness::PENDING: break;
        }
        const u64 left = s_client->GetProgress().bytesLeft;
        most = std::max(most, left);
        const f32 part = left ? 1 - static_cast<f32>(left) / static_cast<f32>(most) : 0;
        if (!s_splash->Show(part)) return false;
        HostSleep(s_splash->IsShown() ? SHOWN_STEP_MS : STEP_MS);
    }
    return false;  // the process is asked to end, and does not wait for the rest of the files
}

void DnCloseSplash() { s_splash.reset(); }

void DnShutdown() {
    s_renewal = {};
    s_splash.reset();
    FileSetAbsentProc(nullptr);
    if (s_client) s_client->Stop();
    KeepNewProgram();
    s_client.reset();
    DnArchiveClose();
}

// Who wants another copy is asked for its folder next (InstallElsewhere), and can still leave there.
static DnInstallAnswer AskForInstalled(const char16_t * installPath) {
    if (!HostScreenExists() || !PathIsFile(installPath)) return DN_INSTALL_CONTINUE;
    const bool isWanted = OsConfirmBox(
        InStrGet(IN_TEXT_PRODUCT),
        PRODUCT_NAME
        " is installed on this computer already. Start that game, or install this version in its place?",
        "Start it", "Install again");
    return isWanted ? DN_INSTALL_USE_INSTALLED : DN_INSTALL_CONTINUE;
}

DnInstallAnswer DnInstallDialog(const char16_t * installPath, bool uninstall, bool) {
    if (!uninstall) return AskForInstalled(installPath);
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
// Before the world there is time for what every player needs.
void DnSetMode(u32 mode) {
    if (s_client) s_client->SetBackgroundFast(mode != DN_MODE_MAP_LOAD);
    if (mode != DN_MODE_MAP_LOAD) DnRequestBaseFiles();
}

struct Manifest {
    DnManifestProc proc;
    void * user;
    std::vector<u32> files;  // not seen yet
    usize needed;            // of these, the first ones
    u32 sinceMs;
    bool hasRenewed = false;  // the client's index, for what it does not name
};
static std::vector<Manifest> s_manifests;

struct Tracking {
    bool isOn = false;
    u64 from = 0;    // bytes received before
    u64 rateAt = 0;  // of the last sample
    u32 rateMs = 0;
    u32 rate = 0;
    bool isAwaited = false;  // somebody has said what he cannot go on without
};
static Tracking s_tracking;

void DnRequestManifest(u32 count, const u32 * fileIds, DnManifestProc proc, void * user, u32 wishes) {
    s_tracking.isAwaited = true;
    if (s_client) s_client->Request(count, fileIds, FILE_PRIORITY_URGENT);
    s_manifests.push_back({proc, user, {fileIds, fileIds + count}, count - wishes, ExeTimeGetMs()});
}
void DnCancelManifest(DnManifestProc proc, void * user) {
    std::erase_if(s_manifests, [=](const Manifest & one) { return one.proc == proc && one.user == user; });
}

static FileStatus StatusOf(u32 file) {
    if (s_client) return s_client->GetStatus(file);
    return !file || FileExists(nullptr, file) ? FileStatus::PRESENT : FileStatus::UNAVAILABLE;
}

static FileStatus Follow(Manifest * manifest) {
    for (; !manifest->files.empty(); manifest->files.pop_back()) {
        FileStatus status = StatusOf(manifest->files.back());
        if (status == FileStatus::PENDING) {
            // It was there when it was asked for, maybe, and another one has been published since.
            s_client->Request(1, &manifest->files.back(), FILE_PRIORITY_URGENT);
            if (!s_client->IsStalled(manifest->sinceMs)) return status;
            status = FileStatus::UNAVAILABLE;
            manifest->hasRenewed = true;  // the index knows it
        }
        if (status != FileStatus::UNAVAILABLE || manifest->files.size() > manifest->needed) continue;
        if (!s_client || std::exchange(manifest->hasRenewed, true)) return status;
        s_client->RefreshIndex();  // servers also name what was published after its index
        return FileStatus::PENDING;
    }
    return FileStatus::PRESENT;
}

void DnRefreshContent(void (*proc)()) {
    s_renewal = {proc, ExeTimeGetMs()};
    if (s_client) s_client->RefreshIndex();
}
static void FollowRenewal() {
    const bool isDone = !s_client || (s_client->HasIndex() && s_client->HasSet(FILE_SET_START)) ||
                        s_client->IsStalled(s_renewal.sinceMs);
    if (isDone) std::exchange(s_renewal, {}).proc();
}

// A procedure may ask for another manifest, or cancel one.
void DnUpdate() {
    if (s_renewal.proc) FollowRenewal();
    for (usize i = 0; i < s_manifests.size();) {
        const FileStatus status = Follow(&s_manifests[i]);
        if (status == FileStatus::PENDING) {
            ++i;
            continue;
        }
        const Manifest done = std::move(s_manifests[i]);
        s_manifests.erase(s_manifests.begin() + static_cast<i64>(i));
        done.proc(done.user, status == FileStatus::PRESENT);
        i = 0;
    }
}

// --- progress ---------------------------------------------------------------------------------------

static FileClientProgress Progress(FilePriority least = FILE_PRIORITY_BACKGROUND) {
    return s_client ? s_client->GetProgress(least) : FileClientProgress{};
}

bool DnIsBusy() { return Progress().filesLeft != 0; }
bool DnHasDiskSpace() { return !s_client || !FileIsWriteBlocked(nullptr); }
bool DnCanDownload() { return s_client && s_client->MayDownloadMore(); }
u32 DnGetBytesLeft() { return static_cast<u32>(std::min<u64>(Progress().bytesLeft, ~0u)); }

void DnTrackBegin() {
    const u64 received = Progress().bytesReceived;
    s_tracking = {true, received, received, ExeTimeGetMs(), 0};
}
void DnTrackEnd() { s_tracking.isOn = false; }

// Of what somebody waits for: all else comes behind it, and may take an hour.
void DnGetProgress(DnProgress * out) {
    constexpr i32 SAMPLE_MS = 1000;
    const FileClientProgress progress = Progress(FILE_PRIORITY_URGENT);
    const u64 received = progress.bytesReceived - (s_tracking.isOn ? s_tracking.from : 0);
    const u64 all = received + progress.bytesLeft;
    const i32 ms = ExeTimeDiff(ExeTimeGetMs(), s_tracking.rateMs);
    if (ms >= SAMPLE_MS) {
        s_tracking.rate =
            static_cast<u32>((progress.bytesReceived - s_tracking.rateAt) * 1000 / static_cast<u64>(ms));
        s_tracking.rateAt = progress.bytesReceived;
        s_tracking.rateMs = ExeTimeGetMs();
    }
    *out = {.signature = 0,
            .percent = progress.filesLeft ? static_cast<u32>(received * 100 / std::max<u64>(all, 1)) : 100,
            .state = progress.filesLeft ? DN_STATE_FETCHING : DN_STATE_DONE,
            .bytesReceived = static_cast<u32>(received),
            .bytesPerSecond = s_tracking.rate,
            .filesLeft = static_cast<i32>(progress.filesLeft)};
    if (!s_tracking.isAwaited) out->percent = 0, out->state = DN_STATE_IDLE, out->filesLeft = -1;
    out->signature = out->percent + 101 * out->state + 1009 * out->bytesReceived + 7 * out->bytesPerSecond +
                     31 * progress.filesLeft + 1;
}
