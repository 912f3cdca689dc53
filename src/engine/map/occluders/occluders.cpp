/*
 * Stores occluders of four points each and selects those near the eye. A layer is filled through
 * OccludersAdd, either directly or by the import, and belongs to the caller until
 * OccludersDestroy. OccludersCollect appends the points of the selected occluders to the caller's
 * array and returns the number of occluders, not of points.
 */
#include "engine/map/occluders/occluders.h"
#include <cmath>

constexpr u32 OCCLUDER_POINTS = 4;  // required by the renderer

struct Occluder {
    Coord3f points[OCCLUDER_POINTS];
    Coord3f centre;
};
struct OccluderLayer {
    TArray<Occluder> occluders;
};

OccluderLayer * OccludersCreate() { return new OccluderLayer; }
void OccludersDestroy(OccluderLayer * occluders) { delete occluders; }

// On failure, occluders read so far remain in the layer, and the caller has to destroy it.
static bool ImportOccluders(MsReader data, OccluderLayer * occluders) {
    constexpr u32 MAGIC = 0x46554342, VERSION = 1, TAG_OCCLUDERS = 0;
    if (data.Get<u32>() != MAGIC || data.Get<u32>() != VERSION || !MsTagRead(&data, TAG_OCCLUDERS))
        return false;
    for (u32 remaining = data.Get<u16>(); remaining && data.IsGood(); --remaining) {
        TArray<Coord3f> points;
        const u32 count = data.Get<u8>();
        data.Get<u32>();  // unused
        // The points are read whatever their count, so that the reader reaches the next entry. An
        // entry that OccludersAdd rejects is dropped without failing the import.
        if (data.GetArray(&points, count)) OccludersAdd(occluders, count, points.Data());
    }
    return MsTagRead(&data, MS_TAG_END);
}

OccluderLayer * OccludersImport(MsReader data) {
    OccluderLayer * occluders = OccludersCreate();
    if (ImportOccluders(data, occluders)) return occluders;
    OccludersDestroy(occluders);
    return nullptr;
}

u32 OccludersAdd(OccluderLayer * layer, u32 count, const Coord3f * points) {
    constexpr u32 NO_OCCLUDER = ~0u;
    Occluder occluder = {};
    if (count != OCCLUDER_POINTS) return NO_OCCLUDER;
    for (u32 i = 0; i < OCCLUDER_POINTS; ++i) {
        const Coord3f & point = occluder.points[i] = points[i];
        // Returns before anything is added, so a rejected occluder leaves the layer unchanged.
        if (!std::isfinite(point.x) || !std::isfinite(point.y) || !std::isfinite(point.z)) return NO_OCCLUDER;
        // The centre is the mean of the points: x values of 0, 0, 8 and 8 add up to 0 + 0 + 2 + 2
        // = 4.
        occluder.centre.x += point.x / OCCLUDER_POINTS;
        occluder.centre.y += point.y / OCCLUDER_POINTS;
        occluder.centre.z += point.z / OCCLUDER_POINTS;
    }
    return layer->occluders.Add(occluder);
}

// Whether the occluder is between the eye and the target, seen from above.
static bool IsBetweenEyeAndTarget(const Occluder & occluder, const Coord3f & eye, const Coord3f & target) {
    // Seen from above, the diagonal of an upright rectangle covers its full width, so one segment
    // is enough. This relies on points that are in order around the outline.
    const Coord3f &a = occluder.points[0], &b = occluder.points[2];  // opposite corners
    return MathSegmentsIntersect({eye.x, eye.y}, {target.x - eye.x, target.y - eye.y}, {a.x, a.y},
                                 {b.x - a.x, b.y - a.y});
}

u32 OccludersCollect(const OccluderLayer * layer, const Coord3f & eye, const Coord3f & target,
                     TArray<Coord3f> * points) {
    constexpr f32 MAX_DISTANCE = 20000;
    u32 count = 0;
    if (!layer) return 0;
    for (const Occluder & occluder : layer->occluders) {
        const Coord3f offset = MathSub3(occluder.centre, eye);
        // The distance is measured to the centre, and squared to avoid a root. The negated
        // comparison also skips the occluder if the distance is NaN.
        if (!(MathDot3(offset, offset) <= MAX_DISTANCE * MAX_DISTANCE) ||
            IsBetweenEyeAndTarget(occluder, eye, target))
            continue;
        points->AddArray(occluder.points, OCCLUDER_POINTS);
        ++count;
    }
    return count;
}
