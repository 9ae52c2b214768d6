#pragma once

#include <QElapsedTimer>
#include <QWebEnginePage>
#include <optional>

class QWebEngineView;

// Also of what a page itself has made: "blob:https://..."
inline bool isWebAddress(const QUrl &address) {
    const QString scheme = address.scheme() == "blob" ? QUrl(address.path()).scheme() : address.scheme();
    return scheme == "http" || scheme == "https";
}

// What one of the four web views shows. The web is full of strangers, so a page neither holds the window with its boxes
// nor stores files that nobody asked for.
class WebPage : public QWebEnginePage {
    Q_OBJECT

public:
    explicit WebPage(QWebEngineView *view);

    // Whether the download that begins now is the user's: he pressed a mouse button or a key on the page a moment ago,
    // or went to this address. Each time he gets one file.
    bool mayStoreFile();
    // Whose download it is: that of a window belongs to the page that has opened it. None when both are gone.
    static WebPage *openerOf(QWebEnginePage *page);

    virtual void back();

    // In place of the page only a link to it. The engine's own stop() would end the whole program when it comes while
    // the page is printed.
    void close();

    // What the user gave this site when it wanted a login, as addresses have it: "anna:secret". His downloads need it.
    static QString loginOf(const QUrl &address);
    // What the site knows him by after he has logged in on one of its pages, as requests have it: "id=42; lang=en"
    static QByteArray cookiesFor(const QUrl &address);

private:
    class Window;
    virtual WebPage *asker() { return this; }  // the page that the user sees
    bool isShown() const;
    void showInView(WebPage *page);
    bool eventFilter(QObject *target, QEvent *event) override;
    bool isForPages(const QUrl &address) const;
    bool acceptNavigationRequest(const QUrl &address, NavigationType type, bool isMainFrame) override;
    QWebEnginePage *createWindow(WebWindowType type) override;
    void javaScriptAlert(const QUrl &site, const QString &text) override;
    bool javaScriptConfirm(const QUrl &site, const QString &text) override;
    bool javaScriptPrompt(const QUrl &site, const QString &text, const QString &proposal, QString *answer) override;
    void logIn(const QUrl &site, const QString &text, QAuthenticator *login);

    struct Field {
        QString name, text;
        bool isSecret = false;
    };
    enum Kind { Notice, Question };
    // What was entered in the fields; none when the user cancels or wants no more boxes.
    std::optional<QStringList> ask(const QUrl &site, const QString &text, Kind kind, const QVector<Field> &fields = {});
    bool takePress();

    QWebEngineView *const view;
    QElapsedTimer pressed;       // the last press that nothing came of yet
    QUrl goesTo;                 // the user does, and what lies there may be a file; empty once a page has arrived
    bool isDead = false;         // its process has ended, and nothing was loaded since
    bool opensByItself = false;  // what is loaded next is no command of the user's
    bool leaves = false;         // the user goes to another site, or said himself where
    bool isAsking = false;       // in a box that is open
    QElapsedTimer lastBox;
    bool silenced = false;
    QElapsedTimer sinceSilenced;  // the time in which these boxes were not shown
    int notShown = 0;
};
