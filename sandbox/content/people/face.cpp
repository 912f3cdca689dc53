#include "sandbox/content/people/face.h"
#include "sandbox/builder/model/materials.h"
#include "sandbox/content/people/hair.h"
#include "sandbox/content/people/head.h"
#include <algorithm>

constexpr f32 EYE_X = 1.34f, EYE_Y = 2.42f, EYE_H = 4.8f, EYE_RADIUS = 0.8f, EYE_HALF_WIDTH = 0.76f;

void FaceAdd(SdfModel * model, Sex sex, const Face & face) {
    const Head head(sex);
    const f32 scale = head.scale, softness = sex == MALE ? 0 : 1;
    const auto section = [&](f32 height, f32 side, f32 front, f32 back, f32 corner) {
        return LoftSection{height * scale, side * scale, front * scale, back * scale, 0, corner};
    };
    model->Add(head.Skull(), 0.5f, BONE_HEAD);
    const f32 jaw = face.jaw * (0.91f - 0.09f * softness);
    model->Add(
        SdfLoft(head.chin, head.At(0, 0, 9), VEC_FRONT,
                {section(0.75f, 1.1f * jaw, 3.1f, 0.6f, 2.1f), section(1.6f, 1.85f * jaw, 3.45f, 1.2f, 2.2f),
                 section(2.9f, 2.5f * jaw, 3.55f, 2.0f, 2.4f), section(4.2f, 2.75f, 3.6f, 2.0f, 2.2f),
                 section(6.0f, 2.75f, 3.5f, 2.0f, 2.2f), section(7.4f, 2.2f, 2.7f, 1.8f, 2.1f)},
                0.5f),
        0.8f, BONE_HEAD);
    AddMirroredPair(
        model, head.Cone(head.At(2.45f * jaw, -0.1f, 3.1f), head.At(1.2f * jaw, 2.3f, 0.95f), 0.5f, 0.55f),
        0.9f, BONE_HEAD);
    model->Add(head.Ellipsoid(0, 2.9f + face.chin, 0.8f, 0.95f - 0.15f * softness, 0.72f, 0.7f), 0.6f,
               BONE_HEAD);
    model->AddBoneInfluence(
        SdfIntersect(head.Cone(head.At(-1.6f, 1.6f, 0.9f), head.At(1.6f, 1.6f, 0.9f), 2.2f, 2.2f),
                     SdfSlab(50, -head.chin.z + 1.85f * scale)),
        BONE_JAW);
    AddMirroredPair(model, head.Ellipsoid(1.8f * jaw, 1.7f, 2.65f, 0.8f, 1.2f, 1.3f), 1.0f,
                    BONE_HEAD);  // cheeks
    AddMirroredPair(model, head.Ellipsoid(1.9f, 2.0f, 3.75f, 0.75f + face.cheek, 0.8f, 0.6f, {0, -0.4f, 0}),
                    0.9f, BONE_HEAD);
    // Brow, eye sockets, eyes
    const f32 brow = face.brow * (1 - 0.45f * softness);
    AddMirroredPair(
        model, head.Cone(head.At(0.7f, 3.3f, 5.7f), head.At(2.1f, 2.55f, 5.85f), 0.36f * brow, 0.28f * brow),
        0.7f, BONE_HEAD);
    for (const f32 side : {1.0f, -1.0f})
        model->Subtract(head.Ellipsoid(side * 1.35f, 3.95f, 4.8f, 1.0f, 0.95f, 0.6f), 0.7f);
    AddMirroredPair(model, SdfSphere(head.At(EYE_X, EYE_Y, EYE_H), EYE_RADIUS * face.eyes * scale), 0.1f,
                    BONE_HEAD);
    // Nose and mouth
    const f32 nose = face.nose * (1 - 0.24f * softness);
    model->Add(
        head.Cone(head.At(0, 3.35f, 5.3f), head.At(0, 3.95f, 3.6f + face.noseTip), 0.3f * nose, 0.4f * nose),
        0.55f, BONE_HEAD);
    model->Add(SdfSphere(head.At(0, 4.05f, 3.32f + face.noseTip), 0.48f * nose * scale), 0.3f, BONE_HEAD);
    AddMirroredPair(
        model,
        head.Ellipsoid(0.46f * nose, 3.72f, 3.2f + face.noseTip * 0.7f, 0.32f * nose, 0.46f, 0.3f * nose),
        0.25f, BONE_HEAD);
    const f32 lips = face.lips * (1 + 0.35f * softness);
    model->Add(head.Ellipsoid(0, 3.4f, 2.14f, 0.85f, 0.42f, 0.2f * lips), 0.45f, BONE_HEAD);
    model->Add(head.Ellipsoid(0, 3.36f, 1.72f, 0.62f, 0.42f, 0.22f * lips), 0.4f, BONE_HEAD);
}

static void AddEars(SdfModel * model, Sex sex) {
    const Head head(sex);
    // A shell that protrudes at the back, with a hollow, an inner fold and a lobe. Ellipsoids: x, y, height, three
    // radii, rotation.
    const Coord3f rotation = {0.22f, 0, -0.32f};
    AddMirroredPair(model, head.Ellipsoid(3.05f, -0.45f, 4.5f, 0.34f, 0.95f, 1.35f, rotation), 0.15f,
                    BONE_HEAD);
    for (const f32 side : {1.0f, -1.0f})
        model->Subtract(head.Ellipsoid(side * 3.42f, -0.32f, 4.6f, 0.34f, 0.68f, 1.02f,
                                       {rotation.x, 0, rotation.z * side}),
                        0.08f);
    AddMirroredPair(model,
                    head.Cone(head.At(3.14f, -0.35f, 5.2f), head.At(3.26f, -0.78f, 4.4f), 0.10f, 0.16f), 0.1f,
                    BONE_HEAD);
    AddMirroredPair(model,
                    head.Cone(head.At(3.26f, -0.78f, 4.4f), head.At(3.16f, -0.3f, 3.75f), 0.16f, 0.16f), 0.1f,
                    BONE_HEAD);
    AddMirroredPair(model, head.Ellipsoid(3.1f, 0.28f, 4.15f, 0.2f, 0.2f, 0.32f), 0.1f, BONE_HEAD);
    AddMirroredPair(model, head.Ellipsoid(2.95f, 0.0f, 3.35f, 0.28f, 0.38f, 0.5f), 0.2f, BONE_HEAD);
}

static f32 MouthHeightAt(f32 x) { return 1.93f + 0.08f * x * x; }

// Returns the distance from the edge of a full beard, positive inside: over the chin, along the jaw, up to
// the hair at the ears.
static f32 DistanceFromBeardEdge(const Coord3f & p) {
    const f32 x = std::fabs(p.x), angle = std::atan2(x, p.y + 0.9f);  // 0 at the nose, 1.1 at the ears
    const f32 topHeight =
        2.68f - 0.36f * SmoothStep(0.25f, 0.5f, angle) + 3.3f * SmoothStep(0.5f, 0.98f, angle);
    return std::min({topHeight - p.z, 3 * (1.09f - angle),
                     p.z < 1.5f ? p.y - 1.2f - 1.3f * SmoothStep(1, 0, p.z) : 1.0f});
}
static f32 DistanceFromLips(const Coord3f & p) {  // distance from the lips, positive outside
    return 0.42f * (std::hypot((p.z - MouthHeightAt(std::fabs(p.x)) + 0.06f) / 0.42f, p.x / 1.0f) - 1);
}
static f32 StubbleAt(const Coord3f & p) {  // the area of stubble around the beard, up to the ears
    const f32 x = std::fabs(p.x), edge = 2.5f + 1.6f * SmoothStep(1.6f, 2.8f, x);
    return SmoothStep(edge + 0.5f, edge - 0.6f, p.z) * SmoothStep(-1.3f, -0.3f, p.z) *
           SmoothStep(1.0f, 2.4f, p.y);
}

static f32 BrowHeightAt(f32 x, f32 softness) {
    const f32 fraction = Clamp((x - 0.55f) / 1.75f);
    return 5.62f + 0.32f * std::sin(fraction * 2.3f) - 0.16f * fraction + 0.1f * softness;
}

// Light and shadow on shapes that are too fine for the mesh, about 1.
static f32 ReliefLight(const Coord3f & p, const Face & face, f32 softness) {
    const f32 x = std::fabs(p.x), tip = face.noseTip;
    const auto spot = [&](f32 centerX, f32 centerZ, f32 width, f32 height) {
        return SmoothStep(1, 0, std::hypot((x - centerX) / width, (p.z - centerZ) / height));
    };
    const f32 fold = x - 0.8f - 0.6f * (3.3f - p.z);  // from the nose to the corner of the mouth
    const f32 light = 0.10f * spot(0, 3.45f + tip, 0.4f, 0.4f) + 0.09f * spot(1.9f, 3.75f, 1.0f, 0.6f) +
                      0.07f * spot(0.7f, 6.7f, 1.3f, 0.9f) + 0.05f * spot(0, 0.7f, 0.8f, 0.5f) +
                      0.10f * spot(1.5f, 5.42f, 0.9f, 0.2f);
    const f32 shadow = 0.09f * spot(0.62f, 5.0f, 0.5f, 0.7f) + 0.12f * spot(1.35f, 5.2f, 1.2f, 0.4f) +
                       0.09f * spot(1.2f, 4.2f, 0.9f, 0.3f) + 0.10f * spot(0.72f, 3.1f + tip, 0.25f, 0.35f) +
                       0.10f * spot(0, 2.6f, 0.16f, 0.4f) + 0.18f * spot(0, 1.3f, 0.9f, 0.28f) +
                       0.12f * SmoothStep(0.4f, 0, std::fabs(fold)) * SmoothBand(p.z, 2.3f, 3.1f, 0.4f) +
                       0.10f * spot(2.9f, 5.9f, 0.9f, 1.3f) +
                       0.10f * (1 - softness) * spot(2.5f, 2.4f, 0.9f, 1.2f);
    f32 wrinkles = 0;
    for (const f32 height : {6.2f, 6.65f, 7.1f})  // on the forehead
        wrinkles += SmoothStep(0.12f, 0.02f, std::fabs(p.z - height - 0.07f * std::sin(x * 4 + height))) *
                    SmoothStep(2.0f, 1.2f, x);
    for (const f32 slope : {-0.5f, 0.0f, 0.5f})  // beside the eyes
        wrinkles += SmoothStep(0.1f, 0.02f, std::fabs(p.z - EYE_H - slope * (x - 2.0f))) *
                    SmoothBand(x, 2.35f, 2.9f, 0.1f);
    return 1 + light - shadow * (0.7f - 0.35f * softness + 0.6f * face.age) - 0.16f * face.age * wrinkles;
}

// Returns how much soft light from above and in front reaches a position, from 0 to 1: little below the brows,
// the nose, the lips and the chin. Painted on the skin, because the lights of most scenes are too even to show
// the shape of a face.
static f32 SoftLightAt(const SdfModel & face, const SurfacePoint & point) {
    static const Coord3f LIGHT = Normalize(ZUp(0, 0.7f, 0.8f));
    f32 visibility = 1;
    for (f32 distance = 0.25f; distance < 4; distance *= 1.35f)
        visibility = std::min(
            visibility,
            0.5f + 1.5f * face.Distance(point.position + point.normal * 0.05f + LIGHT * distance) / distance);
    return Clamp(visibility) * SmoothStep(-0.6f, 0.95f, MathDot3(point.normal, LIGHT));
}

static void BlendOver(Color * overlay, const Color & color, f32 opacity) {
    opacity = Clamp(opacity);
    const f32 alpha = opacity + overlay->a * (1 - opacity);
    if (alpha <= 0) return;
    *overlay = {(color.r * opacity + overlay->r * overlay->a * (1 - opacity)) / alpha,
                (color.g * opacity + overlay->g * overlay->a * (1 - opacity)) / alpha,
                (color.b * opacity + overlay->b * overlay->a * (1 - opacity)) / alpha, alpha};
}

// Collarbones, and the hollow between them
static f32 ShadeCollarbones(const Coord3f & p, f32 skin) {
    const f32 x = std::fabs(p.x), bone = p.z + 4.1f - 0.28f * x;
    skin *= 1 + (0.05f * SmoothStep(0.35f, 0.05f, std::fabs(bone - 0.25f)) -
                 0.13f * SmoothStep(0.45f, 0.05f, std::fabs(bone + 0.3f))) *
                    SmoothStep(0.4f, 0.9f, x) * SmoothStep(4.2f, 2.5f, x);
    return skin * (1 - 0.16f * SmoothStep(0.7f, 0.1f, std::hypot(x, (p.z + 4.2f) * 0.8f)) -
                   0.12f * SmoothStep(0.5f, 0.05f, x) * SmoothStep(-5.6f, -7.2f, p.z));
}

// Fine hair at the hairline and on shaven heads
static f32 ScalpHairAt(const Coord3f & p, f32 maxDensity) {
    const f32 x = std::fabs(p.x),
              scalpDistance = std::hypot(x / 3.2f, (p.y - 4.1f) / 3.3f, (p.z - 3.9f) / 3.8f);
    return maxDensity * SmoothStep(1.06f, 1.24f, scalpDistance + 0.10f * Noise({x * 6, p.y * 3, p.z * 2})) *
           SmoothStep(4.4f, 6.0f, p.z + 3 * SmoothStep(0.5f, -2, p.y));
}

static f32 BlushAt(const Coord3f & p) {  // reddish skin: cheeks, nose, chin
    const f32 x = std::fabs(p.x);
    return SmoothStep(1, 2.2f, p.y) * std::max({SmoothStep(1.9f, 0.1f, std::hypot(x - 1.9f, p.z - 3.2f)),
                                                0.8f * SmoothStep(0.9f, 0.1f, std::hypot(x, p.z - 3.3f)),
                                                SmoothStep(2.2f, 0.4f, std::hypot(x, p.z - 0.5f))});
}

// Lips, the line between them, the corners
static void PaintMouth(const Coord3f & p, const Face & face, f32 softness, f32 light, Color * overlay) {
    const f32 x = std::fabs(p.x), mouthHeight = MouthHeightAt(x);
    const f32 taper = std::sqrt(std::max(0.0f, 1 - x * x));  // lips taper toward the corners
    const f32 fullness = face.lips * (1 + 0.12f * softness),
              upper = (0.34f * taper - 0.05f * SmoothStep(0.25f, 0, x)) * fullness,
              lower = 0.42f * taper * fullness;
    const f32 mouthWeight = SmoothStep(1.05f, 0.8f, x);
    const f32 lip = p.z > mouthHeight ? SmoothStep(upper + 0.08f, upper - 0.05f, p.z - mouthHeight)
                                      : SmoothStep(lower + 0.08f, lower - 0.05f, mouthHeight - p.z);
    BlendOver(overlay,
              Mix(Color{0.52f, 0.26f, 0.22f}, Color{0.57f, 0.27f, 0.24f}, softness) * light *
                  (p.z > mouthHeight
                       ? 0.88f
                       : 1 + 0.18f * SmoothStep(0.6f, 0, std::hypot(x, (mouthHeight - p.z - 0.2f) * 3))),
              mouthWeight * lip * (0.5f + 0.3f * softness));
    BlendOver(overlay, {0.16f, 0.06f, 0.05f},
              0.85f * SmoothStep(1.12f, 0.85f, x) *
                  SmoothStep(0.10f - 0.03f * x, 0.03f, std::fabs(p.z - mouthHeight)));
}

struct EyePoint {        // a position relative to an eye, whose opening has the shape of an almond
    f32 x, z;            // from its centre, outwards and up
    f32 cornerFraction;  // -1 and 1 at its corners
    f32 tilt, upperLidZ, lowerLidZ;

    EyePoint(const Coord3f & p, const Face & face, f32 softness)
        : x(std::fabs(p.x) - EYE_X), z(p.z - EYE_H), cornerFraction(x / (EYE_HALF_WIDTH * face.eyes)),
          tilt(face.eyeTilt * x) {
        const f32 openWeight = Clamp(1 - cornerFraction * cornerFraction);
        upperLidZ = tilt + (0.28f + 0.04f * softness) * face.eyes * std::pow(openWeight, 0.6f);
        lowerLidZ = tilt - 0.24f * face.eyes * std::pow(openWeight, 0.8f);
    }
    bool IsBetweenCorners() const { return std::fabs(cornerFraction) < 1; }
};

static Color EyeballColor(const EyePoint & eye, const Color & iris) {
    const f32 radius = std::hypot(eye.x - 0.04f, eye.z - 0.08f),
              ball = 0.38f + 0.42f * SmoothStep(eye.upperLidZ, eye.upperLidZ - 0.35f, eye.z);
    Color color = Mix(Color{0.74f, 0.71f, 0.67f}, Color{0.66f, 0.45f, 0.40f},
                      0.35f * SmoothStep(0.5f, 1, std::fabs(eye.cornerFraction))) *
                  ball;
    color =
        Mix(color, iris * (0.5f + 0.6f * SmoothStep(0.1f, 0.3f, radius) * SmoothStep(0.2f, -0.25f, eye.z)),
            SmoothStep(0.35f, 0.30f, radius));
    color = Mix(color, {0.10f, 0.10f, 0.12f}, SmoothStep(0.05f, 0.02f, std::fabs(radius - 0.32f)) * 0.7f);
    color = Mix(color, {0.02f, 0.02f, 0.03f}, SmoothStep(0.21f, 0.17f, radius));
    return Mix(color, {1, 1, 1}, SmoothStep(0.08f, 0.04f, std::hypot(eye.x - 0.04f, eye.z - 0.17f)));
}

static void PaintEye(const EyePoint & eye, const Face & face, f32 softness, Color * overlay) {
    const f32 eyeWeight = eye.IsBetweenCorners() ? SmoothStep(-0.04f, 0.04f, eye.upperLidZ - eye.z) *
                                                       SmoothStep(-0.04f, 0.04f, eye.z - eye.lowerLidZ)
                                                 : 0;
    const f32 lid = eye.IsBetweenCorners()
                        ? std::fabs(eye.z - eye.upperLidZ - 0.02f)
                        : std::hypot(std::fabs(eye.x) - EYE_HALF_WIDTH * face.eyes, eye.z - eye.tilt);
    if (eyeWeight > 0) BlendOver(overlay, EyeballColor(eye, face.iris), eyeWeight);
    BlendOver(overlay, {0.07f, 0.05f, 0.04f},
              (0.75f + 0.25f * softness) * SmoothStep(0.07f + 0.03f * softness, 0.02f, lid));
    BlendOver(overlay, {0.35f, 0.18f, 0.14f},
              0.35f * SmoothStep(0.06f, 0.01f, std::fabs(eye.z - eye.lowerLidZ)) *
                  (eye.IsBetweenCorners() ? 1.0f : 0.0f));
}

// The skin is grey, everything else in colour.
static LayerColors FacePaint(Sex sex, const Face & face, const SurfacePoint & point, f32 softLight) {
    const Coord3f p = Head(sex).ToHeadSpace(point.position);
    const f32 x = std::fabs(p.x), softness = sex == MALE ? 0 : 1,
              relief = p.y > 1 && p.z > -0.5f ? ReliefLight(p, face, softness) : 1;
    const f32 shadedLight = (0.68f + 0.40f * softLight) * relief * (0.72f + 0.28f * point.ambientOcclusion) *
                            Mix(1, std::max(point.detailLight, 0.8f), 0.4f) * (1 - 0.13f * point.normal.z);
    // Shadows on the jaw of a woman would look like stubble.
    const f32 light = Mix(shadedLight, 1,
                          sex == MALE ? 0
                                      : 0.45f * SmoothStep(0, 1.5f, p.y) * SmoothStep(2.4f, 1, p.z) *
                                            SmoothStep(-0.8f, 0, p.z));
    const f32 roughness = sex == MALE ? 1 : 0.6f;
    const f32 grain = 0.03f * (Noise(p * 0.9f) - 0.5f) + 0.03f * (Noise(p * 3.1f) - 0.5f) +
                      0.06f * (Noise(p * 9) - 0.5f);  // blotches and pores
    const f32 chest = SmoothStep(-0.5f, -1.7f, p.z);  // 1 where the skin must match that of a bare chest
    f32 skin = Mix(light * (1 + roughness * grain), SurfaceLight(point), chest), blush = 0;
    if (p.z < -1.5f) skin = ShadeCollarbones(p, skin);
    skin *= 1 - ScalpHairAt(p, sex == MALE ? 0.28f : 0.14f);
    Color overlay = {0, 0, 0, 0};
    if (p.y > 1) {
        blush = BlushAt(p);
        PaintMouth(p, face, softness, light, &overlay);
        BlendOver(&overlay, {0.20f, 0.14f, 0.11f},
                  (sex == MALE ? 0.07f + 0.2f * face.beard : 0) * StubbleAt(p));
        const EyePoint eye(p, face, softness);
        if (std::fabs(eye.cornerFraction) < 1.25f && std::fabs(eye.z) < 1) {
            PaintEye(eye, face, softness, &overlay);
            skin *= 1 - 0.25f * SmoothStep(0.07f, 0.02f, std::fabs(eye.z - eye.upperLidZ - 0.26f)) *
                            SmoothStep(1.2f, 0.9f, std::fabs(eye.cornerFraction));
        }
        BlendOver(&overlay, {0.27f, 0.17f, 0.12f},
                  0.7f * SmoothStep(0.3f, 0.02f, std::fabs(p.z - BrowHeightAt(x, softness))) *
                      SmoothStep(0.4f, 0.8f, x) * SmoothStep(2.4f, 1.9f, x));  // below the brows
        const f32 nostrilDistance = std::hypot((x - 0.3f) * 0.8f, (p.z - 2.98f - face.noseTip * 0.5f) * 1.4f);
        BlendOver(&overlay, {0.14f, 0.06f, 0.05f},
                  0.8f * SmoothStep(0.14f, 0.05f, nostrilDistance) * (p.y > 3.5f ? 1 : 0));
    }
    const f32 shade =
        Clamp(1 - shadedLight) * (1 - chest);  // warm, because grey shadows also look like bruises
    Color base = BodySkinColor(skin);
    base.g *= (1 - 0.08f * blush) * (1 - 0.22f * shade), base.b *= (1 - 0.09f * blush) * (1 - 0.36f * shade);
    return {base, overlay};
}

static const Face FACE_PARAMS[SEXES][FACES] = {
    {{},
     {1.16f, 0.1f, 0.2f, 1.24f, -0.1f, 1.5f, 0.9f, 0.75f, 1.6f, {0.32f, 0.22f, 0.12f}, 0.75f, -0.04f},
     {0.84f, -0.1f, 0, 0.84f, 0.22f, 0.7f, 1.1f, 1.1f, 0.8f, {0.30f, 0.42f, 0.28f}, 0, 0.14f},
     {1.08f, 0.2f, -0.1f, 1.1f, -0.2f, 1.2f, 0.86f, 0.8f, 1.2f, {0.25f, 0.18f, 0.12f}, 0.4f, -0.08f, 1},
     {1.0f, 0, 0.25f, 1.3f, 0, 1.0f, 1.0f, 1.5f, 1.1f, {0.20f, 0.14f, 0.09f}, 0, 0.1f}},
    {{.iris = {0.25f, 0.45f, 0.3f}},
     {0.78f, -0.25f, 0.0f, 0.76f, 0.3f, 0.5f, 1.14f, 1.15f, 0.7f, {0.34f, 0.24f, 0.14f}, 0, 0.16f},
     {1.06f, 0.1f, 0.16f, 1.12f, -0.1f, 1.1f, 0.95f, 1.0f, 1.3f, {0.32f, 0.45f, 0.6f}, 0, 0},
     {1.00f, 0.00f, 0.18f, 1.2f, 0.1f, 0.9f, 1.02f, 1.35f, 1.2f, {0.20f, 0.14f, 0.09f}, 0, 0.1f},
     {0.90f, 0.2f, 0.12f, 0.95f, 0.1f, 0.4f, 0.92f, 0.7f, 0.55f, {0.42f, 0.38f, 0.55f}, 0, -0.06f, 0.5f}}};

// Closely above the skin, in grey, because it gets the colour of the hair. Strands of different length thin
// out its edge.
static Mesh BeardMake(Sex sex, const Face & faceParams, const SdfModel & face) {
    constexpr f32 BORDER = 0.3f;  // width of the zone beyond the edge that has only single strands
    const Head head(sex);
    const auto strand = [](const Coord3f & p, f32 fine) {
        return Noise({p.x * fine, p.y * fine, p.z * 0.8f});
    };
    const auto edge = [&face, head](const Coord3f & position) {
        return face.Distance(position) > 0.6f ? 1 : DistanceFromBeardEdge(head.ToHeadSpace(position));
    };
    SdfModel beard = face;
    beard.Add(head.Ellipsoid(0, 2.7f, 0.75f - 0.4f * faceParams.beard, 1.35f, 1.1f,
                             0.7f + 0.45f * faceParams.beard),
              0.8f);
    beard.Displace([=, &faceParams](const Coord3f & position) {
        const Coord3f p = head.ToHeadSpace(position);
        const f32 fullness = Mix(0.35f, 1, SmoothStep(2.4f, 1, std::fabs(p.x))) *
                             SmoothStep(4.2f, 2.0f, p.z) * faceParams.beard;
        return 0.12f + (0.4f * fullness + 0.15f * (strand(p, 4) - 0.5f)) *
                           SmoothStep(0, 0.9f, DistanceFromBeardEdge(p)) *
                           SmoothStep(0, 0.4f, DistanceFromLips(p));
    });
    const Coord3f low = head.At(-1, 0, 6), high = head.At(4.5f, 6, -2.5f);
    TriangleMesh surface = TriangleMeshMake(beard, {low, high}, 0.2f, {MESH_MIRROR_PLANE});
    TriangleMeshRemoveHidden(&surface, [&](const Coord3f & position) {
        return edge(position) < -0.4f * BORDER || DistanceFromLips(head.ToHeadSpace(position)) < -0.2f;
    });
    TriangleMeshSimplify(&surface, 200, [&](const Coord3f & position) {
        const Coord3f p = head.ToHeadSpace(position);
        return std::hypot(p.x, p.z - MouthHeightAt(0)) < 1.5f ? 3.0f : 1.0f;
    });
    MeshParams params = {};
    params.model = &beard, params.boneModel = &face, params.mirrorBones = MIRROR_BONES;
    params.width = params.height = 128;
    params.painter = [=](const SurfacePoint & point) {
        const Coord3f p = head.ToHeadSpace(point.position);
        const f32 streak = 0.5f * strand(p, 5) + 0.5f * strand(p, 13);
        const f32 light = (0.6f + 0.4f * point.ambientOcclusion) * Mix(1, point.detailLight, 0.5f) *
                          (0.55f + 0.5f * streak);
        Color paint = HairColor(light);
        const f32 jaggedness = 2 * strand(p, 7) - 1;
        if (edge(point.position) < BORDER * jaggedness || DistanceFromLips(p) < 0.1f * jaggedness)
            paint.a = HAIR_MIN_ALPHA;
        return LayerColors{paint};
    };
    return MeshMake(surface, params);
}

// Strips of single hairs closely above the skin.
static Mesh BrowsMake(Sex sex, const Face & faceParams, const SdfModel & face) {
    constexpr f32 INNER_X = 0.4f, OUTER_X = 2.5f, HALF_HEIGHT = 0.5f;
    const Head head(sex);
    const f32 softness = sex == MALE ? 0 : 1;
    Mesh brows;
    for (const f32 side : {1.0f, -1.0f})
        MeshAppend(&brows, MeshGrid(6, 2, [&](f32 u, f32 v) {
            const f32 x = Mix(INNER_X, OUTER_X, u);
            Coord3f p = head.At(side * x, 6, BrowHeightAt(x, softness) + HALF_HEIGHT * (1 - 2 * v));
            for (u32 step = 0; step < 24; ++step) p.y -= face.Distance(p);
            return p + face.Normal(p) * 0.12f;
        }));
    for (MeshVertex & vertex : brows.vertices) {
        vertex.normal = face.Normal(vertex.position, 0.9f);
        std::fill(vertex.bones, vertex.bones + 4, u8{BONE_HEAD});
    }
    brows.baseImage = ImagePaint(
        256, 128,
        [&](f32 u, f32 v) {
            const f32 x = u * (OUTER_X - INNER_X), height = HALF_HEIGHT * (1 - 2 * v);
            const f32 angle = Mix(0.8f, 0.1f, u);  // steeper at the nose
            const f32 across = height * std::cos(angle) - x * std::sin(angle),
                      strand = Noise({across * 26, x * 2.5f, 0});
            const f32 thickness = (0.21f - 0.14f * u) * (0.4f + 0.6f * faceParams.browWidth) *
                                  (1 - 0.3f * softness) * SmoothStep(0, 0.25f, u) * SmoothStep(1, 0.8f, u);
            Color color = HairColor(0.42f + 0.3f * strand);  // darker than on the head
            if (std::fabs(height) > thickness * 2.2f * (strand - 0.2f)) color.a = HAIR_MIN_ALPHA;
            return color;
        },
        IMAGE_NOT_DITHERED);
    return brows;
}

Mesh FaceMake(Sex sex, u32 face, FacialHair * facialHair) {
    const Face & faceParams = FACE_PARAMS[sex][face];
    SdfModel model = BodyModel(sex);
    FaceAdd(&model, sex, faceParams);
    AddEars(&model, sex);
    facialHair->brows = BrowsMake(sex, faceParams, model);
    if (faceParams.beard > 0) facialHair->beard = BeardMake(sex, faceParams, model);
    const f32 neckHeight = sex == MALE ? 59.8f : 57.8f;  // a collar hides the lower end
    const Coord3f ear = Head(sex).At(3.1f, -0.4f, 4.5f);
    const auto detailAt = [=](const Coord3f & p) {
        return -p.z < neckHeight || (p.y < 0.5f && p.z < ear.z - 1.5f)             ? 0.6f
               : p.y > 2 || Length(Coord3f{std::fabs(p.x), p.y, p.z} - ear) < 1.8f ? 2.5f
                                                                                   : 1.0f;
    };
    std::vector<MeshClipPlane> openings = {MESH_MIRROR_PLANE, {ZUp(0, 0, neckHeight), {0, 0, 1}}};
    model.Displace([=](const Coord3f & p) {  // below the skin of a bare chest
        return -0.15f * SmoothStep(neckHeight + 2, neckHeight - 0.5f, -p.z);
    });
    if (sex == FEMALE) {  // gowns show the upper breast
        openings = {MESH_MIRROR_PLANE,
                    {ZUp(0, -3.5f, neckHeight), Normalize({0, -0.9f, 1})},
                    {ZUp(3.6f, 1, 54.2f), {1, 0, 0}, 4.6f},
                    {ZUp(0, 0, neckHeight - 5.2f), {0, 0, 1}}};
    }
    TriangleMesh surface = TriangleMeshMake(
        model, {{-1, -9, -74}, {8, 8, -neckHeight + (sex == FEMALE ? 7.5f : 1)}}, 0.22f, openings);
    TriangleMeshSimplify(&surface, sex == FEMALE ? 850 : 800, detailAt);
    MeshParams params = {};
    params.model = params.boneModel = &model;
    params.normalStep = 0.9f, params.creaseCosine = -1;  // no sharp edges
    params.mirrorBones = MIRROR_BONES;
    params.texelDensity = detailAt;
    params.painter = [&](const SurfacePoint & point) {
        return FacePaint(sex, faceParams, point, SoftLightAt(model, point));
    };
    return MeshMake(surface, params);
}
