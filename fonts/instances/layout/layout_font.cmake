# The font of make_layout_font.py, for the targets that use_test_fonts(): it lies in
# TEST_FONTS_FOLDER "/../layout_font".
set(layout_font ${PROJECT_BINARY_DIR}/tests/layout_font)
add_custom_command(OUTPUT ${layout_font}/Layout.ttf
  COMMAND ${CMAKE_CURRENT_LIST_DIR}/make_layout_font.py ${layout_font}
  DEPENDS ${CMAKE_CURRENT_LIST_DIR}/make_layout_font.py)
add_custom_target(layout_font DEPENDS ${layout_font}/Layout.ttf)
add_dependencies(test_fonts layout_font)
