// From models to batches of draws.
//
// Every visible submodel goes into the list of its sort group. Each list is put in order, lights are given
// out, and the draws are written one behind the other, with a record in between wherever the shader or the
// textures change. A batch ends where the device's light slots do.
#include "engine/gr/core/grdevint.h"
#include "engine/gr/math/grsort.h"
#include "engine/gr/model/grmodelint.h"
#include <bit>
#include <limits>

enum GrSortType : u8 {
    SORT_NONE,     // group 0 stays empty
    SORT_NEAREST,  // by shader and textures, those with the nearest draw first: little to change and to overdraw
    SORT_FAR_FIRST,  // strictly by depth: what is behind shows through
    SORT_STATE,      // by shader and textures alone
};

static constexpr GrSortType s_sortType[GR_SORTS] = {
    SORT_NONE,      SORT_NEAREST,   SORT_NEAREST,   SORT_NEAREST,   SORT_FAR_FIRST, SORT_FAR_FIRST,
    SORT_FAR_FIRST, SORT_FAR_FIRST, SORT_FAR_FIRST, SORT_FAR_FIRST, SORT_FAR_FIRST, SORT_FAR_FIRST,
    SORT_STATE,     SORT_STATE,     SORT_STATE,     SORT_FAR_FIRST, SORT_FAR_FIRST};

// --- The nearest depth of each shader and each set of textures ------------------------------------

// There are many more ids than a call draws, and many calls in a frame: each clears only what the last one wrote.
class GrNearestDepths {  // by id
public:
    void Reset() {
        for (const u32 id : m_lowered) m_depths.Data()[id] = NOWHERE;
        m_lowered.Clear();
    }
    void Lower(u32 id, f32 depth) {
        Grow(&m_depths, id + 1, NOWHERE);
        f32 & nearest = m_depths.Data()[id];
        if (nearest == NOWHERE) m_lowered.Add(id);
        nearest = std::min(nearest, depth);
    }
    void Cover(u32 id) {  // one that was not there yet is nearest
        while (m_depths.Count() <= id) m_lowered.Add(m_depths.Add(0));
    }
    f32 Get(u32 id) const { return m_depths[id]; }

    // Numbers the ids that take part by their depth, equal ones by id.
    void BeginRanks() {
        for (const u32 id : m_ids) m_ranks.Data()[id] = DDI_INVALID_ID;
        m_ids.Clear();
        Grow(&m_ranks, m_depths.Count(), DDI_INVALID_ID);
    }
    void TakePart(u32 id) {
        if (std::exchange(m_ranks.Data()[id], 0) == DDI_INVALID_ID) m_ids.Add(id);
    }
    void EndRanks() {
        std::sort(m_ids.begin(), m_ids.end(), [depths = m_depths.Data()](u32 a, u32 b) {
            return depths[a] != depths[b] ? depths[a] < depths[b] : a < b;
        });
        for (u32 i = 0; i < m_ids.Count(); ++i) m_ranks.Data()[m_ids.Data()[i]] = i;
    }
    u32 GetRank(u32 id) const { return m_ranks.Data()[id]; }

private:
    static constexpr f32 NOWHERE = std::numeric_limits<f32>::infinity();

    template <class T>
    static void Grow(TArray<T> * values, u32 count, T value) {
        const u32 previous = values->Count();
        if (count <= previous) return;
        values->SetCount(count);
        std::fill(values->begin() + previous, values->end(), value);
    }

    TArray<f32> m_depths;
    TArray<u32> m_lowered;  // the ids that have a depth
    TArray<u32> m_ranks;
    TArray<u32> m_ids;
};

static TArray<GrDrawable> s_groups[GR_SORTS];
static GrNearestDepths s_shaderDepths;
static GrNearestDepths s_collageDepths;

static void FindNearestDepths(bool keep) {
    if (!keep) {
        s_shaderDepths.Reset();
        s_collageDepths.Reset();
    }
    for (const TArray<GrDrawable> & group : s_groups) {
        for (const GrDrawable & item : group) {
            if (keep) {
                s_shaderDepths.Cover(item.shader);
                s_collageDepths.Cover(item.collage);
            } else {
                s_shaderDepths.Lower(item.shader, item.depth);
                s_collageDepths.Lower(item.collage, item.depth);
            }
        }
    }
}

static void RankNearest() {
    s_shaderDepths.BeginRanks();
    s_collageDepths.BeginRanks();
    for (u32 group = 0; group < GR_SORTS; ++group) {
        if (s_sortType[group] != SORT_NEAREST) continue;
        for (const GrDrawable & item : s_groups[group]) {
            s_shaderDepths.TakePart(item.shader);
            s_collageDepths.TakePart(item.collage);
        }
    }
    s_shaderDepths.EndRanks();
    s_collageDepths.EndRanks();
}

// --- Order ----------------------------------------------------------------------------------------

struct GrDrawItem {
    u64 key;  // what decides first
    GrSubmodel * submodel;
};

static u64 PackState(u32 shader, u32 collage, u32 state) {  // no type of object ever has two million ids
    return u64{shader} << 42 | u64{collage} << 21 | state;
}

static u64 MakeKey(const GrDrawable & item, GrSortType type) {
    switch (type) {
    case SORT_NEAREST:
        return PackState(s_shaderDepths.GetRank(item.shader), s_collageDepths.GetRank(item.collage),
                         item.state);
    case SORT_FAR_FIRST:
        // The bits of floats that are not negative are in the order of their values.
        return u64{~std::bit_cast<u32>(item.depth + 0.0f)} << 32 | item.shader;
    default: return PackState(item.shader, item.collage, item.state);
    }
}

static bool IsAfter(const GrDrawItem & a, const GrDrawItem & b) {
    if (a.key != b.key) return a.key > b.key;
    const GrSubmodel & first = *a.submodel;
    const GrSubmodel & second = *b.submodel;
    if (first.collageId != second.collageId) return first.collageId > second.collageId;
    return first.model->state->Id() > second.model->state->Id();
}

// Equal items come out in the order that this way of sorting gives them, and players see it: a good part of
// the interface lies at one depth. So no other sort will do there.
static void SortByDepth(GrDrawItem * items, u32 count) {
    struct Range {
        u32 low;
        u32 high;
        u32 Count() const { return high - low; }
    };
    Range stack[32];  // of the larger parts: enough for any count
    u32 depth = 0;
    Range range = {0, count};
    while (range.Count() >= 2) {
        std::swap(items[range.low], items[range.low + range.Count() / 2]);
        const GrDrawItem pivot = items[range.low];
        u32 i = range.low;
        u32 j = range.high;
        for (;;) {
            do ++i;
            while (i < range.high && !IsAfter(items[i], pivot));
            do --j;
            while (j > range.low && !IsAfter(pivot, items[j]));
            if (j < i) break;
            std::swap(items[i], items[j]);
        }
        std::swap(items[range.low], items[j]);
        Range smaller = {range.low, j};
        Range larger = {i, range.high};
        if (smaller.Count() >= larger.Count()) std::swap(smaller, larger);
        if (larger.Count() >= 2) stack[depth++] = larger;
        range = smaller.Count() >= 2 ? smaller : depth ? stack[--depth] : Range{0, 0};
    }
}

static bool HasEqualKeys(const GrDrawItem * items, u32 count) {
    return std::adjacent_find(items, items + count, [](const GrDrawItem & a, const GrDrawItem & b) {
               return a.key == b.key;
           }) != items + count;
}

static void SortGroup(const TArray<GrDrawable> & group, GrSortType type, GrDrawItem * items) {
    const u32 count = group.Count();
    const auto fill = [&] {
        for (u32 i = 0; i < count; ++i) items[i] = {MakeKey(group.Data()[i], type), group.Data()[i].submodel};
    };
    fill();
    if (count < 2) return;
    static TArray<GrDrawItem> s_scratch;
    GrSortByKey(items, count, &s_scratch);
    if (type != SORT_FAR_FIRST || !HasEqualKeys(items, count)) return;
    fill();
    SortByDepth(items, count);
}

// All items of all groups, in the order of drawing.
static const TArray<GrDrawItem> & SortGroups() {
    static TArray<GrDrawItem> s_items;
    s_items.Clear();
    VERIFY(s_groups[GR_SORT_DEFAULT].IsEmpty());
    RankNearest();
    for (u32 group = 1; group < GR_SORTS; ++group)
        SortGroup(s_groups[group], s_sortType[group], s_items.AddUninit(s_groups[group].Count()));
    return s_items;
}

// --- Batches --------------------------------------------------------------------------------------

static bool IsLit(const GrDevice & device, const GrSubmodel & item) {
    if (!device.IsLightingForced() && !(item.shaderFlags & GR_SHADER_LIT)) return false;
    return !item.dynaset || item.dynaset->GetFvf() & GR_FVF_NORMAL;
}

// Gives lights to items from `first` on; where the slots are used up, the next batch begins.
static u32 LightBatch(GrDevice * device, const TArray<GrDrawItem> & items, u32 first) {
    u32 usedSlots = 0;
    u32 at = first;
    for (; at < items.Count(); ++at) {
        GrSubmodel & item = *items.Data()[at].submodel;
        item.lightMask = 0;
        if (!IsLit(*device, item)) continue;
        const GrModel & model = *item.model;
        if (!GrLightGather(device, model.lightZone, model.privateLights, item.bound, &item.lightMask,
                           &usedSlots) &&
            at != first)
            break;  // the first one keeps what it got
    }
    return at;
}

static void WriteDraw(GrDevice * device, const GrSubmodel & item, u32 sequence) {
    const u32 bytes = item.constants.Count() * static_cast<u32>(sizeof(DdiConstant));
    const u32 type = item.dynaset ? DDI_CMD_DRAW_DYNASET : DDI_CMD_DRAW_GEOSET;
    auto * draw = device->m_queues.Alloc<DdiCmdDraw>(GR_QUEUE_FRAME, type, bytes);
    draw->model = item.model->Id();
    draw->submodel = item.index;
    draw->geometry = item.dynaset ? item.dynaset->Id() : item.geoset->Id();
    draw->state = item.model->state->Id();
    draw->flags = item.materialFlags;
    draw->color = item.materialFlags & GR_MATERIAL_HALF_COLOR ? item.color >> 1 & 0x7F7F7F7F : item.color;
    draw->sequence = sequence;
    draw->lightMask = item.lightMask;
    draw->constantCount = item.constants.Count();
    MemCopy(draw->Constants(), item.constants.Data(), bytes);
}

static void WriteBatch(GrDevice * device, const GrDrawItem * items, u32 count) {
    TArray<u8> & queue = device->m_queues.bytes[device->m_queues.Open(GR_QUEUE_FRAME)];
    const u32 start = queue.Count();
    u32 shader = DDI_INVALID_ID;
    u32 collage = DDI_INVALID_ID;
    u32 group = 0;
    u32 sequence = 0;
    GrDeviceAllocCommand<DdiCmdBatch>(device);
    for (u32 i = 0; i < count; ++i) {
        const GrSubmodel & item = *items[i].submodel;
        if (std::exchange(shader, item.shaderId) != item.shaderId) {
            auto * select = GrDeviceAllocCommand<DdiCmdShader>(device);
            select->shader = item.shaderId;
            select->flags = item.shaderFlags;
        }
        if (std::exchange(collage, item.collageId) != item.collageId) {
            auto * select = GrDeviceAllocCommand<DdiCmdCollage>(device);
            select->collage = item.collageId;
            select->nearestDepth = s_collageDepths.Get(item.collageId);
        }
        if (std::exchange(group, item.sortOrder) != item.sortOrder || s_sortType[group] == SORT_FAR_FIRST)
            ++sequence;
        WriteDraw(device, item, sequence);
    }
    // The queue may have moved while it grew.
    reinterpret_cast<DdiCmdBatch *>(queue.Data() + start)->batchBytes = queue.Count() - start;
}

// Models lie all over the memory: those to come are on their way while one is looked at.
static void FetchAhead(const HGrModel * models, u32 count, u32 i) {
    constexpr u32 HANDLE = 12, OBJECT = 6, LINE = 64;
    if (i + HANDLE < count) __builtin_prefetch(models[i + HANDLE]);
    if (i + OBJECT >= count || !models[i + OBJECT]) return;
    const u8 * object = reinterpret_cast<const u8 *>(models[i + OBJECT]->object);
    for (u32 at = 0; at < sizeof(GrModel); at += LINE) __builtin_prefetch(object + at);
}

void GrDeviceDrawModels(HGrDevice handle, u32 count, const HGrModel * models, u32 flags) {
    static constexpr u32 ALL_GROUPS = ~0u;
    GrDevice * device = GrDeviceFromHandle(handle);
    if (!device) return;
    GrDeviceBeginSubFrame(device);
    GrPerfCount(GR_COUNTER_DRAWS, 1);
    GrPerfCount(GR_COUNTER_MODELS, count);
    for (TArray<GrDrawable> & group : s_groups) group.Clear();
    const u32 shaderLevel = GrDeviceGetShaderLevel(device->Id());
    for (u32 i = 0; i < count; ++i) {
        FetchAhead(models, count, i);
        if (GrModel * model = GrModelFromHandle(models[i]))
            model->AddToRender(device, shaderLevel, ALL_GROUPS, flags, s_groups);
    }
    FindNearestDepths(flags & GR_DRAW_KEEP_DEPTHS);
    const TArray<GrDrawItem> & items = SortGroups();
    for (u32 first = 0; first < items.Count();) {
        const u32 end = LightBatch(device, items, first);
        WriteBatch(device, items.Data() + first, end - first);
        first = end;
    }
}
