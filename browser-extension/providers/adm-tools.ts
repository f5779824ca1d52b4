import type { Mark } from '../page.ts';
import type { ProviderTab } from '../provider-tab.ts';
import { Refusal } from '../refusal.ts';
import type { Provider } from './index.ts';

const SITE = 'https://adm.tools';

const button = (label: string): Mark => ({ selector: 'button, a[href], [role=button]', label });
const section: Mark = { selector: 'main section, #api', text: '(API.*(token|токен))' };

const marks = {
  section,
  openApi: { selector: 'nav a[href], header a[href]', label: '^API$' },
  consent: { ...button('^(Accept|Agree|Прийняти|Погодитися)'), within: section },
  activate: { ...button('^(Activate|Активувати)'), within: section },
  reveal: { ...button('^(Show|Показати)'), within: section },
  /** Shown whole, and not as asterisks. */
  token: {
    selector: 'input[readonly], code',
    value: '^(?=.*[^*])[!-~]{16,4096}$',
    within: section,
  },
} satisfies Record<string, Mark>;

const CONTROLS = {
  'open-api': marks.openApi,
  'activate-token': marks.activate,
  'reveal-token': marks.reveal,
} as const;

async function inspect(tab: ProviderTab) {
  const isSignIn = await tab.asksToSignIn();
  const seen = isSignIn ? undefined : await tab.count(marks);
  const isApi = seen?.section === 1;
  return {
    stage: isSignIn ? 'sign-in' : isApi ? 'api' : 'unsupported',
    tokenReady: isApi && seen.token === 1,
    canActivate: isApi && seen.activate === 1,
    consentRequired: isApi && seen.consent > 0,
    canReveal: isApi && seen.reveal === 1,
    canOpenApi: !isApi && seen?.openApi === 1,
  };
}

/** The account's API page, where its one token is shown. People accept its terms themselves. */
export const admTools: Provider = {
  start: `${SITE}/`,
  pages: [`${SITE}/*`],
  signIn: [`${SITE}/user/login*`, `${SITE}/user/login/*`, `${SITE}/user/register*`],
  account: { section: marks.section, openApi: marks.openApi },
  operations: {
    inspect,
    async 'adm-tools-act'(tab, { action }) {
      const control = Object.hasOwn(CONTROLS, String(action))
        ? CONTROLS[action as keyof typeof CONTROLS]
        : undefined;
      if (!control) throw new Refusal();
      await tab.act('press', control, [[marks.consent, 0]]);
    },
    async 'adm-tools-token'(tab) {
      const token = await tab.act('read', marks.token);
      await tab.close();
      return { token };
    },
  },
};
