/*
 * Tells which shared account, and which resource of it, a website uses for each outside service,
 * and saves that choice. Reading lays the website's bindings over the accounts of its workspace.
 * Saving checks the right to choose, turns the request into column values, writes them, and reads
 * the entry back in the same transaction. Each binding counts its revisions, and a change has to
 * name the revision it was made from, with 0 standing for no binding yet.
 */
import { sql } from 'kysely';
import type {
  ConnectorSettingsChange,
  SiteConnectorEntry,
  SiteConnectorsView,
} from '../../shared/cloud/index.ts';
import { type Database, type Row, transaction } from '../database/index.ts';
import { answeredOnce } from '../http/answered-once.ts';
import { Refusal } from '../http/refusal.ts';
import type { Services } from '../http/route.ts';
import { type Access, visibleSite } from '../rights/index.ts';
import { checkFigmaLinks, forgetChecks } from './figma-checks.ts';
import { toldReferences } from './figma-references.ts';
import { SHARED_SERVICES } from './outside-services.ts';
import { unknownConnector } from './sign-in.ts';
import { mayChoose, siteDisabled, siteToChooseFor } from './who-chooses.ts';
import { accountOf, statusOf } from './workspace-accounts.ts';

type Binding = Row<'connector_bindings'>;
type Stored = Pick<Services, 'database' | 'secrets'>;

/** How a website's connectors stand. Every reply waits for it, so it comes from the database alone. */
export async function websiteConnectors(
  services: Stored,
  access: Access,
  siteId: string,
): Promise<SiteConnectorsView> {
  const { database } = services;
  const site = await visibleSite(database, access, siteId);
  // A disabled website is told apart from a missing right, so canEdit may be true while nothing
  // can be saved.
  return {
    canEdit: await mayChoose(database, access, site),
    disabled: site.status === 'disabled',
    connectors: await entries(services, access, siteId),
    figmaReferences: await toldReferences(database, siteId),
  };
}

/** An account whose list somebody wants to choose from. It holds names of other websites, too. */
export async function accountToChooseFrom(
  database: Database,
  access: Access,
  { site, account, provider }: { site: string; account: string; provider: string },
) {
  // Comes before the account is looked up, so that somebody without the right does not learn
  // whether it exists.
  await siteToChooseFor(database, access, site);
  return accountOf(database, access.workspaceId, { accountId: account, provider });
}

/** Somebody who is no member knows of no account but the one that the website uses. */
async function entries(
  services: Stored,
  { workspaceId, shared }: Access,
  siteId: string,
): Promise<SiteConnectorEntry[]> {
  const { database } = services;
  const accounts = await database
    .selectFrom('shared_accounts')
    .select(['id', 'provider', 'label', 'tokens'])
    .where('workspace_id', '=', workspaceId)
    .orderBy('label')
    .execute();
  // The comparison asks whether the stored list has an item with the chosen id, whatever else that
  // item holds. Only a complete list can show that a resource has gone. Without any list the
  // joined columns are null, and so is has_gone.
  const bindings = await database
    .selectFrom('connector_bindings')
    .leftJoin(
      'connector_resources',
      'connector_resources.account_id',
      'connector_bindings.account_id',
    )
    .selectAll('connector_bindings')
    .select(
      sql<boolean>`complete and not items @> jsonb_build_array(jsonb_build_object('id', resource_id))`.as(
        'has_gone',
      ),
    )
    .where('site_id', '=', siteId)
    .execute();

  return Object.entries(SHARED_SERVICES).flatMap(([provider, { resources }]) => {
    const own = accounts
      .filter((account) => account.provider === provider)
      .map(({ id, label, tokens }) => ({ id, label, status: statusOf(services, tokens) }) as const);
    const binding = bindings.find((saved) => saved.provider === provider);
    // A service with neither an account nor a binding is left out. Once a binding is saved, its
    // entry is there even if the account is not.
    if (!own.length && !binding) return [];
    const usable = own.filter(({ status }) => status === 'connected');
    const [suggested] = usable;
    // Undefined once the account has been disconnected. The label then comes from the copy in the
    // binding.
    const account = own.find(({ id }) => id === binding?.account_id);
    return [
      {
        provider,
        settings: resources ? 'single-resource' : 'references',
        binding: binding
          ? {
              state: binding.state,
              accountId: binding.account_id,
              accountLabel: account?.label ?? binding.account_label,
              resourceId: binding.resource_id,
              resourceName: binding.resource_name,
              notes: binding.notes,
              revision: binding.revision,
              attention: attentionOf(binding, account?.status),
            }
          : null,
        accounts: shared ? own.filter(({ id }) => id === binding?.account_id) : own,
        // Which of several is meant, only a person knows.
        ...(!binding && suggested && usable.length === 1 && { suggestedAccountId: suggested.id }),
      },
    ];
  });
}

/**
 * The account comes before the resource, since a resource is of no use without its account. A
 * status of undefined means that the account is missing and is reported like one that needs a new
 * sign-in.
 */
function attentionOf(
  { state, resource_id, has_gone }: Binding & { has_gone: boolean | null },
  status: 'connected' | 'reconnect' | undefined,
): 'account' | 'resource' | null {
  if (state === 'detached') return null;
  if (status !== 'connected') return 'account';
  // With no resource chosen, has_gone may still be true, because the query then looks for an id of
  // null. Hence the check of resource_id.
  return resource_id && has_gone ? 'resource' : null;
}

interface Change {
  siteId: string;
  provider: string;
  userId: string;
  change: ConnectorSettingsChange;
}

/** Saves what a website uses of a connector, and answers how that stands then. */
export async function saveConnectorSettings(
  services: Services,
  access: Access,
  { siteId, provider, userId, change }: Change,
): Promise<SiteConnectorEntry> {
  const { database } = services;
  if (!Object.hasOwn(SHARED_SERVICES, provider)) throw unknownConnector();
  const site = await siteToChooseFor(database, access, siteId);
  if (site.status === 'disabled') throw siteDisabled();
  const { requestId } = change;
  // answeredOnce works on the open transaction, so what it writes there and the new settings are
  // kept together or not at all.
  const entry = await transaction(database, (open) =>
    answeredOnce(open, { requestId, userId }, async () => {
      // The lock holds back other changes of an existing row. It cannot hold a row that is not
      // there yet, which the insert below has to deal with.
      const saved = await open
        .selectFrom('connector_bindings')
        .selectAll()
        .where('site_id', '=', siteId)
        .where('provider', '=', provider)
        .forUpdate()
        .executeTakeFirst();
      // Before the choice, which may be one of the settings as they were then.
      if ((saved?.revision ?? 0) !== change.revision) throw settingsChanged();
      const { notes } = change;
      const place = { workspaceId: access.workspaceId, provider };
      const values = {
        ...(await choiceOf(open, place, saved, change)),
        notes,
        revision: change.revision + 1,
      };
      // Two first saves can both find no row and pass the check with revision 0. The one that
      // comes second meets a row with revision 1, its condition on 0 fails, nothing is returned,
      // and it is refused instead of overwriting the first.
      const stored = await open
        .insertInto('connector_bindings')
        .values({ site_id: siteId, provider, ...values })
        .onConflict((conflict) =>
          conflict
            .columns(['site_id', 'provider'])
            .doUpdateSet(values)
            .where('connector_bindings.revision', '=', change.revision),
        )
        .returning('site_id')
        .executeTakeFirst();
      if (!stored) throw settingsChanged();
      // The new row is not committed yet, so the entry has to be read through the same
      // transaction.
      const within = { ...services, database: open };
      const entry = (await entries(within, access, siteId)).find(
        (candidate) => candidate.provider === provider,
      );
      if (!entry) throw unknownConnector();
      // A change of the notes or of the resource keeps the checks. Another account, or none, makes
      // them be forgotten.
      if (provider === 'figma' && saved?.account_id !== values.account_id)
        await forgetChecks(open, siteId);
      return entry;
    }),
  );
  // Runs after the commit, so the transaction and its locks are not held during the check. The
  // entry was read before it.
  if (provider === 'figma') await checkFigmaLinks(services, siteId);
  return entry;
}

const settingsChanged = () =>
  new Refusal(
    409,
    'Someone else changed this connector. Showing the latest settings.',
    'revision_conflict',
  );

type Choice = Pick<
  Binding,
  'state' | 'account_id' | 'account_label' | 'resource_id' | 'resource_name'
>;

/**
 * Spread first wherever a choice is made, so that columns left out become null. Otherwise the
 * update would keep the resource of the account chosen before.
 */
const NOTHING = { account_id: null, account_label: null, resource_id: null, resource_name: null };

async function choiceOf(
  open: Database,
  { workspaceId, provider }: { workspaceId: string; provider: string },
  saved: Binding | undefined,
  { accountId, resourceId, detach }: ConnectorSettingsChange,
): Promise<Choice> {
  // Wins over an account or resource in the same request. The row stays with its notes, and its
  // revision goes on counting.
  if (detach) return { state: 'detached', ...NOTHING };
  // Notes may be changed, whatever has become of the account and its property.
  if (
    saved &&
    saved.state !== 'detached' &&
    saved.account_id === accountId &&
    saved.resource_id === resourceId
  ) {
    // Takes over the stored state and names without looking at the account or its list again.
    const { state, account_id, account_label, resource_id, resource_name } = saved;
    return { state, account_id, account_label, resource_id, resource_name };
  }
  const account = await open
    .selectFrom('shared_accounts')
    .select(['id', 'label', 'tokens'])
    .where('id', '=', accountId)
    .where('workspace_id', '=', workspaceId)
    .where('provider', '=', provider)
    .executeTakeFirst();
  if (!accountId) throw new Refusal(400, 'Choose a connected account.');
  if (!account) throw new Refusal(409, 'This account is no longer connected.', 'account_not_found');
  if (!account.tokens) throw new Refusal(409, 'Choose a connected account.', 'account_reconnect');
  const chosen = { ...NOTHING, account_id: account.id, account_label: account.label };
  const hasResources = SHARED_SERVICES[provider]?.resources !== undefined;
  // An account alone is enough for a service that keeps references. For one with resources the
  // choice is saved as unfinished, so the resource can follow in a later change.
  if (!resourceId) return { ...chosen, state: hasResources ? 'needs-resource' : 'configured' };
  if (!hasResources)
    throw new Refusal(
      400,
      'This connector keeps references instead of one property.',
      'no_resources',
    );
  // The resource has to be in the list stored for this account, and its name is taken from there
  // and not from the request.
  const list = await open
    .selectFrom('connector_resources')
    .select('items')
    .where('account_id', '=', account.id)
    .executeTakeFirst();
  const resource = list?.items.find(({ id }) => id === resourceId);
  if (!resource)
    throw new Refusal(
      409,
      "Choose a property from this account's current list.",
      'resource_not_found',
    );
  return {
    ...chosen,
    state: 'configured',
    resource_id: resource.id,
    resource_name: resource.name,
  };
}
