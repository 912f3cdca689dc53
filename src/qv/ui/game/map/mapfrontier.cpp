/*
 * Turns a world's towns into strips of triangles along the line where both factions have equal
 * influence. Rebuild collects the towns and stops if they are unchanged. Otherwise Tracer samples
 * the difference of the influences on a grid, links its sign changes into lines and returns their
 * knots; each step reads what the previous one stored. One Band per faction then widens the same
 * lines to its own side. A town's faction must be 0 or 1, as it indexes arrays of two.
 */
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

// By distance in map pixels: hyperbolic up to LINEAR_FROM, then linear down to 0 at MAX_DISTANCE.
constexpr f32 STEEPNESS = 0.05f, LINEAR_START_DISTANCE = 500, MAX_DISTANCE = 1000;
// Both formulas meet at distance 500, where the hyperbola gives 1 / (0.05 * 500 + 1) = 1 / 26.
// Deriving the slope from this value keeps the curve free of a jump.
constexpr f32 LINEAR_START_INFLUENCE = 1 / (STEEPNESS * LINEAR_START_DISTANCE + 1),
              LINEAR_SLOPE = LINEAR_START_INFLUENCE / (MAX_DISTANCE - LINEAR_START_DISTANCE);

static f32 GetInfluence(f32 distanceSq) {
    const f32 distance = std::sqrt(distanceSq);
    const f32 hyperbolicValue = 1 / (STEEPNESS * distance + 1),
              linearValue = LINEAR_SLOPE * (MAX_DISTANCE - distance);
    return distance < LINEAR_START_DISTANCE ? hyperbolicValue : linearValue > 0 ? linearValue : 0;
}
static f32 ToUnitRange(f32 value) { return 1 - 1 / (value + 1); }  // maps 0 to infinity to 0 to 1

namespace {
struct InfluencePoint {  // as in FrontierKnot
    Coord2f inward = {};
    f32 influence[2] = {};
};
}  // namespace
static InfluencePoint ComputeInfluence(const std::vector<FrontierTown> & towns, const Coord2f & point) {
    InfluencePoint result;
    Coord2f gradient[2] = {};
    for (const FrontierTown & town : towns) {
        const f32 x = point.x - town.point.x, y = point.y - town.point.y, distance = std::hypot(x, y);
        // Needed for the gradient too: LINEAR_SLOPE is constant, so a town out of range would
        // still turn the direction although its influence is 0.
        if (distance >= MAX_DISTANCE) continue;
        const f32 influence = GetInfluence(distance * distance);
        result.influence[town.faction] += influence;
        if (distance <= 0) continue;  // the gradient at the town itself is undefined
        // The derivative of the hyperbola is -STEEPNESS * influence squared. Dividing by the
        // distance makes a unit vector of x and y below. At 100 pixels this is 0.05 / 36 / 100,
        // about 0.000014.
        const f32 slope =
            (distance < LINEAR_START_DISTANCE ? STEEPNESS * influence * influence : LINEAR_SLOPE) / distance;
        gradient[town.faction].x -= x * slope, gradient[town.faction].y -= y * slope;
    }
    const auto getWeight = [&](u32 faction) {  // converts a gradient of the sum into one of ToUnitRange(sum)
        const f32 value = result.influence[faction];
        return value > 0 ? ToUnitRange(value) / value : 0;
    };
    // Faction 0 minus faction 1, so the vector points to where faction 0 gains on the other.
    const Coord2f direction = {gradient[0].x * getWeight(0) - gradient[1].x * getWeight(1),
                               gradient[0].y * getWeight(0) - gradient[1].y * getWeight(1)};
    const f32 length = std::hypot(direction.x, direction.y);
    // If the gradients cancel out, inward stays zero, and GetOuterPoint returns the frontier point
    // itself.
    if (length > 0) result.inward = {direction.x / length, direction.y / length};
    return result;
}

// --- Tracing ----------------------------------------------------------------------------------------

namespace {

// Marching squares: samples the difference of both influences on a grid. Where two neighbouring samples differ in
// sign, the frontier crosses the edge between them. Each cell connects the crossings on its edges.
class Tracer {
public:
    // Without towns, the rectangle in ComputeGrid would stay infinite. Nothing is computed then,
    // and CollectLines returns no lines.
    explicit Tracer(const std::vector<FrontierTown> & towns) : m_towns(towns) {
        if (towns.empty()) return;
        ComputeGrid();
        ComputeSamples();
        FindCrossings();
        ConnectCrossings();
    }
    std::vector<FrontierLine> CollectLines();

private:
    static constexpr f32 GRID_STEP = 25;
    static constexpr u32 NONE = ~0u;
    struct Crossing {
        Coord2f point;
        // Indices into m_crossings. An edge belongs to at most two cells, and a cell links a
        // crossing at most once, so two entries are enough.
        u32 links[2] = {NONE, NONE};
        bool isVisited = false;
    };
    void ComputeGrid();
    void ComputeSamples();
    void FindCrossings();
    void ConnectCrossings();
    void LinkCrossings(u32 a, u32 b);
    u32 AddCrossingIfAny(u32 from, u32 to);
    Coord2f GetSamplePoint(u32 sample) const {
        return {m_corner.x + GRID_STEP * static_cast<f32>(sample % m_columns),
                m_corner.y + GRID_STEP * static_cast<f32>(sample / m_columns)};
    }

    // A reference, not a copy: the towns must outlive the tracer, as CollectLines reads them
    // again.
    const std::vector<FrontierTown> & m_towns;
    Coord2f m_corner = {};
    u32 m_columns = 0, m_rows = 0;
    std::vector<f32> m_samples;  // positive: faction 0 is stronger
    // Crossings on the edges from each sample to the next one to the right and below; NONE: the edge is not crossed.
    std::vector<u32> m_rightCrossings, m_downCrossings;
    std::vector<Crossing> m_crossings;
};

}  // namespace

void Tracer::ComputeGrid() {
    Rect2f rect = {INFINITY, INFINITY, -INFINITY, -INFINITY};
    for (const FrontierTown & town : m_towns) {
        rect.x0 = std::min(rect.x0, town.point.x), rect.x1 = std::max(rect.x1, town.point.x);
        rect.y0 = std::min(rect.y0, town.point.y), rect.y1 = std::max(rect.y1, town.point.y);
    }
    const auto countSamples = [](f32 length) {
        // The + 1 counts the sample at the end of the last step. A single town has length 0: 2000
        // / 25 = 80 steps, so 81 samples.
        return MathCeilToUnsigned((length + 2 * MAX_DISTANCE) / GRID_STEP) + 1;
    };
    // Towns have integral coordinates. The fractions keep samples off the points halfway between two towns, where the
    // difference is exactly 0 and has no sign.
    m_corner = {rect.x0 - MAX_DISTANCE - 0.37f, rect.y0 - MAX_DISTANCE - 0.21f};
    m_columns = countSamples(rect.x1 - rect.x0), m_rows = countSamples(rect.y1 - rect.y0);
}

void Tracer::ComputeSamples() {
    std::vector<f32> sums[2];
    for (std::vector<f32> & sum : sums) sum.assign(usize{m_columns} * m_rows, 0);
    for (const FrontierTown & town : m_towns) {
        const f32 left = town.point.x - MAX_DISTANCE - m_corner.x;
        // left is about 0.37 for the leftmost town and larger for the others, so no negative
        // number is converted to unsigned. For a town 100 pixels further right, columns 4 to 85
        // are visited, if the grid has that many.
        const u32 firstColumn = MathFloorToUnsigned(left / GRID_STEP);
        const u32 endColumn =
            std::min(MathCeilToUnsigned((left + 2 * MAX_DISTANCE) / GRID_STEP) + 1, m_columns);
        for (u32 row = 0; row < m_rows; ++row) {
            const f32 y = m_corner.y + GRID_STEP * static_cast<f32>(row) - town.point.y;
            if (std::fabs(y) >= MAX_DISTANCE) continue;
            f32 * const sum = &sums[town.faction][usize{row} * m_columns];
            const f32 startX = m_corner.x - town.point.x, ySquared = y * y;
            for (u32 column = firstColumn; column < endColumn; ++column) {
                const f32 x = startX + GRID_STEP * static_cast<f32>(static_cast<i32>(column));
                sum[column] += GetInfluence(x * x + ySquared);
            }
        }
    }
    m_samples.resize(sums[0].size());
    // ToUnitRange is increasing, so the sign still tells which sum is larger: 1 and 3 become 0.5 -
    // 0.75 = -0.25. Where no town has influence, the sample is exactly 0.
    for (usize i = 0; i < m_samples.size(); ++i)
        m_samples[i] = ToUnitRange(sums[0][i]) - ToUnitRange(sums[1][i]);
}

u32 Tracer::AddCrossingIfAny(u32 from, u32 to) {
    const f32 fromValue = m_samples[from], toValue = m_samples[to];
    // An edge that touches a sample of 0 has no crossing, which keeps lines out of areas without
    // influence. The negated comparison also rejects NaN.
    if (!(fromValue * toValue < 0)) return NONE;
    // Where the straight line between both values is 0: 0.3 and -0.1 give 0.3 / 0.4 = 0.75 of the
    // way. Opposite signs rule out a divisor of 0.
    const f32 fraction = fromValue / (fromValue - toValue);
    const Coord2f start = GetSamplePoint(from), end = GetSamplePoint(to);
    m_crossings.push_back({{start.x + (end.x - start.x) * fraction, start.y + (end.y - start.y) * fraction}});
    return static_cast<u32>(m_crossings.size()) - 1;
}

void Tracer::FindCrossings() {
    m_rightCrossings.assign(m_samples.size(), NONE), m_downCrossings.assign(m_samples.size(), NONE);
    for (u32 row = 0; row < m_rows; ++row)
        for (u32 column = 0; column < m_columns; ++column) {
            const u32 sample = row * m_columns + column;
            // In the last column, sample + 1 would be the first sample of the next row.
            if (column + 1 < m_columns) m_rightCrossings[sample] = AddCrossingIfAny(sample, sample + 1);
            if (row + 1 < m_rows) m_downCrossings[sample] = AddCrossingIfAny(sample, sample + m_columns);
        }
}

void Tracer::LinkCrossings(u32 a, u32 b) {
    for (const auto & [crossing, other] : {std::pair(a, b), std::pair(b, a)}) {
        u32(&links)[2] = m_crossings[crossing].links;
        links[links[0] != NONE] = other;  // the first free link
    }
}

// If all four edges are crossed, the upper left corner is separated from the lower right one. An odd crossing remains
// unconnected, and ends its line: this happens where no town has influence.
void Tracer::ConnectCrossings() {
    for (u32 row = 0; row + 1 < m_rows; ++row)
        for (u32 column = 0; column + 1 < m_columns; ++column) {
            const u32 sample = row * m_columns + column;
            // The order is top, left, right, bottom. Pairs are taken from the front, so four
            // crossings join top with left and right with bottom.
            const u32 edgeCrossings[] = {m_rightCrossings[sample], m_downCrossings[sample],
                                         m_downCrossings[sample + 1], m_rightCrossings[sample + m_columns]};
            u32 crossings[4], crossingCount = 0;
            for (const u32 crossing : edgeCrossings)
                if (crossing != NONE) crossings[crossingCount++] = crossing;
            for (u32 i = 0; i + 1 < crossingCount; i += 2) LinkCrossings(crossings[i], crossings[i + 1]);
        }
}

std::vector<FrontierLine> Tracer::CollectLines() {
    std::vector<FrontierLine> lines;
    enum LineKind {
        OPEN_LINE,
        CLOSED_LINE
    };
    // Follows unvisited links until none is left. A loop ends at the other neighbour of its first
    // crossing; isClosed stands for the segment between these two.
    const auto addLineFrom = [&](u32 first, LineKind kind) {
        FrontierLine line = {.knots = {}, .isClosed = kind == CLOSED_LINE};
        for (u32 current = first; current != NONE;) {
            Crossing & crossing = m_crossings[current];
            crossing.isVisited = true;
            const InfluencePoint sample = ComputeInfluence(m_towns, crossing.point);
            line.knots.push_back({crossing.point, sample.inward, {sample.influence[0], sample.influence[1]}});
            current = NONE;
            for (const u32 next : crossing.links)
                if (next != NONE && !m_crossings[next].isVisited) current = next;
        }
        lines.push_back(std::move(line));
    };
    // Open lines must come first, each followed from an end, which has a free link. Starting in
    // the middle would collect only one half. A crossing without links becomes a line of one knot,
    // which has no segments.
    for (u32 i = 0; i < m_crossings.size(); ++i)
        if (!m_crossings[i].isVisited && m_crossings[i].links[1] == NONE) addLineFrom(i, OPEN_LINE);
    // The remaining crossings have two links each, so they form loops and any of them can be the
    // start.
    for (u32 i = 0; i < m_crossings.size(); ++i)
        if (!m_crossings[i].isVisited) addLineFrom(i, CLOSED_LINE);
    return lines;
}

std::vector<FrontierLine> TraceFrontier(const std::vector<FrontierTown> & towns) {
    return Tracer(towns).CollectLines();
}

// --- Bands ------------------------------------------------------------------------------------------

namespace {

struct Vertex {
    Coord3f position;
    u32 color;
    Coord2f texCoord;
};

class Band {  // the geometry of one faction's band
public:
    explicit Band(u32 faction) : m_faction(faction) {}
    void AddLine(const FrontierLine & line);
    HGrGeoset CreateGeoset() const {
        constexpr GrFvf FORMAT = GR_FVF_POSITION | GR_FVF_DIFFUSE | GR_FVF_TEXCOORDS(1);
        return m_indices.IsEmpty() ? nullptr
                                   : GrGeosetCreate({.vertexCount = m_vertices.Count(),
                                                     .fvf = FORMAT,
                                                     .vertices = m_vertices.Data(),
                                                     .indexCount = m_indices.Count(),
                                                     .indices = m_indices.Data()});
    }

private:
    static constexpr f32 WIDTH = 32;
    Coord2f GetOuterPoint(const FrontierKnot & knot, f32 widthFraction = 1) const {
        // inward points to the side of faction 0, so its band has a positive offset and the other
        // band a negative one. Both begin on the frontier.
        const f32 offset = widthFraction * (m_faction ? -WIDTH : WIDTH);
        return {knot.point.x + knot.inward.x * offset, knot.point.y + knot.inward.y * offset};
    }
    u32 GetVertexAlpha(const FrontierKnot & knot) const {
        // For a single town, 0.18 is reached at about 91 pixels and 0.17 at about 98, so the band
        // fades within 7 pixels of distance.
        constexpr f32 MIN_INFLUENCE = 0.17f, OPAQUE_INFLUENCE = 0.18f;  // of the other faction
        return MapOpacityToByte((knot.influence[!m_faction] - MIN_INFLUENCE) /
                                (OPAQUE_INFLUENCE - MIN_INFLUENCE));
    }
    void AddVertexPair(const FrontierKnot & knot, f32 textureU);

    u32 m_faction;
    TArray<Vertex> m_vertices;
    TArray<u16> m_indices;
};

}  // namespace

// The outer point comes first, then the frontier point: the index pattern in AddLine relies on
// this order. y is negated because it runs upwards in the models.
void Band::AddVertexPair(const FrontierKnot & knot, f32 textureU) {
    const Coord2f outer = GetOuterPoint(knot);
    const u32 color = MapWhiteWithAlpha(GetVertexAlpha(knot));
    m_vertices.Add({{outer.x, -outer.y, 0}, color, {textureU, 1}});
    m_vertices.Add({{knot.point.x, -knot.point.y, 0}, color, {textureU, 0}});
}

void Band::AddLine(const FrontierLine & line) {
    constexpr f32 TEXTURE_REPEAT = 0.5f, MAX_TEXTURE_U = 1000;
    // Indices have 16 bits, and a segment adds up to 4 vertices. It starts with at most 65530, so
    // the highest index is 65533. Further segments are dropped.
    constexpr u32 MAX_VERTICES = 0xFFFF - 4;
    // The line needs at least one knot, as CollectLines ensures, or the unsigned count of an open
    // line would wrap around.
    const usize knots = line.knots.size(), segments = knots - (line.isClosed ? 0 : 1);
    f32 textureU = 0;
    bool startsNewStrip = true;  // the next segment is not connected to the previous one
    for (usize i = 0; i < segments && m_vertices.Count() < MAX_VERTICES; ++i) {
        const FrontierKnot & fromKnot = line.knots[i];
        const FrontierKnot & toKnot = line.knots[(i + 1) % knots];
        // 1000 is a whole number of repeats, so the texture looks the same afterwards. The
        // vertices already stored have the old coordinate, so the strip cannot continue from them.
        if (textureU > MAX_TEXTURE_U) textureU -= MAX_TEXTURE_U, startsNewStrip = true;
        const Coord2f outerFrom = GetOuterPoint(fromKnot), outerTo = GetOuterPoint(toKnot);
        const Coord2f middleFrom = GetOuterPoint(fromKnot, 0.5f), middleTo = GetOuterPoint(toKnot, 0.5f);
        // The mean offset of both ends from the frontier: 32 if their directions agree, less if
        // they differ.
        const f32 width = std::hypot(outerFrom.x + outerTo.x - fromKnot.point.x - toKnot.point.x,
                                     outerFrom.y + outerTo.y - fromKnot.point.y - toKnot.point.y) /
                          2;
        if (width <= 0) continue;
        // Measured along the middle of the band, as its two edges differ in length in a curve. At
        // a width of 32, 64 pixels advance the texture by 64 / 32 * 0.5 = 1 repeat.
        const f32 length = std::hypot(middleTo.x - middleFrom.x, middleTo.y - middleFrom.y);
        const f32 nextU = textureU + length / width * TEXTURE_REPEAT;
        // One visible end is enough, so that the band can fade out within the segment.
        if (GetVertexAlpha(fromKnot) || GetVertexAlpha(toKnot)) {
            if (std::exchange(startsNewStrip, false)) AddVertexPair(fromKnot, textureU);
            AddVertexPair(toKnot, nextU);
            // The last two pairs belong to fromKnot and toKnot. Within a strip, the first of them
            // is shared with the previous segment.
            const u32 firstVertex = m_vertices.Count() - 4;
            for (const u32 corner : {0u, 1u, 2u, 2u, 1u, 3u})
                m_indices.Add(static_cast<u16>(firstVertex + corner));
        } else {
            // The next visible segment must not be joined to vertices from before the gap.
            startsNewStrip = true;
        }
        textureU = nextU;
    }
}

// --- Towns and their factions -----------------------------------------------------------------------

static HGrMaterial CreateBandMaterial(u32 faction) {
    constexpr u32 FALLBACK_FLAGS = GR_TEXFLAG_MODULATE_ARG | GR_TEXFLAG_VERTEX_ALPHA | GR_TEXFLAG_CLAMP_V;
    constexpr u32 STAGE_ARGS = GR_STAGE_TEXTURE_COLOR | GR_STAGE_TEXTURE_ALPHA | GR_STAGE_VERTEX_ALPHA_2;

    const MapTexture texture = GrTextureCreateFromFile(FilePath(MAP_ART_FRONTIER[faction].file));
    const GrMaterialStage stages[] = {
        {STAGE_ARGS, texture, GR_TEXOP_LOAD, GR_TEXOP_MODULATE, GR_TEXFLAG_CLAMP_V},
        {GR_STAGE_CONSTANT_ALPHA, nullptr, GR_TEXOP_KEEP, GR_TEXOP_MODULATE}};
    MapMaterial material =
        GrMaterialCreateStages(stages, GR_TEXOP_BLEND_ALPHA, FRAME_MATERIAL_FLAGS, GR_SORT_DEFAULT);
    // If creating or validating the two stages fails, a simpler material with the same texture is
    // used.
    if (material && GrDeviceValidateMaterial(GR_DEFAULT_DEVICE, material)) return material.Take();
    return FrameMaterialCreate(texture, GR_TEXOP_BLEND_ALPHA, FALLBACK_FLAGS);
}

GmMapFrontier::GmMapFrontier(u32 world) : m_world(world) { Rebuild(); }

void GmMapFrontier::Rebuild() {
    std::vector<FrontierTown> towns;
    for (const u32 map : ConstWorldGetMissions(m_world)) {
        const ConstPoint & location = ConstMissionGet(map).location;
        const u32 faction = GmMapGetMissionFaction(map);
        // A location of 0, 0 counts as none.
        if (faction < GM_MAP_FACTIONS && (location.x || location.y))
            towns.push_back({{static_cast<f32>(location.x), static_cast<f32>(location.y)}, faction});
    }
    const auto isSame = [](const FrontierTown & a, const FrontierTown & b) {
        return a.faction == b.faction && a.point.x == b.point.x && a.point.y == b.point.y;
    };
    // Both lists follow the order of ConstWorldGetMissions, so comparing them by position is
    // enough. Without towns, the first call ends here and the bands stay empty.
    if (std::ranges::equal(towns, m_towns, isSame)) return;
    m_towns = std::move(towns);
    const std::vector<FrontierLine> lines = TraceFrontier(m_towns);
    for (u32 faction = 0; faction < GM_MAP_FACTIONS; ++faction) {
        Band band(faction);
        for (const FrontierLine & line : lines) band.AddLine(line);
        const HandleOwner<HGrGeoset> geoset = band.CreateGeoset();
        // Cleared first, so that a faction without visible segments does not keep the band of the
        // earlier towns.
        m_bands[faction] = nullptr;
        if (!geoset) continue;
        if (!m_materials[faction]) m_materials[faction] = CreateBandMaterial(faction);
        m_bands[faction] = MapCreateModel(geoset, m_materials[faction]);
    }
}

// A band is null if its geometry was empty. Rebuild replaces the models, so those collected before
// it are outdated.
void GmMapFrontier::CollectModels(TArray<HGrModel> * models) const {
    for (const MapModel & band : m_bands)
        if (band) models->Add(band);
}
