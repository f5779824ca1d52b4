import { chromium } from 'playwright-core';
import { UNSEEN_FEATURES } from '../../stand-ins/browser-features.ts';

/** Only the last switch of this kind counts, so this holds what the first one had for a page like ours. */
const NOT_OURS = [...UNSEEN_FEATURES, 'PaintHolding', 'HttpsUpgrades'];

/** A browser for pages of ours alone. */
export const launchBrowser = () =>
  chromium.launch({
    executablePath: process.env.TRELLANE_HEADLESS_SHELL,
    args: [`--disable-features=${NOT_OURS.join()}`],
  });
