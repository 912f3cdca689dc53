// reads.h - waits for asynchronous file reads, so that tests do not depend on the speed of the machine.
//
//     TrackReads();    // before the first file is opened
//     ...
//     WaitForReads();  // returns when no read is pending, including reads that others have caused
#pragma once

void TrackReads();
void WaitForReads();
