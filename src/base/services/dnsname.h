// dnsname.h - the names of the service's hosts: "Auth1", "File3" and so on below a base domain.
#pragma once
#include "base/rtl/product.h"

constexpr u32 DNS_NAME_ABSOLUTE = 1;    // ends in a dot: no search domain is tried
constexpr u32 DNS_NAME_SUB_NUMBER = 2;  // shows the sub-number 1 too

// "PrefixNumber[.SubNumber].base.domain"; gives the length. Sub-numbers: 0 to 99.
u32 DnsNameBuild(ProductDomain domain, const char16_t * prefix, u32 number, u32 subNumber, u32 chars,
                 char16_t * buffer, u32 flags);
