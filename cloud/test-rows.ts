import { randomUUID } from 'node:crypto';
import { sql } from 'kysely';
import type { Database } from './database/index.ts';

/** Whose rows they are: the ids that are there already, by table, and those of the rows that follow. */
export interface Place {
  name: string;
  deviceId: string;
  ids: Partial<Record<string, string>>;
}

/** The service's own, or made by requests before anything else can be. */
const LEFT_OUT = [
  ...['answered_requests', 'app_operations', 'cloudways_handoffs', 'credentials', 'documents'],
  ...['desktop_sign_ins', 'exploration_observations', 'failed_sign_ins', 'hosting_secrets'],
  ...['keys_to_withdraw', 'known_addresses', 'kysely_migration', 'members', 'provider_tokens'],
  ...['prepared_workspaces', 'rate_limits', 'repositories', 'running_work'],
  ...['repository_saves', 'resource_grants', 'sent_invitations', 'service_instances', 'sessions'],
  ...['service_settings', 'support_messages', 'usage_counts', 'users', 'verifications'],
  ...['hostings', 'websites', 'workspaces'],
];
/** Before those that name them. */
const FIRST = [
  ...['hosting_servers', 'chats', 'tasks', 'connector_accounts', 'project_runs', 'task_attempts'],
  ...['messages', 'skills', 'site_agents', 'schedules', 'github_accounts', 'github_repositories'],
];

/** Columns of words that the service chooses itself. The others hold what people, agents and servers say. */
const CHOSEN: Record<string, unknown> = {
  'chats.onboarding_version': null,
  'connector_accounts.provider': 'google-analytics',
  'connector_accounts.tokens': null,
  'connector_attempts.code': null,
  'connector_attempts.provider': 'google-analytics',
  'connector_attempts.status': 'pending',
  'connector_bindings.provider': 'google-analytics',
  'connector_bindings.state': 'configured',
  'discoveries.kind': 'pattern',
  'discoveries.outcome': 'worked',
  'figma_references.source': 'conversation',
  'figma_references.verification': 'pending',
  'github_collaborators.access': 'read',
  'hosting_servers.status': 'verified',
  'invitations.delivery': 'sent',
  'invitations.role': 'editor',
  'messages.provider': 'codex',
  'messages.role': 'user',
  'messages.status': 'complete',
  'provider_requests.state': 'pending',
  'repository_access.state': 'verified',
  'schedules.cadence': 'daily',
  'schedules.kind': 'skill',
  'schedules.status': 'active',
  'schedules.timezone': 'UTC',
  'server_commands.command': null,
  'server_commands.website_state': null,
  'site_agents.agent_id': 'agent-seo-basics',
  'site_environments.environment': 'production',
  'site_skills.last_save': null,
  'skill_versions.suggested_cadence': 'daily',
  'skills.catalog_key': null,
  'skills.kind': 'review',
  'skills.package_hash': null,
  'skills.package_version': null,
  'studies.phase': 'basic',
  'studies.purpose': 'study',
  'task_attempts.phase': 'execute',
  'task_attempts.place': null,
  'task_attempts.unread_by': null,
  'task_events.kind': 'reported',
  'tasks.origin': 'human',
  'tasks.phase': 'execute',
  'tasks.priority': 'normal',
  'tasks.status': 'in_progress',
  'tasks.target': 'production',
  'website_exports.state': 'gone',
  'website_grants.state': 'active',
  'website_keys.sealed': null,
  'website_keys.state': 'not-isolated',
  'workflow_setups.state': 'attention',
};

/** What lies in columns of a form of their own; the rest of those stays as it begins. */
const formed = (words: string, { deviceId, ids }: Place): Record<string, unknown> => {
  const at = new Date().toISOString();
  const named = { a: words };
  return {
    'connector_resources.items': [{ id: words, name: words }],
    'discoveries.client': named,
    'discoveries.environment': named,
    'messages.tool_activity': [{ name: words, state: 'done' }],
    'problem_reports.details': { operation: 'chat', failure: 'timeout', recovery: [] },
    'provider_requests.arguments': named,
    'provider_requests.result': named,
    'schedules.selection': { provider: 'codex', model: words },
    'site_agents.parameters': named,
    'site_skills.parameters': named,
    'skill_versions.capabilities': [words],
    'skill_versions.defaults': named,
    'skill_versions.files': named,
    'studies.documents': [{ id: words, path: words, level: 20 }],
    'task_attempts.backup': { at, folder: words },
    'task_events.details': { note: words, fields: { title: words } },
    'tasks.discussion': { messages: [{ role: 'user', content: words }] },
    'tasks.live': { state: 'all', siteId: ids.websites, at, backup: { at, folder: words } },
    'tasks.outcome': { summary: words, checks: [{ name: words, passed: true, evidence: words }] },
    'tasks.question': { text: words, asker: { userId: ids.users, name: words, deviceId } },
    'tasks.selection': { provider: 'codex', model: words },
    'tasks.source': {
      kind: 'skill',
      skill: { id: ids.skills ?? '', name: words, version: 1, instructions: words, files: named },
      instance: { parameters: named, extraContext: words },
    },
    'workflow_settings.delivery': { mode: 'production', stagingSiteId: null, instructions: words },
    'workflow_setups.target': { mode: 'production', stagingSiteId: null, instructions: words },
  };
};

interface Column {
  table: string;
  name: string;
  type: string;
  isNullable: boolean;
  hasDefault: boolean;
  /** What it names in another table: "tasks.id". */
  names: string | null;
}

const columnsOf = async (database: Database) =>
  (
    await sql<Column>`
      select c.table_name as table, column_name as name, udt_name as type,
        is_nullable = 'YES' as "isNullable", column_default is not null as "hasDefault",
        (select confrelid::regclass || '.' || other.attname
          from pg_constraint, unnest(conkey, confkey) as key (own, named)
          join pg_attribute mine on mine.attnum = own
          join pg_attribute other on other.attnum = named
          where contype = 'f' and conrelid != confrelid
            and conrelid = c.table_name::regclass and mine.attrelid = conrelid
            and other.attrelid = confrelid and mine.attname = column_name
          order by cardinality(conkey) limit 1) as names
      from information_schema.columns c
      join information_schema.tables t using (table_schema, table_name)
      where table_schema = 'public' and table_type = 'BASE TABLE'
        and is_generated = 'NEVER' and is_identity = 'NO'
      order by c.table_name, ordinal_position`.execute(database)
  ).rows;

/**
 * Adds a row to every table that can hold something of a website, with words in every column that takes any:
 * "<clara:tasks.title>". A new table or column is filled as well, or refuses the row.
 */
export async function fillTables(
  database: Database,
  place: Place,
  /** By table, what is otherwise in its row. */
  otherwise: Record<string, object> = {},
) {
  const columns = await columnsOf(database);
  const tables = new Set([...FIRST, ...columns.map(({ table }) => table)]);
  /** What names a row by its words has the same ones. */
  const sourceOf = (path: string): string => {
    const { names } = columns.find(({ table, name }) => path === `${table}.${name}`) ?? {};
    return names ? sourceOf(names) : path;
  };
  for (const table of [...tables].filter((name) => !LEFT_OUT.includes(name))) {
    const own = columns.filter((column) => column.table === table);
    const values = Object.fromEntries(own.flatMap((column) => filledIn(column, place, sourceOf)));
    await database
      .insertInto(table as 'users')
      .values({ ...values, ...otherwise[table] } as never)
      .execute();
  }
}

function filledIn(
  column: Column,
  place: Place,
  sourceOf: (path: string) => string,
): [string, unknown][] {
  const { table, name, type, isNullable, hasDefault, names } = column;
  const path = `${table}.${name}`;
  const words = `<${place.name}:${path}>`;
  if (path in CHOSEN) return [[name, CHOSEN[path]]];
  if (type === 'text') return [[name, `<${place.name}:${sourceOf(path)}>`]];
  if (type === 'uuid') {
    if (name === 'id') place.ids[table] = randomUUID();
    if (name === 'device_id') return [[name, place.deviceId]];
    const known = place.ids[name === 'id' ? table : (names?.split('.')[0] ?? '')];
    return known || !isNullable ? [[name, known ?? randomUUID()]] : [];
  }
  const form = formed(words, place)[path];
  if (form) return [[name, JSON.stringify(form)]];
  if (isNullable || hasDefault) return [];
  if (type === 'timestamptz') return [[name, new Date(Date.now() + 60 * 60_000)]];
  if (type === 'bytea') return [[name, Buffer.from(words)]];
  return [[name, type.startsWith('json') ? '{}' : type === 'bool' ? false : 1]];
}

/** The words of a place that the database holds, with how often each stands there. */
export async function wordsIn(database: Database, { name }: Place): Promise<Map<string, number>> {
  const words = new Map<string, number>();
  for (const table of new Set((await columnsOf(database)).map((column) => column.table))) {
    const { rows } = await sql<{ text: string }>`
      select to_jsonb(row)::text as text from ${sql.table(table)} as row`.execute(database);
    for (const { text } of rows)
      for (const [one] of text.matchAll(new RegExp(`<${name}:[\\w.]+>`, 'g')))
        words.set(one, (words.get(one) ?? 0) + 1);
  }
  return words;
}

/** The columns that name something of a place, each with how many rows do. */
export async function namingOf(database: Database, { ids }: Place): Promise<Map<string, number>> {
  const naming = new Map<string, number>();
  const named = new RegExp(Object.values(ids).join('|'));
  for (const table of new Set((await columnsOf(database)).map((column) => column.table))) {
    const { rows } = await sql<{ row: object }>`
      select to_jsonb(row) as row from ${sql.table(table)} as row`.execute(database);
    for (const [column, value] of rows.flatMap(({ row }) => Object.entries(row)))
      if (named.test(JSON.stringify(value)))
        naming.set(`${table}.${column}`, (naming.get(`${table}.${column}`) ?? 0) + 1);
  }
  return naming;
}
