#include "qv/ui/shared/uinamecreator.h"
#include "engine/controls/ctlimagelist.h"
#include "engine/controls/ctltext.h"
#include "engine/controls/view/ctltextml.h"
#include "qv/net/cli/gc.h"
#include "qv/ui/controls/edit/uictledit.h"
#include "qv/ui/controls/uictllaidout.h"
#include "qv/ui/controls/uictllist.h"
#include "qv/ui/uiart.h"
#include <algorithm>

// --- the rules ------------------------------------------------------------------------------------------

namespace {

struct Rule {
    u32 broken;             // GmNameRule, any of them
    u32 text;               // behind it the one for a name that keeps the rule
    u32 texts[NAME_MODES];  // in its place, where the mode has its own
};

enum Limit : u32 {  // rules that name a number
    LIMIT_MOST,
    LIMIT_LEAST,
};

constexpr u32 TEXT_TAG_IN_KOREAN = 1203;
constexpr Rule RULES[] = {
    {NAME_RULE_TOO_LONG, 1179, {}},
    {NAME_RULE_TOO_SHORT, 1181, {}},
    {NAME_RULE_NO_SCRIPT, 1191, {18430, 1185, 0, 1187, 1189}},
    {NAME_RULE_SINGLE_WORD, 1191, {}},
    {NAME_RULE_BLANK, 1205, {}},
    {NAME_RULE_BAD_CHARACTER | NAME_RULE_DIGIT, 1205, {1193, 1195, 1197, 1199, 1201}},
};

}  // namespace

static const CodedChar * RuleText(u32 rule, GmNameKind kind, u32 mode, bool isKept) {
    u32 id = RULES[rule].texts[mode] ? RULES[rule].texts[mode] : RULES[rule].text;
    if (kind == NAME_KIND_TAG && RULES[rule].texts[mode] == 1201) id = TEXT_TAG_IN_KOREAN;
    u32 limits[2];
    GmNameGetLengthLimits(kind, mode, &limits[LIMIT_LEAST], &limits[LIMIT_MOST]);
    const TextId text{id + isKept};
    return rule <= LIMIT_LEAST ? TextEncode(text, {{TEXT_NUM1, limits[rule]}}) : TextEncode(text);
}

// --- one line: a mark and the rule ------------------------------------------------------------------------

namespace {

UiArtList s_marks(SKIN_MARK);

class CRuleLine final : public UiCtlLayoutPanel {
public:
    enum Part : u32 {
        PART_MARK,
        PART_TEXT,
    };
    static void OnClassInit() { s_marks.Open(); }
    static void OnClassShutdown() { s_marks.Close(); }

private:
    void OnCreate(FrameParam) override {
        constexpr f32 MARK = 20, GAP = 4;
        FrameCreate(Id(), FRAME_STYLE_SIZED, PART_MARK, CtlImageListProc);
        FrameCreate(Id(), FRAME_STYLE_SIZED | CTLTEXT_STYLE_MIDDLE, PART_TEXT, CtlTextProc);
        m_layout.BeginRow(CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_TOP);
        m_layout.AddFrame(PART_MARK, CTLLAYOUT_LEFT, CTLLAYOUT_MIDDLE).SetExactSize({MARK, MARK});
        m_layout.AddSpace(GAP);
        m_layout.AddFrame(PART_TEXT, CTLLAYOUT_LEFT, CTLLAYOUT_MIDDLE);
        m_layout.End();
    }
};

// --- the whole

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
    void OnModeChosen() {
        ShowMode();
        OnChanged();
    }
    void OnChanged() {
        Check();
        Notify(NameChecked{});
    }

    void CreateParts();
    void BuildLayout();
    void FillModes();
    u32 Mode() const;
    void ShowMode();  // its description and its rules
    void Check();
    void ShowStatus(u32 broken, u32 left);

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
    FillModes();
    ShowMode();
    Check();
    When<ListSelected>(PART_MODES, &CNameCreator::OnModeChosen);
    When<EditChanged>(PART_EDIT, &CNameCreator::OnChanged);
    Handle<FrameMsgFocus>(&CNameCreator::OnFocus);
}

void CNameCreator::OnEnable(const FrameMsgEnable & msg) {
    for (const FrameId part : FrameGetChildren(Id())) FrameEnable(part, msg.isEnabled);
}

void CNameCreator::CreateParts() {
    constexpr TextId TEXT_WRITING{1165};
    constexpr u32 NAME =
        CTL_EDIT_STYLE_ALPHA | CTL_EDIT_STYLE_NUMERIC | CTL_EDIT_STYLE_MULTIWORD | CTL_EDIT_STYLE_ENABLE_IME;
    constexpr u32 CAPITALS = CTL_EDIT_STYLE_LOWER_CASE | CTL_EDIT_STYLE_UPPER_CASE;
    const UiChild children[] = {
        {PART_MODES, nullptr, UiCtlDropListProc, TEXT_EMPTY, FRAME_STYLE_SIZED},
        {PART_EDIT, u"EdtNewName", UiCtlEditProc, TEXT_EMPTY,
         FRAME_STYLE_SIZED | NAME | (m_kind == NAME_KIND_TAG ? 0 : CAPITALS)},
        {PART_DESCRIPTION, nullptr, CtlTextProc, TEXT_EMPTY, FRAME_STYLE_SIZED},
        {PART_MODES_LABEL, nullptr, CtlTextProc, TEXT_WRITING, FRAME_STYLE_SIZED},
        {PART_STATUS, nullptr, CtlTextMlProc, TEXT_EMPTY, FRAME_STYLE_SIZED},
    };
    CreateChildren(children);
    for (u32 i = 0; i < ArrayLength(RULES); ++i)
        FrameCreate(Id(), FRAME_STYLE_SIZED | FRAME_STYLE_HIDDEN, PART_RULES + i,
                    UiCtlInstanceProc<CRuleLine>);
}

void CNameCreator::BuildLayout() {
    constexpr f32 WIDTH = 250;
    const f32 line = FrameGetFontHeight(Id());
    const auto add = [&](u32 part, f32 gap) {
        return &m_layout.AddFrame(part, CTLLAYOUT_LEFT, CTLLAYOUT_TOP).SetMargins({0, 0, 0, gap});
    };
    m_layout.BeginColumn();
    add(PART_MODES_LABEL, 0);
    add(PART_MODES, 0);
    m_layout.AddFrame(PART_EDIT, CTLLAYOUT_LEFT, CTLLAYOUT_TOP)
        .SetExactSize({WIDTH, 0})
        .SetMargins({0, 0, 0, line / 4});
    add(PART_STATUS, line / 2);
    add(PART_DESCRIPTION, line);
    for (u32 i = 0; i < ArrayLength(RULES); ++i) add(PART_RULES + i, line / 2);
    m_layout.End();
}

// --- modes ----------------------------------------------------------------------------------------------

void CNameCreator::FillModes() {
    constexpr u32 TEXT_MODES = 1166;
    u32 count = 0;
    const u8 * modes = GmNameGetModes(m_kind, GcGetAccountTerritory(), &count);
    for (u32 i = 0; i < count; ++i)
        CtlDropListAddItem(Child(PART_MODES), TextEncode(TextId{TEXT_MODES + modes[i]}), modes[i]);
    CtlDropListSetSelection(Child(PART_MODES), 0);
    FrameShow(Child(PART_MODES), count > 1);
    FrameShow(Child(PART_MODES_LABEL), count > 1);
}

u32 CNameCreator::Mode() const {
    const FrameId modes = Child(PART_MODES);
    const u32 selected = CtlDropListGetSelection(modes);
    return selected == CTLDROPLIST_NONE ? u32{NAME_MODE_LATIN}
                                        : static_cast<u32>(CtlDropListGetItemData(modes, selected));
}

void CNameCreator::ShowMode() {
    constexpr u32 TEXT_DESCRIPTIONS = 1174;  // of the second mode and those behind it
    const u32 mode = Mode(), rules = GmNameGetRuleFlags(m_kind, mode);
    const bool isDescribed = mode && m_kind != NAME_KIND_TAG;
    FrameShow(Child(PART_DESCRIPTION), isDescribed);
    if (isDescribed)
        CtlTextSetCodedText(Child(PART_DESCRIPTION), TextEncode(TextId{TEXT_DESCRIPTIONS + mode}));
    for (u32 i = 0; i < ArrayLength(RULES); ++i)
        FrameShow(Child(PART_RULES + i), (RULES[i].broken & rules) != 0);
}

// --- the name -------------------------------------------------------------------------------------------

void CNameCreator::ShowStatus(u32 broken, u32 left) {
    constexpr TextId TEXT_LEFT{1171}, TEXT_FULL{1172}, TEXT_TOO_LONG{1173};
    CtlTextMlSetCodedText(Child(PART_STATUS), broken & NAME_RULE_TOO_LONG ? TextEncode(TEXT_TOO_LONG)
                                              : left ? TextEncode(TEXT_LEFT, {{TEXT_NUM1, left}})
                                                     : TextEncode(TEXT_FULL));
}

void CNameCreator::Check() {
    constexpr u32 CHARS = 33;
    char16_t name[CHARS], vetted[CHARS] = {};
    u32 marks[CHARS], left = 0;
    const u32 mode = Mode();
    CtlEditGetText(Child(PART_EDIT), name, CHARS);
    const u32 broken = GmNameCheck(m_kind, mode, name, vetted, CHARS, &left);
    const u32 length = std::min(CtlEditGetTextLength(Child(PART_EDIT)), CHARS);
    bool hasEnded = false;
    for (u32 i = 0; i < length; ++i) {
        hasEnded |= !vetted[i];
        marks[i] = hasEnded || vetted[i] == '#';
    }
    CtlEditSetHighlights(Child(PART_EDIT), length, marks);
    ShowStatus(broken, left);
    m_isValid = !broken;
    for (u32 i = 0; i < ArrayLength(RULES); ++i) {
        const FrameId line = Child(PART_RULES + i);
        const bool isKept = !(RULES[i].broken & broken);
        CtlImageListSetImage(FrameGetChild(line, CRuleLine::PART_MARK), s_marks.Get(),
                             isKept ? SKIN_MARK_TICK : SKIN_MARK_CROSS);
        CtlTextSetCodedText(FrameGetChild(line, CRuleLine::PART_TEXT), RuleText(i, m_kind, mode, isKept));
    }
}

void UiNameCreatorProc(const FrameMsg & msg) { UiCtlInstanceProc<CNameCreator>(msg); }

void UiNameCreatorGetText(FrameId creator, char16_t * text, u32 chars) {
    if (VERIFY(text)) CtlCall(creator, &CNameCreator::GetText, text, chars);
}
u32 UiNameCreatorGetTextLength(FrameId creator) { return CtlCall(creator, &CNameCreator::GetLength); }
bool UiNameCreatorIsValid(FrameId creator) { return CtlCall(creator, &CNameCreator::IsNameValid); }
