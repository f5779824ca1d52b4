import { forSearchEngines, readable } from '../../cloud/read-tools/page-text.ts';
import { AGENTS, agentSource } from '../../cloud/website-agents/definitions.ts';
import { bundle } from '../../content/index.ts';
import { firstPrompt } from '../../main/actions/runner/prompt.ts';
import { inParts, partsOf } from '../../main/ai/tool-group/index.ts';

const SKILLS = 'system-skills';

/** For the work that agents do most: its document, and how many characters of it they may have to read, and to write again. */
const WORK: [work: string, document: string, read: number, written: number][] = [
  ['an update', `${SKILLS}/brightfen-project/update.md`, 4500, 600],
  ['a closing', `${SKILLS}/brightfen-project/closing.md`, 2200, 350],
  ['a restore', `${SKILLS}/brightfen-project/way-back.md`, 9000, 1000],
  ['a list of who can get in', `${SKILLS}/brightfen-project/ways-in.md`, 3300, 60],
  ['a security look', 'brightfen-skills/brightfen-wordpress-security/recipes/run.md', 5200, 200],
  ['a copy of the database', 'trellane-website-template/.trellane/backup.md', 7400, 300],
  ['a connection check', `${SKILLS}/brightfen-add-website/verify-production-draft.md`, 900, 150],
  [
    'a child theme',
    `${SKILLS}/brightfen-git/providers/github/new-repository-from-theme.md`,
    5200,
    200,
  ],
];
/** Of any other document. */
const MOST_WRITTEN = 1000;

/**
 * What agents read and write costs people minutes and a part of their AI's limit, each time. These are characters and no
 * times, so `npm test` holds them as well.
 */
export async function measure() {
  const ofWork = WORK.flatMap(([work, path, read, written]) => [
    {
      name: `characters that an agent reads for ${work}, in ${path}`,
      ratio: textOf(path).length,
      limit: read,
    },
    {
      name: `characters that it writes again for ${work}`,
      ratio: commandsOf(path),
      limit: written,
    },
  ]);
  const [longest = ''] = bundle.files
    .map(({ path }) => path)
    .sort((one, other) => commandsOf(other) - commandsOf(one));
  return [
    ...ofWork,
    {
      name: `characters in the longest commands that an agent writes again, of ${longest}`,
      ratio: commandsOf(longest),
      limit: MOST_WRITTEN,
    },
    {
      name: 'characters that an agent reads first of a weekly look',
      ratio: Math.max(...AGENTS.map(lookOf)),
      limit: 7000,
    },
    {
      name: 'characters that an agent reads of a page builder’s page, up to its last word',
      ratio: await readOf(PAGE),
      limit: 6000,
    },
    {
      name: 'characters that it reads of the same page for what search engines go by',
      ratio: JSON.stringify(forSearchEngines(PAGE, new URL('https://bakery.example'))).length,
      limit: 1100,
    },
  ];
}

function textOf(path: string): string {
  const file = bundle.files.find((one) => one.path === path);
  if (!file) throw new Error(`There is no document ${path} any more.`);
  return file.text;
}

/** What begins a look by one of the website’s agents. Its procedures lie in a folder, to be read when they are needed. */
const lookOf = (agent: (typeof AGENTS)[number]) => {
  const source = agentSource(agent, { parameters: {}, extraContext: '' });
  return firstPrompt({ task: { phase: 'generate', source }, ran: [] } as never, []).length;
};

/** The longest that stand there to be run. */
const commandsOf = (path: string) =>
  Math.max(
    0,
    ...[...textOf(path).matchAll(/^```bash\n(.*?)^```/gms)].map(([, block = '']) => block.length),
  );

/** With 4,000 characters of words among 100,000 others. */
const PAGE = `<!DOCTYPE html><html><head><title>Bakery</title><style>${'.row { margin: 0 auto }\n'.repeat(1000)}</style></head><body>${`
<div class="row row-7 has-columns" id="row-7" data-settings='{"animation":"none","background":"classic"}'>
  <div class="column column-50"><div class="widget widget-text" data-id="7a1f" data-element="widget">
    <h2 class="title size-default"><span>Bread of today</span></h2>
    <svg viewBox="0 0 24 24"><path d="${'M12 2 L3 9 '.repeat(60)}"/></svg>
    <p class="text">Rye, spelt and wheat, baked before seven, and still warm when we open.</p>
  </div></div>
</div>`.repeat(45)}<script>${'track( "view" );\n'.repeat(1000)}</script></body></html>`;

/** What its agent gets at first, which holds all that people read there. */
async function readOf(page: string) {
  const tools = inParts({ definitions: [], call: async () => readable(page, 'text/html') });
  return partsOf(await tools.call('website_http', {})).text.length;
}
