// gldevice.h - the device over core OpenGL 3.3.
//
// Everything is drawn into framebuffer objects of our own, the back buffer too, whose first row is
// the top one: textures, targets and what is read back lie alike. Present copies the back buffer to
// the window, turned over and scaled.
//
// The context is made on the thread that owns the windows and is current on the thread that made the
// device, from CreateDevice on; with several devices, whichever is called. It draws to the device's window while that lives, else to a hidden
// one, so that objects can be released at any time.
//
// Without a graphics card OpenGL draws with the processor. It sees the same calls and gives the same pictures, but some
// ways are far shorter for it: unpacked textures, a stencil only where it is needed, a start before all is sent. It
// still paints when Present returns, and the game computes its next step meanwhile: the picture reaches the window when
// the next one begins, or before the thread rests.
//
// The driver may take everything away: it resets a card that hangs, and some let a sleeping card forget what it
// holds. Present notices and says that the device is lost, and Reset begins again with a new context. The processor
// has the pixels, vertices and programs of all that callers may keep then; each is made again when it is next drawn
// with. Until that Reset the lost context takes every call and does nothing, which counts as done.
//
//   glcontext.cpp  the context, and what OpenGL can do here
//   gladapter.cpp  what is asked before there is a device
//   gldevice.cpp   life, clearing
//   glpresent.cpp  from the back buffer to the window
//   gltexture.cpp  textures, surfaces, copies between them
//   glunpack.cpp   compressed pixels, where no card reads them
//   glprogram.cpp  programs, linked on their first use and kept
//   gldraw.cpp     states, vertices, draws
//   glquery.cpp    whether a draw is seen
#pragma once
#include "host/device/devicecore.h"
#include "host/gl/glsl.h"
#include <epoxy/gl.h>
#include <memory>
#include <string>
#include <type_traits>
#include <unordered_map>

struct SDL_Window;

// Textures are made and filled through a unit that no draw uses.
constexpr GLenum GL_EDIT_UNIT = GL_TEXTURE0 + DEVICE_SAMPLERS;

// Fewer are not worth it that the processor begins with them.
constexpr u32 GL_ENOUGH_VERTICES = 80'000;

struct GlInfo {          // read once
    const char * lacks;  // what the driver must have, and has not; null: it has all
    std::string renderer;
    bool hasCard;
    u32 textureSize;
    f32 anisotropy;  // 1: none
    u32 samples;
    u32 megabytes;  // of video memory; 0: unknown
};
const GlInfo & GlGetInfo();
bool GlHasCard();  // of the current context; else the processor draws

class GlContext {
public:
    bool Create();
    void Destroy();
    bool IsLost();                // to a reset or a sleep
    bool Renew();                 // an empty context in the place of a lost one, which stays if there is none
    bool DrawTo(HWindow window);  // null: the hidden one
    void Swap();
    void Use() {  // before any call of OpenGL
        if (s_used != this) MakeCurrent();
    }

private:
    bool MakeCurrent();

    static inline thread_local GlContext * s_used = nullptr;

    SDL_Window * m_hidden = nullptr;
    SDL_Window * m_current = nullptr;
    void * m_context = nullptr;
    bool m_tellsOfResets = false;
    bool m_isLost = false;
    u32 m_sleptMs = 0;  // before it was made
};

struct GlFormat {
    D3DFORMAT format;
    GLenum internal;
    GLenum layout;  // of pixels in memory; 0: compressed
    GLenum type;
    GLint swizzle[4];  // what red, green, blue and alpha read; all 0: themselves
};
const GlFormat & GlFormatOf(u32 format);
// Of blocks that lie without gaps: words of alpha, red, green and blue.
void GlUnpack(D3DFORMAT format, const u8 * blocks, u32 width, u32 height, u32 * pixels);

GLuint GlCompile(GLenum kind, const std::string & text);  // 0: refused
GLuint GlLink(GLuint vertex, GLuint pixel);               // they stay the caller's

// Two parts that have been linked, and the values that its uniforms hold.
struct GlProgram {
    GLuint name = 0;
    GLint view = -1;
    GLint screen = -1;
    GLint vertexConstants = -1;
    GLint vertexCounts = -1;
    GLint vertexFlags = -1;
    GLint pixelConstants = -1;
    GLint factor = -1;
    GLint fogColor = -1;
    GLint alphaReference = -1;
    GLint bump = -1;
    GLint luminance = -1;
    u32 vertexCount = 0;  // registers that it reads
    u32 vertexSeen = 0;   // the device's numbers for the values that it has
    u32 pixelSeen = 0;
    u32 stagesSeen = 0;
    u32 factorSeen = 0;
    u32 fogSeen = 0;
    u32 referenceSeen = 0;
    u32 viewSeen = 0;
};

struct GlPair {  // the key of linked programs
    u64 vertex;  // the vertex program's number, or a way of placing
    GlslPixelKey pixel;
    bool operator==(const GlPair &) const = default;
};

struct GlHash {  // of keys without gaps
    template <class Key>
    usize operator()(const Key & key) const {
        static_assert(std::has_unique_object_representations_v<Key> && sizeof key % sizeof(u64) == 0);
        return Words(reinterpret_cast<const u8 *>(&key), sizeof key / sizeof(u64));
    }
    static usize Words(const u8 * words, usize count);
};

struct GlBlend {
    GLenum from, to;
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

    // Life.
    bool Start();
    void Prepare();
    void Forget();
    HRESULT DoReset() override;
    HRESULT DoPresent() override;
    void Show();
    void Unbind() override;
    void SetGammaRamp(const D3DGAMMARAMP * ramp) override;
    void PreparePresent();
    void PresentDrawn(u32 width, u32 height);
    void DoEnd() override;
    void FreeNative(DeviceObject & object) override;
    static void OnWindowGone(void * device);
    void WatchWindow(HWindow window);

    // Surfaces.
    bool CanUse(const DeviceFormat & format, u32 use) override;
    bool CanSample(u32 multiSample, u32 quality) override;
    HRESULT Made();
    HRESULT DoCreate(DeviceTexture & texture) override;
    HRESULT DoCreate(DeviceSurface & surface) override;
    HRESULT DoClear(u32 flags, u32 argb, f32 depth, u32 stencil) override;
    HRESULT DoCopy(DeviceSurface & from, DeviceSurface & to) override;
    HRESULT DoRead(DeviceSurface & from, DeviceSurface & to) override;
    void Upload(DeviceTexture & from);  // what has changed
    void UploadLevel(const DeviceTexture & from, u32 face, u32 level, const HostRect & area);
    void Attach(GLenum framebuffer, GLenum point, const DeviceSurface * surface);
    void BindTexture(u32 sampler, bool cube, GLuint name);
    void Resolve(const DeviceSurface & from);
    void CopyPixels(const DeviceSurface & from, GLuint to, u32 width, u32 height);

    // Draws.
    HRESULT DoDraw(const DeviceDraw & draw) override;
    void Apply(const DeviceDraw & draw);
    void ApplyTarget();
    void ApplyViewport();
    void ApplyRenderStates();
    void ApplyTextures();
    void ApplySamplers();
    void ApplyProgram();
    void ApplyConstants();
    void ApplyVertexConstants();
    void ApplyGeometry(const DeviceDraw & draw);
    void Flush(DeviceBuffer & buffer, GLenum target);
    GLuint SamplerFor(const u32 * state, bool hasLevels);
    u32 StreamUser(const void * data, u32 bytes);  // gives its offset
    void SetCapability(GLenum capability, bool enabled, bool * current);
    bool NeedsStencil();
    void StartEarly(u32 vertices);

    // Programs.
    GlProgram * FindProgram(const GlPair & pair);
    GLuint VertexPart(u64 number, const DeviceVertexProgram * program);  // null: a way of placing
    GLuint PixelPart(const GlslPixelKey & key, const DevicePixelProgram * program);
    bool Accepts(const DeviceVertexProgram & program) override;
    bool Accepts(const DevicePixelProgram & program) override;
    void ForgetProgram(u64 number);

    GlContext m_context;
    HWindow m_window = nullptr;
    GLuint m_drawTo = 0;  // framebuffer objects
    GLuint m_readFrom = 0;
    GLuint m_copyTo = 0;
    GLuint m_resolveTo = 0;
    GLuint m_vertexArray = 0;
    bool m_hasCard = true;
    f32 m_pixelShift = 1;    // in halves of a pixel
    GLuint m_white[2] = {};  // what unbound textures read: flat, cube

    struct {  // where samples are joined before they are copied; kept, since every frame needs it
        GLuint buffer;
        GLenum format;
        Coord2u size;
    } m_resolved = {};

    struct {  // how pictures whose colours are bent reach the window
        GLuint program;
        GLuint vertexArray;  // empty: the draws' own may point at buffers that are gone
        GLuint textures[2];
        Coord2u size;
        bool bends;
        bool isRampNew;
        bool isDrawn;  // and not in the window yet
    } m_present = {};

    // What OpenGL has now; it is told only what differs.
    struct Applied {
        bool blend, depthTest, depthWrite, stencil, cull, dither, multisample, wireframe;
        GlBlend blendFactors;
        GlStencil stencilTest;
        u32 depthFunc, colorMask, cullMode, stencilWriteMask, stencilPass, depthBias;
        GLuint textures[2][DEVICE_SAMPLERS];  // flat, cube
        GLuint samplers[DEVICE_SAMPLERS];
        u32 attributes;  // bits of those that are on
    };
    Applied m_applied = {};

    // Made on first use and kept.
    std::unordered_map<GlPair, std::unique_ptr<GlProgram>, GlHash> m_programs;
    std::unordered_map<u64, GLuint> m_vertexParts;
    std::unordered_map<GlslPixelKey, GLuint, GlHash> m_pixelParts;
    std::unordered_map<u64, GLuint> m_samplers;

    GlProgram * m_program = nullptr;
    u32 m_cubes = 0;         // bits of samplers
    u32 m_vertexSerial = 1;  // numbers of the present values, for the programs' uniforms
    u32 m_pixelSerial = 1;
    u32 m_stagesSerial = 1;
    u32 m_viewSerial = 1;
    u32 m_editsSeen = 0;

    GLuint m_stream = 0;  // vertices that lie with the caller
    u32 m_streamAt = 0;
    u32 m_waiting = 0;  // vertices that the processor may not have begun with
};
