/*
 * Describes the known pixel formats by their blocks and derives the memory layout of images from
 * that. The level functions compute sizes, pitches and byte counts; DevicePixels::Create uses them
 * to place the levels of a face one after another, with the faces following each other in one
 * allocation. Level and Pixel then find addresses from the stored offsets, so Create has to run
 * before them. DeviceRectResolve checks a caller's rectangle, and its result is fit to be passed
 * to Pixel.
 */
#include "host/device/deviceformat.h"
#include <algorithm>
#include <new>

// The columns are format, block edge, bytes per block and uses. DXT1, for example, stores 4 x 4
// pixels in 8 bytes. The depth formats have 0 bytes, which makes their pitch 0, so no CPU memory
// can be laid out for them.
static constexpr DeviceFormat s_formats[] = {
    {D3DFMT_A8R8G8B8, 1, 4, DEVICE_USE_TEXTURE | DEVICE_USE_TARGET | DEVICE_USE_PLAIN},
    {D3DFMT_X8R8G8B8, 1, 4, DEVICE_USE_TEXTURE | DEVICE_USE_TARGET | DEVICE_USE_PLAIN},
    {D3DFMT_R5G6B5, 1, 2, DEVICE_USE_TEXTURE | DEVICE_USE_TARGET | DEVICE_USE_PLAIN},
    {D3DFMT_X1R5G5B5, 1, 2, DEVICE_USE_TEXTURE | DEVICE_USE_PLAIN},
    {D3DFMT_A1R5G5B5, 1, 2, DEVICE_USE_TEXTURE | DEVICE_USE_TARGET | DEVICE_USE_PLAIN},
    {D3DFMT_A4R4G4B4, 1, 2, DEVICE_USE_TEXTURE | DEVICE_USE_TARGET | DEVICE_USE_PLAIN},
    {D3DFMT_X4R4G4B4, 1, 2, DEVICE_USE_TEXTURE | DEVICE_USE_PLAIN},
    {D3DFMT_R8G8B8, 1, 3, DEVICE_USE_TEXTURE | DEVICE_USE_PLAIN},
    {D3DFMT_R32F, 1, 4, DEVICE_USE_TEXTURE | DEVICE_USE_TARGET | DEVICE_USE_PLAIN},
    {D3DFMT_A8, 1, 1, DEVICE_USE_TEXTURE | DEVICE_USE_PLAIN},
    {D3DFMT_L8, 1, 1, DEVICE_USE_TEXTURE | DEVICE_USE_PLAIN},
    {D3DFMT_A8L8, 1, 2, DEVICE_USE_TEXTURE | DEVICE_USE_PLAIN},
    {D3DFMT_A4L4, 1, 1, DEVICE_USE_TEXTURE | DEVICE_USE_PLAIN},
    {D3DFMT_V8U8, 1, 2, DEVICE_USE_TEXTURE | DEVICE_USE_PLAIN},
    {D3DFMT_DXT1, 4, 8, DEVICE_USE_TEXTURE | DEVICE_USE_PLAIN},
    {D3DFMT_DXT2, 4, 16, DEVICE_USE_TEXTURE | DEVICE_USE_PLAIN},
    {D3DFMT_DXT3, 4, 16, DEVICE_USE_TEXTURE | DEVICE_USE_PLAIN},
    {D3DFMT_DXT4, 4, 16, DEVICE_USE_TEXTURE | DEVICE_USE_PLAIN},
    {D3DFMT_DXT5, 4, 16, DEVICE_USE_TEXTURE | DEVICE_USE_PLAIN},
    {D3DFMT_D24S8, 1, 0, DEVICE_USE_DEPTH},
    {D3DFMT_D16, 1, 0, DEVICE_USE_DEPTH},
};

const DeviceFormat * DeviceFormatGet(u32 format) {
    for (const DeviceFormat & formatInfo : s_formats) {
        if (formatInfo.format == format) return &formatInfo;
    }
    return nullptr;
}

// The longer side decides: 256 x 64 halves eight times until 256 has become 1, which gives 9
// levels. A size of 0 gives 1.
u32 DeviceLevelCount(u32 width, u32 height) {
    u32 levels = 1;
    for (u32 size = std::max(width, height); size > 1; size >>= 1) ++levels;
    return levels;
}

// The level must be below 32, the width of the shifted type.
u32 DeviceLevelSize(u32 size, u32 level) { return std::max(size >> level, 1u); }

// Rounds up, since a partly used block is stored whole: 5 pixels need 2 blocks of edge 4.
static u32 CountBlocks(const DeviceFormat & format, u32 pixels) {
    return (pixels + format.blockEdge - 1) / format.blockEdge;
}

// Rows are padded to a multiple of 4 bytes: 5 pixels of 3 bytes are 15 bytes and get a pitch of
// 16.
u32 DeviceLevelPitch(const DeviceFormat & format, u32 width) {
    return (CountBlocks(format, width) * format.blockBytes + 3) & ~3u;
}

// The product is formed in 64 bits, so large images do not overflow.
u64 DeviceLevelBytes(const DeviceFormat & format, u32 width, u32 height) {
    return u64{DeviceLevelPitch(format, width)} * CountBlocks(format, height);
}

bool DeviceRectResolve(const DeviceFormat & format, u32 width, u32 height, const HostRect * rect,
                       HostRect * area) {
    const i32 right = static_cast<i32>(width);
    const i32 bottom = static_cast<i32>(height);
    *area = rect ? *rect : HostRect{0, 0, right, bottom};
    const i32 blockEdge = format.blockEdge;
    // Right and bottom are exclusive, so equal edges mean an empty rectangle, which is refused.
    const bool isInside = area->left >= 0 && area->top >= 0 && area->right <= right &&
                          area->bottom <= bottom && area->left < area->right && area->top < area->bottom;
    if (!isInside) return false;
    // Compressed formats have blocks of pixels. Only the border of the image may cut through a block.
    return area->left % blockEdge == 0 && area->top % blockEdge == 0 &&
           (area->right % blockEdge == 0 || area->right == right) &&
           (area->bottom % blockEdge == 0 || area->bottom == bottom);
}

void DevicePixels::Create(const DeviceFormat & format, u32 width, u32 height, u32 levels, u32 faces) {
    m_format = &format;
    m_width = width;
    m_height = height;
    m_faces = faces;
    m_faceBytes = 0;
    m_levelOffsets.resize(levels);
    for (u32 level = 0; level < levels; ++level) {
        m_levelOffsets[level] = m_faceBytes;
        m_faceBytes += LevelBytes(level);
    }
    // calloc gets large blocks as zeroed pages from the system, which is faster than clearing them.
    m_pixels.reset(static_cast<u8 *>(std::calloc(m_faceBytes, faces)));
    // calloc may also return null for a size of 0, so this is reached for failures and possibly
    // for empty images.
    if (!m_pixels) throw std::bad_alloc();
}

u64 DevicePixels::LevelBytes(u32 level) const {
    return DeviceLevelBytes(*m_format, DeviceLevelSize(m_width, level), DeviceLevelSize(m_height, level));
}

// Both coordinates must be at least 0, because the casts would turn a negative one into a huge
// offset. In DXT1, pixel (5, 9) lies in column 1 of row 2, at 2 * pitch + 8 bytes.
u8 * DevicePixels::Pixel(u32 face, u32 level, i32 x, i32 y) const {
    const u32 column = static_cast<u32>(x) / m_format->blockEdge;
    const u32 row = static_cast<u32>(y) / m_format->blockEdge;
    return Level(face, level) + u64{row} * Pitch(level) + u64{column} * m_format->blockBytes;
}
