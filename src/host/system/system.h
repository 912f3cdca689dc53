// system.h - what the machine and its user's settings say about themselves.
#pragma once
#include "host/types.h"

// These give the length written, 0 when the name is unknown.
u32 HostGetComputerName(char * dest, u32 bytes);
u32 HostGetUserName(char * dest, u32 bytes);

constexpr u8 HOST_VERSION_MAJOR = 10;  // what the host calls itself; always 64 bit
constexpr u8 HOST_VERSION_MINOR = 0;

u32 HostGetCpuCount();
u32 HostGetCpuMhz();  // of the time-stamp counter, 0 when nobody says

struct HostDisplayAdapter {  // as the bus names it; 0: unknown
    u32 vendor;
    u32 device;
    u64 memory;
};
HostDisplayAdapter HostGetDisplayAdapter();

// These give false when the system does not know.
bool HostHasDvdDrive(bool * found);
bool HostIsDialedUp(bool * byModem);  // the way to the internet
bool HostIsOnline(bool * isOnline);   // there is one

void HostRandomBytes(void * dest, usize bytes);  // fit for secrets

i32 HostGetUtcOffsetSeconds(u64 time);  // how far the user's clocks are ahead of UTC at that real time

struct HostLocale {     // of the user's messages; empty in the plain locale
    char language[4];   // "de"
    char territory[4];  // "AT"
};
HostLocale HostGetLocale();

struct HostHourFormat {  // as the user's language writes the time of day
    bool hours24;
    bool marker;  // AM and PM
    bool twoDigits;
};
HostHourFormat HostGetHourFormat();
