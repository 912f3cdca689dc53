// Shaders and linked programs. Both are created on first use and cached.
#include "host/gl/gldevice.h"
#include <algorithm>
#include <cstring>

// IDs of the vertex shaders for vertices that need no transformation: PASSTHROUGH and any of the flags below it.
constexpr u64 PASSTHROUGH = u64{1} << 63;
constexpr u64 PASSTHROUGH_SCREEN = 1;
constexpr u64 PASSTHROUGH_COLOR = 2;

usize GlHash::HashWords(const u8 * words, usize count) {
    u64 hash = 0;
    for (usize i = 0; i < count; ++i) {
        u64 word;
        std::memcpy(&word, words + i * sizeof word, sizeof word);
        hash = (hash ^ word) * 0x9E3779B97F4A7C15u;
        hash ^= hash >> 32;
    }
    return hash;
}

static void ReportInfoLog(GLuint objectId, PFNGLGETSHADERINFOLOGPROC getInfoLog) {
    char log[1024] = {};
    getInfoLog(objectId, sizeof log, nullptr, log);
    if (*log) VerifyReport(log, __FILE__, __LINE__);
}

GLuint GlCompileShader(GLenum type, const std::string & text) {
    const GLuint shader = glCreateShader(type);
    const char * source = text.c_str();
    glShaderSource(shader, 1, &source, nullptr);
    glCompileShader(shader);
    GLint succeeded = 0;
    glGetShaderiv(shader, GL_COMPILE_STATUS, &succeeded);
    if (succeeded) return shader;
    ReportInfoLog(shader, glGetShaderInfoLog);
    glDeleteShader(shader);
    return 0;
}

GLuint GlLinkProgram(GLuint vertex, GLuint pixel) {
    if (!vertex || !pixel) return 0;
    const GLuint program = glCreateProgram();
    glAttachShader(program, vertex);
    glAttachShader(program, pixel);
    glLinkProgram(program);
    GLint succeeded = 0;
    glGetProgramiv(program, GL_LINK_STATUS, &succeeded);
    if (succeeded) return program;
    ReportInfoLog(program, glGetProgramInfoLog);
    glDeleteProgram(program);
    return 0;
}

GLuint GlDevice::GetVertexShader(u64 shaderId, const DeviceVertexShader * shader) {
    const auto [cached, isNew] = m_vertexShaders.try_emplace(shaderId, 0);
    if (!isNew) return cached->second;
    const GlslPositionSpace space =
        shaderId & PASSTHROUGH_SCREEN ? GlslPositionSpace::Screen : GlslPositionSpace::Clip;
    const std::string text = shader ? GlslVertexShader(shader->code)
                                    : GlslPassthroughVertexShader(space, shaderId & PASSTHROUGH_COLOR);
    return cached->second = GlCompileShader(GL_VERTEX_SHADER, text);
}

GLuint GlDevice::GetPixelShader(const GlslPixelKey & key, const DevicePixelShader * shader) {
    const auto [cached, isNew] = m_pixelShaders.try_emplace(key, 0);
    if (!isNew) return cached->second;
    return cached->second =
               GlCompileShader(GL_FRAGMENT_SHADER, GlslPixelShader(key, shader ? &shader->code : nullptr));
}

// Compiles the shader immediately, so that its creation fails and not its first draw.
bool GlDevice::SupportsShader(const DeviceVertexShader & shader) {
    m_context.EnsureCurrent();
    return GetVertexShader(shader.uniqueId, &shader) || m_context.IsLost();
}

bool GlDevice::SupportsShader(const DevicePixelShader & shader) {
    m_context.EnsureCurrent();
    GlslPixelKey key = {};
    key.shaderId = shader.uniqueId;
    key.alphaFunc = D3DCMP_ALWAYS;
    return GetPixelShader(key, &shader) || m_context.IsLost();
}

static void FindUniformLocations(GlProgram * program) {
    const GLuint programId = program->id;
    program->positionOffset = glGetUniformLocation(programId, "positionOffset");
    program->viewport = glGetUniformLocation(programId, "viewport");
    program->vertexConstants = glGetUniformLocation(programId, "c");
    program->vertexIntConstants = glGetUniformLocation(programId, "counts");
    program->vertexBoolConstants = glGetUniformLocation(programId, "flags");
    program->pixelConstants = glGetUniformLocation(programId, "p");
    program->textureFactor = glGetUniformLocation(programId, "factor");
    program->fogColor = glGetUniformLocation(programId, "fogColor");
    program->alphaReference = glGetUniformLocation(programId, "alphaReference");
    program->bumpMatrices = glGetUniformLocation(programId, "bump");
    program->bumpLuminances = glGetUniformLocation(programId, "luminance");
    glUseProgram(programId);
    for (GLint i = 0; i < static_cast<GLint>(DEVICE_SAMPLERS); ++i) {
        const char sampler[3] = {'s', static_cast<char>('0' + i), 0};
        glUniform1i(glGetUniformLocation(programId, sampler), i);
    }
}

GlProgram * GlDevice::GetProgram(const GlProgramKey & key) {
    std::unique_ptr<GlProgram> & program = m_programs[key];
    if (program) return program.get();
    program = std::make_unique<GlProgram>();
    const GLuint vertex = GetVertexShader(key.vertexShaderId, m_vertexShader.Get());
    program->id = GlLinkProgram(vertex, GetPixelShader(key.pixel, m_pixelShader.Get()));
    if (!VERIFY(program->id || m_context.IsLost())) return program.get();
    if (!(key.vertexShaderId & PASSTHROUGH))
        program->vertexConstantCount = GlslCountVertexConstants(m_vertexShader->code);
    FindUniformLocations(program.get());
    return program.get();
}

void GlDevice::DeleteShader(u64 shaderId) {
    for (auto entry = m_programs.begin(); entry != m_programs.end();) {
        if (entry->first.vertexShaderId != shaderId && entry->first.pixel.shaderId != shaderId) {
            ++entry;
            continue;
        }
        if (m_program == entry->second.get()) m_program = nullptr;
        glDeleteProgram(entry->second->id);
        entry = m_programs.erase(entry);
    }
    if (const auto cached = m_vertexShaders.find(shaderId); cached != m_vertexShaders.end()) {
        glDeleteShader(cached->second);
        m_vertexShaders.erase(cached);
    }
    std::erase_if(m_pixelShaders, [shaderId](const auto & shader) {
        if (shader.first.shaderId != shaderId) return false;
        glDeleteShader(shader.second);
        return true;
    });
}

void GlDevice::ApplyProgram() {
    GlProgramKey key = {};
    if (m_vertexShader) {
        key.vertexShaderId = m_vertexShader->uniqueId;
    } else {
        const bool isScreenSpace = (m_fvf & D3DFVF_POSITION_MASK) == D3DFVF_XYZRHW;
        key.vertexShaderId = PASSTHROUGH | (isScreenSpace ? PASSTHROUGH_SCREEN : 0) |
                             (m_fvf & D3DFVF_DIFFUSE ? PASSTHROUGH_COLOR : 0);
    }
    const u32 * renderStates = m_state.renderStates;
    const u32 alphaFunc = renderStates[D3DRS_ALPHATESTENABLE] ? renderStates[D3DRS_ALPHAFUNC] : D3DCMP_ALWAYS;
    key.pixel.alphaFunc = static_cast<u8>(alphaFunc - 1 < D3DCMP_ALWAYS ? alphaFunc : D3DCMP_ALWAYS);
    key.pixel.fog = renderStates[D3DRS_FOGENABLE] != 0;
    if (m_pixelShader) {
        key.pixel.shaderId = m_pixelShader->uniqueId;
        if (m_pixelShader->code.major == 1)
            GlslSetStageTextures(m_state.stageStates, m_cubeSamplers, key.pixel.stages);
    } else {
        GlslSetStages(m_state.stageStates, m_cubeSamplers, key.pixel.stages);
    }
    GlProgram * program = GetProgram(key);
    if (program == m_program) return;
    m_program = program;
    glUseProgram(program->id);
}
