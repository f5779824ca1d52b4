/*
 * Drives a Thread with a scripted answer and checks its queue, its busy state and what it does
 * when a joined reply has already ended. The script yields one text per message and then waits
 * until the test calls end(), which settles the oldest open reply. The last test covers
 * singlePress alone, with a clock that it moves by hand.
 */
import { expect, test, vi } from 'vitest';
import { type ReplyOutcome, type ReplyUpdate, ResponseEnded } from './messages.ts';
import { singlePress } from './single-press.ts';
import { type Answer, Thread } from './thread.ts';

const moment = () => new Promise((resolve) => setTimeout(resolve));

/** A thread whose replies the test writes, one after the other. */
function conversation() {
  const replies: ((outcome: ReplyOutcome | Error) => void)[] = [];
  const answered: string[] = [];
  const answer: Answer = async function* ({ message }) {
    answered.push(message.text);
    const update: ReplyUpdate = { text: `To ${message.text}` };
    yield update;
    const outcome = await new Promise<ReplyOutcome | Error>((resolve) => replies.push(resolve));
    if (outcome instanceof Error) throw outcome;
    return outcome;
  };
  const onEndedElsewhere = vi.fn();
  const thread = new Thread([], answer, onEndedElsewhere);
  return {
    thread,
    answered,
    onEndedElsewhere,
    async end(outcome: ReplyOutcome | Error) {
      // The answer registers its resolver after its first update has been read, so without this
      // pause shift() could find nothing to settle.
      await moment();
      replies.shift()?.(outcome);
      await moment();
    },
    texts: () => thread.getState().messages.map(({ text }) => text),
  };
}

test('messages wait for their turn, also after a stopped reply', async () => {
  const { thread, end, texts, answered } = conversation();
  const busy: boolean[] = [];
  thread.subscribe(() => busy.push(thread.getState().isRunning));
  thread.send('one');
  thread.send('two');
  thread.send('three');
  thread.send('four');
  const waiting = thread.getState().queue.find(({ text }) => text === 'three');
  thread.removeQueued(waiting?.id ?? '');
  await end({ kind: 'stopped' });
  expect(texts()).toEqual(['one', 'To one', 'two', 'To two']);
  await end({ kind: 'complete' });
  await end({ kind: 'failed', error: 'No.' });
  expect(answered).toEqual(['one', 'two', 'four']);
  expect(thread.getState()).toMatchObject({ isRunning: false, queue: [] });
  // The first notification comes from adding `one`, before the reply makes the thread busy, so the
  // search starts at 1. From there, the first idle state has to be the last notification: the
  // thread was never idle between two replies.
  expect(busy.indexOf(false, 1)).toBe(busy.length - 1);
});

test('a reply that ended elsewhere leaves no trace and has the messages read again', async () => {
  const { thread, end, texts, onEndedElsewhere } = conversation();
  // join() needs a question as the last message of the talk, and reset() provides it.
  thread.reset([{ role: 'user', id: 'm1', text: 'one', images: [], savedImages: [] }]);
  thread.join();
  await end(new ResponseEnded());
  expect(texts()).toEqual(['one']);
  expect(onEndedElsewhere).toHaveBeenCalled();
});

test('one intention stops one reply', () => {
  let now = 1000;
  const press = singlePress(() => now);
  expect(press.first()).toBe(true);
  now += 300;
  expect(press.first()).toBe(false);
  now += 250;
  // The reply begins at 1550 and moves the start of the 500 ms span there. The press at 1850 is
  // 850 after the one that counted but 300 after the new start, so it is ignored; the one at 2150
  // counts.
  press.started();
  now += 300;
  expect(press.first(), 'a late press, meant for the reply before').toBe(false);
  now += 300;
  expect(press.first()).toBe(true);
});
