// Textures, surfaces, and copies between them.
#include "host/gl/gldevice.h"
#include <algorithm>
#include <bit>
#include <memory>

const GlFormat & GlGetFormat(u32 format) {
    static constexpr GlFormat FORMATS[] = {
        // device format, internal format, pixel format, pixel type, swizzle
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
        {D3DFMT_A4L4, GL_RG8, GL_RG, GL_UNSIGNED_BYTE, {GL_RED, GL_RED, GL_RED, GL_GREEN}},  // see ExpandA4L4
        {D3DFMT_V8U8, GL_RG8_SNORM, GL_RG, GL_BYTE, {GL_RED, GL_GREEN, GL_ONE, GL_ONE}},
        {D3DFMT_DXT1, GL_COMPRESSED_RGBA_S3TC_DXT1_EXT, 0, 0, {}},
        {D3DFMT_DXT2, GL_COMPRESSED_RGBA_S3TC_DXT3_EXT, 0, 0, {}},
        {D3DFMT_DXT3, GL_COMPRESSED_RGBA_S3TC_DXT3_EXT, 0, 0, {}},
        {D3DFMT_DXT4, GL_COMPRESSED_RGBA_S3TC_DXT5_EXT, 0, 0, {}},
        {D3DFMT_DXT5, GL_COMPRESSED_RGBA_S3TC_DXT5_EXT, 0, 0, {}},
        {D3DFMT_D24S8, GL_DEPTH24_STENCIL8, GL_DEPTH_STENCIL, GL_UNSIGNED_INT_24_8, {}},
        {D3DFMT_D16, GL_DEPTH_COMPONENT16, GL_DEPTH_COMPONENT, GL_UNSIGNED_SHORT, {}},
    };
    for (const GlFormat & entry : FORMATS) {
        if (entry.format == format) return entry;
    }
    return FORMATS[0];
}

// Returns a format that OpenGL can render to. Pixels are converted when they are read back.
static GLenum GetRenderTargetFormat(u32 format) {
    const GLenum internalFormat = GlGetFormat(format).internalFormat;
    return internalFormat == GL_R32F || internalFormat == GL_RGB8 ? internalFormat : GL_RGBA8;
}

bool GlDevice::SupportsFormat(const DeviceFormat & format, u32 use) { return format.useFlags & use; }

// Returns 0 for no multisampling.
static u32 GetSampleCount(u32 multiSample, u32 quality) {
    return multiSample == D3DMULTISAMPLE_NONMASKABLE ? 2u << std::min(quality, 8u) : multiSample;
}

bool GlDevice::SupportsMultisampling(u32 multiSample, u32 quality) {
    return GetSampleCount(multiSample, quality) <= GlGetInfo().maxSamples;
}

// Only running out of memory is a failure. Any other error can come from an earlier call.
HRESULT GlDevice::GetCreationResult() {
    const GLenum error = glGetError();
    if (error == GL_OUT_OF_MEMORY) return D3DERR_OUTOFVIDEOMEMORY;
    VERIFY(error == GL_NO_ERROR || m_context.IsLost());
    return D3D_OK;
}

static GLenum GetBindTarget(const DeviceTexture & texture) {
    return texture.faces == 1 ? GL_TEXTURE_2D : GL_TEXTURE_CUBE_MAP;
}

static GLenum GetFaceTarget(const DeviceTexture & texture, u32 face) {
    return texture.faces == 1 ? GL_TEXTURE_2D : GL_TEXTURE_CUBE_MAP_POSITIVE_X + face;
}

HRESULT GlDevice::DoCreate(DeviceTexture & texture) {
    const GlFormat & format = GlGetFormat(texture.format.format);
    const GLenum bindTarget = GetBindTarget(texture);
    const bool isTarget = texture.usage & D3DUSAGE_RENDERTARGET;
    const GLenum internalFormat = isTarget                         ? GetRenderTargetFormat(format.format)
                                  : m_hasGpu || format.pixelFormat ? format.internalFormat
                                                                   : GLenum{GL_RGBA8};
    // No pixels are passed, but their format must be valid. Only glTexImage2D is certain to accept null, also for
    // compressed textures.
    const GLenum pixelFormat = format.pixelFormat ? format.pixelFormat : GLenum{GL_RGBA};
    const GLenum pixelType = format.pixelFormat ? format.pixelType : GLenum{GL_UNSIGNED_BYTE};
    m_context.EnsureCurrent();
    glActiveTexture(GL_EDIT_UNIT);
    glGenTextures(1, &texture.native[NATIVE_OBJECT_ID]);
    glBindTexture(bindTarget, texture.native[NATIVE_OBJECT_ID]);
    glTexParameteri(bindTarget, GL_TEXTURE_MAX_LEVEL, static_cast<GLint>(texture.levels - 1));
    if (format.swizzle[3]) glTexParameteriv(bindTarget, GL_TEXTURE_SWIZZLE_RGBA, format.swizzle);
    for (u32 face = 0; face < texture.faces; ++face) {
        for (u32 level = 0; level < texture.levels; ++level) {
            glTexImage2D(GetFaceTarget(texture, face), static_cast<GLint>(level),
                         static_cast<GLint>(internalFormat),
                         static_cast<GLsizei>(DeviceLevelSize(texture.width, level)),
                         static_cast<GLsizei>(DeviceLevelSize(texture.height, level)), 0, pixelFormat,
                         pixelType, nullptr);
        }
    }
    return GetCreationResult();
}

HRESULT GlDevice::DoCreate(DeviceSurface & surface) {
    const u32 format = surface.format->format;
    const bool isColor = surface.usage & D3DUSAGE_RENDERTARGET;
    const GLenum internalFormat =
        isColor ? GetRenderTargetFormat(format) : GlGetFormat(format).internalFormat;
    const GLsizei samples = static_cast<GLsizei>(GetSampleCount(surface.multiSample, surface.quality));
    m_context.EnsureCurrent();
    glGenRenderbuffers(1, &surface.container->native[NATIVE_OBJECT_ID]);
    glBindRenderbuffer(GL_RENDERBUFFER, surface.container->native[NATIVE_OBJECT_ID]);
    glRenderbufferStorageMultisample(GL_RENDERBUFFER, samples, internalFormat,
                                     static_cast<GLsizei>(surface.width),
                                     static_cast<GLsizei>(surface.height));
    return GetCreationResult();
}

// Uploads.

// OpenGL has no format with two 4-bit channels: expands each to a byte.
static std::vector<u8> ExpandA4L4(const DeviceTexture & texture, u32 face, u32 level, u32 rows) {
    const u8 * pixels = texture.memory.Level(face, level);
    std::vector<u8> expanded(usize{texture.memory.Pitch(level)} * rows * 2);
    // Luminance, then alpha. A factor of 0x11 expands 4 bits to 8.
    for (usize i = 0; i < expanded.size() / 2; ++i) {
        expanded[i * 2] = static_cast<u8>((pixels[i] & 0xF) * 0x11);
        expanded[i * 2 + 1] = static_cast<u8>((pixels[i] >> 4) * 0x11);
    }
    return expanded;
}

void GlDevice::UploadLevel(const DeviceTexture & texture, u32 face, u32 level, const HostRect & area) {
    const GlFormat & format = GlGetFormat(texture.format.format);
    const u32 width = DeviceLevelSize(texture.width, level);
    const i32 height = static_cast<i32>(DeviceLevelSize(texture.height, level));
    const GLint mipLevel = static_cast<GLint>(level);
    const GLint left = std::min(area.left >> level, static_cast<i32>(width) - 1);
    const i32 roundUp = (1 << level) - 1;
    const GLint right = std::clamp((area.right + roundUp) >> level, left + 1, static_cast<i32>(width));
    GLint top = std::min(area.top >> level, height - 1);
    GLint bottom = std::clamp((area.bottom + roundUp) >> level, top + 1, height);
    if (format.format == D3DFMT_A4L4) {
        const std::vector<u8> expanded = ExpandA4L4(texture, face, level, static_cast<u32>(height));
        glPixelStorei(GL_UNPACK_ROW_LENGTH, static_cast<GLint>(texture.memory.Pitch(level)));
        glTexSubImage2D(GetFaceTarget(texture, face), mipLevel, 0, 0, static_cast<GLsizei>(width), height,
                        format.pixelFormat, format.pixelType, expanded.data());
        return;
    }
    if (format.pixelFormat) {
        glPixelStorei(GL_UNPACK_ROW_LENGTH, static_cast<GLint>(width));
        glTexSubImage2D(GetFaceTarget(texture, face), mipLevel, left, top, right - left, bottom - top,
                        format.pixelFormat, format.pixelType, texture.memory.Pixel(face, level, left, top));
        return;
    }
    // Complete rows of blocks, because these are contiguous.
    top &= ~3;
    bottom = std::min((bottom + 3) & ~3, height);
    if (!m_hasGpu) {  // software rendering would decompress a texel at each read
        const auto pixels =
            std::make_unique_for_overwrite<u32[]>(usize{width} * static_cast<u32>(bottom - top));
        GlDecompress(format.format, texture.memory.Pixel(face, level, 0, top), width,
                     static_cast<u32>(bottom - top), pixels.get());
        glPixelStorei(GL_UNPACK_ROW_LENGTH, 0);
        glTexSubImage2D(GetFaceTarget(texture, face), mipLevel, 0, top, static_cast<GLsizei>(width),
                        bottom - top, GL_BGRA, GL_UNSIGNED_INT_8_8_8_8_REV, pixels.get());
        return;
    }
    const u64 bytes = u64{texture.memory.Pitch(level)} * ((static_cast<u32>(bottom - top) + 3) / 4);
    glCompressedTexSubImage2D(GetFaceTarget(texture, face), mipLevel, 0, top, static_cast<GLsizei>(width),
                              bottom - top, format.internalFormat, static_cast<GLsizei>(bytes),
                              texture.memory.Pixel(face, level, 0, top));
}

void GlDevice::UploadTexture(DeviceTexture & texture) {
    // A reset has discarded the texture. Without enough memory, the next change of bound textures tries again.
    if (!texture.native[NATIVE_OBJECT_ID] && FAILED(DoCreate(texture))) {
        glDeleteTextures(1, &texture.native[NATIVE_OBJECT_ID]);
        texture.native[NATIVE_OBJECT_ID] = 0;
        return;
    }
    glActiveTexture(GL_EDIT_UNIT);
    glBindTexture(GetBindTarget(texture), texture.native[NATIVE_OBJECT_ID]);
    for (u32 face = 0; face < texture.faces; ++face) {
        if (!(texture.dirtyFaceMask >> face & 1)) continue;
        for (const HostRect & area : texture.dirtyRects) {
            for (u32 level = 0; level < texture.levels; ++level) UploadLevel(texture, face, level, area);
        }
    }
    glPixelStorei(GL_UNPACK_ROW_LENGTH, 0);
    texture.dirtyRects.clear();
    texture.dirtyFaceMask = 0;
}

// Copies.

void GlDevice::AttachSurface(GLenum framebuffer, GLenum attachmentPoint, const DeviceSurface * surface) {
    if (surface && surface->texture) {
        glFramebufferTexture2D(framebuffer, attachmentPoint, GL_TEXTURE_2D,
                               surface->texture->native[NATIVE_OBJECT_ID],
                               static_cast<GLint>(surface->level));
    } else {
        glFramebufferRenderbuffer(framebuffer, attachmentPoint, GL_RENDERBUFFER,
                                  surface ? surface->container->native[NATIVE_OBJECT_ID] : 0);
    }
}

// Resolves the multisampled surface that is bound for reading, and binds the result instead. A separate copy, because
// OpenGL resolves only without scaling and into the same format.
void GlDevice::ResolveSamples(const DeviceSurface & source) {
    const GLenum format = GetRenderTargetFormat(source.format->format);
    const Coord2u size = {source.width, source.height};
    const GLint width = static_cast<GLint>(source.width);
    const GLint height = static_cast<GLint>(source.height);
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, m_resolveFramebuffer);
    if (m_resolved.format != format || m_resolved.size != size) {
        if (!m_resolved.buffer) glGenRenderbuffers(1, &m_resolved.buffer);
        m_resolved.format = format;
        m_resolved.size = size;
        glBindRenderbuffer(GL_RENDERBUFFER, m_resolved.buffer);
        glRenderbufferStorage(GL_RENDERBUFFER, format, width, height);
        glFramebufferRenderbuffer(GL_DRAW_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_RENDERBUFFER,
                                  m_resolved.buffer);
    }
    glBlitFramebuffer(0, 0, width, height, 0, 0, width, height, GL_COLOR_BUFFER_BIT, GL_NEAREST);
    glBindFramebuffer(GL_READ_FRAMEBUFFER, m_resolveFramebuffer);
}

// Copies to a framebuffer object or, flipped and scaled, to the window (0).
void GlDevice::CopyPixels(const DeviceSurface & source, GLuint destFramebuffer, u32 width, u32 height) {
    const GLint glWidth = static_cast<GLint>(width);
    const GLint glHeight = static_cast<GLint>(height);
    const bool isFlipped = !destFramebuffer;  // the window (framebuffer 0) stores its lowest row first
    const bool isScaled = isFlipped && (width != source.width || height != source.height);
    glBindFramebuffer(GL_READ_FRAMEBUFFER, m_readFramebuffer);
    AttachSurface(GL_READ_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, &source);
    if (source.multiSample) ResolveSamples(source);
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, destFramebuffer);
    glBlitFramebuffer(0, 0, static_cast<GLint>(source.width), static_cast<GLint>(source.height), 0,
                      isFlipped ? glHeight : 0, glWidth, isFlipped ? 0 : glHeight, GL_COLOR_BUFFER_BIT,
                      isScaled ? GL_LINEAR : GL_NEAREST);
    m_changed |= DEVICE_CHANGED_TARGET;
}

HRESULT GlDevice::DoCopy(DeviceSurface & source, DeviceSurface & dest) {
    m_context.EnsureCurrent();
    ShowPendingFrame();
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, m_copyFramebuffer);
    AttachSurface(GL_DRAW_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, &dest);
    CopyPixels(source, m_copyFramebuffer, dest.width, dest.height);
    m_unflushedVertices = GL_FLUSH_VERTICES;  // software rendering is idle now: flush after the next draw
    return D3D_OK;
}

HRESULT GlDevice::DoRead(DeviceSurface & source, DeviceSurface & dest) {
    constexpr u32 ONLY_FACE = 0;
    const GlFormat & format = GlGetFormat(dest.format->format);
    if (!format.pixelFormat) return D3DERR_INVALIDCALL;
    DevicePixels & memory = dest.texture ? dest.texture->memory : dest.memory;
    m_context.EnsureCurrent();
    glBindFramebuffer(GL_READ_FRAMEBUFFER, m_readFramebuffer);
    AttachSurface(GL_READ_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, &source);
    glReadPixels(0, 0, static_cast<GLsizei>(source.width), static_cast<GLsizei>(source.height),
                 format.pixelFormat, format.pixelType, memory.Level(ONLY_FACE, dest.level));
    return m_context.IsLost() ? D3DERR_DEVICELOST : D3D_OK;
}
