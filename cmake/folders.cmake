# What every folder of the tree has in common. File names decide what a source is:
#
#   NAME.cpp               part of the folder's library
#   NAME_test.cpp          a test program, started on a private host
#   NAME_threads_test.cpp  the same, and run under ThreadSanitizer as well
#   NAME_domain_test.cpp   a test program, started beside a live domain
#   NAME_two_dcs_test.cpp  the same with a second controller
#                          (with `_threads` before that also run under ThreadSanitizer)
#   fuzz.cpp               the folder's fuzz target; its corpus/ is replayed as a test
#   main.cpp               left to the folder itself

# velmora_library(TARGET [USES other-folders ...] [LIBRARIES outside-libraries ...])
function(velmora_library target)
  cmake_parse_arguments(ARG "" "" "USES;LIBRARIES" ${ARGN})
  file(GLOB sources CONFIGURE_DEPENDS *.cpp *.c)
  list(FILTER sources EXCLUDE REGEX "(_test|/fuzz|/main)\\.cpp$")
  add_library(${target} STATIC ${sources})
  target_link_libraries(${target} PUBLIC ${ARG_USES} ${ARG_LIBRARIES} Threads::Threads)
  set_property(GLOBAL APPEND PROPERTY VELMORA_LIBRARIES ${target})
  velmora_tests(${target})
  velmora_fuzz(${target})
endfunction()

# Adds the folder's test programs; `TARGET_tests` builds all of them.
function(velmora_tests target)
  if(VELMORA_FUZZ)
    return()
  endif()
  add_custom_target(${target}_tests)
  file(GLOB tests CONFIGURE_DEPENDS *_test.cpp)
  file(RELATIVE_PATH folder ${PROJECT_SOURCE_DIR} ${CMAKE_CURRENT_SOURCE_DIR})
  foreach(source ${tests})
    get_filename_component(name ${source} NAME_WE)
    set(program ${target}_${name})
    add_executable(${program} ${source})
    # Most of a test's compile time would go into optimising it.
    target_compile_options(${program} PRIVATE -O0)
    target_link_libraries(${program} PRIVATE ${target} ${ARGN} GTest::gmock GTest::gtest_main)
    add_dependencies(${target}_tests ${program})
    set(host private-host)
    set(labels unit)
    if(name MATCHES "_domain_test$")
      set(host with-domain)
      set(labels domain)
    elseif(name MATCHES "_two_dcs_test$")
      set(host with-domain -2)
      set(labels domain)
    endif()
    if(name MATCHES "_threads_")
      list(APPEND labels threads)
    endif()
    add_test(NAME ${folder}/${name}
             COMMAND ${PROJECT_SOURCE_DIR}/tests/${host} $<TARGET_FILE:${program}>)
    set_tests_properties(${folder}/${name} PROPERTIES LABELS "${labels}" TIMEOUT 300)
    if(name MATCHES "_threads_two_dcs_test$")
      # Its controllers need the machine to keep their own time limits.
      set_tests_properties(${folder}/${name} PROPERTIES RUN_SERIAL ON)
    endif()
  endforeach()
endfunction()

function(velmora_fuzz target)
  if(NOT EXISTS ${CMAKE_CURRENT_SOURCE_DIR}/fuzz.cpp)
    return()
  endif()
  file(RELATIVE_PATH folder ${PROJECT_SOURCE_DIR} ${CMAKE_CURRENT_SOURCE_DIR})
  add_executable(${target}_fuzz fuzz.cpp)
  target_link_libraries(${target}_fuzz PRIVATE ${target})
  if(VELMORA_FUZZ)
    target_link_options(${target}_fuzz PRIVATE -fsanitize=fuzzer)
  else()
    # Without the fuzzer the program reads the kept inputs once each.
    target_sources(${target}_fuzz PRIVATE ${PROJECT_SOURCE_DIR}/tests/replay.cpp)
    add_dependencies(${target}_tests ${target}_fuzz)
    add_test(NAME ${folder}/corpus
             COMMAND ${PROJECT_SOURCE_DIR}/tests/private-host $<TARGET_FILE:${target}_fuzz>
                     ${CMAKE_CURRENT_SOURCE_DIR}/corpus)
    set_tests_properties(${folder}/corpus PROPERTIES LABELS unit TIMEOUT 300)
  endif()
endfunction()

# velmora_python_module(NAME [LIBRARIES ...]): the folder's sources as a module for Debian's own
# Python, whatever else is in the path. The libraries it needs are installed one folder above it.
function(velmora_python_module target)
  cmake_parse_arguments(ARG "" "" "LIBRARIES" ${ARGN})
  set(Python3_EXECUTABLE /usr/bin/python3)
  find_package(Python3 REQUIRED COMPONENTS Interpreter Development.Module)
  file(GLOB sources CONFIGURE_DEPENDS *.cpp)
  Python3_add_library(${target} MODULE WITH_SOABI ${sources})
  target_link_libraries(${target} PRIVATE ${ARG_LIBRARIES})
  set_target_properties(${target} PROPERTIES INSTALL_RPATH "$ORIGIN/..")
  install(TARGETS ${target} DESTINATION lib64/python3)
endfunction()
