// The frame of all texts over agents, below all windows. It creates them on events: name plates, chat lines, damage.
#include "qv/ui/game/agenttext/attexts.h"
#include "qv/agentview/avchar.h"
#include "qv/char/chcli.h"
#include "qv/chat/chat.h"
#include "qv/cinematic/cicli.h"
#include "qv/const/constmission.h"
#include "qv/mission/mscli.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/agenttext/agenttext.h"
#include "qv/ui/uievents.h"

namespace {

enum CodeRange : u32 {  // first child codes; add the agent's id
    FLOATER_CODES = 0x1000000,
    BUBBLE_CODES = 0x2000000,
    PLATE_CODES = 0x3000000,
    PARTY_TEXT_CODES = 0x4000000,
};

class CAgentTexts final : public UiCtlInstance {
    void OnCreate(FrameParam) override;

    void CreateText(FrameProc proc, CodeRange firstCode, u32 agent, FrameParam param, u32 styles = 0) {
        constexpr u32 MAX_AGENTS = 0x1000000;
        constexpr i32 DEPTH_BELOW_PLATES = -7;  // name plates set their own depth, -6 to -4
        if (!VERIFY(agent < MAX_AGENTS)) return;
        const FrameId frame = FrameCreate(Id(), styles, firstCode + agent, proc, param);
        if (frame && firstCode != PLATE_CODES) FrameSetDepth(frame, DEPTH_BELOW_PLATES);
    }
    template <FrameProc PROC, class M>
    void OnFloatEvent(const M & event) {
        CreateText(PROC, FLOATER_CODES, event.agent, &event);
    }
    template <CodeRange RANGE, class M>
    void RemoveTexts(const M & event) {
        while (LiveChild(RANGE + event.agent))
            DestroyChild(RANGE + event.agent);  // there may be several numbers
    }
    void OnBubbleShow(const BubbleShow & bubble) {
        DestroyChild(BUBBLE_CODES + bubble.agent);
        CreateText(AtBubbleProc, BUBBLE_CODES, bubble.agent, &bubble);
    }
    void OnNamePlateCreate(const NamePlateCreate & plate) {
        CreateText(AtNamePlateProc, PLATE_CODES, plate.plate.agent, &plate.plate,
                   FRAME_STYLE_RELAYOUT_PARENT);
    }
    void OnNamePlateChange(const NamePlateChange & plate) {
        if (const FrameId frame = Child(PLATE_CODES + plate.plate.agent))
            FrameSend(frame, NamePlateUpdate{plate.plate});
    }
    void OnFlagsChanged(const AgentFlagsChanged & flags) {
        constexpr u32 MARKED_FLAG = 0x80000000;
        const FrameId frame = flags.changed & MARKED_FLAG ? Child(PLATE_CODES + flags.agent) : FRAME_NONE;
        if (frame) FrameSend(frame, flags);
    }
    void OnViewCreated(const AgentViewCreated & created) { RefreshPartyText(AvGetPlayerId(created.agent)); }
    void OnPlayerPartyChanged(const PlayerPartyChanged & changed) { RefreshPartyText(changed.player); }
    void RefreshPartyText(PlayerId player);

    void OnAgentLine(const ChatAgentLine & line);
    void OnPlayerLine(const ChatPlayerLine & line);
    void OnCinematicBegan() { FrameUnsubscribe<BubbleShow>(Id()); }
    void OnCinematicEnded() { FrameSubscribe<BubbleShow>(Id()); }
};

}  // namespace

void AgentTextsProc(const FrameMsg & msg) { UiCtlInstanceProc<CAgentTexts>(msg); }

void CAgentTexts::OnCreate(FrameParam) {
    FrameIgnoreMouse(Id());
    Listen<FloatText>(&CAgentTexts::OnFloatEvent<AtFloatTextProc, FloatText>);
    Listen<FloatNumber>(&CAgentTexts::OnFloatEvent<AtFloatNumberProc, FloatNumber>);
    Listen<FloatModelText>(&CAgentTexts::OnFloatEvent<AtFloatModelTextProc, FloatModelText>);
    Listen<FloatTextClear>(&CAgentTexts::RemoveTexts<FLOATER_CODES, FloatTextClear>);
    Listen<FloatNumberClear>(&CAgentTexts::RemoveTexts<FLOATER_CODES, FloatNumberClear>);
    Listen<FloatModelTextClear>(&CAgentTexts::RemoveTexts<FLOATER_CODES, FloatModelTextClear>);
    Listen<BubbleShow>(&CAgentTexts::OnBubbleShow);
    Listen<BubbleClear>(&CAgentTexts::RemoveTexts<BUBBLE_CODES, BubbleClear>);
    Listen<NamePlateCreate>(&CAgentTexts::OnNamePlateCreate);
    Listen<NamePlateRemove>(&CAgentTexts::RemoveTexts<PLATE_CODES, NamePlateRemove>);
    Listen<NamePlateChange>(&CAgentTexts::OnNamePlateChange);
    Listen<AgentFlagsChanged>(&CAgentTexts::OnFlagsChanged);
    Listen<AgentViewCreated>(&CAgentTexts::OnViewCreated);
    Listen<PlayerPartyChanged>(&CAgentTexts::OnPlayerPartyChanged);
    Listen<ChatAgentLine>(&CAgentTexts::OnAgentLine);
    Listen<ChatPlayerLine>(&CAgentTexts::OnPlayerLine);
    Listen<CinematicBegan>(&CAgentTexts::OnCinematicBegan);
    Listen<CinematicEnded>(&CAgentTexts::OnCinematicEnded);
    TArray<u32> agents;
    AvEnumAgents(AV_MASK_PLAYERS, &agents);
    for (const u32 agent : agents) RefreshPartyText(AvGetPlayerId(agent));
}

static bool HasPartyTexts() {
    constexpr u32 PRE_GAME_WORLD = 1, NO_PARTY_TEXT_FLAGS = MISSION_IS_ONE_PARTY | 0x10;
    const u32 type = MissionCliGetMapType();
    return MissionCliGetMap() == MISSION_MAP_OUTPOST && MissionCliGetMapWorld() != PRE_GAME_WORLD &&
           type != MISSION_TYPE_CAPITAL && type != MISSION_TYPE_TOWN &&
           !(MissionCliGetMapFlags() & NO_PARTY_TEXT_FLAGS);
}

// Shows the party's size over the leaders of other parties, in outposts.
void CAgentTexts::RefreshPartyText(PlayerId player) {
    constexpr u32 SINGLE_PLAYER_COLOR = 0xFFFFFFFF, PARTY_COLOR = 0xFF00FFFF;
    const u32 agent = player ? CharCliPlayerGetAgent(player) : 0;
    if (!agent || !HasPartyTexts()) return;
    DestroyChild(PARTY_TEXT_CODES + agent);
    const u32 partySize = CharCliPlayerGetPartySize(player);
    if (!AvValidate(agent) || !partySize || player == MissionCliGetPlayerId()) return;
    const AtPartyText text = {player, partySize, partySize == 1 ? SINGLE_PLAYER_COLOR : PARTY_COLOR};
    CreateText(AtPartyTextProc, PARTY_TEXT_CODES, agent, &text, FRAME_STYLE_RELAYOUT_PARENT);
}

// --- speech

namespace {

enum Speaker : bool {
    SPEAKER_NPC,
    SPEAKER_PLAYER,
};

}  // namespace

static void ShowBubble(u32 agent, const CodedChar * text, Speaker speaker) {
    constexpr u32 DURATION_MS = 3000;
    const bool isMatch =
        MissionCliGetMap() == MISSION_MAP_GAME && MissionCliGetMapFlags() & MISSION_IS_TEAM_MAP;
    if (!isMatch && agent)
        FrameBroadcast(BubbleShow{
            .agent = agent, .text = text, .displayMs = DURATION_MS, .isPlayer = speaker == SPEAKER_PLAYER});
}

void CAgentTexts::OnAgentLine(const ChatAgentLine & line) {
    if (!line.hasNoBubble && (line.channel == CHAT_ALLIES || line.channel == CHAT_TEAM))
        ShowBubble(line.agent, line.text, SPEAKER_NPC);
}

void CAgentTexts::OnPlayerLine(const ChatPlayerLine & line) {
    if (line.channel != CHAT_ALLIES && line.channel != CHAT_ALL && line.channel != CHAT_TEAM) return;
    ShowBubble(CharCliPlayerGetAgent(line.player), TextEncode(TEXT_PLAIN, {{TEXT_STR1, line.text}}),
               SPEAKER_PLAYER);
}
