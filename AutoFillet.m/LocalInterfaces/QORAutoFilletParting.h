#pragma once
class QORBody;

/// One parting of a run.
class QORAutoFilletParting {
 public:
  explicit QORAutoFilletParting(QORBody* iBody) : _body(iBody) {}
  QORBody* GetBody() const { return _body; }

 private:
  QORBody* _body;
};
