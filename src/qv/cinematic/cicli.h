// cicli.h - scenes: the server sends what happens when, and the client plays it.
#pragma once
#include "qv/state/gameevents.h"

struct SceneCamera {
    Coord3f eye;
    Coord3f target;
    f32     fov;
    bool    hasEnded;
    bool    glides;  // to this place, instead of cutting
};

bool CinematicCliIsRunning();
bool CinematicCliRequestSkip();
bool CinematicCliGetCamera(f32 seconds, SceneCamera * camera);  // moves it on by that time; false: no scene
