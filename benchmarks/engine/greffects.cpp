/*
 * Measures two simulated effects, a particle cloud and a cloth, without drawing them. Each
 * benchmark first makes sure that there is an interactive property context, then builds its effect
 * up to the wanted size, and only then times repeated steps with MeasureBest. The fastest step is
 * turned into particles or constraint solutions per second. State carries over from one timed step
 * to the next, so the steps are kept short or repeatable enough for the load to stay comparable.
 */
#include "base/rtl/prop.h"
#include "bench.h"
#include "engine/gr/fx/grclothint.h"
#include "engine/gr/fx/grcloudint.h"
#include "engine/gr/tex/grtex2d.h"
#include <chrono>
#include <vector>

// Runs a fixed number of rounds, in contrast to a time limit, so the simulation advances equally
// far on any machine. Zero rounds would return 1e9.
static f64 MeasureBest(u32 rounds, const std::function<void()> & work) {  // seconds
    f64 best = 1e9;
    for (u32 i = 0; i < rounds; ++i) {
        const auto start = std::chrono::steady_clock::now();
        work();
        best = std::min(best, std::chrono::duration<f64>(std::chrono::steady_clock::now() - start).count());
    }
    return best;
}

// Moves, sorts and writes 16,000 particles, in at most 1 ms.
BENCH(Particles) {
    static constexpr f64 TARGET = 16000 / 1e-3;
    // An earlier benchmark may have set a context already, and then that one is kept.
    if (!PropIsInteractive()) PropContextSet(PropContextCreate(PROP_CONTEXT_INTERACTIVE));
    GrCloud cloud({0, 1, {}, {0, 0, -1}, 0.1f, {100, 100}, GR_CLOUD_QUAD_GEOMETRY});
    cloud.AddRef();
    cloud.AddEmitter({GR_CLOUD_SHAPE_BALL, 0.00625f, {0, 100}, {}, {0, 0}, {0, 0}, {0, 50}, {1, 1}});
    const u32 enable = 1;
    // Steps of a whole time unit with the emitter enabled fill the cloud. There is no limit on the
    // steps, so the emitter's rate and life times must allow 16000 particles to be alive at once.
    for (u32 i = 0; cloud.Particles().Count() < 16000; ++i) cloud.Update(1, 1, &enable);
    // The buffers are sized once, after filling. The vertex and index counts passed in the timed
    // rounds must therefore not exceed the counts at this point.
    std::vector<u8> vertices(cloud.GetVertexCount() * sizeof(GrEffectVertex));
    std::vector<u16> indices(cloud.GetIndexCount());
    const GrMatrix world = GrMatrixRayFrame({1, 2, 3}, {0, 0, 1}, {0, 1, 0});
    const u32 count = cloud.Particles().Count();
    const f64 seconds = MeasureBest(300, [&] {
        // 300 steps of 1e-4 advance the cloud by just 0.03, and no emitter states are passed, so
        // the number of particles read above remains a fair divisor.
        cloud.Update(1e-4f, 0, nullptr);
        GrDynasetOutput out = {cloud.GetVertexCount(),
                               vertices.data(),
                               GrEffectVertex::FVF,
                               cloud.GetIndexCount(),
                               indices.data(),
                               &world,
                               &world,
                               GR_MATERIAL_SORT_MASK,
                               false};
        cloud.OutputVertices(&out);
    });
    BenchReport("particles_per_second", count / seconds, TARGET, 1);
}

// Solves 500 cloth constraints in 15 passes, in at most 50 us.
BENCH(Cloth) {
    static constexpr u32 SIDE = 16, PASSES = 15;
    // 500 constraints times 15 passes in 50 us make 150 million solutions per second.
    static constexpr f64 TARGET = 500 * PASSES / 50e-6;
    if (!PropIsInteractive()) PropContextSet(PropContextCreate(PROP_CONTEXT_INTERACTIVE));
    std::vector<GrClothConstraint> constraints;
    std::vector<f32> vertices;
    for (u32 i = 0; i < SIDE * SIDE; ++i) {
        const u32 x = i % SIDE, y = i / SIDE;
        // Five floats per vertex: a position on a grid with a spacing of 1, then two zeros.
        for (const f32 value : {static_cast<f32>(x), -static_cast<f32>(y), 0.0f, 0.0f, 0.0f})
            vertices.push_back(value);
        // Links each vertex to its right and lower neighbours at their starting distance of 1.
        // Vertex 0 gets {0, 1} and {0, 16}, vertex 15 just {15, 31}, and the last vertex none.
        // That makes 2 * 16 * 15 = 480 constraints.
        if (x + 1 < SIDE) constraints.push_back({i, i + 1, 1});
        if (y + 1 < SIDE) constraints.push_back({i, i + SIDE, 1});
    }
    const u16 triangle[] = {0, 1, 2};
    const HGrCloth cloth = GrClothCreate(
        {1, SIDE * SIDE, vertices.data(), 3, triangle, SIDE, nullptr, 1, nullptr, 0, nullptr, 0});
    // The cloth's handle also serves as geometry, which lets a model be made of it. The simulation
    // takes that model as an argument.
    const HGrGeoset geometry = cloth;
    const HGrTexture texture = GrTextureCreateBlank(GR_FORMAT_ARGB8888, {4, 4}, 0, 0);
    const GrTexOp op = GR_TEXOP_LOAD;
    const HGrMaterial material = GrMaterialCreate(1, &texture, &op, nullptr, nullptr, nullptr, 0, 0);
    const HGrModel model = GrModelCreate(1, &geometry, &material, nullptr, nullptr);
    GrModelResetTransform(model);
    GrClothSetConstraints(cloth, 0, static_cast<u32>(constraints.size()), constraints.data());
    const f64 seconds =
        MeasureBest(2000, [&] { GrClothSimulate(cloth, 1.0f / 30, PASSES, model, 0, {1, -10, 3}, 1); });
    // Uses the real number of constraints, so the rate does not depend on the rounded 500 in the
    // target.
    BenchReport("cloth_constraints_per_second", static_cast<f64>(constraints.size()) * PASSES / seconds,
                TARGET, 1);
}
