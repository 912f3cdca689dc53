#include "qv/ui/shared/uinamecreator.h"
#include "engine/controls/ctlimagelist.h"
#include "engine/controls/ctltext.h"
#include "engine/controls/view/ctltextml.h"
#include "qv/net/cli/gc.h"
#include "qv/ui/controls/edit/uictledit.h"
#include "qv/ui/controls/uictllayoutpanel.h"
#include "qv/ui/controls/uictllist.h"
#include "qv/ui/uiart.h"
#include <algorithm>

// --- the rules ----------------------------------------------------------------------------------------

namespace {

struct Rule {
    u32 ruleFlags;              // GmNameRule
    u32 brokenTextId;           // the next text id is for a name that fulfils the rule
    u32 modeTexts[NAME_MODES];  // replace brokenTextId; 0: none
};

enum LengthRule : u32 {  // rows of RULES whose texts contain a number
    RULE_MAX_LENGTH,
    RULE_MIN_LENGTH,
};

constexpr u32 TEXT_KOREAN_NAME = 1201, TEXT_KOREAN_TAG = 1203;
constexpr Rule RULES[] = {
    {NAME_RULE_TOO_LONG, 1179, {}},
    {NAME_RULE_TOO_SHORT, 1181, {}},
    {NAME_RULE_NO_SCRIPT, 1191, {18430, 1185, 0, 1187, 1189}},
    {NAME_RULE_SINGLE_WORD, 1191, {}},
    {NAME_RULE_BLANK, 1205, {}},
    {NAME_RULE_BAD_CHARACTER | NAME_RULE_DIGIT, 1205, {1193, 1195, 1197, 1199, TEXT_KOREAN_NAME}},
};

}  // namespace

static const CodedChar * EncodeRuleText(u32 rule, GmNameKind kind, u32 mode, bool isFulfilled) {
    u32 brokenTextId = RULES[rule].modeTexts[mode] ? RULES[rule].modeTexts[mode] : RULES[rule].brokenTextId;
    if (kind == NAME_KIND_TAG && brokenTextId == TEXT_KOREAN_NAME) brokenTextId = TEXT_KOREAN_TAG;
    u32 lengthLimits[2];
    GmNameGetLengthLimits(kind, mode, &lengthLimits[RULE_MIN_LENGTH], &lengthLimits[RULE_MAX_LENGTH]);
    const TextId text{brokenTextId + isFulfilled};  // the next text is for a fulfilled rule
    // The first two rules are the length limits.
    return rule <= RULE_MIN_LENGTH ? TextEncode(text, {{TEXT_NUM1, lengthLimits[rule]}}) : TextEncode(text);
}

// --- a rule with its icon -----------------------------------------------------------------------------

namespace {

UiArtList s_icons(SKIN_MARK);

class CRuleLine final : public UiCtlLayoutPanel {
public:
    enum Part : u32 {
        PART_ICON,
        PART_TEXT,
    };
    static void OnClassInit() { s_icons.Open(); }
    static void OnClassShutdown() { s_icons.Close(); }

private:
    void OnCreate(FrameParam) override {
        constexpr f32 ICON_SIZE = 20, GAP = 4;
        FrameCreate(Id(), FRAME_STYLE_SIZED, PART_ICON, CtlImageListProc);
        FrameCreate(Id(), FRAME_STYLE_SIZED | CTLTEXT_STYLE_MIDDLE, PART_TEXT, CtlTextProc);
        m_layout.BeginRow(CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_TOP);
        m_layout.AddFrame(PART_ICON, CTLLAYOUT_LEFT, CTLLAYOUT_MIDDLE).SetExactSize({ICON_SIZE, ICON_SIZE});
        m_layout.AddSpace(GAP);
        m_layout.AddFrame(PART_TEXT, CTLLAYOUT_LEFT, CTLLAYOUT_MIDDLE);
        m_layout.End();
    }
};

// --- name creator

class CNameCreator final : public UiCtlLayoutPanel {
public:
    void GetText(char16_t * text, u32 chars) const { CtlEditGetText(Child(PART_EDIT), text, chars); }
    u32 GetLength() const { return CtlEditGetTextLength(Child(PART_EDIT)); }
    bool IsNameValid() const { return m_isValid; }

private:
    enum Part : u32 {
        PART_MODES,
        PART_EDIT,
        PART_DESCRIPTION,
        PART_MODES_LABEL,
        PART_STATUS,
        PART_RULES,
    };

    void OnCreate(FrameParam param) override;
    void OnEnable(const FrameMsgEnable & msg) override;
    void OnFocus(const FrameMsgFocus & msg) {
        if (msg.hasFocus) FrameSetFocus(Child(PART_EDIT));
    }
    void OnEscape() { FrameSetFocus(FRAME_NONE); }  // so that the next Escape closes the window
    void OnModeChosen() {
        ShowModeDetails();
        OnNameChanged();
    }
    void OnNameChanged() {
        CheckNameAndShowResult();
        Notify(NameChecked{});
    }

    void CreateParts();
    void BuildLayout();
    void FillModeList();
    u32 GetMode() const;
    void ShowModeDetails();  // shows the mode's description and rules
    void CheckNameAndShowResult();
    void ShowStatus(u32 brokenRuleFlags, u32 remainingChars);

    GmNameKind m_kind = NAME_KIND_CHARACTER;
    bool m_isValid = false;
};

}  // namespace

void CNameCreator::OnCreate(FrameParam param) {
    if (!VERIFY(param.Is<GmNameKind>())) return;
    m_kind = *param.As<GmNameKind>();
    if (!VERIFY(m_kind < NAME_KINDS)) m_kind = NAME_KIND_CHARACTER;
    CreateParts();
    BuildLayout();
    FillModeList();
    ShowModeDetails();
    CheckNameAndShowResult();
    HandleChild<ListSelected>(PART_MODES, &CNameCreator::OnModeChosen);
    HandleChild<EditChanged>(PART_EDIT, &CNameCreator::OnNameChanged);
    HandleChild<EditEscape>(PART_EDIT, &CNameCreator::OnEscape);
    Handle<FrameMsgFocus>(&CNameCreator::OnFocus);
}

void CNameCreator::OnEnable(const FrameMsgEnable & msg) {
    for (const FrameId part : FrameGetChildren(Id())) FrameEnable(part, msg.isEnabled);
}

void CNameCreator::CreateParts() {
    constexpr TextId TEXT_MODES_LABEL{1165};
    constexpr u32 NAME_STYLES =
        CTL_EDIT_STYLE_ALPHA | CTL_EDIT_STYLE_NUMERIC | CTL_EDIT_STYLE_MULTIWORD | CTL_EDIT_STYLE_ENABLE_IME;
    constexpr u32 CASE_STYLES = CTL_EDIT_STYLE_LOWER_CASE | CTL_EDIT_STYLE_UPPER_CASE;
    const UiChild children[] = {
        {PART_MODES, nullptr, UiCtlDropListProc, TEXT_EMPTY, FRAME_STYLE_SIZED},
        {PART_EDIT, u"EdtNewName", UiCtlEditProc, TEXT_EMPTY,
         FRAME_STYLE_SIZED | NAME_STYLES | (m_kind == NAME_KIND_TAG ? 0 : CASE_STYLES)},
        {PART_DESCRIPTION, nullptr, CtlTextProc, TEXT_EMPTY, FRAME_STYLE_SIZED},
        {PART_MODES_LABEL, nullptr, CtlTextProc, TEXT_MODES_LABEL, FRAME_STYLE_SIZED},
        {PART_STATUS, nullptr, CtlTextMlProc, TEXT_EMPTY, FRAME_STYLE_SIZED},
    };
    CreateChildren(children);
    for (u32 i = 0; i < ArrayLength(RULES); ++i)
        FrameCreate(Id(), FRAME_STYLE_SIZED | FRAME_STYLE_HIDDEN, PART_RULES + i,
                    UiCtlInstanceProc<CRuleLine>);
}

void CNameCreator::BuildLayout() {
    constexpr f32 EDIT_WIDTH = 250;
    const f32 lineHeight = FrameGetFontHeight(Id());
    const auto addPart = [&](u32 part, f32 gapAbove) {
        return &m_layout.AddFrame(part, CTLLAYOUT_LEFT, CTLLAYOUT_TOP).SetMargins({.top = gapAbove});
    };
    m_layout.BeginColumn();
    addPart(PART_MODES_LABEL, 0);
    addPart(PART_MODES, 0);
    m_layout.AddFrame(PART_EDIT, CTLLAYOUT_LEFT, CTLLAYOUT_TOP)
        .SetExactSize({.x = EDIT_WIDTH})
        .SetMargins({.top = lineHeight / 4});
    addPart(PART_STATUS, lineHeight / 2);
    addPart(PART_DESCRIPTION, lineHeight);
    for (u32 i = 0; i < ArrayLength(RULES); ++i) addPart(PART_RULES + i, lineHeight / 2);
    m_layout.End();
}

// --- modes --------------------------------------------------------------------------------------------

void CNameCreator::FillModeList() {
    constexpr u32 TEXT_FIRST_MODE = 1166;
    u32 count = 0;
    const u8 * modes = GmNameGetModes(m_kind, GcGetAccountTerritory(), &count);
    for (u32 i = 0; i < count; ++i)
        CtlDropListAddItem(Child(PART_MODES), TextEncode(TextId{TEXT_FIRST_MODE + modes[i]}), modes[i]);
    CtlDropListSetSelection(Child(PART_MODES), 0);
    FrameShow(Child(PART_MODES), count > 1);
    FrameShow(Child(PART_MODES_LABEL), count > 1);
}

u32 CNameCreator::GetMode() const {
    const FrameId modes = Child(PART_MODES);
    const u32 selected = CtlDropListGetSelection(modes);
    return selected == CTLDROPLIST_NONE ? u32{NAME_MODE_LATIN}
                                        : static_cast<u32>(CtlDropListGetItemData(modes, selected));
}

void CNameCreator::ShowModeDetails() {
    constexpr u32 TEXT_DESCRIPTIONS = 1174;  // text id of mode n: this + n; mode 0 has none
    const u32 mode = GetMode(), ruleFlags = GmNameGetRuleFlags(m_kind, mode);
    const bool hasDescription = mode && m_kind != NAME_KIND_TAG;
    FrameShow(Child(PART_DESCRIPTION), hasDescription);
    if (hasDescription)
        CtlTextSetCodedText(Child(PART_DESCRIPTION), TextEncode(TextId{TEXT_DESCRIPTIONS + mode}));
    for (u32 i = 0; i < ArrayLength(RULES); ++i)
        FrameShow(Child(PART_RULES + i), (RULES[i].ruleFlags & ruleFlags) != 0);
}

// --- checking the name --------------------------------------------------------------------------------

void CNameCreator::ShowStatus(u32 brokenRuleFlags, u32 remainingChars) {
    constexpr TextId TEXT_REMAINING{1171}, TEXT_FULL{1172}, TEXT_TOO_LONG{1173};
    CtlTextMlSetCodedText(Child(PART_STATUS), brokenRuleFlags & NAME_RULE_TOO_LONG ? TextEncode(TEXT_TOO_LONG)
                                              : remainingChars
                                                  ? TextEncode(TEXT_REMAINING, {{TEXT_NUM1, remainingChars}})
                                                  : TextEncode(TEXT_FULL));
}

void CNameCreator::CheckNameAndShowResult() {
    constexpr u32 MAX_CHARS = 33;
    char16_t name[MAX_CHARS], checkedName[MAX_CHARS] = {};  // checkedName: '#' for each invalid character
    u32 highlights[MAX_CHARS], remainingChars = 0;
    const u32 mode = GetMode();
    CtlEditGetText(Child(PART_EDIT), name, MAX_CHARS);
    const u32 brokenRuleFlags = GmNameCheck(m_kind, mode, name, checkedName, MAX_CHARS, &remainingChars);
    const u32 length = std::min(CtlEditGetTextLength(Child(PART_EDIT)), MAX_CHARS);
    bool isTooLong = false;
    for (u32 i = 0; i < length; ++i) {
        isTooLong |= !checkedName[i];
        highlights[i] = isTooLong || checkedName[i] == '#';
    }
    CtlEditSetHighlights(Child(PART_EDIT), length, highlights);
    ShowStatus(brokenRuleFlags, remainingChars);
    m_isValid = !brokenRuleFlags;
    for (u32 i = 0; i < ArrayLength(RULES); ++i) {
        const FrameId line = Child(PART_RULES + i);
        const bool isFulfilled = !(RULES[i].ruleFlags & brokenRuleFlags);
        CtlImageListSetImage(FrameGetChild(line, CRuleLine::PART_ICON), s_icons.Get(),
                             isFulfilled ? SKIN_MARK_TICK : SKIN_MARK_CROSS);
        CtlTextSetCodedText(FrameGetChild(line, CRuleLine::PART_TEXT),
                            EncodeRuleText(i, m_kind, mode, isFulfilled));
    }
}

void UiNameCreatorProc(const FrameMsg & msg) { UiCtlInstanceProc<CNameCreator>(msg); }

void UiNameCreatorGetText(FrameId creator, char16_t * text, u32 chars) {
    if (VERIFY(text)) CtlCall(creator, &CNameCreator::GetText, text, chars);
}
u32 UiNameCreatorGetTextLength(FrameId creator) { return CtlCall(creator, &CNameCreator::GetLength); }
bool UiNameCreatorIsValid(FrameId creator) { return CtlCall(creator, &CNameCreator::IsNameValid); }
