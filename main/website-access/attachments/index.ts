import {
  type AttachmentServices,
  type GeneralSiteAccess,
  type GeneralSiteAccessOptions,
  generalSiteAccess,
} from './site-access.ts';

export type { WebsiteAttachment } from './site-access.ts';

type AppOptions = Pick<GeneralSiteAccessOptions, 'origin' | 'cookie'> & {
  workingRoot: () => string;
};
export type ReplyOptions = Omit<GeneralSiteAccessOptions, keyof AppOptions>;
/** The websites that one reply attaches. */
export type ReplyAttachments = GeneralSiteAccess;

export const createReplyAttachments =
  ({ workingRoot, ...app }: AppOptions, services: AttachmentServices) =>
  (reply: ReplyOptions): ReplyAttachments =>
    generalSiteAccess({ ...app, ...reply, workingRoot: workingRoot() }, services);
