// Icons for matches in observer mode.
#include "qv/ui/game/observe/obart.h"
#include "sandbox/builder/brush.h"
#include <cmath>

namespace {

void PaintMatchIcon(const Brush & brush, u32 cell) {
    constexpr Color COLORS[] = {Hex(0xC85A48), Hex(0x5A8FC0), Hex(0xC8A048), Hex(0x68A058), Hex(0x9468B0)};
    const Color color = COLORS[cell % ArrayLength(COLORS)];
    // each icon has its own combination of colour and shape
    const u32 cornerCount = 3 + cell / ArrayLength(COLORS);
    brush.FillCircle({11.5, 11.5}, 11, {OUTLINE, OUTLINE});
    brush.FillCircle({11.5, 11.5}, 10, {color, Hex(0x1A1E24)});
    brush.StrokeCircle({11.5, 11.5}, 10, BRONZE_RIM, 1);
    const auto cornerAt = [&](u32 corner) -> Point {
        const f64 angle = 6.2831853 * corner / cornerCount - 1.5707963;
        return {11.5 + 6 * std::cos(angle), 11.5 + 6 * std::sin(angle)};
    };
    for (u32 i = 0; i < cornerCount; ++i) brush.StrokeLine({cornerAt(i), cornerAt(i + 1)}, Hex(0xF4EBD0), 2);
}

}  // namespace

void ContentWriteAll() { SpriteWrite(OB_ART_ICONS, PaintMatchIcon); }
