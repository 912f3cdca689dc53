#include "engine/gr/img/imgpal.h"
#include "base/os/system/lock.h"
#include "base/rtl/mem.h"
#include "engine/gr/img/imgprec.h"
#include <algorithm>
#include <utility>

namespace {

// Space is cut into cells of 32 levels a side that overlap by half. The nearest entry of a colour is
// looked for among the entries inside the one cell whose middle is next to the colour.
constexpr u32 CELLS = 15;
constexpr u32 CELL_STEP = 16;
constexpr u32 MAX_CELLS_PER_ENTRY = 8;

struct Entry {
    i32 channels[3];  // red, green, blue
    u8 index;
};

constexpr i32 Square(i32 value) { return value * value; }

i32 Distance(const Entry & entry, i32 red, i32 green, i32 blue) {
    return Square(entry.channels[0] - red) + Square(entry.channels[1] - green) +
           Square(entry.channels[2] - blue);
}

class CellGrid {
public:
    explicit CellGrid(const u32 palette[IMG_PALETTE_ENTRIES]) {
        for (u32 i = 0; i < IMG_PALETTE_ENTRIES; i++) {
            u32 color = palette[i];
            if (color >> 31)
                m_entries[m_count++] = {{static_cast<i32>(color >> 16 & 0xFF),
                                         static_cast<i32>(color >> 8 & 0xFF), static_cast<i32>(color & 0xFF)},
                                        static_cast<u8>(i)};
        }
        CountAndFill();
    }

    // Of equally near entries the first.
    u8 FindNearest(i32 red, i32 green, i32 blue) const {
        u32 cell = (CellNextTo(red) * CELLS + CellNextTo(green)) * CELLS + CellNextTo(blue);
        u32 first = m_starts[cell], end = m_starts[cell + 1];
        if (end == first + 1) return m_entries[m_candidates[first]].index;  // as in most cells
        u8 nearest = 0;
        i32 least = 0x7FFFFFFF;
        for (u32 i = first; i < end; i++) {
            const Entry & entry = m_entries[m_candidates[i]];
            i32 distance = Distance(entry, red, green, blue);
            if (distance >= least) continue;
            least = distance;
            nearest = entry.index;
        }
        return nearest;
    }

private:
    static u32 CellNextTo(i32 value) {
        return static_cast<u32>(std::clamp((value + 8) / 16 - 1, 0, i32{CELLS} - 1));
    }

    template <class Visit>
    void ForEachCellOf(const Entry & entry, Visit visit) {
        auto first = [&](u32 c) {
            return static_cast<u32>(std::max(entry.channels[c] / i32{CELL_STEP} - 1, 0));
        };
        auto last = [&](u32 c) {
            return std::min(static_cast<u32>(entry.channels[c]) / CELL_STEP, CELLS - 1);
        };
        for (u32 red = first(0); red <= last(0); red++)
            for (u32 green = first(1); green <= last(1); green++)
                for (u32 blue = first(2); blue <= last(2); blue++)
                    visit((red * CELLS + green) * CELLS + blue);
    }

    void CountAndFill() {
        u16 counts[CELLS * CELLS * CELLS] = {};
        for (u32 i = 0; i < m_count; i++) ForEachCellOf(m_entries[i], [&](u32 cell) { counts[cell]++; });
        u16 ends[CELLS * CELLS * CELLS];
        u16 start = 0;
        for (u32 cell = 0; cell < CELLS * CELLS * CELLS; cell++) {
            m_starts[cell] = ends[cell] = start;
            start = static_cast<u16>(start + std::max<u32>(counts[cell], m_count != 0));
        }
        m_starts[CELLS * CELLS * CELLS] = start;
        for (u32 i = 0; i < m_count; i++)
            ForEachCellOf(m_entries[i], [&](u32 cell) { m_candidates[ends[cell]++] = static_cast<u8>(i); });
        if (m_count) FillEmptyCells(counts);
    }

    // With the entry nearest to the middle of the cell; of equally near ones the last. Distances stand above the
    // place in the palette, counted from its end, so that one comparison decides.
    void FillEmptyCells(const u16 counts[CELLS * CELLS * CELLS]) {
        constexpr i32 FAR = 1 << 28;
        i32 toMiddle[3][CELLS][IMG_PALETTE_ENTRIES];
        for (u32 c = 0; c < 3; c++)
            for (u32 step = 0; step < CELLS; step++)
                for (u32 i = 0; i < IMG_PALETTE_ENTRIES; i++) {
                    i32 middle = static_cast<i32>((step + 1) * CELL_STEP);
                    toMiddle[c][step][i] = i < m_count ? Square(m_entries[i].channels[c] - middle) << 8 : FAR;
                }
        for (u32 redGreen = 0; redGreen < CELLS * CELLS; redGreen++) {
            i32 keys[IMG_PALETTE_ENTRIES];
            for (i32 i = 0; i < i32{IMG_PALETTE_ENTRIES}; i++)
                keys[i] = toMiddle[0][redGreen / CELLS][i] + toMiddle[1][redGreen % CELLS][i] + 255 - i;
            for (u32 blue = 0; blue < CELLS; blue++) {
                u32 cell = redGreen * CELLS + blue;
                if (counts[cell]) continue;
                i32 least = FAR;
                for (u32 i = 0; i < IMG_PALETTE_ENTRIES; i++)
                    least = std::min(least, keys[i] + toMiddle[2][blue][i]);
                m_candidates[m_starts[cell]] = static_cast<u8>(255 - (least & 255));
            }
        }
    }

    Entry m_entries[IMG_PALETTE_ENTRIES];
    u32 m_count = 0;
    u16 m_starts[CELLS * CELLS * CELLS + 1];  // of each cell in the candidates
    u8 m_candidates[IMG_PALETTE_ENTRIES * MAX_CELLS_PER_ENTRY + CELLS * CELLS * CELLS];
};

void BuildInverse(const u32 palette[IMG_PALETTE_ENTRIES], ImgInversePalette * inverse) {
    const CellGrid grid(palette);
    const u32 * widen5 = g_imgPrecTable.data() + IMG_PREC_5_TO_8;
    const u32 * widen6 = g_imgPrecTable.data() + IMG_PREC_6_TO_8;
    for (u32 code = 0; code < 65536; code++)
        inverse->entries[code] =
            grid.FindNearest(static_cast<i32>(widen5[code >> 11]), static_cast<i32>(widen6[code >> 5 & 63]),
                             static_cast<i32>(widen5[code & 31]));
    const u32 * clearest = std::min_element(palette, palette + IMG_PALETTE_ENTRIES,
                                            [](u32 a, u32 b) { return a >> 24 < b >> 24; });
    inverse->transparent = static_cast<u8>(clearest - palette);
}

struct Shared {
    ImgInversePalette inverse;  // first, so that its address is ours
    u32 palette[IMG_PALETTE_ENTRIES];
    u32 users;
};

CritSect s_lock;
Shared * s_last;  // one of its users is this pointer

void Release(Shared * shared) {
    if (shared && --shared->users == 0) MemFree(shared);
}

const ImgInversePalette * UseLast(const u32 palette[IMG_PALETTE_ENTRIES]) {
    CritSectGuard guard(&s_lock);
    if (!s_last || MemCmp(s_last->palette, palette, sizeof s_last->palette) != 0) return nullptr;
    s_last->users++;
    return &s_last->inverse;
}

}  // namespace

const ImgInversePalette * ImgPalCreateInverse(const u32 palette[IMG_PALETTE_ENTRIES]) {
    if (const ImgInversePalette * last = UseLast(palette)) return last;
    Shared * shared = static_cast<Shared *>(MemAlloc(sizeof(Shared)));
    MemCopy(shared->palette, palette, sizeof shared->palette);
    shared->users = 2;
    BuildInverse(palette, &shared->inverse);
    CritSectGuard guard(&s_lock);
    Release(std::exchange(s_last, shared));
    return &shared->inverse;
}

void ImgPalDestroyInverse(const ImgInversePalette * inverse) {
    if (!VERIFY(inverse)) return;
    CritSectGuard guard(&s_lock);
    Release(reinterpret_cast<Shared *>(const_cast<ImgInversePalette *>(inverse)));
}

bool ImgPalHasAlpha(const u32 palette[IMG_PALETTE_ENTRIES]) {
    return std::any_of(palette, palette + IMG_PALETTE_ENTRIES, [](u32 color) { return color >> 24 != 255; });
}
