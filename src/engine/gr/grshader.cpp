/*
 * Turns three ways of describing a material, by layers, by written-out passes and by programs,
 * into shaders that hand out GrStageDef records pass by pass. Each create function builds a
 * candidate in a normal form and interns it, so equal requests share one shader; only a new one
 * goes through Finalize, which gives it an id and derives its flags and ranges. The layered kind
 * packs its stages anew at each request, the other two copy records stored at construction. The
 * back end comes in through DdiShaderGetPass, which puts a plain pass in place of one it cannot
 * get.
 */
#include "engine/gr/grshader.h"

// --- From layers ----------------------------------------------------------------------------------

static bool AtMostOneBit(u32 bits) { return !(bits & (bits - 1)); }

// What a layer's flags may say together.
static void VerifyLayerFlags(const GrLayerDefs & layers) {
    bool anyDxtl = false;
    bool anyConstant = false;
    for (u32 i = 0; layers.texFlags && i < layers.count; ++i) {
        const u32 flags = layers.texFlags[i];
        const u32 opArg = flags & GR_TEXFLAG_OP_ARG_MASK;
        const u32 arg = flags & (GR_TEXFLAG_ARG_COLOR_MASK | GR_TEXFLAG_ARG_ALPHA_MASK);
        VERIFY(!(flags & GR_TEXFLAG_TEXTURE_IDENTITY) || opArg);
        // Operation and argument come together or not at all.
        VERIFY(!opArg == !arg);
        VERIFY(AtMostOneBit(flags & GR_TEXFLAG_ARG_COLOR_MASK) &&
               AtMostOneBit(flags & GR_TEXFLAG_ARG_ALPHA_MASK));
        VERIFY(!(flags & GR_TEXFLAG_DXTL) || !opArg);
        anyDxtl |= (flags & GR_TEXFLAG_DXTL) != 0;
        anyConstant |= (flags & (GR_TEXFLAG_CONSTANT_COLOR | GR_TEXFLAG_CONSTANT_ALPHA)) != 0;
    }
    // Holds across all layers, not just within one: CompleteStage feeds DXTL from the constant
    // colour argument, so a constant of the material would claim the same place.
    VERIFY(!anyDxtl || !anyConstant);
}

static bool TestsAlpha(u32 op) {  // where texels that are all or nothing make a difference
    // One bit for each operation, so op has to be below 32 for the shift.
    constexpr u32 ops = 1u << GR_TEXOP_LOAD_IF_ALPHA | 1u << GR_TEXOP_LOAD_IF_NOT_ALPHA |
                        1u << GR_TEXOP_ADD_BY_ALPHA | 1u << GR_TEXOP_ADD_CURRENT_BY_ALPHA |
                        1u << GR_TEXOP_BLEND_ALPHA | 1u << GR_TEXOP_BLEND_INV_ALPHA;
    return ops >> op & 1;
}

static u32 CoordinateFlags(u32 flags, i32 texArray) {
    // A negative texArray names no coordinate set of the vertices. For a real set the 3D flag
    // means nothing and is removed, so it cannot keep two otherwise equal shaders apart.
    return texArray < 0 ? flags | DDI_TEXFLAG_PROCEDURAL_3D : flags & ~GR_TEXFLAG_PROCEDURAL_3D_COORDS;
}

static u32 ShaderFlagsOfLayer(u32 flags) {
    u32 shader = 0;
    if (flags & (GR_TEXFLAG_CONSTANT_COLOR | GR_TEXFLAG_CONSTANT_ALPHA)) shader |= GR_SHADER_USES_CONSTANT;
    if (flags & (GR_TEXFLAG_VERTEX_COLOR | GR_TEXFLAG_VERTEX_ALPHA)) shader |= GR_SHADER_LIT;
    if (flags & GR_TEXFLAG_DXTL) shader |= GR_SHADER_DXTL;
    if (flags & GR_TEXFLAG_WIREFRAME) shader |= GR_SHADER_WIREFRAME;
    return shader;
}

class GrLayeredShader : public GrMaterialShader, public GrInterned {
public:
    // Stores the request in a normal form, so that requests with the same meaning compare equal:
    // absent arrays become their defaults, and flags or transforms without effect are dropped.
    // Only creation flags are kept; the derived ones come with Finalize.
    GrLayeredShader(const GrLayerDefs & defs, u32 creationFlags)
        : GrMaterialShader(creationFlags & CREATION_FLAGS) {
        for (u32 i = 0; i < defs.count; ++i) {
            const u32 op = defs.texOp[i];
            const i32 coordinates = defs.texArray ? defs.texArray[i] : 0;
            u32       flags = CoordinateFlags(defs.texFlags ? defs.texFlags[i] : 0, coordinates);
            // This also matters to IsTranslucent, which asks whether all layers have the flag: a
            // layer that merely adds cannot pass as hard.
            if (!TestsAlpha(op)) flags &= ~GR_TEXFLAG_HARD_ALPHA;
            const bool transforms = defs.texTransform && flags & GR_TEXFLAG_TRANSFORM;
            m_texOp.Add(op);
            m_texFlags.Add(flags);
            m_texArray.Add(coordinates);
            m_texTransform.Add(transforms ? defs.texTransform[i] : -1);
        }
    }

    // Takes in all of m_flags, so equal requests give equal values only before Finalize has added
    // derived bits. IsSame masks those bits, since it may compare a fresh candidate with a
    // finished shader.
    u32 ContentHash() const {
        return GrContentHash()
            .Add(m_flags)
            .Add(m_texOp)
            .Add(m_texFlags)
            .Add(m_texArray)
            .Add(m_texTransform)
            .value;
    }
    bool IsSame(const GrLayeredShader & other) const {
        return !((m_flags ^ other.m_flags) & CREATION_FLAGS) && GrIsSameArray(m_texOp, other.m_texOp) &&
               GrIsSameArray(m_texFlags, other.m_texFlags) && GrIsSameArray(m_texArray, other.m_texArray) &&
               GrIsSameArray(m_texTransform, other.m_texTransform);
    }

    void Finalize() {
        AssignId(ID_TYPE);
        for (u32 i = 0; i < m_texOp.Count(); ++i) {
            // The range is the highest index plus one: {0, 2, -3} gives 3. Raising negative values
            // to -1 first makes them count as 0 rather than as huge unsigned numbers.
            m_texArrayRange = std::max(m_texArrayRange, static_cast<u32>(std::max(m_texArray[i], -1) + 1));
            m_texTransformRange =
                std::max(m_texTransformRange, static_cast<u32>(std::max(m_texTransform[i], -1) + 1));
            m_flags |= ShaderFlagsOfLayer(m_texFlags[i]);
            if (m_texArray[i] <= GR_COORDS_NORMAL) m_flags |= GR_SHADER_GENERATED_COORDS;
        }
        // Needs at least one layer. Blending with the buffer does not yet mean translucent: a
        // single BLEND_ALPHA layer with hard alpha sets this flag and returns on the next line.
        if (m_texOp[0] != GR_TEXOP_LOAD) m_flags |= GR_SHADER_BLENDS_BUFFER;
        if (!IsTranslucent()) return;
        m_flags |= GR_SHADER_TRANSLUCENT;
        // Sums and products come out the same in any order, as long as there is nothing else.
        const u32  op = m_texOp[0];
        const bool isUniform =
            std::all_of(m_texOp.begin(), m_texOp.end(), [=](u32 other) { return other == op; });
        // Two operations that each commute do not do so together: 0.5 plus 0.25, then times 0.5,
        // is 0.375, but the other way round it is 0.5. So the layers must also all have the same
        // one.
        if (!g_grTexOps[op].isCommutative || !isUniform) m_flags |= GR_SHADER_ORDERED;
    }

    bool GetPassStages(u32 pass, u32 * stageCount, GrStageDef * out, bool * lastPass) const override {
        const GrLayers layers = {m_texOp.Count(), m_texOp.Data(), m_texFlags.Data()};
        // The packer sees only operations and flags. Coordinates and transforms are looked up
        // afterwards through the slot that it leaves in each stage.
        if (!GrStagePack(layers, pass, stageCount, out, lastPass)) return false;
        GrShaderCompleteStages(stageCount[pass], out, m_texArray.Data(), m_texTransform.Data());
        return true;
    }

private:
    bool IsTranslucent() const {
        if (GrTexOpIsLoad(m_texOp[0])) return false;
        const u32 last = m_texOp.Top();
        if (last == GR_TEXOP_LOAD_IF_ALPHA || last == GR_TEXOP_LOAD_IF_NOT_ALPHA) return false;
        // Hard alpha everywhere means that a pixel is either replaced or left alone. The
        // constructor has taken the flag from layers that do not test alpha, so {BLEND_ALPHA, ADD}
        // stays translucent even if both asked for it.
        return !std::all_of(m_texFlags.begin(), m_texFlags.end(),
                            [](u32 flags) { return flags & GR_TEXFLAG_HARD_ALPHA; });
    }

    TArray<u32> m_texOp;
    TArray<u32> m_texFlags;
    TArray<i32> m_texArray;
    TArray<i32> m_texTransform;
};

static GrInternTable<GrLayeredShader> s_layered;

GrRef<GrMaterialShader> GrShaderCreateLayered(const GrLayerDefs & layers, u32 creationFlags) {
    VerifyLayerFlags(layers);
    bool isNew;
    auto shader = s_layered.Intern(new GrLayeredShader(layers, creationFlags), &isNew);
    // A shader that was already in the table has its id and derived flags, so this must run for
    // new ones only.
    if (isNew) shader->Finalize();
    return GrRef<GrMaterialShader>(shader.Get());
}

// A stage takes what its layer's flags name; a stage that finds nothing to take loads or keeps.
static void CompleteStage(GrStageDef * stage, bool isFirst) {
    // For a first stage with a texture, the vertex colour flag alone and MODULATE for colour and
    // alpha, the arguments become texture colour, second vertex colour and texture alpha. The
    // colour still modulates, but the alpha finds no partner and turns into LOAD.
    const u32 flags = stage->flags;
    // Without a texture, the colour comes from the vertex or the constant, with the vertex first
    // if both are named. Alpha is chosen on its own, so the two may have different sources.
    if (stage->slot < 0) {
        if (flags & GR_TEXFLAG_VERTEX_COLOR)
            stage->args = GR_STAGE_VERTEX_COLOR;
        else if (flags & GR_TEXFLAG_CONSTANT_COLOR)
            stage->args = GR_STAGE_CONSTANT_COLOR;
        else
            stage->colorOp = GR_TEXOP_KEEP;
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
    // Only the first stage needs a second argument from the flags, as there is no earlier result
    // for it to combine with. Later stages work on what the stage before them left.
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

// The count includes the terminator, which gets no arguments: of 3 records, 0 and 1 are completed.
// A slot is the index of a layer and so leads into both arrays.
void GrShaderCompleteStages(u32 count, GrStageDef * stages, const i32 * texArray, const i32 * texTransform) {
    for (u32 i = 0; i < count; ++i) {
        GrStageDef & stage = stages[i];
        // CompleteStage may add alpha bits without having set a colour argument, so it has to
        // start from zero.
        stage.args = 0;
        stage.pixelProgram = stage.vertexProgram = DDI_INVALID_ID;
        if (i + 1 < count) CompleteStage(&stage, !i);
        stage.texArray = stage.slot < 0 ? GR_STAGE_UNUSED : texArray[stage.slot];
        stage.texTransform = stage.slot < 0 ? -1 : texTransform[stage.slot];
    }
}

// --- From passes written out ----------------------------------------------------------------------

// Both other kinds hold their records as the back end gets them, pass after pass.
struct GrPassRecords {
    // Counting the terminator makes the sum of the earlier entries the start of a pass. Passes of
    // 2 and 1 stages give {3, 2}, so pass 1 begins at record 3 and has 2 records.
    TArray<u32>        counts;  // with the terminator
    TArray<GrStageDef> stages;

    void EndPass(u32 count) { counts.Add(count + 1); }
    bool IsSame(const GrPassRecords & other) const {
        return GrIsSameArray(counts, other.counts) && GrIsSameArray(stages, other.stages);
    }
    bool Get(u32 pass, u32 * stageCount, GrStageDef * out, bool * lastPass) const {
        // On entry stageCount[pass] is the room in out, on return the number of records written.
        // If the room is too small, nothing is written and the value stays.
        if (pass >= counts.Count() || stageCount[pass] < counts[pass]) return false;
        u32 first = 0;
        for (u32 i = 0; i < pass; ++i) first += counts[i];
        stageCount[pass] = counts[pass];
        MemCopy(out, stages.Data() + first, counts[pass] * sizeof(GrStageDef));
        *lastPass = pass + 1 == counts.Count();
        return true;
    }
};

// GR_TEXOPS is one past the real operations. GrShaderCreateMultipass refuses it as an alpha
// operation, so a real stage cannot pass for the end of a pass.
static bool IsTerminator(const GrStageDef & stage) { return stage.alphaOp == GR_TEXOPS; }

// Ranges and flags that follow from the stages. Gives one bit a coordinate set.
static u32 Survey(const GrPassRecords & records, u32 * texArrayRange, u32 * texTransformRange, u32 * flags) {
    u32 sets = 0;
    for (const GrStageDef & stage : records.stages) {
        if (IsTerminator(stage)) continue;
        // Sets 0 and 2 give the bits 101 and with them a range of 3. The bound of 32 keeps the
        // shift within the word.
        if (stage.texArray >= 0 && stage.texArray < 32) sets |= 1u << stage.texArray;
        *texTransformRange =
            std::max(*texTransformRange, static_cast<u32>(std::max(stage.texTransform, -1) + 1));
        if (stage.flags & GR_TEXFLAG_BUMP_ENV) *flags |= GR_SHADER_BUMP_ENV;
    }
    *texArrayRange = sets ? MathHighBitPos(sets) + 1 : 0;
    return sets;
}

class GrMultipassShader : public GrMaterialShader, public GrInterned {
public:
    GrMultipassShader(const GrMultipassDefs & defs, u32 creationFlags)
        : GrMaterialShader(creationFlags & CREATION_FLAGS) {
        // Runs on through all passes, because the stage arrays are flat: with 2 stages in pass 0,
        // pass 1 starts at entry 2.
        u32 at = 0;
        for (u32 pass = 0; pass < defs.passCount; ++pass) {
            u32 shared = 0;  // flags that reach the later stages of the pass
            for (u32 i = 0; i < defs.stageCount[pass]; ++i, ++at) AddStage(defs, at, &shared);
            // The terminator carries the operation against the buffer as its colour operation, and
            // the flags that the stages of the pass handed on.
            m_records.stages.Add({GR_STAGE_UNUSED, GrTexOpForBuffer(defs.bufferOp[pass]), GR_TEXOPS, shared,
                                  -1, GR_STAGE_UNUSED, GR_STAGE_UNUSED, DDI_INVALID_ID, DDI_INVALID_ID});
            m_records.EndPass(defs.stageCount[pass]);
        }
    }

    // The pass counts can be left out, since the terminators among the stages already mark where
    // each pass ends.
    u32  ContentHash() const { return GrContentHash().Add(m_flags).Add(m_records.stages).value; }
    bool IsSame(const GrMultipassShader & other) const {
        return !((m_flags ^ other.m_flags) & CREATION_FLAGS) && m_records.IsSame(other.m_records);
    }

    void Finalize() {
        constexpr u32 constants = GR_STAGE_CONSTANT_COLOR | GR_STAGE_CONSTANT_ALPHA |
                                  GR_STAGE_CONSTANT_COLOR_2 | GR_STAGE_CONSTANT_ALPHA_2;
        constexpr u32 vertices =
            GR_STAGE_VERTEX_COLOR | GR_STAGE_VERTEX_ALPHA | GR_STAGE_VERTEX_COLOR_2 | GR_STAGE_VERTEX_ALPHA_2;
        AssignId(ID_TYPE);
        const u32 sets = Survey(m_records, &m_texArrayRange, &m_texTransformRange, &m_flags);
        // Coordinate sets must be used without gaps: sets 0 and 2 give 7 on the left and 5 on the
        // right. The 64 bits allow a range of 32.
        VERIFY((u64{1} << m_texArrayRange) - 1 == sets);

        u32  bufferOps = 0;
        bool isTranslucent = false;
        bool isOpaque = false;  // a pass has replaced what was there
        bool isHard = false;    // of the last stage of the pass that has an alpha
        for (const GrStageDef & stage : m_records.stages) {
            if (stage.flags & GR_TEXFLAG_WIREFRAME) m_flags |= GR_SHADER_WIREFRAME;
            if (!IsTerminator(stage)) {
                if (stage.args & constants) m_flags |= GR_SHADER_USES_CONSTANT;
                if (stage.args & vertices) m_flags |= GR_SHADER_LIT;
                if (stage.texArray <= GR_COORDS_NORMAL) m_flags |= GR_SHADER_GENERATED_COORDS;
                // Stages that keep the alpha have no say. What stands here at the terminator comes
                // from the last stage that changed it.
                if (stage.alphaOp != GR_TEXOP_KEEP) isHard = stage.flags & GR_TEXFLAG_HARD_ALPHA;
                continue;
            }
            const u32 op = stage.colorOp;
            bufferOps |= 1u << op;
            // Updated before the next line, so a pass that loads does not count as translucent,
            // nor do the passes after it.
            isOpaque |= op == GR_TEXOP_LOAD;
            isTranslucent |= !isOpaque && !GrTexOpIsLoad(op) && op != GR_TEXOP_KEEP && !isHard;
            isHard = false;
        }
        if (!(bufferOps & 1u << GR_TEXOP_LOAD)) m_flags |= GR_SHADER_BLENDS_BUFFER;
        // One loading pass is enough to make the whole opaque, even if a translucent pass came
        // before it: ADD followed by LOAD returns here.
        if (!isTranslucent || isOpaque) return;
        m_flags |= GR_SHADER_TRANSLUCENT;
        // Each pass has set the bit of its operation, so equality means that all passes add or all
        // multiply. A pass that keeps the buffer sets a bit too, so ADD with KEEP counts as
        // ordered.
        if (bufferOps != 1u << GR_TEXOP_ADD && bufferOps != 1u << GR_TEXOP_MODULATE)
            m_flags |= GR_SHADER_ORDERED;
    }

    bool GetPassStages(u32 pass, u32 * stageCount, GrStageDef * out, bool * lastPass) const override {
        return m_records.Get(pass, stageCount, out, lastPass);
    }

private:
    void AddStage(const GrMultipassDefs & defs, u32 at, u32 * shared) {
        const u32 colorOp = defs.texColorOp[at];
        const u32 alphaOp = defs.texAlphaOp[at];
        const i32 texArray = defs.texArray ? defs.texArray[at] : 0;
        // The shared flags go in here and out again below, so they pile up along the pass. A
        // wireframe flag on stage 1 reaches stage 2 and the terminator, but not stage 0.
        u32       flags = CoordinateFlags((defs.texFlags ? defs.texFlags[at] : 0) | *shared, texArray);
        if (colorOp == GR_TEXOP_BUMP_ENV || alphaOp == GR_TEXOP_BUMP_ENV) flags |= GR_TEXFLAG_BUMP_ENV;
        *shared = flags & (GR_TEXFLAG_WIREFRAME | GR_TEXFLAG_DEPTH_EQUAL);
        const bool transforms = defs.texTransform && flags & GR_TEXFLAG_TRANSFORM;
        m_records.stages.Add({defs.texArg[at], colorOp, alphaOp, flags, defs.slot[at], texArray,
                              transforms ? defs.texTransform[at] : -1, DDI_INVALID_ID, DDI_INVALID_ID});
    }

    GrPassRecords m_records;
};

static GrInternTable<GrMultipassShader> s_multipass;

GrRef<GrMaterialShader> GrShaderCreateMultipass(const GrMultipassDefs & defs, u32 creationFlags) {
    // These checks keep the terminator value out of real stages. stageTotalCount has to be the sum
    // of the stage counts, as the constructor walks the arrays by those.
    for (u32 i = 0; i < defs.stageTotalCount; ++i) {
        if (!VERIFY(defs.texColorOp[i] < GR_TEXOPS) || !VERIFY(defs.texAlphaOp[i] < GR_TEXOPS)) return {};
    }
    for (u32 i = 0; i < defs.passCount; ++i) {
        if (!VERIFY(defs.bufferOp[i] < GR_TEXOPS)) return {};
    }
    bool isNew;
    auto shader = s_multipass.Intern(new GrMultipassShader(defs, creationFlags), &isNew);
    if (isNew) shader->Finalize();
    return GrRef<GrMaterialShader>(shader.Get());
}

// --- From programs --------------------------------------------------------------------------------

class GrProgramShader : public GrMaterialShader, public GrInterned {
public:
    // The flags are not cut down to the creation flags as in the other kinds, because lighting and
    // use of the constant can only come from the request.
    GrProgramShader(const GrProgramDefs & defs, u32 flags) : GrMaterialShader(flags | GR_SHADER_PROGRAM) {
        if (defs.vertexProgram) m_flags |= GR_SHADER_VERTEX_PROGRAM;
        u32 at = 0;
        for (u32 pass = 0; pass < defs.passCount; ++pass) {
            for (u32 i = 0; i < defs.textureCount[pass]; ++i, ++at) AddStage(defs, at);
            const u32 pixel = Hold(defs.pixelProgram[pass]);
            const u32 vertex = Hold(defs.vertexProgram ? defs.vertexProgram[pass] : nullptr);
            // The programs of a pass travel in its terminator; the stages before it only describe
            // textures.
            m_records.stages.Add({GR_STAGE_UNUSED, defs.frameBlend[pass], GR_TEXOPS, 0, -1, GR_STAGE_UNUSED,
                                  GR_STAGE_UNUSED, pixel, vertex});
            m_records.EndPass(defs.textureCount[pass]);
        }
    }
    // Gives back one reference for each that Hold took. A program used by two passes is in the
    // list twice and is released twice.
    ~GrProgramShader() override {
        for (GrMaterialProgram * program : m_programs) program->Release();
    }

    // Nothing but the request says what a program reads.
    static constexpr u32 GIVEN_FLAGS = CREATION_FLAGS | GR_SHADER_LIT | GR_SHADER_USES_CONSTANT;

    // Programs are interned, so their ids stand for them.
    u32 ContentHash() const { return GrContentHash().Add(m_flags & GIVEN_FLAGS).Add(m_records.stages).value; }
    bool IsSame(const GrProgramShader & other) const {
        return !((m_flags ^ other.m_flags) & GIVEN_FLAGS) && m_records.IsSame(other.m_records);
    }

    void Finalize() {
        AssignId(ID_TYPE);
        // The returned sets are not checked for gaps here, unlike those of written-out passes.
        Survey(m_records, &m_texArrayRange, &m_texTransformRange, &m_flags);
        bool isFirst = true;
        for (const GrStageDef & stage : m_records.stages) {
            if (!IsTerminator(stage)) continue;
            // Only the blend of the first pass decides this. The exchange stands on the left so
            // that it runs at each terminator and clears isFirst even when the first pass loads.
            if (std::exchange(isFirst, false) && !GrTexOpIsLoad(stage.colorOp))
                m_flags |= GR_SHADER_TRANSLUCENT;
            if (m_flags & GR_SHADER_TRANSLUCENT && !g_grTexOps[stage.colorOp].isCommutative)
                m_flags |= GR_SHADER_ORDERED;
        }
    }

    bool GetPassStages(u32 pass, u32 * stageCount, GrStageDef * out, bool * lastPass) const override {
        return m_records.Get(pass, stageCount, out, lastPass);
    }

private:
    // The reference keeps the program alive as long as the shader whose records name its id. A
    // pass without a program gets the invalid id and takes no reference.
    u32 Hold(GrMaterialProgram * program) {
        if (!program) return DDI_INVALID_ID;
        program->AddRef();
        m_programs.Add(program);
        return program->Id();
    }

    void AddStage(const GrProgramDefs & defs, u32 at) {
        const i32  texArray = defs.texArray ? defs.texArray[at] : 0;
        u32        flags = defs.texFlags ? defs.texFlags[at] : 0;
        const bool transforms = defs.texTransform && flags & GR_TEXFLAG_TRANSFORM;
        if (texArray < 0) flags |= DDI_TEXFLAG_PROCEDURAL_3D;
        // The slot is the running number over all passes: with 2 and 3 textures, the second pass
        // has slots 2 to 4. KEEP as the alpha operation also shows that this is no terminator.
        m_records.stages.Add({GR_STAGE_TEXTURE_COLOR | GR_STAGE_TEXTURE_ALPHA, GR_TEXOP_LOAD, GR_TEXOP_KEEP,
                              flags, static_cast<i32>(at), texArray, transforms ? defs.texTransform[at] : -1,
                              DDI_INVALID_ID, DDI_INVALID_ID});
    }

    GrPassRecords               m_records;
    TArray<GrMaterialProgram *> m_programs;
};

static GrInternTable<GrProgramShader> s_program;

GrRef<GrMaterialShader> GrShaderCreateProgram(const GrProgramDefs & defs, u32 flags) {
    for (u32 i = 0; i < defs.passCount; ++i) {
        if (!VERIFY(defs.frameBlend[i] < GR_TEXOPS)) return {};
    }
    bool isNew;
    auto shader = s_program.Intern(new GrProgramShader(defs, flags), &isNew);
    if (isNew) shader->Finalize();
    return GrRef<GrMaterialShader>(shader.Get());
}

// --- For the back end -----------------------------------------------------------------------------

bool DdiShaderGetPass(u32 id, u32 pass, u32 * stageCount, GrStageDef * stages, u32 * flags, bool * lastPass) {
    // Drawn when nothing better is to be had: the vertex colour, opaque.
    static constexpr GrStageDef plain[] = {
        {GR_STAGE_VERTEX_COLOR, GR_TEXOP_LOAD, GR_TEXOP_KEEP, 0, -1, -1, -1, DDI_INVALID_ID, DDI_INVALID_ID},
        {0, GR_TEXOP_LOAD, GR_TEXOPS, 0, -1, -1, -1, DDI_INVALID_ID, DDI_INVALID_ID}};
    const auto * shader = GrIdDerefId<GrMaterialShader>(id);
    *flags = shader ? shader->Flags() : 0;
    // Fails for an unknown id, but also for a pass that does not exist or does not fit into the
    // room given.
    if (shader && shader->GetPassStages(pass, stageCount, stages, lastPass)) return true;
    // The fallback takes two records, the stage and its terminator. With less room the count
    // becomes 0; either way lastPass is set, so a loop over the passes ends.
    const bool hasRoom = stageCount[pass] >= ArrayLength(plain);
    if (hasRoom) MemCopy(stages, plain, sizeof(plain));
    stageCount[pass] = hasRoom ? ArrayLength(plain) : 0;
    *lastPass = true;
    return false;
}

bool DdiShaderIsBinary(u32 id) {
    const auto * shader = GrIdDerefId<GrMaterialShader>(id);
    return shader && shader->IsBinary();
}
