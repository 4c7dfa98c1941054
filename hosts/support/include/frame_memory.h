// Memory for a library that asks for the same large blocks again for every frame: blocks given back
// are kept for the next frame, so that the system need not clear fresh ones. Made for the memory
// callbacks of libkvx32.
#pragma once

void* AllocateFrameMemory(int bytes);  // null when there is none
void FreeFrameMemory(void* block);
