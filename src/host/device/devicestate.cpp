/*
 * Gives a device's states their defaults. DeviceStateReset clears the whole structure, writes the
 * values of three tables over it, and then sets the few values that depend on the stage or the
 * depth buffer. States that none of these steps set, and all shader constants, become zero.
 */
#include "host/device/devicestate.h"
#include <cstring>

namespace {
struct StateDefault {
    u32 state;
    u32 value;
};
}  // namespace

static constexpr StateDefault s_renderDefaults[] = {
    {D3DRS_ZENABLE, 1},
    {D3DRS_FILLMODE, D3DFILL_SOLID},
    {D3DRS_ZWRITEENABLE, 1},
    {D3DRS_SRCBLEND, D3DBLEND_ONE},
    {D3DRS_DESTBLEND, D3DBLEND_ZERO},
    {D3DRS_CULLMODE, D3DCULL_CCW},
    {D3DRS_ZFUNC, D3DCMP_LESSEQUAL},
    {D3DRS_ALPHAFUNC, D3DCMP_ALWAYS},
    {D3DRS_STENCILPASS, D3DSTENCILOP_KEEP},
    {D3DRS_STENCILFUNC, D3DCMP_ALWAYS},
    {D3DRS_STENCILMASK, 0xFFFFFFFF},
    {D3DRS_STENCILWRITEMASK, 0xFFFFFFFF},
    {D3DRS_TEXTUREFACTOR, 0xFFFFFFFF},
    {D3DRS_LOCALVIEWER, 1},
    {D3DRS_MULTISAMPLEANTIALIAS, 1},
    {D3DRS_COLORWRITEENABLE, 15},
};

static constexpr StateDefault s_samplerDefaults[] = {
    {D3DSAMP_ADDRESSU, D3DTADDRESS_WRAP}, {D3DSAMP_ADDRESSV, D3DTADDRESS_WRAP},
    {D3DSAMP_MAGFILTER, D3DTEXF_POINT},   {D3DSAMP_MINFILTER, D3DTEXF_POINT},
    {D3DSAMP_MIPFILTER, D3DTEXF_NONE},    {D3DSAMP_MAXANISOTROPY, 1},
};

static constexpr StateDefault s_stageDefaults[] = {
    {D3DTSS_COLOROP, D3DTOP_DISABLE}, {D3DTSS_COLORARG1, D3DTA_TEXTURE}, {D3DTSS_COLORARG2, D3DTA_CURRENT},
    {D3DTSS_ALPHAOP, D3DTOP_DISABLE}, {D3DTSS_ALPHAARG1, D3DTA_TEXTURE}, {D3DTSS_ALPHAARG2, D3DTA_CURRENT},
};

void DeviceStateReset(DeviceState * state, bool hasDepthBuffer) {
    // The memset below clears the viewport too, so it is kept aside and put back.
    const D3DVIEWPORT9 viewport = state->viewport;
    std::memset(state, 0, sizeof *state);
    state->viewport = viewport;
    for (const StateDefault & item : s_renderDefaults) state->renderStates[item.state] = item.value;
    // Replaces the 1 from the table, so this has to follow the loop.
    state->renderStates[D3DRS_ZENABLE] = hasDepthBuffer;
    for (auto & sampler : state->samplerStates) {
        for (const StateDefault & item : s_samplerDefaults) sampler[item.state] = item.value;
    }
    for (u32 stage = 0; stage < DEVICE_STAGES; ++stage) {
        for (const StateDefault & item : s_stageDefaults) state->stageStates[stage][item.state] = item.value;
        // The default is the stage's own number, which a shared table cannot hold: stage 3 gets 3.
        state->stageStates[stage][D3DTSS_TEXCOORDINDEX] = stage;
    }
    // The table disables every stage, so stage 0 is enabled after the loop.
    state->stageStates[0][D3DTSS_COLOROP] = D3DTOP_MODULATE;
    state->stageStates[0][D3DTSS_ALPHAOP] = D3DTOP_SELECTARG1;
}
