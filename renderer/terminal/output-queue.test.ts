/*
 * Drives the queue with a drawing function that records each text and holds back its completion
 * callback until finishAll runs, so that pieces pile up as before a slow screen. Each piece is its
 * number padded to 100,000 characters, which Number reads back.
 */
import { expect, test } from 'vitest';
import { createOutputQueue } from './output-queue.ts';

test('all of a usual output is drawn in order, and of a flood its end', () => {
  const drawn: string[] = [];
  const finish: (() => void)[] = [];
  const queue = createOutputQueue((text, done) => {
    drawn.push(text);
    finish.push(done);
  });
  const finishAll = () => {
    for (let done = finish.shift(); done; done = finish.shift()) done();
  };
  const piece = (number: number) => `${number}`.padEnd(100_000);
  const write = (count: number) => {
    for (let number = 0; number < count; number++) queue.write(piece(number));
    finishAll();
    return drawn.splice(0).map(Number);
  };

  // Eleven pieces go under way at once; the other nineteen wait with 1,900,000 characters, under
  // the 2,097,152 above which text is dropped.
  const usual = Array.from({ length: 30 }, (_, number) => number);
  expect(write(30)).toEqual(usual);

  const flood = write(1000);
  expect(flood.length).toBeLessThan(50);
  expect(flood.slice(-10)).toEqual([990, 991, 992, 993, 994, 995, 996, 997, 998, 999]);

  // A piece with a callback is kept through the flood, so its callback runs exactly once.
  let told = 0;
  queue.write('kept output', () => told++);
  write(1000);
  expect(told).toBe(1);
});
