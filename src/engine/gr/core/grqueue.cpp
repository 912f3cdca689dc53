/*
 * Passes commands to the back end of an interface, either a single one at once with DdiExecute, or
 * all that have been collected with SendToBackEnd. The queues go out in the order of their index,
 * each in one call.
 */
#include "engine/gr/core/grqueue.h"
#include "engine/gr/core/grdev.h"

static constexpr u32 QUEUE_GROWTH_BYTES = 65536;

static DdiExecuteProc s_executeDx9 = Dx9DdiExecute;

// Returns the previous procedure, so that the caller can restore it.
DdiExecuteProc DdiSetBackEnd(DdiExecuteProc proc) { return std::exchange(s_executeDx9, proc); }

static DdiResult ExecuteOnBackEnd(GrInterface interfaceId, u32 deviceId, u32 bytes, const void * commands) {
    switch (interfaceId) {
    case GR_INTERFACE_DX9: return s_executeDx9(deviceId, bytes, commands);
    case GR_INTERFACE_STUB: return DDI_NOT_POSSIBLE;
    // GR_INTERFACE_BEST must have been replaced by an actual interface before this point.
    default: ASSERT_NO_CASE(interfaceId);
    }
}

DdiResult DdiExecute(GrInterface interfaceId, u32 deviceId, const GrCommand * command) {
    return ExecuteOnBackEnd(interfaceId, deviceId, command->size, command);
}

GrQueues::GrQueues() {
    for (TArray<u8> & queue : buffers) queue.SetChunk(QUEUE_GROWTH_BYTES);
}

DdiResult GrQueues::SendToBackEnd(GrInterface interfaceId, u32 deviceId) {
    DdiResult result = DDI_OK;
    // Afterwards, flushingQueue is GR_QUEUES: none.
    for (flushingQueue = 0; flushingQueue < GR_QUEUES; ++flushingQueue) {
        TArray<u8> & queue = buffers[flushingQueue];
        if (queue.IsEmpty()) continue;
        result = ExecuteOnBackEnd(interfaceId, deviceId, queue.Count(), queue.Data());
        // Emptied whatever the result, so that no command is sent twice.
        queue.Clear();
    }
    return result;
}
