// What the device writes for graphics drivers. The one that all tests use is lenient: each line is given to the reference
// compiler, which no driver is stricter than.
#include "testlib/player/town.h"
#include "testlib/process.h"
#include <epoxy/gl.h>
#include <set>
#include <utility>

static std::set<std::pair<bool, std::string>> s_shaders;  // whether it is for vertices, and its text
static PFNGLSHADERSOURCEPROC s_shaderSource;              // the driver's

static void Keep(GLuint shader, GLsizei count, const GLchar * const * text, const GLint * bytes) {
    GLint kind = 0;
    glGetShaderiv(shader, GL_SHADER_TYPE, &kind);
    s_shaders.emplace(kind == GL_VERTEX_SHADER, *text);
    epoxy_glShaderSource = s_shaderSource;  // the first call finds the driver's
    epoxy_glShaderSource(shader, count, text, bytes);
    s_shaderSource = std::exchange(epoxy_glShaderSource, Keep);
}

TEST(Shaders, AreRightForTheStrictestDriver) {
    constexpr u32 LEAST = 100;  // from the login to the moor
    const TestFolder folder;
    s_shaderSource = std::exchange(epoxy_glShaderSource, Keep);
    Player player;
    player.Picture("shaders_login");
    EnterTown(player);
    player.Picture("shaders_town");
    GoTo(player, WILDS);
    player.Picture("shaders_wilds");
    u32 number = 0;
    for (const auto & [isVertex, text] : s_shaders)
        TestWriteFile(folder.File((std::to_string(number++) + (isVertex ? ".vert" : ".frag")).c_str()),
                      text.data(), text.size());
    EXPECT_GT(number, LEAST);
    TestProcess compiler("cd " + folder.Path() + " && glslangValidator *.vert *.frag");
    EXPECT_EQ(compiler.Wait(), 0) << compiler.Output();
}
