/*
 * Runs the real client in the test's process against servers in the same process, on a simulated
 * clock that moves only when the test steps. Queries read the client's frame tree, and input is
 * posted as window events; both rest on Step, which runs the client, advances the servers and
 * waits until messages and file reads have arrived. A second player is a forked process that steps
 * in turn with the first over a socket. Several functions of the system are replaced here, and
 * much state is static, so a process runs one client at a time.
 */
#include "testlib/player/player.h"
#include "base/archive/file.h"
#include "base/os/input/osinput.h"
#include "base/os/system/exetime.h"
#include "base/os/system/path.h"
#include "base/rtl/log.h"
#include "base/rtl/owner.h"
#include "base/rtl/prop.h"
#include "base/rtl/str.h"
#include "base/rtl/time.h"
#include "engine/controls/ctlbtn.h"
#include "engine/controls/ctltext.h"
#include "engine/controls/ctltextbtn.h"
#include "engine/controls/ctltextselectable.h"
#include "engine/controls/edit/ctledit.h"
#include "engine/controls/list/ctllist.h"
#include "engine/controls/view/ctltextml.h"
#include "engine/controls/view/ctlview.h"
#include "engine/event/event.h"
#include "engine/frame/frameint.h"
#include "engine/gr/core/grdev.h"
#include "engine/map/map.h"
#include "host/system/file.h"
#include "host/system/thread.h"
#include "net/filecli/fileclient.h"
#include "qv/const/consttext.h"
#include "qv/main/maincli.h"
#include "qv/param/param.h"
#include "testlib/manualpump.h"
#include "testlib/path.h"
#include "testlib/player/skipdraws.h"
#include "testlib/reads.h"
#include "testlib/screen.h"
#include <chrono>
#include <cmath>
#include <cstdio>
#include <fcntl.h>
#include <filesystem>
#include <numeric>
#include <optional>
#include <poll.h>
#include <sstream>
#include <sys/epoll.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

// Simulated time per step. It is static, so SetStepMs stays in force for later players of the same
// process.
static u32 s_stepMs = 16;

// --- simulated clock and program path

static std::atomic<u64> s_clockMs = 1000;
// The third function counts 1000000 per millisecond, which makes 1000000000 per second as in the
// last field. The first wraps after 32 bits, as a u32 in milliseconds does.
static const ExeTimeSource CLOCK = {[] { return static_cast<u32>(s_clockMs); },
                                    [] { return TIME_EPOCH + s_clockMs * TIME_UNITS_PER_MS; },
                                    [] { return s_clockMs * 1000000; }, 1000000000};

// In a second player's process: the connection to the first player's. The first message is a ServerAddress, each further one
// lets this process advance by one step.
constexpr int NO_HOST = -1;
static int s_hostSocket = NO_HOST;
// Sent as raw bytes. That works because both ends are forks of one program and share the layout.
struct ServerAddress {
    u16 port;
    char home[MAX_PATH];
};

static std::string s_programPath;  // the client's idea of its own executable
static PropContext * s_clientContext;
// Set and cleared by the two callbacks that the constructor of Player registers. Frames may be
// queried only while it is true.
static bool s_isRunning;

// Takes the place of the C library's function, so that the client finds its executable in the
// test's home folder. Other paths, and calls while s_programPath is empty, go on to readlinkat,
// which does not lead back here.
extern "C" ssize_t readlink(const char * path, char * dest, usize bytes) noexcept {
    if (s_programPath.empty() || std::string(path) != "/proc/self/exe")
        return readlinkat(AT_FDCWD, path, dest, bytes);
    // Like the real readlink, copy cuts at the buffer's size, adds no terminator and returns the
    // number of bytes.
    return static_cast<ssize_t>(s_programPath.copy(dest, bytes));
}

// The client's socket thread waits in epoll_wait. After two more calls it has delivered all data that had arrived before.
static std::atomic<int> s_epoll = -1;
static std::atomic<u32> s_waitCount;
static std::atomic<bool> s_isWaiting;

// Replaces the library's function to make the socket thread observable. epoll_pwait without a
// signal mask behaves the same. Only the latest descriptor is remembered.
extern "C" int epoll_wait(int epoll, epoll_event * events, int capacity, int ms) {
    s_epoll = epoll;
    ++s_waitCount;
    s_isWaiting = true;
    const int count = epoll_pwait(epoll, events, capacity, ms, nullptr);
    s_isWaiting = false;
    return count;
}

// Waits until the socket thread has delivered all messages. Otherwise, on a busy machine, the simulated clock would run ahead,
// and the client would disconnect because its servers seem silent.
static void WaitForMessages() {
    const u32 previousCount = s_waitCount;
    pollfd sockets = {s_epoll, POLLIN, 0};
    // An epoll descriptor is itself readable while events are pending. If none are and the thread
    // is waiting, there is nothing to deliver and the loop ends at once. Otherwise it ends after
    // two more calls: from a count of 7, at 9. The descriptor is -1 until the thread has first
    // waited.
    const auto isBusy = [&] { return poll(&sockets, 1, 0) > 0 || !s_isWaiting; };
    while (s_isRunning && sockets.fd >= 0 && s_waitCount - previousCount < 2 && isBusy())
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
}

static std::filesystem::path GetBuildFolder() {  // of a test or a benchmark
    // "build/tests/x" and "build/x" both give "build". This must run before s_programPath is set,
    // because from then on the link can lead to the client's path instead.
    const std::filesystem::path folder = std::filesystem::read_symlink("/proc/self/exe").parent_path();
    return folder.filename() == "tests" ? folder.parent_path() : folder;
}

// Adds path a client creates in its first run, since that takes long: bloated maps, and the servers' file index.
void MakeContent(const std::string & archivePath, Peer & servers) {
    std::vector<u8> index;
    servers.Run([&] { index = servers.Files().GetIndex(); });
    std::filesystem::copy_file(GetBuildFolder() / "sandbox.dat", archivePath);
    const PropContextScope scope(nullptr);
    const HandleOwner<HArchive> archive(
        FileOpenArchive(ToProgramPath(archivePath).c_str(), FILE_OPEN_READ | FILE_OPEN_WRITE));
    {
        // The inner block closes the index before the loop opens further files in the archive.
        const HandleOwner<HFile> file(FileOpenArchiveId(archive, FILE_ID_OF_INDEX, 0, FILE_OPEN_WRITE));
        ASSERT_TRUE(FileWrite(file, index.data(), static_cast<u32>(index.size())));
    }
    for (const auto & entry : std::filesystem::directory_iterator("build/release/topics/prepared")) {
        // The other names must be numbers, since the name becomes the file's id in the archive:
        // "1234" is stored under 1234. stoul throws if a name does not start with a number.
        if (entry.path().has_extension()) continue;
        const std::vector<u8> map = TestReadFile(entry.path().string());
        const u32 id = static_cast<u32>(std::stoul(entry.path().filename()));
        const HandleOwner<HFile> file(FileOpenArchiveId(archive, id, MAP_STREAM_BLOATED, FILE_OPEN_WRITE));
        ASSERT_TRUE(FileWrite(file, map.data(), static_cast<u32>(map.size())));
    }
}

void WriteCompleteLanguages(const std::string & archivePath, const std::vector<u8> & languages) {
    const PropContextScope scope(nullptr);
    const HandleOwner<HArchive> archive(
        FileOpenArchive(ToProgramPath(archivePath).c_str(), FILE_OPEN_READ | FILE_OPEN_WRITE));
    const HandleOwner<HFile> file(
        FileOpenArchiveId(archive, CONST_COMPLETE_LANGUAGES_FILE, 0, FILE_OPEN_WRITE));
    ASSERT_TRUE(FileWrite(file, languages.data(), static_cast<u32>(languages.size())));
}

// Takes over the files that the first player has copied, and returns the servers' port.
static u16 ConnectToHost(const std::string & home) {
    ServerAddress address;
    // Blocks until the first player has its servers and files ready. This must be the first read
    // from the socket, before the bytes for the steps.
    EXPECT_EQ(read(s_hostSocket, &address, sizeof(address)), iptr{sizeof(address)});
    // file + 1 skips the slash, so "/Qv.ini" is fetched from "/guestQv.ini", the name that
    // SendServerAddress has given the copy.
    for (const char * file : {"/Qv.ini", "/Qv.dat"})
        std::filesystem::rename(address.home + ("/guest" + std::string(file + 1)), home + file);
    return address.port;
}

// Reports the last step as done, and waits for the first player to start the next.
static void WaitForHost() {
    static bool s_hasStepped;
    char step = 0;
    // The first call has no finished step to report, so it only waits. Later calls send one byte
    // and then wait for one.
    const bool isConnected = !s_hasStepped || send(s_hostSocket, &step, 1, MSG_NOSIGNAL) == 1;
    s_hasStepped = true;
    // _exit skips the exit handlers and destructors that this process has inherited from the fork.
    if (!isConnected || read(s_hostSocket, &step, 1) != 1) _exit(1);  // the first player has ended
}

u16 Player::PrepareHome(const PlayerOptions & options) {
    namespace fs = std::filesystem;
    const fs::path buildFolder = GetBuildFolder();
    // Without a given home, everything lives in a temporary folder that belongs to this player.
    // m_folder then also tells the code below that nothing has to outlast the test.
    if (options.home.empty()) m_folder = std::make_unique<TestFolder>();
    m_home = m_folder ? m_folder->Path() : options.home;
    for (const char * name :
         {"HOME", "XDG_CONFIG_HOME", "XDG_DATA_HOME", "XDG_STATE_HOME", "XDG_CACHE_HOME", "XDG_RUNTIME_DIR"})
        setenv(name, m_home.c_str(), 1);
    if (!m_folder) fs::create_directories(m_home + "/peer");
    // A second player ends here and creates no servers. Step recognizes it later by m_servers
    // being null.
    if (s_hostSocket != NO_HOST) return ConnectToHost(m_home);
    m_servers = std::make_unique<Peer>(PeerOptions{.dataFolder = m_folder ? "" : m_home + "/peer",
                                                   .keyFolder = buildFolder.string(),
                                                   .contentFolder = "build/release/topics/sandbox",
                                                   .contentList = (buildFolder / "sandbox.list").string(),
                                                   .mapFolder = "build/release/topics/prepared"});
    m_servers->Run([&] { m_servers->Game().areMonstersPassive = true; });
    m_servers->WriteConfig(m_home + "/Qv.ini");
    // An existing archive is kept, so a second run with the same home continues with the same
    // installation.
    if (!fs::exists(m_home + "/Qv.dat")) {
        if (options.isNewInstallation)
            fs::copy_file(buildFolder / "start.dat", m_home + "/Qv.dat");
        else
            MakeContent(m_home + "/Qv.dat", *m_servers);
        // One byte per language, holding its number from 0 to CONST_LANGUAGES - 1.
        std::vector<u8> all(CONST_LANGUAGES);
        std::iota(all.begin(), all.end(), u8{0});
        if (options.offersAllLanguages) WriteCompleteLanguages(m_home + "/Qv.dat", all);
    }
    // Comes after the configuration and the archive are complete, since it copies both. The second
    // process waits for this address until then.
    if (m_secondPlayer) m_secondPlayer->SendServerAddress(*m_servers, m_home);
    return m_servers->GetPort();
}

// Weak, so that the program links without a sanitizer. The address is then null, which Abort
// checks before it calls.
extern "C" [[gnu::weak]] void __sanitizer_print_stack_trace();  // benchmarks have none

// noexcept: an exception would leave the event loop for good, and the client could not be quit. So it ends the process.
static void RunEventLoop() noexcept {
    EventSetFrameRateLimit(0);  // the limit uses the real clock, and would skip steps
    PumpEvents();
}
[[noreturn]] static void Abort(const char * expression, const char * file, u32 line) {
    std::fprintf(stderr, "%s(%u): ASSERT(%s)\n", file ? file : "", line, expression);
    if (__sanitizer_print_stack_trace) __sanitizer_print_stack_trace();
    // abort does not have to flush stdout, and the test's last output could be lost.
    std::fflush(stdout);
    std::abort();
}

static void SetArgument(const std::string & argument) {
    if (argument == "bmp") ParamSetFlag(PARAM_FLAG_BMP, 1);
    if (argument == "windowed") ParamSetFlag(PARAM_FLAG_WINDOWED, 1);
    if (argument == "noui") ParamSetFlag(PARAM_FLAG_NO_UI, 1);
    // Splits at the first "=", so a value may contain more of them: "password=a=b" gives "a=b".
    // Unknown names are ignored. Values are widened byte by byte, which is right for ASCII only.
    const usize split = argument.find('=');
    if (split == argument.npos) return;
    const std::string name = argument.substr(0, split), value = argument.substr(split + 1);
    const std::u16string wide(value.begin(), value.end());
    if (name == "email") ParamSetString(PARAM_STRING_EMAIL, wide.c_str());
    if (name == "password") ParamSetString(PARAM_STRING_PASSWORD, wide.c_str());
    if (name == "character") ParamSetString(PARAM_STRING_CHARACTER, wide.c_str());
    if (name == "authsrv") ParamSetString(PARAM_STRING_AUTH_SRV, wide.c_str());
}

// Log messages about missing textures, and about missing or invalid forms. Collected from the start, because each is logged only
// once, perhaps long before the next screenshot.
static std::string s_missingAssets;

static void OnLogMessage(u32, const char16_t * text) {
    const std::string line = ToUtf8(text);
    if (line.starts_with("Texture '") || line.starts_with("Cube texture '") ||
        line.find(" form '") != line.npos || line.starts_with("Frame: Form '"))
        s_missingAssets += line + "; ";
}

Player::Player(const PlayerOptions & options)
    : m_secondPlayer(options.secondPlayer), m_screen(options.screen) {
    constexpr auto LAST_SLOT = static_cast<PropSlot>(PROP_SLOTS - 1);  // used to find the client's context
    TestUseOffscreenDriver();
    AssertSetHook(Abort);
    const u16 port = PrepareHome(options);
    if (options.onServersReady) options.onServersReady();
    s_programPath = m_home + "/Qv.exe";
    ExeTimeSetSource(&CLOCK);
    LogAddHandler(OnLogMessage);
    BlockWorkers();
    TrackReads();
    // The result is kept in the slot and comes back as isClient when the context is destroyed. So
    // the end of any other context, which has 0 there, leaves s_isRunning as it is.
    PropRegisterCreate(LAST_SLOT, [] {
        s_isRunning = PropIsInteractive();
        if (s_isRunning) s_clientContext = PropContextGet();
        return uptr{s_isRunning};
    });
    PropRegisterDestroy(LAST_SLOT, [](uptr isClient) { s_isRunning &= !isClient; });
    ParamParse();
    // Set after ParamParse and before the test's own arguments, so that a test can still give
    // another address.
    SetArgument("authsrv=127.0.0.1:" + std::to_string(port));
    for (const std::string & argument : options.arguments) SetArgument(argument);
    const std::filesystem::path folder = std::filesystem::current_path();
    MainStartup();  // changes to the program's folder
    // Goes back, because the relative paths in this file, such as "build/pictures/ui", count from
    // the folder where the test was started.
    std::filesystem::current_path(folder);
    // Runs the event loop once without moving the clock or the servers. It also selects the
    // client's context, which Resize needs.
    Step(0);
    Resize(m_screen);
    if (s_isRunning) TestSkipDraws(true);
}

Player::~Player() {
    PropContextSet(nullptr);
    if (s_isRunning) EventQuit();
    // The client ends over several rounds of its event loop, until its context is destroyed and
    // the callback clears s_isRunning. The clock must move on, as time would stand still
    // otherwise.
    while (s_isRunning) {
        s_clockMs += 1;
        RunEventLoop();
    }
    MainShutdown();
    LogRemoveHandler(OnLogMessage);
    // The servers go only after the client has shut down, so it never loses them while it runs.
    m_servers.reset();
    s_programPath.clear();
}

void RunPlayerProcess(const TestFolder & home, const std::function<void(Player &)> & play,
                      PlayerOptions options, const std::function<void(Player & other)> & secondPlayer) {
    // Otherwise both processes would hold the same buffered output and print it twice.
    fflush(stdout);
    const pid_t child = fork();
    if (!child) {
        options.home = home.Path();
        {
            // Declared before player and therefore destroyed after it, since player keeps a
            // pointer to it. The block ends both before exit is called, which does not destroy
            // local objects.
            std::optional<SecondPlayer> other;
            if (secondPlayer) options.secondPlayer = &other.emplace(secondPlayer);
            Player player(options);
            play(player);
            if (other) other->WaitForExit(player);
        }
        exit(testing::Test::HasFailure());  // runs exit handlers, which save the client's data
    }
    int status = 1;
    ASSERT_EQ(waitpid(child, &status, 0), child);
    // Zero means that the child has exited by itself without a failed check. A crash gives another
    // status.
    EXPECT_EQ(status, 0);
}

// --- second player

SecondPlayer::SecondPlayer(const std::function<void(Player & other)> & play) {
    int ends[2];
    VERIFY(!socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends));
    fflush(stdout);
    m_process = fork();
    // Each process closes the end that belongs to the other: the parent closes ends[1], the child
    // ends[0]. Only then does a read fail when the other process has ended, instead of waiting
    // forever.
    close(ends[m_process ? 1 : 0]);
    if (m_process) {
        m_socket = ends[0];
        return;
    }
    // Makes the Player below take the role of the guest in PrepareHome and Step. The child never
    // returns from this constructor.
    s_hostSocket = ends[1];
    {
        Player player;
        play(player);
    }
    fflush(stdout);
    _exit(testing::Test::HasFailure());
}

SecondPlayer::~SecondPlayer() {
    close(m_socket);
    // Step sets m_process to 0 once the process has ended. kill with 0 would hit the whole process
    // group of the test.
    if (!m_process) return;
    kill(m_process, SIGKILL);
    waitpid(m_process, nullptr, 0);
}

void SecondPlayer::SendServerAddress(const Peer & servers, const std::string & home) const {
    for (const char * file : {"Qv.ini", "Qv.dat"})
        std::filesystem::copy_file(home + "/" + file, home + "/guest" + file);
    ServerAddress address = {servers.GetPort(), {}};
    StrCopyA(address.home, home.c_str(), ArrayLength(address.home));
    EXPECT_EQ(write(m_socket, &address, sizeof(address)), iptr{sizeof(address)});
}

void SecondPlayer::Step() {
    char step = 0;
    // One byte starts a step in the other process and one byte reports it as done, so both
    // simulated clocks stay together. If either transfer fails, the other process has ended.
    if (!m_process || (send(m_socket, &step, 1, MSG_NOSIGNAL) == 1 && read(m_socket, &step, 1) == 1)) return;
    int status = 1;
    // exchange clears m_process, so that later steps and the destructor leave the ended process
    // alone. A status other than 0 counts as failure.
    m_hasFailed = waitpid(std::exchange(m_process, 0), &status, 0) < 0 || status;
    EXPECT_FALSE(m_hasFailed) << "the second player has failed, see above";
}

void SecondPlayer::WaitForExit(Player & host) {
    // Waiting steps the first player, and each of its steps drives the second, until that process
    // has ended.
    host.WaitUntil([this] { return !m_process; });
}

// --- time

// Afterwards the servers have handled all earlier requests, and the client has received their replies.
void Player::Step(u32 ms) {
    // The order matters: the client acts first at the new time, then the servers handle its
    // requests for the same span, then the second player has its turn. With 0 ms only the client's
    // event loop runs, and pending reads are awaited.
    s_clockMs += ms;
    PropContextSet(nullptr);
    if (s_isRunning) RunEventLoop();
    if (ms && m_servers) {
        m_servers->Advance(ms);
        if (m_secondPlayer) m_secondPlayer->Step();
        HostSleep(1);
    }
    // A guest has no servers of its own. It hands the turn back to the first player and blocks
    // until the next step.
    if (ms && !m_servers) WaitForHost();
    if (ms) WaitForMessages();
    WaitForReads();
    // Lets the test query the client between steps. After the client has ended its context is
    // gone, so none is selected.
    PropContextSet(s_isRunning ? s_clientContext : nullptr);
}

// Minimises the window by giving it no area. The client continues without drawing.
void Player::SetDrawing(bool isDrawing) {
    // Posts an event only when the state changes, so repeated calls cost nothing.
    if (std::exchange(m_isDrawing, isDrawing) == isDrawing) return;
    const Coord2i size = {static_cast<i32>(m_screen.x), static_cast<i32>(m_screen.y)};
    OsInputPostEvent({OS_INPUT_WINDOW_SIZE, isDrawing ? size.x : 0, isDrawing ? size.y : 0, 0, 0, nullptr});
}

void Player::SetStepMs(u32 ms) { s_stepMs = ms; }

void Player::StepFrame() {
    SetDrawing(true);
    Step(s_stepMs);
}

void Player::DrawFrame() {
    const bool wasDrawing = m_isDrawing;
    SetDrawing(true);
    Step(s_stepMs);
    if (!wasDrawing) Step(s_stepMs);  // new frames are laid out in the first step, and drawn in the second
}

// Draws every 16th step only, to save time. Animations catch up in the next frame that is drawn.
void Player::WaitStep() {
    constexpr u32 STEPS_PER_DRAW = 16;
    // With 16 ms per step, a frame is drawn every 256 simulated milliseconds. The count goes on
    // from one wait to the next.
    SetDrawing(++m_waitSteps % STEPS_PER_DRAW == 0);
    Step(s_stepMs);
}

void Player::Wait(u32 ms) {
    // Rounds up to whole steps: 100 ms at 16 ms per step takes 7 steps, or 112 ms. DrawFrame then
    // adds one or two more, so that the layout is current.
    for (u32 elapsedMs = 0; elapsedMs < ms && s_isRunning; elapsedMs += s_stepMs) WaitStep();
    DrawFrame();
}

// Gives up only after both a real and a simulated time limit, because on a busy machine the simulated clock is slow.
static bool PollUntil(const std::function<bool()> & condition) {
    constexpr u64 TIMEOUT_MS = 120000;
    const u64 start = s_clockMs;
    // TestUntil brings the real time limit. When it gives up too early in simulated time, the loop
    // starts it again. A failed check ends the wait at once, as nothing more can be gained.
    while (!TestUntil(condition))
        if (testing::Test::HasFailure() || s_clockMs - start >= TIMEOUT_MS) return false;
    return true;
}

void Player::WaitUntil(const std::function<bool()> & condition) {
    const bool isMet = PollUntil([&] {
        // Steps before it asks, so the condition sees fresh state. A failure of the second player
        // ends the wait without a further message, because SecondPlayer::Step has reported it.
        WaitStep();
        return !s_isRunning || (m_secondPlayer && m_secondPlayer->m_hasFailed) || condition();
    });
    if (!isMet || !s_isRunning) Fail("WaitUntil: the condition was never met");
}

void Player::WaitForExit() {
    // Does not use WaitUntil, which takes an ended client as a failure.
    const bool hasExited = PollUntil([&] {
        WaitStep();
        return !s_isRunning;
    });
    if (!hasExited) Fail("the client has not ended");
}

bool Player::HasExited() const { return !s_isRunning; }

// --- queries

std::string ToUtf8(const char16_t * text) {
    std::string narrow(StrUtf8Bytes(text), 0);
    // The text is first sized for the conversion, and then cut to what was written.
    narrow.resize(StrToUtf8(narrow.data(), text, static_cast<u32>(narrow.size())));
    return narrow;
}

static std::string RemoveMarkup(const std::string & text) {
    std::string visibleText;
    bool isMarkup = false;
    for (const char c : text) {
        if (c == '<') isMarkup = true;
        // Turns "<b>Gold</b>" into "Gold". A "<" that is never closed hides the rest of the text,
        // while a ">" without a "<" stays visible.
        if (!isMarkup) visibleText += c;
        if (c == '>') isMarkup = false;
    }
    return visibleText;
}

std::string Player::GetFrameText(FrameId frame) {
    // The class decides where the text is stored. A frame of none of these classes gives its
    // title.
    if (FrameHasClass(frame, CtlTextProc)) return ToUtf8(CtlTextGetDecodedText(frame));
    if (FrameHasClass(frame, CtlTextMlProc)) return RemoveMarkup(ToUtf8(CtlTextMlGetDecodedText(frame)));
    if (FrameHasClass(frame, CtlTextBtnProc)) return ToUtf8(CtlTextBtnGetText(frame));
    if (FrameHasClass(frame, CtlTextSelectableProc)) return ToUtf8(CtlTextSelectableGetText(frame));
    if (FrameHasClass(frame, CtlBtnProc)) {
        std::string text = ToUtf8(CtlBtnGetText(frame));
        std::erase(text, '_');  // precedes the letter of the button's shortcut
        return text;
    }
    return ToUtf8(FrameGetTitle(frame));
}

// Visits all visible frames below a frame, until `visit` returns true. Returns whether it did.
template <class Visit>
static bool VisitFrames(const Frame * frame, u32 depth, const Visit & visit) {
    // A parent is visited before its children, and a hidden frame is skipped together with all
    // below it. Depth 0 is the level directly below the given frame.
    for (const Frame * child : frame->children)
        if (FrameIsShown(child->id) && !FrameIsDestroying(child->id) &&
            (visit(child, depth) || VisitFrames(child, depth + 1, visit)))
            return true;
    return false;
}

static bool HasName(const Frame * frame, const std::string & name) {
    const std::u16string wide(name.begin(), name.end());
    // Frames store only a hash of their name, so the searched name is hashed too. The root and
    // frames without a key never match.
    return frame->parent && frame->nameKey && static_cast<u32>(frame->nameKey) == StrHashI(wide.c_str());
}

FrameId Player::Find(const std::string & path) {
    if (!s_isRunning) return FRAME_NONE;
    const Frame * parent = FrameRoot();
    std::string rest = path;
    // In "Window/Page/Gold", "Window" and "Page" each take the first frame of that name at any
    // depth below the previous one. The last part may be a name or the complete text of a frame,
    // and there the last match counts. A text that contains "/" cannot be found, as it would be
    // split.
    for (usize slash = rest.find('/'); slash != rest.npos; slash = rest.find('/')) {
        const std::string name = rest.substr(0, slash);
        const Frame * next = nullptr;
        VisitFrames(parent, 0,
                    [&](const Frame * frame, u32) { return HasName(frame, name) && (next = frame); });
        if (!next) return FRAME_NONE;
        parent = next;
        rest = rest.substr(slash + 1);
    }
    FrameId topmost = FRAME_NONE;  // the last match is drawn above the others
    VisitFrames(parent, 0, [&](const Frame * frame, u32) {
        if (HasName(frame, rest) || GetFrameText(frame->id) == rest) topmost = frame->id;
        return false;
    });
    return topmost;
}

FrameId Player::WaitForFrame(const std::string & path) {
    FrameId frame = FRAME_NONE;
    DrawFrame();
    const bool isReady = PollUntil([&] {
        DrawFrame();
        frame = Find(path);
        // Waits also for the parents to be enabled, since a click would have no effect before.
        // After a timeout a disabled frame is still returned, while a missing one gives
        // FRAME_NONE.
        return !s_isRunning || (frame && FrameIsEnabledInTree(frame));
    });
    if (!isReady || !frame) Fail("\"" + path + "\" is missing or disabled");
    return frame;
}

bool Player::CanSee(const std::string & text) {
    return s_isRunning && VisitFrames(FrameRoot(), 0, [&](const Frame * frame, u32) {
               // A part of the text is enough here, whereas Find wants all of it.
               return GetFrameText(frame->id).find(text) != std::string::npos;
           });
}

std::string Player::DumpFrames() {
    std::ostringstream tree;
    if (!s_isRunning) return "the client has ended\n";
    VisitFrames(FrameRoot(), 0, [&](const Frame * frame, u32 depth) {
        const std::string text = GetFrameText(frame->id);
        tree << std::string(2 * depth, ' ') << frame->childCode << ": " << frame->outer.x0 << ", "
             << frame->outer.y0 << " - " << frame->outer.x1 << ", " << frame->outer.y1;
        if (!FrameIsEnabled(frame->id)) tree << " (disabled)";
        if (!text.empty()) tree << " \"" << text << '"';
        tree << '\n';
        return false;
    });
    return tree.str();
}

static std::vector<u32> Capture(Coord2u screen) {
    std::vector<u32> pixels(usize{screen.x} * screen.y);
    GrDeviceCaptureFrame(nullptr, GR_FORMAT_ARGB8888, screen, pixels.data());
    // Makes each pixel opaque, 0x00112233 becoming 0xFF112233, so that the alpha in the frame
    // buffer affects neither the image nor comparisons.
    for (u32 & pixel : pixels) pixel |= 0xFF000000;
    return pixels;
}

std::vector<u32> Player::WriteScreenshot(const std::string & name) {
    // Draws are skipped everywhere else to save time. They must be on for this frame, and stay on
    // until it is captured.
    TestSkipDraws(false);
    DrawFrame();
    const std::vector<u32> pixels = Capture(m_screen);
    TestSkipDraws(true);
    std::filesystem::create_directories("build/pictures/ui");
    TestWriteImage(("ui/" + name).c_str(), pixels.data(), m_screen.x, m_screen.y);
    return pixels;
}

std::vector<u32> Player::Crop(const std::vector<u32> & pixels, FrameId frame) const {
    const Rect2f & rect = FrameFind(frame)->outer;
    // Frames count y upwards and pixels count it downwards, so the upper left corner is x0 with
    // y1.
    const Coord2i from = ToPixel({rect.x0, rect.y1}), to = ToPixel({rect.x1, rect.y0});
    const auto clamp = [](i32 pixel, u32 end) {
        // end itself is allowed, because it serves as the exclusive end of a row: on a width of
        // 1024, pixel 1100 becomes 1024. A frame that lies wholly outside gives an empty picture.
        return static_cast<usize>(std::clamp(pixel, 0, static_cast<i32>(end)));
    };
    std::vector<u32> cropped;
    for (usize y = clamp(from.y, m_screen.y); y < clamp(to.y, m_screen.y); ++y)
        cropped.insert(cropped.end(),
                       pixels.begin() + static_cast<i64>(y * m_screen.x + clamp(from.x, m_screen.x)),
                       pixels.begin() + static_cast<i64>(y * m_screen.x + clamp(to.x, m_screen.x)));
    return cropped;
}

// Waits some frames first, because glyphs and textures load asynchronously.
std::vector<u32> Player::TakeScreenshot(const std::string & name, FrameId part) {
    constexpr u32 LOADING_FRAMES = 30;
    DrawFrame();
    for (u32 i = 0; i < LOADING_FRAMES; ++i) {
        // Loading runs in other threads and in real time, which the simulated steps alone would
        // not give it. The 30 rounds sleep for at least 120 ms.
        HostSleep(4);
        StepFrame();
    }
    if (!s_isRunning) {
        Fail("no screenshot: the client has ended");
        return {};
    }
    const std::vector<u32> pixels = WriteScreenshot(name);
    VisitFrames(FrameRoot(), 0, [&](const Frame * frame, u32) {
        const std::string text = GetFrameText(frame->id);
        const usize hash = text.find('#');  // a missing text is shown as its number
        // Only a "#" directly before a digit counts, as in "#1234". A "#" at the end or before a
        // letter is accepted.
        EXPECT_FALSE(hash != text.npos && hash + 1 < text.size() && std::isdigit(text[hash + 1]))
            << name << ": a text is missing: " << text;
        return false;
    });
    // exchange empties the list, so the next screenshot reports only what was logged since this
    // one.
    EXPECT_EQ(std::exchange(s_missingAssets, {}), "") << name;
    return part ? Crop(pixels, part) : pixels;
}

void Player::ClearMissingAssets() { s_missingAssets.clear(); }

void Player::Fail(const std::string & reason) {
    // Needs a running test, whose name goes into the picture's name. The picture is skipped if the
    // client has ended.
    const std::string test = testing::UnitTest::GetInstance()->current_test_info()->name();
    if (s_isRunning) WriteScreenshot("failed_" + test);
    FAIL() << reason << ". build/pictures/ui/failed_" << test << ".png shows:\n" << DumpFrames();
}

// --- input

void Player::Post(u32 type, Coord2i point, u32 code, u32 flag) {
    // A minimised window has no area for the input to land in, so it is restored first. Each
    // posted event takes one step, which lets the client react before the next.
    SetDrawing(true);
    OsInputPostEvent({type, point.x, point.y, code, flag, nullptr});
    Step(s_stepMs);
}

Coord2i Player::ToPixel(const Coord2f & point) const {
    const Rect2f & screen = FrameRoot()->outer;
    // Scales from the root frame's units to pixels and flips y. If both are 1024 x 768, the point
    // (512, 384) becomes the pixel (512, 383). The 1 is subtracted so that y = 0 falls on the last
    // row, 767.
    return {static_cast<i32>(std::lround(point.x / screen.x1 * static_cast<f32>(m_screen.x))),
            static_cast<i32>(std::lround((1 - point.y / screen.y1) * static_cast<f32>(m_screen.y))) - 1};
}

Coord2i Player::GetFramePixel(FrameId id) {
    const Frame * frame = FrameFind(id);
    if (!frame) return m_mouse;
    const Rect2f & all = frame->outer;
    const Rect2f & clip = frame->clip;
    // The middle of the visible part, not of the whole frame: a frame from 0 to 200 with a clip
    // from 100 to 400 gives 150. If the frame has gone, the mouse stays where it is.
    return ToPixel({(std::max(all.x0, clip.x0) + std::min(all.x1, clip.x1)) / 2,
                    (std::max(all.y0, clip.y0) + std::min(all.y1, clip.y1)) / 2});
}

void Player::Hover(const std::string & path) {
    if (const FrameId frame = WaitForFrame(path))
        Post(OS_INPUT_MOUSE_MOVE, m_mouse = GetFramePixel(frame), 0);
}

void Player::ClickPixel(Coord2i pixel, FrameButton button) {
    m_mouse = pixel;
    // The mouse moves there one step earlier, so the client knows which frame is under it when the
    // button goes down.
    Post(OS_INPUT_MOUSE_MOVE, m_mouse, 0);
    Post(OS_INPUT_BUTTON_DOWN, m_mouse, button);
    Post(OS_INPUT_BUTTON_UP, m_mouse, button);
}

static bool IsInView(FrameId id) {
    const Frame * frame = FrameFind(id);
    // Strict comparisons: a frame that only touches the edge of its clip has no visible area and
    // is not in view.
    return frame && std::max(frame->outer.x0, frame->clip.x0) < std::min(frame->outer.x1, frame->clip.x1) &&
           std::max(frame->outer.y0, frame->clip.y0) < std::min(frame->outer.y1, frame->clip.y1);
}

void Player::ScrollViewsTo(FrameId id) {
    const Frame * const frame = FrameFind(id);
    const Rect2f rect = frame->outer;
    // Goes up through all parents, because a view can lie inside another. Each view gets the
    // position relative to its own page: a frame from 500 to 520 on a page that starts at 200 is
    // at 300 to 320. The frame must exist.
    for (const Frame * view = frame->parent; view; view = view->parent) {
        const Frame * page =
            FrameHasClass(view->id, CtlViewProc) ? FrameFind(CtlViewGetPage(view->id)) : nullptr;
        if (page)
            CtlViewMakeVisible(view->id, {rect.x0 - page->outer.x0, rect.y0 - page->outer.y0,
                                          rect.x1 - page->outer.x0, rect.y1 - page->outer.y0});
    }
}

void Player::ScrollIntoView(FrameId id) {
    if (!FrameFind(id) || IsInView(id)) return;
    ScrollViewsTo(id);
    // The new scroll position takes effect in the layout only with the next frames, so the check
    // comes after them.
    DrawFrame();
    if (!IsInView(id)) Fail("the frame \"" + GetFrameText(id) + "\" is outside the visible area");
}

void Player::Click(FrameId frame, FrameButton button) {
    // Brings the layout up to date, since both the scrolling and the pixel depend on the frame's
    // rectangle.
    DrawFrame();
    ScrollIntoView(frame);
    ClickPixel(GetFramePixel(frame), button);
}

void Player::Click(const std::string & path, FrameButton button) {
    if (const FrameId frame = WaitForFrame(path)) Click(frame, button);
}

void Player::ChooseInList(const std::string & list, const std::string & item) {
    Click(list);
    // The click opens the list as the last child of the control, where it is looked up.
    const FrameId popup = FrameGetRelative(Find(list), FRAME_LAST);
    if (!popup || !FrameHasClass(popup, CtlListProc)) return Fail("\"" + list + "\" does not open a list");
    // The rows may be filled in after the list has opened.
    WaitUntil([&] {
        for (u32 row = 0; row < CtlListGetRowCount(popup); ++row)
            if (ToUtf8(CtlListGetCell(popup, row).shownText) == item) return true;
        return false;
    });
    DrawFrame();
    const Rect2f rect = FrameFind(popup)->client;
    // Probes the list from top to bottom in steps of one unit, until the hit test returns the row
    // with the text. Rows that are scrolled out of sight are not found this way.
    for (f32 y = rect.y1 - rect.y0 - 1; y > 0; --y) {
        const Coord2f point = {(rect.x1 - rect.x0) / 2, y};
        const u32 row = CtlListHitTest(popup, point).row;
        if (row == CTLLIST_NONE || ToUtf8(CtlListGetCell(popup, row).shownText) != item) continue;
        // The probe has met the upper edge of the row, so the click goes 3 units lower. Hit tests
        // count from the client area: with its origin at 100 and a hit at 150, the click is at
        // 247.
        return ClickPixel(ToPixel({rect.x0 + point.x, rect.y0 + point.y - 3}), FRAME_BUTTON_LEFT);
    }
    Fail("\"" + item + "\" is not visible in the list");
}

void Player::DoubleClick(const std::string & path) {
    if (const FrameId frame = WaitForFrame(path)) DoubleClick(frame);
}

void Player::DoubleClick(FrameId frame) {
    // The first click is a normal one. The flag 1 then marks the second press as the one that
    // makes it a double click.
    Click(frame);
    Post(OS_INPUT_BUTTON_DOWN, m_mouse, FRAME_BUTTON_LEFT, 1);
    Post(OS_INPUT_BUTTON_UP, m_mouse, FRAME_BUTTON_LEFT);
}

void Player::Drag(const std::string & from, const std::string & to) {
    const FrameId source = WaitForFrame(from);
    if (source) Drag(source, WaitForFrame(to));
}

void Player::Drag(FrameId from, FrameId to) {
    DrawFrame();
    ScrollIntoView(from);
    Post(OS_INPUT_MOUSE_MOVE, m_mouse = GetFramePixel(from), 0);
    Post(OS_INPUT_BUTTON_DOWN, m_mouse, FRAME_BUTTON_LEFT);
    // The target's pixel is computed after the button is down, in case the layout has changed by
    // then. Only the source is scrolled into view, so the target must be visible already.
    Post(OS_INPUT_MOUSE_MOVE, m_mouse = GetFramePixel(to), 0);
    Post(OS_INPUT_BUTTON_UP, m_mouse, FRAME_BUTTON_LEFT);
}

void Player::Type(const std::string & text) {
    const std::u16string wide(text.begin(), text.end());
    // Goes to whatever has the focus, one step per character. The bytes are widened one by one, so
    // the text must be ASCII.
    for (const char16_t character : wide) Post(OS_INPUT_CHAR, {0, 0}, character);
}

void Player::Type(const std::string & field, const std::string & text) {
    Click(field);
    // Selects and deletes the old content, so that the text replaces it.
    PressKey('A', FRAME_MODIFIER_CTRL);
    PressKey(OS_KEY_DELETE);
    Type(text);
}

void Player::PressKey(u32 key, u32 modifiers) {
    constexpr struct {
        u32 bit;
        u32 key;
    } MODIFIER_KEYS[] = {{FRAME_MODIFIER_ALT, OS_KEY_ALT},
                         {FRAME_MODIFIER_CTRL, OS_KEY_CTRL},
                         {FRAME_MODIFIER_SHIFT, OS_KEY_SHIFT}};
    // Modifiers go down before the key and up after it, as with real hands. Ctrl+A thus becomes
    // four events: Ctrl down, A down, A up, Ctrl up.
    for (const auto & modifier : MODIFIER_KEYS)
        if (modifiers & modifier.bit) Post(OS_INPUT_KEY_DOWN, {0, 0}, modifier.key);
    Post(OS_INPUT_KEY_DOWN, {0, 0}, key);
    Post(OS_INPUT_KEY_UP, {0, 0}, key);
    for (const auto & modifier : MODIFIER_KEYS)
        if (modifiers & modifier.bit) Post(OS_INPUT_KEY_UP, {0, 0}, modifier.key);
}

void Player::Resize(Coord2u screen) {
    m_screen = screen;
    constexpr Coord2u DISPLAY = {1024, 768};  // SDL's offscreen display
    const bool fits = screen.x <= DISPLAY.x && screen.y <= DISPLAY.y;
    // A window larger than the display uses the hidden mode: 1024 x 768 is still windowed, 1280 x
    // 720 is not.
    const GrMode mode = fits ? GR_MODE_WINDOWED : GR_MODE_HIDDEN;
    GrDeviceSetParam(nullptr, mode, GR_METRIC_CX, screen.x);
    GrDeviceSetParam(nullptr, mode, GR_METRIC_CY, screen.y);
    GrDeviceSetParam(nullptr, mode, GR_METRIC_BORDERLESS, 0);
    GrDeviceSetMode(nullptr, mode);
    Step(s_stepMs);
    // Pretends that the window was minimised, so that DrawFrame posts the new size and takes a
    // second step for the new layout.
    m_isDrawing = false;
    DrawFrame();
}

void Player::Close() {
    PropContextSet(nullptr);
    EventQuit();
    WaitUntil([] { return !s_isRunning; });
}
