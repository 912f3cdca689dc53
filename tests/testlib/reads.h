// reads.h - what is read in the background is there before a test goes on, however busy the machine is.
//
//     TrackReads();   // before the first file is opened
//     ...
//     AwaitReads();  // what has been asked for until now, and what that has led to
#pragma once

void TrackReads();
void AwaitReads();
