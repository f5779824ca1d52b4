import { parsedJson } from '../../shared/parsed.ts';
import type { Turn } from './behaviour.ts';
import { readPrompt } from './prompt.ts';

const PROVIDERS: Record<string, string> = {
  'google analytics': 'google-analytics',
  'google search console': 'google-search-console',
  figma: 'figma',
};
const ORDER = new RegExp(`^Set up (${Object.keys(PROVIDERS).join('|')})\\b`, 'i');
const DESIGN = /https:\/\/www\.figma\.com\/design\/(\w+)\S*?node-id=(\d+)-(\d+)/;

interface Status {
  connectors: { provider: string; accounts: { id: string; label: string }[]; settings: string }[];
  pendingProposal: { proposalId: string } | null;
}
type Refused = { error?: { message: string } };

const asking = (turn: Turn) => async (name: string, fields: object) => {
  const { text } = await turn.callAppTool(name, fields);
  return parsedJson(text);
};

/** Reads the design behind a link that the person gave, and looks at its picture. */
export async function describeDesign(turn: Turn, message: string): Promise<boolean> {
  const [url, fileKey, page, node] = DESIGN.exec(message) ?? [];
  if (!url || !(await turn.appTools()).some((name) => name.endsWith('figma_read_design')))
    return false;
  const { text } = await turn.callAppTool('figma_read_design', { url });
  const read = parsedJson(text) as { error?: string; result?: { content?: { text: string }[] } };
  const names = read.result?.content?.flatMap(({ text }) =>
    [...text.matchAll(/name="([^"]+)"/g)].map(([, name]) => name),
  );
  if (!names) turn.say(read.error ?? text);
  else {
    const { pictures = [] } = await turn.callAppTool('figma_mcp_read', {
      tool: 'get_screenshot',
      arguments: { fileKey, nodeId: `${page}:${node}` },
    });
    const png = Buffer.from(pictures[0] ?? '', 'base64');
    const seen = png.length
      ? `I see it ${png.readUInt32BE(16)} by ${png.readUInt32BE(20)} pixels large.`
      : 'I see no picture of it.';
    turn.say(`The design holds: ${names.join(', ')}. ${seen}`);
  }
  return true;
}

/** Proposes an account and a property for the website, and saves them when the person says yes. */
export async function chooseAccount(turn: Turn, message: string): Promise<boolean> {
  const ask = asking(turn);
  if (/^yes\b/i.test(message) && ORDER.test(turn.earlier.at(-1) ?? '')) {
    const { pendingProposal } = (await ask('connector_status', {})) as Status;
    const { proposalId = '' } = pendingProposal ?? {};
    const saved = (await ask('connector_confirm_binding', { proposalId })) as Refused;
    turn.say(saved.error?.message ?? 'This website uses it from now on.');
    return true;
  }
  const [, name = ''] = ORDER.exec(message) ?? [];
  const provider = PROVIDERS[name.toLowerCase()];
  if (!provider) return false;
  const { connectors } = (await ask('connector_status', {})) as Status;
  const entry = connectors.find((connector) => connector.provider === provider);
  const account = entry?.accounts[0];
  if (!entry || !account) {
    turn.say(`${name} has no connected account.`);
    return true;
  }
  const search = readPrompt(turn.prompt).website?.name ?? '';
  const choice = { provider, accountId: account.id };
  const found =
    entry.settings === 'single-resource'
      ? ((await ask('connector_list_resources', { ...choice, search })) as {
          items: { id: string; name: string }[];
        })
      : undefined;
  const property = found?.items[0];
  const proposed = (await ask('connector_propose_binding', {
    ...choice,
    ...(property && { resourceId: property.id }),
  })) as Refused & { alreadySaved?: boolean };
  const what = property ? `${account.label} with ${property.name}` : account.label;
  const said = proposed.alreadySaved
    ? `This website uses ${what} already.`
    : `I propose ${what}. Shall I save that?`;
  turn.say(proposed.error?.message ?? said);
  return true;
}
