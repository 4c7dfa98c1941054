# The fonts of make_download_fonts.py, and what test_printer.h must know to find them.
set(download_fonts ${PROJECT_BINARY_DIR}/tests/download_fonts)
add_custom_command(OUTPUT ${download_fonts}/cid.cff
  COMMAND /usr/bin/python3 ${CMAKE_CURRENT_LIST_DIR}/make_download_fonts.py ${download_fonts}
  DEPENDS ${CMAKE_CURRENT_LIST_DIR}/make_download_fonts.py)
add_custom_target(download_fonts DEPENDS ${download_fonts}/cid.cff)

function(use_test_printer target)
  add_dependencies(${target} download_fonts)
  target_compile_definitions(${target} PRIVATE
    DOWNLOAD_FONTS_FOLDER="${PROJECT_BINARY_DIR}/tests/download_fonts"
    DESCRIBE_CFF="${CMAKE_CURRENT_FUNCTION_LIST_DIR}/describe_cff.py")
endfunction()
