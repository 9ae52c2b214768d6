#pragma once

class KavettaM;

// The page with the user's mail accounts. An account is open on it from the moment it is chosen or made until it is
// saved.
namespace MailAccount {

void CreateNewMailAccount(KavettaM &w);  // asks for the address
void SaveMailAccount(KavettaM &w);       // throws what is wrong with the entries; nothing is stored then

}  // namespace MailAccount

namespace DB {
void ReadInMailAccounts(KavettaM &w);  // into all boxes that offer them
}

namespace Mail {

// Enables the fields of the protocol that is chosen, and empties those of both.
void TogglePOPIMAPUI(KavettaM &w);

}  // namespace Mail
