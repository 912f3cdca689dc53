// The thornwalker's hound. Drooping ears, a raised tail and a collar distinguish it from wolves.
#include "sandbox/builder/model/materials.h"
#include "sandbox/content/creatures/creatures.h"
#include "sandbox/content/creatures/files.h"
#include "sandbox/content/creatures/wolf.h"

namespace {

constexpr Coord3f COLLAR = ZUp(0, 25.4f, 44.1f), COLLAR_AXIS = ZUp(0, 0.84f, 0.543f),
                  BELL = ZUp(0, 29.3f, 38);

SdfModel MakeHoundBody() {
    SdfModel hound = WolfMakeTrunk();
    // Arguments of Add: shape, blend radius, bone.
    // Loft sections: position along the axis, half width, depth to the front, depth to the back.
    // Muzzle, nose, ears, lower jaw.
    hound.Add(SdfLoft(ZUp(0, 37, 49.8f), ZUp(0, 48.5f, 47), VEC_UP,
                      {{0, 3.6f, 3, 3}, {6, 2.7f, 2.2f, 2.5f}, {11.5f, 2.2f, 1.7f, 2}}),
              1.4f, HEAD);
    hound.Add(SdfSphere(ZUp(0, 49.2f, 48.3f), 1.1f), 0.2f, HEAD);
    WolfAddMirroredPair(&hound,
                        SdfIntersect(SdfRoundCone(ZUp(4, 34.6f, 53.6f), ZUp(6.3f, 36.2f, 46.6f), 2, 2.9f),
                                     SdfEllipsoid(ZUp(5.5f, 35.6f, 49.8f), {1, 4, 7}, {0, 0.3f, 0})),
                        0.3f, HEAD);
    hound.Add(SdfLoft(ZUp(0, 37, 46.8f), ZUp(0, 46.5f, 44.8f), VEC_UP,
                      {{0, 2.8f, 1, 1.5f}, {6, 1.9f, 0.7f, 1}, {9.5f, 1.5f, 0.6f, 0.8f}}),
              0.25f, JAW);
    hound.Add(SdfRoundCone(ZUp(0, -26, 39.5f), ZUp(0, -35, 43.5f), 2.4f, 2), 1.5f, TAIL);
    hound.Add(SdfRoundCone(ZUp(0, -35, 43.5f), ZUp(0, -40, 51), 2, 1.5f), 0.8f, TAIL);
    hound.Add(SdfRoundCone(ZUp(0, -40, 51), ZUp(0, -40, 58.5f), 1.5f, 0.6f), 0.8f, TAIL);
    WolfAddLegs(&hound);
    hound.Add(SdfTorus(COLLAR, COLLAR_AXIS, 5.9f, 0.8f), 0.1f, NECK);
    hound.Add(SdfSphere(BELL, 1.3f), 0.1f, NECK);
    return hound;
}

LayerColors PaintFur(const SurfacePoint & point) {
    constexpr Color RUSSET = {0.47f, 0.25f, 0.12f}, SADDLE = {0.17f, 0.12f, 0.09f},
                    WHITE = {0.84f, 0.79f, 0.70f}, BLACK_OVERLAY = {0, 0, 0, 1};
    const Coord3f & p = point.position;
    const f32 height = -p.z, x = std::fabs(p.x), patches = 5 * (Noise(p * 0.28f) - 0.5f);
    const Coord3f fromCollar = p - COLLAR;
    const f32 collarHeight = MathDot3(fromCollar, COLLAR_AXIS);
    if (Length(p - BELL) < 1.6f) return {MetalColor(point, GOLD), BLACK_OVERLAY};
    if (std::fabs(collarHeight) < 1 && Length(fromCollar - COLLAR_AXIS * collarHeight) > 5.7f && height > 37)
        return {LeatherColor(point, {0.50f, 0.10f, 0.08f}), BLACK_OVERLAY};
    Color color =
        Mix(RUSSET, SADDLE, SmoothStep(36, 41, height + patches) * SmoothBand(p.y, -24, 14, 4) * (p.y < 20));
    const f32 blaze = SmoothStep(1.9f, 1.1f, x) * SmoothStep(34, 37, p.y), muzzle = SmoothStep(42, 45, p.y),
              socks = SmoothStep(19, 14, height + patches),
              chest = SmoothStep(0.1f, 0.6f, point.normal.z) * (height < 44),
              tailTip = SmoothStep(52, 54, height) * (p.y < -30);
    color = Mix(color, WHITE, std::max({blaze, muzzle, socks, chest, tailTip}));
    const f32 hair = 0.80f + 0.14f * Noise({p.x * 1.7f, p.y * 0.3f, p.z * 1.7f}) +
                     0.16f * Noise({p.x * 4.1f, p.y * 0.5f, p.z * 4.1f});
    if (p.y > 34) WolfPaintFace(p, {0.36f, 0.20f, 0.08f}, &color);
    return {color * (hair * (0.45f + 0.55f * point.ambientOcclusion) * point.detailLight), BLACK_OVERLAY};
}

}  // namespace

void WriteHoundModel() { WriteWolfBody(CREATURE_HOUND, MakeHoundBody(), PaintFur); }
