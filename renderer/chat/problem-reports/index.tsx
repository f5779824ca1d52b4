import { useCallback, useEffect, useState } from 'react';
import { type ProblemReport, problemReportRequests } from '../../../shared/cloud/index.ts';
import { ask, useSupportSubmissions } from '../../cloud/index.ts';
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
  const shown = read.reports.filter(({ dismissed }) => !dismissed);
  return shown.length ? <ReportCards reports={shown} reload={reload} /> : null;
}

type ReportCardsProps = { reports: readonly ProblemReport[]; reload: () => Promise<void> };

/** What this computer knows of their delivery is asked for only where there are any. */
function ReportCards({ reports, reload }: ReportCardsProps) {
  const submissions = useSupportSubmissions();
  return reports.map((report) => (
    <ProblemReportCard
      key={report.id}
      report={report}
      local={submissions.find(({ id }) => id === report.id)}
      reload={reload}
    />
  ));
}
