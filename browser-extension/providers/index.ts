import type { ProviderTab } from '../provider-tab.ts';
import { trellane } from './trellane.ts';

export interface Provider {
  /** Where a run begins. */
  start: string;
  /** The pages that are read and pressed, as URL patterns. On every other page nothing happens. */
  pages: string[];
  /** What the app may ask for, by the name of the operation. An answer that fails may be asked for again. */
  operations: Record<
    string,
    (tab: ProviderTab, fields: Record<string, unknown>) => Promise<unknown>
  >;
}

export const providers: Partial<Record<string, Provider>> = { trellane };
