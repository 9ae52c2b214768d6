#include "tests/window.h"

// The setup pages come back as they were saved.
class Settings : public QObject, protected Program {
    Q_OBJECT

private slots:
    void comeBack();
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
        gui().txtOSEnvTZMinuteOffset->setText("30");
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
    restart();
    QCOMPARE(all(gui().cbxOSEnvAppFileExtRelation),
             QStringList({".txt -> /usr/bin/my editor", ".pdf -> /usr/bin/pdf"}));
    QCOMPARE(gui().txtOSEnvTZMinuteOffset->text(), "30");
    QCOMPARE(all(gui().cbxImportsExclusionList), QStringList({"tmp", "", "bak"}));
    QCOMPARE(gui().spbxImportsMaxSize->value(), 7);
    QCOMPARE(w().WatchDir, watched.path() + '/');
}

JOURNEY(Settings)
#include "settings.moc"
