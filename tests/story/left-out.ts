/**
 * What the stories leave out, as it is known to be broken: a step or truth names it as its `leftOut`. Whoever mends one
 * removes its line here, and then whatever does not compile any more.
 */
export type LeftOut = never;
