// sysinfo.h - information on the computer, and on the user's language.
//
// The record is sent to the login server and included in crash reports. Its format is fixed; fields without a value
// on this system are 0.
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
    u16 processorSignature;    // 4 bits each: stepping, model, family
    char processorVendor[12];  // not zero-terminated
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
void OsCpuId(u16 * features, char (&vendor)[12], u16 * signature);  // in the format of the record

// The sound engine calls this when it has opened its device. a, b and c are defined by the sound engine.
void OsSetSoundDeviceInfo(const char * device, const char * driver, u32 channels2d, u32 channels3d,
                          u32 eaxVersion);

// False: the system cannot determine it.
bool OsHasDvdDrive(bool * hasDrive);
bool OsGetInternetConnected(bool * isModem);

// The version of an executable, for instance 6.1.7600.16385, with 16 bits per number. Executables on this system have
// no version: all fields are 0.
struct OsFileVersion {
    u32 majorMinor;
    u32 buildRevision;
};
OsFileVersion OsGetFileVersion(const char * module);
// Versions with a different major number are for other systems, and never match.
bool OsVersionAtLeast(OsFileVersion version, u16 major, u16 minor, u16 build, u16 revision);

// Settings of the user's locale, as numbers defined by this program.
constexpr u32 OS_LANGUAGES = 11;
u32 OsGetUserLanguage();  // below OS_LANGUAGES; 0: English, or a language without translation
u32 OsGetCodePageId();    // selects suitable fonts for the language; 0: none known
i32 OsGetCountryGroup();  // 0: North America, 1: Korea, -1: elsewhere

// A text in all languages: English, Korean, French, German, Italian, Spanish, traditional and simplified Chinese,
// Japanese, Polish, Russian. Null: use the English text.
using OsTranslations = const char * [OS_LANGUAGES];
// Returns the text in the user's language.
const char * OsSelectTranslation(const OsTranslations & translations);

void OsGetComputerName(u32 chars, char16_t * dest);  // empty if unknown
void OsGetUserName(u32 chars, char16_t * dest);
void OsCreateGuid(u8 (&guid)[16]);  // random
