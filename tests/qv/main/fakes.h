// fakes.h - fakes of the functions that start-up calls. They record their calls.
#pragma once
#include "net/diaglib/netdiag.h"
#include "qv/download/dn.h"
#include "qv/ui/uiapi.h"
#include <atomic>
#include <string>
#include <vector>

using Calls = std::vector<std::string>;  // function name and arguments, separated by spaces

struct MainFakes {
    Calls calls;
    std::string failingCall;  // name of the function that returns false
    DnInstallAnswer installAnswer = DN_INSTALL_CONTINUE;
    std::u16string archivePath;           // empty: no archive
    void (*onUiInitialized)() = nullptr;  // called by UiInitialize
    StartRecord record = {};
    std::atomic<bool> isReady = false;  // start-up is complete, or has failed
};
extern MainFakes g_fakes;
