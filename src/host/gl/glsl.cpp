#include "host/gl/glslwriter.h"
#include <algorithm>
#include <bit>
#include <cfloat>
#include <charconv>
#include <cmath>
#include <cstdio>
#include <cstring>

// Vertex shaders.

u32 GlslAttributeLocation(u32 usage, u32 usageIndex) {
    switch (usage) {
    case D3DDECLUSAGE_POSITION: return usageIndex ? GLSL_NO_ATTRIBUTE : GLSL_POSITION;
    case D3DDECLUSAGE_BLENDINDICES: return usageIndex ? GLSL_NO_ATTRIBUTE : GLSL_BLENDINDICES;
    case D3DDECLUSAGE_NORMAL: return usageIndex ? GLSL_NO_ATTRIBUTE : GLSL_NORMAL;
    case D3DDECLUSAGE_TANGENT: return usageIndex ? GLSL_NO_ATTRIBUTE : GLSL_TANGENT;
    case D3DDECLUSAGE_BINORMAL: return usageIndex ? GLSL_NO_ATTRIBUTE : GLSL_BINORMAL;
    case D3DDECLUSAGE_COLOR: return usageIndex < 2 ? GLSL_COLOR + usageIndex : GLSL_NO_ATTRIBUTE;
    case D3DDECLUSAGE_TEXCOORD: return usageIndex < 8 ? GLSL_TEXCOORD + usageIndex : GLSL_NO_ATTRIBUTE;
    default: return GLSL_NO_ATTRIBUTE;
    }
}

static const char s_version[] = "#version 330 core\n";

// positionOffset: half a pixel in x and y, depth bias in z. viewport: position and size of the viewport in pixels.
static const char s_vertexHead[] = R"(
invariant gl_Position;
uniform vec4 positionOffset;
uniform vec4 viewport;
out vec4 D0;
out vec4 D1;
out vec4 T0;
out vec4 T1;
out vec4 T2;
out vec4 T3;
out vec4 T4;
out vec4 T5;
out vec4 T6;
out vec4 T7;
out float fog;
)";

static const char s_vertexTail[] = R"(
    D0 = clamp(oD0, 0.0, 1.0);
    D1 = clamp(oD1, 0.0, 1.0);
    fog = clamp(oFog.x, 0.0, 1.0);
    T0 = oT0; T1 = oT1; T2 = oT2; T3 = oT3; T4 = oT4; T5 = oT5; T6 = oT6; T7 = oT7;
    gl_Position = vec4(oPos.x + oPos.w * positionOffset.x,
                       oPos.w * positionOffset.y - oPos.y,
                       2.0 * (oPos.z + oPos.w * positionOffset.z) - oPos.w,
                       oPos.w);
}
)";

// Values of outputs that the shader does not write: white diffuse, black specular, no fog.
static const char s_vertexOutputs[] = R"(
const vec4 DEFAULT_OUTPUT = vec4(0.0, 0.0, 0.0, 1.0);
vec4 oPos = DEFAULT_OUTPUT;
vec4 oFog = vec4(1.0);
vec4 oPts = vec4(1.0);
vec4 oD0 = vec4(1.0);
vec4 oD1 = vec4(0.0);
vec4 oT0 = DEFAULT_OUTPUT, oT1 = DEFAULT_OUTPUT, oT2 = DEFAULT_OUTPUT, oT3 = DEFAULT_OUTPUT;
vec4 oT4 = DEFAULT_OUTPUT, oT5 = DEFAULT_OUTPUT, oT6 = DEFAULT_OUTPUT, oT7 = DEFAULT_OUTPUT;
)";

// rcp, rsq, lg2 and finitePow return finite values, because 0 times their result must be 0.
static const char s_functions[] = R"(
const float MAX_FLOAT = 3.402823466e+38;
float rcp(float x) { return x == 0.0 ? MAX_FLOAT : clamp(1.0 / x, -MAX_FLOAT, MAX_FLOAT); }
float rsq(float x) { return x == 0.0 ? MAX_FLOAT : min(inversesqrt(abs(x)), MAX_FLOAT); }
float lg2(float x) { return x == 0.0 ? -MAX_FLOAT : log2(abs(x)); }
float finitePow(float x, float y) { return min(exp2(y * lg2(x)), MAX_FLOAT); }
float dp3(vec4 a, vec4 b) { return a.x * b.x + a.y * b.y + a.z * b.z; }
float dp4(vec4 a, vec4 b) { return a.x * b.x + a.y * b.y + a.z * b.z + a.w * b.w; }
vec4 expParts(float x) { return vec4(exp2(floor(x)), fract(x), exp2(x), 1.0); }
vec4 logParts(float x) {
    float exponent = floor(lg2(x));
    return vec4(exponent, abs(x) * exp2(-exponent), lg2(x), 1.0);
}
vec3 reflected(vec3 normal, vec3 eye) { return 2.0 * dot(normal, eye) * rcp(dot(normal, normal)) * normal - eye; }
vec4 lit(vec4 s) {
    float power = clamp(s.w, -127.9961, 127.9961);
    return vec4(1.0, max(s.x, 0.0), s.x > 0.0 && s.y > 0.0 ? pow(s.y, power) : 0.0, 1.0);
}
)";

namespace {

// Decimal digits that convert back to the same float, in any locale. Not uintBitsToFloat: some compilers refuse it in
// constants. NaN becomes 0, infinity the largest finite number.
std::string FormatFloatLiteral(u32 bits) {
    const f32 value = std::bit_cast<f32>(bits);
    const f32 finite = std::isnan(value) ? 0 : std::clamp(value, -FLT_MAX, FLT_MAX);
    char text[32];
    return {text, std::to_chars(text, std::end(text), finite, std::chars_format::scientific).ptr};
}

std::string FormatDefinition(const ShaderInstruction & instruction) {
    if (instruction.op == SHADER_DEFB)
        return GlslFormat("const bool b%u = %s;\n", instruction.dest.number,
                          instruction.values[0] ? "true" : "false");
    std::string text = GlslFormat("const vec4 d%u = vec4(", instruction.dest.number);
    for (u32 component = 0; component < 4; ++component)
        text += FormatFloatLiteral(instruction.values[component]) + (component < 3 ? ", " : ");\n");
    return text;
}

std::string FormatDefinitions(const ShaderProgram & program) {
    std::string text;
    std::vector<bool> isDefined(SHADER_REGISTER_FILE_COUNT * DEVICE_VERTEX_CONSTANTS);
    for (const ShaderInstruction & instruction : program.instructions) {
        if (instruction.op != SHADER_DEF && instruction.op != SHADER_DEFB) continue;
        const usize index = instruction.dest.file * DEVICE_VERTEX_CONSTANTS + instruction.dest.number;
        if (!isDefined[index]) text += FormatDefinition(instruction);
        isDefined[index] = true;
    }
    return text;
}

}  // namespace

u32 GlslCountVertexConstants(const ShaderProgram & program) {
    u32 count = 0;
    for (const ShaderInstruction & instruction : program.instructions) {
        for (u32 sourceIndex = 0; sourceIndex < instruction.sourceCount; ++sourceIndex) {
            const ShaderOperand & source = instruction.source[sourceIndex];
            if (source.file != SHADER_CONST) continue;
            if (source.relative) return DEVICE_VERTEX_CONSTANTS;
            count =
                std::max(count, source.number +
                                    (sourceIndex == 1 ? std::max(ShaderMatrixRows(instruction.op), 1u) : 1));
        }
    }
    return std::min(count, DEVICE_VERTEX_CONSTANTS);
}

template <class Value>
static void ApplyDefinitions(const ShaderProgram & program, ShaderOp op, Value (*registers)[4]) {
    // The first definition of a register wins, so they are applied in reverse order.
    for (auto definition = program.instructions.rbegin(); definition != program.instructions.rend();
         ++definition) {
        if (definition->op == op)
            std::memcpy(registers[definition->dest.number], definition->values, sizeof definition->values);
    }
}

void GlslApplyDefinitions(const ShaderProgram & program, f32 (*constants)[4]) {
    ApplyDefinitions(program, SHADER_DEF, constants);
}
void GlslApplyDefinitions(const ShaderProgram & program, i32 (*counts)[4]) {
    ApplyDefinitions(program, SHADER_DEFI, counts);
}

static std::string FormatInputDeclarations(const ShaderProgram & program) {
    constexpr u32 REGISTERS = 16;
    u32 locations[REGISTERS];
    std::fill_n(locations, REGISTERS, GLSL_NO_ATTRIBUTE);
    for (const ShaderInstruction & instruction : program.instructions) {
        if (instruction.op == SHADER_DCL)
            locations[instruction.dest.number] =
                GlslAttributeLocation(instruction.usage, instruction.usageIndex);
    }
    std::string text;
    for (u32 i = 0; i < REGISTERS; ++i) {
        // Registers that read the same vertex element share one input.
        const u32 firstRegister =
            static_cast<u32>(std::find(locations, locations + i, locations[i]) - locations);
        if (locations[i] == GLSL_NO_ATTRIBUTE) {
            text += GlslFormat("const vec4 v%u = vec4(0.0, 0.0, 0.0, 1.0);\n", i);
        } else if (firstRegister < i) {
            text += GlslFormat("#define v%u v%u\n", i, firstRegister);
        } else {
            text += GlslFormat("layout(location = %u) in vec4 v%u;\n", locations[i], i);
        }
    }
    return text;
}

std::string GlslVertexShader(const ShaderProgram & program) {
    std::string text = std::string(s_version) + s_vertexHead + s_functions + FormatInputDeclarations(program);
    text += GlslFormat("uniform vec4 c[%u];\n", std::max(GlslCountVertexConstants(program), 1u));
    text +=
        "uniform int flags[16];\nuniform ivec4 counts[16];\n" + FormatDefinitions(program) + s_vertexOutputs;
    GlslWriter writer(program, nullptr);
    text += writer.FormatDeclarations() + "void program() {\n" + writer.WriteStatements();
    return text + "}\nvoid main() {\n    program();" + s_vertexTail;
}

std::string GlslPassthroughVertexShader(GlslPositionSpace space, bool hasColor) {
    std::string text = std::string(s_version) + s_vertexHead;
    text += "layout(location = 0) in vec4 position;\n";
    if (hasColor) text += "layout(location = 5) in vec4 diffuse;\n";
    for (u32 i = 0; i < 8; ++i)
        text += GlslFormat("layout(location = %u) in vec4 t%u;\n", GLSL_TEXCOORD + i, i);
    text += std::string(s_vertexOutputs) + "void main() {\n";
    if (space == GlslPositionSpace::Screen) {
        text += R"(
    float w = position.w == 0.0 ? 1.0 : 1.0 / position.w;
    vec2 fraction = (position.xy - viewport.xy) / viewport.zw;
    oPos = vec4((fraction.x * 2.0 - 1.0) * w, (1.0 - fraction.y * 2.0) * w, position.z * w, w);
)";
    } else {
        text += "    oPos = vec4(position.xyz, 1.0);\n";
    }
    if (hasColor) text += "    oD0 = diffuse;\n";
    return text + "    oT0 = t0; oT1 = t1; oT2 = t2; oT3 = t3; oT4 = t4; oT5 = t5; oT6 = t6; oT7 = t7;\n" +
           s_vertexTail;
}

// Pixel shaders.

static const char s_pixelHead[] = R"(
in vec4 D0;
in vec4 D1;
in vec4 T0;
in vec4 T1;
in vec4 T2;
in vec4 T3;
in vec4 T4;
in vec4 T5;
in vec4 T6;
in vec4 T7;
in float fog;
out vec4 result;
uniform vec4 factor;
uniform vec4 fogColor;
uniform int alphaReference;
uniform vec4 bump[8];
uniform vec2 luminance[8];
)";

void GlslSetStageTextures(const u32 (*states)[D3DTSS_COUNT], u32 cubeMask, GlslStage * stages) {
    for (u32 i = 0; i < DEVICE_STAGES; ++i) {
        stages[i].projected = states[i][D3DTSS_TEXTURETRANSFORMFLAGS] & D3DTTFF_PROJECTED;
        stages[i].cube = cubeMask >> i & 1;
    }
}

void GlslSetStages(const u32 (*states)[D3DTSS_COUNT], u32 cubeMask, GlslStage * stages) {
    constexpr u32 ARGUMENT_MASK = 0x1F;
    std::memset(stages, 0, sizeof(GlslStage) * DEVICE_STAGES);
    for (u32 i = 0; i < DEVICE_STAGES; ++i) {
        const u32 * state = states[i];
        const u32 colorOp = state[D3DTSS_COLOROP];
        if (colorOp == D3DTOP_DISABLE || !colorOp || colorOp > D3DTOP_BUMPENVMAP) return;
        GlslStage & stage = stages[i];
        stage.colorOp = static_cast<u8>(colorOp);
        stage.colorArg1 = state[D3DTSS_COLORARG1] & ARGUMENT_MASK;
        stage.colorArg2 = state[D3DTSS_COLORARG2] & ARGUMENT_MASK;
        stage.alphaOp = static_cast<u8>(std::min(state[D3DTSS_ALPHAOP], 255u));
        stage.alphaArg1 = state[D3DTSS_ALPHAARG1] & ARGUMENT_MASK;
        stage.alphaArg2 = state[D3DTSS_ALPHAARG2] & ARGUMENT_MASK;
        stage.projected = state[D3DTSS_TEXTURETRANSFORMFLAGS] & D3DTTFF_PROJECTED;
        stage.cube = cubeMask >> i & 1;
    }
}

static std::string FormatStageArgument(u8 argument) {
    const char * name = "current";
    switch (argument & D3DTA_SELECTMASK) {
    case D3DTA_DIFFUSE: name = "D0"; break;
    case D3DTA_TEXTURE: name = "texel"; break;
    case D3DTA_TFACTOR: name = "factor"; break;
    default: break;
    }
    return argument & D3DTA_COMPLEMENT ? std::string("(1.0 - ") + name + ")" : name;
}

// The expression has four components. The caller uses its colour or its alpha.
static std::string FormatStageOperation(u8 op, const std::string & a, const std::string & b) {
    switch (op) {
    case D3DTOP_SELECTARG1: return a;
    case D3DTOP_SELECTARG2: return b;
    case D3DTOP_MODULATE: return a + " * " + b;
    case D3DTOP_MODULATE2X: return a + " * " + b + " * 2.0";
    case D3DTOP_ADD: return a + " + " + b;
    case D3DTOP_ADDSMOOTH: return a + " + " + b + " - " + a + " * " + b;
    case D3DTOP_BLENDTEXTUREALPHA: return "mix(" + b + ", " + a + ", texel.a)";
    case D3DTOP_BLENDTEXTUREALPHAPM: return a + " + " + b + " * (1.0 - texel.a)";
    case D3DTOP_BLENDCURRENTALPHA: return "mix(" + b + ", " + a + ", current.a)";
    case D3DTOP_MODULATEALPHA_ADDCOLOR: return a + " + " + a + ".a * " + b;
    default: return "current";  // also BUMPENVMAP, which only shifts the next stage's texture coordinates
    }
}

static std::string FormatStages(const GlslPixelKey & key) {
    std::string text = "    vec4 current = D0;\n    vec4 texel;\n    vec2 shift = vec2(0.0);\n";
    for (u32 i = 0; i < DEVICE_STAGES && key.stages[i].colorOp; ++i) {
        const GlslStage & stage = key.stages[i];
        const std::string division = stage.projected ? GlslFormat(" / T%u.w", i) : "";
        if (stage.cube) {
            text += GlslFormat("    texel = texture(s%u, T%u.xyz%s);\n", i, i, division.c_str());
        } else {
            text += GlslFormat("    texel = texture(s%u, T%u.xy%s + shift);\n", i, i, division.c_str());
        }
        const std::string color = FormatStageOperation(stage.colorOp, FormatStageArgument(stage.colorArg1),
                                                       FormatStageArgument(stage.colorArg2));
        const std::string alpha = FormatStageOperation(stage.alphaOp, FormatStageArgument(stage.alphaArg1),
                                                       FormatStageArgument(stage.alphaArg2));
        text += "    current = clamp(vec4((" + color + ").rgb, (" + alpha + ").a), 0.0, 1.0);\n";
        const bool isBumpMap = stage.colorOp == D3DTOP_BUMPENVMAP;
        text += isBumpMap ? GlslFormat("    shift = texel.x * bump[%u].xy + texel.y * bump[%u].zw;\n", i, i)
                          : "    shift = vec2(0.0);\n";
    }
    return text + "    vec4 color = current;\n";
}

static const char * GetAlphaTestFailure(u8 function) {
    switch (function) {
    case D3DCMP_NEVER: return "true";
    case D3DCMP_LESS: return "alpha >= alphaReference";
    case D3DCMP_EQUAL: return "alpha != alphaReference";
    case D3DCMP_LESSEQUAL: return "alpha > alphaReference";
    case D3DCMP_GREATER: return "alpha <= alphaReference";
    case D3DCMP_NOTEQUAL: return "alpha == alphaReference";
    case D3DCMP_GREATEREQUAL: return "alpha < alphaReference";
    default: return nullptr;
    }
}

static std::string FormatSamplerDeclarations(const GlslPixelKey & key, const ShaderProgram * program) {
    u32 cubeMask = 0;
    for (u32 i = 0; i < DEVICE_STAGES; ++i) cubeMask |= u32{key.stages[i].cube} << i;
    if (program && program->major > 1) {  // it declares its samplers itself
        cubeMask = 0;
        for (const ShaderInstruction & instruction : program->instructions) {
            const bool isCube = instruction.op == SHADER_DCL && instruction.dest.file == SHADER_SAMPLER &&
                                instruction.usage == SHADER_SAMPLER_CUBE;
            if (isCube) cubeMask |= 1u << instruction.dest.number;
        }
    }
    std::string text;
    for (u32 i = 0; i < DEVICE_SAMPLERS; ++i) {
        text += GlslFormat("uniform %s s%u;\n", cubeMask >> i & 1 ? "samplerCube" : "sampler2D", i);
    }
    return text;
}

std::string GlslPixelShader(const GlslPixelKey & key, const ShaderProgram * program) {
    std::string text = std::string(s_version) + s_pixelHead;
    text += FormatSamplerDeclarations(key, program);
    if (program) {
        text += s_functions + GlslFormat("uniform vec4 p[%u];\n", DEVICE_PIXEL_CONSTANTS) +
                FormatDefinitions(*program);
        text += "void main() {\n    vec4 color = vec4(0.0);\n    vec4 depth = vec4(gl_FragCoord.z);\n";
        text += "    vec4 unusedTarget;\n    bool killed = false;\n";
        GlslWriter writer(*program, key.stages);
        text += writer.FormatDeclarations() + writer.WriteStatements();
        // Not earlier: the neighbours of a discarded pixel could not select a mipmap level any more.
        text += "    if (killed) discard;\n";
        const bool writesDepth = std::any_of(
            program->instructions.begin(), program->instructions.end(), [](const auto & instruction) {
                return (instruction.hasDest && instruction.dest.file == SHADER_DEPTH_OUT) ||
                       instruction.op == SHADER_TEXDEPTH || instruction.op == SHADER_TEXM3X2DEPTH;
            });
        if (writesDepth) text += "    gl_FragDepth = depth.x;\n";
    } else {
        text += "void main() {\n" + FormatStages(key);
    }
    if (const char * failure = GetAlphaTestFailure(key.alphaFunc)) {
        text += std::string("    int alpha = int(clamp(color.a, 0.0, 1.0) * 255.0 + 0.5);\n    if (") +
                failure + ") discard;\n";
    }
    if (key.fog) text += "    color.rgb = mix(fogColor.rgb, clamp(color.rgb, 0.0, 1.0), fog);\n";
    return text + "    result = color;\n}\n";
}
