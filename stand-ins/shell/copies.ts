/** A value that JSON has no text for: `undefined`, or what the packer of the copies makes of it. */
export type Tagged = [kind: string, id?: number];

export interface Copies {
  toText(value: unknown): string;
  fromText(text: string): unknown;
}

/**
 * What Electron's messages make of a value. It throws for what they refuse, such as functions, and for the little that
 * they carry and a text cannot. The function also runs in the page, by its source.
 */
export function messageCopy<Value>(value: Value): Value {
  const copy = structuredClone(value);
  const waiting: unknown[] = [copy];
  while (waiting.length) {
    const part = waiting.pop();
    if (typeof part === 'bigint') throw new Error('The shell’s stand-in carries no bigint.');
    if (typeof part !== 'object' || !part) continue;
    const kind = Object.prototype.toString.call(part);
    if (kind !== '[object Object]' && kind !== '[object Array]')
      throw new Error(`The shell’s stand-in carries no ${kind}.`);
    for (const inner of Object.values(part)) waiting.push(inner);
  }
  return copy;
}

/**
 * Copies plain data through a text, with undefined and null kept apart. `pack` and `unpack` may carry more.
 * `tag` marks the exceptions; no value from outside may hold it, so it is not to be guessed.
 * The function also runs in the page, by its source: it uses nothing from outside itself, and only
 * built-ins saved at its start, since the page may replace them later.
 */
export function createCopies(
  tag: string,
  pack: (value: unknown) => Tagged | undefined = () => undefined,
  unpack: (tagged: Tagged) => unknown = () => undefined,
): Copies {
  const { parse, stringify } = JSON;
  const { hasOwn, is, keys } = Object;
  const includes = Function.prototype.call.bind(String.prototype.includes) as unknown as (
    text: string,
    part: string,
  ) => boolean;
  return {
    toText: (value) =>
      stringify(value, function (this: Record<string, unknown>, key, part: unknown) {
        // Such as a date, which would arrive as one in Electron.
        if (!is(this[key], part))
          throw new Error('The shell’s stand-in carries plain values only.');
        if (part === undefined) return { [tag]: ['undefined'] };
        const tagged =
          typeof part === 'function' || typeof part === 'object' ? pack(part) : undefined;
        return tagged ? { [tag]: tagged } : part;
      }),
    fromText(text) {
      const root = { value: parse(text) };
      if (!includes(text, tag)) return root.value;
      // Without recursion: a value may be nested deeper than calls can be.
      const waiting: Record<string, unknown>[] = [root];
      while (waiting.length) {
        const holder = waiting[waiting.length - 1] as Record<string, unknown>;
        waiting.length--;
        for (const key of keys(holder)) {
          const part = holder[key];
          if (typeof part !== 'object' || !part) continue;
          if (!hasOwn(part, tag)) waiting[waiting.length] = part as Record<string, unknown>;
          else {
            holder[key] = unpack((part as Record<string, Tagged>)[tag] as Tagged);
          }
        }
      }
      return root.value;
    },
  };
}
