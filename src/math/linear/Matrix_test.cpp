/*
 * Checks matrices against small results worked out by hand, and products against a plain triple
 * loop over random input. Two helpers turn a flat list into a matrix and back, so that a mistake
 * in stride or order shows up as a different list. Within several tests the steps build on each
 * other: the matrix that one step has resized or cut is the input of the next, so their order
 * matters. Failure cases expect one particular error code.
 */
#include "math/linear/Matrix.h"

#include <cmath>
#include <random>
#include <vector>

#include "base/core/Error_test.h"
#include "base/core/String.h"

namespace {

using List = std::vector<double>;

// The list must hold no more than rows x cols numbers, since the copy runs over the buffer without
// a check.
BVMatrix Make(i32 rows, i32 cols, const List& values, u32 type = 0) {
  BVMatrix result(rows, cols, type);
  std::copy(values.begin(), values.end(), result.GetBuffer());
  return result;
}

// A matrix without elements has a null pointer and may still have rows or columns, so it is
// answered before any pointer arithmetic.
List Values(const BVMatrix& a) {
  return a.IsEmpty() ? List() : List(a.GetData(), a.GetData() + a.GetRows() * a.GetCols());
}

BVMatrix Random(i32 rows, i32 cols, std::mt19937& random) {
  BVMatrix result(rows, cols);
  // The generator's 32 bits become numbers from -2 to about 2.29. Mixed signs and uneven fractions
  // make sums round, so that another order of adding can show in the last bits.
  for (i32 i = 0; i < rows * cols; ++i) result.GetBuffer()[i] = random() / 1e9 - 2;
  return result;
}

TEST(Matrix, CopiesShareUntilOneIsWritten) {
  BVMatrix a = Make(2, 2, {1, 2, 3, 4}, 8);
  BVMatrix b = a;
  EXPECT_EQ(a.GetData(), b.GetData());
  // The write detaches b first; a keeps the old elements.
  b.At(0, 0) = 9;
  EXPECT_EQ(Values(a), (List{1, 2, 3, 4}));
  EXPECT_EQ(Values(b), (List{9, 2, 3, 4}));
  BVMatrix c = a;
  c.SetColumn(1, BVVector::Of(7, 8));
  EXPECT_EQ(Values(a), (List{1, 2, 3, 4}));
  EXPECT_EQ(Values(c), (List{1, 7, 3, 8}));
  EXPECT_EQ(c.GetType(), 8u);
  // What changes nothing shares.
  EXPECT_EQ((a * 1.0).GetData(), a.GetData());
  EXPECT_EQ((a + 0.0).GetData(), a.GetData());
  EXPECT_EQ((a / 1.0).GetData(), a.GetData());
}

TEST(Matrix, KeepsElementsWhenItsSizeChanges) {
  BVMatrix a = Make(3, 2, {1, 2, 3, 4, 5, 6});
  const BVMatrix old = a;
  a.Resize(2, 3);
  // Elements keep their place, not their position in the buffer: the rows 1 2, 3 4, 5 6 lose the
  // last one and gain a column of zeros.
  EXPECT_EQ(Values(a), (List{1, 2, 0, 3, 4, 0}));
  a.Resize(4, 3);
  EXPECT_EQ(Values(a), (List{1, 2, 0, 3, 4, 0, 0, 0, 0, 0, 0, 0}));
  // Shrinking forgets what it cuts off. The second row returns as zeros, not as 3 4 0.
  a.Resize(1, 3);
  a.Resize(2, 3);
  EXPECT_EQ(Values(a), (List{1, 2, 0, 0, 0, 0}));
  // The column count outlives the elements, and a column is then a vector of dimension 0.
  a.Resize(0, 3);
  EXPECT_EQ(a.GetCols(), 3);
  EXPECT_EQ(a.GetData(), nullptr);
  EXPECT_EQ(a.GetColumn(1).GetDim(), 0);
  EXPECT_EQ(Values(old), (List{1, 2, 3, 4, 5, 6}));
  // 2^17 x 2^17 is 2^34 elements, which is 0 in 32 bits. The error shows that the size is not
  // calculated in that width.
  EXPECT_ERROR(BVError::MemFullErr, a.Resize(1 << 17, 1 << 17));
  EXPECT_ERROR(BVError::MemFullErr, BVMatrix(INT32_MAX, INT32_MAX));
}

TEST(Matrix, RowsAndColumnsComeAndGo) {
  BVMatrix a = Make(2, 3, {1, 2, 3, 4, 5, 6}, 5);
  // Dimension 2, type 7, then the elements 8 and 9.
  const BVVector v(2, 7, 8, 9);
  a.InsertColumn(1, v);
  EXPECT_EQ(Values(a), (List{1, 8, 2, 3, 4, 9, 5, 6}));
  a.InsertColumn(-1, v);
  EXPECT_EQ(Values(a), (List{1, 8, 2, 3, 8, 4, 9, 5, 6, 9}));
  EXPECT_EQ(a.GetType(), 5u);
  a.RemoveColumn(0);
  // The matrix has lost its first column by now, so 3 is the last of the four that remain.
  a.RemoveColumn(3);
  EXPECT_EQ(Values(a), (List{8, 2, 3, 9, 5, 6}));
  EXPECT_EQ(Values(a.SubMatrix(0, 1, 2, 2)), (List{2, 3, 5, 6}));
  a.RemoveRow(0);
  EXPECT_EQ(Values(a), (List{9, 5, 6}));
  a.SetRow(0, BVVector::Of(1, 2, 3));
  EXPECT_EQ(a.GetRow(0), BVVector(3, 5, 1, 2, 3));
  EXPECT_EQ(a.GetColumn(2), BVVector(1, 5, 3.0));

  BVMatrix empty;
  empty.InsertColumn(-1, v);
  EXPECT_EQ(Values(empty), (List{8, 9}));
  EXPECT_EQ(empty.GetType(), 7u);

  // The matrix is down to one row of three columns here, which makes each of the following
  // positions or dimensions wrong.
  EXPECT_ERROR(BVError::IndexError, a.InsertColumn(4, BVVector(1)));
  // A vector of the wrong dimension is an ArgErr when inserted, but an IndexError when set.
  EXPECT_ERROR(BVError::ArgErr, a.InsertColumn(0, v));
  EXPECT_ERROR(BVError::IndexError, a.SetColumn(0, v));
  EXPECT_ERROR(BVError::IndexError, a.SubMatrix(0, 1, 1, 3));
  EXPECT_ERROR(BVError::IndexError, a.SubMatrix(0, -1, 1, 1));
  EXPECT_ERROR(BVError::IndexError, a.Get(1, 0));
  EXPECT_ERROR(BVError::IndexError, a.GetColumn(3));
}

TEST(Matrix, Arithmetic) {
  const BVMatrix a = Make(2, 2, {1, -2, 3, 4}, 6), b = Make(2, 2, {5, 6, 7, 8}, 6);
  EXPECT_EQ(Values(a + b), (List{6, 4, 10, 12}));
  EXPECT_EQ(Values(a - b), (List{-4, -8, -4, -4}));
  EXPECT_EQ(Values(2.0 * a - 1.0), (List{1, -5, 5, 7}));
  EXPECT_EQ(Values(a / 2.0), (List{0.5, -1, 1.5, 2}));
  EXPECT_EQ(Values(Pow(b, 2)), (List{25, 36, 49, 64}));
  // Each row gets its own addend: 2 x 1 for the first, 2 x 10 for the second.
  EXPECT_EQ(Values(AddScaledVector(a, 2, BVVector::Of(1, 10))), (List{3, 0, 23, 24}));
  EXPECT_EQ(a * BVVector::Of(1, 2), BVVector(2, 6, -3, 11));
  // With the vector on the left the sums run down the columns: 1 x 1 + 2 x 3 = 7 and 1 x -2 + 2 x
  // 4 = 6.
  EXPECT_EQ(BVVector::Of(1, 2) * a, BVVector(2, 6, 7, 6));
  EXPECT_ERROR(BVError::DivZero, a / 0.0);
  EXPECT_ERROR(BVError::DimMismatch, a + BVMatrix(2, 3));
  EXPECT_ERROR(BVError::DimMismatch, a * BVVector(3));
}

// Fits and searches see the last bits: each element is summed over k upward from 0.
TEST(Matrix, ProductsAreExactToTheLastBit) {
  // The fixed seed repeats the same matrices in every run.
  std::mt19937 random(4);
  for (i32 run = 0; run < 50; ++run) {
    // Each size can be 0. With an inner size of 0 the product keeps its shape and holds zeros.
    const i32 rows = random() % 9, inner = random() % 40, cols = random() % 30;
    const BVMatrix a = Random(rows, inner, random), b = Random(inner, cols, random);
    const BVMatrix product = Multiply(a, b), transposed = Transposed(product);
    ASSERT_EQ(product.GetRows(), rows);
    ASSERT_EQ(product.GetCols(), cols);
    for (i32 i = 0; i < rows; ++i) {
      for (i32 j = 0; j < cols; ++j) {
        double sum = 0;
        for (i32 k = 0; k < inner; ++k) sum += b.Get(k, j) * a.Get(i, k);
        // Compared exactly on purpose; a tolerance would hide a changed order of summation.
        ASSERT_EQ(product.Get(i, j), sum);
        ASSERT_EQ(transposed.Get(j, i), sum);
      }
    }
  }
  EXPECT_ERROR(BVError::DimMismatch, Multiply(BVMatrix(2, 3), BVMatrix(2, 3)));
}

TEST(Matrix, OnlySquareProductsOfOneTypeHaveAType) {
  EXPECT_EQ(Multiply(BVMatrix(3, 3, 5), BVMatrix(3, 3, 5)).GetType(), 5u);
  EXPECT_EQ(Multiply(BVMatrix(3, 3, 5), BVMatrix(3, 3, 6)).GetType(), 0u);
  // The product is square, but its factors are not, so it has no type.
  EXPECT_EQ(Multiply(BVMatrix(2, 3, 5), BVMatrix(3, 2, 5)).GetType(), 0u);
}

TEST(Matrix, Reductions) {
  const BVMatrix a = Make(2, 2, {3, -5, 5, -1});
  EXPECT_EQ(a.GetSum(), 2);
  EXPECT_EQ(a.GetMean(), 0.5);
  EXPECT_EQ(a.GetMax(), 5);
  EXPECT_EQ(a.GetMin(), -5);
  // -5 and 5 are equally large, and -5 comes first row after row.
  EXPECT_EQ(a.GetMaxAbs(), -5);
  EXPECT_EQ(a.GetNorm(), std::sqrt(60));
  const BVMatrix empty;
  EXPECT_EQ(empty.GetSum() + empty.GetMean() + empty.GetNorm(), 0);
  EXPECT_ERROR(BVError::DimMismatch, empty.GetMaxAbs());

  EXPECT_TRUE(Make(1, 1, {0.0}) == Make(1, 1, {-0.0}));
  const BVMatrix nan = Make(1, 1, {std::nan("")});
  EXPECT_FALSE(nan == nan);
}

TEST(Matrix, KnowsTheIdentity) {
  BVMatrix a(3, 3);
  a.SetIdentity();
  EXPECT_TRUE(a.IsIdentity(0));
  EXPECT_TRUE((a * 2.0).IsScalar(0));
  // The diagonal is 2, so it is off by 1, more than the tolerance of 0.5.
  EXPECT_FALSE((a * 2.0).IsIdentity(0.5));
  // One element off the diagonal lies between the two tolerances that follow.
  a.At(0, 1) = 0.01;
  EXPECT_FALSE(a.IsDiagonal(0.001));
  EXPECT_TRUE(a.IsIdentity(0.02));
  // Without elements nothing contradicts a diagonal, yet an empty matrix is not an identity.
  EXPECT_TRUE(BVMatrix().IsDiagonal(0));
  EXPECT_FALSE(BVMatrix().IsIdentity(0));
  BVMatrix wide(2, 3);
  wide.SetIdentity();
  EXPECT_EQ(Values(wide), (List{1, 0, 0, 0, 1, 0}));
  EXPECT_FALSE(wide.IsDiagonal(0));
}

TEST(Matrix, Text) {
  BVMatrix a(2, 2);
  a.SetIdentity();
  EXPECT_EQ(a.WriteText(), "2 2 0 1.000000 0.000000 0.000000 1.000000 ");
  // Flag 2 breaks the line after the header and after each row; 3 also leaves out the header.
  EXPECT_EQ(a.WriteText("%.0f,", 2), "2 2 0 \n1,0,\n0,1,\n");
  EXPECT_EQ(a.WriteText("%.0f,", 3), "1,0,\n0,1,\n");

  BVMatrix b;
  b.ReadText("2 3 17 1 2 3 4 5 0.1");
  // The text is read as float, so 0.1 arrives as 0.1f and would not equal the double 0.1.
  EXPECT_EQ(b, Make(2, 3, {1, 2, 3, 4, 5, 0.1f}));
  EXPECT_EQ(b.GetType(), 17u);
  // Without a header the six numbers fill the 2 x 3 shape left by the previous read.
  b.ReadText("6 5 4 3 2 1 ", 1);
  EXPECT_EQ(Values(b), (List{6, 5, 4, 3, 2, 1}));
  b.ReadText("1 2 0 8 9");
  EXPECT_EQ(Values(b), (List{8, 9}));

  // Sizes that the text cannot hold allocate nothing.
  for (const char* text : {"", "1 2", "1 2 0", "1 2 0 8", "1 2 0 8 x", "65536 65536 0 1",
                           "2147483647 2147483647 0 1", "100000 100000 0 1 2 3"}) {
    // 65536 x 65536 is 0 in 32 bits, so a count of that width would ask for no elements at all.
    EXPECT_ERROR(BVError::FormatErr, b.ReadText(text)) << text;
  }
}

}  // namespace
