// netaddr.h - an IPv4 address with its port, and its text form.
//
// Peers, servers and records exchange it as these 24 bytes; port and address stand in network order.
// The text form is read as players and configurations write it: "10.1.2.3:6112", also with fewer
// parts ("10.1" is 10.1.0.0), and octal or hexadecimal parts.
#pragma once
#include "host/types.h"

constexpr u16 NET_ADDR_IPV4 = 2;

struct NetAddr {
    u16 family;   // NET_ADDR_IPV4, or 0 in an empty record
    u16 port;     // network order
    u32 address;  // network order
    u8 zero[16];
};
static_assert(sizeof(NetAddr) == 24);

enum AddrFormat : u32 {
    ADDR_FORMAT_ADDRESS,  // 10.1.2.3
    ADDR_FORMAT_PORT,     // 10.1.2.3:6112
};

bool AddrFromString(NetAddr * addr, const char16_t * text, u32 defaultPort);
// Gives the characters written.
u32 AddrToString(const NetAddr & addr, char16_t * dest, u32 destChars, u32 format);
// -1, 0, 1 by the stored address, then the ports' difference.
i32 AddrCompare(const NetAddr & a, const NetAddr & b);
bool AddrEqual(const NetAddr & a, const NetAddr & b);  // whatever the ports
u32 AddrGetPort(const NetAddr & addr);
void AddrSetPort(u32 port, NetAddr * addr);
