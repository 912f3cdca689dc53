// Makes an account: where the player lives, then his address and password.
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

// --- what the pages share

void ActDecorProc(const FrameMsg & msg) {
    constexpr SkinArt PICTURES[] = {SkinWhole(2212000, {256, 256}), SkinWhole(2212001, {256, 256})};
    constexpr u32 PLAIN = 0x30C8B48C, WARM = 0x38E0B070, COLD = 0x3090B0D0;
    constexpr f32 SIDE = 190, RIGHT = 0;
    if (msg.id == FrameMsgDraw::ID && msg.Data<FrameMsgDraw>().Has(FRAME_LAYER_BACKGROUND_3)) {
        const Rect2f & rect = msg.Data<FrameMsgDraw>().client;
        const f32 side = std::min({SIDE, rect.y1, rect.x1 - RIGHT}), x = rect.x1 - RIGHT;
        HGrModel model = nullptr;
        UiArtDraw(msg.frame, {x - side, rect.y1 - side, x, rect.y1},
                  PICTURES[msg.classFlags & ACT_DECOR_SECOND], FRAME_LAYER_BACKGROUND_3, UI_ART_COLORED,
                  &model);
        if (model) {
            GrModelSetColor(model, msg.classFlags & ACT_DECOR_WARM   ? WARM
                                   : msg.classFlags & ACT_DECOR_COLD ? COLD
                                                                     : PLAIN);
            HandleClose(model);
        }
    }
    FrameCallBaseProc(msg);
}

namespace {

template <class Page>                 // each class has its own pictures
class CPage : public UiCtlInstance {  // lines with a mark each, which tells whether they hold
public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = CtlDefDlgProc; }
    static void OnClassInit() { s_marks.Open(); }
    static void OnClassShutdown() { s_marks.Close(); }

protected:
    void AddMark(u32 child, const char16_t * name) {
        const CtlListImage image = {s_marks.Get(), SKIN_MARK_CROSS};
        FrameCreate(Id(), 0, child, CtlImageListProc, &image, name);
    }
    void SetMark(u32 child, bool holds) {
        CtlImageListSetIndex(Child(child), holds ? SKIN_MARK_TICK : SKIN_MARK_CROSS);
    }
    void MakeClickable(u32 line) { FrameSetMouseFlags(Child(line), FRAME_MOUSE_LEFT, FRAME_MOUSE_NONE); }

private:
    static inline UiArtList s_marks{SKIN_MARK};
};

// --- address and password

class CEmail final : public CPage<CEmail> {
public:
    void Read(ActCredentials * to) const {
        CtlEditGetText(Child(CHILD_ADDRESS), to->account, ArrayLength(to->account));
        CtlEditGetText(Child(CHILD_PASSWORD), to->password, ArrayLength(to->password));
    }

private:
    enum ChildCode : u32 {
        CHILD_EXPLAIN,
        CHILD_POLICY,
        CHILD_ADDRESS_LABEL,
        CHILD_ADDRESS,
        CHILD_ADDRESS_2_LABEL,
        CHILD_ADDRESS_2,
        CHILD_PASSWORD_LABEL,
        CHILD_PASSWORD,
        CHILD_PASSWORD_2_LABEL,
        CHILD_PASSWORD_2,
        CHILD_MARKS = 11,
        CHILD_ERRORS = 16,
    };
    enum Check : u32 {
        CHECK_ADDRESS,
        CHECK_ADDRESS_2,
        CHECK_PASSWORD,
        CHECK_PASSWORD_2,
        CHECKS,
    };
    static constexpr u32 PASSWORD_LEAST = 7;
    static constexpr u32 EDITS[CHECKS] = {CHILD_ADDRESS, CHILD_ADDRESS_2, CHILD_PASSWORD, CHILD_PASSWORD_2};

    void OnCreate(FrameParam) override;
    void OnNotify(const FrameNotifyMsg & notify) override;
    void CheckAll();
};

}  // namespace

void CEmail::OnCreate(FrameParam) {
    constexpr u32 ADDRESS = CTL_EDIT_STYLE_NO_WHITESPACE, PASSWORD = CTL_EDIT_STYLE_PASSWORD,
                  LABEL = CTLTEXT_STYLE_MIDDLE;
    constexpr TextId TEXT_PASSWORD_LEAST{297};
    constexpr struct {
        const char16_t * name;
        const char16_t * mark;
        TextId text;
    } ERRORS[CHECKS] = {{u"ErrorEmail", u"ErrorEmailImg", TextId{52}},
                        {u"ErrorEmailVerify", u"ErrorEmailVerifyImg", TextId{129}},
                        {u"ErrorPassword", u"ErrorPasswordImg", TEXT_PASSWORD_LEAST},
                        {u"ErrorPasswordVerify", u"ErrorPasswordVerifyImg", TextId{53}}};
    constexpr UiChild CHILDREN[] = {
        {CHILD_POLICY, u"EmailPolicyText", UiCtlLabelProc, TextId{54}},
        {CHILD_EXPLAIN, u"EmailExplain", CtlTextProc, TextId{31429}},
        {CHILD_ADDRESS_LABEL, u"EmailText", UiCtlSmallLabelProc, TextId{55}, LABEL},
        {CHILD_ADDRESS, u"EmailEdit", UiCtlEditProc, {}, ADDRESS},
        {CHILD_ADDRESS_2_LABEL, u"EmailVerifyText", UiCtlSmallLabelProc, TextId{56}, LABEL},
        {CHILD_ADDRESS_2, u"EmailVerifyEdit", UiCtlEditProc, {}, ADDRESS},
        {CHILD_PASSWORD_LABEL, u"PasswordText", UiCtlSmallLabelProc, TextId{172}, LABEL},
        {CHILD_PASSWORD, u"PasswordEdit", UiCtlEditProc, {}, PASSWORD},
        {CHILD_PASSWORD_2_LABEL, u"PasswordVerifyText", UiCtlSmallLabelProc, TextId{57}, LABEL},
        {CHILD_PASSWORD_2, u"PasswordVerifyEdit", UiCtlEditProc, {}, PASSWORD},
    };
    if (!CreateChildren(CHILDREN)) return;
    for (u32 check = 0; check < CHECKS; ++check) {
        const auto & error = ERRORS[check];
        AddMark(CHILD_MARKS + check, error.mark);
        FrameCreate(Id(), CTLTEXT_STYLE_MIDDLE, CHILD_ERRORS + check, CtlTextProc,
                    TextEncode(error.text, {{TEXT_NUM1, PASSWORD_LEAST}}), error.name);
        MakeClickable(CHILD_ERRORS + check);
        CtlEditSetMaxChars(Child(EDITS[check]),
                           check < CHECK_PASSWORD ? ACCOUNT_NAME_CHARS : ACT_PASSWORD_CHARS);
    }
    FrameSetForm(Id(), u"ActCrEmail");
    FrameSubclass(Id(), ActDecorProc, ACT_DECOR_WARM);
}

void CEmail::OnNotify(const FrameNotifyMsg & notify) {
    if (notify.childCode >= CHILD_ERRORS) {
        if (notify.Is<ChildPressed>()) FrameSetFocus(Child(EDITS[notify.childCode - CHILD_ERRORS]));
        return;
    }
    if (std::find(EDITS, EDITS + CHECKS, notify.childCode) == EDITS + CHECKS) return;
    if (notify.Is<EditChanged>()) CheckAll();
    if (notify.Is<EditEnter>()) Forward(notify);
}

void CEmail::CheckAll() {
    struct Typed {
        char16_t text[CHECKS][ACT_PASSWORD_CHARS];
        ~Typed() { MemWipe(this, sizeof *this); }
    } typed;
    char16_t checked[ACCOUNT_NAME_CHARS];
    for (u32 i = 0; i < CHECKS; ++i)
        CtlEditGetText(Child(EDITS[i]), typed.text[i], ArrayLength(typed.text[i]));
    const auto Same = [&](u32 a, u32 b) { return !StrCmp(typed.text[a], typed.text[b]); };
    const bool isAddress = !GmValidateEmail(checked, typed.text[CHECK_ADDRESS], ArrayLength(checked), 0);
    const bool isLong = StrLen(typed.text[CHECK_PASSWORD]) >= PASSWORD_LEAST;
    const bool holds[CHECKS] = {isAddress, isAddress && Same(CHECK_ADDRESS, CHECK_ADDRESS_2), isLong,
                                isLong && Same(CHECK_PASSWORD, CHECK_PASSWORD_2)};
    for (u32 i = 0; i < CHECKS; ++i) SetMark(CHILD_MARKS + i, holds[i]);
    Notify(FormChanged{std::count(holds, holds + CHECKS, true) == CHECKS});
}

void ActEmailProc(const FrameMsg & msg) { UiCtlInstanceProc<CEmail>(msg); }
void ActEmailRead(FrameId page, ActCredentials * credentials) { CtlCall(page, &CEmail::Read, credentials); }

// --- where he lives

namespace {

class CAddress final : public CPage<CAddress> {
public:
    void Read(GcAddress * to) const;
    void Write(GcAddress address);

private:
    enum ChildCode : u32 {
        CHILD_EXPLAIN,
        CHILD_COUNTRY_LABEL,
        CHILD_COUNTRY,
        CHILD_MARK,
        CHILD_ERROR,
        CHILD_LABELS,
        CHILD_EDITS = CHILD_LABELS + 10,
    };
    struct Field {
        const char16_t * label;
        const char16_t * edit;
        TextId text;
        bool isNeeded;
        u32 chars;
        char16_t * (*in)(GcAddress & address);
    };
    static const Field FIELDS[6];
    enum FieldIndex : u32 {
        FIELD_LINE_1 = 2,
        FIELD_LINE_2,
    };

    void OnCreate(FrameParam) override;
    void OnNotify(const FrameNotifyMsg & notify) override;
    void Check(bool isChanged);
    uptr Country() const {
        const u32 chosen = CtlDropListGetSelection(Child(CHILD_COUNTRY));
        return chosen == CTLDROPLIST_NONE ? UI_NO_COUNTRY
                                          : CtlDropListGetItemData(Child(CHILD_COUNTRY), chosen);
    }
};

#define FIELD(name)                                                                                          \
    sizeof GcAddress::name / sizeof(char16_t), [](GcAddress & address) -> char16_t * { return address.name; }
const CAddress::Field CAddress::FIELDS[] = {
    {u"NameFirstText", u"NameFirstEdit", TextId{45}, true, FIELD(firstName)},
    {u"NameLastText", u"NameLastEdit", TextId{46}, true, FIELD(lastName)},
    {u"Address1Text", u"Address1Edit", TextId{47}, false, FIELD(line1)},
    {u"Address2Text", u"Address2Edit", TextId{48}, false, FIELD(line2)},
    {u"CityText", u"CityEdit", TextId{49}, true, FIELD(city)},
    {u"PostalText", u"PostalEdit", TextId{50}, true, FIELD(postalCode)},
};
#undef FIELD

}  // namespace

void CAddress::OnCreate(FrameParam) {
    constexpr f32 LIST_HEIGHT = 160;
    constexpr u32 LABEL = CTLTEXT_STYLE_MIDDLE;
    constexpr UiChild CHILDREN[] = {
        {CHILD_EXPLAIN, u"AddressExplainText", UiCtlLabelProc, TextId{44}},
        {CHILD_COUNTRY_LABEL, u"CountryText", UiCtlSmallLabelProc, TextId{51}, LABEL},
        {CHILD_ERROR, u"ErrorAddress", CtlTextProc, TextId{43}, CTLTEXT_STYLE_MIDDLE},
    };
    if (!CreateChildren(CHILDREN)) return;
    for (u32 i = 0; i < ArrayLength(FIELDS); ++i) {
        const Field & field = FIELDS[i];
        FrameCreate(Id(), LABEL, CHILD_LABELS + i, UiCtlSmallLabelProc, TextEncode(field.text), field.label);
        const FrameId edit =
            FrameCreate(Id(), CTL_EDIT_STYLE_ENABLE_IME, CHILD_EDITS + i, UiCtlEditProc, nullptr, field.edit);
        CtlEditSetMaxChars(edit, field.chars);
    }
    const FrameId list =
        FrameCreate(Id(), CTL_STYLE_TAB_STOP, CHILD_COUNTRY, UiCtlDropListProc, nullptr, u"CountryDroplist");
    UiCountriesFill(list);
    CtlDropListSetListExtent(list, LIST_HEIGHT);
    AddMark(CHILD_MARK, u"ErrorAddressImg");
    MakeClickable(CHILD_ERROR);
    FrameSetForm(Id(), u"ActCrAddress");
    FrameSubclass(Id(), ActDecorProc, ACT_DECOR_SECOND | ACT_DECOR_WARM);
}

void CAddress::OnNotify(const FrameNotifyMsg & notify) {
    if (notify.childCode == CHILD_ERROR && notify.Is<ChildPressed>()) FrameSetFocus(Child(CHILD_EDITS));
    if (notify.childCode == CHILD_COUNTRY && notify.Is<ListSelected>()) Check(true);
    if (notify.childCode < CHILD_EDITS) return;
    if (notify.Is<EditChanged>()) Check(true);
    if (notify.Is<EditEnter>()) Forward(notify);
}

void CAddress::Check(bool isChanged) {
    const auto Has = [&](u32 field) { return CtlEditGetTextLength(Child(CHILD_EDITS + field)) != 0; };
    bool holds = Country() != UI_NO_COUNTRY && (Has(FIELD_LINE_1) || Has(FIELD_LINE_2));
    for (u32 i = 0; i < ArrayLength(FIELDS); ++i) holds = holds && (Has(i) || !FIELDS[i].isNeeded);
    SetMark(CHILD_MARK, holds);
    Notify(FormChanged{holds && isChanged});
}

void CAddress::Read(GcAddress * to) const {
    *to = {};
    for (u32 i = 0; i < ArrayLength(FIELDS); ++i)
        CtlEditGetText(Child(CHILD_EDITS + i), FIELDS[i].in(*to), FIELDS[i].chars);
    if (Country() != UI_NO_COUNTRY)
        StrCopy(to->country, ConstCountryGetCode(static_cast<u32>(Country())), ArrayLength(to->country));
}

void CAddress::Write(GcAddress address) {
    const FrameId list = Child(CHILD_COUNTRY);
    for (u32 i = 0; i < ArrayLength(FIELDS); ++i)
        CtlEditSetText(Child(CHILD_EDITS + i), FIELDS[i].in(address));
    for (u32 i = 0; i < CtlDropListGetCount(list); ++i) {
        const uptr country = CtlDropListGetItemData(list, i);
        if (country == UI_NO_COUNTRY ||
            StrCmpI(ConstCountryGetCode(static_cast<u32>(country)), address.country))
            continue;
        CtlDropListSetSelection(list, i);
        break;
    }
    Check(false);
}

void ActAddressProc(const FrameMsg & msg) { UiCtlInstanceProc<CAddress>(msg); }
void ActAddressRead(FrameId page, GcAddress * address) { CtlCall(page, &CAddress::Read, address); }
void ActAddressWrite(FrameId page, const GcAddress & address) { CtlCall(page, &CAddress::Write, address); }

// --- the wizard

namespace {

class CCreate final : public ActWizard {
private:
    enum Page : u32 {
        PAGE_ADDRESS,
        PAGE_EMAIL,
        PAGE_CREATE,  // never shown: the server makes the account
        PAGES,
    };
    enum ChildCode : u32 {
        CHILD_ADDRESS,
        CHILD_EMAIL,
        CHILD_CREATE,
        CHILD_NEXT,
        CHILD_BACK,
    };

    void OnCreate(FrameParam) override;
    void OnForm(u32 child, const FormChanged & form) {  // also while it goes, and the next page is there
        const u32 page = child == CHILD_ADDRESS ? PAGE_ADDRESS : PAGE_EMAIL;
        SetNextOf(page, form.isComplete ? page + 1 : UiInterfaceState::NONE);
    }
    void GoOn() {
        if (m_way.GetNext() == UiInterfaceState::NONE) return;
        m_way.Get() == PAGE_EMAIL ? Create() : Next();
    }
    void GoBack() {
        if (m_way.Get() == PAGE_ADDRESS) return End();
        m_way.SetState(PAGE_ADDRESS);
        Refresh();
    }
    void Create();
    void OnGranted(const FrameMsgAppEvent &) override;
    void OnBack() override { m_isDone ? Leave() : Refresh(); }
    void OnRetry() override { Create(); }
    void Leave() {
        GcLogout();
        End();
    }

    bool m_isDone = false;
};

}  // namespace

void CCreate::OnCreate(FrameParam) {
    using Child = ActWizardChild;
    constexpr u32 ADDRESS = 1 << PAGE_ADDRESS, EMAIL = 1 << PAGE_EMAIL;
    static constexpr Child CHILDREN[] = {
        {{CHILD_ADDRESS, u"Address", ActAddressProc}, ADDRESS, Child::FORM},
        {{CHILD_EMAIL, u"Email", ActEmailProc}, EMAIL, Child::FORM},
        {{CHILD_CREATE, u"BtnCreate", UiCtlBtnProc, TextId{447}, CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_DEFAULT},
         EMAIL,
         Child::NEEDS_NEXT},
        {{CHILD_NEXT, u"BtnNext", StoreNextBtnProc}, ADDRESS, Child::NEEDS_NEXT},
        {{CHILD_BACK, u"BtnPrev", StoreBackBtnProc}, ADDRESS | EMAIL},
    };
    static constexpr ActWizardPage PAGE_ROWS[PAGES] = {
        {TextId{75}, u"ActCreate-Base"}, {TextId{76}, u"ActCreate-Base"}, {TextId{76}, u"ActCreate-Base"}};
    for (const u32 page : {CHILD_ADDRESS, CHILD_EMAIL}) {
        HandleChild(page, &CCreate::OnForm);
        HandleChild<EditEnter>(page, &CCreate::GoOn);
    }
    HandleChild(CHILD_CREATE, &CCreate::GoOn);
    HandleChild(CHILD_NEXT, &CCreate::GoOn);
    HandleChild(CHILD_BACK, &CCreate::GoBack);
    Begin(CHILDREN, PAGE_ROWS, PAGE_ADDRESS);
}

void CCreate::Create() {
    ActCredentials who;
    ActEmailRead(Child(CHILD_EMAIL), &who);
    WaitForAnswer(GC_EVENT_ACCOUNT_CREATED, GC_REQUEST_CREATE_ACCOUNT);
    GcCreateAccount(who.account, who.password);
}

void CCreate::OnGranted(const FrameMsgAppEvent &) {
    constexpr TextId TEXT_CREATED{298};
    GcAddress address;
    ActAddressRead(Child(CHILD_ADDRESS), &address);
    GcSetAccountAddress(address);
    m_isDone = true;
    ShowText(TextEncode(TEXT_CREATED));
}

void ActFrCreateProc(const FrameMsg & msg) { UiCtlInstanceProc<CCreate>(msg); }
