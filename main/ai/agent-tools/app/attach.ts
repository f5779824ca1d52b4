import { z } from 'zod';
import { SafeToolError } from '../../../base/errors/index.ts';
import { appTool } from './app-tool.ts';

export const attachTool = appTool(
  'trellane_website_attach',
  'Attaches one exact website that the person is authorized for to this conversation, also from another workspace that they can reach. A website’s own conversation attaches the staging website that its delivery names, also without siteId, and no other. The result names a local folder with the website’s context, and the SSH configuration and host for its server. The website’s files are remote: read and change them over SSH; the local folder holds context only. Check the remote state before you repeat a write whose outcome is uncertain. The conversation’s own website does not change.',
  z.strictObject({ workspaceId: z.guid(), siteId: z.guid().optional() }),
  ({ workspaceId, siteId: attachedSiteId }, { siteId }) =>
    siteId ? undefined : { workspaceId, attachedSiteId },
  (options, { workspaceId, siteId = options.stagingSiteId }) => {
    if (!siteId) throw new SafeToolError('Name the website with its siteId.');
    if (options.siteId && ![options.siteId, options.stagingSiteId].includes(siteId))
      throw new SafeToolError(
        'Use this conversation’s website, or the staging website of its route. Open General workspace to work on another one.',
      );
    return options.attachWebsite(workspaceId, siteId);
  },
);
