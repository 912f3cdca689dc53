// The licence agreement of the player's part of the world, in his language. It is a file of the archive, so that it
// can change without a new program.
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
    void OnLanguage(const FrameMsgLanguage &) override { Load(); }

    void Load();
    void Accept() {
        Disable();
        Notify(EulaAccepted{m_version});
    }
    void Decline() {
        Disable();
        Notify(DlgCancel{});
    }
    void Disable() {
        FrameEnable(Child(CHILD_ACCEPT), false);
        FrameEnable(Child(CHILD_DECLINE), false);
    }

    u32 m_territory = 0;
    u32 m_version = 0;
};

}  // namespace

void CEula::OnCreate(FrameParam territory) {
    constexpr CtlViewPage PAGE = {0, CtlFrameListProc};
    const UiChild CHILDREN[] = {
        {CHILD_TITLE, u"TxtTitle", UiCtlLabelProc, TextId{82}},
        {.code = CHILD_TEXT,
         .name = u"TxtEula",
         .proc = UiCtlViewProc,
         .styles = CTLVIEW_STYLE_SCROLL_RIGHT,
         .param = &PAGE},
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
    Load();
}

// A frame a paragraph: only those that are seen are painted.
void CEula::Load() {
    const ConstEula & eula = ConstEulaGet(m_territory);
    const u32 language = std::min(static_cast<u32>(UiLanguageGetEffective(UI_LANGUAGE_TEXT)),
                                  static_cast<u32>(ArrayLength(eula.files)));
    const u32 id = eula.files[language < ArrayLength(eula.files) ? language : 0];
    m_version = eula.version;
    const FrameId list = CtlViewGetPage(Child(CHILD_TEXT));
    CtlFrameListClear(list);
    std::u16string text;
    if (const HFile file = FileOpenId(id, FILE_OPEN_READ)) {
        u32 bytes = 0;
        if (const char16_t * locked = FileLockText(file, &bytes)) {
            text.assign(locked + 1, bytes / sizeof(char16_t) - 1);  // behind the byte-order mark
            FileUnlock(file, locked);
        }
        HandleClose(file);
    }
    FrameEnable(Child(CHILD_ACCEPT), !text.empty());
    u32 count = 0;
    for (usize at = 0; at < text.size();) {
        const usize end = std::min(text.find(u'\n', at), text.size());
        std::u16string paragraph = text.substr(at, end - at);
        if (!paragraph.empty() && paragraph.back() == u'\r') paragraph.pop_back();
        CtlFrameListAddItem(list, paragraph.empty() ? CTLTEXT_STYLE_SINGLE_LINE : 0, count++, CtlTextProc,
                            TextEncode(TEXT_PLAIN, {{TEXT_STR1, paragraph.c_str()}}));
        at = end + 1;
    }
}

void ActDlgEulaProc(const FrameMsg & msg) { UiCtlInstanceProc<CEula>(msg); }
