// @vitest-environment jsdom
import { execFileSync } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { posix } from 'node:path';
import { parseSync } from 'vite';
import { beforeAll, expect, test } from 'vitest';
import { changedElsewhere, notFound } from '../cloud/http/refusal.ts';
import { applyLanguage, ownedCopy } from '../renderer/language/index.ts';
import { loadTexts } from '../shared/texts/index.ts';

// The service refuses in English, and the window shows that in the person's language. Which sentences those are, nobody
// marks: they stand in all code that a request of the window can lead to, by the names that one declaration uses of others.

interface Node {
  type: string;
  start: number;
  end: number;
  name?: string;
  value?: unknown;
  [part: string]: unknown;
}
interface Module {
  text: string;
  /** What stands at the module's top, by its name. */
  declared: Map<string, Node>;
  /** Where else a name leads to. */
  linked: Map<string, [file: string, name: string]>;
  /** The modules whose names are all its own, too. */
  passedOn: string[];
}

const files = execFileSync('git', ['ls-files', '-co', '--exclude-standard'], { encoding: 'utf8' })
  .split('\n')
  .filter((file) => /\.tsx?$/.test(file) && !/\.test\.|\/test-/.test(file) && existsSync(file));
const textsOf = (room: RegExp) =>
  files
    .filter((file) => room.test(file))
    .map((file) => [file, readFileSync(file, 'utf8')] as const);

const modules = new Map(
  textsOf(/^(cloud|shared)\//).map(([file, text]) => [file, readModule(file, text)]),
);

/** What the services of a request are made of: it finds them by these names. */
const SERVICES = ['github', 'servers', 'exports', 'secrets'];
const SERVICE_FILE = 'cloud/service.ts';

/** Only agents read it, or it is no answer at all. */
const UNSAID = ['answer', 'description', 'input', 'details', 'acceptance', 'prompt'];
/** The sentences of the first get their names by `MADE`; what the second tells is for support, in English. */
const LEFT_OUT = ['cloud/http/refusal.ts', 'cloud/problem-reports/impact.ts'];
const SENTENCE = /^[A-Z{][^\n]* [^\n]*\.$/;
const MADE: Readonly<Record<string, (what: string) => Error>> = { notFound, changedElsewhere };

beforeAll(() => loadTexts('uk'));

test('what a request of the window is refused with can be read in every language', () => {
  applyLanguage('person', 'uk');
  const missing = saidToPeople()
    .filter(({ sentence }) => ownedCopy(sentence) === sentence)
    .map(
      ({ place, sentence, request }) =>
        `${place} answers ${request} with “${sentence}”. Add it to problems.ts in locales/en and locales/uk.`,
    );
  expect([...new Set(missing)]).toEqual([]);
});

function saidToPeople() {
  const said: { place: string; sentence: string; request: string }[] = [];
  const seen = new Set<Node>();
  const waiting = windowRequests();
  for (const { file, node, request } of waiting) {
    if (seen.has(node)) continue;
    seen.add(node);
    const visit = (target: [string, Node] | undefined) =>
      target && waiting.push({ file: target[0], node: target[1], request });
    eachNode(node, (part, isOther) => {
      if (isUnsaid(part)) return false;
      const sentence = sentenceOf(part);
      if (sentence && !LEFT_OUT.includes(file)) {
        const line = modules.get(file)?.text.slice(0, part.start).split('\n').length;
        said.push({ place: `${file}:${line}`, sentence, request });
      }
      if (part.type !== 'Identifier' || !part.name) return true;
      if (!isOther(part.name)) visit(declarationOf(file, part.name));
      if (SERVICES.includes(part.name)) visit(serviceOf(part.name));
      return true;
    });
  }
  return said;
}

/** The fields and the route of each request that the window's code names. */
function windowRequests() {
  const named = new Set(
    textsOf(/^renderer\//).flatMap(([, text]) => text.match(/\b\w+Requests\.\w+/g) ?? []),
  );
  return [...modules].flatMap(([file, { text, declared }]) =>
    [...declared].flatMap(([name, node]) => {
      const family = /Routes<typeof (\w+)>/.exec(text.slice(node.start, node.end))?.[1] ?? name;
      return partsOf(node).flatMap((part) => {
        const request = `${family}.${(part.key as Node | undefined)?.name}`;
        return named.has(request) ? [{ file, node: part.value as Node, request }] : [];
      });
    }),
  );
}

const partsOf = ({ init }: Node) => ((init as Node | null)?.properties ?? []) as Node[];

function isUnsaid({ type, key, callee, superClass }: Node): boolean {
  const { name = '', object } = (key ?? callee ?? superClass ?? {}) as Node;
  if (type === 'Property') return UNSAID.includes(name);
  // The service's own pages are English.
  if (type === 'TaggedTemplateExpression') return true;
  if (type === 'CallExpression') return (object as Node | undefined)?.name === 'console';
  // A fault of the program is no refusal.
  return (type === 'NewExpression' || type === 'ClassDeclaration') && /Error$|Failure$/.test(name);
}

/** With a word in the place of each value. */
function sentenceOf({ type, value, quasis, callee, arguments: given }: Node): string | undefined {
  if (type === 'CallExpression') {
    const what = (given as Node[])[0]?.value;
    return typeof what === 'string' ? MADE[(callee as Node).name ?? '']?.(what).message : undefined;
  }
  const text =
    type === 'TemplateLiteral'
      ? (quasis as { value: { cooked: string } }[]).map((part) => part.value.cooked).join('Example')
      : value;
  return typeof text === 'string' && SENTENCE.test(text) ? text : undefined;
}

function serviceOf(name: string): [string, Node] | undefined {
  let found: Node | undefined;
  for (const node of modules.get(SERVICE_FILE)?.declared.values() ?? [])
    eachNode(node, (part) => {
      if (part.type !== 'VariableDeclarator') return true;
      const { properties, ...id } = part.id as Node & { properties?: { key: Node }[] };
      if (id.name === name || properties?.some(({ key }) => key.name === name))
        found = part.init as Node;
      return true;
    });
  return found && [SERVICE_FILE, found];
}

function declarationOf(file: string, name: string): [string, Node] | undefined {
  const module = modules.get(file);
  const own = module?.declared.get(name);
  if (own) return [file, own];
  const link = module?.linked.get(name);
  if (link) return declarationOf(...link);
  for (const other of module?.passedOn ?? []) {
    const found = declarationOf(other, name);
    if (found) return found;
  }
}

function readModule(file: string, text: string): Module {
  const module: Module = { text, declared: new Map(), linked: new Map(), passedOn: [] };
  const from = (source: unknown) => posix.join(posix.dirname(file), String((source as Node).value));
  const declare = (node: Node) => {
    const { declarations = [node] } = node as { declarations?: Node[] };
    for (const one of declarations) {
      const { name, properties } = (one.id ?? {}) as Node & { properties?: { value: Node }[] };
      for (const known of [name, ...(properties ?? []).map(({ value }) => value?.name)])
        if (known) module.declared.set(known, one);
    }
  };
  for (const node of parseSync(file, text).program.body as unknown as Node[]) {
    const specifiers = (node.specifiers ?? []) as Record<'local' | 'imported' | 'exported', Node>[];
    if (node.type === 'ImportDeclaration')
      for (const { local, imported } of specifiers)
        module.linked.set(local.name ?? '', [from(node.source), imported?.name ?? '']);
    else if (node.type === 'ExportAllDeclaration') module.passedOn.push(from(node.source));
    else if (node.source)
      for (const { local, exported } of specifiers)
        module.linked.set(exported.name ?? '', [from(node.source), local.name ?? '']);
    else declare((node.declaration as Node | undefined) ?? node);
  }
  return module;
}

/**
 * Goes into a node's parts for as long as the answer is true, and tells which names are others there than those of the
 * module. Types say nothing to anybody.
 */
function eachNode(
  node: unknown,
  enter: (node: Node, isOther: (name: string) => boolean) => boolean,
  other: readonly string[] = [],
) {
  if (!node || typeof node !== 'object') return;
  const { type, params, property, key, shorthand } = node as Node;
  // Behind a dot, and before a colon, stands the name of an object's part.
  const part = (property ?? (shorthand ? undefined : key)) as Node | undefined;
  const names = [...other, ...namesIn(params), part?.name ?? ''];
  if (type && !/^TS(As|NonNull|Satisfies)/.test(type))
    if (type.startsWith('TS') || !enter(node as Node, (name) => names.includes(name))) return;
  for (const inner of Object.values(node)) eachNode(inner, enter, names);
}

function namesIn(parameters: unknown) {
  const names: string[] = [];
  eachNode(parameters, ({ type, name }) => {
    if (type === 'Identifier' && name) names.push(name);
    return type !== 'AssignmentPattern';
  });
  return names;
}
