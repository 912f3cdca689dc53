#include "base/os/system/netaddr.h"
#include "base/rtl/str.h"

static u16 SwapPortBytes(u32 port) { return static_cast<u16>((port << 8) | ((port >> 8) & 0xFF)); }

static bool IsWhitespace(char16_t character) {
    return character == ' ' || (character >= '\t' && character <= '\r');
}

// Parses one to four numbers below 256; missing ones are 0. Octal and hexadecimal numbers are allowed.
static bool ParseAddress(const char16_t ** text, u32 * address) {
    const char16_t * cursor = *text;
    for (u32 shift = 24;; shift -= 8) {
        if (*cursor < '0' || *cursor > '9') return false;
        const u32 octet = StrToUnsigned(cursor, &cursor, STR_BASE_FROM_PREFIX);
        if (octet > 255) return false;
        *address |= octet << shift;
        *text = cursor;
        if (!*cursor || *cursor == ':' || IsWhitespace(*cursor)) return *address != 0;
        if (shift == 0 || *cursor++ != '.') return false;
    }
}

bool AddrFromString(NetAddr * addr, const char16_t * text, u32 defaultPort) {
    *addr = {};
    u32 address = 0;
    while (IsWhitespace(*text)) ++text;
    if (!ParseAddress(&text, &address)) return false;
    const u32 port = *text == ':' ? StrToUnsigned(text + 1, nullptr, STR_BASE_FROM_PREFIX) : defaultPort;
    if (port < 1 || port > 65535) return false;
    addr->family = NET_ADDR_IPV4;
    addr->port = SwapPortBytes(port);
    addr->address = __builtin_bswap32(address);
    return true;
}

u32 AddrToString(const NetAddr & addr, char16_t * dest, u32 destChars, u32 format) {
    ASSERT(format == ADDR_FORMAT_ADDRESS || format == ADDR_FORMAT_PORT);
    const u8 * const addressBytes = reinterpret_cast<const u8 *>(&addr.address);
    const u32 length = StrPrintf(dest, destChars, u"%u.%u.%u.%u", addressBytes[0], addressBytes[1],
                                 addressBytes[2], addressBytes[3]);
    if (format == ADDR_FORMAT_ADDRESS || length >= destChars) return length;
    return length + StrPrintf(dest + length, destChars - length, u":%u", AddrGetPort(addr));
}

i32 AddrCompare(const NetAddr & a, const NetAddr & b) {
    if (a.address != b.address) return a.address < b.address ? -1 : 1;
    return static_cast<i32>(a.port) - static_cast<i32>(b.port);
}

bool AddrEqual(const NetAddr & a, const NetAddr & b) { return a.address == b.address; }
u32 AddrGetPort(const NetAddr & addr) { return SwapPortBytes(addr.port); }
void AddrSetPort(u32 port, NetAddr * addr) { addr->port = SwapPortBytes(port); }
