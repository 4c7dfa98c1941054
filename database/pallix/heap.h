#pragma once

// Makes ready a large part of the heap, in large memory pages where the system has them. A program
// that runs one script and ends fills much fresh memory, and each small page of it would cost an
// interruption. Call it before anything is allocated that should lie there.
void PrepareHeap();
