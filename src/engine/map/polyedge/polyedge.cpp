/*
 * Answers altitude and path queries by turning the engine's float points into whole-unit positions
 * with a cell, asking the library and converting the results back. PeLoad creates the root, the
 * agent's shape and the mesh in that order, and prepares the mesh for the shape before returning
 * it. The queries use the mesh without a check, so PeIsActive must be true first. Walking in a
 * direction can turn once at a wall and slide along it.
 */
#include "engine/map/polyedge/polyedge.h"
#include "base/rtl/log.h"
#include <cmath>

namespace {
class ErrorLog final : public PeErrorHandler {
public:
    u32 OnError(const char * type, const char * description) override {
        LogMsg(LOG_ERROR, "Path error (%s): %s", type, description);
        return 0;
    }
};
constexpr i32 VERTICAL_SEARCH_RANGE = 50000;
}  // namespace

struct PeObject {
    // The root receives a pointer to this member, so the object must stay in place and outlive the
    // root.
    ErrorLog errors;
    PeRoot * root = nullptr;
    PeShape * agentShape = nullptr;  // outline of the walking agent
    PeMesh * mesh = nullptr;
};

static PeEntry s_createRoot = nullptr;

void PeRegister(PeEntry entry) { s_createRoot = entry; }

PeObject * PeCreate() {
    constexpr i32 HEXAGON[] = {0, 10, 10, 3, 10, -3, 0, -10, -10, -3, -10, 3};
    auto * polyEdge = new PeObject;
    if (s_createRoot) polyEdge->root = s_createRoot(&polyEdge->errors);
    if (polyEdge->root) polyEdge->agentShape = polyEdge->root->MakeShape(ArrayLength(HEXAGON) / 2, HEXAGON);
    return polyEdge;
}

PeObject * PeLoad(MsReader data) {
    PeObject * polyEdge = PeCreate();
    // Without data or library the result is an object without a mesh. Null is kept for a mesh that
    // fails to load.
    if (!data.RemainingBytes() || !polyEdge->root) return polyEdge;
    polyEdge->mesh = polyEdge->root->LoadMesh("tok", data.Data(), data.RemainingBytes());
    if (!polyEdge->mesh) {
        PeDestroy(polyEdge);
        return nullptr;
    }
    polyEdge->mesh->PrepareCollision(polyEdge->agentShape);
    polyEdge->mesh->PreparePaths(polyEdge->agentShape);
    return polyEdge;
}

void PeDestroy(PeObject * polyEdge) {
    if (!polyEdge) return;
    // This also frees the mesh and the shape. It precedes the delete because the root was given a
    // pointer to `errors`.
    if (polyEdge->root) polyEdge->root->Release();
    delete polyEdge;
}

bool PeIsActive(const PeObject * polyEdge) { return polyEdge && polyEdge->mesh; }

// ----------------------------------------------------------------------------------------------------

static PePosition FindPosition(const PeObject & polyEdge, f32 x, f32 y) {
    return polyEdge.mesh->FindPosition(MathRoundToInt(x), MathRoundToInt(y), VERTICAL_SEARCH_RANGE);
}
static MapPos ToMapPos(i64 x, i64 y) { return {static_cast<f32>(x), static_cast<f32>(y)}; }

bool PeQueryAltitude(PeObject * polyEdge, const Coord2f & point, f32 * altitude) {
    // Height counts upward and altitudes downward, hence the changed sign: a height of 120 gives
    // -120.
    const PePosition position = FindPosition(*polyEdge, point.x, point.y);
    *altitude = position.cell == PE_NO_CELL ? 0 : -polyEdge->mesh->Height(position);
    return position.cell != PE_NO_CELL;
}

void PeQueryPath(PeObject * polyEdge, const MapPos & from, const MapPos & to, u32 maxCount, u32 * count,
                 MapPos * points) {
    *count = 0;
    const PePosition start = FindPosition(*polyEdge, from.x, from.y),
                     goal = FindPosition(*polyEdge, to.x, to.y);
    if (start.cell == PE_NO_CELL || goal.cell == PE_NO_CELL) return;
    PePath * path = polyEdge->mesh->ShortestPath(polyEdge->agentShape, start, goal);
    if (!path) return;
    const PePosition * positions = path->Positions();
    // Position 0 is skipped because the caller has it. With 5 positions and a maxCount of 3,
    // positions 1 to 3 are returned and the goal is missing.
    for (u32 i = 1; i < path->Size() && *count < maxCount; ++i)
        points[(*count)++] = ToMapPos(positions[i].x, positions[i].y);
    path->Release();
}

namespace {
struct Vector2d {  // f64, so that products of two coordinates cannot overflow
    f64 x;
    f64 y;
};
struct Edge {
    Vector2d start;
    Vector2d vector;
    // Whether a point is on the side that is not walkable.
    bool IsOutside(const Vector2d & point) const {
        // A cross product, split into its two terms: true to the right of the edge, false on it.
        // For an edge from (0, 0) along (10, 0), the point (5, -1) is outside, as 0 > -10.
        return (point.x - start.x) * vector.y > (point.y - start.y) * vector.x;
    }
    // Returns a step of one unit to the walkable side.
    Vector2d GetInwardStep() const {
        if (std::abs(vector.y) <= std::abs(vector.x)) return {0, vector.x >= 0 ? 1.0 : -1.0};
        return {vector.y <= 0 ? 1.0 : -1.0, 0};
    }
};
}  // namespace

static i32 RoundToInt(f64 value) { return MathRoundToInt(static_cast<f32>(value)); }

// Returns the point where a line meets an edge, on the edge's walkable side.
static PePosition GetContactPoint(const PePosition & from, const Vector2d & to, const Edge & edge) {
    const Vector2d delta = {to.x - from.x, to.y - from.y};
    const f64 cross = edge.vector.x * delta.y - edge.vector.y * delta.x;
    Vector2d contact = {f64(from.x), f64(from.y)};
    // Zero if the move is parallel to the edge or has no length. The contact then stays at the
    // starting point.
    if (cross) {
        const f64 t = (delta.x * (edge.start.y - from.y) - delta.y * (edge.start.x - from.x)) / cross;
        contact = {std::trunc(edge.start.x + edge.vector.x * t),
                   std::trunc(edge.start.y + edge.vector.y * t)};
    }
    // Truncation can move the point across the edge. For an edge from (0, 0) along (10, 3), (9,
    // 2.7) becomes (9, 2), which is outside, and the step makes it (9, 3).
    if (edge.IsOutside(contact)) {
        const Vector2d inward = edge.GetInwardStep();
        contact = {contact.x + inward.x, contact.y + inward.y};
    }
    return {RoundToInt(contact.x), RoundToInt(contact.y), PE_NO_CELL};
}

void PeQueryPathDir(PeObject * polyEdge, const MapPos & from, const Coord2f & direction, MapWallMode wallMode,
                    u32 maxCount, u32 * count, MapPos * points) {
    constexpr u32 MAX_SEGMENTS = 2;  // to a wall, then along it
    *count = 0;
    Vector2d remaining = {direction.x, direction.y};
    PePosition position = FindPosition(*polyEdge, from.x, from.y);
    for (u32 segment = 0; segment < MAX_SEGMENTS && position.cell != PE_NO_CELL && *count < maxCount;
         ++segment) {
        const i32 x = RoundToInt(position.x + remaining.x), y = RoundToInt(position.y + remaining.y);
        i32 cell = PE_NO_CELL;
        PeCollision * collision = polyEdge->mesh->FirstCollision(polyEdge->agentShape, position, x, y, &cell);
        if (!collision) {
            points[(*count)++] = ToMapPos(x, y);
            return;
        }
        const PeEdge hit = collision->Edge();
        collision->Release();
        const Edge edge = {{f64(hit.x0), f64(hit.y0)}, {f64(hit.x1) - hit.x0, f64(hit.y1) - hit.y0}};
        const PePosition contact = GetContactPoint(position, {f64(x), f64(y)}, edge);
        points[(*count)++] = ToMapPos(contact.x, contact.y);
        if (wallMode == MAP_STOP_AT_WALL) return;

        // The contact has no cell yet, and the next collision test needs one. If none is found,
        // the loop ends with the contact as the last point.
        position = polyEdge->mesh->FindPosition(contact.x, contact.y, VERTICAL_SEARCH_RANGE);
        const f64 lengthSq = edge.vector.x * edge.vector.x + edge.vector.y * edge.vector.y;
        // Projects the whole displacement onto the wall, not just the part beyond the contact:
        // (30, 40) along a wall of (10, 0) has t = 300 / 100 = 3 and becomes (30, 0).
        const f64 t = lengthSq ? (edge.vector.x * remaining.x + edge.vector.y * remaining.y) / lengthSq : 0;
        remaining = {edge.vector.x * t, edge.vector.y * t};
        // The next pass rounds its target, which can put it behind the wall, so the test uses
        // rounded values too.
        if (edge.IsOutside({std::round(remaining.x) + position.x, std::round(remaining.y) + position.y})) {
            const Vector2d inward = edge.GetInwardStep();
            remaining = {remaining.x + inward.x, remaining.y + inward.y};
        }
    }
}
