// frcontent.h - internal interface between the files of this folder.
#pragma once
#include "engine/frame/frameint.h"

inline bool FrameChangedVisibility(const Frame * frame, u32 changedStates) {
    const bool wasUnseen = ((frame->state ^ changedStates) & FRAME_STATES_INVISIBLE) != 0;
    return wasUnseen != frame->Is(FRAME_STATES_INVISIBLE);
}

// Adds a model to a layer that is being rebuilt. The layer owns the handle.
void FrameLayerAddModel(Frame * frame, FrameLayer layer, HGrModel model);

// frfade.cpp: opacity, caret and backdrops
u8 FrameOpacityToAlpha(f32 opacity);
void FrameOpacityUpdate(f32 seconds);

bool FrameIsCaretVisible(const Frame * frame);
void FrameCaretOnFocus(Frame * frame);
void FrameCaretRelease(const Frame * frame);
void FrameCaretUpdate(f32 seconds);

void FrameBackdropCreate(Frame * frame);
void FrameBackdropDestroy(Frame * frame);
void FrameBackdropUpdateTransform(Frame * frame);
void FrameBackdropsUpdate(f32 seconds);

void FrameCacheBuild();  // updates the draw list and the command list
