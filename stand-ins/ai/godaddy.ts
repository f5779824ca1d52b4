import { setTimeout as wait } from 'node:timers/promises';
import { parsedJson } from '../../shared/parsed.ts';
import type { Turn } from './behaviour.ts';

interface Page {
  error?: string;
  snapshot: string;
  origin: string;
  text: string;
  controls: { reference: string; label: string }[];
}

const ORDER = /^Help me connect GoDaddy for hosting ([0-9a-f-]{36})\./;
const DOMAIN = /\b(?:[a-z0-9-]+\.)+[a-z]{2,}\b/;
/** A person may be looking for their phone meanwhile. */
const MOST_LOOKS = 600;

/** The hosting that a conversation was opened to connect. */
export const goDaddyHosting = (message: string) =>
  // Without our extension there is no way through the account.
  message.includes('extension can’t run') ? undefined : ORDER.exec(message)?.[1];

/** Leads through the account as the guide says: own and delegated websites first, and the person chooses. */
export async function connectGoDaddy(turn: Turn, hostingId: string) {
  const ask = async <Answer>(operation: string, fields: object = {}) => {
    const sent = { hostingId, operation, ...fields };
    const { text } = await turn.callAppTool('trellane_hosting_browser', sent);
    return (parsedJson(text) ?? { error: text }) as Answer & { error?: string };
  };
  /** Looks until the page has a control of this name. */
  async function find(label: RegExp): Promise<{ page: Page; reference: string }> {
    let page = {} as Page;
    for (let look = 0; look < MOST_LOOKS; look++) {
      page = await ask<Page>('observe');
      const control = page.controls?.find((one) => label.test(one.label));
      if (control) return { page, reference: control.reference };
      await wait(1000);
    }
    throw new Error(page.error ?? 'The page has no such control.');
  }
  async function press(label: RegExp) {
    const { page, reference } = await find(label);
    const { error } = await ask('click', { snapshot: page.snapshot, reference });
    if (error) throw new Error(error);
  }
  const websitesOn = ({ controls }: Page) =>
    controls.flatMap(({ label }) => (/^Manage /.test(label) ? (DOMAIN.exec(label) ?? []) : []));

  const started = await ask('start');
  if (started.error) return turn.say(started.error);
  turn.say('Sign in to GoDaddy in Chrome. I go on by myself.\n');
  try {
    const own = websitesOn((await find(/^Manage /)).page);
    await press(/^Delegate Access$/);
    await wait(500);
    const delegated = websitesOn((await find(/^Manage /)).page);
    const website = await turn.ask('Which website shall I connect?', [...own, ...delegated]);
    if (!website) return turn.say('Nothing was connected.');
    if (own.includes(website)) await press(/^My Products$/);
    await press(new RegExp(`^Manage ${website.replaceAll('.', '\\.')}$`));
    await press(/^cPanel Admin$/);
    for (const [operation, fields] of [
      ['prepare', { website }],
      ['install'],
      ['verify'],
    ] as const) {
      const { error } = await ask(operation, fields);
      if (error) throw new Error(error);
    }
    turn.say(`${website} is connected.`);
  } catch (error) {
    turn.say(error instanceof Error ? error.message : String(error));
  }
}
