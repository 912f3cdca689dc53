#include "host/system/disk.h"
#include "host/system/file.h"
#include <algorithm>
#include <cstdio>
#include <iterator>
#include <sys/stat.h>
#include <sys/statfs.h>
#include <sys/sysmacros.h>

// File systems without a device number that are on internal disks or in memory.
static constexpr u32 FIXED_FILE_SYSTEMS[] = {
    0x9123683E,  // btrfs
    0x2FC12FC1,  // zfs
    0xCA451A4E,  // bcachefs
    0x794C7630,  // overlay
    0x01021994,  // tmpfs
};

// Only the whole disk has the attribute `removable`, so partitions read it from their parent.
static bool IsRemovable(dev_t device) {
    // A partition has no such attribute, but its parent directory, the disk's, has it.
    for (const char * attributePath : {"removable", "../removable"}) {
        char path[80];
        std::snprintf(path, sizeof(path), "/sys/dev/block/%u:%u/%s", major(device), minor(device),
                      attributePath);
        FILE * file = std::fopen(path, "re");
        if (!file) continue;
        const int firstChar = std::fgetc(file);
        std::fclose(file);
        return firstChar == '1';
    }
    return false;
}

bool HostDiskIsFixed(const char16_t * path) {
    char systemPath[4096];
    struct stat fileInfo;
    struct statfs fileSystem;
    if (!HostPathToSystem(systemPath, sizeof(systemPath), path) || stat(systemPath, &fileInfo) ||
        statfs(systemPath, &fileSystem))
        return false;
    // Major number 0: the file system has no block device of its own.
    if (major(fileInfo.st_dev)) return !IsRemovable(fileInfo.st_dev);
    return std::find(std::begin(FIXED_FILE_SYSTEMS), std::end(FIXED_FILE_SYSTEMS),
                     static_cast<u32>(fileSystem.f_type)) != std::end(FIXED_FILE_SYSTEMS);
}
