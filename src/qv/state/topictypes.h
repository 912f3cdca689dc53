// topictypes.h - types that the headers of several topics share.
#pragma once
#include "base/rtl/rtlmath.h"

enum class CodedChar : char16_t;  // a coded string (engine/text/text.h)

// A player's number in this instance; 0: none. The player's agent has a number of its own, a u32.
enum PlayerId : u32 {
};

struct MapPoint {  // on the ground; infinite x and y: none
    f32 x;
    f32 y;
    u32 plane;
};
