import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import type { AxeResults, RunOptions } from 'axe-core';
import type { Page } from 'playwright-core';

const axe = readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8');

export interface Look {
  /** Parts of the page that are not looked at. */
  exclude?: string[];
  rules?: RunOptions['rules'];
}

/** What somebody who can't see the page, or has no mouse, would stumble over. */
export async function axeFaults(page: Page, { exclude = [], rules = {} }: Look = {}) {
  // Colours count once they stand still. What turns for ever has none that matter, nor has what moves with a scroll bar.
  await page.waitForFunction(() =>
    document
      .getAnimations()
      .every(
        ({ effect, playState, timeline }) =>
          playState !== 'running' ||
          timeline !== document.timeline ||
          effect?.getComputedTiming().endTime === Number.POSITIVE_INFINITY,
      ),
  );
  await page.evaluate(axe);
  const { violations } = await page.evaluate(
    ([context, options]) =>
      (window as never as { axe: { run: (...how: object[]) => Promise<AxeResults> } }).axe.run(
        context,
        options,
      ),
    [{ exclude }, { rules }] as const,
  );
  return violations.map(({ id, nodes }) => `${id}: ${nodes.map(({ html }) => html)}`);
}
