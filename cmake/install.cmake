# What is installed, and the three ways to link it: -lozr, pkg-config and find_package.
include(CMakePackageConfigHelpers)
set(generated ${PROJECT_BINARY_DIR}/package)

install(DIRECTORY include/ozr DESTINATION ${CMAKE_INSTALL_INCLUDEDIR})
install(TARGETS ozr ozr_pgi_thread ozr_core EXPORT ozr LIBRARY DESTINATION ${CMAKE_INSTALL_LIBDIR})

add_library(ozr_anchor OBJECT cmake/anchor.c)
target_include_directories(ozr_anchor PRIVATE include)
configure_file(cmake/libozr.so.in ${generated}/libozr.so @ONLY)
install(FILES $<TARGET_OBJECTS:ozr_anchor> DESTINATION ${CMAKE_INSTALL_LIBDIR} RENAME libozr_anchor.o)
install(FILES ${generated}/libozr.so DESTINATION ${CMAKE_INSTALL_LIBDIR})

file(RELATIVE_PATH headers_from_libraries ${CMAKE_INSTALL_FULL_LIBDIR} ${CMAKE_INSTALL_FULL_INCLUDEDIR})
configure_file(cmake/ozr.pc.in ${generated}/ozr.pc @ONLY)
install(FILES ${generated}/ozr.pc DESTINATION ${CMAKE_INSTALL_LIBDIR}/pkgconfig)

# The targets have a file of their own, which takes all ozr-targets-*.cmake for its parts.
install(EXPORT ozr NAMESPACE ozr:: FILE ozr-targets.cmake DESTINATION ${CMAKE_INSTALL_LIBDIR}/cmake/ozr)
file(WRITE ${generated}/ozr-config.cmake [[include("${CMAKE_CURRENT_LIST_DIR}/ozr-targets.cmake")]] "\n")
write_basic_package_version_file(${generated}/ozr-config-version.cmake COMPATIBILITY SameMajorVersion)
install(FILES ${generated}/ozr-config.cmake ${generated}/ozr-config-version.cmake
        DESTINATION ${CMAKE_INSTALL_LIBDIR}/cmake/ozr)

# The core contains the published BLAS/LAPACK, whose licence asks for its notice. The package has the one that fits.
find_file(PUBLISHED_BLAS_NOTICE copyright PATHS /usr/share/doc/libopenblas64-pthread-dev NO_DEFAULT_PATH
          DOC "The licence of the library in PUBLISHED_BLAS")
if(PUBLISHED_BLAS_NOTICE)
  install(FILES ${PUBLISHED_BLAS_NOTICE} DESTINATION ${CMAKE_INSTALL_DOCDIR} RENAME NOTICE.openblas)
else()
  install(CODE [[message(FATAL_ERROR "Set PUBLISHED_BLAS_NOTICE to the licence file of the linked BLAS.")]])
endif()

# All that an installation needs, without tests and benchmarks.
add_custom_target(libraries)
add_dependencies(libraries ozr_pgi_thread ozr_anchor)
if(TARGET ozr_mpi)
  add_dependencies(libraries ozr_mpi)
endif()
