// frameharness.h - runs the frame system with a clock and an input controlled by the test.
//
// It uses the real event loop and renderer. The device only records commands (devicerecord.h), or is the real one with a
// hidden window, for screenshots.
//
//     FrameHarness harness;
//     FrameId      box = FrameCreate(FRAME_ROOT, 0, 1, BoxProc);
//     harness.Step();           // lays out and draws the frame
//     harness.Click({20, 30});  // in interface units, from the lower left corner
//
// A process can create only one.
#pragma once
#include "engine/frame/frame.h"
#include "testlib/devicerecord.h"
#include "testlib/test.h"

class FrameHarness {
public:
    enum Device {
        RECORDS,
        DRAWS,
    };
    explicit FrameHarness(Coord2u screen = {1024, 768}, Device device = RECORDS);
    ~FrameHarness();

    void Step(u32 milliseconds = 16);  // runs the event loop once
    void Resize(Coord2u screen);       // {0, 0}: minimised

    // Each of these functions also runs the event loop, once per event.
    void MoveMouse(const Coord2f & point);
    void PressMouse(FrameButton button = FRAME_BUTTON_LEFT);
    void ReleaseMouse(FrameButton button = FRAME_BUTTON_LEFT);
    void Click(const Coord2f & point, FrameButton button = FRAME_BUTTON_LEFT);
    void DoubleClick(const Coord2f & point);
    void Wheel(i32 steps);
    void KeyDown(OsKey key, bool isRepeat = false);
    void KeyUp(OsKey key);
    void PressKey(OsKey key);
    void Type(const char16_t * text);

    std::vector<u32> TakeScreenshot(const char * name);  // also writes it to build/pictures; needs DRAWS

private:
    void Post(u32 type, Coord2i point, u32 code, u32 flag);

    Coord2u m_screen;
    Coord2i m_mouse = {};
};
