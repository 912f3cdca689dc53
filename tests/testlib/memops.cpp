#include "testlib/memops.h"
#include <algorithm>
#include <cstring>
#include <deque>

constexpr usize SECTOR = 512;

// --- files ---

void MemFile::Read(u64 offset, void * data, usize bytes) const {
    u8 * out = static_cast<u8 *>(data);
    while (bytes) {
        const usize pageOffset = offset % PAGE;
        const usize chunkBytes = std::min(bytes, PAGE - pageOffset);
        const auto page = m_pages.find(offset / PAGE);
        if (page == m_pages.end())
            std::memset(out, 0, chunkBytes);
        else
            std::memcpy(out, page->second->data() + pageOffset, chunkBytes);
        out += chunkBytes, offset += chunkBytes, bytes -= chunkBytes;
    }
}

void MemFile::Write(u64 offset, const void * data, usize bytes) {
    const u8 * in = static_cast<const u8 *>(data);
    m_size = std::max(m_size, offset + bytes);
    while (bytes) {
        const usize pageOffset = offset % PAGE;
        const usize chunkBytes = std::min(bytes, PAGE - pageOffset);
        std::shared_ptr<Page> & page = m_pages[offset / PAGE];
        if (!page)
            page = std::make_shared<Page>(Page{});
        else if (page.use_count() > 1)
            page = std::make_shared<Page>(*page);
        std::memcpy(page->data() + pageOffset, in, chunkBytes);
        in += chunkBytes, offset += chunkBytes, bytes -= chunkBytes;
    }
}

void MemFile::SetSize(u64 size) {
    if (size < m_size) {
        m_pages.erase(m_pages.lower_bound((size + PAGE - 1) / PAGE), m_pages.end());
        const std::vector<u8> zeros(size % PAGE ? PAGE - size % PAGE : 0);
        if (m_pages.contains(size / PAGE)) Write(size, zeros.data(), zeros.size());
    }
    m_size = size;
}

std::vector<u8> MemFile::Content() const {
    std::vector<u8> content(m_size);
    Read(0, content.data(), content.size());
    return content;
}

void MemFile::SetContent(const void * data, usize bytes) {
    *this = {};
    Write(0, data, bytes);
}

static std::u16string ToLower(std::u16string path) {
    for (char16_t & c : path)
        if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
    return path;
}

static void ApplyChange(MemDisk * disk, const MemDiskOp & op) {
    if (op.kind == MemDiskOp::WRITE) (*disk)[op.path].Write(op.offset, op.data.data(), op.data.size());
    if (op.kind == MemDiskOp::RESIZE) (*disk)[op.path].SetSize(op.offset);
}

// --- file operations ---

static MemOps * s_ops;

struct OpenFile {  // an IoFile
    std::u16string path;
    IoFileNotifyProc notify;
    void * user;
    u32 writeError = IO_SUCCESS;
    u32 requests = 0;
    bool isClosed = false;
};

struct Request {
    OpenFile * file;
    u32 operation;
    bool notify;
    IoFileRequest data;
};

static std::deque<Request> s_requests;
static u32 s_lastId;

struct MemOpsTable {
    static OpenFile * File(IoFile * file) { return reinterpret_cast<OpenFile *>(file); }
    static MemFile & Disk(const OpenFile * file) { return s_ops->disk[file->path]; }

    static bool MustFail() {
        const u32 operation = ++s_ops->operations;
        return operation >= s_ops->m_failFrom && operation < s_ops->m_failEnd;
    }

    static bool MustChangeFail() {
        const bool fails = MustFail();
        s_ops->failedChanges += fails;
        return fails;
    }

    static void Log(MemDiskOp::Kind kind, const OpenFile * file, u64 offset, const void * data = nullptr,
                    u32 bytes = 0) {
        const u8 * begin = static_cast<const u8 *>(data);
        s_ops->log.push_back({kind, file->path, offset, std::vector<u8>(begin, begin + bytes)});
        ApplyChange(&s_ops->disk, s_ops->log.back());
    }

    static bool DoRead(OpenFile * file, u64 offset, void * buffer, u32 bytes) {
        if (MustFail()) {
            std::memset(buffer, 0, bytes);
            return false;
        }
        Disk(file).Read(offset, buffer, bytes);
        return true;
    }
    static bool DoWrite(OpenFile * file, u64 offset, const void * buffer, u32 bytes) {
        if (MustChangeFail()) {
            file->writeError = IO_ERROR_BAD_PATH;
            return false;
        }
        Log(MemDiskOp::WRITE, file, offset, buffer, bytes);
        return true;
    }
    static u32 DoFlush(OpenFile * file, u64 size) {
        if (MustChangeFail()) return IO_ERROR_BAD_PATH;
        if (size != IO_FILE_DONT_TRUNCATE) Log(MemDiskOp::RESIZE, file, size);
        if (!file->writeError) Log(MemDiskOp::FLUSH, file, 0);
        return std::exchange(file->writeError, IO_SUCCESS);
    }

    static void DeleteIfUnused(OpenFile * file) {
        if (file->isClosed && !file->requests) delete file;
    }

    static void Perform() {
        Request request = s_requests.front();
        s_requests.pop_front();
        OpenFile * file = request.file;
        IoFileRequest & data = request.data;
        switch (request.operation) {
        case NOTIFY_FILE_READ:
            data.result = DoRead(file, data.offset, data.buffer, data.bytes) ? IO_SUCCESS : IO_ERROR_BAD_PATH;
            break;
        case NOTIFY_FILE_WRITE:
            data.result =
                DoWrite(file, data.offset, data.buffer, data.bytes) ? IO_SUCCESS : IO_ERROR_BAD_PATH;
            break;
        case IO_FILE_FLUSH: data.result = DoFlush(file, data.size); break;
        }
        if (request.notify)
            file->notify(reinterpret_cast<IoFile *>(file), request.operation, &data, &file->user);
        --file->requests;
        DeleteIfUnused(file);
    }

    static u32 Post(IoFile * file, u32 operation, bool notify, IoFileRequest data) {
        data.id = ++s_lastId;
        s_requests.push_back({File(file), operation, notify, data});
        ++File(file)->requests;
        return data.id;
    }

    static IoFile * FileOpen(const char16_t * path, IoFileNotifyProc notify, u32 * error, u32 flags,
                             void * user, u64 * size, u64 * time) {
        auto * file = new OpenFile{ToLower(path), notify, user};
        *error = flags & IO_OPEN_SHARED_READ ? IO_ERROR_SHARING : IO_SUCCESS;
        const bool create = (flags & (IO_OPEN_WRITE | IO_OPEN_EXISTING)) == IO_OPEN_WRITE;
        if (!create && !s_ops->disk.contains(file->path)) {
            *error = IO_ERROR_NOT_FOUND;
            delete file;
            return nullptr;
        }
        if (size) *size = Disk(file).Size();
        if (time) *time = 1;
        ++s_ops->openFiles;
        return reinterpret_cast<IoFile *>(file);
    }
    static void FileClose(IoFile * file, u64 size) {
        if (size != IO_FILE_DONT_TRUNCATE) Log(MemDiskOp::RESIZE, File(file), size);
        File(file)->isClosed = true;
        --s_ops->openFiles;
        DeleteIfUnused(File(file));
    }
    static u32 FileRead(IoFile * file, u64 offset, void * buffer, u32 bytes, u32 flags, void * user) {
        if (flags & IO_ONLY_IF_CACHED)
            return ++s_ops->m_cachedReads % 2 && DoRead(File(file), offset, buffer, bytes);
        if (flags & IO_SYNCHRONOUS) return DoRead(File(file), offset, buffer, bytes);
        return Post(file, NOTIFY_FILE_READ, flags & IO_NOTIFY,
                    {.userData = user, .offset = offset, .buffer = buffer, .bytes = bytes});
    }
    static u32 FileWrite(IoFile * file, u64 offset, const void * buffer, u32 bytes, u32 flags, void * user) {
        if (flags & IO_SYNCHRONOUS) return DoWrite(File(file), offset, buffer, bytes);
        return Post(
            file, NOTIFY_FILE_WRITE, flags & IO_NOTIFY,
            {.userData = user, .offset = offset, .buffer = const_cast<void *>(buffer), .bytes = bytes});
    }
    static u32 FileFlush(IoFile * file, u64 size, u32 flags, void * user) {
        if (flags & IO_SYNCHRONOUS) return DoFlush(File(file), size) == IO_SUCCESS;
        return Post(file, IO_FILE_FLUSH, flags & IO_NOTIFY, {.userData = user, .size = size});
    }
    static u32 FileNotify(IoFile * file, bool notify, void * user) {
        return Post(file, IO_FILE_MARKER, notify, {.userData = user});
    }
    static bool Wait(IoFile *, u32 id, u32 ms) {
        const auto isQueued = [id] {
            return std::any_of(s_requests.begin(), s_requests.end(),
                               [id](const Request & request) { return request.data.id == id; });
        };
        while (ms && isQueued()) Perform();
        return !isQueued();
    }
    static void Sleep(u32) { s_ops->Run(); }
};

static const ExeOps s_table = {
    .initialize = [] {},
    .sleep = MemOpsTable::Sleep,
    .fileOpen = MemOpsTable::FileOpen,
    .fileClose = MemOpsTable::FileClose,
    .fileRead = MemOpsTable::FileRead,
    .fileWrite = MemOpsTable::FileWrite,
    .fileFlush = MemOpsTable::FileFlush,
    .wait = MemOpsTable::Wait,
    .fileNotify = MemOpsTable::FileNotify,
    .fileSetTime = [](IoFile *, u64) { return true; },
};

MemOps::MemOps(const MemDisk & start) : disk(start) {
    s_ops = this;
    ExeOpsSet(&s_table);
}

MemOps::~MemOps() {
    Run();
    ExeOpsSet(nullptr);
    s_ops = nullptr;
}

void MemOps::Run() {
    while (!s_requests.empty()) MemOpsTable::Perform();
}

MemFile & MemOps::File(const std::u16string & path) { return disk[ToLower(path)]; }
bool MemOps::Exists(const std::u16string & path) const { return disk.contains(ToLower(path)); }

void MemOps::FailFrom(u32 operation, u32 count) {
    m_failFrom = operation;
    m_failEnd = operation ? operation + count : 0;
}

// --- power failures ---

bool MemCrash::Next() {
    if (m_operationsDone == m_log.size()) return false;
    const MemDiskOp & op = m_log[m_operationsDone];
    if (op.kind != MemDiskOp::FLUSH) {
        m_unflushed.push_back(m_operationsDone++);
        return true;
    }
    std::erase_if(m_unflushed, [&](usize at) {
        if (m_log[at].path != op.path) return false;
        ApplyChange(&m_durable, m_log[at]);
        return true;
    });
    ++m_operationsDone;
    return true;
}

static void ApplyTorn(MemDisk * disk, const MemDiskOp & op, TestRandom * random) {
    for (usize at = 0; at < op.data.size();) {
        const usize chunkBytes = std::min(op.data.size() - at, SECTOR - (op.offset + at) % SECTOR);
        if (random->OneIn(2)) (*disk)[op.path].Write(op.offset + at, op.data.data() + at, chunkBytes);
        at += chunkBytes;
    }
}

MemDisk MemCrash::MakeDisk(TestRandom * random) const {
    MemDisk disk = m_durable;
    for (const usize at : m_unflushed) {
        const MemDiskOp & op = m_log[at];
        if (random->OneIn(2))
            ApplyChange(&disk, op);
        else if (op.kind == MemDiskOp::WRITE && random->OneIn(2))
            ApplyTorn(&disk, op, random);
    }
    return disk;
}
