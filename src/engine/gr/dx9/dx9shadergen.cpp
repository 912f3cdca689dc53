/*
 * Writes a vertex program as a list of tokens, from the version token through declarations,
 * position, colours, coordinates and fog to the end token. The steps share caches of constant
 * registers, temporary registers and computed vectors, so later steps reuse what earlier ones have
 * loaded. Scene constants get registers in the order of first use, while literals only get
 * placeholder numbers. AssignLiteralRegisters replaces these at the end, when the number of scene
 * constants is known. Running out of registers only sets m_failed and the steps carry on, so the
 * tokens are usable only if Generate returns true.
 */
#include "engine/gr/dx9/dx9shaderwriter.h"
#include <bit>

// The group index is read from a colour, as index / 255. Its matrix begins at register 3 * index. A factor of 3 * 255
// could give slightly less than that, which the address register would round down.
const f32 BONE_INDEX_SCALE = 3 * 256;

constexpr u32 ColorOut(u32 index) { return Reg(SHADER_COLOR_OUT, index); }

Dx9shadergen::Dx9shadergen(TArray<u32> * tokens, TArray<DxConstantRegister> * constants, u32 keyWord,
                           u32 format, u32 boneLimit)
    : m_tokens(tokens), m_constants(constants), m_keyWord(keyWord), m_format(format), m_boneLimit(boneLimit),
      m_skinned(DxFvfIsSkinned(format)) {
    MemSet(m_constRegs, 0xFF, sizeof(m_constRegs));  // fills both with REG_NONE
    MemSet(&m_temp, 0xFF, sizeof(m_temp));
}

bool VsGenerate(TArray<u32> * tokens, TArray<DxConstantRegister> * constants, u32 keyWord, u32 format,
                u32 coordCount, const u32 * coordWords, u32 boneLimit) {
    return Dx9shadergen(tokens, constants, keyWord, format, boneLimit).Generate(coordCount, coordWords);
}

// The order of the steps matters. Declarations must precede arithmetic in vs_1_1. The bone address
// comes next, because a skinned world matrix is read relative to it, and the tangent frame must be
// loaded before colours or coordinates ask for a normal.
bool Dx9shadergen::Generate(u32 coordCount, const u32 * coordWords) {
    // ComputeDepth reads the clip position back. Output registers cannot be read, so in this case
    // the position also has to stay in a temporary register.
    const bool keepsClipPosition =
        std::find(coordWords, coordWords + coordCount, VS_VECTOR_DEPTH) != coordWords + coordCount;
    m_tokens->Clear();
    m_constants->Clear();
    m_tokens->Add(SHADER_VS_1_1);
    DeclareInputs();
    if (m_skinned) LoadBoneAddress();
    LoadTangentFrame();
    WritePosition(keepsClipPosition);
    WriteColors();
    VsTexCoords(coordCount, coordWords);
    WriteFog();
    m_tokens->Add(SHADER_END);
    AssignLiteralRegisters();
    return !m_failed;
}

//===== Registers and instructions =====

u32 Dx9shadergen::GetConstReg(u32 constant, u32 rowCount) {
    // A constant gets its registers on the first request, so unused ones take none. Later requests
    // return the same first register and ignore rowCount, so callers must agree on the count for a
    // constant.
    u32 & reg = m_constRegs[constant];
    if (reg != REG_NONE) return reg;
    // Bones have a fixed start and do not advance m_constRegIndex, so it does not matter when they
    // are first requested.
    u32 first = SHADER_MAX_VS_CONST;  // for the bones
    if (constant != DX_CONST_BONES) {
        first = m_constRegIndex;
        m_constRegIndex += rowCount;
        if (m_constRegIndex > SHADER_MAX_VS_CONST) m_failed = true;
    }
    // Reached once per constant. Three rows from register 4 are stored as 0x30004.
    m_constants->Add({constant, rowCount << 16 | first});
    return reg = Reg(SHADER_CONST, first);
}

// Equal values share a placeholder: the first literal gets LITERAL_FIRST, the next different one
// LITERAL_FIRST + 1. EmitSource recognizes literals by these high numbers.
u32 Dx9shadergen::GetLiteralReg(f32 value) {
    u32 index = 0;
    while (index < m_literals.Count() && m_literals[index] != value) index++;
    if (index == m_literals.Count()) m_literals.Add(value);
    return Reg(SHADER_CONST, LITERAL_FIRST + index);
}

u32 Dx9shadergen::AllocTemp() {
    // A set bit marks a register in use. The number of ones from bit 0 up is the lowest free
    // register: 0b1011 gives 2.
    const u32 index = std::countr_one(m_tempRegisters);
    if (index == 32) {
        // Returning register 0 lets the callers go on without a check of their own.
        m_failed = true;
        return Reg(SHADER_TEMP, 0);
    }
    m_tempRegisters |= 1u << index;
    return Reg(SHADER_TEMP, index);
}

// AllocTemp may hand out the register again at once, so registers that are cached in m_temp must
// not be freed.
void Dx9shadergen::FreeTemp(u32 reg) { m_tempRegisters &= ~(1u << (reg & 31)); }

// Arguments are evaluated before the call. If a Get method in the argument list writes
// instructions itself, they end up in front of this one and not in the middle of it.
void Dx9shadergen::Emit(ShaderOp op, u32 dest, u32 a) {
    m_tokens->Add(op);
    m_tokens->Add(dest);
    EmitSource(a);
}

void Dx9shadergen::Emit(ShaderOp op, u32 dest, u32 a, u32 b) {
    Emit(op, dest, a);
    EmitSource(b);
}

void Dx9shadergen::Emit(ShaderOp op, u32 dest, u32 a, u32 b, u32 c) {
    Emit(op, dest, a, b);
    EmitSource(c);
}

void Dx9shadergen::EmitSource(u32 token) {
    const u32 registerNumber = token & REGISTER_NUMBER_MASK;
    // The count before Add is the index of the token itself, which is patched later.
    if ((token & ~SHADER_OPERAND_BIT) >> 28 == SHADER_CONST && registerNumber >= LITERAL_FIRST)
        m_literalTokenIndices.Add(m_tokens->Count());
    m_tokens->Add(token);
}

// Packs the literals into the registers after the scene constants, four per register. Updates the tokens that refer
// to them, and inserts their definitions at the start of the program.
void Dx9shadergen::AssignLiteralRegisters() {
    // Rounds up: 6 literals take 2 registers, and literal 5 becomes y of the second one.
    const u32 registerCount = (m_literals.Count() + 3) / 4;
    // Only a skinned program has bones behind the scene constants that the literals could run
    // into.
    if (m_skinned && m_constRegIndex + registerCount > SHADER_MAX_VS_CONST) m_failed = true;
    m_literals.SetCountZero(registerCount * 4);

    static const EVsSwizzle COMPONENT_SWIZZLES[] = {SWZ_X, SWZ_Y, SWZ_Z, SWZ_W};
    // Must precede the insertion below, since the indices refer to the program without
    // definitions. Each token is built anew, which drops its swizzle and any negation, so 0 is the
    // only literal that may be passed to Negate.
    for (const u32 tokenIndex : m_literalTokenIndices) {
        const u32 literal = ((*m_tokens)[tokenIndex] & REGISTER_NUMBER_MASK) - LITERAL_FIRST;
        (*m_tokens)[tokenIndex] =
            Source(Reg(SHADER_CONST, m_constRegIndex + literal / 4), COMPONENT_SWIZZLES[literal % 4]);
    }

    const u32 WORDS_PER_DEF = 6;  // DEF, register, four numbers
    // All words after the version token, with the end token. They move back to make room for the
    // definitions.
    const u32 programWords = m_tokens->Count() - 1;
    m_tokens->AddUninit(registerCount * WORDS_PER_DEF);
    u32 * definition = m_tokens->Data() + 1;
    MemMove(definition + registerCount * WORDS_PER_DEF, definition, programWords * sizeof(u32));
    for (u32 i = 0; i < registerCount; i++, definition += WORDS_PER_DEF) {
        definition[0] = SHADER_DEF;
        definition[1] = Dest(Reg(SHADER_CONST, m_constRegIndex + i));
        MemCopy(definition + 2, m_literals.Data() + i * 4, 4 * sizeof(f32));
    }
}

//===== Inputs =====

void Dx9shadergen::DeclareInput(u32 input, u32 usage, u32 usageIndex) {
    m_tokens->Add(SHADER_DCL);
    // The usage index tells inputs of the same usage apart, here the coordinate sets.
    m_tokens->Add(SHADER_OPERAND_BIT | usage | usageIndex << 16);
    m_tokens->Add(Dest(input));
}

void Dx9shadergen::DeclareInputs() {
    static const struct {
        u32 formatBits;
        u32 input;
        u32 usage;
    } INPUTS[] = {
        {D3DFVF_NORMAL | D3DFVF_TANGENT_FRAME, VS_INPUT_NORMAL, D3DDECLUSAGE_NORMAL},
        {D3DFVF_TANGENT | D3DFVF_TANGENT_FRAME, VS_INPUT_TANGENT, D3DDECLUSAGE_TANGENT},
        {D3DFVF_BITANGENT | D3DFVF_TANGENT_FRAME, VS_INPUT_BITANGENT, D3DDECLUSAGE_BINORMAL},
        {D3DFVF_DIFFUSE, VS_INPUT_DIFFUSE, D3DDECLUSAGE_COLOR},
    };
    DeclareInput(VS_INPUT_POSITION, D3DDECLUSAGE_POSITION);
    if (m_skinned) DeclareInput(VS_INPUT_GROUP, D3DDECLUSAGE_BLENDINDICES);
    // A packed tangent frame is one format bit but fills three inputs, so three rows contain that
    // bit.
    for (const auto & row : INPUTS)
        if (m_format & row.formatBits) DeclareInput(row.input, row.usage);
    for (u32 i = 0; i < DxFvfTexCount(m_format); i++)
        DeclareInput(VS_INPUT_TEX + i, D3DDECLUSAGE_TEXCOORD, i);
}

void Dx9shadergen::LoadBoneAddress() {
    const u32 temp = AllocTemp();
    // Index 10 arrives as 10 / 255 and becomes about 30.12, which is rounded down to 30, the first
    // row of its matrix. The excess grows with the index and stays below 1 up to index 84.
    Emit(SHADER_MUL, Dest(temp, MASK_X), Source(VS_INPUT_GROUP, SWZ_Z),
         Source(GetLiteralReg(BONE_INDEX_SCALE)));
    Emit(SHADER_MOV, Dest(REG_ADDRESS, MASK_X), Source(temp, SWZ_X));
    FreeTemp(temp);
}

// Vectors that the vertex lacks stay REG_NONE, and users replace them by zero through RegOrZero.
void Dx9shadergen::LoadTangentFrame() {
    m_temp.tangent = LoadTangentFrameVector(D3DFVF_TANGENT, VS_INPUT_TANGENT);
    m_temp.bitangent = LoadTangentFrameVector(D3DFVF_BITANGENT, VS_INPUT_BITANGENT);
    m_temp.normal = LoadTangentFrameVector(D3DFVF_NORMAL, VS_INPUT_NORMAL);
}

// Returns the register of a vector. Unpacks it first if the vertex has a packed tangent frame.
u32 Dx9shadergen::LoadTangentFrameVector(u32 formatBit, u32 input) {
    if (!(m_format & D3DFVF_TANGENT_FRAME)) return m_format & formatBit ? input : REG_NONE;
    const u32 result = AllocTemp();
    // Maps 0..1 to -1..1, so 0.75 becomes 0.5. An instruction in vs_1_1 can read only one constant
    // register, so 2 and -1 must be packed into the same one. They are, because at most one
    // literal, the bone scale, is requested before them.
    Emit(SHADER_MAD, Dest(result, MASK_XYZ), Source(input), Source(GetLiteralReg(2)),
         Source(GetLiteralReg(-1)));
    return result;
}

//===== Position =====

void Dx9shadergen::WritePosition(bool keepsClipPosition) {
    // This temporary register is not freed, since the coordinates are written later.
    const u32 dest = keepsClipPosition ? m_temp.clip = AllocTemp() : REG_POSITION_OUT;
    if (m_skinned) {
        // The result stays in the vector cache, where lights, eye vector and fog find it.
        const u32 worldPosition = GetVectorReg(VS_VECTOR_POSITION, VS_SPACE_WORLD);
        Emit(SHADER_M4X4, Dest(dest), Source(worldPosition),
             Source(GetConstReg(DX_CONST_VIEW_PROJ, PROJECTION_ROWS)));
    } else {
        Emit(SHADER_M4X4, Dest(dest), Source(VS_INPUT_POSITION),
             Source(GetConstReg(DX_CONST_WORLD_VIEW_PROJ, PROJECTION_ROWS)));
    }
    if (keepsClipPosition) Emit(SHADER_MOV, Dest(REG_POSITION_OUT), Source(dest));
}

//===== Colours =====

void Dx9shadergen::WriteColors() {
    const u32 features = VsKeyFeatures(m_keyWord);
    // A vertex colour takes the place of lighting. Without a normal no light can be computed, so
    // the loop below writes 1 instead.
    if (!(m_format & D3DFVF_DIFFUSE) && HasNormal()) return WriteLitColors(features);
    for (u32 i = 0; i < 2; i++) {
        // VS_FEATURE_COLOR << 1 is VS_FEATURE_DUAL_LIGHTING, so i selects both the feature and the
        // colour output.
        if (!(features & VS_FEATURE_COLOR << i)) continue;
        const u32 color = m_format & D3DFVF_DIFFUSE ? u32{VS_INPUT_DIFFUSE} : GetLiteralReg(1);
        Emit(SHADER_MOV, Dest(ColorOut(i)), Source(color));
    }
}

// With dual lighting, the first sum only has the first directional light. All other lights and the ambient light are
// in the second sum.
void Dx9shadergen::WriteLitColors(u32 features) {
    const bool hasColor = features & VS_FEATURE_COLOR;
    const bool isDual = features & VS_FEATURE_DUAL_LIGHTING;
    if (!hasColor && !isDual) return;
    const u32 ambient = GetConstReg(DX_CONST_LIGHT_AMBIENT, VECTOR_ROWS);
    const u32 sum = AllocTemp();
    // Without dual lighting both names stand for one register, where the ambient light and all
    // other lights add up.
    const u32 otherLightsSum = isDual ? AllocTemp() : sum;
    if (isDual && hasColor) Emit(SHADER_MOV, Dest(sum), Source(GetLiteralReg(0)));
    Emit(SHADER_MOV, Dest(otherLightsSum), Source(ambient));

    // If only the second sum is wanted, light 0 is left out, because nothing would read the first
    // sum.
    for (u32 i = hasColor ? 0 : 1; i < VsKeyDirLights(m_keyWord); i++)
        AddDirLight(i, features, i ? otherLightsSum : sum);
    for (u32 i = 0; i < VsKeyOmniLights(m_keyWord); i++) AddOmniLight(i, features, otherLightsSum);

    if (isDual) {
        if (hasColor) WriteDualColors(features, sum, otherLightsSum);
        WriteLightSum(ColorOut(1), otherLightsSum, features);
        FreeTemp(otherLightsSum);
    } else {
        WriteLightSum(ColorOut(0), sum, features);
    }
    FreeTemp(sum);
}

// Light from behind the surface has no effect. With VS_FEATURE_FACING, light fades by the angle to the eye instead.
void Dx9shadergen::ClampOrFadeLight(u32 intensity, u32 features) {
    if (features & VS_FEATURE_FACING)
        Emit(SHADER_MUL, Dest(intensity, MASK_X), Source(intensity, SWZ_X), Source(GetFacingReg(), SWZ_X));
    else
        Emit(SHADER_MAX, Dest(intensity, MASK_X), Source(intensity, SWZ_X), Source(GetLiteralReg(0)));
}

void Dx9shadergen::AddDirLight(u32 lightIndex, u32 features, u32 sum) {
    const u32 normal = GetVectorReg(VS_VECTOR_NORMAL, VS_SPACE_WORLD);
    const u32 direction = GetConstReg(DX_CONST_LIGHT_DIR_DIR + lightIndex, VECTOR_ROWS);
    const u32 intensity = AllocTemp();
    // The direction points away from the light, hence the negation.
    Emit(SHADER_DP3, Dest(intensity, MASK_X), Source(normal), Negate(Source(direction)));
    if (features & VS_FEATURE_WRAPPED) {
        const u32 halfReg = GetLiteralReg(0.5f);
        // Maps the cosine from -1..1 to 0..1, then squares it: -1 gives 0, a right angle gives
        // 0.25, and 1 stays 1.
        Emit(SHADER_MAD, Dest(intensity, MASK_X), Source(intensity, SWZ_X), Source(halfReg), Source(halfReg));
        Emit(SHADER_MUL, Dest(intensity, MASK_X), Source(intensity, SWZ_X), Source(intensity, SWZ_X));
    }
    ClampOrFadeLight(intensity, features);
    const u32 diffuse = GetConstReg(DX_CONST_LIGHT_DIR_DIFFUSE + lightIndex, VECTOR_ROWS);
    Emit(SHADER_MAD, Dest(sum, MASK_XYZ), Source(intensity, SWZ_X), Source(diffuse), Source(sum));
    FreeTemp(intensity);
}

// Attenuation is range / (32 * distance), and 0 beyond the range.
void Dx9shadergen::AddOmniLight(u32 lightIndex, u32 features, u32 sum) {
    const u32 normal = GetVectorReg(VS_VECTOR_NORMAL, VS_SPACE_WORLD);
    const u32 position = GetConstReg(DX_CONST_LIGHT_PT_POS + lightIndex, VECTOR_ROWS);
    const u32 diffuse = GetConstReg(DX_CONST_LIGHT_PT_DIFFUSE + lightIndex, VECTOR_ROWS);
    const u32 toLight = AllocTemp();  // w: first 1 / distance, later the distance
    const u32 intensity = AllocTemp();
    Emit(SHADER_ADD, Dest(toLight, MASK_XYZ), Source(position),
         Negate(Source(GetVectorReg(VS_VECTOR_POSITION, VS_SPACE_WORLD))));
    EmitNormalize(toLight);
    Emit(SHADER_DP3, Dest(intensity, MASK_X), Source(normal), Source(toLight));
    ClampOrFadeLight(intensity, features);
    Emit(SHADER_MUL, Dest(intensity, MASK_X), Source(intensity, SWZ_X), Source(toLight, SWZ_W));
    // The factor 1 / distance has been applied by now, so w can be turned into the distance for
    // the range test.
    Emit(SHADER_RCP, Dest(toLight, MASK_W), Source(toLight, SWZ_W));
    Emit(SHADER_MUL, Dest(intensity, MASK_X), Source(intensity, SWZ_X), Source(position, SWZ_W));
    // Gives 1 inside the range and 0 from the range on. x is free for this, as the direction is no
    // longer needed. For a range of 320 and a distance of 5, the attenuation is 10 / 5 = 2. Just
    // inside the range it is still about 1 / 32, so light ends in a small step.
    Emit(SHADER_SLT, Dest(toLight, MASK_X), Source(toLight, SWZ_W), Source(diffuse, SWZ_W));
    Emit(SHADER_MUL, Dest(intensity, MASK_X), Source(intensity, SWZ_X), Source(toLight, SWZ_X));
    Emit(SHADER_MAD, Dest(sum, MASK_XYZ), Source(intensity, SWZ_X), Source(diffuse), Source(sum));
    FreeTemp(intensity);
    FreeTemp(toLight);
}

// Lights with negative colours in the second sum also darken the first one.
void Dx9shadergen::WriteDualColors(u32 features, u32 sum, u32 otherLightsSum) {
    // With a single light the step would gain nothing: either the second sum holds just the
    // ambient light, or the light is an omni light and the first sum is 0.
    if (VsKeyDirLights(m_keyWord) + VsKeyOmniLights(m_keyWord) != 1) {
        const u32 temp = AllocTemp();
        Emit(SHADER_MIN, Dest(temp, MASK_XYZ), Source(otherLightsSum), Source(GetLiteralReg(0)));
        Emit(SHADER_ADD, Dest(sum, MASK_XYZ), Source(sum), Source(temp));
        FreeTemp(temp);
    }
    WriteLightSum(ColorOut(0), sum, features);
}

void Dx9shadergen::WriteLightSum(u32 colorOut, u32 sum, u32 features) {
    if (features & VS_FEATURE_HALF_COLOR)
        Emit(SHADER_MUL, Dest(colorOut, MASK_XYZ), Source(sum), Source(GetLiteralReg(0.5f)));
    else
        Emit(SHADER_MOV, Dest(colorOut, MASK_XYZ), Source(sum));
    // The sums are only built in x, y and z, so alpha is set separately. It is not halved.
    Emit(SHADER_MOV, Dest(colorOut, MASK_W), Source(GetLiteralReg(1)));
}

//===== Fog =====

void Dx9shadergen::WriteFog() {
    switch (VsKeyHaze(m_keyWord)) {
    case VS_HAZE_DISTANCE: WriteDistanceFog(Dest(REG_FOG_OUT)); break;
    case VS_HAZE_HEIGHT: WriteHeightFog(); break;
    case VS_HAZE_NONE: break;
    default: ASSERT_NO_CASE(hazeMode);
    }
}

// (end - depth) / (end - start)
void Dx9shadergen::WriteDistanceFog(u32 dest) {
    const u32 params = GetConstReg(DX_CONST_HAZE_PARAMS, VECTOR_ROWS);
    // This needs 1 / (end - start) in z and end / (end - start) in w. For fog from 100 to 300
    // these are 0.005 and 1.5, so a depth of 200 gives 0.5. A result of 1 means no fog.
    Emit(SHADER_MAD, dest, Negate(Source(GetViewDepthReg(), SWZ_Z)), Source(params, SWZ_Z),
         Source(params, SWZ_W));
}

// Haze decreases with height, but distant points are hazy at any height.
void Dx9shadergen::WriteHeightFog() {
    const u32 worldPosition = GetVectorReg(VS_VECTOR_POSITION, VS_SPACE_WORLD);
    const u32 heightParams = GetConstReg(DX_CONST_HAZE_HEIGHT, VECTOR_ROWS);
    const u32 fog = AllocTemp();
    WriteDistanceFog(Dest(fog, MASK_X));
    Emit(SHADER_MAD, Dest(fog, MASK_Y), Negate(Source(worldPosition, SWZ_Z)), Source(heightParams, SWZ_Z),
         Source(heightParams, SWZ_W));
    // The next instruction already reads heightParams and cannot read a second constant register,
    // so the 1 has to come from a temporary one.
    Emit(SHADER_MOV, Dest(fog, MASK_W), Source(GetLiteralReg(1)));
    Emit(SHADER_MAD, Dest(fog, MASK_Z), Negate(Source(GetViewDepthReg(), SWZ_Z)), Source(heightParams, SWZ_Y),
         Source(fog, SWZ_W));
    // A smaller factor means more haze, so the hazier of distance and height wins.
    Emit(SHADER_MIN, Dest(fog, MASK_X), Source(fog, SWZ_X), Source(fog, SWZ_Y));
    // z is 1 at depth 0, so the maximum keeps points right at the eye clear, whatever their
    // height.
    Emit(SHADER_MAX, Dest(REG_FOG_OUT), Source(fog, SWZ_X), Source(fog, SWZ_Z));
    FreeTemp(fog);
}
