# The levels of optimisation that some code needs, whatever the build's own. Distributions configure
# their packages without a build type and with -O2, with which loops over pixels take three times as long.

# Builds for debugging say so by their type, or by a flag where there is none.
set(for_debugging $<CONFIG:Debug>)
if(CMAKE_BUILD_TYPE STREQUAL "None" AND CMAKE_CXX_FLAGS MATCHES ".*-O([^ ]*)" AND CMAKE_MATCH_1 MATCHES "^[0g]$")
  set(for_debugging 1)
endif()

# For rooms that compute pixels. Release has it for all.
string(REPLACE "," "_" sanitizers "${SANITIZERS}")  # a comma would part the arguments
set(PIXEL_OPTIMISATION "$<$<NOT:$<OR:${for_debugging},$<CONFIG:Release>,$<BOOL:${sanitizers}>>>:-O3>")

# For files with vectors of an instruction set that not every processor has. Without optimisation GCC 12
# fails to compile some of them, and calls between their functions disagree about where vectors are.
set(VECTOR_OPTIMISATION "$<${for_debugging}:-O2>")
set(VECTOR_FILES "_(sse4|avx2|avx512)\\.cpp$")

# For tests: optimising them as much as the rooms doubles the build. Beside sanitizers even -Og costs more than
# it saves, and a third of the time to compile goes into checks of each pointer, which the code of the rooms
# has anyway.
if(SANITIZERS)
  set(TEST_OPTIMISATION -O0 -fno-sanitize=null,alignment,object-size,vptr)
else()
  set(TEST_OPTIMISATION "$<$<NOT:${for_debugging}>:-O1>")
endif()
