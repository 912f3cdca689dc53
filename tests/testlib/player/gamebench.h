// gamebench.h - windows over the world with the sandbox's game behind them, but without a world: no login, no map.
//
//     GameHarness bench({TOPIC_ITCLI, TOPIC_ITCLIINV});       // what the client hears about
//     FrameCreate(FRAME_ROOT, 0, 1, InventoryProc);
//     bench.Click(...);
//     bench.Answer();                                       // the server gets what was asked for, and says so
//
// Until Answer nothing arrives: a test can click on while the server is slow. Everything else is asked of the same code as
// in the real client.
#pragma once
#include "sandbox/peer/game/peergame.h"
#include "testlib/uibench.h"
#include <deque>

class GameHarness : public UiHarness {
public:
    explicit GameHarness(std::vector<Topic> topics, Coord2u screen = {1024, 768});
    ~GameHarness();

    GamePlayer & Player() { return m_player; }  // on the server's side
    PeerGame & Game() { return m_game; }        // where others may come, too
    void Answer();
    void Forget() { m_asked.clear(); }      // what was asked for since: the server never hears of it
    void Say(const std::string & command);  // into the chat, as "/command": the server answers at once
    usize Asked() const { return m_asked.size(); }

    bool Send(u32 bytes, const void * record);  // of the client

    FrameId Find(const std::string & text);  // the last visible frame that says it, or none
    void ClickOn(const std::string & text);

private:
    void Hear();

    std::vector<Topic> m_topics;
    PeerGame m_game;
    GameCharacter m_character;
    GamePlayer m_player;
    std::deque<PeerMessage> m_asked;
    std::deque<std::vector<u8>> m_told;
};
