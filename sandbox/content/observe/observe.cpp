// Signs of matches: a cell for each event, and for how large a match is.
#include "qv/ui/game/observe/obart.h"
#include "sandbox/builder/brush.h"
#include <cmath>

namespace {

void Icon(const Brush & b, u32 cell) {
    constexpr Color COLOURS[] = {Hex(0xC85A48), Hex(0x5A8FC0), Hex(0xC8A048), Hex(0x68A058), Hex(0x9468B0)};
    const Color colour = COLOURS[cell % ArrayLength(COLOURS)];
    const u32 corners = 3 + cell / ArrayLength(COLOURS);  // no two are alike
    b.FillCircle({11.5, 11.5}, 11, {OUTLINE, OUTLINE});
    b.FillCircle({11.5, 11.5}, 10, {colour, Hex(0x1A1E24)});
    b.StrokeCircle({11.5, 11.5}, 10, BRONZE_RIM, 1);
    const auto At = [&](u32 corner) -> Point {
        const f64 angle = 6.2831853 * corner / corners - 1.5707963;
        return {11.5 + 6 * std::cos(angle), 11.5 + 6 * std::sin(angle)};
    };
    for (u32 i = 0; i < corners; ++i) b.StrokeLine({At(i), At(i + 1)}, Hex(0xF4EBD0), 2);
}

}  // namespace

void ContentMake() { SpriteWrite(OB_ART_ICONS, Icon); }
