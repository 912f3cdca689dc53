// Textures, surfaces, and copies between them.
#include "host/gl/gldevice.h"
#include <algorithm>
#include <bit>

const GlFormat & GlFormatOf(u32 format) {
    static constexpr GlFormat FORMATS[] = {
        {D3DFMT_A8R8G8B8, GL_RGBA8, GL_BGRA, GL_UNSIGNED_INT_8_8_8_8_REV, {}},
        {D3DFMT_X8R8G8B8, GL_RGB8, GL_BGRA, GL_UNSIGNED_INT_8_8_8_8_REV, {}},
        {D3DFMT_R5G6B5, GL_RGB8, GL_RGB, GL_UNSIGNED_SHORT_5_6_5, {}},
        {D3DFMT_X1R5G5B5, GL_RGB8, GL_BGRA, GL_UNSIGNED_SHORT_1_5_5_5_REV, {}},
        {D3DFMT_A1R5G5B5, GL_RGB5_A1, GL_BGRA, GL_UNSIGNED_SHORT_1_5_5_5_REV, {}},
        {D3DFMT_A4R4G4B4, GL_RGBA4, GL_BGRA, GL_UNSIGNED_SHORT_4_4_4_4_REV, {}},
        {D3DFMT_X4R4G4B4, GL_RGB8, GL_BGRA, GL_UNSIGNED_SHORT_4_4_4_4_REV, {}},
        {D3DFMT_R8G8B8, GL_RGB8, GL_BGR, GL_UNSIGNED_BYTE, {}},
        {D3DFMT_R32F, GL_R32F, GL_RED, GL_FLOAT, {GL_RED, GL_ONE, GL_ONE, GL_ONE}},
        {D3DFMT_A8, GL_R8, GL_RED, GL_UNSIGNED_BYTE, {GL_ZERO, GL_ZERO, GL_ZERO, GL_RED}},
        {D3DFMT_L8, GL_R8, GL_RED, GL_UNSIGNED_BYTE, {GL_RED, GL_RED, GL_RED, GL_ONE}},
        {D3DFMT_A8L8, GL_RG8, GL_RG, GL_UNSIGNED_BYTE, {GL_RED, GL_RED, GL_RED, GL_GREEN}},
        {D3DFMT_A4L4, GL_RG8, GL_RG, GL_UNSIGNED_BYTE, {GL_RED, GL_RED, GL_RED, GL_GREEN}},  // widened
        {D3DFMT_V8U8, GL_RG8_SNORM, GL_RG, GL_BYTE, {GL_RED, GL_GREEN, GL_ONE, GL_ONE}},
        {D3DFMT_DXT1, GL_COMPRESSED_RGBA_S3TC_DXT1_EXT, 0, 0, {}},
        {D3DFMT_DXT2, GL_COMPRESSED_RGBA_S3TC_DXT3_EXT, 0, 0, {}},
        {D3DFMT_DXT3, GL_COMPRESSED_RGBA_S3TC_DXT3_EXT, 0, 0, {}},
        {D3DFMT_DXT4, GL_COMPRESSED_RGBA_S3TC_DXT5_EXT, 0, 0, {}},
        {D3DFMT_DXT5, GL_COMPRESSED_RGBA_S3TC_DXT5_EXT, 0, 0, {}},
        {D3DFMT_D24S8, GL_DEPTH24_STENCIL8, GL_DEPTH_STENCIL, GL_UNSIGNED_INT_24_8, {}},
        {D3DFMT_D16, GL_DEPTH_COMPONENT16, GL_DEPTH_COMPONENT, GL_UNSIGNED_SHORT, {}},
    };
    for (const GlFormat & known : FORMATS) {
        if (known.format == format) return known;
    }
    return FORMATS[0];
}

// What is drawn on needs a format that can be drawn on; it converts when it is read.
static GLenum TargetFormat(u32 format) {
    const GLenum internal = GlFormatOf(format).internal;
    return internal == GL_R32F || internal == GL_RGB8 ? internal : GL_RGBA8;
}

bool GlDevice::CanUse(const DeviceFormat & format, u32 use) { return format.uses & use; }

// How many samples a type and quality ask for; 0: none.
static u32 SampleCount(u32 multiSample, u32 quality) {
    return multiSample == D3DMULTISAMPLE_NONMASKABLE ? 2u << std::min(quality, 8u) : multiSample;
}

bool GlDevice::CanSample(u32 multiSample, u32 quality) {
    return SampleCount(multiSample, quality) <= GlGetInfo().samples;
}

// Another error may be that of an earlier call: what was made is no worse for it.
HRESULT GlDevice::Made() {
    const GLenum error = glGetError();
    if (error == GL_OUT_OF_MEMORY) return D3DERR_OUTOFVIDEOMEMORY;
    VERIFY(error == GL_NO_ERROR || m_context.IsLost());
    return D3D_OK;
}

static GLenum TextureKind(const DeviceTexture & texture) {
    return texture.faces == 1 ? GL_TEXTURE_2D : GL_TEXTURE_CUBE_MAP;
}

static GLenum FaceOf(const DeviceTexture & texture, u32 face) {
    return texture.faces == 1 ? GL_TEXTURE_2D : GL_TEXTURE_CUBE_MAP_POSITIVE_X + face;
}

HRESULT GlDevice::DoCreate(DeviceTexture & texture) {
    const GlFormat & format = GlFormatOf(texture.format.format);
    const GLenum kind = TextureKind(texture);
    const bool isTarget = texture.usage & D3DUSAGE_RENDERTARGET;
    const GLenum internal = isTarget                     ? TargetFormat(format.format)
                            : m_hasCard || format.layout ? format.internal
                                                         : GLenum{GL_RGBA8};
    // Of no pixels. Only this call takes none for certain, for compressed formats too.
    const GLenum layout = format.layout ? format.layout : GLenum{GL_RGBA};
    const GLenum type = format.layout ? format.type : GLenum{GL_UNSIGNED_BYTE};
    m_context.Use();
    glActiveTexture(GL_EDIT_UNIT);
    glGenTextures(1, &texture.native[0]);
    glBindTexture(kind, texture.native[0]);
    glTexParameteri(kind, GL_TEXTURE_MAX_LEVEL, static_cast<GLint>(texture.levels - 1));
    if (format.swizzle[3]) glTexParameteriv(kind, GL_TEXTURE_SWIZZLE_RGBA, format.swizzle);
    for (u32 face = 0; face < texture.faces; ++face) {
        for (u32 level = 0; level < texture.levels; ++level) {
            glTexImage2D(FaceOf(texture, face), static_cast<GLint>(level), static_cast<GLint>(internal),
                         static_cast<GLsizei>(DeviceLevelSize(texture.width, level)),
                         static_cast<GLsizei>(DeviceLevelSize(texture.height, level)), 0, layout, type,
                         nullptr);
        }
    }
    return Made();
}

HRESULT GlDevice::DoCreate(DeviceSurface & surface) {
    const u32 format = surface.format->format;
    const bool isColor = surface.usage & D3DUSAGE_RENDERTARGET;
    const GLenum internal = isColor ? TargetFormat(format) : GlFormatOf(format).internal;
    const GLsizei samples = static_cast<GLsizei>(SampleCount(surface.multiSample, surface.quality));
    m_context.Use();
    glGenRenderbuffers(1, &surface.container->native[0]);
    glBindRenderbuffer(GL_RENDERBUFFER, surface.container->native[0]);
    glRenderbufferStorageMultisample(GL_RENDERBUFFER, samples, internal, static_cast<GLsizei>(surface.width),
                                     static_cast<GLsizei>(surface.height));
    return Made();
}

// Filling.

// OpenGL has no pixels of two half bytes: each becomes a byte of its own.
static std::vector<u8> Widened(const DeviceTexture & from, u32 face, u32 level, u32 rows) {
    const u8 * pixels = from.memory.Level(face, level);
    std::vector<u8> wide(usize{from.memory.Pitch(level)} * rows * 2);
    for (usize i = 0; i < wide.size() / 2; ++i) {
        wide[i * 2] = static_cast<u8>((pixels[i] & 0xF) * 0x11);
        wide[i * 2 + 1] = static_cast<u8>((pixels[i] >> 4) * 0x11);
    }
    return wide;
}

void GlDevice::UploadLevel(const DeviceTexture & from, u32 face, u32 level, const HostRect & area) {
    const GlFormat & format = GlFormatOf(from.format.format);
    const u32 width = DeviceLevelSize(from.width, level);
    const i32 height = static_cast<i32>(DeviceLevelSize(from.height, level));
    const GLint l = static_cast<GLint>(level);
    const GLint left = std::min(area.left >> level, static_cast<i32>(width) - 1);
    const i32 round = (1 << level) - 1;
    const GLint right = std::clamp((area.right + round) >> level, left + 1, static_cast<i32>(width));
    GLint top = std::min(area.top >> level, height - 1);
    GLint bottom = std::clamp((area.bottom + round) >> level, top + 1, height);
    if (format.format == D3DFMT_A4L4) {
        const std::vector<u8> wide = Widened(from, face, level, static_cast<u32>(height));
        glPixelStorei(GL_UNPACK_ROW_LENGTH, static_cast<GLint>(from.memory.Pitch(level)));
        glTexSubImage2D(FaceOf(from, face), l, 0, 0, static_cast<GLsizei>(width), height, format.layout,
                        format.type, wide.data());
        return;
    }
    if (format.layout) {
        glPixelStorei(GL_UNPACK_ROW_LENGTH, static_cast<GLint>(width));
        glTexSubImage2D(FaceOf(from, face), l, left, top, right - left, bottom - top, format.layout,
                        format.type, from.memory.Pixel(face, level, left, top));
        return;
    }
    // Whole rows of blocks: they lie without gaps.
    top &= ~3;
    bottom = std::min((bottom + 3) & ~3, height);
    if (!m_hasCard) {  // each reading of a texel would unpack it
        std::vector<u32> pixels(usize{width} * static_cast<u32>(bottom - top));
        GlUnpack(format.format, from.memory.Pixel(face, level, 0, top), width, static_cast<u32>(bottom - top),
                 pixels.data());
        glPixelStorei(GL_UNPACK_ROW_LENGTH, 0);
        glTexSubImage2D(FaceOf(from, face), l, 0, top, static_cast<GLsizei>(width), bottom - top, GL_BGRA,
                        GL_UNSIGNED_INT_8_8_8_8_REV, pixels.data());
        return;
    }
    const u64 bytes = u64{from.memory.Pitch(level)} * ((static_cast<u32>(bottom - top) + 3) / 4);
    glCompressedTexSubImage2D(FaceOf(from, face), l, 0, top, static_cast<GLsizei>(width), bottom - top,
                              format.internal, static_cast<GLsizei>(bytes),
                              from.memory.Pixel(face, level, 0, top));
}

void GlDevice::Upload(DeviceTexture & from) {
    if (!from.native[0] && FAILED(DoCreate(from))) {  // after a reset; there may be room for it later
        glDeleteTextures(1, &from.native[0]);
        from.native[0] = 0;
        return;
    }
    glActiveTexture(GL_EDIT_UNIT);
    glBindTexture(TextureKind(from), from.native[0]);
    for (u32 face = 0; face < from.faces; ++face) {
        if (!(from.dirtyFaces >> face & 1)) continue;
        for (const HostRect & area : from.dirty) {
            for (u32 level = 0; level < from.levels; ++level) UploadLevel(from, face, level, area);
        }
    }
    glPixelStorei(GL_UNPACK_ROW_LENGTH, 0);
    from.dirty.clear();
    from.dirtyFaces = 0;
}

// Copies.

void GlDevice::Attach(GLenum framebuffer, GLenum point, const DeviceSurface * surface) {
    if (surface && surface->texture) {
        glFramebufferTexture2D(framebuffer, point, GL_TEXTURE_2D, surface->texture->native[0],
                               static_cast<GLint>(surface->level));
    } else {
        glFramebufferRenderbuffer(framebuffer, point, GL_RENDERBUFFER,
                                  surface ? surface->container->native[0] : 0);
    }
}

// Joins the samples of the surface that is read from, and makes the result what is read from. OpenGL does
// that only place by place and into the same format.
void GlDevice::Resolve(const DeviceSurface & from) {
    const GLenum format = TargetFormat(from.format->format);
    const Coord2u size = {from.width, from.height};
    const GLint w = static_cast<GLint>(from.width);
    const GLint h = static_cast<GLint>(from.height);
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, m_resolveTo);
    if (m_resolved.format != format || m_resolved.size != size) {
        if (!m_resolved.buffer) glGenRenderbuffers(1, &m_resolved.buffer);
        m_resolved.format = format;
        m_resolved.size = size;
        glBindRenderbuffer(GL_RENDERBUFFER, m_resolved.buffer);
        glRenderbufferStorage(GL_RENDERBUFFER, format, w, h);
        glFramebufferRenderbuffer(GL_DRAW_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_RENDERBUFFER,
                                  m_resolved.buffer);
    }
    glBlitFramebuffer(0, 0, w, h, 0, 0, w, h, GL_COLOR_BUFFER_BIT, GL_NEAREST);
    glBindFramebuffer(GL_READ_FRAMEBUFFER, m_resolveTo);
}

// To a framebuffer object, or to the window (0), whose rows run from the bottom, and which is any size.
void GlDevice::CopyPixels(const DeviceSurface & from, GLuint to, u32 width, u32 height) {
    const GLint w = static_cast<GLint>(width);
    const GLint h = static_cast<GLint>(height);
    const bool turns = !to;
    const bool scales = turns && (width != from.width || height != from.height);
    glBindFramebuffer(GL_READ_FRAMEBUFFER, m_readFrom);
    Attach(GL_READ_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, &from);
    if (from.multiSample) Resolve(from);
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, to);
    glBlitFramebuffer(0, 0, static_cast<GLint>(from.width), static_cast<GLint>(from.height), 0, turns ? h : 0,
                      w, turns ? 0 : h, GL_COLOR_BUFFER_BIT, scales ? GL_LINEAR : GL_NEAREST);
    m_changed |= DEVICE_CHANGED_TARGET;
}

HRESULT GlDevice::DoCopy(DeviceSurface & from, DeviceSurface & to) {
    m_context.Use();
    Show();
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, m_copyTo);
    Attach(GL_DRAW_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, &to);
    CopyPixels(from, m_copyTo, to.width, to.height);
    m_waiting = GL_ENOUGH_VERTICES;  // the processor has nothing to do now: it begins with the next draw
    return D3D_OK;
}

HRESULT GlDevice::DoRead(DeviceSurface & from, DeviceSurface & to) {
    const GlFormat & format = GlFormatOf(to.format->format);
    if (!format.layout) return D3DERR_INVALIDCALL;
    DeviceMemory & memory = to.texture ? to.texture->memory : to.memory;
    m_context.Use();
    glBindFramebuffer(GL_READ_FRAMEBUFFER, m_readFrom);
    Attach(GL_READ_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, &from);
    glReadPixels(0, 0, static_cast<GLsizei>(from.width), static_cast<GLsizei>(from.height), format.layout,
                 format.type, memory.Level(0, to.level));
    return m_context.IsLost() ? D3DERR_DEVICELOST : D3D_OK;
}
