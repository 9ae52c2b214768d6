#pragma once

class KavettaM;

// Words that the user gives to objects. The search field offers them and leads back to the object.
namespace TagMngr {

void GetTags(KavettaM &w);  // shows the tag page for the current tree item
void AddTag(KavettaM &w);
void Save(KavettaM &w);
void ReadInTags(KavettaM &w);  // into the completer of the search field

}  // namespace TagMngr
