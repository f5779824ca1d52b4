import type { Options } from 'react-markdown';

/** What can begin or end something within a paragraph. Nobody writes so many of them without a blank line. */
const MARKS = '*_~[]<';
const MANY_MARKS = 500;
/** Quotes and lists that begin so far to the right lie in dozens of others. */
const FAR_RIGHT = 100;
/** In a paragraph or table: each takes a fraction of a millisecond, and beyond some thousands more and more. */
const MANY_LINES = 3000;
const BLANK_LINE = /\n[ \t]*\n/;
const CODE = /^ {0,3}(?:`{3}|~{3})/;

interface Reader {
  now(): { column: number };
}
type Step = (code: number | null) => Step | undefined;
interface Effects {
  enter(type: 'data'): unknown;
  exit(type: 'data'): unknown;
  consume(code: number | null): void;
}

/** Whether a paragraph or table in it would keep the window busy by its length alone. Code may be as long as it is. */
export const hasTooManyLines = (text: string): boolean =>
  !CODE.test(text) &&
  text.split(BLANK_LINE).some((part) => part.split('\n', MANY_LINES + 1).length > MANY_LINES);

/**
 * Refuses Markdown that would take seconds to minutes to read, as the time grows with the square of the marks in a
 * paragraph, and faster. The window stands still for as long.
 */
export const readable: NonNullable<Options['remarkPlugins']>[number] = function () {
  const marks = new WeakMap<Reader, number>();

  /** Looks at the marks that follow each other, and leaves them to whoever reads them. */
  function countMarks(this: Reader, effects: Effects, _: Step, others: Step): Step {
    return (first) => {
      effects.enter('data');
      const next: Step = (code) => {
        if (code !== first) {
          effects.exit('data');
          return others(code);
        }
        const many = (marks.get(this) ?? 0) + 1;
        if (many > MANY_MARKS) throw new Error('This paragraph has too many marks.');
        marks.set(this, many);
        effects.consume(code);
        return next;
      };
      return next(first);
    };
  }

  function lookWhere(this: Reader, _: Effects, __: Step, others: Step): Step {
    if (this.now().column > FAR_RIGHT) throw new Error('This line lies in too many others.');
    return others;
  }

  const each = (characters: string, tokenize: typeof countMarks | typeof lookWhere) =>
    Object.fromEntries([...characters].map((one) => [one.charCodeAt(0), { tokenize }]));
  const data = this.data() as { micromarkExtensions?: unknown[] };
  data.micromarkExtensions = [
    ...(data.micromarkExtensions ?? []),
    { text: each(MARKS, countMarks), document: each('>-+*0123456789', lookWhere) },
  ];
};
