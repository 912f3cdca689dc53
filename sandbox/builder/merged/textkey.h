// textkey.h - the keys of encrypted texts. The client does not contain them: the server sends each key with its text
// id.
#pragma once
#include "host/types.h"

constexpr u64 TextKey(u32 text) { return (text + u64{1}) * 0x9E3779B97F4A7C15; }
