#pragma once

class KavettaM;

// The page with one person of the address book
namespace Contact {

void CreateNewContact(KavettaM &w);  // asks for the address and opens the new contact

}  // namespace Contact

namespace DB {
void ReadInMailContacts(KavettaM &w);  // into all fields that offer them
}
