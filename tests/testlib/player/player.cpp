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
#include "testlib/byhand.h"
#include "testlib/path.h"
#include "testlib/player/undrawn.h"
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

static u32 s_stepMs = 16;

// --- the machine that the client believes to be on

static std::atomic<u64> s_clockMs = 1000;
static const ExeTimeSource CLOCK = {[] { return static_cast<u32>(s_clockMs); },
                                    [] { return TIME_EPOCH + s_clockMs * TIME_UNITS_PER_MS; },
                                    [] { return s_clockMs * 1000000; }, 1000000000};

// Of a guest: the line to his host, who lets time pass. Before all else he tells where his servers are.
constexpr int NOBODY = -1;
static int s_host = NOBODY;
struct Address {
    u16 port;
    char home[MAX_PATH];
};

static std::string s_program;     // where its file lies
static PropContext * s_property;  // of its event context
static bool s_isUp;

extern "C" ssize_t readlink(const char * path, char * dest, usize bytes) noexcept {
    if (s_program.empty() || std::string(path) != "/proc/self/exe")
        return readlinkat(AT_FDCWD, path, dest, bytes);
    return static_cast<ssize_t>(s_program.copy(dest, bytes));
}

// The client's socket thread rests in here. When it has come again twice, it has handed over all that was there before.
static std::atomic<int> s_poller = -1;
static std::atomic<u32> s_rests;
static std::atomic<bool> s_isResting;

extern "C" int epoll_wait(int poller, epoll_event * events, int capacity, int ms) {
    s_poller = poller;
    ++s_rests;
    s_isResting = true;
    const int count = epoll_pwait(poller, events, capacity, ms, nullptr);
    s_isResting = false;
    return count;
}

// The client's clock does not wait for the socket thread: on a busy machine his servers would seem silent to him, and he
// would leave them. He does not rest meanwhile, whose servers are elsewhere: a picture that he has put off stays so.
static void AwaitArrivals() {
    const u32 before = s_rests;
    pollfd sockets = {s_poller, POLLIN, 0};
    const auto isBusy = [&] { return poll(&sockets, 1, 0) > 0 || !s_isResting; };
    while (s_isUp && sockets.fd >= 0 && s_rests - before < 2 && isBusy())
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
}

static std::filesystem::path BuildFolder() {  // of this program, which may be a benchmark
    const std::filesystem::path folder = std::filesystem::read_symlink("/proc/self/exe").parent_path();
    return folder.filename() == "tests" ? folder.parent_path() : folder;
}

// What a client has after it has run once, since it takes him long: its maps are prepared, and its files compared with the
// servers' index.
void MakeContent(const std::string & archivePath, Peer & servers) {
    std::vector<u8> index;
    servers.Run([&] { index = servers.Files().GetIndex(); });
    std::filesystem::copy_file(BuildFolder() / "sandbox.dat", archivePath);
    const PropContextScope scope(nullptr);
    const HandleOwner<HArchive> archive(
        FileOpenArchive(Inside(archivePath).c_str(), FILE_OPEN_READ | FILE_OPEN_WRITE));
    {
        const HandleOwner<HFile> file(FileOpenArchiveId(archive, FILE_ID_OF_INDEX, 0, FILE_OPEN_WRITE));
        ASSERT_TRUE(FileWrite(file, index.data(), static_cast<u32>(index.size())));
    }
    for (const auto & entry : std::filesystem::directory_iterator("build/release/topics/prepared")) {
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
        FileOpenArchive(Inside(archivePath).c_str(), FILE_OPEN_READ | FILE_OPEN_WRITE));
    const HandleOwner<HFile> file(
        FileOpenArchiveId(archive, CONST_COMPLETE_LANGUAGES_FILE, 0, FILE_OPEN_WRITE));
    ASSERT_TRUE(FileWrite(file, languages.data(), static_cast<u32>(languages.size())));
}

static u16 GoToHost(const std::string & home) {
    Address address;
    EXPECT_EQ(read(s_host, &address, sizeof(address)), iptr{sizeof(address)});
    for (const char * file : {"/Qv.ini", "/Qv.dat"})
        std::filesystem::rename(address.home + ("/guest" + std::string(file + 1)), home + file);
    return address.port;
}

// The step that the host waits for is done. Now to the next one, when he has come so far.
static void AwaitHost() {
    static bool s_isAwaited;
    char step = 0;
    const bool isHeard = !s_isAwaited || send(s_host, &step, 1, MSG_NOSIGNAL) == 1;
    s_isAwaited = true;
    if (!isHeard || read(s_host, &step, 1) != 1) _exit(1);  // he has gone
}

u16 Player::Prepare(const PlayerOptions & options) {
    namespace fs = std::filesystem;
    const fs::path built = BuildFolder();
    if (options.home.empty()) m_folder = std::make_unique<TestFolder>();
    m_home = m_folder ? m_folder->Path() : options.home;
    for (const char * name :
         {"HOME", "XDG_CONFIG_HOME", "XDG_DATA_HOME", "XDG_STATE_HOME", "XDG_CACHE_HOME", "XDG_RUNTIME_DIR"})
        setenv(name, m_home.c_str(), 1);
    if (!m_folder) fs::create_directories(m_home + "/peer");
    if (s_host != NOBODY) return GoToHost(m_home);
    m_peer = std::make_unique<Peer>(PeerOptions{.folder = m_folder ? "" : m_home + "/peer",
                                                .keys = built.string(),
                                                .content = "build/release/topics/sandbox",
                                                .list = (built / "sandbox.list").string(),
                                                .maps = "build/release/topics/prepared"});
    m_peer->Run([&] { m_peer->Game().areMonstersPassive = true; });
    m_peer->WriteConfig(m_home + "/Qv.ini");
    if (!fs::exists(m_home + "/Qv.dat")) {
        if (options.isNew)
            fs::copy_file(built / "start.dat", m_home + "/Qv.dat");
        else
            MakeContent(m_home + "/Qv.dat", *m_peer);
        std::vector<u8> all(CONST_LANGUAGES);
        std::iota(all.begin(), all.end(), u8{0});
        if (options.offersAllLanguages) WriteCompleteLanguages(m_home + "/Qv.dat", all);
    }
    if (m_guest) m_guest->Invite(*m_peer, m_home);
    return m_peer->GetPort();
}

extern "C" [[gnu::weak]] void __sanitizer_print_stack_trace();  // benchmarks have none

// What is thrown in a step would take the client out of its event loop for good, and nobody could end it: the process ends.
static void Turn() noexcept {
    EventSetFrameRateLimit(0);  // that goes by the real clock, and leaves steps out
    PumpByHand();
}
[[noreturn]] static void Abort(const char * expression, const char * file, u32 line) {
    std::fprintf(stderr, "%s(%u): ASSERT(%s)\n", file ? file : "", line, expression);
    if (__sanitizer_print_stack_trace) __sanitizer_print_stack_trace();
    std::fflush(stdout);
    std::abort();
}

static void SetArgument(const std::string & argument) {
    if (argument == "bmp") ParamSetFlag(PARAM_FLAG_BMP, 1);
    if (argument == "windowed") ParamSetFlag(PARAM_FLAG_WINDOWED, 1);
    if (argument == "noui") ParamSetFlag(PARAM_FLAG_NO_UI, 1);
    const usize split = argument.find('=');
    if (split == argument.npos) return;
    const std::string name = argument.substr(0, split), value = argument.substr(split + 1);
    const std::u16string wide(value.begin(), value.end());
    if (name == "email") ParamSetString(PARAM_STRING_EMAIL, wide.c_str());
    if (name == "password") ParamSetString(PARAM_STRING_PASSWORD, wide.c_str());
    if (name == "character") ParamSetString(PARAM_STRING_CHARACTER, wide.c_str());
    if (name == "authsrv") ParamSetString(PARAM_STRING_AUTH_SRV, wide.c_str());
}

// What the log tells of missing pictures, and of forms that are missing or wrong. It tells it once, perhaps long before
// somebody looks.
static std::string s_missing;

static void NoteMissing(u32, const char16_t * text) {
    const std::string line = Narrow(text);
    if (line.starts_with("Texture '") || line.starts_with("Cube texture '") ||
        line.find(" form '") != line.npos || line.starts_with("Frame: Form '"))
        s_missing += line + "; ";
}

Player::Player(const PlayerOptions & options) : m_guest(options.guest), m_screen(options.screen) {
    constexpr auto LAST_SLOT = static_cast<PropSlot>(PROP_SLOTS - 1);  // tells which context is the client's
    TestUseOffscreenDriver();
    AssertSetHook(Abort);
    const u16 port = Prepare(options);
    if (options.onStart) options.onStart();
    s_program = m_home + "/Qv.exe";
    ExeTimeSetSource(&CLOCK);
    LogAddHandler(NoteMissing);
    BlockWorkers();
    TrackReads();
    PropRegisterCreate(LAST_SLOT, [] {
        s_isUp = PropIsInteractive();
        if (s_isUp) s_property = PropContextGet();
        return uptr{s_isUp};
    });
    PropRegisterDestroy(LAST_SLOT, [](uptr isClient) { s_isUp &= !isClient; });
    ParamParse();
    SetArgument("authsrv=127.0.0.1:" + std::to_string(port));
    for (const std::string & argument : options.arguments) SetArgument(argument);
    const std::filesystem::path top = std::filesystem::current_path();
    MainStartup();  // goes to the program's folder
    std::filesystem::current_path(top);
    Step(0);
    Resize(m_screen);
    if (s_isUp) TestSkipDraws(true);
}

Player::~Player() {
    PropContextSet(nullptr);
    if (s_isUp) EventQuit();
    while (s_isUp) {
        s_clockMs += 1;
        Turn();
    }
    MainShutdown();
    LogRemoveHandler(NoteMissing);
    m_peer.reset();
    s_program.clear();
}

void RunPlayerProcess(const TestFolder & home, const std::function<void(Player &)> & life,
                      PlayerOptions options, const std::function<void(Player & other)> & guest) {
    fflush(stdout);
    const pid_t child = fork();
    if (!child) {
        options.home = home.Path();
        {
            std::optional<Guest> other;
            if (guest) options.guest = &other.emplace(guest);
            Player player(options);
            life(player);
            if (other) other->Await(player);
        }
        exit(testing::Test::HasFailure());  // the program's own end: what he has kept is on the disk
    }
    int status = 1;
    ASSERT_EQ(waitpid(child, &status, 0), child);
    EXPECT_EQ(status, 0);
}

// --- a guest

Guest::Guest(const std::function<void(Player & other)> & life) {
    int ends[2];
    VERIFY(!socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends));
    fflush(stdout);
    m_process = fork();
    close(ends[m_process ? 1 : 0]);
    if (m_process) {
        m_line = ends[0];
        return;
    }
    s_host = ends[1];
    {
        Player player;
        life(player);
    }
    fflush(stdout);
    _exit(testing::Test::HasFailure());
}

Guest::~Guest() {
    close(m_line);
    if (!m_process) return;
    kill(m_process, SIGKILL);
    waitpid(m_process, nullptr, 0);
}

void Guest::Invite(const Peer & servers, const std::string & home) const {
    for (const char * file : {"Qv.ini", "Qv.dat"})
        std::filesystem::copy_file(home + "/" + file, home + "/guest" + file);
    Address address = {servers.GetPort(), {}};
    StrCopyA(address.home, home.c_str(), ArrayLength(address.home));
    EXPECT_EQ(write(m_line, &address, sizeof(address)), iptr{sizeof(address)});
}

void Guest::Step() {
    char step = 0;
    if (!m_process || (send(m_line, &step, 1, MSG_NOSIGNAL) == 1 && read(m_line, &step, 1) == 1)) return;
    int status = 1;
    m_hasFailed = waitpid(std::exchange(m_process, 0), &status, 0) < 0 || status;
    EXPECT_FALSE(m_hasFailed) << "the guest, see above";
}

void Guest::Await(Player & host) {
    host.Until([this] { return !m_process; });
}

// --- time

// One turn of the client. The servers have then dealt with all that it has sent before, and it has what they answered.
void Player::Step(u32 ms) {
    s_clockMs += ms;
    PropContextSet(nullptr);
    if (s_isUp) Turn();
    if (ms && m_peer) {
        m_peer->Advance(ms);
        if (m_guest) m_guest->Step();
        HostSleep(1);
    }
    if (ms && !m_peer) AwaitHost();
    if (ms) AwaitArrivals();
    AwaitReads();
    PropContextSet(s_isUp ? s_property : nullptr);
}

// A window without an area is minimised: the client goes on, and draws nothing.
void Player::Show(bool isSeen) {
    if (std::exchange(m_isSeen, isSeen) == isSeen) return;
    const Coord2i size = {static_cast<i32>(m_screen.x), static_cast<i32>(m_screen.y)};
    OsInputPostEvent({OS_INPUT_WINDOW_SIZE, isSeen ? size.x : 0, isSeen ? size.y : 0, 0, 0, nullptr});
}

void Player::SetStep(u32 ms) { s_stepMs = ms; }

void Player::StepFrame() {
    Show(true);
    Step(s_stepMs);
}

void Player::Look() {
    const bool wasSeen = m_isSeen;
    Show(true);
    Step(s_stepMs);
    if (!wasSeen)
        Step(s_stepMs);  // what came meanwhile has its place in the first picture, and is seen in the second
}

// Fades and the like go on with each picture, by all the time since the last one.
void Player::Pass() {
    constexpr u32 UNSEEN_STEPS = 15;
    Show(++m_passed % (UNSEEN_STEPS + 1) == 0);
    Step(s_stepMs);
}

void Player::Wait(u32 ms) {
    for (u32 passed = 0; passed < ms && s_isUp; passed += s_stepMs) Pass();
    Look();
}

// A busy machine takes long for little of his time: what he waits for does not come when both clocks say so.
static bool Endures(const std::function<bool()> & condition) {
    constexpr u64 PATIENCE_MS = 120000;
    const u64 start = s_clockMs;
    while (!TestUntil(condition))
        if (testing::Test::HasFailure() || s_clockMs - start >= PATIENCE_MS) return false;
    return true;
}

void Player::Until(const std::function<bool()> & condition) {
    const bool isMet = Endures([&] {
        Pass();
        return !s_isUp || (m_guest && m_guest->m_hasFailed) || condition();
    });
    if (!isMet || !s_isUp) Fail("it never came");
}

void Player::WaitForExit() {
    const bool isOver = Endures([&] {
        Pass();
        return !s_isUp;
    });
    if (!isOver) Fail("he is still there");
}

bool Player::IsOver() const { return !s_isUp; }

// --- what he sees

std::string Narrow(const char16_t * text) {
    std::string narrow(StrUtf8Bytes(text), 0);
    narrow.resize(StrToUtf8(narrow.data(), text, static_cast<u32>(narrow.size())));
    return narrow;
}

static std::string WithoutMarks(const std::string & text) {
    std::string plain;
    bool isMark = false;
    for (const char c : text) {
        if (c == '<') isMark = true;
        if (!isMark) plain += c;
        if (c == '>') isMark = false;
    }
    return plain;
}

std::string Player::TextOf(FrameId frame) {
    if (FrameHasClass(frame, CtlTextProc)) return Narrow(CtlTextGetDecodedText(frame));
    if (FrameHasClass(frame, CtlTextMlProc)) return WithoutMarks(Narrow(CtlTextMlGetDecodedText(frame)));
    if (FrameHasClass(frame, CtlTextBtnProc)) return Narrow(CtlTextBtnGetText(frame));
    if (FrameHasClass(frame, CtlTextSelectableProc)) return Narrow(CtlTextSelectableGetText(frame));
    if (FrameHasClass(frame, CtlBtnProc)) {
        std::string text = Narrow(CtlBtnGetText(frame));
        std::erase(text, '_');  // marks the key that presses it
        return text;
    }
    return Narrow(FrameGetTitle(frame));
}

template <class Visit>  // gives true to end the walk
static bool Walk(const Frame * frame, u32 depth, const Visit & visit) {
    for (const Frame * child : frame->children)
        if (FrameIsShown(child->id) && !FrameIsDestroying(child->id) &&
            (visit(child, depth) || Walk(child, depth + 1, visit)))
            return true;
    return false;
}

static bool IsCalled(const Frame * frame, const std::string & name) {
    const std::u16string wide(name.begin(), name.end());
    return frame->parent && frame->nameKey && static_cast<u32>(frame->nameKey) == StrHashI(wide.c_str());
}

FrameId Player::Find(const std::string & what) {
    if (!s_isUp) return FRAME_NONE;
    const usize slash = what.find('/');
    const Frame * scope = FrameRoot();
    std::string rest = what;
    std::vector<FrameId> found;
    for (usize split = slash; split != rest.npos; split = rest.find('/')) {
        const std::string name = rest.substr(0, split);
        const Frame * next = nullptr;
        Walk(scope, 0, [&](const Frame * frame, u32) { return IsCalled(frame, name) && (next = frame); });
        if (!next) return FRAME_NONE;
        scope = next;
        rest = rest.substr(split + 1);
    }
    Walk(scope, 0, [&](const Frame * frame, u32) {
        if (!IsCalled(frame, rest) && TextOf(frame->id) != rest) return false;
        found.push_back(frame->id);
        return false;
    });
    return found.empty() ? FRAME_NONE : found.back();  // what came last lies above
}

FrameId Player::Await(const std::string & what) {
    FrameId frame = FRAME_NONE;
    Look();
    const bool isThere = Endures([&] {
        Look();
        frame = Find(what);
        return !s_isUp || (frame && FrameIsEnabledInTree(frame));
    });
    if (!isThere || !frame) Fail("nothing here is called \"" + what + "\", or can be used");
    return frame;
}

bool Player::Sees(const std::string & text) {
    return s_isUp && Walk(FrameRoot(), 0, [&](const Frame * frame, u32) {
               return TextOf(frame->id).find(text) != std::string::npos;
           });
}

std::string Player::Tree() {
    std::ostringstream tree;
    if (!s_isUp) return "the client has ended\n";
    Walk(FrameRoot(), 0, [&](const Frame * frame, u32 depth) {
        const std::string text = TextOf(frame->id);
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
    for (u32 & pixel : pixels) pixel |= 0xFF000000;
    return pixels;
}

std::vector<u32> Player::Paint(const std::string & name) {
    TestSkipDraws(false);
    Look();
    const std::vector<u32> pixels = Capture(m_screen);
    TestSkipDraws(true);
    std::filesystem::create_directories("build/pictures/ui");
    TestWriteImage(("ui/" + name).c_str(), pixels.data(), m_screen.x, m_screen.y);
    return pixels;
}

std::vector<u32> Player::Cut(const std::vector<u32> & pixels, FrameId part) const {
    const Rect2f & rect = FrameFind(part)->outer;
    const Coord2i from = PixelAt({rect.x0, rect.y1}), to = PixelAt({rect.x1, rect.y0});
    const auto within = [](i32 at, u32 end) {
        return static_cast<usize>(std::clamp(at, 0, static_cast<i32>(end)));
    };
    std::vector<u32> cut;
    for (usize y = within(from.y, m_screen.y); y < within(to.y, m_screen.y); ++y)
        cut.insert(cut.end(), pixels.begin() + static_cast<i64>(y * m_screen.x + within(from.x, m_screen.x)),
                   pixels.begin() + static_cast<i64>(y * m_screen.x + within(to.x, m_screen.x)));
    return cut;
}

// When letters and pictures are there: what is read in the background is drawn a little later. What does not come counts
// as missing after some frames.
std::vector<u32> Player::Picture(const std::string & name, FrameId part) {
    constexpr u32 FRAMES = 30;
    Look();
    for (u32 frame = 0; frame < FRAMES; ++frame) {
        HostSleep(4);
        StepFrame();
    }
    if (!s_isUp) {
        Fail("no picture: the client has ended");
        return {};
    }
    const std::vector<u32> pixels = Paint(name);
    Walk(FrameRoot(), 0, [&](const Frame * frame, u32) {
        const std::string text = TextOf(frame->id);
        const usize sign = text.find('#');
        EXPECT_FALSE(sign != text.npos && sign + 1 < text.size() && std::isdigit(text[sign + 1]))
            << name << ": a text is missing: " << text;
        return false;
    });
    EXPECT_EQ(std::exchange(s_missing, {}), "") << name;
    return part ? Cut(pixels, part) : pixels;
}

void Player::ClearMissingAssets() { s_missing.clear(); }

void Player::Fail(const std::string & why) {
    const std::string test = testing::UnitTest::GetInstance()->current_test_info()->name();
    if (s_isUp) Paint("failed_" + test);
    FAIL() << why << ". build/pictures/ui/failed_" << test << ".png shows:\n" << Tree();
}

// --- what he does

void Player::Post(u32 type, Coord2i point, u32 code, u32 flag) {
    Show(true);
    OsInputPostEvent({type, point.x, point.y, code, flag, nullptr});
    Step(s_stepMs);
}

Coord2i Player::PixelAt(const Coord2f & point) const {
    const Rect2f & screen = FrameRoot()->outer;
    return {static_cast<i32>(std::lround(point.x / screen.x1 * static_cast<f32>(m_screen.x))),
            static_cast<i32>(std::lround((1 - point.y / screen.y1) * static_cast<f32>(m_screen.y))) - 1};
}

Coord2i Player::PixelOf(FrameId id) {
    const Frame * frame = FrameFind(id);
    if (!frame) return m_mouse;
    const Rect2f & all = frame->outer;
    const Rect2f & clip = frame->clip;
    return PixelAt({(std::max(all.x0, clip.x0) + std::min(all.x1, clip.x1)) / 2,
                    (std::max(all.y0, clip.y0) + std::min(all.y1, clip.y1)) / 2});
}

void Player::Hover(const std::string & what) {
    if (const FrameId frame = Await(what)) Post(OS_INPUT_MOUSE_MOVE, m_mouse = PixelOf(frame), 0);
}

void Player::ClickPixel(Coord2i pixel, FrameButton button) {
    m_mouse = pixel;
    Post(OS_INPUT_MOUSE_MOVE, m_mouse, 0);
    Post(OS_INPUT_BUTTON_DOWN, m_mouse, button);
    Post(OS_INPUT_BUTTON_UP, m_mouse, button);
}

static bool IsInSight(FrameId id) {
    const Frame * frame = FrameFind(id);
    return frame && std::max(frame->outer.x0, frame->clip.x0) < std::min(frame->outer.x1, frame->clip.x1) &&
           std::max(frame->outer.y0, frame->clip.y0) < std::min(frame->outer.y1, frame->clip.y1);
}

// Scrolls there, where it is out of sight.
void Player::Reach(FrameId id) {
    const Frame * frame = FrameFind(id);
    if (!frame || IsInSight(id)) return;
    const Rect2f at = frame->outer;
    for (const Frame * view = frame->parent; view; view = view->parent) {
        const Frame * page =
            FrameHasClass(view->id, CtlViewProc) ? FrameFind(CtlViewGetPage(view->id)) : nullptr;
        if (page)
            CtlViewMakeVisible(view->id, {at.x0 - page->outer.x0, at.y0 - page->outer.y0,
                                          at.x1 - page->outer.x0, at.y1 - page->outer.y0});
    }
    Look();
    if (!IsInSight(id)) Fail("what is to be clicked (\"" + TextOf(id) + "\") is out of sight");
}

void Player::Click(FrameId frame, FrameButton button) {
    Look();
    Reach(frame);
    ClickPixel(PixelOf(frame), button);
}

void Player::Click(const std::string & what, FrameButton button) {
    if (const FrameId frame = Await(what)) Click(frame, button);
}

void Player::Choose(const std::string & list, const std::string & item) {
    Click(list);
    const FrameId popup = FrameGetRelative(Find(list), FRAME_LAST);
    if (!popup || !FrameHasClass(popup, CtlListProc)) return Fail("\"" + list + "\" opens no list");
    Until([&] {
        for (u32 row = 0; row < CtlListGetRowCount(popup); ++row)
            if (Narrow(CtlListGetCell(popup, row).shownText) == item) return true;
        return false;
    });
    Look();
    const Rect2f room = FrameFind(popup)->client;
    for (f32 y = room.y1 - room.y0 - 1; y > 0; --y) {
        const Coord2f point = {(room.x1 - room.x0) / 2, y};
        const u32 row = CtlListHitTest(popup, point).row;
        if (row == CTLLIST_NONE || Narrow(CtlListGetCell(popup, row).shownText) != item) continue;
        return ClickPixel(PixelAt({room.x0 + point.x, room.y0 + point.y - 3}), FRAME_BUTTON_LEFT);
    }
    Fail("\"" + item + "\" is not among the rows that are seen");
}

void Player::DoubleClick(const std::string & what) {
    if (const FrameId frame = Await(what)) DoubleClick(frame);
}

void Player::DoubleClick(FrameId frame) {
    Click(frame);
    Post(OS_INPUT_BUTTON_DOWN, m_mouse, FRAME_BUTTON_LEFT, 1);
    Post(OS_INPUT_BUTTON_UP, m_mouse, FRAME_BUTTON_LEFT);
}

void Player::Drag(const std::string & from, const std::string & to) {
    const FrameId source = Await(from);
    if (source) Drag(source, Await(to));
}

void Player::Drag(FrameId from, FrameId to) {
    Look();
    Reach(from);
    Post(OS_INPUT_MOUSE_MOVE, m_mouse = PixelOf(from), 0);
    Post(OS_INPUT_BUTTON_DOWN, m_mouse, FRAME_BUTTON_LEFT);
    Post(OS_INPUT_MOUSE_MOVE, m_mouse = PixelOf(to), 0);
    Post(OS_INPUT_BUTTON_UP, m_mouse, FRAME_BUTTON_LEFT);
}

void Player::Type(const std::string & text) {
    const std::u16string wide(text.begin(), text.end());
    for (const char16_t character : wide) Post(OS_INPUT_CHAR, {0, 0}, character);
}

void Player::Type(const std::string & field, const std::string & text) {
    Click(field);
    Key('A', FRAME_MODIFIER_CTRL);
    Key(OS_KEY_DELETE);
    Type(text);
}

void Player::Key(u32 key, u32 modifiers) {
    constexpr struct {
        u32 bit;
        u32 key;
    } HELD[] = {{FRAME_MODIFIER_ALT, OS_KEY_ALT},
                {FRAME_MODIFIER_CTRL, OS_KEY_CTRL},
                {FRAME_MODIFIER_SHIFT, OS_KEY_SHIFT}};
    for (const auto & held : HELD)
        if (modifiers & held.bit) Post(OS_INPUT_KEY_DOWN, {0, 0}, held.key);
    Post(OS_INPUT_KEY_DOWN, {0, 0}, key);
    Post(OS_INPUT_KEY_UP, {0, 0}, key);
    for (const auto & held : HELD)
        if (modifiers & held.bit) Post(OS_INPUT_KEY_UP, {0, 0}, held.key);
}

void Player::Resize(Coord2u screen) {
    m_screen = screen;
    constexpr Coord2u DISPLAY = {1024, 768};  // nothing larger can be seen on this machine
    const bool fits = screen.x <= DISPLAY.x && screen.y <= DISPLAY.y;
    const GrMode mode = fits ? GR_MODE_WINDOWED : GR_MODE_HIDDEN;
    GrDeviceSetParam(nullptr, mode, GR_METRIC_CX, screen.x);
    GrDeviceSetParam(nullptr, mode, GR_METRIC_CY, screen.y);
    GrDeviceSetParam(nullptr, mode, GR_METRIC_BORDERLESS, 0);
    GrDeviceSetMode(nullptr, mode);
    Step(s_stepMs);
    m_isSeen = false;
    Look();
}

void Player::Close() {
    PropContextSet(nullptr);
    EventQuit();
    Until([] { return !s_isUp; });
}
