/** Ends a request that would not succeed a little later either. */
export class Refusal extends Error {}
