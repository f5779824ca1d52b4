/*
 * Holds the Ukrainian wording for contacting support: the message form, the files and diagnostic
 * logs that can go with it, and the states a submission passes through. It is one flat object of
 * plain strings, with no placeholders or functions, so nothing is computed here and a text is
 * picked by its key alone. The English texts come in only as a type, so this import vanishes at
 * run time and loads no English strings. That type is what the object at the end is checked
 * against, which ties the keys here to the English ones.
 */
import type en from '../en/support.ts';
import type { Translation } from '../messages.ts';

/**
 * Some texts depend on each other. The limit of three files stands twice, once as "до 3 файлів"
 * and once as "до трьох вкладень", so both change together. The sentence about keeping the number
 * begins with a full stop because it continues a line already begun. The two notices of
 * unconfirmed delivery make different promises: one says the draft is saved, the other that it
 * lasts only until Trellane closes. Both say that a retry checks the same request. The list of
 * what a diagnostic report contains is a promise too, and must match what is attached.
 */
export default {
  ContactSupportHowCanWeHelp: 'Чим можемо допомогти?',
  ContactSupportReportABugShareAnIdea:
    'Повідомте про помилку, поділіться ідеєю або запитайте про Trellane.',
  ContactSupportRecentSupportSubmissions: 'Останні звернення до підтримки',
  ContactSupportWriteAnotherMessage: 'Написати інше повідомлення',
  ContactSupportSupportReceivedYourMessage: 'Підтримка отримала ваше повідомлення',
  ContactSupportReference: 'Номер:',
  ContactSupportSendAnotherMessage: 'Надіслати ще одне повідомлення',
  ContactSupportYourEmail: 'Ваша пошта',
  ContactSupportMessage: 'Повідомлення',
  ContactSupportTellUsWhatSGoingOn: 'Розкажіть, що сталося…',
  ContactSupportMessageCategory: 'Категорія повідомлення',
  ContactSupportAttachFiles: 'Додати файли',
  ContactSupportPNGJPEGOrTextUpTo: 'PNG, JPEG або текст · до 3 файлів по 2 МБ',
  ContactSupportOnlyAttachFilesYouWantTo:
    'Додавайте лише ті файли, якими хочете поділитися. Спочатку приберіть із них паролі й приватну інформацію.',
  ContactSupportRemoveLogs: 'Прибрати журнали',
  ContactSupportRequest: 'Запит:',
  ContactSupportKeepThisReferenceIfDeliveryRemains:
    '. Збережіть цей номер, якщо доставку не вдасться підтвердити.',
  ContactSupportEmailUs: 'Написати на пошту',
  ContactSupportReviewDiagnosticLogs: 'Переглянути діагностичні журнали',
  ContactSupportOnlyTheInformationBelowWillBe:
    'Буде додано лише наведену нижче інформацію: версію застосунку, платформу, час і коди діагностичних подій. Вміст чатів, файли, паролі та відомості про сайти не додаються.',
  ContactSupportDiagnosticReport: 'Діагностичний звіт',
  ContactSupportAttachTheseLogs: 'Додати ці журнали',
  ContactSupportDiagnosticsCouldNotBePreparedYou:
    'Не вдалося підготувати діагностику. Ви все одно можете надіслати повідомлення.',
  ContactSupportWeCouldNotConfirmDeliveryYour:
    'Не вдалося підтвердити доставку. Вашу чернетку збережено. Повторна спроба перевіряє той самий запит і не має надсилати другу копію.',
  ContactSupportNotConfirmedUntilQuit:
    'Не вдалося підтвердити доставку. Ваше повідомлення залишиться тут, доки ви не закриєте Trellane: на цьому комп’ютері немає для нього безпечного сховища. Повторна спроба перевіряє той самий запит і не має надсилати другу копію.',
  ContactSupportPendingOnThisDevice: 'Очікує на цьому пристрої',
  ContactSupportReceivedBySupport: 'Отримано підтримкою',
  ContactSupportPreviousDeliveryUnconfirmed: 'Попередню доставку не підтверджено',
  ContactSupportSubmissionDeclined: 'Звернення відхилено',
  ContactSupportSupportReceivedYourMessage2: 'Підтримка отримала ваше повідомлення.',
  ContactSupportSupportDeclinedThisSubmission: 'Підтримка відхилила це звернення.',
  ContactSupportDeliveryCouldNotBeConfirmedKeep:
    'Не вдалося підтвердити доставку. Збережіть номер, показаний вище.',
  ContactSupportSavedOnThisDeviceTrellaneWill:
    'Збережено на цьому пристрої. Trellane надішле звернення, коли цей обліковий запис знову підключиться.',
  ContactSupportChooseUpToThreeAttachments: 'Виберіть до трьох вкладень.',
  ContactSupportCouldNotReadTheAttachments: 'Не вдалося прочитати вкладення.',
  ContactSupportPreparing: 'Готуємо…',
  ContactSupportReviewAttachedLogs: 'Переглянути додані журнали',
  ContactSupportSendLogs: 'Надіслати журнали…',
  ContactSupportSending: 'Надсилаємо…',
  ContactSupportRetryRequest: 'Повторити запит',
  ContactSupportSendMessage: 'Надіслати повідомлення',
  takeBack: 'Змінити й надіслати ще раз',
  category_bug: 'Помилка',
  category_idea: 'Ідея',
  category_question: 'Запитання',
  category_other: 'Інше',
  messageNotKept:
    'Тут немає надійного місця, щоб зберегти ваше повідомлення з файлами. Надішліть його, перш ніж закрити Trellane.',
} satisfies Translation<typeof en>;
