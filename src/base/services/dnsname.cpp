#include "base/services/dnsname.h"
#include "base/rtl/str.h"

u32 DnsNameBuild(ProductDomain domain, const char16_t * prefix, u32 number, u32 subNumber, u32 chars,
                 char16_t * buffer, u32 flags) {
    char16_t subNumberText[4] = {};  // sub-number 1 is usually left out
    if (subNumber != 1 || flags & DNS_NAME_SUB_NUMBER)
        StrPrintf(subNumberText, ArrayLength(subNumberText), u".%u", subNumber);
    // For example "auth3.2.example.com.", with number 3 and sub-number 2.
    return StrPrintf(buffer, chars, u"%s%u%s.%S%s", prefix, number, subNumberText, ProductGetDomain(domain),
                     flags & DNS_NAME_ABSOLUTE ? u"." : u"");
}
