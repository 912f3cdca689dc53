// testpartymember.h - a client of the game server that records messages about parties, other players and matches.
#pragma once
#include "engine/agent/agrecord.h"
#include "qv/state/msg/chcliattrib.h"
#include "qv/state/msg/chclimap.h"
#include "qv/state/msg/chcliquest.h"
#include "qv/state/msg/chclireward.h"
#include "qv/state/msg/cicli.h"
#include "qv/state/msg/comm.h"
#include "qv/state/msg/gldcli.h"
#include "qv/state/msg/itclipvp.h"
#include "qv/state/msg/mscli.h"
#include "qv/state/msg/mscliobserve.h"
#include "qv/state/msg/mscliscore.h"
#include "qv/state/msg/msclistatus.h"
#include "qv/state/msg/mscliteam.h"
#include "qv/state/msg/msclitourn.h"
#include "qv/state/msg/pycli.h"
#include "qv/state/msg/pyclisearch.h"
#include "sandbox/peer/game/party/gameparty.h"
#include "testplayer.h"

class TestPartyMember {
public:
    // Characters with the save data "watches" are observers.
    TestPartyMember(PeerGame & game, const GameCharacter & savedCharacter, u32 map, u32 previousMap = 0)
        : character(savedCharacter), m_game(game) {
        player.character = &character;
        player.isObserver = character.saveData.contains("watches");
        player.sendBytes = [this](const std::vector<u8> & wire) {
            static const PeerMessageTable TABLE =
                MakeTable<PartyAddedMsg, PartyPlayerMsg, PartyFormationRefusedMsg, PartyInviteMsg,
                          PartyRemovedMsg, PartyStateMsg, PartyListingMsg, PartyListingRemovedMsg,
                          PartyOwnListingMsg, PartyListingRequestsMsg, PartyRefusedMsg, MapFlagMsg,
                          AllAttribsMsg, MissionTravelMsg, CharClassMsg, CharUpdateMsg, ChatNamedMsg,
                          ChatNoticeMsg, ChatAgentMsg, TeamPartyMsg, ScoreSamplesMsg, ScoreTimerMsg,
                          StatusTitleMsg, ObserveGameMsg, TournamentMsg, TournamentPartyMsg, ObjectiveMsg,
                          CinematicStopMsg, MapPingMsg, StatusClockMsg, StatusWaitMsg, AgentServerEventMsg,
                          PartyBattleListMsg, PartyBattleMsg, RewardMsg, CharEquippedMsg, GuildMsg,
                          CharUpdateFloatMsg, ChatPlayerMsg, PvpEquipmentMsg>();
            PeerMessage message;
            if (PeerDecode(TABLE, wire, &message) > 0) m_received.push_back(message);
        };
        Enter(map, previousMap);
    }
    ~TestPartyMember() { m_game.Leave(&player); }

    void Enter(u32 map, u32 previousMap) {
        player.previousMap = previousMap;
        m_game.Enter(&player, {.map = map});
    }
    void FinishLoading() { m_game.SendWorld(&player); }
    GameCharacter Leave() {  // returns the saved character
        m_game.Leave(&player);
        return character;
    }
    template <class Record>
    void Send(const Record & record) {
        PeerMessage message;
        message.id = Record::ID;
        message.record.resize((sizeof(record) + 3) / 4);
        std::memcpy(message.record.data(), &record, sizeof(record));
        m_game.Receive(&player, message);
    }
    void Say(const char16_t * text) {
        ChatSay say = {};
        GameCopyText(say.text, text);
        Send(say);
    }
    template <class Record>
    std::vector<Record> GetReceived() {
        std::vector<Record> received;
        for (const PeerMessage & message : m_received)
            if (const auto * record = message.As<Record>()) received.push_back(*record);
        return received;
    }
    bool HasSeenNotice(const char16_t * part) {  // in the chat, or in the middle of the screen
        return std::ranges::any_of(GetReceived<ChatNoticeMsg>(), [=](const ChatNoticeMsg & notice) {
            return std::u16string_view(notice.text).find(part) != std::u16string_view::npos;
        });
    }
    void ClearReceived() { m_received.clear(); }
    GameParty & GetParty() { return *GameGetParty(player); }
    void Join(TestPartyMember & other) { GamePartyMerge(GetParty(), other.GetParty()); }
    std::vector<GamePlayer *> GetPartyPlayers() { return GetParty().players; }

    GameCharacter character;
    GamePlayer player;

private:
    PeerGame & m_game;
    std::vector<PeerMessage> m_received;
};

inline std::unique_ptr<TestPartyMember> EnterMap(PeerGame & game, const GameCharacter & savedCharacter,
                                                 u32 map, u32 previousMap = 0) {
    auto teammate = std::make_unique<TestPartyMember>(game, savedCharacter, map, previousMap);
    teammate->FinishLoading();
    return teammate;
}
