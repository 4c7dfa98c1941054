# Precompiled headers, which shorten the builds with sanitizers. The plain build has none, so that it
# still finds a missing #include.

# use_precompiled(TARGET KIND): KIND is "room" for a static library, "tests" for a test program.
# The target must have no compiler options that the precompiled header lacks.
function(use_precompiled target kind)
  if(SANITIZERS)
    target_precompile_headers(${target} REUSE_FROM precompiled_${kind})
  endif()
endfunction()

if(SANITIZERS)
  set(standard_headers algorithm array bit cmath cstring functional map memory mutex optional span
    stdexcept string string_view unordered_map variant vector)
  list(TRANSFORM standard_headers REPLACE ".+" "<\\0>")
  set(empty ${PROJECT_BINARY_DIR}/precompiled.cpp)
  file(CONFIGURE OUTPUT ${empty} CONTENT "")

  add_library(precompiled_room STATIC ${empty})
  target_precompile_headers(precompiled_room PRIVATE ${standard_headers})

  add_executable(precompiled_tests ${empty})
  target_link_libraries(precompiled_tests PRIVATE GTest::gmock GTest::gtest_main)
  target_compile_options(precompiled_tests PRIVATE ${TEST_OPTIMISATION})
  target_precompile_headers(precompiled_tests PRIVATE ${standard_headers} <filesystem> <gmock/gmock.h>)
  set_target_properties(precompiled_tests PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR})
endif()
