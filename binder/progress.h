// Progress objects: they report how far a long operation is, and let the user cancel it.
#pragma once

namespace binder {

bool RegisterProgressInterface();

}  // namespace binder
