// sysinfo.h - what the machine is, and what language its user speaks.
//
// The record goes to the login service and into crash reports. What this system cannot tell stands in it
// as unknown.
#pragma once
#include "host/types.h"

enum CpuFeature : u16 {
    CPU_3DNOW = 0x1,
    CPU_CMOV = 0x2,
    CPU_EIST = 0x4,
    CPU_HYPERTHREADING = 0x8,
    CPU_MMX = 0x10,
    CPU_SERIAL_NUMBER = 0x20,
    CPU_SSE = 0x40,
    CPU_SSE2 = 0x80,
    CPU_SSE3 = 0x100,
    CPU_TIME_STAMP = 0x200,
};

enum SystemInfoFlag : u32 {
    SYSTEM_INFO_MODEM = 1,
    SYSTEM_INFO_NO_CONNECTION_STATE = 2,
    SYSTEM_INFO_DVD = 4,
    SYSTEM_INFO_NO_DVD_DETECTION = 8,
};

struct SystemInfoRecord {
    static constexpr u8 VERSION = 3;

    u8 version;
    u8 unused1;
    u16 bytes;
    u8 processors;
    u8 unused2;
    u16 processorFeatures;
    u16 processorMhz;
    u16 processorSignature;    // stepping, model, family: four bits each
    char processorVendor[12];  // not terminated
    u8 osMajor;
    u8 osMinor;
    u16 memoryMb;
    u32 flags;
    u32 displayDevice;
    u32 displayDriverBuild;
    u32 displayVendor;
    u16 displayMemoryMb;
    u16 directXLevel;
    char soundDevice[24];
    char soundDriver[16];
    u32 soundWord;
};
static_assert(sizeof(SystemInfoRecord) == 92);

void OsGetSystemInfo(SystemInfoRecord * record);
void OsCpuId(u16 * features, char (&vendor)[12], u16 * signature);  // as they stand in the record

// The sound engine says what it found once its device is open; the three numbers are its own.
void OsSetSoundDeviceInfo(const char * device, const char * driver, u32 a, u32 b, u32 c);

// These give false when the system cannot tell.
bool OsHasDvdDrive(bool * found);
bool OsGetInternetConnected(bool * byModem);

// The version of a program file, as 6.1.7600.16385 in four words. Files here have none: all words are 0.
struct OsFileVersion {
    u32 most;
    u32 least;
};
OsFileVersion OsGetFileVersion(const char * module);
// Versions with another first number are for other systems, and never fit.
bool OsVersionAtLeast(OsFileVersion version, u16 major, u16 minor, u16 build, u16 revision);

// The program's own numbers for what the user's settings say.
constexpr u32 OS_LANGUAGES = 11;
u32 OsGetUserLanguage();  // below OS_LANGUAGES; 0: English, or a language without texts
u32 OsGetCodePageId();    // which typefaces suit the language; 0: none of the known
i32 OsGetCountryGroup();  // 0 North America, 1 Korea, -1 elsewhere

// A text in each language: English, Korean, French, German, Italian, Spanish, traditional and simplified Chinese,
// Japanese, Polish, Russian. Null: as in English.
using OsTranslations = const char * [OS_LANGUAGES];
const char * OsSelectTranslation(const OsTranslations & translations);  // in the user's language

void OsGetComputerName(u32 chars, char16_t * dest);  // empty when it is unknown
void OsGetUserName(u32 chars, char16_t * dest);
void OsCreateGuid(u8 (&guid)[16]);  // random: no two are the same
