#include "host/gldevice.h"
#include "host/windowhost.h"
#include <algorithm>
#include <cstdlib>

HRESULT GlDevice::Create(D3DPRESENT_PARAMETERS * parameters, const D3DDISPLAYMODE & display,
                         IDirect3DDevice9 ** device) {
    auto * made = new GlDevice;
    made->m_display = display;
    HRESULT result = made->Start() ? made->Reset(parameters) : D3DERR_NOTAVAILABLE;
    if (FAILED(result)) {
        made->End();
    } else {
        *device = made;
    }
    return result;
}

bool GlDevice::Start() {
    if (!m_context.Create()) return false;
    glGenFramebuffers(1, &m_drawTo);
    glGenFramebuffers(1, &m_readFrom);
    glGenFramebuffers(1, &m_copyTo);
    glGenFramebuffers(1, &m_resolveTo);
    glGenVertexArrays(1, &m_vertexArray);
    glBindVertexArray(m_vertexArray);
    glGenBuffers(1, &m_stream);
    glGenTextures(2, m_white);
    const u32 white = 0xFFFFFFFF;
    glBindTexture(GL_TEXTURE_2D, m_white[0]);
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, 1, 1, 0, GL_RGBA, GL_UNSIGNED_BYTE, &white);
    glBindTexture(GL_TEXTURE_CUBE_MAP, m_white[1]);
    for (u32 face = 0; face < 6; ++face) {
        glTexImage2D(GL_TEXTURE_CUBE_MAP_POSITIVE_X + face, 0, GL_RGBA8, 1, 1, 0, GL_RGBA, GL_UNSIGNED_BYTE,
                     &white);
    }
    glFrontFace(GL_CCW);
    glPixelStorei(GL_UNPACK_ALIGNMENT, 4);
    glPixelStorei(GL_PACK_ALIGNMENT, 4);
    m_applied.multisample = m_applied.dither = true;
    m_applied.depthWrite = true;
    m_applied.colorMask = 15;
    return true;
}

void GlDevice::DoEnd() {
    WatchWindow(nullptr);
    m_context.Destroy();  // and all that is in it
}

// The window may end before the device does.
void GlDevice::OnWindowGone(void * device) {
    auto * self = static_cast<GlDevice *>(device);
    self->m_window = nullptr;
    self->m_context.DrawTo(nullptr);
}

void GlDevice::WatchWindow(HWindow window) {
    if (m_window == window) return;
    if (m_window) WindowSetOnDestroy(m_window, nullptr, nullptr);
    m_window = window;
    if (m_window) WindowSetOnDestroy(m_window, OnWindowGone, this);
}

HRESULT GlDevice::DoReset() {
    D3DPRESENT_PARAMETERS & p = m_presentation;
    WatchWindow(p.hDeviceWindow);
    if (!m_context.DrawTo(m_window)) return D3DERR_NOTAVAILABLE;
    const HostRect client = HostWindowGetClient(m_window);
    if (!p.BackBufferWidth) p.BackBufferWidth = static_cast<u32>(std::max(client.Width(), 1));
    if (!p.BackBufferHeight) p.BackBufferHeight = static_cast<u32>(std::max(client.Height(), 1));
    SDL_GL_SetSwapInterval(p.PresentationInterval == D3DPRESENT_INTERVAL_IMMEDIATE ? 0 : 1);
    const HostMonitor monitor = HostMonitorOf(m_window);
    m_display.Width = static_cast<u32>(monitor.rect.Width());
    m_display.Height = static_cast<u32>(monitor.rect.Height());
    m_display.RefreshRate = monitor.refreshRate;
    return D3D_OK;
}

HRESULT GlDevice::DoPresent() {
    if (!m_window) return D3D_OK;
    const HostRect client = HostWindowGetClient(m_window);
    const u32      width = static_cast<u32>(std::max(client.Width(), 1));
    const u32      height = static_cast<u32>(std::max(client.Height(), 1));
    if (HasGamma()) {
        PresentGamma(width, height);
    } else {
        CopyPixels(*m_backBuffer.Get(), 0, width, height, true);
    }
    m_context.Swap();
    return D3D_OK;
}

// The player's gamma belongs to this window's pictures: the screen's own is left alone, also after a
// crash.

bool GlDevice::HasGamma() const {
    const auto bends = [](const u16 * ramp) {
        for (i32 i = 0; i < 256; ++i) {
            if (std::abs(ramp[i] - i * 257) > 128) return true;
        }
        return false;
    };
    return bends(m_gamma.red) || bends(m_gamma.green) || bends(m_gamma.blue);
}

static const char s_gammaVertex[] = R"(#version 330 core
out vec2 at;
void main() {
    vec2 corner = vec2(gl_VertexID & 1, gl_VertexID >> 1) * 2.0;
    at = vec2(corner.x, 1.0 - corner.y);
    gl_Position = vec4(corner * 2.0 - 1.0, 0.0, 1.0);
}
)";
static const char s_gammaPixel[] = R"(#version 330 core
in vec2 at;
out vec4 result;
uniform sampler2D frame;
uniform sampler2D ramp;
float bend(float value, int channel) {
    return texelFetch(ramp, ivec2(int(value * 255.0 + 0.5), 0), 0)[channel];
}
void main() {
    vec3 color = texture(frame, at).rgb;
    result = vec4(bend(color.r, 0), bend(color.g, 1), bend(color.b, 2), 1.0);
}
)";

void GlDevice::PresentGamma(u32 width, u32 height) {
    if (!m_gammaProgram) {
        m_gammaProgram =
            GlLink(GlCompile(GL_VERTEX_SHADER, s_gammaVertex), GlCompile(GL_FRAGMENT_SHADER, s_gammaPixel));
        glGenTextures(2, m_gammaTextures);
    }
    const DeviceSurface & frame = *m_backBuffer.Get();
    const GLsizei         frameWidth = static_cast<GLsizei>(frame.width);
    const GLsizei         frameHeight = static_cast<GLsizei>(frame.height);
    u16                   ramp[256][4];
    for (u32 i = 0; i < 256; ++i) {
        const u16 entry[4] = {m_gamma.red[i], m_gamma.green[i], m_gamma.blue[i], 0xFFFF};
        std::copy(entry, entry + 4, ramp[i]);
    }
    BindTexture(0, false, m_gammaTextures[0]);
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, frameWidth, frameHeight, 0, GL_RGBA, GL_UNSIGNED_BYTE, nullptr);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAX_LEVEL, 0);
    BindTexture(1, false, m_gammaTextures[1]);
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA16, 256, 1, 0, GL_RGBA, GL_UNSIGNED_SHORT, ramp);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAX_LEVEL, 0);
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, m_copyTo);
    glFramebufferTexture2D(GL_DRAW_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, m_gammaTextures[0], 0);
    CopyPixels(frame, m_copyTo, frame.width, frame.height, false);

    glBindFramebuffer(GL_FRAMEBUFFER, 0);
    glViewport(0, 0, static_cast<GLsizei>(width), static_cast<GLsizei>(height));
    bool * const enabled[] = {&m_applied.blend, &m_applied.depthTest, &m_applied.cull, &m_applied.stencil};
    const GLenum capabilities[] = {GL_BLEND, GL_DEPTH_TEST, GL_CULL_FACE, GL_STENCIL_TEST};
    for (u32 i = 0; i < ArrayLength(capabilities); ++i) SetCapability(capabilities[i], false, enabled[i]);
    glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
    m_applied.colorMask = 15;
    glPolygonMode(GL_FRONT_AND_BACK, GL_FILL);
    m_applied.wireframe = false;
    glBindSampler(0, 0);
    glBindSampler(1, 0);
    m_applied.samplers[0] = m_applied.samplers[1] = 0;
    glUseProgram(m_gammaProgram);
    glUniform1i(glGetUniformLocation(m_gammaProgram, "ramp"), 1);
    glDrawArrays(GL_TRIANGLES, 0, 3);
    m_program = nullptr;
    m_changed = DEVICE_CHANGED_ALL;
}

// Clear knows no masks, and no pixels outside the viewport.
HRESULT GlDevice::DoClear(u32 flags, u32 argb, f32 depth, u32 stencil) {
    ApplyTarget();
    const D3DVIEWPORT9 & v = m_state.viewport;
    glEnable(GL_SCISSOR_TEST);
    glScissor(static_cast<GLint>(v.X), static_cast<GLint>(v.Y), static_cast<GLsizei>(v.Width),
              static_cast<GLsizei>(v.Height));
    if (flags & D3DCLEAR_TARGET) {
        const f32 color[4] = {(argb >> 16 & 0xFF) / 255.0f, (argb >> 8 & 0xFF) / 255.0f,
                              (argb & 0xFF) / 255.0f, (argb >> 24) / 255.0f};
        glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
        m_applied.colorMask = 15;
        glClearBufferfv(GL_COLOR, 0, color);
    }
    if (flags & D3DCLEAR_ZBUFFER) {
        glDepthMask(GL_TRUE);
        m_applied.depthWrite = true;
        glClearBufferfv(GL_DEPTH, 0, &depth);
    }
    if (flags & D3DCLEAR_STENCIL) {
        const GLint value = static_cast<GLint>(stencil & 0xFF);
        glStencilMask(0xFF);
        m_applied.stencilWriteMask = 0xFF;
        glClearBufferiv(GL_STENCIL, 0, &value);
    }
    glDisable(GL_SCISSOR_TEST);
    m_changed |= DEVICE_CHANGED_RENDER;
    return D3D_OK;
}

void GlDevice::FreeNative(DeviceObject & object) {
    GLuint name = object.native[0];
    switch (object.kind) {
    case DeviceKind::Texture:
        for (auto & kind : m_applied.textures) {
            std::replace(std::begin(kind), std::end(kind), name, GLuint{0});
        }
        glDeleteTextures(1, &name);
        break;
    case DeviceKind::Target: glDeleteRenderbuffers(1, &name); break;
    case DeviceKind::Buffer: glDeleteBuffers(1, &name); break;
    case DeviceKind::Program: ForgetProgram(object.number); break;
    default: break;
    }
}
