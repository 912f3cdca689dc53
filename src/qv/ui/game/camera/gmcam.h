// gmcam.h - the camera that follows the player.
#pragma once
#include "base/rtl/rtlmath.h"

void CamSetFov(f32 fov);             // of the settings
void CamSetRotateSpeed(f32 factor);  // 1: the usual one
// How the world looks first to somebody who arrives there.
void CamPreviewView(const Coord2f & spawn, f32 facing, Coord3f * eye, Coord3f * target);
