// States, vertices, draws. OpenGL is told only what differs from what it has.
#include "host/gl/gldevice.h"
#include <algorithm>
#include <bit>
#include <cstring>
#include <type_traits>

constexpr u32 STREAM_BYTES = 1u << 20;

// States from files may hold any value: one that means nothing acts as the default.

static GLenum BlendOf(u32 value, GLenum fallback) {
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

static GLenum CompareOf(u32 value, GLenum fallback) {
    return value - 1 < 8 ? GL_NEVER + value - 1 : fallback;  // the same order
}

static GLenum StencilOf(u32 value) {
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
static bool Differs(Value * current, const std::type_identity_t<Value> & wanted) {
    if (*current == wanted) return false;
    *current = wanted;
    return true;
}

// With the test on, the processor computes pixels before it knows that something hides them. It is on for nearly all
// draws, though most write what is there already.
bool GlDevice::NeedsStencil() {
    const u32 * state = m_state.render;
    if (!state[D3DRS_STENCILENABLE] || m_hasCard || !m_depth) return state[D3DRS_STENCILENABLE];
    const GLenum pass = StencilOf(state[D3DRS_STENCILPASS]);
    const bool isKept =
        pass == GL_KEEP || (pass == GL_REPLACE && m_depth->stencil == (state[D3DRS_STENCILREF] & 0xFF));
    if (!isKept) m_depth->stencil = DEVICE_MIXED_STENCIL;
    return !isKept || CompareOf(state[D3DRS_STENCILFUNC], GL_ALWAYS) != GL_ALWAYS;
}

void GlDevice::ApplyRenderStates() {
    const u32 * state = m_state.render;
    Applied & now = m_applied;
    SetCapability(GL_BLEND, state[D3DRS_ALPHABLENDENABLE], &now.blend);
    const GlBlend blend = {BlendOf(state[D3DRS_SRCBLEND], GL_ONE), BlendOf(state[D3DRS_DESTBLEND], GL_ZERO)};
    if (Differs(&now.blendFactors, blend)) glBlendFunc(blend.from, blend.to);

    SetCapability(GL_DEPTH_TEST, state[D3DRS_ZENABLE] && m_depth, &now.depthTest);
    if (Differs(&now.depthFunc, CompareOf(state[D3DRS_ZFUNC], GL_LEQUAL))) glDepthFunc(now.depthFunc);
    if (Differs(&now.depthWrite, state[D3DRS_ZWRITEENABLE] != 0)) glDepthMask(now.depthWrite);

    const u32 mask = state[D3DRS_COLORWRITEENABLE] & 15;
    if (Differs(&now.colorMask, mask)) glColorMask(mask & 1, mask >> 1 & 1, mask >> 2 & 1, mask >> 3 & 1);

    // Rows run from the top: what is clockwise on the screen is counter-clockwise to OpenGL.
    const u32 cull = state[D3DRS_CULLMODE];
    SetCapability(GL_CULL_FACE, cull != D3DCULL_NONE, &now.cull);
    if (Differs(&now.cullMode, cull == D3DCULL_CW ? GL_FRONT : GL_BACK)) glCullFace(now.cullMode);
    if (Differs(&now.wireframe, state[D3DRS_FILLMODE] == D3DFILL_WIREFRAME)) {
        glPolygonMode(GL_FRONT_AND_BACK, now.wireframe ? GL_LINE : GL_FILL);
    }

    SetCapability(GL_STENCIL_TEST, NeedsStencil(), &now.stencil);
    if (now.stencil) {
        const GlStencil stencil = {CompareOf(state[D3DRS_STENCILFUNC], GL_ALWAYS),
                                   state[D3DRS_STENCILREF] & 0xFF, state[D3DRS_STENCILMASK] & 0xFF};
        if (Differs(&now.stencilTest, stencil)) {
            glStencilFunc(stencil.function, static_cast<GLint>(stencil.reference), stencil.mask);
        }
        const GLenum pass = StencilOf(state[D3DRS_STENCILPASS]);
        if (Differs(&now.stencilPass, pass)) glStencilOp(GL_KEEP, GL_KEEP, pass);
        const u32 written = state[D3DRS_STENCILWRITEMASK] & 0xFF;
        if (Differs(&now.stencilWriteMask, written)) glStencilMask(written);
    }
    SetCapability(GL_DITHER, state[D3DRS_DITHERENABLE], &now.dither);
    SetCapability(GL_MULTISAMPLE, state[D3DRS_MULTISAMPLEANTIALIAS], &now.multisample);
    if (Differs(&now.depthBias, state[D3DRS_DEPTHBIAS])) ++m_viewSerial;
}

void GlDevice::ApplyTarget() {
    glBindFramebuffer(GL_FRAMEBUFFER, m_drawTo);
    if (!(m_changed & DEVICE_CHANGED_TARGET)) return;
    m_changed &= ~DEVICE_CHANGED_TARGET;
    const DeviceSurface * depth = m_depth.Get();
    const bool hasStencil = depth && depth->format->format == D3DFMT_D24S8;
    Attach(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, m_target.Get());
    Attach(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, depth);
    Attach(GL_FRAMEBUFFER, GL_STENCIL_ATTACHMENT, hasStencil ? depth : nullptr);
    m_changed |= DEVICE_CHANGED_RENDER;
}

void GlDevice::ApplyViewport() {
    const D3DVIEWPORT9 & v = m_state.viewport;
    glViewport(static_cast<GLint>(v.X), static_cast<GLint>(v.Y), static_cast<GLsizei>(v.Width),
               static_cast<GLsizei>(v.Height));
    glDepthRange(v.MinZ, v.MaxZ);
    ++m_viewSerial;
}

// Textures.

void GlDevice::BindTexture(u32 sampler, bool cube, GLuint name) {
    if (!Differs(&m_applied.textures[cube][sampler], name)) return;
    glActiveTexture(GL_TEXTURE0 + sampler);
    glBindTexture(cube ? GL_TEXTURE_CUBE_MAP : GL_TEXTURE_2D, name);
}

// Every unit has a flat texture and a cube, so that whatever a program reads there is white or the
// caller's.
void GlDevice::ApplyTextures() {
    u32 cubes = 0;
    for (u32 i = 0; i < DEVICE_SAMPLERS; ++i) {
        DeviceTexture * texture = m_textures[i].Get();
        const bool cube = texture && texture->faces == 6;
        cubes |= u32{cube} << i;
        if (texture && !texture->dirty.empty()) Upload(*texture);
        BindTexture(i, false, texture && !cube ? texture->native[0] : m_white[0]);
        BindTexture(i, true, cube ? texture->native[0] : m_white[1]);
        if (!texture || texture->native[1] == texture->finest) continue;
        texture->native[1] = texture->finest;
        glActiveTexture(GL_TEXTURE0 + i);
        glTexParameteri(cube ? GL_TEXTURE_CUBE_MAP : GL_TEXTURE_2D, GL_TEXTURE_BASE_LEVEL,
                        static_cast<GLint>(texture->finest));
    }
    if (cubes != m_cubes) m_changed |= DEVICE_CHANGED_PROGRAMS;
    m_cubes = cubes;
    m_changed |= DEVICE_CHANGED_SAMPLERS;
}

static GLint AddressOf(u32 value) {
    return value == D3DTADDRESS_CLAMP    ? GL_CLAMP_TO_EDGE
           : value == D3DTADDRESS_MIRROR ? GL_MIRRORED_REPEAT
                                         : GL_REPEAT;
}

static GLint MinFilterOf(bool linear, u32 mip) {
    if (mip == D3DTEXF_NONE) return linear ? GL_LINEAR : GL_NEAREST;
    if (mip == D3DTEXF_POINT) return linear ? GL_LINEAR_MIPMAP_NEAREST : GL_NEAREST_MIPMAP_NEAREST;
    return linear ? GL_LINEAR_MIPMAP_LINEAR : GL_NEAREST_MIPMAP_LINEAR;
}

// One sampler object for each combination that has been asked for.
GLuint GlDevice::SamplerFor(const u32 * state, bool hasLevels) {
    const u32 mip = hasLevels ? std::min(state[D3DSAMP_MIPFILTER], 2u) : D3DTEXF_NONE;
    const u32 minFilter = std::min(state[D3DSAMP_MINFILTER], 3u);
    const u32 magFilter = std::min(state[D3DSAMP_MAGFILTER], 3u);
    const u32 anisotropy =
        minFilter == D3DTEXF_ANISOTROPIC ? std::clamp(state[D3DSAMP_MAXANISOTROPY], 1u, 16u) : 1;
    const u32 u = std::min(state[D3DSAMP_ADDRESSU], 7u);
    const u32 v = std::min(state[D3DSAMP_ADDRESSV], 7u);
    const u64 key = u64{state[D3DSAMP_MIPMAPLODBIAS]} << 32 | u << 20 | v << 16 | anisotropy << 8 | mip << 4 |
                    minFilter << 2 | magFilter;
    const auto [found, isNew] = m_samplers.try_emplace(key, 0);
    if (!isNew) return found->second;
    GLuint & sampler = found->second;
    glGenSamplers(1, &sampler);
    glSamplerParameteri(sampler, GL_TEXTURE_WRAP_S, AddressOf(u));
    glSamplerParameteri(sampler, GL_TEXTURE_WRAP_T, AddressOf(v));
    glSamplerParameteri(sampler, GL_TEXTURE_MAG_FILTER, magFilter >= D3DTEXF_LINEAR ? GL_LINEAR : GL_NEAREST);
    glSamplerParameteri(sampler, GL_TEXTURE_MIN_FILTER, MinFilterOf(minFilter >= D3DTEXF_LINEAR, mip));
    const f32 bias = std::bit_cast<f32>(state[D3DSAMP_MIPMAPLODBIAS]);
    if (bias >= -16 && bias <= 16) glSamplerParameterf(sampler, GL_TEXTURE_LOD_BIAS, bias);
    if (GlGetInfo().anisotropy > 1) {
        glSamplerParameterf(sampler, GL_TEXTURE_MAX_ANISOTROPY_EXT,
                            std::min(static_cast<f32>(anisotropy), GlGetInfo().anisotropy));
    }
    return sampler;
}

void GlDevice::ApplySamplers() {
    for (u32 i = 0; i < DEVICE_SAMPLERS; ++i) {
        const DeviceTexture * texture = m_textures[i].Get();
        if (!texture) continue;
        const GLuint sampler = SamplerFor(m_state.sampler[i], texture->levels > 1);
        if (Differs(&m_applied.samplers[i], sampler)) glBindSampler(i, sampler);
    }
}

// Uniforms. Each program keeps its own; a number tells whether it has seen the present values.

static void Unpack(u32 argb, f32 * color) {
    color[0] = static_cast<f32>(argb >> 16 & 0xFF) / 255;
    color[1] = static_cast<f32>(argb >> 8 & 0xFF) / 255;
    color[2] = static_cast<f32>(argb & 0xFF) / 255;
    color[3] = static_cast<f32>(argb >> 24) / 255;
}

void GlDevice::ApplyVertexConstants() {
    const GlProgram & program = *m_program;
    const GLsizei count = static_cast<GLsizei>(program.vertexCount);
    if (program.vertexCount == DEVICE_VERTEX_CONSTANTS) {
        f32 values[DEVICE_VERTEX_CONSTANTS][4];
        std::memcpy(values, m_state.vertexConstants, sizeof values);
        GlslDefine(m_vertexProgram->code, values);
        glUniform4fv(program.vertexConstants, count, values[0]);
    } else if (count) {
        glUniform4fv(program.vertexConstants, count, m_state.vertexConstants[0]);
    }
    constexpr GLsizei FLOW = DEVICE_FLOW_CONSTANTS;
    if (program.vertexCounts >= 0) {
        i32 counts[FLOW][4];
        std::memcpy(counts, m_state.vertexCounts, sizeof counts);
        GlslDefine(m_vertexProgram->code, counts);
        glUniform4iv(program.vertexCounts, FLOW, counts[0]);
    }
    if (program.vertexFlags >= 0) glUniform1iv(program.vertexFlags, FLOW, m_state.vertexFlags);
}

void GlDevice::ApplyConstants() {
    GlProgram & program = *m_program;
    if (Differs(&program.viewSeen, m_viewSerial)) {
        const D3DVIEWPORT9 & v = m_state.viewport;
        const f32 width = static_cast<f32>(std::max(v.Width, 1u));
        const f32 height = static_cast<f32>(std::max(v.Height, 1u));
        const f32 bias = std::bit_cast<f32>(m_state.render[D3DRS_DEPTHBIAS]);
        glUniform4f(program.view, m_pixelShift / width, m_pixelShift / height, bias, 0);
        glUniform4f(program.screen, static_cast<f32>(v.X), static_cast<f32>(v.Y), width, height);
    }
    if (m_vertexProgram && Differs(&program.vertexSeen, m_vertexSerial)) ApplyVertexConstants();
    if (program.pixelConstants >= 0 && Differs(&program.pixelSeen, m_pixelSerial)) {
        glUniform4fv(program.pixelConstants, DEVICE_PIXEL_CONSTANTS, m_state.pixelConstants[0]);
    }
    f32 color[4];
    const u32 * state = m_state.render;
    if (program.factor >= 0 && Differs(&program.factorSeen, state[D3DRS_TEXTUREFACTOR])) {
        Unpack(program.factorSeen, color);
        glUniform4fv(program.factor, 1, color);
    }
    if (program.fogColor >= 0 && Differs(&program.fogSeen, state[D3DRS_FOGCOLOR])) {
        Unpack(program.fogSeen, color);
        glUniform4fv(program.fogColor, 1, color);
    }
    if (program.alphaReference >= 0 && Differs(&program.referenceSeen, state[D3DRS_ALPHAREF] & 0xFF)) {
        glUniform1i(program.alphaReference, static_cast<GLint>(program.referenceSeen));
    }
    if (program.bump < 0 || !Differs(&program.stagesSeen, m_stagesSerial)) return;
    f32 bump[DEVICE_STAGES][4];
    f32 luminance[DEVICE_STAGES][2];
    for (u32 i = 0; i < DEVICE_STAGES; ++i) {
        std::memcpy(bump[i], &m_state.stage[i][D3DTSS_BUMPENVMAT00], sizeof bump[i]);
        std::memcpy(luminance[i], &m_state.stage[i][D3DTSS_BUMPENVLSCALE], sizeof luminance[i]);
    }
    glUniform4fv(program.bump, DEVICE_STAGES, bump[0]);
    if (program.luminance >= 0) glUniform2fv(program.luminance, DEVICE_STAGES, luminance[0]);
}

// Vertices.

static void FillRange(GLenum target, const u8 * data, const DeviceRange & range, bool unused) {
    const GLintptr begin = range.begin;
    const GLsizeiptr bytes = static_cast<GLsizeiptr>(range.end) - begin;
    constexpr u32 WITHOUT_WAITING =
        GL_MAP_WRITE_BIT | GL_MAP_UNSYNCHRONIZED_BIT | GL_MAP_INVALIDATE_RANGE_BIT;
    void * memory = unused ? glMapBufferRange(target, begin, bytes, WITHOUT_WAITING) : nullptr;
    if (memory) {
        std::memcpy(memory, data + begin, static_cast<usize>(bytes));
        glUnmapBuffer(target);
    } else {
        glBufferSubData(target, begin, bytes, data + begin);
    }
}

// Takes over what the processor has written. No draw that is under way is waited for.
void GlDevice::Flush(DeviceBuffer & buffer, GLenum target) {
    // Not GL_STREAM_DRAW: models that stay lie in dynamic buffers too, and belong in the card's own memory.
    const GLsizeiptr size = static_cast<GLsizeiptr>(buffer.data.size());
    const GLenum usage = buffer.usage & D3DUSAGE_DYNAMIC ? GL_DYNAMIC_DRAW : GL_STATIC_DRAW;
    const bool isNew = !buffer.native[0];
    if (isNew) glGenBuffers(1, &buffer.native[0]);
    glBindBuffer(target, buffer.native[0]);
    if (isNew || buffer.discarded) glBufferData(target, size, nullptr, usage);
    const bool unused = isNew || buffer.discarded || !buffer.overwritten;
    for (const DeviceRange & range : buffer.dirty) FillRange(target, buffer.data.data(), range, unused);
    buffer.dirty.clear();
    buffer.discarded = buffer.overwritten = false;
}

struct AttributeKind {
    GLint count;
    GLenum type;
    GLboolean normalized;
};
static constexpr AttributeKind s_attributeKinds[] = {
    {1, GL_FLOAT, GL_FALSE},
    {2, GL_FLOAT, GL_FALSE},
    {3, GL_FLOAT, GL_FALSE},
    {4, GL_FLOAT, GL_FALSE},
    {GL_BGRA, GL_UNSIGNED_BYTE, GL_TRUE},
};

// The elements that a vertex format stands for.
static u32 ElementsOf(u32 fvf, D3DVERTEXELEMENT9 * elements) {
    u32 count = 0;
    u16 offset = 0;
    const auto add = [&](u8 type, u8 usage, u8 index, u16 bytes) {
        elements[count++] = {0, offset, type, 0, usage, index};
        offset = static_cast<u16>(offset + bytes);
    };
    const u32 position = fvf & D3DFVF_POSITION_MASK;
    if (position == D3DFVF_XYZRHW) {
        add(D3DDECLTYPE_FLOAT4, D3DDECLUSAGE_POSITION, 0, 16);
    } else {
        add(D3DDECLTYPE_FLOAT3, D3DDECLUSAGE_POSITION, 0, 12);
    }
    if (position == D3DFVF_XYZB1) add(D3DDECLTYPE_D3DCOLOR, D3DDECLUSAGE_BLENDINDICES, 0, 4);
    if (fvf & D3DFVF_NORMAL) add(D3DDECLTYPE_FLOAT3, D3DDECLUSAGE_NORMAL, 0, 12);
    if (fvf & D3DFVF_DIFFUSE) add(D3DDECLTYPE_D3DCOLOR, D3DDECLUSAGE_COLOR, 0, 4);
    const u32 coordinates = std::min((fvf & D3DFVF_TEXCOUNT_MASK) >> D3DFVF_TEXCOUNT_SHIFT, 8u);
    for (u32 i = 0; i < coordinates; ++i)
        add(D3DDECLTYPE_FLOAT2, D3DDECLUSAGE_TEXCOORD, static_cast<u8>(i), 8);
    return count;
}

// The attributes read the array buffer that is bound, from the offset on.
static u32 PointAttributes(const D3DVERTEXELEMENT9 * elements, u32 count, u32 offset, u32 stride,
                           u32 enabled) {
    u32 wanted = 0;
    for (u32 i = 0; i < count; ++i) {
        const D3DVERTEXELEMENT9 & element = elements[i];
        const u32 place = GlslAttribute(element.Usage, element.UsageIndex);
        if (place == GLSL_NOWHERE) continue;
        const AttributeKind & kind = s_attributeKinds[element.Type];
        wanted |= 1u << place;
        glVertexAttribPointer(place, kind.count, kind.type, kind.normalized, static_cast<GLsizei>(stride),
                              reinterpret_cast<const void *>(uptr{offset} + element.Offset));
    }
    for (u32 differ = wanted ^ enabled; differ; differ &= differ - 1) {
        const u32 place = static_cast<u32>(std::countr_zero(differ));
        if (wanted >> place & 1) {
            glEnableVertexAttribArray(place);
        } else {
            glDisableVertexAttribArray(place);
            glVertexAttrib4f(place, 0, 0, 0, 1);  // what a missing element reads is undefined after an array
        }
    }
    return wanted;
}

// Vertices that lie with the caller go through one buffer, round and round.
u32 GlDevice::StreamUser(const void * data, u32 bytes) {
    glBindBuffer(GL_ARRAY_BUFFER, m_stream);
    if (bytes > STREAM_BYTES) {
        glBufferData(GL_ARRAY_BUFFER, bytes, data, GL_STREAM_DRAW);
        m_streamAt = STREAM_BYTES;  // the next one starts anew
        return 0;
    }
    if (!m_streamAt || m_streamAt + bytes > STREAM_BYTES) {
        glBufferData(GL_ARRAY_BUFFER, STREAM_BYTES, nullptr, GL_STREAM_DRAW);
        m_streamAt = 0;
    }
    const u32 offset = m_streamAt;
    glBufferSubData(GL_ARRAY_BUFFER, offset, bytes, data);
    m_streamAt = (offset + bytes + 15) & ~15u;
    return offset;
}

void GlDevice::ApplyGeometry(const DeviceDraw & draw) {
    D3DVERTEXELEMENT9 made[12];
    const D3DVERTEXELEMENT9 * elements = made;
    const u32 count =
        m_declaration ? static_cast<u32>(m_declaration->elements.size() - 1) : ElementsOf(m_fvf, made);
    if (m_declaration) elements = m_declaration->elements.data();
    u32 offset = m_streamOffset;
    if (draw.user) {
        offset = StreamUser(draw.user, draw.vertices * m_stride);
    } else {
        glBindBuffer(GL_ARRAY_BUFFER, m_vertices->native[0]);
    }
    m_applied.attributes = PointAttributes(elements, count, offset, m_stride, m_applied.attributes);
    if (m_indices) glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, m_indices->native[0]);
}

// Draws.

static GLenum PrimitiveOf(u32 type) {
    return type == D3DPT_LINELIST ? GL_LINES : type == D3DPT_LINESTRIP ? GL_LINE_STRIP : GL_TRIANGLES;
}

void GlDevice::Apply(const DeviceDraw & draw) {
    // Some steps lead to others, always to later ones.
    if (m_changed & DEVICE_CHANGED_TARGET) ApplyTarget();
    if (m_changed & DEVICE_CHANGED_RENDER) ApplyRenderStates();
    if (m_changed & DEVICE_CHANGED_STAGES) ++m_stagesSerial;
    if (m_changed & DEVICE_CHANGED_TEXTURES) ApplyTextures();
    if (m_changed & DEVICE_CHANGED_SAMPLERS) ApplySamplers();
    // The vertices' format matters only where no program reads them.
    constexpr u32 PROGRAM = DEVICE_CHANGED_RENDER | DEVICE_CHANGED_STAGES | DEVICE_CHANGED_PROGRAMS;
    if (m_changed & (m_vertexProgram ? PROGRAM : PROGRAM | DEVICE_CHANGED_GEOMETRY)) ApplyProgram();
    if (m_changed & DEVICE_CHANGED_VIEWPORT) ApplyViewport();
    if (m_changed & DEVICE_CHANGED_VERTEX_CONSTANTS) ++m_vertexSerial;
    if (m_changed & DEVICE_CHANGED_PIXEL_CONSTANTS) ++m_pixelSerial;
    if (m_program->name) ApplyConstants();
    if (m_changed & DEVICE_CHANGED_GEOMETRY) ApplyGeometry(draw);
    m_changed = 0;
}

// A card begins by itself; the processor only when all is sent, when it draws elsewhere, or by this.
void GlDevice::StartEarly(u32 vertices) {
    m_waiting += vertices;
    if (m_hasCard || m_waiting < GL_ENOUGH_VERTICES || m_target.Get() != m_backBuffer.Get()) return;
    m_waiting = 0;
    glFlush();
}

HRESULT GlDevice::DoDraw(const DeviceDraw & draw) {
    if (!m_state.viewport.Width || !m_state.viewport.Height) return D3D_OK;
    m_context.Use();
    Show();
    if (draw.user) m_changed |= DEVICE_CHANGED_GEOMETRY;
    if (Differs(&m_editsSeen, Edits())) m_changed |= DEVICE_CHANGED_TEXTURES;
    if (m_vertices && !m_vertices->dirty.empty()) {
        if (!m_vertices->native[0]) m_changed |= DEVICE_CHANGED_GEOMETRY;
        Flush(*m_vertices.Get(), GL_ARRAY_BUFFER);
    }
    if (draw.indexed && !m_indices->dirty.empty()) Flush(*m_indices.Get(), GL_ELEMENT_ARRAY_BUFFER);
    if (m_changed) Apply(draw);
    if (!m_program->name) return D3DERR_INVALIDCALL;
    const GLenum primitive = PrimitiveOf(draw.type);
    const GLsizei count = static_cast<GLsizei>(draw.vertices);
    if (draw.indexed) {
        // The processor computes each vertex once when it is told how far the indices reach.
        glDrawRangeElementsBaseVertex(primitive, 0, draw.usedVertices - 1, count, GL_UNSIGNED_SHORT,
                                      reinterpret_cast<const void *>(uptr{draw.start} * sizeof(u16)),
                                      draw.baseVertex);
    } else {
        glDrawArrays(primitive, static_cast<GLint>(draw.start), count);
    }
    StartEarly(draw.vertices);
    return D3D_OK;
}
