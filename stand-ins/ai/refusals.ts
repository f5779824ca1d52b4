import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { standInFolder } from './account.ts';

/**
 * Why an account does nothing, with what Claude Code says then and the service's status. The models' own limits leave the
 * others free.
 */
export const REFUSALS = {
  week: { error: 'rate_limit', status: 429, limit: 'seven_day' },
  opus: { error: 'rate_limit', status: 429, limit: 'seven_day_opus' },
  sonnet: { error: 'rate_limit', status: 429, limit: 'seven_day_sonnet' },
  missing: {
    error: 'model_not_found',
    status: 404,
    says: "There's an issue with the selected model (opus). It may not exist or you may not have access to it.",
  },
  login: {
    error: 'authentication_failed',
    status: 401,
    says: 'Failed to authenticate. API Error: 401 OAuth token has expired.',
  },
  plan: {
    error: 'oauth_org_not_allowed',
    status: 403,
    says: "Claude Code can't use your Claude subscription, usually because your plan has ended or a payment is past due",
  },
  credit: { error: 'billing_error', status: 400, says: 'Credit balance is too low' },
} as const;
export type Refusal = keyof typeof REFUSALS;
const isRefusal = (text: string): text is Refusal => Object.hasOwn(REFUSALS, text);

export const limitEnd = () => new Date(Date.now() + 3 * 60 * 60_000);

/** In Claude Code's own words. */
export function sentenceOf(refusal: Refusal): string {
  const known = REFUSALS[refusal];
  return 'says' in known
    ? known.says
    : `You've hit your limit · resets ${limitEnd().getUTCHours()}:00 (UTC)`;
}

const file = (tool: 'claude' | 'codex') => join(standInFolder(), `${tool}-refuses`);

/** From now on; anything else has the account work again. */
export function refuseFromNowOn(tool: 'claude' | 'codex', refusal: string) {
  if (isRefusal(refusal)) writeFileSync(file(tool), refusal);
  else rmSync(file(tool), { force: true });
}

/** Why the account refuses a turn with this model. */
export function refusalOf(tool: 'claude' | 'codex', model = ''): Refusal | undefined {
  const refusal = existsSync(file(tool)) ? readFileSync(file(tool), 'utf8') : '';
  if (!isRefusal(refusal)) return;
  const only = refusal === 'missing' ? 'opus' : refusal;
  return (only === 'opus' || only === 'sonnet') && only !== model ? undefined : refusal;
}
