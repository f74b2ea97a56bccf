# What every folder of the tree has in common. File names decide what a source is:
#
#   NAME.cpp                   part of the folder's library
#   NAME_test.cpp              a test program, started on a private host
#   NAME_domain_test.cpp       a test program, started beside a live domain
#   NAME_two_dcs_test.cpp      the same with a second controller
#   NAME_two_forests_test.cpp  the same with a trusted forest as well
#   NAME_joined_test.cpp       a test program on a host that is joined to the live domain;
#                              also NAME_joined_two_dcs_test.cpp and NAME_joined_two_forests_test.cpp
#   NAME_threads_..._test.cpp  any of these, and run under ThreadSanitizer as well
#   fuzz.cpp                   the folder's fuzz target; its corpus/ is replayed as a test
#   main.cpp                   left to the folder itself

# All that runs under ThreadSanitizer.
add_custom_target(threads_tests)

# velmora_host_for(NAME RESULT): the command, with its options, that the test NAME runs under; empty
# when the name asks for no domain.
function(velmora_host_for name result)
  set(options "")
  if(name MATCHES "_joined(_two_dcs|_two_forests)?_test$")
    list(APPEND options -j)
  endif()
  if(name MATCHES "_two_dcs_test$")
    list(APPEND options -2)
  elseif(name MATCHES "_two_forests_test$")
    list(APPEND options -t)
  endif()
  if(options OR name MATCHES "_domain_test$")
    set(${result} with-domain ${options} PARENT_SCOPE)
  else()
    set(${result} "" PARENT_SCOPE)
  endif()
endfunction()

# velmora_library(FOLDER [USES other-folders ...] [LIBRARIES outside-libraries ...])
# The library is linked as velmora::FOLDER, since some folders are named like libraries of the system.
# A folder of base/ uses the lower layers of base/ without naming them.
function(velmora_library folder)
  cmake_parse_arguments(ARG "" "" "USES;LIBRARIES" ${ARGN})
  file(GLOB sources CONFIGURE_DEPENDS *.cpp *.c)
  list(FILTER sources EXCLUDE REGEX "(_test|/fuzz|/main)\\.cpp$")
  list(TRANSFORM ARG_USES PREPEND velmora::)
  if(CMAKE_CURRENT_SOURCE_DIR STREQUAL ${PROJECT_SOURCE_DIR}/base/${folder})
    get_property(lower GLOBAL PROPERTY VELMORA_HIGHEST_BASE_LAYER)
    list(APPEND ARG_USES ${lower})
    set_property(GLOBAL PROPERTY VELMORA_HIGHEST_BASE_LAYER velmora::${folder})
  endif()
  set(target velmora_${folder})
  if(sources)
    add_library(${target} STATIC ${sources})
    set(scope PUBLIC)
  else()
    add_library(${target} INTERFACE)
    set(scope INTERFACE)
  endif()
  add_library(velmora::${folder} ALIAS ${target})
  target_link_libraries(${target} ${scope} ${ARG_USES} ${ARG_LIBRARIES} Threads::Threads)
  target_include_directories(${target} ${scope} ${PROJECT_SOURCE_DIR})
  target_compile_features(${target} ${scope} cxx_std_20)
  set_property(GLOBAL APPEND PROPERTY VELMORA_LIBRARIES velmora::${folder})
  velmora_tests(${folder} velmora::${folder})
  velmora_fuzz(${folder})
endfunction()

# Linking takes most of the time in which tests are built again, and lld needs a third of it.
find_program(LLD ld.lld)
set(VELMORA_TEST_LINKER $<$<BOOL:${LLD}>:-fuse-ld=lld>)

# velmora_tests(NAME LIBRARY ...): adds the folder's test programs, which link the libraries;
# `NAME_tests` builds all of them.
function(velmora_tests target)
  if(VELMORA_FUZZ OR NOT PROJECT_IS_TOP_LEVEL)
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
    target_compile_options(${program} PRIVATE -O0 -U_FORTIFY_SOURCE)
    target_link_options(${program} PRIVATE ${VELMORA_TEST_LINKER})
    target_link_libraries(${program} PRIVATE ${ARGN} GTest::gmock GTest::gtest_main)
    add_dependencies(${target}_tests ${program})
    velmora_host_for(${name} host)
    set(labels domain)
    if(NOT host)
      set(host private-host)
      set(labels unit)
    endif()
    if(name MATCHES "_threads_")
      list(APPEND labels threads)
      add_dependencies(threads_tests ${program})
    endif()
    add_test(NAME ${folder}/${name}
             COMMAND ${PROJECT_SOURCE_DIR}/tests/${host} $<TARGET_FILE:${program}>)
    set_tests_properties(${folder}/${name} PROPERTIES LABELS "${labels}" TIMEOUT 600
                         ENVIRONMENT "BUILD=${PROJECT_BINARY_DIR};SOURCE=${PROJECT_SOURCE_DIR}")
    if(name MATCHES "_threads_(joined_)?two_(dcs|forests)_test$")
      # These wait for minutes, so they start first. Their controllers get a processor of their own.
      set_tests_properties(${folder}/${name} PROPERTIES COST 1000 PROCESSORS 2)
    endif()
  endforeach()
endfunction()

function(velmora_fuzz target)
  if(NOT EXISTS ${CMAKE_CURRENT_SOURCE_DIR}/fuzz.cpp OR NOT PROJECT_IS_TOP_LEVEL)
    return()
  endif()
  file(RELATIVE_PATH folder ${PROJECT_SOURCE_DIR} ${CMAKE_CURRENT_SOURCE_DIR})
  add_executable(${target}_fuzz fuzz.cpp)
  target_link_libraries(${target}_fuzz PRIVATE velmora::${target})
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

# velmora_partner_library(NAME RESULT): what to link for the agent's library libNAME.so: the file that
# the cache variable VELMORA_LIB<NAME> names, else the stand-in of the tests.
function(velmora_partner_library name result)
  string(TOUPPER VELMORA_LIB${name} variable)
  set(${variable} "" CACHE FILEPATH "The agent's lib${name}.so; empty for the stand-in of the tests")
  if(${variable})
    set(${result} ${${variable}} PARENT_SCOPE)
  else()
    message(STATUS "${variable} is not set: linking against the stand-in for lib${name}.so")
    set(${result} standin_${name} PARENT_SCOPE)
  endif()
endfunction()
