// device.h - the 3D device that the graphics back end uses.
//
// The back end is written for the Direct3D 9 model, so the model keeps its names and numbers: they are in stored
// state blocks, shaders and log lines. Only functions that the client calls are declared here, and arguments that
// never vary are left out. There are two implementations: one on OpenGL (Direct3DCreate9), and one that records all
// calls and can make any of them fail (tests/testlib/devicerecord.h).
//
// Objects are reference-counted: Create..., Get... and GetSurfaceLevel return a reference, which the caller must
// Release. The device keeps bound objects alive. The device and its objects belong to the thread that called
// CreateDevice.
//
// Guarantees beyond the names of the methods:
//   - a diffuse output that the vertex shader does not write is white, an unwritten fog output means no fog; an unbound texture is opaque white; CURRENT in stage 0 is DIFFUSE;
//   - colours and fog are clamped to 0 to 1 before interpolation; fog is applied after the stages or the pixel shader, and does not change alpha;
//   - pixel centres have integer coordinates, the top row is first, clip-space depth is 0 to w;
//   - equal positions give equal depth in all vertex shaders, so a later pass can test for equality;
//   - creation and Reset set every state to its default; Reset fails while a caller holds an object of the default pool;
//   - no shader can block the device for long: creation fails for shaders that could, and a draw call fails with INVALIDCALL if it would run their loops for too many vertices.
#pragma once
#include "host/types.h"
#include "host/window/window.h"

// Results; negative values are failures.
using HRESULT = i32;
constexpr HRESULT D3D_OK = 0;
constexpr HRESULT S_FALSE = 1;
constexpr HRESULT D3DERR_OUTOFVIDEOMEMORY = static_cast<HRESULT>(0x8876017Cu);
constexpr HRESULT D3DERR_DRIVERINTERNALERROR = static_cast<HRESULT>(0x88760827u);
constexpr HRESULT D3DERR_DEVICELOST = static_cast<HRESULT>(0x88760868u);
constexpr HRESULT D3DERR_DEVICENOTRESET = static_cast<HRESULT>(0x88760869u);
constexpr HRESULT D3DERR_NOTAVAILABLE = static_cast<HRESULT>(0x8876086Au);
constexpr HRESULT D3DERR_INVALIDCALL = static_cast<HRESULT>(0x8876086Cu);
constexpr HRESULT E_OUTOFMEMORY = static_cast<HRESULT>(0x8007000Eu);
constexpr bool SUCCEEDED(HRESULT result) { return result >= 0; }
constexpr bool FAILED(HRESULT result) { return result < 0; }

enum D3DFORMAT : u32 {
    D3DFMT_UNKNOWN = 0,
    D3DFMT_R8G8B8 = 20,
    D3DFMT_A8R8G8B8 = 21,
    D3DFMT_X8R8G8B8 = 22,
    D3DFMT_R5G6B5 = 23,
    D3DFMT_X1R5G5B5 = 24,
    D3DFMT_A1R5G5B5 = 25,
    D3DFMT_A4R4G4B4 = 26,
    D3DFMT_A8 = 28,
    D3DFMT_X4R4G4B4 = 30,
    D3DFMT_L8 = 50,
    D3DFMT_A8L8 = 51,
    D3DFMT_A4L4 = 52,
    D3DFMT_V8U8 = 60,
    D3DFMT_D24S8 = 75,
    D3DFMT_D16 = 80,
    D3DFMT_INDEX16 = 101,
    D3DFMT_R32F = 114,
    D3DFMT_DXT1 = 0x31545844,  // "DXT1"
    D3DFMT_DXT2 = 0x32545844,
    D3DFMT_DXT3 = 0x33545844,
    D3DFMT_DXT4 = 0x34545844,
    D3DFMT_DXT5 = 0x35545844,
};

enum D3DDEVTYPE : u32 {
    D3DDEVTYPE_HAL = 1,
    D3DDEVTYPE_REF = 2
};

enum D3DPOOL : u32 {
    D3DPOOL_DEFAULT = 0,
    D3DPOOL_MANAGED = 1,
    D3DPOOL_SYSTEMMEM = 2
};

enum D3DRESOURCETYPE : u32 {
    D3DRTYPE_SURFACE = 1,
    D3DRTYPE_TEXTURE = 3,
    D3DRTYPE_CUBETEXTURE = 5
};

enum : u32 {  // resource usage
    D3DUSAGE_RENDERTARGET = 0x1,
    D3DUSAGE_WRITEONLY = 0x8,
    D3DUSAGE_SOFTWAREPROCESSING = 0x10,
    D3DUSAGE_DYNAMIC = 0x200,
};

enum : u32 {  // lock flags
    D3DLOCK_READONLY = 0x10,
    D3DLOCK_NOSYSLOCK = 0x800,
    // The caller writes only ranges that no draw call has used since the last discard.
    D3DLOCK_NOOVERWRITE = 0x1000,
    D3DLOCK_DISCARD = 0x2000,
    D3DLOCK_NO_DIRTY_UPDATE = 0x8000,  // the caller reports changes by AddDirtyRect
};

enum D3DMULTISAMPLE_TYPE : u32 {  // other values: number of samples
    D3DMULTISAMPLE_NONE = 0,
    D3DMULTISAMPLE_NONMASKABLE = 1,  // the quality level selects the number of samples
    D3DMULTISAMPLE_2_SAMPLES = 2,
    D3DMULTISAMPLE_3_SAMPLES = 3,
    D3DMULTISAMPLE_4_SAMPLES = 4,
    D3DMULTISAMPLE_8_SAMPLES = 8,
};

enum D3DSWAPEFFECT : u32 {
    D3DSWAPEFFECT_DISCARD = 1
};

enum : u32 {
    D3DPRESENTFLAG_LOCKABLE_BACKBUFFER = 1
};

enum : u32 {
    D3DPRESENT_INTERVAL_DEFAULT = 0,
    D3DPRESENT_INTERVAL_ONE = 1,
    D3DPRESENT_INTERVAL_IMMEDIATE = 0x80000000u,
};

enum : u32 {  // flags of CreateDevice
    D3DCREATE_PUREDEVICE = 0x10,
    D3DCREATE_SOFTWARE_VERTEXPROCESSING = 0x20,
    D3DCREATE_HARDWARE_VERTEXPROCESSING = 0x40,
};

enum : u32 {
    D3DCLEAR_TARGET = 1,
    D3DCLEAR_ZBUFFER = 2,
    D3DCLEAR_STENCIL = 4
};

enum D3DPRIMITIVETYPE : u32 {
    D3DPT_LINELIST = 2,
    D3DPT_LINESTRIP = 3,
    D3DPT_TRIANGLELIST = 4
};

// Render states. Stored state blocks use the numbers as bit positions, and may contain any value: invalid ones act as
// the default.
enum D3DRENDERSTATETYPE : u32 {
    D3DRS_ZENABLE = 7,
    D3DRS_FILLMODE = 8,
    D3DRS_ZWRITEENABLE = 14,
    D3DRS_ALPHATESTENABLE = 15,
    D3DRS_SRCBLEND = 19,
    D3DRS_DESTBLEND = 20,
    D3DRS_CULLMODE = 22,
    D3DRS_ZFUNC = 23,
    D3DRS_ALPHAREF = 24,
    D3DRS_ALPHAFUNC = 25,
    D3DRS_DITHERENABLE = 26,
    D3DRS_ALPHABLENDENABLE = 27,
    D3DRS_FOGENABLE = 28,
    D3DRS_FOGCOLOR = 34,
    D3DRS_STENCILENABLE = 52,
    D3DRS_STENCILPASS = 55,
    D3DRS_STENCILFUNC = 56,
    D3DRS_STENCILREF = 57,
    D3DRS_STENCILMASK = 58,
    D3DRS_STENCILWRITEMASK = 59,
    D3DRS_TEXTUREFACTOR = 60,
    D3DRS_AMBIENT = 139,
    D3DRS_LOCALVIEWER = 142,
    D3DRS_NORMALIZENORMALS = 143,
    D3DRS_CLIPPLANEENABLE = 152,
    D3DRS_MULTISAMPLEANTIALIAS = 161,
    D3DRS_COLORWRITEENABLE = 168,
    D3DRS_DEPTHBIAS = 195,  // a float's bits
    D3DRS_COUNT = 210,
};

enum D3DFILLMODE : u32 {
    D3DFILL_WIREFRAME = 2,
    D3DFILL_SOLID = 3
};

enum D3DCULL : u32 {
    D3DCULL_NONE = 1,
    D3DCULL_CW = 2,
    D3DCULL_CCW = 3
};

enum D3DCMPFUNC : u32 {
    D3DCMP_NEVER = 1,
    D3DCMP_LESS = 2,
    D3DCMP_EQUAL = 3,
    D3DCMP_LESSEQUAL = 4,
    D3DCMP_GREATER = 5,
    D3DCMP_NOTEQUAL = 6,
    D3DCMP_GREATEREQUAL = 7,
    D3DCMP_ALWAYS = 8,
};

enum D3DBLEND : u32 {
    D3DBLEND_ZERO = 1,
    D3DBLEND_ONE = 2,
    D3DBLEND_SRCCOLOR = 3,
    D3DBLEND_INVSRCCOLOR = 4,
    D3DBLEND_SRCALPHA = 5,
    D3DBLEND_INVSRCALPHA = 6,
    D3DBLEND_DESTALPHA = 7,
    D3DBLEND_INVDESTALPHA = 8,
    D3DBLEND_DESTCOLOR = 9,
    D3DBLEND_INVDESTCOLOR = 10,
    D3DBLEND_SRCALPHASAT = 11,
};

enum D3DSTENCILOP : u32 {
    D3DSTENCILOP_KEEP = 1,
    D3DSTENCILOP_ZERO = 2,
    D3DSTENCILOP_REPLACE = 3,
    D3DSTENCILOP_INCRSAT = 4,
    D3DSTENCILOP_DECRSAT = 5,
    D3DSTENCILOP_INVERT = 6,
    D3DSTENCILOP_INCR = 7,
    D3DSTENCILOP_DECR = 8,
};

enum D3DSAMPLERSTATETYPE : u32 {
    D3DSAMP_ADDRESSU = 1,
    D3DSAMP_ADDRESSV = 2,
    D3DSAMP_MAGFILTER = 5,
    D3DSAMP_MINFILTER = 6,
    D3DSAMP_MIPFILTER = 7,
    D3DSAMP_MIPMAPLODBIAS = 8,  // a float's bits
    D3DSAMP_MAXANISOTROPY = 10,
    D3DSAMP_COUNT = 14,
};

enum D3DTEXTUREADDRESS : u32 {
    D3DTADDRESS_WRAP = 1,
    D3DTADDRESS_MIRROR = 2,
    D3DTADDRESS_CLAMP = 3
};

enum D3DTEXTUREFILTERTYPE : u32 {
    D3DTEXF_NONE = 0,
    D3DTEXF_POINT = 1,
    D3DTEXF_LINEAR = 2,
    D3DTEXF_ANISOTROPIC = 3,
};

enum D3DTEXTURESTAGESTATETYPE : u32 {
    D3DTSS_COLOROP = 1,
    D3DTSS_COLORARG1 = 2,
    D3DTSS_COLORARG2 = 3,
    D3DTSS_ALPHAOP = 4,
    D3DTSS_ALPHAARG1 = 5,
    D3DTSS_ALPHAARG2 = 6,
    D3DTSS_BUMPENVMAT00 = 7,  // floats' bits
    D3DTSS_BUMPENVMAT01 = 8,
    D3DTSS_BUMPENVMAT10 = 9,
    D3DTSS_BUMPENVMAT11 = 10,
    D3DTSS_TEXCOORDINDEX = 11,
    D3DTSS_BUMPENVLSCALE = 22,  // floats' bits
    D3DTSS_BUMPENVLOFFSET = 23,
    D3DTSS_TEXTURETRANSFORMFLAGS = 24,
    D3DTSS_COUNT = 33,
};

enum D3DTEXTUREOP : u32 {
    D3DTOP_DISABLE = 1,
    D3DTOP_SELECTARG1 = 2,
    D3DTOP_SELECTARG2 = 3,
    D3DTOP_MODULATE = 4,
    D3DTOP_MODULATE2X = 5,
    D3DTOP_ADD = 7,
    D3DTOP_ADDSMOOTH = 11,
    D3DTOP_BLENDTEXTUREALPHA = 13,
    D3DTOP_BLENDTEXTUREALPHAPM = 15,
    D3DTOP_BLENDCURRENTALPHA = 16,
    D3DTOP_MODULATEALPHA_ADDCOLOR = 18,
    D3DTOP_BUMPENVMAP = 22,
};

enum : u32 {  // arguments of texture stages
    D3DTA_DIFFUSE = 0,
    D3DTA_CURRENT = 1,
    D3DTA_TEXTURE = 2,
    D3DTA_TFACTOR = 3,
    D3DTA_SELECTMASK = 0xF,
    D3DTA_COMPLEMENT = 0x10,
};

enum : u32 {
    D3DTTFF_DISABLE = 0,
    D3DTTFF_PROJECTED = 256
};

enum : u32 {  // vertex formats
    D3DFVF_XYZ = 0x2,
    D3DFVF_XYZRHW = 0x4,  // transformed: x, y in pixels, z, 1 / w
    D3DFVF_XYZB1 = 0x6,
    D3DFVF_POSITION_MASK = 0xE,
    D3DFVF_NORMAL = 0x10,
    D3DFVF_DIFFUSE = 0x40,
    D3DFVF_TEXCOUNT_MASK = 0xF00,
    D3DFVF_TEXCOUNT_SHIFT = 8,  // number of texture coordinates, each a pair of floats
    D3DFVF_TEX1 = 0x100,
    D3DFVF_LASTBETA_D3DCOLOR = 0x8000,  // the last blend weight contains four bone indices
};

enum D3DDECLTYPE : u8 {
    D3DDECLTYPE_FLOAT1 = 0,
    D3DDECLTYPE_FLOAT2 = 1,
    D3DDECLTYPE_FLOAT3 = 2,
    D3DDECLTYPE_FLOAT4 = 3,
    D3DDECLTYPE_D3DCOLOR = 4,  // bytes b, g, r, a; the shader receives r, g, b, a
    D3DDECLTYPE_UNUSED = 17,
};

enum D3DDECLUSAGE : u8 {
    D3DDECLUSAGE_POSITION = 0,
    D3DDECLUSAGE_BLENDINDICES = 2,
    D3DDECLUSAGE_NORMAL = 3,
    D3DDECLUSAGE_TEXCOORD = 5,
    D3DDECLUSAGE_TANGENT = 6,
    D3DDECLUSAGE_BINORMAL = 7,
    D3DDECLUSAGE_COLOR = 10,
};

struct D3DVERTEXELEMENT9 {
    u16 Stream;
    u16 Offset;  // bytes from the start of the vertex
    u8 Type;     // D3DDECLTYPE
    u8 Method;   // 0
    u8 Usage;    // D3DDECLUSAGE
    u8 UsageIndex;
};
constexpr D3DVERTEXELEMENT9 D3DDECL_END = {0xFF, 0, D3DDECLTYPE_UNUSED, 0, 0, 0};  // terminates a declaration

constexpr u32 D3DQUERYTYPE_OCCLUSION = 9;
enum : u32 {
    D3DISSUE_END = 1,
    D3DISSUE_BEGIN = 2
};

// Capabilities.
enum : u32 {
    D3DCAPS2_FULLSCREENGAMMA = 0x20000
};
enum : u32 {
    D3DDEVCAPS_HWTRANSFORMANDLIGHT = 0x10000,
    D3DDEVCAPS_HWRASTERIZATION = 0x80000
};
enum : u32 {
    D3DPTEXTURECAPS_POW2 = 0x2,
    D3DPTEXTURECAPS_NONPOW2CONDITIONAL = 0x100
};
enum : u32 {
    D3DPTFILTERCAPS_MINFANISOTROPIC = 0x400,
    D3DPTFILTERCAPS_MIPFPOINT = 0x10000,
    D3DPTFILTERCAPS_MIPFLINEAR = 0x20000,
};
constexpr u32 D3DVS_VERSION(u32 major, u32 minor) { return 0xFFFE0000u | major << 8 | minor; }
constexpr u32 D3DPS_VERSION(u32 major, u32 minor) { return 0xFFFF0000u | major << 8 | minor; }

struct D3DCAPS9 {
    u32 Caps2;
    u32 DevCaps;
    u32 TextureCaps;
    u32 TextureFilterCaps;
    u32 CubeTextureFilterCaps;
    u32 MaxTextureWidth;
    u32 MaxTextureHeight;
    u32 MaxAnisotropy;
    u32 MaxUserClipPlanes;
    u32 MaxTextureBlendStages;
    u32 MaxSimultaneousTextures;
    u32 MaxVertexShaderConst;
    u32 VertexShaderVersion;  // see D3DVS_VERSION
    u32 PixelShaderVersion;
};

struct D3DADAPTER_IDENTIFIER9 {
    char Description[512];
    u64 DriverVersion;  // four 16-bit parts, most significant first
    u32 VendorId;
    u32 DeviceId;
};

struct D3DDISPLAYMODE {
    u32 Width;
    u32 Height;
    u32 RefreshRate;
    D3DFORMAT Format;
};

struct D3DPRESENT_PARAMETERS {
    u32 BackBufferWidth;
    u32 BackBufferHeight;
    D3DFORMAT BackBufferFormat;
    u32 BackBufferCount;  // 0 means 1
    u32 MultiSampleType;
    u32 MultiSampleQuality;
    u32 SwapEffect;
    HWindow hDeviceWindow;
    bool Windowed;
    bool EnableAutoDepthStencil;
    D3DFORMAT AutoDepthStencilFormat;
    u32 Flags;
    u32 FullScreen_RefreshRateInHz;
    u32 PresentationInterval;
};

struct D3DSURFACE_DESC {
    D3DFORMAT Format;
    u32 Usage;
    D3DPOOL Pool;
    u32 MultiSampleType;
    u32 MultiSampleQuality;
    u32 Width;
    u32 Height;
};

struct D3DLOCKED_RECT {
    i32 Pitch;  // bytes between two rows; in compressed formats, rows of 4 x 4 blocks
    void * pBits;
};

struct D3DVIEWPORT9 {
    u32 X;
    u32 Y;
    u32 Width;
    u32 Height;
    f32 MinZ;
    f32 MaxZ;
};

struct D3DGAMMARAMP {
    u16 red[256];
    u16 green[256];
    u16 blue[256];
};

struct D3DCOLORVALUE {
    f32 r;
    f32 g;
    f32 b;
    f32 a;
};

struct D3DMATERIAL9 {
    D3DCOLORVALUE Diffuse;
    D3DCOLORVALUE Ambient;
    D3DCOLORVALUE Specular;
    D3DCOLORVALUE Emissive;
    f32 Power;
};

class IDirect3DObject9 {
public:
    virtual u32 Release() = 0;  // returns the remaining number of references

protected:
    ~IDirect3DObject9() = default;
};

class IDirect3DSurface9 : public IDirect3DObject9 {
public:
    virtual HRESULT GetDesc(D3DSURFACE_DESC * desc) = 0;
    // Rect null: the whole surface.
    virtual HRESULT LockRect(D3DLOCKED_RECT * locked, const HostRect * rect, u32 flags) = 0;
    virtual HRESULT UnlockRect() = 0;
};

class IDirect3DBaseTexture9 : public IDirect3DObject9 {
public:
    virtual u32 GetType() = 0;                  // D3DRTYPE_TEXTURE or D3DRTYPE_CUBETEXTURE
    virtual u32 SetPriority(u32 priority) = 0;  // returns the previous priority
    virtual void PreLoad() = 0;
    // Managed pool only: the most detailed level in use; returns the previous one.
    virtual u32 SetLOD(u32 level) = 0;
};

class IDirect3DTexture9 : public IDirect3DBaseTexture9 {
public:
    virtual HRESULT GetSurfaceLevel(u32 level, IDirect3DSurface9 ** surface) = 0;
    virtual HRESULT LockRect(u32 level, D3DLOCKED_RECT * locked, const HostRect * rect, u32 flags) = 0;
    virtual HRESULT UnlockRect(u32 level) = 0;
    virtual HRESULT AddDirtyRect(const HostRect * rect) = 0;  // pixels of level 0; null: the whole texture
};

class IDirect3DCubeTexture9 : public IDirect3DBaseTexture9 {
public:
    virtual HRESULT LockRect(u32 face, u32 level, D3DLOCKED_RECT * locked, const HostRect * rect,
                             u32 flags) = 0;  // faces: +x -x +y -y +z -z
    virtual HRESULT UnlockRect(u32 face, u32 level) = 0;
};

class IDirect3DVertexBuffer9 : public IDirect3DObject9 {
public:
    virtual HRESULT Lock(u32 offset, u32 bytes, void ** data, u32 flags) = 0;  // 0 bytes: all
    virtual HRESULT Unlock() = 0;
};

class IDirect3DIndexBuffer9 : public IDirect3DObject9 {
public:
    virtual HRESULT Lock(u32 offset, u32 bytes, void ** data, u32 flags) = 0;
    virtual HRESULT Unlock() = 0;
};

class IDirect3DQuery9 : public IDirect3DObject9 {
public:
    // D3DISSUE_BEGIN before the draw calls to measure, D3DISSUE_END after them.
    virtual HRESULT Issue(u32 flags) = 0;
    virtual HRESULT GetData(u32 * pixels) = 0;  // number of pixels drawn; S_FALSE: not available yet
};

class IDirect3DVertexDeclaration9 : public IDirect3DObject9 {};
class IDirect3DVertexShader9 : public IDirect3DObject9 {};
class IDirect3DPixelShader9 : public IDirect3DObject9 {};

class IDirect3DDevice9 : public IDirect3DObject9 {
public:
    // Device. After DEVICELOST, TestCooperativeLevel returns DEVICENOTRESET as soon as Reset can succeed.
    virtual HRESULT TestCooperativeLevel() = 0;
    virtual HRESULT Reset(D3DPRESENT_PARAMETERS * parameters) = 0;  // fills in unspecified parameters
    virtual HRESULT Present() = 0;
    virtual HRESULT EvictManagedResources() = 0;
    virtual HRESULT GetDisplayMode(D3DDISPLAYMODE * mode) = 0;
    virtual void GetGammaRamp(D3DGAMMARAMP * ramp) = 0;
    virtual void SetGammaRamp(const D3DGAMMARAMP * ramp) = 0;  // affects only the frames of this window

    // Frame. Clear and draw calls affect the viewport; SetRenderTarget resets it to the whole target.
    virtual HRESULT BeginScene() = 0;
    virtual HRESULT EndScene() = 0;
    virtual HRESULT Clear(u32 flags, u32 argb, f32 depth, u32 stencil) = 0;
    virtual HRESULT SetViewport(const D3DVIEWPORT9 * viewport) = 0;

    // Surfaces.
    virtual HRESULT GetBackBuffer(IDirect3DSurface9 ** surface) = 0;
    virtual HRESULT SetRenderTarget(IDirect3DSurface9 * surface) = 0;
    virtual HRESULT GetDepthStencilSurface(IDirect3DSurface9 ** surface) = 0;
    virtual HRESULT SetDepthStencilSurface(IDirect3DSurface9 * surface) = 0;  // null: no depth buffer
    virtual HRESULT CreateDepthStencilSurface(u32 width, u32 height, D3DFORMAT format, u32 multiSample,
                                              u32 quality, IDirect3DSurface9 ** surface) = 0;
    virtual HRESULT CreateRenderTarget(u32 width, u32 height, D3DFORMAT format, u32 multiSample, u32 quality,
                                       IDirect3DSurface9 ** surface) = 0;
    virtual HRESULT CreateOffscreenPlainSurface(u32 width, u32 height, D3DFORMAT format, D3DPOOL pool,
                                                IDirect3DSurface9 ** surface) = 0;
    // Also resolves multisampling.
    virtual HRESULT StretchRect(IDirect3DSurface9 * from, IDirect3DSurface9 * to) = 0;
    virtual HRESULT GetRenderTargetData(IDirect3DSurface9 * from, IDirect3DSurface9 * to) = 0;

    // Resources. levels 0: the complete mipmap chain.
    virtual HRESULT CreateTexture(u32 width, u32 height, u32 levels, u32 usage, D3DFORMAT format,
                                  D3DPOOL pool, IDirect3DTexture9 ** texture) = 0;
    virtual HRESULT CreateCubeTexture(u32 edge, u32 levels, u32 usage, D3DFORMAT format, D3DPOOL pool,
                                      IDirect3DCubeTexture9 ** texture) = 0;
    virtual HRESULT CreateVertexBuffer(u32 bytes, u32 usage, D3DPOOL pool,
                                       IDirect3DVertexBuffer9 ** buffer) = 0;
    virtual HRESULT CreateIndexBuffer(u32 bytes, u32 usage, D3DFORMAT format, D3DPOOL pool,
                                      IDirect3DIndexBuffer9 ** buffer) = 0;
    virtual HRESULT CreateVertexDeclaration(const D3DVERTEXELEMENT9 * elements,
                                            IDirect3DVertexDeclaration9 ** declaration) = 0;
    // Shaders may come from files: at most tokenCount words are read, and invalid shaders fail with INVALIDCALL.
    virtual HRESULT CreateVertexShader(const u32 * tokens, u32 tokenCount,
                                       IDirect3DVertexShader9 ** shader) = 0;
    virtual HRESULT CreatePixelShader(const u32 * tokens, u32 tokenCount,
                                      IDirect3DPixelShader9 ** shader) = 0;

    // Occlusion queries; not available where they would be too slow.
    virtual HRESULT CreateQuery(u32 type, IDirect3DQuery9 ** query) = 0;

    // State.
    virtual HRESULT SetRenderState(u32 state, u32 value) = 0;
    virtual HRESULT SetSamplerState(u32 sampler, u32 state, u32 value) = 0;
    virtual HRESULT SetTextureStageState(u32 stage, u32 state, u32 value) = 0;
    virtual HRESULT SetTexture(u32 sampler, IDirect3DBaseTexture9 * texture) = 0;
    virtual HRESULT SetMaterial(const D3DMATERIAL9 * material) = 0;
    virtual HRESULT SetClipPlane(u32 index, const f32 * plane) = 0;

    // Geometry.
    virtual HRESULT SetFVF(u32 fvf) = 0;
    virtual HRESULT SetVertexDeclaration(IDirect3DVertexDeclaration9 * declaration) = 0;
    virtual HRESULT SetStreamSource(IDirect3DVertexBuffer9 * buffer, u32 offset, u32 stride) = 0;  // stream 0
    virtual HRESULT SetIndices(IDirect3DIndexBuffer9 * buffer) = 0;
    virtual HRESULT DrawPrimitive(u32 type, u32 startVertex, u32 primitiveCount) = 0;
    virtual HRESULT DrawIndexedPrimitive(u32 type, i32 baseVertex, u32 minIndex, u32 vertexCount,
                                         u32 startIndex, u32 primitiveCount) = 0;
    // Unbinds stream 0.
    virtual HRESULT DrawPrimitiveUP(u32 type, u32 primitiveCount, const void * vertices, u32 stride) = 0;

    // Shaders. Null: texture stages, and transformed vertices.
    virtual HRESULT SetVertexShader(IDirect3DVertexShader9 * shader) = 0;
    virtual HRESULT SetPixelShader(IDirect3DPixelShader9 * shader) = 0;
    // count: vectors of 4 floats.
    virtual HRESULT SetVertexShaderConstantF(u32 first, const f32 * values, u32 count) = 0;
    // count: vectors of 4 integers.
    virtual HRESULT SetVertexShaderConstantI(u32 first, const i32 * values, u32 count) = 0;
    virtual HRESULT SetVertexShaderConstantB(u32 first, const i32 * values, u32 count) = 0;  // 0: false
    virtual HRESULT SetPixelShaderConstantF(u32 first, const f32 * values, u32 count) = 0;
};

class IDirect3D9 : public IDirect3DObject9 {
public:
    virtual u32 GetAdapterCount() = 0;
    virtual HRESULT GetAdapterIdentifier(u32 adapter, D3DADAPTER_IDENTIFIER9 * identifier) = 0;
    virtual u32 GetAdapterModeCount(u32 adapter, D3DFORMAT format) = 0;
    virtual HRESULT EnumAdapterModes(u32 adapter, D3DFORMAT format, u32 index, D3DDISPLAYMODE * mode) = 0;
    virtual HRESULT GetAdapterDisplayMode(u32 adapter, D3DDISPLAYMODE * mode) = 0;
    virtual HRESULT GetDeviceCaps(u32 adapter, u32 deviceType, D3DCAPS9 * caps) = 0;

    // These functions return OK or NOTAVAILABLE.
    virtual HRESULT CheckDeviceFormat(u32 adapter, u32 deviceType, D3DFORMAT displayFormat, u32 usage,
                                      u32 resourceType, D3DFORMAT format) = 0;
    virtual HRESULT CheckDepthStencilMatch(u32 adapter, u32 deviceType, D3DFORMAT displayFormat,
                                           D3DFORMAT targetFormat, D3DFORMAT depthFormat) = 0;
    virtual HRESULT CheckDeviceMultiSampleType(u32 adapter, u32 deviceType, D3DFORMAT format, bool windowed,
                                               u32 multiSample, u32 * qualityLevels) = 0;

    virtual HRESULT CreateDevice(u32 adapter, u32 deviceType, HWindow focusWindow, u32 behaviour,
                                 D3DPRESENT_PARAMETERS * parameters, IDirect3DDevice9 ** device) = 0;
};

constexpr u32 D3D_SDK_VERSION = 32;

IDirect3D9 * Direct3DCreate9(u32 sdkVersion);  // null: wrong version, or the driver lacks a required feature
const char * HostMissingDriverFeature();       // the missing feature; null: none
u32 HostVideoMemoryMegabytes();                // memory of the first adapter; 0: unknown

// For tests, which replace the device by the recording one. Null: restores the real device.
using Direct3DCreateProc = IDirect3D9 * (*)(u32 sdkVersion);
void Direct3DSetCreateProc(Direct3DCreateProc proc);
