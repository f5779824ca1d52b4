/** What steers a stand-in: a word at the start of a line of the message; the rest of the line belongs to it. */
const WORDS = {
  help: 'shows this table',
  say: 'says the rest of the line: #say Hello',
  think: 'thinks first, for so many seconds or until a file is there: #think 3',
  time: 'writes the time again and again, for so many seconds: #time 3',
  slow: 'writes the answer word by word, for half a minute',
  long: 'writes 60,000 characters',
  silent: 'says nothing more and waits to be stopped',
  stubborn: 'ignores the terminate signal and works on',
  repeats: 'repeats a failed request, and does not notice that the app has gone',
  deaf: 'takes no further message after this answer',
  unchecked: 'has the automatic mode refuse every command, as where its safety check cannot run',
  background:
    'leaves something running as long as #think does, and then says the rest: #background 5 #say Done',
  crash: 'ends in the middle of the answer',
  limit: 'reports that the usage limit is reached',
  account:
    'from now on the account refuses to work, or works again: #account week, opus, sonnet, missing, login, plan, credit or fine',
  told: 'quotes what the app’s instructions say of something: #told Chrome',
  history: 'lists what the app told of earlier messages, and what became of each',
  tools: 'lists the app’s tools that this reply may use',
  tool: 'calls a tool of the app: #tool trellane_account {}',
  question: 'asks a question and waits: #question Which colour? Blue, Green',
  command: 'runs a command in the working folder: #command ls -a',
  permission: 'asks for permission first, then runs the command: #permission ls -a',
  image: 'draws a picture, where the tool can draw: #image A blue door',
  edit: 'adds a line to a file in the working folder: #edit notes.md Hello',
  deploy:
    'in an Action, puts its reviewed files on the website, and the former ones back where they break it: #deploy wp-content/themes/harbor',
  report: 'in an Action, ends with this in place of a report: #report {"summary":"Done"}',
} as const;
type Word = keyof typeof WORDS;

export interface Instruction {
  word: Word;
  rest: string;
}

const isWord = (text: string): text is Word => Object.hasOwn(WORDS, text);

/** The instructions in a message, in their order. */
export const instructionsOf = (message: string): Instruction[] =>
  [...message.matchAll(/^[ \t]*#([a-z]+)\b[ \t]*(.*)$/gm)].flatMap(([, word = '', rest = '']) =>
    isWord(word) ? [{ word, rest: rest.trim() }] : [],
  );

export const wordTable = () =>
  [
    ...Object.entries(WORDS).map(([word, does]) => `#${word.padEnd(10)} ${does}`),
    '',
    'The details of an Action steer its work, its acceptance criteria the verification.',
    'A skill’s website context steers what it proposes.',
    'With #think, a website’s documents hold up the upgrade of its context.',
    'Commands in a code block of the details run on the website.',
    'A finding of #report names the earlier Action that it repeats by its title: "repeats":"Delete expired transients"',
    'What it updates it says as every agent does: "updates":[{"name":"gallery","to":"2.1"}], or [] for nothing',
  ].join('\n');
