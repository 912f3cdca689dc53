/*
 * Manages the lifetime of device objects and gives callers access to the memory of surfaces,
 * textures and buffers. An object joins its owner's list on construction and is deleted through it
 * once its references and its bindings have both dropped to zero. Locks return pointers into
 * system memory; for textures and buffers they also record the areas that may change, together
 * with a version number. A surface that belongs to a texture forwards its locks there, so both
 * routes share one set of lock flags and dirty areas.
 */
#include "host/device/deviceobjects.h"
#include <algorithm>

constexpr usize MAX_DIRTY_RECTS = 16;  // more are merged into one
// Only cube textures have more faces, and surfaces have one level.
constexpr u32 ONLY_FACE = 0, ONLY_LEVEL = 0;

// The object is still under construction here, so nothing but its index may be touched. The id
// counts up and is not reused, whereas the index changes when other objects are removed.
u64 DeviceOwner::Add(DeviceObject & object) {
    object.ownerIndex = static_cast<u32>(m_objects.size());
    m_objects.push_back(&object);
    return ++m_lastUniqueId;
}

// Fills the gap with the last object instead of shifting the list: removing A from A, B, C leaves
// C, B, and C gets index 0. If the object is itself the last one, it is written over itself and
// then popped.
void DeviceOwner::Remove(DeviceObject & object) {
    FreeNative(object);
    m_objects[object.ownerIndex] = m_objects.back();
    m_objects[object.ownerIndex]->ownerIndex = object.ownerIndex;
    m_objects.pop_back();
    delete &object;
    // Has to come last, because the owner may destroy itself here once its last object is gone.
    DestroyIfUnused();
}

// A default pool object counts from its creation on; AddReference and RemoveReference then adjust
// the count when the references leave or reach zero.
DeviceObject::DeviceObject(DeviceOwner * owner, DeviceObjectKind objectKind, D3DPOOL objectPool)
    : uniqueId(owner->Add(*this)), kind(objectKind), pool(objectPool), m_owner(owner) {
    if (pool == D3DPOOL_DEFAULT) m_owner->ChangeDefaultPoolObjectCount(1);
}

void DeviceObject::AddReference() {
    // An object that is merely bound has no references and is not counted, but a caller can get a
    // reference to it again. Only this step from 0 to 1 may count it, or further references would
    // count it twice.
    if (!m_referenceCount++ && pool == D3DPOOL_DEFAULT) m_owner->ChangeDefaultPoolObjectCount(1);
}

u32 DeviceObject::RemoveReference() {
    if (!VERIFY(m_referenceCount)) return 0;
    // Kept in a local variable, because DestroyIfUnused may delete this object before the value is
    // returned.
    const u32 remainingReferences = --m_referenceCount;
    if (!remainingReferences && pool == D3DPOOL_DEFAULT) m_owner->ChangeDefaultPoolObjectCount(-1);
    DestroyIfUnused();
    return remainingReferences;
}

void DeviceObject::RemoveBinding() {
    --m_bindingCount;
    DestroyIfUnused();
}

// After this call the object may be gone, so callers must not touch its members any more.
void DeviceObject::DestroyIfUnused() {
    if (!m_referenceCount && !m_bindingCount) m_owner->Remove(*this);
}

// Surfaces.

HRESULT DeviceSurface::GetDesc(D3DSURFACE_DESC * desc) {
    *desc = {format->format, usage, container->pool, multiSample, quality, width, height};
    return D3D_OK;
}

HRESULT DeviceSurface::LockRect(D3DLOCKED_RECT * lockedRect, const HostRect * rect, u32 flags) {
    if (texture) return texture->Lock(ONLY_FACE, level, lockedRect, rect, flags);
    *lockedRect = {};
    if (const HRESULT result = container->CheckCall("LockRect"); FAILED(result)) return result;
    HostRect area;
    // A surface allows one lock at a time, and a failed call leaves the result cleared.
    if (locked || !memory.Exists() || !DeviceRectResolve(*format, width, height, rect, &area)) {
        return D3DERR_INVALIDCALL;
    }
    locked = true;
    *lockedRect = {static_cast<i32>(memory.Pitch(ONLY_LEVEL)),
                   memory.Pixel(ONLY_FACE, ONLY_LEVEL, area.left, area.top)};
    return D3D_OK;
}

HRESULT DeviceSurface::UnlockRect() {
    if (texture) return texture->Unlock(ONLY_FACE, level);
    if (!locked) return D3DERR_INVALIDCALL;
    locked = false;
    return D3D_OK;
}

// Textures.

DeviceTexture::DeviceTexture(DeviceOwner * owner, D3DPOOL texturePool, const DeviceFormat & textureFormat,
                             u32 textureWidth, u32 textureHeight, u32 levelCount, u32 faceCount,
                             u32 textureUsage)
    : DeviceObject(owner, DeviceObjectKind::Texture, texturePool), format(textureFormat), width(textureWidth),
      height(textureHeight), levels(levelCount), faces(faceCount), usage(textureUsage), surfaces(levelCount),
      dirtyFaceMask(0), m_locked(levelCount * faceCount) {
    // Default pool textures get no system memory here, and Lock refuses a texture without it. The
    // others start completely dirty, so their first update covers the whole image.
    if (pool != D3DPOOL_DEFAULT) {
        memory.Create(format, width, height, levels, faces);
        AddDirtyAll();
    }
    for (u32 level = 0; level < levels; ++level) {
        // GetSurfaceLevel hands out addresses of these elements, so the vector must keep its size
        // for the life of the texture.
        DeviceSurface & surface = surfaces[level];
        surface.container = this;
        surface.texture = this;
        surface.level = level;
        surface.format = &format;
        surface.usage = usage;
        surface.width = DeviceLevelSize(width, level);
        surface.height = DeviceLevelSize(height, level);
    }
}

HRESULT DeviceTexture::Lock(u32 face, u32 level, D3DLOCKED_RECT * lockedRect, const HostRect * rect,
                            u32 flags) {
    *lockedRect = {};
    if (const HRESULT result = CheckCall("LockRect"); FAILED(result)) return result;
    if (face >= faces || level >= levels || !memory.Exists()) return D3DERR_INVALIDCALL;
    HostRect area;
    const bool isInside =
        DeviceRectResolve(format, DeviceLevelSize(width, level), DeviceLevelSize(height, level), rect, &area);
    // Each level of each face has its own flag: with 9 levels, level 1 of face 2 uses entry 2 * 9
    // + 1 = 19.
    if (!isInside || m_locked[face * levels + level]) return D3DERR_INVALIDCALL;
    m_locked[face * levels + level] = true;
    *lockedRect = {static_cast<i32>(memory.Pitch(level)), memory.Pixel(face, level, area.left, area.top)};
    if (flags & (D3DLOCK_READONLY | D3DLOCK_NO_DIRTY_UPDATE)) return D3D_OK;
    // Dirty areas are kept in pixels of the top level. Level 2 of an 8 x 2 texture is 2 x 1
    // pixels; scaled by 4 this gives 8 x 4, and the limit cuts the height back to 2.
    const HostRect topLevelArea = {
        area.left << level,
        area.top << level,
        std::min(area.right << level, static_cast<i32>(width)),
        std::min(area.bottom << level, static_cast<i32>(height)),
    };
    // AddDirty sets the mask only for textures with one face, so a cube face has to be marked
    // here. The rectangles do not say which face they belong to, so for cubes the whole area is
    // recorded.
    dirtyFaceMask |= 1u << face;
    return AddDirty(faces == 1 ? &topLevelArea : nullptr);
}

HRESULT DeviceTexture::Unlock(u32 face, u32 level) {
    if (face >= faces || level >= levels || !m_locked[face * levels + level]) return D3DERR_INVALIDCALL;
    m_locked[face * levels + level] = false;
    return D3D_OK;
}

void DeviceTexture::AddDirtyAll() {
    // One bit per face: 6 faces give 64 - 1 = 63.
    dirtyFaceMask = (1u << faces) - 1;
    AddDirty(nullptr);
}

HRESULT DeviceTexture::AddDirty(const HostRect * rect) {
    const HostRect fullArea = {0, 0, static_cast<i32>(width), static_cast<i32>(height)};
    HostRect area = rect ? *rect : fullArea;
    area = {std::max(area.left, 0), std::max(area.top, 0), std::min(area.right, fullArea.right),
            std::min(area.bottom, fullArea.bottom)};
    if (area.left >= area.right || area.top >= area.bottom) return D3DERR_INVALIDCALL;
    if (faces == 1) dirtyFaceMask = 1;
    // Comes before the early return below, so a new change is noticed even if the whole texture is
    // already dirty.
    ++version;
    OnTextureChanged();
    // The full area replaces all earlier rectangles. It then stands alone in the list, which the
    // next line uses to recognize it.
    if (area == fullArea) dirtyRects.clear();
    if (dirtyRects.size() == 1 && dirtyRects[0] == fullArea) return D3D_OK;
    // The 17th rectangle is joined with the 16 stored ones into their bounding box, which may
    // cover pixels that did not change.
    if (dirtyRects.size() == MAX_DIRTY_RECTS) {
        for (const HostRect & other : dirtyRects) {
            area = {std::min(area.left, other.left), std::min(area.top, other.top),
                    std::max(area.right, other.right), std::max(area.bottom, other.bottom)};
        }
        dirtyRects.clear();
    }
    dirtyRects.push_back(area);
    return D3D_OK;
}

u32 DeviceTexture::SetLevelOfDetail(u32 level) {
    const u32 previous = finestLevel;
    // Other pools ignore the new value. It is limited to the last level: 12 becomes 8 in a texture
    // with 9 levels.
    if (pool == D3DPOOL_MANAGED) finestLevel = std::min(level, levels - 1);
    OnTextureChanged();
    return previous;
}

HRESULT DeviceTexture2D::GetSurfaceLevel(u32 level, IDirect3DSurface9 ** surface) {
    *surface = nullptr;
    if (const HRESULT result = CheckCall("GetSurfaceLevel"); FAILED(result)) return result;
    if (level >= levels) return D3DERR_INVALIDCALL;
    // The surface is part of the texture, so the reference that keeps it alive is taken on the
    // texture.
    AddReference();
    *surface = &surfaces[level];
    return D3D_OK;
}

// static_cast does not check the type, so GetType has to choose the right class. The conversion to
// the DeviceTexture base then adjusts the pointer.
DeviceTexture * ToDeviceTexture(IDirect3DBaseTexture9 * texture) {
    if (!texture) return nullptr;
    if (texture->GetType() == D3DRTYPE_CUBETEXTURE) return static_cast<DeviceTextureCube *>(texture);
    return static_cast<DeviceTexture2D *>(texture);
}

// Buffers.

HRESULT DeviceBuffer::LockBytes(u32 offset, u32 bytes, void ** result, u32 flags) {
    *result = nullptr;
    if (const HRESULT failure = CheckCall("Lock"); FAILED(failure)) return failure;
    const u32 size = static_cast<u32>(data.size());
    // Written as a subtraction because offset + bytes could overflow; the first test keeps size -
    // offset from wrapping.
    if (offset >= size || bytes > size - offset) return D3DERR_INVALIDCALL;
    // A length of 0 means the rest of the buffer: offset 40 of 100 bytes locks 40 to 100.
    const u32 end = bytes ? offset + bytes : size;
    // A count instead of a flag, since a buffer may be locked several times at once. Each lock
    // needs its own UnlockBytes.
    ++m_locks;
    *result = data.data() + offset;
    if (flags & D3DLOCK_READONLY) return D3D_OK;
    // The old contents are given up, so ranges recorded before no longer matter.
    if (flags & D3DLOCK_DISCARD) {
        discarded = true;
        dirtyRanges.clear();
    }
    // Without either flag the caller has made no promise about bytes that earlier draws may still
    // use.
    if (!(flags & (D3DLOCK_DISCARD | D3DLOCK_NOOVERWRITE))) overwritten = true;
    // Merge only overlapping or adjacent ranges: a draw call may be using the bytes between others.
    const bool isAdjacent =
        !dirtyRanges.empty() && offset <= dirtyRanges.back().end && end >= dirtyRanges.back().begin;
    if (isAdjacent) {
        // Only the latest range is compared: 64 to 128 after 0 to 64 becomes 0 to 128, while 200
        // to 220 would start a new entry.
        dirtyRanges.back() = {std::min(dirtyRanges.back().begin, offset),
                              std::max(dirtyRanges.back().end, end)};
    } else {
        dirtyRanges.push_back({offset, end});
    }
    ++version;
    return D3D_OK;
}

HRESULT DeviceBuffer::UnlockBytes() {
    if (!m_locks) return D3DERR_INVALIDCALL;
    --m_locks;
    return D3D_OK;
}
