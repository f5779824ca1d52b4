/*
 * Fills a workspace with example tasks from a fixed list. Each entry names its website by host,
 * which the caller's map turns into a site id; the task is inserted with that id, and the stored
 * row is then handed to recordEvent. Entries are handled one after another, in the order of the
 * list.
 */
import type { ActionFields, ActionStatus } from '../../shared/cloud/index.ts';
import { CONVERSATION_SOURCE, recordEvent } from '../actions/index.ts';
import type { Database } from '../database/index.ts';

interface ExampleAction extends ActionFields {
  /** The website's host name. */
  website: string;
  status: ActionStatus;
}

/** None is queued, or the app would begin to work as soon as somebody signs in. */
const ACTIONS: readonly ExampleAction[] = [
  {
    website: 'harborbakery.example',
    status: 'needs_approval',
    title: 'Update the plugin Simple Forms',
    details:
      'Update Simple Forms to its newest version:\n\n```\nwp plugin update simple-forms\n```\n\nThe contact form is the only part of the website that uses it.',
    priority: 'high',
    acceptance: 'Simple Forms has its newest version, and the contact page shows its form.',
    risks: 'The form could look different after the update.',
  },
  {
    website: 'harborbakery.example',
    status: 'backlog',
    title: 'Write the opening hours for the holidays',
    details: 'Add the hours from 24 December to 6 January to the page “Opening hours”.',
    priority: 'normal',
    acceptance: 'The page names each day from 24 December to 6 January.',
    risks: '',
  },
  {
    website: 'northtrail.example',
    status: 'needs_approval',
    title: 'Remove the plugin Page Cache',
    details: 'The server keeps pages itself. Deactivate the plugin Page Cache and delete it.',
    priority: 'low',
    acceptance: 'The plugin is gone, and the home page answers as quickly as before.',
    risks: 'Pages could load more slowly for a while.',
  },
];

/**
 * The map goes from host name to site id. Every write uses the given connection, so if one fails,
 * the earlier ones are undone only when the caller passed a transaction.
 */
export async function seedActions(
  open: Database,
  workspace: string,
  websites: ReadonlyMap<string, string>,
) {
  // The host name is taken out here because the remaining fields are spread straight into the
  // insert, where each key must be a column of tasks.
  for (const { website, ...fields } of ACTIONS) {
    const site_id = websites.get(website);
    // A website the caller did not create is passed over without an error. With only
    // harborbakery.example in the map, two tasks are inserted and the third entry is skipped.
    if (!site_id) continue;
    // The whole row comes back because recordEvent needs the stored task, with whatever the
    // database filled in. If no row returns, this throws and no event is written.
    const task = await open
      .insertInto('tasks')
      .values({
        workspace_id: workspace,
        site_id,
        ...fields,
        origin: 'human',
        source: JSON.stringify(CONVERSATION_SOURCE),
        selection: JSON.stringify({ provider: 'claude-code', model: 'sonnet' }),
      })
      .returningAll()
      .executeTakeFirstOrThrow();
    await recordEvent(open, task, 'generated');
  }
}
