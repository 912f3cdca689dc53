// Interprets generated vertex programs, and compares the results with reference formulas in double precision, for
// random vertex formats, lights, haze types and coordinate words.
#include "engine/gr/dx9/dx9shadergen.h"
#include "engine/gr/dx9/dx9fvf.h"
#include "testlib/test.h"
#include "testlib/vsinterpreter.h"
#include <array>

// Each bone takes three registers, as LoadConstants shows, so a full palette is 201 registers and
// leaves the generator little room for other constants.
const u32 BONES = 67;

struct Program {
    std::vector<u32> tokens;
    std::vector<DxConstantRegister> constants;
    bool ok;
};

// The defaults give a program without texture words and with room for the full bone palette. Token
// and constant arrays are copied into vectors so that tests can compare them directly; ok is false
// when the generator refuses the key.
static Program Generate(u32 keyWord, u32 format, const std::vector<u32> & words = {}, u32 bones = BONES) {
    TArray<u32> tokens;
    TArray<DxConstantRegister> constants;
    const bool ok =
        VsGenerate(&tokens, &constants, keyWord, format, static_cast<u32>(words.size()), words.data(), bones);
    return {{tokens.begin(), tokens.end()}, {constants.begin(), constants.end()}, ok};
}

// Undefined components are NaN, and must not affect the result.
struct Vec {
    f64 v[4] = {NAN, NAN, NAN, NAN};
    Vec() = default;
    Vec(f64 x, f64 y, f64 z, f64 w = NAN) : v{x, y, z, w} {}
};
// Negation keeps w, but scaling and addition below leave it NaN. A caller that needs w after
// arithmetic has to set it again, as Scene does for dirDir.
static Vec operator-(const Vec & a) { return {-a.v[0], -a.v[1], -a.v[2], -a.v[3]}; }
static Vec operator*(const Vec & a, f64 s) { return {a.v[0] * s, a.v[1] * s, a.v[2] * s}; }
static Vec operator+(const Vec & a, const Vec & b) {
    return {a.v[0] + b.v[0], a.v[1] + b.v[1], a.v[2] + b.v[2]};
}
static f64 Dot(const Vec & a, const Vec & b) { return a.v[0] * b.v[0] + a.v[1] * b.v[1] + a.v[2] * b.v[2]; }
static Vec Normal(const Vec & a) { return a * (1 / std::sqrt(Dot(a, a))); }

using Matrix = std::array<std::array<f64, 4>, 4>;  // for row vectors
// With row vectors the left factor applies first, so world * view * projection reads in the order
// of the transforms.
static Matrix operator*(const Matrix & a, const Matrix & b) {
    Matrix out{};
    for (u32 i = 0; i < 4; i++)
        for (u32 j = 0; j < 4; j++)
            for (u32 k = 0; k < 4; k++) out[i][j] += a[i][k] * b[k][j];
    return out;
}
// A NaN in p.w spreads to the whole result, so positions must carry w = 1.
static Vec Apply(const Vec & p, const Matrix & m) {  // p.w is used
    Vec out;
    for (u32 j = 0; j < 4; j++) {
        out.v[j] = 0;
        for (u32 i = 0; i < 4; i++) out.v[j] += p.v[i] * m[i][j];
    }
    return out;
}
// Setting w to 0 drops the translation in row 3. The result has no w, so that ExpectNear doesn't
// compare it.
static Vec Rotate(const Vec & p, const Matrix & m) {
    const Vec out = Apply({p.v[0], p.v[1], p.v[2], 0}, m);
    return {out.v[0], out.v[1], out.v[2]};
}
// The matrices here scale and shear, so the transpose is not the inverse. The reference
// deliberately uses the transpose, and a program that used a true inverse would not match.
static Vec RotateBack(const Vec & p, const Matrix & m) {  // multiplies by the transpose
    Vec out;
    for (u32 i = 0; i < 3; i++) out.v[i] = p.v[0] * m[i][0] + p.v[1] * m[i][1] + p.v[2] * m[i][2];
    return out;
}

// One random set of inputs, in double precision. LoadConstants and LoadVertex hand it to the
// interpreted program, while Expected computes the results from the same values.
struct Scene {
    Matrix world, view, projection, bone, texTrans[8];
    u32 group;
    Vec camera, ambient, hazeParams, hazeHeight;
    Vec dirDir[8], dirDiffuse[8], ptPos[8], ptDiffuse[8];
    Vec position, normal, tangent, bitangent, color, sets[8];

    explicit Scene(TestRandom & random) {
        auto unit = [&] { return random.Unit() * 2 - 1.0; };
        auto vec = [&](f64 scale, f64 w) { return Vec(unit() * scale, unit() * scale, unit() * scale, w); };
        // Adding 2 to the diagonal keeps it dominant over noise centered on zero. Row 3 gets a
        // random translation, and column 3 stays 0, 0, 0, 1, so three registers are enough to hold
        // such a matrix.
        auto affine = [&] {
            Matrix m{};
            for (u32 i = 0; i < 4; i++)
                for (u32 j = 0; j < 3; j++) m[i][j] = unit() + (i == j ? 2 : 0);
            m[3][3] = 1;
            return m;
        };
        world = affine(), view = affine(), bone = affine();
        // Clip w is the view depth, and clip z is 1.01 * depth - 1.01. Depth 1 therefore maps to 0
        // after the division, and depth 101 maps to 1.
        projection = {{{1.2, 0, 0, 0}, {0, 1.5, 0, 0}, {0, 0, 1.01, 1}, {0, 0, -1.01, 0}}};
        for (Matrix & m : texTrans) m = affine();
        group = random.Below(BONES);
        camera = vec(5, 1), ambient = vec(1, 0);
        // The factors are precomputed for multiply-add. Distance haze is 9/8 - depth/8, which is 1
        // at depth 1 and 0 at depth 9. Height haze uses 8/6 - z/6, which is 1 at z = 2 and 0 at z
        // = 8, and a term that falls by 1/12 per unit of depth.
        hazeParams = {1, 9, 1.0 / 8, 9.0 / 8}, hazeHeight = {2, 1 / 12.0, 1 / 6.0, 8 / 6.0};
        for (u32 i = 0; i < 8; i++) {
            // Normal leaves w as NaN, so w is set to 0 afterwards to mark a direction.
            dirDir[i] = Normal(vec(1, 0)), dirDir[i].v[3] = 0, dirDiffuse[i] = vec(1, 0);
            // The range travels in the w of the diffuse color, and range / 32 in the w of the
            // position. Colors reads the range from there and repeats the same division by 32.
            const f64 range = 2 + random.Unit() * 9;
            ptPos[i] = vec(4, range / 32), ptDiffuse[i] = vec(1, range);
            // Two random coordinates are extended with 0 and 1, the values that Direct3D supplies
            // for the missing components of a vertex element.
            sets[i] = {unit(), unit(), 0, 1};
        }
        position = vec(3, 1);
        normal = Normal(vec(1, 0)), tangent = Normal(vec(1, 0)), bitangent = Normal(vec(1, 0));
        color = {random.Unit(), random.Unit(), random.Unit(), random.Unit()};
    }
    // A skinned vertex uses the bone matrix in place of the world matrix, not on top of it.
    Matrix Model(bool skinned) const { return skinned ? bone : world; }
};

// Undefined components become 0, since a NaN in an input or constant would spread through the
// interpreted program.
static VsFloat4 ToFloat(const Vec & v) {
    VsFloat4 out;
    for (u32 i = 0; i < 4; i++) out.v[i] = std::isnan(v.v[i]) ? 0 : static_cast<f32>(v.v[i]);
    return out;
}

// Scene constants by name, as loaded by a draw: one matrix column per register.
static void LoadConstants(VsMachine * machine, const Scene & scene,
                          const std::vector<DxConstantRegister> & constants) {
    // Register j holds column j, so a four-component dot product of a row vector with it gives
    // component j. The count may be below 4 when the program needs only the first columns.
    auto matrix = [&](u32 reg, u32 count, const Matrix & m) {
        for (u32 j = 0; j < count && j < 4; j++)
            machine->constants[reg + j] = ToFloat({m[0][j], m[1][j], m[2][j], m[3][j]});
    };
    // Only constants that the program lists are loaded, at the registers it chose, so a constant
    // missing from the list shows up as a wrong result. Of the bones only the matrix of
    // scene.group is written: group 5 goes to the 16th to 18th registers of the palette.
    for (const DxConstantRegister & constant : constants) {
        const u32 i = constant.index, reg = constant.FirstRegister(), count = constant.RegisterCount();
        // Lights and texture matrices are arrays of eight consecutive indices, so the offset from
        // the first index selects the element.
        auto within = [&](u32 first) { return i >= first && i < first + 8; };
        if (i == DX_CONST_VIEW)
            matrix(reg, count, scene.view);
        else if (i == DX_CONST_VIEW_PROJ)
            matrix(reg, count, scene.view * scene.projection);
        else if (i == DX_CONST_WORLD)
            matrix(reg, count, scene.world);
        else if (i == DX_CONST_WORLD_VIEW)
            matrix(reg, count, scene.world * scene.view);
        else if (i == DX_CONST_WORLD_VIEW_PROJ)
            matrix(reg, count, scene.world * scene.view * scene.projection);
        else if (i == DX_CONST_LIGHT_AMBIENT)
            machine->constants[reg] = ToFloat(scene.ambient);
        else if (i == DX_CONST_CAMERA_POSITION)
            machine->constants[reg] = ToFloat(scene.camera);
        else if (i == DX_CONST_HAZE_PARAMS)
            machine->constants[reg] = ToFloat(scene.hazeParams);
        else if (i == DX_CONST_HAZE_HEIGHT)
            machine->constants[reg] = ToFloat(scene.hazeHeight);
        else if (i == DX_CONST_BONES)
            matrix(reg + 3 * scene.group, 3, scene.bone);
        else if (within(DX_CONST_LIGHT_DIR_DIFFUSE))
            machine->constants[reg] = ToFloat(scene.dirDiffuse[i - DX_CONST_LIGHT_DIR_DIFFUSE]);
        else if (within(DX_CONST_LIGHT_DIR_DIR))
            machine->constants[reg] = ToFloat(scene.dirDir[i - DX_CONST_LIGHT_DIR_DIR]);
        else if (within(DX_CONST_LIGHT_PT_DIFFUSE))
            machine->constants[reg] = ToFloat(scene.ptDiffuse[i - DX_CONST_LIGHT_PT_DIFFUSE]);
        else if (within(DX_CONST_LIGHT_PT_POS))
            machine->constants[reg] = ToFloat(scene.ptPos[i - DX_CONST_LIGHT_PT_POS]);
        else if (within(DX_CONST_TEX_TRANS))
            matrix(reg, count, scene.texTrans[i - DX_CONST_TEX_TRANS]);
        else
            ADD_FAILURE() << "unknown constant " << i;
    }
}

// Fills the inputs whatever the format contains. Expected treats absent vectors and sets as zero,
// so a program that uses one of them anyway is likely to disagree.
static void LoadVertex(VsMachine * machine, const Scene & scene, u32 format) {
    const bool packed = format & D3DFVF_TANGENT_FRAME;
    // A packed tangent frame stores directions as 0 to 1, so -1 becomes 0 and 0 becomes 0.5. The
    // program has to undo this mapping, while Expected works with the unpacked vectors.
    auto direction = [&](const Vec & v) { return ToFloat(packed ? v * 0.5 + Vec(0.5, 0.5, 0.5) : v); };
    machine->inputs[0] = ToFloat(scene.position);
    // The group index arrives as a normalized byte in the z component: group 51 is read as 0.2.
    machine->inputs[1].v[2] = static_cast<f32>(scene.group) / 255;
    machine->inputs[2] = direction(scene.normal);
    machine->inputs[3] = direction(scene.tangent);
    machine->inputs[4] = direction(scene.bitangent);
    machine->inputs[5] = ToFloat(scene.color);
    for (u32 i = 0; i < 8; i++) machine->inputs[7 + i] = ToFloat(scene.sets[i]);
}

// Computes the expected outputs of a program from its key.
struct Expected {
    const Scene & scene;
    const u32 format;
    const bool skinned = DxFvfIsSkinned(format);
    const Matrix model = scene.Model(skinned);
    const bool frame = format & D3DFVF_TANGENT_FRAME;
    // The tangent frame flag stands for all three vectors, so it counts as well as the separate
    // flags. A vector that the format lacks is zero.
    const Vec normal = frame || format & D3DFVF_NORMAL ? scene.normal : Vec(0, 0, 0);
    const Vec tangent = frame || format & D3DFVF_TANGENT ? scene.tangent : Vec(0, 0, 0);
    const Vec bitangent = frame || format & D3DFVF_BITANGENT ? scene.bitangent : Vec(0, 0, 0);
    const Vec world = Apply(scene.position, model);
    const Vec clip = Apply(world, scene.view * scene.projection);
    // Points from the vertex to the camera, in world space.
    const Vec eye = Normal(scene.camera + -world);

    // Returns zero for a zero vector, as happens when the format has no normal, where Normal would
    // divide by zero.
    static Vec Unit(const Vec & v) { return Dot(v, v) ? Normal(v) : Vec(0, 0, 0); }
    Vec WorldNormal() const { return Unit(Rotate(normal, model)); }
    // Goes back to object space first, because the vertex's tangent, bitangent and normal are
    // stored there. The result is not normalized; GetVector does that.
    Vec ToTangentSpace(const Vec & v) const {
        const Vec object = RotateBack(v, model);
        return {Dot(tangent, object), Dot(bitangent, object), Dot(normal, object)};
    }
    // With the facing feature, the light isn't clamped but multiplied by the cosine to the eye.
    // Two negative factors give a positive result: -0.5 and -0.8 yield 0.4, so a surface seen from
    // behind is lit from behind.
    f64 CalcDiffuse(const Vec & toLight, u32 features) const {
        const Vec n = WorldNormal();
        f64 light = Dot(n, toLight);
        return features & VS_FEATURE_FACING ? light * Dot(n, eye) : std::fmax(light, 0);
    }

    void Colors(u32 keyWord, Vec out[2]) const {
        const u32 features = VsKeyFeatures(keyWord);
        const bool dual = features & VS_FEATURE_DUAL_LIGHTING;
        // A vertex color replaces all lighting, and without a color or a normal the result is
        // white. In both cases the key's lights and the half color feature have no effect.
        if (format & D3DFVF_DIFFUSE || !(frame || format & D3DFVF_NORMAL)) {
            out[0] = out[1] = format & D3DFVF_DIFFUSE ? scene.color : Vec(1, 1, 1, 1);
            return;
        }
        // The first directional light is summed apart from the ambient and all other lights, so
        // that dual lighting can output the two parts in separate colors.
        Vec first(0, 0, 0), rest = scene.ambient;
        for (u32 i = 0; i < VsKeyDirLights(keyWord); i++) {
            const Vec toLight = -scene.dirDir[i];
            f64 light = Dot(WorldNormal(), toLight);
            // Maps the cosine before squaring it: -1 becomes 0, 0 becomes 0.25 and 1 stays 1. Only
            // directional lights are wrapped; point lights go through CalcDiffuse without it.
            if (features & VS_FEATURE_WRAPPED) light = (light * 0.5 + 0.5) * (light * 0.5 + 0.5);
            light = features & VS_FEATURE_FACING ? light * Dot(WorldNormal(), eye) : std::fmax(light, 0);
            Vec & sum = i ? rest : first;
            sum = sum + scene.dirDiffuse[i] * light;
        }
        for (u32 i = 0; i < VsKeyOmniLights(keyWord); i++) {
            const Vec toLight = scene.ptPos[i] + -world;
            // The light falls off with the inverse distance and stops at the range. With range 8
            // and distance 2, the factor is 8 / 32 / 2 = 0.125; just inside the range it is still
            // 1/32.
            const f64 distance = std::sqrt(Dot(toLight, toLight)), range = scene.ptDiffuse[i].v[3];
            const f64 light =
                distance < range ? CalcDiffuse(Normal(toLight), features) * range / 32 / distance : 0;
            rest = rest + scene.ptDiffuse[i] * light;
        }
        const f64 scale = features & VS_FEATURE_HALF_COLOR ? 0.5 : 1;
        // In dual mode, negative components of the rest are also added to the first color. With
        // first = 0.8 and rest = -0.3, out[0] is 0.5; with rest = 0.4, it stays 0.8.
        Vec shade(std::fmin(rest.v[0], 0), std::fmin(rest.v[1], 0), std::fmin(rest.v[2], 0));
        // With exactly one light in the key, a negative rest is not carried over into out[0].
        if (VsKeyDirLights(keyWord) + VsKeyOmniLights(keyWord) == 1) shade = {0, 0, 0};
        out[0] = (first + (dual ? shade : rest)) * scale;
        out[1] = rest * scale;
        // Alpha is set after the scaling, so half color doesn't halve it.
        out[0].v[3] = out[1].v[3] = 1;
    }

    // The result is not clamped. Height haze takes the smaller of the distance and height terms,
    // but at least 1 - depth / 12: at depth 10 and z = 2 the terms are -0.125 and 1, and the
    // result is 1/6.
    f64 CalcFog(u32 haze) const {
        const f64 depth = Apply(world, scene.view).v[2];
        const f64 byDistance = (9 - depth) / 8;
        return haze == VS_HAZE_DISTANCE
                   ? byDistance
                   : std::fmax(std::fmin(byDistance, (8 - world.v[2]) / 6), 1 - depth / 12);
    }

    // Vectors below VS_VECTOR_EYE are texture coordinate sets, and the space has no effect on
    // them. Other vectors select a row, and the space a column: object, tangent, view, world. The
    // space must be below 4 here, because it indexes the row directly.
    Vec GetVector(u32 vector, u32 space) const {
        const Vec none(0, 0, 0, 0), toLight = scene.dirDir[0] * -1;
        const Vec half = Normal(eye + toLight), viewPosition = Apply(world, scene.view);
        if (vector < VS_VECTOR_EYE) return scene.sets[vector];
        // Zero entries are combinations that have no vector. The eye in tangent space points away
        // from the camera, unlike its view and world entries. Position has no tangent-space form
        // and stays in object space there.
        const Vec table[][4] = {
            {none, Unit(-ToTangentSpace(eye)), Normal(-viewPosition), eye},
            {none, Unit(ToTangentSpace(half)), Rotate(half, scene.view), half},
            {RotateBack(toLight, model), Unit(ToTangentSpace(toLight)), none, toLight},
            {normal,
             {0, 0, 1, 1},
             Unit(Rotate(skinned ? WorldNormal() : Rotate(normal, model), scene.view)),
             WorldNormal()},
            {scene.position, scene.position, viewPosition, world},
            {{clip.v[2] / clip.v[3], 1 / clip.v[3], NAN}, none, none, none},
        };
        return table[vector - VS_VECTOR_EYE][space];
    }

    // The steps have a fixed order: reflection, unit square, matrix, then conversion to a color.
    // Each works on the result of the one before, so swapping them changes the values.
    Vec CalcTexCoords(u32 index, u32 word) const {
        Vec v = GetVector(word & 15, word >> 4 & 15);
        if (word & VS_TEX_REFLECT) {
            // The normal is taken in the same space as the vector, or the reflection would mix two
            // coordinate systems. For n = (0, 0, 1), the vector (0.6, 0, 0.8) becomes (-0.6, 0,
            // 0.8).
            const Vec n = GetVector(VS_VECTOR_NORMAL, word >> 4 & 15);
            v = n * (2 * Dot(n, v)) + -v;
        }
        // Maps -1 to 1 onto 0 to 1 and turns y around, so that y = 1 becomes 0 at the top of a
        // texture.
        if (word & VS_TEX_UNIT_SQUARE) v = {v.v[0] * 0.5 + 0.5, -v.v[1] * 0.5 + 0.5, NAN};
        if (word & (VS_TEX_MATRIX_2D | VS_TEX_MATRIX_3D)) {
            // A 2D source has 1 in both z and w, so rows 2 and 3 of the matrix both act as
            // translations.
            const Vec source =
                word & VS_TEX_MATRIX_2D ? Vec(v.v[0], v.v[1], 1, 1) : Vec(v.v[0], v.v[1], v.v[2], 1);
            v = Apply(source, scene.texTrans[index]);
            // The third component is repeated in w, where a projected lookup takes its divisor.
            v.v[3] = v.v[2];
        }
        if (!(word & VS_TEX_TO_COLOR)) return v;
        // The swap comes before the mapping to 0 to 1, though both orders would give the same
        // values, as each component is mapped alike.
        if (word & VS_TEX_SWAP_XW) std::swap(v.v[0], v.v[3]);
        return {v.v[0] * 0.5 + 0.5, v.v[1] * 0.5 + 0.5, v.v[2] * 0.5 + 0.5, v.v[3] * 0.5 + 0.5};
    }
};

// Compares the components in mask and skips those whose expected value is NaN. The tolerance grows
// with the value, since programs compute in single precision: an expected 9 may be off by 0.02.
static void ExpectNear(const char * what, const VsFloat4 & actual, const Vec & expected, u32 mask) {
    for (u32 i = 0; i < 4; i++) {
        if (!(mask >> i & 1) || std::isnan(expected.v[i])) continue;
        EXPECT_NEAR(actual.v[i], expected.v[i], 2e-3 * (1 + std::fabs(expected.v[i])))
            << what << " component " << i;
    }
}

// Returns the exact write mask that a program must have for a coordinate output: 3 for xy, 7 for
// xyz, 15 for all. The order matters: a projected word needs all four even if it also has a 2D
// matrix or the unit square flag.
static u32 GetUsedComponents(u32 word, u32 format) {
    const u32 vector = word & 15;
    if (word == VS_TEX_NONE || (vector < 8 && vector >= DxFvfTexCount(format))) return 3;
    if (word & VS_TEX_PROJECTED) return 15;
    if (word & (VS_TEX_UNIT_SQUARE | VS_TEX_MATRIX_2D)) return 3;
    // These vectors get three components without the XYZ flag. 0x18 is the eye vector in tangent
    // space; in other spaces the eye follows the flag.
    const bool wide = vector == VS_VECTOR_HALF_ANGLE || vector == VS_VECTOR_TO_LIGHT || (word & 0xFF) == 0x18;
    return word & VS_TEX_XYZ || wide ? 7 : 3;
}

// A failed ASSERT leaves only this function, so the calling loop has to look at HasFailure itself.
static void CheckProgram(const Program & program, const Scene & scene, u32 keyWord, u32 format,
                         const std::vector<u32> & words) {
    VsMachine machine;
    LoadConstants(&machine, scene, program.constants);
    LoadVertex(&machine, scene, format);
    machine.Run(program.tokens);
    ASSERT_EQ(machine.error, "");

    const Expected expected{scene, format};
    ExpectNear("oPos", machine.raster[0], expected.clip, 15);
    ASSERT_EQ(machine.rasterMask[0], 15u);
    // The program writes the whole fog register when it has haze, but only x is meaningful and
    // compared below.
    ASSERT_EQ(machine.rasterMask[1], VsKeyHaze(keyWord) == VS_HAZE_NONE ? 0 : 15u);
    if (VsKeyHaze(keyWord) != VS_HAZE_NONE)
        ExpectNear("oFog", machine.raster[1], Vec(expected.CalcFog(VsKeyHaze(keyWord)), 0, 0), 1);

    Vec colors[2];
    expected.Colors(keyWord, colors);
    bool inColor = false;
    // Counts coordinate outputs apart from words, because a word sent to a color takes no output.
    // If word 0 goes to oD0, word 1 is found in oT0, but still uses texture matrix 1.
    u32 out = 0;
    for (u32 i = 0; i < words.size(); i++) {
        // A word that names a set the format lacks must give zeros: with two sets in the format,
        // vector 2 is missing. The test comes before CalcTexCoords, which would return the scene's
        // coordinates.
        const bool missing =
            words[i] != VS_TEX_NONE && (words[i] & 15) < 8 && (words[i] & 15) >= DxFvfTexCount(format);
        const Vec want =
            words[i] == VS_TEX_NONE || missing ? Vec(0, 0, 0, 0) : expected.CalcTexCoords(i, words[i]);
        if (words[i] != VS_TEX_NONE && words[i] & VS_TEX_TO_COLOR) {
            inColor = true;
            ExpectNear("coordinates in oD0", machine.colors[0], want, 15);
        } else {
            ASSERT_EQ(machine.coordMask[out], GetUsedComponents(words[i], format))
                << "oT" << out << " of word " << std::hex << words[i];
            ExpectNear("oT", machine.coords[out++], want, GetUsedComponents(words[i], format));
        }
    }
    for (u32 i = 0; i < 2; i++) {
        // Feature bits 0 and 1 tell whether oD0 and oD1 are written. If not, the mask must be 0
        // and no component is compared.
        const u32 mask = VsKeyFeatures(keyWord) >> i & 1 ? 15 : 0;
        // Coordinates have taken the place of the light color in oD0 and were compared above; oD1
        // is still checked.
        if (inColor && !i) continue;
        ASSERT_EQ(machine.colorMask[i], mask);
        ExpectNear(i ? "oD1" : "oD0", machine.colors[i], colors[i], mask);
    }
}

static u32 MakeRandomFormat(TestRandom & random) {
    GrFvf grfvf = GR_FVF_POSITION | GR_FVF_TEXCOORDS(random.Below(9));
    if (random.OneIn(2)) grfvf |= GR_FVF_GROUP;
    if (random.OneIn(4)) grfvf |= GR_FVF_DIFFUSE;
    // The packed frame returns early, so it is never combined with separate normal, tangent or
    // bitangent flags.
    if (random.OneIn(4)) return DxFvfFromGr(grfvf | GR_FVF_TANGENT_FRAME);
    if (!random.OneIn(4)) grfvf |= GR_FVF_NORMAL;
    if (random.OneIn(2)) grfvf |= GR_FVF_TANGENT | GR_FVF_BITANGENT;
    return DxFvfFromGr(grfvf);
}

static u32 MakeRandomTexWord(TestRandom & random) {
    if (random.OneIn(12)) return VS_TEX_NONE;
    // Depth is returned without a space or flags, because VsTexWordsAreValid refuses a depth word
    // such as 0x10D.
    if (random.OneIn(12)) return VS_VECTOR_DEPTH;
    const u32 vector = random.Below(VS_VECTOR_DEPTH);
    u32 word = vector | random.Below(VS_SPACES) << 4;
    const u32 missing[] = {0x08, 0x09, 0x2A};  // unsupported; see UnsupportedVectorsAreZero
    // Flipping bit 4 moves the word to a neighboring space that has a vector: 0x08 becomes 0x18,
    // and 0x2A becomes 0x3A.
    for (const u32 other : missing)
        if ((word & 0xFF) == other) word ^= 0x10;
    for (const u32 flag : {VS_TEX_PROJECTED, VS_TEX_XYZ, VS_TEX_UNIT_SQUARE, VS_TEX_REFLECT})
        if (random.OneIn(4)) word |= flag;
    if (random.OneIn(3)) word |= random.OneIn(2) ? VS_TEX_MATRIX_2D : VS_TEX_MATRIX_3D;
    return word;
}

TEST(Dx9ShaderGen, ShadersMatchReferenceFormulas) {
    TestRandom random;
    u32 rejected = 0;
    const u32 rounds = 4000;
    // Stops at the first failing round, so that the trace below names a single key and format.
    for (u32 round = 0; round < rounds && !::testing::Test::HasFailure(); round++) {
        const u32 format = MakeRandomFormat(random);
        const u32 keyWord = VsKeyWord(random.Below(8), random.Below(8), random.Below(3), random.Below(32));
        std::vector<u32> words(random.Below(SHADER_MAX_STAGES + 1));
        for (u32 & word : words) word = MakeRandomTexWord(random);
        // Only word 0 is ever sent to a color, and its other flags are dropped, leaving just
        // vector and space.
        if (!words.empty() && random.OneIn(8))
            words[0] = (words[0] & 0xFF) | VS_TEX_TO_COLOR | (random.OneIn(2) ? VS_TEX_SWAP_XW : 0);
        // Invalid combinations are skipped without counting as rejected. The count is for valid
        // words whose key still has no program, which can happen when registers run out.
        if (!VsTexWordsAreValid(static_cast<u32>(words.size()), words.data())) continue;
        const Program program = Generate(keyWord, format, words);
        if (!program.ok) {
            rejected++;
            continue;
        }
        SCOPED_TRACE(::testing::Message()
                     << "round " << round << " key 0x" << std::hex << keyWord << " format 0x" << format);
        CheckProgram(program, Scene(random), keyWord, format, words);
    }
    EXPECT_LT(rejected, rounds / 8) << "nearly every key has a program";
}

TEST(Dx9ShaderGen, SimplestShaderHasExpectedTokens) {
    // Key 0 has no lights or color output, but its haze type is distance, hence the fog
    // instructions.
    const Program program = Generate(0, D3DFVF_XYZ);
    const std::vector<u32> expected = {
        0xFFFE0101, 31,         0x80000000, 0x900F0000,              // dcl_position v0
        20,         0xC00F0000, 0x90E40000, 0xA0E40000,              // m4x4 oPos, v0, c0
        9,          0x80040000, 0x90E40000, 0xA0E40007,              // dp4 r0.z, v0, c7
        4,          0xC00F0001, 0x81AA0000, 0xA0AA0004, 0xA0FF0004,  // mad oFog, -r0.z, c4.z, c4.w
        0x0000FFFF,
    };
    EXPECT_EQ(program.tokens, expected);
    ASSERT_EQ(program.constants.size(), 3u);
    // The upper half of the second number is the register count and the lower half the first
    // register. 0x30005 is three registers from c5, so c7 in the dp4 is the third column of
    // world-view, which gives the depth.
    const u32 constants[][2] = {{5, 0x40000}, {52, 0x10004}, {4, 0x30005}};
    for (u32 i = 0; i < 3; i++) {
        EXPECT_EQ(program.constants[i].index, constants[i][0]);
        EXPECT_EQ(program.constants[i].registers, constants[i][1]);
    }
}

TEST(Dx9ShaderGen, ConstantsNeverOverlapTheBones) {
    const u32 skinned = DxFvfFromGr(GR_FVF_POSITION | GR_FVF_GROUP | GR_FVF_NORMAL | GR_FVF_TEXCOORDS(1));
    const u32 allFeatures = VsKeyWord(7, 7, VS_HAZE_HEIGHT, VS_FEATURE_COLOR);
    const std::vector<u32> fiveMatrices(5, VS_TEX_MATRIX_2D);
    EXPECT_FALSE(Generate(allFeatures, skinned, fiveMatrices).ok)
        << "registers 0 to 52 are full, and literals need one more";
    // One omni light fewer frees two registers, its position and its diffuse color, so the
    // literals fit.
    EXPECT_TRUE(Generate(VsKeyWord(7, 6, VS_HAZE_HEIGHT, VS_FEATURE_COLOR), skinned, fiveMatrices).ok);
    // Without bones there is still a limit: seven matrices on top of all lights are refused too.
    EXPECT_FALSE(Generate(allFeatures, D3DFVF_XYZ | D3DFVF_NORMAL,
                          std::vector<u32>(7, u32{VS_TEX_MATRIX_2D} | VS_VECTOR_POSITION))
                     .ok);
}

TEST(Dx9ShaderGen, UnsupportedVectorsAreZero) {
    // The low digit is the vector and the next one the space. The first three are empty entries of
    // the table in GetVector; 0x4B and 0xFC have spaces beyond its four columns.
    for (const u32 word : {0x08u, 0x09u, 0x2Au, 0x4Bu, 0xFCu}) {
        ASSERT_TRUE(VsTexWordsAreValid(1, &word));
        const Program program = Generate(VsKeyWord(0, 0, VS_HAZE_NONE, 0), D3DFVF_XYZ, {word});
        VsMachine machine;
        // A nonzero start value shows that the program really writes the zero, rather than leaving
        // the output alone.
        machine.coords[0].v[0] = 7;
        machine.Run(program.tokens);
        EXPECT_EQ(machine.coords[0].v[0], 0) << std::hex << word;
    }
    // In contrast to the words above, these don't pass validation at all. Vectors 0xE and 0xF lie
    // past depth, the last vector.
    const u32 refused[][3] = {{0xE, 0, 0}, {0xF, 0, 0}, {0x10D, 0, 0}, {0x20000, 0x20000, 0x20000}};
    for (const auto & words : refused) EXPECT_FALSE(VsTexWordsAreValid(3, words)) << std::hex << words[0];
}
