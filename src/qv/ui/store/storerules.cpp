/*
 * Decides how many units of a product may be added to a cart and, when there are none, which
 * refusal to give. Both entry points build a short-lived rules object for one product from the
 * account and the cart, neither of which it changes. The count runs through general checks on
 * chapters and extras first and then goes to a rule for the kind of product, so the order of the
 * checks is part of the rules. The refusal is asked for only after a count of zero and tests the
 * missing requirement again, so a changed requirement has to be changed in both places.
 */
#include "qv/ui/store/storerules.h"
#include <algorithm>
#include <bit>

// Each skill bit is its chapter's bit shifted left by three: 0x1 goes with 0x8, 0x2 with 0x10 and
// 0x4 with 0x20. A test for a chapter itself must apply CHAPTER_MASK to leave the skill bits out.
enum ChapterBits : u32 {  // of StoreAccount::accessMask; the first three also of ConstStore::chapters
    CHAPTER_FIRST = 0x1,
    CHAPTER_SECOND = 0x2,
    CHAPTER_THIRD = 0x4,
    CHAPTER_MASK = 0x7,
    ALLOWS_FIRST_SKILLS = 0x8,
    ALLOWS_SECOND_SKILLS = 0x10,
    ALLOWS_THIRD_SKILLS = 0x20,
    CHAPTER_AND_SKILL_MASK = 0x3F,
};
// Bits of StoreAccount::accessMask2. An account can buy the unique ones only once.
static constexpr u64 UNIQUE_EXTRAS = 0x3'0003'3F80, ALLOWS_EXPANSION_SKILLS = 0x1'0000'0000;
// Leaves out STORE_GROUP_EXPANSION, so the expansion alone does not pass a test for these groups.
static constexpr u32 CHAPTER_GROUPS = STORE_GROUP_FIRST | STORE_GROUP_SECOND | STORE_GROUP_THIRD;

// --- packs

struct StorePack {
    StoreProduct packProduct;  // the products before it are its parts
    u32 partCount;
    u32 minMissingParts;  // with fewer, the parts are cheaper than the pack
    bool isInBundle;      // part of PRODUCT_FESTIVE_PACKS

    // Works only while the parts have the product codes directly before their pack: with a
    // partCount of 3 they are packProduct - 3 to packProduct - 1.
    u32 FirstPart() const { return packProduct - partCount; }
    bool HasPart(u32 product) const { return FirstPart() <= product && product < packProduct; }
};
// The three packs in the bundle have two parts each, which makes the six that GetAddableBundles
// counts on. Adding a pack to the bundle or changing its partCount means changing MAX_OWNED_PARTS
// too.
static constexpr StorePack PACKS[] = {
    {PRODUCT_MILLER_PACK, 2, 1, true},       {PRODUCT_HARVEST_PACK, 2, 1, true},
    {PRODUCT_MOTH_PACK, 2, 1, true},         {PRODUCT_TOLLKEEPER_PACK, 2, 2, false},
    {PRODUCT_DIVER_PACK, 2, 2, false},       {PRODUCT_FALCONER_PACK, 2, 2, false},
    {PRODUCT_BELLFOUNDER_PACK, 2, 2, false}, {PRODUCT_CLOAK_PACK, 3, 2, false},
};

static u32 CountOwned(const StoreAccount & account, u32 product) {
    // A feature of 0 means that the account keeps no count for the product, so it is taken as not
    // owned.
    const u32 feature = ConstStoreGet(product).feature;
    return feature ? account.featureCount(feature) : 0;
}

// Older packs contained the same skills in other combinations.
static bool OwnsSkillsFromOldPacks(const StoreAccount & account, u32 product) {
    const auto owns = [&](u32 other) { return CountOwned(account, other) != 0; };
    switch (product) {
    case PRODUCT_SHARED_SKILLS:
        return owns(PRODUCT_FIRST_SKILLS_OLD) || owns(PRODUCT_SECOND_SKILLS_OLD) ||
               owns(PRODUCT_THIRD_SKILLS_OLD);
    case PRODUCT_FIRST_SKILLS: return owns(PRODUCT_FIRST_SKILLS_OLD);
    case PRODUCT_SECOND_SKILLS: return owns(PRODUCT_SECOND_SKILLS_OLD);
    case PRODUCT_THIRD_SKILLS: return owns(PRODUCT_THIRD_SKILLS_OLD);
    case PRODUCT_ALL_SKILLS:
        // Every code in this range must be owned, either itself or through an old pack. The
        // expansion's skills have no old pack here and must be owned themselves. The recursion
        // stays one level deep as long as PRODUCT_ALL_SKILLS lies outside the range.
        for (u32 skillPack = PRODUCT_FIRST_SKILLS; skillPack <= PRODUCT_EXPANSION_SKILLS; ++skillPack)
            if (!owns(skillPack) && !OwnsSkillsFromOldPacks(account, skillPack)) return false;
        return true;
    default: return false;
    }
}

// The numbers are unsigned, so a plain 2 - 3 would wrap to 4294967295 and look like a huge
// allowance.
static u32 SubtractOrZero(u32 total, u32 subtracted) { return total > subtracted ? total - subtracted : 0; }

// --- rules for one product

namespace {

// Answers for one product at one moment. The counts are read once in the constructor while account
// and cart are kept by reference, so an object must not outlive them or be used after the cart has
// changed.
class ProductRules {
public:
    ProductRules(const StoreAccount & account, const StoreCart & cart, u32 product, u32 ignoredProduct)
        : m_account(account), m_cart(cart), m_product(product), m_ignoredProduct(ignoredProduct),
          m_productRow(ConstStoreGet(product)),
          m_ownedChapterBits(static_cast<u32>(account.accessMask()) & CHAPTER_AND_SKILL_MASK),
          m_ownedExtras(account.accessMask2()), m_countInCart(CountInCart(product)),
          m_ownedCount(GetOwnedCount(product)) {}

    u32 GetAddableCount() const;
    StoreRefusal GetRefusal() const;

private:
    // The ignored product counts as absent, which tells what the cart would allow without it.
    // Look-ups of other products and of groups go through here as well, so they must not call
    // m_cart.GetCount themselves.
    u32 CountInCart(u32 product) const { return product == m_ignoredProduct ? 0 : m_cart.GetCount(product); }
    bool IsInCart(u32 product) const { return CountInCart(product) != 0; }
    bool IsAnyGroupInCart(u32 groupBits) const;
    u32 GetOwnedCount(u32 product) const { return CountOwned(m_account, product); }
    bool IsOwnedOrInCart(u32 product) const { return GetOwnedCount(product) || IsInCart(product); }
    // Skill bits count here too: owned bits of 0x8 are enough, though they contain no chapter bit.
    bool HasAnyChapter() const { return m_ownedChapterBits || IsAnyGroupInCart(STORE_GROUP_ANY); }
    bool UnlocksChapterOwnedOrInCart() const;

    // How many more units can be added, for different kinds of products.
    u32 OneUnlessOwnedOrInCart() const { return m_ownedCount || m_countInCart ? 0 : 1; }
    // Compares with the cart alone: a maxCount of 5 with 2 in the cart gives 3, whatever the
    // account owns.
    u32 GetAddableUpToMax() const { return SubtractOrZero(m_productRow.maxCount, m_countInCart); }
    u32 GetAddableExpansions() const;
    u32 GetAddableTravellerGoods() const;
    u32 GetAddableFeatures() const;
    u32 GetAddableCharacterSlots() const;
    u32 GetAddableSkillPacks(u32 ownershipBit, u32 group) const;
    u32 GetAddableStoragePanes() const;
    u32 GetAddablePacks(const StorePack & pack) const;
    u32 GetAddablePackParts(const StorePack & pack) const;
    u32 GetAddableBundles() const;

    // Members are initialised in this order, and the last two call methods that read m_account,
    // m_cart and m_ignoredProduct. Those three must stay above them.
    const StoreAccount & m_account;
    const StoreCart & m_cart;
    u32 m_product;
    u32 m_ignoredProduct;
    const ConstStore & m_productRow;
    u32 m_ownedChapterBits;
    u64 m_ownedExtras;
    u32 m_countInCart;
    u32 m_ownedCount;
};

}  // namespace

// Tells which chapters and expansion a product brings. Variants are first reduced to their base
// product; a product that brings none gives 0 and so matches no group.
static u32 GetProductGroupBits(u32 product) {
    switch (StoreGetBaseProduct(product)) {
    case PRODUCT_TRAVELLER_EDITION: return STORE_GROUP_FIRST;
    case PRODUCT_SECOND_CHAPTER: return STORE_GROUP_SECOND;
    case PRODUCT_THIRD_CHAPTER: return STORE_GROUP_THIRD;
    case PRODUCT_EXPANSION: return STORE_GROUP_EXPANSION;
    case PRODUCT_FIRST_WITH_EXPANSION:
    case PRODUCT_FIRST_AND_EXPANSION: return STORE_GROUP_FIRST | STORE_GROUP_EXPANSION;
    case PRODUCT_SECOND_AND_EXPANSION: return STORE_GROUP_SECOND | STORE_GROUP_EXPANSION;
    case PRODUCT_THIRD_AND_EXPANSION: return STORE_GROUP_THIRD | STORE_GROUP_EXPANSION;
    case PRODUCT_ALL_CHAPTERS: return CHAPTER_GROUPS;
    case PRODUCT_ALL_AND_EXPANSION: return CHAPTER_GROUPS | STORE_GROUP_EXPANSION;
    default: return 0;
    }
}

bool ProductRules::IsAnyGroupInCart(u32 groupBits) const {
    // Entries are checked with IsInCart again so that the ignored product is skipped. One shared
    // group bit is enough for a match.
    return std::ranges::any_of(m_cart.Entries(), [=, this](const StoreCart::Entry & entry) {
        return IsInCart(entry.product) && (GetProductGroupBits(entry.product) & groupBits);
    });
}

// The product's own entry counts as well: once a product with CHAPTER_SECOND that belongs to
// STORE_GROUP_SECOND is in the cart, no further unit can be added unless it is the ignored
// product. A row without chapters gives false.
bool ProductRules::UnlocksChapterOwnedOrInCart() const {
    return ((m_productRow.chapters & CHAPTER_FIRST) && IsAnyGroupInCart(STORE_GROUP_FIRST)) ||
           ((m_productRow.chapters & CHAPTER_SECOND) && IsAnyGroupInCart(STORE_GROUP_SECOND)) ||
           ((m_productRow.chapters & CHAPTER_THIRD) && IsAnyGroupInCart(STORE_GROUP_THIRD)) ||
           (m_productRow.chapters & m_ownedChapterBits);
}

u32 ProductRules::GetAddableCount() const {
    if (!m_productRow.isForSale) return 0;
    // Must come before the check for unlocked chapters, which would refuse these products to an
    // owner of a single chapter. Owned bits of 0x1 are still accepted, but 0x3 has two chapters
    // and gives 0.
    if (m_product == PRODUCT_ALL_CHAPTERS || m_product == PRODUCT_ALL_AND_EXPANSION)
        return std::popcount(m_ownedChapterBits & CHAPTER_MASK) > 1 || IsAnyGroupInCart(CHAPTER_GROUPS)
                   ? 0
                   : GetAddableUpToMax();
    if (UnlocksChapterOwnedOrInCart()) return 0;
    if (StoreGetBaseProduct(m_product) == PRODUCT_TRAVELLER_EDITION) return GetAddableUpToMax();
    // Here a chapter in the cart does not help but blocks: the account must already have one of
    // the bits.
    if (m_product == PRODUCT_STARTER)
        return m_ownedChapterBits && !IsAnyGroupInCart(STORE_GROUP_ANY) && !m_ownedCount ? GetAddableUpToMax()
                                                                                         : 0;
    // Relies on the three products having consecutive codes. Masking with CHAPTER_GROUPS removes
    // the expansion's bit, so the second chapter's product is blocked by STORE_GROUP_SECOND but
    // not by the first chapter in the cart.
    if (m_product >= PRODUCT_FIRST_AND_EXPANSION && m_product <= PRODUCT_THIRD_AND_EXPANSION)
        return IsInCart(PRODUCT_EXPANSION) ||
                       IsAnyGroupInCart(GetProductGroupBits(m_product) & CHAPTER_GROUPS)
                   ? 0
                   : GetAddableUpToMax();
    // Blocks only if the same bit is granted by the product, already owned and unique. Extras
    // outside UNIQUE_EXTRAS can be bought again.
    if (m_productRow.extras & m_ownedExtras & UNIQUE_EXTRAS) return 0;
    // The result serves as yes or no only; after a yes, the number comes from GetAddableFeatures
    // below.
    if (m_productRow.extras == STORE_EXPANSION && !GetAddableExpansions()) return 0;
    if (m_productRow.extras == STORE_TALES && !(m_ownedChapterBits & CHAPTER_MASK) &&
        !IsAnyGroupInCart(CHAPTER_GROUPS))
        return 0;
    if (m_productRow.extras == STORE_TRAVELLER_GOODS) return GetAddableTravellerGoods();
    return GetAddableFeatures();
}

u32 ProductRules::GetAddableExpansions() const {
    // A product that brings its own chapter needs no other, but must not meet a second expansion
    // or first chapter in the cart.
    if (m_productRow.chapters) return !IsInCart(PRODUCT_EXPANSION) && !IsAnyGroupInCart(STORE_GROUP_FIRST);
    for (const StoreProduct product :
         {PRODUCT_FIRST_WITH_EXPANSION, PRODUCT_FIRST_AND_EXPANSION, PRODUCT_SECOND_AND_EXPANSION,
          PRODUCT_THIRD_AND_EXPANSION, PRODUCT_ALL_AND_EXPANSION})
        if (IsInCart(product)) return 0;
    // The expansion by itself needs a chapter, owned or in the same cart; a skill bit is not
    // enough.
    return (m_ownedChapterBits & CHAPTER_MASK) || IsAnyGroupInCart(CHAPTER_GROUPS);
}

u32 ProductRules::GetAddableTravellerGoods() const {
    // Without a chapter of its own the product needs the first chapter on the account. Having it
    // in the cart is not enough, and GetRefusal applies the same test.
    const bool isAllowed =
        m_productRow.chapters ? !IsInCart(PRODUCT_FIRST_WITH_EXPANSION) : m_ownedChapterBits & CHAPTER_FIRST;
    return isAllowed ? GetAddableUpToMax() : 0;
}

u32 ProductRules::GetAddableFeatures() const {
    // Packs and their parts are found through the table first, so a new row in PACKS needs no case
    // in the switch.
    for (const StorePack & pack : PACKS) {
        if (m_product == pack.packProduct) return GetAddablePacks(pack);
        if (pack.HasPart(m_product)) return GetAddablePackParts(pack);
    }
    switch (m_product) {
    case PRODUCT_CHARACTER_SLOT: return GetAddableCharacterSlots();
    case PRODUCT_FIRST_SKILLS_OLD:
    case PRODUCT_SECOND_SKILLS_OLD:
    case PRODUCT_THIRD_SKILLS_OLD: return OneUnlessOwnedOrInCart();
    case PRODUCT_SHARED_SKILLS:
    case PRODUCT_ALL_UPGRADES: return GetAddableSkillPacks(0, STORE_GROUP_ANY);
    case PRODUCT_FIRST_SKILLS: return GetAddableSkillPacks(ALLOWS_FIRST_SKILLS, STORE_GROUP_FIRST);
    case PRODUCT_SECOND_SKILLS: return GetAddableSkillPacks(ALLOWS_SECOND_SKILLS, STORE_GROUP_SECOND);
    case PRODUCT_THIRD_SKILLS: return GetAddableSkillPacks(ALLOWS_THIRD_SKILLS, STORE_GROUP_THIRD);
    case PRODUCT_EXPANSION_SKILLS: return GetAddableSkillPacks(0, STORE_GROUP_EXPANSION);
    case PRODUCT_ALL_SKILLS:
        // Unlike the single skill packs, this one needs no chapter.
        return OwnsSkillsFromOldPacks(m_account, m_product) ? 0 : OneUnlessOwnedOrInCart();
    case PRODUCT_NAME_CHANGE:
    case PRODUCT_MAKEOVER:
    case PRODUCT_NAME_CHANGE_AND_MAKEOVER:
    case PRODUCT_MERCENARY:
    case PRODUCT_FULL_MAKEOVER:
        return HasAnyChapter() && m_ownedCount + m_countInCart < m_productRow.maxCount
                   ? SubtractOrZero(m_productRow.maxCount, m_ownedCount)
                   : 0;
    case PRODUCT_STORAGE_PANE:
    case PRODUCT_THREE_STORAGE_PANES:
    case PRODUCT_ALL_STORAGE_PANES: return GetAddableStoragePanes();
    case PRODUCT_FESTIVE_PACKS: return GetAddableBundles();
    default: return GetAddableUpToMax();
    }
}

// Each chapter after the first one includes two slots, which do not count towards the maxCount.
u32 ProductRules::GetAddableCharacterSlots() const {
    constexpr u32 SLOTS_PER_CHAPTER = 2;
    if (!HasAnyChapter()) return 0;
    // The expansion counts as a chapter. An account with three chapters and 5 slots has 2 * (3 -
    // 1) = 4 included, so 1 was bought.
    const u32 ownedChapterCount = static_cast<u32>(std::popcount(m_ownedChapterBits & CHAPTER_MASK)) +
                                  ((m_ownedExtras & STORE_EXPANSION) != 0);
    const u32 boughtSlots =
        SubtractOrZero(m_ownedCount, SLOTS_PER_CHAPTER * SubtractOrZero(ownedChapterCount, 1));
    return boughtSlots + m_countInCart < m_productRow.maxCount ? m_productRow.maxCount - boughtSlots : 0;
}

// A chapter's skills need the chapter, or the pack with all skills in the cart.
u32 ProductRules::GetAddableSkillPacks(u32 ownershipBit, u32 group) const {
    if (OwnsSkillsFromOldPacks(m_account, m_product)) return 0;
    // The expansion's bit is in accessMask2 and needs its own branch. The ownershipBit is read
    // only in the last one, which is why callers pass 0 with the other two groups.
    const bool ownsChapter = group == STORE_GROUP_ANY         ? m_ownedChapterBits != 0
                             : group == STORE_GROUP_EXPANSION ? (m_ownedExtras & ALLOWS_EXPANSION_SKILLS) != 0
                                                              : (m_ownedChapterBits & ownershipBit) != 0;
    return ownsChapter || IsAnyGroupInCart(group) || IsInCart(PRODUCT_ALL_SKILLS) ? OneUnlessOwnedOrInCart()
                                                                                  : 0;
}

u32 ProductRules::GetAddableStoragePanes() const {
    constexpr u32 PANES_PER_PACK = 3;
    if (!HasAnyChapter()) return 0;
    // Single panes and packs share one total, over account and cart. With 2 panes and one pack it
    // is 2 + 3 = 5, so one more pack fits and makes 8; from 6 on none does.
    const u32 paneCount = GetOwnedCount(PRODUCT_STORAGE_PANE) + CountInCart(PRODUCT_STORAGE_PANE) +
                          PANES_PER_PACK * (GetOwnedCount(PRODUCT_THREE_STORAGE_PANES) +
                                            CountInCart(PRODUCT_THREE_STORAGE_PANES));
    const bool hasAllPanes = IsOwnedOrInCart(PRODUCT_ALL_STORAGE_PANES);
    // The product with all panes is offered only while there is no other pane, owned or in the
    // cart.
    if (m_product == PRODUCT_ALL_STORAGE_PANES) return paneCount || hasAllPanes ? 0 : 1;
    if (hasAllPanes) return 0;
    if (m_product == PRODUCT_STORAGE_PANE) return SubtractOrZero(m_productRow.maxCount, paneCount);
    // packs that still fit
    return paneCount < PANES_PER_PACK ? 2 : paneCount < 2 * PANES_PER_PACK ? 1 : 0;
}

u32 ProductRules::GetAddablePackParts(const StorePack & pack) const {
    // A part is refused once something that contains it is owned or in the cart: its pack or, for
    // packs in the bundle, the bundle.
    if (!HasAnyChapter() || (pack.isInBundle && IsOwnedOrInCart(PRODUCT_FESTIVE_PACKS)) ||
        IsOwnedOrInCart(pack.packProduct))
        return 0;
    return OneUnlessOwnedOrInCart();
}

u32 ProductRules::GetAddablePacks(const StorePack & pack) const {
    if (!HasAnyChapter() || (pack.isInBundle && IsOwnedOrInCart(PRODUCT_FESTIVE_PACKS))) return 0;
    u32 missingParts = 0;
    // Parts in the cart count as present, like owned ones. With one of two parts present, one is
    // missing: enough for a minMissingParts of 1, too few for 2.
    for (u32 part = pack.FirstPart(); part < pack.packProduct; ++part) missingParts += !IsOwnedOrInCart(part);
    return missingParts >= pack.minMissingParts ? OneUnlessOwnedOrInCart() : 0;
}

u32 ProductRules::GetAddableBundles() const {
    constexpr u32 MAX_OWNED_PARTS = 5;  // of six
    if (!HasAnyChapter()) return 0;
    // An owned pack counts as its two parts. Two owned packs and one part of the third make 5, and
    // the bundle is still offered; the sixth part ends that. Anything from the bundle in the cart
    // refuses it at once, however little is owned.
    u32 ownedParts = 0;
    for (const StorePack & pack : PACKS) {
        if (!pack.isInBundle) continue;
        if (IsInCart(pack.packProduct)) return 0;
        ownedParts += pack.partCount * (GetOwnedCount(pack.packProduct) != 0);
        for (u32 part = pack.FirstPart(); part < pack.packProduct; ++part) {
            if (IsInCart(part)) return 0;
            ownedParts += GetOwnedCount(part) != 0;
        }
    }
    return ownedParts <= MAX_OWNED_PARTS ? OneUnlessOwnedOrInCart() : 0;
}

// Expects that GetAddableCount has returned 0. If the requirement tested here is met, the cause
// lies elsewhere, such as a reached maximum, and the answer is the general STORE_NOT_AVAILABLE.
StoreRefusal ProductRules::GetRefusal() const {
    const auto refuseUnless = [](bool isAllowed, StoreRefusal refusal) {
        return isAllowed ? STORE_NOT_AVAILABLE : refusal;
    };
    // Repeats the condition of GetAddableSkillPacks, including the pack with all skills as a
    // substitute for the chapter.
    const auto refuseWithoutChapter = [&](bool isOwned, u32 group) {
        return refuseUnless(isOwned || IsAnyGroupInCart(group) || IsInCart(PRODUCT_ALL_SKILLS),
                            STORE_NEEDS_ITS_CHAPTER);
    };
    switch (StoreGetBaseProduct(m_product)) {
    case PRODUCT_EXPANSION:
    case PRODUCT_TALES:
        return refuseUnless((m_ownedChapterBits & CHAPTER_MASK) || IsAnyGroupInCart(CHAPTER_GROUPS),
                            STORE_NEEDS_ANY_CHAPTER);
    case PRODUCT_STARTER:
        return refuseUnless((m_ownedChapterBits & CHAPTER_MASK) || IsAnyGroupInCart(STORE_GROUP_ANY),
                            STORE_NEEDS_ANY_CHAPTER);
    case PRODUCT_TRAVELLER_GOODS:
        return refuseUnless(m_ownedChapterBits & CHAPTER_FIRST, STORE_NEEDS_FIRST_CHAPTER);
    case PRODUCT_SHARED_SKILLS:
    case PRODUCT_ALL_UPGRADES: return refuseWithoutChapter(m_ownedChapterBits != 0, STORE_GROUP_ANY);
    case PRODUCT_FIRST_SKILLS:
        return refuseWithoutChapter(m_ownedChapterBits & ALLOWS_FIRST_SKILLS, STORE_GROUP_FIRST);
    case PRODUCT_SECOND_SKILLS:
        return refuseWithoutChapter(m_ownedChapterBits & ALLOWS_SECOND_SKILLS, STORE_GROUP_SECOND);
    case PRODUCT_THIRD_SKILLS:
        return refuseWithoutChapter(m_ownedChapterBits & ALLOWS_THIRD_SKILLS, STORE_GROUP_THIRD);
    case PRODUCT_EXPANSION_SKILLS:
        return refuseWithoutChapter((m_ownedExtras & ALLOWS_EXPANSION_SKILLS) != 0, STORE_GROUP_EXPANSION);
    case PRODUCT_CHARACTER_SLOT:
    case PRODUCT_NAME_CHANGE:
    case PRODUCT_MAKEOVER:
    case PRODUCT_NAME_CHANGE_AND_MAKEOVER:
    case PRODUCT_MERCENARY:
    case PRODUCT_FULL_MAKEOVER:
    case PRODUCT_STORAGE_PANE:
    case PRODUCT_FESTIVE_PACKS: return refuseUnless(HasAnyChapter(), STORE_NEEDS_ANY_CHAPTER);
    default: break;
    }
    // Packs and parts have no case above, so they are looked up in PACKS, as in
    // GetAddableFeatures.
    const bool isClothes = std::ranges::any_of(PACKS, [this](const StorePack & pack) {
        return m_product == pack.packProduct || pack.HasPart(m_product);
    });
    return isClothes ? refuseUnless(HasAnyChapter(), STORE_NEEDS_ANY_CHAPTER) : STORE_NOT_AVAILABLE;
}

u32 StoreRuleGetAddableCount(const StoreAccount & account, const StoreCart & cart, u32 product,
                             u32 ignoredProduct) {
    // The range is checked before the object is built, because its constructor already looks up
    // the product's row.
    return product < STORE_ENTRIES ? ProductRules(account, cart, product, ignoredProduct).GetAddableCount()
                                   : 0;
}

StoreRefusal StoreRuleGetRefusal(const StoreAccount & account, const StoreCart & cart, u32 product) {
    constexpr u32 MAX_CART_UNITS = 128;
    u32 units = 0;
    // Adds up units, not entries: 127 units pass and 128 are refused. A full cart is reported
    // first, even for a product code out of range.
    for (const StoreCart::Entry & entry : cart.Entries()) units += entry.count;
    if (units >= MAX_CART_UNITS) return STORE_CART_FULL;
    if (product >= STORE_ENTRIES) return STORE_NOT_AVAILABLE;
    // With STORE_PRODUCT_NONE as the ignored product, units already in the cart count against the
    // limits.
    const ProductRules rules(account, cart, product, STORE_PRODUCT_NONE);
    return rules.GetAddableCount() ? STORE_MAY_ADD : rules.GetRefusal();
}
