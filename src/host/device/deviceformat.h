// deviceformat.h - pixel formats and their memory layout.
//
// A surface that the CPU can access is an array of blocks: single pixels, or 4 x 4 pixels in compressed formats. The
// top row is first; the pitch is the distance between two rows of blocks.
#pragma once
#include "host/device/device.h"
#include <cstdlib>
#include <memory>
#include <vector>

struct DeviceFormat {
    D3DFORMAT format;
    u8 blockEdge;   // pixels per side: 1 or 4
    u8 blockBytes;  // 0: the CPU cannot access it
    u8 useFlags;    // DEVICE_USE_...
};

enum : u8 {
    DEVICE_USE_TEXTURE = 1,
    DEVICE_USE_TARGET = 2,
    DEVICE_USE_DEPTH = 4,
    DEVICE_USE_PLAIN = 8,  // plain surfaces in system memory
};

const DeviceFormat * DeviceFormatGet(u32 format);  // null: unknown

u32 DeviceLevelCount(u32 width, u32 height);  // levels down to 1 x 1 pixel
u32 DeviceLevelSize(u32 size, u32 level);     // size of a level, at least 1
u32 DeviceLevelPitch(const DeviceFormat & format, u32 width);
u64 DeviceLevelBytes(const DeviceFormat & format, u32 width, u32 height);

constexpr u32 DEVICE_MAX_TEXTURE_SIZE = 8192;  // pixels per side

// Resolves a rectangle in a level; null: the whole level. False if it is empty, exceeds the level, or cuts through a
// block.
bool DeviceRectResolve(const DeviceFormat & format, u32 width, u32 height, const HostRect * rect,
                       HostRect * area);

// The pixels of all levels and faces of one texture, or of one surface.
class DevicePixels {
public:
    void Create(const DeviceFormat & format, u32 width, u32 height, u32 levels, u32 faces);
    bool Exists() const { return m_pixels != nullptr; }
    u32 Pitch(u32 level) const { return DeviceLevelPitch(*m_format, DeviceLevelSize(m_width, level)); }
    u64 LevelBytes(u32 level) const;
    u64 TotalBytes() const { return m_faceBytes * m_faces; }
    u8 * Level(u32 face, u32 level) const {
        return m_pixels.get() + m_faceBytes * face + m_levelOffsets[level];
    }
    u8 * Pixel(u32 face, u32 level, i32 x, i32 y) const;  // the block that contains the pixel

private:
    struct Free {
        void operator()(u8 * bytes) const { std::free(bytes); }
    };

    const DeviceFormat * m_format = nullptr;
    u32 m_width = 0;
    u32 m_height = 0;
    u32 m_faces = 0;
    u64 m_faceBytes = 0;
    std::vector<u64> m_levelOffsets;
    std::unique_ptr<u8[], Free> m_pixels;
};
