#include "core/formats.h"

#include <QRegularExpression>

#include <QStringList>

namespace {

// Media type, extension, entry type, whether documents can refer to it. The first match counts, so the order matters.
const char *const rows[] = {
    "application/ics,ics,600,0",
    "application/msword,doc,200,0",
    "application/pdf,pdf,210,0",
    "application/postscript,eps,211,0",
    "application/postscript,ps,212,0",
    "application/vnd.ms-cab-compressed,cab,213,0",
    "application/vnd.ms-excel,xls,214,0",
    "application/vnd.ms-htmlhelp,chm,215,0",
    "application/vnd.ms-powerpoint,ppt,216,0",
    "application/vnd.ms-project,mpp,217,0",
    "application/pls+xml,pls,450,1",
    "application/vnd.ms-works,wcm,218,0",
    "application/vnd.ms-works,wdb,218,0",
    "application/vnd.ms-works,wks,218,0",
    "application/vnd.ms-works,wps,218,0",
    "application/vnd.oasis.opendocument.chart,odc,220,0",
    "application/vnd.oasis.opendocument.formula,odf,221,0",
    "application/vnd.oasis.opendocument.graphics,odg,222,0",
    "application/vnd.oasis.opendocument.image,odi,223,0",
    "application/vnd.oasis.opendocument.presentation,odp,224,0",
    "application/vnd.oasis.opendocument.spreadsheet,ods,225,0",
    "application/vnd.oasis.opendocument.text,odt,226,0",
    "application/vnd.openxmlformats-officedocument.presentationml.presentation,pptx,230,0",
    "application/vnd.openxmlformats-officedocument.presentationml.slide,sldx,231,0",
    "application/vnd.openxmlformats-officedocument.presentationml.slideshow,ppsx,232,0",
    "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet,xlsx,233,0",
    "application/vnd.openxmlformats-officedocument.wordprocessingml.document,docx,234,0",
    "application/x-gzip,gz,300,0",
    "application/x-gzip,tgz,301,0",
    "application/x-perl,pl,302,0",
    "application/x-rar-compressed,rar,303,0",
    "application/x-tar,tar,304,0",
    "application/xspf+xml,xspf,450,1",
    "application/zip,zip,305,0",
    "audio/aac,aac,400,1",
    "audio/m4a,m4a,402,1",
    "audio/mp4,m4a,402,1",
    "audio/mp3,mp3,403,1",
    "audio/mpeg,mp3,403,1",
    "audio/ogg,oga,404,1",
    "audio/ogg,ogg,404,1",
    "audio/ogg,spx,404,0",
    "audio/vorbis,oga,404,1",
    "audio/vorbis,ogg,404,1",
    "audio/vorbis,spx,404,1",
    "audio/webm,oga,404,1",
    "audio/x-vorbis+ogg,ogg,404,1",
    "audio/x-aiff,aif,405,0",
    "audio/x-aiff,aifc,405,0",
    "audio/x-aiff,aiff,405,0",
    "audio/x-flac,flac,406,1",
    "audio/x-mpegurl,m3u,450,0",
    "audio/x-ms-wma,wma,409,0",
    "audio/x-pn-realaudio,ram,450,0",
    "audio/x-pn-realaudio,rm,450,0",
    "audio/x-realaudio,ra,410,0",
    "audio/x-wav,wav,411,0",
    "audio/x-scpls,pls,450,1",
    "audio/x-pls,pls,450,1",
    "audio/x-m3u,m3u,450,1",
    "audio/x-asx,asx,450,1",
    "audio/x-vlc,vlc,450,1",
    "audio/x-wax,wax,450,1",
    "audio/x-ms-wax,wax,450,1",
    "audio/stream,pls,450,1",
    "audio/stream,m3u,450,1",
    "audio/stream,asx,450,1",
    "audio/stream,vlc,450,1",
    "audio/stream,wax,450,1",
    "audio/stream,xspf,450,1",
    "kavetta/db,db,0,0",
    "kavetta/dict,_kvdic,8,0",
    "kavetta/package,_kvpackage,13,0",
    "image/bmp,bmp,500,1",
    "image/gif,gif,501,1",
    "image/jpeg,jpg,502,1",
    "image/png,png,503,1",
    "image/tiff,tif,505,1",
    "image/tiff,tiff,505,1",
    "image/wmf,wmf,506,1",
    "image/x-win-metafile,wmf,507,1",
    "image/x-wmf,wmf,508,0",
    "text/bookmark,bmark,17,0",
    "text/calendar,ics,600,0",
    "text/calendar,ifb,600,0",
    "text/html,htm,602,0",
    "text/html,html,603,0",
    "text/plain,bat,604,0",
    "text/plain,c,604,0",
    "text/plain,cfg,604,0",
    "text/plain,cmd,604,0",
    "text/plain,dat,604,0",
    "text/plain,log,604,0",
    "text/plain,lst,604,0",
    "text/plain,text,604,0",
    "text/plain,txt,604,0",
    "text/plain,out,604,0",
    "text/plain,php,604,0",
    "text/plain,py,604,0",
    "text/rtf,rtf,605,0",
    "text/sgml,sgm,606,0",
    "text/sgml,sgml,607,0",
    "text/x-vcard,vcf,608,0",
    "text/xml,xml,609,0",
    "text/url,url,610,0",
    "video/3gpp,3gp,700,0",
    "video/3gpp2,3g2,701,0",
    "video/mp4,mp4,702,0",
    "video/mpeg,vob,702,0",
    "video/m3u8,m3u8,702,0",
    "video/ogm,ogm,703,0",
    "video/ogv,ogv,703,0",
    "video/quicktime,mov,704,0",
    "video/quicktime,qt,705,0",
    "video/vnd.mpegurl,m4u,706,0",
    "video/vnd.mpegurl,mxu,708,0",
    "video/webm,webm,709,0",
    "video/x-flv,flv,710,0",
    "video/x-flv,f4v,710,0",
    "video/x-flv,swf,710,0",
    "video/x-ms-asf,asx,711,0",
    "video/x-ms-wm,wm,712,0",
    "video/x-ms-wmv,wmv,713,0",
    "video/x-ms-wmx,wmx,714,0",
    "video/x-msvideo,avi,715,0",
    "video/x-sgi-movie,movie,716,0",
    "kavetta/dict,dic,8,0",
    "kavetta/dict,aff,8,0",
};

Format parse(const QString &row) {
    const QStringList fields = row.split(',');
    const QString &extension = fields[1];
    const bool own = extension.contains("_kv");
    return {
        row, fields[0], extension, "." + (own ? extension : extension.left(3)), fields[2].toInt(), fields[3] == "1"};
}

}  // namespace

const QVector<Format> &formatTable() {
    static const QVector<Format> table = [] {
        QVector<Format> formats;
        for (const char *row : rows) formats << parse(row);
        return formats;
    }();
    return table;
}

Format GetFormatType(const QString &TargetType) {
    QString key = TargetType.toLower().trimmed();
    // This comes before the test for a media type, since paths hold slashes too.
    if (key.contains('.')) key = key.mid(key.lastIndexOf('.') + 1).left(3);
    if (key == "jpe" || key == "jpeg") key = "jpg";
    const bool isMimeType = key.contains('/');
    if (isMimeType) key = key.section(',', 0, 0);
    for (const Format &format : formatTable())
        if ((isMimeType ? format.MimeType : format.extension) == key) return format;
    return parse("unknown/binary,bin,900,0");
}

QString fileEnding(const QString &binFormatType, const QString &binOrgFileName, const QString &binDisplayName) {
    static const QRegularExpression unsafe("[^A-Za-z0-9_]"), ending("\\.([A-Za-z0-9_]{1,10})$");
    const QString extension = binFormatType.section(',', 1, 1).remove(unsafe);
    if (!extension.isEmpty() && extension != "bin") return '.' + extension;
    for (const QString &name : {binOrgFileName, binDisplayName})
        if (const auto own = ending.match(name); own.hasMatch()) return own.captured();
    return ".bin";
}

QString GetFileExtension(const QString &FileName) {
    const QString name = FileName.toLower();
    const int dot = name.lastIndexOf('.');
    return dot < 0 ? ".bin" : name.mid(dot + 1);
}
