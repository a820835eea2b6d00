# Most of what a small source costs is reading the same headers, and making the same templates, as its neighbours. So the
# sources of a folder are compiled together, up to eight at a time. `result` names the files to compile instead, those of
# the largest folders first: at the end, all processors should still be busy, and a source of a few lines may compile
# templates for as long as its neighbours.
#
# What is local to a source is then seen by those after it: names must differ within a folder. These macros needn't.
function(ozr_join result)
  foreach(macro IN ITEMS DEFINE EXPORT EXPORT_3M EXPORT_AS EXPORT_BUILD EXPORT_COMPLEX EXPORT_DOT EXPORT_INTEGER EXPORT_REAL
                         INSTANTIATE INSTANTIATE_SIZE)
    string(APPEND forget "#undef ${macro}\n")
  endforeach()
  foreach(source ${ARGN})
    file(RELATIVE_PATH path ${PROJECT_SOURCE_DIR} ${source})
    get_filename_component(folder ${path} DIRECTORY)
    list(LENGTH in_${folder} before)
    list(APPEND in_${folder} ${path})
    math(EXPR number "${before} / 8")
    list(APPEND names ${folder}/${number})
    string(APPEND text_${folder}/${number} "#include \"${path}\"\n${forget}")
    file(SIZE ${source} size)
    math(EXPR size_${folder} "${size_${folder}} + ${size}")
  endforeach()
  list(REMOVE_DUPLICATES names)
  foreach(name ${names})
    set(file ${PROJECT_BINARY_DIR}/joined/${name}.cpp)
    file(CONFIGURE OUTPUT ${file} CONTENT "${text_${name}}" @ONLY)
    get_filename_component(folder ${name} DIRECTORY)
    list(APPEND files ${size_${folder}}:${file})
  endforeach()
  list(SORT files COMPARE NATURAL ORDER DESCENDING)
  list(TRANSFORM files REPLACE "^[0-9]+:" "")
  set(${result} ${files} PARENT_SCOPE)
endfunction()
