// screen.h - a screen of the test's own: Xvfb with a window manager, ended with the test.
//
// Its keys do not repeat: on a busy machine nobody knows how long one is held. One thread at a time uses it.
#pragma once
#include "host/window/window.h"
#include "testlib/test.h"

class TestScreen {
public:
    enum Manager : u32 {
        MANAGER,
        NO_MANAGER
    };
    explicit TestScreen(Manager manager = MANAGER);  // before the first call of the host
    ~TestScreen();
    bool Works() const { return m_display; }
    // Of xdotool. When it returns, the window manager has done what the command asks of it.
    void Command(const std::string & arguments) const;
    std::vector<u32> Read(const HostRect & area) const;  // what the player sees, as ARGB words
    void Resize(u32 width, u32 height) const;            // 1280 x 800 at first, and at most
    // Until a window of this title is the active one, and not the previous. Gives the server's number for it;
    // nothing when the test has failed for want of it.
    std::string AwaitActive(const std::string & title, const std::string & previous = {}) const;

private:
    void AwaitManager() const;  // until it has dealt with all that happened before

    TestFolder m_memory;
    struct _XDisplay * m_display = nullptr;
    int m_manager = 0;
};

void TestUseOffscreenDriver();  // SDL's offscreen driver
