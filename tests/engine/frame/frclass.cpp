// Creation, class stacks, messages and order of frames.
#include "engine/frame/frameint.h"
#include "engine/frame/frstack.h"
#include "testlib/frameharness.h"
#include <algorithm>
#include <map>

// Small frame classes write a letter and the message number to a shared log, and the tests compare
// that log with the expected order of calls. A test can also hook a function to one class and
// message, to refuse, destroy or broadcast in the middle of a call. The last part replaces fixed
// scenarios with random actions, which handlers start as well, and checks that objects created by
// the classes are all deleted again.
struct Ping {
    static constexpr u32 ID = FRAME_MSG_EX;
    u32 answers = 0;
};
struct OtherPing {  // the same number as Ping, but another struct
    static constexpr u32 ID = FRAME_MSG_EX;
    u64 words[4];
};
// The types carry no data, because events are told apart by type: OtherEvent reaches no subscriber
// of TestEvent.
struct TestNotification {};
struct TestEvent {};
struct OtherEvent {};

static std::string s_log;
// What a class does in a message. The key is the class's letter and the message number, for example "B9".
static std::map<std::string, std::function<void(const FrameMsg &)>> s_on;

static void Handle(char name, const FrameMsg & msg) {
    // Messages outside this list still reach the hooks in s_on but stay out of the log, so
    // expected logs need not mention them.
    static constexpr u32 LOGGED[] = {FrameMsgCreate::ID,      FrameMsgDestroy::ID,
                                     FrameMsgCreated::ID,     FrameMsgClose::ID,
                                     FrameMsgChildNotify::ID, FrameMsgNotify::ID,
                                     FrameMsgClassInit::ID,   FrameMsgClassShutdown::ID,
                                     FRAME_MSG_EVENT,         Ping::ID,
                                     FrameMsgActivate::ID,    FrameMsgShow::ID};
    const std::string word = name + (msg.id == FRAME_MSG_EVENT ? "!" : std::to_string(msg.id));
    // The entry is written before the hook runs, so messages that the hook causes appear after it.
    if (std::find(std::begin(LOGGED), std::end(LOGGED), msg.id) != std::end(LOGGED)) s_log += word + " ";
    // Checking with count first avoids inserting an empty function, whose call would throw.
    if (s_on.count(word)) s_on[word](msg);
}

static void BaseProc(const FrameMsg & msg) {
    Handle('A', msg);
    if (msg.id == Ping::ID) ++msg.Data<Ping>().answers;
    FrameCallBaseProc(msg);  // there is no base class
}
static void MiddleProc(const FrameMsg & msg) {
    Handle('B', msg);
    if (msg.Is<FrameMsgClassQuery>()) msg.Data<FrameMsgClassQuery>().baseProc = BaseProc;
    FrameCallBaseProc(msg);
}
// Creating a frame with TopProc yields three classes, because the answers to the query lead from C
// to B and from B to A.
static void TopProc(const FrameMsg & msg) {
    Handle('C', msg);
    if (msg.Is<FrameMsgClassQuery>()) msg.Data<FrameMsgClassQuery>().baseProc = MiddleProc;
    FrameCallBaseProc(msg);
}
static void ParentProc(const FrameMsg & msg) { Handle('P', msg); }

// Taking the log also empties it, so an expectation covers what happened since the previous call.
static std::string Log() { return std::exchange(s_log, ""); }

class FrameTest : public ::testing::Test {
protected:
    void SetUp() override { s_log.clear(); }
    // Hooks can refer to local variables of the finished test, so they go before the harness does,
    // which destroys the remaining frames.
    void TearDown() override { s_on.clear(); }
    FrameHarness harness;
};

TEST_F(FrameTest, CallsClassStackInOrder) {
    const FrameId frame = FrameCreate(FRAME_ROOT, 0, 7, TopProc);
    // Message 5 runs from the top class down, but creation, 9, runs from the bottom up, so a class
    // finds its base ready. Destruction, 11, goes from the top down again.
    EXPECT_EQ(Log(), "C5 B5 A5 A9 B9 C9 C47 B47 A47 C10 B10 A10 ");
    Ping ping;
    FrameSend(frame, ping);
    EXPECT_EQ(Log(), "C70 B70 A70 ");
    // The count shows that the message object itself travels down the stack, not a copy.
    EXPECT_EQ(ping.answers, 1u);
    // The type check reports a message for another kind of frame.
    EXPECT_VERIFY(FrameSend(frame, OtherPing{}));
    Log();

    // The new class gets index 3, on top of 0 to 2. Setting its procedure to null removes it
    // again.
    EXPECT_EQ(FrameSubclass(frame, ParentProc), 3u);
    EXPECT_EQ(Log(), "P5 P9 ");
    FrameSetClassProc(frame, 3, nullptr);
    EXPECT_EQ(Log(), "P11 ");
    EXPECT_TRUE(FrameHasClass(frame, MiddleProc));
    EXPECT_FALSE(FrameHasClass(frame, ParentProc));
    FrameDestroy(frame);
    EXPECT_EQ(Log(), "C47 B47 A47 C11 B11 A11 ");
    EXPECT_FALSE(FrameIsValid(frame));
    FrameDestroy(frame);  // destroying it again has no effect

    EXPECT_NE(FrameCreate(FRAME_ROOT, 0, 0, BaseProc), frame);  // its id is not reused before the next step
    harness.Step();
    EXPECT_EQ(FrameCreate(FRAME_ROOT, 0, 0, BaseProc), frame);
}

TEST_F(FrameTest, ParentAndClassesCanRefuseClose) {
    const FrameId parent = FrameCreate(FRAME_ROOT, 0, 0, ParentProc);
    const FrameId child = FrameCreate(parent, 0, 42, BaseProc);
    Log();
    // A notification goes to the frame's own class first (47) and then to the parent (46), unless
    // the class marks it as handled.
    FrameNotify(child, TestNotification{});
    EXPECT_EQ(Log(), "A47 P46 ");

    s_on["A47"] = [](const FrameMsg & msg) { msg.Data<FrameMsgNotify>().isHandled = true; };
    FrameNotify(child, TestNotification{});
    EXPECT_EQ(Log(), "A47 ");
    s_on.clear();

    s_on["A7"] = [](const FrameMsg & msg) { msg.Data<FrameMsgClose>().isRefused = true; };
    EXPECT_FALSE(FrameClose(child));
    EXPECT_EQ(Log(), "A7 ");
    s_on.clear();

    s_on["P46"] = [](const FrameMsg & msg) {
        const FrameNotifyMsg & notify = msg.Data<FrameMsgChildNotify>().notify;
        EXPECT_EQ(notify.childCode, 42u);
        // `As` gives null for other kinds of notification, so this refuses nothing but the
        // closing.
        if (auto * closing = notify.As<ChildClosing>()) closing->isRefused = true;
    };
    EXPECT_FALSE(FrameClose(child));
    s_on.clear();
    Log();
    EXPECT_TRUE(FrameClose(child));
    // The first A47 P46 asks whether the child may close; the second belongs to the destruction
    // that follows.
    EXPECT_EQ(Log(), "A7 A47 P46 A47 P46 A11 ");
}

TEST_F(FrameTest, BroadcastReachesSubscribersOfItsType) {
    const FrameId a = FrameCreate(FRAME_ROOT, 0, 0, BaseProc), b = FrameCreate(FRAME_ROOT, 0, 0, ParentProc);
    const FrameId lateSubscriber = FrameCreate(FRAME_ROOT, 0, 0, MiddleProc);
    for (const FrameId frame : {a, a, b}) FrameSubscribe<TestEvent>(frame);
    Log();
    // A frame that subscribes during a broadcast receives the next one. A nested broadcast reaches all subscribers.
    s_on["A!"] = [&](const FrameMsg & msg) {
        if (msg.frame != a) return;
        FrameSubscribe<TestEvent>(lateSubscriber);
        s_on.clear();
        FrameBroadcast(TestEvent{});
    };
    FrameBroadcast(TestEvent{});
    // The outer broadcast reaches a (A!), whose hook sends the nested one to a, b and the late
    // subscriber (A! P! B! A!); then the outer one goes on to b (P!). Subscribing a twice counts
    // once.
    EXPECT_EQ(Log(), "A! A! P! B! A! P! ");
    // Destroyed frames do not receive the rest of the broadcast.
    s_on["A!"] = [&](const FrameMsg &) { FrameDestroy(b); };
    FrameBroadcast(TestEvent{});
    // The hook of a destroys b (P47 P11) before its turn, so the event goes on to the late
    // subscriber, whose two classes log B! A!.
    EXPECT_EQ(Log(), "A! P47 P11 B! A! ");
    FrameBroadcast(OtherEvent{});
    EXPECT_EQ(Log(), "") << "nobody listens to that one";
}

TEST_F(FrameTest, DestroyDuringCreationWaitsForCompletion) {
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
    // P47 comes from destroying the parent inside A9. The child still completes its creation up to
    // A10, and then its own destruction runs from B47 to A11. P11 is last, because the parent
    // waits for its child.
    EXPECT_EQ(Log(), "B5 A5 A9 P47 B9 B47 A47 P46 B10 A10 B47 A47 P46 B11 A11 P11 ");
}

TEST_F(FrameTest, ActivatedPopupMovesToFront) {
    const FrameId a = FrameCreate(FRAME_ROOT, FRAME_STYLE_POPUP, 0, BaseProc);
    const FrameId b = FrameCreate(FRAME_ROOT, FRAME_STYLE_POPUP, 0, ParentProc);
    const FrameId childOfA = FrameCreate(a, 0, 0, TopProc);
    bool isAActive = false, isBActive = false;
    s_on["A2"] = [&](const FrameMsg & msg) { isAActive = msg.Data<FrameMsgActivate>().isActive; };
    s_on["P2"] = [&](const FrameMsg & msg) { isBActive = msg.Data<FrameMsgActivate>().isActive; };
    FrameActivate(childOfA);
    EXPECT_TRUE(isAActive && !isBActive);
    FrameActivate(b);
    EXPECT_TRUE(!isAActive && isBActive);
    FrameLowerBelow(b, a);
    FrameList popups;
    FrameGetPopups(&popups);
    // The list runs from back to front, so its last entry is the popup in front.
    EXPECT_EQ(popups.back()->id, a);
    EXPECT_TRUE(!isAActive && isBActive) << "nobody is told";
    FrameActivate(b);
    // Destroying the active popup hands the activation to the remaining one.
    FrameDestroy(b);
    EXPECT_TRUE(isAActive);
}

TEST_F(FrameTest, ChildrenAreOrderedByDepthAndSibling) {
    const FrameId parent = FrameCreate(FRAME_ROOT, 0, 0, ParentProc);
    FrameId child[4];
    // The codes are 0, 1, 2, 0, so the first and the last child share one.
    for (u32 i = 0; i < 4; ++i) child[i] = FrameCreate(parent, 0, i % 3, BaseProc);
    const auto order = [&](FrameRelative first, FrameRelative next) {
        std::string text;
        for (FrameId at = FrameGetRelative(parent, first); at; at = FrameGetRelative(parent, next, at))
            text += static_cast<char>('0' + (std::find(child, child + 4, at) - child));
        return text;
    };
    EXPECT_EQ(FrameGetChild(parent, 0), child[0]);  // the oldest child with this code
    FrameSetDepth(child[0], 1);
    FrameSetDepth(child[3], -1);
    // "After none" means first: 0123 becomes 2013, and moving 0 before 3 gives 2103. The order by
    // depth is separate and keeps 1 before 2, which are both at depth 0.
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

// --- random actions. Each class stores an object in its `param`, and handlers act on frames like the test itself.

static constexpr u32 MAX_FRAMES = 60, MAX_DEPTH = 3;

// `depth` limits how far handlers nest, and `budget` how many actions can follow from one round.
// Without them, handlers could set each other off without end.
struct RandomState {
    TestRandom random;
    std::vector<FrameId> frames;
    u32 depth = 0;
    u32 budget = 0;
    u32 objects = 0;
    u32 createdObjects = 0;
};
static RandomState * s_state;
static void DoRandomAction();

// RandomProc<3> puts four classes on a frame. Each keeps a heap object with the frame's id in its
// slot from its create message to its destroy message, so a message outside that span, or one for
// another frame, fails an assertion.
template <u32 N>
static void RandomProc(const FrameMsg & msg) {
    if (msg.Is<FrameMsgClassQuery>()) {
        // `if constexpr` also ends the template recursion, as N - 1 would wrap around at 0.
        if constexpr (N > 0) msg.Data<FrameMsgClassQuery>().baseProc = RandomProc<N - 1>;
        return;
    }
    if (!msg.param) return;  // a message that concerns no frame
    if (msg.Is<FrameMsgCreate>()) {
        ASSERT_EQ(*msg.param, 0u) << "created twice";
        *msg.param = reinterpret_cast<uptr>(new u32(msg.frame));
        ++s_state->objects;
        ++s_state->createdObjects;
        // The bottom class lists a new frame once. Subclassing with RandomProc<0> lists it again,
        // which makes it likelier to be picked and counts towards MAX_FRAMES.
        if constexpr (N == 0) s_state->frames.push_back(msg.frame);
    }
    ASSERT_NE(*msg.param, 0u) << "message " << msg.id << " before the class is there, or after it is gone";
    ASSERT_EQ(*reinterpret_cast<u32 *>(*msg.param), msg.frame);
    // The action can destroy the very frame that is handling this message. It runs before the
    // object is deleted, so even a class in destruction still has its object meanwhile.
    if (s_state->depth < MAX_DEPTH && s_state->budget && s_state->random.OneIn(4)) {
        ++s_state->depth;
        DoRandomAction();
        --s_state->depth;
    }
    if (msg.Is<FrameMsgDestroy>()) {
        delete reinterpret_cast<u32 *>(*msg.param);
        *msg.param = 0;
        --s_state->objects;
        // Each class gets a destroy message of its own, so this one need not be passed on.
        return;
    }
    FrameCallBaseProc(msg);
}

static void DoRandomAction() {
    static constexpr FrameProc PROCS[] = {RandomProc<0>, RandomProc<1>, RandomProc<2>, RandomProc<3>};
    TestRandom & random = s_state->random;
    // Frames also die outside this list's control, for example with their parent, so stale ids are
    // dropped before one is picked.
    std::erase_if(s_state->frames, [](FrameId frame) { return !FrameIsValid(frame); });
    if (s_state->budget) --s_state->budget;
    const auto pickFrame = [&] {
        return s_state->frames.empty()
                   ? FRAME_NONE
                   : s_state->frames[random.Below(static_cast<u32>(s_state->frames.size()))];
    };
    const FrameId frame = pickFrame(), other = pickFrame();
    if (!frame || (s_state->frames.size() < MAX_FRAMES && random.OneIn(3))) {
        // Zero appears twice, so a plain frame is twice as likely as any one of the other styles.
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
    case 3: FrameSubclass(frame, RandomProc<0>); break;
    case 4: FrameNotify(frame, TestNotification{}); break;
    case 5: FrameBroadcast(TestEvent{}); break;
    case 6: FrameSubscribe<TestEvent>(frame); break;
    case 7: FrameUnsubscribe<TestEvent>(frame); break;
    case 8: FrameShow(frame, random.OneIn(2)); break;
    case 9: FrameEnable(frame, random.OneIn(2)); break;
    case 10: FrameActivate(frame); break;
    // The cast comes before the subtraction, since 0 - 1 would wrap around in unsigned arithmetic.
    // The depth is -1, 0 or 1.
    case 11: FrameSetDepth(frame, static_cast<i32>(random.Below(3)) - 1); break;
    case 12:
        // Both picks can be the same frame or have different parents, and sibling order needs two
        // children of one parent.
        if (FrameGetParent(frame) == FrameGetParent(other) && frame != other)
            FrameSetSiblingOrder(frame, random.OneIn(2) ? FRAME_ORDER_AFTER : FRAME_ORDER_BEFORE, other);
        break;
    case 13: FrameSetRect(frame, {random.Unit() * 200, 20}, {random.Unit() * 300, random.Unit() * 50}); break;
    }
}

TEST(RandomFrames, EachClassIsCreatedAndDestroyedOnce) {
    RandomState state;
    s_state = &state;
    {
        // The inner scope ends the harness, and with it the remaining frames, while `state` still
        // exists and before the objects are counted.
        FrameHarness harness;
        for (u32 i = 0; i < 20000 && !HasFailure(); ++i) {
            // What a round leaves of its budget can still be spent by handlers during the step
            // below.
            state.budget = 30;
            DoRandomAction();
            if (state.random.OneIn(10)) harness.Step();
        }
        // Some objects must be left here, or the end of the harness would have nothing to destroy
        // and the next check would prove little.
        EXPECT_GT(state.objects, 0u);
    }
    EXPECT_EQ(state.objects, 0u);
    EXPECT_GT(state.createdObjects, 10000u);
}
