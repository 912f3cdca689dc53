#include "base/services/profile.h"
#include "base/archive/file.h"
#include "base/rtl/hash.h"
#include "base/rtl/log.h"
#include "base/rtl/str.h"
#include <bit>
#include <memory>
#include <span>

static constexpr char16_t BYTE_ORDER_MARK = 0xFEFF;

// Everything that a profile holds lies in few blocks and dies with it. A long list of words is read and
// released at the speed of its text.
namespace {
class Arena {
public:
    Arena() = default;
    Arena(const Arena &) = delete;
    Arena & operator=(const Arena &) = delete;
    ~Arena() {
        for (Block * block = m_blocks; block;) MemFree(std::exchange(block, block->next));
    }

    template <class T>
    T * Alloc(usize count) {  // not constructed
        const usize bytes = (sizeof(T) * count + ALIGNMENT - 1) & ~(ALIGNMENT - 1);
        if (bytes > m_left) Grow(bytes);
        m_left -= bytes;
        return reinterpret_cast<T *>(std::exchange(m_at, m_at + bytes));
    }

private:
    static constexpr usize BLOCK_BYTES = 16384;
    static constexpr usize ALIGNMENT = alignof(void *);
    struct Block {
        Block * next;
    };
    void Grow(usize bytes) {
        const usize size = std::max(bytes, BLOCK_BYTES);
        m_blocks = new (MemAlloc(sizeof(Block) + size)) Block{m_blocks};
        m_at = reinterpret_cast<u8 *>(m_blocks + 1);
        m_left = size;
    }

    Block * m_blocks = nullptr;
    u8 * m_at = nullptr;
    usize m_left = 0;
};

struct ProfileValue {
    char16_t * text = nullptr;  // null: only a later one was set
    u32 room = 0;               // with the terminator
};

struct ProfileKey {
    const char16_t * name;
    std::span<ProfileValue> values;  // with room behind them up to a power of two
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
        for (const HFile file : m_pending) HandleClose(file);
        for (ProfileSection * section : m_sections) {
            m_sections.Remove(section);
            section->~ProfileSection();
        }
    }

    void AddFile(HFile file) { m_pending.Add(file); }
    void LoadPending();

    const auto & Sections() const { return m_sections; }
    ProfileSection * FindSection(const char16_t * name) const { return m_sections.Find(name); }
    ProfileSection * TakeSection(const char16_t * name) { return Take<ProfileSection>(&m_sections, name); }

    ProfileKey * TakeKey(ProfileSection * section, const char16_t * name) {
        return Take<ProfileKey>(&section->keys, name);
    }

    // What is outgrown, a text or a list of values, stays behind in its block.
    void StoreValue(ProfileKey * key, u32 index, const char16_t * text, u32 length) {
        if (index >= key->values.size()) AddValues(key, usize{index} + 1);
        ProfileValue & value = key->values[index];
        if (value.room <= length) value = {m_arena.Alloc<char16_t>(length + 1), length + 1};
        MemMove(value.text, text, length * sizeof(char16_t));  // it may be a part of what it replaces
        value.text[length] = 0;
    }

private:
    void AddValues(ProfileKey * key, usize count) {
        const std::span previous = key->values;
        ProfileValue * values = previous.data();
        if (previous.empty() || count > std::bit_ceil(previous.size())) {
            values = m_arena.Alloc<ProfileValue>(std::bit_ceil(count));
            std::uninitialized_copy(previous.begin(), previous.end(), values);
        }
        std::uninitialized_value_construct(values + previous.size(), values + count);
        key->values = {values, count};
    }

    template <class T, class Table>
    T * Take(Table * table, const char16_t * name) {  // made when missing
        T * node = table->Find(name);
        if (node) return node;
        const u32 chars = StrLen(name) + 1;
        char16_t * copy = m_arena.Alloc<char16_t>(chars);
        MemCopy(copy, name, chars * sizeof(char16_t));
        node = new (m_arena.Alloc<T>(1)) T{copy};
        table->Add(node);
        return node;
    }

    Arena m_arena;
    THash<ProfileSection, &ProfileSection::link, &ProfileSection::name> m_sections;
    TArray<HFile> m_pending;
};
}  // namespace

static CProfile * GetProfile(HProfile profile) {  // with all that was added to it
    ASSERT(profile);
    auto * object = HandleGetObject<CProfile>(profile, HANDLE_KEY_ANY);
    object->LoadPending();
    return object;
}

// --- Reading text

static bool IsLineEnd(char16_t c) { return c == '\r' || c == '\n'; }
static bool IsBlank(char16_t c) { return c == ' ' || c == '\t' || IsLineEnd(c); }

namespace {
class ProfileParser {
public:
    ProfileParser(CProfile * profile, const char16_t * text, const char16_t * end)
        : m_profile(profile), m_at(text), m_end(end) {}

    void Parse() {
        while (m_at != m_end) {
            if (IsCommentStart())
                SkipLine();
            else if (IsBlank(*m_at))
                ++m_at;
            else if (*m_at == '[')
                ReadSection();
            else
                ReadKey();
        }
    }

private:
    // The byte-order mark stands before the text, so there is always a character to look back at.
    bool IsCommentStart() const { return *m_at == ';' && (IsBlank(m_at[-1]) || m_at[-1] == BYTE_ORDER_MARK); }
    void SkipLine() {
        while (m_at != m_end && !IsLineEnd(*m_at)) ++m_at;
    }

    const char16_t * Name(const char16_t * start, const char16_t * end) {
        m_name.Clear();
        m_name.AddArray(start, static_cast<u32>(end - start));
        m_name.Add(0);
        return m_name.Data();
    }

    void ReadSection() {
        const char16_t * start = ++m_at;
        while (m_at != m_end && *m_at != ']' && !IsLineEnd(*m_at)) ++m_at;
        if (m_at == m_end) return;
        m_section = m_profile->TakeSection(Name(start, m_at++));
    }

    void ReadKey() {
        const char16_t * start = m_at++;
        while (m_at != m_end && *m_at != '=' && !IsLineEnd(*m_at) && !IsCommentStart()) ++m_at;
        const char16_t * end = m_at;
        if (m_at != m_end)  // a name at the very end of the text keeps its blanks, like a value there
            while (end != start + 1 && IsBlank(end[-1])) --end;
        if (!m_section) m_section = m_profile->TakeSection(u"");
        ProfileKey * key = m_profile->TakeKey(m_section, Name(start, end));
        if (m_at != m_end && *m_at == '=') {
            ++m_at;
            ReadValues(key);
        }
    }

    void ReadValues(ProfileKey * key) {
        bool inQuotes = false;
        u32 trailingBlanks = 0;
        u32 index = 0;
        m_value.Clear();
        const auto endValue = [&] {
            m_profile->StoreValue(key, index++, m_value.Data(), m_value.Count() - trailingBlanks);
            m_value.Clear();
            trailingBlanks = 0;
        };
        for (; m_at != m_end; ++m_at) {
            const char16_t c = *m_at;
            if (c == '"') {
                inQuotes = !inQuotes;
            } else if (inQuotes) {
                if (c != '\r') m_value.Add(c);
                trailingBlanks = 0;
            } else if (IsLineEnd(c) || IsCommentStart()) {
                if (!m_value.IsEmpty()) endValue();
                return;
            } else if (c == ',') {
                endValue();
            } else if (!IsBlank(c)) {
                m_value.Add(c);
                trailingBlanks = 0;
            } else if (!m_value.IsEmpty()) {
                m_value.Add(c);
                ++trailingBlanks;
            }
        }
        trailingBlanks = 0;
        if (!m_value.IsEmpty()) endValue();
    }

    CProfile * m_profile;
    const char16_t * m_at;
    const char16_t * m_end;
    ProfileSection * m_section = nullptr;  // none yet: the one without a name
    TArray<char16_t> m_name;
    TArray<char16_t> m_value;
};
}  // namespace

static void Parse(CProfile * profile, const char16_t * text, u32 chars) {
    if (!chars || text[0] != BYTE_ORDER_MARK) {
        LogMsgW(LOG_ERROR, u"Profile: Invalid unicode file");
        return;
    }
    const char16_t * end = std::find(text, text + chars, 0);
    ProfileParser(profile, text + 1, end).Parse();
}

void CProfile::LoadPending() {
    if (m_pending.IsEmpty()) return;
    TArray<HFile> files;
    files.Swap(m_pending);
    for (const HFile file : files) {
        u32 bytes;
        const char16_t * text = FileLockText(file, &bytes);
        Parse(this, text, bytes / sizeof(char16_t));
        FileUnlock(file, text);
        HandleClose(file);
    }
}

void ProfileParse(HProfile profile, const char16_t * text, u32 chars) {
    Parse(GetProfile(profile), text, chars);
}

// --- Writing text

// Quotes what the parser would otherwise take for its own. A quote and a carriage return have no form.
static void AppendValue(TArray<char16_t> * text, const char16_t * value) {
    const u32 start = text->Count();
    bool needsQuotes = false;
    for (; *value; ++value) {
        if (*value != '"' && *value != '\r') text->Add(*value);
        needsQuotes |= *value == ',' || *value == ';' || *value == '\n';
    }
    if (text->Count() == start) return;
    if (!needsQuotes && !IsBlank((*text)[start]) && !IsBlank(text->Top())) return;
    text->Insert(start, '"');
    text->Add('"');
}

static void AppendText(TArray<char16_t> * text, const char16_t * part) { text->AddArray(part, StrLen(part)); }

void ProfileFormat(HProfile profile, TArray<char16_t> * text) {
    text->Add(BYTE_ORDER_MARK);
    for (const ProfileSection * section : GetProfile(profile)->Sections()) {
        text->Add('[');
        AppendText(text, section->name);
        AppendText(text, u"]\r\n");
        for (const ProfileKey * key : section->keys) {
            AppendText(text, key->name);
            text->Add('=');
            for (const ProfileValue & value : key->values) {
                if (&value != key->values.data()) text->Add(',');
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
    if (file) HandleGetObject<CProfile>(profile, HANDLE_KEY_ANY)->AddFile(file);
    return file != nullptr;
}

bool ProfileSave(HProfile profile, const char16_t * path) {
    ASSERT(path);
    TArray<char16_t> text;
    ProfileFormat(profile, &text);
    const HFile file = FileOpen(path, FILE_OPEN_WRITE);
    if (!file) return false;
    const bool isWritten = FileWrite(file, text.Data(), text.Count() * sizeof(char16_t));
    HandleClose(file);
    return isWritten;
}

// --- Names in their order

namespace {
class CProfileEnum : public CHandleObject {  // keeps its profile alive
public:
    explicit CProfileEnum(CProfile * profile) : m_profile(profile) { profile->AddRef(); }
    ~CProfileEnum() override { m_profile->Release(); }

protected:
    CProfile * m_profile;
};

class CProfSectionEnum : public CProfileEnum {
public:
    explicit CProfSectionEnum(CProfile * profile)
        : CProfileEnum(profile), m_next(profile->Sections().Head()) {}
    const char16_t * Next() {
        const ProfileSection * section = m_next;
        if (!section) return nullptr;
        m_next = m_profile->Sections().Next(section);
        return section->name;
    }

private:
    const ProfileSection * m_next;
};

class CProfKeyEnum : public CProfileEnum {
public:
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
    return key && index < key->values.size() ? key->values[index].text : nullptr;
}

const char16_t * ProfileGetString(HProfile profile, const char16_t * section, const char16_t * key,
                                  const char16_t * defaultValue, u32 index) {
    const char16_t * value = FindValue(profile, section, key, index);
    return value && value[0] ? value : defaultValue;
}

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
    while (IsBlank(*end) || *end == '\v' || *end == '\f') ++end;
    if (*end)
        LogMsgW(LOG_NOTICE, u"The profile string [%s]:%s:'%s' contains trailing non-whitespace characters.",
                section, key, text);
    return value;
}

i32 ProfileGetInt(HProfile profile, const char16_t * section, const char16_t * key, i32 defaultValue,
                  u32 index) {
    return GetNumber(profile, section, key, defaultValue, index, u"integer",
                     [](const char16_t * text, const char16_t ** end) { return StrToInt(text, end, 0); });
}

u32 ProfileGetUnsigned(HProfile profile, const char16_t * section, const char16_t * key, u32 defaultValue,
                       u32 index) {
    return GetNumber(
        profile, section, key, defaultValue, index, u"unsigned integer",
        [](const char16_t * text, const char16_t ** end) { return StrToUnsigned(text, end, 0); });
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
    object->StoreValue(object->TakeKey(object->TakeSection(section), key), index, value, StrLen(value));
}

void ProfileSetUnsigned(HProfile profile, const char16_t * section, const char16_t * key, u32 value,
                        u32 index) {
    char16_t text[16];
    StrPrintf(text, ArrayLength(text), u"%u", value);
    ProfileSetString(profile, section, key, text, index);
}
