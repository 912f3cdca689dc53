// glslwriter.h - writes a program's instructions as statements for OpenGL.
//
// The statements use the names that glsl.cpp declares around them: v, c, counts, flags (vertex program:
// inputs, constants), D, T, p, s (pixel program: colours, coordinates, constants, samplers), d, b
// (definitions), and for results oPos, oFog, oD, oT or color, depth, killed.
#pragma once
#include "host/gl/glsl.h"
#include <algorithm>
#include <cstdio>
#include <string>

std::string GlslFormat(const char * format, auto... values) {
    char text[512];
    const int length = std::snprintf(text, sizeof text, format, values...);
    return std::string(text, static_cast<usize>(std::clamp<int>(length, 0, sizeof text - 1)));
}

class GlslWriter {
public:
    // Stages: what version 1 of pixel programs takes from the device's states.
    GlslWriter(const ShaderProgram & program, const GlslStage * stages)
        : m_program(program), m_stages(stages) {}
    std::string Registers() const;
    std::string Body();  // after a label the text of a function of its own

private:
    bool IsOldPixel() const { return m_program.pixel && m_program.major == 1; }
    bool UsesTemp(u32 number) const;
    std::string Register(const ShaderOperand & operand, u32 row = 0) const;
    std::string Constant(const ShaderOperand & operand, u32 row) const;
    std::string Source(const ShaderOperand & source, u32 row = 0) const;
    std::string Sampled(u32 sampler, bool cube, const std::string & at) const;
    u32 SamplerKind(u32 sampler) const;

    void Write(const ShaderInstruction & i);
    // Of four components; the mask picks.
    void Assign(const ShaderInstruction & i, const std::string & value);
    void WriteMatrix(const ShaderInstruction & i, const char * product);
    void WriteAddress(const ShaderInstruction & i);
    void WriteSample(const ShaderInstruction & i);
    void WriteKill(const std::string & coordinates);

    // Blocks and subroutines (glslwriterflow.cpp).
    bool Defines(ShaderOp op, u32 number) const;
    std::string Condition(const ShaderOperand & flag) const;
    bool WriteFlow(const ShaderInstruction & i);  // false: no such instruction

    // Version 1 of pixel programs (glslwriterps1.cpp).
    std::string Coordinates(u32 stage) const;
    std::string SampledByStage(u32 stage, const std::string & at) const;
    std::string OldSource(std::string text, ShaderModifier modifier) const;
    bool WriteOldTexture(const ShaderInstruction & i);  // false: no such instruction
    void WriteOldMatrix(const ShaderInstruction & i);

    const ShaderProgram & m_program;
    const GlslStage * m_stages;
    std::string m_text;
    std::string m_held;  // assignments that wait for the paired instruction
    bool m_holds = false;
    u32 m_heldCount = 0;  // each held value has a name of its own
    u32 m_rows = 0;       // of a texture matrix, read so far
};
