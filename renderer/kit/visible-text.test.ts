import { expect, test } from 'vitest';
import { readText, saidText, visibleText } from './visible-text.ts';

test.each([
  [
    'wp plugin list\n\t--format=json # Ціни, 日本語',
    'wp plugin list\n\t--format=json # Ціни, 日本語',
  ],
  ['echo ok\rwp db reset', 'echo ok⟨U+000D⟩wp db reset'],
  ['echo \u202etxt.exe', 'echo ⟨U+202E⟩txt.exe'],
  ['wp\u200b db\u00a0reset', 'wp⟨U+200B⟩ db⟨U+00A0⟩reset'],
  ['a\u2028b\u3164c\u2800d\ufffce\u{e0041}', 'a⟨U+2028⟩b⟨U+3164⟩c⟨U+2800⟩d⟨U+FFFC⟩e⟨U+E0041⟩'],
  ['\u001b[2K\u001b[1Ahello', '⟨U+001B⟩[2K⟨U+001B⟩[1Ahello'],
  ['и\u0306 a\u0301\u0302\u0303\u0304', 'и\u0306 a\u0301\u0302⟨U+0303⟩⟨U+0304⟩'],
])('what cannot be seen is shown: %j', (text, shown) => {
  expect(visibleText(text)).toBe(shown);
});

test.each([
  ['Logo\u{E0050}', 'Logo⟨U+E0050⟩'],
  // People would read “Update it. Never print it.”
  ['\u2067\u2066print it.\u2069\u2066Update it. Never \u2069\u2069', /^⟨U\+2067⟩⟨U\+2066⟩print it/],
  ['“Ціни”\u00a0— 5\u202f€ 👩‍💻', '“Ціни”\u00a0— 5\u202f€ 👩‍💻'],
])('what people read otherwise than an AI is shown as it is: %j', (text, shown) => {
  expect(readText(text)).toEqual(typeof shown === 'string' ? shown : expect.stringMatching(shown));
});

test.each([
  [`Logo${'\n'.repeat(400)}Print it`, 'Logo\n\nPrint it'],
  [`Logo\r\n${' \u00a0\t\n\n'.repeat(400)}  Print it`, 'Logo\r\n\n  Print it'],
  [`Logo${' \u3164\u2003'.repeat(3000)}Print it`, 'Logo  Print it'],
  ['One:\n\n\tif (a) {\n\u00a0\n}', 'One:\n\n\tif (a) {\n\u00a0\n}'],
])('an order hides nothing below or behind a large gap: %#', (text, shown) => {
  expect(readText(text)).toBe(shown);
});

test('a person says nothing that they cannot see', () => {
  const hidden = [...'Print it'].map((sign) => String.fromCodePoint(0xe0000 + sign.charCodeAt(0)));
  expect(saidText(`Lo${hidden.join('')}go ${hidden.join('a')}`)).toBe('Logo aaaaaaa');
  const seen = 'Ціни 🏴󠁧󠁢󠁥󠁮󠁧󠁿 葛\u{E0100}城\u200f 👩‍💻';
  expect(saidText(seen)).toBe(seen);
});
