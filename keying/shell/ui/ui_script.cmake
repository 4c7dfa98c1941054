# Packs the script of the editing window into keying_shell_ui, in the order of its evaluation.
set(ui ${CMAKE_CURRENT_LIST_DIR})
set(scripts main)
list(TRANSFORM scripts REPLACE "(.+)" "${ui}/script/\\1.tcl")
set(packed ${CMAKE_CURRENT_BINARY_DIR}/UiScript)
add_custom_command(OUTPUT ${packed} DEPENDS ${ui}/pack_script.py ${scripts}
  COMMAND /usr/bin/python3 ${ui}/pack_script.py ${packed} ${scripts})
embed(keying_shell_ui ${packed})
