// system.h - what the machine and its user's settings say about themselves.
#pragma once
#include "host/types.h"

// These give the length written, 0 when the name is unknown.
u32 HostGetComputerName(char * dest, u32 bytes);
u32 HostGetUserName(char * dest, u32 bytes);

void HostRandomBytes(void * dest, usize bytes);  // fit for secrets

i32 HostGetZoneSeconds(u64 time);  // how far the user's clocks are ahead of UTC at that real time

struct HostHourFormat {  // as the user's language writes the time of day
    bool hours24;
    bool marker;  // AM and PM
    bool twoDigits;
};
HostHourFormat HostGetHourFormat();
