// The licence agreement for the player's territory and language. It is a file of the data archive, so that it can
// change without a program update.
#include "base/archive/file.h"
#include "base/rtl/str.h"
#include "engine/controls/ctldef.h"
#include "engine/controls/list/ctlframelist.h"
#include "engine/controls/view/ctltextml.h"
#include "net/gamelib/gmterritory.h"
#include "qv/const/constaccount.h"
#include "qv/ui/account/actsteps.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictlpanel.h"
#include "qv/ui/controls/uictltext.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/uiapi.h"
#include <algorithm>
#include <string>

namespace {

class CEula final : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = CtlDefDlgProc; }

private:
    enum ChildCode : u32 {
        CHILD_TITLE,
        CHILD_TEXT,
        CHILD_ACCEPT,
        CHILD_DECLINE,
    };
    void OnCreate(FrameParam territory) override;
    void OnLanguage(const FrameMsgLanguage &) override { LoadText(); }

    void LoadText();
    void Accept() {
        DisableButtons();
        Notify(EulaAccepted{m_version});
    }
    void Decline() {
        DisableButtons();
        Notify(DlgCancel{});
    }
    void DisableButtons() {
        FrameEnable(Child(CHILD_ACCEPT), false);
        FrameEnable(Child(CHILD_DECLINE), false);
    }

    u32 m_territory = 0;
    u32 m_version = 0;
};

}  // namespace

void CEula::OnCreate(FrameParam territory) {
    constexpr CtlViewPage LIST_PAGE = {.styles = FRAME_STYLE_NONE, .proc = CtlFrameListProc};
    const UiChild CHILDREN[] = {
        {CHILD_TITLE, u"TxtTitle", UiCtlLabelProc, TextId{82}},
        {.code = CHILD_TEXT,
         .name = u"TxtEula",
         .proc = UiCtlViewProc,
         .styles = CTLVIEW_STYLE_SCROLL_RIGHT,
         .param = &LIST_PAGE},
        {CHILD_ACCEPT, u"BtnAccept", UiCtlBtnProc, TextId{83}, CTLBTN_STYLE_PLAIN},
        {CHILD_DECLINE, u"BtnDecline", UiCtlBtnProc, TextId{84}, CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_CANCEL},
    };
    if (!VERIFY(territory.Is<u32>())) return;
    m_territory = *territory.As<u32>();
    if (!VERIFY(m_territory < TERRITORIES) || !CreateChildren(CHILDREN, u"ActDlgEula")) return;
    FrameSubclass(Child(CHILD_TEXT), UiCtlPanelSkinProc);
    HandleChild(CHILD_ACCEPT, &CEula::Accept);
    HandleChild(CHILD_DECLINE, &CEula::Decline);
    FrameSubscribe<FrameMsgLanguage>(Id());
    LoadText();
}

// Creates a frame per paragraph, because only visible frames are drawn.
void CEula::LoadText() {
    const ConstEula & eula = ConstEulaGet(m_territory);
    const u32 language = std::min(static_cast<u32>(UiLanguageGetEffective(UI_LANGUAGE_TEXT)),
                                  static_cast<u32>(ArrayLength(eula.files)));
    // The first file also serves languages that have no file of their own.
    const u32 fileId = eula.files[language < ArrayLength(eula.files) ? language : 0];
    m_version = eula.version;
    const FrameId list = CtlViewGetPage(Child(CHILD_TEXT));
    CtlFrameListClear(list);
    std::u16string text;
    if (const HFile file = FileOpenId(fileId, FILE_OPEN_READ)) {
        u32 bytes = 0;
        if (const char16_t * content = FileLockText(file, &bytes)) {
            text.assign(content + 1, bytes / sizeof(char16_t) - 1);  // without the byte order mark
            FileUnlock(file, content);
        }
        HandleClose(file);
    }
    FrameEnable(Child(CHILD_ACCEPT), !text.empty());
    u32 paragraphCount = 0;
    for (usize start = 0; start < text.size();) {
        const usize end = std::min(text.find(u'\n', start), text.size());
        std::u16string paragraph = text.substr(start, end - start);
        if (!paragraph.empty() && paragraph.back() == u'\r') paragraph.pop_back();
        CtlFrameListAddItem(list, paragraph.empty() ? CTLTEXT_STYLE_SINGLE_LINE : 0, paragraphCount++,
                            CtlTextProc, TextEncode(TEXT_PLAIN, {{TEXT_STR1, paragraph.c_str()}}));
        start = end + 1;
    }
}

void ActDlgEulaProc(const FrameMsg & msg) { UiCtlInstanceProc<CEula>(msg); }
