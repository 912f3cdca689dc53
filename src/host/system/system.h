// system.h - information about the machine and the user's settings.
#pragma once
#include "host/types.h"

// These functions return the length written, or 0 if the name is unknown.
u32 HostGetComputerName(char * dest, u32 bytes);
u32 HostGetUserName(char * dest, u32 bytes);

constexpr u8 HOST_VERSION_MAJOR = 10;  // version reported for this platform
constexpr u8 HOST_VERSION_MINOR = 0;

u32 HostGetCpuCount();
u32 HostGetCpuMhz();  // frequency of the time-stamp counter; 0: unknown

struct HostDisplayAdapter {  // PCI ids and bytes of video memory; 0: unknown
    u32 vendor;
    u32 device;
    u64 memory;
};
HostDisplayAdapter HostGetDisplayAdapter();

// These functions return false if the system does not know.
bool HostHasDvdDrive(bool * hasDrive);
bool HostIsDialedUp(bool * isModem);  // whether the internet connection uses a modem
bool HostIsOnline(bool * isOnline);   // whether there is an internet connection

void HostRandomBytes(void * dest, usize bytes);  // cryptographically secure

i32 HostGetUtcOffsetSeconds(u64 time);  // offset of local time from UTC at this time

struct HostLocale {     // language of the user's messages; empty in the C locale
    char language[4];   // "de"
    char territory[4];  // "AT"
};
HostLocale HostGetLocale();

struct HostHourFormat {  // time format of the user's language
    bool has24Hours;
    bool hasAmPm;
    bool hasLeadingZero;
};
HostHourFormat HostGetHourFormat();
