#include "math/trafo/Trafo.h"

#include <algorithm>

#include "base/core/Progress.h"
#include "base/platform/Parallel.h"
#include "base/platform/Ticks.h"
#include "base/settings/DataBase.h"

namespace {

constexpr u32 kReportTicks = 200;

// The columns of `in`, converted piece by piece into one result.
class ColumnLoop {
 public:
  ColumnLoop(BVTrafo* trafo, const BVMatrix& in) : trafo_(trafo), in_(in) {}

  BVMatrix Run(BVProgress* progress) {
    const i32 count = in_.GetCols();
    // Pieces grow while they are quick, so that neither their number nor a slow transform keeps the
    // caller from cancelling.
    const u32 start = GetTicks();
    u32 reported = start;
    i32 done = 0, size = 1;
    while (done < count) {
      if (progress && GetTicksSince(reported) > kReportTicks) {
        progress->SetProgress(done / (count - 1.0));
        reported = GetTicks();
      }
      if (done > 0 && IsSameAsBefore(done)) {
        CopyFromBefore(done++);
        continue;
      }
      // The first piece makes the result that all others go into.
      if (done > 0 && GetTicksSince(start) >= 3 && count - done > size &&
          RunOnAllCores(done, size, progress)) {
        break;
      }
      const u32 pieceStart = GetTicks();
      const i32 end = std::min(done + size, count);
      Convert(trafo_, done, end);
      done = end;
      const u32 ticks = GetTicksSince(pieceStart);
      if (ticks < 2) size = std::min(size * 2, 4096);
      if (ticks > 10) size = std::max(size / 2, 1);
    }
    return static_cast<BVMatrix&&>(result_);
  }

 private:
  // False when the transform cannot be applied by other threads, or there are none.
  bool RunOnAllCores(i32 first, i32 size, BVProgress* progress) {
    const i32 workers = GetWorkerCount(), rest = in_.GetCols() - first;
    if (workers < 2) return false;
    // Several pieces for each, as they may take differently long.
    size = std::clamp(rest / (4 * workers), 1, size);
    BVArray<BVPtr<BVTrafo>> clones;
    for (i32 i = 1; i < workers; ++i) {
      clones.Add(trafo_->CloneForThread());
      if (!clones.Last()) return false;
    }
    const BVArray<BVPtr<BVTrafo>>& trafos = clones;
    u32 reported = GetTicks();
    ParallelFor(
        rest, size, workers,
        [&](i64 begin, i64 end, i32 worker) {
          Convert(worker ? trafos[worker - 1].Get() : trafo_, first + static_cast<i32>(begin),
                  first + static_cast<i32>(end));
        },
        [&](i64 done) {
          if (!progress || GetTicksSince(reported) <= kReportTicks) return;
          progress->SetProgress((first + static_cast<double>(done)) / in_.GetCols());
          reported = GetTicks();
        });
    return true;
  }

  // Several threads write different columns: the buffer was made unique with the first piece.
  void Convert(BVTrafo* trafo, i32 first, i32 end) {
    const BVMatrix out = trafo->ApplyColumns(in_.SubMatrix(0, first, in_.GetRows(), end - first));
    if (first == 0) result_ = BVMatrix(out.GetRows(), in_.GetCols(), out.GetType());
    if (out.GetRows() != result_.GetRows() || out.GetCols() != end - first) {
      BVRaise(BVError::IndexError, "BVTrafo", __LINE__);
    }
    for (i32 row = 0; row < out.GetRows(); ++row) {
      for (i32 col = first; col < end; ++col) {
        result_.UncheckedAt(row, col) = out.UncheckedGet(row, col - first);
      }
    }
  }

  bool IsSameAsBefore(i32 col) const {
    for (i32 row = 0; row < in_.GetRows(); ++row) {
      const double* x = in_.GetData() + i64{row} * in_.GetCols() + col;
      if (std::memcmp(x, x - 1, sizeof *x) != 0) return false;
    }
    return true;
  }

  void CopyFromBefore(i32 col) {
    for (i32 row = 0; row < result_.GetRows(); ++row) {
      result_.UncheckedAt(row, col) = result_.UncheckedGet(row, col - 1);
    }
  }

  BVTrafo* const trafo_;
  const BVMatrix& in_;
  BVMatrix result_;
};

}  // namespace

template class BVArray<BVPtr<BVTrafo>>;

BVTrafo::BVTrafo() {
  for (u32& param : params_) param = kNotSet;
}

BVTrafo::BVTrafo(const BVTrafo& other) : BVObject(other) {
  for (u32 i = 0; i < kParamCount; ++i) {
    params_[i] = __atomic_load_n(&other.params_[i], __ATOMIC_RELAXED);
  }
}

BVTrafo& BVTrafo::operator=(const BVTrafo& other) {
  BVObject::operator=(other);
  for (u32 i = 0; i < kParamCount; ++i) {
    __atomic_store_n(&params_[i], __atomic_load_n(&other.params_[i], __ATOMIC_RELAXED),
                     __ATOMIC_RELAXED);
  }
  return *this;
}

BVVector BVTrafo::Apply(const BVVector& in) {
  return in;
}

BVMatrix BVTrafo::ApplyMatrix(const BVMatrix& in, BVProgress* progress) {
  BVMatrix result;
  if (in.GetCols() < 1) {
    result.SetType(GetDstType(in.GetType()));
  } else {
    result = ColumnLoop(this, in).Run(progress);
  }
  if (progress) progress->SetProgress(1);
  return result;
}

BVMatrix BVTrafo::ApplyColumns(const BVMatrix& in) {
  const i32 count = in.GetCols();
  if (count < 1) return BVMatrix(0, 0, GetDstType(in.GetType()));
  BVVector lastIn = in.GetColumn(0), lastOut = Apply(lastIn);
  BVMatrix result(lastOut.GetDim(), count, lastOut.GetType());
  result.SetColumn(0, lastOut);
  for (i32 col = 1; col < count; ++col) {
    BVVector next = in.GetColumn(col);
    if (next != lastIn) {
      lastOut = Apply(next);
      lastIn = static_cast<BVVector&&>(next);
    }
    result.SetColumn(col, lastOut);
  }
  return result;
}

void BVTrafo::ApplyVectorData(const BVVectorData& in, BVVectorData& out) {
  out.Assign(Apply(BVVector(in)));
}

void BVTrafo::ApplyMatrixData(const BVMatrixData& in, BVMatrixData& out) {
  out.Assign(ApplyMatrix(BVMatrix(in), nullptr));
}

void BVTrafo::LoadSettings(const BVDataBase&) {}  // the type is for whoever makes the object

void BVTrafo::SaveSettings(BVDataBase& settings) {
  settings.SetString("Type", ClassName());
}

u32 BVTrafo::GetParam(u32 index) {
  return index < kParamCount ? __atomic_load_n(&params_[index], __ATOMIC_RELAXED) : kNotSet;
}

void BVTrafo::SetParam(u32 index, u32 value) {
  if (index < kParamCount) {
    __atomic_store_n(&params_[index], value, __ATOMIC_RELAXED);
  } else if (index >= kAllParams - 1) {
    for (u32& param : params_) __atomic_store_n(&param, value, __ATOMIC_RELAXED);
  }
}

BVPtr<BVTrafo> BVTrafo::CloneForThread() {
  return GetParam(kSharedByThreads) == 1 ? BVPtr<BVTrafo>(this, false) : nullptr;
}
