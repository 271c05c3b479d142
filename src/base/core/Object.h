// The root of nearly every class: an object counts those who hold it, bears a name, and answers
// whether it is of a class by that class's name. Hold objects in a BVPtr (Templates.h). References
// may be taken and dropped on any thread; the name has no guard.
#pragma once

#include "base/core/String.h"

inline bool IsClassName(const char* a, const char* b) {
  return a && std::strcmp(a, b) == 0;
}

class BVCastBase {
 public:
  using BVNamedClass = BVCastBase;
  static constexpr const char* kClassName = "BVCastBase";

  // This object when it is of the named class, else null. Prefer BVCast<T>.
  virtual BVCastBase* Cast(const char* className);
  virtual const char* ClassName() const;
  virtual ~BVCastBase();
};

// Gives a class its own name. Only some classes have one; the others answer to the name of the
// nearest base that has, and stored files rely on those names.
#define BV_CLASS_NAME(Class, Base)                                                                \
  using BVNamedClass = Class;                                                                     \
  static constexpr const char* kClassName = #Class;                                               \
  BVCastBase* Cast(const char* className) override {                                              \
    return IsClassName(className, kClassName) ? static_cast<Base*>(this) : Base::Cast(className); \
  }                                                                                               \
  const char* ClassName() const override {                                                        \
    return kClassName;                                                                            \
  }

class BVObject : public BVCastBase {
 public:
  BV_CLASS_NAME(BVObject, BVCastBase)

  BVObject() noexcept;
  explicit BVObject(const BVString& name) noexcept;
  BVObject(const BVObject& other) noexcept;  // takes the name; whoever made the copy holds it
  BVObject& operator=(const BVObject& other) noexcept;
  ~BVObject() override;

  // Both answer the new count; the object deletes itself with its last reference.
  u32 AddRef() { return AtomicIncrement(&refCount_); }
  u32 Release() {
    const u32 count = AtomicDecrement(&refCount_);
    if (count == 0) delete this;
    return count;
  }
  u32 GetRefCount() const { return AtomicRead(&refCount_); }

  virtual void SetName(const BVString& name);
  virtual BVString GetName() const;

  // How many objects live in the whole process: a test that ends with the number it began with
  // leaks none. Only builds with assertions count; elsewhere it is 0.
  static i64 CountLiving();

 private:
  u32 refCount_ = 1;
  BVString name_;
};

// The object as a T, or null when it is none. T must have a class name of its own.
template <class T>
T* BVCast(BVCastBase* object) {
  static_assert(std::is_same_v<typename T::BVNamedClass, T>, "this class has no name of its own");
  return object ? static_cast<T*>(object->Cast(T::kClassName)) : nullptr;
}
template <class T>
const T* BVCast(const BVCastBase* object) {
  return BVCast<T>(const_cast<BVCastBase*>(object));
}
