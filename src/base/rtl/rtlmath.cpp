/*
 * Rounds floats to clamped results, fills the lookup tables of the inline MathFast functions at
 * compile time, and solves small geometry and spring problems. MakeTables and the MathFast
 * functions in the header must change together: both have to agree on which float bits form the
 * index and which exponent an entry leaves out. The functions keep no state between calls; the
 * state of a spring lives in the caller's struct.
 */
#include "base/rtl/rtlmath.h"
#include <algorithm>
#include <cmath>
#include <limits>

// --- rounding ---

// All limits are exact in an f64. Adding 0.0 turns negative zero into zero, since results are compared bit by bit.
template <class T>
static T ClampToType(f32 rounded) {
    constexpr f64 LOWEST = std::numeric_limits<T>::lowest(), HIGHEST = std::numeric_limits<T>::max();
    // Only NaN differs from itself, so it takes the branch to 0. The clamp has to come before the
    // cast, because converting an out-of-range float to an integer is undefined: 3e9 as i32
    // becomes 2147483647, and -1 as u32 becomes 0.
    return rounded == rounded ? static_cast<T>(std::clamp(f64{rounded}, LOWEST, HIGHEST) + 0.0) : 0;
}

i32 MathRoundToInt(f32 value) { return ClampToType<i32>(std::nearbyint(value)); }
i32 MathCeilToInt(f32 value) { return ClampToType<i32>(std::ceil(value)); }
i32 MathFloorToInt(f32 value) { return ClampToType<i32>(std::floor(value)); }
u32 MathRoundToUnsigned(f32 value) { return ClampToType<u32>(std::nearbyint(value)); }
u32 MathCeilToUnsigned(f32 value) { return ClampToType<u32>(std::ceil(value)); }
u32 MathFloorToUnsigned(f32 value) { return ClampToType<u32>(std::floor(value)); }
f32 MathRound(f32 value) { return ClampToType<f32>(std::nearbyint(value)); }
f32 MathCeil(f32 value) { return ClampToType<f32>(std::ceil(value)); }
f32 MathFloor(f32 value) { return ClampToType<f32>(std::floor(value)); }

// --- approximations ---

static constexpr f64 ExactSqrt(f64 value) {  // Newton's method, for values from 1 to 4
    f64 root = 1.5;
    for (u32 i = 0; i < 8; ++i) root = (root + value / root) / 2;
    return root;
}

static constexpr u32 ToFloatBits(f64 value) { return std::bit_cast<u32>(static_cast<f32>(value)); }

// Each reciprocal is exact for the middle of the range that its entry covers, each root for the upper end.
static constexpr MathTables MakeTables() {
    constexpr u32 MANTISSA = 0x007FFFFF, ODD_EXPONENT = 0x80, ROOT_STEPS = 128;
    MathTables tables{};
    for (u32 i = 0; i < 256; ++i) {
        // Odd exponent: the entry covers values from 1 to 2; even: from 2 to 4.
        const bool isOdd = i & ODD_EXPONENT;
        const f64 nextEntry = (1 + (i % ROOT_STEPS + 1.0) / ROOT_STEPS) * (isOdd ? 1 : 2);
        // The bits of positive floats grow with their value, so subtracting 1 gives the last float
        // before the next entry. Entry 127 covers 3.984375 to 4 and takes the root of the float
        // just below 4.
        const f64 root = ExactSqrt(std::bit_cast<f32>(ToFloatBits(nextEntry) - 1));
        // The numerator 2 keeps the quotient between 1 and 2, so the mask removes a constant
        // exponent. Entry 0 holds the mantissa of 2 / 1.00195 = 1.9961, from which
        // MathFastRecip(1.0f) makes about 0.998.
        tables.reciprocals[i] = ToFloatBits(2 / (1 + (i + 0.5) / 256)) & MANTISSA;
        // The subtracted base is what MathFastSqrt adds again as (bits >> 24) + 63 in the
        // exponent. For 1.0 that is 63 + 63 = 126, the bits of 0.5; for 2.0 it is 64 + 63 = 127,
        // the bits of 1.
        tables.roots[i] = ToFloatBits(root) - ToFloatBits(isOdd ? 0.5 : 1);
        tables.reciprocalRoots[i] = ToFloatBits(1 / root) - ToFloatBits(isOdd ? 0.5 : 0.25);
    }
    return tables;
}

constexpr MathTables s_mathTables = MakeTables();

// --- vectors ---

static Coord2f Sub2(const Coord2f & a, const Coord2f & b) { return {a.x - b.x, a.y - b.y}; }
static f32 Dot2(const Coord2f & a, const Coord2f & b) { return a.x * b.x + a.y * b.y; }
static f32 Cross2(const Coord2f & a, const Coord2f & b) { return a.x * b.y - a.y * b.x; }

Coord3f MathRotateAxis(const Coord3f & vector, const Coord3f & unitAxis, f32 angle) {
    // Rodrigues' rotation formula.
    const f32 cosine = std::cos(angle);
    const f32 sine = std::sin(angle);
    const f32 axisFactor = MathDot3(unitAxis, vector) * (1 - cosine);
    const Coord3f crossProduct = MathVecCross(unitAxis, vector);
    return {vector.x * cosine + crossProduct.x * sine + unitAxis.x * axisFactor,
            vector.y * cosine + crossProduct.y * sine + unitAxis.y * axisFactor,
            vector.z * cosine + crossProduct.z * sine + unitAxis.z * axisFactor};
}

Coord3f MathNormalizeCopy(const Coord3f & vector) {
    const f32 length = std::sqrt(MathDot3(vector, vector));
    if (length == 0) return {0, 0, 0};
    return {vector.x / length, vector.y / length, vector.z / length};
}
Coord2f MathNormalizeCopy2(const Coord2f & vector) {
    const f32 length = std::sqrt(Dot2(vector, vector));
    if (length == 0) return {0, 0};
    return {vector.x / length, vector.y / length};
}
void MathNormalize(Coord3f * vector) { *vector = MathNormalizeCopy(*vector); }
void MathNormalize2(Coord2f * vector) { *vector = MathNormalizeCopy2(*vector); }

Coord3f MathNormalize3(const Coord3f & vector) {
    const f32 scale = MathFastRecipSqrt(MathDot3(vector, vector));
    return {vector.x * scale, vector.y * scale, vector.z * scale};
}

// --- lines ---

Coord3f MathClosestPointOnSegment(const Coord3f & point, const Coord3f & a, const Coord3f & b) {
    const Coord3f direction = MathSub3(b, a);
    const f32 projection = MathDot3(MathSub3(point, a), direction);
    const f32 lengthSq = MathDot3(direction, direction);
    // Testing both ends before dividing also covers a == b: projection and lengthSq are then 0,
    // and a is returned without computing 0 / 0.
    if (projection <= 0) return a;
    if (projection >= lengthSq) return b;
    const f32 t = projection / lengthSq;
    return {a.x + direction.x * t, a.y + direction.y * t, a.z + direction.z * t};
}

f32 MathDistSqPointSegment2T(const Coord2f & point, const Coord2f & a, const Coord2f & b, f32 * t) {
    const Coord2f direction = Sub2(b, a);
    *t = std::clamp(Dot2(Sub2(point, a), direction) / Dot2(direction, direction), 0.0f, 1.0f);
    const Coord2f gap = {a.x + direction.x * *t - point.x, a.y + direction.y * *t - point.y};
    return Dot2(gap, gap);
}
f32 MathDistSqPointSegment2(const Coord2f & point, const Coord2f & a, const Coord2f & b) {
    f32 t;
    return MathDistSqPointSegment2T(point, a, b, &t);
}

bool MathLineIntersect(const Coord2f & p1, const Coord2f & d1, const Coord2f & p2, const Coord2f & d2,
                       f32 * t, f32 * s) {
    // The lines are p1 + t * d1 and p2 + s * d2.
    const f32 cross = Cross2(d1, d2);
    if (cross == 0) return false;
    // Taking the cross product of p1 + t * d1 = p2 + s * d2 with d2 removes s, and with d1 removes
    // t. For p1 (0, 0), d1 (4, 0), p2 (1, -1), d2 (0, 2), cross is 8, t is 2 / 8 and s is 4 / 8.
    const Coord2f gap = Sub2(p2, p1);
    *t = Cross2(gap, d2) / cross;
    *s = Cross2(gap, d1) / cross;
    return true;
}
bool MathSegmentsIntersect(const Coord2f & p1, const Coord2f & d1, const Coord2f & p2, const Coord2f & d2) {
    // The segments go from p1 to p1 + d1, and from p2 to p2 + d2.
    f32 t;
    f32 s;
    // The call must stay first, since t and s are uninitialized if it returns false. Touching end
    // points count as an intersection; parallel segments do not, even if they overlap.
    return MathLineIntersect(p1, d1, p2, d2, &t, &s) && t >= 0 && t <= 1 && s >= 0 && s <= 1;
}

bool MathLineCircle(const Circle2f & circle, const Coord2f & point, const Coord2f & direction, f32 * t1,
                    f32 * t2) {
    // The line is point + t * direction.
    const Coord2f fromCentre = Sub2(point, circle.centre);
    const f32 lengthSq = Dot2(direction, direction);
    const f32 projection = Dot2(fromCentre, direction);
    const f32 distanceSqMinusRadiusSq = Dot2(fromCentre, fromCentre) - circle.radius * circle.radius;
    // The quadratic equation in t with its factor 2 cancelled. For radius 5 around the origin,
    // point (-10, 0) and direction (20, 0), it is 200 * 200 - 400 * 75 = 10000, so t1 is 0.25 and
    // t2 is 0.75.
    const f32 discriminant = projection * projection - lengthSq * distanceSqMinusRadiusSq;
    if (lengthSq == 0 || discriminant < 0) return false;
    const f32 root = std::sqrt(discriminant);
    *t1 = (-projection - root) / lengthSq;
    *t2 = (-projection + root) / lengthSq;
    return true;
}
bool MathSegmentCircle(const Circle2f & circle, const Coord2f & point, const Coord2f & direction, f32 * t1,
                       f32 * t2) {
    const auto isOnSegment = [](f32 t) { return t >= 0 && t <= 1; };
    if (!MathLineCircle(circle, point, direction, t1, t2)) return false;
    // The last case is a segment that lies entirely inside the circle, with both crossings beyond
    // its ends. On false, t1 and t2 may still have been overwritten by MathLineCircle.
    return isOnSegment(*t1) || isOnSegment(*t2) || (*t1 < 0 && *t2 > 1);
}

Plane3f MathPlaneFromPoints(const Coord3f & p0, const Coord3f & p1, const Coord3f & p2) {
    // In a right-handed system the normal points to the side from which p0, p1, p2 run
    // counterclockwise. Swapping two points flips it.
    Coord3f normal = MathVecCross(MathSub3(p2, p1), MathSub3(p0, p1));
    MathNormalize(&normal);
    return {normal.x, normal.y, normal.z, -MathDot3(normal, p0)};
}

// --- springs ---

// exp(-step), approximated by its Taylor series.
static f32 ApproximateDecay(f32 step) {
    // The series of exp(step) is in the denominator, so for steps from 0 up the result stays
    // between 0 and 1, however long the frame. At step 1 it is 0.375 instead of 0.368.
    return 1 / (1 + step + 0.5f * step * step + 0.16666667f * step * step * step);
}

static void DampAxis(f32 omega, f32 decay, f32 target, f32 seconds, f32 * value, f32 * velocity) {
    // The motion of a critically damped spring.
    const f32 offset = *value - target;
    // Both results below need the old value and velocity, which offset and travel capture first.
    // With value 0, target 1, velocity 0, omega 2 and 0.5 seconds, travel is -1, decay 0.375, the
    // new velocity 0.75 and the new value 0.25.
    const f32 travel = (*velocity + omega * offset) * seconds;
    *velocity = (*velocity - omega * travel) * decay;
    *value = target + (offset + travel) * decay;
}

void MathSmoothDamp(MathSpring * spring, f32 seconds) {
    const f32 omega = 2 / spring->smoothTime;
    DampAxis(omega, ApproximateDecay(omega * seconds), spring->target, seconds, &spring->value,
             &spring->velocity);
}
void MathSmoothDamp2(MathSpring2 * spring, f32 seconds) {
    const f32 omega = 2 / spring->smoothTime;
    const f32 decay = ApproximateDecay(omega * seconds);
    DampAxis(omega, decay, spring->target.x, seconds, &spring->value.x, &spring->velocity.x);
    DampAxis(omega, decay, spring->target.y, seconds, &spring->value.y, &spring->velocity.y);
}
