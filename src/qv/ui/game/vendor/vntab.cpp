/*
 * Common ground for vendor tabs: matches answers of a service to the tab's requests, shows errors
 * and sets up buttons. m_asked counts the requests still open; an answer for another service, or
 * with none open, is ignored. The derived tab acts in OnDone or OnRefused, and then OnAnswer runs
 * for both outcomes.
 */
#include "qv/ui/game/vendor/vntab.h"
#include "qv/item/itcliinv.h"
#include "qv/ui/uiapi.h"
#include "qv/ui/uierror.h"
#include "qv/ui/uitip.h"

void VnTab::OnCreate(FrameParam) {
    Listen<ServiceDone>(&VnTab::OnServiceDone);
    Listen<ServiceRefused>(&VnTab::OnServiceRefused);
}

void VnTab::OnServiceDone(const ServiceDone & done) {
    if (done.service != m_service || !m_asked) return;
    --m_asked;
    if (m_sound) UiPlaySound(m_sound);
    OnDone();
    // OnDone may have closed the tab, so this is asked before anything more is done with it.
    if (!IsGone()) OnAnswer();
}

void VnTab::OnServiceRefused(const ServiceRefused & refused) {
    if (refused.service != m_service || !m_asked) return;
    --m_asked;
    OnRefused(refused.error);
    if (IsGone()) return;
    ShowError(GetErrorText(refused.error));
    OnAnswer();
}

void VnTab::ShowError(const CodedChar * text) {
    // The new dialog takes the same child code, so the old one must go first.
    if (Child(CHILD_ERROR)) FrameDestroy(Child(CHILD_ERROR));
    UiErrorCreateDialog(Id(), CHILD_ERROR, text);
}

// A reason disables the button and becomes its tip. If the button is not free, it is disabled
// without any tip.
void VnTab::AllowButton(u32 button, bool isFree, const CodedChar * whyNot) {
    FrameEnable(Child(button), isFree && !whyNot);
    UiTipSet(Child(button), isFree ? whyNot : nullptr);
    if (isFree && whyNot) FrameSetTipPlacement(Child(button), FRAME_TIP_TOP, FRAME_TIP_BOTTOM);
}

// Null means that the gold suffices. For a price of 500 with 350 gold, the text names the missing
// 150.
const CodedChar * VnTab::TooDear(const CodedChar * name, u32 price) {
    constexpr TextId TEXT_TOO_DEAR{983};
    const u32 gold = ItemCliGetGold();
    if (price <= gold) return nullptr;
    return TextEncode(TEXT_TOO_DEAR, {{TEXT_CODED1, name}, {TEXT_CODED2, ItemCliFormatGold(price - gold)}});
}

const CodedChar * VnTab::GetErrorText(u32 error) {
    constexpr TextId UNKNOWN{1084};
    constexpr TextId TEXTS[] = {UNKNOWN,      TextId{58771}, UNKNOWN,      TextId{1083}, UNKNOWN,
                                TextId{1085}, TextId{1086},  TextId{1088}, TextId{1089}, TextId{1087},
                                TextId{1055}, TextId{1064},  TextId{1035}, UNKNOWN,      TextId{1034},
                                TextId{1091}, UNKNOWN,       TextId{1090}, TextId{1092}, TextId{1093}};
    constexpr u32 BAD_NAME = 2;
    // Error 2 has its own text for these two services; for others the table gives the unknown one,
    // as for numbers past its end.
    if (error == BAD_NAME && m_service == SERVICE_ACCOUNT_NAME) return TextEncode(TextId{58770});
    if (error == BAD_NAME && m_service == SERVICE_GUILD_REGISTER) return TextEncode(TextId{1033});
    return TextEncode(error < ArrayLength(TEXTS) ? TEXTS[error] : UNKNOWN);
}
