/*
 * Tests a ray against the bounding boxes of a model's visible cloths, not against their triangles.
 * Each box is tested in its own space, placed by the first matrix of its submodel, and the first
 * hit ends the search.
 */
#include "engine/gr/fx/grclothray.h"
#include "engine/gr/fx/grclothint.h"
#include <cmath>

// matrix: from the space of the box to world space.
static bool HitsBox(const GrBound & box, const GrMatrix & matrix, const Coord3f & origin,
                    const Coord3f & direction, f32 distance) {
    // The direction is transformed but not normalized again, so positions along the ray still
    // count world distance if the matrix scales.
    const GrMatrix toBox = GrMatrixInvert(matrix);
    const Coord3f start = GrMatrixTransformPoint(toBox, origin) - box.center,
                  step = GrMatrixTransformVector(toBox, direction);
    const struct {
        f32 start, step, extent;
    } AXES[] = {{start.x, step.x, box.boxExtent.x},
                {start.y, step.y, box.boxExtent.y},
                {start.z, step.z, box.boxExtent.z}};
    f32 enter = 0, leave = distance;
    for (const auto & axis : AXES) {
        // A ray parallel to these faces hits only if it starts between them; dividing by its step
        // would fail.
        if (axis.step == 0) {
            if (std::fabs(axis.start) > axis.extent) return false;
            continue;
        }
        // Start 5, step -1 and extent 1 give the interval from 4 to 6.
        const f32 center = -axis.start / axis.step, halfLength = axis.extent / std::fabs(axis.step);
        enter = std::max(enter, center - halfLength);
        leave = std::min(leave, center + halfLength);
    }
    return enter <= leave;
}

bool GrClothIntersectRay(HGrModel handle, const Coord3f & origin, const Coord3f & direction, f32 distance) {
    GrModel * model = GrModelFromHandle(handle);
    if (!model) return false;
    static TArray<GrMatrix> s_matrices;
    for (u32 i = 0; i < model->SubmodelCount(); ++i) {
        const GrSubmodel & submodel = *model->Submodel(i);
        if (!submodel.isVisible || submodel.geoset || !submodel.dynaset.Get()->IsCloth()) continue;
        model->UpdateCombiner().GetMatrices(i, &s_matrices);
        if (!s_matrices.IsEmpty() &&
            HitsBox(submodel.dynaset.Get()->Bound(), s_matrices[0], origin, direction, distance))
            return true;
    }
    return false;
}
