// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test } from 'vitest';
import { MarkdownText } from './index.tsx';

test('a footnote leads to the note of its own text, and back', async () => {
  // Following a footnote calls CSS.escape, which jsdom doesn't have; ids without special
  // characters can pass through unchanged.
  Object.assign(globalThis, {
    IS_REACT_ACT_ENVIRONMENT: true,
    CSS: { escape: (id: string) => id },
  });
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  // Both texts number their note 1, so the page holds the same ids twice, and a search of the
  // whole document would find the first text's note for either link.
  const text = (note: string) => <MarkdownText text={`Slow.[^1]\n\n[^1]: ${note}`} />;
  await act(async () =>
    root.render(
      <>
        {text('One')}
        {text('Two')}
      </>,
    ),
  );
  const [, number] = document.querySelectorAll<HTMLElement>('[data-footnote-ref]');
  number?.click();
  // The focus lands on the link back inside the note, not on the note itself, so a second click on
  // the focused element is enough to return.
  expect(document.activeElement?.closest('li')?.textContent).toContain('Two');
  (document.activeElement as HTMLElement).click();
  expect(document.activeElement).toBe(number);
});

test('only what leads to a web page is a link, and documents leave their HTML out', async () => {
  const place = document.body.appendChild(document.createElement('div'));
  const root = createRoot(place);
  const text = '[shop](https://shop.example) [cart.php](/srv/cart.php:12) <b>bold</b>';
  await act(async () => root.render(<MarkdownText text={text} />));
  expect([...place.querySelectorAll('a')].map(({ href }) => href)).toEqual([
    'https://shop.example/',
  ]);
  expect(place.textContent).toBe('shop cart.php <b>bold</b>');
  // The same root draws again with only `skipHtml` changed. The tags go, but the word between them
  // stays, as it is text of its own.
  await act(async () => root.render(<MarkdownText text={text} skipHtml />));
  expect(place.textContent).toBe('shop cart.php bold');
});

test.each([
  [
    '[https://shop.example/wp-admin](https://evil.example/x)',
    'https://shop.example/wp-admin (evil.example)',
  ],
  [
    '[Open **shop.example**](https://evil.example/shop.example)',
    'Open shop.example (evil.example)',
  ],
  ['[shop\u200b.example](https://evil.example)', 'shop\u200b.example (evil.example)'],
  ['[shop。example](https://evil.example)', 'shop。example (evil.example)'],
  ['[WWW.Shop.example](https://shop.example/cart)', 'WWW.Shop.example'],
  ['[крамниця.укр](https://xn--80aqejfp0c4d.xn--j1amh/)', 'крамниця.укр'],
  ['[wp-config.php of 6.9.1](https://github.com/shop)', 'wp-config.php of 6.9.1'],
  ['https://shop.example/a', 'https://shop.example/a'],
])('a link that reads %s says where it leads', async (text, read) => {
  const place = document.body.appendChild(document.createElement('div'));
  await act(async () => createRoot(place).render(<MarkdownText text={text} />));
  expect(place.querySelector('a')?.textContent).toBe(read);
});

// These go beyond different limits: 1200 and 600 stars are over the 500 marks of a paragraph, 300
// nested quotes pass column 100, and the table's 5002 lines exceed 3000.
test.each([
  ['a long row of marks', `${'*'.repeat(600)}a${'*'.repeat(600)}`],
  ['marks within marks', '*a '.repeat(300) + 'b* '.repeat(300)],
  ['quotes within quotes', `${'> '.repeat(300)}a`],
  ['a long table', `|a|b|\n|-|-|\n${'|c|d|\n'.repeat(5000)}`],
])('%s, which would keep the window busy, can be read as it was written', async (_, costly) => {
  const place = document.body.appendChild(document.createElement('div'));
  const root = createRoot(place);
  // The list has 1200 marks in one piece, but 6 in each item, so it also shows that marks are
  // counted by paragraph.
  const list = '- **a** `b` [c](https://d.example)\n'.repeat(200);
  await act(async () =>
    root.render(<MarkdownText text={`${costly}\n\n**Still** here\n\n${list}`} />),
  );
  expect(place.querySelector('p')?.textContent?.trim()).toBe(costly.trim());
  // One from the paragraph and 200 from the list: the costly piece alone falls back to plain text.
  expect(place.querySelectorAll('strong')).toHaveLength(201);
});
