#include "qv/ui/shared/uiframequeue.h"
#include "engine/controls/ctlinstance.h"
#include <algorithm>
#include <vector>

// An item that waits or is shown has its number as user data: the lower, the longer it has waited.
namespace {

class Queue final : public CtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = UiPlacementContainerProc; }
    void OnMessage(const FrameMsg & msg);

    FrameId Add(const UiPlacementItem & item) const;
    void Dismiss(u32 childCode) const;
    void Clear() const { FrameDestroyChildren(Id()); }

private:
    void OnCreate(FrameParam priority) const;
    void OnItem(const FrameNotifyMsg & notify);
    void OnItemGone(FrameId item) const;
};

struct Entry {
    FrameId queue;
    u32 priority;
};
struct {
    std::vector<Entry> queues;  // the highest priority first
    FrameId active = FRAME_NONE;
    u32 nextNumber = 0;
} s_all;

}  // namespace

// --- items ----------------------------------------------------------------------------------------------

static bool IsQueued(FrameId item) { return FrameGetUserData(item) != UI_FRAME_NOT_QUEUED; }

static void GiveNumber(FrameId item) {
    FrameSetUserData(item, s_all.nextNumber);
    if (++s_all.nextNumber == UI_FRAME_NOT_QUEUED) s_all.nextNumber = 0;
}

static void Hide(FrameId item) {
    FrameShow(item, false);
    FrameBroadcast(QueueItemShown{false});
}

static void Activate(FrameId item) {
    const FrameId queue = FrameGetParent(item);
    s_all.active = item;
    FrameShow(item, true);
    if (FrameIsValid(item)) FrameSend(item, UiFrameQueueMsgStart{});
    FrameBroadcast(QueueItemShown{true});
    if (!FrameIsValid(queue)) return;
    FrameRelayout(queue);
}

static FrameId FirstOf(FrameId queue) {
    FrameId item = FrameIsDestroying(queue) ? FRAME_NONE : FrameGetRelative(queue, FRAME_FIRST);
    while (item && !IsQueued(item)) item = FrameGetRelative(queue, FRAME_NEXT, item);
    return item;
}

static void ActivateNext() {
    FrameId next = FRAME_NONE;
    u32 priority = 0;
    s_all.active = FRAME_NONE;
    for (const Entry & entry : s_all.queues) {
        if (next && entry.priority != priority) break;
        const FrameId item = FirstOf(entry.queue);
        if (!item || (next && FrameGetUserData(item) >= FrameGetUserData(next))) continue;
        next = item;
        priority = entry.priority;
    }
    if (next) Activate(next);
}

static void Leave(FrameId item) {
    FrameSetUserData(item, UI_FRAME_NOT_QUEUED);
    FrameSetSiblingOrder(item, FRAME_ORDER_BEFORE, FRAME_NONE);
}

static bool IsSiblingQueued(FrameId item) {
    const FrameId queue = FrameGetParent(item);
    do item = FrameGetRelative(queue, FRAME_NEXT, item);
    while (item && !IsQueued(item));
    return item != FRAME_NONE;
}

// --- the queue ------------------------------------------------------------------------------------------

static bool IsFull(FrameId queue) {
    constexpr u32 MOST = 1024;  // more than an hour's reading
    u32 count = 0;
    FrameId item = FrameGetRelative(queue, FRAME_FIRST);
    for (; item && count < MOST; ++count) item = FrameGetRelative(queue, FRAME_NEXT, item);
    return count == MOST;
}

void Queue::OnCreate(FrameParam param) const {
    if (!VERIFY(param.Is<u32>())) return;
    const u32 priority = *param.As<u32>();
    if (s_all.queues.empty()) s_all.nextNumber = 0;
    const auto at =
        std::ranges::find_if(s_all.queues, [&](const Entry & entry) { return entry.priority <= priority; });
    s_all.queues.insert(at, {Id(), priority});
}

FrameId Queue::Add(const UiPlacementItem & item) const {
    if (IsFull(Id())) return FRAME_NONE;
    const FrameId made = UiPlacementContainerAddItem(Id(), item);
    if (!made) return FRAME_NONE;
    FrameShow(made, false);
    if (!FrameIsValid(made) || !IsQueued(made)) return made;
    GiveNumber(made);
    if (!s_all.active)
        Activate(made);
    else if (FrameGetParent(s_all.active) == Id())
        FrameSend(s_all.active, UiFrameQueueMsgNextWaiting{});
    return FrameIsValid(made) ? made : FRAME_NONE;
}

void Queue::Dismiss(u32 childCode) const {
    const FrameId item = FrameGetChild(Id(), childCode);
    if (!item) return;
    if (!FrameIsShown(item)) return FrameDestroy(item);
    if (!IsQueued(item)) return;
    const auto asked = FrameQuery<UiFrameQueueMsgDismiss>(item);
    if (!FrameIsValid(item)) return;
    Leave(item);
    if (asked.isHidden) Hide(item);
    if (item == s_all.active) ActivateNext();
}

void Queue::OnItemGone(FrameId item) const {
    const bool wasShown = FrameIsShown(item), wasActive = item == s_all.active;
    FrameSetUserData(item, UI_FRAME_NOT_QUEUED);
    if (wasShown) FrameBroadcast(QueueItemShown{false});
    if (wasActive) ActivateNext();
    if (!FrameIsValid(Id()) || FrameIsDestroying(Id()) || !FrameTestStyles(Id(), UI_FRAME_QUEUE_CLOSE_EMPTY))
        return;
    FrameId other = FrameGetRelative(Id(), FRAME_FIRST);
    if (other == item) other = FrameGetRelative(Id(), FRAME_NEXT, item);
    if (!other) FrameDestroy(Id());
}

void Queue::OnItem(const FrameNotifyMsg & notify) {
    const FrameId item = notify.frame;
    const bool isActive = item == s_all.active;
    if (notify.Is<ChildDestroying>()) return OnItemGone(item);
    if (auto * ask = notify.As<QueueIsActive>()) ask->isActive = isActive;
    if (auto * ask = notify.As<QueueIsNextWaiting>()) ask->isWaiting = IsSiblingQueued(item);
    if (notify.Is<QueueHide>()) Hide(item);
    if (const auto * leave = notify.As<QueueLeave>()) {
        Leave(item);
        if (!leave->staysShown) Hide(item);
        if (isActive) ActivateNext();
    }
    if (notify.Is<QueueRejoin>() && !isActive && !IsQueued(item)) {
        GiveNumber(item);
        FrameSetSiblingOrder(item, FRAME_ORDER_BEFORE, FRAME_NONE);
        if (!s_all.active) ActivateNext();
    }
}

void Queue::OnMessage(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgCreate::ID: OnCreate(msg.Data<FrameMsgCreate>().param); break;
    case FrameMsgDestroy::ID:
        std::erase_if(s_all.queues, [this](const Entry & entry) { return entry.queue == Id(); });
        break;
    case FrameMsgChildNotify::ID: OnItem(msg.Data<FrameMsgChildNotify>().notify); break;
    }
    if (!IsDestroyed()) FrameCallBaseProc(msg);
}

void UiFrameQueueProc(const FrameMsg & msg) { CtlInstanceProc<Queue>(msg); }

FrameId UiFrameQueueAdd(FrameId queue, const UiPlacementItem & item) {
    return CtlCall(queue, &Queue::Add, item);
}
void UiFrameQueueDismiss(FrameId queue, u32 childCode) { CtlCall(queue, &Queue::Dismiss, childCode); }
void UiFrameQueueClear(FrameId queue) { CtlCall(queue, &Queue::Clear); }
FrameId UiFrameQueueGetItem(FrameId queue, u32 childCode) {
    return UiPlacementContainerGetItem(queue, childCode);
}
