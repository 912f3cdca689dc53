// Headgear. It leaves room for hair, which is at most 1 unit thick.
#include "sandbox/content/people/clothes.h"
#include "sandbox/content/people/face.h"
#include <algorithm>

namespace {

void AddBand(const Head & head, f32 minHeight, f32 maxHeight, Garment * garment) {  // around the hair
    garment->model.Add(
        SdfIntersect(SdfShell(head.Ellipsoid(0, -0.6f, 5.8f, 3.9f, 4.95f, 5.05f), 0.5f),
                     SdfSlab(-head.chin.z + minHeight * head.scale, -head.chin.z + maxHeight * head.scale)));
}

void MakeHelm(const Wearer & wearer, Garment * garment) {
    const Head head = wearer.head;  // its ellipsoids: x, y, height, three radii
    const f32 scale = head.scale;
    garment->model.Add(head.Ellipsoid(0, -0.3f, 5.3f, 3.85f, 4.9f, 5.3f));
    // Loft sections: position along the axis, half width, depth to the front, depth to the back.
    garment->model.Add(SdfLoft(head.At(0, -0.3f, -0.6f), head.At(0, -0.3f, 5), VEC_FRONT,
                               {{0, 3.9f * scale, 4.7f * scale, 4.6f * scale},
                                {5 * scale, 3.85f * scale, 4.8f * scale, 4.9f * scale}},
                               0.1f),
                       0.4f);
    garment->model.Add(SdfIntersect(head.Ellipsoid(0, -0.6f, 5.6f, 4.5f, 5.6f, 6.0f),
                                    SdfBox(head.At(0, -1, 9), Coord3f{0.4f, 6, 4} * scale, 0.3f)),
                       0.4f);  // the comb
    // An opening for the face, with a nose guard
    garment->model.Subtract(SdfBox(head.At(0, 5, 1.6f), Coord3f{1.1f, 3.4f, 3.4f} * scale, 0.3f));
    garment->model.Subtract(SdfBox(head.At(0, 5, 4.7f), Coord3f{2.9f, 3.4f, 0.85f} * scale, 0.4f));
    garment->model.Subtract(head.Ellipsoid(0, -0.2f, 3.6f, 3.4f, 4.35f, 5.9f));
    garment->model.Add(SdfBox(head.At(0, 4.45f, 4.8f), Coord3f{0.38f, 0.3f, 1.9f} * scale, 0.15f), 0.1f);
    garment->paint = [=](const SurfacePoint & point) {
        const f32 height = head.Height(point.position),
                  rim = std::max(SmoothStep(0.1f, 0, height), SmoothBand(height, 5.8f, 6.4f, 0.05f));
        Color overlay = ClothColor(point, DYE * 1.1f);
        overlay.a = std::fabs(point.position.x) < 0.5f * scale &&
                            head.Skull(1.35f).distance(point.position) > 0 && height > 4
                        ? 1
                        : 0;
        return LayerColors{Mix(ForgedMetalColor(point, STEEL * 1.2f), MetalColor(point, GOLD), rim), overlay};
    };
}

void MakeHood(const Wearer & wearer, Garment * garment) {  // open around the face
    const Head head = wearer.head;                         // its ellipsoids: x, y, height, three radii
    const f32 scale = head.scale;
    garment->model.Add(head.Ellipsoid(0, -0.7f, 5.4f, 4.3f, 5.4f, 5.1f));
    garment->model.Add(head.Cone(head.At(0, -2.4f, 6.6f), head.At(0, -5.4f, 6.9f), 2.8f, 0.6f), 1.5f);
    // Loft sections: position along the axis, half width, depth to the front, depth to the back.
    garment->model.Add(SdfLoft(head.At(0, -1.2f, -3.0f), head.At(0, -0.8f, 3), VEC_FRONT,
                               {{0, 5.8f * scale, 5.0f * scale, 5.2f * scale},
                                {2.4f * scale, 5.0f * scale, 4.9f * scale, 5.0f * scale},
                                {6 * scale, 4.1f * scale, 4.7f * scale, 4.6f * scale}},
                               0.1f),
                       1);
    garment->model.Displace([](const Coord3f & p) { return 0.25f + WrinkleDisplacement(p, 0.3f); });
    const Sdf opening = head.Ellipsoid(0, 3.6f, 3.9f, 2.75f, 3.6f, 4.0f);
    garment->model.Subtract(opening, 0.3f);
    garment->model.Subtract(head.Ellipsoid(0, -0.5f, 4.6f, 3.5f, 4.2f, 4.9f));
    garment->paint = [=](const SurfacePoint & point) {
        Color overlay = ClothColor(point, DYE);
        overlay.a = 1 - SmoothStep(0.65f, 0.5f, std::fabs(opening.distance(point.position)));
        return LayerColors{LeatherColor(point, HIDE), overlay};
    };
}

void MakeCirclet(const Wearer & wearer, Garment * garment) {
    const Head head = wearer.head;  // its ellipsoids: x, y, height, three radii
    const Coord3f stone = head.At(0, 4.1f, 7.0f);
    garment->model.Add(
        SdfIntersect(SdfShell(head.Ellipsoid(0, -0.4f, 5.8f, 3.45f, 4.45f, 4.6f), 0.35f),
                     SdfSlab(-head.chin.z + 6.6f * head.scale, -head.chin.z + 7.3f * head.scale)));
    garment->model.Add(head.Ellipsoid(0, 3.95f, 7.0f, 0.65f, 0.45f, 0.85f), 0.1f);
    garment->cellSize = 0.2f;
    garment->maxTriangles = 140;
    garment->textureWidth = garment->textureHeight = 64;
    garment->paint = [=](const SurfacePoint & point) {
        Color overlay = DYE * (0.8f + 0.9f * SmoothStep(0.2f, 0.9f, -point.normal.z + point.normal.y * 0.4f));
        overlay.a = Length(point.position - stone) < 0.72f * head.scale ? 1 : 0;
        return LayerColors{MetalColor(point, GOLD), overlay};
    };
}

void MakeSunHalo(const Wearer & wearer, Garment * garment) {  // a halo behind the head
    const Head head = wearer.head;
    const f32 scale = head.scale;
    const Coord3f centre = head.At(0, -4.9f, 8.4f);
    AddBand(head, 6.6f, 7.6f, garment);
    garment->model.Add(SdfTorus(centre, {0, 1, 0}, 5.6f * scale, 0.5f * scale), 0.1f);
    for (u32 i = 0; i < 6; ++i) {
        const f32 angle = -0.35f + static_cast<f32>(i) * 0.32f, length = i % 2 ? 8.0f : 9.6f;
        const Coord3f direction = ZUp(std::cos(angle), 0, std::sin(angle));
        garment->model.Add(head.Cone(centre + direction * (5.6f * scale),
                                     centre + direction * (length * scale), 0.62f, 0.18f),
                           0.1f);
    }
    garment->paint = [=](const SurfacePoint & point) {
        Color overlay = DYE * 1.3f;
        overlay.a =
            Length(point.position - centre) < 5.5f * scale && head.Height(point.position) > 7.8f ? 1 : 0;
        return LayerColors{MetalColor(point, GOLD * 1.15f), overlay};
    };
}

void MakeHorns(const Wearer & wearer, Garment * garment) {
    const Head head = wearer.head;
    const Coord3f path[] = {head.At(3.2f, -0.6f, 7.4f), head.At(6.2f, -1.6f, 8.6f),
                            head.At(8.0f, -1.2f, 11.6f), head.At(7.2f, 0.4f, 15.2f)};
    constexpr f32 RADII[] = {1.35f, 1.15f, 0.8f, 0.2f};
    AddBand(head, 6.4f, 7.8f, garment);
    for (u32 i = 0; i < 3; ++i)
        garment->model.Add(head.Cone(path[i], path[i + 1], RADII[i], RADII[i + 1]), 0.3f);
    garment->paint = [=](const SurfacePoint & point) {
        const f32 height = head.Height(point.position),
                  ring = 0.75f + 0.25f * std::sin(height * 7 + point.position.x * 3);
        Color overlay = LeatherColor(point, DYE * 0.7f);
        overlay.a = point.position.x > 3.9f * head.scale ? 0 : 1;
        return LayerColors{
            ClothColor(point, Mix(BONE * 1.2f, ASH * 0.5f, SmoothStep(11, 15.5f, height))) * ring, overlay};
    };
}

void MakeGlassFan(const Wearer & wearer, Garment * garment) {
    constexpr f32 FAN_FOOT_HEIGHT = 6.6f;
    const Head head = wearer.head;
    AddBand(head, FAN_FOOT_HEIGHT, 7.5f, garment);
    const auto angleAt = [=](const Coord3f & p) {
        return std::atan2(std::fabs(p.x), (head.Height(p) - FAN_FOOT_HEIGHT) * head.scale);
    };
    const auto radiusAt = [=](const Coord3f & p) {
        return std::hypot(p.x / head.scale, head.Height(p) - FAN_FOOT_HEIGHT);
    };
    garment->model.Add(
        {[=](const Coord3f & p) {
             const f32 rim = 7.9f - 0.8f * angleAt(p) + 0.55f * std::fabs(std::cos(angleAt(p) * 4.2f));
             const f32 planeDistance =
                 std::fabs(p.y - 1.4f * head.scale + 0.18f * (head.Height(p) - FAN_FOOT_HEIGHT)) - 0.32f;
             return std::max({0.8f * (radiusAt(p) - rim) * head.scale, planeDistance,
                              (7.2f - head.Height(p)) * head.scale});
         },
         head.At(0, 0, 10), 12},
        0.05f);
    garment->paint = [=](const SurfacePoint & point) {
        const f32 height = head.Height(point.position), radius = radiusAt(point.position),
                  rayPosition = angleAt(point.position) * 4.2f / 3.1415927f;
        const f32 blade =
            std::fabs(rayPosition - std::floor(rayPosition + 0.5f));  // 0 in the middle of a ray
        const f32 glass = height > 7.6f && radius > 4.6f
                              ? SmoothStep(0.36f, 0.30f, blade) *
                                    SmoothStep(7.7f, 7.4f, radius + 0.8f * angleAt(point.position))
                              : 0;
        const f32 gleam =
            SmoothBand(std::fmod(point.position.x * 0.8f + height + 20, 3.1f), 0.4f, 1.0f, 0.15f);
        Color overlay = DYE;
        overlay.a = SmoothBand(height, 6.8f, 7.3f, 0.05f);
        return LayerColors{Mix(MetalColor(point, SILVER),
                               Mix(Color{0.36f, 0.50f, 0.62f}, Color{0.95f, 0.98f, 1.0f}, gleam), glass),
                           overlay};
    };
}

void MakeWeatherHat(const Wearer & wearer, Garment * garment) {  // with a point bent by the wind
    const Head head = wearer.head;                               // its ellipsoids: x, y, height, three radii
    const Coord3f path[] = {head.At(0, -0.5f, 8.2f), head.At(0, -1.2f, 13.5f), head.At(0, -3.8f, 17.5f),
                            head.At(0, -7.6f, 18.6f)};
    constexpr f32 RADII[] = {4.7f, 2.9f, 1.6f, 0.4f};
    garment->model.Add(head.Ellipsoid(0, -0.5f, 7.6f, 8.6f, 9.2f, 0.75f, {0.06f, 0, 0}));
    for (u32 i = 0; i < 3; ++i)
        garment->model.Add(head.Cone(path[i], path[i + 1], RADII[i], RADII[i + 1]), 0.5f);
    garment->model.Subtract(head.Ellipsoid(0, -0.4f, 5.6f, 3.9f, 4.9f, 5.0f));
    garment->model.Displace(
        [=](const Coord3f & p) { return head.Height(p) > 9 ? WrinkleDisplacement(p, 0.4f) : 0; });
    garment->paint = [=](const SurfacePoint & point) {
        const f32 height = head.Height(point.position),
                  radius = std::hypot(point.position.x, point.position.y + 0.5f) / head.scale;
        const f32 ribbon = SmoothBand(height, 8.6f, 10.0f, 0.06f), rim = SmoothStep(7.7f, 7.9f, radius);
        Color overlay = ClothColor(point, DYE * 0.9f);
        overlay.a = 1 - std::max(ribbon, rim);
        return LayerColors{Mix(ClothColor(point, SKY), MetalColor(point, GOLD), rim), overlay};
    };
}

void MakeStrawHat(const Wearer & wearer, Garment * garment) {
    const Head head = wearer.head;  // its ellipsoids: x, y, height, three radii
    garment->model.Add(head.Cone(head.At(0, -0.4f, 7.9f), head.At(0, -0.4f, 10.2f), 4.4f, 3.2f));
    garment->model.Add(head.Ellipsoid(0, -0.4f, 7.6f, 10.6f, 11.0f, 1.5f), 0.8f);
    garment->model.Subtract(head.Ellipsoid(0, -0.4f, 5.4f, 9.6f, 10.0f, 2.0f));
    garment->model.Subtract(head.Ellipsoid(0, -0.4f, 5.6f, 3.9f, 4.9f, 5.2f));
    garment->paint = [=](const SurfacePoint & point) {
        const f32 radius = std::hypot(point.position.x, point.position.y + 0.4f) / head.scale;
        const f32 weave = 0.8f + 0.2f * std::sin(radius * 9) *
                                     std::sin(std::atan2(point.position.x, point.position.y) * 40);
        Color overlay = ClothColor(point, DYE);
        overlay.a = SmoothBand(head.Height(point.position), 8.9f, 10.2f, 0.06f) * (radius < 5.5f ? 1 : 0);
        return LayerColors{ClothColor(point, STRAW * 1.1f) * weave, overlay};
    };
}

void MakeMask(const Wearer & wearer, Garment * garment) {  // a cloth over nose and mouth, tied at the back
    const Head head = wearer.head;
    const f32 scale = head.scale;
    const auto topAt = [=](const Coord3f & p) {
        return 4.3f + 0.12f * (p.y / scale - 2);
    };  // above the nose, below the ears
    // The cloth follows the largest face, with space for a full beard. It is solid: a thin shell would be pierced by
    // the skin.
    Face face;
    face.jaw = 1.16f, face.nose = wearer.IsWoman() ? 1.2f : 1.3f, face.cheek = 0.2f, face.chin = 0.2f;
    SdfModel covered;
    FaceAdd(&covered, wearer.sex, face);
    if (!wearer.IsWoman()) covered.Add(head.Ellipsoid(0, 2.7f, 0.1f, 1.5f, 1.2f, 1.1f), 0.8f);
    covered.Add(head.Cone(head.At(0, 3.5f, 3.4f), head.At(0, 3.1f, 0.9f), 1.0f, 0.9f), 1.5f);
    const f32 chinThickness = wearer.IsWoman() ? 0.45f : 0.75f;
    garment->model.Add(
        {[=](const Coord3f & p) {
             const Coord3f local = head.ToHeadSpace(p);
             const f32 front = SmoothStep(0, 2.5f, local.y), rim = SmoothStep(1.5f, 0, topAt(p) - local.z);
             return covered.Distance(p) - Mix(0.8f, Mix(chinThickness, 0.4f, rim), front) * scale;
         },
         head.At(0, 0, 4), 9 * scale});
    garment->model.Displace([](const Coord3f & p) { return WrinkleDisplacement(p, 0.12f); });
    garment->model.Intersect(
        {[=](const Coord3f & p) { return (head.Height(p) - topAt(p)) * scale; }, head.At(0, 0, 4), 20});
    garment->model.Subtract(SdfPlane(head.At(0, 0, -0.6f), Normalize(ZUp(0, 0.5f, 1))));
    garment->model.Subtract(head.Ellipsoid(0, -1.0f, -0.6f, 6, 2.6f, 1.6f));  // around the neck
    garment->model.Add(head.Ellipsoid(0, -5.2f, 3.4f, 1.3f, 0.8f, 0.9f), 0.4f);
    garment->model.Add(head.Cone(head.At(0.5f, -5.3f, 3.2f), head.At(1.5f, -6.2f, -1.5f), 0.5f, 0.7f), 0.2f);
    garment->paint = [=](const SurfacePoint & point) {
        const f32 hem = std::fabs(head.Height(point.position) - topAt(point.position) + 0.5f);
        Color overlay = ClothColor(point, DYE * 0.85f) * (1 - 0.35f * SmoothStep(0.14f, 0.06f, hem));
        return LayerColors{{}, overlay};
    };
}

void MakeVeil(const Wearer & wearer, Garment * garment) {  // from a band of coins down to the shoulders
    const Head head = wearer.head;                         // its ellipsoids: x, y, height, three radii
    const f32 scale = head.scale;
    garment->maxTriangles = 340;
    garment->model.Add(head.Ellipsoid(0, -0.8f, 5.9f, 4.4f, 5.4f, 5.2f));
    // Loft sections: position along the axis, half width, depth to the front, depth to the back.
    garment->model.Add(SdfLoft(head.At(0, -2.4f, -5.5f), head.At(0, -1.2f, 6), VEC_FRONT,
                               {{0, 7.4f * scale, 1.6f * scale, 4.0f * scale},
                                {5.5f * scale, 5.4f * scale, 2.6f * scale, 4.2f * scale},
                                {11.5f * scale, 4.1f * scale, 4.0f * scale, 4.2f * scale}},
                               0.1f),
                       0.6f);
    garment->model.Displace([](const Coord3f & p) { return 0.1f + FoldDisplacement(p, 12, 0.22f); });
    garment->model.Subtract(SdfIntersect(SdfPlane(head.At(0, 1.4f, 0), {0, -1, 0}),
                                         SdfPlane(head.At(0, 0, 7.2f), Normalize(ZUp(0, 0.2f, 1)))));
    garment->model.Subtract(head.Ellipsoid(0, -0.5f, 4.6f, 3.85f, 4.4f, 5.4f));
    garment->model.Subtract(SdfLoft(
        head.At(0, -2.2f, -7), head.At(0, -1.2f, 4), VEC_FRONT,
        {{0, 7.0f * scale, 4 * scale, 3.4f * scale}, {11 * scale, 3.9f * scale, 4 * scale, 3.9f * scale}},
        0.1f));
    garment->paint = [=](const SurfacePoint & point) {
        const f32 height = head.Height(point.position),
                  around = std::atan2(point.position.x, point.position.y + 0.6f);
        const f32 band = SmoothBand(height, 7.0f, 8.3f, 0.06f),
                  coin = SmoothStep(
                      0.42f, 0.34f,
                      std::hypot((std::fmod(around * 4 + 40, 1.0f) - 0.5f) * 1.1f, height - 7.65f));
        Color overlay = ClothColor(point, DYE * 1.05f);
        overlay.a = 1 - std::max(band, SmoothStep(-4.3f, -4.6f, height));
        return LayerColors{
            Mix(ClothColor(point, BONE * 0.5f), MetalColor(point, GOLD * 1.2f), std::max(coin, 1 - band)),
            overlay};
    };
}

// a helmet that leaves the face free, with a brush from ear to ear
void MakeCrest(const Wearer & wearer, Garment * garment) {
    const Head head = wearer.head;  // its ellipsoids: x, y, height, three radii
    const f32 scale = head.scale;
    const Sdf brush = SdfIntersect(head.Ellipsoid(0, -0.8f, 7.6f, 7.4f, 9, 8.0f),
                                   SdfBox(head.At(0, -0.8f, 13), Coord3f{12, 1.2f, 6} * scale, 0.3f));
    const Sdf cap = head.Ellipsoid(0, -0.5f, 5.4f, 4.6f, 5.6f, 5.7f);
    garment->model.Add(cap);
    garment->model.Add(brush, 0.1f);
    garment->model.Intersect(SdfPlane(head.At(0, 0, 5.6f), Normalize(ZUp(0, 0.35f, -1))));  // higher in front
    garment->model.Subtract(head.Ellipsoid(0, -0.4f, 5.0f, 3.9f, 4.9f, 5.4f));
    garment->paint = [=](const SurfacePoint & point) {
        const f32 height = head.Height(point.position),
                  angle = std::atan2(std::fabs(point.position.x), height - 6.4f);
        if (cap.distance(point.position) < 0.3f)
            return LayerColors{Mix(ForgedMetalColor(point, STEEL * 1.2f), MetalColor(point, GOLD),
                                   SmoothBand(height, 6.6f, 7.4f, 0.05f))};
        Color overlay = ClothColor(point, DYE * 1.1f) * (0.85f + 0.15f * std::sin(angle * 40));
        overlay.a = 1 - SmoothBand(std::fmod(angle * 2.2f, 1.0f), 0.3f, 0.65f, 0.03f);
        return LayerColors{ClothColor(point, LINEN * 1.25f), overlay};
    };
}

// A steel helmet with a brim against arrows and rain
void MakeKettleHat(const Wearer & wearer, Garment * garment) {
    const Head head = wearer.head;  // its ellipsoids: x, y, height, three radii
    garment->model.Add(head.Ellipsoid(0, -0.5f, 6.6f, 4.4f, 5.4f, 4.9f));
    garment->model.Add(head.Ellipsoid(0, -0.5f, 7.0f, 7.8f, 8.4f, 1.0f), 0.6f);
    garment->model.Subtract(head.Ellipsoid(0, -0.5f, 5.0f, 7.2f, 7.8f, 1.9f));
    garment->model.Subtract(head.Ellipsoid(0, -0.4f, 5.4f, 3.9f, 4.9f, 5.4f));
    garment->paint = [=](const SurfacePoint & point) {
        const f32 height = head.Height(point.position),
                  radius = std::hypot(point.position.x, point.position.y + 0.5f) / head.scale;
        Color overlay = ClothColor(point, DYE * 1.1f);
        overlay.a = SmoothBand(height, 8.2f, 9.3f, 0.06f) * (radius < 5.6f ? 1 : 0);
        return LayerColors{ForgedMetalColor(point, STEEL * 1.25f), overlay};
    };
}

void MakeBeret(const Wearer & wearer, Garment * garment) {  // wide and soft, on a golden band
    const Head head = wearer.head;                          // its ellipsoids: x, y, height, three radii
    garment->model.Add(head.Ellipsoid(0, -0.4f, 5.6f, 4.6f, 5.6f, 5.6f));
    garment->model.Intersect(SdfPlane(head.At(0, 0, 6.6f), {0, 0, 1}));
    garment->model.Add(head.Ellipsoid(0, -1.2f, 10, 7.6f, 8.0f, 2.2f, {0.16f, 0, 0}), 0.4f);
    garment->model.Subtract(head.Ellipsoid(0, -0.4f, 5.4f, 3.9f, 4.9f, 4.6f));
    garment->paint = [=](const SurfacePoint & point) {
        const f32 height = head.Height(point.position),
                  fold = std::sin(std::atan2(point.position.x, point.position.y + 1) * 14);
        Color overlay = ClothColor(point, DYE * 0.9f) * (0.9f + 0.1f * fold);
        overlay.a = SmoothStep(7.8f, 8, height + 0.16f * point.position.y / head.scale);
        return LayerColors{MetalColor(point, GOLD * 1.1f), overlay};
    };
}

void MakeLinenCap(const Wearer & wearer, Garment * garment) {  // gathered at the back, where it holds a bun
    const Head head = wearer.head;                             // its ellipsoids: x, y, height, three radii
    garment->maxTriangles = 260;
    garment->model.Add(head.Ellipsoid(0, -0.7f, 6.2f, 4.8f, 5.8f, 5.6f));
    garment->model.Add(head.Ellipsoid(0, -2.4f, 5.0f, 5.1f, 5.4f, 4.2f), 0.8f);
    garment->model.Displace([=](const Coord3f & p) {
        return 0.3f * std::sin(std::atan2(p.x, p.y) * 11) * SmoothStep(6, 9, head.Height(p));
    });
    garment->model.Subtract(SdfPlane(head.At(0, 3.6f, 7.9f), Normalize(ZUp(0, -0.9f, 1))));
    garment->model.Subtract(SdfPlane(head.At(0, 0, 2.2f), ZUp(0, 0, 1)));
    garment->model.Subtract(head.Skull(0.3f));
    garment->paint = [](const SurfacePoint & point) { return LayerColors{ClothColor(point, LINEN)}; };
}

}  // namespace

void HeadgearMake(const Wearer & wearer, Outfit outfit, Garment * garment) {
    garment->bounds = {{-1, -8, wearer.head.chin.z - 13 * wearer.head.scale}, {8, 8, wearer.head.chin.z + 5}};
    garment->cellSize = 0.35f;
    garment->maxTriangles = 230;
    outfit == PLATE     ? MakeHelm(wearer, garment)
    : outfit == LEATHER ? MakeHood(wearer, garment)
                        : MakeCirclet(wearer, garment);
}

void HeadgearMakeForTrade(const Wearer & wearer, Trade trade, Garment * garment) {
    constexpr void (*MAKERS[TRADES])(const Wearer &, Garment *) = {
        MakeSunHalo, MakeHorns, MakeGlassFan, MakeWeatherHat, MakeStrawHat, MakeCrest,
        MakeMask,    MakeVeil,  MakeLinenCap, MakeKettleHat,  MakeBeret};
    garment->bounds = {{-1, -13, wearer.head.chin.z - 24 * wearer.head.scale},
                       {14, 13, wearer.head.chin.z + 7}};
    garment->cellSize = 0.32f;
    garment->maxTriangles = 180;
    garment->textureWidth = garment->textureHeight = 128;
    MAKERS[trade](wearer, garment);
}
