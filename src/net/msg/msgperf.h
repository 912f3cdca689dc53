// msgperf.h - counts the bytes of messages, for the performance graph (MsgPerfGetRate in msg.h).
#pragma once
#include "host/types.h"

enum MsgPerf : u32 {
    MSG_PERF_RECEIVED,
    MSG_PERF_SENT,
    MSG_PERF_COUNTERS,
};
void MsgPerfAdd(u32 counterId, u32 bytes);
