// One colour value, one set of parameters or one sampled curve: a small vector of doubles with the
// code of its colour type (0 = none). It is a value, copied and returned everywhere. Up to eight
// elements stand inside the object and never touch the heap; longer vectors share their elements
// until one of them writes. Different vectors may be used on different threads, also when they
// share elements; one vector serves one thread at a time.
//
// The type is a mark and no more: nothing here compares or converts it. Sums always run from the
// first element to the last, so that results can be repeated to the last bit. Errors: 7 for a
// position or range outside the vector, 23 for dimensions that do not fit together, 22 for a
// division by 0.
#pragma once

#include "base/core/Array.h"

class BVMatrix;
class BVStream;

// What transforms and matrices accept in place of a BVVector.
class BVVectorData {
 public:
  virtual ~BVVectorData() = default;
  virtual void Assign(const BVVectorData& other) = 0;
  virtual i32 GetDim() const = 0;
  virtual void SetDim(i32 dim) = 0;
  virtual double& At(i32 index) = 0;
  virtual double Get(i32 index) const = 0;
  virtual u32 GetType() const = 0;
  virtual void SetType(u32 type) = 0;
};

class BVVector final : public BVVectorData {
 public:
  using BVRelocatable = BVVector;

  BVVector() noexcept {}
  // Zeros, or a copy of `dim` values.
  explicit BVVector(i32 dim, u32 type = 0, const double* values = nullptr);
  // The elements beyond the fourth are 0.
  BVVector(i32 dim, u32 type, double x0, double x1 = 0, double x2 = 0, double x3 = 0)
      : type_(type), dim_(dim) {
    if (dim > 4) [[unlikely]]
      SetZeros();
    double* x = GetBuffer();
    x[0] = x0;
    x[1] = x1;
    x[2] = x2;
    x[3] = x3;
  }
  explicit BVVector(const BVVectorData& other);
  // Plain numbers without a colour type, such as Of(0, 0.5, 1).
  template <class... Numbers>
  static BVVector Of(Numbers... numbers) {
    BVVector result = Uninitialized(sizeof...(numbers), 0);
    double* to = result.GetBuffer();
    ((*to++ = numbers), ...);
    return result;
  }
  // For a caller that writes all elements at once.
  static BVVector Uninitialized(i32 dim, u32 type) {
    BVVector result;
    if (dim > kInside) result.outside_.SetSizeUninitialized(dim);
    result.type_ = type;
    result.dim_ = dim;
    return result;
  }
  BVVector(const BVVector& other) noexcept
      : outside_(other.outside_), type_(other.type_), dim_(other.dim_) {
    CopyInside(other);
  }
  BVVector(BVVector&& other) noexcept
      : outside_(static_cast<BVArray<double>&&>(other.outside_)),
        type_(other.type_),
        dim_(other.dim_) {
    CopyInside(other);
    if (dim_ > kInside) other.dim_ = 0;
  }
  BVVector& operator=(const BVVector& other) noexcept {
    outside_ = other.outside_;
    type_ = other.type_;
    dim_ = other.dim_;
    CopyInside(other);
    return *this;
  }
  BVVector& operator=(BVVector&& other) noexcept {
    outside_ = static_cast<BVArray<double>&&>(other.outside_);
    type_ = other.type_;
    const i32 dim = other.dim_;
    if (dim > kInside) other.dim_ = 0;
    dim_ = dim;
    CopyInside(other);
    return *this;
  }
  void Assign(const BVVectorData& other) override;

  // The dimension may be negative: some curves store a code there. Such a vector has no elements.
  i32 GetDim() const override { return dim_; }
  // Keeps what fits; new elements are 0.
  void SetDim(i32 dim) override;
  u32 GetType() const override { return type_; }
  void SetType(u32 type) override { type_ = type; }

  // Writable access detaches from other holders of the same elements.
  double& At(i32 index) override {
    CheckIndex(index);
    return GetBuffer()[index];
  }
  double Get(i32 index) const override {
    CheckIndex(index);
    return GetData()[index];
  }
  double& operator[](i32 index) { return At(index); }
  double operator[](i32 index) const { return Get(index); }
  // For loops: no check, and UncheckedAt does not detach. Call GetBuffer once before such a loop.
  double& UncheckedAt(i32 index) { return const_cast<double*>(GetData())[index]; }
  double UncheckedGet(i32 index) const { return GetData()[index]; }
  const double* GetData() const { return dim_ > kInside ? outside_.GetData() : inside_; }
  double* GetBuffer() { return dim_ > kInside ? outside_.GetBuffer() : inside_; }
  const double* begin() const { return GetData(); }
  const double* end() const { return GetData() + GetCount(); }

  // `count` numbers, such as Set(3, 0.1, 0.2, 0.3).
  template <class... Numbers>
  void Set(i32 count, Numbers... numbers) {
    const double values[] = {static_cast<double>(numbers)...};
    if (count > static_cast<i32>(sizeof...(numbers))) RaiseIndex(__LINE__);
    SetValues(count, values);
  }
  void SetValues(i32 count, const double* values);
  void GetValues(double* values) const;

  // Ranges run from `first` to `last`, both included; a negative first is 0, a negative last the
  // last element.
  void Fill(double value, i32 first = -1, i32 last = -1);
  void InsertAt(i32 index, double value);
  void RemoveAt(i32 index);
  BVVector SubVector(i32 start, i32 count = -1) const;  // -1 takes all that follow

  // Bit by bit: 0.0 differs from -0.0, and a NaN equals itself. Types are not compared.
  friend bool operator==(const BVVector& a, const BVVector& b) {
    if (a.GetCount() != b.GetCount()) return false;
    const double *x = a.GetData(), *y = b.GetData();
    return x == y || std::memcmp(x, y, sizeof(double) * static_cast<u32>(a.GetCount())) == 0;
  }

  // An empty vector has the sums and lengths 0; its mean and its extremes are error 23. The first
  // of equal elements wins.
  double GetSum(i32 first = -1, i32 last = -1) const;
  double GetSumAbs(i32 first = -1, i32 last = -1) const;
  double GetMean(i32 first = -1, i32 last = -1) const;
  double GetMax(i32 first = -1, i32 last = -1) const;
  double GetMin(i32 first = -1, i32 last = -1) const;
  i32 GetMaxIndex(i32 first = -1, i32 last = -1) const;
  i32 GetMinIndex(i32 first = -1, i32 last = -1) const;
  double GetMaxAbs(i32 first = -1, i32 last = -1) const;  // with its sign, as GetMinAbs
  double GetMinAbs(i32 first = -1, i32 last = -1) const;
  double SquaredLength(i32 first = -1, i32 last = -1) const;
  double Length(i32 first = -1, i32 last = -1) const;
  double Norm(double exponent) const;  // 0 is the largest magnitude, below 0 error 3

  // a / s multiplies by 1 / s, a /= s divides: the last bits differ, and searches see them.
  BVVector& operator+=(double value);
  BVVector& operator-=(double value);
  BVVector& operator*=(double factor);
  BVVector& operator/=(double divisor);
  BVVector& operator+=(const BVVector& other);
  BVVector& operator-=(const BVVector& other);
  BVVector operator-() const;

  void Clip(double lowest, double highest, i32 first = -1, i32 last = -1);
  // Each element between those of two vectors, as far as these reach; the upper limit wins.
  void ClipVector(const BVVector& lowest, const BVVector& highest, i32 first = -1, i32 last = -1);
  void Sort(i32 first = -1, i32 last = -1);

  // The vector as a curve sampled at equal steps of a position from 0 to 1. An empty one is the
  // identity.
  double GetAtPosition(double position) const;
  double FindPosition(double value) const;  // in a monotone curve
  BVVector Resample(i32 count) const;

  // Integers of the full range stand for the limits. Null or limits of another dimension: error 3.
  void ToUInt8(u8* values, const BVVector& lowest, const BVVector& highest) const;
  void FromUInt8(const u8* values, const BVVector& lowest, const BVVector& highest);
  void ToUInt16(u16* values, const BVVector& lowest, const BVVector& highest) const;
  void FromUInt16(const u16* values, const BVVector& lowest, const BVVector& highest);

  // `format` prints one double (null is "%f "), `separator` stands between two. Reading has single
  // precision and ends at the first place that holds no number.
  BVString ToText(const char* format = nullptr, const char* separator = nullptr) const;
  void FromText(const BVString& text);
  // The form in which vectors stand inside files, read with full precision.
  void ReadStream(BVStream& stream);
  void WriteStream(BVStream& stream, const char* format = nullptr) const;

 private:
  static constexpr i32 kInside = 8;

  i32 GetCount() const { return dim_ > 0 ? dim_ : 0; }
  void CheckIndex(i32 index) const {
    if (index < 0 || index >= dim_) [[unlikely]]
      RaiseIndex(__LINE__);
  }
  [[noreturn]] static void RaiseIndex(i32 line);
  void SetZeros();  // of a vector just made
  bool FindRange(i32* first, i32* last) const;
  // One by one, which the empty statement enforces: they were often written just before, and a
  // wider load would have to wait for those writes.
  void CopyInside(const BVVector& other) {
    if (dim_ > kInside) return;
    for (i32 i = 0; i < dim_; ++i) {
      inside_[i] = other.inside_[i];
      asm("");
    }
  }

  BVArray<double> outside_;  // the elements of a vector with more than kInside, else empty
  u32 type_ = 0;
  i32 dim_ = 0;
  double inside_[kInside];  // written as far as the dimension reaches
};

// Results are of the first vector's type.
BVVector operator+(const BVVector& a, const BVVector& b);
BVVector operator-(const BVVector& a, const BVVector& b);
BVVector operator*(const BVVector& a, double factor);
BVVector operator*(double factor, const BVVector& a);
BVVector operator/(const BVVector& a, double divisor);
BVVector operator*(const BVMatrix& a, const BVVector& v);  // of the matrix's type, as the next one
BVVector operator*(const BVVector& v, const BVMatrix& a);  // the vector as a row

BVVector Concat(const BVVector& a, const BVVector& b);
BVVector MultiplyElements(const BVVector& a, const BVVector& b);
// Without `throwOnZero` an element over 0 stays as it is.
BVVector Divide(const BVVector& a, const BVVector& b, bool throwOnZero = true);
BVVector ElementMax(const BVVector& a, const BVVector& b);
BVVector ElementMin(const BVVector& a, const BVVector& b);
BVVector Cross(const BVVector& a, const BVVector& b);  // of two vectors with three elements
BVVector Pow(const BVVector& a, double exponent);      // 0 to the power 0 is 0
BVVector SignedPow(const BVVector& a, double exponent);

double Dot(const BVVector& a, const BVVector& b);
double SquaredDistance(const BVVector& a, const BVVector& b);
double Distance(const BVVector& a, const BVVector& b);
double MaxDistance(const BVVector& a, const BVVector& b);

extern template class BVArray<BVVector>;
