// Version 1 of pixel programs: an instruction that reads a texture means the stage of its register's
// number, with that stage's coordinates, kind of texture and bump matrix.
#include "host/gl/glslwriter.h"

std::string GlslWriter::OldSource(std::string text, ShaderModifier modifier) const {
    switch (modifier) {
    case SHADER_BIAS: return "(" + text + " - 0.5)";
    case SHADER_BIAS_NEGATE: return "(0.5 - " + text + ")";
    case SHADER_SIGN: return "(" + text + " * 2.0 - 1.0)";
    case SHADER_SIGN_NEGATE: return "(1.0 - " + text + " * 2.0)";
    case SHADER_INVERT: return "(1.0 - " + text + ")";
    case SHADER_DOUBLE: return "(" + text + " * 2.0)";
    case SHADER_DOUBLE_NEGATE: return "(" + text + " * -2.0)";
    case SHADER_BY_Z: return "(" + text + " / " + text + ".z)";
    case SHADER_BY_W: return "(" + text + " / " + text + ".w)";
    default: return text;
    }
}

std::string GlslWriter::Coordinates(u32 stage) const {
    return GlslFormat(m_stages[stage].projected ? "(T%u / T%u.w)" : "T%u", stage, stage);
}

std::string GlslWriter::SampledByStage(u32 stage, const std::string & at) const {
    return Sampled(stage, m_stages[stage].cube, at);
}

// What a bump map's texel adds to coordinates.
static std::string Bumped(u32 stage, const std::string & texel) {
    return GlslFormat(" + vec4(bump[%u].xy * ", stage) + texel + GlslFormat(".x + bump[%u].zw * ", stage) +
           texel + ".y, 0.0, 0.0)";
}

// Each row of a texture matrix is an instruction of its own; the last one uses them all.
void GlslWriter::WriteOldMatrix(const ShaderInstruction & i) {
    const u32 stage = i.target.number;
    const u32 row = std::min(m_rows++, 2u);
    const bool ends = i.op != SHADER_TEXM3X2PAD && i.op != SHADER_TEXM3X3PAD;
    m_text += GlslFormat("    row.%c = dp3(T%u, ", "xyz"[row], stage) + Source(i.source[0]) + ");\n";
    if (!ends) return;
    m_rows = 0;
    const u32 first = stage < 2 ? 0 : stage - 2;
    switch (i.op) {
    case SHADER_TEXM3X2TEX:
    case SHADER_TEXM3X3TEX: Assign(i, SampledByStage(stage, "row")); break;
    case SHADER_TEXM3X2DEPTH: m_text += "    depth.x = row.y == 0.0 ? 1.0 : row.x / row.y;\n"; break;
    case SHADER_TEXM3X3SPEC:
        Assign(i, SampledByStage(stage, "mirrored(row, " + Source(i.source[1]) + ".xyz)"));
        break;
    case SHADER_TEXM3X3VSPEC: {
        const std::string eye =
            GlslFormat("vec3(T%u.w, T%u.w, T%u.w)", first, std::min(first + 1, stage), stage);
        Assign(i, SampledByStage(stage, "mirrored(row, " + eye + ")"));
        break;
    }
    default: Assign(i, "vec4(row, 1.0)"); break;
    }
}

bool GlslWriter::WriteOldTexture(const ShaderInstruction & i) {
    const u32 stage = i.target.number;
    const std::string a = i.sources ? Source(i.source[0]) : "";
    const bool isLast = m_program.minor == 4;
    switch (i.op) {
    case SHADER_TEXLD: Assign(i, SampledByStage(stage, isLast ? a : Coordinates(stage))); return true;
    case SHADER_TEXCOORD_READ:
        Assign(i, isLast ? a : GlslFormat("vec4(clamp(T%u.xyz, 0.0, 1.0), 1.0)", stage));
        return true;
    case SHADER_TEXKILL: WriteKill(isLast ? Register(i.target) : GlslFormat("T%u", stage)); return true;
    case SHADER_TEXDEPTH: m_text += "    depth.x = r5.y == 0.0 ? 1.0 : r5.x / r5.y;\n"; return true;
    case SHADER_TEXBEM: Assign(i, SampledByStage(stage, Coordinates(stage) + Bumped(stage, a))); return true;
    case SHADER_TEXBEML: {
        const std::string light = GlslFormat(".z * luminance[%u].x + luminance[%u].y)", stage, stage);
        Assign(i, SampledByStage(stage, Coordinates(stage) + Bumped(stage, a)) + " * (" + a + light);
        return true;
    }
    case SHADER_BEM: Assign(i, a + Bumped(stage, Source(i.source[1]))); return true;
    case SHADER_TEXREG2AR: Assign(i, SampledByStage(stage, a + ".wxyz")); return true;
    case SHADER_TEXREG2GB: Assign(i, SampledByStage(stage, a + ".yzxw")); return true;
    case SHADER_TEXREG2RGB: Assign(i, SampledByStage(stage, a)); return true;
    case SHADER_TEXDP3: Assign(i, GlslFormat("vec4(dp3(T%u, ", stage) + a + "))"); return true;
    case SHADER_TEXDP3TEX:
        Assign(i, SampledByStage(stage, GlslFormat("vec4(dp3(T%u, ", stage) + a + "), 0.0, 0.0, 0.0)"));
        return true;
    case SHADER_TEXM3X2PAD:
    case SHADER_TEXM3X2TEX:
    case SHADER_TEXM3X2DEPTH:
    case SHADER_TEXM3X3PAD:
    case SHADER_TEXM3X3TEX:
    case SHADER_TEXM3X3SPEC:
    case SHADER_TEXM3X3VSPEC:
    case SHADER_TEXM3X3: WriteOldMatrix(i); return true;
    default: return false;
    }
}
