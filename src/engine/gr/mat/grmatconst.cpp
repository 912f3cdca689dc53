/*
 * Keeps GPU programs in a table that shares equal ones, and numbers the names of material
 * constants. A program copies its code and constant names on creation, is interned, and gets an id
 * only if it is new. The back end later turns that id into a description that points into the
 * program's arrays. The constants live in a separate registry, where a name keeps its index as
 * long as the process runs.
 */
#include "engine/gr/mat/grmatconst.h"
#include "base/rtl/log.h"
#include "base/rtl/prop.h"
#include "base/rtl/str.h"

static GrInternTable<GrMaterialProgram> s_programs;

GrMaterialProgram::GrMaterialProgram(u32 kind, u32 bytes, const void * code, u32 constantCount,
                                     const char * const * constants)
    : m_kind(kind != GR_PROGRAM_PIXEL) {  // 0: pixel program, 1: vertex program
    m_code.AddArray(static_cast<const u8 *>(code), bytes);
    for (u32 i = 0; i < constantCount; ++i) m_constants.Add(StrDupA(constants[i]));
}

GrMaterialProgram::~GrMaterialProgram() {
    for (const char * name : m_constants) MemFree(const_cast<char *>(name));
}

// The constant names are left out because m_constants holds pointers, which differ even between
// equal programs. Programs that differ only in names share a hash, and IsSame tells them apart by
// text.
u32 GrMaterialProgram::CalcContentHash() const { return GrContentHash().Add(m_code).Add(m_kind).value; }

bool GrMaterialProgram::IsSame(const GrMaterialProgram & other) const {
    if (m_kind != other.m_kind || !GrIsSameArray(m_code, other.m_code) ||
        m_constants.Count() != other.m_constants.Count())
        return false;
    for (u32 i = 0; i < m_constants.Count(); ++i) {
        if (StrCmpA(m_constants[i], other.m_constants[i])) return false;
    }
    return true;
}

// The description borrows the arrays of this program, so it must not be used after the program is
// gone.
void GrMaterialProgram::Describe(DdiProgram * description) const {
    *description = {m_code.Data(), m_code.Count(), m_constants.Count(), m_constants.Data()};
}

HGrMaterialProgram GrMaterialProgramCreate(u32 kind, u32 bytes, const void * code, u32 constantCount,
                                           const char * const * constants) {
    VERIFY(PropIsInteractive());
    if (!VERIFY(bytes) || !VERIFY(code) || !VERIFY(!constantCount || constants)) return nullptr;
    bool isNew;
    auto program =
        s_programs.Intern(new GrMaterialProgram(kind, bytes, code, constantCount, constants), &isNew);
    // An equal program that was already in the table keeps the id that it got the first time.
    if (isNew) program->AssignId(program->Type());
    return HandleCreate<HGrMaterialProgram>(program.Get(), GrMaterialProgram::ACCESS_KEY);
}

// False, with *description untouched, if the id yields no program.
static bool DescribeProgram(u32 id, DdiIdType type, DdiProgram * description) {
    const auto * program = static_cast<GrMaterialProgram *>(GrIdObjectFromId(id, type));
    if (program) program->Describe(description);
    return program;
}
bool DdiPixelProgramGet(u32 id, DdiProgram * description) {
    return DescribeProgram(id, DDI_ID_PIXEL_PROGRAM, description);
}
bool DdiVertexProgramGet(u32 id, DdiProgram * description) {
    return DescribeProgram(id, DDI_ID_VERTEX_PROGRAM, description);
}

// --- Constants ------------------------------------------------------------------------------------

struct GrConstantKey {  // case-sensitive
    const char * name;
};
static u32 HashKey(const GrConstantKey & key) { return StrHashA(key.name); }
static bool HashKeyEqual(const GrConstantKey & a, const GrConstantKey & b) {
    return !StrCmpA(a.name, b.name);
}

struct GrMaterialConstant {
    GrConstantKey key;
    u32 index;
    u32 registerCount;
    THashLink link;
};

struct GrMaterialConstants {  // entries are never removed
    THash<GrMaterialConstant, &GrMaterialConstant::link, &GrMaterialConstant::key> byName;
    TArray<GrMaterialConstant *> byIndex;
};

static GrMaterialConstants & GetConstantRegistry() {
    // Created on first use and never deleted, so constants can be registered during static
    // initialization, and returned names stay valid.
    static auto * constants = new GrMaterialConstants;
    return *constants;
}

u32 GrMaterialConstantRegister(const char * name, u32 registerCount) {
    GrMaterialConstants & registry = GetConstantRegistry();
    GrMaterialConstant * constant = registry.byName.Find(GrConstantKey{name});
    if (!constant) {
        // The index is the count before the Add below, so it equals the position in byIndex: the
        // first constant gets 0, the next 1.
        constant = new GrMaterialConstant{.key = {StrDupA(name)},
                                          .index = registry.byIndex.Count(),
                                          .registerCount = registerCount,
                                          .link = {}};
        registry.byName.Add(constant);
        registry.byIndex.Add(constant);
    } else if (constant->registerCount != registerCount) {
        LogMsg(LOG_ERROR, "Constant %s already specified as %u registers not %u.", name,
               constant->registerCount, registerCount);
        // The smaller count wins: 4 registers and then 1 leave 1, and so does the reverse order.
        constant->registerCount = std::min(constant->registerCount, registerCount);
    }
    return constant->index;
}

u32 GrMaterialConstantGetIndex(const char * name) { return GrMaterialConstantRegister(name, 1); }

const char * GrMaterialConstantGetName(u32 index) {
    const TArray<GrMaterialConstant *> & constants = GetConstantRegistry().byIndex;
    return index < constants.Count() ? constants[index]->key.name : "";
}
