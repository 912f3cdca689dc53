/*
 * Builds shaders from layers, from explicit passes or from GPU programs, and hands their passes to
 * the back end. Constructors copy the definition, the object is interned, and only a new one gets
 * an id. For layers and explicit passes, most flags that follow from the content are also derived
 * at that point. DdiShaderGetPass then asks for one pass at a time: layers are packed into stages
 * on demand, while the other two kinds copy a stored range of stages. A stored pass ends with a
 * terminator stage, whose colorOp is the blend with the frame buffer.
 */
#include "engine/gr/mat/grshader.h"

static void ExtendRange(u32 * range, i32 index, u32 limit) {
    // The range is the highest index seen plus one: from 2, index 4 gives 5, and index 0 leaves 2.
    // It never shrinks or exceeds limit. Negative indices, such as those of generated coordinates,
    // do not count.
    if (index >= 0) *range = std::clamp(static_cast<u32>(index) + 1, *range, limit);
}

void GrMaterialShader::ExtendTexArrayRange(i32 texArray) {
    ExtendRange(&m_texArrayRange, texArray, GR_MAX_TEX_ARRAYS);
}

void GrMaterialShader::ExtendTexTransformRange(i32 texTransform) {
    ExtendRange(&m_texTransformRange, texTransform, GR_MAX_TEX_TRANSFORMS);
}

// --- From layers ----------------------------------------------------------------------------------

static bool HasAtMostOneBit(u32 bits) { return !(bits & (bits - 1)); }

// Reports contradictory combinations of flags.
static void VerifyLayerFlags(const GrLayerDefs & layers) {
    bool anyDxtl = false;
    bool anyConstant = false;
    for (u32 i = 0; layers.texFlags && i < layers.count; ++i) {
        const u32 flags = layers.texFlags[i];
        const u32 opArg = flags & GR_TEXFLAG_OP_ARG_MASK;
        const u32 arg = flags & (GR_TEXFLAG_ARG_COLOR_MASK | GR_TEXFLAG_ARG_ALPHA_MASK);
        VERIFY(!(flags & GR_TEXFLAG_TEXTURE_IDENTITY) || opArg);
        // An operation on the argument needs a source for it, and a source has no use without an
        // operation.
        VERIFY(!opArg == !arg);
        VERIFY(HasAtMostOneBit(flags & GR_TEXFLAG_ARG_COLOR_MASK) &&
               HasAtMostOneBit(flags & GR_TEXFLAG_ARG_ALPHA_MASK));
        VERIFY(!(flags & GR_TEXFLAG_DXTL) || !opArg);
        anyDxtl |= (flags & GR_TEXFLAG_DXTL) != 0;
        anyConstant |= (flags & (GR_TEXFLAG_CONSTANT_COLOR | GR_TEXFLAG_CONSTANT_ALPHA)) != 0;
    }
    // CompleteStage can make DXTL stages read the constant colour too, so a shader that mixes both
    // would need one constant for two purposes.
    VERIFY(!anyDxtl || !anyConstant);
}

static bool DependsOnTextureAlpha(GrTexOp op) {  // GR_TEXFLAG_HARD_ALPHA has no effect on other operations
    constexpr u32 ALPHA_OP_MASK = 1u << GR_TEXOP_LOAD_IF_ALPHA | 1u << GR_TEXOP_LOAD_IF_NOT_ALPHA |
                                  1u << GR_TEXOP_ADD_BY_ALPHA | 1u << GR_TEXOP_ADD_CURRENT_BY_ALPHA |
                                  1u << GR_TEXOP_BLEND_ALPHA | 1u << GR_TEXOP_BLEND_INV_ALPHA;
    return ALPHA_OP_MASK >> op & 1;
}

static u32 FixCoordinateFlags(u32 flags, i32 texArray) {
    return texArray < 0 ? flags | DDI_TEXFLAG_PROCEDURAL_3D : flags & ~GR_TEXFLAG_PROCEDURAL_3D_COORDS;
}

// The default is transform 0.
static i32 GetTransformIndex(u32 flags, const i32 * texTransform, u32 layer) {
    // A transform index without GR_TEXFLAG_TRANSFORM is ignored, so it neither extends the range
    // nor separates equal shaders.
    if (!(flags & GR_TEXFLAG_TRANSFORM)) return GR_STAGE_NO_TRANSFORM;
    return texTransform ? texTransform[layer] : 0;
}

static u32 GetLayerShaderFlags(u32 flags) {
    u32 shaderFlags = 0;
    if (flags & (GR_TEXFLAG_CONSTANT_COLOR | GR_TEXFLAG_CONSTANT_ALPHA))
        shaderFlags |= GR_SHADER_USES_CONSTANT;
    if (flags & (GR_TEXFLAG_VERTEX_COLOR | GR_TEXFLAG_VERTEX_ALPHA)) shaderFlags |= GR_SHADER_LIT;
    if (flags & GR_TEXFLAG_DXTL) shaderFlags |= GR_SHADER_DXTL;
    if (flags & GR_TEXFLAG_WIREFRAME) shaderFlags |= GR_SHADER_WIREFRAME;
    return shaderFlags;
}

class GrLayeredShader : public GrMaterialShader, public GrInterned {
public:
    // Stores the layers in normalized form only, because the object may turn out to be a
    // duplicate. The id and the flags that follow from the layers are left to AssignIdAndFlags.
    GrLayeredShader(const GrLayerDefs & defs, u32 creationFlags)
        : GrMaterialShader(creationFlags & CREATION_FLAGS) {
        for (u32 i = 0; i < defs.count; ++i) {
            const GrTexOp op = defs.texOp[i];
            const i32 coordinates = defs.texArray ? defs.texArray[i] : 0;
            u32 flags = FixCoordinateFlags(defs.texFlags ? defs.texFlags[i] : 0, coordinates);
            // A flag without effect would keep equal shaders apart, and IsTranslucent relies on it
            // being set only where it matters.
            if (!DependsOnTextureAlpha(op)) flags &= ~GR_TEXFLAG_HARD_ALPHA;
            m_texOp.Add(op);
            m_texFlags.Add(flags);
            m_texArray.Add(coordinates);
            m_texTransform.Add(GetTransformIndex(flags, defs.texTransform, i));
        }
    }

    u32 CalcContentHash() const {
        return GrContentHash()
            .Add(m_flags)
            .Add(m_texOp)
            .Add(m_texFlags)
            .Add(m_texArray)
            .Add(m_texTransform)
            .value;
    }
    // AssignIdAndFlags has added derived flags to a stored shader but not to a new candidate, so
    // only the creation flags may be compared. The derived ones follow from the arrays.
    bool IsSame(const GrLayeredShader & other) const {
        return !((m_flags ^ other.m_flags) & CREATION_FLAGS) && GrIsSameArray(m_texOp, other.m_texOp) &&
               GrIsSameArray(m_texFlags, other.m_texFlags) && GrIsSameArray(m_texArray, other.m_texArray) &&
               GrIsSameArray(m_texTransform, other.m_texTransform);
    }

    // For a shader that Intern has just stored. It needs at least one layer, because the first
    // operation decides about blending.
    void AssignIdAndFlags() {
        AssignId(ID_TYPE);
        for (u32 i = 0; i < m_texOp.Count(); ++i) {
            ExtendTexArrayRange(m_texArray[i]);
            ExtendTexTransformRange(m_texTransform[i]);
            m_flags |= GetLayerShaderFlags(m_texFlags[i]);
            if (m_texArray[i] <= GR_COORDS_NORMAL) m_flags |= GR_SHADER_GENERATED_COORDS;
        }
        // The first layer is combined with the frame buffer, so an operation other than a plain
        // load depends on what is already there.
        if (m_texOp[0] != GR_TEXOP_LOAD) m_flags |= GR_SHADER_BLENDS_BUFFER;
        if (!IsTranslucent()) return;
        m_flags |= GR_SHADER_TRANSLUCENT;
        // The draw order only makes no difference if all layers have the same commutative operation.
        const GrTexOp op = m_texOp[0];
        const bool isUniform =
            std::all_of(m_texOp.begin(), m_texOp.end(), [=](u32 other) { return other == op; });
        if (!g_grTexOps[op].isCommutative || !isUniform) m_flags |= GR_SHADER_ORDERED;
    }

    bool GetPassStages(u32 pass, u32 * stageCount, GrStageDef * stages, bool * isLastPass) const override {
        const GrLayers layers = {m_texOp.Count(), m_texOp.Data(), m_texFlags.Data()};
        if (!GrStagePack(layers, pass, stageCount, stages, isLastPass)) return false;
        GrShaderCompleteStages(stageCount[pass], stages, m_texArray.Data(), m_texTransform.Data());
        return true;
    }

private:
    // A shader is not translucent if its first layer loads or its last is a conditional load.
    // Otherwise hard alpha decides, but only if all layers have it: the constructor removes it
    // from operations that ignore texture alpha, so one such layer makes the last test return
    // true.
    bool IsTranslucent() const {
        if (GrTexOpIsLoad(m_texOp[0])) return false;
        const u32 lastOp = m_texOp.Top();
        if (lastOp == GR_TEXOP_LOAD_IF_ALPHA || lastOp == GR_TEXOP_LOAD_IF_NOT_ALPHA) return false;
        return !std::all_of(m_texFlags.begin(), m_texFlags.end(),
                            [](u32 flags) { return flags & GR_TEXFLAG_HARD_ALPHA; });
    }

    TArray<GrTexOp> m_texOp;
    TArray<u32> m_texFlags;
    TArray<i32> m_texArray;
    TArray<i32> m_texTransform;
};

static GrInternTable<GrLayeredShader> s_layeredShaders;

GrRef<GrMaterialShader> GrShaderCreateLayered(const GrLayerDefs & layers, u32 creationFlags) {
    VerifyLayerFlags(layers);
    bool isNew;
    // If an equal shader exists, it is returned instead of the new object, and its id and flags
    // stay as they are.
    auto shader = s_layeredShaders.Intern(new GrLayeredShader(layers, creationFlags), &isNew);
    if (isNew) shader->AssignIdAndFlags();
    return GrRef<GrMaterialShader>(shader.Get());
}

// Sets the operands of a stage from the flags of its layer. Without a second operand, the stage loads the first;
// without any, it keeps the current value.
static void CompleteStage(GrStageDef * stage, bool isFirst) {
    const u32 flags = stage->flags;
    // A stage without texture takes its operand from the vertex or the constant. The vertex wins
    // if both flags are set.
    if (stage->slot < 0) {
        if (flags & GR_TEXFLAG_VERTEX_COLOR)
            stage->args = GR_STAGE_VERTEX_COLOR;
        else if (flags & GR_TEXFLAG_CONSTANT_COLOR)
            stage->args = GR_STAGE_CONSTANT_COLOR;
        else
            stage->colorOp = GR_TEXOP_KEEP;
        // args is 0 here if there was no colour source, as GrShaderCompleteStages clears it, so
        // the alpha source can be added either way.
        if (stage->alphaOp == GR_TEXOP_KEEP) return;
        if (flags & GR_TEXFLAG_VERTEX_ALPHA)
            stage->args |= GR_STAGE_VERTEX_ALPHA;
        else if (flags & GR_TEXFLAG_CONSTANT_ALPHA)
            stage->args |= GR_STAGE_CONSTANT_ALPHA;
        else
            stage->alphaOp = GR_TEXOP_KEEP;
        return;
    }
    stage->args = GR_STAGE_TEXTURE_COLOR;
    // The first stage has no current value to combine the texture with, so its second operand must
    // be named, or else the operation becomes a load. Modulate with GR_TEXFLAG_VERTEX_COLOR thus
    // gives texture times vertex colour, and without a source flag just the texture. Later stages
    // keep their operation and name only the texture.
    if (isFirst) {
        if (flags & GR_TEXFLAG_VERTEX_COLOR)
            stage->args |= GR_STAGE_VERTEX_COLOR_2;
        else if (flags & (GR_TEXFLAG_CONSTANT_COLOR | GR_TEXFLAG_DXTL))
            stage->args |= GR_STAGE_CONSTANT_COLOR_2;
        else
            stage->colorOp = GR_TEXOP_LOAD;
    }
    if (stage->alphaOp == GR_TEXOP_KEEP) return;
    stage->args |= GR_STAGE_TEXTURE_ALPHA;
    if (!isFirst) return;
    if (flags & GR_TEXFLAG_VERTEX_ALPHA)
        stage->args |= GR_STAGE_VERTEX_ALPHA_2;
    else if (flags & GR_TEXFLAG_CONSTANT_ALPHA)
        stage->args |= GR_STAGE_CONSTANT_ALPHA_2;
    else
        stage->alphaOp = GR_TEXOP_LOAD;
}

// Finishes the stages of one pass. On entry slot is an index into texArray and texTransform, or
// negative for a stage without texture.
void GrShaderCompleteStages(u32 count, GrStageDef * stages, const i32 * texArray, const i32 * texTransform) {
    for (u32 i = 0; i < count; ++i) {
        GrStageDef & stage = stages[i];
        stage.args = 0;
        stage.pixelProgram = stage.vertexProgram = DDI_INVALID_ID;
        // The last stage ends the pass and gets no operands: of 3 stages, only 0 and 1 are
        // completed.
        if (i + 1 < count) CompleteStage(&stage, !i);
        stage.texArray = stage.slot < 0 ? GR_STAGE_UNUSED : texArray[stage.slot];
        stage.texTransform = stage.slot < 0 ? GR_STAGE_NO_TRANSFORM : texTransform[stage.slot];
    }
}

// --- From explicit passes -------------------------------------------------------------------------

static bool IsTerminator(const GrStageDef & stage) { return stage.alphaOp == GR_TEXOPS; }

// Base class of multipass and program shaders, which store the stages of all passes in the back end's format.
class GrStageListShader : public GrMaterialShader, public GrInterned {
public:
    // m_stages includes the terminators with their buffer operations, flags and program ids, so
    // equal stages imply equal pass boundaries, and m_passEnds need not be hashed or compared.
    // m_flags is unsuitable, as it grows after the base constructor.
    u32 CalcContentHash() const { return GrContentHash().Add(m_creationFlags).Add(m_stages).value; }
    bool IsSame(const GrStageListShader & other) const {
        return m_creationFlags == other.m_creationFlags && GrIsSameArray(m_stages, other.m_stages);
    }

    // stageCount[pass] is the free space on entry and the number of stages on return. Passes of 2
    // and 1 stages are stored as 5 with their terminators, and m_passEnds is 3 and 5, so pass 1
    // copies 2 stages from index 3.
    bool GetPassStages(u32 pass, u32 * stageCount, GrStageDef * stages, bool * isLastPass) const override {
        if (pass >= m_passEnds.Count()) return false;
        const u32 first = pass ? m_passEnds[pass - 1] : 0;
        const u32 count = m_passEnds[pass] - first;
        // The count stays unchanged on failure, as DdiShaderGetPass needs it to see whether its
        // fallback fits.
        if (stageCount[pass] < count) return false;
        stageCount[pass] = count;
        MemCopy(stages, m_stages.Data() + first, count * sizeof(GrStageDef));
        *isLastPass = pass + 1 == m_passEnds.Count();
        return true;
    }

protected:
    explicit GrStageListShader(u32 flags) : GrMaterialShader(flags), m_creationFlags(flags) {}

    void StoreStage(const GrStageDef & stage) {
        m_stages.Add(stage);
        ExtendTexArrayRange(stage.texArray);
        ExtendTexTransformRange(stage.texTransform);
        if (stage.flags & GR_TEXFLAG_BUMP_ENV) m_flags |= GR_SHADER_BUMP_ENV;
    }
    struct PassParams {
        u32 flags = 0;
        u32 pixelProgram = DDI_INVALID_ID;
        u32 vertexProgram = DDI_INVALID_ID;
    };
    // Appends the terminator: GR_TEXOPS as alphaOp marks it, and colorOp holds the operation with
    // the frame buffer. It must follow the stages of the pass, because the end recorded here is
    // also the start of the next pass.
    void EndPass(GrTexOp bufferOp, const PassParams & params) {
        m_stages.Add({.args = GR_STAGE_UNUSED,
                      .colorOp = bufferOp,
                      .alphaOp = GR_TEXOPS,
                      .flags = params.flags,
                      .slot = GR_STAGE_NO_TEXTURE,
                      .texArray = GR_STAGE_UNUSED,
                      .texTransform = GR_STAGE_UNUSED,
                      .pixelProgram = params.pixelProgram,
                      .vertexProgram = params.vertexProgram});
        m_passEnds.Add(m_stages.Count());
    }

    TArray<GrStageDef> m_stages;  // of all passes, each with its terminator

private:
    u32 m_creationFlags;
    TArray<u32> m_passEnds;
};

// Looks at args for the operands, since explicit passes name them there and not in the layer
// flags. Terminators must be skipped by the caller, as their fields have other meanings.
static u32 GetStageShaderFlags(const GrStageDef & stage) {
    constexpr u32 CONSTANT_ARGS = GR_STAGE_CONSTANT_COLOR | GR_STAGE_CONSTANT_ALPHA |
                                  GR_STAGE_CONSTANT_COLOR_2 | GR_STAGE_CONSTANT_ALPHA_2;
    constexpr u32 VERTEX_ARGS =
        GR_STAGE_VERTEX_COLOR | GR_STAGE_VERTEX_ALPHA | GR_STAGE_VERTEX_COLOR_2 | GR_STAGE_VERTEX_ALPHA_2;
    u32 shaderFlags = 0;
    if (stage.args & CONSTANT_ARGS) shaderFlags |= GR_SHADER_USES_CONSTANT;
    if (stage.args & VERTEX_ARGS) shaderFlags |= GR_SHADER_LIT;
    if (stage.texArray <= GR_COORDS_NORMAL) shaderFlags |= GR_SHADER_GENERATED_COORDS;
    if (stage.flags & GR_TEXFLAG_WIREFRAME) shaderFlags |= GR_SHADER_WIREFRAME;
    return shaderFlags;
}

// Flags that follow from how the passes are blended with the frame buffer.
static u32 GetPassesShaderFlags(const TArray<GrStageDef> & stages) {
    u32 bufferOpMask = 0;
    bool isTranslucent = false;
    bool isHardAlpha = false;  // of the last stage of the pass that changes alpha
    for (const GrStageDef & stage : stages) {
        if (!IsTerminator(stage)) {
            if (stage.alphaOp != GR_TEXOP_KEEP) isHardAlpha = stage.flags & GR_TEXFLAG_HARD_ALPHA;
            continue;
        }
        const GrTexOp op = stage.colorOp;
        // One such pass is enough to return no flags, whatever the other passes have collected.
        if (op == GR_TEXOP_LOAD) return 0;  // this pass replaces the frame buffer
        bufferOpMask |= 1u << op;
        isTranslucent |= !GrTexOpIsLoad(op) && op != GR_TEXOP_KEEP && !isHardAlpha;
        // The next pass starts without the hard alpha of this one.
        isHardAlpha = false;
    }
    if (!isTranslucent) return GR_SHADER_BLENDS_BUFFER;
    // The order does not matter if all passes add or all modulate. Add and add leave one bit in
    // the mask, but add and modulate leave two, which equals neither value.
    const bool isOrdered = bufferOpMask != 1u << GR_TEXOP_ADD && bufferOpMask != 1u << GR_TEXOP_MODULATE;
    return GR_SHADER_BLENDS_BUFFER | GR_SHADER_TRANSLUCENT | (isOrdered ? GR_SHADER_ORDERED : 0);
}

class GrMultipassShader : public GrStageListShader {
public:
    GrMultipassShader(const GrMultipassDefs & defs, u32 creationFlags)
        : GrStageListShader(creationFlags & CREATION_FLAGS) {
        // The arrays of defs hold the stages of all passes in a row: with stage counts 2 and 1,
        // pass 1 starts at index 2.
        u32 stageIndex = 0;
        for (u32 pass = 0; pass < defs.passCount; ++pass) {
            u32 passFlags = 0;  // flags of a stage that also apply to later stages of the pass
            for (u32 i = 0; i < defs.stageCount[pass]; ++i, ++stageIndex)
                AddStage(defs, stageIndex, &passFlags);
            EndPass(GrTexOpForBuffer(defs.bufferOp[pass]), {.flags = passFlags});
        }
    }

    void AssignIdAndFlags() {
        AssignId(ID_TYPE);
        u32 usedSetMask = 0;  // bit i: coordinate set i
        for (const GrStageDef & stage : m_stages) {
            if (IsTerminator(stage)) continue;
            m_flags |= GetStageShaderFlags(stage);
            // The cast makes generated coordinates, which are negative, too large for the test, so
            // they claim no set.
            if (static_cast<u32>(stage.texArray) < GR_MAX_TEX_ARRAYS) usedSetMask |= 1u << stage.texArray;
        }
        // Sets 0 and 2 give the mask 5, but a range of 3 asks for 7, so this is reported.
        VERIFY(usedSetMask == MathBitMaskCreate(TexArrayRange()));  // no set may be skipped
        m_flags |= GetPassesShaderFlags(m_stages);
    }

private:
    void AddStage(const GrMultipassDefs & defs, u32 stageIndex, u32 * passFlags) {
        const GrTexOp colorOp = defs.texColorOp[stageIndex];
        const GrTexOp alphaOp = defs.texAlphaOp[stageIndex];
        const i32 texArray = defs.texArray ? defs.texArray[stageIndex] : 0;
        // Wireframe and depth-equal flags carry over to later stages, not to earlier ones: set in
        // stage 1 of 3, they apply to stages 1 and 2 and the terminator.
        u32 flags =
            FixCoordinateFlags((defs.texFlags ? defs.texFlags[stageIndex] : 0) | *passFlags, texArray);
        // StoreStage turns this flag into GR_SHADER_BUMP_ENV for the whole shader.
        if (colorOp == GR_TEXOP_BUMP_ENV || alphaOp == GR_TEXOP_BUMP_ENV) flags |= GR_TEXFLAG_BUMP_ENV;
        *passFlags = flags & (GR_TEXFLAG_WIREFRAME | GR_TEXFLAG_DEPTH_EQUAL);
        StoreStage({.args = defs.texArg[stageIndex],
                    .colorOp = colorOp,
                    .alphaOp = alphaOp,
                    .flags = flags,
                    .slot = defs.slot[stageIndex],
                    .texArray = texArray,
                    .texTransform = GetTransformIndex(flags, defs.texTransform, stageIndex),
                    .pixelProgram = DDI_INVALID_ID,
                    .vertexProgram = DDI_INVALID_ID});
    }
};

static GrInternTable<GrMultipassShader> s_multipassShaders;

GrRef<GrMaterialShader> GrShaderCreateMultipass(const GrMultipassDefs & defs, u32 creationFlags) {
    // An alphaOp equal to GR_TEXOPS would be taken for a terminator. The constructor goes by
    // stageCount, so the counts of all passes must add up to stageTotalCount for each stage to be
    // checked here.
    for (u32 i = 0; i < defs.stageTotalCount; ++i) {
        if (!VERIFY(defs.texColorOp[i] < GR_TEXOPS) || !VERIFY(defs.texAlphaOp[i] < GR_TEXOPS)) return {};
    }
    for (u32 i = 0; i < defs.passCount; ++i) {
        if (!VERIFY(defs.bufferOp[i] < GR_TEXOPS)) return {};
    }
    bool isNew;
    auto shader = s_multipassShaders.Intern(new GrMultipassShader(defs, creationFlags), &isNew);
    if (isNew) shader->AssignIdAndFlags();
    return GrRef<GrMaterialShader>(shader.Get());
}

// --- From GPU programs ----------------------------------------------------------------------------

// What a program reads cannot be derived from its code, so the caller supplies all shader flags. Programs are
// interned, so comparing their ids is enough to find equal shaders.
class GrProgramShader : public GrStageListShader {
public:
    // Flags added in the body do not disturb interning, because the base class compares
    // m_creationFlags, which it has already stored.
    GrProgramShader(const GrProgramDefs & defs, u32 flags)
        : GrStageListShader(flags | GR_SHADER_PROGRAM | (defs.vertexProgram ? GR_SHADER_VERTEX_PROGRAM : 0)) {
        u32 textureIndex = 0;
        for (u32 pass = 0; pass < defs.passCount; ++pass) {
            for (u32 i = 0; i < defs.textureCount[pass]; ++i, ++textureIndex) AddStage(defs, textureIndex);
            const u32 pixelProgramId = AddProgram(defs.pixelProgram[pass]);
            const u32 vertexProgramId = AddProgram(defs.vertexProgram ? defs.vertexProgram[pass] : nullptr);
            EndPass(defs.frameBlend[pass],
                    {.pixelProgram = pixelProgramId, .vertexProgram = vertexProgramId});
        }
        const auto isCommutative = [](GrTexOp op) { return g_grTexOps[op].isCommutative; };
        // If the first pass replaces the frame buffer, later passes blend only with the material's
        // own pixels, so it counts as opaque.
        if (GrTexOpIsLoad(defs.frameBlend[0])) return;
        m_flags |= GR_SHADER_TRANSLUCENT;
        if (!std::all_of(defs.frameBlend, defs.frameBlend + defs.passCount, isCommutative))
            m_flags |= GR_SHADER_ORDERED;
    }
    ~GrProgramShader() override {
        // Undoes the AddRef of AddProgram. A program used by two passes is listed twice, and so is
        // released twice.
        for (GrMaterialProgram * program : m_programs) program->Release();
    }

private:
    u32 AddProgram(GrMaterialProgram * program) {
        if (!program) return DDI_INVALID_ID;
        // The stages hold only the id of the program, so this reference keeps the program alive as
        // long as the shader.
        program->AddRef();
        m_programs.Add(program);
        return program->Id();
    }

    void AddStage(const GrProgramDefs & defs, u32 textureIndex) {
        const i32 texArray = defs.texArray ? defs.texArray[textureIndex] : 0;
        u32 flags = defs.texFlags ? defs.texFlags[textureIndex] : 0;
        if (texArray < 0) flags |= DDI_TEXFLAG_PROCEDURAL_3D;
        // The program combines the textures itself, so the stage just names one. Slots count
        // through all passes: with 2 textures in pass 0, the first of pass 1 has slot 2.
        StoreStage({.args = GR_STAGE_TEXTURE_COLOR | GR_STAGE_TEXTURE_ALPHA,
                    .colorOp = GR_TEXOP_LOAD,
                    .alphaOp = GR_TEXOP_KEEP,
                    .flags = flags,
                    .slot = static_cast<i32>(textureIndex),
                    .texArray = texArray,
                    .texTransform = GetTransformIndex(flags, defs.texTransform, textureIndex),
                    .pixelProgram = DDI_INVALID_ID,
                    .vertexProgram = DDI_INVALID_ID});
    }

    TArray<GrMaterialProgram *> m_programs;
};

static GrInternTable<GrProgramShader> s_programShaders;

GrRef<GrMaterialShader> GrShaderCreateProgram(const GrProgramDefs & defs, u32 flags) {
    // The constructor looks the operations up in g_grTexOps, so they must be in range before it
    // runs.
    for (u32 i = 0; i < defs.passCount; ++i) {
        if (!VERIFY(defs.frameBlend[i] < GR_TEXOPS)) return {};
    }
    bool isNew;
    auto shader = s_programShaders.Intern(new GrProgramShader(defs, flags), &isNew);
    if (isNew) shader->AssignId(GrMaterialShader::ID_TYPE);
    return GrRef<GrMaterialShader>(shader.Get());
}

// --- For the back end -----------------------------------------------------------------------------

bool DdiShaderGetPass(u32 id, u32 pass, u32 * stageCount, GrStageDef * stages, u32 * flags,
                      bool * isLastPass) {
    // Fallback for invalid shaders: the vertex colour, opaque.
    static constexpr GrStageDef PLAIN_PASS[] = {{.args = GR_STAGE_VERTEX_COLOR,
                                                 .colorOp = GR_TEXOP_LOAD,
                                                 .alphaOp = GR_TEXOP_KEEP,
                                                 .flags = 0,
                                                 .slot = GR_STAGE_NO_TEXTURE,
                                                 .texArray = GR_COORDS_POSITION,
                                                 .texTransform = GR_STAGE_NO_TRANSFORM,
                                                 .pixelProgram = DDI_INVALID_ID,
                                                 .vertexProgram = DDI_INVALID_ID},
                                                {.args = 0,
                                                 .colorOp = GR_TEXOP_LOAD,
                                                 .alphaOp = GR_TEXOPS,
                                                 .flags = 0,
                                                 .slot = GR_STAGE_NO_TEXTURE,
                                                 .texArray = GR_COORDS_POSITION,
                                                 .texTransform = GR_STAGE_NO_TRANSFORM,
                                                 .pixelProgram = DDI_INVALID_ID,
                                                 .vertexProgram = DDI_INVALID_ID}};
    // An id without a shader gives flags 0 and the fallback below.
    const auto * shader = GrIdDerefId<GrMaterialShader>(id);
    *flags = shader ? shader->Flags() : 0;
    if (shader && shader->GetPassStages(pass, stageCount, stages, isLastPass)) return true;
    // The fallback is one stage and a terminator. If there is no room for both, the pass is empty.
    // In either case it is marked as the last, so that a caller that goes on until the last pass
    // stops.
    const bool hasFreeStages = stageCount[pass] >= ArrayLength(PLAIN_PASS);
    if (hasFreeStages) MemCopy(stages, PLAIN_PASS, sizeof(PLAIN_PASS));
    stageCount[pass] = hasFreeStages ? ArrayLength(PLAIN_PASS) : 0;
    *isLastPass = true;
    return false;
}

// An id without a shader gives false. DdiShaderGetChunk requires true here, since only binary
// shaders have chunks.
bool DdiShaderIsBinary(u32 id) {
    const auto * shader = GrIdDerefId<GrMaterialShader>(id);
    return shader && shader->IsBinary();
}
