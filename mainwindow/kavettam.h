/*
 * Declares the window through which the user's actions reach the program. A widget or an action
 * sends a signal, the on_ slot of that name takes it, and slots without on_ are reached by
 * connections made by hand or by calls from other code. Names are matched at run time, so a slot
 * whose object is missing or spelled otherwise still compiles and just isn't called. Many slots
 * take no data, so they have to share it through the members here and in MainState. QMainWindow
 * must stay the first base, because moc wants the QObject side first.
 */
#pragma once

#include <QLabel>
#include <QMainWindow>
#include <QRubberBand>
#include <functional>
#include <utility>

#include "mainwindow/layout/layout.h"
#include "mainwindow/state.h"

// These classes appear below only as pointers, so their names are enough here. A body that calls
// into one of them needs that class's own header.
class QComboBox;
class QTextDocument;
class QWebEngineDownloadItem;

// The main window. A slot named on_<object>_<signal> is connected by that name when the layout is set up, and guarded:
// what it throws, the user reads in a message box. The bodies lie in files named after their subject.
class KavettaM : public QMainWindow, public MainState {
    Q_OBJECT

public:
    // Connecting by name looks only at the objects that exist when it runs. One made later, say a
    // menu entry added at run time, gets no slot this way whatever its name, and has to be
    // connected by hand with guard() around the body.
    KavettaM();
    // The members go first, then MainState, then QMainWindow, which deletes the child widgets that
    // are left. Code that runs when such a child is destroyed must therefore not touch KVGui or
    // MainState: both are gone by then.
    ~KavettaM() override;

    // Held by value, but the widgets it names can be used only after the layout is set up. That
    // also binds event handlers, which Qt may call while the constructor is still at work.
    Ui_Kavetta KVGui;                   // every widget, by its name
    // Held by value, so it must neither be deleted by hand nor get WA_DeleteOnClose. It starts
    // without a parent and is thus a window of its own: while it is visible, Qt doesn't count the
    // main window as the last one closed.
    QMainWindow winPreview;             // shows images under the mouse
    // Null until it is made. As a child of winPreview it is deleted together with it, so nobody
    // else may delete it.
    QLabel *qtLabel = nullptr;          // inside winPreview
    // Mouse events can arrive while this is still null, since a press needs no selection to have
    // been started.
    QRubberBand *rubberband = nullptr;  // screen selection
    // Starts as (0,0), which is also a real position, so it doesn't tell whether a selection has
    // begun. The drag can go up or left: from (200,150) to (120,90) the differences are -80 and
    // -60, and a QRect spanned that way is valid only after normalized().
    QPoint origin;                      // where it was begun

public slots:
    // Tree preview
    void TreePreview();
    // Tree-view mode, menu buttons and page buttons
    void on_btnToggleTreeviewMode_clicked(bool = false);
    // The bool is the checked state that clicked and triggered send, false for a button that can't
    // be checked. The default lets other code call such a slot without an argument, which then
    // looks the same as an unchecked button.
    void on_btnMenu_clicked(bool = false);
    void on_btnRecent_clicked(bool = false);
    void on_btnSpellCheck_clicked(bool = false);
    void on_btnShowMostRecent_clicked(bool = false);
    // A second widget for the same command needs a slot of its own, since the name ties a slot to
    // one object. A change to what the command does has to reach both.
    void on_xbtnShowMostRecent_clicked(bool = false);
    void on_btnShowTabContacts_clicked(bool = false);
    void on_btnShowTabEmail_clicked(bool = false);
    void on_btnShowTabDocs_clicked(bool = false);
    void on_btnShowTabImages_clicked(bool = false);
    void on_btnShowTabMultiMedia_clicked(bool = false);
    void on_btnShowTabWeb_clicked(bool = false);
    void on_btnShowTabTIM_clicked(bool = false);
    void on_btnShowTabPackager_clicked(bool = false);
    void on_btnShowTabInvoices_clicked(bool = false);
    void on_btnShowTabSetup_clicked(bool = false);

    // What came while the user did something else
    void on_btnNotice_clicked(bool = false);

    // About window
    void on_actionAboutKavetta_triggered(bool = false);

    // Database commands
    void on_actionCreateDB_triggered(bool = false);
    void on_actionSaveTreeview_triggered(bool = false);
    void on_actionMakeDBDist_triggered(bool = false);
    void on_actionOpenDB_triggered(bool = false);
    void on_actionOptimizeDB_triggered(bool = false);
    void on_actionScanDBForOrphans_triggered(bool = false);
    void on_xbtnSaveTreeview_clicked(bool = false);

    // Object creation commands
    void on_actionNewContact_triggered(bool = false);
    void on_actionNewEmail_triggered(bool = false);
    void on_actionNewDocument_triggered(bool = false);
    void on_actionNewFolder_triggered(bool = false);
    void on_actionNewNote_triggered(bool = false);
    void on_actionNewOnlineRadioStation_triggered(bool = false);
    void on_actionNewPackage_triggered(bool = false);
    void on_actionNewTrack_triggered(bool = false);
    void on_actionNewTIM_triggered(bool = false);
    void on_actionNewInvoice_triggered(bool = false);
    // A contact alone has four slots in this group: on_actionNewContact_triggered,
    // on_xbtnNewContact_clicked, on_btnCreateNewContact_clicked and on_btnNewContact_clicked. A
    // rule put into one of them holds for the others only if they call it or share a function with
    // it.
    void on_xbtnNewContact_clicked(bool = false);
    void on_xbtnNewEmail_clicked(bool = false);
    void on_xbtnNewDocument_clicked(bool = false);
    void on_xbtnNewNote_clicked(bool = false);
    void on_xbtnNewFolder_clicked(bool = false);
    void on_xbtnNewTIM_clicked(bool = false);
    void on_xbtnNewInvoice_clicked(bool = false);
    void on_btnCreateNewTrack_clicked(bool = false);
    void on_btnNewPackage_clicked(bool = false);
    void on_btnNewTrack_clicked(bool = false);
    void on_btnCreateNewContact_clicked(bool = false);
    void on_btnNewContact_clicked(bool = false);
    void on_btnCreateNewEmail_clicked(bool = false);
    void on_btnNewEmail_clicked(bool = false);
    void on_btnCreateNewDocument_clicked(bool = false);
    void on_btnNewDocument_clicked(bool = false);
    void on_btnCreateNewInvoice_clicked(bool = false);
    void on_btnCreateNewMailAccount_clicked(bool = false);
    void on_btnCreateNewMovie_clicked(bool = false);
    void on_btnCreateNewStyle_clicked(bool = false);
    void on_btnNewTIM_clicked(bool = false);
    void on_btnCreateNewTIM_clicked(bool = false);
    void on_btnCreateNewOnlineRadioStream_clicked(bool = false);
    void on_btnCreateNewPlaylist_clicked(bool = false);

    // Save commands
    void on_btnSendAndSaveTIM_clicked(bool = false);
    void on_btnSaveContact_clicked(bool = false);
    void on_btnSaveDoc_clicked(bool = false);
    void on_btnSaveDocEditorAsODF_clicked(bool = false);
    void on_btnSaveDocEditorAsHTML_clicked(bool = false);
    void on_btnSaveEmail_clicked(bool = false);
    void on_btnSaveMailAccount_clicked(bool = false);
    void on_btnSaveEmailEditorAsHTML_clicked(bool = false);
    void on_btnSaveEmailEditorAsODF_clicked(bool = false);
    void on_btnSaveMovie_clicked(bool = false);
    void on_btnSaveInvoice_clicked(bool = false);
    void on_btnSaveInvoiceDefaults_clicked(bool = false);
    void on_btnSaveOnlineRadioStream_clicked(bool = false);
    void on_btnSavePlaylist_clicked(bool = false);
    void on_btnSaveTrack_clicked(bool = false);
    void on_btnSaveTIM_clicked(bool = false);

    // Tree clipboard: cut, copy and paste
    void on_actionCut_triggered(bool = false);
    // These are other slots than on_actionEditCut_triggered and on_actionEditCopy_triggered below,
    // and belong to other actions. When two enabled actions in a window share a shortcut, Qt finds
    // it ambiguous and triggers neither, which is why a key with two meanings is a matter for
    // event().
    void on_actionCopy_triggered(bool = false);
    void on_actionPaste_triggered(bool = false);

    // Tree item commands
    void on_actionEditAppend_triggered(bool = false);
    void on_actionCollapseParent_triggered(bool = false);
    void on_actionCollapseAll_triggered(bool = false);
    void on_actionChangeIcon_triggered(bool = false);
    void on_actionChangeDataType_triggered(bool = false);
    void on_actionConvertToFriendlyName_triggered(bool = false);
    void on_actionCopyToBookmark_triggered(bool = false);
    void on_actionEdit_triggered(bool = false);
    void on_actionAddDontForget_triggered(bool = false);
    void on_actionAddOrChangeTags_triggered(bool = false);
    void on_actionProperties_triggered(bool = false);
    void on_actionRename_triggered(bool = false);
    void on_actionRemove_triggered(bool = false);
    void on_actionExport_triggered(bool = false);
    void on_actionShow_triggered(bool = false);
    void on_actionSortSubItems_triggered(bool = false);
    void on_actionView_triggered(bool = false);
    void on_xbtnCollapseAll_clicked(bool = false);
    void on_xbtnCollapseParent_clicked(bool = false);
    void on_xbtnDeleteTreeItem_clicked(bool = false);
    void on_xbtnExport_clicked(bool = false);
    void on_xbtnAddOrChangeTags_clicked(bool = false);
    void on_xbtnCopyToBookmark_clicked(bool = false);
    void on_xbtnRenameTreeItem_clicked(bool = false);
    void on_xbtnWhereAmI_clicked(bool = false);

    // Directory-structure import
    void on_actionImportDirectoryStructure_triggered(bool = false);

    // Import settings and import commands
    void on_actionImportContacts_triggered(bool = false);
    void on_actionImportFiles_triggered(bool = false);
    void on_btnImportDropped_clicked(bool = false);
    void on_btnImportsAddExclusion_clicked(bool = false);
    void on_btnImportsDeleteExclusion_clicked(bool = false);
    void on_btnImportsSave_clicked(bool = false);

    // Environment settings page
    void on_btnOSEnvDelAppFileExtRelation_clicked(bool = false);
    void on_btnOSEnvAddAppFileExtRelation_clicked(bool = false);
    // currentIndexChanged also comes when code changes the box. Adding the first entry to an empty
    // box that can't be edited makes index 0 current and calls this, and clear() calls it with -1.
    // So ItemIdx must be checked before it is used, and filling the box may need its signals
    // blocked.
    void on_cbxOSEnvAppFileExtRelation_currentIndexChanged(int ItemIdx);
    void on_btnOSEnvBrowseAppToStart_clicked(bool = false);
    void on_btnOSEnvSetDefaultAppFileExt_clicked(bool = false);
    void on_btnOSEnvApply_clicked(bool = false);

    // Data-encryption passwords and encryption commands
    void on_actionEncryptForPersonalUse_triggered(bool = false);
    void on_actionEncryptForSharing_triggered(bool = false);
    void on_btnKVSaveEncryptionPasswords_clicked(bool = false);

    // Recent objects and navigation buttons
    void on_actionRecent1_triggered(bool = false);
    // The number is only part of the name and isn't passed on, so each of the twelve slots has to
    // bring its own place in the list. A thirteenth entry would need both an object actionRecent13
    // and a slot named after it.
    void on_actionRecent2_triggered(bool = false);
    void on_actionRecent3_triggered(bool = false);
    void on_actionRecent4_triggered(bool = false);
    void on_actionRecent5_triggered(bool = false);
    void on_actionRecent6_triggered(bool = false);
    void on_actionRecent7_triggered(bool = false);
    void on_actionRecent8_triggered(bool = false);
    void on_actionRecent9_triggered(bool = false);
    void on_actionRecent10_triggered(bool = false);
    void on_actionRecent11_triggered(bool = false);
    void on_actionRecent12_triggered(bool = false);
    void on_btnNavBack_clicked(bool = false);
    void on_btnNavForward_clicked(bool = false);

    // PDF output commands
    void on_actionPDFA1_triggered(bool = false);
    // As with the recent entries, the slot that is called is all that tells one paper size from
    // another. A new size takes an action and a slot, and the body has to say which size it means.
    void on_actionPDFA2_triggered(bool = false);
    void on_actionPDFA3_triggered(bool = false);
    void on_actionPDFA3Extra_triggered(bool = false);
    void on_actionPDFA4_triggered(bool = false);
    void on_actionPDFA4Plus_triggered(bool = false);
    void on_actionPDFA4Extra_triggered(bool = false);
    void on_actionPDFB1_triggered(bool = false);
    void on_actionPDFB2_triggered(bool = false);
    void on_actionPDFB3_triggered(bool = false);
    void on_actionPDFB4_triggered(bool = false);
    void on_actionPDFFolio_triggered(bool = false);
    void on_actionPDFLegal_triggered(bool = false);
    void on_actionPDFLegalExtra_triggered(bool = false);
    void on_actionPDFUSLetter_triggered(bool = false);
    void on_actionPDFUSLetterPlus_triggered(bool = false);
    void on_actionPDFUSLetterExtra_triggered(bool = false);
    void on_actionPDFLedger_triggered(bool = false);
    void on_actionPDFTabloid_triggered(bool = false);
    void on_actionPDFTabloidExtra_triggered(bool = false);
    void on_btnPDFGenerate_clicked(bool = false);

    // Document page commands
    void on_btnDocEditViewAndTest_clicked(bool = false);
    void on_btnDocumentEditDelete_clicked(bool = false);
    void on_actionDocViewEdit_triggered(bool = false);

    // Packager commands
    void on_actionPackagerDeleteTreeItem_triggered(bool = false);
    void on_btnPackagerCancel_clicked(bool = false);
    void on_btnPackagerSave_clicked(bool = false);
    void on_btnPackagerMerge_clicked(bool = false);

    // Image page commands
    void on_xbtnMakeScreenshotFromSelection_clicked(bool = false);
    void on_btnImageDelete_clicked(bool = false);
    void on_btnImageResizePreview_clicked(bool = false);
    void on_btnImageResizeToPaper_clicked(bool = false);
    void on_btnImageResizeApply_clicked(bool = false);
    void on_btnImageRotate_clicked(bool = false);

    // Find, search and web navigation commands
    void on_xbtnFind_clicked(bool = false);
    void on_xbtnFindNext_clicked(bool = false);
    void on_xbtnWebPageBack_clicked(bool = false);
    void on_xbtnWebPageForward_clicked(bool = false);
    void on_btnFindNext_clicked(bool = false);
    void on_btnSearchFor_clicked(bool = false);

    // Window views, toolbars and appearance
    void on_actionHideToolbar_triggered(bool = false);
    void on_actionShowToolbar_triggered(bool = false);
    void on_actionShowLargeIcons_triggered(bool = false);
    void on_actionShowSmallIcons_triggered(bool = false);
    void on_actionHowToGetHelp_triggered(bool = false);
    void on_actionToggleScreenView_triggered(bool = false);
    void on_actionToggleScreenView2_triggered(bool = false);
    void on_actionToggleWidgetMode_triggered(bool = false);
    void on_btnHidePreview_clicked(bool = false);
    void on_xbtnMainSearch_clicked(bool = false);
    void on_xbtnToggleHToolbar_clicked(bool = false);
    void on_xbtnToggleVToolbar_clicked(bool = false);
    void on_xbtnViewAll_clicked(bool = false);
    void on_xbtnView1_clicked(bool = false);
    void on_xbtnView2_clicked(bool = false);
    void on_xbtnView3_clicked(bool = false);
    void on_xbtnView4_clicked(bool = false);
    void on_xbtnView5_clicked(bool = false);
    void on_xbtnView6_clicked(bool = false);
    // The spelling is part of the connection. Transparacy has to match the object's name letter by
    // letter, so a rename must be made in both places at once.
    void on_btnTransparacyLess_clicked(bool = false);
    void on_btnTransparacyMore_clicked(bool = false);
    void on_btnToggleHToolbar_clicked(bool = false);
    void on_btnToggleVToolbar_clicked(bool = false);

    // Character and alignment commands
    void on_btnAlignLeft_clicked(bool = false);
    void on_btnAlignRight_clicked(bool = false);
    void on_btnAlignCenter_clicked(bool = false);
    void on_btnBold_clicked(bool = false);
    void on_btnItalic_clicked(bool = false);
    void on_btnUnderline_clicked(bool = false);
    void on_xbtnBold_clicked(bool = false);
    void on_xbtnItalic_clicked(bool = false);
    void on_xbtnUnderline_clicked(bool = false);

    // Font and color commands
    void on_actionChangePageBackgroundColor_triggered(bool = false);
    void on_actionChangeTextColor_triggered(bool = false);
    void on_actionChangeTextBackgroundColor_triggered(bool = false);
    void on_actionEnforceSelectedFontSettings_triggered(bool = false);
    void on_btnADFS_clicked(bool = false);
    void on_btnADMF_clicked(bool = false);

    // Insert commands
    void on_actionInsertAsLink_triggered(bool = false);
    void on_actionInsertDateTimeStamp_triggered(bool = false);
    void on_actionInsertHorizontalLine_triggered(bool = false);
    void on_actionInsertImage_triggered(bool = false);
    void on_actionInsertPageBreak_triggered(bool = false);
    void on_actionInsertSignature_triggered(bool = false);
    void on_actionInsertURL_triggered(bool = false);

    // Clipboard commands
    void on_actionCopySourceToClipboard_triggered(bool = false);
    void on_actionEditCopy_triggered(bool = false);
    void on_actionEditCut_triggered(bool = false);
    void on_actionEditPasteImage_triggered(bool = false);
    void on_actionEditPasteText_triggered(bool = false);

    // Scratch-pad commands
    void on_actionStripSpaces_triggered(bool = false);
    void on_actionStripDots_triggered(bool = false);
    void on_actionStripDashes_triggered(bool = false);
    void on_actionStripUnderscores_triggered(bool = false);
    void on_actionStripDasges_triggered(bool = false);
    void on_actionConvertToLowerCase_triggered(bool = false);
    void on_actionConvertToUpperCase_triggered(bool = false);
    void on_actionSortAZ_triggered(bool = false);
    void on_actionSortZA_triggered(bool = false);

    // Find, replace and spell-check commands
    void on_actionEditFind_triggered(bool = false);
    void on_actionEditFindNext_triggered(bool = false);
    void on_actionEditReplace_triggered(bool = false);
    void on_actionSpellCheckGetLanguage_triggered(bool = false);
    void on_actionSpellCheckSwitch_triggered(bool = false);

    // Table commands
    void on_actionAppendTableColumns_triggered(bool = false);
    void on_actionAppendTableRows_triggered(bool = false);
    void on_actionInsertTableColumns_triggered(bool = false);
    void on_actionInsertTableRows_triggered(bool = false);
    void on_actionMergeTableCells_triggered(bool = false);
    void on_actionRemoveTableColumns_triggered(bool = false);
    void on_actionRemoveTableRows_triggered(bool = false);
    void on_actionSplitTableCell_triggered(bool = false);
    void on_actionTableBordersHide_triggered(bool = false);
    void on_actionTableBordersShow_triggered(bool = false);

    // Spelling dictionaries
    void SpellCheckSetLanguage(int DBID);

    // Spell check while typing
    void on_txtContactsEditor_cursorPositionChanged();
    // cursorPositionChanged comes with each letter typed, but also after a click, an arrow key or
    // a cursor moved by code. A slot that itself moves the cursor or changes the text can be
    // entered again before it has returned, unless the editor's signals are blocked meanwhile.
    void on_txtCreateInvoiceIntroText_cursorPositionChanged();
    void on_txtDocEditor_cursorPositionChanged();
    void on_txtEmailEditor_cursorPositionChanged();
    void on_txtMovieNotes_cursorPositionChanged();
    void on_txtTrackNotes_cursorPositionChanged();
    void on_txtOnlineRadioNotes_cursorPositionChanged();
    void on_txtTIMEditor_cursorPositionChanged();
    void on_txtCreateInvoiceDesc_4_cursorPositionChanged();
    // Takes no editor and no word, so both have to be found from the state of the window. The
    // slots above differ in just this: each is tied by its name to one editor.
    void SpellCheck();

    // Spelling suggestions
    void SpellCheckInsertAltWord(const QString &AltWord);
    // Without the on_ these six aren't connected by name. They take no argument because a menu
    // entry's triggered signal carries only its checked state. The number in the name tells them
    // apart, while SpellCheckInsertAltWord is given the word itself.
    void SpellCheckInsertAltWord1();
    void SpellCheckInsertAltWord2();
    void SpellCheckInsertAltWord3();
    void SpellCheckInsertAltWord4();
    void SpellCheckInsertAltWord5();
    void SpellCheckInsertAltWord6();

    // Edit context menu
    void popEditMenu();

    // Fixed context menus
    void popDFMenu();
    // No position is passed, so a menu must get its place elsewhere, for instance from
    // QCursor::pos(). A menu run with QMenu::exec() has its own event loop: timers go on
    // meanwhile, and an item looked up before it opened may be gone when it returns.
    void popDocViewMenu();
    void popFileMenu();
    void popImageMenu();
    void popPackagerMenu();
    void popMediaPlayerMenu();
    void popPDFMenu();
    void popScratchPadMenu();
    void popRecentMenu();
    void popSpellCheckMenu();
    void popWebKitMenu();

    // Tree context menu
    void popTreeViewMenu();

    // Keys that mean something else in a text than in the tree
    bool event(QEvent *event) override;

    // Character formatting commands
    void on_btnForeColor_clicked(bool = false);
    void on_btnBackColor_clicked(bool = false);
    void on_btnSubScript_clicked(bool = false);
    void on_btnSuperScript_clicked(bool = false);
    // activated comes only when the user picks an entry, even if it is the one already current. So
    // code can show the font at the cursor with setCurrentIndex() and this slot doesn't run and
    // format the text again.
    void on_cbxFontSelect_activated(int ItemIdx);
    void on_cbxFontSizeSelect_activated(int ItemIdx);
    // Comes when the cursor gets into text of another format, and also when code sets the format.
    // The new format isn't taken from the signal, so it has to be read from the editor.
    void on_txtDocEditor_currentCharFormatChanged();
    void on_txtEmailEditor_currentCharFormatChanged();
    void on_txtTIMEditor_currentCharFormatChanged();
    void on_txtTrackNotes_currentCharFormatChanged();

    // Font defaults and replacement settings
    void on_btnFontsAddReplacement_clicked(bool = false);
    void on_btnFontsDelReplacement_clicked(bool = false);
    void on_btnFontsSave_clicked(bool = false);
    void on_txtFontsSource_returnPressed();

    // Paragraph, list, table and insert commands
    void on_xbtnInsertURL_clicked(bool = false);
    void on_xbtnInsertAsLink_clicked(bool = false);
    void on_xbtnEditPasteImage_clicked(bool = false);
    void on_btnIndentLess_clicked(bool = false);
    void on_btnIndentMore_clicked(bool = false);
    void on_btnNewTable_clicked(bool = false);
    void on_btnListOrded_clicked(bool = false);
    void on_btnListUnorded_clicked(bool = false);
    // The result is given back as text, yet the document comes as a pointer that isn't const. A
    // caller who needs the old contents afterwards can't rely on this declaration to keep them and
    // should take a copy first.
    QString RemoveEmptyLinesFromDoc(QTextDocument *pDocument);

    // Find and replace
    void on_btnReplace_clicked(bool = false);
    void on_btnReplaceFindNext_clicked(bool = false);
    void on_btnReplaceAll_clicked(bool = false);
    // These three take neither the words to find nor the place to look in. Both have to be set in
    // the window before the call, and a search that goes on from the last hit depends on the
    // cursor or state left by the one before.
    void FindIn();
    void FindNextIn();
    void FindPreviousIn();

    // Style and tag manager page commands
    void on_btnSaveStyleMngr_clicked(bool = false);
    void on_btnStyleMngrDelete_clicked(bool = false);
    void on_cbxStyleMngrName_activated(int ItemIdx);
    void on_cbxStyleSelect_activated(int ItemIdx);
    // stateChanged also comes when code ticks or clears the box. If the slot of one box clears the
    // other, the other's slot runs inside it, before the first has finished. The new state isn't
    // passed here, so it must be read from the box.
    void on_chkStyleMngrUpperCase_stateChanged();
    void on_chkStyleMngrLowerCase_stateChanged();
    void on_btnTagMngrDeleteTag_clicked(bool = false);
    void on_btnTagMngrAddTag_clicked(bool = false);
    void on_btnTagMngrSave_clicked(bool = false);
    void on_cbxTagMngrTags_activated(int ItemIdx);

    // Send command and send-status polling
    void on_btnSendEmail_clicked(bool = false);
    void RepositionSentEmail(int moID);
    // Polling is work the user hasn't just asked for, so it belongs under byItself() from hand.h
    // and not under guard(). Boxes then wait at the bottom, and questions get no answer, so
    // whatever follows a question must manage without one.
    void SendMailStatus();

    // Receive command and receive-status polling
    void on_btnReceiveMail_clicked(bool = false);
    void on_btnReceiveMail2_clicked(bool = false);
    void ReceiveMailStatus();

    // Mail account page
    void on_btnDeleteMailAccount_clicked(bool = false);
    // toggled comes for each change in either direction, whether by the user or by code. In an
    // exclusive pair one click switches one button on and the other off, so both slots run: one
    // with true, the other with false. A call without an argument means off.
    void on_btnEmailAccountsPOP3Select_toggled(bool = false);
    void on_btnEmailAccountsIMAPSelect_toggled(bool = false);
    void on_cbxEmailAccountsSelectID_activated(int ItemIdx);
    // The new state is left out here, so the box must be asked. Loading an account into the page
    // by setChecked() also runs these slots wherever a box changes, so what they alter, such as a
    // port, may have to be filled in after the boxes.
    void on_chkEmailAccountsUseSMTPSSL_stateChanged();
    void on_chkEmailAccountsUseSMTPTLS_stateChanged();
    void on_chkEmailAccountsUsePOP3SSL_stateChanged();
    void GetMailAccount();

    // Mail connection tests
    void on_btnTestMailConnection_clicked(bool = false);
    // The tests take no account, so they depend on what the window holds when they are called. The
    // bool says only yes or no; a reason for a failure has to reach the user some other way.
    bool TestIMAPConnection();
    bool TestPOP3Connection();
    bool TestSMTPConnection();

    // Address lists
    QString ComboBox2List(QComboBox *cbxSource);
    // Adding entries to a box doesn't send activated, but it can send currentIndexChanged. A box
    // whose slot listens to the latter therefore reacts while it is being filled.
    void ComboBoxFill(QComboBox *cbxTarget, const QString &rawList);
    QString GetFromNickName(const QString &EmailFromID);

    // Address entry fields
    void on_btnEmailAttach_clicked(bool = false);
    void on_btnEmailDelSentCc_clicked(bool = false);
    void on_btnEmailDelSentTo_clicked(bool = false);
    void on_txtCreateInvoiceFor_returnPressed();
    // returnPressed comes from a line edit for Return or Enter, not when the field is merely left.
    // An address typed without that key is still only in the field, and code that sends or saves
    // has to look there too if it is to count.
    void on_txtEmailSendTo_returnPressed();
    void on_txtEmailSendCc_returnPressed();
    void on_txtTIMInvite_returnPressed();

    // Contact page commands
    void on_btnContactsChangeImage_clicked(bool = false);
    void on_btnContactsWriteEmail_clicked(bool = false);
    void on_btnDeleteContact_clicked(bool = false);

    // Inbox and outbox lists
    void on_btnEmailInboxShowAll_clicked(bool = false);
    void on_btnEmailInboxExpand_clicked(bool = false);
    void on_btnEmailInboxCollapse_clicked(bool = false);
    void on_btnEmailInboxShowToDay_clicked(bool = false);
    void on_btnEmailOutboxShowAll_clicked(bool = false);
    void on_btnEmailOutboxShowToDay_clicked(bool = false);
    void on_btnEmailOutboxExpand_clicked(bool = false);
    void on_btnEmailOutboxCollapse_clicked(bool = false);
    // The number is a Qt::CheckState: 0 is unchecked, 1 partially checked and 2 checked. Tested as
    // a bool, 1 would pass for checked, so it is to be compared with Qt::Checked.
    void on_chkEmailInboxShowRead_stateChanged(int NewCheckState);
    void on_chkEmailInboxShowUnRead_stateChanged(int NewCheckState);
    // dateChanged comes for any change of date, also one by setDate(), but not when the same date
    // is set again. Code that sets today's date on a field already showing it can't count on this
    // slot to refresh the list.
    void on_dteSearchInbox_dateChanged();
    void on_dteSearchOutbox_dateChanged();
    // The signal's item is left out, so the list has to be asked for its current one. A call from
    // code, without a double click, may find none.
    void on_tvInbox_itemDoubleClicked();
    void on_tvOutbox_itemDoubleClicked();

    // Search in the inbox and outbox
    void on_btnInboxFindNext_clicked(bool = false);
    void on_btnOutboxFindNext_clicked(bool = false);
    void on_txtSearchInbox_returnPressed();
    void on_txtSearchOutbox_returnPressed();

    // Deleting mails from the email page
    void on_btnEmailInboxDelete_clicked(bool = false);
    void on_btnEmailSendDelete_clicked(bool = false);
    void on_btnEmailViewDelete_clicked(bool = false);

    // Attaching tree objects to the mail being written
    void on_actionAddAsEmailAttachment_triggered(bool = false);
    void on_xbtnAddAsEmailAttachment_clicked(bool = false);
    // Has no on_ and no argument, so it can be called from any command, and what is to be attached
    // has to come from the state of the window.
    void AddAsEmailAttachment();

    // Mail commands of the tree and the mail pages
    void on_actionEmailThis_triggered(bool = false);
    void on_actionEmailForward_triggered(bool = false);
    void on_actionEmailReply_triggered(bool = false);
    void on_actionWriteEmailTo_triggered(bool = false);
    void on_xbtnEmailThis_clicked(bool = false);
    void on_btnEmailViewForward_clicked(bool = false);
    void on_btnEmailSendRemoveEmptyLines_clicked(bool = false);
    void on_btnEmailViewRemoveEmptyLines_clicked(bool = false);
    void on_btnEmailViewReply_clicked(bool = false);
    void on_btnEmailViewShowImages_clicked(bool = false);

    // Scan for remote images
    std::pair<QStringList, QStringList> ScanForImageURLs(const QString &HTMLBody);

    // Time-item controls
    void on_actionInvite_triggered(bool = false);
    void on_btnGetCurrentDateTime_clicked(bool = false);
    void on_btnTIMDelete_clicked(bool = false);
    void on_btnTIMGetCurrentDateTime_clicked(bool = false);
    void on_cbxTIMSender_activated(int ItemIdx);
    // The clicked day is left out and must be read from the calendar. clicked comes only from the
    // mouse, so a day chosen with the keys or by code doesn't pass here.
    void on_calTIMEdit_clicked();
    void on_calTIMView_clicked();
    // Comes when another month or year is shown, not when another day is chosen within it. Code
    // can cause it too: selecting 1 February while January is shown turns the page and calls this.
    void on_calTIMEdit_currentPageChanged();
    void on_calTIMView_currentPageChanged();
    // While a date is typed, this can come for steps on the way: typing 12 as the day may first
    // give day 1, then 12. editingFinished below comes once, on Return or when the field is left,
    // and suits work that needs the final date.
    void on_dteTIMStarts_dateChanged();
    void on_dteTIMStarts_editingFinished();
    void on_lstTIMView_clicked();

    // Invoice controls
    void on_actionUseAsInvoice_triggered(bool = false);
    void on_btnInvoiceMailTo_clicked(bool = false);
    void on_btnInvoiceDelete_clicked(bool = false);
    void on_btnCreateInvoiceNext_clicked(bool = false);
    void on_btnRecalcInvoice_clicked(bool = false);
    void SaveInvoice();

    // Embedded player controls
    void on_actionMediaPlay_triggered(bool = false);
    void on_actionMediaPause_triggered(bool = false);
    void on_actionMediaStop_triggered(bool = false);
    void on_btnTrackPlay_clicked(bool = false);
    void on_btnTrackStop_clicked(bool = false);
    void on_btnTrackPause_clicked(bool = false);
    // sliderMoved comes only while the user drags the handle. So code can move the slider along
    // with the playback by setValue() without that being taken for a wish to jump.
    void on_MovieTimeSlider_sliderMoved();
    void on_TrackTimeSlider_sliderMoved();
    // Unlike sliderMoved, valueChanged also answers the wheel, the keys and setValue(). Setting
    // the slider to a stored volume therefore runs this slot as well, if the value differs from
    // the one shown.
    void on_vsVolumeSlider_valueChanged();
    void ShowMetaData();
    // Fits a timer, whose timeout carries no argument. Run that way it isn't something the user
    // has just asked for, so it has to keep to the rules of byItself() in hand.h: no page turned
    // and no answer to a question expected.
    void VLCCheckAndUpdate();

    // Play dispatcher
    void on_actionPlay_triggered(bool = false);

    // Play queue
    void on_actionAddTrackToQueue_triggered(bool = false);
    void on_actionMediaRemoveFromQueue_triggered(bool = false);
    void on_btnPlaylistPlay_clicked(bool = false);
    void on_btnPlaylistStop_clicked(bool = false);
    void on_btnPlaylistPause_clicked(bool = false);
    // This isn't an override and has no on_, so neither Qt nor the naming rule calls it: the
    // list's event has to be handed on to it. The enter event must be accepted, or the widget gets
    // no move and no drop afterwards.
    void lstPlaylist_dragEnterEvent(QDragEnterEvent *event);
    void lstPlaylist_dragMoveEvent(QDragMoveEvent *event);
    // The event and its mime data belong to Qt and can be used only while the handler runs.
    // Whatever is needed later, such as the file names, has to be copied out before it returns.
    void lstPlaylist_dropEvent(QDropEvent *event);
    void AddTrackToQueue();
    void PlayList();

    // Removal of the shown media object
    void on_btnMovieDelete_clicked(bool = false);
    void on_btnOnlineRadioStreamDelete_clicked(bool = false);
    void on_btnTrackDelete_clicked(bool = false);

    // Online radio streams: stream playlists and the radio page
    void on_btnOnlineRadioStreamPause_clicked(bool = false);
    void on_btnOnlineRadioStreamPlay_clicked(bool = false);
    void on_btnOnlineRadioStreamStop_clicked(bool = false);
    void on_btnOnlineRadioStreamShowPage_clicked(bool = false);
    void on_chkOnlineRadioStreamRecAsOneTrack_stateChanged();
    // Both halves of the pair are strings, so mixing them up compiles without a word. Only the
    // body fixes which comes first, and a change there has to be followed by each caller.
    std::pair<QString, QString> GetRadioStreamMetaData(int DBID);

    // Radio recording
    void on_btnRecord_clicked(bool = false);

    // Movie page
    void on_actionMediaHideMovieNotes_triggered(bool = false);
    void on_actionMediaOpenWithExtApp_triggered(bool = false);
    void on_actionMediaShowMovieNotes_triggered(bool = false);
    void on_actionMediaSizeMovieBack_triggered(bool = false);
    void on_actionMediaSizeMovieToTab_triggered(bool = false);
    void on_btnMovieBookmark_clicked(bool = false);
    void on_btnMoviePlay_clicked(bool = false);
    void on_btnMovieStop_clicked(bool = false);
    void on_btnMoviePause_clicked(bool = false);

    // Movie streams and movie downloads
    void on_actionWebDownloadFromURL_triggered(bool = false);
    void on_actionWebDownloadVideo_triggered(bool = false);
    void on_btnMovieDownload_clicked(bool = false);
    void on_btnMovieDownloadAudioOnly_clicked(bool = false);
    void on_actionWebPlayMovieStream_triggered(bool = false);
    void GetMetaDataForMovieDownload();

    // Web views: active view, settings and page events
    void on_actionWebToggleJS_triggered(bool = false);
    void on_actionWebTogglePlugins_triggered(bool = false);
    void on_actionWebClearLocalCache_triggered(bool = false);
    void on_actionWebToggleBrowsingMode_triggered(bool = false);
    void on_actionWebEnableAudioAgain_triggered(bool = false);
    // Comes at the end of each load, so several times in a view's life, and with false when the
    // load failed or was stopped. The argument has no default here, unlike the bool of the click
    // slots, so a direct call must say which it was.
    void on_wkit1_loadFinished(bool qtstatus);
    void on_wkit2_loadFinished(bool qtstatus);
    void on_wkit3_loadFinished(bool qtstatus);
    void on_wkit4_loadFinished(bool qtstatus);
    // Gives a number together with the view, so a caller needn't look one up from the other.
    // QWebEngineView isn't declared in this header: the name comes from the headers included
    // above, and breaks here if they stop bringing it.
    std::pair<int, QWebEngineView *> GetActiveWeb();

    // Web navigation, links and clipboard
    void on_actionWebFindInPage_triggered(bool = false);
    void on_actionWebOpenLink_triggered(bool = false);
    void on_actionWebBookmark_triggered(bool = false);
    void on_actionWebCopyPageURL_triggered(bool = false);
    void on_actionWebCopyLinkURL_triggered(bool = false);
    void on_actionWebGotoURL_triggered(bool = false);
    void on_actionWebCopyText_triggered(bool = false);
    void on_actionWebPageBack_triggered(bool = false);
    void on_actionWebPageForward_triggered(bool = false);
    void on_actionWebStop_triggered(bool = false);
    void on_btnWebPageBack_clicked(bool = false);
    void on_btnWebPageForward_clicked(bool = false);
    // QWebEnginePage sends linkHovered with an empty text when the mouse leaves a link. That call
    // has to be let through, or the last address would stay on display and count as the link under
    // the mouse.
    void WebLinkHovered(const QString &strHyperlink);

    // Web downloads
    void on_actionWebDownloadImage_triggered(bool = false);
    // An item that comes with downloadRequested is cancelled by Qt unless it is accepted while
    // that signal is handled. So accept() can't be put off until some later event, and the item
    // still belongs to Qt.
    void WebDownloadSC(QWebEngineDownloadItem *DownloadMetaData);
    // Both arguments are references and may be gone once the call returns. Whatever goes on
    // afterwards, such as a lambda that waits for the reply, must hold copies.
    void WebDownload(const QUrl &address, const QString &suggestedName = {});

    // Image page commands
    void on_actionImageResizeToFitOnPaper_triggered(bool = false);
    void on_actionImageToggleHideShowTools_triggered(bool = false);
    void on_actionImageEncrypt_triggered(bool = false);
    void on_actionSaveImageAs_triggered(bool = false);
    void on_actionImageCopy_triggered(bool = false);
    void on_actionImageOpenWithExtApp_triggered(bool = false);
    void on_actionImageResize_triggered(bool = false);
    void on_actionImageRotate_triggered(bool = false);
    void on_actionImageZoomIn_triggered(bool = false);
    void on_actionImageZoomOut_triggered(bool = false);
    // Also comes when code sets the slider, for example to match another image. Unless its signals
    // are blocked, that alone resizes whatever is shown at that moment.
    void on_ImageResizeSlider_valueChanged();

    // Screen selection and screenshots
    void on_actionImageFromSelection_triggered(bool = false);
    void CopyImageFromSelection();
    // The window gets a mouse event only if the widget under the pointer has let it pass, and
    // without mouse tracking, moves come only while a button is held. Qt calls these handlers
    // directly and not through a connection, so what they throw is caught only if the body itself
    // uses guard().
    void mousePressEvent(QMouseEvent *event) override;
    void mouseMoveEvent(QMouseEvent *event) override;
    void mouseReleaseEvent(QMouseEvent *event) override;
    void on_actionMakeScreenshotFromPage_triggered(bool = false);
    void on_actionMakeScreenshotFromSelection_triggered(bool = false);
    void on_xbtnMakeScreenshotFromPage_clicked(bool = false);

    // Slide show
    void on_actionStopSlideShow_triggered(bool = false);
    void on_actionImageStopSlideShow_triggered(bool = false);
    // Neither this nor SlideShow() takes or returns anything, so the pictures and the place
    // reached have to be kept in the window between the calls. Stopping the show must leave that
    // state fit for a new start.
    void LoadSlideShow();
    void SlideShow();

    // Watched import folder
    void CheckWatchDir();

    // File import
    void on_btnTest_clicked(bool = false);
    void on_txtImportsExclude_returnPressed();
    // Below the parent, whose object gets them. Gives the new objects; throws in the end when some files were left out.
    // The name is for one that the user knows by another than its own.
    QVector<int> ImportFiles(const QStringList &vFileList, bool FromDroppedFiles, bool ShowProgressBar, int parent,
                             const QString &name = {});
    // Takes the parent in the same sense as ImportFiles(). That one throws at the end if files
    // were left out, and then its list is lost to the caller: of three files with one left out,
    // two objects are stored, but only the exception arrives.
    void ImportFilesDialog(int parent);

    // Opening objects in outside programs
    std::pair<QString, QString> DetectAppToStart(const QString &binDisplayName, const QString &binOrgFileName,
                                                 const QString &binFormatType);
    // ExtApp and tmpFile are both strings, so swapping them compiles. A program started from here
    // may read the file long after this has returned, so the file has to outlive the call;
    // RemoveTempFiles() has to reckon with that.
    void StartExtApp(const QString &ExtApp, const QString &tmpFile, int DBID);
    void StartExtLink(const QString &ExtLink);
    // Two ints stand side by side, the type first and the object second. The compiler doesn't
    // notice a swap, which would look up a type's number as an object.
    void ShowOrPlayData(int tviType, int DBID);

    // Links and double clicks
    void on_lstSearchFor_itemDoubleClicked();
    // A tree view by default also opens or closes the item on a double click, unless
    // expandsOnDoubleClick is off. This slot then comes on top of that and doesn't replace it.
    void on_tvKavetta_itemDoubleClicked();
    // anchorClicked comes from a QTextBrowser, which afterwards goes to the link itself unless
    // openLinks is off. If it did so here, the text being edited or read would be replaced by the
    // link's target.
    void on_txtContactsEditor_anchorClicked(const QUrl &link);
    void on_txtDF_anchorClicked(const QUrl &link);
    void on_txtDocViewer_anchorClicked(const QUrl &link);
    void on_txtEmailEditor_anchorClicked(const QUrl &link);
    void on_txtEmailViewer_anchorClicked(const QUrl &link);
    void on_txtTIMEditor_anchorClicked(const QUrl &link);
    void on_txtTrackNotes_anchorClicked(const QUrl &link);
    void on_txtOnlineRadioNotes_anchorClicked(const QUrl &link);
    void on_txtMovieNotes_anchorClicked(const QUrl &link);
    // Takes the whole address, while OpenLinkClicked() takes the number of an object. The nine
    // slots above get only a QUrl, so an object's number must first be read out of it.
    void DocLinkClicked(const QUrl &phlink);
    void OpenLinkClicked(int DBID);

    // Main search box
    void on_txtTagMngrTag_returnPressed();
    void on_txtSearchFor_returnPressed();
    void on_txtSearchResults_returnPressed();

    // Drops on the main window
    void lstDroppedFiles_dragEnterEvent(QDragEnterEvent *event);
    // Each of these widgets has its own set of enter, move and drop handlers, and each set has to
    // be passed its events. Qt asks again with every move, so a place that was accepted on
    // entering can still be refused here.
    void lstDroppedFiles_dragMoveEvent(QDragMoveEvent *event);
    void lstDroppedFiles_dropEvent(QDropEvent *event);
    void txtSearchFor_dragEnterEvent(QDragEnterEvent *event);
    void txtSearchFor_dragMoveEvent(QDragMoveEvent *event);
    void txtSearchFor_dropEvent(QDropEvent *event);
    void txtEmailEditor_dragEnterEvent(QDragEnterEvent *event);
    void txtEmailEditor_dragMoveEvent(QDragMoveEvent *event);
    void txtEmailEditor_dropEvent(QDropEvent *event);
    void txtDocEditor_dragEnterEvent(QDragEnterEvent *event);
    void txtDocEditor_dragMoveEvent(QDragMoveEvent *event);
    void txtDocEditor_dropEvent(QDropEvent *event);
    void txtTIMEditor_dragEnterEvent(QDragEnterEvent *event);
    void txtTIMEditor_dragMoveEvent(QDragMoveEvent *event);
    void txtTIMEditor_dropEvent(QDropEvent *event);

    // The most recent item
    void ShowMostRecent();

    // Window modes
    void on_btnWhereAmI_clicked(bool = false);
    void on_btnWidgetMode_clicked(bool = false);
    // Qt sends this for many kinds of change, such as font, style, language, title or window
    // state, so the type has to be checked first. It can come while the constructor is still
    // working, before all widgets exist. What isn't handled belongs to QMainWindow::changeEvent().
    void changeEvent(QEvent *qtEvent) override;
    void SetGUIIconSize(const QString &flgSize);
    // None of the three is told which mode is wanted, so the present one has to be known at the
    // call. A caller who wants a certain mode must ask for it first, since a second call may undo
    // the first.
    void ToggleFullScreen();
    void ToggleWidgetMode();
    void TogglePreviewMode();

    // Renaming objects
    void RenameObj();

signals:
    // Names only the page, so a receiver must compare it with the one it waits for. With a direct
    // connection the receivers run before emit returns, so the page has to be complete before the
    // signal is sent.
    void pageSettled(QWidget *page);  // it is as it is stored

public slots:
    // Quit and close
    void RemoveTempFiles();
    // A close by the window's frame goes straight to closeEvent() and not through this slot.
    // Whatever must happen before the end in both cases has to lie where both ways pass.
    void on_actionQuit_triggered(bool = false);
    // The event arrives accepted, and then the window closes. If the user is to stay, for instance
    // with unsaved work, it takes ignore(). As it isn't a slot connected by name, an exception
    // from here goes into Qt unless it is caught in the body.
    void closeEvent(QCloseEvent *qtEvent) override;
};

// The body of a slot that is connected by hand: shows what it throws, as slots connected by name have it anyway.
void guard(KavettaM &w, const std::function<void()> &body);
