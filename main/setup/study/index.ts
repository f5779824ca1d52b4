import type { ArgumentOf, STUDY_REQUESTS } from '../../../shared/bridge/index.ts';
import type { LiveRun, RunInput } from '../../../shared/runs/index.ts';
import type { AiProcesses } from '../launched-work/index.ts';

export const STUDY_PROCESS = 'website-study';

interface WebsiteStudiesOptions {
  processes: AiProcesses;
  /** The reply that is being written in this conversation. */
  replyIn: (orgId: string, chatId: string) => LiveRun | undefined;
  /** Stops it, and lets its process know that the person wanted that. */
  stopReply: (reply: LiveRun) => void;
  /** Answers a message in the window. Completes when the AI tool has started. */
  startRun: (run: RunInput) => Promise<unknown>;
}

export type WebsiteStudies = ReturnType<typeof createWebsiteStudies>;

type Start = ArgumentOf<typeof STUDY_REQUESTS.start>;

/** Has the person's AI study a website, in one conversation that every later Study goes on in. */
export function createWebsiteStudies({ processes, ...options }: WebsiteStudiesOptions) {
  async function status(target: { orgId: string; siteId: string }) {
    const { orgId, siteId } = target;
    const record = await processes.read({ process: STUDY_PROCESS, orgId, siteId });
    if (!record?.chatId) return null;
    const { chatId, title } = record;
    return { chatId, title, running: options.replyIn(orgId, chatId) !== undefined };
  }

  return {
    status,

    async start({ orgId, siteId, selection, resume, update }: Start) {
      const launched = await processes.launch({
        process: STUDY_PROCESS,
        skill: 'brightfen-study',
        title: 'Study website',
        orgId,
        siteId,
        // A website is one story for good.
        operationId: siteId,
        selection,
        resume: true,
        message: () => taskOf({ resume, update }),
        startRun: options.startRun,
      });
      const { chatId, title } = launched.record;
      if (!chatId) throw new Error('Study conversation is unavailable.');
      return { id: chatId, chatId, title, running: launched.status === 'running' };
    },

    async stop(target: { orgId: string; siteId: string }): Promise<void> {
      const { chatId = '' } = (await status(target)) ?? {};
      const reply = options.replyIn(target.orgId, chatId);
      if (reply) options.stopReply(reply);
    },
  };
}

function taskOf({ resume, update }: Pick<Start, 'resume' | 'update'>): string {
  if (update) return 'Update this website’s documentation.';
  return resume
    ? 'Continue this website’s Study and deepen any completed Basic coverage.'
    : 'Study this website, starting with Basic coverage.';
}
