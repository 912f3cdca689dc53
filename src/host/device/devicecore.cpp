/*
 * Implements the part of a Direct3D 9 style device that doesn't depend on a backend: it checks
 * arguments, keeps bindings and state, and hands accepted work to hooks such as DoReset, DoCreate
 * and DoDraw. Setters store values in m_state or in reference holders and raise bits in m_changed,
 * which tell the backend what to refresh. Reset rebuilds the back buffers and default state, and
 * while m_needsReset is set, BeginScene and Present fail. Draws need an open scene, a render
 * target and a vertex layout. The device deletes itself only when its own references and the
 * objects created from it are both gone.
 */
#include "host/device/devicecore.h"
#include <algorithm>
#include <cstring>

// Bounds the search for the end marker in CreateVertexDeclaration: 64 elements followed by the
// marker are accepted, a 65th element is not.
constexpr u32 MAX_DECLARATION_ELEMENTS = 64;
// 268,435,456 bytes. ValidateDraw also uses it to cap the primitive count, so that three elements
// per primitive, at most 805,306,368, still fit in a u32.
constexpr u32 MAX_BUFFER_BYTES = 1u << 28;
// Maximum vertex shader steps per draw call: less than a second, even with software rendering.
constexpr u64 MAX_DRAW_STEPS = 1u << 30;

DeviceCore::DeviceCore() {
    // Builds a linear ramp. Multiplying by 257 spreads 8 bits over the full 16-bit range: 0 stays
    // 0, 128 becomes 32896 and 255 becomes 65535.
    for (u32 i = 0; i < 256; ++i)
        m_gamma.red[i] = m_gamma.green[i] = m_gamma.blue[i] = static_cast<u16>(i * 257);
}

// Device.

u32 DeviceCore::Release() {
    // An extra release at zero returns 0 instead of wrapping the count around.
    if (!VERIFY(m_referenceCount)) return 0;
    // The result is kept in a local because Shutdown may delete this object before the return.
    const u32 remainingReferences = --m_referenceCount;
    if (!remainingReferences) Shutdown();
    return remainingReferences;
}

// Drops what the device itself holds, then deletes the device unless objects created from it still
// exist. In that case it lives on until DestroyIfUnused is called with none left.
void DeviceCore::Shutdown() {
    m_referenceCount = 0;
    // Makes DestroyIfUnused return early, so a call that arrives while the references below are
    // being dropped can't delete the device halfway through.
    m_isDestroying = true;
    Unbind();
    m_backBuffer.Set(nullptr);
    m_backDepth.Set(nullptr);
    m_isDestroying = false;
    DestroyIfUnused();
}

void DeviceCore::DestroyIfUnused() {
    if (m_referenceCount || m_isDestroying || CountObjects()) return;
    // Set again so that a nested call during DoDestroy returns at the check above instead of
    // deleting twice.
    m_isDestroying = true;
    DoDestroy();
    // Must stay the last statement, since no member may be touched after it.
    delete this;
}

// Clears bindings without raising change bits or touching the back buffers. Reset makes up for
// this by marking everything as changed afterwards.
void DeviceCore::Unbind() {
    m_target.Set(nullptr);
    m_depth.Set(nullptr);
    for (auto & texture : m_textures) texture.Set(nullptr);
    m_vertices.Set(nullptr);
    m_indices.Set(nullptr);
    m_declaration.Set(nullptr);
    m_vertexShader.Set(nullptr);
    m_pixelShader.Set(nullptr);
    m_fvf = 0;
    m_stride = 0;
    m_streamOffset = 0;
}

HRESULT DeviceCore::Reset(D3DPRESENT_PARAMETERS * parameters) {
    // Refused before anything is modified, so the device stays as usable as it was.
    if (CountReferencedDefaultPool() || m_inScene) return D3DERR_INVALIDCALL;
    const D3DPRESENT_PARAMETERS & requested = *parameters;
    // A back buffer format of zero falls back to X8R8G8B8.
    const DeviceFormat * color =
        DeviceFormatGet(requested.BackBufferFormat ? requested.BackBufferFormat : D3DFMT_X8R8G8B8);
    // May be null. That matters only when an automatic depth buffer is requested, which the check
    // below takes into account.
    const DeviceFormat * depth = DeviceFormatGet(requested.AutoDepthStencilFormat);
    // A width or height of zero passes here, but CreateSurface rejects zero. Such a reset succeeds
    // only if m_presentation holds a real size once DoReset is done.
    const bool isValid =
        color && SupportsFormat(*color, DEVICE_USE_TARGET) &&
        (!requested.EnableAutoDepthStencil || (depth && SupportsFormat(*depth, DEVICE_USE_DEPTH))) &&
        requested.BackBufferWidth <= DEVICE_MAX_TEXTURE_SIZE &&
        requested.BackBufferHeight <= DEVICE_MAX_TEXTURE_SIZE &&
        SupportsMultisampling(requested.MultiSampleType, requested.MultiSampleQuality);
    // Set before the result of the check is used, so any failure from here on leaves the device
    // waiting for a successful Reset.
    m_needsReset = true;
    if (!isValid) return D3DERR_INVALIDCALL;
    // Both the bindings and the back buffer holders must let go, as the default target is held by
    // m_target and m_backBuffer at once.
    Unbind();
    m_backBuffer.Set(nullptr);
    m_backDepth.Set(nullptr);
    m_presentation = requested;
    // Stores the resolved format, so a request with format zero gets the real one back when
    // m_presentation is copied to the caller. That copy happens only on success.
    m_presentation.BackBufferFormat = color->format;
    m_presentation.BackBufferCount = 1;
    if (const HRESULT result = DoReset(); FAILED(result)) return result;
    if (const HRESULT result = CreateBackBuffer(); FAILED(result)) return result;
    DeviceStateReset(&m_state, m_presentation.EnableAutoDepthStencil);
    // Unbind and DeviceStateReset bypass the setters, so every change bit is raised here by hand.
    m_changed = DEVICE_CHANGED_ALL;
    // The target has to be bound before ResetViewport, which reads its size.
    m_target.Set(m_backBuffer.Get());
    m_depth.Set(m_backDepth.Get());
    ResetViewport();
    m_needsReset = false;
    *parameters = m_presentation;
    return D3D_OK;
}

// Creates the color surface and, if requested, a depth surface with the same size and
// multisampling. If the depth surface fails, the color surface stays in m_backBuffer until the
// next Reset or Shutdown drops it.
HRESULT DeviceCore::CreateBackBuffer() {
    const D3DPRESENT_PARAMETERS & params = m_presentation;
    DeviceSurface * surface = nullptr;
    HRESULT result =
        CreateSurface(params.BackBufferWidth, params.BackBufferHeight, params.BackBufferFormat,
                      params.MultiSampleType, params.MultiSampleQuality, &surface, D3DUSAGE_RENDERTARGET);
    if (FAILED(result)) return result;
    // Set comes before Release, so m_backBuffer already holds the surface when the reference from
    // its creation is given up.
    m_backBuffer.Set(surface);
    surface->Release();
    if (!params.EnableAutoDepthStencil) return D3D_OK;
    result = CreateSurface(params.BackBufferWidth, params.BackBufferHeight, params.AutoDepthStencilFormat,
                           params.MultiSampleType, params.MultiSampleQuality, &surface);
    if (FAILED(result)) return result;
    m_backDepth.Set(surface);
    surface->Release();
    return D3D_OK;
}

HRESULT DeviceCore::Present() {
    if (m_needsReset) return D3DERR_DEVICELOST;
    if (m_inScene) return D3DERR_INVALIDCALL;
    const HRESULT result = DoPresent();
    // Only a lost device demands a Reset. Other failures are passed on and leave the device usable
    // for the next frame.
    m_needsReset = result == D3DERR_DEVICELOST;
    return result;
}

HRESULT DeviceCore::GetDisplayMode(D3DDISPLAYMODE * mode) {
    *mode = m_displayMode;
    return D3D_OK;
}

// Frame.

HRESULT DeviceCore::BeginScene() {
    // Scenes don't nest: a second BeginScene without an EndScene fails.
    if (m_inScene || m_needsReset) return D3DERR_INVALIDCALL;
    m_inScene = true;
    return D3D_OK;
}

HRESULT DeviceCore::EndScene() {
    if (!m_inScene) return D3DERR_INVALIDCALL;
    m_inScene = false;
    return D3D_OK;
}

HRESULT DeviceCore::Clear(u32 flags, u32 argb, f32 depth, u32 stencil) {
    // Depth and stencil share one surface, so either flag requires m_depth. This also means the
    // format check below can't meet a null m_depth.
    const u32 depthFlags = flags & (D3DCLEAR_ZBUFFER | D3DCLEAR_STENCIL);
    if (!m_target || (depthFlags && !m_depth)) return D3DERR_INVALIDCALL;
    if ((flags & D3DCLEAR_STENCIL) && m_depth->format->format != D3DFMT_D24S8) return D3DERR_INVALIDCALL;
    // An empty viewport covers no pixels, so the clear succeeds without reaching the backend.
    if (!m_state.viewport.Width || !m_state.viewport.Height) return D3D_OK;
    return DoClear(flags, argb, depth, stencil);
}

HRESULT DeviceCore::SetViewport(const D3DVIEWPORT9 * viewport) {
    if (!m_target) return D3DERR_INVALIDCALL;
    // The sums are made in 64 bits because they could wrap in 32: X = 4294967295 with Width = 2
    // would give 1 and pass. A viewport that ends exactly on the target's edge is accepted.
    const u64 right = u64{viewport->X} + viewport->Width;
    const u64 bottom = u64{viewport->Y} + viewport->Height;
    if (right > m_target->width || bottom > m_target->height) return D3DERR_INVALIDCALL;
    m_state.viewport = *viewport;
    m_changed |= DEVICE_CHANGED_VIEWPORT;
    return D3D_OK;
}

// Covers the whole target with the depth range 0 to 1. It needs a bound m_target, and it also
// raises the target bit, which SetRenderTarget relies on.
void DeviceCore::ResetViewport() {
    m_state.viewport = {0, 0, m_target->width, m_target->height, 0.0f, 1.0f};
    m_changed |= DEVICE_CHANGED_VIEWPORT | DEVICE_CHANGED_TARGET;
}

// Surfaces.

static HRESULT ReturnSurface(DeviceSurface * source, IDirect3DSurface9 ** surface) {
    *surface = source;
    // The output is already written at this point, so with no surface bound the caller gets null
    // together with the error.
    if (!source) return D3DERR_INVALIDCALL;
    // The reference is taken on the container, which for a texture level is the owner that must
    // stay alive along with the surface.
    source->container->AddReference();
    return D3D_OK;
}

HRESULT DeviceCore::GetBackBuffer(IDirect3DSurface9 ** surface) {
    return ReturnSurface(m_backBuffer.Get(), surface);
}

HRESULT DeviceCore::GetDepthStencilSurface(IDirect3DSurface9 ** surface) {
    return ReturnSurface(m_depth.Get(), surface);
}

HRESULT DeviceCore::SetRenderTarget(IDirect3DSurface9 * surface) {
    DeviceSurface * target = static_cast<DeviceSurface *>(surface);
    // Unlike the depth surface, the render target can't be unbound with null.
    if (!target || !(target->usage & D3DUSAGE_RENDERTARGET)) return D3DERR_INVALIDCALL;
    m_target.Set(target);
    // Runs even when the same surface is set again, so a custom viewport has to be set after the
    // target.
    ResetViewport();
    return D3D_OK;
}

HRESULT DeviceCore::SetDepthStencilSurface(IDirect3DSurface9 * surface) {
    DeviceSurface * depth = static_cast<DeviceSurface *>(surface);
    // Null is valid and leaves the device without a depth buffer. Clear then refuses depth and
    // stencil flags.
    if (depth && !(depth->format->useFlags & DEVICE_USE_DEPTH)) return D3DERR_INVALIDCALL;
    if (m_depth.Set(depth)) m_changed |= DEVICE_CHANGED_TARGET;
    return D3D_OK;
}

HRESULT DeviceCore::CreateSurface(u32 width, u32 height, D3DFORMAT format, u32 multiSample, u32 quality,
                                  DeviceSurface ** surface, u32 usage) {
    *surface = nullptr;
    const DeviceFormat * formatInfo = DeviceFormatGet(format);
    // The usage alone picks the role: with the render target bit the format must work as a color
    // target, without it as a depth buffer.
    const u32 requiredUse = usage & D3DUSAGE_RENDERTARGET ? DEVICE_USE_TARGET : DEVICE_USE_DEPTH;
    const bool isValid = formatInfo && SupportsFormat(*formatInfo, requiredUse) && width && height &&
                         width <= DEVICE_MAX_TEXTURE_SIZE && height <= DEVICE_MAX_TEXTURE_SIZE &&
                         SupportsMultisampling(multiSample, quality);
    if (!isValid) return D3DERR_INVALIDCALL;
    auto * standalone = new DeviceStandaloneSurface(this, DeviceObjectKind::Target, D3DPOOL_DEFAULT);
    standalone->surface.format = formatInfo;
    standalone->surface.usage = usage;
    standalone->surface.width = width;
    standalone->surface.height = height;
    standalone->surface.multiSample = multiSample;
    standalone->surface.quality = quality;
    // If the backend fails, dropping the creation reference disposes of the new object, and the
    // caller's pointer keeps the null written at the top.
    if (const HRESULT result = DoCreate(standalone->surface); FAILED(result)) {
        standalone->RemoveReference();
        return result;
    }
    *surface = &standalone->surface;
    return D3D_OK;
}

HRESULT DeviceCore::CreateDepthStencilSurface(u32 width, u32 height, D3DFORMAT format, u32 multiSample,
                                              u32 quality, IDirect3DSurface9 ** surface) {
    DeviceSurface * created;
    // CreateSurface clears its output first, so created is null on failure and can be handed on
    // without looking at the result.
    const HRESULT result = CreateSurface(width, height, format, multiSample, quality, &created);
    *surface = created;
    return result;
}

HRESULT DeviceCore::CreateRenderTarget(u32 width, u32 height, D3DFORMAT format, u32 multiSample, u32 quality,
                                       IDirect3DSurface9 ** surface) {
    DeviceSurface * created;
    const HRESULT result =
        CreateSurface(width, height, format, multiSample, quality, &created, D3DUSAGE_RENDERTARGET);
    *surface = created;
    return result;
}

HRESULT DeviceCore::CreateOffscreenPlainSurface(u32 width, u32 height, D3DFORMAT format, D3DPOOL pool,
                                                IDirect3DSurface9 ** surface) {
    *surface = nullptr;
    const DeviceFormat * formatInfo = DeviceFormatGet(format);
    // Plain surfaces exist only in system memory. Their storage is allocated below with one level
    // and one face, and DoCreate isn't involved.
    const bool isValid = formatInfo && (formatInfo->useFlags & DEVICE_USE_PLAIN) &&
                         pool == D3DPOOL_SYSTEMMEM && width && height && width <= DEVICE_MAX_TEXTURE_SIZE &&
                         height <= DEVICE_MAX_TEXTURE_SIZE;
    if (!isValid) return D3DERR_INVALIDCALL;
    auto * standalone = new DeviceStandaloneSurface(this, DeviceObjectKind::Plain, pool);
    standalone->surface.format = formatInfo;
    standalone->surface.width = width;
    standalone->surface.height = height;
    constexpr u32 LEVELS = 1, FACES = 1;
    standalone->surface.memory.Create(*formatInfo, width, height, LEVELS, FACES);
    *surface = &standalone->surface;
    return D3D_OK;
}

HRESULT DeviceCore::StretchRect(IDirect3DSurface9 * from, IDirect3DSurface9 * to) {
    auto * source = static_cast<DeviceSurface *>(from);
    auto * target = static_cast<DeviceSurface *>(to);
    // The source may be multisampled but the target may not, so samples can be resolved by this
    // copy but not produced by it.
    const bool isValid = source && target && source != target && (source->usage & D3DUSAGE_RENDERTARGET) &&
                         (target->usage & D3DUSAGE_RENDERTARGET) && !target->multiSample;
    if (!isValid) return D3DERR_INVALIDCALL;
    return DoCopy(*source, *target);
}

HRESULT DeviceCore::GetRenderTargetData(IDirect3DSurface9 * from, IDirect3DSurface9 * to) {
    auto * source = static_cast<DeviceSurface *>(from);
    auto * target = static_cast<DeviceSurface *>(to);
    if (!source || !target) return D3DERR_INVALIDCALL;
    // A surface that belongs to a texture has its bytes in the texture's memory, while a
    // standalone one has its own.
    const bool isInMemory = target->texture ? target->texture->memory.Exists() : target->memory.Exists();
    // The read neither scales, converts nor resolves, so size and format must match and the source
    // must have no multisampling.
    const bool isValid = (source->usage & D3DUSAGE_RENDERTARGET) && !source->multiSample && isInMemory &&
                         target->container->pool == D3DPOOL_SYSTEMMEM && source->format == target->format &&
                         source->width == target->width && source->height == target->height;
    if (!isValid) return D3DERR_INVALIDCALL;
    return DoRead(*source, *target);
}

// Resources.

HRESULT DeviceCore::ValidateTexture(u32 width, u32 height, u32 * levels, u32 usage, D3DFORMAT format,
                                    D3DPOOL pool) {
    const DeviceFormat * formatInfo = DeviceFormatGet(format);
    const bool isTarget = usage & D3DUSAGE_RENDERTARGET;
    const u32 requiredUse = isTarget ? DEVICE_USE_TARGET : DEVICE_USE_TEXTURE;
    // The pool comparison relies on the enum order default, managed, system memory, and so rejects
    // the scratch pool that follows.
    if (!width || !height || width > DEVICE_MAX_TEXTURE_SIZE || height > DEVICE_MAX_TEXTURE_SIZE ||
        pool > D3DPOOL_SYSTEMMEM) {
        return D3DERR_INVALIDCALL;
    }
    const u32 maxLevels = DeviceLevelCount(width, height);
    // Zero asks for the full mip chain. The count is written back because CreateTextureObject
    // builds the texture from it.
    if (!*levels) *levels = maxLevels;
    if (*levels > maxLevels || (isTarget && pool != D3DPOOL_DEFAULT)) return D3DERR_INVALIDCALL;
    return formatInfo && SupportsFormat(*formatInfo, requiredUse) ? D3D_OK : D3DERR_INVALIDCALL;
}

// Shared by 2D textures, with one face, and cube textures. The caller receives either a finished
// texture or null with an error.
template <class Texture, class Interface>
HRESULT DeviceCore::CreateTextureObject(u32 width, u32 height, u32 levels, u32 faces, u32 usage,
                                        D3DFORMAT format, D3DPOOL pool, Interface ** texture) {
    *texture = nullptr;
    HRESULT result = ValidateTexture(width, height, &levels, usage, format, pool);
    if (FAILED(result)) return result;
    // The format lookup can be dereferenced because ValidateTexture has already rejected unknown
    // formats.
    auto * created = new Texture(this, pool, *DeviceFormatGet(format), width, height, levels, faces, usage);
    // System memory textures skip the backend. The result then still holds the success from
    // validation, and the check below lets them through.
    if (pool != D3DPOOL_SYSTEMMEM) result = DoCreate(*created);
    if (FAILED(result)) {
        created->RemoveReference();
        return result;
    }
    *texture = created;
    return D3D_OK;
}

HRESULT DeviceCore::CreateTexture(u32 width, u32 height, u32 levels, u32 usage, D3DFORMAT format,
                                  D3DPOOL pool, IDirect3DTexture9 ** texture) {
    return CreateTextureObject<DeviceTexture2D>(width, height, levels, 1, usage, format, pool, texture);
}

HRESULT DeviceCore::CreateCubeTexture(u32 edge, u32 levels, u32 usage, D3DFORMAT format, D3DPOOL pool,
                                      IDirect3DCubeTexture9 ** texture) {
    *texture = nullptr;
    if (usage & D3DUSAGE_RENDERTARGET) return D3DERR_INVALIDCALL;
    return CreateTextureObject<DeviceTextureCube>(edge, edge, levels, DEVICE_CUBE_FACES, usage, format, pool,
                                                  texture);
}

HRESULT DeviceCore::CreateVertexBuffer(u32 bytes, u32 usage, D3DPOOL pool, IDirect3DVertexBuffer9 ** buffer) {
    *buffer = nullptr;
    if (!bytes || bytes > MAX_BUFFER_BYTES || pool > D3DPOOL_SYSTEMMEM) return D3DERR_INVALIDCALL;
    *buffer = new DeviceVertexBuffer(this, pool, bytes, usage);
    return D3D_OK;
}

HRESULT DeviceCore::CreateIndexBuffer(u32 bytes, u32 usage, D3DFORMAT format, D3DPOOL pool,
                                      IDirect3DIndexBuffer9 ** buffer) {
    *buffer = nullptr;
    // DrawIndexedPrimitive computes byte ranges with two bytes per index, so 16-bit indices are
    // the only format accepted.
    const bool isValid =
        bytes && bytes <= MAX_BUFFER_BYTES && format == D3DFMT_INDEX16 && pool <= D3DPOOL_SYSTEMMEM;
    if (!isValid) return D3DERR_INVALIDCALL;
    *buffer = new DeviceIndexBuffer(this, pool, bytes, usage);
    return D3D_OK;
}

HRESULT DeviceCore::CreateVertexDeclaration(const D3DVERTEXELEMENT9 * elements,
                                            IDirect3DVertexDeclaration9 ** declaration) {
    *declaration = nullptr;
    u32 count = 0;
    for (; elements[count].Stream != D3DDECL_END.Stream; ++count) {
        const D3DVERTEXELEMENT9 & element = elements[count];
        // Testing the count here stops the walk through an array without an end marker. Only
        // stream 0 is supported, and only the types up to D3DCOLOR, meaning one to four floats or
        // a packed color.
        const bool isValid =
            count < MAX_DECLARATION_ELEMENTS && !element.Stream && element.Type <= D3DDECLTYPE_D3DCOLOR;
        if (!isValid) return D3DERR_INVALIDCALL;
    }
    auto * created = new DeviceDeclaration(this);
    // The extra one copies the end marker too, so three elements are stored as four entries.
    created->elements.assign(elements, elements + count + 1);
    *declaration = created;
    return D3D_OK;
}

HRESULT DeviceCore::CreateVertexShader(const u32 * tokens, u32 tokenCount, IDirect3DVertexShader9 ** shader) {
    return CreateShader<DeviceVertexShader>(tokens, tokenCount, false, shader);
}

HRESULT DeviceCore::CreatePixelShader(const u32 * tokens, u32 tokenCount, IDirect3DPixelShader9 ** shader) {
    return CreateShader<DevicePixelShader>(tokens, tokenCount, true, shader);
}

template <class Program, class Interface>
HRESULT DeviceCore::CreateShader(const u32 * tokens, u32 tokenCount, bool isPixel, Interface ** shader) {
    *shader = nullptr;
    ShaderProgram code;
    // Besides decoding, the tokens must be of the kind asked for: pixel shader code passed to
    // CreateVertexShader is refused.
    if (!ShaderDecode(tokens, tokenCount, &code) || code.isPixelShader != isPixel) return D3DERR_INVALIDCALL;
    auto * created = new Program(this, tokens, std::move(code));
    // The backend judges the finished object, so a refused shader has to be disposed of through
    // its reference.
    if (!SupportsShader(*created)) {
        created->RemoveReference();
        return D3DERR_INVALIDCALL;
    }
    *shader = created;
    return D3D_OK;
}

// State.

HRESULT DeviceCore::SetRenderState(u32 state, u32 value) {
    if (state >= D3DRS_COUNT) return D3DERR_INVALIDCALL;
    // Setting a value that is already stored raises no change bit, which spares the backend
    // needless updates. Sampler and stage states work the same way.
    if (m_state.renderStates[state] == value) return D3D_OK;
    m_state.renderStates[state] = value;
    m_changed |= DEVICE_CHANGED_RENDER;
    return D3D_OK;
}

HRESULT DeviceCore::SetSamplerState(u32 sampler, u32 state, u32 value) {
    if (sampler >= DEVICE_SAMPLERS || state >= D3DSAMP_COUNT) return D3DERR_INVALIDCALL;
    if (m_state.samplerStates[sampler][state] == value) return D3D_OK;
    m_state.samplerStates[sampler][state] = value;
    m_changed |= DEVICE_CHANGED_SAMPLERS;
    return D3D_OK;
}

HRESULT DeviceCore::SetTextureStageState(u32 stage, u32 state, u32 value) {
    if (stage >= DEVICE_STAGES || state >= D3DTSS_COUNT) return D3DERR_INVALIDCALL;
    if (m_state.stageStates[stage][state] == value) return D3D_OK;
    m_state.stageStates[stage][state] = value;
    m_changed |= DEVICE_CHANGED_STAGES;
    return D3D_OK;
}

HRESULT DeviceCore::SetTexture(u32 sampler, IDirect3DBaseTexture9 * texture) {
    if (sampler >= DEVICE_SAMPLERS) return D3DERR_INVALIDCALL;
    DeviceTexture * bound = ToDeviceTexture(texture);
    // System memory textures were not passed to DoCreate, so the backend has nothing to sample
    // from.
    if (bound && bound->pool == D3DPOOL_SYSTEMMEM) return D3DERR_INVALIDCALL;
    if (m_textures[sampler].Set(bound)) m_changed |= DEVICE_CHANGED_TEXTURES;
    return D3D_OK;
}

// Geometry.

HRESULT DeviceCore::SetFVF(u32 fvf) {
    m_fvf = fvf;
    // An FVF code and a declaration exclude each other, so each setter clears the other's value.
    // ValidateDraw needs one of the two.
    m_declaration.Set(nullptr);
    m_changed |= DEVICE_CHANGED_GEOMETRY;
    return D3D_OK;
}

HRESULT DeviceCore::SetVertexDeclaration(IDirect3DVertexDeclaration9 * declaration) {
    m_fvf = 0;
    if (m_declaration.Set(static_cast<DeviceDeclaration *>(declaration)))
        m_changed |= DEVICE_CHANGED_GEOMETRY;
    return D3D_OK;
}

HRESULT DeviceCore::SetStreamSource(IDirect3DVertexBuffer9 * buffer, u32 offset, u32 stride) {
    auto * bound = static_cast<DeviceVertexBuffer *>(buffer);
    // Set has to come first, because the || operator would skip the binding if an earlier
    // comparison were true. The old offset and stride are compared before they are overwritten.
    const bool hasChanged = m_vertices.Set(bound) || m_streamOffset != offset || m_stride != stride;
    m_streamOffset = offset;
    m_stride = stride;
    if (hasChanged) m_changed |= DEVICE_CHANGED_GEOMETRY;
    return D3D_OK;
}

HRESULT DeviceCore::SetIndices(IDirect3DIndexBuffer9 * buffer) {
    if (m_indices.Set(static_cast<DeviceIndexBuffer *>(buffer))) m_changed |= DEVICE_CHANGED_GEOMETRY;
    return D3D_OK;
}

// Checks what all draws share and converts primitives to elements, which are vertices or, for
// indexed draws, indices.
HRESULT DeviceCore::ValidateDraw(u32 type, u32 primitiveCount, u32 * elementCount) {
    if (!m_inScene || !m_target || (!m_fvf && !m_declaration)) return D3DERR_INVALIDCALL;
    if (!primitiveCount || primitiveCount > MAX_BUFFER_BYTES) return D3DERR_INVALIDCALL;
    // Ten primitives need 20 elements as a line list, 11 as a line strip and 30 as a triangle
    // list. Other types are refused.
    switch (type) {
    case D3DPT_LINELIST: *elementCount = primitiveCount * 2; break;
    case D3DPT_LINESTRIP: *elementCount = primitiveCount + 1; break;
    case D3DPT_TRIANGLELIST: *elementCount = primitiveCount * 3; break;
    default: return D3DERR_INVALIDCALL;
    }
    // Bounds shader steps times elements: 100 steps over 3,000,000 elements give 300,000,000,
    // below the limit of 1,073,741,824. Without a vertex shader the cost counts as zero.
    const u64 steps = m_vertexShader ? u64{m_vertexShader->code.steps} * *elementCount : 0;
    return steps <= MAX_DRAW_STEPS ? D3D_OK : D3DERR_INVALIDCALL;
}

HRESULT DeviceCore::DrawPrimitive(u32 type, u32 startVertex, u32 primitiveCount) {
    DeviceDraw draw = {.type = type, .primitiveCount = primitiveCount, .firstElement = startVertex};
    if (!m_vertices || FAILED(ValidateDraw(type, primitiveCount, &draw.elementCount)))
        return D3DERR_INVALIDCALL;
    // End of the bytes read: with stream offset 16, start vertex 4, two listed triangles and
    // stride 20, it is 16 + (4 + 6) * 20 = 216. A buffer of exactly 216 bytes passes.
    const u64 end = m_streamOffset + (u64{startVertex} + draw.elementCount) * m_stride;
    if (end > m_vertices->data.size()) return D3DERR_INVALIDCALL;
    // Counted from firstElement, so the example above gives 6 rather than 10.
    draw.vertexEnd = draw.elementCount;
    return DoDraw(draw);
}

HRESULT DeviceCore::DrawIndexedPrimitive(u32 type, i32 baseVertex, u32 minIndex, u32 vertexCount,
                                         u32 startIndex, u32 primitiveCount) {
    DeviceDraw draw = {.type = type,
                       .primitiveCount = primitiveCount,
                       .firstElement = startIndex,
                       .baseVertex = baseVertex,
                       .vertexEnd = minIndex + vertexCount,
                       .indexed = true};
    const bool isBound = m_vertices && m_indices;
    if (!isBound || FAILED(ValidateDraw(type, primitiveCount, &draw.elementCount))) return D3DERR_INVALIDCALL;
    // Two listed triangles from index 6 end at (6 + 6) * 2 = 24 bytes.
    const u64 indexEnd = (u64{startIndex} + draw.elementCount) * sizeof(u16);
    // With base vertex 100, minimum index 0, four vertices, stride 32 and no offset, the end is
    // 104 * 32 = 3328. A negative base becomes a huge number here, but the sign test in isInside
    // rejects it first.
    const u64 vertexEnd =
        m_streamOffset + (static_cast<u64>(i64{baseVertex}) + minIndex + vertexCount) * m_stride;
    const bool isInside =
        baseVertex >= 0 && indexEnd <= m_indices->data.size() && vertexEnd <= m_vertices->data.size();
    return isInside ? DoDraw(draw) : D3DERR_INVALIDCALL;
}

HRESULT DeviceCore::DrawPrimitiveUP(u32 type, u32 primitiveCount, const void * vertices, u32 stride) {
    DeviceDraw draw = {.type = type, .primitiveCount = primitiveCount, .userVertices = vertices};
    if (!vertices || FAILED(ValidateDraw(type, primitiveCount, &draw.elementCount)))
        return D3DERR_INVALIDCALL;
    draw.vertexEnd = draw.elementCount;
    constexpr u32 NO_OFFSET = 0, NO_STRIDE = 0;
    // The stride reaches the backend through m_stride, so the caller's value is set for this draw
    // while the vertices travel in draw.userVertices.
    SetStreamSource(nullptr, NO_OFFSET, stride);
    const HRESULT result = DoDraw(draw);
    // Runs whether or not the draw worked. The earlier vertex buffer isn't restored, so it must be
    // bound again before the next DrawPrimitive.
    SetStreamSource(nullptr, NO_OFFSET, NO_STRIDE);
    return result;
}

// Shaders.

HRESULT DeviceCore::SetVertexShader(IDirect3DVertexShader9 * shader) {
    if (m_vertexShader.Set(static_cast<DeviceVertexShader *>(shader))) m_changed |= DEVICE_CHANGED_SHADERS;
    return D3D_OK;
}

HRESULT DeviceCore::SetPixelShader(IDirect3DPixelShader9 * shader) {
    if (m_pixelShader.Set(static_cast<DevicePixelShader *>(shader))) m_changed |= DEVICE_CHANGED_SHADERS;
    return D3D_OK;
}

HRESULT DeviceCore::SetVertexShaderConstantF(u32 first, const f32 * values, u32 count) {
    // Subtracting instead of adding avoids wraparound for a huge count. If the limit were 256,
    // first = 250 would leave room for 6, so a count of 10 fails.
    if (first > DEVICE_VERTEX_CONSTANTS || count > DEVICE_VERTEX_CONSTANTS - first) return D3DERR_INVALIDCALL;
    // The count is in whole registers, not single floats, as the size is taken from one row of the
    // table.
    std::memcpy(m_state.vertexConstants[first], values, count * sizeof m_state.vertexConstants[0]);
    m_changed |= DEVICE_CHANGED_VERTEX_CONSTANTS;
    return D3D_OK;
}

HRESULT DeviceCore::SetVertexShaderConstantI(u32 first, const i32 * values, u32 count) {
    if (first > DEVICE_FLOW_CONSTANTS || count > DEVICE_FLOW_CONSTANTS - first) return D3DERR_INVALIDCALL;
    std::memcpy(m_state.vertexIntConstants[first], values, count * sizeof m_state.vertexIntConstants[0]);
    // Integer and boolean constants share this bit with the float ones, so a change to any of them
    // marks the whole vertex set.
    m_changed |= DEVICE_CHANGED_VERTEX_CONSTANTS;
    return D3D_OK;
}

HRESULT DeviceCore::SetVertexShaderConstantB(u32 first, const i32 * values, u32 count) {
    if (first > DEVICE_FLOW_CONSTANTS || count > DEVICE_FLOW_CONSTANTS - first) return D3DERR_INVALIDCALL;
    std::memcpy(m_state.vertexBoolConstants + first, values, count * sizeof m_state.vertexBoolConstants[0]);
    m_changed |= DEVICE_CHANGED_VERTEX_CONSTANTS;
    return D3D_OK;
}

HRESULT DeviceCore::SetPixelShaderConstantF(u32 first, const f32 * values, u32 count) {
    if (first > DEVICE_PIXEL_CONSTANTS || count > DEVICE_PIXEL_CONSTANTS - first) return D3DERR_INVALIDCALL;
    std::memcpy(m_state.pixelConstants[first], values, count * sizeof m_state.pixelConstants[0]);
    // Pixel constants have their own limit and bit, so updating them doesn't mark the vertex
    // constants. The bit is raised without comparing values.
    m_changed |= DEVICE_CHANGED_PIXEL_CONSTANTS;
    return D3D_OK;
}
