#include "engine/map/occluders/occluders.h"
#include <cmath>

constexpr u32 CORNERS = 4;  // what the renderer takes

struct Occluder {
    Coord3f points[CORNERS];
    Coord3f centre;
};
struct OccluderLayer {
    TArray<Occluder> occluders;
};

OccluderLayer * OccludersCreate() { return new OccluderLayer; }
void OccludersDestroy(OccluderLayer * occluders) { delete occluders; }

static bool Import(MsReader data, OccluderLayer * occluders) {
    constexpr u32 MAGIC = 0x46554342;
    if (data.Get<u32>() != MAGIC || data.Get<u32>() != 1 || !MsTagRead(&data, 0)) return false;
    for (u32 left = data.Get<u16>(); left && data.IsGood(); --left) {
        TArray<Coord3f> points;
        const u32 count = data.Get<u8>();
        data.Get<u32>();
        if (data.GetArray(&points, count)) OccludersAdd(occluders, count, points.Data());
    }
    return MsTagRead(&data, MS_TAG_END);
}

OccluderLayer * OccludersImport(MsReader data) {
    OccluderLayer * occluders = OccludersCreate();
    if (Import(data, occluders)) return occluders;
    OccludersDestroy(occluders);
    return nullptr;
}

u32 OccludersAdd(OccluderLayer * occluders, u32 count, const Coord3f * points) {
    Occluder occluder = {};
    if (count != CORNERS) return ~0u;
    for (u32 i = 0; i < CORNERS; ++i) {
        const Coord3f & each = occluder.points[i] = points[i];
        if (!std::isfinite(each.x) || !std::isfinite(each.y) || !std::isfinite(each.z)) return ~0u;
        occluder.centre.x += each.x / CORNERS;
        occluder.centre.y += each.y / CORNERS;
        occluder.centre.z += each.z / CORNERS;
    }
    return occluders->occluders.Add(occluder);
}

// Seen from above.
static bool IsBetween(const Occluder & occluder, const Coord3f & eye, const Coord3f & target) {
    const Coord3f &a = occluder.points[0], &b = occluder.points[2];
    return MathSegmentsIntersect({eye.x, eye.y}, {target.x - eye.x, target.y - eye.y}, {a.x, a.y},
                                 {b.x - a.x, b.y - a.y});
}

u32 OccludersCollect(const OccluderLayer * occluders, const Coord3f & eye, const Coord3f & target,
                     TArray<Coord3f> * points) {
    constexpr f32 FARTHEST = 20000;
    u32 count = 0;
    if (!occluders) return 0;
    for (const Occluder & each : occluders->occluders) {
        const Coord3f gap = MathSub3(each.centre, eye);
        if (!(MathDot3(gap, gap) <= FARTHEST * FARTHEST) || IsBetween(each, eye, target)) continue;
        points->AddArray(each.points, CORNERS);
        ++count;
    }
    return count;
}
