#include "qv/ui/game/merchant/vntab.h"
#include "qv/item/itcliinv.h"
#include "qv/ui/uiapi.h"
#include "qv/ui/uierror.h"
#include "qv/ui/uitip.h"

void VnTab::OnCreate(FrameParam) {
    Listen<ServiceDone>(&VnTab::OnServiceDone);
    Listen<ServiceRefused>(&VnTab::OnServiceRefused);
}

void VnTab::OnServiceDone(const ServiceDone & done) {
    if (done.service != m_service || !m_pendingRequests) return;
    --m_pendingRequests;
    if (m_successSound) UiPlaySound(m_successSound);
    OnSuccess();
    if (!IsDestroyed()) OnRequestAnswered();
}

void VnTab::OnServiceRefused(const ServiceRefused & refused) {
    if (refused.service != m_service || !HandlesRefusals()) return;
    UntrackRequest();
    OnRefused(refused.error);
    if (IsDestroyed()) return;
    ShowError(GetErrorText(refused.error));
    OnRequestAnswered();
}

void VnTab::ShowError(const CodedChar * text) { UiErrorCreateDialog(Id(), CHILD_ERROR, text); }

void VnTab::SetButtonState(u32 button, bool isReady, const CodedChar * refusalText) {
    FrameEnable(Child(button), isReady && !refusalText);
    UiTipSet(Child(button), isReady ? refusalText : nullptr);
    if (isReady && refusalText) FrameSetTipPlacement(Child(button), FRAME_TIP_TOP, FRAME_TIP_BOTTOM);
}

const CodedChar * VnTab::GetTooExpensiveText(const CodedChar * name, u32 price) {
    constexpr TextId TEXT_TOO_EXPENSIVE{983};
    const u32 gold = ItemCliGetGold();
    if (price <= gold) return nullptr;
    return TextEncode(TEXT_TOO_EXPENSIVE,
                      {{TEXT_CODED1, name}, {TEXT_CODED2, ItemCliFormatGold(price - gold)}});
}

const CodedChar * VnTab::GetErrorText(u32 error) {
    constexpr TextId TEXT_FAILED{1084}, TEXT_ACCOUNT_NAME_NOT_ALLOWED{58770},
        TEXT_GUILD_NAME_NOT_ALLOWED{1033};
    static constexpr struct {
        VendorError error;
        TextId text;
    } TEXTS[] = {{VENDOR_ACCOUNT_NAME_TAKEN, TextId{58771}},
                 {VENDOR_TOO_FAR, TextId{1083}},
                 {VENDOR_NO_GOLD, TextId{1085}},
                 {VENDOR_INVENTORY_FULL, TextId{1086}},
                 {VENDOR_ITEMS_MISSING, TextId{1088}},
                 {VENDOR_NOT_FOR_SALE, TextId{1089}},
                 {VENDOR_ALREADY_SOLD, TextId{1087}},
                 {VENDOR_SOLD_OUT, TextId{1055}},
                 {VENDOR_PRICE_CHANGED, TextId{1064}},
                 {VENDOR_TAG_TAKEN, TextId{1035}},
                 {VENDOR_NAME_TAKEN, TextId{1034}},
                 {VENDOR_ALREADY_OWNED, TextId{1091}},
                 {VENDOR_NO_POINTS, TextId{1090}},
                 {VENDOR_RANK_TOO_LOW, TextId{1092}},
                 {VENDOR_NO_CHAPTER, TextId{1093}}};
    if (error == VENDOR_BAD_NAME && m_service == SERVICE_ACCOUNT_NAME)
        return TextEncode(TEXT_ACCOUNT_NAME_NOT_ALLOWED);
    if (error == VENDOR_BAD_NAME && m_service == SERVICE_GUILD_REGISTER)
        return TextEncode(TEXT_GUILD_NAME_NOT_ALLOWED);
    for (const auto & row : TEXTS)
        if (row.error == error) return TextEncode(row.text);
    return TextEncode(TEXT_FAILED);
}
