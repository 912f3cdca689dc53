// glsl.h - generates GLSL shaders from Direct3D shaders and states.
//
// Each draw needs a vertex shader and a pixel shader. The vertex shader is translated from the caller's, or passes
// through vertices that are already transformed. The pixel shader is translated from the caller's, or computes the
// texture stages. Any vertex shader links with any pixel shader: all have the same interface.
//
// Direct3D has pixel centres at whole coordinates, row 0 at the top and depth from 0 to w. So each vertex shader
// shifts by half a pixel, flips y and scales z. All compute the position by the same expression, because later passes
// test for equal depth.
#pragma once
#include "host/device/devicestate.h"
#include "host/device/shader.h"
#include <string>

// Attribute locations of the vertex elements, in all shaders.
enum : u32 {
    GLSL_POSITION = 0,
    GLSL_BLENDINDICES = 1,
    GLSL_NORMAL = 2,
    GLSL_TANGENT = 3,
    GLSL_BINORMAL = 4,
    GLSL_COLOR = 5,     // two locations: 5 and 6
    GLSL_TEXCOORD = 7,  // eight locations: 7 to 14
    GLSL_ATTRIBUTE_COUNT = 15,
    GLSL_NO_ATTRIBUTE = ~0u,
};
u32 GlslAttributeLocation(u32 usage, u32 usageIndex);

struct GlslStage {  // a texture stage; all 0 after the last one
    u8 colorOp;
    u8 colorArg1;
    u8 colorArg2;
    u8 alphaOp;
    u8 alphaArg1;
    u8 alphaArg2;
    bool projected;
    bool cube;
    bool operator==(const GlslStage &) const = default;
};

struct GlslPixelKey {  // everything that the text of a pixel shader depends on
    u64 shaderId;      // 0: texture stages instead of a pixel shader
    u8 alphaFunc;      // D3DCMP_...
    bool fog;
    u8 padding[6];
    GlslStage stages[DEVICE_STAGES];
    bool operator==(const GlslPixelKey &) const = default;
};

// Fills the key's stages from the device's states. cubeMask: bits of the samplers with a cube map.
void GlslSetStages(const u32 (*states)[D3DTSS_COUNT], u32 cubeMask, GlslStage * stages);
// Fills only projected and cube, which pixel shaders 1.x take from the stages.
void GlslSetStageTextures(const u32 (*states)[D3DTSS_COUNT], u32 cubeMask, GlslStage * stages);

// Coordinates of vertices that are already transformed.
enum class GlslPositionSpace : u8 {
    Clip,
    Screen
};

std::string GlslVertexShader(const ShaderProgram & program);
std::string GlslPassthroughVertexShader(GlslPositionSpace space, bool hasColor);
std::string GlslPixelShader(const GlslPixelKey & key, const ShaderProgram * program);
u32 GlslCountVertexConstants(const ShaderProgram & program);  // registers to upload

// Overwrites the device's constants with those that a vertex shader defines. Floats: only needed for shaders with
// relative addressing. Loop counts: always, because a driver that knows a count unrolls the loop, which can take
// minutes.
void GlslApplyDefinitions(const ShaderProgram & program, f32 (*constants)[4]);
void GlslApplyDefinitions(const ShaderProgram & program, i32 (*counts)[4]);
