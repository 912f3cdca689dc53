// Input methods as seen by the game's edit field: text that the host composes, and a simulated text service.
#include "base/os/input/ime.h"
#include "base/os/input/osinput.h"
#include "base/os/input/textservice.h"
#include "base/os/input/textstore.h"
#include "testlib/screen.h"
#include "testlib/textservices.h"
#include <SDL.h>
#include <array>
#include <cstdlib>
#include <cstring>
#include <functional>

namespace {

// Stands in for the game's window procedure: input sees each message first, and the default
// handling follows whatever input made of it.
iptr Procedure(HWindow window, u32 message, uptr wparam, iptr lparam) {
    OsInputWindowMessage(window, message, wparam, lparam);
    return HostWindowDefaultProc(window, message, wparam, lparam);
}

// An event with the contents of its extra block decoded. Take frees that block, so tests must read
// the fields below and not event.extra.
struct FieldEvent {
    OsInputEvent event;
    std::u16string text;  // of a composition, candidates or a reading
    ImeComposition composition;
    ImeCandidateList candidates;
    ImeReadingString reading;
    std::vector<ImeRun> runs;
};

class ImeTest : public testing::Test {
protected:
    // A test with text services has to register them before this call, so that they are present
    // when the input method is initialized and attached. The locale is set before ImeInitialize
    // for the same reason.
    void Start(const char * locale = "ja_JP.UTF-8") {
        TestUseOffscreenDriver();
        setenv("LC_ALL", locale, 1);
        ImeInitialize();
        m_window =
            HostWindowCreate({u"Test", HOST_WINDOW_FRAMED, {0, 0, 300, 200}, true, true, Procedure, nullptr});
        ImeAttachWindow(m_window);
        ImeEnable(m_window);
        HostMouseGetPosition();  // returns after ImeEnable has run on the host's thread
        Take();
    }
    // The window must still exist while the input method is shut down. Unregistering and the last
    // Take keep the services and leftover events of this test away from the next one.
    ~ImeTest() override {
        ImeShutdown(m_window);
        HostWindowDestroy(m_window);
        TextServicesRegister(nullptr);
        Take();
    }

    // Simulates the input method, which only SDL knows.
    void Compose(const char * text, i32 start, i32 length) {
        SDL_Event event = {};
        event.edit = {.type = SDL_TEXTEDITING,
                      .timestamp = 0,
                      .windowID = 1,
                      .text = {},
                      .start = start,
                      .length = length};
        std::strncpy(event.edit.text, text, sizeof(event.edit.text) - 1);
        Push(event);
    }
    void Finish(const char * text) {
        SDL_Event event = {};
        event.text = {.type = SDL_TEXTINPUT, .timestamp = 0, .windowID = 1, .text = {}};
        std::strncpy(event.text.text, text, sizeof(event.text.text) - 1);
        Push(event);
    }
    // SDL gives each new window another id, so the search goes up from 1 to the one that exists.
    // It would not end without a window, so Start must come first. Editing events can use
    // event.text.windowID too, as both structures begin with the same fields.
    void Push(SDL_Event & event) {
        while (!SDL_GetWindowFromID(event.text.windowID)) ++event.text.windowID;
        SDL_PushEvent(&event);
        for (u32 i = 0; i < 2; ++i) HostMouseGetPosition();  // without a screen events wait for some work
    }

    // Returns the events for the field, except window moves and sizes.
    std::vector<FieldEvent> Take() {
        // Messages are pumped until none is left, because handling them is what fills the input
        // queue that is read below.
        bool quit;
        while (OsPumpMessage(&quit)) {
        }
        std::vector<FieldEvent> all;
        OsInputEvent event;
        while (OsInputGetEvent(&event)) {
            FieldEvent fieldEvent = {event};
            const auto * block = static_cast<const u8 *>(event.extra);
            if (event.type == OS_INPUT_IME_COMPOSITION) {
                // The block holds the structure, then the zero-terminated text, then the runs.
                // They begin textBytes after the start of the text, so their place depends on that
                // field and not on the length of the string.
                fieldEvent.composition = MemLoad<ImeComposition>(block);
                const u8 * text = block + sizeof(ImeComposition);
                fieldEvent.text = reinterpret_cast<const char16_t *>(text);
                for (u32 i = 0; i < fieldEvent.composition.runs; ++i)
                    fieldEvent.runs.push_back(
                        MemLoad<ImeRun>(text + fieldEvent.composition.textBytes + i * sizeof(ImeRun)));
            }
            if (event.type == OS_INPUT_IME_CANDIDATES_OPEN || event.type == OS_INPUT_IME_CANDIDATES_CHANGE) {
                fieldEvent.candidates = MemLoad<ImeCandidateList>(block);
                // Several strings lie one after another, each with its own zero, so the length
                // must come from bytes. Reading up to the first zero would lose all but the first
                // string.
                const auto * strings = reinterpret_cast<const char16_t *>(block + sizeof(ImeCandidateList));
                fieldEvent.text.assign(strings, fieldEvent.candidates.bytes / 2);
            }
            if (event.type == OS_INPUT_IME_READING) {
                fieldEvent.reading = MemLoad<ImeReadingString>(block);
                const auto * cells = reinterpret_cast<const char16_t *>(block + sizeof(ImeReadingString));
                fieldEvent.text.assign(cells, fieldEvent.reading.bytes / 2);
            }
            // Whoever takes an event out of the queue owns its block. It is freed before the
            // filter below, so that events which are dropped do not leak theirs.
            MemFree(event.extra);
            // This depends on the order of the enumeration: types above OS_INPUT_IME_COMPOSITION
            // are dropped, so a new type that tests want to see has to come before it.
            if (event.type <= OS_INPUT_IME_COMPOSITION) all.push_back(std::move(fieldEvent));
        }
        return all;
    }

    HWindow m_window = nullptr;
};

TEST_F(ImeTest, CompositionUpdatesFieldText) {
    Start();
    // The length 5 includes the final zero. The selection set next makes the composition take the
    // place of the two question marks: the kana then stand at 1 to 3, between a and b.
    ImeSetText(u"a??b", 5);
    ImeSetSelection(3, 3, 1);
    Compose("\u304b\u306a", 1, 1);
    std::vector<FieldEvent> events = Take();
    ASSERT_EQ(events.size(), 2u);
    EXPECT_EQ(events[0].event.type, OS_INPUT_IME_STATUS);
    EXPECT_EQ(events[0].event.code, 1u);
    EXPECT_EQ(events[0].event.flag, IME_LANG_JPN);
    EXPECT_EQ(events[1].text, u"a\u304b\u306ab");
    EXPECT_EQ(events[1].composition.start, 1u);
    EXPECT_EQ(events[1].composition.end, 3u);
    EXPECT_EQ(events[1].composition.caret, 3u);
    EXPECT_TRUE(events[1].composition.isComposing);
    ASSERT_EQ(events[1].runs.size(), 2u);
    // Runs count from the start of the field's text and not from that of the composition. The
    // second kana is character 1 of the composition, which begins at 1, so its run starts at 2.
    EXPECT_EQ(events[1].runs[0].attribute, ATTR_CONVERTED);
    EXPECT_EQ(events[1].runs[1].start, 2u);
    EXPECT_EQ(events[1].runs[1].attribute, ATTR_TARGET_CONVERTED);

    Finish("\u4eee\u540d\U00020000");
    events = Take();  // one event, without additional characters
    ASSERT_EQ(events.size(), 1u);
    EXPECT_EQ(events[0].text, u"a\u4eee\u540d\U00020000b");
    // The last character lies outside the 16-bit range and takes two units. The result is thus 1 +
    // 1 + 2 = 4 units long, and from 1 it ends at 5, where the empty composition now stands.
    EXPECT_EQ(events[0].composition.start, 5u);
    EXPECT_EQ(events[0].composition.end, 5u);
    EXPECT_FALSE(events[0].composition.isComposing);

    // The field has not set its text again, so the new composition must build on the result that
    // was just delivered, and cancelling it must bring that text back.
    Compose("x", 0, 1);
    EXPECT_EQ(Take().back().text, u"a\u4eee\u540d\U00020000xb");
    Compose("", 0, 0);  // cancelled, or the result follows as typed characters
    EXPECT_EQ(Take().back().text, u"a\u4eee\u540d\U00020000b");

    // Without a focused field the input method is off, since letters control the character.
    EXPECT_EQ(SDL_EventState(SDL_TEXTINPUT, SDL_QUERY), SDL_ENABLE);
    ImeDisable(m_window);
    // ImeDisable takes effect on the host's thread. Without this wait the query could still see
    // the old state.
    HostMouseGetPosition();
    EXPECT_EQ(SDL_EventState(SDL_TEXTINPUT, SDL_QUERY), SDL_IGNORE);

    // A field without support for compositions gets their results as characters.
    Compose("\u304b", 0, 1);
    Finish("\u304b!");
    events = Take();
    // The composition itself yields no event here, and the result yields one for each of its two
    // characters.
    ASSERT_EQ(events.size(), 2u);
    EXPECT_EQ(events[0].event.type, OS_INPUT_CHAR);
    EXPECT_EQ(events[1].event.code, u32{'!'});
}

// The input method passes on the space that has ended the composition. SDL reports the key before the text.
TEST_F(ImeTest, KeyThatEndsCompositionFollowsIt) {
    Start();
    Compose("\uc548", 1, 0);
    Take();
    SDL_Event sdlEvents[3] = {};
    // These events do not go through Push, so the window's id has to be found here in the same
    // way.
    u32 window = 1;
    while (!SDL_GetWindowFromID(window)) ++window;
    sdlEvents[0].key = {.type = SDL_KEYDOWN,
                        .windowID = window,
                        .state = SDL_PRESSED,
                        .keysym = {.scancode = SDL_SCANCODE_SPACE, .sym = SDLK_SPACE}};
    sdlEvents[1].text = {.type = SDL_TEXTINPUT, .windowID = window, .text = " "};
    sdlEvents[2].text = {.type = SDL_TEXTINPUT, .windowID = window, .text = "\uc548"};
    // With one call for each event, the host's thread could handle the key before the text that
    // belongs to it is in the queue.
    SDL_PeepEvents(sdlEvents, 3, SDL_ADDEVENT, 0, 0);  // all at once
    for (u32 i = 0; i < 2; ++i) HostMouseGetPosition();
    const std::vector<FieldEvent> events = Take();
    // SDL reports the space twice, as a key and as text, but the field must get it once, and after
    // the finished syllable.
    ASSERT_EQ(events.size(), 2u);
    EXPECT_EQ(events[0].text, u"\uc548");
    EXPECT_FALSE(events[0].composition.isComposing);
    EXPECT_EQ(events[1].event.code, u32{' '});
}

// A field accepts compositions only after an event has reported the language.
TEST_F(ImeTest, DetectsLanguageFromScript) {
    Start("en_US.UTF-8");
    // An accent alone does not tell a language, so nothing is reported, and the finished letter
    // comes as a plain character.
    Compose("\u00b4", 1, 0);
    EXPECT_TRUE(Take().empty());
    Finish("\u00e9");
    EXPECT_EQ(Take().at(0).event.code, u32{u'\u00e9'}) << "as typed";
    // Each case differs from the language before it, so each brings a status event ahead of its
    // composition. Han characters alone count as Chinese, but together with kana, as in the last
    // case, as Japanese.
    const std::pair<const char *, ImeLanguage> CASES[] = {
        {"\u4f60", IME_LANG_CHS}, {"\u3147", IME_LANG_KOR}, {"\u4eee\u306a", IME_LANG_JPN}};
    for (const auto & [text, language] : CASES) {
        Compose(text, 0, 0);
        const std::vector<FieldEvent> events = Take();
        ASSERT_EQ(events.size(), 2u);
        EXPECT_EQ(events[0].event.flag, language);
        EXPECT_TRUE(events[1].composition.isComposing);
    }
    ImeDisable(m_window);
    // Drops what ImeDisable may have left, so that the first event below belongs to ImeEnable. It
    // repeats the language found last, although the locale is English.
    Take();
    ImeEnable(m_window);
    EXPECT_EQ(Take().at(0).event.flag, IME_LANG_JPN) << "the next field hears it too";
}

// Both occur within one frame. The composition replaces the whole text of the field, so it must contain the space.
TEST_F(ImeTest, CompositionKeepsPendingCharacters) {
    Start();
    Finish(" ");
    Compose("\u304b", 1, 0);
    // The character comes last in this batch, as the composition is held back. It is delivered
    // after the field has reported its text with the space in it, and so contains the space.
    EXPECT_EQ(Take().back().event.type, OS_INPUT_CHAR);
    ImeSetText(u" ", 2);
    ImeSetSelection(1, 1, 1);
    EXPECT_EQ(Take().at(1).text, u" \u304b");
}

// --- text services ---

// A text processor that makes random edits whenever it gets a lock, compared with a plain string.
class CProcessor final : public ITextSink {
public:
    // The result of AdviseSink is not looked at, because the test below also makes a second
    // processor, which the store does not accept.
    explicit CProcessor(CTextStore * store) : m_store(store) { m_store->AdviseSink(this, ~0u); }

    u32 OnLockGranted(u32 lock) override {
        ++locks;
        // Locks must not nest: a request made in here may be refused or put off, but must not call
        // this method again before it has returned.
        EXPECT_FALSE(m_isInside);
        m_isInside = true;
        u32 result;
        // The call itself succeeds, and the refusal stands in result: a lock that is wanted at
        // once cannot be had while another one is held.
        EXPECT_EQ(m_store->RequestLock(TEXT_LOCK_READ | TEXT_LOCK_SYNC, &result), TEXT_SUCCESS);
        EXPECT_EQ(result, TEXT_E_SYNCHRONOUS);
        m_store->SetFieldText(u"refused", 7);  // ignored while the processor holds the lock
        Check();
        // Compared with the whole mask, so that a lock which has just some of its bits does not
        // count as a write lock.
        if ((lock & TEXT_LOCK_WRITE) == TEXT_LOCK_WRITE) {
            // What these edits leave behind is compared by Check at the start of the next lock.
            for (u32 i = 0; i < 5; ++i) Edit();
            EXPECT_EQ(m_store->RequestLock(TEXT_LOCK_WRITE, &result), TEXT_E_FAIL);
        } else if (wantsWrite) {
            wantsWrite = false;
            EXPECT_EQ(m_store->RequestLock(TEXT_LOCK_WRITE, &result), TEXT_SUCCESS);
            EXPECT_EQ(result, TEXT_ASYNC);
        }
        m_isInside = false;
        return TEXT_SUCCESS;
    }
    void OnTextChange(const TextChange & change) override { notifiedTextEnd = change.newEnd; }
    void OnSelectionChange() override { ++selectionNotifications; }
    void OnLayoutChange() override { ++layoutNotifications; }

    // Makes one random call on the store and repeats its effect on text, start and end. The calls
    // that change text leave the selection around what was inserted; the other two return early,
    // as there is no change to compare.
    void Edit() {
        const i32 length = static_cast<i32>(text.size());
        const i32 a = static_cast<i32>(random.Below(text.size() + 1)),
                  b = static_cast<i32>(random.Below(text.size() + 1));
        const std::u16string added(random.Below(4), static_cast<char16_t>('a' + random.Below(26)));
        TextChange change;
        i32 from, to;
        switch (random.Below(4)) {
        case 0:
            EXPECT_EQ(m_store->SetText(std::min(a, b), std::max(a, b), added.data(),
                                       static_cast<u32>(added.size()), &change),
                      TEXT_SUCCESS);
            start = std::min(a, b);
            end = std::max(a, b);
            break;
        case 1:
            EXPECT_EQ(m_store->InsertTextAtSelection(0, added.data(), static_cast<u32>(added.size()), &from,
                                                     &to, &change),
                      TEXT_SUCCESS);
            EXPECT_EQ(from, start);
            EXPECT_EQ(to, start + static_cast<i32>(added.size()));
            break;
        case 2:
            EXPECT_EQ(m_store->InsertTextAtSelection(TEXT_INSERT_QUERY_ONLY, nullptr, 0, &from, &to, nullptr),
                      TEXT_SUCCESS);
            EXPECT_EQ(from, start);
            EXPECT_EQ(to, end);
            return;
        default:
            // The store has to order the ends and cut them to the text. With length 10, a = 9 and
            // b = 1 the call passes 9 and 6, and the selection becomes 6 to 9. With length 3, a =
            // 1 and b = 2 it passes 1 and 7, which becomes 1 to 3.
            EXPECT_EQ(m_store->SetSelection({a, b + 5, TEXT_ACTIVE_END_START, false}), TEXT_SUCCESS);
            start = std::min({a, b + 5, length});
            end = std::min(std::max(a, b + 5), length);
            return;
        }
        EXPECT_EQ(change.start, start);
        EXPECT_EQ(change.oldEnd, end);
        // Here end is still that of the replaced range; it moves to the end of the new text on the
        // next line.
        text.replace(static_cast<usize>(start), static_cast<usize>(end - start), added);
        end = start + static_cast<i32>(added.size());
        EXPECT_EQ(change.newEnd, end);
    }

    // Reads the whole store back and compares it with the model. It needs at least a read lock, so
    // it is called from OnLockGranted.
    void Check() {
        char16_t buffer[8];
        u32 copied;
        i32 next = 0, length;
        std::u16string read;
        // The small buffer forces several reads, each going on at next. At the end of the text the
        // call still succeeds but copies nothing, which ends the loop.
        while (m_store->GetText(next, -1, buffer, ArrayLength(buffer), &copied, &next) == TEXT_SUCCESS &&
               copied)
            read.append(buffer, copied);
        EXPECT_EQ(read, text);
        EXPECT_EQ(m_store->GetEnd(&length), TEXT_SUCCESS);
        EXPECT_EQ(length, static_cast<i32>(text.size()));
        // The position right behind the text is valid, as the loop above has shown; one further is
        // not.
        EXPECT_EQ(m_store->GetText(length + 1, -1, buffer, 8, &copied, &next), TEXT_E_POSITION);
        TextSelection selection;
        EXPECT_EQ(m_store->GetSelection(&selection), TEXT_SUCCESS);
        EXPECT_EQ(selection.start, start);
        EXPECT_EQ(selection.end, end);
        std::unique_ptr<ITextData> data;
        TArray<u8> block;
        EXPECT_EQ(m_store->GetFormattedText(0, -1, &data), TEXT_SUCCESS);
        EXPECT_EQ(data->QueryGetData({1, 1, 1}), TEXT_E_MEDIUM);   // narrow text
        EXPECT_EQ(data->QueryGetData({13, 4, 1}), TEXT_E_ASPECT);  // an icon
        EXPECT_EQ(data->GetData(TEXT_FORMAT, &block), TEXT_SUCCESS);
        EXPECT_EQ(std::u16string(reinterpret_cast<const char16_t *>(block.Data())), text);
        // One byte less than the block needs must be an error and not a shortened text.
        EXPECT_EQ(data->GetDataHere(TEXT_FORMAT, block.Data(), block.Count() - 1), TEXT_E_MEDIUM_FULL);
    }

    std::u16string text;
    i32 start = 0, end = 0;
    TestRandom random;
    bool wantsWrite = false;
    u32 locks = 0, selectionNotifications = 0, layoutNotifications = 0;
    i32 notifiedTextEnd = 0;

private:
    CTextStore * m_store;
    bool m_isInside = false;
};

TEST(TextStore, MatchesModelUnderLocks) {
    CTextStore store(nullptr);
    u32 result;
    EXPECT_EQ(store.RequestLock(TEXT_LOCK_READ, &result), TEXT_E_UNEXPECTED);
    // The store keeps one sink. The first processor holds that place, so removing the second one
    // reports that it is not there.
    CProcessor processor(&store), second(&store);
    EXPECT_EQ(store.UnadviseSink(&second), TEXT_E_NO_SINK);
    EXPECT_EQ(store.SetText(0, 0, u"x", 1, nullptr), TEXT_E_NO_LOCK);
    for (u32 i = 0; i < 300; ++i) {
        const u32 before = processor.locks;
        processor.wantsWrite = processor.random.OneIn(2);
        // Both locks are granted inside the one RequestLock below: the read lock, and then the
        // write lock that the processor asked for meanwhile.
        const u32 expected = processor.wantsWrite ? 2 : 1;
        ASSERT_EQ(store.RequestLock(TEXT_LOCK_READ, &result), TEXT_SUCCESS);
        EXPECT_EQ(processor.locks - before,
                  expected);  // the write lock is granted as soon as the first lock ends
        if (!processor.random.OneIn(10)) continue;
        processor.text = u"The player types";
        // A last character that depends on i makes the text differ from that of earlier rounds. An
        // equal text would bring no notification, and the check for its length of 16 would fail.
        processor.text.back() = static_cast<char16_t>('0' + i);
        store.SetFieldText(processor.text.data(), static_cast<u32>(processor.text.size()));
        store.SetFieldSelection(2, 7, 2);
        processor.start = 2;
        processor.end = 7;
        EXPECT_EQ(processor.notifiedTextEnd, 16);
        const u32 oldNotifications = processor.selectionNotifications;
        processor.notifiedTextEnd = 0;
        store.SetFieldText(processor.text.data(), static_cast<u32>(processor.text.size()));
        // The same selection with its ends swapped, which must not count as a change.
        store.SetFieldSelection(7, 2, 7);
        EXPECT_EQ(processor.notifiedTextEnd, 0);  // nothing has changed
        EXPECT_EQ(processor.selectionNotifications, oldNotifications);
    }
    EXPECT_GT(processor.selectionNotifications, 0u);
    EXPECT_GT(processor.layoutNotifications, 0u);
}

TEST_F(ImeTest, TextServicesReplaceHost) {
    CFakeTextServices services;
    TextServicesRegister(&services);
    Start();
    EXPECT_TRUE(services.hasFocus);

    // Candidates in pages of our own size; the last page has one.
    ImeSelectCandidate(0, 3);  // none is shown yet
    EXPECT_EQ(services.selected, 9u);
    EXPECT_FALSE(services.client->OnBeginElement(1));
    services.client->OnUpdateElement(1);
    std::vector<FieldEvent> events = Take();
    ASSERT_EQ(events.size(), 1u);
    // Ten candidates in pages of nine start at 0 and 9. The selected one, number 9, is alone on
    // the second page, so its string is the whole text of the event.
    EXPECT_EQ(services.pages, (std::vector<u32>{0, 9}));
    EXPECT_EQ(events[0].event.type, OS_INPUT_IME_CANDIDATES_OPEN);
    EXPECT_EQ(events[0].text, std::u16string(u"J\0", 2));
    EXPECT_EQ(events[0].candidates.first, 9u);
    EXPECT_EQ(events[0].candidates.selected, 9);
    EXPECT_TRUE(events[0].candidates.isVertical);
    services.page = 7;  // there is no such page
    // With 30 candidates these page starts are unusable, and so is page 7. The list must be split
    // anew by tens, and an event for a list already open is a change.
    services.pages = {0, 12, 4'000'000'000};
    services.count = 30;
    services.client->OnUpdateElement(1);
    events = Take();
    EXPECT_EQ(events[0].event.type, OS_INPUT_IME_CANDIDATES_CHANGE);
    EXPECT_EQ(events[0].candidates.strings, 10u);
    EXPECT_EQ(services.pages, (std::vector<u32>{0, 10, 20}));
    ImeSelectCandidate(0, 3);
    EXPECT_EQ(services.selected, 3u);
    ImeCloseCandidates(0);
    EXPECT_TRUE(services.isAborted);
    services.client->OnEndElement(1);
    EXPECT_EQ(Take().at(0).event.type, OS_INPUT_IME_CANDIDATES_CLOSE);

    // A composition, with its clauses, inside the field's text.
    OsImeSetText(u"ab", 3);
    OsImeSetSelection(1, 1, 1);
    services.store->OnStartComposition();
    services.store->OnUpdateComposition({-1, -1}, {0, 2});
    // The second range has an unknown attribute and becomes ATTR_OTHER. The third reaches far
    // beyond the two characters of the text and is left out, so three ranges give two runs.
    const TextRange ranges[] = {{0, 1, ATTR_CONVERTED}, {1, 2, 77}, {1, 300, 1}};
    services.client->OnEndEdit(ranges, ArrayLength(ranges));
    events = Take();
    ASSERT_EQ(events.size(), 1u);
    EXPECT_EQ(events[0].text, u"ab");
    EXPECT_TRUE(events[0].composition.isComposing);
    ASSERT_EQ(events[0].runs.size(), 2u);
    EXPECT_EQ(events[0].runs[1].attribute, ATTR_OTHER);
    ImeCancelComposition();
    EXPECT_EQ(services.endedCompositions, 1u);

    // Korean with Latin letters; a plain keyboard; keys that the processor consumes.
    services.language = 0x412;
    services.client->OnSwitch(TEXT_COMPARTMENT_OPEN);
    services.client->OnSwitch(TEXT_COMPARTMENT_KOREAN);
    services.client->OnProfile({false, 0x407, {}});
    HostMessagePost(m_window, WM_KEYDOWN, VK_SPACE, 0x39 << KEY_SCAN_SHIFT);
    events = Take();
    // Two switches, a profile and a key make just two events: the second switch adds none, and the
    // key is gone because the processor has consumed it.
    ASSERT_EQ(events.size(), 2u);
    EXPECT_EQ(events[0].event.flag, IME_LANG_KOR);
    EXPECT_EQ(events[0].event.code, 0u);
    EXPECT_EQ(events[1].event.flag, IME_LANG_NONE);

    // The system shows the candidates in its own window.
    ImeSetSystemUi(true);
    // True leaves the drawing to the system. The update must then send nothing to the field, as
    // the last check of this test shows.
    EXPECT_TRUE(services.client->OnBeginElement(1));
    services.client->OnUpdateElement(1);
    ImeDisable(m_window);
    EXPECT_FALSE(services.hasFocus);
    // The services are local to the test and are gone when the destructor of the fixture runs, so
    // the shutdown that uses them has to happen here. The destructor then calls it a second time.
    ImeShutdown(m_window);
    EXPECT_TRUE(Take().empty());
}

TEST_F(ImeTest, TextServicesComposeChineseWord) {
    CFakeTextServices services;
    services.language = 0x404;
    TextServicesRegister(&services);
    Start();
    ITextStore * const store = services.store;
    OsImeSetText(u"ab", 3);

    // The processor moves the selection, and queries the position of the field on the screen.
    OsImeSetRect({10, 20, 400, 40});
    // The store accepts a new selection just under a lock. The rectangle comes back in screen
    // coordinates, while the field's was given relative to the client area, hence the subtraction.
    CTextStoreLock::Run(store, [&] {
        const HostRect client = HostWindowGetClient(m_window);
        HostRect rect;
        bool isClipped = false;
        EXPECT_EQ(store->GetTextExtent(0, 0, &rect, &isClipped), TEXT_SUCCESS);
        EXPECT_EQ(rect.left - client.left, 10);
        EXPECT_EQ(rect.bottom - client.top, 40);
        EXPECT_TRUE(isClipped);
        store->SetSelection({1, 2, TEXT_ACTIVE_END_START, false});
    });
    const OsInputEvent moved = Take().at(0).event;
    EXPECT_EQ(moved.type, OS_INPUT_IME_SELECTION);
    EXPECT_EQ((std::array<u32, 3>{static_cast<u32>(moved.x), moved.code, moved.flag}),
              (std::array<u32, 3>{1, 1, 2}));

    // The result tells who draws: the system draws an element that the game cannot show, and the
    // game draws the reading, element 2.
    EXPECT_TRUE(services.client->OnBeginElement(3)) << "neither candidates nor a reading";
    EXPECT_FALSE(services.client->OnBeginElement(2));
    services.client->OnUpdateElement(2);
    services.client->OnEndElement(2);
    services.client->OnSwitch(TEXT_COMPARTMENT_OPEN);
    std::vector<FieldEvent> events = Take();
    ASSERT_EQ(events.size(), 3u);
    EXPECT_EQ(events[0].text, std::u16string(u"\u3105\0\u311a\0", 4));
    EXPECT_EQ(events[0].reading.error, 1);
    EXPECT_TRUE(events[0].reading.isHorizontal);
    EXPECT_EQ(events[1].event.type, OS_INPUT_IME_READING_CLOSE);
    EXPECT_EQ(events[2].event.flag, IME_LANG_CHT);

    store->OnStartComposition();
    // Replaces the b at 1 to 2 by two characters, so the word ends at 3. The field hears of it
    // with OnEndEdit, which sends one event for the whole step.
    CTextStoreLock::Run(store, [&] { store->SetText(1, 2, u"\u516b\u767e", 2, nullptr); });
    store->OnUpdateComposition({-1, -1}, {1, 2});
    const TextRange word = {1, 3, ATTR_CONVERTED};
    services.client->OnEndEdit(&word, 1);
    store->OnEndComposition({1, 2});
    services.client->OnEndEdit(nullptr, 0);
    events = Take();
    ASSERT_EQ(events.size(), 2u);
    ASSERT_EQ(events[0].runs.size(), 1u);
    EXPECT_EQ(events[0].runs[0].end, 3u);
    EXPECT_EQ(events[1].text, u"a\u516b\u767e");
    EXPECT_EQ(events[1].composition.caret, 3u);
    EXPECT_FALSE(events[1].composition.isComposing);
    EXPECT_TRUE(events[1].runs.empty());

    // The player returns from another program.
    services.hasFocus = false;
    OsInputWindowMessage(m_window, WM_SETFOCUS, 0, 0);
    Take();
    EXPECT_TRUE(services.hasFocus);
    ImeShutdown(m_window);
}

TEST(TextStore, ReportsRequestedAttributesOnce) {
    constexpr TextGuid VERTICAL = {
        0x6BBA8195, 0x046F, 0x4EA9, {0xB3, 0x11, 0x97, 0xFD, 0x66, 0xC4, 0x27, 0x4B}};
    const TextGuid requested[] = {{}, VERTICAL};
    CTextStore store(nullptr);
    TextAttribute attributes[3];
    EXPECT_EQ(store.RequestAttributesAt(1, requested, 2), TEXT_E_POSITION);
    EXPECT_EQ(store.RequestAttributesAt(0, requested, 2), TEXT_SUCCESS);
    // Two attributes were asked for, but the store knows just one of them. Retrieving it also
    // clears the request, so the second call finds nothing.
    ASSERT_EQ(store.RetrieveRequestedAttributes(attributes, 3), 1u);
    EXPECT_EQ(attributes[0].id, VERTICAL);
    EXPECT_EQ(store.RetrieveRequestedAttributes(attributes, 3), 0u);
}

}  // namespace
