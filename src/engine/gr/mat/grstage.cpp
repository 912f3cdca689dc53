#include "engine/gr/mat/grstage.h"
#include "base/rtl/rtlmath.h"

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
    {GR_TEXOPS, false, false},  // from here on there is no way to exchange the operands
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
    static constexpr GrTexOp plain[] = {GR_TEXOP_LOAD_IF_ALPHA, GR_TEXOP_LOAD_IF_NOT_ALPHA,
                                        GR_TEXOP_ADD_BY_ALPHA,  GR_TEXOP_ADD_CURRENT_BY_ALPHA,
                                        GR_TEXOP_BLEND_ALPHA,   GR_TEXOP_BLEND_INV_ALPHA};
    const u32 first = GR_TEXOP_LOAD_IF_NOT_ALPHA_REV;
    return op >= first && op < first + ArrayLength(plain) ? plain[op - first] : op;
}

// The operation reads the alpha of what it lays on.
static bool NeedsAlpha(GrTexOp op) {
    return op >= GR_TEXOP_FIRST_EFFECT || g_grTexOps[op].reversed >= GR_TEXOP_FIRST_EFFECT ||
           op == GR_TEXOP_BLEND_PREMULTIPLIED || op == GR_TEXOP_ADD_BY_INV_ALPHA;
}

static GrTexOp ArgOp(u32 flags) {  // how a layer's texture meets the layer's argument
    if (flags & GR_TEXFLAG_ADD_ARG) return GR_TEXOP_ADD;
    if (flags & GR_TEXFLAG_DXTL) return GR_TEXOP_BLEND_ALPHA;
    if (flags & GR_TEXFLAG_MODULATE_ARG) return GR_TEXOP_MODULATE;
    if (flags & GR_TEXFLAG_MODULATE_2X_ARG) return GR_TEXOP_MODULATE_2X;
    return GR_TEXOPS;
}

// A set of layers that may share passes. Bit i stands for layer first + i; a bit goes when its part of the
// layer has a stage.
struct GrLayerGroup {
    u32 first;
    u32 count;
    bool startsByLoading;
    bool endsAtWireframe;
    u32 texture;
    u32 identity;        // layers that are their argument alone
    u32 argument;        // of texture layers
    u32 nonCommutative;  // at most one: its argument must be applied before anything else of the pass

    u32 Others() const { return (texture | identity) & ~nonCommutative; }
    bool IsDone() const { return !(texture | identity | argument); }
};

static GrLayerGroup FindGroup(const GrLayers & layers, u32 first) {
    GrLayerGroup group = {};
    group.first = first;
    group.startsByLoading = GrTexOpIsLoad(layers.ops[first]);
    const u32 reference = first + group.startsByLoading;
    const u32 common = reference < layers.count ? layers.ops[reference] : u32{GR_TEXOPS};
    for (u32 layer = first; layer < layers.count; ++layer, ++group.count) {
        const GrTexOp op = layers.ops[layer];
        const u32 flags = layers.flags[layer];
        const GrTexOp argOp = ArgOp(flags);
        const u32 bit = 1u << group.count;
        if (layer > first && flags & GR_TEXFLAG_WIREFRAME) {
            group.endsAtWireframe = true;
            break;
        }
        const bool goesFirst = argOp != GR_TEXOPS && !(argOp == common && g_grTexOps[argOp].accumulates);
        if (goesFirst && (group.nonCommutative || (layer > first && g_grTexOps[op].reversed == GR_TEXOPS)))
            break;
        if (layer > reference && !(op == common && g_grTexOps[op].accumulates &&
                                   (group.startsByLoading || g_grTexOps[op].isCommutative)))
            break;
        if (flags & GR_TEXFLAG_TEXTURE_IDENTITY) {
            group.identity |= bit;
            continue;
        }
        group.texture |= bit;
        if (argOp != GR_TEXOPS) group.argument |= bit;
        if (goesFirst) group.nonCommutative = bit;
    }
    return group;
}

class CStagePacker {
public:
    CStagePacker(const GrLayers & layers, u32 pass, u32 * stageCount, GrStageDef * out)
        : m_layers(layers), m_wantedPass(pass), m_stageCount(stageCount), m_out(out) {}

    bool Run(bool * lastPass) {
        for (u32 first = 0; first < m_layers.count; first += m_group.count) {
            m_group = FindGroup(m_layers, first);
            if (!m_stage) m_groupOp = m_layers.ops[first];
            m_reversedOp = GR_TEXOP_LOAD;
            while (!m_group.IsDone()) {
                const u32 before = m_stage;
                PlaceFirstArgument();
                PlaceTexture();
                PlaceArgument();
                // A round that placed nothing waits for what only a new pass can bring.
                const bool isStuck = m_stage == before;
                if (isStuck && !m_stage) return false;
                if (!isStuck && !IsPassFull()) continue;
                EndPass();
                *lastPass = m_group.IsDone() && first + m_group.count == m_layers.count;
                if (m_pass > m_wantedPass) return true;
                if (m_pass >= GR_MAX_PASSES) return false;
            }
        }
        return false;
    }

private:
    GrTexOp Op(u32 bit) const { return m_layers.ops[m_group.first + bit]; }
    u32 Flags(u32 bit) const { return m_layers.flags[m_group.first + bit]; }
    bool HasRoom() const { return m_stage + 1 < m_stageCount[m_pass]; }  // for one more before the terminator

    void Write(GrTexOp colorOp, GrTexOp alphaOp, u32 flags, i32 slot) {
        flags |= m_passFlags;
        m_passFlags |= flags & (GR_TEXFLAG_WIREFRAME | GR_TEXFLAG_DEPTH_EQUAL);
        if (m_pass == m_wantedPass && m_stage < m_stageCount[m_pass])
            m_out[m_stage] = {0, colorOp, alphaOp, flags, slot, 0, -1, DDI_INVALID_ID, DDI_INVALID_ID};
        ++m_stage;
    }

    void PlaceFirstArgument() {
        const u32 candidates = m_group.texture & m_group.argument;
        if (m_stage || !candidates) return;
        const u32 bit = MathLowBitPos(m_group.nonCommutative ? m_group.nonCommutative : candidates);
        GrTexOp reversedOp = m_reversedOp;
        if (bit && m_group.startsByLoading) {
            reversedOp = g_grTexOps[Op(bit)].reversed;
            // What it is laid on comes in the next stage, which must find room.
            if (reversedOp >= GR_TEXOP_FIRST_EFFECT && m_stageCount[m_pass] < 2) return;
            m_reversedOp = reversedOp;
        }
        const GrTexOp op = ArgOp(Flags(bit));
        const bool needsAlpha = (reversedOp && NeedsAlpha(reversedOp)) || NeedsAlpha(m_groupOp);
        Write(op, needsAlpha ? op : GR_TEXOP_KEEP, Flags(bit), static_cast<i32>(m_group.first + bit));
        m_group.texture &= ~(1u << bit);
        m_group.argument &= ~(1u << bit);
        m_group.nonCommutative &= ~(1u << bit);
    }

    void PlaceTexture() {
        if (!HasRoom() || !m_group.Others()) return;
        const u32 bit = MathLowBitPos(m_group.Others());
        const GrTexOp op = Op(bit);
        if (m_stage == 1 && m_reversedOp && !GrTexOpIsLoad(op)) return;
        const bool isTexture = m_group.texture >> bit & 1;
        const i32 slot = isTexture ? static_cast<i32>(m_group.first + bit) : -1;
        if (!m_stage)
            Write(GR_TEXOP_LOAD, NeedsAlpha(m_groupOp) ? GR_TEXOP_LOAD : GR_TEXOP_KEEP, Flags(bit), slot);
        else
            Write(op ? op : m_reversedOp, GR_TEXOP_KEEP, Flags(bit), slot);
        (isTexture ? m_group.texture : m_group.identity) &= ~(1u << bit);
    }

    void PlaceArgument() {
        const u32 candidates = m_group.argument & ~m_group.nonCommutative;
        if (!HasRoom() || !candidates || m_group.texture & ~m_group.nonCommutative) return;
        if (m_stage == 1 && m_reversedOp) return;
        const u32 bit = MathLowBitPos(candidates);
        const GrTexOp op = ArgOp(Flags(bit));
        if (!m_stage) {
            m_groupOp = op;
            Write(GR_TEXOP_LOAD, NeedsAlpha(op) ? GR_TEXOP_LOAD : GR_TEXOP_KEEP, Flags(bit), -1);
        } else {
            Write(op, GR_TEXOP_KEEP, Flags(bit), -1);
        }
        m_group.argument &= ~(1u << bit);
        m_group.identity &= ~(1u << bit);
    }

    bool IsPassFull() const {
        const u32 open = m_group.argument | m_group.texture;
        const bool isLast = m_group.first + m_group.count == m_layers.count;
        if (!HasRoom() || m_passFlags & GR_TEXFLAG_WIREFRAME) return true;
        if (m_group.nonCommutative && !(open & ~m_group.nonCommutative)) return true;
        if (!GrTexOpIsLoad(m_groupOp) && (!g_grTexOps[m_groupOp].isCommutative || !open)) return true;
        return m_group.IsDone() && (isLast || m_group.endsAtWireframe);
    }

    void EndPass() {
        Write(m_groupOp, GR_TEXOPS, 0, -1);
        m_group.identity &= ~1u;
        if (m_pass == m_wantedPass) m_stageCount[m_pass] = m_stage;
        ++m_pass;
        m_stage = 0;
        m_reversedOp = GR_TEXOP_LOAD;
        m_passFlags &= ~GR_TEXFLAG_WIREFRAME;
        m_groupOp = m_layers.ops[m_group.first + m_group.count - 1];
    }

    GrLayers m_layers;
    u32 m_wantedPass;
    u32 * m_stageCount;
    GrStageDef * m_out;
    GrLayerGroup m_group = {};
    u32 m_pass = 0;
    u32 m_stage = 0;
    GrTexOp m_groupOp = GR_TEXOP_LOAD;     // how the pass will meet the frame buffer
    GrTexOp m_reversedOp = GR_TEXOP_LOAD;  // how a layer goes below the first stage; LOAD: no such thing
    u32 m_passFlags = 0;                   // what all later stages of the pass share
};

bool GrStagePack(const GrLayers & layers, u32 pass, u32 * stageCount, GrStageDef * out, bool * lastPass) {
    if (!VERIFY(layers.count <= GR_MAX_LAYERS) || pass >= GR_MAX_PASSES || stageCount[pass] < 2) return false;
    return CStagePacker(layers, pass, stageCount, out).Run(lastPass);
}
