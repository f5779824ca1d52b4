/*
 * Plays a reply's end with real website commands: holdReplyOpen waits for them, then endReply
 * words the result. The helper reply joins both steps and lets a test change a command's state in
 * the middle of the wait.
 */
import { expect, test } from 'vitest';
import { createWebsiteCommands, type WebsiteCommands } from '../website-access/commands/index.ts';
import type { ChannelState } from '../website-access/relay/index.ts';
import { endReply, holdReplyOpen } from './website-commands.ts';

/** A reply that is written while these commands run, and what its text is in the end. */
async function reply(commands: WebsiteCommands, whileWaiting: (() => void)[], stops = false) {
  const stop = new AbortController();
  // Taken before the wait, as the reply's steps would be, so it names commands that may have ended
  // by the time endReply looks.
  const activity = commands.running().map((id) => ({ id, name: '', state: 'running' as const }));
  const shown: string[] = [];
  const waited = await holdReplyOpen({
    commands,
    signal: stop.signal,
    interval: 1,
    // Each shown step runs the next hook, so a command ends while the reply is really waiting for
    // it.
    show({ name, state }) {
      shown.push(`${name}: ${state}`);
      whileWaiting.shift()?.();
      if (stops) stop.abort();
    },
  });
  const { text, changed } = endReply({ text: 'Done.', activity, commands, waited, over: stops });
  return { shown, text, changed };
}

test('a reply stays open until its commands have ended, and says how', async () => {
  const commands = createWebsiteCommands();
  const tell = (id: string, state: ChannelState) => commands.note(id, state, `command ${id}`);
  tell('a', 'running');
  // Failed before the wait began, so it must not spoil the note: the reply waited only for 'a'.
  tell('c', 'failed');
  const waiting = 'Waiting for the website command to finish';
  expect(await reply(commands, [() => tell('a', 'complete')])).toEqual({
    shown: [`${waiting}: running`, `${waiting}: complete`],
    text: 'Done.\n\nThis reply was written while a website command was still running. Trellane kept the reply open until the command ended, and it finished without an error.',
    changed: [],
  });
  tell('a', 'running');
  tell('b', 'running');
  // Both end within one hook, and the single failure is enough to change the wording for the two.
  const both = () => {
    tell('a', 'complete');
    tell('b', 'failed');
  };
  const { text } = await reply(commands, [both]);
  expect(text).toContain('the result of at least one could not be confirmed as successful');
});

// No hook ends the command. The first shown step triggers the stop, and although 'a' still runs,
// nothing is changed or added.
test('a stopped reply keeps its text, and its commands as they are', async () => {
  const commands = createWebsiteCommands();
  commands.note('a', 'running', 'wp import');
  const { shown, text, changed } = await reply(commands, [], true);
  expect([shown.at(-1), text, changed]).toEqual([
    'Waiting for the website command to finish: failed',
    'Done.',
    [],
  ]);
});
