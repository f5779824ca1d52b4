/*
 * Shows one problem report and lets the person send or dismiss it. What is known of its delivery
 * comes from three places: the report as the server gave it, this computer's own record in local,
 * and state, which follows what was done in this card. They are combined at each render into sent,
 * pending or unconfirmed, and these decide the texts and buttons. After sending or dismissing,
 * reload fetches the report anew.
 */
import { useRef, useState } from 'react';
import {
  type LocalSupportSubmission,
  type ProblemReport,
  problemReportRequests,
} from '../../../shared/cloud/index.ts';
import { ask, transientApiError } from '../../cloud/index.ts';
import { Button, Failure } from '../../kit/index.ts';
import { useT } from '../../language/index.ts';

/**
 * Sets the order on the card. A part without text is left out, label included.
 */
const EVIDENCE = [
  ['observed', 'What happened'],
  ['expected', 'What you expected'],
  ['error', 'Error'],
] as const;

type ProblemReportCardProps = {
  report: ProblemReport;
  /** What this computer knows of its delivery, once it was sent from here. */
  local: LocalSupportSubmission | undefined;
  reload: () => Promise<void>;
};

/** One report: what it says, and whether it goes to the developers. */
export function ProblemReportCard({ report, local, reload }: ProblemReportCardProps) {
  const t = useT();
  // The report's delivery counts here only on the first render. Later changes reach the card
  // through isSent, isPending and isUnconfirmed, which read the props each time.
  const [state, setState] = useState<'draft' | 'sending' | 'pending' | 'sent' | 'failed' | 'gone'>(
    report.delivery === 'sent' ? 'sent' : 'draft',
  );
  // From the answer to this card's own sending; it is shown at once, ahead of those in report and
  // local.
  const [reference, setReference] = useState<string>();
  const [refusal, setRefusal] = useState('');
  const [cannotDismiss, setCannotDismiss] = useState(false);
  // A ref, because it changes immediately: a second click before the next render would still see
  // the old state.
  const isSending = useRef(false);
  const { id, chatId, version, delivery, evidence } = report;
  // One source that says "sent" is enough, and it outweighs whatever the others say.
  const isSent =
    local?.status === 'sent' || state === 'sent' || report.accepted === true || delivery === 'sent';
  // This computer's record goes before the card's state: if local says "unknown" while state is
  // "pending", the report is not pending but unconfirmed.
  const isPending = !isSent && (local?.status ?? state) === 'pending';
  // A delivery of "sending" counts too: it was begun, but no source has confirmed its end.
  const isUnconfirmed =
    !isSent &&
    (state === 'failed' ||
      local?.status === 'unknown' ||
      delivery === 'unknown' ||
      delivery === 'sending');

  async function send() {
    if (isSending.current || isSent) return;
    isSending.current = true;
    setState('sending');
    setRefusal('');
    try {
      // Undefined without the bridge. If it throws, the report has not been sent, and the catch
      // below handles it like a failed request.
      const diagnostics = await window.trellane?.supportDiagnostics();
      const body = { version, diagnostics };
      // The version is that of the report on screen, so the request says which text the person
      // agreed to send.
      const answer = await ask(problemReportRequests.send, { chat: chatId, report: id, body });
      if (answer.status === 'sent') setReference(answer.reference);
      // This computer may also remember that the report was declined.
      setState(answer.status === 'sent' || answer.status === 'pending' ? answer.status : 'failed');
    } catch (failure) {
      // After a passing fault it is open whether the report arrived, so the card says so and
      // offers to check. Other errors show their message and return the card to a draft that can
      // be sent again. The finally block runs after this return too.
      if (transientApiError(failure)) return setState('failed');
      setRefusal(failure instanceof Error ? failure.message : '');
      setState('draft');
    } finally {
      isSending.current = false;
      // Not awaited; it runs after success and failure alike, since either may have changed what
      // the server knows.
      void reload();
    }
  }

  async function dismiss() {
    // A report on its way can't be withdrawn by dismissing it.
    if (isSending.current) return;
    setCannotDismiss(false);
    try {
      await ask(problemReportRequests.dismiss, { chat: chatId, report: id });
      // Hides the card once the server has accepted, without waiting for the reload.
      setState('gone');
      void reload();
    } catch {
      // The card stays, so the person can try again.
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
      <Failure text={refusal} />
      {local?.status === 'rejected' && !isSent && !refusal && (
        <p>{t('chat.ChatBugReportSupportDeclinedThisSubmissionReviewThe')}</p>
      )}
      <Failure text={cannotDismiss && t('chat.ChatBugReportCouldNotDismissThisReportTry')} />
      {isSent && (
        <p>
          {t('chat.ChatBugReportReportSentReference')}{' '}
          {reference ?? report.reference ?? local?.reference}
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
