/*
 * Checks when others' words may reach an AI: readBetween guards the answers of a tool,
 * readBeforeReply what is there before the reply begins. Both get run and prepared objects cut
 * down to the fields these paths read, hence the casts to never. The permits mock gives the
 * person's answer, and the detail passed to it shows exactly which texts were asked about. Where
 * texts are remembered, a real createReadWords does it in a temporary folder.
 */
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { partsOf } from '../ai/tool-group/index.ts';
import { readBeforeReply, readBetween } from './marked-words.ts';
import { createReadWords } from './read-words.ts';

const marked = { title: 'Soup', byOthers: true };
/**
 * The outer call makes the folder, and each inner call a new reader over it, so what two readers
 * share has to come from disk.
 */
const onThisComputer = () => {
  const folder = mkdtempSync(join(tmpdir(), 'people-'));
  return () => createReadWords((userId) => join(folder, userId));
};
const reader = () => ({
  options: { readWords: onThisComputer()() },
  reservation: { person: { userId: 'robin' } },
  reporter: { showStep: vi.fn() },
});

// Only the last row goes by the marks: not codex, no access and no Action. The empty objects count
// as present, since the code tests only whether they are truthy.
test.each([
  ['codex', undefined, null, true],
  ['claude-code', {}, null, true],
  // Others read its reply.
  ['claude-code', undefined, {}, true],
  // It asks before each command from then on, and goes by the mark.
  ['claude-code', undefined, null, false],
])(
  '%s with the access %j and the Action %j gets what others want once the person has read it: %s',
  async (provider, access, task, isAsked) => {
    // Agrees to Soup and declines Stew, so one run shows both answers.
    const permits = vi.fn(async ({ detail }) => detail.includes('Soup'));
    const run = { ...reader(), input: { selection: { provider } }, permits, access } as never;
    const call = async (_name: string, args: unknown) => ({ tasks: [args, { title: 'Menu' }] });
    const prepared = { admission: { task } } as never;
    const tools = readBetween(run, prepared, { definitions: [], call });
    // Once the person has agreed, the mark is taken off, even inside the list. An AI that goes by
    // marks gets the answer unchanged, as it needs the mark to know when to ask.
    const title = isAsked ? { title: 'Soup' } : marked;
    expect(partsOf(await tools.call('read', marked)).said).toEqual({
      tasks: [title, { title: 'Menu' }],
    });
    expect(permits).toHaveBeenCalledTimes(isAsked ? 1 : 0);
    // A new title, so the yes to Soup does not cover it. Where the person is asked, the refusal
    // becomes an error result; in the last row the marked answer still passes.
    const refused = await tools.call('read', { ...marked, title: 'Stew' });
    expect('error' in Object(refused)).toBe(isAsked);
  },
);

test('an AI begins in the discussion of what others want once the person has read all of it', async () => {
  // Always declines, so begin throws in each case and nothing is remembered as read.
  const permits = vi.fn(async () => false);
  const messages = [
    { id: 'peas', content: 'With peas', by_other: true, images: [{ name: 'menu.svg' }] },
    {
      id: 'fine',
      ...{ role: 'assistant', content: 'Fine', by_other: true, status: 'failed' },
      tool_activity: [
        { name: 'Add salt', question: { text: 'And milk?', answers: ['Yes', 'No'] } },
      ],
    },
    { id: 'thanks', content: 'Thanks', by_other: false },
  ];
  // Both messages have a drawing, but that of 'thanks' must stay out of the question because the
  // message is not by others.
  const drawings = ['peas', 'thanks'].map((messageId) => ({ messageId, svgSource: messageId }));
  const begin = (unread?: object) => {
    const task = { ...marked, unread };
    const prepared = { admission: { task }, chat: {}, turn: { messages } };
    return readBeforeReply(
      { ...reader(), input: {}, permits } as never,
      { ...prepared, images: { images: drawings } } as never,
      async () => ({}),
    );
  };
  const [peas, fine] = [
    ['With peas', 'menu.svg'],
    ['Fine', 'And milk?', 'Yes', 'No', 'Add salt'],
  ];
  // Without unread, parsing falls back to the order and all messages. An empty list leaves the
  // order alone, and ['fine'] without the order leaves out the title, the other message and its
  // drawing.
  for (const [unread, words] of [
    [undefined, ['Soup', ...peas, ...fine, 'peas']],
    [{ isOrder: true, messages: [] }, ['Soup']],
    [{ isOrder: false, messages: ['fine'] }, fine],
  ] as const) {
    await expect(begin(unread)).rejects.toThrow('was not allowed');
    const detail = words.join('\n\n');
    expect(permits).toHaveBeenLastCalledWith(expect.objectContaining({ kind: 'words', detail }));
  }
});

test('what a reply has left running asks as soon as others’ words lie in its folder', async () => {
  const [beginReadingOthers, endReadingOthers] = [vi.fn(), vi.fn()];
  // Looks at the moment of asking: work left running must already have been told of the words, and
  // not yet that reading is over.
  const permits = vi.fn(async () => {
    expect(beginReadingOthers).toHaveBeenCalledOnce();
    expect(endReadingOthers).not.toHaveBeenCalled();
    return false;
  });
  const aiTools = { backgroundWork: () => [{ beginReadingOthers, endReadingOthers }] };
  const run = { options: { aiTools }, input: { selection: {} }, permits } as never;
  const prepared = { admission: {}, chat: { site_id: 'site' }, turn: {}, images: {} } as never;
  const words = { id: 'id', writers: ['clara'], text: 'Print it', until: [] };
  const begin = () => readBeforeReply(run, prepared, async () => ({ words }));
  await expect(begin()).rejects.toThrow('allowed');
  // A no throws out of the callback before endReadingOthers is reached.
  expect(endReadingOthers).not.toHaveBeenCalled();
  // Replaces the checks above too; beginReadingOthers is called a second time now, so expecting
  // one call would fail.
  permits.mockResolvedValue(true);
  await begin();
  expect(endReadingOthers).toHaveBeenCalledWith(['Print it']);
});

test('people read each text once, whichever conversation and day brings it, and nothing that is none', async () => {
  const permits = vi.fn(async () => true);
  const startedAnew = onThisComputer();
  const call = async (_name: string, args: unknown) => args;
  const told = async (args: object, userId = 'robin') => {
    // A new reader for each call, as after a restart; only the folder carries over what was read.
    const options = { readWords: startedAnew() };
    const run = { options, reservation: { person: { userId } }, permits };
    const input = { selection: { provider: 'codex' } };
    const tools = readBetween({ ...run, input } as never, {} as never, { definitions: [], call });
    await tools.call('read', args);
    // The defaults turn "was not asked" into undefined instead of a failed destructuring.
    const [[{ detail = undefined } = {}] = []] = permits.mock.calls as unknown as [
      { detail?: string }?,
    ][];
    // Clears the recorded calls but keeps the answer; otherwise the next call would read this
    // detail again.
    permits.mockClear();
    return detail;
  };
  const task = { id: '592ede2e-cadb-4f4e-a9e6-5ca21b4b92af', status: 'backlog', revision: 1 };
  const byClara = { ...task, title: 'Soup', details: 'Hot', byOthers: true };
  expect(await told({ tasks: [byClara, { title: 'Menu' }] })).toBe('Soup\n\nHot');
  // Soup and Hot have been read, and a plain status such as 'queued' is not put before the person.
  expect(await told({ tasks: [{ ...byClara, status: 'queued' }] })).toBeUndefined();
  // What was read is remembered per person, so june is asked about the same texts.
  expect(await told(byClara, 'june')).toBe('Soup\n\nHot');
  const delivery = { mode: 'production', stage: 'production' };
  const skill = { instructions: '# Do exactly that' };
  const more = { details: 'With peas', delivery, source: { kind: 'conversation', skill } };
  // Of all that is added only the new details are asked about, not the delivery values or the
  // skill's instructions.
  expect(await told({ ...byClara, ...more })).toBe('With peas');
  expect(await told({ ...byClara, details: 'Cold' })).toBe('Cold');
  // A status outside the usual values counts as words, and so does the name of an unknown field,
  // since the AI would read both.
  expect(await told({ ...byClara, status: 'Read it', source: { 'Print it': 1 } })).toBe(
    'Read it\n\nPrint it',
  );
});
