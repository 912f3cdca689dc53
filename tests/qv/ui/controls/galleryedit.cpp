// Renders text fields and their popups to images, for visual inspection; tests completion and input methods.
#include "base/os/input/ime.h"
#include "engine/frame/frameint.h"
#include "qv/ui/controls/edit/uictledit.h"
#include "qv/ui/controls/edit/uictlime.h"
#include "testlib/textservices.h"
#include "testlib/uiharness.h"

static void BackgroundProc(const FrameMsg & msg) {
    if (msg.id == FrameMsgDraw::ID && msg.Data<FrameMsgDraw>().Has(FRAME_LAYER_BACKGROUND))
        FrameContentAddColor(msg.frame, msg.Data<FrameMsgDraw>().outerRect, 0xFF171B22,
                             FRAME_LAYER_BACKGROUND);
}

// Keeps the harness and the frames of one test together. As a member, the harness is constructed
// before the constructor body creates the background frame.
class Fields {
public:
    Fields() { m_background = FrameCreate(FRAME_ROOT, FRAME_STYLE_FILL_PARENT, 1, BackgroundProc); }

    // A null text leaves the text alone, which is needed for controls that are no edit fields,
    // such as the candidate row; an empty string is still set.
    FrameId Add(FrameProc proc, u32 styles, const Rect2f & rect, const char16_t * text,
                FrameParam param = nullptr) {
        const FrameId field = FrameCreate(m_background, styles, ++m_codes, proc, param);
        FrameSetRect(field, {rect.x0, rect.y0}, {rect.x1 - rect.x0, rect.y1 - rect.y0});
        if (text) CtlEditSetText(field, text);
        return field;
    }
    // Waits first, so that the field has settled before it gets the focus.
    void Focus(FrameId field) {
        harness.WaitUntilStill();
        FrameSetFocus(field);
    }

    UiHarness harness;

private:
    FrameId m_background;
    u32 m_codes = 0;
};

static bool s_isCapsLockOn;
// Must keep external linkage and this signature, or it would no longer take the place of the other
// definition.
bool OsIsCapsLockOn() { return s_isCapsLockOn; }  // replaces the real function

static const CodedChar * Text(const char16_t * text) { return TextEncode(TEXT_PLAIN, {{TEXT_STR1, text}}); }

TEST(UiControlsGallery, Edits) {
    Fields fields;
    f32 y = 700;
    // Braces evaluate from left to right, so y is lowered by 40 before the upper edge is computed
    // from it. The first call gives {60, 660, 360, 686}.
    const auto line = [&] { return Rect2f{60, y -= 40, 360, y + 26}; };
    fields.Add(UiCtlEditProc, 0, line(), u"The road to the lake");
    FrameEnable(fields.Add(UiCtlEditProc, 0, line(), u"Not now"), false);
    CtlEditSetHintText(fields.Add(UiCtlEditProc, 0, line(), u""), Text(u"Name of a friend"));
    const UiLabeledEdit labeled = {0, Text(u"Guild")};
    fields.Add(UiCtlLabeledEditProc, 0, line(), u"Keepers of the Salt", &labeled);
    const FrameId marked = fields.Add(UiCtlEditProc, 0, line(), u"Wrong let7ers 9");
    // One entry for each character of the text above: the marks at index 9 and 14 fall on the
    // digits 7 and 9. The array has to be kept as long as the text, 15 entries.
    const u32 highlights[] = {0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};
    CtlEditSetHighlights(marked, ArrayLength(highlights), highlights);
    fields.Add(UiCtlEditProc, CTL_EDIT_STYLE_PASSWORD, line(), u"secret");
    fields.Add(CtlEditProc, 0, line(), u"without the skin");
    // Taller than one line and filled with more than it can show, so the scroll bar appears in the
    // picture.
    fields.Add(
        UiCtlEditProc, CTL_EDIT_STYLE_MULTILINE, {60, 200, 360, 380},
        u"A letter may be long, and is broken into lines where there is a blank.\n\nIt scrolls when there "
        u"is more than the field can show, by its bar, by the wheel, and by the caret that leaves what is "
        u"seen.\nThis line is the last one.");

    const FrameId name =
        fields.Add(UiCtlEditAutoCompleteProc, CTL_EDITAUTOCOMPLETE_STYLE_SHOW_ALL, {460, 600, 700, 626}, u"");
    // Four results are held at once, so this relies on a text staying valid while later ones are
    // encoded.
    const CodedChar * const names[] = {Text(u"Maren Tollgate"), Text(u"mariner"), Text(u"Ossric Vane"),
                                       Text(u"Marrow")};
    CtlEditAutoCompleteSetCandidates(name, ArrayLength(names), names);
    fields.Focus(name);
    // Without regard to case, three of the names begin with these letters and Ossric Vane does
    // not.
    fields.harness.Type(u"ma");
    fields.harness.WaitUntilStill();
    fields.harness.TakeScreenshot("controls-edits");
}

// Letters typed earlier must not be completed over a text that the program has set since. The
// field is left and entered again, because gaining the focus could start the completion anew.
TEST(UiCtlEditAutoComplete, DoesNotCompleteTextSetByProgram) {
    Fields fields;
    const FrameId field =
        fields.Add(UiCtlEditAutoCompleteProc, CTL_EDITAUTOCOMPLETE_STYLE_SHOW_ALL, {360, 600, 660, 626}, u"");
    const CodedChar * names[] = {Text(u"Alric"), Text(u"Bram")};
    CtlEditAutoCompleteSetCandidates(field, ArrayLength(names), names);
    fields.Focus(field);
    fields.harness.Type(u"al");
    fields.harness.WaitUntilStill();
    FrameSetFocus(FRAME_NONE);
    CtlEditSetText(field, u"Bram");
    fields.Focus(field);
    fields.harness.WaitUntilStill();
    char16_t now[16];
    CtlEditGetText(field, now, ArrayLength(now));
    EXPECT_EQ(std::u16string(now), u"Bram");
}

// Follows one field through typing, deleting, stepping with the arrow keys and clicking. The steps
// build on each other, so changing one alters what the later ones expect.
TEST(UiCtlEditAutoComplete, CompletesTypedText) {
    Fields fields;
    const FrameId field = fields.Add(UiCtlEditAutoCompleteProc, 0, {360, 600, 660, 626}, u"");
    const auto set = [&](std::initializer_list<const char16_t *> names) {
        // The array of pointers is gone when the lambda returns, so the control must not hold on
        // to it.
        std::vector<const CodedChar *> texts;
        for (const char16_t * name : names) texts.push_back(Text(name));
        CtlEditAutoCompleteSetCandidates(field, static_cast<u32>(texts.size()), texts.data());
    };
    const auto text = [&] {
        char16_t now[64];
        CtlEditGetText(field, now, ArrayLength(now));
        return std::u16string(now);
    };
    const auto type = [&](const char16_t * letters) {
        fields.harness.Type(letters);
        fields.harness.WaitUntilStill();
        return text();
    };
    set({u"Alric", u"alfred", u"Bram", u"bram"});
    fields.Focus(field);
    // The whole candidate is taken over, with its own capital, although a small letter was typed.
    // Of the two that match, the first in the list wins.
    EXPECT_EQ(type(u"a"), u"Alric");
    EXPECT_EQ(type(u"l"), u"Alric");
    // The next letter replaces the part that was filled in: the typed text is now "alf", which
    // only alfred matches.
    EXPECT_EQ(type(u"f"), u"alfred");
    // Deletes just the filled-in rest and does not complete again, so the typed letters remain.
    fields.harness.PressKey(OS_KEY_BACKSPACE);
    EXPECT_EQ(text(), u"alf");
    fields.harness.PressKey(OS_KEY_BACKSPACE);
    // After the second deletion "al" is left, and the key steps through its matches in the order
    // of the list.
    fields.harness.PressKey(OS_KEY_DOWN);
    EXPECT_EQ(text(), u"Alric");
    fields.harness.PressKey(OS_KEY_DOWN);
    EXPECT_EQ(text(), u"alfred");
    fields.harness.PressKey(OS_KEY_DOWN);
    EXPECT_EQ(text(), u"al") << "the typed text follows after the last candidate";
    set({u"alfred", u"Alma"});
    // The candidates were replaced while the field showed the typed "al"; stepping upwards must
    // use the new ones.
    fields.harness.WaitUntilStill();
    fields.harness.PressKey(OS_KEY_UP);
    EXPECT_EQ(text(), u"alfred");
    fields.harness.PressKey(OS_KEY_UP);
    EXPECT_EQ(text(), u"Alma");
    fields.harness.Click({400, 590});  // the first line of the list
    EXPECT_EQ(text(), u"Alma");
    fields.harness.PressKey(OS_KEY_DOWN);
    EXPECT_EQ(text(), u"Alma") << "the list is closed";
}

TEST(UiControlsGallery, PasswordFieldWarnsAboutCapsLock) {
    Fields fields;
    const FrameId field = fields.Add(UiCtlEditProc, CTL_EDIT_STYLE_PASSWORD, {360, 600, 660, 626}, u"SECRET");
    // The warning is a child frame of the field, so having any child counts as warning.
    const auto warns = [&] { return FrameGetRelative(field, FRAME_FIRST) != FRAME_NONE; };
    // Set before the focus is given, since the warning is expected right after that, without any
    // time passing.
    s_isCapsLockOn = true;
    fields.Focus(field);
    EXPECT_TRUE(warns());
    fields.harness.Advance(500);
    fields.harness.WaitUntilStill();
    fields.harness.TakeScreenshot("controls-caps-lock");
    // The caps lock state remains on here, so it is the typing that takes the warning away.
    fields.harness.Type(u"x");
    fields.harness.Advance(500);
    EXPECT_FALSE(warns());
}

// --- input method

namespace {

// Registers the fake service for as long as it lives. Declared before the fixture in the test, it
// is also destroyed after it, so the harness closes while the service is still there.
struct FakeInputMethod {  // must exist before the harness creates its window
    FakeInputMethod() { TextServicesRegister(&services); }
    ~FakeInputMethod() { TextServicesRegister(nullptr); }
    CFakeTextServices services;
};

// Adds room for the texts directly behind the list's own fields.
struct CandidateListWithText : ImeCandidateList {
    char16_t text[32];
};

}  // namespace

TEST(UiControlsGallery, InputMethod) {
    constexpr u32 CANDIDATES = 1, READING = 2;
    FakeInputMethod inputMethod;
    Fields fields;
    CFakeTextServices & services = inputMethod.services;
    ImeSetSystemUi(false);  // as in full screen, where the game draws all windows
    // The caret is put at 7, between the blank and the exclamation mark, so the composed text has
    // something on both sides.
    const FrameId field = fields.Add(UiCtlEditProc, CTL_EDIT_STYLE_ENABLE_IME | CTL_EDIT_STYLE_KEEP_SELECTION,
                                     {60, 600, 360, 626}, u"To the !");
    CtlEditSetSelection(field, 7, 7);
    fields.Focus(field);
    fields.harness.Step();
    services.client->OnSwitch(TEXT_COMPARTMENT_OPEN);
    fields.harness.Step();

    // Taken only after the field has the focus and the harness has stepped.
    ITextStore * const store = services.store;
    store->OnStartComposition();
    // Writes four characters into the empty range at 7, under the store's lock, so the composition
    // covers 7 to 11.
    CTextStoreLock::Run(store, [&] { store->SetText(7, 7, u"\u307F\u305A\u3046\u307F", 4, nullptr); });
    // The composition is given as start and length, (7, 4), whereas the clauses below are start
    // and end, 7 to 9 and 9 to 11.
    store->OnUpdateComposition({-1, -1}, {7, 4});
    const TextRange clauses[] = {{7, 9, ATTR_TARGET_CONVERTED}, {9, 11, ATTR_INPUT}};
    services.client->OnEndEdit(clauses, ArrayLength(clauses));
    for (const u32 element : {CANDIDATES, READING}) {
        // False leaves the drawing to the game, in keeping with the system's windows being
        // switched off above.
        EXPECT_FALSE(services.client->OnBeginElement(element));
        services.client->OnUpdateElement(element);
    }
    fields.harness.Step();
    EXPECT_TRUE(CtlEditIsComposing(field));

    for (const i32 selected : {-1, 10}) {  // the candidate window as a row, without and with a selection
        CandidateListWithText list = {{0, 12, 1, selected, 9, 9, 3, 18}, u"one\0two\0three"};
        // The three texts take 13 characters with the zeros between them and one more for the
        // final zero, 14 in all at 2 bytes each.
        list.bytes = 28;
        const f32 y = selected < 0 ? 500.0f : 440;
        const FrameId row = fields.Add(UiCtlImeCandProc, 0, {500, y, 900, y + 30}, nullptr);
        CtlImeCandSet(row, list);
        // The size depends on the candidates, so it can be calculated only after they are set; it
        // replaces the one from the rectangle.
        FrameSetSize(row, FrameCalcSize(row, {0, 0}));
    }
    fields.harness.WaitUntilStill();
    fields.harness.TakeScreenshot("controls-input-method");

    services.client->OnEndElement(CANDIDATES);
    // The composed characters stay in the field as ordinary text, which the comparison below
    // checks, and the empty clause list then removes their marking.
    store->OnEndComposition({7, 4});
    services.client->OnEndEdit(nullptr, 0);
    fields.harness.Step();
    char16_t text[32];
    CtlEditGetText(field, text, ArrayLength(text));
    EXPECT_EQ(std::u16string(text), u"To the \u307F\u305A\u3046\u307F!");
    EXPECT_FALSE(CtlEditIsComposing(field));
}
