// glsl.h - programs for OpenGL, written from what the device model knows.
//
// A drawing needs a vertex part and a pixel part. The vertex part comes from a vertex program, or
// passes on vertices that are placed already. The pixel part comes from a pixel program, or from the
// texture stages. Any vertex part links with any pixel part: all hand over the same values.
//
// Both parts bridge the conventions. Pixel centres lie on whole coordinates, rows run from the top
// and depth from 0 to w, so the vertex part shifts by half a pixel, turns y over and stretches z.
// Every program computes the position by the same expression: later passes test for equal depth.
#pragma once
#include "host/device/devicestate.h"
#include "host/device/shader.h"
#include <string>

// Where a vertex's elements arrive, in every program.
enum : u32 {
    GLSL_POSITION = 0,
    GLSL_BLENDINDICES = 1,
    GLSL_NORMAL = 2,
    GLSL_TANGENT = 3,
    GLSL_BINORMAL = 4,
    GLSL_COLOR = 5,     // and 6
    GLSL_TEXCOORD = 7,  // to 14
    GLSL_ATTRIBUTES = 15,
    GLSL_NOWHERE = ~0u,
};
u32 GlslAttribute(u32 usage, u32 usageIndex);

struct GlslStage {  // one texture stage; all 0 behind the last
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

struct GlslPixelKey {  // everything that decides on the pixel part's text
    u64 program;       // the pixel program's number; 0: the stages
    u8 alphaFunc;      // D3DCMP_...
    bool fog;
    u8 unused[6];
    GlslStage stages[DEVICE_STAGES];
    bool operator==(const GlslPixelKey &) const = default;
};

// Fills the stages' part of the key from the device's states. Cubes: bits of samplers.
void GlslStagesFrom(const u32 (*states)[D3DTSS_COUNT], u32 cubes, GlslStage * stages);
// Only how they read their textures: version 1 of pixel programs leaves that to the stages.
void GlslReadsFrom(const u32 (*states)[D3DTSS_COUNT], u32 cubes, GlslStage * stages);

enum class GlslPlaced : u8 {
    Clip,
    Screen
};  // how vertices without a program are placed

std::string GlslVertex(const ShaderProgram & program);
std::string GlslVertexPlaced(GlslPlaced placed, bool hasColor);
std::string GlslPixel(const GlslPixelKey & key, const ShaderProgram * program);
u32 GlslVertexConstants(const ShaderProgram & program);  // registers that it may read

// Puts a vertex program's definitions among the device's values. The constants, for programs that read
// registers by a computed number; the counts always, since a driver that knows a loop's turns writes them
// all out and may take minutes for it.
void GlslDefine(const ShaderProgram & program, f32 (*constants)[4]);
void GlslDefine(const ShaderProgram & program, i32 (*counts)[4]);
