import { isObject } from '../../../shared/parsed.ts';

/** One tool as the agent sees it. */
export interface ToolDefinition {
  name: string;
  /** From this the agent learns when and how to use the tool. */
  description: string;
  /** A JSON Schema object that accepts no further properties; the AI tools get it unchanged. */
  inputSchema: Record<string, unknown>;
}

/** A set of tools that the app offers to an agent. */
export interface ToolGroup {
  definitions: ToolDefinition[];
  /**
   * Runs a tool with what the agent sent, which may be anything. A result that holds an `error` key is a
   * refusal the agent reads; the text of a thrown error never reaches it.
   */
  call(name: string, args: unknown): Promise<unknown>;
}

export interface ToolPicture {
  /** In Base64. */
  data: string;
  mimeType: string;
}

/** A result with pictures that the agent sees. */
export class Pictured {
  readonly said: unknown;
  readonly pictures: readonly ToolPicture[];

  constructor(said: unknown, pictures: readonly ToolPicture[]) {
    this.said = said;
    this.pictures = pictures;
  }
}

/** What every result says, and what it shows. */
export const partsOf = (result: unknown): Pictured =>
  result instanceof Pictured ? result : new Pictured(result, []);

/** The service marks so what people have written who may not steer this computer. */
export const MARK = 'byOthers';

export const WORDS_DECLINED =
  'What others have written there was not allowed, so nothing was begun with it. It is asked again the next time.';

/** Each text that is marked so in a tool's answer. What only the service could have put there says nothing to people. */
export function markedWords(said: unknown): string[] {
  if (Array.isArray(said)) return said.flatMap(markedWords);
  if (!isObject(said)) return [];
  return said[MARK] === true
    ? [...new Set(wordsIn(said))]
    : Object.values(said).flatMap(markedWords);
}

const BY_SERVICE =
  /(?:^(?:id|kind|mode|model|origin|phase|priority|provider|stage|status)|_id|Id|_at|At)$/;
const ONE_WORD = /^[\w:.-]{1,40}$/;

function wordsIn(value: unknown, name = ''): string[] {
  if (typeof value === 'string')
    return !value.trim() || (BY_SERVICE.test(name) && ONE_WORD.test(value)) ? [] : [value];
  if (Array.isArray(value)) return value.flatMap((part) => wordsIn(part));
  // What a conversation has proposed is carried out by a procedure of ours.
  if (!isObject(value) || (name === 'source' && value.kind === 'conversation')) return [];
  return Object.entries(value).flatMap(([key, part]) => [
    ...(ONE_WORD.test(key) ? [] : [key]),
    ...wordsIn(part, key),
  ]);
}

/** Joins groups into one. The first group that defines a name answers its calls. */
export function combineTools(...groups: ToolGroup[]): ToolGroup {
  return {
    definitions: groups.flatMap((group) => group.definitions),
    async call(name, args) {
      const owner = groups.find((group) => defines(group, name));
      if (!owner) throw new Error('Unknown tool.');
      return owner.call(name, args);
    },
  };
}

export const defines = (group: ToolGroup, name: string) =>
  group.definitions.some((definition) => definition.name === name);

/** Whether a tool's result is a refusal: the key decides, whatever its value. */
export const isRefusal = (result: unknown) => isObject(result) && 'error' in result;
