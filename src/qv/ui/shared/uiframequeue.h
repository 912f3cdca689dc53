// uiframequeue.h - notices that wait for each other: of all that are in all queues, one is shown at a time.
//
// The queue with the highest priority comes first; among equals whoever has waited longest. An item is a frame of any
// kind. It says when it is done by its notifications, and learns by messages what happens to it.
#pragma once
#include "qv/ui/shared/uiplacementcontainer.h"

constexpr u32 UI_FRAME_QUEUE_CLOSE_EMPTY = FRAME_STYLE_EX;  // goes with its last item

void UiFrameQueueProc(const FrameMsg & msg);  // createParam: its priority, a u32 *

FrameId UiFrameQueueAdd(FrameId queue, const UiPlacementItem & item);  // none: too many wait
void UiFrameQueueDismiss(FrameId queue, u32 childCode);
void UiFrameQueueClear(FrameId queue);
FrameId UiFrameQueueGetItem(FrameId queue, u32 childCode);  // or none

// User data of an item that takes no part: set it in its creation.
constexpr uptr UI_FRAME_NOT_QUEUED = 0xFFFFFFFF;

// From an item.
struct QueueLeave {
    bool staysShown = false;  // but lets the next one come
};
struct QueueHide {};    // and keeps its place
struct QueueRejoin {};  // at the end of the queue
struct QueueIsActive {
    bool isActive = false;
};
struct QueueIsNextWaiting {  // in this queue
    bool isWaiting = false;
};

struct UiFrameQueueMsgStart {  // these three to an item: it is shown now
    static constexpr u32 ID = 70;
};
struct UiFrameQueueMsgDismiss {  // it shall go; may refuse to be hidden at once
    static constexpr u32 ID = 71;
    bool isHidden = true;
};
struct UiFrameQueueMsgNextWaiting {  // another one waits behind it
    static constexpr u32 ID = 72;
};

// --- Events

struct QueueItemShown {  // of a queue of notices
    bool isShown;
};
