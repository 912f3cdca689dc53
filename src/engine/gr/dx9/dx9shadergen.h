// dx9shadergen.h - generator of vertex programs.
//
// Materials with texture stages have no vertex program of their own. The shader cache generates one from the vertex
// format, the number of lights, the type of haze, the colours that the pass needs, and one coordinate word per stage.
// The result is a vs_1_1 program, and the list of scene constants that it reads, so that draws only load those.
//
// The generator does not access the device: the result only depends on the parameters. dx9shadergen.cpp writes
// position, lights and fog, dx9shadertex.cpp the texture coordinates.
#pragma once
#include "base/rtl/array.h"

// Scene constants (names: ShaderConstantIndex). Material constants have the indices from DX_CONSTS on.
enum EDxConstant : u32 {
    DX_CONST_PROJECTION,
    DX_CONST_VIEW,
    DX_CONST_VIEW_PROJ,
    DX_CONST_WORLD,
    DX_CONST_WORLD_VIEW,
    DX_CONST_WORLD_VIEW_PROJ,
    DX_CONST_LIGHT_AMBIENT,
    DX_CONST_LIGHT_DIR_DIFFUSE,  // this and the next four are arrays of eight
    DX_CONST_LIGHT_DIR_DIR = DX_CONST_LIGHT_DIR_DIFFUSE + 8,
    DX_CONST_LIGHT_PT_DIFFUSE = DX_CONST_LIGHT_DIR_DIR + 8,  // w: range
    DX_CONST_LIGHT_PT_POS = DX_CONST_LIGHT_PT_DIFFUSE + 8,   // w: range / 32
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

const u32 SHADER_MAX_VS_CONST = 53;  // number of registers before the bones
const u32 SHADER_MAX_STAGES = 7;     // maximum of samplers and of coordinate words per pass

// Registers from which a program reads a constant.
struct DxConstantRegister {
    u32 index;      // EDxConstant, or DX_CONSTS + index of a material constant
    u32 registers;  // count << 16 | first register

    u32 FirstRegister() const { return registers & 0xFFFF; }
    u32 RegisterCount() const { return registers >> 16; }
};

// Key word: number of lights, haze and features.
enum EVsHaze : u32 {
    VS_HAZE_DISTANCE,
    VS_HAZE_HEIGHT,
    VS_HAZE_NONE
};
enum EVsFeature : u32 {
    VS_FEATURE_COLOR = 0x1,          // writes the lit colour to oD0
    VS_FEATURE_DUAL_LIGHTING = 0x2,  // writes all lights but the first directional one to oD1
    VS_FEATURE_FACING = 0x4,         // lights fade where the surface turns away from the eye
    VS_FEATURE_WRAPPED = 0x8,        // half Lambert: directional lights wrap around objects
    VS_FEATURE_HALF_COLOR = 0x10,    // halves the colour, for a stage that doubles it again
};
constexpr u32 VsKeyWord(u32 dirLights, u32 omniLights, u32 haze, u32 features) {
    return dirLights | omniLights << 3 | haze << 6 | features << 8;
}
constexpr u32 VsKeyDirLights(u32 keyWord) { return keyWord & 7; }
constexpr u32 VsKeyOmniLights(u32 keyWord) { return keyWord >> 3 & 7; }
constexpr u32 VsKeyHaze(u32 keyWord) { return keyWord >> 6 & 3; }
constexpr u32 VsKeyFeatures(u32 keyWord) { return keyWord >> 8; }

// Coordinate word: a vector in bits 0 to 3, its space in bits 4 to 7, and flags for operations on it.
enum EVsTexWord : u32 {
    VS_TEX_PROJECTED = 0x100,    // writes four components
    VS_TEX_XYZ = 0x200,          // writes three components
    VS_TEX_UNIT_SQUARE = 0x400,  // maps -1..1 to 0..1, with y inverted
    VS_TEX_REFLECT = 0x2000,     // reflects the vector at the normal
    VS_TEX_MATRIX_2D = 0x8000,
    VS_TEX_MATRIX_3D = 0x10000,
    VS_TEX_TO_COLOR = 0x20000,  // writes to the next colour output, mapped from -1..1 to 0..1
    VS_TEX_SWAP_XW = 0x40000,   // with VS_TEX_TO_COLOR
    VS_TEX_NONE = 0xFFFFFFFF,   // the stage has no coordinates
};
enum EVsVector : u32 {
    VS_VECTOR_SET = 0,  // 0 to 7: coordinate sets of the vertex
    VS_VECTOR_EYE = 8,
    VS_VECTOR_HALF_ANGLE,
    VS_VECTOR_TO_LIGHT,
    VS_VECTOR_NORMAL,
    VS_VECTOR_POSITION,
    VS_VECTOR_DEPTH,  // z / w and 1 / w; allows no flags
    VS_VECTORS
};
enum EVsSpace : u32 {
    VS_SPACE_OBJECT,
    VS_SPACE_TANGENT,
    VS_SPACE_VIEW,
    VS_SPACE_WORLD,
    VS_SPACES
};

// Whether VsGenerate supports these coordinate words. Required for words from files.
bool VsTexWordsAreValid(u32 count, const u32 * words);

// Writes the program to `tokens`, and the constants that it reads to `constants`. format: see dx9fvf.h. boneLimit:
// how many group matrices fit into the device's registers. False: too many constants or registers; try again with
// fewer lights.
bool VsGenerate(TArray<u32> * tokens, TArray<DxConstantRegister> * constants, u32 keyWord, u32 format,
                u32 coordCount, const u32 * coordWords, u32 boneLimit);
