// The overhead of the device back end, measured on a device that does nothing.
#include "../../tests/engine/gr/dx9/fakecore.cpp"  // a core that serves the back end
#include "bench.h"
#include "engine/gr/dx9/dx9context.h"
#include "host/system/clock.h"
#include "testlib/devicerecord.h"
#include <algorithm>
#include <cstdlib>
#include <malloc.h>
#include <unordered_map>

const u32 DRAWS = 5000;
const f64 DRAW_BUDGET = 200;  // ns per draw

// A started core with the textures, shaders and geometry that the benchmarks below share.
// Recording begins before the core starts and ends after it stops, so the core runs on the
// recording device throughout.
struct BenchScene {
    FakeCore core;
    Commands commands;
    DxDeviceContext * context = nullptr;
    u32 quad = 0, unlit = 0, lit = 0, collage = 0;

    BenchScene() {
        DeviceRecordStart();
        DeviceRecordKeep(false, false);
        core.Start(640, 480);
        HWindow window = nullptr;
        // The command stores the window through this pointer when it is executed, so window must
        // live until then. The back end's context is the data attached to that window.
        commands.Add<DdiCmdGetWindow>()->window = &window;
        core.Execute(&commands);
        context = static_cast<DxDeviceContext *>(HostWindowGetData(window));
        collage = core.AddCollage({core.AddTexture({64, 64}, GR_FORMAT_ARGB8888, 7)});
        unlit = core.AddShader({FakePlainPass()});
        // Two passes: the second loads its texture and adds its result to the first. Each draw
        // with this shader therefore counts twice in Dx9Draws.
        lit = core.AddShader({FakePlainPass(GR_TEXOP_MODULATE), FakePlainPass(GR_TEXOP_LOAD, GR_TEXOP_ADD)},
                             GR_SHADER_CULL_CCW | GR_SHADER_LIT);
        quad = core.AddQuad(-1, -1, 1, 1, 0.5f);
        core.models.resize(DRAWS);
        // Each model gets its own offset, so consecutive draws with different models never share a
        // transform.
        for (u32 i = 0; i < DRAWS; i++) core.models[i].groups[0].m[0][3] = static_cast<f32>(i);
    }
    ~BenchScene() {
        core.Stop();
        DeviceRecordStop();
    }

    // Draws a frame with one batch. With several models, each draw has another transform.
    void BuildFrame(Commands * frame, u32 shader, u32 flags, bool usesSeveralModels) {
        FakeBatch batch(frame);
        batch.Collage(collage);
        batch.Shader(shader, flags);
        for (u32 i = 0; i < DRAWS; i++) batch.Draw(quad, usesSeveralModels ? i : 0);
        batch.Finish();
        frame->Add<DdiCmdEndFrame>();
    }
};

// Returns the fastest of many calls, in nanoseconds.
static f64 MeasureNs(const std::function<void()> & proc) {
    f64 best = 1e9;
    for (f64 spent = 0; spent < BenchMaxSeconds();) {
        const u64 start = HostCounter();
        proc();
        // A counter tick is taken as a nanosecond, which requires a HOST_COUNTER_FREQUENCY of 1e9.
        const f64 elapsedNs = static_cast<f64>(HostCounter() - start);
        best = std::min(best, elapsedNs);
        spent += elapsedNs / HOST_COUNTER_FREQUENCY;
    }
    return best;
}

BENCH(Dx9Draws) {
    BenchScene scene;
    // Builds the commands once, then times only their execution. If 5000 draws take 1 ms, that is
    // 200 ns per draw and a ratio of 1; at 100 ns the ratio is 2.
    auto reportFrame = [&](const char * name, u32 shader, u32 flags, bool usesSeveralModels, u32 drawCount) {
        Commands records;
        scene.BuildFrame(&records, shader, flags, usesSeveralModels);
        const f64 elapsedNs =
            MeasureNs([&] { Dx9DdiExecute(0, records.Bytes(), records.Data()); }) / drawCount;
        BenchReport(name, DRAW_BUDGET / elapsedNs, 1, 1);
    };
    reportFrame("dx9_draw_unchanged_per_200ns", scene.unlit, GR_SHADER_CULL_NONE, false, DRAWS);
    reportFrame("dx9_draw_new_transform_per_200ns", scene.unlit, GR_SHADER_CULL_NONE, true, DRAWS);
    reportFrame("dx9_draw_two_passes_per_200ns", scene.lit, GR_SHADER_CULL_CCW | GR_SHADER_LIT, true,
                DRAWS * 2);
}

// Alternates between passes, and counts device calls. Reference: setting each state in each pass.
BENCH(Dx9StateCalls) {
    BenchScene scene;
    const u32 passes = 64;
    u32 callCount = 0;
    for (u32 i = 0; i < passes; i++) {
        bool last = false;
        // Clears the record before each pass, so that the count below covers this pass alone.
        DeviceRecordClear();
        ShaderBeginPass(scene.context, i % 2 ? scene.unlit : scene.lit, 0, &last);
        // The first two passes are left out, because they meet each shader for the first time. The
        // other 62 show the cost of switching.
        if (i > 1) callCount += DeviceRecordCount();
    }
    DeviceRecordClear();
    ShaderStateReset(scene.context);
    // A reset covers all stages, so its calls are divided by their number and multiplied by two.
    // If 8 stages took 400 calls, 62 passes would count 400 / 8 * 2 * 62 = 6200.
    const u32 referenceCallCount =
        DeviceRecordCount() / DX_DEVICE_STAGES * 2 * (passes - 2);  // the two stages in use
    // At least 1, so that the ratio stays finite if the passes make no calls at all.
    BenchReport("dx9_state_calls_saved", referenceCallCount, std::max(callCount, 1u), 3);
}

BENCH(Dx9Buffers) {
    BenchScene scene;
    const u32 count = 200;
    static void * s_blocks[count];
    mallopt(M_TRIM_THRESHOLD, 64 << 20);  // the heap keeps its pages
    BenchCompare(
        "dx9_buffer_allocate_200", 2,
        [&] {
            // Vertices of 24 bytes, 30 to 229 of them, give blocks of 720 to 5496 bytes. The
            // reference requests the same sizes.
            for (u32 i = 0; i < count; i++)
                DoNotOptimize(BufferAllocate(scene.context, D3DFVF_XYZ, 24, 30 + i, DX_DYNAMIC));
            BufferEndFrame(scene.context);
        },
        [&] {
            // All blocks are held until the second loop. Freed at once, they would let malloc
            // return the same memory again and again.
            for (u32 i = 0; i < count; i++) DoNotOptimize(s_blocks[i] = std::malloc(24 * (30 + i)));
            for (void * block : s_blocks) std::free(block);
        });
}

// An element of the reference's sort, which moves the indices along with their key.
struct SortTriangle {
    f32 key;
    u16 indices[3];
};

// Depths change in each call, since the CPU's branch prediction would favour the reference.
BENCH(Dx9TriangleSort) {
    for (const u32 triangles : {1000u, 20000u}) {
        const u32 vertices = 20000, scenes = 64;
        std::vector<u16> indices(triangles * 3), work;
        std::vector<f32> depths(vertices * 2);
        std::vector<SortTriangle> reference(triangles);
        u32 callIndex = 0;
        // Each call starts 312 values further on, and wraps after 64 calls. The last window starts
        // at 63 * 312 = 19656 and ends at 39656, within the 40000 depths.
        auto nextDepths = [&] { return &depths[++callIndex % scenes * (vertices / scenes)]; };
        for (u32 i = 0; i < indices.size(); i++) indices[i] = static_cast<u16>(HashU32(i) % vertices);
        // The shift leaves 24 bits, which an f32 holds exactly.
        for (u32 i = 0; i < depths.size(); i++) depths[i] = static_cast<f32>(HashU32(i) >> 8);
        auto ours = [&] {
            // The sort works in place, so each call needs a fresh copy of the unsorted indices.
            // Copying counts as our time.
            work = indices;
            BufferSortTriangles(0x40000, triangles * 3, work.data(), nextDepths());
        };
        auto sortReference = [&] {
            const f32 * depth = nextDepths();
            for (u32 i = 0; i < triangles; i++) {
                const u16 * t = &indices[i * 3];
                // The sum orders triangles just as the average depth would, without a division.
                reference[i] = {depth[t[0]] + depth[t[1]] + depth[t[2]], {t[0], t[1], t[2]}};
            }
            // The largest depth comes first.
            std::sort(reference.begin(), reference.end(),
                      [](const SortTriangle & a, const SortTriangle & b) { return a.key > b.key; });
            work.clear();
            for (const SortTriangle & t : reference) work.insert(work.end(), t.indices, t.indices + 3);
        };
        BenchCompare(triangles == 1000 ? "dx9_triangle_sort_1000" : "dx9_triangle_sort_20000", 2.5, ours,
                     sortReference);
    }
}

// The state that a vertex shader depends on, as key of an ordinary map.
struct FullKey {
    u32 keyWord, format, count;
    u32 coords[SHADER_MAX_STAGES];
    // Compares the whole array, also past count, while the hash stops at count. Unused entries
    // must therefore be equal, which the zeroed initializer below ensures.
    bool operator==(const FullKey &) const = default;
};
struct FullKeyHasher {
    usize operator()(const FullKey & key) const {
        usize hash = key.keyWord ^ key.format;
        for (u32 i = 0; i < key.count; i++) hash ^= key.coords[i];
        return hash;
    }
};

BENCH(Dx9ShaderLookup) {
    BenchScene scene;
    DxShaderCache * cache = scene.context->shaders.cache;
    std::unordered_map<FullKey, const DxVertexShader *, FullKeyHasher> reference;
    std::vector<DxVertexKey> keys;
    std::vector<FullKey> fullKeys;
    for (u32 i = 0; i < 200; i++) {
        // The first three arguments repeat after 4 * 4 * 3 = 48 keys, then the number of texture
        // coordinates rises by one, so all 200 keys differ. For i = 50 they are 2, 0 and 0, with
        // two coordinate sets.
        FullKey fullKey = {VsKeyWord(i % 4, i / 4 % 4, i / 16 % 3, VS_FEATURE_COLOR),
                           D3DFVF_XYZ | D3DFVF_NORMAL | (1 + i / 48) << D3DFVF_TEXCOUNT_SHIFT,
                           1,
                           {}};
        DxVertexKey key;
        key.keyWord = fullKey.keyWord;
        key.format = fullKey.format;
        key.coords = cache->InternCoords(fullKey.count, fullKey.coords);
        keys.push_back(key);
        fullKeys.push_back(fullKey);
        // Requests each shader once before timing, so that generating it is not part of the
        // comparison.
        reference[fullKey] = cache->GetVertexShader(key, 67);
    }
    BenchCompare(
        "dx9_shader_lookup_200", 2,
        [&] {
            for (const DxVertexKey & key : keys) DoNotOptimize(cache->GetVertexShader(key, 67));
        },
        [&] {
            // The result of find needs no check, since the loop above has inserted each of these
            // keys.
            for (const FullKey & key : fullKeys) DoNotOptimize(reference.find(key)->second);
        });
}
