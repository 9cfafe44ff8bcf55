/*
 * Fits published data sets and compares the coefficients with certified values to about six
 * digits. The table pairs each data set with an equation, optional start values and the certified
 * result. One test parses each equation, fits it through the handle and releases the handle again;
 * another fits one of the sets with the built-in power model. Both hand their result to
 * expectSixDigits, which does the comparing.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <string>
#include <vector>

#include "analysis/qoranalysis.h"

// Measured data whose least-squares coefficients are certified: the statistical reference data sets
// for non-linear regression of the U.S. National Institute of Standards and Technology.
namespace {

using Values = std::vector<double>;

struct Reference {
  const char* name;
  const char* equation;
  Values x;
  Values y;
  // Where start values are given, there is one for each certified coefficient, in the same order.
  Values guesses;    // empty to search without
  Values certified;  // in the order in which the coefficients appear
};

// Four models below share these points, so a change here touches all four. The vectors must stay
// above the table, which copies them while it is being initialised; within one source file that
// happens from top to bottom.
const Values kMisraX{77.6,  114.9, 141.1, 190.8, 239.9, 289.0, 332.8,
                     378.4, 434.8, 477.3, 536.8, 593.1, 689.1, 760.0};
const Values kMisraY{10.07, 14.73, 17.94, 23.93, 29.61, 35.18, 40.02,
                     44.82, 50.76, 55.05, 61.01, 66.40, 75.47, 81.78};

// The order matters: the last test picks its entry by index. New sets belong at the end, or that
// index has to move with them.
const Reference kReferences[] = {
    {"Misra1a",
     "A*(1-exp(-B*x))",
     kMisraX,
     kMisraY,
     {250, 5e-4},
     {2.3894212918e+02, 5.5015643181e-04}},
    {"Misra1b",
     "A*(1-(1+B*x/2)^(-2))",
     kMisraX,
     kMisraY,
     {300, 2e-4},
     {3.3799746163e+02, 3.9039091287e-04}},
    {"Misra1c",
     "A*(1-(1+2*B*x)^(-0.5))",
     kMisraX,
     kMisraY,
     {600, 2e-4},
     {6.3642725809e+02, 2.0813627256e-04}},
    {"Misra1d",
     "A*B*x/(1+B*x)",
     kMisraX,
     kMisraY,
     {450, 3e-4},
     {4.3736970754e+02, 3.0227324449e-04}},
    {"DanWood",
     "A*x^B",
     {1.309, 1.471, 1.490, 1.565, 1.611, 1.680},
     {2.138, 3.421, 3.597, 4.340, 4.882, 5.660},
     {},
     {7.6886226176e-01, 3.8604055871e+00}},
    {"BoxBOD",
     "A*(1-exp(-B*x))",
     {1, 2, 3, 5, 7, 10},
     {109, 149, 149, 191, 213, 224},
     {},
     {2.1380940889e+02, 5.4723748542e-01}},
    {"MGH09",
     "A*(x^2+x*B)/(x^2+x*C+D)",
     {4, 2, 1, 0.5, 0.25, 0.167, 0.125, 0.1, 0.0833, 0.0714, 0.0625},
     {0.1957, 0.1947, 0.1735, 0.1600, 0.0844, 0.0627, 0.0456, 0.0342, 0.0323, 0.0235, 0.0246},
     {0.25, 0.39, 0.415, 0.39},
     {1.9280693458e-01, 1.9128232873e-01, 1.2305650693e-01, 1.3606233068e-01}},
    {"Rat42",
     "A/(1+exp(B-C*x))",
     {9, 14, 21, 28, 42, 57, 63, 70, 79},
     {8.930, 10.800, 18.590, 22.330, 39.350, 56.110, 61.730, 64.620, 67.080},
     {75, 2.5, 0.07},
     {7.2462237576e+01, 2.6180768402e+00, 6.7359200066e-02}},
    {"Eckerle4",
     "A/B*exp(-0.5*((x-C)/B)^2)",
     {400,   405, 410,   415, 420,   425, 430,   435, 436.5, 438, 439.5, 441,
      442.5, 444, 445.5, 447, 448.5, 450, 451.5, 453, 454.5, 456, 457.5, 459,
      460.5, 462, 463.5, 465, 470,   475, 480,   485, 490,   495, 500},
     {0.0001575, 0.0001699, 0.0002350, 0.0003102, 0.0004917, 0.0008710, 0.0017418,
      0.0046400, 0.0065895, 0.0097302, 0.0149002, 0.0237310, 0.0401683, 0.0712559,
      0.1264458, 0.2073413, 0.2902366, 0.3445623, 0.3698049, 0.3668534, 0.3106727,
      0.2078154, 0.1164354, 0.0616764, 0.0337200, 0.0194023, 0.0117831, 0.0074357,
      0.0022732, 0.0008800, 0.0004579, 0.0002345, 0.0001586, 0.0001143, 0.0000710},
     {1.5, 5, 450},
     {1.5543827178e+00, 4.0888321754e+00, 4.5154121844e+02}},
    {"Thurber",
     "(A+B*x+C*x^2+D*x^3)/(1+E*x+F*x^2+G*x^3)",
     {-3.067, -2.981, -2.921, -2.912, -2.840, -2.797, -2.702, -2.699, -2.633, -2.481,
      -2.363, -2.322, -1.501, -1.460, -1.274, -1.212, -1.100, -1.046, -0.915, -0.714,
      -0.566, -0.545, -0.400, -0.309, -0.109, -0.103, 0.010,  0.119,  0.377,  0.790,
      0.963,  1.006,  1.115,  1.572,  1.841,  2.047,  2.200},
     {80.574,   84.248,   87.264,   87.195,   89.076,   89.608,   89.868,   90.101,
      92.405,   95.854,   100.696,  101.060,  401.672,  390.724,  567.534,  635.316,
      733.054,  759.087,  894.206,  990.785,  1090.109, 1080.914, 1122.643, 1178.351,
      1260.531, 1273.514, 1288.339, 1327.543, 1353.863, 1414.509, 1425.208, 1421.384,
      1442.962, 1464.350, 1468.705, 1447.894, 1457.628},
     {1300, 1500, 500, 75, 1, 0.4, 0.05},
     {1.2881396800e+03, 1.4910792535e+03, 5.8323836877e+02, 7.5416644291e+01, 9.6629502864e-01,
      3.9797285797e-01, 4.9727297349e-02}},
};

// The bound is relative, since coefficients range from about 2e-4 to above 1e3: 5e-7 of 238.94 is
// about 1.2e-4. Absolute values are compared because in A/B*exp(-0.5*((x-C)/B)^2) changing the
// signs of both A and B leaves the curve as it was. A failed status ends this helper but not the
// loop that calls it, so the remaining sets are still checked.
void expectSixDigits(const Reference& reference, const QORAnalysis_FitResult& fit) {
  ASSERT_EQ(fit.status, 0) << reference.name;
  // A bell of width -B is the same as one of width B.
  for (size_t i = 0; i < reference.certified.size(); ++i)
    EXPECT_NEAR(std::fabs(fit.coefficients[i] / reference.certified[i]), 1, 5e-7)
        << reference.name << " coefficient " << i;
}

TEST(ReferenceData, TypedEquationsFindTheCertifiedCoefficients) {
  for (const Reference& reference : kReferences) {
    const QORAnalysis_ParseResult equation =
        QORAnalysis_parseEquation(reference.equation, "x", false);
    // Stops the whole test here, because without a parsed equation there is no handle to fit with
    // or to release.
    ASSERT_EQ(equation.status, 0) << reference.name;
    // The input takes plain pointers, so these copies have to live until the fit returns; the
    // shared table stays untouched.
    Values x = reference.x, y = reference.y, guesses = reference.guesses;
    QORAnalysis_FitInput input =
        QORAnalysis_initFitInput(QORANALYSIS_FIT_CUSTOM, x.data(), y.data(), x.size());
    input.handle = equation.handle;
    // Without this the field keeps what the initialiser put there, and the fitter has to find its
    // own start.
    if (!guesses.empty()) input.guesses = guesses.data();
    expectSixDigits(reference, QORAnalysis_fit(&input, false));
    QORAnalysis_releaseHandle(equation.handle);
  }
}

TEST(ReferenceData, TheBuiltInPowerFindsThem) {
  // Entry 4 is DanWood, whose equation A*x^B has the form of the built-in power model, with the
  // coefficients in the same order. No start values are passed here either.
  const Reference& reference = kReferences[4];
  Values x = reference.x, y = reference.y;
  const QORAnalysis_FitInput input =
      QORAnalysis_initFitInput(QORANALYSIS_FIT_POWER, x.data(), y.data(), x.size());
  expectSixDigits(reference, QORAnalysis_fit(&input, false));
}

}  // namespace
