/*
 * Connects the text services with the game's edit field and candidate display. The one CTextClient
 * receives the callbacks of the services and posts status, candidates and readings as events,
 * while its CTextStore holds the field's text and posts it after each edit. In the other
 * direction, the TextClient functions pass focus, text, keys and choices to the services or the
 * store. TextServicesRegister must come before TextClientStart. Apart from TextClientStop, the
 * remaining functions use the client without a check, so they need a successful start.
 */
#include "base/os/input/textclient.h"
#include "base/os/input/textservice.h"
#include "base/os/input/textstore.h"

static ITextServices * s_textServices;

// The services are not owned and must outlive the client, which keeps its own pointer to them. A
// later registration takes effect at the next TextClientStart.
void TextServicesRegister(ITextServices * services) { s_textServices = services; }

namespace {

// Two input methods that need a different layout of their candidate list.
constexpr TextGuid NARROW_LAYOUT_PROFILE = {
    0x037B2C25, 0x480C, 0x4D7F, {0xB0, 0x27, 0xD6, 0xCA, 0x6B, 0x69, 0x78, 0x8A}};
constexpr TextGuid HORIZONTAL_ELEMENT = {
    0x414AC301, 0x8D95, 0x43C8, {0x99, 0xD0, 0x3F, 0x25, 0xE4, 0x07, 0x69, 0x45}};

// A Windows language id has the language in its low ten bits, and the script of Chinese above them.
constexpr u32 PRIMARY_LANGUAGE_MASK = 0x3FF, CHINESE = 0x04;

// 0x0404 has language 0x04 and script 1, which is traditional Chinese; 0x0804 has script 2,
// simplified. Other Chinese scripts, such as 3 in 0x0C04, give IME_LANG_NONE, although IsChinese
// accepts them.
ImeLanguage ToImeLanguage(u32 languageId) {
    constexpr u32 JAPANESE = 0x11, KOREAN = 0x12, TRADITIONAL = 1, SIMPLIFIED = 2;
    switch (languageId & PRIMARY_LANGUAGE_MASK) {
    case JAPANESE: return IME_LANG_JPN;
    case KOREAN: return IME_LANG_KOR;
    case CHINESE: {
        const u32 script = languageId >> 10 & 0x3F;
        return script == TRADITIONAL ? IME_LANG_CHT : script == SIMPLIFIED ? IME_LANG_CHS : IME_LANG_NONE;
    }
    default: return IME_LANG_NONE;
    }
}
bool IsChinese(u32 languageId) { return (languageId & PRIMARY_LANGUAGE_MASK) == CHINESE; }

class CTextClient final : public ITextClient {
public:
    CTextClient(ITextServices * services, HWindow window) : m_services(services), m_store(window) {}
    // The services may call back during Deactivate. The flag is set first so that these calls post
    // no events, and m_store still exists while they run.
    ~CTextClient() override {
        m_isStopping = true;
        m_services->Deactivate();
    }

    // PostStatus stays silent without a focused field, so the flag is set before it, and the
    // current status is sent whenever a field gains the focus.
    void SetFieldFocused(bool isFocused) {
        m_isFieldFocused = m_store.m_postsSelection = isFocused;
        UpdateServicesFocus();
        u32 language;
        if (isFocused && m_services->GetLanguage(&language)) PostStatus(language);
    }
    void UpdateServicesFocus() { m_services->SetFocus(m_isFieldFocused); }
    void SetSystemUi(bool isSystemUi) {
        // The composition ends while the old mode is still set, so callbacks that this causes are
        // handled in the mode in which it began.
        if (m_isSystemUi != isSystemUi) EndComposition();
        m_isSystemUi = isSystemUi;
    }
    void EndComposition() {
        m_store.StopComposing();
        m_services->EndComposition();
    }
    // Null if no list has been posted as open, or if the services no longer have the element.
    // Callers must check.
    ICandidates * OpenCandidates() {
        return m_isListOpen ? m_services->GetCandidates(m_candidateElement) : nullptr;
    }

    bool OnBeginElement(u32 element) override;
    void OnUpdateElement(u32 element) override;
    void OnEndElement(u32 element) override;
    void OnProfile(const TextProfile & profile) override;
    void OnSwitch(TextCompartment compartment) override;
    void OnEndEdit(const TextRange * changed, u32 count) override;

    ITextServices * m_services;
    CTextStore m_store;

private:
    void PostStatus(u32 language);
    void PostCandidates(ICandidates * candidates);
    void PostReading(const TextReading & reading) {
        const u32 chars = std::min(reading.text.Count(), MAX_READING_CHARS);
        ImePostReading(reading.text.Data(), chars, reading.error, !reading.isVertical);
    }
    bool IsElementVertical(u32 element);

    static constexpr u32 MAX_READING_CHARS = 255;

    bool m_isFieldFocused = false;  // an edit field has the focus
    bool m_isStopping = false;
    bool m_isSystemUi = false;
    bool m_isPlainLayout = true;
    u32 m_candidateElement = 0;  // the element with the current candidate list
    // The list closes when this returns to 0. If two elements have begun and one ends, it goes
    // from 2 to 1 and the list stays open.
    u32 m_openElements = 0;      // number of candidate elements that have begun and not ended
    // Set by the first posted page, not by the start of the element, and selects between the OPEN
    // and CHANGE events.
    bool m_isListOpen = false;
    bool m_isVertical = false;
};

// --- status ---

void CTextClient::PostStatus(u32 language) {
    const ImeLanguage imeLanguage = ToImeLanguage(language);
    i32 value = 0;
    const bool isKorean = imeLanguage == IME_LANG_KOR;
    const bool isSet =
        m_services->GetCompartment(isKorean ? TEXT_COMPARTMENT_KOREAN : TEXT_COMPARTMENT_OPEN, &value);
    // The Korean value is a conversion mode: 1 composes Hangul.
    if (m_isFieldFocused && !m_isStopping)
        ImePostStatus(isSet && (isKorean ? value == 1 : value != 0), imeLanguage);
}

void CTextClient::OnSwitch(TextCompartment compartment) {
    u32 language;
    if (!m_services->GetLanguage(&language)) return;
    const bool isKorean = ToImeLanguage(language) == IME_LANG_KOR;
    // The new value is not passed in; PostStatus reads it again. With Korean, changes of the other
    // compartments are ignored because its status does not depend on them.
    if (!isKorean || compartment == TEXT_COMPARTMENT_KOREAN) PostStatus(language);
}

void CTextClient::OnProfile(const TextProfile & profile) {
    if (profile.isProcessor) m_isPlainLayout = profile.id != NARROW_LAYOUT_PROFILE;
    // A profile that is not a processor is reported with language 0, which becomes IME_LANG_NONE,
    // and leaves the layout as it was.
    PostStatus(profile.isProcessor ? profile.language : 0);
}

// --- candidates and readings ---

bool CTextClient::IsElementVertical(u32 element) {
    u32 language;
    if (!m_services->GetLanguage(&language)) return false;
    const ImeLanguage imeLanguage = ToImeLanguage(language);
    if (imeLanguage == IME_LANG_CHS) return m_services->GetElementId(element) != HORIZONTAL_ELEMENT;
    // IsChinese also covers the scripts for which ToImeLanguage returns IME_LANG_NONE. Korean
    // lists are horizontal.
    return imeLanguage == IME_LANG_JPN || IsChinese(language);
}

// False means that the game draws the element. Nothing is posted yet; the contents follow with
// OnUpdateElement. Elements that are neither candidates nor a reading are left to the system.
bool CTextClient::OnBeginElement(u32 element) {
    if (m_isSystemUi) return true;  // the system should draw the element
    if (m_services->GetCandidates(element)) {
        m_candidateElement = element;
        ++m_openElements;
        m_isVertical = IsElementVertical(element);
        return false;
    }
    TextReading reading;
    return !m_services->GetReading(element, &reading);
}

// The game's pages have 9 candidates, or 10 if the input method's own pages are that long.
void NormalizePages(ICandidates * candidates, u32 count) {
    constexpr u32 DEFAULT_PAGE_SIZE = 9, MAX_CANDIDATES = 1 << 16;
    TArray<u32> pageStarts;
    candidates->GetPages(&pageStarts);
    u32 pageSize = DEFAULT_PAGE_SIZE;
    for (u32 i = 0; i < pageStarts.Count(); ++i) {
        const u32 nextPageStart = i + 1 < pageStarts.Count() ? pageStarts[i + 1] : count;
        // The first comparison keeps the unsigned subtraction from wrapping if page starts are out
        // of order. Starts 0, 10, 20 with 25 candidates give pages of 10; starts 0, 5, 10 with 12
        // candidates give pages of 9, starting at 0 and 9.
        if (nextPageStart > pageStarts[i] && nextPageStart - pageStarts[i] >= IME_MAX_PAGE_SIZE)
            pageSize = IME_MAX_PAGE_SIZE;
    }
    pageStarts.Clear();
    for (u32 pageStart = 0; pageStart < std::min(count, MAX_CANDIDATES); pageStart += pageSize)
        pageStarts.Add(pageStart);
    candidates->SetPages(pageStarts.Data(), pageStarts.Count());
}

void CTextClient::PostCandidates(ICandidates * candidates) {
    constexpr u32 MIN_PAGE_SIZE = 9;
    const u32 count = candidates->GetCount();
    // New strings can bring the input method's own pages with them, so the pages are set again
    // before they are read below.
    if (candidates->HaveStringsChanged()) NormalizePages(candidates, count);
    TArray<u32> pageStarts;
    candidates->GetPages(&pageStarts);
    const u32 currentPage = candidates->GetCurrentPage();
    const u32 firstCandidate =
        currentPage < pageStarts.Count() ? std::min(pageStarts[currentPage], count) : 0;
    // firstCandidate is at most count, as std::clamp requires of its bounds. The last page ends at
    // count: with starts 0, 9, 18 and 20 candidates, page 2 holds candidates 18 and 19.
    const u32 nextPageStart = currentPage + 1 < pageStarts.Count()
                                  ? std::clamp(pageStarts[currentPage + 1], firstCandidate, count)
                                  : count;

    u32 selected;
    ImePage page = {.isVertical = m_isVertical,
                    .isPlainLayout = m_isPlainLayout,
                    .totalCandidates = count,
                    .selected = -1,
                    .firstCandidate = firstCandidate,
                    .pageSize = 0,
                    .candidateTexts = {}};
    // A missing selection, or one past the end of the list, remains -1.
    if (candidates->GetSelection(&selected) && selected < count) page.selected = static_cast<i32>(selected);
    for (u32 i = firstCandidate; i < nextPageStart && page.candidateCount < IME_MAX_PAGE_SIZE; ++i) {
        TArray<char16_t> text;
        candidates->GetString(i, &text);
        page.Add(text.Data(), text.Count());
    }
    // A short last page still reports 9: with 2 candidates, pageSize is 9 and candidateCount is 2.
    page.pageSize = std::max(page.candidateCount, MIN_PAGE_SIZE);
    ImePostCandidates(m_isListOpen ? OS_INPUT_IME_CANDIDATES_CHANGE : OS_INPUT_IME_CANDIDATES_OPEN, page);
    m_isListOpen = true;
}

void CTextClient::OnUpdateElement(u32 element) {
    if (m_isSystemUi || m_isStopping) return;
    TextReading reading;
    if (ICandidates * candidates = m_services->GetCandidates(element)) {
        m_candidateElement = element;
        PostCandidates(candidates);
    } else if (m_services->GetReading(element, &reading)) {
        PostReading(reading);
    }
}

void CTextClient::OnEndElement(u32 element) {
    TextReading reading;
    if (m_services->GetCandidates(element)) {
        // The count can already be 0, since elements that begin while the system draws them are
        // not counted. The test keeps it from wrapping.
        if (m_openElements) --m_openElements;
        if (m_openElements) return;
        m_isListOpen = false;
        if (!m_isStopping) ImePostClose(OS_INPUT_IME_CANDIDATES_CLOSE);
    } else if (m_services->GetReading(element, &reading) && !m_isStopping) {
        ImePostClose(OS_INPUT_IME_READING_CLOSE);
    }
}

// --- text ---

void CTextClient::OnEndEdit(const TextRange * changed, u32 count) {
    // The attributes are read before the text is posted, and also while stopping, when nothing is
    // posted.
    m_store.ReadAttributes(changed, count);
    if (!m_isStopping) m_store.PostText();
}

std::unique_ptr<CTextClient> & GetClient() {
    // The pointer itself is deliberately not destroyed at exit, so the client is not deactivated
    // by static destruction, only by an explicit reset or replacement.
    static auto & s_client = *new std::unique_ptr<CTextClient>;
    return s_client;
}

}  // namespace

bool TextClientStart(HWindow window) {
    if (!s_textServices) return false;
    // The client is stored before Activate, so callbacks during activation already find it. One
    // left from an earlier start is destroyed, and so deactivated, by this assignment.
    GetClient() = std::make_unique<CTextClient>(s_textServices, window);
    // If activation fails, the destructor still calls Deactivate.
    if (!s_textServices->Activate(GetClient().get(), &GetClient()->m_store)) GetClient().reset();
    return GetClient() != nullptr;
}
void TextClientStop() { GetClient().reset(); }

void TextClientSetFocused(bool isFocused) { GetClient()->SetFieldFocused(isFocused); }
void TextClientRefocus() { GetClient()->UpdateServicesFocus(); }
// Only plain key messages are offered to the services; combinations with Alt arrive as
// WM_SYSKEYDOWN and go on to the window.
bool TextClientConsumeKey(const HostMessage & message) {
    const bool isKey = message.message == WM_KEYDOWN || message.message == WM_KEYUP;
    return isKey && GetClient()->m_services->ConsumeKey(message);
}
void TextClientSetSystemUi(bool isEnabled) { GetClient()->SetSystemUi(isEnabled); }

void TextClientSetText(const char16_t * text, u32 chars) { GetClient()->m_store.SetFieldText(text, chars); }
void TextClientSetSelection(u32 caret, u32 start, u32 end) {
    GetClient()->m_store.SetFieldSelection(caret, start, end);
}
void TextClientSetRect(const HostRect & rect) { GetClient()->m_store.SetFieldRect(rect); }

// Has no effect unless a list is open. The close event is not posted here; it follows when the
// services end the element.
void TextClientCloseCandidates() {
    if (ICandidates * candidates = GetClient()->OpenCandidates()) candidates->Abort();
}
void TextClientSelectCandidate(u32 candidate) {
    if (ICandidates * candidates = GetClient()->OpenCandidates()) candidates->SetSelection(candidate);
}
void TextClientEndComposition() { GetClient()->EndComposition(); }
