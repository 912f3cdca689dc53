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
constexpr i32 SEARCH_RANGE = 50000;  // up and down
}  // namespace

struct PeObject {
    ErrorLog errors;
    PeRoot * root = nullptr;
    PeShape * shape = nullptr;  // of who walks
    PeMesh * mesh = nullptr;
};

static PeEntry s_entry = nullptr;

void PeRegister(PeEntry entry) { s_entry = entry; }

PeObject * PeCreate() {
    constexpr i32 HEXAGON[] = {0, 10, 10, 3, 10, -3, 0, -10, -10, -3, -10, 3};
    auto * polyEdge = new PeObject;
    if (s_entry) polyEdge->root = s_entry(&polyEdge->errors);
    if (polyEdge->root) polyEdge->shape = polyEdge->root->MakeShape(ArrayLength(HEXAGON) / 2, HEXAGON);
    return polyEdge;
}

PeObject * PeLoad(MsReader data) {
    PeObject * polyEdge = PeCreate();
    if (!data.Left() || !polyEdge->root) return polyEdge;
    polyEdge->mesh = polyEdge->root->LoadMesh("tok", data.Data(), data.Left());
    if (!polyEdge->mesh) {
        PeDestroy(polyEdge);
        return nullptr;
    }
    polyEdge->mesh->PrepareCollision(polyEdge->shape);
    polyEdge->mesh->PreparePaths(polyEdge->shape);
    return polyEdge;
}

void PeDestroy(PeObject * polyEdge) {
    if (!polyEdge) return;
    if (polyEdge->root) polyEdge->root->Release();
    delete polyEdge;
}

bool PeIsActive(const PeObject * polyEdge) { return polyEdge && polyEdge->mesh; }

// ----------------------------------------------------------------------------------------------------

static PePosition Find(const PeObject & polyEdge, f32 x, f32 y) {
    return polyEdge.mesh->FindPosition(MathRoundToInt(x), MathRoundToInt(y), SEARCH_RANGE);
}
static MapPos ToMapPos(i64 x, i64 y) { return {static_cast<f32>(x), static_cast<f32>(y)}; }

bool PeQueryAltitude(PeObject * polyEdge, const Coord2f & point, f32 * altitude) {
    const PePosition position = Find(*polyEdge, point.x, point.y);
    *altitude = position.cell == -1 ? 0 : -polyEdge->mesh->Height(position);
    return position.cell != -1;
}

void PeQueryPath(PeObject * polyEdge, const MapPos & from, const MapPos & to, u32 maxCount, u32 * count,
                 MapPos * points) {
    *count = 0;
    const PePosition start = Find(*polyEdge, from.x, from.y), goal = Find(*polyEdge, to.x, to.y);
    if (start.cell == -1 || goal.cell == -1) return;
    PePath * path = polyEdge->mesh->ShortestPath(polyEdge->shape, start, goal);
    if (!path) return;
    const PePosition * positions = path->Positions();
    for (u32 i = 1; i < path->Size() && *count < maxCount; ++i)
        points[(*count)++] = ToMapPos(positions[i].x, positions[i].y);
    path->Release();
}

namespace {
struct Way {  // doubles hold every product of two of the library's numbers
    f64 x;
    f64 y;
};
struct Edge {
    Way start;
    Way vector;
    // Beyond it, where nobody walks
    bool IsBeyond(const Way & point) const {
        return (point.x - start.x) * vector.y > (point.y - start.y) * vector.x;
    }
    // A step to the walkable side
    Way Inward() const {
        if (std::abs(vector.y) <= std::abs(vector.x)) return {0, vector.x >= 0 ? 1.0 : -1.0};
        return {vector.y <= 0 ? 1.0 : -1.0, 0};
    }
};
}  // namespace

static i32 ToWhole(f64 value) { return MathRoundToInt(static_cast<f32>(value)); }

// Where a line meets an edge, on the side that one can walk on.
static PePosition Touch(const PePosition & from, const Way & to, const Edge & edge) {
    const Way way = {to.x - from.x, to.y - from.y};
    const f64 across = edge.vector.x * way.y - edge.vector.y * way.x;
    Way hit = {f64(from.x), f64(from.y)};
    if (across) {
        const f64 t = (way.x * (edge.start.y - from.y) - way.y * (edge.start.x - from.x)) / across;
        hit = {std::trunc(edge.start.x + edge.vector.x * t), std::trunc(edge.start.y + edge.vector.y * t)};
    }
    if (edge.IsBeyond(hit)) {
        const Way inward = edge.Inward();
        hit = {hit.x + inward.x, hit.y + inward.y};
    }
    return {ToWhole(hit.x), ToWhole(hit.y), -1};
}

void PeQueryPathDir(PeObject * polyEdge, const MapPos & from, const Coord2f & direction, bool stops,
                    u32 maxCount, u32 * count, MapPos * points) {
    constexpr u32 MAX_LEGS = 2;  // to a wall, and along it
    *count = 0;
    Way left = {direction.x, direction.y};
    PePosition at = Find(*polyEdge, from.x, from.y);
    for (u32 leg = 0; leg < MAX_LEGS && at.cell != -1 && *count < maxCount; ++leg) {
        const i32 x = ToWhole(at.x + left.x), y = ToWhole(at.y + left.y);
        i32 cell = -1;
        PeCollision * collision = polyEdge->mesh->FirstCollision(polyEdge->shape, at, x, y, &cell);
        if (!collision) {
            points[(*count)++] = ToMapPos(x, y);
            return;
        }
        const PeEdge hit = collision->Edge();
        collision->Release();
        const Edge edge = {{f64(hit.x0), f64(hit.y0)}, {f64(hit.x1) - hit.x0, f64(hit.y1) - hit.y0}};
        const PePosition touched = Touch(at, {f64(x), f64(y)}, edge);
        points[(*count)++] = ToMapPos(touched.x, touched.y);
        if (stops) return;

        at = polyEdge->mesh->FindPosition(touched.x, touched.y, SEARCH_RANGE);
        const f64 lengthSq = edge.vector.x * edge.vector.x + edge.vector.y * edge.vector.y;
        const f64 along = lengthSq ? (edge.vector.x * left.x + edge.vector.y * left.y) / lengthSq : 0;
        left = {edge.vector.x * along, edge.vector.y * along};
        if (edge.IsBeyond({std::round(left.x) + at.x, std::round(left.y) + at.y})) {
            const Way inward = edge.Inward();
            left = {left.x + inward.x, left.y + inward.y};
        }
    }
}
