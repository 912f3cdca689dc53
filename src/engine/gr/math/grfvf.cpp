/*
 * Converts vertex arrays from one format to another, optionally transforming them, and offers
 * helpers that pack, interleave and measure vertices. ConvertFvf picks the simplest way that fits:
 * a plain copy for equal formats, GrFvfCopy if nothing is computed, a specialised loop for a
 * listed format pair, else the same loop with formats known at run time. That loop moves a read
 * and a write cursor through each vertex, attribute by attribute, so the order of its Convert
 * calls is the memory layout.
 */
#include "engine/gr/math/grfvf.h"
#include "base/rtl/mem.h"
#include "engine/gr/math/grfvfcopy.h"
#include <bit>
#include <smmintrin.h>
#include <type_traits>

static constexpr u32 VECTOR3_BYTES = 12;
static constexpr u32 WORD_BYTES = 4;
static constexpr u32 TEXCOORD_BYTES = 8;
static constexpr GrFvf TANGENT_SPACE = GR_FVF_NORMAL | GR_FVF_TANGENT | GR_FVF_BITANGENT;

// --- matrices ----------------------------------------------------------------------------------------

// The matrix of the current vertex group, stored by columns, so that one multiplication yields all three coordinates.
// Adds in the same order as GrMatrixTransformPoint, so the results are identical to the bit.
class GroupTransform {
public:
    // Only stores the pointer, which may be null if nothing is transformed. SelectGroup must run
    // before the first transformation, as it fills the columns.
    explicit GroupTransform(const GrMatrix * matrices) : m_matrices(matrices) {}

    void SelectGroup(u32 group) {
        // Neighbouring vertices often share a group, so the columns are kept until it changes.
        if (group == m_group) return;
        m_group = group;
        const f32(&m)[3][4] = m_matrices[group].m;
        for (u32 i = 0; i < 4; ++i) m_columns[i] = _mm_setr_ps(m[0][i], m[1][i], m[2][i], 0);
    }
    // Applies no translation, as suits directions. The fourth lane of v is ignored, so it may hold
    // stray bytes from LoadVector.
    __m128 TransformVector(__m128 v) const {
        const __m128 x = _mm_mul_ps(m_columns[0], _mm_shuffle_ps(v, v, _MM_SHUFFLE(0, 0, 0, 0)));
        const __m128 y = _mm_mul_ps(m_columns[1], _mm_shuffle_ps(v, v, _MM_SHUFFLE(1, 1, 1, 1)));
        const __m128 z = _mm_mul_ps(m_columns[2], _mm_shuffle_ps(v, v, _MM_SHUFFLE(2, 2, 2, 2)));
        return _mm_add_ps(_mm_add_ps(x, y), z);
    }
    __m128 TransformPoint(__m128 p) const { return _mm_add_ps(TransformVector(p), m_columns[3]); }

private:
    const GrMatrix * m_matrices;
    // Matches no group in use, so the first SelectGroup loads a matrix.
    u32 m_group = ~0u;
    __m128 m_columns[4];
};

// Loads or stores three floats. Unless this is the last vertex, the fourth lane may touch the next four bytes:
// attributes are written in order, so the next one overwrites it.
template <bool IS_LAST>
static __m128 LoadVector(const u8 * source) {
    if constexpr (!IS_LAST) return MemLoad<__m128>(source);  // the fourth lane is not used
    // Eight bytes and then four: reads nothing beyond the vector.
    const __m128i xy = _mm_loadl_epi64(reinterpret_cast<const __m128i *>(source));
    return _mm_castsi128_ps(_mm_insert_epi32(xy, MemLoad<i32>(source + 8), 2));
}
template <bool IS_LAST>
static void StoreVector(u8 * dest, __m128 v) {
    if constexpr (!IS_LAST) return MemStore(dest, v);
    const __m128i bits = _mm_castps_si128(v);
    _mm_storel_epi64(reinterpret_cast<__m128i *>(dest), bits);
    MemStore(dest + 8, _mm_extract_epi32(bits, 2));
}

// --- packed vectors ----------------------------------------------------------------------------------

// Packs each component into a byte: maps -1..1 to 1..2, and takes the top eight bits of the mantissa.
static u32 PackVector(__m128 v) {
    // Maps -1 to 1 onto 1 to 2, where the upper 8 bits of a float's mantissa are the packed value.
    constexpr f32 SCALE = 0.5f - 0x1p-21f;
    // SCALE is slightly below 0.5 so that 1 becomes just less than 2 and packs to 255; at exactly
    // 2 the mantissa would be 0 and so would the byte. -1 packs to 0 and 0 to 128. Components must
    // lie in -1 to 1, since nothing clamps them.
    const __m128i bits = _mm_castps_si128(_mm_add_ps(_mm_mul_ps(v, _mm_set1_ps(SCALE)), _mm_set1_ps(1.5f)));
    // z, y, x
    const __m128i byteOrder = _mm_setr_epi8(8, 4, 0, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1);
    // The shift leaves the wanted bits in the lowest byte of each lane, and the shuffle drops the
    // exponent above them. (1, 0, -1) becomes 0xFF8000.
    return static_cast<u32>(_mm_cvtsi128_si32(_mm_shuffle_epi8(_mm_srli_epi32(bits, 15), byteOrder)));
}

u32 GrVectorPack(const Coord3f & v) { return PackVector(_mm_setr_ps(v.x, v.y, v.z, 0)); }

// True if the destination wants a packed frame that the source lacks but has all three vectors
// for. Otherwise the frame is copied, zeroed or left out like other attributes.
static constexpr bool PacksTangentFrame(GrFvf destFvf, GrFvf sourceFvf) {
    return destFvf & ~sourceFvf & GR_FVF_TANGENT_FRAME && (sourceFvf & TANGENT_SPACE) == TANGENT_SPACE;
}

// --- conversion --------------------------------------------------------------------------------------

// Converts the attributes of a vertex one after the other. Forced inline: otherwise both pointers would be kept in
// memory when the formats are only known at run time.
struct AttributeConverter {
    GrFvf toFvf;
    GrFvf fromFvf;
    // A reference to the caller's cursor, so each conversion moves it on for the next.
    u8 *& dest;  // the next attribute
    const u8 *& source;

    template <class Write>
    [[gnu::always_inline]] void Convert(GrFvf bit, u32 bytes, const Write & write) const {
        if (toFvf & bit) {
            if (fromFvf & bit)
                write(dest, source);
            else
                std::memset(dest, 0, bytes);
            dest += bytes;
        }
        // Skips the source's bytes even if the destination drops the attribute; otherwise the
        // following ones would be read from the wrong place.
        if (fromFvf & bit) source += bytes;
    }
    [[gnu::always_inline]] void ConvertTwoTexSets(GrFvf first) const {
        const auto copy = [](u8 * out, const u8 * in) { std::memcpy(out, in, TEXCOORD_BYTES); };
        const GrFvf bothSets = first | first << 1;
        // Only if both formats have both sets are the 16 bytes adjacent on both sides. This
        // touches no bytes beyond them, so it also suits the last vertex.
        if ((toFvf & fromFvf & bothSets) == bothSets) {
            MemStore(dest, MemLoad<__m128i>(source));
            dest += 2 * TEXCOORD_BYTES;
            source += 2 * TEXCOORD_BYTES;
        } else {
            Convert(first, TEXCOORD_BYTES, copy);
            Convert(first << 1, TEXCOORD_BYTES, copy);
        }
    }
};

// One loop for all formats. If the formats are compile-time constants, all conditions are resolved at compile time.
template <bool IS_LAST, class Dest, class Source, class Transform>
static inline void ConvertVertices(Dest destType, Source sourceType, Transform transformType, u8 *& dest,
                                   const u8 *& source, u32 count, const GrMatrix * matrices) {
    const GrFvf toFvf = destType, fromFvf = sourceType;
    const bool transform = transformType;
    const AttributeConverter attributes = {toFvf, fromFvf, dest, source};
    GroupTransform groupTransform(matrices);
    // Sources without groups use the first matrix throughout.
    if (transform && count) groupTransform.SelectGroup(0);

    for (; count; --count) {
        const u8 * vertex = source;
        // The group follows the position in memory but decides its matrix, so it is read ahead
        // from the start of the vertex. Only its first byte serves as the index.
        if (transform && fromFvf & GR_FVF_GROUP) groupTransform.SelectGroup(vertex[GR_FVF_GROUP_OFFSET]);
        const auto loadVector = [&](const u8 * at) {
            return transform ? groupTransform.TransformVector(LoadVector<IS_LAST>(at))
                             : LoadVector<IS_LAST>(at);
        };
        const auto copyWord = [](u8 * out, const u8 * in) { std::memcpy(out, in, WORD_BYTES); };
        const auto copyVector = [&](u8 * out, const u8 * in) { StoreVector<IS_LAST>(out, loadVector(in)); };

        attributes.Convert(GR_FVF_POSITION, VECTOR3_BYTES, [&](u8 * out, const u8 * in) {
            const __m128 point = LoadVector<IS_LAST>(in);
            StoreVector<IS_LAST>(out, transform ? groupTransform.TransformPoint(point) : point);
        });
        attributes.Convert(GR_FVF_GROUP, WORD_BYTES, copyWord);
        // Remembers where the vector starts, because Convert moves the cursor past it and the
        // packing below needs it again.
        const u8 * normal = source;
        attributes.Convert(GR_FVF_NORMAL, VECTOR3_BYTES, copyVector);
        attributes.Convert(GR_FVF_DIFFUSE, WORD_BYTES, copyWord);
        const u8 * tangent = source;
        attributes.Convert(GR_FVF_TANGENT, VECTOR3_BYTES, copyVector);
        const u8 * bitangent = source;
        attributes.Convert(GR_FVF_BITANGENT, VECTOR3_BYTES, copyVector);

        if (PacksTangentFrame(toFvf, fromFvf)) {
            // Each vector is transformed first, then packed into four bytes. The source cursor
            // stays put, since the source has no frame here.
            MemStore(dest, PackVector(loadVector(normal)));
            MemStore(dest + 4, PackVector(loadVector(tangent)));
            MemStore(dest + 8, PackVector(loadVector(bitangent)));
            dest += VECTOR3_BYTES;
        } else {
            // An existing frame is copied as it is, even if the other vectors are transformed.
            attributes.Convert(GR_FVF_TANGENT_FRAME, VECTOR3_BYTES,
                               [](u8 * out, const u8 * in) { std::memcpy(out, in, VECTOR3_BYTES); });
        }
        attributes.ConvertTwoTexSets(0x0100);
        attributes.ConvertTwoTexSets(0x0400);
        attributes.ConvertTwoTexSets(0x1000);
        attributes.ConvertTwoTexSets(0x4000);
    }
}

template <class Dest, class Source, class Transform>
static inline void ConvertVertexArray(Dest destFvf, Source sourceFvf, Transform transform, u8 * dest,
                                      const u8 * source, u32 count, const GrMatrix * matrices) {
    // Without this, count - 1 would wrap round to 4294967295.
    if (!count) return;
    // The last vertex is converted without access to the bytes after it.
    ConvertVertices<false>(destFvf, sourceFvf, transform, dest, source, count - 1, matrices);
    // The first call has moved both cursors to the last vertex.
    ConvertVertices<true>(destFvf, sourceFvf, transform, dest, source, 1, matrices);
}

struct Converter {
    GrFvf dest;
    GrFvf source;
    bool transform;
    void (*convert)(u8 * dest, const u8 * source, u32 count, const GrMatrix * matrices);
};

// Passes the formats as types, which turns them into constants in the loop, yet keeps a plain
// signature that fits Converter's function pointer.
template <GrFvf DEST, GrFvf SOURCE, bool TRANSFORM>
static void ConvertSpecialized(u8 * dest, const u8 * source, u32 count, const GrMatrix * matrices) {
    ConvertVertexArray(std::integral_constant<GrFvf, DEST>(), std::integral_constant<GrFvf, SOURCE>(),
                       std::bool_constant<TRANSFORM>(), dest, source, count, matrices);
}

template <GrFvf DEST, GrFvf SOURCE, bool TRANSFORM>
static constexpr Converter SPECIALIZED = {DEST, SOURCE, TRANSFORM,
                                          ConvertSpecialized<DEST, SOURCE, TRANSFORM>};

// Format pairs that models, terrain and effects convert every frame.
static constexpr Converter CONVERTERS[] = {
    SPECIALIZED<0x0005, 0x0007, true>,  SPECIALIZED<0x0105, 0x0105, true>,
    SPECIALIZED<0x0101, 0x0103, true>,  SPECIALIZED<0x0105, 0x0107, true>,
    SPECIALIZED<0x0305, 0x0305, true>,  SPECIALIZED<0x0305, 0x0307, true>,
    SPECIALIZED<0x0705, 0x0705, true>,  SPECIALIZED<0x0705, 0x0707, true>,
    SPECIALIZED<0x0F05, 0x0F05, true>,  SPECIALIZED<0x0F05, 0x0F07, true>,
    SPECIALIZED<0x0005, 0x0107, true>,  SPECIALIZED<0x0005, 0x0307, true>,
    SPECIALIZED<0x0005, 0x0707, true>,  SPECIALIZED<0x0005, 0x0F07, true>,
    SPECIALIZED<0x0705, 0x0105, true>,  SPECIALIZED<0x0705, 0x0305, true>,
    SPECIALIZED<0x0105, 0x0305, true>,  SPECIALIZED<0x0141, 0x0135, false>,
    SPECIALIZED<0x0341, 0x0335, false>, SPECIALIZED<0x0341, 0x0337, true>,
    SPECIALIZED<0x0343, 0x0337, false>, SPECIALIZED<0x0741, 0x0735, false>,
    SPECIALIZED<0x0741, 0x0737, true>,  SPECIALIZED<0x0743, 0x0737, false>,
    SPECIALIZED<0x0F41, 0x0F37, true>,  SPECIALIZED<0x0F43, 0x0F37, false>,
    SPECIALIZED<0x0F41, 0x0F35, false>,
};

// The arrays must not overlap: a vector store may overwrite the next four bytes, which could be
// source data not yet read.
void ConvertFvf(void * dest, u32 destFirst, GrFvf destFvf, const void * source, GrFvf sourceFvf, u32 count,
                const GrMatrix * matrices, GrVertexSpace space) {
    bool transform = space == GR_APPLY_MATRICES;
    const u32 stride = GrFvfGetStride(destFvf);
    u8 * out = static_cast<u8 *>(dest) + usize{destFirst} * stride;
    const u8 * in = static_cast<const u8 *>(source);
    if (destFvf == sourceFvf && !transform) return MemCopy(out, in, usize{count} * stride);
    // Dropping the groups loses the link from vertex to matrix, so the matrices must be applied
    // now. Equal formats lose nothing and have already returned above.
    transform |= sourceFvf & GR_FVF_GROUP && !(destFvf & GR_FVF_GROUP);
    if (!VERIFY(!transform || !(destFvf & GR_FVF_GROUP))) return;  // the device would transform it again
    if (!transform && !PacksTangentFrame(destFvf, sourceFvf))
        return GrFvfCopy(out, destFvf, in, sourceFvf, count);

    // All three keys must match. A pair missing here still converts, through the general loop
    // below.
    for (const Converter & converter : CONVERTERS)
        if (converter.dest == destFvf && converter.source == sourceFvf && converter.transform == transform)
            return converter.convert(out, in, count, matrices);
    ConvertVertexArray(destFvf, sourceFvf, transform, out, in, count, matrices);
}

void DdiConvertVertices(void * dest, GrFvf destFvf, const void * source, GrFvf sourceFvf, u32 count,
                        const GrMatrix * matrices) {
    ConvertFvf(dest, 0, destFvf, source, sourceFvf, count, matrices, GR_KEEP_VERTEX_SPACE);
}

// --- helpers -----------------------------------------------------------------------------------------

GrFvf GrFvfFromCounts(bool hasNormals, u32 texSets, u32 groupCount) {
    // A single group needs no index in the vertices.
    return GR_FVF_POSITION | GR_FVF_TEXCOORDS(texSets) | (hasNormals ? GR_FVF_NORMAL : 0) |
           (groupCount > 1 ? GR_FVF_GROUP : 0);
}

u32 GrFvfTexCoordOffset(GrFvf fvf, u32 texSet) {
    // Texture sets come last, so the stride without them is the offset of set 0. With position and
    // normal, set 1 starts at 24 + 8 = 32.
    return GrFvfGetStride(fvf & ~GR_FVF_TEXCOORD_MASK) + TEXCOORD_BYTES * texSet;
}

void GrVertexPack(void * dest, const Coord3f * positions, const Coord3f * normals, const f32 * texCoords,
                  u32 texSets, GrFace face, u32 count) {
    u8 * out = static_cast<u8 *>(dest);
    const u32 texBytes = TEXCOORD_BYTES * texSets;
    for (u32 i = 0; i < count; ++i) {
        const Coord3f & n = normals[i];
        MemStore(out, positions[i]);
        // Subtracting from 0 keeps zero components at +0, where a minus sign would give -0.
        MemStore(out + VECTOR3_BYTES, face == GR_BACK_FACE ? Coord3f{0 - n.x, 0 - n.y, 0 - n.z} : n);
        out += 2 * VECTOR3_BYTES;
        // The source index counts floats: with two sets, vertex 3 starts at float 12.
        std::memcpy(out, texCoords + usize{i} * 2 * texSets, texBytes);
        out += texBytes;
    }
}

void GrFvfTransformTexCoords(void * vertices, u32 first, GrFvf fvf, u32 texSet, u32 count,
                             const GrMatrix & matrix) {
    if (!VERIFY(fvf & GR_FVF_TEXCOORD_MASK && texSet < GR_FVF_TEXCOORD_COUNT(fvf))) return;
    const f32(&m)[3][4] = matrix.m;
    // Without flags only the translation counts, and if that is zero, too, the coordinates would
    // not change.
    if (!matrix.flags && m[0][3] == 0 && m[1][3] == 0) return;
    const u32 stride = GrFvfGetStride(fvf);
    u8 * texCoords = static_cast<u8 *>(vertices) + usize{first} * stride + GrFvfTexCoordOffset(fvf, texSet);
    for (; count; --count, texCoords += stride) {
        const Coord2f uv = MemLoad<Coord2f>(texCoords);
        Coord2f transformed;
        // The flags tell which elements matter: none means translation only, scale alone adds the
        // diagonal, and others need the full 2x2 part. With scale 2 and translation 0.5, 0.25
        // becomes 1.
        if (!matrix.flags)
            transformed = {uv.x + m[0][3], uv.y + m[1][3]};
        else if (matrix.flags == GR_MATRIX_SCALE)
            transformed = {m[0][0] * uv.x + m[0][3], m[1][1] * uv.y + m[1][3]};
        else
            transformed = {m[0][0] * uv.x + m[0][1] * uv.y + m[0][3],
                           m[1][0] * uv.x + m[1][1] * uv.y + m[1][3]};
        MemStore(texCoords, transformed);
    }
}

void DdiVertexPlaneDistances(f32 * out, const void * vertices, GrFvf fvf, u32 count,
                             const GrFloat4 * planes) {
    const u32 stride = GrFvfGetStride(fvf);
    const u8 * vertex = static_cast<const u8 *>(vertices);
    for (u32 i = 0; i < count; ++i, vertex += stride) {
        const Coord3f p = MemLoad<Coord3f>(vertex);
        // The vertex's group selects its plane, so planes needs an entry for each group used;
        // without groups, the first serves all vertices. Plane (0, 1, 0, -2) gives 3 for a point
        // with y = 5.
        const f32(&plane)[4] = planes[fvf & GR_FVF_GROUP ? MemLoad<u32>(vertex + GR_FVF_GROUP_OFFSET) : 0].v;
        out[i] = plane[0] * p.x + plane[1] * p.y + plane[2] * p.z + plane[3];
    }
}
