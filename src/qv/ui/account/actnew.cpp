// The wizard that creates an account: postal address, then e-mail address and password.
#include "base/rtl/handle.h"
#include "base/rtl/str.h"
#include "engine/controls/ctldef.h"
#include "engine/controls/ctlimagelist.h"
#include "engine/controls/ctlinstance.h"
#include "engine/gr/model/grmodel.h"
#include "net/gamelib/gmmail.h"
#include "qv/const/constaccount.h"
#include "qv/ui/account/account.h"
#include "qv/ui/account/actpages.h"
#include "qv/ui/account/actwizard.h"
#include "qv/ui/controls/edit/uictledit.h"
#include "qv/ui/controls/uictllist.h"
#include "qv/ui/controls/uictltext.h"
#include "qv/ui/shared/uicountries.h"
#include "qv/ui/store/storebtn.h"
#include "qv/ui/uiart.h"
#include <algorithm>

// --- common parts of the pages

void ActDecorProc(const FrameMsg & msg) {
    static_assert(ACT_DECOR_SECOND_IMAGE == 1);  // used as an index
    constexpr SkinArt IMAGES[] = {SkinStretched(2212000, {256, 256}), SkinStretched(2212001, {256, 256})};
    constexpr u32 DEFAULT_COLOR = 0x30C8B48C, WARM_COLOR = 0x38E0B070, COLD_COLOR = 0x3090B0D0;
    constexpr f32 MAX_IMAGE_SIZE = 190, MARGIN_RIGHT = 0;
    if (msg.id == FrameMsgDraw::ID && msg.Data<FrameMsgDraw>().Has(FRAME_LAYER_BACKGROUND_3)) {
        const Rect2f & pageRect = msg.Data<FrameMsgDraw>().clientRect;
        const f32 imageSize = std::min({MAX_IMAGE_SIZE, pageRect.y1, pageRect.x1 - MARGIN_RIGHT}),
                  right = pageRect.x1 - MARGIN_RIGHT;
        HGrModel imageModel = nullptr;
        UiArtDraw(msg.frame, {right - imageSize, pageRect.y1 - imageSize, right, pageRect.y1},
                  IMAGES[msg.classFlags & ACT_DECOR_SECOND_IMAGE], FRAME_LAYER_BACKGROUND_3, UI_ART_COLORED,
                  &imageModel);
        if (imageModel) {
            GrModelSetColor(imageModel, msg.classFlags & ACT_DECOR_WARM_TINT   ? WARM_COLOR
                                        : msg.classFlags & ACT_DECOR_COLD_TINT ? COLD_COLOR
                                                                               : DEFAULT_COLOR);
            HandleClose(imageModel);
        }
    }
    FrameCallBaseProc(msg);
}

namespace {

// A page with icons that show whether its rules are fulfilled. `Page` gives each derived class its own image list.
template <class Page>
class CFormPage : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = CtlDefDlgProc; }
    static void OnClassInit() { s_icons.Open(); }
    static void OnClassShutdown() { s_icons.Close(); }

protected:
    void AddRuleIcon(u32 child, const char16_t * name) {
        const CtlListImage image = {s_icons.Get(), SKIN_MARK_CROSS};
        FrameCreate(Id(), FRAME_STYLE_NONE, child, CtlImageListProc, &image, name);
    }
    void SetRuleIcon(u32 child, bool isFulfilled) {
        CtlImageListSetIndex(Child(child), isFulfilled ? SKIN_MARK_TICK : SKIN_MARK_CROSS);
    }
    void EnableClicks(u32 line) { FrameSetMouseFlags(Child(line), FRAME_MOUSE_LEFT); }

private:
    CFormPage() = default;
    friend Page;

    static inline UiArtList s_icons{SKIN_MARK};
};

// --- e-mail address and password

class CEmailPage final : public CFormPage<CEmailPage> {
public:
    void ReadCredentials(ActCredentials * credentials) const {
        CtlEditGetText(Child(CHILD_ADDRESS), credentials->account, ArrayLength(credentials->account));
        CtlEditGetText(Child(CHILD_PASSWORD), credentials->password, ArrayLength(credentials->password));
    }

private:
    enum ChildCode : u32 {
        CHILD_EXPLANATION,
        CHILD_POLICY,
        CHILD_ADDRESS_LABEL,
        CHILD_ADDRESS,
        CHILD_REPEATED_ADDRESS_LABEL,
        CHILD_REPEATED_ADDRESS,
        CHILD_PASSWORD_LABEL,
        CHILD_PASSWORD,
        CHILD_REPEATED_PASSWORD_LABEL,
        CHILD_REPEATED_PASSWORD,
        CHILD_ICONS = 11,
        CHILD_ERRORS = 16,
    };
    enum Rule : u32 {  // one per field
        RULE_ADDRESS,
        RULE_REPEATED_ADDRESS,
        RULE_PASSWORD,
        RULE_REPEATED_PASSWORD,
        RULE_COUNT,
    };
    static constexpr u32 MIN_PASSWORD_CHARS = 7;
    static constexpr u32 FIELD_CHILDREN[RULE_COUNT] = {CHILD_ADDRESS, CHILD_REPEATED_ADDRESS, CHILD_PASSWORD,
                                                       CHILD_REPEATED_PASSWORD};

    void OnCreate(FrameParam) override;
    void OnNotify(const FrameNotifyMsg & notify) override;
    void UpdateRuleIcons();
};

}  // namespace

void CEmailPage::OnCreate(FrameParam) {
    constexpr u32 ADDRESS_STYLES = CTL_EDIT_STYLE_NO_WHITESPACE, PASSWORD_STYLES = CTL_EDIT_STYLE_PASSWORD,
                  LABEL_STYLES = CTLTEXT_STYLE_MIDDLE;
    constexpr TextId TEXT_PASSWORD_TOO_SHORT{297};
    constexpr struct {
        const char16_t * name;
        const char16_t * iconName;
        TextId text;
    } ERRORS[RULE_COUNT] = {{u"ErrorEmail", u"ErrorEmailImg", TextId{52}},
                            {u"ErrorEmailVerify", u"ErrorEmailVerifyImg", TextId{129}},
                            {u"ErrorPassword", u"ErrorPasswordImg", TEXT_PASSWORD_TOO_SHORT},
                            {u"ErrorPasswordVerify", u"ErrorPasswordVerifyImg", TextId{53}}};
    constexpr UiChild CHILDREN[] = {
        {CHILD_POLICY, u"EmailPolicyText", UiCtlLabelProc, TextId{54}},
        {CHILD_EXPLANATION, u"EmailExplain", CtlTextProc, TextId{31429}},
        {CHILD_ADDRESS_LABEL, u"EmailText", UiCtlSmallLabelProc, TextId{55}, LABEL_STYLES},
        {CHILD_ADDRESS, u"EmailEdit", UiCtlEditProc, {}, ADDRESS_STYLES},
        {CHILD_REPEATED_ADDRESS_LABEL, u"EmailVerifyText", UiCtlSmallLabelProc, TextId{56}, LABEL_STYLES},
        {CHILD_REPEATED_ADDRESS, u"EmailVerifyEdit", UiCtlEditProc, {}, ADDRESS_STYLES},
        {CHILD_PASSWORD_LABEL, u"PasswordText", UiCtlSmallLabelProc, TextId{172}, LABEL_STYLES},
        {CHILD_PASSWORD, u"PasswordEdit", UiCtlEditProc, {}, PASSWORD_STYLES},
        {CHILD_REPEATED_PASSWORD_LABEL, u"PasswordVerifyText", UiCtlSmallLabelProc, TextId{57}, LABEL_STYLES},
        {CHILD_REPEATED_PASSWORD, u"PasswordVerifyEdit", UiCtlEditProc, {}, PASSWORD_STYLES},
    };
    if (!CreateChildren(CHILDREN)) return;
    for (u32 rule = 0; rule < RULE_COUNT; ++rule) {
        const auto & error = ERRORS[rule];
        AddRuleIcon(CHILD_ICONS + rule, error.iconName);
        FrameCreate(Id(), CTLTEXT_STYLE_MIDDLE, CHILD_ERRORS + rule, CtlTextProc,
                    TextEncode(error.text, {{TEXT_NUM1, MIN_PASSWORD_CHARS}}), error.name);
        EnableClicks(CHILD_ERRORS + rule);
        CtlEditSetMaxChars(Child(FIELD_CHILDREN[rule]),
                           rule < RULE_PASSWORD ? ACCOUNT_NAME_CHARS : ACT_PASSWORD_CHARS);
    }
    FrameSetForm(Id(), u"ActCrEmail");
    FrameSubclass(Id(), ActDecorProc, ACT_DECOR_WARM_TINT);
}

void CEmailPage::OnNotify(const FrameNotifyMsg & notify) {
    if (notify.childCode >= CHILD_ERRORS) {
        if (notify.Is<ChildPressed>()) FrameSetFocus(Child(FIELD_CHILDREN[notify.childCode - CHILD_ERRORS]));
        return;
    }
    if (std::find(FIELD_CHILDREN, FIELD_CHILDREN + RULE_COUNT, notify.childCode) ==
        FIELD_CHILDREN + RULE_COUNT)
        return;
    if (notify.Is<EditChanged>()) UpdateRuleIcons();
    if (notify.Is<EditEnter>()) Forward(notify);
}

void CEmailPage::UpdateRuleIcons() {
    struct Input {  // wipes itself, because it contains passwords
        char16_t text[RULE_COUNT][ACT_PASSWORD_CHARS];
        ~Input() { MemWipe(this, sizeof *this); }
    } input;
    char16_t normalized[ACCOUNT_NAME_CHARS];
    for (u32 i = 0; i < RULE_COUNT; ++i)
        CtlEditGetText(Child(FIELD_CHILDREN[i]), input.text[i], ArrayLength(input.text[i]));
    const auto HasSameText = [&](u32 a, u32 b) { return !StrCmp(input.text[a], input.text[b]); };
    const bool isAddressValid =
        !GmValidateEmail(normalized, input.text[RULE_ADDRESS], ArrayLength(normalized), GM_MAIL_STRICT);
    const bool isPasswordValid = StrLen(input.text[RULE_PASSWORD]) >= MIN_PASSWORD_CHARS;
    const bool isFulfilled[RULE_COUNT] = {
        isAddressValid, isAddressValid && HasSameText(RULE_ADDRESS, RULE_REPEATED_ADDRESS), isPasswordValid,
        isPasswordValid && HasSameText(RULE_PASSWORD, RULE_REPEATED_PASSWORD)};
    for (u32 i = 0; i < RULE_COUNT; ++i) SetRuleIcon(CHILD_ICONS + i, isFulfilled[i]);
    Notify(FormChanged{.isComplete = std::count(isFulfilled, isFulfilled + RULE_COUNT, true) == RULE_COUNT});
}

void ActEmailProc(const FrameMsg & msg) { UiCtlInstanceProc<CEmailPage>(msg); }
void ActEmailReadCredentials(FrameId page, ActCredentials * credentials) {
    CtlCall(page, &CEmailPage::ReadCredentials, credentials);
}

// --- postal address

namespace {

class CAddressPage final : public CFormPage<CAddressPage> {
public:
    void ReadAddress(GcAddress * address) const;
    void ShowAddress(GcAddress address);

private:
    enum ChildCode : u32 {
        CHILD_EXPLANATION,
        CHILD_COUNTRY_LABEL,
        CHILD_COUNTRY,
        CHILD_ICON,
        CHILD_ERROR,
        CHILD_LABELS,
        CHILD_EDITS = CHILD_LABELS + 10,
    };
    struct Field {
        const char16_t * labelName;
        const char16_t * editName;
        TextId text;
        bool isRequired;
        u32 maxChars;
        char16_t * (*getMember)(GcAddress & address);
    };
    static const Field FIELDS[6];
    enum FieldIndex : u32 {
        FIELD_LINE_1 = 2,
        FIELD_LINE_2,
    };

    void OnCreate(FrameParam) override;
    void OnNotify(const FrameNotifyMsg & notify) override;
    enum ChangeSource {
        CHANGED_BY_PLAYER,
        SHOWN_BY_PROGRAM
    };
    void UpdateCompleteness(ChangeSource source);
    uptr GetSelectedCountry() const {
        const u32 selectedIndex = CtlDropListGetSelection(Child(CHILD_COUNTRY));
        return selectedIndex == CTLDROPLIST_NONE
                   ? UI_NO_COUNTRY
                   : CtlDropListGetItemData(Child(CHILD_COUNTRY), selectedIndex);
    }
};

#define FIELD(name)                                                                                          \
    sizeof GcAddress::name / sizeof(char16_t), [](GcAddress & address) -> char16_t * { return address.name; }
const CAddressPage::Field CAddressPage::FIELDS[] = {
    {u"NameFirstText", u"NameFirstEdit", TextId{45}, true, FIELD(firstName)},
    {u"NameLastText", u"NameLastEdit", TextId{46}, true, FIELD(lastName)},
    {u"Address1Text", u"Address1Edit", TextId{47}, false, FIELD(line1)},
    {u"Address2Text", u"Address2Edit", TextId{48}, false, FIELD(line2)},
    {u"CityText", u"CityEdit", TextId{49}, true, FIELD(city)},
    {u"PostalText", u"PostalEdit", TextId{50}, true, FIELD(postalCode)},
};
#undef FIELD

}  // namespace

void CAddressPage::OnCreate(FrameParam) {
    constexpr f32 LIST_HEIGHT = 160;
    constexpr u32 LABEL_STYLES = CTLTEXT_STYLE_MIDDLE;
    constexpr UiChild CHILDREN[] = {
        {CHILD_EXPLANATION, u"AddressExplainText", UiCtlLabelProc, TextId{44}},
        {CHILD_COUNTRY_LABEL, u"CountryText", UiCtlSmallLabelProc, TextId{51}, LABEL_STYLES},
        {CHILD_ERROR, u"ErrorAddress", CtlTextProc, TextId{43}, CTLTEXT_STYLE_MIDDLE},
    };
    if (!CreateChildren(CHILDREN)) return;
    for (u32 i = 0; i < ArrayLength(FIELDS); ++i) {
        const Field & field = FIELDS[i];
        FrameCreate(Id(), LABEL_STYLES, CHILD_LABELS + i, UiCtlSmallLabelProc, TextEncode(field.text),
                    field.labelName);
        const FrameId edit = FrameCreate(Id(), CTL_EDIT_STYLE_ENABLE_IME, CHILD_EDITS + i, UiCtlEditProc,
                                         nullptr, field.editName);
        CtlEditSetMaxChars(edit, field.maxChars);
    }
    const FrameId list =
        FrameCreate(Id(), CTL_STYLE_TAB_STOP, CHILD_COUNTRY, UiCtlDropListProc, nullptr, u"CountryDroplist");
    UiCountriesFill(list);
    CtlDropListSetListExtent(list, LIST_HEIGHT);
    AddRuleIcon(CHILD_ICON, u"ErrorAddressImg");
    EnableClicks(CHILD_ERROR);
    FrameSetForm(Id(), u"ActCrAddress");
    FrameSubclass(Id(), ActDecorProc, ACT_DECOR_SECOND_IMAGE | ACT_DECOR_WARM_TINT);
}

void CAddressPage::OnNotify(const FrameNotifyMsg & notify) {
    if (notify.childCode == CHILD_ERROR && notify.Is<ChildPressed>()) FrameSetFocus(Child(CHILD_EDITS));
    if (notify.childCode == CHILD_COUNTRY && notify.Is<ListSelected>()) UpdateCompleteness(CHANGED_BY_PLAYER);
    if (notify.childCode < CHILD_EDITS) return;
    if (notify.Is<EditChanged>()) UpdateCompleteness(CHANGED_BY_PLAYER);
    if (notify.Is<EditEnter>()) Forward(notify);
}

void CAddressPage::UpdateCompleteness(ChangeSource source) {
    const auto HasText = [&](u32 field) { return CtlEditGetTextLength(Child(CHILD_EDITS + field)) != 0; };
    bool isComplete =
        GetSelectedCountry() != UI_NO_COUNTRY && (HasText(FIELD_LINE_1) || HasText(FIELD_LINE_2));
    for (u32 i = 0; i < ArrayLength(FIELDS); ++i)
        isComplete = isComplete && (HasText(i) || !FIELDS[i].isRequired);
    SetRuleIcon(CHILD_ICON, isComplete);
    Notify(FormChanged{.isComplete = isComplete && source == CHANGED_BY_PLAYER});
}

void CAddressPage::ReadAddress(GcAddress * address) const {
    *address = {};
    for (u32 i = 0; i < ArrayLength(FIELDS); ++i)
        CtlEditGetText(Child(CHILD_EDITS + i), FIELDS[i].getMember(*address), FIELDS[i].maxChars);
    if (GetSelectedCountry() != UI_NO_COUNTRY)
        StrCopy(address->country, ConstCountryGetCode(static_cast<u32>(GetSelectedCountry())),
                ArrayLength(address->country));
}

void CAddressPage::ShowAddress(GcAddress address) {
    const FrameId list = Child(CHILD_COUNTRY);
    for (u32 i = 0; i < ArrayLength(FIELDS); ++i)
        CtlEditSetText(Child(CHILD_EDITS + i), FIELDS[i].getMember(address));
    for (u32 i = 0; i < CtlDropListGetCount(list); ++i) {
        const uptr country = CtlDropListGetItemData(list, i);
        if (country == UI_NO_COUNTRY ||
            StrCmpI(ConstCountryGetCode(static_cast<u32>(country)), address.country))
            continue;
        CtlDropListSetSelection(list, i);
        break;
    }
    UpdateCompleteness(SHOWN_BY_PROGRAM);
}

void ActAddressProc(const FrameMsg & msg) { UiCtlInstanceProc<CAddressPage>(msg); }
void ActAddressRead(FrameId page, GcAddress * address) { CtlCall(page, &CAddressPage::ReadAddress, address); }
void ActAddressShow(FrameId page, const GcAddress & address) {
    CtlCall(page, &CAddressPage::ShowAddress, address);
}

// --- wizard

namespace {

class CAccountCreate final : public ActWizard {
private:
    enum Page : u32 {
        PAGE_ADDRESS,
        PAGE_EMAIL,
        PAGE_CREATE,  // never shown: sends the request
        PAGE_COUNT,
    };
    enum ChildCode : u32 {
        CHILD_ADDRESS,
        CHILD_EMAIL,
        CHILD_CREATE,
        CHILD_NEXT,
        CHILD_BACK,
    };

    void OnCreate(FrameParam) override;
    void OnFormChanged(u32 child, const FormChanged & form) {
        const u32 page = child == CHILD_ADDRESS ? PAGE_ADDRESS : PAGE_EMAIL;
        SetNextPage(page, form.isComplete ? page + 1 : UiInterfaceState::NONE);
    }
    void CreateOrGoToNextPage() {
        if (m_navigation.GetNext() == UiInterfaceState::NONE) return;
        m_navigation.Get() == PAGE_EMAIL ? CreateAccount() : GoToNextPage();
    }
    void GoToPreviousPage() {
        if (m_navigation.Get() == PAGE_ADDRESS) return FadeOutAndClose();
        m_navigation.SetState(PAGE_ADDRESS);
        ShowCurrentPage();
    }
    void CreateAccount();
    void OnGranted(const FrameMsgAppEvent &) override;
    void OnResume() override { m_isAccountCreated ? LogOutAndClose() : ShowCurrentPage(); }
    void OnRetry() override { CreateAccount(); }
    void LogOutAndClose() {
        GcLogout();
        FadeOutAndClose();
    }

    bool m_isAccountCreated = false;
};

}  // namespace

void CAccountCreate::OnCreate(FrameParam) {
    using Child = ActWizardChild;
    constexpr u32 ADDRESS_PAGE_BIT = 1 << PAGE_ADDRESS, EMAIL_PAGE_BIT = 1 << PAGE_EMAIL;
    static constexpr Child CHILDREN[] = {
        {{CHILD_ADDRESS, u"Address", ActAddressProc}, ADDRESS_PAGE_BIT, Child::INPUT_FORM},
        {{CHILD_EMAIL, u"Email", ActEmailProc}, EMAIL_PAGE_BIT, Child::INPUT_FORM},
        {{CHILD_CREATE, u"BtnCreate", UiCtlBtnProc, TextId{447}, CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_DEFAULT},
         EMAIL_PAGE_BIT,
         Child::NEEDS_NEXT_PAGE},
        {{CHILD_NEXT, u"BtnNext", StoreNextBtnProc}, ADDRESS_PAGE_BIT, Child::NEEDS_NEXT_PAGE},
        {{CHILD_BACK, u"BtnPrev", StoreBackBtnProc}, ADDRESS_PAGE_BIT | EMAIL_PAGE_BIT},
    };
    static constexpr ActWizardPage PAGE_ROWS[PAGE_COUNT] = {
        {TextId{75}, u"ActCreate-Base"}, {TextId{76}, u"ActCreate-Base"}, {TextId{76}, u"ActCreate-Base"}};
    for (const u32 page : {CHILD_ADDRESS, CHILD_EMAIL}) {
        HandleChild(page, &CAccountCreate::OnFormChanged);
        HandleChild<EditEnter>(page, &CAccountCreate::CreateOrGoToNextPage);
    }
    HandleChild(CHILD_CREATE, &CAccountCreate::CreateOrGoToNextPage);
    HandleChild(CHILD_NEXT, &CAccountCreate::CreateOrGoToNextPage);
    HandleChild(CHILD_BACK, &CAccountCreate::GoToPreviousPage);
    ShowFirstPage(CHILDREN, PAGE_ROWS, PAGE_ADDRESS);
}

void CAccountCreate::CreateAccount() {
    ActCredentials credentials;
    ActEmailReadCredentials(Child(CHILD_EMAIL), &credentials);
    WaitForAnswer(GC_EVENT_ACCOUNT_CREATED, GC_REQUEST_CREATE_ACCOUNT);
    GcCreateAccount(credentials.account, credentials.password);
}

void CAccountCreate::OnGranted(const FrameMsgAppEvent &) {
    constexpr TextId TEXT_CREATED{298};
    GcAddress address;
    ActAddressRead(Child(CHILD_ADDRESS), &address);
    GcSetAccountAddress(address);
    m_isAccountCreated = true;
    ShowText(TextEncode(TEXT_CREATED));
}

void ActFrCreateProc(const FrameMsg & msg) { UiCtlInstanceProc<CAccountCreate>(msg); }
