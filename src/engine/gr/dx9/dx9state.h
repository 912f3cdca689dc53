// dx9state.h - state blocks: how passes change the device with few calls.
//
// Each pass of a material carries blocks that say which states differ from their defaults. Applying a
// block sets those, and brings back to default whatever an earlier block had changed and this one leaves
// out. The values here always are the device's own, so that nothing is sent twice.
//
// A block is an array of words: a mask of states by their device numbers, then one value a set bit, in
// ascending order. Render states have two masks, for 0 to 31 and 32 to 63, before the first value. Only
// states with a default can stand in a block; blocks of files are checked by DxBlockIsValid first.
#pragma once
#include "engine/gr/dx9/dx9shadergen.h"
#include "host/device/device.h"

struct DxDeviceContext;

const u32 SHADER_RS_COUNT = 64;
const u32 SHADER_SAMPLER_STATE_COUNT = 32;
const u32 SHADER_TSS_COUNT = 32;
const u32 DX_DEVICE_STAGES = 8;        // what a device has; passes use SHADER_MAX_STAGES of them
const u32 DX_NO_DEFAULT = 0xFFFFFFFF;  // the state has no default

struct DxStateBank {
    u32 changed;     // states that a block has set
    u32 values[32];  // what the device has
};

struct DxStates {
    DxStateBank render[2];
    DxStateBank samplers[SHADER_MAX_STAGES];
    DxStateBank stages[SHADER_MAX_STAGES];
    const u32 * passBlocks;  // of the stage shader's pass that all of these are of, or null
};

enum EDxStateKind : u32 {
    DX_STATE_RENDER,
    DX_STATE_SAMPLER,
    DX_STATE_STAGE
};

u32 DxStateDefault(EDxStateKind kind, u32 stage, u32 state);  // or DX_NO_DEFAULT
bool DxBlockIsValid(EDxStateKind kind, u32 wordCount, const u32 * block);

void ApplyRenderStates(DxDeviceContext * context, u32 wordCount, const u32 * block);
void ApplySamplerStates(DxDeviceContext * context, u32 stage, u32 wordCount, const u32 * block);
void ApplyStageStates(DxDeviceContext * context, u32 stage, u32 wordCount, const u32 * block);
// As if the last block had held this state too: the next one resets it.
void SetRenderStateCached(DxDeviceContext * context, u32 state, u32 value);
void SetStageStateCached(DxDeviceContext * context, u32 stage, u32 state, u32 value);

// The fog of a pass, which follows the scene: no block resets it.
void DxSetFogColor(DxDeviceContext * context, u32 argb);

void DxStatesReset(DxDeviceContext * context);     // after the device was made or reset
void ShaderPlainState(DxDeviceContext * context);  // one texture times the vertex colour, blended by alpha

// Collects the states of a stage or pass that differ from their defaults, and writes them as a block.
struct DxBlockWriter {
    EDxStateKind kind;
    u32 stage = 0;
    DxStateBank banks[2] = {};

    void Set(u32 state, u32 value) {
        if (value == DxStateDefault(kind, stage, state)) return;
        banks[state / 32].changed |= 1u << (state % 32);
        banks[state / 32].values[state % 32] = value;
    }
    void Write(TArray<u32> * words) const;
};
