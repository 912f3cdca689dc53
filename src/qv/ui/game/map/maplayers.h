// maplayers.h - the layers of a map window, from bottom to top.
#pragma once
#include "qv/ui/game/map/mapcamera.h"
#include <memory>

using GmMapLayerOwner = std::unique_ptr<CGmMapLayer>;

GmMapLayerOwner GmMapCreateViewLayer(CGmMapCamera * camera);  // the surrounding world (mapview.h)
// instead of the world, on maps with their own image
GmMapLayerOwner GmMapCreateImageLayer(CGmMapCamera * camera);
GmMapLayerOwner GmMapCreateFlagLayer(CGmMapCamera * camera);    // flags for heroes and henchmen
GmMapLayerOwner GmMapCreateMarkerLayer(CGmMapCamera * camera);  // markers from the server
GmMapLayerOwner GmMapCreateAgentLayer(CGmMapCamera * camera);   // all agents, for observers
