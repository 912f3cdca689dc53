/*
 * Replaces Direct3D 9 with a device that draws nothing and records what the program asks of it.
 * DeviceRecordStart installs a factory, whose CreateDevice makes a Recorder; the public device
 * calls then pass through Run, which counts them, may let one fail, and otherwise hands them to
 * DeviceCore. The Do functions supply the work behind the core and track a number per surface,
 * contentId, in place of a drawn picture. Factory, device and the DeviceRecord functions at the
 * end share the one s_record, so DeviceRecordStart has to come first, before a device exists.
 */
#include "testlib/devicerecord.h"
#include "host/device/devicecore.h"
#include <algorithm>
#include <cstring>

namespace {

class Recorder;

struct Record {
    DeviceRecordAdapter adapter;
    std::vector<DeviceCall> calls;
    std::function<void(const DeviceCall &)> onDraw;
    Recorder * device = nullptr;
    // Calls since the start or the last DeviceRecordClear, including CreateDevice and those that
    // failed.
    u32 count = 0;
    // The value of count at which a call fails. 0 means none, since count is raised before it is
    // compared.
    u32 failAt = 0;
    HRESULT failCode = D3D_OK;
    u32 presents = 0;
    // Devices constructed and not yet destroyed. More than one can be alive, though the pointer
    // above holds just the latest.
    u32 devices = 0;
    bool keepCalls = true;
    bool keepHashes = true;
    // Set when Run lets a call fail with D3DERR_DEVICELOST, cleared by a successful Reset. In
    // between, TestCooperativeLevel, Present, GetRenderTargetData and GetAdapterDisplayMode report
    // the loss; the other calls do not look at it.
    bool isLost = false;
    bool hasFailed = false;
};
Record s_record;

DeviceRecordAdapter AdapterDefault() {
    DeviceRecordAdapter adapter = {};
    std::strcpy(adapter.identifier.Description, "Recorder");
    adapter.identifier.DriverVersion = u64{32} << 48;
    adapter.identifier.VendorId = 0x1AF4;
    adapter.identifier.DeviceId = 0x1050;
    adapter.caps.Caps2 = D3DCAPS2_FULLSCREENGAMMA;
    adapter.caps.DevCaps = D3DDEVCAPS_HWTRANSFORMANDLIGHT | D3DDEVCAPS_HWRASTERIZATION;
    adapter.caps.TextureFilterCaps =
        D3DPTFILTERCAPS_MINFANISOTROPIC | D3DPTFILTERCAPS_MIPFPOINT | D3DPTFILTERCAPS_MIPFLINEAR;
    adapter.caps.CubeTextureFilterCaps = adapter.caps.TextureFilterCaps;
    adapter.caps.MaxTextureWidth = DEVICE_MAX_TEXTURE_SIZE;
    adapter.caps.MaxTextureHeight = DEVICE_MAX_TEXTURE_SIZE;
    adapter.caps.MaxAnisotropy = 16;
    adapter.caps.MaxTextureBlendStages = DEVICE_STAGES;
    adapter.caps.MaxSimultaneousTextures = DEVICE_SAMPLERS;
    adapter.caps.MaxVertexShaderConst = DEVICE_VERTEX_CONSTANTS;
    adapter.caps.VertexShaderVersion = D3DVS_VERSION(2, 0);
    adapter.caps.PixelShaderVersion = D3DPS_VERSION(2, 0);
    adapter.desktop = {1024, 768, 60, D3DFMT_X8R8G8B8};
    adapter.modes = {{800, 600, 60, D3DFMT_X8R8G8B8}, {1024, 768, 60, D3DFMT_X8R8G8B8}};
    adapter.qualityLevels = 4;
    adapter.maxVertexInstructions = ~0u;
    return adapter;
}

// The hash of a draw does not depend on the offsets of its data in buffers.
class Hasher {
public:
    explicit Hasher(u64 start = 0x9E3779B97F4A7C15u) : m_value(start) {}
    void Add(const void * data, usize bytes) {
        const u8 * at = static_cast<const u8 *>(data);
        for (; bytes >= sizeof(u64); bytes -= sizeof(u64), at += sizeof(u64)) {
            u64 word;
            std::memcpy(&word, at, sizeof word);
            Add(word);
        }
        // Zero to seven bytes are left here. A last word is added even for none, so 16 bytes make
        // three steps, and 20 bytes make three as well, the last with 4 bytes of data.
        u64 lastBytes = bytes;
        std::memcpy(&lastBytes, at, bytes);
        Add(lastBytes);
    }
    // Multiplying carries changes only towards the higher bits, so the shift brings them back to
    // the lower ones. Each step starts from the previous value, which makes the order of the words
    // count.
    void Add(u64 word) {
        m_value = (m_value ^ word) * 0xD6E8FEB86659FD93u;
        m_value ^= m_value >> 32;
    }
    // Hashes the items as raw bytes, so T must hold plain values: a pointer or padding in it could
    // make equal items differ.
    template <class T>
    void AddAll(const std::vector<T> & items) {
        Add(items.data(), items.size() * sizeof(T));
    }
    u64 Value() const { return m_value; }

private:
    u64 m_value;
};

// Objects are recorded as 0 and null as -1, because an address can differ from run to run and
// would spoil comparisons of calls.
i64 ToArgument(const void * object) { return object ? 0 : -1; }

class Recorder final : public DeviceCore {
public:
    Recorder() {
        s_record.device = this;
        ++s_record.devices;
        m_displayMode = s_record.adapter.desktop;
    }

    // Calls the core's Reset directly: CreateDevice has already counted this step, and going
    // through Run would record a Reset that the program did not ask for.
    HRESULT Create(D3DPRESENT_PARAMETERS * parameters) {
        const HRESULT result = DeviceCore::Reset(parameters);
        if (FAILED(result)) Shutdown();
        return result;
    }

    // Counts and records the call. proc performs it, unless the test lets it fail.
    template <class Proc, class... Arguments>
    HRESULT Run(const char * name, Proc proc, Arguments... arguments);

    // A lost device is reported as ready for Reset at once, with no phase in which the program has
    // to wait.
    HRESULT TestCooperativeLevel() override {
        return Run("TestCooperativeLevel", [&] {
            return s_record.isLost ? D3DERR_DEVICENOTRESET : DeviceCore::TestCooperativeLevel();
        });
    }
    // The sizes are copied as arguments before the core runs, so the record holds what was asked
    // for even if the core changes p. A Reset that fails leaves a lost device lost.
    HRESULT Reset(D3DPRESENT_PARAMETERS * p) override {
        return Run(
            "Reset",
            [&] {
                const HRESULT result = DeviceCore::Reset(p);
                if (SUCCEEDED(result)) s_record.isLost = false;
                return result;
            },
            p->BackBufferWidth, p->BackBufferHeight, p->Windowed);
    }
    HRESULT Present() override {
        return Run("Present", [&] { return s_record.isLost ? D3DERR_DEVICELOST : DeviceCore::Present(); });
    }
    HRESULT EvictManagedResources() override {
        return Run("EvictManagedResources", [&] { return DeviceCore::EvictManagedResources(); });
    }
    HRESULT GetDisplayMode(D3DDISPLAYMODE * mode) override {
        return Run("GetDisplayMode", [&] { return DeviceCore::GetDisplayMode(mode); });
    }
    HRESULT BeginScene() override {
        return Run("BeginScene", [&] { return DeviceCore::BeginScene(); });
    }
    HRESULT EndScene() override {
        return Run("EndScene", [&] { return DeviceCore::EndScene(); });
    }
    HRESULT Clear(u32 flags, u32 argb, f32 depth, u32 stencil) override {
        return Run("Clear", [&] { return DeviceCore::Clear(flags, argb, depth, stencil); }, flags, argb);
    }
    HRESULT SetViewport(const D3DVIEWPORT9 * v) override {
        return Run(
            "SetViewport", [&] { return DeviceCore::SetViewport(v); }, v->X, v->Y, v->Width, v->Height);
    }
    // The result is cleared before Run, since a call that is made to fail does not reach the core
    // and would leave the caller's pointer as it was. The functions below that create or return
    // objects do the same.
    HRESULT GetBackBuffer(IDirect3DSurface9 ** surface) override {
        *surface = nullptr;
        return Run("GetBackBuffer", [&] { return DeviceCore::GetBackBuffer(surface); });
    }
    HRESULT SetRenderTarget(IDirect3DSurface9 * surface) override {
        return Run(
            "SetRenderTarget", [&] { return DeviceCore::SetRenderTarget(surface); }, ToArgument(surface));
    }
    HRESULT GetDepthStencilSurface(IDirect3DSurface9 ** surface) override {
        *surface = nullptr;
        return Run("GetDepthStencilSurface", [&] { return DeviceCore::GetDepthStencilSurface(surface); });
    }
    HRESULT SetDepthStencilSurface(IDirect3DSurface9 * surface) override {
        return Run(
            "SetDepthStencilSurface", [&] { return DeviceCore::SetDepthStencilSurface(surface); },
            ToArgument(surface));
    }
    HRESULT CreateDepthStencilSurface(u32 width, u32 height, D3DFORMAT format, u32 samples, u32 quality,
                                      IDirect3DSurface9 ** surface) override {
        *surface = nullptr;
        return Run(
            "CreateDepthStencilSurface",
            [&] {
                return DeviceCore::CreateDepthStencilSurface(width, height, format, samples, quality,
                                                             surface);
            },
            width, height, format, samples, quality);
    }
    HRESULT CreateRenderTarget(u32 width, u32 height, D3DFORMAT format, u32 samples, u32 quality,
                               IDirect3DSurface9 ** surface) override {
        *surface = nullptr;
        return Run(
            "CreateRenderTarget",
            [&] { return DeviceCore::CreateRenderTarget(width, height, format, samples, quality, surface); },
            width, height, format, samples, quality);
    }
    HRESULT CreateOffscreenPlainSurface(u32 width, u32 height, D3DFORMAT format, D3DPOOL pool,
                                        IDirect3DSurface9 ** surface) override {
        *surface = nullptr;
        return Run(
            "CreateOffscreenPlainSurface",
            [&] { return DeviceCore::CreateOffscreenPlainSurface(width, height, format, pool, surface); },
            width, height, format, pool);
    }
    HRESULT StretchRect(IDirect3DSurface9 * from, IDirect3DSurface9 * to) override {
        return Run("StretchRect", [&] { return DeviceCore::StretchRect(from, to); });
    }
    HRESULT GetRenderTargetData(IDirect3DSurface9 * from, IDirect3DSurface9 * to) override {
        return Run("GetRenderTargetData", [&] {
            return s_record.isLost ? D3DERR_DEVICELOST : DeviceCore::GetRenderTargetData(from, to);
        });
    }

    HRESULT CreateTexture(u32 width, u32 height, u32 levels, u32 usage, D3DFORMAT format, D3DPOOL pool,
                          IDirect3DTexture9 ** texture) override {
        *texture = nullptr;
        return Run(
            "CreateTexture",
            [&] { return DeviceCore::CreateTexture(width, height, levels, usage, format, pool, texture); },
            width, height, levels, usage, format, pool);
    }
    HRESULT CreateCubeTexture(u32 edge, u32 levels, u32 usage, D3DFORMAT format, D3DPOOL pool,
                              IDirect3DCubeTexture9 ** texture) override {
        *texture = nullptr;
        return Run(
            "CreateCubeTexture",
            [&] { return DeviceCore::CreateCubeTexture(edge, levels, usage, format, pool, texture); }, edge,
            levels, usage, format, pool);
    }
    HRESULT CreateVertexBuffer(u32 bytes, u32 usage, D3DPOOL pool,
                               IDirect3DVertexBuffer9 ** buffer) override {
        *buffer = nullptr;
        return Run(
            "CreateVertexBuffer", [&] { return DeviceCore::CreateVertexBuffer(bytes, usage, pool, buffer); },
            bytes, usage, pool);
    }
    HRESULT CreateIndexBuffer(u32 bytes, u32 usage, D3DFORMAT format, D3DPOOL pool,
                              IDirect3DIndexBuffer9 ** buffer) override {
        *buffer = nullptr;
        return Run(
            "CreateIndexBuffer",
            [&] { return DeviceCore::CreateIndexBuffer(bytes, usage, format, pool, buffer); }, bytes, usage,
            format, pool);
    }
    HRESULT CreateVertexDeclaration(const D3DVERTEXELEMENT9 * elements,
                                    IDirect3DVertexDeclaration9 ** declaration) override {
        *declaration = nullptr;
        return Run("CreateVertexDeclaration",
                   [&] { return DeviceCore::CreateVertexDeclaration(elements, declaration); });
    }
    HRESULT CreateVertexShader(const u32 * tokens, u32 count, IDirect3DVertexShader9 ** shader) override {
        *shader = nullptr;
        return Run(
            "CreateVertexShader", [&] { return DeviceCore::CreateVertexShader(tokens, count, shader); },
            count);
    }
    HRESULT CreatePixelShader(const u32 * tokens, u32 count, IDirect3DPixelShader9 ** shader) override {
        *shader = nullptr;
        return Run(
            "CreatePixelShader", [&] { return DeviceCore::CreatePixelShader(tokens, count, shader); }, count);
    }

    HRESULT SetRenderState(u32 state, u32 value) override {
        return Run("SetRenderState", [&] { return DeviceCore::SetRenderState(state, value); }, state, value);
    }
    HRESULT SetSamplerState(u32 sampler, u32 state, u32 value) override {
        return Run(
            "SetSamplerState", [&] { return DeviceCore::SetSamplerState(sampler, state, value); }, sampler,
            state, value);
    }
    HRESULT SetTextureStageState(u32 stage, u32 state, u32 value) override {
        return Run(
            "SetTextureStageState", [&] { return DeviceCore::SetTextureStageState(stage, state, value); },
            stage, state, value);
    }
    HRESULT SetTexture(u32 sampler, IDirect3DBaseTexture9 * texture) override {
        return Run(
            "SetTexture", [&] { return DeviceCore::SetTexture(sampler, texture); }, sampler,
            ToArgument(texture));
    }
    HRESULT SetMaterial(const D3DMATERIAL9 * material) override {
        return Run("SetMaterial", [&] { return DeviceCore::SetMaterial(material); });
    }
    HRESULT SetClipPlane(u32 index, const f32 * plane) override {
        return Run("SetClipPlane", [&] { return DeviceCore::SetClipPlane(index, plane); }, index);
    }

    HRESULT SetFVF(u32 fvf) override {
        return Run("SetFVF", [&] { return DeviceCore::SetFVF(fvf); }, fvf);
    }
    HRESULT SetVertexDeclaration(IDirect3DVertexDeclaration9 * declaration) override {
        return Run(
            "SetVertexDeclaration", [&] { return DeviceCore::SetVertexDeclaration(declaration); },
            ToArgument(declaration));
    }
    HRESULT SetStreamSource(IDirect3DVertexBuffer9 * buffer, u32 offset, u32 stride) override {
        return Run(
            "SetStreamSource", [&] { return DeviceCore::SetStreamSource(buffer, offset, stride); },
            ToArgument(buffer), offset, stride);
    }
    HRESULT SetIndices(IDirect3DIndexBuffer9 * buffer) override {
        return Run("SetIndices", [&] { return DeviceCore::SetIndices(buffer); }, ToArgument(buffer));
    }
    HRESULT DrawPrimitive(u32 type, u32 start, u32 primitiveCount) override {
        return Run(
            "DrawPrimitive", [&] { return DeviceCore::DrawPrimitive(type, start, primitiveCount); }, type,
            start, primitiveCount);
    }
    HRESULT DrawIndexedPrimitive(u32 type, i32 base, u32 minIndex, u32 vertices, u32 start,
                                 u32 primitiveCount) override {
        return Run(
            "DrawIndexedPrimitive",
            [&] {
                return DeviceCore::DrawIndexedPrimitive(type, base, minIndex, vertices, start,
                                                        primitiveCount);
            },
            type, base, minIndex, vertices, start, primitiveCount);
    }
    HRESULT DrawPrimitiveUP(u32 type, u32 primitiveCount, const void * vertices, u32 stride) override {
        return Run(
            "DrawPrimitiveUP",
            [&] { return DeviceCore::DrawPrimitiveUP(type, primitiveCount, vertices, stride); }, type,
            primitiveCount, stride);
    }

    HRESULT SetVertexShader(IDirect3DVertexShader9 * shader) override {
        return Run(
            "SetVertexShader", [&] { return DeviceCore::SetVertexShader(shader); }, ToArgument(shader));
    }
    HRESULT SetPixelShader(IDirect3DPixelShader9 * shader) override {
        return Run("SetPixelShader", [&] { return DeviceCore::SetPixelShader(shader); }, ToArgument(shader));
    }
    // Records just the range. The values show up in the hash of later draws with a vertex shader,
    // through m_state.
    HRESULT SetVertexShaderConstantF(u32 first, const f32 * values, u32 count) override {
        return Run(
            "SetVertexShaderConstantF",
            [&] { return DeviceCore::SetVertexShaderConstantF(first, values, count); }, first, count);
    }
    HRESULT SetVertexShaderConstantI(u32 first, const i32 * values, u32 count) override {
        return Run(
            "SetVertexShaderConstantI",
            [&] { return DeviceCore::SetVertexShaderConstantI(first, values, count); }, first, count);
    }
    HRESULT SetVertexShaderConstantB(u32 first, const i32 * values, u32 count) override {
        return Run(
            "SetVertexShaderConstantB",
            [&] { return DeviceCore::SetVertexShaderConstantB(first, values, count); }, first, count);
    }
    HRESULT SetPixelShaderConstantF(u32 first, const f32 * values, u32 count) override {
        return Run(
            "SetPixelShaderConstantF",
            [&] { return DeviceCore::SetPixelShaderConstantF(first, values, count); }, first, count);
    }

    // Lets calls on the device's objects be counted and made to fail like its own. There is no
    // work to do here, so the lambda just succeeds.
    HRESULT OnObjectCall(const char * name) override {
        return Run(name, [] { return D3D_OK; });
    }

    const DeviceState & State() const { return m_state; }
    const D3DPRESENT_PARAMETERS & Presentation() const { return m_presentation; }
    DeviceRecordBound Bound() const;

protected:
    // Shares its answer with CheckDeviceFormat, so that the device agrees with what the program
    // was told beforehand.
    bool SupportsFormat(const DeviceFormat & format, u32 use) override {
        return RecorderSupportsFormat(format, use);
    }
    // Quality matters for the nonmaskable type alone: with 4 levels quality 3 passes and 4 does
    // not, while another type up to 16 passes with whatever quality.
    bool SupportsMultisampling(u32 multiSample, u32 quality) override {
        return multiSample <= 16 &&
               (multiSample != D3DMULTISAMPLE_NONMASKABLE || quality < s_record.adapter.qualityLevels);
    }
    bool SupportsShader(const DeviceVertexShader & program) override {
        return program.code.steps <= s_record.adapter.maxVertexInstructions;
    }
    bool SupportsShader(const DevicePixelShader &) override { return true; }
    HRESULT DoReset() override { return D3D_OK; }
    HRESULT DoCreate(DeviceTexture &) override { return D3D_OK; }
    HRESULT DoCreate(DeviceSurface &) override { return D3D_OK; }
    // Gives the recorded Present the back buffer's contentId, one number for what was cleared and
    // drawn there, so that two frames can be compared by it.
    HRESULT DoPresent() override {
        ++s_record.presents;
        m_callHash = m_backBuffer->contentId;
        return D3D_OK;
    }
    HRESULT DoClear(u32 flags, u32 argb, f32 depth, u32 stencil) override;
    HRESULT DoDraw(const DeviceDraw & draw) override;
    HRESULT DoCopy(DeviceSurface & from, DeviceSurface & to) override {
        to.contentId = from.contentId;
        return D3D_OK;
    }
    HRESULT DoRead(DeviceSurface & from, DeviceSurface & to) override;
    void FreeNative(DeviceObject &) override {}
    // A newer device may have taken the place in s_record, and must keep it when an older one
    // goes.
    void DoDestroy() override {
        if (s_record.device == this) s_record.device = nullptr;
        --s_record.devices;
    }

public:
    // Static, so that the factory can ask before a device exists. A format passes if its flags
    // include this use and it is not in the list of refused ones; uses other than target go by the
    // texture list.
    static bool RecorderSupportsFormat(const DeviceFormat & format, u32 use) {
        const auto & refused = use == DEVICE_USE_TARGET ? s_record.adapter.unsupportedTargetFormats
                                                        : s_record.adapter.unsupportedTextureFormats;
        return (format.useFlags & use) &&
               std::find(refused.begin(), refused.end(), format.format) == refused.end();
    }

private:
    u64 HashState(const DeviceDraw & draw) const;
    u64 m_callHash = 0;  // stateHash of the current call
};

// The count goes up for a failing call too. When it hits failAt, proc is skipped, so the core does
// not see the call and failCode is returned. As the count then moves on, the next call works
// again.
template <class Proc, class... Arguments>
HRESULT Recorder::Run(const char * name, Proc proc, Arguments... arguments) {
    const bool fails = ++s_record.count == s_record.failAt;
    // Cleared first, as just DoDraw, DoClear and DoPresent set it; a call that reaches none of
    // them is recorded with hash 0.
    m_callHash = 0;
    HRESULT result = s_record.failCode;
    if (fails) {
        s_record.hasFailed = true;
        // Combined with the old value, because a different error must not end an earlier loss.
        s_record.isLost |= result == D3DERR_DEVICELOST;
    } else {
        result = proc();
    }
    if (s_record.keepCalls) {
        // Widening to i64 keeps null apart from big values: ToArgument's -1 stays -1, while a u32
        // of 0xFFFFFFFF becomes 4294967295.
        DeviceCall call = {name, {static_cast<i64>(arguments)...}, result, m_callHash};
        s_record.calls.push_back(call);
    }
    return result;
}

// Sums up the input of one draw: states, textures, shaders, constants, and the vertices and
// indices it reads. The render target is not in it, so the same draw gives the same value on
// another target; DoDraw brings the target in.
u64 Recorder::HashState(const DeviceDraw & draw) const {
    Hasher hash(draw.type);
    hash.Add(draw.elementCount);
    hash.Add(m_state.renderStates, sizeof m_state.renderStates);
    hash.Add(m_state.stageStates, sizeof m_state.stageStates);
    hash.Add(&m_state.viewport, sizeof m_state.viewport);
    for (u32 i = 0; i < DEVICE_SAMPLERS; ++i) {
        const DeviceTexture * texture = m_textures[i].Get();
        if (!texture) continue;
        hash.Add(m_state.samplerStates[i], sizeof m_state.samplerStates[i]);
        // Puts two numbers into one word: level 1 at sampler 2 gives 0x100000002. The index is
        // needed, as samplers without a texture are skipped and leave no trace.
        hash.Add(u64{texture->finestLevel} << 32 | i);
        // Hashes the texture's memory in one run from its first level, which relies on the levels
        // and faces lying together. What was drawn into a texture shows through the contentId of
        // its surfaces instead.
        if (texture->memory.Exists()) hash.Add(texture->memory.Level(0, 0), texture->memory.TotalBytes());
        for (const DeviceSurface & surface : texture->surfaces) hash.Add(surface.contentId);
    }
    // Constants count just while a shader is bound; without one, leftover values would make equal
    // draws look different.
    if (m_vertexShader) {
        hash.AddAll(m_vertexShader->tokens);
        hash.Add(m_state.vertexConstants, sizeof m_state.vertexConstants);
        hash.Add(m_state.vertexIntConstants, sizeof m_state.vertexIntConstants);
        hash.Add(m_state.vertexBoolConstants, sizeof m_state.vertexBoolConstants);
    }
    if (m_pixelShader) {
        hash.AddAll(m_pixelShader->tokens);
        hash.Add(m_state.pixelConstants, sizeof m_state.pixelConstants);
    }
    hash.Add(m_fvf);
    if (m_declaration) hash.AddAll(m_declaration->elements);
    if (draw.userVertices) {
        hash.Add(draw.userVertices, usize{draw.elementCount} * m_stride);
        return hash.Value();
    }
    // vertexEnd counts from first. With baseVertex 100, vertexEnd 24 and a stride of 32, the hash
    // takes 768 bytes, starting 3200 after the stream offset.
    const u32 first = draw.indexed ? static_cast<u32>(draw.baseVertex) : draw.firstElement;
    hash.Add(m_vertices->data.data() + m_streamOffset + usize{first} * m_stride,
             usize{draw.vertexEnd} * m_stride);
    // Indices are 16 bits wide: firstElement 6 and elementCount 3 cover bytes 12 to 17.
    if (draw.indexed)
        hash.Add(m_indices->data.data() + usize{draw.firstElement} * sizeof(u16),
                 draw.elementCount * sizeof(u16));
    return hash.Value();
}

HRESULT Recorder::DoDraw(const DeviceDraw & draw) {
    // Runs before hashing, so the hash passed is 0, and while the draw's objects are still bound,
    // which lets the callback use DeviceRecordGetBound. The arguments come from DeviceDraw, in a
    // different order from those of a recorded DrawIndexedPrimitive.
    if (s_record.onDraw) {
        const DeviceCall call = {
            draw.indexed ? "DrawIndexedPrimitive" : "DrawPrimitive",
            {draw.type, draw.firstElement, draw.baseVertex, draw.vertexEnd, draw.primitiveCount},
            D3D_OK,
            0};
        s_record.onDraw(call);
    }
    // Without hashes contentId stays as it is too, so draws no longer show in the hash of Present.
    if (!s_record.keepHashes) return D3D_OK;
    m_callHash = HashState(draw);
    // The new contentId depends on the old one and on this draw, so it stands for the whole
    // sequence of draws, their order included.
    Hasher target(m_target->contentId);
    target.Add(m_callHash);
    m_target->contentId = target.Value();
    return D3D_OK;
}

// The lower half of the target's contentId is the clear colour, so that DoRead returns it.
HRESULT Recorder::DoClear(u32 flags, u32 argb, f32, u32) {
    m_callHash = u64{flags} << 32 | argb;
    // The earlier draws are forgotten, whatever the viewport. Clearing depth or stencil alone
    // leaves the number as it is.
    if (flags & D3DCLEAR_TARGET) m_target->contentId = argb;
    return D3D_OK;
}

// Fills the whole surface with one value, the lower 32 bits of contentId. Right after a clear that
// is the colour; after a draw it is part of a hash, which can tell pictures apart but is no
// colour.
HRESULT Recorder::DoRead(DeviceSurface & from, DeviceSurface & to) {
    DevicePixels & memory = to.texture ? to.texture->memory : to.memory;
    const u32 pixel = static_cast<u32>(from.contentId);
    u8 * row = memory.Level(0, to.level);
    const u32 bytes = to.format->blockBytes;
    for (u32 y = 0; y < to.height; ++y, row += memory.Pitch(to.level)) {
        // Copies the low bytes of pixel, so a format may have four bytes at most. With two,
        // 0xFF112233 is written as 0x2233.
        for (u32 x = 0; x < to.width; ++x) std::memcpy(row + usize{x} * bytes, &pixel, bytes);
    }
    return D3D_OK;
}

DeviceRecordBound Recorder::Bound() const {
    DeviceRecordBound bound = {};
    for (u32 i = 0; i < DEVICE_SAMPLERS; ++i) {
        DeviceTexture * texture = m_textures[i].Get();
        if (!texture) continue;
        // The interface pointer has to come from the concrete class, and the number of faces tells
        // which of the two it is.
        if (texture->faces == 1) {
            bound.textures[i] = static_cast<DeviceTexture2D *>(texture);
        } else {
            bound.textures[i] = static_cast<DeviceTextureCube *>(texture);
        }
    }
    bound.vertices = m_vertices.Get();
    bound.offset = m_streamOffset;
    bound.stride = m_stride;
    bound.indices = m_indices.Get();
    bound.declaration = m_declaration.Get();
    bound.fvf = m_fvf;
    bound.vertexShader = m_vertexShader.Get();
    bound.pixelShader = m_pixelShader.Get();
    bound.target = m_target.Get();
    bound.depth = m_depth.Get();
    return bound;
}

class RecorderDirect3D final : public IDirect3D9 {
public:
    // There is no reference count: the first Release deletes the object, so it must have one
    // owner.
    u32 Release() override {
        delete this;
        return 0;
    }
    u32 GetAdapterCount() override { return 1; }
    HRESULT GetAdapterIdentifier(u32 adapter, D3DADAPTER_IDENTIFIER9 * identifier) override {
        *identifier = s_record.adapter.identifier;
        return adapter ? D3DERR_INVALIDCALL : D3D_OK;
    }
    u32 GetAdapterModeCount(u32, D3DFORMAT format) override {
        return format == D3DFMT_X8R8G8B8 ? static_cast<u32>(s_record.adapter.modes.size()) : 0;
    }
    HRESULT EnumAdapterModes(u32 adapter, D3DFORMAT format, u32 index, D3DDISPLAYMODE * mode) override {
        if (index >= GetAdapterModeCount(adapter, format)) return D3DERR_INVALIDCALL;
        *mode = s_record.adapter.modes[index];
        return D3D_OK;
    }
    HRESULT GetAdapterDisplayMode(u32, D3DDISPLAYMODE * mode) override {
        *mode = s_record.adapter.desktop;
        return s_record.isLost ? D3DERR_DEVICELOST : D3D_OK;
    }
    HRESULT GetDeviceCaps(u32, u32 deviceType, D3DCAPS9 * caps) override {
        *caps = s_record.adapter.caps;
        return deviceType == D3DDEVTYPE_HAL ? D3D_OK : D3DERR_NOTAVAILABLE;
    }
    HRESULT CheckDeviceFormat(u32, u32, D3DFORMAT, u32 usage, u32, D3DFORMAT format) override {
        const DeviceFormat * known = DeviceFormatGet(format);
        const u32 use = usage & D3DUSAGE_RENDERTARGET ? DEVICE_USE_TARGET : DEVICE_USE_TEXTURE;
        return known && Recorder::RecorderSupportsFormat(*known, use) ? D3D_OK : D3DERR_NOTAVAILABLE;
    }
    HRESULT CheckDepthStencilMatch(u32, u32, D3DFORMAT, D3DFORMAT, D3DFORMAT depth) override {
        return depth == D3DFMT_D24S8 || depth == D3DFMT_D16 ? D3D_OK : D3DERR_NOTAVAILABLE;
    }
    // With qualityLevels at 0 in the adapter the nonmaskable type is not available; other types
    // have one level.
    HRESULT CheckDeviceMultiSampleType(u32, u32, D3DFORMAT, bool, u32 type, u32 * qualityLevels) override {
        const u32 levels = type == D3DMULTISAMPLE_NONMASKABLE ? s_record.adapter.qualityLevels : 1;
        if (qualityLevels) *qualityLevels = levels;
        return levels ? D3D_OK : D3DERR_NOTAVAILABLE;
    }
    HRESULT CreateDevice(u32 adapter, u32 deviceType, HWindow, u32 behaviour,
                         D3DPRESENT_PARAMETERS * parameters, IDirect3DDevice9 ** device) override {
        *device = nullptr;
        // Wrong arguments are refused before the count goes up, so they do not use up the call
        // that is to fail.
        if (adapter || deviceType != D3DDEVTYPE_HAL) return D3DERR_INVALIDCALL;
        // Does by hand what Run does, as there is no device yet to run it on. The call is counted
        // but not added to calls.
        if (++s_record.count == s_record.failAt) {
            s_record.hasFailed = true;
            return s_record.failCode;
        }
        auto * recorder = new Recorder;
        const HRESULT result = recorder->Create(parameters);
        if (SUCCEEDED(result)) *device = recorder;
        return result;
    }
};

}  // namespace

// Replacing the whole record also drops the callback and the pointer to a device. An older device
// must be gone by then, as its DoDestroy would lower devices from 0.
void DeviceRecordStart() {
    s_record = {};
    s_record.adapter = AdapterDefault();
    Direct3DSetCreateProc([](u32 version) -> IDirect3D9 * {
        return version == D3D_SDK_VERSION ? new RecorderDirect3D : nullptr;
    });
}

void DeviceRecordStop() { Direct3DSetCreateProc(nullptr); }

// nth counts from the next call on: after 10 calls, 3 lets the 13th fail. 0 calls off a failure
// that has not come yet.
void DeviceRecordFail(u32 nth, HRESULT code) {
    s_record.failAt = nth ? s_record.count + nth : 0;
    s_record.failCode = code;
    s_record.hasFailed = false;
}

bool DeviceRecordFailed() { return s_record.hasFailed; }
u32 DeviceRecordCount() { return s_record.count; }
// Adds the devices alive to the objects of the latest one, so a test can expect 0 once the program
// has released everything.
u32 DeviceRecordObjects() {
    return s_record.devices + (s_record.device ? s_record.device->CountObjects() : 0);
}

void DeviceRecordKeep(bool calls, bool hashes) {
    s_record.keepCalls = calls;
    s_record.keepHashes = hashes;
}

// failAt goes with count, as the old target would hit some other call once counting starts anew.
// isLost, presents and the callback stay.
void DeviceRecordClear() {
    s_record.calls.clear();
    s_record.failAt = 0;
    s_record.count = 0;
}

const std::vector<DeviceCall> & DeviceRecordCalls() { return s_record.calls; }

void DeviceRecordOnDraw(std::function<void(const DeviceCall &)> proc) { s_record.onDraw = std::move(proc); }

DeviceRecordAdapter & DeviceRecordGetAdapter() { return s_record.adapter; }
// This and the next two functions that follow the pointer need a live device: it is null before
// CreateDevice and after the latest device is destroyed.
const DeviceState & DeviceRecordGetState() { return s_record.device->State(); }
DeviceRecordBound DeviceRecordGetBound() { return s_record.device->Bound(); }
const D3DPRESENT_PARAMETERS & DeviceRecordGetPresentation() { return s_record.device->Presentation(); }
u32 DeviceRecordPresents() { return s_record.presents; }

// The cast holds for buffers made by the Recorder. The bytes start at the buffer's beginning, so
// add the offset from DeviceRecordGetBound to reach the bound vertices.
const u8 * DeviceRecordBytes(IDirect3DVertexBuffer9 * buffer) {
    return static_cast<DeviceVertexBuffer *>(buffer)->data.data();
}
const u8 * DeviceRecordBytes(IDirect3DIndexBuffer9 * buffer) {
    return static_cast<DeviceIndexBuffer *>(buffer)->data.data();
}
