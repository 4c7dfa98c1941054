# The fonts of make_coded_fonts.py, for the targets that use_test_fonts(): they lie beside the
# others, in TEST_FONTS_FOLDER "/../coded_fonts".
set(coded_fonts ${PROJECT_BINARY_DIR}/tests/coded_fonts)
add_custom_command(OUTPUT ${coded_fonts}/UnicodeOnly.ttf
  COMMAND ${CMAKE_CURRENT_LIST_DIR}/make_coded_fonts.py ${coded_fonts}
  DEPENDS ${CMAKE_CURRENT_LIST_DIR}/make_coded_fonts.py)
add_custom_target(coded_fonts DEPENDS ${coded_fonts}/UnicodeOnly.ttf)
add_dependencies(test_fonts coded_fonts)
