#pragma once

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <limits>

// Runs our code and the floor below it in turn, so that a busy machine slows both, and prints the
// best time of each for one item, with their ratio.
template <class Ours, class Floor>
void CompareWithFloor(const char* name, double items, const Ours& ours, const Floor& floor,
                      int rounds = 100) {
  using Clock = std::chrono::steady_clock;
  const auto time = [items](const auto& work) {
    const auto start = Clock::now();
    work();
    return std::chrono::duration<double, std::nano>(Clock::now() - start).count() / items;
  };
  double bestOurs = std::numeric_limits<double>::max(), bestFloor = bestOurs;
  for (int i = 0; i < rounds; ++i) {
    bestOurs = std::min(bestOurs, time(ours));
    bestFloor = std::min(bestFloor, time(floor));
  }
  std::printf("%-36s %9.1f ns %9.1f ns   ratio %5.2f\n", name, bestOurs, bestFloor,
              bestOurs / bestFloor);
}
