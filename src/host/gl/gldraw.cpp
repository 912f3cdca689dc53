// States, vertices, draws. Only differences from OpenGL's current state are sent.
#include "host/gl/gldevice.h"
#include <algorithm>
#include <bit>
#include <cstring>
#include <type_traits>

constexpr u32 STREAM_BYTES = 1u << 20;

// State blocks from files can contain any value. Invalid ones act as the default.

static GLenum ToGlBlendFactor(u32 value, GLenum fallback) {
    static constexpr GLenum FACTORS[] = {
        GL_ZERO,
        GL_ONE,
        GL_SRC_COLOR,
        GL_ONE_MINUS_SRC_COLOR,
        GL_SRC_ALPHA,
        GL_ONE_MINUS_SRC_ALPHA,
        GL_DST_ALPHA,
        GL_ONE_MINUS_DST_ALPHA,
        GL_DST_COLOR,
        GL_ONE_MINUS_DST_COLOR,
        GL_SRC_ALPHA_SATURATE,
    };
    return value - 1 < ArrayLength(FACTORS) ? FACTORS[value - 1] : fallback;
}

static GLenum ToGlCompareFunc(u32 value, GLenum fallback) {
    return value - 1 < 8 ? GL_NEVER + value - 1 : fallback;  // both enumerations have the same order
}

static GLenum ToGlStencilOp(u32 value) {
    static constexpr GLenum OPERATIONS[] = {GL_KEEP, GL_ZERO,   GL_REPLACE,   GL_INCR,
                                            GL_DECR, GL_INVERT, GL_INCR_WRAP, GL_DECR_WRAP};
    return value - 1 < ArrayLength(OPERATIONS) ? OPERATIONS[value - 1] : GL_KEEP;
}

void GlDevice::SetCapability(GLenum capability, bool enabled, bool * current) {
    if (*current == enabled) return;
    *current = enabled;
    enabled ? glEnable(capability) : glDisable(capability);
}

template <class Value>
static bool SetIfChanged(Value * current, const std::type_identity_t<Value> & value) {
    if (*current == value) return false;
    *current = value;
    return true;
}

// With the stencil test on, software rendering shades pixels before the depth test. So it is enabled only if it can
// reject pixels or change the buffer: most draws write the value that is already there.
bool GlDevice::UpdateStencilUse() {
    // Stencil tests are slow in software, so they are skipped while they would pass everywhere and change nothing.
    const u32 * renderStates = m_state.renderStates;
    if (!renderStates[D3DRS_STENCILENABLE] || m_hasGpu || !m_depth) return renderStates[D3DRS_STENCILENABLE];
    const GLenum passOperation = ToGlStencilOp(renderStates[D3DRS_STENCILPASS]);
    const bool isUnchanged =
        passOperation == GL_KEEP ||
        (passOperation == GL_REPLACE && m_depth->stencil == (renderStates[D3DRS_STENCILREF] & 0xFF));
    if (!isUnchanged) m_depth->stencil = DEVICE_MIXED_STENCIL;
    return !isUnchanged || ToGlCompareFunc(renderStates[D3DRS_STENCILFUNC], GL_ALWAYS) != GL_ALWAYS;
}

void GlDevice::ApplyRenderStates() {
    const u32 * state = m_state.renderStates;
    Applied & applied = m_applied;
    SetCapability(GL_BLEND, state[D3DRS_ALPHABLENDENABLE], &applied.blend);
    const GlBlend blend = {ToGlBlendFactor(state[D3DRS_SRCBLEND], GL_ONE),
                           ToGlBlendFactor(state[D3DRS_DESTBLEND], GL_ZERO)};
    if (SetIfChanged(&applied.blendFactors, blend)) glBlendFunc(blend.source, blend.destination);

    SetCapability(GL_DEPTH_TEST, state[D3DRS_ZENABLE] && m_depth, &applied.depthTest);
    if (SetIfChanged(&applied.depthFunc, ToGlCompareFunc(state[D3DRS_ZFUNC], GL_LEQUAL)))
        glDepthFunc(applied.depthFunc);
    if (SetIfChanged(&applied.depthWrite, state[D3DRS_ZWRITEENABLE] != 0)) glDepthMask(applied.depthWrite);

    const u32 mask = state[D3DRS_COLORWRITEENABLE] & ALL_COLOR_CHANNELS;
    if (SetIfChanged(&applied.colorMask, mask))
        glColorMask(mask & 1, mask >> 1 & 1, mask >> 2 & 1, mask >> 3 & 1);

    // Row 0 is the top one, so clockwise on the screen is counter-clockwise in OpenGL.
    const u32 cull = state[D3DRS_CULLMODE];
    SetCapability(GL_CULL_FACE, cull != D3DCULL_NONE, &applied.cull);
    if (SetIfChanged(&applied.cullMode, cull == D3DCULL_CW ? GL_FRONT : GL_BACK))
        glCullFace(applied.cullMode);
    if (SetIfChanged(&applied.wireframe, state[D3DRS_FILLMODE] == D3DFILL_WIREFRAME)) {
        glPolygonMode(GL_FRONT_AND_BACK, applied.wireframe ? GL_LINE : GL_FILL);
    }

    SetCapability(GL_STENCIL_TEST, UpdateStencilUse(), &applied.stencil);
    if (applied.stencil) {
        const GlStencil stencil = {ToGlCompareFunc(state[D3DRS_STENCILFUNC], GL_ALWAYS),
                                   state[D3DRS_STENCILREF] & 0xFF, state[D3DRS_STENCILMASK] & 0xFF};
        if (SetIfChanged(&applied.stencilTest, stencil)) {
            glStencilFunc(stencil.function, static_cast<GLint>(stencil.reference), stencil.mask);
        }
        const GLenum passOperation = ToGlStencilOp(state[D3DRS_STENCILPASS]);
        if (SetIfChanged(&applied.stencilPass, passOperation)) glStencilOp(GL_KEEP, GL_KEEP, passOperation);
        const u32 writeMask = state[D3DRS_STENCILWRITEMASK] & 0xFF;
        if (SetIfChanged(&applied.stencilWriteMask, writeMask)) glStencilMask(writeMask);
    }
    SetCapability(GL_DITHER, state[D3DRS_DITHERENABLE], &applied.dither);
    SetCapability(GL_MULTISAMPLE, state[D3DRS_MULTISAMPLEANTIALIAS], &applied.multisample);
    if (SetIfChanged(&applied.depthBias, state[D3DRS_DEPTHBIAS])) ++m_viewportRevision;
}

void GlDevice::ApplyTarget() {
    glBindFramebuffer(GL_FRAMEBUFFER, m_drawFramebuffer);
    if (!(m_changed & DEVICE_CHANGED_TARGET)) return;
    m_changed &= ~DEVICE_CHANGED_TARGET;
    const DeviceSurface * depth = m_depth.Get();
    const bool hasStencil = depth && depth->format->format == D3DFMT_D24S8;
    AttachSurface(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, m_target.Get());
    AttachSurface(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, depth);
    AttachSurface(GL_FRAMEBUFFER, GL_STENCIL_ATTACHMENT, hasStencil ? depth : nullptr);
    m_changed |= DEVICE_CHANGED_RENDER;
}

void GlDevice::ApplyViewport() {
    const D3DVIEWPORT9 & viewport = m_state.viewport;
    glViewport(static_cast<GLint>(viewport.X), static_cast<GLint>(viewport.Y),
               static_cast<GLsizei>(viewport.Width), static_cast<GLsizei>(viewport.Height));
    glDepthRange(viewport.MinZ, viewport.MaxZ);
    ++m_viewportRevision;
}

// Textures.

void GlDevice::BindTexture(u32 sampler, TextureKind kind, GLuint textureId) {
    if (!SetIfChanged(&m_applied.textures[kind][sampler], textureId)) return;
    glActiveTexture(GL_TEXTURE0 + sampler);
    glBindTexture(kind == TEXTURE_CUBE ? GL_TEXTURE_CUBE_MAP : GL_TEXTURE_2D, textureId);
}

// Each unit gets a 2D texture and a cube map, so that a shader that samples the kind that is not bound reads white.
void GlDevice::ApplyTextures() {
    u32 cubeMask = 0;
    for (u32 i = 0; i < DEVICE_SAMPLERS; ++i) {
        DeviceTexture * texture = m_textures[i].Get();
        const bool isCube = texture && texture->faces == DEVICE_CUBE_FACES;
        cubeMask |= u32{isCube} << i;
        if (texture && !texture->dirtyRects.empty()) UploadTexture(*texture);
        BindTexture(i, TEXTURE_2D,
                    texture && !isCube ? texture->native[NATIVE_OBJECT_ID] : m_whiteTextures[TEXTURE_2D]);
        BindTexture(i, TEXTURE_CUBE,
                    isCube ? texture->native[NATIVE_OBJECT_ID] : m_whiteTextures[TEXTURE_CUBE]);
        if (!texture || texture->native[NATIVE_FINEST_LEVEL] == texture->finestLevel) continue;
        texture->native[NATIVE_FINEST_LEVEL] = texture->finestLevel;
        glActiveTexture(GL_TEXTURE0 + i);
        glTexParameteri(isCube ? GL_TEXTURE_CUBE_MAP : GL_TEXTURE_2D, GL_TEXTURE_BASE_LEVEL,
                        static_cast<GLint>(texture->finestLevel));
    }
    if (cubeMask != m_cubeSamplers) m_changed |= DEVICE_CHANGED_SHADERS;
    m_cubeSamplers = cubeMask;
    m_changed |= DEVICE_CHANGED_SAMPLERS;
}

static GLint ToGlWrapMode(u32 value) {
    return value == D3DTADDRESS_CLAMP    ? GL_CLAMP_TO_EDGE
           : value == D3DTADDRESS_MIRROR ? GL_MIRRORED_REPEAT
                                         : GL_REPEAT;
}

static GLint ToGlMinFilter(bool isLinear, u32 mip) {
    if (mip == D3DTEXF_NONE) return isLinear ? GL_LINEAR : GL_NEAREST;
    if (mip == D3DTEXF_POINT) return isLinear ? GL_LINEAR_MIPMAP_NEAREST : GL_NEAREST_MIPMAP_NEAREST;
    return isLinear ? GL_LINEAR_MIPMAP_LINEAR : GL_NEAREST_MIPMAP_LINEAR;
}

// Returns the cached sampler object for these states.
GLuint GlDevice::GetSampler(const u32 * samplerStates, bool hasLevels) {
    // The values are limited, so that each one fits into its bits of the key.
    const u32 mip = hasLevels ? std::min(samplerStates[D3DSAMP_MIPFILTER], 2u) : D3DTEXF_NONE;
    const u32 minFilter = std::min(samplerStates[D3DSAMP_MINFILTER], 3u);
    const u32 magFilter = std::min(samplerStates[D3DSAMP_MAGFILTER], 3u);
    const u32 anisotropy =
        minFilter == D3DTEXF_ANISOTROPIC ? std::clamp(samplerStates[D3DSAMP_MAXANISOTROPY], 1u, 16u) : 1;
    const u32 addressU = std::min(samplerStates[D3DSAMP_ADDRESSU], 7u);
    const u32 addressV = std::min(samplerStates[D3DSAMP_ADDRESSV], 7u);
    const u64 key = u64{samplerStates[D3DSAMP_MIPMAPLODBIAS]} << 32 | addressU << 20 | addressV << 16 |
                    anisotropy << 8 | mip << 4 | minFilter << 2 | magFilter;
    const auto [cached, isNew] = m_samplers.try_emplace(key, 0);
    if (!isNew) return cached->second;
    GLuint & sampler = cached->second;
    glGenSamplers(1, &sampler);
    glSamplerParameteri(sampler, GL_TEXTURE_WRAP_S, ToGlWrapMode(addressU));
    glSamplerParameteri(sampler, GL_TEXTURE_WRAP_T, ToGlWrapMode(addressV));
    glSamplerParameteri(sampler, GL_TEXTURE_MAG_FILTER, magFilter >= D3DTEXF_LINEAR ? GL_LINEAR : GL_NEAREST);
    glSamplerParameteri(sampler, GL_TEXTURE_MIN_FILTER, ToGlMinFilter(minFilter >= D3DTEXF_LINEAR, mip));
    const f32 bias = std::bit_cast<f32>(samplerStates[D3DSAMP_MIPMAPLODBIAS]);
    if (bias >= -16 && bias <= 16) glSamplerParameterf(sampler, GL_TEXTURE_LOD_BIAS, bias);
    if (GlGetInfo().maxAnisotropy > 1) {
        glSamplerParameterf(sampler, GL_TEXTURE_MAX_ANISOTROPY_EXT,
                            std::min(static_cast<f32>(anisotropy), GlGetInfo().maxAnisotropy));
    }
    return sampler;
}

void GlDevice::ApplySamplers() {
    for (u32 i = 0; i < DEVICE_SAMPLERS; ++i) {
        const DeviceTexture * texture = m_textures[i].Get();
        if (!texture) continue;
        const GLuint sampler = GetSampler(m_state.samplerStates[i], texture->levels > 1);
        if (SetIfChanged(&m_applied.samplers[i], sampler)) glBindSampler(i, sampler);
    }
}

// Uniforms. Each program has its own; revisions tell which are out of date.

static void UnpackColor(u32 argb, f32 * color) {
    color[0] = static_cast<f32>(argb >> 16 & 0xFF) / 255;
    color[1] = static_cast<f32>(argb >> 8 & 0xFF) / 255;
    color[2] = static_cast<f32>(argb & 0xFF) / 255;
    color[3] = static_cast<f32>(argb >> 24) / 255;
}

void GlDevice::ApplyVertexConstants() {
    const GlProgram & program = *m_program;
    const GLsizei count = static_cast<GLsizei>(program.vertexConstantCount);
    if (program.vertexConstantCount == DEVICE_VERTEX_CONSTANTS) {
        f32 values[DEVICE_VERTEX_CONSTANTS][4];
        std::memcpy(values, m_state.vertexConstants, sizeof values);
        GlslApplyDefinitions(m_vertexShader->code, values);
        glUniform4fv(program.vertexConstants, count, values[0]);
    } else if (count) {
        glUniform4fv(program.vertexConstants, count, m_state.vertexConstants[0]);
    }
    constexpr GLsizei FLOW_COUNT = DEVICE_FLOW_CONSTANTS;
    if (program.vertexIntConstants >= 0) {
        i32 counts[FLOW_COUNT][4];
        std::memcpy(counts, m_state.vertexIntConstants, sizeof counts);
        GlslApplyDefinitions(m_vertexShader->code, counts);
        glUniform4iv(program.vertexIntConstants, FLOW_COUNT, counts[0]);
    }
    if (program.vertexBoolConstants >= 0)
        glUniform1iv(program.vertexBoolConstants, FLOW_COUNT, m_state.vertexBoolConstants);
}

void GlDevice::ApplyConstants() {
    GlProgram & program = *m_program;
    if (SetIfChanged(&program.viewportRevision, m_viewportRevision)) {
        const D3DVIEWPORT9 & viewport = m_state.viewport;
        const f32 width = static_cast<f32>(std::max(viewport.Width, 1u));
        const f32 height = static_cast<f32>(std::max(viewport.Height, 1u));
        const f32 bias = std::bit_cast<f32>(m_state.renderStates[D3DRS_DEPTHBIAS]);
        glUniform4f(program.positionOffset, m_pixelShift / width, m_pixelShift / height, bias, 0);
        glUniform4f(program.viewport, static_cast<f32>(viewport.X), static_cast<f32>(viewport.Y), width,
                    height);
    }
    if (m_vertexShader && SetIfChanged(&program.vertexRevision, m_vertexRevision)) ApplyVertexConstants();
    if (program.pixelConstants >= 0 && SetIfChanged(&program.pixelRevision, m_pixelRevision)) {
        glUniform4fv(program.pixelConstants, DEVICE_PIXEL_CONSTANTS, m_state.pixelConstants[0]);
    }
    f32 color[4];
    const u32 * state = m_state.renderStates;
    if (program.textureFactor >= 0 && SetIfChanged(&program.factorValue, state[D3DRS_TEXTUREFACTOR])) {
        UnpackColor(program.factorValue, color);
        glUniform4fv(program.textureFactor, 1, color);
    }
    if (program.fogColor >= 0 && SetIfChanged(&program.fogColorValue, state[D3DRS_FOGCOLOR])) {
        UnpackColor(program.fogColorValue, color);
        glUniform4fv(program.fogColor, 1, color);
    }
    if (program.alphaReference >= 0 &&
        SetIfChanged(&program.alphaReferenceValue, state[D3DRS_ALPHAREF] & 0xFF)) {
        glUniform1i(program.alphaReference, static_cast<GLint>(program.alphaReferenceValue));
    }
    if (program.bumpMatrices < 0 || !SetIfChanged(&program.stagesRevision, m_stagesRevision)) return;
    f32 bump[DEVICE_STAGES][4];
    f32 luminance[DEVICE_STAGES][2];
    for (u32 i = 0; i < DEVICE_STAGES; ++i) {
        std::memcpy(bump[i], &m_state.stageStates[i][D3DTSS_BUMPENVMAT00], sizeof bump[i]);
        std::memcpy(luminance[i], &m_state.stageStates[i][D3DTSS_BUMPENVLSCALE], sizeof luminance[i]);
    }
    glUniform4fv(program.bumpMatrices, DEVICE_STAGES, bump[0]);
    if (program.bumpLuminances >= 0) glUniform2fv(program.bumpLuminances, DEVICE_STAGES, luminance[0]);
}

// Vertices.

static void UploadRange(GLenum target, const u8 * data, const DeviceRange & range, bool isUnused) {
    const GLintptr begin = range.begin;
    const GLsizeiptr bytes = static_cast<GLsizeiptr>(range.end) - begin;
    constexpr u32 UNSYNCHRONIZED_WRITE =
        GL_MAP_WRITE_BIT | GL_MAP_UNSYNCHRONIZED_BIT | GL_MAP_INVALIDATE_RANGE_BIT;
    void * memory = isUnused ? glMapBufferRange(target, begin, bytes, UNSYNCHRONIZED_WRITE) : nullptr;
    if (memory) {
        std::memcpy(memory, data + begin, static_cast<usize>(bytes));
        glUnmapBuffer(target);
    } else {
        glBufferSubData(target, begin, bytes, data + begin);
    }
}

// Uploads the dirty ranges. Those that no draw uses are written without waiting for the GPU.
void GlDevice::UploadBuffer(DeviceBuffer & buffer, GLenum target) {
    // Not GL_STREAM_DRAW: long-lived models use dynamic buffers, too, and belong in video memory.
    const GLsizeiptr size = static_cast<GLsizeiptr>(buffer.data.size());
    const GLenum usage = buffer.usage & D3DUSAGE_DYNAMIC ? GL_DYNAMIC_DRAW : GL_STATIC_DRAW;
    const bool isNew = !buffer.native[NATIVE_OBJECT_ID];
    if (isNew) glGenBuffers(1, &buffer.native[NATIVE_OBJECT_ID]);
    glBindBuffer(target, buffer.native[NATIVE_OBJECT_ID]);
    if (isNew || buffer.discarded) glBufferData(target, size, nullptr, usage);
    const bool isUnused = isNew || buffer.discarded || !buffer.overwritten;
    for (const DeviceRange & range : buffer.dirtyRanges)
        UploadRange(target, buffer.data.data(), range, isUnused);
    buffer.dirtyRanges.clear();
    buffer.discarded = buffer.overwritten = false;
}

struct AttributeFormat {
    GLint count;
    GLenum type;
    GLboolean normalized;
};
static constexpr AttributeFormat s_attributeFormats[] = {
    {1, GL_FLOAT, GL_FALSE},
    {2, GL_FLOAT, GL_FALSE},
    {3, GL_FLOAT, GL_FALSE},
    {4, GL_FLOAT, GL_FALSE},
    {GL_BGRA, GL_UNSIGNED_BYTE, GL_TRUE},
};

// Converts a vertex format (D3DFVF_...) to elements and returns their number.
static u32 GetFvfElements(u32 fvf, D3DVERTEXELEMENT9 * elements) {
    u32 count = 0;
    u16 offset = 0;
    const auto addElement = [&](u8 type, u8 usage, u8 index, u16 bytes) {
        elements[count++] = {
            .Stream = 0, .Offset = offset, .Type = type, .Method = 0, .Usage = usage, .UsageIndex = index};
        offset = static_cast<u16>(offset + bytes);
    };
    // Arguments: type, usage, usage index, bytes.
    const u32 position = fvf & D3DFVF_POSITION_MASK;
    if (position == D3DFVF_XYZRHW) {
        addElement(D3DDECLTYPE_FLOAT4, D3DDECLUSAGE_POSITION, 0, 16);
    } else {
        addElement(D3DDECLTYPE_FLOAT3, D3DDECLUSAGE_POSITION, 0, 12);
    }
    if (position == D3DFVF_XYZB1) addElement(D3DDECLTYPE_D3DCOLOR, D3DDECLUSAGE_BLENDINDICES, 0, 4);
    if (fvf & D3DFVF_NORMAL) addElement(D3DDECLTYPE_FLOAT3, D3DDECLUSAGE_NORMAL, 0, 12);
    if (fvf & D3DFVF_DIFFUSE) addElement(D3DDECLTYPE_D3DCOLOR, D3DDECLUSAGE_COLOR, 0, 4);
    const u32 coordinates = std::min((fvf & D3DFVF_TEXCOUNT_MASK) >> D3DFVF_TEXCOUNT_SHIFT, 8u);
    for (u32 i = 0; i < coordinates; ++i)
        addElement(D3DDECLTYPE_FLOAT2, D3DDECLUSAGE_TEXCOORD, static_cast<u8>(i), 8);
    return count;
}

// Points the attributes to the bound array buffer. Returns the bits of those in use.
static u32 SetVertexAttributes(const D3DVERTEXELEMENT9 * elements, u32 count, u32 offset, u32 stride,
                               u32 enabledMask) {
    u32 usedMask = 0;
    for (u32 i = 0; i < count; ++i) {
        const D3DVERTEXELEMENT9 & element = elements[i];
        const u32 location = GlslAttributeLocation(element.Usage, element.UsageIndex);
        if (location == GLSL_NO_ATTRIBUTE) continue;
        const AttributeFormat & format = s_attributeFormats[element.Type];
        usedMask |= 1u << location;
        glVertexAttribPointer(location, format.count, format.type, format.normalized,
                              static_cast<GLsizei>(stride),
                              reinterpret_cast<const void *>(uptr{offset} + element.Offset));
    }
    for (u32 changed = usedMask ^ enabledMask; changed; changed &= changed - 1) {
        const u32 location = static_cast<u32>(std::countr_zero(changed));
        if (usedMask >> location & 1) {
            glEnableVertexAttribArray(location);
        } else {
            glDisableVertexAttribArray(location);
            glVertexAttrib4f(location, 0, 0, 0, 1);  // undefined after an array was enabled
        }
    }
    return usedMask;
}

// Appends the vertices to a buffer that starts over when it is full.
u32 GlDevice::StreamVertices(const void * data, u32 bytes) {
    constexpr u32 ALIGN_MASK = 15;
    glBindBuffer(GL_ARRAY_BUFFER, m_streamBuffer);
    if (bytes > STREAM_BYTES) {
        glBufferData(GL_ARRAY_BUFFER, bytes, data, GL_STREAM_DRAW);
        m_streamEnd = STREAM_BYTES;  // the next call allocates a new buffer
        return 0;
    }
    if (!m_streamEnd || m_streamEnd + bytes > STREAM_BYTES) {
        glBufferData(GL_ARRAY_BUFFER, STREAM_BYTES, nullptr, GL_STREAM_DRAW);
        m_streamEnd = 0;
    }
    const u32 offset = m_streamEnd;
    glBufferSubData(GL_ARRAY_BUFFER, offset, bytes, data);
    m_streamEnd = (offset + bytes + ALIGN_MASK) & ~ALIGN_MASK;
    return offset;
}

void GlDevice::ApplyGeometry(const DeviceDraw & draw) {
    D3DVERTEXELEMENT9 fvfElements[12];
    const D3DVERTEXELEMENT9 * elements = fvfElements;
    const u32 count = m_declaration ? static_cast<u32>(m_declaration->elements.size() - 1)
                                    : GetFvfElements(m_fvf, fvfElements);
    if (m_declaration) elements = m_declaration->elements.data();
    u32 offset = m_streamOffset;
    if (draw.userVertices) {
        offset = StreamVertices(draw.userVertices, draw.elementCount * m_stride);
    } else {
        glBindBuffer(GL_ARRAY_BUFFER, m_vertices->native[NATIVE_OBJECT_ID]);
    }
    m_applied.attributes = SetVertexAttributes(elements, count, offset, m_stride, m_applied.attributes);
    if (m_indices) glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, m_indices->native[NATIVE_OBJECT_ID]);
}

// Draws.

static GLenum ToGlPrimitive(u32 type) {
    return type == D3DPT_LINELIST ? GL_LINES : type == D3DPT_LINESTRIP ? GL_LINE_STRIP : GL_TRIANGLES;
}

void GlDevice::ApplyChanges(const DeviceDraw & draw) {
    // A step can set bits of m_changed for the steps after it.
    if (m_changed & DEVICE_CHANGED_TARGET) ApplyTarget();
    if (m_changed & DEVICE_CHANGED_RENDER) ApplyRenderStates();
    if (m_changed & DEVICE_CHANGED_STAGES) ++m_stagesRevision;
    if (m_changed & DEVICE_CHANGED_TEXTURES) ApplyTextures();
    if (m_changed & DEVICE_CHANGED_SAMPLERS) ApplySamplers();
    // The vertex format selects the vertex shader only if the caller has set none.
    constexpr u32 PROGRAM_CHANGES = DEVICE_CHANGED_RENDER | DEVICE_CHANGED_STAGES | DEVICE_CHANGED_SHADERS;
    if (m_changed & (m_vertexShader ? PROGRAM_CHANGES : PROGRAM_CHANGES | DEVICE_CHANGED_GEOMETRY))
        ApplyProgram();
    if (m_changed & DEVICE_CHANGED_VIEWPORT) ApplyViewport();
    if (m_changed & DEVICE_CHANGED_VERTEX_CONSTANTS) ++m_vertexRevision;
    if (m_changed & DEVICE_CHANGED_PIXEL_CONSTANTS) ++m_pixelRevision;
    if (m_program->id) ApplyConstants();
    if (m_changed & DEVICE_CHANGED_GEOMETRY) ApplyGeometry(draw);
    m_changed = 0;
}

// A GPU starts drawing immediately. Software rendering starts at the end of the frame, at a change of the render
// target, or here.
void GlDevice::FlushEarly(u32 vertices) {
    m_unflushedVertices += vertices;
    if (m_hasGpu || m_unflushedVertices < GL_FLUSH_VERTICES || m_target.Get() != m_backBuffer.Get()) return;
    m_unflushedVertices = 0;
    glFlush();
}

HRESULT GlDevice::DoDraw(const DeviceDraw & draw) {
    if (!m_state.viewport.Width || !m_state.viewport.Height) return D3D_OK;
    m_context.EnsureCurrent();
    ShowPendingFrame();
    if (draw.userVertices) m_changed |= DEVICE_CHANGED_GEOMETRY;
    if (SetIfChanged(&m_lastTextureRevision, TextureRevision())) m_changed |= DEVICE_CHANGED_TEXTURES;
    if (m_vertices && !m_vertices->dirtyRanges.empty()) {
        if (!m_vertices->native[NATIVE_OBJECT_ID]) m_changed |= DEVICE_CHANGED_GEOMETRY;
        UploadBuffer(*m_vertices.Get(), GL_ARRAY_BUFFER);
    }
    if (draw.indexed && !m_indices->dirtyRanges.empty())
        UploadBuffer(*m_indices.Get(), GL_ELEMENT_ARRAY_BUFFER);
    if (m_changed) ApplyChanges(draw);
    if (!m_program->id) return D3DERR_INVALIDCALL;
    const GLenum primitive = ToGlPrimitive(draw.type);
    const GLsizei count = static_cast<GLsizei>(draw.elementCount);
    if (draw.indexed) {
        // With a known range of indices, software rendering transforms each vertex only once.
        glDrawRangeElementsBaseVertex(primitive, 0, draw.vertexEnd - 1, count, GL_UNSIGNED_SHORT,
                                      reinterpret_cast<const void *>(uptr{draw.firstElement} * sizeof(u16)),
                                      draw.baseVertex);
    } else {
        glDrawArrays(primitive, static_cast<GLint>(draw.firstElement), count);
    }
    FlushEarly(draw.elementCount);
    return D3D_OK;
}
