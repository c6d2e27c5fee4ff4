include(GoogleTest)

if(KELVANE_FUZZERS)
    add_custom_target(fuzzers)
endif()

# kelvane_headers(<name> [LIBRARIES <outside libraries>] HEADERS <headers>): headers that are compiled only once.
# kelvane_use_headers(<target> <name>): all files of the target begin with them.
function(kelvane_headers name)
    cmake_parse_arguments(PARSE_ARGV 1 arg "" "" "LIBRARIES;HEADERS")
    file(CONFIGURE OUTPUT ${name}.cpp CONTENT "")
    add_library(${name} OBJECT ${CMAKE_CURRENT_BINARY_DIR}/${name}.cpp)
    target_link_libraries(${name} PRIVATE ${arg_LIBRARIES})
    list(TRANSFORM arg_HEADERS REPLACE "(.+)" "<\\1>")
    target_precompile_headers(${name} PRIVATE ${arg_HEADERS})
    target_compile_options(${name} PRIVATE "SHELL:-iquote \"${PROJECT_BINARY_DIR}/CMakeFiles/${name}.dir\"")
endfunction()
function(kelvane_use_headers target name)
    target_precompile_headers(${target} REUSE_FROM ${name})
    target_compile_options(${target} PRIVATE "SHELL:-iquote \"${PROJECT_BINARY_DIR}/CMakeFiles/${name}.dir\"")
endfunction()
# Files include them without their folder, so that only GCC finds the compiled form beside the text. ccache and
# clang's tools, which can do nothing with it, read the text.
set(CMAKE_CXX_COMPILE_OPTIONS_USE_PCH -include cmake_pch.hxx)

set(standard_headers algorithm array atomic cstdint cstdlib cstring functional map memory mutex optional span
    string thread utility vector)
kelvane_headers(standard_headers HEADERS ${standard_headers})
kelvane_headers(test_headers LIBRARIES GTest::gtest
    HEADERS ${standard_headers} filesystem fstream random gtest/gtest.h)

configure_file(cmake/test_fonts.conf ${PROJECT_BINARY_DIR}/test_fonts.conf COPYONLY)
add_library(test_main OBJECT cmake/test_main.cpp)
target_link_libraries(test_main PUBLIC GTest::gtest)
target_compile_definitions(test_main PRIVATE BUILD="${PROJECT_BINARY_DIR}")

# kelvane_tests(<target> <sources> LIBRARIES <libraries>): a GoogleTest program whose tests CTest runs
# one by one, each in a process of its own.
function(kelvane_tests target)
    cmake_parse_arguments(PARSE_ARGV 1 arg "" "" "LIBRARIES")
    add_executable(${target} ${arg_UNPARSED_ARGUMENTS})
    target_link_libraries(${target} PRIVATE ${arg_LIBRARIES} GTest::gmock test_main xcb) # for test_desktop.h
    kelvane_use_headers(${target} test_headers)
    gtest_discover_tests(${target}
        DISCOVERY_MODE PRE_TEST
        DISCOVERY_TIMEOUT 60
        PROPERTIES TIMEOUT 1800)
endfunction()

# kelvane_layer(<layer> [USES <layers>] [LIBRARIES <outside libraries>] [FOLDERS <folders>]): the library of
# the folder src/<layer>, made of every file in it. FOLDERS puts its own folders in an order, in which each may
# include only those before it; "a b" includes none of each other. Three kinds of files are set apart:
#   *_test.cpp    become the program <layer>_test
#   *_helper.cpp  become a program each, which tests start as HELPERS "/name_helper"
#   main.cpp      belongs to the program in src/app
# The preset "fuzz" also makes a fuzzer of each *_fuzz_test.cpp, to run by hand:
#   build/fuzz/src/<layer>/<name>_fuzz -max_total_time=600
function(kelvane_layer layer)
    cmake_parse_arguments(PARSE_ARGV 1 arg "" "" "USES;LIBRARIES;FOLDERS")
    foreach(used IN LISTS arg_USES)
        if(NOT TARGET ${used})
            message(FATAL_ERROR "The layer '${layer}' can't use '${used}': src/CMakeLists.txt doesn't list it before '${layer}'.")
        endif()
    endforeach()

    file(GLOB_RECURSE files CONFIGURE_DEPENDS *.h *.cpp)
    set(sources ${files})
    set(tests ${files})
    set(helpers ${files})
    list(FILTER sources EXCLUDE REGEX "(_test|_helper|/main)\\.cpp$")
    list(FILTER tests INCLUDE REGEX "_test\\.cpp$")
    list(FILTER helpers INCLUDE REGEX "_helper\\.cpp$")

    # The build checks the includes before it compiles a changed file.
    set(check_folders "")
    if(arg_FOLDERS)
        set(check_folders COMMAND ${PROJECT_SOURCE_DIR}/cmake/check_folders ${layer} ${arg_FOLDERS})
    endif()
    set(checked ${CMAKE_CURRENT_BINARY_DIR}/includes.checked)
    add_custom_command(OUTPUT ${checked} DEPENDS ${files} ${PROJECT_SOURCE_DIR}/cmake/check_includes
        ${PROJECT_SOURCE_DIR}/cmake/check_folders ${CMAKE_CURRENT_SOURCE_DIR}/CMakeLists.txt
        COMMAND ${PROJECT_SOURCE_DIR}/cmake/check_includes ${layer} ${arg_USES}
        ${check_folders}
        COMMAND ${CMAKE_COMMAND} -E touch ${checked}
        COMMENT "Checking the includes of ${layer}" VERBATIM)

    add_library(${layer} STATIC ${sources} ${checked})
    set_target_properties(${layer} PROPERTIES LINKER_LANGUAGE CXX)
    # For "base/..." only: <net/if.h> must stay the system's.
    target_compile_options(${layer} PUBLIC -iquote ${PROJECT_SOURCE_DIR}/src)
    target_link_libraries(${layer} PUBLIC ${arg_USES} ${arg_LIBRARIES})
    kelvane_use_headers(${layer} standard_headers)

    if(tests)
        kelvane_tests(${layer}_test ${tests} LIBRARIES ${layer})
        target_compile_definitions(${layer}_test PRIVATE HELPERS="${CMAKE_CURRENT_BINARY_DIR}")
    endif()
    foreach(file IN LISTS helpers)
        cmake_path(GET file STEM name)
        add_executable(${name} ${file})
        target_link_libraries(${name} PRIVATE ${layer})
        add_dependencies(${layer}_test ${name})
    endforeach()
    if(KELVANE_FUZZERS) # by the preset "fuzz"
        list(FILTER tests INCLUDE REGEX "_fuzz_test\\.cpp$")
        foreach(file IN LISTS tests)
            string(REGEX REPLACE "^.*/(.*)_test\\.cpp$" "\\1" name ${file})
            add_executable(${name} EXCLUDE_FROM_ALL ${file})
            target_link_libraries(${name} PRIVATE ${layer} GTest::gtest)
            target_link_options(${name} PRIVATE -fsanitize=fuzzer)
            add_dependencies(fuzzers ${name})
        endforeach()
    endif()
endfunction()
