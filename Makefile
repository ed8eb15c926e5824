# The front of the build: `make run` shows the engines at work, `make test` runs all tests.
# Both install what a new machine lacks. CMakePresets.json holds the build kinds below them.
JOBS ?= $(shell nproc)

.PHONY: run build all test bench packages
.DEFAULT_GOAL := build

run: build
	build/release/bin/fit
	build/release/bin/map

build: packages
	@cmake --preset release >/dev/null
	@cmake --build --preset release -j $(JOBS) --target fit map

all: build
	@cmake --build --preset release -j $(JOBS)

test: all
	ctest --preset release -j $(JOBS)
	@cmake --preset sanitize >/dev/null
	@cmake --build --preset sanitize -j $(JOBS)
	ctest --preset sanitize -j $(JOBS)

bench: all
	@for program in build/release/bin/bench_*; do $$program || exit 1; done

packages:
	@tools/packages.sh
