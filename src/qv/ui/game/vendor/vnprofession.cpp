/*
 * Builds a group of radio buttons, one for each profession and one for none. PROFESSIONS ties a
 * button's position to its profession for creation, lookup and checking alike. Each button keeps
 * its profession in its frame parameter, from which it takes its tip and its picture.
 */
#include "qv/ui/game/vendor/vnprofession.h"
#include "engine/controls/ctlbtn.h"
#include "qv/const/constchar.h"
#include "qv/ui/game/vendor/vnart.h"
#include "qv/ui/uiart.h"
#include "qv/ui/uitip.h"

// By button, not by profession: button 8 stands for 10, button 9 for 9, and the last one for 0,
// none.
static constexpr u32 PROFESSIONS[VN_PROFESSION_BTNS] = {1, 2, 3, 4, 5, 6, 7, 8, 10, 9, 0};

static UiArtList s_emblems(VN_ART_PROFESSIONS);

static void Draw(const FrameMsg & msg, const FrameMsgContent & part) {
    // Indexed by profession. Each has two pictures side by side, the second for the pushed state:
    // profession 3 draws 10, or 11 while it is pushed.
    constexpr u32 FACES[CHAR_PROFESSIONS] = {20, 0, 2, 10, 8, 4, 6, 12, 14, 18, 16};
    const u32     face = FACES[*msg.param] + CtlBtnIsPushed(msg.frame);
    s_emblems.Draw(msg.frame, part.rect, face, part.layer, part.model);
    if (CtlBtnIsChecked(msg.frame)) UiArtDraw(msg.frame, part.rect, VN_ART_PROFESSION_CHOSEN, part.layer);
    if (FrameHasMouseFocus(msg.frame))
        UiArtDraw(msg.frame, part.rect, VN_ART_PROFESSION_HOT, part.layer, UI_ART_ADD);
}

static void BtnProc(const FrameMsg & msg) {  // createParam: the profession, as a word
    switch (msg.id) {
    case FrameMsgClassQuery::ID: {
        auto & query = msg.Data<FrameMsgClassQuery>();
        query.baseProc = CtlBtnProc;
        query.baseParam = nullptr;
        return;
    }
    case FrameMsgClassInit::ID: s_emblems.Open(); return;
    case FrameMsgClassShutdown::ID: s_emblems.Close(); return;
    case FrameMsgCreate::ID: {
        *msg.param = reinterpret_cast<uptr>(msg.Data<FrameMsgCreate>().param);
        const CodedChar * name = TextEncode(ConstCharGetProfessionName(static_cast<u32>(*msg.param)));
        FrameSetTip(msg.frame, 0, UiTipTextProc, name, UiTipBytes(name));
        FrameSetTipPlacement(msg.frame, FRAME_TIP_TOP, FRAME_TIP_BOTTOM);
        return;
    }
    case FrameMsgMeasure::ID: msg.Data<FrameMsgMeasure>().size = {32, 32}; return;
    case FrameMsgContent::ID:
        // Only the face is drawn here; other parts go on to the base button.
        if (msg.Data<FrameMsgContent>().kind != CTLBTN_PART_FACE) break;
        return Draw(msg, msg.Data<FrameMsgContent>());
    }
    FrameCallBaseProc(msg);
}

void VnProfessionBtnsAdd(std::vector<UiChild> * children, u32 first) {
    static constexpr const char16_t * NAMES[VN_PROFESSION_BTNS] = {
        u"profBtn0", u"profBtn1", u"profBtn2", u"profBtn3", u"profBtn4", u"profBtn5",
        u"profBtn6", u"profBtn7", u"profBtn8", u"profBtn9", u"profBtn10"};
    // Counts down, so the last button enters the list first, and it alone carries the group style.
    for (u32 i = VN_PROFESSION_BTNS; i--;)
        children->push_back(
            {first + i, NAMES[i], BtnProc, TEXT_EMPTY,
             CTLBTN_STYLE_RADIO | CTLBTN_STYLE_PLAIN | (i + 1 == VN_PROFESSION_BTNS ? CTLBTN_STYLE_GROUP : 0),
             0, reinterpret_cast<const void *>(uptr{PROFESSIONS[i]})});
}

u32 VnProfessionBtnGet(u32 btn) { return VERIFY(btn < VN_PROFESSION_BTNS) ? PROFESSIONS[btn] : 0; }

// Checks the one match and clears the others. Profession 0 checks the last button.
void VnProfessionBtnCheck(FrameId window, u32 first, u32 profession) {
    for (u32 i = 0; i < VN_PROFESSION_BTNS; ++i)
        CtlBtnSetChecked(FrameGetChild(window, first + i), PROFESSIONS[i] == profession);
}
