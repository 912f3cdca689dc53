// dx9shaderwriter.h - writes one vertex program. Only for dx9shadergen.cpp and dx9shadertex.cpp.
//
// Registers are encoded with the type in the top bits and the number in the low ones. Literals first get constant
// registers from LITERAL_FIRST on. AssignLiteralRegisters later packs them into the registers after the scene
// constants. Shared values, such as the world position, are computed on first use and keep their register to the end.
#pragma once
#include "engine/gr/dx9/dx9fvf.h"
#include "engine/gr/dx9/dx9shadergen.h"
#include "host/device/shader.h"

const u32 REG_NONE = 0xFFFFFFFF;
const u32 LITERAL_FIRST = 512;
const u32 REGISTER_NUMBER_MASK = 0x7FF;                           // in an operand token
const u32 VECTOR_ROWS = 1, MATRIX_ROWS = 3, PROJECTION_ROWS = 4;  // a constant has a register per row

constexpr u32 Reg(ShaderRegisterFile type, u32 number) { return type << 28 | number; }
const u32 REG_POSITION_OUT = Reg(SHADER_RASTER_OUT, 0);
const u32 REG_FOG_OUT = Reg(SHADER_RASTER_OUT, 1);
const u32 REG_ADDRESS = Reg(SHADER_ADDRESS, 0);

enum EVsInput : u32 {
    VS_INPUT_POSITION = Reg(SHADER_INPUT, 0),
    VS_INPUT_GROUP = Reg(SHADER_INPUT, 1),
    VS_INPUT_NORMAL = Reg(SHADER_INPUT, 2),
    VS_INPUT_TANGENT = Reg(SHADER_INPUT, 3),
    VS_INPUT_BITANGENT = Reg(SHADER_INPUT, 4),
    VS_INPUT_DIFFUSE = Reg(SHADER_INPUT, 5),
    VS_INPUT_TEX = Reg(SHADER_INPUT, 7),
};

enum EVsMask : u32 {
    MASK_X = 1,
    MASK_Y = 2,
    MASK_XY = 3,
    MASK_Z = 4,
    MASK_XYZ = 7,
    MASK_W = 8,
    MASK_ZW = 12,
    MASK_XYZW = 15
};
enum EVsSwizzle : u32 {
    SWZ_X = 0x00,
    SWZ_WYZX = 0x27,
    SWZ_Y = 0x55,
    SWZ_Z = 0xAA,
    SWZ_XYZW = 0xE4,
    SWZ_W = 0xFF
};

constexpr u32 Dest(u32 reg, EVsMask mask = MASK_XYZW) { return SHADER_OPERAND_BIT | reg | mask << 16; }
constexpr u32 Source(u32 reg, EVsSwizzle swizzle = SWZ_XYZW) {
    return SHADER_OPERAND_BIT | reg | swizzle << 16;
}
constexpr u32 Negate(u32 source) { return source | 1u << 24; }

class Dx9shadergen {
public:
    Dx9shadergen(TArray<u32> * tokens, TArray<DxConstantRegister> * constants, u32 keyWord, u32 format,
                 u32 boneLimit);
    bool Generate(u32 coordCount, const u32 * coordWords);

private:
    // Registers and instructions
    u32 GetConstReg(u32 constant, u32 rowCount);
    u32 GetLiteralReg(f32 value);
    u32 AllocTemp();
    void FreeTemp(u32 reg);
    void Emit(ShaderOp op, u32 dest, u32 a);
    void Emit(ShaderOp op, u32 dest, u32 a, u32 b);
    void Emit(ShaderOp op, u32 dest, u32 a, u32 b, u32 c);
    void EmitSource(u32 token);
    void AssignLiteralRegisters();

    // Parts of the program, in order
    void DeclareInputs();
    void DeclareInput(u32 input, u32 usage, u32 usageIndex = 0);
    void LoadBoneAddress();
    void LoadTangentFrame();
    u32 LoadTangentFrameVector(u32 formatBit, u32 input);
    void WritePosition(bool keepsClipPosition);
    void WriteColors();
    void WriteLitColors(u32 features);
    void AddDirLight(u32 lightIndex, u32 features, u32 sum);
    void AddOmniLight(u32 lightIndex, u32 features, u32 sum);
    void ClampOrFadeLight(u32 intensity, u32 features);
    void WriteDualColors(u32 features, u32 sum, u32 otherLightsSum);
    void WriteLightSum(u32 colorOut, u32 sum, u32 features);
    void WriteFog();
    void WriteDistanceFog(u32 dest);
    void WriteHeightFog();

    // Vectors (dx9shadertex.cpp)
    u32 GetVectorReg(EVsVector vector, EVsSpace space);
    u32 ReportUnhandledVector(EVsVector vector, EVsSpace space);
    u32 ComputeEyeVector(EVsSpace space);
    u32 ComputeHalfAngleVector(EVsSpace space);
    u32 ComputeToLightVector(EVsSpace space);
    u32 ComputeNormal(EVsSpace space);
    u32 ComputePosition(EVsSpace space);
    u32 ComputeDepth(EVsSpace space);
    u32 GetWorldMatrixReg();
    void EmitToObjectSpace(u32 dest, u32 worldVector);
    void EmitToTangentSpace(u32 vector);
    void EmitNormalize(u32 reg);
    u32 GetFacingReg();
    u32 GetViewDepthReg();
    static u32 (Dx9shadergen::* const COMPUTE[])(EVsSpace space);  // by EVsVector, from VS_VECTOR_EYE on

    // Texture coordinates (dx9shadertex.cpp)
    struct Coords;
    void VsTexCoords(u32 count, const u32 * words);
    void WriteCoords(u32 stage, u32 texWord, u32 dest, bool toColor);
    void EmitReflection(Coords * coords, EVsSpace space);
    void MapToUnitSquare(Coords * coords);
    void EmitTexTransform(Coords * coords, u32 stage, u32 texWord);

    // Replaces vectors that the vertex does not have by 0.
    u32 RegOrZero(u32 reg) { return reg == REG_NONE ? GetLiteralReg(0) : reg; }
    bool HasNormal() const { return m_format & (D3DFVF_NORMAL | D3DFVF_TANGENT_FRAME); }

    TArray<u32> * m_tokens;
    TArray<DxConstantRegister> * m_constants;
    const u32 m_keyWord;
    const u32 m_format;
    const u32 m_boneLimit;
    const bool m_skinned;
    bool m_failed = false;
    u32 m_constRegIndex = 0;
    u32 m_tempRegisters = 0;
    u32 m_constRegs[DX_CONSTS];
    TArray<f32> m_literals;
    TArray<u32> m_literalTokenIndices;  // indices of tokens that refer to a literal

    struct {         // registers of shared values; REG_NONE: not computed yet
        u32 normal;  // vectors of the vertex, in object space; REG_NONE: it has none
        u32 tangent;
        u32 bitangent;
        u32 clip;    // clip-space position; only for VS_VECTOR_DEPTH
        u32 facing;  // x: dot product of normal and eye direction
        u32 depth;   // z: depth in view space
        u32 vectors[VS_VECTORS][VS_SPACES];
    } m_temp;
};
