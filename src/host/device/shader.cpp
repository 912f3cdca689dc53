/*
 * Turns the token stream of a Direct3D 9 shader into a ShaderProgram, and fails on streams that do
 * not pass its checks. ShaderDecode clears the program and runs a Decoder, which reads the version
 * first, because the version selects the permitted instructions and the register limits. For each
 * instruction, the table tells which operands follow, and every operand is checked as it is read.
 * Rules that involve several operands are checked after that, and ShaderFlowIsValid judges the
 * complete list at the end.
 */
#include "host/device/shader.h"
#include "host/device/shaderflow.h"
#include <array>
#include <cstring>
#include <initializer_list>

// Sets of versions for the last column of the table. PS1 stands for versions 1.1 to 1.3 together,
// because they share one bit.
constexpr u8 VS = SHADER_IN_VS1 | SHADER_IN_VS2;
constexpr u8 VS2 = SHADER_IN_VS2;
constexpr u8 PS1 = SHADER_IN_PS1;
constexpr u8 PS14 = SHADER_IN_PS14;
constexpr u8 PS2 = SHADER_IN_PS2;
constexpr u8 V2 = SHADER_IN_VS2 | PS2;
constexpr u8 VS_PS2 = VS | PS2;
constexpr u8 ALL = VS_PS2 | PS1 | PS14;

// Columns: code, name, number of sources, whether a destination token comes first, and versions. A
// code can have several rows if their versions do not overlap: SHADER_TEXLD takes two sources in
// ps_2_0, one in ps_1_4 and none before. Instructions with operands of a special form, such as dcl
// and def, have 0 sources here and are read by their own functions.
static constexpr ShaderOpInfo s_ops[] = {
    {SHADER_NOP, "nop", 0, false, ALL},
    {SHADER_MOV, "mov", 1, true, ALL},
    {SHADER_ADD, "add", 2, true, ALL},
    {SHADER_SUB, "sub", 2, true, ALL},
    {SHADER_MAD, "mad", 3, true, ALL},
    {SHADER_MUL, "mul", 2, true, ALL},
    {SHADER_RCP, "rcp", 1, true, VS_PS2},
    {SHADER_RSQ, "rsq", 1, true, VS_PS2},
    {SHADER_DP3, "dp3", 2, true, ALL},
    {SHADER_DP4, "dp4", 2, true, ALL},
    {SHADER_MIN, "min", 2, true, VS_PS2},
    {SHADER_MAX, "max", 2, true, VS_PS2},
    {SHADER_SLT, "slt", 2, true, VS},
    {SHADER_SGE, "sge", 2, true, VS},
    {SHADER_EXP, "exp", 1, true, VS_PS2},
    {SHADER_LOG, "log", 1, true, VS_PS2},
    {SHADER_LIT, "lit", 1, true, VS},
    {SHADER_DST, "dst", 2, true, VS},
    {SHADER_LRP, "lrp", 3, true, V2 | PS1 | PS14},
    {SHADER_FRC, "frc", 1, true, VS_PS2},
    {SHADER_M4X4, "m4x4", 2, true, VS_PS2},
    {SHADER_M4X3, "m4x3", 2, true, VS_PS2},
    {SHADER_M3X4, "m3x4", 2, true, VS_PS2},
    {SHADER_M3X3, "m3x3", 2, true, VS_PS2},
    {SHADER_M3X2, "m3x2", 2, true, VS_PS2},
    {SHADER_DCL, "dcl", 0, true, VS_PS2},
    {SHADER_POW, "pow", 2, true, V2},
    {SHADER_CRS, "crs", 2, true, V2},
    {SHADER_SGN, "sgn", 3, true, VS2},
    {SHADER_ABS, "abs", 1, true, V2},
    {SHADER_NRM, "nrm", 1, true, V2},
    {SHADER_SINCOS, "sincos", 3, true, V2},
    {SHADER_MOVA, "mova", 1, true, VS2},
    {SHADER_IF, "if", 1, false, VS2},
    {SHADER_ELSE, "else", 0, false, VS2},
    {SHADER_ENDIF, "endif", 0, false, VS2},
    {SHADER_REP, "rep", 1, false, VS2},
    {SHADER_ENDREP, "endrep", 0, false, VS2},
    {SHADER_LOOP, "loop", 2, false, VS2},
    {SHADER_ENDLOOP, "endloop", 0, false, VS2},
    {SHADER_CALL, "call", 1, false, VS2},
    {SHADER_CALLNZ, "callnz", 2, false, VS2},
    {SHADER_RET, "ret", 0, false, VS2},
    {SHADER_LABEL, "label", 1, false, VS2},
    {SHADER_EXPP, "expp", 1, true, VS},
    {SHADER_LOGP, "logp", 1, true, VS},
    {SHADER_DEF, "def", 0, true, ALL},
    {SHADER_DEFI, "defi", 0, true, V2},
    {SHADER_DEFB, "defb", 0, true, V2},
    {SHADER_CMP, "cmp", 3, true, PS1 | PS14 | PS2},
    {SHADER_DP2ADD, "dp2add", 3, true, PS2},
    {SHADER_TEXKILL, "texkill", 0, true, PS1 | PS14 | PS2},
    {SHADER_TEXLD, "texld", 2, true, PS2},
    {SHADER_TEXLD, "texld", 1, true, PS14},
    {SHADER_TEXLD, "tex", 0, true, PS1},
    {SHADER_TEXCOORD_READ, "texcrd", 1, true, PS14},
    {SHADER_TEXCOORD_READ, "texcoord", 0, true, PS1},
    {SHADER_CND, "cnd", 3, true, PS1 | PS14},
    {SHADER_BEM, "bem", 2, true, PS14},
    {SHADER_PHASE, "phase", 0, false, PS14},
    {SHADER_TEXBEM, "texbem", 1, true, PS1},
    {SHADER_TEXBEML, "texbeml", 1, true, PS1},
    {SHADER_TEXREG2AR, "texreg2ar", 1, true, PS1},
    {SHADER_TEXREG2GB, "texreg2gb", 1, true, PS1},
    {SHADER_TEXREG2RGB, "texreg2rgb", 1, true, PS1},
    {SHADER_TEXDP3TEX, "texdp3tex", 1, true, PS1},
    {SHADER_TEXDP3, "texdp3", 1, true, PS1},
    {SHADER_TEXM3X2PAD, "texm3x2pad", 1, true, PS1},
    {SHADER_TEXM3X2TEX, "texm3x2tex", 1, true, PS1},
    {SHADER_TEXM3X2DEPTH, "texm3x2depth", 1, true, PS1},
    {SHADER_TEXDEPTH, "texdepth", 0, true, PS14},
    {SHADER_TEXM3X3PAD, "texm3x3pad", 1, true, PS1},
    {SHADER_TEXM3X3TEX, "texm3x3tex", 1, true, PS1},
    {SHADER_TEXM3X3SPEC, "texm3x3spec", 2, true, PS1},
    {SHADER_TEXM3X3VSPEC, "texm3x3vspec", 1, true, PS1},
    {SHADER_TEXM3X3, "texm3x3", 1, true, PS1},
};

// Both lookups return the first row that matches, so rows with the same code or name must differ
// in their versions. A versionBit of 0 finds nothing. The result points into the static table and
// stays valid.
const ShaderOpInfo * ShaderOpFindByCode(u32 op, u8 versionBit) {
    for (const ShaderOpInfo & info : s_ops) {
        if (info.op == op && (info.versions & versionBit)) return &info;
    }
    return nullptr;
}

const ShaderOpInfo * ShaderOpFind(const char * name, u8 versionBit) {
    for (const ShaderOpInfo & info : s_ops) {
        if ((info.versions & versionBit) && !std::strcmp(info.name, name)) return &info;
    }
    return nullptr;
}

// Returns 0 for a version that is not supported, which makes DecodeVersion fail.
u8 ShaderVersionBit(u32 version) {
    switch (version) {
    case SHADER_VS_1_1: return SHADER_IN_VS1;
    case SHADER_VS_2_0: return SHADER_IN_VS2;
    case SHADER_PS_1_1:
    case SHADER_PS_1_2:
    case SHADER_PS_1_3: return SHADER_IN_PS1;
    case SHADER_PS_1_4: return SHADER_IN_PS14;
    case SHADER_PS_2_0: return SHADER_IN_PS2;
    default: return 0;
    }
}

// A matrix instruction names only the first register of its matrix; the rows are in consecutive
// registers. The last digit of the name is the number of rows, so m3x4 reads 4. Other instructions
// return 0.
u32 ShaderMatrixRows(ShaderOp op) {
    switch (op) {
    case SHADER_M4X4:
    case SHADER_M3X4: return 4;
    case SHADER_M4X3:
    case SHADER_M3X3: return 3;
    case SHADER_M3X2: return 2;
    default: return 0;
    }
}

constexpr u32 OPCODE_MASK = 0xFFFF, REGISTER_NUMBER_MASK = 0x7FF, COMMENT_WORDS_MASK = 0x7FFF;
constexpr u32 SHADER_DEPTH_TEMP = 5;  // the only temporary register that ps_1_4 can use as depth

// Number of readable and writable registers in each file, in the order of ShaderRegisterFile.
struct FileLimits {
    // A register number is valid if it is less than the entry of its file, so 0 closes the file.
    // Ordinary sources are checked against `read`.
    u16 read[SHADER_REGISTER_FILE_COUNT];
    // Ordinary destinations are checked against `write`. Declarations, definitions and texkill use
    // other limits, as they name registers that instructions cannot write.
    u16 write[SHADER_REGISTER_FILE_COUNT];
};
// The address register has 1 in the second row but 0 in the first: instructions can write it, but
// can read it only through relative addressing. Files after the listed values get 0 as well.
static constexpr FileLimits s_vertexLimits = {
    {32, 16, 256, 0, 0, 0, 0, 0, 0, 0, 0},
    {32, 0, 0, 1, 3, 2, 8, 0, 0, 0, 0},
};
static constexpr FileLimits s_pixelLimits = {
    {32, 2, 32, 8, 0, 0, 0, 0, 0, 0, 16},
    {32, 0, 0, 0, 0, 0, 0, 0, 4, 1, 0},
};
static constexpr FileLimits s_pixel1Limits = {
    // texture registers contain coordinates first, then the sampled colours
    {2, 2, 8, 4, 0, 0, 0, 0, 0, 0, 0},
    {2, 0, 0, 4, 0, 0, 0, 0, 0, 0, 0},
};
static constexpr FileLimits s_pixel14Limits = {
    {6, 2, 8, 6, 0, 0, 0, 0, 0, 0, 0},
    {6, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0},
};

// Registers for definitions, flow control and calls only.
static constexpr auto s_flowLimits = [] {
    // These files are 0 in the tables above, so that ordinary instructions cannot name them.
    std::array<u16, SHADER_REGISTER_FILE_COUNT> limits = {};
    limits[SHADER_CONST_INT] = limits[SHADER_CONST_BOOL] = limits[SHADER_SUBROUTINE] = SHADER_FLOW_REGISTERS;
    limits[SHADER_LOOP_COUNTER] = 1;
    return limits;
}();

// The default also covers version bit 0, but DecodeVersion fails in that case before the limits
// are used.
static const FileLimits * GetLimits(u8 versionBit) {
    switch (versionBit) {
    case SHADER_IN_PS1: return &s_pixel1Limits;
    case SHADER_IN_PS14: return &s_pixel14Limits;
    case SHADER_IN_PS2: return &s_pixelLimits;
    default: return &s_vertexLimits;
    }
}

namespace {

// Reads one shader from start to end. The position and the declared samplers are not reset, so
// each shader needs a new Decoder. The tokens are not copied and must exist until Decode returns.
class Decoder {
public:
    Decoder(const u32 * tokens, u32 count, ShaderProgram * program)
        : m_tokens(tokens), m_count(count), m_program(program) {}

    // Returns false at the first error, and the program then holds what was decoded so far. The
    // stream has to contain the end token: running out of tokens is an error.
    bool Decode() {
        if (!DecodeVersion()) return false;
        for (;;) {
            u32 token;
            if (!ReadToken(&token)) return false;
            const u32 op = token & OPCODE_MASK;
            if (op == SHADER_END) break;
            if (op == SHADER_COMMENT ? !SkipWords(token >> 16 & COMMENT_WORDS_MASK)
                                     : !DecodeInstruction(token))
                return false;
        }
        // Counts the version, the comments and the end token too. The count passed in is only an
        // upper limit, and DeviceShaderOf copies exactly this many words.
        m_program->wordCount = m_position;
        // Runs last because it needs the complete list of instructions; it also receives the
        // program's `steps` to fill.
        return ShaderFlowIsValid(*m_program, &m_program->steps);
    }

private:
    bool ReadToken(u32 * token) {
        if (m_position >= m_count) return false;
        *token = m_tokens[m_position++];
        return true;
    }
    bool SkipWords(u32 words) {
        // The position never exceeds the count, so the subtraction cannot wrap, whereas adding
        // `words` to the position could.
        if (words > m_count - m_position) return false;
        m_position += words;
        return true;
    }

    bool DecodeVersion() {
        u32 version;
        if (!ReadToken(&version)) return false;
        m_versionBit = ShaderVersionBit(version);
        // The upper half of the version token tells the type, and the lower half the number:
        // 0xFFFF0200 is a pixel shader with major 2 and minor 0.
        m_program->isPixelShader = version >> 16 == 0xFFFF;
        m_program->major = version >> 8 & 0xFF;
        m_program->minor = version & 0xFF;
        m_limits = GetLimits(m_versionBit);
        return m_versionBit;
    }

    bool DecodeInstruction(u32 token) {
        const ShaderOpInfo * info = ShaderOpFindByCode(token & OPCODE_MASK, m_versionBit);
        // The position is already after the instruction token, so lengths measured from here count
        // only the operands.
        const u32 start = m_position;
        // Declarations and definitions count towards the maximum as well, since they are stored as
        // instructions.
        if (!info || m_program->instructions.size() == SHADER_MAX_INSTRUCTIONS) return false;
        ShaderInstruction instruction = {};
        instruction.op = info->op;
        instruction.sourceCount = info->sourceCount;
        instruction.hasDest = info->hasDest;
        instruction.control = token >> 16 & 0xFF;
        // In other versions the bit is ignored.
        instruction.coissued = IsVersion1PixelShader() && (token & SHADER_COISSUE);
        if (!DecodeOperands(&instruction)) return false;
        const u32 length = token >> SHADER_LENGTH_SHIFT & 0xF;
        // Tokens contain a length from version 2 on. It must match the operands that were read: a
        // mad with a destination and three sources has length 4, and each relative source of a
        // vertex shader adds 1.
        if (m_program->major > 1 && length != m_position - start) return false;
        // Flow instructions do not pass through AreOperandsValid, so control bits of vertex
        // shaders are rejected here for all instructions.
        if (!m_program->isPixelShader && instruction.control) return false;
        m_program->instructions.push_back(instruction);
        return true;
    }

    // The files listed for a flow instruction must agree in number with its sourceCount in the
    // table, for example two for loop and callnz.
    bool DecodeOperands(ShaderInstruction * instruction) {
        constexpr u32 VECTOR_WORDS = 4, BOOL_WORDS = 1;
        switch (instruction->op) {
        case SHADER_DCL: return DecodeDeclaration(instruction);
        case SHADER_DEF: return DecodeDefinition(instruction, m_limits->read, SHADER_CONST, VECTOR_WORDS);
        case SHADER_DEFI:
            // The limits of the version are 0 for integer and boolean constants, so these
            // definitions use the flow limits.
            return DecodeDefinition(instruction, s_flowLimits.data(), SHADER_CONST_INT, VECTOR_WORDS);
        case SHADER_DEFB:
            return DecodeDefinition(instruction, s_flowLimits.data(), SHADER_CONST_BOOL, BOOL_WORDS);
        case SHADER_IF: return DecodeFlowOperands(instruction, {SHADER_CONST_BOOL});
        case SHADER_REP: return DecodeFlowOperands(instruction, {SHADER_CONST_INT});
        case SHADER_LOOP: return DecodeFlowOperands(instruction, {SHADER_LOOP_COUNTER, SHADER_CONST_INT});
        case SHADER_CALL:
        case SHADER_LABEL: return DecodeFlowOperands(instruction, {SHADER_SUBROUTINE});
        case SHADER_CALLNZ: return DecodeFlowOperands(instruction, {SHADER_SUBROUTINE, SHADER_CONST_BOOL});
        default: return DecodeRegisterOperands(instruction);
        }
    }

    bool IsVersion1PixelShader() const { return m_versionBit & (SHADER_IN_PS1 | SHADER_IN_PS14); }

    static ShaderRegisterFile GetRegisterFile(u32 token) {
        // The file number is split: bits 28 to 30 are its low three bits, and bits 11 and 12 the
        // next two. Bit 11 alone gives 8. Values up to 31 are possible, so callers compare the
        // file before they use it as an index.
        return static_cast<ShaderRegisterFile>((token >> 28 & 7) | (token >> 8 & 0x18));
    }

    // The caller chooses the limits, because some instructions name registers here that they do
    // not write.
    bool DecodeDest(ShaderInstruction * instruction, const u16 * limits) {
        u32 token;
        if (!ReadToken(&token) || !(token & SHADER_OPERAND_BIT) || (token & SHADER_RELATIVE)) return false;
        ShaderOperand & dest = instruction->dest;
        dest.file = GetRegisterFile(token);
        dest.number = token & REGISTER_NUMBER_MASK;
        dest.mask = token >> SHADER_MASK_SHIFT & 0xF;
        // The flags for partial precision and centroid are ignored.
        instruction->saturate = token & SHADER_SATURATE;
        const u32 scale = token >> SHADER_SCALE_SHIFT & 0xF;
        // 1 to 3 stay positive, and 13 to 15 become -3 to -1. The next line rejects 4 to 12, and
        // any scale outside pixel shaders of version 1.
        instruction->scale = static_cast<i8>(scale < 8 ? scale : scale - 16);  // a signed 4-bit number
        if (scale && (!IsVersion1PixelShader() || (scale > 3 && scale < 13))) return false;
        if (instruction->saturate && !m_program->isPixelShader) return false;
        // An empty mask is an error. The file is compared first, since it is the index into the
        // limits.
        return dest.mask && dest.file < SHADER_REGISTER_FILE_COUNT && dest.number < limits[dest.file];
    }

    bool DecodeSource(ShaderOperand * source) {
        u32 token;
        if (!ReadToken(&token) || !(token & SHADER_OPERAND_BIT)) return false;
        source->file = GetRegisterFile(token);
        source->number = token & REGISTER_NUMBER_MASK;
        source->swizzle = token >> SHADER_SWIZZLE_SHIFT & 0xFF;
        source->modifier = static_cast<ShaderModifier>(token >> SHADER_MODIFIER_SHIFT & 0xF);
        source->relative = token & SHADER_RELATIVE;
        // The modifiers from SHADER_BIAS on exist only in pixel shaders of version 1.
        if (source->modifier >= (IsVersion1PixelShader() ? SHADER_MODIFIERS : SHADER_BIAS)) return false;
        // This may read another token, so it must happen before the next operand is read.
        if (source->relative && !DecodeAddressRegister(source)) return false;
        return source->file < SHADER_REGISTER_FILE_COUNT && source->number < m_limits->read[source->file];
    }

    // From version 2 on, a separate token selects the address register.
    bool DecodeAddressRegister(ShaderOperand * source) {
        // Only float constants of vertex shaders can be addressed relatively.
        if (m_program->isPixelShader || source->file != SHADER_CONST) return false;
        // Version 1 has no extra token, and relativeComponent keeps the 0 from the cleared
        // instruction.
        if (m_program->major == 1) return true;
        u32 token;
        // There is just one address register and one loop counter, so the number must be 0.
        if (!ReadToken(&token) || (token & REGISTER_NUMBER_MASK)) return false;
        const bool usesCounter = GetRegisterFile(token) == SHADER_LOOP_COUNTER;
        // For the address register, the lowest two bits of the swizzle select the component: 2 is
        // z. The loop counter has no components and gets a marker instead.
        source->relativeComponent = usesCounter ? SHADER_BY_LOOP_COUNTER : token >> SHADER_SWIZZLE_SHIFT & 3;
        return usesCounter || GetRegisterFile(token) == SHADER_ADDRESS;
    }

    // Reads one operand for each listed file, in that order, into consecutive sources.
    bool DecodeFlowOperands(ShaderInstruction * instruction,
                            std::initializer_list<ShaderRegisterFile> files) {
        ShaderOperand * source = instruction->source;
        for (const ShaderRegisterFile file : files) {
            u32 token;
            if (!ReadToken(&token) || !(token & SHADER_OPERAND_BIT) || (token & SHADER_RELATIVE))
                return false;
            source->file = GetRegisterFile(token);
            source->number = token & REGISTER_NUMBER_MASK;
            source->modifier = static_cast<ShaderModifier>(token >> SHADER_MODIFIER_SHIFT & 0xF);
            // Boolean constants can be negated; no other modifier is accepted on a flow operand.
            const bool isNegated = file == SHADER_CONST_BOOL && source->modifier == SHADER_NOT;
            if (source->file != file || source->number >= s_flowLimits[file]) return false;
            if (source->modifier && !isNegated) return false;
            ++source;
        }
        return true;
    }

    bool DecodeRegisterOperands(ShaderInstruction * instruction) {
        if (instruction->hasDest) {
            // texkill only reads its operand.
            const bool isReadOnly = instruction->op == SHADER_TEXKILL;
            // The table gives texkill a destination although it writes nothing, so its register is
            // in `dest` and is checked against the readable registers.
            if (!DecodeDest(instruction, isReadOnly ? m_limits->read : m_limits->write)) return false;
            if (isReadOnly && instruction->dest.file != SHADER_TEMP &&
                instruction->dest.file != SHADER_TEXCOORD) {
                return false;
            }
        }
        for (u32 i = 0; i < instruction->sourceCount; ++i) {
            if (!DecodeSource(&instruction->source[i])) return false;
        }
        return AreOperandsValid(*instruction);
    }

    // Checks the requirements of instructions for their operands, beyond the register files.
    bool AreOperandsValid(const ShaderInstruction & instruction) const {
        const bool isSampling = instruction.op == SHADER_TEXLD && m_versionBit == SHADER_IN_PS2;
        for (u32 index = 0; index < instruction.sourceCount; ++index) {
            // A sampler must be the second source of texld in ps_2_0 and cannot appear anywhere
            // else. Both sides of the comparison have to agree, so a missing sampler fails as well
            // as a misplaced one.
            if ((instruction.source[index].file == SHADER_SAMPLER) != (isSampling && index == 1))
                return false;
        }
        if (isSampling) {
            // The sampler must have been declared earlier in the stream; 0 means that it was not.
            // For texld, control selects a variant up to SHADER_TEXLD_BIAS, while other
            // instructions must leave it 0.
            if (instruction.control > SHADER_TEXLD_BIAS || m_samplers[instruction.source[1].number] == 0)
                return false;
        } else if (instruction.control) {
            return false;
        }
        // In versions 1.1 to 1.3, texture instructions write to texture registers.
        const bool isTextureOp = instruction.op >= SHADER_TEXCOORD_READ && instruction.op <= SHADER_TEXM3X3 &&
                                 instruction.op != SHADER_CND;
        if (m_versionBit == SHADER_IN_PS1 && isTextureOp && instruction.dest.file != SHADER_TEXCOORD)
            return false;
        if (instruction.op == SHADER_TEXDEPTH && instruction.dest.number != SHADER_DEPTH_TEMP) return false;
        // The shader type is part of the test because address registers and texture registers have
        // the same file number in Direct3D 9 tokens.
        const bool writesAddress =
            instruction.hasDest && !m_program->isPixelShader && instruction.dest.file == SHADER_ADDRESS;
        // The address register is written only by mov and mova, and mova can write nothing else.
        if (writesAddress ? instruction.op != SHADER_MOV && instruction.op != SHADER_MOVA
                          : instruction.op == SHADER_MOVA)
            return false;
        if (const u32 rows = ShaderMatrixRows(instruction.op)) {
            const ShaderOperand & matrix = instruction.source[1];
            // DecodeSource has checked only the first row. With 256 constants, an m4x4 can start
            // at 252, as 252 + 4 = 256, but not at 253.
            return matrix.number + rows <= m_limits->read[matrix.file];
        }
        return true;
    }

    // The usage token precedes the register. The limits are those for reading, because inputs and
    // samplers cannot be written.
    bool DecodeDeclaration(ShaderInstruction * instruction) {
        u32 usage;
        if (!ReadToken(&usage) || !(usage & SHADER_OPERAND_BIT) || !DecodeDest(instruction, m_limits->read))
            return false;
        const ShaderOperand & dest = instruction->dest;
        if (dest.file == SHADER_SAMPLER) {
            if (m_samplers[dest.number]) return false;  // each sampler is declared once
            // A sampler declaration stores the texture type in these bits, where other
            // declarations have their usage in the lowest five bits and its index from bit 16 on.
            instruction->usage = usage >> 27 & 0xF;
            m_samplers[dest.number] = instruction->usage;
            return instruction->usage >= SHADER_SAMPLER_2D && instruction->usage <= SHADER_SAMPLER_VOLUME;
        }
        instruction->usage = usage & 0x1F;
        instruction->usageIndex = usage >> 16 & 0xF;
        // Vertex shaders declare only inputs, pixel shaders also texture coordinates.
        return dest.file == SHADER_INPUT || (m_program->isPixelShader && dest.file == SHADER_TEXCOORD);
    }

    // The register is read before its values. Its file must be the given one, as the limits alone
    // would also admit other files. The values are stored as the unchanged words of the tokens.
    bool DecodeDefinition(ShaderInstruction * instruction, const u16 * limits, ShaderRegisterFile file,
                          u32 words) {
        if (!DecodeDest(instruction, limits) || instruction->dest.file != file) return false;
        for (u32 i = 0; i < words; ++i) {
            if (!ReadToken(&instruction->values[i])) return false;
        }
        return true;
    }

    const u32 * m_tokens;
    const u32 m_count;
    ShaderProgram * m_program;
    const FileLimits * m_limits = nullptr;
    u32 m_position = 0;
    u8 m_versionBit = 0;
    // Texture type by sampler number, and 0 before the declaration. The size matches the 16
    // samplers in s_pixelLimits.
    u8 m_samplers[16] = {};
};

}  // namespace

bool ShaderDecode(const u32 * tokens, u32 count, ShaderProgram * program) {
    *program = {};
    return Decoder(tokens, count, program).Decode();
}
