// Cloth simulation: particles keep their velocity, then are moved back to the lengths of their constraints, out of
// colliders, and to the skeleton, in several iterations.
#include "engine/gr/fx/grclothint.h"
#include "engine/gr/fx/greffect.h"
#include <bit>
#include <cmath>
#include <smmintrin.h>
#include <utility>

static constexpr f32 EPSILON = 1e-8f;

static __m128 LoadPoint(const GrClothPoint & p) { return _mm_load_ps(&p.x); }
static void StorePoint(GrClothPoint * p, __m128 value) { _mm_store_ps(&p->x, value); }

// --- Following the model -----------------------------------------------------------------------------

void GrCloth::PlaceAtAnchor(const GrMatrix & anchor) {
    m_isPlaced = true;
    m_anchor = m_previousAnchor = anchor;
    SetScale(GrMatrixMaxScale(anchor));
    GrClothLevel & level = MutableLevel();
    for (u32 i = 0; i < ParticleCount(); ++i)
        level.positions[i] = level.previousPositions[i] =
            GrMatrixTransformPoint(anchor, level.previousPositions[i]);
}

// Moves the cloth without changing its velocity.
void GrCloth::Translate(const Coord3f & delta) {
    GrClothLevel & level = MutableLevel();
    for (u32 i = 0; i < ParticleCount(); ++i) {
        level.positions[i] = Coord3f(level.positions[i]) + delta;
        level.previousPositions[i] = Coord3f(level.previousPositions[i]) + delta;
    }
    GrMatrixSetTranslation(&m_anchor, GrMatrixGetTranslation(m_anchor) + delta);
    m_stepModelPosition = m_stepModelPosition + delta;
}

// Models turn much faster than real people: cloth that stays behind would wrap around them and twist into a rope. So
// all that has been simulated turns with the model, around its origin.
void GrCloth::TurnWithModel(const GrMatrix & modelMatrix) {
    constexpr f32 MIN_TRACE_CHANGE = 1e-6f;  // an angle of 0.001
    const Coord3f center = GrMatrixGetTranslation(m_modelMatrix);
    GrMatrix turn = GrMatrixMultiply(modelMatrix, GrMatrixInvert(std::exchange(m_modelMatrix, modelMatrix)));
    const f32 scale = std::sqrt(MathLengthSq3({turn.m[0][0], turn.m[0][1], turn.m[0][2]}));
    if (!m_isPlaced || !(scale > 0)) return;
    for (auto & row : turn.m)
        for (f32 & value : row) value /= scale;
    if (turn.m[0][0] + turn.m[1][1] + turn.m[2][2] > 3 - MIN_TRACE_CHANGE) return;
    GrMatrixSetTranslation(&turn, center - GrMatrixTransformVector(turn, center));
    GrClothLevel & level = MutableLevel();
    for (u32 i = 0; i < ParticleCount(); ++i) {
        level.positions[i] = GrMatrixTransformPoint(turn, level.positions[i]);
        level.previousPositions[i] = GrMatrixTransformPoint(turn, level.previousPositions[i]);
        m_normals[i] = GrMatrixTransformVector(turn, m_normals[i]);
        m_previousNormals[i] = GrMatrixTransformVector(turn, m_previousNormals[i]);
    }
    for (GrMatrix * matrix : {&m_anchor, &m_previousAnchor}) *matrix = GrMatrixMultiply(turn, *matrix);
    for (GrMatrix & matrix : m_previousPose.groups) matrix = GrMatrixMultiply(turn, matrix);
    for (GrClothCollider & collider : m_previousPose.colliders) {
        collider.position = GrMatrixTransformPoint(turn, collider.position);
        collider.direction = GrMatrixTransformVector(turn, collider.direction);
    }
    m_stepModelPosition = GrMatrixTransformPoint(turn, m_stepModelPosition);
    m_stepModelDelta = GrMatrixTransformVector(turn, m_stepModelDelta);
}

void GrCloth::SetScale(f32 scale) {
    // Ignore a scale of 0, which would destroy the lengths.
    if (!(scale > 0) || std::fabs(scale - m_scale) <= EPSILON) return;
    for (GrClothLevel & level : m_levels) {
        for (GrClothConstraint & constraint : level.constraints) constraint.length *= scale / m_scale;
    }
    m_scale = scale;
}

// --- Constraints and colliders -----------------------------------------------------------------------

// Returns the dot product in every lane.
static __m128 Dot(__m128 a, __m128 b) {
    const __m128 products = _mm_mul_ps(a, b);
    const __m128 pairs = _mm_add_ps(products, _mm_shuffle_ps(products, products, _MM_SHUFFLE(2, 3, 0, 1)));
    return _mm_add_ps(pairs, _mm_shuffle_ps(pairs, pairs, _MM_SHUFFLE(1, 0, 3, 2)));
}
static __m128 SumOfSquares(__m128 v) { return Dot(v, v); }

// Moves both ends of each constraint by half of the length error. The distance is approximated by one step of
// Newton's method, starting at the rest length r: with S = r * r + d * d it is S / 2r. So both ends move to the
// fraction r * r / S of d from the middle, without a square root. Ends that are very close are pushed apart gently.
void GrCloth::RelaxConstraints() {
    const __m128 half = _mm_set1_ps(0.5f);
    GrClothPoint * points = MutableLevel().positions.Data();
    for (const GrClothConstraint & constraint : Level().constraints) {
        const f32 restLength = constraint.length;
        const __m128 a = LoadPoint(points[constraint.a]);
        const __m128 b = LoadPoint(points[constraint.b]);
        const __m128 delta = _mm_sub_ps(b, a);  // its last lane is 0, and is used for the rest length below
        const __m128 sum = SumOfSquares(_mm_or_ps(delta, _mm_set_ps(restLength, 0, 0, 0)));
        const __m128 middle = _mm_mul_ps(_mm_add_ps(a, b), half);
        __m128 offset = _mm_mul_ps(_mm_mul_ps(delta, _mm_set1_ps(restLength * restLength)), _mm_rcp_ps(sum));
        if (_mm_cvtss_f32(sum) < 2 * restLength) [[unlikely]]
            offset = _mm_mul_ps(delta,
                                _mm_set1_ps(0.5f * (1 + restLength - _mm_cvtss_f32(sum) / (2 * restLength))));
        StorePoint(&points[constraint.a], _mm_sub_ps(middle, offset));
        StorePoint(&points[constraint.b], _mm_add_ps(middle, offset));
    }
}

// Moves particles out of a collider. axis: its direction, of length 1.
template <GrClothColliderType TYPE>
static void PushPointsOutOfCollider(GrClothPoint * points, GrClothPoint * end, __m128 center, __m128 axis,
                                    f32 radius) {
    for (GrClothPoint * point = points; point < end; ++point) {
        __m128 nearestOnAxis = center, offset = _mm_sub_ps(LoadPoint(*point), center);
        if constexpr (TYPE != GR_CLOTH_SPHERE) {
            const __m128 depth = Dot(offset, axis);
            // A cylinder begins at its centre. A plane only moves the points behind it.
            if ((_mm_cvtss_f32(depth) < 0) == (TYPE == GR_CLOTH_CYLINDER)) continue;
            const __m128 axialOffset = _mm_mul_ps(axis, depth);
            if constexpr (TYPE == GR_CLOTH_PLANE) {
                StorePoint(point, _mm_sub_ps(LoadPoint(*point), axialOffset));
                continue;
            }
            nearestOnAxis = _mm_add_ps(center, axialOffset);
            offset = _mm_sub_ps(offset, axialOffset);
        }
        // Moves the particle to the surface. The distance is approximated by one step of Newton's method.
        const f32 distanceSq = _mm_cvtss_f32(Dot(offset, offset));
        if (!(distanceSq < radius * radius)) continue;
        const f32 fraction = radius / ((distanceSq + radius * radius) / (2 * radius) + EPSILON);
        StorePoint(point, _mm_add_ps(nearestOnAxis, _mm_mul_ps(offset, _mm_set1_ps(fraction))));
    }
}

void GrCloth::ResolveCollisions(const GrClothPose & pose) {
    GrClothPoint * points = MutableLevel().positions.Data();
    for (const GrClothCollider & collider : pose.colliders) {
        const f32 directionSq = MathLengthSq3(collider.direction);
        const __m128 center = LoadPoint(GrClothPoint(collider.position));
        const __m128 axis = LoadPoint(
            GrClothPoint(directionSq > 0 ? collider.direction * MathFastRecipSqrt(directionSq) : Coord3f{}));
        const auto pushOut = collider.type == GR_CLOTH_CYLINDER ? PushPointsOutOfCollider<GR_CLOTH_CYLINDER>
                             : collider.type == GR_CLOTH_PLANE  ? PushPointsOutOfCollider<GR_CLOTH_PLANE>
                                                                : PushPointsOutOfCollider<GR_CLOTH_SPHERE>;
        pushOut(points + m_lockedVertexCount, points + ParticleCount(), center, axis, collider.radius);
    }
}

void GrCloth::PinLockedVertices(const GrClothPose & pose) {
    for (u32 i = 0; i < m_lockedVertexCount; ++i)
        MutableLevel().positions.Data()[i] =
            GrMatrixTransformPoint(pose.groups.Data()[m_groups.Data()[i]], m_restPositions.Data()[i]);
}

// --- Pose of the model -------------------------------------------------------------------------------

void GrCloth::UpdatePose(const GrCombiner & combiner, u32 submodel) {
    m_previousPose.groups.Swap(m_pose.groups);
    m_previousPose.colliders.Swap(m_pose.colliders);
    combiner.GetMatrices(submodel, &m_pose.groups);
    m_pose.colliders.Clear();
    for (const GrClothCollider & collider : colliders) {
        if (collider.transform >= combiner.TransformCount()) continue;
        const GrMatrix & matrix = combiner.Transform(collider.transform);
        GrClothCollider & worldCollider = m_pose.colliders[m_pose.colliders.Add(collider)];
        worldCollider.position = GrMatrixTransformPoint(matrix, collider.position);
        worldCollider.direction = GrMatrixTransformVector(matrix, collider.direction);
        worldCollider.radius *= GrMatrixMaxScale(matrix);
    }
}

// fraction: 0 to 1 between the poses, which have the same parts.
static void InterpolatePose(const GrClothPose & previous, const GrClothPose & current, f32 fraction,
                            GrClothPose * out) {
    out->groups.SetCount(current.groups.Count());
    for (u32 i = 0; i < current.groups.Count(); ++i)
        out->groups[i] = GrMatrixLerp(previous.groups[i], current.groups[i], fraction);
    out->colliders.SetCount(current.colliders.Count());
    for (u32 i = 0; i < current.colliders.Count(); ++i) {
        const GrClothCollider &a = previous.colliders[i], &b = current.colliders[i];
        out->colliders[i] = {b.type, b.transform, MathLerp3(a.position, b.position, fraction),
                             MathLerp3(a.direction, b.direction, fraction),
                             std::lerp(a.radius, b.radius, fraction)};
    }
}

// --- Simulation --------------------------------------------------------------------------------------

// Returns true if the cloth was placed again and so starts at rest: initially, and after the model has teleported.
bool GrCloth::FollowAnchor(const GrMatrix & anchor) {
    static constexpr f32 TELEPORT_DISTANCE = 40;  // no model moves this far in one step
    bool isAtRest = !m_isPlaced;
    if (!m_isPlaced) PlaceAtAnchor(anchor);
    const Coord3f delta = GrMatrixGetTranslation(anchor) - GrMatrixGetTranslation(m_anchor);
    if (MathLengthSq3(delta) > TELEPORT_DISTANCE * TELEPORT_DISTANCE) {
        MemCopy(MutableLevel().positions.Data(), MutableLevel().previousPositions.Data(),
                ParticleCount() * sizeof(GrClothPoint));
        Translate(delta);
        isAtRest = true;
    }
    m_previousAnchor = isAtRest ? anchor : m_anchor;
    m_anchor = anchor;
    // Not from the anchor: interpolated rotations are slightly smaller.
    SetScale(GrMatrixMaxScale(m_pose.groups.Data()[m_groups.Data()[0]]));
    return isAtRest;
}

// Verlet integration: each particle keeps its velocity. The new positions overwrite the oldest ones.
void GrCloth::Integrate(const Coord3f & acceleration) {
    GrClothLevel & level = MutableLevel();
    const __m128 velocityChange = LoadPoint(GrClothPoint(acceleration * (STEP_SECONDS * STEP_SECONDS)));
    for (u32 i = 0; i < ParticleCount(); ++i) {
        const __m128 current = LoadPoint(level.positions.Data()[i]);
        const __m128 previous = LoadPoint(level.previousPositions.Data()[i]);
        StorePoint(&level.previousPositions.Data()[i],
                   _mm_add_ps(_mm_sub_ps(_mm_add_ps(current, current), previous), velocityChange));
    }
    level.positions.Swap(level.previousPositions);
}

bool GrCloth::Step(const GrClothPose & pose, const Coord3f & modelPosition, u32 iterations,
                   const Coord3f & acceleration, f32 mass) {
    // Models start and stop instantly, unlike real people. Most of the change is transferred to the cloth: otherwise it
    // would fly over the model's head.
    constexpr f32 VELOCITY_CHANGE_TRANSFER = 0.75f;
    const bool isReset = FollowAnchor(pose.groups[m_groups[0]]);
    const Coord3f modelDelta = isReset ? Coord3f{} : modelPosition - m_stepModelPosition,
                  modelVelocityChange = isReset ? Coord3f{} : modelDelta - m_stepModelDelta;
    m_stepModelPosition = modelPosition;
    m_stepModelDelta = modelDelta;
    // The cloth lags behind the moving model.
    const Coord3f anchorDelta = GrMatrixGetTranslation(m_anchor) - GrMatrixGetTranslation(m_previousAnchor);
    Integrate(acceleration - anchorDelta * (1 / (STEP_SECONDS * (mass ? mass : EPSILON))) +
              modelVelocityChange * (VELOCITY_CHANGE_TRANSFER / (STEP_SECONDS * STEP_SECONDS)));
    for (u32 i = 0; i < iterations; ++i) {
        RelaxConstraints();
        ResolveCollisions(pose);
        PinLockedVertices(pose);
    }
    UpdateNormals();
    return isReset;
}

void GrCloth::Simulate(f32 seconds, u32 iterations, GrModel * model, u32 submodel,
                       const Coord3f & acceleration, f32 mass) {
    if (!g_grClothIsEnabled || (seconds < EPSILON && m_isPlaced)) return;
    m_modelTag = model->tag;
    const GrCombiner & combiner = model->UpdateCombiner();
    // All groups of the cloth must exist: the caller may pass the wrong submodel.
    if (!VERIFY(submodel < model->SubmodelCount() && combiner.GroupCount(submodel) >= GroupCount())) return;
    UpdatePose(combiner, submodel);
    const bool hasPrevious = m_previousPose.HasSameParts(m_pose);
    const Coord3f modelPosition = GrMatrixGetTranslation(combiner.Transform(0));
    const Coord3f frameDelta = modelPosition - GrMatrixGetTranslation(m_modelMatrix);
    TurnWithModel(combiner.Transform(0));
    m_secondsToNextStep -= seconds;
    if (m_secondsToNextStep > 0) return;

    // At low frame rates, several steps are needed per frame: with only one the cloth would swing slowly, and too
    // far.
    constexpr f32 MAX_STEPS = 5, ROUNDING = 0.01f;
    // How long the next step is overdue; more time than MAX_STEPS is skipped.
    f32 overdueSeconds = std::min(-m_secondsToNextStep, (MAX_STEPS - 1) * STEP_SECONDS);
    // The cloth moves with the model during the skipped time.
    if (const f32 skippedSeconds = -m_secondsToNextStep - overdueSeconds; hasPrevious && skippedSeconds > 0)
        Translate(frameDelta * (skippedSeconds / seconds));
    const u32 steps = static_cast<u32>(overdueSeconds / STEP_SECONDS + ROUNDING) + 1;
    m_secondsToNextStep = static_cast<f32>(steps) * STEP_SECONDS - overdueSeconds;
    static GrClothPose s_interpolatedPose;
    bool isAtRest = false;
    for (u32 step = 0; step < steps; ++step, overdueSeconds -= STEP_SECONDS) {
        // Interpolates the pose for each step. Otherwise the model would move in jerks, and its colliders would hit the
        // cloth before the body gets there.
        const f32 fraction = hasPrevious && overdueSeconds > 0 ? 1 - overdueSeconds / seconds : 1;
        if (fraction < 1) InterpolatePose(m_previousPose, m_pose, fraction, &s_interpolatedPose);
        const GrClothPose & pose = fraction < 1 ? s_interpolatedPose : m_pose;
        isAtRest |= Step(pose, modelPosition - frameDelta * (1 - fraction), iterations, acceleration, mass);
    }
    UpdateBound();
    if (!isAtRest) return;
    MemCopy(MutableLevel().previousPositions.Data(), MutableLevel().positions.Data(),
            ParticleCount() * sizeof(GrClothPoint));
    MemCopy(m_previousNormals.Data(), m_normals.Data(), ParticleCount() * sizeof(Coord3f));
}

// The bound is in the space of the transform group that places the cloth.
void GrCloth::UpdateBound() {
    const GrMatrix worldToAnchor = GrMatrixInvert(m_anchor);
    GrEffectBox box;
    for (const GrClothPoint & point : Level().positions)
        box.Add(GrMatrixTransformPoint(worldToAnchor, point));
    if (!box.IsEmpty()) SetBound(box.min, box.max);
}

// Approximates the reciprocal square root from the bits of the squared length, with one step of Newton's method:
// accurate to 3 %. A zero vector remains zero.
static Coord3f FastNormalize(const Coord3f & normal) {
    const f32 lengthSq = MathLengthSq3(normal);
    // A bit trick approximates 1 / sqrt(lengthSq), then one step of Newton's method refines it.
    const f32 inverseLength = std::bit_cast<f32>((0xBE800000u - std::bit_cast<u32>(lengthSq)) >> 1);
    return normal * (inverseLength * (1.47f - 0.47f * lengthSq * inverseLength * inverseLength));
}

void GrCloth::UpdateNormals() {
    const GrClothLevel & level = Level();
    m_normals.Swap(m_previousNormals);
    MemZero(m_normals.Data(), usize{m_normals.Count()} * sizeof(Coord3f));
    for (u32 i = 0; i + 3 <= level.frontIndexCount; i += 3) {
        const u16 * triangle = level.indices.Data() + i;
        const Coord3f first = level.positions.Data()[triangle[0]];
        const Coord3f normal = MathVecCross(Coord3f(level.positions.Data()[triangle[1]]) - first,
                                            Coord3f(level.positions.Data()[triangle[2]]) - first);
        for (u32 corner = 0; corner < 3; ++corner)
            m_normals.Data()[triangle[corner]] = m_normals.Data()[triangle[corner]] + normal;
    }
    if (!(m_flags & GR_CLOTH_UNIT_NORMALS)) return;
    for (Coord3f & normal : m_normals) normal = FastNormalize(normal);
}
