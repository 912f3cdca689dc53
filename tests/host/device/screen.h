// screen.h - a screen of the test's own: Xvfb with a window manager, ended with the test.
#pragma once
#include "testlib/test.h"

class TestScreen {
public:
    explicit TestScreen(bool windowManager = true);  // before the first call of the host
    ~TestScreen();
    bool Works() const { return m_server > 0; }
    void Command(const std::string & arguments) const;  // of xdotool

private:
    int m_server = 0;
    int m_manager = 0;
};

void TestWithoutScreen();  // SDL's offscreen driver
