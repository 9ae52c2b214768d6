#include <QCalendarWidget>
#include <QApplication>
#include <QDateTime>
#include <QDesktopWidget>
#include <QDragEnterEvent>
#include <QNetworkInterface>
#include <QShortcut>

#include "editor/clipboard_commands.h"
#include "editor/documents.h"
#include "editor/dont_forget.h"
#include "editor/edit.h"
#include "editor/format_commands.h"
#include "editor/images.h"
#include "editor/show_html.h"
#include "encryption/encryption.h"
#include "lang/texts.h"
#include "lang/widget_texts.h"
#include "mail/mail_pages.h"
#include "mainwindow/hand.h"
#include "mainwindow/icons.h"
#include "mainwindow/kavettam.h"
#include "mainwindow/messages.h"
#include "mainwindow/pages.h"
#include "mainwindow/saver.h"
#include "mainwindow/web.h"
#include "media/player.h"
#include "media/playlists.h"
#include "media/recording.h"
#include "planning/date_typing.h"
#include "planning/invoice_page.h"
#include "planning/time_page.h"
#include "program/settings.h"
#include "program/context_menus.h"
#include "program/keys_and_clicks.h"
#include "program/unsaved_text.h"
#include "tree/copy.h"
#include "tree/navigate.h"
#include "tree/stored_tree.h"
#include "tree/tree.h"

namespace {

// Hands the drag and drop events of one widget to the window in place of the widget's own handling.
class DropTarget : public QObject {
public:
    using Enter = void (KavettaM::*)(QDragEnterEvent *);
    using Move = void (KavettaM::*)(QDragMoveEvent *);
    using Drop = void (KavettaM::*)(QDropEvent *);

    DropTarget(KavettaM &w, QWidget *target, Enter enter, Drop drop, Move move)
        : QObject(target), w(w), enter(enter), move(move), drop(drop) {
        auto *area = qobject_cast<QAbstractScrollArea *>(target);
        (area ? area->viewport() : target)->installEventFilter(this);  // scroll areas get them at their viewport
    }

    bool eventFilter(QObject *target, QEvent *event) override {
        const QEvent::Type type = event->type();
        if (type != QEvent::DragEnter && type != QEvent::DragMove && type != QEvent::Drop) return false;
        if (qobject_cast<QTextEdit *>(parent()) && static_cast<QDropEvent *>(event)->source() == target)
            return false;  // chosen text that moves within its editor
        if (type == QEvent::DragEnter) (w.*enter)(static_cast<QDragEnterEvent *>(event));
        if (type == QEvent::DragMove) (w.*move)(static_cast<QDragMoveEvent *>(event));
        if (type == QEvent::Drop) take(static_cast<QDropEvent *>(event));
        return true;
    }

private:
    // The program that it comes from stands still until the drop has ended: no box before.
    void take(QDropEvent *event) {
        try {
            (w.*drop)(event);
        } catch (const Failure &failure) {
            QTimer::singleShot(0, &w, [&w = w, failure] { messageHtml(w, failure.html); });
        }
    }

    KavettaM &w;
    const Enter enter;
    const Move move;
    const Drop drop;
};

QString messageHead() {
#if defined(Q_OS_LINUX)
    const char *font = "font-family:'DejaVu Sans'; font-size:10pt;";
#elif defined(Q_OS_MACOS)
    const char *font = "font-family:'Helvetica Neue'; font-size:12pt;";
#else
    const char *font = "font-family:'MS Shell Dlg 2'; font-size:10pt;";
#endif
    return QString(
               "<html><head><style>a:link {color:#6193cf; font-weight:700; text-decoration:none;}</style></head><body>"
               "<p style=\" margin-top:0px; margin-bottom:0px; margin-left:0px; margin-right:0px; -qt-block-indent:0; "
               "text-indent:0px;\"><span style=\" %1\">")
        .arg(font);
}

void setTexts(KavettaM &w) {
    w.msgStartFormat = messageHead();
    w.PreviewOffMsg = GetMsgHTML(2955);
    w.PreviewOnMsg = GetMsgHTML(2956);
    w.SpellCheckOnMsg = GetMsgText(2973);
    w.SpellCheckOffMsg = GetMsgText(2974);
    const QString address = "https://www.videolan.org/vlc/";
    w.VLCMessage =
        QString(
            "<b>VLC media player</b> is not found or is not installed<br>Kavetta needs some parts of VLC media "
            "player to play audio and/or video.<br>You can download VLC from <a href=\"%1\">%1</a><br><br>"
            "<b>Note:</b> Kavetta can run without it but just won't play multi media.")
            .arg(address);
    w.KVGui.lblTreeviewMode->setText(w.PreviewOffMsg);
}

void markPagesAsEmpty(KavettaM &w) {
    const Ui_Kavetta &gui = w.KVGui;
    for (const Page &page : pages(w)) turnTo(w, page.widget, 0);
    for (QLabel *date : {gui.lblDocEditCrDateData, gui.lblDocEditModDateData}) date->clear();
    for (QAction *recent : gui.menuRecent->actions()) recent->setWhatsThis("0");
}

void connectDrops(KavettaM &w) {
    const Ui_Kavetta &gui = w.KVGui;
#define ROUTE_DROPS(widget)                                                                          \
    new DropTarget(w, gui.widget, &KavettaM::widget##_dragEnterEvent, &KavettaM::widget##_dropEvent, \
                   &KavettaM::widget##_dragMoveEvent)
    ROUTE_DROPS(txtSearchFor);
    ROUTE_DROPS(txtDocEditor);
    ROUTE_DROPS(txtEmailEditor);
    ROUTE_DROPS(txtTIMEditor);
    ROUTE_DROPS(lstDroppedFiles);
    ROUTE_DROPS(lstPlaylist);
#undef ROUTE_DROPS
    for (QWidget *target :
         std::initializer_list<QWidget *>{gui.tvKavetta, gui.txtSearchFor, gui.lstDroppedFiles, gui.lstPlaylist})
        target->setAcceptDrops(true);
    gui.tvKavetta->staying = [&w](int target, const QVector<int> &moved) {
        QHash<int, int> staying;
        for (const int DBID : moved) staying[DBID] = DBID;  // also those behind one that fails
        guard(w, [&] {
            for (const int DBID : moved)
                if (!(staying[DBID] = Mail::attachMoved(w, target, DBID))) staying.remove(DBID);
        });
        return staying;
    };

    // While the page in front takes things out of the tree, those that are let go too early stay where they are.
    const auto arrange = [&w] {
        QWidget *shown = shownPage(w);
        const QVector<QWidget *> lists = shown && openObject(shown) > 0 ? pageOf(w, shown).lists : QVector<QWidget *>();
        const bool takes = std::any_of(lists.begin(), lists.end(), [](QWidget *list) { return list->acceptDrops(); });
        w.KVGui.tvKavetta->setDragDropMode(takes ? QAbstractItemView::DragOnly : QAbstractItemView::DragDrop);
        w.KVGui.tvKavetta->setDefaultDropAction(takes ? Qt::CopyAction : Qt::MoveAction);
    };
    QObject::connect(&w, &KavettaM::pageSettled, &w, arrange);
    for (const QTabWidget *tabs : {gui.tabMainR, gui.stabMultiMedia})
        QObject::connect(tabs, &QTabWidget::currentChanged, &w, arrange);
}

void connectContextMenus(KavettaM &w) {
    const Ui_Kavetta &gui = w.KVGui;
    QObject::connect(gui.menuRecent, &QMenu::aboutToShow, &w, [&w] { Navigate::fillRecentMenu(w); });
    const std::initializer_list<std::pair<QWidget *, void (KavettaM::*)()>> menus = {
        {gui.btnPDFGenerate, &KavettaM::popPDFMenu},
        {gui.btnMenu, &KavettaM::popFileMenu},
        {gui.btnSpellCheck, &KavettaM::popSpellCheckMenu},
        {gui.btnRecent, &KavettaM::popRecentMenu},
        {gui.tvKavetta, &KavettaM::popTreeViewMenu},
        {gui.tvPackager, &KavettaM::popPackagerMenu},
        {gui.txtContactsEditor, &KavettaM::popEditMenu},
        {gui.txtDocEditor, &KavettaM::popEditMenu},
        {gui.txtDocViewer, &KavettaM::popDocViewMenu},
        {gui.txtEmailEditor, &KavettaM::popEditMenu},
        {gui.txtScratchPad, &KavettaM::popScratchPadMenu},
        {gui.txtTIMEditor, &KavettaM::popEditMenu},
        {gui.txtTrackNotes, &KavettaM::popEditMenu},
        {gui.txtMovieNotes, &KavettaM::popEditMenu},
        {gui.txtOnlineRadioNotes, &KavettaM::popEditMenu},
        {gui.txtCreateInvoiceIntroText, &KavettaM::popEditMenu},
        {gui.lblContactsImage, &KavettaM::popEditMenu},
        {gui.lblImageView, &KavettaM::popImageMenu},
        {gui.tabWeb1, &KavettaM::popWebKitMenu},
        {gui.tabWeb2, &KavettaM::popWebKitMenu},
        {gui.tabWeb3, &KavettaM::popWebKitMenu},
        {gui.tabWeb4, &KavettaM::popWebKitMenu},
        {gui.wkit1, &KavettaM::popWebKitMenu},
        {gui.wkit2, &KavettaM::popWebKitMenu},
        {gui.wkit3, &KavettaM::popWebKitMenu},
        {gui.wkit4, &KavettaM::popWebKitMenu},
        {gui.txtDF, &KavettaM::popDFMenu},
        {gui.stabMultiMedia, &KavettaM::popMediaPlayerMenu},
    };
    for (const auto &[widget, pop] : menus) {
        widget->setContextMenuPolicy(Qt::CustomContextMenu);
        QObject::connect(widget, &QWidget::customContextMenuRequested, &w,
                         [&w, pop = pop] { guard(w, [&] { (w.*pop)(); }); });
    }
    connectMenus(w);
    listPages(w);
    gui.tvKavetta->setSelectionMode(QAbstractItemView::ExtendedSelection);
}

void connectTimers(KavettaM &w) {
    struct Entry {
        QTimer &timer;
        int interval;
        void (KavettaM::*work)();
    };
    for (const Entry &entry : std::initializer_list<Entry>{{w.SlideShowTimer, 10000, &KavettaM::SlideShow},
                                                           {w.PlayListTimer, 2000, &KavettaM::PlayList},
                                                           {w.SendMailStatTimer, 4000, &KavettaM::SendMailStatus},
                                                           {w.RecvMailStatTimer, 4000, &KavettaM::ReceiveMailStatus},
                                                           {w.VLCTimer, 2000, &KavettaM::VLCCheckAndUpdate},
                                                           {w.TreePreviewTimer, 0, &KavettaM::TreePreview},
                                                           {w.WatchDirTimer, 1500, &KavettaM::CheckWatchDir}}) {
        entry.timer.setInterval(entry.interval);
        QObject::connect(&entry.timer, &QTimer::timeout, &w,
                         [&w, work = entry.work] { byItself(w, [&] { (w.*work)(); }); });
    }
}

// The views read the database when a date changes, and there is none yet.
void setDates(KavettaM &w) {
    const Ui_Kavetta &gui = w.KVGui;
    const QDateTime now = QDateTime::currentDateTime();
    const QSignalBlocker quiet[] = {QSignalBlocker(gui.calTIMEdit),     QSignalBlocker(gui.dteTIMStarts),
                                    QSignalBlocker(gui.dteTIMEnds),     QSignalBlocker(gui.dteTIMCurrentDateTime),
                                    QSignalBlocker(gui.dteSearchInbox), QSignalBlocker(gui.dteSearchOutbox)};
    gui.calTIMEdit->setSelectedDate(now.date());
    for (QCalendarWidget *calendar : {gui.calTIMEdit, gui.calTIMView}) {
        const QFontMetrics font = calendar->fontMetrics();
        calendar->setMinimumHeight(qMax(calendar->minimumHeight(), 8 * (font.height() + 6)));  // for six weeks
        int widest = 0;  // Arabic names are long, and begin alike
        for (int day = 1; day <= 7; ++day)
            widest = qMax(widest, font.horizontalAdvance(calendar->locale().dayName(day, QLocale::ShortFormat)));
        if (7 * (widest + 6) <= calendar->maximumWidth()) continue;
        calendar->setLocale(QLocale(calendar->locale().name()));  // the system's own has no letters for days
        calendar->setHorizontalHeaderFormat(QCalendarWidget::SingleLetterDayNames);
    }
    for (QDateTimeEdit *editor : {gui.dteTIMStarts, gui.dteTIMEnds, gui.dteTIMCurrentDateTime}) {
        editor->setTimeSpec(Qt::UTC);  // local time lacks an hour where the clocks change, at midnight in some places
        editor->setLocale(QLocale::c());  // stored dates have English months
        editor->setDisplayFormat("yyyy_MMM_dd_HH:mm");
        editor->setSpecialValueText(GetMsgText(4300));  // and forgets how wide a date of this computer's language is
        editor->setDateTime(now);
        takeWholeDates(w, editor);
    }
    for (QDateTimeEdit *editor : std::initializer_list<QDateTimeEdit *>{gui.dteSearchInbox, gui.dteSearchOutbox}) {
        editor->setTimeSpec(Qt::UTC);
        editor->setLocale(QLocale::c());
        editor->setDisplayFormat("yyyy_MMM_dd");
        editor->setDate(now.date());
        takeWholeDates(w, editor);
    }
}

// The program is left open for days, and the computer sleeps. What still stands on the old day goes along with today.
// Another day was chosen by the user, and an open appointment has its own.
void followToday(KavettaM &w) {
    const auto move = [&w](const QDate &before, const QDate &today) {
        const Ui_Kavetta &gui = w.KVGui;
        for (QCalendarWidget *calendar : {gui.calTIMEdit, gui.calTIMView})
            if (calendar->selectedDate() == before) calendar->setSelectedDate(today);
        QVector<QDateTimeEdit *> dates = {gui.dteSearchInbox, gui.dteSearchOutbox};
        if (openObject(gui.stabTIMCreateEdit) <= 0)
            dates << gui.dteTIMStarts << gui.dteTIMEnds << gui.dteTIMCurrentDateTime;
        for (QDateTimeEdit *date : qAsConst(dates)) {
            const QSignalBlocker quiet(date);  // or the lists would show one day in place of the month
            if (date->date() == before) date->setDate(today);
        }
        if (w.DBOpenWentFine) Mail::refreshLists(w);
    };
    auto *look = new QTimer(&w);
    QObject::connect(look, &QTimer::timeout, &w, [&w, move, today = QDate::currentDate()]() mutable {
        const QDate before = std::exchange(today, QDate::currentDate());
        if (today != before) byItself(w, [&] { move(before, today); });
    });
    look->start(1000);
}

bool hasNetwork() {
    const QList<QHostAddress> addresses = QNetworkInterface::allAddresses();
    return std::any_of(addresses.begin(), addresses.end(),
                       [](const QHostAddress &own) { return !own.isLoopback() && !own.isLinkLocal(); });
}

}  // namespace

KavettaM::KavettaM() {
    KVGui.setupUi(this);
    SetLang(*this);
    setIcons(this);
    for (QLineEdit *password : {KVGui.txtPasswdPrivate, KVGui.txtPasswdPublic}) letShow(password);
    prepareWebViews(*this);
    setTexts(*this);
    for (auto *editor : findChildren<QTextEdit *>()) {
        prepareEditor(editor);
        Edit::tellLinks(editor);
        const auto tellEnd = [this] { tellOfText(*this, GetMsgText(3407)); };
        connect(static_cast<RichText *>(editor->document()), &RichText::endIsHidden, this, tellEnd,
                Qt::QueuedConnection);  // when the page is in front
    }
    wrapLongWords(*KVGui.txtScratchPad->document());
    setWindowIcon(QIcon("./images/ui/Kavetta.png"));
    ScreenHeight = QApplication::desktop()->height();

    winPreview.setWindowFlag(Qt::ToolTip);
    qtLabel = new QLabel;
    qtLabel->setAlignment(Qt::AlignCenter);
    winPreview.setCentralWidget(qtLabel);
    rubberband = new QRubberBand(QRubberBand::Rectangle, this);
    rubberband->resize(0, 0);  // frames nothing yet

    UseInvoicer = QApplication::arguments().contains("--UseInvoicer");
    if (!UseInvoicer) {
        KVGui.tabMainR->setTabVisible(tabInvoicer, false);
        KVGui.tabMainR->setTabEnabled(tabInvoicer, false);
        KVGui.xbtnNewInvoice->setEnabled(false);  // a hidden one would do too, but its frame is one pixel high
        KVGui.btnShowTabInvoices->hide();
        KVGui.menuNew->removeAction(KVGui.actionNewInvoice);
    }

    setTabOrder(KVGui.txtDocEditTitle, KVGui.txtDocEditor);
    // Whoever leaves a field for people has named them.
    for (QLineEdit *people :
         {KVGui.txtEmailSendTo, KVGui.txtEmailSendCc, KVGui.txtTIMInvite, KVGui.txtCreateInvoiceFor})
        connect(people, &QLineEdit::editingFinished, people, [people] {
            if (!people->hasFocus()) Mail::takeTyped(people);
        });
    connect(KVGui.calTIMView, &QCalendarWidget::selectionChanged, this, [this] {
        if (DBOpenWentFine) TIM::RefreshViewerView(*this);
    });
    connect(KVGui.txtDocEditTitle, &QLineEdit::returnPressed, KVGui.txtDocEditor, qOverload<>(&QWidget::setFocus));
    for (QWidget *pane : std::initializer_list<QWidget *>{KVGui.tabMainL, KVGui.tabMainR})
        pane->setEnabled(false);  // until a database is open
    hasMenuBar = !hasNetwork();
    KVGui.mnuKavetta->setVisible(hasMenuBar);
    for (QWidget *later : std::initializer_list<QWidget *>{KVGui.btnTest, KVGui.pbarKavetta, KVGui.lblRecording})
        later->hide();
    KVGui.txtDocViewer->setOpenExternalLinks(false);

    markPagesAsEmpty(*this);
    for (const Page &page : pages(*this))  // or the next space, meant for the text, would take the tick away
        for (auto *box : page.widget->findChildren<QCheckBox *>()) box->setFocusPolicy(Qt::TabFocus);
    setDates(*this);
    followToday(*this);
    connect(KVGui.lblTIMZone, &QLabel::linkActivated, this,
            [this] { guard(*this, [this] { takeZoneOfComputer(*this); }); });
    connectDrops(*this);
    connectContextMenus(*this);
    takeOverPasting(*this);
    connectKeysAndClicks(*this);
    connectTimers(*this);
    Saves = new Saver(*this);
    DFMngr::saveWhileWriting(*this);
    KVTree::saveWhileWorking(*this);
    storeUnsavedText(*this);
    connectFormatTools(*this);
    watchForPages(*this);
    Doc::connectPage(*this);
    Mail::connectPages(*this);
    TIM::connectPage(*this);
    Invoice::connectPage(*this);
    Image::connectPage(*this);
    Playlist::connectPage(*this);
    new QShortcut(QKeySequence("Ctrl+Alt+F"), this, SLOT(ToggleFullScreen()));
    new QShortcut(QKeySequence("Ctrl+Alt+S"), this, SLOT(CopyImageFromSelection()));
    // Keys, and clicks beside the handle, move it too.
    connect(KVGui.TrackTimeSlider, &QSlider::actionTriggered, this, &KavettaM::on_TrackTimeSlider_sliderMoved);
    connect(KVGui.MovieTimeSlider, &QSlider::actionTriggered, this, &KavettaM::on_MovieTimeSlider_sliderMoved);
    setMouseTracking(true);
}

// The widgets go one by one and tell of it, when nobody is there any more who could show the format at the caret.
KavettaM::~KavettaM() {
    qApp->disconnect(this);
    for (QObject *object : findChildren<QObject *>()) object->disconnect(this);
}
