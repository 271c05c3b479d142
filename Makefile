# Each target sets up what it needs: packages, configuration, build.
MAKEFLAGS += --no-print-directory
build = cmake --preset $(1) --log-level=WARNING $(2) >/dev/null && cmake --build --preset $(1)
test = ctest --preset $(1) --progress -j $$(nproc)

.PHONY: library test check demo bench format

library: # build/release/libTintoraProfiler_x64.so
	@tools/packages library build
	@$(call build,release,-DTINTORA_TESTS=OFF) --target TintoraProfiler_x64

test:
	@tools/packages library build test
	@$(call build,dev)
	@$(call test,dev)

# The fuzzers for a minute each, then the tests again under the sanitizers.
check: library
	@tools/packages library build test fuzz
	@$(call build,fuzz)
	@$(call test,fuzz)
	@$(call build,tsan)
	@$(call test,tsan)
	@$(call build,asan)
	@$(call test,asan)

demo:
	@test -f examples/host.c || { echo "demo: examples/host.c is missing, the program that shows the library at work"; exit 1; }
	@$(MAKE) library
	@cc -O2 -Wall -Iinclude examples/host.c -o build/release/host -ldl -lm
	@build/release/host build/release/libTintoraProfiler_x64.so

bench:
	@tools/packages library build bench
	@$(call build,release,-DTINTORA_TESTS=OFF) --target bench
	@build/release/bench

format:
	@tools/packages test
	@tools/format
