#include "base/rtl/log.h"
#include "engine/gr/dx9/dx9shaderwriter.h"

const u32 MAX_COLOR_OUT = 2;

// Coordinates of a stage while the operations of its coordinate word are applied.
struct Dx9shadergen::Coords {
    u32 reg;
    bool hasZ;               // has three components, not two
    u32 ownTemp = REG_NONE;  // temporary register to free afterwards; REG_NONE: `reg` is shared
};

static EVsVector WordVector(u32 word) { return static_cast<EVsVector>(word & 0xF); }
static EVsSpace WordSpace(u32 word) { return static_cast<EVsSpace>(word >> 4 & 0xF); }

bool VsTexWordsAreValid(u32 count, const u32 * words) {
    u32 colors = 0;
    for (u32 i = 0; i < count; i++) {
        if (words[i] == VS_TEX_NONE) continue;
        if (WordVector(words[i]) >= VS_VECTORS) return false;
        if (WordVector(words[i]) == VS_VECTOR_DEPTH && words[i] != VS_VECTOR_DEPTH) return false;
        if (words[i] & VS_TEX_TO_COLOR && ++colors > MAX_COLOR_OUT) return false;
    }
    return count <= SHADER_MAX_STAGES;
}

void Dx9shadergen::VsTexCoords(u32 count, const u32 * words) {
    u32 texOut = Reg(SHADER_TEXCOORD_OUT, 0);
    u32 colorOut = Reg(SHADER_COLOR_OUT, 0);
    for (u32 i = 0; i < count; i++) {
        const bool toColor = words[i] != VS_TEX_NONE && words[i] & VS_TEX_TO_COLOR;
        WriteCoords(i, words[i], toColor ? colorOut++ : texOut++, toColor);
    }
}

void Dx9shadergen::WriteCoords(u32 index, u32 word, u32 to, bool toColor) {
    const EVsVector vector = WordVector(word);
    const EVsSpace space = WordSpace(word);
    const bool missingSet = vector < VS_VECTOR_EYE && vector >= DxFvfTexCount(m_format);
    if (word == VS_TEX_NONE || missingSet) {
        Emit(SHADER_MOV, To(to, toColor ? MASK_XYZW : MASK_XY), From(Literal(0)));
        return;
    }
    Coords coords;
    coords.reg = Vector(vector, space);
    coords.hasZ = word & VS_TEX_XYZ || vector == VS_VECTOR_HALF_ANGLE || vector == VS_VECTOR_TO_LIGHT ||
                  (vector == VS_VECTOR_EYE && space == VS_SPACE_TANGENT);
    if (word & VS_TEX_REFLECT) Reflect(&coords, space);
    if (word & VS_TEX_UNIT_SQUARE) MapToUnitSquare(&coords);
    if (word & (VS_TEX_MATRIX_2D | VS_TEX_MATRIX_3D)) Transform(&coords, index, word);

    if (toColor) {
        const u32 half = Literal(0.5f);
        const u32 source = From(coords.reg, word & VS_TEX_SWAP_XW ? SWZ_WYZX : SWZ_XYZW);
        Emit(SHADER_MAD, To(to), source, From(half), From(half));
    } else {
        const EVsMask mask = word & VS_TEX_PROJECTED ? MASK_XYZW : coords.hasZ ? MASK_XYZ : MASK_XY;
        Emit(SHADER_MOV, To(to, mask), From(coords.reg));
    }
    if (coords.ownTemp != REG_NONE) FreeTemp(coords.ownTemp);
}

// Reflects v at the normal n: 2 (n . v) n - v
void Dx9shadergen::Reflect(Coords * coords, EVsSpace space) {
    const u32 normal = Vector(VS_VECTOR_NORMAL, space);
    const u32 t = AllocTemp();
    Emit(SHADER_DP3, To(t), Negate(From(coords->reg)), From(normal));
    Emit(SHADER_ADD, To(t), From(t), From(t));
    Emit(SHADER_MAD, To(t, MASK_XYZ), Negate(From(t)), From(normal), Negate(From(coords->reg)));
    coords->reg = coords->ownTemp = t;
}

void Dx9shadergen::MapToUnitSquare(Coords * coords) {
    const u32 t = coords->ownTemp == REG_NONE ? AllocTemp() : coords->ownTemp;
    const u32 half = Literal(0.5f);
    Emit(SHADER_MAD, To(t, MASK_X), From(coords->reg, SWZ_X), From(half), From(half));
    Emit(SHADER_MAD, To(t, MASK_Y), Negate(From(coords->reg, SWZ_Y)), From(half), From(half));
    coords->reg = coords->ownTemp = t;
    coords->hasZ = false;
}

// Applies the stage's texture matrix to (x, y, 1, 1) or (x, y, z, 1).
void Dx9shadergen::Transform(Coords * coords, u32 index, u32 word) {
    const bool is2d = word & VS_TEX_MATRIX_2D;
    const u32 matrix = ConstReg(DX_CONST_TEX_TRANS + index, 3);
    const u32 source = AllocTemp();
    const u32 t = coords->ownTemp == REG_NONE ? AllocTemp() : coords->ownTemp;
    Emit(SHADER_MOV, To(source, is2d ? MASK_XY : MASK_XYZ), From(coords->reg));
    Emit(SHADER_MOV, To(source, is2d ? MASK_ZW : MASK_W), From(Literal(1)));
    if (is2d) coords->hasZ = false;
    Emit(SHADER_DP4, To(t, MASK_X), From(source), From(matrix));
    Emit(SHADER_DP4, To(t, MASK_Y), From(source), From(matrix + 1));
    if (coords->hasZ || word & VS_TEX_PROJECTED)
        Emit(SHADER_DP4, To(t, MASK_ZW), From(source), From(matrix + 2));
    FreeTemp(source);
    coords->reg = coords->ownTemp = t;
}

//===== Vectors =====

// Returns the register of a vector. Computes it on first use; the register is kept until the end of the program.
u32 Dx9shadergen::Vector(EVsVector vector, EVsSpace space) {
    if (vector < VS_VECTOR_EYE) return VS_INPUT_TEX + u32{vector};
    if (vector >= VS_VECTORS) ASSERT_NO_CASE(coordIndex);
    if (space >= VS_SPACES) return ReportUnhandledVector(vector, space);
    u32 & reg = m_temp.vectors[vector][space];
    if (reg == REG_NONE) reg = (this->*COMPUTE[vector - VS_VECTOR_EYE])(space);
    return reg;
}

u32 Dx9shadergen::ReportUnhandledVector(EVsVector vector, EVsSpace space) {
    LogMsg(LOG_ERROR, "Unhandled vector / space combination %u, %u.", vector, space);
    return Literal(0);
}

u32 Dx9shadergen::EyeVector(EVsSpace space) {
    if (space == VS_SPACE_OBJECT) return ReportUnhandledVector(VS_VECTOR_EYE, space);
    const u32 t = AllocTemp();
    switch (space) {
    case VS_SPACE_TANGENT:  // only in this space, the vector points away from the eye
        ToObject(t, Vector(VS_VECTOR_EYE, VS_SPACE_WORLD));
        ToTangent(t);
        Emit(SHADER_MOV, To(t, MASK_XYZ), Negate(From(t)));
        break;
    case VS_SPACE_VIEW:
        Emit(SHADER_MOV, To(t, MASK_XYZ), Negate(From(Vector(VS_VECTOR_POSITION, VS_SPACE_VIEW))));
        break;
    case VS_SPACE_WORLD: {
        const u32 position = Vector(VS_VECTOR_POSITION, VS_SPACE_WORLD);
        Emit(SHADER_ADD, To(t, MASK_XYZ), From(ConstReg(DX_CONST_CAMERA_POSITION, 1)),
             Negate(From(position)));
        break;
    }
    default: break;
    }
    Normalize(t);
    return t;
}

u32 Dx9shadergen::HalfAngleVector(EVsSpace space) {
    if (space == VS_SPACE_OBJECT) return ReportUnhandledVector(VS_VECTOR_HALF_ANGLE, space);
    const u32 t = AllocTemp();
    if (space == VS_SPACE_WORLD) {
        const u32 eye = Vector(VS_VECTOR_EYE, VS_SPACE_WORLD);
        Emit(SHADER_ADD, To(t, MASK_XYZ), From(eye), Negate(From(ConstReg(DX_CONST_LIGHT_DIR_DIR, 1))));
        Normalize(t);
        return t;
    }
    const u32 world = Vector(VS_VECTOR_HALF_ANGLE, VS_SPACE_WORLD);
    if (space == VS_SPACE_VIEW) {
        Emit(SHADER_M3X3, To(t, MASK_XYZ), From(world), From(ConstReg(DX_CONST_VIEW, 3)));
    } else {
        ToObject(t, world);
        ToTangent(t);
        Normalize(t);
    }
    return t;
}

u32 Dx9shadergen::ToLightVector(EVsSpace space) {
    if (space == VS_SPACE_VIEW) return ReportUnhandledVector(VS_VECTOR_TO_LIGHT, space);
    const u32 t = AllocTemp();
    if (space == VS_SPACE_WORLD) {
        Emit(SHADER_MOV, To(t, MASK_XYZ), Negate(From(ConstReg(DX_CONST_LIGHT_DIR_DIR, 1))));
        return t;
    }
    ToObject(t, Vector(VS_VECTOR_TO_LIGHT, VS_SPACE_WORLD));
    if (space == VS_SPACE_TANGENT) {
        ToTangent(t);
        Normalize(t);
    }
    return t;
}

u32 Dx9shadergen::NormalVector(EVsSpace space) {
    if (space == VS_SPACE_OBJECT) return RegOrZero(m_temp.normal);
    const u32 t = AllocTemp();
    switch (space) {
    case VS_SPACE_TANGENT:
        Emit(SHADER_MOV, To(t, MASK_XY), From(Literal(0)));
        Emit(SHADER_MOV, To(t, MASK_ZW), From(Literal(1)));
        return t;
    case VS_SPACE_VIEW:
        if (m_skinned)
            Emit(SHADER_M3X3, To(t, MASK_XYZ), From(Vector(VS_VECTOR_NORMAL, VS_SPACE_WORLD)),
                 From(ConstReg(DX_CONST_VIEW, 3)));
        else
            Emit(SHADER_M3X3, To(t, MASK_XYZ), From(RegOrZero(m_temp.normal)),
                 From(ConstReg(DX_CONST_WORLD_VIEW, 3)));
        break;
    case VS_SPACE_WORLD:
        Emit(SHADER_M3X3, To(t, MASK_XYZ), From(RegOrZero(m_temp.normal)), From(GetWorldMatrixReg()));
        break;
    default: break;
    }
    Normalize(t);
    return t;
}

u32 Dx9shadergen::PositionVector(EVsSpace space) {
    if (space == VS_SPACE_OBJECT || space == VS_SPACE_TANGENT) return VS_INPUT_POSITION;
    const u32 t = AllocTemp();
    if (space == VS_SPACE_WORLD)
        Emit(SHADER_M4X3, To(t, MASK_XYZ), From(VS_INPUT_POSITION), From(GetWorldMatrixReg()));
    else if (m_skinned)
        Emit(SHADER_M4X3, To(t, MASK_XYZ), From(Vector(VS_VECTOR_POSITION, VS_SPACE_WORLD)),
             From(ConstReg(DX_CONST_VIEW, 3)));
    else
        Emit(SHADER_M4X3, To(t, MASK_XYZ), From(VS_INPUT_POSITION), From(ConstReg(DX_CONST_WORLD_VIEW, 3)));
    Emit(SHADER_MOV, To(t, MASK_W), From(Literal(1)));
    return t;
}

u32 Dx9shadergen::DepthVector(EVsSpace space) {
    const u32 t = AllocTemp();
    Emit(SHADER_RCP, To(t, MASK_Y), From(m_temp.clip, SWZ_W));
    Emit(SHADER_MUL, To(t, MASK_X), From(m_temp.clip, SWZ_Z), From(t, SWZ_Y));
    return t;
}

u32 (Dx9shadergen::* const Dx9shadergen::COMPUTE[])(EVsSpace space) = {
    &Dx9shadergen::EyeVector,    &Dx9shadergen::HalfAngleVector, &Dx9shadergen::ToLightVector,
    &Dx9shadergen::NormalVector, &Dx9shadergen::PositionVector,  &Dx9shadergen::DepthVector,
};

// Returns the first of three registers with the matrix from object to world space.
u32 Dx9shadergen::GetWorldMatrixReg() {
    if (m_skinned) return ConstReg(DX_CONST_BONES, m_boneLimit * 3) | SHADER_RELATIVE;
    return ConstReg(DX_CONST_WORLD, 3);
}

// From world to object space, by the transpose of the model's rotation.
void Dx9shadergen::ToObject(u32 to, u32 worldVector) {
    const u32 rows = GetWorldMatrixReg();
    const u32 t = AllocTemp();
    Emit(SHADER_MUL, To(t, MASK_XYZ), From(worldVector, SWZ_X), From(rows));
    Emit(SHADER_MAD, To(t, MASK_XYZ), From(worldVector, SWZ_Y), From(rows + 1), From(t));
    Emit(SHADER_MAD, To(to, MASK_XYZ), From(worldVector, SWZ_Z), From(rows + 2), From(t));
    FreeTemp(t);
}

// From object to tangent space, in place.
void Dx9shadergen::ToTangent(u32 vector) {
    const u32 t = AllocTemp();
    Emit(SHADER_MOV, To(t, MASK_XYZ), From(vector));
    Emit(SHADER_DP3, To(vector, MASK_X), From(RegOrZero(m_temp.tangent)), From(t));
    Emit(SHADER_DP3, To(vector, MASK_Y), From(RegOrZero(m_temp.bitangent)), From(t));
    Emit(SHADER_DP3, To(vector, MASK_Z), From(RegOrZero(m_temp.normal)), From(t));
    FreeTemp(t);
}

// Also writes 1 / length to w.
void Dx9shadergen::Normalize(u32 reg) {
    Emit(SHADER_DP3, To(reg, MASK_W), From(reg), From(reg));
    Emit(SHADER_RSQ, To(reg, MASK_W), From(reg, SWZ_W));
    Emit(SHADER_MUL, To(reg, MASK_XYZ), From(reg), From(reg, SWZ_W));
}

u32 Dx9shadergen::Facing() {
    if (m_temp.facing == REG_NONE) {
        const u32 eye = Vector(VS_VECTOR_EYE, VS_SPACE_WORLD);
        const u32 normal = Vector(VS_VECTOR_NORMAL, VS_SPACE_WORLD);
        m_temp.facing = AllocTemp();
        Emit(SHADER_DP3, To(m_temp.facing, MASK_X), From(eye), From(normal));
    }
    return m_temp.facing;
}

// Returns a register with the depth in view space in z. Needs only one matrix row, unless the view position has
// already been computed.
u32 Dx9shadergen::ViewDepth() {
    const u32 viewPosition = m_temp.vectors[VS_VECTOR_POSITION][VS_SPACE_VIEW];
    if (viewPosition != REG_NONE) return viewPosition;
    if (m_temp.depth == REG_NONE) {
        const u32 world = m_temp.vectors[VS_VECTOR_POSITION][VS_SPACE_WORLD];
        const u32 t = m_temp.depth = AllocTemp();
        if (world != REG_NONE)
            Emit(SHADER_DP4, To(t, MASK_Z), From(world), From(ConstReg(DX_CONST_VIEW, 3) + 2));
        else
            Emit(SHADER_DP4, To(t, MASK_Z), From(VS_INPUT_POSITION),
                 From(ConstReg(DX_CONST_WORLD_VIEW, 3) + 2));
    }
    return m_temp.depth;
}
