import { z } from 'zod';
import { safeToolMessage } from '../errors/index.ts';
import type { ToolGroup } from '../tools/index.ts';
import type { GeneralSiteAccess } from './site-access.ts';

const schema = z.strictObject({ workspaceId: z.uuid(), siteId: z.uuid() });

const definition = {
  name: 'trellane_website_attach',
  description:
    'Attaches one exact website that the person is authorized for to this conversation, also from another workspace that they can reach. The result names a local folder with the website’s context, and the SSH configuration and host for its server. The website’s files are remote: read and change them over SSH; the local folder holds context only. Check the remote state before you repeat a write whose outcome is uncertain. The conversation’s own website does not change.',
  inputSchema: z.toJSONSchema(schema),
};

/** Lets the agent take up work on a website that the person has named. */
export function websiteAttachTool(options: {
  attach: GeneralSiteAccess['attach'];
  signal: AbortSignal;
  /** In a conversation about a website: the workspace that it is bound to. */
  boundTo?: string;
}): ToolGroup {
  const { attach, signal, boundTo } = options;
  return {
    definitions: [definition],
    async call(name, args) {
      signal.throwIfAborted();
      const given = z.record(z.string(), z.unknown()).safeParse(args).data;
      if (name !== definition.name || !given) throw new Error('Invalid app operation.');
      if (Object.keys(given).some((key) => !(key in schema.shape)))
        throw new Error('Unexpected app operation argument.');
      if (boundTo && given.workspaceId !== boundTo)
        throw new Error(
          'Use this conversation’s workspace. Open General workspace for another workspace.',
        );
      const { workspaceId, siteId } = schema.parse(given);
      try {
        return await attach(workspaceId, siteId);
      } catch (error) {
        const message = safeToolMessage(error);
        if (message) return { error: message };
        throw error;
      }
    },
  };
}
