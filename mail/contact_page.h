#pragma once

class KavettaM;

// The page with one person of the address book
namespace Contact {

void CreateNewContact(KavettaM &w);  // asks for the address and opens the new contact
// Puts the contact on the page. One that can't be read leaves the page empty, so that no save can harm it.
void GetContactDataForEdit(KavettaM &w, int DBID);
void SaveContact(KavettaM &w);

}  // namespace Contact

namespace DB {
void ReadInMailContacts(KavettaM &w);  // into all fields that offer them
}
