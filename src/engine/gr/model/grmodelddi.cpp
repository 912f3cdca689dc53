// Interface for the device: returns the matrices of models at the time of drawing.
#include "engine/gr/model/grmodelint.h"

u32 DdiModelGetTag(u32 id) {
    const auto * model = GrIdDerefId<GrModel>(id);
    return model ? model->tag : 0;
}

// Updates models that have moved since GrDeviceDrawModels. Returns null for an invalid submodel.
static const GrCombiner * GetUpdatedCombiner(u32 id, u32 submodel) {
    // The pointer is not const because UpdateCombiner changes the model. A stale id is tested
    // before the submodel range, so it returns null without reaching VERIFY.
    auto * model = GrIdDerefId<GrModel>(id);
    if (!model || !VERIFY(submodel < model->SubmodelCount())) return nullptr;
    return model->combiner.HasMoved() ? &model->UpdateCombiner() : &model->combiner;
}

const GrMatrix3x4 * DdiGetGroupMatrices3x4(u32 model, u32 submodel, u32 * count) {
    // The count is written on every path, so a stale id or a bad submodel gives 0 together with
    // null. Unlike the getters below, this one returns what the combiner hands out, without a copy
    // in a static array.
    const GrCombiner * combiner = GetUpdatedCombiner(model, submodel);
    *count = combiner ? combiner->GroupCount(submodel) : 0;
    return combiner ? combiner->Matrices(submodel) : nullptr;
}

// The result is valid until the next call: the device reads it before it requests another one.
static const TArray<GrMatrix> & GetGroupMatrices(u32 model, u32 submodel) {
    static TArray<GrMatrix> s_result;
    // Cleared before the lookup, so that a failed one returns an empty array and not the matrices
    // of the model asked for before.
    s_result.Clear();
    if (const GrCombiner * combiner = GetUpdatedCombiner(model, submodel))
        combiner->GetMatrices(submodel, &s_result);
    return s_result;
}

const GrMatrix * DdiGetGroupMatrixArray(u32 model, u32 submodel) {
    const TArray<GrMatrix> & matrices = GetGroupMatrices(model, submodel);
    return matrices.IsEmpty() ? nullptr : matrices.Data();
}

const GrMatrix4x4 * DdiGetGroupMatrices4x4(u32 model, u32 submodel, u32 * count) {
    static TArray<GrMatrix4x4> s_result;
    const TArray<GrMatrix> & matrices = GetGroupMatrices(model, submodel);
    s_result.Clear();
    // The converted matrices have their own static array. A later call of another getter refills
    // the shared GrMatrix array but leaves these alone.
    for (const GrMatrix & matrix : matrices) s_result.Add(GrMatrixToRowVectors(matrix));
    *count = s_result.Count();
    return s_result.Data();
}

const GrFloat4 * DdiGetGroupDepthRows(u32 stateId, u32 model, u32 submodel) {
    static TArray<GrFloat4> s_result;
    const auto * state = GrIdDerefId<GrTransformState>(stateId);
    const TArray<GrMatrix> & matrices = GetGroupMatrices(model, submodel);
    if (!state) return nullptr;
    // The third row of the camera's matrix yields the depth of a point in view space.
    const GrMatrix toDepth = GrMatrixMultiply(state->Camera(), state->View());
    // The product applies the group's matrix first, then the view, then the camera. Only row 2 is
    // kept for each group: its dot product with (x, y, z, 1) is the depth of a vertex.
    s_result.SetCount(matrices.Count());
    for (u32 i = 0; i < matrices.Count(); ++i) {
        const GrMatrix groupToDepth = GrMatrixMultiply(toDepth, matrices[i]);
        MemCopy(s_result[i].v, groupToDepth.m[2], sizeof(groupToDepth.m[2]));
    }
    return s_result.Data();
}

// Calls write(i, matrix) for each valid index.
template <class F>
static void ForEachTexTransform(u32 id, u32 set, u32 count, const u32 * indices, const F & write) {
    const auto * model = GrIdDerefId<GrModel>(id);
    for (u32 i = 0; model && i < count; ++i) {
        // Nothing is written for an invalid index, so the caller must not read that element of the
        // result.
        if (indices[i] == DDI_INVALID_ID) continue;
        const TArray<GrMatrix> & transforms = model->TexTransforms(set);
        // For example, 0x102 selects transform 2. An index past the end of the set gives the
        // identity, so the texture coordinates stay as they are.
        const u32 index = indices[i] & 0xFF;  // without the flags
        write(i, VERIFY(index < transforms.Count()) ? transforms[index] : GR_MATRIX_IDENTITY);
    }
}

const GrFloat4 * DdiGetTexTransforms2x2(u32 model, u32 count, const u32 * indices) {
    static TArray<GrFloat4> s_result;
    s_result.SetCount(count);
    ForEachTexTransform(model, GR_TEX_TRANSFORMS_BUMP, count, indices, [](u32 i, const GrMatrix & m) {
        // Stored column by column: x and y hold the first column, z and w the second. The
        // translation is left out.
        s_result[i] = {{m.m[0][0], m.m[1][0], m.m[0][1], m.m[1][1]}};
    });
    return s_result.Data();
}

const GrMatrix4x4 * DdiGetTexTransformMatrices(u32 model, u32 count, const u32 * indices,
                                               const u32 * isFullMatrix) {
    static TArray<GrMatrix4x4> s_result;
    s_result.SetCount(count);
    ForEachTexTransform(model, GR_TEX_TRANSFORMS_MAIN, count, indices, [=](u32 i, const GrMatrix & m) {
        if (isFullMatrix[i]) {
            s_result[i] = GrMatrixToRowVectors(m);
            return;
        }
        // With row vectors, u' = u * m[0][0] + v * m[0][1] + m[0][3]. If m[0][0] is 1, m[0][1] is
        // 0 and m[0][3] is 0.25, u = 0.5 becomes 0.75. The offset sits in the third row because
        // the third input is 1.
        s_result[i] = {{{m.m[0][0], m.m[1][0], 0, 0},  // for (u, v, 1, 0)
                        {m.m[0][1], m.m[1][1], 0, 0},
                        {m.m[0][3], m.m[1][3], 1, 0},
                        {0, 0, 0, 1}}};
    });
    return s_result.Data();
}
