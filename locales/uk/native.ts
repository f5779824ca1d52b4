import type en from '../en/native.ts';
import type { Translation } from '../messages.ts';

export default {
  closeActivity: 'Зупинити поточну роботу й закрити Trellane?',
  keepOpen: 'Залишити відкритим',
  stopAndClose: 'Зупинити й закрити',
  terminalSetAside:
    'Програма замінила тут спільні файли цього сайту. Написане нею лежить у папці цього термінала як: {names}',
  copyShowsPages:
    'Ця копія показує те, що бачать відвідувачі. Вхід на сайт і керування ним до неї не входять.',
  copyBack: 'Назад до сайту',
  workflowInForce: '{website}: процес публікації вже діє.',
  copyProven: '{website}: копія на цьому комп’ютері повна й перевірена.',
  studyComplete: '{website}: вивчення сайту завершено.',
  workNotBegun: '{website}: це не вдалося почати. {reason}',
  nextStep: 'Переходь до наступного кроку, якщо він є.',
} satisfies Translation<typeof en>;
