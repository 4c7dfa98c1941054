// How far a long operation is, and whether to stop it.
#pragma once

namespace binder {

bool RegisterProgressInterface();

}  // namespace binder
