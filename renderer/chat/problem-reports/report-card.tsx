import { useRef, useState } from 'react';
import { type ProblemReport, problemReportRequests } from '../../../shared/cloud/index.ts';
import { ask } from '../../cloud/index.ts';
import { Alert, AlertDescription, Button } from '../../kit/index.ts';
import { useT } from '../../language/index.ts';

const EVIDENCE = [
  ['observed', 'What happened'],
  ['expected', 'What you expected'],
  ['error', 'Error'],
] as const;

type ProblemReportCardProps = { report: ProblemReport; reload: () => Promise<void> };

/** One report: what it says, and whether it goes to the developers. */
export function ProblemReportCard({ report, reload }: ProblemReportCardProps) {
  const t = useT();
  const [state, setState] = useState<'draft' | 'sending' | 'pending' | 'sent' | 'failed' | 'gone'>(
    report.delivery === 'sent' ? 'sent' : 'draft',
  );
  const [reference, setReference] = useState<string>();
  const [cannotDismiss, setCannotDismiss] = useState(false);
  const isSending = useRef(false);
  const { id, chatId, version, delivery, evidence } = report;
  const isSent = state === 'sent' || report.accepted === true || delivery === 'sent';
  const isPending = state === 'pending' && !isSent;
  const isUnconfirmed =
    !isSent && (state === 'failed' || delivery === 'unknown' || delivery === 'sending');

  async function send() {
    if (isSending.current || isSent) return;
    isSending.current = true;
    setState('sending');
    try {
      const diagnostics = await window.trellane?.supportDiagnostics();
      const body = { version, diagnostics };
      const answer = await ask(problemReportRequests.send, { chat: chatId, report: id, body });
      if (answer.status === 'sent') setReference(answer.reference);
      setState(answer.status);
    } catch {
      setState('failed');
    } finally {
      isSending.current = false;
      void reload();
    }
  }

  async function dismiss() {
    if (isSending.current) return;
    setCannotDismiss(false);
    try {
      await ask(problemReportRequests.dismiss, { chat: chatId, report: id });
      setState('gone');
      void reload();
    } catch {
      setCannotDismiss(true);
    }
  }

  if (state === 'gone') return null;
  return (
    <section
      role="status"
      aria-label={t('chat.ChatBugReportReportAnAppProblem')}
      className="chat-card"
    >
      <p lang="en">{report.impact}</p>
      {evidence && (
        <dl className="flex flex-col gap-2">
          {EVIDENCE.map(
            ([name, label]) =>
              evidence[name] && (
                <div key={name}>
                  <dt lang="en" className="text-muted text-small">
                    {label}
                  </dt>
                  <dd className="wrap-anywhere whitespace-pre-wrap">{evidence[name]}</dd>
                </div>
              ),
          )}
        </dl>
      )}
      {evidence && !isSent && (
        <p className="text-muted text-small">
          {t('chat.ChatBugReportThisDescriptionIsSentWithThe')}
        </p>
      )}
      {isPending && <p>{t('chat.ChatBugReportSavedOnThisDeviceTrellaneWill')}</p>}
      {cannotDismiss && (
        <Alert>
          <AlertDescription>{t('chat.ChatBugReportCouldNotDismissThisReportTry')}</AlertDescription>
        </Alert>
      )}
      {isSent && (
        <p>
          {t('chat.ChatBugReportReportSentReference')} {reference ?? report.reference}
        </p>
      )}
      {isUnconfirmed && <p>{t('chat.ChatBugReportDeliveryCouldNotBeConfirmedYour')}</p>}
      <div className="flex flex-wrap gap-2">
        {!isSent && !isPending && (
          <Button size="sm" disabled={state === 'sending'} onClick={send}>
            {t(
              state === 'sending'
                ? 'chat.ChatBugReportSendingReport'
                : state === 'failed' || delivery
                  ? 'chat.ChatBugReportCheckReportDelivery'
                  : 'chat.ChatBugReportSendReportToDeveloper',
            )}
          </Button>
        )}
        <Button
          size="sm"
          variant="outline"
          disabled={state === 'sending' || isPending}
          onClick={dismiss}
        >
          {t('chat.ChatBugReportDismiss')}
        </Button>
      </div>
    </section>
  );
}
