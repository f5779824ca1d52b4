import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import problems from './en/problems.ts';

const root = new URL('..', import.meta.url).pathname;
const code = ['main', 'cloud', 'shared']
  .flatMap((folder) =>
    readdirSync(join(root, folder), { recursive: true, encoding: 'utf8' })
      .filter((name) => name.endsWith('.ts') && !name.endsWith('.test.ts'))
      .map((name) => readFileSync(join(root, folder, name), 'utf8')),
  )
  .join('\n')
  .replaceAll("\\'", "'");

/** What is said of many things has their names put in. */
const aboutAnything = /^This .+?(?= is not available\. It may| was changed elsewhere\. Reload it)/;

test('every problem that can be told in Ukrainian is still told in these words', () => {
  const unsaid = Object.values<string>(problems).filter((sentence) =>
    sentence
      .replace(aboutAnything, '')
      .split(/\{\w+\}/)
      .some((part) => !code.includes(part)),
  );
  expect(unsaid).toEqual([]);
});
