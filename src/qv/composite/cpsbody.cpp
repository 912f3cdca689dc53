#include "qv/composite/cpsbody.h"
#include "base/archive/file.h"
#include "base/archive/filepath.h"
#include "base/rtl/owner.h"
#include "engine/gr/tex/grtex2d.h"
#include "engine/map/map.h"
#include "qv/const/constchar.h"
#include "qv/const/constcolor.h"
#include "qv/download/dn.h"
#include <algorithm>
#include <array>
#include <utility>

static TList<CComposite, &CComposite::waiting> s_waiting;

// --- Who it is ----------------------------------------------------------------------------------------

f32 CpsGetBodyScale(u32 appearance) {
    const auto height = static_cast<i32>(CharCliAppearanceGetSlot(CHAR_APPEARANCE_HEIGHT, appearance));
    return 1 + 0.015f * static_cast<f32>(height);
}

static u32 Choice(CharAppearance slot, u32 appearance, u32 count) {
    return CharCliAppearanceGetSlot(slot, appearance) % count;
}
static u32 ColorOf(CharAppearance slot, u32 appearance, ConstBodyColors (*choices)(u32 race)) {
    const ConstBodyColors colors = choices(Choice(CHAR_APPEARANCE_RACE, appearance, CONST_RACES));
    return colors.colors[Choice(slot, appearance, colors.count)].argb;
}

static bool IsWomanIn(u32 appearance) { return CharCliAppearanceGetSlot(CHAR_APPEARANCE_SEX, appearance); }
bool CComposite::IsWoman() const { return IsWomanIn(m_appearance); }

CComposite::CComposite(u32 appearance, const Coord3f & position)
    : m_isPerson(true), m_appearance(appearance),
      m_model(ModelLoad(FilePath(ConstBodyGet(IsWomanIn(appearance)).file), position, 0)) {
    ModelSetScale(m_model, CpsGetBodyScale(appearance));
    Refresh();
}

CComposite::CComposite(u32 modelFile, u32 dyeTexture, f32 scale, const Coord3f & position)
    : m_isPerson(false), m_model(ModelLoad(FilePath(modelFile), position, 0)) {
    ModelSetScale(m_model, scale);
    if (!dyeTexture) return;
    const HandleOwner<HGrTexture> texture = GrTextureCreateFromFile(FilePath(dyeTexture), 0);
    ModelSetBlitTexture(m_model, MODEL_BLIT_DYE, texture);
}

CComposite::~CComposite() {
    for (const Thing & thing : m_held) HandleCloseSafe(thing.model);
    HandleClose(m_model);
}

void CComposite::SetAppearance(u32 appearance) {
    const u32 height = CharCliAppearanceMakeSlot(CHAR_APPEARANCE_HEIGHT, ~0u);
    const u32 changes = std::exchange(m_appearance, appearance) ^ appearance;
    ModelSetScale(m_model, CpsGetBodyScale(appearance));
    if (!(changes & ~height)) return;
    for (Piece & piece : m_worn) piece = {.file = ~0u};  // its colours may be others
    Refresh();
}

// --- What they wear -----------------------------------------------------------------------------------

void CComposite::SetItem(u32 slot, const CpsItem & item) {
    m_items[slot] = item;
    Refresh();
}
void CComposite::ClearItems() {
    for (CpsItem & item : m_items) item = {};
    Refresh();
}
void CComposite::SetPartMask(u32 shown) {
    if (std::exchange(m_partMask, shown) != shown) Refresh();
}

void CComposite::SetTabard(const GuildTabard * tabard, u32 teamColor) {
    m_hasCape = true;
    m_hasTabard = tabard;
    m_tabard = tabard ? *tabard : GuildTabard{};
    m_teamColor = teamColor;
    m_worn[CPS_PART_CAPE] = {};
    Refresh();
}
void CComposite::ClearTabard() {
    if (std::exchange(m_hasCape, false)) Refresh();
}

// Nothing while the file is missing: what is below shows until it comes.
CComposite::Piece CComposite::PieceOf(const CpsItem & item, u32 file) {
    if (!file) return {};
    if (FileExists(nullptr, file)) return {file, item.color, item.flags};
    DnRequestFiles(1, &file, 0);
    if (!waiting.IsLinked()) s_waiting.LinkTail(this);
    return {};
}

// One that is there, until his own has come: nobody goes without a head.
CComposite::Piece CComposite::FindFace() {
    const auto & faces = ConstBodyGet(IsWoman()).faces;
    const Piece own = PieceOf({}, faces[Choice(CHAR_APPEARANCE_FACE, m_appearance, CONST_FACES)]);
    if (own.file) return own;
    const auto other = std::ranges::find_if(faces, [](u32 file) { return FileExists(nullptr, file); });
    return other == std::end(faces) ? Piece{} : Piece{*other};
}

CComposite::Piece CComposite::FindClothes(CpsSlot slot, u32 index) {
    const CpsItem & item = m_items[slot];
    const ConstComposite & row = ConstCompositeGet(item.compositeId);
    if (row.slot != slot) return {};
    return PieceOf(item, (IsWoman() ? row.women : row.men).pieces[index]);
}

CComposite::Piece CComposite::FindPart(CpsPart part) {
    static constexpr struct {
        CpsPart part;
        CpsSlot slot;
        CpsSlot costume;
    } CLOTHES[] = {{CPS_PART_TORSO, CPS_SLOT_TORSO, CPS_SLOT_COSTUME},
                   {CPS_PART_LEGS, CPS_SLOT_LEGS, CPS_SLOT_COSTUME},
                   {CPS_PART_FEET, CPS_SLOT_FEET, CPS_SLOT_COSTUME},
                   {CPS_PART_HANDS, CPS_SLOT_HANDS, CPS_SLOT_COSTUME},
                   {CPS_PART_HEADGEAR, CPS_SLOT_HEAD, CPS_SLOT_COSTUME_HEAD}};
    if (!(m_partMask >> part & 1)) return {};
    const ConstBody & body = ConstBodyGet(IsWoman());
    switch (part) {
    case CPS_PART_FACE: return FindFace();
    case CPS_PART_HAIR: {
        for (const CpsSlot slot : {CPS_SLOT_COSTUME_HEAD, CPS_SLOT_HEAD}) {
            if (!FindClothes(slot, 0).file) continue;
            if (ConstCompositeGet(m_items[slot].compositeId).hidesHair && m_partMask >> CPS_PART_HEADGEAR & 1)
                return {};
            break;
        }
        return {body.hairStyles[Choice(CHAR_APPEARANCE_HAIR_STYLE, m_appearance, CONST_HAIR_STYLES)]};
    }
    case CPS_PART_CAPE: return m_hasCape ? PieceOf({}, body.cape) : Piece{};
    default: break;
    }
    for (u32 i = 0; i < ArrayLength(CLOTHES); ++i) {
        if (CLOTHES[i].part != part) continue;
        const u32 index = i < COMPOSITE_PIECES ? i : 0;
        if (const Piece piece = FindClothes(CLOTHES[i].costume, index); piece.file) return piece;
        if (const Piece piece = FindClothes(CLOTHES[i].slot, 0); piece.file) return piece;
        if (part != CPS_PART_HEADGEAR) return {body.skin.pieces[index]};
    }
    return {};
}

using Dyed = std::array<u32, 3>;  // a file, its colour, the item's flags
static CpsShared<Dyed, 128> s_dyed;

void CpsReleaseDyed() { s_dyed.Release(); }

static void Dye(HModel model, u32 skin, u32 modelFile, u32 color, u32 itemFlags) {
    if (!color || ConstItemColorIsIdentity(color, itemFlags)) return;
    const Dyed dyed = {modelFile, color, itemFlags};
    if (const HandleOwner<HGrTexture> known = s_dyed.Find(dyed))
        return ModelSetBlitTexture(model, MODEL_BLIT_DYE, known, skin);
    HandleOwner<HGrTexture> own, file;
    if (!ModelGetBlitTexture(model, MODEL_BLIT_DYE, own.Out(), file.Out(), skin)) return;
    GrTextureAdjustColor(own, ConstItemColorGetShift(color, itemFlags));
    s_dyed.Keep(dyed, own);
}

void CComposite::Wear(CpsPart part, const Piece & piece) {
    if (std::exchange(m_worn[part], piece) == piece) return;
    if (!piece.file) return ModelSetSkin(m_model, part, nullptr, 0, nullptr);
    const u32 colors[] = {ColorOf(CHAR_APPEARANCE_SKIN_COLOR, m_appearance, ConstColorSkinGetChoices),
                          ColorOf(CHAR_APPEARANCE_HAIR_COLOR, m_appearance, ConstColorHairGetChoices)};
    ModelSetSkin(m_model, part, FilePath(piece.file), ArrayLength(colors), colors);
    Dye(m_model, part, piece.file, piece.color, piece.flags);
    constexpr u32 WHAT_PEOPLE_MIRROR = 1;
    if (const HandleOwner<HGrTexture> surroundings = MapCubeMapGet(WHAT_PEOPLE_MIRROR))
        ModelSetBlitTexture(m_model, MODEL_BLIT_CUBE, surroundings, part);
    if (part != CPS_PART_CAPE) return;
    const HandleOwner<HGrTexture> tabard = CpsTabardTexture(m_hasTabard ? &m_tabard : nullptr, m_teamColor);
    ModelSetBlitTexture(m_model, MODEL_BLIT_TABARD, tabard, part);
}

// Weapons and shields, and whatever is a model by itself. Of a pair, the empty hand holds the second one.
void CComposite::Hold(u32 slot) {
    const bool isSecond = slot == CPS_SLOT_OFF_HAND && !m_items[slot].compositeId && !m_items[slot].modelFile;
    const CpsItem & item = m_items[isSecond ? u32{CPS_SLOT_MAIN_HAND} : slot];
    const ConstComposite & row = ConstCompositeGet(item.compositeId);
    const bool isHand = slot <= CPS_SLOT_OFF_HAND;
    const u32 file = item.modelFile && !isSecond    ? item.modelFile
                     : row.kind == COMPOSITE_WEAPON ? row.men.pieces[isSecond]
                                                    : 0;
    const bool isShown = m_partMask >> (isHand ? CPS_PART_HELD : CPS_PART_HEADGEAR) & 1;
    const Piece piece = isShown ? PieceOf(item, file) : Piece{};
    Thing & thing = m_held[slot];
    if (thing.piece == piece) return;
    if (const HModel previous = std::exchange(thing.model, nullptr)) {
        ModelUnlink(m_model, thing.key, previous);
        HandleClose(previous);
    }
    thing.piece = piece;
    if (!piece.file) return;
    thing.model = ModelLoad(FilePath(piece.file), {}, 0);
    thing.key = ModelGetAttachKey(thing.model);
    Dye(thing.model, MODEL_NO_SKIN, piece.file, piece.color, piece.flags);
    ModelLink(m_model, thing.key, thing.model, 0);
}

void CComposite::Refresh() {
    waiting.Unlink();
    for (u32 part = 0; m_isPerson && part < CPS_PART_HELD; ++part)
        Wear(static_cast<CpsPart>(part), FindPart(static_cast<CpsPart>(part)));
    for (u32 slot = 0; slot < CPS_SLOTS; ++slot) Hold(slot);
}

void CpsUpdate(f32 seconds) {
    constexpr f32 PAUSE = 0.25f;  // between looks into the archive
    static f32 s_pause = 0;
    if (s_waiting.IsEmpty()) return;
    s_pause -= seconds;
    if (s_pause > 0) return;
    s_pause = PAUSE;
    TList<CComposite, &CComposite::waiting> now;
    while (CComposite * composite = s_waiting.PopHead()) now.LinkTail(composite);
    while (CComposite * composite = now.PopHead()) composite->Refresh();
}
