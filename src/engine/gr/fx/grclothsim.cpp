// How cloth moves: particles keep their velocity, then are pushed back to their distances, out of what they
// hit, and to the skeleton, again and again.
#include "engine/gr/fx/grclothint.h"
#include "engine/gr/fx/greffect.h"
#include <bit>
#include <cmath>
#include <smmintrin.h>

static constexpr f32 EPSILON = 1e-8f;

static __m128 Load(const GrClothPoint & p) { return _mm_load_ps(&p.x); }
static void Store(GrClothPoint * p, __m128 value) { _mm_store_ps(&p->x, value); }

// --- Where the model takes it -----------------------------------------------------------------------------

void GrCloth::Place(const GrMatrix & anchor) {
    m_isPlaced = true;
    m_anchor = m_formerAnchor = anchor;
    SetScale(GrMatrixMaxScale(anchor));
    GrClothLevel & level = Current();
    for (u32 i = 0; i < ParticleCount(); ++i)
        level.positions[i] = level.former[i] = GrMatrixPoint(anchor, level.former[i]);
}

void GrCloth::Carry(const Coord3f & way) {
    GrClothLevel & level = Current();
    for (u32 i = 0; i < ParticleCount(); ++i)
        level.positions[i] = level.former[i] = Coord3f(level.former[i]) + way;
}

void GrCloth::SetScale(f32 scale) {
    if (!(scale > 0) || std::fabs(scale - m_scale) <= EPSILON)
        return;  // what has no size comes back with one
    for (GrClothLevel & level : m_levels) {
        for (GrClothConstraint & constraint : level.constraints) constraint.length *= scale / m_scale;
    }
    m_scale = scale;
}

// --- What holds it ----------------------------------------------------------------------------------------

static __m128 SumOfSquares(__m128 v) {  // in every lane
    const __m128 squares = _mm_mul_ps(v, v);
    const __m128 pairs = _mm_add_ps(squares, _mm_shuffle_ps(squares, squares, _MM_SHUFFLE(2, 3, 0, 1)));
    return _mm_add_ps(pairs, _mm_shuffle_ps(pairs, pairs, _MM_SHUFFLE(1, 0, 3, 2)));
}

// Moves both ends of each constraint by half of what is missing. The distance comes from one step of Newton's
// method that starts at the wanted length r: with S = r * r + d * d it is S / 2r. So both ends come to lie
// r * r / S of the way d from the middle, without a root. Ends that lie very close are pushed apart gently.
void GrCloth::Relax() {
    const __m128 half = _mm_set1_ps(0.5f);
    GrClothPoint * points = Current().positions.Data();
    for (const GrClothConstraint & constraint : Current().constraints) {
        const f32 rest = constraint.length;
        const __m128 a = Load(points[constraint.a]);
        const __m128 b = Load(points[constraint.b]);
        const __m128 way = _mm_sub_ps(b, a);  // its last lane is zero, and takes r for the sum
        const __m128 sum = SumOfSquares(_mm_or_ps(way, _mm_set_ps(rest, 0, 0, 0)));
        const __m128 middle = _mm_mul_ps(_mm_add_ps(a, b), half);
        __m128 offset = _mm_mul_ps(_mm_mul_ps(way, _mm_set1_ps(rest * rest)), _mm_rcp_ps(sum));
        if (_mm_cvtss_f32(sum) < 2 * rest) [[unlikely]]
            offset = _mm_mul_ps(way, _mm_set1_ps(0.5f * (1 + rest - _mm_cvtss_f32(sum) / (2 * rest))));
        Store(&points[constraint.a], _mm_sub_ps(middle, offset));
        Store(&points[constraint.b], _mm_add_ps(middle, offset));
    }
}

void GrCloth::Collide(const GrModel & model) {
    GrClothPoint * points = Current().positions.Data();
    const u32 count = ParticleCount();
    for (const GrClothCollider & collider : colliders) {
        if (collider.transform >= model.combiner.TransformCount()) continue;
        const GrMatrix & matrix = model.combiner.Transform(collider.transform);
        const Coord3f center = GrMatrixPoint(matrix, collider.position);
        const f32 radius = collider.radius * GrMatrixMaxScale(matrix);
        const Coord3f turned = GrMatrixVector(matrix, collider.direction);
        const f32 turnedSq = MathLengthSq3(turned);
        const Coord3f along = turnedSq > 0 ? turned * MathFastRecipSqrt(turnedSq) : Coord3f{};
        // To the surface from an axis or a centre; the distance again by one step of Newton's method
        const auto push = [=](GrClothPoint * point, const Coord3f & from, const Coord3f & out) {
            const f32 distanceSq = MathLengthSq3(out);
            if (distanceSq < radius * radius)
                *point = from + out * (radius / ((distanceSq + radius * radius) / (2 * radius) + EPSILON));
        };
        for (u32 i = m_numLocked; i < count; ++i) {
            const Coord3f out = Coord3f(points[i]) - center;
            const f32 depth = MathDot3(out, along);
            switch (collider.type) {
            case GR_CLOTH_CYLINDER:
                if (depth >= 0) push(&points[i], center + along * depth, out - along * depth);
                break;
            case GR_CLOTH_PLANE:
                if (depth < 0) points[i] = Coord3f(points[i]) - along * depth;
                break;
            default: push(&points[i], center, out);
            }
        }
    }
}

void GrCloth::Pin(const GrMatrix * groups) {
    for (u32 i = 0; i < m_numLocked; ++i)
        Current().positions.Data()[i] = GrMatrixPoint(groups[m_groups.Data()[i]], m_rest.Data()[i]);
}

// --- A step -----------------------------------------------------------------------------------------------

// Gives whether the cloth was put there, and so starts at rest: at first, and when the model has jumped.
bool GrCloth::Follow(const GrMatrix & anchor, f32 steps) {
    static constexpr f32 JUMP = 40;  // farther than anything moves in a step
    bool isAtRest = !m_isPlaced;
    if (!m_isPlaced) Place(anchor);
    const Coord3f way = GrMatrixTranslation(anchor) - GrMatrixTranslation(m_anchor);
    if (MathLengthSq3(way) > JUMP * JUMP * steps * steps) {
        Carry(way);
        isAtRest = true;
    }
    m_formerAnchor = isAtRest ? anchor : m_anchor;
    m_anchor = anchor;
    SetScale(GrMatrixMaxScale(anchor));
    return isAtRest;
}

// Each particle goes on as it went in the step before. The new places overwrite the oldest ones.
void GrCloth::Move(const Coord3f & acceleration) {
    GrClothLevel & level = Current();
    const __m128 change = Load(GrClothPoint(acceleration * (STEP * STEP)));
    for (u32 i = 0; i < ParticleCount(); ++i) {
        const __m128 now = Load(level.positions.Data()[i]);
        const __m128 before = Load(level.former.Data()[i]);
        Store(&level.former.Data()[i], _mm_add_ps(_mm_sub_ps(_mm_add_ps(now, now), before), change));
    }
    level.positions.Swap(level.former);
}

void GrCloth::Simulate(f32 seconds, u32 iterations, GrModel * model, u32 submodel,
                       const Coord3f & acceleration, f32 mass) {
    if (!g_grClothIsEnabled || (seconds < EPSILON && m_isPlaced)) return;
    m_toStep -= seconds;
    if (m_toStep > 0) return;
    // A slow machine draws once for several steps: with one alone the cloth would swing as if in water, and far.
    constexpr f32 MOST_STEPS = 5, ROUNDING = 0.01f;
    const f32 steps = std::min(std::floor(-m_toStep / STEP + ROUNDING) + 1, MOST_STEPS);
    m_toStep = std::max(0.0f, m_toStep + steps * STEP);  // time beyond them is lost

    m_modelTag = model->tag;
    const GrCombiner & combined = model->Combined();
    // All groups of the cloth must be there: it may be told the wrong part of the model.
    if (!VERIFY(submodel < model->SubmodelCount() && combined.GroupCount(submodel) >= GroupCount())) return;
    const GrMatrix * groups = combined.Matrices(submodel);
    const bool isAtRest = Follow(groups[m_groups[0]], steps);
    // The cloth stays behind when its wearer moves.
    const Coord3f way = GrMatrixTranslation(m_anchor) - GrMatrixTranslation(m_formerAnchor);
    const Coord3f change = acceleration - way * (1 / (steps * STEP * (mass ? mass : EPSILON)));
    if (steps > 1) m_formerAnchor = m_anchor;
    for (f32 step = 0; step < steps; ++step) {
        Move(change);
        for (u32 i = 0; i < iterations; ++i) {
            Relax();
            Collide(*model);
            Pin(groups);
        }
        FindNormals();
    }
    FindBound();
    if (!isAtRest) return;
    MemCopy(Current().former.Data(), Current().positions.Data(), ParticleCount() * sizeof(GrClothPoint));
    MemCopy(m_formerNormals.Data(), m_normals.Data(), ParticleCount() * sizeof(Coord3f));
}

void GrCloth::FindBound() {  // in the space of the group that the model places it by
    const GrMatrix back = GrMatrixInvert(m_anchor);
    GrEffectBox box;
    for (const GrClothPoint & point : Current().positions) box.Add(GrMatrixPoint(back, point));
    if (!box.IsEmpty()) SetBound(box.min, box.max);
}

// A reciprocal root guessed from the bits of the square, and one step of Newton's method: good to 3 %. No
// length stays none.
static Coord3f Normalize(const Coord3f & normal) {
    const f32 squared = MathLengthSq3(normal);
    const f32 guess = std::bit_cast<f32>((0xBE800000u - std::bit_cast<u32>(squared)) >> 1);
    return normal * (guess * (1.47f - 0.47f * squared * guess * guess));
}

void GrCloth::FindNormals() {
    const GrClothLevel & level = Current();
    m_normals.Swap(m_formerNormals);
    MemZero(m_normals.Data(), usize{m_normals.Count()} * sizeof(Coord3f));
    for (u32 i = 0; i + 3 <= level.frontIndexCount; i += 3) {
        const u16 * corner = level.indices.Data() + i;
        const Coord3f first = level.positions.Data()[corner[0]];
        const Coord3f normal = MathVecCross(Coord3f(level.positions.Data()[corner[1]]) - first,
                                            Coord3f(level.positions.Data()[corner[2]]) - first);
        for (u32 each = 0; each < 3; ++each)
            m_normals.Data()[corner[each]] = m_normals.Data()[corner[each]] + normal;
    }
    if (!(m_flags & GR_CLOTH_UNIT_NORMALS)) return;
    for (Coord3f & normal : m_normals) normal = Normalize(normal);
}
