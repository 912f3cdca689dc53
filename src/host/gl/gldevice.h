// gldevice.h - the Direct3D device, implemented on core OpenGL 3.3.
//
// All draws go to framebuffer objects, the back buffer included. Their row 0 is the top one, as in textures and in
// pixels read back. Present copies the back buffer to the window, flipped and scaled.
//
// The thread that owns the windows creates the context. From CreateDevice on it is current on the device's thread;
// with several devices there, each call makes its device's context current. It draws to the device's window, or to a
// hidden one after that is destroyed, so that objects can still be released.
//
// Without a GPU, OpenGL renders on the CPU. To save time, textures are decompressed, the stencil test is used only
// where needed, and draws are flushed early. Present then returns before the frame is complete: it is shown when the
// next frame begins or before the thread sleeps.
//
// The context can be lost: the driver resets a GPU that hangs, and some GPUs lose their memory while the machine
// sleeps. Present then returns D3DERR_DEVICELOST, and Reset creates a new context. System memory holds the pixels,
// vertices and shaders of all objects that survive a Reset, so each is created again when a draw needs it. Until that
// Reset, calls to OpenGL do nothing, and are reported as successful.
//
//   glcontext.cpp  context, capabilities of the driver
//   gladapter.cpp  adapter, display modes, device capabilities
//   gldevice.cpp   creation, reset, clear
//   glpresent.cpp  presentation, gamma ramp
//   gltexture.cpp  textures, surfaces, copies between them
//   glunpack.cpp   texture decompression on the CPU
//   glprogram.cpp  cache of shaders and linked programs
//   gldraw.cpp     states, vertices, draws
//   glquery.cpp    occlusion queries
#pragma once
#include "host/device/devicecore.h"
#include "host/gl/glsl.h"
#include <epoxy/gl.h>
#include <memory>
#include <string>
#include <type_traits>
#include <unordered_map>

struct SDL_Window;

// The texture unit for creating and filling textures. No draw uses it, so no binding of a draw is overwritten.
constexpr GLenum GL_EDIT_UNIT = GL_TEXTURE0 + DEVICE_SAMPLERS;

// Software rendering: an early glFlush pays off from this many vertices on.
constexpr u32 NATIVE_OBJECT_ID = 0, NATIVE_FINEST_LEVEL = 1;  // indices of DeviceObject::native
enum TextureKind : u32 {
    TEXTURE_2D,
    TEXTURE_CUBE
};
constexpr u32 ALL_COLOR_CHANNELS = 15;
constexpr u32 GL_FLUSH_VERTICES = 80'000;

struct GlInfo {
    const char * missingFeature;  // what the driver lacks, in words for the player; null: nothing
    std::string renderer;
    bool hasGpu;
    u32 maxTextureSize;
    f32 maxAnisotropy;  // 1: not supported
    u32 maxSamples;
    u32 videoMemoryMb;  // 0: unknown
};
const GlInfo & GlGetInfo();
bool GlHasGpu();  // checks the current context; false: software rendering

class GlContext {
public:
    bool Create();
    void Destroy();
    bool IsLost();                   // after a GPU reset or a sleep of the machine
    bool Recreate();                 // false: failed, and the lost context stays
    bool SetWindow(HWindow window);  // null: the hidden window
    void SwapBuffers();
    void EnsureCurrent() {  // call this before any OpenGL function
        if (s_current != this) MakeCurrent();
    }

private:
    bool MakeCurrent();

    static inline thread_local GlContext * s_current = nullptr;

    SDL_Window * m_hiddenWindow = nullptr;
    SDL_Window * m_targetWindow = nullptr;
    void * m_context = nullptr;
    bool m_reportsResets = false;
    bool m_isLost = false;
    u32 m_initialStandbyMs = 0;  // HostClockGetStandbyMs() at creation
};

struct GlFormat {
    D3DFORMAT format;
    GLenum internalFormat;
    GLenum pixelFormat;  // 0: compressed
    GLenum pixelType;
    GLint swizzle[4];  // sources of red, green, blue and alpha; all 0: unchanged
};
const GlFormat & GlGetFormat(u32 format);
// Decompresses DXT blocks to ARGB pixels. The blocks must be contiguous.
void GlDecompress(D3DFORMAT format, const u8 * blocks, u32 width, u32 height, u32 * pixels);

GLuint GlCompileShader(GLenum type, const std::string & text);  // 0: failed
GLuint GlLinkProgram(GLuint vertex, GLuint pixel);  // the caller still owns both shaders; 0: failed

// A linked program: locations of its uniforms (-1: unused), and the values or revisions that were last uploaded.
struct GlProgram {
    GLuint id = 0;
    GLint positionOffset = -1;
    GLint viewport = -1;
    GLint vertexConstants = -1;
    GLint vertexIntConstants = -1;
    GLint vertexBoolConstants = -1;
    GLint pixelConstants = -1;
    GLint textureFactor = -1;
    GLint fogColor = -1;
    GLint alphaReference = -1;
    GLint bumpMatrices = -1;
    GLint bumpLuminances = -1;
    u32 vertexConstantCount = 0;  // registers to upload
    u32 vertexRevision = 0;
    u32 pixelRevision = 0;
    u32 stagesRevision = 0;
    u32 factorValue = 0;
    u32 fogColorValue = 0;
    u32 alphaReferenceValue = 0;
    u32 viewportRevision = 0;
};

struct GlProgramKey {
    u64 vertexShaderId;  // or PASSTHROUGH with flags
    GlslPixelKey pixel;
    bool operator==(const GlProgramKey &) const = default;
};

struct GlHash {  // for keys without padding
    template <class Key>
    usize operator()(const Key & key) const {
        static_assert(std::has_unique_object_representations_v<Key> && sizeof key % sizeof(u64) == 0);
        return HashWords(reinterpret_cast<const u8 *>(&key), sizeof key / sizeof(u64));
    }
    static usize HashWords(const u8 * words, usize count);
};

struct GlBlend {
    GLenum source, destination;
    bool operator==(const GlBlend &) const = default;
};
struct GlStencil {
    GLenum function;
    u32 reference, mask;
    bool operator==(const GlStencil &) const = default;
};

class GlDevice final : public DeviceCore {
public:
    HRESULT CreateQuery(u32 type, IDirect3DQuery9 ** query) override;
    static HRESULT Create(D3DPRESENT_PARAMETERS * parameters, const D3DDISPLAYMODE & display,
                          IDirect3DDevice9 ** device);

private:
    friend class GlQuery;

    // Creation, reset, presentation.
    bool Start();
    void InitContext();
    void DiscardNativeObjects();
    HRESULT DoReset() override;
    HRESULT DoPresent() override;
    void ShowPendingFrame();
    void Unbind() override;
    void SetGammaRamp(const D3DGAMMARAMP * ramp) override;
    void PrepareGammaPass();
    void PresentWithGamma(u32 width, u32 height);
    void DoDestroy() override;
    void FreeNative(DeviceObject & object) override;
    static void OnWindowDestroyed(void * device);
    void WatchWindow(HWindow window);

    // Textures and surfaces.
    bool SupportsFormat(const DeviceFormat & format, u32 use) override;
    bool SupportsMultisampling(u32 multiSample, u32 quality) override;
    HRESULT GetCreationResult();
    HRESULT DoCreate(DeviceTexture & texture) override;
    HRESULT DoCreate(DeviceSurface & surface) override;
    HRESULT DoClear(u32 flags, u32 argb, f32 depth, u32 stencil) override;
    HRESULT DoCopy(DeviceSurface & source, DeviceSurface & dest) override;
    HRESULT DoRead(DeviceSurface & source, DeviceSurface & dest) override;
    void UploadTexture(DeviceTexture & texture);
    void UploadLevel(const DeviceTexture & texture, u32 face, u32 level, const HostRect & area);
    void AttachSurface(GLenum framebuffer, GLenum attachmentPoint, const DeviceSurface * surface);
    void BindTexture(u32 sampler, TextureKind kind, GLuint textureId);
    void ResolveSamples(const DeviceSurface & source);
    void CopyPixels(const DeviceSurface & source, GLuint destFramebuffer, u32 width, u32 height);

    // Draws.
    HRESULT DoDraw(const DeviceDraw & draw) override;
    void ApplyChanges(const DeviceDraw & draw);
    void ApplyTarget();
    void ApplyViewport();
    void ApplyRenderStates();
    void ApplyTextures();
    void ApplySamplers();
    void ApplyProgram();
    void ApplyConstants();
    void ApplyVertexConstants();
    void ApplyGeometry(const DeviceDraw & draw);
    void UploadBuffer(DeviceBuffer & buffer, GLenum target);
    GLuint GetSampler(const u32 * state, bool hasLevels);
    u32 StreamVertices(const void * data, u32 bytes);  // returns their offset in m_streamBuffer
    void SetCapability(GLenum capability, bool enabled, bool * current);
    bool UpdateStencilUse();
    void FlushEarly(u32 vertices);

    // Shaders.
    GlProgram * GetProgram(const GlProgramKey & key);
    GLuint GetVertexShader(u64 shaderId, const DeviceVertexShader * shader);  // null: passthrough
    GLuint GetPixelShader(const GlslPixelKey & key, const DevicePixelShader * shader);
    bool SupportsShader(const DeviceVertexShader & shader) override;
    bool SupportsShader(const DevicePixelShader & shader) override;
    void DeleteShader(u64 shaderId);

    GlContext m_context;
    HWindow m_window = nullptr;
    GLuint m_drawFramebuffer = 0;
    GLuint m_readFramebuffer = 0;
    GLuint m_copyFramebuffer = 0;
    GLuint m_resolveFramebuffer = 0;
    GLuint m_vertexArray = 0;
    bool m_hasGpu = true;
    f32 m_pixelShift = 1;            // in half pixels
    GLuint m_whiteTextures[2] = {};  // bound where the caller has bound none; by TextureKind

    struct {  // target for resolving multisampled surfaces; kept, because every frame needs it
        GLuint buffer;
        GLenum format;
        Coord2u size;
    } m_resolved = {};

    struct {  // presentation with a gamma ramp
        GLuint program;
        GLuint vertexArray;  // has no attributes: those of m_vertexArray may refer to deleted buffers
        GLuint textures[2];
        Coord2u size;
        bool usesGammaRamp;
        bool isRampDirty;
        bool isFramePending;  // Present was called, but the window does not show the frame yet
    } m_present = {};

    // OpenGL's current state. Only differences are sent.
    struct Applied {
        bool blend, depthTest, depthWrite, stencil, cull, dither, multisample, wireframe;
        GlBlend blendFactors;
        GlStencil stencilTest;
        u32 depthFunc, colorMask, cullMode, stencilWriteMask, stencilPass, depthBias;
        GLuint textures[2][DEVICE_SAMPLERS];  // by TextureKind
        GLuint samplers[DEVICE_SAMPLERS];
        u32 attributes;  // bits of the enabled ones
    };
    Applied m_applied = {};

    // Caches, filled on first use.
    std::unordered_map<GlProgramKey, std::unique_ptr<GlProgram>, GlHash> m_programs;
    std::unordered_map<u64, GLuint> m_vertexShaders;
    std::unordered_map<GlslPixelKey, GLuint, GlHash> m_pixelShaders;
    std::unordered_map<u64, GLuint> m_samplers;

    GlProgram * m_program = nullptr;
    u32 m_cubeSamplers = 0;    // bits of the samplers with a cube map
    u32 m_vertexRevision = 1;  // revisions of the current values, compared with those in GlProgram
    u32 m_pixelRevision = 1;
    u32 m_stagesRevision = 1;
    u32 m_viewportRevision = 1;
    u32 m_lastTextureRevision = 0;  // Edits() at the last draw

    GLuint m_streamBuffer = 0;  // vertices of DrawPrimitiveUP
    u32 m_streamEnd = 0;
    u32 m_unflushedVertices = 0;  // software rendering: vertices since the last glFlush
};
