import type en from '../en/chat.ts';
import type { Translation } from '../messages.ts';

export default {
  RenameConversationUse1100CharactersOnOne:
    'Використайте 1–100 символів в одному рядку без керівних символів.',
  chatimagesChooseAnImageUnder20MB: 'Виберіть зображення розміром до 20 МБ.',
  chatimagesScreenshotsMustTotalLessThan8:
    'Загальний розмір знімків екрана має бути меншим за 8 МБ. Приберіть зображення й повторіть спробу.',
  ChatPanelAskYourConnectedAIForHelp: 'Не вводьте в чат паролі, приватні ключі чи токени.',
  searchMatchCount: 'Знайдено збережених повідомлень: {count}',
  ProviderPermissionTool: '{provider} хоче використати {tool}.',
  ProviderPermissionCommand: '{provider} хоче виконати команду.',
  ProviderPermissionFiles: '{provider} хоче змінити файли.',
  ProviderPermissionPermissions: '{provider} просить додаткові дозволи.',
  chatimagesAttachmentCountLimit: 'Прикріпіть до {count} зображень до повідомлення.',
  ProviderPermissionSessionScope:
    'Діє для запропонованого ШІ доступу в цій розмові. Завершується після зупинки, зміни налаштувань, виходу з облікового запису або Trellane. Новий доступ потребує підтвердження.',
} satisfies Translation<typeof en>;
