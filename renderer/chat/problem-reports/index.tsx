import { useCallback, useEffect, useState } from 'react';
import { type ProblemReport, problemReportRequests } from '../../../shared/cloud/index.ts';
import { ask } from '../../cloud/index.ts';
import { ProblemReportCard } from './report-card.tsx';

const POLL_EVERY = 3000;

type ProblemReportsProps = {
  /** None before the first message. */
  chatId: string | undefined;
  /** An agent that is at work may prepare one. */
  busy: boolean;
};

/** What agents have found wrong with the app in a conversation, for the person to send or dismiss. */
export function ProblemReports({ chatId, busy }: ProblemReportsProps) {
  const [read, setRead] = useState<{ chatId: string; reports: readonly ProblemReport[] }>();

  const reload = useCallback(async () => {
    if (!chatId) return;
    // What could not be read now is read a moment later.
    const answer = await ask(problemReportRequests.list, { chat: chatId }).catch(() => undefined);
    if (answer) setRead({ chatId, reports: answer.reports });
  }, [chatId]);

  useEffect(() => {
    reload();
    const timer = busy ? setInterval(reload, POLL_EVERY) : undefined;
    window.addEventListener('focus', reload);
    return () => {
      clearInterval(timer);
      window.removeEventListener('focus', reload);
    };
  }, [reload, busy]);

  if (!read || read.chatId !== chatId) return null;
  return read.reports
    .filter(({ dismissed }) => !dismissed)
    .map((report) => <ProblemReportCard key={report.id} report={report} reload={reload} />);
}
