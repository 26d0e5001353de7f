// The three parts of the suite. Each adds one run's samples for a store size.
#pragma once

#include <cstddef>

#include "report.hpp"

void benchStores(Report& report, std::size_t entries);
void benchLinks(Report& report, std::size_t entries);
void benchMaps(Report& report, std::size_t entries);
