/*
 * Holds the definitions of performance graphs and passes their values to the back end. Creation
 * copies names and colors, so the caller's definition may be temporary. Values travel as a command
 * in the frame queue of the default device, which refers to the graph by id. With this id, the
 * back end fetches the description and stores the state of the toggles.
 */
#include "base/rtl/prop.h"
#include "base/rtl/str.h"
#include "engine/gr/core/grdevint.h"
#include "engine/gr/core/grperf.h"
#include "engine/gr/core/grqueue.h"

// Each toggle is one bit of a u32.
static constexpr u32 MAX_TOGGLES = 32;

// Owns its strings: each is duplicated on construction and freed with the list.
struct GrNameList {
    TArray<char16_t *> names;

    GrNameList(const char16_t * const * source, u32 count) {
        for (u32 i = 0; i < count; ++i) names.Add(StrDup(source[i]));
    }
    ~GrNameList() {
        for (char16_t * name : names) MemFree(name);
    }
};

class GrPerfGraph : public GrIdObject {
public:
    static constexpr DdiIdType ID_TYPE = DDI_ID_PERF_GRAPH;
    static constexpr u32 ACCESS_KEY = HandleKey("grpg");

    explicit GrPerfGraph(const GrPerfGraphDef & def)
        : GrIdObject(ID_TYPE), title(&def.title, 1), seriesNames(def.seriesNames, def.seriesCount),
          toggleNames(def.toggleNames, def.toggleCount), minimum(def.minimum), maximum(def.maximum) {
        seriesColors.AddArray(def.seriesColors, def.seriesCount);
    }

    // A list of one name, so that the title is copied and freed like the others.
    GrNameList title;
    GrNameList seriesNames;
    GrNameList toggleNames;
    TArray<u32> seriesColors;
    f32 minimum;
    f32 maximum;
    // All toggles start switched on.
    u32 toggles = ~0u;
};

GrPerfGraph * IGrPerfGraphCreate(const GrPerfGraphDef & def) {
    if (!VERIFY(def.title) || !VERIFY(def.seriesCount) || !VERIFY(def.seriesNames) ||
        !VERIFY(def.seriesColors) || !VERIFY(def.toggleCount <= MAX_TOGGLES))
        return nullptr;
    auto * graph = new GrPerfGraph(def);
    // This reference belongs to the caller, who gives it up with IGrPerfGraphRelease.
    graph->AddRef();
    return graph;
}

void IGrPerfGraphRelease(GrPerfGraph * graph) {
    if (graph) graph->Release();
}

void IGrPerfGraphSetValues(GrPerfGraph * graph, const f32 * values) {
    GrDevice * device = GrDeviceGetDefault();
    // Without a device there is no queue, and the values are dropped.
    if (!device) return;
    const u32 count = graph->seriesColors.Count();
    const u32 bytes = count * static_cast<u32>(sizeof(f32));
    // The values are stored behind the command: three series need 12 extra bytes. Since they are
    // copied, the caller may reuse its array at once.
    auto * command = GrDeviceAllocCommand<DdiCmdPerfGraphValues>(device, GR_QUEUE_FRAME, bytes);
    command->graph = graph->Id();
    command->count = count;
    MemCopy(command->Values(), values, bytes);
}

HGrPerfGraph GrPerfGraphCreate(const GrPerfGraphDef & def) {
    VERIFY(PropIsInteractive());
    // The local reference keeps the graph alive after the Release below, until the handle has been
    // created. It ends when the function returns.
    GrRef<GrPerfGraph> graph(IGrPerfGraphCreate(def));
    if (!graph) return nullptr;
    graph->Release();  // IGrPerfGraphCreate has added a reference for its caller
    return HandleCreate<HGrPerfGraph>(graph.Get(), GrPerfGraph::ACCESS_KEY);
}

void GrPerfGraphSetValues(HGrPerfGraph handle, const f32 * values) {
    auto * graph = GrIdDeref<GrPerfGraph>(handle);
    if (graph && VERIFY(values)) IGrPerfGraphSetValues(graph, values);
}

// The description points into the graph's own arrays, so it must not be used once the graph is
// destroyed. For an id without a graph, only the two counts are set, and the other fields keep
// their content.
void DdiPerfGraphGetDescription(u32 id, DdiPerfGraph * description) {
    // The back end may still display a graph that was destroyed.
    const auto * graph = static_cast<GrPerfGraph *>(IdMgrGet(DDI_ID_PERF_GRAPH, id));
    if (!graph) {
        description->seriesCount = 0;
        description->toggleCount = 0;
        return;
    }
    *description = {.title = graph->title.names[0],
                    .seriesCount = graph->seriesColors.Count(),
                    .toggleCount = graph->toggleNames.names.Count(),
                    .seriesNames = graph->seriesNames.names.Data(),
                    .seriesColors = graph->seriesColors.Data(),
                    .minimum = graph->minimum,
                    .maximum = graph->maximum,
                    .toggleNames = graph->toggleNames.names.Data(),
                    .toggles = graph->toggles};
}

// Replaces the whole mask. Unlike in DdiPerfGraphGetDescription, an id without a graph is reported
// as an error.
void DdiPerfGraphSetToggles(u32 id, u32 toggles) {
    if (auto * graph = GrIdDerefId<GrPerfGraph>(id)) graph->toggles = toggles;
}
