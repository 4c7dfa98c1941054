# Precompiled headers of the standard library and GoogleTest, which spare a build a quarter of its time.
# They hide a missing #include, which check_standard_headers.py finds.

# A plain build has them where no compiler cache makes it fast anyway, and only with the types of
# CMakePresets.json: with others some rooms are optimised more than the rest (optimisation.cmake), while
# a precompiled header serves one set of options.
set(PRECOMPILE FALSE)
if(SANITIZERS OR (NOT CCACHE AND CMAKE_BUILD_TYPE MATCHES "^(Release|Debug)$"))
  set(PRECOMPILE TRUE)
endif()

set(standard_headers algorithm array bit cmath cstring functional map memory mutex optional span
  stdexcept string string_view unordered_map variant vector)
list(TRANSFORM standard_headers REPLACE ".+" "<\\0>")

# use_precompiled(TARGET KIND): KIND is "room" for a static library, "tests" for a test program, and
# "own" for a static library with compiler options that the precompiled header of the others lacks.
function(use_precompiled target kind)
  if(NOT PRECOMPILE)
    return()
  endif()
  if(kind STREQUAL own)
    target_precompile_headers(${target} PRIVATE ${standard_headers})
  else()
    target_precompile_headers(${target} REUSE_FROM precompiled_${kind})
  endif()
endfunction()

if(PRECOMPILE)
  if(CMAKE_CXX_COMPILER_ID STREQUAL "GNU")
    # GCC 12 then no longer knows that std::string is the library's, and warns of what it takes for
    # overflows where strings are joined.
    add_compile_options(-Wno-array-bounds -Wno-stringop-overflow)
  endif()
  set(empty ${PROJECT_BINARY_DIR}/precompiled.cpp)
  file(CONFIGURE OUTPUT ${empty} CONTENT "")

  add_library(precompiled_room STATIC ${empty})
  target_precompile_headers(precompiled_room PRIVATE ${standard_headers})

  add_executable(precompiled_tests ${empty})
  target_link_libraries(precompiled_tests PRIVATE GTest::gmock GTest::gtest_main)
  target_compile_options(precompiled_tests PRIVATE ${TEST_OPTIMISATION})
  target_precompile_headers(precompiled_tests PRIVATE ${standard_headers} <filesystem> <gmock/gmock.h>)
  set_target_properties(precompiled_tests PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR}
    EXCLUDE_FROM_ALL TRUE)
endif()
