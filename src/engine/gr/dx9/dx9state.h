// dx9state.h - state blocks: apply the device states of a pass with few calls.
//
// The blocks of a pass contain the states that differ from their defaults. Applying a block sets these, and resets
// the states that only the previous block has changed. Calls are skipped if the device already has the value.
//
// A block is an array of words: a mask with the Direct3D numbers of the states, then one value per set bit, in
// ascending order. Blocks of render states have two masks, for states 0 to 31 and 32 to 63. All states in a block
// must have a default. DxBlockIsValid checks blocks from files.
#pragma once
#include "engine/gr/dx9/dx9shadergen.h"
#include "host/device/device.h"

struct DxDeviceContext;

const u32 SHADER_RS_COUNT = 64;
const u32 SHADER_SAMPLER_STATE_COUNT = 32;
const u32 SHADER_TSS_COUNT = 32;
const u32 DX_DEVICE_STAGES = 8;        // passes only use SHADER_MAX_STAGES of them
const u32 DX_NO_DEFAULT = 0xFFFFFFFF;  // the state has no default

struct DxStateBank {
    u32 changedMask;  // mask of states set by the last block
    u32 values[32];   // current values on the device
};

struct DxStates {
    DxStateBank render[2];
    DxStateBank samplers[SHADER_MAX_STAGES];
    DxStateBank stages[SHADER_MAX_STAGES];
    const u32 *
        appliedPassBlocks;  // blocks of the stage shader's pass that set all of these states; null: none
};

enum EDxStateKind : u32 {
    DX_STATE_RENDER,
    DX_STATE_SAMPLER,
    DX_STATE_STAGE
};

u32 DxGetStateDefault(EDxStateKind kind, u32 stage, u32 state);  // or DX_NO_DEFAULT
bool DxBlockIsValid(EDxStateKind kind, u32 wordCount, const u32 * block);

void ApplyRenderStates(DxDeviceContext * context, u32 wordCount, const u32 * block);
void ApplySamplerStates(DxDeviceContext * context, u32 stage, u32 wordCount, const u32 * block);
void ApplyStageStates(DxDeviceContext * context, u32 stage, u32 wordCount, const u32 * block);
// Sets a single state as if the last block contained it, so that the next block resets it.
void SetRenderStateCached(DxDeviceContext * context, u32 state, u32 value);
void SetStageStateCached(DxDeviceContext * context, u32 stage, u32 state, u32 value);

// The fog colour depends on the scene, so no block resets it.
void DxSetFogColor(DxDeviceContext * context, u32 argb);

void DxStatesReset(DxDeviceContext * context);     // call after the device was created or reset
void ShaderPlainState(DxDeviceContext * context);  // one texture, modulated by vertex colour, alpha-blended

// Collects states, and writes those that differ from their defaults as a block.
struct DxBlockWriter {
    EDxStateKind kind;
    u32 stage = 0;
    DxStateBank banks[2] = {};

    void Set(u32 state, u32 value) {
        if (value == DxGetStateDefault(kind, stage, state)) return;
        banks[state / 32].changedMask |= 1u << (state % 32);
        banks[state / 32].values[state % 32] = value;
    }
    void Write(TArray<u32> * words) const;
};
