import { type Browser, type BrowserContext, chromium } from 'playwright-core';
import { UNSEEN_FEATURES } from '../../stand-ins/browser-features.ts';

/** Only the last switch of this kind counts, so this holds what the first one had for a page like ours. */
const NOT_OURS = [...UNSEEN_FEATURES, 'PaintHolding', 'HttpsUpgrades'];

/** A browser for pages of ours alone. */
export async function launchBrowser() {
  const browser = await chromium.launch({
    executablePath: process.env.TRELLANE_HEADLESS_SHELL,
    args: [`--disable-features=${NOT_OURS.join()}`],
  });
  return patient(browser);
}

/** A busy computer takes its time: waiting for its pages ends only what has failed. */
export function patient(browser: Browser) {
  const wait = (context: BrowserContext) => context.setDefaultTimeout(60_000);
  browser.contexts().forEach(wait);
  return browser.on('context', wait);
}
