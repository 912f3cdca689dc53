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
    void Show(const char16_t * name);
    bool GetSummary(CharSummary * summary) const {
        *summary = m_summary;
        return m_isValid;
    }

private:
    enum ChildCode : u32 {
        CHILD_CHAPTER,
        CHILD_LEVEL,
        CHILD_LOCATION,
        CHILD_NAME,
        CHILD_PROFESSIONS,
        CHILD_UNKNOWN,
        CHILD_KIND,
    };

    void OnCreate(FrameParam createParam) override;
    void OnDraw(const FrameMsgDraw & draw) override {
        if (draw.Has(FRAME_LAYER_BACKGROUND))
            UiArtDraw(Id(), draw.outer, PREGAME_INFO_BACKGROUND, FRAME_LAYER_BACKGROUND);
    }
    void ShowSummary();
    // Texts speak of a man or a woman.
    void Set(u32 child, const CodedChar * text) {
        const bool isWoman = CharCliAppearanceGetSlot(CHAR_APPEARANCE_SEX, m_summary.appearance) != 0;
        FrameShow(Child(child), text != nullptr);
        CtlTextSetCodedText(Child(child),
                            text ? TextAppend(text, isWoman ? TEXT_SUBJECT_FEMALE : TEXT_SUBJECT_MALE)
                                 : nullptr);
    }

    CharSummary m_summary;
    bool m_isValid = false;
};

void CCharInfo::OnCreate(FrameParam createParam) {
    constexpr f32 LEFT = 15, MIN_WIDTH = 256, MIN_HEIGHT = 140;
    constexpr u32 ORDER[] = {CHILD_NAME,  CHILD_PROFESSIONS, CHILD_KIND,   CHILD_CHAPTER,
                             CHILD_LEVEL, CHILD_LOCATION,    CHILD_UNKNOWN};
    const f32 gap = FrameGetFontHeight(Id()) / 2;
    m_layout.BeginColumn().SetMargins({LEFT, gap, 0, 0}).SetMinSize({MIN_WIDTH - LEFT, MIN_HEIGHT - gap});
    for (const u32 code : ORDER) {
        FrameCreate(Id(), FRAME_STYLE_SIZED, code, CtlTextProc);
        m_layout.AddFrame(code, CTLLAYOUT_LEFT, CTLLAYOUT_TOP).SetMargins({0, 0, 0, gap});
    }
    m_layout.End();
    FrameSetTextStyle(Child(CHILD_NAME), CONST_STYLE_HEADER_2);
    Show(createParam.As<char16_t>());
}

void CCharInfo::Show(const char16_t * name) {
    constexpr TextId TEXT_NOTHING_KNOWN{460};
    CharacterSummary character = {};
    const bool isThere = name && GcGetCharacterByName(name, &character);
    m_summary = {};
    m_isValid = isThere && CharSummaryRead(character.summaryBytes, character.summary, &m_summary);
    for (const u32 code : {CHILD_PROFESSIONS, CHILD_KIND, CHILD_CHAPTER, CHILD_LEVEL, CHILD_LOCATION})
        Set(code, nullptr);
    CtlTextSetText(Child(CHILD_NAME), isThere ? character.name : u"");
    Set(CHILD_UNKNOWN, m_isValid ? nullptr : TextEncode(TEXT_NOTHING_KNOWN));
    if (m_isValid) ShowSummary();
}

void CCharInfo::ShowSummary() {
    constexpr TextId TEXT_PVE{456}, TEXT_PVP{457}, TEXT_LEVEL{458}, TEXT_LAST_SEEN{455}, TEXT_GUILD_HALL{511},
        TEXT_TWO_PROFESSIONS{767};
    const auto & s = m_summary;
    const u32 first = CharCliAppearanceGetSlot(CHAR_APPEARANCE_PROFESSION, s.appearance);
    const auto professionName = [](u32 profession) {
        return TextEncode(ConstCharGetProfessionName(profession));
    };
    Set(CHILD_PROFESSIONS,
        !first        ? TextEncode(TEXT_UNKNOWN)
        : s.secondary ? TextEncode(TEXT_TWO_PROFESSIONS, {{TEXT_CODED1, professionName(first)},
                                                          {TEXT_CODED2, professionName(s.secondary)}})
                      : professionName(first));
    Set(CHILD_KIND, TextEncode(s.isPvp ? TEXT_PVP : TEXT_PVE));
    if (!s.isPvp && s.chapter && s.chapter < CHAPTERS)
        Set(CHILD_CHAPTER, TextEncode(ConstChapterGetLabel(s.chapter)));
    if (s.level) Set(CHILD_LEVEL, TextEncode(TEXT_LEVEL, {{TEXT_NUM1, s.level}}));
    const TextId place = s.HasHall()                 ? TEXT_GUILD_HALL
                         : s.map && s.map < MISSIONS ? ConstMissionGet(s.map).nameText
                                                     : TEXT_NONE;
    if (place != TEXT_NONE)
        Set(CHILD_LOCATION, TextEncode(TEXT_LAST_SEEN, {{TEXT_CODED1, TextEncode(place)}}));
}

}  // namespace

void UiCharInfoProc(const FrameMsg & msg) { UiCtlInstanceProc<CCharInfo>(msg); }
void UiCharInfoSetName(FrameId info, const char16_t * name) { CtlCall(info, &CCharInfo::Show, name); }
bool UiCharInfoGetSummary(FrameId info, CharSummary * summary) {
    return CtlCall(info, &CCharInfo::GetSummary, summary);
}
