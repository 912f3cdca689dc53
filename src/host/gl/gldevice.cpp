#include "host/gl/gldevice.h"
#include "host/window/windowhost.h"
#include <algorithm>
#include <malloc.h>

HRESULT GlDevice::Create(D3DPRESENT_PARAMETERS * parameters, const D3DDISPLAYMODE & display,
                         IDirect3DDevice9 ** device) {
    auto * newDevice = new GlDevice;
    newDevice->m_displayMode = display;
    HRESULT result = newDevice->Start() ? newDevice->Reset(parameters) : D3DERR_NOTAVAILABLE;
    if (FAILED(result)) {
        newDevice->Shutdown();
    } else {
        *device = newDevice;
    }
    return result;
}

// Direct3D's fill rule: an edge through the centre of a pixel belongs to the shape on its right or below it. Most
// drivers agree. For the others, a shift of slightly less than half a pixel keeps edges off the centres, which makes
// the image a little less sharp.
static f32 ChoosePixelShift(GLuint framebuffer) {
    constexpr f32 HALF_PIXEL = 1.0f, ALMOST_HALF_PIXEL = 127 / 128.0f;  // in half pixels
    // Draw a triangle whose top left corner is the centre of pixel (1, 1), and read that pixel.
    const GLuint program = GlLinkProgram(GlCompileShader(GL_VERTEX_SHADER, R"(#version 330 core
        void main() {
            vec2 corner = vec2(gl_VertexID & 1, gl_VertexID >> 1) * 4.0;
            gl_Position = vec4(corner - 0.25, 0.0, 1.0);
        })"),
                                         GlCompileShader(GL_FRAGMENT_SHADER, R"(#version 330 core
        out vec4 result;
        void main() { result = vec4(1.0); })"));
    GLuint renderbuffer = 0;
    u32 pixel = 0;
    glGenRenderbuffers(1, &renderbuffer);
    glBindRenderbuffer(GL_RENDERBUFFER, renderbuffer);
    glRenderbufferStorage(GL_RENDERBUFFER, GL_RGBA8, 4, 4);
    glBindFramebuffer(GL_FRAMEBUFFER, framebuffer);
    glFramebufferRenderbuffer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_RENDERBUFFER, renderbuffer);
    glViewport(0, 0, 4, 4);
    glClear(GL_COLOR_BUFFER_BIT);
    glUseProgram(program);
    glDrawArrays(GL_TRIANGLES, 0, 3);
    glReadPixels(1, 1, 1, 1, GL_RGBA, GL_UNSIGNED_BYTE, &pixel);
    glDeleteRenderbuffers(1, &renderbuffer);
    glDeleteProgram(program);
    return pixel ? HALF_PIXEL : ALMOST_HALF_PIXEL;
}

// Drivers allocate megabytes in each frame and free them at its end. Returning them to the system each time would
// cause a page fault per page, and double the cost of a draw.
static void KeepFreedHeapMemory() {
    constexpr int MMAP_THRESHOLD_BYTES = 8 << 20, TRIM_THRESHOLD_BYTES = 64 << 20;
    mallopt(M_MMAP_THRESHOLD, MMAP_THRESHOLD_BYTES);
    mallopt(M_TRIM_THRESHOLD, TRIM_THRESHOLD_BYTES);
}

bool GlDevice::Start() {
    if (!m_context.Create()) return false;
    KeepFreedHeapMemory();
    InitContext();
    return true;
}

// Creates the objects and sets the states that every new context needs.
void GlDevice::InitContext() {
    glGenFramebuffers(1, &m_drawFramebuffer);
    glGenFramebuffers(1, &m_readFramebuffer);
    glGenFramebuffers(1, &m_copyFramebuffer);
    glGenFramebuffers(1, &m_resolveFramebuffer);
    glGenVertexArrays(1, &m_vertexArray);
    glBindVertexArray(m_vertexArray);
    glGenBuffers(1, &m_streamBuffer);
    glGenTextures(2, m_whiteTextures);
    const u32 white = 0xFFFFFFFF;
    glBindTexture(GL_TEXTURE_2D, m_whiteTextures[TEXTURE_2D]);
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, 1, 1, 0, GL_RGBA, GL_UNSIGNED_BYTE, &white);
    glBindTexture(GL_TEXTURE_CUBE_MAP, m_whiteTextures[TEXTURE_CUBE]);
    for (u32 face = 0; face < DEVICE_CUBE_FACES; ++face) {
        glTexImage2D(GL_TEXTURE_CUBE_MAP_POSITIVE_X + face, 0, GL_RGBA8, 1, 1, 0, GL_RGBA, GL_UNSIGNED_BYTE,
                     &white);
    }
    m_hasGpu = GlHasGpu();
    m_pixelShift = ChoosePixelShift(m_drawFramebuffer);
    glFrontFace(GL_CCW);
    glEnable(GL_TEXTURE_CUBE_MAP_SEAMLESS);  // otherwise, wrapping samplers blend opposite edges of a face
    glPixelStorei(GL_UNPACK_ALIGNMENT, 4);
    glPixelStorei(GL_PACK_ALIGNMENT, 4);
    m_applied.multisample = m_applied.dither = true;
    m_applied.depthWrite = true;
    m_applied.colorMask = ALL_COLOR_CHANNELS;
    m_applied.blendFactors = {GL_ONE, GL_ZERO};
    m_applied.stencilPass = GL_KEEP;
    m_applied.stencilWriteMask = 0xFF;
}

// After the context was lost: clears all names of its objects, and marks all data for another upload.
void GlDevice::DiscardNativeObjects() {
    m_present = {.usesGammaRamp = m_present.usesGammaRamp};
    m_resolved = {};
    m_applied = {};
    m_programs.clear();
    m_vertexShaders.clear();
    m_pixelShaders.clear();
    m_samplers.clear();
    m_program = nullptr;
    m_streamEnd = 0;
    for (DeviceObject * object : m_objects) {
        std::fill(std::begin(object->native), std::end(object->native), 0);
        if (object->kind == DeviceObjectKind::Texture) static_cast<DeviceTexture *>(object)->AddDirtyAll();
        if (object->kind == DeviceObjectKind::Buffer) static_cast<DeviceBuffer *>(object)->AddDirtyAll();
    }
}

void GlDevice::DoDestroy() {
    WatchWindow(nullptr);
    m_context.Destroy();  // also deletes all OpenGL objects
}

void GlDevice::Unbind() {
    ShowPendingFrame();  // while the back buffer exists
    DeviceCore::Unbind();
}

// The window can be destroyed before the device.
void GlDevice::OnWindowDestroyed(void * device) {
    auto * self = static_cast<GlDevice *>(device);
    self->m_window = nullptr;
    self->m_context.SetWindow(nullptr);
}

void GlDevice::WatchWindow(HWindow window) {
    if (m_window == window) return;
    if (m_window) WindowSetOnDestroy(m_window, nullptr, nullptr);  // removes the callback
    m_window = window;
    if (m_window) WindowSetOnDestroy(m_window, OnWindowDestroyed, this);
}

HRESULT GlDevice::DoReset() {
    D3DPRESENT_PARAMETERS & params = m_presentation;
    WatchWindow(params.hDeviceWindow);
    if (m_context.IsLost()) {
        if (!m_context.Recreate()) return D3DERR_DEVICELOST;
        DiscardNativeObjects();
        InitContext();
    }
    if (!m_context.SetWindow(m_window)) return D3DERR_NOTAVAILABLE;
    if (!params.Windowed) HostWindowSetRefreshRate(m_window, params.FullScreen_RefreshRateInHz);
    const HostRect client = HostWindowGetClient(m_window);
    if (!params.BackBufferWidth) params.BackBufferWidth = static_cast<u32>(std::max(client.Width(), 1));
    if (!params.BackBufferHeight) params.BackBufferHeight = static_cast<u32>(std::max(client.Height(), 1));
    SDL_GL_SetSwapInterval(params.PresentationInterval == D3DPRESENT_INTERVAL_IMMEDIATE ? 0 : 1);
    const HostMonitor monitor = HostMonitorFromWindow(m_window);
    m_displayMode.Width = static_cast<u32>(monitor.rect.Width());
    m_displayMode.Height = static_cast<u32>(monitor.rect.Height());
    m_displayMode.RefreshRate = monitor.refreshRate;
    return D3D_OK;
}

// Direct3D's Clear ignores the write masks and is limited to the viewport.
HRESULT GlDevice::DoClear(u32 flags, u32 argb, f32 depth, u32 stencil) {
    m_context.EnsureCurrent();
    ShowPendingFrame();
    ApplyTarget();
    const D3DVIEWPORT9 & viewport = m_state.viewport;
    glEnable(GL_SCISSOR_TEST);
    glScissor(static_cast<GLint>(viewport.X), static_cast<GLint>(viewport.Y),
              static_cast<GLsizei>(viewport.Width), static_cast<GLsizei>(viewport.Height));
    if (flags & D3DCLEAR_TARGET) {
        const f32 color[4] = {(argb >> 16 & 0xFF) / 255.0f, (argb >> 8 & 0xFF) / 255.0f,
                              (argb & 0xFF) / 255.0f, (argb >> 24) / 255.0f};
        glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
        m_applied.colorMask = ALL_COLOR_CHANNELS;
        glClearBufferfv(GL_COLOR, 0, color);
    }
    if (flags & (D3DCLEAR_ZBUFFER | D3DCLEAR_STENCIL)) {  // in one call: GPUs store both in one word
        glDepthMask(GL_TRUE);
        glStencilMask(0xFF);
        m_applied.depthWrite = true;
        m_applied.stencilWriteMask = 0xFF;
        glClearDepth(depth);
        glClearStencil(static_cast<GLint>(stencil & 0xFF));
        const bool isFullClear = viewport.Width == m_depth->width && viewport.Height == m_depth->height;
        if (flags & D3DCLEAR_STENCIL && (isFullClear || m_depth->stencil != (stencil & 0xFF)))
            m_depth->stencil = isFullClear ? stencil & 0xFF : DEVICE_MIXED_STENCIL;
        glClear((flags & D3DCLEAR_ZBUFFER ? GL_DEPTH_BUFFER_BIT : 0) |
                (flags & D3DCLEAR_STENCIL ? GL_STENCIL_BUFFER_BIT : 0));
    }
    glDisable(GL_SCISSOR_TEST);
    m_changed |= DEVICE_CHANGED_RENDER;
    return D3D_OK;
}

void GlDevice::FreeNative(DeviceObject & object) {
    m_context.EnsureCurrent();
    GLuint objectId = object.native[NATIVE_OBJECT_ID];
    switch (object.kind) {
    case DeviceObjectKind::Texture:
        for (auto & textureIds : m_applied.textures) {
            std::replace(std::begin(textureIds), std::end(textureIds), objectId, GLuint{0});
        }
        glDeleteTextures(1, &objectId);
        break;
    case DeviceObjectKind::Target: glDeleteRenderbuffers(1, &objectId); break;
    case DeviceObjectKind::Buffer: glDeleteBuffers(1, &objectId); break;
    case DeviceObjectKind::Program: DeleteShader(object.uniqueId); break;
    case DeviceObjectKind::Query: glDeleteQueries(1, &objectId); break;
    default: break;
    }
}
