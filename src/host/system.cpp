/*
 * Asks the system anew on each call and keeps no state. Both name functions fetch into a local
 * buffer and pass the result to CopyName, which copies the whole name or nothing. The rest stand
 * alone: random bytes, the time zone offset, and the hour format of the user's locale.
 */
#include "host/system.h"
#include <cstring>
#include <ctime>
#include <langinfo.h>
#include <locale.h>
#include <pwd.h>
#include <sys/random.h>
#include <unistd.h>

static u32 CopyName(char * dest, u32 bytes, const char * name) {
    const usize length = std::strlen(name);
    // The terminator must fit, too: a name of 8 characters needs 9 bytes. With fewer, dest stays
    // untouched.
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
    char     buffer[4096];
    passwd   entry;
    passwd * found = nullptr;
    if (getpwuid_r(getuid(), &entry, buffer, sizeof(buffer), &found) || !found) return 0;
    return CopyName(dest, bytes, found->pw_name);
}

void HostRandomBytes(void * dest, usize bytes) {
    u8 * at = static_cast<u8 *>(dest);
    while (bytes) {
        const ssize_t got = getrandom(at, bytes, 0);
        if (got <= 0) continue;  // interrupted; nothing else can go wrong here
        at += got;
        bytes -= static_cast<usize>(got);
    }
}

i32 HostGetZoneSeconds(u64 time) {
    constexpr i64 SECONDS_TO_1970 = 11644473600;
    // For example, 116444736010000000 is 11644473601 seconds after 1601, which is second 1 after
    // 1970.
    const time_t  seconds = static_cast<time_t>(time / 10000000) - SECONDS_TO_1970;
    tm            local;
    return localtime_r(&seconds, &local) ? static_cast<i32>(local.tm_gmtoff) : 0;
}

HostHourFormat HostGetHourFormat() {
    HostHourFormat format{true, false, true};
    const locale_t locale = newlocale(LC_TIME_MASK, "", nullptr);
    if (!locale) return format;
    const char * text = nl_langinfo_l(T_FMT, locale);
    // %r only refers to the 12-hour format, so its text must be fetched before the searches below.
    if (std::strstr(text, "%r")) text = nl_langinfo_l(T_FMT_AMPM, locale);
    format.hours24 = !std::strstr(text, "%I") && !std::strstr(text, "%l");
    format.marker = std::strstr(text, "%p") || std::strstr(text, "%P");
    format.twoDigits = !std::strstr(text, "%k") && !std::strstr(text, "%l");
    freelocale(locale);
    return format;
}
