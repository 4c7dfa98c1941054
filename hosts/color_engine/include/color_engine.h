// A colour engine for hosts of the graphics manager, over Little CMS. It implements the procs of
// olm_color_engine.h that the library calls; the other procs return a failure. Spot inks mix by
// multiplying the light that each leaves, whatever their solidity.
//
// With spot inks beside them, process colours are always converted with black-point compensation:
// the engine isn't told what their profile asks for. So that black looks the same with and without
// spot inks, make the profile with NewICCProfileBPC, and its flag set.
//
//     ZEVGetProcAddress* find = ZEVInitialize(nullptr, nullptr, nullptr);
//     RegisterColorEngine(find);
//     OLMInitialize(find);
//
// Only one thread at a time may use the engine. Its procs stay registered until the binder ends.
#pragma once

#include "zev.h"

// False when the binder refuses a name, as it does when it has an engine already.
bool RegisterColorEngine(ZEVGetProcAddress* getProcAddress);
