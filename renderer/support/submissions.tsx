import type { LocalSupportSubmission } from '../../shared/cloud/index.ts';
import type { LabelKey } from '../../shared/texts/index.ts';
import { Button } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import type { Delivery } from './use-support-draft.ts';

type Status = LocalSupportSubmission['status'];
type Submissions = { submissions: readonly LocalSupportSubmission[] };

const IN_LIST: Record<Status, LabelKey> = {
  pending: 'support.ContactSupportPendingOnThisDevice',
  sent: 'support.ContactSupportReceivedBySupport',
  unknown: 'support.ContactSupportPreviousDeliveryUnconfirmed',
  rejected: 'support.ContactSupportSubmissionDeclined',
};
const AFTER_QUEUE: Record<Status, LabelKey> = {
  pending: 'support.ContactSupportSavedOnThisDeviceTrellaneWill',
  sent: 'support.ContactSupportSupportReceivedYourMessage2',
  unknown: 'support.ContactSupportDeliveryCouldNotBeConfirmedKeep',
  rejected: 'support.ContactSupportSupportDeclinedThisSubmission',
};

type RecentSubmissionsProps = Submissions & {
  /** Brings a refused message back; left out while another one is being written. */
  onTakeBack: ((id: string) => void) | undefined;
};

/** The last messages that were written in this form; problem reports are shown in their conversations. */
export function RecentSubmissions({ submissions, onTakeBack }: RecentSubmissionsProps) {
  const t = useT();
  const messages = submissions.filter(({ path }) => path === '/api/support').slice(0, 5);
  if (!messages.length) return null;
  return (
    <ul
      aria-label={t('support.ContactSupportRecentSupportSubmissions')}
      className="flex flex-col gap-1 text-muted text-small"
    >
      {messages.map(({ id, status, reference = id, isKept }) => (
        <li key={id} className="wrap-anywhere">
          {t(IN_LIST[status])} · {reference}{' '}
          {isKept && onTakeBack && (
            <Button variant="link" size="sm" onClick={() => onTakeBack(id)}>
              {t('support.takeBack')}
            </Button>
          )}
        </li>
      ))}
    </ul>
  );
}

type DeliveredMessageProps = Submissions & {
  delivery: Extract<Delivery, { kind: 'queued' | 'sent' }>;
  onWriteAnother: () => void;
};

/** Takes the form's place once the message is in good hands. */
export function DeliveredMessage({ delivery, submissions, onWriteAnother }: DeliveredMessageProps) {
  const t = useT();
  const { requestId } = delivery.request;
  const status = submissions.find(({ id }) => id === requestId)?.status ?? 'pending';
  const isSent = delivery.kind === 'sent';
  return (
    <div
      role="status"
      ref={takeFocus}
      tabIndex={-1}
      className="flex flex-col items-start gap-3 outline-none"
    >
      {isSent ? (
        <>
          <h2 className="font-semibold text-large text-strong">
            {t('support.ContactSupportSupportReceivedYourMessage')}
          </h2>
          <p className="wrap-anywhere">
            {t('support.ContactSupportReference')} {delivery.reference}
          </p>
        </>
      ) : (
        <p>{t(AFTER_QUEUE[status])}</p>
      )}
      <Button variant="outline" onClick={onWriteAnother}>
        {t(
          isSent
            ? 'support.ContactSupportSendAnotherMessage'
            : 'support.ContactSupportWriteAnotherMessage',
        )}
      </Button>
    </div>
  );
}

/** The form has gone with the button that was pressed. */
const takeFocus = (element: HTMLElement | null) => element?.focus();
