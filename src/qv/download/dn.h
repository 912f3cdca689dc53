// dn.h - downloads content on demand, from the file servers into the data archive.
//
// Any module that needs a file requests it, as often as it likes: requests for present, pending or unknown files are
// cheap. Once downloaded, the file opens like any other. To be notified when all of several files are present,
// request a manifest.
//
// The archive is open from DnOpen to DnShutdown, with or without a server. Only files named by the signed index are
// accepted.
//
// All functions belong to the event thread, except DnOpen and DnShutdown, which belong to the main thread.
#pragma once
#include "host/types.h"

void DnSetEnabled(bool enable);  // false: disables downloads
bool DnOpen();                   // false: a patched copy was started, or another instance is running
bool DnStart(bool needsInstall, bool downloadsAll, bool repair,
             bool usesFqdn);  // false: the program must end
void DnCloseSplash();
void DnShutdown();

u16 FcGetClientPort();  // port of the file servers

enum DnInstallAnswer : u32 {
    DN_INSTALL_USE_INSTALLED,
    DN_INSTALL_CONTINUE,
    DN_INSTALL_UNINSTALL,
    DN_INSTALL_QUIT,
};
DnInstallAnswer DnInstallDialog(const char16_t * installPath, bool isUninstalling, bool downloadsAll);

// --- requests ---

constexpr u32 DN_REQUEST_HIGH_PRIORITY = 0x10;  // before all other requests, and not affected by DnCancelAll

void DnRequestFiles(u32 count, const u32 * fileIds, u32 flags);
void DnRequestBaseFiles();  // requests all files that every player needs, in the background
void DnCancelAll();         // except DN_REQUEST_HIGH_PRIORITY

// Called once, by DnUpdate, when all files are present or one is unavailable. The last optionalCount files may be
// missing: they are waited for, too, but isComplete stays true without them.
using DnManifestProc = void (*)(void * userData, bool isComplete);
void DnRequestManifest(u32 count, const u32 * fileIds, DnManifestProc proc, void * userData,
                       u32 optionalCount = 0);
void DnCancelManifest(DnManifestProc proc, void * userData);

enum DnMode : u32 {  // how much bandwidth background downloads may use
    DN_MODE_PREGAME = 1,
    DN_MODE_CREATION = 2,  // also for the store
    DN_MODE_LOADING = 3,
    DN_MODE_MAP_LOAD = 4,
};
void DnSetMode(u32 mode);
void DnUpdate();  // called every frame

// To be called when new content was published. DnUpdate calls the procedure once the files of the first screen are up
// to date, or cannot be downloaded.
void DnRefreshContent(void (*proc)());

// --- progress ---

enum DnState : u32 {
    DN_STATE_IDLE = 0,
    DN_STATE_FETCHING = 2,
    DN_STATE_WRITING = 3,
    DN_STATE_DONE = 4,
};
struct DnProgress {
    u32 changeHash;  // changes whenever another member changes
    u32 percent;
    u32 state;           // DnState
    u32 bytesReceived;   // since DnTrackBegin
    u32 bytesPerSecond;  // average of the last second
    i32 filesLeft;       // -1: unknown
};
bool DnIsBusy();
bool DnHasDiskSpace();  // false: the disk is full
bool DnCanDownload();   // whether missing files may still be downloaded
void DnTrackBegin();
void DnTrackEnd();
void DnGetProgress(DnProgress * progress);
u32 DnGetBytesLeft();
