// frdraw.h - what content, text and drawing keep in each frame, and how the frame system calls them.
//
// A frame's content is its layers of models. Whoever changes something asks for layers to be painted anew; once a
// picture, the frames concerned are asked for new models (frcontent.cpp), and what all frames hold becomes one list
// of commands (frcache.cpp), which is drawn until something changes again.
#pragma once
#include "base/rtl/array.h"
#include "base/rtl/list.h"
#include "engine/frame/frame.h"
#include <memory>

struct Frame;

struct FrameFadeState {
    f32 source = 0;
    f32 target = 0;
    f32 seconds = 0;
    f32 elapsed = 0;
    FrameFade flags = FRAME_FADE_PLAIN;
};
struct FrameShade {  // what a modal frame darkens the rest with
    HGrModel model = nullptr;
    f32 seconds = 0;  // since it began to darken
};

struct FrameContentPart {
    Frame * frame = nullptr;
    TArray<HGrModel> models;               // layer by layer
    u32 ends[FRAME_CONTENT_LAYERS] = {};   // of the layers among the models
    u32 stale = FRAME_LAYERS_ALL;          // layers to be painted anew
    f32 opacity = 1;                       // its own
    f32 effective = 1;                     // with those that it lies in
    Rect2f clips[2] = {};                  // by FrameClip, as the models are placed
    std::unique_ptr<FrameShade> shade;     //
    std::unique_ptr<FrameFadeState> fade;  //
    TLink paintLink;                       // among those to be painted,
    TLink placeLink;                       // placed,
    TLink fadeLink;                        // faded,
    TLink shadeLink;                       // or darkened

    u32 Begin(u32 layer) const { return layer ? ends[layer - 1] : 0; }
};
struct FrameCachePart {
    u32 order = 0;  // in which it is drawn
};
struct FrameDecode {  // a text that is on its way to the frame
    Frame * frame;
    uptr param;
    TLink link;
};
struct FrameTextPart {
    u32 style = 0;
    TList<FrameDecode, &FrameDecode::link> decodes;
};

// A frame's life. `changed`: the states that did.
void FrameCacheOnCreate(Frame * frame);
void FrameCacheOnState(Frame * frame, u32 changed);
void FrameCacheOnDestroy(Frame * frame);
void FrameContentOnCreate(Frame * frame);
void FrameContentOnClassStack(Frame * frame);  // its classes are known: a modal frame darkens the rest
void FrameContentOnState(Frame * frame, u32 changed);
void FrameContentOnDestroy(Frame * frame);
void FrameTextOnCreate(Frame * frame);   // takes the parent's style
void FrameTextOnDestroy(Frame * frame);  // no text arrives any more

// Layout
enum FrameLayoutChange : u32 {
    FRAME_LAYOUT_RESIZED = 0x1,  // the client area or the frame: its layers are built anew
    FRAME_LAYOUT_MOVED = 0x2,    // they are placed anew
};
void FrameContentOnLayout(Frame * frame, FrameLayoutChange change);
void FrameContentInvalidate(Frame * frame, u32 layers);

// The tick
void FrameContentUpdate(f32 seconds);  // builds what changed; fades, caret and shades go on
void FrameCacheDraw(f32 seconds);

void FrameCacheInvalidate();          // who is drawn, or in which order, changed
void FrameCacheInvalidateCommands();  // only what
u32 FrameCacheGetDrawOrder(Frame * frame);
// Every visible frame in the order of drawing; until somebody calls FrameCacheInvalidate, which ends a walk over it.
struct FrameDrawList {
    Frame * const * frames;
    u32 count;
    u32 version;  // another one: the list is stale
};
FrameDrawList FrameCacheGetDrawList();
u32 FrameCacheGetVersion();

void FrameFontSetLanguageSet(u32 language);
void FrameFontSetScale(i32 sizeClass);
i32 FrameFontGetSizeClass();
void FrameFontFlush();
void FrameDrawShutdown();  // the caches of fonts and art
