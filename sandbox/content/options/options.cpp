// Icons for the state of the music plug-in: playing, failed, unused, ready.
#include "sandbox/builder/brush.h"

void ContentWriteAll() {
    constexpr u32 MUSIC_STATES_FILE = 153578;
    SpriteWrite(SkinCells(MUSIC_STATES_FILE, {128, 128}, {64, 64}, 4),
                [](const Brush & brush, u32 cell) {  // a note
                    constexpr Color COLORS[] = {GREEN, RED, BLUE, ORANGE};
                    brush.FillCircle({32, 32}, 26, {COLORS[cell], WINDOW_FILL});
                    brush.StrokeCircle({32, 32}, 27, BRONZE_RIM, 2);
                    brush.FillCircle({26, 42}, 6, ICON_GOLD);
                    brush.FillRect({30, 16, 3, 26}, ICON_GOLD);
                    brush.FillPolygon({{33, 16}, {44, 22}, {44, 30}, {33, 24}}, ICON_GOLD);
                });
}
