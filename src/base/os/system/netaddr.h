// netaddr.h - an IPv4 address with a port, and its text format.
//
// This struct is exchanged with servers and other players, so its layout is fixed; port and address are in network
// byte order. The text format is "10.1.2.3:6112". It also allows fewer numbers ("10.1" is 10.1.0.0), and octal or
// hexadecimal ones.
#pragma once
#include "host/types.h"

constexpr u16 NET_ADDR_IPV4 = 2;

struct NetAddr {
    u16 family;   // NET_ADDR_IPV4; 0: empty
    u16 port;     // network byte order
    u32 address;  // network byte order
    u8 zero[16];
};
static_assert(sizeof(NetAddr) == 24);

enum AddrFormat : u32 {
    ADDR_FORMAT_ADDRESS,  // 10.1.2.3
    ADDR_FORMAT_PORT,     // 10.1.2.3:6112
};

bool AddrFromString(NetAddr * addr, const char16_t * text, u32 defaultPort);
// Returns the number of characters written.
u32 AddrToString(const NetAddr & addr, char16_t * dest, u32 destChars, u32 format);
// Returns -1 or 1 if the addresses differ, otherwise the difference of the ports.
i32 AddrCompare(const NetAddr & a, const NetAddr & b);
bool AddrEqual(const NetAddr & a, const NetAddr & b);  // ignores the ports
u32 AddrGetPort(const NetAddr & addr);
void AddrSetPort(u32 port, NetAddr * addr);
