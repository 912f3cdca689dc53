#include "host/system/instance.h"
#include "host/system/file.h"
#include "host/system/text.h"
#include "host/system/thread.h"
#include "host/window/windowhost.h"
#include <cstdlib>
#include <cstring>
#include <string>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

static constexpr char SHOWN = '1';
static constexpr char NO_WINDOW = '0';

static int s_listener = -1;
static char s_windowTitle[1024];

// Before the program has its own window another one may ask the player something.
static bool ShowWindow() {
    HWindow found = nullptr;
    WindowHostRun([&] {
        WindowForEach([&](Window & window) {
            const bool isOwn = !std::strcmp(SDL_GetWindowTitle(window.sdl), s_windowTitle);
            if (window.visible && (isOwn || !found)) found = window.handle;
        });
    });
    if (!found) return false;
    HostWindowRestore(found);
    HostWindowActivate(found);
    return true;
}

// The same one has several names: ":0" and ":0.0".
static std::string Desktop() {
    const char * display = std::getenv("DISPLAY");
    const std::string name = display ? display : "";
    return name.substr(0, name.find('.', name.rfind(':') + 1));
}

static int OpenSocket(const char16_t * path, sockaddr_un * address) {
    address->sun_family = AF_UNIX;
    if (!HostPathToSystem(address->sun_path, sizeof(address->sun_path), path)) return -1;
    return socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
}

static u32 Answer(void *) {
    constexpr u32 PAUSE_MS = 100;
    for (;;) {
        const int asker = accept4(s_listener, nullptr, nullptr, SOCK_CLOEXEC);
        if (asker < 0) {
            HostSleep(PAUSE_MS);  // no file is free: that may last
            continue;
        }
        const std::string answer = (ShowWindow() ? SHOWN : NO_WINDOW) + Desktop();
        send(asker, answer.data(), answer.size(), MSG_NOSIGNAL);
        close(asker);
    }
}

bool HostInstanceListen(const char16_t * path, const char16_t * windowTitle) {
    sockaddr_un address{};
    s_listener = OpenSocket(path, &address);
    TextToUtf8(s_windowTitle, sizeof(s_windowTitle), windowTitle);
    if (s_listener < 0) return false;
    unlink(address.sun_path);  // an instance that was killed has left it there
    if (bind(s_listener, reinterpret_cast<sockaddr *>(&address), sizeof(address)) || listen(s_listener, 4))
        return false;
    HostThread * thread = HostThreadCreate(Answer, nullptr, "Instance");
    if (thread) HostThreadClose(thread);  // it runs until the process ends
    return thread;
}

HostInstanceResult HostInstanceActivate(const char16_t * path) {
    constexpr timeval PATIENCE = {2, 0};
    constexpr usize MOST = 256;
    sockaddr_un address{};
    const int peer = OpenSocket(path, &address);
    if (peer < 0) return HOST_INSTANCE_NOT_SHOWN;
    char answer[MOST] = {NO_WINDOW};
    // Connecting waits too, when earlier askers fill the queue of an instance that hangs.
    for (const int wait : {SO_SNDTIMEO, SO_RCVTIMEO})
        setsockopt(peer, SOL_SOCKET, wait, &PATIENCE, sizeof(PATIENCE));
    if (!connect(peer, reinterpret_cast<sockaddr *>(&address), sizeof(address)))
        recv(peer, answer, sizeof(answer) - 1, MSG_WAITALL);  // all of it: the end comes behind it
    close(peer);
    if (answer[0] != SHOWN) return HOST_INSTANCE_NOT_SHOWN;
    const std::string own = Desktop(), others = answer + 1;
    const bool isKnown = !own.empty() && !others.empty();
    return isKnown && own != others ? HOST_INSTANCE_OTHER_DESKTOP : HOST_INSTANCE_SHOWN;
}
