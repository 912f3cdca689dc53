#include "host/device/shaderflow.h"
#include <algorithm>

namespace {

constexpr u32 MAX_NESTED_BLOCKS = 16;   // nesting depth
constexpr u64 MAX_COMPILE_COST = 1024;  // four times the minimum of the device model
constexpr u64 MAX_STEPS = 65535;        // the minimum of the device model

struct Section {  // the main part, or a subroutine
    bool exists;
    bool hasLoop;
    u64 compileCost;
    u64 steps;
};

// Matrix instructions take one step per row.
u32 CountSteps(const ShaderInstruction & instruction) {
    return std::max(ShaderMatrixRows(instruction.op), 1u);
}

// Compile cost in simple instructions; the weights are those of a software renderer.
u32 EstimateCompileCost(const ShaderInstruction & instruction) {
    constexpr u32 LOOP_COST = 48, COMPUTED_REGISTER_COST = 4;
    if (instruction.op == SHADER_REP || instruction.op == SHADER_LOOP) return LOOP_COST;
    const auto computedCount = std::count_if(instruction.source, instruction.source + instruction.sourceCount,
                                             [](auto & source) { return source.relative; });
    return CountSteps(instruction) * std::max(static_cast<u32>(computedCount) * COMPUTED_REGISTER_COST, 1u);
}

class FlowValidator {
public:
    explicit FlowValidator(const ShaderProgram & program) : m_code(program.instructions) {}

    bool IsValid(u32 * steps) {
        const usize mainEnd = FindSectionEnd(0);
        usize end;
        for (usize begin = mainEnd; begin < m_code.size(); begin = end) {
            end = FindSectionEnd(begin + 1);
            // Each subroutine begins with its label.
            Section & subroutine = m_subroutines[m_code[begin].source[0].number];
            if (subroutine.exists || m_code[end - 1].op != SHADER_RET) return false;
            if (!CheckSection(begin + 1, end, &subroutine)) return false;
            subroutine.exists = true;
        }
        if (mainEnd < m_code.size() && (!mainEnd || m_code[mainEnd - 1].op != SHADER_RET)) return false;
        m_isMain = true;
        Section main = {};
        if (!CheckSection(0, mainEnd, &main) || main.compileCost > MAX_COMPILE_COST || main.steps > MAX_STEPS)
            return false;
        *steps = static_cast<u32>(main.steps);
        return true;
    }

private:
    usize FindSectionEnd(usize begin) const {
        while (begin < m_code.size() && m_code[begin].op != SHADER_LABEL) ++begin;
        return begin;
    }

    bool CheckSection(usize begin, usize end, Section * section) {
        m_depth = 0;
        m_isInLoop = false;
        m_iterations = 1;
        for (usize i = begin; i < end; ++i) {
            section->compileCost += EstimateCompileCost(m_code[i]);
            section->steps += m_iterations * CountSteps(m_code[i]);
            const bool isReturn = m_code[i].op == SHADER_RET;
            if (isReturn ? i + 1 != end : !CheckInstruction(m_code[i], section)) return false;
        }
        return !m_depth;
    }

    bool CheckInstruction(const ShaderInstruction & instruction, Section * section) {
        switch (instruction.op) {
        case SHADER_IF: return OpenBlock(SHADER_ENDIF);
        // The block after `else` is marked with SHADER_ELSE, so that no second `else` can follow.
        case SHADER_ELSE: return CloseBlock(SHADER_ENDIF) && OpenBlock(SHADER_ELSE);
        case SHADER_ENDIF: return CloseBlock(SHADER_ELSE) || CloseBlock(SHADER_ENDIF);
        case SHADER_REP:
        case SHADER_LOOP:
            if (m_isInLoop) return false;
            m_isInLoop = section->hasLoop = true;
            m_iterations = GetIterations(instruction.source[instruction.sourceCount - 1].number);
            return OpenBlock(instruction.op == SHADER_REP ? SHADER_ENDREP : SHADER_ENDLOOP);
        case SHADER_ENDREP:
        case SHADER_ENDLOOP:
            m_isInLoop = false;
            m_iterations = 1;
            return CloseBlock(instruction.op);
        case SHADER_CALL:
        case SHADER_CALLNZ: {
            const Section & called = m_subroutines[instruction.source[0].number];
            section->compileCost += called.compileCost;
            section->steps += m_iterations * called.steps;
            return m_isMain && called.exists && !(m_isInLoop && called.hasLoop);
        }
        default: return m_isInLoop || !m_isMain || !ReadsLoopCounter(instruction);
        }
    }

    bool OpenBlock(ShaderOp endOp) {
        if (m_depth == MAX_NESTED_BLOCKS) return false;
        m_blockEnds[m_depth++] = endOp;
        return true;
    }
    bool CloseBlock(ShaderOp endOp) {
        if (!m_depth || m_blockEnds[m_depth - 1] != endOp) return false;
        --m_depth;
        return true;
    }

    static bool ReadsLoopCounter(const ShaderInstruction & instruction) {
        return std::any_of(instruction.source, instruction.source + instruction.sourceCount,
                           [](const ShaderOperand & source) {
                               return source.relative && source.relativeComponent == SHADER_BY_LOOP_COUNTER;
                           });
    }

    u32 GetIterations(u32 registerNumber) const {
        for (const ShaderInstruction & instruction : m_code) {
            if (instruction.op != SHADER_DEFI || instruction.dest.number != registerNumber) continue;
            return static_cast<u32>(
                std::clamp(static_cast<i32>(instruction.values[0]), 0, SHADER_MAX_LOOP_ITERATIONS));
        }
        return SHADER_MAX_LOOP_ITERATIONS;  // set by SetVertexShaderConstantI, so assume the maximum
    }

    const std::vector<ShaderInstruction> & m_code;
    Section m_subroutines[SHADER_FLOW_REGISTERS] = {};
    ShaderOp m_blockEnds[MAX_NESTED_BLOCKS] = {};  // the instructions that close the open blocks
    u32 m_depth = 0;
    u32 m_iterations = 1;  // iterations of the open loop
    bool m_isInLoop = false;
    bool m_isMain = false;
};

}  // namespace

bool ShaderFlowIsValid(const ShaderProgram & program, u32 * steps) {
    return FlowValidator(program).IsValid(steps);
}
