#pragma once

class KavettaM;

namespace KVSearch {

// Lists what holds the text of the search field, in the place that the box beside it names. An address is always
// looked for among the contacts.
void SearchFor(KavettaM &w);

}  // namespace KVSearch
