// Blocks and subroutines. Each label begins a function, so a vertex shader's registers are global variables.
#include "host/gl/glslwriter.h"

bool GlslWriter::DefinesRegister(ShaderOp op, u32 number) const {
    return std::any_of(
        m_program.instructions.begin(), m_program.instructions.end(),
        [=](const auto & instruction) { return instruction.op == op && instruction.dest.number == number; });
}

std::string GlslWriter::FormatCondition(const ShaderOperand & flag) const {
    const std::string text =
        GlslFormat(DefinesRegister(SHADER_DEFB, flag.number) ? "b%u" : "(flags[%u] != 0)", flag.number);
    return flag.modifier == SHADER_NOT ? "!" + text : text;
}

bool GlslWriter::WriteIfFlowControl(const ShaderInstruction & instruction) {
    switch (instruction.op) {
    case SHADER_IF: m_text += "    if (" + FormatCondition(instruction.source[0]) + ") {\n"; return true;
    case SHADER_ELSE: m_text += "    } else {\n"; return true;
    case SHADER_ENDIF:
    case SHADER_ENDREP:
    case SHADER_ENDLOOP: m_text += "    }\n"; return true;
    case SHADER_REP:
    case SHADER_LOOP: {
        // Operands: `rep counts` or `loop aL, counts`. The counts are: iterations, initial aL, step of aL.
        const bool hasCounter = instruction.op == SHADER_LOOP;
        const std::string loopCounts = GlslFormat("counts[%u]", instruction.source[hasCounter].number);
        if (hasCounter) m_text += "    aL = " + loopCounts + ".y;\n";
        m_text += "    for (int n = clamp(" + loopCounts +
                  GlslFormat(".x, 0, %d); n > 0; --n", SHADER_MAX_LOOP_ITERATIONS);
        m_text += (hasCounter ? ", aL += " + loopCounts + ".z" : "") + ") {\n";
        return true;
    }
    case SHADER_CALL: m_text += GlslFormat("    l%u();\n", instruction.source[0].number); return true;
    case SHADER_CALLNZ:
        m_text += "    if (" + FormatCondition(instruction.source[1]) +
                  GlslFormat(") l%u();\n", instruction.source[0].number);
        return true;
    case SHADER_LABEL: m_text += GlslFormat("}\nvoid l%u() {\n", instruction.source[0].number); return true;
    case SHADER_RET: return true;  // only at the end of a function
    default: return false;
    }
}
