#include "sandbox/builder/model/fur.h"
#include <algorithm>

// Strands on a clear ground, their roots at the top, in each of the colours side by side.
constexpr f32 CLEAR = 0.25f;  // with 0 it would be stored without its colour, and edge the strands with black
static Image Strands(const std::vector<Color> & colors, const FurStrands & look) {
    constexpr u32 COUNT = 13;
    return ImagePaint(
        64 * static_cast<u32>(colors.size()), 64,
        [&](f32 u, f32 v) {
            const f32 place = u * static_cast<f32>(colors.size()), x = place - std::floor(place);
            const Color & color = colors[std::min(static_cast<usize>(place), colors.size() - 1)];
            Color paint = color * 0.8f;
            paint.a = CLEAR;
            for (u32 i = 0; i < COUNT; ++i) {
                const f32 root = 0.08f + 0.84f * (static_cast<f32>(i) + 0.5f) / COUNT;
                const f32 begin = 0.15f * HashFraction(i, 4, 7),
                          way = (v - begin) / (0.55f + 0.43f * HashFraction(i, 1, 7) - begin),
                          bent = (HashFraction(i, 2, 7) - 0.5f) * 0.22f * way * way;
                if (way < 0 || way > 1 || std::fabs(x - root - bent) > 0.075f * (1 - look.taper * way))
                    continue;
                paint =
                    color * (1.1f + look.rise * (v - 0.5f) + look.spread * (HashFraction(i, 3, 7) - 0.5f));
                paint.a = 1;
            }
            return paint;
        },
        false);
}

Fur::Fur(const SdfModel & solid, const Mesh & coat, const std::vector<Color> & colors, const SdfModel * ground,
         const FurStrands & strands)
    : m_solid(solid), m_ground(ground ? *ground : solid), m_coat(coat),
      m_colors(static_cast<f32>(colors.size())) {
    mesh.baseImage = Strands(colors, strands);
}

bool Fur::FindSurface(const Coord3f & middle, const Coord3f & out, Coord3f * at) const {
    constexpr f32 FAR = 18;
    *at = middle + out * FAR;
    for (u32 step = 0; step < 24; ++step) *at = *at - out * Clamp(m_solid.Distance(*at), -6, 6);
    return MathDot3(*at - middle, out) > 0 && std::fabs(m_solid.Distance(*at)) < 0.3f;
}

void Fur::AddTuft(const Tuft & tuft) {
    Coord3f at;
    if (!FindSurface(tuft.origin, tuft.normal, &at)) return;
    const Coord3f flow = Normalize(tuft.strandDirection - tuft.normal * MathDot3(tuft.strandDirection, tuft.normal));
    const Coord3f side = Cross(flow, tuft.normal) * (tuft.length * tuft.width / 2);
    // It follows the ground, and rises from it towards its tips.
    Coord3f line[3] = {at - tuft.normal * (tuft.length * 0.06f)};
    for (u32 i = 1; i < 3; ++i) {
        const Coord3f before = i == 1 ? at : line[1], way = i == 1 ? flow : Normalize(line[1] - at);
        const Coord3f ahead = before + way * (tuft.length / 2), up = m_ground.Normal(ahead);
        const f32 above = m_ground.Distance(ahead) - tuft.lift * tuft.length * (i == 1 ? 0.3f : 1);
        line[i] = ahead - up * Clamp(above, -tuft.length * 0.4f, tuft.length * 0.4f);
    }
    Mesh card = MeshGrid(
        1, 2, [&](f32 u, f32 v) { return line[static_cast<u32>(v * 2 + 0.5f)] + side * (u * 2 - 1); });
    const auto near = std::min_element(m_coat.vertices.begin(), m_coat.vertices.end(),
                                       [&](const MeshVertex & a, const MeshVertex & b) {
                                           return MathLengthSq3(a.position - at) < MathLengthSq3(b.position - at);
                                       });
    for (MeshVertex & vertex : card.vertices) {
        vertex.normal = tuft.normal;
        vertex.uv.x = (vertex.uv.x + static_cast<f32>(tuft.color)) / m_colors;
        std::copy(near->bones, near->bones + 4, vertex.bones);
    }
    MeshAppend(&mesh, card);
}
