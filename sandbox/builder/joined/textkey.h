// textkey.h - the keys of the enciphered texts. The client does not know them: the peer sends each with its text's id.
#pragma once
#include "host/types.h"

constexpr u64 TextKey(u32 text) { return (text + u64{1}) * 0x9E3779B97F4A7C15; }
