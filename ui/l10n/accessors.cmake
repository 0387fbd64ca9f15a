# Writes the typed accessors of AppLocalizations and of its twin for QML into the build folder.

include(${CMAKE_CURRENT_LIST_DIR}/keys.cmake)
set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS en.json arguments.txt)

set(type_of_text "const QString&")
set(type_of_int "qint64")
set(type_of_time "const QDateTime&")

set(index 0)
foreach(key IN LISTS plain_keys)
  string(APPEND accessors "const QString& ${key}() const { return plain(${index}); }\n")
  string(APPEND qml_properties "  Q_PROPERTY(QString ${key} READ ${key} CONSTANT)\n")
  string(APPEND qml_members "  const QString& ${key}() const { return texts_.${key}(); }\n")
  math(EXPR index "${index} + 1")
endforeach()

set(index 0)
foreach(key IN LISTS message_keys)
  list(TRANSFORM arguments_of_${key} REPLACE "^.* " "" OUTPUT_VARIABLE names)
  list(TRANSFORM names REPLACE ".+" "{\"\\0\", \\0}" OUTPUT_VARIABLE values)
  set(parameters ${arguments_of_${key}})
  foreach(type text int time)
    list(TRANSFORM parameters REPLACE "^${type} " "${type_of_${type}} ")
  endforeach()
  foreach(list names values parameters)
    list(JOIN ${list} ", " ${list})
  endforeach()
  set(signature "${key}(${parameters}) const")
  string(APPEND accessors "QString ${signature};\n")
  string(APPEND definitions
         "QString AppLocalizations::${signature} { return format(${index}, {${values}}); }\n")
  string(APPEND qml_members
         "  Q_INVOKABLE QString ${signature} { return texts_.${key}(${names}); }\n")
  math(EXPR index "${index} + 1")
endforeach()

list(JOIN plain_keys "\",\n\"" plain_names)
list(JOIN message_keys "\",\n\"" message_names)
file(CONFIGURE OUTPUT ${generated}/accessors.inc CONTENT "${accessors}")
file(CONFIGURE OUTPUT ${generated}/definitions.inc CONTENT
"constexpr const char* kPlainKeys[] = {\"${plain_names}\"};
constexpr const char* kMessageKeys[] = {\"${message_names}\"};
${definitions}")
configure_file(qml_localizations.h.in ${generated}/qml_localizations.h @ONLY)
