#include "sandbox/content/people/garment.h"
#include <algorithm>

f32 FoldDisplacement(const Coord3f & p, f32 foldCount, f32 depth) {
    const f32 angle = std::atan2(std::fabs(p.x), p.y + 0.5f);
    return depth *
           std::sin(angle * foldCount + 1.6f * Noise({std::fabs(p.x) * 0.3f, p.y * 0.3f, p.z * 0.12f}) * 2);
}
f32 WrinkleDisplacement(const Coord3f & p, f32 depth) {
    return depth * (std::sin(p.z * 1.9f + 3 * Noise({std::fabs(p.x) * 0.5f, p.y * 0.5f, p.z * 0.3f})) * 0.5f +
                    Noise({std::fabs(p.x), p.y, p.z * 0.8f}) - 0.5f);
}

void Garment::Attach(const Sdf & shape, f32 blend, u8 bone, const Painter & painter) {
    model.Add(shape, blend);
    attached.emplace_back(shape, bone);
    paint = [previousPaint = paint, shape, painter](const SurfacePoint & point) {
        return shape.distance({std::fabs(point.position.x), point.position.y, point.position.z}) < 0.3f
                   ? painter(point)
                   : previousPaint(point);
    };
}

Color ForgedMetalColor(const SurfacePoint & point, const Color & color) {
    const Coord3f & normal = point.normal;
    const f32 up = -normal.z, level = std::hypot(normal.x, normal.y) + 0.01f;
    const f32 sky = SmoothStep(0.05f, 0.65f, up), ground = SmoothStep(-0.2f, -0.6f, up);
    const f32 streak =
        SmoothStep(0.93f, 1, (0.64f * std::fabs(normal.x) + 0.77f * std::fabs(normal.y)) / level) * level;
    const f32 scratches = Noise({point.position.x * 7, point.position.y * 7, point.position.z * 1.3f});
    return color * ((0.36f + 0.5f * sky + 0.12f * ground + 0.35f * streak) * (0.92f + 0.14f * scratches) *
                    SurfaceLight(point) * (0.72f + 0.28f * point.ambientOcclusion));
}
Color PlateEdgeColor(const Color & base, f32 distance) {
    const f32 shadow = SmoothBand(distance, -0.3f, -0.05f, 0.08f),
              rim = SmoothBand(distance, 0.06f, 0.22f, 0.06f);
    return Mix(base * (1 - 0.65f * shadow), SILVER, 0.65f * rim);
}
Color GoldTrimmedColor(const SurfacePoint & point, const Color & base, f32 position, f32 trimCentre,
                       f32 halfWidth) {
    const Color dark =
        Mix(base, Color{0.06f, 0.05f, 0.05f},
            0.6f * SmoothBand(position, trimCentre - halfWidth, trimCentre + halfWidth, 0.07f));
    return Mix(dark, MetalColor(point, GOLD * 0.9f),
               SmoothBand(position, trimCentre - halfWidth * 0.6f, trimCentre + halfWidth * 0.6f, 0.05f));
}
f32 HemPattern(f32 along, f32 height) {
    return std::fabs(std::fmod(along + 60, 1.6f) - 0.8f) * 0.8f + std::fabs(height) < 0.42f ? 1.0f : 0.0f;
}

Mesh GarmentMakeMesh(Sex sex, const std::function<void(const Wearer &, Garment *)> & design) {
    const Wearer wearer(sex);
    Garment garment;
    design(wearer, &garment);
    SdfModel boneModel = garment.boneModel;
    if (boneModel.IsEmpty()) {
        boneModel = wearer.body;
        BodyAddFoot(&boneModel, sex);
        BodyAddHand(&boneModel, sex);
        wearer.head.AddBoneInfluence(&boneModel);
    }
    for (const auto & [shape, bone] : garment.attached) boneModel.AddBoneInfluence(shape, bone);
    TriangleMesh surface =
        TriangleMeshMake(garment.model, garment.bounds, garment.cellSize, garment.openings);
    const Coord3f throat = ZUp(0, -1, wearer.NeckHeight() + 0.5f);
    TriangleMeshSimplify(&surface, garment.maxTriangles, [&](const Coord3f & p) {
        return Length(p - throat) < 4.6f ? 6.0f : 1.0f;  // faces are seen at close range
    });
    MeshParams params = {};
    params.model = &garment.model, params.boneModel = &boneModel;
    params.jointSoftness = garment.jointSoftness, params.normalStep = garment.normalStep;
    params.width = garment.textureWidth, params.height = garment.textureHeight;
    params.mirrorBones = MIRROR_BONES;
    params.painter =
        [&](const SurfacePoint & point) {  // a hidden layer gets a constant colour, which compresses better
            LayerColors colors = garment.paint(point);
            if (colors.overlay.a <= 0) colors.overlay = {DYE.r, DYE.g, DYE.b, 0};
            if (colors.overlay.a >= 1) colors.base = HIDE;
            return colors;
        };
    return MeshMake(surface, params);
}
