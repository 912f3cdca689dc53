// What the log tells about what is chosen: a quest's tasks, where it leads and why; or the mission's objectives.
#include "engine/controls/list/ctlframelist.h"
#include "engine/controls/view/ctltextml.h"
#include "engine/gr/fnt/grfont.h"
#include "qv/char/chcliquest.h"
#include "qv/const/constmission.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictltext.h"
#include "qv/ui/game/controls/gmplace.h"
#include "qv/ui/game/quest/questlog.h"
#include <algorithm>
#include <string>
#include <string_view>

namespace {

// --- A task

constexpr u32 TASK_WITHOUT_BULLET = FRAME_STYLE_EX;

struct Task {
    const CodedChar * text;
    bool isDone;
};

class CTask final : public GmDockPanel {
public:
    void SetText(const CodedChar * text) { CtlTextMlSetCodedText(Child(CHILD_TEXT), text); }
    void ShowDone(bool isDone) {
        CtlTextMlSetColor(Child(CHILD_TEXT), isDone ? UI_GREY : UI_OFF_WHITE);
        CtlTextMlSetTextFlags(Child(CHILD_TEXT), isDone ? GR_FONT_STRIKE : 0);
        if (Child(CHILD_BULLET)) UiCtlBulletSetDone(Child(CHILD_BULLET), isDone);
    }

private:
    enum : u32 {
        CHILD_BULLET,
        CHILD_TEXT,
    };

    void OnCreate(FrameParam param) override {
        if (!VERIFY(param.Is<Task>())) return;
        const Task & task = *param.As<Task>();
        FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_TEXT, CtlTextMlProc, task.text);
        if (!FrameTestStyles(Id(), TASK_WITHOUT_BULLET))
            FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_BULLET, UiCtlBulletProc);
        ShowDone(task.isDone);
    }

    void OnInsets(FrameMsgInsets & msg) override { msg.insets = {0, 1, 0, 1}; }
    void Place(GmDockLayout & place) override {
        if (Child(CHILD_BULLET)) place.Add(Child(CHILD_BULLET), GM_DOCK_LEFT_TOP);
        place.Add(Child(CHILD_TEXT), GM_DOCK_TOP_ROW);
    }
};

// --- A quest

class CQuestPage final : public GmDockPanel {
    enum : u32 {
        CHILD_TASKS,
        CHILD_DESCRIPTION,
        CHILD_PLACE,
    };

    void OnCreate(FrameParam param) override;
    bool Fill();
    void OnDetail(const QuestDetailChanged & changed) {
        if (changed.quest == m_quest) Fill();
    }
    void OnText(const FrameMsgDecodedText & msg) override { ShowTasks(msg.text); }
    void ShowTasks(std::u16string_view text);
    void OnLanguage(const FrameMsgLanguage &) override { DecodeTasks(); }
    void DecodeTasks() {
        QuestDetail detail;
        if (CharCliQuestGetDetail(m_quest, &detail) && detail.objectives)
            FrameDecodeText(Id(), detail.objectives);
    }
    void Place(GmDockLayout & place) override;

    u32 m_quest = QUESTS;
};

void CQuestPage::OnCreate(FrameParam param) {
    if (!VERIFY(param.Is<u32>())) return;
    m_quest = *param.As<u32>();
    FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_TASKS, CtlFrameListProc);
    CtlTextSetColor(FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_PLACE, CtlTextProc), UI_CREAM);
    FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_DESCRIPTION, CtlTextMlProc);
    FrameSubscribe<FrameMsgLanguage>(Id());
    Listen<QuestDetailChanged>(&CQuestPage::OnDetail);
    if (!Fill()) CharCliQuestRequestDetail(m_quest);
}

// Who gave it, and where that is; either may be unknown.
const CodedChar * PlaceOf(const QuestDetail & detail) {
    constexpr TextId TEXT_BOTH{1127}, TEXT_ONE{1126};  // %str1%, %str2%
    const CodedChar * map =
        detail.map < MISSIONS ? TextEncode(ConstMissionGet(detail.map).nameText) : nullptr;
    if (map && detail.location)
        return TextEncode(TEXT_BOTH, {{TEXT_CODED1, detail.location}, {TEXT_CODED2, map}});
    const CodedChar * one = map ? map : detail.location;
    return one ? TextEncode(TEXT_ONE, {{TEXT_CODED1, one}}) : nullptr;
}

bool CQuestPage::Fill() {
    QuestDetail detail;
    if (!CharCliQuestGetDetail(m_quest, &detail)) return false;
    const CodedChar * place = PlaceOf(detail);
    FrameShow(Child(CHILD_PLACE), place != nullptr);
    CtlTextSetCodedText(Child(CHILD_PLACE), place);
    CtlTextMlSetCodedText(Child(CHILD_DESCRIPTION), detail.description);
    if (detail.objectives)
        DecodeTasks();
    else
        CtlFrameListClear(Child(CHILD_TASKS));
    return true;
}

// "{s}Find the well.{sc}Ask the ferryman." are two, the second one done.
void CQuestPage::ShowTasks(std::u16string_view text) {
    const auto takes = [&](std::u16string_view mark) {
        const bool isThere = text.size() >= mark.size() &&
                             std::equal(mark.begin(), mark.end(), text.begin(), [](char16_t a, char16_t b) {
                                 return a == (b >= u'A' && b <= u'Z' ? b + (u'a' - u'A') : b);
                             });
        if (isThere) text.remove_prefix(mark.size());
        return isThere;
    };
    CtlFrameListClear(Child(CHILD_TASKS));
    while (!text.empty()) {
        const bool isDone = takes(u"{sc}");
        if (!isDone) takes(u"{s}");
        if (text.empty()) break;
        const std::u16string each(text.substr(0, text.find(u'{', 1)));
        const Task task = {TextEncode(TEXT_PLAIN, {{TEXT_STR1, each.c_str()}}), isDone};
        CtlFrameListAddItem(Child(CHILD_TASKS), 0, 0, UiCtlInstanceProc<CTask>, &task);
        text.remove_prefix(each.size());
    }
}

void CQuestPage::Place(GmDockLayout & place) {
    const f32 line = FrameGetFontHeight(Id());
    place.Add(Child(CHILD_TASKS), GM_DOCK_TOP_ROW);
    place.AddSpace(line, FRAME_MARGIN_TOP);
    if (FrameIsShown(Child(CHILD_PLACE))) {
        place.Add(Child(CHILD_PLACE), GM_DOCK_TOP_ROW);
        place.AddSpace(line, FRAME_MARGIN_TOP);
    }
    place.Add(Child(CHILD_DESCRIPTION), GM_DOCK_TOP_ROW);
}

// --- The mission's objectives: a list of tasks, by their numbers

void AddObjective(FrameId list, u32 objective) {
    Objective known;
    if (!CharCliObjectiveGet(objective, &known)) return;
    const Task task = {known.text, (known.flags & OBJECTIVE_IS_DONE) != 0};
    CtlFrameListAddItem(list, known.flags & OBJECTIVE_HAS_BULLET ? 0 : TASK_WITHOUT_BULLET, objective,
                        UiCtlInstanceProc<CTask>, &task);
}

class CObjectivesPage final : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = CtlFrameListProc; }

private:
    void OnCreate(FrameParam) override {
        u32 cursor = 0;
        for (i32 objective; (objective = CharCliObjectiveEnum(&cursor)) >= 0;)
            AddObjective(Id(), static_cast<u32>(objective));
        Listen<ObjectiveAdded>(&CObjectivesPage::OnAdded);
        Listen<ObjectiveDone>(&CObjectivesPage::OnDone);
        Listen<ObjectiveChanged>(&CObjectivesPage::OnChanged);
    }
    void OnAdded(const ObjectiveAdded & added) { AddObjective(Id(), added.objective); }
    void OnDone(const ObjectiveDone & done) {
        if (const FrameId task = CtlFrameListGetItemFrameId(Id(), done.objective))
            CtlCall(task, &CTask::ShowDone, true);
    }
    void OnChanged(const ObjectiveChanged & changed) {
        Objective known;
        const FrameId task = CtlFrameListGetItemFrameId(Id(), changed.objective);
        if (task && CharCliObjectiveGet(changed.objective, &known))
            CtlCall(task, &CTask::SetText, known.text);
    }
};

}  // namespace

void QuestPageProc(const FrameMsg & msg) { UiCtlInstanceProc<CQuestPage>(msg); }
void QuestObjectivesPageProc(const FrameMsg & msg) { UiCtlInstanceProc<CObjectivesPage>(msg); }
