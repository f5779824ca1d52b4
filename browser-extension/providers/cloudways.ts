import type { Mark } from '../page.ts';
import type { ProviderTab } from '../provider-tab.ts';
import { Refusal } from '../refusal.ts';
import { seal } from '../seal.ts';
import type { Provider } from './index.ts';

const SITE = 'https://platform.cloudways.com';
const DAY = '^1 day$';

/** Cloudways gives these to every limited token. None changes anything. */
const LISTS = [
  'apps',
  'backup-frequencies',
  'countries',
  'monitor_durations',
  'monitor_targets',
  'packages',
  'providers',
  'regions',
  'server_sizes',
  'settings',
];
/** What the service reads besides them. */
const READ = ['apps/flexible', 'app/{appId}', 'app/getAppSshPerms'];

const exactly = (path: string) => `^GET /?${path.replace(/[{}]/g, '\\$&')}$`;
const control = 'button, a[href], [role=button], [role=menuitem]';
const form: Mark = { selector: 'form', text: 'Limited Access' };
const endpoint = 'input[type=checkbox]';

const marks = {
  profile: { selector: 'header button, nav button', label: '^(My )?(Profile|Account)\\b' },
  apiOff: {
    selector: '[role=menu] :is([aria-disabled=true], :disabled)',
    label: '^API Integration',
  },
  apiOn: {
    selector:
      '[role=menu] :is(a[href], button, [role=menuitem]):not([aria-disabled=true], :disabled)',
    label: '^API Integration',
  },
  api: { selector: 'h1, h2', text: '^API Integration$' },
  openForm: { selector: control, label: '^(Create|Add|Generate)( New)? (API )?Token' },
  form,
  created: { selector: 'section, dialog, [role=dialog]', text: 'token (has been|was) created' },
} satisfies Record<string, Mark>;

const token: Mark = {
  selector: 'input[readonly], code',
  value: '^(?=.*[^*])[!-~]{26,4000}$',
  within: marks.created,
};

async function inspect(tab: ProviderTab) {
  if (await tab.asksToSignIn()) return { stage: 'sign-in', canOpenForm: false };
  const seen = await tab.count(marks);
  const stage = seen.created
    ? 'token-created'
    : seen.form
      ? 'token-form'
      : seen.api
        ? 'api'
        : seen.apiOff
          ? 'api-integration-disabled'
          : seen.apiOn
            ? 'api-integration-available'
            : seen.profile
              ? 'dashboard'
              : 'unsupported';
  return { stage, canOpenForm: stage === 'api' && seen.openForm === 1 };
}

const WAY: Partial<Record<string, Mark>> = {
  'open-profile-menu': marks.profile,
  'open-api-integration': marks.apiOn,
  'open-token-form': marks.openForm,
};

/** Fills in the form, and sends it only when it asks for nothing but what is named here, for a day. */
async function configureToken(tab: ProviderTab) {
  const name = `trellane-${crypto.randomUUID().slice(0, 8)}`;
  const limited: Mark = { selector: 'input[type=radio]', label: '^Limited Access', within: form };
  const chosen: Mark = { selector: `${endpoint}:checked`, within: form };
  const wanted = [...LISTS, ...READ].map((path) => ({ ...chosen, label: exactly(path) }));
  const expiry: Mark = { selector: 'select', label: 'Expir', within: form };
  await tab.act('press', limited);
  await tab.act('write', { selector: 'input[type=text]', label: 'Name', within: form }, name);
  await tab.act('choose', expiry, DAY);
  const missing = await tab.act('labels', { selector: `${endpoint}:not(:checked)`, within: form });
  for (const path of READ)
    if (missing.some((label) => new RegExp(exactly(path)).test(label)))
      await tab.act('press', { selector: endpoint, label: exactly(path), within: form });
  const submit: Mark = {
    selector: 'button',
    label: '^(Create|Generate)( API)?( Token)?$',
    within: form,
  };
  await tab.act('press', submit, [
    [chosen, wanted.length],
    ...wanted.map((mark): [Mark, number] => [mark, 1]),
    [{ ...limited, selector: `${limited.selector}:checked` }, 1],
  ]);
}

/** The account's API page, on which a token is made that reads the applications for a day. */
export const cloudways: Provider = {
  start: `${SITE}/`,
  pages: [`${SITE}/*`],
  signIn: [`${SITE}/login*`, `${SITE}/signup*`],
  operations: {
    inspect,
    async 'cloudways-act'(tab, { action }) {
      if (action === 'configure-token')
        return configureToken(tab).then(
          () => ({ submitted: true }),
          () => ({ submitted: false }),
        );
      const next = Object.hasOwn(WAY, String(action)) ? WAY[String(action)] : undefined;
      if (!next) throw new Refusal();
      await tab.act('press', next);
      return undefined;
    },
    async 'cloudways-token'(tab) {
      const envelope = await seal(await tab.act('read', token), tab.begun.handoff);
      await tab.close();
      return { envelope };
    },
  },
};
