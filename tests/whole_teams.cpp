/*
 * Keeps one static WholeTeams object alive for the program's whole run.
 */
#include "core/service/regions.h"

static const ozr::core::WholeTeams all_tests;
