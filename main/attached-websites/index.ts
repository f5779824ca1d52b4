import type { ToolGroup } from '../tools/index.ts';
import {
  type AttachmentServices,
  type GeneralSiteAccess,
  type GeneralSiteAccessOptions,
  generalSiteAccess,
} from './site-access.ts';
import { websiteAttachTool } from './tool.ts';

export type { WebsiteAttachment } from './site-access.ts';

type AppOptions = Pick<GeneralSiteAccessOptions, 'origin' | 'cookie'> & {
  workspace: () => string;
};
export interface ReplyOptions extends Omit<GeneralSiteAccessOptions, keyof AppOptions> {
  /** In a conversation about a website: the workspace that it is bound to. */
  boundTo?: string;
}
/** The websites that one reply attaches, with the agent's tool for it. */
export type ReplyAttachments = GeneralSiteAccess & { tools: ToolGroup };

export const createReplyAttachments =
  ({ workspace, ...app }: AppOptions, services: AttachmentServices) =>
  ({ boundTo, ...reply }: ReplyOptions): ReplyAttachments => {
    const session = generalSiteAccess({ ...app, ...reply, workspace: workspace() }, services);
    const { attach } = session;
    return { ...session, tools: websiteAttachTool({ attach, signal: reply.signal, boundTo }) };
  };
