/*
 * Tests the class names, copying and reference counts of objects, alone, in arrays and across
 * threads. The small class tree has one class without a name and one with a second base, the two
 * cases in which a cast by name could go wrong. Where CountLiving is compared at the end of a
 * test, it shows that each object made was also deleted; without assertions both counts are 0.
 */
#include "base/core/Object.h"

#include <thread>
#include <vector>

#include "base/core/Error_test.h"
#include "base/core/Templates.h"

namespace {

class Animal : public BVObject {
 public:
  BV_CLASS_NAME(Animal, BVObject)
};
// As the first base of Dog it moves the Animal part away from the start of the object, so casts
// have to adjust the address.
struct Behaviour {
  virtual ~Behaviour() = default;
  i32 legs = 4;
};
class Dog : public Behaviour, public Animal {  // has no name of its own
 public:
  explicit Dog(const char* name) { SetName(name); }
};
class Poodle : public Dog {
 public:
  using Dog::Dog;
  BV_CLASS_NAME(Poodle, Dog)
};

TEST(Object, AnswersToTheNamesOfItsClasses) {
  Poodle poodle("Rex");
  Dog dog("Ben");
  EXPECT_STREQ(poodle.ClassName(), "Poodle");
  EXPECT_STREQ(dog.ClassName(), "Animal");
  for (const char* name : {"Poodle", "Animal", "BVObject", "BVCastBase"}) {
    // Whatever name is asked for, Cast answers with the address of the same BVCastBase part, not
    // with that of the Poodle.
    EXPECT_EQ(poodle.Cast(name), static_cast<Animal*>(&poodle)) << name;
  }
  // "Dog" is not found because that class has no name of its own; case and length matter too.
  for (const char* name : {"Dog", "animal", "Animals", "", "BVString"}) {
    EXPECT_EQ(poodle.Cast(name), nullptr) << name;
  }
  EXPECT_EQ(poodle.Cast(nullptr), nullptr);
  const BVObject* object = &poodle;
  EXPECT_EQ(BVCast<Poodle>(object), &poodle);
  EXPECT_EQ(BVCast<Poodle>(&dog), nullptr);
  EXPECT_EQ(BVCast<Poodle>(static_cast<BVObject*>(nullptr)), nullptr);
}

TEST(Object, CopiesTakeTheNameNotTheHolders) {
  const BVPtr<Dog> dog = BVNew<Dog>("Rex"), other = BVNew<Dog>("Ben");
  const BVPtr<Dog> dogAgain = dog, otherAgain = other;
  const Dog copy(*dog);
  // `dog` has two holders by now, but the copy starts with its own count of 1.
  EXPECT_EQ(copy.GetRefCount(), 1u);
  *other = copy;
  // Assignment replaces the name only; `other` and `otherAgain` still hold the object.
  EXPECT_EQ(other->GetRefCount(), 2u);
  EXPECT_EQ(other->GetName(), "Rex");
}

TEST(Ptr, HoldsOneReference) {
  const i64 before = BVObject::CountLiving();
  {
    // With true the pointer takes over the reference that a new object starts with, so the count
    // stays 1.
    BVPtr<Dog> dog(new Dog("Rex"), true);
    EXPECT_EQ(dog->GetRefCount(), 1u);
    BVPtr<Animal> animal = dog;
    EXPECT_EQ(dog->GetRefCount(), 2u);
    animal.Set(dog.Get());
    animal = *&animal;  // to itself
    EXPECT_EQ(dog->GetRefCount(), 2u);
    animal.Set(new Dog("Ben"), true);
    EXPECT_EQ(dog->GetRefCount(), 1u);
    dog.Set(dog.Get());
    EXPECT_EQ(dog->GetRefCount(), 1u);
    BVArray<BVPtr<Animal>> animals{animal, dog};
    BVArray<BVPtr<Animal>> copy = animals;
    copy.RemoveAt(0);
    // The holders are `dog`, `animals` and `copy`, which lost only its first element.
    EXPECT_EQ(dog->GetRefCount(), 3u);
#ifndef NDEBUG  // only such builds count
    EXPECT_EQ(BVObject::CountLiving(), before + 2);
#endif
    Dog* lent = dog.Detach();
    EXPECT_FALSE(dog);
    // Detach passed on its reference without dropping it, so it is released by hand; the two
    // arrays keep theirs.
    EXPECT_EQ(lent->Release(), 2u);
    EXPECT_ERROR(20, dog->GetName());
    EXPECT_ERROR(20, *dog);
  }
  EXPECT_EQ(BVObject::CountLiving(), before);
}

TEST(Ptr, IsSharedByThreads) {
  const i64 before = BVObject::CountLiving();
  BVPtr<Dog> dog = BVNew<Dog>("Rex");
  std::vector<std::thread> threads;
  for (i32 t = 0; t < 8; ++t) {
    // Each thread captures a pointer of its own, so the object outlives the reset of `dog` below
    // and may be deleted on one of the threads.
    threads.emplace_back([dog] {
      for (i32 i = 0; i < 10000; ++i) {
        const BVPtr<BVObject> mine = dog;
        ASSERT_EQ(mine->GetName(), "Rex");
      }
    });
  }
  dog = nullptr;
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(BVObject::CountLiving(), before);
}

}  // namespace
