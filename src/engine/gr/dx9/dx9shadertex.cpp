/*
 * Turns each coordinate word into instructions that fill one texture coordinate or colour output.
 * VsTexCoords picks the output, and WriteCoords fetches the source vector, applies the operations
 * of the word and writes the result. Source vectors come from GetVectorReg, which computes a
 * vector once per space, often from its world space form, and keeps it in m_temp. Lights and fog
 * use the same registers, so an operation must write to a temporary register of its own stage and
 * not to the vector that it was given.
 */
#include "base/rtl/log.h"
#include "engine/gr/dx9/dx9shaderwriter.h"

const u32 MAX_COLOR_OUT = 2;

// Coordinates of a stage while the operations of its coordinate word are applied.
struct Dx9shadergen::Coords {
    u32 reg;
    bool hasZ;               // has three components, not two
    u32 ownTemp = REG_NONE;  // temporary register to free afterwards; REG_NONE: `reg` is shared
};

static EVsVector GetWordVector(u32 word) { return static_cast<EVsVector>(word & 0xF); }
static EVsSpace GetWordSpace(u32 word) { return static_cast<EVsSpace>(word >> 4 & 0xF); }

bool VsTexWordsAreValid(u32 count, const u32 * words) {
    u32 colorCount = 0;
    for (u32 i = 0; i < count; i++) {
        // This word has all bits set, so the checks below would reject it.
        if (words[i] == VS_TEX_NONE) continue;
        if (GetWordVector(words[i]) >= VS_VECTORS) return false;
        // Generate looks for exactly this word when it decides to keep the clip position. With a
        // flag or another space in the word, ComputeDepth would read a register that was not set.
        if (GetWordVector(words[i]) == VS_VECTOR_DEPTH && words[i] != VS_VECTOR_DEPTH) return false;
        if (words[i] & VS_TEX_TO_COLOR && ++colorCount > MAX_COLOR_OUT) return false;
    }
    return count <= SHADER_MAX_STAGES;
}

void Dx9shadergen::VsTexCoords(u32 count, const u32 * words) {
    // The two kinds of output are counted separately: a coordinate set, a colour word and another
    // set go to oT0, oD0 and oT1. An unused stage still takes a texture output, so the stages
    // after it keep their numbers.
    u32 texOut = Reg(SHADER_TEXCOORD_OUT, 0);
    u32 colorOut = Reg(SHADER_COLOR_OUT, 0);
    for (u32 i = 0; i < count; i++) {
        // VS_TEX_NONE contains the colour flag too, so it has to be excluded first.
        const bool toColor = words[i] != VS_TEX_NONE && words[i] & VS_TEX_TO_COLOR;
        WriteCoords(i, words[i], toColor ? colorOut++ : texOut++, toColor);
    }
}

void Dx9shadergen::WriteCoords(u32 stage, u32 texWord, u32 dest, bool toColor) {
    const EVsVector vector = GetWordVector(texWord);
    const EVsSpace space = GetWordSpace(texWord);
    // The vertex format can have fewer sets than the words ask for. Such an input is not declared,
    // so the program must not read it, and the stage gets zeros.
    const bool isSetMissing = vector < VS_VECTOR_EYE && vector >= DxFvfTexCount(m_format);
    if (texWord == VS_TEX_NONE || isSetMissing) {
        Emit(SHADER_MOV, Dest(dest, toColor ? MASK_XYZW : MASK_XY), Source(GetLiteralReg(0)));
        return;
    }
    Coords coords;
    coords.reg = GetVectorReg(vector, space);
    // These vectors are directions that need z even if the word does not ask for it.
    coords.hasZ = texWord & VS_TEX_XYZ || vector == VS_VECTOR_HALF_ANGLE || vector == VS_VECTOR_TO_LIGHT ||
                  (vector == VS_VECTOR_EYE && space == VS_SPACE_TANGENT);
    // The order is fixed: a reflection needs the whole vector, the mapping drops z, and the matrix
    // applies to the result of both.
    if (texWord & VS_TEX_REFLECT) EmitReflection(&coords, space);
    if (texWord & VS_TEX_UNIT_SQUARE) MapToUnitSquare(&coords);
    if (texWord & (VS_TEX_MATRIX_2D | VS_TEX_MATRIX_3D)) EmitTexTransform(&coords, stage, texWord);

    if (toColor) {
        const u32 halfReg = GetLiteralReg(0.5f);
        const u32 source = Source(coords.reg, texWord & VS_TEX_SWAP_XW ? SWZ_WYZX : SWZ_XYZW);
        // Colour outputs only carry 0..1, so -1 becomes 0, 0 becomes 0.5, and 1 stays 1.
        Emit(SHADER_MAD, Dest(dest), source, Source(halfReg), Source(halfReg));
    } else {
        const EVsMask mask = texWord & VS_TEX_PROJECTED ? MASK_XYZW : coords.hasZ ? MASK_XYZ : MASK_XY;
        Emit(SHADER_MOV, Dest(dest, mask), Source(coords.reg));
    }
    // A shared register stays allocated, since later stages or the fog may read it.
    if (coords.ownTemp != REG_NONE) FreeTemp(coords.ownTemp);
}

// Reflects v at the normal n: 2 (n . v) n - v
void Dx9shadergen::EmitReflection(Coords * coords, EVsSpace space) {
    const u32 normal = GetVectorReg(VS_VECTOR_NORMAL, space);
    const u32 temp = AllocTemp();
    // temp holds -(n . v), then twice that, and the last instruction negates it again. For v = (1,
    // 0, 1) and n = (0, 0, 1) it is -1, then -2, and the result is (0, 0, 2) - v = (-1, 0, 1).
    Emit(SHADER_DP3, Dest(temp), Negate(Source(coords->reg)), Source(normal));
    Emit(SHADER_ADD, Dest(temp), Source(temp), Source(temp));
    Emit(SHADER_MAD, Dest(temp, MASK_XYZ), Negate(Source(temp)), Source(normal), Negate(Source(coords->reg)));
    // An earlier ownTemp would be lost here without being freed, so the reflection has to be the
    // first operation.
    coords->reg = coords->ownTemp = temp;
}

void Dx9shadergen::MapToUnitSquare(Coords * coords) {
    // Working in place is possible, because each instruction below reads only the component that
    // it writes.
    const u32 result = coords->ownTemp == REG_NONE ? AllocTemp() : coords->ownTemp;
    const u32 halfReg = GetLiteralReg(0.5f);
    // (-1, 1) becomes (0, 0), and (1, -1) becomes (1, 1).
    Emit(SHADER_MAD, Dest(result, MASK_X), Source(coords->reg, SWZ_X), Source(halfReg), Source(halfReg));
    Emit(SHADER_MAD, Dest(result, MASK_Y), Negate(Source(coords->reg, SWZ_Y)), Source(halfReg),
         Source(halfReg));
    coords->reg = coords->ownTemp = result;
    coords->hasZ = false;
}

// Applies the stage's texture matrix to (x, y, 1, 1) or (x, y, z, 1).
void Dx9shadergen::EmitTexTransform(Coords * coords, u32 stage, u32 texWord) {
    const bool is2d = texWord & VS_TEX_MATRIX_2D;
    // The matrix goes by the stage, not by the number of the output. The two differ after a colour
    // word.
    const u32 matrix = GetConstReg(DX_CONST_TEX_TRANS + stage, MATRIX_ROWS);
    // result can be the register that holds the coordinates, and the row for y still needs the old
    // x. Hence the copy.
    const u32 input = AllocTemp();
    const u32 result = coords->ownTemp == REG_NONE ? AllocTemp() : coords->ownTemp;
    Emit(SHADER_MOV, Dest(input, is2d ? MASK_XY : MASK_XYZ), Source(coords->reg));
    // With z and w both 1, a 2D offset counts whether it is in the third or in the fourth column.
    Emit(SHADER_MOV, Dest(input, is2d ? MASK_ZW : MASK_W), Source(GetLiteralReg(1)));
    if (is2d) coords->hasZ = false;
    Emit(SHADER_DP4, Dest(result, MASK_X), Source(input), Source(matrix));
    Emit(SHADER_DP4, Dest(result, MASK_Y), Source(input), Source(matrix + 1));
    // The third row goes to z and w alike, so that a projected lookup divides by it.
    if (coords->hasZ || texWord & VS_TEX_PROJECTED)
        Emit(SHADER_DP4, Dest(result, MASK_ZW), Source(input), Source(matrix + 2));
    FreeTemp(input);
    coords->reg = coords->ownTemp = result;
}

//===== Vectors =====

// Returns the register of a vector. Computes it on first use; the register is kept until the end of the program.
u32 Dx9shadergen::GetVectorReg(EVsVector vector, EVsSpace space) {
    // Coordinate sets are plain vertex inputs, so their space is ignored.
    if (vector < VS_VECTOR_EYE) return VS_INPUT_TEX + u32{vector};
    if (vector >= VS_VECTORS) ASSERT_NO_CASE(coordIndex);
    if (space >= VS_SPACES) return ReportUnhandledVector(vector, space);
    u32 & reg = m_temp.vectors[vector][space];
    // COMPUTE must follow the order of EVsVector from VS_VECTOR_EYE on. Its methods call back here
    // for the vectors that they build on, so none may ask, even indirectly, for the pair that it
    // is computing.
    if (reg == REG_NONE) reg = (this->*COMPUTE[vector - VS_VECTOR_EYE])(space);
    return reg;
}

u32 Dx9shadergen::ReportUnhandledVector(EVsVector vector, EVsSpace space) {
    // This does not make generation fail: the program goes on with a zero vector. If a compute
    // method reports the pair, GetVectorReg keeps the zero register, so the message appears once
    // per program.
    LogMsg(LOG_ERROR, "Unhandled vector / space combination %u, %u.", vector, space);
    return GetLiteralReg(0);
}

u32 Dx9shadergen::ComputeEyeVector(EVsSpace space) {
    if (space == VS_SPACE_OBJECT) return ReportUnhandledVector(VS_VECTOR_EYE, space);
    const u32 result = AllocTemp();
    switch (space) {
    case VS_SPACE_TANGENT:  // only in this space, the vector points away from the eye
        EmitToObjectSpace(result, GetVectorReg(VS_VECTOR_EYE, VS_SPACE_WORLD));
        EmitToTangentSpace(result);
        Emit(SHADER_MOV, Dest(result, MASK_XYZ), Negate(Source(result)));
        break;
    case VS_SPACE_VIEW:
        // The eye is the origin of view space, so the negated position points to it.
        Emit(SHADER_MOV, Dest(result, MASK_XYZ),
             Negate(Source(GetVectorReg(VS_VECTOR_POSITION, VS_SPACE_VIEW))));
        break;
    case VS_SPACE_WORLD: {
        const u32 position = GetVectorReg(VS_VECTOR_POSITION, VS_SPACE_WORLD);
        Emit(SHADER_ADD, Dest(result, MASK_XYZ), Source(GetConstReg(DX_CONST_CAMERA_POSITION, VECTOR_ROWS)),
             Negate(Source(position)));
        break;
    }
    default: break;
    }
    EmitNormalize(result);
    return result;
}

u32 Dx9shadergen::ComputeHalfAngleVector(EVsSpace space) {
    if (space == VS_SPACE_OBJECT) return ReportUnhandledVector(VS_VECTOR_HALF_ANGLE, space);
    const u32 result = AllocTemp();
    if (space == VS_SPACE_WORLD) {
        const u32 eye = GetVectorReg(VS_VECTOR_EYE, VS_SPACE_WORLD);
        // Subtracting the light's direction adds the vector to the light. This is the first
        // directional light, whatever number of lights the key has.
        Emit(SHADER_ADD, Dest(result, MASK_XYZ), Source(eye),
             Negate(Source(GetConstReg(DX_CONST_LIGHT_DIR_DIR, VECTOR_ROWS))));
        EmitNormalize(result);
        return result;
    }
    const u32 world = GetVectorReg(VS_VECTOR_HALF_ANGLE, VS_SPACE_WORLD);
    if (space == VS_SPACE_VIEW) {
        // A rotation keeps the length, so the result is not normalized again.
        Emit(SHADER_M3X3, Dest(result, MASK_XYZ), Source(world),
             Source(GetConstReg(DX_CONST_VIEW, MATRIX_ROWS)));
    } else {
        EmitToObjectSpace(result, world);
        EmitToTangentSpace(result);
        EmitNormalize(result);
    }
    return result;
}

u32 Dx9shadergen::ComputeToLightVector(EVsSpace space) {
    if (space == VS_SPACE_VIEW) return ReportUnhandledVector(VS_VECTOR_TO_LIGHT, space);
    const u32 result = AllocTemp();
    if (space == VS_SPACE_WORLD) {
        // The copy in a temporary register is needed by EmitToObjectSpace. It multiplies the
        // vector by matrix rows, and one instruction cannot read two constant registers.
        Emit(SHADER_MOV, Dest(result, MASK_XYZ),
             Negate(Source(GetConstReg(DX_CONST_LIGHT_DIR_DIR, VECTOR_ROWS))));
        return result;
    }
    EmitToObjectSpace(result, GetVectorReg(VS_VECTOR_TO_LIGHT, VS_SPACE_WORLD));
    if (space == VS_SPACE_TANGENT) {
        EmitToTangentSpace(result);
        EmitNormalize(result);
    }
    return result;
}

u32 Dx9shadergen::ComputeNormal(EVsSpace space) {
    if (space == VS_SPACE_OBJECT) return RegOrZero(m_temp.normal);
    const u32 result = AllocTemp();
    switch (space) {
    case VS_SPACE_TANGENT:
        // In tangent space the normal is the z axis itself, so this works without a normal in the
        // vertex.
        Emit(SHADER_MOV, Dest(result, MASK_XY), Source(GetLiteralReg(0)));
        Emit(SHADER_MOV, Dest(result, MASK_ZW), Source(GetLiteralReg(1)));
        return result;
    case VS_SPACE_VIEW:
        // The bone matrices lead to world space, so a skinned normal takes that step first. Other
        // models get by with one combined matrix.
        if (m_skinned)
            Emit(SHADER_M3X3, Dest(result, MASK_XYZ), Source(GetVectorReg(VS_VECTOR_NORMAL, VS_SPACE_WORLD)),
                 Source(GetConstReg(DX_CONST_VIEW, MATRIX_ROWS)));
        else
            Emit(SHADER_M3X3, Dest(result, MASK_XYZ), Source(RegOrZero(m_temp.normal)),
                 Source(GetConstReg(DX_CONST_WORLD_VIEW, MATRIX_ROWS)));
        break;
    case VS_SPACE_WORLD:
        Emit(SHADER_M3X3, Dest(result, MASK_XYZ), Source(RegOrZero(m_temp.normal)),
             Source(GetWorldMatrixReg()));
        break;
    default: break;
    }
    EmitNormalize(result);
    return result;
}

u32 Dx9shadergen::ComputePosition(EVsSpace space) {
    if (space == VS_SPACE_OBJECT || space == VS_SPACE_TANGENT) return VS_INPUT_POSITION;
    const u32 result = AllocTemp();
    if (space == VS_SPACE_WORLD)
        Emit(SHADER_M4X3, Dest(result, MASK_XYZ), Source(VS_INPUT_POSITION), Source(GetWorldMatrixReg()));
    else if (m_skinned)
        Emit(SHADER_M4X3, Dest(result, MASK_XYZ), Source(GetVectorReg(VS_VECTOR_POSITION, VS_SPACE_WORLD)),
             Source(GetConstReg(DX_CONST_VIEW, MATRIX_ROWS)));
    else
        Emit(SHADER_M4X3, Dest(result, MASK_XYZ), Source(VS_INPUT_POSITION),
             Source(GetConstReg(DX_CONST_WORLD_VIEW, MATRIX_ROWS)));
    // M4X3 leaves w unset. Later M4X4 and DP4 instructions need 1 there, or they would lose the
    // translation.
    Emit(SHADER_MOV, Dest(result, MASK_W), Source(GetLiteralReg(1)));
    return result;
}

u32 Dx9shadergen::ComputeDepth(EVsSpace space) {
    const u32 result = AllocTemp();
    // 1 / w comes first because the product below uses it: z = 8 and w = 10 give (0.8, 0.1).
    Emit(SHADER_RCP, Dest(result, MASK_Y), Source(m_temp.clip, SWZ_W));
    Emit(SHADER_MUL, Dest(result, MASK_X), Source(m_temp.clip, SWZ_Z), Source(result, SWZ_Y));
    return result;
}

u32 (Dx9shadergen::* const Dx9shadergen::COMPUTE[])(EVsSpace space) = {
    &Dx9shadergen::ComputeEyeVector,     &Dx9shadergen::ComputeHalfAngleVector,
    &Dx9shadergen::ComputeToLightVector, &Dx9shadergen::ComputeNormal,
    &Dx9shadergen::ComputePosition,      &Dx9shadergen::ComputeDepth,
};

// Returns the first of three registers with the matrix from object to world space.
u32 Dx9shadergen::GetWorldMatrixReg() {
    // The address register is added when the program runs: for bone 2 it holds 6, so the rows are
    // in registers 59 to 61. The constant covers the matrices of all m_boneLimit groups, as the
    // bone is not known here. Callers can add 1 or 2 to the result for the other rows.
    if (m_skinned) return GetConstReg(DX_CONST_BONES, m_boneLimit * MATRIX_ROWS) | SHADER_RELATIVE;
    return GetConstReg(DX_CONST_WORLD, MATRIX_ROWS);
}

// Transforms a vector from world to object space, by the transpose of the model's rotation.
void Dx9shadergen::EmitToObjectSpace(u32 dest, u32 worldVector) {
    const u32 rows = GetWorldMatrixReg();
    const u32 temp = AllocTemp();
    // Scaling the rows by x, y and z and adding them up equals a product with the transposed
    // matrix. The sum is built in temp, and dest is written last.
    Emit(SHADER_MUL, Dest(temp, MASK_XYZ), Source(worldVector, SWZ_X), Source(rows));
    Emit(SHADER_MAD, Dest(temp, MASK_XYZ), Source(worldVector, SWZ_Y), Source(rows + 1), Source(temp));
    Emit(SHADER_MAD, Dest(dest, MASK_XYZ), Source(worldVector, SWZ_Z), Source(rows + 2), Source(temp));
    FreeTemp(temp);
}

// Transforms a vector from object to tangent space, in place.
void Dx9shadergen::EmitToTangentSpace(u32 vector) {
    const u32 copy = AllocTemp();
    // Without the copy, the second product would read an x that the first one has already
    // replaced.
    Emit(SHADER_MOV, Dest(copy, MASK_XYZ), Source(vector));
    Emit(SHADER_DP3, Dest(vector, MASK_X), Source(RegOrZero(m_temp.tangent)), Source(copy));
    Emit(SHADER_DP3, Dest(vector, MASK_Y), Source(RegOrZero(m_temp.bitangent)), Source(copy));
    Emit(SHADER_DP3, Dest(vector, MASK_Z), Source(RegOrZero(m_temp.normal)), Source(copy));
    FreeTemp(copy);
}

// Also writes 1 / length to w.
void Dx9shadergen::EmitNormalize(u32 reg) {
    // For (3, 0, 4), w is first 25, then 0.2, and the vector becomes (0.6, 0, 0.8). AddOmniLight
    // depends on the w that is left.
    Emit(SHADER_DP3, Dest(reg, MASK_W), Source(reg), Source(reg));
    Emit(SHADER_RSQ, Dest(reg, MASK_W), Source(reg, SWZ_W));
    Emit(SHADER_MUL, Dest(reg, MASK_XYZ), Source(reg), Source(reg, SWZ_W));
}

u32 Dx9shadergen::GetFacingReg() {
    // The cosine between normal and eye vector is the same for all lights, so it is computed for
    // the first one and kept.
    if (m_temp.facing == REG_NONE) {
        const u32 eye = GetVectorReg(VS_VECTOR_EYE, VS_SPACE_WORLD);
        const u32 normal = GetVectorReg(VS_VECTOR_NORMAL, VS_SPACE_WORLD);
        m_temp.facing = AllocTemp();
        Emit(SHADER_DP3, Dest(m_temp.facing, MASK_X), Source(eye), Source(normal));
    }
    return m_temp.facing;
}

// Returns a register with the depth in view space in z. Needs only one matrix row, unless the view position has
// already been computed.
u32 Dx9shadergen::GetViewDepthReg() {
    const u32 viewPosition = m_temp.vectors[VS_VECTOR_POSITION][VS_SPACE_VIEW];
    if (viewPosition != REG_NONE) return viewPosition;
    if (m_temp.depth == REG_NONE) {
        const u32 worldPosition = m_temp.vectors[VS_VECTOR_POSITION][VS_SPACE_WORLD];
        const u32 result = m_temp.depth = AllocTemp();
        // The world position is preferred because a skinned program has it from WritePosition. The
        // other branch starts from the unskinned input and would ignore the bones. In both, + 2
        // selects the matrix row that yields z.
        if (worldPosition != REG_NONE)
            Emit(SHADER_DP4, Dest(result, MASK_Z), Source(worldPosition),
                 Source(GetConstReg(DX_CONST_VIEW, MATRIX_ROWS) + 2));
        else
            Emit(SHADER_DP4, Dest(result, MASK_Z), Source(VS_INPUT_POSITION),
                 Source(GetConstReg(DX_CONST_WORLD_VIEW, MATRIX_ROWS) + 2));
    }
    return m_temp.depth;
}
