// player.h - plays the game as a user would: runs the real client and its servers in one process, and operates the client by
// keyboard and mouse.
//
//     Player player;                                // starts at the login screen
//     player.Type("Login/EdtPassword", "sandbox");  // finds a frame by its name and those of its parents,
//     player.Click("Log in");                       // or by its text
//     player.WaitUntil([&] { return UiGetState() == UI_STATE_CHAR_SELECT; });
//     player.TakeScreenshot("select");              // writes build/pictures/ui/select.png
//
// The client's clock and the servers' advance only in these functions, in steps. Most frames are not drawn, so a minute of
// play takes seconds. Between the calls, the test can call the client's functions: it runs in the client's event context.
//
// TakeScreenshot fails the test if a text, an image or a form is missing. When a frame is not found, the test fails with a
// screenshot and a list of all frames. Each process can create one player, once.
#pragma once
#include "engine/frame/frame.h"
#include "sandbox/peer/server/peer.h"
#include "testlib/test.h"
#include <memory>
#include <vector>

std::string ToUtf8(const char16_t * text);

// Creates the data archive (Qv.dat) of a client that has played on these servers before.
void MakeContent(const std::string & archivePath, Peer & servers);
void WriteCompleteLanguages(const std::string & archivePath, const std::vector<u8> & languages);

class Player;
class SecondPlayer;

struct PlayerOptions {
    Coord2u screen = {1024, 768};
    std::vector<std::string> arguments = {};  // command-line switches: "fps=30", "bmp"
    std::string home = {};                    // home folder of an earlier player; empty: a new one
    bool isNewInstallation = false;           // the client has no content yet and downloads it
    bool offersAllLanguages = false;          // also languages with missing texts
    SecondPlayer * secondPlayer = nullptr;
    std::function<void()> onServersReady = {};  // called before the client starts
};

// Runs a client in a process of its own, so that a test can start several in turn. They share the home folder. Failures in
// there fail the test. secondPlayer: runs on the same servers at the same time. The test itself must not have a player yet.
void RunPlayerProcess(const TestFolder & home, const std::function<void(Player &)> & play,
                      PlayerOptions options = {},
                      const std::function<void(Player & other)> & secondPlayer = {});

// A second client on the same servers, in another process. Both clients advance together, step by step. Failures there fail
// the test.
//
//     SecondPlayer second([](Player & other) { EnterTown(other, "friend"); ... });  // before the test has a player
//     Player       player({.secondPlayer = &second});
//     ...
//     second.WaitForExit(player);
class SecondPlayer {
public:
    explicit SecondPlayer(const std::function<void(Player & other)> & play);
    ~SecondPlayer();
    SecondPlayer(const SecondPlayer &) = delete;
    void WaitForExit(Player & host);

private:
    friend class Player;
    void SendServerAddress(const Peer & servers, const std::string & home) const;
    void Step();

    int m_process = 0;  // 0: has ended
    int m_socket = -1;
    bool m_hasFailed = false;
};

class Player {
public:
    explicit Player(const PlayerOptions & options = {});
    ~Player();  // quits the client
    Player(const Player &) = delete;

    Peer & Servers() { return *m_servers; }  // not in a SecondPlayer
    const std::string & Home() const { return m_home; }

    // --- time
    void Wait(u32 ms);
    void StepFrame();        // one step, whose frame is drawn
    void SetStepMs(u32 ms);  // initially 16
    // Fails the test if the client ends first, or after minutes both of the client's time and of real time.
    void WaitUntil(const std::function<bool()> & condition);
    void WaitForExit();  // of the client
    bool HasExited() const;

    // --- queries
    // path: a frame's name or its text, optionally after names of parents ("Login/EdtPassword").
    FrameId Find(const std::string & path);          // FRAME_NONE if no visible frame matches
    FrameId WaitForFrame(const std::string & path);  // returns when the frame is visible and enabled
    static std::string GetFrameText(FrameId frame);  // without markup
    bool CanSee(const std::string & text);           // also as a part of a longer text
    // Returns the pixels of a frame, or of the screen.
    std::vector<u32> TakeScreenshot(const std::string & name, FrameId frame = FRAME_NONE);
    void ClearMissingAssets();  // forgets missing images and forms, which random messages may refer to
    std::string DumpFrames();   // lists all visible frames with their texts

    // --- input
    static void ScrollViewsTo(FrameId frame);  // until it is visible
    void Click(const std::string & path, FrameButton button = FRAME_BUTTON_LEFT);
    void Click(FrameId frame, FrameButton button = FRAME_BUTTON_LEFT);
    void DoubleClick(const std::string & path);
    void DoubleClick(FrameId frame);
    void ChooseInList(const std::string & dropList, const std::string & item);
    void Drag(const std::string & from, const std::string & to);
    void Drag(FrameId from, FrameId to);
    void Hover(const std::string & path);
    void Type(const std::string & field, const std::string & text);  // replaces the field's text
    void Type(const std::string & text);                             // into the focused field
    void PressKey(u32 key, u32 modifiers = 0);                       // OsKey; FRAME_MODIFIER_...
    void Resize(Coord2u screen);
    void Close();  // closes the window

private:
    u16 PrepareHome(const PlayerOptions & options);  // returns the servers' port
    void Step(u32 ms);
    void SetDrawing(bool isDrawing);
    void DrawFrame();  // also updates the layout
    void WaitStep();
    std::vector<u32> WriteScreenshot(const std::string & name);
    std::vector<u32> Crop(const std::vector<u32> & pixels, FrameId frame) const;
    void Post(u32 type, Coord2i point, u32 code, u32 flag = 0);
    void ScrollIntoView(FrameId frame);
    Coord2i GetFramePixel(FrameId frame);
    Coord2i ToPixel(const Coord2f & point) const;  // point: in interface units
    void ClickPixel(Coord2i pixel, FrameButton button);
    void Fail(const std::string & reason);

    std::unique_ptr<TestFolder> m_folder;
    std::unique_ptr<Peer> m_servers;
    SecondPlayer * m_secondPlayer;
    std::string m_home;
    Coord2u m_screen;
    Coord2i m_mouse = {0, 0};
    bool m_isDrawing = true;
    u32 m_waitSteps = 0;
};
