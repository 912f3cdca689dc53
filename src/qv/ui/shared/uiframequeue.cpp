/*
 * Shows notices one after another across several queues, which share one list of queues and one
 * active item in s_queueState. An added item is hidden and numbered, and starts at once only if
 * nothing is active; a running item is not interrupted, even by a higher priority. When the active
 * item leaves, is dismissed or is destroyed, ActivateNextItem searches all queues for its
 * successor. Messages and broadcasts can run handlers that destroy items or queues, which is why
 * handles are checked again after them.
 */
#include "qv/ui/shared/uiframequeue.h"
#include "engine/controls/ctlinstance.h"
#include <algorithm>
#include <vector>

// The user data of a queued item is its sequence number: lower numbers have waited longer.
namespace {

class Queue final : public CtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = UiPlacementContainerProc; }
    void OnMessage(const FrameMsg & msg);

    FrameId AddItem(const UiPlacementItem & item) const;
    void DismissItem(u32 childCode) const;
    void Clear() const { FrameDestroyChildren(Id()); }

private:
    void OnCreate(FrameParam priority) const;
    void OnItemNotify(const FrameNotifyMsg & notify);
    void OnItemDestroyed(FrameId item) const;
};

struct QueueEntry {
    FrameId queue;
    u32 priority;
};
struct {
    std::vector<QueueEntry> queues;  // sorted by descending priority
    FrameId activeItem = FRAME_NONE;
    u32 nextSequenceNumber = 0;
} s_queueState;

}  // namespace

// --- items --------------------------------------------------------------------------------------------

static bool IsQueued(FrameId item) { return FrameGetUserData(item) != UI_FRAME_NOT_QUEUED; }

// The value that means "not queued" is skipped: 0xFFFFFFFE is followed by 0.
static void AssignSequenceNumber(FrameId item) {
    FrameSetUserData(item, s_queueState.nextSequenceNumber);
    if (++s_queueState.nextSequenceNumber == UI_FRAME_NOT_QUEUED) s_queueState.nextSequenceNumber = 0;
}

static void HideItem(FrameId item) {
    FrameShow(item, false);
    FrameBroadcast(QueueItemShown{.isShown = false});
}

// The parent is read first, because showing the item or sending it the start message may destroy
// it. By then it is already the active item, so its destruction leads on to the next one.
static void ActivateItem(FrameId item) {
    const FrameId queue = FrameGetParent(item);
    s_queueState.activeItem = item;
    FrameShow(item, true);
    if (FrameIsValid(item)) FrameSend(item, UiFrameQueueMsgStart{});
    FrameBroadcast(QueueItemShown{.isShown = true});
    if (!FrameIsValid(queue)) return;
    FrameRelayout(queue);
}

static FrameId FindFirstQueued(FrameId queue) {
    FrameId item = FrameIsDestroying(queue) ? FRAME_NONE : FrameGetRelative(queue, FRAME_FIRST);
    while (item && !IsQueued(item)) item = FrameGetRelative(queue, FRAME_NEXT, item);
    return item;
}

// The queues are sorted, so the search ends at the first lower priority after a find. With
// priorities 5, 5, 2 and first items numbered 12, 9, 3, it takes 12, then 9, and stops before 3.
// If nothing is queued, activeItem remains FRAME_NONE, and the next item added starts at once.
static void ActivateNextItem() {
    FrameId next = FRAME_NONE;
    u32 priority = 0;
    s_queueState.activeItem = FRAME_NONE;
    for (const QueueEntry & entry : s_queueState.queues) {
        if (next && entry.priority != priority) break;
        const FrameId item = FindFirstQueued(entry.queue);
        // The user data is the sequence number: among queues of equal priority, the oldest item is next.
        if (!item || (next && FrameGetUserData(item) >= FrameGetUserData(next))) continue;
        next = item;
        priority = entry.priority;
    }
    if (next) ActivateItem(next);
}

static void RemoveFromQueue(FrameId item) {
    FrameSetUserData(item, UI_FRAME_NOT_QUEUED);
    FrameSetSiblingOrder(item, FRAME_ORDER_BEFORE, FRAME_NONE);
}

static bool HasQueuedSuccessor(FrameId item) {
    const FrameId queue = FrameGetParent(item);
    do item = FrameGetRelative(queue, FRAME_NEXT, item);
    while (item && !IsQueued(item));
    return item != FRAME_NONE;
}

// --- queue --------------------------------------------------------------------------------------------

static bool IsFull(FrameId queue) {
    constexpr u32 MAX_ITEMS = 1024;  // more than an hour of reading
    u32 count = 0;
    FrameId item = FrameGetRelative(queue, FRAME_FIRST);
    // Children that have left the queue but still exist count as well.
    for (; item && count < MAX_ITEMS; ++count) item = FrameGetRelative(queue, FRAME_NEXT, item);
    return count == MAX_ITEMS;
}

void Queue::OnCreate(FrameParam param) const {
    if (!VERIFY(param.Is<u32>())) return;
    const u32 priority = *param.As<u32>();
    if (s_queueState.queues.empty()) s_queueState.nextSequenceNumber = 0;
    // Inserting 3 into 5, 3, 1 puts the new queue before the old 3. The order of equals does not
    // matter, since the sequence numbers of their items decide.
    const auto insertAt = std::ranges::find_if(
        s_queueState.queues, [&](const QueueEntry & entry) { return entry.priority <= priority; });
    s_queueState.queues.insert(insertAt, {Id(), priority});
}

FrameId Queue::AddItem(const UiPlacementItem & item) const {
    if (IsFull(Id())) return FRAME_NONE;
    const FrameId frame = UiPlacementContainerAddItem(Id(), item);
    if (!frame) return FRAME_NONE;
    FrameShow(frame, false);
    // An item that marked itself as not queued during its creation gets no number and is not
    // started; it can join later with QueueRejoin.
    if (!FrameIsValid(frame) || !IsQueued(frame)) return frame;
    AssignSequenceNumber(frame);
    if (!s_queueState.activeItem)
        ActivateItem(frame);
    else if (FrameGetParent(s_queueState.activeItem) == Id())
        FrameSend(s_queueState.activeItem, UiFrameQueueMsgNextWaiting{});
    return FrameIsValid(frame) ? frame : FRAME_NONE;
}

// A hidden item is destroyed without being asked. A shown one is asked, then leaves the queue but
// continues to exist, hidden unless it answers otherwise. One that has already left is not asked
// again.
void Queue::DismissItem(u32 childCode) const {
    const FrameId item = FrameGetChild(Id(), childCode);
    if (!item) return;
    if (!FrameIsShown(item)) return FrameDestroy(item);
    if (!IsQueued(item)) return;
    const auto answer = FrameQuery<UiFrameQueueMsgDismiss>(item);
    if (!FrameIsValid(item)) return;
    // This must precede ActivateNextItem, which could otherwise find the same item again.
    RemoveFromQueue(item);
    if (answer.isHidden) HideItem(item);
    if (item == s_queueState.activeItem) ActivateNextItem();
}

// Both states are read before the handlers called below can change them. The item may still be
// among the children here, so it is marked to keep ActivateNextItem from choosing it, and is
// passed over in the search for a remaining one.
void Queue::OnItemDestroyed(FrameId item) const {
    const bool wasShown = FrameIsShown(item), wasActive = item == s_queueState.activeItem;
    FrameSetUserData(item, UI_FRAME_NOT_QUEUED);
    if (wasShown) FrameBroadcast(QueueItemShown{.isShown = false});
    if (wasActive) ActivateNextItem();
    if (!FrameIsValid(Id()) || FrameIsDestroying(Id()) || !FrameTestStyles(Id(), UI_FRAME_QUEUE_CLOSE_EMPTY))
        return;
    // Any other child keeps the queue open, whether it is still queued or not.
    FrameId remainingItem = FrameGetRelative(Id(), FRAME_FIRST);
    if (remainingItem == item) remainingItem = FrameGetRelative(Id(), FRAME_NEXT, item);
    if (!remainingItem) FrameDestroy(Id());
}

void Queue::OnItemNotify(const FrameNotifyMsg & notify) {
    const FrameId item = notify.frame;
    const bool isActive = item == s_queueState.activeItem;
    if (notify.Is<ChildDestroying>()) return OnItemDestroyed(item);
    if (auto * query = notify.As<QueueItemActiveQuery>()) query->isActive = isActive;
    if (auto * query = notify.As<NextQueueItemWaitingQuery>()) query->isWaiting = HasQueuedSuccessor(item);
    if (notify.Is<QueueHide>()) HideItem(item);
    if (const auto * leave = notify.As<QueueLeave>()) {
        RemoveFromQueue(item);
        if (!leave->staysShown) HideItem(item);
        if (isActive) ActivateNextItem();
    }
    // Ignored while the item is active or still queued. It gets a new number along with the last
    // place, so its earlier wait does not count.
    if (notify.Is<QueueRejoin>() && !isActive && !IsQueued(item)) {
        AssignSequenceNumber(item);
        FrameSetSiblingOrder(item, FRAME_ORDER_BEFORE, FRAME_NONE);
        if (!s_queueState.activeItem) ActivateNextItem();
    }
}

void Queue::OnMessage(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgCreate::ID: OnCreate(msg.Data<FrameMsgCreate>().param); break;
    case FrameMsgDestroy::ID:
        std::erase_if(s_queueState.queues, [this](const QueueEntry & entry) { return entry.queue == Id(); });
        break;
    case FrameMsgChildNotify::ID: OnItemNotify(msg.Data<FrameMsgChildNotify>().notify); break;
    }
    // OnItemDestroyed may have destroyed this queue, and then the base must not be called.
    if (!IsDestroyed()) FrameCallBaseProc(msg);
}

void UiFrameQueueProc(const FrameMsg & msg) { CtlInstanceProc<Queue>(msg); }

FrameId UiFrameQueueAdd(FrameId queue, const UiPlacementItem & item) {
    return CtlCall(queue, &Queue::AddItem, item);
}
void UiFrameQueueDismiss(FrameId queue, u32 childCode) { CtlCall(queue, &Queue::DismissItem, childCode); }
void UiFrameQueueClear(FrameId queue) { CtlCall(queue, &Queue::Clear); }
FrameId UiFrameQueueGetItem(FrameId queue, u32 childCode) {
    return UiPlacementContainerGetItem(queue, childCode);
}
