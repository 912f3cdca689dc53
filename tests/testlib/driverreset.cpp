#include "testlib/driverreset.h"
#include <SDL2/SDL_video.h>
#include <epoxy/gl.h>
#include <utility>

static SDL_GLContext s_lost;  // stands in the place of the device's own, and shares nothing with it

static GLenum ResetStatus() {
    return SDL_GL_GetCurrentContext() == s_lost ? GLenum{GL_UNKNOWN_CONTEXT_RESET_ARB} : GLenum{GL_NO_ERROR};
}

void TestResetDriver() {
    SDL_GLContext former = std::exchange(s_lost, SDL_GL_CreateContext(SDL_GL_GetCurrentWindow()));
    if (former) SDL_GL_DeleteContext(former);
    epoxy_glGetGraphicsResetStatusARB = ResetStatus;
}
