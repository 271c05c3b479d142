// The singular value decomposition after Golub and Reinsch: Householder reflections make the matrix
// bidiagonal, then shifted QR sweeps make it diagonal. The work is done on columns, so these are
// kept one after the other in memory.
#include <algorithm>
#include <cmath>
#include <vector>

#include "base/core/Progress.h"
#include "math/linear/Algebra.h"

namespace {

constexpr i32 kMostSweeps = 30;

[[noreturn]] void Raise(i32 code, i32 line) {
  BVRaise(code, "BVMatrix", line);
}

double WithSignOf(double value, double sign) {
  return sign >= 0 ? std::fabs(value) : -std::fabs(value);
}

// Without the overflow that squaring the larger side could bring.
double Hypotenuse(double a, double b) {
  a = std::fabs(a);
  b = std::fabs(b);
  if (a > b) return a * std::sqrt(1 + (b / a) * (b / a));
  return b == 0 ? 0 : b * std::sqrt(1 + (a / b) * (a / b));
}

class Decomposition {
 public:
  // `columns` holds n columns of length m, m >= n.
  Decomposition(std::vector<double> columns, i32 m, i32 n, BVProgress* progress)
      : u_(std::move(columns)),
        v_(static_cast<std::size_t>(n) * n),
        diagonal_(n),
        above_(n),
        m_(m),
        n_(n),
        progress_(progress) {
    Bidiagonalize();
    AccumulateRight();
    AccumulateLeft();
    for (i32 k = n_ - 1; k >= 0; --k) {
      Diagonalize(k);
      Report();
    }
  }

  double* GetU(i32 col) { return u_.data() + i64{col} * m_; }
  double* GetV(i32 col) { return v_.data() + i64{col} * n_; }
  double GetValue(i32 index) const { return diagonal_[index]; }

 private:
  bool IsNegligible(double value) const { return std::fabs(value) + norm_ == norm_; }

  void Report() {
    if (progress_) progress_->SetProgress(++stepsDone_ / (2.0 * n_));
  }

  void Bidiagonalize() {
    for (i32 i = 0; i < n_; ++i) {
      diagonal_[i] = ReflectColumn(i);
      const double next = i + 1 < n_ ? ReflectRow(i) : 0;
      norm_ = std::max(norm_, std::fabs(diagonal_[i]) + std::fabs(above_[i]));
      if (i + 1 < n_) above_[i + 1] = next;
      Report();
    }
  }

  // Clears column i below the diagonal and answers the diagonal element. The reflection stays in
  // the column.
  double ReflectColumn(i32 i) {
    double* x = GetU(i);
    double scale = 0;
    for (i32 k = i; k < m_; ++k) scale += std::fabs(x[k]);
    if (scale == 0) return 0;
    double squares = 0;
    for (i32 k = i; k < m_; ++k) {
      x[k] /= scale;
      squares += x[k] * x[k];
    }
    const double f = x[i], g = -WithSignOf(std::sqrt(squares), f), h = f * g - squares;
    x[i] = f - g;
    for (i32 j = i + 1; j < n_; ++j) {
      double* y = GetU(j);
      double sum = 0;
      for (i32 k = i; k < m_; ++k) sum += x[k] * y[k];
      const double factor = sum / h;
      for (i32 k = i; k < m_; ++k) y[k] += factor * x[k];
    }
    for (i32 k = i; k < m_; ++k) x[k] *= scale;
    return scale * g;
  }

  // The same for row i to the right of the element above the diagonal.
  double ReflectRow(i32 i) {
    double scale = 0;
    for (i32 k = i + 1; k < n_; ++k) scale += std::fabs(GetU(k)[i]);
    if (scale == 0) return 0;
    double squares = 0;
    for (i32 k = i + 1; k < n_; ++k) {
      double& x = GetU(k)[i];
      x /= scale;
      squares += x * x;
    }
    const double f = GetU(i + 1)[i], g = -WithSignOf(std::sqrt(squares), f), h = f * g - squares;
    GetU(i + 1)[i] = f - g;
    // Row j gets a multiple of row i; all rows at once, along the columns.
    std::vector<double> sums(m_);
    for (i32 k = i + 1; k < n_; ++k) {
      const double *x = GetU(k), factor = x[i];
      for (i32 j = i + 1; j < m_; ++j) sums[j] += x[j] * factor;
    }
    for (i32 k = i + 1; k < n_; ++k) {
      double* x = GetU(k);
      const double factor = x[i] / h;
      for (i32 j = i + 1; j < m_; ++j) x[j] += sums[j] * factor;
    }
    for (i32 k = i + 1; k < n_; ++k) GetU(k)[i] *= scale;
    return scale * g;
  }

  void AccumulateRight() {
    for (i32 i = n_ - 1; i >= 0; --i) {
      double* x = GetV(i);
      if (i + 1 < n_) {
        const double g = above_[i + 1];
        if (g != 0) {
          const double first = GetU(i + 1)[i];
          for (i32 k = i + 1; k < n_; ++k) x[k] = GetU(k)[i] / first / g;
          for (i32 j = i + 1; j < n_; ++j) {
            double *y = GetV(j), sum = 0;
            for (i32 k = i + 1; k < n_; ++k) sum += GetU(k)[i] * y[k];
            for (i32 k = i + 1; k < n_; ++k) y[k] += sum * x[k];
          }
        }
        for (i32 j = i + 1; j < n_; ++j) GetV(j)[i] = 0;
        std::fill(x + i + 1, x + n_, 0.0);
      }
      x[i] = 1;
    }
  }

  void AccumulateLeft() {
    for (i32 i = n_ - 1; i >= 0; --i) {
      double* x = GetU(i);
      const double g = diagonal_[i];
      for (i32 j = i + 1; j < n_; ++j) GetU(j)[i] = 0;
      if (g == 0) {
        std::fill(x + i, x + m_, 0.0);
      } else {
        for (i32 j = i + 1; j < n_; ++j) {
          double *y = GetU(j), sum = 0;
          for (i32 k = i + 1; k < m_; ++k) sum += x[k] * y[k];
          const double factor = sum / x[i] / g;
          for (i32 k = i; k < m_; ++k) y[k] += factor * x[k];
        }
        for (i32 k = i; k < m_; ++k) x[k] /= g;
      }
      x[i] += 1;
    }
  }

  static void Rotate(double* x, double* y, i32 count, double c, double s) {
    for (i32 i = 0; i < count; ++i) {
      const double a = x[i], b = y[i];
      x[i] = a * c + b * s;
      y[i] = b * c - a * s;
    }
  }

  void Diagonalize(i32 k) {
    for (i32 sweep = 0;; ++sweep) {
      const i32 first = FindSplit(k);
      if (first == k) break;
      if (sweep == kMostSweeps) Raise(BVError::MatrixSVDErr, __LINE__);
      Sweep(first, k);
    }
    if (diagonal_[k] < 0) {
      diagonal_[k] = -diagonal_[k];
      double* x = GetV(k);
      for (i32 i = 0; i < n_; ++i) x[i] = -x[i];
    }
  }

  // Where the block that ends with k begins: above it nothing connects any more.
  i32 FindSplit(i32 k) {
    for (i32 l = k;; --l) {
      if (IsNegligible(above_[l])) return l;
      if (l == 0) Raise(BVError::IndexError, __LINE__);  // only numbers that are none come here
      if (IsNegligible(diagonal_[l - 1])) {
        Cancel(l, k);
        return l;
      }
    }
  }

  // The diagonal element before l is 0, so rotations can clear the one above the diagonal.
  void Cancel(i32 l, i32 k) {
    double c = 0, s = 1;
    for (i32 i = l; i <= k; ++i) {
      const double f = s * above_[i];
      above_[i] *= c;
      if (IsNegligible(f)) break;
      const double g = diagonal_[i], h = Hypotenuse(f, g);
      diagonal_[i] = h;
      c = g / h;
      s = -f / h;
      Rotate(GetU(l - 1), GetU(i), m_, c, s);
    }
  }

  void Sweep(i32 l, i32 k) {
    double x = diagonal_[l];
    const double y = diagonal_[k - 1], z = diagonal_[k], g = above_[k - 1], h = above_[k];
    double f = ((y - z) * (y + z) + (g - h) * (g + h)) / (2 * h * y);
    f = ((x - z) * (x + z) + h * (y / (f + WithSignOf(Hypotenuse(f, 1), f)) - h)) / x;
    double c = 1, s = 1;
    for (i32 j = l; j < k; ++j) {
      const double e = above_[j + 1], d = diagonal_[j + 1];
      double below = s * e, right = c * e;
      double length = Hypotenuse(f, below);
      above_[j] = length;
      c = f / length;
      s = below / length;
      f = x * c + right * s;
      right = right * c - x * s;
      below = d * s;
      const double corner = d * c;
      Rotate(GetV(j), GetV(j + 1), n_, c, s);
      length = Hypotenuse(f, below);
      diagonal_[j] = length;
      if (length != 0) {
        c = f / length;
        s = below / length;
      }
      f = c * right + s * corner;
      x = c * corner - s * right;
      Rotate(GetU(j), GetU(j + 1), m_, c, s);
    }
    above_[l] = 0;
    above_[k] = f;
    diagonal_[k] = x;
  }

  std::vector<double> u_, v_, diagonal_, above_;  // above_[i] stands over diagonal_[i]
  i32 m_, n_;
  double norm_ = 0;
  BVProgress* progress_;
  i32 stepsDone_ = 0;
};

}  // namespace

void SVD(const BVMatrix& a, BVMatrix& u, BVMatrix& w, BVMatrix& v, BVProgress* progress) {
  if (a.IsEmpty()) {
    u = w = v = BVMatrix();
    return;
  }
  // A wide matrix is decomposed as its transposed form, u and v changing places.
  const bool isWide = a.GetRows() < a.GetCols();
  const BVMatrix columns = isWide ? a : Transposed(a);
  const i32 n = columns.GetRows(), m = columns.GetCols();
  const double* data = columns.GetData();
  Decomposition result(std::vector<double>(data, data + i64{m} * n), m, n, progress);
  BVMatrix left(n, m), right(n, n), values(n, n);
  std::copy(result.GetU(0), result.GetU(0) + i64{m} * n, left.GetBuffer());
  std::copy(result.GetV(0), result.GetV(0) + i64{n} * n, right.GetBuffer());
  for (i32 i = 0; i < n; ++i) values.At(i, i) = result.GetValue(i);
  u = Transposed(isWide ? right : left);
  v = Transposed(isWide ? left : right);
  w = values;
}
