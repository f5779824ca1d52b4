/*
 * Binds the services and the working folder that replies share, so that a reply brings only its
 * own options to attach websites.
 */
import {
  type AttachmentServices,
  type GeneralSiteAccess,
  type GeneralSiteAccessOptions,
  generalSiteAccess,
} from './site-access.ts';

export type { WebsiteAttachment } from './site-access.ts';

export type ReplyOptions = Omit<GeneralSiteAccessOptions, 'workingRoot'>;
/** The websites that one reply attaches. */
export type ReplyAttachments = GeneralSiteAccess;

/**
 * The folder is asked for anew with each reply.
 */
export const createReplyAttachments =
  (workingRoot: () => string, services: AttachmentServices) =>
  (reply: ReplyOptions): ReplyAttachments =>
    generalSiteAccess({ ...reply, workingRoot: workingRoot() }, services);
