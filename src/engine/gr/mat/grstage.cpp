/*
 * Turns a list of texture layers into the stage records of one requested pass. GrStagePack checks
 * the limits and starts a packer, which works through the passes from pass 0 but stores records
 * only for the requested one. FindGroup cuts the layers into runs that may share passes, with
 * masks of the parts still to be placed. The Add methods emit stages and clear those bits until
 * the pass is full or nothing fits, and EndPass appends the terminator. Passes must be requested
 * in ascending order, because stageCount carries the earlier results.
 */
#include "engine/gr/mat/grstage.h"
#include "base/rtl/rtlmath.h"

// Rows are indexed by the value of GrTexOp, so they must follow the order of the enum. The extra
// row makes GR_TEXOPS itself a valid index.
const GrTexOpInfo g_grTexOps[GR_TEXOPS + 1] = {
    {GR_TEXOP_LOAD, false, false},
    {GR_TEXOP_LOAD_IF_ALPHA_REV, false, false},
    {GR_TEXOP_LOAD_IF_NOT_ALPHA_REV, false, false},
    {GR_TEXOP_ADD, true, true},
    {GR_TEXOP_ADD_BY_ALPHA_REV, true, false},
    {GR_TEXOP_ADD_CURRENT_BY_ALPHA_REV, false, false},
    {GR_TEXOP_SCREEN, true, false},
    {GR_TEXOP_BLEND_ALPHA_REV, false, false},
    {GR_TEXOP_BLEND_INV_ALPHA_REV, false, false},
    {GR_TEXOP_BLEND_INV_COLOR, false, false},
    {GR_TEXOP_BLEND_COLOR, false, false},
    {GR_TEXOP_ADD_BY_INV_ALPHA, false, false},
    {GR_TEXOP_BLEND_PREMULTIPLIED, false, false},
    {GR_TEXOP_MODULATE, true, true},
    {GR_TEXOP_MODULATE_2X, false, false},
    {GR_TEXOPS, false, false},  // from here on, the operands cannot be exchanged
    {GR_TEXOPS, false, false},
    {GR_TEXOPS, false, false},
    {GR_TEXOPS, false, false},
    {GR_TEXOPS, false, false},
    {GR_TEXOPS, false, false},
    {GR_TEXOPS, false, false},
    {GR_TEXOPS, false, false},
    {GR_TEXOPS, false, false},
    {GR_TEXOPS, false, false},
};

GrTexOp GrTexOpForBuffer(GrTexOp op) {
    static constexpr GrTexOp FORWARD_OPS[] = {GR_TEXOP_LOAD_IF_ALPHA, GR_TEXOP_LOAD_IF_NOT_ALPHA,
                                              GR_TEXOP_ADD_BY_ALPHA,  GR_TEXOP_ADD_CURRENT_BY_ALPHA,
                                              GR_TEXOP_BLEND_ALPHA,   GR_TEXOP_BLEND_INV_ALPHA};
    const u32 firstReversed = GR_TEXOP_LOAD_IF_NOT_ALPHA_REV;
    return op >= firstReversed && op < firstReversed + ArrayLength(FORWARD_OPS)
               ? FORWARD_OPS[op - firstReversed]
               : op;
}

// Whether the operation reads the alpha of its operands.
static bool NeedsAlpha(GrTexOp op) {
    // An operation also counts if only its reversed form is an effect.
    return op >= GR_TEXOP_FIRST_EFFECT || g_grTexOps[op].reversed >= GR_TEXOP_FIRST_EFFECT ||
           op == GR_TEXOP_BLEND_PREMULTIPLIED || op == GR_TEXOP_ADD_BY_INV_ALPHA;
}

// Returns the operation that combines a layer's texture with its argument. GR_TEXOPS: no argument.
static GrTexOp GetArgumentOp(u32 flags) {
    // The first match wins: a layer with both the ADD and the MODULATE flag gets ADD.
    if (flags & GR_TEXFLAG_ADD_ARG) return GR_TEXOP_ADD;
    if (flags & GR_TEXFLAG_DXTL) return GR_TEXOP_BLEND_ALPHA;
    if (flags & GR_TEXFLAG_MODULATE_ARG) return GR_TEXOP_MODULATE;
    if (flags & GR_TEXFLAG_MODULATE_2X_ARG) return GR_TEXOP_MODULATE_2X;
    return GR_TEXOPS;
}

// Consecutive layers that may share passes. In the masks, bit i is layer first + i. A bit is cleared when that part
// of the layer has been assigned to a stage.
struct GrLayerGroup {
    u32 first;
    u32 count;
    bool startsWithLoad;
    bool endsAtWireframe;
    u32 pendingTextureMask;
    u32 pendingIdentityMask;  // layers that consist only of their argument
    u32 pendingArgumentMask;  // layers with a texture and an argument
    u32 nonCommutativeMask;   // at most one layer: its argument must be applied in the first stage of a pass

    // The non-commutative layer is left out because only AddFirstArgumentStage may place it.
    u32 GetPendingCommutativeMask() const {
        return (pendingTextureMask | pendingIdentityMask) & ~nonCommutativeMask;
    }
    // nonCommutativeMask needs no test: its layer is also in the texture and argument masks, and
    // all three bits are cleared together.
    bool IsDone() const { return !(pendingTextureMask | pendingIdentityMask | pendingArgumentMask); }
};

// No break applies to the first layer, so a group is never empty and the loop over the groups
// advances. LOAD, MODULATE, MODULATE, ADD without arguments gives a group of three, then one of
// ADD.
static GrLayerGroup FindGroup(const GrLayers & layers, u32 first) {
    GrLayerGroup group = {};
    group.first = first;
    group.startsWithLoad = GrTexOpIsLoad(layers.ops[first]);
    // A load layer replaces what is below it, so the operation shared by the group is that of the
    // layer after it.
    const u32 firstCombined = first + group.startsWithLoad;
    const u32 commonOp = firstCombined < layers.count ? layers.ops[firstCombined] : u32{GR_TEXOPS};
    for (u32 layer = first; layer < layers.count; ++layer, ++group.count) {
        const GrTexOp op = layers.ops[layer];
        const u32 flags = layers.flags[layer];
        const GrTexOp argumentOp = GetArgumentOp(flags);
        const u32 bit = 1u << group.count;
        // Wireframe spreads to the later stages of its pass, so this layer must not join a pass
        // that is already open. endsAtWireframe makes IsPassFull close that pass even if stages
        // are free.
        if (layer > first && flags & GR_TEXFLAG_WIREFRAME) {
            group.endsAtWireframe = true;
            break;
        }
        // In tex0 * arg + tex1 the product has to come first, so a MODULATE argument in an ADD
        // group cannot wait. An ADD argument there is just one more summand and can go into a
        // later stage.
        const bool mustBeFirst =
            argumentOp != GR_TEXOPS && !(argumentOp == commonOp && g_grTexOps[argumentOp].accumulates);
        // A pass has one first stage, so a second layer of this kind starts the next group. So
        // does a layer above another one if its operation has no reversed form.
        if (mustBeFirst &&
            (group.nonCommutativeMask || (layer > first && g_grTexOps[op].reversed == GR_TEXOPS)))
            break;
        // Without a load layer, the layers are combined before they meet the frame buffer. That
        // needs a commutative operation: (fb + a) + b equals fb + (a + b).
        if (layer > firstCombined && !(op == commonOp && g_grTexOps[op].accumulates &&
                                       (group.startsWithLoad || g_grTexOps[op].isCommutative)))
            break;
        if (flags & GR_TEXFLAG_TEXTURE_IDENTITY) {
            group.pendingIdentityMask |= bit;
            continue;
        }
        group.pendingTextureMask |= bit;
        if (argumentOp != GR_TEXOPS) group.pendingArgumentMask |= bit;
        if (mustBeFirst) group.nonCommutativeMask = bit;
    }
    return group;
}

// An object serves a single PackTargetPass call, because its pass index and flags are not reset.
// The caller's arrays must stay valid until then.
class CStagePacker {
public:
    CStagePacker(const GrLayers & layers, u32 pass, u32 * stageCount, GrStageDef * out)
        : m_layers(layers), m_targetPass(pass), m_stageCount(stageCount), m_stages(out) {}

    // *isLastPass is also written for earlier passes, so it is meaningful only if the result is
    // true. The result is false if the layers run out before the target pass, as with an empty
    // list.
    bool PackTargetPass(bool * isLastPass) {
        // Packs all passes up to the target, but stores only its stages.
        for (u32 first = 0; first < m_layers.count; first += m_group.count) {
            m_group = FindGroup(m_layers, first);
            // If the previous group left its pass open, that pass keeps its blend and this group
            // adds stages on top.
            if (!m_stageIndex) m_blendOp = m_layers.ops[first];
            m_reversedOp = GR_TEXOP_LOAD;
            while (!m_group.IsDone()) {
                const u32 previousStage = m_stageIndex;
                AddFirstArgumentStage();
                AddTextureStage();
                AddArgumentStage();
                // If no stage was added, the remaining parts need a new pass.
                const bool isStuck = m_stageIndex == previousStage;
                if (isStuck && !m_stageIndex) return false;  // the layer does not fit into an empty pass
                if (!isStuck && !IsPassFull()) continue;
                EndPass();
                *isLastPass = m_group.IsDone() && first + m_group.count == m_layers.count;
                if (m_passIndex > m_targetPass) return true;  // the target pass is complete
                if (m_passIndex >= GR_MAX_PASSES) return false;
            }
        }
        return false;
    }

private:
    GrTexOp LayerOp(u32 layer) const { return m_layers.ops[m_group.first + layer]; }
    u32 LayerFlags(u32 layer) const { return m_layers.flags[m_group.first + layer]; }
    // One stage is reserved for the terminator.
    bool HasFreeStage() const { return m_stageIndex + 1 < m_stageCount[m_passIndex]; }

    void WriteStage(GrTexOp colorOp, GrTexOp alphaOp, u32 flags = 0, i32 slot = GR_STAGE_NO_TEXTURE) {
        flags |= m_passFlags;
        m_passFlags |= flags & (GR_TEXFLAG_WIREFRAME | GR_TEXFLAG_DEPTH_EQUAL);
        // Stages of earlier passes are counted but not stored.
        if (m_passIndex == m_targetPass && m_stageIndex < m_stageCount[m_passIndex])
            m_stages[m_stageIndex] = {.args = 0,
                                      .colorOp = colorOp,
                                      .alphaOp = alphaOp,
                                      .flags = flags,
                                      .slot = slot,
                                      .texArray = 0,
                                      .texTransform = GR_STAGE_NO_TRANSFORM,
                                      .pixelProgram = DDI_INVALID_ID,
                                      .vertexProgram = DDI_INVALID_ID};
        ++m_stageIndex;
    }

    // Places a texture together with its argument. Example: LOAD tex0, then MODULATE tex1 with a
    // MODULATE_2X argument. Stage 0 takes tex1 with MODULATE_2X, and m_reversedOp becomes the
    // reversed form of MODULATE. AddTextureStage then adds tex0 as stage 1 with that operation in
    // place of LOAD.
    void AddFirstArgumentStage() {
        const u32 candidateMask = m_group.pendingTextureMask & m_group.pendingArgumentMask;
        if (m_stageIndex || !candidateMask) return;
        const u32 layer =
            MathLowBitPos(m_group.nonCommutativeMask ? m_group.nonCommutativeMask : candidateMask);
        GrTexOp reversedOp = m_reversedOp;
        // Without a load layer, a layer above the first has a commutative operation, so no
        // reversal is needed.
        if (layer && m_group.startsWithLoad) {
            reversedOp = g_grTexOps[LayerOp(layer)].reversed;
            // The other operand follows in the next stage, so the pass needs at least two.
            if (reversedOp >= GR_TEXOP_FIRST_EFFECT && m_stageCount[m_passIndex] < 2) return;
            m_reversedOp = reversedOp;
        }
        const GrTexOp op = GetArgumentOp(LayerFlags(layer));
        // Alpha is computed only if the reversed operation or the blend with the frame buffer
        // reads it.
        const bool needsAlpha = (reversedOp && NeedsAlpha(reversedOp)) || NeedsAlpha(m_blendOp);
        WriteStage(op, needsAlpha ? op : GR_TEXOP_KEEP, LayerFlags(layer),
                   static_cast<i32>(m_group.first + layer));
        m_group.pendingTextureMask &= ~(1u << layer);
        m_group.pendingArgumentMask &= ~(1u << layer);
        m_group.nonCommutativeMask &= ~(1u << layer);
    }

    void AddTextureStage() {
        if (!HasFreeStage() || !m_group.GetPendingCommutativeMask()) return;
        const u32 layer = MathLowBitPos(m_group.GetPendingCommutativeMask());
        const GrTexOp op = LayerOp(layer);
        // The reversed operation is meant for the load layer. If that was drawn in an earlier
        // pass, no other layer may take its place, and the pass ends with one stage.
        if (m_stageIndex == 1 && m_reversedOp && !GrTexOpIsLoad(op)) return;
        const bool isTexture = m_group.pendingTextureMask >> layer & 1;
        const i32 slot = isTexture ? static_cast<i32>(m_group.first + layer) : GR_STAGE_NO_TEXTURE;
        // The first stage has nothing to combine with, so it loads. The terminator applies
        // m_blendOp instead.
        if (!m_stageIndex)
            WriteStage(GR_TEXOP_LOAD, NeedsAlpha(m_blendOp) ? GR_TEXOP_LOAD : GR_TEXOP_KEEP,
                       LayerFlags(layer), slot);
        else
            WriteStage(op ? op : m_reversedOp, GR_TEXOP_KEEP, LayerFlags(layer), slot);
        (isTexture ? m_group.pendingTextureMask : m_group.pendingIdentityMask) &= ~(1u << layer);
    }

    void AddArgumentStage() {
        const u32 candidateMask = m_group.pendingArgumentMask & ~m_group.nonCommutativeMask;
        // These arguments use the group's accumulating operation, so they can follow later, as in
        // tex0 * tex1 * arg1. They wait for the textures, since a new pass could still take a
        // texture and its argument in one stage.
        if (!HasFreeStage() || !candidateMask || m_group.pendingTextureMask & ~m_group.nonCommutativeMask)
            return;
        if (m_stageIndex == 1 && m_reversedOp) return;
        const u32 layer = MathLowBitPos(candidateMask);
        const GrTexOp op = GetArgumentOp(LayerFlags(layer));
        if (!m_stageIndex) {
            // The layer's texture is already in the frame buffer, so the argument's own operation
            // becomes the blend.
            m_blendOp = op;
            WriteStage(GR_TEXOP_LOAD, NeedsAlpha(op) ? GR_TEXOP_LOAD : GR_TEXOP_KEEP, LayerFlags(layer));
        } else {
            WriteStage(op, GR_TEXOP_KEEP, LayerFlags(layer));
        }
        m_group.pendingArgumentMask &= ~(1u << layer);
        m_group.pendingIdentityMask &= ~(1u << layer);
    }

    bool IsPassFull() const {
        const u32 pending = m_group.pendingArgumentMask | m_group.pendingTextureMask;
        const bool isLastGroup = m_group.first + m_group.count == m_layers.count;
        if (!HasFreeStage() || m_passFlags & GR_TEXFLAG_WIREFRAME) return true;
        // The layer that is left can only go into the first stage of a new pass.
        if (m_group.nonCommutativeMask && !(pending & ~m_group.nonCommutativeMask)) return true;
        // After an ADD pass, a MODULATE layer must act on the sum in the frame buffer, so the next
        // group cannot join. A pass that blends with a load may stay open for it.
        if (!GrTexOpIsLoad(m_blendOp) && (!g_grTexOps[m_blendOp].isCommutative || !pending)) return true;
        return m_group.IsDone() && (isLastGroup || m_group.endsAtWireframe);
    }

    void EndPass() {
        WriteStage(m_blendOp, GR_TEXOPS);  // the terminator of the pass
        m_group.pendingIdentityMask &= ~1u;
        // Earlier entries stay as they were passed in and serve as capacities: a pass with 3
        // records again gets two stages and the terminator.
        if (m_passIndex == m_targetPass) m_stageCount[m_passIndex] = m_stageIndex;
        ++m_passIndex;
        m_stageIndex = 0;
        m_reversedOp = GR_TEXOP_LOAD;
        // GR_TEXFLAG_DEPTH_EQUAL is kept and applies to the following passes too.
        m_passFlags &= ~GR_TEXFLAG_WIREFRAME;
        // Further passes of the group combine with what is already drawn. For LOAD, MODULATE,
        // MODULATE, the first pass blends with LOAD and any later one with MODULATE.
        m_blendOp = m_layers.ops[m_group.first + m_group.count - 1];
    }

    GrLayers m_layers;
    u32 m_targetPass;
    u32 * m_stageCount;
    GrStageDef * m_stages;
    GrLayerGroup m_group = {};
    u32 m_passIndex = 0;
    u32 m_stageIndex = 0;
    GrTexOp m_blendOp = GR_TEXOP_LOAD;     // blends the pass with the frame buffer
    GrTexOp m_reversedOp = GR_TEXOP_LOAD;  // combines the first stage with a layer below it; LOAD: none
    u32 m_passFlags = 0;                   // flags of a stage that also apply to all later ones
};

bool GrStagePack(const GrLayers & layers, u32 pass, u32 * stageCount, GrStageDef * out, bool * isLastPass) {
    // The smallest pass is one stage and the terminator, hence 2. The pass number is tested before
    // it indexes stageCount.
    if (!VERIFY(layers.count <= GR_MAX_LAYERS) || pass >= GR_MAX_PASSES || stageCount[pass] < 2) return false;
    return CStagePacker(layers, pass, stageCount, out).PackTargetPass(isLastPass);
}
