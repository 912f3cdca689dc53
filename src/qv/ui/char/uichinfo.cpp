/*
 * Shows what is known about one character as a column of text lines. ShowCharacter looks the name
 * up, unpacks the summary into m_summary and hides the optional lines, and ShowSummary then fills
 * in those for which there is data. Without a readable summary, a single replacement line appears
 * instead. The summary stays in the panel, where UiCharInfoGetSummary can fetch it until the next
 * name is set.
 */
#include "qv/ui/char/uichinfo.h"
#include "base/rtl/str.h"
#include "engine/controls/ctltext.h"
#include "engine/text/text.h"
#include "qv/const/constchar.h"
#include "qv/const/constmission.h"
#include "qv/const/constpregame.h"
#include "qv/const/consttext.h"
#include "qv/net/cli/gc.h"
#include "qv/ui/controls/uictllayoutpanel.h"
#include "qv/ui/uiart.h"

namespace {

class CCharInfo final : public UiCtlLayoutPanel {
public:
    void ShowCharacter(const char16_t * name);
    // Overwrites the caller's summary even when the result is false, so the contents count only if
    // it returns true.
    bool GetSummary(CharSummary * summary) const {
        *summary = m_summary;
        return m_hasSummary;
    }

private:
    enum ChildCode : u32 {
        CHILD_CHAPTER,
        CHILD_LEVEL,
        CHILD_LOCATION,
        CHILD_NAME,
        CHILD_PROFESSIONS,
        CHILD_NO_SUMMARY,
        CHILD_KIND,
    };

    void OnCreate(FrameParam createParam) override;
    void OnDraw(const FrameMsgDraw & draw) override {
        constexpr f32 OVERHANG_BOTTOM = 36;
        if (draw.Has(FRAME_LAYER_BACKGROUND))
            UiArtDraw(Id(), MathRectAdd(draw.outerRect, {0, -OVERHANG_BOTTOM, 0, 0}), PREGAME_INFO_BACKGROUND,
                      FRAME_LAYER_BACKGROUND);
    }
    void ShowSummary();
    // Appends the character's sex, which changes the grammar in some languages. text = null: hides the line.
    void SetLineText(u32 child, const CodedChar * text) {
        // The sex comes from m_summary, so ShowCharacter must update m_summary before it sets any
        // line.
        const bool isFemale = CharCliAppearanceGetSlot(CHAR_APPEARANCE_SEX, m_summary.appearance) != 0;
        FrameShow(Child(child), text != nullptr);
        CtlTextSetCodedText(Child(child),
                            text ? TextAppend(text, isFemale ? TEXT_SUBJECT_FEMALE : TEXT_SUBJECT_MALE)
                                 : nullptr);
    }

    // Has no initializer here; OnCreate calls ShowCharacter, which clears it before the first use.
    CharSummary m_summary;
    bool m_hasSummary = false;
};

void CCharInfo::OnCreate(FrameParam createParam) {
    constexpr f32 PADDING_LEFT = 15, MIN_WIDTH = 256, MIN_HEIGHT = 140;
    // The order on the screen from top to bottom, which is independent of the order of the child
    // codes.
    constexpr u32 LINES[] = {CHILD_NAME,  CHILD_PROFESSIONS, CHILD_KIND,      CHILD_CHAPTER,
                             CHILD_LEVEL, CHILD_LOCATION,    CHILD_NO_SUMMARY};
    const f32 gap = FrameGetFontHeight(Id()) / 2;
    // The margins are taken off the minimum size, so that the panel as a whole keeps it: 15 of
    // margin and 241 of content make a width of 256.
    m_layout.BeginColumn()
        .SetMargins({.left = PADDING_LEFT, .bottom = gap})
        .SetMinSize({MIN_WIDTH - PADDING_LEFT, MIN_HEIGHT - gap});
    for (const u32 line : LINES) {
        FrameCreate(Id(), FRAME_STYLE_SIZED, line, CtlTextProc);
        m_layout.AddFrame(line, CTLLAYOUT_LEFT, CTLLAYOUT_TOP).SetMargins({.top = gap});
    }
    m_layout.End();
    FrameSetTextStyle(Child(CHILD_NAME), CONST_STYLE_HEADER_2);
    // Must come last, because it writes into the lines created above. A null name is allowed and
    // leads to the replacement line.
    ShowCharacter(createParam.As<char16_t>());
}

void CCharInfo::ShowCharacter(const char16_t * name) {
    constexpr TextId TEXT_NO_SUMMARY{460};
    CharacterSummary character = {};
    const bool isFound = name && GcGetCharacterByName(name, &character);
    // Clears the previous character's data, which would otherwise survive a failed lookup.
    m_summary = {};
    // The summary is read only if the character was found. If reading fails, the name still
    // appears, together with the replacement line.
    m_hasSummary = isFound && CharSummaryRead(character.summaryBytes, character.summary, &m_summary);
    // Hides the lines left from the previous character, because ShowSummary skips a line without
    // data instead of hiding it.
    for (const u32 line : {CHILD_PROFESSIONS, CHILD_KIND, CHILD_CHAPTER, CHILD_LEVEL, CHILD_LOCATION})
        SetLineText(line, nullptr);
    CtlTextSetText(Child(CHILD_NAME), isFound ? character.name : u"");
    SetLineText(CHILD_NO_SUMMARY, m_hasSummary ? nullptr : TextEncode(TEXT_NO_SUMMARY));
    if (m_hasSummary) ShowSummary();
}

// Expects m_summary to be filled and the optional lines to be hidden, as ShowCharacter leaves
// them.
void CCharInfo::ShowSummary() {
    constexpr TextId TEXT_PVE{456}, TEXT_PVP{457}, TEXT_LEVEL{458}, TEXT_LAST_SEEN{455}, TEXT_GUILD_HALL{511},
        TEXT_TWO_PROFESSIONS{767};
    const CharSummary & summary = m_summary;
    // The primary profession is packed into the appearance, while the secondary one is a field of
    // the summary.
    const u32 primaryProfession = CharCliAppearanceGetSlot(CHAR_APPEARANCE_PROFESSION, summary.appearance);
    const auto encodeProfession = [](u32 profession) {
        return TextEncode(ConstCharGetProfessionName(profession));
    };
    // Three cases: no primary profession gives the text for unknown, whatever the secondary one
    // is; two professions are joined by a text with two parameters; a primary one alone is shown
    // by its name.
    SetLineText(
        CHILD_PROFESSIONS,
        !primaryProfession ? TextEncode(TEXT_UNKNOWN)
        : summary.secondaryProfession
            ? TextEncode(TEXT_TWO_PROFESSIONS, {{TEXT_CODED1, encodeProfession(primaryProfession)},
                                                {TEXT_CODED2, encodeProfession(summary.secondaryProfession)}})
            : encodeProfession(primaryProfession));
    SetLineText(CHILD_KIND, TextEncode(summary.isPvp ? TEXT_PVP : TEXT_PVE));
    // Chapter 0 and numbers from CHAPTERS upwards leave the line hidden and are not looked up.
    if (!summary.isPvp && summary.chapter && summary.chapter < CHAPTERS)
        SetLineText(CHILD_CHAPTER, TextEncode(ConstChapterGetLabel(summary.chapter)));
    if (summary.level) SetLineText(CHILD_LEVEL, TextEncode(TEXT_LEVEL, {{TEXT_NUM1, summary.level}}));
    // The guild hall takes precedence over the last map. A map number of 0 or beyond the table
    // gives TEXT_NONE, which leaves the line hidden.
    const TextId location = summary.IsInGuildHall() ? TEXT_GUILD_HALL
                            : summary.lastMap && summary.lastMap < MAP_COUNT
                                ? ConstMissionGet(summary.lastMap).nameText
                                : TEXT_NONE;
    if (location != TEXT_NONE)
        SetLineText(CHILD_LOCATION, TextEncode(TEXT_LAST_SEEN, {{TEXT_CODED1, TextEncode(location)}}));
}

}  // namespace

void UiCharInfoProc(const FrameMsg & msg) { UiCtlInstanceProc<CCharInfo>(msg); }
void UiCharInfoSetName(FrameId info, const char16_t * name) {
    CtlCall(info, &CCharInfo::ShowCharacter, name);
}
bool UiCharInfoGetSummary(FrameId info, CharSummary * summary) {
    return CtlCall(info, &CCharInfo::GetSummary, summary);
}
