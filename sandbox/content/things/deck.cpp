// The edge of Heron Weir's deck, whole around it: a beam on boards and piles. Planks lie where the ground's own would bend down,
// on the tiles that the edge cuts in two, or fray into the earth, before the land.
#include "sandbox/content/things/deck.h"
#include "sandbox/builder/model/materials.h"
#include "sandbox/builder/model/modelfile.h"
#include "sandbox/content/things/files.h"
#include "sandbox/content/things/things.h"
#include <algorithm>

namespace {

// The picture has a tile of planks, with a margin above and below, and then the edge, from inside down to the river.
constexpr f32 PLANKS = 0.5f, MARGIN = 0.05f;
constexpr Coord2f EDGE[] = {{-2, 0}, {-2, 2}, {24, 2}, {24, -10}, {19, -10}, {19, -60}};  // outwards, up
constexpr f32 AROUND = 95, BEAM = 45;  // from its first point to the last one, and to where boards begin

constexpr f32 ArtOfPlanks(f32 down) { return PLANKS * Mix(MARGIN, 1 - MARGIN, down); }
constexpr f32 ArtOfEdge(f32 around) { return Mix(PLANKS, 1, around / AROUND); }

Color PaintDeck(f32 u, f32 v) {
    const f32 down = (v / PLANKS - MARGIN) / (1 - 2 * MARGIN);
    constexpr f32 BRIGHTER = 1.24f;  // than the ground's planks, since models get less light than the ground
    if (v < PLANKS) return DeckPlanks(u, down - std::floor(down), 0) * BRIGHTER;
    const f32 around = (v - PLANKS) / (1 - PLANKS) * AROUND;
    const bool isBeam = around < BEAM;
    const f32 joint = isBeam ? std::min(u, 1 - u) * 60 : std::fabs(std::remainder(u * 8, 1.0f)) * 12,
              grain = isBeam ? Noise({u * 5, around * 0.9f, 0}) : Noise({u * 90, around * 0.05f, 7});
    return Mix(DECK_DARK, DECK_LIGHT, grain) *
           ((isBeam ? 0.95f : 0.62f) * (0.4f + 0.6f * SmoothStep(0.2f, 1, joint)));
}

class Deck {
public:
    Deck();
    Mesh mesh;

private:
    Coord2f Outwards(usize side) const;
    Coord3f CornerAt(usize i, f32 out, f32 up) const;
    void AddEdge(usize side, f32 tiles);
    void AddPile(const Coord2f & at, const Coord2f & out);
    void AddPlanks(const Coord2f & a, const Coord2f & b, const Coord2f & c);

    std::vector<Coord2f> m_corners;  // clockwise
};

Coord2f Deck::Outwards(usize side) const {
    const Coord2f a = m_corners[side % m_corners.size()], b = m_corners[(side + 1) % m_corners.size()];
    const f32 length = std::hypot(b.x - a.x, b.y - a.y);
    return {(a.y - b.y) / length, (b.x - a.x) / length};
}

Coord3f Deck::CornerAt(usize i, f32 out, f32 up) const {  // beams meet in the middle of their angle
    const Coord2f a = Outwards(i + m_corners.size() - 1), b = Outwards(i),
                  at = m_corners[i % m_corners.size()];
    const f32 share = out / (1 + a.x * b.x + a.y * b.y);
    return At(at.x + share * (a.x + b.x), at.y + share * (a.y + b.y), up);
}

void Deck::AddEdge(usize side, f32 tiles) {
    f32 around = 0;
    for (usize i = 0; i + 1 < std::size(EDGE); ++i) {
        const Coord2f a = EDGE[i], b = EDGE[i + 1];
        Mesh strip = MeshGrid(static_cast<u32>(tiles), 1, [&](f32 u, f32 v) {
            const f32 out = Mix(a.x, b.x, v), up = Mix(a.y, b.y, v);
            return Mix(CornerAt(side + 1, out, up), CornerAt(side, out, up), u);
        });
        const f32 next = around + std::hypot(b.x - a.x, b.y - a.y);
        for (MeshVertex & vertex : strip.vertices)
            vertex.uv = {vertex.uv.x * tiles, ArtOfEdge(Mix(around, next, vertex.uv.y))};
        MeshAppend(&mesh, strip);
        around = next;
    }
}

void Deck::AddPile(const Coord2f & at, const Coord2f & out) {  // three sides of it
    constexpr f32 HALF = 5, BACK = 18, FRONT = 23, TOP = -9, FOOT = -60;
    Mesh pile = MeshGrid(3, 1, [&](f32 u, f32 v) {
        const f32 along = Clamp(3 - 6 * u, -1, 1) * HALF,
                  far = Mix(BACK, FRONT, Clamp(3 - std::fabs(6 * u - 3)));
        return At(at.x + out.x * far + out.y * along, at.y + out.y * far - out.x * along, Mix(TOP, FOOT, v));
    });
    for (MeshVertex & vertex : pile.vertices)  // like a beam that stands
        vertex.uv = {vertex.uv.y / 2, ArtOfEdge(Mix(6, 20, vertex.uv.x))};
    MeshAppend(&mesh, pile);
}

// Clockwise. They reach a little over their neighbours, so that no gap shows the river, and lie below people's shadows. In the
// east, away from the sun, they get darker toward the edge: so does the ground beside them.
void Deck::AddPlanks(const Coord2f & a, const Coord2f & b, const Coord2f & c) {
    constexpr f32 MORE = 0.08f / 3, LIFT = 0.25f;
    const Coord3f eastern = Normalize({0.5f, 0, -1});
    const f32 top = std::max({a.y, b.y, c.y});
    for (const Coord2f & p : {a, b, c}) {
        const Coord2f at = {p.x + MORE * (3 * p.x - a.x - b.x - c.x),
                            p.y + MORE * (3 * p.y - a.y - b.y - c.y)};
        const Coord2f art = {at.x / MAP_TILE_SIZE, ArtOfPlanks((top - at.y) / MAP_TILE_SIZE)};
        mesh.indices.push_back(static_cast<u16>(mesh.vertices.size()));
        const bool isEastern = !IsOnDeck(p.x + MAP_TILE_SIZE / 2, p.y);
        mesh.vertices.push_back({At(at.x, at.y, LIFT), isEastern ? eastern : VEC_UP, art, at, {}});
    }
}

Deck::Deck() : m_corners(std::begin(DECK_EDGE), std::end(DECK_EDGE)) {
    for (usize i = std::size(DECK_EDGE); i--;) m_corners.push_back({-DECK_EDGE[i].x, DECK_EDGE[i].y});
    for (usize side = 0; side < m_corners.size(); ++side) {
        const Coord2f from = m_corners[side], to = m_corners[(side + 1) % m_corners.size()],
                      out = Outwards(side);
        const f32 tiles = std::max(std::fabs(to.x - from.x), std::fabs(to.y - from.y)) / MAP_TILE_SIZE;
        AddEdge(side, tiles);
        for (f32 i = 0; i < tiles; ++i) {
            const Coord2f a = {Mix(from.x, to.x, i / tiles), Mix(from.y, to.y, i / tiles)},
                          b = {Mix(from.x, to.x, (i + 1) / tiles), Mix(from.y, to.y, (i + 1) / tiles)};
            AddPile({(a.x + b.x) / 2, (a.y + b.y) / 2}, out);
            const bool isAlphaTested = from.x != to.x && from.y != to.y;
            if (isAlphaTested) AddPlanks(a, b, out.x * out.y > 0 ? Coord2f{a.x, b.y} : Coord2f{b.x, a.y});
        }
    }
    const auto [half, end] = DECK_EDGE[0];
    for (f32 x = -half; x < half; x += MAP_TILE_SIZE)
        for (f32 y = end; y > end - DECK_END; y -= MAP_TILE_SIZE) {
            const Coord2f right = {x + MAP_TILE_SIZE, y}, below = {x, y - MAP_TILE_SIZE};
            AddPlanks({x, y}, right, below), AddPlanks(right, {right.x, below.y}, below);
        }
    mesh.baseImage = ImagePaint(128, 256, PaintDeck);
}

}  // namespace

void DeckWrite() {
    ModelFile model(PROP_DECK, {{MDL_NONE, {}}});
    model.AddTexturedMesh(Deck().skin, FINISH_PLAIN);
    model.Write();
}
