// dn.h - content on demand: from the file servers into the data archive.
//
// Whoever needs a file asks for it, as often as he likes: what is present, on its way or unknown costs a
// look-up. It opens like any other as soon as it has arrived. Who must know when all of his files are there
// requests a manifest.
//
// The archive is open from DnOpen to DnShutdown, with or without a server. A file is taken only when it is the
// one that the signed index names.
//
// The event thread calls, but for DnOpen and DnShutdown, which belong to the main thread.
#pragma once
#include "host/types.h"

void DnSetEnabled(bool enable);  // false: nothing is downloaded
bool DnOpen();                   // false: a patched copy starts, or another instance runs
bool DnStart(bool needsInstall, bool imageFlag, bool repair, bool fqdn);  // false: the program ends
void DnCloseSplash();
void DnShutdown();

u16 FcGetClientPort();  // of the file servers

enum DnInstallAnswer : u32 {
    DN_INSTALL_USE_INSTALLED,
    DN_INSTALL_CONTINUE,
    DN_INSTALL_UNINSTALL,
    DN_INSTALL_QUIT,
};
DnInstallAnswer DnInstallDialog(const char16_t * installPath, bool uninstall, bool imageFlag);

// --- requests ---

constexpr u32 DN_REQUEST_HIGH_PRIORITY = 0x10;  // before all others, and not cancelled

void DnRequestFiles(u32 count, const u32 * fileIds, u32 flags);
void DnRequestBaseFiles();  // what every player needs, in the background
void DnCancelAll();         // but for those of DN_REQUEST_HIGH_PRIORITY

// Called once, by DnUpdate: when all files are there, or one cannot be had. The last `wishes` of them are waited for, too,
// but are not missed.
using DnManifestProc = void (*)(void * user, bool isComplete);
void DnRequestManifest(u32 count, const u32 * fileIds, DnManifestProc proc, void * user, u32 wishes = 0);
void DnCancelManifest(DnManifestProc proc, void * user);

enum DnMode : u32 {  // how much of the line and the disk the background may take
    DN_MODE_PREGAME = 1,
    DN_MODE_CREATION = 2,  // and store
    DN_MODE_LOADING = 3,
    DN_MODE_MAP_LOAD = 4,
};
void DnSetMode(u32 mode);
void DnUpdate();  // every frame

// The servers have published something new. The procedure is called, by DnUpdate, when the files of the first screen are
// the new ones, or cannot be had.
void DnRefreshContent(void (*proc)());

// --- progress ---

enum DnState : u32 {
    DN_STATE_IDLE = 0,
    DN_STATE_FETCHING = 2,
    DN_STATE_WRITING = 3,
    DN_STATE_DONE = 4,
};
struct DnProgress {
    u32 signature;  // changes with any of the others
    u32 percent;
    u32 state;           // DnState
    u32 bytesReceived;   // since the tracking began
    u32 bytesPerSecond;  // of late
    i32 filesLeft;       // -1: not known
};
bool DnIsBusy();
bool DnHasDiskSpace();  // the disk takes what comes
bool DnCanDownload();   // a file that is not there
void DnTrackBegin();
void DnTrackEnd();
void DnGetProgress(DnProgress * progress);
u32 DnGetBytesLeft();
