// vsinterpreter.h - a reference interpreter for the bytecode of vertex shaders.
//
// It shares only the constants in host/device/shader.h with the shader generator and the translator, so that it detects
// their errors.
#pragma once
#include "host/device/shader.h"
#include <cfloat>
#include <cmath>
#include <cstring>
#include <string>
#include <vector>

struct VsFloat4 {
    f32 v[4] = {};
};

// Executes a shader for one vertex. The caller fills inputs, constants, counts and flags, calls
// Run, and then reads error and the output registers. Run measures each instruction with Next, and
// Execute performs it and returns the position to continue at. Position 0 holds the version word,
// so 0 can mean stop. Nothing is reset by Run: registers, masks and error persist, so each run
// needs a new object.
struct VsMachine {
    VsFloat4 inputs[16];  // by register: v0 to v15
    VsFloat4 constants[256];
    i32 counts[16][4] = {};
    bool flags[16] = {};
    VsFloat4 temps[32], raster[2], colors[2], coords[8];
    // Bit n is set once input n was declared.
    u32 declared = 0;
    // Bit i is set once component i was written, which tells an output of 0 from one that was
    // never written.
    u32 rasterMask[2] = {}, colorMask[2] = {}, coordMask[8] = {};
    i32 address[4] = {};
    i32 counter = 0;
    std::string error;

    void Run(const std::vector<u32> & tokens) {
        m_tokens = tokens;
        if (tokens.empty() || (tokens[0] != SHADER_VS_1_1 && tokens[0] != SHADER_VS_2_0))
            return Fail("version");
        m_isVersion2 = tokens[0] == SHADER_VS_2_0;
        if (m_tokens.back() != SHADER_END) return Fail("end");
        // Stops before the last word, which is the end token.
        for (usize at = 1; error.empty() && at && at + 1 < m_tokens.size();) {
            const usize next = Next(at);
            at = next ? Execute(at, next) : 0;
        }
    }

private:
    struct Operand {
        u32 token;
        // The word after a relative operand in version 2, which names the index register. In
        // version 1 it stays 0 and so selects address[0].
        u32 relativeTo;
    };
    struct Loop {
        usize body;
        i32 remaining;
        i32 step;
    };

    void Fail(const char * reason) {
        // Keeps the first error, since later ones may only follow from it.
        if (error.empty()) error = reason;
    }

    u32 Op(usize at) const { return m_tokens[at] & 0xFFFF; }
    // The length of an instruction in words. Version 2 stores it in the instruction.
    u32 Length(usize at) const {
        // Bits 24 to 27 count the words after the first: a count of 3 makes 4 words.
        if (m_isVersion2) return 1 + (m_tokens[at] >> 24 & 0xF);
        // Compares the whole word, so an instruction with additional bits is unknown in version 1.
        // Its length 0 makes Next fail.
        switch (m_tokens[at]) {
        case SHADER_MOV:
        case SHADER_RCP:
        case SHADER_RSQ:
        case SHADER_DCL: return 3;
        case SHADER_MAD: return 5;
        case SHADER_DEF: return 6;
        case SHADER_ADD:
        case SHADER_MUL:
        case SHADER_DP3:
        case SHADER_DP4:
        case SHADER_MIN:
        case SHADER_MAX:
        case SHADER_SLT:
        case SHADER_M4X4:
        case SHADER_M4X3:
        case SHADER_M3X3: return 4;
        }
        return 0;
    }
    usize Next(usize at) {
        const usize next = at + Length(at);
        if (next == at || next >= m_tokens.size()) Fail("length");
        return error.empty() ? next : 0;
    }

    // Returns the position after the end of the block at `at`, or after alternativeEnd (ELSE).
    usize SkipBlock(usize at, u32 beginOp, u32 endOp, u32 alternativeEnd = SHADER_END) {
        // Counts the nested blocks. In IF, IF, ELSE, ENDIF, ELSE the inner ELSE is met at depth 1
        // and passed over; the outer one, at depth 0, ends the search.
        u32 depth = 0;
        for (at = Next(at); at && at + 1 < m_tokens.size(); at = Next(at)) {
            if (!depth && (Op(at) == endOp || Op(at) == alternativeEnd)) return Next(at);
            depth += Op(at) == beginOp;
            depth -= Op(at) == endOp;
        }
        Fail("block");
        return 0;
    }
    usize FindSubroutine(u32 number) {
        for (usize at = 1; at && at + 1 < m_tokens.size(); at = Next(at)) {
            if (Op(at) == SHADER_LABEL && (m_tokens[at + 1] & 0x7FF) == number) return Next(at);
        }
        Fail("label");
        return 0;
    }
    // The modifier NOT inverts the flag.
    bool TestFlag(u32 token) const { return flags[token & 15] != ((token >> 24 & 0xF) == SHADER_NOT); }

    usize EnterLoop(usize at, usize next, const i32 * count, u32 ends) {
        // A loop without iterations continues behind its end instruction, which therefore never
        // sees a loop that was not pushed.
        if (count[0] <= 0) return SkipBlock(at, Op(at), ends);
        m_loops.push_back({next, count[0], count[2]});
        return next;
    }

    // Returns the position of the next instruction, or 0 at the end.
    usize Execute(usize at, usize next) {
        const u32 * t = &m_tokens[at + 1];
        switch (Op(at)) {
        case SHADER_IF: return TestFlag(t[0]) ? next : SkipBlock(at, SHADER_IF, SHADER_ENDIF, SHADER_ELSE);
        // Reached only from the end of a branch that was taken, because a failed IF continues
        // behind the ELSE.
        case SHADER_ELSE: return SkipBlock(at, SHADER_IF, SHADER_ENDIF);
        case SHADER_ENDIF: return next;
        case SHADER_REP: return EnterLoop(at, next, counts[t[0] & 15], SHADER_ENDREP);
        case SHADER_LOOP:
            // The count register holds iterations, start and step. With 3, 10 and 2 the body sees
            // the counter at 10, 12 and 14. REP uses only the iterations.
            counter = counts[t[1] & 15][1];
            return EnterLoop(at, next, counts[t[1] & 15], SHADER_ENDLOOP);
        case SHADER_ENDLOOP: counter += m_loops.back().step; [[fallthrough]];
        case SHADER_ENDREP:
            if (--m_loops.back().remaining) return m_loops.back().body;
            m_loops.pop_back();
            return next;
        case SHADER_CALLNZ:
            if (!TestFlag(t[1])) return next;
            [[fallthrough]];
        case SHADER_CALL: m_returns.push_back(next); return FindSubroutine(t[0] & 0x7FF);
        case SHADER_RET: {
            // Outside a subroutine, RET ends the program without an error.
            if (m_returns.empty()) return 0;
            const usize caller = m_returns.back();
            m_returns.pop_back();
            return caller;
        }
        case SHADER_DCL: declared |= 1u << (t[1] & 0x7FF); return next;
        // Copies the four words as bits, replacing what the caller put into this constant.
        case SHADER_DEF: memcpy(constants[t[0] & 0xFF].v, t + 1, 16); return next;
        case SHADER_DEFI: memcpy(counts[t[0] & 15], t + 1, 16); return next;
        case SHADER_DEFB: flags[t[0] & 15] = t[1]; return next;
        default: Calculate(Op(at), t, &m_tokens[next]); return next;
        }
    }

    const VsFloat4 & Register(const Operand & operand, u32 offset) {
        static const VsFloat4 none;
        const u32 token = operand.token;
        u32 number = (token & 0x7FF) + offset;
        switch (token >> 28 & 7) {
        case SHADER_TEMP: return temps[number & 31];
        case SHADER_INPUT:
            // The error is recorded, but the value is still returned, so that the instruction can
            // be completed. Run stops after it.
            if (!(declared >> number & 1)) Fail("input was not declared");
            return inputs[number & 15];
        case SHADER_CONST:
            if (token & SHADER_RELATIVE) {
                const bool byCounter = (operand.relativeTo >> 8 & 0x18) == (SHADER_LOOP_COUNTER & 0x18);
                number += byCounter ? counter : address[operand.relativeTo >> 16 & 3];
            }
            // Also catches negative indices: constant 2 with the offset -3 wraps around to a huge
            // unsigned number.
            if (number >= 256) break;
            return constants[number];
        }
        Fail("source register");
        return none;
    }
    VsFloat4 Source(const Operand & operand, u32 offset = 0) {
        const VsFloat4 & reg = Register(operand, offset);
        const u32 token = operand.token;
        VsFloat4 value;
        // Each component selects its source with two bits, from bit 16 on: the selector 0xE4 keeps
        // the order x, y, z, w. Any modifier counts as negation.
        for (u32 i = 0; i < 4; i++)
            value.v[i] = reg.v[token >> (16 + 2 * i) & 3] * (token >> 24 & 0xF ? -1.0f : 1.0f);
        return value;
    }
    void Write(u32 op, u32 token, const VsFloat4 & value) {
        const u32 number = token & 0x7FF;
        const u32 mask = token >> 16 & 15;
        VsFloat4 * reg = nullptr;
        switch (token >> 28 & 7) {
        case SHADER_TEMP: reg = &temps[number & 31]; break;
        case SHADER_ADDRESS:
            for (u32 i = 0; i < 4; i++) {
                // MOVA rounds to the nearest integer and MOV rounds down: 2.7 becomes 3 or 2.
                const f32 exact = value.v[i] + (op == SHADER_MOVA ? 0.5f : 0);
                if (mask >> i & 1) address[i] = static_cast<i32>(std::floor(exact));
            }
            return;
        case SHADER_RASTER_OUT: reg = &raster[number & 1], rasterMask[number & 1] |= mask; break;
        case SHADER_COLOR_OUT: reg = &colors[number & 1], colorMask[number & 1] |= mask; break;
        case SHADER_TEXCOORD_OUT: reg = &coords[number & 7], coordMask[number & 7] |= mask; break;
        default: return Fail("destination register");
        }
        for (u32 i = 0; i < 4; i++)
            if (mask >> i & 1) reg->v[i] = value.v[i];
    }
    static f32 Dot(const VsFloat4 & a, const VsFloat4 & b, u32 count) {
        f32 sum = 0;
        for (u32 i = 0; i < count; i++) sum += a.v[i] * b.v[i];
        return sum;
    }
    void Calculate(u32 op, const u32 * t, const u32 * end) {
        Operand sources[3] = {};
        VsFloat4 values[3];
        u32 count = 0;
        for (const u32 * at = t + 1; at < end && count < 3; ++count) {
            sources[count].token = *at++;
            // The index word must be consumed here, or it would be taken for the next operand.
            if ((sources[count].token & SHADER_RELATIVE) && m_isVersion2) sources[count].relativeTo = *at++;
            values[count] = Source(sources[count]);
        }
        const auto & [a, b, c] = values;
        // The result is collected apart from the registers and written after all components are
        // computed, so the destination may also be a source.
        VsFloat4 out;
        for (u32 i = 0; i < 4; i++) {
            f32 & o = out.v[i];
            switch (op) {
            case SHADER_MOV:
            case SHADER_MOVA: o = a.v[i]; break;
            case SHADER_ADD: o = a.v[i] + b.v[i]; break;
            case SHADER_MUL: o = a.v[i] * b.v[i]; break;
            case SHADER_MAD: o = a.v[i] * b.v[i] + c.v[i]; break;
            case SHADER_MIN: o = std::fmin(a.v[i], b.v[i]); break;
            case SHADER_MAX: o = std::fmax(a.v[i], b.v[i]); break;
            case SHADER_SLT: o = a.v[i] < b.v[i] ? 1.0f : 0.0f; break;
            // Scalar instructions read the last component after the swizzle. Zero gives FLT_MAX
            // instead of infinity.
            case SHADER_RCP: o = a.v[3] ? 1 / a.v[3] : FLT_MAX; break;
            case SHADER_RSQ: o = a.v[3] ? 1 / std::sqrt(std::fabs(a.v[3])) : FLT_MAX; break;
            case SHADER_DP3: o = Dot(a, b, 3); break;
            case SHADER_DP4: o = Dot(a, b, 4); break;
            // Row i of the matrix is i registers after the named one: a matrix at constant 4 uses
            // 4 to 7.
            case SHADER_M4X4: o = Dot(a, Source(sources[1], i), 4); break;
            // The fourth row is not read, so the matrix may begin as late as constant 253.
            case SHADER_M4X3: o = i < 3 ? Dot(a, Source(sources[1], i), 4) : 0; break;
            case SHADER_M3X3: o = i < 3 ? Dot(a, Source(sources[1], i), 3) : 0; break;
            default: Fail("instruction"); return;
            }
        }
        Write(op, t[0], out);
    }

    // A copy that stays unchanged during Run, because Execute and Calculate hold pointers into it.
    std::vector<u32> m_tokens;
    // The innermost loop is last, and the end instructions act on that one.
    std::vector<Loop> m_loops;
    std::vector<usize> m_returns;
    bool m_isVersion2 = false;
};
