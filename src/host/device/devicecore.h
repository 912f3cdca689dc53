// devicecore.h - the common part of all devices.
//
// DeviceCore checks the calls, stores all state and bindings, and creates the objects. An implementation only handles
// pixels: its Do... functions are called for complete steps. It reads the state from the protected members, and
// m_changed tells it which parts have changed since it last cleared the bits.
#pragma once
#include "host/device/deviceobjects.h"
#include "host/device/devicestate.h"

// Each value is a single bit, so changes of different kinds add up until the implementation clears
// them. DEVICE_CHANGED_ALL is the sum of the ten bits, 0x400 - 1 = 0x3FF. A new bit would be 0x400
// and has to be added to DEVICE_CHANGED_ALL too, or the initial value of m_changed would lack it.
enum : u32 {  // bits of m_changed
    DEVICE_CHANGED_RENDER = 0x1,
    DEVICE_CHANGED_STAGES = 0x2,
    DEVICE_CHANGED_SAMPLERS = 0x4,
    DEVICE_CHANGED_TEXTURES = 0x8,
    DEVICE_CHANGED_GEOMETRY = 0x10,
    DEVICE_CHANGED_SHADERS = 0x20,
    DEVICE_CHANGED_TARGET = 0x40,
    DEVICE_CHANGED_VIEWPORT = 0x80,
    DEVICE_CHANGED_VERTEX_CONSTANTS = 0x100,
    DEVICE_CHANGED_PIXEL_CONSTANTS = 0x200,
    DEVICE_CHANGED_ALL = 0x3FF,
};

// Both kinds of draw share these fields: `indexed` decides whether elementCount and firstElement
// refer to the index buffer or directly to vertices.
struct DeviceDraw {
    u32 type;  // D3DPT_...
    u32 primitiveCount;
    // Follows from the type and the primitive count: two triangles take 6 elements as a list, but
    // 4 as a strip or fan.
    u32 elementCount;  // number of vertices, or of indices
    u32 firstElement;  // first vertex or index
    // Signed, because the base may also move the indices down: index 10 with a base of -4 reads
    // vertex 6.
    i32 baseVertex;    // added to each index
    u32 vertexEnd;     // highest vertex used by the indices, plus 1
    bool indexed;
    const void * userVertices;  // vertices in the caller's memory; null: in the bound buffer
};

// The class has two sides. Callers use it through the Direct3D interface, while the objects it
// creates know it as their DeviceOwner: they register there when they are constructed and are
// deleted there when nothing uses them any more.
class DeviceCore : public IDirect3DDevice9, public DeviceOwner {
public:
    u32 Release() override;

    // Reports the stored flag and tests nothing itself, so the answer stays D3DERR_DEVICENOTRESET
    // until m_needsReset is cleared.
    HRESULT TestCooperativeLevel() override { return m_needsReset ? D3DERR_DEVICENOTRESET : D3D_OK; }
    HRESULT Reset(D3DPRESENT_PARAMETERS * parameters) override;
    HRESULT Present() override;
    HRESULT EvictManagedResources() override { return D3D_OK; }
    HRESULT GetDisplayMode(D3DDISPLAYMODE * mode) override;
    // The ramp is copied out of and into m_gamma as a whole. Neither function accepts null, and
    // neither touches m_changed, so an implementation that applies the ramp has to override the
    // setter or compare m_gamma itself.
    void GetGammaRamp(D3DGAMMARAMP * ramp) override { *ramp = m_gamma; }
    void SetGammaRamp(const D3DGAMMARAMP * ramp) override { m_gamma = *ramp; }

    HRESULT BeginScene() override;
    HRESULT EndScene() override;
    HRESULT Clear(u32 flags, u32 argb, f32 depth, u32 stencil) override;
    HRESULT SetViewport(const D3DVIEWPORT9 * viewport) override;

    HRESULT GetBackBuffer(IDirect3DSurface9 ** surface) override;
    HRESULT SetRenderTarget(IDirect3DSurface9 * surface) override;
    HRESULT GetDepthStencilSurface(IDirect3DSurface9 ** surface) override;
    HRESULT SetDepthStencilSurface(IDirect3DSurface9 * surface) override;
    HRESULT CreateDepthStencilSurface(u32 width, u32 height, D3DFORMAT format, u32 multiSample, u32 quality,
                                      IDirect3DSurface9 ** surface) override;
    HRESULT CreateRenderTarget(u32 width, u32 height, D3DFORMAT format, u32 multiSample, u32 quality,
                               IDirect3DSurface9 ** surface) override;
    HRESULT CreateOffscreenPlainSurface(u32 width, u32 height, D3DFORMAT format, D3DPOOL pool,
                                        IDirect3DSurface9 ** surface) override;
    HRESULT StretchRect(IDirect3DSurface9 * from, IDirect3DSurface9 * to) override;
    HRESULT GetRenderTargetData(IDirect3DSurface9 * from, IDirect3DSurface9 * to) override;

    HRESULT CreateTexture(u32 width, u32 height, u32 levels, u32 usage, D3DFORMAT format, D3DPOOL pool,
                          IDirect3DTexture9 ** texture) override;
    HRESULT CreateCubeTexture(u32 edge, u32 levels, u32 usage, D3DFORMAT format, D3DPOOL pool,
                              IDirect3DCubeTexture9 ** texture) override;
    HRESULT CreateVertexBuffer(u32 bytes, u32 usage, D3DPOOL pool, IDirect3DVertexBuffer9 ** buffer) override;
    HRESULT CreateIndexBuffer(u32 bytes, u32 usage, D3DFORMAT format, D3DPOOL pool,
                              IDirect3DIndexBuffer9 ** buffer) override;
    HRESULT CreateVertexDeclaration(const D3DVERTEXELEMENT9 * elements,
                                    IDirect3DVertexDeclaration9 ** declaration) override;
    HRESULT CreateVertexShader(const u32 * tokens, u32 tokenCount, IDirect3DVertexShader9 ** shader) override;
    HRESULT CreatePixelShader(const u32 * tokens, u32 tokenCount, IDirect3DPixelShader9 ** shader) override;

    // The result is set to null before the error is returned, so a caller that ignores the error
    // finds no stale pointer. The type of the query does not matter: the answer is the same for
    // all.
    HRESULT CreateQuery(u32, IDirect3DQuery9 ** query) override {
        *query = nullptr;
        return D3DERR_NOTAVAILABLE;
    }

    HRESULT SetRenderState(u32 state, u32 value) override;
    HRESULT SetSamplerState(u32 sampler, u32 state, u32 value) override;
    HRESULT SetTextureStageState(u32 stage, u32 state, u32 value) override;
    HRESULT SetTexture(u32 sampler, IDirect3DBaseTexture9 * texture) override;
    HRESULT SetMaterial(const D3DMATERIAL9 *) override { return D3D_OK; }  // the device has no lights
    // The capabilities report no clip planes.
    HRESULT SetClipPlane(u32, const f32 *) override { return D3D_OK; }

    HRESULT SetFVF(u32 fvf) override;
    HRESULT SetVertexDeclaration(IDirect3DVertexDeclaration9 * declaration) override;
    // The interface has no stream number: there is one vertex stream, held in m_vertices,
    // m_streamOffset and m_stride.
    HRESULT SetStreamSource(IDirect3DVertexBuffer9 * buffer, u32 offset, u32 stride) override;
    HRESULT SetIndices(IDirect3DIndexBuffer9 * buffer) override;
    HRESULT DrawPrimitive(u32 type, u32 startVertex, u32 primitiveCount) override;
    HRESULT DrawIndexedPrimitive(u32 type, i32 baseVertex, u32 minIndex, u32 vertexCount, u32 startIndex,
                                 u32 primitiveCount) override;
    HRESULT DrawPrimitiveUP(u32 type, u32 primitiveCount, const void * vertices, u32 stride) override;

    HRESULT SetVertexShader(IDirect3DVertexShader9 * shader) override;
    HRESULT SetPixelShader(IDirect3DPixelShader9 * shader) override;
    HRESULT SetVertexShaderConstantF(u32 first, const f32 * values, u32 count) override;
    HRESULT SetVertexShaderConstantI(u32 first, const i32 * values, u32 count) override;
    HRESULT SetVertexShaderConstantB(u32 first, const i32 * values, u32 count) override;
    HRESULT SetPixelShaderConstantF(u32 first, const f32 * values, u32 count) override;

protected:
    DeviceCore();
    // Protected, so outside code cannot delete a device through a DeviceCore pointer and has to
    // give up its reference instead.
    virtual ~DeviceCore() = default;

    // Pixels. Surfaces and textures are complete except for `native`, which belongs to the implementation.
    virtual bool SupportsFormat(const DeviceFormat & format, u32 use) = 0;
    virtual bool SupportsMultisampling(u32 multiSample, u32 quality) = 0;
    virtual HRESULT DoReset() = 0;  // uses m_presentation
    // The implementation attaches its own data to the object here. DeviceOwner::Remove calls
    // FreeNative just before it deletes an object, which is the last moment to give that data
    // back.
    virtual HRESULT DoCreate(DeviceTexture & texture) = 0;
    virtual HRESULT DoCreate(DeviceSurface & surface) = 0;
    virtual bool SupportsShader(const DeviceVertexShader & shader) = 0;
    virtual bool SupportsShader(const DevicePixelShader & shader) = 0;
    virtual HRESULT DoPresent() = 0;
    virtual HRESULT DoClear(u32 flags, u32 argb, f32 depth, u32 stencil) = 0;
    virtual HRESULT DoDraw(const DeviceDraw & draw) = 0;
    // Copies between render targets.
    virtual HRESULT DoCopy(DeviceSurface & source, DeviceSurface & dest) = 0;
    virtual HRESULT DoRead(DeviceSurface & source, DeviceSurface & dest) = 0;  // copies into system memory
    // The only Do... function with a default, for implementations that have nothing to release.
    // Such work cannot be started from ~DeviceCore, because a virtual call made there no longer
    // reaches the derived class.
    virtual void DoDestroy() {}  // called after the last object was destroyed

    // An override has to call this version as well. A binding that remains keeps its object alive,
    // since DeviceObject::DestroyIfUnused waits until the binding count is zero.
    virtual void Unbind();  // removes all bindings, before the back buffer is destroyed
    void Shutdown();        // destroys a device whose creation has failed
    // DeviceOwner::Remove calls this after each object it deletes, so it can run in the middle of
    // any call that drops a reference or a binding.
    void DestroyIfUnused() override;

    DeviceState m_state = {};
    // Starts with all bits set, so the first step of an implementation takes over the complete
    // initial state. Code that changes m_state or a binding has to set the matching bit, or the
    // implementation keeps working with the old value.
    u32 m_changed = DEVICE_CHANGED_ALL;
    D3DPRESENT_PARAMETERS m_presentation = {};
    D3DDISPLAYMODE m_displayMode = {};
    // Has no initializer here, unlike the plain members around it, so it needs a value before
    // GetGammaRamp copies it out.
    D3DGAMMARAMP m_gamma;

    // Bound separately from m_target and m_depth, so the device's own surfaces stay alive while
    // the caller draws into others.
    DeviceBinding<DeviceSurface> m_backBuffer;
    DeviceBinding<DeviceSurface> m_backDepth;
    DeviceBinding<DeviceSurface> m_target;
    DeviceBinding<DeviceSurface> m_depth;
    // One per sampler. The common base class DeviceTexture covers 2D and cube textures;
    // ToDeviceTexture converts the interface pointer of either.
    DeviceBinding<DeviceTexture> m_textures[DEVICE_SAMPLERS];
    DeviceBinding<DeviceVertexBuffer> m_vertices;
    DeviceBinding<DeviceIndexBuffer> m_indices;
    DeviceBinding<DeviceDeclaration> m_declaration;
    DeviceBinding<DeviceVertexShader> m_vertexShader;
    DeviceBinding<DevicePixelShader> m_pixelShader;
    u32 m_streamOffset = 0;
    u32 m_stride = 0;
    u32 m_fvf = 0;

private:
    // `levels` is a pointer so that the count can be written back: in Direct3D a caller may pass 0
    // to get all levels, which is 9 for 256 x 64 pixels.
    HRESULT ValidateTexture(u32 width, u32 height, u32 * levels, u32 usage, D3DFORMAT format, D3DPOOL pool);
    // A template because the result pointers of 2D and cube textures have different interface
    // types.
    template <class Texture, class Interface>
    HRESULT CreateTextureObject(u32 width, u32 height, u32 levels, u32 faces, u32 usage, D3DFORMAT format,
                                D3DPOOL pool, Interface ** texture);
    HRESULT CreateSurface(u32 width, u32 height, D3DFORMAT format, u32 multiSample, u32 quality,
                          DeviceSurface ** surface, u32 usage = 0);
    HRESULT CreateBackBuffer();
    template <class Program, class Interface>
    HRESULT CreateShader(const u32 * tokens, u32 tokenCount, bool isPixel, Interface ** shader);
    HRESULT ValidateDraw(u32 type, u32 primitiveCount, u32 * vertices);
    void ResetViewport();

    // Starts at 1, which is the reference of the code that creates the device.
    u32 m_referenceCount = 1;
    // Objects deleted while the device is being taken down lead back into DestroyIfUnused through
    // DeviceOwner::Remove. This flag marks that phase.
    bool m_isDestroying = false;
    bool m_needsReset = false;
    bool m_inScene = false;
};
