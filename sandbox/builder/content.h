// content.h - how a topic writes its files into the sandbox's data archive.
//
// A topic is a folder below sandbox/content, found by the build. All of these files are optional:
//
//     english.txt, german.txt, ...  texts, one per line: id, tab, text (see merged/merged.h)
//     forms.ini                     window layouts, merged into one profile
//     *.cpp                         generators, with one function ContentWriteAll that calls the functions below
//     other files                   sources that the generators read
//
// Each topic's generators are a separate program. The build runs it when it or one of its sources has changed, in
// parallel with other topics. Its output is deterministic: no clocks, no unseeded random numbers. If two topics write
// the same id, the build fails and names both source lines.
//
// All content is made by code: images by image.h and brush.h, models by model/modelfile.h, maps by map/mapfile.h,
// sounds by sound/wave.h.
//
// On an error these functions print file and line, and end the program.
#pragma once
#include "host/types.h"
#include <string>
#include <vector>

struct SourceLocation {  // the source line that wrote a file, for error messages
    const char * file;
    u32 line;
    static SourceLocation current(const char * file = __builtin_FILE(), u32 line = __builtin_LINE()) {
        return {file, line};
    }
};

// When a client downloads a file.
enum DownloadTime : u8 {
    DOWNLOAD_NEVER,          // never: created and changed by the client itself
    DOWNLOAD_AT_START,       // before the first screen: files that are opened without a request
    DOWNLOAD_IN_BACKGROUND,  // in the background, once connected
    DOWNLOAD_ON_DEMAND,      // on request: maps, and files that only maps need
};

void ContentWriteAll();  // defined by the topic

// Called by the builder around ContentWriteAll.
// otherTopicFolders: output folders of topics that were built earlier
void ContentPrepareOutput(const char * sourceFolder, const char * outputFolder,
                          std::vector<std::string> otherTopicFolders = {});
void ContentWriteList();

// Applies to all files written afterwards. The default is DOWNLOAD_AT_START.
void ContentSetDownloadTime(DownloadTime downloadTime);

// Writes a complete file. Stream 0 is the file's main stream; some files have more.
void ContentWrite(u32 fileId, const void * data, usize bytes,
                  const SourceLocation & location = SourceLocation::current());
void ContentWriteStream(u32 fileId, u32 stream, const void * data, usize bytes,
                        const SourceLocation & location = SourceLocation::current());
template <class T>  // any container of trivially copyable elements
void ContentWrite(u32 fileId, const T & data, const SourceLocation & location = SourceLocation::current()) {
    ContentWrite(fileId, data.data(), data.size() * sizeof(*data.data()), location);
}
void ContentLink(u32 fileId, u32 toFileId,  // Adds a second id for a file that this topic also writes.
                 const SourceLocation & location = SourceLocation::current());

// Reads sources by their names in the topic's folder.
std::string ContentSourceFolder();
std::string ContentReadSource(const char * name);
std::string
// Reads a file written by this topic, or by one that topics.cmake builds first.
ContentReadOutput(u32 fileId);

[[noreturn, gnu::format(printf, 3, 4)]] void ContentFail(const char * file, u32 line, const char * format,
                                                         ...);
