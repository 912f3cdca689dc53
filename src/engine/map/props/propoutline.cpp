#include "engine/map/props/propoutline.h"
#include "base/rtl/log.h"
#include "base/rtl/owner.h"
#include <cmath>

// --- Of a model -------------------------------------------------------------------------------------

static bool IsSameEdge(const MdlOutlinePoint & a, const MdlOutlinePoint & b) {
    return a.flags == b.flags && a.polygon == b.polygon && a.portal == b.portal;
}
static f32 DistanceFromLine(const Coord3f & point, const Coord3f & a, const Coord3f & b) {
    const Coord2f normal = MathNormalizeCopy2({b.y - a.y, a.x - b.x});
    return std::abs(normal.x * (point.x - a.x) + normal.y * (point.y - a.y));
}

static void Simplify(const TArray<MdlOutlinePoint> & from, TArray<MdlOutlinePoint> * to) {
    constexpr f32 CLOSE = 2;
    for (u32 i = 0; i < from.Count(); ++i) {
        const MdlOutlinePoint & point = from[i];
        to->Add(point);
        if (point.flags & (MDL_OUTLINE_START | MDL_OUTLINE_LOOP_END)) continue;
        while (i + 2 < from.Count() && IsSameEdge(point, from[i + 1]) &&
               DistanceFromLine(from[i + 1].position, point.position, from[i + 2].position) < CLOSE)
            ++i;
    }
}

const PropOutlines::Model & PropOutlines::Read(u32 file) {
    constexpr u32 RADIUS_KEY = 0;
    Model & model = m_models[file];
    if (std::exchange(model.isRead, true)) return model;
    const u32 fileId = ExtractArchiveFileId(m_names[file]);
    if (!FileExists(nullptr, fileId, 0)) {
        LogMsg(LOG_ERROR, "Prop FileExists: %08x", fileId);
        return model;
    }
    const HandleOwner<HFile> handle = ModelOpenCollision(m_names[file]);
    ModelCollision collision;
    if (!handle || !ModelReadCollisionData(handle, &collision)) return model;
    Simplify(collision.outline, &model.outline);
    for (const MdlRadius & each : collision.radii) {
        model.radius = each.radius;
        if (each.key == RADIUS_KEY) break;
    }
    return model;
}

f32 PropOutlines::GetRadius(u32 file) { return Read(file).radius; }

// --- On the map -------------------------------------------------------------------------------------

void PropOutlines::AddFootprint(u32 count, const Coord2f * corners) {
    for (u32 i = 0; i < count; ++i)
        m_ground.Add({corners[i].x, corners[i].y, 0, 0, i + 1 == count ? PATH_POINT_LOOP_END : 0, 0, 0});
}

bool PropOutlines::Add(u32 prop, const PropPlace & place) {
    constexpr u32 MAX_NUMBER = 0xFFFF, BREAKS = PATH_POINT_START | PATH_POINT_LOOP_END;
    const f32 forwardX = place.scale * place.forward.x, forwardY = place.scale * place.forward.y;
    const u32 firstPlane = m_planeOwners.IsEmpty() ? 0 : m_planeOwners.Count() - 1;
    u32 planes = 0, portals = 0;
    PathPoint * last = nullptr;
    for (const MdlOutlinePoint & each : Read(place.file).outline) {
        PathPoint point = {};
        point.x = MathRound(place.position.x + forwardY * each.position.x + forwardX * each.position.y);
        point.y = MathRound(place.position.y + forwardY * each.position.y - forwardX * each.position.x);
        point.z = place.position.z + place.scale * each.position.z;
        point.plane = each.polygon ? each.polygon + firstPlane : 0;
        point.flags = each.flags & ~PATH_POINT_PORTAL;
        if (each.portal) {
            point.flags |= PATH_POINT_PORTAL;
            point.portal = static_cast<u16>(each.portal + m_portals);
            point.farPlane = static_cast<u16>(each.farPolygon ? each.farPolygon + firstPlane : 0);
        }
        planes = std::max<u32>(planes, each.polygon);
        portals = std::max<u32>(portals, each.portal);
        const bool isRepeated = last && point.x == last->x && point.y == last->y && point.z == last->z &&
                                point.plane == last->plane && !(last->flags & BREAKS) &&
                                !(point.flags & PATH_POINT_START);
        if (isRepeated) {  // the loop may end here all the same
            last->flags |= point.flags & PATH_POINT_LOOP_END;
            continue;
        }
        TArray<PathPoint> & points = each.polygon ? m_floors : m_ground;
        points.Add(point);
        last = &points.Top();
    }
    if (firstPlane + planes > MAX_NUMBER || m_portals + portals > MAX_NUMBER) return false;
    m_portals += portals;
    if (!planes) return true;
    if (m_planeOwners.IsEmpty()) m_planeOwners.Add(0);
    for (u32 i = 0; i < planes; ++i) m_planeOwners.Add(static_cast<u16>(prop));
    return true;
}

void PropOutlines::GetPortals(TArray<Coord2f> * portals) const {
    for (u32 i = 0; i + 1 < m_ground.Count(); ++i) {
        if (!(m_ground[i].flags & PATH_POINT_PORTAL)) continue;
        portals->Add({m_ground[i].x, m_ground[i].y});
        portals->Add({m_ground[i + 1].x, m_ground[i + 1].y});
    }
}
