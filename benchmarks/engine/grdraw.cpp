/*
 * Measures the processor's side of drawing: submitting many submodels, looking up ids, culling
 * bounds and moving the bounds of bones. The back end answers every request with success and draws
 * nothing, so no graphics work is in the times. One BenchWorld, built at the first call of
 * GetWorld, is shared by the benchmarks that need a device, camera or materials, and its setup
 * stays outside their timed parts. Drawing and look-ups are judged against a reference, while the
 * bounds are judged by a fixed rate per second.
 */
#include "base/rtl/prop.h"
#include "bench.h"
#include "engine/gr/core/grdevint.h"
#include "engine/gr/model/grgeo.h"
#include "engine/gr/model/grmodelint.h"
#include "engine/gr/tex/grtex2d.h"
#include "engine/gr/view/grtrans.h"
#include <algorithm>
#include <chrono>
#include <mutex>
#include <vector>

// A device that draws nothing, a camera, and models in its view.
struct BenchWorld {
    static constexpr u32 MATERIALS = 40;

    // The order matters: the property context and the back end are in place before the device is
    // created, and the device exists before transforms, geometry and materials are made on it.
    BenchWorld() {
        PropContextSet(PropContextCreate(PROP_CONTEXT_INTERACTIVE));
        DdiSetBackEnd([](u32, u32, const void *) { return DDI_OK; });
        GrDeviceCreate(GR_INTERFACE_DX9);
        GrTransformPerspective(GR_TRANSFORM_CAMERA, 1.2f, 48000, 1.6f, GR_PERSPECTIVE_DIAGONAL);
        GrTransformLookAt(GR_TRANSFORM_VIEW, {0, 0, 0}, {0, 0, 1}, {0, 1, 0});
        const Coord3f corners[] = {{0, 0, 0}, {10, 0, 0}, {10, 10, 0}, {0, 10, 0}};
        const u16 indices[] = {0, 1, 2, 0, 2, 3};
        // One square of two triangles serves all submodels, so draws differ by material and
        // transform and not by geometry.
        m_geoset = GrGeosetCreate({4, GR_FVF_POSITION, corners, 6, indices});
        for (u32 i = 0; i < MATERIALS; ++i) {
            const HGrTexture texture = GrTextureCreateBlank(GR_FORMAT_ARGB8888, {4, 4}, 0, 0);
            // Every fourth material blends and every third has no fog, so the draws have a mix of
            // states to be sorted. Material 0 has both properties, material 1 has neither.
            const GrTexOp op = i % 4 ? GR_TEXOP_LOAD : GR_TEXOP_BLEND_ALPHA;
            m_materials[i] = GrMaterialCreate(1, &texture, &op, nullptr, nullptr, nullptr,
                                              i % 3 ? 0 : GR_MATERIAL_NO_FOG, 0);
        }
    }

    // Ten submodels per model, spread over the view.
    std::vector<HGrModel> CreateModels(u32 count) {
        static constexpr u32 PARTS = 10;
        std::vector<HGrModel> models;
        for (u32 i = 0; i < count / PARTS; ++i) {
            HGrGeoset geosets[PARTS];
            HGrMaterial materials[PARTS];
            for (u32 part = 0; part < PARTS; ++part) {
                geosets[part] = m_geoset;
                // 13 and 40 share no factor, so the ten parts of a model get ten different
                // materials. Model 0 uses 0, 13, 26, 39, 12 and so on, and model 1 starts at 7.
                materials[part] = m_materials[(i * 7 + part * 13) % MATERIALS];
            }
            models.push_back(GrModelCreate(PARTS, geosets, materials, nullptr, nullptr));
            // Starts from the identity so that the translation of the model before is not added to
            // this one.
            GrTransformIdentity(GR_TRANSFORM_MODEL);
            // Scatters the depths between 100 and 40099, so that the order of creation is not the
            // order of depth. Model 1 lies at 8019, model 5 at 39695 and model 6 at 7614.
            GrTransformTranslate(GR_TRANSFORM_MODEL, {0, 0, 100 + static_cast<f32>(i * 7919 % 40000)});
            GrModelSetTransform(models.back());
            GrModelCaptureTransform(models.back());
        }
        return models;
    }

private:
    HGrGeoset m_geoset;
    HGrMaterial m_materials[MATERIALS];
};

static BenchWorld & GetWorld() {
    // Built on first use, so whichever benchmark comes first pays for it and the later ones find
    // the same device.
    static BenchWorld world;
    return world;
}

BENCH(DrawModels) {
    static constexpr u32 COUNT = 10000;
    const std::vector<HGrModel> models = GetWorld().CreateModels(COUNT);
    std::vector<std::pair<u64, u64>> keys(COUNT), sorted;
    u64 state = 1;
    for (auto & key : keys) {
        // The multiplication wraps at 64 bits, which is defined for unsigned integers, and gives
        // the same scattered keys in every run.
        state = state * 0x5851F42D4C957F2D + 1;
        key = {state, state >> 32};
    }
    // Collects, culls, sorts and writes the draws, in at most twice the time of sorting as many keys.
    BenchCompare(
        "draw_10000_submodels", 0.5,
        [&] {
            GrDeviceDrawModels(nullptr, static_cast<u32>(models.size()), models.data(), 0);
            // Ending the sub-frame belongs to the timed work, along with handing over the models.
            GrDeviceEndSubFrame(nullptr);
        },
        [&] {
            // Sorts a new copy each round, since sorting the result of the last round would mean
            // sorting keys already in order.
            sorted = keys;
            std::sort(sorted.begin(), sorted.end());
            DoNotOptimize(sorted[0]);
        });
}

BENCH(IdLookUps) {
    static constexpr u32 COUNT = 1000;
    // Called for its side effect: the current transform state must exist before its id can be
    // read.
    GetWorld();
    std::mutex lock;
    const u32 state = GrTransformCurrentState()->Id();
    BenchCompare(
        "id_look_ups_1000", 2.7,
        [&] {
            for (u32 i = 0; i < COUNT; ++i) DoNotOptimize(IdMgrGet(DDI_ID_TRANSFORM_STATE, state));
        },
        [&] {
            for (u32 i = 0; i < COUNT; ++i) {
                // The reference takes and releases a mutex that no other thread wants. At a target
                // of 2.7, a look-up may cost about 0.37 of that.
                const std::lock_guard guard(lock);
                DoNotOptimize(state);
            }
        });
}

static constexpr f64 TARGET_BOUNDS_PER_SECOND = 50e6;

// Reports bounds per second. `work` processes `count` of them.
static void ReportBounds(const char * name, u32 count, const std::function<void()> & work) {
    f64 best = 0;
    for (u32 round = 0; round < 300; ++round) {
        const auto start = std::chrono::steady_clock::now();
        work();
        const std::chrono::duration<f64> spent = std::chrono::steady_clock::now() - start;
        // Keeps the highest rate, which is the same as keeping the shortest round.
        best = std::max(best, count / spent.count());
    }
    BenchReport(name, best, TARGET_BOUNDS_PER_SECOND, 1);
}

BENCH(Culling) {
    static constexpr u32 COUNT = 10000;
    GetWorld();
    std::vector<GrBound> bounds;
    for (u32 i = 0; i < COUNT; ++i) {
        // Spreads boxes over x from -30000 to 29999 and z from 0 to 49999, so that some lie in
        // view and others beside it. Box 1 starts at x = -22081 and z = 4729, far to the side of a
        // camera that looks along z.
        const f32 x = static_cast<f32>(i * 7919 % 60000) - 30000, z = static_cast<f32>(i * 104729 % 50000);
        bounds.push_back(GrBoundFromBox({x, 0, z}, {x + 100, 100, z + 100}));
    }
    const GrFrustum frustum = GrTransformCurrentState()->Frustum();
    ReportBounds("bounds_culled_per_second", COUNT, [&] {
        for (const GrBound & bound : bounds) {
            f32 depth;
            DoNotOptimize(GrBoundCull(bound, frustum, &depth));
        }
    });
}

// Updates matrix and bounds of 200 moving bones.
BENCH(Bones) {
    static constexpr u32 BONES = 200;
    // The layout has to match the format given to GrGeosetCreate: the position first, then the
    // group.
    struct Vertex {
        Coord3f position;
        u32 group;
    };
    std::vector<Vertex> vertices;
    // Each group holds one bone, and group i refers to bone i. Each bone has three vertices of its
    // own, so its bounds come from these alone.
    std::vector<u32> counts(BONES, 1), bones;
    for (u32 i = 0; i < BONES; ++i) {
        bones.push_back(i);
        for (u32 corner = 0; corner < 3; ++corner) vertices.push_back({{static_cast<f32>(corner), 1, 1}, i});
    }
    const u16 indices[] = {0, 1, 2};
    // The single triangle uses the vertices of bone 0. The vertices of the other bones are in the
    // geoset without being part of a triangle.
    const HGrGeoset geoset = GrGeosetCreate({BONES * 3, GR_FVF_POSITION | GR_FVF_GROUP, vertices.data(), 3,
                                             indices, BONES, counts.data(), BONES, bones.data()});
    GrCombiner combiner;
    const GrMatrix transform = GrMatrixRayFrame({1, 2, 3}, {0, 0, 1}, {0, 1, 0});
    combiner.Clear();
    combiner.AddGeoset(*GrIdDeref<GrGeoset>(geoset));
    // Gives every bone a transform before the first Update.
    for (u32 i = 0; i < BONES; ++i) combiner.SetTransform(i, transform, 0);
    ReportBounds("bounds_moved_per_second", BONES, [&] {
        combiner.SetTransform(0, transform, 0);
        combiner.Update([](u32, const GrBound & bound) { DoNotOptimize(bound); });
    });
    HandleClose(geoset);
}
