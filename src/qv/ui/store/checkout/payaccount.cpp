// The two pages to create a payment account: personal details, then login name and password.
#include "base/os/system/ostime.h"
#include "base/rtl/str.h"
#include "base/rtl/time.h"
#include "net/gamelib/gmmail.h"
#include "qv/ui/controls/edit/uictledit.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictllist.h"
#include "qv/ui/store/checkout/checkout.h"
#include "qv/ui/store/checkout/payform.h"
#include "qv/ui/store/storecontrols.h"

namespace {

// Setting bit 32 maps ASCII capitals to small letters, so one range check covers both: 'Q' (0x51)
// becomes 'q' (0x71), while '@' (0x40) becomes 0x60, just below 'a'. Accented letters do not
// count.
bool IsLetter(char16_t character) { return (character | 32) >= u'a' && (character | 32) <= u'z'; }

// Collects the personal half of a GcShopAccount. An input re-evaluates all rules, updates an error
// line for each and reports the combined result; the typed data stays in the controls until a
// PayRecordQuery asks for it.
class CPersonForm final : public PayForm {
    enum ChildCode : u32 {
        CHILD_COUNTRY = 1,
        CHILD_MONTH,
        CHILD_DAY,
        CHILD_YEAR,
        CHILD_STATE,
        CHILD_FEMALE,
        CHILD_MALE,
        CHILD_FIRST_NAME,
        CHILD_LAST_NAME,
        CHILD_STREET,
        CHILD_STREET_2,
        CHILD_CITY,
        CHILD_POSTAL,
        CHILD_OTHER_STATE,
        CHILD_PHONE,
        CHILD_MAIL,
        CHILD_HEADING = 19,
        CHILD_HINT,
        // Base code of the error lines: the five rules occupy 23 to 27, so a child added later
        // must stay clear of that range.
        CHILD_RULES = 23,
    };
    // Indexes both the texts in OnCreate and the results in UpdateRowsAndNotify. Reordering the
    // values means reordering both arrays, or an error line would show the text of another rule.
    enum Rule : u32 {
        RULE_NAMES,
        RULE_AGE,
        RULE_ADDRESS,
        RULE_PHONE,
        RULE_MAIL,
        RULE_COUNT,
    };

    void OnCreate(FrameParam) override;
    void OnFieldInput(u32 child) override;
    PayRegionLists RegionLists() const { return {Child(CHILD_COUNTRY), Child(CHILD_STATE)}; }
    i32 GetSelectedNumber(u32 list) const { return static_cast<i32>(PayGetSelectedData(Child(list))); }
    void UpdateRowsAndNotify();
    bool HasMinAge() const;
    bool HasCompleteAddress() const;
    bool HasValidPhone() const;
    bool HasValidMail() const;
    void RemoveInvalidPhoneChars();
    void CopyInputToAccount(const PayRecordQuery<GcShopAccount> & query);
};

// Collects the other half of the same GcShopAccount. It has no rows that come and go, so an input
// only has to refresh the three error lines and report completeness.
class CNewLoginForm final : public PayForm {
    enum ChildCode : u32 {
        CHILD_WANTS_NEWS = 1,
        CHILD_LOGIN,
        CHILD_PASSWORD,
        CHILD_REPEATED_PASSWORD,
        CHILD_QUESTION,
        CHILD_ANSWER,
        CHILD_HEADING,
        CHILD_HINT,
        CHILD_NOTE,
        CHILD_QUESTION_NOTE,
        // The lines take 11 to 13, directly after the other codes, so a new child needs a code
        // outside that range.
        CHILD_RULES = 11,
    };
    static constexpr u32 RULE_COUNT = 3;

    void OnCreate(FrameParam) override;
    void OnFieldInput(u32 child) override;
    bool IsLoginValid() const;
    bool IsPasswordValid() const;
    void CopyInputToAccount(const PayRecordQuery<GcShopAccount> & query);
};

}  // namespace

// --- personal details ---------------------------------------------------------------------------------------

static constexpr i32 MIN_AGE = 13;
static constexpr TextId TEXT_HINT{34873};

void CPersonForm::OnCreate(FrameParam) {
    constexpr u32 TEXT_STYLES = CTL_EDIT_STYLE_ENABLE_IME, FIRST_YEAR = 1900, DAYS = 31;
    constexpr TextId TEXT_HEADING{40398}, TEXT_BIRTHDAY{34871}, TEXT_SEX{34875}, TEXT_COUNTRY{36097},
        TEXT_STATE{36096},
        TEXT_SEXES[] = {TextId{420}, TextId{421}},
        TEXT_RULES[RULE_COUNT] = {TextId{41043}, TextId{44248}, TextId{41046}, TextId{41045}, TextId{41044}};
    TimeDesc now;
    TimeToLocalDesc(TimeGetRealTime(), &now);
    AddText(CHILD_HEADING, TEXT_HEADING, KIND_HEADING);
    AddText(CHILD_HINT, TEXT_HINT);
    // child, name, label, maximum length, styles
    AddField({CHILD_FIRST_NAME, u"EditFirstName", TextId{34867}, 28, TEXT_STYLES});
    AddField({CHILD_LAST_NAME, u"EditLastName", TextId{34868}, 28, TEXT_STYLES});
    FrameCreate(Id(), CTLBTN_STYLE_RADIO | CTLBTN_STYLE_GROUP, CHILD_FEMALE, UiCtlBtnProc,
                TextEncode(TEXT_SEXES[0]), u"Option1");
    FrameCreate(Id(), CTLBTN_STYLE_RADIO, CHILD_MALE, UiCtlBtnProc, TextEncode(TEXT_SEXES[1]), u"Option2");
    AddRow({CHILD_FEMALE, CHILD_MALE}, TEXT_SEX);
    PayFillMonths(AddList(CHILD_MONTH, u"BirthMonth", TEXT_NONE));
    PayFillNumbers(AddList(CHILD_DAY, u"BirthDay", TEXT_NONE), 1, DAYS);
    // The list ends at the latest year in which someone can already have reached the minimum age,
    // for example 2017 in 2030. Whoever was born in that year may still be 12, so HasMinAge has to
    // check the day as well.
    PayFillNumbers(AddList(CHILD_YEAR, u"BirthYear", TEXT_NONE), FIRST_YEAR,
                   static_cast<u32>(now.year - MIN_AGE));
    AddRow({CHILD_MONTH, CHILD_DAY, CHILD_YEAR}, TEXT_BIRTHDAY);
    AddField({CHILD_STREET, u"EditStreet", TextId{34872}, 32, TEXT_STYLES});
    AddField({CHILD_STREET_2, u"EditStreet2", TEXT_EMPTY, 32, TEXT_STYLES});
    AddField({CHILD_CITY, u"EditCity", TextId{36095}, 28, TEXT_STYLES});
    AddField({CHILD_POSTAL, u"EditPostal", TextId{34887}, 12});
    UiCountriesFill(AddList(CHILD_COUNTRY, u"Country", TEXT_COUNTRY));
    PayFillUsStates(AddList(CHILD_STATE, u"State", TEXT_STATE));
    AddField({CHILD_OTHER_STATE, u"EditOtherState", TextId{40399}, 32, TEXT_STYLES});
    AddField({CHILD_PHONE, u"EditPhone", TextId{34874}, 18});
    AddField({CHILD_MAIL, u"EditMail", TextId{34876}, 50});
    for (u32 rule = 0; rule < RULE_COUNT; ++rule) AddRule(CHILD_RULES + rule, TEXT_RULES[rule]);
    Handle<PayRecordQuery<GcShopAccount>>(&CPersonForm::CopyInputToAccount);
    // Has to come last, because it reads the lists and fields created above. It hides the state
    // rows that do not apply and puts the error lines into their first state.
    UpdateRowsAndNotify();
}

void CPersonForm::OnFieldInput(u32 child) {
    // Filtered before the rules are checked, so that HasValidPhone sees the text that remains in
    // the field.
    if (child == CHILD_PHONE) RemoveInvalidPhoneChars();
    UpdateRowsAndNotify();
}

void CPersonForm::UpdateRowsAndNotify() {
    // Both rows are set before the rules are evaluated, since HasCompleteAddress asks whether the
    // row for the other state is shown.
    ShowRow(CHILD_STATE, RegionLists().IsInUs());
    ShowRow(CHILD_OTHER_STATE, RegionLists().IsOtherStateSelected());
    const bool isFulfilled[RULE_COUNT] = {HasText(CHILD_FIRST_NAME) && HasText(CHILD_LAST_NAME), HasMinAge(),
                                          HasCompleteAddress(), HasValidPhone(), HasValidMail()};
    bool isComplete = true;
    // Runs through all rules even after one has failed, because each line must be switched on or
    // off.
    for (u32 rule = 0; rule < RULE_COUNT; ++rule) {
        StoreErrorLineSetError(Child(CHILD_RULES + rule), !isFulfilled[rule]);
        isComplete = isComplete && isFulfilled[rule];
    }
    Notify(FormChanged{isComplete});
}

// False for days that do not exist, such as 31 February.
bool CPersonForm::HasMinAge() const {
    TimeDesc now;
    const TimeDesc birth = {.year = GetSelectedNumber(CHILD_YEAR),
                            .month = GetSelectedNumber(CHILD_MONTH),
                            .day = GetSelectedNumber(CHILD_DAY)};
    TimeToLocalDesc(TimeGetRealTime(), &now);
    // A 0 counts as not chosen yet. The conversion then rejects combinations that the three
    // independent lists allow but the calendar does not.
    if (!birth.year || !birth.month || !birth.day || !DescToTime(birth)) return false;
    // On 10 May 2030, a birth on 10 May 2017 gives 13 - 0 = 13 and passes; one on 11 May 2017
    // gives 13 - 1 = 12 and fails, as the birthday is still to come.
    const bool hadBirthday = birth.month < now.month || (birth.month == now.month && birth.day <= now.day);
    return now.year - birth.year - !hadBirthday >= MIN_AGE;
}

bool CPersonForm::HasCompleteAddress() const {
    // The second street line is optional and therefore not tested. The other state counts only
    // while its row is shown; otherwise an invisible field would keep the form incomplete.
    return HasText(CHILD_STREET) && HasText(CHILD_POSTAL) && HasText(CHILD_CITY) &&
           RegionLists().HasCountry() && (!IsRowShown(CHILD_OTHER_STATE) || HasText(CHILD_OTHER_STATE));
}

void CPersonForm::RemoveInvalidPhoneChars() {
    // The field accepts 18 characters, so the text and its terminator fit. The filtered copy can
    // only be shorter or equal and needs no check of its own.
    char16_t typedPhone[20], filteredPhone[20];
    u32 filteredChars = 0;
    ReadField(CHILD_PHONE, typedPhone);
    for (const char16_t * character = typedPhone; *character; ++character)
        if ((*character >= u'0' && *character <= u'9') || StrChr(u" ()+-/X\\x", *character))
            filteredPhone[filteredChars++] = *character;
    filteredPhone[filteredChars] = 0;
    // Written back only if something was removed. Filtered text passes the filter unchanged, so a
    // further input event would not set it again.
    if (StrCmp(typedPhone, filteredPhone)) CtlEditSetText(Child(CHILD_PHONE), filteredPhone);
    // Personal data is not left behind on the stack; the other checks below wipe their copies for
    // the same reason.
    MemWipe(typedPhone, sizeof typedPhone);
    MemWipe(filteredPhone, sizeof filteredPhone);
}

bool CPersonForm::HasValidPhone() const {
    constexpr u32 MIN_DIGITS = 9;
    char16_t phone[20];
    u32 digitCount = 0;
    ReadField(CHILD_PHONE, phone);
    // Counts digits and skips separators: "(123) 456-789" has nine and passes, while "123-4567"
    // has seven and fails, although both survive the filter.
    for (const char16_t * character = phone; *character; ++character)
        digitCount += *character >= u'0' && *character <= u'9';
    MemWipe(phone, sizeof phone);
    return digitCount >= MIN_DIGITS;
}

bool CPersonForm::HasValidMail() const {
    char16_t mail[ACCOUNT_NAME_CHARS], normalized[ACCOUNT_NAME_CHARS];
    ReadField(CHILD_MAIL, mail);
    // The validation returns 0 for success, hence the negation. Its normalized form is required as
    // output but dropped here; CopyInputToAccount reads the address from the field again.
    const bool isValid = !GmValidateEmail(normalized, mail, ArrayLength(normalized), GM_MAIL_STRICT);
    MemWipe(mail, sizeof mail);
    MemWipe(normalized, sizeof normalized);
    return isValid;
}

void CPersonForm::CopyInputToAccount(const PayRecordQuery<GcShopAccount> & query) {
    // Fills the record without validating it again, so the caller should rely on the last
    // FormChanged. Members that belong to the login page are left untouched, which lets both pages
    // fill one record in turn.
    GcShopAccount & account = query.record;
    account.birthYear = static_cast<u32>(GetSelectedNumber(CHILD_YEAR));
    account.birthMonth = static_cast<u32>(GetSelectedNumber(CHILD_MONTH));
    account.birthDay = static_cast<u32>(GetSelectedNumber(CHILD_DAY));
    account.isFemale = CtlBtnIsChecked(Child(CHILD_FEMALE));
    ReadField(CHILD_FIRST_NAME, account.firstName);
    ReadField(CHILD_LAST_NAME, account.lastName);
    ReadField(CHILD_STREET, account.street);
    ReadField(CHILD_STREET_2, account.street2);
    ReadField(CHILD_CITY, account.city);
    ReadField(CHILD_OTHER_STATE, account.otherState);
    ReadField(CHILD_POSTAL, account.postalCode);
    ReadField(CHILD_PHONE, account.phone);
    ReadField(CHILD_MAIL, account.email);
    StrCopy(account.country, RegionLists().GetCountry(), ArrayLength(account.country));
    StrCopy(account.state, RegionLists().GetState(), ArrayLength(account.state));
}

void PayPersonProc(const FrameMsg & msg) { UiCtlInstanceProc<CPersonForm>(msg); }

// --- login name and password ----------------------------------------------------------------------------------

void CNewLoginForm::OnCreate(FrameParam) {
    // The styles restrict what can be typed; lengths and the required kinds of characters are
    // checked in IsLoginValid and IsPasswordValid. The maximum of 13 characters for a password
    // fits the buffers of 16 there.
    constexpr u32 PASSWORD_STYLES = CTL_EDIT_STYLE_PASSWORD | CTL_EDIT_STYLE_NO_WHITESPACE,
                  LOGIN_STYLES = CTL_EDIT_STYLE_ALPHA | CTL_EDIT_STYLE_NUMERIC,
                  TEXT_STYLES = CTL_EDIT_STYLE_ENABLE_IME;
    constexpr TextId TEXT_HEADING{40396}, TEXT_NOTE{40395}, TEXT_QUESTION_NOTE{40394}, TEXT_WANTS_NEWS{40397},
        TEXT_RULES[RULE_COUNT] = {TextId{36300}, TextId{36301}, TextId{36302}};
    AddText(CHILD_HEADING, TEXT_HEADING, KIND_HEADING);
    AddText(CHILD_HINT, TEXT_HINT);
    AddText(CHILD_NOTE, TEXT_NOTE);
    // child, name, label, maximum length, styles
    AddField({CHILD_LOGIN, u"EditLogin", TextId{34877}, 12, LOGIN_STYLES});
    AddField({CHILD_PASSWORD, u"EditPassword", TextId{34878}, 13, PASSWORD_STYLES});
    AddField({CHILD_REPEATED_PASSWORD, u"EditPassword2", TextId{36098}, 13, PASSWORD_STYLES});
    AddText(CHILD_QUESTION_NOTE, TEXT_QUESTION_NOTE);
    AddField({CHILD_QUESTION, u"EditQuestion", TextId{34869}, 255, TEXT_STYLES});
    AddField({CHILD_ANSWER, u"EditAnswer", TextId{34870}, 32, TEXT_STYLES});
    FrameCreate(Id(), CTLBTN_STYLE_TOGGLE, CHILD_WANTS_NEWS, UiCtlBtnProc, TextEncode(TEXT_WANTS_NEWS),
                u"Agrees");
    AddRow({CHILD_WANTS_NEWS});
    for (u32 rule = 0; rule < RULE_COUNT; ++rule) AddRule(CHILD_RULES + rule, TEXT_RULES[rule]);
    // Unlike the page for personal details, this one does not evaluate its rules on creation; the
    // first notification comes with the first input.
    Handle<PayRecordQuery<GcShopAccount>>(&CNewLoginForm::CopyInputToAccount);
}

void CNewLoginForm::OnFieldInput(u32) {
    constexpr u32 MIN_QUESTION_CHARS = 3;
    // Input events on a disabled form neither change the error lines nor notify the window.
    if (!FrameIsEnabled(Id())) return;
    const bool hasQuestion =
        CtlEditGetTextLength(Child(CHILD_QUESTION)) >= MIN_QUESTION_CHARS && HasText(CHILD_ANSWER);
    // In the order of TEXT_RULES in OnCreate, since the index selects the error line.
    const bool isFulfilled[RULE_COUNT] = {IsLoginValid(), IsPasswordValid(), hasQuestion};
    for (u32 rule = 0; rule < RULE_COUNT; ++rule)
        StoreErrorLineSetError(Child(CHILD_RULES + rule), !isFulfilled[rule]);
    Notify(FormChanged{.isComplete = isFulfilled[0] && isFulfilled[1] && isFulfilled[2]});
}

bool CNewLoginForm::IsLoginValid() const {
    constexpr u32 MIN_CHARS = 5;
    char16_t login[36];
    ReadField(CHILD_LOGIN, login);
    // "abc12" is accepted; "1abcd" fails on its first character and "abc1" on its length. For an
    // empty field the length test already decides.
    return StrLen(login) >= MIN_CHARS && IsLetter(login[0]);
}

bool CNewLoginForm::IsPasswordValid() const {
    constexpr u32 MIN_CHARS = 8;
    char16_t password[16], repeatedPassword[16];
    bool hasNonLetter = false;
    ReadField(CHILD_PASSWORD, password);
    ReadField(CHILD_REPEATED_PASSWORD, repeatedPassword);
    for (const char16_t * character = password; *character; ++character)
        hasNonLetter = hasNonLetter || !IsLetter(*character);
    // "abcdefg1" meets the conditions on length and characters. "abcdefgh" lacks a character that
    // is not a letter, and "1abcdefg" does not start with one.
    const bool isValid = StrLen(password) >= MIN_CHARS && IsLetter(password[0]) && hasNonLetter &&
                         !StrCmpI(password, repeatedPassword);
    MemWipe(password, sizeof password);
    MemWipe(repeatedPassword, sizeof repeatedPassword);
    return isValid;
}

void CNewLoginForm::CopyInputToAccount(const PayRecordQuery<GcShopAccount> & query) {
    GcShopAccount & account = query.record;
    ReadField(CHILD_LOGIN, account.login);
    // The repeated password is not copied: it serves only for the comparison in IsPasswordValid.
    ReadField(CHILD_PASSWORD, account.password);
    ReadField(CHILD_QUESTION, account.question);
    ReadField(CHILD_ANSWER, account.answer);
    account.wantsNewsMail = CtlBtnIsChecked(Child(CHILD_WANTS_NEWS));
}

void PayLoginProc(const FrameMsg & msg) { UiCtlInstanceProc<CNewLoginForm>(msg); }
