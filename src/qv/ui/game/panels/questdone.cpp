// Something is won: a trophy turns in the middle of the screen, above it stands what was done, below it what it brings.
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

Trophy TrophyOf(const MissionMedal & done) {
    constexpr u32 HARD = 293044, ISLES = 175190, OTHERS = 229493, ISLES_WORLD = 2;
    constexpr u32 HARD_FIRST = 0xEED59343, SEQUENCES[REWARD_MEDALS] = {0, 0x31E4DA33, 0x36375250, 0x3000A470};
    const u32 sequence = SEQUENCES[done.medal < REWARD_MEDALS ? done.medal : 1];
    if (PartyCliGetModeFlag()) return {HARD, done.medal == 1 ? HARD_FIRST : sequence};
    return {MissionCliGetMapWorld() == ISLES_WORLD ? ISLES : OTHERS, sequence};
}

// A mission has a first aim and a second one.
constexpr u32 AIM_FIRST = 1, AIM_SECOND = 2;

Trophy TrophyOf(const MissionDone & done) {
    constexpr u32 HARD = 293044, USUAL = 9179;
    constexpr u32 FIRST = 0xEED59343, SECOND = 0xEFFC3528, BOTH = 0x36375250;
    constexpr u32 FIRST_AFTER_SECOND = 0xCB8A2E7F, SECOND_AFTER_FIRST = 0xB23844D1;
    if (PartyCliGetModeFlag()) {
        const u32 all = done.previousGoals | done.newGoals;
        return {HARD, !(all & AIM_FIRST) ? SECOND : all & AIM_SECOND ? BOTH : FIRST};
    }
    if (done.newGoals & AIM_FIRST)
        return {USUAL, done.previousGoals & AIM_SECOND ? FIRST_AFTER_SECOND : FIRST};
    return {USUAL, done.previousGoals & AIM_FIRST ? SECOND_AFTER_FIRST : SECOND};
}

// What a line brings. A simple one has numbers that may be missing.
const CodedChar * TextOf(const RewardLine & line) {
    constexpr TextId ONE{1237}, FIRST_TWO{61802}, FIRST_AND_LAST{64899}, ALL{61803};  // %num1% to %num3%
    const auto & [a, b, c] = line.amounts;
    const TextId text = !a ? TEXT_UNKNOWN : b && c ? ALL : b ? FIRST_TWO : c ? FIRST_AND_LAST : ONE;
    return TextEncode(text, {{TEXT_NUM1, a}, {TEXT_NUM2, b}, {TEXT_NUM3, c}});
}

class CQuestDone final : public UiCtlInstance {
    enum ChildCode : u32 {
        CHILD_NOTES,
        CHILD_REWARDS,
        CHILD_TROPHY,
    };
    static constexpr u32 TIMER_CHECK = 3;  // the others have their child's code

    void OnCreate(FrameParam) override;
    void OnTimer(const FrameMsgTimer & timer) override;
    void OnSize(const FrameMsgSize & msg) override;

    void OnEarned(const RewardEarned & won) { Show(TROPHY_EARNED, won.reward, false); }
    void OnLogged(const RewardEarnedLogged & won) { Show(TROPHY_LOGGED, won.reward, true); }
    void OnProgress(const ProgressReward & won) { Show(TROPHY_PROGRESS, won.reward, true); }
    void OnMedal(const MissionMedal & won) { Show(TrophyOf(won), won.reward, true); }
    void OnMission(const MissionDone & won) { Show(TrophyOf(won), won.reward, true, won.newGoals); }

    void Show(const Trophy & trophy, const Reward & reward, bool isLogged, u32 aims = 0);
    void ShowTrophy(const Trophy & trophy);
    void ShowPanel(u32 code, const CodedChar * text);
    void Remove(u32 code) {
        FrameKillTimer(Id(), code);
        DestroyChild(code);
    }
};

}  // namespace

void QuestDoneProc(const FrameMsg & msg) { UiCtlInstanceProc<CQuestDone>(msg); }

void CQuestDone::OnCreate(FrameParam) {
    FrameIgnoreMouse(Id());
    Listen<RewardEarned>(&CQuestDone::OnEarned);
    Listen<RewardEarnedLogged>(&CQuestDone::OnLogged);
    Listen<MissionMedal>(&CQuestDone::OnMedal);
    Listen<MissionDone>(&CQuestDone::OnMission);
    Listen<ProgressReward>(&CQuestDone::OnProgress);
    FrameSetTimer(Id(), TIMER_CHECK, 1);
}

void CQuestDone::Show(const Trophy & trophy, const Reward & reward, bool isLogged, u32 aims) {
    constexpr TextId TEXT_FIRST{1235}, TEXT_SECOND{1236};
    constexpr TextId TEXT_HEADING{33631}, TEXT_LINE{33630}, TEXT_LOGGED{33632};
    ShowTrophy(trophy);
    ShowPanel(CHILD_NOTES, reward.notes);
    if (reward.notes) CommPostCodedText(CHAT_NOTICE, reward.notes);
    if (aims & AIM_FIRST) CommPostCodedText(CHAT_NOTICE, TextEncode(TEXT_FIRST));
    if (aims & AIM_SECOND) CommPostCodedText(CHAT_NOTICE, TextEncode(TEXT_SECOND));
    if (!reward.count) return Remove(CHILD_REWARDS);
    if (reward.lines->medal == REWARD_NO_MEDAL) {
        const CodedChar * const text = TextOf(*reward.lines);
        ShowPanel(CHILD_REWARDS, text);
        if (isLogged) CommPostCodedText(CHAT_NOTICE, text);
        return;
    }
    const CodedChar * all = TextEncode(TEXT_HEADING);
    for (u32 i = 0; i < reward.count; ++i) {
        const RewardLine & line = reward.lines[i];
        const auto & [a, b, c] = line.amounts;
        const CodedChar * const medal = TextEncode(ConstMissionGetMedalText(line.medal));
        all = TextAppend(all, TEXT_LINE_BREAK);
        all = TextAppend(all, TEXT_LINE,
                         {{TEXT_NUM1, a}, {TEXT_NUM2, b}, {TEXT_NUM3, c}, {TEXT_CODED1, medal}});
        if (isLogged)
            CommPostCodedText(
                CHAT_NOTICE,
                TextEncode(TEXT_LOGGED,
                           {{TEXT_NUM1, a},
                            {TEXT_NUM2, b},
                            {TEXT_NUM3, c},
                            {TEXT_CODED1, medal},
                            {TEXT_CODED2, TextEncode(ConstMissionGet(MissionCliGetMapId()).nameText)}}));
    }
    ShowPanel(CHILD_REWARDS, all);
}

// --- its parts

void CQuestDone::ShowTrophy(const Trophy & trophy) {
    constexpr Coord3f EYE = {0, 716, -100};
    Remove(CHILD_TROPHY);
    const FrameId model = FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, CHILD_TROPHY, Ctl3dModelProc);
    FrameIgnoreMouse(model);
    Ctl3dModelSetModel(model, FilePath(trophy.file));
    const f32 seconds = Ctl3dModelGetAnimationSeconds(model, trophy.sequence);
    if (!(seconds > 0)) return Remove(CHILD_TROPHY);  // it is not there
    Ctl3dModelSetEye(model, EYE);
    Ctl3dModelSetLight(model, {.direction = {1, -1, 1}, .ambientIntensity = 0.5f});
    Ctl3dModelPlay(model, trophy.sequence, MODEL_PLAY_ONCE);
    FrameSetTimer(Id(), CHILD_TROPHY, seconds);
}

void CQuestDone::ShowPanel(u32 code, const CodedChar * text) {
    constexpr f32 STAYS = 7, COMES = 1;
    Remove(code);
    if (!text) return;
    const FrameId panel = FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT, code, CtlTextMlProc, text);
    FrameSubclass(panel, UiCtlTipProc);
    FrameIgnoreMouse(panel);
    FrameFadeOpacity(panel, 0, 1, COMES, FRAME_FADE_FROM_SOURCE);
    FrameSetTimer(Id(), code, STAYS);
}

void CQuestDone::OnTimer(const FrameMsgTimer & timer) {
    constexpr f32 GOES = 1;
    if (timer.code == CHILD_TROPHY) return Remove(CHILD_TROPHY);
    if (timer.code != TIMER_CHECK) {
        if (Child(timer.code)) FrameFadeOpacity(Child(timer.code), 1, 0, GOES, FRAME_FADE_DESTROY);
        return;
    }
    if (!Child(CHILD_NOTES) && !Child(CHILD_REWARDS) && !Child(CHILD_TROPHY)) return FrameDestroy(Id());
    FrameSetTimer(Id(), TIMER_CHECK, 1);
}

void CQuestDone::OnSize(const FrameMsgSize & msg) {
    constexpr f32 BELOW_UPPER_BAR = 70, ABOVE_LOWER_BAR = 60, WIDTH = 0.6f;
    const Rect2f bars = CinematicBarMargins();
    const auto place = [&](u32 code, bool isUpper) {
        if (!Child(code)) return;
        const Coord2f size = FrameCalcSize(Child(code), {msg.size.x * WIDTH, 0});
        FrameSetRect(Child(code),
                     {(msg.size.x - size.x) / 2,
                      isUpper ? msg.size.y - bars.y1 - BELOW_UPPER_BAR - size.y : bars.y0 + ABOVE_LOWER_BAR},
                     size);
    };
    place(CHILD_NOTES, true);
    place(CHILD_REWARDS, false);
}
