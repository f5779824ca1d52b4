import { z } from 'zod';
import { request } from './request.ts';

/** Not answered yet: the service knows no Actions so far. */
export const actionRequests = {
  /** What an agent does with Actions, and what the app asks about them in a conversation's name. */
  useTool: request('POST', '/api/workspaces/{org}/workflow/chats/{chat}/tool', {
    body: z.looseObject({ operation: z.string() }),
    answer: z.unknown(),
  }),
};
