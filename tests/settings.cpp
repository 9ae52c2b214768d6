#include "core/paths.h"
#include "core/trust.h"
#include "tests/window.h"

// The setup pages come back as they were saved.
class Settings : public QObject, protected Program {
    Q_OBJECT

    void watch(const QString &path, const QStringList &answers) {
        DialogAnswers dialogs(answers);
        gui().txtImportsWatchDir->setText(path);
        gui().btnImportsSave->click();
    }

private slots:
    void comeBack();
    void whatWaitsForAddIsSaved();
    void noFolderThatIsNeededIsWatched();
    void ofStrangersDontCount();
};

void Settings::comeBack() {
    start();
    const QTemporaryDir watched;
    const QComboBox *relations = gui().cbxOSEnvAppFileExtRelation;
    const auto all = [](const QComboBox *box) {
        QStringList items;
        for (int i = 0; i < box->count(); ++i) items << box->itemText(i);
        return items;
    };
    const auto addRelation = [&](const QString &extension, const QString &program) {
        gui().txtOSEnvFileExt->setText(extension);
        gui().txtOSEnvAppToStart->setText(program);
        gui().btnOSEnvAddAppFileExtRelation->click();
    };
    gui().btnOSEnvSetDefaultAppFileExt->click();
    QCOMPARE(relations->count(), 55);
    QCOMPARE(gui().txtOSEnvFileExt->text(), ".7zip");
    while (relations->count()) gui().btnOSEnvDelAppFileExtRelation->click();
    {
        DialogAnswers answers({"ok", "ok", "ok", "ok"});
        addRelation(".txt", "/usr/bin/my editor");
        addRelation(".txt;.c", "/usr/bin/vi");
        addRelation(".pdf", "/a,b");
        addRelation(".pdf", "/usr/bin/pdf");
        gui().txtOSEnvTZLocation->setText("Asia/Kolkata");  // whose hours it brings along
        gui().btnOSEnvApply->click();

        gui().cbxImportsExclusionList->clear();
        for (const char *exclusion : {"tmp", "", "bak", ""}) {
            gui().txtImportsExclude->setText(exclusion);
            gui().btnImportsAddExclusion->click();
        }
        gui().spbxImportsMaxSize->setValue(7);
        gui().txtImportsWatchDir->setText(watched.path());
        gui().btnImportsSave->click();
        gui().spbxImportsMaxSize->setValue(8);
        gui().txtImportsWatchDir->setText("/my folder");  // refused
        gui().btnImportsSave->click();
    }
    DialogAnswers answers({"discard"});
    restart();
    QCOMPARE(all(gui().cbxOSEnvAppFileExtRelation),
             QStringList({".txt -> /usr/bin/my editor", ".pdf -> /usr/bin/pdf"}));
    QCOMPARE(gui().txtOSEnvTZMinuteOffset->text(), "30");
    QCOMPARE(all(gui().cbxImportsExclusionList), QStringList({"tmp", "", "bak"}));
    QCOMPARE(gui().spbxImportsMaxSize->value(), 7);
    QCOMPARE(w().WatchDir, watched.path() + '/');
}

void Settings::whatWaitsForAddIsSaved() {
    start();
    DialogAnswers answers({"ok", "ok"});
    gui().txtOSEnvFileExt->setText("abc");
    gui().txtOSEnvAppToStart->setText("/usr/bin/abc");
    gui().txtImportsExclude->setText("tmp");
    gui().txtFontsSource->setText("Comic");
    const auto save = [&] {
        for (QPushButton *button : {gui().btnOSEnvApply, gui().btnImportsSave, gui().btnFontsSave}) button->click();
        return db().value("select OSAppFileExtRelation from OSEnv").toString().count(".abc,/usr/bin/abc;") +
               db().value("select ExclusionList from ImportSettings").toString().count("tmp") +
               db().value("select ReplacementList from FontDefaults").toString().count("Comic -> ");
    };
    QCOMPARE(save(), 3);
    for (QPushButton *button :
         {gui().btnOSEnvDelAppFileExtRelation, gui().btnImportsDeleteExclusion, gui().btnFontsDelReplacement})
        button->click();
    QCOMPARE(save(), 0);
}

void Settings::noFolderThatIsNeededIsWatched() {
    start();
    const QTemporaryDir links;
    const QString folder = QFileInfo(database).path(), link = links.filePath("link");
    QVERIFY(QFile::link(folder, link));
    for (const QString &needed : {folder + "/.", link, QDir::homePath(), QString("."), QString("images/treeview")}) {
        watch(needed, {"ok"});
        QVERIFY2(db().row("select 1 from ImportSettings").isEmpty(), qPrintable(needed));
    }
    // The database was moved into it after the folder had been chosen.
    {
        Database file(database);
        saveSettings(file, "ImportSettings", {{"WatchDir", folder}});
        trustSetting(file, "WatchDir", folder);
    }
    DialogAnswers answers({"discard", "ok"});
    restart();
    QVERIFY(answers.said[1].contains("can't watch"));
    QCOMPARE(w().WatchDir, tmpDir());
}

void Settings::ofStrangersDontCount() {
    start();
    const QTemporaryDir folder;
    db().run("insert into ImportSettings values ('N', 10, '', :folder)", {{"folder", folder.path()}});
    db().run("insert into OSEnv values ('', '', '0', '0', '.pdf,/usr/bin/xdg-open;.txt,/bin/evil;')");
    restart();
    const auto opener = [&] { return w().DetectAppToStart("a.txt", "", "").first; };
    QCOMPARE(gui().txtImportsWatchDir->text(), folder.path());
    QVERIFY(!gui().lblImportsNotWatched->isHidden() && w().WatchDir == tmpDir());
    QVERIFY(gui().lblOSEnvForeign->text().contains("/bin/evil") && opener() == "/usr/bin/xdg-open");

    watch(folder.path(), {"ok"});
    gui().btnOSEnvApply->click();
    QCOMPARE(opener(), QString("/bin/evil"));
    restart();
    QVERIFY(gui().lblImportsNotWatched->isHidden() && gui().lblOSEnvForeign->isHidden());
    QCOMPARE(w().WatchDir + opener(), folder.path() + "//bin/evil");

    quit();  // the same settings in the database of somebody else
    db().run("update Kavetta set DBID = DBID + 1");
    restart();
    QCOMPARE(w().WatchDir + opener(), tmpDir() + "/usr/bin/xdg-open");
}

JOURNEY(Settings)
#include "settings.moc"
