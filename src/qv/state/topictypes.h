// topictypes.h - what the headers of topics share.
#pragma once
#include "base/rtl/rtlmath.h"

enum class CodedChar : char16_t;  // of a coded string (engine/text/text.h)

// Who plays in this instance; 0: nobody. His agent has another number, a u32.
enum PlayerId : u32 {
};

struct MapPoint {  // on the ground; infinite x and y: none
    f32 x;
    f32 y;
    u32 plane;
};
