#include "testlib/player/skipdraws.h"
#include <SDL2/SDL_video.h>
#include <epoxy/gl.h>
#include <utility>

static bool s_isSkipping;
static bool s_isMemoryFull;
static decltype(epoxy_glGetError) s_getError;
static decltype(epoxy_glClear) s_clear;
static decltype(epoxy_glClearBufferfv) s_clearBuffer;
static decltype(epoxy_glBlitFramebuffer) s_blit;
static decltype(epoxy_glDrawArrays) s_drawArrays;
static decltype(epoxy_glDrawRangeElementsBaseVertex) s_drawElements;

// The device's back buffer is a renderbuffer, all other render targets are textures. Framebuffer 0 is the window.
static bool MustDraw() {
    if (!s_isSkipping) return true;
    GLint framebuffer = 0, type = 0;
    glGetIntegerv(GL_DRAW_FRAMEBUFFER_BINDING, &framebuffer);
    if (!framebuffer) return false;
    glGetFramebufferAttachmentParameteriv(GL_DRAW_FRAMEBUFFER, GL_COLOR_ATTACHMENT0,
                                          GL_FRAMEBUFFER_ATTACHMENT_OBJECT_TYPE, &type);
    return type != GL_RENDERBUFFER;
}

static void Clear(GLbitfield mask) {
    if (MustDraw()) s_clear(mask);
}
static void ClearBuffer(GLenum buffer, GLint index, const GLfloat * value) {
    if (MustDraw()) s_clearBuffer(buffer, index, value);
}
static void Blit(GLint x0, GLint y0, GLint x1, GLint y1, GLint toX0, GLint toY0, GLint toX1, GLint toY1,
                 GLbitfield mask, GLenum filter) {
    if (MustDraw()) s_blit(x0, y0, x1, y1, toX0, toY0, toX1, toY1, mask, filter);
}
static void DrawArrays(GLenum mode, GLint first, GLsizei count) {
    if (MustDraw()) s_drawArrays(mode, first, count);
}
static void DrawElements(GLenum mode, GLuint first, GLuint last, GLsizei count, GLenum type,
                         const void * indices, GLint base) {
    if (MustDraw()) s_drawElements(mode, first, last, count, type, indices, base);
}

static GLenum GetError() {
    const GLenum error = s_getError();
    return s_isMemoryFull ? GLenum{GL_OUT_OF_MEMORY} : error;
}

void TestFillVideoMemory(bool isFull) {
    s_isMemoryFull = isFull;
    if (s_getError) return;
    glGetError();
    s_getError = std::exchange(epoxy_glGetError, GetError);
}

void TestSkipDraws(bool isSkipping) {
    s_isSkipping = isSkipping;
    if (s_drawArrays || !SDL_GL_GetCurrentContext()) return;  // a recording device does not use OpenGL
    // epoxy resolves an OpenGL function at its first call, and would then overwrite a replaced pointer.
    constexpr GLfloat BLACK[4] = {};
    glClear(0);
    glClearBufferfv(GL_COLOR, 0, BLACK);
    glBlitFramebuffer(0, 0, 0, 0, 0, 0, 0, 0, 0, GL_NEAREST);
    glDrawArrays(GL_TRIANGLES, 0, 0);
    glDrawRangeElementsBaseVertex(GL_TRIANGLES, 0, 0, 0, GL_UNSIGNED_SHORT, nullptr, 0);
    s_clear = std::exchange(epoxy_glClear, Clear);
    s_clearBuffer = std::exchange(epoxy_glClearBufferfv, ClearBuffer);
    s_blit = std::exchange(epoxy_glBlitFramebuffer, Blit);
    s_drawArrays = std::exchange(epoxy_glDrawArrays, DrawArrays);
    s_drawElements = std::exchange(epoxy_glDrawRangeElementsBaseVertex, DrawElements);
}
