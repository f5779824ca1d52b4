import type { FamilyConnectedBy } from '../../shared/hosting-providers.ts';
import type { Mark } from '../page.ts';
import type { ProviderTab } from '../provider-tab.ts';
import { admTools } from './adm-tools.ts';
import { cloudways } from './cloudways.ts';
import { goDaddy } from './godaddy.ts';
import { siteGround } from './siteground.ts';
import { trellane } from './trellane.ts';

export interface Provider {
  /** Where a run begins. */
  start: string;
  /** The pages that are read and pressed, as URL patterns. On every other page nothing happens. */
  pages: readonly string[];
  /** Where people sign in: known by its address, and never read, also when it is one of the pages. */
  signIn?: readonly string[];
  /** What only the account's own pages show, where people may also sign in at an address like theirs. */
  account?: Readonly<Record<string, Mark>>;
  /** A tab that the person closes is opened again for the next request. Elsewhere that ends the run. */
  comesBack?: true;
  /** What the app may ask for, by the name of the operation. An answer that fails may be asked for again. */
  operations: Record<
    string,
    (tab: ProviderTab, fields: Record<string, unknown>) => Promise<unknown>
  >;
}

type Led = FamilyConnectedBy<'token' | 'browser' | 'conversation'>;

export const providers: Partial<Record<string, Provider>> = {
  trellane,
  'adm-tools': admTools,
  cloudways,
  godaddy: goDaddy,
  siteground: siteGround,
} satisfies Record<'trellane' | Led, Provider>;
