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

static TList<CComposite, &CComposite::waitingLink> s_awaitingFiles;

// --- Appearance ---------------------------------------------------------------------------------------

f32 CpsGetBodyScale(u32 appearance) {
    constexpr f32 SCALE_PER_STEP = 0.015f;
    const auto heightSteps = static_cast<i32>(CharCliAppearanceGetSlot(CHAR_APPEARANCE_HEIGHT, appearance));
    return 1 + SCALE_PER_STEP * static_cast<f32>(heightSteps);
}

static u32 GetOptionIndex(CharAppearance slot, u32 appearance, u32 count) {
    return CharCliAppearanceGetSlot(slot, appearance) % count;
}
static u32 GetBodyColor(CharAppearance slot, u32 appearance, ConstBodyColors (*getPalette)(u32 race)) {
    const ConstBodyColors palette = getPalette(GetOptionIndex(CHAR_APPEARANCE_RACE, appearance, CONST_RACES));
    return palette.colors[GetOptionIndex(slot, appearance, palette.count)].argb;
}

static bool IsFemaleAppearance(u32 appearance) {
    return CharCliAppearanceGetSlot(CHAR_APPEARANCE_SEX, appearance);
}
bool CComposite::IsWoman() const { return IsFemaleAppearance(m_appearance); }

CComposite::CComposite(u32 appearance, const Coord3f & position, CpsDetail detail)
    : m_isPerson(true), m_detail(detail), m_appearance(appearance),
      m_model(ModelLoad(FilePath(ConstBodyGet(IsFemaleAppearance(appearance)).file), position)) {
    ModelSetScale(m_model, CpsGetBodyScale(appearance));
    Refresh();
}

CComposite::CComposite(u32 modelFile, u32 dyeTexture, f32 scale, const Coord3f & position)
    : m_isPerson(false), m_model(ModelLoad(FilePath(modelFile), position)) {
    ModelSetScale(m_model, scale);
    if (!dyeTexture) return;
    const HandleOwner<HGrTexture> texture = GrTextureCreateFromFile(FilePath(dyeTexture));
    ModelSetBlitTexture(m_model, MODEL_BLIT_DYE, texture);
}

CComposite::~CComposite() {
    for (const AttachedModel & attached : m_attached) HandleCloseSafe(attached.model);
    HandleClose(m_model);
}

void CComposite::SetAppearance(u32 appearance) {
    const u32 heightMask = CharCliAppearanceMakeSlot(CHAR_APPEARANCE_HEIGHT, ~0u);
    const u32 changedBits = std::exchange(m_appearance, appearance) ^ appearance;
    ModelSetScale(m_model, CpsGetBodyScale(appearance));
    if (!(changedBits & ~heightMask)) return;
    for (DyedFile & part : m_parts)
        part = {.file = ~0u};  // forces an update, since the colours may have changed
    Refresh();
}

// --- Equipment ----------------------------------------------------------------------------------------

void CComposite::SetItem(u32 slot, const CpsItem & item) {
    m_items[slot] = item;
    Refresh();
}
void CComposite::ClearItems() {
    for (CpsItem & item : m_items) item = {};
    Refresh();
}
void CComposite::SetPartMask(u32 visibleParts) {
    if (std::exchange(m_partMask, visibleParts) != visibleParts) Refresh();
}

void CComposite::SetTabard(const GuildTabard * tabard, u32 teamColor) {
    m_hasCape = true;
    m_hasTabard = tabard;
    m_tabard = tabard ? *tabard : GuildTabard{};
    m_teamColor = teamColor;
    m_parts[CPS_PART_CAPE] = {};
    Refresh();
}
void CComposite::ClearTabard() {
    if (std::exchange(m_hasCape, false)) Refresh();
}

// Returns an empty file while it is missing, and requests its download. The part beneath stays visible until then.
CComposite::DyedFile CComposite::FindOrRequestFile(const CpsItem & item, u32 file) {
    if (!file) return {};
    if (FileExists(nullptr, file)) return {file, item.color, item.flags};
    constexpr u32 NO_FLAGS = 0;
    DnRequestFiles(1, &file, NO_FLAGS);
    if (!waitingLink.IsLinked()) s_awaitingFiles.LinkTail(this);
    return {};
}

// Any available face until the chosen one has been downloaded: a body without a head would look broken.
CComposite::DyedFile CComposite::FindFaceFile() {
    const auto & faces = ConstBodyGet(IsWoman()).faces;
    const DyedFile chosenFile =
        FindOrRequestFile({}, faces[GetOptionIndex(CHAR_APPEARANCE_FACE, m_appearance, CONST_FACES)]);
    if (chosenFile.file) return chosenFile;
    const auto availableFile =
        std::ranges::find_if(faces, [](u32 file) { return FileExists(nullptr, file); });
    return availableFile == std::end(faces) ? DyedFile{} : DyedFile{*availableFile};
}

CComposite::DyedFile CComposite::FindClothingFile(CpsSlot slot, u32 pieceIndex) {
    const CpsItem & item = m_items[slot];
    const ConstComposite & row = ConstCompositeGet(item.compositeId);
    if (row.slot != slot) return {};
    return FindOrRequestFile(item, (IsWoman() ? row.women : row.men).pieces[pieceIndex]);
}

CComposite::DyedFile CComposite::FindPartFile(CpsPart part) {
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
    case CPS_PART_FACE: return FindFaceFile();
    case CPS_PART_HAIR: {
        const u32 hairStyle = GetOptionIndex(CHAR_APPEARANCE_HAIR_STYLE, m_appearance, CONST_HAIR_STYLES);
        u32 headgear = 0;
        for (const CpsSlot slot : {CPS_SLOT_HEAD, CPS_SLOT_COSTUME_HEAD})
            if (m_partMask >> CPS_PART_HEADGEAR & 1 && FindClothingFile(slot, 0).file)
                headgear = m_items[slot].compositeId;
        return {ConstCompositeGetHairFile(ConstCompositeGet(headgear), IsWoman(), hairStyle)};
    }
    case CPS_PART_CAPE: return m_hasCape ? FindOrRequestFile({}, body.cape) : DyedFile{};
    default: break;
    }
    for (u32 i = 0; i < ArrayLength(CLOTHES); ++i) {
        if (CLOTHES[i].part != part) continue;
        constexpr u32 FIRST_PIECE = 0;
        const u32 index = i < COMPOSITE_PIECES ? i : FIRST_PIECE;
        if (const DyedFile piece = FindClothingFile(CLOTHES[i].costume, index); piece.file) return piece;
        if (const DyedFile piece = FindClothingFile(CLOTHES[i].slot, FIRST_PIECE); piece.file) return piece;
        if (part != CPS_PART_HEADGEAR) return {body.skin.pieces[index]};
    }
    return {};
}

using DyeKey = std::array<u32, 4>;  // file, colour, item flags, detail
static CpsTextureCache<DyeKey, 128> s_dyedTextures;

void CpsReleaseDyedTextures() { s_dyedTextures.Release(); }

void CComposite::ApplyDye(HModel model, const DyedFile & dyedFile, u32 skin) const {
    const auto [file, color, itemFlags] = dyedFile;
    if (!color || ConstItemColorIsIdentity(color, itemFlags)) return;
    const DyeKey key = {file, color, itemFlags, m_detail};
    if (const HandleOwner<HGrTexture> cached = s_dyedTextures.Find(key))
        return ModelSetBlitTexture(model, MODEL_BLIT_DYE, cached, skin);
    HandleOwner<HGrTexture> texture, fileTexture;
    if (!ModelGetBlitTexture(model, MODEL_BLIT_DYE, texture.Out(), fileTexture.Out(), skin)) return;
    if (m_detail == CPS_DETAIL_REDUCED) GrTextureRemoveLevel(texture, true);
    GrTextureAdjustColor(texture, ConstItemColorGetShift(color, itemFlags));
    s_dyedTextures.Add(key, texture);
}

void CComposite::SetPart(CpsPart part, const DyedFile & dyedFile) {
    if (std::exchange(m_parts[part], dyedFile) == dyedFile) return;
    if (!dyedFile.file) return ModelSetSkin(m_model, part, nullptr, 0, nullptr);  // removes it
    const u32 colors[] = {GetBodyColor(CHAR_APPEARANCE_SKIN_COLOR, m_appearance, ConstColorSkinGetChoices),
                          GetBodyColor(CHAR_APPEARANCE_HAIR_COLOR, m_appearance, ConstColorHairGetChoices)};
    ModelSetSkin(m_model, part, FilePath(dyedFile.file), ArrayLength(colors), colors);
    ApplyDye(m_model, dyedFile, part);
    constexpr u32 CUBE_MAP_FOR_PEOPLE = 1;
    if (const HandleOwner<HGrTexture> cubeMap = MapCubeMapGet(CUBE_MAP_FOR_PEOPLE))
        ModelSetBlitTexture(m_model, MODEL_BLIT_CUBE, cubeMap, part);
    if (part != CPS_PART_CAPE) return;
    const HandleOwner<HGrTexture> tabard =
        CpsGetTabardTexture(m_hasTabard ? &m_tabard : nullptr, m_teamColor, m_detail);
    ModelSetBlitTexture(m_model, MODEL_BLIT_TABARD, tabard, part);
}

// Weapons, shields and other items with their own models. For paired weapons, the second one is in the empty off
// hand.
void CComposite::UpdateAttachedModel(u32 slot) {
    const bool isSecondOfPair =
        slot == CPS_SLOT_OFF_HAND && !m_items[slot].compositeId && !m_items[slot].modelFile;
    const CpsItem & item = m_items[isSecondOfPair ? u32{CPS_SLOT_MAIN_HAND} : slot];
    const ConstComposite & row = ConstCompositeGet(item.compositeId);
    const bool isHand = slot <= CPS_SLOT_OFF_HAND;
    const u32 file = item.modelFile && !isSecondOfPair ? item.modelFile
                     : row.kind == COMPOSITE_WEAPON    ? row.men.pieces[isSecondOfPair]
                                                       : 0;
    const bool isShown = m_partMask >> (isHand ? CPS_PART_HELD : CPS_PART_HEADGEAR) & 1;
    const DyedFile dyedFile = isShown ? FindOrRequestFile(item, file) : DyedFile{};
    AttachedModel & attached = m_attached[slot];
    if (attached.dyedFile == dyedFile) return;
    if (const HModel previous = std::exchange(attached.model, nullptr)) {
        ModelUnlink(m_model, attached.attachKey, previous);
        HandleClose(previous);
    }
    attached.dyedFile = dyedFile;
    if (!dyedFile.file) return;
    attached.model = ModelLoad(FilePath(dyedFile.file), {});
    attached.attachKey = ModelGetAttachKey(attached.model);
    ApplyDye(attached.model, dyedFile);
    ModelLink(m_model, attached.attachKey, attached.model);
}

void CComposite::Refresh() {
    waitingLink.Unlink();
    for (u32 part = 0; m_isPerson && part < CPS_PART_HELD; ++part)
        SetPart(static_cast<CpsPart>(part), FindPartFile(static_cast<CpsPart>(part)));
    for (u32 slot = 0; slot < CPS_SLOTS; ++slot) UpdateAttachedModel(slot);
}

void CpsUpdate(f32 seconds) {
    constexpr f32 CHECK_INTERVAL_SECONDS = 0.25f;  // between checks for missing files
    static f32 s_secondsUntilCheck = 0;
    if (s_awaitingFiles.IsEmpty()) return;
    s_secondsUntilCheck -= seconds;
    if (s_secondsUntilCheck > 0) return;
    s_secondsUntilCheck = CHECK_INTERVAL_SECONDS;
    TList<CComposite, &CComposite::waitingLink> retryList;
    while (CComposite * composite = s_awaitingFiles.PopHead()) retryList.LinkTail(composite);
    while (CComposite * composite = retryList.PopHead()) composite->Refresh();
}
