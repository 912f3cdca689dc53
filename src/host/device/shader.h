// shader.h - decodes vertex and pixel shaders in the token format of the device model.
//
// A shader is a stream of 32-bit tokens: version, instructions with operands, end. Streams come from downloaded
// files, so ShaderDecode trusts nothing: it reads at most the given number of words, and rejects unknown
// instructions, invalid registers, writes to read-only registers, unbalanced blocks and subroutines, and shaders that
// are too long or run too long. Its result can be translated without further checks.
//
// Supported versions: vs_1_1, vs_2_0, ps_1_1 to ps_1_4 and ps_2_0.
#pragma once
#include "host/types.h"
#include <vector>

enum ShaderOp : u16 {
    SHADER_NOP = 0,
    SHADER_MOV = 1,
    SHADER_ADD = 2,
    SHADER_SUB = 3,
    SHADER_MAD = 4,
    SHADER_MUL = 5,
    SHADER_RCP = 6,
    SHADER_RSQ = 7,
    SHADER_DP3 = 8,
    SHADER_DP4 = 9,
    SHADER_MIN = 10,
    SHADER_MAX = 11,
    SHADER_SLT = 12,
    SHADER_SGE = 13,
    SHADER_EXP = 14,
    SHADER_LOG = 15,
    SHADER_LIT = 16,
    SHADER_DST = 17,
    SHADER_LRP = 18,
    SHADER_FRC = 19,
    SHADER_M4X4 = 20,
    SHADER_M4X3 = 21,
    SHADER_M3X4 = 22,
    SHADER_M3X3 = 23,
    SHADER_M3X2 = 24,
    SHADER_CALL = 25,
    SHADER_CALLNZ = 26,
    SHADER_LOOP = 27,
    SHADER_RET = 28,
    SHADER_ENDLOOP = 29,
    SHADER_LABEL = 30,
    SHADER_DCL = 31,
    SHADER_POW = 32,
    SHADER_CRS = 33,
    SHADER_SGN = 34,
    SHADER_ABS = 35,
    SHADER_NRM = 36,
    SHADER_SINCOS = 37,
    SHADER_REP = 38,
    SHADER_ENDREP = 39,
    SHADER_IF = 40,
    SHADER_ELSE = 42,
    SHADER_ENDIF = 43,
    SHADER_MOVA = 46,
    SHADER_DEFB = 47,
    SHADER_DEFI = 48,
    SHADER_TEXCOORD_READ = 64,
    SHADER_TEXKILL = 65,
    SHADER_TEXLD = 66,
    SHADER_TEXBEM = 67,
    SHADER_TEXBEML = 68,
    SHADER_TEXREG2AR = 69,
    SHADER_TEXREG2GB = 70,
    SHADER_TEXM3X2PAD = 71,
    SHADER_TEXM3X2TEX = 72,
    SHADER_TEXM3X3PAD = 73,
    SHADER_TEXM3X3TEX = 74,
    SHADER_TEXM3X3SPEC = 76,
    SHADER_TEXM3X3VSPEC = 77,
    SHADER_EXPP = 78,
    SHADER_LOGP = 79,
    SHADER_CND = 80,
    SHADER_DEF = 81,
    SHADER_TEXREG2RGB = 82,
    SHADER_TEXDP3TEX = 83,
    SHADER_TEXM3X2DEPTH = 84,
    SHADER_TEXDP3 = 85,
    SHADER_TEXM3X3 = 86,
    SHADER_TEXDEPTH = 87,
    SHADER_CMP = 88,
    SHADER_BEM = 89,
    SHADER_DP2ADD = 90,
    SHADER_PHASE = 0xFFFD,
    SHADER_COMMENT = 0xFFFE,  // bits 16 to 30: length in words
    SHADER_END = 0xFFFF,
};

enum ShaderRegisterFile : u8 {
    SHADER_TEMP = 0,
    SHADER_INPUT = 1,
    SHADER_CONST = 2,
    SHADER_ADDRESS = 3,  // address register in vertex shaders; texture coordinates in pixel shaders
    SHADER_TEXCOORD = 3,
    SHADER_RASTER_OUT = 4,  // position 0, fog 1, point size 2
    SHADER_COLOR_OUT = 5,
    SHADER_TEXCOORD_OUT = 6,
    SHADER_CONST_INT = 7,  // loop parameters: iterations, first value and step of the counter
    SHADER_PIXEL_OUT = 8,  // output colours of a pixel shader
    SHADER_DEPTH_OUT = 9,
    SHADER_SAMPLER = 10,
    SHADER_CONST_BOOL = 14,
    SHADER_LOOP_COUNTER = 15,  // counter of the current loop
    SHADER_SUBROUTINE = 18,
    SHADER_REGISTER_FILE_COUNT = 19,
};

enum : u32 {
    SHADER_RASTER_POSITION = 0,
    SHADER_RASTER_FOG = 1,
    SHADER_RASTER_POINTSIZE = 2
};

enum ShaderSamplerKind : u8 {
    SHADER_SAMPLER_2D = 2,
    SHADER_SAMPLER_CUBE = 3,
    SHADER_SAMPLER_VOLUME = 4,  // volume textures do not exist: reads as unbound
};

enum ShaderModifier : u8 {  // modifiers of source operands; version 2 has only the first two
    SHADER_MODIFIER_NONE = 0,
    SHADER_NEGATE = 1,
    SHADER_BIAS = 2,  // x - 0.5
    SHADER_BIAS_NEGATE = 3,
    SHADER_SIGN = 4,  // 2 x - 1
    SHADER_SIGN_NEGATE = 5,
    SHADER_INVERT = 6,  // 1 - x
    SHADER_DOUBLE = 7,
    SHADER_DOUBLE_NEGATE = 8,
    SHADER_DIVIDE_BY_Z = 9,  // x / z
    SHADER_DIVIDE_BY_W = 10,
    SHADER_MODIFIERS = 11,
    SHADER_NOT = 13,  // negates a boolean
};

enum : u32 {
    SHADER_TEXLD_PROJECT = 1,
    SHADER_TEXLD_BIAS = 2
};  // ShaderInstruction::control

// Token layout, for code that generates shaders.
constexpr u32 SHADER_VS_1_1 = 0xFFFE0101;
constexpr u32 SHADER_VS_2_0 = 0xFFFE0200;
constexpr u32 SHADER_PS_1_1 = 0xFFFF0101;
constexpr u32 SHADER_PS_1_2 = 0xFFFF0102;
constexpr u32 SHADER_PS_1_3 = 0xFFFF0103;
constexpr u32 SHADER_PS_1_4 = 0xFFFF0104;
constexpr u32 SHADER_PS_2_0 = 0xFFFF0200;
constexpr u32 SHADER_OPERAND_BIT = 0x80000000;  // set in every operand token
constexpr u32 SHADER_RELATIVE = 0x2000;         // c[a0.x + n]
constexpr u32 SHADER_SATURATE = 0x100000;       // flag of a destination operand
constexpr u32 SHADER_COISSUE = 0x40000000;  // flag of an instruction; executed together with the previous one
constexpr u32 SHADER_MASK_SHIFT = 16;
constexpr u32 SHADER_SCALE_SHIFT = 24;  // destination in version 1: signed exponent of a factor 2^n
constexpr u32 SHADER_SWIZZLE_SHIFT = 16;
constexpr u32 SHADER_MODIFIER_SHIFT = 24;
constexpr u32 SHADER_LENGTH_SHIFT = 24;  // length of an instruction, from version 2 on
constexpr u32 SHADER_SWIZZLE_NONE = 0xE4;
constexpr u32 ShaderRegister(u32 file, u32 number) {
    return SHADER_OPERAND_BIT | (file & 7) << 28 | (file & 0x18) << 8 | number;
}

struct ShaderOperand {
    ShaderRegisterFile file;
    ShaderModifier modifier;  // source operands only
    u8 mask;                  // destination only: x 1, y 2, z 4, w 8
    u8 swizzle;               // source only: two bits per component, x lowest
    u16 number;
    bool relative;
    u8 relativeComponent;  // component of a0, or SHADER_BY_LOOP_COUNTER
};
constexpr u8 SHADER_BY_LOOP_COUNTER = 4;

struct ShaderInstruction {
    ShaderOp op;
    u8 sourceCount;
    bool hasDest;
    bool saturate;
    bool coissued;
    i8 scale;  // the result is multiplied by 2^scale
    u32 control;
    ShaderOperand dest;
    ShaderOperand source[3];
    u32 values[4];  // constant definitions: bits of floats, integers or a boolean
    u8 usage;       // declarations: D3DDECLUSAGE, or ShaderSamplerKind
    u8 usageIndex;
};

constexpr u32 SHADER_MAX_INSTRUCTIONS = 512;
constexpr i32 SHADER_MAX_LOOP_ITERATIONS = 255;  // iterations per loop
// Integer constants, boolean constants and subroutines: so many of each.
constexpr u32 SHADER_FLOW_REGISTERS = 16;

struct ShaderProgram {
    bool isPixelShader;
    u8 major;
    u8 minor;
    u32 wordCount;  // length in the stream
    u32 steps;      // maximum steps of one execution
    std::vector<ShaderInstruction> instructions;
};

bool ShaderDecode(const u32 * tokens, u32 count, ShaderProgram * program);

// Syntax of an instruction, also for the assembler.
struct ShaderOpInfo {
    ShaderOp op;
    const char * name;
    u8 sourceCount;
    bool hasDest;
    u8 versions;  // SHADER_IN_...
};
enum : u8 {
    SHADER_IN_VS1 = 1,
    SHADER_IN_VS2 = 2,
    SHADER_IN_PS1 = 4,  // 1.1 to 1.3
    SHADER_IN_PS14 = 8,
    SHADER_IN_PS2 = 16,
};

// Number of matrix registers, starting at the second operand; 0: no matrix instruction.
u32 ShaderMatrixRows(ShaderOp op);
u8 ShaderVersionBit(u32 version);  // SHADER_IN_...; 0: unknown
const ShaderOpInfo * ShaderOpFindByCode(u32 op, u8 version);
const ShaderOpInfo * ShaderOpFind(const char * name, u8 version);
