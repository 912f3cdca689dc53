// ctldragmodel.h - displays a model of the renderer, usually as the drag image.
#pragma once
#include "engine/frame/frame.h"

void CtlDragModelProc(const FrameMsg & msg);  // createParam: an HGrModel, or null

void CtlDragModelSetModel(FrameId control, HGrModel model);  // adds its own reference to the model
