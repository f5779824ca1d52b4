import { expect, test } from 'vitest';
import { createSupportDiagnostics, sanitizeSupportDiagnostics } from './support-diagnostics.ts';

const at = '2026-05-04T10:11:12Z';
const frame = { version: '1.4.2', platform: 'linux', collectedAt: at };

test('keeps the last fifty events and ignores what is none', () => {
  const diagnostics = createSupportDiagnostics('1.4.2', 'macos');
  diagnostics.record('app-started');
  for (let count = 0; count < 50; count++) diagnostics.record('request-failed', at);
  diagnostics.record('other' as never);
  diagnostics.record('update-failed', '2026-05-04 10:11:12Z');
  const { events } = diagnostics.snapshot();
  expect(events).toHaveLength(50);
  expect(events.every(({ code }) => code === 'request-failed')).toBe(true);
});

test('lets nothing through but the named fields, and tops up no dropped event', () => {
  const good = Array.from({ length: 50 }, () => ({ at, code: 'request-failed', id: 'secret' }));
  const bad = Array.from({ length: 10 }, () => ({ at, code: 'message' }));
  const clean = sanitizeSupportDiagnostics({ ...frame, user: 'u', events: [...good, ...bad] });
  expect(clean.events).toHaveLength(40);
  expect(JSON.stringify(clean)).not.toMatch(/secret|user/);
});

test.each([{ ...frame, version: '1.4.2-beta' }, { ...frame, platform: 'beos' }, null])(
  'refuses %j',
  (value) =>
    expect(() => sanitizeSupportDiagnostics(value)).toThrow('Diagnostics are unavailable.'),
);
