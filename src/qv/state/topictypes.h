// topictypes.h - what the headers of topics share.
#pragma once
#include "base/rtl/rtlmath.h"

enum class CodedChar : char16_t;  // of a coded string (engine/text/text.h)

struct MapPoint {  // on the ground; infinite x and y: none
    f32 x;
    f32 y;
    u32 plane;
};
