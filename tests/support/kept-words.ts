import type { Page } from 'playwright-core';
import { expect } from 'vitest';

/** All that people have typed in this browser and neither sent nor saved, as it lies on the disk. */
const keptIn = (page: Page) =>
  page.evaluate(
    () =>
      new Promise<string[]>((resolve, reject) => {
        const opening = indexedDB.open('trellane-words');
        opening.onerror = () => reject(opening.error);
        opening.onsuccess = () => {
          const { result: database } = opening;
          const all = database.transaction('words').objectStore('words').getAll();
          all.onsuccess = () => {
            database.close();
            resolve(all.result.map(({ text }) => text));
          };
        };
      }),
  );

export const untilKept = (page: Page, words: string) =>
  expect.poll(async () => (await keptIn(page)).join('\n')).toContain(words);

export const untilForgotten = (page: Page, words: string) =>
  expect.poll(async () => (await keptIn(page)).join('\n')).not.toContain(words);
