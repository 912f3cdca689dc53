#include "testlib/screen.h"
#include <X11/extensions/Xrandr.h>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <fstream>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

// The new process gets the file descriptor as number 3, unless it is -1. Returns its id; 0: failed.
static int StartProcess(const char * const * arguments, int descriptor) {
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_addopen(&actions, 1, "/dev/null", O_WRONLY, 0);
    posix_spawn_file_actions_addopen(&actions, 2, "/dev/null", O_WRONLY, 0);
    if (descriptor >= 0) posix_spawn_file_actions_adddup2(&actions, descriptor, 3);
    pid_t process = 0;
    const int error =
        posix_spawnp(&process, arguments[0], &actions, nullptr, const_cast<char **>(arguments), environ);
    posix_spawn_file_actions_destroy(&actions);
    return error ? 0 : process;
}

// A window manager that is about to wait for events misses signals that it could handle, hence SIGKILL.
static void KillProcess(int process) {
    if (process <= 0) return;
    kill(process, SIGKILL);
    waitpid(process, nullptr, 0);
}

// Returns the display's number when the server is ready, or an empty string if it did not start. The number is derived from
// the process id. Xvfb itself would choose a number that has just become free, and whose previous server may still remove
// the socket.
static std::string StartServer(const std::string & screenFolder) {
    int pipeEnds[2];
    if (pipe2(pipeEnds, O_CLOEXEC)) return {};
    constexpr char COMMAND[] =
        "exec Xvfb :$(($$ % 50000 + 100)) -displayfd 3 -screen 0 1280x800x24 -nolisten tcp "
        "-terminate -fbdir \"$0\"";
    const char * const server[] = {"sh", "-c", COMMAND, screenFolder.c_str(), nullptr};
    const int process = StartProcess(server, pipeEnds[1]);
    close(pipeEnds[1]);
    std::string number;
    for (char digit; process && read(pipeEnds[0], &digit, 1) == 1 && digit != '\n';) number += digit;
    close(pipeEnds[0]);
    return number;
}

TestScreen::TestScreen(Manager manager) {
    std::string number;
    for (u32 tries = 0; tries < 5 && number.empty(); ++tries) number = StartServer(m_screenFolder.Path());
    if (number.empty()) return;
    setenv("DISPLAY", (":" + number).c_str(), 1);
    setenv("SDL_VIDEODRIVER", "x11", 1);
    // Otherwise SDL starts a D-Bus daemon, which inherits the files of this process and keeps them open.
    setenv("DBUS_SESSION_BUS_ADDRESS", "unix:path=/dev/null", 1);
    m_display = XOpenDisplay(nullptr);
    if (!m_display) return;
    XAutoRepeatOff(m_display);
    if (manager == NO_MANAGER) return;

    // Wait for the window manager: a window that opens earlier would never get the keyboard focus.
    const char * const command[] = {"openbox", "--sm-disable", nullptr};
    m_managerProcess = StartProcess(command, -1);
    EXPECT_TRUE(m_managerProcess && TestUntil([&] {
                    XWindowAttributes root;
                    XGetWindowAttributes(m_display, DefaultRootWindow(m_display), &root);
                    return root.all_event_masks & SubstructureRedirectMask;
                }))
        << "no window manager";
    // The first simulated key makes the window manager reload its shortcuts. Keys that arrive meanwhile are lost.
    RunXdotool("key shift");
}

TestScreen::~TestScreen() {
    // The server ends with its last client, this process. It must not end earlier, because SDL would crash.
    KillProcess(m_managerProcess);
    if (m_display) XCloseDisplay(m_display);
}

// Moves an invisible window, and waits until it has moved. The window manager does that, and processes events in order.
// The second move waits for the events that its replies to earlier ones have caused.
void TestScreen::WaitForManager() const {
    if (!m_display) return;
    const Window window = XCreateSimpleWindow(m_display, DefaultRootWindow(m_display), 0, 0, 1, 1, 0, 0, 0);
    for (const int x : {1, 2}) {
        EXPECT_TRUE(TestUntil([&] {
            XWindowAttributes attributes;
            XGetWindowAttributes(m_display, window, &attributes);
            if (attributes.x == x) return true;
            XMoveWindow(m_display, window, x, 0);
            XFlush(m_display);
            return false;
        })) << "the window manager does not answer";
    }
    XDestroyWindow(m_display, window);
}

void TestScreen::RunXdotool(const std::string & arguments) const {
    const int result = std::system(("xdotool " + arguments).c_str());
    EXPECT_EQ(result, 0) << arguments;
    WaitForManager();
}

static std::string QueryXdotool(const std::string & arguments) {
    char line[256] = {};
    FILE * output = popen(("xdotool " + arguments + " 2>/dev/null").c_str(), "re");
    if (!std::fgets(line, sizeof(line), output)) *line = 0;
    pclose(output);
    return {line, std::strcspn(line, "\n")};
}

std::string TestScreen::WaitForActiveWindow(const std::string & title, const std::string & previous) const {
    std::string active, activeTitle;
    const auto isActive = [&] {
        WaitForManager();
        active = QueryXdotool("getactivewindow");
        activeTitle = active.empty() ? "" : QueryXdotool("getwindowname " + active);
        return active != previous && activeTitle == title;
    };
    if (TestUntil(isActive)) return active;
    ADD_FAILURE() << "no new window '" << title << "' has the focus, but '" << activeTitle << "'";
    return {};
}

static RRMode CreateMode(Display * display, const XRRScreenResources & all,
                         const TestScreen::VideoMode & newMode) {
    const auto [width, height, refreshRate] = newMode;
    std::string name =
        std::to_string(width) + "x" + std::to_string(height) + "@" + std::to_string(refreshRate);
    XRRModeInfo mode = {};
    mode.width = mode.hTotal = width;
    mode.height = mode.vTotal = height;
    mode.dotClock = u64{width} * height * refreshRate;
    mode.name = name.data();
    mode.nameLength = static_cast<u32>(name.size());
    const RRMode id = XRRCreateMode(display, DefaultRootWindow(display), &mode);
    XRRAddOutputMode(display, all.outputs[0], id);
    return id;
}

static RRMode FindOrCreateMode(Display * display, const XRRScreenResources & all, u32 width, u32 height) {
    for (int i = 0; i < all.nmode; ++i) {
        if (all.modes[i].width == width && all.modes[i].height == height) return all.modes[i].id;
    }
    return CreateMode(display, all, {width, height, 60});
}

void TestScreen::AddVideoMode(const VideoMode & mode) const {
    XRRScreenResources * all = XRRGetScreenResources(m_display, DefaultRootWindow(m_display));
    CreateMode(m_display, *all, mode);
    XSync(m_display, False);
    XRRFreeScreenResources(all);
}

TestScreen::VideoMode TestScreen::GetVideoMode() const {
    VideoMode mode = {};
    XRRScreenResources * all = XRRGetScreenResources(m_display, DefaultRootWindow(m_display));
    XRRCrtcInfo * crtc = XRRGetCrtcInfo(m_display, all, all->crtcs[0]);
    for (int i = 0; i < all->nmode; ++i) {
        const XRRModeInfo & info = all->modes[i];
        if (info.id == crtc->mode && info.hTotal && info.vTotal)
            mode = {info.width, info.height,
                    static_cast<u32>(info.dotClock / (u64{info.hTotal} * info.vTotal))};
    }
    XRRFreeCrtcInfo(crtc);
    XRRFreeScreenResources(all);
    return mode;
}

void TestScreen::Resize(u32 width, u32 height) const {
    constexpr u32 DOTS_PER_MILLIMETER = 4;
    Display * display = XOpenDisplay(nullptr);
    XRRScreenResources * all = XRRGetScreenResources(display, DefaultRootWindow(display));
    const RRMode mode = FindOrCreateMode(display, *all, width, height);
    const auto setMode = [&](RRMode newMode, int outputs) {
        XRRSetCrtcConfig(display, all, all->crtcs[0], CurrentTime, 0, 0, newMode, RR_Rotate_0, all->outputs,
                         outputs);
    };
    setMode(None, 0);
    XRRSetScreenSize(display, DefaultRootWindow(display), static_cast<int>(width), static_cast<int>(height),
                     static_cast<int>(width / DOTS_PER_MILLIMETER),
                     static_cast<int>(height / DOTS_PER_MILLIMETER));
    setMode(mode, 1);
    XRRFreeScreenResources(all);
    XCloseDisplay(display);
}

// Xvfb stores the screen in a file in XWD format: a header of big-endian words, a colour map, and the pixels.
std::vector<u32> TestScreen::Capture(const HostRect & area) const {
    constexpr u32 HEADER_SIZE = 0, LINE_BYTES = 12, COLORS = 19;  // indices of header words
    constexpr u32 HEADER_WORDS = 25, COLOR_BYTES = 12;
    std::ifstream file(m_screenFolder.File("Xvfb_screen0"), std::ios::binary);
    u32 header[HEADER_WORDS] = {};
    file.read(reinterpret_cast<char *>(header), sizeof header);
    for (u32 & word : header) word = __builtin_bswap32(word);
    const u32 start = header[HEADER_SIZE] + header[COLORS] * COLOR_BYTES;
    const u32 width = static_cast<u32>(area.Width());
    std::vector<u32> pixels(width * static_cast<u32>(area.Height()));
    for (i32 y = area.top; y < area.bottom; ++y) {
        file.seekg(start + y * static_cast<i32>(header[LINE_BYTES]) + area.left * 4);
        file.read(reinterpret_cast<char *>(&pixels[static_cast<u32>(y - area.top) * width]), width * 4);
    }
    for (u32 & pixel : pixels) pixel |= 0xFF000000;
    return pixels;
}

void TestUseOffscreenDriver() { setenv("SDL_VIDEODRIVER", "offscreen", 1); }
