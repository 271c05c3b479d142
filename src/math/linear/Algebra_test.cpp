/*
 * Checks inverses, decompositions and equation solvers against stored reference cases, properties
 * that must hold, and small examples worked by hand. ReadCases feeds the decomposition test from a
 * text file; the other tests carry their data themselves. Matrices are compared through ExpectNear
 * where rounding is expected and exactly where the numbers come out even.
 */
#include "math/linear/Algebra.h"

#include <algorithm>
#include <cmath>
#include <fstream>
#include <random>
#include <sstream>
#include <vector>

#include "base/core/Error_test.h"
#include "base/core/Progress.h"

namespace {

using List = std::vector<double>;

// The values go in row by row; there must be no more than rows x cols of them, as nothing checks
// it.
BVMatrix Make(i32 rows, i32 cols, const List& values) {
  BVMatrix result(rows, cols);
  std::copy(values.begin(), values.end(), result.GetBuffer());
  return result;
}

// The tolerance is absolute while b stays within 1 and grows with its largest element beyond that.
// A wrong size leaves only this function, and the calling test goes on.
void ExpectNear(const BVMatrix& a, const BVMatrix& b, double tolerance) {
  ASSERT_EQ(a.GetRows(), b.GetRows());
  ASSERT_EQ(a.GetCols(), b.GetCols());
  const double largest = std::max(1.0, std::fabs(b.IsEmpty() ? 0 : b.GetMaxAbs()));
  EXPECT_LE((a - b).GetNorm(), tolerance * largest);
}

struct Case {
  std::string name;
  BVMatrix matrix, singularValues, pseudoInverse;
};

// A case is a line with name, rows and columns, then the matrix, its singular values from the
// largest down, and the pseudo-inverse, whose sides are swapped.
std::vector<Case> ReadCases() {
  std::ifstream file(TINTORA_SOURCE_DIR "/src/math/linear/Algebra_test.txt");
  std::vector<Case> cases;
  const auto read = [&](i32 rows, i32 cols) {
    BVMatrix result(rows, cols);
    for (i32 i = 0; i < rows * cols; ++i) file >> result.GetBuffer()[i];
    return result;
  };
  std::string line;
  while (std::getline(file, line)) {
    // Also skips what the number reads leave behind: they stop before the end of their last line,
    // so the next getline finds an empty rest.
    if (line.empty() || line[0] == '#') continue;
    std::istringstream head(line);
    Case next;
    i32 rows, cols;
    head >> next.name >> rows >> cols;
    next.matrix = read(rows, cols);
    next.singularValues = read(1, std::min(rows, cols));
    next.pseudoInverse = read(cols, rows);
    cases.push_back(next);
  }
  // A file that cannot be opened is not noticed here, but gives no cases and fails the count in
  // the test.
  EXPECT_FALSE(file.bad());
  return cases;
}

TEST(Algebra, DecomposesAsNumpyDoes) {
  const std::vector<Case> cases = ReadCases();
  EXPECT_EQ(cases.size(), 8u);
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    BVMatrix u, w, v;
    SVD(c.matrix, u, w, v);
    const i32 count = c.singularValues.GetCols();
    ExpectNear(Multiply(Multiply(u, w), Transposed(v)), c.matrix, 1e-13);
    EXPECT_TRUE(w.IsDiagonal(0));
    EXPECT_TRUE(Multiply(Transposed(v), v).IsIdentity(1e-13));

    BVVector values(count);
    // SVD promises no order, so the values are sorted under a minus sign to run downwards: 1, 3, 2
    // becomes -3, -2, -1 and then 3, 2, 1 as in the file.
    for (i32 i = 0; i < count; ++i) values[i] = -w.Get(i, i);
    values.Sort();
    ExpectNear(Transposed(BVMatrix(-values)), c.singularValues, 1e-13);

    ExpectNear(PseudoInverse(c.matrix, kSingularValues, 1e-9), c.pseudoInverse, 1e-9);
    // With dependent rows or columns the normal equations have a singular product, and its partial
    // inverse does not lead to the pseudo-inverse.
    const bool hasFullRank = c.singularValues.Get(0, count - 1) > 1e-9;
    if (hasFullRank)
      ExpectNear(PseudoInverse(c.matrix, kNormalEquations, 0), c.pseudoInverse, 1e-9);
    if (hasFullRank && c.matrix.GetRows() == c.matrix.GetCols()) {
      ExpectNear(Inverted(c.matrix), c.pseudoInverse, 1e-9);
    }
  }
}

TEST(Algebra, InvertsEverySize) {
  std::mt19937 random(5);
  for (i32 n = 1; n <= 12; ++n) {
    for (i32 run = 0; run < 20; ++run) {
      BVMatrix a(n, n);
      // The generator gives 32 bits, so the elements lie between -2 and about 2.3. The fixed seed
      // makes every run see the same matrices, and the sizes cover both the closed forms and the
      // elimination.
      for (i32 i = 0; i < n * n; ++i) a.GetBuffer()[i] = random() / 1e9 - 2;
      const BVMatrix inverse = Inverted(a);
      EXPECT_TRUE(Multiply(a, inverse).IsIdentity(1e-8)) << n;
      EXPECT_EQ(inverse.GetType(), 0u);
    }
  }
  EXPECT_EQ(Inverted(Make(2, 2, {2, 0, 0, 4})), Make(2, 2, {0.5, 0, 0, 0.25}));
  EXPECT_ERROR(BVError::DimMismatch, Inverted(BVMatrix(2, 3)));
  EXPECT_TRUE(Inverted(BVMatrix()).IsEmpty());
}

TEST(Algebra, SingularMatrices) {
  // Two rows fail in the closed form, five in the elimination, so both ways to find a singular
  // matrix are taken.
  const BVMatrix small = Make(2, 2, {1, 2, 2, 4});
  BVMatrix large(5, 5);
  large.SetIdentity();
  large.At(0, 0) = 0;
  for (const BVMatrix& a : {small, large}) {
    EXPECT_ERROR(BVError::SingularMatrixErr, Invert(a, kInvertOrRaise));
    EXPECT_EQ(Invert(a, kInvertOrEmpty), BVMatrix());
  }
  // Row 2 4 becomes the first pivot row and 1 2 / 0 0 remains, with 0 0.5 / 1 -0.5 as the result
  // so far. The second column has no pivot, which sets the second row to 0.
  EXPECT_EQ(Invert(small, kInvertOrPartial), Make(2, 2, {0, 0.5, 0, 0}));
  EXPECT_EQ(Invert(large, kInvertOrPartial), large);
  EXPECT_EQ(FindPivotRow(Make(3, 1, {0, -3, 3}), 0), 1);
}

TEST(Algebra, LeastSquares) {
  // The line through (0, 1), (1, 3), (2, 5) and, twice, the points 1 above and below it at 3.
  const BVMatrix a = Make(5, 2, {0, 1, 1, 1, 2, 1, 3, 1, 3, 1});
  const BVVector x = SolveLeastSquares(a, BVVector(5, 0, List{1, 3, 5, 8, 6}.data()));
  // The normal equations are 23 x + 9 y = 55 and 9 x + 5 y = 23, which slope 2 and intercept 1
  // solve.
  EXPECT_NEAR(x[0], 2, 1e-12);
  EXPECT_NEAR(x[1], 1, 1e-12);
  EXPECT_ERROR(BVError::DimMismatch, SolveLeastSquares(a, BVVector(4)));
  EXPECT_ERROR(BVError::ArgErr, PseudoInverse(a, 7, 0));
}

TEST(Algebra, DecompositionReportsAndSurvivesNumbersThatAreNone) {
  struct Steps : BVProgress {
    void SetProgress(double fraction) override { values.push_back(fraction); }
    List values;
  } steps;
  BVMatrix u, w, v;
  SVD(Make(2, 3, {1, 2, 3, 4, 5, 6}), u, w, v, &steps);
  // Two singular values make four steps, one for each column made bidiagonal and one for each
  // value found. Quarters are exact in binary, so they can be compared as they are.
  EXPECT_EQ(steps.values, (List{0.25, 0.5, 0.75, 1}));
  SVD(BVMatrix(), u, w, v);
  EXPECT_TRUE(u.IsEmpty() && w.IsEmpty() && v.IsEmpty());

  for (const double bad : {std::nan(""), HUGE_VAL}) {
    EXPECT_THROW(SVD(Make(3, 3, {1, 2, 3, 4, bad, 6, 7, 8, 10}), u, w, v), BVError);
  }
}

TEST(Algebra, QuadraticRoots) {
  const struct {
    double a, b, c;
    i32 count;
    double x1, x2;
  } cases[] = {
      {1, -3, 2, 2, 2, 1}, {1, 3, 2, 2, -2, -1}, {0, 2, -4, 1, 2, 2},
      {0, 0, 0, 1, 0, 0},  {1, 0, 1, 0, 0, 1},   {1, -2, 5, 0, 1, -2},
      {2, 0, 0, 1, 0, 0},  {1, 2, 1, 1, -1, -1}, {1, -1e8, 1, 2, 1e8, 1e-8},
  };
  for (const auto& c : cases) {
    // No case expects 9, so a result that was not written shows up.
    double x1 = 9, x2 = 9;
    EXPECT_EQ(SolveQuadratic(c.a, c.b, c.c, &x1, &x2), c.count) << c.a << ' ' << c.b << ' ' << c.c;
    EXPECT_DOUBLE_EQ(x1, c.x1);
    EXPECT_DOUBLE_EQ(x2, c.x2);
  }
  EXPECT_EQ(SolveQuadratic(0, 0, 5, nullptr, nullptr), 0);
  EXPECT_EQ(SolveQuadratic(1, -3, 2, nullptr, nullptr), 2);
}

// The real roots as numpy.roots finds them, each one once.
TEST(Algebra, CubicRoots) {
  const struct {
    List polynomial, roots;
  } cases[] = {
      {{1, -6, 11, -6}, {1, 2, 3}},
      {{2, -3, -11, 6}, {-2, 0.5, 3}},
      {{1, 0, 0, -8}, {2}},
      {{1, 3, 3, 1}, {-1}},
      {{1, 2, 3, 4}, {-1.6506291914393885}},
      {{-1, 0.5, 7, 2}, {-2.2333405978342276, -0.2956495202183435, 3.0289901180525702}},
      {{1, -1000, 1, -1}, {999.9990009990031}},
      {{1, -4, 5, -2}, {1, 2}},
      {{1, 0, 1, 0}, {0}},
      {{3, -6, 0, 0}, {0, 2}},
      {{3, 0, 0, 0}, {0}},
      {{0, 1, -5, 6}, {2, 3}},
  };
  for (const auto& c : cases) {
    double x[3] = {};
    const List& p = c.polynomial;
    const i32 count = SolveCubicEquation(p[0], p[1], p[2], p[3], x, x + 1, x + 2);
    List roots(x, x + count);
    std::sort(roots.begin(), roots.end());
    // Needs sorted input, where b is not below a. Double roots come back twice or with small
    // differences and must count once.
    const auto isSame = [](double a, double b) { return b - a < 1e-6; };
    roots.erase(std::unique(roots.begin(), roots.end(), isSame), roots.end());
    ASSERT_EQ(roots.size(), c.roots.size()) << testing::PrintToString(p);
    for (u32 i = 0; i < roots.size(); ++i) EXPECT_NEAR(roots[i], c.roots[i], 1e-7);
  }
  EXPECT_EQ(SolveCubicEquation(1, -6, 11, -6, nullptr, nullptr, nullptr), 3);
}

// Curves ask for roots of what is nearly a parabola.
TEST(Algebra, CubicWithATinyFirstCoefficient) {
  // Below 0.01 the solver takes the way for a far root, above it the closed form; the last two
  // steps, about 0.0185 and 0.0556, test the latter.
  for (double a = 1e-17; a < 0.1; a *= 3) {
    for (const double sign : {-1.0, 1.0}) {
      double x[3] = {};
      ASSERT_EQ(SolveCubicEquation(sign * a, 1, 1, -0.75, x, x + 1, x + 2), 3) << a;
      std::sort(x, x + 3);
      // The far root lies near -1 / a: first after sorting when the coefficient is positive, last
      // when it is negative. The other two stay near -1.5 and 0.5, the roots of the parabola.
      const double* near = sign > 0 ? x + 1 : x;
      for (const double root : {near[0], near[1]}) {
        EXPECT_NEAR(((sign * a * root + 1) * root + 1) * root, 0.75, 1e-12) << a;
      }
      EXPECT_LT(near[0], -1);
      EXPECT_GT(near[1], 0.4);
    }
  }
}

TEST(Algebra, DepressedCubic) {
  // Goes there and back: x = 2 gives 8 + 8 = 16, from which the root must be 2 again and the
  // coefficient 16 / 2 - 4 = 4.
  for (const double x : {0.3, 2.0, 11.0}) {
    EXPECT_NEAR(CubicRootCardano(CubicValue(x, 4), 4), x, 1e-12);
    EXPECT_NEAR(CubicLinearCoefficient(x, CubicValue(x, 4)), 4, 1e-12);
  }
  EXPECT_ERROR(BVError::DivZero, CubicLinearCoefficient(0, 1));
}

}  // namespace
