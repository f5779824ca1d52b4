import { bundle } from '../../content/index.ts';
import { Refusal } from '../http/refusal.ts';
import type { Services } from '../http/route.ts';
import { NothingStarted, quoted, serverOf } from '../website-server/index.ts';

/** The callers of the service wait for twenty seconds. */
const LIMIT = 12_000;
export const NOT_STAGING = 'not_staging';
const GUIDE = 'system-skills/brightfen-website-ci-cd/references/staging-environment.md';

/** What the guide has agents put on a new staging website. */
const protections = () => {
  const { text = '' } = bundle.files.find(({ path }) => path === GUIDE) ?? {};
  const [, file] = /```php\n([\s\S]+?)```/.exec(text) ?? [];
  if (!file) throw new Error(`${GUIDE} has lost its protections.`);
  return file;
};

/**
 * Sees to it that a staging website sends no mail, takes no payment, runs no jobs of the live one and stays out of search
 * engines. A host that copies the live website there removes what does that. Refused where it can't be put back: an Action
 * then says so to all who see it, also where they know nothing of its staging website.
 */
export async function demandHarmless(services: Services, stagingId: string): Promise<void> {
  const { kind, environment } = await services.database
    .selectFrom('websites')
    .leftJoin('site_environments', 'site_id', 'websites.id')
    .select(['kind', 'environment'])
    .where('websites.id', '=', stagingId)
    .executeTakeFirstOrThrow();
  // A live website would stop writing to its customers.
  if (environment !== 'staging')
    throw new Refusal(
      409,
      'The chosen website is not marked as a staging website. Choose the staging website of this workflow again.',
      NOT_STAGING,
    );
  const server = await serverOf(services, stagingId);
  if (!server || (kind && kind !== 'wordpress')) return;
  const command = `set -e
[ -d wp-content ]
cd wp-content; mkdir -p mu-plugins; cd mu-plugins
own=trellane-staging.php
printf %s ${quoted(protections())} > "$own.new"
if cmp -s "$own.new" "$own"; then rm "$own.new"; else mv -f "$own.new" "$own"; fi`;
  const answer = await services.servers.run(server, { command, limit: LIMIT }).catch((error) => {
    if (error instanceof NothingStarted) return undefined;
    throw error;
  });
  if (answer?.exitCode !== 0)
    throw new Refusal(
      409,
      'The staging website could write to customers or take payments: what prevents that could not be put there. Check its server connection and that wp-content can be written to, then try again.',
    );
}
