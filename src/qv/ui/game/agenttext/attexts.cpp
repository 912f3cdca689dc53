// The frame in which all texts over agents lie, below every window. It hears who is named, who speaks, and what happens to
// them.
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

enum Range : u32 {  // of codes, one for each agent
    FLOATS = 0x1000000,
    BUBBLES = 0x2000000,
    PLATES = 0x3000000,
    PARTY_TEXTS = 0x4000000,
};

class CAgentTexts final : public UiCtlInstance {
    void OnCreate(FrameParam) override;

    void Make(FrameProc proc, Range range, u32 agent, FrameParam param, u32 styles = 0) {
        constexpr u32 AGENTS = 0x1000000;
        constexpr i32 BELOW_NAMES = -7;  // name plates set their own depth, -6 to -4
        if (!VERIFY(agent < AGENTS)) return;
        const FrameId frame = FrameCreate(Id(), styles, range + agent, proc, param);
        if (frame && range != PLATES) FrameSetDepth(frame, BELOW_NAMES);
    }
    template <FrameProc PROC, class M>
    void OnFloat(const M & event) {
        Make(PROC, FLOATS, event.agent, &event);
    }
    template <Range RANGE, class M>
    void OnGone(const M & event) {
        while (LiveChild(RANGE + event.agent))
            DestroyChild(RANGE + event.agent);  // several numbers rise at once
    }
    void OnBubble(const BubbleShow & bubble) {
        DestroyChild(BUBBLES + bubble.agent);
        Make(AtBubbleProc, BUBBLES, bubble.agent, &bubble);
    }
    void OnPlate(const NamePlateCreate & plate) {
        Make(AtNamePlateProc, PLATES, plate.plate.agent, &plate.plate, FRAME_STYLE_RELAYOUT_PARENT);
    }
    void OnPlateChanged(const NamePlateChange & plate) {
        if (const FrameId frame = Child(PLATES + plate.plate.agent))
            FrameSend(frame, NamePlateUpdate{plate.plate});
    }
    void OnFlagsChanged(const AgentFlagsChanged & flags) {
        constexpr u32 IS_MARKED = 0x80000000;
        const FrameId frame = flags.changed & IS_MARKED ? Child(PLATES + flags.agent) : FRAME_NONE;
        if (frame) FrameSend(frame, flags);
    }
    void OnViewCreated(const AgentViewCreated & created) { MakePartyText(AvGetPlayerId(created.agent)); }
    void OnPlayerParty(const PlayerPartyChanged & changed) { MakePartyText(changed.player); }
    void MakePartyText(PlayerId player);

    void OnAgentLine(const ChatAgentLine & line);
    void OnPlayerLine(const ChatPlayerLine & line);
    void OnCinematicBegan() { FrameUnsubscribe<BubbleShow>(Id()); }
    void OnCinematicEnded() { FrameSubscribe<BubbleShow>(Id()); }
};

}  // namespace

void AgentTextsProc(const FrameMsg & msg) { UiCtlInstanceProc<CAgentTexts>(msg); }

void CAgentTexts::OnCreate(FrameParam) {
    FrameIgnoreMouse(Id());
    Listen<FloatText>(&CAgentTexts::OnFloat<AtFloatTextProc, FloatText>);
    Listen<FloatNumber>(&CAgentTexts::OnFloat<AtFloatNumberProc, FloatNumber>);
    Listen<FloatModelText>(&CAgentTexts::OnFloat<AtFloatModelTextProc, FloatModelText>);
    Listen<FloatTextClear>(&CAgentTexts::OnGone<FLOATS, FloatTextClear>);
    Listen<FloatNumberClear>(&CAgentTexts::OnGone<FLOATS, FloatNumberClear>);
    Listen<FloatModelTextClear>(&CAgentTexts::OnGone<FLOATS, FloatModelTextClear>);
    Listen<BubbleShow>(&CAgentTexts::OnBubble);
    Listen<BubbleClear>(&CAgentTexts::OnGone<BUBBLES, BubbleClear>);
    Listen<NamePlateCreate>(&CAgentTexts::OnPlate);
    Listen<NamePlateRemove>(&CAgentTexts::OnGone<PLATES, NamePlateRemove>);
    Listen<NamePlateChange>(&CAgentTexts::OnPlateChanged);
    Listen<AgentFlagsChanged>(&CAgentTexts::OnFlagsChanged);
    Listen<AgentViewCreated>(&CAgentTexts::OnViewCreated);
    Listen<PlayerPartyChanged>(&CAgentTexts::OnPlayerParty);
    Listen<ChatAgentLine>(&CAgentTexts::OnAgentLine);
    Listen<ChatPlayerLine>(&CAgentTexts::OnPlayerLine);
    Listen<CinematicBegan>(&CAgentTexts::OnCinematicBegan);
    Listen<CinematicEnded>(&CAgentTexts::OnCinematicEnded);
    TArray<u32> agents;
    AvEnumAgents(AV_MASK_PLAYERS, &agents);
    for (const u32 agent : agents) MakePartyText(AvGetPlayerId(agent));
}

static bool HasPartyTexts() {
    constexpr u32 PRE_GAME_WORLD = 1, SPREAD_FLAGS = 0x80010;
    const u32 type = MissionCliGetMapType();
    return MissionCliGetMap() == MISSION_MAP_OUTPOST && MissionCliGetMapWorld() != PRE_GAME_WORLD &&
           type != MISSION_TYPE_CAPITAL && type != MISSION_TYPE_TOWN &&
           !(MissionCliGetMapFlags() & SPREAD_FLAGS);
}

// Over the leaders of other parties, in towns: how many they are.
void CAgentTexts::MakePartyText(PlayerId player) {
    constexpr u32 ALONE = 0xFFFFFFFF, SEVERAL = 0xFF00FFFF;
    const u32 agent = player ? CharCliPlayerGetAgent(player) : 0;
    if (!agent || !HasPartyTexts()) return;
    DestroyChild(PARTY_TEXTS + agent);
    const u32 size = CharCliPlayerGetPartySize(player);
    if (!AvValidate(agent) || !size || player == MissionCliGetPlayerId()) return;
    const AtPartyText text = {player, size, size == 1 ? ALONE : SEVERAL};
    Make(AtPartyTextProc, PARTY_TEXTS, agent, &text, FRAME_STYLE_RELAYOUT_PARENT);
}

// --- what they say ------------------------------------------------------------------------------------

static void Speak(u32 agent, const CodedChar * text, bool isPlayer) {
    constexpr u32 SHOWN_MS = 3000;
    const bool isMatch =
        MissionCliGetMap() == MISSION_MAP_GAME && MissionCliGetMapFlags() & MISSION_IS_TEAM_MAP;
    if (!isMatch && agent) FrameBroadcast(BubbleShow{agent, text, SHOWN_MS, isPlayer});
}

void CAgentTexts::OnAgentLine(const ChatAgentLine & line) {
    if (!line.hasNoBubble && (line.channel == CHAT_ALLIES || line.channel == CHAT_TEAM))
        Speak(line.agent, line.text, false);
}

void CAgentTexts::OnPlayerLine(const ChatPlayerLine & line) {
    if (line.channel != CHAT_ALLIES && line.channel != CHAT_ALL && line.channel != CHAT_TEAM) return;
    Speak(CharCliPlayerGetAgent(line.player), TextEncode(TEXT_PLAIN, {{TEXT_STR1, line.text}}), true);
}
