#include "testlib/driverreset.h"
#include <SDL2/SDL_video.h>
#include <atomic>
#include <ctime>
#include <epoxy/gl.h>
#include <sys/syscall.h>
#include <unistd.h>
#include <utility>

// A new context that replaces the device's. It shares no objects with the lost one.
static SDL_GLContext s_emptyContext;

static GLenum ResetStatus() {
    return SDL_GL_GetCurrentContext() == s_emptyContext ? GLenum{GL_UNKNOWN_CONTEXT_RESET_ARB}
                                                        : GLenum{GL_NO_ERROR};
}

static std::atomic<time_t> s_sleepSeconds;

void TestSimulateSleep(u32 seconds) { s_sleepSeconds += seconds; }

// Replaces the C library's function. Of the clocks that the host layer reads, only CLOCK_BOOTTIME runs during sleep.
extern "C" int clock_gettime(clockid_t clock, timespec * time) noexcept {
    const long result = syscall(SYS_clock_gettime, clock, time);
    if (!result && clock == CLOCK_BOOTTIME) time->tv_sec += s_sleepSeconds;
    return static_cast<int>(result);
}

void TestSimulateDriverReset() {
    SDL_GLContext previous = std::exchange(s_emptyContext, SDL_GL_CreateContext(SDL_GL_GetCurrentWindow()));
    if (previous) SDL_GL_DeleteContext(previous);
    glDisable(GL_DEBUG_OUTPUT);  // the device still uses the lost objects, which are errors
    epoxy_glGetGraphicsResetStatusARB = ResetStatus;
}
