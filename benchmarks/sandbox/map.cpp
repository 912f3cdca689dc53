// Frames of the explorable map with all props and plants, and line-of-sight queries.
#include "base/rtl/owner.h"
#include "base/services/riff.h"
#include "bench.h"
#include "benchmarks/sandbox/benchcontent.h"
#include "engine/gr/core/grdev.h"
#include "engine/gr/core/grqueue.h"
#include "engine/gr/view/grtrans.h"
#include "engine/map/mapfile.h"
#include "engine/map/sight/sightint.h"
#include "sandbox/content/maps/files.h"
#include <algorithm>
#include <chrono>
#include <cmath>

namespace {
// Holds the bloated map data for both benchmarks. The content member is constructed before the
// constructor's body runs, so the default archive is already open when the map file is looked up.
class Wilds {
public:
    Wilds() {
        char16_t path[FILE_ID_MAX_PATH];
        FileIdToPath(MAP_WILDS, path);
        const HFile file = FileOpen(path, FILE_OPEN_READ);
        u32 bytes;
        const void * data = FileLock(file, &bytes);
        MapProgress progress;
        MapDataBloat(path, bytes, data, &progress, &bloated);
        // The lock is held until here because the bloating reads straight from the locked data.
        FileUnlock(file, data);
        HandleClose(file);
    }
    TArray<u8> bloated;

private:
    const BenchContent m_content;
};
}  // namespace

BENCH(WildFrames) {  // the camera follows the road; nothing is drawn
    constexpr f64 FRAME = 0.016;
    constexpr u32 FRAMES = 3000;
    // Accepts every command and does nothing with it. It is in place before the device is created.
    DdiSetBackEnd([](u32, u32, const void *) { return DDI_OK; });
    const Wilds wilds;
    GrDeviceCreate(GR_INTERFACE_DX9);
    GrTransformPerspective(GR_TRANSFORM_CAMERA, 1.2f, 48000, 1.6f, GR_PERSPECTIVE_DIAGONAL);
    MapProgress progress;
    MapRecord * map = MapDataLoad(u"x", wilds.bloated.Count(), wilds.bloated.Data(), &progress);
    // The map becomes a property of the context that the content in wilds has set, so wilds must
    // already exist.
    PropSet(PROP_MAP, reinterpret_cast<uptr>(map));
    f64 seconds = 0;
    Coord3f direction;
    for (u32 i = 0; i < FRAMES; ++i) {
        // 4.8 units per frame of 0.016 s are 300 units per second. From y = -9000 the target gets
        // to about 5395 in 3000 frames, while the sine moves it up to 210 units to either side.
        const f32 run = 4.8f * static_cast<f32>(i), turn = 0.3f * std::sin(static_cast<f32>(i) / 200);
        // The eye follows 700 units behind and 300 higher. Up is negative z, so -600 lies above
        // -300.
        const Coord3f target = {700 * turn, -9000 + run, -300},
                      eye = {target.x - 300 * turn, target.y - 700, -600};
        // Made anew for each frame, outside the measured time, as is the camera's transform.
        TArray<HGrModel> models;
        GrTransformIdentity(GR_TRANSFORM_VIEW);
        GrTransformLookAt(GR_TRANSFORM_VIEW, eye, target, {0, 0, -1});
        const auto start = std::chrono::steady_clock::now();
        MapUpdate(static_cast<f32>(FRAME), eye, target, {0, 0, -1}, &direction);
        MapRender(static_cast<f32>(FRAME), &models, nullptr, nullptr, nullptr);
        seconds += std::chrono::duration<f64>(std::chrono::steady_clock::now() - start).count();
    }
    // The target is an eighth of a frame, 2 ms, or 500 frames per second.
    BenchReport("wilds_frames_of_frame/8", FRAMES / seconds, 8 / FRAME, 1);
}

// The same props in a flat list, as reference for the tree.
static TArray<u8> MakeFlatList(MsReader sight) {
    // Rewrites the sight chunk with a single node that lists every placement, so a query finds no
    // tree to narrow its search. Placements and models are copied unchanged.
    TArray<u8> flat;
    MsReader nodes, placements, models;
    // The two leading numbers are taken over as they are, in the same order.
    MsWrite(&flat, sight.Get<u32>());
    MsWrite(&flat, sight.Get<u32>());
    // The old nodes are read only to move the reader past them.
    MsChunkRead(&sight, SIGHT_CHUNK_NODES, &nodes);
    MsChunkRead(&sight, SIGHT_CHUNK_PLACEMENTS, &placements);
    MsChunkRead(&sight, SIGHT_CHUNK_MODELS, &models);
    const u32 count = placements.RemainingBytes() / sizeof(SightPlacement),
              position = MsChunkWriteBegin(&flat, SIGHT_CHUNK_NODES);
    // The header is followed by the index of each placement. With three placements these are 0, 1
    // and 2.
    MsWrite(&flat, SightNodeHeader{{0, 0}, 0, count});
    for (u32 i = 0; i < count; ++i) MsWrite(&flat, i);
    MsChunkWriteEnd(&flat, position);
    MsChunkWrite(&flat, SIGHT_CHUNK_PLACEMENTS, placements.Data(), placements.RemainingBytes());
    MsChunkWrite(&flat, SIGHT_CHUNK_MODELS, models.Data(), models.RemainingBytes());
    MsChunkWrite(&flat, MS_TAG_END, nullptr, 0);
    return flat;
}

BENCH(LineOfSight) {  // used for the camera and for projectiles
    const Wilds wilds;
    // Opened without a copy, so the file relies on the buffer in wilds, which is declared earlier
    // and thus outlives it.
    const HandleOwner<HRiff> file(RiffOpen(RIFF_OPEN_NO_COPY, wilds.bloated.Count(), wilds.bloated.Data()));
    u32 bytes;
    const void * data =
        RiffLockChunk(file, MapChunkId(MAP_STAGE_BLOAT, MAP_CHUNK_DATA, MAP_CHUNK_SIGHT), &bytes);
    const TArray<u8> flat = MakeFlatList({data, bytes});
    StSight * tree = SightLoad({data, bytes});
    StSight * heap = SightLoad({flat.Data(), flat.Count()});
    const auto queryLines = [](const StSight * sight) {
        for (u32 i = 0; i < 100; ++i) {
            const f32 x = static_cast<f32>(i % 10) * 1700 - 8000, y = static_cast<f32>(i / 10) * 1700 - 8000;
            f32 fraction;
            DoNotOptimize(SightQueryLine(sight, {x, y, -300}, {x + 900, y + 500, -250}, 0, &fraction, 0));
        }
    };
    // Both sides answer the same lines, so the difference comes from the arrangement of the nodes.
    BenchCompare("sight_100_lines", 20, [&] { queryLines(tree); }, [&] { queryLines(heap); });
    SightDestroy(tree);
    SightDestroy(heap);
}
