/*
 * Tests the object model: meta classes made on demand, pooled memory, counted handles, a
 * dictionary that creates components by name and ties that stand in for an object. Animals use the
 * declaring macros, balls write their meta functions by hand. Both count their living instances in
 * a static, so a test sees by a number whether the last reference deleted the object. These counts
 * are shared by the tests, so each test has to leave them at zero.
 */
#include <gtest/gtest.h>

#include <thread>
#include <utility>

#include "Base/Error.h"
#include "Base/ObjectModel.h"

namespace {
class Animal : public QORVUXVirtual {
  QORVUXDeclareMetaClass(Animal);
  QORVUXDeclarePool(Animal);

 public:
  static int alive;
  Animal() { alive++; }
  Animal(int) : _legs(4) { alive++; }
  ~Animal() override { alive--; }
  unsigned AddRef() { return ++_count; }
  unsigned Release() {
    // Kept in a local because the member is gone after the delete, and another thread may change
    // it in between.
    const unsigned left = --_count;
    if (!left) delete this;
    return left;
  }
  int GetLegs() const { return _legs; }

 private:
  int _legs;  // left to the pool, which gives zeroed memory
  // Starts at one for the caller of new, who must release once even after a handle took the
  // object.
  std::atomic<unsigned> _count{1};
};
int Animal::alive = 0;

class Dog : public Animal {
  QORVUXDeclareMetaClass(Dog);

 public:
  double weights[100] = {};
};
class Cat : public Animal {
  QORVUXDeclareMetaClass(Cat);
};
QORVUXImplementMetaClass(Animal, QORVUXVirtual);
QORVUXImplementMetaClass(Dog, Animal);
QORVUXImplementMetaClass(Cat, Animal);

/// What several threads get that all ask at once.
template <class Ask>
std::vector<decltype(std::declval<Ask>()())> AskTogether(Ask iAsk) {
  std::vector<decltype(iAsk())> answers(16);
  std::atomic<int> ready{0};
  std::vector<std::thread> threads;
  for (auto& answer : answers)
    threads.emplace_back([&] {
      // Each thread counts itself once and waits until all 16 are there; otherwise the first could
      // be done before the last has started.
      for (ready++; ready < 16;) std::this_thread::yield();
      answer = iAsk();
    });
  for (std::thread& thread : threads) thread.join();
  return answers;
}
}  // namespace

TEST(MetaClass, OneForEachClassWhoeverAsksFirst) {
  for (auto* meta : AskTogether([] { return Dog::StaticMetaClass(); })) EXPECT_EQ(meta, Dog_MetaClass());
  static QORMetaClass* slot = nullptr;
  for (auto* meta : AskTogether([] {
         return QORMetaClass::GetOrCreate(slot, "Ball", QORMetaClass::Class, QORBaseUnknown::MetaObject(), 0, "", 8);
       }))
    EXPECT_EQ(meta, slot);

  Dog dog;
  Animal& animal = dog;
  EXPECT_STREQ(animal.GetMetaClass()->GetName(), "Dog");
  // Casts go by name through the base classes: a Dog is a QORVUXVirtual but no Cat, though both
  // are Animals.
  EXPECT_EQ(QORSysDynamicCast(&animal, "QORVUXVirtual"), &dog);
  EXPECT_EQ(QORSysDynamicCast(&animal, "Cat"), nullptr);
  EXPECT_EQ(QORSysDynamicCast(nullptr, "Cat"), nullptr);
  EXPECT_EQ(animal.GetStaticMemoryBytes(), sizeof(Dog));
}

TEST(Pool, GivesZeroedMemoryOrNull) {
  // Leaves a 4 in the block. A pool that reused it without clearing would show that 4 in the next
  // Animal, whose default constructor does not set _legs.
  auto* dirty = new Animal(4);
  EXPECT_EQ(dirty->GetLegs(), 4);
  delete dirty;
  auto* clean = new Animal;  // most likely in the same place
  EXPECT_EQ(clean->GetLegs(), 0);
  delete clean;

  qorvuxFailNext("Animal");
  Animal* const none = new Animal;
  EXPECT_EQ(none, nullptr);
  Animal* const dog = new Dog;  // larger than its pool's class, deleted through the base
  ASSERT_TRUE(dog);
  delete dog;
  EXPECT_EQ(Animal::alive, 0);
}

TEST(Handle, KeepsItsObject) {
  {
    // The count goes 1 for new, 2 with the handle, 1 after the release, 2 with animal, and 1 when
    // dog is cleared, so animal alone keeps the object.
    auto* raw = new Dog;
    QORVar<Dog> dog = raw;  // a reference of its own
    raw->Release();
    QORVar<Animal> animal = dog;
    const auto legs = [](QORVar<Animal> iAnimal) { return iAnimal->GetLegs(); };
    EXPECT_EQ(legs(animal), 0);
    dog = nullptr;
    EXPECT_EQ(Animal::alive, 1);
    dog = QORVar<Dog>(animal);
    EXPECT_EQ(dog, raw);
    EXPECT_EQ(QORVar<Cat>(animal), nullptr);
    animal = dog = dog;
  }
  EXPECT_EQ(Animal::alive, 0);

  const QORVar<Animal> empty;
  QORError* const error = VUXTkCompatCtx::Run([&] { (void)empty->GetLegs(); });
  ASSERT_TRUE(error);
  error->Flush();
}

// Components.

namespace {
class Ball : public QORBaseUnknown {
 public:
  static int alive;
  Ball() { alive++; }
  ~Ball() override { alive--; }
  static QORMetaClass* Meta() {
    static QORMetaClass* slot = nullptr;
    return QORMetaClass::GetOrCreate(slot, "Ball", QORMetaClass::Class, QORBaseUnknown::MetaObject(), "Toy", "", 0);
  }
  QORMetaClass* GetMetaObject() const override { return Meta(); }
};
int Ball::alive = 0;
class RedBall : public Ball {
 public:
  // Ball::Meta() is an argument here, so the base has its meta class first, whichever class is
  // asked for first.
  static QORMetaClass* Meta() {
    static QORMetaClass* slot = nullptr;
    return QORMetaClass::GetOrCreate(slot, "RedBall", QORMetaClass::Class, Ball::Meta(), "RedToy", "", 0);
  }
  QORMetaClass* GetMetaObject() const override { return Meta(); }
};
QORMetaClass* Round() {
  static QORMetaClass* slot = nullptr;
  return QORMetaClass::GetOrCreate(slot, "Round", QORMetaClass::Class, nullptr, "QORNull", "", 0);
}
}  // namespace

TEST(Dictionary, NameOrLateTypeChooseTheImplementation) {
  QORFillDictionary::Register(Ball::Meta(), Round(), []() -> QORBaseUnknown* { return new Ball; });
  QORFillDictionary::Register(RedBall::Meta(), Round(), []() -> QORBaseUnknown* { return new RedBall; });
  struct Case {
    const char *lateType, *implementation, *answer;
  };
  // With no names Ball answers. A late type alone picks its class, an implementation name decides
  // beside "QORNull", and an unknown late type gives null, not the default.
  for (const Case& expected : {Case{nullptr, nullptr, "Ball"}, Case{"RedToy", nullptr, "RedBall"},
                               Case{"QORNull", "RedBall", "RedBall"}, Case{"Blue", nullptr, nullptr}}) {
    QORBaseUnknown* const object = QORFillDictionary::Create("Round", expected.lateType, expected.implementation);
    EXPECT_STREQ(object ? object->IsA() : nullptr, expected.answer);
    if (object) object->Release();
  }
  EXPECT_EQ(QORFillDictionary::Create("Square", nullptr), nullptr);
  EXPECT_EQ(Ball::alive, 0);
}

TEST(Tie, StandsForItsObject) {
  auto* const ball = new RedBall;
  QORBaseUnknown* const tie = QOROMCreateTie(QORGuidOf("Round"), "Round", Round(), RedBall::Meta(), 6, ball);
  ball->Release();  // the tie keeps it
  EXPECT_EQ(Ball::alive, 1);
  EXPECT_TRUE(tie->IsAKindOf("Round"));
  EXPECT_TRUE(tie->IsAKindOf("Ball"));
  // Both forms of QueryInterface hand out a reference of their own, so each successful call needs
  // its Release.
  QORBaseUnknown* const self = tie->QueryInterface("Round");
  QORBaseUnknown* const object = tie->QueryInterface("Ball");
  EXPECT_EQ(self, tie);
  EXPECT_EQ(object, ball);
  EXPECT_EQ(tie->QueryInterface("Square"), nullptr);
  for (const auto& [name, expected] :
       {std::pair("Round", tie), std::pair("Ball", static_cast<QORBaseUnknown*>(ball))}) {
    void* found = nullptr;
    ASSERT_EQ(tie->QueryInterface(QORGuidOf(name), &found), S_OK);
    EXPECT_EQ(found, expected);
    static_cast<QORBaseUnknown*>(found)->Release();
  }
  // The tie has two references, self and its own. When the second goes, the tie gives up the ball,
  // which now lives by object alone.
  self->Release();
  tie->Release();
  EXPECT_EQ(Ball::alive, 1);
  object->Release();
  EXPECT_EQ(Ball::alive, 0);
}
