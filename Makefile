# The two commands of the README. PRESET is one of CMakePresets.json: release, release32, address,
# thread, fuzz.
PRESET ?= release

run: configure
	cmake --build --preset $(PRESET) --target run

test: configure
	cmake --build --preset $(PRESET)
	ctest --preset $(PRESET) -j $$(nproc)

configure:
	@tools/packages $(PRESET)
	cmake --preset $(PRESET)

.PHONY: run test configure
