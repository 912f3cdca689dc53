// The display of a reward: a rotating trophy in the middle of the screen, notes above it, and the reward below it.
#include "base/archive/filepath.h"
#include "engine/controls/view/ctl3dmodel.h"
#include "engine/controls/view/ctltextml.h"
#include "engine/model/model.h"
#include "qv/char/chclireward.h"
#include "qv/comm/comm.h"
#include "qv/const/constmission.h"
#include "qv/mission/mscli.h"
#include "qv/party/pycli.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictltip.h"
#include "qv/ui/game/hud/gmcinematic.h"
#include "qv/ui/game/panels/gmpanels.h"
#include "qv/ui/uiart.h"

namespace {

struct Trophy {
    u32 file;
    u32 sequence;
};
constexpr Trophy TROPHY_EARNED = {301094, 0x35E6AE29}, TROPHY_LOGGED = {301107, 0x35E6AE29},
                 TROPHY_PROGRESS = {293044, 0xD08981E2};

Trophy GetMedalTrophy(const MissionMedal & event) {
    constexpr u32 HARD_MODE_FILE = 293044, CONTESTED_WORLD_FILE = 175190, DEFAULT_FILE = 229493,
                  CONTESTED_WORLD = 2;
    constexpr u32 HARD_MODE_FIRST_MEDAL = 0xEED59343,
                  SEQUENCES[REWARD_MEDALS] = {0, 0x31E4DA33, 0x36375250, 0x3000A470};
    const u32 sequence = SEQUENCES[event.medal < REWARD_MEDALS ? event.medal : 1];
    if (PartyCliGetModeFlag()) return {HARD_MODE_FILE, event.medal == 1 ? HARD_MODE_FIRST_MEDAL : sequence};
    return {MissionCliGetMapWorld() == CONTESTED_WORLD ? CONTESTED_WORLD_FILE : DEFAULT_FILE, sequence};
}

// Bit flags in MissionDone.
constexpr u32 GOAL_PRIMARY = 1, GOAL_BONUS = 2;

Trophy GetMissionTrophy(const MissionDone & done) {
    constexpr u32 HARD_MODE_FILE = 293044, NORMAL_FILE = 9179;
    // Sequences, which differ if the player had already reached the other goal.
    constexpr u32 PRIMARY_SEQUENCE = 0xEED59343, BONUS_SEQUENCE = 0xEFFC3528, BOTH_SEQUENCE = 0x36375250;
    constexpr u32 PRIMARY_AFTER_BONUS_SEQUENCE = 0xCB8A2E7F, BONUS_AFTER_PRIMARY_SEQUENCE = 0xB23844D1;
    if (PartyCliGetModeFlag()) {
        const u32 goals = done.previousGoals | done.newGoals;
        return {HARD_MODE_FILE, !(goals & GOAL_PRIMARY) ? BONUS_SEQUENCE
                                : goals & GOAL_BONUS    ? BOTH_SEQUENCE
                                                        : PRIMARY_SEQUENCE};
    }
    if (done.newGoals & GOAL_PRIMARY)
        return {NORMAL_FILE,
                done.previousGoals & GOAL_BONUS ? PRIMARY_AFTER_BONUS_SEQUENCE : PRIMARY_SEQUENCE};
    return {NORMAL_FILE, done.previousGoals & GOAL_PRIMARY ? BONUS_AFTER_PRIMARY_SEQUENCE : BONUS_SEQUENCE};
}

// Describes a reward without a medal. Every amount but the experience may be 0.
const CodedChar * FormatReward(const RewardLine & line) {
    constexpr TextId TEXT_EXPERIENCE{1237}, TEXT_WITH_SKILL_POINTS{61802}, TEXT_WITH_GOLD{64899},
        TEXT_WITH_BOTH{61803};
    const auto & [experience, skillPoints, gold] = line.amounts;
    const TextId text = !experience           ? TEXT_UNKNOWN
                        : skillPoints && gold ? TEXT_WITH_BOTH
                        : skillPoints         ? TEXT_WITH_SKILL_POINTS
                        : gold                ? TEXT_WITH_GOLD
                                              : TEXT_EXPERIENCE;
    return TextEncode(text, {{TEXT_NUM1, experience}, {TEXT_NUM2, skillPoints}, {TEXT_NUM3, gold}});
}

class CQuestDone final : public UiCtlInstance {
    enum ChildCode : u32 {
        CHILD_NOTES,
        CHILD_REWARDS,
        CHILD_TROPHY,
    };
    enum ChatPost : bool {
        WITHOUT_CHAT,
        WITH_CHAT
    };
    // all other timers have the code of the child that they remove
    static constexpr u32 TIMER_CLOSE_IF_EMPTY = 3;
    static constexpr f32 CHECK_INTERVAL_SECONDS = 1;

    void OnCreate(FrameParam) override;
    void OnTimer(const FrameMsgTimer & timer) override;
    void OnSize(const FrameMsgSize & msg) override;

    void OnRewardEarned(const RewardEarned & event) { ShowReward(TROPHY_EARNED, event.reward, WITHOUT_CHAT); }
    void OnLoggedRewardEarned(const RewardEarnedLogged & event) {
        ShowReward(TROPHY_LOGGED, event.reward, WITH_CHAT);
    }
    void OnProgressRewarded(const ProgressReward & event) {
        ShowReward(TROPHY_PROGRESS, event.reward, WITH_CHAT);
    }
    void OnMedalEarned(const MissionMedal & event) {
        ShowReward(GetMedalTrophy(event), event.reward, WITH_CHAT);
    }
    void OnMissionDone(const MissionDone & event) {
        ShowReward(GetMissionTrophy(event), event.reward, WITH_CHAT, event.newGoals);
    }

    void ShowReward(const Trophy & trophy, const Reward & reward, ChatPost post, u32 newGoals = 0);
    void ShowTrophy(const Trophy & trophy);
    void ShowPanel(u32 childCode, const CodedChar * text);
    void RemoveChild(u32 childCode) {
        FrameKillTimer(Id(), childCode);
        DestroyChild(childCode);
    }
};

}  // namespace

void QuestDoneProc(const FrameMsg & msg) { UiCtlInstanceProc<CQuestDone>(msg); }

void CQuestDone::OnCreate(FrameParam) {
    FrameIgnoreMouse(Id());
    Listen<RewardEarned>(&CQuestDone::OnRewardEarned);
    Listen<RewardEarnedLogged>(&CQuestDone::OnLoggedRewardEarned);
    Listen<MissionMedal>(&CQuestDone::OnMedalEarned);
    Listen<MissionDone>(&CQuestDone::OnMissionDone);
    Listen<ProgressReward>(&CQuestDone::OnProgressRewarded);
    FrameSetTimer(Id(), TIMER_CLOSE_IF_EMPTY, CHECK_INTERVAL_SECONDS);
}

void CQuestDone::ShowReward(const Trophy & trophy, const Reward & reward, ChatPost post, u32 newGoals) {
    constexpr TextId TEXT_OBJECTIVE_DONE{1235}, TEXT_BONUS_DONE{1236};
    constexpr TextId TEXT_HEADING{33631}, TEXT_LINE{33630}, TEXT_LOGGED{33632};
    ShowTrophy(trophy);
    ShowPanel(CHILD_NOTES, reward.notes);
    if (reward.notes) CommPostCodedText(CHAT_NOTICE, reward.notes);
    if (newGoals & GOAL_PRIMARY) CommPostCodedText(CHAT_NOTICE, TextEncode(TEXT_OBJECTIVE_DONE));
    if (newGoals & GOAL_BONUS) CommPostCodedText(CHAT_NOTICE, TextEncode(TEXT_BONUS_DONE));
    if (!reward.lineCount) return RemoveChild(CHILD_REWARDS);
    if (reward.lines->medal == REWARD_NO_MEDAL) {
        const CodedChar * const text = FormatReward(*reward.lines);
        ShowPanel(CHILD_REWARDS, text);
        if (post == WITH_CHAT) CommPostCodedText(CHAT_NOTICE, text);
        return;
    }
    const CodedChar * rewardText = TextEncode(TEXT_HEADING);
    for (u32 i = 0; i < reward.lineCount; ++i) {
        const RewardLine & line = reward.lines[i];
        const auto & [experience, skillPoints, gold] = line.amounts;
        const CodedChar * const medal = TextEncode(ConstMissionGetMedalText(line.medal));
        rewardText = TextAppend(rewardText, TEXT_LINE_BREAK);
        rewardText = TextAppend(
            rewardText, TEXT_LINE,
            {{TEXT_NUM1, experience}, {TEXT_NUM2, skillPoints}, {TEXT_NUM3, gold}, {TEXT_CODED1, medal}});
        if (post == WITH_CHAT)
            CommPostCodedText(
                CHAT_NOTICE,
                TextEncode(TEXT_LOGGED,
                           {{TEXT_NUM1, experience},
                            {TEXT_NUM2, skillPoints},
                            {TEXT_NUM3, gold},
                            {TEXT_CODED1, medal},
                            {TEXT_CODED2, TextEncode(ConstMissionGet(MissionCliGetMapId()).nameText)}}));
    }
    ShowPanel(CHILD_REWARDS, rewardText);
}

// --- children

void CQuestDone::ShowTrophy(const Trophy & trophy) {
    constexpr Coord3f CAMERA_POSITION = {0, 716, -100};
    RemoveChild(CHILD_TROPHY);
    const FrameId model = FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, CHILD_TROPHY, Ctl3dModelProc);
    FrameIgnoreMouse(model);
    Ctl3dModelSetModel(model, FilePath(trophy.file));
    const f32 seconds = Ctl3dModelGetAnimationSeconds(model, trophy.sequence);
    if (!(seconds > 0)) return RemoveChild(CHILD_TROPHY);  // the file is missing
    Ctl3dModelSetEye(model, CAMERA_POSITION);
    Ctl3dModelSetLight(model, {.direction = {1, -1, 1}, .ambientIntensity = 0.5f});
    Ctl3dModelPlay(model, trophy.sequence, MODEL_PLAY_ONCE);
    FrameSetTimer(Id(), CHILD_TROPHY, seconds);
}

void CQuestDone::ShowPanel(u32 childCode, const CodedChar * text) {
    constexpr f32 HOLD_SECONDS = 7, FADE_IN_SECONDS = 1;
    RemoveChild(childCode);
    if (!text) return;
    const FrameId panel = FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT, childCode, CtlTextMlProc, text);
    FrameSubclass(panel, UiCtlTipProc);
    FrameIgnoreMouse(panel);
    FrameFadeOpacity(panel, 0, 1, FADE_IN_SECONDS, FRAME_FADE_FROM_SOURCE);
    FrameSetTimer(Id(), childCode, HOLD_SECONDS);
}

void CQuestDone::OnTimer(const FrameMsgTimer & timer) {
    constexpr f32 FADE_OUT_SECONDS = 1;
    if (timer.code == CHILD_TROPHY) return RemoveChild(CHILD_TROPHY);
    if (timer.code != TIMER_CLOSE_IF_EMPTY) {
        if (Child(timer.code))
            FrameFadeOpacity(Child(timer.code), 1, 0, FADE_OUT_SECONDS, FRAME_FADE_DESTROY);
        return;
    }
    if (!Child(CHILD_NOTES) && !Child(CHILD_REWARDS) && !Child(CHILD_TROPHY)) return FrameDestroy(Id());
    FrameSetTimer(Id(), TIMER_CLOSE_IF_EMPTY, CHECK_INTERVAL_SECONDS);
}

// Both panels are in the lower half, because a dialogue often is in the upper one when a quest ends.
void CQuestDone::OnSize(const FrameMsgSize & msg) {
    constexpr f32 LOWER_BAR_SPACING = 60, PANEL_SPACING = 6, WIDTH_FRACTION = 0.6f;
    f32 y = CinematicGetBarMargins().y0 + LOWER_BAR_SPACING;
    for (const u32 childCode : {CHILD_REWARDS, CHILD_NOTES}) {
        const FrameId panel = Child(childCode);
        if (!panel) continue;
        const Coord2f size = FrameCalcSize(panel, {msg.size.x * WIDTH_FRACTION, 0});
        FrameSetRect(panel, {(msg.size.x - size.x) / 2, y}, size);
        y += size.y + PANEL_SPACING;
    }
}
