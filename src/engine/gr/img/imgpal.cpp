/*
 * Precomputes the answer for all 65536 RGB 565 colours, so that a later lookup is one array
 * access. ImgPalCreateInverse first compares the palette with that of the cached table; if they
 * differ, BuildInverse sorts the entries into a temporary CellGrid and queries it once per colour.
 * Tables are reference counted: the cache holds one reference and each create adds one, which the
 * caller returns through ImgPalDestroyInverse. s_lock guards the cache pointer and the counts, but
 * is not held during the slow build.
 */
#include "engine/gr/img/imgpal.h"
#include "base/os/system/lock.h"
#include "base/rtl/mem.h"
#include "engine/gr/img/imgprec.h"
#include <algorithm>
#include <utility>

namespace {

// The colour space is divided into cells of 32 levels per side that overlap by half. The nearest entry for a colour
// is searched only in the cell whose centre is nearest to the colour.
constexpr u32 CELLS_PER_AXIS = 15;
constexpr u32 CELL_COUNT = CELLS_PER_AXIS * CELLS_PER_AXIS * CELLS_PER_AXIS;
constexpr u32 CELL_STEP = 16;
// At most two overlapping cells per axis contain a level, so 2 x 2 x 2 in all.
constexpr u32 MAX_CELLS_PER_ENTRY = 8;

struct Entry {
    i32 channels[3];  // red, green, blue
    // Position in the palette. It differs from the position in m_entries once an entry has been
    // skipped for its low alpha.
    u8 index;
};

constexpr i32 Square(i32 value) { return value * value; }

i32 GetSquaredDistance(const Entry & entry, i32 red, i32 green, i32 blue) {
    return Square(entry.channels[0] - red) + Square(entry.channels[1] - green) +
           Square(entry.channels[2] - blue);
}

class CellGrid {
public:
    explicit CellGrid(const u32 palette[IMG_PALETTE_ENTRIES]) {
        for (u32 i = 0; i < IMG_PALETTE_ENTRIES; i++) {
            u32 color = palette[i];
            if (color >> 31)  // at least half opaque
                m_entries[m_count++] = {{static_cast<i32>(color >> 16 & 0xFF),
                                         static_cast<i32>(color >> 8 & 0xFF), static_cast<i32>(color & 0xFF)},
                                        static_cast<u8>(i)};
        }
        BuildCandidateLists();
    }

    // If several entries are equally near, returns the first one.
    u8 FindNearest(i32 red, i32 green, i32 blue) const {
        u32 cellIndex = (FindNearestCell(red) * CELLS_PER_AXIS + FindNearestCell(green)) * CELLS_PER_AXIS +
                        FindNearestCell(blue);
        u32 first = m_starts[cellIndex], end = m_starts[cellIndex + 1];
        if (end == first + 1) return m_entries[m_candidates[first]].index;  // true for most cells
        // Remains the result if no entry is at least half opaque, as all candidate ranges are
        // empty then.
        u8 nearest = 0;
        i32 minDistance = 0x7FFFFFFF;
        for (u32 i = first; i < end; i++) {
            const Entry & entry = m_entries[m_candidates[i]];
            i32 distance = GetSquaredDistance(entry, red, green, blue);
            // Candidates are in ascending palette order, so skipping equal distances keeps the
            // lowest index.
            if (distance >= minDistance) continue;
            minDistance = distance;
            nearest = entry.index;
        }
        return nearest;
    }

private:
    // Cell n covers the levels 16n to 16n + 31 around the centre 16n + 16. Level 100 gives 108 /
    // 16 - 1 = 5, the cell from 80 to 111 with centre 96. Entries outside the chosen cell are thus
    // at least 9 levels away in some channel. The clamp handles both ends: 0 would give -1 and 255
    // would give 15.
    static u32 FindNearestCell(i32 value) {
        return static_cast<u32>(std::clamp((value + 8) / 16 - 1, 0, i32{CELLS_PER_AXIS} - 1));
    }

    template <class Visit>
    void ForEachCellContaining(const Entry & entry, Visit visit) {
        // Cells overlap: each is two steps wide.
        auto firstStep = [&](u32 channel) {
            return static_cast<u32>(std::max(entry.channels[channel] / i32{CELL_STEP} - 1, 0));
        };
        // Level 100 is in step 6, so it belongs to cells 5 and 6. Levels below 16 or from 240
        // belong to one cell only.
        auto lastStep = [&](u32 channel) {
            return std::min(static_cast<u32>(entry.channels[channel]) / CELL_STEP, CELLS_PER_AXIS - 1);
        };
        for (u32 red = firstStep(0); red <= lastStep(0); red++)
            for (u32 green = firstStep(1); green <= lastStep(1); green++)
                for (u32 blue = firstStep(2); blue <= lastStep(2); blue++)
                    visit((red * CELLS_PER_AXIS + green) * CELLS_PER_AXIS + blue);
    }

    // Works like a counting sort: the first pass counts the entries per cell, the running sum
    // turns the counts into start indices, and the second pass writes each entry at its cell's
    // cursor in ends. Both passes must visit the same cells, or the lists would overrun each
    // other.
    void BuildCandidateLists() {
        u16 counts[CELL_COUNT] = {};
        for (u32 i = 0; i < m_count; i++)
            ForEachCellContaining(m_entries[i], [&](u32 cell) { counts[cell]++; });
        u16 ends[CELL_COUNT];
        u16 start = 0;
        for (u32 cell = 0; cell < CELL_COUNT; cell++) {
            m_starts[cell] = ends[cell] = start;
            // An empty cell still reserves one slot, which FillEmptyCells fills later.
            start = static_cast<u16>(start + std::max<u32>(counts[cell], m_count != 0));
        }
        m_starts[CELL_COUNT] = start;
        for (u32 i = 0; i < m_count; i++)
            ForEachCellContaining(m_entries[i],
                                  [&](u32 cell) { m_candidates[ends[cell]++] = static_cast<u8>(i); });
        if (m_count) FillEmptyCells(counts);
    }

    // Assigns the entry nearest to the cell's centre; the last one if several are equally near. The distance is
    // stored in the upper bits and 255 minus the entry's index in the lower ones, so that one comparison decides.
    void FillEmptyCells(const u16 counts[CELL_COUNT]) {
        // Above any real sum: a channel differs from a centre by at most 240, and 3 * 240 * 240 *
        // 256 is about 44 million. Unused slots therefore never win, and three times this value
        // still fits into an i32.
        constexpr i32 MAX_DISTANCE = 1 << 28;
        i32 distancesToMiddle[3][CELLS_PER_AXIS][IMG_PALETTE_ENTRIES];
        for (u32 channel = 0; channel < 3; channel++)
            for (u32 step = 0; step < CELLS_PER_AXIS; step++)
                for (u32 i = 0; i < IMG_PALETTE_ENTRIES; i++) {
                    i32 middle = static_cast<i32>((step + 1) * CELL_STEP);
                    distancesToMiddle[channel][step][i] =
                        i < m_count ? Square(m_entries[i].channels[channel] - middle) << 8 : MAX_DISTANCE;
                }
        for (u32 redGreen = 0; redGreen < CELLS_PER_AXIS * CELLS_PER_AXIS; redGreen++) {
            // The low byte of a key identifies the palette entry.
            i32 distanceKeys[IMG_PALETTE_ENTRIES];
            for (i32 i = 0; i < i32{IMG_PALETTE_ENTRIES}; i++)
                distanceKeys[i] = distancesToMiddle[0][redGreen / CELLS_PER_AXIS][i] +
                                  distancesToMiddle[1][redGreen % CELLS_PER_AXIS][i] + 255 - i;
            for (u32 blue = 0; blue < CELLS_PER_AXIS; blue++) {
                u32 cell = redGreen * CELLS_PER_AXIS + blue;
                if (counts[cell]) continue;
                i32 minDistance = MAX_DISTANCE;
                for (u32 i = 0; i < IMG_PALETTE_ENTRIES; i++)
                    minDistance = std::min(minDistance, distanceKeys[i] + distancesToMiddle[2][blue][i]);
                // Entry 3 at squared distance 100 has the key 100 * 256 + 252; the low byte 252
                // gives 255 - 252 = 3.
                m_candidates[m_starts[cell]] = static_cast<u8>(255 - (minDistance & 255));
            }
        }
    }

    Entry m_entries[IMG_PALETTE_ENTRIES];
    u32 m_count = 0;
    u16 m_starts[CELL_COUNT + 1];  // index of each cell's first candidate
    u8 m_candidates[IMG_PALETTE_ENTRIES * MAX_CELLS_PER_ENTRY + CELL_COUNT];
};

void BuildInverse(const u32 palette[IMG_PALETTE_ENTRIES], ImgInversePalette * inverse) {
    const CellGrid grid(palette);
    const u32 * widen5 = g_imgPrecTable.data() + IMG_PREC_5_TO_8;
    const u32 * widen6 = g_imgPrecTable.data() + IMG_PREC_6_TO_8;
    for (u32 code = 0; code < 65536; code++)
        inverse->entries[code] =
            grid.FindNearest(static_cast<i32>(widen5[code >> 11]), static_cast<i32>(widen6[code >> 5 & 63]),
                             static_cast<i32>(widen5[code & 31]));
    // The first entry wins a tie, so a fully opaque palette yields index 0.
    const u32 * mostTransparent = std::min_element(palette, palette + IMG_PALETTE_ENTRIES,
                                                   [](u32 a, u32 b) { return a >> 24 < b >> 24; });
    inverse->transparent = static_cast<u8>(mostTransparent - palette);
}

struct SharedInverse {
    ImgInversePalette inverse;  // must be the first member: ImgPalDestroyInverse casts its address back
    u32 palette[IMG_PALETTE_ENTRIES];
    // Changed only under s_lock once the object is shared.
    u32 refCount;
};

CritSect s_lock;
SharedInverse * s_lastInverse;  // the last inverse palette; this pointer owns a reference

void Release(SharedInverse * sharedInverse) {
    if (sharedInverse && --sharedInverse->refCount == 0) MemFree(sharedInverse);
}

const ImgInversePalette * AcquireLastInverse(const u32 palette[IMG_PALETTE_ENTRIES]) {
    CritSectGuard guard(&s_lock);
    if (!s_lastInverse || MemCmp(s_lastInverse->palette, palette, sizeof s_lastInverse->palette) != 0)
        return nullptr;
    s_lastInverse->refCount++;
    return &s_lastInverse->inverse;
}

}  // namespace

// Two threads may build the same palette at once. Both results are valid: the later one replaces
// the other in the cache, while the replaced one lives on until its caller releases it.
const ImgInversePalette * ImgPalCreateInverse(const u32 palette[IMG_PALETTE_ENTRIES]) {
    if (const ImgInversePalette * last = AcquireLastInverse(palette)) return last;
    SharedInverse * sharedInverse = static_cast<SharedInverse *>(MemAlloc(sizeof(SharedInverse)));
    MemCopy(sharedInverse->palette, palette, sizeof sharedInverse->palette);
    sharedInverse->refCount = 2;  // for the caller and s_lastInverse
    BuildInverse(palette, &sharedInverse->inverse);
    CritSectGuard guard(&s_lock);
    Release(std::exchange(s_lastInverse, sharedInverse));
    return &sharedInverse->inverse;
}

// Normally leaves a table that is still cached in memory: create sets the count to 2, this lowers
// it to 1, and the next create with the same palette raises it again.
void ImgPalDestroyInverse(const ImgInversePalette * inverse) {
    if (!VERIFY(inverse)) return;
    CritSectGuard guard(&s_lock);
    Release(reinterpret_cast<SharedInverse *>(const_cast<ImgInversePalette *>(inverse)));
}

bool ImgPalHasAlpha(const u32 palette[IMG_PALETTE_ENTRIES]) {
    return std::any_of(palette, palette + IMG_PALETTE_ENTRIES, [](u32 color) { return color >> 24 != 255; });
}
