#include "qv/const/constemb.h"
#include "base/os/system/sysinfo.h"
#include "base/rtl/product.h"

struct ConstTextRow {
    u32 textId;
    OsTranslations translations;
};

// Folders are named after the product, so its name is the same in all languages. The names of the web sites are also
// file names, so they must not contain "/".
static constexpr ConstTextRow EMBEDDED_TEXTS[] = {
    {CONST_TEXT_STILL_RUNNING,
     {
         PRODUCT_NAME " is still running but does not respond. Please end it, or restart your computer.",
         PRODUCT_NAME
         "가 아직 실행 중이지만 응답하지 않습니다. 게임을 강제로 종료하거나 컴퓨터를 다시 시작하세요.",
         PRODUCT_NAME " est toujours en cours d’exécution mais ne répond pas. Veuillez fermer le jeu ou "
                      "redémarrer votre ordinateur.",
         PRODUCT_NAME
         " läuft noch, reagiert aber nicht. Bitte beenden Sie das Spiel, oder starten Sie den Computer neu.",
         PRODUCT_NAME " è ancora in esecuzione ma non risponde. Chiudi il gioco o riavvia il computer.",
         PRODUCT_NAME " sigue en ejecución, pero no responde. Cierra el juego o reinicia el ordenador.",
         PRODUCT_NAME " 仍在執行中，但沒有回應。請結束遊戲或重新啟動電腦。",
         PRODUCT_NAME " 仍在运行，但没有响应。请结束游戏或重新启动电脑。",
         PRODUCT_NAME
         " はまだ実行中ですが、応答していません。ゲームを終了するか、コンピューターを再起動してください。",
         PRODUCT_NAME " nadal działa, ale nie odpowiada. Zakończ grę lub uruchom ponownie komputer.",
         "Игра " PRODUCT_NAME " всё ещё запущена, но не отвечает. Завершите её или перезагрузите компьютер.",
     }},
    {27, {PRODUCT_NAME}},
    {28,
     {
         "&Location",
         "위치(&L)",
         "&Emplacement",
         "&Zielordner",
         "&Percorso",
         "&Ubicación",
         "位置(&L)",
         "位置(&L)",
         "場所(&L)",
         "&Lokalizacja",
         "&Расположение",
     }},
    {29,
     {
         "&Folders",
         "폴더(&F)",
         "&Dossiers",
         "&Ordner",
         "&Cartelle",
         "&Carpetas",
         "資料夾(&F)",
         "文件夹(&F)",
         "フォルダー(&F)",
         "&Foldery",
         "&Папки",
     }},
    {30,
     {
         "Select installation folder",
         "설치 폴더 선택",
         "Sélection du dossier d’installation",
         "Installationsordner auswählen",
         "Seleziona la cartella di installazione",
         "Seleccionar carpeta de instalación",
         "選擇安裝資料夾",
         "选择安装文件夹",
         "インストール先フォルダーの選択",
         "Wybierz folder instalacji",
         "Выбор папки для установки",
     }},
    {31,
     {
         "Invalid folder name",
         "잘못된 폴더 이름",
         "Nom de dossier non valide",
         "Ungültiger Ordnername",
         "Nome della cartella non valido",
         "Nombre de carpeta no válido",
         "資料夾名稱無效",
         "文件夹名称无效",
         "無効なフォルダー名",
         "Nieprawidłowa nazwa folderu",
         "Недопустимое имя папки",
     }},
    {32,
     {
         "Error: unable to create folder.",
         "오류: 폴더를 만들 수 없습니다.",
         "Erreur : impossible de créer le dossier.",
         "Fehler: Der Ordner konnte nicht erstellt werden.",
         "Errore: impossibile creare la cartella.",
         "Error: no se pudo crear la carpeta.",
         "錯誤：無法建立資料夾。",
         "错误：无法创建文件夹。",
         "エラー: フォルダーを作成できません。",
         "Błąd: nie można utworzyć folderu.",
         "Ошибка: не удалось создать папку.",
     }},
    {33,
     {
         "OK",
         "확인",
         "OK",
         "OK",
         "OK",
         "Aceptar",
         "確定",
         "确定",
     }},
    {34,
     {
         "Cancel",
         "취소",
         "Annuler",
         "Abbrechen",
         "Annulla",
         "Cancelar",
         "取消",
         "取消",
         "キャンセル",
         "Anuluj",
         "Отмена",
     }},
    {35, {"C:\\Program Files"}},
    {36,
     {
         PRODUCT_NAME " Web Site",
         PRODUCT_NAME " 웹사이트",
         "Site web de " PRODUCT_NAME,
         PRODUCT_NAME "-Website",
         "Sito web di " PRODUCT_NAME,
         "Sitio web de " PRODUCT_NAME,
         PRODUCT_NAME " 官方網站",
         PRODUCT_NAME " 官方网站",
         PRODUCT_NAME " 公式サイト",
         "Strona internetowa " PRODUCT_NAME,
         "Сайт " PRODUCT_NAME,
     }},
    {37,
     {
         PRODUCT_NAME " Support Web Site",
         PRODUCT_NAME " 고객 지원 웹사이트",
         "Site d’assistance de " PRODUCT_NAME,
         PRODUCT_NAME "-Support-Website",
         "Sito di assistenza di " PRODUCT_NAME,
         "Sitio de asistencia de " PRODUCT_NAME,
         PRODUCT_NAME " 客服網站",
         PRODUCT_NAME " 客服网站",
         PRODUCT_NAME " サポートサイト",
         "Pomoc techniczna " PRODUCT_NAME,
         "Сайт поддержки " PRODUCT_NAME,
     }},
    {38, {PRODUCT_HOME_URL "/"}},
    {39, {PRODUCT_HOME_URL "/support/support.html"}},
    {40,
     {
         "The location you've chosen to install " PRODUCT_NAME
         " is on a disk that doesn't have enough free space.\n    Required:  %u MB\n    Available: %u "
         "MB\n\nPlease choose an alternate location or free additional disk space to proceed with "
         "installation.",
         PRODUCT_NAME "를 설치하려는 디스크에 여유 공간이 부족합니다.\n    필요: %u MB\n    남음: %u "
                      "MB\n\n설치를 계속하려면 다른 위치를 선택하거나 디스크 공간을 확보하세요.",
         "L’emplacement choisi pour installer " PRODUCT_NAME
         " se trouve sur un disque qui n’a pas assez d’espace libre.\n    Requis : %u Mo\n    Disponible : "
         "%u Mo\n\nPour poursuivre l’installation, veuillez choisir un autre emplacement ou libérer de "
         "l’espace disque.",
         "Auf dem Datenträger, auf dem " PRODUCT_NAME
         " installiert werden soll, ist nicht genügend Speicherplatz frei.\n    Benötigt:  %u MB\n    "
         "Verfügbar: %u MB\n\nBitte wählen Sie einen anderen Ordner, oder geben Sie Speicherplatz frei, um "
         "die Installation fortzusetzen.",
         "Il disco scelto per installare " PRODUCT_NAME
         " non ha abbastanza spazio libero.\n    Richiesti: %u MB\n    Disponibili: %u MB\n\nPer continuare "
         "l’installazione, scegli un altro percorso o libera spazio su disco.",
         "La ubicación elegida para instalar " PRODUCT_NAME
         " está en un disco sin suficiente espacio libre.\n    Necesario: %u MB\n    Disponible: %u "
         "MB\n\nPara continuar con la instalación, elige otra ubicación o libera espacio en el disco.",
         "您選擇安裝 " PRODUCT_NAME " 的磁碟可用空間不足。\n    所需空間：%u MB\n    可用空間：%u "
         "MB\n\n若要繼續安裝，請選擇其他位置或釋放磁碟空間。",
         "您选择安装 " PRODUCT_NAME " 的磁盘可用空间不足。\n    所需空间：%u MB\n    可用空间：%u "
         "MB\n\n若要继续安装，请选择其他位置或释放磁盘空间。",
         PRODUCT_NAME
         " のインストール先に選択したディスクの空き容量が不足しています。\n    必要な容量: %u MB\n    "
         "空き容量: %u "
         "MB\n\nインストールを続けるには、別の場所を選択するか、ディスクの空き容量を増やしてください。",
         "Na dysku wybranym do instalacji " PRODUCT_NAME
         " jest za mało wolnego miejsca.\n    Wymagane: %u MB\n    Dostępne: %u MB\n\nAby kontynuować "
         "instalację, wybierz inną lokalizację lub zwolnij miejsce na dysku.",
         "На диске, выбранном для установки " PRODUCT_NAME
         ", недостаточно свободного места.\n    Требуется: %u МБ\n    Доступно: %u МБ\n\nЧтобы продолжить "
         "установку, выберите другую папку или освободите место на диске.",
     }},
    {41,
     {
         "Uninstall Successful",
         "게임이 제거되었습니다",
         "Désinstallation terminée",
         "Deinstallation erfolgreich",
         "Disinstallazione completata",
         "Desinstalación completada",
         "解除安裝完成",
         "卸载完成",
         "アンインストールが完了しました",
         "Odinstalowano pomyślnie",
         "Игра удалена",
     }},
    {CONST_TEXT_PRODUCT, {PRODUCT_NAME}},
    {CONST_TEXT_YES,
     {
         "Yes",
         "예",
         "Oui",
         "Ja",
         "Sì",
         "Sí",
         "是",
         "是",
         "はい",
         "Tak",
         "Да",
     }},
    {CONST_TEXT_NO,
     {
         "No",
         "아니요",
         "Non",
         "Nein",
         "No",
         "No",
         "否",
         "否",
         "いいえ",
         "Nie",
         "Нет",
     }},
    {CONST_TEXT_OK,
     {
         "OK",
         "확인",
         "OK",
         "OK",
         "OK",
         "Aceptar",
         "確定",
         "确定",
     }},
    {CONST_TEXT_CONTINUE,
     {
         "Do you want to continue?",
         "계속하시겠습니까?",
         "Voulez-vous continuer ?",
         "Möchten Sie fortfahren?",
         "Vuoi continuare?",
         "¿Quieres continuar?",
         "是否要繼續？",
         "是否继续？",
         "続行しますか？",
         "Czy chcesz kontynuować?",
         "Продолжить?",
     }},
    {CONST_TEXT_VIDEO_CARD,
     {
         PRODUCT_NAME
         " has detected that your System’s Video Card is an unsupported hardware device. Please be certain "
         "that your Video Card meets the minimum system requirements to play " PRODUCT_NAME " as intended.",
         PRODUCT_NAME "가 지원하지 않는 그래픽 카드가 감지되었습니다. 게임을 제대로 즐기려면 그래픽 카드가 "
                      "최소 시스템 사양을 충족하는지 확인하세요.",
         PRODUCT_NAME " a détecté que votre carte graphique n’est pas prise en charge. Pour jouer dans de "
                      "bonnes conditions, assurez-vous qu’elle répond à la configuration minimale requise.",
         PRODUCT_NAME " hat festgestellt, dass Ihre Grafikkarte nicht unterstützt wird. Bitte stellen Sie "
                      "sicher, dass sie die Mindestanforderungen des Spiels erfüllt.",
         PRODUCT_NAME " ha rilevato che la tua scheda video non è supportata. Per giocare al meglio, "
                      "assicurati che soddisfi i requisiti minimi di sistema.",
         PRODUCT_NAME " ha detectado que tu tarjeta gráfica no es compatible. Para jugar correctamente, "
                      "asegúrate de que cumple los requisitos mínimos del sistema.",
         PRODUCT_NAME " 偵測到您的顯示卡不受支援。請確認您的顯示卡符合遊戲的最低系統需求，以便正常進行遊戲。",
         PRODUCT_NAME " 检测到您的显卡不受支持。请确认您的显卡符合游戏的最低系统要求，以便正常进行游戏。",
         "お使いのグラフィックカードは " PRODUCT_NAME
         " のサポート対象外です。ゲームを正しくプレイするには、グラフィックカードが最低動作環境を満たしている"
         "ことを確認してください。",
         PRODUCT_NAME " wykrył nieobsługiwaną kartę graficzną. Aby gra działała prawidłowo, upewnij się, że "
                      "karta spełnia minimalne wymagania sprzętowe.",
         "Ваша видеокарта не поддерживается игрой " PRODUCT_NAME
         ". Для нормальной игры убедитесь, что видеокарта соответствует минимальным системным требованиям.",
     }},
    {CONST_TEXT_DRIVER_ERROR,
     {
         PRODUCT_NAME " has encountered an unrecoverable graphics driver error and must "
                      "terminate.\n\nClicking on the URL below will open a web page with more information.",
         "그래픽 드라이버에 복구할 수 없는 오류가 발생하여 " PRODUCT_NAME
         "를 종료해야 합니다.\n\n아래 주소를 클릭하면 자세한 정보가 있는 웹페이지가 열립니다.",
         PRODUCT_NAME
         " a rencontré une erreur irrécupérable du pilote graphique et doit se fermer.\n\nCliquez sur "
         "l’adresse ci-dessous pour ouvrir une page web contenant plus d’informations.",
         "Im Grafiktreiber ist ein schwerwiegender Fehler aufgetreten. " PRODUCT_NAME
         " muss beendet werden.\n\nEin Klick auf die Adresse unten öffnet eine Webseite mit weiteren "
         "Informationen.",
         "Si è verificato un errore irreversibile del driver grafico e " PRODUCT_NAME
         " deve chiudersi.\n\nFai clic sull’indirizzo qui sotto per aprire una pagina web con ulteriori "
         "informazioni.",
         "Se ha producido un error irrecuperable del controlador gráfico y " PRODUCT_NAME
         " debe cerrarse.\n\nHaz clic en la dirección de abajo para abrir una página web con más "
         "información.",
         "顯示卡驅動程式發生無法復原的錯誤，" PRODUCT_NAME
         " 必須結束。\n\n點選下方網址可開啟網頁查看詳細資訊。",
         "显卡驱动程序发生无法恢复的错误，" PRODUCT_NAME
         " 必须退出。\n\n点击下方网址可打开网页查看详细信息。",
         "グラフィックドライバーで回復できないエラーが発生したため、" PRODUCT_NAME
         " を終了します。\n\n下の URL をクリックすると、詳しい情報のページが開きます。",
         "Wystąpił nieodwracalny błąd sterownika karty graficznej i " PRODUCT_NAME
         " musi zostać zamknięty.\n\nKliknij poniższy adres, aby otworzyć stronę z dodatkowymi informacjami.",
         "Произошла неустранимая ошибка графического драйвера, и игра " PRODUCT_NAME
         " будет закрыта.\n\nНажмите на ссылку ниже, чтобы открыть страницу с дополнительной информацией.",
     }},
    {CONST_TEXT_NO_DISPLAY,
     {
         "Unable to initialize 3D output. Please verify that you have installed DirectX 8 and an updated "
         "video driver.\n\nClick the URL below to open a web page with more information.",
         "3D 출력을 초기화할 수 없습니다. DirectX 8과 최신 그래픽 드라이버가 설치되어 있는지 "
         "확인하세요.\n\n아래 주소를 클릭하면 자세한 정보가 있는 웹페이지가 열립니다.",
         "Impossible d’initialiser l’affichage 3D. Vérifiez que DirectX 8 et un pilote graphique à jour sont "
         "installés.\n\nCliquez sur l’adresse ci-dessous pour ouvrir une page web contenant plus "
         "d’informations.",
         "Die 3D-Ausgabe konnte nicht initialisiert werden. Bitte prüfen Sie, ob DirectX 8 und ein aktueller "
         "Grafiktreiber installiert sind.\n\nEin Klick auf die Adresse unten öffnet eine Webseite mit "
         "weiteren Informationen.",
         "Impossibile inizializzare l’output 3D. Verifica di aver installato DirectX 8 e un driver video "
         "aggiornato.\n\nFai clic sull’indirizzo qui sotto per aprire una pagina web con ulteriori "
         "informazioni.",
         "No se pudo iniciar la salida 3D. Comprueba que tienes instalados DirectX 8 y un controlador "
         "gráfico actualizado.\n\nHaz clic en la dirección de abajo para abrir una página web con más "
         "información.",
         "無法初始化 3D 輸出。請確認您已安裝 DirectX 8 "
         "和最新的顯示卡驅動程式。\n\n點選下方網址可開啟網頁查看詳細資訊。",
         "无法初始化 3D 输出。请确认您已安装 DirectX 8 "
         "和最新的显卡驱动程序。\n\n点击下方网址可打开网页查看详细信息。",
         "3D 出力を初期化できません。DirectX 8 "
         "と最新のグラフィックドライバーがインストールされていることを確認してください。\n\n下の URL "
         "をクリックすると、詳しい情報のページが開きます。",
         "Nie można zainicjować grafiki 3D. Sprawdź, czy masz zainstalowany DirectX 8 i aktualny sterownik "
         "karty graficznej.\n\nKliknij poniższy adres, aby otworzyć stronę z dodatkowymi informacjami.",
         "Не удалось инициализировать 3D-графику. Убедитесь, что установлены DirectX 8 и свежая версия "
         "видеодрайвера.\n\nНажмите на ссылку ниже, чтобы открыть страницу с дополнительной информацией.",
     }},
    {CONST_TEXT_NO_DISPLAY_MODE,
     {
         PRODUCT_NAME " could not find a usable display mode.",
         PRODUCT_NAME "에서 사용할 수 있는 화면 모드를 찾지 못했습니다.",
         PRODUCT_NAME " n’a trouvé aucun mode d’affichage utilisable.",
         PRODUCT_NAME " konnte keinen verwendbaren Anzeigemodus finden.",
         PRODUCT_NAME " non ha trovato una modalità video utilizzabile.",
         PRODUCT_NAME " no ha encontrado ningún modo de pantalla utilizable.",
         PRODUCT_NAME " 找不到可用的顯示模式。",
         PRODUCT_NAME " 找不到可用的显示模式。",
         PRODUCT_NAME " で使用できる画面モードが見つかりませんでした。",
         PRODUCT_NAME " nie znalazł żadnego dostępnego trybu wyświetlania.",
         "Не удалось найти подходящий режим экрана для " PRODUCT_NAME ".",
     }},
};

const char * ConstTextEmbGet(u32 textId) {
    for (const ConstTextRow & row : EMBEDDED_TEXTS)
        if (row.textId == textId) return OsSelectTranslation(row.translations);
    return "";
}
