// screen.h - a virtual screen (Xvfb) with a window manager, for one test.
//
// Keys do not repeat, because on a busy machine a key may stay down for any time. Only one thread at a time may use it.
#pragma once
#include "host/window/window.h"
#include "testlib/test.h"

class TestScreen {
public:
    enum Manager : u32 {
        MANAGER,
        NO_MANAGER
    };
    explicit TestScreen(Manager manager = MANAGER);  // create it before the host layer opens the display
    ~TestScreen();
    bool IsRunning() const { return m_display; }
    void RunXdotool(
        const std::string & arguments) const;  // returns when the window manager has processed the command
    std::vector<u32> Capture(const HostRect & area) const;  // ARGB pixels
    void Resize(u32 width, u32 height) const;               // initial size and maximum: 1280 x 800
    struct VideoMode {
        u32 width;
        u32 height;
        u32 refreshRate;
        bool operator==(const VideoMode &) const = default;
    };
    void AddVideoMode(const VideoMode & mode) const;  // call it before SDL reads the monitor's modes
    VideoMode GetVideoMode() const;
    // Waits until a window with this title has the focus, other than `previous`. Returns its X11 id. If there is none,
    // returns an empty string and fails the test.
    std::string WaitForActiveWindow(const std::string & title, const std::string & previous = {}) const;

private:
    void WaitForManager() const;  // returns when the window manager has processed all earlier events

    TestFolder m_screenFolder;
    struct _XDisplay * m_display = nullptr;
    int m_managerProcess = 0;
};

void TestUseOffscreenDriver();  // SDL's offscreen driver
