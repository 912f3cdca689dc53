// What the device asks of models: matrices, as they are at the moment of drawing.
#include "engine/gr/model/grmodelint.h"

u32 DdiModelGetTag(u32 id) {
    const auto * model = GrIdDerefId<GrModel>(id);
    return model ? model->tag : 0;
}

// Of what has moved since it was drawn, too. Null: there is no such part.
static const GrCombiner * CombinerOf(u32 id, u32 submodel) {
    auto * model = GrIdDerefId<GrModel>(id);
    if (!model || !VERIFY(submodel < model->SubmodelCount())) return nullptr;
    return model->combiner.HasMoved() ? &model->UpdateCombiner() : &model->combiner;
}

const GrMatrix3x4 * DdiGetGroupMatrices3x4(u32 model, u32 submodel, u32 * count) {
    const GrCombiner * combined = CombinerOf(model, submodel);
    *count = combined ? combined->GroupCount(submodel) : 0;
    return combined ? combined->Matrices(submodel) : nullptr;
}

// The device reads each array before it asks for the next one of the same kind.
static const TArray<GrMatrix> & GroupMatrices(u32 model, u32 submodel) {
    static TArray<GrMatrix> s_out;
    s_out.Clear();
    if (const GrCombiner * combined = CombinerOf(model, submodel)) combined->GetMatrices(submodel, &s_out);
    return s_out;
}

const GrMatrix * DdiGetGroupMatrixArray(u32 model, u32 submodel) {
    const TArray<GrMatrix> & matrices = GroupMatrices(model, submodel);
    return matrices.IsEmpty() ? nullptr : matrices.Data();
}

const GrMatrix4x4 * DdiGetGroupMatrices4x4(u32 model, u32 submodel, u32 * count) {
    static TArray<GrMatrix4x4> s_out;
    const TArray<GrMatrix> & matrices = GroupMatrices(model, submodel);
    s_out.Clear();
    for (const GrMatrix & matrix : matrices) s_out.Add(GrMatrixToRowVectors(matrix));
    *count = s_out.Count();
    return s_out.Data();
}

const GrFloat4 * DdiGetGroupDepthRows(u32 stateId, u32 model, u32 submodel) {
    static TArray<GrFloat4> s_out;
    const auto * state = GrIdDerefId<GrTransformState>(stateId);
    const TArray<GrMatrix> & matrices = GroupMatrices(model, submodel);
    if (!state) return nullptr;
    // The camera's third row gives the depth of what the view has placed before the eye.
    const GrMatrix toDepth = GrMatrixMultiply(state->Camera(), state->View());
    s_out.SetCount(matrices.Count());
    for (u32 i = 0; i < matrices.Count(); ++i) {
        const GrMatrix all = GrMatrixMultiply(toDepth, matrices[i]);
        MemCopy(s_out[i].v, all.m[2], sizeof(all.m[2]));
    }
    return s_out.Data();
}

// Calls write(i, matrix) for each index that names a transform of the model.
template <class F>
static void ForTexTransforms(u32 id, u32 set, u32 count, const u32 * indices, const F & write) {
    const auto * model = GrIdDerefId<GrModel>(id);
    for (u32 i = 0; model && i < count; ++i) {
        if (indices[i] == DDI_INVALID_ID) continue;
        const TArray<GrMatrix> & transforms = model->TexTransforms(set);
        const u32 index = indices[i] & 0xFF;
        write(i, VERIFY(index < transforms.Count()) ? transforms[index] : GR_MATRIX_IDENTITY);
    }
}

const GrFloat4 * DdiGetTexTransforms2x2(u32 model, u32 count, const u32 * indices) {
    static TArray<GrFloat4> s_out;
    s_out.SetCount(count);
    ForTexTransforms(model, GR_TEX_TRANSFORMS_BUMP, count, indices, [](u32 i, const GrMatrix & m) {
        s_out[i] = {{m.m[0][0], m.m[1][0], m.m[0][1], m.m[1][1]}};
    });
    return s_out.Data();
}

const GrMatrix4x4 * DdiGetTexTransformMatrices(u32 model, u32 count, const u32 * indices, const u32 * full) {
    static TArray<GrMatrix4x4> s_out;
    s_out.SetCount(count);
    ForTexTransforms(model, GR_TEX_TRANSFORMS_MAIN, count, indices, [=](u32 i, const GrMatrix & m) {
        if (full[i]) {
            s_out[i] = GrMatrixToRowVectors(m);
            return;
        }
        s_out[i] = {{{m.m[0][0], m.m[1][0], 0, 0},  // for (u, v, 1, 0)
                     {m.m[0][1], m.m[1][1], 0, 0},
                     {m.m[0][3], m.m[1][3], 1, 0},
                     {0, 0, 0, 1}}};
    });
    return s_out.Data();
}
