#include "host/device/shaderflow.h"
#include <algorithm>

namespace {

constexpr u32 BLOCKS_MAX = 16;    // inside each other
constexpr u64 LENGTH_MAX = 1024;  // four times what the device model promises
constexpr u64 STEPS_MAX = 65535;  // what it promises

struct Section {  // the main part, or a subroutine
    bool exists;
    bool hasLoop;
    u64 length;
    u64 steps;
};

// A matrix takes a step for each row.
u32 StepsOf(const ShaderInstruction & i) { return std::max(ShaderMatrixRows(i.op), 1u); }

// What it costs to compile, in plain instructions; the weights are those of a software renderer.
u32 LengthOf(const ShaderInstruction & i) {
    constexpr u32 LOOP = 48, COMPUTED_REGISTER = 4;
    if (i.op == SHADER_REP || i.op == SHADER_LOOP) return LOOP;
    const auto computed = std::count_if(i.source, i.source + i.sources, [](auto & s) { return s.relative; });
    return StepsOf(i) * std::max(static_cast<u32>(computed) * COMPUTED_REGISTER, 1u);
}

class Flow {
public:
    explicit Flow(const ShaderProgram & program) : m_code(program.instructions) {}

    bool Holds(u32 * steps) {
        const usize mainEnd = EndOf(0);
        usize end;
        for (usize begin = mainEnd; begin < m_code.size(); begin = end) {
            end = EndOf(begin + 1);
            Section & subroutine = m_subroutines[m_code[begin].source[0].number];
            if (subroutine.exists || m_code[end - 1].op != SHADER_RET) return false;
            if (!Walk(begin + 1, end, &subroutine)) return false;
            subroutine.exists = true;
        }
        if (mainEnd < m_code.size() && (!mainEnd || m_code[mainEnd - 1].op != SHADER_RET)) return false;
        m_isMain = true;
        Section main = {};
        if (!Walk(0, mainEnd, &main) || main.length > LENGTH_MAX || main.steps > STEPS_MAX) return false;
        *steps = static_cast<u32>(main.steps);
        return true;
    }

private:
    usize EndOf(usize begin) const {
        while (begin < m_code.size() && m_code[begin].op != SHADER_LABEL) ++begin;
        return begin;
    }

    bool Walk(usize begin, usize end, Section * section) {
        m_depth = 0;
        m_inLoop = false;
        m_turns = 1;
        for (usize i = begin; i < end; ++i) {
            section->length += LengthOf(m_code[i]);
            section->steps += m_turns * StepsOf(m_code[i]);
            const bool ends = m_code[i].op == SHADER_RET;
            if (ends ? i + 1 != end : !Step(m_code[i], section)) return false;
        }
        return !m_depth;
    }

    bool Step(const ShaderInstruction & i, Section * section) {
        switch (i.op) {
        case SHADER_IF: return Open(SHADER_ENDIF);
        case SHADER_ELSE: return Close(SHADER_ENDIF) && Open(SHADER_ELSE);
        case SHADER_ENDIF: return Close(SHADER_ELSE) || Close(SHADER_ENDIF);
        case SHADER_REP:
        case SHADER_LOOP:
            if (m_inLoop) return false;
            m_inLoop = section->hasLoop = true;
            m_turns = TurnsOf(i.source[i.sources - 1].number);
            return Open(i.op == SHADER_REP ? SHADER_ENDREP : SHADER_ENDLOOP);
        case SHADER_ENDREP:
        case SHADER_ENDLOOP:
            m_inLoop = false;
            m_turns = 1;
            return Close(i.op);
        case SHADER_CALL:
        case SHADER_CALLNZ: {
            const Section & called = m_subroutines[i.source[0].number];
            section->length += called.length;
            section->steps += m_turns * called.steps;
            return m_isMain && called.exists && !(m_inLoop && called.hasLoop);
        }
        default: return m_inLoop || !m_isMain || !ReadsCounter(i);
        }
    }

    bool Open(ShaderOp end) {
        if (m_depth == BLOCKS_MAX) return false;
        m_ends[m_depth++] = end;
        return true;
    }
    bool Close(ShaderOp end) {
        if (!m_depth || m_ends[m_depth - 1] != end) return false;
        --m_depth;
        return true;
    }

    static bool ReadsCounter(const ShaderInstruction & i) {
        return std::any_of(i.source, i.source + i.sources, [](const ShaderOperand & source) {
            return source.relative && source.relativeComponent == SHADER_BY_LOOP_COUNTER;
        });
    }

    u32 TurnsOf(u32 number) const {
        for (const ShaderInstruction & i : m_code) {
            if (i.op != SHADER_DEFI || i.dest.number != number) continue;
            return static_cast<u32>(std::clamp(static_cast<i32>(i.values[0]), 0, SHADER_MAX_LOOP_ITERATIONS));
        }
        return SHADER_MAX_LOOP_ITERATIONS;  // whatever the device holds then
    }

    const std::vector<ShaderInstruction> & m_code;
    Section m_subroutines[SHADER_FLOW_REGISTERS] = {};
    ShaderOp m_ends[BLOCKS_MAX] = {};  // what closes the open blocks
    u32 m_depth = 0;
    u32 m_turns = 1;  // of the loop that is open
    bool m_inLoop = false;
    bool m_isMain = false;
};

}  // namespace

bool ShaderFlowHolds(const ShaderProgram & program, u32 * steps) { return Flow(program).Holds(steps); }
