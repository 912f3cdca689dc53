#include "sandbox/builder/model/fur.h"
#include <algorithm>

// Not 0: compression drops the colour of texels with alpha 0, and filtering would show black edges.
constexpr f32 BACKGROUND_ALPHA = 0.25f;
// Paints strands on a transparent background, roots at the top, one cell per colour.
static Image PaintStrands(const std::vector<Color> & colors, const FurStrands & strands) {
    const f32 count = static_cast<f32>(strands.count), halfWidth = 0.975f / count;
    return ImagePaint(
        64 * static_cast<u32>(colors.size()), 64,
        [&](f32 u, f32 v) {
            const f32 cell = u * static_cast<f32>(colors.size()), x = cell - std::floor(cell);
            const Color & color = colors[std::min(static_cast<usize>(cell), colors.size() - 1)];
            Color texel = color * 0.8f;
            texel.a = BACKGROUND_ALPHA;
            for (u32 i = 0; i < strands.count; ++i) {
                const f32 root = 0.08f + 0.84f * (static_cast<f32>(i) + 0.5f) / count;
                // Not from 0: the texture repeats, so the roots would show again at the tips.
                const f32 start = 0.03f + 0.12f * HashFraction(i, 4, 7),
                          alongStrand = (v - start) / (0.55f + 0.43f * HashFraction(i, 1, 7) - start),
                          bend = (HashFraction(i, 2, 7) - 0.5f) * 0.22f * alongStrand * alongStrand;
                if (alongStrand < 0 || alongStrand > 1 ||
                    std::fabs(x - root - bend) > halfWidth * (1 - strands.taper * alongStrand))
                    continue;
                texel = color * (1.1f + strands.tipBrightness * (v - 0.5f) +
                                 strands.contrast * (HashFraction(i, 3, 7) - 0.5f));
                texel.a = 1;
            }
            return texel;
        },
        IMAGE_NOT_DITHERED);
}

Fur::Fur(const SdfModel & model, const Mesh & coat, const std::vector<Color> & colors,
         const FurStrands & strands)
    : m_model(model), m_coat(coat), m_colorCount(static_cast<f32>(colors.size())) {
    mesh.baseImage = PaintStrands(colors, strands);
}

bool Fur::FindSurface(const Coord3f & origin, const Coord3f & normal, Coord3f * position) const {
    constexpr f32 START_DISTANCE = 18;
    *position = origin + normal * START_DISTANCE;
    for (u32 step = 0; step < 24; ++step)  // sphere tracing
        *position = *position - normal * Clamp(m_model.Distance(*position), -6, 6);
    return MathDot3(*position - origin, normal) > 0 && std::fabs(m_model.Distance(*position)) < 0.3f;
}

void Fur::AddTuft(const Tuft & tuft) {
    Coord3f root;
    if (!FindSurface(tuft.origin, tuft.normal, &root)) return;
    const Coord3f strandDirection =
        Normalize(tuft.strandDirection - tuft.normal * MathDot3(tuft.strandDirection, tuft.normal));
    const Coord3f side = Cross(strandDirection, tuft.normal) * (tuft.length * tuft.width / 2);
    // The strands follow the surface and rise towards their tips.
    Coord3f spine[3] = {root - tuft.normal * (tuft.length * 0.06f)};
    for (u32 i = 1; i < 3; ++i) {
        const Coord3f previous = i == 1 ? root : spine[1],
                      direction = i == 1 ? strandDirection : Normalize(spine[1] - root);
        const Coord3f next = previous + direction * (tuft.length / 2), up = m_model.Normal(next);
        const f32 height = m_model.Distance(next) - tuft.tipHeight * tuft.length * (i == 1 ? 0.3f : 1);
        spine[i] = next - up * Clamp(height, -tuft.length * 0.4f, tuft.length * 0.4f);
    }
    Mesh quad = MeshGrid(
        1, 2, [&](f32 u, f32 v) { return spine[static_cast<u32>(v * 2 + 0.5f)] + side * (u * 2 - 1); });
    const auto nearest = std::min_element(
        m_coat.vertices.begin(), m_coat.vertices.end(), [&](const MeshVertex & a, const MeshVertex & b) {
            return MathLengthSq3(a.position - root) < MathLengthSq3(b.position - root);
        });
    for (MeshVertex & vertex : quad.vertices) {
        vertex.normal = tuft.normal;
        vertex.uv.x = (vertex.uv.x + static_cast<f32>(tuft.colorIndex)) / m_colorCount;
        std::copy(nearest->bones, nearest->bones + 4, vertex.bones);
    }
    MeshAppend(&mesh, quad);
}
