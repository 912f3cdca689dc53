// ctldragmodel.h - shows one model of the renderer; most of all the picture that follows the pointer in a drag.
#pragma once
#include "engine/frame/frame.h"

void CtlDragModelProc(const FrameMsg & msg);  // createParam: an HGrModel, or null

void CtlDragModelSetModel(FrameId control, HGrModel model);  // keeps a handle of its own
