# Each target sets up what it needs: packages, configuration, build.
MAKEFLAGS += --no-print-directory
build = cmake --preset $(1) --log-level=WARNING $(2) >/dev/null && cmake --build --preset $(1)
profiles = /usr/share/color/icc/ghostscript
example = cc -O2 -Wall -Iinclude
link = -Lbuild/release -lTintoraProfiler_x64 -Wl,-rpath,'$$ORIGIN'
test = ctest --preset $(1) --progress -j $$(nproc)

.PHONY: library test check demo bench ratios format

library: # build/release/libTintoraProfiler_x64.so, and qrun beside it
	@tools/packages library pages build
	@$(call build,release,-DTINTORA_TESTS=OFF) --target TintoraProfiler_x64 qrun

test:
	@tools/packages library pages build test
	@$(call build,dev)
	@$(call test,dev)

# The tests again under the sanitizers, and each fuzzer for a minute.
check: library
	@tools/packages library pages build test fuzz
	@$(call build,tsan)
	@$(call test,tsan)
	@$(call build,asan)
	@$(call test,asan)

demo: library # build/demo.png and build/demo.pdf
	@tools/packages demo
	@$(example) examples/proof.c examples/picture.c -o build/release/proof $(link) -lz -lm
	@build/release/proof build/demo.png $(profiles)/srgb.icc $(profiles)/default_cmyk.icc
	@$(example) examples/host.c -o build/release/host $(link)
	@XDG_DATA_HOME="$$PWD/build/data" build/release/host examples/poster.pdf build/demo.pdf $(profiles)/default_cmyk.icc

bench:
	@tools/packages library pages build bench
	@$(call build,release,-DTINTORA_TESTS=OFF) --target bench qrun
	@build/release/bench --benchmark_counters_tabular=true --benchmark_filter='$(only)'

# Pages as pictures, JPEG 2000 and guides of spot colours beside the programs that do them, too.
ratios:
	@$(MAKE) bench only='Job_(Pages|JPEG2000|SpotColors)'

format:
	@tools/packages test
	@tools/format
