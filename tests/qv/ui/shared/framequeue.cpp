#include "qv/ui/shared/uiframequeue.h"
#include "testlib/frameharness.h"
#include <list>

static std::string s_log;  // what items are told

static void ItemProc(const FrameMsg & msg) {
    if (msg.Is<UiFrameQueueMsgStart>()) s_log += 's' + std::to_string(FrameGetChildId(msg.frame)) + ' ';
    if (msg.Is<UiFrameQueueMsgNextWaiting>()) s_log += "b ";
}
static void ShyProc(const FrameMsg & msg) {
    if (msg.id == FrameMsgCreate::ID) FrameSetUserData(msg.frame, UI_FRAME_NOT_QUEUED);
}
static FrameId MakeQueue(u32 priority, u32 styles = 0) {
    return FrameCreate(FRAME_ROOT, styles, 0, UiFrameQueueProc, &priority);
}
static std::string Log() { return std::exchange(s_log, {}); }

TEST(UiFrameQueue, ShowsOneAfterTheOther) {
    FrameHarness harness;
    const FrameId queue = MakeQueue(1, UI_FRAME_QUEUE_CLOSE_EMPTY), urgent = MakeQueue(5);
    FrameId items[5];
    for (u32 i = 1; i < 4; ++i) items[i] = UiFrameQueueAdd(queue, {0, i, ItemProc});
    items[4] = UiFrameQueueAdd(urgent, {0, 4, ItemProc});
    EXPECT_EQ(Log(), "s1 b b ");
    EXPECT_FALSE(FrameIsShown(UiFrameQueueAdd(queue, {0, 9, ShyProc})));
    UiFrameQueueDismiss(queue, 9);
    QueueIsActive shown;
    QueueIsNextWaiting next;
    FrameNotify(items[1], shown);
    FrameNotify(items[1], next);
    EXPECT_TRUE(shown.isActive && next.isWaiting);
    FrameNotify(items[1], QueueHide{});
    EXPECT_FALSE(FrameIsShown(items[1]));
    EXPECT_EQ(Log(), "") << "it keeps its place";
    FrameNotify(items[1], QueueLeave{});
    EXPECT_EQ(Log(), "s4 ") << "the urgent one first";
    FrameNotify(items[1], QueueRejoin{});
    FrameDestroy(urgent);  // with the item that is shown
    EXPECT_EQ(Log(), "s2 ");
    FrameNotify(items[2], QueueLeave{.staysShown = true});
    EXPECT_TRUE(FrameIsShown(items[2]));
    FrameDestroy(items[3]);
    EXPECT_EQ(Log(), "s3 s1 ");
    FrameDestroy(items[2]);
    FrameDestroy(items[1]);
    EXPECT_FALSE(FrameIsValid(queue));
}

// A server can say more than anybody will read.
TEST(UiFrameQueue, IsFullInTheEnd) {
    constexpr u32 FLOOD = 5000;
    FrameHarness harness;
    const FrameId queue = MakeQueue(1);
    u32 count = 0;
    while (count < FLOOD && UiFrameQueueAdd(queue, {0, count + 1, ItemProc})) ++count;
    EXPECT_LT(count, FLOOD);
    UiFrameQueueDismiss(queue, 2);
    EXPECT_TRUE(UiFrameQueueAdd(queue, {0, FLOOD, ItemProc}));
    Log();
}

// Against a sorted list.
TEST(UiFrameQueue, NeverForgetsTheNext) {
    struct Item {
        FrameId queue, frame;
        u32 priority;
        u32 number;
    };
    FrameHarness harness;
    TestRandom random;
    std::vector<FrameId> queues(3);
    std::list<Item> waiting;  // the first one is shown
    u32 number = 0;
    const auto sort = [&](FrameId shown) {
        waiting.sort([&](const Item & a, const Item & b) {
            if ((a.frame == shown) != (b.frame == shown)) return a.frame == shown;
            return a.priority != b.priority ? a.priority > b.priority : a.number < b.number;
        });
    };
    for (u32 i = 0; i < 3000; ++i) {
        const u32 which = random.Below(3), priority = which / 2;
        FrameId & queue = queues[which];
        if (!queue) queue = MakeQueue(priority);
        const FrameId shown = waiting.empty() ? FRAME_NONE : waiting.front().frame;
        const auto at = std::next(waiting.begin(), random.Below(static_cast<u32>(waiting.size()) + 1));
        if (random.OneIn(2) || at == waiting.end()) {
            const FrameId frame = UiFrameQueueAdd(queue, {0, ++number, ItemProc});
            waiting.push_back({queue, frame, priority, number});
        } else if (random.OneIn(20)) {
            const FrameId gone = std::exchange(queue, FRAME_NONE);
            FrameDestroy(gone);
            waiting.remove_if([&](const Item & item) { return item.queue == gone; });
        } else {
            if (random.OneIn(2))
                FrameDestroy(at->frame);
            else
                UiFrameQueueDismiss(at->queue, at->number);
            waiting.erase(at);
        }
        sort(shown);
        for (const Item & item : waiting) ASSERT_EQ(FrameIsShown(item.frame), &item == &waiting.front()) << i;
        if (random.OneIn(4)) harness.Step();
    }
}

TEST(UiPlacementContainer, KeepsToTheEdgeThatIsNear) {
    FrameHarness harness;
    const FrameId container = FrameCreate(FRAME_ROOT, 0, 0, UiPlacementContainerProc);
    const FrameId item =
        UiPlacementContainerAddItem(container, {0, 7, [](const FrameMsg & msg) {
                                                    if (msg.id == FrameMsgMeasure::ID)
                                                        msg.Data<FrameMsgMeasure>().size = {40, 20};
                                                }});
    EXPECT_EQ(UiPlacementContainerGetItem(container, 7), item);
    const Coord2f root = FrameGetGeometry(FRAME_ROOT).size;
    const std::pair<Coord2f, Coord2f> CASES[] = {{{0, 0}, {0, 0}},
                                                 {{root.x - 200, root.y - 100}, {160, 80}},
                                                 {{root.x / 2 - 100, root.y / 2 - 50}, {80, 40}}};
    for (const auto & [position, expected] : CASES) {
        FrameSetRect(container, position, {200, 100});
        harness.Step();
        EXPECT_EQ(FrameGetGeometry(item).position, expected);
    }
    UiPlacementContainerRemoveItem(container, 7);
    EXPECT_EQ(UiPlacementContainerGetItem(container, 7), FRAME_NONE);
}
