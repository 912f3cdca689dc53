// cicli.h - scenes: the server sends what happens when, and the client plays it.
//
// While one runs, the game view shows what its camera sees, and the interface is hidden. A scene ends by itself, when
// enough players have skipped it, when another one begins, or with the game connection; each one that has begun also
// ends, with CinematicEnded.
#pragma once
#include "qv/state/topictypes.h"

struct CinematicCamera {
    Coord3f eye;
    Coord3f target;
    f32 fov;  // radians; never 0
    bool hasEnded;
    bool isSmooth;  // false: a cut
};

bool CinematicCliIsRunning();
bool CinematicCliRequestSkip();                        // false: none runs
bool CinematicCliGetCamera(CinematicCamera * camera);  // where it stands now; false: no scene
void CinematicCliTick(f32 seconds);                    // each frame
void CinematicCliStop();                               // the game connection ends

// --- Events

struct CinematicSkipVotes {
    u32 count, total;
};
struct CinematicBegan {};
struct CinematicText {
    const CodedChar * text;
    u32 ms;
};
struct CinematicTitle {
    const CodedChar * title;
    const CodedChar * subtitle;
    u32 ms;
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
