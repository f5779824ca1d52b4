import { LONGEST_REPORT, MOST_REPORTED_STEPS, replyRequests } from '../../shared/cloud/index.ts';
import { endOf } from '../../shared/excerpt.ts';
import { tell } from '../cloud/call/index.ts';
import type { Reservation } from './held-here.ts';

const PAUSE = 20_000;

/**
 * Tells the service how far a reply has come. Without that, the AI of another computer reads the same request, sees no
 * reply to it, and begins the work a second time.
 */
export function createReplyReport({ live, person }: Reservation, replyId: string) {
  let timer: NodeJS.Timeout | undefined;
  async function report(state: 'running' | 'canceled' | 'failed', limit?: { signal: AbortSignal }) {
    if (!live.messageId) return;
    const progress = {
      text: endOf(live.text, LONGEST_REPORT),
      steps: live.activity.slice(-MOST_REPORTED_STEPS).map(({ name, state }) => ({ name, state })),
    };
    await tell(
      person.lastingApi,
      replyRequests.report,
      {
        org: live.orgId,
        chat: live.chatId,
        message: live.messageId,
        body: { replyId, state, ...(state === 'running' && progress) },
      },
      limit,
    ).catch(() => {});
  }
  return {
    begin() {
      void report('running');
      timer = setInterval(() => void report('running'), PAUSE).unref();
    },
    /** The reply's own message tells the rest. */
    stop: () => clearInterval(timer),
    /** There will be no message. */
    async abandon(state: 'canceled' | 'failed', limit: { signal: AbortSignal }) {
      clearInterval(timer);
      await report(state, limit);
    },
  };
}
