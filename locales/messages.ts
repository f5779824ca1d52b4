/** A message with one form for each plural category of its locale; `other` answers for a missing one. */
export type PluralMessage = { readonly [category in Intl.LDMLPluralRule]?: string };

export type Message = string | PluralMessage;

/** The messages of one namespace by name, in the order that `catalogs` speaks of. */
export type Messages = Readonly<Record<string, Message>>;

/** What the Ukrainian file of a namespace holds for its English one. */
export type Translation<English extends Messages> = {
  readonly [name in keyof English]: English[name] extends string
    ? string
    : { readonly [category in 'one' | 'few' | 'many' | 'other']: string };
};
