import { z } from 'zod';

/** What the extension tells of a page. */
export const page = z.object({
  snapshot: z.string(),
  origin: z.string(),
  title: z.string(),
  controls: z.array(z.object({ reference: z.string(), kind: z.string(), label: z.string() })),
});
export type Page = z.infer<typeof page>;

export interface Control {
  kind: string;
  label: string;
  /** Where it stands. */
  page: string;
}

const ONWARD = /^(?:My Products|Delegate Access|cPanel Admin|Manage (?:[a-z0-9-]+\.)+[a-z0-9-]+)$/i;

/** Whether it is one of the links that lead to a website's cPanel. Anything else may change or delete something. */
export const leadsOnward = ({ kind, label }: Control) =>
  (kind === 'a' || kind === 'link') && ONWARD.test(label);

export const pressOf = ({ label, kind, page }: Control) => ({
  kind: 'press' as const,
  name: label || kind,
  detail: page,
});
