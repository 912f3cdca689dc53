// screen.h - a screen of the test's own: Xvfb with a window manager, ended with the test.
#pragma once
#include "host/window.h"
#include "testlib/test.h"

class TestScreen {
public:
    explicit TestScreen(bool windowManager = true);  // before the first call of the host
    ~TestScreen();
    bool             Works() const { return m_server > 0; }
    void             Command(const std::string & arguments) const;  // of xdotool
    std::vector<u32> Read(const HostRect & area) const;             // what the player sees, as ARGB words
    void             Resize(u32 width, u32 height) const;           // 1280 x 800 at first, and at most
    // Until a window of this title is the active one, and not the former. Gives the server's number for it.
    std::string AwaitActive(const std::string & title, const std::string & former = {}) const;

private:
    TestFolder m_memory;
    int        m_server = 0;
    int        m_manager = 0;
};

void TestWithoutScreen();  // SDL's offscreen driver
