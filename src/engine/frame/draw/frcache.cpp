// The render cache. The draw list contains the visible frames in drawing order. It is rebuilt when a frame appears,
// disappears or changes its depth. The command list is made from it, and is rebuilt when the models of any frame
// change. As long as nothing changes, the commands are replayed.
//
// Siblings of the same depth are drawn together, layer by layer, to save draw calls. Their children are drawn above
// all of them.
#include "engine/frame/draw/frcontent.h"
#include "engine/gr/core/grdev.h"
#include "engine/gr/model/grmodel.h"
#include <algorithm>

namespace {

struct Command {
    enum Type : u32 {
        MODELS,
        VIEWPORT,
        RENDER_SCENE,  // sends FrameMsgRender to a frame
    };
    Type type;
    u32 firstModel = 0;  // index of the first model in s_models
    u32 modelCount = 0;
    Frame * frame = nullptr;
    Rect2f viewport = {};  // part of the screen, 0 to 1
};

struct LayerPass {  // layers with the same clip rectangle
    FrameClip clip;
    u32 firstLayer;
    u32 endLayer;
};
constexpr LayerPass LAYER_PASSES[] = {{FRAME_CLIP_OUTER, FRAME_LAYER_BACKGROUND, FRAME_LAYER_FACE},
                                      {FRAME_CLIP_CLIENT, FRAME_LAYER_FACE, FRAME_LAYER_TOP},
                                      {FRAME_CLIP_OUTER, FRAME_LAYER_TOP, FRAME_CONTENT_LAYERS}};

}  // namespace

static std::vector<Frame *> s_drawList;
static bool s_isDrawListDirty = true;
static u32 s_drawListVersion;

static TArray<Command> s_commands;
// Registered with the renderer, which reports models that are destroyed while they are cached.
static TArray<HGrModel> s_models;
static bool s_areCommandsDirty = true;

void FrameCacheInvalidate() {
    s_isDrawListDirty = true;
    ++s_drawListVersion;
    FrameMouseInvalidateHover();  // another frame may be under the pointer now
}

// Also ends a running FrameCacheDraw, if a handler calls it.
void FrameCacheInvalidateCommands() {
    if (s_models.Count()) GrModelsReleaseCached(s_models.Count(), s_models.Data());
    s_models.Clear();
    s_commands.Clear();
    s_areCommandsDirty = true;
}

void FrameCacheOnCreate(Frame *) { FrameCacheInvalidate(); }
void FrameCacheOnDestroy(Frame *) { FrameCacheInvalidate(); }
void FrameCacheOnStateChange(Frame * frame, u32 changedStates) {
    if (FrameChangedVisibility(frame, changedStates)) FrameCacheInvalidate();
}

// --- the draw list ------------------------------------------------------------------------------------

// Adds a frame and its children. order: the frame's draw order number. highest: the highest number so far.
static void AddSubtree(Frame * frame, u32 drawOrder, u32 * highestOrder) {
    if (frame->Is(FRAME_STATES_INVISIBLE)) return;
    frame->cache.order = drawOrder;
    if (FrameIsUiShown() || !frame->Is(FRAME_STATE_HIDE_WITH_UI)) s_drawList.push_back(frame);
    u32 highestInSubtree = drawOrder, nextOrder = drawOrder + 1;
    const Frame * previous = nullptr;
    for (Frame * child : frame->childrenByDepth) {
        if (child->IsPopupOrOverlay()) continue;
        if (previous && previous->depth != child->depth) nextOrder = highestInSubtree + 1;
        AddSubtree(child, nextOrder, &highestInSubtree);
        previous = child;
    }
    *highestOrder = std::max(*highestOrder, highestInSubtree);
}

static void BuildDrawList() {
    s_drawList.clear();
    u32 highestOrder = 0;
    if (Frame * root = FrameRoot()) AddSubtree(root, 0, &highestOrder);
    FrameList popups, overlays;
    FrameGetPopups(&popups);
    FrameGetOverlays(&overlays);
    std::stable_sort(overlays.begin(), overlays.end(),
                     [](const Frame * a, const Frame * b) { return a->depth < b->depth; });
    for (const FrameList * list : {&popups, &overlays}) {
        for (Frame * frame : *list) {
            if (FrameIsVisible(frame)) AddSubtree(frame, highestOrder + 1, &highestOrder);
        }
    }
    std::stable_sort(s_drawList.begin(), s_drawList.end(),
                     [](const Frame * a, const Frame * b) { return a->cache.order < b->cache.order; });
    s_isDrawListDirty = false;
    FrameCacheInvalidateCommands();
}

FrameDrawList FrameCacheGetDrawList() {
    if (s_isDrawListDirty) BuildDrawList();
    return {s_drawList.data(), static_cast<u32>(s_drawList.size()), s_drawListVersion};
}

u32 FrameCacheGetVersion() { return s_drawListVersion; }

u32 FrameCacheGetDrawOrder(Frame * frame) {
    if (s_isDrawListDirty) BuildDrawList();
    return frame->cache.order;
}

// --- the command list ---------------------------------------------------------------------------------

namespace {

class CommandListBuilder {
public:
    void AddFrame(Frame * frame) {
        if (frame->cache.order != m_order) FlushPendingModels();
        m_order = frame->cache.order;
        const FrameContentPart & content = frame->content;
        const bool isScene = frame->Has(FRAME_STYLE_VIEWPORT);
        if (content.models.IsEmpty() && !content.backdrop && !isScene) return;
        for (const LayerPass & pass : LAYER_PASSES) {
            const bool addsScene = isScene && pass.clip == FRAME_CLIP_CLIENT;
            const bool addsBackdrop = content.backdrop && !pass.firstLayer;
            const bool isEmpty = content.LayerBegin(pass.firstLayer) == content.layerEnds[pass.endLayer - 1];
            if ((isEmpty && !addsScene && !addsBackdrop) || !SelectClip(content.clips[pass.clip])) continue;
            if (addsScene) AddScene(frame);
            if (addsBackdrop) s_pendingModels[0].Add(content.backdrop->model);
            // The first list of pending models is for backdrops, then there is one per layer.
            for (u32 layer = pass.firstLayer; layer < pass.endLayer; ++layer) {
                const u32 begin = content.LayerBegin(layer);
                s_pendingModels[layer + 1].AddArray(content.models.Data() + begin,
                                                    content.layerEnds[layer] - begin);
            }
        }
    }
    void FlushPendingModels() {
        for (TArray<HGrModel> & layerModels : s_pendingModels) {
            if (layerModels.IsEmpty()) continue;
            s_commands.Add(
                {.type = Command::MODELS, .firstModel = s_models.Count(), .modelCount = layerModels.Count()});
            s_models.AddArray(layerModels.Data(), layerModels.Count());
            layerModels.Clear();
        }
    }

private:
    bool SelectClip(const Rect2f & rect) {  // returns false if the clip rectangle is outside of the screen
        if (rect == m_clipRect) return m_isOnScreen;
        FlushPendingModels();
        const Rect2f viewport = {
            std::max(0.0f, rect.x0 / m_screenSize.x), std::max(0.0f, rect.y0 / m_screenSize.y),
            std::min(1.0f, rect.x1 / m_screenSize.x), std::min(1.0f, rect.y1 / m_screenSize.y)};
        m_clipRect = rect;
        m_isOnScreen = !MathRectIsEmpty(viewport);
        if (m_isOnScreen) SetViewport(viewport);
        return m_isOnScreen;
    }
    void SetViewport(const Rect2f & viewport) {
        m_viewport = viewport;
        s_commands.Add({.type = Command::VIEWPORT, .viewport = viewport});
    }
    void AddScene(Frame * frame) {
        FlushPendingModels();
        s_commands.Add({.type = Command::RENDER_SCENE, .frame = frame, .viewport = m_viewport});
        SetViewport(m_viewport);  // a scene may change the viewport
    }

    // The first one is for the backdrops of modal frames, then one per layer.
    static inline TArray<HGrModel> s_pendingModels[1 + FRAME_CONTENT_LAYERS];

    const Coord2f m_screenSize = FrameGetRootSize();
    u32 m_order = 0;
    Rect2f m_clipRect = {};
    Rect2f m_viewport = {};
    bool m_isOnScreen = false;
};

}  // namespace

static void BuildCommands() {
    FrameCacheInvalidateCommands();
    CommandListBuilder builder;
    for (Frame * frame : s_drawList) builder.AddFrame(frame);
    builder.FlushPendingModels();
    if (s_models.Count()) GrModelsAddCached(s_models.Count(), s_models.Data());
    s_areCommandsDirty = false;
}

static void ExecuteCommand(const Command & command, f32 seconds) {
    switch (command.type) {
    case Command::MODELS:
        GrDeviceDrawModels(GR_DEFAULT_DEVICE, command.modelCount, s_models.Data() + command.firstModel);
        break;
    case Command::VIEWPORT: GrDeviceSetViewport(GR_DEFAULT_DEVICE, command.viewport); break;
    case Command::RENDER_SCENE:
        if (!command.frame->IsDestroyed() && !command.frame->Is(FRAME_STATE_NO_RENDER))
            FrameSend<FrameMsgRender>(command.frame, {seconds, command.viewport});
        break;
    }
}

void FrameCacheBuild() {
    if (s_isDrawListDirty) BuildDrawList();
    if (s_areCommandsDirty) BuildCommands();
}

void FrameCacheDraw(f32 seconds) {
    FrameCacheBuild();
    for (u32 i = 0; i < s_commands.Count(); ++i) {
        const Command command = s_commands[i];
        ExecuteCommand(command, seconds);
    }
    GrDeviceSetViewport(GR_DEFAULT_DEVICE, {0, 0, 1, 1});  // the complete screen
}
