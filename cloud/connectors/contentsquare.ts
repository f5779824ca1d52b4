/*
 * Lets a person use Contentsquare's tools through their own connected account, as far as those
 * tools only read. Listing and calling both run inside connected, which finds the account, opens a
 * client for this one piece of work and closes it afterwards. Requests carry the account's access
 * through fetcherOf, and one time limit covers connecting and the work together.
 */
import type { Client } from '@modelcontextprotocol/sdk/client/index.js';
import type { Tool } from '@modelcontextprotocol/sdk/types.js';
import { CONTENTSQUARE_TOOLS } from '../../shared/outside-origins.ts';
import { Refusal } from '../http/refusal.ts';
import type { Services } from '../http/route.ts';
import type { Access } from '../rights/index.ts';
import { fetcherOf } from './access.ts';
import { ownAccount } from './own-connections.ts';

type Person = { userId: string; access: Access };

/** The desktop waits for 20 seconds. */
const PATIENCE = 18_000;

/** What Contentsquare lets the person read. Tools that change something there don't exist for us. */
export const contentsquareTools = (services: Services, person: Person) =>
  connected(services, person, async (client, options) => ({
    tools: await readingTools(client, options),
  }));

export const readContentsquare = (
  services: Services,
  person: Person,
  { tool, arguments: args }: { tool: string; arguments: Record<string, unknown> },
) =>
  connected(services, person, async (client, options) => {
    // The list is fetched anew before each call, so a tool that has lost its read-only mark is
    // refused with 400 before anything is sent to it.
    if (!(await readingTools(client, options)).some(({ name }) => name === tool))
      throw new Refusal(400, 'This connector tool is not allowed.');
    return client.callTool({ name: tool, arguments: args }, undefined, options);
  });

interface Options {
  signal: AbortSignal;
}

/** The time limit ends a list that never does. */
export async function readingTools(client: Pick<Client, 'listTools'>, options: Options) {
  const found: Tool[] = [];
  let cursor: string | undefined;
  do {
    const { tools, nextCursor } = await client.listTools({ cursor }, options);
    // A missing hint counts as no: the tool has to say true itself.
    found.push(...tools.filter(({ annotations }) => annotations?.readOnlyHint === true));
    cursor = nextCursor;
  } while (cursor);
  return found;
}

async function connected<Result>(
  services: Services,
  person: Person,
  work: (client: Client, options: Options) => Promise<Result>,
): Promise<Result> {
  const account = await ownAccount(services.database, person, 'hotjar');
  if (!account) throw new Refusal(409, 'Connect Contentsquare first.');
  // The service starts without them.
  const [{ Client }, { StreamableHTTPClientTransport }] = await Promise.all([
    import('@modelcontextprotocol/sdk/client/index.js'),
    import('@modelcontextprotocol/sdk/client/streamableHttp.js'),
  ]);
  const client = new Client({ name: 'trellane', version: '1.0.0' });
  const transport = new StreamableHTTPClientTransport(new URL(CONTENTSQUARE_TOOLS), {
    fetch: fetcherOf(services, account.id),
  });
  // The clock starts here, not with each request: if connecting takes 5 seconds, 13 are left for
  // the list and the call.
  const options = { signal: AbortSignal.timeout(PATIENCE) };
  try {
    await client.connect(transport, options);
    return await work(client, options);
  } catch (error) {
    // A refusal, such as the 400 for a tool that is not allowed, keeps its own status and words.
    // Other errors become a 503, with their message only in the log.
    if (error instanceof Refusal) throw error;
    console.error('Contentsquare:', error instanceof Error ? error.message : '');
    throw new Refusal(503, 'Contentsquare could not answer. Try again later.');
  } finally {
    await client.close();
  }
}
