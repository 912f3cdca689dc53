// Programs: parts are compiled when they are first needed, pairs linked, and both kept. A steady
// frame makes none.
#include "host/gl/gldevice.h"
#include <algorithm>
#include <cstring>

// Vertices without a program: the vertex part's number.
constexpr u64 PLACED = u64{1} << 63;
constexpr u64 PLACED_SCREEN = 1;
constexpr u64 PLACED_COLOR = 2;

usize GlHash::Words(const u8 * words, usize count) {
    u64 hash = 0;
    for (usize i = 0; i < count; ++i) {
        u64 word;
        std::memcpy(&word, words + i * sizeof word, sizeof word);
        hash = (hash ^ word) * 0x9E3779B97F4A7C15u;
        hash ^= hash >> 32;
    }
    return hash;
}

// Why a driver refuses a program, only its own words tell.
static void Report(GLuint name, PFNGLGETSHADERINFOLOGPROC read) {
    char words[1024] = {};
    read(name, sizeof words, nullptr, words);
    if (*words) VerifyReport(words, __FILE__, __LINE__);
}

GLuint GlCompile(GLenum kind, const std::string & text) {
    const GLuint shader = glCreateShader(kind);
    const char * source = text.c_str();
    glShaderSource(shader, 1, &source, nullptr);
    glCompileShader(shader);
    GLint works = 0;
    glGetShaderiv(shader, GL_COMPILE_STATUS, &works);
    if (works) return shader;
    Report(shader, glGetShaderInfoLog);
    glDeleteShader(shader);
    return 0;
}

GLuint GlLink(GLuint vertex, GLuint pixel) {
    if (!vertex || !pixel) return 0;
    const GLuint program = glCreateProgram();
    glAttachShader(program, vertex);
    glAttachShader(program, pixel);
    glLinkProgram(program);
    GLint works = 0;
    glGetProgramiv(program, GL_LINK_STATUS, &works);
    if (works) return program;
    Report(program, glGetProgramInfoLog);
    glDeleteProgram(program);
    return 0;
}

GLuint GlDevice::VertexPart(u64 number, const DeviceVertexProgram * program) {
    const auto [found, isNew] = m_vertexParts.try_emplace(number, 0);
    if (!isNew) return found->second;
    const GlslPlaced way = number & PLACED_SCREEN ? GlslPlaced::Screen : GlslPlaced::Clip;
    const std::string text =
        program ? GlslVertex(program->code) : GlslVertexPlaced(way, number & PLACED_COLOR);
    return found->second = GlCompile(GL_VERTEX_SHADER, text);
}

GLuint GlDevice::PixelPart(const GlslPixelKey & key, const DevicePixelProgram * program) {
    const auto [found, isNew] = m_pixelParts.try_emplace(key, 0);
    if (!isNew) return found->second;
    return found->second = GlCompile(GL_FRAGMENT_SHADER, GlslPixel(key, program ? &program->code : nullptr));
}

// What OpenGL will not take is refused when it is made, not when it is first drawn with.
bool GlDevice::Accepts(const DeviceVertexProgram & program) {
    m_context.Use();
    return VertexPart(program.number, &program) || m_context.IsLost();
}

bool GlDevice::Accepts(const DevicePixelProgram & program) {
    m_context.Use();
    GlslPixelKey key = {};
    key.program = program.number;
    key.alphaFunc = D3DCMP_ALWAYS;
    return PixelPart(key, &program) || m_context.IsLost();
}

static void FindUniforms(GlProgram * program) {
    const GLuint name = program->name;
    program->view = glGetUniformLocation(name, "view");
    program->screen = glGetUniformLocation(name, "screen");
    program->vertexConstants = glGetUniformLocation(name, "c");
    program->vertexCounts = glGetUniformLocation(name, "counts");
    program->vertexFlags = glGetUniformLocation(name, "flags");
    program->pixelConstants = glGetUniformLocation(name, "p");
    program->factor = glGetUniformLocation(name, "factor");
    program->fogColor = glGetUniformLocation(name, "fogColor");
    program->alphaReference = glGetUniformLocation(name, "alphaReference");
    program->bump = glGetUniformLocation(name, "bump");
    program->luminance = glGetUniformLocation(name, "luminance");
    glUseProgram(name);
    for (GLint i = 0; i < static_cast<GLint>(DEVICE_SAMPLERS); ++i) {
        const char sampler[3] = {'s', static_cast<char>('0' + i), 0};
        glUniform1i(glGetUniformLocation(name, sampler), i);
    }
}

GlProgram * GlDevice::FindProgram(const GlPair & pair) {
    std::unique_ptr<GlProgram> & program = m_programs[pair];
    if (program) return program.get();
    program = std::make_unique<GlProgram>();
    const GLuint vertex = VertexPart(pair.vertex, m_vertexProgram.Get());
    program->name = GlLink(vertex, PixelPart(pair.pixel, m_pixelProgram.Get()));
    if (!VERIFY(program->name || m_context.IsLost())) return program.get();
    if (!(pair.vertex & PLACED)) program->vertexCount = GlslVertexConstants(m_vertexProgram->code);
    FindUniforms(program.get());
    return program.get();
}

void GlDevice::ForgetProgram(u64 number) {
    for (auto at = m_programs.begin(); at != m_programs.end();) {
        if (at->first.vertex != number && at->first.pixel.program != number) {
            ++at;
            continue;
        }
        if (m_program == at->second.get()) m_program = nullptr;
        glDeleteProgram(at->second->name);
        at = m_programs.erase(at);
    }
    if (const auto found = m_vertexParts.find(number); found != m_vertexParts.end()) {
        glDeleteShader(found->second);
        m_vertexParts.erase(found);
    }
    std::erase_if(m_pixelParts, [number](const auto & part) {
        if (part.first.program != number) return false;
        glDeleteShader(part.second);
        return true;
    });
}

void GlDevice::ApplyProgram() {
    GlPair pair = {};
    if (m_vertexProgram) {
        pair.vertex = m_vertexProgram->number;
    } else {
        const bool screen = (m_fvf & D3DFVF_POSITION_MASK) == D3DFVF_XYZRHW;
        pair.vertex = PLACED | (screen ? PLACED_SCREEN : 0) | (m_fvf & D3DFVF_DIFFUSE ? PLACED_COLOR : 0);
    }
    const u32 * render = m_state.render;
    const u32 alphaFunc = render[D3DRS_ALPHATESTENABLE] ? render[D3DRS_ALPHAFUNC] : D3DCMP_ALWAYS;
    pair.pixel.alphaFunc = static_cast<u8>(alphaFunc - 1 < D3DCMP_ALWAYS ? alphaFunc : D3DCMP_ALWAYS);
    pair.pixel.fog = render[D3DRS_FOGENABLE] != 0;
    if (m_pixelProgram) {
        pair.pixel.program = m_pixelProgram->number;
        if (m_pixelProgram->code.major == 1) GlslReadsFrom(m_state.stage, m_cubes, pair.pixel.stages);
    } else {
        GlslStagesFrom(m_state.stage, m_cubes, pair.pixel.stages);
    }
    GlProgram * program = FindProgram(pair);
    if (program == m_program) return;
    m_program = program;
    glUseProgram(program->name);
}
