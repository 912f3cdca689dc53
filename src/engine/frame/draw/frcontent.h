// frcontent.h - what the files of this folder know of each other's content.
#pragma once
#include "engine/frame/frameint.h"

inline bool FrameChangedVisibility(const Frame * frame, u32 changedStates) {
    const bool wasUnseen = ((frame->state ^ changedStates) & FRAME_STATES_INVISIBLE) != 0;
    return wasUnseen != frame->Is(FRAME_STATES_INVISIBLE);
}

// Only while the frame is painted, and to a layer that is asked for. The layer owns the handle from now on.
void FrameLayerAdd(Frame * frame, FrameLayer layer, HGrModel model);

// What changes by itself (frfade.cpp)
u8 FrameAlpha(f32 opacity);
void FrameOpacityUpdate(f32 seconds);

bool FrameShowsCaret(const Frame * frame);
void FrameCaretOnFocus(Frame * frame);
void FrameCaretForget(const Frame * frame);
void FrameCaretUpdate(f32 seconds);

void FrameShadeCreate(Frame * frame);
void FrameShadeDestroy(Frame * frame);
void FrameShadePlace(Frame * frame);
void FrameShadesUpdate(f32 seconds);

void FrameCacheBuild();  // the commands for what FrameCacheDraw draws
