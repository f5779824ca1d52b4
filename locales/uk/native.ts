import type en from '../en/native.ts';
import type { Translation } from '../messages.ts';

export default {
  closeActivity: 'Зупинити поточну роботу й закрити Trellane?',
  keepOpen: 'Залишити відкритим',
  stopAndClose: 'Зупинити й закрити',
} satisfies Translation<typeof en>;
