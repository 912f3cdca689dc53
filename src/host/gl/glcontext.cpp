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
    WindowHostRun([&] {
        m_hidden = SDL_CreateWindow("", 0, 0, 16, 16, SDL_WINDOW_OPENGL | SDL_WINDOW_HIDDEN);
        if (!m_hidden) return;
        for (const int notice : {SDL_GL_CONTEXT_RESET_LOSE_CONTEXT, SDL_GL_CONTEXT_RESET_NO_NOTIFICATION}) {
            SDL_GL_SetAttribute(SDL_GL_CONTEXT_RESET_NOTIFICATION, notice);  // some drivers refuse
            m_context = SDL_GL_CreateContext(m_hidden);
            if (m_context) break;
        }
        SDL_GL_MakeCurrent(m_hidden, nullptr);
    });
    if (m_context && DrawTo(nullptr)) {
        m_tellsOfResets = epoxy_has_gl_extension("GL_ARB_robustness");
        m_sleptMs = HostClockSleptMs();
        return true;
    }
    Destroy();
    return false;
}

// A driver tells of a reset only until it is done with it, and of a sleep never.
bool GlContext::IsLost() {
    constexpr u32 SLEEP_MS = 500;
    Use();
    if (m_isLost) return true;
    // Two clocks give what it has slept, so it may seem to shrink a little; the longest sleeps wrap around.
    const u32 slept = HostClockSleptMs() - m_sleptMs;
    m_isLost = (m_tellsOfResets && glGetGraphicsResetStatusARB() != GL_NO_ERROR) ||
               (slept > SLEEP_MS && slept < 0u - SLEEP_MS);
    return m_isLost;
}

bool GlContext::Renew() {
    GlContext made;
    const bool isMade = made.Create();
    if (isMade) {
        Destroy();
        *this = made;
    }
    return MakeCurrent() && isMade;
}

void GlContext::Destroy() {
    if (m_context) {
        SDL_GL_MakeCurrent(m_hidden, nullptr);
        SDL_GL_DeleteContext(m_context);
        s_used = nullptr;
    }
    WindowHostRun([&] {
        if (m_hidden) SDL_DestroyWindow(m_hidden);
    });
    m_context = m_current = m_hidden = nullptr;
}

bool GlContext::DrawTo(HWindow handle) {
    const WindowRef window = WindowFind(handle);
    SDL_Window * wanted = window && window->sdl ? window->sdl : m_hidden;
    if (wanted == m_current && s_used == this) return true;
    m_current = wanted;
    return MakeCurrent();
}

bool GlContext::MakeCurrent() {
    const bool works = !SDL_GL_MakeCurrent(m_current, m_context);
    s_used = works ? this : nullptr;
    return works;
}

void GlContext::Swap() { SDL_GL_SwapWindow(m_current); }

static u32 ReadMegabytes() {
    GLint kilobytes[4] = {};
    if (epoxy_has_gl_extension("GL_NVX_gpu_memory_info")) {
        glGetIntegerv(NVX_DEDICATED_KILOBYTES, kilobytes);
    } else if (epoxy_has_gl_extension("GL_ATI_meminfo")) {
        glGetIntegerv(ATI_TEXTURE_KILOBYTES, kilobytes);
    }
    if (kilobytes[0] > 0) return static_cast<u32>(kilobytes[0]) / 1024;
    using Query = int (*)(int attribute, unsigned * value);
    const auto query = reinterpret_cast<Query>(SDL_GL_GetProcAddress("glXQueryCurrentRendererIntegerMESA"));
    const bool isX11 = !std::strcmp(SDL_GetCurrentVideoDriver(), "x11");
    unsigned megabytes = 0;
    if (isX11 && query && query(MESA_VIDEO_MEGABYTES, &megabytes) && megabytes) return megabytes;
    // Graphics without memory of its own takes its part of the machine's.
    const u64 bytes = static_cast<u64>(sysconf(_SC_PHYS_PAGES)) * static_cast<u64>(sysconf(_SC_PAGESIZE));
    return static_cast<u32>(bytes >> 21);
}

bool GlHasCard() {
    static constexpr const char * PROCESSORS[] = {"llvmpipe", "softpipe", "Software Rasterizer",
                                                  "SwiftShader"};
    const char * renderer = reinterpret_cast<const char *>(glGetString(GL_RENDERER));
    return std::none_of(std::begin(PROCESSORS), std::end(PROCESSORS),
                        [=](const char * name) { return std::strstr(renderer, name); });
}

static GlInfo ReadInfo() {
    GlInfo info = {.lacks = "OpenGL 3.3 or later"};
    GlContext context;
    if (!context.Create()) return info;
    if (epoxy_gl_version() >= 33)
        info.lacks = epoxy_has_gl_extension("GL_EXT_texture_compression_s3tc") ? nullptr
                                                                               : "compressed textures (S3TC)";
    info.renderer = reinterpret_cast<const char *>(glGetString(GL_RENDERER));
    info.hasCard = GlHasCard();
    GLint value = 0;
    glGetIntegerv(GL_MAX_TEXTURE_SIZE, &value);
    info.textureSize = std::min(static_cast<u32>(value), DEVICE_TEXTURE_MAX);
    glGetIntegerv(GL_MAX_SAMPLES, &value);
    info.samples = static_cast<u32>(value);
    info.anisotropy = 1;
    // The processor would read each texel up to sixteen times.
    if (info.hasCard && epoxy_has_gl_extension("GL_EXT_texture_filter_anisotropic")) {
        glGetFloatv(GL_MAX_TEXTURE_MAX_ANISOTROPY_EXT, &info.anisotropy);
    }
    // Without a card each texture is kept twice, and once in 32 bits a texel: up to nine times what the budget counts.
    info.megabytes = ReadMegabytes() / (info.hasCard ? 1 : 8);
    context.Destroy();
    return info;
}

const GlInfo & GlGetInfo() {
    static const GlInfo s_info = ReadInfo();
    return s_info;
}
