// grstage.h - turns a stack of texture layers into the passes that a device can draw.
//
// A material says: this layer, on it that one, modulated, on it a third, added. A device has a few texture
// stages a pass and one blend with the frame buffer at the end of each pass. The packer fits the layers into
// as few passes as it can. A layer whose texture meets an argument (a constant or vertex colour) goes first
// in a pass, where a stage has two operands; what it then meets in the other order is computed by the
// reversed operation.
#pragma once
#include "engine/gr/ddi.h"

struct GrTexOpInfo {
    GrTexOp reversed;    // the operation with tex and cur exchanged; GR_TEXOPS: there is none
    bool accumulates;    // a, then b, then c: the later ones may share a pass
    bool isCommutative;  // ... in any order and grouping
};
extern const GrTexOpInfo g_grTexOps[GR_TEXOPS + 1];

constexpr bool GrTexOpIsLoad(GrTexOp op) {
    return op <= GR_TEXOP_LOAD_IF_NOT_ALPHA;
}  // replaces, at least in part
GrTexOp GrTexOpForBuffer(GrTexOp op);  // what stands for it where a pass meets the frame buffer

constexpr u32 GR_MAX_LAYERS = 32;
constexpr u32 GR_MAX_PASSES = 8;

struct GrLayers {
    u32 count;  // up to GR_MAX_LAYERS
    const GrTexOp * ops;
    const u32 * flags;  // GR_TEXFLAG_...
};

// Packs one pass; the ones before it are packed again to get there. stageCount[pass]: in, the records that
// fit; out, those of this pass with its terminator. stageCount of the passes before holds what they got.
// A record's slot is its layer, or -1 for a stage without a texture; args and coordinates are the caller's.
// False: the layers do not fit, or there is no such pass.
bool GrStagePack(const GrLayers & layers, u32 pass, u32 * stageCount, GrStageDef * out, bool * lastPass);
