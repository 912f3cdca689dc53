// Compares line-of-sight queries with tests of each solid in world coordinates.
#include "engine/map/sight/sight.h"
#include "engine/model/collide/mdlcollide.h"
#include "propmaker.h"
#include "testlib/fuzz.h"
#include <cmath>
#include <optional>

constexpr u32 FIRST_MODEL = 700, MODELS = 6;

struct ModelSolids {
    TArray<u32> flags;
    TArray<u32> planeCounts;
    TArray<GrPlane> planes;
};

// Boxes with bevelled corners, one per type of solid.
static void WriteModels(TestRandom * random) {
    const auto randomBetween = [&](f32 low, f32 high) { return low + (high - low) * random->Unit(); };
    for (u32 i = 0; i < MODELS; ++i) {
        Figure figure = MakeEmptyFigure();
        for (u32 solid = 0; solid < 1 + i % 3; ++solid) {
            const Coord3f centre = {randomBetween(-30, 30), randomBetween(-30, 30), randomBetween(-60, 0)};
            const auto add = [&](Coord3f normal, f32 distance) {
                MathNormalize(&normal);
                figure.file.planes.Add({normal, -MathDot3(normal, centre) - distance});
            };
            for (const f32 side : {1.0f, -1.0f}) {
                add({side, 0, 0}, randomBetween(5, 40));
                add({0, side, 0}, randomBetween(5, 40));
                add({0, 0, side}, randomBetween(5, 60));
                add({side, side, 0.5f}, randomBetween(8, 50));
            }
            figure.file.solids.Add({(i + solid) % MDL_SOLID_TYPES, 8});
        }
        ModelFiles::Write(FIRST_MODEL + i, figure.Bytes());
    }
}

class SightTest : public ModelTest {
protected:
    SightTest() {
        WriteModels(&random);
        MapFileNames names;
        for (u32 i = 0; i < MODELS; ++i) names.Add(FIRST_MODEL + i);
        PropMaker maker;
        for (u16 i = 0; i < 400; ++i) {
            const bool isCrowd = i % 2;  // many props at the same position
            const f32 range = isCrowd ? 400 : 6000;
            maker.props.push_back(
                {static_cast<u16>(random.Below(MODELS)),
                 {range * (random.Unit() - 0.5f), range * (random.Unit() - 0.5f), -50 * random.Unit()},
                 {static_cast<u8>(random.Below(20)), static_cast<u8>(random.Below(20)),
                  static_cast<u8>(random.Below(256))},
                 static_cast<u8>(60 + random.Below(190)),
                 static_cast<u8>(i % 17 ? 0 : PROP_FLAG_SEE_THROUGH)});
            maker.ids.push_back({i, i});
        }
        const BloatedProps bloated = Bloat(maker.WriteStripped(), names);
        MapBloatState state;
        state.params.rect = MAP_RECT;
        state.props = PropsImport(MAP_RECT, MakeReader(bloated.bytes), names, MAP_FOR_BLOAT);
        PropsGetPlacements(state.props, &placements);
        const std::vector<u8> stripped = WriteToBytes([](TArray<u8> * out) {
            MsWrite(out, 0x53474854);
            MsWrite(out, 2);
            MsTagWrite(out, MS_TAG_END);
        });
        TArray<u8> output;
        EXPECT_TRUE(SightBloat(state, MakeReader(stripped), &output));
        file = {output.begin(), output.end()};
        for (PropPlacement & each : placements) {
            const HandleOwner<HFile> model = ModelOpenCollision(each.file);
            models.push_back({});
            EXPECT_TRUE(ModelReadSolids(model, &models.back().flags, &models.back().planeCounts,
                                        &models.back().planes));
        }
        PropsDestroy(state.props);
    }

    // In world coordinates, with double precision.
    std::optional<f64> Trace(const Coord3f & from, const Coord3f & to, u32 mask, f32 radius,
                             u32 state) const {
        std::optional<f64> nearest;
        for (u32 i = 0; i < placements.Count(); ++i) {
            const PropPlacement & each = placements[i];
            if (each.flags & PROP_FLAG_SEE_THROUGH) continue;
            f32 rows[3][4];
            ModelBuildTransform(each.position, each.forward, each.up, each.scale, rows);
            const GrPlane * plane = models[i].planes.Data();
            for (u32 solid = 0; solid < models[i].flags.Count(); ++solid) {
                const u32 flags = models[i].flags[solid];
                const GrPlane * end = plane + models[i].planeCounts[solid];
                f64 enter = -1, leave = 2;
                bool isInside = true;
                for (; plane < end; ++plane) {
                    const f64 s = f64(each.scale) * each.scale;
                    f64 n[3], d = f64(plane->d) * each.scale - radius, a = 0, b = 0;
                    const f64 point[3] = {each.position.x, each.position.y, each.position.z};
                    for (u32 k = 0; k < 3; ++k) {
                        n[k] = (f64(rows[k][0]) * plane->n.x + f64(rows[k][1]) * plane->n.y +
                                f64(rows[k][2]) * plane->n.z) *
                               each.scale / s;
                        d -= n[k] * point[k];
                    }
                    a = n[0] * from.x + n[1] * from.y + n[2] * from.z + d;
                    b = n[0] * to.x + n[1] * to.y + n[2] * to.z + d;
                    isInside &= a <= 0;
                    if (a > 0 && b > 0)
                        enter = 3;
                    else if (a > 0)
                        enter = std::max(enter, a / (a - b));
                    else if (b > 0)
                        leave = std::min(leave, a / (a - b));
                }
                const u32 states = flags & (MODEL_SOLID_WHEN_CLOSED | MODEL_SOLID_WHEN_OPEN);
                if (!(flags & mask) || (states && states != state)) continue;
                if (isInside && radius > 0) nearest = 0;
                if (!isInside && enter < leave && enter <= 1) nearest = std::min(nearest.value_or(1), enter);
            }
        }
        return nearest;
    }

    TestRandom random;
    std::vector<u8> file;
    TArray<PropPlacement> placements;
    std::vector<ModelSolids> models;
};

TEST_F(SightTest, FindsTheFirstSolidOnTheLine) {
    StSight * sight = SightLoad(MakeReader(file));
    ASSERT_TRUE(sight);
    u32 hits = 0;
    for (u32 i = 0; i < 1500; ++i) {
        const f32 range = i % 3 ? 500 : 6000, radius = i % 2 ? 0.0f : 12.0f;
        const auto randomPoint = [&] {
            return Coord3f{range * (random.Unit() - 0.5f), range * (random.Unit() - 0.5f),
                           -90 * random.Unit()};
        };
        const u32 state = i / 500;
        if (i % 500 == 0)
            for (u32 id = 0; id < 400; ++id) SightSetPlacementState(sight, id, state);
        const Coord3f from = randomPoint(),
                      to = i % 50 ? randomPoint() : Coord3f{from.x, from.y, from.z - 200};
        const u32 mask = i % 5 ? MODEL_SOLID_BLOCKS_SIGHT : MODEL_SOLID_BLOCKS_SHOTS;
        const std::optional<f64> expected = Trace(from, to, mask, radius, state);
        f32 fraction = 7;
        const bool isHit = SightQueryLine(sight, from, to, mask, &fraction, radius);
        if (expected && *expected > 0.999) continue;
        ASSERT_EQ(isHit, expected.has_value()) << i << " " << fraction << " " << expected.value_or(-1);
        ASSERT_NEAR(fraction, expected.value_or(1), 2e-3) << i;
        hits += isHit;
    }
    EXPECT_GT(hits, 250u);
    EXPECT_LT(hits, 1400u);
    SightDestroy(sight);
}

TEST_F(SightTest, EmptyMapBlocksNothing) {
    StSight * sight = SightCreate();
    f32 fraction = 7;
    EXPECT_FALSE(SightQueryLine(sight, {0, 0, 0}, {1, 1, 1}, 4, &fraction, 0));
    EXPECT_EQ(fraction, 7);
    SightSetPlacementState(sight, 1, 1);
    SightDestroy(sight);
    for (u32 bytes = 0; bytes < file.size(); bytes += bytes < 40 ? 1 : 997)
        EXPECT_FALSE(SightLoad({file.data(), bytes})) << bytes;
}

TEST_F(SightTest, DamagedFilesAreRejected) {
    u32 rejected = 0;
    for (u32 i = 0; i < 4000; ++i) {
        std::vector<u8> damaged = file;
        const u32 near = i % 2 ? 400 : static_cast<u32>(file.size());
        damaged[random.Below(near)] = static_cast<u8>(random.Below(256));
        StSight * sight = SightLoad(MakeReader(damaged));
        rejected += !sight;
        if (!sight) continue;
        f32 fraction;
        SightQueryLine(sight, {-3000, -3000, -20}, {3000, 3000, -30}, 12, &fraction, 5);
        SightDestroy(sight);
    }
    EXPECT_GT(rejected, 500u);
}
