#include "sandbox/builder/model/icon.h"
#include "qv/composite/cps.h"
#include <algorithm>
#include <limits>

constexpr u32 SIDE = 64, VISIBLE_COLUMNS = 52;  // visible columns in each half of the image
constexpr u32 SAMPLES_PER_SIDE = 4;             // supersampling: samples per texel, in each direction
constexpr u32 SAMPLE_COLUMNS = VISIBLE_COLUMNS * SAMPLES_PER_SIDE, SAMPLE_ROWS = SIDE * SAMPLES_PER_SIDE;

struct IconSample {
    f32 depth = -std::numeric_limits<f32>::infinity();
    Color undyed = {0, 0, 0, 0};
    Color dyed = {0, 0, 0, 0};
};

struct Corner {  // of a triangle, projected
    f32 x;
    f32 y;
    f32 depth;
    Coord3f normal;
    Coord2f uv;
};

static Color SampleTexel(const Image & image, const Coord2f & position) {
    const auto toTexelIndex = [](f32 fraction, u32 side) {
        return std::min(static_cast<u32>(Clamp(fraction) * static_cast<f32>(side)), side - 1);
    };
    const u32 argb = image.argb[toTexelIndex(position.y, image.height) * image.width +
                                toTexelIndex(position.x, image.width)];
    const auto channel = [=](u32 shift) { return static_cast<f32>(argb >> shift & 0xFF) / 255; };
    return {channel(16), channel(8), channel(0), channel(24)};
}

static Color BlendOver(const Color & above, const Color & below) {  // alpha blending, not premultiplied
    const f32 alpha = above.a + below.a * (1 - above.a);
    if (alpha <= 0) return {0, 0, 0, 0};
    Color mixed = Mix(below, above, above.a / alpha);
    mixed.a = alpha;
    return mixed;
}

static Color BlendAdd(const Color & light, const Color & below) {  // additive blending
    return {Clamp(below.r + light.r), Clamp(below.g + light.g), Clamp(below.b + light.b), below.a};
}

// Lights a texel from the upper left, with a specular highlight.
static Color ApplyLight(Color color, const Coord3f & normal) {
    const Coord3f toLight = Normalize({0.5f, 0.62f, -0.6f}), toHighlight = Normalize(toLight + VEC_FRONT);
    const f32 specular = std::pow(std::max(MathDot3(normal, toHighlight), 0.0f), 24.0f) * 0.25f;
    const f32 diffuse = 0.62f + 0.75f * std::max(MathDot3(normal, toLight), 0.0f);
    const f32 alpha = color.a;
    color = color * diffuse + Color{specular, specular, specular};
    return {Clamp(color.r), Clamp(color.g), Clamp(color.b), alpha};
}

static void RasterizeTriangle(const Corner (&t)[3], const Mesh & mesh, Finish finish,
                              std::vector<IconSample> * samples) {
    constexpr Color SKIN_COLOR = {0.87f, 0.68f, 0.55f, 1};
    const f32 area = (t[1].x - t[0].x) * (t[2].y - t[0].y) - (t[2].x - t[0].x) * (t[1].y - t[0].y);
    if (std::fabs(area) < 1e-6f) return;
    const auto firstPixel = [](f32 a, f32 b, f32 c) {
        return static_cast<u32>(std::max(std::floor(std::min({a, b, c})), 0.0f));
    };
    const auto endPixel = [](f32 a, f32 b, f32 c, u32 end) {
        return std::min(static_cast<u32>(std::max(std::ceil(std::max({a, b, c})), 0.0f)), end);
    };
    for (u32 y = firstPixel(t[0].y, t[1].y, t[2].y); y < endPixel(t[0].y, t[1].y, t[2].y, SAMPLE_ROWS); ++y)
        for (u32 x = firstPixel(t[0].x, t[1].x, t[2].x); x < endPixel(t[0].x, t[1].x, t[2].x, SAMPLE_COLUMNS);
             ++x) {
            const f32 px = static_cast<f32>(x) + 0.5f, py = static_cast<f32>(y) + 0.5f;
            const f32 b = ((px - t[0].x) * (t[2].y - t[0].y) - (t[2].x - t[0].x) * (py - t[0].y)) / area;
            const f32 c = ((t[1].x - t[0].x) * (py - t[0].y) - (px - t[0].x) * (t[1].y - t[0].y)) / area;
            const f32 a = 1 - b - c;
            if (a < 0 || b < 0 || c < 0) continue;
            IconSample & sample = (*samples)[y * SAMPLE_COLUMNS + x];
            const f32 depth = t[0].depth * a + t[1].depth * b + t[2].depth * c;
            if (depth <= sample.depth) continue;
            const Coord3f normal = Normalize(t[0].normal * a + t[1].normal * b + t[2].normal * c);
            const Coord2f uv = {t[0].uv.x * a + t[1].uv.x * b + t[2].uv.x * c,
                                t[0].uv.y * a + t[1].uv.y * b + t[2].uv.y * c};
            Color base = SampleTexel(mesh.baseImage, uv), overlay = {0, 0, 0, 0};
            if (finish != FINISH_ALPHA_TEST) base.a = 1;
            if (base.a < 0.5f) continue;
            if (finish == FINISH_SKIN)
                base = {base.r * SKIN_COLOR.r, base.g * SKIN_COLOR.g, base.b * SKIN_COLOR.b, 1};
            if (mesh.overlayImage.width) overlay = SampleTexel(mesh.overlayImage, uv);
            base = ApplyLight(base, normal);
            if (finish == FINISH_DYED)
                sample = {depth, base, ApplyLight(overlay, normal)};
            else
                sample = {depth, finish == FINISH_GLOWING ? BlendAdd(overlay, base)
                                                          : BlendOver(ApplyLight(overlay, normal), base)};
        }
}

// Averages the samples of a texel.
static Color AverageSamples(const std::vector<IconSample> & samples, u32 x, u32 y,
                            Color IconSample::* layer) {
    Color sum = {0, 0, 0, 0};
    for (u32 i = 0; i < SAMPLES_PER_SIDE * SAMPLES_PER_SIDE; ++i) {
        const Color & color = samples[(y * SAMPLES_PER_SIDE + i / SAMPLES_PER_SIDE) * SAMPLE_COLUMNS +
                                      x * SAMPLES_PER_SIDE + i % SAMPLES_PER_SIDE].*
                              layer;
        sum = {sum.r + color.r * color.a, sum.g + color.g * color.a, sum.b + color.b * color.a,
               sum.a + color.a};
    }
    if (sum.a <= 0) return {0, 0, 0, 0};
    return {sum.r / sum.a, sum.g / sum.a, sum.b / sum.a, sum.a / (SAMPLES_PER_SIDE * SAMPLES_PER_SIDE)};
}

// Returns a dark outline, to separate the item from any background.
static Color GetOutlineColor(const std::vector<Color> & undyed, u32 x, u32 y) {
    constexpr Color OUTLINE_COLOR = {0.05f, 0.04f, 0.04f, 0};
    f32 coverage = 0;
    for (u32 i = 0; i < 9; ++i) {
        // wraps around below 0, and then fails the range check
        const u32 column = x + i % 3 - 1, row = y + i / 3 - 1;
        if (column < VISIBLE_COLUMNS && row < SIDE)
            coverage = std::max(coverage, undyed[row * VISIBLE_COLUMNS + column].a);
    }
    Color outline = OUTLINE_COLOR;
    outline.a = coverage * 0.75f;
    return outline;
}

void IconWrite(u32 fileId, const Mesh & mesh, Finish finish, const Rotation & rotation,
               const SourceLocation & location) {
    constexpr f32 MARGIN = 3.5f * SAMPLES_PER_SIDE;
    std::vector<Corner> corners;
    f32 x0 = 1e9f, x1 = -1e9f, y0 = 1e9f, y1 = -1e9f;
    for (const MeshVertex & vertex : mesh.vertices) {
        const Coord3f position = rotation * vertex.position;
        corners.push_back({-position.x, position.z, position.y, rotation * vertex.normal, vertex.uv});
    }
    for (const u16 index : mesh.indices) {
        const Corner & position = corners[index];
        x0 = std::min(x0, position.x), x1 = std::max(x1, position.x), y0 = std::min(y0, position.y),
        y1 = std::max(y1, position.y);
    }
    const f32 scale =
        std::min((SAMPLE_COLUMNS - 2 * MARGIN) / (x1 - x0), (SAMPLE_ROWS - 2 * MARGIN) / (y1 - y0));
    for (Corner & corner : corners) {
        corner.x = (corner.x - (x0 + x1) / 2) * scale + SAMPLE_COLUMNS / 2.0f;
        corner.y = (corner.y - (y0 + y1) / 2) * scale + SAMPLE_ROWS / 2.0f;
    }
    std::vector<IconSample> samples(SAMPLE_COLUMNS * SAMPLE_ROWS);
    for (usize i = 0; i + 2 < mesh.indices.size(); i += 3)
        RasterizeTriangle(
            {corners[mesh.indices[i]], corners[mesh.indices[i + 1]], corners[mesh.indices[i + 2]]}, mesh,
            finish, &samples);

    std::vector<Color> undyed;
    for (u32 i = 0; i < VISIBLE_COLUMNS * SIDE; ++i)
        undyed.push_back(
            AverageSamples(samples, i % VISIBLE_COLUMNS, i / VISIBLE_COLUMNS, &IconSample::undyed));
    const Image icon = ImagePaint(
        SIDE * 2, SIDE,
        [&](f32 u, f32 v) {
            const u32 x = static_cast<u32>(u * SIDE * 2), y = static_cast<u32>(v * SIDE);
            if (x % SIDE >= VISIBLE_COLUMNS) return Color{0, 0, 0, 0};
            if (x >= SIDE) return AverageSamples(samples, x - SIDE, y, &IconSample::dyed);
            return BlendOver(undyed[y * VISIBLE_COLUMNS + x], GetOutlineColor(undyed, x, y));
        },
        IMAGE_NOT_DITHERED);
    const TArray<u8> file = ImageEncode(icon, IMAGE_SINGLE_LEVEL);
    ContentWriteStream(fileId, CPS_ICON_STREAM, file.Data(), file.Count(), location);
}

Rotation IconDiagonalRotation() {
    return RotationBetween(VEC_FRONT, VEC_RIGHT, Normalize({-0.62f, 0, -0.78f}), VEC_FRONT);
}
