#pragma once

#include <cstdint>
#include <vector>

namespace qor {

// What the data model asks of the analysis of a tracked movie.
class VideoModel {
 public:
  virtual ~VideoModel() = default;

  // Loads the movie and its tracked objects for a data set (0: the latest one).
  virtual bool LoadDocument(uint32_t documentId, uint32_t dataSetId) = 0;

  // The centre of mass of points with these coordinates. The experiment's loop.
  virtual double ComputeCenterOfMass(const std::vector<double>& values) = 0;
};

}  // namespace qor
