#include "qv/ui/game/vendor/vntab.h"
#include "qv/ui/uiapi.h"
#include "qv/ui/uierror.h"

void VnTab::OnCreate(const void *) {
    Handle<VnTabLeft>(&VnTab::OnLeft);
    Listen<ServiceDone>(&VnTab::OnServiceDone);
    Listen<ServiceRefused>(&VnTab::OnServiceRefused);
}

void VnTab::OnServiceDone(const ServiceDone & done) {
    if (done.service != m_service || !m_asked) return;
    --m_asked;
    if (m_sound) UiPlaySound(m_sound);
    OnDone();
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
    if (Child(CHILD_ERROR)) FrameDestroy(Child(CHILD_ERROR));
    UiErrorCreateDialog(Id(), CHILD_ERROR, text);
}

const CodedChar * VnTab::GetErrorText(u32 error) {
    constexpr TextId UNKNOWN{1084};
    constexpr TextId TEXTS[] = {UNKNOWN,      TextId{58771}, UNKNOWN,      TextId{1083}, UNKNOWN,
                                TextId{1085}, TextId{1086},  TextId{1088}, TextId{1089}, TextId{1087},
                                TextId{1055}, TextId{1064},  TextId{1035}, UNKNOWN,      TextId{1034},
                                TextId{1091}, UNKNOWN,       TextId{1090}, TextId{1092}, TextId{1093}};
    constexpr u32 BAD_NAME = 2;
    if (error == BAD_NAME && m_service == SERVICE_ACCOUNT_NAME) return TextEncode(TextId{58770});
    if (error == BAD_NAME && m_service == SERVICE_GUILD_REGISTER) return TextEncode(TextId{1033});
    return TextEncode(error < ArrayLength(TEXTS) ? TEXTS[error] : UNKNOWN);
}
