// vsinterpreter.h - runs a vs_1_1 program word by word, as its bytecode is defined.
//
// It shares nothing with the generator but the numbers of shadertoken.h, so that it finds what the
// generator misunderstands. Registers that a program reads before it writes them are an error.
#pragma once
#include "host/shader.h"
#include <cfloat>
#include <cmath>
#include <cstring>
#include <string>
#include <vector>

// Executes the tokens of a vertex shader on the CPU: a test fills the inputs and constants, calls
// Run and then looks at the output registers, their masks and the error. Run walks the tokens by
// the size that Length gives and hands each instruction to Step, which fetches operands through
// Source and Register, computes four components and stores them through Write. The first failure
// is kept in the error and ends the run. Run resets nothing, so registers, masks and an old error
// carry over if a machine is used again.
struct VsFloat4 {
    f32 v[4] = {};
};

struct VsMachine {
    VsFloat4    inputs[16];  // by register: v0 to v15
    VsFloat4    constants[256];
    VsFloat4    temps[32], raster[2], colors[2], coords[8];
    // One bit per input register, set by SHADER_DCL; Register refuses an input whose bit is clear.
    u32         declared = 0;
    // Collect the components written to each output, which tells a written 0 from a component that
    // was left alone.
    u32         rasterMask[2] = {}, colorMask[2] = {}, coordMask[8] = {};
    i32         address = 0;
    std::string error;

    void Run(const std::vector<u32> & tokens) {
        usize at = 1;
        if (tokens.empty() || tokens[0] != SHADER_VS_1_1) return Fail("version");
        while (at < tokens.size() && tokens[at] != SHADER_END) {
            const u32 op = tokens[at];
            const u32 length = Length(op);
            // At least one token has to follow each instruction, so a program that breaks off
            // before SHADER_END fails here instead of being read past its end.
            if (!length || at + length >= tokens.size()) return Fail("length");
            Step(op, &tokens[at + 1]);
            if (!error.empty()) return;
            at += length;
        }
        if (at + 1 != tokens.size()) Fail("end");
    }

private:
    void Fail(const char * what) {
        if (error.empty()) error = what;
    }
    static u32 Length(u32 op) {
        switch (op) {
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
    const VsFloat4 & Register(u32 token, u32 offset) {
        static const VsFloat4 none;
        const u32             number = (token & 0x7FF) + offset;
        switch (token >> 28 & 7) {
        case SHADER_TEMP: return temps[number & 31];
        case SHADER_INPUT:
            if (!(declared >> number & 1)) Fail("input was not declared");
            return inputs[number & 15];
        case SHADER_CONST: {
            // A negative sum wraps to a huge unsigned number, so one comparison covers both ends:
            // constant 2 with an address of -3 gives 0xFFFFFFFF and fails.
            const u32 index = number + (token & SHADER_RELATIVE ? address : 0);
            if (index >= 256) break;
            return constants[index];
        }
        }
        Fail("source register");
        return none;
    }
    VsFloat4 Source(u32 token, u32 offset = 0) {
        const VsFloat4 & reg = Register(token, offset);
        VsFloat4         value;
        // Two bits per component choose what it reads, lowest pair first: 0xE4 keeps the order x,
        // y, z, w, and 0 gives x four times.
        for (u32 i = 0; i < 4; i++)
            value.v[i] = reg.v[token >> (16 + 2 * i) & 3] * (token >> 24 & 0xF ? -1.0f : 1.0f);
        return value;
    }
    void Write(u32 token, const VsFloat4 & value) {
        const u32  number = token & 0x7FF;
        const u32  mask = token >> 16 & 15;
        VsFloat4 * reg = nullptr;
        switch (token >> 28 & 7) {
        case SHADER_TEMP: reg = &temps[number & 31]; break;
        // Rounds down, not towards zero: -0.5 becomes -1.
        case SHADER_ADDRESS: address = static_cast<i32>(std::floor(value.v[0])); return;
        case SHADER_RASTER: reg = &raster[number & 1], rasterMask[number & 1] |= mask; break;
        case SHADER_COLOR: reg = &colors[number & 1], colorMask[number & 1] |= mask; break;
        case SHADER_TEXOUT: reg = &coords[number & 7], coordMask[number & 7] |= mask; break;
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
    void Step(u32 op, const u32 * t) {
        VsFloat4 out, a, b, c;
        if (op == SHADER_DCL) {
            declared |= 1u << (t[1] & 0x7FF);
            return;
        }
        if (op == SHADER_DEF) {
            memcpy(constants[t[0] & 0xFF].v, t + 1, 16);
            return;
        }
        a = Source(t[1]);
        // These three have a single source; t[2] would already belong to the next instruction.
        if (op != SHADER_MOV && op != SHADER_RCP && op != SHADER_RSQ) b = Source(t[2]);
        if (op == SHADER_MAD) c = Source(t[3]);
        // The whole result is built in a separate value, so an instruction may overwrite a
        // register that it also reads.
        for (u32 i = 0; i < 4; i++) {
            f32 & o = out.v[i];
            switch (op) {
            case SHADER_MOV: o = a.v[i]; break;
            case SHADER_ADD: o = a.v[i] + b.v[i]; break;
            case SHADER_MUL: o = a.v[i] * b.v[i]; break;
            case SHADER_MAD: o = a.v[i] * b.v[i] + c.v[i]; break;
            case SHADER_MIN: o = std::fmin(a.v[i], b.v[i]); break;
            case SHADER_MAX: o = std::fmax(a.v[i], b.v[i]); break;
            case SHADER_SLT: o = a.v[i] < b.v[i] ? 1.0f : 0.0f; break;
            case SHADER_RCP: o = a.v[3] ? 1 / a.v[3] : FLT_MAX; break;
            case SHADER_RSQ: o = a.v[3] ? 1 / std::sqrt(std::fabs(a.v[3])) : FLT_MAX; break;
            case SHADER_DP3: o = Dot(a, b, 3); break;
            case SHADER_DP4: o = Dot(a, b, 4); break;
            case SHADER_M4X4: o = Dot(a, Source(t[2], i), 4); break;
            // There is no fourth row: the component is 0, and the register after the third is not
            // fetched, as it may lie beyond the constants.
            case SHADER_M4X3: o = i < 3 ? Dot(a, Source(t[2], i), 4) : 0; break;
            case SHADER_M3X3: o = i < 3 ? Dot(a, Source(t[2], i), 3) : 0; break;
            }
        }
        Write(t[0], out);
    }
};
