// A CMYK profile from the colours of the paper and of the 15 combinations of full inks.
#pragma once

#include "icc_profile.h"

namespace color_engine {

cmsHPROFILE NewPressProfile(const TEQCalCMYK& cal);  // the caller closes it
bool IsSamePress(const TEQCalCMYK& a, const TEQCalCMYK& b);

}  // namespace color_engine
