#pragma once

class KavettaM;

// The page with the user's mail accounts
namespace MailAccount {

void CreateNewMailAccount(KavettaM &w);  // asks for the address
bool SaveMailAccount(KavettaM &w);       // throws what is wrong with the entries; nothing is stored then
void connectPage(KavettaM &w);

}  // namespace MailAccount

namespace DB {
void ReadInMailAccounts(KavettaM &w);  // into all boxes that offer them
}

namespace Mail {

// Shows the fields of the protocol that is chosen.
void TogglePOPIMAPUI(KavettaM &w);

}  // namespace Mail
