import { type Expression, sql } from 'kysely';

export type SiteId = string | Expression<string>;

/** Whether two websites are one WordPress, which may stand in several workspaces. */
export const isSamePlace = (one: SiteId, other: SiteId) =>
  sql<boolean>`(${one} = ${other} or place_of_website(${one}) = place_of_website(${other}))`;
