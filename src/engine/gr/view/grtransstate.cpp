/*
 * Keeps a view and camera in a reusable object, with the world-space planes that follow from them.
 * A caller takes a state from GrTransformStateCreate and calls Build, which assigns the id and
 * derives the planes; SetOccluders comes after that, as it needs the eye of the new view.
 * DdiGetViewProjection later turns the id back into matrices. The last Release gives up the id and
 * puts the object on a list of spares, from which the next create takes it.
 */
#include "engine/gr/view/grtransstate.h"
#include "engine/gr/view/grtrans.h"
#include <smmintrin.h>

static GrTransformState * s_spareStates;

GrTransformState * GrTransformStateCreate() {
    GrTransformState * state = s_spareStates;
    if (state) {
        s_spareStates = std::exchange(state->m_nextSpare, nullptr);
    } else {
        state = new GrTransformState;
        state->AddRef();  // remains while the state is spare
    }
    return state;
}

void GrTransformState::Release() {
    // A count of 1 means that the last user lets go. That reference is not dropped but passes to
    // the list of spares, which is why a reused state needs no AddRef.
    if (RefCount() > 1) {
        GrIdObject::Release();
        return;
    }
    ReleaseId();
    m_occluders.Clear();
    m_nextSpare = std::exchange(s_spareStates, this);
}

void GrTransformStateFreeSpares() {
    while (GrTransformState * state = s_spareStates) {
        s_spareStates = state->m_nextSpare;
        // The cast selects the base class's Release. The one of GrTransformState would see a count
        // of 1 and put the state back on the list, so the loop would never end.
        static_cast<GrIdObject *>(state)->Release();
    }
}

GrPlane GrPlaneFromPoints(const Coord3f & a, const Coord3f & b, const Coord3f & c) {
    const Coord3f normal = MathNormalize3(MathVecCross(c - b, a - b));
    return {normal, -MathDot3(normal, a)};
}

void GrTransformState::Build(const GrMatrix & view, const GrMatrix & camera, const GrMatrix & cameraInverse) {
    AssignId(ID_TYPE);
    m_view = view;
    m_camera = camera;
    const auto toWorld = [&](const Coord3f & point) {
        return GrMatrixUntransformPoint(view, GrMatrixTransformPoint(cameraInverse, point));
    };
    // The eye, and the corners of the far plane.
    static constexpr Coord3f CORNERS[POINT_COUNT] = {
        {0, 0, 0}, {-1, -1, 1}, {1, -1, 1}, {1, 1, 1}, {-1, 1, 1}};
    for (u32 i = 0; i < POINT_COUNT; ++i) m_points[i] = toWorld(CORNERS[i]);

    // The side planes of a perspective view meet in the eye; those of an orthographic one are parallel.
    const Coord3f * points = m_points;
    const bool isOrtho = camera.flags & GR_MATRIX_ORTHOGRAPHIC;
    for (u32 i = 0; i < 4; ++i) {
        // Corners 1 to 4 go round the far plane, and each side plane contains one corner and its
        // predecessor: i = 0 joins corners 1 and 4 (x = -1), i = 1 joins 2 and 1 (y = -1).
        const u32 previous = i ? i : 4;
        const Coord3f apex = isOrtho ? toWorld({CORNERS[previous].x, CORNERS[previous].y, 0}) : points[0];
        m_planes[i] = GrPlaneFromPoints(points[i + 1], points[previous], apex);
    }
    m_planes[4] = GrPlaneFromPoints(points[1], points[2], points[3]);

    const Coord3f farCenter = (points[1] + points[2] + points[3] + points[4]) * 0.25f;
    m_depth = __builtin_sqrtf(MathLengthSq3(farCenter - toWorld({0, 0, GR_NEAR_DEPTH})));
}

void GrTransformState::SetOccluders(u32 quadCount, const Coord3f (*quads)[4]) {
    const Coord3f eye = Eye();
    m_occluders.Clear();
    for (u32 i = 0; i < quadCount; ++i) {
        const Coord3f * quad = quads[i];
        // The normals point to the eye and outwards, so objects on the negative side of all five planes are hidden.
        GrPlane front = GrPlaneFromPoints(quad[0], quad[1], quad[2]);
        // If the quad is wound the other way as seen from the eye, -1 flips the front plane. The
        // side normals depend on the winding as well, so they take the same factor.
        const f32 facing = MathDot3(front.n, eye - quad[0]) < 0 ? -1.0f : 1.0f;
        m_occluders.Add({front.n * facing, front.d * facing});
        for (u32 corner = 0; corner < 4; ++corner) {
            const Coord3f & cornerPoint = quad[corner];
            const Coord3f normal =
                MathNormalize3(MathVecCross(quad[(corner + 1) % 4] - cornerPoint, eye - cornerPoint)) *
                facing;
            m_occluders.Add({normal, -MathDot3(normal, eye)});
        }
    }
}

GrMatrix4x4 GrMatrixToRowVectors(const GrMatrix & m) {
    // The matrix has three rows of four; (0, 0, 0, 1) completes it before the transposition. The
    // translation in the fourth column thus ends up in the last row.
    __m128 a = _mm_loadu_ps(m.m[0]), b = _mm_loadu_ps(m.m[1]), c = _mm_loadu_ps(m.m[2]),
           d = _mm_setr_ps(0, 0, 0, 1);
    _MM_TRANSPOSE4_PS(a, b, c, d);
    GrMatrix4x4 out;
    _mm_storeu_ps(out.m[0], a);
    _mm_storeu_ps(out.m[1], b);
    _mm_storeu_ps(out.m[2], c);
    _mm_storeu_ps(out.m[3], d);
    return out;
}

void DdiGetViewProjection(u32 id, GrMatrix4x4 * view, GrMatrix4x4 * projection, Coord3f * eye) {
    const auto * state = GrIdDerefId<GrTransformState>(id);
    // An id that no longer belongs to a state leaves all three outputs untouched.
    if (!state) return;
    *eye = state->Eye();
    *view = GrMatrixToRowVectors(state->View());
    const bool isOrtho = state->Camera().flags & GR_MATRIX_ORTHOGRAPHIC;
    (isOrtho ? GrMatrixToProjectionOrtho : GrMatrixToProjection)(state->Camera(), projection);
}
