#include "sandbox/builder/model/icon.h"
#include "qv/composite/cps.h"
#include <algorithm>
#include <limits>

constexpr u32 SIDE = 64, SHOWN = 52;  // columns that are seen of each half
constexpr u32 FINE = 4;               // rays a texel, along each side
constexpr u32 WIDE = SHOWN * FINE, HIGH = SIDE * FINE;

struct Ray {
    f32 depth = -std::numeric_limits<f32>::infinity();
    Color plain = {0, 0, 0, 0};
    Color dyed = {0, 0, 0, 0};
};

struct Corner {  // of a triangle, on the picture
    f32 x;
    f32 y;
    f32 depth;
    Coord3f normal;
    Coord2f art;
};

static Color Sample(const Image & picture, const Coord2f & at) {
    const auto texel = [](f32 share, u32 side) {
        return std::min(static_cast<u32>(Clamp(share) * static_cast<f32>(side)), side - 1);
    };
    const u32 argb = picture.argb[texel(at.y, picture.height) * picture.width + texel(at.x, picture.width)];
    const auto channel = [=](u32 shift) { return static_cast<f32>(argb >> shift & 0xFF) / 255; };
    return {channel(16), channel(8), channel(0), channel(24)};
}

static Color Over(const Color & above, const Color & below) {  // both as they are, not multiplied by alpha
    const f32 alpha = above.a + below.a * (1 - above.a);
    if (alpha <= 0) return {0, 0, 0, 0};
    Color mixed = Mix(below, above, above.a / alpha);
    mixed.a = alpha;
    return mixed;
}

static Color Shining(const Color & light, const Color & below) {  // nothing where the light is black
    return {Clamp(below.r + light.r), Clamp(below.g + light.g), Clamp(below.b + light.b), below.a};
}

// From the upper left, with a gleam where it mirrors the light.
static Color Lit(Color paint, const Coord3f & normal) {
    const Coord3f light = Normalize({0.5f, 0.62f, -0.6f}), half = Normalize(light + VEC_FRONT);
    const f32 shine = std::pow(std::max(MathDot3(normal, half), 0.0f), 24.0f) * 0.25f;
    const f32 share = 0.62f + 0.75f * std::max(MathDot3(normal, light), 0.0f);
    const f32 alpha = paint.a;
    paint = paint * share + Color{shine, shine, shine};
    return {Clamp(paint.r), Clamp(paint.g), Clamp(paint.b), alpha};
}

static void Trace(const Corner (&t)[3], const Mesh & skin, Finish finish, std::vector<Ray> * rays) {
    constexpr Color TAN = {0.87f, 0.68f, 0.55f, 1};
    const f32 area = (t[1].x - t[0].x) * (t[2].y - t[0].y) - (t[2].x - t[0].x) * (t[1].y - t[0].y);
    if (std::fabs(area) < 1e-6f) return;
    const auto from = [](f32 a, f32 b, f32 c) {
        return static_cast<u32>(std::max(std::floor(std::min({a, b, c})), 0.0f));
    };
    const auto to = [](f32 a, f32 b, f32 c, u32 end) {
        return std::min(static_cast<u32>(std::max(std::ceil(std::max({a, b, c})), 0.0f)), end);
    };
    for (u32 y = from(t[0].y, t[1].y, t[2].y); y < to(t[0].y, t[1].y, t[2].y, HIGH); ++y)
        for (u32 x = from(t[0].x, t[1].x, t[2].x); x < to(t[0].x, t[1].x, t[2].x, WIDE); ++x) {
            const f32 px = static_cast<f32>(x) + 0.5f, py = static_cast<f32>(y) + 0.5f;
            const f32 b = ((px - t[0].x) * (t[2].y - t[0].y) - (t[2].x - t[0].x) * (py - t[0].y)) / area;
            const f32 c = ((t[1].x - t[0].x) * (py - t[0].y) - (px - t[0].x) * (t[1].y - t[0].y)) / area;
            const f32 a = 1 - b - c;
            if (a < 0 || b < 0 || c < 0) continue;
            Ray & ray = (*rays)[y * WIDE + x];
            const f32 depth = t[0].depth * a + t[1].depth * b + t[2].depth * c;
            if (depth <= ray.depth) continue;
            const Coord3f normal = Normalize(t[0].normal * a + t[1].normal * b + t[2].normal * c);
            const Coord2f art = {t[0].art.x * a + t[1].art.x * b + t[2].art.x * c,
                                 t[0].art.y * a + t[1].art.y * b + t[2].art.y * c};
            Color under = Sample(skin.baseImage, art), over = {0, 0, 0, 0};
            if (finish != FINISH_ALPHA_TEST) under.a = 1;
            if (under.a < 0.5f) continue;
            if (finish == FINISH_SKIN) under = {under.r * TAN.r, under.g * TAN.g, under.b * TAN.b, 1};
            if (skin.overlayImage.width) over = Sample(skin.overlayImage, art);
            under = Lit(under, normal);
            if (finish == FINISH_DYED)
                ray = {depth, under, Lit(over, normal)};
            else
                ray = {depth,
                       finish == FINISH_GLOWING ? Shining(over, under) : Over(Lit(over, normal), under)};
        }
}

// The mean of a texel's rays.
static Color Mean(const std::vector<Ray> & rays, u32 x, u32 y, Color Ray::* layer) {
    Color sum = {0, 0, 0, 0};
    for (u32 i = 0; i < FINE * FINE; ++i) {
        const Color & p = rays[(y * FINE + i / FINE) * WIDE + x * FINE + i % FINE].*layer;
        sum = {sum.r + p.r * p.a, sum.g + p.g * p.a, sum.b + p.b * p.a, sum.a + p.a};
    }
    if (sum.a <= 0) return {0, 0, 0, 0};
    return {sum.r / sum.a, sum.g / sum.a, sum.b / sum.a, sum.a / (FINE * FINE)};
}

// A dark line around it, so that it stands out from any slot.
static Color Outline(const std::vector<Color> & plain, u32 x, u32 y) {
    constexpr Color ICON_GOLD = {0.05f, 0.04f, 0.04f, 0};
    f32 near = 0;
    for (u32 i = 0; i < 9; ++i) {
        const u32 column = x + i % 3 - 1, row = y + i / 3 - 1;  // below 0 is far to the right
        if (column < SHOWN && row < SIDE) near = std::max(near, plain[row * SHOWN + column].a);
    }
    Color ink = ICON_GOLD;
    ink.a = near * 0.75f;
    return ink;
}

void IconWrite(u32 fileId, const Mesh & skin, Finish finish, const Rotation & turn,
               const SourceLocation & place) {
    constexpr f32 MARGIN = 3.5f * FINE;
    std::vector<Corner> corners;
    f32 x0 = 1e9f, x1 = -1e9f, y0 = 1e9f, y1 = -1e9f;
    for (const MeshVertex & vertex : skin.vertices) {
        const Coord3f at = turn * vertex.position;
        corners.push_back({-at.x, at.z, at.y, turn * vertex.normal, vertex.uv});
    }
    for (const u16 index : skin.indices) {
        const Corner & at = corners[index];
        x0 = std::min(x0, at.x), x1 = std::max(x1, at.x), y0 = std::min(y0, at.y), y1 = std::max(y1, at.y);
    }
    const f32 scale = std::min((WIDE - 2 * MARGIN) / (x1 - x0), (HIGH - 2 * MARGIN) / (y1 - y0));
    for (Corner & corner : corners) {
        corner.x = (corner.x - (x0 + x1) / 2) * scale + WIDE / 2.0f;
        corner.y = (corner.y - (y0 + y1) / 2) * scale + HIGH / 2.0f;
    }
    std::vector<Ray> rays(WIDE * HIGH);
    for (usize i = 0; i + 2 < skin.indices.size(); i += 3)
        Trace({corners[skin.indices[i]], corners[skin.indices[i + 1]], corners[skin.indices[i + 2]]}, skin,
              finish, &rays);

    std::vector<Color> plain;
    for (u32 i = 0; i < SHOWN * SIDE; ++i) plain.push_back(Mean(rays, i % SHOWN, i / SHOWN, &Ray::plain));
    const Image picture = ImagePaint(
        SIDE * 2, SIDE,
        [&](f32 u, f32 v) {
            const u32 x = static_cast<u32>(u * SIDE * 2), y = static_cast<u32>(v * SIDE);
            if (x % SIDE >= SHOWN) return Color{0, 0, 0, 0};
            if (x >= SIDE) return Mean(rays, x - SIDE, y, &Ray::dyed);
            return Over(plain[y * SHOWN + x], Outline(plain, x, y));
        },
        false);
    const TArray<u8> file = ImageEncode(picture, IMAGE_SINGLE_LEVEL);
    ContentWriteStream(fileId, CPS_ICON_STREAM, file.Data(), file.Count(), place);
}

Rotation IconDiagonalRotation() { return RotationBetween(VEC_FRONT, VEC_RIGHT, Normalize({-0.62f, 0, -0.78f}), VEC_FRONT); }
