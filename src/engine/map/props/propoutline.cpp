/*
 * Gathers the outlines of a map's props into one list for the ground and one for raised floors,
 * along with the owner of each floor plane. A model's outline is read and simplified once, then
 * placed for each prop that uses it. Polygon and portal numbers count from 1 within a model, so
 * Add shifts them past those already assigned, and the results depend on the order of the props.
 * Portal lines are taken from the ground list once it is complete.
 */
#include "engine/map/props/propoutline.h"
#include "base/rtl/log.h"
#include "base/rtl/owner.h"
#include <cmath>

// --- Models -----------------------------------------------------------------------------------------

static bool IsSameEdge(const MdlOutlinePoint & a, const MdlOutlinePoint & b) {
    return a.flags == b.flags && a.polygon == b.polygon && a.portal == b.portal;
}
static f32 GetDistanceFromLine(const Coord3f & point, const Coord3f & a, const Coord3f & b) {
    // Perpendicular to the line in the x/y plane. Heights are ignored, so a point can be dropped
    // even if its z differs.
    const Coord2f normal = MathNormalizeCopy2({b.y - a.y, a.x - b.x});
    return std::abs(normal.x * (point.x - a.x) + normal.y * (point.y - a.y));
}

static void SimplifyOutline(const TArray<MdlOutlinePoint> & source, TArray<MdlOutlinePoint> * simplified) {
    constexpr f32 TOLERANCE = 2;
    for (u32 i = 0; i < source.Count(); ++i) {
        const MdlOutlinePoint & point = source[i];
        simplified->Add(point);
        if (point.flags & (MDL_OUTLINE_START | MDL_OUTLINE_LOOP_END)) continue;
        // Drops the next point if it is less than 2 units from the line between the kept point and
        // the one after it: of (0, 0), (10, 1), (20, 0) the middle one goes. Points that start or
        // close a loop stay, because their flags differ from those of the kept point.
        while (i + 2 < source.Count() && IsSameEdge(point, source[i + 1]) &&
               GetDistanceFromLine(source[i + 1].position, point.position, source[i + 2].position) <
                   TOLERANCE)
            ++i;
    }
}

const PropOutlines::Model & PropOutlines::GetOrReadModel(u32 fileIndex) {
    constexpr u32 DEFAULT_RADIUS_KEY = 0;
    Model & model = m_models[fileIndex];
    // Marked as read before the attempt, so a model that fails is not tried, or logged, again for
    // its other props.
    if (std::exchange(model.isRead, true)) return model;
    const u32 fileId = ExtractArchiveFileId(m_names[fileIndex]);
    if (!FileExists(nullptr, fileId, 0)) {
        LogMsg(LOG_ERROR, "Prop FileExists: %08x", fileId);
        return model;
    }
    const HandleOwner<HFile> file = ModelOpenCollision(m_names[fileIndex]);
    ModelCollision collision;
    if (!file || !ModelReadCollisionData(file, &collision)) return model;
    SimplifyOutline(collision.outline, &model.outline);
    // Takes the radius with key 0, or the last one if there is no such key.
    for (const MdlRadius & entry : collision.radii) {
        model.radius = entry.radius;
        if (entry.key == DEFAULT_RADIUS_KEY) break;
    }
    return model;
}

f32 PropOutlines::GetRadius(u32 fileIndex) { return GetOrReadModel(fileIndex).radius; }

// --- Map --------------------------------------------------------------------------------------------

void PropOutlines::AddFootprint(u32 count, const Coord2f * corners) {
    for (u32 i = 0; i < count; ++i)
        m_groundOutlines.Add(
            {.x = corners[i].x, .y = corners[i].y, .flags = i + 1 == count ? PATH_POINT_LOOP_END : 0});
}

bool PropOutlines::Add(u32 prop, const PropTransform & transform) {
    constexpr u32 MAX_NUMBER = 0xFFFF, LOOP_FLAGS = PATH_POINT_START | PATH_POINT_LOOP_END;
    // Only the heading is applied to outlines; tilt is ignored. With scale 2, forward (1, 0) and
    // position (100, 100), the model point (3, 5) becomes (110, 94).
    const f32 forwardX = transform.scale * transform.forward.x,
              forwardY = transform.scale * transform.forward.y;
    // Entry 0 of the owners stands for the ground and is not counted. With 4 entries, planes 1 to
    // 3 exist, and polygon 1 of this model becomes plane 4.
    const u32 firstPlane = m_planeOwners.IsEmpty() ? 0 : m_planeOwners.Count() - 1;
    u32 planeCount = 0, portalCount = 0;
    PathPoint * last = nullptr;
    for (const MdlOutlinePoint & source : GetOrReadModel(transform.file).outline) {
        PathPoint point = {};
        point.x =
            MathRound(transform.position.x + forwardY * source.position.x + forwardX * source.position.y);
        point.y =
            MathRound(transform.position.y + forwardY * source.position.y - forwardX * source.position.x);
        point.z = transform.position.z + transform.scale * source.position.z;
        point.plane = source.polygon ? source.polygon + firstPlane : 0;
        point.flags = source.flags & ~PATH_POINT_PORTAL;
        if (source.portal) {
            point.flags |= PATH_POINT_PORTAL;
            point.portal = static_cast<u16>(source.portal + m_portalCount);
            point.farPlane = static_cast<u16>(source.farPolygon ? source.farPolygon + firstPlane : 0);
        }
        planeCount = std::max<u32>(planeCount, source.polygon);
        portalCount = std::max<u32>(portalCount, source.portal);
        // Rounding can make neighbouring points equal. They are merged unless the earlier one
        // starts or closes a loop or the new one starts another.
        const bool isRepeated = last && point.x == last->x && point.y == last->y && point.z == last->z &&
                                point.plane == last->plane && !(last->flags & LOOP_FLAGS) &&
                                !(point.flags & PATH_POINT_START);
        if (isRepeated) {  // keep its end flag
            last->flags |= point.flags & PATH_POINT_LOOP_END;
            continue;
        }
        TArray<PathPoint> & points = source.polygon ? m_floorOutlines : m_groundOutlines;
        points.Add(point);
        last = &points.Top();
    }
    // Plane and portal numbers have to fit in 16 bits. The casts above may already have cut them
    // off, but false makes the whole conversion fail.
    if (firstPlane + planeCount > MAX_NUMBER || m_portalCount + portalCount > MAX_NUMBER) return false;
    m_portalCount += portalCount;
    if (!planeCount) return true;
    // Added with the first floor, so that owners can be looked up by plane number. A map without
    // floors has an empty table.
    if (m_planeOwners.IsEmpty()) m_planeOwners.Add(0);
    for (u32 i = 0; i < planeCount; ++i) m_planeOwners.Add(static_cast<u16>(prop));
    return true;
}

void PropOutlines::AppendPortalLines(TArray<Coord2f> * portalLines) const {
    for (u32 i = 0; i + 1 < m_groundOutlines.Count(); ++i) {
        // A portal runs from the flagged point to the next one in the list, which is why the loop
        // stops before the last point.
        if (!(m_groundOutlines[i].flags & PATH_POINT_PORTAL)) continue;
        portalLines->Add({m_groundOutlines[i].x, m_groundOutlines[i].y});
        portalLines->Add({m_groundOutlines[i + 1].x, m_groundOutlines[i + 1].y});
    }
}
