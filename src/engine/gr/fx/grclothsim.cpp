// How cloth moves: particles keep their velocity, then are pushed back to their distances, out of what they
// hit, and to the skeleton, again and again.
#include "engine/gr/fx/grclothint.h"
#include "engine/gr/fx/greffect.h"
#include <bit>
#include <cmath>
#include <smmintrin.h>
#include <utility>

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
        level.positions[i] = level.previous[i] = GrMatrixTransformPoint(anchor, level.previous[i]);
}

void GrCloth::Carry(const Coord3f & way) {  // it goes on as fast as before
    GrClothLevel & level = Current();
    for (u32 i = 0; i < ParticleCount(); ++i) {
        level.positions[i] = Coord3f(level.positions[i]) + way;
        level.previous[i] = Coord3f(level.previous[i]) + way;
    }
    GrMatrixSetTranslation(&m_anchor, GrMatrixGetTranslation(m_anchor) + way);
    m_stepPlace = m_stepPlace + way;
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

static __m128 Dot(__m128 a, __m128 b) {  // in every lane
    const __m128 all = _mm_mul_ps(a, b);
    const __m128 pairs = _mm_add_ps(all, _mm_shuffle_ps(all, all, _MM_SHUFFLE(2, 3, 0, 1)));
    return _mm_add_ps(pairs, _mm_shuffle_ps(pairs, pairs, _MM_SHUFFLE(1, 0, 3, 2)));
}
static __m128 SumOfSquares(__m128 v) { return Dot(v, v); }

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

// Puts out of the collider what is in it. `along` is its unit direction.
template <GrClothColliderType TYPE>
static void PushOut(GrClothPoint * points, GrClothPoint * end, __m128 center, __m128 along, f32 radius) {
    for (GrClothPoint * point = points; point < end; ++point) {
        __m128 from = center, out = _mm_sub_ps(Load(*point), center);
        if constexpr (TYPE != GR_CLOTH_SPHERE) {
            const __m128 depth = Dot(out, along);
            if ((_mm_cvtss_f32(depth) < 0) == (TYPE == GR_CLOTH_CYLINDER)) continue;
            const __m128 aside = _mm_mul_ps(along, depth);
            if constexpr (TYPE == GR_CLOTH_PLANE) {
                Store(point, _mm_sub_ps(Load(*point), aside));
                continue;
            }
            from = _mm_add_ps(center, aside);
            out = _mm_sub_ps(out, aside);
        }
        // To the surface from an axis or a centre; the distance again by one step of Newton's method
        const f32 distanceSq = _mm_cvtss_f32(Dot(out, out));
        if (!(distanceSq < radius * radius)) continue;
        const f32 share = radius / ((distanceSq + radius * radius) / (2 * radius) + EPSILON);
        Store(point, _mm_add_ps(from, _mm_mul_ps(out, _mm_set1_ps(share))));
    }
}

// way: from where the model is to where it was at this step.
void GrCloth::Collide(const GrModel & model, const Coord3f & way) {
    GrClothPoint * points = Current().positions.Data();
    for (const GrClothCollider & collider : colliders) {
        if (collider.transform >= model.combiner.TransformCount()) continue;
        const GrMatrix & matrix = model.combiner.Transform(collider.transform);
        const f32 radius = collider.radius * GrMatrixMaxScale(matrix);
        const Coord3f turned = GrMatrixTransformVector(matrix, collider.direction);
        const f32 turnedSq = MathLengthSq3(turned);
        const __m128 center = Load(GrClothPoint(GrMatrixTransformPoint(matrix, collider.position) + way));
        const __m128 along =
            Load(GrClothPoint(turnedSq > 0 ? turned * MathFastRecipSqrt(turnedSq) : Coord3f{}));
        const auto push = collider.type == GR_CLOTH_CYLINDER ? PushOut<GR_CLOTH_CYLINDER>
                          : collider.type == GR_CLOTH_PLANE  ? PushOut<GR_CLOTH_PLANE>
                                                             : PushOut<GR_CLOTH_SPHERE>;
        push(points + m_numLocked, points + ParticleCount(), center, along, radius);
    }
}

void GrCloth::Pin(const GrMatrix * groups) {
    for (u32 i = 0; i < m_numLocked; ++i)
        Current().positions.Data()[i] = GrMatrixTransformPoint(groups[m_groups.Data()[i]], m_rest.Data()[i]);
}

// --- A step -----------------------------------------------------------------------------------------------

// Gives whether the cloth was put there, and so starts at rest: at first, and when the model has jumped.
bool GrCloth::Follow(const GrMatrix & anchor) {
    static constexpr f32 JUMP = 40;  // farther than anything moves in a step
    bool isAtRest = !m_isPlaced;
    if (!m_isPlaced) Place(anchor);
    const Coord3f way = GrMatrixGetTranslation(anchor) - GrMatrixGetTranslation(m_anchor);
    if (MathLengthSq3(way) > JUMP * JUMP) {
        MemCopy(Current().positions.Data(), Current().previous.Data(),
                ParticleCount() * sizeof(GrClothPoint));
        Carry(way);
        isAtRest = true;
    }
    m_formerAnchor = isAtRest ? anchor : m_anchor;
    m_anchor = anchor;
    SetScale(GrMatrixMaxScale(m_wearer.Data()[m_groups.Data()[0]]));  // a mix of two turns is smaller
    return isAtRest;
}

// Each particle goes on as it went in the step before. The new places overwrite the oldest ones.
void GrCloth::Move(const Coord3f & acceleration) {
    GrClothLevel & level = Current();
    const __m128 change = Load(GrClothPoint(acceleration * (STEP * STEP)));
    for (u32 i = 0; i < ParticleCount(); ++i) {
        const __m128 now = Load(level.positions.Data()[i]);
        const __m128 before = Load(level.previous.Data()[i]);
        Store(&level.previous.Data()[i], _mm_add_ps(_mm_sub_ps(_mm_add_ps(now, now), before), change));
    }
    level.positions.Swap(level.previous);
}

void GrCloth::Simulate(f32 seconds, u32 iterations, GrModel * model, u32 submodel,
                       const Coord3f & acceleration, f32 mass) {
    if (!g_grClothIsEnabled || (seconds < EPSILON && m_isPlaced)) return;
    m_modelTag = model->tag;
    const GrCombiner & combined = model->UpdateCombiner();
    // All groups of the cloth must be there: it may be told the wrong part of the model.
    if (!VERIFY(submodel < model->SubmodelCount() && combined.GroupCount(submodel) >= GroupCount())) return;
    m_wearerBefore.Swap(m_wearer);
    combined.GetMatrices(submodel, &m_wearer);
    const bool isKnown = m_wearerBefore.Count() == m_wearer.Count();
    const Coord3f place = GrMatrixGetTranslation(combined.Transform(0));  // where he stands
    const Coord3f run = place - std::exchange(m_place, place);
    m_toStep -= seconds;
    if (m_toStep > 0) return;

    // A slow machine draws once for several steps: with one alone the cloth would swing as if in water, and far.
    constexpr f32 MOST_STEPS = 5, ROUNDING = 0.01f;
    f32 late = std::min(-m_toStep, (MOST_STEPS - 1) * STEP);  // is the next step; time beyond is lost
    // ... and the cloth goes along with what he has run in it.
    if (const f32 lost = -m_toStep - late; isKnown && lost > 0) Carry(run * (lost / seconds));
    const u32 steps = static_cast<u32>(late / STEP + ROUNDING) + 1;
    m_toStep = static_cast<f32>(steps) * STEP - late;
    const Coord3f now = GrMatrixGetTranslation(m_wearer[m_groups[0]]);
    static TArray<GrMatrix> s_groups;
    s_groups.SetCount(m_wearer.Count());
    bool isAtRest = false;
    for (u32 step = 0; step < steps; ++step, late -= STEP) {
        // In each step the wearer is where he was when it was due: else he would go by fits and starts.
        const f32 share = isKnown && late > 0 ? 1 - late / seconds : 1;
        for (u32 i = 0; i < m_wearer.Count(); ++i)
            s_groups[i] = share < 1 ? GrMatrixMix(m_wearerBefore[i], m_wearer[i], share) : m_wearer[i];
        const GrMatrix & anchor = s_groups[m_groups[0]];
        const bool isPut = Follow(anchor);
        isAtRest |= isPut;
        // He starts, stops and turns back at once, as nobody can: if the cloth kept all of its speed, it would fly over
        // his head.
        constexpr f32 TAKEN_ALONG = 0.75f;
        const Coord3f at = place - run * (1 - share), stepWay = isPut ? Coord3f{} : at - m_stepPlace;
        const Coord3f change = isPut ? Coord3f{} : stepWay - m_stepWay;
        m_stepPlace = at;
        m_stepWay = stepWay;
        // The cloth stays behind when its wearer moves.
        const Coord3f way = GrMatrixGetTranslation(m_anchor) - GrMatrixGetTranslation(m_formerAnchor);
        Move(acceleration - way * (1 / (STEP * (mass ? mass : EPSILON))) +
             change * (TAKEN_ALONG / (STEP * STEP)));
        for (u32 i = 0; i < iterations; ++i) {
            Relax();
            Collide(*model, GrMatrixGetTranslation(anchor) - now);
            Pin(s_groups.Data());
        }
        FindNormals();
    }
    FindBound();
    if (!isAtRest) return;
    MemCopy(Current().previous.Data(), Current().positions.Data(), ParticleCount() * sizeof(GrClothPoint));
    MemCopy(m_formerNormals.Data(), m_normals.Data(), ParticleCount() * sizeof(Coord3f));
}

void GrCloth::FindBound() {  // in the space of the group that the model places it by
    const GrMatrix back = GrMatrixInvert(m_anchor);
    GrEffectBox box;
    for (const GrClothPoint & point : Current().positions) box.Add(GrMatrixTransformPoint(back, point));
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
