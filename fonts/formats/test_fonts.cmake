# Tiny fonts of every format, which a script writes into build/tests/fonts.
set(test_fonts ${PROJECT_BINARY_DIR}/tests/fonts)
add_custom_command(OUTPUT ${test_fonts}/cid_type1.ps
  COMMAND ${CMAKE_CURRENT_LIST_DIR}/make_test_fonts.py ${test_fonts}
  DEPENDS ${CMAKE_CURRENT_LIST_DIR}/make_test_fonts.py)
add_custom_target(test_fonts DEPENDS ${test_fonts}/cid_type1.ps)

# use_test_fonts(TARGET...): they find the fonts in the folder TEST_FONTS_FOLDER.
function(use_test_fonts)
  foreach(target ${ARGN})
    add_dependencies(${target} test_fonts)
    target_compile_definitions(${target} PRIVATE
      TEST_FONTS_FOLDER="${PROJECT_BINARY_DIR}/tests/fonts")
  endforeach()
endfunction()
