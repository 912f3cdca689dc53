#include "sandbox/builder/model/sdf.h"
#include <algorithm>

// --- shapes

static Coord3f Rotate(const Coord3f & vector, const Coord3f & rotation) {
    Coord3f rotated = vector;
    const auto rotateAxes = [](f32 & a, f32 & b, f32 angle) {
        const f32 cosine = std::cos(angle), sine = std::sin(angle), previousA = a;
        a = cosine * a - sine * b;
        b = sine * previousA + cosine * b;
    };
    if (rotation.x != 0) rotateAxes(rotated.y, rotated.z, rotation.x);
    if (rotation.y != 0) rotateAxes(rotated.z, rotated.x, rotation.y);
    if (rotation.z != 0) rotateAxes(rotated.x, rotated.y, rotation.z);
    return rotated;
}
static Coord3f RotateBack(const Coord3f & vector, const Coord3f & rotation) {
    Coord3f rotated = Rotate(vector, {0, 0, -rotation.z});
    rotated = Rotate(rotated, {0, -rotation.y, 0});
    return Rotate(rotated, {-rotation.x, 0, 0});
}

Sdf SdfSphere(const Coord3f & center, f32 radius) {
    return {[=](const Coord3f & p) { return Length(p - center) - radius; }, center, radius};
}

Sdf SdfEllipsoid(const Coord3f & center, const Coord3f & radii, const Coord3f & rotation) {
    const bool isRotated = rotation.x != 0 || rotation.y != 0 || rotation.z != 0;
    return {[=](const Coord3f & p) {
                Coord3f local = p - center;
                if (isRotated) local = RotateBack(local, rotation);
                const Coord3f scaled = {local.x / radii.x, local.y / radii.y, local.z / radii.z};
                const Coord3f gradient = {scaled.x / radii.x, scaled.y / radii.y, scaled.z / radii.z};
                const f32 scaledLength = Length(scaled), gradientLength = Length(gradient);
                return gradientLength > 1e-6f ? scaledLength * (scaledLength - 1) / gradientLength
                                              : -std::min({radii.x, radii.y, radii.z});
            },
            center, std::max({radii.x, radii.y, radii.z})};
}
Sdf SdfEllipsoid(const Coord3f & center, const Coord3f & radii) { return SdfEllipsoid(center, radii, {}); }

Sdf SdfRoundCone(const Coord3f & a, const Coord3f & b, f32 radiusA, f32 radiusB) {
    const Coord3f along = b - a;
    const f32 lengthSq = MathDot3(along, along), difference = radiusA - radiusB;
    const f32 sideLengthSq = lengthSq - difference * difference, inverseLengthSq = 1 / lengthSq;
    return {[=](const Coord3f & p) {
                const Coord3f fromA = p - a;
                const f32 alongA = MathDot3(fromA, along), alongB = alongA - lengthSq;
                const Coord3f across = fromA * lengthSq - along * alongA;
                const f32 acrossSq = MathDot3(across, across), alongSq = alongA * alongA * lengthSq,
                          beyondSq = alongB * alongB * lengthSq;
                const f32 slopeTerm = (difference > 0 ? 1.0f : -1.0f) * difference * difference * acrossSq;
                // beyond an end, the distance from its sphere; otherwise from the cone
                if ((alongB > 0 ? 1.0f : -1.0f) * sideLengthSq * beyondSq > slopeTerm)
                    return std::sqrt(acrossSq + beyondSq) * inverseLengthSq - radiusB;
                if ((alongA > 0 ? 1.0f : -1.0f) * sideLengthSq * alongSq < slopeTerm)
                    return std::sqrt(acrossSq + alongSq) * inverseLengthSq - radiusA;
                return (std::sqrt(acrossSq * sideLengthSq * inverseLengthSq) + alongA * difference) *
                           inverseLengthSq -
                       radiusA;
            },
            Mix(a, b, 0.5f), std::sqrt(lengthSq) / 2 + std::max(radiusA, radiusB)};
}

Sdf SdfBox(const Coord3f & center, const Coord3f & halfSides, f32 edgeRadius, const Coord3f & rotation) {
    const bool isRotated = rotation.x != 0 || rotation.y != 0 || rotation.z != 0;
    return {[=](const Coord3f & p) {
                Coord3f local = p - center;
                if (isRotated) local = RotateBack(local, rotation);
                local = {std::fabs(local.x) - halfSides.x + edgeRadius,
                         std::fabs(local.y) - halfSides.y + edgeRadius,
                         std::fabs(local.z) - halfSides.z + edgeRadius};
                const Coord3f outside = {std::max(local.x, 0.0f), std::max(local.y, 0.0f),
                                         std::max(local.z, 0.0f)};
                return Length(outside) + std::min(std::max({local.x, local.y, local.z}), 0.0f) - edgeRadius;
            },
            center, Length(halfSides)};
}

Sdf SdfTorus(const Coord3f & center, const Coord3f & axis, f32 radius, f32 thickness) {
    const Coord3f up = Normalize(axis);
    return {[=](const Coord3f & p) {
                const Coord3f local = p - center;
                const f32 height = MathDot3(local, up), radialDistance = Length(local - up * height) - radius;
                return std::sqrt(height * height + radialDistance * radialDistance) - thickness;
            },
            center, radius + thickness};
}

Sdf SdfSlab(f32 low, f32 high) {
    return {
        [=](const Coord3f & p) { return std::max(low + p.z, -p.z - high); }, {0, 0, -(low + high) / 2}, 1e6f};
}

Sdf SdfInfiniteCylinder(const Coord3f & point, const Coord3f & unitAxis, f32 radius) {
    return {[=](const Coord3f & p) {
                const Coord3f offset = p - point;
                return Length(offset - unitAxis * MathDot3(offset, unitAxis)) - radius;
            },
            point, 1e6f};
}

Sdf SdfPlane(const Coord3f & point, const Coord3f & outwards) {
    const Coord3f normal = Normalize(outwards);
    return {[=](const Coord3f & p) { return MathDot3(p - point, normal); }, point, 1e6f};
}

// Monotone cubic interpolation: the tangent at a key is the harmonic mean of the neighbouring slopes, so it never
// overshoots.
static f32 InterpolateMonotone(const std::vector<LoftSection> & sections, f32 LoftSection::* field,
                               f32 position) {
    const usize count = sections.size();
    if (position <= sections[0].position) return sections[0].*field;
    if (position >= sections[count - 1].position) return sections[count - 1].*field;
    usize i = 0;
    while (position > sections[i + 1].position) ++i;
    const auto slope = [&](usize k) {
        return (sections[k + 1].*field - sections[k].*field) /
               (sections[k + 1].position - sections[k].position);
    };
    const auto tangent = [&](usize k) {
        if (k == 0 || k == count - 1) return k ? slope(k - 1) : slope(0);
        const f32 a = slope(k - 1), b = slope(k);
        return a * b > 0 ? 2 * a * b / (a + b) : 0;
    };
    const f32 width = sections[i + 1].position - sections[i].position,
              t = (position - sections[i].position) / width;
    const f32 t2 = t * t, t3 = t2 * t;  // cubic Hermite interpolation
    return (2 * t3 - 3 * t2 + 1) * sections[i].*field + (t3 - 2 * t2 + t) * width * tangent(i) +
           (3 * t2 - 2 * t3) * sections[i + 1].*field + (t3 - t2) * width * tangent(i + 1);
}

Sdf SdfLoft(const Coord3f & from, const Coord3f & to, const Coord3f & front,
            const std::vector<LoftSection> & sections, f32 ends) {
    constexpr u32 SAMPLES = 64;
    const Coord3f along = Normalize(to - from);
    const Coord3f forward = Normalize(front - along * MathDot3(front, along)), side = Cross(forward, along);
    const f32 start = sections.front().position, length = sections.back().position - start;
    std::vector<LoftSection> table;
    f32 maxWidth = 0;
    for (u32 i = 0; i <= SAMPLES; ++i) {
        LoftSection s = {};
        const f32 position = start + length * static_cast<f32>(i) / SAMPLES;
        for (f32 LoftSection::* field :
             {&LoftSection::halfWidth, &LoftSection::frontDepth, &LoftSection::backDepth,
              &LoftSection::frontOffset, &LoftSection::exponent, &LoftSection::sideOffset})
            s.*field = InterpolateMonotone(sections, field, position);
        table.push_back(s);
        maxWidth =
            std::max({maxWidth, s.halfWidth + std::fabs(s.sideOffset),
                      s.frontDepth + std::fabs(s.frontOffset), s.backDepth + std::fabs(s.frontOffset)});
    }
    return {[=](const Coord3f & p) {
                const Coord3f local = p - from;
                const f32 height = MathDot3(local, along) - start, clampedHeight = Clamp(height, 0, length);
                const f32 samplePosition = clampedHeight / length * SAMPLES;
                const u32 row = std::min(static_cast<u32>(samplePosition), SAMPLES - 1);
                const f32 t = samplePosition - static_cast<f32>(row);
                const LoftSection &a = table[row], &b = table[row + 1];
                const f32 x = std::fabs(MathDot3(local, side) - Mix(a.sideOffset, b.sideOffset, t));
                const f32 y = MathDot3(local, forward) - Mix(a.frontOffset, b.frontOffset, t);
                const f32 halfWidth = Mix(a.halfWidth, b.halfWidth, t);
                const f32 halfDepth =
                    y > 0 ? Mix(a.frontDepth, b.frontDepth, t) : Mix(a.backDepth, b.backDepth, t);
                const f32 exponent = Mix(a.exponent, b.exponent, t), u = x / halfWidth,
                          v = std::fabs(y) / halfDepth;
                f32 relativeRadius =
                    exponent == 2 ? std::sqrt(u * u + v * v)
                                  : std::pow(std::pow(u, exponent) + std::pow(v, exponent), 1 / exponent);
                const f32 beyondEnd = std::fabs(height - clampedHeight),
                          endRounding = std::min(halfWidth, halfDepth) * ends;
                const f32 range = std::sqrt(x * x + y * y + beyondEnd * beyondEnd);
                if (beyondEnd > 0)
                    relativeRadius = std::sqrt(relativeRadius * relativeRadius +
                                               beyondEnd * beyondEnd / (endRounding * endRounding));
                if (relativeRadius < 1e-3f) return -std::min(halfWidth, halfDepth);
                // The distance along the ray from the axis, scaled by the slope of the cross-section.
                const f32 gradientX = u / halfWidth, gradientY = v / halfDepth,
                          gradientZ = beyondEnd / (endRounding * endRounding);
                const f32 steepness =
                    std::sqrt(gradientX * gradientX + gradientY * gradientY + gradientZ * gradientZ) * range;
                return range * (1 - 1 / relativeRadius) *
                       Clamp((u * u + v * v + beyondEnd * gradientZ) / steepness, 0.3f, 1);
            },
            from + along * (start + length / 2),
            std::sqrt(length * length / 4 + 2 * maxWidth * maxWidth) + maxWidth * ends};
}

Sdf SdfCone(const Coord3f & from, const Coord3f & to, f32 fromRadius, f32 toRadius) {
    const Coord3f along = to - from;
    return SdfLoft(from, to, std::fabs(along.y) > std::fabs(along.z) ? VEC_UP : VEC_FRONT,
                   {{0, fromRadius, fromRadius, fromRadius}, {Length(along), toRadius, toRadius, toRadius}},
                   0.05f);
}

Sdf SdfShell(const Sdf & shape, f32 thickness) {
    return {[=](const Coord3f & p) { return std::fabs(shape.distance(p)) - thickness / 2; }, shape.center,
            shape.radius + thickness};
}
Sdf SdfIntersect(const Sdf & a, const Sdf & b) {
    const Sdf & smaller = a.radius < b.radius ? a : b;
    return {[=](const Coord3f & p) { return std::max(a.distance(p), b.distance(p)); }, smaller.center,
            smaller.radius};
}

// --- models

static f32 SmoothMin(f32 a, f32 b, f32 blend) {  // smooth minimum: rounded where both are similar
    if (blend <= 0) return std::min(a, b);
    const f32 overlap = std::max(blend - std::fabs(a - b), 0.0f) / blend;
    return std::min(a, b) - overlap * overlap * blend / 4;
}

void SdfModel::Add(const Sdf & shape, f32 blend, u8 bone) {
    m_operations.push_back({shape, blend, ADD, bone});
}
void SdfModel::AddBoneInfluence(const Sdf & shape, u8 bone) {
    m_operations.push_back({shape, 0, BONE_INFLUENCE, bone});
}
void SdfModel::Subtract(const Sdf & shape, f32 blend) {
    m_operations.push_back({shape, blend, SUBTRACT, BONE_NONE});
}
void SdfModel::Intersect(const Sdf & shape, f32 blend) {
    m_operations.push_back({shape, blend, INTERSECT, BONE_NONE});
}

f32 SdfModel::Distance(const Coord3f & p) const {
    f32 distance = 1e9f;
    for (const Operation & operation : m_operations) {
        if (operation.kind == BONE_INFLUENCE) continue;
        if (operation.kind == DISPLACE) {
            distance -= operation.shape.distance(p);
            continue;
        }
        if (operation.kind == INTERSECT) {
            distance = -SmoothMin(-distance, -operation.shape.distance(p), operation.blend);
            continue;
        }
        // lower bound of the distance
        const f32 nearest = Length(p - operation.shape.center) - operation.shape.radius;
        if (operation.kind == ADD) {
            if (nearest < distance + operation.blend)
                distance = SmoothMin(distance, operation.shape.distance(p), operation.blend);
        } else if (nearest < operation.blend - distance) {
            distance = -SmoothMin(-distance, operation.shape.distance(p), operation.blend);
        }
    }
    return distance;
}

Coord3f SdfModel::Normal(const Coord3f & p, f32 step) const {
    constexpr Coord3f CORNERS[4] = {{1, -1, -1}, {-1, -1, 1}, {-1, 1, -1}, {1, 1, 1}};  // tetrahedron
    Coord3f sum = {};
    for (const Coord3f & corner : CORNERS) sum = sum + corner * Distance(p + corner * step);
    return Normalize(sum);
}

Coord3f SdfModel::SnapToSurface(Coord3f p) const {
    for (u32 i = 0; i < 3; ++i) p = p - Normal(p) * Clamp(Distance(p), -1, 1);
    return p;
}

f32 SdfModel::AmbientOcclusion(const Coord3f & p, const Coord3f & normal, f32 range) const {
    constexpr u32 STEPS = 5;
    f32 occlusion = 0, weight = 1, totalWeight = 0;
    for (u32 i = 1; i <= STEPS; ++i, weight *= 0.8f) {
        const f32 height = range * static_cast<f32>(i) / STEPS;
        occlusion += weight * Clamp(1 - std::max(Distance(p + normal * height), 0.0f) / height);
        totalWeight += weight;
    }
    return 1 - occlusion / totalWeight;
}

void SdfModel::ComputeBoneWeights(const Coord3f & p, f32 softness, f32 (&weights)[32]) const {
    f32 nearest = 1e9f, distances[32];
    std::fill(distances, distances + 32, 1e9f);
    for (const Operation & operation : m_operations) {
        if (operation.bone == BONE_NONE) continue;
        f32 & distance = distances[operation.bone];
        distance = std::min(distance, operation.shape.distance(p));
        nearest = std::min(nearest, distance);
    }
    f32 total = 0;
    for (u32 i = 0; i < 32; ++i) total += weights[i] = std::exp((nearest - distances[i]) / softness);
    for (f32 & weight : weights) weight /= total;
}
