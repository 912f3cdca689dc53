// grtransstate.h - transform states: immutable snapshots of camera and view.
//
// Draws are recorded now and executed later, so each refers to the state with which it was recorded. A state only has
// an id while it is referenced. After that, it is recycled.
#pragma once
#include "base/rtl/array.h"
#include "engine/gr/core/grobject.h"
#include "engine/gr/math/grbound.h"
#include "engine/gr/math/grmatrix.h"

class GrTransformState : public GrIdObject {
public:
    static constexpr DdiIdType ID_TYPE = DDI_ID_TRANSFORM_STATE;
    static constexpr u32 PLANES = 5;
    static constexpr u32 POINT_COUNT = 5;

    void Build(const GrMatrix & view, const GrMatrix & camera, const GrMatrix & cameraInverse);
    void SetOccluders(u32 quadCount, const Coord3f (*quads)[4]);
    void Release();  // hides GrIdObject::Release: the last release adds the state to the list of spares

    const GrMatrix & View() const { return m_view; }
    const GrMatrix & Camera() const { return m_camera; }
    const Coord3f * Points() const { return m_points; }  // the eye, then the far corners
    Coord3f Eye() const { return GrMatrixUntransformPoint(m_view, {}); }
    GrFrustum Frustum() const { return {m_planes, m_depth, m_occluders.Count(), m_occluders.Data()}; }

private:
    friend GrTransformState * GrTransformStateCreate();
    friend void GrTransformStateFreeSpares();

    GrMatrix m_view;
    GrMatrix m_camera;
    GrPlane m_planes[PLANES];
    Coord3f m_points[POINT_COUNT];
    f32 m_depth;                  // distance from the near to the far plane
    TArray<GrPlane> m_occluders;  // five planes per quad
    GrTransformState * m_nextSpare = nullptr;
};

GrTransformState * GrTransformStateCreate();  // the caller owns a reference; no id before Build
void GrTransformStateFreeSpares();

// Uses a fast approximation: the normal's length is slightly below 1, never above.
GrPlane GrPlaneFromPoints(const Coord3f & a, const Coord3f & b, const Coord3f & c);

void DdiGetViewProjection(u32 state, GrMatrix4x4 * view, GrMatrix4x4 * projection, Coord3f * eye);
GrMatrix4x4 GrMatrixToRowVectors(const GrMatrix & m);
