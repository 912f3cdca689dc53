// dx9shadergen.h - writes vertex programs.
//
// Materials that are drawn with texture stages bring no vertex program of their own. The shader
// cache asks here for one: for a vertex format, a number of lights, a kind of haze, the colours
// that the pass wants and one texture-coordinate word a stage. The answer is a vs_1_1 program and
// the list of scene constants that it reads, so that a draw loads only those.
//
// Nothing here touches the device: the same key always gives the same words. Two source files:
// dx9shadergen.cpp holds the frame of a program, position, lights and fog; dx9shadertex.cpp the
// texture coordinates.
#pragma once
#include "base/rtl/array.h"

// Scene constants by their place in the table of names (ShaderConstantIndex). Material constants follow.
enum EDxConstant : u32 {
    DX_CONST_PROJECTION,
    DX_CONST_VIEW,
    DX_CONST_VIEW_PROJ,
    DX_CONST_WORLD,
    DX_CONST_WORLD_VIEW,
    DX_CONST_WORLD_VIEW_PROJ,
    DX_CONST_LIGHT_AMBIENT,
    DX_CONST_LIGHT_DIR_DIFFUSE,  // eight, as all that follow by eight
    DX_CONST_LIGHT_DIR_DIR = DX_CONST_LIGHT_DIR_DIFFUSE + 8,
    DX_CONST_LIGHT_PT_DIFFUSE = DX_CONST_LIGHT_DIR_DIR + 8,  // w: the range
    DX_CONST_LIGHT_PT_POS = DX_CONST_LIGHT_PT_DIFFUSE + 8,   // w: the range / 32
    DX_CONST_TEX_TRANS = DX_CONST_LIGHT_PT_POS + 8,
    DX_CONST_CAMERA_POSITION = DX_CONST_TEX_TRANS + 8,
    DX_CONST_MODEL_COLOR,
    DX_CONST_TIME,
    DX_CONST_HAZE_COLOR,
    DX_CONST_HAZE_HEIGHT,
    DX_CONST_HAZE_PARAMS,
    DX_CONST_BONES,
    DX_CONSTS
};

const u32 SHADER_MAX_VS_CONST = 53;  // the registers before the bones
const u32 SHADER_MAX_STAGES = 7;     // samplers and coordinate words of a pass

// Where a program reads one constant.
struct DxConstantRegister {
    u32 index;      // EDxConstant, or DX_CONSTS + the number of a material constant
    u32 registers;  // count in the high half, the first register in the low half

    u32 First() const { return registers & 0xFFFF; }
    u32 Count() const { return registers >> 16; }
};

// The key word: what a draw and its pass want of the program.
enum EVsHaze : u32 {
    VS_HAZE_DISTANCE,
    VS_HAZE_HEIGHT,
    VS_HAZE_NONE
};
enum EVsFeature : u32 {
    VS_FEATURE_COLOR = 0x1,          // the lit colour in oD0
    VS_FEATURE_DUAL_LIGHTING = 0x2,  // all but the first directional light in oD1
    VS_FEATURE_FACING = 0x4,         // lights fade where the surface turns from the eye
    VS_FEATURE_WRAPPED = 0x8,        // directional lights reach around the object
    VS_FEATURE_HALF_COLOR = 0x10,    // room for a stage that doubles
};
constexpr u32 VsKeyWord(u32 dirLights, u32 omniLights, u32 haze, u32 features) {
    return dirLights | omniLights << 3 | haze << 6 | features << 8;
}
constexpr u32 VsKeyDirLights(u32 keyWord) { return keyWord & 7; }
constexpr u32 VsKeyOmniLights(u32 keyWord) { return keyWord >> 3 & 7; }
constexpr u32 VsKeyHaze(u32 keyWord) { return keyWord >> 6 & 3; }
constexpr u32 VsKeyFeatures(u32 keyWord) { return keyWord >> 8; }

// A texture-coordinate word: a vector in bits 0 to 3, its space in bits 4 to 7, and what is done to it.
enum EVsTexWord : u32 {
    VS_TEX_PROJECTED = 0x100,    // four components
    VS_TEX_XYZ = 0x200,          // three components
    VS_TEX_UNIT_SQUARE = 0x400,  // from -1..1 to 0..1, y turned over
    VS_TEX_REFLECT = 0x2000,     // about the normal of the same space
    VS_TEX_MATRIX_2D = 0x8000,
    VS_TEX_MATRIX_3D = 0x10000,
    VS_TEX_TO_COLOR = 0x20000,  // to the next colour output, from -1..1 to 0..1
    VS_TEX_SWAP_XW = 0x40000,   // with VS_TEX_TO_COLOR
    VS_TEX_NONE = 0xFFFFFFFF,   // the stage gets no coordinates
};
enum EVsVector : u32 {
    VS_VECTOR_SET = 0,  // 0 to 7: the vertex's own coordinate sets
    VS_VECTOR_EYE = 8,
    VS_VECTOR_HALF_ANGLE,
    VS_VECTOR_TO_LIGHT,
    VS_VECTOR_NORMAL,
    VS_VECTOR_POSITION,
    VS_VECTOR_DEPTH,  // z / w and 1 / w; the word has no other bit
    VS_VECTORS
};
enum EVsSpace : u32 {
    VS_SPACE_OBJECT,
    VS_SPACE_TANGENT,
    VS_SPACE_VIEW,
    VS_SPACE_WORLD,
    VS_SPACES
};

// Whether VsGenerate has a meaning for these words; those of files are asked about before they are used.
bool VsTexWordsAreValid(u32 count, const u32 * words);

// Replaces `tokens` by the program and `constants` by what it reads. `format` is the device's (dx9fvf.h);
// `boneLimit` how many group matrices the device holds. False when the constants do not fit: the
// caller asks for fewer lights then.
bool VsGenerate(TArray<u32> * tokens, TArray<DxConstantRegister> * constants, u32 keyWord, u32 format,
                u32 coordCount, const u32 * coordWords, u32 boneLimit);
