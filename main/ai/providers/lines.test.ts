import { expect, test } from 'vitest';
import { jsonLineReader } from './lines.ts';

test('lines and characters arrive whole, however the output is cut', () => {
  const output = Buffer.from('{"text":"Grüße 👋"}\nno JSON\n[1]\n{"text":"end"}\n{"text":"cut');
  for (const size of [1, 2, 3, 7, output.length]) {
    const read: unknown[] = [];
    const take = jsonLineReader((value) => read.push(value.text));
    for (let from = 0; from < output.length; from += size) take(output.subarray(from, from + size));
    expect(read).toEqual(['Grüße 👋', 'end']);
  }
});
