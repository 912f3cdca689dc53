#include "sandbox/content/people/hair.h"
#include "sandbox/builder/model/fur.h"
#include "sandbox/builder/model/materials.h"
#include "sandbox/content/people/face.h"
#include "sandbox/content/people/head.h"
#include <algorithm>

Color HairColor(f32 light) {
    const f32 dark = Clamp(1 - light);
    return {light, light * (1 - 0.16f * dark), light * (1 - 0.27f * dark)};
}

namespace {

// Hair is the surface of the head, grown by its thickness, plus hanging parts. At its edge it thins out
// strand by strand, by transparent texels. All positions are relative to the head.
struct Style {
    f32 top, side, back;  // thickness
    f32 hairlineHeight;   // height of the forehead
    bool isHanging;       // on both sides of the face, from a parting
    f32 nape;             // lower end at the back
    f32 tieY, tieHeight;  // where it is combed to; 0: away from a parting, or from the crown
    bool showsEars = false;
    f32 quiff = 0;     // additional thickness above the forehead
    f32 ringlets = 0;  // width of one ringlet
    f32 groove = 0.08f;
    u32 triangles = 520;  // of the right half
};

enum Cut : u8 {
    CROP,
    SWEPT,
    LOOSE,
    TAIL,
    CREST,
    BOB,
    LONG,
    BUN,
    BRAID,
    CURLS
};
constexpr Style STYLES[] = {
    {0.60f, 0.12f, 0.18f, 7.95f, false, 2.3f, 0, 0, true, 0.3f, 0, 0.24f},
    {0.75f, 0.42f, 0.55f, 7.7f, false, 1.0f, -7.5f, 3.0f, true, 0.45f, 0, 0.16f},
    {0.65f, 0.70f, 0.80f, 8.2f, true, -2.6f, 0, 0, false, 0, 0, 0.08f, 640},
    {0.50f, 0.30f, 0.35f, 7.8f, false, 1.4f, -5.2f, 6.6f, true},
    {0.45f, 0.45f, 0.45f, 0, false, 2.4f, -9, 7},
    {0.75f, 0.80f, 0.85f, 8.1f, true, 0.5f, 0, 0, false, 0, 0, 0.08f, 600},
    {0.70f, 0.70f, 0.80f, 8.2f, true, -9.5f, 0, 0, false, 0, 0, 0.12f, 720},
    {0.60f, 0.40f, 0.45f, 7.85f, false, 1.5f, -5.6f, 4.6f, true},
    {0.60f, 0.40f, 0.50f, 7.85f, false, 0.8f, -5.0f, 2.8f, true, 0, 0, 0.08f, 640},
    {0.75f, 1.20f, 1.20f, 7.9f, true, -1.0f, 0, 0, false, 0, 0.95f, 0.08f, 760},
};

class Hair {
public:
    Hair(Sex sex, u32 style)
        : m_sex(sex), m_cut(static_cast<Cut>(style + (sex == MALE ? CROP : BOB))), m_style(STYLES[m_cut]),
          m_head(sex), m_ears(sex == MALE ? m_head.Ellipsoid(3.0f, -0.3f, 3.7f, 1.5f, 1.05f, 2.0f)
                                          : m_head.Ellipsoid(3.0f, 0.1f, 4.0f, 1.5f, 1.6f, 1.9f)) {
        m_face = BodyModel(sex);
        FaceAdd(&m_face, sex, {});
        m_hair.Add({[this](const Coord3f & p) {
                        return std::max(m_face.Distance(p) - Thickness(p),
                                        -DistanceFromSkinHairline(p) - 0.7f);
                    },
                    m_head.At(0, 0, 5), 16});
        AddHangingParts();
        m_hair.Displace([this](const Coord3f & p) {
            return (std::min(m_style.groove, 0.45f * Thickness(p)) *
                        (2 * StrandNoise(p, 1.1f) - 1 + 0.8f * StrandNoise(p, 3.3f) - 0.4f) +
                    (m_style.ringlets > 0
                         ? 0.15f * RingletBrightness(p) +
                               Mix(0.7f, 0.3f, SmoothStep(5, 6.3f, m_head.Height(p))) * Noise(p * 0.6f) - 0.4f
                         : 0) -
                    0.3f * PartingWeight(p)) *
                   SmoothStep(0.3f, 1.5f, DistanceFromHairline(p)) *
                   SmoothStep(0, 2.5f, CoordAlongStrands(p));
        });
    }
    Mesh Make();
    Mesh MakeLooseStrands(const Mesh & hair) const;

private:
    // Returns the distance of a position from the edge of the hair, positive inside: above the forehead and
    // behind the cheeks, and, for hair close to the skin, above the lower end of the ears.
    f32 DistanceFromHairline(const Coord3f & p) const;
    f32 DistanceFromSkinHairline(const Coord3f & p) const;
    f32 DistanceFromEdge(const Coord3f & p) const;
    f32 Thickness(const Coord3f & p) const;
    static f32 HeightAboveFace(const Coord3f & local);
    bool HasHangingHair() const { return m_style.isHanging; }
    // Loose strands over the forehead. Women's tied hair is smooth there.
    bool HasFringe() const { return m_sex == MALE && m_cut != CREST && !HasHangingHair(); }
    void AddHangingParts();
    void AddSpikes();
    f32 StrandNoise(const Coord3f & position, f32 fine) const;  // 0 to 1, constant along each strand
    f32 EdgeRaggedness(const Coord3f & position) const;         // how much the lengths of strands differ
    f32 CoordAcrossStrands(const Coord3f & position) const;
    f32 CoordAlongStrands(const Coord3f & position) const;
    f32 RingletBrightness(const Coord3f & position) const;  // 0 between ringlets, 1 where one faces the light
    f32 DistanceFromParting(const Coord3f & local) const;   // distance to the right
    f32 PartingWeight(const Coord3f & position) const;      // 1 on the parting

    const Sex m_sex;
    const Cut m_cut;
    const Style & m_style;
    const Head m_head;
    const Sdf m_ears;
    SdfModel m_face, m_hair;
};

f32 Hair::DistanceFromHairline(const Coord3f & p) const {
    const Coord3f local = m_head.ToHeadSpace(p);
    const f32 x = std::fabs(local.x);
    if (m_cut == CREST) return std::min(HeightAboveFace(local), 1.45f - x);
    const f32 angle = std::atan2(x, local.y + 0.9f);  // 0 at the nose, 0.8 at the temples, 1.4 at the ears
    const f32 fall =
        HasFringe() ? 3.2f * std::pow(std::max(angle - 0.35f, 0.0f), 1.6f) : 3.2f * std::pow(angle, 1.5f);
    const f32 recess = HasFringe() ? 0.7f * SmoothBand(angle, 0.45f, 0.6f, 0.25f) : 0;
    const f32 heightAbove = local.z - m_style.hairlineHeight + fall - recess,
              distanceBehind = 3.2f * (angle - (m_sex == MALE ? 0.96f : 1.02f));
    const f32 blend = std::max(1.8f - std::fabs(heightAbove - distanceBehind), 0.0f);
    return std::max(heightAbove, distanceBehind) + blend * blend / 7;
}
f32 Hair::DistanceFromSkinHairline(const Coord3f & p) const {
    const Coord3f local = m_head.ToHeadSpace(p);
    const f32 minHeight = HasHangingHair() ? 0.5f : Mix(m_style.nape, 3.7f, SmoothStep(-2, 0, local.y));
    const f32 distance = std::min(DistanceFromHairline(p), local.z - minHeight);
    return m_style.showsEars ? std::min(distance, m_ears.distance({std::fabs(p.x), p.y, p.z})) : distance;
}

f32 Hair::DistanceFromEdge(const Coord3f & p) const {
    if (m_face.Distance(p) < 0.9f)
        return HasHangingHair() ? DistanceFromHairline(p) : DistanceFromSkinHairline(p);
    return m_cut == CREST ? 1 : DistanceFromHairline(p);
}

f32 Hair::HeightAboveFace(const Coord3f & local) { return local.z - 7.6f + 5 * SmoothStep(2.5f, 0, local.y); }
f32 Hair::Thickness(const Coord3f & p) const {
    const Coord3f local = m_head.ToHeadSpace(p);
    const f32 hairlineDistance = DistanceFromSkinHairline(p);
    // Ringlets are as flat as the top from where headbands sit.
    const f32 topWeight =
                  m_style.ringlets > 0 ? SmoothStep(4.6f, 6.3f, local.z) : SmoothStep(5, 8.5f, local.z),
              backWeight = SmoothStep(0.5f, -3, local.y);
    const f32 quiff = m_style.quiff * SmoothStep(7.2f, 8.6f, local.z) * SmoothStep(-2.5f, 1.5f, local.y) *
                      SmoothStep(3.8f, 1, std::fabs(local.x));
    return 0.2f + (Mix(Mix(m_style.side, m_style.back, backWeight), m_style.top, topWeight) + quiff - 0.2f) *
                      SmoothStep(0, HasHangingHair() ? 1.3f : 2.0f, hairlineDistance);
}

// The longest are at the crown; every other one is a pair.
void Hair::AddSpikes() {
    for (u32 i = 0; i < 17; ++i) {
        const f32 angle = 0.92f - 0.19f * static_cast<f32>(i), side = i % 2 ? 0.5f : 0.0f;
        const f32 length = (i % 2 ? 2.6f : 3.4f) - 1.0f * SmoothStep(0.1f, 0.9f, angle) -
                           1.6f * SmoothStep(-0.5f, -2, angle);
        // spikeAngle: 0 is up, positive is toward the front
        const auto spikePoint = [&](f32 x, f32 spikeAngle, f32 distance) {
            return m_head.At(x, -0.6f + (distance + 0.1f) * std::sin(spikeAngle),
                             5.6f + distance * std::cos(spikeAngle));
        };
        m_hair.Add(m_head.Cone(spikePoint(side, angle, 3.6f),
                               spikePoint(2 * side, angle - 0.14f, 4.0f + length), 1.1f - side, 0.15f),
                   0.25f);
    }
}

void Hair::AddHangingParts() {
    const auto pointAt = [this](f32 x, f32 y, f32 height) { return m_head.At(x, y, height); };
    switch (m_cut) {
    case LOOSE:
        m_hair.Add(
            m_head.Loft(
                pointAt(0, -2.0f, -3.2f), pointAt(0, -1.2f, 5),
                {{0, 3.0f, 0.7f, 1.5f, -1.8f}, {4, 3.3f, 1.2f, 2.6f, -0.9f}, {7, 3.5f, 1.8f, 3.2f, -0.2f}}),
            0.8f);
        break;
    case TAIL:
        m_hair.Add(m_head.Ellipsoid(0, -5.0f, 6.6f, 0.85f, 0.8f, 0.7f), 0.3f);
        m_hair.Add(m_head.Cone(pointAt(0, -5.4f, 6.6f), pointAt(0, -6.3f, 3.6f), 0.75f, 1.15f), 0.4f);
        m_hair.Add(m_head.Cone(pointAt(0, -6.3f, 3.6f), pointAt(0, -5.4f, -2.2f), 1.15f, 0.3f), 0.4f);
        break;
    case CREST: AddSpikes(); break;
    case BOB:
        m_hair.Add(m_head.Loft(pointAt(0, -0.8f, 0.2f), pointAt(0, -0.8f, 6),
                               {{0, 3.5f, 1.6f, 3.2f}, {2.7f, 3.9f, 2.2f, 3.9f}, {5.8f, 3.6f, 2.4f, 4.0f}}),
                   0.6f);
        break;
    case LONG:
        m_hair.Add(m_head.Loft(pointAt(0, -2.8f, -10), pointAt(0, -1.2f, 5),
                               {{0, 3.0f, 0.5f, 0.6f, -2.4f},
                                {7, 3.4f, 0.8f, 1.2f, -2.2f},
                                {11, 3.4f, 1.0f, 2.2f, -1.2f},
                                {14.5f, 3.6f, 1.8f, 3.2f, -0.2f}}),
                   0.9f);
        break;
    case BUN:  // low, because hats have no room for it
        m_hair.Add(m_head.Ellipsoid(0, -5.3f, 4.2f, 1.9f, 1.4f, 1.7f), 0.25f);
        m_hair.Add(
            SdfTorus(pointAt(0, -4.7f, 4.3f), {0, -1, -0.1f}, 1.4f * m_head.scale, 0.4f * m_head.scale),
            0.2f);
        break;
    case BRAID:
        for (i32 i = 0; i < 9; ++i) {
            const f32 row = static_cast<f32>(i), side = i % 2 ? 0.28f : -0.28f;
            m_hair.Add(m_head.Ellipsoid(side, -4.8f - 0.5f * std::sin(row * 0.45f), 2.6f - row * 1.45f,
                                        0.95f - 0.055f * row, 0.8f - 0.04f * row, 1.05f, {0, side * 1.4f, 0}),
                       0.15f);
        }
        break;
    case CURLS:
        m_hair.Add(m_head.Loft(pointAt(0, -1.6f, -1.4f), pointAt(0, -1.2f, 5),
                               {{0, 3.4f, 0.9f, 2.2f, -1.2f},
                                {3.3f, 4.1f, 1.5f, 3.2f, -0.6f},
                                {6, 4.0f, 2.0f, 3.6f, -0.2f}}),
                   0.8f);
        break;
    default: break;
    }
    // keeps the face free
    if (HasHangingHair()) m_hair.Subtract(m_head.Ellipsoid(0, 4.4f, 2.4f, 2.7f, 4.6f, 5.0f), 0.4f);
}

f32 Hair::DistanceFromParting(const Coord3f & local) const { return m_cut == BOB ? local.x + 1.1f : local.x; }
f32 Hair::PartingWeight(const Coord3f & position) const {
    const Coord3f local = m_head.ToHeadSpace(position);
    if (!HasHangingHair()) return 0;
    return SmoothStep(0.25f, 0.05f, std::fabs(DistanceFromParting(local))) * SmoothStep(-1.5f, 0, local.y) *
           SmoothStep(6.5f, 7.5f, local.z);
}

// Returns a coordinate across the strands, in units
f32 Hair::CoordAcrossStrands(const Coord3f & position) const {
    const Coord3f local = m_head.ToHeadSpace(position);
    if (m_cut == CREST)
        return 2 * std::atan2(local.y + 0.6f, local.z - 5.6f) + 2.5f * local.x;  // upright strands
    if (m_style.tieY < 0)
        return local.y < m_style.tieY ? local.x : 9 * std::atan2(local.x, local.z - m_style.tieHeight);
    const f32 x = DistanceFromParting(local), y = local.y + 1.8f;
    if (y < 0) return 60 + 3.2f * std::atan2(y, x);
    if (!HasHangingHair()) return 20 + 3.2f * std::atan2(x, y);
    // From the parting along the forehead, then down beside the face
    return std::copysign(40 + 0.85f * (y - DistanceFromHairline(position)) -
                             1.3f * (std::fabs(x) - 4) * SmoothStep(7, 4.5f, local.z),
                         x);
}
f32 Hair::CoordAlongStrands(const Coord3f & position) const {
    return Length(position - m_head.At(0, -1.8f, 9.5f));
}
f32 Hair::StrandNoise(const Coord3f & position, f32 fine) const {
    const f32 strandsPerUnit = m_cut == CROP ? 0.55f : 0.16f;  // along their direction
    return Noise({CoordAcrossStrands(position) * fine, CoordAlongStrands(position) * strandsPerUnit,
                  fine + 7.0f * static_cast<f32>(m_cut)});
}
f32 Hair::EdgeRaggedness(const Coord3f & position) const {
    return Mix(0.35f, 1.3f, HasFringe() ? SmoothStep(4.5f, 6.5f, m_head.Height(position)) : 0);
}
f32 Hair::RingletBrightness(const Coord3f & position) const {
    if (m_style.ringlets <= 0) return 0.6f;
    const f32 along = CoordAlongStrands(position) / m_style.ringlets;
    const f32 across = CoordAcrossStrands(position) / m_style.ringlets + 0.4f * std::sin(along * 2.3f),
              ringlet = std::floor(across), fraction = across - ringlet;
    const f32 twist = std::sin(TWO_PI * (0.6f * along + fraction + Noise({ringlet * 5.3f, 0, 0})));
    return std::sqrt(std::max(4 * fraction * (1 - fraction), 0.0f)) * (0.78f + 0.22f * twist);
}

Mesh Hair::Make() {
    const bool isEven = m_cut != BOB && m_cut != BRAID;
    const f32 bottomHeight = m_cut == BRAID || m_cut == LONG ? -12.0f : -5.0f;
    const MeshBounds box = {{isEven ? -1.0f : -7.0f, -10, m_head.chin.z - 16 * m_head.scale},
                            {7, 7, m_head.chin.z - bottomHeight * m_head.scale}};
    TriangleMesh surface = TriangleMeshMake(m_hair, box, m_cut == CREST ? 0.22f : 0.32f,
                                            isEven ? std::vector<MeshClipPlane>{MESH_MIRROR_PLANE}
                                                   : std::vector<MeshClipPlane>{});
    // Skips transparent texels; their neighbours would be visible as specks.
    TriangleMeshRemoveHidden(&surface, [&](const Coord3f & p) {
        return m_face.Distance(p) < 0 || DistanceFromEdge(p) < -0.15f - 0.4f * EdgeRaggedness(p) ||
               (HasHangingHair() && m_head.Height(p) - m_style.nape < -1.1f);
    });
    TriangleMeshSimplify(&surface, isEven ? m_style.triangles : m_style.triangles * 2,
                         [&](const Coord3f & p) { return DistanceFromEdge(p) < 0.8f ? 1.5f : 1.0f; });

    SdfModel boneModel = BodyModel(m_sex);
    boneModel.Add(m_head.Ellipsoid(0, -0.6f, 5, 3.8f, 4.6f, 5.2f), 0, BONE_HEAD);
    MeshParams params = {};
    params.model = &m_hair, params.boneModel = &boneModel, params.mirrorBones = MIRROR_BONES,
    params.isMirrored = isEven;
    params.width = 512, params.height = isEven ? 256 : 512;
    params.texelDensity = [this](const Coord3f & p) {  // single strands at the hairline
        return std::fabs(DistanceFromEdge(p)) < 1 ? 2.5f : 1.0f;
    };
    params.jointSoftness = 0.7f;
    params.normalStep = 0.5f, params.creaseCosine = -1;  // no sharp edges
    params.painter = [this](const SurfacePoint & point) {
        const f32 streak = 0.45f * StrandNoise(point.position, 2.3f) +
                           0.35f * StrandNoise(point.position, 6.7f) +
                           0.2f * StrandNoise(point.position, m_cut == LONG ? 9.1f : 14.3f);
        // Without relief at the edge, which would look like the rim of a helmet.
        const f32 relief = 0.5f * SmoothStep(0.8f, 2.2f, DistanceFromEdge(point.position));
        const f32 elevation = -Normalize(point.position - m_head.At(0, -0.6f, 5)).z;
        const f32 ring = SmoothBand(elevation + 0.25f * (streak - 0.5f), 0.55f, 0.78f, 0.25f);
        const f32 sides =  // short hair shows the skin there
            m_cut == CROP ? Mix(0.72f, 1, SmoothStep(4.5f, 7.5f, m_head.Height(point.position))) : 1;
        const f32 light = (0.46f + 0.5f * SmoothStep(0.25f, 0.75f, streak) + 0.4f * ring * (0.2f + streak)) *
                          (0.55f + 0.45f * point.ambientOcclusion) * Mix(1, point.detailLight, relief) *
                          (0.64f + 0.6f * RingletBrightness(point.position)) * sides *
                          Mix(0.72f, 1, SmoothStep(-0.2f, 1.6f, DistanceFromEdge(point.position)));
        Color color = HairColor(Mix(light, 0.45f, PartingWeight(point.position)));
        const f32 jaggedness =
            0.4f * StrandNoise(point.position, 6.1f) + 0.6f * StrandNoise(point.position, 17.3f) - 0.5f;
        bool hasHair = DistanceFromEdge(point.position) > EdgeRaggedness(point.position) * jaggedness;
        if (HasHangingHair())
            hasHair =
                hasHair && m_head.Height(point.position) - m_style.nape > 3.2f * std::max(jaggedness, -0.3f);
        color.a = hasHair ? 1 : HAIR_MIN_ALPHA;
        // A shine in its own colour, because hair colours would darken it
        const f32 shine =
            hasHair ? ring * SmoothStep(0.3f, 0.8f, streak) * (1 - PartingWeight(point.position)) : 0;
        return LayerColors{color, {0.80f, 0.72f, 0.64f, 0.25f * shine}};
    };
    return MeshMake(surface, params);
}

// Locks that hang over the edge of short and tied hair: over the forehead, and at the neck. Along hair that hangs beside
// the face, they would look like a wreath.
Mesh Hair::MakeLooseStrands(const Mesh & hair) const {
    if (m_cut == CREST || HasHangingHair()) return {};
    SdfModel surface = m_face;
    surface.Add({[this](const Coord3f & p) { return m_hair.Distance(p); }, m_head.At(0, -1, 3), 20});
    Fur fur(surface, hair, {HairColor(0.5f), HairColor(0.65f)},
            {.contrast = 0.3f, .tipBrightness = 0.1f, .taper = 0.88f, .count = 3});
    constexpr u32 COUNT = 41;
    const Coord3f middle = m_head.At(0, -0.6f, 5);
    for (u32 i = 0; i < COUNT; ++i) {
        const f32 angle = TWO_PI * (static_cast<f32>(i) / (COUNT - 1) - 0.5f),
                  side = std::fabs(angle);  // 0: nose
        const bool isNeck = side > 1.1f, isCombedBack = m_style.tieY < 0;
        if (!isNeck && (!HasFringe() || (isCombedBack && HashFraction(i, 3, 5) > 0.35f))) continue;
        // Searches upwards for the edge of the hair.
        Coord3f outward, root;
        f32 elevation = -0.75f;
        do {
            elevation += 0.03f;
            outward = {std::sin(angle) * std::cos(elevation), std::cos(angle) * std::cos(elevation),
                       -std::sin(elevation)};
        } while (elevation < 1.2f &&
                 (!fur.FindSurface(middle, outward, &root) || DistanceFromEdge(root) < 0.5f));
        const bool isTail = isNeck && m_face.Distance(root) > 1;
        if (isTail || m_ears.distance({std::fabs(root.x), root.y, root.z}) < 1.2f) continue;
        const f32 length = 1.7f + 1.3f * HashFraction(i, 2, 5);
        fur.AddTuft({.origin = middle,
                     .normal = outward,
                     .strandDirection = {HashFraction(i, 1, 5) - 0.5f, 0, 1},
                     .length = length,
                     .tipHeight = 0.08f,
                     .colorIndex = i % 2,
                     .width = 0.9f / length});
    }
    return fur.mesh;
}

}  // namespace

Mesh HairMake(Sex sex, u32 style, Mesh * looseStrands) {
    Hair hair(sex, style);
    Mesh mesh = hair.Make();
    *looseStrands = hair.MakeLooseStrands(mesh);
    return mesh;
}
