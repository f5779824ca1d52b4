/*
 * Checks what a chat turn hands to its provider: the website context text, the admitted project
 * run and the two JSON prompts. The context tests vary the files on disk and the customized flag,
 * while the project tests use a fake API that records its requests. One test guards path lengths
 * of the installed core instead.
 */
import { randomUUID } from 'node:crypto';
import { mkdir, mkdtemp, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { bundle } from '../../../content/index.ts';
import { hashOf } from '../../../shared/hash.ts';
import { brightfenProfile, coreIn } from '../runtime-content/index.ts';
import { chatProject, chatProviderPrompts, websiteProviderContext } from './turn-context.ts';

/**
 * A document record still lacking content, content_hash and customized, which the test below adds.
 */
const unfilled = {
  ...{ id: randomUUID(), path: 'trellane.md', title: 'Website', revision: 1 },
  ...{ source_path: null, aliases: [] },
};

test('a reply gets the entry document also where no installed core can be read', async () => {
  const identity = { userId: 'u', orgId: 'o' };
  // Neither folder is expected to exist, so the entry text has to come from the bundle itself.
  const context = await websiteProviderContext('/nowhere', identity, '/nowhere/website', []);
  expect(context.text).toContain(bundle.entrypoint.text);
});

test('a reply reads what somebody wrote of its website, and no template that nobody has filled', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'website-'));
  await mkdir(join(folder, '.trellane/context'), { recursive: true });
  // The hash belongs to the template text, so a file that still says "Unknown" can be recognised
  // as unfilled.
  const template = { ...unfilled, content: 'Unknown', content_hash: hashOf('Unknown') };
  const told = async (customized: boolean, text: string) => {
    await writeFile(join(folder, '.trellane/context/trellane.md'), text);
    const documents = [{ ...template, customized }];
    const identity = { userId: 'u', orgId: 'o' };
    return (await websiteProviderContext('/nowhere', identity, folder, documents)).text;
  };
  // The three cases show that either sign is enough: text that differs from the template, or the
  // customized flag even where the text is the same.
  expect(await told(false, 'Unknown')).not.toContain('Website context from');
  expect(await told(false, 'Edited here')).toContain('trellane.md\n\nEdited here');
  expect(await told(true, 'Unknown')).toContain('trellane.md\n\nUnknown');
});

test('on Windows every program can open the paths of the installed core', () => {
  const data = 'C:\\Users\\a-name-of-20-letters\\AppData\\Roaming\\Brightfen Trellane';
  const profile = brightfenProfile(`${data}\\provider-workspace`, { userId: 'u', orgId: 'o' });
  const lengths = bundle.files.map(({ path }) => join(coreIn(profile), path).length);
  // Classic Windows paths are limited to 260 characters including the closing null, so 259 is the
  // longest that passes. The long user name above leaves room for real ones.
  expect(Math.max(...lengths)).toBeLessThan(260);
});

test('a conversation only gets the website that it belongs to', async () => {
  // The fake API answers every request with website "w", whatever conversation asks.
  const run = { id: 'r', context: { website: { id: 'w' } }, tools: [] };
  const requests: unknown[] = [];
  const api = async (path: string, method?: string, body?: unknown) => {
    requests.push([path, method, body]);
    return run;
  };
  const reply = { incidentId: 'm', startId: 's' };
  const project = (site_id: string | null) => chatProject(api, 'o', { id: 'c', site_id }, reply);
  expect(await project(null)).toBeNull();
  // A conversation without a website must not even send a request; this has to be checked before
  // the next call adds one.
  expect(requests).toEqual([]);
  expect(await project('w')).toEqual(run);
  expect(requests).toEqual([['/api/workspaces/o/chats/c/project-runs', 'POST', reply]]);
  // The run names "w" while the conversation names "other", so the mismatch must reject instead of
  // handing over the run.
  await expect(project('other')).rejects.toThrow(
    'The saved conversation’s website tools could not be admitted.',
  );
});

const turn = {
  website: 'W',
  toolHistory: [{ name: 'read' }],
  conversation: ['first', 'last'],
};
const project = {
  repository: 'r',
  onboarding: null,
  websiteWritesAvailable: true,
  contextEditingAvailable: true,
  secret: 'left out',
};
// An admitted project decides the mode first, then the website id; with neither, the conversation
// is general. SSH changes only the words about the connection.
test.each([
  ['connected-project', project, true, 'w', 'SSH is available through the saved connection.'],
  ['connected-project', project, false, 'w', 'No server SSH connection is attached'],
  ['website-conversation', null, false, 'w', 'This conversation remains bound to the saved'],
  ['general-conversation', null, false, null, 'General conversation: normal native CLI'],
])('the prompt of a %s says what it has', (mode, admitted, ssh, websiteId, words) => {
  const { prompt, continuedPrompt } = chatProviderPrompts(turn, admitted, ssh, 'last', websiteId);
  const record = JSON.parse(prompt);
  expect(record).toMatchObject({ ...turn, mode });
  // The first three keys are those of the turn, so the slice compares what was added, including
  // its order. Without a website the websiteId key is absent, not null.
  expect(Object.keys(record).slice(3)).toEqual(
    websiteId
      ? ['project', 'mode', 'websiteId', 'capabilities']
      : ['project', 'mode', 'capabilities'],
  );
  expect(prompt).toContain(words);
  expect(prompt).not.toContain('left out');
  // The continued prompt keeps the same record but drops the tool history and carries only the
  // newest message, so "first" is not sent again.
  expect(JSON.parse(continuedPrompt)).toEqual({
    ...record,
    toolHistory: [],
    conversation: [{ role: 'user', content: 'last' }],
  });
});
