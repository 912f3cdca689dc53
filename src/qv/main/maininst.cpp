// Checks whether the program is installed, and asks the player what to do if it is not.
#include "base/os/install/install.h"
#include "base/os/install/patch.h"
#include "base/os/system/path.h"
#include "base/rtl/product.h"
#include "base/rtl/str.h"
#include "qv/download/dn.h"
#include "qv/main/maincli.h"
#include "qv/param/param.h"

static bool s_installed;

bool MainIsInstalled() { return s_installed; }

static bool HasContentBeside(const char16_t * programPath) {
    char16_t folder[MAX_PATH], contentPath[MAX_PATH];
    PathGetDir(folder, programPath, ArrayLength(folder));
    PathCombine(contentPath, folder, ProductGetShortName(), ArrayLength(contentPath));
    PathSetExt(contentPath, contentPath, u".dat", ArrayLength(contentPath));
    return PathIsFile(contentPath);
}

static bool MainRunInstallDialog(const char16_t * installPath, bool uninstall, bool downloadsAll) {
    switch (DnInstallDialog(installPath, uninstall, downloadsAll)) {
    case DN_INSTALL_USE_INSTALLED:
        if (!PathIsFile(installPath)) return true;
        OsPatchAndRelaunch(nullptr, 0, installPath, downloadsAll);
        return false;
    case DN_INSTALL_CONTINUE: s_installed = false; return true;
    case DN_INSTALL_UNINSTALL: InUninstall(); return false;
    case DN_INSTALL_QUIT: return false;
    }
    ASSERT_NO_CASE(inst);
}

bool MainInstallCheck(bool downloadsAll) {
    char16_t installPath[MAX_PATH], programPath[MAX_PATH];
    if (!InGetInstallPath(ArrayLength(installPath), installPath)) return true;
    PathGetModuleFile(programPath, ArrayLength(programPath));
    if (StrCmpI(PathGetExt(programPath), u".exe")) return true;  // a patched copy that is still to be renamed
    const bool uninstall = ParamGetFlag(PARAM_FLAG_UNINSTALL);
    if (!uninstall && (!StrCmpI(programPath, installPath) || HasContentBeside(programPath)))
        return s_installed = true;
    return MainRunInstallDialog(installPath, uninstall, downloadsAll);
}
