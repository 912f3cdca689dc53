// grstage.h - stage packer: distributes the texture layers of a material to passes that a device can draw.
//
// A device has a few texture stages per pass, and one blend with the frame buffer after each pass. The packer uses as
// few passes as possible. Only the first stage of a pass has two operands of its own, so a layer that combines its
// texture with an argument (a constant or vertex colour) comes first. If the layer below it follows, the operation
// between both is replaced by its reversed form.
#pragma once
#include "engine/gr/ddi.h"

struct GrTexOpInfo {
    GrTexOp reversed;    // the operation with tex and cur exchanged; GR_TEXOPS: none
    bool accumulates;    // layers with this operation can share a pass that begins with a LOAD layer
    bool isCommutative;  // they can also be combined, in any order, before the blend with the frame buffer
};
extern const GrTexOpInfo g_grTexOps[GR_TEXOPS + 1];

// Whether the operation replaces the current value, at least for some pixels.
constexpr bool GrTexOpIsLoad(GrTexOp op) { return op <= GR_TEXOP_LOAD_IF_NOT_ALPHA; }
GrTexOp GrTexOpForBuffer(GrTexOp op);  // the equivalent for blending with the frame buffer

constexpr u32 GR_MAX_LAYERS = 32;
constexpr u32 GR_MAX_PASSES = 8;

struct GrLayers {
    u32 count;  // up to GR_MAX_LAYERS
    const GrTexOp * ops;
    const u32 * flags;  // GR_TEXFLAG_...
};

// Packs one pass, after computing the previous ones again. stageCount[pass]: in, the capacity of `out`; out, the
// number of records, with the terminator. stageCount must still have the results of the previous passes. A record's
// slot is the index of its layer, or GR_STAGE_NO_TEXTURE. The caller sets args and coordinates. False: the layers do
// not fit, or there is no such pass.
bool GrStagePack(const GrLayers & layers, u32 pass, u32 * stageCount, GrStageDef * out, bool * isLastPass);
