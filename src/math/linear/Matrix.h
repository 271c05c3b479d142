// A dense matrix of doubles with the code of a colour type (0 = none). Most often it is a set of
// colours: each column is one colour value, each row one channel. Copies share the elements until
// one of them writes. Different matrices may be used on different threads, also when they share
// elements; one matrix serves one thread at a time.
//
// The elements stand row after row. A column is therefore gathered: work on many columns runs along
// the rows (GetData). Size a matrix first and fill it after; appending column by column copies it
// each time. Errors: 7 for positions outside the matrix, 23 for shapes that do not fit together, 22
// for a division by 0.
#pragma once

#include "math/linear/Vector.h"

// What transforms accept in place of a BVMatrix.
class BVMatrixData {
 public:
  virtual ~BVMatrixData() = default;
  virtual void Assign(const BVMatrixData& other) = 0;
  virtual i32 GetRows() const = 0;
  virtual i32 GetCols() const = 0;
  virtual void Resize(i32 rows, i32 cols) = 0;
  virtual double& At(i32 row, i32 col) = 0;
  virtual double Get(i32 row, i32 col) const = 0;
  virtual u32 GetType() const = 0;
  virtual void SetType(u32 type) = 0;
};

class BVMatrix final : public BVMatrixData {
 public:
  using BVRelocatable = BVMatrix;

  explicit BVMatrix(i32 rows = 0, i32 cols = 0, u32 type = 0);  // zeros
  explicit BVMatrix(const BVMatrixData& other);
  explicit BVMatrix(const BVVector& column);
  BVMatrix(const BVMatrix&) noexcept = default;
  BVMatrix(BVMatrix&& other) noexcept
      : values_(static_cast<BVArray<double>&&>(other.values_)),
        type_(other.type_),
        rows_(other.rows_),
        cols_(other.cols_) {
    other.rows_ = other.cols_ = 0;
  }
  BVMatrix& operator=(const BVMatrix&) noexcept = default;
  BVMatrix& operator=(BVMatrix&& other) noexcept;
  void Assign(const BVMatrixData& other) override;
  void AssignVector(const BVVectorData& column);
  void Clear() { *this = BVMatrix(); }

  // A matrix without elements may still have rows or columns.
  i32 GetRows() const override { return rows_; }
  i32 GetCols() const override { return cols_; }
  bool IsEmpty() const { return rows_ < 1 || cols_ < 1; }
  u32 GetType() const override { return type_; }
  void SetType(u32 type) override { type_ = type; }
  // Elements keep their row and column; new ones are 0.
  void Resize(i32 rows, i32 cols) override;

  // Writable access detaches from other holders of the same elements.
  double& At(i32 row, i32 col) override {
    CheckIndex(row, col);
    return values_.GetBuffer()[GetPlace(row, col)];
  }
  double Get(i32 row, i32 col) const override {
    CheckIndex(row, col);
    return values_.GetData()[GetPlace(row, col)];
  }
  // For loops: no check, and UncheckedAt does not detach. Call GetBuffer once before such a loop.
  double& UncheckedAt(i32 row, i32 col) {
    return const_cast<double*>(values_.GetData())[GetPlace(row, col)];
  }
  double UncheckedGet(i32 row, i32 col) const { return values_.GetData()[GetPlace(row, col)]; }
  const double* GetData() const { return values_.GetData(); }  // null when there are no elements
  double* GetBuffer() { return values_.GetBuffer(); }

  BVVector GetColumn(i32 col) const;
  BVVector GetRow(i32 row) const;
  void SetColumn(i32 col, const BVVector& column);  // the type stays, as in SetRow
  void SetRow(i32 row, const BVVector& values);
  // In front of a column, or at the end for -1. The first column gives an empty matrix its rows and
  // its type; later ones of another dimension are error 3.
  void InsertColumn(i32 index, const BVVector& column);
  void RemoveColumn(i32 col);
  void RemoveRow(i32 row);
  BVMatrix SubMatrix(i32 row, i32 col, i32 rows, i32 cols) const;

  // Row after row, such as SetValues(2, 2, 1, 0, 0, 1).
  template <class... Numbers>
  void SetValues(i32 rows, i32 cols, Numbers... numbers) {
    const double values[] = {static_cast<double>(numbers)...};
    SetArray(rows, cols, values, static_cast<i32>(sizeof...(numbers)));
  }
  void Fill(double value);
  void SetIdentity();  // a matrix that is not square gets ones on its leading diagonal
  void Clamp(double lowest, double highest);

  // a / s multiplies by 1 / s, a /= s divides.
  BVMatrix& operator+=(double value);
  BVMatrix& operator-=(double value);
  BVMatrix& operator*=(double factor);
  BVMatrix& operator/=(double divisor);

  // By value: 0.0 equals -0.0, a NaN nothing. Types are not compared.
  friend bool operator==(const BVMatrix& a, const BVMatrix& b) { return a.IsEqual(b); }

  // An empty matrix has the sum, mean and norm 0; its extremes are error 23.
  double GetSum() const;
  double GetMean() const;
  double GetMax() const;
  double GetMin() const;
  double GetMaxAbs() const;  // with its sign; the first of equal ones
  double GetNorm() const;    // the root of the sum of squares

  bool IsDiagonal(double tolerance) const;
  bool IsScalar(double tolerance) const;  // a number times the identity
  bool IsIdentity(double tolerance) const;

  // Rows, columns and type as a header, then the elements row after row; `format` prints one double
  // (null is "%f "). Reading has single precision; without a header it fills the matrix as it is.
  // Text that is too short or holds no number is error 19.
  enum TextFlags : u32 { kNoHeader = 1, kLineFeeds = 2 };
  BVString WriteText(const char* format = nullptr, u32 flags = 0) const;
  void ReadText(const BVString& text, u32 flags = 0);

 private:
  std::size_t GetPlace(i32 row, i32 col) const {
    return static_cast<std::size_t>(row) * static_cast<u32>(cols_) + static_cast<u32>(col);
  }
  void CheckIndex(i32 row, i32 col) const {
    if (row < 0 || row >= rows_ || col < 0 || col >= cols_) [[unlikely]]
      RaiseIndex(__LINE__);
  }
  [[noreturn]] static void RaiseIndex(i32 line);
  void SetArray(i32 rows, i32 cols, const double* values, i32 count);
  bool IsEqual(const BVMatrix& other) const;

  BVArray<double> values_;  // rows x columns elements, or none
  u32 type_;
  i32 rows_, cols_;
};

// The type of a product is 0, but for two square matrices of one type.
BVMatrix Multiply(const BVMatrix& a, const BVMatrix& b);
BVMatrix Transposed(const BVMatrix& a);  // of type 0

// Results are of the first matrix's type.
BVMatrix operator+(const BVMatrix& a, const BVMatrix& b);
BVMatrix operator-(const BVMatrix& a, const BVMatrix& b);
BVMatrix operator*(const BVMatrix& a, double factor);
BVMatrix operator*(double factor, const BVMatrix& a);
BVMatrix operator/(const BVMatrix& a, double divisor);
BVMatrix operator+(const BVMatrix& a, double value);
BVMatrix operator-(const BVMatrix& a, double value);
BVMatrix Pow(const BVMatrix& a, double exponent);
// Adds factor x v to every column.
BVMatrix AddScaledVector(const BVMatrix& a, double factor, const BVVector& v);

extern template class BVArray<BVMatrix>;
