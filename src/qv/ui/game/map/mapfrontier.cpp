#include "qv/ui/game/map/mapfrontier.h"
#include "base/archive/filepath.h"
#include "engine/gr/core/grdev.h"
#include "engine/gr/mat/grmat.h"
#include "engine/gr/model/grgeo.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/tex/grtex2d.h"
#include "qv/ui/game/map/mapart.h"
#include "qv/ui/uiart.h"
#include <algorithm>
#include <cmath>

// --- Influence --------------------------------------------------------------------------------------

constexpr f32 STEEPNESS = 0.05f, BEND = 500, REACH = 1000;  // from the bend on it falls evenly, to nothing
constexpr f32 AT_BEND = 1 / (STEEPNESS * BEND + 1), SLOPE = AT_BEND / (REACH - BEND);

static f32 InfluenceAt(f32 distanceSq) {
    const f32 distance = std::sqrt(distanceSq);
    const f32 near = 1 / (STEEPNESS * distance + 1), far = SLOPE * (REACH - distance);
    return distance < BEND ? near : far > 0 ? far : 0;
}
static f32 Squash(f32 sum) { return 1 - 1 / (sum + 1); }

namespace {
struct Field {
    Coord2f inward = {};
    f32 strength[2] = {};
};
}  // namespace
static Field FieldAt(const std::vector<FrontierTown> & towns, const Coord2f & point) {
    Field field;
    Coord2f rise[2] = {};
    for (const FrontierTown & town : towns) {
        const f32 x = point.x - town.point.x, y = point.y - town.point.y, distance = std::hypot(x, y);
        if (distance >= REACH) continue;
        const f32 influence = InfluenceAt(distance * distance);
        field.strength[town.faction] += influence;
        if (distance <= 0) continue;  // on a town no way leads away from it more than another
        const f32 fall = (distance < BEND ? STEEPNESS * influence * influence : SLOPE) / distance;
        rise[town.faction].x -= x * fall, rise[town.faction].y -= y * fall;
    }
    const auto weight = [&](u32 faction) {  // by which the squashed sum follows the sum
        const f32 sum = field.strength[faction];
        return sum > 0 ? Squash(sum) / sum : 0;
    };
    const Coord2f way = {rise[0].x * weight(0) - rise[1].x * weight(1),
                         rise[0].y * weight(0) - rise[1].y * weight(1)};
    const f32 length = std::hypot(way.x, way.y);
    if (length > 0) field.inward = {way.x / length, way.y / length};
    return field;
}

// --- The line ---------------------------------------------------------------------------------------

namespace {

// Samples on a grid; where two neighbours differ in sign, the frontier crosses the edge between them. Each cell joins the
// crossings on its edges.
class Tracer {
public:
    explicit Tracer(const std::vector<FrontierTown> & towns) : m_towns(towns) {
        if (towns.empty()) return;
        Measure();
        Sample();
        Cross();
        Join();
    }
    std::vector<FrontierLine> Lines();

private:
    static constexpr f32 STEP = 25;
    static constexpr u32 NONE = ~0u;
    struct Crossing {
        Coord2f point;
        u32 links[2] = {NONE, NONE};
        bool isTaken = false;
    };
    void Measure();
    void Sample();
    void Cross();
    void Join();
    void Link(u32 a, u32 b);
    u32 AddCrossing(u32 from, u32 to);
    Coord2f PlaceOf(u32 sample) const {
        return {m_corner.x + STEP * static_cast<f32>(sample % m_columns),
                m_corner.y + STEP * static_cast<f32>(sample / m_columns)};
    }

    const std::vector<FrontierTown> & m_towns;
    Coord2f m_corner = {};
    u32 m_columns = 0, m_rows = 0;
    std::vector<f32> m_values;         // above 0: faction 0 is stronger
    std::vector<u32> m_right, m_down;  // the crossing on the edge to the next sample
    std::vector<Crossing> m_crossings;
};

}  // namespace

void Tracer::Measure() {
    Rect2f rect = {INFINITY, INFINITY, -INFINITY, -INFINITY};
    for (const FrontierTown & town : m_towns) {
        rect.x0 = std::min(rect.x0, town.point.x), rect.x1 = std::max(rect.x1, town.point.x);
        rect.y0 = std::min(rect.y0, town.point.y), rect.y1 = std::max(rect.y1, town.point.y);
    }
    const auto count = [](f32 length) { return MathCeilToUnsigned((length + 2 * REACH) / STEP) + 1; };
    // Towns stand on whole pixels: so no sample lies halfway between two of them, where nobody is stronger.
    m_corner = {rect.x0 - REACH - 0.37f, rect.y0 - REACH - 0.21f};
    m_columns = count(rect.x1 - rect.x0), m_rows = count(rect.y1 - rect.y0);
}

void Tracer::Sample() {
    std::vector<f32> sums[2];
    for (std::vector<f32> & sum : sums) sum.assign(usize{m_columns} * m_rows, 0);
    for (const FrontierTown & town : m_towns) {
        const f32 left = town.point.x - REACH - m_corner.x;
        const u32 first = MathFloorToUnsigned(left / STEP);
        const u32 end = std::min(MathCeilToUnsigned((left + 2 * REACH) / STEP) + 1, m_columns);
        for (u32 row = 0; row < m_rows; ++row) {
            const f32 y = m_corner.y + STEP * static_cast<f32>(row) - town.point.y;
            if (std::fabs(y) >= REACH) continue;
            f32 * const sum = &sums[town.faction][usize{row} * m_columns];
            const f32 start = m_corner.x - town.point.x, ySq = y * y;
            for (u32 column = first; column < end; ++column) {
                const f32 x = start + STEP * static_cast<f32>(static_cast<i32>(column));
                sum[column] += InfluenceAt(x * x + ySq);
            }
        }
    }
    m_values.resize(sums[0].size());
    for (usize i = 0; i < m_values.size(); ++i) m_values[i] = Squash(sums[0][i]) - Squash(sums[1][i]);
}

u32 Tracer::AddCrossing(u32 from, u32 to) {
    const f32 a = m_values[from], b = m_values[to];
    if (!(a * b < 0)) return NONE;
    const f32 part = a / (a - b);
    const Coord2f start = PlaceOf(from), end = PlaceOf(to);
    m_crossings.push_back({{start.x + (end.x - start.x) * part, start.y + (end.y - start.y) * part}});
    return static_cast<u32>(m_crossings.size()) - 1;
}

void Tracer::Cross() {
    m_right.assign(m_values.size(), NONE), m_down.assign(m_values.size(), NONE);
    for (u32 row = 0; row < m_rows; ++row)
        for (u32 column = 0; column < m_columns; ++column) {
            const u32 sample = row * m_columns + column;
            if (column + 1 < m_columns) m_right[sample] = AddCrossing(sample, sample + 1);
            if (row + 1 < m_rows) m_down[sample] = AddCrossing(sample, sample + m_columns);
        }
}

void Tracer::Link(u32 a, u32 b) {
    for (const auto & [crossing, other] : {std::pair(a, b), std::pair(b, a)}) {
        u32(&links)[2] = m_crossings[crossing].links;
        links[links[0] != NONE] = other;
    }
}

// With four crossings in a cell, the upper left corner is cut off from the lower right one. An odd one ends its line: at
// a place that nobody has any influence on.
void Tracer::Join() {
    for (u32 row = 0; row + 1 < m_rows; ++row)
        for (u32 column = 0; column + 1 < m_columns; ++column) {
            const u32 sample = row * m_columns + column;
            const u32 edges[] = {m_right[sample], m_down[sample], m_down[sample + 1],
                                 m_right[sample + m_columns]};
            u32 found[4], count = 0;
            for (const u32 edge : edges)
                if (edge != NONE) found[count++] = edge;
            for (u32 i = 0; i + 1 < count; i += 2) Link(found[i], found[i + 1]);
        }
}

std::vector<FrontierLine> Tracer::Lines() {
    std::vector<FrontierLine> lines;
    const auto walk = [&](u32 first, bool isRing) {
        FrontierLine line = {{}, isRing};
        for (u32 at = first; at != NONE;) {
            Crossing & crossing = m_crossings[at];
            crossing.isTaken = true;
            const Field field = FieldAt(m_towns, crossing.point);
            line.knots.push_back({crossing.point, field.inward, {field.strength[0], field.strength[1]}});
            at = NONE;
            for (const u32 next : crossing.links)
                if (next != NONE && !m_crossings[next].isTaken) at = next;
        }
        lines.push_back(std::move(line));
    };
    for (u32 i = 0; i < m_crossings.size(); ++i)
        if (!m_crossings[i].isTaken && m_crossings[i].links[1] == NONE) walk(i, false);
    for (u32 i = 0; i < m_crossings.size(); ++i)
        if (!m_crossings[i].isTaken) walk(i, true);
    return lines;
}

std::vector<FrontierLine> FrontierTrace(const std::vector<FrontierTown> & towns) {
    return Tracer(towns).Lines();
}

// --- Bands ------------------------------------------------------------------------------------------

namespace {

struct Vertex {
    Coord3f position;
    u32 color;
    Coord2f texture;
};

class Band {  // along the side of one faction
public:
    explicit Band(u32 faction) : m_faction(faction) {}
    void Add(const FrontierLine & line);
    HGrGeoset Create() const {
        constexpr GrFvf FORMAT = GR_FVF_POSITION | GR_FVF_DIFFUSE | GR_FVF_TEXCOORDS(1);
        return m_indices.IsEmpty() ? nullptr
                                   : GrGeosetCreate({m_vertices.Count(), FORMAT, m_vertices.Data(),
                                                     m_indices.Count(), m_indices.Data()},
                                                    0);
    }

private:
    static constexpr f32 WIDTH = 32;
    Coord2f Outer(const FrontierKnot & knot, f32 part = 1) const {
        const f32 way = part * (m_faction ? -WIDTH : WIDTH);
        return {knot.point.x + knot.inward.x * way, knot.point.y + knot.inward.y * way};
    }
    u32 Alpha(const FrontierKnot & knot) const {  // by how strong the others are
        constexpr f32 HIDDEN = 0.17f, FULL = 0.18f;
        return MapAlpha((knot.strength[!m_faction] - HIDDEN) / (FULL - HIDDEN));
    }
    void AddPair(const FrontierKnot & knot, f32 along);

    u32 m_faction;
    TArray<Vertex> m_vertices;
    TArray<u16> m_indices;
};

}  // namespace

void Band::AddPair(const FrontierKnot & knot, f32 along) {
    const Coord2f outer = Outer(knot);
    const u32 color = MapWhite(Alpha(knot));
    m_vertices.Add({{outer.x, -outer.y, 0}, color, {along, 1}});
    m_vertices.Add({{knot.point.x, -knot.point.y, 0}, color, {along, 0}});
}

void Band::Add(const FrontierLine & line) {
    constexpr f32 STRETCH = 0.5f, LONGEST = 1000;
    constexpr u32 MOST = 0xFFFF - 4;
    const usize knots = line.knots.size(), segments = knots - (line.isRing ? 0 : 1);
    f32 along = 0;
    bool isNew = true;  // what comes is not joined to what was drawn
    for (usize i = 0; i < segments && m_vertices.Count() < MOST; ++i) {
        const FrontierKnot & from = line.knots[i];
        const FrontierKnot & to = line.knots[(i + 1) % knots];
        if (along > LONGEST) along -= LONGEST, isNew = true;
        const Coord2f a = Outer(from), b = Outer(to), c = Outer(from, 0.5f), d = Outer(to, 0.5f);
        const f32 width =
            std::hypot(a.x + b.x - from.point.x - to.point.x, a.y + b.y - from.point.y - to.point.y) / 2;
        if (width <= 0) continue;
        const f32 next = along + std::hypot(d.x - c.x, d.y - c.y) / width * STRETCH;
        if (Alpha(from) || Alpha(to)) {
            if (std::exchange(isNew, false)) AddPair(from, along);
            AddPair(to, next);
            const u32 last = m_vertices.Count() - 4;
            for (const u32 corner : {0u, 1u, 2u, 2u, 1u, 3u}) m_indices.Add(static_cast<u16>(last + corner));
        } else {
            isNew = true;
        }
        along = next;
    }
}

// --- Who holds what ---------------------------------------------------------------------------------

static HGrMaterial CreateMaterial(u32 faction) {
    constexpr u32 PLAIN = GR_TEXFLAG_MODULATE_ARG | GR_TEXFLAG_VERTEX_ALPHA | GR_TEXFLAG_CLAMP_V;
    constexpr u32 ARGS = GR_STAGE_TEXTURE_COLOR | GR_STAGE_TEXTURE_ALPHA | GR_STAGE_VERTEX_ALPHA_2;

    const MapTexture texture = GrTextureCreateFromFile(FilePath(MAP_ART_FRONTIER[faction].file), 0);
    const GrMaterialStage stages[] = {{ARGS, texture, GR_TEXOP_LOAD, GR_TEXOP_MODULATE, GR_TEXFLAG_CLAMP_V},
                                      {GR_STAGE_CONSTANT_ALPHA, nullptr, GR_TEXOP_KEEP, GR_TEXOP_MODULATE}};
    MapMaterial material =
        GrMaterialCreateStages(stages, GR_TEXOP_BLEND_ALPHA, FRAME_MATERIAL_FLAGS, GR_SORT_DEFAULT);
    if (material && GrDeviceValidateMaterial(nullptr, material)) return material.Take();
    return FrameMaterialCreate(texture, GR_TEXOP_BLEND_ALPHA, PLAIN);
}

GmMapFrontier::GmMapFrontier(u32 world) : m_world(world) { Rebuild(); }

void GmMapFrontier::Rebuild() {
    std::vector<FrontierTown> towns;
    for (const u32 map : ConstWorldGetMissions(m_world)) {
        const ConstPoint & mark = ConstMissionGet(map).location;
        const u32 faction = GmMapGetMissionFaction(map);
        if (faction < GM_MAP_FACTIONS && (mark.x || mark.y))
            towns.push_back({{static_cast<f32>(mark.x), static_cast<f32>(mark.y)}, faction});
    }
    const auto isSame = [](const FrontierTown & a, const FrontierTown & b) {
        return a.faction == b.faction && a.point.x == b.point.x && a.point.y == b.point.y;
    };
    if (std::ranges::equal(towns, m_towns, isSame)) return;
    m_towns = std::move(towns);
    const std::vector<FrontierLine> lines = FrontierTrace(m_towns);
    for (u32 faction = 0; faction < GM_MAP_FACTIONS; ++faction) {
        Band band(faction);
        for (const FrontierLine & line : lines) band.Add(line);
        const HandleOwner<HGrGeoset> geoset = band.Create();
        m_bands[faction] = nullptr;
        if (!geoset) continue;
        if (!m_materials[faction]) m_materials[faction] = CreateMaterial(faction);
        m_bands[faction] = MapCreateModel(geoset, m_materials[faction]);
    }
}

void GmMapFrontier::Collect(TArray<HGrModel> * models) const {
    for (const MapModel & band : m_bands)
        if (band) models->Add(band);
}
