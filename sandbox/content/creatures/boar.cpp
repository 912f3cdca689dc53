// Gorse boars: high shoulders, a wedge-shaped head with tusks, and a crest of thorny bristles along the back.
#include "sandbox/builder/model/fur.h"
#include "sandbox/builder/model/materials.h"
#include "sandbox/content/creatures/creatures.h"
#include "sandbox/content/creatures/files.h"
#include "sandbox/content/creatures/wolf.h"

namespace {

constexpr Coord3f SNOUT = ZUp(0, 51, 42.6f);

SdfModel MakeBoarBody() {
    SdfModel boar = WolfMakeTrunk();
    // Arguments of Add: shape, blend radius, bone.
    boar.Add(SdfEllipsoid(ZUp(0, 12, 37.5f), {9.8f, 14, 17}), 4, CHEST);
    boar.Add(SdfEllipsoid(ZUp(0, -3, 33.5f), {10, 15, 12.5f}), 4, SPINE);
    boar.Add(SdfEllipsoid(ZUp(0, -18, 35), {8.6f, 10, 11.5f}), 4, PELVIS);
    boar.Add(SdfRoundCone(ZUp(0, 18, 43), ZUp(0, 33, 48), 9.5f, 6), 3, NECK);
    // Loft sections: position along the axis, half width, depth to the front, depth to the back.
    // Snout, lower jaw, ears.
    boar.Add(SdfLoft(ZUp(0, 35, 49.5f), SNOUT, VEC_UP,
                     {{0, 5, 5, 4.6f}, {8, 3.6f, 3.2f, 3}, {14.5f, 2.7f, 2.3f, 2.2f}, {17, 2.9f, 2.6f, 2.4f}},
                     0.1f),
             1.5f, HEAD);
    boar.Add(SdfRoundCone(ZUp(0, 36, 44.5f), ZUp(0, 47, 40.8f), 3.2f, 1.5f), 0.3f, JAW);
    WolfAddMirroredPair(&boar, SdfRoundCone(ZUp(2, 45, 42), ZUp(4.4f, 48, 42.8f), 0.9f, 0.7f), 0.2f,
                        JAW);  // tusks
    WolfAddMirroredPair(&boar, SdfRoundCone(ZUp(4.4f, 48, 42.8f), ZUp(4.8f, 48.6f, 48), 0.7f, 0.1f), 0.2f,
                        JAW);
    WolfAddMirroredPair(&boar, SdfEllipsoid(ZUp(5, 31.5f, 55), {0.9f, 2.2f, 4}, {-0.5f, 0.5f, 0}), 0.4f,
                        HEAD);
    boar.Add(SdfRoundCone(ZUp(0, -26, 40), ZUp(0, -33, 31), 1.5f, 0.8f), 1, TAIL);
    WolfAddLegs(&boar);
    return boar;
}

LayerColors PaintBristles(const SurfacePoint & point) {
    constexpr Color COAT = {0.25f, 0.19f, 0.14f}, FACE = {0.36f, 0.29f, 0.22f}, HOOF = {0.07f, 0.06f, 0.05f},
                    IVORY = {0.82f, 0.76f, 0.60f}, NOSE = {0.42f, 0.27f, 0.23f},
                    THORNS = {0.19f, 0.22f, 0.11f}, FLOWERS = {0.66f, 0.50f, 0.13f};
    const Coord3f & p = point.position;
    const f32 height = -p.z, x = std::fabs(p.x),
              hair = 0.6f + 0.35f * Noise({p.x * 1.9f, p.y * 0.3f, p.z * 1.9f}) +
                     0.35f * Noise({p.x * 4.5f, p.y * 0.5f, p.z * 4.5f}),
              eye = std::hypot(p.y - 39.5f, height - 51);
    if (x > 3.5f && p.y > 44.5f) return {IVORY * SurfaceLight(point), {0, 0, 0, 1}};
    if (eye < 0.42f && x > 2) return {{0.55f, 0.15f, 0.06f}, {0.12f, 0.03f, 0.01f}};
    Color color = Mix(COAT, FACE, SmoothStep(32, 42, p.y));
    // The colours of the crest above it, for distances where it is not drawn
    const f32 crest =
        SmoothStep(0.2f, 0.9f, -point.normal.z) * SmoothStep(40, 44, height) * SmoothStep(35, 30, p.y);
    color = Mix(color, Mix(THORNS, FLOWERS, SmoothStep(0.6f, 0.75f, Noise(p * 0.8f))), crest);
    color = Mix(color, HOOF,
                std::max(SmoothStep(3.6f, 3, height), SmoothStep(1.3f, 0.6f, eye) * (x > 2 ? 1.0f : 0.0f)));
    color = Mix(color * hair, NOSE, SmoothStep(49.6f, 50.2f, p.y));
    if (p.y > 51)
        color = color * (1 - 0.8f * SmoothStep(0.8f, 0.5f, std::hypot(x - 1.1f, height - 43)));  // nostrils
    return {color * ((0.45f + 0.55f * point.ambientOcclusion) * point.detailLight), {0, 0, 0, 1}};
}

// The crest, with the yellow flowers of gorse between the thorns, and shaggy flanks
Mesh MakeCrest(const SdfModel & boar, const Mesh & coat) {
    constexpr u32 FLOWERS = 3;
    Fur fur(boar, coat,
            {{0.20f, 0.15f, 0.11f}, {0.28f, 0.22f, 0.15f}, {0.21f, 0.25f, 0.12f}, {0.66f, 0.50f, 0.13f}},
            {.contrast = 0.5f, .tipBrightness = 0.5f, .taper = 0.95f});
    for (u32 row = 0; row < 17; ++row)
        for (u32 column = 0; column < 11; ++column) {
            const f32 y = 32 - 3.4f * static_cast<f32>(row),
                      angle = 0.3f * (static_cast<f32>(column) - (row % 2 ? 4.5f : 5)),
                      crest = SmoothStep(0.7f, 0.2f, std::fabs(angle)), random = HashFraction(row, column, 5);
            const bool isFlower = crest > 0 && random > 0.85f;
            fur.AddTuft({ZUp(0, y, 38 + 8 * SmoothStep(14, 32, y)),
                         {std::sin(angle), 0, -std::cos(angle)},
                         ZUp(0, -1, -0.4f * std::fabs(angle)),
                         6 + 3 * crest,
                         0.12f + 0.45f * crest,
                         isFlower ? FLOWERS : static_cast<u32>(random * FLOWERS)});
        }
    return fur.mesh;
}

}  // namespace

void WriteBoarModel() {
    constexpr u32 GRUNTS = 2;
    const SdfModel body = MakeBoarBody();
    WriteWolfBody(
        CREATURE_BOAR, body, PaintBristles, [&](const Mesh & coat) { return MakeCrest(body, coat); }, GRUNTS);
}
