// Checks whether the program is installed, and asks the player what to do if it is not.
#include "base/os/install/install.h"
#include "base/os/install/patch.h"
#include "base/os/system/path.h"
#include "base/rtl/product.h"
#include "base/rtl/str.h"
#include "qv/download/dn.h"
#include "qv/main/maincli.h"
#include "qv/param/param.h"

// Stays false when MainInstallCheck returns early, so false also covers the case that no install
// path is known.
static bool s_installed;

static constexpr bool CONTINUE_START = true, END_PROGRAM = false;  // results of the functions below

bool MainIsInstalled() { return s_installed; }

// Looks beside the program for a file named after the product: for a program in C:\Games and the
// short name Abc, that is C:\Games\Abc.dat.
static bool HasContentInSameFolder(const char16_t * programPath) {
    char16_t folder[MAX_PATH], contentPath[MAX_PATH];
    PathGetDir(folder, programPath, ArrayLength(folder));
    PathCombine(contentPath, folder, ProductGetShortName(), ArrayLength(contentPath));
    PathSetExt(contentPath, contentPath, u".dat", ArrayLength(contentPath));
    return PathIsFile(contentPath);
}

static bool MainRunInstallDialog(const char16_t * installPath, bool isUninstalling, bool downloadsAll) {
    switch (DnInstallDialog(installPath, isUninstalling, downloadsAll)) {
    case DN_INSTALL_USE_INSTALLED:
        // If the installed program has vanished from its registered path, there is nothing to
        // launch, and this copy carries on.
        if (!PathIsFile(installPath)) return CONTINUE_START;
        OsPatchAndRelaunch(nullptr, 0, installPath,
                           downloadsAll);  // without a patch: only starts the program
        return END_PROGRAM;
    case DN_INSTALL_CONTINUE: s_installed = false; return CONTINUE_START;
    case DN_INSTALL_UNINSTALL: InUninstall(); return END_PROGRAM;
    case DN_INSTALL_QUIT: return END_PROGRAM;
    }
    ASSERT_NO_CASE(inst);
}

bool MainInstallCheck(bool downloadsAll) {
    char16_t installPath[MAX_PATH], programPath[MAX_PATH];
    // Without a registered path there is nothing to compare with, so the start continues without a
    // dialog.
    if (!InGetInstallPath(ArrayLength(installPath), installPath)) return CONTINUE_START;
    PathGetModuleFile(programPath, ArrayLength(programPath));
    if (StrCmpI(PathGetExt(programPath), u".exe"))
        return CONTINUE_START;  // a patched copy that is still to be renamed
    const bool isUninstalling = ParamGetFlag(PARAM_FLAG_UNINSTALL);
    // StrCmpI returns 0 for equal paths. A request to uninstall skips this shortcut, because it
    // needs the dialog even when the program is in its proper folder.
    if (!isUninstalling && (!StrCmpI(programPath, installPath) || HasContentInSameFolder(programPath))) {
        s_installed = true;
        return CONTINUE_START;
    }
    return MainRunInstallDialog(installPath, isUninstalling, downloadsAll);
}
