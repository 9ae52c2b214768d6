// Commands that are still to be written. The file shrinks and goes.
#include <QStatusBar>
#include <QTextDocument>
#include <QWebEngineView>

#include "mainwindow/kavettam.h"

static void notYet(KavettaM &w) { w.statusBar()->showMessage("This command is not there yet.", 4000); }

// Object creation commands
void KavettaM::on_actionNewEmail_triggered(bool) { notYet(*this); }
void KavettaM::on_actionNewPackage_triggered(bool) { notYet(*this); }
void KavettaM::on_xbtnNewEmail_clicked(bool) { notYet(*this); }
void KavettaM::on_btnNewPackage_clicked(bool) { notYet(*this); }
void KavettaM::on_btnCreateNewEmail_clicked(bool) { notYet(*this); }
void KavettaM::on_btnNewEmail_clicked(bool) { notYet(*this); }

// Save commands
void KavettaM::on_btnSendAndSaveTIM_clicked(bool) { notYet(*this); }
void KavettaM::on_btnSaveEmail_clicked(bool) { notYet(*this); }

// Packager commands
void KavettaM::on_actionPackagerDeleteTreeItem_triggered(bool) { notYet(*this); }
void KavettaM::on_btnPackagerCancel_clicked(bool) { notYet(*this); }
void KavettaM::on_btnPackagerSave_clicked(bool) { notYet(*this); }
void KavettaM::on_btnPackagerMerge_clicked(bool) { notYet(*this); }

// Address helpers
QString KavettaM::GetCcToList(const QString &) { return {}; }
QString KavettaM::GetFromMailID(const QString &) { return {}; }

// Send command and send-status polling
void KavettaM::on_btnSendEmail_clicked(bool) { notYet(*this); }
void KavettaM::RepositionSentEmail(int) {}
void KavettaM::SendMailStatus() {}

// Receive command and receive-status polling
void KavettaM::on_btnReceiveMail_clicked(bool) { notYet(*this); }
void KavettaM::on_btnReceiveMail2_clicked(bool) { notYet(*this); }
void KavettaM::ReceiveMailStatus() {}

// Mail connection tests
void KavettaM::on_btnTestMailConnection_clicked(bool) { notYet(*this); }
bool KavettaM::TestIMAPConnection() { return {}; }
bool KavettaM::TestPOP3Connection() { return {}; }
bool KavettaM::TestSMTPConnection() { return {}; }

// Contact page commands
void KavettaM::on_btnContactsWriteEmail_clicked(bool) { notYet(*this); }

// Inbox and outbox lists
void KavettaM::on_btnEmailInboxShowAll_clicked(bool) { notYet(*this); }
void KavettaM::on_btnEmailInboxExpand_clicked(bool) { notYet(*this); }
void KavettaM::on_btnEmailInboxCollapse_clicked(bool) { notYet(*this); }
void KavettaM::on_btnEmailInboxShowToDay_clicked(bool) { notYet(*this); }
void KavettaM::on_btnEmailOutboxShowAll_clicked(bool) { notYet(*this); }
void KavettaM::on_btnEmailOutboxShowToDay_clicked(bool) { notYet(*this); }
void KavettaM::on_btnEmailOutboxExpand_clicked(bool) { notYet(*this); }
void KavettaM::on_btnEmailOutboxCollapse_clicked(bool) { notYet(*this); }
void KavettaM::on_chkEmailInboxShowRead_stateChanged(int) {}
void KavettaM::on_chkEmailInboxShowUnRead_stateChanged(int) {}
void KavettaM::on_dteSearchInbox_dateChanged() {}
void KavettaM::on_dteSearchOutbox_dateChanged() {}
void KavettaM::on_tvInbox_itemDoubleClicked() {}
void KavettaM::on_tvOutbox_itemDoubleClicked() {}

// Search in the inbox and outbox
void KavettaM::on_btnInboxFindNext_clicked(bool) { notYet(*this); }
void KavettaM::on_btnOutboxFindNext_clicked(bool) { notYet(*this); }
void KavettaM::on_txtSearchInbox_returnPressed() {}
void KavettaM::on_txtSearchOutbox_returnPressed() {}

// Deleting mails from the email page
void KavettaM::on_btnEmailInboxDelete_clicked(bool) { notYet(*this); }
void KavettaM::on_btnEmailSendDelete_clicked(bool) { notYet(*this); }
void KavettaM::on_btnEmailViewDelete_clicked(bool) { notYet(*this); }

// Attaching tree objects to the mail being written
void KavettaM::on_actionAddAsEmailAttachment_triggered(bool) { notYet(*this); }
void KavettaM::on_xbtnAddAsEmailAttachment_clicked(bool) { notYet(*this); }
void KavettaM::AddAsEmailAttachment() {}

// Mail commands of the tree and the mail pages
void KavettaM::on_actionEmailThis_triggered(bool) { notYet(*this); }
void KavettaM::on_actionEmailForward_triggered(bool) { notYet(*this); }
void KavettaM::on_actionEmailReply_triggered(bool) { notYet(*this); }
void KavettaM::on_actionWriteEmailTo_triggered(bool) { notYet(*this); }
void KavettaM::on_xbtnEmailThis_clicked(bool) { notYet(*this); }
void KavettaM::on_btnEmailViewForward_clicked(bool) { notYet(*this); }
void KavettaM::on_btnEmailSendRemoveEmptyLines_clicked(bool) { notYet(*this); }
void KavettaM::on_btnEmailViewRemoveEmptyLines_clicked(bool) { notYet(*this); }
void KavettaM::on_btnEmailViewReply_clicked(bool) { notYet(*this); }
void KavettaM::on_btnEmailViewShowImages_clicked(bool) { notYet(*this); }

// Scan for remote images
std::pair<QStringList, QStringList> KavettaM::ScanForImageURLs(const QString &) { return {}; }

// Invoice controls
void KavettaM::on_btnInvoiceMailTo_clicked(bool) { notYet(*this); }

// Movie streams and movie downloads
void KavettaM::on_actionWebDownloadFromURL_triggered(bool) { notYet(*this); }
void KavettaM::on_actionWebDownloadVideo_triggered(bool) { notYet(*this); }
void KavettaM::on_btnMovieDownload_clicked(bool) { notYet(*this); }
void KavettaM::on_btnMovieDownloadAudioOnly_clicked(bool) { notYet(*this); }

// Web views: active view, settings and page events
void KavettaM::on_actionWebToggleJS_triggered(bool) { notYet(*this); }
void KavettaM::on_actionWebTogglePlugins_triggered(bool) { notYet(*this); }
void KavettaM::on_actionWebClearLocalCache_triggered(bool) { notYet(*this); }
void KavettaM::on_actionWebToggleBrowsingMode_triggered(bool) { notYet(*this); }
void KavettaM::on_actionWebEnableAudioAgain_triggered(bool) { notYet(*this); }
void KavettaM::on_wkit1_loadFinished(bool) {}
void KavettaM::on_wkit2_loadFinished(bool) {}
void KavettaM::on_wkit3_loadFinished(bool) {}
void KavettaM::on_wkit4_loadFinished(bool) {}

// Web navigation, links and clipboard
void KavettaM::on_actionWebOpenLink_triggered(bool) { notYet(*this); }
void KavettaM::on_actionWebCopyPageURL_triggered(bool) { notYet(*this); }
void KavettaM::on_actionWebCopyLinkURL_triggered(bool) { notYet(*this); }
void KavettaM::on_actionWebGotoURL_triggered(bool) { notYet(*this); }
void KavettaM::on_actionWebCopyText_triggered(bool) { notYet(*this); }
void KavettaM::on_actionWebPageBack_triggered(bool) { notYet(*this); }
void KavettaM::on_actionWebPageForward_triggered(bool) { notYet(*this); }
void KavettaM::on_actionWebStop_triggered(bool) { notYet(*this); }
void KavettaM::on_btnWebPageBack_clicked(bool) { notYet(*this); }
void KavettaM::on_btnWebPageForward_clicked(bool) { notYet(*this); }
void KavettaM::WebLinkHovered(const QString &) {}

// Web downloads
void KavettaM::on_actionWebDownloadImage_triggered(bool) { notYet(*this); }
void KavettaM::WebDownloadSC(QWebEngineDownloadItem *) {}
void KavettaM::WebDownload(QWebEngineDownloadItem *) {}
