import { expect, test } from 'vitest';
import { manualWebsiteInput } from './kinds.ts';

test.each([
  ['  www.Example.com ', { name: 'example.com', url: 'https://www.example.com/' }],
  [
    'http://ana:secret@shop.example:8080/eu?x=1#top',
    { name: 'shop.example', url: 'http://shop.example:8080/eu' },
  ],
  ['', null],
  ['localhost', null],
  ['ftp://example.com', null],
  ['https://', null],
])('the typed address "%s"', (typed, website) => {
  expect(manualWebsiteInput('h', typed)).toEqual(website && { hostingId: 'h', ...website });
});
