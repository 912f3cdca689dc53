// What single places are built of: stairs and stands, huts on stilts, tents.
#include "sandbox/builder/model/modelfile.h"
#include "sandbox/builder/model/stuff.h"
#include "sandbox/content/things/files.h"
#include "sandbox/content/things/things.h"
#include <algorithm>

namespace {

void WriteStair(u32 file, const Paint & stone) {
    constexpr u32 STEPS = 8;
    constexpr f32 HALF = STAIR_LENGTH / 2, DEEP = STAIR_LENGTH / STEPS, HIGH = STAIR_RISE / STEPS;
    constexpr f32 SIDE = 17;  // half as wide as what holds the steps on both sides
    Solid stair;
    for (u32 i = 0; i < STEPS; ++i) {
        const f32 edge = HALF - DEEP * static_cast<f32>(i),
                  top = HIGH * (static_cast<f32>(i) + 1.1f - STEPS / 2.0f);
        stair.Add(FormBox(At(0, (edge - HALF) / 2, top - 12), {STAIR_HALF + 1, (edge + HALF) / 2, 12}, 0.4f));
    }
    const f32 pitch = std::atan2(STAIR_RISE, STAIR_LENGTH);
    for (const f32 side : {1.0f, -1.0f})
        stair.Add(FormBox(At(side * (STAIR_HALF + SIDE), 0, -12), {SIDE, 2 * HALF, 30}, 0.5f, {pitch, 0, 0}));
    for (const f32 end : {1.0f, -1.0f}) stair.Keep(FormPlane(At(0, end * HALF, 0), {0, end, 0}));
    const Painter paint = [=](const Spot & s) {
        if (std::fabs(s.at.x) > STAIR_HALF + 1) return Coat{Masonry(s, stone, 19)};
        const f32 slab = std::fabs(std::remainder(s.at.x + 13 * std::floor(s.at.y / DEEP), 32.0f));
        return Coat{stone * ((0.85f + 0.35f * Grain(s.at * 0.22f)) * (s.normal.y > 0.5f ? 0.78f : 1.1f) *
                             (0.6f + 0.4f * Smooth(0.2f, 1.2f, slab)))};  // no moss where people walk
    };
    ModelFile model(file, {{MDL_NONE, {}}});
    model.AddSkin(Carve(stair, {{-2, -HALF - 2, -60}, {STAIR_HALF + 2 * SIDE + 2, HALF + 2, 75}},
                        {1.7f, 80, 256, 256, true, paint}),
                  FINISH_PLAIN);
    model.AddView(STAIR_HALF, STAIR_RISE);
    model.Write();
}

}  // namespace

void PlacesWrite() { WriteStair(PROP_STAIR, STONE), WriteStair(PROP_STAIR_GOLD, SANDSTONE); }
