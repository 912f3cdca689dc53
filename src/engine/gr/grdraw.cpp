// From models to batches of draws.
//
// Every visible submodel goes into the list of its sort group. Each list is put in order, lights are given
// out, and the draws are written one behind the other, with a record in between wherever the shader or the
// textures change. A batch ends where the device's light slots do.
#include "engine/gr/grdevint.h"
#include "engine/gr/grmodelint.h"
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

// --- The nearest depth of each shader and each set of textures ----------------------------------------

class GrNearestDepths {
public:
    void Reset() {
        for (f32 & depth : m_depths) depth = std::numeric_limits<f32>::infinity();
    }
    void Lower(u32 id, f32 depth) {
        Grow(id, std::numeric_limits<f32>::infinity());
        m_depths.Data()[id] = std::min(m_depths.Data()[id], depth);
    }
    void Cover(u32 id) { Grow(id, 0); }
    f32  Get(u32 id) const { return m_depths[id]; }

    // Numbers the ids that were asked for by depth, then by id.
    void Rank(TArray<u32> * ids) {
        std::sort(ids->begin(), ids->end(), [this](u32 a, u32 b) {
            return m_depths.Data()[a] != m_depths.Data()[b] ? m_depths.Data()[a] < m_depths.Data()[b] : a < b;
        });
        m_ranks.SetCount(m_depths.Count());
        for (u32 i = 0; i < ids->Count(); ++i) m_ranks.Data()[(*ids)[i]] = i;
    }
    u32 GetRank(u32 id) const { return m_ranks.Data()[id]; }

private:
    void Grow(u32 id, f32 depth) {
        const u32 former = m_depths.Count();
        if (id < former) return;
        m_depths.SetCount(id + 1);
        std::fill(m_depths.begin() + former, m_depths.end(), depth);
    }

    TArray<f32> m_depths;
    TArray<u32> m_ranks;
};

static TArray<GrSubmodel *> s_groups[GR_SORTS];
static GrNearestDepths      s_shaderDepths;
static GrNearestDepths      s_collageDepths;

static void FindNearestDepths(bool keep) {
    if (!keep) {
        s_shaderDepths.Reset();
        s_collageDepths.Reset();
    }
    for (const TArray<GrSubmodel *> & group : s_groups) {
        for (const GrSubmodel * item : group) {
            if (keep) {
                s_shaderDepths.Cover(item->shaderId);
                s_collageDepths.Cover(item->collageId);
            } else {
                s_shaderDepths.Lower(item->shaderId, item->depth);
                s_collageDepths.Lower(item->collageId, item->depth);
            }
        }
    }
}

// --- Order ----------------------------------------------------------------------------------------

// Everything that decides the order of two items, packed so that one comparison settles it.
struct GrDrawKey {
    u64          high;
    u64          low;
    GrSubmodel * item;

    bool IsAfter(const GrDrawKey & other) const {
        return high != other.high ? high > other.high : low > other.low;
    }
};

static u64 Pack(u32 high, u32 low) { return u64{high} << 32 | low; }

static GrDrawKey MakeKey(GrSubmodel * item, GrSortType type) {
    const u32 state = item->model->state->Id();
    switch (type) {
    case SORT_NEAREST:
        return {Pack(s_shaderDepths.GetRank(item->shaderId), s_collageDepths.GetRank(item->collageId)), state,
                item};
    case SORT_FAR_FIRST:
        // The bits of floats that are not negative are in the order of their values.
        return {Pack(~std::bit_cast<u32>(item->depth + 0.0f), item->shaderId), Pack(item->collageId, state),
                item};
    default: return {Pack(item->shaderId, item->collageId), state, item};
    }
}

// Equal items come out in the order that this way of sorting gives them, and players see it: a good part of
// the interface lies at one depth. So it is not the library's sort.
static void Sort(GrDrawKey * keys, u32 count) {
    struct Range {
        u32 low;
        u32 high;
        u32 Count() const { return high - low; }
    };
    Range stack[32];  // of the larger parts: enough for any count
    u32   depth = 0;
    Range range = {0, count};
    while (range.Count() >= 2) {
        std::swap(keys[range.low], keys[range.low + range.Count() / 2]);
        const GrDrawKey pivot = keys[range.low];
        u32             i = range.low;
        u32             j = range.high;
        for (;;) {
            do ++i;
            while (i < range.high && !keys[i].IsAfter(pivot));
            do --j;
            while (j > range.low && !pivot.IsAfter(keys[j]));
            if (j < i) break;
            std::swap(keys[i], keys[j]);
        }
        std::swap(keys[range.low], keys[j]);
        Range smaller = {range.low, j};
        Range larger = {i, range.high};
        if (smaller.Count() >= larger.Count()) std::swap(smaller, larger);
        if (larger.Count() >= 2) stack[depth++] = larger;
        range = smaller.Count() >= 2 ? smaller : depth ? stack[--depth] : Range{0, 0};
    }
}

static void AddIds(const TArray<GrSubmodel *> & group, TArray<u32> * shaders, TArray<u32> * collages) {
    for (const GrSubmodel * item : group) {
        shaders->Add(item->shaderId);
        collages->Add(item->collageId);
    }
}

static void Distinct(TArray<u32> * ids) {
    std::sort(ids->begin(), ids->end());
    ids->SetCount(static_cast<u32>(std::unique(ids->begin(), ids->end()) - ids->begin()));
}

static void RankNearest() {
    static TArray<u32> s_shaders;
    static TArray<u32> s_collages;
    s_shaders.Clear();
    s_collages.Clear();
    for (u32 group = 0; group < GR_SORTS; ++group) {
        if (s_sortType[group] == SORT_NEAREST) AddIds(s_groups[group], &s_shaders, &s_collages);
    }
    Distinct(&s_shaders);
    Distinct(&s_collages);
    s_shaderDepths.Rank(&s_shaders);
    s_collageDepths.Rank(&s_collages);
}

// All items of all groups, in the order of drawing.
static const TArray<GrDrawKey> & SortGroups() {
    static TArray<GrDrawKey> s_items;
    s_items.Clear();
    VERIFY(s_groups[GR_SORT_DEFAULT].IsEmpty());
    RankNearest();
    for (u32 group = 1; group < GR_SORTS; ++group) {
        const u32 first = s_items.Count();
        const u32 count = s_groups[group].Count();
        s_items.SetCount(first + count);
        GrDrawKey * keys = s_items.Data() + first;
        for (u32 i = 0; i < count; ++i) keys[i] = MakeKey(s_groups[group].Data()[i], s_sortType[group]);
        Sort(keys, count);
    }
    return s_items;
}

// --- Batches --------------------------------------------------------------------------------------

static bool IsLit(const GrDevice & device, const GrSubmodel & item) {
    if (!device.LightsAll() && !(item.shaderFlags & GR_SHADER_LIT)) return false;
    return !item.dynaset || item.dynaset->GetFvf() & GR_FVF_NORMAL;
}

// Gives lights to items from `first` on; where the slots are used up, the next batch begins.
static u32 LightBatch(GrDevice * device, const TArray<GrDrawKey> & items, u32 first) {
    u32 usedSlots = 0;
    u32 at = first;
    for (; at < items.Count(); ++at) {
        GrSubmodel & item = *items.Data()[at].item;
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
    auto *    draw =
        static_cast<DdiCmdDraw *>(device->m_queues.Alloc(GR_QUEUE_FRAME, type, sizeof(DdiCmdDraw), bytes));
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

static void WriteBatch(GrDevice * device, const GrDrawKey * items, u32 count) {
    TArray<u8> & queue = device->m_queues.bytes[device->m_queues.Open(GR_QUEUE_FRAME)];
    const u32    start = queue.Count();
    u32          shader = DDI_INVALID_ID;
    u32          collage = DDI_INVALID_ID;
    u32          group = 0;
    u32          sequence = 0;
    GrDeviceAllocCommand<DdiCmdBatch>(device);
    for (u32 i = 0; i < count; ++i) {
        const GrSubmodel & item = *items[i].item;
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

void GrDeviceDrawModels(HGrDevice handle, u32 count, const HGrModel * models, u32 flags) {
    static constexpr u32 ALL_GROUPS = ~0u;
    GrDevice *           device = GrDeviceOfHandle(handle);
    if (!device) return;
    GrDeviceBeginSubFrame(device);
    GrPerfCount(GR_COUNTER_DRAWS, 1);
    GrPerfCount(GR_COUNTER_MODELS, count);
    for (TArray<GrSubmodel *> & group : s_groups) group.Clear();
    const u32 shaderLevel = GrDeviceGetShaderLevel(device->Id());
    for (u32 i = 0; i < count; ++i) {
        if (GrModel * model = GrModelOfHandle(models[i]))
            model->AddToRender(device, shaderLevel, ALL_GROUPS, flags, s_groups);
    }
    FindNearestDepths(flags & GR_DRAW_KEEP_DEPTHS);
    const TArray<GrDrawKey> & items = SortGroups();
    for (u32 first = 0; first < items.Count();) {
        const u32 end = LightBatch(device, items, first);
        WriteBatch(device, items.Data() + first, end - first);
        first = end;
    }
}
