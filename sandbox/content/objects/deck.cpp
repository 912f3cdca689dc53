// Heron Weir's deck: planks, and around them a beam on boards and piles. The planks cover the terrain, which would be
// lit like a slope next to the edge.
#include "sandbox/content/objects/deck.h"
#include "sandbox/builder/model/materials.h"
#include "sandbox/builder/model/modelfile.h"
#include "sandbox/content/objects/files.h"
#include "sandbox/content/objects/objects.h"
#include <algorithm>

namespace {

// The texture contains a tile of planks with margins above and below, then the edge, unrolled from the inner
// rim to the river.
constexpr f32 PLANKS_END_V = 0.5f, MARGIN = 0.05f;
// profile of the edge: outwards, up
constexpr Coord2f EDGE_PROFILE[] = {{-2, 0}, {-2, 2}, {24, 2}, {24, -10}, {19, -10}, {19, -60}};
constexpr f32 PROFILE_LENGTH = 95, BEAM_LENGTH = 45;  // length of the profile, and of the beam's part of it

constexpr f32 PlankV(f32 down) { return PLANKS_END_V * Mix(MARGIN, 1 - MARGIN, down); }
constexpr f32 EdgeV(f32 position) { return Mix(PLANKS_END_V, 1, position / PROFILE_LENGTH); }

Color PaintDeck(f32 u, f32 v) {
    const f32 plankPosition = (v / PLANKS_END_V - MARGIN) / (1 - 2 * MARGIN);
    constexpr f32 BRIGHTER = 1.24f;  // compensates for the weaker light on models
    if (v < PLANKS_END_V) return DeckPlanks(u, plankPosition - std::floor(plankPosition), 0) * BRIGHTER;
    const f32 profilePosition = (v - PLANKS_END_V) / (1 - PLANKS_END_V) * PROFILE_LENGTH;
    const bool isBeam = profilePosition < BEAM_LENGTH;
    const f32 joint = isBeam ? std::min(u, 1 - u) * 60 : std::fabs(std::remainder(u * 8, 1.0f)) * 12,
              grain = isBeam ? Noise({u * 5, profilePosition * 0.9f, 0})
                             : Noise({u * 90, profilePosition * 0.05f, 7});
    return Mix(DECK_DARK, DECK_LIGHT, grain) *
           ((isBeam ? 0.95f : 0.62f) * (0.4f + 0.6f * SmoothStep(0.2f, 1, joint)));
}

class Deck {
public:
    Deck();
    Mesh mesh;

private:
    Coord2f Outwards(usize side) const;
    Coord3f CornerAt(usize i, f32 outwards, f32 up) const;
    void AddEdge(usize side, f32 tileCount);
    void AddPile(const Coord2f & position, const Coord2f & outwards);
    void AddPlankTriangle(const Coord2f & a, const Coord2f & b, const Coord2f & c);

    std::vector<Coord2f> m_corners;  // clockwise
};

Coord2f Deck::Outwards(usize side) const {
    const Coord2f corner = m_corners[side % m_corners.size()],
                  nextCorner = m_corners[(side + 1) % m_corners.size()];
    const f32 length = std::hypot(nextCorner.x - corner.x, nextCorner.y - corner.y);
    return {(corner.y - nextCorner.y) / length, (nextCorner.x - corner.x) / length};
}

Coord3f Deck::CornerAt(usize i, f32 outwards, f32 up) const {  // adjacent beams form a mitre joint
    const Coord2f previousNormal = Outwards(i + m_corners.size() - 1), nextNormal = Outwards(i),
                  corner = m_corners[i % m_corners.size()];
    const f32 scale = outwards / (1 + previousNormal.x * nextNormal.x + previousNormal.y * nextNormal.y);
    return ZUp(corner.x + scale * (previousNormal.x + nextNormal.x),
               corner.y + scale * (previousNormal.y + nextNormal.y), up);
}

void Deck::AddEdge(usize side, f32 tileCount) {
    f32 profilePosition = 0;
    for (usize i = 0; i + 1 < std::size(EDGE_PROFILE); ++i) {
        const Coord2f profileStart = EDGE_PROFILE[i], profileEnd = EDGE_PROFILE[i + 1];
        Mesh strip = MeshGrid(static_cast<u32>(tileCount), 1, [&](f32 u, f32 v) {
            const f32 outwards = Mix(profileStart.x, profileEnd.x, v),
                      up = Mix(profileStart.y, profileEnd.y, v);
            return Mix(CornerAt(side + 1, outwards, up), CornerAt(side, outwards, up), u);
        });
        const f32 nextProfilePosition =
            profilePosition + std::hypot(profileEnd.x - profileStart.x, profileEnd.y - profileStart.y);
        for (MeshVertex & vertex : strip.vertices)
            vertex.uv = {vertex.uv.x * tileCount,
                         EdgeV(Mix(profilePosition, nextProfilePosition, vertex.uv.y))};
        MeshAppend(&mesh, strip);
        profilePosition = nextProfilePosition;
    }
}

void Deck::AddPile(const Coord2f & position, const Coord2f & outwards) {  // three visible sides
    constexpr f32 HALF_WIDTH = 5, BACK_DISTANCE = 18, FRONT_DISTANCE = 23, TOP_HEIGHT = -9, FOOT_HEIGHT = -60;
    Mesh pile = MeshGrid(3, 1, [&](f32 u, f32 v) {
        const f32 sideOffset = Clamp(3 - 6 * u, -1, 1) * HALF_WIDTH,
                  distance = Mix(BACK_DISTANCE, FRONT_DISTANCE, Clamp(3 - std::fabs(6 * u - 3)));
        return ZUp(position.x + outwards.x * distance + outwards.y * sideOffset,
                   position.y + outwards.y * distance - outwards.x * sideOffset,
                   Mix(TOP_HEIGHT, FOOT_HEIGHT, v));
    });
    for (MeshVertex & vertex : pile.vertices)  // textured like a vertical beam
        vertex.uv = {vertex.uv.y / 2, EdgeV(Mix(6, 20, vertex.uv.x))};
    MeshAppend(&mesh, pile);
}

// Corners are clockwise. Triangles overlap slightly, so that no gaps are visible, and are below the
// characters' shadows.
void Deck::AddPlankTriangle(const Coord2f & a, const Coord2f & b, const Coord2f & c) {
    constexpr f32 OVERLAP = 0.08f / 3, HEIGHT = 0.25f;
    const f32 top = std::max({a.y, b.y, c.y});
    // Planks of different rows end at different positions.
    const f32 shift = HashFraction(static_cast<u32>(static_cast<i32>(top / MAP_TILE_SIZE)), 0, 155);
    for (const Coord2f & p : {a, b, c}) {
        const Coord2f position = {p.x + OVERLAP * (3 * p.x - a.x - b.x - c.x),
                                  p.y + OVERLAP * (3 * p.y - a.y - b.y - c.y)};
        const Coord2f uv = {position.x / MAP_TILE_SIZE + shift, PlankV((top - position.y) / MAP_TILE_SIZE)};
        mesh.indices.push_back(static_cast<u16>(mesh.vertices.size()));
        mesh.vertices.push_back({ZUp(position.x, position.y, HEIGHT), VEC_UP, uv, position, {}});
    }
}

Deck::Deck() : m_corners(std::begin(DECK_EDGE), std::end(DECK_EDGE)) {
    for (usize i = std::size(DECK_EDGE); i--;) m_corners.push_back({-DECK_EDGE[i].x, DECK_EDGE[i].y});
    for (usize side = 0; side < m_corners.size(); ++side) {
        const Coord2f corner = m_corners[side], nextCorner = m_corners[(side + 1) % m_corners.size()],
                      outwards = Outwards(side);
        const f32 tileCount =
            std::max(std::fabs(nextCorner.x - corner.x), std::fabs(nextCorner.y - corner.y)) / MAP_TILE_SIZE;
        AddEdge(side, tileCount);
        for (f32 i = 0; i < tileCount; ++i) {
            const Coord2f edgeStart = {Mix(corner.x, nextCorner.x, i / tileCount),
                                       Mix(corner.y, nextCorner.y, i / tileCount)},
                          edgeEnd = {Mix(corner.x, nextCorner.x, (i + 1) / tileCount),
                                     Mix(corner.y, nextCorner.y, (i + 1) / tileCount)};
            AddPile({(edgeStart.x + edgeEnd.x) / 2, (edgeStart.y + edgeEnd.y) / 2}, outwards);
            const bool isDiagonal = corner.x != nextCorner.x && corner.y != nextCorner.y;
            if (isDiagonal)
                AddPlankTriangle(edgeStart, edgeEnd,
                                 outwards.x * outwards.y > 0 ? Coord2f{edgeStart.x, edgeEnd.y}
                                                             : Coord2f{edgeEnd.x, edgeStart.y});
        }
    }
    constexpr f32 HALF_WIDTH = DECK_EDGE[2].x, LAND_Y = DECK_EDGE[0].y,
                  RIVER_Y = DECK_EDGE[std::size(DECK_EDGE) - 1].y;
    for (f32 x = -HALF_WIDTH; x < HALF_WIDTH; x += MAP_TILE_SIZE)
        for (f32 y = LAND_Y; y > RIVER_Y; y -= MAP_TILE_SIZE) {
            const Coord2f corners[] = {{x, y},
                                       {x + MAP_TILE_SIZE, y},
                                       {x + MAP_TILE_SIZE, y - MAP_TILE_SIZE},
                                       {x, y - MAP_TILE_SIZE}};
            if (!std::ranges::all_of(corners, [](const Coord2f & p) { return IsOnDeck(p.x, p.y); })) continue;
            AddPlankTriangle(corners[0], corners[1], corners[2]),
                AddPlankTriangle(corners[0], corners[2], corners[3]);
        }
    mesh.baseImage = ImagePaint(128, 256, PaintDeck);
}

}  // namespace

void WriteDeckEdgeModel() {
    ModelFile model(PROP_DECK);
    model.AddTexturedMesh(Deck().mesh, FINISH_PLAIN);
    model.Write();
}
