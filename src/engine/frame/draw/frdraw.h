// frdraw.h - content, text and rendering: their data in each frame, and the functions that the frame system calls.
//
// The content of a frame consists of layers of models. Once per tick, frames rebuild their invalid layers
// (frcontent.cpp). The models of all visible frames form a command list (frcache.cpp), which is replayed until
// something changes.
#pragma once
#include "base/rtl/array.h"
#include "base/rtl/list.h"
#include "engine/frame/frame.h"
#include <memory>

struct Frame;

struct FrameFadeState {
    f32 source = 0;
    f32 target = 0;
    f32 durationSeconds = 0;
    f32 elapsedSeconds = 0;
    FrameFade flags = FRAME_FADE_PLAIN;
};
struct FrameBackdrop {  // darkens everything behind a modal frame
    HGrModel model = nullptr;
    f32 seconds = 0;  // time since the backdrop was created
};

struct FrameContentPart {
    Frame * frame = nullptr;
    TArray<HGrModel> models;                   // the models of all layers, sorted by layer
    u32 layerEnds[FRAME_CONTENT_LAYERS] = {};  // index in `models` after each layer's last model
    u32 invalidLayers = FRAME_LAYERS_ALL;      // bit n: layer n must be rebuilt
    f32 opacity = 1;                           // own opacity, without that of the parents
    f32 effectiveOpacity = 1;                  // own opacity multiplied by that of all parents
    Rect2f clips[2] = {};                      // by FrameClip; used by the current model transforms
    std::unique_ptr<FrameBackdrop> backdrop;   // null if the frame is not modal
    std::unique_ptr<FrameFadeState> fade;      // null if there is no running fade
    TLink invalidLink;                         // in the list of frames with invalid layers
    TLink movedLink;                           // in the list of frames that have moved
    TLink fadeLink;                            // in the list of running fades
    TLink backdropLink;                        // in the list of backdrops that still get darker

    u32 LayerBegin(u32 layer) const { return layer ? layerEnds[layer - 1] : 0; }
};
struct FrameCachePart {
    u32 order = 0;  // draw order number; frames with the same number are drawn together
};
struct FrameDecode {  // a pending request to decode text
    Frame * frame;
    uptr param;
    TLink link;
};
struct FrameTextPart {
    u32 style = 0;
    TList<FrameDecode, &FrameDecode::link> decodes;
};

// Creation, state changes and destruction. `changed`: bits of the changed states.
void FrameCacheOnCreate(Frame * frame);
void FrameCacheOnStateChange(Frame * frame, u32 changedStates);
void FrameCacheOnDestroy(Frame * frame);
void FrameContentOnCreate(Frame * frame);
void FrameContentOnClassStackBuilt(Frame * frame);  // adds the backdrop of modal frames
void FrameContentOnStateChange(Frame * frame, u32 changedStates);
void FrameContentOnDestroy(Frame * frame);
void FrameTextOnCreate(Frame * frame);   // inherits the parent's text style
void FrameTextOnDestroy(Frame * frame);  // cancels pending requests

// Layout
enum FrameLayoutChange : u32 {
    FRAME_LAYOUT_RESIZED = 0x1,  // the client area or the frame; rebuilds all layers
    FRAME_LAYOUT_MOVED = 0x2,    // only updates the transforms of the models
};
void FrameContentOnLayout(Frame * frame, FrameLayoutChange change);
void FrameContentInvalidate(Frame * frame, u32 layerMask);

// The tick
void FrameContentUpdate(f32 seconds);  // rebuilds invalid layers; advances fades, caret and backdrops
void FrameCacheDraw(f32 seconds);

void FrameCacheInvalidate();          // call if the visible frames or their order have changed
void FrameCacheInvalidateCommands();  // call if only the models have changed
u32 FrameCacheGetDrawOrder(Frame * frame);
// All visible frames in drawing order. Valid until FrameCacheInvalidate is called: compare the version in loops.
struct FrameDrawList {
    Frame * const * frames;
    u32 count;
    u32 version;  // compare with FrameCacheGetVersion
};
FrameDrawList FrameCacheGetDrawList();
u32 FrameCacheGetVersion();

void FrameFontSetLanguageSet(u32 language);
void FrameFontSetScale(i32 sizeClass);
i32 FrameFontGetSizeClass();
void FrameFontFlush();
void FrameDrawShutdown();  // frees the caches of fonts and art
