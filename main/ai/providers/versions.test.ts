import { expect, test } from 'vitest';
import { supportedProviderVersion } from './versions.ts';

test.each([
  ['2.1.288 (Claude Code)\n', '2.1.288'],
  ['2.2.0 (Claude Code)', '2.2.0'],
  ['3.0.0 (Claude Code)', '3.0.0'],
])('a tool that says %j', (banner, version) => {
  expect(supportedProviderVersion('claude-code', banner)).toBe(version);
});

const unverified = /could not verify the Claude Code CLI version/;
test.each([
  ['2.1.287 (Claude Code)', 'Trellane requires Claude Code 2.1.288 or newer.'],
  ['1.9.999 (Claude Code)', 'Trellane requires Claude Code 2.1.288 or newer.'],
  ['2.1.300-beta (Claude Code)', unverified],
  ['v2.1.300 (Claude Code)', unverified],
  ['02.1.300 (Claude Code)', unverified],
  ['2.1.300 (Claude Code)\n2.1.300 (Claude Code)', unverified],
])('a tool that says %j is refused', (banner, sentence) => {
  expect(() => supportedProviderVersion('claude-code', banner)).toThrow(sentence);
});
