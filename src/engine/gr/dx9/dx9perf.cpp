#include "engine/gr/dx9/dx9perf.h"
#include "base/rtl/str.h"
#include "engine/gr/dx9/dx9context.h"
#include "host/media/builtinfont.h"
#include <bit>
#include <cmath>
#include <memory>
#include <string>

const u32 TEXT_ROW_HEIGHT = 16;  // pixels
const u32 TEXT_WIDTH = 128;
const u32 TOGGLE_ROW_HEIGHT = 20;
const u32 GREY = 0xFF7F7F7F;
const u32 DISABLED_COLOR = 0xFFC0C0C0;
const f32 LEGEND_RIGHT_OFFSET = 124, LEGEND_WIDTH = 120;
const f32 PLOT_LEFT = 4, PLOT_RIGHT_OFFSET = 188;
const u32 PLOT_MARGINS = 192;
const u32 SCALE_ROWS = 10;  // labelled lines of a plot

enum : u32 {  // rows of PerfGraph::headers
    HEADER_TITLE,
    HEADER_LEGEND,
    HEADER_TOGGLES
};

struct LineVertex {
    f32 x, y, z, w;
    u32 color;
};
struct TextVertex {
    LineVertex vertex;
    f32 u, v;
};
static_assert(sizeof(LineVertex) == 20 && sizeof(TextVertex) == 28);

struct TextBlock {  // a texture with rows of text, and the quads that draw them
    IDirect3DTexture9 * texture = nullptr;
    u32 height = 1;
    std::vector<TextVertex> quads;

    ~TextBlock() { DxRelease(&texture); }
    void BuildTexture(IDirect3DDevice9 * device, const std::vector<std::u16string> & rows);
    void AddTextQuad(u32 row, f32 x, f32 y, u32 color);
};

struct PerfGraph {
    u32 id;
    u32 nextValueIndex = 0;  // index of the next value in each series
    Coord2u dims = {};       // frame size of the current layout
    bool needsLayout = true;
    f32 minimum, maximum;
    f32 top = 0, bottom = 0;
    std::vector<u32> colors;
    std::vector<std::vector<LineVertex>> series;
    std::vector<LineVertex> lines;  // two vertices per line
    u32 toggleCount, toggles;
    TextBlock headers, scale, seriesNames, toggleNames;
};

struct DxPerfDisplay {
    bool visible = true;
    u32 visibleGraphId = 0;                          // id of the visible graph; 0: none yet
    std::vector<std::unique_ptr<PerfGraph>> graphs;  // by id
};

//===== Text =====

void TextBlock::BuildTexture(IDirect3DDevice9 * device, const std::vector<std::u16string> & rows) {
    D3DLOCKED_RECT locked = {};
    height = std::bit_ceil(std::max<u32>(static_cast<u32>(rows.size()) * TEXT_ROW_HEIGHT, 1));
    if (FAILED(device->CreateTexture(TEXT_WIDTH, height, 1, 0, D3DFMT_A8R8G8B8, D3DPOOL_MANAGED, &texture)))
        return;
    if (FAILED(texture->LockRect(0, &locked, nullptr, 0))) return;
    std::vector<u8> coverage(usize{TEXT_WIDTH} * height);
    for (usize i = 0; i < rows.size(); i++)
        HostTextDraw(rows[i].c_str(), TEXT_ROW_HEIGHT, &coverage[i * TEXT_ROW_HEIGHT * TEXT_WIDTH],
                     TEXT_WIDTH, TEXT_WIDTH);
    for (u32 y = 0; y < height; y++) {
        u32 * row =
            reinterpret_cast<u32 *>(static_cast<u8 *>(locked.pBits) + static_cast<usize>(locked.Pitch) * y);
        for (u32 x = 0; x < TEXT_WIDTH; x++) row[x] = 0x00FFFFFF | u32{coverage[y * TEXT_WIDTH + x]} << 24;
    }
    DxCheck(texture->UnlockRect(0));
}

void TextBlock::AddTextQuad(u32 row, f32 x, f32 y, u32 color) {
    // Pixel centres have integer coordinates, so this offset aligns pixels with texels.
    x = std::floor(x) - 0.5f;
    y = std::floor(y) - 0.5f;
    const f32 v0 = static_cast<f32>(row * TEXT_ROW_HEIGHT) / static_cast<f32>(height),
              v1 = static_cast<f32>(row * TEXT_ROW_HEIGHT + TEXT_ROW_HEIGHT) / static_cast<f32>(height);
    const f32 right = x + TEXT_WIDTH, bottom = y + TEXT_ROW_HEIGHT;
    const TextVertex corners[] = {{{x, y, 0, 1, color}, 0, v0},
                                  {{right, y, 0, 1, color}, 1, v0},
                                  {{x, bottom, 0, 1, color}, 0, v1},
                                  {{right, bottom, 0, 1, color}, 1, v1}};
    for (const u32 corner : {0, 1, 2, 2, 1, 3}) quads.push_back(corners[corner]);
}

//===== Graphs =====

static std::vector<std::u16string> CopyNames(const char16_t * const * names, u32 count) {
    return {names, names + count};
}

static std::unique_ptr<PerfGraph> CreateGraph(DxDeviceContext * context, u32 id) {
    DdiPerfGraph description = {};
    g_ddi.perfGraphGetDescription(id, &description);
    if (!description.seriesCount) return nullptr;
    auto graph = std::make_unique<PerfGraph>();
    graph->id = id;
    graph->minimum = description.minimum;
    graph->maximum = description.maximum;
    graph->toggleCount = std::min(description.toggleCount, 32u);
    graph->toggles = description.toggles;
    graph->colors.assign(description.seriesColors, description.seriesColors + description.seriesCount);
    graph->series.resize(description.seriesCount);
    graph->seriesNames.BuildTexture(context->device,
                                    CopyNames(description.seriesNames, description.seriesCount));
    if (graph->toggleCount)
        graph->toggleNames.BuildTexture(context->device,
                                        CopyNames(description.toggleNames, graph->toggleCount));
    graph->headers.BuildTexture(context->device, {description.title, u"Legend", u"Toggles"});
    std::vector<std::u16string> labels;
    const f32 range = graph->maximum - graph->minimum;
    for (u32 row = 0; row < SCALE_ROWS; row++) {
        char16_t text[32];
        const f64 value = graph->minimum + range * static_cast<f32>(row + 1) / SCALE_ROWS;
        if (std::fmod(range, 10.0f) < 0.01f)
            StrPrintf(text, ArrayLength(text), u"%0.0f", value);
        else
            StrPrintf(text, ArrayLength(text), u"%0.2f", value);
        labels.push_back(text);
    }
    graph->scale.BuildTexture(context->device, labels);
    g_ddi.idMarkResident(context->deviceId, DDI_ID_PERF_GRAPH, id);
    return graph;
}

// New values overwrite the oldest ones, from left to right.
DdiResult PerfAddValues(DxDeviceContext * context, const DdiCmdPerfGraphValues & command) {
    DxPerfDisplay * display = context->perfDisplay;
    if (!display || !VERIFY(command.graph < DX_MAX_IDS &&
                            sizeof(command) + u64{command.count} * sizeof(f32) <= command.size))
        return DDI_OK;
    if (command.graph >= display->graphs.size()) display->graphs.resize(command.graph + 1);
    std::unique_ptr<PerfGraph> & graph = display->graphs[command.graph];
    if (!graph) graph = CreateGraph(context, command.graph);
    if (!graph || graph->series[0].empty() || command.count < graph->series.size()) return DDI_OK;
    for (usize i = 0; i < graph->series.size(); i++) {
        const f32 fraction = (command.Values()[i] - graph->minimum) / (graph->maximum - graph->minimum);
        const f32 height = fraction > 0 ? std::min(fraction, 1.0f) : 0;  // NaN: at the bottom
        graph->series[i][graph->nextValueIndex].y = graph->bottom - height * (graph->bottom - graph->top);
    }
    graph->nextValueIndex = (graph->nextValueIndex + 1) % static_cast<u32>(graph->series[0].size());
    return DDI_OK;
}

void PerfCycleGraph(DxDeviceContext * context, bool isBackwards) {
    DxPerfDisplay * display = context->perfDisplay;
    const u32 count = display ? static_cast<u32>(display->graphs.size()) : 0;
    for (u32 i = 1; i <= count; i++) {
        const u32 index = (display->visibleGraphId + (isBackwards ? count - i : i)) % count;
        if (!display->graphs[index]) continue;
        display->visibleGraphId = index;
        return;
    }
}

static PerfGraph * GetVisibleGraph(DxDeviceContext * context) {
    DxPerfDisplay * display = context->perfDisplay;
    if (!display || !display->visible) return nullptr;
    if (display->visibleGraphId >= display->graphs.size() || !display->graphs[display->visibleGraphId])
        PerfCycleGraph(context);
    return display->visibleGraphId < display->graphs.size() ? display->graphs[display->visibleGraphId].get()
                                                            : nullptr;
}

void PerfToggleByKey(DxDeviceContext * context, u32 key) {
    PerfGraph * graph = GetVisibleGraph(context);
    const bool isDigit = key >= '0' && key <= '9', isLetter = key >= 'a' && key <= 'z';
    if (!graph || (!isDigit && !isLetter)) return;
    graph->toggles ^= 1u << (isDigit ? key - '0' : (key - 'a' + 10) % 32);
    graph->needsLayout = true;
    g_ddi.perfGraphSetToggles(graph->id, graph->toggles);
}

//===== Layout =====

static void AddLine(PerfGraph * graph, f32 x0, f32 y0, f32 x1, f32 y1, u32 color) {
    graph->lines.push_back({x0, y0, 0, 1, color});
    graph->lines.push_back({x1, y1, 0, 1, color});
}

static void AddBox(PerfGraph * graph, f32 x0, f32 y0, f32 x1, f32 y1) {
    AddLine(graph, x0, y0, x1, y0, GR_WHITE);
    AddLine(graph, x1, y0, x1, y1, GR_WHITE);
    AddLine(graph, x1, y1, x0, y1, GR_WHITE);
    AddLine(graph, x0, y1, x0, y0, GR_WHITE);
}

static void LayOutPlot(PerfGraph * graph, f32 right) {
    const f32 top = graph->top, height = graph->bottom - top;
    AddBox(graph, PLOT_LEFT, top, right, graph->bottom);
    for (u32 i = 0; i < SCALE_ROWS; i++) {
        const f32 y = top + height * static_cast<f32>(i) / SCALE_ROWS;
        if (i) AddLine(graph, PLOT_LEFT + 1, y, right, y, GREY);
        graph->scale.AddTextQuad(SCALE_ROWS - 1 - i, right + 1, y - 8, GR_WHITE);
    }
    graph->headers.AddTextQuad(HEADER_TITLE, PLOT_LEFT + 1, top - TEXT_ROW_HEIGHT, GR_WHITE);
}

static void LayOutToggles(PerfGraph * graph, f32 left, f32 top) {
    AddBox(graph, left, top, left + LEGEND_WIDTH,
           top + static_cast<f32>(TOGGLE_ROW_HEIGHT * graph->toggleCount));
    graph->headers.AddTextQuad(HEADER_TOGGLES, left + 1, top - TEXT_ROW_HEIGHT, GR_WHITE);
    for (u32 i = 0; i < graph->toggleCount; i++) {
        const f32 x = left + 2, y = top + 2 + static_cast<f32>(TOGGLE_ROW_HEIGHT * i);
        const bool isEnabled = graph->toggles >> i & 1;
        AddBox(graph, x, y, x + 16, y + 16);  // a check box; the two lines below are its check mark
        if (isEnabled) {
            AddLine(graph, x + 3, y + 8, x + 7, y + 12, GR_WHITE);
            AddLine(graph, x + 7, y + 12, x + 13, y + 3, GR_WHITE);
        }
        graph->toggleNames.AddTextQuad(i, left + 20, y, isEnabled ? GR_WHITE : DISABLED_COLOR);
    }
}

static void LayOutSeries(PerfGraph * graph, u32 width) {
    const u32 count = width > PLOT_MARGINS + 1 ? (width - PLOT_MARGINS) / 2 : 0;
    for (usize i = 0; i < graph->series.size(); i++) {
        graph->series[i].clear();
        for (u32 j = 0; j < count; j++)
            graph->series[i].push_back(
                {PLOT_LEFT + static_cast<f32>(2 * j), graph->bottom, 0, 1, graph->colors[i]});
    }
    graph->nextValueIndex = 0;
}

static void LayOutGraph(PerfGraph * graph, const Coord2u & dims) {
    constexpr u32 PLOT_HEIGHT_PERCENT = 60;
    const u32 height = dims.y * PLOT_HEIGHT_PERCENT / 100, top = (dims.y - height) / 2;
    graph->top = static_cast<f32>(top);
    graph->bottom = graph->top + static_cast<f32>(height);
    if (graph->dims != dims) LayOutSeries(graph, dims.x);
    graph->dims = dims;
    graph->needsLayout = false;
    graph->lines.clear();
    for (TextBlock * block : {&graph->headers, &graph->scale, &graph->seriesNames, &graph->toggleNames})
        block->quads.clear();

    const f32 width = static_cast<f32>(dims.x), left = width - LEGEND_RIGHT_OFFSET;
    const u32 seriesCount = static_cast<u32>(graph->series.size());
    const f32 legendBottom = graph->top + static_cast<f32>(TEXT_ROW_HEIGHT * seriesCount);
    LayOutPlot(graph, width - PLOT_RIGHT_OFFSET);
    AddBox(graph, left, graph->top, left + LEGEND_WIDTH, legendBottom);
    graph->headers.AddTextQuad(HEADER_LEGEND, left + 1, graph->top - TEXT_ROW_HEIGHT, GR_WHITE);
    for (u32 i = 0; i < seriesCount; i++)
        graph->seriesNames.AddTextQuad(i, left + 2, graph->top + static_cast<f32>(TEXT_ROW_HEIGHT * i),
                                       graph->colors[i]);
    if (graph->toggleCount) LayOutToggles(graph, left, legendBottom + TOGGLE_ROW_HEIGHT);
}

//===== Drawing =====

static void DrawGraph(IDirect3DDevice9 * device, const PerfGraph & graph) {
    DxCheck(device->SetFVF(D3DFVF_XYZRHW | D3DFVF_DIFFUSE));
    DxCheck(device->DrawPrimitiveUP(D3DPT_LINELIST, static_cast<u32>(graph.lines.size()) / 2,
                                    graph.lines.data(), sizeof(LineVertex)));
    for (const std::vector<LineVertex> & line : graph.series)
        if (line.size() > 1)
            DxCheck(device->DrawPrimitiveUP(D3DPT_LINESTRIP, static_cast<u32>(line.size()) - 1, line.data(),
                                            sizeof(LineVertex)));
    DxCheck(device->SetFVF(D3DFVF_XYZRHW | D3DFVF_DIFFUSE | D3DFVF_TEX1));
    for (const TextBlock * block : {&graph.scale, &graph.headers, &graph.seriesNames, &graph.toggleNames}) {
        if (block->quads.empty()) continue;
        DxCheck(device->SetTexture(0, block->texture));
        DxCheck(device->DrawPrimitiveUP(D3DPT_TRIANGLELIST, static_cast<u32>(block->quads.size()) / 3,
                                        block->quads.data(), sizeof(TextVertex)));
    }
    DxCheck(device->SetTexture(0, nullptr));
}

void PerfDraw(DxDeviceContext * context) {
    PerfGraph * graph = GetVisibleGraph(context);
    if (!graph || !DeviceAcquireBackBuffer(context)) return;
    const Coord2u dims = {context->backBufferDesc.Width, context->backBufferDesc.Height};
    if (graph->needsLayout || graph->dims != dims) LayOutGraph(graph, dims);
    if (DeviceBeginScene(context) != DDI_OK) return;
    const D3DVIEWPORT9 fullViewport = {0, 0, dims.x, dims.y, 0, 1};
    DxCheck(context->device->SetViewport(&fullViewport));
    ShaderPlainState(context);
    DrawSetPlainStates(context);
    DrawGraph(context->device, *graph);
    DrawForgetVertexFormat(context);
    DeviceEndScene(context);
    DeviceApplyViewport(context);
}

DdiResult PerfEnable(DxDeviceContext * context, const DdiCmdPerfDisplay & command) {
    if (!VERIFY(context->device)) return DDI_NO_DEVICE;
    if (context->devLost) return DDI_DEVICE_LOST;
    if (command.enable && !context->perfDisplay) context->perfDisplay = new DxPerfDisplay;
    if (context->perfDisplay) context->perfDisplay->visible = command.enable;
    return DDI_OK;
}

void PerfFreeGraph(DxDeviceContext * context, u32 graph) {
    DxPerfDisplay * display = context->perfDisplay;
    if (display && graph < display->graphs.size()) display->graphs[graph] = nullptr;
}

void PerfDestroy(DxDeviceContext * context) { delete std::exchange(context->perfDisplay, nullptr); }
