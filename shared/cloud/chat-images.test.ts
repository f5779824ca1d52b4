/*
 * Finds the size, count and form at which assertImages starts to refuse a message's images, and
 * with which sentence. The png and svg builders take a decoded and a UTF-8 size, so that a limit
 * can be met exactly and then narrowly passed. The image bytes are zeros and no real picture,
 * which is enough for a check of the data URL alone.
 */
import { expect, test } from 'vitest';
import { assertImages, attachmentBytes, type ChatImage } from './index.ts';

const MIB = 1024 * 1024;
const png = (bytes: number, rest: Partial<ChatImage> = {}): ChatImage => ({
  id: 'c3e5b1f0-2f6e-4f0e-8a59-0a0e6f0f7a11',
  name: 'Page.png',
  dataUrl: `data:image/png;base64,${Buffer.alloc(bytes).toString('base64')}`,
  ...rest,
});
/**
 * Takes an even number: the tag and the space fill 6 bytes, and each é fills 2. In UTF-16 units
 * the text is about half as long, so a limit on its length would let MIB + 2 pass.
 */
const svg = (bytes: number) => `<svg>${'é'.repeat((bytes - 6) / 2)} `;

const TOO_MUCH = 'Attach up to 20 images totaling 8 MB, including SVG source.';
const NOT_PNG = 'Use a PNG screenshot up to 4 MB.';
const NOT_SVG = 'Use an SVG file up to 1 MB.';

test.each<[string, ChatImage[], string | undefined]>([
  ['no image', [], undefined],
  ['a PNG of exactly 4 MiB', [png(4 * MIB)], undefined],
  ['one byte more', [png(4 * MIB + 1)], NOT_PNG],
  ['8 MiB together', [png(4 * MIB), png(4 * MIB)], undefined],
  ['more than 8 MiB together', [png(4 * MIB), png(4 * MIB), png(1)], TOO_MUCH],
  ['20 images', Array.from({ length: 20 }, () => png(1)), undefined],
  ['21 images', Array.from({ length: 21 }, () => png(1)), TOO_MUCH],
  ['an SVG of exactly 1 MiB in UTF-8', [png(1, { svgSource: svg(MIB) })], undefined],
  ['a larger SVG', [png(1, { svgSource: svg(MIB + 2) })], NOT_SVG],
  ['an SVG without its tag', [png(1, { svgSource: '<svgs>' })], NOT_SVG],
  ['an SVG with a NUL', [png(1, { svgSource: '<SVG >\0' })], NOT_SVG],
  ['a JPEG', [png(1, { dataUrl: 'data:image/jpeg;base64,AA==' })], NOT_PNG],
  ['another alphabet', [png(1, { dataUrl: 'data:image/png;base64,A-_=' })], NOT_PNG],
])('%s', (_, images, sentence) => {
  const check = () => assertImages(images);
  if (sentence) expect(check).toThrow(sentence);
  else expect(check).not.toThrow();
});

test('the size counts the decoded PNG and the SVG source in UTF-8', () => {
  // Five bytes give 8 Base64 characters with one "=", so 6 - 1 = 5.
  expect(attachmentBytes(png(5, { svgSource: '<svg>é' }))).toBe(5 + 7);
});
