import { z } from 'zod';
import { request } from './request.ts';

export const connectorRequests = {
  ofWebsite: request('GET', '/api/workspaces/{org}/sites/{site}/connectors', {
    answer: z.object({
      canEdit: z.boolean(),
      disabled: z.boolean(),
      connectors: z.array(z.unknown()).max(50),
    }),
  }),
};
