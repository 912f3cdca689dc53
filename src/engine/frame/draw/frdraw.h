// frdraw.h - what content, text and drawing keep in each frame, and how the frame system calls them.
#pragma once
#include "base/rtl/list.h"
#include "engine/frame/frame.h"
#include <vector>

struct Frame;

struct FrameContentPart {
    f32 opacity = 1;
};
struct FrameCachePart {
    u32 order = 0;  // in which it is drawn
};
struct FrameTextPart {
    u32 style = 0;
};

// A frame's life. `changed`: the states that did.
void FrameCacheOnCreate(Frame * frame);
void FrameCacheOnState(Frame * frame, u32 changed);
void FrameCacheOnDestroy(Frame * frame);
void FrameContentOnCreate(Frame * frame);
void FrameContentOnStack(Frame * frame);  // its classes are known: a modal frame darkens the rest
void FrameContentOnState(Frame * frame, u32 changed);
void FrameContentOnDestroy(Frame * frame);
void FrameTextOnCreate(Frame * frame);  // takes the parent's style
void FrameTextOnState(Frame * frame, u32 changed);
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
u32  FrameCacheGetDrawOrder(Frame * frame);
// Every visible frame in the order of drawing; until somebody calls FrameCacheInvalidate, which ends a walk over it.
struct FrameDrawList {
    Frame * const * frames;
    u32             count;
    u32             version;  // another one: the list is stale
};
FrameDrawList FrameCacheGetDrawList();
u32           FrameCacheGetVersion();

void FrameFontSetLanguageSet(u32 language);
void FrameFontSetScale(i32 sizeClass);
i32  FrameFontGetSizeClass();
void FrameFontFlush();
void FrameDrawShutdown();  // the caches of fonts and art
