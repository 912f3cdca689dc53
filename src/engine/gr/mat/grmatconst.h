// grmatconst.h - GPU programs of materials, and the material constants that they read.
//
// Water, terrain and special effects are drawn by GPU programs, which refer to constants by name. Each name is
// registered as a material constant with a fixed index. By the index, game code sets its value for a device
// (GrDeviceSetMaterialConstant) or for a submodel.
//
// Only for the interactive thread.
#pragma once
#include "engine/gr/core/grshared.h"
#include "engine/gr/grhandle.h"

constexpr u32 GR_PROGRAM_PIXEL = 0;
constexpr u32 GR_PROGRAM_VERTEX = 1;

// constants[i]: name of the constant in register i. Equal programs share one object.
HGrMaterialProgram GrMaterialProgramCreate(u32 kind, u32 bytes, const void * code, u32 constantCount,
                                           const char * const * constants);

u32 GrMaterialConstantGetIndex(const char * name);
u32 GrMaterialConstantRegister(const char * name, u32 registerCount);
const char * GrMaterialConstantGetName(u32 index);  // "": no such constant

// --- Internal to the renderer ---------------------------------------------------------------------

class GrMaterialProgram : public GrIdObject, public GrInterned {
public:
    static constexpr u32 ACCESS_KEY = HandleKey("grmp");

    GrMaterialProgram(u32 kind, u32 bytes, const void * code, u32 constantCount,
                      const char * const * constants);
    ~GrMaterialProgram() override;

    u32 CalcContentHash() const;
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
