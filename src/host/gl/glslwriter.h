// glslwriter.h - translates the instructions of a shader to GLSL statements.
//
// The statements use names that glsl.cpp declares. Vertex shaders: v (inputs), c (constants), counts, flags. Pixel
// shaders: D (colours), T (texture coordinates), p (constants), s (samplers). Both: d, b (definitions). Results:
// oPos, oFog, oD, oT or color, depth, killed.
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
    // stages: for pixel shaders 1.x, else unused.
    GlslWriter(const ShaderProgram & program, const GlslStage * stages)
        : m_program(program), m_stages(stages) {}
    std::string FormatDeclarations() const;
    std::string WriteStatements();  // subroutines begin new functions; the last function is left open

private:
    bool IsPs1() const { return m_program.isPixelShader && m_program.major == 1; }
    bool UsesTempRegister(u32 number) const;
    std::string FormatRegister(const ShaderOperand & operand, u32 row = 0) const;
    std::string FormatConstant(const ShaderOperand & operand, u32 row) const;
    std::string FormatSource(const ShaderOperand & source, u32 row = 0) const;
    std::string FormatSample(u32 sampler, bool cube, const std::string & coordinates) const;
    u32 GetSamplerKind(u32 sampler) const;

    void WriteInstruction(const ShaderInstruction & instruction);
    // value: an expression with four components. The target's mask selects from them.
    void WriteAssignment(const ShaderInstruction & instruction, const std::string & value);
    void WriteMatrixProduct(const ShaderInstruction & instruction, const char * dotFunction);
    void WriteAddressRegister(const ShaderInstruction & instruction);
    void WriteSample(const ShaderInstruction & instruction);
    void WriteKill(const std::string & coordinates);

    // Flow control (glslwriterflow.cpp).
    bool DefinesRegister(ShaderOp op, u32 number) const;
    std::string FormatCondition(const ShaderOperand & flag) const;
    bool WriteIfFlowControl(const ShaderInstruction & instruction);  // false: another instruction

    // Pixel shaders 1.x (glslwriterps1.cpp).
    std::string FormatCoordinates(u32 stage) const;
    std::string FormatStageSample(u32 stage, const std::string & coordinates) const;
    std::string ApplyModifier(std::string text, ShaderModifier modifier) const;
    bool WritePs1Texture(const ShaderInstruction & instruction);  // false: another instruction
    void WritePs1MatrixRow(const ShaderInstruction & instruction);

    const ShaderProgram & m_program;
    const GlslStage * m_stages;
    std::string m_text;
    std::string m_delayedWrites;  // assignments that follow the coissued instruction
    bool m_delaysWrites = false;
    u32 m_delayedCount = 0;    // makes the names of delayed values unique
    u32 m_matrixRowCount = 0;  // rows of the texture matrix so far
};
