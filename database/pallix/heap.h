#pragma once

// Reserves a large part of the heap, in huge pages where the system has them. A program that runs
// one script and ends touches much fresh memory, and each small page of it would cost a page fault.
// Call this before anything is allocated that should lie there.
void PrepareHeap();
