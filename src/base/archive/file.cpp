/*
 * Maps the public handles to calls on either an archive or an ordinary file on disk. Both kinds of
 * handle have a CFile behind them, and the functions for content branch on its m_ordinaryFile. A
 * path of two or three characters from 256 up encodes a file id and leads to the default archive;
 * other paths lead to the disk. The default archive has to be set before such ids can be opened,
 * and it is shared by the whole process, like the callback for absent files.
 */
#include "base/archive/file.h"
#include "base/archive/exearchive.h"
#include "base/os/system/path.h"
#include "base/rtl/memreport.h"
#include "base/rtl/prop.h"
#include "base/rtl/str.h"

constexpr u32 FILE_KEY = HandleKey("file");

class CFile : public CHandleObject {  // the object behind HFile and HArchive
public:
    explicit CFile(u32 flags) : m_flags(flags) {}
    ~CFile() override;

    // The flags given on opening. GetFile checks them against the rights that each function needs.
    u32 m_flags;
    // Locks that have not been returned by FileUnlock; it must be 0 when the object is destroyed.
    u32 m_lockCount = 0;
    ExeFile * m_ordinaryFile = nullptr;  // set for an ordinary file; m_archive is null then
    ExeArchive * m_archive = nullptr;
    ExeStream * m_openStream = nullptr;  // null in an HArchive, and before the first write
    u32 m_fileId = FILE_ID_UNUSED;
    u32 m_stream = 0;
};

// Holds no reference. The destructor of the CFile clears it, so that it does not outlive the
// object.
static std::atomic<CFile *> s_defaultArchive;
static std::atomic<FileAbsentProc> s_absentProc;

CFile::~CFile() {
    VERIFY(!m_lockCount);
    if (s_defaultArchive == this) {
        VERIFY(PropIsDefault());
        s_defaultArchive = nullptr;
    }
    // The stream is closed while this object still holds its reference to the archive, which may
    // be the last one.
    ExeArchiveCloseStream(&m_openStream);
    if (m_archive) ExeArchiveRelease(m_archive);
    if (m_ordinaryFile) ExeFileRelease(m_ordinaryFile);
}

static CFile * GetFile(HFile file, u32 requiredFlags = 0) {
    CFile * filePtr = HandleGetObject<CFile>(file, FILE_KEY);
    ASSERT(filePtr);
    // All required flags must be present. A missing right is a mistake of the caller and asserts;
    // it is not reported as an error.
    ASSERT((filePtr->m_flags & requiredFlags) == requiredFlags);
    return filePtr;
}

static CFile * FindArchive(HArchive archive) {  // null: no default archive is set
    return archive ? HandleGetObject<CFile>(archive, FILE_KEY) : s_defaultArchive.load();
}

static ExeArchive * GetArchive(HArchive archive) {
    const CFile * archivePtr = FindArchive(archive);
    ASSERT(archivePtr);
    return archivePtr->m_archive;
}

// Returns null so that a function that opens something can store the error and return in one
// statement. `error` is optional.
static std::nullptr_t SetError(u32 * error, u32 errorCode) {
    if (error) *error = errorCode;
    return nullptr;
}

// --- file ids in paths ---

constexpr u32 ID_CHAR_FIRST = 256;  // above all characters of drives and separators
// 65280 values for each character.
constexpr u32 ID_CHAR_RANGE = 0x10000 - ID_CHAR_FIRST;

void FileIdToPath(u32 fileId, char16_t (&path)[FILE_ID_MAX_PATH]) { FileIdStreamToPath(fileId, 0, path); }

// Ids count from 1. Id 1 becomes the characters 256, 256, and id 65281 becomes 256, 257, since
// 65280 % 65280 is 0 and 65280 / 65280 is 1. Stream 0 adds no third character. Only the low 8 bits
// of a stream are stored, so 1 to 255 survive the way back.
void FileIdStreamToPath(u32 fileId, u32 stream, char16_t (&path)[FILE_ID_MAX_PATH]) {
    // Terminates the path at either length, and leaves it empty for an id that is out of range.
    MemZero(path, sizeof(path));
    if (!fileId || fileId > FILE_ID_MAX) return;
    path[0] = static_cast<char16_t>((fileId - 1) % ID_CHAR_RANGE + ID_CHAR_FIRST);
    path[1] = static_cast<char16_t>((fileId - 1) / ID_CHAR_RANGE + ID_CHAR_FIRST);
    if (stream) path[2] = static_cast<char16_t>((stream & 0xFF) + ID_CHAR_FIRST);
}

u32 ExtractArchiveFileId(const char16_t * path, u32 * stream) {
    if (stream) *stream = 0;
    // An empty path fails the first test, so path[1] is not read behind its end.
    if (path[0] < ID_CHAR_FIRST || path[1] < ID_CHAR_FIRST) return FILE_ID_UNUSED;
    // A third character must also be in the id range, and must be the last. Anything longer is an
    // ordinary path.
    if (path[2] && (path[2] < ID_CHAR_FIRST || path[3])) return FILE_ID_UNUSED;
    // The mask undoes the addition of 256: character 261 gives stream 5. Without a third character
    // the result is 0.
    if (stream) *stream = path[2] & 0xFF;
    // The reverse of FileIdStreamToPath: 256, 257 gives 0 + 1 * 65280 + 1 = 65281. Two characters
    // of 65535 give 65280 * 65280, which still fits in 32 bits.
    return (path[0] - ID_CHAR_FIRST) + (path[1] - ID_CHAR_FIRST) * ID_CHAR_RANGE + 1;
}

void FileRefGetName(const char16_t * path, char16_t * name, u32 chars) {
    if (const u32 fileId = ExtractArchiveFileId(path))
        StrPrintf(name, chars, u"%#08x", fileId);
    else
        StrCopy(name, path, chars);
}

// --- opening ---

static HFile OpenOrdinaryFile(const char16_t * path, u32 flags, u32 * error) {
    char16_t fullPath[MAX_PATH];
    // Stands if PathFromString fails, as ExeFileOpen is not called then.
    u32 errorCode = FILE_ERROR_BAD_PATH;
    ExeFile * ordinaryFile =
        PathFromString(fullPath, path, MAX_PATH) ? ExeFileOpen(fullPath, flags, &errorCode) : nullptr;
    if (!ordinaryFile) return SetError(error, errorCode);
    auto * filePtr = new CFile(flags);
    filePtr->m_ordinaryFile = ordinaryFile;
    return HandleCreate<HFile>(filePtr, FILE_KEY);
}

HFile FileOpen(const char16_t * path, u32 flags, u32 * error) {
    SetError(error, FILE_SUCCESS);
    if (!path) return SetError(error, FILE_ERROR_NO_ARCHIVE);
    u32 stream;
    const u32 fileId = ExtractArchiveFileId(path, &stream);
    // The id form has no archive in it, so it is always looked up in the default archive.
    return fileId ? FileOpenArchiveId(DEFAULT_ARCHIVE, fileId, stream, flags, error)
                  : OpenOrdinaryFile(path, flags, error);
}

HFile FileOpenId(u32 fileId, u32 flags, u32 * error) {
    constexpr u32 MAIN_STREAM = 0;
    return FileOpenArchiveId(DEFAULT_ARCHIVE, fileId, MAIN_STREAM, flags, error);
}

HFile FileOpenArchiveId(HArchive archive, u32 fileId, u32 stream, u32 flags, u32 * error) {
    SetError(error, FILE_SUCCESS);
    const CFile * source = FindArchive(archive);
    if (!source) return SetError(error, FILE_ERROR_NO_ARCHIVE);
    // A file cannot be opened with more rights than its archive's handle has. Writing through an
    // archive handle without FILE_OPEN_WRITE asserts.
    ASSERT(!(flags & (FILE_OPEN_READ | FILE_OPEN_WRITE) & ~source->m_flags));
    ExeStream * openedStream = nullptr;
    if (!fileId || !ExeArchiveOpenStream(source->m_archive, fileId, stream, flags, &openedStream)) {
        // Loaded once, so that the test and the call use the same pointer even if another thread
        // replaces it in between.
        const FileAbsentProc notifyAbsent = s_absentProc;
        // Only a missing main stream that was requested through DEFAULT_ARCHIVE is reported. A
        // caller who names an archive, or asks for another stream, just gets the error.
        if (notifyAbsent && fileId && !archive && !stream) notifyAbsent(fileId, FILE_MISSING);
        return SetError(error, FILE_ERROR_NOT_FOUND);
    }
    auto * filePtr = new CFile(flags);
    filePtr->m_archive = source->m_archive;
    filePtr->m_openStream = openedStream;
    filePtr->m_fileId = fileId;
    filePtr->m_stream = stream;
    // The file has its own reference, so the archive stays open even if the archive's handle is
    // closed first.
    ExeArchiveAddRef(filePtr->m_archive);
    return HandleCreate<HFile>(filePtr, FILE_KEY);
}

HArchive FileOpenArchive(const char16_t * path, u32 flags, u32 * error, FileProgressProc progress) {
    SetError(error, FILE_SUCCESS);
    // An id path names something inside an archive, so it cannot name the archive itself.
    if (!path || ExtractArchiveFileId(path)) return SetError(error, FILE_ERROR_NO_ARCHIVE);
    char16_t fullPath[MAX_PATH];
    u32 errorCode = FILE_ERROR_BAD_PATH;
    ExeArchive * archive = PathFromString(fullPath, path, MAX_PATH)
                               ? ExeArchiveOpen(fullPath, flags, &errorCode, progress)
                               : nullptr;
    if (!archive) return SetError(error, errorCode);
    // These flags later limit the rights of the files that are opened through this handle.
    auto * archivePtr = new CFile(flags);
    archivePtr->m_archive = archive;
    return HandleCreate<HArchive>(archivePtr, FILE_KEY);
}

void FileSetDefaultArchive(HArchive archive) {
    ASSERT(PropIsDefault());
    s_defaultArchive = HandleGetObject<CFile>(archive, FILE_KEY);
}

void FileSetAbsentProc(FileAbsentProc proc) { s_absentProc = proc; }

// --- content ---

bool FileIsLoaded(HFile file) {
    const CFile * filePtr = GetFile(file, FILE_OPEN_READ);
    if (filePtr->m_ordinaryFile) return ExeFileIsLoaded(filePtr->m_ordinaryFile);
    // A handle that was opened for writing too may have no stream before its first write; it must
    // not be asked until then.
    ASSERT(filePtr->m_openStream);
    return ExeArchiveIsLoaded(filePtr->m_openStream);
}

bool FileIsDeleted(HFile file) {
    const CFile * filePtr = GetFile(file, FILE_OPEN_READ);
    // False for ordinary files, and as long as there is no stream.
    return filePtr->m_openStream && ExeArchiveIsDeleted(filePtr->m_openStream);
}

const void * FileLock(HFile file, u32 * bytes) {
    CFile * filePtr = GetFile(file, FILE_OPEN_READ);
    u32 unusedBytes;
    if (!bytes) bytes = &unusedBytes;
    // Counted for both kinds of file, and for damaged content too, so each call needs its
    // FileUnlock.
    ++filePtr->m_lockCount;
    if (filePtr->m_ordinaryFile) return ExeFileLock(filePtr->m_ordinaryFile, bytes);
    bool isDamaged;
    const void * data = ExeArchiveLock(filePtr->m_openStream, bytes, &isDamaged);
    const FileAbsentProc notifyAbsent = s_absentProc;
    const CFile * source = s_defaultArchive;
    // Compares the archives, not the handles, so damage is also reported for a file that was
    // opened through an explicit handle to the default archive. FileOpenArchiveId is stricter
    // about missing files.
    if (isDamaged && notifyAbsent && !filePtr->m_stream && source && source->m_archive == filePtr->m_archive)
        notifyAbsent(filePtr->m_fileId, FILE_DAMAGED);
    return data;
}

const char16_t * FileLockText(HFile file, u32 * bytes) {
    u32 rawBytes;
    const void * data = FileLock(file, &rawBytes);
    // `rawBytes` is passed by value and then serves as the target for a size that the caller does
    // not want. FileLock has counted a lock, so the text needs a FileUnlock as well.
    return ExeTextToWide(data, rawBytes, bytes ? bytes : &rawBytes);
}

void FileUnlock(HFile file, const void * data) {
    CFile * filePtr = GetFile(file, FILE_OPEN_READ);
    ASSERT(filePtr->m_lockCount);
    --filePtr->m_lockCount;
    // The buffer is found from `data` alone, so this must be the unchanged pointer from the lock.
    ExeBufferUnlock(data);
}

bool FileWrite(HFile file, const void * data, u32 bytes) {
    CFile * filePtr = GetFile(file, FILE_OPEN_WRITE);
    if (filePtr->m_ordinaryFile)
        return ExeFileWrite(filePtr->m_ordinaryFile, data, bytes, filePtr->m_flags & FILE_OPEN_ORDERED_WRITE);
    // The address of m_openStream is passed because a new file has no stream until its first
    // write.
    return ExeArchiveWrite(filePtr->m_archive, filePtr->m_fileId, filePtr->m_stream, data, bytes,
                           filePtr->m_flags & FILE_OPEN_RAW ? EXE_WRITE_RAW : 0, &filePtr->m_openStream);
}

bool FileFlush(HFile file) {
    const CFile * filePtr = GetFile(file, FILE_OPEN_WRITE);
    // For a file in an archive this commits the whole archive, including what was written through
    // other handles.
    return filePtr->m_ordinaryFile ? ExeFileFlush(filePtr->m_ordinaryFile)
                                   : ExeArchiveCommit(filePtr->m_archive);
}

u64 FileGetTime(HFile file) {
    const CFile * filePtr = GetFile(file);
    // A file in an archive has no time of its own here; it gets that of the archive.
    return filePtr->m_ordinaryFile ? ExeFileGetTime(filePtr->m_ordinaryFile)
                                   : ExeArchiveGetTime(filePtr->m_archive);
}

// --- the archive's files ---

bool FileExists(HArchive archive, u32 fileId, u32 stream) {
    return ExeArchiveStreamExists(GetArchive(archive), fileId, stream);
}

bool FileExistsPath(HArchive archive, const char16_t * idPath) {
    u32 stream;
    // An ordinary path is not looked up on disk. It is passed on as FILE_ID_UNUSED.
    const u32 fileId = ExtractArchiveFileId(idPath, &stream);
    return FileExists(archive, fileId, stream);
}

bool FileDelete(HArchive archive, u32 fileId) { return ExeArchiveDelete(GetArchive(archive), fileId); }

bool FileDeletePath(const char16_t * path, u32 * error) {
    char16_t fullPath[MAX_PATH];
    u32 errorCode = FILE_SUCCESS;
    if (!path) {
        errorCode = FILE_ERROR_NO_ARCHIVE;
    } else if (const u32 fileId = ExtractArchiveFileId(path)) {
        const CFile * archive = FindArchive(DEFAULT_ARCHIVE);
        if (!archive)
            errorCode = FILE_ERROR_NO_ARCHIVE;
        else if (!ExeArchiveDelete(archive->m_archive, fileId))
            errorCode = FILE_ERROR_NOT_FOUND;
    } else if (PathFromString(fullPath, path, MAX_PATH)) {
        // Its result is taken from errorCode alone, which is still FILE_SUCCESS before the call.
        ExeFileDelete(fullPath, &errorCode);
    } else {
        errorCode = FILE_ERROR_BAD_PATH;
    }
    SetError(error, errorCode);
    return errorCode == FILE_SUCCESS;
}

bool FileGetIdRange(HArchive archive, u32 fileId, u32 * lowest, u32 * highest) {
    *lowest = *highest = 0;
    return ExeArchiveGetFileIdRange(GetArchive(archive), fileId, lowest, highest);
}

void FileSetAutoCommit(HArchive archive, bool isEnabled) {
    ExeArchiveSetAutoCommit(GetArchive(archive), isEnabled);
}

bool FileIsWriteBlocked(HArchive archive) { return ExeArchiveIsWriteBlocked(GetArchive(archive)); }
u32 FileGetRollbackCount(HArchive archive) {
    const CFile * archivePtr = FindArchive(archive);
    // Without a default archive this gives 0, where the functions that use GetArchive assert.
    return archivePtr ? ExeArchiveGetRollbackCount(archivePtr->m_archive) : 0;
}

// Adds no reference for the caller.
ExeArchive * FileGetObject(HArchive archive) { return GetArchive(archive); }

void FileOnFatalExit() { MemSkipLeakReport(); }
