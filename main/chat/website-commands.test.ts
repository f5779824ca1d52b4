import { expect, test } from 'vitest';
import type { ToolActivityStep } from '../../shared/runs/index.ts';
import { endReply, holdReplyOpen } from './website-commands.ts';

const command = (id: string, state: ToolActivityStep['state'] = 'running') => ({
  id,
  name: 'SSH command',
  state,
});

/** A reply that is written while these commands run, and what its text is in the end. */
async function reply(commands: ToolActivityStep[], whileWaiting: (() => void)[], stops = false) {
  const stop = new AbortController();
  const activity = [...commands];
  const shown: string[] = [];
  const waited = await holdReplyOpen({
    activity,
    commandOf: (id) => `command ${id}`,
    signal: stop.signal,
    interval: 1,
    show({ name, state }) {
      shown.push(`${name}: ${state}`);
      whileWaiting.shift()?.();
      if (stops) stop.abort();
    },
  });
  const { text, changed } = endReply({ text: 'Done.', activity, waited, over: stops });
  return { shown, text, changed };
}

test('a reply stays open until its commands have ended, and says how', async () => {
  const first = command('a');
  const second = command('b');
  const ends = (step: ToolActivityStep, state: ToolActivityStep['state']) => () => {
    step.state = state;
  };
  const waiting = 'Waiting for the website command to finish';
  expect(await reply([first, command('c', 'failed')], [ends(first, 'complete')])).toEqual({
    shown: [`${waiting}: running`, `${waiting}: complete`],
    text: 'Done.\n\nThis reply was written while a website command was still running. Trellane kept the reply open until the command ended, and it finished without an error.',
    changed: [],
  });
  const both = () => {
    ends(first, 'complete')();
    ends(second, 'failed')();
  };
  first.state = 'running';
  const { text } = await reply([first, second], [both]);
  expect(text).toContain('the result of at least one could not be confirmed as successful');
});

test('a stopped reply keeps its text, and its commands as they are', async () => {
  const { shown, text, changed } = await reply([command('a')], [], true);
  expect([shown.at(-1), text, changed]).toEqual([
    'Waiting for the website command to finish: failed',
    'Done.',
    [],
  ]);
});
