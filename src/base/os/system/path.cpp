#include "base/os/system/path.h"
#include "base/rtl/str.h"
#include "host/system/file.h"
#include <algorithm>

static constexpr char16_t SLASH = '\\';

static bool IsSlash(char16_t character) { return character == '\\' || character == '/'; }

// --- parts ---

namespace {
struct Span {
    const char16_t * begin;
    const char16_t * end;
    bool IsEmpty() const { return begin == end; }
    u32 Count() const { return static_cast<u32>(end - begin); }
};
}  // namespace

static constexpr Span EMPTY_SPAN = {nullptr, nullptr};

static Span ToSpan(const char16_t * text) { return text ? Span{text, text + StrLen(text)} : EMPTY_SPAN; }

static const char16_t * FindComponentEnd(const char16_t * text) {
    while (*text && !IsSlash(*text)) ++text;
    return text;
}

static const char16_t * FindDriveEnd(const char16_t * path) {
    if (IsSlash(path[0]) && IsSlash(path[1])) {  // a network path begins with its server and share
        const char16_t * server = FindComponentEnd(path + 2);
        return *server ? FindComponentEnd(server + 1) : server;
    }
    return path[0] && path[1] == ':' ? path + 2 : path;
}

struct PathParts {
    Span drive;
    Span dir;
    Span fname;
    Span ext;
};

static PathParts FindParts(const char16_t * path) {
    const char16_t * const drive = FindDriveEnd(path);
    const char16_t * name = drive;
    const char16_t * ext = nullptr;
    const char16_t * cursor = drive;
    for (; *cursor; ++cursor) {
        if (IsSlash(*cursor)) {
            name = cursor + 1;
            ext = nullptr;
        } else if (*cursor == '.') {
            ext = cursor;
        }
    }
    if (!ext) ext = cursor;
    return {{path, drive}, {drive, name}, {name, ext}, {ext, cursor}};
}

// Builds the path in its own buffer, so that the parts may overlap the destination.
class CPathWriter {
public:
    void Add(char16_t character) {
        if (m_length < MAX_PATH - 1) m_path[m_length++] = character;
    }
    void Add(Span text) {
        for (const char16_t * cursor = text.begin; cursor != text.end; ++cursor)
            Add(*cursor == '/' ? SLASH : *cursor);
    }
    void AddFolder(Span folder) {  // adds a separator after it
        Add(folder);
        if (!folder.IsEmpty() && !IsSlash(folder.end[-1])) Add(SLASH);
    }
    void AddExt(Span ext) {
        if (!ext.IsEmpty() && *ext.begin != '.') Add('.');
        Add(ext);
    }
    void Finish(char16_t * dest, u32 chars) {
        m_path[m_length] = 0;
        StrCopy(dest, m_path, chars);
    }

private:
    char16_t m_path[MAX_PATH];
    u32 m_length = 0;
};

static void JoinParts(char16_t * dest, u32 chars, const PathParts & parts) {
    CPathWriter path;
    path.Add(parts.drive);
    path.AddFolder(parts.dir);
    path.Add(parts.fname);
    path.AddExt(parts.ext);
    path.Finish(dest, chars);
}

static void CopySpan(char16_t * dest, Span source, u32 chars) {
    if (!dest) return;
    const u32 count = std::min(source.Count(), chars - 1);
    std::copy_n(source.begin, count, dest);
    dest[count] = 0;
}

void PathSplit(const char16_t * path, char16_t * drive, char16_t * dir, char16_t * fname, char16_t * ext) {
    constexpr u32 NAME_CHARS = 256;
    ASSERT(path);
    ASSERT(path != drive && path != dir && path != fname && path != ext);
    const PathParts parts = FindParts(path);
    CopySpan(drive, parts.drive, MAX_PATH);
    CopySpan(dir, parts.dir, MAX_PATH);
    CopySpan(fname, parts.fname, NAME_CHARS);
    CopySpan(ext, parts.ext, NAME_CHARS);
}

void PathMake(char16_t * dest, u32 chars, const char16_t * drive, const char16_t * dir,
              const char16_t * fname, const char16_t * ext) {
    ASSERT(dest);
    PathParts parts{ToSpan(drive), ToSpan(dir), ToSpan(fname), ToSpan(ext)};
    ASSERT(parts.drive.IsEmpty() || !IsSlash(parts.drive.end[-1]));
    if (!parts.fname.IsEmpty() && IsSlash(*parts.fname.begin)) ++parts.fname.begin;
    JoinParts(dest, chars, parts);
}

void PathCombine(char16_t * dest, const char16_t * folder, const char16_t * name, u32 chars) {
    ASSERT(chars);
    PathMake(dest, chars, nullptr, folder, name, nullptr);
}

void PathSetExt(char16_t * dest, const char16_t * source, const char16_t * ext, u32 chars) {
    ASSERT(dest && chars && source && dest != ext);
    PathParts parts = FindParts(source);
    parts.ext = ToSpan(ext);
    JoinParts(dest, chars, parts);
}

void PathSetDefaultExt(char16_t * dest, const char16_t * source, const char16_t * ext, u32 chars) {
    ASSERT(dest && chars && source && dest != ext);
    PathParts parts = FindParts(source);
    if (parts.ext.IsEmpty()) parts.ext = ToSpan(ext);
    JoinParts(dest, chars, parts);
}

void PathStripExt(char16_t * dest, const char16_t * source, u32 chars) {
    PathSetExt(dest, source, nullptr, chars);
}

void PathGetDir(char16_t * dest, const char16_t * source, u32 chars) {
    ASSERT(dest && chars && source);
    const PathParts parts = FindParts(source);
    JoinParts(dest, chars, {parts.drive, parts.dir, EMPTY_SPAN, EMPTY_SPAN});
}

void PathCopyFileName(char16_t * dest, const char16_t * source, u32 chars) {
    ASSERT(dest && chars && source);
    const PathParts parts = FindParts(source);
    JoinParts(dest, chars, {EMPTY_SPAN, EMPTY_SPAN, parts.fname, parts.ext});
}

const char16_t * PathGetExt(const char16_t * path) {
    ASSERT(path);
    return FindParts(path).ext.begin;
}

const char16_t * PathGetFileName(const char16_t * path) {
    ASSERT(path);
    const char16_t * name = FindParts(path).fname.begin;
    for (const char16_t * cursor = name; *cursor; ++cursor)
        if (*cursor == ':') name = cursor + 1;
    return name;
}

bool PathIsRelative(const char16_t * path) {
    ASSERT(path);
    return !*path || (!IsSlash(path[0]) && path[1] != ':');
}

// --- full paths ---

// Builds a full path from components. The root cannot be removed by "..", and is at least the drive.
class CFullPath {
public:
    // A path without a drive or root is relative to `base`, which must be a full path.
    bool Resolve(const char16_t * source, const char16_t * base) {
        const Span drive = {source, FindDriveEnd(source)};
        const Span baseDrive = {base, FindDriveEnd(base)};
        const bool isFromRoot = IsSlash(*drive.end);
        const bool isSameDrive = drive.IsEmpty() || IsSameText(drive, baseDrive);
        if (!*source) return false;
        SetRoot(drive.IsEmpty() ? baseDrive : drive);
        if (!isFromRoot && isSameDrive && !IsSlash(*source)) AddComponents(baseDrive.end);
        AddComponents(drive.end);
        const bool endsWithSlash = *drive.end && IsSlash(source[StrLen(source) - 1]);
        const bool isBareDrive = m_length == m_rootLength && !IsSlash(*m_path);
        if (isBareDrive || endsWithSlash) Add(SLASH);
        m_path[std::min(m_length, MAX_PATH - 1)] = 0;
        return m_length < MAX_PATH;
    }
    const char16_t * Text() const { return m_path; }
    u32 Length() const { return m_length; }

private:
    static bool IsSameText(Span a, Span b) {
        return a.Count() == b.Count() && !StrCmpI(a.begin, b.begin, a.Count());
    }

    void Add(char16_t character) {  // also counts characters that do not fit
        if (m_length < MAX_PATH) m_path[m_length] = character;
        ++m_length;
    }
    void SetRoot(Span drive) {
        for (const char16_t * cursor = drive.begin; cursor != drive.end; ++cursor)
            Add(*cursor == '/' ? SLASH : *cursor);
        m_rootLength = m_length;
    }
    void AddComponents(const char16_t * cursor) {
        while (*cursor) {
            const Span component = {cursor, FindComponentEnd(cursor)};
            cursor = *component.end ? component.end + 1 : component.end;
            const bool isDots =
                component.Count() <= 2 && std::all_of(component.begin, component.end,
                                                      [](char16_t character) { return character == '.'; });
            if (isDots) {  // "", "." or ".."
                if (component.Count() == 2) RemoveComponent();
                continue;
            }
            Add(SLASH);
            for (const char16_t * source = component.begin; source != component.end; ++source) Add(*source);
        }
    }
    void RemoveComponent() {
        if (m_length > MAX_PATH) return;  // the path is already too long, so the end is not stored
        while (m_length > m_rootLength && m_path[--m_length] != SLASH) {
        }
    }

    char16_t m_path[MAX_PATH];
    u32 m_length = 0;
    u32 m_rootLength = 0;
};

static bool CopyFullPath(char16_t * dest, const char16_t * source, u32 chars, const char16_t * base) {
    CFullPath path;
    const bool isComplete = path.Resolve(source, base) && path.Length() < chars;
    if (chars) StrCopy(dest, isComplete ? path.Text() : u"", chars);
    return isComplete;
}

bool PathFromString(char16_t * dest, const char16_t * source, u32 chars) {
    ASSERT(dest && source);
    char16_t current[MAX_PATH] = u"C:\\";
    const bool isFull = source[0] && source[1] == ':' && IsSlash(source[2]);
    if (isFull || HostFolderGetCurrent(current, MAX_PATH)) return CopyFullPath(dest, source, chars, current);
    if (chars) *dest = 0;
    return false;
}

bool PathFromStringRelative(char16_t * dest, const char16_t * source, u32 chars, const char16_t * baseDir) {
    ASSERT(dest && source && baseDir);
    char16_t base[MAX_PATH];
    if (PathFromString(base, baseDir, MAX_PATH)) return CopyFullPath(dest, source, chars, base);
    if (chars) *dest = 0;
    return false;
}

// --- relative paths ---

// Returns the length of the leading components that both paths share, in characters.
static u32 GetCommonPrefix(const char16_t * a, const char16_t * b) {
    u32 prefix = 0;
    for (u32 componentStart = 0;; ++componentStart) {
        const u32 end = static_cast<u32>(FindComponentEnd(a + componentStart) - a);
        if (FindComponentEnd(b + componentStart) - b != end ||
            StrCmpI(a + componentStart, b + componentStart, end - componentStart))
            return prefix;
        prefix = componentStart = end;
        if (!a[componentStart] || !b[componentStart]) return prefix;
    }
}

bool PathMakeRelative(char16_t * dest, u32 fromFlags, const char16_t * from, u32 toFlags, const char16_t * to,
                      u32 chars) {
    ASSERT(dest && chars && from && to);
    *dest = 0;
    u32 prefix = GetCommonPrefix(from, to);
    if (!prefix) return false;

    char16_t folder[MAX_PATH];
    if (fromFlags & PATH_FROM_FOLDER)
        StrCopy(folder, from, MAX_PATH);
    else
        PathGetDir(folder, from, MAX_PATH);

    // The separator after a bare drive belongs to the drive.
    const bool isBareDrive = prefix == 2 && from[1] == ':' && from[2] && to[2];
    const u32 folderLength = StrLen(folder);
    const u32 commonLength = std::min(prefix + isBareDrive, folderLength);
    if (!folder[commonLength]) {
        StrCopy(dest, u".", chars);
    } else {
        const char16_t * cursor = folder + commonLength + IsSlash(folder[commonLength]);
        while (*cursor) {
            cursor = FindComponentEnd(cursor);
            const bool hasMore = cursor[0] && cursor[1];
            StrAppend(dest, hasMore ? u"..\\" : u"..", chars);
            if (!hasMore) break;
            ++cursor;
        }
    }
    if (to[prefix + isBareDrive]) StrAppend(dest, to + prefix, chars);
    return true;
}
