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
class CodeFields {
public:
    explicit CodeFields(BitWriter * writer) : m_writer(writer) {}
    explicit CodeFields(BitReader * reader) : m_reader(reader) {}

    void ProcessField(u32 * value, u32 bits, u32 limit) {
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

void ProcessFields(CodeFields & code, TemplateSkills * skills) {
    constexpr u32 MAX_POINTS = 16;
    code.ProcessField(&skills->primary, 4, CHAR_PROFESSIONS);
    code.ProcessField(&skills->secondary, 4, CHAR_PROFESSIONS);
    code.ProcessField(&skills->attribCount, 4, TEMPLATE_ATTRIBS + 1);
    for (u32 i = 0; i < skills->attribCount; ++i) {
        code.ProcessField(&skills->attribs[i].attribute, 6, ATTRIBUTES);
        code.ProcessField(&skills->attribs[i].points, 4, MAX_POINTS);
    }
    for (u32 & skill : skills->skills) code.ProcessField(&skill, 12, SKILLS);
}

void ProcessFields(CodeFields & code, TemplateEquipment * equipment) {
    constexpr u32 DYES = 16;
    code.ProcessField(&equipment->count, 3, TEMPLATE_PIECES + 1);
    for (u32 i = 0; i < equipment->count; ++i) {
        TemplatePiece & piece = equipment->pieces[i];
        code.ProcessField(&piece.slot, 4, ITEM_EQUIP_SLOTS);
        code.ProcessField(&piece.item, 9, ITEM_PVP_ITEMS);
        code.ProcessField(&piece.unlockCount, 2, TEMPLATE_UNLOCKS + 1);
        for (u32 unlock = 0; unlock < piece.unlockCount; ++unlock)
            code.ProcessField(&piece.unlocks[unlock], 9, ITEM_PVP_UNLOCKS);
        code.ProcessField(&piece.dye, 4, DYES);
    }
}

void ProcessFields(CodeFields & code, TemplateBuild * build) {
    u32 version = VERSION, type = build->type;
    code.ProcessField(&version, VERSION_BITS, VERSION + 1);
    code.ProcessField(&type, TYPE_BITS, TEMPLATE_NONE);
    build->type = static_cast<TemplateType>(type);
    if (type == TEMPLATE_SKILLS)
        ProcessFields(code, &build->skills);
    else
        ProcessFields(code, &build->equipment);
}

}  // namespace

std::u16string AcctCliTemplateEncode(const TemplateBuild & build) {
    if (!VERIFY(build.type < TEMPLATE_NONE)) return {};
    TArray<u8> bytes;
    BitWriter writer;
    BitWriterInitArray(&writer, &bytes);
    CodeFields code(&writer);
    TemplateBuild copy = build;
    ProcessFields(code, &copy);
    const u32 bits = 8 * bytes.Count() + writer.rackBitCount;
    BitWriterFlush(&writer);
    BitReader reader;
    BitReaderInitArray(&reader, bytes);
    std::u16string text;
    for (u32 done = 0; done < bits; done += DIGIT_BITS) {
        const u32 left = std::min(8 * bytes.Count() - done, DIGIT_BITS);
        text += DIGITS[BitReaderRead(&reader, left)];
    }
    return text;
}

bool AcctCliTemplateDecode(const char16_t * text, TemplateBuild * build) {
    constexpr u32 MAX_DIGITS = 56;
    TArray<u8> bytes;
    BitWriter writer;
    BitWriterInitArray(&writer, &bytes);
    *build = {};
    u32 digits = 0;
    for (; text[digits]; ++digits) {
        const char16_t * digit = StrChr(DIGITS, text[digits]);
        if (!digit || digits == MAX_DIGITS) return false;
        BitWriterWrite(&writer, DIGIT_BITS, static_cast<u32>(digit - DIGITS));
    }
    BitWriterFlush(&writer);
    BitReader reader;
    BitReaderInitArray(&reader, bytes);
    CodeFields code(&reader);
    TemplateBuild read;
    ProcessFields(code, &read);
    // The remaining bits of the last digit must be 0.
    const u32 used = 8 * BitReaderBytesRead(reader) - reader.rackBitCount;
    if (!code.IsValid() || reader.error || (used + DIGIT_BITS - 1) / DIGIT_BITS != digits) return false;
    if (BitReaderRead(&reader, digits * DIGIT_BITS - used)) return false;
    *build = read;
    return true;
}

TemplateType AcctCliTemplateCodeGetType(const char16_t * code) {
    TemplateBuild build;
    return AcctCliTemplateDecode(code, &build) ? build.type : TEMPLATE_NONE;
}

bool AcctCliTemplateUsesSecondary(const TemplateSkills & skills) {
    const u32 secondary = skills.secondary;
    if (!secondary) return false;
    for (u32 i = 0; i < std::min(skills.attribCount, TEMPLATE_ATTRIBS); ++i)
        if (skills.attribs[i].attribute < ATTRIBUTES &&
            ConstAttribGet(skills.attribs[i].attribute).profession == secondary)
            return true;
    return std::ranges::any_of(skills.skills, [=](u32 skill) {
        return skill && skill < SKILLS && ConstSkillGet(skill).profession == secondary;
    });
}

// --- known templates --------------------------------------------------------------------------------------

namespace {

struct Entry {  // a template or a folder; its id is its index plus 1
    TemplateType type;
    std::u16string path;  // with a trailing backslash for folders
    bool exists = true;
};
struct Templates {
    static constexpr Topic TOPIC = TOPIC_ACCTCLITEMPLATE;
    static constexpr bool IS_PERSISTENT = true;

    // Removed entries stay, so that they get their old id when they return.
    std::vector<Entry> templates, folders;
    bool isReady[TEMPLATE_NONE] = {};
};

Templates & State() { return TopicState<Templates>(); }

// Compares like the host's file system, which ignores case in all scripts.
bool IsSamePath(std::u16string_view a, std::u16string_view b) {
    return TextEqualsIgnoreCase(a.data(), a.size(), b.data(), b.size());
}

// Also updates the spelling of a known path.
u32 FindOrAddId(std::vector<Entry> & entries, TemplateType type, const std::u16string & path) {
    for (u32 i = 0; i < entries.size(); ++i)
        if (entries[i].type == type && IsSamePath(entries[i].path, path)) {
            entries[i].path = path;
            return i + 1;
        }
    entries.push_back({type, path, false});
    return static_cast<u32>(entries.size());
}
const Entry * GetEntry(const std::vector<Entry> & entries, u32 id) {
    return id && id <= entries.size() && entries[id - 1].exists ? &entries[id - 1] : nullptr;
}

// Finds only direct content of the folder, not that of subfolders.
bool GetNextEntry(const std::vector<Entry> & entries, TemplateType type, const char16_t * folder, u32 * id) {
    const u32 length = StrLen(folder);
    while (++*id <= entries.size()) {
        const Entry & entry = entries[*id - 1];
        if (!entry.exists || entry.type != type ||
            !IsSamePath(std::u16string_view(entry.path).substr(0, length), folder))
            continue;
        const usize end = entry.path.find(u'\\', length);
        if (entry.path.size() > length && (end == entry.path.npos || end + 1 == entry.path.size()))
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
    const std::vector<Entry> previous = State().templates;
    for (std::vector<Entry> * entries : {&State().templates, &State().folders})
        for (Entry & entry : *entries) entry.exists = entry.exists && entry.type != type;
    TArray<PathFindResult> found;
    PathFindFiles(&found, (root + u"\\*").c_str(), PATH_FIND_FILES | PATH_FIND_FOLDERS | PATH_FIND_RECURSE);
    for (const PathFindResult & entry : found) {
        std::u16string path = entry.path;
        if (path.size() <= root.size() || StrCmpI(path.c_str(), root.c_str(), static_cast<u32>(root.size())))
            continue;
        path.erase(0, root.size());
        const bool isFolder = entry.kind & PATH_FIND_FOLDERS;
        if (isFolder) {
            path += u'\\';
        } else {
            if (StrCmpI(PathGetExt(path.c_str()), EXTENSION)) continue;
            path.resize(path.size() - (ArrayLength(EXTENSION) - 1));
        }
        std::vector<Entry> & entries = isFolder ? State().folders : State().templates;
        entries[FindOrAddId(entries, type, path) - 1].exists = true;
    }
    for (u32 i = 0; i < previous.size(); ++i)
        if (previous[i].exists && !State().templates[i].exists)
            FrameBroadcast(TemplateRemoved{i + 1});
        else if (previous[i].exists && previous[i].type == type)
            FrameBroadcast(TemplateChanged{i + 1});  // the file may have changed
    FrameBroadcast(TemplatesReady{type});
}

void AcctCliTemplateClear(TemplateType type) {
    if (VERIFY(type < TEMPLATE_NONE)) State().isReady[type] = false;
}

bool AcctCliTemplateIsReady(TemplateType type) { return type < TEMPLATE_NONE && State().isReady[type]; }

bool AcctCliTemplateNextFolder(TemplateType type, const char16_t * folder, u32 * id) {
    return GetNextEntry(State().folders, type, folder, id);
}
bool AcctCliTemplateNext(TemplateType type, const char16_t * folder, u32 * id) {
    return GetNextEntry(State().templates, type, folder, id);
}
const char16_t * AcctCliTemplateFolderGetPath(u32 id) {
    const Entry * folder = GetEntry(State().folders, id);
    return folder ? folder->path.c_str() : u"\\";
}
TemplateType AcctCliTemplateGetType(u32 id) {
    const Entry * entry = GetEntry(State().templates, id);
    return entry ? entry->type : TEMPLATE_NONE;
}
const char16_t * AcctCliTemplateGetName(u32 id) {
    const Entry * entry = id && id <= State().templates.size() ? &State().templates[id - 1] : nullptr;
    return entry ? entry->path.c_str() + entry->path.rfind(u'\\') + 1 : u"";
}

// --- files ------------------------------------------------------------------------------------------------

TemplateResult AcctCliTemplateGet(u32 id, TemplateBuild * build) {
    constexpr usize MAX_BYTES = 1024;
    const Entry * entry = GetEntry(State().templates, id);
    *build = {};
    if (!entry) return TEMPLATE_BAD_FILE;
    const HostFileOwner file =
        HostFileOpen(GetFilePath(entry->type, entry->path).c_str(), HOST_FILE_READ | HOST_FILE_SHARE_READ);
    if (!file) return TEMPLATE_BAD_FILE;
    char text[MAX_BYTES];
    const usize bytes = HostFileRead(file, 0, text, MAX_BYTES);
    std::u16string code;
    for (usize i = 0; i < bytes; ++i)
        if (static_cast<u8>(text[i]) > ' ') code += static_cast<u8>(text[i]);
    return AcctCliTemplateDecode(code.c_str(), build) && build->type == entry->type ? TEMPLATE_DONE
                                                                                    : TEMPLATE_BAD_CODE;
}

// Removes characters that are not allowed in file names, and dots at both ends, so that no path leads to a parent
// folder.
static std::u16string CleanPathPart(std::u16string part) {
    constexpr char16_t TRIMMED_CHARS[] = u" .";
    std::erase_if(part, [](char16_t c) { return c < ' ' || StrChr(u"*:/<>|\"?", c); });
    part.erase(part.find_last_not_of(TRIMMED_CHARS) + 1);
    part.erase(0, part.find_first_not_of(TRIMMED_CHARS));
    return part;
}

static TemplateResult MakePath(TemplateType type, const char16_t * folder, const char16_t * input,
                               std::u16string * path) {
    std::u16string remaining = input;
    *path = folder;
    for (;;) {
        const usize end = remaining.find(u'\\');
        const std::u16string part = CleanPathPart(remaining.substr(0, end));
        if (part.empty()) return TEMPLATE_BAD_NAME;
        *path += part;
        if (end == remaining.npos) break;
        *path += u'\\';
        remaining.erase(0, end + 1);
    }
    constexpr usize TEMPORARY_SUFFIX_CHARS = 4;  // the temporary name while the file is written
    return GetFilePath(type, *path).size() + TEMPORARY_SUFFIX_CHARS < HOST_PATH_CHARS ? TEMPLATE_DONE
                                                                                      : TEMPLATE_BAD_FILE;
}

static bool WriteFile(const std::u16string & path, const std::u16string & code) {
    const std::string text(code.begin(), code.end());
    return HostFileReplace(path.c_str(), text.data(), text.size());
}

// Names that differ only in case are the same file for the host, so the file is renamed in two steps.
static bool MoveFile(const std::u16string & from, const std::u16string & to) {
    if (!IsSamePath(from, to)) return HostPathMove(from.c_str(), to.c_str(), false);
    const std::u16string temporary = from + u".new";
    if (!HostPathMove(from.c_str(), temporary.c_str(), true)) return false;
    if (HostPathMove(temporary.c_str(), to.c_str(), false)) return true;
    HostPathMove(temporary.c_str(), from.c_str(), false);
    return false;
}

// Also adds the parent folders, which may be new.
static void AddOrUpdate(TemplateType type, const std::u16string & path) {
    Templates & state = State();
    for (usize end = path.find(u'\\', 1); end != path.npos; end = path.find(u'\\', end + 1))
        state.folders[FindOrAddId(state.folders, type, path.substr(0, end + 1)) - 1].exists = true;
    const u32 id = FindOrAddId(state.templates, type, path);
    const bool wasKnown = std::exchange(state.templates[id - 1].exists, true);
    if (!wasKnown) state.templates[id - 1].path = path;  // the new spelling
    if (wasKnown)
        FrameBroadcast(TemplateChanged{id});
    else
        FrameBroadcast(TemplateAdded{id});
}

TemplateResult AcctCliTemplateSave(const char16_t * folder, const char16_t * name,
                                   const TemplateBuild & build) {
    std::u16string path;
    if (!VERIFY(build.type < TEMPLATE_NONE)) return TEMPLATE_BAD_CODE;
    if (const TemplateResult result = MakePath(build.type, folder, name, &path); result != TEMPLATE_DONE)
        return result;
    const std::u16string file = GetFilePath(build.type, path);
    if (PathCreateDirectory(file.c_str(), PATH_CREATE_ALL | PATH_NAMES_FILE) ||
        !WriteFile(file, AcctCliTemplateEncode(build)))
        return TEMPLATE_BAD_FILE;
    AddOrUpdate(build.type, path);
    return TEMPLATE_DONE;
}

u32 AcctCliTemplateFind(TemplateType type, const char16_t * folder, const char16_t * name) {
    std::u16string path;
    const std::vector<Entry> & templates = State().templates;
    if (MakePath(type, folder, name, &path) != TEMPLATE_DONE) return 0;
    for (u32 id = 1; id <= templates.size(); ++id)
        if (const Entry * entry = GetEntry(templates, id);
            entry && entry->type == type && IsSamePath(entry->path, path))
            return id;
    return 0;
}

TemplateResult AcctCliTemplateRename(u32 id, const char16_t * folder, const char16_t * name) {
    TemplateBuild build;
    if (const TemplateResult result = AcctCliTemplateGet(id, &build); result != TEMPLATE_DONE) return result;
    std::u16string path;
    if (const TemplateResult result = MakePath(build.type, folder, name, &path); result != TEMPLATE_DONE)
        return result;
    const std::u16string previous = State().templates[id - 1].path;
    if (previous == path) return TEMPLATE_DONE;
    const bool isSameFile = IsSamePath(previous, path);
    const std::u16string file = GetFilePath(build.type, path);
    if (!isSameFile && PathIsFile(file.c_str())) return TEMPLATE_EXISTS;
    if (PathCreateDirectory(file.c_str(), PATH_CREATE_ALL | PATH_NAMES_FILE) ||
        !MoveFile(GetFilePath(build.type, previous), file))
        return TEMPLATE_BAD_FILE;
    State().templates[id - 1].exists = false;
    FrameBroadcast(TemplateRemoved{id});
    AddOrUpdate(build.type, path);
    return TEMPLATE_DONE;
}

TemplateResult AcctCliTemplateDelete(u32 id) {
    const Entry * entry = GetEntry(State().templates, id);
    if (!entry || !HostPathDelete(GetFilePath(entry->type, entry->path).c_str())) return TEMPLATE_BAD_FILE;
    State().templates[id - 1].exists = false;
    FrameBroadcast(TemplateRemoved{id});
    return TEMPLATE_DONE;
}
