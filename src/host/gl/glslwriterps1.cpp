// Pixel shaders 1.x. The number of an instruction's target register selects the texture stage: its coordinates,
// texture and bump matrix.
#include "host/gl/glslwriter.h"

std::string GlslWriter::ApplyModifier(std::string text, ShaderModifier modifier) const {
    switch (modifier) {
    case SHADER_BIAS: return "(" + text + " - 0.5)";
    case SHADER_BIAS_NEGATE: return "(0.5 - " + text + ")";
    // SIGN: 0 to 1 become -1 to 1.
    case SHADER_SIGN: return "(" + text + " * 2.0 - 1.0)";
    case SHADER_SIGN_NEGATE: return "(1.0 - " + text + " * 2.0)";
    case SHADER_INVERT: return "(1.0 - " + text + ")";
    case SHADER_DOUBLE: return "(" + text + " * 2.0)";
    case SHADER_DOUBLE_NEGATE: return "(" + text + " * -2.0)";
    case SHADER_DIVIDE_BY_Z: return "(" + text + " / " + text + ".z)";
    case SHADER_DIVIDE_BY_W: return "(" + text + " / " + text + ".w)";
    default: return text;
    }
}

std::string GlslWriter::FormatCoordinates(u32 stage) const {
    return GlslFormat(m_stages[stage].projected ? "(T%u / T%u.w)" : "T%u", stage, stage);
}

std::string GlslWriter::FormatStageSample(u32 stage, const std::string & coordinates) const {
    return FormatSample(stage, m_stages[stage].cube, coordinates);
}

// Offset of texture coordinates by a texel of a bump map.
static std::string FormatBumpOffset(u32 stage, const std::string & texel) {
    return GlslFormat(" + vec4(bump[%u].xy * ", stage) + texel + GlslFormat(".x + bump[%u].zw * ", stage) +
           texel + ".y, 0.0, 0.0)";
}

// A texture matrix takes one instruction per row. The last one uses the complete product.
void GlslWriter::WritePs1MatrixRow(const ShaderInstruction & instruction) {
    const u32 stage = instruction.dest.number;
    // Two or three instructions compute a row each. The last one also uses the result.
    const u32 rowIndex = std::min(m_matrixRowCount++, 2u);
    const bool isLastRow = instruction.op != SHADER_TEXM3X2PAD && instruction.op != SHADER_TEXM3X3PAD;
    m_text += GlslFormat("    row.%c = dp3(T%u, ", "xyz"[rowIndex], stage) +
              FormatSource(instruction.source[0]) + ");\n";
    if (!isLastRow) return;
    m_matrixRowCount = 0;
    const u32 firstStage = stage < 2 ? 0 : stage - 2;
    switch (instruction.op) {
    case SHADER_TEXM3X2TEX:
    case SHADER_TEXM3X3TEX: WriteAssignment(instruction, FormatStageSample(stage, "row")); break;
    case SHADER_TEXM3X2DEPTH: m_text += "    depth.x = row.y == 0.0 ? 1.0 : row.x / row.y;\n"; break;
    case SHADER_TEXM3X3SPEC:
        WriteAssignment(
            instruction,
            FormatStageSample(stage, "reflected(row, " + FormatSource(instruction.source[1]) + ".xyz)"));
        break;
    case SHADER_TEXM3X3VSPEC: {
        // The fourth coordinates of the three stages are the eye vector.
        const std::string eyeVector =
            GlslFormat("vec3(T%u.w, T%u.w, T%u.w)", firstStage, std::min(firstStage + 1, stage), stage);
        WriteAssignment(instruction, FormatStageSample(stage, "reflected(row, " + eyeVector + ")"));
        break;
    }
    default: WriteAssignment(instruction, "vec4(row, 1.0)"); break;
    }
}

bool GlslWriter::WritePs1Texture(const ShaderInstruction & instruction) {
    const u32 stage = instruction.dest.number;
    const std::string a = instruction.sourceCount ? FormatSource(instruction.source[0]) : "";
    const bool isPs14 = m_program.minor == 4;
    switch (instruction.op) {
    case SHADER_TEXLD:
        WriteAssignment(instruction, FormatStageSample(stage, isPs14 ? a : FormatCoordinates(stage)));
        return true;
    case SHADER_TEXCOORD_READ:
        WriteAssignment(instruction, isPs14 ? a : GlslFormat("vec4(clamp(T%u.xyz, 0.0, 1.0), 1.0)", stage));
        return true;
    case SHADER_TEXKILL:
        WriteKill(isPs14 ? FormatRegister(instruction.dest) : GlslFormat("T%u", stage));
        return true;
    case SHADER_TEXDEPTH: m_text += "    depth.x = r5.y == 0.0 ? 1.0 : r5.x / r5.y;\n"; return true;
    case SHADER_TEXBEM:
        WriteAssignment(instruction,
                        FormatStageSample(stage, FormatCoordinates(stage) + FormatBumpOffset(stage, a)));
        return true;
    case SHADER_TEXBEML: {
        const std::string luminanceText = GlslFormat(".z * luminance[%u].x + luminance[%u].y)", stage, stage);
        WriteAssignment(instruction,
                        FormatStageSample(stage, FormatCoordinates(stage) + FormatBumpOffset(stage, a)) +
                            " * (" + a + luminanceText);
        return true;
    }
    case SHADER_BEM:
        WriteAssignment(instruction, a + FormatBumpOffset(stage, FormatSource(instruction.source[1])));
        return true;
    case SHADER_TEXREG2AR: WriteAssignment(instruction, FormatStageSample(stage, a + ".wxyz")); return true;
    case SHADER_TEXREG2GB: WriteAssignment(instruction, FormatStageSample(stage, a + ".yzxw")); return true;
    case SHADER_TEXREG2RGB: WriteAssignment(instruction, FormatStageSample(stage, a)); return true;
    case SHADER_TEXDP3:
        WriteAssignment(instruction, GlslFormat("vec4(dp3(T%u, ", stage) + a + "))");
        return true;
    case SHADER_TEXDP3TEX:
        WriteAssignment(instruction, FormatStageSample(stage, GlslFormat("vec4(dp3(T%u, ", stage) + a +
                                                                  "), 0.0, 0.0, 0.0)"));
        return true;
    case SHADER_TEXM3X2PAD:
    case SHADER_TEXM3X2TEX:
    case SHADER_TEXM3X2DEPTH:
    case SHADER_TEXM3X3PAD:
    case SHADER_TEXM3X3TEX:
    case SHADER_TEXM3X3SPEC:
    case SHADER_TEXM3X3VSPEC:
    case SHADER_TEXM3X3: WritePs1MatrixRow(instruction); return true;
    default: return false;
    }
}
