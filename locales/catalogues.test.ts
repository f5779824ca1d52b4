import { expect, test } from 'vitest';
import { catalogs, english, type Message, type Namespace } from './index.ts';

const namespaces = Object.keys(english) as Namespace[];
const formsOf = (message: Message) =>
  typeof message === 'string' ? [message] : Object.values(message);
const placeholders = (text: string) => text.match(/\{\w+\}/g);
const finalMark = (text: string) => text.match(/[.?…:]$/)?.[0];
/** What joins a fragment to the text before it. */
const join = (text: string) => text.match(/^[ ·.,;]*/)?.[0];

/** A resource's name follows it, which English joins without a colon. */
const endsInColon = new Set(['settings.AuthPageYourAccessIsLimitedToThe']);
/** Ukrainian puts a blank between a number and its unit. */
const unitsOfTime = new Set(['common.hourUnit', 'common.minuteUnit', 'common.secondUnit']);

/** Each English text with the one message that must answer when a screen asks for it by its wording. */
const englishTexts = new Map(
  namespaces.flatMap((namespace) =>
    Object.entries<Message>(english[namespace]).flatMap(([name, message]) =>
      formsOf(message).map((text) => [text, `${namespace}.${name}`]),
    ),
  ),
);

test.each(namespaces)('%s says the same in both languages', (namespace) => {
  const source: Readonly<Record<string, Message>> = english[namespace];
  const translation = catalogs.uk[namespace];
  expect(Object.keys(translation)).toEqual(Object.keys(source));

  const faults = Object.entries(translation).flatMap(([name, message]) => {
    const key = `${namespace}.${name}`;
    const original = source[name] ?? '';
    const [model = ''] = formsOf(original);
    const fault = (found: boolean, what: string) => (found ? [`${key} ${what}`] : []);
    return [
      ...fault(
        typeof message !== typeof original ||
          (typeof message === 'object' && String(Object.keys(message)) !== 'one,few,many,other'),
        'lacks the plural forms of its language',
      ),
      ...formsOf(message).flatMap((text) => [
        ...fault(text.trim() === '', 'is empty'),
        ...fault(String(placeholders(text)) !== String(placeholders(model)), 'has other values'),
        ...fault(
          finalMark(text) !== finalMark(model) && !endsInColon.has(key),
          'ends with another mark',
        ),
        ...fault(join(text) !== join(model) && !unitsOfTime.has(key), 'joins another way'),
        ...fault(
          (englishTexts.get(text) ?? key) !== key,
          `takes an English text from ${englishTexts.get(text)}`,
        ),
        ...fault(/['"“”]|\.\.\./.test(text), 'has straight or foreign quotes, or three full stops'),
      ]),
    ];
  });
  expect(faults).toEqual([]);
});
