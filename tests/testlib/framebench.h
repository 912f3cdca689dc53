// framebench.h - the frame system on a clock and with an input of the test's own.
//
// It runs the real event loop and the real renderer, on a device that only records (devicerecord.h) or, for
// pictures, on the real one without a window. Input goes the player's way, as window messages; it is handled in
// the next Step.
//
//     FrameHarness bench;
//     FrameId    box = FrameCreate(FRAME_ROOT, 0, 1, BoxProc);
//     bench.Step();                 // it is laid out and drawn
//     bench.Click({20, 30});        // in units of the interface, from the lower left corner
//
// One a process, as every test has its own.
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

    void Step(u32 milliseconds = 16);  // one turn of the event loop
    void Resize(Coord2u screen);       // 0: minimised

    void Move(const Coord2f & point);  // each input function makes a step
    void Press(FrameButton button = FRAME_BUTTON_LEFT);
    void Release(FrameButton button = FRAME_BUTTON_LEFT);
    void Click(const Coord2f & point, FrameButton button = FRAME_BUTTON_LEFT);
    void DoubleClick(const Coord2f & point);
    void Wheel(i32 steps);
    void KeyDown(OsKey key, bool isRepeat = false);
    void KeyUp(OsKey key);
    void Key(OsKey key);
    void Type(const char16_t * text);

    std::vector<u32> Picture(const char * name);  // of a device that draws; also to build/pictures

private:
    void Post(u32 type, Coord2i point, u32 code, u32 flag);

    Coord2u m_screen;
    Coord2i m_mouse = {};
};
