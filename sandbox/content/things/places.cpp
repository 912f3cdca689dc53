// What single places are built of: stairs and stands, huts on stilts, tents.
#include "sandbox/builder/model/modelfile.h"
#include "sandbox/builder/model/stuff.h"
#include "sandbox/content/things/files.h"
#include "sandbox/content/things/things.h"
#include <algorithm>

namespace {

// A roof or a tent: its ridge lies along y.
Form Ridge(f32 half, f32 halfLength, f32 low, f32 high) {
    // The form is where three distances are all negative: to the slopes, the two ends and the
    // bottom. z points down, so up is the height above low. The slope's term is 0 at x = half, up
    // = 0 and at x = 0, up = rise; dividing by slant makes it a true distance. The radius at the
    // end is generous, but must reach the farthest corner from the middle.
    const f32 rise = high - low, slant = std::hypot(half, rise);
    return {[=](const Coord3f & p) {
                const f32 up = -p.z - low;
                return std::max({(std::fabs(p.x) * rise + up * half - half * rise) / slant,
                                 std::fabs(p.y) - halfLength, -up});
            },
            At(0, 0, (low + high) / 2), half + halfLength + rise};
}

void WriteStair(u32 file, const Paint & stone) {
    constexpr u32 STEPS = 8;
    constexpr f32 HALF = STAIR_LENGTH / 2, DEEP = STAIR_LENGTH / STEPS, HIGH = STAIR_RISE / STEPS;
    constexpr f32 SIDE = 17;  // half as wide as what holds the steps on both sides
    Solid stair;
    for (u32 i = 0; i < STEPS; ++i) {
        // Each box runs from the back, y = -HALF, to its own front edge, so higher steps are
        // shorter. Step 0 reaches HALF, step 7 ends one DEEP from the back.
        const f32 edge = HALF - DEEP * static_cast<f32>(i),
                  top = HIGH * (static_cast<f32>(i) + 1.1f - STEPS / 2.0f);
        // One unit wider than the walkway, so that steps sink into the side pieces and leave no
        // gap.
        stair.Add(FormBox(At(0, (edge - HALF) / 2, top - 12), {STAIR_HALF + 1, (edge + HALF) / 2, 12}, 0.4f));
    }
    const f32 pitch = std::atan2(STAIR_RISE, STAIR_LENGTH);
    // The sides lean with the stair and are far longer than it, so that their tilted ends lie
    // beyond the planes below, which cut them upright.
    for (const f32 side : {1.0f, -1.0f})
        stair.Add(FormBox(At(side * (STAIR_HALF + SIDE), 0, -12), {SIDE, 2 * HALF, 30}, 0.5f, {pitch, 0, 0}));
    for (const f32 end : {1.0f, -1.0f}) stair.Keep(FormPlane(At(0, end * HALF, 0), {0, end, 0}));
    const Painter paint = [=](const Spot & s) {
        if (std::fabs(s.at.x) > STAIR_HALF + 1) return Coat{Masonry(s, stone, 19)};
        // Joints lie 32 apart and shift by 13 from step to step, so they don't line up. Front
        // edges are multiples of DEEP, thus floor changes exactly where a step does.
        const f32 slab = std::fabs(std::remainder(s.at.x + 13 * std::floor(s.at.y / DEEP), 32.0f));
        // Faces toward +y are the risers, darker than the treads.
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

void WriteTent() {
    constexpr f32 HALF = 54, D = 62, HIGH = 92, CLOTH = 4;
    Solid tent;
    tent.Add(Ridge(HALF, D, -8, HIGH));
    // The hollow starts at -20, below the outer form's -8, which leaves the tent open at the
    // bottom.
    tent.Cut(Ridge(HALF - CLOTH, D - CLOTH, -20, HIGH - CLOTH));
    // The plane limits the cut to y > 0, so one end gets a door and the other stays closed.
    tent.Cut(FormBoth(Ridge(24, D + 9, -20, HIGH - 18), FormPlane({}, {0, -1, 0})));  // its door
    tent.Add(FormCone(At(0, D + 3, -8), At(0, D + 3, HIGH + 9), 2, 1.6f));
    tent.Add(FormCone(At(0, -D - 3, -8), At(0, -D - 3, HIGH + 9), 2, 1.6f));
    tent.Add(
        FormLoft(At(26, -46, 5), At(26, 36, 5), VEC_UP, {{0, 17, 5, 5}, {82, 17, 4, 4}}, 0.2f));  // a bed
    const Painter paint = [](const Spot & s) {
        const f32 h = -s.at.z;
        // Cloth ends at 62 and the poles stand at 65, so y alone tells them apart.
        if (std::fabs(s.at.y) > D + 0.6f) return Coat{Wood(s, WOOD, VEC_UP)};
        if (h < 12 && s.at.x > 8 && std::fabs(s.at.y) < D - 8) return Coat{Cloth(s, {0.36f, 0.22f, 0.16f})};
        const f32 seam = std::fabs(std::remainder(s.at.y, 31.0f)), worn = 0.84f + 0.26f * Grain(s.at * 0.07f);
        const Paint canvas = Mix(Paint{0.70f, 0.61f, 0.44f}, {0.36f, 0.40f, 0.26f}, Band(h, 16, 27, 1));
        return Coat{Cloth(s, canvas) *
                    (worn * (seam < 0.9f ? 0.7f : 1.0f) * (0.7f + 0.3f * Smooth(-4, 12, h)))};
    };
    ModelFile model(PROP_TENT, {{MDL_NONE, {}}});
    model.AddSkin(Carve(tent, {{-HALF - 8, -D - 8, -HIGH - 12}, {HALF + 8, D + 8, 12}},
                        {2, 240, 256, 256, false, paint}),
                  FINISH_PLAIN);
    // Eight units beyond the cloth, which takes in the poles too.
    model.AddObstacle({{-HALF - 8, -D - 8}, {HALF + 8, -D - 8}, {HALF + 8, D + 8}, {-HALF - 8, D + 8}});
    model.file.radii.Add({0, 90});
    model.AddView(HALF, HIGH);
    model.AddBlock(At(0, 0, 30), {HALF - 12, D, 30});
    model.Write();
}

}  // namespace

// Both stairs have the same shape and differ in stone and file.
void PlacesWrite() { WriteStair(PROP_STAIR, STONE), WriteStair(PROP_STAIR_GOLD, SANDSTONE), WriteTent(); }
