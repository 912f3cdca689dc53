#include "base/os/exe/error.h"
#include "base/os/system/sysinfo.h"
#include "base/rtl/product.h"

// In the order of ErrorText. The dialog has space for three lines of explanation and two of thanks. A Cyrillic letter
// after "&" must be upper case, because keys are reported in upper case.
static constexpr OsTranslations TEXTS[ERROR_TEXTS] = {
    {
        "&Send report to " PRODUCT_DEVELOPER,
        PRODUCT_DEVELOPER "에 보고서 보내기(&S)",
        "&Envoyer le rapport à " PRODUCT_DEVELOPER,
        "Bericht an " PRODUCT_DEVELOPER " &senden",
        "&Invia il rapporto a " PRODUCT_DEVELOPER,
        "&Enviar informe a " PRODUCT_DEVELOPER,
        "將報告傳送給 " PRODUCT_DEVELOPER "(&S)",
        "将报告发送给 " PRODUCT_DEVELOPER "(&S)",
        PRODUCT_DEVELOPER " にレポートを送信(&S)",
        "&Wyślij raport do " PRODUCT_DEVELOPER,
        "&Отправить отчёт в " PRODUCT_DEVELOPER,
    },
    {
        "Don't send",
        "보내지 않음",
        "Ne pas envoyer",
        "Nicht senden",
        "Non inviare",
        "No enviar",
        "不傳送",
        "不发送",
        "送信しない",
        "Nie wysyłaj",
        "Не отправлять",
    },
    {
        "A serious error has occurred that prevents the program from continuing to run; however, your help "
        "can help prevent this error from occurring in the future by reporting the error "
        "to " PRODUCT_DEVELOPER ". Please press the send button to report this error.",
        "심각한 오류가 발생하여 프로그램을 계속 실행할 수 없습니다. 오류를 " PRODUCT_DEVELOPER
        "에 알려 주시면 같은 문제가 다시 발생하지 않도록 하는 데 도움이 됩니다. 보내기 버튼을 눌러 오류를 "
        "보고해 주세요.",
        "Une erreur grave empêche le programme de continuer. En la signalant à " PRODUCT_DEVELOPER
        ", vous aiderez à éviter qu’elle ne se reproduise. Cliquez sur le bouton d’envoi pour signaler cette "
        "erreur.",
        "Ein schwerwiegender Fehler ist aufgetreten, und das Programm kann nicht fortgesetzt werden. Wenn "
        "Sie den Fehler an " PRODUCT_DEVELOPER
        " melden, helfen Sie dabei, ihn in Zukunft zu vermeiden. Klicken Sie dazu auf die Schaltfläche zum "
        "Senden.",
        "Si è verificato un errore grave e il programma non può continuare. Segnalando l’errore "
        "a " PRODUCT_DEVELOPER
        " puoi contribuire a evitare che si ripeta. Per segnalarlo, premi il pulsante di "
        "invio.",
        "Se ha producido un error grave y el programa no puede continuar. Si informas del error "
        "a " PRODUCT_DEVELOPER
        ", ayudarás a evitar que se repita. Pulsa el botón de envío para informar de este "
        "error.",
        "發生嚴重錯誤，程式無法繼續執行。將此錯誤回報給 " PRODUCT_DEVELOPER
        "，有助於避免日後再次發生。請按傳送按鈕回報此錯誤。",
        "发生严重错误，程序无法继续运行。将此错误报告给 " PRODUCT_DEVELOPER
        "，有助于避免今后再次发生。请点击发送按钮报告此错误。",
        "重大なエラーが発生したため、プログラムを続行できません。エラーを " PRODUCT_DEVELOPER
        " に報告していただくと、再発の防止に役立ちます。送信ボタンを押して、このエラーを報告してください。",
        "Wystąpił poważny błąd i program nie może dalej działać. Zgłaszając go firmie " PRODUCT_DEVELOPER
        ", pomożesz zapobiec takim błędom w przyszłości. Aby zgłosić błąd, naciśnij przycisk wysyłania.",
        "Произошла серьёзная ошибка, и программа не может продолжить работу. Сообщив о ней "
        "в " PRODUCT_DEVELOPER
        ", вы поможете избежать таких ошибок в будущем. Чтобы сообщить об ошибке, нажмите кнопку отправки.",
    },
    {
        "Your assistance in tracking this error is greatly appreciated, and your email address will not be "
        "used for any purpose other than in relation to this error report.",
        "오류를 찾는 데 도움을 주셔서 감사합니다. 이메일 주소는 이 오류 보고서와 관련된 용도로만 사용됩니다.",
        "Merci de nous aider à trouver l’origine de cette erreur. Votre adresse e-mail ne sera utilisée que "
        "dans le cadre de ce rapport d’erreur.",
        "Vielen Dank, dass Sie uns bei der Fehlersuche helfen. Ihre E-Mail-Adresse wird nur im Zusammenhang "
        "mit diesem Fehlerbericht verwendet.",
        "Grazie per l’aiuto nella ricerca di questo errore. Il tuo indirizzo e-mail verrà usato solo in "
        "relazione a questo rapporto.",
        "Gracias por ayudarnos a localizar este error. Tu dirección de correo solo se usará en relación con "
        "este informe.",
        "感謝您協助我們找出此錯誤。您的電子郵件地址只會用於與此錯誤報告相關的用途。",
        "感谢您帮助我们查找此错误。您的电子邮件地址仅会用于与此错误报告相关的用途。",
        "エラーの調査にご協力いただき、ありがとうございます。メールアドレスは、このエラーレポートに関する目的"
        "にのみ使用されます。",
        "Dziękujemy za pomoc w znalezieniu przyczyny błędu. Twój adres e-mail zostanie użyty tylko w związku "
        "z tym raportem.",
        "Спасибо за помощь в поиске ошибки. Ваш адрес электронной почты будет использован только в связи с "
        "этим отчётом.",
    },
    {
        "&Please enter any notes you think might be helpful to solving this problem.",
        "문제 해결에 도움이 될 만한 내용을 적어 주세요(&P).",
        "&Ajoutez toute remarque qui pourrait aider à résoudre ce problème.",
        "&Anmerkungen, die bei der Lösung des Problems helfen könnten:",
        "&Aggiungi eventuali note utili a risolvere il problema.",
        "&Añade cualquier comentario que pueda ayudar a resolver el problema.",
        "請輸入任何有助於解決此問題的說明(&P)。",
        "请输入任何有助于解决此问题的说明(&P)。",
        "問題の解決に役立ちそうな情報があれば、ご記入ください(&P)。",
        "&Dodaj uwagi, które mogą pomóc w rozwiązaniu problemu.",
        "&Добавьте примечания, которые могут помочь решить проблему.",
    },
    {
        "&Include email reply address",
        "답장을 받을 이메일 주소 포함(&I)",
        "&Inclure mon adresse e-mail pour la réponse",
        "&E-Mail-Adresse für Antworten mitsenden",
        "In&cludi l’indirizzo e-mail per la risposta",
        "&Incluir mi correo para recibir respuesta",
        "附上回覆用的電子郵件地址(&I)",
        "附上用于回复的电子邮件地址(&I)",
        "返信用のメールアドレスを含める(&I)",
        "Dołącz &adres e-mail do odpowiedzi",
        "&Указать адрес эл. почты для ответа",
    },
    {
        "Your error log has been sent to " PRODUCT_DEVELOPER ". Your help is appreciated!",
        "오류 기록이 " PRODUCT_DEVELOPER "에 전송되었습니다. 도와주셔서 감사합니다!",
        "Votre rapport d’erreur a été envoyé à " PRODUCT_DEVELOPER ". Merci de votre aide !",
        "Ihr Fehlerbericht wurde an " PRODUCT_DEVELOPER " gesendet. Vielen Dank für Ihre Hilfe!",
        "Il rapporto è stato inviato a " PRODUCT_DEVELOPER ". Grazie per l’aiuto!",
        "El informe de error se ha enviado a " PRODUCT_DEVELOPER ". ¡Gracias por tu ayuda!",
        "您的錯誤記錄已傳送給 " PRODUCT_DEVELOPER "。感謝您的協助！",
        "您的错误日志已发送给 " PRODUCT_DEVELOPER "。感谢您的帮助！",
        "エラーログを " PRODUCT_DEVELOPER " に送信しました。ご協力ありがとうございます！",
        "Raport o błędzie został wysłany do " PRODUCT_DEVELOPER ". Dziękujemy za pomoc!",
        "Отчёт об ошибке отправлен в " PRODUCT_DEVELOPER ". Спасибо за помощь!",
    },
    {
        "An error prevented your email from being sent to " PRODUCT_DEVELOPER "!",
        "오류가 발생하여 " PRODUCT_DEVELOPER "에 이메일을 보내지 못했습니다!",
        "Une erreur a empêché l’envoi de votre e-mail à " PRODUCT_DEVELOPER " !",
        "Ihre E-Mail an " PRODUCT_DEVELOPER " konnte wegen eines Fehlers nicht gesendet werden!",
        "Un errore ha impedito l’invio dell’e-mail a " PRODUCT_DEVELOPER "!",
        "¡Un error ha impedido enviar el correo a " PRODUCT_DEVELOPER "!",
        "發生錯誤，無法將電子郵件傳送給 " PRODUCT_DEVELOPER "！",
        "发生错误，无法将电子邮件发送给 " PRODUCT_DEVELOPER "！",
        "エラーのため、" PRODUCT_DEVELOPER " にメールを送信できませんでした。",
        "Z powodu błędu nie udało się wysłać wiadomości do " PRODUCT_DEVELOPER "!",
        "Из-за ошибки не удалось отправить письмо в " PRODUCT_DEVELOPER "!",
    },
    {
        "Cancel send:%u",
        "보내기 취소: %u",
        "Annuler l’envoi : %u",
        "Senden abbrechen: %u",
        "Annulla invio: %u",
        "Cancelar envío: %u",
        "取消傳送：%u",
        "取消发送：%u",
        "送信を中止: %u",
        "Anuluj wysyłanie: %u",
        "Отменить отправку: %u",
    },
    {
        "Sho&w details >>",
        "자세히 보기(&W) >>",
        "Afficher les &détails >>",
        "&Details anzeigen >>",
        "&Mostra dettagli >>",
        "&Mostrar detalles >>",
        "顯示詳細資料(&W) >>",
        "显示详细信息(&W) >>",
        "詳細を表示(&W) >>",
        "&Pokaż szczegóły >>",
        "&Показать подробности >>",
    },
};

const char * ErrorGetText(u32 index) { return OsSelectTranslation(TEXTS[index]); }
