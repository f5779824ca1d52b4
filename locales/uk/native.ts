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
  menu_about: 'Про Trellane',
  menu_services: 'Служби',
  menu_hide: 'Сховати Trellane',
  menu_hideOthers: 'Сховати інші',
  menu_unhide: 'Показати всі',
  menu_quit: 'Завершити Trellane',
  menu_editMenu: 'Редагування',
  menu_undo: 'Відмінити',
  menu_redo: 'Повторити',
  menu_cut: 'Вирізати',
  menu_copy: 'Копіювати',
  menu_paste: 'Вставити',
  menu_selectAll: 'Вибрати все',
  menu_viewMenu: 'Вигляд',
  menu_zoomIn: 'Збільшити',
  menu_zoomOut: 'Зменшити',
  menu_resetZoom: 'Звичайний розмір',
  menu_windowMenu: 'Вікно',
  menu_minimize: 'Згорнути',
  menu_zoom: 'Змінити розмір',
  menu_front: 'Усі вікна наперед',
} satisfies Translation<typeof en>;
