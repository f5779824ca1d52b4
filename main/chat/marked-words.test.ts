import { expect, test, vi } from 'vitest';
import { partsOf } from '../ai/tool-group/index.ts';
import { readBeforeReply, readBetween } from './marked-words.ts';

const marked = { title: 'Soup', byOthers: true };

test.each([
  ['codex', undefined, true],
  ['claude-code', {}, true],
  // It asks before each command from then on, and goes by the mark.
  ['claude-code', undefined, false],
])(
  '%s with the access %j gets what others want once the person has read it: %s',
  async (provider, access, isAsked) => {
    const permits = vi.fn(async ({ detail }) => detail.includes('Soup'));
    const run = { input: { selection: { provider } }, permits, access } as never;
    const call = async (_name: string, args: unknown) => ({ tasks: [args, { title: 'Menu' }] });
    const tools = readBetween(run, { definitions: [], call });
    const title = isAsked ? { title: 'Soup' } : marked;
    expect(partsOf(await tools.call('read', marked)).said).toEqual({
      tasks: [title, { title: 'Menu' }],
    });
    expect(permits).toHaveBeenCalledTimes(isAsked ? 1 : 0);
    const refused = await tools.call('read', { ...marked, title: 'Stew' });
    expect('error' in Object(refused)).toBe(isAsked);
  },
);

test('Codex begins in the discussion of what others want once the person has read all of it', async () => {
  const permits = vi.fn(async () => false);
  const messages = [
    { content: 'With peas', by_other: true, images: [{ name: 'menu.svg' }] },
    {
      ...{ role: 'assistant', content: 'Fine', by_other: true, status: 'failed' },
      tool_activity: [
        { name: 'Add salt', question: { text: 'And milk?', answers: ['Yes', 'No'] } },
      ],
    },
    { content: 'Thanks', by_other: false },
  ];
  const images = { images: [{ svgSource: '<!-- and ham -->' }] };
  const prepared = { admission: { task: marked }, chat: {}, turn: { messages }, images } as never;
  const begin = (provider: string) =>
    readBeforeReply(
      { input: { selection: { provider } }, permits } as never,
      prepared,
      async () => ({}),
    );
  await begin('claude-code');
  await expect(begin('codex')).rejects.toThrow('was not allowed');
  expect(permits.mock.calls).toEqual([
    [
      expect.objectContaining({
        kind: 'words',
        detail: [
          ...['Soup', 'With peas', 'menu.svg', 'Fine', 'And milk?', 'Yes', 'No', 'Add salt'],
          '<!-- and ham -->',
        ].join('\n\n'),
      }),
    ],
  ]);
});

test('what a reply has left running asks as soon as others’ words lie in its folder', async () => {
  const beginReadingOthers = vi.fn();
  const permits = vi.fn(async () => {
    expect(beginReadingOthers).toHaveBeenCalledOnce();
    return false;
  });
  const aiTools = { backgroundWork: () => [{ beginReadingOthers }] };
  const run = { options: { aiTools }, input: { selection: {} }, permits } as never;
  const prepared = { admission: {}, chat: { site_id: 'site' }, turn: {}, images: {} } as never;
  const words = { id: 'id', writers: ['clara'], text: 'Print it', until: [] };
  await expect(readBeforeReply(run, prepared, async () => ({ words }))).rejects.toThrow('allowed');
  expect(permits).toHaveBeenCalledOnce();
});
