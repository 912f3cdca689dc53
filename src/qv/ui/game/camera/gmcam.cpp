#include "qv/ui/game/camera/gmcam.h"

void CamSetFov(f32) {}
void CamSetRotateSpeed(f32) {}
void CamPreviewView(const Coord2f & spawn, f32, Coord3f * eye, Coord3f * target) {
    *eye = {spawn.x, spawn.y, 0};
    *target = {spawn.x, spawn.y + 1, 0};
}
