// uiframequeue.h - queues of notices. Only one item of all queues is shown at a time.
//
// The next item is taken from the queue with the highest priority; if several have it, the item that has waited
// longest. An item is a frame of any class. It controls its state in the queue by notifications, and is informed by
// messages.
#pragma once
#include "qv/ui/shared/uiplacementcontainer.h"

constexpr u32 UI_FRAME_QUEUE_CLOSE_EMPTY = FRAME_STYLE_EX;  // the queue closes with its last item

void UiFrameQueueProc(const FrameMsg & msg);  // createParam: const u32 *, the priority

FrameId UiFrameQueueAdd(FrameId queue, const UiPlacementItem & item);  // FRAME_NONE: the queue is full
void UiFrameQueueDismiss(FrameId queue, u32 childCode);
void UiFrameQueueClear(FrameId queue);
FrameId UiFrameQueueGetItem(FrameId queue, u32 childCode);  // may return FRAME_NONE

// User data of an item that is not queued. An item may set it while it is created.
constexpr uptr UI_FRAME_NOT_QUEUED = 0xFFFFFFFF;

// --- notifications by an item
struct QueueLeave {
    bool staysShown = false;  // beside the next item
};
struct QueueHide {};    // the item stays in the queue
struct QueueRejoin {};  // at the end of the queue
struct QueueItemActiveQuery {
    bool isActive = false;
};
struct NextQueueItemWaitingQuery {  // in this queue
    bool isWaiting = false;
};

// --- messages to an item

struct UiFrameQueueMsgStart {  // the item is shown now
    static constexpr u32 ID = 70;
};
struct UiFrameQueueMsgDismiss {  // the item leaves the queue
    static constexpr u32 ID = 71;
    bool isHidden = true;  // the item may answer false, for instance to fade out
};
struct UiFrameQueueMsgNextWaiting {  // another item has joined the queue
    static constexpr u32 ID = 72;
};

// --- Events

struct QueueItemShown {  // by any queue
    bool isShown;
};
