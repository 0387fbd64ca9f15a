# Makes the light and the dark style sheet of one template.
#   name           light      dark
set(colors
    text           black      white
    idle_tab       "#757575"  "#9c9c9c"
    link           "#1B49FF"  "#85D0F0"
    faint          "#e3e3e3"  "#474747"
    window         "#E8E8E8"  "#323232"
    page           "#F3F3F3"  "#323232"
    side_bar       "#E8E8E8"  "#1e1e1e"
    side_hover     "#dadada"  "#acacac"
    side_pressed   "#c8c8c8"  "#9c9c9c"
    button         "#d2d2d2"  "#b2b2b2"
    button_hover   "#c6c6c6"  "#c2c2c2"
    button_pressed "#b4b4b4"  "#9c9c9c"
    scroll_handle  "#5a5a5a"  "#6e6e6e")

function(write_sheet image_suffix last_rule)
  while(colors)
    list(POP_FRONT colors name light dark)
    set(${name} ${light})
    if(image_suffix)
      set(${name} ${dark})
    endif()
  endwhile()
  configure_file(resources/ovui.qss.in ovui${image_suffix}.qss @ONLY)
endfunction()

write_sheet("" "")
write_sheet(_dark "FlatButton { color: white; }")
