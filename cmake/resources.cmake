# kelvane_resources(<layer> <folder> <header> <function>): compiles every file under the layer's folder into it.
# The header declares the function, which finds a file by its path in the folder.
function(kelvane_resources layer folder header function)
    set(folder ${CMAKE_CURRENT_SOURCE_DIR}/${folder})
    file(GLOB_RECURSE files RELATIVE ${folder} CONFIGURE_DEPENDS ${folder}/*)
    set(symbols "")
    set(table "")
    set(number 0)
    foreach(file IN LISTS files)
        set(symbol resource_${layer}_${number})
        string(APPEND symbols "asm(\".section .rodata\\n${symbol}: .incbin \\\"${folder}/${file}\\\"\\n"
            "${symbol}_end: .byte 0\\n.previous\");\n"
            "extern \"C\" const char ${symbol}[], ${symbol}_end[];\n")
        string(APPEND table "    {\"${file}\", ${symbol}, ${symbol}_end},\n")
        math(EXPR number "${number} + 1")
    endforeach()
    configure_file(${PROJECT_SOURCE_DIR}/cmake/resources.cpp.in resources.cpp @ONLY)
    # A compiler cache may not know what .incbin brings, and take an object with older files: it sees their sums.
    list(TRANSFORM files PREPEND ${folder}/)
    set(sums ${CMAKE_CURRENT_BINARY_DIR}/resources.sums)
    add_custom_command(OUTPUT ${sums} DEPENDS ${files} VERBATIM
        COMMAND sh -c "sha256sum \"$@\" | sed 's,^,// ,' >\"$0\"" ${sums} ${files})
    set_source_files_properties(${CMAKE_CURRENT_BINARY_DIR}/resources.cpp PROPERTIES OBJECT_DEPENDS ${sums})
    target_sources(${layer} PRIVATE ${CMAKE_CURRENT_BINARY_DIR}/resources.cpp)
endfunction()
