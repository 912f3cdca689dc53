/*
 * Turns the token stream of a vertex or pixel program into a list of instructions, and rejects
 * streams that break the rules of their version. ShaderDecode runs a Decoder once: it reads the
 * version, which selects the register limits and the permitted operations, then one instruction
 * after another up to the end token. The operation table drives this, as it tells how many
 * operands to read. Each read moves one shared position forward, so the order of the reads is the
 * order of the tokens.
 */
#include "host/shader.h"
#include <cstring>

// Comments and the end token do not count: instruction 512 is accepted, the next one fails.
constexpr u32 INSTRUCTIONS_MAX = 512;

constexpr u8 VS = SHADER_IN_VS1 | SHADER_IN_VS2;
constexpr u8 V2 = SHADER_IN_VS2 | SHADER_IN_PS2;
constexpr u8 ALL = VS | SHADER_IN_PS2;

// Columns: operation, name, number of sources, whether a target is read, permitted versions.
// Sources counts only operands that Operands reads through Source; dcl and def read their extra
// tokens themselves, and the single operand of texkill is stored as the target.
static constexpr ShaderOpInfo s_ops[] = {
    {SHADER_NOP, "nop", 0, false, ALL},
    {SHADER_MOV, "mov", 1, true, ALL},
    {SHADER_ADD, "add", 2, true, ALL},
    {SHADER_SUB, "sub", 2, true, ALL},
    {SHADER_MAD, "mad", 3, true, ALL},
    {SHADER_MUL, "mul", 2, true, ALL},
    {SHADER_RCP, "rcp", 1, true, ALL},
    {SHADER_RSQ, "rsq", 1, true, ALL},
    {SHADER_DP3, "dp3", 2, true, ALL},
    {SHADER_DP4, "dp4", 2, true, ALL},
    {SHADER_MIN, "min", 2, true, ALL},
    {SHADER_MAX, "max", 2, true, ALL},
    {SHADER_SLT, "slt", 2, true, VS},
    {SHADER_SGE, "sge", 2, true, VS},
    {SHADER_EXP, "exp", 1, true, ALL},
    {SHADER_LOG, "log", 1, true, ALL},
    {SHADER_LIT, "lit", 1, true, VS},
    {SHADER_DST, "dst", 2, true, VS},
    {SHADER_LRP, "lrp", 3, true, V2},
    {SHADER_FRC, "frc", 1, true, ALL},
    {SHADER_M4X4, "m4x4", 2, true, ALL},
    {SHADER_M4X3, "m4x3", 2, true, ALL},
    {SHADER_M3X4, "m3x4", 2, true, ALL},
    {SHADER_M3X3, "m3x3", 2, true, ALL},
    {SHADER_M3X2, "m3x2", 2, true, ALL},
    {SHADER_DCL, "dcl", 0, true, ALL},
    {SHADER_POW, "pow", 2, true, V2},
    {SHADER_CRS, "crs", 2, true, V2},
    {SHADER_SGN, "sgn", 3, true, SHADER_IN_VS2},
    {SHADER_ABS, "abs", 1, true, V2},
    {SHADER_NRM, "nrm", 1, true, V2},
    {SHADER_SINCOS, "sincos", 3, true, V2},
    {SHADER_MOVA, "mova", 1, true, SHADER_IN_VS2},
    {SHADER_TEXKILL, "texkill", 0, true, SHADER_IN_PS2},
    {SHADER_TEXLD, "texld", 2, true, SHADER_IN_PS2},
    {SHADER_EXPP, "expp", 1, true, VS},
    {SHADER_LOGP, "logp", 1, true, VS},
    {SHADER_DEF, "def", 0, true, ALL},
    {SHADER_CMP, "cmp", 3, true, SHADER_IN_PS2},
    {SHADER_DP2ADD, "dp2add", 3, true, SHADER_IN_PS2},
};

// Null for an unknown operation, which makes the decoder reject the program.
const ShaderOpInfo * ShaderOpGet(u32 op) {
    for (const ShaderOpInfo & info : s_ops) {
        if (info.op == op) return &info;
    }
    return nullptr;
}

const ShaderOpInfo * ShaderOpFind(const char * name) {
    for (const ShaderOpInfo & info : s_ops) {
        if (!std::strcmp(info.name, name)) return &info;
    }
    return nullptr;
}

// A matrix operand names the first of this many consecutive registers; 0 means that the operation
// takes no matrix.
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

// How many registers a program may read and write in each file.
struct FileLimits {
    // Indexed by ShaderFile. Register numbers must be below the limit, so 0 closes a file
    // altogether.
    u16 read[SHADER_FILES];
    u16 write[SHADER_FILES];
};
static constexpr FileLimits s_vertexLimits = {
    {32, 16, 256, 0, 0, 0, 0, 0, 0, 0, 0},
    {32, 0, 0, 1, 3, 2, 8, 0, 0, 0, 0},
};
static constexpr FileLimits s_pixelLimits = {
    {32, 2, 32, 8, 0, 0, 0, 0, 0, 0, 8},
    {32, 0, 0, 0, 0, 0, 0, 0, 1, 1, 0},
};

namespace {

// Version must succeed before anything else, because it sets m_limits and m_in, which the other
// steps use. The first failure ends decoding.
class Decoder {
public:
    Decoder(const u32 * tokens, u32 count, ShaderProgram * program)
        : m_tokens(tokens), m_count(count), m_program(program) {}

    // Succeeds only at an end token; a stream that stops earlier fails in Next. Each round
    // consumes at least one token, so the loop ends.
    bool Run() {
        if (!Version()) return false;
        for (;;) {
            u32 token;
            if (!Next(&token)) return false;
            const u32 op = token & 0xFFFF;
            if (op == SHADER_END) break;
            // A comment carries its length in the upper half of its token: 3 there skips three
            // words.
            if (op == SHADER_COMMENT ? !Skip(token >> 16 & 0x7FFF) : !Instruction(token)) return false;
        }
        // Counts the version and end tokens too; words after the end token are not read.
        m_program->words = m_at;
        return true;
    }

private:
    bool Next(u32 * token) {
        if (m_at >= m_count) return false;
        *token = m_tokens[m_at++];
        return true;
    }
    bool Skip(u32 words) {
        // Compares with what is left, because m_at + words could overflow. The subtraction cannot,
        // as m_at never exceeds m_count.
        if (words > m_count - m_at) return false;
        m_at += words;
        return true;
    }

    bool Version() {
        u32 version;
        if (!Next(&version)) return false;
        switch (version) {
        case SHADER_VS_1_1: m_in = SHADER_IN_VS1; break;
        case SHADER_VS_2_0: m_in = SHADER_IN_VS2; break;
        case SHADER_PS_2_0: m_in = SHADER_IN_PS2; break;
        default: return false;
        }
        m_program->pixel = m_in == SHADER_IN_PS2;
        m_program->major = version >> 8 & 0xFF;
        m_limits = m_program->pixel ? &s_pixelLimits : &s_vertexLimits;
        return true;
    }

    bool Instruction(u32 token) {
        const ShaderOpInfo * info = ShaderOpGet(token & 0xFFFF);
        // Behind the instruction's own token, so that the length below covers operands only.
        const u32            start = m_at;
        if (!info || !(info->versions & m_in) || m_program->instructions.size() == INSTRUCTIONS_MAX)
            return false;
        ShaderInstruction instruction = {};
        instruction.op = info->op;
        instruction.sources = info->sources;
        instruction.hasTarget = info->hasTarget;
        instruction.control = token >> 16 & 0xFF;
        const bool whole = info->op == SHADER_DCL   ? Declaration(&instruction)
                           : info->op == SHADER_DEF ? Definition(&instruction)
                                                    : Operands(&instruction);
        if (!whole) return false;
        const u32 length = token >> SHADER_LENGTH_SHIFT & 0xF;
        // Only version 2 programs have their length checked. An add takes 3 tokens, a target and
        // two sources; a relative source makes it 4.
        if (m_program->major > 1 && length != m_at - start) return false;
        if (!m_program->pixel && instruction.control) return false;
        m_program->instructions.push_back(instruction);
        return true;
    }

    // The file number is split: bits 28 to 30 hold its lower three bits, bits 11 and 12 its upper
    // two. A 2 in the former and bit 11 set give 2 + 8 = 10. Results reach 31, so callers compare
    // with SHADER_FILES before they use it as an index.
    static ShaderFile FileOf(u32 token) {
        return static_cast<ShaderFile>((token >> 28 & 7) | (token >> 8 & 0x18));
    }

    // The caller chooses the limits: dcl, def and texkill pass those for reading, because they
    // name registers that the program reads rather than writes.
    bool Target(ShaderInstruction * instruction, const u16 * limits) {
        u32 token;
        if (!Next(&token) || !(token & SHADER_PARAMETER) || (token & SHADER_RELATIVE)) return false;
        ShaderOperand & target = instruction->target;
        target.file = FileOf(token);
        target.number = token & 0x7FF;
        target.mask = token >> SHADER_MASK_SHIFT & 0xF;
        const u32 modifiers = token & 0xF00000;
        instruction->saturate = modifiers & SHADER_SATURATE;
        // Partial precision and centroid change nothing here; shifts belong to older pixel programs.
        if ((token & 0xF000000) || (instruction->saturate && !m_program->pixel)) return false;
        // The file is tested before it indexes the limits. An empty mask, which would write
        // nothing, is rejected.
        return target.mask && target.file < SHADER_FILES && target.number < limits[target.file];
    }

    bool Source(ShaderOperand * source) {
        u32 token;
        if (!Next(&token) || !(token & SHADER_PARAMETER)) return false;
        source->file = FileOf(token);
        source->number = token & 0x7FF;
        source->swizzle = token >> SHADER_SWIZZLE_SHIFT & 0xFF;
        source->modifier = static_cast<ShaderModifier>(token >> SHADER_MODIFIER_SHIFT & 0xF);
        source->relative = token & SHADER_RELATIVE;
        if (source->modifier != SHADER_PLAIN && source->modifier != SHADER_NEGATE) return false;
        // Must come directly after the operand's token, since RelativeTo may consume the next one.
        if (source->relative && !RelativeTo(source)) return false;
        return source->file < SHADER_FILES && source->number < m_limits->read[source->file];
    }

    // From version 2 on a token of its own names the address register.
    bool RelativeTo(ShaderOperand * source) {
        if (m_program->pixel || source->file != SHADER_CONST) return false;
        // Version 1 has no extra token, so relativeComponent keeps its initial value.
        if (m_program->major == 1) return true;
        u32 token;
        if (!Next(&token) || FileOf(token) != SHADER_ADDRESS || (token & 0x7FF)) return false;
        // The lowest two swizzle bits select the component, 0 to 3.
        source->relativeComponent = token >> SHADER_SWIZZLE_SHIFT & 3;
        return true;
    }

    bool Operands(ShaderInstruction * instruction) {
        if (instruction->hasTarget) {
            // Texkill only reads its operand.
            const bool reads = instruction->op == SHADER_TEXKILL;
            if (!Target(instruction, reads ? m_limits->read : m_limits->write)) return false;
            // The read limits alone would admit further files.
            if (reads && instruction->target.file != SHADER_TEMP &&
                instruction->target.file != SHADER_TEXCOORD) {
                return false;
            }
        }
        for (u32 i = 0; i < instruction->sources; ++i) {
            if (!Source(&instruction->source[i])) return false;
        }
        // Comes last, because it compares operands with each other and needs all of them decoded,
        // with their files already checked.
        return Fits(*instruction);
    }

    // What an instruction asks of its operands beyond their files.
    bool Fits(const ShaderInstruction & i) const {
        const bool samples = i.op == SHADER_TEXLD;
        for (u32 s = 0; s < i.sources; ++s) {
            // A sampler must be the second source of texld, and may appear nowhere else.
            if ((i.source[s].file == SHADER_SAMPLER) != (samples && s == 1)) return false;
        }
        if (samples) {
            // 0 means that no earlier dcl named this sampler, so declarations must precede their
            // use.
            if (i.control > SHADER_TEXLD_BIAS || m_samplers[i.source[1].number] == 0) return false;
        } else if (i.control) {
            return false;
        }
        const bool writesAddress = i.hasTarget && !m_program->pixel && i.target.file == SHADER_ADDRESS;
        // In vertex programs only mov and mova may write the address register, and mova may write
        // nothing else.
        if (writesAddress ? i.op != SHADER_MOV && i.op != SHADER_MOVA : i.op == SHADER_MOVA) return false;
        if (const u32 rows = ShaderMatrixRows(i.op)) {
            const ShaderOperand & matrix = i.source[1];
            // The last row must exist too: with a limit of 256, m4x4 may start at 252, but not at
            // 253, as 253 + 4 = 257.
            return matrix.number + rows <= m_limits->read[matrix.file];
        }
        return true;
    }

    // The usage token comes before the target. Its meaning depends on the target's file: for
    // samplers bits 27 to 30 tell the kind of texture, otherwise bits 0 to 4 hold the usage and
    // bits 16 to 19 its index.
    bool Declaration(ShaderInstruction * instruction) {
        u32 usage;
        if (!Next(&usage) || !(usage & SHADER_PARAMETER) || !Target(instruction, m_limits->read))
            return false;
        const ShaderOperand & target = instruction->target;
        if (target.file == SHADER_SAMPLER) {
            instruction->usage = usage >> 27 & 0xF;
            // Kept for Fits, which checks later texld instructions against it.
            m_samplers[target.number] = instruction->usage;
            return instruction->usage == SHADER_SAMPLER_2D || instruction->usage == SHADER_SAMPLER_CUBE;
        }
        instruction->usage = usage & 0x1F;
        instruction->usageIndex = usage >> 16 & 0xF;
        return target.file == SHADER_INPUT || (m_program->pixel && target.file == SHADER_TEXCOORD);
    }

    bool Definition(ShaderInstruction * instruction) {
        if (!Target(instruction, m_limits->read) || instruction->target.file != SHADER_CONST) return false;
        for (f32 & value : instruction->values) {
            u32 bits;
            if (!Next(&bits)) return false;
            // Copies the bit pattern instead of converting the number: 0x3F800000 becomes 1.0.
            std::memcpy(&value, &bits, sizeof value);
        }
        return true;
    }

    const u32 *        m_tokens;
    const u32          m_count;
    ShaderProgram *    m_program;
    const FileLimits * m_limits = nullptr;
    // Index of the next token to read.
    u32                m_at = 0;
    u8                 m_in = 0;
    u8                 m_samplers[8] = {};
};

}  // namespace

// Clears the result first, so nothing of an earlier program remains. On failure it can hold the
// instructions decoded so far.
bool ShaderDecode(const u32 * tokens, u32 count, ShaderProgram * program) {
    *program = {};
    return Decoder(tokens, count, program).Run();
}
