// grqueue.h - command queues from the renderer to a device back end.
//
// Each device has three queues. A flush sends them in order: objects to free, changed resources, then the frame's
// commands. So old copies of an object are freed before a command uses its id for a new one.
//
// Records are written in place. A pointer to a record is only valid until the next one is allocated; to complete a
// record later, remember its offset. While a queue is being sent, the back end's callbacks may add commands to it.
// They go into the next queue instead.
//
// Only for the thread that owns the devices.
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
    TArray<u8> buffers[GR_QUEUES];
    u32 flushingQueue = GR_QUEUES;  // GR_QUEUES: none

    GrQueues();
    u32 WritableQueue(u32 queue) const { return queue == flushingQueue ? (queue + 1) % GR_QUEUES : queue; }
    // Adds a record. Its fixed part is zero, the trailing bytes are undefined.
    template <class T>
    T * Alloc(GrQueue queue, u32 type, u32 trailingBytes) {
        const u32 size = DdiRecordSize(sizeof(T), trailingBytes);
        T * record = reinterpret_cast<T *>(buffers[WritableQueue(queue)].AddUninit(size));
        *record = {};
        record->size = size;
        record->type = type;
        return record;
    }
    // Sends all queues. Returns the result of the last one that was not empty.
    DdiResult SendToBackEnd(GrInterface interfaceId, u32 device);
};

class GrDevice;
GrQueues * GrDeviceGetQueues(GrDevice * device);
GrDevice * GrDeviceFromId(u32 id);      // null: no such device, which is reported
bool GrDeviceFlush(GrDevice * device);  // false: the back end refused the last command

template <class T>
inline T * GrDeviceAllocCommand(GrDevice * device, GrQueue queue = GR_QUEUE_FRAME, u32 trailingBytes = 0) {
    return GrDeviceGetQueues(device)->Alloc<T>(queue, T::TYPE, trailingBytes);
}
template <class T>
inline T * GrDeviceAllocCommandById(u32 deviceId, GrQueue queue = GR_QUEUE_FRAME, u32 trailingBytes = 0) {
    GrDevice * device = GrDeviceFromId(deviceId);
    return device ? GrDeviceAllocCommand<T>(device, queue, trailingBytes) : nullptr;
}

// Sends a single command immediately, past the queues.
DdiResult DdiExecute(GrInterface interfaceId, u32 device, const GrCommand * record);

// For tests: replaces the back end, and returns the previous one.
DdiExecuteProc DdiSetBackEnd(DdiExecuteProc proc);

extern const DdiCallbackTable g_ddiCallbacks;
