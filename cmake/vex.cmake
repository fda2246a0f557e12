# One folder under src/ is one call of vex_library(). Its sources form an object library: a static library would lose
# the files that hold only a static initialiser. Tests, benchmarks and fuzz targets link all folders, so
# vex_add_tests() makes them once every folder is known.

if ( BUILD_TESTING )
	find_package ( GTest REQUIRED )
	find_package ( benchmark REQUIRED )
endif ()
find_package ( PkgConfig REQUIRED )
pkg_check_modules ( RE2 REQUIRED IMPORTED_TARGET GLOBAL re2 )

# For this project's own code alone.
add_compile_options ( -Wall -Wextra -Wnon-virtual-dtor -fno-omit-frame-pointer
	# takes a format that a template hands on for one from outside
	-Wno-format-security $<$<BOOL:${VEX_WERROR}>:-Werror>
	$<$<CXX_COMPILER_ID:Clang>:-Wthread-safety> ) # VEX_LOCKS
if ( CMAKE_SYSTEM_PROCESSOR STREQUAL x86_64 )
	# else the time of inner loops depends on where the linker puts them, by up to 16 %
	add_compile_options (
		$<IF:$<CXX_COMPILER_ID:Clang>,-mbranches-within-32B-boundaries,-Wa$<COMMA>-mbranches-within-32B-boundaries> )
endif ()

# For whoever includes a header or links the engine.
add_library ( vex_options INTERFACE )
target_compile_features ( vex_options INTERFACE cxx_std_20 )
target_include_directories ( vex_options INTERFACE "${PROJECT_SOURCE_DIR}/src" "${PROJECT_BINARY_DIR}/generated" )
# The same numbers on every processor: some multiply and add in one step, which rounds once.
target_compile_options ( vex_options INTERFACE -pthread -ffp-contract=off )
target_link_libraries ( vex_options INTERFACE PkgConfig::RE2 ${CMAKE_DL_LIBS} )
target_link_options ( vex_options INTERFACE -pthread -rdynamic )
if ( VEX_SANITIZE )
	target_compile_definitions ( vex_options INTERFACE VEX_SANITIZED )
	target_compile_options ( vex_options INTERFACE -fsanitize=${VEX_SANITIZE} -fno-sanitize-recover=undefined
		$<$<CXX_COMPILER_ID:GNU>:-Wno-tsan> ) # the thread sanitizer knows no fences
	target_link_options ( vex_options INTERFACE -fsanitize=${VEX_SANITIZE} )
endif ()

# Every object of the engine but the tool's main(), for whatever links the engine.
add_library ( vex_engine INTERFACE )
target_link_libraries ( vex_engine INTERFACE vex_options )

find_program ( BISON bison REQUIRED )
find_program ( FLEX flex REQUIRED )

# Turns json/x.y and json/x.l of the folder NAME into NAME/json/x.cpp and x.h below the folder for generated files.
function ( vex_generate_parser NAME SOURCE OUT_SOURCES )
	string ( REGEX REPLACE "[.][ly]$" "" STEM "${SOURCE}" )
	set ( BASE "${PROJECT_BINARY_DIR}/generated/${NAME}/${STEM}" )
	get_filename_component ( FOLDER "${BASE}" DIRECTORY )
	file ( MAKE_DIRECTORY "${FOLDER}" )
	if ( SOURCE MATCHES "[.]y$" )
		set ( COMMAND "${BISON}" -Werror "--header=${BASE}.h" -o "${BASE}.cpp" "${SOURCE}" )
	else ()
		set ( COMMAND "${FLEX}" "--header-file=${BASE}.h" -o "${BASE}.cpp" "${SOURCE}" )
	endif ()
	add_custom_command ( OUTPUT "${BASE}.cpp" "${BASE}.h" COMMAND ${COMMAND}
		DEPENDS "${SOURCE}" WORKING_DIRECTORY "${CMAKE_CURRENT_SOURCE_DIR}" VERBATIM )
	set ( ${OUT_SOURCES} "${BASE}.cpp" "${BASE}.h" PARENT_SCOPE )
endfunction ()

# vex_library ( folder [USES folder...] SOURCES ... [TESTS ...] [BENCHES ...] [FUZZERS ...] )
# Beside its own files a folder includes only those of the folders that it USES. Tests may include any.
function ( vex_library NAME )
	cmake_parse_arguments ( ARG "" "" "USES;SOURCES;TESTS;BENCHES;FUZZERS" ${ARGN} )
	if ( ARG_UNPARSED_ARGUMENTS )
		message ( FATAL_ERROR "vex_library ( ${NAME} ): unexpected ${ARG_UNPARSED_ARGUMENTS}" )
	endif ()
	if ( NOT ARG_SOURCES )
		return ()
	endif ()
	set ( PARSERS ${ARG_SOURCES} )
	list ( FILTER PARSERS INCLUDE REGEX "[.][ly]$" )
	foreach ( PARSER ${PARSERS} )
		vex_generate_parser ( ${NAME} ${PARSER} GENERATED )
		list ( APPEND ARG_SOURCES ${GENERATED} )
	endforeach ()
	file ( GLOB_RECURSE CHECKED CONFIGURE_DEPENDS *.h *.cpp *.y *.l )
	set ( STAMP "${CMAKE_CURRENT_BINARY_DIR}/includes_checked" )
	add_custom_command ( OUTPUT "${STAMP}" DEPENDS ${CHECKED} "${PROJECT_SOURCE_DIR}/cmake/check_includes.cmake"
		COMMAND "${CMAKE_COMMAND}" "-DFOLDER=${CMAKE_CURRENT_SOURCE_DIR}" "-DUSES=${NAME};${ARG_USES}"
			"-DSTAMP=${STAMP}" -P "${PROJECT_SOURCE_DIR}/cmake/check_includes.cmake" VERBATIM )
	add_library ( vex_${NAME} OBJECT ${ARG_SOURCES} "${STAMP}" )
	target_link_libraries ( vex_${NAME} PRIVATE vex_options )
	target_link_libraries ( vex_engine INTERFACE $<TARGET_OBJECTS:vex_${NAME}> )
	# makefiles have no rule for the objects of another target
	add_dependencies ( vex_engine vex_${NAME} )
	foreach ( KIND TESTS BENCHES FUZZERS )
		list ( TRANSFORM ARG_${KIND} PREPEND "${CMAKE_CURRENT_SOURCE_DIR}/" )
		set_property ( GLOBAL PROPERTY VEX_${NAME}_${KIND} ${ARG_${KIND}} )
	endforeach ()
	set_property ( GLOBAL APPEND PROPERTY VEX_FOLDERS ${NAME} )
endfunction ()

function ( vex_add_tests )
	get_property ( FOLDERS GLOBAL PROPERTY VEX_FOLDERS )
	foreach ( FOLDER ${FOLDERS} )
		get_property ( TESTS GLOBAL PROPERTY VEX_${FOLDER}_TESTS )
		if ( TESTS )
			add_executable ( ${FOLDER}_test ${TESTS} )
			target_link_libraries ( ${FOLDER}_test PRIVATE vex_engine GTest::gtest GTest::gtest_main )
			target_compile_definitions ( ${FOLDER}_test PRIVATE
				VEX_SOURCE_DIR="${PROJECT_SOURCE_DIR}" VEX_BINARY_DIR="${PROJECT_BINARY_DIR}" )
			# the assertions of GoogleTest expand to an if without braces
			target_compile_options ( ${FOLDER}_test PRIVATE -Wno-dangling-else )
			# The tests start the real programs.
			add_dependencies ( ${FOLDER}_test indexer make_pak probe )
			include ( GoogleTest )
			gtest_discover_tests ( ${FOLDER}_test TEST_PREFIX "${FOLDER}." DISCOVERY_MODE PRE_TEST
				PROPERTIES TIMEOUT 1500 )
		endif ()
		get_property ( BENCHES GLOBAL PROPERTY VEX_${FOLDER}_BENCHES )
		if ( BENCHES AND NOT VEX_SANITIZE )
			add_executable ( ${FOLDER}_bench ${BENCHES} )
			target_link_libraries ( ${FOLDER}_bench PRIVATE vex_engine GTest::gtest benchmark::benchmark
				benchmark::benchmark_main )
			target_compile_definitions ( ${FOLDER}_bench PRIVATE VEX_SOURCE_DIR="${PROJECT_SOURCE_DIR}" )
			target_compile_options ( ${FOLDER}_bench PRIVATE -Wno-dangling-else )
		endif ()
		get_property ( FUZZERS GLOBAL PROPERTY VEX_${FOLDER}_FUZZERS )
		foreach ( FUZZER ${FUZZERS} )
			get_filename_component ( TARGET ${FUZZER} NAME_WE )
			vex_fuzzer ( ${TARGET} ${FUZZER} )
		endforeach ()
	endforeach ()
endfunction ()

# A fuzz target X_fuzz.cpp has its seeds in the folder X_seeds beside it. Without the fuzzer it replays them as a test.
function ( vex_fuzzer TARGET SOURCE )
	string ( REGEX REPLACE "_fuzz.cpp$" "_seeds" SEEDS "${SOURCE}" )
	if ( VEX_SANITIZE MATCHES "fuzzer" )
		add_executable ( ${TARGET} ${SOURCE} )
		target_link_options ( ${TARGET} PRIVATE -fsanitize=fuzzer )
	else ()
		add_executable ( ${TARGET} ${SOURCE} "${PROJECT_SOURCE_DIR}/cmake/replay_seeds.cpp" )
		add_test ( NAME ${TARGET} COMMAND ${TARGET} "${SEEDS}" )
	endif ()
	target_link_libraries ( ${TARGET} PRIVATE vex_engine )
endfunction ()
