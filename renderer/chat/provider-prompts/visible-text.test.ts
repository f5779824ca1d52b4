import { expect, test } from 'vitest';
import { visibleText } from './visible-text.ts';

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
