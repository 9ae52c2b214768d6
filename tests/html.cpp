#include "core/html.h"

#include <QtTest>

#include "core/richtext.h"

// What strangers write, and what is understood of it
class Html : public QObject {
    Q_OBJECT

private slots:
    void isWrittenAnew_data() {
        QTest::addColumn<QString>("source");
        QTest::addColumn<QString>("written");
        QTest::newRow("words") << "1 < 2 & 3&lt;4 &eacute;&#233;&#xE9 &#150; \"x\" &unknownname; &#0;&#xD800;\x01."
                               << "1 &lt; 2 &amp; 3&lt;4 &eacute;\u00e9\u00e9 \u2013 &quot;x&quot; &amp;unknownname; .";
        QTest::newRow("hidden letters") << "<a href='java&#115;cript&colon;x'><img src=&#99;id:7>&#60;b&#62;"
                                        << "<a href=\"javascript&amp;colon;x\"><img src=\"cid:7\" />&lt;b&gt;";
        QTest::newRow("tags that aren't known") << "<o:p>a</o:p><object data=x>b</object><title><b></title>"
                                                   "<script>'<p>'</script><!-- <p> --><link href=x>c"
                                                << "abc";
        QTest::newRow("quotes in names") << "<p '><p title=\"'><img src=http://x.org/a.png>\">a"
                                         << "<p><p title=\"'&gt;&lt;img src=http://x.org/a.png&gt;\">a";
        QTest::newRow("twice the same") << "<p align=left ALIGN=right style='color:red' onclick=x style='float:left'>"
                                        << "<p align=\"left\" style=\" color:#ff0000; float:left;\">";
        QTest::newRow("pictures by other names")
            << "<img source=x><img SRC=' CID:7\n'><img src=''><img src='c\x01id:8'>"
            << "<img src=\"cid:7\" /><img src=\"c id:8\" />";
        QTest::newRow("closed at once") << "<b/><br/><hr width=50%><p/>"
                                        << "<b></b><br /><hr width=\"50%\" /><p></p>";
        QTest::newRow("numbers") << "<table width=1e30 height=99999 border=-9999999 cellspacing=-1 cellpadding=2px>"
                                    "<td colspan=9999 bgcolor=ffeecc><font size=+1 face=\"A',B\">"
                                 << "<table height=\"9999\" border=\"0\" cellspacing=\"-1\" cellpadding=\"2px\">"
                                    "<td colspan=\"50\" bgcolor=\"#ffeecc\"><font size=\"+1\" face=\"A,B\">";
        const auto style = [](const char *name, const char *source, const char *written) {
            QTest::newRow(name) << QString("<td style=\"%1\">").arg(source)
                                << (*written ? QString("<td style=\" %1\">").arg(written) : QString("<td>"));
        };
        style("lines of an unknown kind", "border-top-style:initial; border-style:solid wavy; border:x", "");
        style("lines as offices write them", "border:solid #2F5496 .5pt; border-width:0pt 1pt 3pt",
              "border:1px solid #2f5496; border-width:0px 1px 4px;");
        style("lengths", "margin:0 auto; padding:1px x; line-height:-2; text-indent:1e9px; font-size:99999pt",
              "margin:0 auto; font-size:9999pt;");
        style("colors", "color:windowtext; background:#222 url(http://x.org/a) center; border-color:rgb(0, 20%, 1)",
              "background-color:#222222; border-color:#003301;");
        style("hidden styles", "/*;*/color/**/:red;u\\72l:x; behavior:url(x); color:expression(x)", "color:#ff0000;");
        style("fonts", "font:italic 12px/1.5 A;font-family:'B;}<c',&quot;D&quot;,e f",
              "font-style:italic; font-weight:normal; font-size:12px; font-family:'A'; font-family:'Bc','D','e f';");
        QTest::newRow("style sheets")
            << "<style>@import 'x'; /* } */ .a>b, p:hover, c{color:red !important} @media print{p{color:red}} "
               "@media screen{p{color:blue}} @font-face{x:y} d\\<{color:red} e{behavior:x}</style>f<style>g{color:red"
            << "<style>\n.a>b, c { color:#ff0000 !important; }\np { color:#0000ff; }\n</style>f"
               "<style>\ng { color:#ff0000; }\n</style>";
    }
    void isWrittenAnew() {
        QFETCH(QString, source);
        QFETCH(QString, written);
        QCOMPARE(writtenAnew(source), written);
        QCOMPARE(writtenAnew(written), written);
        RichText page(source);
        RichText(page.toHtml()).toHtml();
    }

    void textInPlaceOfItselfStaysTheSame() {
        for (const char *source : {"<hr><p>Hello</p>", "<p>Hi</p><hr><p>x</p>", "<ul><li>one</li></ul><p>x</p>"}) {
            RichText page(source);
            const QString before = page.toRawText();
            QTextCursor all(&page);
            all.select(QTextCursor::Document);
            RichText::insertHtml(all, page.toHtml());
            QCOMPARE(page.toRawText(), before);
        }
    }

    void keepsWhatCameAlong() {
        const QString source =
            "<body background=cid:1><img src=cid:2><img src='data:image/png;base64,AAAA'><img src=data:text/html,x>"
            "<img src=http://x.org/a><p style='background:url(cid:3)'><a href='CID:4'><span style='color:red; "
            "font-size:9pt'>b</span></a><a href=' JavaScript:x'>c</a><a href=file:///d>e</a><a href=HTTP://f>g</a>";
        QStringList found;
        for (const Reference &reference : referencesIn(source))
            found << reference.text.left(10) + (reference.isLink ? " " : "") + QString::number(reference.id());
        QCOMPARE(found.join('|'),
                 "cid:11|cid:22|data:image0|data:text/0|http://x.o0|cid:4 4|JavaScript 0|file:///d 0|"
                 "HTTP://f 0");
        QCOMPARE(writtenAnew(source, Pictures::Enclosed),
                 "<body><img src=\"cid:2\" /><img src=\"data:image/png;base64,AAAA\" /><p><a href=\"cid:4\">"
                 "<span style=\" color:#ff0000; font-size:9pt;\">b</span></a>ce<a href=\"HTTP://f\">g</a>");
        QVERIFY(!writtenAnew(source, Pictures::None).contains("<img"));
        const auto change = [](const Reference &reference) {
            return reference.id() == 2 ? QString("cid:5") : QString();
        };
        QCOMPARE(writtenAnew(source, Pictures::Any, change),
                 "<body><img src=\"cid:5\" /><p><span style=\" font-size:9pt;\">b</span>ceg");
    }
};

QTEST_MAIN(Html)
#include "html.moc"
