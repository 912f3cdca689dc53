/*
 * Keeps sections of keys in memory, where each key has an array of texts addressed by index, and
 * converts between this form and UTF-16 text. Adding a file only opens it and queues its handle.
 * The other functions that take a profile reach it through GetProfile, which first parses the
 * queue in order. The parser stores names and values through the same methods as the setters, so
 * both follow the same rules for replacing. Numbers are kept as text and converted at each query.
 * Names, values and nodes live in an arena owned by the profile, and enumerators keep that profile
 * alive.
 */
#include "base/services/profile.h"
#include "base/archive/file.h"
#include "base/rtl/hash.h"
#include "base/rtl/log.h"
#include "base/rtl/str.h"
#include <bit>
#include <memory>
#include <span>

static constexpr char16_t BYTE_ORDER_MARK = 0xFEFF;

// Allocates all memory of a profile from a few blocks, which are freed together. This makes loading and releasing
// large files fast.
namespace {
class Arena {
public:
    Arena() = default;
    Arena(const Arena &) = delete;
    Arena & operator=(const Arena &) = delete;
    ~Arena() {
        // The next pointer is read before the block that contains it is freed.
        for (Block * block = m_blocks; block;) MemFree(std::exchange(block, block->next));
    }

    template <class T>
    T * Alloc(usize count) {  // the elements are not constructed
        // Rounds up so that the cursor stays aligned for the next request. With 8-byte pointers,
        // five char16_t need 10 bytes, and (10 + 7) & ~7 reserves 16. Types with a stricter
        // alignment than a pointer must not be allocated here.
        const usize bytes = (sizeof(T) * count + ALIGNMENT - 1) & ~(ALIGNMENT - 1);
        // If the request does not fit, the rest of the current block stays unused.
        if (bytes > m_freeBytes) AddBlock(bytes);
        m_freeBytes -= bytes;
        return reinterpret_cast<T *>(std::exchange(m_cursor, m_cursor + bytes));
    }

private:
    static constexpr usize BLOCK_BYTES = 16384;
    static constexpr usize ALIGNMENT = alignof(void *);
    struct Block {
        Block * next;
    };
    void AddBlock(usize bytes) {
        // A request larger than a normal block gets a block of exactly its size.
        const usize size = std::max(bytes, BLOCK_BYTES);
        m_blocks = new (MemAlloc(sizeof(Block) + size)) Block{m_blocks};
        m_cursor = reinterpret_cast<u8 *>(m_blocks + 1);
        m_freeBytes = size;
    }

    Block * m_blocks = nullptr;
    u8 * m_cursor = nullptr;
    usize m_freeBytes = 0;
};

struct ProfileValue {
    char16_t * text = nullptr;  // null: not set, but a value with a higher index is
    u32 capacity = 0;           // including the terminator
};

struct ProfileKey {
    const char16_t * name;
    std::span<ProfileValue> values;  // the allocated size is the next power of two
    THashLink link;
};

struct ProfileSection {
    const char16_t * name;
    THash<ProfileKey, &ProfileKey::link, &ProfileKey::name> keys;
    THashLink link;
};

class CProfile : public CHandleObject {
public:
    ~CProfile() override {
        // Files that were added but not parsed by any query are still open here.
        for (const HFile file : m_pendingFiles) HandleClose(file);
        for (ProfileSection * section : m_sections) {
            m_sections.Remove(section);
            // The memory of the section belongs to the arena, so it is destroyed in place and not
            // deleted.
            section->~ProfileSection();
        }
    }

    // Takes ownership of the handle, which is closed after parsing or by the destructor.
    void AddFile(HFile file) { m_pendingFiles.Add(file); }
    void LoadPendingFiles();

    const auto & GetSections() const { return m_sections; }
    ProfileSection * FindSection(const char16_t * name) const { return m_sections.Find(name); }
    ProfileSection * FindOrAddSection(const char16_t * name) {
        return FindOrAdd<ProfileSection>(&m_sections, name);
    }

    ProfileKey * FindOrAddKey(ProfileSection * section, const char16_t * name) {
        return FindOrAdd<ProfileKey>(&section->keys, name);
    }

    // Old texts and arrays that are too small stay allocated until the profile is destroyed.
    void StoreValue(ProfileKey * key, u32 index, const char16_t * text, u32 length) {
        // The index is widened before the addition, so that with a 64-bit usize the highest u32
        // index does not wrap to a count of 0.
        if (index >= key->values.size()) AddValues(key, usize{index} + 1);
        ProfileValue & value = key->values[index];
        // A buffer is reused as long as text and terminator fit. "3.5" has a capacity of 4, so
        // "10" overwrites it, while "10.25" with length 5 gets a new buffer of 6. An unset value
        // has capacity 0, so even an empty text gets a buffer and is then no longer null.
        if (value.capacity <= length) value = {m_arena.Alloc<char16_t>(length + 1), length + 1};
        MemMove(value.text, text, length * sizeof(char16_t));  // `text` may be a part of the old value
        // The terminator must come after the move: if `text` is "bcdef" within the old value
        // "abcdef", writing index 5 first would erase the 'f'.
        value.text[length] = 0;
    }

private:
    // Extends the array to `count` values, which must be more than it has now.
    void AddValues(ProfileKey * key, usize count) {
        const std::span previous = key->values;
        ProfileValue * values = previous.data();
        // The capacity is not stored but follows from the size: 3 values occupy an array of 4, so
        // a fourth fits in place, and a fifth moves all of them to an array of 8. The test for an
        // empty array is needed because bit_ceil(0) is 1, although nothing is allocated yet.
        if (previous.empty() || count > std::bit_ceil(previous.size())) {
            values = m_arena.Alloc<ProfileValue>(std::bit_ceil(count));
            std::uninitialized_copy(previous.begin(), previous.end(), values);
        }
        // Arena memory is uninitialized, so skipped indices must be set to null texts here.
        // Elements beyond `count` stay unconstructed until a later call reaches them.
        std::uninitialized_value_construct(values + previous.size(), values + count);
        key->values = {values, count};
    }

    template <class T, class Table>
    T * FindOrAdd(Table * table, const char16_t * name) {  // adds a node if there is none
        T * node = table->Find(name);
        if (node) return node;
        const u32 chars = StrLen(name) + 1;
        // The node needs its own copy, since the caller's name may be in a buffer that is soon
        // reused, such as that of the parser.
        char16_t * copy = m_arena.Alloc<char16_t>(chars);
        MemCopy(copy, name, chars * sizeof(char16_t));
        // The braces set the name and leave the other members at their defaults. The name must be
        // set before Add, because it is the key of the table.
        node = new (m_arena.Alloc<T>(1)) T{copy};
        table->Add(node);
        return node;
    }

    // Declared first and therefore destroyed last, after the table whose nodes it holds.
    Arena m_arena;
    THash<ProfileSection, &ProfileSection::link, &ProfileSection::name> m_sections;
    TArray<HFile> m_pendingFiles;
};
}  // namespace

static CProfile * GetProfile(HProfile profile) {  // loads pending files first
    ASSERT(profile);
    auto * object = HandleGetObject<CProfile>(profile, HANDLE_KEY_ANY);
    object->LoadPendingFiles();
    return object;
}

// --- Reading text

static bool IsLineEnd(char16_t character) { return character == '\r' || character == '\n'; }
// Line ends count as whitespace, which is why a ';' at the beginning of a line starts a comment.
static bool IsWhitespace(char16_t character) {
    return character == ' ' || character == '\t' || IsLineEnd(character);
}

namespace {
// Makes one forward pass and looks back by one character at most. Every text gets its own parser,
// so the current section does not carry over from one file to the next.
class ProfileParser {
public:
    ProfileParser(CProfile * profile, const char16_t * text, const char16_t * end)
        : m_profile(profile), m_cursor(text), m_end(end) {}

    // Each branch consumes at least one character, so the loop ends. A ';' that does not follow
    // whitespace is an ordinary character: in "[a];b" it begins a key named ";b".
    void ParseText() {
        while (m_cursor != m_end) {
            if (IsCommentStart())
                SkipLine();
            else if (IsWhitespace(*m_cursor))
                ++m_cursor;
            else if (*m_cursor == '[')
                ReadSection();
            else
                ReadKey();
        }
    }

private:
    // Looking at the previous character is always possible, since the text starts after the byte-order mark.
    bool IsCommentStart() const {
        // Reads the character at the cursor, so callers must first check that the end is not
        // reached.
        return *m_cursor == ';' && (IsWhitespace(m_cursor[-1]) || m_cursor[-1] == BYTE_ORDER_MARK);
    }
    void SkipLine() {
        while (m_cursor != m_end && !IsLineEnd(*m_cursor)) ++m_cursor;
    }

    // The result is valid until the next call, because the buffer is reused. This suffices, as
    // adding a section or key copies the name.
    const char16_t * CopyName(const char16_t * start, const char16_t * end) {
        m_name.Clear();
        m_name.AddArray(start, static_cast<u32>(end - start));
        m_name.Add(0);
        return m_name.Data();
    }

    void ReadSection() {
        const char16_t * start = ++m_cursor;
        while (m_cursor != m_end && *m_cursor != ']' && !IsLineEnd(*m_cursor)) ++m_cursor;
        // A name that runs up to the end of the text opens no section.
        if (m_cursor == m_end) return;
        // A line end closes the name just as a ']' does. The name excludes the closing character,
        // and the cursor moves past it.
        m_section = m_profile->FindOrAddSection(CopyName(start, m_cursor++));
    }

    void ReadKey() {
        // The first character belongs to the name in any case, even if it is a '='. ParseText has
        // already ruled out whitespace, comments and '['.
        const char16_t * start = m_cursor++;
        while (m_cursor != m_end && *m_cursor != '=' && !IsLineEnd(*m_cursor) && !IsCommentStart())
            ++m_cursor;
        const char16_t * end = m_cursor;
        // At the very end of the text, trailing spaces belong to the name, as they do to a value.
        if (m_cursor != m_end)
            while (end != start + 1 && IsWhitespace(end[-1])) --end;
        // Created only when a key needs it, so a text that begins with a section header adds no
        // unnamed section.
        if (!m_section) m_section = m_profile->FindOrAddSection(u"");
        // A key without a '=' is added too. If it is new, it has no values, and queries treat it
        // like a missing key.
        ProfileKey * key = m_profile->FindOrAddKey(m_section, CopyName(start, end));
        if (m_cursor != m_end && *m_cursor == '=') {
            ++m_cursor;
            ReadValues(key);
        }
    }

    // Stores the values from the cursor to the end of the line. For `dry, "one, two"  ; x`, the
    // comma outside the quotes stores "dry" at index 0, and the ';' after a space stores "one,
    // two" at index 1.
    void ReadValues(ProfileKey * key) {
        bool isInQuotes = false;
        u32 trailingSpaces = 0;
        u32 index = 0;
        m_value.Clear();
        const auto storeValue = [&] {
            m_profile->StoreValue(key, index++, m_value.Data(), m_value.Count() - trailingSpaces);
            m_value.Clear();
            trailingSpaces = 0;
        };
        for (; m_cursor != m_end; ++m_cursor) {
            const char16_t character = *m_cursor;
            if (character == '"') {
                // Quotes only switch the mode and are not stored, so they can enclose a part of a
                // value: a"b,c"d becomes ab,cd.
                isInQuotes = !isInQuotes;
            } else if (isInQuotes) {
                if (character != '\r') m_value.Add(character);
                trailingSpaces = 0;
            } else if (IsLineEnd(character) || IsCommentStart()) {
                // An empty last value is not stored. "Speed =" thus keeps the value from an
                // earlier file, and "a," sets only index 0. The cursor stays on the line end or
                // ';', which ParseText then skips.
                if (!m_value.IsEmpty()) storeValue();
                return;
            } else if (character == ',') {
                // Unlike at the line end, an empty value is stored here, so that "a,,c" puts "c"
                // at index 2 and replaces an older value at index 1.
                storeValue();
            } else if (!IsWhitespace(character)) {
                m_value.Add(character);
                trailingSpaces = 0;
            } else if (!m_value.IsEmpty()) {
                m_value.Add(character);
                // Only the next character shows whether a space is inside the value or trails it,
                // so spaces are added and counted. For "far  ," five characters are collected, and
                // 5 - 2 = 3 are stored.
                ++trailingSpaces;
            }
        }
        trailingSpaces = 0;
        if (!m_value.IsEmpty()) storeValue();
    }

    CProfile * m_profile;
    const char16_t * m_cursor;
    const char16_t * m_end;
    ProfileSection * m_section = nullptr;  // null: no section yet; keys then go into the unnamed section
    TArray<char16_t> m_name;
    TArray<char16_t> m_value;
};
}  // namespace

static void ParseText(CProfile * profile, const char16_t * text, u32 chars) {
    if (!chars || text[0] != BYTE_ORDER_MARK) {
        LogMsgW(LOG_ERROR, u"Profile: Invalid unicode file");
        return;
    }
    // The text ends at the first zero, or after `chars` characters if there is none.
    const char16_t * end = std::find(text, text + chars, 0);
    ProfileParser(profile, text + 1, end).ParseText();
}

void CProfile::LoadPendingFiles() {
    if (m_pendingFiles.IsEmpty()) return;
    TArray<HFile> files;
    // Emptying the list first means that each handle is closed only here, and not again by the
    // destructor. Files are parsed in the order in which they were added, which lets later ones
    // override earlier ones.
    files.Swap(m_pendingFiles);
    for (const HFile file : files) {
        u32 bytes;
        const char16_t * text = FileLockText(file, &bytes);
        ParseText(this, text, bytes / sizeof(char16_t));
        FileUnlock(file, text);
        HandleClose(file);
    }
}

void ProfileParse(HProfile profile, const char16_t * text, u32 chars) {
    // GetProfile loads the pending files first, so this text overrides their values.
    ParseText(GetProfile(profile), text, chars);
}

// --- Writing text

// Adds quotes if the value contains special characters. Double quotes and carriage returns cannot be represented, and
// are dropped.
static void AppendValue(TArray<char16_t> * text, const char16_t * value) {
    // An index rather than a pointer, since adding characters can move the array.
    const u32 start = text->Count();
    bool needsQuotes = false;
    for (; *value; ++value) {
        if (*value != '"' && *value != '\r') text->Add(*value);
        needsQuotes |= *value == ',' || *value == ';' || *value == '\n';
    }
    // An empty value needs no quotes, and the checks of the first and last character below need at
    // least one.
    if (text->Count() == start) return;
    if (!needsQuotes && !IsWhitespace((*text)[start]) && !IsWhitespace(text->Top())) return;
    text->Insert(start, '"');
    text->Add('"');
}

static void AppendText(TArray<char16_t> * text, const char16_t * part) { text->AddArray(part, StrLen(part)); }

// The unnamed section is written as "[]", which the parser reads back as the section with the
// empty name. It therefore need not come first.
void ProfileFormat(HProfile profile, TArray<char16_t> * text) {
    text->Add(BYTE_ORDER_MARK);
    for (const ProfileSection * section : GetProfile(profile)->GetSections()) {
        text->Add('[');
        AppendText(text, section->name);
        AppendText(text, u"]\r\n");
        for (const ProfileKey * key : section->keys) {
            AppendText(text, key->name);
            text->Add('=');
            for (const ProfileValue & value : key->values) {
                if (&value != key->values.data()) text->Add(',');
                // An unset value leaves its place between the commas empty, which keeps the
                // indices of those after it. It is read back as an empty text, for which
                // ProfileGetString also returns the default.
                if (value.text) AppendValue(text, value.text);
            }
            AppendText(text, u"\r\n");
        }
        AppendText(text, u"\r\n");
    }
}

// --- Profiles and their files

HProfile ProfileCreate() { return HandleCreate<HProfile>(new CProfile, HANDLE_KEY_ANY); }

bool ProfileAddFile(HProfile profile, const char16_t * path) {
    ASSERT(profile);
    ASSERT(path);
    const HFile file = FileOpen(path, FILE_OPEN_READ);
    // Does not use GetProfile, which would parse the files that are already pending.
    if (file) HandleGetObject<CProfile>(profile, HANDLE_KEY_ANY)->AddFile(file);
    return file != nullptr;
}

bool ProfileSave(HProfile profile, const char16_t * path) {
    ASSERT(path);
    TArray<char16_t> text;
    // Formatting comes before opening the file, because it reads and closes all pending files, and
    // `path` may be one of them.
    ProfileFormat(profile, &text);
    const HFile file = FileOpen(path, FILE_OPEN_WRITE);
    if (!file) return false;
    const bool isWritten = FileWrite(file, text.Data(), text.Count() * sizeof(char16_t));
    HandleClose(file);
    return isWritten;
}

// --- Enumerators

namespace {
class CProfileEnum : public CHandleObject {  // holds a reference to its profile
public:
    // The reference keeps nodes and names in memory even if the caller closes the profile during
    // the enumeration.
    explicit CProfileEnum(CProfile * profile) : m_profile(profile) { profile->AddRef(); }
    ~CProfileEnum() override { m_profile->Release(); }

protected:
    CProfile * m_profile;
};

class CProfSectionEnum : public CProfileEnum {
public:
    explicit CProfSectionEnum(CProfile * profile)
        : CProfileEnum(profile), m_next(profile->GetSections().Head()) {}
    const char16_t * Next() {
        const ProfileSection * section = m_next;
        if (!section) return nullptr;
        // Sections are not removed while the profile exists, so the stored pointer stays valid
        // between calls. Once it is null, sections added later are not returned.
        m_next = m_profile->GetSections().Next(section);
        return section->name;
    }

private:
    const ProfileSection * m_next;
};

class CProfKeyEnum : public CProfileEnum {
public:
    // A missing section gives an enumerator that ends at once; Next then returns before it uses
    // m_section.
    CProfKeyEnum(CProfile * profile, const ProfileSection * section)
        : CProfileEnum(profile), m_section(section), m_next(section ? section->keys.Head() : nullptr) {}
    const char16_t * Next() {
        const ProfileKey * key = m_next;
        if (!key) return nullptr;
        m_next = m_section->keys.Next(key);
        return key->name;
    }

private:
    const ProfileSection * m_section;
    const ProfileKey * m_next;
};
}  // namespace

HProfSectionEnum ProfileEnumSections(HProfile profile) {
    if (!profile) return nullptr;
    return HandleCreate<HProfSectionEnum>(new CProfSectionEnum(GetProfile(profile)), HANDLE_KEY_ANY);
}

const char16_t * ProfileEnumNext(HProfSectionEnum enumerator) {
    ASSERT(enumerator);
    return HandleGetObject<CProfSectionEnum>(enumerator, HANDLE_KEY_ANY)->Next();
}

HProfKeyEnum ProfileEnumKeys(HProfile profile, const char16_t * section) {
    ASSERT(section);
    CProfile * object = GetProfile(profile);
    return HandleCreate<HProfKeyEnum>(new CProfKeyEnum(object, object->FindSection(section)), HANDLE_KEY_ANY);
}

const char16_t * ProfileKeyEnumNext(HProfKeyEnum enumerator) {
    ASSERT(enumerator);
    return HandleGetObject<CProfKeyEnum>(enumerator, HANDLE_KEY_ANY)->Next();
}

// --- Values

static const char16_t * FindValue(HProfile profile, const char16_t * sectionName, const char16_t * keyName,
                                  u32 index) {
    ASSERT(sectionName);
    ASSERT(keyName);
    const ProfileSection * section = GetProfile(profile)->FindSection(sectionName);
    const ProfileKey * key = section ? section->keys.Find(keyName) : nullptr;
    // Null covers a missing section, a missing key, an index past the last value, and a skipped
    // index that was never set.
    return key && index < key->values.size() ? key->values[index].text : nullptr;
}

const char16_t * ProfileGetString(HProfile profile, const char16_t * section, const char16_t * key,
                                  const char16_t * defaultValue, u32 index) {
    const char16_t * value = FindValue(profile, section, key, index);
    return value && value[0] ? value : defaultValue;
}

// The parser reports where it stopped. If that is the beginning, there was no number, and the
// default is returned. Otherwise the number counts even if other text follows: "12 km" gives 12
// and a notice, while trailing whitespace is accepted silently.
template <class T, class ParseProc>
static T GetNumber(HProfile profile, const char16_t * section, const char16_t * key, T defaultValue,
                   u32 index, const char16_t * typeName, ParseProc parse) {
    const char16_t * text = FindValue(profile, section, key, index);
    if (!text) return defaultValue;
    const char16_t * end;
    const T value = parse(text, &end);
    if (end == text) {
        LogMsgW(LOG_ERROR, u"The profile string [%s]:%s:'%s' is not a valid %s.", section, key, text,
                typeName);
        return defaultValue;
    }
    while (IsWhitespace(*end) || *end == '\v' || *end == '\f') ++end;
    if (*end)
        LogMsgW(LOG_NOTICE, u"The profile string [%s]:%s:'%s' contains trailing non-whitespace characters.",
                section, key, text);
    return value;
}

i32 ProfileGetInt(HProfile profile, const char16_t * section, const char16_t * key, i32 defaultValue,
                  u32 index) {
    return GetNumber(profile, section, key, defaultValue, index, u"integer",
                     [](const char16_t * text, const char16_t ** end) {
                         // The prefix decides the base, so a leading zero matters: "010" gives 8,
                         // not 10.
                         return StrToInt(text, end, STR_BASE_FROM_PREFIX);
                     });
}

u32 ProfileGetUnsigned(HProfile profile, const char16_t * section, const char16_t * key, u32 defaultValue,
                       u32 index) {
    return GetNumber(profile, section, key, defaultValue, index, u"unsigned integer",
                     [](const char16_t * text, const char16_t ** end) {
                         return StrToUnsigned(text, end, STR_BASE_FROM_PREFIX);
                     });
}

f32 ProfileGetFloat(HProfile profile, const char16_t * section, const char16_t * key, f32 defaultValue,
                    u32 index) {
    return GetNumber(profile, section, key, defaultValue, index, u"float", StrToDecimal);
}

void ProfileSetString(HProfile profile, const char16_t * section, const char16_t * key,
                      const char16_t * value, u32 index) {
    ASSERT(section);
    ASSERT(key);
    ASSERT(value);
    CProfile * object = GetProfile(profile);
    // Creates the section and key if needed. Setting index 2 of a new key leaves indices 0 and 1
    // unset.
    object->StoreValue(object->FindOrAddKey(object->FindOrAddSection(section), key), index, value,
                       StrLen(value));
}

void ProfileSetUnsigned(HProfile profile, const char16_t * section, const char16_t * key, u32 value,
                        u32 index) {
    // The largest value, 4294967295, needs 10 digits and a terminator. The buffer can be local
    // because StoreValue copies the text.
    char16_t text[16];
    StrPrintf(text, ArrayLength(text), u"%u", value);
    ProfileSetString(profile, section, key, text, index);
}
