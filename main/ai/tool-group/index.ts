import { cloudErrorMessage, didNotAnswer, notReached } from '../../../shared/errors/index.ts';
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

const UNANSWERED = [notReached, didNotAnswer];

/**
 * Joins groups into one. The first group that defines a name answers its calls. An agent reads that the service was away,
 * or slow: otherwise it would look for the fault at the website.
 */
export function combineTools(...groups: ToolGroup[]): ToolGroup {
  return {
    definitions: groups.flatMap((group) => group.definitions),
    async call(name, args) {
      const owner = groups.find((group) => defines(group, name));
      if (!owner) throw new Error('Unknown tool.');
      try {
        return await owner.call(name, args);
      } catch (failure) {
        const error = cloudErrorMessage(failure);
        if (UNANSWERED.includes(error)) return { error };
        throw failure;
      }
    },
  };
}

export const defines = (group: ToolGroup, name: string) =>
  group.definitions.some((definition) => definition.name === name);

/** Whether a tool's result is a refusal: the key decides, whatever its value. */
export const isRefusal = (result: unknown) => isObject(result) && 'error' in result;
