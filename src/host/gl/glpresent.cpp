// Copies the back buffer to the window and scales it to fit. If there is a gamma ramp, a shader applies it. The
// monitor's own ramp is never changed, so a crash cannot leave it wrong.
#include "host/gl/gldevice.h"
#include "host/system/thread.h"
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <utility>

// Indices of m_present.textures, and texture units.
enum : u32 {
    FRAME_TEXTURE = 0,
    RAMP_TEXTURE = 1
};

static bool ChangesColors(const u16 * ramp) {
    constexpr i32 TOLERANCE = 128, LINEAR_RAMP_STEP = 257;
    for (i32 i = 0; i < 256; ++i) {
        if (std::abs(ramp[i] - i * LINEAR_RAMP_STEP) > TOLERANCE) return true;
    }
    return false;
}

void GlDevice::SetGammaRamp(const D3DGAMMARAMP * ramp) {
    DeviceCore::SetGammaRamp(ramp);
    m_present.usesGammaRamp =
        ChangesColors(ramp->red) || ChangesColors(ramp->green) || ChangesColors(ramp->blue);
    m_present.isRampDirty = true;
}

HRESULT GlDevice::DoPresent() {
    ShowPendingFrame();
    if (!m_window) return D3D_OK;
    if (m_context.IsLost()) return D3DERR_DEVICELOST;  // the window keeps the previous frame
    m_present.isFramePending = true;
    if (m_hasGpu) {
        ShowPendingFrame();
    } else {
        // Software rendering continues meanwhile. The frame is shown when the next one starts or this thread sleeps.
        glFlush();
        m_unflushedVertices = 0;
        HostDefer([](void * device) { static_cast<GlDevice *>(device)->ShowPendingFrame(); }, this);
    }
    return D3D_OK;
}

// Shows the frame of the last Present, if that is still pending. In software rendering, waits until it is complete.
void GlDevice::ShowPendingFrame() {
    if (!std::exchange(m_present.isFramePending, false)) return;
    HostDefer(nullptr, nullptr);  // cancels the call that DoPresent has deferred
    if (!m_window) return;
    m_context.EnsureCurrent();
    const HostRect client = HostWindowGetClient(m_window);
    const u32 width = static_cast<u32>(std::max(client.Width(), 1));
    const u32 height = static_cast<u32>(std::max(client.Height(), 1));
    if (m_present.usesGammaRamp) {
        PresentWithGamma(width, height);
    } else {
        constexpr GLuint WINDOW_FRAMEBUFFER = 0;
        CopyPixels(*m_backBuffer.Get(), WINDOW_FRAMEBUFFER, width, height);
    }
    m_context.SwapBuffers();
    m_unflushedVertices = 0;
}

// One triangle that covers the window. Flipped, because row 0 of a window is the bottom one.
static const char s_vertexText[] = R"(#version 330 core
out vec2 uv;
void main() {
    vec2 corner = vec2(gl_VertexID & 1, gl_VertexID >> 1) * 2.0;
    uv = vec2(corner.x, 1.0 - corner.y);
    gl_Position = vec4(corner * 2.0 - 1.0, 0.0, 1.0);
}
)";

static const char s_pixelText[] = R"(#version 330 core
in vec2 uv;
out vec4 result;
uniform sampler2D frame;
uniform sampler2D ramp;
float applyRamp(float value, int channel) {
    return texelFetch(ramp, ivec2(int(value * 255.0 + 0.5), 0), 0)[channel];
}
void main() {
    vec3 color = texture(frame, uv).rgb;
    result = vec4(applyRamp(color.r, 0), applyRamp(color.g, 1), applyRamp(color.b, 2), 1.0);
}
)";

static void InitTexture(GLuint texture, GLint filter) {
    glBindTexture(GL_TEXTURE_2D, texture);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAX_LEVEL, 0);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, filter);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, filter);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
}

void GlDevice::PrepareGammaPass() {
    glActiveTexture(GL_EDIT_UNIT);
    if (!m_present.program) {
        m_present.program = GlLinkProgram(GlCompileShader(GL_VERTEX_SHADER, s_vertexText),
                                          GlCompileShader(GL_FRAGMENT_SHADER, s_pixelText));
        glUseProgram(m_present.program);
        glUniform1i(glGetUniformLocation(m_present.program, "frame"), FRAME_TEXTURE);
        glUniform1i(glGetUniformLocation(m_present.program, "ramp"), RAMP_TEXTURE);
        glGenVertexArrays(1, &m_present.vertexArray);
        glGenTextures(2, m_present.textures);
        InitTexture(m_present.textures[FRAME_TEXTURE], GL_LINEAR);
        InitTexture(m_present.textures[RAMP_TEXTURE], GL_NEAREST);
        m_present.isRampDirty = true;
    }
    const Coord2u size = {m_backBuffer->width, m_backBuffer->height};
    if (m_present.size != size) {
        m_present.size = size;
        glBindTexture(GL_TEXTURE_2D, m_present.textures[FRAME_TEXTURE]);
        glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, static_cast<GLsizei>(size.x), static_cast<GLsizei>(size.y),
                     0, GL_RGBA, GL_UNSIGNED_BYTE, nullptr);
    }
    if (!m_present.isRampDirty) return;
    m_present.isRampDirty = false;
    u16 ramp[256][4];
    for (u32 i = 0; i < 256; ++i) {
        const u16 entry[4] = {m_gamma.red[i], m_gamma.green[i], m_gamma.blue[i], 0xFFFF};
        std::memcpy(ramp[i], entry, sizeof entry);
    }
    glBindTexture(GL_TEXTURE_2D, m_present.textures[RAMP_TEXTURE]);
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA16, 256, 1, 0, GL_RGBA, GL_UNSIGNED_SHORT, ramp);
}

void GlDevice::PresentWithGamma(u32 width, u32 height) {
    PrepareGammaPass();
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, m_copyFramebuffer);
    glFramebufferTexture2D(GL_DRAW_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D,
                           m_present.textures[FRAME_TEXTURE], 0);
    CopyPixels(*m_backBuffer.Get(), m_copyFramebuffer, m_backBuffer->width, m_backBuffer->height);

    glBindFramebuffer(GL_FRAMEBUFFER, 0);
    glViewport(0, 0, static_cast<GLsizei>(width), static_cast<GLsizei>(height));
    SetCapability(GL_BLEND, false, &m_applied.blend);
    SetCapability(GL_DEPTH_TEST, false, &m_applied.depthTest);
    SetCapability(GL_CULL_FACE, false, &m_applied.cull);
    SetCapability(GL_STENCIL_TEST, false, &m_applied.stencil);
    glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
    m_applied.colorMask = ALL_COLOR_CHANNELS;
    glPolygonMode(GL_FRONT_AND_BACK, GL_FILL);
    m_applied.wireframe = false;
    for (u32 unit : {FRAME_TEXTURE, RAMP_TEXTURE}) {
        BindTexture(unit, TEXTURE_2D, m_present.textures[unit]);
        glBindSampler(unit, 0);
        m_applied.samplers[unit] = 0;
    }
    glUseProgram(m_present.program);
    glBindVertexArray(m_present.vertexArray);
    glDrawArrays(GL_TRIANGLES, 0, 3);  // a single triangle that covers the window
    glBindVertexArray(m_vertexArray);
    m_program = nullptr;
    m_changed = DEVICE_CHANGED_ALL;
}
