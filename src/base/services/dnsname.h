// dnsname.h - builds the host names of the game's servers, such as "Auth1" or "File3", in a base domain.
#pragma once
#include "base/rtl/product.h"

constexpr u32 DNS_NAME_ABSOLUTE = 1;    // adds a final dot, so that the resolver tries no search domains
constexpr u32 DNS_NAME_SUB_NUMBER = 2;  // includes the sub-number even if it is 1

// Builds "PrefixNumber[.SubNumber].base.domain", and returns its length. Sub-numbers: 0 to 99.
u32 DnsNameBuild(ProductDomain domain, const char16_t * prefix, u32 number, u32 subNumber, u32 chars,
                 char16_t * buffer, u32 flags);
