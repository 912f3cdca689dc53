#include "base/services/dnsname.h"
#include "base/rtl/str.h"

// For the maker to fill in. Players' passwords go to these hosts, so no real domain stands here by default.
static constexpr const char * s_dnsBaseNames[] = {"service.thalvenar.invalid", "platform.thalvenar.invalid"};
static_assert(ArrayLength(s_dnsBaseNames) == DNS_BASES);

u32 DnsNameBuild(u32 base, const char16_t * prefix, u32 number, u32 subNumber, u32 chars, char16_t * buffer,
                 u32 flags) {
    ASSERT(base < ArrayLength(s_dnsBaseNames));
    char16_t sub[4] = {};
    if (subNumber != 1 || flags & DNS_NAME_SUB_NUMBER) StrPrintf(sub, ArrayLength(sub), u".%u", subNumber);
    return StrPrintf(buffer, chars, u"%s%u%s.%S%s", prefix, number, sub, s_dnsBaseNames[base],
                     flags & DNS_NAME_ABSOLUTE ? u"." : u"");
}
