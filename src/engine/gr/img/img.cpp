/*
 * Builds, resizes and checks images that keep all their mip levels in a single heap block. The
 * size functions derive level counts, dimensions and bytes; MakeLayout turns these into a layout,
 * and one walk over the slots either writes the level pointers or compares them. Allocation and
 * reallocation write them, while validation recomputes the layout and compares. Cubes are six such
 * images behind a table of six pointers, all with the same layout.
 */
#include "engine/gr/img/img.h"
#include "base/rtl/mem.h"
#include <algorithm>
#include <bit>

namespace {

constexpr u32 MIN_LEVEL_SLOTS = 12;  // so that levels can be added later without moving the pixels
constexpr u32 SPARE_LEVEL_SLOTS = 5;
constexpr u32 PALETTE_BYTES = IMG_PALETTE_ENTRIES * sizeof(u32);
constexpr u64 LEVEL_ALIGN = 4;
constexpr u64 MAX_HEAP_OVERHEAD = 4096;  // the heap may return larger blocks than requested

// multiple must be a power of two: AlignUp(10, 4) is 13 & ~3 = 12.
constexpr u64 AlignUp(u64 value, u64 multiple) { return (value + multiple - 1) & ~(multiple - 1); }

// Layout of an image block: level table, palette, then the levels from the smallest to the largest.
struct Layout {
    u32 levelCount;
    // Entries in the level table. There must be more than levelCount, so that a null can follow
    // the last level.
    u32 slotCount;
    u64 pixelsOffset;
    u64 bytes;
};

// With 8-byte pointers, a 4 x 4 ARGB 8888 image with 3 levels and 12 slots has its pixels at
// offset 96 and takes 96 + 4 + 16 + 64 = 180 bytes.
Layout MakeLayout(GrFormat format, Coord2u dims, u32 levelCount, u32 slotCount, bool hasPalette = false) {
    Layout layout = {.levelCount = levelCount,
                     .slotCount = slotCount,
                     .pixelsOffset = slotCount * sizeof(u8 *) + (hasPalette ? PALETTE_BYTES : 0),
                     .bytes = 0};
    layout.bytes = layout.pixelsOffset;
    for (u32 level = levelCount; level--;)
        layout.bytes += AlignUp(ImgCalcFormatLevelSize(format, dims, level), LEVEL_ALIGN);
    return layout;
}

Layout MakeNewLayout(GrFormat format, Coord2u dims, u32 levelCount, bool hasPalette = false) {
    return MakeLayout(format, dims, levelCount, std::max(levelCount + SPARE_LEVEL_SLOTS, MIN_LEVEL_SLOTS),
                      hasPalette);
}

template <class Visit>  // Visit(slot, expected pointer)
void ForEachSlot(ImgBits image, GrFormat format, Coord2u dims, const Layout & layout, Visit visit) {
    u8 * bits = reinterpret_cast<u8 *>(image) + layout.pixelsOffset;
    for (u32 level = layout.levelCount; level--;) {
        visit(image[level], bits);
        bits += AlignUp(ImgCalcFormatLevelSize(format, dims, level), LEVEL_ALIGN);
    }
    // The spare slots get null, which ends the table; ImgRealloc counts the levels by looking for
    // it.
    for (u32 slot = layout.levelCount; slot < layout.slotCount; slot++) visit(image[slot], nullptr);
}

void SetLevelPointers(ImgBits image, GrFormat format, Coord2u dims, const Layout & layout) {
    ForEachSlot(image, format, dims, layout, [](u8 *& slot, u8 * bits) { slot = bits; });
}

bool AreLevelPointersValid(ImgBits image, GrFormat format, Coord2u dims, const Layout & layout) {
    bool areValid = true;
    ForEachSlot(image, format, dims, layout, [&](u8 * slot, u8 * bits) { areValid &= slot == bits; });
    return areValid;
}

// Size of the level table of an image whose smallest level is at this address; 0 if that is impossible.
u32 CountLevelSlots(ImgBits image, const u8 * smallestLevel, bool hasPalette = false) {
    // A level that lies before the image wraps round to a huge unsigned value and fails the
    // MAX_SLOTS test. With 8-byte pointers, a smallest level 96 bytes after the image means 12
    // slots.
    u64 bytes = reinterpret_cast<uptr>(smallestLevel) - reinterpret_cast<uptr>(image) -
                (hasPalette ? PALETTE_BYTES : 0);
    constexpr u64 MAX_SLOTS = 2 * MAX_LEVEL_COUNT;
    return bytes % sizeof(u8 *) == 0 && bytes / sizeof(u8 *) <= MAX_SLOTS
               ? static_cast<u32>(bytes / sizeof(u8 *))
               : 0;
}

// Each face begins with a table of pointers, so the size is rounded up to keep the next face
// aligned: 180 bytes become 184 with 8-byte pointers.
u64 GetCubeFaceBytes(const Layout & layout) { return AlignUp(layout.bytes, alignof(u8 *)); }

ImgBits GetCubeFace(ImgCubeBits cube, u32 face, u64 faceBytes) {
    return reinterpret_cast<ImgBits>(reinterpret_cast<u8 *>(cube + IMG_CUBE_FACES) + face * faceBytes);
}

}  // namespace

u32 ImgCalcLevelCount(Coord2u dims) {
    if (!VERIFY(dims.x) || !VERIFY(dims.y)) return 0;
    u32 side = std::max(dims.x, dims.y);
    // bit_width gives 3 for the sides 4 to 7. The bit below the top one is clear in 5, which keeps
    // 3 levels (5, 2, 1), and set in 6, which gets 4 (6, 3, 1, 1). Testing bits > 1 first keeps a
    // side of 1 from an out-of-range shift.
    u32 bits = static_cast<u32>(std::bit_width(side));
    // From 1.5 times a power of two on, there is one more level.
    bool roundsUp = bits > 1 && (side >> (bits - 2) & 1);
    return std::min(bits + roundsUp, MAX_LEVEL_COUNT);
}

u32 ImgClampLevelCount(Coord2u dims, u32 levelCount) {
    u32 fullCount = ImgCalcLevelCount(dims);
    return levelCount ? std::min(levelCount, fullCount) : fullCount;
}

Coord2u ImgCalcLevelDims(Coord2u dims, u32 level) {
    // The shorter side stays at 1 once it gets there: level 2 of 8 x 2 is 2 x 1.
    return {std::max(dims.x >> level, 1u), std::max(dims.y >> level, 1u)};
}

u64 ImgCalcLevelSize(u32 bitCount, Coord2u blockSize, Coord2u dims, u32 level) {
    constexpr u64 TOO_LARGE = u64{1} << 56;  // exceeds any heap, but a sum of levels cannot overflow
    Coord2u levelDims = ImgCalcLevelDims(dims, level);
    // A partial block takes a whole one: with 4 x 4 blocks and 4 bits per pixel, a 2 x 2 level
    // takes 16 * 4 / 8 = 8 bytes.
    u64 width = AlignUp(levelDims.x, blockSize.x);
    u64 height = AlignUp(levelDims.y, blockSize.y);
    // Divides instead of multiplying, because the product itself could overflow.
    if (width > TOO_LARGE / height / bitCount) return TOO_LARGE;
    return width * height * bitCount / 8;
}

u64 ImgCalcFormatLevelSize(GrFormat format, Coord2u dims, u32 level) {
    if (!VERIFY(format < GR_FORMATS)) return 0;
    return ImgCalcLevelSize(ImgFmtGetBitCount(format), ImgFmtGetBlockSize(format), dims, level);
}

u64 ImgCalcChainSize(GrFormat format, Coord2u dims, u32 levelCount) {
    u64 bytes = 0;
    for (u32 level = 0; level < levelCount; level++) bytes += ImgCalcFormatLevelSize(format, dims, level);
    return bytes;
}

ImgBits ImgAlloc(GrFormat format, Coord2u dims, u32 levelCount, u32 ** palette, u32 memFlags) {
    if (palette) *palette = nullptr;
    if (!VERIFY(format < GR_FORMATS)) return nullptr;
    levelCount = ImgClampLevelCount(dims, levelCount);
    if (!levelCount) return nullptr;

    bool hasPalette = palette && ImgFmtIsPaletted(format);
    Layout layout = MakeNewLayout(format, dims, levelCount, hasPalette);
    if (!VERIFY(layout.bytes < MAX_ALLOC)) return nullptr;
    ImgBits image = static_cast<ImgBits>(MemAlloc(layout.bytes, memFlags));
    SetLevelPointers(image, format, dims, layout);
    if (hasPalette) *palette = reinterpret_cast<u32 *>(image + layout.slotCount);
    return image;
}

ImgCubeBits ImgAllocCube(GrFormat format, Coord2u dims, u32 levelCount, u32 memFlags) {
    if (!VERIFY(format < GR_FORMATS) || !VERIFY(!ImgFmtIsPaletted(format))) return nullptr;
    levelCount = ImgClampLevelCount(dims, levelCount);
    if (!levelCount) return nullptr;

    Layout layout = MakeNewLayout(format, dims, levelCount);
    u64 faceBytes = GetCubeFaceBytes(layout);
    u64 bytes = IMG_CUBE_FACES * (sizeof(ImgBits) + faceBytes);
    if (!VERIFY(bytes < MAX_ALLOC)) return nullptr;
    ImgCubeBits cube = static_cast<ImgCubeBits>(MemAlloc(bytes, memFlags));
    for (u32 face = 0; face < IMG_CUBE_FACES; face++) {
        cube[face] = GetCubeFace(cube, face, faceBytes);
        SetLevelPointers(cube[face], format, dims, layout);
    }
    return cube;
}

ImgBits ImgRealloc(ImgBits image, GrFormat format, Coord2u dims, u32 levelCount) {
    if (!VERIFY(image) || !VERIFY(format < GR_FORMATS)) return image;
    // A palette between the table and the pixels would be mistaken for extra slots below.
    if (!VERIFY(!ImgFmtIsPaletted(format))) return image;
    u32 oldLevelCount = 0;
    while (image[oldLevelCount]) oldLevelCount++;
    levelCount = ImgClampLevelCount(dims, levelCount);
    if (!levelCount || !VERIFY(oldLevelCount) || levelCount == oldLevelCount) return image;

    // The smallest levels are stored first, so the remaining ones need not move.
    u32 slotCount = CountLevelSlots(image, image[oldLevelCount - 1]);
    // Strictly greater, because one slot must remain for the null at the end.
    if (slotCount > levelCount) {
        Layout layout = MakeLayout(format, dims, levelCount, slotCount);
        if (!VERIFY(layout.bytes < MAX_ALLOC)) return image;
        // The block may move, so the old pointers into it are stale and must be rebuilt; slots of
        // dropped levels become null.
        image = static_cast<ImgBits>(MemRealloc(image, layout.bytes));
        SetLevelPointers(image, format, dims, layout);
        return image;
    }

    ImgBits newImage = ImgAlloc(format, dims, levelCount);
    if (!newImage) return image;
    // Levels are matched from the small end, as their numbers shift: when 7 levels grow to 9, the
    // old level 0 becomes level 2.
    for (u32 fromSmallest = 1; fromSmallest <= std::min(levelCount, oldLevelCount); fromSmallest++) {
        u32 level = levelCount - fromSmallest;
        MemCopy(newImage[level], image[oldLevelCount - fromSmallest],
                ImgCalcFormatLevelSize(format, dims, level));
    }
    MemFree(image);
    return newImage;
}

bool ImgValidate(ImgBits image, GrFormat format, Coord2u dims, u32 levelCount, bool hasPalette) {
    if (!VERIFY(format < GR_FORMATS) || !image) return false;
    hasPalette = hasPalette && ImgFmtIsPaletted(format);
    levelCount = ImgClampLevelCount(dims, levelCount);
    u64 size = MemSize(image);
    // The level table must fit into the block before image[levelCount - 1] may be read.
    if (!levelCount || (levelCount + 1) * sizeof(u8 *) >= size) return false;

    u32 slotCount = CountLevelSlots(image, image[levelCount - 1], hasPalette);
    if (slotCount <= levelCount) return false;
    Layout layout = MakeLayout(format, dims, levelCount, slotCount, hasPalette);
    // The size test comes first so that the pointer test reads only slots within the block.
    return size >= layout.bytes && size <= layout.bytes + MAX_HEAP_OVERHEAD &&
           AreLevelPointersValid(image, format, dims, layout);
}

bool ImgValidateCube(ImgCubeBits cube, GrFormat format, Coord2u dims, u32 levelCount) {
    if (!VERIFY(format < GR_FORMATS) || !VERIFY(!ImgFmtIsPaletted(format)) || !cube) return false;
    levelCount = ImgClampLevelCount(dims, levelCount);
    u64 size = MemSize(cube);
    if (!levelCount || IMG_CUBE_FACES * sizeof(ImgBits) + (levelCount + 1) * sizeof(u8 *) >= size)
        return false;

    // Computes where the first face must be instead of reading cube[0], which has not been checked
    // yet.
    ImgBits first = GetCubeFace(cube, 0, 0);
    u32 slotCount = CountLevelSlots(first, first[levelCount - 1]);
    if (slotCount <= levelCount) return false;
    Layout layout = MakeLayout(format, dims, levelCount, slotCount);
    u64 faceBytes = GetCubeFaceBytes(layout);
    u64 bytes = IMG_CUBE_FACES * (sizeof(ImgBits) + faceBytes);
    if (size < bytes || size > bytes + MAX_HEAP_OVERHEAD) return false;
    // The face pointer is compared before its table is read, so a wrong one is never followed.
    for (u32 face = 0; face < IMG_CUBE_FACES; face++)
        if (cube[face] != GetCubeFace(cube, face, faceBytes) ||
            !AreLevelPointersValid(cube[face], format, dims, layout))
            return false;
    return true;
}
