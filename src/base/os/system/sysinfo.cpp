/*
 * Collects facts about the computer and the user's locale. OsGetSystemInfo fills a fixed-size
 * record from the CPU, the host layer and the sound device's description, which the sound engine
 * deposits beforehand under a lock. Numbers too large for their field are clamped rather than
 * truncated. Language, code page and translated texts all come from one table, searched from top
 * to bottom for the current locale.
 */
#include "base/os/system/sysinfo.h"
#include "base/os/system/ansi.h"
#include "base/os/system/lock.h"
#include "base/rtl/mem.h"
#include "base/rtl/str.h"
#include "host/system/memory.h"
#include "host/system/system.h"
#include <algorithm>
#include <cpuid.h>
#include <iterator>

// Limits a value to the largest that the unsigned type T can hold: 300 becomes 255 as u8. The
// inner cast is needed because ~ promotes small types to int, where the result would be -1.
template <class T>
static constexpr T ClampTo(u64 value) {
    return static_cast<T>(std::min<u64>(value, static_cast<T>(~T{})));
}

// Rounds to the nearest megabyte: 1.5 MB gives 2. From 65535 MB on, the result stays at 65535.
static constexpr u16 ToMegabytes(u64 bytes) {
    constexpr u64 MB = 1 << 20;
    return ClampTo<u16>((bytes + MB / 2) / MB);
}
// 64 GB are 65536 MB, which would become 0 if merely cut to 16 bits.
static_assert(ToMegabytes(u64{64} << 30) == 0xFFFF, "a large memory must not look like none");

// --- the CPU ---

struct FeatureBit {
    bool isInEcx;
    u8 bit;
    u16 feature;
};
static constexpr FeatureBit FEATURE_BITS[] = {
    {false, 15, CPU_CMOV},           {true, 7, CPU_EIST},
    {false, 28, CPU_HYPERTHREADING}, {false, 23, CPU_MMX},
    {false, 18, CPU_SERIAL_NUMBER},  {false, 25, CPU_SSE},
    {false, 26, CPU_SSE2},           {true, 0, CPU_SSE3},
    {false, 4, CPU_TIME_STAMP},
};

// Vendor, signature and most flags come from the two basic leaves; the last flag needs an extended
// leaf.
void OsCpuId(u16 * features, char (&vendor)[12], u16 * signature) {
    constexpr u32 VENDOR_LEAF = 0, FEATURE_LEAF = 1, EXTENDED_LEAF = 0x80000001;
    constexpr u32 SIGNATURE_MASK = 0xFFF;
    u32 eax, ebx, ecx, edx;
    __get_cpuid(VENDOR_LEAF, &eax, &ebx, &ecx, &edx);
    // CPUID returns the vendor's name in the order EBX, EDX, ECX. It fills all 12 bytes without a
    // terminating zero, so it must be compared by length.
    MemStore(vendor, ebx);
    MemStore(vendor + 4, edx);
    MemStore(vendor + 8, ecx);

    // Only the low 12 bits of EAX are kept as the signature: 0x906EA becomes 0x6EA, which is
    // stepping 10, model 14, family 6.
    __get_cpuid(FEATURE_LEAF, &eax, &ebx, &ecx, &edx);
    *signature = eax & SIGNATURE_MASK;
    *features = 0;
    for (const FeatureBit & entry : FEATURE_BITS)
        if ((entry.isInEcx ? ecx : edx) >> entry.bit & 1) *features |= entry.feature;
    const bool isAmd = !MemCmp(vendor, "AuthenticAMD", sizeof(vendor));
    // __get_cpuid returns 0 if the processor does not have the leaf, and then EDX must not be
    // evaluated. Bit 31 is read only for this vendor.
    if (isAmd && __get_cpuid(EXTENDED_LEAF, &eax, &ebx, &ecx, &edx) && edx >> 31) *features |= CPU_3DNOW;
}

// --- the sound device ---

struct SoundDevice {
    char device[sizeof(SystemInfoRecord::soundDevice)];
    char driver[sizeof(SystemInfoRecord::soundDriver)];
    u32 capabilities;
};
// Guards s_soundDevice, so that a record cannot combine the names of one call with the
// capabilities of another. Until the first call, the device is all zeros.
static CritSect s_soundLock;
static SoundDevice s_soundDevice;

// Each channel count must be below 4096 and the EAX version below 16, or they run into the
// neighbouring bits. Version 2 with 32 and 16 channels gives 0x100202.
void OsSetSoundDeviceInfo(const char * device, const char * driver, u32 channels2d, u32 channels3d,
                          u32 eaxVersion) {
    const CritSectGuard guard(&s_soundLock);
    StrCopyA(s_soundDevice.device, device, sizeof(s_soundDevice.device));
    StrCopyA(s_soundDevice.driver, driver, sizeof(s_soundDevice.driver));
    // 4 bits for the EAX version, then 12 bits for each number of channels.
    s_soundDevice.capabilities = eaxVersion | ((channels2d | channels3d << 12) << 4);
}

static void FillSoundDevice(SystemInfoRecord * record) {
    const CritSectGuard guard(&s_soundLock);
    MemCopy(record->soundDevice, s_soundDevice.device, sizeof(s_soundDevice.device));
    MemCopy(record->soundDriver, s_soundDevice.driver, sizeof(s_soundDevice.driver));
    record->soundWord = s_soundDevice.capabilities;
}

// --- the machine and its files ---

bool OsHasDvdDrive(bool * hasDrive) { return HostHasDvdDrive(hasDrive); }
bool OsGetInternetConnected(bool * isModem) { return HostIsDialedUp(isModem); }

// Each question has three answers. Failed detection has its own flag, so that a 0 in both bits
// means a definite no.
static u32 GetMachineFlags() {
    bool hasDvdDrive = false, isModem = false;
    const u32 dvdFlag = !OsHasDvdDrive(&hasDvdDrive) ? SYSTEM_INFO_NO_DVD_DETECTION
                        : hasDvdDrive                ? SYSTEM_INFO_DVD
                                                     : 0;
    const u32 modemFlag = !OsGetInternetConnected(&isModem) ? SYSTEM_INFO_NO_CONNECTION_STATE
                          : isModem                         ? SYSTEM_INFO_MODEM
                                                            : 0;
    return dvdFlag | modemFlag;
}

OsFileVersion OsGetFileVersion(const char *) { return {}; }

bool OsVersionAtLeast(OsFileVersion version, u16 major, u16 minor, u16 build, u16 revision) {
    // Packs two 16-bit numbers so that one comparison orders both: 6.1 becomes 0x00060001.
    const u32 majorMinor = u32{major} << 16 | minor;
    if (version.majorMinor >> 16 != major) return false;  // also if it is newer
    // Build and revision count only if major and minor are equal. 6.1.7600 satisfies a minimum of
    // 6.0.9000 because its minor number is higher, but not one of 6.1.7601.
    return version.majorMinor == majorMinor ? version.buildRevision >= (u32{build} << 16 | revision)
                                            : version.majorMinor > majorMinor;
}

void OsGetSystemInfo(SystemInfoRecord * record) {
    constexpr u16 DIRECTX_9 = 0x9020;  // the device model that the host layer implements
    ASSERT(record);
    // Clearing comes first, as the fields that are not set below have to be 0, and the flags and
    // numbers of an earlier use must not remain.
    MemZero(record, sizeof(*record));
    record->version = SystemInfoRecord::VERSION;
    record->bytes = sizeof(*record);
    OsCpuId(&record->processorFeatures, record->processorVendor, &record->processorSignature);
    // The fields are narrower than the host's numbers may be; with more than 255 processors, 255
    // is stored.
    record->processors = ClampTo<u8>(HostGetCpuCount());
    record->processorMhz = ClampTo<u16>(HostGetCpuMhz());
    record->osMajor = HOST_VERSION_MAJOR;
    record->osMinor = HOST_VERSION_MINOR;
    record->memoryMb = ToMegabytes(HostGetMemory().total);
    record->flags = GetMachineFlags();
    const HostDisplayAdapter adapter = HostGetDisplayAdapter();
    record->displayVendor = adapter.vendor;
    record->displayDevice = adapter.device;
    record->displayMemoryMb = ToMegabytes(adapter.memory);
    record->directXLevel = DIRECTX_9;
    FillSoundDevice(record);
}

// --- the user's language ---

struct LanguageRow {
    char name[4];
    char territory[4];  // empty: any territory
    u8 language;        // result of OsGetUserLanguage
    u8 codePage;        // result of OsGetCodePageId
};

// These numbers are what OsGetCodePageId returns. 0 is for languages whose script has no number of
// its own here.
constexpr u8 WESTERN = 1;
constexpr u8 KOREAN = 2;
constexpr u8 TRADITIONAL_CHINESE = 3;
constexpr u8 SIMPLIFIED_CHINESE = 4;
constexpr u8 JAPANESE = 5;
constexpr u8 CENTRAL_EUROPEAN = 6;
constexpr u8 CYRILLIC = 7;
constexpr u8 OTHER_SCRIPT = 0;

// The first matching row is used. Languages without a row use the Western code page.
static constexpr LanguageRow LANGUAGE_ROWS[] = {
    {"ko", "", 1, KOREAN},
    {"fr", "", 2, WESTERN},
    {"de", "", 3, WESTERN},
    {"it", "", 4, WESTERN},
    {"es", "", 5, WESTERN},
    {"ca", "", 5, WESTERN},
    {"eu", "", 5, WESTERN},
    {"gl", "", 5, WESTERN},
    {"zh", "TW", 6, TRADITIONAL_CHINESE},
    {"zh", "HK", 6, TRADITIONAL_CHINESE},
    {"zh", "MO", 6, TRADITIONAL_CHINESE},
    {"zh", "CN", 7, SIMPLIFIED_CHINESE},
    {"zh", "SG", 7, SIMPLIFIED_CHINESE},
    {"zh", "", 0, SIMPLIFIED_CHINESE},
    {"ja", "", 8, JAPANESE},
    {"pl", "", 9, CENTRAL_EUROPEAN},
    {"ru", "", 10, CYRILLIC},
    {"cs", "", 0, CENTRAL_EUROPEAN},
    {"hu", "", 0, CENTRAL_EUROPEAN},
    {"sk", "", 0, CENTRAL_EUROPEAN},
    {"sl", "", 0, CENTRAL_EUROPEAN},
    {"hr", "", 0, CENTRAL_EUROPEAN},
    {"bs", "", 0, CENTRAL_EUROPEAN},
    {"ro", "", 0, CENTRAL_EUROPEAN},
    {"sq", "", 0, CENTRAL_EUROPEAN},
    {"uk", "", 0, CYRILLIC},
    {"be", "", 0, CYRILLIC},
    {"bg", "", 0, CYRILLIC},
    {"mk", "", 0, CYRILLIC},
    {"sr", "", 0, CYRILLIC},
    {"kk", "", 0, CYRILLIC},
    {"mn", "", 0, CYRILLIC},
    {"el", "", 0, OTHER_SCRIPT},
    {"tr", "", 0, OTHER_SCRIPT},
    {"he", "", 0, OTHER_SCRIPT},
    {"ar", "", 0, OTHER_SCRIPT},
    {"fa", "", 0, OTHER_SCRIPT},
    {"lt", "", 0, OTHER_SCRIPT},
    {"lv", "", 0, OTHER_SCRIPT},
    {"et", "", 0, OTHER_SCRIPT},
    {"vi", "", 0, OTHER_SCRIPT},
    {"th", "", 0, OTHER_SCRIPT},
    {"", "", 0, WESTERN},
};

static const LanguageRow & FindLanguage() {
    const HostLocale locale = HostGetLocale();
    const auto isMatch = [&](const LanguageRow & row) {
        return !*row.name || (!StrCmpA(row.name, locale.language) &&
                              (!*row.territory || !StrCmpA(row.territory, locale.territory)));
    };
    // The result can be dereferenced unchecked, because the last row has an empty name and matches
    // every locale. Rows with a territory must precede the general row of their language: "zh"
    // with "HK" gives language 6, while "zh" with an unlisted territory reaches the row with
    // language 0.
    return *std::find_if(std::begin(LANGUAGE_ROWS), std::end(LANGUAGE_ROWS), isMatch);
}

u32 OsGetUserLanguage() { return FindLanguage().language; }
u32 OsGetCodePageId() { return FindLanguage().codePage; }

// Falls back to entry 0, the English text, if the language has none. If that is null too, so is
// the result.
const char * OsSelectTranslation(const OsTranslations & translations) {
    const char * const text = translations[OsGetUserLanguage()];
    return text ? text : translations[0];
}

i32 OsGetCountryGroup() {
    const HostLocale locale = HostGetLocale();
    // The comparison is exact, so the territory has to be in capitals, as in the table above.
    const auto isTerritory = [&](const char * territory) { return !StrCmpA(locale.territory, territory); };
    // 0: North America, 1: Korea, -1: elsewhere.
    if (isTerritory("US") || isTerritory("CA")) return 0;
    return isTerritory("KR") ? 1 : -1;
}

void OsGetComputerName(u32 chars, char16_t * dest) {
    // The buffer starts zeroed, so a host call that writes nothing yields an empty name.
    char name[256] = {};
    HostGetComputerName(name, sizeof(name));
    StrAnsiToWide(dest, name, chars);
}

void OsGetUserName(u32 chars, char16_t * dest) {
    char name[257] = {};
    HostGetUserName(name, sizeof(name));
    StrAnsiToWide(dest, name, chars);
}

// Fills the GUID with random bits, then overwrites six of them with the marks of a random GUID
// (version 4), which leaves 122 random bits.
void OsCreateGuid(u8 (&guid)[16]) {
    constexpr u8 RANDOM_KIND = 0x40;
    constexpr u8 VARIANT = 0x80;
    HostRandomBytes(guid, sizeof(guid));
    // Replaces the high four bits and keeps the low ones: 0xAB becomes 0x4B.
    guid[7] = (guid[7] & 0x0F) | RANDOM_KIND;  // the high byte of the third field, which is little-endian
    // Sets the top two bits to binary 10, so the byte lies between 0x80 and 0xBF: 0xFF becomes
    // 0xBF.
    guid[8] = (guid[8] & 0x3F) | VARIANT;
}
