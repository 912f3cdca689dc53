// player.h - a player made of code: the real client and its servers in one process, played with real keys and mouse.
//
//     Player player;                                   // he looks at the login screen
//     player.Type("Login/EdtPassword", "sandbox");     // a frame by the names on the way to it,
//     player.Click("Log in");                          // or by the text that it shows
//     player.Until([&] { return UiGetState() == UI_STATE_CHAR_SELECT; });
//     player.Picture("select");                        // build/pictures/ui/select.png
//
// Time passes only here: Until and Wait move it, in steps, and the servers' with it. What is not looked at is not
// drawn, so that a minute of play takes seconds. Between its calls, the test may ask the client anything: it stands in
// the client's event context.
//
// Picture fails when a text, a picture or a form is missing. Whoever does not find what he looks for fails with a
// picture and with all frames that there are. A process has one player, once.
#pragma once
#include "engine/frame/frame.h"
#include "sandbox/peer/server/peer.h"
#include "testlib/test.h"
#include <memory>
#include <vector>

std::string Narrow(const char16_t * text);  // UTF-8

// Qv.dat, as a client has it that has played on these servers before.
void MakeContent(const std::string & archivePath, Peer & servers);
void WriteCompleteLanguages(const std::string & archivePath, const std::vector<u8> & languages);  // there

class Player;
class Guest;

struct PlayerOptions {
    Coord2u screen = {1024, 768};
    std::vector<std::string> arguments = {};  // switches of the program: "fps=30", "bmp"
    std::string home = {};                    // of an earlier player; empty: a new one
    bool isNew = false;  // he has nothing but what the program comes with, and downloads the rest
    bool offersAllLanguages = false;     // also languages in which not all texts are there
    Guest * guest = nullptr;             // who comes to his servers
    std::function<void()> onStart = {};  // the servers are there; now he starts the client
};

// One life of the client in a process of its own: a process holds one, once. The home keeps what it leaves to the next.
// What fails in there fails the test. To be called before the test has a player itself. guest: what somebody else does on the
// same servers meanwhile, who is awaited at the end.
void RunPlayerProcess(const TestFolder & home, const std::function<void(Player &)> & life,
                      PlayerOptions options = {}, const std::function<void(Player & other)> & guest = {});

// Somebody else on the same servers, in a process of his own. Time passes for both together, step by step. What fails
// there fails the test.
//
//     Guest  guest([](Player & other) { EnterTown(other, "friend"); ... });  // before the test has a player itself
//     Player player({.guest = &guest});
//     ...
//     guest.Await(player);                                                   // until he has done what he came for
class Guest {
public:
    explicit Guest(const std::function<void(Player & other)> & life);
    ~Guest();
    Guest(const Guest &) = delete;
    void Await(Player & host);

private:
    friend class Player;
    void Invite(const Peer & servers, const std::string & home) const;
    void Step();

    int m_process = 0;  // until he has gone
    int m_line = -1;    // to him
    bool m_hasFailed = false;
};

class Player {
public:
    explicit Player(const PlayerOptions & options = {});
    ~Player();  // quits the client, as the player does
    Player(const Player &) = delete;

    Peer & Servers() { return *m_peer; }  // a guest has none
    const std::string & Home() const { return m_home; }

    // --- time
    void Wait(u32 ms);
    void StepFrame();      // one step, and a picture
    void SetStep(u32 ms);  // how long one is; 16 at first
    // Fails after minutes on his clock and the wall's, and when the client ends before it comes.
    void Until(const std::function<bool()> & condition);
    void WaitForExit();   // until he has left the program
    bool IsOver() const;  // the client has ended

    // --- what he sees
    FrameId Find(const std::string & what);    // or none: nothing visible is called that, or says it
    FrameId Await(const std::string & what);   // until it is there, enabled and at rest
    static std::string TextOf(FrameId frame);  // what it shows, without marks
    bool Sees(const std::string & text);       // anywhere, also within a longer text
    // Gives what he sees of this part, or of all.
    std::vector<u32> Picture(const std::string & name, FrameId part = FRAME_NONE);
    void
    ClearMissingAssets();  // pictures and forms that were asked for until now: a senseless server names some
    std::string Tree();    // all visible frames, with what they show

    // --- what he does
    void Click(const std::string & what, FrameButton button = FRAME_BUTTON_LEFT);
    void Click(FrameId frame, FrameButton button = FRAME_BUTTON_LEFT);
    void DoubleClick(const std::string & what);
    void DoubleClick(FrameId frame);
    void Choose(const std::string & list, const std::string & item);  // of what a drop list opens
    void Drag(const std::string & from, const std::string & to);
    void Drag(FrameId from, FrameId to);
    void Hover(const std::string & what);
    void Type(const std::string & field, const std::string & text);  // in the place of what is there
    void Type(const std::string & text);                             // wherever the keys go
    void Key(u32 key, u32 modifiers = 0);                            // OsKey; FRAME_MODIFIER_...
    void Resize(Coord2u screen);
    void Close();  // the window's own cross

private:
    u16 Prepare(const PlayerOptions & options);  // gives the servers' port
    void Step(u32 ms);
    void Show(bool isSeen);
    void Look();  // so that everything has its place
    void Pass();  // one step of waiting
    std::vector<u32> Paint(const std::string & name);
    std::vector<u32> Cut(const std::vector<u32> & pixels, FrameId part) const;
    void Post(u32 type, Coord2i point, u32 code, u32 flag = 0);
    void Reach(FrameId frame);
    Coord2i PixelOf(FrameId frame);
    Coord2i PixelAt(const Coord2f & point) const;  // of the screen, in units of the interface
    void ClickPixel(Coord2i pixel, FrameButton button);
    void Fail(const std::string & why);

    std::unique_ptr<TestFolder> m_folder;
    std::unique_ptr<Peer> m_peer;
    Guest * m_guest;
    std::string m_home;
    Coord2u m_screen;
    Coord2i m_mouse = {0, 0};
    bool m_isSeen = true;
    u32 m_passed = 0;
};
