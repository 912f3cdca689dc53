// grqueue.h - the way from the renderer to a device back end.
//
// Each device has three queues of command records. A flush hands them over in order: first what devices
// must free, then what changed, then the frame. So an id that is reused names nothing old any more when
// the first command with its new meaning arrives.
//
// Records are written in place. A pointer to one holds only until the next record is made; whoever must
// complete a record later remembers its offset. While a queue is being sent, the back end may call back
// and cause further commands for it: they go into the next queue.
//
// One thread, the one that drives the devices.
#pragma once
#include "base/rtl/array.h"
#include "engine/gr/ddi.h"

enum GrQueue : u32 {
    GR_QUEUE_FREES,
    GR_QUEUE_RESOURCES,
    GR_QUEUE_FRAME,
    GR_QUEUES,
};

enum GrInterface : u32;  // grdev.h

struct GrQueues {
    TArray<u8> bytes[GR_QUEUES];
    u32 flushingQueue = GR_QUEUES;  // the queue being sent

    GrQueues();
    u32 Open(u32 queue) const { return queue == flushingQueue ? (queue + 1) % GR_QUEUES : queue; }
    // A record with zeros in its fixed part; what trails is not cleared.
    template <class T>
    T * Alloc(GrQueue queue, u32 type, u32 trailingBytes) {
        const u32 size = DdiRecordSize(sizeof(T), trailingBytes);
        T * record = reinterpret_cast<T *>(bytes[Open(queue)].AddUninit(size));
        *record = {};
        record->size = size;
        record->type = type;
        return record;
    }
    // Sends everything; the result of the last queue that held something.
    DdiResult Send(GrInterface interfaceId, u32 device);
};

class GrDevice;
GrQueues * GrDeviceGetQueues(GrDevice * device);
GrDevice * GrDeviceFromId(u32 device);  // reported when it names none
bool GrDeviceFlush(GrDevice * device);  // false: the back end refused the last command

template <class T>
inline T * GrDeviceAllocCommand(GrDevice * device, GrQueue queue = GR_QUEUE_FRAME, u32 trailingBytes = 0) {
    return GrDeviceGetQueues(device)->Alloc<T>(queue, T::TYPE, trailingBytes);
}
template <class T>
inline T * GrDeviceAllocCommandById(u32 device, GrQueue queue = GR_QUEUE_FRAME, u32 trailingBytes = 0) {
    GrDevice * object = GrDeviceFromId(device);
    return object ? GrDeviceAllocCommand<T>(object, queue, trailingBytes) : nullptr;
}

// Records that need no device, or no queue, go to the back end at once.
DdiResult DdiExecute(GrInterface interfaceId, u32 device, const GrCommand * record);

// Tests put a recording back end in the place of the real one; gives the previous.
DdiExecuteProc DdiSetBackEnd(DdiExecuteProc proc);

extern const DdiCallbackTable g_ddiCallbacks;
