# What both shared libraries have in common: version, run path and the list of exported names. Further arguments are
# sources that aren't joined with their neighbours. They take long, and ninja starts them first, so that none of them is
# left alone at the end.
function(ozr_library target)
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS *.cpp)
  list(REMOVE_ITEM sources ${ARGN})
  ozr_join(sources ${sources})
  add_library(${target} SHARED ${ARGN} ${sources})
  # With -O3, sources that lead others take a seventh longer to compile, and run no faster.
  list(FILTER sources EXCLUDE REGEX "joined/(core|src)/(blas|graph|pde|spblas|transpose)/")
  set_source_files_properties(${sources} PROPERTIES COMPILE_OPTIONS "-O2;-fvect-cost-model=dynamic;-fpeel-loops")
  target_include_directories(${target} PRIVATE ${PROJECT_SOURCE_DIR}
                             PUBLIC $<BUILD_INTERFACE:${PROJECT_SOURCE_DIR}/include>
                                    $<INSTALL_INTERFACE:${CMAKE_INSTALL_INCLUDEDIR}>)
  # Half of what a small source costs is reading headers. Both libraries share those that most sources need, so neither
  # may be compiled with a macro of its own.
  set_target_properties(${target} PROPERTIES DEFINE_SYMBOL "")
  if(target STREQUAL ozr_core)
    target_precompile_headers(${target} PRIVATE <algorithm> <atomic> <cmath> <complex> <memory> <mutex> <numeric> <optional>
                              <common/hot_team.h> <common/road.h> <common/splits.h> <common/vectors.h> <common/work.h>
                              <core/lapack/kernels.h> <core/service/service.h>)
  else()
    target_precompile_headers(${target} REUSE_FROM ozr_core)
  endif()

  # One run path from the start. To change it later CMake leaves empty entries, and those mean the current folder.
  set_target_properties(${target} PROPERTIES VERSION ${PROJECT_VERSION} SOVERSION ${PROJECT_VERSION_MAJOR}
                        INSTALL_RPATH "$ORIGIN" BUILD_WITH_INSTALL_RPATH ON)

  # Never -Bsymbolic: the core's calls of an entry must reach the threaded library's.
  set(lister ${PROJECT_SOURCE_DIR}/cmake/list_exports)
  set(exports ${CMAKE_CURRENT_BINARY_DIR}/exports.map)
  add_custom_command(TARGET ${target} PRE_LINK COMMAND ${lister} ${CMAKE_NM} ${exports} "$<FILTER:$<TARGET_OBJECTS:${target}>,EXCLUDE,gch$>"
                     COMMAND_EXPAND_LISTS VERBATIM)
  set_property(TARGET ${target} APPEND PROPERTY LINK_DEPENDS ${lister})
  target_link_options(${target} PRIVATE -Wl,--version-script=${exports} -Wl,--exclude-libs,ALL)
endfunction()
