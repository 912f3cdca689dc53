// Texture modifications, and the queues of those that cannot be applied yet.
#include "base/rtl/log.h"
#include "engine/gr/img/imgadj.h"
#include "engine/gr/img/imgmip.h"
#include "engine/gr/img/imgscale.h"
#include "engine/gr/tex/grtex2dint.h"

// --- Budget -------------------------------------------------------------------------------------------

static constexpr u32 FRAME_BUDGET = 60;  // small modifications per frame
static constexpr u32 LARGE_SIDE = 64;
// Only charged for alpha blending: six such blends use up the 60 of a frame, while a blend from a
// 64x64 source costs 1.
static constexpr u32 LARGE_BLT_COST = 10;

static u32 s_modificationCost;
static u32 s_modificationBudget = FRAME_BUDGET;

void GrTextureLimitModifications(bool isLimited) { s_modificationBudget = isLimited ? FRAME_BUDGET : ~0u; }
void GrTexture2dData::ResetModificationCost() { s_modificationCost = 0; }

static GrTexture2dData::TexturesWithMods & GetTexturesWithMods() {
    static GrTexture2dData::TexturesWithMods s_list;
    return s_list;
}

// --- Queues -------------------------------------------------------------------------------------------

void GrTexture2dData::ApplyOrQueueChange(const GrTextureChange & change, GrTexture2dData * source) {
    // The two queue entries of a modification stand for two different textures, and ProcessMods
    // finds the other one by comparing the target with itself.
    if (!VERIFY(source != this)) return;
    if (source) source->EnsureBits(GR_NO_WAIT);
    // Removing a level adds nothing to the cost, so the budget does not hold it back.
    const bool isWithinBudget =
        change.type == GrModType::REMOVE_LEVEL || s_modificationCost < s_modificationBudget;
    if (isWithinBudget && IsReady() && (!source || source->IsReady()))
        ApplyChange(change, source);
    else
        QueueChange(change, source);
}

void GrTexture2dData::QueueChange(const GrTextureChange & change, GrTexture2dData * source) {
    if (!VERIFY(!IsRenderTarget() && (!source || !source->IsRenderTarget()))) return;
    auto * mod = new GrTextureMod;
    mod->change = change;
    // This reference keeps the source's data alive until the modification is applied or discarded,
    // even if its last owner goes away before.
    mod->source.Set(source);
    const auto addToQueue = [mod](GrTextureMod::QueueEntry * entry, GrTexture2dData * data) {
        entry->mod = mod;
        entry->data = data;
        if (!data) return;
        data->m_mods.LinkTail(entry);
        GetTexturesWithMods().LinkTail(data);
    };
    // The modification waits in both queues, so that it sees the source after the source's earlier
    // changes and before its later ones.
    addToQueue(&mod->targetEntry, this);
    addToQueue(&mod->sourceEntry, source);
    ReleaseDeviceCopies();  // the changed rectangle is not known yet
}

void GrTexture2dData::ApplyChange(const GrTextureChange & change, GrTexture2dData * source) {
    switch (change.type) {
    case GrModType::ADJUST_COLOR: return ApplyColorAdjustment(change.adjustment);
    case GrModType::BLT: return ApplyBlt(source, change.blt);
    case GrModType::COPY: return ApplyCopy(source);
    case GrModType::REMOVE_LEVEL: return ApplyRemoveLevel(change.notifiesDevices);
    case GrModType::TINT: return ApplyTint(change.tint);
    case GrModType::UNPACK: return ApplyUnpack(change.isLowerMask);
    }
}

// The target of a COPY is a new clone, which only becomes ready by the copy.
static bool IsReadyFor(const GrTextureMod & mod, const GrTexture2dData * data, bool isReady) {
    return isReady || (mod.change.type == GrModType::COPY && mod.targetEntry.data == data);
}

// Applies queued modifications from the head, each only when it is first in the queues of both its
// textures and both are ready. Returning early leaves this texture in the list, so that a later
// frame goes on. Waiting ignores the budget.
void GrTexture2dData::ProcessMods(GrFileWait wait) {
    if (m_mods.IsEmpty()) return m_modLink.Unlink();
    // Deleting a modification may release the last reference to this object.
    const GrRef keepAlive(this);
    while (GrTextureMod::QueueEntry * entry = m_mods.Head()) {
        GrTextureMod * mod = entry->mod;
        if (!IsReadyFor(*mod, this, m_ready) || (!wait && s_modificationCost >= s_modificationBudget)) return;
        GrRef<GrTexture2dData> otherTexture(mod->targetEntry.data == this ? mod->source.Get()
                                                                          : mod->targetEntry.data);
        if (otherTexture) {
            if (wait) otherTexture->FinishRead();
            const bool isFirst = otherTexture->m_mods.Head() && otherTexture->m_mods.Head()->mod == mod;
            // Example: A waits for a blt from B, and B has a tint queued before that blt. The
            // nested call applies the tint, then finds the blt first in both queues and applies it
            // too. Back here, the queue of A has changed.
            if (!isFirst && wait)
                otherTexture->ProcessMods(GR_WAIT_FOR_FILE);  // applies the modifications before it
            // If the nested call applied the modification, entry is already deleted, so only its
            // address may be compared here, not its contents.
            if (m_mods.Head() != entry) continue;             // this may have included `mod`
            // The entry is still queued, so the modification exists and the other queue cannot be
            // empty.
            if (otherTexture->m_mods.Head()->mod != mod ||
                !IsReadyFor(*mod, otherTexture.Get(), otherTexture->m_ready))
                return;
        }
        mod->targetEntry.data->ApplyChange(mod->change, mod->source.Get());
        delete mod;
        // The next modification of the other texture may have been waiting only for this one.
        if (otherTexture) otherTexture->ProcessMods(wait);
    }
    m_modLink.Unlink();
}

// Data leaves the list as soon as its queue is empty, also if another texture's modifications emptied it. The others
// keep their order for the next frame.
void GrTexture2dData::ProcessPendingMods() {
    TexturesWithMods & pending = GetTexturesWithMods();
    TexturesWithMods processedTextures;
    while (!pending.IsEmpty() && s_modificationCost < s_modificationBudget) {
        GrTexture2dData * data = pending.Head();
        // Moved before it is processed, so that a texture that has to go on waiting does not block
        // the head, and is taken only once per frame. Afterwards, data may be destroyed.
        processedTextures.LinkTail(data);
        data->ProcessMods(GR_NO_WAIT);
    }
    pending.Splice(processedTextures, nullptr, nullptr, LIST_LINK_AFTER);
}

// Called when the last owner is removed. Cancels modifications whose result is not used any more.
void GrTexture2dData::DiscardUnusedMods() {
    while (GrTextureMod::QueueEntry * entry = m_mods.Tail()) {
        GrTextureMod * mod = entry->mod;
        const GrTexture2dData * target = mod->targetEntry.data;
        // Goes backwards, since a result may be needed by a later modification. If this texture
        // has a tint and then a blt to a target with an owner, the blt is still needed, and the
        // loop stops before it reaches the tint.
        const bool isUnused =
            target == this || (!target->m_ownerCount && target->m_mods.Tail() == &mod->targetEntry);
        if (!isUnused) return;
        delete mod;
    }
    m_modLink.Unlink();
}

// --- Modifications ------------------------------------------------------------------------------------

bool GrTexture2dData::CanModify() const {
    return m_hasContent && VERIFY(m_flags & GR_TEXTURE_ENABLE_MODIFICATION && !IsRenderTarget());
}

void GrTexture2dData::ApplyColorAdjustment(const GrColorAdjustment & adjustment) {
    if (!CanModify() || !m_bits) return;
    // Parts with default values are skipped. The rest goes into one matrix, so the pixels are only
    // processed once.
    const GrColorAdjustment none;
    ImgColorMatrix matrix;
    ImgMatrixIdentity(&matrix);
    if (adjustment.brightness != none.brightness || adjustment.contrast != none.contrast)
        ImgMatrixBrightnessContrast(adjustment.brightness, adjustment.contrast, &matrix);
    if (adjustment.hue != none.hue || adjustment.saturation != none.saturation ||
        adjustment.value != none.value)
        ImgMatrixHueSaturation(adjustment.hue, adjustment.saturation, adjustment.value, &matrix);
    ImgAdjustColors(m_bits, m_format, m_dims, m_levels, matrix);
    MarkDirty({0, 0, m_dims.x, m_dims.y});
    ++s_modificationCost;
}

static u32 ClipEnd(u32 end, u32 start, u32 sourceSide, u32 destSide, u32 destStart) {
    // The sum has 64 bits, as 32 could overflow. Example: copying 8 to 40 from a side of 64 to
    // position 16 of a side of 32 gives min(40, 64, 32 + 8 - 16) = 24, so 16 texels fill 16 to 32.
    return static_cast<u32>(std::min<u64>({end, sourceSide, u64{destSide} + start - destStart}));
}

// Clips the source rectangle to both textures. False: it is empty.
static bool ClipBlt(GrModBlt * blt, Coord2u destDims, Coord2u sourceDims) {
    Coord2u & destPos = blt->destPos;
    GrRectu & rect = blt->sourceRect;
    // Keeps ClipEnd from going below the start: position 50 on a side of 32 becomes 32, the end
    // then equals the start at most, and the rectangle is empty.
    destPos = {std::min(destPos.x, destDims.x), std::min(destPos.y, destDims.y)};
    rect.x1 = ClipEnd(rect.x1, rect.x0, sourceDims.x, destDims.x, destPos.x);
    rect.y1 = ClipEnd(rect.y1, rect.y0, sourceDims.y, destDims.y, destPos.y);
    return rect.x0 < rect.x1 && rect.y0 < rect.y1;
}

void GrTexture2dData::ApplyBlt(GrTexture2dData * source, GrModBlt blt) {
    if (!CanModify() || !VERIFY(m_ready && source->m_ready && !source->IsRenderTarget())) return;
    if (!source->m_hasContent || !VERIFY(source->m_bits)) return;
    if (!m_levels || blt.sourceLevel >= source->m_levels) {
        LogMsg(LOG_ERROR, "ProcessBlt(): Level offset beyond available level data");
        return;
    }
    const Coord2u sourceDims = ImgCalcLevelDims(source->m_dims, blt.sourceLevel);
    if (!ClipBlt(&blt, m_dims, sourceDims)) {
        LogMsg(LOG_ERROR, "ProcessBlt(): Rectangle entirely outside bounds");
        return;
    }

    const GrRectu & rect = blt.sourceRect;
    const bool coversAll = m_dims == sourceDims && rect == GrRectu{0, 0, sourceDims.x, sourceDims.y};
    const bool isFirstWrite = !m_bits;
    // Zeros are needed if the blt leaves some pixels unwritten, or has flags, since blending reads
    // the old pixels.
    if (isFirstWrite && !AllocBits(coversAll && !blt.bltFlags ? 0 : MEM_FLAG_ZERO)) return;
    const ImgBltDest to = {m_bits, nullptr, m_format, nullptr};
    const ImgBltSource from = {source->m_bits + blt.sourceLevel, nullptr, source->m_format, nullptr};
    // Example: a source with 5 levels, read from level 1, provides 4. If this texture has 6, the
    // last two are generated below.
    const u32 levels = std::min(source->m_levels - blt.sourceLevel, m_levels);
    const u32 passes =
        coversAll ? ImgBlt(to, from, m_dims, levels, blt.bltFlags)
                  : ImgBltRect(to, blt.destPos, m_dims, from, rect, sourceDims, m_levels, blt.bltFlags);
    if (coversAll && levels < m_levels) ImgMipGenerate(m_bits, m_format, m_dims, levels, m_levels);
    GrImageReportSlowBlt("ProcessBlt()", passes, m_format, source->m_format, blt.bltFlags);

    if (isFirstWrite)
        ReleaseDeviceCopies();
    else if (blt.sourceLevel)
        MarkDirty({0, 0, m_dims.x, m_dims.y});
    else
        MarkDirty({blt.destPos.x, blt.destPos.y, blt.destPos.x + rect.x1 - rect.x0,
                   blt.destPos.y + rect.y1 - rect.y0});
    // Other blts are free. The size is that of the source's level 0, even if a smaller level was
    // copied.
    if (blt.bltFlags & GR_BLT_ALPHA_BLEND)
        s_modificationCost +=
            source->m_dims.x > LARGE_SIDE || source->m_dims.y > LARGE_SIDE ? LARGE_BLT_COST : 1;
}

void GrTexture2dData::ApplyCopy(GrTexture2dData * source) {
    if (!VERIFY(m_flags & GR_TEXTURE_ENABLE_MODIFICATION && !IsRenderTarget())) return;
    // The old pixels go first, because SetDescription replaces the format and size that they were
    // allocated for.
    MemFree(std::exchange(m_bits, nullptr));
    SetDescription(source->m_format, source->m_dims, source->m_levels, source->m_levels);
    m_hasContent = source->m_hasContent;
    // A source without pixels gives a clone without pixels, which is ready all the same.
    if (source->m_bits) CopyBits(source->m_bits, source->m_levels);
    m_ready = true;
    ReleaseDeviceCopies();
}

void GrTexture2dData::ApplyRemoveLevel(bool notifiesDevices) {
    if (!CanModify()) return;
    const Coord2u block = ImgFmtGetBlockSize(m_format);
    // A side of one block cannot be halved: 4x64 in DXT1 is refused, even if more levels are left.
    if (m_levels <= 1 || m_dims.x == block.x || m_dims.y == block.y) {
        LogMsg(LOG_ERROR, "ProcessRemoveLevel(): Attempted to remove last level");
        return;
    }
    // Level 1 becomes the new level 0: 64x32 with 4 levels turns into 32x16 with 3. Both values
    // are updated before ImgRealloc, which gets the new ones.
    --m_levels;
    m_dims = ImgCalcLevelDims(m_dims, 1);
    if (m_bits) m_bits = ImgRealloc(m_bits, m_format, m_dims, m_levels);
    if (notifiesDevices) ReleaseDeviceCopies();
}

void GrTexture2dData::ApplyTint(u32 color) {
    if (!CanModify() || !m_bits) return;
    // Maps 0 to 255 onto 0 to 1, so 0xFF leaves a channel unchanged and 0x80 gives about 0.5. Bits
    // 24 to 31 are not used.
    const auto getChannel = [=](u32 shift) { return static_cast<f32>(color >> shift & 0xFF) / 255; };
    ImgColorMatrix matrix;
    ImgMatrixIdentity(&matrix);
    ImgMatrixScale(getChannel(0), getChannel(8), getChannel(16), &matrix);
    ImgAdjustColors(m_bits, m_format, m_dims, m_levels, matrix);
    MarkDirty({0, 0, m_dims.x, m_dims.y});
    ++s_modificationCost;
}

void GrTexture2dData::ApplyUnpack(u32 isLowerMask) {
    if (!CanModify() || !m_bits) return;
    ImgUnpack(m_bits, m_format, m_dims, m_levels, isLowerMask);
    MarkDirty({0, 0, m_dims.x, m_dims.y});
    ++s_modificationCost;
}
