// The lives of frames and their classes, and how messages reach them.
#include "engine/frame/frameint.h"
#include "engine/frame/frstack.h"
#include "testlib/framebench.h"
#include <algorithm>
#include <map>

struct Ping {
    static constexpr u32 ID = FRAME_MSG_EX;
    u32 answers = 0;
};
struct Pong {  // another struct of the same number
    static constexpr u32 ID = FRAME_MSG_EX;
    u64 words[4];
};
struct Told {};  // to a parent
struct Shout {};
struct Whisper {};  // another event

static std::string s_log;
// "B9": what class B does on message 9.
static std::map<std::string, std::function<void(const FrameMsg &)>> s_on;

static void Handle(char name, const FrameMsg & msg) {
    static constexpr u32 NOTED[] = {FrameMsgCreate::ID,      FrameMsgDestroy::ID,
                                    FrameMsgCreated::ID,     FrameMsgClose::ID,
                                    FrameMsgChildNotify::ID, FrameMsgNotify::ID,
                                    FrameMsgClassInit::ID,   FrameMsgClassShutdown::ID,
                                    FRAME_MSG_EVENT,         Ping::ID,
                                    FrameMsgActivate::ID,    FrameMsgShow::ID};
    const std::string word = name + (msg.id == FRAME_MSG_EVENT ? "!" : std::to_string(msg.id));
    if (std::find(std::begin(NOTED), std::end(NOTED), msg.id) != std::end(NOTED)) s_log += word + " ";
    if (s_on.count(word)) s_on[word](msg);
}

static void BaseProc(const FrameMsg & msg) {
    Handle('A', msg);
    if (msg.id == Ping::ID) ++msg.Data<Ping>().answers;
    FrameCallBaseProc(msg);  // there is none
}
static void MiddleProc(const FrameMsg & msg) {
    Handle('B', msg);
    if (msg.Is<FrameMsgClassQuery>()) msg.Data<FrameMsgClassQuery>().baseProc = BaseProc;
    FrameCallBaseProc(msg);
}
static void TopProc(const FrameMsg & msg) {
    Handle('C', msg);
    if (msg.Is<FrameMsgClassQuery>()) msg.Data<FrameMsgClassQuery>().baseProc = MiddleProc;
    FrameCallBaseProc(msg);
}
static void ParentProc(const FrameMsg & msg) { Handle('P', msg); }

static std::string Log() { return std::exchange(s_log, ""); }

class Frames : public ::testing::Test {
protected:
    void SetUp() override { s_log.clear(); }
    void TearDown() override { s_on.clear(); }
    FrameHarness bench;
};

TEST_F(Frames, StackTheirClasses) {
    const FrameId frame = FrameCreate(FRAME_ROOT, 0, 7, TopProc);
    EXPECT_EQ(Log(), "C5 B5 A5 A9 B9 C9 C47 B47 A47 C10 B10 A10 ");
    Ping ping;
    FrameSend(frame, ping);
    EXPECT_EQ(Log(), "C70 B70 A70 ");
    EXPECT_EQ(ping.answers, 1u);
    EXPECT_VERIFY(FrameSend(frame, Pong{}));  // a message for another kind of frame is noticed
    Log();

    EXPECT_EQ(FrameSubclass(frame, ParentProc), 3u);
    EXPECT_EQ(Log(), "P5 P9 ");
    FrameSetClassProc(frame, 3, nullptr);
    EXPECT_EQ(Log(), "P11 ");
    EXPECT_TRUE(FrameHasClass(frame, MiddleProc));
    EXPECT_FALSE(FrameHasClass(frame, ParentProc));
    FrameDestroy(frame);
    EXPECT_EQ(Log(), "C47 B47 A47 C11 B11 A11 ");
    EXPECT_FALSE(FrameIsValid(frame));
    FrameDestroy(frame);  // once more does no harm

    EXPECT_NE(FrameCreate(FRAME_ROOT, 0, 0, BaseProc), frame);  // its number rests until the next step
    bench.Step();
    EXPECT_EQ(FrameCreate(FRAME_ROOT, 0, 0, BaseProc), frame);
}

TEST_F(Frames, NotifyAndClose) {
    const FrameId parent = FrameCreate(FRAME_ROOT, 0, 0, ParentProc);
    const FrameId child = FrameCreate(parent, 0, 42, BaseProc);
    Log();
    FrameNotify(child, Told{});
    EXPECT_EQ(Log(), "A47 P46 ");

    s_on["A47"] = [](const FrameMsg & msg) { msg.Data<FrameMsgNotify>().isHandled = true; };
    FrameNotify(child, Told{});
    EXPECT_EQ(Log(), "A47 ");
    s_on.clear();

    s_on["A7"] = [](const FrameMsg & msg) { msg.Data<FrameMsgClose>().isRefused = true; };
    EXPECT_FALSE(FrameClose(child));
    EXPECT_EQ(Log(), "A7 ");
    s_on.clear();

    s_on["P46"] = [](const FrameMsg & msg) {
        const FrameNotifyMsg & notify = msg.Data<FrameMsgChildNotify>().notify;
        EXPECT_EQ(notify.childCode, 42u);
        if (auto * closing = notify.As<ChildClosing>()) closing->isRefused = true;
    };
    EXPECT_FALSE(FrameClose(child));
    s_on.clear();
    Log();
    EXPECT_TRUE(FrameClose(child));
    EXPECT_EQ(Log(), "A7 A47 P46 A47 P46 A11 ");
}

TEST_F(Frames, BroadcastToWhoListens) {
    const FrameId a = FrameCreate(FRAME_ROOT, 0, 0, BaseProc), b = FrameCreate(FRAME_ROOT, 0, 0, ParentProc);
    const FrameId late = FrameCreate(FRAME_ROOT, 0, 0, MiddleProc);
    for (const FrameId frame : {a, a, b}) FrameSubscribe<Shout>(frame);
    Log();
    // A newcomer waits for the next one; a broadcast within the broadcast reaches all.
    s_on["A!"] = [&](const FrameMsg & msg) {
        if (msg.frame != a) return;
        FrameSubscribe<Shout>(late);
        s_on.clear();
        FrameBroadcast(Shout{});
    };
    FrameBroadcast(Shout{});
    EXPECT_EQ(Log(), "A! A! P! B! A! P! ");
    s_on["A!"] = [&](const FrameMsg &) { FrameDestroy(b); };  // who dies on the way is not called
    FrameBroadcast(Shout{});
    EXPECT_EQ(Log(), "A! P47 P11 B! A! ");
    FrameBroadcast(Whisper{});
    EXPECT_EQ(Log(), "") << "nobody listens to that one";
}

TEST_F(Frames, WhoIsBeingCreatedGoesWhenComplete) {
    const FrameId parent = FrameCreate(FRAME_ROOT, 0, 0, ParentProc);
    Log();
    s_on["A9"] = [&](const FrameMsg & msg) {
        FrameDestroy(msg.frame);
        FrameDestroy(parent);
        EXPECT_TRUE(FrameIsValid(parent)) << "it waits for its child";
        EXPECT_EQ(FrameCreate(parent, 0, 0, ParentProc), FRAME_NONE);
    };
    EXPECT_EQ(FrameCreate(parent, 0, 0, MiddleProc), FRAME_NONE);
    EXPECT_FALSE(FrameIsValid(parent));
    EXPECT_EQ(Log(), "B5 A5 A9 P47 B9 B47 A47 P46 B10 A10 B47 A47 P46 B11 A11 P11 ");
}

TEST_F(Frames, PopupsComeToTheFront) {
    const FrameId a = FrameCreate(FRAME_ROOT, FRAME_STYLE_POPUP, 0, BaseProc);
    const FrameId b = FrameCreate(FRAME_ROOT, FRAME_STYLE_POPUP, 0, ParentProc);
    const FrameId inA = FrameCreate(a, 0, 0, TopProc);
    bool aIsActive = false, bIsActive = false;
    s_on["A2"] = [&](const FrameMsg & msg) { aIsActive = msg.Data<FrameMsgActivate>().isActive; };
    s_on["P2"] = [&](const FrameMsg & msg) { bIsActive = msg.Data<FrameMsgActivate>().isActive; };
    FrameActivate(inA);
    EXPECT_TRUE(aIsActive && !bIsActive);
    FrameActivate(b);
    EXPECT_TRUE(!aIsActive && bIsActive);
    FrameLowerBelow(b, a);
    FrameList popups;
    FrameGetPopups(&popups);
    EXPECT_EQ(popups.back()->id, a);
    EXPECT_TRUE(!aIsActive && bIsActive) << "nobody is told";
    FrameActivate(b);
    FrameDestroy(b);
    EXPECT_TRUE(aIsActive);
}

TEST_F(Frames, StandInOrder) {
    const FrameId parent = FrameCreate(FRAME_ROOT, 0, 0, ParentProc);
    FrameId child[4];
    for (u32 i = 0; i < 4; ++i) child[i] = FrameCreate(parent, 0, i % 3, BaseProc);
    const auto order = [&](FrameRelative first, FrameRelative next) {
        std::string text;
        for (FrameId at = FrameGetRelative(parent, first); at; at = FrameGetRelative(parent, next, at))
            text += static_cast<char>('0' + (std::find(child, child + 4, at) - child));
        return text;
    };
    EXPECT_EQ(FrameGetChild(parent, 0), child[0]);  // the oldest of two with this code
    FrameSetDepth(child[0], 1);
    FrameSetDepth(child[3], -1);
    FrameSetSiblingOrder(child[2], FRAME_ORDER_AFTER, FRAME_NONE);
    FrameSetSiblingOrder(child[0], FRAME_ORDER_BEFORE, child[3]);
    EXPECT_EQ(order(FRAME_FIRST_BY_DEPTH, FRAME_NEXT_BY_DEPTH), "3120");
    EXPECT_EQ(order(FRAME_LAST_BY_DEPTH, FRAME_PREV_BY_DEPTH), "0213");
    EXPECT_EQ(order(FRAME_FIRST, FRAME_NEXT), "2103");
    EXPECT_EQ(order(FRAME_LAST, FRAME_PREV), "3012");
    FrameDestroy(child[0]);
    EXPECT_EQ(FrameGetChild(parent, 0), child[3]);
    EXPECT_TRUE(FrameIsDescendant(FRAME_ROOT, child[3]));
    EXPECT_FALSE(FrameIsDescendant(child[3], parent));
}

// --- random lives. Each class keeps an object in its word; the handlers do to frames what the test does.

static constexpr u32 MOST_FRAMES = 60, DEEPEST = 3;

struct Wild {
    TestRandom random;
    std::vector<FrameId> frames;
    u32 depth = 0;
    u32 budget = 0;
    u32 objects = 0;
    u32 made = 0;
};
static Wild * s_wild;
static void ActWildly();

template <u32 N>
static void WildProc(const FrameMsg & msg) {
    if (msg.Is<FrameMsgClassQuery>()) {
        if constexpr (N > 0) msg.Data<FrameMsgClassQuery>().baseProc = WildProc<N - 1>;
        return;
    }
    if (!msg.param) return;  // of the class as a whole
    if (msg.Is<FrameMsgCreate>()) {
        ASSERT_EQ(*msg.param, 0u) << "created twice";
        *msg.param = reinterpret_cast<uptr>(new u32(msg.frame));
        ++s_wild->objects;
        ++s_wild->made;
        if constexpr (N == 0) s_wild->frames.push_back(msg.frame);
    }
    ASSERT_NE(*msg.param, 0u) << "message " << msg.id << " before the class is there, or after it is gone";
    ASSERT_EQ(*reinterpret_cast<u32 *>(*msg.param), msg.frame);
    if (s_wild->depth < DEEPEST && s_wild->budget && s_wild->random.OneIn(4)) {
        ++s_wild->depth;
        ActWildly();
        --s_wild->depth;
    }
    if (msg.Is<FrameMsgDestroy>()) {
        delete reinterpret_cast<u32 *>(*msg.param);
        *msg.param = 0;
        --s_wild->objects;
        return;
    }
    FrameCallBaseProc(msg);
}

static void ActWildly() {
    static constexpr FrameProc PROCS[] = {WildProc<0>, WildProc<1>, WildProc<2>, WildProc<3>};
    TestRandom & random = s_wild->random;
    std::erase_if(s_wild->frames, [](FrameId frame) { return !FrameIsValid(frame); });
    if (s_wild->budget) --s_wild->budget;
    const auto any = [&] {
        return s_wild->frames.empty() ? FRAME_NONE
                                      : s_wild->frames[random.Below(static_cast<u32>(s_wild->frames.size()))];
    };
    const FrameId frame = any(), other = any();
    if (!frame || (s_wild->frames.size() < MOST_FRAMES && random.OneIn(3))) {
        static constexpr u32 STYLES[] = {0,
                                         0,
                                         FRAME_STYLE_POPUP,
                                         FRAME_STYLE_OVERLAY,
                                         FRAME_STYLE_SIZE_PARENT,
                                         FRAME_STYLE_MODAL | FRAME_STYLE_POPUP,
                                         FRAME_STYLE_EPHEMERAL};
        FrameCreate(random.OneIn(3) ? FRAME_ROOT : frame, STYLES[random.Below(ArrayLength(STYLES))],
                    random.Below(5), PROCS[random.Below(4)], nullptr, random.OneIn(2) ? u"Name" : nullptr);
        return;
    }
    switch (random.Below(14)) {
    case 0: FrameDestroy(frame); break;
    case 1: FrameDestroyChildren(frame); break;
    case 2: FrameClose(frame); break;
    case 3: FrameSubclass(frame, WildProc<0>); break;
    case 4: FrameNotify(frame, Told{}); break;
    case 5: FrameBroadcast(Shout{}); break;
    case 6: FrameSubscribe<Shout>(frame); break;
    case 7: FrameUnsubscribe<Shout>(frame); break;
    case 8: FrameShow(frame, random.OneIn(2)); break;
    case 9: FrameEnable(frame, random.OneIn(2)); break;
    case 10: FrameActivate(frame); break;
    case 11: FrameSetDepth(frame, static_cast<i32>(random.Below(3)) - 1); break;
    case 12:
        if (FrameGetParent(frame) == FrameGetParent(other) && frame != other)
            FrameSetSiblingOrder(frame, random.OneIn(2) ? FRAME_ORDER_AFTER : FRAME_ORDER_BEFORE, other);
        break;
    case 13: FrameSetRect(frame, {random.Unit() * 200, 20}, {random.Unit() * 300, random.Unit() * 50}); break;
    }
}

TEST(FramesAtRandom, HaveOneBirthAndOneDeathAClass) {
    Wild wild;
    s_wild = &wild;
    {
        FrameHarness bench;
        for (u32 i = 0; i < 20000 && !HasFailure(); ++i) {
            wild.budget = 30;
            ActWildly();
            if (wild.random.OneIn(10)) bench.Step();
        }
        EXPECT_GT(wild.objects, 0u);
    }
    EXPECT_EQ(wild.objects, 0u);
    EXPECT_GT(wild.made, 10000u);
}
