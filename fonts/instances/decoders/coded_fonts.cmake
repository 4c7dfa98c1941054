# The fonts of make_coded_fonts.py, for the targets that use_test_fonts(): they lie beside the
# others, in TEST_FONTS_FOLDER "/../coded_fonts".
set(coded_fonts ${PROJECT_BINARY_DIR}/tests/coded_fonts)
# The installed fonts whose characters are listed: those that exist. `./test` may install some after a build;
# the next build lists them.
set(system_fonts /usr/share/fonts)
file(GLOB listed_fonts CONFIGURE_DEPENDS
  ${system_fonts}/truetype/dejavu/DejaVuSans.ttf
  ${system_fonts}/opentype/urw-base35/NimbusSans-Regular.otf
  ${system_fonts}/opentype/noto/NotoSansCJK-Regular.ttc)
add_custom_command(OUTPUT ${coded_fonts}/UnicodeOnly.ttf
  COMMAND ${CMAKE_CURRENT_LIST_DIR}/make_coded_fonts.py ${coded_fonts} ${listed_fonts}
  DEPENDS ${CMAKE_CURRENT_LIST_DIR}/make_coded_fonts.py ${listed_fonts})
add_custom_target(coded_fonts DEPENDS ${coded_fonts}/UnicodeOnly.ttf)
add_dependencies(test_fonts coded_fonts)
