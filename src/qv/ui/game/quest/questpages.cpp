// The pages of the quest log: a quest's objectives, location and description, or the mission's objectives.
#include "engine/controls/list/ctlframelist.h"
#include "engine/controls/view/ctltextml.h"
#include "engine/gr/fnt/grfont.h"
#include "qv/char/chcliquest.h"
#include "qv/const/constmission.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictltext.h"
#include "qv/ui/game/controls/gmdocklayout.h"
#include "qv/ui/game/quest/questlog.h"
#include <algorithm>
#include <string>
#include <string_view>

namespace {

// --- objective

constexpr u32 OBJECTIVE_NO_BULLET = FRAME_STYLE_EX;

// Read while the row is being created; the row does not keep a pointer to it.
struct ObjectiveParams {
    const CodedChar * text;
    bool isDone;
};

// Shared by both pages. The quest page throws its rows away and builds new ones, while the mission
// page changes a row in place through SetText and SetDone.
class CObjectiveRow final : public GmDockPanel {
public:
    void SetText(const CodedChar * text) { CtlTextMlSetCodedText(Child(CHILD_TEXT), text); }
    // Works in both directions: false brings back the normal colour and removes the
    // strike-through.
    void SetDone(bool isDone) {
        CtlTextMlSetColor(Child(CHILD_TEXT), isDone ? UI_GREY : UI_OFF_WHITE);
        CtlTextMlSetTextFlags(Child(CHILD_TEXT), isDone ? GR_FONT_STRIKE : 0);
        // Rows created with OBJECTIVE_NO_BULLET have no such child.
        if (Child(CHILD_BULLET)) UiCtlBulletSetDone(Child(CHILD_BULLET), isDone);
    }

private:
    enum : u32 {
        CHILD_BULLET,
        CHILD_TEXT,
    };

    void OnCreate(FrameParam param) override {
        if (!VERIFY(param.Is<ObjectiveParams>())) return;
        const ObjectiveParams & params = *param.As<ObjectiveParams>();
        FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_TEXT, CtlTextMlProc, params.text);
        if (!FrameTestStyles(Id(), OBJECTIVE_NO_BULLET))
            FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_BULLET, UiCtlBulletProc);
        // Comes after both children exist, so that the bullet gets the state as well.
        SetDone(params.isDone);
    }

    void OnInsets(FrameMsgInsets & msg) override { msg.insets = {0, 1, 0, 1}; }
    void OnLayout(GmDockLayout & layout) override {
        if (Child(CHILD_BULLET)) layout.Add(Child(CHILD_BULLET), GM_DOCK_LEFT_TOP);
        layout.Add(Child(CHILD_TEXT), GM_DOCK_TOP_ROW);
    }
};

// --- quest

class CQuestPage final : public GmDockPanel {
    enum : u32 {
        CHILD_OBJECTIVES,
        CHILD_DESCRIPTION,
        CHILD_LOCATION,
    };

    void OnCreate(FrameParam param) override;
    bool RefreshIfLoaded();
    void OnDetailChanged(const QuestDetailChanged & changed) {
        if (changed.quest == m_quest) RefreshIfLoaded();
    }
    // Receives the text that DecodeObjectives asked for. The rows are built here because the tags
    // can be split once the text is decoded.
    void OnDecodedText(const FrameMsgDecodedText & msg) override { ShowObjectives(msg.text); }
    void ShowObjectives(std::u16string_view text);
    // The objective rows hold pieces of text in the old language, so the whole text has to be
    // decoded and split again.
    void OnLanguage(const FrameMsgLanguage &) override { DecodeObjectives(); }
    void DecodeObjectives() {
        QuestDetail detail;
        if (CharCliQuestGetDetail(m_quest, &detail) && detail.objectives)
            FrameDecodeText(Id(), detail.objectives);
    }
    void OnLayout(GmDockLayout & layout) override;

    u32 m_quest = QUESTS;
};

void CQuestPage::OnCreate(FrameParam param) {
    if (!VERIFY(param.Is<u32>())) return;
    // Copied because the pointer leads to a local variable of CQuestLog::ShowDetails.
    m_quest = *param.As<u32>();
    FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_OBJECTIVES, CtlFrameListProc);
    CtlTextSetColor(FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_LOCATION, CtlTextProc), UI_CREAM);
    FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_DESCRIPTION, CtlTextMlProc);
    FrameSubscribe<FrameMsgLanguage>(Id());
    Listen<QuestDetailChanged>(&CQuestPage::OnDetailChanged);
    // The listener is registered before the request, so the answer cannot be missed. Until it
    // arrives the page has no text, and then OnDetailChanged fills it.
    if (!RefreshIfLoaded()) CharCliQuestRequestDetail(m_quest);
}

// Returns the quest giver's location and map; either may be unknown.
const CodedChar * FormatLocation(const QuestDetail & detail) {
    constexpr TextId TEXT_LOCATION_AND_MAP{1127}, TEXT_LOCATION{1126};  // %str1%, %str2%
    // The map number is compared with MAP_COUNT before it is used to look up the name; a number
    // out of range means an unknown map.
    const CodedChar * map =
        detail.giverMap < MAP_COUNT ? TextEncode(ConstMissionGet(detail.giverMap).nameText) : nullptr;
    if (map && detail.giverLocation)
        return TextEncode(TEXT_LOCATION_AND_MAP, {{TEXT_CODED1, detail.giverLocation}, {TEXT_CODED2, map}});
    // At most one of the two is known here. With neither, the result is null and the page hides
    // the line.
    const CodedChar * knownText = map ? map : detail.giverLocation;
    return knownText ? TextEncode(TEXT_LOCATION, {{TEXT_CODED1, knownText}}) : nullptr;
}

// Returns false and leaves the page as it is if the details have not been loaded.
bool CQuestPage::RefreshIfLoaded() {
    QuestDetail detail;
    if (!CharCliQuestGetDetail(m_quest, &detail)) return false;
    const CodedChar * location = FormatLocation(detail);
    FrameShow(Child(CHILD_LOCATION), location != nullptr);
    CtlTextSetCodedText(Child(CHILD_LOCATION), location);
    CtlTextMlSetCodedText(Child(CHILD_DESCRIPTION), detail.description);
    // Old rows stay until the new text is decoded, and ShowObjectives then replaces them. Without
    // objectives no decoded text will come, so they are cleared here.
    if (detail.objectives)
        DecodeObjectives();
    else
        CtlFrameListClear(Child(CHILD_OBJECTIVES));
    return true;
}

// Objectives are marked with {s}, completed ones with {sc}: "{s}Find the well.{sc}Ask the ferryman."
void CQuestPage::ShowObjectives(std::u16string_view text) {
    // Removes the prefix from the front of text if it is there, and tells whether it was.
    const auto skipPrefix = [&](std::u16string_view prefix) {  // The tags can have capitals.
        const bool hasPrefix =
            text.size() >= prefix.size() &&
            std::equal(prefix.begin(), prefix.end(), text.begin(), [](char16_t a, char16_t b) {
                // Just the text's letters are lowered, so a prefix must be passed in lower case.
                // "{SC}" then matches "{sc}".
                return a == (b >= u'A' && b <= u'Z' ? b + (u'a' - u'A') : b);
            });
        if (hasPrefix) text.remove_prefix(prefix.size());
        return hasPrefix;
    };
    constexpr u32 ANY_CODE = 0;  // the rows are never looked up
    // Each objective begins with a tag: {sc} if it is done, else {s}.
    CtlFrameListClear(Child(CHILD_OBJECTIVES));
    while (!text.empty()) {
        // In the example above, the first pass finds no {sc}, removes {s} and takes "Find the
        // well." as an open objective. The second pass removes {sc} and takes "Ask the ferryman."
        // as a completed one.
        const bool isDone = skipPrefix(u"{sc}");
        if (!isDone) skipPrefix(u"{s}");
        // A tag at the very end has no objective behind it and gets no row.
        if (text.empty()) break;
        // The search starts at 1 so that each pass takes at least one character. With an unknown
        // tag in front, as in "{b}Find", a search from 0 would give an empty piece and the loop
        // would not end.
        const std::u16string objectiveText(text.substr(0, text.find(u'{', 1)));
        // The row expects coded text, so the decoded piece is wrapped again. It is copied to a
        // string first because a view has no terminator.
        const ObjectiveParams params = {TextEncode(TEXT_PLAIN, {{TEXT_STR1, objectiveText.c_str()}}), isDone};
        CtlFrameListAddItem(Child(CHILD_OBJECTIVES), FRAME_STYLE_NONE, ANY_CODE,
                            UiCtlInstanceProc<CObjectiveRow>, &params);
        text.remove_prefix(objectiveText.size());
    }
}

void CQuestPage::OnLayout(GmDockLayout & layout) {
    const f32 lineHeight = FrameGetFontHeight(Id());
    layout.Add(Child(CHILD_OBJECTIVES), GM_DOCK_TOP_ROW);
    layout.AddSpace(lineHeight, FRAME_MARGIN_TOP);
    // A hidden location gets neither a row nor the blank line after it.
    if (FrameIsShown(Child(CHILD_LOCATION))) {
        layout.Add(Child(CHILD_LOCATION), GM_DOCK_TOP_ROW);
        layout.AddSpace(lineHeight, FRAME_MARGIN_TOP);
    }
    layout.Add(Child(CHILD_DESCRIPTION), GM_DOCK_TOP_ROW);
}

// --- mission objectives: a list whose item codes are the objectives' ids

void AddObjective(FrameId list, u32 objective) {
    Objective objectiveData;
    // An objective that cannot be looked up gets no row.
    if (!CharCliObjectiveGet(objective, &objectiveData)) return;
    const ObjectiveParams params = {objectiveData.text, (objectiveData.flags & OBJECTIVE_IS_DONE) != 0};
    // The objective's ID is the item code, by which the handlers of the page find the row again.
    CtlFrameListAddItem(list, objectiveData.flags & OBJECTIVE_HAS_BULLET ? 0 : OBJECTIVE_NO_BULLET, objective,
                        UiCtlInstanceProc<CObjectiveRow>, &params);
}

class CObjectivesPage final : public UiCtlInstance {
public:
    // The page is itself a frame list, which is why its own ID is passed wherever a list is
    // expected.
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = CtlFrameListProc; }

private:
    void OnCreate(FrameParam) override {
        u32 cursor = 0;
        // IDs start at 0, so a negative number ends the loop.
        for (i32 objective; (objective = CharCliObjectiveEnum(&cursor)) >= 0;)
            AddObjective(Id(), static_cast<u32>(objective));
        Listen<ObjectiveAdded>(&CObjectivesPage::OnObjectiveAdded);
        Listen<ObjectiveDone>(&CObjectivesPage::OnObjectiveDone);
        Listen<ObjectiveChanged>(&CObjectivesPage::OnObjectiveChanged);
    }
    void OnObjectiveAdded(const ObjectiveAdded & added) { AddObjective(Id(), added.objective); }
    void OnObjectiveDone(const ObjectiveDone & done) {
        // An objective without a row is ignored.
        if (const FrameId row = CtlFrameListGetItemFrameId(Id(), done.objective))
            CtlCall(row, &CObjectiveRow::SetDone, true);
    }
    void OnObjectiveChanged(const ObjectiveChanged & changed) {
        Objective objectiveData;
        const FrameId row = CtlFrameListGetItemFrameId(Id(), changed.objective);
        // Replaces the text alone; whether the objective is done is left to OnObjectiveDone.
        if (row && CharCliObjectiveGet(changed.objective, &objectiveData))
            CtlCall(row, &CObjectiveRow::SetText, objectiveData.text);
    }
};

}  // namespace

void QuestPageProc(const FrameMsg & msg) { UiCtlInstanceProc<CQuestPage>(msg); }
void QuestObjectivesPageProc(const FrameMsg & msg) { UiCtlInstanceProc<CObjectivesPage>(msg); }
