// Icons for the music plug-in's state. Their order: playing, failed, unused, ready.
#include "sandbox/builder/brush.h"

void ContentMake() {
    ArtWrite(SkinCells(153578, {128, 128}, {64, 64}, 4), [](const Brush & b, u32 cell) {
        constexpr Paint COLORS[] = {GREEN, RED, BLUE, ORANGE};
        b.Disc({32, 32}, 26, {COLORS[cell], BODY});
        b.Ring({32, 32}, 27, BRONZE_RIM, 2);
        b.Disc({26, 42}, 6, INK);
        b.Fill({30, 16, 3, 26}, INK);
        b.Shape({{33, 16}, {44, 22}, {44, 30}, {33, 24}}, INK);
    });
}
