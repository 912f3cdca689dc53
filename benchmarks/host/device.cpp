#include "host/device/device.h"
#include "bench.h"
#include "host/gl/glsl.h"
#include "tools/compile/shadertext.h"
#include <SDL.h>
#include <cstdlib>
#include <cstring>
#include <epoxy/gl.h>

namespace {

constexpr u32 DRAWS = 1000;

// One triangle behind the camera, so that no pixels are drawn.
struct Drawing {
    IDirect3D9 * object = nullptr;
    IDirect3DDevice9 * device = nullptr;
    IDirect3DVertexBuffer9 * vertices = nullptr;
    IDirect3DIndexBuffer9 * indices = nullptr;
    IDirect3DVertexShader9 * shader = nullptr;
    HWindow window = nullptr;

    Drawing() {
        setenv("SDL_VIDEODRIVER", "offscreen", 0);
        setenv("MESA_SHADER_CACHE_DISABLE", "true", 0);  // the first start of the game has no cached shaders
        window = HostWindowCreate(
            {u"", HOST_WINDOW_PLAIN, {0, 0, 256, 256}, true, true, HostWindowDefaultProc, nullptr});
        object = Direct3DCreate9(D3D_SDK_VERSION);
        D3DPRESENT_PARAMETERS parameters = {};
        parameters.hDeviceWindow = window;
        parameters.Windowed = true;
        parameters.PresentationInterval = D3DPRESENT_INTERVAL_IMMEDIATE;
        object->CreateDevice(0, D3DDEVTYPE_HAL, window, 0, &parameters, &device);
        device->CreateVertexBuffer(36, 0, D3DPOOL_DEFAULT, &vertices);
        device->CreateIndexBuffer(6, 0, D3DFMT_INDEX16, D3DPOOL_DEFAULT, &indices);
        const f32 corners[9] = {0, 0, -1, 1, 0, -1, 0, 1, -1};
        const u16 order[3] = {0, 1, 2};
        void * memory;
        vertices->Lock(0, 0, &memory, 0);
        std::memcpy(memory, corners, sizeof corners);
        vertices->Unlock();
        indices->Lock(0, 0, &memory, 0);
        std::memcpy(memory, order, sizeof order);
        indices->Unlock();
        const ShaderAssembled assembled =
            ShaderAssemble("vs_1_1\ndcl_position v0\nm4x4 oPos, v0, c0\nmov oD0, c15");
        device->CreateVertexShader(assembled.tokens.data(), static_cast<u32>(assembled.tokens.size()),
                                   &shader);
        const f32 unit[16] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};
        device->SetVertexShaderConstantF(0, unit, 4);
        device->SetFVF(D3DFVF_XYZ);
        device->SetStreamSource(vertices, 0, 12);
        device->SetIndices(indices);
        device->SetVertexShader(shader);
        device->BeginScene();
        Draw();
    }
    ~Drawing() {
        device->EndScene();
        vertices->Release();
        indices->Release();
        shader->Release();
        device->Release();
        object->Release();
        HostWindowDestroy(window);
    }
    void Draw() const { device->DrawIndexedPrimitive(D3DPT_TRIANGLELIST, 0, 0, 3, 0, 1); }
    void DrawDirectly() const { glDrawElementsBaseVertex(GL_TRIANGLES, 3, GL_UNSIGNED_SHORT, nullptr, 0); }
};

GLuint Compile(GLenum kind, const std::string & text) {
    const char * source = text.c_str();
    const GLuint shader = glCreateShader(kind);
    glShaderSource(shader, 1, &source, nullptr);
    glCompileShader(shader);
    return shader;
}

GLuint Link(const std::string & vertexText, const std::string & pixelText) {
    const GLuint program = glCreateProgram();
    const GLuint vertex = Compile(GL_VERTEX_SHADER, vertexText);
    const GLuint pixel = Compile(GL_FRAGMENT_SHADER, pixelText);
    glAttachShader(program, vertex);
    glAttachShader(program, pixel);
    glLinkProgram(program);
    glDeleteShader(vertex);
    glDeleteShader(pixel);
    return program;
}

// The same draw by direct calls, with constants in a buffer of 256 bytes.
struct Reference {
    GLuint program;
    GLuint buffer;
    GLint oldProgram;

    Reference() {
        glGetIntegerv(GL_CURRENT_PROGRAM, &oldProgram);
        program =
            Link(R"(#version 330 core
            layout(std140) uniform Constants { vec4 c[16]; };
            layout(location = 0) in vec4 v0;
            out vec4 color;
            void main() {
                color = c[15];
                gl_Position = vec4(dot(v0, c[0]), dot(v0, c[1]), dot(v0, c[2]), dot(v0, c[3]));
            })",
                 "#version 330 core\nin vec4 color;\nout vec4 result;\nvoid main() { result = color; }");
        glGenBuffers(1, &buffer);
        glBindBuffer(GL_UNIFORM_BUFFER, buffer);
        glBufferData(GL_UNIFORM_BUFFER, 256, nullptr, GL_STREAM_DRAW);
        glBindBufferBase(GL_UNIFORM_BUFFER, 0, buffer);
    }
    ~Reference() {
        glDeleteProgram(program);
        glDeleteBuffers(1, &buffer);
    }
};

BENCH(DeviceDraws) {
    const Drawing drawing;
    BenchCompare(
        "device_draw_same_state", 1 / 1.5,
        [&] {
            for (u32 i = 0; i < DRAWS; ++i) drawing.Draw();
            glFinish();
        },
        [&] {
            for (u32 i = 0; i < DRAWS; ++i) drawing.DrawDirectly();
            glFinish();
        });

    const Reference reference;
    f32 constants[16][4] = {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}};
    BenchCompare(
        "device_draw_new_constants", 1 / 1.5,
        [&] {
            for (u32 i = 0; i < DRAWS; ++i) {
                constants[0][3] = static_cast<f32>(i);
                drawing.device->SetVertexShaderConstantF(0, constants[0], 16);
                drawing.Draw();
            }
            glFinish();
        },
        [&] {
            glUseProgram(reference.program);
            for (u32 i = 0; i < DRAWS; ++i) {
                constants[0][3] = static_cast<f32>(i);
                glBufferSubData(GL_UNIFORM_BUFFER, 0, sizeof constants, constants);
                drawing.DrawDirectly();
            }
            glFinish();
            glUseProgram(reference.oldProgram);
        });
}

// As in a scene: each draw has another texture, vertex buffer, transform and colour.
BENCH(DeviceScene) {
    const Drawing drawing;
    IDirect3DDevice9 * device = drawing.device;
    IDirect3DTexture9 * textures[2];
    IDirect3DVertexBuffer9 * vertices[2];
    GLuint glTextures[2];
    GLuint glBuffers[2];
    glGenTextures(2, glTextures);
    glGenBuffers(2, glBuffers);
    for (u32 i = 0; i < 2; ++i) {
        device->CreateTexture(4, 4, 1, 0, D3DFMT_A8R8G8B8, D3DPOOL_MANAGED, &textures[i]);
        device->CreateVertexBuffer(36, 0, D3DPOOL_DEFAULT, &vertices[i]);
        glActiveTexture(GL_TEXTURE0 + 9);
        glBindTexture(GL_TEXTURE_2D, glTextures[i]);
        glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, 4, 4, 0, GL_BGRA, GL_UNSIGNED_BYTE, nullptr);
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAX_LEVEL, 0);
        glBindBuffer(GL_ARRAY_BUFFER, glBuffers[i]);
        glBufferData(GL_ARRAY_BUFFER, 36, nullptr, GL_STATIC_DRAW);
    }
    f32 constants[4][4] = {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}};
    device->SetTexture(0, textures[0]);
    drawing.Draw();
    GLint program;
    glGetIntegerv(GL_CURRENT_PROGRAM, &program);
    const GLint position = glGetUniformLocation(static_cast<GLuint>(program), "c");
    const GLint factor = glGetUniformLocation(static_cast<GLuint>(program), "fogColor");
    BenchCompare(
        "device_draw_scene", 1 / 1.5,
        [&] {
            for (u32 i = 0; i < DRAWS; ++i) {
                constants[0][3] = static_cast<f32>(i);
                device->SetTexture(0, textures[i & 1]);
                device->SetStreamSource(vertices[i & 1], 0, 12);
                device->SetVertexShaderConstantF(0, constants[0], 4);
                device->SetRenderState(D3DRS_FOGCOLOR, i);
                drawing.Draw();
            }
            glFinish();
        },
        [&] {
            glActiveTexture(GL_TEXTURE0);
            for (u32 i = 0; i < DRAWS; ++i) {
                constants[0][3] = static_cast<f32>(i);
                glBindTexture(GL_TEXTURE_2D, glTextures[i & 1]);
                glBindBuffer(GL_ARRAY_BUFFER, glBuffers[i & 1]);
                glVertexAttribPointer(0, 3, GL_FLOAT, GL_FALSE, 12, nullptr);
                glUniform4fv(position, 4, constants[0]);
                glUniform4f(factor, static_cast<f32>(i), 0, 0, 0);
                drawing.DrawDirectly();
            }
            glFinish();
        });
    device->SetTexture(0, nullptr);
    for (u32 i = 0; i < 2; ++i) {
        textures[i]->Release();
        vertices[i]->Release();
    }
    glDeleteTextures(2, glTextures);
    glDeleteBuffers(2, glBuffers);
}

// Uploads from memory that the back end has filled.
static void BenchUpload(const char * name, D3DFORMAT format, GLenum internal, u32 bytes) {
    constexpr u32 EDGE = 512;
    const Drawing drawing;
    IDirect3DTexture9 * texture = nullptr;
    drawing.device->CreateTexture(EDGE, EDGE, 1, 0, format, D3DPOOL_MANAGED, &texture);
    drawing.device->SetTexture(0, texture);
    D3DLOCKED_RECT locked;
    texture->LockRect(0, &locked, nullptr, 0);
    texture->UnlockRect(0);
    drawing.Draw();
    const bool isCompressed = internal != GL_RGBA8;
    GLuint glTexture;
    glGenTextures(1, &glTexture);
    glActiveTexture(GL_TEXTURE0 + 9);
    glBindTexture(GL_TEXTURE_2D, glTexture);
    if (isCompressed)
        glCompressedTexImage2D(GL_TEXTURE_2D, 0, internal, EDGE, EDGE, 0, static_cast<GLsizei>(bytes),
                               nullptr);
    else
        glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, EDGE, EDGE, 0, GL_BGRA, GL_UNSIGNED_INT_8_8_8_8_REV,
                     nullptr);
    BenchCompare(
        name, 1 / 1.1,
        [&] {
            texture->AddDirtyRect(nullptr);
            drawing.Draw();
        },
        [&] {
            glActiveTexture(GL_TEXTURE0 + 9);
            if (isCompressed)
                glCompressedTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, EDGE, EDGE, internal,
                                          static_cast<GLsizei>(bytes), locked.pBits);
            else
                glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, EDGE, EDGE, GL_BGRA, GL_UNSIGNED_INT_8_8_8_8_REV,
                                locked.pBits);
            drawing.DrawDirectly();
        });
    glDeleteTextures(1, &glTexture);
    drawing.device->SetTexture(0, nullptr);
    texture->Release();
}

// GPUs read these formats directly. Software renderers need unpacked pixels.
BENCH(DeviceTextures) {
    const Drawing drawing;
    glGetString(GL_RENDERER);  // epoxy resolves functions at their first call
    static const auto s_getString = epoxy_glGetString;
    epoxy_glGetString = [](GLenum name) {
        return name == GL_RENDERER ? reinterpret_cast<const GLubyte *>("A card") : s_getString(name);
    };
    BenchUpload("device_texture_upload", D3DFMT_A8R8G8B8, GL_RGBA8, 512 * 512 * 4);
    BenchUpload("device_texture_upload_dxt5", D3DFMT_DXT5, GL_COMPRESSED_RGBA_S3TC_DXT5_EXT, 512 * 512);
    epoxy_glGetString = s_getString;
}

// Decoding a shader and translating it to GLSL must take little time compared with the driver's compilation.
BENCH(DevicePrograms) {
    const Drawing drawing;
    const ShaderAssembled assembled = ShaderAssemble(R"(vs_1_1
        dcl_position v0
        dcl_normal v2
        dcl_texcoord v7
        def c20, 1, 0, 0.5, 2
        m4x4 oPos, v0, c0
        m3x3 r0.xyz, v2, c4
        dp3 r0.w, r0, r0
        rsq r0.w, r0.w
        mul r0.xyz, r0, r0.w
        dp3 r1.x, r0, -c7
        max r1.x, r1.x, c20.y
        mad oD0, r1.x, c8, c9
        mov oT0.xy, v7
        dp4 r2.z, v0, c10
        mad oFog, -r2.z, c11.z, c11.w)");
    const auto translate = [&] {
        ShaderProgram decoded;
        ShaderDecode(assembled.tokens.data(), static_cast<u32>(assembled.tokens.size()), &decoded);
        return GlslVertexShader(decoded);
    };
    const std::string vertexText = translate();
    GlslPixelKey key = {};
    key.alphaFunc = D3DCMP_ALWAYS;
    const std::string pixelText = GlslPixelShader(key, nullptr);
    BenchCompare(
        "device_program_translate", 20, [&] { DoNotOptimize(translate().size()); },
        [&] { glDeleteProgram(Link(vertexText, pixelText)); });
}

// In addition to the swap, our device copies the frame once.
BENCH(DevicePresent) {
    const Drawing drawing;
    drawing.device->EndScene();
    BenchCompare(
        "device_present_empty", 0.8, [&] { drawing.device->Present(); },
        [&] {
            glBindFramebuffer(GL_DRAW_FRAMEBUFFER, 0);
            glBlitFramebuffer(0, 0, 256, 256, 0, 256, 256, 0, GL_COLOR_BUFFER_BIT, GL_NEAREST);
            SDL_GL_SwapWindow(SDL_GL_GetCurrentWindow());
        });
    drawing.device->BeginScene();
}

}  // namespace
