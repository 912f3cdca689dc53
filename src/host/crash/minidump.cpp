/*
 * Writes a minidump of the running process in one pass. The list of mappings is read first; then
 * the other threads are stopped, and registers, stacks, modules and the memory around pointers are
 * appended to the file while tables of their locations grow in one static Dump. The tables follow
 * as list streams when they are final, and the header and stream directory go last into space
 * reserved at the start. Each append moves the shared end offset, and a failed write only clears
 * isComplete, so the steps need no error handling of their own.
 */
#include "host/crash/minidump.h"
#include "host/system/file.h"
#include "host/system/process.h"
#include "host/system/text.h"
#include "host/system/thread.h"
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <elf.h>
#include <fcntl.h>
#include <sys/utsname.h>
#include <ucontext.h>
#include <unistd.h>

// --- the file's records ---

#pragma pack(push, 4)

enum DumpStream : u32 {
    STREAM_THREADS = 3,
    STREAM_MODULES = 4,
    STREAM_MEMORY = 5,
    STREAM_EXCEPTION = 6,
    STREAM_SYSTEM = 7,
    STREAM_MISC = 15,
    STREAM_LINUX_STATUS = 0x47670004,
    STREAM_LINUX_MAPS = 0x47670009,
};

// The size comes before the offset. All zero means that there is no data, as for a module without
// a build id.
struct DumpLocation {  // location of data in the file
    u32 bytes;
    u32 offset;
};
struct DumpMemory {
    u64 address;
    DumpLocation location;
};
struct DumpHeader {
    u32 signature;
    u32 version;
    u32 streams;
    u32 directory;
    u32 checksum;
    u32 time;
    u64 flags;
};
struct DumpDirectory {
    u32 stream;
    DumpLocation location;
};
struct DumpThread {
    u32 id;
    u32 suspendCount;
    u32 priorityClass;
    u32 priority;
    u64 environment;
    DumpMemory stack;
    DumpLocation registers;
};
// name is the file offset of a text written by AddText, not a DumpLocation. The version fields
// stay zero.
struct DumpModule {
    u64 address;
    u32 bytes;
    u32 checksum;
    u32 time;
    u32 name;
    u32 version[13];
    DumpLocation identity;
    DumpLocation misc;
    u64 unused[2];
};
struct DumpException {
    u32 thread;
    u32 unused1;
    u32 code;
    u32 flags;
    u64 next;
    u64 address;
    u32 parameterCount;
    u32 unused2;
    u64 parameters[15];
    DumpLocation registers;
};
struct DumpSystem {
    u16 architecture;
    u16 level;
    u16 revision;
    u8 processorCount;
    u8 product;
    u32 major;
    u32 minor;
    u32 build;
    u32 platform;
    u32 versionText;
    u16 suite;
    u16 unused;
    u8 processor[24];
};
struct DumpMisc {
    u32 bytes;
    u32 flags;
    u32 process;
    u32 times[3];
};
// The processor context as stored in the file. Fields that AddRegisters does not set, such as the
// debug registers, stay zero.
struct DumpRegisters {
    u64 home[6];
    u32 flags;
    u32 mxcsr;
    u16 cs;
    u16 ds;
    u16 es;
    u16 fs;
    u16 gs;
    u16 ss;
    u32 eflags;
    u64 debug[6];
    u64 general[16];  // ax, cx, dx, bx, stack, frame, source, dest, r8 to r15
    u64 instructionPointer;
    u8 floats[512];
    u8 vectors[464];
};
#pragma pack(pop)
// The records are written as they lie in memory, so their sizes are part of the file format.
// Packing to 4 bytes matters: DumpModule has 108 bytes, and natural alignment would pad it to 112
// and shift each following list element.
static_assert(sizeof(DumpHeader) == 32 && sizeof(DumpThread) == 48 && sizeof(DumpModule) == 108);
static_assert(sizeof(DumpException) == 168 && sizeof(DumpSystem) == 56 && sizeof(DumpRegisters) == 1232);

static constexpr u64 HEADER_OFFSET = 0;
static constexpr u32 DUMP_SIGNATURE = 0x504D444D;
static constexpr u32 DUMP_VERSION = 0xA793;
static constexpr u64 DUMP_WITH_REFERENCED_MEMORY = 0x40;
static constexpr u16 ARCHITECTURE_AMD64 = 9;
static constexpr u32 PLATFORM_LINUX = 0x8201;
static constexpr u32 REGISTERS_ALL = 0x10000F;
static constexpr u32 IDENTITY_BUILD_ID = 0x4270454C;

// --- the writer ---

static constexpr u32 MAX_THREADS = 512;
static constexpr u32 MAX_MODULES = 1024;
static constexpr u32 MAX_MEMORY_RANGES = 8192;
// Exactly enough for a dump with a fault: four system streams, the exception and three lists.
// AddStream does not check the limit, so another stream needs a higher value, which also enlarges
// the directory reserved in the file.
static constexpr u32 MAX_STREAMS = 8;
static constexpr u32 ALIGN_MASK = 7;            // data starts at multiples of 8 bytes
static constexpr u32 REFERENCED_BYTES = 1024;   // bytes saved around each referenced address
static constexpr u32 SEARCHED_BYTES = 8192;     // bytes of a stack that are searched for pointers
static constexpr u32 STACK_BYTES = 512 * 1024;  // maximum bytes saved per stack

namespace {
struct Mapping {
    u64 start;
    u64 end;
    u64 fileOffset;
    bool isReadable;
    char name[512];
};
}  // namespace

// Working state of one dump. With 1 MiB for the mappings alone, it is too large for the stack of a
// crashed thread.
struct Dump {
    HostCrashFile file;
    u64 end;  // file offset of the next data
    // Cleared by the first failed write and not set again; later steps still run, but no header is
    // written then.
    bool isComplete;
    u32 streamCount;
    u32 threadCount;
    u32 moduleCount;
    u32 memoryCount;
    DumpDirectory streams[MAX_STREAMS];
    DumpThread threads[MAX_THREADS];
    DumpModule modules[MAX_MODULES];
    DumpMemory memoryRanges[MAX_MEMORY_RANGES];
    u32 ids[MAX_THREADS];
    // Text of /proc/self/maps, with a zero at the end, on which ParseNextMapping relies.
    char maps[1024 * 1024];
    u32 mapsBytes;
    // Shared scratch space; its content must be appended to the file before the next use.
    u8 buffer[64 * 1024];
};

// Returns the exact size, but advances the end to a multiple of 8: 13 bytes of data move it by 16.
// The gap is not written.
static DumpLocation AppendData(Dump * dump, const void * data, u32 bytes) {
    const DumpLocation location = {bytes, static_cast<u32>(dump->end)};
    dump->isComplete &= HostCrashFileWriteAt(dump->file, dump->end, data, bytes);
    dump->end += (bytes + ALIGN_MASK) & ~ALIGN_MASK;
    return location;
}

static void AddStream(Dump * dump, u32 stream, DumpLocation location) {
    dump->streams[dump->streamCount++] = {stream, location};
}

// A list stream has the count, then the elements.
static void AddListStream(Dump * dump, u32 stream, u32 count, const void * elements, u32 elementBytes) {
    // The elements directly follow the 4-byte count, without padding. Three threads give 4 + 3 *
    // 48 = 148 bytes, and the end advances by 152.
    const u32 bytes = count * elementBytes;
    const u64 start = dump->end;
    dump->isComplete &= HostCrashFileWriteAt(dump->file, start, &count, sizeof(count)) &&
                        HostCrashFileWriteAt(dump->file, start + sizeof(count), elements, bytes);
    AddStream(dump, stream, {static_cast<u32>(sizeof(count)) + bytes, static_cast<u32>(start)});
    dump->end += (sizeof(count) + bytes + ALIGN_MASK) & ~ALIGN_MASK;
}

// Returns the number of bytes read, 0 if the file cannot be opened. Adds no terminator.
static u32 ReadFile(const char * path, char * dest, u32 bytes) {
    u32 totalBytes = 0;
    const int file = open(path, O_RDONLY | O_CLOEXEC);
    // Files in /proc may return less than requested, so reading continues until the end, an error
    // or a full buffer.
    while (file >= 0 && totalBytes < bytes) {
        const ssize_t bytesRead = read(file, dest + totalBytes, bytes - totalBytes);
        if (bytesRead <= 0) break;
        totalBytes += static_cast<u32>(bytesRead);
    }
    if (file >= 0) close(file);
    return totalBytes;
}

// --- memory ---

// Parses one line: start-end permissions offset device inode name.
static bool ParseNextMapping(const char ** cursor, Mapping * mapping) {
    const char * line = *cursor;
    char * next;
    const char * const end = std::strchr(line, '\n');
    if (!end) return false;  // the last line may be incomplete
    // Start, end, permissions, offset, device, inode, name: "7f10a000-7f10b000 r-xp 00002000 08:01 1234 /lib/libc.so"
    mapping->start = std::strtoull(line, &next, 16);
    mapping->end = std::strtoull(next + 1, &next, 16);
    // next is at the space before the permissions, so next[1] is the read flag. The 5 characters
    // skipped below are this space and the four permissions.
    mapping->isReadable = next[1] == 'r';
    mapping->fileOffset = std::strtoull(next + 5, &next, 16);
    // Device and inode contain no slash, so the first one starts the path. Mappings such as
    // [stack] or anonymous ones get an empty name. Searching only up to the line end avoids
    // finding the path of the next line.
    const char * const name =
        static_cast<const char *>(std::memchr(next, '/', static_cast<usize>(end - next)));
    // Longer paths are cut to 511 bytes, which leaves room for the terminator.
    const usize length =
        name ? std::min<usize>(static_cast<usize>(end - name), sizeof(mapping->name) - 1) : 0;
    if (name) std::memcpy(mapping->name, name, length);
    mapping->name[length] = 0;
    *cursor = end + 1;
    return true;
}

struct Range {
    u64 start;
    u64 end;
};

// The readable part of a stack from this address on. After a stack overflow, the address itself is below the stack.
static Range FindStack(const Dump * dump, u64 address) {
    Mapping mapping;
    for (const char * cursor = dump->maps; ParseNextMapping(&cursor, &mapping);) {
        // The mappings are sorted by address, so the first readable one that ends above the
        // address either contains it or is the next one above it, which skips an unreadable guard
        // area.
        if (!mapping.isReadable || mapping.end <= address) continue;
        const u64 start = std::max(address, mapping.start);
        // The limit counts from the address, not from the start of the mapping. For address
        // 0x7000F00 and a mapping 0x7001000-0x7101000, the range is 0x7001000-0x7080F00. The lower
        // bound of the clamp makes the range empty, not negative, if the mapping is too far above.
        return {start, std::clamp(address + STACK_BYTES, start, mapping.end)};
    }
    return {};
}

// Saves the memory up to the first chunk that cannot be read, and records only what was saved. If
// nothing is readable, or bytes is 0, no range is added; AddThread detects this by the unchanged
// count.
static void AddMemory(Dump * dump, u64 address, u64 bytes) {
    if (dump->memoryCount == MAX_MEMORY_RANGES) return;
    const u64 start = dump->end;
    u64 savedBytes = 0;
    while (savedBytes < bytes) {
        // Every chunk except the last has 64 KiB, a multiple of 8, so AppendData leaves no gaps
        // and one location covers all chunks. 100000 bytes are saved as 65536 + 34464.
        const usize chunkBytes = std::min<u64>(bytes - savedBytes, sizeof(dump->buffer));
        if (!HostMemoryRead(reinterpret_cast<const void *>(address + savedBytes), dump->buffer, chunkBytes))
            break;
        AppendData(dump, dump->buffer, static_cast<u32>(chunkBytes));
        savedBytes += chunkBytes;
    }
    if (savedBytes)
        dump->memoryRanges[dump->memoryCount++] = {address,
                                                   {static_cast<u32>(savedBytes), static_cast<u32>(start)}};
}

static bool HasMemory(const Dump * dump, u64 address) {
    // Any overlap counts, so saved ranges do not overlap each other, but a block that is only
    // partly covered is not completed. Adjacent ranges do not count: block 0x5000 ends at 0x5400,
    // where another range may start.
    return std::any_of(dump->memoryRanges, dump->memoryRanges + dump->memoryCount,
                       [&](const DumpMemory & memory) {
                           return address + REFERENCED_BYTES > memory.address &&
                                  address < memory.address + memory.location.bytes;
                       });
}

static void AddReferencedMemory(Dump * dump, u64 pointer) {
    static constexpr u64 MIN_ADDRESS = 0x10000;
    static constexpr u64 MAX_ADDRESS = 0x7FFFFFFFFFFF;
    // Rounds down to a multiple of 1024, so nearby pointers share a block: 0x12345678 gives
    // 0x12345400.
    const u64 block = pointer & ~u64{REFERENCED_BYTES - 1};
    // The limits drop small integers and values above the 47-bit user addresses without a system
    // call. Other values that are no pointers fail in HostMemoryRead and add nothing.
    if (pointer >= MIN_ADDRESS && pointer <= MAX_ADDRESS && !HasMemory(dump, block))
        AddMemory(dump, block, REFERENCED_BYTES);
}

// --- threads ---

static DumpLocation AddRegisters(Dump * dump, const HostCpuState & state) {
    // The file's order differs from HostRegister: cx and dx come before bx, and the stack and
    // frame pointers before si and di.
    static constexpr u32 REGISTER_ORDER[16] = {
        HOST_REG_AX,     HOST_REG_CX,     HOST_REG_DX,     HOST_REG_BX,     HOST_REG_SP,     HOST_REG_BP,
        HOST_REG_SI,     HOST_REG_DI,     HOST_REG_R8,     HOST_REG_R8 + 1, HOST_REG_R8 + 2, HOST_REG_R8 + 3,
        HOST_REG_R8 + 4, HOST_REG_R8 + 5, HOST_REG_R8 + 6, HOST_REG_R8 + 7};
    DumpRegisters registers = {};
    registers.flags = REGISTERS_ALL;
    registers.cs = state.cs;
    registers.ss = state.ss;
    registers.ds = state.ds;
    registers.es = state.es;
    registers.fs = state.fs;
    registers.gs = state.gs;
    registers.eflags = static_cast<u32>(state.registers[HOST_REG_FLAGS]);
    registers.instructionPointer = state.registers[HOST_REG_IP];
    for (u32 i = 0; i < 16; ++i) registers.general[i] = state.registers[REGISTER_ORDER[i]];
    // The context is valid only while its thread is stopped, so the floating-point state must be
    // copied now. Without it, these bytes stay zero.
    if (const void * floats = static_cast<const ucontext_t *>(state.system)->uc_mcontext.fpregs)
        std::memcpy(registers.floats, floats, sizeof(registers.floats));
    return AppendData(dump, &registers, sizeof(registers));
}

static void AddThread(Dump * dump, u32 id, const HostCpuState & state) {
    static constexpr u64 RED_ZONE_BYTES = 128;  // functions may use this much below the stack pointer
    // Starts below the stack pointer, because a function that calls no others may keep variables
    // there without moving it. For 0x7FFE1238, the saved part starts at 0x7FFE11B0, after
    // subtracting 0x80 and rounding down to 16.
    const Range stack = FindStack(dump, (state.registers[HOST_REG_SP] - RED_ZONE_BYTES) & ~u64{15});
    DumpThread thread = {};
    thread.id = id;
    thread.registers = AddRegisters(dump, state);
    const u32 oldMemoryCount = dump->memoryCount;
    AddMemory(dump, stack.start, stack.end - stack.start);
    // The thread refers to the same file data as the entry in the memory list; the stack is stored
    // once.
    if (dump->memoryCount > oldMemoryCount) thread.stack = dump->memoryRanges[oldMemoryCount];
    dump->threads[dump->threadCount++] = thread;
}

// Must run after AddThreads: the stacks are then already saved, and HasMemory rejects pointers
// into them.
static void AddMemoryReferencedByThread(Dump * dump, const HostCpuState & state) {
    for (const u64 value : state.registers) AddReferencedMemory(dump, value);
    // Looks at 1024 aligned words at most, and treats each as a possible pointer. Stops at the
    // first unreadable one, such as after the end of the stack.
    for (u64 stackAddress = state.registers[HOST_REG_SP] & ~u64{7}, end = stackAddress + SEARCHED_BYTES;
         stackAddress < end; stackAddress += sizeof(u64)) {
        u64 value;
        if (!HostMemoryRead(reinterpret_cast<const void *>(stackAddress), &value, sizeof(value))) break;
        AddReferencedMemory(dump, value);
    }
}

static void AddThreads(Dump * dump, const HostCpuState & state) {
    const u32 callingThread = HostThreadCurrentId();
    const u32 count = HostThreadListAll(dump->ids, MAX_THREADS);
    // AddException also relies on this: it takes the id and registers from threads[0].
    AddThread(dump, callingThread, state);  // debuggers show the first thread
    for (u32 i = 0; i < count; ++i) {
        HostCpuState otherState;
        // The calling thread must not be suspended, and is already added. Threads that do not
        // respond are left out. The others stay stopped until HostMinidumpWrite resumes them, so
        // that the memory read later matches their registers.
        if (dump->ids[i] != callingThread && HostThreadSuspend(dump->ids[i], &otherState))
            AddThread(dump, dump->ids[i], otherState);
    }
}

// --- modules ---

static u32 AddText(Dump * dump, const char * text) {
    // The length counts bytes, not characters: "libc" has length 8, and 4 + 8 + 2 = 14 bytes are
    // written.
    struct {
        u32 bytes;
        char16_t text[512];
    } wideText;
    // Without the terminator, which is also written.
    wideText.bytes = TextFromUtf8(wideText.text, ArrayLength(wideText.text), text) * 2;
    return AppendData(dump, &wideText, static_cast<u32>(sizeof(wideText.bytes)) + wideText.bytes + 2).offset;
}

// The build id, by which debuggers find the matching executable.
static DumpLocation AddBuildId(Dump * dump, u64 address) {
    struct {
        u32 signature;
        u8 id[64];
    } identity = {IDENTITY_BUILD_ID, {}};
    Elf64_Ehdr header;
    if (!HostMemoryRead(reinterpret_cast<const void *>(address), &header, sizeof(header))) return {};
    for (u32 i = 0; i < header.e_phnum; ++i) {
        Elf64_Phdr programHeader;
        alignas(4) u8 notes[1024];
        const u64 headerAddress = address + header.e_phoff + u64{i} * sizeof(programHeader);
        if (!HostMemoryRead(reinterpret_cast<const void *>(headerAddress), &programHeader,
                            sizeof(programHeader)) ||
            programHeader.p_type != PT_NOTE)
            continue;
        // Only the first 1024 bytes of a note segment are searched; the checks below keep all
        // reads of notes within them.
        const usize bytes = std::min<usize>(programHeader.p_memsz, sizeof(notes));
        if (!HostMemoryRead(reinterpret_cast<const void *>(address + programHeader.p_vaddr), notes, bytes))
            continue;
        for (usize noteOffset = 0; noteOffset + sizeof(Elf64_Nhdr) <= bytes;) {
            Elf64_Nhdr noteHeader;
            std::memcpy(&noteHeader, notes + noteOffset, sizeof(noteHeader));
            // The name is padded to 4 bytes, and so is the data after it. With a 4-byte name and a
            // 20-byte id, the data starts at 12 + 4 = 16 and the next note at 36. Calculating in
            // usize prevents overflow for damaged sizes.
            const usize dataOffset =
                noteOffset + sizeof(noteHeader) + ((usize{noteHeader.n_namesz} + 3) & ~usize{3});
            if (noteHeader.n_type == NT_GNU_BUILD_ID && noteHeader.n_descsz <= sizeof(identity.id) &&
                dataOffset + noteHeader.n_descsz <= bytes) {
                std::memcpy(identity.id, notes + dataOffset, noteHeader.n_descsz);
                // Only the used part of the id is written; its length follows from the size of the
                // location.
                return AppendData(dump, &identity,
                                  static_cast<u32>(sizeof(identity.signature)) + noteHeader.n_descsz);
            }
            noteOffset = dataOffset + ((usize{noteHeader.n_descsz} + 3) & ~usize{3});
        }
    }
    return {};
}

// Combines the mappings of each ELF file into one module, from the mapping at file offset 0 to the
// last one with the same name.
static void AddModules(Dump * dump) {
    Mapping mapping;
    Mapping firstMapping = {};
    for (const char * cursor = dump->maps; ParseNextMapping(&cursor, &mapping);) {
        const bool isSameModule =
            dump->moduleCount && *mapping.name && !std::strcmp(mapping.name, firstMapping.name);
        // Measured from the first mapping, so gaps and unnamed mappings in between are included:
        // 0x10000-0x12000 and 0x15000-0x16000 give 0x6000 bytes.
        if (isSameModule)
            dump->modules[dump->moduleCount - 1].bytes = static_cast<u32>(mapping.end - firstMapping.start);
        u32 magic = 0;
        if (isSameModule || !*mapping.name || mapping.fileOffset || dump->moduleCount == MAX_MODULES)
            continue;
        // Other mapped files, such as data files, also have a name and offset 0; the magic number
        // tells them apart.
        if (!HostMemoryRead(reinterpret_cast<const void *>(mapping.start), &magic, sizeof(magic))) continue;
        if (std::memcmp(&magic, ELFMAG, SELFMAG) != 0) continue;
        firstMapping = mapping;
        DumpModule module = {};
        module.address = mapping.start;
        module.bytes = static_cast<u32>(mapping.end - mapping.start);
        module.name = AddText(dump, mapping.name);
        module.identity = AddBuildId(dump, mapping.start);
        dump->modules[dump->moduleCount++] = module;
    }
}

// --- other streams ---

static void AddSystemStreams(Dump * dump) {
    utsname name = {};
    DumpSystem system = {};
    uname(&name);
    system.architecture = ARCHITECTURE_AMD64;
    // The field has 8 bits; without the limit, 256 processors would be stored as 0.
    system.processorCount = static_cast<u8>(std::min(255L, sysconf(_SC_NPROCESSORS_ONLN)));
    system.platform = PLATFORM_LINUX;
    system.versionText = AddText(dump, name.version);
    AddStream(dump, STREAM_SYSTEM, AppendData(dump, &system, sizeof(system)));

    static constexpr u32 HAS_PROCESS_ID = 1;
    const DumpMisc misc = {sizeof(misc), HAS_PROCESS_ID, HostProcessId(), {}};
    AddStream(dump, STREAM_MISC, AppendData(dump, &misc, sizeof(misc)));
    // The buffer is free again, because AddMemory has already written its content to the file.
    const u32 bytes =
        ReadFile("/proc/self/status", reinterpret_cast<char *>(dump->buffer), sizeof(dump->buffer));
    AddStream(dump, STREAM_LINUX_STATUS, AppendData(dump, dump->buffer, bytes));
    AddStream(dump, STREAM_LINUX_MAPS, AppendData(dump, dump->maps, dump->mapsBytes));
}

static void AddException(Dump * dump, const HostFault & fault, const HostCpuState & state) {
    DumpException exception = {};
    exception.thread = dump->threads[0].id;
    // The dump declares Linux as its platform, so the code is the signal number, not the
    // HostFaultCode.
    exception.code = fault.signal;
    // The address of the failing instruction; the memory address that it accessed is the second
    // parameter.
    exception.address = state.registers[HOST_REG_IP];
    exception.parameterCount = 2;
    exception.parameters[0] = fault.isWrite;
    exception.parameters[1] = fault.address;
    exception.registers = dump->threads[0].registers;
    AddStream(dump, STREAM_EXCEPTION, AppendData(dump, &exception, sizeof(exception)));
}

bool HostMinidumpWrite(HostCrashFile file, const HostFault * fault, const HostCpuState & state) {
    // Static, because neither stack nor heap may have enough space during a crash.
    static Dump s_dump;
    Dump * const dump = &s_dump;
    dump->file = file;
    dump->isComplete = true;
    // Reserves 32 bytes for the header and 8 * 12 for the directory, so data starts at offset 128,
    // a multiple of 8.
    dump->end = sizeof(DumpHeader) + sizeof(dump->streams);
    // One byte is left free and stays zero, as static storage starts zeroed; it terminates the
    // text. This must come first, because FindStack and AddModules search it.
    dump->mapsBytes = ReadFile("/proc/self/maps", dump->maps, sizeof(dump->maps) - 1);
    AddThreads(dump, state);  // stops all other threads
    AddModules(dump);
    AddMemoryReferencedByThread(dump, state);
    AddSystemStreams(dump);
    if (fault) AddException(dump, *fault, state);
    // The lists are written only now, because the steps above still add elements to them.
    AddListStream(dump, STREAM_THREADS, dump->threadCount, dump->threads, sizeof(DumpThread));
    AddListStream(dump, STREAM_MODULES, dump->moduleCount, dump->modules, sizeof(DumpModule));
    AddListStream(dump, STREAM_MEMORY, dump->memoryCount, dump->memoryRanges, sizeof(DumpMemory));

    const DumpHeader header = {.signature = DUMP_SIGNATURE,
                               .version = DUMP_VERSION,
                               .streams = dump->streamCount,
                               .directory = sizeof(header),
                               .checksum = 0,
                               .time = static_cast<u32>(time(nullptr)),
                               .flags = DUMP_WITH_REFERENCED_MEMORY};
    // What remains to be written is in static or local storage, so the other threads may run
    // again.
    HostThreadResumeAll();
    // After any failed write, the header is not written and the result is false. The directory is
    // written in full; the header's count tells how many entries are used, 7 without a fault.
    return dump->isComplete && HostCrashFileWriteAt(file, HEADER_OFFSET, &header, sizeof(header)) &&
           HostCrashFileWriteAt(file, sizeof(header), dump->streams, sizeof(dump->streams));
}
