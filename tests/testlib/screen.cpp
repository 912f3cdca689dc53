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

static int Start(const char * const * arguments, int passed) {
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_addopen(&actions, 1, "/dev/null", O_WRONLY, 0);
    posix_spawn_file_actions_addopen(&actions, 2, "/dev/null", O_WRONLY, 0);
    if (passed >= 0) posix_spawn_file_actions_adddup2(&actions, passed, 3);
    pid_t process = 0;
    const int failed =
        posix_spawnp(&process, arguments[0], &actions, nullptr, const_cast<char **>(arguments), environ);
    posix_spawn_file_actions_destroy(&actions);
    return failed ? 0 : process;
}

// A manager that is about to wait for events sleeps through any signal that leaves it a choice.
static void End(int process) {
    if (process <= 0) return;
    kill(process, SIGKILL);
    waitpid(process, nullptr, 0);
}

// The display's number, which the server tells when it is ready; empty when it could not start. Its process gives the
// number: left to choose, it takes one that has just become free, and whose previous server may still remove the socket.
static std::string StartServer(const std::string & memory) {
    int ends[2];
    if (pipe2(ends, O_CLOEXEC)) return {};
    constexpr char COMMAND[] =
        "exec Xvfb :$(($$ % 50000 + 100)) -displayfd 3 -screen 0 1280x800x24 -nolisten tcp "
        "-terminate -fbdir \"$0\"";
    const char * const server[] = {"sh", "-c", COMMAND, memory.c_str(), nullptr};
    const int started = Start(server, ends[1]);
    close(ends[1]);
    std::string number;
    for (char digit; started && read(ends[0], &digit, 1) == 1 && digit != '\n';) number += digit;
    close(ends[0]);
    return number;
}

TestScreen::TestScreen(Manager wanted) {
    std::string number;
    for (u32 tries = 0; tries < 5 && number.empty(); ++tries) number = StartServer(m_memory.Path());
    if (number.empty()) return;
    setenv("DISPLAY", (":" + number).c_str(), 1);
    setenv("SDL_VIDEODRIVER", "x11", 1);
    // SDL would start a message bus, which holds on to what this process starts meanwhile.
    setenv("DBUS_SESSION_BUS_ADDRESS", "unix:path=/dev/null", 1);
    m_display = XOpenDisplay(nullptr);
    if (!m_display) return;
    XAutoRepeatOff(m_display);
    if (wanted == NO_MANAGER) return;

    // A window that opens before the manager works never gets the keys.
    const char * const manager[] = {"openbox", "--sm-disable", nullptr};
    m_manager = Start(manager, -1);
    EXPECT_TRUE(m_manager && TestUntil([&] {
                    XWindowAttributes root;
                    XGetWindowAttributes(m_display, DefaultRootWindow(m_display), &root);
                    return root.all_event_masks & SubstructureRedirectMask;
                }))
        << "no window manager";
    AwaitManager();
}

TestScreen::~TestScreen() {
    // The server ends with its last client, this process: SDL does not survive its server.
    End(m_manager);
    if (m_display) XCloseDisplay(m_display);
}

// Only the manager moves windows, also one that nobody sees, and it takes its events in their order. The
// second move is for the events that its own answers have caused.
void TestScreen::AwaitManager() const {
    if (!m_display) return;
    const Window unseen = XCreateSimpleWindow(m_display, DefaultRootWindow(m_display), 0, 0, 1, 1, 0, 0, 0);
    for (const int x : {1, 2}) {
        EXPECT_TRUE(TestUntil([&] {
            XWindowAttributes now;
            XGetWindowAttributes(m_display, unseen, &now);
            if (now.x == x) return true;
            XMoveWindow(m_display, unseen, x, 0);
            XFlush(m_display);
            return false;
        })) << "the window manager does not answer";
    }
    XDestroyWindow(m_display, unseen);
}

void TestScreen::Command(const std::string & arguments) const {
    const int result = std::system(("xdotool " + arguments).c_str());
    EXPECT_EQ(result, 0) << arguments;
    AwaitManager();
}

static std::string Ask(const std::string & arguments) {
    char line[256] = {};
    FILE * output = popen(("xdotool " + arguments + " 2>/dev/null").c_str(), "re");
    if (!std::fgets(line, sizeof(line), output)) *line = 0;
    pclose(output);
    return {line, std::strcspn(line, "\n")};
}

std::string TestScreen::AwaitActive(const std::string & title, const std::string & previous) const {
    std::string active, itsTitle;
    const auto isActive = [&] {
        AwaitManager();
        active = Ask("getactivewindow");
        itsTitle = active.empty() ? "" : Ask("getwindowname " + active);
        return active != previous && itsTitle == title;
    };
    if (TestUntil(isActive)) return active;
    ADD_FAILURE() << "no new window '" << title << "' has the keys, but '" << itsTitle << "'";
    return {};
}

static RRMode FindMode(Display * display, const XRRScreenResources & all, u32 width, u32 height) {
    for (int i = 0; i < all.nmode; ++i) {
        if (all.modes[i].width == width && all.modes[i].height == height) return all.modes[i].id;
    }
    std::string name = std::to_string(width) + "x" + std::to_string(height);
    XRRModeInfo mode = {};
    mode.width = mode.hTotal = width;
    mode.height = mode.vTotal = height;
    mode.dotClock = u64{width} * height * 60;
    mode.name = name.data();
    mode.nameLength = static_cast<u32>(name.size());
    const RRMode made = XRRCreateMode(display, DefaultRootWindow(display), &mode);
    XRRAddOutputMode(display, all.outputs[0], made);
    return made;
}

void TestScreen::Resize(u32 width, u32 height) const {
    constexpr u32 DOTS_PER_MILLIMETER = 4;
    Display * display = XOpenDisplay(nullptr);
    XRRScreenResources * all = XRRGetScreenResources(display, DefaultRootWindow(display));
    const RRMode mode = FindMode(display, *all, width, height);
    const auto show = [&](RRMode shown, int outputs) {
        XRRSetCrtcConfig(display, all, all->crtcs[0], CurrentTime, 0, 0, shown, RR_Rotate_0, all->outputs,
                         outputs);
    };
    show(None, 0);
    XRRSetScreenSize(display, DefaultRootWindow(display), static_cast<int>(width), static_cast<int>(height),
                     static_cast<int>(width / DOTS_PER_MILLIMETER),
                     static_cast<int>(height / DOTS_PER_MILLIMETER));
    show(mode, 1);
    XRRFreeScreenResources(all);
    XCloseDisplay(display);
}

// The server keeps its screen in a file: a header of big-endian words, a colour map, the pixels.
std::vector<u32> TestScreen::Read(const HostRect & area) const {
    constexpr u32 HEADER_SIZE = 0, LINE_BYTES = 12, COLORS = 19, HEADER_WORDS = 25, COLOR_BYTES = 12;
    std::ifstream file(m_memory.File("Xvfb_screen0"), std::ios::binary);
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
