// The address of the card's owner.
#include "base/rtl/str.h"
#include "qv/ui/controls/edit/uictledit.h"
#include "qv/ui/store/checkout/checkout.h"
#include "qv/ui/store/checkout/payform.h"

namespace {

// Collects the address part of a GcShopPayment; the card form handles the same query for its own
// members. Which rows are visible depends on the chosen country and state, and a hidden row is
// never required.
class CAddressForm final : public PayForm {
public:
    void ClearInput() {
        // The selections of country and state are kept. With the required texts gone, the update
        // that follows reports the form as incomplete, so the window does not go on with an old
        // result.
        ClearFields(
            {CHILD_STREET, CHILD_STREET_2, CHILD_CITY, CHILD_OTHER_STATE, CHILD_OTHER_REGION, CHILD_POSTAL});
        UpdateRowsAndNotify();
    }

private:
    enum ChildCode : u32 {
        CHILD_STREET,
        CHILD_STREET_2,
        CHILD_CITY,
        CHILD_OTHER_STATE,
        CHILD_OTHER_REGION,
        CHILD_POSTAL,
        CHILD_HEADING,
        // The lists have codes apart from the text fields, and ClearFields above names text fields
        // only.
        CHILD_COUNTRY = 9,
        CHILD_STATE,
    };

    void OnCreate(FrameParam) override;
    void OnFieldInput(u32) override { UpdateRowsAndNotify(); }
    PayRegionLists RegionLists() const { return {Child(CHILD_COUNTRY), Child(CHILD_STATE)}; }
    void UpdateRowsAndNotify();
    void CopyInputToPayment(const PayRecordQuery<GcShopPayment> & query);
};

}  // namespace

void CAddressForm::OnCreate(FrameParam) {
    constexpr u32 TEXT_STYLES = CTL_EDIT_STYLE_ENABLE_IME;
    constexpr TextId TEXT_HEADING{40461}, TEXT_COUNTRY{36097}, TEXT_STATE{36096}, TEXT_OTHER{40399};
    AddText(CHILD_HEADING, TEXT_HEADING, KIND_HEADING);
    // child, name, label, maximum length, styles
    AddField({CHILD_STREET, u"EditStreet", TextId{34872}, 32, TEXT_STYLES});
    AddField({CHILD_STREET_2, u"EditStreet2", TEXT_EMPTY, 32, TEXT_STYLES});
    AddField({CHILD_CITY, u"EditCity", TextId{36095}, 28, TEXT_STYLES});
    UiCountriesFill(AddList(CHILD_COUNTRY, u"Country", TEXT_COUNTRY));
    PayFillUsStates(AddList(CHILD_STATE, u"State", TEXT_STATE));
    AddField({CHILD_OTHER_STATE, u"EditOtherState", TEXT_OTHER, 28, TEXT_STYLES});
    AddField({CHILD_OTHER_REGION, u"EditOtherRegion", TEXT_OTHER, 28, TEXT_STYLES});
    AddField({CHILD_POSTAL, u"EditPostal", TextId{34887}, 12});
    Handle<PayRecordQuery<GcShopPayment>>(&CAddressForm::CopyInputToPayment);
    // Needs the lists and fields created above, and sets the first visibility of the rows that
    // depend on the region.
    UpdateRowsAndNotify();
}

void CAddressForm::UpdateRowsAndNotify() {
    const PayRegionLists region = RegionLists();
    // The rows must be up to date before the notification below, which treats a hidden field as
    // filled in.
    ShowRow(CHILD_STATE, region.IsInUs());
    ShowRow(CHILD_OTHER_STATE, region.IsOtherStateSelected());
    // StrCmp returns 0 for equal strings, so this row appears just for the country entry that
    // stands for a region not in the list.
    ShowRow(CHILD_OTHER_REGION, !StrCmp(region.GetCountry(), PAY_REGION_OTHER));
    // Text left in a hidden row does no harm here, and an empty one does not block the form.
    const auto isHiddenOrFilled = [&](u32 field) { return !IsRowShown(field) || HasText(field); };
    Notify(FormChanged{.isComplete = region.HasCountry() && HasText(CHILD_STREET) && HasText(CHILD_CITY) &&
                                     HasText(CHILD_POSTAL) && isHiddenOrFilled(CHILD_OTHER_STATE) &&
                                     isHiddenOrFilled(CHILD_OTHER_REGION)});
}

void CAddressForm::CopyInputToPayment(const PayRecordQuery<GcShopPayment> & query) {
    GcShopPayment & payment = query.record;
    ReadField(CHILD_STREET, payment.street);
    if (HasText(CHILD_STREET_2)) {  // append the second line, truncated if necessary
        const u32 firstLineChars = StrLen(payment.street);
        // The line break replaces the terminator, and the second line brings a new one. With 9
        // characters in the first line, the break goes to index 9 and the second line to index 10,
        // with the array's length minus 10 left for it.
        payment.street[firstLineChars] = u'\n';
        CtlEditGetText(Child(CHILD_STREET_2), payment.street + firstLineChars + 1,
                       static_cast<u32>(ArrayLength(payment.street)) - firstLineChars - 1);
    }
    ReadField(CHILD_CITY, payment.city);
    ReadField(CHILD_POSTAL, payment.postalCode);
    ReadField(CHILD_OTHER_STATE, payment.otherState);
    ReadField(CHILD_OTHER_REGION, payment.otherRegion);
    // The lists supply country and state as strings; the array's length bounds the copy.
    StrCopy(payment.country, RegionLists().GetCountry(), ArrayLength(payment.country));
    StrCopy(payment.state, RegionLists().GetState(), ArrayLength(payment.state));
}

void PayAddressProc(const FrameMsg & msg) { UiCtlInstanceProc<CAddressForm>(msg); }
void PayAddressClearInput(FrameId form) { CtlCall(form, &CAddressForm::ClearInput); }
