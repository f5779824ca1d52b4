import { expect, test } from 'vitest';
import { windowChrome } from './chrome.ts';

test.each([
  ['a Mac', { systemName: 'darwin', packaged: true }, 'hiddenInset', true],
  ['Windows', { systemName: 'win32', packaged: true }, 'default', false],
  ['Linux that shows a Mac’s', { systemName: 'linux', packaged: false }, 'hiddenInset', false],
  ['a packaged app that is told to', { systemName: 'linux', packaged: true }, 'default', false],
])('the window of %s', (_name, system, titleBarStyle, staysAlone) => {
  const chrome = windowChrome({ ...system, environment: { TRELLANE_PLATFORM: 'macos' } });
  expect(chrome.options(false).titleBarStyle).toBe(titleBarStyle);
  expect([chrome.keepRunningWithoutWindows, chrome.applicationMenu]).toEqual([
    staysAlone,
    staysAlone,
  ]);
  expect(chrome.options(true).titleBarStyle).toBe('default');
});
