/*
 * Checks that queue frames together show one item at a time, by priority and then by age, and that
 * a placement container aligns its items to the nearest screen edge. The item procedures append
 * what they receive to one static log, which TakeLog empties as it reads, so each expectation
 * covers only the messages since the last one. The first queue test walks through fixed cases, the
 * second fills a queue to its limit, and the third compares random changes with a sorted list.
 */
#include "qv/ui/shared/uiframequeue.h"
#include "testlib/frameharness.h"
#include <list>

static std::string s_log;  // messages to items: "s1 " starts item 1, "b " another item is waiting

static void ItemProc(const FrameMsg & msg) {
    if (msg.Is<UiFrameQueueMsgStart>()) s_log += 's' + std::to_string(FrameGetChildId(msg.frame)) + ' ';
    if (msg.Is<UiFrameQueueMsgNextWaiting>()) s_log += "b ";
}
// The mark is set during creation, so the queue can see it as soon as the new frame exists.
static void UnqueuedProc(const FrameMsg & msg) {
    if (msg.id == FrameMsgCreate::ID) FrameSetUserData(msg.frame, UI_FRAME_NOT_QUEUED);
}
// The priority is passed by address and that address is valid only during this call.
static FrameId CreateQueue(u32 priority, u32 styles = 0) {
    return FrameCreate(FRAME_ROOT, styles, 0, UiFrameQueueProc, &priority);
}
static std::string TakeLog() { return std::exchange(s_log, {}); }

TEST(UiFrameQueue, ShowsOneItemAtATime) {
    FrameHarness harness;
    const FrameId queue = CreateQueue(1, UI_FRAME_QUEUE_CLOSE_EMPTY), urgent = CreateQueue(5);
    // Element 0 is unused, so that index, child id and number in the log agree.
    FrameId items[5];
    for (u32 i = 1; i < 4; ++i) items[i] = UiFrameQueueAdd(queue, {0, i, ItemProc});
    items[4] = UiFrameQueueAdd(urgent, {0, 4, ItemProc});
    // Item 1 starts as soon as it is added. Item 4 has a higher priority but does not push out an
    // item that is already shown.
    EXPECT_EQ(TakeLog(), "s1 b b ");
    EXPECT_FALSE(FrameIsShown(UiFrameQueueAdd(queue, {0, 9, UnqueuedProc})));
    UiFrameQueueDismiss(queue, 9);
    QueueItemActiveQuery shown;
    NextQueueItemWaitingQuery next;
    FrameNotify(items[1], shown);
    FrameNotify(items[1], next);
    EXPECT_TRUE(shown.isActive && next.isWaiting);
    FrameNotify(items[1], QueueHide{});
    EXPECT_FALSE(FrameIsShown(items[1]));
    EXPECT_EQ(TakeLog(), "") << "a hidden item stays in the queue";
    FrameNotify(items[1], QueueLeave{});
    EXPECT_EQ(TakeLog(), "s4 ") << "higher priority first";
    // Item 1 goes to the back: it starts after item 3 below, although it was added first.
    FrameNotify(items[1], QueueRejoin{});
    FrameDestroy(urgent);  // including the visible item
    EXPECT_EQ(TakeLog(), "s2 ");
    // Item 2 gives up its turn but stays visible, so item 3 starts beside it.
    FrameNotify(items[2], QueueLeave{.staysShown = true});
    EXPECT_TRUE(FrameIsShown(items[2]));
    FrameDestroy(items[3]);
    EXPECT_EQ(TakeLog(), "s3 s1 ");
    FrameDestroy(items[2]);
    // This was the last item, so the queue created with UI_FRAME_QUEUE_CLOSE_EMPTY destroys
    // itself.
    FrameDestroy(items[1]);
    EXPECT_FALSE(FrameIsValid(queue));
}

// The server may send any number of notices.
TEST(UiFrameQueue, RefusesItemsWhenFull) {
    // Only an upper bound that ends the loop if nothing is refused. The real limit has to be
    // lower.
    constexpr u32 MANY_ITEMS = 5000;
    FrameHarness harness;
    const FrameId queue = CreateQueue(1);
    u32 count = 0;
    while (count < MANY_ITEMS && UiFrameQueueAdd(queue, {0, count + 1, ItemProc})) ++count;
    EXPECT_LT(count, MANY_ITEMS);
    UiFrameQueueDismiss(queue, 2);
    // Dismissing one item frees a place, so a full queue accepts items again.
    EXPECT_TRUE(UiFrameQueueAdd(queue, {0, MANY_ITEMS, ItemProc}));
    // The log is shared between tests and must not leak into the next one.
    TakeLog();
}

// Compares the queues with a sorted list.
TEST(UiFrameQueue, RandomChangesMatchReference) {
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
    // The shown item keeps its place whatever its priority. If it was just removed, no frame
    // matches and the best waiting item moves to the front.
    const auto sort = [&](FrameId shown) {
        waiting.sort([&](const Item & a, const Item & b) {
            if ((a.frame == shown) != (b.frame == shown)) return a.frame == shown;
            return a.priority != b.priority ? a.priority > b.priority : a.number < b.number;
        });
    };
    for (u32 i = 0; i < 3000; ++i) {
        // Queues 0 and 1 get priority 0 and queue 2 gets priority 1, so both ties between queues
        // and real differences occur.
        const u32 which = random.Below(3), priority = which / 2;
        FrameId & queue = queues[which];
        if (!queue) queue = CreateQueue(priority);
        // Remembered before the change, because the sort needs to know what was visible until now.
        const FrameId shown = waiting.empty() ? FRAME_NONE : waiting.front().frame;
        // May be the end of the list. In that case an item is added, so the branches that use the
        // position never see the end.
        const auto at = std::next(waiting.begin(), random.Below(static_cast<u32>(waiting.size()) + 1));
        if (random.OneIn(2) || at == waiting.end()) {
            const FrameId frame = UiFrameQueueAdd(queue, {0, ++number, ItemProc});
            waiting.push_back({queue, frame, priority, number});
        } else if (random.OneIn(20)) {
            // Clears the slot, so that a later round creates a new queue there. The items of the
            // queue disappear with it.
            const FrameId destroyedQueue = std::exchange(queue, FRAME_NONE);
            FrameDestroy(destroyedQueue);
            waiting.remove_if([&](const Item & item) { return item.queue == destroyedQueue; });
        } else {
            if (random.OneIn(2))
                FrameDestroy(at->frame);
            else
                UiFrameQueueDismiss(at->queue, at->number);
            waiting.erase(at);
        }
        sort(shown);
        // Checked before any step: exactly the front item is visible as soon as the change is
        // made.
        for (const Item & item : waiting) ASSERT_EQ(FrameIsShown(item.frame), &item == &waiting.front()) << i;
        if (random.OneIn(4)) harness.Step();
    }
}

TEST(UiPlacementContainer, AlignsItemsToNearestEdge) {
    FrameHarness harness;
    const FrameId container = FrameCreate(FRAME_ROOT, 0, 0, UiPlacementContainerProc);
    const FrameId item =
        UiPlacementContainerAddItem(container, {0, 7, [](const FrameMsg & msg) {
                                                    if (msg.id == FrameMsgMeasure::ID)
                                                        msg.Data<FrameMsgMeasure>().size = {40, 20};
                                                }});
    EXPECT_EQ(UiPlacementContainerGetItem(container, 7), item);
    const Coord2f root = FrameGetGeometry(FRAME_ROOT).size;
    // The container is 200 by 100 and the item 40 by 20. At the top left the item sits at 0, 0; at
    // the bottom right at 200 - 40 = 160 and 100 - 20 = 80; in the middle at half of that, 80 and
    // 40.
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
