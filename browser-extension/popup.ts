import { enable, isConnected, isEnabled, onSettingChanged } from './setting.ts';

const TEXTS = {
  en: {
    enable: 'Enable browser connection',
    disable: 'Turn off browser connection',
    off: 'Trellane does not use this browser.',
    waiting:
      'Waiting for Trellane. Open the app on this computer. If it is open, it may be using another Chrome profile: turn off the connection there.',
    connected: 'Connected to Trellane.',
    note: 'Trellane opens your hosting provider’s pages in tabs of its own, and reads no others. You sign in there yourself.',
  },
  uk: {
    enable: 'Увімкнути підключення браузера',
    disable: 'Вимкнути підключення браузера',
    off: 'Trellane не користується цим браузером.',
    waiting:
      'Очікуємо Trellane. Відкрийте застосунок на цьому комп’ютері. Якщо він відкритий, то, можливо, користується іншим профілем Chrome: вимкніть підключення там.',
    connected: 'Підключено до Trellane.',
    note: 'Trellane відкриває сторінки вашого хостинг-провайдера в окремих вкладках і не читає інших. Входите туди ви самі.',
  },
};

const language = navigator.language.startsWith('uk') ? 'uk' : 'en';
const texts = TEXTS[language];
const [state, button, note] = ['state', 'switch', 'note'].map(
  (id) => document.getElementById(id) as HTMLElement,
) as [HTMLElement, HTMLElement, HTMLElement];

async function show() {
  const enabled = await isEnabled();
  const connected = enabled && (await isConnected());
  state.textContent = connected ? texts.connected : enabled ? texts.waiting : texts.off;
  state.classList.toggle('connected', connected);
  button.textContent = enabled ? texts.disable : texts.enable;
  button.classList.toggle('primary', !enabled);
  button.onclick = () => enable(!enabled);
}

document.documentElement.lang = language;
note.textContent = texts.note;
onSettingChanged(show);
void show();
