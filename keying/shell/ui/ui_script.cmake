# Draws the pictures of the editing window and packs them, with its script, into keying_shell_ui.
set(ui ${CMAKE_CURRENT_LIST_DIR})

set(pictures ${CMAKE_CURRENT_BINARY_DIR}/pictures.tcl)
file(GLOB painters ${ui}/pictures/*.py)
add_custom_command(OUTPUT ${pictures} DEPENDS ${painters}
  COMMAND /usr/bin/python3 -B ${ui}/pictures/draw_pictures.py ${pictures})

# The other files only define procedures and tables; main.tcl, the last, builds the window.
file(GLOB scripts CONFIGURE_DEPENDS ${ui}/script/*.tcl)
list(REMOVE_ITEM scripts ${ui}/script/main.tcl)
set(parts ${PROJECT_SOURCE_DIR}/keying/engine/include/control_list.def ${pictures} ${scripts}
  ${ui}/script/main.tcl)
set(packed ${CMAKE_CURRENT_BINARY_DIR}/UiScript)
add_custom_command(OUTPUT ${packed} DEPENDS ${ui}/pack_script.py ${parts}
  COMMAND /usr/bin/python3 ${ui}/pack_script.py ${packed} ${parts})
embed(keying_shell_ui ${packed})
