#include "host/gl/gldevice.h"
#include "host/system/clock.h"
#include "host/window/windowhost.h"
#include <algorithm>
#include <cstring>
#include <unistd.h>

constexpr GLenum NVX_DEDICATED_KILOBYTES = 0x9047;
constexpr GLenum ATI_TEXTURE_KILOBYTES = 0x87FC;
constexpr int MESA_VIDEO_MEGABYTES = 0x8187;

bool GlContext::Create() {
    WindowThreadRun([&] {
        // On Wayland, SDL changes them when it draws a native window.
        SDL_GL_SetAttribute(SDL_GL_CONTEXT_MAJOR_VERSION, 3);
        SDL_GL_SetAttribute(SDL_GL_CONTEXT_MINOR_VERSION, 3);
        SDL_GL_SetAttribute(SDL_GL_CONTEXT_PROFILE_MASK, SDL_GL_CONTEXT_PROFILE_CORE);
        m_hiddenWindow = SDL_CreateWindow("", 0, 0, 16, 16, SDL_WINDOW_OPENGL | SDL_WINDOW_HIDDEN);
        if (!m_hiddenWindow) return;
        for (const int strategy : {SDL_GL_CONTEXT_RESET_LOSE_CONTEXT, SDL_GL_CONTEXT_RESET_NO_NOTIFICATION}) {
            SDL_GL_SetAttribute(SDL_GL_CONTEXT_RESET_NOTIFICATION, strategy);  // some drivers refuse
            m_context = SDL_GL_CreateContext(m_hiddenWindow);
            if (m_context) break;
        }
        SDL_GL_MakeCurrent(m_hiddenWindow, nullptr);
    });
    if (m_context && SetWindow(nullptr)) {
        m_reportsResets = epoxy_has_gl_extension("GL_ARB_robustness");
        m_initialStandbyMs = HostClockGetStandbyMs();
        return true;
    }
    Destroy();
    return false;
}

// m_isLost keeps the result: the driver reports a reset only until it has finished, and a sleep never.
bool GlContext::IsLost() {
    constexpr u32 MIN_STANDBY_MS = 500;
    EnsureCurrent();
    if (m_isLost) return true;
    // A difference of two clocks: it can shrink by a few ms. Any other change is a sleep, even one above 2^31 ms.
    const u32 standbyMs = HostClockGetStandbyMs() - m_initialStandbyMs;
    m_isLost = (m_reportsResets && glGetGraphicsResetStatusARB() != GL_NO_ERROR) ||
               (standbyMs > MIN_STANDBY_MS && standbyMs < 0u - MIN_STANDBY_MS);
    return m_isLost;
}

bool GlContext::Recreate() {
    GlContext replacement;
    const bool isCreated = replacement.Create();
    if (isCreated) {
        Destroy();
        *this = replacement;
    }
    return MakeCurrent() && isCreated;
}

void GlContext::Destroy() {
    if (m_context) {
        SDL_GL_MakeCurrent(m_hiddenWindow, nullptr);
        SDL_GL_DeleteContext(m_context);
        s_current = nullptr;
    }
    WindowThreadRun([&] {
        if (m_hiddenWindow) SDL_DestroyWindow(m_hiddenWindow);
    });
    m_context = m_targetWindow = m_hiddenWindow = nullptr;
}

bool GlContext::SetWindow(HWindow handle) {
    const WindowRef window = WindowFind(handle);
    SDL_Window * target = window && window->sdl ? window->sdl : m_hiddenWindow;
    if (target == m_targetWindow && s_current == this) return true;
    m_targetWindow = target;
    return MakeCurrent();
}

bool GlContext::MakeCurrent() {
    const bool isCurrent = !SDL_GL_MakeCurrent(m_targetWindow, m_context);
    s_current = isCurrent ? this : nullptr;
    return isCurrent;
}

void GlContext::SwapBuffers() { SDL_GL_SwapWindow(m_targetWindow); }

static u32 ReadVideoMemoryMb() {
    GLint kilobytes[4] = {};
    if (epoxy_has_gl_extension("GL_NVX_gpu_memory_info")) {
        glGetIntegerv(NVX_DEDICATED_KILOBYTES, kilobytes);
    } else if (epoxy_has_gl_extension("GL_ATI_meminfo")) {
        glGetIntegerv(ATI_TEXTURE_KILOBYTES, kilobytes);
    }
    if (kilobytes[0] > 0) return static_cast<u32>(kilobytes[0]) / 1024;
    using Query = int (*)(int attribute, unsigned * value);
    const auto queryRenderer =
        reinterpret_cast<Query>(SDL_GL_GetProcAddress("glXQueryCurrentRendererIntegerMESA"));
    const bool isX11 = !std::strcmp(SDL_GetCurrentVideoDriver(), "x11");
    unsigned megabytes = 0;
    if (isX11 && queryRenderer && queryRenderer(MESA_VIDEO_MEGABYTES, &megabytes) && megabytes)
        return megabytes;
    constexpr u64 MEGABYTE = 1 << 20;
    // An integrated GPU uses system memory: assume half of it.
    const u64 bytes = static_cast<u64>(sysconf(_SC_PHYS_PAGES)) * static_cast<u64>(sysconf(_SC_PAGESIZE));
    return static_cast<u32>(bytes / (2 * MEGABYTE));
}

bool GlHasGpu() {
    static constexpr const char * SOFTWARE_RENDERERS[] = {"llvmpipe", "softpipe", "Software Rasterizer",
                                                          "SwiftShader"};
    const char * renderer = reinterpret_cast<const char *>(glGetString(GL_RENDERER));
    return std::none_of(std::begin(SOFTWARE_RENDERERS), std::end(SOFTWARE_RENDERERS),
                        [=](const char * name) { return std::strstr(renderer, name); });
}

static GlInfo ReadInfo() {
    GlInfo info = {.missingFeature = "OpenGL 3.3 or later"};
    GlContext context;
    if (!context.Create()) return info;
    if (epoxy_gl_version() >= 33)
        info.missingFeature = epoxy_has_gl_extension("GL_EXT_texture_compression_s3tc")
                                  ? nullptr
                                  : "compressed textures (S3TC)";
    info.renderer = reinterpret_cast<const char *>(glGetString(GL_RENDERER));
    info.hasGpu = GlHasGpu();
    GLint value = 0;
    glGetIntegerv(GL_MAX_TEXTURE_SIZE, &value);
    info.maxTextureSize = std::min(static_cast<u32>(value), DEVICE_MAX_TEXTURE_SIZE);
    glGetIntegerv(GL_MAX_SAMPLES, &value);
    info.maxSamples = static_cast<u32>(value);
    info.maxAnisotropy = 1;
    // Too slow in software: up to 16 reads per texel.
    if (info.hasGpu && epoxy_has_gl_extension("GL_EXT_texture_filter_anisotropic")) {
        glGetFloatv(GL_MAX_TEXTURE_MAX_ANISOTROPY_EXT, &info.maxAnisotropy);
    }
    // Software rendering keeps a texture twice, one copy decompressed to 32 bits per texel. For DXT1 that is nine
    // times the size that the engine's texture budget counts.
    info.videoMemoryMb = ReadVideoMemoryMb() / (info.hasGpu ? 1 : 8);
    context.Destroy();
    return info;
}

const GlInfo & GlGetInfo() {
    static const GlInfo s_info = ReadInfo();
    return s_info;
}
