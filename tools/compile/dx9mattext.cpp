/*
 * Compiles the text form of a material into a binary image of up to three chunks. MaterialCompile
 * lets a MaterialWriter read the text line by line into counts, layers and a Dx9sSource, and then
 * write these out. Each Line splits one line into words and shares the writer's error string. The
 * first error stays there, ends the line and the reading, and keeps the image from being written.
 * Passes refer to programs and samplers by index, so these have to be defined above them.
 */
#include "tools/compile/dx9mattext.h"
#include "engine/gr/dx9/dx9shader.h"
#include "tools/compile/dx9writer.h"
#include "tools/compile/shadertext.h"
#include <cstdlib>
#include <sstream>

// Lies outside the 0 to 11 that a header can give, so "sort 0" differs from no sort at all.
const u32 SORT_UNSET = 0xFF;
const u32 SORT_OPAQUE = 1;  // file codes, which the engine maps to sort groups
const u32 SORT_TRANSLUCENT = 9;
const u32 HEADER_TRANSLUCENT = 0x80;

// A word of the text form and the number it becomes in the image.
struct Keyword {
    const char * name;
    u32 value;
};

// Write puts the cube bits from bit 16 up into the same word, so these flags have to stay below
// 0x10000.
static const Keyword HEADER_FLAGS[] = {{"bump", 0x1},
                                       {"lit", 0x2},
                                       {"tangents", 0x8},
                                       {"biased", 0x10},
                                       {"constant", 0x20},
                                       {"normals", 0x40},
                                       {"translucent", HEADER_TRANSLUCENT},
                                       {"ordered", 0x100}};

static const Keyword LAYER_OPS[] = {
    {"load", 0},         {"load_if_alpha", 1},        {"load_if_not_alpha", 2},    {"add", 3},
    {"add_by_alpha", 4}, {"add_current_by_alpha", 5}, {"blend_alpha", 6},          {"blend_inv_alpha", 7},
    {"blend_color", 8},  {"blend_inv_color", 9},      {"blend_premultiplied", 10}, {"add_by_inv_alpha", 11},
    {"modulate", 12},    {"modulate_2x", 13},         {"modulate_inv", 14},        {"screen", 15}};

// Each value is a bit of its own, so that TakeFlags can join them.
static const Keyword LAYER_FLAGS[] = {
    {"add_arg", 0x1},        {"modulate_arg", 0x2},  {"modulate_2x_arg", 0x200000}, {"constant_color", 0x4},
    {"constant_alpha", 0x8}, {"vertex_color", 0x10}, {"vertex_alpha", 0x20},        {"clamp_u", 0x40},
    {"clamp_v", 0x80},       {"transform", 0x400},   {"projected", 0x800},          {"anisotropic", 0x1000},
    {"mip_linear", 0x10000}, {"hard_alpha", 0x20000}};

// Stored in the same field as the number of a vertex set, so a layer has either the one or the
// other.
static const Keyword LAYER_SETS[] = {{"position", static_cast<u32>(GR_COORDS_POSITION)},
                                     {"normal", static_cast<u32>(GR_COORDS_NORMAL)},
                                     {"reflection", static_cast<u32>(GR_COORDS_REFLECT)}};

static const Keyword BLENDS[] = {{"zero", D3DBLEND_ZERO},          {"one", D3DBLEND_ONE},
                                 {"srccolor", D3DBLEND_SRCCOLOR},  {"invsrccolor", D3DBLEND_INVSRCCOLOR},
                                 {"srcalpha", D3DBLEND_SRCALPHA},  {"invsrcalpha", D3DBLEND_INVSRCALPHA},
                                 {"destcolor", D3DBLEND_DESTCOLOR}};

static const Keyword COMPARES[] = {{"less", D3DCMP_LESS},
                                   {"lessequal", D3DCMP_LESSEQUAL},
                                   {"greater", D3DCMP_GREATER},
                                   {"greaterequal", D3DCMP_GREATEREQUAL}};

// TakeCoords puts the space from bit 4 up into the same word, so these values have four bits.
static const Keyword VECTORS[] = {{"set0", 0},
                                  {"set1", 1},
                                  {"set2", 2},
                                  {"set3", 3},
                                  {"set4", 4},
                                  {"set5", 5},
                                  {"set6", 6},
                                  {"set7", 7},
                                  {"eye", VS_VECTOR_EYE},
                                  {"half_angle", VS_VECTOR_HALF_ANGLE},
                                  {"to_light", VS_VECTOR_TO_LIGHT},
                                  {"normal", VS_VECTOR_NORMAL},
                                  {"position", VS_VECTOR_POSITION},
                                  {"depth", VS_VECTOR_DEPTH},
                                  {"none", VS_TEX_NONE}};

static const Keyword SPACES[] = {{"object", VS_SPACE_OBJECT},
                                 {"tangent", VS_SPACE_TANGENT},
                                 {"view", VS_SPACE_VIEW},
                                 {"world", VS_SPACE_WORLD}};

// These bits share a word with the vector and the space and must not overlap them.
static const Keyword COORD_STEPS[] = {{"projected", VS_TEX_PROJECTED},     {"three", VS_TEX_XYZ},
                                      {"unit_square", VS_TEX_UNIT_SQUARE}, {"reflect", VS_TEX_REFLECT},
                                      {"matrix2d", VS_TEX_MATRIX_2D},      {"matrix3d", VS_TEX_MATRIX_3D},
                                      {"to_color", VS_TEX_TO_COLOR},       {"swap_xw", VS_TEX_SWAP_XW}};

static const Keyword FEATURES[] = {{"color", VS_FEATURE_COLOR},
                                   {"dual", VS_FEATURE_DUAL_LIGHTING},
                                   {"facing", VS_FEATURE_FACING},
                                   {"wrapped", VS_FEATURE_WRAPPED},
                                   {"half_color", VS_FEATURE_HALF_COLOR}};

static const Keyword PASS_FLAGS[] = {{"cull_ccw", DX_PASS_CULL_CCW},
                                     {"cull_cw", DX_PASS_CULL_CW},
                                     {"no_color", DX_PASS_NO_COLOR},
                                     {"alpha_only", DX_PASS_ALPHA_ONLY},
                                     {"depth_less_equal", DX_PASS_DEPTH_LESS_EQUAL},
                                     {"no_depth_test", DX_PASS_NO_DEPTH_TEST},
                                     {"no_depth_write", DX_PASS_NO_DEPTH_WRITE},
                                     {"fog_black", DX_PASS_FOG_BLACK},
                                     {"fog_grey", DX_PASS_FOG_GREY},
                                     {"fog_white", DX_PASS_FOG_WHITE},
                                     {"perturbation", DX_PASS_PERTURBATION},
                                     {"tex_transforms", DX_PASS_TEX_TRANSFORMS}};

// The major version is in the high byte. Two words give 0x200: whether a version is for pixels or
// vertices depends on its place in the technique line.
static const Keyword VERSIONS[] = {{"vs_1_1", 0x101}, {"vs_2_0", 0x200}, {"ps_2_0", 0x200}};

//===== one line =====

template <usize N>
static bool Find(const Keyword (&words)[N], const std::string & name, u32 * value) {
    // Compares whole words, with case. Without a match *value stays as it was.
    for (const Keyword & word : words) {
        if (name != word.name) continue;
        *value = word.value;
        return true;
    }
    return false;
}

namespace {
// Reads a line word by word. After the first error the line counts as ended, so that all loops end.
class Line {
public:
    // Cuts off the comment from ';' on and loads the first word. From then on m_word is the next
    // word not yet taken, which lets callers look at it before they take it.
    Line(const std::string & text, std::string * error)
        : m_words(text.substr(0, text.find(';'))), m_error(error) {
        Next();
    }

    // An empty word means the end of the text or an earlier error, and callers needn't tell them
    // apart.
    bool IsDone() const { return m_word.empty(); }
    // Only the first message is kept, since later ones tend to follow from it.
    void Fail(const std::string & message) {
        if (m_error->empty()) *m_error = message;
        m_word.clear();
    }
    std::string Take() {
        if (m_word.empty()) Fail("unexpected end of line");
        std::string taken = m_word;
        Next();
        return taken;
    }
    // Leaves a word that doesn't match, so callers can try one keyword after another.
    bool TakeIf(const char * word) {
        if (m_word != word) return false;
        Next();
        return true;
    }
    // Accepts decimal, 0x and, with a leading 0, octal numbers, so 010 is 8.
    u32 TakeNumber(u32 limit) {  // below the limit
        const char * text = m_word.c_str();
        char * end = nullptr;
        // Words that don't start with a digit get the limit as value. That refuses "-1", which
        // strtoull would wrap to a huge number, and keeps the next line from reading *end while it
        // is null. For "7x", end stops at the x, which is refused too.
        const u64 value = isdigit(static_cast<u8>(*text)) ? std::strtoull(text, &end, 0) : limit;
        if (value >= limit || *end) {
            Fail("expected a number below " + std::to_string(limit) + ", not '" + m_word + "'");
            return 0;
        }
        Next();
        return static_cast<u32>(value);
    }
    // Gives 0 if the word is not in the table, and the error tells that apart from a real 0.
    template <usize N>
    u32 TakeWord(const Keyword (&words)[N]) {
        u32 value = 0;
        if (Find(words, m_word, &value))
            Next();
        else
            Fail("unexpected '" + m_word + "'");
        return value;
    }
    template <usize N>
    u32 TakeFlags(const Keyword (&words)[N]) {  // takes all flags that follow
        u32 flags = 0, value;
        // Stops at the first word that is not in the table and leaves it there. In "flags bump lit
        // sets 2" it returns 0x3, and the header goes on with "sets".
        for (; Find(words, m_word, &value); Next()) flags |= value;
        return flags;
    }
    u32 TakeName(const std::vector<std::string> & names) {  // returns its index
        const auto found = std::find(names.begin(), names.end(), m_word);
        if (found == names.end())
            Fail("'" + m_word + "' is not defined above");
        else
            Next();
        return static_cast<u32>(found - names.begin());
    }

private:
    void Next() {
        // At the end of the stream >> leaves the string alone, so without this the last word would
        // come again and loops would not end.
        m_word.clear();
        if (m_error->empty()) m_words >> m_word;
    }
    std::istringstream m_words;
    std::string m_word;
    std::string * m_error;
};
}  // namespace

//===== the file =====

class MaterialWriter {
public:
    void Read(const std::string & text);
    std::vector<u8> Write() const;
    // Empty as long as all went well. Every Line of this writer has a pointer to it.
    std::string error;
    u32 lineNumber = 0;

private:
    // All fields are u32, so that Write can go through them with one kind of member pointer.
    struct Layer {
        u32 op, set, transform, flags, slot;
    };

    void ReadLine(Line & line, std::istringstream & text);
    void ReadHeader(Line & line);
    void ReadLayer(Line & line);
    void ReadSampler(Line & line);
    void ReadProgram(Line & line, std::istringstream & text);
    void ReadTechnique(Line & line);
    void ReadPass(Line & line);
    void ReadPassField(Line & line, Dx9sSource::Pass * pass);

    // Zeros are what a text without a material line gets. m_cubes has a bit for each number given
    // after "cube".
    u32 m_sets = 0, m_textures = 0, m_transforms = 0, m_sort = SORT_UNSET, m_flags = 0, m_cubes = 0;
    std::vector<Layer> m_layers;
    // An index here is also the index in m_source.samplers or m_source.programs, so names and
    // entries have to be added in the same order.
    std::vector<std::string> m_samplerNames, m_programNames;
    Dx9sSource m_source;
};

// The parameter holds the whole text of the material.
void MaterialWriter::Read(const std::string & allTextures) {
    std::istringstream text(allTextures);
    std::string rawLine;
    // An error ends the loop at once, so lineNumber stays at the line to report.
    while (error.empty() && std::getline(text, rawLine)) {
        lineNumber++;
        Line line(rawLine, &error);
        if (!line.IsDone()) ReadLine(line, text);
        // Whatever the line's reader left is an error. This also catches unknown first words,
        // since ReadLine takes none of them.
        if (!line.IsDone()) line.Fail("unexpected '" + line.Take() + "'");
    }
    // The game would ignore an invalid block and draw the layers instead, with no more than a log message.
    const std::vector<u32> block = Dx9sWrite(m_source);
    // Reads the block back with the parser for such blocks. This happens without techniques too,
    // so an empty block must pass as well.
    Dx9sFile file;
    if (error.empty() && !Dx9sParse(block.data(), static_cast<u32>(block.size() * sizeof(u32)), &file))
        error = "a pass has no pixel program, or a limit is exceeded: the game could not load the file";
}

// Only a program needs the stream, because its body is on the lines that follow.
void MaterialWriter::ReadLine(Line & line, std::istringstream & text) {
    if (line.TakeIf("material"))
        ReadHeader(line);
    else if (line.TakeIf("layer"))
        ReadLayer(line);
    else if (line.TakeIf("sampler"))
        ReadSampler(line);
    else if (line.TakeIf("program"))
        ReadProgram(line, text);
    else if (line.TakeIf("technique"))
        ReadTechnique(line);
    else if (line.TakeIf("pass"))
        ReadPass(line);
}

// Fields may come in any order. The limits are exclusive: up to 16 textures, 8 sets and 8
// transforms, a sort from 0 to 11, and cubes from 0 to 15. A repeated field replaces the value
// before it, but each "cube" adds a bit.
void MaterialWriter::ReadHeader(Line & line) {
    while (!line.IsDone()) {
        if (line.TakeIf("textures"))
            m_textures = line.TakeNumber(17);
        else if (line.TakeIf("sets"))
            m_sets = line.TakeNumber(9);
        else if (line.TakeIf("transforms"))
            m_transforms = line.TakeNumber(9);
        else if (line.TakeIf("sort"))
            m_sort = line.TakeNumber(12);
        else if (line.TakeIf("cube"))
            m_cubes |= 1u << line.TakeNumber(16);
        else if (line.TakeIf("flags"))
            m_flags = line.TakeFlags(HEADER_FLAGS);
        else
            return;
    }
}

void MaterialWriter::ReadLayer(Line & line) {
    // The operation comes first and is required. Without further words the layer has set 0, no
    // transform, no flags and slot 0.
    Layer layer = {line.TakeWord(LAYER_OPS), 0, DDI_INVALID_ID, 0, 0};
    while (!line.IsDone()) {
        if (line.TakeIf("slot"))
            layer.slot = line.TakeNumber(16);
        else if (line.TakeIf("transform"))
            layer.transform = line.TakeNumber(8);
        else if (line.TakeIf("flags"))
            layer.flags = line.TakeFlags(LAYER_FLAGS);
        else if (line.TakeIf("set"))
            layer.set = line.TakeNumber(8);
        else if (line.TakeIf("generated"))
            layer.set = line.TakeWord(LAYER_SETS);
        else
            break;
    }
    m_layers.push_back(layer);
}

void MaterialWriter::ReadSampler(Line & line) {
    // Without further words, filtering is linear within a level and picks the nearest level. The
    // states are a map, so "trilinear" replaces the last entry. "point" replaces all of them, so
    // "clamp" goes after it.
    Dx9sSource::Sampler sampler = {0,
                                   {{D3DSAMP_MAGFILTER, D3DTEXF_LINEAR},
                                    {D3DSAMP_MINFILTER, D3DTEXF_LINEAR},
                                    {D3DSAMP_MIPFILTER, D3DTEXF_POINT}}};
    m_samplerNames.push_back(line.Take());
    while (!line.IsDone()) {
        if (line.TakeIf("slot"))
            sampler.layer = line.TakeNumber(16);
        else if (line.TakeIf("trilinear"))
            sampler.states[D3DSAMP_MIPFILTER] = D3DTEXF_LINEAR;
        else if (line.TakeIf("point"))
            sampler.states = {{D3DSAMP_MAGFILTER, D3DTEXF_POINT}, {D3DSAMP_MINFILTER, D3DTEXF_POINT}};
        else if (line.TakeIf("clamp"))
            sampler.states[D3DSAMP_ADDRESSU] = sampler.states[D3DSAMP_ADDRESSV] = D3DTADDRESS_CLAMP;
        else if (line.TakeIf("clamp_v"))
            sampler.states[D3DSAMP_ADDRESSV] = D3DTADDRESS_CLAMP;
        else
            break;
    }
    m_source.samplers.push_back(sampler);
}

// Takes lines from the stream that Read is going through, so Read continues after "end". It has to
// count them too, or later errors would name the wrong line.
void MaterialWriter::ReadProgram(Line & line, std::istringstream & text) {
    std::string body, rawLine;
    const u32 first = lineNumber;
    m_programNames.push_back(line.Take());
    while (std::getline(text, rawLine)) {
        lineNumber++;
        // A Line of its own finds "end" despite indentation or a comment behind it. Other lines go
        // to the assembler as they are.
        if (Line(rawLine, &error).TakeIf("end")) break;
        body += rawLine + "\n";
    }
    const ShaderAssembled shader = ShaderAssemble(body.c_str());
    if (!shader.error.empty()) {
        // The assembler's errors are about the whole body, so they are reported at the line with
        // the program's name.
        lineNumber = first;
        return line.Fail("program " + m_programNames.back() + ": " + shader.error);
    }
    Dx9sSource::Program program = {shader.tokens, {}};
    // Packs the registers of each constant into one word: 4 registers from number 8 on give
    // 0x00040008.
    for (const ShaderUse & use : shader.uses)
        program.constants.emplace_back(use.name, use.count << 16 | use.first);
    m_source.programs.push_back(std::move(program));
}

void MaterialWriter::ReadTechnique(Line & line) {
    // Without versions the pixel programs are 2.0 and the vertex programs 1.1. If both are given,
    // the pixel version comes first.
    Dx9sSource::Technique technique = {line.Take(), 0x200, 0x101, {}};
    if (!line.IsDone()) technique.pixelVersion = line.TakeWord(VERSIONS);
    if (!line.IsDone()) technique.vertexVersion = line.TakeWord(VERSIONS);
    m_source.techniques.push_back(std::move(technique));
}

// "eye/view+reflect+three"
static u32 TakeCoords(Line & line) {
    std::string text = line.Take(), error;
    // Has to be known before the '/' is replaced, since a step could follow the vector just as
    // well as a space.
    const bool hasSpace = text.find('/') != std::string::npos;
    std::replace(text.begin(), text.end(), '+', ' ');
    std::replace(text.begin(), text.end(), '/', ' ');
    // The example above is now "eye view reflect three" and can be read like a line. It has an
    // error string of its own, which is handed to the outer line at the end so that this one stops
    // too.
    Line parts(text, &error);
    u32 word = parts.TakeWord(VECTORS);
    if (hasSpace) word |= parts.TakeWord(SPACES) << 4;
    word |= parts.TakeFlags(COORD_STEPS);
    if (!parts.IsDone()) parts.Fail("unknown coordinate step '" + parts.Take() + "'");
    if (!error.empty()) line.Fail(error);
    return word;
}

// Reads one field. "coords" adds to coords and transforms together, so both stay equally long, and
// "transform" then changes the entry of the coords before it. Flags are joined, since "transform"
// may have set one already.
void MaterialWriter::ReadPassField(Line & line, Dx9sSource::Pass * pass) {
    if (line.TakeIf("pixel"))
        pass->pixelProgram = line.TakeName(m_programNames);
    else if (line.TakeIf("vertex"))
        pass->vertexProgram = line.TakeName(m_programNames);
    else if (line.TakeIf("sampler"))
        pass->samplers.push_back(line.TakeName(m_samplerNames));
    else if (line.TakeIf("coords"))
        pass->coords.push_back(TakeCoords(line)), pass->transforms.push_back(DDI_INVALID_ID);
    else if (line.TakeIf("transform") && !pass->transforms.empty())
        pass->transforms.back() = line.TakeNumber(8), pass->flags |= DX_PASS_TEX_TRANSFORMS;
    else if (line.TakeIf("features"))
        pass->features = line.TakeFlags(FEATURES);
    else if (line.TakeIf("flags"))
        pass->flags |= line.TakeFlags(PASS_FLAGS);
    else if (line.TakeIf("blend")) {
        // Blending is off unless the pass names factors, the source first and then the
        // destination.
        pass->states[D3DRS_ALPHABLENDENABLE] = 1;
        pass->states[D3DRS_SRCBLEND] = line.TakeWord(BLENDS);
        pass->states[D3DRS_DESTBLEND] = line.TakeWord(BLENDS);
    } else if (line.TakeIf("alpha_test")) {
        pass->states[D3DRS_ALPHATESTENABLE] = 1;
        pass->states[D3DRS_ALPHAFUNC] = line.TakeWord(COMPARES);
        // The reference is compared with 8 bits of alpha, hence 0 to 255.
        pass->states[D3DRS_ALPHAREF] = line.TakeNumber(256);
    } else
        line.Fail("unknown pass field '" + line.Take() + "'");
}

void MaterialWriter::ReadPass(Line & line) {
    Dx9sSource::Pass pass;
    // Fail also ends the line, so Read doesn't complain about the fields that were not read.
    if (m_source.techniques.empty()) return line.Fail("a pass belongs to a technique");
    while (!line.IsDone()) ReadPassField(line, &pass);
    // A pass goes to the technique defined last, so the order of lines decides where it belongs.
    m_source.techniques.back().passes.push_back(std::move(pass));
}

//===== writing =====

static void AddWords(std::vector<u8> * image, const std::vector<u32> & words) {
    // Copies the words in the byte order of this machine.
    const u8 * bytes = reinterpret_cast<const u8 *>(words.data());
    image->insert(image->end(), bytes, bytes + words.size() * 4);
}

// A chunk is its id, the size of the body in bytes without these 8, and the body. The array of 5
// makes the compiler refuse ids that don't have exactly four letters, and the closing zero is not
// written.
static void AddChunk(std::vector<u8> * image, const char (&id)[5], const std::vector<u32> & body) {
    image->insert(image->end(), id, id + 4);
    AddWords(image, {static_cast<u32>(body.size()) * 4});
    AddWords(image, body);
}

std::vector<u8> MaterialWriter::Write() const {
    std::vector<u8> image = {'Y', 'M', 'A', 'T', 4, 0, 0, 0};
    // Sets one bit per texture: 3 textures give 7. At most 16 are allowed, so the shift can't
    // overflow.
    const u32 allTextures = (1u << m_textures) - 1;  // all textures are used at each quality level
    const u32 defaultSort = m_flags & HEADER_TRANSLUCENT ? SORT_TRANSLUCENT : SORT_OPAQUE;
    // A sort given in the text wins over the one that follows from the flags.
    const u32 sort = m_sort == SORT_UNSET ? defaultSort : m_sort;
    // The first word has a byte for each value: 2 sets, 3 textures, 1 transform and sort 1 give
    // 0x01010302.
    AddChunk(&image, "GRMT",
             {m_sets | m_textures << 8 | m_transforms << 16 | sort << 24, m_flags | m_cubes << 16,
              allTextures, allTextures, allTextures, allTextures});

    // The body is the number of layers, five offsets, and then five arrays with one field of all
    // layers each.
    std::vector<u32> stages = {static_cast<u32>(m_layers.size())};
    const u32 arrays = 5, count = stages[0];
    // Each offset counts in bytes from its own place: over the offsets still to come and the
    // arrays before its own. With 2 layers the first is 5 * 4 = 20, the second (4 + 2) * 4 = 24
    // and the last (1 + 8) * 4 = 36.
    for (u32 i = 0; i < arrays; i++) stages.push_back((arrays - i + i * count) * 4);
    // The order of the fields here is the order of the arrays in the image.
    for (u32 Layer::* field : {&Layer::op, &Layer::set, &Layer::transform, &Layer::flags, &Layer::slot})
        for (const Layer & layer : m_layers) stages.push_back(layer.*field);
    // A material without layers or without techniques has no such chunk at all, not an empty one.
    if (count) AddChunk(&image, "GRSN", stages);
    if (!m_source.techniques.empty()) AddChunk(&image, "DX9S", Dx9sWrite(m_source));
    return image;
}

// Gives either the image or an error, and the other one is empty. If the final check of the whole
// block fails, the error names the last line, where reading ended.
MaterialCompiled MaterialCompile(const std::string & text) {
    MaterialWriter writer;
    writer.Read(text);
    if (writer.error.empty()) return {writer.Write(), {}};
    return {{}, "line " + std::to_string(writer.lineNumber) + ": " + writer.error};
}
