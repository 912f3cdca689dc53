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

static constexpr char ANSWER_SHOWN = '1';
static constexpr char ANSWER_NO_WINDOW = '0';

static int s_listener = -1;
static char s_windowTitle[1024];

// Prefers the window with this title. Before it exists, a dialog may be open.
static bool ShowWindow() {
    HWindow windowToShow = nullptr;
    WindowThreadRun([&] {
        WindowForEach([&](Window & window) {
            const bool hasExpectedTitle = !std::strcmp(SDL_GetWindowTitle(window.sdl), s_windowTitle);
            if (window.visible && (hasExpectedTitle || !windowToShow)) windowToShow = window.handle;
        });
    });
    if (!windowToShow) return false;
    HostWindowRestore(windowToShow);
    HostWindowActivate(windowToShow);
    return true;
}

// Removes the screen number, because ":0" and ":0.0" are the same display.
static std::string GetDisplayName() {
    const char * display = std::getenv("DISPLAY");
    const std::string name = display ? display : "";
    return name.substr(0, name.find('.', name.rfind(':') + 1));  // without the screen: ":0" for ":0.1"
}

static int OpenSocket(const char16_t * path, sockaddr_un * address) {
    address->sun_family = AF_UNIX;
    if (!HostPathToSystem(address->sun_path, sizeof(address->sun_path), path)) return -1;
    return socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
}

static u32 AnswerRequests(void *) {
    constexpr u32 PAUSE_MS = 100;
    for (;;) {
        const int client = accept4(s_listener, nullptr, nullptr, SOCK_CLOEXEC);
        if (client < 0) {
            HostSleep(PAUSE_MS);  // out of file descriptors: without a pause, this loop would spin
            continue;
        }
        const std::string answer = (ShowWindow() ? ANSWER_SHOWN : ANSWER_NO_WINDOW) + GetDisplayName();
        send(client, answer.data(), answer.size(), MSG_NOSIGNAL);
        close(client);
    }
}

bool HostInstanceListen(const char16_t * path, const char16_t * windowTitle) {
    constexpr int MAX_PENDING_CONNECTIONS = 4;
    sockaddr_un address{};
    s_listener = OpenSocket(path, &address);
    TextToUtf8(s_windowTitle, sizeof(s_windowTitle), windowTitle);
    if (s_listener < 0) return false;
    unlink(address.sun_path);  // left over by an instance that was killed
    if (bind(s_listener, reinterpret_cast<sockaddr *>(&address), sizeof(address)) ||
        listen(s_listener, MAX_PENDING_CONNECTIONS))
        return false;
    HostThread * thread = HostThreadCreate(AnswerRequests, nullptr, "Instance");
    if (thread) HostThreadClose(thread);  // it runs until the process ends
    return thread;
}

HostInstanceResult HostInstanceActivate(const char16_t * path) {
    constexpr timeval TIMEOUT = {2, 0};
    constexpr usize MAX_ANSWER_BYTES = 256;
    sockaddr_un address{};
    const int peer = OpenSocket(path, &address);
    if (peer < 0) return HOST_INSTANCE_NOT_SHOWN;
    char answer[MAX_ANSWER_BYTES] = {ANSWER_NO_WINDOW};
    // The send timeout also limits connect, which blocks if the queue of a hanging instance is full.
    for (const int timeoutOption : {SO_SNDTIMEO, SO_RCVTIMEO})
        setsockopt(peer, SOL_SOCKET, timeoutOption, &TIMEOUT, sizeof(TIMEOUT));
    if (!connect(peer, reinterpret_cast<sockaddr *>(&address), sizeof(address)))
        recv(peer, answer, sizeof(answer) - 1, MSG_WAITALL);  // reads until the peer closes the connection
    close(peer);
    if (answer[0] != ANSWER_SHOWN) return HOST_INSTANCE_NOT_SHOWN;
    const std::string localDisplay = GetDisplayName(), peerDisplay = answer + 1;
    const bool areBothKnown = !localDisplay.empty() && !peerDisplay.empty();
    return areBothKnown && localDisplay != peerDisplay ? HOST_INSTANCE_OTHER_DESKTOP : HOST_INSTANCE_SHOWN;
}
