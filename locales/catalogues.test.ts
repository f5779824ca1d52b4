import { expect, test } from 'vitest';
import { english, type Message, type Namespace } from './index.ts';
import { ukrainian } from './uk/index.ts';

const namespaces = Object.keys(english) as Namespace[];
const formsOf = (message: Message) =>
  typeof message === 'string' ? [message] : Object.values(message);

/** Each English text with the message that answers when a screen asks for it by its wording. */
const englishTexts = new Map(
  namespaces.flatMap((namespace) =>
    Object.entries<Message>(english[namespace]).flatMap(([name, message]) =>
      formsOf(message).map((text) => [text, `${namespace}.${name}`]),
    ),
  ),
);

const values = (text: string) => String(text.match(/\{\w+\}/g));
const finalMark = (text: string) => text.match(/[.?…:]$/)?.[0];
/** What joins a fragment to the text before it. */
const join = (text: string) => text.match(/^[ ·.,;]*/)?.[0];

const faults: Readonly<Record<string, (text: string, model: string, key: string) => boolean>> = {
  'is empty': (text) => text.trim() === '',
  'has other values': (text, model) => values(text) !== values(model),
  'ends with another mark': (text, model, key) =>
    finalMark(text) !== finalMark(model) &&
    // The name of a resource follows it, and only Ukrainian puts a colon before that.
    key !== 'settings.AuthPageYourAccessIsLimitedToThe',
  'joins another way': (text, model, key) =>
    // Ukrainian puts a blank between a number and its unit of time.
    join(text) !== join(model) && !/^common\.(hour|minute|second)Unit$/.test(key),
  'takes the English text of another message': (text, _model, key) =>
    (englishTexts.get(text) ?? key) !== key,
  'has foreign quotes or three full stops': (text) => /['"“”]|\.{3}/.test(text),
};

test.each(namespaces)('%s is whole in Ukrainian', (namespace) => {
  const source = Object.entries<Message>(english[namespace]);
  const translation = ukrainian[namespace];
  expect(Object.keys(translation)).toEqual(source.map(([name]) => name));

  const found = source.flatMap(([name, original]) => {
    const key = `${namespace}.${name}`;
    const message = translation[name] ?? '';
    const [model = ''] = formsOf(original);
    if (typeof message === 'object')
      expect([key, ...Object.keys(message)]).toEqual([key, 'one', 'few', 'many', 'other']);
    return formsOf(message).flatMap((text) =>
      Object.keys(faults)
        .filter((fault) => faults[fault]?.(text, model, key))
        .map((fault) => `${key} ${fault}: ${text}`),
    );
  });
  expect(found).toEqual([]);
});
