#include "testlib/driverreset.h"
#include <SDL2/SDL_video.h>
#include <atomic>
#include <ctime>
#include <epoxy/gl.h>
#include <sys/syscall.h>
#include <unistd.h>
#include <utility>

static SDL_GLContext s_lost;  // stands in the place of the device's own, and shares nothing with it

static GLenum ResetStatus() {
    return SDL_GL_GetCurrentContext() == s_lost ? GLenum{GL_UNKNOWN_CONTEXT_RESET_ARB} : GLenum{GL_NO_ERROR};
}

static std::atomic<time_t> s_sleptSeconds;

void TestSystemSleep(u32 seconds) { s_sleptSeconds += seconds; }

// In the place of the system's: of all clocks that the host reads, this one alone goes on in a sleep.
extern "C" int clock_gettime(clockid_t clock, timespec * time) noexcept {
    const long result = syscall(SYS_clock_gettime, clock, time);
    if (!result && clock == CLOCK_BOOTTIME) time->tv_sec += s_sleptSeconds;
    return static_cast<int>(result);
}

void TestResetDriver() {
    SDL_GLContext previous = std::exchange(s_lost, SDL_GL_CreateContext(SDL_GL_GetCurrentWindow()));
    if (previous) SDL_GL_DeleteContext(previous);
    epoxy_glGetGraphicsResetStatusARB = ResetStatus;
}
