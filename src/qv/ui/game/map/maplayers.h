// maplayers.h - what lies in a map window, from the lowest to the highest.
#pragma once
#include "qv/ui/game/map/mapcamera.h"
#include <memory>

using GmMapLayerOwner = std::unique_ptr<CGmMapLayer>;

GmMapLayerOwner GmMapCreateViewLayer(CGmMapCamera * camera);    // the world around him (mapview.h),
GmMapLayerOwner GmMapCreateImageLayer(CGmMapCamera * camera);   // or the map's own picture
GmMapLayerOwner GmMapCreateFlagLayer(CGmMapCamera * camera);    // where those stand whom he commands
GmMapLayerOwner GmMapCreateMarkerLayer(CGmMapCamera * camera);  // places with a name
GmMapLayerOwner GmMapCreateAgentLayer(CGmMapCamera * camera);   // everybody: for observers
