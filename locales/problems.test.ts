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

/** With the sentences that several others end with. */
const sentences = new Map(
  [...code.matchAll(/const ([A-Z_]+) =\s*'([^']*)'/g)].map(([, name, text]) => [name, text]),
);
const said = code.replace(/\$\{([A-Z_]+)\}/g, (whole, name) => sentences.get(name) ?? whole);

/** What is said of many things has their names put in. */
const aboutAnything = /^This .+?(?= is not available\. It may| was changed elsewhere\. Reload it)/;

test('every problem that can be told in Ukrainian is still told in these words', () => {
  const unsaid = Object.values<string>(problems).filter((sentence) =>
    sentence
      .replace(aboutAnything, '')
      .split(/\{\w+\}/)
      .some((part) => !said.includes(part)),
  );
  expect(unsaid).toEqual([]);
});
