#include "host/system/system.h"
#include <algorithm>
#include <cctype>
#include <cpuid.h>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <langinfo.h>
#include <locale.h>
#include <pwd.h>
#include <sys/random.h>
#include <unistd.h>

static u32 CopyName(char * dest, u32 bytes, const char * name) {
    const usize length = std::strlen(name);
    if (length >= bytes) return 0;
    std::memcpy(dest, name, length + 1);
    return static_cast<u32>(length);
}

u32 HostGetComputerName(char * dest, u32 bytes) {
    char name[256] = {};
    if (gethostname(name, sizeof(name) - 1)) return 0;
    return CopyName(dest, bytes, name);
}

u32 HostGetUserName(char * dest, u32 bytes) {
    char buffer[4096];
    passwd entryBuffer;
    passwd * passwordEntry = nullptr;
    if (getpwuid_r(getuid(), &entryBuffer, buffer, sizeof(buffer), &passwordEntry) || !passwordEntry)
        return 0;
    return CopyName(dest, bytes, passwordEntry->pw_name);
}

u32 HostGetCpuCount() { return static_cast<u32>(std::max(1L, sysconf(_SC_NPROCESSORS_ONLN))); }

// Reads a number from a system file; 0 if there is none.
static u64 ReadNumber(const char * path, int base) {
    char text[32] = {};
    FILE * file = std::fopen(path, "re");
    if (!file) return 0;
    if (!std::fgets(text, sizeof(text), file)) text[0] = 0;
    std::fclose(file);
    return std::strtoull(text, nullptr, base);
}

u32 HostGetCpuMhz() {
    constexpr u32 CLOCK_LEAF = 0x15;
    constexpr u32 FREQUENCY_LEAF = 0x16;
    u32 denominator, numerator, crystalHz, unused;
    if (__get_cpuid(CLOCK_LEAF, &denominator, &numerator, &crystalHz, &unused) && denominator && crystalHz)
        return static_cast<u32>(u64{crystalHz} * numerator / denominator / 1000000);
    u32 mhz;
    if (__get_cpuid(FREQUENCY_LEAF, &mhz, &unused, &unused, &unused) && mhz) return mhz & 0xFFFF;
    if (const u64 khz = ReadNumber("/sys/devices/system/cpu/cpu0/cpufreq/cpuinfo_max_freq", 10))
        return static_cast<u32>(khz / 1000);

    FILE * file = std::fopen("/proc/cpuinfo", "re");
    if (!file) return 0;
    char line[4096];
    f32 cpuMhz = 0;
    while (std::fgets(line, sizeof(line), file) && std::sscanf(line, "cpu MHz : %f", &cpuMhz) != 1) {
    }
    std::fclose(file);
    return static_cast<u32>(cpuMhz);
}

// The numbers of GPUs depend on the load order of drivers, and may not start with 0.
HostDisplayAdapter HostGetDisplayAdapter() {
    constexpr u32 MAX_GPUS = 8;
    HostDisplayAdapter adapter{};
    for (u32 gpu = 0; gpu < MAX_GPUS && !adapter.vendor; ++gpu) {
        const auto readNumber = [gpu](const char * name, int base) {
            char path[64];
            std::snprintf(path, sizeof(path), "/sys/class/drm/card%u/device/%s", gpu, name);
            return ReadNumber(path, base);
        };
        adapter = {static_cast<u32>(readNumber("vendor", 16)), static_cast<u32>(readNumber("device", 16)),
                   readNumber("mem_info_vram_total", 10)};
    }
    return adapter;
}

// The file lists the features of the drives, one column per drive. It does not exist without a drive.
bool HostHasDvdDrive(bool * hasDrive) {
    FILE * file = std::fopen("/proc/sys/dev/cdrom/info", "re");
    if (!file) return false;
    bool isKnown = false;
    char line[256];
    while (!isKnown && std::fgets(line, sizeof(line), file))
        isKnown = !std::strncmp(line, "Can read DVD:", 13);
    std::fclose(file);
    // The line ends with a 1 for each drive that reads DVDs.
    *hasDrive = isKnown && std::strchr(line, '1');
    return isKnown;
}

// Searches for default routes, and whether one of them uses a modem.
static bool FindDefaultRoutes(bool * hasRoute, bool * hasModem) {
    FILE * file = std::fopen("/proc/net/route", "re");
    if (!file) return false;
    *hasRoute = *hasModem = false;
    char line[256], device[32];
    u32 destination;
    while (std::fgets(line, sizeof(line), file)) {
        // Destination 0 is the default route.
        if (std::sscanf(line, "%31s %x", device, &destination) != 2 || destination) continue;
        *hasRoute = true;
        *hasModem |= !std::strncmp(device, "ppp", 3);
    }
    std::fclose(file);
    return true;
}

bool HostIsDialedUp(bool * isModem) {
    bool hasRoute;
    return FindDefaultRoutes(&hasRoute, isModem);
}

bool HostIsOnline(bool * isOnline) {
    bool isModem;
    return FindDefaultRoutes(isOnline, &isModem);
}

void HostRandomBytes(void * dest, usize bytes) {
    u8 * cursor = static_cast<u8 *>(dest);
    while (bytes) {
        const ssize_t bytesRead = getrandom(cursor, bytes, 0);
        if (bytesRead <= 0) continue;  // interrupted by a signal
        cursor += bytesRead;
        bytes -= static_cast<usize>(bytesRead);
    }
}

i32 HostGetUtcOffsetSeconds(u64 time) {
    constexpr i64 SECONDS_TO_1970 = 11644473600;
    const time_t seconds = static_cast<time_t>(time / 10000000) - SECONDS_TO_1970;
    tm localTime;
    tzset();  // the time zone may have changed
    return localtime_r(&seconds, &localTime) ? static_cast<i32>(localTime.tm_gmtoff) : 0;
}

HostLocale HostGetLocale() {
    HostLocale locale{};
    const char * name = "";
    for (const char * variable : {"LC_ALL", "LC_MESSAGES", "LANG"}) {
        const char * value = std::getenv(variable);
        if (value && *value) {
            name = value;
            break;
        }
    }
    u32 languageLength = 0;  // "de_AT.UTF-8@euro"
    for (; languageLength < 3 && std::islower(static_cast<u8>(name[languageLength])); ++languageLength)
        locale.language[languageLength] = name[languageLength];
    if (languageLength < 2 || name[languageLength] != '_')
        return languageLength == 2 || languageLength == 3 ? locale : HostLocale{};
    for (u32 i = 0; i < 2 && std::isupper(static_cast<u8>(name[languageLength + 1 + i])); ++i)
        locale.territory[i] = name[languageLength + 1 + i];
    return locale;
}

// Whether a strftime format contains one of these conversions. The modifier "O" selects the locale's digits.
static bool HasConversion(const char * format, const char * letters) {
    for (; (format = std::strchr(format, '%')); ++format) {
        const char letter = format[1] == 'O' ? format[2] : format[1];
        if (letter && std::strchr(letters, letter)) return true;
    }
    return false;
}

HostHourFormat HostGetHourFormat() {
    HostHourFormat format{.has24Hours = true, .hasAmPm = false, .hasLeadingZero = true};
    const locale_t locale = newlocale(LC_TIME_MASK, "", nullptr);
    if (!locale) return format;
    const char * text = nl_langinfo_l(T_FMT, locale);
    if (HasConversion(text, "r")) text = nl_langinfo_l(T_FMT_AMPM, locale);
    // %I and %l: 12 hours; %p and %P: AM or PM; %k and %l: hours without a leading zero.
    format.has24Hours = !HasConversion(text, "Il");
    format.hasAmPm = HasConversion(text, "pP");
    format.hasLeadingZero = !HasConversion(text, "kl");
    freelocale(locale);
    return format;
}
