/** One command of a script, as far as its text shows it. */
export interface ScriptCommand {
  /** Empty for one that only sets variables. */
  program: string;
  /** Without their quotes. */
  words: readonly string[];
  /** The folders in which it may run. */
  at: readonly string[];
  /** The program that gets what it prints as its own words. */
  reader: string | undefined;
}

interface Script {
  text: string;
  /** The folder in which it begins, by each of its names. */
  at: readonly string[];
  /** The program that gets what `$(…)` in it prints. */
  reader?: string | undefined;
}

const SIGNS =
  /(?<comment>(?<![^\s;&|()])#[^\n]*)|(?<end>\|\||&&|&(?!>)|[;\n)`]|\$?\()|(?<gap>\||\\\n|&?[<>]+&?|[^\S\n]+)|\$?'(?<fixed>[^']*)'|\$?"(?<loose>(?:\\[\s\S]|[^"\\])*)"|(?<bare>(?:\\[^\n]|(?!\$['"(])[^\s;&|()<>`'"\\])+|[\s\S])/g;

/** What may stand before a program. */
const BEFORE =
  /^(?:\w+=[\s\S]*|if|then|elif|else|do|while|until|!|\{|time|sudo|command|exec|eval)$/;

/** All commands of a script, also those in its quotes: they may be for another shell. `enter` follows each `cd`. */
export function* commandsIn(
  { text, at: start, reader }: Script,
  enter: (folder: string, path: string) => string,
): Generator<ScriptCommand> {
  let [at, former] = [start, start];
  let program = '';
  let words: string[] = [];
  let word: string | undefined;
  /** What goes on behind each open parenthesis. */
  const around: { at: readonly string[]; program: string; words: string[] }[] = [];
  let isInTicks = false;

  const endWord = () => {
    if (word === undefined) return;
    words.push(word);
    if (!BEFORE.test(word)) program ||= word;
    word = undefined;
  };
  const open = () => {
    endWord();
    around.push({ at, program, words });
    [program, words] = ['', []];
  };
  function* end(): Generator<ScriptCommand> {
    endWord();
    const outer = around.at(-1);
    if (words.length)
      yield { program, words, at, reader: outer?.words.length ? outer.program : outer && reader };
    if (/^(?:cd|pushd|popd)$/.test(program)) {
      const path = words.slice(words.indexOf(program) + 1).find((one) => !/^-./.test(one));
      const isBack = path === '-' || program === 'popd';
      [former, at] = [at, isBack ? former : at.map((folder) => enter(folder, path ?? '~'))];
    }
    [program, words] = ['', []];
  }

  for (const { groups = {} } of `${text}\n`.matchAll(SIGNS)) {
    const { end: sign, gap, comment, fixed, loose, bare } = groups;
    if (sign === '`') isInTicks = !isInTicks;
    if (sign?.endsWith('(') || (sign === '`' && isInTicks)) open();
    else if (sign) {
      yield* end();
      const outer = /[)`]/.test(sign) ? around.pop() : undefined;
      if (outer) ({ at, program, words } = outer);
    } else if (gap || comment) {
      endWord();
      if (gap === '|') words.push(gap);
    } else {
      const quoted = fixed ?? loose?.replace(/\\(["$`\\])/g, '$1');
      word = (word ?? '') + (quoted ?? bare?.replace(/\\([\s\S])/g, '$1'));
      if (quoted && /[\s;'"`(]/.test(quoted))
        yield* commandsIn({ text: quoted, at, reader: program }, enter);
    }
  }
}
