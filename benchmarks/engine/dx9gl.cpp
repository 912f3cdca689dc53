// The complete path of a draw, from the core's commands to OpenGL. Reference: direct OpenGL calls.
#include "../../tests/engine/gr/dx9/fakecore.h"  // defined in fakecore.cpp, which dx9draw.cpp includes
#include "bench.h"
#include "engine/gr/dx9/dx9context.h"
#include "engine/gr/math/grfvf.h"
#include "host/gl/glsl.h"
#include "testlib/devicerecord.h"
#include <cstdlib>
#include <epoxy/gl.h>

const u32 GL_DRAWS = 5000;

// Runs before OpenGL is loaded. The first start of the game has no cached shaders either.
static const int s_withoutCache = setenv("MESA_SHADER_CACHE_DISABLE", "true", 0);

// The quads are behind the camera, so that no pixels are drawn.
struct GlScene {
    FakeCore core;
    u32 collage, shader, quad;

    GlScene() {
        // Must precede the start of the core, which needs the video driver. The final 0 keeps a
        // value that the environment already has.
        setenv("SDL_VIDEODRIVER", "offscreen", 0);
        core.Start(64, 64);
        collage = core.AddCollage({core.AddTexture({64, 64}, GR_FORMAT_ARGB8888)});
        shader = core.AddShader({FakePlainPass()});
        quad = core.AddQuad(-1, -1, 1, 1, -5);
        core.models.resize(GL_DRAWS);
        // A different offset for each model, the counterpart of matrix[3] in DrawWithPlainGl.
        for (u32 i = 0; i < GL_DRAWS; i++) core.models[i].groups[0].m[0][3] = static_cast<f32>(i);
    }
    // Adds no command that ends the frame, so the batch's OpenGL state stays bound for
    // DrawWithPlainGl.
    void BuildBatch(Commands * records, bool usesSeveralModels) const {
        FakeBatch batch(records);
        batch.Collage(collage);
        batch.Shader(shader, GR_SHADER_CULL_NONE);
        for (u32 i = 0; i < GL_DRAWS; i++) batch.Draw(quad, usesSeveralModels ? i : 0);
        batch.Finish();
    }
};

// The caller owns the returned program and must delete it.
static GLuint LinkProgram(const char * vertexText, const char * pixelText) {
    const GLuint program = glCreateProgram();
    for (const GLenum kind : {GL_VERTEX_SHADER, GL_FRAGMENT_SHADER}) {
        const GLuint shader = glCreateShader(kind);
        glShaderSource(shader, 1, kind == GL_VERTEX_SHADER ? &vertexText : &pixelText, nullptr);
        glCompileShader(shader);
        glAttachShader(program, shader);
        // An attached shader is only marked here. OpenGL frees it together with the program.
        glDeleteShader(shader);
    }
    glLinkProgram(program);
    return program;
}

// Draws by direct calls, with the state that the last batch has set.
static void DrawWithPlainGl(bool changesTransform) {
    GLint program = 0;
    // Needs a batch executed before, whose program is still bound. BenchCompare ensures this, as
    // it calls ours first.
    glGetIntegerv(GL_CURRENT_PROGRAM, &program);
    const GLint transformLocation = glGetUniformLocation(static_cast<GLuint>(program), "c");
    // Each group of four is one row and fills one vector of "c". Element 3 is thus the offset in
    // x, and element 11 puts the quad at depth -5.
    f32 matrix[16] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, -5, 0, 0, 0, 1};
    for (u32 i = 0; i < GL_DRAWS; i++) {
        matrix[3] = static_cast<f32>(i);
        if (changesTransform) glUniform4fv(transformLocation, 4, matrix);
        // Six indices make the two triangles of the quad. The null pointer is an offset of 0 into
        // the bound index buffer.
        glDrawElementsBaseVertex(GL_TRIANGLES, 6, GL_UNSIGNED_SHORT, nullptr, 0);
    }
    // Waits until OpenGL has finished, as ours does too. Otherwise, work still queued would be
    // missing from the time or fall into the other side's round.
    glFinish();
}

BENCH(Dx9OverOpenGl) {
    GlScene scene;
    for (const bool changesTransform : {false, true}) {
        Commands records;
        scene.BuildBatch(&records, changesTransform);
        // The target of 1 / 1.5 allows ours one and a half times the reference's time, for example
        // 1.5 ms against 1 ms.
        BenchCompare(
            changesTransform ? "dx9_gl_draw_new_transform" : "dx9_gl_draw_unchanged", 1 / 1.5,
            [&] {
                Dx9DdiExecute(0, records.Bytes(), records.Data());
                glFinish();
            },
            [=] { DrawWithPlainGl(changesTransform); });
    }
}

// Generates, decodes and translates the shader of a lit, textured material. Reference: the driver's linking.
BENCH(Dx9Programs) {
    // Supplies the OpenGL context that LinkProgram needs, although nothing is drawn.
    GlScene scene;
    TArray<u32> tokens;
    TArray<DxConstantRegister> constants;
    const u32 keyWord = VsKeyWord(2, 2, VS_HAZE_HEIGHT, VS_FEATURE_COLOR), coords[] = {0, 1};
    const u32 format = D3DFVF_XYZ | D3DFVF_NORMAL | 2 << D3DFVF_TEXCOUNT_SHIFT;
    // Goes from key to tokens, from tokens to a decoded program, and from there to GLSL text. The
    // two arrays live outside, so all calls share them.
    auto generate = [&] {
        ShaderProgram program;
        VsGenerate(&tokens, &constants, keyWord, format, 2, coords, 67);
        ShaderDecode(tokens.Data(), tokens.Count(), &program);
        return GlslVertexShader(program);
    };
    GlslPixelKey key = {};
    key.alphaFunc = D3DCMP_ALWAYS;
    // The reference's texts are made once in advance, so its time covers compiling, linking and
    // deleting, but no generation.
    const std::string vertexText = generate(), pixelText = GlslPixelShader(key, nullptr);
    // With a target of 20, generating may take at most a twentieth of the driver's time: 50 us if
    // linking takes 1 ms.
    BenchCompare(
        "dx9_generate_program", 20, [&] { DoNotOptimize(generate().size()); },
        [&] { glDeleteProgram(LinkProgram(vertexText.c_str(), pixelText.c_str())); });
}

// Draws geometry for the first time, in its stored format.
BENCH(Dx9StaticGeometry) {
    DeviceRecordStart();
    DeviceRecordKeep(false, false);
    {
        FakeCore core;
        core.Start(64, 64);
        g_ddi.convertVertices = DdiConvertVertices;  // the core's function
        Commands commands;
        HWindow window = nullptr;
        const u32 quads = 1000, quad = core.AddQuad(-1, -1, 1, 1, 0);
        // Repeats the first quad until there are 4000 vertices and 6000 indices. The 80 bytes are
        // its four vertices, so quad i adds 4 * i to the indices. The highest is 999 * 4 + 3 =
        // 3999, which fits in 16 bits.
        for (u32 i = 1; i < quads; i++) {
            FakeGeoset & set = core.geosets[quad];
            for (u32 j = 0; j < 6; j++) set.indices.push_back(static_cast<u16>(set.indices[j] + i * 4));
            set.vertices.insert(set.vertices.end(), set.vertices.begin(), set.vertices.begin() + 80);
        }
        commands.Add<DdiCmdGetWindow>()->window = &window;
        core.Execute(&commands);
        auto * context = static_cast<DxDeviceContext *>(HostWindowGetData(window));
        const FakeGeoset & set = core.geosets[quad];
        const DdiCmdDraw draw = {};
        std::vector<u8> vertices(set.vertices.size());
        std::vector<u16> indices(set.indices.size());
        BenchCompare(
            "dx9_static_geometry_4000", 1 / 1.2,
            [&] {
                DxGeometry geometry;
                BufferGetGeoset(context, draw, 0, &geometry);
                DoNotOptimize(geometry.vertices);
                // Frees the geometry in each call, so that the next one has to prepare it again
                // instead of finding it ready.
                BufferFreeGeoset(context, quad);
                BufferEndFrame(context);
            },
            [&] {
                // The reference is a bare copy of the same bytes. The target of 1 / 1.2 leaves
                // ours a fifth more time for everything beyond copying.
                MemCopy(vertices.data(), set.vertices.data(), vertices.size());
                MemCopy(indices.data(), set.indices.data(), indices.size() * 2);
                DoNotOptimize(vertices.data());
                DoNotOptimize(indices.data());
            });
        // The core stops inside the block, before recording ends below.
        core.Stop();
    }
    DeviceRecordStop();
}
