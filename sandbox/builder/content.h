// content.h - how a topic fills the sandbox's data archive.
//
// A topic is a folder below sandbox/content. The build finds it by itself; every kind of file in it may be missing:
//
//     english.txt, german.txt, ...  texts, a line "id, tab, text" (more in joined/joined.h)
//     forms.ini                     the forms of its windows, sections of one profile
//     *.cpp                         generators: one function ContentMake, which calls what stands below
//     everything else               sources that the generators read
//
// A topic's generators are a program of their own. It runs when it has changed, or one of its sources has, beside
// those of other topics, and makes the same bytes each time: no clocks, no random numbers without a seed. An id that
// two topics give stops the build and names both places.
//
// Everything is made by code; nothing reads the files of an artist's program. picture.h and brush.h paint, model/modelfile.h
// makes models, map/mapfile.h maps, sound/wave.h sounds.
//
// Whatever fails here says so, with file and line, and ends the program.
#pragma once
#include "host/types.h"
#include <string>
#include <vector>

struct SourceLocation {  // the line that gave an id
    const char * file;
    u32 line;
    static SourceLocation current(const char * file = __builtin_FILE(), u32 line = __builtin_LINE()) {
        return {file, line};
    }
};

// When a player's client fetches a file.
enum ContentSet : u8 {
    CONTENT_LOCAL,   // never: it comes with the client, which changes it
    CONTENT_START,   // before the first screen: what is opened without asking for it first
    CONTENT_BASE,    // in the background, as soon as there is a connection
    CONTENT_DEMAND,  // when it is wanted: maps, and what only they need
};

void ContentMake();  // the topic's own

// Around it, by the builder: what is written goes into the folder `out`.
// others: the folders of topics that were made before this one.
void ContentBegin(const char * sources, const char * out, std::vector<std::string> others = {});
void ContentEnd();

// The set of every file that is written from here on; CONTENT_START until the first call.
void ContentUseSet(ContentSet set);

// One whole file of the archive. Some have further streams beside their main one, 0.
void ContentWrite(u32 fileId, const void * data, usize bytes,
                  const SourceLocation & place = SourceLocation::current());
void ContentWriteStream(u32 fileId, u32 stream, const void * data, usize bytes,
                        const SourceLocation & place = SourceLocation::current());
template <class T>  // any container of plain elements
void ContentWrite(u32 fileId, const T & data, const SourceLocation & place = SourceLocation::current()) {
    ContentWrite(fileId, data.data(), data.size() * sizeof(*data.data()), place);
}
void ContentLink(u32 fileId, u32 toFileId,  // a second id of a file that this topic writes too
                 const SourceLocation & place = SourceLocation::current());

// Sources, by their names in the topic's folder.
std::string ContentSourceFolder();
std::string ContentReadSource(const char * name);  // the whole file
std::string
ContentReadOutput(u32 fileId);  // what this topic has written, or one that topics.cmake makes before it

[[noreturn, gnu::format(printf, 3, 4)]] void ContentFail(const char * file, u32 line, const char * format,
                                                         ...);
