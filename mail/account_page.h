#pragma once

class KavettaM;

// The page with the user's mail accounts
namespace MailAccount {

void CreateNewMailAccount(KavettaM &w);  // asks for the address
void SaveMailAccount(KavettaM &w);       // throws what is wrong with the entries; nothing is stored then
void showFirst(KavettaM &w);             // for whoever comes to the page when nothing is open on it

}  // namespace MailAccount

namespace DB {
void ReadInMailAccounts(KavettaM &w);  // into all boxes that offer them
}

namespace Mail {

// Enables the fields of the protocol that is chosen, and empties those of both.
void TogglePOPIMAPUI(KavettaM &w);

}  // namespace Mail
