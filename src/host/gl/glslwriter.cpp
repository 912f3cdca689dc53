#include "host/gl/glslwriter.h"
#include <cstdlib>

static constexpr char s_components[] = "xyzw";

static std::string FormatMask(u8 mask) {
    std::string text;
    for (u32 component = 0; component < 4; ++component) {
        if (mask >> component & 1) text += s_components[component];
    }
    return text;
}

std::string GlslWriter::FormatDeclarations() const {
    std::string text;
    constexpr u32 MAX_TEMPS = 32;
    for (u32 i = 0; i < MAX_TEMPS; ++i) {
        if (UsesTempRegister(i) || (IsPs1() && !i)) text += GlslFormat("    vec4 r%u = vec4(0.0);\n", i);
    }
    // Shaders of version 1 may write to their texture coordinates, so they get copies.
    if (IsPs1()) text += "    vec4 t0 = T0, t1 = T1, t2 = T2, t3 = T3;\n    vec3 row = vec3(0.0);\n";
    if (!m_program.isPixelShader) text += "    ivec4 a0 = ivec4(0);\n    int aL = 0;\n";
    for (const ShaderInstruction & instruction : m_program.instructions) {
        if (instruction.op == SHADER_LABEL) text += GlslFormat("void l%u();\n", instruction.source[0].number);
    }
    return text;
}

std::string GlslWriter::WriteStatements() {
    const auto & instructions = m_program.instructions;
    for (usize i = 0; i < instructions.size(); ++i) {
        // Both of two coissued instructions read before either writes.
        m_delaysWrites = i + 1 < instructions.size() && instructions[i + 1].coissued;
        WriteInstruction(instructions[i]);
        if (m_delaysWrites) continue;
        m_text += m_delayedWrites;
        m_delayedWrites.clear();
    }
    if (IsPs1()) m_text += "    color = r0;\n";
    return std::move(m_text);
}

bool GlslWriter::UsesTempRegister(u32 number) const {
    for (const ShaderInstruction & instruction : m_program.instructions) {
        if (instruction.hasDest && instruction.dest.file == SHADER_TEMP && instruction.dest.number == number)
            return true;
        // A matrix is the second operand, and takes one register per row.
        for (u32 sourceIndex = 0; sourceIndex < instruction.sourceCount; ++sourceIndex) {
            const u32 rows = sourceIndex == 1 ? std::max(ShaderMatrixRows(instruction.op), 1u) : 1;
            if (instruction.source[sourceIndex].file == SHADER_TEMP &&
                number - instruction.source[sourceIndex].number < rows)
                return true;
        }
    }
    return false;
}

std::string GlslWriter::FormatRegister(const ShaderOperand & operand, u32 row) const {
    const u32 number = operand.number + row;
    switch (operand.file) {
    case SHADER_TEMP: return GlslFormat("r%u", number);
    case SHADER_INPUT: return GlslFormat(m_program.isPixelShader ? "D%u" : "v%u", number);
    case SHADER_CONST: return FormatConstant(operand, row);
    case SHADER_ADDRESS:
        if (!m_program.isPixelShader) return "a0";
        return GlslFormat(IsPs1() && m_program.minor < 4 ? "t%u" : "T%u", number);
    case SHADER_RASTER_OUT:
        return number == SHADER_RASTER_POSITION ? "oPos" : number == SHADER_RASTER_FOG ? "oFog" : "oPts";
    case SHADER_COLOR_OUT: return GlslFormat("oD%u", number);
    case SHADER_TEXCOORD_OUT: return GlslFormat("oT%u", number);
    case SHADER_PIXEL_OUT: return number ? "unusedTarget" : "color";  // only one render target is supported
    case SHADER_DEPTH_OUT: return "depth";
    default: return "vec4(0.0)";
    }
}

// A constant that the shader defines hides the device's value of that register.
std::string GlslWriter::FormatConstant(const ShaderOperand & operand, u32 row) const {
    const u32 number = operand.number + row;
    if (operand.relative) {
        static constexpr const char * INDEX_REGISTERS[] = {"a0.x", "a0.y", "a0.z", "a0.w", "aL"};
        return GlslFormat("c[clamp(%s + %u, 0, %u)]", INDEX_REGISTERS[operand.relativeComponent], number,
                          DEVICE_VERTEX_CONSTANTS - 1);
    }
    const char * format = m_program.isPixelShader ? "p[%u]" : "c[%u]";
    const std::string name = GlslFormat(DefinesRegister(SHADER_DEF, number) ? "d%u" : format, number);
    return IsPs1() ? "clamp(" + name + ", -1.0, 1.0)" : name;
}

std::string GlslWriter::FormatSource(const ShaderOperand & source, u32 row) const {
    std::string text = FormatRegister(source, row);
    if (source.swizzle != SHADER_SWIZZLE_NONE) {
        text += ".";
        for (u32 i = 0; i < 4; ++i) text += s_components[source.swizzle >> i * 2 & 3];
    }
    if (source.modifier == SHADER_MODIFIER_NONE) return text;
    return source.modifier == SHADER_NEGATE ? "(-" + text + ")" : ApplyModifier(text, source.modifier);
}

void GlslWriter::WriteAssignment(const ShaderInstruction & instruction, const std::string & value) {
    const std::string mask = FormatMask(instruction.dest.mask);
    std::string result = value;
    if (instruction.scale)
        result = "(" + result +
                 GlslFormat(") %c %d.0", instruction.scale > 0 ? '*' : '/', 1 << std::abs(instruction.scale));
    if (instruction.saturate) result = "clamp(" + result + ", 0.0, 1.0)";
    if (m_delaysWrites) {
        const std::string name = GlslFormat("delayed%u", m_delayedCount++);
        m_text += "    vec4 " + name + " = " + result + ";\n";
        m_delayedWrites +=
            "    " + FormatRegister(instruction.dest) + "." + mask + " = " + name + "." + mask + ";\n";
        return;
    }
    m_text += "    " + FormatRegister(instruction.dest) + "." + mask + " = (" + result + ")." + mask + ";\n";
}

void GlslWriter::WriteMatrixProduct(const ShaderInstruction & instruction, const char * dotFunction) {
    const u32 rows = ShaderMatrixRows(instruction.op);
    const std::string vector = FormatSource(instruction.source[0]);
    std::string value = "vec4(";
    for (u32 row = 0; row < 4; ++row) {
        value += row < rows ? std::string(dotFunction) + "(" + vector + ", " +
                                  FormatSource(instruction.source[1], row) + ")"
                            : "0.0";
        value += row < 3 ? ", " : ")";
    }
    WriteAssignment(instruction, value);
}

// MOV rounds down, MOVA to the nearest.
void GlslWriter::WriteAddressRegister(const ShaderInstruction & instruction) {
    const std::string mask = FormatMask(instruction.dest.mask);
    const std::string rounded =
        "floor(" + FormatSource(instruction.source[0]) + (instruction.op == SHADER_MOVA ? " + 0.5)" : ")");
    m_text += "    a0." + mask + " = ivec4(clamp(" + rounded + ", -1024.0, 1024.0))." + mask + ";\n";
}

u32 GlslWriter::GetSamplerKind(u32 sampler) const {
    for (const ShaderInstruction & instruction : m_program.instructions) {
        if (instruction.op == SHADER_DCL && instruction.dest.file == SHADER_SAMPLER &&
            instruction.dest.number == sampler)
            return instruction.usage;  // declarations of samplers have their kind here
    }
    return SHADER_SAMPLER_2D;
}

std::string GlslWriter::FormatSample(u32 sampler, bool cube, const std::string & coordinates) const {
    return GlslFormat("texture(s%u, ", sampler) + "(" + coordinates + ")" + (cube ? ".xyz)" : ".xy)");
}

void GlslWriter::WriteSample(const ShaderInstruction & instruction) {
    const u32 sampler = instruction.source[1].number;
    const u32 kind = GetSamplerKind(sampler);
    const std::string coordinates = FormatSource(instruction.source[0]);
    const bool isCube = kind == SHADER_SAMPLER_CUBE;
    if (sampler >= DEVICE_SAMPLERS || kind == SHADER_SAMPLER_VOLUME) {  // never bound: reads white
        WriteAssignment(instruction, "vec4(1.0)");
        return;
    }
    if (instruction.control == SHADER_TEXLD_PROJECT) {
        WriteAssignment(instruction, FormatSample(sampler, isCube, coordinates + " / " + coordinates + ".w"));
    } else if (instruction.control == SHADER_TEXLD_BIAS) {
        // Inserts the bias before the closing bracket of the call.
        const std::string sampled = FormatSample(sampler, isCube, coordinates);
        WriteAssignment(instruction, sampled.substr(0, sampled.size() - 1) + ", " + coordinates + ".w)");
    } else {
        WriteAssignment(instruction, FormatSample(sampler, isCube, coordinates));
    }
}

void GlslWriter::WriteKill(const std::string & coordinates) {
    m_text += "    killed = killed || any(lessThan(" + coordinates + ".xyz, vec3(0.0)));\n";
}

// Scalar operands use the last component, w, unless the swizzle selects another.
void GlslWriter::WriteInstruction(const ShaderInstruction & instruction) {
    if (IsPs1() ? WritePs1Texture(instruction) : WriteIfFlowControl(instruction)) return;
    const std::string a = instruction.sourceCount > 0 ? FormatSource(instruction.source[0]) : "";
    const std::string b = instruction.sourceCount > 1 ? FormatSource(instruction.source[1]) : "";
    const std::string c = instruction.sourceCount > 2 ? FormatSource(instruction.source[2]) : "";
    const bool isVersion1 = m_program.major == 1;
    switch (instruction.op) {
    case SHADER_MOV:
    case SHADER_MOVA:
        if (!m_program.isPixelShader && instruction.dest.file == SHADER_ADDRESS) {
            WriteAddressRegister(instruction);
        } else {
            WriteAssignment(instruction, a);
        }
        break;
    case SHADER_ADD: WriteAssignment(instruction, a + " + " + b); break;
    case SHADER_SUB: WriteAssignment(instruction, a + " - " + b); break;
    case SHADER_MAD: WriteAssignment(instruction, a + " * " + b + " + " + c); break;
    case SHADER_MUL: WriteAssignment(instruction, a + " * " + b); break;
    case SHADER_RCP: WriteAssignment(instruction, "vec4(rcp(" + a + ".w))"); break;
    case SHADER_RSQ: WriteAssignment(instruction, "vec4(rsq(" + a + ".w))"); break;
    case SHADER_DP3: WriteAssignment(instruction, "vec4(dp3(" + a + ", " + b + "))"); break;
    case SHADER_DP4: WriteAssignment(instruction, "vec4(dp4(" + a + ", " + b + "))"); break;
    case SHADER_MIN: WriteAssignment(instruction, "min(" + a + ", " + b + ")"); break;
    case SHADER_MAX: WriteAssignment(instruction, "max(" + a + ", " + b + ")"); break;
    case SHADER_SLT: WriteAssignment(instruction, "vec4(lessThan(" + a + ", " + b + "))"); break;
    case SHADER_SGE: WriteAssignment(instruction, "vec4(greaterThanEqual(" + a + ", " + b + "))"); break;
    case SHADER_EXP: WriteAssignment(instruction, "vec4(exp2(" + a + ".w))"); break;
    case SHADER_LOG: WriteAssignment(instruction, "vec4(lg2(" + a + ".w))"); break;
    case SHADER_EXPP:
        WriteAssignment(instruction, isVersion1 ? "expParts(" + a + ".w)" : "vec4(exp2(" + a + ".w))");
        break;
    case SHADER_LOGP:
        WriteAssignment(instruction, isVersion1 ? "logParts(" + a + ".w)" : "vec4(lg2(" + a + ".w))");
        break;
    case SHADER_LIT: WriteAssignment(instruction, "lit(" + a + ")"); break;
    case SHADER_DST:
        WriteAssignment(instruction, "vec4(1.0, " + a + ".y * " + b + ".y, " + a + ".z, " + b + ".w)");
        break;
    case SHADER_LRP: WriteAssignment(instruction, a + " * (" + b + " - " + c + ") + " + c); break;
    case SHADER_FRC: WriteAssignment(instruction, "fract(" + a + ")"); break;
    case SHADER_M4X4:
    case SHADER_M4X3: WriteMatrixProduct(instruction, "dp4"); break;
    case SHADER_M3X4:
    case SHADER_M3X3:
    case SHADER_M3X2: WriteMatrixProduct(instruction, "dp3"); break;
    case SHADER_POW: WriteAssignment(instruction, "vec4(finitePow(" + a + ".w, " + b + ".w))"); break;
    case SHADER_CRS: WriteAssignment(instruction, "vec4(cross(" + a + ".xyz, " + b + ".xyz), 0.0)"); break;
    case SHADER_SGN: WriteAssignment(instruction, "sign(" + a + ")"); break;
    case SHADER_ABS: WriteAssignment(instruction, "abs(" + a + ")"); break;
    case SHADER_NRM: WriteAssignment(instruction, a + " * rsq(dp3(" + a + ", " + a + "))"); break;
    case SHADER_SINCOS:
        WriteAssignment(instruction, "vec4(cos(" + a + ".w), sin(" + a + ".w), 0.0, 0.0)");
        break;
    case SHADER_CMP:
        WriteAssignment(instruction, "mix(" + c + ", " + b + ", greaterThanEqual(" + a + ", vec4(0.0)))");
        break;
    case SHADER_CND:
        WriteAssignment(instruction, "mix(" + c + ", " + b + ", greaterThan(" + a + ", vec4(0.5)))");
        break;
    case SHADER_DP2ADD:
        WriteAssignment(instruction, "vec4(dot(" + a + ".xy, " + b + ".xy) + " + c + ".w)");
        break;
    case SHADER_TEXLD: WriteSample(instruction); break;
    case SHADER_TEXKILL: WriteKill(FormatRegister(instruction.dest)); break;
    default: break;  // declarations and definitions are written before the body
    }
}
