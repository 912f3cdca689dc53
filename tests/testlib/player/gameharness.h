// gameharness.h - runs game windows with the sandbox's game server behind them, but without a login or a world.
//
//     GameHarness harness({TOPIC_ITCLI, TOPIC_ITCLIINV});  // the client receives only these topics' messages
//     FrameCreate(FRAME_ROOT, 0, 1, InventoryProc);
//     harness.Click(...);
//     harness.AnswerRequests();                            // the server handles the requests, and its replies arrive
//
// Until AnswerRequests nothing arrives, so a test can continue to click as if the server were slow. The server's code is that
// of the real game.
#pragma once
#include "sandbox/peer/game/peergame.h"
#include "testlib/uiharness.h"
#include <deque>

class GameHarness : public UiHarness {
public:
    explicit GameHarness(std::vector<Topic> topics, Coord2u screen = {1024, 768});
    ~GameHarness();

    GamePlayer & ServerPlayer() { return m_player; }  // the server's state of the client's player
    PeerGame & Game() { return m_game; }

    void AnswerRequests();
    void DiscardRequests() { m_requests.clear(); }  // pending requests never reach the server
    usize CountRequests() const { return m_requests.size(); }
    void
    SendCommand(const std::string & command);  // a chat command without "/"; the replies arrive immediately

    bool Send(u32 bytes, const void * record);  // called by the client

    FrameId Find(const std::string & text);    // the last visible frame that contains the text, or FRAME_NONE
    void ClickText(const std::string & text);  // scrolls to it first

private:
    void ReceiveReplies();

    std::vector<Topic> m_topics;
    PeerGame m_game;
    GameCharacter m_character;
    GamePlayer m_player;
    std::deque<PeerMessage> m_requests;
    std::deque<std::vector<u8>> m_replies;
};
