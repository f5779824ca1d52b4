import type { english, Namespace } from '../../locales/index.ts';

type English = typeof english;

/** Names a message: the namespace, a full stop and the message name. */
export type MessageKey = {
  [namespace in Namespace]: `${namespace}.${keyof English[namespace] & string}`;
}[Namespace];

type MessageOf<Key> = Key extends `${infer N extends Namespace}.${infer Name}`
  ? English[N][Name & keyof English[N]]
  : never;

type PlaceholderIn<Text> = Text extends `${string}{${infer Name}}${infer Rest}`
  ? Name | PlaceholderIn<Rest>
  : never;

type Placeholder<Key> =
  MessageOf<Key> extends infer Message
    ? Message extends { other: infer Text }
      ? PlaceholderIn<Text> | 'count'
      : PlaceholderIn<Message>
    : never;

/** Nothing for a plain text, else the record of the values that the message asks for. */
export type MessageValues<Key extends MessageKey> = [Placeholder<Key>] extends [never]
  ? []
  : [values: Readonly<Record<Placeholder<Key>, string | number>>];

/** The messages that need no values, for tables of labels. */
export type LabelKey = {
  [Key in MessageKey]: [Placeholder<Key>] extends [never] ? Key : never;
}[MessageKey];
