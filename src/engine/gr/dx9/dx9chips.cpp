// dx9chips.cpp - known GPUs and drivers: their speed classes, and the workarounds that they need.
#include "engine/gr/dx9/dx9adapter.h"

// The rules below use this instead of the vendor id, because one vendor can have several ids:
// 0x10DE and 0x12D2 both give VENDOR_NVIDIA.
enum EVendor : u8 {
    VENDOR_UNKNOWN,
    VENDOR_3DFX,
    VENDOR_3DLABS,
    VENDOR_ATI,
    VENDOR_INTEL,
    VENDOR_MATROX,
    VENDOR_NVIDIA,
    VENDOR_S3,
    VENDOR_SIS
};

static const struct {
    u16 vendorId;
    EVendor vendor;
    const char16_t * name;
} VENDORS[] = {
    {0x121A, VENDOR_3DFX, u""},         {0x3D3D, VENDOR_3DLABS, u"3dlabs"},
    {0x1002, VENDOR_ATI, u"ati"},       {0x8086, VENDOR_INTEL, u"intel"},
    {0x102B, VENDOR_MATROX, u"matrox"}, {0x10DE, VENDOR_NVIDIA, u"nvidia"},
    {0x12D2, VENDOR_NVIDIA, u"nvidia"}, {0x5333, VENDOR_S3, u""},
    {0x1039, VENDOR_SIS, u"sis"},
};

// Assigns ranges of device ids to a chip family. The first matching row applies. Family 0: all other chips.
static const struct {
    // Compared together with the device id, since different vendors may use the same device ids.
    u16 vendorId;
    u16 firstDeviceId;
    // Inclusive. A single chip has the same first and last id.
    u16 lastDeviceId;
    // Unique across all vendors, and used as a key by the two tables below. Each vendor has a
    // contiguous block, such as 8 to 25 for 0x1002, so a range there can cover several families.
    // Whoever renumbers a family must change those tables as well.
    u8 family;
} CHIPS[] = {
    {0x121A, 0x0003, 0x0004, 1},
    {0x121A, 0x0005, 0x0005, 2},
    {0x121A, 0x0007, 0x0007, 3},
    {0x121A, 0x0009, 0x0009, 4},

    {0x3D3D, 0x0004, 0x0005, 5},
    {0x3D3D, 0x1004, 0x1004, 5},
    {0x3D3D, 0x0007, 0x0007, 6},
    {0x3D3D, 0x0009, 0x0009, 6},
    {0x3D3D, 0x0100, 0x0100, 6},
    {0x3D3D, 0x0301, 0x0301, 6},
    {0x3D3D, 0x3D04, 0x3D07, 6},
    {0x3D3D, 0x000A, 0x000A, 7},

    {0x1002, 0x4742, 0x4750, 8},
    {0x1002, 0x4C47, 0x4C54, 8},
    {0x1002, 0x5041, 0x5058, 9},
    {0x1002, 0x5245, 0x534E, 9},
    {0x1002, 0x4C46, 0x4C46, 9},
    {0x1002, 0x4335, 0x4337, 10},
    {0x1002, 0x4337, 0x4337, 11},
    {0x1002, 0x4C59, 0x4C5A, 11},
    {0x1002, 0x4C57, 0x4C57, 12},
    {0x1002, 0x4237, 0x4237, 13},
    {0x1002, 0x4437, 0x4437, 13},
    {0x1002, 0x5159, 0x515A, 13},
    {0x1002, 0xCAB3, 0xCAB3, 13},
    {0x1002, 0x5144, 0x5144, 14},
    {0x1002, 0x5157, 0x5157, 15},
    {0x1002, 0x4242, 0x4242, 16},
    {0x1002, 0x5148, 0x5155, 16},
    {0x1002, 0x4966, 0x496F, 17},
    {0x1002, 0x4C64, 0x4C64, 17},
    {0x1002, 0x4C66, 0x4C66, 17},
    {0x1002, 0x4C67, 0x4C6F, 17},
    {0x1002, 0x514D, 0x516D, 18},
    {0x1002, 0x5833, 0x5838, 18},
    {0x1002, 0x7834, 0x7834, 18},
    {0x1002, 0x5960, 0x5964, 19},
    {0x1002, 0x5940, 0x5942, 19},
    {0x1002, 0x5D44, 0x5D44, 19},
    {0x1002, 0x5C41, 0x5C41, 19},
    {0x1002, 0x5C43, 0x5C43, 19},
    {0x1002, 0x5C61, 0x5C63, 19},
    {0x1002, 0x4150, 0x4152, 20},
    {0x1002, 0x4E44, 0x4E45, 21},
    {0x1002, 0x4E64, 0x4E65, 21},
    {0x1002, 0x4E50, 0x4E50, 21},
    {0x1002, 0x4148, 0x4148, 22},
    {0x1002, 0x4168, 0x4168, 22},
    {0x1002, 0x4E48, 0x4E49, 22},
    {0x1002, 0x4E4A, 0x4E4B, 22},
    {0x1002, 0x4E68, 0x4E6B, 22},
    {0x1002, 0x5B60, 0x5B60, 23},
    {0x1002, 0x5B70, 0x5B70, 23},
    {0x1002, 0x5B64, 0x5B64, 23},
    {0x1002, 0x5B74, 0x5B74, 23},
    {0x1002, 0x3E50, 0x3E50, 24},
    {0x1002, 0x3E70, 0x3E70, 24},
    {0x1002, 0x3E54, 0x3E54, 24},
    {0x1002, 0x3E74, 0x3E74, 24},
    {0x1002, 0x4A48, 0x4A4E, 25},
    {0x1002, 0x4A68, 0x4A6E, 25},
    {0x1002, 0x5548, 0x5554, 25},
    {0x1002, 0x5568, 0x5568, 25},

    {0x8086, 0x7800, 0x7800, 26},
    {0x8086, 0x7120, 0x712A, 27},
    {0x8086, 0x1132, 0x1132, 28},
    {0x8086, 0x2562, 0x2562, 29},
    {0x8086, 0x2582, 0x2582, 30},
    {0x8086, 0x2782, 0x2782, 30},
    {0x8086, 0x2592, 0x2592, 30},
    {0x8086, 0x2792, 0x2792, 30},
    {0x8086, 0x2772, 0x2772, 31},
    {0x8086, 0x2776, 0x2776, 31},
    {0x8086, 0x27A2, 0x27A2, 31},
    {0x8086, 0x27A6, 0x27A6, 31},
    {0x8086, 0x2972, 0x2973, 31},
    {0x8086, 0x29A2, 0x29A3, 32},
    {0x8086, 0x2A02, 0x2A03, 32},
    {0x8086, 0x2992, 0x2993, 32},

    {0x102B, 0x1000, 0x1001, 33},
    {0x102B, 0x0520, 0x0521, 34},
    {0x102B, 0x0525, 0x0525, 35},
    {0x102B, 0x1525, 0x1525, 36},
    {0x102B, 0x1527, 0x1527, 37},
    {0x102B, 0x2527, 0x2527, 37},

    {0x12D2, 0x0018, 0x0019, 38},
    {0x10DE, 0x0020, 0x0020, 39},
    {0x10DE, 0x0028, 0x002D, 40},
    {0x10DE, 0x00A0, 0x00A0, 40},
    {0x10DE, 0x002E, 0x002F, 40},
    {0x10DE, 0x0100, 0x010F, 41},
    {0x10DE, 0x0110, 0x011F, 42},
    {0x10DE, 0x0150, 0x015F, 42},
    {0x10DE, 0x0170, 0x0173, 42},
    {0x10DE, 0x0174, 0x017C, 45},
    {0x10DE, 0x0180, 0x018F, 42},
    {0x10DE, 0x0200, 0x020F, 43},
    {0x10DE, 0x0250, 0x025F, 44},
    {0x10DE, 0x0280, 0x028F, 44},
    {0x10DE, 0x0300, 0x030F, 46},
    {0x10DE, 0x0310, 0x031F, 46},
    {0x10DE, 0x0321, 0x0324, 47},
    {0x10DE, 0x0330, 0x0338, 46},
    {0x10DE, 0x0341, 0x0343, 46},
    {0x10DE, 0x031A, 0x031B, 48},
    {0x10DE, 0x0324, 0x032C, 48},
    {0x10DE, 0x014F, 0x014F, 49},
    {0x10DE, 0x0221, 0x0221, 49},
    {0x10DE, 0x00F3, 0x00F3, 49},
    {0x10DE, 0x0161, 0x0162, 49},
    {0x10DE, 0x0167, 0x0167, 49},
    {0x10DE, 0x0164, 0x0164, 49},
    {0x10DE, 0x00F1, 0x00F2, 50},
    {0x10DE, 0x0140, 0x0148, 50},
    {0x10DE, 0x0040, 0x004E, 51},
    {0x10DE, 0x00F0, 0x00F0, 51},
    {0x10DE, 0x00F9, 0x00F9, 51},
    {0x10DE, 0x00C0, 0x00C1, 51},
    {0x10DE, 0x00C2, 0x00C2, 51},
    {0x10DE, 0x00C8, 0x00C8, 51},
    {0x10DE, 0x00C9, 0x00C9, 51},
    {0x10DE, 0x0091, 0x0092, 52},
    {0x10DE, 0x0099, 0x0099, 52},

    {0x5333, 0x8A20, 0x8A21, 53},
    {0x5333, 0x8A22, 0x8A23, 54},
    {0x5333, 0x8C10, 0x8C12, 54},
    {0x5333, 0x9102, 0x9102, 55},
    {0x1039, 0x6300, 0x6300, 56},

    {0, 1, 1, 57},  // software rendering on the CPU
};

// The ranges don't overlap and must stay so, since DxChipFind doesn't stop at the first match.
// Gaps are intended by the default: family 18 is between the rows 16 to 17 and 19 to 24, so it
// keeps class 2 for both.
static const struct {  // families that are not listed have the highest class, 2
    u8 firstFamily;
    u8 lastFamily;
    // Separate from the pixel class because the two can differ: family 45 has vertex class 0, but
    // pixel class 1.
    u8 vertexClass;
    u8 pixelClass;
} CHIP_CLASSES[] = {
    {13, 15, 1, 0}, {16, 17, 1, 1}, {19, 24, 1, 1}, {26, 29, 0, 0}, {30, 32, 1, 1}, {38, 42, 0, 0},
    {43, 44, 1, 1}, {45, 45, 0, 1}, {46, 46, 1, 1}, {47, 48, 0, 1}, {49, 49, 1, 1}, {57, 57, 1, 1},
};

// As an exclusive end it is above every real driver version, so such a rule has no upper limit.
const u64 NEWEST = ~u64{0};

// Each matching row adds its flags. endVersion: the first driver version without the fault.
static const struct {
    // VENDOR_UNKNOWN is in no row, so chips of unknown vendors get no workarounds.
    EVendor vendor;
    // The range 0 to 255 includes family 0, so these rules also apply to chips of the vendor that
    // are missing in CHIPS.
    u8 firstFamily;  // 0 to 255: any
    u8 lastFamily;
    // Inclusive. With 0, the rule applies to all versions before endVersion.
    u64 firstVersion;
    // Exclusive: a rule from build 5664 to 5673 last applies to 5672, and one from 1240 to 1241
    // applies to a single build. Drivers with the same build number but another major version,
    // such as 4.14.10 and 6.14.10, have rows of their own, because one range over both would
    // include everything in between.
    u64 endVersion;
    // A row can set several flags, and a flag can come from several rows, so the order of the rows
    // doesn't matter.
    u32 flags;
} COMPAT_RULES[] = {
    {VENDOR_ATI, 8, 9, 0, NEWEST, DX_COMPAT_NO_32_BIT_TEXTURES},
    {VENDOR_NVIDIA, 38, 38, 0, NEWEST, 0x20},
    {VENDOR_NVIDIA, 0, 255, 0, DxDriverVersion(6, 0, 0, 0), DX_COMPAT_WINDOWED_DEPTH_16},
    {VENDOR_NVIDIA, 0, 255, DxDriverVersion(4, 13, 1, 1240), DxDriverVersion(4, 13, 1, 1241),
     DX_COMPAT_PLAIN_LOCKS},
    {VENDOR_NVIDIA, 0, 255, DxDriverVersion(5, 13, 1, 1240), DxDriverVersion(5, 13, 1, 1241),
     DX_COMPAT_PLAIN_LOCKS},
    {VENDOR_NVIDIA, 0, 255, 0, DxDriverVersion(6, 13, 10, 4072), DX_COMPAT_TARGETS_NEED_DEPTH},
    {VENDOR_NVIDIA, 41, 43, 0, NEWEST, DX_COMPAT_NO_DXT1_ALPHA},
    {VENDOR_NVIDIA, 43, 43, 0, NEWEST, DX_COMPAT_NO_BUMP_ENV},
    {VENDOR_NVIDIA, 41, 44, 0, NEWEST, DX_COMPAT_NO_CLIP_PLANES},
    {VENDOR_NVIDIA, 0, 255, 0, NEWEST, 0x1000000},
    {VENDOR_ATI, 13, 15, 0, NEWEST, DX_COMPAT_NO_ANISOTROPY},
    {VENDOR_NVIDIA, 46, 48, DxDriverVersion(4, 14, 10, 5664), DxDriverVersion(4, 14, 10, 5673),
     DX_COMPAT_NO_HAZE},
    {VENDOR_NVIDIA, 46, 48, DxDriverVersion(6, 14, 10, 5664), DxDriverVersion(6, 14, 10, 5673),
     DX_COMPAT_NO_HAZE},
    {VENDOR_INTEL, 0, 255, 0, NEWEST, 0x80},
    {VENDOR_ATI, 13, 13, DxDriverVersion(4, 14, 10, 6094), DxDriverVersion(4, 14, 10, 6497),
     DX_COMPAT_DISABLE_HARDWARE_VERTEX_PROCESSING},
    {VENDOR_ATI, 10, 10, DxDriverVersion(4, 14, 10, 6094), DxDriverVersion(4, 14, 10, 6497),
     DX_COMPAT_DISABLE_HARDWARE_VERTEX_PROCESSING},
    {VENDOR_ATI, 13, 13, DxDriverVersion(6, 14, 10, 6094), DxDriverVersion(6, 14, 10, 6497),
     DX_COMPAT_DISABLE_HARDWARE_VERTEX_PROCESSING},
    {VENDOR_ATI, 10, 10, DxDriverVersion(6, 14, 10, 6094), DxDriverVersion(6, 14, 10, 6497),
     DX_COMPAT_DISABLE_HARDWARE_VERTEX_PROCESSING},
    {VENDOR_INTEL, 27, 27, 0, NEWEST, DX_COMPAT_NO_RENDER_TARGETS},
    {VENDOR_NVIDIA, 39, 40, 0, NEWEST, DX_COMPAT_NO_RENDER_TARGETS},
    {VENDOR_NVIDIA, 0, 255, DxDriverVersion(4, 14, 10, 5664), DxDriverVersion(4, 14, 10, 5673),
     DX_COMPAT_NO_MULTISAMPLE},
    {VENDOR_NVIDIA, 0, 255, DxDriverVersion(6, 14, 10, 5664), DxDriverVersion(6, 14, 10, 5673),
     DX_COMPAT_NO_MULTISAMPLE},
    {VENDOR_ATI, 16, 19, 0, NEWEST, DX_COMPAT_SOFTWARE_SKINNING},
    {VENDOR_INTEL, 30, 32, 0, NEWEST,
     DX_COMPAT_ASSUME_VERTEX_SHADERS | DX_COMPAT_DISABLE_HARDWARE_VERTEX_PROCESSING},
    {VENDOR_INTEL, 26, 29, 0, NEWEST, DX_COMPAT_16_MB},
    {VENDOR_INTEL, 30, 32, 0, NEWEST, DX_COMPAT_64_MB},
    {VENDOR_ATI, 0, 255, DxDriverVersion(4, 14, 10, 0), DxDriverVersion(4, 14, 10, 9138),
     DX_COMPAT_OLD_DRIVER},
    {VENDOR_ATI, 0, 255, DxDriverVersion(6, 14, 10, 0), DxDriverVersion(6, 14, 10, 6476),
     DX_COMPAT_OLD_DRIVER},
    {VENDOR_NVIDIA, 0, 255, DxDriverVersion(4, 14, 10, 0), DxDriverVersion(4, 14, 10, 6176),
     DX_COMPAT_OLD_DRIVER},
    {VENDOR_NVIDIA, 0, 255, DxDriverVersion(6, 14, 10, 0), DxDriverVersion(6, 14, 10, 6177),
     DX_COMPAT_OLD_DRIVER},
};

static u32 FindChipFamily(u32 vendorId, u32 deviceId) {
    // Returns at the first match, so the order of the rows decides where ranges overlap: device
    // 0x0324 of vendor 0x10DE is in two of them and gets family 47 from the earlier one, not 48.
    for (const auto & row : CHIPS)
        if (row.vendorId == vendorId && deviceId >= row.firstDeviceId && deviceId <= row.lastDeviceId)
            return row.family;
    return 0;
}

// Never fails: ids that are in no table leave the defaults in place. Example: vendor 0x1002,
// device 0x4242 and driver 6.14.10.6000 give family 16, so both classes are 1, and the flags are
// DX_COMPAT_SOFTWARE_SKINNING from the rule for families 16 to 19 and DX_COMPAT_OLD_DRIVER from
// the one for drivers before 6.14.10.6476.
DxChip DxChipFind(u32 vendorId, u32 deviceId, u64 driverVersion) {
    DxChip result = {.compatFlags = 0,
                     .vertexClass = 2,  // unknown chips support shader class 2
                     .pixelClass = 2,
                     .hasExtraQualityLevel = false,
                     .vendorName = u""};
    // Remains for the software renderer, vendor 0 and device 1: it gets family 57 and class 1 for
    // both, but no flags.
    EVendor vendor = VENDOR_UNKNOWN;
    const u32 family = FindChipFamily(vendorId, deviceId);
    // Independent of the family, so a new chip of a known vendor still gets the vendor's name and
    // general rules.
    for (const auto & row : VENDORS) {
        if (row.vendorId != vendorId) continue;
        vendor = row.vendor;
        result.vendorName = row.name;
    }
    // Must follow the defaults above, as it only overwrites them for listed families.
    for (const auto & row : CHIP_CLASSES) {
        if (family < row.firstFamily || family > row.lastFamily) continue;
        result.vertexClass = row.vertexClass;
        result.pixelClass = row.pixelClass;
    }
    // Vendor and family are tested first, then the driver version. An unlisted chip of vendor
    // 0x10DE with driver 6.14.10.5670 is family 0: it misses the rule for families 46 to 48, but
    // gets DX_COMPAT_NO_MULTISAMPLE, DX_COMPAT_OLD_DRIVER and 0x1000000 from the rules for any
    // family.
    for (const auto & rule : COMPAT_RULES) {
        if (rule.vendor != vendor || family < rule.firstFamily || family > rule.lastFamily) continue;
        // A version of 0 matches just the rules that start at 0, not those for a certain range of
        // drivers.
        if (driverVersion >= rule.firstVersion && driverVersion < rule.endVersion)
            result.compatFlags |= rule.flags;
    }
    // Depends on the vendor alone, not on the family or the driver.
    result.hasExtraQualityLevel = vendor == VENDOR_NVIDIA;
    return result;
}
