import { expect, test } from 'vitest';
import { TooManyWords } from '../website-server/index.ts';
import { readLinks } from './links.ts';

/** Of a server that prints this so many times. */
const printing = (words: string, times: number) =>
  readLinks(async () => ({
    output: (async function* () {
      for (let time = 0; time < times; time++) yield Buffer.from(words);
    })(),
    ended: Promise.resolve({ exitCode: 0, stderr: '' }),
  }));

test('the links of a website’s packages are all read, and those without end are not', async () => {
  const path = `wp-content/themes/bakery/node_modules/.pnpm/${'package/'.repeat(10)}`;
  const link = `inside\t./${path}\t/home/bakery/public_html/${path}\n`;
  expect((await printing(link, 25_000))?.leftOut).toHaveLength(25_000);
  await expect(printing(link, Number.POSITIVE_INFINITY)).rejects.toThrow(TooManyWords);
});
