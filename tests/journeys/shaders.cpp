// Checks the device's GLSL shaders with the reference compiler. The driver used by tests is lenient, while no driver is stricter
// than the reference compiler.
#include "testlib/player/town.h"
#include "testlib/process.h"
#include <epoxy/gl.h>
#include <set>
#include <utility>

static std::set<std::pair<bool, std::string>> s_shaders;  // isVertexShader, source
static PFNGLSHADERSOURCEPROC s_shaderSource;              // the driver's function

static void RecordShader(GLuint shader, GLsizei count, const GLchar * const * text, const GLint * bytes) {
    GLint type = 0;
    glGetShaderiv(shader, GL_SHADER_TYPE, &type);
    s_shaders.emplace(type == GL_VERTEX_SHADER, *text);
    epoxy_glShaderSource = s_shaderSource;  // epoxy replaces the pointer in the first call
    epoxy_glShaderSource(shader, count, text, bytes);
    s_shaderSource = std::exchange(epoxy_glShaderSource, RecordShader);
}

TEST(Shaders, CompileWithReferenceCompiler) {
    constexpr u32 MIN_SHADERS = 100;
    const TestFolder folder;
    s_shaderSource = std::exchange(epoxy_glShaderSource, RecordShader);
    Player player;
    player.TakeScreenshot("shaders_login");
    EnterTown(player);
    player.TakeScreenshot("shaders_town");
    TravelTo(player, WILDS);
    player.TakeScreenshot("shaders_wilds");
    u32 count = 0;
    for (const auto & [isVertexShader, source] : s_shaders)
        TestWriteFile(folder.File((std::to_string(count++) + (isVertexShader ? ".vert" : ".frag")).c_str()),
                      source.data(), source.size());
    EXPECT_GT(count, MIN_SHADERS);
    TestProcess compiler("cd " + folder.Path() + " && glslangValidator *.vert *.frag");
    EXPECT_EQ(compiler.Wait(), 0) << compiler.Output();
}
