// deviceobjects.h - objects of a device: textures, surfaces, buffers, declarations, shaders.
//
// Both implementations use these classes. They store the data that the CPU can access: pixels of managed textures,
// bytes of buffers, tokens of shaders, and which parts have changed since the device last read them. The
// implementation stores its own handles in `native`.
//
// Callers hold references, and return them by Release. Objects that are bound to the device stay alive without a
// reference, and do not make Reset fail.
#pragma once
#include "host/device/deviceformat.h"
#include "host/device/shader.h"
#include <utility>
#include <vector>

class DeviceObject;

class DeviceOwner {  // the interface of the device to its objects
public:
    u32 CountObjects() const { return static_cast<u32>(m_objects.size()); }
    // Objects of the default pool that callers still reference. Reset fails while there are any.
    u32 CountReferencedDefaultPool() const { return m_referencedDefaultPool; }
    void ChangeDefaultPoolObjectCount(i32 change) { m_referencedDefaultPool += static_cast<u32>(change); }
    u64 Add(DeviceObject & object);  // returns its unique id
    u32 TextureRevision() const { return m_textureRevision; }
    void OnTextureChanged() { ++m_textureRevision; }
    void Remove(DeviceObject & object);

    // Called at the start of object functions that can fail, so that the recording device can make them fail.
    virtual HRESULT OnObjectCall(const char * name) { return D3D_OK; }

protected:
    ~DeviceOwner() = default;
    virtual void FreeNative(DeviceObject & object) = 0;
    virtual void DestroyIfUnused() = 0;  // destroys the device after its last object

    std::vector<DeviceObject *> m_objects;  // all existing objects, in any order

private:
    u64 m_lastUniqueId = 0;
    u32 m_textureRevision = 0;        // changes with any texture, so bound textures may have changed
    u32 m_referencedDefaultPool = 0;  // objects of the default pool that callers still hold: Reset fails
};

enum class DeviceObjectKind : u8 {
    Texture,
    Target,
    Plain,
    Buffer,
    Declaration,
    Program,
    Query
};

class DeviceObject {
public:
    DeviceObject(DeviceOwner * owner, DeviceObjectKind objectKind, D3DPOOL objectPool);
    DeviceObject(const DeviceObject &) = delete;
    DeviceObject & operator=(const DeviceObject &) = delete;
    virtual ~DeviceObject() = default;

    void AddReference();
    u32 RemoveReference();  // releases a reference
    void AddBinding() { ++m_bindingCount; }
    void RemoveBinding();

    u32 ownerIndex = 0;  // index in the device's list of objects
    const u64 uniqueId;  // unique within the device, and never reused
    const DeviceObjectKind kind;
    const D3DPOOL pool;
    u32 native[2] = {};

    HRESULT CheckCall(const char * name) { return m_owner->OnObjectCall(name); }
    void OnTextureChanged() { m_owner->OnTextureChanged(); }

private:
    void DestroyIfUnused();

    DeviceOwner * m_owner;
    u32 m_referenceCount = 1;
    u32 m_bindingCount = 0;
};

// An object bound to the device.
template <class Object>
class DeviceBinding {
public:
    DeviceBinding() = default;
    DeviceBinding(const DeviceBinding &) = delete;
    DeviceBinding & operator=(const DeviceBinding &) = delete;
    ~DeviceBinding() { Set(nullptr); }
    bool Set(Object * object) {  // false: it was already bound
        if (object == m_object) return false;
        if (object) object->AddBinding();
        Object * previous = m_object;
        m_object = object;
        if (previous) previous->RemoveBinding();
        return true;
    }
    Object * Get() const { return m_object; }
    Object * operator->() const { return m_object; }
    explicit operator bool() const { return m_object != nullptr; }

private:
    Object * m_object = nullptr;
};

// A surface is a level of a texture, or part of a DeviceStandaloneSurface, which owns it.
class DeviceTexture;

constexpr u32 DEVICE_MIXED_STENCIL = ~0u;
constexpr u32 DEVICE_CUBE_FACES = 6;

class DeviceSurface final : public IDirect3DSurface9 {
public:
    u32 Release() override { return container->RemoveReference(); }
    HRESULT GetDesc(D3DSURFACE_DESC * desc) override;
    HRESULT LockRect(D3DLOCKED_RECT * locked, const HostRect * rect, u32 flags) override;
    HRESULT UnlockRect() override;

    void AddBinding() { container->AddBinding(); }
    void RemoveBinding() { container->RemoveBinding(); }

    DeviceObject * container = nullptr;
    DeviceTexture * texture = nullptr;  // null: standalone
    u32 level = 0;
    const DeviceFormat * format = nullptr;
    u32 usage = 0;
    u32 width = 0;
    u32 height = 0;
    u32 multiSample = 0;
    u32 quality = 0;
    DevicePixels memory;  // pixels of surfaces in system memory
    bool locked = false;
    u32 stencil = DEVICE_MIXED_STENCIL;  // stencil value of all pixels, if they are equal; OpenGL only
    u64 contentId = 0;                   // the recording device's id for the content
};

class DeviceStandaloneSurface final : public DeviceObject {
public:
    DeviceStandaloneSurface(DeviceOwner * owner, DeviceObjectKind kind, D3DPOOL pool)
        : DeviceObject(owner, kind, pool) {
        surface.container = this;
    }
    DeviceSurface surface;
};

class DeviceTexture : public DeviceObject {
public:
    DeviceTexture(DeviceOwner * owner, D3DPOOL pool, const DeviceFormat & textureFormat, u32 textureWidth,
                  u32 textureHeight, u32 levelCount, u32 faceCount, u32 textureUsage);

    HRESULT Lock(u32 face, u32 level, D3DLOCKED_RECT * lockedRect, const HostRect * rect, u32 flags);
    HRESULT Unlock(u32 face, u32 level);
    HRESULT AddDirty(const HostRect * rect);
    void AddDirtyAll();
    u32 SetLevelOfDetail(u32 level);

    const DeviceFormat & format;
    const u32 width;
    const u32 height;
    const u32 levels;
    const u32 faces;
    const u32 usage;
    u32 finestLevel = 0;  // the most detailed level in use
    u32 priority = 0;
    DevicePixels memory;  // pixels of managed textures and of those in system memory
    std::vector<DeviceSurface> surfaces;
    std::vector<HostRect> dirtyRects;  // changes not uploaded yet, in pixels of level 0
    u32 dirtyFaceMask;                 // one bit per face
    u32 version = 0;

private:
    std::vector<bool> m_locked;
};

// Implements the texture interface.
class DeviceTexture2D final : public IDirect3DTexture9, public DeviceTexture {
public:
    using DeviceTexture::DeviceTexture;
    u32 Release() override { return RemoveReference(); }
    u32 GetType() override { return D3DRTYPE_TEXTURE; }
    u32 SetPriority(u32 value) override { return std::exchange(priority, value); }
    void PreLoad() override {}
    u32 SetLOD(u32 level) override { return SetLevelOfDetail(level); }
    HRESULT GetSurfaceLevel(u32 level, IDirect3DSurface9 ** surface) override;
    HRESULT LockRect(u32 level, D3DLOCKED_RECT * lockedRect, const HostRect * rect, u32 flags) override {
        return Lock(0, level, lockedRect, rect, flags);
    }
    HRESULT UnlockRect(u32 level) override { return Unlock(0, level); }
    HRESULT AddDirtyRect(const HostRect * rect) override { return AddDirty(rect); }
};

class DeviceTextureCube final : public IDirect3DCubeTexture9, public DeviceTexture {
public:
    using DeviceTexture::DeviceTexture;
    u32 Release() override { return RemoveReference(); }
    u32 GetType() override { return D3DRTYPE_CUBETEXTURE; }
    u32 SetPriority(u32 value) override { return std::exchange(priority, value); }
    void PreLoad() override {}
    u32 SetLOD(u32 level) override { return SetLevelOfDetail(level); }
    HRESULT LockRect(u32 face, u32 level, D3DLOCKED_RECT * lockedRect, const HostRect * rect,
                     u32 flags) override {
        return Lock(face, level, lockedRect, rect, flags);
    }
    HRESULT UnlockRect(u32 face, u32 level) override { return Unlock(face, level); }
};

DeviceTexture * ToDeviceTexture(IDirect3DBaseTexture9 * texture);

struct DeviceRange {  // in bytes
    u32 begin;
    u32 end;
};

class DeviceBuffer : public DeviceObject {
public:
    DeviceBuffer(DeviceOwner * owner, D3DPOOL pool, u32 bytes, u32 bufferUsage)
        : DeviceObject(owner, DeviceObjectKind::Buffer, pool), data(bytes), usage(bufferUsage),
          dirtyRanges{{0, bytes}} {}

    HRESULT LockBytes(u32 offset, u32 bytes, void ** result, u32 flags);
    HRESULT UnlockBytes();
    void AddDirtyAll() { dirtyRanges = {{0, static_cast<u32>(data.size())}}; }

    std::vector<u8> data;
    const u32 usage;
    std::vector<DeviceRange> dirtyRanges;  // changes not uploaded yet
    bool discarded = false;                // the old content is no longer needed
    bool overwritten = true;               // draw calls may still use the changed bytes
    u32 version = 0;

private:
    u32 m_locks = 0;
};

template <class Interface>
class DeviceBufferOf final : public Interface, public DeviceBuffer {
public:
    using DeviceBuffer::DeviceBuffer;
    u32 Release() override { return RemoveReference(); }
    HRESULT Lock(u32 offset, u32 bytes, void ** result, u32 flags) override {
        return LockBytes(offset, bytes, result, flags);
    }
    HRESULT Unlock() override { return UnlockBytes(); }
};
using DeviceVertexBuffer = DeviceBufferOf<IDirect3DVertexBuffer9>;
using DeviceIndexBuffer = DeviceBufferOf<IDirect3DIndexBuffer9>;

class DeviceDeclaration final : public IDirect3DVertexDeclaration9, public DeviceObject {
public:
    explicit DeviceDeclaration(DeviceOwner * owner)
        : DeviceObject(owner, DeviceObjectKind::Declaration, D3DPOOL_MANAGED) {}
    u32 Release() override { return RemoveReference(); }

    std::vector<D3DVERTEXELEMENT9> elements;  // with the terminator
};

template <class Interface>
class DeviceShaderOf final : public Interface, public DeviceObject {
public:
    DeviceShaderOf(DeviceOwner * owner, const u32 * words, ShaderProgram && program)
        : DeviceObject(owner, DeviceObjectKind::Program, D3DPOOL_MANAGED),
          tokens(words, words + program.wordCount), code(std::move(program)) {}
    u32 Release() override { return RemoveReference(); }

    const std::vector<u32> tokens;
    const ShaderProgram code;
};
using DeviceVertexShader = DeviceShaderOf<IDirect3DVertexShader9>;
using DevicePixelShader = DeviceShaderOf<IDirect3DPixelShader9>;
