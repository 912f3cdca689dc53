// Fails every test during which the graphics driver reports an error.
#include "testlib/test.h"
#include <SDL2/SDL_video.h>
#include <dlfcn.h>
#include <epoxy/gl.h>

static void OnDriverMessage(GLenum, GLenum type, GLuint, GLenum, GLsizei, const GLchar * text, const void *) {
    if (type == GL_DEBUG_TYPE_ERROR) ADD_FAILURE() << text;
}

// The device calls this function in place of SDL's.
extern "C" SDL_GLContext SDL_GL_CreateContext(SDL_Window * window) {
    static const auto createContext =
        reinterpret_cast<decltype(&SDL_GL_CreateContext)>(dlsym(RTLD_NEXT, "SDL_GL_CreateContext"));
    const SDL_GLContext context = createContext(window);
    if (context && epoxy_has_gl_extension("GL_KHR_debug")) {
        glEnable(GL_DEBUG_OUTPUT);
        glEnable(GL_DEBUG_OUTPUT_SYNCHRONOUS);
        glDebugMessageCallback(OnDriverMessage, nullptr);
    }
    return context;
}
