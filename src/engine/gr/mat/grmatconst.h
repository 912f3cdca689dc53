// grmatconst.h - programs for the graphics chip, and the constants that they read.
//
// Water, terrain and special effects are drawn by programs: compiled code with the names of the constants
// it reads. A material constant is such a name with a number; game code sets its value on a device
// (GrDeviceSetMaterialConstant) or on a part of a model, by the number. Numbers never change while the
// program runs.
//
// Interactive thread only.
#pragma once
#include "engine/gr/core/grshared.h"
#include "engine/gr/grhandle.h"

constexpr u32 GR_PROGRAM_PIXEL = 0;
constexpr u32 GR_PROGRAM_VERTEX = 1;

// constants[i] names register i. The same program twice is one object.
HGrMaterialProgram GrMaterialProgramCreate(u32 kind, u32 bytes, const void * code, u32 constantCount,
                                           const char * const * constants);

u32 GrMaterialConstantGetIndex(const char * name);
u32 GrMaterialConstantRegister(const char * name, u32 registers);  // how many in a row it fills
const char * GrMaterialConstantGetName(u32 index);                 // "" for none

// --- For the renderer's own modules ---------------------------------------------------------------

class GrMaterialProgram : public GrIdObject, public GrInterned {
public:
    static constexpr u32 ACCESS_KEY = HandleKey("grmp");

    GrMaterialProgram(u32 kind, u32 bytes, const void * code, u32 constantCount,
                      const char * const * constants);
    ~GrMaterialProgram() override;

    u32 ContentHash() const;
    bool IsSame(const GrMaterialProgram & other) const;
    DdiIdType Type() const {
        return m_kind == GR_PROGRAM_PIXEL ? DDI_ID_PIXEL_PROGRAM : DDI_ID_VERTEX_PROGRAM;
    }
    void Describe(DdiProgram * description) const;

private:
    u32 m_kind;
    TArray<u8> m_code;
    TArray<const char *> m_constants;  // owned
};

bool DdiPixelProgramGet(u32 program, DdiProgram * description);
bool DdiVertexProgramGet(u32 program, DdiProgram * description);
