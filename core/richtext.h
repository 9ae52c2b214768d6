#pragma once

#include <QTextDocument>

#include "core/html.h"

// Every text whose HTML may come from anybody is one of these. It opens no file that the HTML names: it shows the
// pictures that it was given (addResource) and those that the HTML holds itself.
class RichText : public QTextDocument {
    Q_OBJECT

public:
    explicit RichText(QObject *parent = nullptr) : QTextDocument(parent) {}
    explicit RichText(const QString &html, Pictures pictures = Pictures::Any) { setHtml(html, pictures); }
    void setHtml(const QString &html, Pictures pictures = Pictures::Any);  // tamed

    bool isMail = false;  // of strangers, who may send more pictures than the memory bears

protected:
    QVariant loadResource(int type, const QUrl &name) override;  // Qt's printing asks for it, too
};
