// fakes.h - start-up's neighbours as its tests want them: they write down how they were called.
#pragma once
#include "net/diaglib/netdiag.h"
#include "qv/download/dn.h"
#include "qv/ui/uiapi.h"
#include <atomic>
#include <string>
#include <vector>

using Calls = std::vector<std::string>;  // each a name, and its arguments behind blanks

struct MainFakes {
    Calls calls;
    std::string refuses;  // the neighbour that answers no
    DnInstallAnswer installAnswer = DN_INSTALL_CONTINUE;
    std::u16string archivePath;  // empty: there is none
    void (*inUi)() = nullptr;    // what the player does
    StartRecord record = {};
    std::atomic<bool> isUp = false;  // as far as it comes
};
extern MainFakes g_fakes;
