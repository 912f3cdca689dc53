#include "qv/account/acctclitemplate.h"
#include "base/os/system/appinfo.h"
#include "base/os/system/path.h"
#include "base/rtl/array.h"
#include "base/rtl/bitio.h"
#include "base/rtl/owner.h"
#include "base/rtl/str.h"
#include "host/system/file.h"
#include "host/system/text.h"
#include "qv/const/constchar.h"
#include "qv/const/constitem.h"
#include "qv/const/constskill.h"
#include "qv/state/topic.h"
#include <algorithm>
#include <vector>

const TopicMessages ACCTCLITEMPLATE_MESSAGES = {};

// --- codes ------------------------------------------------------------------------------------------------

namespace {

constexpr char16_t DIGITS[] = u"ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_";
constexpr u32 DIGIT_BITS = 6, VERSION = 1, VERSION_BITS = 4, TYPE_BITS = 2;

// Reads or writes the fields of both template types, so that both directions use the same code. A missing field, or a
// value at or above its limit, makes the code invalid.
class CodeSerializer {
public:
    explicit CodeSerializer(BitWriter * writer) : m_writer(writer) {}
    explicit CodeSerializer(BitReader * reader) : m_reader(reader) {}

    void SerializeField(u32 * value, u32 bits, u32 limit) {
        if (m_writer) return BitWriterWrite(m_writer, bits, *value < limit ? *value : 0);
        *value = BitReaderRead(m_reader, bits);
        m_isValid = m_isValid && *value < limit;
        if (!m_isValid) *value = 0;
    }
    bool IsValid() const { return m_isValid; }

private:
    BitWriter * m_writer = nullptr;
    BitReader * m_reader = nullptr;
    bool m_isValid = true;
};

void Serialize(CodeSerializer & serializer, TemplateSkills * skills) {
    constexpr u32 PROFESSION_BITS = 4, COUNT_BITS = 4, ATTRIBUTE_BITS = 6, POINTS_BITS = 4, SKILL_BITS = 12;
    serializer.SerializeField(&skills->primary, PROFESSION_BITS, CHAR_PROFESSIONS);
    serializer.SerializeField(&skills->secondary, PROFESSION_BITS, CHAR_PROFESSIONS);
    serializer.SerializeField(&skills->attribCount, COUNT_BITS, TEMPLATE_ATTRIBS + 1);
    for (u32 i = 0; i < skills->attribCount; ++i) {
        serializer.SerializeField(&skills->attribs[i].attribute, ATTRIBUTE_BITS, ATTRIBUTES);
        serializer.SerializeField(&skills->attribs[i].points, POINTS_BITS, 1 << POINTS_BITS);
    }
    for (u32 & skill : skills->skills) serializer.SerializeField(&skill, SKILL_BITS, SKILLS);
}

void Serialize(CodeSerializer & serializer, TemplateEquipment * equipment) {
    constexpr u32 PIECE_COUNT_BITS = 3, SLOT_BITS = 4, ITEM_BITS = 9, UNLOCK_COUNT_BITS = 2, UNLOCK_BITS = 9,
                  DYE_BITS = 4;
    serializer.SerializeField(&equipment->count, PIECE_COUNT_BITS, TEMPLATE_PIECES + 1);
    for (u32 i = 0; i < equipment->count; ++i) {
        TemplatePiece & piece = equipment->pieces[i];
        serializer.SerializeField(&piece.slot, SLOT_BITS, ITEM_EQUIP_SLOTS);
        serializer.SerializeField(&piece.pvpItem, ITEM_BITS, ITEM_PVP_ITEMS);
        serializer.SerializeField(&piece.unlockCount, UNLOCK_COUNT_BITS, TEMPLATE_UNLOCKS + 1);
        for (u32 unlock = 0; unlock < piece.unlockCount; ++unlock)
            serializer.SerializeField(&piece.unlocks[unlock], UNLOCK_BITS, ITEM_PVP_UNLOCKS);
        serializer.SerializeField(&piece.dye, DYE_BITS, 1 << DYE_BITS);
    }
}

void Serialize(CodeSerializer & serializer, TemplateBuild * build) {
    u32 version = VERSION, type = build->type;
    serializer.SerializeField(&version, VERSION_BITS, VERSION + 1);
    serializer.SerializeField(&type, TYPE_BITS, TEMPLATE_NONE);
    build->type = static_cast<TemplateType>(type);
    if (type == TEMPLATE_SKILLS)
        Serialize(serializer, &build->skills);
    else
        Serialize(serializer, &build->equipment);
}

}  // namespace

std::u16string AcctCliTemplateEncode(const TemplateBuild & build) {
    if (!VERIFY(build.type < TEMPLATE_NONE)) return {};
    TArray<u8> bytes;
    BitWriter writer;
    BitWriterInitArray(&writer, &bytes);
    CodeSerializer serializer(&writer);
    TemplateBuild fields = build;
    Serialize(serializer, &fields);
    const u32 bitCount = 8 * bytes.Count() + writer.bufferedBitCount;
    BitWriterFlush(&writer);
    BitReader reader;
    BitReaderInitArray(&reader, bytes);
    std::u16string text;
    for (u32 bitIndex = 0; bitIndex < bitCount; bitIndex += DIGIT_BITS) {
        const u32 digitBits = std::min(8 * bytes.Count() - bitIndex, DIGIT_BITS);
        text += DIGITS[BitReaderRead(&reader, digitBits)];
    }
    return text;
}

bool AcctCliTemplateDecode(const char16_t * text, TemplateBuild * build) {
    constexpr u32 MAX_DIGITS = 56;
    TArray<u8> bytes;
    BitWriter writer;
    BitWriterInitArray(&writer, &bytes);
    *build = {};
    u32 digitCount = 0;
    for (; text[digitCount]; ++digitCount) {
        const char16_t * digit = StrChr(DIGITS, text[digitCount]);
        if (!digit || digitCount == MAX_DIGITS) return false;
        BitWriterWrite(&writer, DIGIT_BITS, static_cast<u32>(digit - DIGITS));
    }
    BitWriterFlush(&writer);
    BitReader reader;
    BitReaderInitArray(&reader, bytes);
    CodeSerializer serializer(&reader);
    TemplateBuild decoded;
    Serialize(serializer, &decoded);
    // The remaining bits of the last digit must be 0.
    const u32 usedBits = 8 * BitReaderBytesRead(reader) - reader.bufferedBitCount;
    if (!serializer.IsValid() || reader.error || (usedBits + DIGIT_BITS - 1) / DIGIT_BITS != digitCount)
        return false;
    if (BitReaderRead(&reader, digitCount * DIGIT_BITS - usedBits)) return false;
    *build = decoded;
    return true;
}

TemplateType AcctCliTemplateCodeGetType(const char16_t * code) {
    TemplateBuild build;
    return AcctCliTemplateDecode(code, &build) ? build.type : TEMPLATE_NONE;
}

bool AcctCliTemplateUsesSecondary(const TemplateSkills & skills) {
    const u32 secondaryProfession = skills.secondary;
    if (!secondaryProfession) return false;
    for (u32 i = 0; i < std::min(skills.attribCount, TEMPLATE_ATTRIBS); ++i)
        if (skills.attribs[i].attribute < ATTRIBUTES &&
            ConstAttribGet(skills.attribs[i].attribute).profession == secondaryProfession)
            return true;
    return std::ranges::any_of(skills.skills, [=](u32 skill) {
        return skill && skill < SKILLS && ConstSkillGet(skill).profession == secondaryProfession;
    });
}

// --- known templates --------------------------------------------------------------------------------------

namespace {

struct PathEntry {  // a template or a folder; its id is its index plus 1
    TemplateType type;
    std::u16string path;  // with a trailing backslash for folders
    bool exists = true;
};
struct Templates {
    static constexpr Topic TOPIC = TOPIC_ACCTCLITEMPLATE;
    static constexpr bool IS_PERSISTENT = true;

    // Removed entries stay, so that they get their old id when they return.
    std::vector<PathEntry> templates, folders;
    bool isReady[TEMPLATE_NONE] = {};
};

Templates & State() { return TopicState<Templates>(); }

// Compares like the host's file system, which ignores case in all scripts.
bool IsSamePath(std::u16string_view a, std::u16string_view b) {
    return TextEqualsIgnoreCase(a.data(), a.size(), b.data(), b.size());
}

// Also updates the spelling of a known path.
u32 FindOrAddId(std::vector<PathEntry> & entries, TemplateType type, const std::u16string & path) {
    for (u32 i = 0; i < entries.size(); ++i)
        if (entries[i].type == type && IsSamePath(entries[i].path, path)) {
            entries[i].path = path;
            return i + 1;
        }
    entries.push_back({.type = type, .path = path, .exists = false});
    return static_cast<u32>(entries.size());
}
const PathEntry * FindEntry(const std::vector<PathEntry> & entries, u32 id) {
    return id && id <= entries.size() && entries[id - 1].exists ? &entries[id - 1] : nullptr;
}

// Finds only direct content of the folder, not that of subfolders.
bool FindNextEntry(const std::vector<PathEntry> & entries, TemplateType type, const char16_t * folder,
                   u32 * id) {
    const u32 folderLength = StrLen(folder);
    while (++*id <= entries.size()) {
        const PathEntry & entry = entries[*id - 1];
        if (!entry.exists || entry.type != type ||
            !IsSamePath(std::u16string_view(entry.path).substr(0, folderLength), folder))
            continue;
        const usize separator = entry.path.find(u'\\', folderLength);
        if (entry.path.size() > folderLength &&
            (separator == entry.path.npos || separator + 1 == entry.path.size()))
            return true;
    }
    *id = 0;
    return false;
}

constexpr char16_t EXTENSION[] = u".txt";

std::u16string GetFilePath(TemplateType type, const std::u16string & path) {
    return AcctCliTemplateGetRoot(type) + path + EXTENSION;
}

}  // namespace

std::u16string AcctCliTemplateGetRoot(TemplateType type) {
    char16_t folder[MAX_PATH];
    OsGetDataFolder(folder, MAX_PATH);
    std::u16string root = folder;
    while (!root.empty() && root.back() == '\\') root.pop_back();
    return root + (type == TEMPLATE_EQUIPMENT ? u"\\Templates\\Equipment" : u"\\Templates\\Skills");
}

void AcctCliTemplateLoad(TemplateType type) {
    if (!VERIFY(type < TEMPLATE_NONE) || std::exchange(State().isReady[type], true)) return;
    const std::u16string root = AcctCliTemplateGetRoot(type);
    const std::vector<PathEntry> previousTemplates = State().templates;
    for (std::vector<PathEntry> * entries : {&State().templates, &State().folders})
        for (PathEntry & entry : *entries) entry.exists = entry.exists && entry.type != type;
    TArray<PathFindResult> foundPaths;
    PathFindFiles(&foundPaths, (root + u"\\*").c_str(),
                  PATH_FIND_FILES | PATH_FIND_FOLDERS | PATH_FIND_RECURSE);
    for (const PathFindResult & foundPath : foundPaths) {
        std::u16string path = foundPath.path;
        if (path.size() <= root.size() || StrCmpI(path.c_str(), root.c_str(), static_cast<u32>(root.size())))
            continue;
        path.erase(0, root.size());
        const bool isFolder = foundPath.kind & PATH_FIND_FOLDERS;
        if (isFolder) {
            path += u'\\';
        } else {
            if (StrCmpI(PathGetExt(path.c_str()), EXTENSION)) continue;
            path.resize(path.size() - (ArrayLength(EXTENSION) - 1));
        }
        std::vector<PathEntry> & entries = isFolder ? State().folders : State().templates;
        entries[FindOrAddId(entries, type, path) - 1].exists = true;
    }
    for (u32 i = 0; i < previousTemplates.size(); ++i)
        if (previousTemplates[i].exists && !State().templates[i].exists)
            FrameBroadcast(TemplateRemoved{i + 1});
        else if (previousTemplates[i].exists && previousTemplates[i].type == type)
            FrameBroadcast(TemplateChanged{i + 1});  // the file may have changed
    FrameBroadcast(TemplatesReady{type});
}

void AcctCliTemplateInvalidate(TemplateType type) {
    if (VERIFY(type < TEMPLATE_NONE)) State().isReady[type] = false;
}

bool AcctCliTemplateIsReady(TemplateType type) { return type < TEMPLATE_NONE && State().isReady[type]; }

bool AcctCliTemplateNextFolder(TemplateType type, const char16_t * folder, u32 * id) {
    return FindNextEntry(State().folders, type, folder, id);
}
bool AcctCliTemplateNext(TemplateType type, const char16_t * folder, u32 * id) {
    return FindNextEntry(State().templates, type, folder, id);
}
const char16_t * AcctCliTemplateFolderGetPath(u32 id) {
    const PathEntry * folder = FindEntry(State().folders, id);
    return folder ? folder->path.c_str() : u"\\";
}
TemplateType AcctCliTemplateGetType(u32 id) {
    const PathEntry * entry = FindEntry(State().templates, id);
    return entry ? entry->type : TEMPLATE_NONE;
}
const char16_t * AcctCliTemplateGetName(u32 id) {
    const PathEntry * entry = id && id <= State().templates.size() ? &State().templates[id - 1] : nullptr;
    return entry ? entry->path.c_str() + entry->path.rfind(u'\\') + 1 : u"";
}

// --- files ------------------------------------------------------------------------------------------------

TemplateResult AcctCliTemplateGet(u32 id, TemplateBuild * build) {
    constexpr usize MAX_BYTES = 1024;
    const PathEntry * entry = FindEntry(State().templates, id);
    *build = {};
    if (!entry) return TEMPLATE_BAD_FILE;
    const HostFileOwner file =
        HostFileOpen(GetFilePath(entry->type, entry->path).c_str(), HOST_FILE_READ | HOST_FILE_SHARE_READ);
    if (!file) return TEMPLATE_BAD_FILE;
    char fileText[MAX_BYTES];
    const usize byteCount = HostFileRead(file, HOST_FILE_START, fileText, MAX_BYTES);
    std::u16string code;
    for (usize i = 0; i < byteCount; ++i)
        if (static_cast<u8>(fileText[i]) > ' ') code += static_cast<u8>(fileText[i]);
    return AcctCliTemplateDecode(code.c_str(), build) && build->type == entry->type ? TEMPLATE_DONE
                                                                                    : TEMPLATE_BAD_CODE;
}

// Removes characters that are not allowed in file names, and dots at both ends, so that no path leads to a parent
// folder.
static std::u16string SanitizePathPart(std::u16string part) {
    constexpr char16_t TRIMMED_CHARS[] = u" .";
    std::erase_if(part, [](char16_t c) { return c < ' ' || StrChr(u"*:/<>|\"?", c); });
    part.erase(part.find_last_not_of(TRIMMED_CHARS) + 1);
    part.erase(0, part.find_first_not_of(TRIMMED_CHARS));
    return part;
}

static TemplateResult BuildTemplatePath(TemplateType type, const char16_t * folder, const char16_t * input,
                                        std::u16string * path) {
    std::u16string remaining = input;
    *path = folder;
    for (;;) {
        const usize separator = remaining.find(u'\\');
        const std::u16string part = SanitizePathPart(remaining.substr(0, separator));
        if (part.empty()) return TEMPLATE_BAD_NAME;
        *path += part;
        if (separator == remaining.npos) break;
        *path += u'\\';
        remaining.erase(0, separator + 1);
    }
    constexpr usize TEMPORARY_SUFFIX_CHARS = 4;  // the temporary name while the file is written
    return GetFilePath(type, *path).size() + TEMPORARY_SUFFIX_CHARS < HOST_PATH_CHARS ? TEMPLATE_DONE
                                                                                      : TEMPLATE_BAD_FILE;
}

static bool WriteFile(const std::u16string & path, const std::u16string & code) {
    const std::string text(code.begin(), code.end());
    return HostFileReplace(path.c_str(), text.data(), text.size());
}

static bool MoveFile(const std::u16string & from, const std::u16string & to) {
    if (!IsSamePath(from, to)) return HostPathMove(from.c_str(), to.c_str(), HOST_KEEP_EXISTING);
    // Names that differ only in case are the same file for the host, so the file is renamed in two steps.
    const std::u16string temporary = from + u".new";
    if (!HostPathMove(from.c_str(), temporary.c_str(), HOST_REPLACE_EXISTING)) return false;
    if (HostPathMove(temporary.c_str(), to.c_str(), HOST_KEEP_EXISTING)) return true;
    HostPathMove(temporary.c_str(), from.c_str(), HOST_KEEP_EXISTING);
    return false;
}

static void AddOrUpdateTemplate(TemplateType type, const std::u16string & path) {
    Templates & state = State();
    // The parent folders may be new, too.
    for (usize separator = path.find(u'\\', 1); separator != path.npos;
         separator = path.find(u'\\', separator + 1))
        state.folders[FindOrAddId(state.folders, type, path.substr(0, separator + 1)) - 1].exists = true;
    const u32 id = FindOrAddId(state.templates, type, path);
    const bool existed = std::exchange(state.templates[id - 1].exists, true);
    if (!existed) state.templates[id - 1].path = path;  // the new spelling
    if (existed)
        FrameBroadcast(TemplateChanged{id});
    else
        FrameBroadcast(TemplateAdded{id});
}

TemplateResult AcctCliTemplateSave(const char16_t * folder, const char16_t * name,
                                   const TemplateBuild & build) {
    std::u16string path;
    if (!VERIFY(build.type < TEMPLATE_NONE)) return TEMPLATE_BAD_CODE;
    if (const TemplateResult result = BuildTemplatePath(build.type, folder, name, &path);
        result != TEMPLATE_DONE)
        return result;
    const std::u16string filePath = GetFilePath(build.type, path);
    if (PathCreateDirectory(filePath.c_str(), PATH_CREATE_ALL | PATH_NAMES_FILE) ||
        !WriteFile(filePath, AcctCliTemplateEncode(build)))
        return TEMPLATE_BAD_FILE;
    AddOrUpdateTemplate(build.type, path);
    return TEMPLATE_DONE;
}

u32 AcctCliTemplateFind(TemplateType type, const char16_t * folder, const char16_t * name) {
    std::u16string path;
    const std::vector<PathEntry> & templates = State().templates;
    if (BuildTemplatePath(type, folder, name, &path) != TEMPLATE_DONE) return 0;
    for (u32 id = 1; id <= templates.size(); ++id)
        if (const PathEntry * entry = FindEntry(templates, id);
            entry && entry->type == type && IsSamePath(entry->path, path))
            return id;
    return 0;
}

TemplateResult AcctCliTemplateRename(u32 id, const char16_t * folder, const char16_t * name) {
    TemplateBuild build;
    if (const TemplateResult result = AcctCliTemplateGet(id, &build); result != TEMPLATE_DONE) return result;
    std::u16string path;
    if (const TemplateResult result = BuildTemplatePath(build.type, folder, name, &path);
        result != TEMPLATE_DONE)
        return result;
    const std::u16string previousPath = State().templates[id - 1].path;
    if (previousPath == path) return TEMPLATE_DONE;
    const bool isSameFile = IsSamePath(previousPath, path);
    const std::u16string filePath = GetFilePath(build.type, path);
    if (!isSameFile && PathIsFile(filePath.c_str())) return TEMPLATE_EXISTS;
    if (PathCreateDirectory(filePath.c_str(), PATH_CREATE_ALL | PATH_NAMES_FILE) ||
        !MoveFile(GetFilePath(build.type, previousPath), filePath))
        return TEMPLATE_BAD_FILE;
    State().templates[id - 1].exists = false;
    FrameBroadcast(TemplateRemoved{id});
    AddOrUpdateTemplate(build.type, path);
    return TEMPLATE_DONE;
}

TemplateResult AcctCliTemplateDelete(u32 id) {
    const PathEntry * entry = FindEntry(State().templates, id);
    if (!entry || !HostPathDelete(GetFilePath(entry->type, entry->path).c_str())) return TEMPLATE_BAD_FILE;
    State().templates[id - 1].exists = false;
    FrameBroadcast(TemplateRemoved{id});
    return TEMPLATE_DONE;
}
