// cicli.h - cinematics, which the server sends as a list of timed actions, and the client plays.
//
// Meanwhile, the game view shows the cinematic's camera, and the interface is hidden. A cinematic ends by itself,
// when enough players have voted to skip it, when another one starts, or with the game connection. Each cinematic
// that has started also sends CinematicEnded.
#pragma once
#include "qv/state/topictypes.h"

struct CinematicCamera {
    Coord3f eye;
    Coord3f target;
    f32 fov;  // radians, greater than 0
    bool hasEnded;
    bool isSmooth;  // false: a cut
};

bool CinematicCliIsRunning();
bool CinematicCliRequestSkip();                        // false: no cinematic is running
bool CinematicCliGetCamera(CinematicCamera * camera);  // the current camera; false: no cinematic is running
void CinematicCliTick(f32 seconds);                    // every frame
void CinematicCliStop();                               // at the end of the game connection

// --- events ---

struct CinematicSkipVotes {
    u32 count, total;
};
struct CinematicBegan {};
struct CinematicText {
    const CodedChar * text;
    u32 displayMs;
};
struct CinematicTitle {
    const CodedChar * title;
    const CodedChar * subtitle;
    u32 displayMs;
};
struct CinematicBars {
    bool isOn;
};
struct CinematicEnded {};
struct CinematicSkipRequested {};  // by this player
struct CinematicFadeIn {
    f32 seconds;
};
struct CinematicFadeOut {
    f32 seconds;
    u32 color, material;
};
