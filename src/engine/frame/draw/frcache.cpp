// What is drawn, kept from picture to picture. The list of visible frames in their order of drawing holds until one
// comes, goes or moves up; the commands that are made from it hold until any frame's models change. An interface at
// rest is drawn by replaying them.
//
// Siblings of one depth are drawn together, layer by layer, with as few calls as their clip rectangles allow; the
// children of all of them lie above.
#include "engine/frame/draw/frcontent.h"
#include "engine/gr/core/grdev.h"
#include "engine/gr/model/grmodel.h"
#include <algorithm>

namespace {

struct Command {
    enum Type : u32 {
        MODELS,
        VIEWPORT,
        RENDER,  // the frame draws a scene of its own
    };
    Type type;
    u32 first;  // among the cached models
    u32 count;
    Frame * frame;
    Rect2f viewport;  // 0 to 1
};

struct Pass {  // layers that are cut at the same rectangle
    FrameClip clip;
    u32 begin;
    u32 end;
};
constexpr Pass PASSES[] = {{FRAME_CLIP_OUTER, FRAME_LAYER_BACKGROUND, FRAME_LAYER_FACE},
                           {FRAME_CLIP_CLIENT, FRAME_LAYER_FACE, FRAME_LAYER_TOP},
                           {FRAME_CLIP_OUTER, FRAME_LAYER_TOP, FRAME_CONTENT_LAYERS}};

}  // namespace

static std::vector<Frame *> s_list;
static bool s_isListStale = true;
static u32 s_version;

static TArray<Command> s_commands;
static TArray<HGrModel> s_models;  // the renderer reports one that dies while it is here
static bool s_areCommandsStale = true;

void FrameCacheInvalidate() {
    s_isListStale = true;
    ++s_version;
    FrameMouseInvalidateHover();  // another frame may lie under the pointer
}

// Also ends a replay that is under way.
void FrameCacheInvalidateCommands() {
    if (s_models.Count()) GrModelsReleaseCached(s_models.Count(), s_models.Data());
    s_models.Clear();
    s_commands.Clear();
    s_areCommandsStale = true;
}

void FrameCacheOnCreate(Frame *) { FrameCacheInvalidate(); }
void FrameCacheOnDestroy(Frame *) { FrameCacheInvalidate(); }
void FrameCacheOnState(Frame * frame, u32 changed) {
    if (FrameChangedVisibility(frame, changed)) FrameCacheInvalidate();
}

// --- who is drawn, and in which order -----------------------------------------------------------------

// highest: the last order given in the subtree around it.
static void Collect(Frame * frame, u32 order, u32 * highest) {
    if (frame->Is(FRAME_STATES_INVISIBLE)) return;
    frame->cache.order = order;
    if (FrameIsUiShown() || !frame->Is(FRAME_STATE_HIDE_WITH_UI)) s_list.push_back(frame);
    u32 reached = order, next = order + 1;
    const Frame * before = nullptr;
    for (Frame * child : frame->byDepth) {
        if (child->IsOnTop()) continue;
        if (before && before->depth != child->depth) next = reached + 1;
        Collect(child, next, &reached);
        before = child;
    }
    *highest = std::max(*highest, reached);
}

static void BuildList() {
    s_list.clear();
    u32 highest = 0;
    if (Frame * root = FrameRoot()) Collect(root, 0, &highest);
    FrameList popups, overlays;
    FrameGetPopups(&popups);
    FrameGetOverlays(&overlays);
    std::stable_sort(overlays.begin(), overlays.end(),
                     [](const Frame * a, const Frame * b) { return a->depth < b->depth; });
    for (const FrameList * list : {&popups, &overlays}) {
        for (Frame * frame : *list) {
            if (FrameIsVisible(frame)) Collect(frame, highest + 1, &highest);
        }
    }
    std::stable_sort(s_list.begin(), s_list.end(),
                     [](const Frame * a, const Frame * b) { return a->cache.order < b->cache.order; });
    s_isListStale = false;
    FrameCacheInvalidateCommands();
}

FrameDrawList FrameCacheGetDrawList() {
    if (s_isListStale) BuildList();
    return {s_list.data(), static_cast<u32>(s_list.size()), s_version};
}

u32 FrameCacheGetVersion() { return s_version; }

u32 FrameCacheGetDrawOrder(Frame * frame) {
    if (s_isListStale) BuildList();
    return frame->cache.order;
}

// --- the commands -------------------------------------------------------------------------------------

namespace {

class Builder {
public:
    void Add(Frame * frame) {
        if (frame->cache.order != m_order) Flush();
        m_order = frame->cache.order;
        const FrameContentPart & content = frame->content;
        const bool isScene = frame->Has(FRAME_STYLE_VIEWPORT);
        if (content.models.IsEmpty() && !content.shade && !isScene) return;
        for (const Pass & pass : PASSES) {
            const bool draws = isScene && pass.clip == FRAME_CLIP_CLIENT;
            const bool shades = content.shade && !pass.begin;
            const bool isEmpty = content.Begin(pass.begin) == content.ends[pass.end - 1];
            if ((isEmpty && !draws && !shades) || !Enter(content.clips[pass.clip])) continue;
            if (draws) AddScene(frame);
            if (shades) s_runs[0].Add(content.shade->model);
            for (u32 layer = pass.begin; layer < pass.end; ++layer) {
                const u32 begin = content.Begin(layer);
                s_runs[layer + 1].AddArray(content.models.Data() + begin, content.ends[layer] - begin);
            }
        }
    }
    void Flush() {
        for (TArray<HGrModel> & run : s_runs) {
            if (run.IsEmpty()) continue;
            s_commands.Add({Command::MODELS, s_models.Count(), run.Count(), nullptr, {}});
            s_models.AddArray(run.Data(), run.Count());
            run.Clear();
        }
    }

private:
    bool Enter(const Rect2f & rect) {  // false: nothing of it is on the screen
        if (rect == m_rect) return m_isOnScreen;
        Flush();
        const Rect2f part = {std::max(0.0f, rect.x0 / m_screen.x), std::max(0.0f, rect.y0 / m_screen.y),
                             std::min(1.0f, rect.x1 / m_screen.x), std::min(1.0f, rect.y1 / m_screen.y)};
        m_rect = rect;
        m_isOnScreen = !MathRectIsEmpty(part);
        if (m_isOnScreen) SetViewport(part);
        return m_isOnScreen;
    }
    void SetViewport(const Rect2f & part) {
        m_viewport = part;
        s_commands.Add({Command::VIEWPORT, 0, 0, nullptr, part});
    }
    void AddScene(Frame * frame) {
        Flush();
        s_commands.Add({Command::RENDER, 0, 0, frame, m_viewport});
        SetViewport(m_viewport);  // the scene may have set another one
    }

    // One for the shades of modal frames, then one a layer
    static inline TArray<HGrModel> s_runs[1 + FRAME_CONTENT_LAYERS];

    const Coord2f m_screen = FrameGetRootSize();
    u32 m_order = 0;
    Rect2f m_rect = {};
    Rect2f m_viewport = {};
    bool m_isOnScreen = false;
};

}  // namespace

static void BuildCommands() {
    FrameCacheInvalidateCommands();
    Builder builder;
    for (Frame * frame : s_list) builder.Add(frame);
    builder.Flush();
    if (s_models.Count()) GrModelsAddCached(s_models.Count(), s_models.Data());
    s_areCommandsStale = false;
}

static void Run(const Command & command, f32 seconds) {
    switch (command.type) {
    case Command::MODELS:
        GrDeviceDrawModels(nullptr, command.count, s_models.Data() + command.first, 0);
        break;
    case Command::VIEWPORT: GrDeviceSetViewport(nullptr, command.viewport); break;
    case Command::RENDER:
        if (!command.frame->IsDead() && !command.frame->Is(FRAME_STATE_NO_RENDER))
            FrameSend<FrameMsgRender>(command.frame, {seconds, command.viewport});
        break;
    }
}

void FrameCacheBuild() {
    if (s_isListStale) BuildList();
    if (s_areCommandsStale) BuildCommands();
}

void FrameCacheDraw(f32 seconds) {
    FrameCacheBuild();
    for (u32 i = 0; i < s_commands.Count(); ++i) {
        const Command command = s_commands[i];
        Run(command, seconds);
    }
    GrDeviceSetViewport(nullptr, {0, 0, 1, 1});
}
